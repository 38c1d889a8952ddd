'use strict';
// JsonObject beside JSON.parse and JSON.stringify, on mixed data.
const { JsonArray, JsonObject } = require('..');

const records = (count) =>
  JSON.stringify({
    records: Array.from({ length: count }, (_, id) => ({
      id, name: `Name "${id}" é`, active: id % 3 === 0, score: id / 7, tags: ['one', 'two\n', null], address: { street: 'Long Street ' + id, city: 'Zürich' },
    })),
  });
const small = records(13_000), text = records(130_000);
const json = new JsonObject();
const loadInto = (object, from) => {
  if (!object.Load(from)) throw new Error(object.LastErrorText);
};
global.gc?.();
const before = process.memoryUsage().rss;
loadInto(json, text);
console.log(`memory ${((process.memoryUsage().rss - before) / Buffer.byteLength(text)).toFixed(1)} times the text`);

const ms = (work, times = 3) => {
  let best = Infinity;
  for (let i = 0; i < times; ++i) {
    const start = performance.now();
    work();
    best = Math.min(best, performance.now() - start);
  }
  return best;
};

const load = ms(() => loadInto(json, text)), parse = ms(() => JSON.parse(text));
const emit = ms(() => json.Emit()), parsed = JSON.parse(text), stringify = ms(() => JSON.stringify(parsed));
console.log(`${(Buffer.byteLength(text) / 1e6).toFixed(1)} MB: load ${(load / parse).toFixed(2)} times JSON.parse, ` +
  `emit ${(emit / stringify).toFixed(2)} times JSON.stringify`);
if (JSON.stringify(JSON.parse(json.Emit())) !== text) throw new Error('The data came back changed.');
const other = new JsonObject();
console.log(`ten times the data takes ${(load / ms(() => loadInto(other, small), 9)).toFixed(1)} times as long`);

const item = json.ObjectOf('records[100].address');
console.log(`a member by path ${(ms(() => { for (let i = 0; i < 1e5; ++i) item.StringOf('city'); }) / 1e5 * 1000).toFixed(2)} µs`);
const list = new JsonArray();
for (let i = 0; i < 100_000; ++i) list.AddIntAt(-1, i);
console.log(`an element of 100,000 ${(ms(() => { for (let i = 0; i < 1e5; ++i) list.IntAt(i); }) / 1e5 * 1000).toFixed(2)} µs`);
