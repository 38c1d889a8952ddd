'use strict';

// 10,000 small requests one after the other over one kept connection, through Http and through the host's own client with
// a keep-alive agent. The server is in another process. A ratio above 1 means that we are faster.

const { spawn } = require('node:child_process');
const http = require('node:http');
const { once } = require('node:events');
const { Http } = require('..');

const count = 10000;

if (process.argv[2] === 'server') {
  process.on('disconnect', () => process.exit());  // also when the measurement fails or crashes
  http.createServer((request, response) => {
    request.resume();
    request.on('end', () => response.end('a small answer'));
  }).listen(0, '127.0.0.1', function () { process.send(this.address().port); });
  return;
}

const agent = new http.Agent({ keepAlive: true, maxSockets: 1 });
const ask = (port, method, body) => new Promise((done, fail) => {
  const request = http.request({ port, host: '127.0.0.1', agent, method }, (response) => {
    const parts = [];
    response.on('data', (part) => parts.push(part));
    response.on('end', () => done(Buffer.concat(parts).toString()));
  });
  request.on('error', fail);
  request.end(body);
});

async function time(work) {
  const start = process.hrtime.bigint();
  await work();
  return Number(process.hrtime.bigint() - start) / 1e6;
}

(async () => {
  const server = spawn(process.execPath, [__filename, 'server'], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  const [port] = await once(server, 'message'), url = `http://127.0.0.1:${port}/`;
  const client = new Http(), json = '{"a":1}';
  const rivals = {
    GET: [() => { for (let i = 0; i < count; i++) if (!client.QuickGetStr(url)) throw new Error(client.LastErrorText); },
      async () => { for (let i = 0; i < count; i++) await ask(port, 'GET'); }],
    POST: [() => { for (let i = 0; i < count; i++) if (!client.PostJson(url, json)) throw new Error(client.LastErrorText); },
      async () => { for (let i = 0; i < count; i++) await ask(port, 'POST', json); }],
  };
  for (const [name, [ours, hosts]] of Object.entries(rivals)) {
    const best = [Infinity, Infinity];
    for (let run = 0; run < 4; run++) {
      best[0] = Math.min(best[0], await time(ours));
      best[1] = Math.min(best[1], await time(hosts));
    }
    console.log(`${count} ${name}s: ${best[0].toFixed(0)} ms, host ${best[1].toFixed(0)} ms, ratio ${(best[1] / best[0]).toFixed(2)}; ` +
      `${(process.memoryUsage().rss / 1e6).toFixed(0)} MB of memory`);
  }
  server.kill();
  agent.destroy();
})();
