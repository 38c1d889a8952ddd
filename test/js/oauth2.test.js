'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const net = require('node:net');
const os = require('node:os');
const path = require('node:path');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { OAuth2, Socket } = require('../..');
const { freePort, serve, startServer } = require('./servers');

const states = { waiting: 1, exchanging: 2, succeeded: 3, denied: 4, failed: 5 };
const ended = async (oauth) => {
  const task = oauth.MonitorAsync();
  assert.ok(task.Run());
  while (!task.Finished) await sleep(10);
  return oauth.AuthFlowState;
};
const params = (url) => new URL(url).searchParams;

// What a token server got, and answers as it is told: { status, type, body }.
const tokenServer = (t, answers) => serve(t, (list) => http.createServer((request, response) => {
  let body = '';
  request.on('data', (data) => (body += data)).on('end', () => {
    tell({ method: request.method, url: request.url, headers: request.headers, body });
    const { status = 200, type = 'application/json', body: text } = list.length > 1 ? list.shift() : list[0];
    response.writeHead(status, { 'Content-Type': type }).end(typeof text === 'string' ? text : JSON.stringify(text));
  });
}), answers);
// The browser comes back with a code. `change` spoils its query.
const comeBack = (url, change = {}) => {
  const query = new URLSearchParams({ code: 'the/code', state: params(url).get('state'), ...change });
  return fetch(`${params(url).get('redirect_uri')}?${query}`);
};

test('signs a user in with PKCE, and refreshes the token', async (t) => {
  const program = path.join(__dirname, '../../node_modules/oauth2-mock-server/dist/oauth2-mock-server.mjs');
  const { port } = await startServer(t, process.execPath, (free) => [program, '-a', '127.0.0.1', '-p', free]);
  for (const method of ['S256', 'plain']) {
    const oauth = Object.assign(new OAuth2(), {
      AuthorizationEndpoint: `http://127.0.0.1:${port}/authorize`,
      TokenEndpoint: ` http://127.0.0.1:${port}/token `,
      ClientId: 'client', ClientSecret: 'se%2Fcret', Scope: 'openid e-mail', CodeChallenge: true, CodeChallengeMethod: method,
      IncludeNonce: true, NonceLength: 0,
    });
    const url = oauth.StartAuth();
    assert.strictEqual(oauth.AuthFlowState, states.waiting);
    // With "plain" the challenge is the secret itself.
    assert.strictEqual(oauth.LastErrorText.includes(params(url).get('code_challenge')), method === 'S256');
    assert.match(params(url).get('nonce'), /^[0-9A-F]{8}$/);
    assert.strictEqual(params(url).get('scope'), 'openid e-mail');
    const page = await fetch(url);  // the server sends it on to our own page
    assert.match(await page.text(), /^You are signed in/);
    assert.strictEqual(await ended(oauth), states.succeeded, oauth.FailureInfo);
    const first = oauth.AccessToken;
    assert.strictEqual(first.split('.').length, 3);
    assert.strictEqual(oauth.TokenType, 'Bearer');
    assert.strictEqual(JSON.parse(oauth.AccessTokenResponse).access_token, first);
    assert.ok(oauth.GetRedirectRequestParam('CODE'));
    assert.strictEqual(oauth.GetRedirectRequestParam('none'), null);
    for (const secret of [oauth.GetRedirectRequestParam('code'), 'cret']) assert.ok(!oauth.FailureInfo.includes(secret));
    assert.ok(oauth.RefreshAccessToken(), oauth.LastErrorText);
    assert.ok(oauth.AccessToken);
  }
});

test('sends what providers want, and reads what they answer', async (t) => {
  const server = await tokenServer(t, [
    { body: { data: { access_token: 'access-1', refresh_token: 'refresh-1', token_type: 'x' } } },
    { body: { access_token: 'access-2' } },                                      // the refresh token stays
    { status: 503, type: 'text/html', body: 'try later' },
    { type: 'text/plain', body: 'access_token=access-3&refresh_token=refresh-3' },
  ]);
  const file = path.join(fs.mkdtempSync(path.join(os.tmpdir(), 'quarvel-')), 'debug.txt');
  t.after(() => fs.rmSync(path.dirname(file), { recursive: true }));
  const oauth = Object.assign(new OAuth2(), {
    AuthorizationEndpoint: 'https://provider.test/authorize?tenant=1', TokenEndpoint: `http://127.0.0.1:${server.port}/token?v=2`,
    ClientId: 'me & you', ClientSecret: '100%2F', Resource: 'res', DebugLogFilePath: file, VerboseLogging: true,
  });
  oauth.AddAuthQueryParam('prompt', 'a b');
  oauth.AddTokenQueryParam('extra', '1');
  oauth.SetRefreshHeader('X-One', '1');
  oauth.SetRefreshHeader('X-One', '2');
  const url = oauth.StartAuth();
  assert.ok(url.startsWith('https://provider.test/authorize?tenant=1&response_type=code&'));
  assert.ok(url.endsWith('&prompt=a%20b'));
  await comeBack(url);
  assert.strictEqual(await ended(oauth), states.succeeded);
  assert.deepStrictEqual([oauth.AccessToken, oauth.RefreshToken, oauth.TokenType], ['access-1', 'refresh-1', 'x']);
  const form = Object.fromEntries(new URLSearchParams((await server.said(1))[0].body));
  assert.deepStrictEqual(form, {
    code: 'the/code', client_id: 'me & you', client_secret: '100%2F', redirect_uri: params(url).get('redirect_uri'), scope: '',
    grant_type: 'authorization_code', resource: 'res', extra: '1',
  });

  assert.ok(oauth.RefreshAccessToken());
  assert.deepStrictEqual([oauth.AccessToken, oauth.RefreshToken], ['access-2', 'refresh-1']);
  assert.ok(!oauth.RefreshAccessToken());
  assert.deepStrictEqual([oauth.AccessToken, oauth.RefreshToken], ['', 'refresh-1']);
  assert.match(oauth.FailureInfo, /Response status code: 503[^]*try later/);
  oauth.UseBasicAuth = true;
  oauth.UncommonOptions = 'OAUTH2_REFRESH_NO_SCOPE';
  assert.ok(oauth.RefreshAccessToken());
  assert.deepStrictEqual([oauth.AccessToken, oauth.RefreshToken], ['access-3', 'refresh-3']);
  assert.doesNotMatch(oauth.FailureInfo, /503/);
  const [, refresh, , basic] = await server.said(4);
  assert.strictEqual(refresh.headers['x-one'], '1, 2');
  assert.strictEqual(refresh.body, 'refresh_token=refresh-1&scope=&grant_type=refresh_token&client_id=me+%26+you&client_secret=100%252F');
  assert.strictEqual(basic.body, 'refresh_token=refresh-1&grant_type=refresh_token');
  assert.strictEqual(basic.headers.authorization, `Basic ${Buffer.from('me & you:100%2F').toString('base64')}`);

  const written = fs.readFileSync(file, 'utf8');
  assert.match(written, /receivedStartLine: GET \/\?code=\*\*\*&state=/);
  for (const secret of ['the/code', 'the%2Fcode', '100%2F', '100%252F', 'access-2', 'refresh-1', 'refresh-3']) assert.ok(!written.includes(secret), secret);
});

test('refreshes take turns, and keep what the program sets meanwhile', async (t) => {
  // Each refresh token is good for one use; whoever shows an old one is signed out.
  const server = await serve(t, () => {
    let next = 0;
    return http.createServer((request, response) => {
      let body = '';
      tell('asked');
      request.on('data', (data) => (body += data)).on('end', () => setTimeout(() => {
        const valid = new URLSearchParams(body).get('refresh_token') === `r${next}`;
        next = valid ? next + 1 : NaN;
        response.writeHead(valid ? 200 : 400, { 'Content-Type': 'application/json' })
          .end(JSON.stringify(valid ? { access_token: `a${next}`, refresh_token: `r${next}` } : { error: 'invalid_grant' }));
      }, 50));
    });
  });
  const oauth = Object.assign(new OAuth2(), { TokenEndpoint: `http://127.0.0.1:${server.port}/`, RefreshToken: 'r0' });
  const run = (task) => new Promise((done) => task.Run(() => done(task.GetResultBool())));
  const refresh = () => run(oauth.RefreshAccessTokenAsync());
  assert.deepStrictEqual(await Promise.all([refresh(), refresh(), refresh()]), [true, true, true], oauth.LastErrorText);
  assert.deepStrictEqual([oauth.AccessToken, oauth.RefreshToken], ['a3', 'r3']);
  const last = refresh();
  await server.said(4);
  oauth.RefreshToken = 'mine';
  assert.ok(await last);
  assert.deepStrictEqual([oauth.AccessToken, oauth.RefreshToken], ['a4', 'mine']);
  oauth.RefreshToken = 'r4';
  const tasks = [1, 2].map(() => oauth.RefreshAccessTokenAsync());
  oauth.RefreshToken = 'of somebody else';
  assert.deepStrictEqual(await Promise.all(tasks.map(run)), [true, true], oauth.LastErrorText);
  assert.deepStrictEqual([oauth.AccessToken, oauth.RefreshToken], ['a6', 'of somebody else']);
});

test('ends each flow with its reason', async (t) => {
  const server = await tokenServer(t, [{ status: 400, body: { error: 'invalid_grant' } }]);
  const start = () => {
    const oauth = Object.assign(new OAuth2(), {
      AuthorizationEndpoint: 'https://provider.test/', TokenEndpoint: `http://127.0.0.1:${server.port}/`, RedirectDenyHtml: 'No: ü',
    });
    return { oauth, url: oauth.StartAuth() };
  };
  const raw = async (url, text) => {
    const socket = net.connect(new URL(params(url).get('redirect_uri')).port, '127.0.0.1');
    socket.on('error', () => {}).end(text);
    let answer = '';
    for await (const data of socket) answer += data;
    return answer;
  };
  const state = (url) => params(url).get('state');
  const cases = [
    ['the browser brings no code', (url) => comeBack(url, { code: '' }).then((page) => page.text()), 4, /^$/, 'No: ü'],
    ['a code of somebody else', (url) => comeBack(url, { state: 'x' }).then((page) => page.text()), 5, /state does not match/, 'No: ü'],
    ['a refusal', (url) => comeBack(url), 5, /code: \*\*\*[^]*Response status code: 400[^]*invalid_grant/],
    ['a broken connection', (url) => raw(url, 'GET /?code=1'), 5, /^Socket read start line failed, reason = 10$/],
    ['a header without end', (url) => raw(url, `GET / HTTP/1.1\r\n${'A: b\r\n'.repeat(20000)}`), 5, /too long/],
    ['an icon, then a form', (url) => {
      const form = `code=1&state=${state(url)}`;
      return raw(url, `GET /favicon.ico HTTP/1.1\r\nA: b\r\n\r\nPOST / HTTP/1.1\r\ncontent-length: ${form.length}\r\n\r\n${form}`);
    }, 5, /status code: 400/, /^HTTP\/1.1 200 OK\r\nContent-Type: image\/x-icon[^]*Content-Length: 434\r\n\r\nAAABAAEAEBAQ[^]*HTTP\/1.1 200 OK/],
    ['a cancel', (url, oauth) => oauth.Cancel(), 5, /^Application cancelled the OAuth2 authorization\.$/],
  ];
  for (const [name, act, expected, reason, answer] of cases) {
    const { oauth, url } = start();
    const got = await act(url, oauth);
    assert.strictEqual(await ended(oauth), expected, name);
    assert.match(oauth.FailureInfo, reason, name);
    if (answer) assert.ok(answer.test ? answer.test(got) : got === answer, `${name}: ${got}`);
  }

  // A new flow ends the one that is running, and takes its port.
  const { oauth, url } = start();
  oauth.ListenPort = Number(new URL(params(url).get('redirect_uri')).port);
  assert.strictEqual(params(oauth.StartAuth()).get('redirect_uri'), params(url).get('redirect_uri'), oauth.LastErrorText);
  assert.match(oauth.LastErrorText, /A listener background thread was already running/);
  oauth.Cancel();
});

test('listens where it is told, for this machine alone, until nobody wants it any more', async () => {
  const begin = (settings) => Object.assign(new OAuth2(), { AuthorizationEndpoint: 'https://provider.test/' }, settings);
  const busy = net.createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => busy.on('listening', resolve));
  const first = busy.address().port;
  const oauth = begin({ ListenPort: first, ListenPortRangeEnd: first + 20 });
  const port = Number(new URL(params(oauth.StartAuth()).get('redirect_uri')).port);
  busy.close();
  assert.ok(port > first && port <= first + 20);
  const listensAt = (host, at) => new Promise((resolve) => {
    const socket = net.connect(at, host);
    socket.on('connect', () => (socket.destroy(), resolve(true))).on('error', () => resolve(false));
  });
  const elsewhere = Object.values(os.networkInterfaces()).flat().find((one) => one.family === 'IPv4' && !one.internal);
  if (elsewhere) assert.strictEqual(await listensAt(elsewhere.address, port), false);
  oauth.Cancel();

  let forgotten = begin();
  const left = Number(new URL(params(forgotten.StartAuth()).get('redirect_uri')).port);
  forgotten = null;
  for (let i = 0; i < 100; ++i) {
    global.gc?.();
    await sleep(50);
    const probe = net.createServer();
    const free = await new Promise((resolve) => {
      probe.on('error', () => resolve(false)).listen(left, '127.0.0.1', () => probe.close(() => resolve(true)));
    });
    if (free || !global.gc) return;
  }
  assert.fail('The port stays taken.');
});

test('goes through a socket of the program', async (t) => {
  const server = await tokenServer(t, [{ body: { access_token: 'a' } }]);
  const socket = new Socket();
  const oauth = Object.assign(new OAuth2(), { TokenEndpoint: `http://127.0.0.1:${server.port}/`, RefreshToken: 'r' });
  assert.ok(oauth.UseConnection(socket));
  for (let i = 0; i < 2; ++i) assert.ok(oauth.RefreshAccessToken(), oauth.LastErrorText);
  assert.ok(socket.IsConnected);
  const other = await tokenServer(t, [{ body: { access_token: 'b' } }]), tunnel = new Socket();
  oauth.TokenEndpoint = `http://127.0.0.1:${other.port}/`;
  assert.ok(oauth.RefreshAccessToken(), oauth.LastErrorText);
  assert.strictEqual(oauth.AccessToken, 'b');  // and nothing of it reached the first one
  assert.ok(tunnel.Connect('127.0.0.1', server.port, false, 5000) && oauth.UseConnection(tunnel) && oauth.RefreshAccessToken());
  assert.strictEqual(oauth.AccessToken, 'a');  // one that the program has connected leads where it leads
  const throughTunnel = oauth.RefreshAccessTokenAsync();
  oauth.TokenEndpoint = `http://127.0.0.1:${await freePort()}/`;
  assert.ok(oauth.UseConnection(new Socket()));
  assert.ok(!oauth.RefreshAccessToken());
  assert.match(oauth.LastErrorText, /Failed to connect to token endpoint\./);
  assert.strictEqual(oauth.RefreshToken, 'r');
  assert.ok(throughTunnel.Run() && throughTunnel.TaskSuccess, throughTunnel.ResultErrorText);
  assert.strictEqual(oauth.AccessToken, 'a');
});
