'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const path = require('node:path');
const { Bounce, Email } = require('../..');

const data = (name) => path.join(__dirname, '../data/mail', name);
const pythonMails = '/usr/lib/python3.11/test/test_email/data';
const mail = (from, subject, body, more = '') => `From: ${from}\r\nTo: ann@example.com\r\nSubject: ${subject}\r\n${more}\r\n${body}\r\n`;
const report = (fields, text = 'A report') => mail('postmaster@far.example', 'Report', ['--b', '', text, '--b',
  'Content-Type: message/delivery-status', '', 'Reporting-MTA: dns; far.example', '', ...fields, '', '--b--'].join('\r\n'),
  'MIME-Version: 1.0\r\nContent-Type: multipart/report; report-type=delivery-status; boundary=b\r\n');

test('Bounce tells mails of machines, and whom they are about', () => {
  const bob = 'bob@far.example', cases = [
    [mail('Bob <bob@far.example>', 'Tea', 'See you on Monday.'), 0, ''],
    [mail('Bob <bob@far.example>', 'Tea', 'See you.', 'Auto-Submitted: no\r\n'), 0, ''],
    [mail('Bob <bob@far.example>', 'Re: Tea', 'I will be out of the office until May.'), 6, bob],
    [mail('Bob <bob@far.example>', 'Tea', 'Soon.', 'Auto-Submitted: auto-replied\r\n'), 6, bob],
    [mail('Mail@far.example', `Returned mail: User unknown: <${bob}>`, 'x'), 1, bob],
    [mail('MAILER-DAEMON@far.example', 'Undelivered', `The following addresses had permanent fatal errors -----\r\n<${bob}>\r\nmailbox full`), 2, bob],
    [mail('MAILER-DAEMON@far.example', 'failure notice', 'Delivery to the following recipients failed.\r\n\r\n   bob[AT]far[DOT]example\r\n'), 1, bob],
    [mail('MAILER-DAEMON@far.example', 'failure notice', `Delivery to the following recipients failed.\r\n ${bob}${bob}\r\n`), 1, bob],
    [mail('MAILER-DAEMON@far.example', 'Undelivered', 'Virus Warning Message'), 10, ''],
    [report([`Final-Recipient: rfc822;${bob}`, 'Action: failed', 'Status: 5.1.1']), 1, bob],
    ...[`'${bob}',`, `<'${bob}'>`, `rfc822;${bob}`].map((written) => [mail('MAILER-DAEMON@far.example', 'failure notice', `Delivery to the following recipients failed.\r\n ${written} x\r\n`), 1, bob]),
    [report([`Final-Recipient: RFC822; ${bob}`, 'Action: failed', 'Diagnostic-Code: smtp; 552 Mailbox full']), 2, bob],
    [report([`Final-Recipient: rfc822;${bob}`, 'Action: delayed']), 7, bob],
    [report([`Final-Recipient: rfc822;${bob}`, 'Action: failed', 'Diagnostic-Code: smtp; 550 rejected as spam']), 5, bob],
    [mail('abuse@far.example', 'Complaint', ['--b', '', 'Spam!', '--b', 'Content-Type: message/feedback-report', '',
      'Feedback-Type: abuse', 'User-Agent: x', 'Version: 1', '', '--b--'].join('\r\n'),
      'MIME-Version: 1.0\r\nContent-Type: multipart/report; report-type=feedback-report; boundary=b\r\n'), 15, ''],
  ];
  for (const [mime, type, address] of cases) {
    const bounce = new Bounce();
    assert.ok(bounce.ExamineMime(mime));
    assert.deepEqual([bounce.BounceType, bounce.BounceAddress], [type, address], `${mime}\n${bounce.LastErrorText}`);
  }
});

test('Bounce knows what real servers write, and takes no ordinary mail for it', () => {
  const bounce = new Bounce();
  assert.ok(bounce.ExamineEml(data('failed.eml')));
  assert.deepEqual([bounce.BounceType, bounce.BounceAddress], [1, 'eve@far.example']);
  assert.match(bounce.BounceData, /Action: failed/);
  const email = new Email();
  assert.ok(email.LoadEml(data('delayed.eml')) && bounce.ExamineEmail(email));
  assert.deepEqual([bounce.BounceType, bounce.BounceAddress], [7, 'bob@far.example']);
  assert.equal(bounce.ExamineEml(data('none.eml')), false);
  assert.deepEqual([bounce.BounceType, bounce.BounceAddress], [0, '']);

  const found = fs.readdirSync(pythonMails).filter((name) => name.endsWith('.txt')).filter((name) => {
    assert.ok(bounce.ExamineEml(path.join(pythonMails, name)), name);
    return bounce.BounceType !== 0;
  });
  assert.deepEqual(found, ['msg_05.txt', 'msg_16.txt', 'msg_25.txt', 'msg_43.txt']);
});
