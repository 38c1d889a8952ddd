'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');

const root = path.join(__dirname, '../..');
const pages = ['README.md', ...fs.readdirSync(path.join(root, 'docs')).map((name) => `docs/${name}`)];
const sections = pages.flatMap((page) => fs.readFileSync(path.join(root, page), 'utf8').split(/^#+ /m));

// A comment behind console.log(...) says what it prints.
for (const section of sections) {
  const [title] = section.split('\n');
  const code = section.match(/```js\n([^]*?)```/)?.[1];
  if (code) test(`the example for "${title}" prints what it says`, (t) => {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'readme-'));
    t.after(() => fs.rmSync(folder, { recursive: true }));
    const program = code.replaceAll("require('quarvel')", `require(${JSON.stringify(root)})`);
    const printed = execFileSync(process.execPath, ['-e', program], { cwd: folder, encoding: 'utf8' });
    const promised = [...code.matchAll(/console\.log\(.*; +\/\/ (.*)/g)].map((m) => m[1]);
    assert.ok(promised.length);
    assert.deepEqual(printed.split('\n').filter((line) => promised.includes(line)), promised);
  });
}
