'use strict';

const { after, before, test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const path = require('node:path');
const tls = require('node:tls');
const { execFileSync, spawnSync } = require('node:child_process');
const { setTimeout: sleep } = require('node:timers/promises');
const { BinData, Cert, JsonObject, PrivateKey, PublicKey, Rsa, SCard, ScMinidriver, Socket, StringTable, TrustedRoots, Vedor2, XmlDSigGen } =
  require('../..');
const { certificate, serve } = require('./servers.js');

const atr = '3B9813400AA503010101AD1311', name = 'Test 00 00';
const { folder, move, remove } = require('./card-reader.js')(atr);
const at = (file) => path.join(folder, file);
const run = (program, ...args) => execFileSync(program, args.map(String), { env: { ...process.env, LD_PRELOAD: '' }, stdio: 'pipe' });
const ok = (object, result) => (assert.ok(result, object.LastErrorText), result);
const parsed = (json) => JSON.parse(json.Emit());
const dataOf = (content) => {
  const data = new BinData();
  data.AppendBinary(Buffer.from(content));
  return data;
};

// The user's settings say which driver a card has.
const key = 'LOCAL_MACHINE/SOFTWARE/Microsoft/Cryptography/Calais/SmartCards';
const settings = (library, mask = 'FFFFFFFFFFFFFFFFFFFFFFFF00') => {
  fs.mkdirSync(at('quarvel'), { recursive: true });
  fs.writeFileSync(at('quarvel/settings'), `[${key}/Broken]\nATR = 3B\n[${key}/Our Card]\nATR = 3b 98 13400AA503010101AD13 FF\n` +
    `ATRMask = ${mask}\n80000001 = ${library}\nCrypto Provider = Ours\n`);
};
const driver = at('minidriver.so');

before(async () => {
  process.env.XDG_CONFIG_HOME = folder;
  // OpenSSL goes into the library, since the host has one of its own.
  run('cc', '-shared', '-fPIC', '-Wno-deprecated-declarations', `-I${path.join(__dirname, '../../src/tokens/minidriver')}`, '-o', driver,
    path.join(__dirname, 'minidriver.c'), '-l:libcrypto.a', '-Wl,--exclude-libs,ALL');
  for (const [id, serial, options] of [['rsa', '0x1A2B', ['-newkey', 'rsa:2048']], ['kex', '0x1A2C', ['-newkey', 'rsa:2048']],
    ['ec', '0x1A2D', ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-384']]]) {
    run('openssl', 'req', '-x509', '-nodes', '-days', 9, '-subj', `/O=Test/CN=Ann ${id}`, '-set_serial', serial, ...options,
      '-keyout', at(`${id}.key`), '-out', at(`${id}.pem`), '-addext', 'extendedKeyUsage=clientAuth,emailProtection');
    run('openssl', 'pkcs12', '-export', '-in', at(`${id}.pem`), '-inkey', at(`${id}.key`), '-passout', 'pass:x', '-out', at(`${id}.pfx`));
  }
  await move('in');
  const scard = new SCard(), json = new JsonObject();
  for (let i = 0; i < 500 && !(scard.FindSmartcards(json) && /present/.test(json.Emit())); ++i) await sleep(20);
});
after(remove);

const x509 = (id) => new crypto.X509Certificate(fs.readFileSync(at(`${id}.pem`)));
const pfx = (id) => {
  const cert = new Cert();
  ok(cert, cert.LoadPfxFile(at(`${id}.pfx`), 'x'));
  return cert;
};
const acquired = () => {
  settings(driver);
  const card = new ScMinidriver();
  ok(card, card.AcquireContext(name));
  return card;
};

test('the settings tell which driver a card has', () => {
  const scard = new SCard(), json = new JsonObject(), card = new ScMinidriver();
  const windows = () => (ok(scard, scard.FindSmartcards(json)), parsed(json).reader[0].card.windows);
  assert.equal(windows(), undefined);
  assert.equal(card.AcquireContext(name), false);
  assert.match(card.LastErrorText, /Failed to open SOFTWARE\/Microsoft/);

  settings(driver);
  assert.deepEqual(windows(), { miniDriver: driver, cryptoProvider: 'Ours' });
  settings(driver, 'FFFFFFFFFFFFFFFFFFFFFFFFFF');
  assert.deepEqual(windows(), { miniDriver: 'msclmd.dll', cryptoProvider: 'Microsoft Base Smart Card Crypto Provider',
    keyStorageProvider: 'Microsoft Smart Card Key Storage Provider' });
});

test('a driver that fails in any way leaves the object as good as new', () => {
  const card = new ScMinidriver(), source = at('fault.cpp');
  assert.deepEqual([card.Atr, card.CardName, card.MaxContainers, card.RsaPaddingHash, card.RsaPaddingScheme], ['', '', -1, 'SHA256', 'PSS']);
  assert.deepEqual([card.PinAuthenticate('user', '1234'), card.DeleteContext()], [-2, false]);
  fs.writeFileSync(source, `#include "CardModule.h"
    uint32_t CardAcquireContext(CARD_DATA* card, uint32_t) { throw card->dwVersion; }`);
  run('g++', '-shared', '-fPIC', `-I${path.join(__dirname, '../../src/tokens/minidriver')}`, '-o', at('fault.so'), source);
  for (const [other, reason] of [['/missing.so', /LoadLibraryW failed/], ['libm.so.6', /CardAcquireContext function not found/]]) {
    settings(other);
    assert.equal(card.AcquireContext(name), false);
    assert.match(card.LastErrorText, reason);
    assert.deepEqual([card.CardName, card.VerboseLogging], ['', true]);
  }
  settings(at('fault.so'));
  assert.equal(card.AcquireContext(name), false);
  assert.match(card.LastErrorText, /version=7[^]*version=6[^]*version=5/);
  assert.equal(card.EnumFiles('', new StringTable()), false);
  assert.match(card.LastErrorText, /Must first AcquireContext\./);
  assert.equal(card.AcquireContext(name), false);
  assert.match(card.LastErrorText, /Call DeleteContext before/);
  assert.equal(card.DeleteContext(), false);

  settings(driver);
  ok(card, card.AcquireContext(name));
  assert.match(card.LastErrorText, /requested_card_data_version: 6/);
  assert.deepEqual([card.CardName, card.Atr, card.MaxContainers], ['Our Card', atr, 16]);
  ok(card, card.DeleteContext());
  assert.deepEqual([card.CardName, card.Atr, card.MaxContainers, card.DeleteContext()], ['', '', -1, false]);
});

test('files are written, listed, read and deleted', () => {
  const card = acquired(), names = new StringTable(), data = new BinData();
  ok(card, card.WriteFile(' ', 'cardcf', dataOf('abc')));
  ok(card, card.WriteFile('mscp', 'note', dataOf('')));
  ok(card, card.EnumFiles('', names));
  assert.equal(names.GetStrings(0, 0, false), 'cardcf\n');
  ok(card, card.ReadFile('', 'cardcf', data));
  assert.equal(data.GetString('utf-8'), 'abc');
  ok(card, card.ReadFile('mscp', 'note', data) && card.CardDeleteFile('mscp', 'note') && card.CardDeleteFile('', 'cardcf'));
  assert.equal(card.ReadFile('', 'cardcf', data), false);
  assert.match(card.LastErrorText, /SCARD_E_FILE_NOT_FOUND[^]*0x80100024/);
  ok(card, card.EnumFiles('', names));
  assert.equal(names.Count, 0);
});

test('a card makes keys, takes others, and signs with them', () => {
  const card = acquired(), signatureKey = new PublicKey(), exchangeKey = new PublicKey(), signature = new BinData();
  const made = [[0, 'signature', 'rsa', 2048], [1, 'kex', 'rsa', 1024], [2, 'sig', 'ecc', 256], [3, 'SIG', 'ecc', 521], [4, 'kex', 'ecc', 384]];
  for (const [index, spec, type, bits] of made) ok(card, card.GenerateKey(index, spec, type, bits, 'user'));
  for (const [index, spec, id] of [[5, 'sig', 'rsa'], [6, 'kex', 'rsa'], [7, 'sig', 'ec'], [8, 'kex', 'ec']]) {
    const key = new PrivateKey();
    ok(key, key.LoadPem(fs.readFileSync(at(`${id}.key`), 'utf8')));
    ok(card, card.ImportKey(index, spec, key, ''));
  }
  assert.equal(card.ImportKey(9, 'sig', new PrivateKey(), ''), false);
  assert.equal(card.GenerateKey(256, 'sig', 'rsa', 2048, ''), false);  // not container 0

  assert.equal(card.SignData(0, 'sig', 'sha256', dataOf('hello'), signature), false);
  assert.match(card.LastErrorText, /SCARD_W_SECURITY_VIOLATION/);
  assert.equal(card.PinAuthenticate('', '1234'), 0);
  for (let index = 0; index < 9; ++index) {
    ok(card, card.GetContainerKeys(index, signatureKey, exchangeKey));
    const [known, other] = signatureKey.KeyType === 'empty' ? [exchangeKey, signatureKey] : [signatureKey, exchangeKey];
    assert.equal(other.KeyType, 'empty');
    const key = crypto.createPublicKey(known.GetPem());
    for (const [scheme, hash] of [['PSS', 'sha256'], ['pkcs', 'SHA-512'], ['pkcs', 'sha1'], ['pkcs', 'md5']]) {
      Object.assign(card, { RsaPaddingScheme: scheme, RsaPaddingHash: hash });
      ok(card, card.SignData(index, 'sig', hash, dataOf('hello'), signature));  // by the other key where there is none
      const how = key.asymmetricKeyType === 'ec' ? { key, dsaEncoding: 'ieee-p1363' }
        : { key, padding: scheme === 'PSS' ? crypto.constants.RSA_PKCS1_PSS_PADDING : crypto.constants.RSA_PKCS1_PADDING };
      assert.ok(crypto.verify(hash.replace('-', ''), Buffer.from('hello'), how, signature.GetBinary()), `${index} ${scheme} ${hash}`);
    }
  }
  // What the caller has wrapped himself; but nothing that is no digest.
  const wrapped = Buffer.concat([Buffer.from('3021300906052b0e03021a05000414', 'hex'), crypto.createHash('sha1').update('hello').digest()]);
  card.RsaPaddingHash = 'none';
  ok(card, card.SignData(5, 'sig', 'none', dataOf(wrapped), signature));
  assert.ok(crypto.verify('sha1', Buffer.from('hello'), x509('rsa').publicKey, signature.GetBinary()));
  assert.equal(card.SignData(5, 'sig', 'none', dataOf('hello'), signature), false);
  assert.match(card.LastErrorText, /An error occurred in the CspPadData callback function/);
  assert.equal(signature.NumBytes, 0);
  ok(card, card.DeleteKeyContainer(0) && card.GetContainerKeys(0, signatureKey, exchangeKey));
  assert.deepEqual([signatureKey.KeyType, exchangeKey.KeyType], ['empty', 'empty']);
  for (let index = 1; index < 9; ++index) ok(card, card.DeleteKeyContainer(index));
});

test('PINs are tried, changed and forgotten', () => {
  const card = acquired();
  assert.deepEqual([card.PinAuthenticate('user', '0000'), card.LastMethodSuccess], [2, true]);
  assert.match(card.LastErrorText, /Incorrect PIN\./);
  assert.doesNotMatch(card.LastErrorText, /0000/);
  // What is no PIN costs no attempt, nor does the PIN of another role.
  assert.deepEqual(['3132333', '3132zz34'].map((hex) => card.PinAuthenticateHex('user', hex)), [-2, -2]);
  assert.deepEqual(['role3', '3', 'role8', '1234'].map((role) => card.PinAuthenticate(role, '0000')), [-2, -2, -2, -2]);
  assert.equal(card.PinAuthenticate('user', '0000'), 1);
  assert.deepEqual([card.PinAuthenticateHex('user', '31323334'), card.PinAuthenticate('Admin ', '1')], [0, -2]);
  assert.deepEqual([card.PinChange('', '1234', 'päss'), card.PinAuthenticate('', 'päss'), card.PinChange('', 'päss', '1234')], [0, 0, 0]);
  ok(card, card.PinDeauthenticate('user'));
  // The last wrong one leaves no attempt, and is no success.
  assert.deepEqual([1, 2, 3, 4].map(() => card.PinAuthenticate('user', 'x')), [2, 1, -3, -1]);
});

test('certificates are imported, found and deleted', () => {
  const card = acquired(), names = new StringTable(), json = new JsonObject(), cert = new Cert();
  const list = (part) => (ok(card, card.ListCerts(part, names)), Array.from({ length: names.Count }, (_, i) => names.StringAt(i)));
  assert.deepEqual(list('subjectCN'), []);  // no list of containers yet
  ok(card, card.ImportCert(pfx('rsa'), 12, 'sig', 'user') && card.ImportCert(pfx('kex'), 12, 'kex', 'user'));
  card.UncommonOptions = 'MakeDefaultContainer';
  ok(card, card.ImportCert(pfx('ec'), 3, 'sig', 'user'));
  assert.deepEqual(list('SubjectCN'), ['Ann ec', 'Ann kex', 'Ann rsa']);
  assert.deepEqual(list('serial'), ['ec', 'kex', 'rsa'].map((id) => x509(id).serialNumber));
  ok(card, card.GetCspContainerMap(json));
  const { containers } = parsed(json), named = (id) => ({ serialNum: x509(id).serialNumber, issuerCN: `Ann ${id}`, subjectCN: `Ann ${id}` });
  assert.match(containers[0].guid, /^\{[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\}$/);
  assert.deepEqual(containers.map(({ guid, ...rest }) => rest), [
    { index: 3, default: true, sigKeySizeBits: 384, kexKeySizeBits: 0, sigCert: named('ec') },
    { index: 12, default: false, sigKeySizeBits: 2048, kexKeySizeBits: 2048, sigCert: named('rsa'), kexCert: named('kex') }]);

  for (const [index, spec, found] of [[-1, '', 'ec'], [-1, ' KEX', 'kex'], [12, 'sig', 'rsa'], [12, 'kex', 'kex'], [12, 'any', 'rsa']]) {
    ok(card, card.GetCert(index, spec, cert));
    assert.equal(cert.SubjectCN, `Ann ${found}`);
  }
  for (const [index, spec, reason] of [[13, '', /out of range/], [4, '', /not a valid container/], [3, 'kex', /No key-exchange key in/]]) {
    assert.equal(card.GetCert(index, spec, cert), false);
    assert.match(card.LastErrorText, reason);
  }
  ok(card, card.FindCert('IssuerCN', `${x509('kex').serialNumber}:Ann kex`, cert) && card.FindCert('serial', x509('ec').serialNumber.toLowerCase(), cert));
  assert.deepEqual([cert.SubjectCN, card.FindCert('subjectCN', 'Bob', cert)], ['Ann ec', false]);

  // Another issuer may have the same name, and have given the same number.
  run('openssl', 'req', '-x509', '-key', at('rsa.key'), '-subj', '/O=Other/CN=Ann rsa', '-set_serial', '0x1A2B', '-out', at('other.pem'));
  ok(card, cert.LoadPem(fs.readFileSync(at('other.pem'), 'utf8')) && card.DeleteCert(cert, true));
  assert.deepEqual(list(''), ['Ann ec', 'Ann kex', 'Ann rsa']);
  // The other certificate of a container keeps its key.
  ok(card, card.DeleteCert(pfx('rsa'), false));
  assert.deepEqual(list(''), ['Ann ec', 'Ann kex']);
  ok(card, card.DeleteCert(pfx('kex'), true) && card.DeleteCert(pfx('ec'), true) && card.DeleteCert(pfx('ec'), true));
  assert.deepEqual(list(''), []);
  const keys = [new PublicKey(), new PublicKey()];
  ok(card, card.GetContainerKeys(12, ...keys));
  assert.deepEqual(keys.map(({ KeyType }) => KeyType), ['empty', 'empty']);
  ok(card, card.CardDeleteFile('mscp', 'cmapfile'));
});

test('messages, documents and TLS clients are signed on the card', async (t) => {
  let card = acquired();
  const rsa = new Rsa(), roots = new TrustedRoots();
  [['rsa', 'sig'], ['kex', 'kex'], ['ec', 'sig']].forEach(([id, spec], i) => ok(card, card.ImportCert(pfx(id), Math.floor(i / 2), spec, '')));
  const { port } = await serve(t, (files) => tls.createServer({
    cert: fs.readFileSync(files.cert), key: fs.readFileSync(files.key), requestCert: true, rejectUnauthorized: false,
  }, (socket) => socket.on('error', () => {}).end(socket.getPeerCertificate().serialNumber)),
  { cert: certificate('server.pem'), key: certificate('server.key') });
  ok(roots, roots.LoadPemFile(certificate('root.pem')));
  const certs = ['rsa', 'kex', 'ec'].map((id) => {
    const cert = new Cert();
    ok(card, card.FindCert('subjectCN', `Ann ${id}`, cert));
    return [id, cert];
  });

  ok(rsa, rsa.SetX509Cert(certs[0][1], true));
  assert.equal(rsa.SignString('hello', 'sha256').length, 0);  // without a PIN
  for (const [, cert] of certs) cert.SmartCardPin = '1234';
  for (const [id, cert] of certs) {
    assert.deepEqual([cert.HasPrivateKey(), cert.ExportPrivateKey()], [true, null]);
    if (id !== 'ec') {
      ok(rsa, rsa.SetX509Cert(cert, true));
      assert.ok(crypto.verify('sha256', Buffer.from('hello'), x509(id).publicKey, rsa.SignString('hello', 'sha256')), rsa.LastErrorText);
    }
    for (const how of id === 'ec' ? [{}] : [{}, { SigningAlg: 'pss' }]) {
      const cms = Object.assign(new Vedor2(), { HashAlgorithm: 'sha384', ...how });
      ok(cms, cms.SetSigningCert(cert));
      const input = cms.OpaqueSignBytes(Buffer.from('hello'));
      ok(cms, input.length);
      const { stdout, stderr } = spawnSync('openssl', ['cms', '-verify', '-inform', 'DER', '-noverify'], { input, env: { ...process.env, LD_PRELOAD: '' } });
      assert.equal(String(stdout), 'hello', String(stderr));
    }
    const xml = Object.assign(new XmlDSigGen(), { SigLocation: 'a', KeyInfoType: 'X509Data' });
    ok(xml, xml.SetX509Cert(cert, true) && xml.AddSameDocRef('', 'sha256', 'EXCL_C14N', '', ''));
    fs.writeFileSync(at('signed.xml'), ok(xml, xml.CreateXmlDSig('<a>tea</a>')));
    run('xmlsec1', '--verify', '--pubkey-cert-pem', at(`${id}.pem`), at('signed.xml'));

    const socket = new Socket();
    ok(socket, socket.SetSslClientCert(cert));
    ok(socket, socket.Connect('localhost', port, true, 20000));
    assert.equal(socket.ReceiveString(), x509(id).serialNumber);
  }

  // Another key in the same place is not the certificate's.
  ok(card, card.GenerateKey(1, 'sig', 'ecc', 384, '') && card.GenerateKey(0, 'kex', 'rsa', 2048, ''));
  for (const [, cert] of certs.slice(1)) {
    const cms = new Vedor2();
    ok(cms, cms.SetSigningCert(cert));
    assert.equal(cms.OpaqueSignBytes(Buffer.from('hello')).length, 0);
    assert.match(cms.LastErrorText, /signed with another key than the certificate's/);
  }

  // Many at once, though the object is gone and others end the login.
  const signers = Array.from({ length: 12 }, () => {
    const signer = new Vedor2();
    ok(signer, signer.SetSigningCert(certs[0][1]));
    return signer;
  });
  card = null;
  global.gc?.();
  ok(rsa, acquired().PinDeauthenticate('user'));
  const messages = await Promise.all(signers.map((signer) => new Promise((resolve) => {
    const task = signer.OpaqueSignBytesAsync(Buffer.from('hello'));
    task.Run(() => resolve(task.GetResultBytes()));
  })));
  messages.forEach((message, i) => ok(signers[i], message.length));
  card = acquired();  // closed, it signs no more
  ok(card, card.GetCert(0, 'sig', certs[0][1]) && card.DeleteContext() && rsa.SetX509Cert(certs[0][1], true));
  assert.equal(rsa.SignString('hello', 'sha256').length, 0);
  assert.match(rsa.LastErrorText, /Must first AcquireContext\./);
});

test('a card tells what it can do', () => {
  const card = acquired(), json = new JsonObject();
  ok(card, card.GetCardProperties(json));
  assert.deepEqual(parsed(json), {
    bytesAvailable: 9000, containersAvailable: -1, maxKeyContainers: 16, guid: '03020100-0504-0706-0809-0a0b0c0d0e0f', pins: ['user'],
    pin: { user: { type: 'regular', purpose: 'authentication', changePermission: ['user', 'admin'], unblockPermission: ['admin'],
      cachePolicy: 'normal', policyInfo: '0000001e', flags: '00000010' } },
    algorithms: ['AES', 'RSA', 'ECDSA'], paddingSchemes: ['block', 'pkcs1', 'pss'],
  });
});
