'use strict';
// The text and byte classes beside the host's own means: how many times as fast.
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const quarvel = require('..');

function seconds(work) {
  let best = Infinity;
  for (let i = 0; i < 7; ++i) {
    const start = process.hrtime.bigint();
    work();
    best = Math.min(best, Number(process.hrtime.bigint() - start) / 1e9);
  }
  return best;
}
const must = (object) => {
  if (!object.LastMethodSuccess) throw new Error(object.LastErrorText);
};
const compare = (what, ours, theirs) =>
  console.log(`${what.padEnd(28)} ${(seconds(theirs) / seconds(ours)).toFixed(2)} times the host`);

for (const size of [1, 32]) {
  const bytes = Buffer.alloc(size << 20, 'some bytes of no great interest, 0123456789');
  const data = new quarvel.BinData();
  data.AppendBinary(bytes);
  for (const encoding of ['base64', 'hex']) {
    const text = bytes.toString(encoding), back = new quarvel.BinData();
    if (!back.AppendEncoded(data.GetEncoded(encoding), encoding) || !back.GetBinary().equals(bytes)) throw new Error(back.LastErrorText);
    compare(`${encoding} encode ${size} MB`, () => data.GetEncoded(encoding), () => bytes.toString(encoding));
    compare(`${encoding} decode ${size} MB`, () => new quarvel.BinData().AppendEncoded(text, encoding), () => Buffer.from(text, encoding));
  }
}

const directory = fs.mkdtempSync(path.join(os.tmpdir(), 'bench-'));
const file = path.join(directory, 'file');
try {
  const rows = [];
  for (let i = 0; i < 1_500_000; ++i) rows.push(`${i},"name, ${i}",some more text in this row,${i * 7},last column`);
  fs.writeFileSync(file, rows.join('\r\n'));
  const csv = new quarvel.Csv();
  const size = fs.statSync(file).size / 1e6;
  console.log(`Csv load                     ${(size / seconds(() => { csv.LoadFile(file); must(csv); })).toFixed(0)} MB/s of ${size.toFixed(0)} MB`);
  const cells = () => { for (let row = 0; row < 200_000; ++row) for (let i = 0; i < 5; ++i) csv.GetCell(row, i); };
  console.log(`Csv cell by cell             ${(seconds(cells) * 1000).toFixed(0)} ns a cell`);

  const lines = Array.from({ length: 1e6 }, (_, i) => `entry ${(i * 7919) % 1e6}`);
  fs.writeFileSync(file, lines.join('\n'));
  for (const Class of ['StringArray', 'StringTable']) {
    const time = seconds(() => {
      const list = new quarvel[Class]();
      if (Class === 'StringArray') list.LoadFromFile(file);
      else list.AppendFromFile(1000, 'utf-8', file);
      must(list);
      if (Class === 'StringArray') list.Sort(true);
      else list.Sort(true, true);
      if (Class === 'StringArray') list.SaveToFile(file + 2);
      else list.SaveToFile('utf-8', false, file + 2);
      must(list);
    });
    const host = seconds(() => fs.writeFileSync(file + 2, fs.readFileSync(file, 'utf8').split('\n').sort().join('\n')));
    console.log(`${Class} of 10^6`.padEnd(28), `${time.toFixed(2)} s to load, sort and save; the host ${host.toFixed(2)} s`);
  }
} finally {
  fs.rmSync(directory, { recursive: true });
}
