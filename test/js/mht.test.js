'use strict';
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const test = require('node:test');
const { pathToFileURL } = require('node:url');
const { Mht } = require('../..');
const { serve } = require('./servers.js');

const image = Buffer.from('89504e470d0a1a0a0000000d49484452ff00', 'hex');

// A site whose answers are [status, headers, content]; content in base64 is bytes.
const site = (pages) => http.createServer((request, response) => {
  tell([request.url, request.headers.authorization ?? '', request.headers['user-agent'], request.headers['x-own'] ?? '']);
  const [status, headers, content] = pages[request.url] ?? [404, {}, ''];
  response.writeHead(status, headers).end(Buffer.from(content, headers['Content-Type'] ? 'latin1' : 'base64'));
});
const html = (text, charset = '') => [200, { 'Content-Type': `text/html${charset}` }, text];
const png = [200, {}, image.toString('base64')];

// The parts as another program reads them.
const parts = (mime) => JSON.parse(execFileSync('python3', ['-c', `
import email, email.policy, json, sys, base64
mail = email.message_from_bytes(sys.stdin.buffer.read(), policy=email.policy.default)
print(json.dumps([{'type': p.get_content_type(), 'at': p['Content-Location'], 'id': p['Content-ID'], 'name': p.get_filename(),
  'charset': p.get_content_charset(), 'bytes': base64.b64encode(p.get_payload(decode=True)).decode()} for p in mail.walk() if not p.is_multipart()]))`],
  { input: mime, encoding: 'utf8', env: { ...process.env, LD_PRELOAD: '' } })).map((part) => ({ ...part, bytes: Buffer.from(part.bytes, 'base64') }));

const folderFor = (t) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'quarvel-'));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  return folder;
};

test('a page of the web becomes an archive, and files again', async (t) => {
  const folder = folderFor(t);
  const { port, told, said } = await serve(t, site, {
    '/': [302, { Location: '/d/page?x=1' }, ''],
    '/d/page?x=1': html('<html><head><title>T\xFC</title><link rel="stylesheet" href="s.css"></head><body><img src="a.png"><img src="/gone"></body></html>',
      '; charset=iso-8859-1'),
    '/d/s.css': [200, { 'Content-Type': 'text/css' }, 'body{background: url(b)}'],
    '/d/a.png': png,
    '/d/b': png,
  });
  const mht = new Mht(), home = `http://127.0.0.1:${port}`;
  mht.AddCustomHeader('X-Own', 'yes');
  mht.AddCustomHeader('authorization', 'never');
  const archive = mht.GetMHT(` ${home}/#top`);
  assert.ok(archive, mht.LastErrorText);
  assert.doesNotMatch(archive, /^(Date|X-Unsent):/m);
  const [page, ...others] = parts(archive);
  assert.deepStrictEqual([page.type, page.charset, page.at], ['text/html', 'iso-8859-1', `${home}/d/page?x=1`]);
  assert.match(page.bytes.toString('latin1'), /<title>T\xFC<\/title><META [^>]*iso-8859-1">/);
  assert.deepStrictEqual(others.map((part) => [part.at, part.type, part.name]),
    [[`${home}/d/b`, 'image/png', 'b.png'], [`${home}/d/a.png`, 'image/png', 'a.png']]);
  for (const part of others) assert.deepStrictEqual(part.bytes, image);
  for (const [, login, agent, own] of await said(6)) assert.deepStrictEqual([login, own, /^Mozilla/.test(agent)], ['', 'yes', true]);
  assert.match(mht.LastErrorText, /Failed to download or include external content\./);

  assert.ok(mht.UnpackMHT(archive, folder, 'page.html', ''), mht.LastErrorText);
  assert.match(fs.readFileSync(path.join(folder, 'page.html'), 'latin1'), /<img src="html_parts\/a\.png">/);
  assert.deepStrictEqual(fs.readFileSync(path.join(folder, 'html_parts/a.png')), image);

  assert.strictEqual(mht.GetMHT(`${home}/gone`), null);
  const count = told().length;
  for (const save of ['GetAndSaveMHT', 'GetAndSaveEML']) assert.ok(!mht[save](home, path.join(folder, 'a?b')));
  assert.match(mht.LastErrorText, /Windows does not allow filenames containing a question mark\./);
  assert.strictEqual(told().length, count);
});

test('a login is for the page\'s host alone', async (t) => {
  const challenge = { 'WWW-Authenticate': 'Digest realm="x", nonce="1", qop="auth"', 'Content-Type': 'text/plain' }, asks = [401, challenge, ''];
  const other = await serve(t, site, { '/a.png': asks, '/b.png': asks });
  const { port, said } = await serve(t, (data) => http.createServer((request, response) => {
    tell(request.headers.authorization ?? '');
    if (!request.headers.authorization) return response.writeHead(401, data.challenge).end();
    response.writeHead(200, { 'Content-Type': 'text/html' }).end(`<img src="http://localhost:${data.port}/a.png"><img src="http://u:p@localhost:${data.port}/b.png"><img src="own.png"><a href="http://u:p@host/next#a">`);
  }), { port: other.port, challenge });
  const mht = Object.assign(new Mht(), { WebSiteLogin: 'ann', WebSitePassword: 'secret' });
  const archive = mht.GetMHT(`http://127.0.0.1:${port}/`);
  assert.ok(archive, mht.LastErrorText);
  assert.match((await said(2))[1], /username="ann"/);
  for (const [url, login] of await other.said(3)) assert.match(login, url === '/b.png' ? /^$|username="u"/ : /^$/);
  assert.doesNotMatch(archive + mht.LastErrorText, /u:p@|secret/);
  for (const login of ['bob:pw', 'bob']) {
    const own = mht.GetMHT(`http://${login}@127.0.0.1:${port}/`);
    assert.match(parts(own)[0].bytes.toString(), /<a href="http:\/\/host\/next#a">/);
    assert.deepStrictEqual([parts(own).map((part) => part.at), own.includes('bob')], [[`http://127.0.0.1:${port}/`, `http://127.0.0.1:${port}/own.png`], false]);
  }
  // What would send a login in the clear is none of this class's properties.
  const basic = await serve(t, site, { '/': [401, { 'WWW-Authenticate': 'Basic realm="x"' }, ''] });
  assert.strictEqual(mht.GetMHT(`http://127.0.0.1:${basic.port}/`), null);
  assert.match(mht.LastErrorText, /The login goes out over https alone\./);
});

test('local pages and given HTML become archives and mails', async (t) => {
  const folder = folderFor(t), file = path.join(folder, 'p.html'), zip = path.join(folder, 'a.zip');
  fs.writeFileSync(path.join(folder, 'a.png'), image);
  fs.writeFileSync(file, '<script>1</script><noscript>2</noscript><img src="a.png">');
  const mht = new Mht(), paths = [file, `file://${file}`, `FILE://${file}`];
  for (const each of paths) {
    const [page, picture] = parts(mht.GetMHT(each) ?? assert.fail(mht.LastErrorText));
    assert.deepStrictEqual([page.at, picture.at], ['thismessage:/p.html', 'thismessage:/a.png']);
  }
  mht.UseCids = true;
  const mail = mht.GetEML(file), [page, picture] = parts(mail);
  assert.match(mail, /^X-Unsent: 1\r\nDate: /m);
  assert.match(page.bytes.toString(), new RegExp(`>2<img src="cid:${picture.id.slice(1, -1)}">$`));
  // What was made for the mail is over.
  assert.match(mht.GetMHT(file), /<script>/);
  assert.doesNotMatch(mht.GetMHT(file), /X-Unsent/);

  for (const method of ['GetAndZipMHT', 'GetAndZipEML']) assert.ok(mht[method](file, `${method}.txt`, zip), mht.LastErrorText);
  assert.strictEqual(execFileSync('unzip', ['-Z1', zip], { encoding: 'utf8', env: { ...process.env, LD_PRELOAD: '' } }), 'GetAndZipMHT.txt\nGetAndZipEML.txt\n');
  const other = path.join(folder, 'notes');
  fs.writeFileSync(other, 'mine');
  assert.ok(!mht.GetAndZipMHT(file, 'x', other));
  assert.match(mht.LastErrorText, /Failed to open or create Zip file/);
  assert.strictEqual(fs.readFileSync(other, 'utf8'), 'mine');

  mht.UseCids = false;
  const odd = path.join(folder, 'C++');
  fs.mkdirSync(odd);
  fs.writeFileSync(path.join(odd, 'a+b c.png'), image);
  const oddPage = path.join(odd, 'p q.html');
  fs.writeFileSync(oddPage, '<img src="a+b%20c.png">');
  for (const each of [oddPage, pathToFileURL(oddPage).href]) assert.strictEqual(parts(mht.GetMHT(each))[1]?.name, 'a+b c.png');

  const inner = path.join(folder, 'inner');
  fs.mkdirSync(inner);
  fs.writeFileSync(path.join(inner, 'p.html'), '<img src="../a.png">');
  assert.ok(mht.UnpackMHT(mht.GetMHT(path.join(inner, 'p.html')), inner, 'q.html', 'parts'), mht.LastErrorText);
  assert.match(fs.readFileSync(path.join(inner, 'q.html'), 'utf8'), /<img src="parts\/a\.png">/);

  mht.BaseUrl = folder;
  assert.ok(mht.HtmlToMHTFile('<img src=a.png>ü', path.join(folder, 'b.mht')), mht.LastErrorText);
  assert.deepStrictEqual(parts(fs.readFileSync(path.join(folder, 'b.mht'))).map((part) => part.at), ['thismessage:/', 'thismessage:/a.png']);
  const direct = path.join(folder, 'out');
  mht.UnpackDirect = true;
  assert.ok(mht.UnpackMHT(path.join(folder, 'b.mht'), direct, 'b.html', ''), mht.LastErrorText);
  assert.deepStrictEqual([fs.readFileSync(path.join(direct, 'a.png')), /src=a.png>ü/.test(fs.readFileSync(path.join(direct, 'b.html'), 'utf8'))], [image, true]);
  assert.ok(!mht.UnpackMHTString('', direct, 'b.html', ''));
  assert.match(mht.LastErrorText, /MHT String is empty/);

  // A string has no charset any more, whatever it says.
  mht.UnpackDirect = false;
  const text = (charset) => `Content-Type: text/html; charset=${charset}\r\nContent-Transfer-Encoding: 8bit\r\n\r\n<meta charset=${charset}>é€`;
  for (const [charset, bytes] of [['windows-1252', [0xE9, 0x80]], ['utf-8', [...Buffer.from('é€')]]]) {
    assert.ok(mht.UnpackMHTString(text(charset), direct, 'c.html', ''), mht.LastErrorText);
    assert.deepStrictEqual([...fs.readFileSync(path.join(direct, 'c.html'))].slice(-bytes.length), bytes);
  }

  const task = mht.HtmlToEMLAsync('<p>é');
  await new Promise((done) => task.Run(done));
  assert.match(parts(task.GetResultString())[0].bytes.toString(), /<p>é/);
});

test('the settings of captures', () => {
  const mht = new Mht();
  const defaults = {
    BaseUrl: '', ConnectTimeout: 30, DebugHtmlAfter: '', DebugHtmlBefore: '', DebugTagCleaning: false, EmbedImages: true, EmbedLocalOnly: false,
    FetchFromCache: false, IgnoreMustRevalidate: false, IgnoreNoCache: false, NoScripts: false, NtlmAuth: false, NumCacheLevels: 0, NumCacheRoots: 0,
    PreferMHTScripts: true, Proxy: '', ReadTimeout: 60, UnpackDirect: false, UnpackUseRelPaths: true, UpdateCache: false, UseCids: false,
    UseFilename: true, UseInline: true, WebSiteLogin: '', WebSiteLoginDomain: '', WebSitePassword: '',
  };
  for (const [name, value] of Object.entries(defaults)) assert.strictEqual(mht[name], value, name);
  mht.BaseUrl = ' http://a.b/c?d#e ';
  assert.strictEqual(mht.BaseUrl, 'http://a.b/c');
  Object.assign(mht, { NtlmAuth: true, EmbedImages: false, NoScripts: true, UseCids: true });
  mht.RestoreDefaults();
  assert.deepStrictEqual([mht.NtlmAuth, mht.EmbedImages, mht.NoScripts, mht.UseCids], [true, true, false, true]);
});
