'use strict';
const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const test = require('node:test');
const { BinData, HtmlToText, HtmlToXml, StringBuilder } = require('../..');

const set = (object, settings) => Object.assign(object, settings);

// The tree in short: elements as they are, texts in brackets.
const tree = (html, prepare = () => {}) => {
  const toXml = set(new HtmlToXml(), { Html: html });
  prepare(toXml);
  return toXml.ToXml().replace(/^.*\r\n/, '').replace(/>\r\n *</g, '><').replace(/^<root>|<\/root>\r\n$/g, '')
    .replace(/<text>([^<]*)<\/text>/g, '[$1]');
};

test('HTML becomes a tree, whatever its quality', () => {
  for (const [html, expected] of [
    ['no markup, 1 < 2', '[no markup, 1 &lt; 2]'],
    ['before<p>a < b</p>', '[before]<p>[a &lt; b]</p>'],
    ['a price <5 euro, x<-y <%= z %>', '[a price &lt;5 euro, x&lt;-y &lt;%= z %&gt;]'],
    ['<p>a <b>bold</b> text<br>and more</p>', '<p>[a bold text and more]</p>'],
    ['<p>a<p>b', '<p>[a]<p>[b]</p></p>'],  // the outermost element isn't closed by a guess
    ['<body><p>a<p>b</body>', '<body><p>[a]</p><p>[b]</p></body>'],
    ['<div><span>x</div>y</div>z', '<div><span>[x]</span>[y]</div>[z]'],
    ['<form><div>a</form>b</div>c', '<form><div>[ab]</div>[c]</form>'],
    ['x</b><img src=a>y', '[x]<img src="a"/>[y]'],
    // End tags that may be missing
    ['<body><ul><li>a<ul><li>b</ul><li>c</ul>d</body>', '<body><ul><li>[a]<ul><li>[b]</li></ul></li><li>[c]</li></ul>[d]</body>'],
    ['<body><dl><dt>T<dd>D</dd><dt>U<dd>E</dl>x', '<body><dl><dt>[T]</dt><dd>[D]</dd><dt>[U]</dt><dd>[E]</dd></dl>[x]</body>'],
    ['<table><td>x</td></table>', '<table><tr><td>[x]</td></tr></table>'],
    ['<body><table><thead><tr><th>A<th>B<tbody><tr><td>1<tr><td>2</table>x',
      '<body><table><thead><tr><th>[A]</th><th>[B]</th></tr></thead><tbody><tr><td>[1]</td></tr><tr><td>[2]</td></tr></tbody></table>[x]</body>'],
    ['<html><head><title>T</title><body>x', '<html><head><title>[T]</title></head><body>[x]</body></html>'],
    ['<select><option>1<option>2</select>', '<select><option>[1]</option><option>[2]</option></select>'],
    // Raw text, comments and declarations
    ['<script>if (a<b && c)</script>', '<script><text><![CDATA[if (a<b && c)]]></text></script>'],
    ['<style><!-- b{} --></style>x', '<style><![CDATA[<!-- b{} -->]]></style>[x]'],
    ['<pre> a\n &lt;</pre>', '<pre><text><![CDATA[ a\n &lt;]]></text></pre>'],
    ['<!-- note --><!doctype html><![if x]>y<![endif]>', '<comment>note</comment><doctype>html</doctype><comment>[if x]</comment>[y]<comment>[endif]</comment>'],
    ['<!-- a <p>b', '<comment>a &lt;p</comment>[b]'],
    // References, names and attributes
    ['&lt;&#65;&#x42;&bogus;&nbsp;&amp;lt;&#128512;&#1;&#x43 ;', '[&lt;AB&amp;bogus; &amp;lt;😀C ;]'],
    ['<123x A=1 a=2 b!c="&amp;&eacute;" d=\'"\' e>', '<A123x A="1" bc="&amp;é" d="&quot;" e=""/>'],
    ['<a title="a > b" href="x"">y', '<a title="a &gt; b" href="x">[y]</a>'],
  ]) assert.strictEqual(tree(html), expected, html);

  assert.strictEqual(tree('a<a>b', (x) => assert.strictEqual(x.Html, 'a</a>b')), '[ab]');
  const page = '<div>a<table><tr><td>b</table><!-- c --><b>d</b><my-tag>e</my-tag><script>f</script></div>';
  assert.strictEqual(tree(page, (x) => {
    for (const name of ['table', 'TR', 'td', 'comment', 'script']) x.DropTagType(name);
    x.UndropTextFormattingTags();
    x.DropCustomTags = true;
  }), '<div>[ab]<b>[d]</b>[e]</div>');
  for (const [nbsp, text] of [[0, 'a b'], [1, 'a\u00A0b'], [2, 'ab'], [3, 'a&amp;nbsp;b']])
    assert.strictEqual(tree('a&nbsp;b', (x) => { x.Nbsp = nbsp; }), `[${text}]`);
  // Indentation ends before it is nearly all that there is.
  assert.ok(set(new HtmlToXml(), { Html: '<div>x'.repeat(1e5) }).ToXml().length < 3e7);
});

test('The XML is well-formed, whatever the page', () => {
  let seed = 7;
  const any = (list) => list[(seed = (seed * 1103515245 + 12345) & 0x7fffffff) % 65521 % list.length];
  const names = 'html head body p div ul li table tr td th dl dt dd b a pre form select option script style br img x!y 1a ü× textarea # : a:b:c o:p'.split(' ');
  const pieces = [' ', '\n', 'text', '&amp;', '&#1;', '&#xFFFF;', '&nbsp;', ']]>', '<', '<>', '</', '<!', '<!--', '-->', '<!-- a -- b -->',
    '<!doctype "a>', '<?xml version="1.0"?>', '<![CDATA[', '"', '\0', '\x1f', '\uffff', '\ud800', '</script>', ' a=1', ' A=2>', ' a="<&>" a=3', ' 1=x', ' =', ' d="a\n\t', ' xmlns:a=""', ' xmlns:o="u"', ' xml:lang=x', ' o:x=1>', ' €=1', '>'];
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'quarvel-'));
  try {
    const toXml = set(new HtmlToXml(), { XmlCharset: 'utf-8' });
    const files = Array.from({ length: 500 }, (_, i) => {
      toXml.Html = Array.from({ length: 40 }, () => any([() => any(pieces), () => `<${any(names)}${any(pieces)}>`, () => `</${any(names)}>`])()).join('');
      const file = path.join(folder, `${i}.xml`);
      fs.writeFileSync(file, toXml.ToXml());
      return file;
    });
    const { status, stderr } = spawnSync('xmllint', ['--noout', ...files], { encoding: 'utf8', env: { ...process.env, LD_PRELOAD: '' } });
    assert.deepStrictEqual([status, stderr], [0, '']);  // also of prefixes that nobody has declared
  } finally {
    fs.rmSync(folder, { recursive: true });
  }
});

test('HTML comes from bytes and files in any charset', () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'quarvel-'));
  try {
    const toXml = new HtmlToXml(), from = path.join(folder, 'page.html'), to = path.join(folder, 'page.xml');
    const latin = (text) => Buffer.from(text, 'latin1');
    for (const [bytes, html] of [
      [Buffer.from('<p>ü'), '<p>ü'],
      [latin('<p>\x80ü'), '<p>€ü'],
      [latin('<meta charset="iso-8859-2">\xB1'), '<meta charset="iso-8859-2">ą'],
      [Buffer.from('\ufeff<p>ü', 'utf16le'), '<p>ü'],
    ]) {
      const data = new BinData();
      data.AppendBinary(bytes);
      fs.writeFileSync(from, bytes);
      for (const read of [() => toXml.SetHtmlBytes(bytes), () => toXml.SetHtmlBd(data), () => toXml.SetHtmlFromFile(from)]) {
        toXml.Html = '';
        assert.ok(read());
        assert.strictEqual(toXml.Html, html);
      }
    }
    // What the file's charset lacks stands there by its number, also in what was raw text.
    fs.writeFileSync(from, latin('<meta charset="iso-8859-1"><p ü=1>\xFC &#8594;</p><pre>&#8594;</pre>'));
    assert.ok(toXml.ConvertFile(from, to));
    assert.match(fs.readFileSync(to, 'latin1'), /^<\?xml version="1.0" encoding="iso-8859-1" ?\?>[^]*<p ü="1">[^]*ü &#8594;[^]*CDATA\[&#8594;/);
    toXml.XmlCharset = 'us-ascii';
    fs.writeFileSync(from, '<p>ü →</p><pre>→</pre>');
    assert.ok(toXml.ConvertFile(from, to), toXml.LastErrorText);
    assert.match(fs.readFileSync(to, 'latin1'), /&#252; &#8594;[^]*<text>&#8594;/);
    fs.writeFileSync(from, Buffer.from('<p>→</p>', 'utf16le'));
    assert.ok(toXml.ConvertFile(from, to));
    assert.strictEqual(toXml.XmlCharset, 'utf-8');
    assert.match(fs.readFileSync(to, 'utf8'), /encoding="utf-8"[^]*→/);
    assert.ok(!toXml.ConvertFile(path.join(folder, 'missing'), to));

    const sb = new StringBuilder();
    sb.Append('old');
    assert.ok(toXml.ToXmlSb(sb));
    assert.strictEqual(sb.GetAsString(), toXml.ToXml());
  } finally {
    fs.rmSync(folder, { recursive: true });
  }
});

test('HTML becomes text for reading', () => {
  const toText = (html, settings) => set(new HtmlToText(), settings).ToText(html);
  for (const [html, text, settings] of [
    ['<p>One</p><p>Two</p>', '\r\n\r\nOne\r\n\r\nTwo\r\n\r\n'],
    ['<ul><li>a<li>b<ul><li>c</ul></ul>d', '\r\n    a\r\n    b\r\n        c\r\nd'],
    ['Hello <b>world</b>,<br>\nyou', 'Hello world,\r\nyou'],
    ['a <a href="http://x.y">link</a>, b', 'a link, b', { SuppressLinks: true }],
    ['a <a HREF="x.html?a&amp;b">Next</a> b', 'a Next\r\n<x.html?a&b> b'],
    ['a <a href="x.html">Next<a> b', 'a Next <x.html> b', { RightMargin: 0 }],
    ['<a href="mailto:a@b.c">a@b.c</a> <a href="http://x.y">http://x.y</a>', 'a@b.c http://x.y'],
    ['one two three fourteen', 'one two\r\nthree\r\nfourteen', { RightMargin: 10 }],
    ['äöüäöüäöüäöüäöü x', 'äöüäöüäöüäö\r\nüäöü x', { RightMargin: 10 }],
    [`${'<blockquote>'.repeat(30)}Hello<br>world`, `\r\n\r\n${' '.repeat(40)}Hello\r\n${' '.repeat(40)}world${'\r\n\r\n'}`],
    [`${'<ul><li>'.repeat(9)}one two`, '\r\n     one\r\n     two\r\n', { RightMargin: 10 }],
    ['a<hr>b', `a\r\n${'-'.repeat(80)}\r\nb`],
    ['<table><tr><td>1</td><td>2</td></tr><tr><td>3', '1\r\n2\r\n\r\n3\r\n\r\n'],
    ['<head><title>T</title></head><style>s</style><!-- c -->a&nbsp;&nbsp;b', 'a  b'],
    ['<pre> a\n  b &amp;lt;</pre>', ' a\r\n  b &lt;'],
    ['1 &lt; 2 &amp;lt; &hellip;&eacute;', '1 < 2 &lt; …é'],
    ['1 &lt; 2 &amp;lt; &hellip;&eacute;', '1 < 2 &lt; &hellip;é', { DecodeHtmlEntities: false }],
    ['&rarr; &le;&alpha;&thetasym;&fnof;<pre>&spades;&nbsp;&eacute;</pre>', '→ ≤αϑƒ♠ é'],
    ['&zwnj;&zwj;&lrm;&rlm;&thinsp;x', '\u200C\u200D\u200E\u200F x'],
    ['<svg><text x=1>drawn</text></svg>', 'drawn'],
    ['', ''],
  ]) assert.strictEqual(toText(html, settings), text, html);
});
