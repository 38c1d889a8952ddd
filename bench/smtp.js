'use strict';

// Mails over one connection to postfix's smtp-sink, which takes them and keeps nothing: many small ones through MailMan
// and through nodemailer, and a large one through MailMan and through curl. The aim is at most 0.6 of nodemailer's time,
// and 1.3 of curl's with no more memory than the mail takes once.

const { execFileSync, spawn } = require('node:child_process');
const fs = require('node:fs');
const net = require('node:net');
const os = require('node:os');
const path = require('node:path');
const { once } = require('node:events');
const { setTimeout: sleep } = require('node:timers/promises');
const nodemailer = require('nodemailer');
const { Email, MailMan } = require('..');

const count = 2000, text = 'A line of a mail, as people write them every day.\n'.repeat(200);
const from = 'ann@example.org', to = 'bob@example.org', subject = 'Figures';

async function startSink() {
  const probe = net.createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  const { port } = probe.address();
  probe.close();
  const sink = spawn('smtp-sink', ['-u', 'nobody', `127.0.0.1:${port}`, '20'], { stdio: 'ignore' });
  process.on('exit', () => sink.kill());  // also when the work fails
  await sleep(300);
  return { port, sink };
}

function ours(port) {
  const mailMan = Object.assign(new MailMan(), { SmtpHost: '127.0.0.1', SmtpPort: port });
  const start = performance.now();
  for (let i = 0; i < count; i++) {
    const mail = Object.assign(new Email(), { Subject: subject, From: from, Body: text });
    mail.AddTo('', to);
    if (!mailMan.SendEmail(mail)) throw new Error(mailMan.LastErrorText);
  }
  return performance.now() - start;
}

async function nodemailers(port) {
  const pool = { host: '127.0.0.1', port, pool: true, maxConnections: 1, maxMessages: Infinity, ignoreTLS: true };
  const transport = nodemailer.createTransport(pool);
  const start = performance.now();
  const mails = [];
  for (let i = 0; i < count; i++) mails.push(transport.sendMail({ from, to, subject, text }));
  await Promise.all(mails);
  const time = performance.now() - start;
  transport.close();
  return time;
}

(async () => {
  const { port, sink } = await startSink();
  const best = [Infinity, Infinity];
  for (let run = 0; run < 4; run++) {
    best[0] = Math.min(best[0], ours(port));
    best[1] = Math.min(best[1], await nodemailers(port));
  }
  console.log(`${count} mails of 10 KB: ${best[0].toFixed()} ms, nodemailer ${best[1].toFixed()} ms, ` +
    `${(best[0] / best[1]).toFixed(2)} of its time`);

  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'smtp-bench-')), file = path.join(folder, 'mail');
  const line = `${'QUJD'.repeat(19)}\r\n`;
  const mime = Buffer.from(`Subject: ${subject}\r\n\r\n${line.repeat(Math.ceil(1e8 / line.length))}`);
  fs.writeFileSync(file, mime);
  const mailMan = Object.assign(new MailMan(), { SmtpHost: '127.0.0.1', SmtpPort: port });
  mailMan.OpenSmtpConnection();
  const before = process.resourceUsage().maxRSS;
  let one = Infinity, curl = Infinity;
  for (let run = 0; run < 8; run++) {
    const start = performance.now();
    if (!mailMan.SendMimeBytes(from, to, mime)) throw new Error(mailMan.LastErrorText);
    one = Math.min(one, performance.now() - start);
    curl = Math.min(curl, 1000 * Number(execFileSync('curl', ['-sS', '-w', '%{time_total}', '--mail-from', from, '--mail-rcpt', to,
      '-T', file, `smtp://127.0.0.1:${port}`], { encoding: 'utf8' })));
  }
  console.log(`a mail of 100 MB: ${one.toFixed()} ms, curl ${curl.toFixed()} ms, ${(one / curl).toFixed(2)} of its time; ` +
    `${((process.resourceUsage().maxRSS - before) / 1000).toFixed()} MB more memory`);
  fs.rmSync(folder, { recursive: true });
  sink.kill();
})();
