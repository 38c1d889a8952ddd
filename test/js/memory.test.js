'use strict';

// Long loops, without a turn of the event loop: what a program drops must go.

const { test } = require('node:test');
const assert = require('node:assert');
const { Worker } = require('node:worker_threads');
const {
  Asn, Compression, Csv, Email, EmailBundle, Gzip, Hashtable, Http, HttpRequest, JsonArray, JsonObject, Log, Rest, Stream, StringArray, StringBuilder, Xml,
} = require('../..');

const builder = (text) => {
  const made = new StringBuilder();
  made.Append(text);
  return made;
};
const megabyte = 1 << 20;
const json = builder(JSON.stringify({ all: Array.from({ length: 5000 }, (_, i) => ({ i, name: `item ${i}` })) }));
const xml = builder(`<all>${'<item name="n">some text</item>'.repeat(5000)}</all>`);
const numbers = JSON.stringify(Array.from({ length: 10000 }, (_, i) => i));
const part = Buffer.alloc(megabyte);
const packed = new Gzip().CompressMemory(Buffer.alloc(megabyte));

const octets = Buffer.concat([Buffer.from('04830f4240', 'hex'), Buffer.alloc(1000000)]).toString('base64');

const longText = 'x'.repeat(megabyte), mime = Buffer.from(`MIME-Version: 1.0\r\n\r\n${'text\r\n'.repeat(100000)}`);
const mail = new Email();
for (let i = 0; i < 1000; ++i) mail.AddTo('', `somebody${i}@example.org`);

const request = new HttpRequest(), uploads = [];
request.LoadBodyFromBytes(part);

const works = {
  'Small objects': () => new Http(),  // the first, since what it takes stays with the process
  Asn: () => new Asn().LoadEncoded(octets, 'base64'),
  'Copies of a request with a long body': () => {
    request.AddHeader('X-Number', String(uploads.length));
    uploads.push(new Http().SynchronousRequestAsync('localhost', 9, false, request));
  },
  Buffers: () => new Gzip().UncompressMemory(packed),
  texts: () => json.GetAsString(),
  Task: () => new Gzip().UncompressMemoryAsync(packed).Run(),
  Compression: () => new Compression().BeginCompressBytes(packed),
  JsonArray: () => new JsonArray().Load(numbers),
  JsonObject: () => new JsonObject().LoadSb(json),
  Rest: () => {
    const rest = new Rest();
    rest.PartSelector = '1';
    rest.SetMultipartBodyBinary(part);
  },
  Xml: () => new Xml().LoadSb(xml, true),
  Email: () => new Email().SetFromMimeBytes(mime),
  'Email, by properties': () => { new Email().Body = longText; },
  EmailBundle: () => new EmailBundle().AddEmail(mail),
  StringArray: () => new StringArray().LoadFromText(json.GetAsString().replaceAll(',', '\n')),
  Stream: () => new Stream().SetSourceString(json.GetAsString(), 'utf-8'),
  Csv: () => new Csv().LoadFromString('a,b,c,d,e,f,g,h\n'.repeat(5000)),
  Hashtable: () => {
    const table = new Hashtable();
    for (let i = 0; i < 100; ++i) table.AddStr(`key ${i}`, 'x'.repeat(1000));
  },
  Log: () => {
    const log = new Log();
    for (let i = 0; i < 100; ++i) log.LogData('tag', 'x'.repeat(1000));
  },
};

const times = { 'Small objects': 150000, texts: 5000, Stream: 5000, Hashtable: 6000, Log: 6000 };

for (const [name, work] of Object.entries(works))
  test(`${name} that a loop drops are freed`, { skip: /san/.test(process.env.QUARVEL_BUILD || '') }, () => {
    for (let i = 0; i < 20; ++i) work();
    const before = process.memoryUsage.rss();
    let most = 0;
    for (let i = 1; i <= (times[name] || 1000); ++i) {  // at least 500 MB in all
      work();
      if (i % 500 === 0) most = Math.max(most, process.memoryUsage.rss() - before);
    }
    assert.ok(most < 250 * megabyte, `${most >> 20} MB`);
  });

test('threads give back what they have freed', { skip: /san/.test(process.env.QUARVEL_BUILD || '') }, async () => {
  const workers = Array.from({ length: 6 }, () => new Worker(`
    const { parentPort } = require('node:worker_threads'), { Gzip, Vedor2 } = require(${JSON.stringify(require.resolve('../..'))});
    require('node:v8').setFlagsFromString('--expose-gc');
    const collect = require('node:vm').runInNewContext('gc'), data = Buffer.alloc(3e6, 'some text'), cipher = new Vedor2();
    cipher.SecretKey = Buffer.alloc(32);
    parentPort.on('message', () => {
      for (let i = 0; i < 8; ++i) {
        const gzip = new Gzip();
        gzip.UncompressMemory(gzip.CompressMemory(data));
        cipher.DecryptBytes(cipher.EncryptBytes(data));
      }
      collect();
      parentPort.postMessage('done');
    });
    parentPort.postMessage('ready');`, { eval: true }));
  const answer = (worker) => new Promise((done) => worker.once('message', done));
  await Promise.all(workers.map(answer));
  const before = process.memoryUsage.rss();
  for (const worker of workers) {
    worker.postMessage('work');
    await answer(worker);
  }
  const more = process.memoryUsage.rss() - before;
  await Promise.all(workers.map((worker) => worker.terminate()));
  assert.ok(more < 100 * megabyte, `${more >> 20} MB`);
});
