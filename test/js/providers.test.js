'use strict';

const { after, test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const tls = require('node:tls');
const { promisify } = require('node:util');
const { execFile, execFileSync, spawnSync } = require('node:child_process');
const {
  Cert, CreateCS, Csp, Email, JsonObject, KeyContainer, MailMan, Mime, Pfx, PrivateKey, Rsa, Socket, StringBuilder, TrustedRoots,
  Vedor2, XmlDSig, XmlDSigGen,
} = require('../..');
const { certificate, serve } = require('./servers.js');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'providers-')), keyFolder = path.join(folder, 'quarvel/keys');
after(() => fs.rmSync(folder, { recursive: true }));
process.env.XDG_CONFIG_HOME = folder;

const env = { ...process.env, LD_PRELOAD: '' };
const storage = 'Microsoft Software Key Storage Provider';
const [enhanced, withAes] = ['Microsoft Enhanced Cryptographic Provider v1.0', 'Microsoft Enhanced RSA and AES Cryptographic Provider'];
const ok = (object, result) => (assert.ok(result, object.LastErrorText), result);
const fails = (object, result, message) => assert.ok(!result && object.LastErrorText.includes(message), object.LastErrorText);
const read = (name) => fs.readFileSync(certificate(name), 'utf8');
const keyOf = (name) => {
  const key = new PrivateKey();
  ok(key, key.LoadPem(read(`${name}.key`)));
  return key;
};
const fileOf = (name) => path.join(keyFolder, crypto.createHash('sha256').update(name).digest('hex'));
const same = (key, name) => crypto.createPrivateKey(key.GetPem()).equals(crypto.createPrivateKey(read(`${name}.key`)));

test('a provider tells its algorithms, and makes no file for that', () => {
  const csp = new Csp();
  const counts = () => [csp.NumEncryptAlgorithms, csp.NumHashAlgorithms, csp.NumKeyExchangeAlgorithms, csp.NumSignatureAlgorithms, csp.ProviderType];
  assert.deepEqual([counts(), csp.ProviderName, csp.EncryptAlgorithm, csp.NumKeyContainers], [[5, 4, 1, 1, 1], enhanced, '', 0]);
  ok(csp, csp.Initialize());
  assert.deepEqual([csp.EncryptAlgorithm, csp.EncryptNumBits, csp.HashAlgorithm, csp.HashAlgorithmID], ['RC2', 128, 'SHA-1', 0x8004]);
  assert.deepEqual([csp.SetEncryptAlgorithm(' 3des '), csp.SetEncryptAlgorithm('aes 256'), csp.SetHashAlgorithm('md 5')], [168, 0, 128]);
  assert.deepEqual([csp.HasEncryptAlgorithm('rc2', 40), csp.HasEncryptAlgorithm('rc2', 128), csp.HasHashAlgorithm('SHA-256', 256)], [false, true, false]);

  csp.ProviderName = withAes.toLowerCase();
  assert.deepEqual([counts(), csp.ProviderName, csp.EncryptAlgorithm, csp.HashAlgorithm], [[8, 7, 1, 1, 1], withAes, '3DES', 'MD5']);
  assert.deepEqual([0, 7, 8].map((i) => csp.NthEncryptionAlgorithm(i)), ['AES 128', '3DES', null]);
  assert.deepEqual([csp.NthHashNumBits(6), csp.NthHashNumBits(-1), csp.NthKeyContainerName(0)], [512, 0, null]);

  csp.ProviderName = 'Mine';
  assert.match(csp.LastErrorText, /Failed to acquire CSP \(1\)/);
  csp.ProviderName = '';
  assert.deepEqual([csp.ProviderName, counts(), csp.EncryptAlgorithm, csp.Initialize()], ['Mine', [0, 0, 0, 0, 0], '3DES', false]);
  assert.equal(fs.existsSync(path.dirname(keyFolder)), false);
});

test('keys of any name are kept, for their user alone', async () => {
  const keys = new KeyContainer(), json = new JsonObject(), out = new PrivateKey();
  const list = (provider) => (ok(keys, keys.GetKeys(provider, json)), JSON.parse(json.Emit()).key ?? []);
  ok(keys, keys.GetStorageProviders(json));
  assert.deepEqual(JSON.parse(json.Emit()), { cng: [storage], legacy: [enhanced, withAes] });
  fails(keys, keys.GetKeys(storage.toLowerCase(), json), 'Storage provider does not exist.');
  assert.deepEqual([json.Emit(), list(storage)], ['{}', []]);

  const names = ['../x', 'Zoë 100%\n-----BEGIN ', 'EC'];
  for (const [i, from] of ['server', 'client', 'server-ec'].entries())
    ok(keys, keys.ImportKey(names[i], storage, false, true, keyOf(from)));
  for (const [i, from] of ['server', 'client', 'server-ec'].entries()) {
    ok(keys, keys.ExportKey(names[i], storage, true, out));
    assert.ok(same(out, from));
    const file = fileOf(names[i]);
    assert.equal(fs.statSync(file).mode & 0o777, 0o600);
    assert.ok(crypto.createPrivateKey(execFileSync('openssl', ['pkey', '-in', file], { env })).equals(crypto.createPrivateKey(read(`${from}.key`))));
  }
  assert.deepEqual([fs.statSync(keyFolder).mode & 0o777, fs.readdirSync(keyFolder).length], [0o700, 3]);
  execFileSync('mkfifo', [path.join(keyFolder, 'nobody writes')], { env });
  assert.deepEqual(list(storage).map(({ name, algId, machineKey }) => [name, algId, machineKey]),
    [['../x', 'RSA', false], ['EC', 'ECDSA_P256', false], ['Zoë 100%\n-----BEGIN ', 'RSA', false]]);
  assert.deepEqual(list(enhanced).map(({ name, provType }) => [name, provType]), [['../x', 'PROV_RSA_FULL'], ['Zoë 100%\n-----BEGIN ', 'PROV_RSA_FULL']]);
  assert.deepEqual([new Csp().NumKeyContainers, new Csp().NthKeyContainerName(1)], [2, 'Zoë 100%\n-----BEGIN ']);
  ok(keys, keys.ExportKey('../x', withAes, true, out));
  assert.ok(same(out, 'server'));

  // A name that is taken stays so, unless the caller says otherwise; then the old policy goes, too.
  fails(keys, keys.ImportKey('EC', storage, false, true, keyOf('server')), 'NCryptImportKey failed.');
  ok(keys, keys.ImportKey('EC', storage, true, false, keyOf('server')));
  assert.equal(fs.statSync(fileOf('EC')).mode & 0o777, 0o600);
  fails(keys, keys.ExportKey('EC', storage, true, out), 'This private key is non-exportable.');
  fails(keys, keys.ExportKey('EC', enhanced, true, out), 'This key is not exportable.');
  fails(keys, keys.ExportKey('none', storage, true, out), '0x80090016');
  fails(keys, keys.ImportKey('a', enhanced, true, true, keyOf('server')), 'does not support Microsoft CNG');
  fails(keys, keys.ImportKey('EC\0', storage, true, true, keyOf('server')), 'zero byte');
  fails(keys, keys.ExportKey('../x\0', storage, true, out), 'zero byte');
  assert.equal(keys.DeleteKey('EC', storage), false);

  // Also when several processes come at once.
  const script = `const { KeyContainer, PrivateKey } = require(process.argv[1]), keys = new KeyContainer(), key = new PrivateKey();
    key.LoadPem(require('fs').readFileSync(process.argv[2], 'utf8'));
    let taken = 0;
    for (let i = 0; i < 40; ++i) taken += keys.ImportKey('race ' + i, process.argv[3], false, true, key);
    console.log(taken);`;
  const racers = Array.from({ length: 4 }, () =>
    promisify(execFile)(process.execPath, ['-e', script, path.join(__dirname, '../..'), certificate('server.key'), storage]));
  assert.equal((await Promise.all(racers)).reduce((sum, { stdout }) => sum + Number(stdout), 0), 40);
  fs.rmSync(keyFolder, { recursive: true });
});

test('key containers make names, and know two kinds of keys', () => {
  const keys = new KeyContainer();
  keys.LegacyKeySpec = 3;
  assert.deepEqual([keys.LegacyKeySpec, keys.MachineKeys], [1, false]);
  assert.match(keys.GenerateUuid(), /^\{[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\}$/);
});

// A certificate of the user's store, whose key is kept and does not leave.
const kept = (name, mayLeave = false) => {
  const keys = new KeyContainer(), open = new CreateCS(), cert = new Cert();
  ok(keys, keys.ImportKey(name, storage, true, mayLeave, keyOf(name)));
  ok(cert, cert.LoadPem(read(`${name}.pem`)));
  assert.deepEqual([cert.HasPrivateKey(), cert.HasKeyContainer()], [false, false]);
  const store = open.OpenCurrentUserStore(), found = new Cert();
  ok(store, store.AddCert(cert) && store.FindCert('serial', cert.SerialNumber, found));
  ok(found, found.HasPrivateKey() && found.HasKeyContainer());
  return found;
};
const publicKey = (name) => new crypto.X509Certificate(read(`${name}.pem`)).publicKey;

test('certificates sign with keys that their provider keeps', async (t) => {
  for (const name of ['client', 'server-ec']) {
    const cert = kept(name);
    assert.equal(cert.ExportPrivateKey(), null);
    assert.match(cert.LastErrorText, /the private key stays with its provider/);
    for (const settings of [{}, { SigningAlg: 'pss' }].slice(0, name === 'client' ? 2 : 1)) {
      const cms = Object.assign(new Vedor2(), { HashAlgorithm: 'sha256' }, settings);
      ok(cms, cms.SetSigningCert(cert));
      const message = cms.OpaqueSignBytes(Buffer.from('hello'));
      ok(cms, message.length);
      const { stdout, stderr } = spawnSync('openssl', ['cms', '-verify', '-inform', 'DER', '-noverify'], { input: message, env });
      assert.equal(String(stdout), 'hello', String(stderr));
    }
    const xml = Object.assign(new XmlDSigGen(), { SigLocation: 'a', KeyInfoType: 'X509Data' }), text = new StringBuilder(), check = new XmlDSig();
    text.Append('<a>hello</a>');
    ok(xml, xml.AddSameDocRef('', 'sha256', '', '', '') && xml.SetX509Cert(cert, true) && xml.CreateXmlDSigSb(text));
    ok(check, check.LoadSignatureSb(text) && check.VerifySignature(true));
  }

  const cert = kept('client'), rsa = new Rsa();
  ok(rsa, rsa.SetX509Cert(cert, true));
  fs.rmSync(fileOf('client'));  // a key in use stays
  assert.ok(crypto.verify('sha512', Buffer.from('hello'), publicKey('client'), rsa.SignString('hello', 'sha512')), rsa.LastErrorText);
  rsa.OaepPadding = true;
  assert.ok(crypto.verify('sha256', Buffer.from('hello'), { key: publicKey('client'), padding: crypto.constants.RSA_PKCS1_PSS_PADDING },
    rsa.SignString('hello', 'sha256')), rsa.LastErrorText);

  const { port } = await serve(t, (files) => tls.createServer({
    cert: fs.readFileSync(files.cert), key: fs.readFileSync(files.key), requestCert: true, rejectUnauthorized: false,
  }, (socket) => socket.on('error', () => {}).end(socket.getPeerCertificate().serialNumber)),
  { cert: certificate('server.pem'), key: certificate('server.key') });
  const roots = new TrustedRoots();
  ok(roots, roots.LoadPemFile(certificate('root.pem')));
  for (const name of ['client', 'server-ec']) {
    const socket = new Socket();
    ok(socket, socket.SetSslClientCert(kept(name)));
    ok(socket, socket.Connect('localhost', port, true, 20000));
    assert.equal(socket.ReceiveString(), new crypto.X509Certificate(read(`${name}.pem`)).serialNumber);
  }
});

test('they decrypt, too', () => {
  const cert = kept('client'), rsa = new Rsa(), plain = Buffer.from('hello '.repeat(100));
  ok(rsa, rsa.SetX509Cert(cert, true));
  for (const OaepPadding of [false, true]) {
    Object.assign(rsa, { OaepPadding, OaepHash: 'sha256', OaepMgfHash: 'sha256' });
    assert.deepEqual(rsa.DecryptBytes(rsa.EncryptBytes(plain, false), true), plain, rsa.LastErrorText);
  }
  assert.equal(rsa.DecryptBytes(Buffer.alloc(256, 1), true).length, 0);

  const encrypted = spawnSync('openssl', ['cms', '-encrypt', '-binary', '-outform', 'DER', '-aes256', certificate('client.pem')], { input: plain, env }).stdout;
  const given = Object.assign(new Vedor2(), { CryptAlgorithm: 'pki' });
  ok(given, given.SetDecryptCert(cert));
  assert.deepEqual(given.DecryptBytes(encrypted), plain, given.LastErrorText);

  const mime = new Mime(), mail = new Email(), input = 'Content-Type: text/plain\r\n\r\nhello\r\n';
  const smime = String(spawnSync('openssl', ['smime', '-encrypt', '-aes256', certificate('client.pem')], { input, env }).stdout);
  ok(mime, mime.LoadMime(smime) && mime.DecryptUsingCert(cert));
  assert.match(mime.GetBodyDecoded(), /^hello/);
  ok(mail, mail.SetDecryptCert(cert) && mail.SetFromMimeText(`From: a@example.com\r\n${smime}`));
  assert.deepEqual([mail.Decrypted, mail.Body.trim()], [true, 'hello']);
});

test('a provider chooses the cipher, and the system checks, for who asks for it', () => {
  const cert = kept('client'), legacy = Object.assign(new Vedor2(), { CryptAlgorithm: 'pki', Pkcs7CryptAlg: 'rc2', UncommonOptions: 'MsLegacyEncrypt,MsLegacyVerify' });
  const plain = Buffer.from('hello');
  ok(legacy, legacy.SetEncryptCert(cert));
  const message = legacy.EncryptBytes(plain);
  const { stdout, stderr } = spawnSync('openssl', ['cms', '-decrypt', '-inform', 'DER', '-inkey', certificate('client.key')], { input: message, env });
  assert.equal(String(stdout), 'hello', String(stderr));
  assert.match(String(spawnSync('openssl', ['cms', '-cmsout', '-print', '-inform', 'DER'], { input: message, env }).stdout), /aes-256-cbc/);
  const mail = Object.assign(new Email(), { Subject: 'x', Body: 'hello', From: 'ann@example.com', SendEncrypted: true, Pkcs7CryptAlg: 'rc2' });
  const mailMan = Object.assign(new MailMan(), { UncommonOptions: 'MsLegacyEncrypt' });
  ok(mail, mail.AddTo('Bob', 'bob@example.com') && mail.SetEncryptCert(cert));
  const sealed = mailMan.RenderToMime(mail);
  ok(mailMan, Boolean(sealed));
  assert.match(String(spawnSync('openssl', ['cms', '-cmsout', '-print'], { input: sealed, env }).stdout), /aes-256-cbc/);
  const stranger = new Cert(), other = Object.assign(new Vedor2(), { CryptAlgorithm: 'pki', UncommonOptions: 'MsLegacyEncrypt' });
  ok(stranger, stranger.LoadPem(read('client.pem')) && other.SetEncryptCert(stranger));
  fails(other, other.EncryptBytes(plain).length, "Unable to get the certificate's storage provider (CSP)");

  ok(legacy, legacy.SetSigningCert(cert));
  const signature = legacy.SignBytes(plain);
  ok(legacy, legacy.VerifyBytes(plain, signature));
  assert.equal(legacy.NumSignerCerts, 0);
  assert.equal(legacy.VerifyBytes(Buffer.from('other'), signature), false);
});

test('a PFX gives its keys and certificates to the system', () => {
  fs.rmSync(path.join(folder, 'quarvel'), { recursive: true });
  const pfx = new Pfx(), cert = new Cert(), keys = new KeyContainer(), json = new JsonObject(), open = new CreateCS();
  ok(cert, cert.LoadPem(read('client.pem') + read('client.key') + read('root.pem')) && pfx.AddCert(cert, true));
  fails(pfx, pfx.ImportToWindows(false, false, true, false, false, 'MY', 'CA', 'ROOT', ''), 'The machine has no certificate store');
  assert.equal(fs.existsSync(keyFolder), false);
  // A certificate that finds no place takes its key along.
  const place = path.join(folder, 'quarvel/certificates.pem');
  fs.mkdirSync(place, { recursive: true });
  fails(pfx, pfx.ImportToWindows(false, false, false, false, false, 'MY', 'CA', 'ROOT', ''), 'Failed to open Windows certificate store');
  assert.deepEqual(fs.readdirSync(keyFolder), []);
  fs.rmdirSync(place);
  ok(pfx, pfx.ImportToWindows(false, false, false, false, false, 'My', 'CA', '../ROOT', ''));
  const told = JSON.parse(pfx.LastJsonData().Emit());
  assert.deepEqual(told.cert.map(({ type, storeName, imported }) => [type, storeName, imported]), [['leaf', 'My', true], ['root', '../ROOT', true]]);
  ok(keys, keys.GetKeys(storage, json));
  assert.deepEqual(JSON.parse(json.Emit()).key.map(({ name }) => name), [told.key[0].name]);
  assert.deepEqual(fs.readdirSync(path.join(folder, 'quarvel')).filter((name) => name.endsWith('.pem')).sort(), ['certificates-%2E%2E%2FROOT.pem', 'certificates.pem']);

  const store = open.OpenCurrentUserStore(), found = new Cert(), rsa = new Rsa();
  ok(store, store.NumCerts === 1 && store.GetCert(0, found));
  assert.equal(found.ExportPrivateKey(), null);
  ok(rsa, rsa.SetX509Cert(found, true));
  assert.ok(crypto.verify('sha256', Buffer.from('a'), publicKey('client'), rsa.SignString('a', 'sha256')));
  ok(pfx, pfx.ImportToWindows(true, false, false, true, false, 'none', '', 'NOTHING', ''));
  assert.equal(JSON.parse(pfx.LastJsonData().Emit()).cert.some(({ imported }) => imported), false);

  // Two keys with one name, as for signing and decrypting, are both kept.
  const two = new Pfx(), out = new PrivateKey();
  for (const [i, name] of ['client', 'server'].entries()) {
    ok(cert, cert.LoadPem(read(`${name}.pem`) + read(`${name}.key`)));
    ok(two, two.AddCert(cert, false) && two.SetSafeBagAttr(true, i, 'friendlyName', 'Ann', ''));
  }
  ok(two, two.ImportToWindows(true, false, false, true, true, '', '', '', ''));
  const [first, second] = JSON.parse(two.LastJsonData().Emit()).key;
  assert.equal(first.name, 'Ann');
  for (const [{ name }, from] of [[first, 'client'], [second, 'server']]) {
    ok(keys, keys.ExportKey(name, storage, true, out));
    assert.ok(same(out, from));
  }
});
