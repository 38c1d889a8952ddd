'use strict';

// Packing and unpacking a large file and many small ones, beside GNU tar.

const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { Tar } = require('..');

const root = fs.mkdtempSync(path.join(os.tmpdir(), 'bench-tar-'));
const at = (name) => path.join(root, name);
const time = (work) => {
  let best = Infinity;
  for (let round = 0; round < 3; ++round) {
    fs.rmSync(at('out'), { recursive: true, force: true });
    fs.mkdirSync(at('out'));
    const start = process.hrtime.bigint();
    work();
    best = Math.min(best, Number(process.hrtime.bigint() - start) / 1e6);
  }
  return best;
};

try {
  const block = Buffer.alloc(1 << 20, 'all work and no play ');
  for (const [name, files, size] of [['100 MB', 1, 100], ['1 GB', 1, 1000], ['5,000 small files', 5000, 0]]) {
    fs.mkdirSync(at('in'));
    for (let i = 0; i < files; ++i) {
      const file = fs.openSync(at(`in/${i}`), 'w');
      if (size === 0) fs.writeSync(file, `file ${i}`);
      for (let written = 0; written < size; ++written) fs.writeSync(file, block);
      fs.closeSync(file);
    }
    const tar = new Tar();
    tar.AddDirRoot(at('in'));
    tar.UntarFromDir = at('out');
    const check = (done) => { if (!done || done < 0) throw new Error(tar.LastErrorText); };
    const pack = time(() => check(tar.WriteTar(at('ours.tar'))));
    const theirPack = time(() => execFileSync('tar', ['-C', at('in'), '-cf', at('theirs.tar'), '.']));
    const unpack = time(() => check(tar.Untar(at('ours.tar'))));
    const theirUnpack = time(() => execFileSync('tar', ['-C', at('out'), '-xf', at('theirs.tar')]));
    console.log(`${name}: pack ${pack.toFixed(0)} ms, ${(pack / theirPack).toFixed(2)} of GNU tar's time; ` +
      `unpack ${unpack.toFixed(0)} ms, ${(unpack / theirUnpack).toFixed(2)} (wanted: at most 1.2)`);
    fs.rmSync(at('in'), { recursive: true });
  }
  console.log(`memory: ${(process.resourceUsage().maxRSS / 1024).toFixed(0)} MB`);
} finally {
  fs.rmSync(root, { recursive: true });
}
