'use strict';

const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { test } = require('node:test');
const { BinData, Cert, Email, MailMan, Socket, Ssh, SshKey, StringArray, TrustedRoots } = require('../..');
const { certificate, serve, startDovecot, startSmtpSink, startSshd } = require('./servers.js');

new TrustedRoots().LoadPemFile(certificate('root.pem'));

const run = (task) => new Promise((done) => task.Run(() => done(task)));
const ok = (object, result) => (assert.ok(result, object.LastErrorText), result);
const listOf = (...texts) => {
  const list = new StringArray();
  for (const text of texts) list.Append(text);
  return list;
};
const subjects = (bundle) => Array.from({ length: bundle.MessageCount }, (_, i) => bundle.GetEmail(i).Subject);
const mime = (subject, text) => `Subject: ${subject}\r\nFrom: Ann <ann@example.com>\r\nTo: bob@example.com\r\n\r\n${text}`;

// A mailbox with one mail for each text, in this order.
async function startMailbox(t, texts) {
  const server = await startDovecot(t, { protocol: 'pop3' }), folder = path.join(server.folder, 'mail', server.user, 'Maildir/new');
  fs.mkdirSync(folder, { recursive: true });
  const { uid, gid } = fs.statSync(path.join(server.folder, 'mail'));
  texts.forEach((text, i) => fs.writeFileSync(path.join(folder, `${1e9 + i}.mail${i}.host`), text));
  for (let each = folder; each !== path.join(server.folder, 'mail'); each = path.dirname(each)) fs.chownSync(each, uid, gid);
  for (const each of fs.readdirSync(folder)) fs.chownSync(path.join(folder, each), uid, gid);
  const made = (settings) => Object.assign(new MailMan(),
    { MailHost: 'localhost', MailPort: server.port, PopUsername: server.user, PopPassword: server.password, ReadTimeout: 20, ...settings });
  return { ...server, made };
}
const few = ['one', 'two', 'three', 'four'].map((name, i) => mime(name, `text ${i}\r\n${'x'.repeat(i * 100)}\r\n`));

test('a program logs in by each method, and a wrong password says so', async (t) => {
  const { made, tlsPort, password, folder } = await startMailbox(t, few), traffic = path.join(folder, 'traffic');
  for (const way of [{}, { UseApop: true }, { Pop3Stls: true }, { PopSsl: true, MailPort: tlsPort }, { OAuth2AccessToken: password }]) {
    const mailMan = made({ ...way, LogMailReceivedFilename: traffic });
    assert.equal(mailMan.CheckMail(), 4, mailMan.LastErrorText);
    assert.deepEqual([mailMan.Pop3SessionId, mailMan.Pop3SslServerCertVerified], [1, Boolean(way.PopSsl || way.Pop3Stls)]);
    assert.equal(mailMan.GetPop3SslServerCert()?.SubjectCN, way.PopSsl || way.Pop3Stls ? 'localhost' : undefined);
    for (const secret of [password, Buffer.from(password).toString('base64')])
      assert.ok(!`${mailMan.LastErrorText}${mailMan.Pop3SessionLog}${fs.readFileSync(traffic)}`.includes(secret));
    assert.ok(mailMan.Pop3EndSession() && !mailMan.IsPop3Connected && mailMan.Pop3EndSession());
  }
  for (const way of [{ PopPassword: 'wrong' }, { OAuth2AccessToken: 'wrong' }]) {
    const mailMan = made(way);
    assert.deepEqual([mailMan.CheckMail(), mailMan.LastMethodSuccess], [-1, false]);
    assert.match(mailMan.LastErrorText, /POP3 authentication failed/);
  }
});

test('mails come as a whole, as headers and as bytes', async (t) => {
  const { made } = await startMailbox(t, [...few, mime('Grüße', '.\r\n..\r\nlast\r\n')]), mailMan = made();
  assert.equal(mailMan.FetchByMsgnum(1), null);
  assert.match(mailMan.LastErrorText, /Must have a POP3 session already established\./);
  const uidls = ok(mailMan, mailMan.GetUidls());
  assert.equal(uidls.Count, 5);
  const last = uidls.GetString(4), data = new BinData();
  ok(mailMan, mailMan.FetchMimeBd(last, data));
  assert.match(data.GetString('utf-8'), /^Subject: Grüße\r\n[^]*\r\n\r\n\.\r\n\.\.\r\nlast\r\n$/);
  assert.deepEqual(mailMan.FetchMime(last), mailMan.FetchMimeByMsgnum(5));
  assert.equal(mailMan.GetSizeByUidl(last), data.NumBytes);

  const email = ok(mailMan, mailMan.FetchEmail(last));
  assert.deepEqual([email.Subject, email.Uidl, email.Body.trimEnd()], ['Grüße', last, '.\r\n..\r\nlast']);
  const header = ok(mailMan, mailMan.FetchSingleHeader(1, 5));
  assert.deepEqual([header.GetHeaderField('QVZ-HeaderOnly'), header.GetHeaderField('QVZ-Size'), header.Body.trimEnd()],
    ['true', String(data.NumBytes), '.']);
  assert.equal(ok(mailMan, mailMan.GetFullEmail(header)).Body, email.Body);
  assert.equal(ok(mailMan, mailMan.FetchSingleHeaderByUidl(0, uidls.GetString(0))).Subject, 'one');
  assert.equal(mailMan.GetFullEmail(new Email()), null);
  assert.match(ok(mailMan, mailMan.GetMailboxInfoXml()), new RegExp(`^<mailbox count="5" size="\\d+">\\r\\n(<email uidl="[^"]+" size="\\d+" />\\r\\n){5}</mailbox>$`));
  assert.equal(mailMan.Pop3SendRawCommand('CAPA', '').split('\r\n')[0], '+OK');
  assert.equal(mailMan.GetMailboxCount(), 5);
});

test('a mail that was signed and encrypted is opened with the key', async (t) => {
  const cert = new Cert(), email = Object.assign(new Email(), { Subject: 'sealed', From: 'ann@example.com', Body: 'tea', SendSigned: true, SendEncrypted: true });
  ok(cert, cert.LoadPem(fs.readFileSync(certificate('client.pem'), 'utf8') + fs.readFileSync(certificate('client.key'), 'utf8')));
  ok(email, email.AddTo('', 'bob@example.com') && email.SetSigningCert(cert) && email.SetEncryptCert(cert));
  const { made } = await startMailbox(t, [new MailMan().RenderToMimeBytes(email)]), mailMan = made();
  ok(mailMan, mailMan.Pop3BeginSession());
  const closed = ok(mailMan, mailMan.FetchByMsgnum(1));
  assert.deepEqual([closed.ReceivedEncrypted, closed.Decrypted], [true, false]);
  ok(mailMan, mailMan.SetDecryptCert(cert));
  const opened = ok(mailMan, mailMan.FetchByMsgnum(1));
  assert.deepEqual([opened.Decrypted, opened.SignaturesValid, opened.Body.trimEnd()], [true, true, 'tea']);
  mailMan.AutoUnwrapSecurity = false;
  assert.equal(ok(mailMan, mailMan.FetchByMsgnum(1)).Decrypted, false);
});

test('lists of mails hold what was asked for', async (t) => {
  const { made } = await startMailbox(t, few), mailMan = made({ MaxCount: 3 });
  assert.deepEqual(subjects(ok(mailMan, mailMan.CopyMail())), ['two', 'three', 'four']);
  assert.deepEqual(subjects(ok(mailMan, mailMan.GetAllHeaders(1))), ['one', 'two', 'three']);
  assert.deepEqual(subjects(ok(mailMan, mailMan.GetHeaders(0, -5, 100))), ['one', 'two', 'three', 'four']);
  assert.deepEqual(subjects(ok(mailMan, mailMan.GetHeaders(0, 2, 1))), ['three']);
  Object.assign(mailMan, { MaxCount: 0, SizeLimit: 300, Filter: 'Subject like "t*"' });
  assert.deepEqual(subjects(ok(mailMan, mailMan.CopyMail())), ['two', 'three']);
  const uidls = mailMan.GetUidls(), some = listOf(uidls.GetString(3), 'unknown', uidls.GetString(0));
  assert.deepEqual(subjects(ok(mailMan, mailMan.FetchMultiple(some))), ['four', 'one']);
  assert.deepEqual(subjects(ok(mailMan, mailMan.FetchMultipleHeaders(some, 1))), ['four', 'one']);
  assert.match(ok(mailMan, mailMan.FetchMultipleMime(some)).GetString(1), /Subject: one\r\n/);
});

test('the server deletes what was marked, and only that, when the session ends', async (t) => {
  const { made } = await startMailbox(t, few), mailMan = made({ Filter: 'Subject = "two"' });
  const left = () => subjects(made().GetAllHeaders(1)).join();
  assert.deepEqual(subjects(ok(mailMan, mailMan.TransferMail())), ['two']);
  assert.deepEqual([mailMan.Pop3SessionId, mailMan.IsPop3Connected, left()], [0, false, 'one,three,four']);

  mailMan.ImmediateDelete = false;
  const uidls = mailMan.GetUidls(), email = mailMan.FetchByMsgnum(1);
  ok(mailMan, mailMan.DeleteByUidl(uidls.GetString(1)) && mailMan.DeleteByMsgnum(1));
  mailMan.Filter = '';
  assert.deepEqual(subjects(ok(mailMan, mailMan.CopyMail())), ['four']);  // those that are left
  ok(mailMan, mailMan.Pop3EndSessionNoQuit());
  assert.equal(left(), 'one,three,four');

  ok(mailMan, mailMan.DeleteEmail(email) && mailMan.Pop3EndSession());
  assert.equal(left(), 'three,four');
  mailMan.ImmediateDelete = true;
  ok(mailMan, mailMan.DeleteEmail(email));
  assert.match(mailMan.LastErrorText, /Nothing to delete, that UIDL is not in the mailbox\./);
  const bundle = made({ MaxCount: 1 }).GetAllHeaders(1);
  ok(mailMan, mailMan.DeleteBundle(bundle) && mailMan.DeleteBundle(bundle));
  assert.equal(left(), 'four');
  ok(mailMan, mailMan.DeleteMultiple(listOf(uidls.GetString(0), 'unknown')));
  const last = mailMan.GetUidls().GetString(0), mimes = ok(mailMan, mailMan.TransferMultipleMime(listOf(last, last)));
  assert.deepEqual([mimes.Count, mailMan.LastMethodSuccess, mailMan.CheckMail()], [1, true, 0]);
  assert.equal(ok(mailMan, mailMan.CopyMail()).MessageCount, 0);
});

test('a server that wants TLS before the login gets it', async (t) => {
  for (const accepts of [true, false]) {
    const server = await serve(t, ({ accepts, cert, key }) => net.createServer((socket) => {
      const talk = (stream) => stream.on('error', () => {}).on('data', (data) => {
        const line = data.toString().trim(), isSecure = stream !== socket;
        tell(`${isSecure ? 'secure ' : ''}${line}`);
        if (line === 'STLS' && accepts) {
          stream.removeAllListeners('data').write('+OK\r\n');
          return talk(new tls.TLSSocket(stream, { isServer: true, cert: fs.readFileSync(cert), key: fs.readFileSync(key) }));
        }
        stream.write({ CAPA: '-ERR\r\n', STLS: '-ERR\r\n', STAT: '+OK 7 7\r\n' }[line] ?? (isSecure ? '+OK\r\n' : '-ERR This server Requires SSL\r\n'));
      });
      talk(socket);
      socket.write('+OK hi\r\n');
    }), { accepts, cert: certificate('server.pem'), key: certificate('server.key') });
    const mailMan = Object.assign(new MailMan(), { MailHost: 'localhost', MailPort: server.port, PopUsername: 'u', PopPassword: 'p', ReadTimeout: 20 });
    assert.deepEqual([mailMan.CheckMail(), mailMan.Pop3Stls], accepts ? [7, true] : [-1, false], mailMan.LastErrorText);
    const said = ['USER u', 'CAPA', 'STLS', ...accepts ? ['secure USER u', 'secure PASS p', 'secure STAT'] : []];
    assert.deepEqual(await server.said(said.length), said);
    if (!accepts) continue;
    mailMan.TlsPinSet = 'sha256, base64, AAAA';  // that session is none for who wants another server
    assert.deepEqual([mailMan.CheckMail(), mailMan.Pop3Authenticate()], [-1, false]);
    assert.deepEqual((await server.said(said.length + 2)).slice(said.length), ['CAPA', 'STLS']);
    mailMan.MailHost = 'another';  // which need not want it
    assert.equal(mailMan.Pop3Stls, false);
  }
});

test('a mail that is text in no known charset keeps all its bytes', async (t) => {
  const { made } = await startMailbox(t, [Buffer.from(mime('odd', '\x81\x90\xE9\r\n'), 'latin1'), mime('usual', '\u00CD\r\n')]), mailMan = made();
  const mimes = ok(mailMan, mailMan.TransferMultipleMime(mailMan.GetUidls()));
  assert.deepEqual([0, 1].map((i) => mimes.GetString(i).split('\r\n\r\n')[1].trim()), ['\x81\x90\xE9', '\u00CD']);
});

test('a connection in the clear gets no password once TLS is wanted', async (t) => {
  const server = await serve(t, () => net.createServer((socket) => {
    socket.on('error', () => {}).on('data', (data) => {
      tell(data.toString().trim());
      socket.write('-ERR\r\n');
    }).write('+OK hi\r\n');
  }));
  const mailMan = Object.assign(new MailMan(), { MailHost: 'localhost', MailPort: server.port, PopUsername: 'u', PopPassword: 'p', ReadTimeout: 20 });
  ok(mailMan, mailMan.Pop3Connect());
  mailMan.Pop3Stls = true;
  assert.deepEqual([mailMan.Pop3Authenticate(), mailMan.IsPop3Connected], [false, false]);
  assert.deepEqual(await server.said(2), ['CAPA', 'STLS']);
});

// A server that hangs up in the middle of the second mail, once. Its mails then have other numbers.
const startMoody = (t) => serve(t, () => {
  let mails = ['a', 'b', 'c'], sessions = 0;
  return net.createServer((socket) => {
    const isFirst = ++sessions === 1, marked = new Set();
    if (!isFirst) mails = ['new', ...mails];
    socket.on('error', () => {}).write('+OK hi\r\n');
    let text = '';
    socket.on('data', (data) => {
      text += data;
      for (let end; (end = text.indexOf('\r\n')) >= 0;) {
        const [command, number] = text.slice(0, end).split(' ');
        text = text.slice(end + 2);
        const list = (each) => `+OK\r\n${mails.map((mail, i) => `${i + 1} ${each(mail)}\r\n`).join('')}.\r\n`;
        if (command === 'DELE') marked.add(mails[number - 1]);
        if (command === 'QUIT') tell([...marked].join());
        if (command === 'RETR' && isFirst && number === '2') return socket.end('+OK\r\nSubject: ha');
        if (command === 'NOOP' && isFirst) return socket.end('-ERR Shutting down\r\n');
        socket.write({ STAT: `+OK ${mails.length} 9\r\n`, LIST: list(() => 20), UIDL: list((mail) => mail),
          RETR: `+OK\r\nSubject: ${mails[number - 1]}\r\n\r\n.\r\n` }[command] ?? '+OK\r\n');
      }
    });
  });
});

test('a lost connection costs no mail, and deletes no other', async (t) => {
  const server = await startMoody(t);
  const mailMan = Object.assign(new MailMan(), { MailHost: '127.0.0.1', MailPort: server.port, PopUsername: 'u', PopPassword: 'p', ReadTimeout: 20 });
  assert.deepEqual(subjects(ok(mailMan, mailMan.TransferMail())), ['a', 'b', 'c']);
  assert.deepEqual(await server.said(1), ['a,b,c']);
});

test('what a server says when it ends the session is no answer', async (t) => {
  const server = await startMoody(t);
  const mailMan = Object.assign(new MailMan(), { MailHost: '127.0.0.1', MailPort: server.port, PopUsername: 'u', PopPassword: 'p' });
  ok(mailMan, mailMan.Pop3BeginSession());
  ok(mailMan, mailMan.Pop3Noop());
});

test('tasks fetch, and others may ask for settings meanwhile', async (t) => {
  const { made } = await startMailbox(t, few), mailMan = made(), data = new BinData();
  const [uidls, count] = await Promise.all([run(mailMan.GetUidlsAsync()), run(mailMan.CheckMailAsync())]);
  assert.equal(count.GetResultInt(), 4);
  const list = new StringArray();
  ok(list, list.LoadTaskResult(uidls));
  const fetched = await run(mailMan.FetchMimeBdAsync(list.GetString(0), data));
  assert.ok(fetched.GetResultBool() && data.GetString('utf-8').startsWith('Subject: one'));
});

test('both sessions go through an SSH server', async (t) => {
  const { made } = await startMailbox(t, few), sink = await startSmtpSink(t), sshd = await startSshd(t), key = new SshKey();
  key.FromOpenSshPrivateKey(fs.readFileSync(sshd.key, 'utf8'));
  const ssh = new Ssh(), socket = new Socket();
  ok(ssh, ssh.Connect('127.0.0.1', sshd.port) && ssh.AuthenticatePk(sshd.user, key));
  ok(socket, socket.SshOpenTunnel('127.0.0.1', sshd.port) && socket.SshAuthenticatePk(sshd.user, key));
  const ways = [(mailMan) => mailMan.UseSsh(ssh), (mailMan) => mailMan.UseSshTunnel(socket),
    (mailMan) => mailMan.SshOpenTunnel('127.0.0.1', sshd.port) && mailMan.SshAuthenticatePk(sshd.user, key)];
  for (const way of ways) {
    const mailMan = made({ SmtpHost: '127.0.0.1', SmtpPort: sink.port });
    ok(mailMan, way(mailMan));
    assert.equal(mailMan.CheckMail(), 4, mailMan.LastErrorText);
    assert.match(mailMan.LastErrorText, /isInSshTunnel: 1/);
    ok(mailMan, mailMan.SendMime('ann@example.com', 'bob@example.com', few[0]));
    ok(mailMan, mailMan.VerifySmtpLogin());
    assert.match(mailMan.LastErrorText, /TCP inside SSH Tunnel/);
    ok(mailMan, mailMan.Pop3EndSession() && mailMan.Pop3BeginSession());  // another channel
    ok(mailMan, mailMan.SshCloseTunnel());
    assert.deepEqual([mailMan.IsPop3Connected, mailMan.IsSmtpConnected], [false, false]);
  }
  assert.equal(sink.mails().length, ways.length);
  const mailMan = made();
  assert.equal(mailMan.UseSsh(new Ssh()), false);
  assert.match(mailMan.LastErrorText, /No SSH transport exists/);
  assert.equal(mailMan.SshAuthenticatePw('a', 'b'), false);
});

// What a hostile or broken server says after the login, and what becomes of it
test('a server that talks nonsense costs no more than the connection', async (t) => {
  const odd = await serve(t, () => net.createServer((socket) => {
    let text = '';
    socket.on('error', () => {}).write('+OK hi\r\n');
    socket.on('data', (data) => {
      text += data;
      for (let end; (end = text.indexOf('\r\n')) >= 0;) {
        const [command] = text.slice(0, end).split(' ');
        text = text.slice(end + 2);
        if (command === 'RSET') return;  // and not a word
        if (command === 'NOOP') return socket.write('x'.repeat(1e6));
        socket.write({ STAT: '+OK 99999999999 -1\r\n', LIST: '+OK\r\n1 99999999999999999999\r\n-1 5\r\n2147483648 5\r\n.\r\n',
          UIDL: `+OK\r\n1 ${'"&<'.repeat(9)}\r\n4999999 a\r\n.\r\n` }[command] ?? '+OK\r\n');
      }
    });
  }));
  const mailMan = Object.assign(new MailMan(), { MailHost: '127.0.0.1', MailPort: odd.port, PopUsername: 'u', PopPassword: 'p', ReadTimeout: 20 });
  assert.equal(mailMan.CheckMail(), -1);
  assert.match(mailMan.LastErrorText, /Failed to parse STAT response/);
  assert.equal(ok(mailMan, mailMan.GetUidls()).Count, 2);
  assert.equal(mailMan.Pop3Noop(), false);
  assert.match(mailMan.LastErrorText, /line without an end/);
  assert.equal(mailMan.IsPop3Connected, false);
  mailMan.ReadTimeout = 1;
  assert.deepEqual([mailMan.Pop3Reset(), mailMan.IsPop3Connected, mailMan.Pop3BeginSession()], [false, false, true]);
  // Somebody who waits can be stopped.
  mailMan.ReadTimeout = 60;
  const waiting = run(mailMan.Pop3ResetAsync());
  const stop = setInterval(() => { mailMan.AbortCurrent = true; }, 50);
  assert.equal((await waiting).GetResultBool(), false);
  clearInterval(stop);
  assert.equal(mailMan.IsPop3Connected, false);
});

test('mails are loaded from files', (t) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'mail-files-'));
  t.after(() => fs.rmSync(folder, { recursive: true, force: true }));
  const file = (name, text) => (fs.writeFileSync(path.join(folder, name), text), path.join(folder, name));
  const mailMan = new MailMan();
  const mbox = few.map((text) => `From ann@example.com Thu Jan  1 00:00:00 2026\n${text.replace(/\r/g, '')}\n`).join('');
  assert.deepEqual(subjects(ok(mailMan, mailMan.LoadMbx(file('mbox', mbox)))), ['one', 'two', 'three', 'four']);
  assert.equal(mailMan.LoadMbx(path.join(folder, 'missing')), null);
  const email = ok(mailMan, mailMan.LoadEml(file('a.eml', few[1])));
  assert.equal(ok(mailMan, mailMan.LoadXmlEmailString(email.GetXml())).Subject, 'two');
  mailMan.ResetDateOnLoad = true;
  assert.ok(Math.abs(new Date(ok(mailMan, mailMan.LoadMime(few[0])).EmailDateStr) - Date.now()) < 6e4);
  assert.equal(mailMan.LoadXmlEmail(path.join(folder, 'missing')), null);
  const bundle = ok(mailMan, mailMan.LoadMbx(path.join(folder, 'mbox')));
  mailMan.Filter = 'Subject = "three"';
  assert.deepEqual(subjects(ok(mailMan, mailMan.LoadXmlString(bundle.GetXml()))), ['three']);
});
