'use strict';

const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { execFileSync } = require('node:child_process');
const { Cert, CertChain, Csr, JsonObject, Pem, PrivateKey, TrustedRoots, XmlCertVault } = require('../..');

const env = { ...process.env, LD_PRELOAD: '' };
const openssl = (folder, ...args) =>
  execFileSync('openssl', args, { cwd: folder, env, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] });

function tempFolder(t) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'quarvel-certs-'));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  return folder;
}

function load(pem) {
  const cert = new Cert();
  assert.ok(cert.LoadPem(pem), cert.LastErrorText);
  return cert;
}

// The host writes a name's parts on lines of their own, with other names for some and with backslashes.
const shortNames = { emailAddress: 'E', serialNumber: 'SERIALNUMBER', street: 'STREET', title: 'Title', GN: 'G',
  organizationIdentifier: 'OID.2.5.4.97' };
function nameOf(hostName) {
  const attribute = (text) => {
    const [, name, value] = /^([^=]+)=([^]*)$/.exec(text);
    const plain = Buffer.from(value.replace(/\\([0-9A-F]{2})/g, (_, hex) => String.fromCharCode(parseInt(hex, 16))))
      .toString().replace(/\\(.)/g, '$1');
    const quoted = /[,+="\\<>#;\r\n]|^ | $/.test(plain) ? `"${plain.replace(/["\\]/g, '\\$&')}"` : plain;
    return `${shortNames[name] || (/^[0-9.]+$/.test(name) ? `OID.${name}` : name)}=${quoted}`;
  };
  return hostName.split('\n').map((part) => part.split(' + ').map(attribute).join(' + ')).join(', ');
}

function compareWithHost(pem) {
  const cert = load(pem), host = new crypto.X509Certificate(pem);
  assert.strictEqual(cert.SubjectDN, nameOf(host.subject || ''));
  assert.deepStrictEqual(cert.ExportCertDer(), host.raw);
  assert.strictEqual(BigInt(`0x${cert.SerialNumber}`), BigInt(cert.SerialDecimal));
  if (!host.serialNumber.startsWith('-')) {
    assert.strictEqual(BigInt(`0x${cert.SerialNumber}`), BigInt(`0x${host.serialNumber}`));
  }
  const spki = host.publicKey.export({ type: 'spki', format: 'pem' });
  const own = crypto.createPublicKey(cert.ExportPublicKey().GetPem());
  assert.strictEqual(own.export({ type: 'spki', format: 'pem' }), spki);
  return cert;
}

test('reads every root of the system as the host does, and verifies it', () => {
  const bundle = fs.readFileSync('/etc/ssl/certs/ca-certificates.crt', 'utf8');
  const all = bundle.match(/-----BEGIN[^]+?-----END CERTIFICATE-----/g);
  assert.ok(all.length > 100);
  for (const pem of all) {
    const chain = compareWithHost(pem).GetCertChain();
    assert.ok(chain.ReachesRoot);
    const expired = new Date(new crypto.X509Certificate(pem).validTo) < new Date();
    assert.strictEqual(chain.VerifyCertSignatures(), !expired, chain.LastErrorText);
  }
});

test('reads names, numbers and keys of every kind', (t) => {
  const folder = tempFolder(t);
  const make = (key, ...options) => {
    openssl(folder, 'req', '-x509', '-nodes', '-keyout', 'key.pem', '-out', 'cert.pem', '-newkey', ...key, ...options);
    return fs.readFileSync(path.join(folder, 'cert.pem'), 'utf8');
  };
  const ec = ['ec', '-pkeyopt', 'ec_paramgen_curve:P-384'];
  openssl(folder, 'dsaparam', '-out', 'dsa.pem', '2048');
  fs.writeFileSync(path.join(folder, 'names.cnf'), [
    '[req]', 'distinguished_name=dn', 'prompt=no', 'string_mask=pkix', 'utf8=no', '[dn]', 'C=DE', 'O=\xE4\xF6, \\"x\\" & <y>',
    'OU=a+b', 'emailAddress=ann@example.org', 'serialNumber=7', 'x.2.5.4.97=VAT-1', '[holder]', 'CN=dir', '[san]',
    'subjectAltName=email:bob@example.org,DNS:example.org,IP:192.0.2.1,IP:2001:db8::1,URI:urn:x,dirName:holder,RID:1.2.3'
  ].join('\n'), 'latin1');

  const cert = compareWithHost(make(['rsa:2048'], '-config', 'names.cnf', '-extensions', 'san'));
  assert.strictEqual(cert.SubjectE, 'ann@example.org');
  assert.match(cert.SubjectDN, /O="äö, \\"x\\" & <y>", OU="a\+b", E=ann@example.org, SERIALNUMBER=7, OID.2.5.4.97=VAT-1/);
  for (const type of ['0x4', '0x100', '0x800', '0x2000']) {  // T61String, UniversalString, BMPString, UTF8String
    const config = `[req]\ndistinguished_name=dn\nprompt=no\nstring_mask=MASK:${type}\n[dn]\nO=Gr\xFCn\n`;
    fs.writeFileSync(path.join(folder, 'type.cnf'), config, 'latin1');
    assert.strictEqual(compareWithHost(make(['ed25519'], '-config', 'type.cnf')).SubjectDN, 'O=Grün', type);
  }
  for (const [key, ...options] of [
    [ec, '-subj', '/CN=several/UID=parts+CN=in one', '-set_serial', '0x00f3123456789abcdef0123456789abcdef01234'],
    [ec, '-subj', '/O=no common name', '-set_serial', '-129'],
    [ec, '-subj', '/CN=v', '-addext', 'subjectKeyIdentifier=none', '-set_serial', '0'],
    [['ed25519'], '-subj', '/CN=x'],
    [['dsa:dsa.pem'], '-subj', '/CN=x', '-sha256'],
    [['rsa:2048'], '-subj', '/CN=x', '-sha384', '-sigopt', 'rsa_padding_mode:pss'],
    [['rsa:1024'], '-subj', '/CN=x', '-md5'],
  ]) {
    const pem = make(key, ...options), own = compareWithHost(pem), chain = own.GetCertChain();
    assert.ok(chain.VerifyCertSignatures(), `${key} ${options}: ${chain.LastErrorText}`);
    const broken = own.ExportCertDer();
    broken[broken.length - 5] ^= 1;
    const changed = new Cert();
    assert.ok(changed.LoadBinary(broken));
    assert.ok(!changed.GetCertChain().VerifyCertSignatures(), `${key} ${options}`);
  }
});

test('keeps a key only with its own certificate, and goes through the forms of files', async (t) => {
  const folder = tempFolder(t), file = (name) => path.join(folder, name);
  for (const name of ['root', 'ann', 'bob', 'eve']) {
    openssl(folder, 'req', '-x509', '-nodes', '-newkey', 'ed25519', '-keyout', `${name}.key`, '-out', `${name}.pem`,
      '-subj', `/C=DE/CN=${name}`, ...(name === 'root' || name === 'eve' ? [] : ['-CA', 'root.pem', '-CAkey', 'root.key']));
  }
  const text = (name) => fs.readFileSync(file(name), 'utf8');
  openssl(folder, 'crl2pkcs7', '-nocrl', '-certfile', 'ann.pem', '-certfile', 'root.pem', '-outform', 'DER', '-out', 'chain.p7b');

  const ann = new Cert(), key = new PrivateKey();
  assert.ok(ann.LoadBinary(fs.readFileSync(file('chain.p7b'))));
  assert.deepStrictEqual([ann.SubjectCN, ann.IssuerCN, ann.HasPrivateKey()], ['ann', 'root', false]);
  assert.strictEqual(ann.ExportPrivateKey(), null);
  assert.ok(key.LoadPem(text('bob.key')));
  assert.ok(!ann.SetPrivateKey(key));
  assert.match(ann.LastErrorText, /This is not the private key for this certificate\./);
  assert.ok(key.LoadPem(text('ann.key')));
  assert.ok(ann.SetPrivateKey(key));
  assert.ok(ann.HasPrivateKey());

  const chain = ann.GetCertChain();
  assert.deepStrictEqual([chain.NumCerts, chain.ReachesRoot, chain.VerifyCertSignatures()], [2, true, true]);
  assert.strictEqual(chain.GetCert(2), null);
  assert.ok(!chain.IsRootTrusted());
  const roots = new TrustedRoots();
  assert.ok(roots.AddCert(chain.GetCert(1)));
  assert.ok(chain.IsRootTrusted());
  const claimed = new JsonObject(), foreign = new CertChain();
  claimed.Load(JSON.stringify({ x5c: ['eve', 'root'].map((name) => text(`${name}.pem`).replace(/-----.*-----|\s/g, '')) }));
  assert.ok(foreign.LoadX5C(claimed));
  assert.ok(!foreign.IsRootTrusted());

  // An authority that may have none below it
  const issue = (name, issuer, constraints) => openssl(folder, 'req', '-x509', '-nodes', '-newkey', 'ed25519', '-keyout', `${name}.key`, '-out', `${name}.pem`,
    '-subj', `/CN=${name}`, '-CA', `${issuer}.pem`, '-CAkey', `${issuer}.key`, '-addext', `basicConstraints=critical,${constraints}`);
  issue('sub1', 'root', 'CA:TRUE,pathlen:0');
  issue('sub2', 'sub1', 'CA:TRUE');
  issue('low', 'sub2', 'CA:FALSE');
  issue('fine', 'sub1', 'CA:FALSE');
  for (const [names, valid] of [[['fine', 'sub1', 'root'], true], [['low', 'sub2', 'sub1', 'root'], false], [['low', 'sub2', 'sub1'], false]]) {
    claimed.Load(JSON.stringify({ x5c: names.map((name) => text(`${name}.pem`).replace(/-----.*-----|\s/g, '')) }));
    assert.ok(foreign.LoadX5C(claimed));
    assert.equal(foreign.VerifyCertSignatures(), valid, foreign.LastErrorText);
    assert.equal(foreign.IsRootTrusted(), valid);
  }

  // The forms of one certificate
  const base64 = ann.GetEncoded();
  assert.match(base64, /\r\n/);
  ann.UncommonOptions = 'Base64CertNoCRLF';
  assert.strictEqual(ann.GetEncoded(), base64.replace(/\s/g, ''));
  const again = load(base64);
  assert.strictEqual(again.SubjectDN, 'C=DE, CN=ann');
  assert.ok(!again.LoadPem('nothing'));
  assert.strictEqual(again.SubjectDN, '');
  assert.strictEqual(again.ExportCertDer().length, 0);
  assert.ok(!again.LastMethodSuccess);

  // A PEM text with everything, as its reader writes it and others read it
  openssl(folder, 'pkcs8', '-topk8', '-in', 'ann.key', '-out', 'sealed.key', '-passout', 'pass:secret');
  const pem = new Pem();
  const all = text('bob.pem') + text('ann.pem') + text('root.pem') + text('sealed.key');
  assert.ok(!pem.LoadPem(all, 'wrong'));
  assert.strictEqual(pem.NumCerts, 0);
  assert.ok(pem.LoadPem(all, 'secret'), pem.LastErrorText);
  assert.deepStrictEqual([pem.NumCerts, pem.NumPrivateKeys], [3, 1]);
  assert.ok(pem.GetCert(1).HasPrivateKey());
  assert.strictEqual(pem.GetPrivateKey(0).GetPem(), key.GetPem());
  const written = pem.ToPem();
  assert.match(written, /subject=\/C=DE\/CN=ann\r\nissuer=\/C=DE\/CN=root\r\n-----BEGIN CERTIFICATE/);
  assert.match(written, /subject=\/C=DE\/CN=root\r\n-----BEGIN CERTIFICATE/);
  assert.strictEqual(crypto.createPrivateKey(written).asymmetricKeyType, 'ed25519');
  assert.ok(pem.LoadPem(written, ''));
  assert.strictEqual(pem.ToPem(), written);
  fs.writeFileSync(file('all.pem'), written);
  const task = pem.LoadPemFileAsync(file('all.pem'), '');
  await new Promise((resolve) => task.Run(resolve));
  assert.ok(task.TaskSuccess && task.GetResultBool());

  // x5c, as JSON web keys have it
  const json = new JsonObject(), fromJson = new CertChain();
  json.Load(JSON.stringify({ x5c: [ann, chain.GetCert(1)].map((cert) => cert.ExportCertDer().toString('base64')) }));
  assert.ok(fromJson.LoadX5C(json));
  assert.strictEqual(fromJson.GetCert(1).SubjectCN, 'root');
  assert.ok(fromJson.VerifyCertSignatures());
  json.Load('{"x5c":["AAAA"]}');
  assert.ok(!fromJson.LoadX5C(json));
  assert.match(fromJson.LastErrorText, /Failed to parse cert at index\./);
  assert.ok(!fromJson.VerifyCertSignatures());  // an empty chain proves nothing

  // The vault
  fs.writeFileSync(file('ann-all.pem'), text('ann.pem') + text('ann.key'));
  const vault = new XmlCertVault(), opened = new XmlCertVault();
  assert.ok(vault.AddPemFile(file('ann-all.pem'), ''));
  assert.ok(vault.AddPemFile(file('bob.pem'), ''));
  assert.ok(!vault.SaveXmlFile(file('vault.xml')));
  assert.ok(!fs.existsSync(file('vault.xml')));
  vault.MasterPassword = 'master';
  assert.ok(vault.SaveXmlFile(file('vault.xml')));
  assert.ok(vault.SaveXmlFile(file('vault.xml')));
  assert.equal(fs.statSync(file('vault.xml')).mode & 0o777, 0o600);
  opened.MasterPassword = 'other';
  assert.ok(!opened.LoadXmlFile(file('vault.xml')));
  assert.ok(!opened.LastErrorText.includes('other'));
  assert.ok(!opened.SaveXmlFile(file('vault.xml')));  // which would lose the keys
  opened.MasterPassword = 'master';
  assert.ok(opened.LoadXmlFile(file('vault.xml')), opened.LastErrorText);
  const fromVault = load(text('ann.pem'));
  assert.ok(!fromVault.HasPrivateKey());
  assert.ok(fromVault.UseCertVault(opened));
  assert.ok(fromVault.HasPrivateKey());
});

test('asks for certificates', (t) => {
  const folder = tempFolder(t), request = path.join(folder, 'request.pem');
  for (const [algorithm, ...options] of [
    ['rsa', '-pkeyopt', 'rsa_keygen_bits:2048'], ['ec', '-pkeyopt', 'ec_paramgen_curve:P-256'], ['ed25519'],
    ['rsa-pss', '-pkeyopt', 'rsa_keygen_bits:2048'],
  ]) {
    const key = new PrivateKey(), csr = new Csr();
    assert.ok(key.LoadPem(openssl(folder, 'genpkey', '-algorithm', algorithm, ...options)));
    csr.SubjectDN = 'C=DE, O="Grün, Blau", SERIALNUMBER=Ä_1, CN=www.example.org';
    const pem = csr.CreateCsrPem(key);
    assert.ok(pem, csr.LastErrorText);
    fs.writeFileSync(request, pem);
    assert.match(openssl(folder, 'req', '-in', 'request.pem', '-verify', '-noout', '-subject', '-nameopt', 'utf8,sep_comma_plus'),
      /subject=C=DE,O=Grün\\?, Blau,serialNumber=Ä_1,CN=www.example.org/);
    assert.ok(csr.VerifyCsr());
    const read = new Csr();
    assert.ok(read.LoadCsrPem(pem));
    assert.strictEqual(read.SubjectDN, 'C=DE, O="Grün, Blau", SERIALNUMBER=Ä_1, CN=www.example.org');
    const bytes = Buffer.from(pem.replace(/-.*-|\s/g, ''), 'base64');
    bytes[bytes.length - 3] ^= 1;
    assert.ok(read.LoadCsrPem(`-----BEGIN CERTIFICATE REQUEST-----\n${bytes.toString('base64')}\n-----END CERTIFICATE REQUEST-----`));
    assert.ok(!read.VerifyCsr());
    csr.SubjectDN = 'no name';
    assert.strictEqual(csr.CreateCsrPem(key), null);
  }
});
