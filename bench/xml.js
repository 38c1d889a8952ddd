'use strict';

// Loads and writes a document of 50 MB of records beside xmllint, and ten times less of it to see how time grows.

const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { Xml } = require('..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'bench-xml-'));
const make = (file, records) => {
  const text = ['<?xml version="1.0" encoding="utf-8"?>\n<people>\n'];
  for (let i = 0; i < records; i++) {
    text.push(`  <person id="${i}">\n    <name>Jane Q. Public ${i}</name>\n    <mail kind="work">jane${i}@example.com</mail>\n` +
      `    <address><street>${i} Main Street</street><city>Springfield &amp; Co</city></address>\n  </person>\n`);
  }
  text.push('</people>\n');
  fs.writeFileSync(file, text.join(''));
  return fs.statSync(file).size;
};
const best = (work) => {
  let least = Infinity;
  for (let i = 0; i < 3; i++) {
    const start = performance.now();
    work();
    least = Math.min(least, performance.now() - start);
  }
  return least;
};

const times = [];
for (const records of [25000, 250000]) {
  const file = path.join(folder, `${records}.xml`);
  const size = make(file, records);
  const memory = process.memoryUsage().rss;
  const loaded = new Xml();
  const must = (done, xml) => { if (!done) throw new Error(xml.LastErrorText); };
  must(loaded.LoadXmlFile(file), loaded);
  const grown = (process.memoryUsage().rss - memory) / size;
  const ours = best(() => {
    const xml = new Xml();
    must(xml.LoadXmlFile(file) && xml.SaveXml(`${file}.out`), xml);
    xml.Clear();
  });
  const theirs = best(() => execFileSync('xmllint', ['--huge', '--output', `${file}.lint`, file]));
  const walk = best(() => {
    for (let i = 0; i < records; i++) loaded.GetChildContent(`[${i}]|name`);
  });
  const edit = best(() => {
    for (let i = 0; i < records; i++) loaded.NewChild2('x', 'y');
    while (loaded.LastChild().Tag === 'x') loaded.RemoveChildByIndex(loaded.NumChildren - 1);
  });
  times.push([ours, walk, edit]);
  console.log(`${(size / 1e6).toFixed(1)} MB: load and save ${ours.toFixed()} ms, xmllint ${theirs.toFixed()} ms ` +
    `(ratio ${(ours / theirs).toFixed(2)}), memory ${grown.toFixed(1)} times the text, ` +
    `reach every record ${walk.toFixed()} ms, add and remove as many ${edit.toFixed()} ms`);
}
console.log(`ten times the data takes ${times[1].map((t, i) => (t / times[0][i]).toFixed(1)).join(', ')} times as long`);
fs.rmSync(folder, { recursive: true });
