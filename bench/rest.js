'use strict';

// 1 GB from a file to a server, and from the server into a file, through Rest with a Stream and through the host's own http,
// with the same server in another process. A ratio above 1 means that we are faster.

const { spawn } = require('node:child_process');
const fs = require('node:fs');
const http = require('node:http');
const os = require('node:os');
const path = require('node:path');
const { once } = require('node:events');
const { pipeline } = require('node:stream/promises');
const { Rest, Stream } = require('..');

const total = 2 ** 30;

if (process.argv[2] === 'server') {
  process.on('disconnect', () => process.exit());  // also when the measurement fails or crashes
  const data = Buffer.alloc(1 << 20, 7);
  http.createServer((request, response) => {
    let count = 0;
    request.on('data', (bytes) => (count += bytes.length));
    request.on('end', () => {
      if (request.method === 'PUT') return response.end(String(count));
      response.writeHead(200, { 'Content-Length': total });
      let left = total / data.length;
      const give = () => {
        while (left-- > 0) if (!response.write(data)) return response.once('drain', give);
        response.end();
      };
      give();
    });
  }).listen(0, '127.0.0.1', function () { process.send(this.address().port); });
  return;
}

const folder = fs.mkdtempSync(path.join(fs.existsSync('/dev/shm') ? '/dev/shm' : os.tmpdir(), 'quarvel-bench-'));
const source = path.join(folder, 'source'), target = path.join(folder, 'target');
process.on('exit', () => fs.rmSync(folder, { recursive: true }));

const host = {
  async up(port) {
    const request = http.request({ port, host: '127.0.0.1', method: 'PUT', headers: { 'Content-Length': total } });
    const answered = once(request, 'response');
    await pipeline(fs.createReadStream(source), request);
    const [response] = await answered;
    for await (const _ of response);
  },
  async down(port) {
    const [response] = await once(http.get({ port, host: '127.0.0.1' }), 'response');
    await pipeline(response, fs.createWriteStream(target));
  },
};
const connected = (port) => {
  const rest = new Rest();
  if (!rest.Connect('127.0.0.1', port, false, true)) throw new Error(rest.LastErrorText);
  return rest;
};
const ours = {
  up(port) {
    const rest = connected(port);
    const answer = rest.FullRequestStream('PUT', '/', Object.assign(new Stream(), { SourceFile: source }));
    if (answer !== String(total)) throw new Error(rest.LastErrorText);
  },
  down(port) {
    const rest = connected(port);
    rest.SetResponseBodyStream(200, false, Object.assign(new Stream(), { SinkFile: target }));
    if (rest.FullRequestNoBody('GET', '/') !== 'OK') throw new Error(rest.LastErrorText);
  },
};

(async () => {
  fs.writeFileSync(source, Buffer.alloc(total, 7));
  const server = spawn(process.execPath, [__filename, 'server'], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  const [port] = await once(server, 'message');
  const before = process.memoryUsage.rss();
  for (const direction of ['up', 'down']) {
    const best = { ours: Infinity, host: Infinity };
    for (let run = 0; run < 6; run++)
      for (const [name, side] of Object.entries({ ours, host })) {
        const start = performance.now();
        await side[direction](port);
        best[name] = Math.min(best[name], performance.now() - start);
        if (name === 'ours' && run === 0)
          console.log(`  memory +${((process.memoryUsage.rss() - before) / 1e6).toFixed()} MB`);
      }
    console.log(`${direction.padEnd(5)}${(total / 1e3 / best.ours).toFixed().padStart(6)} MB/s, ` +
      `ratio ${(best.host / best.ours).toFixed(2)}`);
  }
  server.kill();
})();
