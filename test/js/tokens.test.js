'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const zlib = require('node:zlib');
const { BinData, Jwe, Jws, Jwt, PrivateKey, PublicKey } = require('../..');

const part = (value) => Buffer.from(typeof value === 'object' ? JSON.stringify(value) : value).toString('base64url');
const now = Math.floor(Date.now() / 1000);

function data(bytes = '') {
  const object = new BinData();
  object.AppendBinary(Buffer.from(bytes));
  return object;
}
const text = (object) => object.GetString('utf-8');

// Made by node's crypto: what a stranger sends.
function signed(header, payload, key, options = {}) {
  const content = `${part(header)}.${part(payload)}`;
  const hash = options.hash ?? 'sha256';
  const signature = typeof key === 'string' ? crypto.createHmac(hash, key).update(content).digest()
    : crypto.sign(options.hash === null ? null : hash, Buffer.from(content), { key, dsaEncoding: 'ieee-p1363' });
  return `${content}.${signature.toString('base64url')}`;
}

function loadKeys({ privateKey, publicKey }) {
  const ours = { privateKey: new PrivateKey(), publicKey: new PublicKey() };
  assert.ok(ours.privateKey.LoadPem(privateKey.export({ format: 'pem', type: 'pkcs8' })), ours.privateKey.LastErrorText);
  assert.ok(ours.publicKey.LoadPem(publicKey.export({ format: 'pem', type: 'spki' })), ours.publicKey.LastErrorText);
  return ours;
}

test('secrets sign tokens', () => {
  const jws = new Jws(), payload = data();
  for (const bits of [256, 384, 512]) {
    const header = { alg: `HS${bits}`, kid: 'é' };
    const token = jws.CreateJws(JSON.stringify(header), data('Grüße'), 'geheim-ü');
    assert.equal(token, signed(header, 'Grüße', 'geheim-ü', { hash: `sha${bits}` }));
    assert.ok(jws.VerifyJws(token, 'geheim-ü', payload), jws.LastErrorText);
    assert.equal(text(payload), 'Grüße');
    assert.ok(!jws.VerifyJws(token, 'geheim', payload));
    assert.equal(payload.NumBytes, 0);
  }
});

const algorithms = [
  ['RS256', 'rsa', { modulusLength: 2048 }],
  ['RS512', 'rsa', { modulusLength: 2048 }],
  ['ES256', 'ec', { namedCurve: 'P-256' }],
  ['ES384', 'ec', { namedCurve: 'P-384' }],
  ['ES512', 'ec', { namedCurve: 'P-521' }],
];
for (const [alg, type, options] of algorithms) {
  test(`${alg} goes both ways`, () => {
    const pair = crypto.generateKeyPairSync(type, options), keys = loadKeys(pair);
    const hash = `sha${alg.slice(2)}`, jws = new Jws(), payload = data();
    const token = jws.CreateJwsPk(JSON.stringify({ alg }), data('hello'), keys.privateKey);
    assert.ok(token, jws.LastErrorText);
    const [header, content, signature] = token.split('.');
    assert.ok(crypto.verify(hash, Buffer.from(`${header}.${content}`), { key: pair.publicKey, dsaEncoding: 'ieee-p1363' },
      Buffer.from(signature, 'base64url')));
    assert.ok(jws.VerifyJwsPk(signed({ alg }, 'theirs', pair.privateKey, { hash }), keys.publicKey, payload), jws.LastErrorText);
    assert.equal(text(payload), 'theirs');
    assert.ok(!jws.VerifyJwsPk(`${header}.${part('hullo')}.${signature}`, keys.publicKey, payload));
  });
}

test('the examples of RFC 7515 and 8037 hold', () => {
  const samples = [
    [{ kty: 'OKP', crv: 'Ed25519', x: '11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo' },
      'eyJhbGciOiJFZERTQSJ9.RXhhbXBsZSBvZiBFZDI1NTE5IHNpZ25pbmc.'
      + 'hgyY0il_MGCjP0JzlnLWG1PPOt7-09PGcvMg3AIbQR6dWbhijcNR4ki4iylGjg5BhVsPt9g7sVvpAr_MuM0KAg',
      'Example of Ed25519 signing'],
    [{ kty: 'EC', crv: 'P-256', x: 'f83OJ3D2xF1Bg8vub9tLe1gHMzV76e8Tus9uPHvRVEU', y: 'x_FEzRu9m36HLN_tue659LNpXW6pCyStikYjKIWI5a0' },
      'eyJhbGciOiJFUzI1NiJ9.eyJpc3MiOiJqb2UiLA0KICJleHAiOjEzMDA4MTkzODAsDQogImh0dHA6Ly9leGFtcGxlLmNvbS9pc19yb290Ijp0cnVlfQ.'
      + 'DtEhU3ljbEg8L38VWAfUAqOyKAM6-Xx-F4GawxaepmXFCgfTjDxw5djxLa8ISlSApmWQxfKTUJqPP3-Kg6NU1Q',
      '{"iss":"joe",\r\n "exp":1300819380,\r\n "http://example.com/is_root":true}'],
  ];
  for (const [jwk, token, expected] of samples) {
    const key = new PublicKey(), jws = new Jws(), payload = data();
    assert.ok(key.LoadPem(crypto.createPublicKey({ key: jwk, format: 'jwk' }).export({ format: 'pem', type: 'spki' })));
    assert.ok(jws.VerifyJwsPk(token, key, payload), jws.LastErrorText);
    assert.equal(text(payload), expected);
  }
});

test('forged tokens are refused', () => {
  const pair = crypto.generateKeyPairSync('rsa', { modulusLength: 2048 }), keys = loadKeys(pair);
  const pem = pair.publicKey.export({ format: 'pem', type: 'spki' });
  const claims = { admin: true }, jwt = new Jwt();
  const good = signed({ alg: 'HS256' }, claims, 'secret');
  const [header, content, signature] = good.split('.');
  assert.equal(jwt.VerifyJwt(good, 'secret'), '{"admin":true}');
  const certificate = '-----BEGIN CERTIFICATE-----\nMIIB\n-----END CERTIFICATE-----\n';
  // The same signature, written otherwise. In reverse order this one is a number above the modulus.
  const rewritten = (change, suits = () => true) => {
    for (let i = 0; ; i++) {
      const parts = signed({ alg: 'RS256' }, { i }, pair.privateKey).split('.'), bytes = Buffer.from(parts[2], 'base64url');
      if (suits(bytes)) return [parts[0], parts[1], change(bytes).toString('base64url')].join('.');
    }
  };
  const refused = [
    [rewritten((bytes) => Buffer.concat([Buffer.alloc(1), bytes])), keys.publicKey, /signature of the token is wrong/],
    [rewritten((bytes) => bytes.reverse(), (bytes) => bytes.at(-1) === 255), keys.publicKey, /signature of the token is wrong/],
    [signed({ alg: 'HS256' }, claims, certificate), certificate, /A public key is no secret/],
    [`${part({ alg: 'none' })}.${content}.`, 'secret', /algorithm of the token is not supported/],
    [`${part({ alg: 'none' })}.${content}.`, keys.publicKey, /algorithm of the token is not supported/],
    [signed({ alg: 'HS256' }, claims, pem), keys.publicKey, /takes a secret, not a key/],
    [signed({ alg: 'HS256' }, claims, pem), pem, /A public key is no secret/],
    [signed({ alg: 'RS256' }, claims, pair.privateKey), 'secret', /takes a key, not a secret/],
    [signed({ alg: 'HS256', crit: ['b64'], b64: false }, claims, 'secret'), 'secret', /critical members/],
    [signed({ alg: 'HS256' }, claims, ''), '', /empty secret/],
    [`${header}.${part({ admin: 'yes' })}.${signature}`, 'secret', /signature of the token is wrong/],
    [`${good}=`, 'secret', /no signed token/],
    [`${header}.${content}`, 'secret', /no signed token/],
    [signed({ alg: 'HS256' }, '[1]', 'secret'), 'secret', /claims of the token are no JSON/],
    [signed({ alg: 'HS256' }, '{"exp":9999999999,"\\u0065xp":1}', 'secret'), 'secret', /A name comes twice/],
  ];
  for (const [token, key, reason] of refused) {
    assert.equal(jwt[typeof key === 'string' ? 'VerifyJwt' : 'VerifyJwtPk'](token, key), null);
    assert.match(jwt.LastErrorText, reason);
  }
});

test('a JWT is valid from "nbf" on and before "exp"', () => {
  const jwt = new Jwt();
  const isValid = (claims) => jwt.VerifyJwt(jwt.CreateJwt('{"alg":"HS256"}', JSON.stringify(claims), 's'), 's') !== null;
  for (const claims of [{}, { exp: now + 60 }, { nbf: now }, { nbf: now - 1.5, exp: now + 1e12 }]) assert.ok(isValid(claims));
  for (const claims of [{ exp: now }, { exp: 0 }, { exp: null }, { exp: 'never' }, { nbf: now + 60 }, { exp: {} }])
    assert.ok(!isValid(claims), JSON.stringify(claims));
  assert.equal(jwt.CreateJwt('{"alg":"HS256"}', 'no JSON', 's'), null);
});

const wraps = { A128KW: 16, A192KW: 24, A256KW: 32, A128GCMKW: 16, A192GCMKW: 24, A256GCMKW: 32,
  'PBES2-HS256+A128KW': 0, 'PBES2-HS384+A192KW': 0, 'PBES2-HS512+A256KW': 0 };
const ciphers = ['A128GCM', 'A192GCM', 'A256GCM', 'A128CBC-HS256', 'A192CBC-HS384', 'A256CBC-HS512'];

test('encrypted tokens go both ways with the jose package', async (t) => {
  const jose = await import('jose').catch(() => null);
  if (!jose) return t.skip('the package is not installed');
  const jwe = new Jwe(), payload = data();
  for (const [alg, size] of Object.entries(wraps))
    for (const enc of ciphers) {
      const key = size ? crypto.randomBytes(size) : Buffer.from('pässword');
      const token = jwe.EncryptJwe(JSON.stringify({ alg, enc }), data('Grüße'), data(key));
      assert.ok(token, jwe.LastErrorText);
      const opened = await jose.compactDecrypt(token, key, { keyManagementAlgorithms: [alg] });
      assert.equal(Buffer.from(opened.plaintext).toString(), 'Grüße');
      const theirs = await new jose.CompactEncrypt(Buffer.from('hello')).setProtectedHeader({ alg, enc }).encrypt(key);
      assert.ok(jwe.DecryptJwe(theirs, data(key), payload), jwe.LastErrorText);
      assert.equal(text(payload), 'hello');
    }
});

test('the example of RFC 7516 opens, and changed ones do not', () => {
  const jwe = new Jwe(), payload = data(), key = data(Buffer.from('GawgguFyGrWKav7AX4VKUg', 'base64url'));
  const token = 'eyJhbGciOiJBMTI4S1ciLCJlbmMiOiJBMTI4Q0JDLUhTMjU2In0.6KB707dM9YTIgHtLvtgWQ8mKwboJW3of9locizkDTHzBC2IlrT1oOQ.'
    + 'AxY8DCtDaGlsbGljb3RoZQ.KDlTtXchhZTGufMYmOYGS4HffxPSUrfmqCHXaI9wOGY.U0m_YmjN04DJvceFICbCVQ';
  assert.ok(jwe.DecryptJwe(token, key, payload), jwe.LastErrorText);
  assert.equal(text(payload), 'Live long and prosper.');
  const parts = token.split('.');
  for (let i = 0; i < parts.length; i++) {
    const changed = [...parts];
    const bytes = Buffer.from(parts[i], 'base64url');
    bytes[bytes.length - 1] ^= 1;
    changed[i] = bytes.toString('base64url');
    assert.ok(!jwe.DecryptJwe(changed.join('.'), key, payload), `part ${i}`);
    assert.equal(payload.NumBytes, 0);
  }
  assert.ok(!jwe.DecryptJwe(token, data('another key 1234'), payload));
  assert.match(jwe.LastErrorText, /key is wrong, or the token was changed/);
  assert.ok(!jwe.DecryptJwe(token, data('short'), payload));
  assert.match(jwe.LastErrorText, /another length/);
  assert.ok(jwe.DecryptJwe(token, key, key) && text(key) === 'Live long and prosper.');  // one object for both
});

test('no token asks for more than it is worth', () => {
  const jwe = new Jwe(), payload = data(), password = data('password');
  const costly = `${part({ alg: 'PBES2-HS256+A128KW', enc: 'A128GCM', p2s: 'AAAA', p2c: 2 ** 31 - 1 })}.AAAA.AAAA.AAAA.AAAA`;
  assert.ok(!jwe.DecryptJwe(costly, password, payload));
  assert.match(jwe.LastErrorText, /too many rounds/);

  const key = crypto.randomBytes(16), header = JSON.stringify({ alg: 'A128KW', enc: 'A128GCM', zip: 'DEF' });
  const zipped = jwe.EncryptJwe(header, data('a'.repeat(100000)), data(key));
  assert.ok(zipped.length < 1000);
  assert.ok(jwe.DecryptJwe(zipped, data(key), payload) && payload.NumBytes === 100000);
  // A stranger's content that grows a thousandfold, put into a token by hand
  const bomb = zlib.deflateRawSync(Buffer.alloc(200e6));
  const contentKey = crypto.randomBytes(16), iv = crypto.randomBytes(12);
  const wrap = crypto.createCipheriv('id-aes128-wrap', key, Buffer.alloc(8, 0xa6));
  const cipher = crypto.createCipheriv('aes-128-gcm', contentKey, iv).setAAD(Buffer.from(part(header)));
  const parts = [Buffer.from(header), wrap.update(contentKey), iv, Buffer.concat([cipher.update(bomb), cipher.final()])];
  const token = [...parts, cipher.getAuthTag()].map((bytes) => bytes.toString('base64url')).join('.');
  assert.ok(!jwe.DecryptJwe(token, data(key), payload));
  assert.match(jwe.LastErrorText, /too large when decompressed/);
});
