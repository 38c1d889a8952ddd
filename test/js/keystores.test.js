'use strict';

const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const tls = require('node:tls');
const { execFileSync } = require('node:child_process');
const { Cert, JavaKeyStore, JsonObject, Pem, Pfx, PrivateKey, StringBuilder, TrustedRoots, XmlCertVault } = require('../..');
const { certificate } = require('./servers');

const stored = (name) => path.join(__dirname, '../data/keystores', name);
const storePassword = 'A password of more than 32 characters';
const read = (name) => fs.readFileSync(certificate(name), 'utf8');

// Calls a method that must succeed.
function ok(object, method, ...args) {
  const result = object[method](...args);
  assert.ok(result !== null && result !== false && object.LastMethodSuccess, `${method}: ${object.LastErrorText}`);
  return result;
}
function load(Class, method, ...args) {
  const object = new Class();
  ok(object, method, ...args);
  return object;
}
function certWithKey(name) {
  const cert = load(Cert, 'LoadPem', read(`${name}.pem`) + read('root.pem'));
  ok(cert, 'SetPrivateKey', load(PrivateKey, 'LoadPem', read(`${name}.key`)));
  return cert;
}
const isKeyOf = (name, key) =>
  crypto.createPrivateKey(key.GetPem()).equals(crypto.createPrivateKey(read(`${name}.key`)));

function tempFolder(t) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'quarvel-stores-'));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  return folder;
}
const openssl = (folder, ...args) =>
  execFileSync('openssl', args, { cwd: folder, env: { ...process.env, LD_PRELOAD: '' }, stdio: ['ignore', 'pipe', 'pipe'] })
    .toString();

test('reads the PFX files of openssl, and openssl and the host read them when they are written again', (t) => {
  const folder = tempFolder(t);
  const file = path.join(folder, 'in.p12'), out = path.join(folder, 'out.p12');
  const forms = [
    ['secret', 'pbes2'],
    ['', 'pbes2', '-macalg', 'sha512'],
    [storePassword, 'pbes2', '-keypbe', 'AES-128-CBC', '-certpbe', 'NONE'],
    ['Gewiß', 'pbeWithSHAAnd3_KeyTripleDES_CBC', '-legacy'],
    [storePassword, 'pbeWithSHAAnd3_KeyTripleDES_CBC', '-legacy', '-nomac'],
    ['secret', '1.2.840.113549.1.12.1.1', '-legacy', '-keypbe', 'PBE-SHA1-RC4-128'],
  ];
  for (const [password, algorithm, ...options] of forms) {
    openssl(folder, 'pkcs12', '-export', '-inkey', certificate('client.key'), '-in', certificate('client.pem'), '-certfile',
      certificate('root.pem'), '-name', 'Änne', '-out', file, '-passout', `pass:${password}`, ...options);
    const pfx = load(Pfx, 'LoadPfxFile', file, password);
    assert.deepStrictEqual([pfx.NumCerts, pfx.NumPrivateKeys, pfx.AlgorithmId], [2, 1, algorithm], options.join());
    assert.strictEqual(pfx.GetSafeBagAttr(true, 0, 'friendlyName'), 'Änne');
    assert.ok(isKeyOf('client', ok(pfx, 'GetPrivateKey', 0)) && pfx.GetCert(0).HasPrivateKey());
    const wrong = new Pfx();
    assert.ok(!wrong.LoadPfxFile(file, `${password}.`) && /verification failed|incorrect|invalid/.test(wrong.LastErrorText));

    for (const again of ['pbeWithSHAAnd3_KeyTripleDES_CBC', 'pbes2']) {
      pfx.AlgorithmId = again;
      ok(pfx, 'ToFile', password, out);
      const text = openssl(folder, 'pkcs12', '-in', out, '-nodes', '-passin', `pass:${password}`);
      assert.strictEqual(text.match(/BEGIN/g).length, 3);
      assert.match(text, /friendlyName: .*nne/);
      if (password) tls.createSecureContext({ pfx: fs.readFileSync(out), passphrase: password });
    }
  }
  assert.strictEqual(fs.statSync(out).mode & 0o777, 0o600);
});

test('keeps to the names and order that a PFX is asked for', () => {
  const cert = certWithKey('client');
  const pfx = new Pfx();
  ok(pfx, 'AddCert', cert, true);
  ok(pfx, 'AddCert', cert, true);  // nothing new
  assert.deepStrictEqual([pfx.NumCerts, pfx.NumPrivateKeys], [2, 1]);
  ok(pfx, 'SetSafeBagAttr', false, 1, 'friendlyName', 'The root', '');
  ok(pfx, 'SetSafeBagAttr', true, 0, 'localKeyId', '0102', 'hex');
  ok(pfx, 'SetSafeBagAttr', false, 0, 'localKeyId', '258', 'decimal');
  assert.ok(!pfx.SetSafeBagAttr(false, 0, 'localKeyId', 'no', 'hex'));  // and it stays what it was
  const other = new Pfx();
  ok(pfx, 'SetSafeBagAttr', false, 0, 'friendlyName', 'Ann', '');
  ok(other, 'AddCert', cert, true);
  assert.strictEqual(other.GetSafeBagAttr(false, 0, 'friendlyName'), '');  // each file has its own names and numbers
  assert.strictEqual(pfx.FindCertByLocalKeyId('AQI=', 'base64').SubjectCN, 'Test Client');
  assert.ok(pfx.FindCertByLocalKeyId('03', 'hex') === null && pfx.FindCertByLocalKeyId('no', 'hex') === null);

  Object.assign(pfx, { AlgorithmId: 'pbes2', Pbes2CryptAlg: 'aes192-cbc', Pbes2HmacAlg: 'hmacWithSha384' });
  pfx.UncommonOptions = 'LegacyOrder';
  const encoded = ok(pfx, 'ToEncodedString', 'secret', 'base64');
  const back = load(Pfx, 'LoadPfxEncoded', encoded, 'base64', 'secret');
  const told = JSON.parse(back.LastJsonData().Emit()).authenticatedSafe.contentInfo;
  assert.deepStrictEqual(told.map((info) => [info.type, info.safeBag.map((bag) => bag.type).join()]),
    [['Data', 'certBag,certBag'], ['EncryptedData', 'pkcs8ShroudedKeyBag']]);
  assert.deepStrictEqual([back.Pbes2CryptAlg, back.Pbes2HmacAlg], ['aes192-cbc', 'hmacWithSha384']);
  assert.deepStrictEqual([back.GetCert(0).SubjectCN, back.GetSafeBagAttr(false, 0, 'keyName')], ['Test Root', 'The root']);

  // As PEM: the client's certificate alone, though it is not the first one.
  const pem = ok(back, 'ToPemEx', true, false, false, true, 'aes256', 'secret');
  assert.match(pem, /^Bag Attributes\r\n {4}localKeyID: 01 02\r\n-----BEGIN ENCRYPTED PRIVATE KEY/);
  assert.match(pem, /subject=\/C=AT\/O=Quarvel Tests\/CN=Test Client\r\nissuer=\/C=AT\/O=Quarvel Tests\/CN=Test Root\r\n/);
  assert.strictEqual(new crypto.X509Certificate(pem).subject.split('\n').at(-1), 'CN=Test Client');
  assert.ok(crypto.createPrivateKey({ key: pem, passphrase: 'secret' }));
  assert.strictEqual(load(Pfx, 'LoadPem', ok(back, 'ToPem'), '').NumCerts, 2);
});

test('refuses a PFX that could not be used', () => {
  const pfx = new Pfx(), chain = load(Cert, 'LoadPem', read('client.pem')).GetCertChain();
  const fails = (what, message) => assert.ok(!what && pfx.LastErrorText.includes(message), pfx.LastErrorText);
  assert.strictEqual(pfx.ToBinary('secret').length, 0);
  fails(pfx.LastMethodSuccess, 'No certificates are contained');
  fails(pfx.AddCert(load(Cert, 'LoadPem', read('client.pem')), false), 'has no private key');
  fails(pfx.AddPrivateKey(load(PrivateKey, 'LoadPem', read('server.key')), chain), 'not the private key for this');
  fails(pfx.LoadPem(read('root.pem'), ''), 'At least one private key');
  fails(pfx.ImportToWindows(true, false, false, true, true, 'My', 'CA', 'Root', ''), 'There is no certificate.');
  assert.strictEqual(JSON.parse(pfx.LastJsonData().Emit()).allowExport, true);
  assert.strictEqual(pfx.NumCerts, 0);
});

test('takes options in place of a password', () => {
  const pfx = new Pfx();
  ok(pfx, 'AddCert', certWithKey('client'), true);
  const bytes = ok(pfx, 'ToBinary', 'secret');
  const tryWith = (options) => {
    const back = new Pfx();
    return back.LoadPfxBytes(bytes, JSON.stringify(options)) && back.NumPrivateKeys;
  };
  assert.strictEqual(tryWith({ integrity: 'secret', privKeys: 'secret' }), 1);
  assert.strictEqual(tryWith({ privKeys: 'secret' }), 1);
  assert.strictEqual(tryWith({ integrity: 'other', privKeys: 'secret' }), false);
  assert.strictEqual(tryWith({ integrity: 'secret' }), false);
  assert.strictEqual(tryWith({ integrity: 'secret', skipPrivateKeys: 'true' }), 0);
  ok(pfx, 'LoadPfxBytes', bytes, 'secret.NO_TRUNCATE_64');
  ok(pfx, 'LoadPfxBytes', ok(pfx, 'ToBinary', 'secret.NO_TRUNCATE_64'), 'secret');
});

test('reads what Java and NSS wrote', () => {
  for (const [file, numCerts] of [['java.pkcs12', 3], ['nss.p12', 2]]) {
    const pfx = load(Pfx, 'LoadPfxFile', stored(file), storePassword);
    assert.deepStrictEqual([pfx.NumCerts, pfx.NumPrivateKeys], [numCerts, 1], file);
    assert.ok(isKeyOf('server-ec', pfx.GetPrivateKey(0)));
  }
  for (const file of ['java.jks', 'java.jceks']) {
    const store = load(JavaKeyStore, 'LoadFile', storePassword, stored(file));
    assert.deepStrictEqual([store.NumPrivateKeys, store.NumTrustedCerts], [1, 1]);
    assert.ok(isKeyOf('server-ec', ok(store, 'FindPrivateKey', storePassword, 'MyKey', true)));
    assert.strictEqual(store.FindPrivateKey('wrong', 'MyKey', true), null);
    assert.strictEqual(store.FindCertChain('MYKEY', false).NumCerts, 2);
    assert.strictEqual(store.FindTrustedCert('Root 😀', true).SubjectCN, 'Test Root');
    assert.strictEqual(new JavaKeyStore().LoadFile('wrong', stored(file)), false);
  }
  // What is written again is what Java wrote, entry by entry.
  const store = load(JavaKeyStore, 'LoadFile', storePassword, stored('java.jceks'));
  assert.strictEqual(ok(store, 'GetSecretKey', storePassword, 0, 'hex').length, 64);
  const again = ok(store, 'ToBinary', storePassword), original = fs.readFileSync(stored('java.jceks'));
  assert.strictEqual(again.length, original.length);
  const secretEntry = again.subarray(again.indexOf('secret') - 6, -20);
  assert.ok(original.includes(secretEntry));
  assert.ok(original.includes(again.subarray(12, -20 - secretEntry.length)));
});

test('fills a Java key store and saves it as Java wants it', (t) => {
  const file = path.join(tempFolder(t), 'keys.jks');
  const client = certWithKey('client'), root = load(Cert, 'LoadPem', read('root.pem'));
  const store = new JavaKeyStore();
  const fails = (what, message) => assert.ok(!what && store.LastErrorText.includes(message), store.LastErrorText);
  fails(store.AddPrivateKey(root, 'a', 'secret'), 'This cert has no private key.');
  const alone = load(Cert, 'LoadPem', read('client.pem'));
  alone.SetPrivateKey(client.ExportPrivateKey());
  fails(store.AddPrivateKey(alone, 'a', 'secret'), 'The certificate chain was not completed to a root.');
  ok(store, 'AddPrivateKey', client, '', 'secret');
  ok(store, 'AddTrustedCert', root, 'Root');
  ok(store, 'AddTrustedCert', client, 'root');
  assert.strictEqual(store.GetPrivateKeyAlias(0), 'Test Client');

  ok(store, 'ToFile', 'file', file);
  const back = load(JavaKeyStore, 'LoadFile', 'file', file);
  // Of two entries with one name Java would keep the last alone.
  const names = [back.GetPrivateKeyAlias(0), back.GetTrustedCertAlias(0), back.GetTrustedCertAlias(1)];
  assert.deepStrictEqual(names, ['test client', 'root', 'root-2']);
  ok(back, 'ChangePassword', 0, 'secret', 'new');
  assert.ok(back.GetPrivateKey('secret', 0) === null && isKeyOf('client', back.GetPrivateKey('new', 0)));
  fails(store.ChangePassword(1, 'secret', 'new'), 'indexOutOfRange');
  fails(store.ChangePassword(0, 'secret', ' '), 'Password cannot be the empty string.');
  ok(back, 'SetAlias', 2, 0, ' Mine ');
  ok(back, 'RemoveEntry', 1, 1);
  assert.deepStrictEqual([back.GetPrivateKeyAlias(0), back.NumTrustedCerts, back.RemoveEntry(3, 0)], ['Mine', 1, false]);

  fails(store.AddSecretKey('010203', 'hex', 'AES', 'key', 'secret'), 'Invalid secret key.');
  assert.ok(!store.LastErrorText.includes('010203'));
  assert.strictEqual(ok(store, 'ToBinary', 'file').readUInt32BE(0), 0xFEEDFEED);
  ok(store, 'AddSecretKey', '01020304', 'hex', ' AES ', 'key', 'secret');
  const jceks = ok(store, 'ToBinary', 'file');
  assert.strictEqual(jceks.readUInt32BE(0), 0xCECECECE);
  const loaded = load(JavaKeyStore, 'LoadEncoded', 'file', jceks.toString('base64'), 'base64');
  assert.deepStrictEqual([loaded.GetSecretKeyAlias(0), loaded.GetSecretKey('secret', 0, 'hex')], ['key', '01020304']);
  assert.strictEqual(loaded.GetSecretKey('other', 0, 'hex'), null);
});

test('checks the digest of a Java key store as it is told to', () => {
  const store = new JavaKeyStore();
  const empty = Buffer.from('feedfeed0000000200000000', 'hex');
  const signed = ok(store, 'ToBinary', 'secret');
  assert.deepStrictEqual(signed.subarray(0, 12), empty);
  const loads = (verify, password, bytes) => {
    store.VerifyKeyedDigest = verify;
    return store.LoadBinary(password, bytes);
  };
  assert.deepStrictEqual([loads(true, '', empty), loads(false, '', empty), loads(false, 'x', empty)], [false, true, true]);
  assert.deepStrictEqual([loads(true, '', signed), loads(false, '', signed), loads(false, 'x', signed)], [false, true, false]);
  const fails = (bytes, message) => assert.ok(!store.LoadBinary('', bytes) && store.LastErrorText.includes(message));
  fails(fs.readFileSync(stored('nss.p12')), 'Invalid JKS magic number.');
  fails(fs.readFileSync(stored('java.pkcs12')), 'This is actually a PFX file');
  fails(Buffer.from('feedfeed0000000200002711', 'hex'), 'Invalid number of entries.');
});

test('turns key stores into each other', () => {
  const client = certWithKey('client');
  const pem = new Pem();
  ok(pem, 'LoadPem', read('client.key') + read('root.pem') + read('client.pem') + read('unknown.pem'), '');
  const pfx = ok(pem, 'ToPfx');
  assert.deepStrictEqual([pfx.NumCerts, pfx.NumPrivateKeys, pfx.GetCert(0).SubjectCN], [3, 1, 'Test Client']);
  const jks = ok(pem, 'ToJks', 'It', 'secret');
  assert.deepStrictEqual([jks.NumPrivateKeys, jks.NumTrustedCerts, jks.GetPrivateKeyAlias(0)], [1, 0, 'It']);
  assert.strictEqual(ok(load(Pem, 'LoadPem', read('root.pem'), ''), 'ToJks', 'ca', 'secret').NumTrustedCerts, 1);

  const fromPfx = ok(pfx, 'ToJavaKeyStore', 'mine', 'secret');
  assert.deepStrictEqual([fromPfx.GetPrivateKeyAlias(0), fromPfx.GetTrustedCertAlias(0)],
    ['mine', 'c=at, o=quarvel tests, cn=test client']);
  ok(fromPfx, 'AddTrustedCert', load(Cert, 'LoadPem', read('stranger.pem')), 'stranger');
  ok(fromPfx, 'AddSecretKey', 'AQIDBA==', 'base64', 'AES', 'A "secret"', 'secret');
  assert.ok(fromPfx.ToPfx('wrong') === null && fromPfx.ToPem('wrong') === null);
  const back = ok(fromPfx, 'ToPfx', 'secret');
  assert.deepStrictEqual([back.NumCerts, back.NumPrivateKeys, back.GetSafeBagAttr(true, 0, 'keyName')], [3, 1, 'mine']);
  const asPem = ok(fromPfx, 'ToPem', 'secret');
  assert.deepStrictEqual([asPem.NumCerts, asPem.NumPrivateKeys], [3, 1]);

  const text = new StringBuilder();
  ok(fromPfx, 'ToJwkSet', 'secret', text);
  const { keys } = JSON.parse(text.GetAsString());
  assert.deepStrictEqual(keys[1], { kty: 'oct', alg: 'AES', k: 'AQIDBA', kid: 'A "secret"' });
  assert.strictEqual(keys[0].kid, 'mine');
  assert.deepStrictEqual(Buffer.from(keys[0].x5c[0], 'base64'), client.ExportCertDer());
  assert.ok(crypto.createPrivateKey({ key: keys[0], format: 'jwk' }).equals(crypto.createPrivateKey(read('client.key'))));
  const set = new JsonObject();
  set.Load(text.GetAsString());
  const fromJwk = load(JavaKeyStore, 'LoadJwkSet', 'new', set);
  assert.ok(isKeyOf('client', fromJwk.GetPrivateKey('new', 0)));
  assert.deepStrictEqual([fromJwk.GetCertChain(0).NumCerts, fromJwk.GetSecretKey('new', 0, 'hex')], [2, '01020304']);
  delete keys[0].x5c;
  set.Load(JSON.stringify({ keys }));
  assert.ok(!fromJwk.LoadJwkSet('new', set) && fromJwk.LastErrorText.includes('Failed to load EC or RSA private key.'));
});

test('gives certificates, vaults and trusted roots what key stores hold', (t) => {
  const pfx = ok(certWithKey('client'), 'ToPfx', 'secret', true);
  const cert = load(Cert, 'LoadPfxData', pfx, 'secret');
  assert.ok(cert.HasPrivateKey() && cert.GetCertChain().ReachesRoot);
  assert.ok(!cert.LoadPfxData(pfx, 'wrong') && cert.SubjectCN === '');
  assert.strictEqual(load(Cert, 'LoadPfxFile', stored('nss.p12'), storePassword).SubjectCN, 'localhost');

  const vault = new XmlCertVault(), file = path.join(tempFolder(t), 'vault.xml');
  ok(vault, 'AddPfx', load(Pfx, 'LoadPfxBytes', pfx, 'secret'));
  vault.MasterPassword = 'master';
  ok(vault, 'SaveXmlFile', file);
  const own = load(Cert, 'LoadPem', read('client.pem'));
  ok(own, 'UseCertVault', vault);
  assert.ok(own.HasPrivateKey());

  const store = new JavaKeyStore(), roots = new TrustedRoots();
  assert.strictEqual(roots.AddJavaKeyStore(store), false);
  ok(store, 'AddTrustedCert', load(Cert, 'LoadPem', read('root.pem')), 'root');
  ok(roots, 'AddJavaKeyStore', store);
  assert.ok(cert.LoadPfxData(pfx, 'secret') && cert.GetCertChain().IsRootTrusted());
});
