'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const { execFileSync } = require('node:child_process');
const { Asn, PrivateKey, PublicKey } = require('../..');

// Node's crypto makes the keys and judges what comes back.
const types = [
  ['rsa', { modulusLength: 1024 }],
  ['dsa', { modulusLength: 1024, divisorLength: 160 }],
  ['ec', { namedCurve: 'P-256' }],
  ['ec', { namedCurve: 'secp521r1' }],
  ['ec', { namedCurve: 'secp256k1' }],
  ['ed25519'],
  ['x25519'],
];
const pairs = types.map(([type, options]) => ({ type, ...crypto.generateKeyPairSync(type, options) }));
const pem = (key, options) => key.export({ format: 'pem', type: 'pkcs8', ...options });
const sameKey = (text, key, passphrase) => crypto.createPrivateKey({ key: text, passphrase }).equals(key);

function load(Class, method, ...args) {
  const object = new Class();
  assert.ok(object[method](...args), object.LastErrorText);
  return object;
}

test('private keys go both ways', () => {
  for (const { type, privateKey } of pairs) {
    const der = privateKey.export({ format: 'der', type: 'pkcs8' });
    const traditional = { rsa: 'pkcs1', ec: 'sec1' }[type];
    const texts = [pem(privateKey), der.toString('base64')];
    if (traditional) texts.push(privateKey.export({ format: 'pem', type: traditional }));
    for (const text of texts) {
      const key = load(PrivateKey, 'LoadPem', text);
      assert.ok(sameKey(key.GetPem(), privateKey), type);
      assert.ok(key.GetPkcs8Der().equals(der) || type === 'ec', type);
    }
    const again = load(PrivateKey, 'LoadAnyDer', der);
    assert.ok(again.GetPkcs8Der().equals(load(PrivateKey, 'LoadPem', again.GetPem()).GetPkcs8Der()));
    const jwk = again.GetJwk();
    if (!traditional) assert.equal(jwk, null);
    else assert.ok(crypto.createPrivateKey({ key: JSON.parse(jwk), format: 'jwk' }).equals(privateKey));
    if (traditional) assert.ok(sameKey(load(PrivateKey, 'LoadJwk', jwk).GetPem(), privateKey));
    const xml = again.GetXml();
    if (xml) assert.ok(sameKey(load(PrivateKey, 'LoadPem', xml).GetPem(), privateKey), type);
  }
});

test('public keys go both ways, and keep no private half', () => {
  for (const { type, privateKey, publicKey } of pairs) {
    const spki = publicKey.export({ format: 'der', type: 'spki' });
    for (const text of [publicKey.export({ format: 'pem', type: 'spki' }), pem(privateKey)]) {
      const key = load(PublicKey, 'LoadPem', text);
      assert.equal(key.KeyType, { ec: 'ecc', x25519: 'ed25519' }[type] ?? type);
      assert.ok(crypto.createPublicKey(key.GetPem()).equals(publicKey));
      assert.ok(crypto.createPublicKey(load(PublicKey, 'LoadAnyDer', spki).GetPem()).equals(publicKey));
      const xml = key.GetXml();
      if (xml) assert.ok(crypto.createPublicKey(load(PublicKey, 'LoadXml', xml).GetPem()).equals(publicKey));
    }
    const wrong = new PrivateKey();
    assert.ok(!wrong.LoadAnyDer(spki));
    assert.match(wrong.LastErrorText, /public key, not a private one/);
  }
  const rsa = load(PublicKey, 'LoadPem', pairs[0].publicKey.export({ format: 'pem', type: 'pkcs1' }));
  assert.match(rsa.GetXml(), /^<RSAKeyValue><Modulus>.*<\/Exponent><\/RSAKeyValue>$/);
  assert.equal(new PublicKey().KeyType, 'empty');
  assert.equal(new PublicKey().LoadAnyDer(Buffer.from('3015300d06092a864886f70d010101050023040a000a00', 'hex')), false);  // no bits
});

test('encrypted keys open with their password alone', () => {
  const passphrase = 'Grüße';
  for (const { type, privateKey } of pairs) {
    const traditional = { rsa: 'pkcs1', ec: 'sec1' }[type];
    const texts = [pem(privateKey, { cipher: 'aes-256-cbc', passphrase })];
    for (const cipher of traditional ? ['aes-128-cbc', 'aes-192-cbc', 'aes-256-cbc', 'des-ede3-cbc'] : [])
      texts.push(pem(privateKey, { type: traditional, cipher, passphrase }));
    for (const text of texts) {
      assert.ok(sameKey(load(PrivateKey, 'LoadEncryptedPem', text, passphrase).GetPem(), privateKey));
      const key = new PrivateKey();
      for (const wrong of ['', 'Grusse']) {
        assert.ok(!key.LoadEncryptedPem(text, wrong));
        assert.match(key.LastErrorText, /password/i);
      }
      assert.equal(key.GetPem(), null);
    }
    const der = privateKey.export({ format: 'der', type: 'pkcs8', cipher: 'aes-128-cbc', passphrase });
    const key = load(PrivateKey, 'LoadPkcs8Encrypted', der, passphrase);
    assert.equal(key.EncryptAlg, '3des');
    for (const name of ['3des', 'aes128', 'aes192', 'AES256', 'unknown']) {
      key.EncryptAlg = name;
      assert.ok(sameKey(key.GetEncryptedPem(passphrase), privateKey, passphrase), name);
    }
    assert.equal(key.EncryptAlg, 'aes256');
    assert.equal(key.GetEncryptedPem(''), null);
  }
});

test('a password from an older file may be in code page 1252', () => {
  const { privateKey } = pairs[0], passphrase = Buffer.from('Grüße', 'latin1');
  for (const type of ['pkcs1', 'pkcs8']) {
    const text = pem(privateKey, { type, cipher: 'aes-128-cbc', passphrase });
    assert.ok(sameKey(load(PrivateKey, 'LoadEncryptedPem', text, 'Grüße').GetPem(), privateKey));
  }
});

test('PVK files load', () => {
  const { privateKey } = pairs[0];
  const pvk = execFileSync('openssl', ['rsa', '-outform', 'PVK', '-pvk-none'],
    { input: pem(privateKey), env: { ...process.env, LD_PRELOAD: '' }, stdio: 'pipe' });
  assert.ok(sameKey(load(PrivateKey, 'LoadPem', pvk.toString('base64')).GetPem(), privateKey));
});

test('ASN.1 goes between its encodings and XML', () => {
  const asn = load(Asn, 'LoadEncoded', '300802010513030D2020', 'hex');
  assert.equal(asn.AsnToXml(), '<sequence><int>05</int><printable>&#13;  </printable></sequence>');
  assert.equal(load(Asn, 'LoadXml', asn.AsnToXml()).GetEncodedDer('base64'), 'MAgCAQUTAw0gIA==');
  for (const bad of ['300802010513030D20', '300200000500', '']) assert.ok(!asn.LoadEncoded(bad, 'hex'), bad);
  assert.equal(asn.AsnToXml(), null);
  for (const none of [asn, new PublicKey()]) {
    assert.equal(none.LoadXml(''), false);
    assert.match(none.LastErrorText, /This is no XML/);
  }
});
