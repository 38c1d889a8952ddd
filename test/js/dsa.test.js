'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { Dsa } = require('../..');

const openssl = (...args) => execFileSync('openssl', args, { env: { ...process.env, LD_PRELOAD: '' }, stdio: ['pipe', 'pipe', 'ignore'] });
const hashOf = (name, text) => crypto.createHash(name).update(text).digest();
const fails = (dsa, result, message) => {
  assert.ok(result === false || result === null, message);
  assert.ok(dsa.LastErrorText.includes(message), `${message} in ${dsa.LastErrorText}`);
};

test('keys made here are keys for others', () => {
  const dsa = new Dsa();
  for (const [bits, groupBits] of [[1024, 160], [1024, 256]]) {
    dsa.GroupSize = groupBits;
    assert.ok(dsa.GenKey(bits), dsa.LastErrorText);
    assert.match(dsa.LastErrorText, /Key verified/);
    assert.equal(dsa.HexP.length, bits / 4);
    assert.equal(dsa.HexQ.length, groupBits / 4);
    const key = crypto.createPrivateKey(dsa.ToPem());
    assert.ok(crypto.createPrivateKey({ key: dsa.ToEncryptedPem('secret'), passphrase: 'secret' }).equals(key));
    assert.equal(dsa.ToEncryptedPem(''), null);
    assert.ok(crypto.createPublicKey(dsa.ToPublicPem()).equals(crypto.createPublicKey(key)));
    for (const name of ['sha1', 'sha256', 'sha512']) {
      dsa.Hash = hashOf(name, 'text');
      assert.ok(dsa.SignHash() && dsa.Verify(), dsa.LastErrorText);
      assert.ok(crypto.verify(name, 'text', key, dsa.Signature), `${name} ${groupBits}`);
    }
  }
  dsa.GroupSize = 100;
  fails(dsa, dsa.GenKey(1024), 'Invalid group size / modulus size');
  fails(dsa, dsa.SignHash(), 'Must use a private key');
  fails(dsa, dsa.ToPem(), 'No private key.');
});

test('keys and signatures of others are read in every form', () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'dsa-'));
  const file = (name) => path.join(folder, name);
  try {
    openssl('dsaparam', '-out', file('params.pem'), '1024');
    openssl('dsaparam', '-in', file('params.pem'), '-outform', 'DER', '-out', file('params.der'));
    openssl('gendsa', '-out', file('key.pem'), file('params.pem'));
    openssl('dsa', '-in', file('key.pem'), '-outform', 'DER', '-out', file('key.der'));
    openssl('dsa', '-in', file('key.pem'), '-pubout', '-outform', 'DER', '-out', file('public.der'));
    openssl('dsa', '-in', file('key.pem'), '-aes128', '-passout', 'pass:secret', '-out', file('encrypted.pem'));
    const params = fs.readFileSync(file('params.pem'), 'utf8'), pem = fs.readFileSync(file('key.pem'), 'utf8');
    const theirs = crypto.createPrivateKey(pem);
    const signature = crypto.sign('sha256', 'text', theirs);

    const maker = new Dsa();
    for (const make of [() => maker.GenKeyFromParamsPem(params), () => maker.GenKeyFromParamsPemFile(file('params.pem')),
      () => maker.GenKeyFromParamsDer(fs.readFileSync(file('params.der'))),
      () => maker.GenKeyFromParamsDerFile(file('params.der'))]) {
      assert.ok(make() && maker.VerifyKey(), maker.LastErrorText);
    }
    const jwk = new Dsa();
    assert.ok(jwk.FromPem(pem));
    const numbers = [jwk.HexP, jwk.HexQ, jwk.HexG];
    assert.equal(maker.HexP, numbers[0]);

    const xml = jwk.ToXml(false), publicXml = jwk.ToXml(true);
    assert.match(publicXml, /^<DSAKeyValue><P>.*<\/P><Q>.*<\/Q><G>.*<\/G><Y>.*<\/Y><\/DSAKeyValue>$/);
    for (const [name, load, isPrivate] of [
      ['der', (dsa) => dsa.FromDer(fs.readFileSync(file('key.der'))), true],
      ['der file', (dsa) => dsa.FromDerFile(file('key.der')), true],
      ['pkcs8', (dsa) => dsa.FromDer(theirs.export({ format: 'der', type: 'pkcs8' })), true],
      ['encrypted', (dsa) => dsa.FromEncryptedPem(fs.readFileSync(file('encrypted.pem'), 'utf8'), 'secret'), true],
      ['xml', (dsa) => dsa.FromXml(xml.replaceAll('<', '<ds:').replaceAll('<ds:/', '</ds:')), true],
      ['numbers', (dsa) => dsa.SetKeyExplicit(20, ...numbers, jwk.HexX), true],
      ['public der', (dsa) => dsa.FromPublicDer(fs.readFileSync(file('public.der'))), false],
      ['public der file', (dsa) => dsa.FromPublicDerFile(file('public.der')), false],
      ['public xml', (dsa) => dsa.FromXml(publicXml), false],
      ['both', (dsa) => dsa.FromPem(pem + jwk.ToPublicPem()), false],
      ['public numbers', (dsa) => dsa.SetPubKeyExplicit(20, ...numbers, jwk.HexY), false],
    ]) {
      const dsa = new Dsa();
      assert.ok(load(dsa), `${name}: ${dsa.LastErrorText}`);
      assert.ok(dsa.VerifyKey(), name);
      dsa.Hash = hashOf('sha256', 'text');
      dsa.Signature = signature;
      assert.ok(dsa.Verify(), name);
      assert.equal(dsa.HexY, jwk.HexY);
      assert.equal(dsa.SignHash(), isPrivate, name);
      assert.equal(dsa.ToXml(false) !== null, isPrivate);
    }
    assert.ok(jwk.ToDerFile(file('out.der')) && jwk.ToPublicDerFile(file('out-public.der')));
    assert.deepEqual(fs.readFileSync(file('out.der')), fs.readFileSync(file('key.der')));
    assert.deepEqual(fs.readFileSync(file('out-public.der')), fs.readFileSync(file('public.der')));
    assert.ok(jwk.SaveText('Grüße', file('text')));
    assert.equal(jwk.LoadText(file('text')), 'Grüße');
    assert.equal(jwk.LoadText(file('none')), null);
  } finally {
    fs.rmSync(folder, { recursive: true });
  }
});

test('hashes and signatures go in and out as text', () => {
  const dsa = new Dsa();
  assert.equal(dsa.GroupSize, 160);
  assert.equal(dsa.Hash.length + dsa.Signature.length + dsa.HexP.length, 0);
  fails(dsa, dsa.SignHash(), 'No DSA key has been loaded yet.');
  assert.ok(dsa.GenKey(1024));
  fails(dsa, dsa.SignHash(), 'No hash has been set.');
  assert.ok(dsa.SetEncodedHash('hex', '00112233445566778899AABBCCDDEEFF00112233'));
  fails(dsa, dsa.Verify(), 'No signature has been set.');
  assert.ok(dsa.SignHash());
  const signature = dsa.GetEncodedSignature('base64');
  dsa.Signature = Buffer.concat([dsa.Signature, Buffer.alloc(1)]);
  fails(dsa, dsa.Verify(), 'holds more than its two numbers');
  dsa.Signature = Buffer.alloc(0);
  assert.ok(dsa.SetEncodedSignature('base64', signature) && dsa.Verify());
  assert.ok(dsa.SetEncodedHash('hex', '01112233445566778899AABBCCDDEEFF00112233'));
  fails(dsa, dsa.Verify(), 'DSA signature is invalid.');
  assert.ok(dsa.SetEncodedSignatureRS('hex', '80', '007F'));
  assert.equal(dsa.GetEncodedSignature('hex'), '3007020200800201' + '7F');
  fails(dsa, dsa.Verify(), 'DSA signature is invalid.');
  assert.ok(dsa.SetEncodedSignatureRS('hex', '00', '01'));
  fails(dsa, dsa.Verify(), 'Failed to verify DSA signature.');

  // Nothing that is cut off is signed.
  assert.equal(dsa.SetEncodedHash('base64', 'AAAA!AAA'), false);
  assert.equal(dsa.Hash.length, 0);
  assert.equal(dsa.SetEncodedSignature('hex', '30xx'), false);
  assert.equal(dsa.Signature.length, 0);
});
