'use strict';

// Writes the constant tables of all code pages from the texts in src/text/codepages.
// Usage: node code-pages.js FOLDER OUTPUT.cpp

const fs = require('node:fs');
const path = require('node:path');

const [, , folder, output] = process.argv;

// Lists of numbers that tables share: equal ones stand once. Number 0 is the empty one.
class Pool {
  constructor(size) {
    this.lists = [];
    this.numbers = new Map();
    this.size = size;
    this.number(Array(size).fill(0));
  }
  number(list) {
    const key = list.join();
    if (!this.numbers.has(key)) this.numbers.set(key, this.lists.push(list) - 1);
    return this.numbers.get(key);
  }
}
const blocks = new Pool(64), rows = new Pool(16);

// Three steps lead to an entry: 64 rows, of 16 blocks each, of 64 entries each.
class Table {
  constructor() {
    this.entries = Array(65536).fill(0);
  }
  set(index, value) {
    this.entries[index] = value;
  }
  index() {
    return Array.from({ length: 64 }, (_, row) =>
      rows.number(Array.from({ length: 16 }, (_, block) => {
        const start = (row * 16 + block) * 64;
        return blocks.number(this.entries.slice(start, start + 64));
      })));
  }
}

const pages = [];
for (const file of fs.readdirSync(folder).filter((name) => /^\d+\.txt$/.test(name))) {
  const decode = new Table(), encode = new Table();
  let identity = true, pairs = false;
  for (const line of fs.readFileSync(path.join(folder, file), 'utf8').split('\n').filter(Boolean)) {
    const [bytes, point, way] = line.split(' '), code = parseInt(bytes, 16), character = parseInt(point, 16);
    pairs ||= code > 255;
    if (way !== 'encode') decode.set(code, character);
    if (way !== 'decode') encode.set(character, code);
    if (code < 128 && way !== 'encode') identity &&= code === character;
  }
  pages.push({ number: parseInt(file), identity, pairs, decode: decode.index(), encode: encode.index() });
}
for (const [copy, original] of [[51936, 936], [52936, 936]])
  pages.push({ ...pages.find((page) => page.number === original), number: copy });
pages.sort((a, b) => a.number - b.number);

const extension = fs.readFileSync(path.join(folder, 'jis-ibm.txt'), 'utf8').split('\n').filter(Boolean)
  .map((line) => line.split(' ').map((word) => parseInt(word, 16)));
const cells = Array(376).fill(0);
for (const [jis, shiftJis] of extension) cells[((jis >> 8) - 0x79) * 94 + (jis & 255) - 0x21] = shiftJis;

const lines = (numbers) => numbers.join(',').replace(/(.{1,110}),/g, '$1,\n');
const lists = (pool) => pool.lists.map((list) => `{${lines(list)}}`).join(',\n');
fs.writeFileSync(output, `#include "text/CodePages.h"

namespace quarvel {

const uint16_t codePageBlocks[][64] = {
${lists(blocks)}};
const uint16_t codePageRows[][16] = {
${lists(rows)}};
const CodePage codePages[] = {
${pages.map((p) => `{${p.number},${p.identity},${p.pairs},{${p.decode}},{${p.encode}}}`).join(',\n')}};
const size_t codePageCount = ${pages.length};
const uint16_t jisIbmExtension[376] = {${lines(cells)}};

}  // namespace quarvel
`);
