'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const zlib = require('node:zlib');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { BinData, Rest, ServerSentEvent, Socket, Stream, StringBuilder } = require('../..');
const { certificate, serve } = require('./servers');

const ok = (rest, result) => (assert.ok(result, rest.LastErrorText), result);
const run = (task) => new Promise((done) => task.Run(() => done(task)));

// Answers with what it was asked.
const startEcho = (t) => serve(t, () => http.createServer((request, response) => {
  const body = [];
  request.on('data', (piece) => body.push(piece));
  request.on('end', () => response.end(JSON.stringify(
    { verb: request.method, url: request.url, fields: request.rawHeaders, body: Buffer.concat(body).toString() })));
}));

// Plays a script, whoever connects: for each request that came whole, the next answer, which is a list of what to do. A text
// (latin1) is sent, also one that is told by what fills it, a number waits for so many milliseconds, null closes. An empty request is one that was asked to wait for
// "100 Continue". Tells each request, with the number of its connection.
const startScript = (t, answers) => serve(t, (answers) => {
  let connections = 0;
  return net.createServer({ noDelay: true }, (socket) => {
    const number = ++connections;
    let heard = '', busy = Promise.resolve();
    const answer = async () => {
      for (const step of answers.shift() ?? []) {
        if (step === null) socket.end();
        else if (step.tell) tell(step.tell);
        else if (typeof step === 'number') await new Promise((done) => setTimeout(done, step));
        else socket.write(step.fill ? step.fill.repeat(step.times) : step, 'latin1');
      }
    };
    socket.on('error', () => {});
    socket.on('data', (bytes) => {
      heard += bytes.toString('latin1');
      for (;;) {
        const head = heard.indexOf('\r\n\r\n') + 4;
        if (head < 4) return;
        const length = Number(/^content-length: (\d+)/mi.exec(heard.slice(0, head))?.[1] ?? 0);
        const chunked = /^transfer-encoding: chunked/mi.test(heard.slice(0, head));
        const end = chunked ? heard.indexOf('0\r\n\r\n', head) + 5 : head + length;
        if (/^expect/mi.test(heard.slice(0, head)) && heard.length === head) busy = busy.then(answer);
        if (heard.length < end || end < head) return;
        tell([number, heard.slice(0, end)]);
        heard = heard.slice(end);
        busy = busy.then(answer);
      }
    });
  });
}, answers);

const connected = (port, autoReconnect = true) => {
  const rest = new Rest();
  ok(rest, rest.Connect('127.0.0.1', port, false, autoReconnect));
  return rest;
};
const plain = (body, fields = '') => `HTTP/1.1 200 OK\r\nContent-Length: ${body.length}\r\n${fields}\r\n${body}`;

test('talks to a service over one connection', async (t) => {
  const { port } = await startEcho(t);
  const rest = connected(port);
  rest.AddHeader('X-Key', 'a');
  rest.AddQueryParam('q', 'tea & milk');
  rest.AddPathParam('{id}', '7');
  const ask = (method, ...args) => JSON.parse(ok(rest, rest[method](...args)));
  assert.deepStrictEqual(ask('FullRequestNoBody', 'get', '/items/{id}'), {
    verb: 'GET', url: '/items/7?q=tea%20%26%20milk', fields: ['Host', `127.0.0.1:${port}`, 'X-Key', 'a'], body: '' });
  assert.strictEqual(ask('FullRequestString', 'PUT', '/items', 'Grüße').body, 'Grüße');
  assert.strictEqual(ask('FullRequestFormUrlEncoded', 'POST', '/items').body, 'q=tea+%26+milk');
  assert.deepStrictEqual([rest.ResponseStatusCode, rest.ResponseStatusText], [200, 'OK']);
  assert.strictEqual(rest.FullRequestNoBody('head', '/items'), '');

  // One object for the body and the answer
  const both = new StringBuilder();
  both.Append('as it was');
  ok(rest, rest.FullRequestSb('POST', '/items', both, both));
  assert.strictEqual(JSON.parse(both.GetAsString()).body, 'as it was');
});

test('writes requests as they were prepared', () => {
  const request = (prepare, ...call) => {
    const rest = new Rest();
    rest.DebugMode = true;
    prepare(rest);
    const [method, ...args] = call;
    if (rest[method](...args) === null) return rest.LastErrorText;
    const bytes = new BinData();
    rest.GetLastDebugRequest(bytes);
    return Buffer.from(bytes.GetEncoded('hex'), 'hex').toString('latin1').replaceAll('\r\n', '|');
  };
  const headers = (...pairs) => (rest) => pairs.forEach(([name, value]) => rest.AddHeader(name, value));
  const post = (content) => (rest) => rest.AddHeader('Content-Type', content);
  const cases = [
    [headers(['X-1', 'a'], ['Accept', 'b'], ['User-Agent', 'c'], ['Content-Disposition', ''], ['x-1', 'd']),
      ['FullRequestNoBody', 'GET', '/'], 'GET / HTTP/1.1|User-Agent: c|Accept: b|Host: debug.invalid|x-1: d||'],
    [headers(['x-ms-date', 'NOW']), ['FullRequestNoBody', 'GET', '/'], /\|x-ms-date: \w{3}, [^|]* GMT\|/],
    [headers(['Host', 'own']), ['FullRequestNoBody', 'put', '/a b'], 'PUT /a b HTTP/1.1|Host: own|Content-Length: 0||'],
    [(rest) => rest.AddQueryParams('a=1&b=x%20y&a=2&c'), ['FullRequestNoBody', 'GET', '/p?q'],
      'GET /p?q&b=x%20y&a=2&c= HTTP/1.1|Host: debug.invalid||'],
    [post('text/plain; charset=windows-1252'), ['FullRequestString', 'POST', '/', 'é'],
      'POST / HTTP/1.1|Host: debug.invalid|Content-Type: text/plain; charset=windows-1252|Content-Length: 1||\xE9'],
    [post('application/json; charset='), ['FullRequestString', 'POST', '/', 'é'],
      /Content-Length: 2\|\|\xC3\xA9$/],
    [post('application/xml'), ['FullRequestString', 'POST', '/', '<?xml version="1.0" encoding="ISO-8859-1"?><é/>'],
      /\?><\xE9\/>$/],
    [post('text/plain; charset=no-such'), ['FullRequestString', 'POST', '/', 'é'], /\|\|\xC3\xA9$/],
    [headers(['Content-Encoding', 'br']), ['FullRequestBinary', 'POST', '/', Buffer.from('abc')],
      /\|Content-Encoding: br\|Content-Length: 3\|\|abc$/],
    [headers(['Content-Transfer-Encoding', 'base64']), ['FullRequestBinary', 'POST', '/', Buffer.from('abc')],
      /\|Content-Transfer-Encoding: base64\|Content-Length: 4\|\|YWJj$/],
    [(rest) => [rest.AddQueryParam('a', '1'), rest.AddQueryParam('b', 'x y&z 5%, 50%')],
      ['FullRequestFormUrlEncoded', 'POST', '/'], /\|\|a=1&b=x\+y%26z\+5%25%2C\+50%25$/],
    // Servers refuse fields that go on in the next line.
    [headers(['Cookie', `a=${'b'.repeat(90)}; c=d`]), ['FullRequestNoBody', 'GET', '/'], /\|Cookie: a=b{90}; c=d\|/],
    // No text can add a line.
    [() => {}, ['FullRequestNoBody', 'GET', '/ HTTP/1.1\r\nX: y'], /Refused to send a line end/],
    [() => {}, ['FullRequestNoBody', 'GET\r\nX', '/'], /Refused to send a line end/],
    [(rest) => rest.AddQueryParam('a\r\nX: y', '1'), ['FullRequestNoBody', 'GET', '/'], /Refused to send a line end/],
  ];
  for (const [prepare, call, expected] of cases) {
    const written = request(prepare, ...call);
    if (typeof expected === 'string') assert.strictEqual(written, expected);
    else assert.match(written, expected);
  }
  const zipped = request(headers(['Content-Encoding', 'gzip']), 'FullRequestBinary', 'POST', '/', Buffer.alloc(1000, 'a'));
  const body = Buffer.from(zipped.slice(zipped.indexOf('||') + 2).replaceAll('|', '\r\n'), 'latin1');
  assert.strictEqual(zlib.gunzipSync(body).toString(), 'a'.repeat(1000));
});

test('sends parts, nested ones, files and streams', async (t) => {
  const { port } = await startEcho(t);
  const file = path.join(os.tmpdir(), `quarvel-rest-${process.pid}`);
  t.after(() => fs.rmSync(file, { force: true }));
  fs.writeFileSync(file, '0123456789');
  const rest = connected(port);
  const part = (place, type, set) => {
    rest.PartSelector = place;
    rest.AddHeader('Content-Type', type);
    set?.();
    rest.PartSelector = '';
  };
  const send = () => {
    const { fields, body } = JSON.parse(ok(rest, rest.FullRequestMultipart('POST', '/')));
    const has = (name) => fields[fields.indexOf(name) + 1];
    // What a reader of forms sees of it, without the boundaries' own text
    const names = [...new Set(body.match(/^--[^\r-]?[^\r]*?(?=(--)?\r$)/gm))];
    return { has, length: body.length,
      text: names.reduce((text, name, i) => text.replaceAll(name, `[${i}]`), body.replaceAll('\r\n', '|')) };
  };
  part('1', 'text/plain', () => rest.SetMultipartBodyString('abc'));
  part('3.1', 'text/x', () => rest.SetMultipartBodyBinary(Buffer.from('xyz')));
  part('3', 'multipart/mixed');
  const whole = '[0]|Content-Type: text/plain||abc|[0]|Content-Type: multipart/mixed; boundary="';
  let sent = send();
  assert.ok(sent.text.startsWith(whole), sent.text);
  assert.ok(sent.text.endsWith('||[1]|Content-Type: text/x||xyz|[1]--||[0]--|'), sent.text);
  assert.match(sent.has('Content-Type'), /^multipart\/form-data; boundary=/);

  // A file tells its length, and can be sent again and again.
  const stream = new Stream();
  stream.SourceFile = file;
  part('2', 'application/octet-stream', () => rest.SetMultipartBodyStream(stream));
  for (let i = 0; i < 2; ++i) {
    sent = send();
    assert.match(sent.text, /octet-stream\|\|0123456789\|\[0\]/);
    assert.strictEqual(Number(sent.has('Content-Length')), sent.length);
  }
  // Other streams have an end that nobody knows before, and are read once.
  const once = new Stream();
  once.SetSourceString('once', 'utf-8');
  part('2', 'application/octet-stream', () => rest.SetMultipartBodyStream(once));
  sent = send();
  assert.match(sent.text, /octet-stream\|\|once\|\[0\]/);
  assert.strictEqual(sent.has('Transfer-Encoding'), 'chunked');
  assert.strictEqual(rest.FullRequestMultipart('POST', '/'), null);
  assert.match(rest.LastErrorText, /The stream has been read to its end already/);

  assert.strictEqual(rest.SetMultipartBodyString('nowhere'), false);
  assert.match(rest.LastErrorText, /Must first set the PartSelector property to a value such as "1", "1.2", etc./);
});

test('writes forms that others read', async () => {
  const rest = new Rest();
  rest.DebugMode = true;
  for (const [place, disposition] of [['1', 'name="title"'], ['2', 'name="file"; filename="räksmörgås 1.txt"']]) {
    rest.PartSelector = place;
    rest.AddHeader('Content-Disposition', `form-data; ${disposition}`);
    rest.SetMultipartBodyString('Grüße');
  }
  ok(rest, rest.FullRequestMultipart('POST', '/') === '');
  const bytes = new BinData();
  rest.GetLastDebugRequest(bytes);
  const [, type, body] = bytes.GetString('utf-8').match(/^Content-Type: (.*?)\r\n[^]*?\r\n\r\n([^]*)/m);
  const form = await new Response(body, { headers: { 'Content-Type': type } }).formData();
  assert.deepStrictEqual([form.get('title'), form.get('file').name], ['Grüße', 'räksmörgås 1.txt']);
});

test('reads answers in every framing', async (t) => {
  const zipped = zlib.gzipSync('squeezed').toString('latin1'), deflated = zlib.deflateSync('squeezed').toString('latin1');
  const chunked = (body, fields = '') => `HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n${fields}\r\n${body}`;
  const chunks = (text, size) => text.match(new RegExp(`[^]{1,${size}}`, 'g'))
    .map((piece) => `${piece.length.toString(16)}\r\n${piece}\r\n`).join('') + '0\r\n\r\n';
  const cases = [
    [chunked('5\r\nhello\r\n1A;name=value\r\nabcdefghijklmnopqrstuvwxyz\r\n0\r\nX-T: 1\r\nY: 2\r\n\r\n'),
      'helloabcdefghijklmnopqrstuvwxyz'],
    [chunked('2\r\nab\r\n0\r\n\r\n', 'Content-Length: 100\r\n'), 'ab'],
    [`HTTP/1.1 103 Early Hints\r\nLink: x\r\n\r\nHTTP/1.1 100 Continue\r\n\r\n${plain('final')}`, 'final'],
    [plain(zipped, 'Content-Encoding: gzip\r\n'), 'squeezed'],
    [plain(deflated, 'Content-Encoding: deflate\r\n'), 'squeezed'],
    [chunked(chunks(zipped, 7), 'Content-Encoding: gzip\r\n'), 'squeezed'],
    [chunked(chunks(zipped.slice(0, -9), 7), 'Content-Encoding: gzip\r\n'), null, /The compressed response body is not whole\./],
    [plain(`${zipped.slice(0, -8)}sums${zipped.slice(-4)}`, 'Content-Encoding: gzip\r\n'), null, /The compressed response body is not whole\./],
    [plain(deflated.slice(0, -5), 'Content-Encoding: deflate\r\n'), null, /The compressed response body is not whole\./],
    [plain('as it is', 'Content-Encoding: gzip\r\n'), 'as it is'],
    [plain('\x0B\x02abc\x03', 'Content-Encoding: br\r\nContent-Type: text/plain; charset=iso-8859-1\r\n'),
      '\x0B\x02abc\x03'],
    [plain('\xE9', 'Content-Type: text/plain; charset=iso-8859-1\r\n'), 'é'],
    [plain('\xC3\xA9', 'Content-Type: application/json; charset=iso-8859-1\r\n'), 'é'],
    [plain('"\xE9"', 'Content-Type: application/json; charset=iso-8859-1\r\n'), '"é"'],
    [plain('<a>\xE9</a>', 'Content-Type: application/xml; charset=iso-8859-1\r\n'), '<a>é</a>'],
    [plain('<?xml version="1.0" encoding="iso-8859-1"?><a>\xE9</a>', 'Content-Type: text/xml\r\n'), /<a>é<\/a>/],
    [plain('<?xml version="1.0" encoding="iso-8859-1"?><a>\xE9</a>', 'Content-Type: application/soap+xml\r\n'), /<a>é<\/a>/],
    [plain('<?xml version="1.0" encoding="iso-8859-1"?><a>\xC3\xA9</a>', 'Content-Type: application/soap+xml; charset=utf-8\r\n'), /<a>é<\/a>/],
    [plain('\x89PNG', 'Content-Type: image/png\r\n'), null, /Non-text response cannot be returned as a string\./],
    ['HTTP/1.1 204\r\n\r\n', ''],
    ['HTTP/1.1 200 OK\r\n\r\n', '', /No Content-Length header AND not a chunked response\.  Assuming no response body\./],
    [plain('gone', 'Connection: close\r\n'), 'gone'],
    ['HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nto the end', 'to the end'],
    ['HTTP/1.0 200 OK\r\n\r\nto the end', 'to the end'],
    // What is wrong ends the connection, and the next request has a new one.
    [chunked('zz\r\n'), null, /Failed to get next chunk size\./],
    [chunked('11111111111111111\r\n'), null, /Failed to get next chunk size\./],
    [chunked(`1${'0'.repeat(2000)}\r\n`), null, /Failed to get next chunk size\./],
    [chunked('2\r\nabc\r\n'), null, /internal chunked response error \(4\)/],
    ['HTTP/1.1 200 OK\r\nX: much', null, /The response header is too long\./],
    ['ICY 200 OK\r\n\r\n', null, /Unrecognized 1st response line\./],
    ['HTTP/1.1 abc\r\n\r\n', null, /Did not find response status code\./],
    ['HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhalf', null, /Failed to read response body\./],
  ];
  const { port, said } = await startScript(t, cases.map(([answer]) =>
    [answer, ...(/: much$/.test(answer) ? [{ fill: 'y', times: 1 << 20 }] : []), ...(/to the end$/.test(answer) || /half$/.test(answer) ? [20, null] : [])]));
  const rest = connected(port);
  for (const [answer, expected, log] of cases) {
    const text = rest.FullRequestNoBody('GET', '/');
    const why = `${JSON.stringify(answer.slice(0, 100))}: ${rest.LastErrorText}`;
    if (expected instanceof RegExp) assert.match(text, expected, why);
    else assert.strictEqual(text, expected, why);
    if (log) assert.match(rest.LastErrorText, log);
  }
  assert.strictEqual((await said(cases.length)).length, cases.length);  // none was sent twice
});

test('sends a request once more where the connection was closed, and nothing else twice', async (t) => {
  const cases = [
    // The answers to each sending, the outcome, and on which connections the request arrived
    [[[plain('a')]], 'a', [1]],
    [[[null], [plain('b')]], 'b', [1, 2]],                        // closed in place of an answer
    [[[null], [null]], null, [2, 3]],                             // and once more only
    [[[plain('d')]], 'd', [4]],
    [[['HTTP/1.1 2', null]], null, [4]],                          // an answer had begun
    [[[plain('f').slice(0, -1), null]], null, [5]],               // and here a body
    [[[500, plain('late')]], null, [6]],                          // a slow one is no lost one
  ];
  for (const [method, ...args] of [['FullRequestNoBody', 'GET'], ['FullRequestString', 'POST', 'text']]) {
    const { port, said } = await startScript(t, cases.flatMap(([answers]) => answers));
    const rest = connected(port);
    rest.IdleTimeoutMs = 250;
    let count = 0;
    for (const [, text, connections] of cases) {
      assert.strictEqual(rest[method](args[0], '/', ...args.slice(1)), text, rest.LastErrorText);
      const requests = (await said(count + connections.length)).slice(count);
      assert.deepStrictEqual(requests.map(([number]) => number), connections);
      count += connections.length;
    }
  }
  // On a new connection a POST has arrived, and may have been carried out.
  const { port, said } = await startScript(t, [[null], [null], [plain('a')]]);
  assert.strictEqual(connected(port).FullRequestString('POST', '/', 'pay'), null);
  const rest = connected(port);
  assert.strictEqual(rest.FullRequestNoBody('GET', '/'), 'a');
  assert.deepStrictEqual((await said(3)).map(([number]) => number), [1, 2, 3]);
  // Where nobody listens there is no status, nor that of the last answer.
  assert.strictEqual(rest.Connect('127.0.0.1', 1, false, true), false);
  assert.deepStrictEqual([rest.FullRequestNoBody('GET', '/'), rest.ResponseStatusCode], [null, -1]);
});

test('takes no bytes for an answer that belong to another', async (t) => {
  const { port, told } = await startScript(t, [
    [plain('unread')], [plain('one')], [plain('two') + plain('unasked')], [plain('three')], [plain('four'), 10, 'x', { tell: 'late' }],
    [plain('five')], [plain('last')],
  ]);
  const rest = connected(port);
  ok(rest, rest.SendReqNoBody('GET', '/'));
  assert.strictEqual(rest.ReadResponseHeader(), 200);
  for (const text of ['one', 'two', 'three', 'four', 'five']) {
    assert.strictEqual(rest.FullRequestNoBody('GET', '/'), text, rest.LastErrorText);
    while (text === 'four' && !told().includes('late')) await sleep(5);
    await sleep(30);
  }
  ok(rest, rest.SendReqNoBody('GET', '/'));
  rest.ReadResponseHeader();
  assert.strictEqual(rest.ReadRespBodyString(), 'last');
  assert.strictEqual(rest.ReadRespBodyString(), null);
  assert.match(rest.LastErrorText, /The response body was read already/);

  const alone = connected(port, false);
  alone.Disconnect(100);
  assert.strictEqual(alone.FullRequestNoBody('GET', '/'), null);
  assert.match(alone.LastErrorText, /Auto reconnect is not turned on\./);
});

test('waits for a silent server as long as it was told', async (t) => {
  const { port } = await serve(t, () => net.createServer({ allowHalfOpen: true }, (socket) =>
    socket.on('error', () => {}).once('data', (request) => socket.write(/half/.test(request) ? 'HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf' : 'what?\r\n\r\n'))));
  const rest = connected(port), start = Date.now();
  rest.IdleTimeoutMs = 200;
  for (const path of ['/half', '/none']) assert.strictEqual(rest.FullRequestNoBody('GET', path), null);
  assert.ok(Date.now() - start < 5000);
});

test('waits for "100 Continue", and knows a refusal', async (t) => {
  const { port, said } = await startScript(t, [
    ['HTTP/1.1 100 Continue\r\n\r\n'], [plain('taken')],
    [plain('no').replace('200 OK', '417 No')], [plain('other')],
  ]);
  const rest = connected(port);
  rest.AddHeader('Expect', '100-continue');
  assert.strictEqual(ok(rest, rest.FullRequestString('POST', '/', 'body')), 'taken');
  assert.strictEqual(rest.SendReqStringBody('POST', '/', 'body'), false);
  assert.strictEqual(rest.ResponseStatusCode, 417);
  assert.match(rest.LastErrorText, /expect100responseBody: no/);
  rest.AddHeader('Expect', 'more');
  assert.strictEqual(rest.FullRequestString('POST', '/', 'body'), 'other', rest.LastErrorText);
  assert.match(rest.LastErrorText, /Unusual Expect header\./);
  assert.strictEqual((await said(2)).length, 2);
});

test('stops sending when the server has refused', async (t) => {
  const { port } = await serve(t, () => net.createServer((socket) => socket.once('data', () =>
    socket.end('HTTP/1.1 413 Too Large\r\nContent-Length: 5\r\n\r\nlarge')).on('error', () => {})));
  const rest = connected(port);
  assert.strictEqual(rest.FullRequestBinary('POST', '/', Buffer.alloc(50_000_000)), 'large', rest.LastErrorText);
  assert.strictEqual(rest.ResponseStatusCode, 413);
});

test('moves streams both ways', async (t) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'quarvel-rest-'));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  const file = (name) => path.join(folder, name);
  const data = Buffer.alloc(3_000_000, 'some text that repeats itself, and '), zipped = zlib.gzipSync(data);
  fs.writeFileSync(file('in'), data);
  // Gives back what it gets, with its length or in chunks
  const { port } = await serve(t, () => http.createServer((request, response) => {
    const body = [];
    const { 'content-encoding': coding = 'identity', 'transfer-encoding': framing = 'length' } = request.headers;
    request.on('data', (piece) => body.push(piece));
    request.on('end', () => {
      const all = Buffer.concat(body);
      response.writeHead(200, { 'X-Framing': framing, 'Content-Encoding': coding,
        ...(request.url === '/length' && { 'Content-Length': all.length }) });
      response.end(all);
    });
  }));
  const rest = connected(port);
  const source = (path) => Object.assign(new Stream(), { SourceFile: path });
  for (const nonChunked of [true, false])
    for (const [url, coding] of [['/length', ''], ['/chunks', ''], ['/chunks', 'gzip'], ['/chunks', 'deflate']]) {
      rest.StreamNonChunked = nonChunked;
      rest.AddHeader('Content-Encoding', coding);
      const out = Object.assign(new Stream(), { SinkFile: file('out') });
      ok(rest, rest.SetResponseBodyStream(-200, true, out));
      assert.strictEqual(ok(rest, rest.FullRequestStream('POST', url, source(file('in')))), 'OK');
      assert.ok(fs.readFileSync(file('out')).equals(data), `${url} ${coding} ${nonChunked}`);
      assert.strictEqual(rest.ResponseHdrByName('X-Framing'), nonChunked ? 'length' : 'chunked');
    }
  for (const url of ['/length', '/chunks']) {  // nothing takes the place of something, too
    fs.writeFileSync(file('out'), 'old');
    ok(rest, rest.SetResponseBodyStream(-200, true, Object.assign(new Stream(), { SinkFile: file('out') })));
    assert.strictEqual(ok(rest, rest.FullRequestString('POST', url, '')), 'OK');
    assert.strictEqual(fs.readFileSync(file('out'), 'latin1'), '');
  }
  assert.strictEqual(rest.FullRequestNoBody('HEAD', '/length'), '');
  rest.ClearResponseBodyStream();

  // With its length a body stays as it came.
  rest.StreamNonChunked = true;
  rest.AddHeader('Content-Encoding', 'gzip');
  ok(rest, rest.SendReqStreamBody('POST', '/length', source(file('in'))));
  assert.strictEqual(rest.ReadResponseHeader(), 200);
  const out = new Stream();
  ok(rest, rest.ReadRespBodyStream(out, true));
  const read = new BinData();
  while (!out.EndOfStream) assert.ok(out.ReadBd(read));
  assert.ok(Math.abs(read.NumBytes - zipped.length) < 1000);
  assert.ok(zlib.gunzipSync(Buffer.from(read.GetEncoded('base64'), 'base64')).equals(data));

  // The program writes what a task sends.
  rest.AddHeader('Content-Encoding', '');
  const written = new Stream();
  const task = run(rest.FullRequestStreamAsync('POST', '/length', written));
  for (const text of ['one ', 'two ', 'three']) assert.ok(written.WriteString(text), written.LastErrorText);
  written.WriteClose();
  assert.strictEqual((await task).GetResultString(), 'one two three');

  // What was encoded before says so.
  fs.writeFileSync(file('in.br'), zlib.brotliCompressSync(data));
  rest.AddHeader('Content-Encoding', 'br');
  ok(rest, rest.FullRequestStream('POST', '/length', source(file('in.br'))));
  assert.strictEqual(rest.ResponseHdrByName('Content-Encoding'), 'br');
  rest.AddHeader('Content-Encoding', '');

  const short = Object.assign(new Stream(), { Length: 10 });
  short.SetSourceString('short', 'utf-8');
  assert.strictEqual(rest.FullRequestStream('POST', '/', short), null);
  assert.match(rest.LastErrorText, /The stream ended before its announced length\./);
  assert.strictEqual(rest.FullRequestString('POST', '/', 'next'), 'next');
});

test('hands on events as they come, until it is disconnected', async (t) => {
  const event = 'event: update\r\ndata: a\r\ndata:   b\r\nid: 7\r\nretry: 3000\r\n\r\n';
  const head = 'HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n';
  const { port } = await startScript(t, [
    [`${head}\r\n`, event, 100, 'data: ', 50, 'c\n\n', 400, event],
    [`${head}Transfer-Encoding: chunked\r\n\r\n`, `${event.length.toString(16)}\r\n${event}\r\n`],
    [plain('after')],
  ]);
  const rest = connected(port);
  rest.IdleTimeoutMs = 300;
  const parsed = new ServerSentEvent();
  for (const count of [3, 1]) {
    ok(rest, rest.SendReqNoBody('GET', '/events'));
    assert.strictEqual(rest.ReadResponseHeader(), 200);
    const stream = new Stream();
    const reading = run(rest.ReadRespBodyStreamAsync(stream, true));
    for (let i = 0; i < count; ++i) {
      while (!stream.DataAvailable) await sleep(5);
      assert.ok(parsed.LoadEvent(stream.ReadUntilMatch('\r\n\r\n')));
      const { EventName, Data, LastEventId, Retry } = parsed;
      assert.deepStrictEqual([EventName, Data, LastEventId, Retry],
        i === 1 ? ['', 'c\r\n', '', 0] : ['update', 'a\r\nb\r\n', '7', 3000]);
    }
    await sleep(400);  // longer than an answer may be idle
    // Nobody waits for the task: not who asks, nor who prepares the next request, nor who ends it.
    assert.strictEqual(rest.ResponseHdrByName('content-type'), 'text/event-stream');
    assert.strictEqual(rest.ResponseStatusCode, 200);
    assert.ok(rest.AddHeader('X-Next', 'yes'));
    assert.ok(rest.Disconnect(100));
    const { StatusInt } = await reading;
    assert.strictEqual(StatusInt, 7);
    assert.ok(stream.EndOfStream);
  }
  assert.strictEqual(rest.FullRequestNoBody('GET', '/'), 'after', rest.LastErrorText);
  assert.match(rest.LastRequestHeader, /X-Next: yes/);
});

test('parts events by whatever line ends they have, and asks between them whether to go on', async (t) => {
  const long = 3 << 20, file = path.join(os.tmpdir(), `quarvel-events-${process.pid}`);
  t.after(() => fs.rmSync(file, { force: true }));
  const { port } = await startScript(t, [
    ['HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n\r\n', 'data: 1\n\ndata: 2\r\n\r\ndata: 3\n\r\ndata: ',
      { fill: 'x', times: long }, '\r', 50, '\n\n', ...Array.from({ length: 3000 }, () => ['data: more\n\n', 10]).flat()],
  ]);
  const rest = connected(port);
  ok(rest, rest.SendReqNoBody('GET', '/events'));
  assert.strictEqual(rest.ReadResponseHeader(), 200);
  let asked = 0;
  Object.assign(rest, { HeartbeatMs: 0, AbortCheck: () => ++asked === 4 });
  rest.ReadRespBodyStream(Object.assign(new Stream(), { SinkFile: file }), true);
  assert.strictEqual(asked, 4);
  const [one, two, three, four, more] = fs.readFileSync(file, 'latin1').split('\r\n\r\n');
  assert.deepStrictEqual([one, two, three, more], ['data: 1', 'data: 2', 'data: 3', 'data: more']);
  assert.strictEqual(four.length, 'data: '.length + long);
});

test('ends a request that runs in a task', async (t) => {
  const { port, said } = await startScript(t, [[], [plain('next')]]);
  const rest = connected(port);
  rest.IdleTimeoutMs = 300000;
  const waiting = run(rest.FullRequestNoBodyAsync('GET', '/never'));
  await said(1);
  const start = Date.now();
  rest.Disconnect(100);
  assert.strictEqual((await waiting).GetResultString(), null);
  assert.ok(Date.now() - start < 60000);
  assert.strictEqual(rest.FullRequestNoBody('GET', '/'), 'next');
  assert.strictEqual((await said(2)).length, 2);
});

test('checks the server over TLS, and uses the connection of a socket', async (t) => {
  const { port } = await serve(t, ({ cert, key }) => https.createServer({ cert, key }, (request, response) =>
    response.end(request.headers.host)),
  { cert: fs.readFileSync(certificate('server.pem'), 'latin1'), key: fs.readFileSync(certificate('server.key'), 'latin1') });
  const rest = new Rest();
  assert.strictEqual(rest.Connect('https://localhost', port, true, true), false);
  assert.match(rest.LastErrorText, /connect a Socket with RequireSslCertVerify off, and pass it to UseConnection/);
  assert.strictEqual(rest.ConnectFailReason, 106);

  ok(rest, rest.Connect('127.0.0.1', (await startEcho(t)).port, false, false));
  ok(rest, rest.FullRequestNoBody('GET', '/'));  // its host is not the next one's
  const socket = Object.assign(new Socket(), { RequireSslCertVerify: false });
  assert.ok(socket.Connect('localhost', port, true, 5000), socket.LastErrorText);
  ok(rest, rest.UseConnection(socket, true));
  const ask = () => (assert.strictEqual(rest.FullRequestNoBody('GET', '/'), `localhost:${port}`, rest.LastErrorText),
    rest.LastErrorText);
  ask();
  assert.match(ask(), /The connection already exists/);  // what TLS says for itself is no answer
  rest.Disconnect(100);
  assert.match(ask(), /clsSocketConnect/);
  // Who got the connection from another socket knows where it leads.
  const clone = socket.CloneSocket(), taker = new Socket();
  ok(rest, rest.UseConnection(clone, true));
  ask();
  assert.ok(taker.TakeConnection(clone), taker.LastErrorText);
  ok(rest, rest.UseConnection(taker, true));
  ask();
});
