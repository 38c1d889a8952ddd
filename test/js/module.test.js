'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync, spawnSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');

test('nothing is missing in the module', () => {
  // The linker leaves open what the host shall provide: a function that nobody wrote would fail at its first call.
  const code = `console.log(Object.keys(require(${JSON.stringify(require.resolve('../..'))})).join())`;
  const env = { ...process.env, LD_BIND_NOW: '1', ASAN_OPTIONS: 'detect_leaks=0' };
  assert.match(String(execFileSync(process.execPath, ['-e', code], { env })), /StringBuilder/);
});

test('a module that cannot be loaded says what it needs', (t) => {
  const root = path.join(__dirname, '../..'), folder = fs.mkdtempSync(path.join(os.tmpdir(), 'module-'));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  fs.mkdirSync(path.join(folder, 'quarvel.node'));  // stands for one that the host refuses
  for (const [error, advice] of [
    ['compiled using NODE_MODULE_VERSION 137. Please try npm rebuild', /was built for Node\.js 24, and this is v/],
    ['libtommath.so.1: cannot open shared object file: No such file or directory', /libtommath\.so\.1 is missing.*apt-get install/],
  ]) {
    fs.writeFileSync(path.join(folder, 'quarvel.node/index.js'), `throw new Error("${error}");`);
    const { stderr } = spawnSync(process.execPath, [root], { env: { ...process.env, QUARVEL_BUILD: path.relative(root, folder) }, encoding: 'utf8' });
    assert.match(stderr, advice);
  }
});

test('every class can be imported by its name', async () => {
  const quarvel = require('../..');
  const { default: whole, ...named } = await import('../../index.js');
  assert.equal(whole, quarvel);
  for (const name of Object.keys(quarvel)) assert.equal(named[name], quarvel[name], `${name} is not in the list of index.js`);
});

test('what shows an object shows no secrets', () => {
  const { Http, MailMan, OAuth2 } = require('../..');
  const { inspect } = require('node:util');
  for (const [Class, names] of [[Http, ['Password', 'AuthToken']], [MailMan, ['SmtpPassword', 'PopPassword']], [OAuth2, ['ClientSecret', 'AccessToken']]]) {
    const object = new Class();
    for (const name of names) object[name] = 'sesame';
    assert.equal(object[names[1]], 'sesame');
    assert.doesNotMatch(inspect(object) + JSON.stringify(object), /sesame/, Class.name);
    assert.match(inspect(object), /LastMethodSuccess/);
  }
});

test('what shows a used object shows no login, token or cookie', async (t) => {
  const { Http, HttpRequest, HttpResponse, OAuth1, Rest, Socket, Upload } = require('../..');
  const { inspect } = require('node:util');
  const server = require('node:http').createServer((request, response) => response.setHeader('Set-Cookie', 'id=sesame').end());
  await new Promise((done) => server.listen(0, '127.0.0.1', done));
  t.after(() => (server.closeAllConnections(), server.close()));
  const { port } = server.address();
  const run = (task) => new Promise((done) => task.Run(done));

  const http = Object.assign(new Http(), { AuthToken: 'sesame' }), request = new HttpRequest(), response = new HttpResponse();
  request.AddHeader('X-Api-Key', 'sesame');
  response.LoadTaskResult(await run(http.SynchronousRequestAsync('127.0.0.1', port, false, request)));
  const rest = Object.assign(new Rest(), { Authorization: 'Bearer sesame' });
  await run(rest.ConnectAsync('127.0.0.1', port, false, false));
  await run(rest.FullRequestNoBodyAsync('GET', '/'));
  const upload = Object.assign(new Upload(), { Hostname: '127.0.0.1', Port: port });
  await run(upload.BlockingUploadAsync());
  const oauth = Object.assign(new OAuth1(), { OauthUrl: 'http://a.test/', ConsumerKey: 'a', ConsumerSecret: 'b', Token: 'sesame', TokenSecret: 'c' });
  oauth.Generate();
  const socket = Object.assign(new Socket(), { KeepSessionLog: true });
  await run(socket.ConnectAsync('127.0.0.1', port, false, 5000));
  await run(socket.SendStringAsync('Cookie: sesame'));

  const shown = { LastHeader: http, LastResponseHeader: http, EntireHeader: request, Header: response, FullMime: response, LastRequestHeader: rest,
    ResponseHeader: rest, AuthorizationHeader: oauth, SessionLog: socket };
  for (const [name, object] of [...Object.entries(shown), ['ResponseHeader', upload]]) {
    assert.match(object[name], /sesame/, name);
    assert.doesNotMatch(inspect(object) + JSON.stringify(object), /sesame/, name);
  }
});
