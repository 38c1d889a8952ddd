'use strict';

const { after, test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const tls = require('node:tls');
const { execFileSync, spawnSync } = require('node:child_process');
const { Cert, CertStore, JsonObject, Mime, Pkcs11, Rsa, Socket, TrustedRoots, Vedor2 } = require('../..');
const { certificate, serve } = require('./servers.js');

const modulePath = '/usr/lib/softhsm/libsofthsm2.so';
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'pkcs11-'));
after(() => fs.rmSync(folder, { recursive: true }));
const file = (name) => path.join(folder, name);
const run = (program, ...args) =>
  execFileSync(program, args.map(String), { env: { ...process.env, LD_PRELOAD: '' }, stdio: ['ignore', 'pipe', 'pipe'] });

// A token with two certificates of one name, each with its own key, and one with an EC key.
fs.mkdirSync(file('tokens'));
fs.writeFileSync(file('conf'), `directories.tokendir = ${file('tokens')}\nlog.level = ERROR\n`);
process.env.SOFTHSM2_CONF = file('conf');
run('softhsm2-util', '--init-token', '--free', '--label', 'Ann', '--so-pin', '5678', '--pin', '12:34');
for (const [id, subject, options] of [
  ['01', '/O=Test/CN=Ann', ['-newkey', 'rsa:2048']],
  ['02', '/O=Test/CN=Ann', ['-newkey', 'rsa:2048']],
  ['03', '/O=Test/CN=Ann EC', ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256']],
]) {
  run('openssl', 'req', '-x509', '-nodes', '-days', 9, '-subj', subject, '-set_serial', `0xB0${id}`, ...options, '-outform', 'DER',
    '-addext', 'extendedKeyUsage=clientAuth,emailProtection', '-keyout', file(`${id}.pem`), '-out', file(`${id}.cer`));
  run('openssl', 'pkey', '-in', file(`${id}.pem`), '-outform', 'DER', '-out', file(`${id}.key`));
  for (const [type, ending] of [['privkey', 'key'], ['cert', 'cer']])
    run('pkcs11-tool', '--module', modulePath, '-l', '-p', '12:34', '--write-object', file(`${id}.${ending}`), '--type', type, '--id', id);
}
const x509 = (id) => new crypto.X509Certificate(fs.readFileSync(file(`${id}.cer`)));

const ok = (object, result) => (assert.ok(result, object.LastErrorText), result);
const openToken = () => {
  const token = new Pkcs11();
  token.SharedLibPath = modulePath;
  ok(token, token.Initialize());
  ok(token, token.OpenSession(-1, true));
  return token;
};
const logIn = () => {
  const token = openToken();
  ok(token, token.Login(1, '12:34'));
  return token;
};
const find = (token, part, value) => {
  const cert = new Cert();
  ok(token, token.FindCert(part, value, cert));
  return cert;
};
const bySerial = (token, id) => find(token, 'serial', x509(id).serialNumber.toLowerCase());
const sign = (cert, data = 'hello') => {
  const rsa = new Rsa();
  ok(rsa, rsa.SetX509Cert(cert, true));
  const signature = rsa.SignString(data, 'sha256');
  return signature.length ? signature : rsa.LastErrorText;
};
const verifies = (signature, id) => crypto.verify('sha256', Buffer.from('hello'), x509(id).publicKey, signature);

test('a module tells what it is, and which modules there are', () => {
  const token = new Pkcs11(), json = new JsonObject();
  assert.equal(token.Initialize(), false);
  assert.match(token.LastErrorText, /The SharedLibPath property is not yet set\./);
  ok(token, token.Discover(true, json));
  const { pkcs11 } = JSON.parse(json.Emit());
  assert.equal(pkcs11.filter(({ dll }) => dll.endsWith('libsofthsm2.so')).length, 1, json.Emit());

  token.SharedLibPath = file('conf');
  assert.equal(token.Discover(true, json), false);
  assert.match(token.LastErrorText, /Failed to load the PKCS11 module\./);
  token.SharedLibPath = modulePath;
  ok(token, token.Initialize());
  ok(token, token.Initialize());
  assert.match(token.LastErrorText, /Already initialized\./);
  ok(token, token.Discover(true, json));
  const report = JSON.parse(json.Emit()), [{ token: { label, flags, mechanism, rsa, freePublicMemory } }] = report.slot;
  assert.deepEqual([report.cryptokiVersion.major, label, freePublicMemory], [2, 'Ann', -1]);
  assert.ok(flags.includes('CKF_LOGIN_REQUIRED') && mechanism.includes('CKM_RSA_PKCS_PSS') && rsa.maxKeySize >= 4096);
});

test('each certificate signs with its own key', () => {
  const token = logIn();
  ok(token, token.FindAllCerts());
  assert.equal(token.NumCerts, 3);
  assert.ok(find(token, 'PrivateKey', '').HasPrivateKey());
  assert.equal(find(token, 'CN', 'Ann EC').SubjectCN, 'Ann EC');
  assert.equal(token.FindCert('CN', 'Bob', new Cert()), false);
  assert.equal(token.GetCert(3, new Cert()), false);
  for (const id of ['01', '02']) {
    const cert = bySerial(token, id);
    assert.ok(verifies(sign(cert), id));
    assert.equal(cert.ExportPrivateKey(), null);
  }
  ok(token, token.CloseSession());
  assert.equal(token.NumCerts, 0);
  assert.equal(token.CloseSession(), false);
});

test('messages are signed by keys on the token', () => {
  const token = logIn(), data = file('data');
  fs.writeFileSync(data, 'hello');
  for (const [id, settings] of [['01', {}], ['02', { SigningAlg: 'pss' }], ['03', {}]]) {
    const cms = Object.assign(new Vedor2(), { HashAlgorithm: 'sha256', ...settings });
    ok(cms, cms.SetSigningCert(bySerial(token, id)));
    const message = cms.OpaqueSignBytes(Buffer.from('hello'));
    ok(cms, message.length);
    const { stdout, stderr } = spawnSync('openssl', ['cms', '-verify', '-inform', 'DER', '-noverify'],
      { input: message, env: { ...process.env, LD_PRELOAD: '' } });
    assert.equal(String(stdout), 'hello', String(stderr));
  }
  const mime = new Mime();
  ok(mime, mime.SetBodyFromPlainText('hello'));
  ok(mime, mime.AddDetachedSignature(bySerial(token, '02')));
  const { status, stderr } = spawnSync('openssl', ['smime', '-verify', '-noverify'],
    { input: mime.GetMime(), env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(status, 0, String(stderr));
  token.CloseSession();
});

test('a TLS client shows the certificate, and the token proves it', async (t) => {
  const { port } = await serve(t, (files) => tls.createServer({
    cert: fs.readFileSync(files.cert), key: fs.readFileSync(files.key), requestCert: true, rejectUnauthorized: false,
  }, (socket) => socket.on('error', () => {}).end(socket.getPeerCertificate().serialNumber)),
  { cert: certificate('server.pem'), key: certificate('server.key') });
  const roots = new TrustedRoots(), token = logIn();
  ok(roots, roots.LoadPemFile(certificate('root.pem')));
  for (const id of ['02', '03']) {
    const socket = new Socket();
    ok(socket, socket.SetSslClientCert(bySerial(token, id)));
    ok(socket, socket.Connect('localhost', port, true, 20000));
    assert.equal(socket.ReceiveToEnd?.() ?? socket.ReceiveString(), x509(id).serialNumber);
  }
  token.CloseSession();
});

test('a login holds for everybody, and certificates outlive its end', () => {
  const first = openToken();
  assert.equal(first.Login(1, '0000'), false);
  assert.match(first.LastErrorText, /CKR_PIN_INCORRECT/);
  ok(first, first.Login(1, '{"user": "12:34"}'));
  assert.equal(first.Login(1, '12:34'), false);
  assert.match(first.LastErrorText, /User already logged in\. {2}Must first logout\./);

  const second = logIn(), cert = bySerial(second, '01');
  ok(first, first.Logout());
  assert.equal(first.Logout(), false);
  assert.match(sign(cert), /CKR_|no such private key/);
  cert.SmartCardPin = '12:34';
  assert.ok(verifies(sign(cert), '01'));  // it logs in again
  ok(second, second.Logout());
  ok(first, first.Login(1, '12:34'));
  assert.ok(verifies(sign(cert), '01'));
  ok(second, second.CloseSession());
  assert.equal(cert.HasPrivateKey(), false);
  ok(first, first.CloseSession());
});

test('many sign at once, and log in by themselves', async () => {
  const token = logIn(), certs = ['01', '02'].map((id) => bySerial(token, id));
  for (const cert of certs) cert.SmartCardPin = '12:34';
  ok(token, token.Logout());
  const signers = Array.from({ length: 16 }, (_, i) => {
    const signer = Object.assign(new Vedor2(), { HashAlgorithm: 'sha256' });
    ok(signer, signer.SetSigningCert(certs[i % 2]));
    return signer;
  });
  const messages = await Promise.all(signers.map((signer) => new Promise((resolve) => {
    const task = signer.OpaqueSignBytesAsync(Buffer.from('hello'));
    task.Run(() => resolve(task.GetResultBytes()));
  })));
  messages.forEach((message, i) => {
    assert.ok(message.length, signers[i].LastErrorText);
    const { stdout, stderr } = spawnSync('openssl', ['cms', '-verify', '-inform', 'DER', '-noverify'],
      { input: message, env: { ...process.env, LD_PRELOAD: '' } });
    assert.equal(String(stdout), 'hello', String(stderr));
  });
  ok(token, token.CloseSession());
});

test('certificates keep their session when the object is gone', () => {
  let token = logIn();
  const cert = bySerial(token, '01');
  token = null;
  global.gc?.();
  assert.ok(verifies(sign(cert), '01'));
});

test('a certificate is loaded from the card by itself, and knows whether its PIN is right', () => {
  const cert = new Cert(), store = new CertStore(), token = logIn();
  ok(token, token.Logout());  // for everybody: certificates of other tests may live on
  assert.equal(cert.LoadFromSmartcard('/missing.so'), false);
  ok(store, store.OpenSmartcard(modulePath));
  assert.equal(store.NumCerts, 3);
  assert.equal(store.AddCert(cert), false);

  // Without a PIN nobody sees a key; afterwards the certificate logs in by itself.
  assert.equal(cert.LoadFromSmartcard(modulePath), false);
  assert.match(cert.LastErrorText, /SmartCardPin is not set/);
  const unlocked = new Cert();
  unlocked.SmartCardPin = '0000';
  assert.equal(unlocked.LoadFromSmartcard(modulePath), false);
  unlocked.SmartCardPin = '12:34';
  ok(unlocked, unlocked.LoadFromSmartcard(modulePath));
  assert.ok(unlocked.HasPrivateKey());
  assert.equal(unlocked.CheckSmartCardPin(), -1);  // nobody looks at it now

  ok(token, token.Login(1, '12:34') && token.Logout());
  unlocked.SmartCardPin = '0000';
  assert.equal(unlocked.CheckSmartCardPin(), 0);
  unlocked.SmartCardPin = '12:34';
  assert.equal(unlocked.CheckSmartCardPin(), 1);
  ok(token, token.CloseSession());
});

// What real modules do rarely: see pkcs11-module.c.
test('a failure leaves the session as good as before', () => {
  const library = file('module.so');
  run('cc', '-shared', '-fPIC', '-I/usr/include/p11-kit-1', '-o', library, path.join(__dirname, 'pkcs11-module.c'));
  Object.assign(process.env, { MODULE_CERT: file('01.cer'), MODULE_KEY: file('01.pem') });
  const fault = (name) => (process.env.MODULE_FAULT = name);
  fault('');
  const token = new Pkcs11(), json = new JsonObject();
  token.SharedLibPath = library;
  ok(token, token.Discover(false, json));  // as the first call
  ok(token, token.Initialize());
  assert.deepEqual(JSON.parse(json.Emit()).slot.map(({ id }) => id), [7, 9]);  // one says that it is unavailable
  fault('many');
  assert.equal(token.Discover(false, json), false);
  assert.match(token.LastErrorText, /Too many slots/);

  fault('FindObjects');
  ok(token, token.OpenSession(7, true));
  assert.equal(token.FindAllCerts(), false);
  assert.match(token.LastErrorText, /CKR_DEVICE_ERROR/);
  fault('');
  ok(token, token.FindAllCerts());
  assert.equal(token.FindCert('privateKey', '', new Cert()), false);  // nobody is logged in

  // Each signature wants a PIN of its own. Neither number nor subject tell the key, but it is the only one.
  ok(token, token.Login(1, '{"user": "good", "sign": "bad"}'));
  const cert = find(token, 'privateKey', '');
  assert.match(sign(cert), /Context specific PIN authentication failed\./);
  ok(token, token.Logout() && token.Login(1, '{"user": "good", "sign": "good"}'));
  assert.ok(verifies(sign(cert), '01'));  // into a larger buffer, and by the key's new handle
  for (const name of ['no signature', 'long signature', 'wrong signature']) {
    fault(name);
    assert.match(sign(cert), /signed with another key than|CKR_GENERAL_ERROR/, name);
  }
  fault('pulled');
  assert.equal(token.Login(1, 'good'), false);
  assert.match(token.LastErrorText, /CKR_SESSION_HANDLE_INVALID[^]*Call CloseSession, then OpenSession/);
  fault('other key');  // the only one, but its number tells that it belongs to another certificate
  ok(token, token.FindAllCerts());
  assert.equal(token.FindCert('privateKey', '', new Cert()), false);
  ok(token, token.CloseSession());
});

test('one PIN is enough for a key that wants it each time', () => {
  const token = new Pkcs11();
  token.SharedLibPath = file('module.so');
  process.env.MODULE_FAULT = '';
  ok(token, token.OpenSession(7, true) && token.Login(1, 'good'));
  const cert = find(token, 'privateKey', '');
  for (let i = 0; i < 2; i++) assert.ok(verifies(sign(cert), '01'));
  ok(token, token.CloseSession());
});

test('no signature is by another EC key than the certificate\'s', () => {
  run('openssl', 'req', '-x509', '-nodes', '-subj', '/CN=Bob', '-set_serial', '0xB004', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256',
    '-outform', 'DER', '-keyout', file('04.pem'), '-out', file('04.cer'));
  for (const [type, name] of [['privkey', '03.key'], ['cert', '04.cer']])
    run('pkcs11-tool', '--module', modulePath, '-l', '-p', '12:34', '--write-object', file(name), '--type', type, '--id', '04');
  const token = logIn(), signer = Object.assign(new Vedor2(), { HashAlgorithm: 'sha256' });
  ok(signer, signer.SetSigningCert(bySerial(token, '04')));
  assert.equal(signer.OpaqueSignBytes(Buffer.from('hello')).length, 0);
  assert.match(signer.LastErrorText, /signed with another key than the certificate's/);
  ok(token, token.CloseSession());
});
