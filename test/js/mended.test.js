'use strict';

// Faults that programs met: each case is one of them.

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { execFileSync } = require('node:child_process');
const {
  Asn, BinData, Charset, Csv, DtObj, FileAccess, Hashtable, JsonObject, Prng, PublicKey, QvDateTime, Rsa, Stream, StringBuilder, Vedor2, Xml, XmlDSig,
  XmlDSigGen, Xmp,
} = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'mended-'));
test.after(() => fs.rmSync(folder, { recursive: true }));
const at = (name) => path.join(folder, name);

test('a stream does not empty the file that it reads, whatever its name', () => {
  const bytes = Buffer.alloc(200000, 'ab');
  fs.writeFileSync(at('file'), bytes);
  fs.symlinkSync(at('file'), at('link'));
  for (const sink of ['file', 'link']) {
    const stream = new Stream();
    stream.SourceFile = at('file');
    stream.SinkFile = at(sink);
    assert.equal(stream.RunStream(), false);
    assert.match(stream.LastErrorText, /same file/);
    assert.deepEqual(fs.readFileSync(at('file')), bytes);
  }
});

test('what is no JPEG is not loaded as one', () => {
  const png = Buffer.concat([Buffer.from('89504E470D0A1A0A', 'hex'), Buffer.from('FFD8FFD9', 'hex')]);
  fs.writeFileSync(at('image.jpg'), png);
  const xmp = new Xmp();
  assert.equal(xmp.LoadAppFile(at('image.jpg')), false);
});

test('text that cannot be read is a failure, and the log says so', () => {
  const zeros = Buffer.alloc(50), text = 'QUJD'.repeat(10), crypt = new Vedor2();
  const key = crypt.GetEncodedKey('hex'), iv = crypt.GetEncodedIV('hex');
  for (const [made, method, ...args] of [
    [crypt, 'InflateBytes', zeros], [crypt, 'InflateBytesENC', text], [crypt, 'InflateString', zeros], [crypt, 'InflateStringENC', text],
    [crypt, 'Decode', '$$', 'base64'], [crypt, 'AesKeyWrap', 'xyz', 'xyz', 'hex'], [crypt, 'AesKeyUnwrap', 'xyz', 'xyz', 'hex'],
    ...['Key', 'IV', 'Salt', 'Aad', 'AuthTag'].map((name) => [crypt, `SetEncoded${name}`, 'xyz', 'hex']),
    [crypt, 'SetMacKeyEncoded', 'xyz', 'hex'], [crypt, 'Pbkdf2', 'secret', 'utf-8', 'sha256', 'xyz', 1000, 256, 'hex'],
    [new Rsa(), 'ExportPublicKey'], [new Asn(), 'LoadXml', ''], [new PublicKey(), 'LoadXml', ''], [new Prng(), 'AddEntropy', 'xyz', 'hex'],
  ]) {
    made[method](...args);
    assert.equal(made.LastMethodSuccess, false, method);
    assert.match(made.LastErrorText, /does not conform to its encoding|no compressed data|This is no XML|No RSA key/, method);
  }
  assert.deepEqual([crypt.GetEncodedKey('hex'), crypt.GetEncodedIV('hex')], [key, iv]);
});

test('small things', () => {
  const file = new FileAccess(), xml = new Xml(), stream = new Stream(), json = new JsonObject(), builder = new StringBuilder();
  assert.equal(file.GetDirectoryName('a\\b\\c.txt'), 'a/b/');
  assert.equal(xml.Clear(), true);
  xml.Encoding = '';
  assert.match(xml.GetXml(), /^<\?xml version="1.0"\?>\r\n/);

  fs.writeFileSync(at('small'), 'a<b>c</b>');
  stream.SourceFile = at('small');
  stream.ReadString();
  assert.equal(stream.Length, 0);
  const open = fs.readdirSync('/proc/self/fd').map((fd) => { try { return fs.readlinkSync(`/proc/self/fd/${fd}`); } catch { return ''; } });
  assert.equal(open.includes(at('small')), false);
  file.OpenForRead(at('small'));
  for (const [found, end] of [[1, false], [0, true]]) {
    assert.deepEqual([file.ReadNextFragment(false, '<b>', '</b>', 'utf-8', builder), file.EndOfFile], [found, end]);
  }

  json.Load('{"a":[1]}');
  const array = json.ArrayOf('a');
  for (const [object, look] of [[json, () => json.IndexOf('b')], [json, () => json.SizeOfArray('b')], [json, () => json.TypeAt(7)],
    [array, () => array.FindString('x', true)], [array, () => array.FindObject('x', 'y', true)], [array, () => array.TypeAt(7)]]) {
    assert.deepEqual([look(), object.LastMethodSuccess], [-1, false]);
  }

  const time = new QvDateTime(), fields = new DtObj();
  assert.equal(fields.DeSerialize('2021090213150020210902131500202109021315002021090213150020210902131500'), false);
  assert.ok(fields.DeSerialize(' 2021 9 2 13 15 0 1') && fields.Utc);
  for (const [date, year] of [['1865', 1865], ['65', 1965], ['105', 2005]]) {
    time.SetFromRfc822(`14 Apr ${date} 22:13:00 GMT`);
    assert.equal(time.GetAsTimestamp(false), `${year}-04-14T22:13:00Z`);
  }
  const now = execFileSync(process.execPath, ['-p', `const time = new (require(${JSON.stringify(path.join(__dirname, '../..'))}).QvDateTime)();
    time.SetFromDosDate(true, 0); Math.abs(time.GetAsUnixTime(false) - Date.now() / 1000) < 60`],
  { env: { ...process.env, TZ: 'America/New_York' }, encoding: 'utf8' });
  assert.equal(now, 'true\n');

  const bytes = new BinData(), back = new BinData(), table = new Csv();
  bytes.AppendEncoded('1B2849312032093318', 'hex');
  assert.equal(bytes.GetString('iso-2022-jp').slice(0, 5), 'ｱ ｲ\tｳ');
  bytes.Clear();
  bytes.AppendEncoded('FF464646464646', 'hex');
  back.AppendEncoded(bytes.GetEncoded('qp'), 'qp');
  assert.equal(back.GetEncoded('hex'), 'FF464646464646');
  table.LoadFromString('a,b\r\n1,"open\r\nrest');
  assert.equal(table.SaveToString(), 'a,b\r\n1,"open\r\nrest');
});

test('numbers and characters', () => {
  const json = new JsonObject();
  for (const blank of ['', ' ', '\t\n']) assert.equal(json.UpdateNumber('price', blank), false);
  assert.equal(json.Emit(), '{}');

  const data = new BinData();
  data.AppendEncoded('FFFFFFFE', 'hex');
  assert.equal(data.GetUInt4(0, false), 4294967294);

  const xml = new Xml();
  xml.Content = '4294967295';
  assert.ok(xml.AddToContent(1) && xml.UpdateAttribute('n', '4294967295') && xml.AddToAttribute('n', -1));
  assert.deepEqual([xml.Content, xml.GetAttrValue('n')], ['4294967296', '4294967294']);

  const charset = new Charset();
  assert.equal(charset.HtmlDecodeToStr('&#55357;&#56832; &#0000000000128512; &#55357;x'), '😀 😀 \uFFFDx');
});

test('what is written takes the place of an old file', { skip: process.getuid() !== 0 && 'devices need root' }, () => {
  const { ino } = fs.statSync('/dev/null');
  const files = new FileAccess();
  fs.writeFileSync(at('secret'), 'x', { mode: 0o600 });
  const before = fs.statSync('/dev/null').mode;
  assert.equal(files.FileCopy(at('secret'), '/dev/null', false), true);
  assert.equal(fs.statSync('/dev/null').mode, before);
  assert.equal(fs.statSync('/dev/null').ino, ino);

  // Whoever has the old file open keeps it; permissions stay, links are followed.
  fs.writeFileSync(at('old'), 'old content', { mode: 0o640 });
  fs.symlinkSync(at('old'), at('to-old'));
  const open = fs.openSync(at('old'));
  const stream = new Stream();
  stream.SetSourceString('new', 'utf-8');
  stream.SinkFile = at('to-old');
  assert.equal(stream.RunStream(), true);
  assert.equal(fs.readFileSync(open, 'utf8'), 'old content');
  fs.closeSync(open);
  assert.equal(fs.readFileSync(at('old'), 'utf8'), 'new');
  assert.equal(fs.statSync(at('old')).mode & 0o777, 0o640);
  assert.ok(fs.lstatSync(at('to-old')).isSymbolicLink());
});

test('a long text keeps its charset through all pieces', () => {
  const charset = new Charset();
  const text = '日本語の本文 and ASCII\r\n'.repeat(8000);
  for (const name of ['iso-2022-jp', 'iso-2022-kr', 'utf-7', 'utf-16']) {
    const content = name === 'iso-2022-kr' ? text.replaceAll('日本語の本文', '한국어 본문') : text;
    assert.equal(charset.WriteStringToFile(content, at(name), name), true);
    if (name === 'utf-16') {
      // The mark says another byte order than the name.
      const swapped = Buffer.from('\uFEFF' + content, 'utf16le').swap16();
      fs.writeFileSync(at(name), swapped);
    }
    const stream = new Stream();
    stream.SourceFile = at(name);
    stream.StringCharset = name;
    let read = '';
    while (!stream.EndOfStream) read += stream.ReadString();
    assert.equal(read.length, content.length, name);
    assert.equal(read, content, name);
  }
  const lines = new Stream();
  lines.SourceFile = at('iso-2022-kr');
  lines.StringCharset = 'iso-2022-kr';
  for (let i = 0; i < 2; ++i) assert.equal(lines.ReadToCRLF(), '한국어 본문 and ASCII\r\n');
});

test('charsets: marks inside a long file, pages that call themselves utf-16, look-alikes', () => {
  const charset = new Charset();
  charset.FromCharset = 'iso-8859-1';
  charset.ToCharset = 'utf-8';
  const piece = Buffer.alloc(128000, '\n');
  piece.write('%PDF-1.4 \xE9', 'latin1');
  fs.writeFileSync(at('long'), Buffer.concat([Buffer.from('x'), piece.subarray(1), ...Array(84).fill(piece)]));
  assert.equal(charset.ConvertFileNoPreamble(at('long'), at('converted')), true);
  assert.equal(fs.readFileSync(at('converted')).indexOf(0xE9), -1);

  const page = Buffer.from('<html><head><meta charset="utf-16"></head><body>text</body></html>');
  assert.equal(charset.GetHtmlCharset(page), null);
  assert.match(charset.ConvertHtml(page).toString(), />text</);

  const text = new StringBuilder();
  for (const [content, name, saved] of [
    ['café', 'shift_jis', false],
    ['café', 'big5', false],
    ['café', 'iso-2022-jp', false],
    ['café', 'us-ascii', false],
    ['café', 'iso-8859-1', true],
    ['5\u00A0¥', 'shift_jis', true],
  ]) {
    text.SetString(content);
    const stream = Object.assign(new Stream(), { SinkFile: at('streamed'), StringCharset: name });
    const xml = Object.assign(new Xml(), { Content: content, Encoding: name });
    const all = [text.WriteFile(at('saved'), name, false), stream.WriteString(content), xml.SaveXml(at('saved'))];
    assert.deepEqual(all, [saved, saved, saved], `${content} in ${name}`);
  }
});

test('XML keeps text behind a NUL, references and what follows a style sheet', () => {
  const xml = new Xml();
  assert.ok(xml.LoadXml('<a><b>one\0 two</b><c/></a>'));
  assert.equal(xml.GetChildContent('b'), 'one two');
  assert.equal(xml.NumChildren, 2);

  const declared = '<!DOCTYPE a [<!ENTITY co "Company">]>';
  assert.ok(xml.LoadXml(`${declared}<a owner="&co;" other="&amp;do;"/>`));
  assert.match(xml.GetXml(), /owner="&co;" other="&amp;do;"/);
  assert.ok(xml.LoadXml('<a><?xml-stylesheet x?>b</a>'));
  assert.equal(xml.Content, 'b');

  assert.ok(xml.LoadXml('<a><B>1</B><b>2</b></a>'));
  assert.equal(xml.GetNthChildWithTag('b', 0).Content, '2');
  xml.Scrub('lowercasetags');
  assert.equal(xml.GetNthChildWithTag('b', 0).Content, '1');

  const table = new Hashtable(), text = new StringBuilder();
  text.Append('<h><e><k>a\0</k><v>1</v></e><e><k>b</k><v>2</v></e></h>');
  assert.ok(table.AddFromXmlSb(text));
  assert.equal(table.LookupStr('b'), '2');
});

test('JSON finds names that are written with escapes, and keeps the text of events', () => {
  for (const others of [0, 300]) {
    const json = new JsonObject();
    assert.ok(json.Load('{' + Array.from({ length: others }, (_, i) => `"n${i}":0,`).join('') + '"gr\\u00f6\\u00dfe":1}'));
    for (let i = 0; i < 10; ++i) assert.equal(json.StringOf('größe'), '1');
    assert.ok(json.UpdateInt('größe', 2));
    assert.equal(json.Size, others + 1);
    assert.equal(json.StringOf('grosse'), null);
  }
  const store = new JsonObject();
  for (const text of ['"quoted" text', '{no object}', '  blanks  ', '"'])
    assert.ok(store.FirebaseApplyEvent('put', JSON.stringify({ path: '/a', data: text })) && store.StringOf('a') === text, text);
});

test('markup that ends nothing, and keys without bytes, are refused', () => {
  const key = new PublicKey();
  assert.equal(key.LoadAnyDer(Buffer.from('3015300d06092a864886f70d010101050023040a000a00', 'hex')), false);
  for (const text of ['</a>', '<a/></a>']) {
    const checked = new XmlDSig(), signer = new XmlDSigGen();
    checked.LoadSignature(text);
    assert.equal(checked.NumSignatures, 0, text);
    signer.SetHmacKey('key', 'ascii');
    signer.AddSameDocRef('', 'sha256', 'C14N', '', '');
    assert.equal(signer.CreateXmlDSig(text), null, text);
  }
});
