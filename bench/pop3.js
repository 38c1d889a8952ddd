'use strict';

// A mail of 100 MB from dovecot, each time in a session of its own, through MailMan and through curl. The aim is no more
// than curl's time, and no more memory than the mail takes once.

const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const path = require('node:path');
const { BinData, MailMan } = require('..');
const { startDovecot } = require('../test/js/servers.js');

(async () => {
  const ends = [], { port, folder, user, password } = await startDovecot({ after: (end) => ends.unshift(end) }, { protocol: 'pop3' });
  const inbox = path.join(folder, 'mail', user, 'Maildir/new'), line = `${'QUJD'.repeat(19)}\r\n`;
  fs.mkdirSync(inbox, { recursive: true });
  const file = path.join(inbox, '1.mail.host');
  fs.writeFileSync(file, 'Subject: large\r\n\r\n');
  for (let i = 0; i < 100; i++) fs.appendFileSync(file, line.repeat(Math.ceil(1e6 / line.length)));  // not all in memory
  execFileSync('chown', ['-R', 'nobody:nogroup', path.join(folder, 'mail')]);

  const mailMan = Object.assign(new MailMan(), { MailHost: '127.0.0.1', MailPort: port, PopUsername: user, PopPassword: password });
  const uidl = mailMan.GetUidls().GetString(0), before = process.resourceUsage().maxRSS;
  const sizes = mailMan.GetSizeByUidl(uidl);
  let ours = Infinity, curl = Infinity, memory = 0;
  for (let run = 0; run < 8; run++) {
    mailMan.Pop3EndSession();
    const data = new BinData(), start = performance.now();
    if (!mailMan.FetchMimeBd(uidl, data) || data.NumBytes !== sizes) throw new Error(mailMan.LastErrorText);
    ours = Math.min(ours, performance.now() - start);
    memory ||= process.resourceUsage().maxRSS - before;  // later ones find some that the first one left
    curl = Math.min(curl, 1000 * Number(execFileSync('curl', ['-sS', '-o', '/dev/null', '-w', '%{time_total}',
      '-u', `${user}:${password}`, `pop3://127.0.0.1:${port}/1`], { encoding: 'utf8' })));
  }
  console.log(`a mail of 100 MB: ${ours.toFixed()} ms, curl ${curl.toFixed()} ms, ${(ours / curl).toFixed(2)} of its time; ` +
    `${(memory / 1000).toFixed()} MB more memory`);
  for (const end of ends) await end();
})();
