'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { DirTree } = require('../..');

test('a tree is walked level by level', (t) => {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'dir tree '));
  t.after(() => fs.rmSync(root, { recursive: true }));
  fs.mkdirSync(`${root}/s /deep`, { recursive: true });
  fs.mkdirSync(`${root}/empty`);
  for (const name of ['x.txt', 's /y.txt', 's /deep/ä.txt']) fs.writeFileSync(`${root}/${name}`, 'abc');
  fs.symlinkSync('..', `${root}/s /up`);

  const tree = new DirTree();
  assert.equal(tree.BaseDir, process.cwd());
  assert.equal(tree.DoneIterating, true);
  const walk = () => {
    const seen = [];
    for (let ok = tree.BeginIterate(); ok; ok = tree.AdvancePosition()) {
      assert.equal(tree.FullPath, path.join(root, tree.RelativePath));
      assert.equal(tree.IsDirectory, fs.statSync(tree.FullPath).isDirectory());
      assert.equal(tree.FileSizeStr, tree.IsDirectory ? '0' : '3');
      seen.push(tree.RelativePath);
    }
    assert.deepEqual([tree.DoneIterating, tree.FullPath, tree.FileSize64], [true, '', 0]);
    return seen;
  };
  tree.BaseDir = `${root}/.`;
  assert.deepEqual(walk(), ['empty', 's ', 'x.txt', 's /deep', 's /up', 's /y.txt', 's /deep/ä.txt']);
  tree.Recurse = false;
  assert.deepEqual(walk(), ['empty', 's ', 'x.txt']);
  tree.BaseDir = `${root}/empty`;
  assert.equal(tree.BeginIterate(), false);
  assert.match(tree.LastErrorText, /Failed\./);
  tree.BaseDir = `${root}/none`;
  assert.equal(tree.BeginIterate(), false);
  assert.match(tree.LastErrorText, /No such file or directory/);
});
