'use strict';

const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { execFileSync } = require('node:child_process');
const { setTimeout: sleep } = require('node:timers/promises');
const { TrustedRoots, Upload } = require('../..');
const { certificate, serve } = require('./servers.js');

// Takes what is sent to /ok, and misbehaves elsewhere. Tells each request as it came.
const server = (keys) => {
  const take = (request, response) => {
    const pieces = [];
    request.on('data', (piece) => pieces.push(piece)).on('end', () => {
      const body = Buffer.concat(pieces);
      tell({ url: request.url, headers: request.headers, raw: request.rawHeaders,
             size: body.length, body: body.length < 1e5 ? body.toString('base64') : '' });
      const answers = {
        '/created': () => response.writeHead(201).end('made'),
        '/works': () => (response.writeProcessing(), response.end('done')),
        '/zipped': () => response.end(zlib.gzipSync('all work and no play')),
        '/latin': () => response.setHeader('Content-Type', 'text/plain; charset=iso-8859-1').end(Buffer.from('Gr\xFC\xDFe', 'latin1')),
      };
      if (answers[request.url]) return answers[request.url]();
      response.write('taken, ');  // in chunks
      response.end('thank you');
    });
  };
  const tls = keys && { cert: fs.readFileSync(keys[0]), key: fs.readFileSync(keys[1]) };
  const server = (tls ? https : http).createServer(tls || {}, (request, response) => {
    if (request.url === '/silent') return request.socket.write('HTTP/1.1 200 OK\r\n\r\nall');
    if (!request.url.startsWith('/refused')) return take(request, response);
    response.writeHead(413, { Connection: request.url === '/refused' ? 'close' : 'keep-alive' }).end('too much');
  });
  return server.on('checkContinue', (request, response) => {
    if (request.url === '/unwanted') return response.writeHead(403).end('no');
    response.writeContinue();
    take(request, response);
  });
};

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'upload-'));
test.after(() => fs.rmSync(folder, { recursive: true }));
const file = (name, content) => (fs.writeFileSync(path.join(folder, name), content), path.join(folder, name));

const to = (port, where = '/ok') => {
  const upload = new Upload();
  upload.Hostname = 'http://LOCALHOST/x';
  upload.Port = port;
  upload.Path = where;
  return upload;
};

// What Python finds in a request: each part's name, file name, type and content.
const judge = (type, body) => JSON.parse(execFileSync('python3', ['-c', `
import base64, email, json, sys
message = email.message_from_bytes(b'Content-Type: ' + sys.argv[1].encode() + b'\\r\\n\\r\\n' + base64.b64decode(sys.stdin.read()))
field = lambda part, name: part.get_param(name, header='Content-Disposition')
print(json.dumps([[field(part, 'name'), field(part, 'filename'), part.get('Content-Type'),
                   part.get_payload(decode=True).decode('latin-1')] for part in message.get_payload()]))`, type],
{ input: body, env: { ...process.env, LD_PRELOAD: '' }, encoding: 'utf8' }));

test('An upload sends fields and files as a browser does', async (t) => {
  const { port, said } = await serve(t, server);
  const upload = to(port);
  upload.AddParam('who', 'Zoe');
  upload.AddParam('a "b"\r\nc', '');
  upload.AddFileReference('one', `  ${file('Letter.PDF', '\x00\x01--\r\n')}`);
  upload.AddFileReference('two', file('no type', ''));
  upload.AddFileReference('three', file('x.unknown', 'x'.repeat(3000)));
  upload.AddCustomHeader('X-Kind', 'first');
  upload.AddCustomHeader('X-Kind', 'second');
  upload.AddCustomHeader('X-Empty', '');
  upload.AddCustomHeader('User-Agent', 'nobody');
  upload.AddCustomHeader('AUTHORIZATION', 'none');
  upload.Login = 'ann';
  upload.Password = 's3cret';
  upload.VerboseLogging = true;
  assert.ok(upload.BlockingUpload(), upload.LastErrorText);
  assert.ok(!upload.LastErrorText.includes('s3cret') && !upload.LastErrorText.includes('YW5u'));
  assert.deepStrictEqual([upload.ResponseStatus, upload.ResponseBodyStr, upload.UploadSuccess], [200, 'taken, thank you', true]);
  assert.ok(upload.ResponseHeader.startsWith('HTTP/1.1 200 OK\r\n') && upload.ResponseHeader.endsWith('\r\n\r\n'));
  assert.deepStrictEqual([upload.PercentUploaded, upload.UploadInProgress], [100, false]);
  assert.strictEqual(upload.NumBytesSent, upload.TotalUploadSize);

  const [{ headers, body }] = await said(1);
  assert.strictEqual(headers.host, `localhost:${port}`);
  assert.strictEqual(headers.authorization, 'Basic ' + Buffer.from('ann:s3cret').toString('base64'));
  assert.deepStrictEqual([headers['x-kind'], headers['x-empty'], headers['user-agent']], ['second', undefined, undefined]);
  assert.match(headers['content-type'], /boundary=-{27}[0-9A-F]{16}$/);
  assert.deepStrictEqual(judge(headers['content-type'], body), [
    ['who', null, null, 'Zoe'],
    ['a %22b%22%0D%0Ac', null, null, ''],
    ['one', 'Letter.PDF', 'application/pdf', '\x00\x01--\r\n'],
    ['two', 'no type', null, ''],
    ['three', 'x.unknown', 'application/octet-stream', 'x'.repeat(3000)],
  ]);
});

test('An upload reads every kind of answer', async (t) => {
  const { port } = await serve(t, server);
  const results = ['/created', '/works', '/zipped', '/latin', '/unwanted'].map((where) => {
    const upload = to(port, where);
    return [upload.BlockingUpload(), upload.ResponseStatus, upload.ResponseBodyStr];
  });
  assert.deepStrictEqual(results, [[false, 201, 'made'], [true, 200, 'done'], [true, 200, 'all work and no play'], [true, 200, 'Grüße'], [false, 0, '']]);

  // A server that says no length and stays connected has said all when it says no more.
  const silent = Object.assign(to(port, '/silent'), { Expect100Continue: false, IdleTimeoutMs: 300 });
  assert.deepStrictEqual([silent.BlockingUpload(), silent.ResponseBodyStr], [true, 'all'], silent.LastErrorText);

  // A refusal stops the sending.
  const upload = to(port, '/refused');
  upload.Expect100Continue = false;
  upload.AddFileReference('big', file('big', Buffer.alloc(50e6)));
  assert.strictEqual(upload.BlockingUpload(), false);
  assert.deepStrictEqual([upload.ResponseStatus, upload.ResponseBodyStr], [413, 'too much']);
  assert.ok(upload.NumBytesSent < 50e6);
});

test('An upload goes over TLS, to a server that proves itself', async (t) => {
  const { port, said } = await serve(t, server, [certificate('server.pem'), certificate('server.key')]);
  const upload = to(port);
  upload.Ssl = true;
  upload.AddFileReference('big', file('big', Buffer.alloc(5e6, 'x')));
  assert.equal(upload.BlockingUpload(), false);
  assert.equal(upload.NumBytesSent, 0);
  new TrustedRoots().LoadPemFile(certificate('root.pem'));
  assert.ok(upload.BlockingUpload(), upload.LastErrorText);
  assert.ok((await said(1))[0].size > 5e6);

  upload.Expect100Continue = false;
  upload.Path = '/refused-politely';  // it reads on for a while
  upload.AddFileReference('bigger', file('bigger', Buffer.alloc(50e6)));
  assert.deepEqual([upload.BlockingUpload(), upload.ResponseStatus], [false, 413], upload.LastErrorText);
});

test('An upload runs beside the program, which can stop it', async (t) => {
  const { port, said } = await serve(t, server);
  const upload = to(port);
  upload.AddFileReference('big', file('big', Buffer.alloc(20e6)));
  const ended = async () => { while (upload.UploadInProgress) await sleep(5); };
  assert.ok(upload.BeginUpload(), upload.LastErrorText);
  await ended();
  assert.ok(upload.UploadSuccess);
  assert.strictEqual((await said(1))[0].size > 20e6, true);

  upload.BandwidthThrottleUp = 100000;
  assert.ok(upload.BeginUpload());
  while (upload.NumBytesSent < 100000) await sleep(5);
  assert.ok(upload.UploadInProgress && upload.PercentUploaded < 50);
  upload.AbortUpload();
  await ended();
  assert.deepStrictEqual([upload.UploadSuccess, upload.NumBytesSent < 10e6], [false, true]);

  const task = upload.BlockingUploadAsync();
  const finished = new Promise((resolve) => task.Run(resolve));
  while (upload.NumBytesSent < 100000) await sleep(5);
  upload.BandwidthThrottleUp = 0;  // reaches the connection
  await finished;
  assert.ok(task.TaskSuccess && task.GetResultBool(), task.ResultErrorText);
});

test('An upload that cannot be right is not begun', () => {
  const upload = new Upload();
  assert.strictEqual(upload.BeginUpload(), false);
  assert.match(upload.LastErrorText, /Hostname is empty/);
  upload.Hostname = 'example.com';
  upload.Port = 8080;
  upload.ProxyDomain = 'proxy.example.com';
  upload.Path = 'form';
  upload.AddParam('THE_LENGTH', 'x');
  const request = upload.UploadToMemory().toString();
  const [head, body] = [request.slice(0, request.indexOf('\r\n\r\n')), request.slice(request.indexOf('\r\n\r\n') + 4)];
  assert.ok(head.startsWith('POST http://example.com:8080/form HTTP/1.1\r\nHost: example.com:8080\r\n'), head);
  assert.ok(head.endsWith(`Content-Length: ${body.length}`));
  assert.deepStrictEqual([upload.NumBytesSent, upload.UploadInProgress, upload.UploadSuccess], [request.length, false, false]);

  for (const [set, unset] of [
    [() => (upload.Path = '/a\r\nX: y'), () => (upload.Path = '/')],
    [() => upload.AddCustomHeader('X', 'a\nb'), () => upload.AddCustomHeader('X', '')],
    [() => upload.AddFileReference('none', path.join(folder, 'missing')), () => upload.ClearFileReferences()],
  ]) {
    set();
    assert.strictEqual(upload.UploadToMemory().length, 0);
    assert.match(upload.LastErrorText, /Failed/);
    unset();
    assert.notStrictEqual(upload.UploadToMemory().length, 0);
  }
  for (const [set, is] of [[0, 65535], [100, 300], [5e6, 3e6]]) {
    upload.ChunkSize = set;
    assert.strictEqual(upload.ChunkSize, is);
  }
});
