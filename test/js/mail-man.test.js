'use strict';

const { execFileSync } = require('node:child_process');
const assert = require('node:assert');
const { createHash } = require('node:crypto');
const fs = require('node:fs');
const net = require('node:net');
const os = require('node:os');
const path = require('node:path');
const { once } = require('node:events');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { BinData, Cert, Email, EmailBundle, MailMan, Ntlm, SecureString, StringArray, StringBuilder, TrustedRoots } = require('../..');
const { certificate, serve, startDovecot, startPostfix, startSmtpSink } = require('./servers.js');

new TrustedRoots().LoadPemFile(certificate('root.pem'));

const run = (task) => new Promise((done) => task.Run(() => done(task)));
const ok = (object, result) => (assert.ok(result, object.LastErrorText), result);
const made = (port, settings) => Object.assign(new MailMan(), { SmtpHost: 'localhost', SmtpPort: port, ReadTimeout: 20, ...settings });
const letter = (fields) => {
  const email = Object.assign(new Email(), { Subject: 'Grüße', From: 'Ann <ann@example.com>', Body: 'one\n.\ntwo\n', ...fields });
  email.AddTo('Bob', 'bob@example.com');
  return email;
};
function folderFor(t) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'mail-man-'));
  t.after(() => fs.rmSync(folder, { recursive: true, force: true }));
  return folder;
}

test('a new object has the usual settings, and tidies what it is given', () => {
  const mailMan = new MailMan();
  const { SmtpHost, SmtpPort, MailPort, ReadTimeout, StartTLSifPossible, SmtpFailReason, P7sSigAttachFilename } = mailMan;
  assert.deepEqual({ SmtpHost, SmtpPort, MailPort, ReadTimeout, StartTLSifPossible, SmtpFailReason, P7sSigAttachFilename }, {
    SmtpHost: 'localhost', SmtpPort: 25, MailPort: 110, ReadTimeout: 30, StartTLSifPossible: true, SmtpFailReason: 'Success',
    P7sSigAttachFilename: 'smime.p7s' });
  for (const [name, value, kept] of [['SmtpHost', 'https://Mail.Example.com/', 'mail.example.com'], ['SmtpPort', 0, 25],
    ['SmtpAuthMethod', 'auth login', 'LOGIN'], ['SmtpAuthMethod', ' cram-md5', 'CRAM-MD5'], ['SendBufferSize', 5, 300],
    ['SmtpPassword', 'geheim', 'geheim'], ['PopPasswordBase64', 'w7w=', 'w7w=']]) {
    mailMan[name] = value;
    assert.equal(mailMan[name], kept);
  }
  assert.equal(mailMan.PopPassword, 'ü');
});

test('a mail reaches everybody, and shows nobody the blind recipients', async (t) => {
  const sink = await startSmtpSink(t), mailMan = made(sink.port), log = path.join(folderFor(t), 'sent');
  const email = letter({ BounceAddress: 'bounces@example.com', ReturnReceipt: true });
  email.AddBcc('', 'carl@example.com');
  for (const field of ['Bcc', 'Resent-Bcc']) email.AddHeaderField(field, 'dora@example.com');
  mailMan.LogMailSentFilename = log;
  ok(mailMan, mailMan.SendEmail(email));
  const [mail] = sink.mails();
  assert.deepEqual([mail.from, mail.to], ['bounces@example.com', ['bob@example.com', 'carl@example.com']]);
  assert.match(mail.text, /^Disposition-Notification-To: <ann@example.com>$/m);
  assert.doesNotMatch(mail.text, /carl|dora|QVX-/);
  const read = new Email();
  ok(read, read.SetFromMimeText(mail.text));
  assert.deepEqual([read.Subject, read.GetPlainTextBody().trimEnd().split(/\r?\n/)], ['Grüße', ['one', '.', 'two']]);
  assert.equal(email.GetHeaderField('Bcc'), 'dora@example.com');
  assert.deepEqual([mailMan.GetSentToEmailAddrs().Count, mailMan.LastSmtpStatus, mailMan.SmtpFailReason], [2, 250, 'Success']);
  assert.match(fs.readFileSync(log, 'latin1'), /^--BEGIN SENT QUARVEL EMAIL--\n[^]*\r\n\.\r\n\n--END SENT QUARVEL EMAIL--\n$/);

  // The same connection takes bytes, with whatever line ends.
  const mime = Buffer.from('Subject: raw\n\n.\n..a\n\xFF\n', 'latin1');
  ok(mailMan, mailMan.SendMimeBytes('Ann <ann@example.com>', 'Bob <bob@example.com>, carl@example.com', mime));
  ok(mailMan, mailMan.SendMime('ann@example.com', 'bob@example.com', 'Subject: text\r\n\r\n.'));
  ok(mailMan, mailMan.QuickSend('ann@example.com', 'bob@example.com', 'quick', 'Hallo', '127.0.0.1'));
  const [raw, text, quick] = ['raw', 'text', 'quick'].map((subject) => sink.mails().find((each) => each.text.includes(`Subject: ${subject}\n`)));
  assert.deepEqual([raw.from, raw.to, raw.text], ['ann@example.com', ['bob@example.com', 'carl@example.com'], `${mime.toString('latin1')}\n`]);
  assert.equal(text.text, 'Subject: text\n\n.\n\n');
  assert.match(quick.text, /^Subject: quick$[^]*Hallo/m);
  assert.equal(mailMan.SendMime('ann@example.com', ',,', 'x'), false);
  assert.equal(mailMan.SmtpFailReason, 'NoRecipients');

  // Addresses may stand in lines. None hides behind a line end.
  sink.clear();
  const bob = 'bob@example.com', eve = 'eve@example.com', plain = Buffer.from('Subject: x\r\n\r\n');
  for (const [from, to] of [[bob, `${bob}>\r\nRCPT TO:<${eve}`], [`${bob}>\r\nRCPT TO:<${eve}`, bob], [bob, `${bob}\0${eve}`], [bob, `"a\n<${eve}>" <${bob}>`]])
    assert.deepEqual([mailMan.SendMime(from, to, 'x'), mailMan.SendMimeBytes(from, to, plain), mailMan.QuickSend(from, to, 'x', 'x', 'localhost'),
      mailMan.GetSentToEmailAddrs().Count], [false, false, false, 0], to);
  assert.deepEqual(sink.mails(), []);
  for (const [to, count] of [[`${bob},\nEve <${eve}>`, 2], [`${bob}\r\n${eve}\r\n`, 2], [`Bob\r\n <${bob}>`, 1]])
    assert.deepEqual([mailMan.SendMimeBytes(bob, to, plain), mailMan.GetSentToEmailAddrs().Count], [true, count], to);
});

test('a task sends the mail as it was at the call', async (t) => {
  const sink = await startSmtpSink(t), mailMan = made(sink.port), email = letter();
  const names = ['carl', 'dora', 'emil'];
  const tasks = names.map((name) => {
    email.ClearTo();
    email.AddTo('', `${name}@example.com`);
    Object.assign(email, { Subject: name, Body: `Dear ${name}` });
    return mailMan.SendEmailAsync(email);
  });
  for (const task of await Promise.all(tasks.map(run))) assert.ok(task.TaskSuccess, task.ResultErrorText);
  const mails = sink.mails().sort((a, b) => a.to[0].localeCompare(b.to[0]));
  assert.deepEqual(mails.map((mail) => mail.to), names.map((name) => [`${name}@example.com`]));
  mails.forEach((mail, i) => assert.match(mail.text, new RegExp(`^Subject: ${names[i]}$[^]*Dear ${names[i]}`, 'm')));
  assert.ok(mails.some((mail) => mail.text.includes(email.GetHeaderField('Message-ID'))));
  const answered = letter(), sending = mailMan.SendEmailAsync(answered);
  answered.SetFromMimeText('Message-ID: <question@example.com>\r\n\r\nWhen?');
  assert.ok((await run(sending)).TaskSuccess);
  assert.equal(answered.GetHeaderField('Message-ID'), '<question@example.com>');
  const bad = names.map(() => new StringArray());
  mailMan.SmtpPort = (await startScript(t, [{ RCPT: '550 who?' }])).port;
  await Promise.all(names.map((name, i) => {
    email.ClearTo();
    email.AddTo('', `${name}@example.com`);
    return run(mailMan.VerifyRecipsAsync(email, bad[i]));
  }));
  assert.deepEqual(bad.map((list) => list.GetString(0)), names.map((name) => `${name}@example.com`));
});

test('a task sends the mails of a bundle as they were at the call', async (t) => {
  const sink = await startSmtpSink(t), mailMan = made(sink.port), bundle = new EmailBundle(), names = ['carl', 'dora', 'emil'];
  for (const name of names) bundle.AddEmail(Object.assign(letter({ Subject: name }), { Body: `Dear ${name}` }));
  const [first, , last] = names.map((name, i) => bundle.GetEmail(i)), id = last.GetHeaderField('Message-ID');
  const task = mailMan.SendBundleAsync(bundle);
  bundle.SortBySubject(false);
  Object.assign(first, { Subject: 'other', Body: 'other' }).ClearTo();
  first.AddTo('', 'zoe@example.com');
  bundle.RemoveEmailByIndex(1);
  assert.ok((await run(task)).TaskSuccess, task.ResultErrorText);
  const mails = names.map((name) => sink.mails().find(({ text }) => new RegExp(`^Subject: ${name}$[^]*Dear ${name}`, 'm').test(text)));
  assert.deepEqual(mails.map((mail) => mail.to), names.map(() => ['bob@example.com']));
  // By which the program knows the answers
  assert.notEqual(last.GetHeaderField('Message-ID'), id);
  assert.ok(mails[2].text.includes(last.GetHeaderField('Message-ID')) && mails[0].text.includes(first.GetHeaderField('Message-ID')));
  assert.equal(first.Subject, 'other');
});

test('a signed and encrypted mail can be read by its recipient alone', async (t) => {
  const sink = await startSmtpSink(t), mailMan = made(sink.port), folder = folderFor(t);
  const cert = new Cert();
  ok(cert, cert.LoadPem(fs.readFileSync(certificate('client.pem'), 'utf8') + fs.readFileSync(certificate('client.key'), 'utf8')));
  const email = letter({ SendSigned: true, SendEncrypted: true, SigningHashAlg: 'sha256', Pkcs7CryptAlg: 'aes' });
  ok(email, email.SetSigningCert(cert) && email.SetEncryptCert(cert));
  ok(mailMan, mailMan.SendEmail(email));
  const [{ text }] = sink.mails(), file = path.join(folder, 'mail');
  Object.assign(mailMan, { P7sSigAttachFilename: '', AutoGenMessageId: false });
  email.SendEncrypted = false;
  assert.match(mailMan.RenderToMime(email), /^Content-Disposition: attachment\r\n/m);
  assert.doesNotMatch(text, /^two$/m);
  fs.writeFileSync(file, text.replace(/\n/g, '\r\n'), 'latin1');
  const openssl = (...args) => execFileSync('openssl', ['cms', ...args], { env: { ...process.env, LD_PRELOAD: '' }, stdio: ['ignore', 'pipe', 'pipe'] });
  fs.writeFileSync(file, openssl('-decrypt', '-in', file, '-recip', certificate('client.pem'), '-inkey', certificate('client.key')));
  assert.match(openssl('-verify', '-in', file, '-CAfile', certificate('root.pem'), '-purpose', 'any').toString(), /one\r\n/);
});

// Dovecot checks the login, and gives the mail to the sink behind it.
test('a program logs in by each method, with TLS and without, and a wrong password says so', async (t) => {
  const sink = await startSmtpSink(t);
  const server = await startDovecot(t, { protocol: 'submission',
    lines: ['submission_relay_host = 127.0.0.1', `submission_relay_port = ${sink.port}`, 'hostname = localhost'] });
  const { user: SmtpUsername, password: SmtpPassword, port, tlsPort } = server;
  const ways = [{ SmtpAuthMethod: 'PLAIN' }, { SmtpAuthMethod: 'LOGIN' }, { SmtpAuthMethod: 'CRAM-MD5', StartTLSifPossible: false },
    { StartTLS: true }, { SmtpSsl: true, SmtpPort: tlsPort }, { OAuth2AccessToken: SmtpPassword, SmtpPassword: '' }];
  for (const way of ways) {
    const mailMan = made(port, { SmtpUsername, SmtpPassword, ...way });
    ok(mailMan, mailMan.SendEmail(letter()));
    assert.equal(mailMan.SmtpSslServerCertVerified, way.StartTLSifPossible ?? true);
    assert.ok(mailMan.VerifySmtpLogin() && mailMan.IsSmtpConnected && mailMan.SmtpNoop());
    for (const secret of [SmtpPassword, Buffer.from(SmtpPassword).toString('base64')])
      assert.ok(!`${mailMan.LastErrorText}${mailMan.SmtpSessionLog}`.includes(secret));
    assert.ok(mailMan.CloseSmtpConnection() && !mailMan.IsSmtpConnected);
    if (way.StartTLS || way.SmtpSsl) continue;  // the refusals take their time

    Object.assign(mailMan, way.OAuth2AccessToken ? { OAuth2AccessToken: 'wrong' } : { SmtpPassword: 'wrong' });
    assert.deepEqual([mailMan.SendEmail(letter()), mailMan.SmtpFailReason], [false, 'AuthFailure'], JSON.stringify(way));
  }
  assert.equal(sink.mails().length, ways.length);
});

// Answers by the first word of each command, on each connection as it is told: [{ MAIL: '421 busy' }, {}] is busy once. The
// last entry serves all later ones. It tells the commands that it gets; `early` answers while a mail is coming.
const startScript = (t, connections, names = 'server') => serve(t, ({ connections, cert, key }) => {
  let count = 0;
  return net.createServer((socket) => {
    const replies = { greeting: '220 hi', EHLO: '250 STARTTLS', MAIL: '250 ok', RCPT: '250 ok', DATA: '354 go', RSET: '250 ok',
      STARTTLS: '454 no', QUIT: '221 bye', '.': '250 sent', ...connections[Math.min(count++, connections.length - 1)] };
    let inMail = false;
    const talk = (stream) => {
      let text = '';
      stream.on('error', () => {}).on('data', (data) => {
        if (inMail && replies.early) return stream.end(`${replies.early}\r\n`);
        text += data.toString('latin1');
        for (let end; (end = text.indexOf('\r\n')) >= 0;) {
          const line = text.slice(0, end), word = inMail ? line : line.split(' ')[0];
          text = text.slice(end + 2);
          if (inMail && line !== '.') continue;
          tell(line);
          const reply = replies[word] ?? '500 what?';
          if (reply) stream.write(`${reply}\r\n`);
          inMail = word === 'DATA' && reply.startsWith('354');
          if (reply.startsWith('421')) stream.end();
          if (word !== 'STARTTLS' || !reply.startsWith('220')) continue;
          stream.removeAllListeners('data');
          return talk(new tls.TLSSocket(stream, { isServer: true, cert: fs.readFileSync(cert), key: fs.readFileSync(key) }));
        }
      });
    };
    talk(socket);
    socket.write(`${replies.greeting}\r\n`);
  });
}, { connections, cert: certificate(`${names}.pem`), key: certificate(`${names}.key`) });

test('postfix takes a mail and brings it to its mailbox', { skip: process.getuid() !== 0 && 'only root can start it' }, async (t) => {
  const dovecot = await startDovecot(t, { protocol: 'pop3' }), { port } = await startPostfix(t, dovecot);
  const mailMan = made(port), folder = path.join(dovecot.folder, 'mail/mailuser/Maildir/new'), email = letter();
  email.AddTo('', 'anna@test.example');
  email.AddStringAttachment('list.txt', 'milk\n.\neggs');
  ok(mailMan, mailMan.SendEmail(email));
  const delivered = () => (fs.existsSync(folder) ? fs.readdirSync(folder) : []);
  for (const latest = Date.now() + 20000; !delivered().length && Date.now() < latest;) await sleep(50);
  const read = new Email();
  ok(read, read.LoadEml(path.join(folder, delivered()[0])));
  assert.deepEqual([read.Subject, read.GetAttachmentString(0, 'utf-8')], ['Grüße', 'milk\n.\neggs']);
});

test('a mail is sent once more only when the server had ended the session before', async (t) => {
  const mail = ['EHLO', 'MAIL', 'RCPT', 'DATA', '.'];
  for (const [connections, success, reason, said] of [
    [[{ EHLO: '250 x', MAIL: '421 busy' }, { EHLO: '250 x' }], true, 'Success', ['EHLO', 'MAIL', ...mail]],
    [[{ EHLO: '250 x', MAIL: '421 busy' }], false, 'FromFailure', ['EHLO', 'MAIL', 'EHLO', 'MAIL']],
    [[{ EHLO: '250 x', '.': '421 busy' }], false, 'DataFailure', mail],
    [[{ EHLO: '250 x', early: '552 too big' }], false, 'DataFailure', mail.slice(0, 4)],
    [[{ greeting: '554 no' }], false, 'GreetingError', []],
  ]) {
    const server = await startScript(t, connections), mailMan = made(server.port);
    assert.deepEqual([mailMan.SendMimeBytes('a@x.org', 'b@x.org', Buffer.alloc(3e7, 'some text\r\n')), mailMan.SmtpFailReason],
      [success, reason], mailMan.LastErrorText);
    assert.deepEqual((await server.said(said.length)).map((line) => line.split(' ')[0]), said);
    assert.equal(mailMan.GetSentToEmailAddrs().Count, success ? 1 : 0);
  }
});

// It holds back each small piece until the one before is acknowledged.
test('replies that a server sends one by one come without a pause', async (t) => {
  const server = await startScript(t, [{ EHLO: '250-PIPELINING\r\n250 x' }]), mailMan = made(server.port);
  ok(mailMan, mailMan.SmtpConnect());
  const start = Date.now(), count = 50;
  for (let i = 0; i < count; i++) ok(mailMan, mailMan.SendMime('a@x.org', 'b@x.org, c@x.org', 'Subject: x\r\n\r\n'));
  assert.ok(Date.now() - start < 30 * count);
});

test('nobody between here and the server learns a password', async (t) => {
  const offer = { EHLO: '250-x\r\n250-STARTTLS\r\n250 AUTH PLAIN', STARTTLS: '220 go', AUTH: '235 ok' };
  const login = { SmtpUsername: 'ann', SmtpPassword: 'geheim' };
  for (const [names, settings, replies, reason] of [
    ['server', login, {}, 'Success'],
    ['unknown', login, {}, 'StartTlsFailed'],
    ['wrong-name', login, {}, 'StartTlsFailed'],
    ['unknown', {}, {}, 'Success'],                      // without a login any certificate is better than none
    ['unknown', { StartTLS: true }, {}, 'StartTlsFailed'],
    ['server', { ...login, StartTLS: true }, { STARTTLS: '454 no' }, 'StartTlsFailed'],
    ['server', login, { STARTTLS: '220 go\r\n250 AUTH PLAIN' }, 'StartTlsFailed'],  // what came before TLS is no answer within it
  ]) {
    const server = await startScript(t, [{ ...offer, ...replies }], names), mailMan = made(server.port, settings);
    const success = mailMan.SendMime('a@x.org', 'b@x.org', 'Subject: x\r\n\r\n');
    assert.deepEqual([success, mailMan.SmtpFailReason], [reason === 'Success', reason], `${names}: ${mailMan.LastErrorText}`);
    assert.equal(mailMan.SmtpSslServerCertVerified, success && names === 'server');
    assert.equal(mailMan.SmtpAuthenticate(), success);
    mailMan.CloseSmtpConnection();
    const said = await server.said(success ? 8 : 2);
    assert.equal(said.some((line) => line.startsWith('AUTH')), success && 'SmtpUsername' in settings);
  }
});

test('a login goes only over a connection that fits what is set now', async (t) => {
  const replies = { EHLO: '250 AUTH PLAIN', AUTH: '235 ok' }, login = { SmtpUsername: 'ann', SmtpPassword: 'geheim' };
  const server = await startScript(t, [replies]), mailMan = made(server.port, login);
  ok(mailMan, mailMan.SmtpConnect() && mailMan.SmtpAuthenticate());
  mailMan.SmtpUsername = 'bob';
  ok(mailMan, mailMan.SmtpAuthenticate() && mailMan.SmtpConnect());
  mailMan.StartTLS = true;
  assert.deepEqual([mailMan.SmtpAuthenticate(), mailMan.SmtpFailReason, mailMan.IsSmtpConnected], [false, 'StartTlsFailed', false]);
  const said = (await server.said(6)).map((line) => line.split(' ')[0]);
  assert.deepEqual(said, ['EHLO', 'AUTH', 'EHLO', 'AUTH', 'EHLO', 'STARTTLS']);

  // A server that has proven nothing, and a connection made when that was enough
  const secure = { EHLO: '250-STARTTLS\r\n250 AUTH PLAIN', STARTTLS: '220 go', AUTH: '235 ok' };
  for (const [names, before, after] of [['unknown', {}, login], ['unknown', { ...login, RequireSslCertVerify: false }, { RequireSslCertVerify: true }],
    ['unknown', {}, { StartTLS: true }], ['server', {}, { TlsPinSet: 'sha256, base64, AAAA' }]]) {
    const server = await startScript(t, [secure], names), mailMan = made(server.port, before);
    assert.ok(mailMan.IsSmtpDsnCapable() === false && mailMan.SmtpConnect() && mailMan.SmtpConnect(), mailMan.LastErrorText);
    assert.deepEqual(await server.said(3), ['EHLO', 'STARTTLS', 'EHLO'].map((word, i) => server.told()[i].match(word)?.input));
    Object.assign(mailMan, after);
    assert.deepEqual([mailMan.SmtpAuthenticate(), mailMan.SmtpFailReason], [false, 'StartTlsFailed'], JSON.stringify(after));
    assert.equal((await server.said(5)).length, 5);
  }
});

test('a login that a program makes itself leaves no password in the logs', async (t) => {
  const server = await startScript(t, [{ EHLO: '250 x', AUTH: '334 VXNlcm5hbWU6', YW5u: '334 UGFzc3dvcmQ6', Z2VoZWlt: '235 ok' }]);
  const mailMan = made(server.port);
  for (const [line, reply] of [['AUTH LOGIN', /^334/], ['YW5u', /^334/], ['Z2VoZWlt', /^235/]])
    assert.match(mailMan.SmtpSendRawCommand(line, 'utf-8', false), reply);
  assert.doesNotMatch(mailMan.LastErrorText + mailMan.SmtpSessionLog, /Z2VoZWlt/);
});

test('others can look, change and stop while a mail waits for a silent server', async (t) => {
  const server = await startScript(t, [{ EHLO: '250 x', '.': '' }]), mailMan = made(server.port, { HeartbeatMs: 50 });
  const email = letter(), task = mailMan.SendEmailAsync(email), second = mailMan.SmtpNoopAsync();
  const sent = run(task);
  await server.said(5);
  email.Subject = 'another';
  mailMan.SmtpPort = 1;
  assert.ok(mailMan.IsSmtpConnected && mailMan.SmtpSessionLog.includes('DATA'));
  const waiting = run(second);
  mailMan.AbortCurrent = true;
  await sent;
  await waiting;
  assert.equal(task.GetResultBool(), false);
  assert.equal(second.GetResultBool(), false);
  assert.equal(mailMan.GetSentToEmailAddrs().Count, 0);
  assert.equal(mailMan.IsSmtpConnected, false);
});

test('a list of addresses gets one mail each, or one for a hundred', async (t) => {
  const sink = await startSmtpSink(t), file = path.join(folderFor(t), 'list');
  fs.writeFileSync(file, Array.from({ length: 250 }, (_, i) => `Person ${i} <p${i}@example.com>\r\n\r\n`).join(''));
  const email = letter({ FileDistList: file });
  for (const [SendIndividual, sizes] of [[false, [100, 100, 50]], [true, Array(250).fill(1)]]) {
    const mailMan = made(sink.port, { SendIndividual, AllOrNone: true });
    ok(mailMan, mailMan.SendEmail(email));
    const mails = sink.mails();
    sink.clear();
    assert.deepEqual(mails.map(({ to }) => to.length).sort((a, b) => b - a), sizes);
    assert.equal(mails.some(({ text }) => text.includes('To: "Person 249" <p249@example.com>')), SendIndividual);
    assert.equal(new Set(mails.map(({ text }) => /^Message-ID: .*/m.exec(text)[0])).size, sizes.length);
    assert.equal(mailMan.GetSentToEmailAddrs().Count, 250);
    assert.ok(mailMan.AllOrNone);
  }
  assert.deepEqual([email.NumTo, email.FileDistList], [1, file]);
  const mailMan = made(sink.port);
  ok(mailMan, mailMan.SendMimeToList('a@x.org', file, 'Subject: x\r\n\r\ny'));
  assert.equal(sink.mails().length, 3);

  const refusing = await startSmtpSink(t, '-f', 'RCPT'), other = made(refusing.port);
  assert.deepEqual([other.SendEmail(email), other.SmtpFailReason, other.GetBadEmailAddrs().Count], [false, 'NoValidRecipients', 250]);
  const bad = new StringArray();
  ok(other, other.VerifyRecips(letter(), bad));
  assert.equal(bad.GetString(0), 'bob@example.com');
});

test('a service sends later what was left for it', async (t) => {
  const sink = await startSmtpSink(t), folder = folderFor(t), queue = path.join(folder, 'queue');
  fs.mkdirSync(path.join(folder, 'quarvel'));
  fs.mkdirSync(queue);
  process.env.XDG_CONFIG_HOME = folder;
  t.after(() => delete process.env.XDG_CONFIG_HOME);
  const program = made(sink.port, { UncommonOptions: 'SendQ', SmtpAuthMethod: 'NONE', SmtpUsername: 'annie', DsnEnvid: 'id1', SocksPassword: 'geheim' });
  const email = letter({ BounceAddress: 'bounces@example.com' });
  email.AddBcc('', 'carl@example.com');
  const settings = [`QueueDir = ${queue}`, 'QueueKey = the key'];
  for (const known of [[], settings.slice(0, 1)]) {
    fs.writeFileSync(path.join(folder, 'quarvel/settings'), ['[LOCAL_MACHINE/Software/quarvel/Spoolq]', ...known, ''].join('\n'));
    assert.equal(program.SendEmail(email), false);
  }
  assert.deepEqual(fs.readdirSync(queue), []);
  fs.writeFileSync(path.join(folder, 'quarvel/settings'), ['[LOCAL_MACHINE/Software/quarvel/Spoolq]', ...settings, ''].join('\n'));
  ok(program, program.SendEmail(email));

  const [name] = fs.readdirSync(queue), file = fs.readFileSync(path.join(queue, name));
  assert.match(name, /^e_\d{8}_\d{6}_[0-9a-f]{9}_[0-9A-F]{8}\.eml$/);
  const fields = Object.fromEntries(file.toString().split('\r\n\r\n')[0].split('\r\n').map((line) => line.split(': ')));
  assert.equal(fields['x-recipients'], 'bob@example.com,carl@example.com');
  // AES with 128 bits, CBC, zeros as IV, padded twice
  const decrypted = execFileSync('openssl', ['enc', '-d', '-aes-128-cbc', '-K', createHash('md5').update('the key').digest('hex'), '-iv', '0'.repeat(32)],
    { input: Buffer.from(fields['x-smtpUsername'], 'base64'), env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(decrypted.toString('latin1'), `annie${'\x0B'.repeat(11)}`);

  const service = new MailMan();
  ok(service, service.SendMimeBytes('', '', file));
  const [mail] = sink.mails();
  assert.deepEqual([mail.from, mail.to], ['bounces@example.com', ['bob@example.com', 'carl@example.com']]);
  assert.match(mail.text, /^MIME-Version: 1.0\n[^]*^Subject:/m);
  assert.deepEqual([service.SmtpHost, service.SmtpPort, service.SmtpUsername, service.DsnEnvid], ['localhost', sink.port, 'annie', 'id1']);
  const data = new BinData();
  data.AppendBinary(file);
  ok(service, service.SendMimeBd('', '', data));
});

test('a server that wants NTLM gets it', async (t) => {
  // It checks the answer with the password that it knows, on this thread: the client works beside it.
  const server = net.createServer((socket) => {
    let challenge;
    const check = (message) => {
      const ntlm = new Ntlm();
      ntlm.TargetName = ntlm.NetBiosDomainName = 'HOME';
      ntlm.NetBiosComputerName = 'SERVER';
      ntlm.SetFlag('T', true);
      if (!challenge) return `334 ${challenge = ntlm.GenType2(message)}`;
      ntlm.LoadType3(message);
      ntlm.Password = 'geheim';
      return ntlm.CompareType3(message, ntlm.GenType3(challenge)) ? '235 ok' : '535 no';
    };
    const replies = { EHLO: '250-x\r\n250 AUTH NTLM', AUTH: '334', QUIT: '221 bye' };
    socket.on('error', () => {}).on('data', (data) => {
      const line = data.toString().trim();
      socket.write(`${replies[line.split(' ')[0]] ?? check(line)}\r\n`);
    });
    socket.write('220 hi\r\n');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  const mailMan = made(server.address().port, { SmtpUsername: 'ann' });
  for (const password of ['geheim', 'falsch']) {
    const secret = new SecureString();
    assert.ok(secret.Append(password) && mailMan.SetPassword('smtp', secret));
    const task = mailMan.OpenSmtpConnectionAsync();
    await run(task);
    assert.equal(task.GetResultBool(), password === 'geheim', mailMan.LastErrorText);
    assert.doesNotMatch(mailMan.LastErrorText + mailMan.SmtpSessionLog, /TlRMTVNTUAAD/);  // the answer: a password could be guessed from it
  }
  await run(mailMan.CloseSmtpConnectionAsync());
});

test('a mail can be seen as it would be sent', () => {
  const mailMan = new MailMan(), email = letter(), data = new BinData(), text = new StringBuilder();
  const id = email.GetHeaderField('Message-ID');
  email.AddHeaderField('Content-Transfer-Encoding', '8bit');
  email.Body = 'x'.repeat(60) + 'Grüße';
  mailMan.AutoGenMessageId = false;
  const mime = mailMan.RenderToMime(email);
  assert.ok(mailMan.RenderToMimeBd(email, data) && mailMan.RenderToMimeSb(email, text));
  assert.deepEqual([text.GetAsString(), mailMan.RenderToMimeBytes(email)], [mime, data.GetBinary()]);
  assert.equal(email.GetHeaderField('Message-ID'), id);
  assert.doesNotMatch(mime, /QVX-/);
  email.SendEncrypted = true;  // for nobody whose certificate is known
  assert.equal(mailMan.RenderToMime(email), null);
});
