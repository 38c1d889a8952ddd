'use strict';

// Fetching from an IMAP server: one large mail, beside curl; many headers, beside imapflow. dovecot serves both.

const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const path = require('node:path');
const { ImapFlow } = require('imapflow');
const { BinData, Imap } = require('..');
const { startDovecot } = require('../test/js/servers.js');

const ends = [], t = { after: (end) => ends.unshift(end) };
const peakKb = () => Number(/VmHWM:\s+(\d+)/.exec(fs.readFileSync('/proc/self/status', 'utf8'))[1]);

async function times(name, ours, others, rounds = 3) {
  const best = [Infinity, Infinity];
  for (let i = 0; i < rounds; ++i) {
    for (const [which, run] of [ours, others].entries()) {
      const start = performance.now();
      await run();
      best[which] = Math.min(best[which], performance.now() - start);
    }
  }
  console.log(`${name}: ${best.map((ms) => `${ms.toFixed(0)} ms`).join(' beside ')}, ${(best[0] / best[1]).toFixed(2)} times`);
}

(async () => {
  const server = await startDovecot(t), imap = new Imap();
  const login = `${server.user}:${server.password}`, url = `imap://127.0.0.1:${server.port}/`;
  Object.assign(imap, { Port: server.port, ReadTimeout: 600, PeekMode: true });
  if (!imap.Connect('127.0.0.1') || !imap.Login(server.user, server.password)) throw new Error(imap.LastErrorText);

  for (const mb of [1, 10, 100]) {
    const file = path.join(server.folder, 'mail.eml'), piece = `${'x'.repeat(62)}\r\n`.repeat(1 << 14);
    fs.writeFileSync(file, 'Subject: large\r\n\r\n');
    for (let i = 0; i < mb; ++i) fs.appendFileSync(file, piece);  // not all in memory
    execFileSync('curl', ['-s', '-u', login, '-T', file, `${url}INBOX`]);
    if (!imap.SelectMailbox('Inbox')) throw new Error(imap.LastErrorText);
    const last = imap.NumMessages, bytes = new BinData(), before = peakKb();
    const fetch = () => {
      if (!imap.FetchSingleBd(last, false, bytes)) throw new Error(imap.LastErrorText);
    };
    fetch();
    console.log(`  memory: ${((peakKb() - before) / 1024 / mb).toFixed(2)} times the mail`);
    await times(`a mail of ${mb} MB`, fetch,
      () => execFileSync('curl', ['-s', '-u', login, '-o', '/dev/null', `${url}INBOX;MAILINDEX=${last}`]));
  }

  const folder = path.join(server.folder, 'mail', server.user, 'Maildir/.Many');
  if (!imap.CreateMailbox('Many')) throw new Error(imap.LastErrorText);
  const mail = (i) => `Received: from a.example.org by b.example.org; Wed, 3 Mar 2021 10:11:12 +0000\r\nFrom: Ann <ann@example.org>\r\nTo: Bob <bob@example.org>\r\n`
    + `Subject: Mail ${i}\r\nMessage-ID: <${i}@example.org>\r\nDate: Wed, 3 Mar 2021 10:11:12 +0000\r\nContent-Type: text/plain\r\n\r\nText\r\n`;
  for (let i = 0; i < 10000; ++i) fs.writeFileSync(path.join(folder, `cur/${1600000000 + i}.M${i}P1.host:2,S`), mail(i));
  execFileSync('chown', ['-R', 'nobody', folder]);
  const flow = new ImapFlow({ host: '127.0.0.1', port: server.port, secure: false, doSTARTTLS: false, auth: { user: server.user, pass: server.password }, logger: false });
  await flow.connect();
  await flow.mailboxOpen('Many', { readOnly: true });
  if (!imap.ExamineMailbox('Many')) throw new Error(imap.LastErrorText);
  for (const count of [100, 1000, 10000]) {
    await times(`${count} headers`, () => {
      const found = imap.FetchSequenceHeaders(1, count);
      if (found.MessageCount !== count) throw new Error(imap.LastErrorText);
    }, async () => {
      let found = 0;
      for await (const message of flow.fetch(`1:${count}`, { uid: true, flags: true, size: true, bodyStructure: true, headers: true })) found += message.headers.length > 0;
      if (found !== count) throw new Error('imapflow has lost some.');
    });
  }
  await flow.logout();
  imap.Disconnect();
  for (const end of ends) await end();
})();
