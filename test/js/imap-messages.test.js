'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { BinData, Cert, Email, Imap, MailMan, MessageSet, PrivateKey, StringBuilder } = require('../..');
const { certificate, startDovecot } = require('./servers.js');

const run = (task) => new Promise((done) => task.Run(() => done(task)));

async function open(t, settings) {
  const server = await startDovecot(t), imap = new Imap();
  t.after(() => imap.Disconnect());
  Object.assign(imap, { Port: server.port, ...settings });
  assert.ok(imap.Connect('127.0.0.1') && imap.Login(server.user, server.password) && imap.SelectMailbox('Inbox'), imap.LastErrorText);
  return { server, imap };
}
const set = (text, hasUids = true) => {
  const messages = new MessageSet();
  assert.ok(messages.FromCompactString(text));
  return Object.assign(messages, { HasUids: hasUids });
};
const ends = (text) => text.replaceAll('\n', '\r\n');

// With a sender's own private field, and lines that look like answers
const plain = ends(`Subject: Tea
From: Ann <ann@example.org>
Date: Wed, 3 Mar 2021 10:11:12 GMT
qvx-imap-uid: 99
Content-Type: text/plain; charset=iso-8859-1; format=flowed
Content-Transfer-Encoding: 8bit

aaad OK done
* 2 FETCH (FLAGS (\\Deleted))
.
Text`);
function withAttachments() {
  const mail = new Email();
  Object.assign(mail, { Subject: 'Two files', From: 'ann@example.org', Body: 'See them.' });
  mail.AddTo('', 'bob@example.org');
  mail.AddStringAttachment2('../a/Grüße.txt', 'Grüße', 'utf-8');
  mail.AddDataAttachment('b (1).bin', Buffer.from([0, 13, 10, 255]));
  return mail;
}

test('stores mails and gives them back, byte for byte', async (t) => {
  const { server, imap } = await open(t);
  const date = '12-Feb-2021 07:30:00 +0000';
  assert.ok(imap.AppendMime('Inbox', plain.replaceAll('\r\n', '\n')), imap.LastErrorText);
  assert.ok(imap.AppendUid === 1 && imap.LastAppendedMime === plain && imap.LastCommand.endsWith('}') && imap.UidValidity > 0);
  assert.ok(imap.AppendMimeWithDateStr('Inbox', plain, 'Fri, 12 February 2021 08:30:00 +0100'));
  assert.ok(imap.AppendMimeWithFlags('Inbox', plain, false, true, false, true));
  assert.ok(imap.AppendMail('Inbox', withAttachments()) && !imap.AppendMime('missing', plain));
  assert.match(imap.LastErrorText, /TRYCREATE/);

  const bytes = new BinData(), text = new StringBuilder();
  assert.ok(imap.FetchSingleBd(1, true, bytes), imap.LastErrorText);
  assert.equal(bytes.GetString('utf-8'), `${plain}\r\n`);
  assert.ok(imap.FetchSingleAsMimeSb(1, true, text) && text.GetAsString() === `${plain}\r\n`);
  const read = execFileSync('curl', ['-s', '-u', `${server.user}:${server.password}`, `imap://127.0.0.1:${server.port}/INBOX;MAILINDEX=1`],
    { env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(read.toString(), `${plain}\r\n`);

  // 8-bit text is read in its charset, and goes back in it.
  const latin = Buffer.from(plain.replace('Text', `${'é'.repeat(50)} Müller\r\n`), 'latin1');
  const part = (type, text = 'Müller') => ends(`--b\nContent-Type: ${type}\nContent-transfer-encoding: 8BIT\n\n${text}\n`);
  const mixed = Buffer.concat([
    Buffer.from([ends('Subject: Müller\nContent-Type: multipart/mixed;\n boundary="b"\n\n'), part('text/plain; charset=us-ascii'),
      part('text/html; charset="ISO-8859-1"'), part('text/plain'), part('text/html', '<meta charset="iso-8859-2">\xB1'),
      part('message/rfc822\n\nContent-Type: text/plain; charset=iso-8859-15')].join(''), 'latin1'),
    Buffer.from(`${part('text/html; charset=utf-8')}--b--\r\n`)]);
  const store = (mime) => imap.SendRawCommandC(Buffer.concat([Buffer.from(`APPEND 8-bit {${mime.length}}\r\n`), mime]));
  assert.ok(imap.CreateMailbox('8-bit') && store(latin) && store(mixed) && imap.SelectMailbox('8-bit'));
  const texts = imap.FetchSingleAsMime(2, true);
  assert.ok(texts.split('Müller').length === 7 && texts.includes('>ą') && imap.FetchSingleHeaderAsMime(2, true).includes('Müller'), texts);
  assert.ok(imap.AppendMime('8-bit', texts) && imap.Noop());
  assert.ok(imap.FetchSingleBd(imap.AppendUid, true, bytes) && mixed.equals(bytes.GetBinary()));
  for (const more of ['', '→']) {
    const text = imap.FetchSingleAsMime(1, true).trimEnd() + more;
    assert.ok(imap.AppendMime('8-bit', `${text}\r\n`) && imap.LastAppendedMime.length >= text.length && imap.Noop());
    assert.ok(imap.FetchSingleBd(imap.AppendUid, true, bytes));
    assert.deepEqual(bytes.GetBinary(), more ? Buffer.from(`${text}\r\n`) : latin);
  }
  imap.SelectMailbox('Inbox');

  const mail = imap.FetchSingle(2, true);
  assert.deepEqual([mail.GetImapUid(), mail.GetHeaderField('qvx-imap-internaldate'), mail.GetHeaderField('qvx-imap-seen')], [2, date, 'YES']);
  assert.match(imap.FetchFlags(3, false), /^\\Flagged \\Draft/);
  assert.equal(imap.FetchSingle(9, true), null);
  assert.match(imap.LastErrorText, /No email exists with the given UID/);
  assert.ok(imap.FetchSingle(0, false) === null && imap.FetchSingleHeader(9, true) === null);

  // From one server to another with its flags and its date, and without what we know of it here
  assert.ok(imap.CreateMailbox('Copies') && imap.AppendMail('Copies', mail) && imap.SelectMailbox('Copies'));
  assert.ok(imap.FetchSingle(1, false).GetHeaderField('qvx-imap-internaldate') === date && !imap.FetchSingleAsMime(1, false).includes('qvx-'));
});

test('fetches many, as far as there are any', async (t) => {
  const { imap } = await open(t);
  for (let i = 1; i < 6; ++i) assert.ok(imap.AppendMime('Inbox', plain.replace('Tea', `Tea ${i}`)));
  imap.SetFlag(3, true, 'deleted', 1);
  assert.ok(imap.Expunge() && imap.CheckForNewEmail());
  const subjects = (bundle) => Array.from({ length: bundle.MessageCount }, (_, i) => bundle.GetEmail(i).Subject.at(-1)).join('');
  const failed = new MessageSet(), fetched = new MessageSet();
  for (const AutoDownloadAttachments of [true, false]) {
    imap.AutoDownloadAttachments = AutoDownloadAttachments;
    assert.equal(subjects(imap.FetchBundle(set('1:5'))), '1245');
    assert.ok(imap.LastMethodSuccess);
    assert.equal(imap.FetchBundleAsMime(set('2:3', false)).Count, 2);
    assert.equal(subjects(imap.FetchSequence(2, 50)), '245');
    assert.equal(imap.FetchSequenceAsMime(3, 9).Count, 2);
    assert.equal(subjects(imap.FetchChunk(4, 3, failed, fetched)), '5');
    assert.deepEqual([failed.ToCompactString(), fetched.ToCompactString()], ['5:6', '4']);
  }
  assert.ok(imap.FetchSequence(9, 1) === null && imap.FetchSequence(1, 0) === null && !imap.LastMethodSuccess);
  // What the log says is the same for programs that look for it.
  for (const [method, start, count, text] of [
    ['FetchSequence', 0, 1, /Invalid starting sequence number\.  IMAP/], ['FetchSequence', 1, 0, /Invalid fetchCount\./],
    ['FetchSequenceAsMime', 0, 1, /Invalid sequence number\. IMAP/], ['FetchSequenceAsMime', 1, 0, /count: 0\s+Invalid count\s/],
    ['FetchSequenceHeaders', 0, 1, /Invalid sequence number\. IMAP/], ['FetchSequenceHeaders', 1, 0, /Invalid fetchCount\s/],
  ]) {
    assert.equal(imap[method](start, count), null);
    assert.match(imap.LastErrorText, text);
  }
  const percentages = [];
  imap.PercentDone = (percent) => void percentages.push(percent);
  assert.equal(imap.FetchBundle(set('1:5')).MessageCount, 4);
  assert.ok(percentages.length > 2 && percentages.at(-1) === 100);

  for (const headers of [imap.FetchHeaders(set('4:5')), imap.FetchSequenceHeaders(3, 50), (await run(imap.FetchHeadersAsync(set('4:5')))).TaskSuccess && imap.FetchHeaders(set('3:4', false))]) {
    assert.equal(subjects(headers), '45');
    const mail = headers.GetEmail(0);
    assert.deepEqual([mail.GetImapUid(), imap.GetMailSize(mail), imap.GetMailFlag(mail, 'Seen'), mail.Body], [4, plain.length + 4, 1, '']);
  }
});

test('downloads single attachments', async (t) => {
  const { imap } = await open(t);
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'imap-'));
  t.after(() => fs.rmSync(folder, { recursive: true, force: true }));
  assert.ok(imap.AppendMail('Inbox', withAttachments()));
  const mime = `Content-Type: multipart/mixed; boundary=x\r\n\r\n--x\r\n\r\nText\r\n--x\r\nContent-Type: application/pdf; name=a.pdf\r\n${
    'Content-Disposition: attachment; filename="=?utf-8?Q?../../b=2Epdf?="'}\r\n\r\nPDF\r\n--x--`;
  assert.ok(imap.AppendMime('Inbox', mime) && imap.CheckForNewEmail());
  imap.AutoDownloadAttachments = false;
  const bundle = imap.FetchBundle(set('1')), bytes = new BinData(), text = new StringBuilder();
  for (const mail of [imap.FetchSingle(1, true), imap.FetchSingleHeader(1, false), bundle.GetEmail(0), imap.FetchHeaders(set('1')).GetEmail(0)]) {
    assert.ok(mail.NumAttachments === 0 && imap.GetMailNumAttach(mail) === 2, imap.LastErrorText);
    assert.equal(imap.GetMailAttachFilename(mail, 1), 'b (1).bin');
    assert.ok(imap.FetchAttachmentBd(mail, 1, bytes), imap.LastErrorText);
    assert.deepEqual(bytes.GetBinary(), Buffer.from([0, 13, 10, 255]));
    assert.equal(imap.FetchAttachmentString(mail, 0, 'utf-8'), 'Grüße');
    assert.ok(imap.FetchAttachmentSb(mail, 0, 'utf-8', text) && !imap.FetchAttachmentBd(mail, 2, bytes));
    assert.match(imap.LastErrorText, /FetchAttachmentBd:/);
  }
  assert.equal(imap.FetchSingle(1, true).Body.trim(), 'See them.');
  const nameless = mime.replace('; name=a.pdf', '').replace(/Content-Disp.*\r\n/, '');
  assert.ok(imap.AppendMime('Inbox', nameless) && imap.FetchAttachmentString(imap.FetchSingle(3, true), 0, 'utf-8') === 'PDF', imap.LastErrorText);
  // What a header alone tells is what the whole mail has, also where this is nothing but a file.
  const scan = (type) => `Content-Type: ${type}\r\nContent-Transfer-Encoding: base64\r\n\r\nUERG`;
  assert.ok(imap.CreateMailbox('Scans'));
  for (const type of ['application/pdf; name=scan.pdf', 'image/png; name=a.png', 'image/png']) assert.ok(imap.AppendMime('Scans', scan(type)));
  for (const [mailbox, uid, name] of [['Scans', 1, 'scan.pdf'], ['Scans', 2, 'a.png'], ['Scans', 3, null], ['Inbox', 3, 'attachedFile.pdf']]) {
    assert.ok(imap.SelectMailbox(mailbox));
    imap.AutoDownloadAttachments = true;
    assert.equal(imap.FetchSingle(uid, true).GetAttachmentFilename(0), name);
    imap.AutoDownloadAttachments = false;
    for (const mail of [imap.FetchSingle(uid, true), imap.FetchSingleHeader(uid, true), imap.FetchHeaders(set(`${uid}`)).GetEmail(0)]) {
      assert.deepEqual([imap.GetMailNumAttach(mail), imap.GetMailAttachFilename(mail, 0), imap.FetchAttachmentString(mail, 0, 'utf-8')], name ? [1, name, 'PDF'] : [0, null, null]);
    }
  }
  // The name comes from the sender.
  const foreign = imap.FetchSingle(2, true);
  assert.ok(imap.FetchAttachment(foreign, 0, folder) && imap.FetchAttachment(foreign, 0, path.join(folder, 'own.pdf')), imap.LastErrorText);
  assert.deepEqual(fs.readdirSync(folder).sort(), ['b.pdf', 'own.pdf']);
  assert.equal(fs.readFileSync(path.join(folder, 'b.pdf'), 'latin1'), 'PDF');
  // Two of one name
  const twice = `${mime.slice(0, -2)}\r\n${mime.slice(mime.indexOf('--x\r\nContent-Type')).replace('PDF', 'Other')}`;
  assert.ok(imap.AppendMime('Inbox', twice));
  const both = Object.assign(imap.FetchSingleHeader(4, true), { OverwriteExisting: false });
  fs.rmSync(path.join(folder, 'b.pdf'));
  for (const index of [0, 1, 0]) assert.ok(imap.FetchAttachment(both, index, folder), imap.LastErrorText);
  assert.deepEqual(fs.readdirSync(folder).map((name) => fs.readFileSync(path.join(folder, name), 'latin1')).sort(), ['Other', 'PDF', 'PDF']);
  both.AddHeaderField('qvx-imap-attach-pt-1', 'x');
  assert.ok(!imap.FetchAttachmentBd(both, 0, bytes));
  assert.match(imap.LastErrorText, /fetchCommand: \S+ UID FETCH 4 /);
  // What the mail has already is not fetched again.
  imap.AutoDownloadAttachments = true;
  const whole = imap.FetchSingle(1, true);
  assert.ok(imap.Disconnect() && imap.FetchAttachmentBytes(whole, 1).length === 4 && imap.GetMailNumAttach(whole) === 2);
  assert.match(imap.LastErrorText, /qvx-imap-numattach not found/);
  assert.ok(imap.GetMailSize(whole) > 0 && /qvx-imap-totalSize header not found/.test(imap.LastErrorText));
  assert.ok(imap.GetMailAttachSize(whole, 0) > 0 && /qvx-imap-attach-sz-1 header not found/.test(imap.LastErrorText));
});

test('opens encrypted mails with the key', async (t) => {
  const { server, imap } = await open(t), other = new Imap();
  const [pem, keyPem] = ['client.pem', 'client.key'].map((name) => fs.readFileSync(certificate(name), 'utf8'));
  const alone = new Cert(), cert = new Cert(), key = new PrivateKey();
  assert.ok(alone.LoadPem(pem) && cert.LoadPem(pem + keyPem) && key.LoadPem(keyPem));
  const mail = Object.assign(new Email(), { From: 'ann@example.org', Body: 'tea', SendEncrypted: true });
  assert.ok(mail.AddTo('', 'bob@example.org') && mail.SetEncryptCert(alone));
  assert.ok(imap.AppendMime('Inbox', new MailMan().RenderToMime(mail)) && imap.Noop() && !imap.FetchSingle(1, false).Decrypted);
  t.after(() => other.Disconnect());
  other.Port = server.port;
  assert.ok(other.Connect('127.0.0.1') && other.Login(server.user, server.password) && other.SelectMailbox('Inbox'));
  assert.ok(imap.SetDecryptCert(cert) && other.SetDecryptCert2(alone, key));
  for (const each of [imap, other]) assert.equal(each.FetchSingle(1, false).Body.trimEnd(), 'tea');
});

test('keeps flags on the server and in the mail', async (t) => {
  const { imap } = await open(t);
  imap.AppendSeen = false;
  assert.ok(imap.AppendMime('Inbox', plain) && imap.AppendMime('Inbox', plain) && imap.CheckForNewEmail());
  imap.PeekMode = true;
  const mail = imap.FetchSingle(1, true), flags = () => imap.FetchFlags(1, true).split(' ').sort().join(' ');
  assert.equal(imap.GetMailFlag(mail, '\\Seen'), 0);
  assert.ok(imap.SetMailFlag(mail, 'flagged', 1) && imap.SetMailFlag(mail, '$Junk', 1), imap.LastErrorText);
  assert.ok(imap.GetMailFlag(mail, 'flagged') && imap.GetMailFlag(mail, '$junk') && !imap.GetMailFlag(mail, 'junk'));
  assert.equal(flags(), '$Junk \\Flagged');
  assert.ok(imap.SetFlag(1, true, '\\Flagged', 0) && imap.StoreFlags(1, true, '\\Seen \\Answered', 1) && imap.SetFlags(set('1:2'), 'Draft', 1));
  assert.ok(imap.RefetchMailFlags(mail) && mail.GetHeaderField('qvx-imap-answered') === 'YES' && !imap.GetMailFlag(mail, 'flagged'));
  assert.equal(flags(), '$Junk \\Answered \\Draft \\Seen');
  assert.ok(imap.SetFlag(1, true, 'Deleted', 1) && imap.Expunge());
  assert.ok(!imap.RefetchMailFlags(mail) && mail.GetHeaderField('qvx-imap-answered') === 'YES');  // it is gone
  assert.ok(!imap.SetFlag(0, false, 'Seen', 1));
  // More than one command can hold
  const many = set(Array.from({ length: 15000 }, (_, i) => 2 * i + 2).join());
  assert.ok(imap.SetFlags(many, 'Flagged', 1) && imap.FetchFlags(2, true).includes('Flagged'), imap.LastErrorText);
  imap.AutoDownloadAttachments = false;
  imap.PercentDone = () => {};
  assert.ok(imap.CreateMailbox('Other') && imap.CopyMultiple(many, 'Other') && imap.FetchBundle(many).MessageCount === 1, imap.LastErrorText);
  assert.ok(imap.MoveMessages(many, 'Other') && imap.SelectMailbox('Other') && imap.NumMessages === 2, imap.LastErrorText);
});

test('finds a mail again, and takes no other one for it', async (t) => {
  const { imap } = await open(t), mailbox = 'Ümläute  and "quotes", a name so long that the header of a stored mail has it in two lines =?utf-8?Q?a?= ';
  for (let i = 1; i < 8; ++i) assert.ok(imap.AppendMime('Inbox', plain.replace('Tea', `Tea ${i}`)));
  assert.ok(imap.CreateMailbox(mailbox) && imap.AppendMime(mailbox, plain) && imap.SelectMailbox('Inbox'));
  const left = () => imap.Search('ALL', true).ToCompactString(), fetched = new MessageSet();
  imap.AutoDownloadAttachments = false;
  const mails = [imap.FetchSingle(1, false), imap.FetchSequence(2, 1).GetEmail(0), imap.FetchSequenceHeaders(3, 1).GetEmail(0),
    imap.FetchBundle(set('4', false)).GetEmail(0), imap.FetchChunk(5, 1, fetched, fetched).GetEmail(0)];
  // Copied away, then deleted, one after the other: each changes the places of those behind it.
  for (const mail of mails) {
    assert.ok(imap.AppendMail(mailbox, mail) && imap.SetMailFlag(mail, 'Deleted', 1) && imap.Expunge(), imap.LastErrorText);
  }
  assert.equal(left(), '6:7');

  const own = imap.FetchSingle(1, false), stored = new Email();
  assert.ok(imap.SelectMailbox(mailbox) && !imap.SetMailFlag(own, 'Deleted', 1) && !imap.RefetchMailFlags(own));
  assert.match(imap.LastErrorText, /in another mailbox/);
  assert.ok(stored.SetFromMimeText(imap.FetchSingle(1, false).GetMime()) && imap.RefetchMailFlags(stored), imap.LastErrorText);
  assert.ok(imap.SendRawCommand('SELECT inbox') && imap.RefetchMailFlags(own) && !imap.RefetchMailFlags(stored));
  // A mailbox of the same name that was made anew has other mails.
  const old = own.GetHeaderField('qvx-imap-uidvalidity');
  own.AddHeaderField('qvx-imap-uidvalidity', '1');
  assert.ok(imap.SelectMailbox('INBOX') && !imap.RefetchMailFlags(own));
  assert.match(imap.LastErrorText, /made anew/);
  own.AddHeaderField('qvx-imap-uidvalidity', old);
  assert.ok(imap.RefetchMailFlags(own));
});
