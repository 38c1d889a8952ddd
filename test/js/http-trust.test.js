'use strict';

// What Http asks of others' certificates, and how it signs in.

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { execFileSync } = require('node:child_process');
const { createHash } = require('node:crypto');
const { BinData, Cert, Hashtable, Http, JsonObject, Jwt, PrivateKey, PublicKey, SecureString } = require('../..');
const { certificate, serve, startServer } = require('./servers');

const folder = (t) => {
  const made = fs.mkdtempSync(path.join(os.tmpdir(), 'trust-test-'));
  t.after(() => fs.rmSync(made, { recursive: true }));
  return made;
};
const openssl = (cwd, line) =>
  execFileSync('openssl', line.split(' '), { cwd, env: { ...process.env, LD_PRELOAD: '' }, stdio: ['ignore', 'pipe', 'pipe'] });
const tlsServer = (t, key, cert, chain = '') => serve(t, ({ key, cert }) => https.createServer({ key, cert }, (_, answer) => answer.end()),
  { key: fs.readFileSync(key, 'utf8'), cert: fs.readFileSync(cert, 'utf8') + chain });

test('a responder tells whether a server\'s certificate was revoked', async (t) => {
  const dir = folder(t);
  const issue = (name, serial, ...more) => openssl(dir, ['req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes', `-subj /CN=${name}`,
    `-keyout ${name}.key -out ${name}.pem -set_serial ${serial}`, ...more].join(' '));
  issue('ca', 1, '-addext basicConstraints=critical,CA:TRUE');
  issue('stranger', 1);
  fs.writeFileSync(path.join(dir, 'index'), ['V\t401231235959Z\t\t02\tunknown\t/CN=good', 'R\t401231235959Z\t260101000000Z\tF3\tunknown\t/CN=revoked', ''].join('\n'));
  const responder = (signer) => startServer(t, 'openssl', (port) => ['ocsp', '-port', port, '-index', 'index', '-CA', 'ca.pem', '-rsigner', `${signer}.pem`, '-rkey', `${signer}.key`],
    { cwd: dir, ready: /waiting for/i });
  const honest = await responder('ca'), liar = await responder('stranger');
  const server = async (name, serial, port) => {
    issue(name, serial, `-CA ca.pem -CAkey ca.key -addext authorityInfoAccess=OCSP;URI:http://127.0.0.1:${port}/`);
    return (await tlsServer(t, path.join(dir, `${name}.key`), path.join(dir, `${name}.pem`), fs.readFileSync(path.join(dir, 'ca.pem'), 'utf8'))).port;
  };
  const good = await server('good', 2, honest.port), revoked = await server('revoked', 0xF3, honest.port);
  const http = new Http();
  Object.assign(http, { AuthToken: 's3cret', CookieDir: 'memory' });
  http.SetRequestHeader('X-Secret', 's3cret');
  assert.equal(http.OcspCheck('localhost', good), 0, http.LastErrorText);
  assert.doesNotMatch(http.LastHeader, /s3cret/);
  assert.equal(http.OcspCheck(`https://localhost:${revoked}/`, revoked), 1, http.LastErrorText);
  assert.match(http.LastErrorText, /SHOULD be a domain/);
  assert.equal(http.OcspCheck('localhost', await server('fooled', 2, liar.port)), -1);
  assert.match(http.LastErrorText, /signed neither by the certificate's issuer/);
  assert.equal(http.OcspCheck('localhost', await server('alone', 2, 1)), -1);
  assert.match(http.LastErrorText, /POST to OCSP URL failed\./);

  // A certificate that was looked at is not trusted from then on.
  assert.match(http.GetServerSslCert('localhost', good).SubjectDN, /CN=good/);
  assert.equal(http.GetServerSslCert('localhost', honest.port), null);
  assert.equal(http.QuickGetObj(`https://localhost:${good}/`), null);

  // The same by hand
  const details = new JsonObject(), request = new BinData(), reply = new BinData(), json = new JsonObject();
  const hash = { hashAlg: 'sha256', issuerNameHash: 'q80=', issuerKeyHash: 'EjQ=', serialNumber: 'F3' };
  details.Load(JSON.stringify({ request: [{ cert: hash }, { cert: { ...hash, hashAlg: '', serialNumber: '02' } }] }));
  assert.ok(http.CreateOcspRequest(details, request), http.LastErrorText);
  request.WriteFile(path.join(dir, 'request'));
  const shown = openssl(dir, 'ocsp -req_text -reqin request').toString();
  assert.match(shown, /sha256[^]*ABCD[^]*1234[^]*F3[^]*sha1[^]*02[^]*Acceptable OCSP Responses:\s+Basic OCSP Response/i);
  details.Load('{"request":[{"cert":{"hashAlg":"sha1"}}]}');
  assert.equal(http.CreateOcspRequest(details, request), false);
  assert.match(http.LastErrorText, /No request\[i\]\.cert\.issuerNameHash[^]*Invalid JSON\./);
  reply.AppendEncoded('30030A0103', 'hex');
  assert.deepEqual([http.ParseOcspReply(reply, json), json.IntOf('responseStatus'), http.ParseOcspReply(new BinData(), json)], [3, 3, -1]);
});

test('time stamps are asked for and checked', (t) => {
  const dir = folder(t), http = new Http(), request = new BinData(), reply = new BinData(), authority = new Cert();
  openssl(dir, 'req -x509 -newkey rsa:2048 -nodes -subj /CN=tsa -keyout tsa.key -out tsa.pem -addext extendedKeyUsage=critical,timeStamping');
  fs.writeFileSync(path.join(dir, 'conf'), ['[tsa]', 'serial = serial', 'signer_digest = sha256', 'default_policy = 1.2.3', 'other_policies = 1.2.4',
    'digests = sha256', 'ess_cert_id_alg = sha256', ''].join('\n'));
  authority.LoadPem(fs.readFileSync(path.join(dir, 'tsa.pem'), 'utf8'));
  const digest = createHash('sha256').update('text').digest('base64');
  const answer = (...how) => {
    assert.ok(http.CreateTimestampRequest(...how, request), http.LastErrorText);
    request.WriteFile(path.join(dir, 'query'));
    const shown = openssl(dir, 'ts -query -in query -text').toString();
    openssl(dir, 'ts -reply -config conf -section tsa -queryfile query -signer tsa.pem -inkey tsa.key -out reply');
    reply.LoadFile(path.join(dir, 'reply'));
    return [shown, http.VerifyTimestampReply(reply, authority)];
  };
  let [shown, status] = answer('SHA-256', digest, '1.2.4', true, true);
  assert.match(shown, /Hash Algorithm: sha256[^]*Policy OID: 1\.2\.4\s+Nonce: 0x\w{24}\s+Certificate required: yes/);
  assert.deepEqual([status, http.LastJsonData().StringOf('timestampReply.pkiStatus.meaning')], [0, 'granted']);
  // Who signs the same time with an ordinary certificate dates back as he likes.
  openssl(dir, 'ts -reply -in reply -token_out -out token');
  openssl(dir, 'cms -verify -noverify -inform DER -in token -out info');
  openssl(dir, 'req -x509 -newkey rsa:2048 -nodes -subj /CN=ann -keyout ann.key -out ann.pem');
  for (const [signer, expected] of [['tsa', 0], ['ann', -2]]) {
    openssl(dir, `cms -sign -binary -nodetach -in info -econtent_type 1.2.840.113549.1.9.16.1.4 -signer ${signer}.pem -inkey ${signer}.key -outform DER -out own`);
    const token = fs.readFileSync(path.join(dir, 'own')), size = Buffer.alloc(2);
    size.writeUInt16BE(token.length + 5);
    const own = new BinData();
    own.AppendBinary(Buffer.concat([Buffer.from('3082', 'hex'), size, Buffer.from('3003020100', 'hex'), token]));
    assert.equal(http.VerifyTimestampReply(own, new Cert()), expected, http.LastErrorText);
  }
  const changed = reply.GetBinary();
  changed[changed.length - 9] ^= 1;
  reply.LoadBinary(changed);
  assert.equal(http.VerifyTimestampReply(reply, authority), -2);
  assert.equal(http.CreateTimestampRequest('sha256', 'no base64!', '', false, false, request), false);
  assert.match(http.LastErrorText, /The digest is no base64\./);
  [shown, status] = answer('sha256', digest, '1.2.5', false, false);
  assert.match(shown, /Nonce: unspecified\s+Certificate required: no/);
  assert.deepEqual([status, http.LastJsonData().StringOf('timestampReply.pkiStatus.meaning')], [2, 'rejection']);
});

test('a service account\'s certificate gives an access token', async (t) => {
  const { port, said } = await serve(t, () => http.createServer((request, response) => {
    let body = '';
    request.on('data', (part) => (body += part));
    request.on('end', () => {
      tell({ url: request.url, authorization: request.headers.authorization, body });
      response.writeHead(request.url === '/none' ? 200 : 400);
      response.end(request.url === '/none' ? '{}' : '{ "access_token" : "t0ken", "expires_in": 3600 }');
    });
  }));
  const key = new PrivateKey(), cert = new Cert(), publicKey = new PublicKey(), claims = new Hashtable();
  key.LoadPem(fs.readFileSync(certificate('server.key'), 'utf8'));
  cert.LoadPem(fs.readFileSync(certificate('server.pem'), 'utf8'));
  const http = Object.assign(new Http(), { Login: 'zoe', Password: 's3cret', BasicAuth: true });
  claims.AddStr('iss', 'me@test');
  assert.equal(http.G_SvcOauthAccessToken2(claims, 3600, cert), null);
  assert.match(http.LastErrorText, /Missing scope param[^]*Missing required params/);
  claims.AddStr('scope', 'https://a.test/all","admin":"');
  const aud = `http://127.0.0.1:${port}/token`;
  claims.AddStr('aud', aud);
  assert.equal(http.G_SvcOauthAccessToken2(claims, 3600, cert), null);  // without a key
  cert.SetPrivateKey(key);
  assert.equal(http.G_SvcOauthAccessToken2(claims, 3600, cert), 't0ken', http.LastErrorText);
  const [{ url, authorization, body }] = await said(1);
  const form = new URLSearchParams(body);
  assert.deepEqual([url, authorization, form.get('grant_type')], ['/token', undefined, 'urn:ietf:params:oauth:grant-type:jwt-bearer']);
  publicKey.LoadPem(key.GetPem());
  const told = JSON.parse(new Jwt().VerifyJwtPk(form.get('assertion'), publicKey));
  assert.deepEqual({ ...told, exp: 0, iat: 0 }, { iss: 'me@test', scope: 'https://a.test/all","admin":"', aud, exp: 0, iat: 0 });
  assert.ok(told.exp - told.iat === 3600 && Math.abs(told.iat - Date.now() / 1000) < 10);
  assert.ok(!http.LastErrorText.includes(form.get('assertion').split('.')[2]));
  claims.AddStr('aud', `http://127.0.0.1:${port}/none`);
  assert.equal(http.G_SvcOauthAccessToken2(claims, 3600, cert), null);
});

test('a kept connection gives nobody the login of another', async (t) => {
  const { port } = await serve(t, (tls) => https.createServer(tls, ({ url, headers: { authorization } }, answer) => {
    const asks = url !== '/' && !authorization;
    answer.writeHead(asks ? 401 : 200, asks ? { 'WWW-Authenticate': 'Basic realm="x"', Connection: url === '/close' ? 'close' : 'keep-alive' } : {});
    answer.end(authorization ?? 'nobody');
  }), { key: fs.readFileSync(certificate('server.key'), 'utf8'), cert: fs.readFileSync(certificate('server.pem'), 'utf8') });
  for (const page of ['login', 'close']) {
    const http = Object.assign(new Http(), { RequireSslCertVerify: false, DigestAuth: true });
    const asked = [['', '', ''], ['zoe', 's3cret', page], ['', '', ''], ['bob', 'other', '']].map(([Login, Password, path]) =>
      Object.assign(http, { Login, Password }).QuickGetStr(`https://localhost:${port}/${path}`));
    assert.deepEqual(asked, ['nobody', `Basic ${btoa('zoe:s3cret')}`, 'nobody', 'nobody'], page);
  }
});

test('a TLS session goes on with the client certificate that it began with, or not at all', async (t) => {
  const key = certificate('server.key'), pem = certificate('server.pem');
  const { port } = await startServer(t, 'openssl', (port) => ['s_server', '-accept', port, '-cert', pem, '-key', key, '-tls1_2', '-no_ticket', '-www', '-verify', '1'],
    { ready: /ACCEPT/ });
  const http = Object.assign(new Http(), { RequireSslCertVerify: false }), cert = new Cert(), privateKey = new PrivateKey();
  const known = () => /(New|Reused), [^]*(no client certificate|Client certificate)/.exec(http.QuickGetStr(`https://localhost:${port}/`))?.slice(1);
  cert.LoadPem(fs.readFileSync(pem, 'utf8'));
  privateKey.LoadPem(fs.readFileSync(key, 'utf8'));
  assert.ok(cert.SetPrivateKey(privateKey) && http.SetSslClientCert(cert), http.LastErrorText);
  assert.deepEqual([known(), known()], [['New', 'Client certificate'], ['Reused', 'Client certificate']]);
  assert.equal(http.SetSslClientCert(new Cert()), false);
  assert.deepEqual(known(), ['New', 'no client certificate']);

  // What comes along with a client's certificate vouches for no server.
  const files = ['client.pem', 'client.key', 'root.pem'].map((name) => fs.readFileSync(certificate(name), 'utf8'));
  http.RequireSslCertVerify = true;
  assert.ok(http.SetSslClientCertPem(files.join(''), ''), http.LastErrorText);
  assert.equal(http.QuickGetStr(`https://localhost:${port}/`), null);
  assert.equal(http.ConnectFailReason, 106);
});

test('a sign-in to SharePoint leaves a cookie for later requests', async (t) => {
  const { port } = await serve(t, () => http.createServer((request, response) => {
    request.resume();
    const call = `${request.method} ${request.url}`, { authorization, cookie } = request.headers;
    const answers = {
      'GET /team/': [401, '', { 'WWW-Authenticate': 'IDCRL Type="BPOSIDCRL", EndPoint="/_vti_bin/idcrl.svc/"' }],
      'POST /GetUserRealm.srf': [200, '{}'],
      'POST /extSTS.srf': [200, '<a><wsse:BinarySecurityToken xmlns:wsse="w">t=T0KEN</wsse:BinarySecurityToken></a>'],
      'GET /team/_vti_bin/idcrl.svc/': [authorization === 'BPOSIDCRL t=T0KEN' ? 200 : 403, '', { 'Set-Cookie': 'SPOIDCRL=s3same; path=/' }],
    };
    const [status, body, headers] = answers[call] ?? [200, `${cookie} ${authorization}`];
    response.writeHead(status, headers).end(body);
  }));
  const dir = folder(t), url = `http://127.0.0.1:${port}`;
  fs.mkdirSync(path.join(dir, 'quarvel'));
  fs.writeFileSync(path.join(dir, 'quarvel/settings'), `[CURRENT_USER/Software/quarvel/ServiceHosts]\nSharePointLogin = ${url}\n`);
  process.env.XDG_CONFIG_HOME = dir;
  t.after(() => delete process.env.XDG_CONFIG_HOME);
  const http = new Http(), password = new SecureString();
  password.Append('s3cret');
  assert.equal(http.SharePointOnlineAuth(`${url}/elsewhere/`, 'zoe@test', password, new JsonObject()), false);
  assert.ok(http.SharePointOnlineAuth(`${url}/team/`, 'zoe@test', password, new JsonObject()), http.LastErrorText);
  assert.doesNotMatch(http.LastErrorText, /s3cret|T0KEN/);
  assert.deepEqual([http.CookieDir, http.HasRequestHeader('Authorization')], ['memory', false]);
  assert.equal(http.QuickGetStr(`${url}/files`), 'SPOIDCRL=s3same undefined');
});
