'use strict';

// While a task works on an object, the program's one thread reads and sets its properties without a wait.

const { test } = require('node:test');
const assert = require('node:assert');
const quarvel = require('../..');

const data = new quarvel.BinData();
data.AppendBinary(Buffer.from(Array.from({ length: 1 << 20 }, (_, i) => i * i % 251)));
for (let i = 0; i < 5; ++i) data.AppendBd(data);

const works = {
  Gzip: (gzip) => ((gzip.CompressionLevel = 9), gzip.CompressBdAsync(data)),
  Compression: (compression) => ((compression.Algorithm = 'bz2'), compression.CompressBdAsync(data)),
};

for (const [name, begin] of Object.entries(works))
  test(`the settings of ${name} answer while it works`, async () => {
    const object = new quarvel[name]();
    const names = Object.getOwnPropertyNames(object).filter((one) => !/^(AbortCheck|PercentDone|ProgressInfo)$/.test(one));
    const task = begin(object);
    const done = new Promise((resolve) => task.Run(resolve));
    while (task.Status !== 'running') await new Promise(setImmediate);
    assert.ok(names.length > 5);
    for (const property of names) {
      const value = object[property];
      if (property !== 'AbortCurrent') object[property] = value;
    }
    assert.ok(data.NumBytes > 0);
    assert.equal(task.Status, 'running');  // whoever had waited would see it completed
    object.AbortCurrent = true;
    task.Cancel();
    await done;
  });
