'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { BinData, StringBuilder, ZipCrc } = require('../..');

test('ZipCrc gives the CRC of bytes, texts, pieces and files', (t) => {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'crc-'));
  t.after(() => fs.rmSync(root, { recursive: true }));
  const crc = new ZipCrc(), text = '123456789', expected = 0xCBF43926 | 0;
  const data = new BinData(), builder = new StringBuilder();
  data.AppendString(text, 'utf-8');
  builder.Append(text);
  assert.equal(crc.CalculateCrc(Buffer.from(text)), expected);
  assert.equal(crc.CrcBd(data), expected);
  assert.equal(crc.CrcSb(builder, 'utf-8'), expected);
  assert.equal(crc.CrcString(text, 'utf-8'), expected);
  assert.equal(crc.CrcString('é', 'iso-8859-1'), crc.CalculateCrc(Buffer.from([0xE9])));
  assert.equal(crc.ToHex(expected), 'CBF43926');
  assert.equal(crc.ToHex(1), '00000001');

  crc.BeginStream();
  assert.equal(crc.EndStream(), 0);
  for (const digit of text) crc.MoreData(Buffer.from(digit));
  crc.CalculateCrc(Buffer.from('another'));
  assert.equal(crc.EndStream(), expected);

  const file = path.join(root, 'file');
  fs.writeFileSync(file, '');
  assert.equal(crc.FileCrc(file), 0);
  assert.ok(crc.LastMethodSuccess);
  fs.writeFileSync(file, text);
  assert.equal(crc.FileCrc(file), expected);
  for (const missing of [root, path.join(root, 'none')]) {
    assert.equal(crc.FileCrc(missing), 0);
    assert.ok(!crc.LastMethodSuccess);
    assert.match(crc.LastErrorText, /Failed\./);
  }
});
