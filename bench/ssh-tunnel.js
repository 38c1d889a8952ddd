'use strict';

// Eight downloads of 100 MB side by side through SshTunnel, and through ssh -L with the same cipher and MAC. Then how much
// of a processor a tunnel takes that has a hundred silent clients.

const { spawn } = require('node:child_process');
const { once } = require('node:events');
const fs = require('node:fs');
const net = require('node:net');
const path = require('node:path');
const { setTimeout: sleep } = require('node:timers/promises');
const { SshKey, SshTunnel } = require('..');
const { startServer, startSshd } = require('../test/js/servers.js');

const size = 100e6, count = 8, silent = 100;
const ends = [], t = { after: (end) => ends.push(end) };

async function download(port) {
  const start = process.hrtime.bigint();
  const codes = await Promise.all(Array.from({ length: count }, async () => {
    const child = spawn('curl', ['-sf', '-o', '/dev/null', '-w', '%{size_download}', `http://127.0.0.1:${port}/file`]);
    let told = '';
    child.stdout.on('data', (text) => (told += text));
    await once(child, 'close');
    return Number(told);
  }));
  if (codes.some((got) => got !== size)) throw new Error(`A download is not whole: ${codes}`);
  return Number(process.hrtime.bigint() - start) / 1e9;
}

(async () => {
  const server = await startSshd(t, ['Ciphers aes128-ctr', 'MACs hmac-sha2-256']);
  fs.writeFileSync(path.join(server.folder, 'file'), Buffer.alloc(size, 'tea '));
  fs.chmodSync(server.folder, 0o755);
  const site = await startServer(t, 'nginx', (port) => {
    fs.writeFileSync(path.join(server.folder, 'nginx.conf'), `daemon off; master_process off; pid ${server.folder}/pid; events {}
      http { access_log off; sendfile on; server { listen 127.0.0.1:${port}; root ${server.folder}; } }`);
    return ['-p', server.folder, '-c', path.join(server.folder, 'nginx.conf'), '-e', 'stderr'];
  });

  const tunnel = new SshTunnel(), key = new SshKey();
  key.FromOpenSshPrivateKey(fs.readFileSync(server.key, 'utf8'));
  tunnel.DestHostname = '127.0.0.1';
  tunnel.DestPort = site.port;
  if (!tunnel.Connect('127.0.0.1', server.port) || !tunnel.AuthenticatePk(server.user, key) || !tunnel.BeginAccepting(0))
    throw new Error(tunnel.LastErrorText);
  const ssh = await startServer(t, 'ssh', (port) => ['-N', '-F', 'none', '-o', 'BatchMode=yes', '-o', 'StrictHostKeyChecking=no', '-o',
    'UserKnownHostsFile=/dev/null', '-i', server.key, '-p', server.port, '-L', `127.0.0.1:${port}:127.0.0.1:${site.port}`, `${server.user}@127.0.0.1`]);

  const best = [Infinity, Infinity];
  for (let run = 0; run < 4; run++) {
    best[0] = Math.min(best[0], await download(tunnel.ListenPort));
    best[1] = Math.min(best[1], await download(ssh.port));
  }
  console.log(`${count} downloads of ${size / 1e6} MB: ${best[0].toFixed(2)} s, ssh ${best[1].toFixed(2)} s, ratio ${(best[1] / best[0]).toFixed(2)}`);

  const clients = Array.from({ length: silent }, () => net.connect(tunnel.ListenPort, '127.0.0.1').on('error', () => {}));
  await sleep(1000);
  const seconds = 5, before = process.cpuUsage();
  await sleep(seconds * 1000);
  const { user, system } = process.cpuUsage(before);
  console.log(`${silent} silent clients: ${((user + system) / 1e4 / seconds).toFixed(2)} % of a processor`);
  for (const client of clients) client.destroy();
})().finally(async () => {
  for (const end of ends) await end();
  process.exit();
});
