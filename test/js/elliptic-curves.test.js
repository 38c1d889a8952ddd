'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const { BinData, Ecc, EdDSA, PrivateKey, Prng, PublicKey } = require('../..');

// Node's crypto makes keys and signatures for us, and judges ours.
const curves = {
  secp256r1: 'prime256v1', secp384r1: 'secp384r1', secp521r1: 'secp521r1', secp256k1: 'secp256k1',
  'P-192': 'prime192v1', 'P-224': 'secp224r1',
};
for (const bits of [160, 192, 224, 256, 320, 384, 512]) curves[`brainpoolP${bits}r1`] = `brainpoolP${bits}r1`;

const prng = new Prng();
const bytes = (text) => {
  const data = new BinData();
  data.AppendString(text, 'utf-8');
  return data;
};
const privateKey = (key) => {
  const object = new PrivateKey();
  assert.ok(object.LoadPem(key.export({ format: 'pem', type: 'pkcs8' })), object.LastErrorText);
  return object;
};
const publicKey = (key) => {
  const object = new PublicKey();
  assert.ok(object.LoadPem(key.export({ format: 'pem', type: 'spki' })), object.LastErrorText);
  return object;
};

test('keys, signatures and secrets on every curve are those of others', () => {
  const ecc = new Ecc();
  for (const [name, namedCurve] of Object.entries(curves)) {
    const theirs = crypto.generateKeyPairSync('ec', { namedCurve });
    const ours = ecc.GenEccKey(name, prng);
    assert.ok(ours, ecc.LastErrorText);
    const ourPrivate = crypto.createPrivateKey(ours.GetPem()), ourPublic = crypto.createPublicKey(ours.GetPem());
    assert.equal(ourPublic.asymmetricKeyDetails.namedCurve, namedCurve);

    for (let i = 0; i < 5; i++) {
      const signature = ecc.SignBd(bytes('text'), 'sha256', 'base64', ours, prng);
      assert.ok(crypto.verify('sha256', 'text', ourPublic, Buffer.from(signature, 'base64')), name);
      const other = crypto.sign('sha256', 'text', theirs.privateKey).toString('hex');
      assert.equal(ecc.VerifyBd(bytes('text'), 'sha256', other, 'hex', publicKey(theirs.publicKey)), 1, name);
      assert.equal(ecc.VerifyBd(bytes('Text'), 'sha256', other, 'hex', publicKey(theirs.publicKey)), 0, name);
    }
    const secret = crypto.diffieHellman({ privateKey: ourPrivate, publicKey: theirs.publicKey }).toString('hex');
    assert.equal(ecc.SharedSecretENC(ours, publicKey(theirs.publicKey), 'hexlower'), secret, name);
    assert.equal(ecc.SharedSecretENC(privateKey(theirs.privateKey), publicKey(ourPublic), 'hexlower'), secret, name);
  }
});

test('a hash is signed as it is, and longer ones by their first bits', () => {
  const ecc = new Ecc();
  const key = ecc.GenEccKey('P-256', prng);
  const pub = publicKey(crypto.createPublicKey(key.GetPem()));
  for (const name of ['sha1', 'sha256', 'sha512']) {
    const hash = crypto.createHash(name).update('text').digest('base64');
    const signature = ecc.SignHashENC(hash, 'base64', key, prng);
    assert.ok(crypto.verify(name, 'text', crypto.createPublicKey(key.GetPem()), Buffer.from(signature, 'base64')));
    assert.equal(ecc.VerifyHashENC(hash, signature, 'base64', pub), 1);
    assert.ok(ecc.LastMethodSuccess);
  }
});

test('a scalar makes its key', () => {
  const ecc = new Ecc();
  const ecdh = crypto.createECDH('secp256k1');
  ecdh.generateKeys();
  const key = ecc.GenEccKey2('secp256k1', ecdh.getPrivateKey('hex'), 'hex');
  const jwk = JSON.parse(key.GetJwk());
  assert.equal(Buffer.from(jwk.x, 'base64url').toString('hex'), ecdh.getPublicKey('hex').slice(2, 66));
  assert.equal(ecc.GenEccKey2('secp256k1', '00', 'hex'), null);
});

test('the log of Ecc says what was wrong', () => {
  const ecc = new Ecc();
  const key = ecc.GenEccKey('P-256', prng);
  const pub = publicKey(crypto.createPublicKey(key.GetPem()));
  const rsa = privateKey(crypto.generateKeyPairSync('rsa', { modulusLength: 1024 }).privateKey);
  const bitcoin = ecc.GenEccKey('secp256k1', prng);
  const hash = Buffer.alloc(32, 1).toString('base64');
  for (const [call, result, message] of [
    [() => ecc.GenEccKey('P-257', prng), null, 'Unsupported ECC curve..'],
    [() => ecc.SignHashENC('AAAA!AAA', 'base64', key, prng), null, 'Invalid encoded hash.'],
    [() => ecc.SignHashENC(hash, 'base64', rsa, prng), null, 'The key is not an ECC key.'],
    [() => ecc.SignHashENC(hash, 'base64', new PrivateKey(), prng), null, 'Private key is invalid.'],
    [() => ecc.SignHashENC(Buffer.alloc(20).toString('base64'), 'base64', bitcoin, prng), null, 'must use SHA256'],
    [() => ecc.VerifyHashENC(hash, '?', 'base64', pub), -1, 'Invalid encoded signature.'],
    [() => ecc.VerifyHashENC(hash, 'AAAA', 'base64', pub), -1, 'Perhaps the signature is not a valid ECC signature.'],
    [() => ecc.SharedSecretENC(bitcoin, pub, 'hex'), null, 'ECC curves are different'],
  ]) {
    assert.equal(call(), result, message);
    assert.ok(ecc.LastErrorText.includes(message), `${message} in ${ecc.LastErrorText}`);
    assert.equal(ecc.LastMethodSuccess, false);
  }
});

test('Ed25519 signatures and X25519 secrets are those of others', () => {
  const eddsa = new EdDSA();
  const key = new PrivateKey();
  assert.ok(eddsa.GenEd25519Key(prng, key));
  const ours = crypto.createPublicKey(key.GetPem());
  for (const text of ['', 'text', 'x'.repeat(100000)]) {
    const signature = eddsa.SignBdENC(bytes(text), 'hex', key);
    assert.ok(crypto.verify(null, text, ours, Buffer.from(signature, 'hex')));
    assert.ok(eddsa.VerifyBdENC(bytes(text), signature, 'hex', publicKey(ours)));
    assert.ok(!eddsa.VerifyBdENC(bytes(text + '!'), signature, 'hex', publicKey(ours)));
  }
  const [a, b] = [0, 1].map(() => crypto.generateKeyPairSync('x25519'));
  const secret = crypto.diffieHellman({ privateKey: a.privateKey, publicKey: b.publicKey }).toString('base64');
  assert.equal(eddsa.SharedSecretENC(privateKey(a.privateKey), publicKey(b.publicKey), 'base64'), secret);

  const signature = Buffer.alloc(63).toString('hex');
  for (const [call, message] of [
    [() => eddsa.SignBdENC(bytes(''), 'hex', privateKey(a.privateKey)), 'Private key is not ED25519'],
    [() => eddsa.VerifyBdENC(bytes(''), '00', 'hex', publicKey(a.publicKey)), 'Public key is not ED25519'],
    [() => eddsa.VerifyBdENC(bytes(''), signature, 'hex', publicKey(ours)), 'Ed25519 signature should be 64 bytes.'],
    [() => eddsa.VerifyBdENC(bytes(''), 'xyz', 'hex', new PublicKey()), 'not encodeded as per the specified encoding'],
    [() => eddsa.SharedSecretENC(new PrivateKey(), publicKey(b.publicKey), 'hex'), 'Private key is not ed25519'],
  ]) {
    assert.ok(!call());
    assert.ok(eddsa.LastErrorText.includes(message), `${message} in ${eddsa.LastErrorText}`);
  }
  assert.ok(eddsa.SharedSecretENC(key, publicKey(b.publicKey), 'hex'));
  assert.match(eddsa.LastErrorText, /taken as an X25519 key/);
});
