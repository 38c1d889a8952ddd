'use strict';

const { after, before, test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const path = require('node:path');
const { execFileSync } = require('node:child_process');
const { BinData, Cert, JsonObject, SCard, StringTable } = require('../..');

const atr = '3B9813400AA503010101AD1311';  // a Belgian identity card's
const { folder, move: card, end, remove } = require('./card-reader.js')(atr);
after(remove);

const ok = (object, result) => (assert.ok(result, object.LastErrorText), result);
const name = 'Test 00 00', names = new StringTable();
names.Append(name);
const established = () => {
  const scard = new SCard();
  ok(scard, scard.EstablishContext('user'));
  return scard;
};
// Waits on another thread until the reader is in that state.
const change = (scard, waitMs) => {
  const json = new JsonObject(), task = scard.GetStatusChangeAsync(waitMs, names, json);
  return new Promise((resolve) => task.Run(() => resolve({ success: task.GetResultBool(), report: JSON.parse(json.Emit()) })));
};
const wait = async (scard, wanted) => {
  for (let i = 0; i < 100; ++i) {
    const json = new JsonObject();
    ok(scard, scard.FindSmartcards(json));
    if (JSON.parse(json.Emit()).reader[0].state.includes(wanted)) return JSON.parse(json.Emit()).reader[0];
    await change(scard, 200);
  }
  return assert.fail(`The reader does not become ${wanted}.`);
};

before(() => card('in'));

test('without a service or a card, methods say what is missing', () => {
  const scard = new SCard(), data = new BinData();
  assert.equal(scard.ListReaders(new StringTable()), false);
  assert.match(scard.LastErrorText, /Context not yet established\./);
  assert.equal(scard.TransmitHex('T1', '00', data, 0), false);
  assert.match(scard.LastErrorText, /Invalid max recv len\./);
  assert.equal(scard.GetAttribUint('VENDOR_NAME'), -1);
  scard.PcscLibPath = ' /missing ';
  assert.equal(scard.EstablishContext(''), false);
  assert.equal(scard.PcscLibPath, '/missing');
  assert.deepEqual([scard.GetStatusChangeCancel(), scard.ReleaseContext(), scard.ScardError], [false, false, '']);
});

test('a program talks to a card', async () => {
  const scard = established(), found = new StringTable(), answer = new BinData();
  assert.equal(scard.EstablishContext('user'), false);
  assert.match(scard.LastErrorText, /Must call ReleaseContext/);
  ok(scard, scard.ListReaders(found));
  assert.equal(found.StringAt(0), name);
  ok(scard, scard.ListReaderGroups(found));
  assert.equal((await wait(scard, 'present')).card.atr, atr);

  ok(scard, scard.Connect('Nobody knows it', 'shared', ''));  // the first one, then
  assert.deepEqual([scard.ConnectedReader, scard.CardAtr, scard.ActiveProtocol, scard.ReaderStatus, scard.ScardError],
    [name, atr, 'T0', 'negotiable', 'SCARD_S_SUCCESS']);
  assert.equal(scard.Connect(name, 'shared', ''), false);
  ok(scard, scard.BeginTransaction());
  ok(scard, scard.TransmitHex('T0', '00A4040000', answer, 300));
  assert.equal(answer.GetEncoded('hex'), '00A40400009000');
  ok(scard, scard.EndTransaction('leave'));
  for (const text of ['00A404000', '00A40400XY']) assert.equal(scard.TransmitHex('T0', text, answer, 300), false);
  assert.equal(scard.TransmitHex('T0', '00A4040000', answer, 3), false);
  assert.equal(scard.ScardError, 'SCARD_E_INSUFFICIENT_BUFFER');
  assert.equal(scard.GetAttrib('VENDOR_NAME', answer), false);
  assert.match(scard.LastErrorText, /Driver does not support/);
  ok(scard, scard.Reconnect('exclusive', 'T0', 'reset'));
  ok(scard, scard.Disconnect('leave'));
  assert.deepEqual([scard.CardAtr, scard.ConnectedReader], ['', '']);
  ok(scard, scard.ReleaseContext());
});

// The virtual reader has no attributes. This library has nothing else.
test('attributes of readers are bytes, texts and numbers', () => {
  const source = path.join(folder, 'pcsc.c'), library = path.join(folder, 'pcsc.so');
  const names = ['EstablishContext', 'ReleaseContext', 'ListReaders', 'ListReaderGroups', 'FreeMemory', 'GetStatusChange', 'Status',
    'Connect', 'Reconnect', 'Disconnect', 'BeginTransaction', 'EndTransaction', 'Transmit', 'Control'];
  fs.writeFileSync(source, `#include <string.h>
    ${names.map((one) => `long SCard${one}() { return 0; }`).join('\n')}
    long SCardGetAttrib(long card, unsigned long id, char* out, unsigned long* size) {
      const char* value = id == 0x10100 ? "Maker" : "\\1\\2\\0\\0\\0\\0\\0\\3";
      *size = id == 0x10100 ? 6 : id == 0x20110 ? 4 : id == 0x30122 ? 3 : 8;
      if (out) memcpy(out, value, *size);
      return 0;
    }`);
  execFileSync('cc', ['-shared', '-fPIC', '-o', library, source], { env: { ...process.env, LD_PRELOAD: '' } });
  const scard = new SCard(), data = new BinData();
  scard.PcscLibPath = library;
  ok(scard, scard.EstablishContext('') && scard.Connect('any', '', ''));
  ok(scard, scard.GetAttrib('SCARD_ATTR_VENDOR_NAME', data));
  assert.deepEqual([data.GetEncoded('hex'), scard.GetAttribStr('vendor_name')], ['4D616B657200', 'Maker']);
  assert.deepEqual([scard.GetAttribUint('CHANNEL_ID'), scard.GetAttribUint('MAX_CLK'), scard.GetAttribUint('MAXINPUT')], [0x201, -1, -1]);
  assert.match(scard.LastErrorText, /64-bit integer too large/);
  assert.equal(scard.GetAttribStr('nonsense'), null);
});

test('an object that is dropped lets its card go', async () => {
  (() => {
    const scard = established();
    ok(scard, scard.Connect(name, 'exclusive', ''));
  })();
  const other = established();
  for (let i = 0; i < 100 && !other.Connect(name, 'exclusive', ''); ++i) {
    global.gc?.();
    await new Promise(setImmediate);
  }
  assert.equal(other.CardAtr, atr);
  ok(other, other.Disconnect('leave'));
});

test('a wait for a change is heard, cancelled and ended', async () => {
  const scard = established();
  assert.equal((await change(scard, 100)).success, false);
  assert.equal(scard.ScardError, 'SCARD_E_TIMEOUT');

  let asked = 0;
  scard.AbortCheck = () => ++asked === 2;
  assert.equal(scard.GetStatusChange(3000, names, new JsonObject()), false);
  assert.deepEqual([scard.ScardError, asked], ['SCARD_E_CANCELLED', 2]);
  scard.AbortCheck = () => {};

  const cancelled = change(scard, 0);
  while (!scard.GetStatusChangeCancel()) await new Promise(setImmediate);
  ok(scard, scard.ListReaders(new StringTable()));  // nobody waits for the one who waits
  assert.deepEqual(await cancelled, { success: false, report: {} });
  assert.equal(scard.ScardError, 'SCARD_E_CANCELLED');

  // On a busy machine the card may be out before anybody waits for it.
  let success, report;
  for (let i = 0; i < 10 && !success; ++i) {
    if (i) await wait(scard, 'empty').then(() => card('in'));
    await wait(scard, 'present');
    const removed = change(scard, 2000);
    await card('out');
    ({ success, report } = await removed);
  }
  assert.ok(success, scard.LastErrorText);
  assert.deepEqual([report.numChanged, report.reader[0].name, report.reader[0].changed], [1, name, true]);
  await wait(scard, 'empty');
  await card('in');
  await wait(scard, 'present');
});

test('the card tells which module it needs', () => {
  const cert = new Cert();
  assert.equal(cert.LoadFromSmartcard(''), false);  // this card understands nothing
  assert.match(cert.LastErrorText, /cardName: Belgian eID/);
  assert.equal(cert.CheckSmartCardPin(), -1);
});

test('an object outlives the service', async () => {
  const scard = established();
  await end();
  assert.equal(scard.ListReaders(new StringTable()), false);
  ok(scard, scard.ReleaseContext());
  assert.equal(scard.EstablishContext('user'), false);
  assert.equal(scard.ScardError, 'SCARD_E_NO_SERVICE');
});
