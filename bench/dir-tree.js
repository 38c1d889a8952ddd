'use strict';

// Walks a tree of 100,000 files with their sizes, beside find and the host's own functions.

const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { DirTree } = require('..');

const root = fs.mkdtempSync(path.join(os.tmpdir(), 'bench-tree-'));
for (let d = 0; d < 100; d++) {
  fs.mkdirSync(`${root}/d${d}`);
  for (let f = 0; f < 1000; f++) fs.writeFileSync(`${root}/d${d}/file${f}.txt`, '');
}

const best = (work) => {
  let least = Infinity;
  for (let i = 0; i < 5; i++) {
    const start = performance.now();
    work();
    least = Math.min(least, performance.now() - start);
  }
  return least;
};

const find = best(() => execFileSync('find', [root, '-printf', '%p %s %T@\\n'], { maxBuffer: 1e9 }));
const host = best(() => {
  for (const entry of fs.readdirSync(root, { recursive: true })) fs.statSync(path.join(root, entry));
});
const ours = best(() => {
  const tree = new DirTree();
  tree.BaseDir = root;
  let count = 0;
  for (let ok = tree.BeginIterate(); ok; ok = tree.AdvancePosition()) [tree.FullPath, tree.FileSize64, count++];
  if (count !== 100_100) throw new Error(`${count} entries`);
});
console.log(`DirTree ${ours.toFixed()} ms, find ${find.toFixed()} ms (ratio ${(ours / find).toFixed(2)}), ` +
  `host ${host.toFixed()} ms (ratio ${(ours / host).toFixed(2)})`);
fs.rmSync(root, { recursive: true });
