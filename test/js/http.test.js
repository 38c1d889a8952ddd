'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { gunzipSync, gzipSync } = require('node:zlib');
const { createHash, verify } = require('node:crypto');
const { execFile } = require('node:child_process');
const { promisify } = require('node:util');
const { BinData, Http, HttpRequest, JsonObject, PrivateKey, Rest, Rss, Socket, StringBuilder } = require('../..');
const { certificate, serve, startServer } = require('./servers');

const folder = (t) => {
  const made = fs.mkdtempSync(path.join(os.tmpdir(), 'http-test-'));
  t.after(() => fs.rmSync(made, { recursive: true }));
  return made;
};

// Answers with what it was asked, as JSON.
const echo = () => http.createServer((request, response) => {
  const parts = [];
  request.on('data', (part) => parts.push(part));
  request.on('end', () => {
    const body = Buffer.concat(parts).toString('base64');
    response.writeHead(request.url.includes('fail') ? 500 : 200, { 'Content-Type': 'application/json' });
    response.end(JSON.stringify({ verb: request.method, url: request.url, headers: request.headers, body }));
  });
});
const read = (text) => {
  const heard = JSON.parse(text);
  return { ...heard, body: Buffer.from(heard.body, 'base64') };
};

test('each method sends what it says, and gives the answer in its form', async (t) => {
  const { port } = await serve(t, echo);
  const url = `http://127.0.0.1:${port}`;
  const http = new Http();
  const bytes = Buffer.from([0, 1, 2, 250]);
  const data = new BinData();
  data.AppendBinary(bytes);
  const text = new StringBuilder();
  text.Append('Zoë');
  const json = new JsonObject();
  json.AppendString('a', 'ë');
  const file = path.join(folder(t), 'body');
  fs.writeFileSync(file, bytes);
  const latin = Buffer.from('Zoë', 'latin1');
  const xml = "<?xml version='1.0' encoding='iso-8859-1'?><a>Zoë</a>";

  const calls = {
    QuickGetStr: [['/a'], 'GET', ''],
    QuickDeleteStr: [[' /a '], 'DELETE', ''],
    QuickPutStr: [['/a'], 'PUT', ''],
    QuickGet: [['/a'], 'GET', ''],
    QuickGetObj: [['/a'], 'GET', ''],
    QuickRequest: [['OPTIONS', '/a'], 'OPTIONS', ''],
    PText: [['PATCH', '/a', 'Zoë', 'iso-8859-1', 'text/plain', false, false], 'PATCH', latin, 'text/plain'],
    PTextSb: [['POST', '/a', text, 'utf-8', 'text/plain', false, false], 'POST', 'Zoë', 'text/plain'],
    PBinary: [['PUT', '/a', bytes, 'x/y', false, false], 'PUT', bytes, 'x/y'],
    PBinaryBd: [['POST', '/a', data, 'x/y', false, false], 'POST', bytes, 'x/y'],
    PFile: [['PUT', '/a', file, 'x/y', false, false], 'PUT', bytes, 'x/y'],
    PostBinary: [['/a', bytes, 'x/y', false, false], 'POST', bytes, 'x/y'],
    PutBinary: [['/a', bytes, 'x/y', false, false], 'PUT', bytes, 'x/y'],
    PutText: [['/a', 'Zoë', 'iso-8859-1', 'text/plain', false, false], 'PUT', latin, 'text/plain'],
    PostJson: [['/a', '{"a":"ë"}'], 'POST', '{"a":"ë"}', 'application/json'],
    PostJson2: [['/a', 'application/x', '{}'], 'POST', '{}', 'application/x'],
    PostJson3: [['/a', 'application/x', json], 'POST', '{"a":"ë"}', 'application/x'],
    PostXml: [['/a', xml, 'iso-8859-1'], 'POST', Buffer.from(xml, 'latin1'), 'application/xml'],
    XmlRpc: [['/a', xml], 'POST', Buffer.from(xml, 'latin1'), 'text/xml'],
    XmlRpcPut: [['/a', '<a>Zoë</a>'], 'PUT', '<a>Zoë</a>', 'text/xml'],
  };
  for (const [name, [args, verb, body, type]] of Object.entries(calls)) {
    const at = args.findIndex((arg) => typeof arg === 'string' && arg.trim() === '/a');
    const filled = args.with ? args.with(at, url + args[at].trim()) : args.map((arg, i) => (i === at ? url + arg.trim() : arg));
    for (const inTask of [false, true]) {
      let result;
      if (inTask) {
        const task = http[`${name}Async`](...filled);
        await new Promise((done) => task.Run(done));
        assert.ok(task.TaskSuccess, `${name}: ${task.ResultErrorText}`);
        continue;
      }
      result = http[name](...filled);
      assert.ok(result && http.LastMethodSuccess, `${name}: ${http.LastErrorText}`);
      const heard = read(result.BodyStr ?? result.toString());
      assert.deepEqual([heard.verb, heard.url, heard.headers['content-type']], [verb, '/a', type], name);
      assert.deepEqual(heard.body, Buffer.from(body), name);
      assert.equal(heard.headers.host, `127.0.0.1:${port}`, name);
      if (result.Domain) assert.equal(result.Domain, '127.0.0.1');
    }
  }

  // What else goes along with a body
  const md5 = createHash('md5').update(bytes).digest('base64');
  let heard = read(http.PostBinary(url, bytes, 'x/y', true, true));
  assert.deepEqual([heard.headers['content-md5'], heard.headers['content-encoding']], [md5, 'gzip']);
  assert.deepEqual(gunzipSync(heard.body), bytes);
  assert.equal(http.PFile('PUT', url, `${file}-none`, 'x/y', false, false), null);
  assert.match(http.LastErrorText, /Local file does not exist\./);

  // Characters that a charset lacks are left out, but nothing must not take the place of something.
  assert.equal(http.PText('PUT', url, '中', 'iso-8859-1', 'text/plain', false, false), null);
  assert.match(http.LastErrorText, /Failed to convert text body to the given charset/);
  assert.equal(http.PutText(url, '中', 'iso-8859-1', 'text/plain', false, false), null);
  assert.equal(http.PostXml(url, '中', 'iso-8859-1'), null);
  assert.ok(http.PText('PUT', url, '', 'iso-8859-1', 'text/plain', false, false));

  // JSON's own header fields
  heard = read(http.PostJson(url, '{}').BodyStr);
  assert.deepEqual([heard.headers.accept, heard.headers['content-encoding']], ['*/*', 'identity']);
  http.RemoveRequestHeader('accept');
  http.RemoveRequestHeader('CONTENT-ENCODING');
  heard = read(http.PostJson(url, '{}').BodyStr);
  assert.deepEqual([heard.headers.accept, heard.headers['content-encoding']], ['application/json', undefined]);

  http.SetRequestHeader('User-Agent', 'me');
  http.SetRequestHeader('X-One', '1');
  const head = http.GetHead(`${url}/h`);
  assert.equal(head.StatusCode, 200);
  assert.match(http.LastHeader, /^HEAD \/h HTTP\/1\.1\r\n[^]*X-One: 1/);
  assert.doesNotMatch(http.LastHeader, /User-Agent|Accept:/);
  assert.match(http.RenderGet(`${url}/r`), /^GET \/r HTTP\/1\.1\r\n[^]*User-Agent: me\r\n[^]*\r\n\r\n$/);
});

test('what a request leaves behind', async (t) => {
  const { port } = await serve(t, () => http.createServer((request, response) => {
    const [, status, size, type] = request.url.split('/');
    if (status === 'robot') {
      const isBrowser = request.headers['user-agent']?.includes('Firefox');
      response.writeHead(isBrowser ? 200 : 400, { Server: 'openresty/1.0' });
      return response.end(isBrowser ? 'welcome' : 'no robots');
    }
    response.writeHead(+status, { 'Content-Type': decodeURIComponent(type), 'Last-Modified': 'Tue, 15 Nov 1994 08:12:31 GMT' });
    response.end('x'.repeat(size));
  }));
  const url = `http://127.0.0.1:${port}`, html = 'text%2Fhtml', png = 'image%2Fpng';
  const http = new Http(), data = new BinData();
  const last = () => [http.LastStatus, http.LastResponseBody.length];

  assert.equal(http.QuickGetStr(`${url}/404/9/${html}`), null);
  assert.ok(!http.LastMethodSuccess && http.LastErrorText.includes('Returning failed status because of HTTP response code.'));
  assert.deepEqual([...last(), http.LastStatusText, http.LastContentType, http.LastModDate], [404, 9, 'Not Found', 'text/html', '1994-11-15']);
  assert.equal(http.QuickGetObj(`${url}/404/9/${html}`).StatusCode, 404);
  assert.ok(http.LastMethodSuccess);
  const table = [  // how, status, size, type, success, LastResponseBody
    [() => http.QuickGetStr, 200, 65536, html, true, 65536],
    [() => http.QuickGetStr, 200, 65537, html, true, 0],
    [() => http.QuickGet, 200, 7, html, true, 7],
    [() => http.QuickGet, 200, 7, png, true, 0],
    [() => http.QuickGet, 500, 7, png, false, 7],
  ];
  for (const [how, status, size, type, success, kept] of table) {
    how().call(http, `${url}/${status}/${size}/${type}`);
    assert.deepEqual([http.LastMethodSuccess, ...last()], [success, status, kept], `${status}/${size}/${type}`);
  }
  http.KeepResponseBody = true;
  http.QuickGetStr(`${url}/200/70000/${html}`);
  assert.deepEqual(last(), [200, 70000]);

  assert.equal(http.QuickGetBd(`${url}/500/7/${png}`, data), false);
  assert.equal(data.NumBytes, 7);
  assert.equal(http.DownloadBd(`${url}/500/7/${png}`, data), false);
  assert.equal(data.NumBytes, 0);  // nothing for ResumeDownloadBd to go on with
  const refused = http.PBinary('POST', `${url}/500/7/${html}`, Buffer.from('a'), 'x/y', false, false);
  assert.ok(refused.StatusCode === 500 && http.LastMethodSuccess && /Failed\.\s/.test(http.LastErrorText));
  assert.equal(http.PostBinary(`${url}/500/7/${html}`, Buffer.from('a'), 'x/y', false, false), null);
  assert.deepEqual([http.LastMethodSuccess, ...last()], [false, 500, 7]);

  const text = new StringBuilder();
  text.Append('before ');
  assert.ok(http.DownloadSb(`${url}/200/3/${html}`, 'utf-8', text));
  assert.equal(text.GetAsString(), 'before xxx');
  assert.equal(http.DownloadHash(`${url}/200/3/${html}`, 'SHA-256', 'hex').toLowerCase(), createHash('sha256').update('xxx').digest('hex'));
  http.RequiredContentType = ' text/html; charset=x';
  assert.equal(http.RequiredContentType, 'text/html');
  assert.equal(http.PostJson(`${url}/200/7/${png}`, '{}'), null);
  assert.match(http.LastErrorText, /Content-Type does not match the required content type/);
  http.RequiredContentType = '';

  // A server that turns robots away sees a browser from then on.
  assert.equal(http.QuickGetStr(`${url}/robot`), 'welcome');
  assert.ok(http.MimicFireFox);

  http.SetUrlVar('size', '3');
  http.SetUrlVar('type', 'text/ü');
  http.QuickGetStr(`${url}/200/{$s.size}/{$type}{$none}?{x}{$open`);
  assert.equal(http.LastHeader.split(' ')[1], '/200/3/text%2F%C3%BC?%7Bx%7D%7B$open');
  http.SetUrlVar('list', 'a, b');
  http.QuickGetStr(`${url}/200/3/{$list}`);
  assert.equal(http.LastHeader.split(' ')[1], '/200/3/a,%20b');
  // A session's number stands in the path. Only an address that is "about:blank" is none.
  for (const target of ['/200/3/x;jsessionid=A1', '/200/3/x;jsessionid=A1?next=about:blank']) {
    assert.equal(http.QuickGetStr(url + target), 'xxx');
    assert.equal(http.LastHeader.split(' ')[1], target);
  }
  http.Login = 'HOME\\zoe';
  http.QuickGetStr(`${url}/200/1/${html}`);
  assert.match(http.LastErrorText, /Set http\.LoginDomain = "HOME"\s+Set http\.Login = "zoe"/);
});

test('an answer that breaks off or never ends is none', async (t) => {
  const answers = {
    short: 'Content-Length: 100\r\n\r\nten bytes.', chunks: 'Transfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n',
    lies: 'Content-Length: 99999999999999\r\n\r\n', endless: '\r\n',
  };
  const { port } = await serve(t, (answers) => net.createServer((socket) => {
    socket.on('error', () => {});
    socket.once('data', (data) => {
      const name = /\/(\w+)/.exec(data)[1];
      socket.write(`HTTP/1.1 200 OK\r\nContent-Type: text/plain\r\n${answers[name]}`);
      if (name !== 'endless') return socket.end();
      const more = () => { while (socket.writable && socket.write('x'.repeat(65536))); };
      socket.on('drain', more);
      more();
    });
  }), answers);
  const http = new Http(), file = path.join(folder(t), 'file');
  http.MaxResponseSize = 1 << 20;
  for (const name of Object.keys(answers)) {
    const url = `http://127.0.0.1:${port}/${name}`;
    const request = new HttpRequest();
    request.Path = `/${name}`;
    const results = {
      QuickGetStr: http.QuickGetStr(url), QuickGetObj: http.QuickGetObj(url), PostJson: http.PostJson(url, '{}'),
      PText: http.PText('POST', url, 'a', 'utf-8', 'text/plain', false, false),
      SynchronousRequest: http.SynchronousRequest('127.0.0.1', port, false, request), Download: http.Download(url, file) || null,
    };
    for (const [method, result] of Object.entries(results)) assert.equal(result, null, `${method} ${name}`);
    assert.equal(http.LastStatus, 200);
    assert.match(http.LastResponseHeader, /Content-Type: text\/plain/);
  }
});

test('over TLS, too, an answer belongs to its request, and ends where the server ends it', async (t) => {
  const { port, said } = await serve(t, ({ cert, key }) => {
    const page = (text) => `HTTP/1.1 200 OK\r\nContent-Length: ${text.length}\r\n\r\n${text}`;
    let count = 0;
    // What is sent later is told only when the relay below has passed it on.
    const inner = tls.createServer({ cert, key, allowHalfOpen: true }, (socket) => socket.on('error', () => {}).on('data', (request) => {
      const [, what] = /\/(\w*)/.exec(request), later = (then) => setTimeout(() => then(() => setTimeout(setImmediate, 30, tell, what)), 20);
      if (what === 'bye') return socket.write(`HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 3\r\n\r\n${what}`);  // and stays
      if (what === 'cut' || what === 'stop') return socket.write(`HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n${'x'.repeat(200000)}`);
      socket.write(page(`${what} ${++count}`));
      if (what === 'twice') later((done) => socket.write(page('unasked'), done));
      if (what === 'close') later((done) => socket.end(done));
    })).listen(0, '127.0.0.1');
    // On the way a long answer is lost from its tenth record on, or from the middle of that one.
    let cuts = 0;
    return net.createServer({ allowHalfOpen: true }, (client) => {
      const server = net.connect(inner.address().port, '127.0.0.1').on('error', () => {});
      let bytes = Buffer.alloc(0), long = 0;
      client.on('error', () => {}).pipe(server);
      server.on('end', () => client.end()).on('data', (data) => {
        for (bytes = Buffer.concat([bytes, data]); bytes.length >= 5;) {
          const size = 5 + bytes.readUInt16BE(3);
          if (bytes.length < size) break;
          if (size > 4000 && ++long === 10) return client.end(cuts++ % 2 ? '' : bytes.subarray(0, size / 2)), server.destroy();
          client.write(bytes.subarray(0, size));
          bytes = bytes.subarray(size);
        }
      });
    });
  }, { cert: fs.readFileSync(certificate('server.pem'), 'latin1'), key: fs.readFileSync(certificate('server.key'), 'latin1') });

  const http = new Http(), rest = new Rest(), socket = new Socket(), file = path.join(folder(t), 'file');
  http.RequireSslCertVerify = socket.RequireSslCertVerify = false;
  assert.ok(socket.Connect('127.0.0.1', port, true, 5000) && rest.UseConnection(socket, true), rest.LastErrorText);
  const ways = [(what) => http.QuickGetStr(`https://127.0.0.1:${port}/${what}`), (what) => rest.FullRequestNoBody('GET', `/${what}`)];
  let count = 0, told = 0;
  for (const get of ways) {
    for (const what of ['one', 'twice', 'close', 'two']) {
      assert.equal(get(what), `${what} ${++count}`, http.LastErrorText + rest.LastErrorText);
      if (what === 'twice' || what === 'close') await said(++told);
    }
    assert.equal(get('cut'), null);
    assert.ok(get('stop').length > 1e5);
    const start = Date.now();
    assert.equal(get('bye'), 'bye');
    assert.ok(Date.now() - start < 5000);
  }
  assert.equal(http.Download(`https://127.0.0.1:${port}/cut`, file), false);
});

test('downloads go on where they broke off', async (t) => {
  const dir = folder(t), part = Buffer.from(Array.from({ length: 50000 }, (_, i) => i * i % 251));
  fs.mkdirSync(path.join(dir, 'site'));
  fs.writeFileSync(path.join(dir, 'site/file.txt'), part);
  const { port } = await startServer(t, 'nginx', (port) => {
    fs.writeFileSync(path.join(dir, 'conf'), `daemon off; pid ${dir}/pid; error_log stderr; user root; events {}
      http { access_log off; default_type text/plain; gzip on; gzip_types text/plain; gzip_min_length 1;
        client_body_temp_path ${dir}/b; proxy_temp_path ${dir}/p; fastcgi_temp_path ${dir}/f; uwsgi_temp_path ${dir}/u; scgi_temp_path ${dir}/s;
        server { listen 127.0.0.1:${port}; root ${dir}/site;
          location /old { return 302 /file.txt; } location /always { max_ranges 0; alias ${dir}/site/file.txt; } } }`);
    return ['-p', dir, '-c', path.join(dir, 'conf')];
  });
  const http = new Http(), url = `http://127.0.0.1:${port}`, file = path.join(dir, 'got'), data = new BinData();
  const has = (bytes) => (data.Clear(), bytes && data.AppendBinary(bytes), data);
  const expectWhole = (success) => {
    assert.ok(success, http.LastErrorText);
    assert.deepEqual(data.GetBinary(), part);
  };
  expectWhole(http.ResumeDownloadBd(`${url}/file.txt`, has(null)));
  expectWhole(http.ResumeDownloadBd(`${url}/old`, has(part.subarray(0, 1000))));
  assert.match(http.LastErrorText, /resumePoint: 1000/);
  assert.deepEqual([http.LastStatus, http.WasRedirected, http.FinalRedirectUrl], [206, true, `${url}/file.txt`]);
  expectWhole(http.ResumeDownloadBd(`${url}/file.txt`, data));                            // nothing is left: 416
  expectWhole(http.ResumeDownloadBd(`${url}/always`, has(Buffer.from('something else'))));  // the server sends all: 200
  assert.equal(http.ResumeDownloadBd(`${url}/none`, has(part.subarray(0, 9))), false);
  assert.equal(data.NumBytes, 9);
  expectWhole(http.DownloadBd(`${url}/file.txt`, data));  // no offset is left for it

  fs.writeFileSync(file, part.subarray(0, 1000));
  assert.ok(http.ResumeDownload(`${url}/file.txt`, file) && http.ResumeDownload(`${url}/file.txt`, file), http.LastErrorText);
  assert.deepEqual(fs.readFileSync(file), part);
  assert.ok(http.Download(`${url}/file.txt`, file) && http.DownloadAppend(`${url}/file.txt`, file));
  assert.deepEqual(fs.readFileSync(file), Buffer.concat([part, part]));
  assert.equal(http.Download(`${url}/none`, file), false);
  assert.equal(fs.statSync(file).size, 100000);

  http.StreamResponseBodyPath = file;
  assert.equal(http.PostUrlEncoded(`${url}/none`, new HttpRequest()).StatusCode, 404);
  const request = new HttpRequest();
  request.SetFromUrl(`${url}/file.txt`);
  assert.equal(http.SynchronousRequest('127.0.0.1/', port, false, request).StatusCode, 200);
  assert.deepEqual(fs.readFileSync(file), part);
  assert.equal(http.SynchronousRequest(url, port, false, request), null);
  assert.match(http.LastErrorText, /should contain just the domain, NOT the entire URL\./);
});

test('a download brings the file as it is served, or fails', async (t) => {
  const { port } = await serve(t, () => http.createServer((request, response) => {
    const packed = zlib.gzipSync('content'), [, name] = request.url.split('/');
    if (/damaged/.test(name)) packed[packed.length - 8] ^= 1;  // its check sum
    if (/^3/.test(name)) return response.writeHead(+name, { Location: `/${name}` }).end('elsewhere');
    if (name === 'breaks') {
      const long = Buffer.from(Array.from({ length: 100000 }, (_, i) => i * i % 251)), all = zlib.gzipSync(long);
      const from = /bytes=(\d+)-/.exec(request.headers.range)?.[1];
      if (from) return response.writeHead(206, { 'Content-Range': `bytes ${from}-99999/100000` }).end(long.subarray(+from));
      return response.writeHead(200, { 'Content-Encoding': 'gzip', 'Content-Length': all.length })
        .write(all.subarray(0, all.length / 2), () => request.socket.end());
    }
    if (request.headers.range === 'bytes=2-3') return response.writeHead(206, { 'Content-Range': 'bytes 2-3/7' }).end('nt');
    if (name === '401') response.statusCode = 401;
    response.setHeader(...(/packed/.test(name) ? ['Content-Type', 'application/gzip'] : ['Content-Encoding', 'gzip']));
    if (request.headers.range === 'bytes=0-19') return response.writeHead(206).end(packed.subarray(0, 20));
    response.end(name === 'twice.gz' ? zlib.gzipSync(packed) : packed);
  }));
  const url = `http://127.0.0.1:${port}`, file = path.join(folder(t), 'file'), http = new Http(), data = new BinData();
  const sha = (bytes) => createHash('sha256').update(bytes).digest('hex').toUpperCase(), packed = gzipSync('content');
  const bytes = () => data.GetBinary() ?? Buffer.alloc(0);
  for (const [name, served] of [['packed', packed], ['coded', Buffer.from('content')], ['coded.gz', packed], ['twice.gz', packed]]) {
    assert.ok(http.Download(`${url}/${name}`, `${file}.${name}`) && fs.readFileSync(`${file}.${name}`).equals(served), name);
    assert.equal(http.DownloadHash(`${url}/${name}`, 'sha256', 'hex'), sha(served), name);
    assert.ok(http.DownloadBd(`${url}/${name}`, data) && bytes().equals(served), name);
    data.Clear();
    assert.ok(http.ResumeDownloadBd(`${url}/${name}`, data) && bytes().equals(served), name);
  }
  assert.equal(http.QuickGetStr(`${url}/packed`), 'content');
  for (http.StreamResponseBodyPath of [`${file}.answer`, '']) assert.equal(http.PostJson(`${url}/401`, '{}').BodyStr, 'content');
  assert.equal(http.PostJson(`${url}/damaged`, '{}'), null);
  assert.equal(http.PostJson(`${url}/packed-damaged`, '{}').Body.length, packed.length);
  // A damaged answer leaves nothing with which a next call could go on.
  assert.deepEqual([http.QuickGetStr(`${url}/damaged`), http.Download(`${url}/damaged`, `${file}.damaged`), http.DownloadBd(`${url}/damaged`, data)], [null, false, false]);
  assert.deepEqual([fs.statSync(`${file}.damaged`).size, data.NumBytes], [0, 0]);
  // Where a compressed answer breaks off, the next call goes on with what it held.
  const long = Buffer.from(Array.from({ length: 100000 }, (_, i) => i * i % 251));
  for (const first of ['DownloadBd', 'ResumeDownloadBd']) {
    data.Clear();
    assert.ok(!http[first](`${url}/breaks`, data) && data.NumBytes > 1000 && data.NumBytes < long.length, http.LastErrorText);
    assert.ok(http.ResumeDownloadBd(`${url}/breaks`, data) && bytes().equals(long), http.LastErrorText);
  }

  for (const [name, follows] of [[302, true], [300, true], [301, false]]) {  // the first one leads in a circle
    http.FollowRedirects = follows;
    const results = [http.Download(`${url}/${name}`, file), http.DownloadAppend(`${url}/${name}`, file),
      http.DownloadHash(`${url}/${name}`, 'sha256', 'hex'), http.DownloadBd(`${url}/${name}`, data)];
    assert.deepEqual([...results, data.NumBytes, fs.existsSync(file)], [false, false, null, false, 0, false], name);
    assert.equal(http.LastStatus, name);
  }
  http.FollowRedirects = true;
  assert.equal(http.QuickGetStr(`${url}/302`), null);

  http.SetRequestHeader('Range', 'bytes=0-19');
  assert.deepEqual(http.PostJson(`${url}/coded`, '{}').Body, packed.subarray(0, 20));
  http.SetRequestHeader('Range', 'bytes=2-3');
  assert.ok(http.Download(`${url}/part`, file), http.LastErrorText);
  assert.equal(fs.readFileSync(file, 'latin1'), 'nt');
  data.Clear();
  assert.ok(http.ResumeDownloadBd(`${url}/part`, data) && bytes().equals(Buffer.from('nt')), http.LastErrorText);
});

test('header fields, cookies and logins are settings of the object', async (t) => {
  const { port } = await serve(t, () => http.createServer((request, response) => {
    if (request.url === '/set') response.setHeader('Set-Cookie', 'id=s3cret; Path=/');
    if (request.url.startsWith('/set/')) response.setHeader('Set-Cookie', `${request.url.slice(5)}=1; Path=/`);
    response.end(JSON.stringify(request.headers));
  }));
  const url = `http://localhost:${port}`;
  const http = new Http();
  const sent = (path = '/') => JSON.parse(http.QuickGetStr(url + path));
  assert.deepEqual(sent(), { accept: '*/*', 'accept-encoding': 'gzip', host: `localhost:${port}` });
  http.SetRequestHeader('host', ' there.test ');
  assert.equal(http.AutoAddHostHeader, false);
  assert.equal(sent().host, 'there.test');
  http.RemoveRequestHeader('HOST');
  assert.ok(http.AutoAddHostHeader);
  http.SetRequestHeader('Accept', 'a/b');
  http.SetRequestHeader('X-Empty', '1');
  http.SetRequestHeader('X-Empty', '  ');
  assert.deepEqual([http.Accept, http.HasRequestHeader('x-empty'), http.GetRequestHeader('x-empty')], ['a/b', false, null]);
  http.ClearHeaders();
  assert.equal(http.Accept, '');

  http.BasicAuth = true;
  http.NtlmAuth = true;
  http.BasicAuth = false;
  assert.deepEqual([http.BasicAuth, http.NtlmAuth, http.DigestAuth], [false, true, false]);
  http.BasicAuth = true;
  Object.assign(http, { Login: 'zoe', Password: 'pässword', AllowGzip: false });
  assert.equal(sent().authorization, `Basic ${Buffer.from('zoe:pässword').toString('base64')}`);
  assert.equal(sent()['accept-encoding'], '');
  assert.doesNotMatch(http.LastErrorText, /pässword|em9l/);

  const limits = [['MaxFreshPeriod', 0, 1], ['MinFreshPeriod', -5, 1], ['AwsSignatureVersion', 3, 2], ['AwsSignatureVersion', 5, 4],
    ['SendBufferSize', 100, 300], ['SendBufferSize', 5000000, 3000000], ['SendBufferSize', 0, 65535]];
  for (const [name, value, kept] of limits) assert.equal(((http[name] = value), http[name]), kept, name);
  assert.deepEqual([new Http().AwsEndpoint, new Http().RedirectVerb, new Http().FetchFromCache], ['s3.amazonaws.com', 'GET', false]);

  // Cookies: none are kept until they have a place.
  sent('/set');
  assert.equal(sent().cookie, undefined);
  http.CookieDir = 'memory';
  sent('/set');
  assert.equal(sent().cookie, 'id=s3cret');
  const xml = http.GetCookieXml('localhost:80');
  assert.match(xml, /<cookies>.*<id>s3cret<\/id>/s);
  http.ClearInMemoryCookies();
  assert.deepEqual([sent().cookie, http.GetCookieXml('localhost')], [undefined, null]);
  http.CookieDir = folder(t);
  assert.ok(http.SetCookieXml('localhost', xml), http.LastErrorText);
  assert.equal(sent().cookie, 'id=s3cret');
  assert.equal(http.GetCookieXml('localhost'), xml);
  assert.equal(fs.statSync(path.join(http.CookieDir, 'localhost.xml')).mode & 0o777, 0o600);

  // Several processes share a folder.
  const fetchMany = `const [library, CookieDir, url, name] = process.argv.slice(1), http = Object.assign(new (require(library).Http)(), { CookieDir });
    for (let i = 0; i < 40; i++) if (http.QuickGetStr(url + '/set/' + name + i) === null) throw Error(http.LastErrorText);`;
  await Promise.all(['a', 'b', 'c'].map((name) => promisify(execFile)(
    process.execPath, ['-e', fetchMany, path.resolve(__dirname, '../..'), http.CookieDir, url, name])));
  assert.equal(sent().cookie.split('; ').length, 121);
  http.SendCookies = false;
  assert.equal(sent().cookie, undefined);
});

test('no log shows the secrets of URLs, forms and redirects', async (t) => {
  const { port } = await serve(t, () => http.createServer((request, response) =>
    response.writeHead(request.url === '/' ? 302 : 200, { Location: '/x?token=s3cret&a=1' }).end()));
  const url = `http://127.0.0.1:${port}/`, query = '?key=s3cret&token=s3cret&code=s3cret';
  const http = Object.assign(new Http(), { VerboseLogging: true }), rest = Object.assign(new Rest(), { VerboseLogging: true });
  const rss = new Rss(), request = new HttpRequest();
  request.SetFromUrl(url + query);
  rest.Connect('127.0.0.1', port, false, true);
  const calls = [[http, 'QuickGetStr', url + query], [http, 'QuickGetStr', url], [http, 'PostJson', url + query, '{}'],
    [http, 'SynchronousRequest', '127.0.0.1', port, false, request], [http, 'PostUrlEncoded', `${url}x`, request],
    [rest, 'FullRequestNoBody', 'GET', `/${query}`], [rss, 'DownloadRss', url + query]];
  for (const [object, name, ...args] of calls) {
    object[name](...args);
    assert.doesNotMatch(object.LastErrorText, /s3cret/, name);
    if (args[0] === url) assert.match(object.LastErrorText, /Location: \/x\?token=\*\*\*&a=1/);
  }
});

test('OAuth 1.0a signs requests with an RSA key', async (t) => {
  const { port } = await serve(t, echo);
  const http = Object.assign(new Http(), { OAuth1: true, OAuthConsumerKey: 'me', OAuthToken: 't' }), key = new PrivateKey();
  key.LoadPem(fs.readFileSync(certificate('server.key'), 'utf8'));
  assert.ok(http.SetOAuthRsaKey(key) && !http.SetOAuthRsaKey(new PrivateKey()) && http.SetOAuthRsaKey(key));
  const encode = (text) => encodeURIComponent(text).replace(/[!'()*]/g, (c) => `%${c.charCodeAt(0).toString(16).toUpperCase()}`);
  for (const hash of ['sha1', 'sha256']) {
    http.OAuthSigMethod = `RSA-${hash.toUpperCase()}`;
    const heard = read(http.QuickGetStr(`http://127.0.0.1:${port}/a?b=c%20d`));
    const fields = Object.fromEntries([...heard.headers.authorization.matchAll(/(\w+)="([^"]*)"/g)].map(([, name, value]) => [name, decodeURIComponent(value)]));
    const { oauth_signature: signature, ...signed } = fields;
    const params = Object.entries({ ...signed, b: 'c d' }).map((pair) => pair.map(encode).join('=')).sort().join('&');
    const base = ['GET', `http://127.0.0.1:${port}/a`, params].map(encode).join('&');
    assert.ok(verify(hash, base, fs.readFileSync(certificate('server.key')), Buffer.from(signature, 'base64')), hash);
  }
});

test('settings and the last result answer at once while a task waits for a server', async (t) => {
  const { port, said } = await serve(t, () => http.createServer((request, response) => {
    tell(request.url);
    if (request.url !== '/slow') response.end('quick');
  }));
  const http = new Http(), url = `http://127.0.0.1:${port}`;
  assert.equal(http.QuickGetStr(url), 'quick');
  const task = http.QuickGetStrAsync(`${url}/slow`), done = new Promise((resolve) => task.Run(resolve));
  await said(2);
  for (const name of Object.getOwnPropertyNames(http).filter((one) => !/^(AbortC|PercentDone$|ProgressInfo)/.test(one))) {
    const value = http[name];
    try { http[name] = value; } catch { /* read-only */ }
  }
  http.SetRequestHeader('X-One', '1');
  assert.equal(http.QuickGetStr(`${url}/beside`), 'quick');
  assert.equal(task.Status, 'running');
  task.Cancel();
  await done;
  assert.ok(!task.TaskSuccess);

  // A listener can end a call that waits, too.
  http.HeartbeatMs = 20;
  http.AbortCheck = () => true;
  assert.equal(http.PostJson(`${url}/slow`, '{}'), null);
  http.AbortCheck = () => false;
  const heard = [];
  http.PercentDone = (percent) => void heard.push(percent);
  assert.ok(http.PutBinary(url, Buffer.alloc(3000000), 'x/y', false, false), http.LastErrorText);
  assert.ok(heard.length > 3 && heard.at(-1) === 100 && heard.every((percent, i) => !i || percent > heard[i - 1]), heard.join());
});

test('small helpers for URLs and pages', () => {
  const http = new Http();
  assert.equal(http.UrlEncode('a,b cü'), 'a,b%20c%C3%BC');
  assert.equal(http.UrlDecode('a+b%2Fc'), 'a b/c');
  assert.deepEqual([http.GetDomain(' https://www.example.test:8/a/b?c '), http.GetUrlPath('https://www.example.test:8/a/b?c')], ['www.example.test', '/a/b']);
  const refresh = (content) => http.ExtractMetaRefreshUrl(`<META content="x"><meta http-equiv='Refresh' content='${content}'>`);
  assert.deepEqual([refresh('5; URL=next.html'), refresh('5;url=a b'), refresh('5'), refresh('0; URL=/a?b=1&amp;c=2')],
    ['next.html', 'a', null, '/a?b=1&c=2']);
  assert.ok(Math.abs(Date.parse(http.GenTimeStamp()) - Date.now()) < 5000);
});

test('a server may answer while it still reads', async (t) => {
  const size = 30_000_000;
  for (const files of [null, { cert: certificate('server.pem'), key: certificate('server.key') }]) {
    const { port } = await serve(t, (files) => {
      const mirror = (request, response) => request.pipe(response);
      return files ? https.createServer({ cert: fs.readFileSync(files.cert), key: fs.readFileSync(files.key) }, mirror) : http.createServer(mirror);
    }, files);
    const http = Object.assign(new Http(), { RequireSslCertVerify: false });
    const answer = http.PostBinary(`http${files ? 's' : ''}://127.0.0.1:${port}/`, Buffer.alloc(size, 'x'), 'x/y', false, false);
    assert.equal(answer?.length, size, http.LastErrorText);
  }
});
