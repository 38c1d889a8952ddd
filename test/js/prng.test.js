'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { BinData, Prng } = require('../..');

test('random bytes come in every form, and seed themselves once', () => {
  const prng = new Prng();
  assert.equal(prng.GenRandomBytes(1000).length, 1000);
  assert.match(prng.LastErrorText, /Automatically adding 32 bytes of entropy/);
  assert.match(prng.GenRandom(16, 'hex'), /^[0-9A-F]{32}$/);
  assert.doesNotMatch(prng.LastErrorText, /Automatically/);
  assert.equal(prng.GenRandom(0, 'hex'), '');
  assert.ok(prng.LastMethodSuccess);
  assert.equal(prng.GenRandom(-1, 'hex'), null);
  const data = new BinData();
  data.AppendByte(1);
  assert.ok(prng.GenRandomBd(7, data));
  assert.equal(data.NumBytes, 8);
  assert.equal(prng.GetEntropyBytes(20).length, 20);
  assert.equal(prng.GetEntropy(0, 'hex'), null);
  assert.match(prng.LastErrorText, /Memory alloc failure\./);

  const own = new Prng();
  own.PrngName = 'other';
  assert.equal(own.PrngName, 'fortuna');
  assert.ok(own.AddEntropy('AQID', 'base64') && own.AddEntropyBytes(Buffer.from('entropy')));
  assert.ok(!own.AddEntropyBytes(Buffer.alloc(0)));
  assert.ok(!own.AddEntropy('xyz', 'hex'));
  assert.match(own.LastErrorText, /does not conform to its encoding/);
  assert.notEqual(own.GenRandom(16, 'hex'), new Prng().GenRandom(16, 'hex'));
  assert.doesNotMatch(own.LastErrorText, /Automatically/);
  const entropy = own.ExportEntropy();
  assert.ok(Buffer.from(entropy, 'base64').length >= 32 && prng.ImportEntropy(entropy));
});

test('random integers reach both ends of their range evenly', () => {
  const prng = new Prng();
  const counts = new Map();
  for (let i = 0; i < 6000; i++) {
    const number = prng.RandomInt(3, -2);
    counts.set(number, (counts.get(number) ?? 0) + 1);
  }
  assert.deepEqual([...counts.keys()].sort((a, b) => a - b), [-2, -1, 0, 1, 2, 3]);
  for (const count of counts.values()) assert.ok(count > 800 && count < 1200, `${count}`);
  assert.equal(prng.RandomInt(5, 5), 5);
  assert.equal(prng.RandomInt(-1, -1), -1);
  assert.ok(prng.LastMethodSuccess);
  const all = Array.from({ length: 100 }, () => prng.RandomInt(-(2 ** 31), 2 ** 31 - 1));
  assert.ok(all.some((n) => n > 2 ** 29) && all.some((n) => n < -(2 ** 29)));
});

test('random texts have the characters that were asked for', () => {
  const prng = new Prng();
  assert.match(prng.RandomString(500, false, false, true), /^[A-Z]{500}$/);
  assert.match(prng.RandomString(500, true, true, false), /^(?=.*[0-9])(?=.*[a-z])[0-9a-z]{500}$/);
  assert.equal(prng.RandomString(0, true, true, true), '');
  assert.equal(prng.RandomString(8, false, false, false), null);
  assert.equal(prng.RandomString(10_000_001, true, false, false), null);
  assert.match(prng.LastErrorText, /invalidLength: 10000001/);

  for (let i = 0; i < 200; i++) {
    const password = prng.RandomPassword(6, true, true, '!§', 'O0Il1');
    assert.match(password, /^(?=.*[2-9])(?=.*[a-z])(?=.*[A-Z])(?=.*[!§])[^O0Il1]{6}$/);
  }
  assert.equal(prng.RandomPassword(512, false, false, '', '').length, 512);
  for (const length of [5, 513]) assert.equal(prng.RandomPassword(length, true, true, '', ''), null);
  assert.match(prng.LastErrorText, /password length must be a minimum of 6 chars and no more than 512 chars\./);
  assert.equal(prng.RandomPassword(12, true, false, '', '0123456789'), null);
  assert.match(prng.LastErrorText, /No allowed character meets one of the rules/);
});

test('push ids sort in the order of their making', () => {
  const objects = [new Prng(), new Prng()];
  const ids = Array.from({ length: 2000 }, (_, i) => objects[i % 2].FirebasePushId());
  const order = (a, b) => (a < b ? -1 : 1);
  assert.deepEqual([...ids].sort(order), ids);
  assert.equal(new Set(ids).size, ids.length);
  for (const id of ids) assert.match(id, /^[-0-9A-Z_a-z]{20}$/);
  const alphabet = '-0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz';
  const time = [...ids[0].slice(0, 8)].reduce((sum, c) => sum * 64 + alphabet.indexOf(c), 0);
  assert.ok(Math.abs(time - Date.now()) < 60_000);
});
