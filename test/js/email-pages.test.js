'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { Email } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'email-pages-'));
test.after(() => fs.rmSync(folder, { recursive: true }));
const at = (...names) => path.join(folder, ...names);
const read = (...names) => fs.readFileSync(at(...names), 'utf8');

const image = Buffer.from('89504e470d0a1a0a', 'hex');
const withImage = () => {
  const email = new Email();
  email.Charset = 'utf-8';
  email.SetHtmlBody(`<html><body>Grüße<img src="cid:${email.AddRelatedData('a.png', image)}"></body></html>`);
  return email;
};

test('images in the text move out of it', () => {
  const email = new Email();
  email.SetHtmlBody('<html><body>'
    + `<img src="data:image/jpg;base64,${image.toString('base64')}">`.repeat(2) + '<p>Grüße</p></body></html>');
  assert.ok(email.ConvertInlineImages(), email.LastErrorText);
  assert.match(email.LastErrorText, /numImagesMoved: 1/);
  assert.match(email.GetRelatedFilename(0), /^image_[0-9A-F]{12}\.jpeg$/);
  assert.deepEqual(email.GetRelatedData(0), image);
  const reference = `<img src="cid:${email.GetRelatedContentID(0)}">`;
  assert.ok(email.GetHtmlBody().includes(`${reference}${reference}<p>Grüße`));

  email.SetHtmlBody('<img src="data:image/png">');
  assert.equal(email.ConvertInlineImages(), false);
  assert.match(email.LastErrorText, /Did not find semicolon terminating the image content-type/);
  email.Clear();
  assert.equal(email.ConvertInlineImages(), false);
  assert.match(email.LastErrorText, /No HTML body found\./);
});

test('an HTML text becomes files', () => {
  const email = withImage();
  assert.ok(email.UnpackHtml(` "${at('unpacked')}" `, 'page.html', ''), email.LastErrorText);
  assert.match(read('unpacked/page.html'), /charset=utf-8.*Grüße<img src="html_parts\/a\.png">/s);
  assert.deepEqual(fs.readFileSync(at('unpacked/html_parts/a.png')), image);
  email.UnpackUseRelPaths = false;
  assert.ok(email.UnpackHtml(at('unpacked'), 'page.html', 'parts'));
  assert.ok(read('unpacked/page.html').includes(`src="${at('unpacked/parts/a.png')}"`));
  assert.equal(email.UnpackHtml(folder, '', 'parts'), false);
  assert.match(email.LastErrorText, /HTML filename argument is empty\./);

  email.Clear();
  email.Body = 'plain';
  email.AddStringAttachment('a.html', '<html>attached</html>');
  assert.equal(email.UnpackHtml(folder, 'page.html', ''), false);
  assert.match(email.LastErrorText, /This email does not have an HTML body!/);
});

test('a mail on a web server', () => {
  const email = withImage(), plain = new Email();
  fs.mkdirSync(at('www'));
  for (const name of ['m1_old.png', 'm2_old.png']) fs.writeFileSync(at('www', name), '');
  assert.ok(email.AspUnpack(' m1_ ', at('www'), '/mail/parts', true), email.LastErrorText);
  assert.deepEqual(fs.readdirSync(at('www')).sort(), ['m1_Email.html', 'm1_a.png', 'm2_old.png']);
  assert.match(read('www/m1_Email.html'), /<body>Grüße<img src="\/mail\/parts\/m1_a\.png">/);
  const part = email.AspUnpack2('m3_', at('www'), 'parts', false);
  assert.equal(String(part), 'Grüße<img src="parts/m3_a.png">');
  assert.ok(!fs.existsSync(at('www/m3_Email.html')));

  plain.Body = 'a < b & ü';
  assert.equal(String(plain.AspUnpack2('', at('www'), '', false)), '<pre>a &lt; b &amp; ü</pre>');
  assert.ok(plain.AspUnpack('m4_', at('www/new'), '', false));
  assert.match(read('www/new/m4_Email.html'), /^<html>.*charset=utf-8.*<pre>a &lt; b &amp; ü<\/pre><\/body><\/html>$/);
  assert.equal(plain.AspUnpack2('', ' ', '', false).length, 0);
  assert.match(plain.LastErrorText, /No save directory/);
});

test('a mail as a web archive', () => {
  const email = withImage();
  email.AddStringAttachment('unused.txt', 'unused');
  const file = email.CreateTempMht('');
  try {
    assert.match(path.basename(file), /^tmpMht_\w{4}\.mht$/);
    assert.equal(fs.statSync(file).mode & 0o77, 0);
    const archive = new Email();
    assert.ok(archive.LoadEml(file));
    assert.deepEqual([archive.NumRelatedItems, archive.NumAttachments], [1, 0]);
  } finally {
    fs.rmSync(file, { force: true });
  }
  assert.equal(email.CreateTempMht(at('missing/a.mht')), null);

  // Browsers show the first part, and find images in the outermost enclosure alone.
  for (const [texts, types] of [
    [['plain'], 'text/html'],
    [['plain', 'file'], 'multipart/related text/html text/plain'],
    [['plain', 'html'], 'multipart/related text/html text/plain'],
    [['plain', 'html', 'image', 'file'], 'multipart/related text/html text/plain image/png'],
    [['html', 'image', 'file'], 'multipart/related text/html image/png'],
  ]) {
    const mail = new Email();
    mail.Charset = 'utf-8';
    if (texts.includes('plain')) mail.Body = 'Grüße';
    const id = texts.includes('image') ? mail.AddRelatedData('a.png', image) : '';
    if (texts.includes('html')) mail.AddHtmlAlternativeBody(`<p>Grüße<img src="cid:${id}">`);
    if (texts.includes('file')) mail.AddStringAttachment('a.txt', 'unused');
    assert.equal(mail.CreateTempMht(at('a.mht')), at('a.mht'));
    assert.equal(read('a.mht').match(/(?<=^Content-Type: )[^;\r]+/gm).join(' '), types);
    assert.equal(read('a.mht').match(/=C3=BC/g).length, texts.includes('plain') && types.includes(' ') ? 2 : 1);
  }
});
