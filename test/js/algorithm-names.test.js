'use strict';

const { after, test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const q = require('../..');
const { certificate } = require('./servers.js');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'algorithm-names-'));
after(() => fs.rmSync(folder, { recursive: true }));
const file = path.join(folder, 'plain'), other = path.join(folder, 'sealed');
fs.writeFileSync(file, 'x');

const data = Buffer.from('I owe you 5'), digest = crypto.createHash('sha1').update(data).digest();
const filled = (object, ...content) => (object.Append ? object.Append(...content) : object.AppendBinary(...content), object);
const bytes = () => filled(new q.BinData(), data);
const cert = new q.Cert(), rsaKey = new q.PrivateKey(), ecKey = new q.PrivateKey(), prng = new q.Prng();
const pemOf = (type, options) => crypto.generateKeyPairSync(type, options).privateKey.export({ type: 'pkcs8', format: 'pem' });
assert.ok(cert.LoadPem(['pem', 'key'].map((end) => fs.readFileSync(certificate(`client.${end}`), 'utf8')).join('')));
assert.ok(rsaKey.LoadPem(pemOf('rsa', { modulusLength: 2048 })) && ecKey.LoadPem(pemOf('ec', { namedCurve: 'P-256' })));

const rsa = () => {
  const one = new q.Rsa();
  assert.ok(one.ImportPrivateKeyObj(rsaKey));
  return one;
};
const vedor = () => {
  const one = Object.assign(new q.Vedor2(), { SecretKey: Buffer.alloc(32, 1), PbesPassword: 'secret' });
  one.AddEncryptCert(cert);
  return one;
};
const dkim = () => {
  const one = Object.assign(new q.Dkim(), { DkimDomain: 'example.com', DkimSelector: 'tea' });
  assert.ok(one.SetDkimPrivateKey(rsaKey));
  return one;
};
const mime = () => {
  const one = new q.Mime();
  one.SetBodyFromPlainText('x');
  return one;
};
const xmlSigner = () => {
  const one = Object.assign(new q.XmlDSigGen(), { SigLocation: 'a' });
  assert.ok(one.SetPrivateKey(rsaKey));
  return one;
};
const signXml = (one, digestMethod) => {
  one.AddSameDocRef('', digestMethod, 'EXCL_C14N', '', '');
  return one.CreateXmlDSig('<a/>');
};
const sendable = (settings) => {
  const email = Object.assign(new q.Email(), { Subject: 'x', Body: 'x', From: 'ann@example.com' }, settings);
  email.AddTo('Bob', 'bob@example.com');
  assert.ok(email.SetSigningCert(cert) && email.SetEncryptCert(cert));
  return email;
};

// Who took "sha265" for SHA-1 would sign and protect by that, and nobody would notice.
test('a name that nobody knows fails whoever needs it, and an empty one is the usual', () => {
  const named = (method, ...args) => [method, (one, name) => one[method](...args.map((arg) => (arg === '?' ? name : arg)))];
  const cases = [
    // The setting, or the argument '?'; who has it; and the methods that need it
    ['CipherMode', vedor, {}, named('EncryptBytes', data), named('DecryptBytes', data), named('QvEncryptFile', file, other)],
    ['CryptAlgorithm', vedor, {}, named('EncryptBytes', data), named('DecryptStringENC', 'AAAA'), named('QvDecryptFile', file, other)],
    ['HashAlgorithm', vedor, {}, named('HashBytes', data), named('HashBeginBytes', data), named('HashFinal'), named('HashFile', file), named('MacBytes', data)],
    ['PbesAlgorithm', vedor, { CryptAlgorithm: 'pbes2' }, named('EncryptBytes', data), named('DecryptBytes', data)],
    ['Pkcs7CryptAlg', vedor, { CryptAlgorithm: 'pki' }, named('EncryptBytes', data)],
    ['OaepHash', vedor, { CryptAlgorithm: 'pki', OaepPadding: true }, named('EncryptBytes', data)],
    ['hashName', vedor, {}, named('Pbkdf1', 'x', 'utf-8', '?', 'AAAA', 2, 128, 'hex'), named('Pbkdf2', 'x', 'utf-8', '?', 'AAAA', 2, 128, 'hex'),
      named('Hotp', 'AAAA', 'hex', '1', 6, -1, '?'), named('Totp', 'AAAA', 'hex', '0', '59', 30, 6, -1, '?')],
    ['hashName', rsa, {}, named('SignBytes', data, '?'), named('SignStringENC', 'x', '?'), named('SignHash', digest, '?'),
      named('SignBd', bytes(), '?', new q.BinData()), named('VerifyHash', digest, '?', rsa().SignHash(digest, 'sha1'))],
    ['OaepHash', rsa, { OaepPadding: true }, named('EncryptBytes', data, false), named('DecryptBytes', Buffer.alloc(256, 1), true)],
    ['OaepMgfHash', rsa, { OaepPadding: true }, named('EncryptStringENC', 'x', false)],
    ['hashName', () => new q.Ecc(), {}, named('SignBd', bytes(), '?', 'hex', ecKey, prng), named('VerifyBd', bytes(), '?', '00', 'hex', cert.ExportPublicKey())],
    ['SigningHashAlg', mime, {}, named('ConvertToSigned', cert), named('AddDetachedSignature', cert)],
    ['Pkcs7CryptAlg', mime, {}, named('Encrypt', cert)],
    ['SigningHashAlg', () => new q.MailMan(), {}, ['RenderToMime', (one, SigningHashAlg) => one.RenderToMime(sendable({ SigningHashAlg, SendSigned: true }))]],
    ['Pkcs7CryptAlg', () => new q.MailMan(), {}, ['RenderToMime', (one, Pkcs7CryptAlg) => one.RenderToMime(sendable({ Pkcs7CryptAlg, SendEncrypted: true }))]],
    ['DkimAlg', dkim, {}, named('DkimSign', filled(new q.BinData(), Buffer.from('From: ann@example.com\r\n\r\nHi\r\n')))],
    ['hashName', xmlSigner, {}, ['CreateXmlDSig', signXml]],
    ['hashName', () => new q.Http(), {}, named('CreateTimestampRequest', '?', digest.toString('base64'), '', false, false, new q.BinData()),
      named('DownloadHash', 'http://localhost:9/', '?', 'hex')],
  ];
  for (const [what, make, settings, ...calls] of cases)
    for (const name of ['sha265', 'aes-gcm']) {
      const one = Object.assign(make(), settings), isSetting = what in one;
      if (isSetting) {
        one[what] = name;
        assert.equal(one[what], name);
      }
      for (const [method, call] of calls) {
        const about = `${one.constructor.name}.${method}: ${what} ${name}`, result = call(one, name);
        assert.ok(!(result?.length ?? result > 0) && !one.LastMethodSuccess, about);
        assert.match(one.LastErrorText, new RegExp(`${what} is not .* There are [^]*${name}`), about);
      }
    }

  // Names of other digests, which hold one that is known
  for (const name of ['sha512-256', 'SHA-512/224']) assert.equal(rsa().SignBytes(data, name).length, 0, name);
  for (const HashAlgorithm of ['RSA-SHA384', 'sha512-256']) assert.equal(Object.assign(vedor(), { HashAlgorithm }).HashBytes(data).length, 0, HashAlgorithm);

  const usual = vedor(), pbkdf2 = (name) => usual.Pbkdf2('x', 'utf-8', name, 'AAAA', 2, 128, 'hex');
  for (const name of ['', 'SHA', 'sha_1']) assert.equal(pbkdf2(name), pbkdf2('sha1'), name);
  Object.assign(usual, { HashAlgorithm: '', CryptAlgorithm: '' });
  assert.deepEqual([usual.HashAlgorithm, usual.HashBytes(data), usual.CryptAlgorithm], ['sha1', digest, 'aes']);
  assert.equal(vedor({}).EncryptBytes(data).length, 16);
  assert.equal(Object.assign(vedor(), { CipherMode: 'aes-gcm', CryptAlgorithm: 'none' }).EncryptBytes(data).length, data.length);

  // Who checks a signature finds out by himself which digest it has, unless that is a weak one.
  const checker = rsa();
  for (const [name, good] of [['sha256', true], ['sha1', false]])
    assert.equal(checker.VerifyBytes(data, 'sha265', checker.SignBytes(data, name)), good, name);

  const secret = filled(new q.SecureString(), 'x');
  secret.MaintainHash = 'sha265';
  assert.deepEqual([secret.MaintainHash, secret.HashVal('hex'), secret.VerifyHash('', 'hex')], ['sha265', null, false]);
});
