'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { Imap, MessageSet, SecureString, Ssh, SshKey, TrustedRoots } = require('../..');
const { certificate, startDovecot, startSshd } = require('./servers.js');

const run = (task) => new Promise((done) => task.Run(() => done(task)));

function connect(t, { port }, settings = {}) {
  const imap = new Imap();
  t.after(() => imap.Disconnect());
  Object.assign(imap, { Port: port, ...settings });
  assert.ok(imap.Connect('127.0.0.1'), imap.LastErrorText);
  return imap;
}
function login(t, server, settings) {
  const imap = connect(t, server, settings);
  assert.ok(imap.Login(server.user, server.password), imap.LastErrorText);
  return imap;
}
const mail = (subject, lines = []) => [`Subject: ${subject}`, `Message-ID: <${subject}@x>`, ...lines, '', 'Text', ''].join('\r\n');
function store(imap, ...mails) {
  for (const text of mails) {
    imap.SendRawCommand(`APPEND INBOX {${Buffer.byteLength(text)}}\r\n${text}`);
    assert.match(imap.LastResponse, / OK /);
  }
}
const names = (mailboxes) => Array.from({ length: mailboxes.Count }, (_, i) => mailboxes.GetName(i)).sort();

test('logs in by every mechanism, in the clear and by TLS', async (t) => {
  const server = await startDovecot(t);
  const roots = new TrustedRoots();
  for (const method of ['LOGIN', 'plain', 'CRAM-MD5', 'DIGEST-MD5', 'XOAUTH2']) {
    const imap = connect(t, server, { AuthMethod: method });
    assert.ok(!imap.Login(server.user, 'wrong'), method);
    assert.ok(!imap.IsLoggedIn() && !imap.Noop());
    assert.match(imap.LastErrorText, /Connected to an IMAP server, but not logged in/);
    assert.match(imap.LastResponse, / NO /);
    assert.ok(imap.Login(server.user, server.password), imap.LastErrorText);
    assert.ok(imap.Noop() && imap.LoggedInUser === server.user);
    assert.ok(imap.Logout() && !imap.IsLoggedIn());
  }
  const imap = connect(t, server);
  const [user, password] = [server.user, server.password].map((text) => {
    const secret = new SecureString();
    return secret.Append(text), secret;
  });
  assert.ok(imap.LoginSecure(user, password), imap.LastErrorText);
  assert.ok(imap.GetSslServerCert() === null && !imap.SslServerCertVerified);

  assert.ok(roots.LoadPemFile(certificate('root.pem')), roots.LastErrorText);
  for (const settings of [{ StartTls: true }, { Ssl: true, Port: server.tlsPort }]) {
    const secure = new Imap();
    t.after(() => secure.Disconnect());
    Object.assign(secure, { Port: server.port, RequireSslCertVerify: true, ...settings });
    assert.ok(secure.Connect('localhost'), secure.LastErrorText);
    assert.ok(secure.Login(server.user, server.password), secure.LastErrorText);
    assert.ok(secure.SslServerCertVerified && secure.TlsVersion.startsWith('TLS'));
    assert.match(secure.GetSslServerCert().SubjectCN, /localhost/);
  }

  const moved = Object.assign(new Imap(), { Port: 993 });  // where TLS is switched on by itself
  t.after(() => moved.Disconnect());
  assert.equal(moved.Connect('localhost'), false);
  assert.ok(moved.Ssl);
  moved.Port = server.port;
  assert.ok(moved.Connect('localhost'), moved.LastErrorText);
  assert.equal(moved.Ssl, false);
});

test('looks after mailboxes', async (t) => {
  const server = await startDovecot(t), imap = login(t, server);
  for (const name of ['Entwürfe & "mehr"', 'a.b']) assert.ok(imap.CreateMailbox(name), imap.LastErrorText);
  const all = imap.ListMailboxes('', '*');
  assert.deepEqual(names(all), ['Entwürfe & "mehr"', 'INBOX', 'a', 'a.b']);
  const a = all.GetMailboxIndex('A');
  assert.ok(!all.IsSelectable(a) && all.HasInferiors(a) && all.HasFlag(a, '\\noselect') && all.GetName(9) === null);
  assert.ok(imap.RenameMailbox('a/b', 'a/c'), imap.LastErrorText);  // the server takes dots alone
  assert.ok(imap.Subscribe('a.c') && imap.Unsubscribe('a.c') && imap.Subscribe('a.c'));
  assert.deepEqual(names(imap.ListSubscribed('', '*')), ['a.c']);
  assert.ok(imap.DeleteMailbox('a.c') && !imap.DeleteMailbox('a.c'));
  assert.match(imap.LastErrorText, /imapDeleteResponse/);

  store(imap, mail('one'));
  assert.match(imap.GetMailboxStatus('INBOX'), /^<status messages="1" recent="1" uidnext="2" uidvalidity="\d+" unseen="1" \/>$/);
  const quota = JSON.parse(imap.GetQuotaRoot('INBOX'));
  assert.deepEqual(quota.QUOTAROOT, { mailbox: 'INBOX', root: 'User' });
  assert.equal(quota.QUOTA.max, 1048576);
  assert.equal(JSON.parse(imap.GetQuota('User')).QUOTA.resource, 'STORAGE');
  assert.ok(imap.GetQuota('none') === null && !imap.SetQuota('User', 'STORAGE', 5));

  assert.ok(imap.ExamineMailbox('Inbox') && imap.SelectedMailbox === 'Inbox' && imap.NumMessages === 1 && imap.UidNext === 2);
  imap.PeekMode = false;
  assert.ok(imap.PeekMode && !imap.SetFlag(1, true, 'Flagged', 1) && !imap.Expunge());  // the server would say OK
  assert.ok(imap.SendRawCommand('SELECT INBOX') && imap.SetFlag(1, true, 'Flagged', 1), imap.LastErrorText);
  assert.ok(imap.SendRawCommand('EXAMINE INBOX') && !imap.SetFlag(1, true, 'Flagged', 1));
  assert.ok(!imap.ExpungeAndClose() && imap.SelectedMailbox === '');
  assert.ok(!imap.SelectMailbox('missing') && imap.SelectedMailbox === '');
  assert.ok(!imap.CloseMailbox('Inbox'));
  assert.match(imap.LastErrorText, /Not in the selected state/);
});

test('opens a path as the server writes it, and no other mailbox', async (t) => {
  const server = await startDovecot(t, { location: 'maildir:~/Maildir:LAYOUT=fs' });
  const dots = await startDovecot(t);
  const imap = login(t, server), other = login(t, dots);
  assert.ok(imap.CreateMailbox('v1/2') && imap.CreateMailbox('INBOX/Sent') && other.CreateMailbox('v1.2'));
  for (const each of [imap, login(t, server)]) {
    assert.ok(!each.SelectMailbox('v1.2') && each.SelectMailbox('INBOX.Sent') && each.SelectedMailbox === 'INBOX.Sent', each.LastErrorText);
    assert.ok(!each.SelectMailbox('v1.2') && each.SelectMailbox('v1/2'));
  }
  assert.ok(other.SelectMailbox('v1/2') && !other.SelectMailbox('v1/3'));
});

test('finds, copies and removes messages', async (t) => {
  const server = await startDovecot(t), imap = login(t, server);
  store(imap, mail('one'), mail('Grüße'), mail('three', ['References: <one@x>']));
  assert.ok(imap.SelectMailbox('Inbox') && imap.CreateMailbox('Kopien ü'));
  const find = (criteria) => imap.Search(criteria, true)?.ToCompactString();
  assert.equal(find('ALL'), '1:3');
  assert.equal(find('SUBJECT "Grüße"'), '2');
  assert.equal(find('SUBJECT nothing'), '');
  assert.equal(imap.Search('NONSENSE', true), null);
  assert.equal(imap.Sort('(REVERSE SUBJECT)', '', 'SUBJECT e', false).ToCommaSeparatedStr(), '3,1,2');
  assert.equal(imap.Sort('NONSENSE', '', 'ALL', false), null);
  assert.equal(imap.ThreadCmd('REFERENCES', '', 'ALL', false).Emit(), '{"threads":[[1,3],[2]]}');

  const set = new MessageSet();
  assert.ok(set.FromCompactString('1:2'));
  assert.ok(imap.Copy(3, true, 'Kopien ü') && imap.CopySequence(1, 2, 'Kopien ü') && imap.MoveMessages(set, 'Kopien ü'), imap.LastErrorText);
  assert.equal(find('ALL'), '3');
  assert.ok(!imap.Copy(3, true, 'missing'));
  imap.SendRawCommand('STORE 1 +FLAGS (\\Deleted)');

  // Looking for new mail deletes nothing.
  assert.equal(imap.CheckForNewEmail().Count, 0);
  store(imap, mail('four'), mail('five'));
  assert.equal(imap.CheckForNewEmail().ToCompactString(), '4:5');
  assert.equal(imap.GetAllUids().ToCompactString(), '3:5');
  assert.ok(imap.Expunge());
  assert.equal(find('ALL'), '4:5');
  assert.ok(imap.ExpungeAndClose() && imap.SelectedMailbox === '');
  assert.ok(imap.Disconnect() && imap.SendRawCommand('NOOP') === null && imap.LastResponse === '');
});

test('waits for news, and makes way for whoever calls', async (t) => {
  const server = await startDovecot(t), imap = login(t, server), other = login(t, server);
  assert.ok(imap.SelectMailbox('Inbox') && imap.IdleStart());
  assert.equal(imap.IdleCheck(0), '<idle></idle>');
  const waiting = run(imap.IdleCheckAsync(600000));
  store(other, mail('one'));
  assert.match((await waiting).GetResultString(), /<exists>1<\/exists>/);
  const cut = run(imap.IdleCheckAsync(600000));
  await new Promise((done) => setTimeout(done, 50));
  assert.ok(imap.IdleDone(), imap.LastErrorText);
  assert.equal((await cut).GetResultString(), '<idle></idle>');
  assert.ok(imap.Noop());
});

test('goes through an SSH server', async (t) => {
  const server = await startDovecot(t), sshd = await startSshd(t), ssh = new Ssh(), key = new SshKey(), imap = new Imap();
  t.after(() => (imap.Disconnect(), ssh.Disconnect()));
  assert.ok(!imap.UseSsh(ssh));
  assert.ok(key.FromOpenSshPrivateKey(fs.readFileSync(sshd.key, 'utf8')));
  assert.ok(ssh.Connect('127.0.0.1', sshd.port) && ssh.AuthenticatePk(sshd.user, key), ssh.LastErrorText);
  imap.Port = server.port;
  assert.ok(imap.SshOpenTunnel('127.0.0.1', sshd.port) && !imap.SshAuthenticatePw('nobody', 'wrong') && !imap.Connect('127.0.0.1'));
  assert.match(imap.LastErrorText, /No user has logged in at the SSH server/);
  const own = () => imap.SshOpenTunnel('127.0.0.1', sshd.port) && imap.SshAuthenticatePk(sshd.user, key);
  for (const open of [() => imap.UseSsh(ssh), own]) {
    assert.ok(open(), imap.LastErrorText);
    for (let i = 0; i < 2; ++i) {
      assert.ok(imap.Connect('127.0.0.1') && imap.Login(server.user, server.password) && imap.Disconnect(), imap.LastErrorText);
    }
  }
  assert.ok(imap.SshCloseTunnel() && ssh.IsConnected);
  // A connection without a tunnel stays.
  assert.ok(imap.Connect('127.0.0.1') && imap.SshCloseTunnel() && imap.IsConnected(), imap.LastErrorText);
});
