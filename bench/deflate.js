'use strict';

// Deflate beside the host's own zlib, in one run, on 100 MB of this machine's texts and programs. A speed ratio above 1
// means that we are faster, a size ratio below 1 that we pack smaller.

const fs = require('node:fs');
const path = require('node:path');
const zlib = require('node:zlib');
const { Compression } = require('..');

const total = 100e6;

function* files(folder) {
  for (const entry of fs.readdirSync(folder, { withFileTypes: true })) {
    const name = path.join(folder, entry.name);
    if (entry.isDirectory()) yield* files(name);
    else if (entry.isFile() && fs.statSync(name).size <= 8e6) yield name;
  }
}

function mixedData() {
  const data = Buffer.alloc(total);
  let size = 0;
  for (const [root, share] of [['/usr/include', 0.3], ['/usr/bin', 0.35], ['/usr/share', 0.2], ['/usr/lib', 1]]) {
    const end = Math.min(total, size + total * share);
    for (const name of files(root)) {
      if (size >= end) break;
      size += fs.readFileSync(name).copy(data, size, 0, end - size);
    }
  }
  return data.subarray(0, size);
}

// The best of some runs that take turns, so that a busy moment hits both.
function race(ours, theirs, runs) {
  const best = [Infinity, Infinity], results = [];
  for (let run = 0; run < runs; run++)
    [ours, theirs].forEach((work, i) => {
      const start = process.hrtime.bigint();
      results[i] = work();
      best[i] = Math.min(best[i], Number(process.hrtime.bigint() - start) / 1e9);
    });
  return { results, mine: best[0], ratio: best[1] / best[0] };
}

const data = mixedData(), compression = new Compression();
compression.Algorithm = 'deflate';
const print = (what, { mine, ratio }, more = '') =>
  console.log(`${what.padEnd(10)} ${(data.length / 1e6 / mine).toFixed(1).padStart(7)} MB/s   ratio ${ratio.toFixed(2)}${more}`);

for (const level of [1, 6, 9]) {
  compression.DeflateLevel = level;
  const chunkSize = 1 << 20;
  const packing = race(() => compression.CompressBytes(data), () => zlib.deflateRawSync(data, { level, chunkSize }), level < 9 ? 3 : 1);
  const [ours, theirs] = packing.results;
  print(`deflate ${level}`, packing, `   size ${(ours.length / theirs.length).toFixed(4)}`);
  const unpacking = race(() => compression.DecompressBytes(theirs), () => zlib.inflateRawSync(theirs, { chunkSize }), 5);
  if (!unpacking.results[0].equals(data)) throw new Error('The data came back changed.');
  print(`inflate ${level}`, unpacking);
}
