'use strict';

// Faults that programs met: each case is one of them.

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { BinData, Charset, JsonObject, Stream, Xmp } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'mended-'));
test.after(() => fs.rmSync(folder, { recursive: true }));
const at = (name) => path.join(folder, name);

test('a stream does not empty the file that it reads, whatever its name', () => {
  const bytes = Buffer.alloc(200000, 'ab');
  fs.writeFileSync(at('file'), bytes);
  fs.symlinkSync(at('file'), at('link'));
  for (const sink of ['file', 'link']) {
    const stream = new Stream();
    stream.SourceFile = at('file');
    stream.SinkFile = at(sink);
    assert.equal(stream.RunStream(), false);
    assert.match(stream.LastErrorText, /same file/);
    assert.deepEqual(fs.readFileSync(at('file')), bytes);
  }
});

test('what is no JPEG is not loaded as one', () => {
  const png = Buffer.concat([Buffer.from('89504E470D0A1A0A', 'hex'), Buffer.from('FFD8FFD9', 'hex')]);
  fs.writeFileSync(at('image.jpg'), png);
  const xmp = new Xmp();
  assert.equal(xmp.LoadAppFile(at('image.jpg')), false);
});

test('numbers and characters', () => {
  const json = new JsonObject();
  for (const blank of ['', ' ', '\t\n']) assert.equal(json.UpdateNumber('price', blank), false);
  assert.equal(json.Emit(), '{}');

  const data = new BinData();
  data.AppendEncoded('FFFFFFFE', 'hex');
  assert.equal(data.GetUInt4(0, false), 4294967294);

  const charset = new Charset();
  assert.equal(charset.HtmlDecodeToStr('&#55357;&#56832; &#0000000000128512; &#55357;x'), '😀 😀 \uFFFDx');
});
