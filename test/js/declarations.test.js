'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const fs = require('node:fs');
const path = require('node:path');
const quarvel = require('../..');

const root = path.join(__dirname, '../..');
const declarations = path.join(root, 'build/quarvel.d.ts');

test('editors, which take it for Markdown, show all that is said of the members', { skip: !fs.existsSync(declarations) }, () => {
  for (const [comment] of fs.readFileSync(declarations, 'utf8').matchAll(/(?<=\/\*\*)[^]*?(?=\*\/)/g))
    assert.doesNotMatch(comment.replace(/^ *\*|`[^`]*`/gm, ''), /<[a-z!?/]|&#?\w+;|\*[^]*\*/i);
});

test('editors are told of all members, and the examples fit that', { skip: !fs.existsSync(declarations) }, (t) => {
  const folder = fs.mkdtempSync(path.join(root, 'build/examples-'));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  for (const page of fs.readdirSync(path.join(root, 'docs')))
    for (const [, title, code] of fs.readFileSync(path.join(root, 'docs', page), 'utf8').matchAll(/^## (.*)\n\n```js\n([^]*?)```/gm))
      fs.writeFileSync(path.join(folder, `${title}.js`), code);
  const members = (Class) => [...Object.getOwnPropertyNames(new Class()), ...Object.keys(Class.prototype)].map((name) => `${name}: 0`);
  fs.writeFileSync(path.join(folder, 'members.js'), Object.values(quarvel).map((Class) =>
    `/** @type {Record<keyof import('quarvel').${Class.name}, 0>} */\nexports.${Class.name} = { ${members(Class)} };\n`).join(''));
  fs.writeFileSync(path.join(folder, 'net.d.ts'), "import 'net';\ndeclare module 'net' { interface Server { address(): { port: number } } }\n");
  fs.writeFileSync(path.join(folder, 'tsconfig.json'), JSON.stringify({
    compilerOptions: { checkJs: true, noEmit: true, strict: false, module: 'commonjs', moduleDetection: 'force', target: 'es2022', types: ['node'], paths: { quarvel: [declarations] } },
    include: ['*'],
  }));
  const { stdout } = spawnSync(process.execPath, [path.join(root, 'node_modules/typescript/bin/tsc')], { cwd: folder, encoding: 'utf8' });
  assert.equal(stdout, '');
});
