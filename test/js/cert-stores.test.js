'use strict';

const { after, test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { promisify } = require('node:util');
const { execFile, execFileSync } = require('node:child_process');
const { Cert, CertStore, CreateCS } = require('../..');
const { certificate } = require('./servers.js');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'stores-'));
after(() => fs.rmSync(folder, { recursive: true }));
process.env.XDG_CONFIG_HOME = path.join(folder, 'config');

const ok = (object, result) => (assert.ok(result, object.LastErrorText), result);
const read = (name) => fs.readFileSync(certificate(name), 'utf8');
const load = (pem) => {
  const cert = new Cert();
  ok(cert, cert.LoadPem(pem));
  return cert;
};
const client = load(read('client.pem') + read('client.key')), server = load(read('server.pem'));
const names = (store) => Array.from({ length: store.NumCerts }, (_, i) => {
  const cert = new Cert();
  ok(store, store.GetCert(i, cert));
  return cert.SubjectCN;
});

test('stores keep certificates, and no keys', () => {
  const file = path.join(folder, 'a.pem'), open = new CreateCS();
  const stores = {
    memory: () => open.CreateMemoryStore(),
    file: () => open.CreateFileStore(file),
    user: () => open.OpenCurrentUserStore(),
  };
  for (const [kind, make] of Object.entries(stores)) {
    const store = ok(open, make()), found = new Cert();
    for (const cert of [client, server, client]) ok(store, store.AddCert(cert));
    assert.deepEqual(names(store), ['Test Client', 'localhost'], kind);
    ok(store, store.FindCert('SubjectCN', 'Test Client', found));
    assert.equal(found.HasPrivateKey(), false);
    ok(found, found.SetPrivateKey(client.ExportPrivateKey()));
    found.SmartCardPin = '1234';
    const another = new Cert();  // what one sets, the next one doesn't get
    ok(store, store.GetCert(0, another));
    assert.deepEqual([another.HasPrivateKey(), another.SmartCardPin], [false, '']);
    assert.equal(store.FindCert('SubjectCN', 'Nobody', found), false);
    ok(store, store.RemoveCert(server));
    assert.equal(store.RemoveCert(server), false);
    assert.equal(store.GetCert(1, found), false);
    assert.deepEqual(names(store), ['Test Client']);
  }
  assert.match(String(execFileSync('openssl', ['x509', '-in', file, '-noout', '-subject'], { env: { ...process.env, LD_PRELOAD: '' } })),
    /CN = Test Client/);
  assert.deepEqual(names(open.OpenCurrentUserStore()), ['Test Client']);
  assert.equal(open.CreateFileStore(file), null);
  assert.match(open.LastErrorText, /There is a file of this name already\./);

  // Two who change one file keep each other's certificates.
  const one = open.OpenFileStore(file), other = open.OpenFileStore(file);
  ok(one, one.AddCert(server));
  ok(other, other.AddCert(load(read('root.pem'))));
  assert.equal(other.NumCerts, 3);
});

test('two processes change one file', async () => {
  // Each adds certificates that differ in their serial number, and takes out one that the other may have taken out.
  const change = `
    const [library, file, passing, first] = process.argv.slice(1), { Cert, CreateCS } = require(library);
    const store = new CreateCS().OpenFileStore(file), cert = new Cert(), other = new Cert();
    const der = Buffer.from(require('fs').readFileSync(passing, 'utf8').split('-----')[2], 'base64');
    other.LoadPem(require('fs').readFileSync(passing, 'utf8'));
    for (let i = 0; i < 20; i++) {
      der[der.indexOf('a003020102', 0, 'hex') + 7] = Number(first) + i;
      if (!cert.LoadBinary(der) || !store.AddCert(other) || !store.AddCert(cert)) throw Error(store.LastErrorText);
      store.RemoveCert(other);
    }`;
  const file = path.join(folder, 'shared.pem'), library = path.resolve(__dirname, '../..');
  await Promise.all(['1', '21'].map((first) => promisify(execFile)(
    process.execPath, ['-e', change, library, file, certificate('client.pem'), first])));
  assert.equal(new CreateCS().OpenFileStore(file).NumCerts, 40);
});

test('what may not be changed stays as it is', () => {
  const open = new CreateCS();
  const system = ok(open, open.OpenLocalMachineStore());
  assert.ok(system.NumCerts > 50);
  assert.equal(system.AddCert(client), false);

  const file = path.join(folder, 'with-key.pem');
  fs.writeFileSync(file, read('client.pem') + read('client.key'));
  assert.equal(open.OpenFileStore(file), null);
  assert.match(open.LastErrorText, /private keys, which a store doesn't keep/);
  open.ReadOnly = true;
  const store = ok(open, open.OpenFileStore(file));
  assert.equal(store.AddCert(server), false);
  assert.match(store.LastErrorText, /can only be read/);
  assert.equal(open.OpenFileStore(path.join(folder, 'missing')), null);
  assert.match(fs.readFileSync(file, 'utf8'), /PRIVATE KEY/);
  open.ReadOnly = false;
  fs.writeFileSync(file, read('client.pem') + '-----BEGIN X509 CRL-----\nMAA=\n-----END X509 CRL-----\n');
  assert.equal(open.OpenFileStore(file), null);
  assert.match(open.LastErrorText, /more than certificates/);
  fs.writeFileSync(path.join(folder, 'ca.cnf'), `[ca]\ndefault_ca=x\n[x]\ndatabase="${folder}/index"\ndefault_md=sha256\ndefault_crl_days=9\n`);
  fs.writeFileSync(path.join(folder, 'index'), '');
  const openssl = (...args) => execFileSync('openssl', args, { cwd: folder, env: { ...process.env, LD_PRELOAD: '' }, stdio: 'ignore' });
  openssl('ca', '-config', 'ca.cnf', '-gencrl', '-cert', certificate('unknown.pem'), '-keyfile', certificate('unknown.key'), '-out', 'crl.pem');
  for (const [list, success] of [[['-in', 'crl.pem'], false], [['-nocrl'], true]]) {
    openssl('crl2pkcs7', ...list, '-certfile', certificate('client.pem'), '-outform', 'DER', '-out', 'a.p7b');
    assert.equal(open.OpenFileStore(path.join(folder, 'a.p7b')) !== null, success, open.LastErrorText);
  }
  assert.equal(open.OpenFileStore(''), null);
  assert.match(open.LastErrorText, /The store has no path\./);

  const none = new CertStore();
  assert.deepEqual([none.NumCerts, none.GetCert(0, new Cert()), none.AddCert(client)], [0, false, false]);
  assert.match(none.LastErrorText, /No certificate store opened\./);
});
