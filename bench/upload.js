'use strict';

// One file, as a form sends it, through Upload and through `curl -F`, to the same server in another process. A ratio above
// 1 means that we are faster. The memory is what this process has taken more at the end.

const { spawn, execFileSync } = require('node:child_process');
const fs = require('node:fs');
const net = require('node:net');
const os = require('node:os');
const path = require('node:path');
const { once } = require('node:events');
const { Upload } = require('..');

// Counts what comes and throws it away.
if (process.argv[2] === 'peer') {
  process.on('disconnect', () => process.exit());  // also when the measurement fails or crashes
  net.createServer({ noDelay: true }, (socket) => {
    let head = '', left = -1;
    socket.on('error', () => {});
    socket.on('data', (bytes) => {
      if (left < 0) {
        head += bytes.toString('latin1');
        const end = head.indexOf('\r\n\r\n');
        if (end < 0) return;
        left = Number(/Content-Length: (\d+)/i.exec(head)[1]) - (head.length - end - 4);
        if (/Expect: 100/i.test(head)) socket.write('HTTP/1.1 100 Continue\r\n\r\n');
      } else {
        left -= bytes.length;
      }
      if (left === 0) socket.end('HTTP/1.1 200 OK\r\nContent-Length: 2\r\nConnection: close\r\n\r\nok');
    });
  }).listen(0, '127.0.0.1', function () { process.send(this.address().port); });
  return;
}

const ours = (port, file) => {
  const upload = Object.assign(new Upload(), { Hostname: '127.0.0.1', Port: port, Path: '/' });
  upload.AddFileReference('file', file);
  const start = performance.now();
  if (!upload.BlockingUpload()) throw new Error(upload.LastErrorText);
  return performance.now() - start;
};
const curl = (port, file) => 1000 * Number(execFileSync('curl',
  ['-sS', '-o', '/dev/null', '-w', '%{time_total}', '-F', `file=@${file}`, `http://127.0.0.1:${port}/`], { encoding: 'utf8' }));

(async () => {
  const peer = spawn(process.execPath, [__filename, 'peer'], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  const [port] = await once(peer, 'message');
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'upload-bench-'));
  const file = path.join(folder, 'data.bin');
  for (const [megabytes, runs] of [[8, 40], [64, 12], [1024, 6]]) {
    fs.writeFileSync(file, '');
    for (let i = 0; i < megabytes; i++) fs.appendFileSync(file, Buffer.alloc(1 << 20, i));
    const before = process.memoryUsage().rss;
    let best = Infinity, host = Infinity;
    for (let run = 0; run < runs; run++) {
      best = Math.min(best, ours(port, file));
      host = Math.min(host, curl(port, file));
    }
    const more = ((process.memoryUsage().rss - before) / 1e6).toFixed(0);
    console.log(`${String(megabytes).padStart(5)} MB ${(megabytes * 1.048576e3 / best).toFixed().padStart(6)} MB/s, ` +
      `ratio ${(host / best).toFixed(2)}, ${more} MB of memory`);
  }
  fs.rmSync(folder, { recursive: true });
  peer.kill();
})();
