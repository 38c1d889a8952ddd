'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { spawnSync } = require('node:child_process');
const { BinData, Mime, StringBuilder } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'mime-'));
test.after(() => fs.rmSync(folder, { recursive: true }));
const at = (name) => path.join(folder, name);

const mimeOf = (...lines) => {
  const mime = new Mime();
  assert.equal(mime.LoadMime(lines.join('\r\n')), true);
  return mime;
};
const load = (bytes) => {
  const mime = new Mime();
  assert.equal(mime.LoadMimeBytes(bytes), true);
  return mime;
};
const python = (program, input) => {
  const run = spawnSync('python3', ['-c', program], { input, env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(run.status, 0, String(run.stderr));
  return run.stdout;
};

// A message with all that can go wrong: characters, names, nesting, binary data, long lines.
const notes = Buffer.from('Caf\xe9\n', 'latin1'), photo = Buffer.from(Array.from({ length: 300 }, (_, i) => (i * 7) % 256));
function letter() {
  fs.writeFileSync(at('größe; "1".png'), photo);
  fs.writeFileSync(at('notes.txt'), notes);
  const mime = new Mime();
  mime.NewMultipartAlternative();
  for (const [member, text] of [['SetBodyFromPlainText', 'Liebe Grüße 😀\r\n.\r\nFrom me'], ['SetBodyFromHtml', `<p>${'é'.repeat(900)}</p>`]]) {
    const part = new Mime();
    part[member](text);
    part.Encoding = 'quoted-printable';
    assert.equal(mime.AppendPart(part), true);
  }
  mime.ConvertToMultipartMixed();
  mime.SetHeaderField('From', '"Zoë, \\"Z\\"" <zoe@example.org>');
  mime.SetHeaderField('To', 'a@example.org, "Doe, J." <b@example.org>');
  mime.SetHeaderField('Subject', `Grüße ${'und mehr '.repeat(20)}😀`);
  assert.equal(mime.AppendPartFromFile(at('größe; "1".png')), true);
  assert.equal(mime.AppendPartFromFile(at('notes.txt')), true);
  return mime;
}

test('mailparser reads what is written', async (t) => {
  const { simpleParser } = await import('mailparser').catch(() => ({}));
  if (!simpleParser) return t.skip('the package is not installed');
  const mime = letter();
  for (const bytes of [mime.GetMimeBytes(), Buffer.from(mime.GetMime())]) {
    const mail = await simpleParser(bytes);
    assert.equal(mail.subject, `Grüße ${'und mehr '.repeat(20)}😀`);
    assert.deepEqual(mail.from.value, [{ address: 'zoe@example.org', name: 'Zoë, "Z"' }]);
    assert.deepEqual(mail.to.value.map((to) => to.name), ['', 'Doe, J.']);
    assert.equal(mail.text, 'Liebe Grüße 😀\n.\nFrom me');
    assert.equal(mail.html, `<p>${'é'.repeat(900)}</p>`);
    assert.deepEqual(mail.attachments.map(({ filename, contentType }) => [filename, contentType]),
      [['größe; "1".png', 'image/png'], ['notes.txt', 'text/plain']]);
    assert.deepEqual(mail.attachments[0].content, photo);
    assert.deepEqual(mail.attachments[1].content, notes);
  }
});

test('Python reads what is written', () => {
  const seen = JSON.parse(python(`
import email, email.policy, json, sys
mail = email.message_from_binary_file(sys.stdin.buffer, policy=email.policy.default)
print(json.dumps({'subject': mail['subject'], 'from': mail['from'].addresses[0].display_name,
  'parts': [(p.get_content_type(), p.get_filename(), p.get_payload(decode=True).hex() if p.is_attachment() else p.get_content())
            for p in mail.walk() if not p.is_multipart()], 'defects': [str(d) for p in mail.walk() for d in p.defects]}))`,
  letter().GetMimeBytes()));
  assert.deepEqual(seen, {
    subject: `Grüße ${'und mehr '.repeat(20)}😀`,
    from: 'Zoë, "Z"',
    parts: [['text/plain', null, 'Liebe Grüße 😀\n.\nFrom me'], ['text/html', null, `<p>${'é'.repeat(900)}</p>`],
      ['image/png', 'größe; "1".png', photo.toString('hex')], ['text/plain', 'notes.txt', notes.toString('hex')]],
    defects: [],
  });
});

test('what Python writes is read', () => {
  const bytes = python(`
import sys
from email.message import EmailMessage
from email.policy import SMTP
from email.headerregistry import Address
mail = EmailMessage(policy=SMTP)
mail['Subject'] = 'Grüße ' + 'und mehr ' * 20 + '😀'
mail['From'] = Address('Zoë, "Z"', 'zoe', 'example.org')
mail.set_content('Liebe Grüße 😀\\n', charset='utf-8', cte='base64')
mail.add_alternative('<p>Grüße</p>\\n', subtype='html', charset='iso-8859-15', cte='quoted-printable')
mail.add_attachment(bytes(range(256)), maintype='image', subtype='png', filename='größe und "1" mit langem Namen, damit er in Stücken kommt.png')
inner = EmailMessage(policy=SMTP)
inner['Subject'] = 'Inside'
inner.set_content('deep')
mail.add_attachment(inner)
sys.stdout.buffer.write(mail.as_bytes())`);
  const mime = new Mime();
  assert.equal(mime.LoadMimeBytes(bytes), true);
  assert.equal(mime.GetHeaderField('Subject'), `Grüße ${'und mehr '.repeat(20)}😀`);
  assert.equal(mime.GetStructure('text').replace(/\r\n/g, '|'),
    'multipart/mixed|    multipart/alternative|        text/plain|        text/html|    image/png|    message/rfc822|');
  const alternative = mime.GetPart(0), image = mime.GetPart(1);
  assert.equal(alternative.GetPart(0).GetBodyDecoded(), 'Liebe Grüße 😀\r\n');
  assert.equal(alternative.GetPart(1).GetBodyDecoded(), '<p>Grüße</p>\r\n');
  assert.equal(image.Filename, 'größe und "1" mit langem Namen, damit er in Stücken kommt.png');
  assert.deepEqual(image.GetBodyBinary(), Buffer.from(Array.from({ length: 256 }, (_, i) => i)));
  const inner = new Mime();
  assert.equal(inner.LoadMimeBytes(mime.GetPart(2).GetBodyBinary()), true);
  assert.equal(inner.GetHeaderField('Subject'), 'Inside');
});

test('objects share a message, and outlive their parts', () => {
  const mime = mimeOf('Content-Type: multipart/mixed; boundary=b', '', '--b', 'Content-Type: text/plain', '', 'one',
    '--b', 'Content-Type: text/html', '', 'two', '--b--');
  const first = mime.GetPart(0), again = mime.GetPart(0);
  first.SetBodyFromPlainText('changed');
  assert.equal(again.GetBodyDecoded(), 'changed');
  assert.equal(mime.GetPart(2), null);
  assert.match(mime.LastErrorText, /Failed to get MIME message part/);

  // A part that becomes a multipart message by itself leaves the others alone.
  assert.equal(again.AppendPart(first), true);
  assert.equal(again.GetStructure('text'), 'multipart/mixed\r\n    text/plain\r\n    text/plain\r\n');
  assert.equal(mime.NumParts, 2);
  mime.RemovePart(0);
  assert.equal(first.NumParts, 0);
  assert.equal(first.ContentType, '');
  assert.match(first.LastErrorText, /Internal MIME part no longer exists within the MIME document\./);

  const bare = mimeOf('Content-Type: multipart/mixed; boundary=b', '', '--b', '', 'ok', '--b--');
  assert.equal(bare.GetPart(0).GetBodyDecoded(), 'ok');

  // A message in itself, over and over: no boundary stands for two, and there is an end.
  assert.equal(mime.AppendPart(mime), true);
  const copy = new Mime();
  copy.LoadMimeBytes(mime.GetMimeBytes());
  assert.equal(copy.GetStructure('text'), mime.GetStructure('text'));
  const chain = new Mime();
  chain.SetBodyFromPlainText('x');
  let levels = 0;
  while (levels < 500 && chain.ConvertToMultipartMixed()) ++levels;
  assert.equal(levels, 100);
  assert.match(chain.LastErrorText, /nested too deeply/);
});

test('fields and properties', () => {
  const mime = new Mime();
  mime.AddHeaderField('X-Tag', 'a');
  mime.AddHeaderField('x-tag', 'b');
  assert.equal(mime.NumHeaderFields, 2);
  mime.SetHeaderField('X-TAG', 'c');
  assert.deepEqual([mime.NumHeaderFields, mime.GetHeaderFieldName(0), mime.GetHeaderFieldValue(0)], [1, 'X-TAG', 'c']);
  assert.equal(mime.GetHeaderField('none'), null);
  assert.equal(mime.GetHeaderFieldValue(7), '');
  mime.Filename = 'a "b".pdf';
  assert.deepEqual([mime.Disposition, mime.Filename], ['attachment', 'a "b".pdf']);
  mime.ContentType = 'Application/PDF';
  mime.Name = 'x";y=z';
  mime.Charset = 'nonsense';
  assert.deepEqual([mime.ContentType, mime.Name, mime.Charset, mime.GetHeaderFieldAttribute('content-type', 'name')],
    ['application/pdf', 'x";y=z', '', 'x";y=z']);
  mime.Micalg = 'SHA-256';
  assert.deepEqual([mime.SigningHashAlg, mime.Micalg], ['sha256', 'sha256']);
  mime.RemoveHeaderField('Content-Disposition', true);
  assert.equal(mime.Filename, '');
  mime.SetBody('äb');
  mime.AddContentLength();
  assert.equal(mime.GetHeaderField('content-length'), '3');
});

test('bodies', () => {
  const mime = new Mime();
  mime.SetBodyFromEncoded('base64', 'AAH/');
  assert.deepEqual([mime.ContentType, mime.GetBodyBinary()], ['application/octet-stream', Buffer.from([0, 1, 255])]);
  mime.Encoding = 'binary';
  assert.match(mime.GetMime(), /Encoding: base64\r\n.*\r\n\r\nAAH\//s);
  assert.equal(mime.Encoding, 'binary');
  assert.ok(mime.GetMimeBytes().includes(Buffer.from([13, 10, 0, 1, 255])));
  mime.Convert8Bit();
  assert.equal(mime.Encoding, 'base64');

  const text = new Mime();
  text.Charset = 'iso-8859-1';
  text.SetBodyFromPlainText('Café');
  assert.equal(text.Encoding, '8bit');
  assert.ok(text.GetMimeBytes().toString('latin1').endsWith('Café'));
  assert.ok(text.GetMime().endsWith('Café'));
  assert.match(text.LastErrorText, /This is 8bit MIME\./);
  assert.equal(text.GetBodyEncoded(), 'Café');
  text.SaveBody(at('body'));
  assert.equal(fs.readFileSync(at('body'), 'latin1'), 'Café');
  text.Charset = 'utf-16';
  text.SetBodyFromPlainText('abc');
  assert.equal(mimeOf(text.GetMime()).GetBodyDecoded(), 'abc');
  assert.equal(mimeOf('Content-Type: text/plain; charset=utf-16', '', 'abc').GetBodyDecoded(), 'abc');
  text.Charset = 'iso-8859-1';
  text.SetBodyFromPlainText('😀');  // which that charset lacks
  assert.equal(text.Charset, 'utf-8');
  text.Charset = 'iso-8859-1';
  text.SetBody('😀');
  assert.match(text.GetMime(), /charset=utf-8/);
  assert.equal(load(text.GetMimeBytes()).GetBodyDecoded(), '😀');
  text.SetBody(' =&/é');
  text.UrlEncodeBody('utf-8');
  assert.equal(text.GetBodyDecoded(), '+=&%2F%C3%A9');

  text.SetBodyFromBinary(Buffer.from('3003020105', 'hex'));
  assert.match(text.AsnBodyToXml(), /<int>05<\/int>/);
  text.SetBody('no ASN.1');
  assert.equal(text.AsnBodyToXml(), null);
  fs.writeFileSync(at('empty.txt'), '');
  assert.equal(text.SetBodyFromFile(at('empty.txt')), false);
  assert.match(text.LastErrorText, /File is empty\./);
  // No line is longer than mail can carry.
  const long = 'ä'.repeat(5000);
  fs.writeFileSync(at('long.txt'), 'x'.repeat(5000));
  for (const set of [(mime) => mime.SetBody(long), (mime) => mime.SetBodyFromHtml(long), (mime) => mime.SetBodyFromFile(at('long.txt'))]) {
    const mime = new Mime();
    set(mime);
    assert.ok(mime.GetMimeBytes().toString('latin1').split('\r\n').every((line) => line.length < 998), mime.GetMime());
    assert.equal(load(mime.GetMimeBytes()).GetBodyDecoded().length, 5000);
  }
  // What takes the place of parts leaves none behind.
  text.AppendPart(mime);
  text.SetBodyFromPlainText('alone');
  assert.deepEqual([text.NumParts, text.GetMime().includes('--')], [0, false]);
});

test('documents', () => {
  const parts = ['--b1', 'Content-Type: text/plain', '', 'one', '--b1', 'Content-Type: text/html', '', 'two', '--b1--', ''];
  for (const start of ['', '\r\n', '\n', '  ']) {
    const mime = mimeOf(start + parts[0], ...parts.slice(1));
    assert.match(mime.LastErrorText, /MIME has no header\.  Auto-detecting boundary string \(1\)/);
    assert.deepEqual([mime.Boundary, mime.NumParts, mime.GetPart(1).GetBodyDecoded()], ['b1', 2, 'two']);
  }
  const mime = new Mime();
  for (const encoding of ['utf16le', 'utf8']) {
    mime.LoadMimeBytes(Buffer.from('\ufeffSubject: Grüße\r\n\r\nHallo', encoding));
    assert.deepEqual([mime.GetHeaderField('subject'), mime.GetBodyDecoded()], ['Grüße', 'Hallo']);
  }

  // An umlaut far down is one like any other.
  const long = mimeOf('Content-Type: text/plain; charset=iso-8859-1', '', 'x'.repeat(200000) + 'ü');
  assert.ok(long.GetBodyDecoded().endsWith('xü'));

  const source = letter(), copy = new Mime();
  assert.equal(copy.LoadXml(source.GetXml()), true);
  assert.equal(copy.GetStructure('text'), source.GetStructure('text'));
  assert.deepEqual(copy.GetPart(1).GetBodyBinary(), photo);
  assert.equal(copy.LoadXml('<a/>'), false);
  assert.match(copy.LastErrorText, /Failed to create MIME from XML/);
  assert.equal(copy.NumParts, 3);
  source.SaveXml(at('mail.xml'));
  source.SaveMime(at('mail.eml'));
  assert.equal(copy.LoadXmlFile(at('mail.xml')) && copy.LoadMimeFile(at('mail.eml')), true);
  assert.deepEqual(copy.GetMimeBytes(), source.GetMimeBytes());
  const data = new BinData(), text = new StringBuilder();
  source.GetMimeBd(data);
  source.GetMimeSb(text);
  assert.equal(copy.LoadMimeBd(data) && copy.LoadMimeSb(text), true);
  assert.equal(copy.GetMime(), source.GetMime());

  fs.mkdirSync(at('parts'));
  source.AppendPartFromFile(at('notes.txt'));
  const files = source.ExtractPartsToFiles(at('parts'));
  assert.deepEqual([files.Count, fs.readdirSync(at('parts')).sort()],
    [3, ['größe; "1".png', 'notes.txt', 'notes_2.txt']]);
  assert.deepEqual(fs.readFileSync(at('parts/notes.txt')), notes);
  source.GetPart(2).Filename = `${'ä'.repeat(200)}.txt`;
  assert.match(source.ExtractPartsToFiles(at('parts')).GetString(1), /\/ä{118}\.txt$/);
  // One that can't be written is missing, and that shows.
  fs.rmSync(at('parts'), { recursive: true });
  fs.mkdirSync(at('parts/notes.txt'), { recursive: true });
  assert.deepEqual([source.ExtractPartsToFiles(at('parts')).Count, source.LastMethodSuccess], [2, false]);
  const named = new Mime();
  named.LoadMime('Content-Type: text/plain; name="a.txt"\r\nContent-Disposition: attachment\r\n\r\ntext');
  assert.equal(named.ExtractPartsToFiles(at('parts')).GetString(0), at('parts/a.txt'));
  const wrapped = new Mime();
  wrapped.NewMessageRfc822(source);
  assert.deepEqual([wrapped.ContentType, wrapped.GetBodyBinary()], ['message/rfc822', source.GetMimeBytes()]);
});
