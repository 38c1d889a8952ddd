'use strict';

// Files through SFtp and through OpenSSH's own client, with the same server, cipher and MAC: 1 GB on this machine, and 50 MB
// over a line whose answers take 50 ms. Seconds, ours first; a ratio below 1 means that we are faster.

const { execFile } = require('node:child_process');
const fs = require('node:fs');
const { promisify } = require('node:util');
const { SFtp, SshKey } = require('..');
const { serve, startSshd } = require('../test/js/servers.js');

const relay = (t, port) => serve(t, (port) => net.createServer({ noDelay: true }, (near) => {
  const far = net.connect({ port, host: '127.0.0.1', noDelay: true });
  for (const [from, to] of [[near, far], [far, near]]) {
    from.on('data', (data) => setTimeout(() => to.write(data), 25));
    from.on('close', () => setTimeout(() => to.destroy(), 25)).on('error', () => {});
  }
}), port);

const best = async (work) => {
  let seconds = Infinity;
  for (let i = 0; i < 2; ++i) {
    const start = performance.now();
    await work();
    seconds = Math.min(seconds, (performance.now() - start) / 1000);
  }
  return seconds;
};

(async () => {
  const undo = [], t = { after: (work) => undo.unshift(work) };
  try {
    const server = await startSshd(t, ['Ciphers aes128-ctr', 'MACs hmac-sha2-256']);
    const key = new SshKey();
    key.FromOpenSshPrivateKey(fs.readFileSync(server.key, 'utf8'));
    const megabytes = Number(process.env.MEGABYTES ?? 1024);
    for (const [line, size, port] of [['here', megabytes * 2 ** 20, server.port], ['50 ms away', 50e6, (await relay(t, server.port)).port]]) {
      const [remote, local] = ['remote', 'local'].map((name) => `${server.folder}/${name}`);
      for (const file of [remote, local]) fs.writeFileSync(file, Buffer.alloc(size, 7));
      const sftp = new SFtp();
      t.after(() => sftp.Disconnect());
      const check = (success) => { if (!success) throw new Error(sftp.LastErrorText); };
      const client = async (command) => {
        fs.writeFileSync(`${server.folder}/batch`, command);
        await promisify(execFile)('sftp', ['-q', '-b', `${server.folder}/batch`, '-i', server.key, '-P', port, '-o', 'StrictHostKeyChecking=no',
          '-o', 'UserKnownHostsFile=/dev/null', `${server.user}@127.0.0.1`]);
      };
      const session = () => check(sftp.Connect('127.0.0.1', port) && sftp.AuthenticatePk(server.user, key) && sftp.InitializeSftp());
      const figures = [
        await best(() => (session(), check(sftp.DownloadFileByName(remote, local)))), await best(() => client(`get ${remote} ${local}`)),
        await best(() => (session(), check(sftp.UploadFileByName(remote, local)))), await best(() => client(`put ${local} ${remote}`)),
      ];
      const [down, clientDown, up, clientUp] = figures;
      const show = (ours, theirs) => `${ours.toFixed(2)} (${theirs.toFixed(2)}, ${(ours / theirs).toFixed(2)})`;
      console.log(`${Math.round(size / 1e6)} MB ${line}: down ${show(down, clientDown)}, up ${show(up, clientUp)}`);
    }
  } finally {
    for (const work of undo) await work();
  }
})();
