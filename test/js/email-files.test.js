'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { spawnSync } = require('node:child_process');
const { BinData, Email, MailMan } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'email-files-'));
test.after(() => fs.rmSync(folder, { recursive: true }));
const at = (name) => path.join(folder, name);
const run = (input, program, ...args) => {
  const done = spawnSync(program, args, { input, cwd: folder, env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(done.status, 0, String(done.stderr));
  return done.stdout;
};
// Every part that is no enclosure, as Python reads it
const partsOf = (email) => JSON.parse(run(email.GetMimeBinary(), 'python3', '-c', `
import sys, json, email, email.policy
mail = email.message_from_bytes(sys.stdin.buffer.read(), policy=email.policy.default)
print(json.dumps([{'type': p.get_content_type(), 'name': p.get_filename(), 'disposition': p.get_content_disposition(),
  'charset': p.get_content_charset(), 'id': p['Content-ID'], 'location': p['Content-Location'],
  'body': p.get_payload(decode=True).hex()} for p in mail.walk() if not p.is_multipart()]))`));
const hex = (text, encoding) => Buffer.from(text, encoding).toString('hex');
const load = (mime) => {
  const email = new Email();
  assert.ok(email.SetFromMimeBytes(Buffer.from(mime)), email.LastErrorText);
  return email;
};
const dataOf = (bytes) => {
  const data = new BinData();
  data.AppendBinary(bytes);
  return data;
};

test('attachments that others read', () => {
  const email = new Email();
  email.Body = 'See the files.';
  fs.writeFileSync(at('Bücher.csv'), 'a;ü\n');
  const everyByte = Buffer.from(Array.from({ length: 256 }, (_, i) => i));
  assert.equal(email.AddFileAttachment(at('Bücher.csv')), 'text/csv');
  assert.ok(email.AddFileAttachment2(at('Bücher.csv'), ' TEXT '));
  assert.ok(email.AddDataAttachment(' a.bin ', everyByte));
  assert.ok(email.AddDataAttachment2('日本.pdf', everyByte, 'application/pdf'));
  assert.ok(email.AddAttachmentBd('b.png', dataOf(everyByte), ''));
  assert.ok(email.AddStringAttachment('c.txt', 'Grüße\n'));
  assert.ok(email.AddStringAttachment2('d.txt', 'Grüße', 'iso-8859-1'));
  assert.ok(email.AddStringAttachment2('e.txt', 'Grüße', 'utf-8'));
  assert.ok(email.AddStringAttachment2('f.txt', 'Grüße', 'no-bom-utf-8'));
  assert.equal(email.AddStringAttachment2('g.txt', '日本', 'iso-8859-1'), false);
  assert.equal(email.AddFileAttachment(at('missing')), null);
  assert.match(email.LastErrorText, /Failed to add file attachment/);
  assert.equal(email.NumAttachments, 9);

  const parts = partsOf(email);
  assert.equal(parts.shift().body, hex('See the files.'));
  assert.deepEqual(parts.map((part) => [part.name, part.type, part.charset, part.body]), [
    ['Bücher.csv', 'text/csv', null, hex('a;ü\n')],
    ['Bücher.csv', 'text/plain', null, hex('a;ü\n')],
    ['a.bin', 'application/octet-stream', null, everyByte.toString('hex')],
    ['日本.pdf', 'application/pdf', null, everyByte.toString('hex')],
    ['b.png', 'image/png', null, everyByte.toString('hex')],
    ['c.txt', 'text/plain', 'utf-8', hex('Grüße\n')],
    ['d.txt', 'text/plain', 'iso-8859-1', hex('Grüße', 'latin1')],
    ['e.txt', 'text/plain', 'utf-8', hex('\ufeffGrüße')],
    ['f.txt', 'text/plain', 'utf-8', hex('Grüße')],
  ]);
  assert.ok(parts.every((part) => part.disposition === 'attachment'));
});

test('attachments that others wrote', () => {
  const email = load(run('', 'python3', '-c', `
import sys, email.policy
from email.message import EmailMessage
mail = EmailMessage()
mail['Subject'] = 'Files'
mail.set_content('See the files.')
mail.add_attachment('Grüße\\n', filename='Grüße.txt', charset='iso-8859-1')
mail.add_attachment(bytes(range(256)), maintype='application', subtype='pdf', filename='a.pdf', cid='<<1@x>>')
mail.add_attachment('Inline\\n', filename='b.txt', disposition='inline')
sys.stdout.buffer.write(mail.as_bytes(policy=email.policy.SMTP))`));
  assert.equal(email.NumAttachments, 3);
  assert.equal(email.GetAttachmentFilename(0), 'Grüße.txt');
  assert.deepEqual(email.GetAttachmentData(0), Buffer.from('Grüße\r\n', 'latin1'));
  assert.equal(email.GetAttachmentString(0, 'iso-8859-1'), 'Grüße\r\n');
  assert.equal(email.GetAttachmentStringCrLf(0, 'iso-8859-1'), 'Grüße\r\n');
  assert.equal(email.GetAttachmentContentType(1), 'application/pdf');
  assert.equal(email.GetAttachmentContentID(1), '<1@x>');
  assert.equal(email.GetAttachmentContentID(0), '');
  assert.equal(email.GetAttachmentSize(1), 256);
  assert.equal(email.GetAttachmentAttr(1, 'Content-Disposition', 'filename'), 'a.pdf');
  assert.equal(email.GetAttachmentAttr(1, 'Content-Disposition', 'size'), null);
  assert.equal(email.GetAttachmentHeader(1, 'content-transfer-encoding'), 'base64');
  assert.equal(email.GetAttachmentHeader(1, 'X-None'), null);
  const data = dataOf(Buffer.from('old'));
  assert.ok(email.GetAttachmentBd(2, data));
  assert.equal(data.GetString('utf-8'), 'Inline\r\n');

  for (const index of [-1, 3]) {
    assert.equal(email.GetAttachmentData(index).length, 0);
    assert.equal(email.LastMethodSuccess, false);
    assert.match(email.LastErrorText, /Attachment index out of range\.\s+attachmentIndex: -?\d\s+numAttachments: 3/);
    assert.equal(email.GetAttachmentSize(index), -1);
    assert.equal(email.LastMethodSuccess, true);
    assert.equal(email.DropSingleAttachment(index), false);
  }

  assert.ok(email.SetAttachmentFilename(1, 'ä.pdf') && email.SetAttachmentDisposition(0, 'inline'));
  assert.ok(email.SetAttachmentCharset(0, 'windows-1252'));
  email.AddAttachmentHeader(1, 'X-Note', 'new');
  assert.ok(email.DropSingleAttachment(2));
  const [, text, pdf] = partsOf(email);
  assert.deepEqual([text.charset, text.disposition, text.body], ['windows-1252', 'inline', hex('Grüße\r\n', 'latin1')]);
  assert.deepEqual([pdf.name, email.GetAttachmentHeader(1, 'X-Note')], ['ä.pdf', 'new']);
  email.DropAttachments();
  assert.equal(email.NumAttachments, 0);
});

test('no text and no file hides, whatever stands around it', () => {
  const around = (type, text, inner, boundary) => [`Content-Type: multipart/${type}; boundary=${boundary}`, '', `--${boundary}`,
    'Content-Type: text/plain', '', text, `--${boundary}`, inner, `--${boundary}--`].join('\r\n');
  const file = 'Content-Type: application/pdf\r\nContent-Disposition: attachment; filename=a.pdf\r\n\r\npdf';
  const types = ['mixed', 'alternative', 'related', 'signed', 'report', 'digest', 'unknown'];
  for (const outer of types)
    for (const inner of types) {
      const email = load(`MIME-Version: 1.0\r\n${around(outer, 'text', around(inner, 'more', file, 'i'), 'o')}`);
      assert.equal(email.GetAttachmentFilename(email.NumAttachments - 1), 'a.pdf', `${outer} ${inner}`);
    }
  // As mailing lists do
  const signed = around('signed', 'text', 'Content-Type: application/pgp-signature\r\n\r\nabc', 'i');
  const listed = load(`MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=o\r\n\r\n--o\r\n${signed}\r\n--o\r\n\r\nfooter\r\n--o--`);
  assert.equal(listed.GetPlainTextBody(), 'text');
});

test('a text that is a file keeps its bytes, whatever it says of itself', () => {
  const texts = ['82a00a41810d0a8d909d80fffe3c', 'fffe41000a00', '4772fc0a', '610a62'].map((bytes) => Buffer.from(bytes, 'hex'));
  const encodings = { base64: (data) => data.toString('base64'), '8bit': (data) => data.toString('latin1'),
    'quoted-printable': (data) => data.toString('hex').replace(/../g, '=$&').toUpperCase() };
  const part = (type, text, more = '') => `--x\r\nContent-Type: ${type}\r\n${more}\r\n${text}\r\n`;
  for (const charset of ['', '; charset=us-ascii', '; charset=iso-8859-1', '; charset=shift_jis', '; charset=utf-8', '; charset=utf-16'])
    for (const [encoding, encode] of Object.entries(encodings))
      for (const data of texts) {
        const mime = `Content-Type: multipart/mixed; boundary=x\r\n\r\n${part('text/plain; charset=iso-8859-1', 'Gr\u00FC\u00DFe')}${
          part(`text/csv${charset}`, encode(data), `Content-Disposition: inline; filename=a.csv\r\nContent-Transfer-Encoding: ${encoding}\r\n`)}--x--\r\n`;
        const email = load(Buffer.from(mime, 'latin1')), name = `${charset} ${encoding} ${data.toString('hex')}`;
        for (const each of [email, email.Clone(), load(email.GetMimeBinary()), load(email.GetMime())]) {
          assert.deepEqual([each.GetAttachmentData(0), each.GetAttachmentSize(0)], [data, data.length], name);
          assert.equal(each.GetPlainTextBody(), 'Gr\u00FC\u00DFe', name);
        }
        if (data === texts[0]) assert.equal(partsOf(email)[1].body, data.toString('hex'), name);
      }
  // A changed one is written as it is now.
  const email = load(Buffer.from(`Content-Type: text/csv; name=a.csv\r\nContent-Disposition: inline\r\n\r\nGr\u00FC\u00DFe, NAME`, 'latin1'));
  email.SetReplacePattern('NAME', 'Ann');
  assert.match(new MailMan().RenderToMimeBytes(email).toString('latin1'), /Ann/);
});

test('the text of an attachment, whatever somebody believes of it', () => {
  const umlautLater = `${'a'.repeat(60000)}ü`;
  for (const [bytes, charset, text, message] of [
    ['Grüße', 'iso-8859-1', 'Grüße'],
    [Buffer.from('Grüße', 'latin1'), 'utf-8', 'Grüße', /Not valid utf-8/],
    [Buffer.from(umlautLater, 'latin1'), 'iso-8859-1', umlautLater],
    [Buffer.from(umlautLater), 'iso-8859-1', umlautLater],
    [Buffer.from('\ufeffGrüße', 'utf16le'), 'iso-8859-1', 'Grüße', /detectedCodePage/],
    ['x'.repeat(33), 'utf-16', 'x'.repeat(33), /unlikely to be utf-16/],
    ['Grüße', 'no-such-charset', 'Grüße', /Unrecognized charset, assuming utf-8/],
  ]) {
    const email = new Email();
    email.AddDataAttachment('a.txt', Buffer.from(bytes));
    assert.equal(email.GetAttachmentString(0, charset), text);
    if (message) assert.match(email.LastErrorText, message);
  }
  const email = new Email();
  email.AddStringAttachment('a.txt', '\na\nb\r\nc\rd\r');
  assert.equal(email.GetAttachmentStringCrLf(0, 'utf-8'), '\na\r\nb\r\nc\r\nd\r\n');
});

test('attachments become files', () => {
  const email = new Email();
  email.AddStringAttachment('../a.txt', 'one');
  email.AddStringAttachment('a.txt', 'two');
  assert.ok(email.SaveAllAttachments(at('new/folder')), email.LastErrorText);
  const names = fs.readdirSync(at('new/folder')).sort();
  assert.deepEqual(names, [email.GetAttachmentFilename(0), email.GetAttachmentFilename(1)].sort());
  assert.deepEqual(names.map((name) => fs.readFileSync(at(`new/folder/${name}`), 'utf8')).sort(), ['one', 'two']);

  email.OverwriteExisting = false;
  assert.ok(email.SetFromMimeBytes(email.GetMimeBinary()));  // which is no reason to overwrite
  email.SetAttachmentFilename(0, 'b.txt');
  fs.writeFileSync(at('b.txt'), 'old');
  assert.ok(email.SaveAttachedFile(0, folder));
  assert.equal(fs.readFileSync(at('b.txt'), 'utf8'), 'old');
  assert.match(email.GetAttachmentFilename(0), /^b_[A-Z0-9]{4}\.txt$/);
  assert.equal(email.SaveAttachedFile(0, at('b.txt/c')), false);
  assert.match(email.LastErrorText, /Directory does not exist and cannot be created/);
  assert.deepEqual(email.GetFileContent(at('b.txt')), Buffer.from('old'));
});

test('images of an HTML text', () => {
  const email = new Email();
  const image = Buffer.from('89504e470d0a1a0a', 'hex');
  fs.writeFileSync(at('c.png'), image);
  const ids = [
    email.AddRelatedData('a.png', image), email.AddRelatedBd('b.png', dataOf(image)), email.AddRelatedFile(at('c.png')),
    email.AddRelatedString('d.css', 'p { content: "ü" }', 'no-bom-utf-8'),
  ];
  for (const id of ids) assert.match(id, /^CID-[0-9a-f-]{36}@\w+$/i);
  email.SetHtmlBody(`<html><body>${ids.map((id) => `<img src="cid:${id}">`).join('')}<img src="e.png"></body></html>`);
  assert.ok(email.AddRelatedData2(image, 'e.png') && email.AddRelatedBd2(dataOf(image), 'f.png'));
  assert.ok(email.AddRelatedFile2(at('c.png'), 'g.png') && email.AddRelatedString2(' h.css ', 'ü', 'utf-8'));
  assert.equal(email.AddRelatedFile(at('missing')), null);
  assert.equal(email.NumRelatedItems, 8);

  const items = partsOf(email).slice(1);
  assert.deepEqual(items.map((item) => item.id), [...ids.map((id) => `<${id}>`), null, null, null, null]);
  assert.deepEqual(items.map((item) => item.location).slice(4), ['e.png', 'f.png', 'g.png', 'h.css']);
  assert.deepEqual(items.map((item) => item.body), [
    ...Array(3).fill(image.toString('hex')), hex('p { content: "ü" }'), ...Array(3).fill(image.toString('hex')), hex('\ufeffü'),
  ]);

  const received = load(email.GetMimeBinary());
  assert.deepEqual(received.GetRelatedData(0), image);
  assert.equal(received.GetRelatedContentID(1), ids[1]);
  assert.equal(received.GetRelatedContentID(4), '');
  assert.equal(received.GetRelatedContentLocation(4), 'e.png');
  assert.equal(received.GetRelatedContentType(3), 'text/css');
  assert.equal(received.GetRelatedString(3, 'utf-8'), 'p { content: "ü" }');
  assert.equal(received.GetRelatedStringCrLf(3, 'utf-8'), 'p { content: "ü" }');
  assert.equal(received.GetRelatedData(8).length, 0);
  assert.match(received.LastErrorText, /indexOutOfRange: 8/);
  assert.equal(received.SaveRelatedItem(2147483647, at('images')), false);
  assert.ok(received.SetRelatedFilename(0, '../../x.png') && received.SaveRelatedItem(0, at('images')));
  assert.deepEqual(fs.readFileSync(at('images/x.png')), image);
  assert.equal(received.GetRelatedFilename(0), 'x.png');
  received.AddRelatedHeader(0, 'X-Note', 'a; b=c');
  assert.equal(received.GetRelatedAttr(0, 'X-Note', 'b'), 'c');
  received.DropRelatedItem(0);
  assert.equal(received.NumRelatedItems, 7);
  assert.equal(received.NumAttachments, 0);
  received.DropRelatedItems();
  assert.equal(received.NumRelatedItems, 0);

  // An attachment that somebody put among them is none of them.
  const part = (type, more = '') => `Content-Type: ${type}\r\n${more}\r\nx\r\n`;
  for (const drop of ['RemoveHtmlAlternative', 'DropRelatedItems']) {
    const letter = load(`Subject: s\r\nContent-Type: multipart/related; boundary=r\r\n\r\n--r\r\nContent-Type: multipart/alternative; boundary=a\r\n\r\n--a\r\n${
      part('text/plain')}--a\r\n${part('text/html')}--a--\r\n--r\r\n${part('image/png', 'Content-ID: <1>\r\n')}--r\r\n${
      part('application/msword', 'Content-Disposition: attachment; filename=a.doc\r\n')}--r--\r\n`);
    letter[drop]();
    assert.deepEqual([letter.NumAttachments, letter.GetAttachmentFilename(0), letter.NumRelatedItems, letter.GetPlainTextBody()], [1, 'a.doc', 0, 'x'], drop);
  }
});

test('a style sheet in any charset', () => {
  for (const charset of ['iso-8859-1', 'utf-16', 'utf-8', 'shift_jis']) {
    const text = charset === 'shift_jis' ? '日本' : 'p { content: "ü" }';
    const email = new Email();
    email.SetHtmlBody('<p>Привет');
    assert.ok(email.AddRelatedString('a.css', text, charset) && email.AddRelatedString2('b.css', text, charset));
    for (const mail of [email, load(email.GetMimeBinary())])
      for (const index of [0, 1]) assert.equal(mail.GetRelatedString(index, charset), text);
    for (const item of partsOf(email).slice(1))
      assert.equal(new TextDecoder(item.charset).decode(Buffer.from(item.body, 'hex')), text, item.charset);
  }
});

test('messages in a mail', () => {
  const inner = new Email(), email = new Email();
  inner.Subject = 'Grüße';
  inner.Body = 'inside';
  assert.ok(email.AttachEmail(inner) && email.AttachEmail(email) && email.AttachMessage(inner.GetMimeBinary()));
  const received = load(email.GetMimeBinary());
  assert.equal(received.NumAttachedMessages, 3);
  const message = received.GetAttachedMessage(0);
  assert.deepEqual([message.Subject, message.Body.trim()], ['Grüße', 'inside']);
  message.Subject = 'changed';
  assert.equal(received.GetAttachedMessage(0).Subject, 'Grüße');
  assert.equal(received.GetAttachedMessage(1).NumAttachedMessages, 1);
  assert.equal(received.GetAttachedMessage(3), null);
  assert.match(received.LastErrorText, /Attached message index out of range\.\s+index: 3\s+num_attached_msgs: 3/);
  assert.equal(received.GetAttachedMessageFilename(0), null);
  assert.equal(received.GetAttachedMessageAttr(0, 'Content-Type', 'none'), null);
  received.RemoveAttachedMessage(0);
  assert.equal(received.GetAttachedMessage(0).NumAttachedMessages, 1);
  received.RemoveAttachedMessages();
  assert.equal(received.NumAttachedMessages, 0);

  const draft = load('Bcc: secret@example.org\r\nSubject: s\r\n\r\nx');
  draft.FileDistList = 'secret.txt';
  email.AttachEmail(draft);
  assert.doesNotMatch(email.GetMime() + draft.CreateDsn('', '<a><Status>5</Status></a>', false).GetMime(), /secret/);
});

test('attachments go into an archive, and out of it', () => {
  const email = new Email();
  assert.ok(email.ZipAttachments('a.zip') && email.UnzipAttachments());
  assert.equal(email.NumAttachments, 0);
  email.Body = 'See the files.';
  const files = [['a.txt', 'one'], ['a.txt', 'two'], ['Grüße 日本.txt', 'x'.repeat(100000)]];
  for (const [name, text] of files) email.AddStringAttachment(name, text);
  assert.ok(email.ZipAttachments(' '), email.LastErrorText);
  assert.deepEqual([email.NumAttachments, email.GetAttachmentFilename(0)], [1, 'attach.zip']);
  fs.writeFileSync(at('attach.zip'), email.GetAttachmentData(0));
  run('', 'unzip', '-d', 'unzipped', 'attach.zip');
  run('', '7z', 't', 'attach.zip');
  assert.deepEqual(fs.readdirSync(at('unzipped')).map((name) => fs.readFileSync(at(`unzipped/${name}`), 'utf8')).sort(),
    files.map(([, text]) => text).sort());

  email.AddStringAttachment('last.txt', 'last');
  assert.ok(email.UnzipAttachments(), email.LastErrorText);
  assert.deepEqual([0, 1, 2, 3].map((index) => email.GetAttachmentString(index, 'utf-8')), ['last', ...files.map(([, text]) => text)]);
  assert.equal(email.GetAttachmentFilename(3), 'Grüße 日本.txt');
  assert.equal(email.Body.trim(), 'See the files.');
});

test('archives of others', () => {
  run('', 'python3', '-c', `
import zipfile
with zipfile.ZipFile('small.zip', 'w', zipfile.ZIP_DEFLATED) as z:
  z.writestr('dir/', ''); z.writestr('dir/a.txt', 'one'); z.writestr('../b.txt', 'two'); z.writestr('empty.txt', '')`);
  const email = new Email();
  email.AddDataAttachment('small.ZIP ', fs.readFileSync(at('small.zip')));
  email.SetAttachmentFilename(0, 'small.ZIP ');
  email.AddDataAttachment('no.zip', Buffer.from('no archive'));
  assert.equal(email.UnzipAttachments(), false);
  const names = () => Array.from({ length: email.NumAttachments }, (_, i) => email.GetAttachmentFilename(i));
  assert.deepEqual(names(), ['no.zip', 'a.txt', 'b.txt']);

  email.DropAttachments();
  email.AddDataAttachment('small.zip', fs.readFileSync(at('small.zip')));
  const bomb = fs.readFileSync(at('small.zip'));
  bomb.writeUInt32LE(0x7fffffff, bomb.lastIndexOf('PK\x01\x02') + 24);  // the size of its last file
  email.AddDataAttachment('bomb.zip', bomb);
  assert.equal(email.UnzipAttachments(), false);
  assert.match(email.LastErrorText, /more than 1 GB/);
  assert.deepEqual(names(), ['small.zip', 'bomb.zip']);
});

test('another program shows images in the text, and files behind it', async (t) => {
  const { simpleParser } = await import('mailparser').catch(() => ({}));
  if (!simpleParser) return t.skip('the package is not installed');
  const email = new Email(), image = Buffer.from('89504e470d0a1a0a', 'hex');
  email.Body = 'Grüße';
  const id = email.AddRelatedData('bild ä.png', image);
  email.AddHtmlAlternativeBody(`<html><body><img src="cid:${id}"></body></html>`);
  email.AddDataAttachment(`${'lang '.repeat(30)}日本.pdf`, image);
  const mail = await simpleParser(email.GetMimeBinary());
  assert.match(mail.html, /<img src="data:image\/png;base64,iVBORw0KGgo="/);
  assert.equal(mail.text.trim(), 'Grüße');
  assert.deepEqual(mail.attachments.map((file) => [file.filename, Boolean(file.related), file.content.equals(image)]),
    [['bild ä.png', true, true], [`${'lang '.repeat(30)}日本.pdf`, false, true]]);
});

test('reads the attachments of foreign mails as Python does', (t) => {
  const samples = '/usr/lib/python3.11/test/test_email/data';
  if (!fs.existsSync(samples)) return t.skip('the messages are not installed');
  const files = JSON.parse(run('', 'python3', '-c', `
import email, glob, json
found = []
for path in sorted(glob.glob('${samples}/msg_*.txt')):
  for part in email.message_from_binary_file(open(path, 'rb')).walk():
    if part.get_content_disposition() == 'attachment' and part.get_filename():
      found.append([path, part.get_filename(), part.get_payload(decode=True).decode('latin-1')])
print(json.dumps(found))`));
  assert.ok(files.length > 4);
  for (const [file, name, content] of files) {
    const email = new Email();
    assert.ok(email.LoadEml(file));
    // Those files have the line ends of this system, and what is written there in plain text has them too.
    const all = Array.from({ length: email.NumAttachments }, (_, i) =>
      [email.GetAttachmentFilename(i), email.GetAttachmentData(i).toString('latin1').replaceAll('\r\n', '\n')]);
    assert.ok(all.some(([ours, bytes]) => ours === name && bytes === content.replaceAll('\r\n', '\n')), `${file}: ${name}`);
  }
});
