'use strict';
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const test = require('node:test');
const { Charset, Global, SecureString, Stream, StringBuilder, Xml } = require('../..');

const between = (FromCharset, ToCharset, more) => Object.assign(new Charset(), { FromCharset, ToCharset, ...more });
const hex = (bytes) => bytes.toString('hex');

test('Charset converts bytes and strings', () => {
  const cases = [
    ['windows-1252', 'utf-8', 'e9', 'c3a9'],
    ['windows-1252', 'utf-8', '41004200', '4142'], // widened by somebody
    ['UTF-8', 'utf-8', '41004200', '41004200'],
    ['utf-8', 'shift_jis', 'e6bca2', '8abf'],
    ['utf-8', 'iso-8859-1', '61e6bca262', '6162', false],
  ];
  for (const [from, to, input, output, success = true] of cases) {
    const charset = between(from, to);
    assert.deepEqual([hex(charset.ConvertData(Buffer.from(input, 'hex'))), charset.LastMethodSuccess], [output, success]);
  }
  const charset = between('iso-8859-1', 'UTF-8', { SaveLast: true });
  charset.ToCharset = 'nothing';
  assert.equal(charset.ToCharset, 'UTF-8');
  assert.equal(charset.ConvertToUnicode(Buffer.from([0xe9])), 'é');
  assert.equal(hex(charset.ConvertFromUnicode('é😀')), 'c3a9f09f9880');
  assert.deepEqual([charset.LastInputAsHex, charset.LastOutputAsQP], ['E900 3DD8 00DE ', '=C3=A9=F0=9F=98=80']);
  charset.ErrorAction = 1;
  charset.ToCharset = 'us-ascii';
  charset.SetErrorString('?', 'utf-8');
  assert.equal(String(charset.ConvertFromUnicode('aéb')), 'a?b');
  assert.ok(charset.VerifyData('utf-8', Buffer.from([0xc3, 0xa9])));
  assert.ok(!charset.VerifyData('utf-8', Buffer.from([0xc3, 0x28])));
  assert.ok(!charset.VerifyData('utf-16', Buffer.from('ab\0')));
  assert.match(charset.LastErrorText, /Data does not conform to charset/);
  assert.deepEqual([charset.CharsetToCodePage(' UTF-8 '), charset.CodePageToCharset(65001), charset.CodePageToCharset(99999)],
    [65001, 'utf-8', null]);
  assert.equal(charset.UrlDecodeStr('a+%41%C3%A9'), 'a Aé');
});

test('Charset converts HTML with what it says of itself', () => {
  const charset = between('iso-8859-1', 'utf-8');
  const html = '<html><head><META HTTP-EQUIV=content-type CONTENT="text/html; charset=windows-1252"><title>\x80</title></head><body></body></html>';
  assert.equal(String(charset.ConvertHtml(Buffer.from(html, 'latin1'))),
    '<html><head><META http-equiv="Content-Type" content="text/html;charset=utf-8"><title>€</title></head><body></body></html>');
  assert.equal(charset.GetHtmlCharset(Buffer.from(html)), 'windows-1252');
  assert.equal(charset.GetHtmlCharset(Buffer.from('<p>')), null);
  const wrong = Buffer.from('<html><head><meta charset="utf-16"></head><body>text</body></html>');  // as its letters show
  assert.equal(charset.GetHtmlCharset(wrong), null);
  assert.match(String(charset.ConvertHtml(wrong)), />text</);
  assert.match(String(charset.ConvertHtml(Buffer.from('<p>\xe9', 'latin1'))),
    /^<html><head><META [^>]*utf-8"><\/head><body><p>é<\/body><\/html>$/);
  assert.match(String(charset.ConvertHtml(Buffer.from('<!doctype html><html lang=de><body><header>\xe9</header>', 'latin1'))),
    /^<!doctype html><html lang=de><head><META [^>]*utf-8"><\/head><body><header>é<\/header><\/body><\/html>$/);
  const narrow = between('utf-8', 'iso-8859-1');
  assert.match(narrow.ConvertHtml(Buffer.from('<p>é Łódź 😀')).toString('latin1'), /<p>é &#x141;ód&#x17A; &#x1F600;</);
  assert.equal(narrow.HtmlEntityDecode(Buffer.from('&eacute;&#20013;')).toString('latin1'), 'é&#x4E2D;');
  assert.equal(charset.HtmlDecodeToStr('&lt;b&gt;&#233;&#x1F600;&amp;lt;'), '<b>é😀&lt;');
  assert.equal(charset.HtmlDecodeToStr('&#55357;&#56832; &#0000000000128512; &#55357;x'), '😀 😀 \uFFFDx');
  assert.equal(String(charset.HtmlEntityDecode(Buffer.from('\xe9&eacute;', 'latin1'))), 'éé');
  assert.deepEqual([charset.EntityEncodeDec('aé😀'), charset.EntityEncodeHex('é')], ['a&#233;&#128512;', '&#xe9;']);
});

test('files of any size are converted, onto themselves too', () => {
  const directory = fs.mkdtempSync(path.join(os.tmpdir(), 'charset-'));
  const file = path.join(directory, 'text'), out = path.join(directory, 'out');
  try {
    // One byte in front moves every character over the borders at which large files are cut.
    const text = 'x' + 'äöü€漢字かな\n'.repeat(600_000);
    fs.writeFileSync(file, text);
    const korean = 'x' + '한국어 제목\n'.repeat(700_000);
    fs.writeFileSync(out, korean);
    assert.ok(between('utf-8', 'iso-2022-kr').ConvertFileNoPreamble(out, out));
    assert.ok(String(execFileSync('iconv', ['-f', 'ISO-2022-KR', '-t', 'UTF-8', out], { maxBuffer: 1 << 27, env: { ...process.env, LD_PRELOAD: '' } })) === korean);
    for (const charset of ['ISO-2022-JP', 'UTF-16BE', 'GBK']) {
      const plain = charset !== 'UTF-16BE' ? 'x' + '漢字かな\n'.repeat(900_000) : text;
      const source = execFileSync('iconv', ['-f', 'UTF-8', '-t', charset], { input: plain, maxBuffer: 1 << 27, env: { ...process.env, LD_PRELOAD: '' } });
      fs.writeFileSync(out, source);
      assert.ok(between(charset, 'utf-8').ConvertFileNoPreamble(out, out), charset);
      assert.ok(fs.readFileSync(out, 'utf8') === plain, charset);
    }
    assert.ok(between('utf-8', 'utf-16').ConvertFile(file, out));
    assert.equal(fs.readFileSync(out).length, 2 + 2 * text.length);
    // A mark is written once, and tells the byte order.
    fs.writeFileSync(out, Buffer.from('feff00e9', 'hex'));
    for (const [to, withMark, expected] of [['utf-16', true, 'fffee900'], ['utf-16', true, 'fffee900'], ['utf-16', false, 'e900']]) {
      assert.ok(between('utf-16', to)[withMark ? 'ConvertFile' : 'ConvertFileNoPreamble'](out, out));
      assert.equal(fs.readFileSync(out, 'hex'), expected);
    }
    assert.ok(between('utf-8', 'utf-16').ConvertFile(file, out));
    assert.ok(!between('utf-8', 'base64').ConvertFile(file, out));
    assert.equal(fs.readFileSync(out).length, 2 + 2 * text.length);
    // What looks like the mark of another kind of file counts only at the start.
    const piece = Buffer.alloc(128000, '\n');
    piece.write('%PDF-1.4 \xE9', 'latin1');
    fs.writeFileSync(file, Buffer.concat([Buffer.from('x'), piece.subarray(1), ...Array(84).fill(piece)]));
    assert.ok(between('iso-8859-1', 'utf-8').ConvertFileNoPreamble(file, out));
    assert.equal(fs.readFileSync(out).indexOf(0xE9), -1);
  } finally {
    fs.rmSync(directory, { recursive: true });
  }
});

test('no text is saved with look-alikes of what its charset lacks', () => {
  const directory = fs.mkdtempSync(path.join(os.tmpdir(), 'charset-')), file = path.join(directory, 'text'), text = new StringBuilder();
  try {
    for (const [content, name, saved] of [['café', 'shift_jis', false], ['café', 'big5', false], ['café', 'iso-2022-jp', false],
      ['café', 'us-ascii', false], ['café', 'iso-8859-1', true], ['5\u00A0¥', 'shift_jis', true]]) {
      text.SetString(content);
      const stream = Object.assign(new Stream(), { SinkFile: file, StringCharset: name });
      const xml = Object.assign(new Xml(), { Content: content, Encoding: name });
      const all = [text.WriteFile(file, name, false), stream.WriteString(content), xml.SaveXml(file)];
      assert.deepEqual(all, [saved, saved, saved], `${content} in ${name}`);
    }
  } finally {
    fs.rmSync(directory, { recursive: true });
  }
});

test('SecureString keeps a secret and its digest', () => {
  const secret = new SecureString();
  assert.equal(secret.Access(), '');
  secret.MaintainHash = 'sha256';
  const abc = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad';
  const rest = new StringBuilder();
  rest.Append('bc');
  assert.ok(secret.Append('a') && secret.AppendSb(rest));
  assert.equal(rest.GetAsString(), 'bc');
  assert.equal(secret.HashVal('hexlower'), abc);
  assert.ok(secret.VerifyHash(abc, 'hex') && !secret.VerifyHash(abc.replace('b', 'c'), 'hex'));
  const other = new SecureString();
  other.Append('abc');
  assert.ok(secret.SecStrEquals(other) && other.AppendSecure(other) && !secret.SecStrEquals(other));
  assert.equal(other.Access(), 'abcabc');
  secret.ReadOnly = true;
  assert.ok(secret.Append('') && !secret.Append('d'));
  assert.equal(secret.Access(), 'abc');
  assert.equal(other.VerifyHash(abc, 'hex'), false);
});

test('Global settings are the same for all its objects', () => {
  const settings = new Global(), log = path.join(os.tmpdir(), `pool-${process.pid}.log`);
  for (const [value, stored] of [[0, 1], [501, 500], [250, 250], [100, 100]]) {
    settings.MaxThreads = value;
    assert.equal(new Global().MaxThreads, stored);
  }
  assert.ok(settings.DnsClearCache());
  assert.equal(settings.ThreadPoolLogLine('x'), false);
  try {
    settings.ThreadPoolLogPath = ` ${log} `;
    assert.ok(settings.ThreadPoolLogLine('one') && settings.ThreadPoolLogLine('two'));
    assert.match(fs.readFileSync(log, 'utf8'),
      /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3} ThreadPool: Info: one\n[-\dT:.]+ ThreadPool: Info: two\n$/);
  } finally {
    settings.ThreadPoolLogPath = ' ';
    fs.rmSync(log, { force: true });
  }
  assert.equal(settings.ThreadPoolLogPath, '');
});
