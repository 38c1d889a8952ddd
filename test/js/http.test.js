'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { gunzipSync } = require('node:zlib');
const { createHash } = require('node:crypto');
const { BinData, Http, HttpRequest, JsonObject, SecureString, StringBuilder } = require('../..');
const { serve } = require('./servers');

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
