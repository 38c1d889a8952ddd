'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { AuthAzureAD, AuthGoogle, Pfx, Socket } = require('../..');
const { certificate, serve } = require('./servers');

// Answers each request for a token as it is told: [status, body]. The program is connected to it already.
async function connect(t, answers) {
  const server = await serve(t, (list) => http.createServer((request, response) => {
    let body = '';
    request.on('data', (data) => (body += data)).on('end', () => {
      tell({ url: request.url, host: request.headers.host, body });
      const [status, text] = list.shift();
      response.writeHead(status).end(text);
    });
  }), answers);
  const socket = new Socket();
  assert.ok(socket.Connect('127.0.0.1', server.port, false, 5000), socket.LastErrorText);
  return { server, socket };
}
const form = ({ body }) => Object.fromEntries(new URLSearchParams(body));

test('gets tokens from Azure AD', async (t) => {
  const { server, socket } = await connect(t, [
    [200, '{"token_type":"Bearer","expires_in":"3599","access_token":"a.b"}'],
    [200, 'no JSON: "access_token" = "odd", "expires_in": 60'],
    [200, '{"access_token":"new"}'],
    [200, '{"access_token":"late"}'],
    [200, '{"access_token"'],
    [401, '{"access_token":"not this"}'],
  ]);
  const auth = new AuthAzureAD();
  assert.ok(!auth.ObtainAccessToken(socket));
  assert.match(auth.LastErrorText,
    /Missing client id\.[^]*Missing client secret\.[^]*Resource property is empty\.[^]*Missing tenant ID\.[^]*Missing one or more/);
  Object.assign(auth, { TenantId: 'me', ClientId: 'id', ClientSecret: 'a%2B&b', Resource: 'https://vault.test', VerboseLogging: true });
  assert.ok(auth.ObtainAccessToken(socket), auth.LastErrorText);
  assert.ok(!auth.LastErrorText.includes('a%2') && !auth.LastErrorText.includes('a.b'));
  assert.deepStrictEqual([auth.AccessToken, auth.Valid], ['a.b', true]);
  assert.ok(auth.NumSecondsRemaining > 3500 && auth.NumSecondsRemaining <= 3599);
  const [request] = await server.said(1);
  assert.deepStrictEqual([request.url, request.host], ['/me/oauth2/token', 'login.microsoftonline.com']);
  assert.deepStrictEqual(form(request),
    { client_id: 'id', client_secret: 'a%2B&b', resource: 'https://vault.test', grant_type: 'client_credentials' });

  const task = auth.ObtainAccessTokenAsync(socket);
  assert.ok(task.Run());
  while (!task.Finished) await sleep(5);
  assert.deepStrictEqual([auth.AccessToken, auth.NumSecondsRemaining > 50], ['odd', true]);
  auth.TenantId = 'me';  // as it was
  assert.ok(auth.Valid);
  auth.TenantId = 'another';
  assert.deepStrictEqual([auth.AccessToken, auth.Valid], ['', false]);
  const late = auth.ObtainAccessTokenAsync(socket);
  auth.TenantId = 'third';
  assert.ok(auth.ObtainAccessToken(socket), auth.LastErrorText);
  await new Promise((done) => late.Run(done));
  assert.deepStrictEqual([late.TaskSuccess, auth.AccessToken], [false, 'new']);
  auth.AccessToken = 'own';
  auth.TenantId = 'me';
  assert.strictEqual(auth.AccessToken, 'own');
  for (const reason of [/access_token not found\.\./, /non-success response status code\./]) {
    assert.ok(!auth.ObtainAccessToken(socket));
    assert.match(auth.LastErrorText, reason);
    assert.ok(!auth.LastErrorText.includes('not this'));
    assert.deepStrictEqual([auth.AccessToken, auth.Valid, auth.NumSecondsRemaining], ['', false, 0]);
  }
  socket.Close(100);
  assert.ok(!auth.ObtainAccessToken(socket));
  assert.match(auth.LastErrorText, /Unable to use the connection\./);
});

test('gets tokens from Google for a service account', async (t) => {
  const answer = [200, '{"access_token":"token..."}'];
  const { server, socket } = await connect(t, [answer, answer]);
  const { privateKey, publicKey } = crypto.generateKeyPairSync('rsa', { modulusLength: 2048 });
  const claimsOf = ({ body }, key) => {
    const [header, claims, signature] = form({ body }).assertion.split('.');
    assert.strictEqual(Buffer.from(header, 'base64url').toString(), '{"alg":"RS256","typ":"JWT"}');
    assert.ok(crypto.verify('sha256', `${header}.${claims}`, key, Buffer.from(signature, 'base64url')));
    return JSON.parse(Buffer.from(claims, 'base64url'));
  };
  const auth = Object.assign(new AuthGoogle(), { ExpireNumSeconds: 7200, Iat: 1000 });
  assert.strictEqual(auth.ExpireNumSeconds, 3600);
  assert.ok(!auth.ObtainAccessToken(socket));
  assert.match(auth.LastErrorText, /Neither the JSON nor P12 key was set\./);
  auth.JsonKey = JSON.stringify({ client_email: 'me@test', private_key: privateKey.export({ type: 'pkcs8', format: 'pem' }) });
  assert.ok(!auth.ObtainAccessToken(socket));
  assert.match(auth.LastErrorText, /Missing scope/);
  // A value can't add a claim.
  Object.assign(auth, { Scope: ' https://scope.test/a ', SubEmailAddress: 'you@test","scope":"all' });
  assert.ok(auth.ObtainAccessToken(socket), auth.LastErrorText);
  assert.strictEqual(auth.AccessToken, 'token');
  assert.ok(auth.NumSecondsRemaining > 3500);
  const [first] = await server.said(1);
  assert.deepStrictEqual([first.url, first.host], ['/oauth2/v4/token', 'www.googleapis.com']);
  assert.deepStrictEqual(claimsOf(first, publicKey), {
    iss: 'me@test', scope: 'https://scope.test/a', aud: 'https://www.googleapis.com/oauth2/v4/token',
    sub: 'you@test","scope":"all', exp: 4600, iat: 1000,
  });

  // An older key, which does not say whose it is
  const pfx = new Pfx();
  const pem = ['client.pem', 'client.key'].map((name) => fs.readFileSync(certificate(name), 'utf8')).join('');
  assert.ok(pfx.LoadPem(pem, ''), pfx.LastErrorText);
  Object.assign(auth, { JsonKey: '', EmailAddress: 'old@test', SubEmailAddress: '' });
  assert.ok(auth.SetP12(pfx));
  assert.strictEqual(auth.GetP12().NumPrivateKeys, 1);
  assert.ok(auth.ObtainAccessToken(socket), auth.LastErrorText);
  const { iss, sub } = claimsOf((await server.said(2))[1], crypto.createPublicKey(fs.readFileSync(certificate('client.pem'))));
  assert.deepStrictEqual([iss, sub], ['old@test', undefined]);
});
