'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { BinData, Cert, PrivateKey, PublicKey, Rsa } = require('../..');
const { certificate } = require('./servers.js');

const { privateKey, publicKey } = crypto.generateKeyPairSync('rsa', { modulusLength: 2048 });
const privatePem = privateKey.export({ type: 'pkcs8', format: 'pem' });
const publicPem = publicKey.export({ type: 'spki', format: 'pem' });
const message = Buffer.from('Grüße, '.repeat(60));
const { RSA_PKCS1_PADDING, RSA_PKCS1_OAEP_PADDING, RSA_PKCS1_PSS_PADDING } = crypto.constants;

const rsaWith = (settings, key = privatePem) => {
  const rsa = new Rsa();
  Object.assign(rsa, settings);
  assert.ok(key.includes('PRIVATE') ? rsa.ImportPrivateKey(key) : rsa.ImportPublicKey(key), rsa.LastErrorText);
  return rsa;
};

test('settings', () => {
  const rsa = new Rsa();
  assert.deepEqual([rsa.Charset, rsa.EncodingMode, rsa.OaepHash, rsa.PssSaltLen, rsa.NumBits], ['utf-8', 'base64', 'sha1', -1, 0]);
  rsa.OaepHash = 'SHA-512';
  rsa.Charset = ' Shift _ JIS ';
  assert.deepEqual([rsa.OaepHash, rsa.Charset], ['sha512', 'shift_jis']);
  assert.equal(rsa.SignBytes(message, 'sha256').length, 0);
  assert.match(rsa.LastErrorText, /No signature key\./);
  assert.equal(rsa.GenerateKey(100), false);
  assert.match(rsa.LastErrorText, /RSA key size out of range/);
});

test('messages of any length are encrypted for the host, and the other way round', () => {
  for (const [settings, options] of [
    [{}, { padding: RSA_PKCS1_PADDING }],
    [{ OaepPadding: true }, { padding: RSA_PKCS1_OAEP_PADDING, oaepHash: 'sha1' }],
    [{ OaepPadding: true, OaepHash: 'sha256', OaepMgfHash: 'sha256' }, { padding: RSA_PKCS1_OAEP_PADDING, oaepHash: 'sha256' }],
    [{ OaepPadding: true, OaepHash: 'sha512', OaepMgfHash: 'sha512' }, { padding: RSA_PKCS1_OAEP_PADDING, oaepHash: 'sha512' }],
  ]) {
    const rsa = rsaWith(settings), encrypted = rsaWith(settings, publicPem).EncryptBytes(message, false);
    if (options.padding === RSA_PKCS1_OAEP_PADDING) {
      const blocks = Array.from({ length: encrypted.length / 256 }, (_, i) => encrypted.subarray(256 * i, 256 * i + 256));
      assert.deepEqual(Buffer.concat(blocks.map((block) => crypto.privateDecrypt({ key: privateKey, ...options }, block))), message);
    }
    assert.deepEqual(rsa.DecryptBytes(encrypted, true), message);
    const short = message.subarray(0, 50);
    assert.deepEqual(rsa.DecryptBytes(crypto.publicEncrypt({ key: publicKey, ...options }, short), true), short);

    const text = 'Zürich 😀';
    assert.equal(rsa.DecryptStringENC(rsa.EncryptStringENC(text, false), true), text);
    assert.equal(rsa.DecryptString(rsa.EncryptString(text, false), true), text);
    assert.deepEqual(rsa.DecryptBytesENC(rsa.EncryptBytesENC(short, false), true), short);
    const data = new BinData();
    data.AppendBinary(message);
    assert.ok(rsa.EncryptBd(data, false) && rsa.DecryptBd(data, true));
    assert.deepEqual(data.GetBinary(), message);
    encrypted[200] ^= 1;
    assert.equal(rsa.DecryptStringENC(encrypted.toString('base64'), true), null);
    assert.equal(rsa.DecryptStringENC('???', true), null);
  }
  const byPrivateKey = rsaWith({}).EncryptBytes(message.subarray(0, 9), true);
  assert.deepEqual(rsaWith({}, publicPem).DecryptBytes(byPrivateKey, false), message.subarray(0, 9));
  const block = rsaWith({ NoUnpad: true }, publicPem).DecryptBytes(byPrivateKey, false);
  assert.ok(block.length > 250 && block.subarray(-9).equals(message.subarray(0, 9)));
});

test('a key that was made for PSS signs in no other way', () => {
  for (const hashAlgorithm of [undefined, 'sha384']) {
    const pair = crypto.generateKeyPairSync('rsa-pss', { modulusLength: 2048, hashAlgorithm, mgf1HashAlgorithm: hashAlgorithm });
    const key = new PrivateKey();
    assert.ok(key.LoadPem(pair.privateKey.export({ type: 'pkcs8', format: 'pem' })), key.LastErrorText);
    assert.ok(crypto.createPrivateKey(key.GetPem()).equals(pair.privateKey));
    const signature = rsaWith({}, key.GetPem()).SignBytes(message, 'sha384');
    assert.ok(crypto.verify('sha384', message, pair.publicKey, signature));
    const other = new Rsa();
    assert.ok(other.ImportPrivateKeyObj(key) && other.ImportPrivateKeyObj(other.ExportPrivateKeyObj()), other.LastErrorText);
    assert.ok(crypto.verify('sha384', message, pair.publicKey, other.SignBytes(message, 'sha384')));
  }
});

test('signatures are checked by the host, and the other way round', () => {
  for (const [name, saltLength] of [['sha256', 32], ['sha384', 48], ['sha512', 10], ['sha1', 20]])
    for (const pss of [false, true]) {
      const rsa = rsaWith({ OaepPadding: pss, PssSaltLen: saltLength }), checker = rsaWith({}, publicPem);
      const options = pss ? { padding: RSA_PKCS1_PSS_PADDING, saltLength } : {};
      const signature = rsa.SignBytes(message, name);
      assert.ok(crypto.verify(name, message, { key: publicKey, ...options }, signature));
      assert.ok(checker.VerifyBytes(message, name, signature));  // the other padding is tried
      assert.ok(checker.VerifyBytes(message, name, crypto.sign(name, message, { key: privateKey, ...options })));
      assert.equal(checker.VerifyBytes(message.subarray(1), name, signature), false);

      const hash = crypto.createHash(name).update(message).digest();
      assert.ok(crypto.verify(name, message, { key: publicKey, ...options }, rsa.SignHash(hash, name)));
      assert.ok(checker.VerifyHash(hash, name, signature));
      assert.ok(checker.VerifyHashENC(hash.toString('base64'), name, rsa.SignHashENC(hash.toString('base64'), name)));
      assert.ok(checker.VerifyStringENC('größer', name, rsa.SignStringENC('größer', name)));
      assert.ok(checker.VerifyString('größer', name, rsa.SignString('größer', name)));
      assert.ok(checker.VerifyBytesENC(message, name, rsa.SignBytesENC(message, name)));
      const data = new BinData(), bytes = new BinData();
      data.AppendBinary(message);
      assert.ok(rsa.SignBd(data, name, bytes) && checker.VerifyBd(data, name, bytes));
    }
  const rsa = rsaWith({}), signature = rsa.SignBytes(message, 'sha256');
  assert.ok(rsa.VerifyBytes(message, 'sha1', signature));
  assert.match(rsa.LastErrorText, /Discovered the needed hash[\s\S]*SHA-256/);
  for (const weak of ['md5', 'sha1']) {
    const old = rsa.SignBytes(message, weak);
    assert.deepEqual([rsa.VerifyBytes(message, 'sha256', old), rsa.VerifyBytes(message, weak, old)], [false, true], weak);
  }
  // It is no signature of the message's digest.
  assert.ok(!rsa.VerifyBytes(crypto.createHash('sha256').update(message).digest(), 'sha256', signature));
  rsa.LittleEndian = true;
  assert.deepEqual(rsa.SignBytes(message, 'sha256').reverse(), signature);
  assert.ok(rsa.VerifyBytes(message, 'sha256', signature) && rsa.VerifyBytes(message, 'sha256', Buffer.from(signature).reverse()));
  assert.equal(rsa.SignHashENC('not base64!', 'sha256'), null);
  // The hexadecimal digits of a digest are base64 as well.
  assert.equal(rsa.SignHashENC(crypto.createHash('sha256').update(message).digest('hex'), 'sha256'), null);
  assert.match(rsa.LastErrorText, /The hash has 48 bytes, but one of SHA-256 has 32\./);
  assert.equal(rsa.SignHash(Buffer.alloc(20), 'sha512').length, 0);
});

test('signatures that hold their data', () => {
  const rsa = rsaWith({}), text = 'as openssl signs', data = Buffer.from(text);
  const signature = rsa.OpenSslSignBytes(data);
  assert.deepEqual(signature, crypto.privateEncrypt(privateKey, data));
  const checker = rsaWith({}, publicPem);
  assert.deepEqual(checker.OpenSslVerifyBytes(signature), data);
  assert.equal(checker.OpenSslVerifyString(rsa.OpenSslSignString(text)), text);
  assert.equal(checker.OpenSslVerifyStringENC(rsa.OpenSslSignStringENC(text)), text);
  assert.deepEqual(checker.OpenSslVerifyBytesENC(rsa.OpenSslSignBytesENC(data)), data);
  const held = new BinData();
  held.AppendBinary(data);
  assert.ok(rsa.OpenSslSignBd(held) && checker.OpenSslVerifyBd(held));
  assert.deepEqual(held.GetBinary(), data);
  assert.equal(rsa.OpenSslSignBytes(message).length, 0);  // longer than a block
});

test('keys come and go', () => {
  const rsa = new Rsa();
  assert.deepEqual([rsa.ExportPublicKey(), rsa.LastMethodSuccess], [null, false]);
  assert.match(rsa.LastErrorText, /No RSA key/);
  assert.ok(rsa.GenerateKey(1024));
  assert.equal(rsa.NumBits, 1024);
  assert.ok(rsa.VerifyPrivateKey(rsa.ExportPrivateKey()));
  assert.equal(rsa.VerifyPrivateKey(crypto.generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' })), false);
  assert.match(rsa.LastErrorText, /Was not an RSA key\./);

  const own = rsa.ExportPrivateKeyObj(), forAll = rsa.ExportPublicKeyObj();
  assert.ok(own instanceof PrivateKey && forAll instanceof PublicKey);
  const other = new Rsa(), checker = new Rsa();
  assert.ok(other.ImportPrivateKeyObj(own) && checker.ImportPublicKeyObj(forAll));
  assert.ok(checker.VerifyBytes(message, 'sha256', other.SignBytes(message, 'sha256')));
  assert.equal(checker.ExportPrivateKey(), null);
  assert.ok(crypto.verify('sha256', message, own.GetPem(), rsa.SignBytes(message, 'sha256')));
});

test('a certificate brings its key', () => {
  const cert = new Cert(), key = new PrivateKey(), rsa = new Rsa();
  assert.ok(cert.LoadPem(fs.readFileSync(certificate('server.pem'), 'utf8')));
  assert.equal(rsa.SetX509Cert(cert, true), false);
  assert.match(rsa.LastErrorText, /Incoming certificate does not have a private key\./);
  assert.ok(key.LoadPem(fs.readFileSync(certificate('server.key'), 'utf8')) && cert.SetPrivateKey(key));
  assert.ok(rsa.SetX509Cert(cert, true));
  const signature = rsa.SignBytes(message, 'sha256'), checker = new Rsa();
  assert.ok(checker.SetX509Cert(cert, false) && checker.VerifyBytes(message, 'sha256', signature));
});
