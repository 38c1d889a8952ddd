'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { createHmac } = require('node:crypto');
const { BinData, Http, HttpRequest, HttpResponse, StringBuilder } = require('../..');
const { serve } = require('./servers');

test('a request is built, shown and sent as it is shown', async (t) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'request-test-'));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  const file = path.join(folder, 'a.txt');
  fs.writeFileSync(file, 'file content');
  const { port } = await serve(t, () => net.createServer((socket) => {  // answers with all that came
    let heard = Buffer.alloc(0);
    socket.on('error', () => {});
    socket.on('data', (data) => {
      heard = Buffer.concat([heard, data]);
      const head = heard.indexOf('\r\n\r\n') + 4, size = /Content-Length: (\d+)/.exec(heard.subarray(0, head))?.[1] ?? 0;
      if (head > 3 && heard.length >= head + +size)
        socket.end(Buffer.concat([Buffer.from(`HTTP/1.1 200 OK\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Length: ${heard.length}\r\n\r\n`), heard]));
    });
  }));
  const http = new Http(), text = new StringBuilder(), data = new BinData();
  text.Append('Zoë');
  data.AppendString('Zoë', 'utf-8');

  const requests = {
    'a new one': () => {},
    'parameters in the target': (r) => r.SetFromUrl('http://x.test/p?a=1&bare&c=+%26'),
    'a form': (r) => Object.assign(r, { HttpVerb: 'POST', ContentType: 'application/x-www-form-urlencoded' }).AddParam('a b', 'ü&'),
    'an upload': (r) => {
      Object.assign(r, { HttpVerb: 'POST', Path: '\\up\\load', ContentType: 'multipart/form-data', Boundary: 'edge' });
      r.AddParam('p', 'v');
      assert.ok(r.AddFileForUpload('f', file) && r.AddFileForUpload2('g', file, 'x/y') && r.AddBytesForUpload('b', 'b.html', Buffer.from('<b>')));
      assert.ok(r.AddBytesForUpload2('c', 'c', Buffer.from('c'), ' x/y ') && r.AddBdForUpload('d', 'd', data, 'x/y'));
      assert.ok(r.AddStringForUpload('s', 's', 'Zoë', 'utf-8') && r.AddStringForUpload2('u', 'u', 'Zoë', 'utf-8', 'x/y'));
      assert.ok(r.AddSubHeader(1, 'X-Part', '1') && !r.AddSubHeader(1001, 'a', 'b') && !/specified index/.test(r.LastErrorText));
      assert.ok(!r.AddSubHeader(8, 'a', 'b') && r.LastErrorText.includes('No HTTP request part at the specified index.'));
    },
    'files without a type': (r) => ((r.HttpVerb = 'POST'), (r.Boundary = 'edge'), r.AddParam('p', 'v'), r.AddFileForUpload('f', file)),
    'a body': (r) => {
      Object.assign(r, { HttpVerb: 'PUT', ContentType: 'text/plain', SendCharset: true });
      assert.ok(r.LoadBodyFromString('old', 'utf-8') && !r.LoadBodyFromString('中', 'iso-8859-1') && r.LoadBodyFromSb(text, 'utf-8'));
      r.AddHeader('X-One', '1');
    },
    'a part of a file': (r) => ((r.HttpVerb = 'PUT'), assert.ok(r.StreamChunkFromFile(file, '5', '7'))),
  };
  for (const [name, build] of Object.entries(requests)) {
    const request = new HttpRequest();
    build(request);
    const shown = request.GenerateRequestText();
    const response = http.SynchronousRequest('127.0.0.1', port, false, request);
    assert.ok(response, `${name}: ${http.LastErrorText}`);
    assert.equal(response.BodyStr, shown.replace('Host: DOMAIN', `Host: 127.0.0.1:${port}`), name);
    assert.ok(request.GenerateRequestFile(path.join(folder, 'shown')));
    assert.equal(fs.readFileSync(path.join(folder, 'shown'), 'utf8'), shown, name);
    if (name === 'files without a type') {
      assert.match(shown, /Content-Type: multipart\/form-data; boundary=edge[^]*\r\n\r\nv\r\n[^]*; filename="a.txt"[^]*file content/);
      request.RemoveAllParams();
      request.AddParam('a', 'b');
      assert.doesNotMatch(request.GenerateRequestText(), /multipart/);
    }
    if (name === 'an upload') {  // another reader of the same bytes
      const form = await new Response(shown.slice(shown.indexOf('\r\n\r\n') + 4), { headers: { 'Content-Type': 'multipart/form-data; boundary=edge' } }).formData();
      assert.deepEqual([...form.keys()], ['p', 'f', 'g', 'b', 'c', 'd', 's', 'u']);
      assert.deepEqual([form.get('p'), await form.get('f').text(), form.get('f').name, await form.get('s').text()], ['v', 'file content', 'a.txt', 'Zoë']);
      assert.match(shown, /^POST \/up\/load HTTP/);
    }
  }
  const form = new HttpRequest();
  form.AddParam('a', 'b');
  assert.match(http.PostUrlEncoded(`http://127.0.0.1:${port}/x?y=1`, form).BodyStr, /^POST \/x\?y=1 HTTP[^]*\r\n\r\na=b$/);
  assert.deepEqual([form.HttpVerb, form.ContentType, form.NumParams], ['GET', '', 1]);  // as it was
});

test('parameters and header fields are read and changed', () => {
  const request = new HttpRequest();
  for (const [property, values] of Object.entries({
    Path: [['a\\b', '/a\\b'], ['\\a\\b', '/a/b'], ['', '/']], HttpVerb: [['  ', 'GET'], ['put', 'put']],
    ContentType: [['text/x ; charset=y', 'text/x']], HttpVersion: [['1.0', '1.0']], Charset: [['iso-8859-1', 'iso-8859-1']],
  })) for (const [set, got] of values) assert.equal(((request[property] = set), request[property]), got);
  assert.equal(request.GetHeaderField('content-type'), 'text/x ; charset=y');
  request.AddHeader('Content-Type', '');
  assert.equal(request.GetHeaderField('Content-Type'), null);
  request.AddHeader('Authorization', 'Bearer s3cret');
  assert.doesNotMatch(request.LastErrorText, /s3cret/);
  request.AddHeader('X-Empty', '');
  request.AddHeader('Content-Length', '7');
  request.AddHeader('Host', 'there.test');
  assert.deepEqual([request.NumHeaderFields, request.GetHeaderField('X-Empty'), request.GetHeaderName(1), request.GetHeaderField('host')], [2, null, 'X-Empty', 'there.test']);
  assert.ok(request.RemoveHeader('authorization') && request.NumHeaderFields === 1 && request.GetHeaderValue(7) === null);

  request.EntireHeader = 'Host: here.test\r\nContent-Type: a/b; c=d\r\nX-Two: 2\r\n\r\n';
  assert.deepEqual([request.ContentType, request.NumHeaderFields, request.EntireHeader], ['a/b', 1, 'Content-Type: a/b; c=d\r\nX-Two: 2\r\n']);
  assert.match(request.GenerateRequestText(), /\r\nHost: here\.test\r\nContent-Type: a\/b; c=d\r\nContent-Length: 0\r\nX-Two: 2\r\n\r\n$/);
  request.SetFromUrl('http://x.test/p?a=1&bare&c=+%26');
  assert.deepEqual([request.Path, request.NumParams, request.GetParam('A'), request.GetParamValue(2), request.GetUrlEncodedParams()], ['/p', 3, '1', ' &', 'a=1&bare&c=%20%26']);
  request.AddParam('b are', '2');
  request.RemoveParam('bare');
  assert.deepEqual([request.NumParams, request.GetParamName(2), request.GetParamValue(2), request.GetParam('none')], [3, 'bare', '2', null]);
  request.RemoveAllParams();
  assert.equal(request.NumParams, 0);
  assert.equal(request.StreamChunkFromFile('x', '0', String(2 ** 32)), false);
  assert.match(request.LastErrorText, /Max number of bytes is 4GB\./);
  for (const part of [['x', '5'], ['5', 'all'], ['-1', '5']]) assert.equal(request.StreamChunkFromFile('x', ...part), false);

  for (const [name, value] of Object.entries({ b: 'ü', a: '', B: '~ +' })) request.AddParam(name, value);
  request.HttpVerb = 'POST';
  for (let i = 0; i < 2; ++i) assert.ok(request.AddMwsSignature('mws.test', 'secret'));
  assert.equal(request.NumParams, 5);
  const time = encodeURIComponent(request.GetParam('Timestamp'));
  const signed = `POST\nmws.test\n/p\nB=~%20%2B&Timestamp=${time}&a=&b=%C3%BC`;
  assert.equal(request.GetParam('Signature'), createHmac('sha256', 'secret').update(signed).digest('base64'));
});

test('a response gives its parts in many forms', async (t) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'response-test-'));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  const { port } = await serve(t, () => http.createServer((request, response) => {
    if (request.url.endsWith('/wide')) {
      response.writeHead(200, { 'Content-Type': 'text/plain; charset=utf-16' });
      return response.end(Buffer.from('ਊ\nb\r\nc', 'utf16le'));  // the first character is the bytes of two LF
    }
    if (request.url.endsWith('/marked')) return response.end('\uFEFF<?xml version="1.0"?><a>é</a>');
    response.writeHead(200, 'Very well', [['Content-Type', 'text/html; charset="iso-8859-1"'], ['Date', 'Thu, 02 Sep 2021 13:15:00 +0200'], ['X-Empty', ''],
      ['Set-Cookie', 'a=1; path=/p; expires=Thu, 02 Sep 2100 13:15:00 GMT'], ['Set-Cookie', 'b=; domain=.sub.example.co.uk']]);
    response.end(Buffer.from('Zo\xeb\0\na\r\nb', 'latin1'));
  }));
  const http = new Http();
  Object.assign(http, { ProxyDomain: '127.0.0.1', ProxyPort: port });
  const response = http.QuickGetObj('http://www.example.co.uk/');
  assert.deepEqual([response.StatusCode, response.StatusText, response.StatusLine, response.Domain], [200, 'Very well', 'HTTP/1.1 200 Very well', 'www.example.co.uk']);
  assert.deepEqual([response.BodyStr, response.Body.length, response.Charset, response.BodyQP], ['Zoë \na\r\nb', 9, 'iso-8859-1', 'Zo=EB=00=0Aa\r\nb']);
  assert.equal(Date.parse(response.DateStr), 1630581300000);
  assert.deepEqual(['X-EMPTY', 'none'].map((name) => response.GetHeaderField(name)), ['', null]);
  assert.deepEqual([response.GetHeaderFieldAttr('content-type', 'charset'), response.GetHeaderName(0), response.GetHeaderValue(99)], ['iso-8859-1', 'Content-Type', null]);
  assert.ok(response.Header.endsWith('\r\n') && response.FullMime === `${response.Header}\r\n${response.BodyStr}`);

  const cookie = (i) => ['Name', 'Value', 'Domain', 'Path', 'ExpiresStr'].map((part) => response[`GetCookie${part}`](i));
  assert.equal(response.NumCookies, 2);
  assert.deepEqual(cookie(0), ['a', '1', '.example.co.uk', '/p', 'Thu, 02 Sep 2100 13:15:00 GMT']);
  assert.deepEqual(cookie(1), ['b', null, '.sub.example.co.uk', '', '']);
  assert.deepEqual(cookie(2), [null, null, null, null, null]);

  const data = new BinData(), text = new StringBuilder(), file = path.join(folder, 'body');
  text.Append('> ');
  assert.ok(response.GetBodyBd(data) && response.GetBodySb(text) && data.NumBytes === 9 && text.GetAsString().startsWith('> Zoë'));
  assert.ok(response.SaveBodyBinary(file));
  assert.deepEqual(fs.readFileSync(file), response.Body);
  const saved = (from, crlf, encoding) => (assert.ok(from.SaveBodyText(crlf, file)), fs.readFileSync(file, encoding));
  assert.equal(saved(response, true, 'latin1'), 'Zo\xeb\0\r\na\r\nb');
  assert.equal(saved(response, false, 'latin1'), 'Zo\xeb\0\na\nb');
  const wide = http.QuickGetObj('http://www.example.co.uk/wide');
  assert.equal(saved(wide, true, 'utf16le'), 'ਊ\r\nb\r\nc');

  assert.equal(http.QuickGetObj('http://www.example.co.uk/marked').BodyStr, '<?xml version="1.0"?><a>é</a>');

  const found = (name) => response.UrlEncParamValue('a=1+2&bare&c=%3D=&a=3', name);
  assert.deepEqual(['a', 'bare', 'c', 'A'].map(found), ['1 2', '', '==', null]);
  const empty = new HttpResponse();
  assert.deepEqual([empty.StatusCode, empty.Charset, empty.BodyStr, empty.NumCookies], [0, 'us-ascii', '', 0]);
  const task = http.QuickGetObjAsync('http://www.example.co.uk/');
  await new Promise((done) => task.Run(done));
  assert.ok(empty.LoadTaskResult(task) && empty.StatusText === 'Very well');
});
