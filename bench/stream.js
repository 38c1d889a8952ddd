'use strict';
// Copies a file through a source and a sink, beside dd.
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { Stream } = require('..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'bench-stream-'));
const from = path.join(folder, 'from'), to = path.join(folder, 'to');
try {
  const megabytes = Number(process.argv[2] ?? 1000);
  execFileSync('dd', ['if=/dev/urandom', `of=${from}`, 'bs=1M', `count=${megabytes}`, 'status=none']);
  const seconds = (work) => {
    let best = Infinity;
    for (let i = 0; i < 3; ++i) {
      fs.rmSync(to, { force: true });
      const start = performance.now();
      work();
      best = Math.min(best, (performance.now() - start) / 1000);
    }
    return best;
  };
  const dd = seconds(() => execFileSync('dd', [`if=${from}`, `of=${to}`, 'bs=64K', 'status=none']));
  const ours = seconds(() => {
    const stream = Object.assign(new Stream(), { SourceFile: from, SinkFile: to });
    if (!stream.RunStream()) throw new Error(stream.LastErrorText);
  });
  execFileSync('cmp', [from, to]);
  console.log(`${megabytes} MB: Stream ${ours.toFixed(2)} s, dd ${dd.toFixed(2)} s (ratio ${(ours / dd).toFixed(2)})`);
} finally {
  fs.rmSync(folder, { recursive: true });
}
