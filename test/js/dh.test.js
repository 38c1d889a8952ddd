'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const { Dh } = require('../..');

// A number with its count of bits in front, as the class gives and takes it.
const withBits = (hex) => {
  const number = BigInt(`0x${hex}`);
  const digits = number.toString(16);
  return (number.toString(2).length.toString(16).padStart(4, '0') + digits.padStart(digits.length + (digits.length % 2), '0')).toUpperCase();
};

test('the groups are the published ones, and both sides find one secret', () => {
  const groups = { 2: 'modp2', 3: 'modp5', 4: 'modp14', 5: 'modp15', 99: 'modp2' };
  for (const [index, name] of Object.entries(groups)) {
    const dh = new Dh();
    dh.UseKnownPrime(+index);
    const theirs = crypto.getDiffieHellman(name);
    assert.equal(dh.P, withBits(theirs.getPrime('hex')), name);
    assert.equal(dh.G, 2);
    const e = dh.CreateE(256);
    const secret = theirs.generateKeys('hex') && theirs.computeSecret(e.slice(4), 'hex', 'hex');
    assert.equal(dh.FindK(withBits(theirs.getPublicKey('hex'))), withBits(secret), name);
  }
});

test('a group of one side serves the other', () => {
  const [a, b] = [new Dh(), new Dh()];
  assert.ok(a.GenPG(256, 5));
  assert.equal(a.G, 5);
  assert.ok(crypto.checkPrimeSync(BigInt(`0x${a.P.slice(4)}`)));
  assert.ok(b.SetPG(a.P.toLowerCase(), a.G));
  const e = a.CreateE(200);
  assert.equal(b.FindK(e), null);
  const f = b.CreateE(200);
  assert.equal(a.FindK(f), b.FindK(e));
});

test('the log of Dh says what was wrong', () => {
  const dh = new Dh();
  assert.equal(dh.G, 0);
  assert.equal(dh.P, '000100');
  assert.equal(dh.CreateE(160), null);
  dh.UseKnownPrime(2);
  const p = dh.P;
  const pMinus1 = p.slice(0, -1) + 'E';
  assert.equal(dh.CreateE(0), null);
  assert.ok(dh.CreateE(160));
  for (const [call, message] of [
    [() => dh.FindK('0001'), 'Input is not a bignum.'],
    [() => dh.FindK('000100'), 'Failed to find K.'],
    [() => dh.FindK('000101'), 'Failed to find K.'],
    [() => dh.FindK(pMinus1), 'Failed to find K.'],
    [() => dh.FindK(p), 'Failed to find K.'],
    [() => dh.SetPG('xyz', 2), 'Invalid hex input.'],
    [() => dh.SetPG('', 2), 'Invalid P.'],
    [() => dh.SetPG(p, 0), 'Invalid G.'],
    [() => dh.GenPG(7, 2), 'Failed.'],
  ]) {
    assert.ok(!call(), message);
    assert.ok(dh.LastErrorText.includes(message), `${message} in ${dh.LastErrorText}`);
  }
  assert.equal(dh.P, p);
});
