'use strict';
// A tree of small files to an FTP server and back, beside curl with the same files over one connection.

const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { Ftp2 } = require('..');
const { startProftpd } = require('../test/js/servers');

const count = Number(process.argv[2] ?? 2000), folders = 20;
const best = (work) => Math.min(...Array.from({ length: 3 }, () => {
  const start = performance.now();
  work();
  return performance.now() - start;
}));

(async () => {
  const ends = [], t = { after: (end) => ends.unshift(end) };
  const server = await startProftpd(t), folder = fs.mkdtempSync(path.join(os.tmpdir(), 'ftp-bench-'));
  const names = Array.from({ length: count }, (_, i) => `d${i % folders}/file${i}`);
  for (let i = 0; i < folders; i++) fs.mkdirSync(`${folder}/up/d${i}`, { recursive: true });
  for (const name of names) fs.writeFileSync(`${folder}/up/${name}`, `${name}\n`.repeat(100));

  const url = `ftp://127.0.0.1:${server.port}`;
  const curl = (lines) => {
    fs.writeFileSync(`${folder}/config`, [`user = "${server.user}:${server.password.replaceAll('"', '\\"')}"`, 'ftp-create-dirs', ...lines].join('\n'));
    execFileSync('curl', ['-s', '-K', `${folder}/config`]);
  };
  const session = (work) => () => {
    const ftp = Object.assign(new Ftp2(), { Hostname: '127.0.0.1', Port: server.port, Username: server.user, Password: server.password });
    if (!ftp.Connect() || !work(ftp) || !ftp.Disconnect()) throw new Error(ftp.LastErrorText);
  };
  const show = (what, ours, theirs) =>
    console.log(`${what} of ${count} files: ${ours.toFixed(0)} ms, curl ${theirs.toFixed(0)} ms, ratio ${(ours / theirs).toFixed(2)}`);
  show('upload', best(session((ftp) => ftp.PutTree(`${folder}/up`))),
    best(() => curl(names.flatMap((name) => [`upload-file = "${folder}/up/${name}"`, `url = "${url}/${name}"`]))));
  fs.mkdirSync(`${folder}/theirs`);
  for (let i = 0; i < folders; i++) fs.mkdirSync(`${folder}/theirs/d${i}`);
  show('download', best(session((ftp) => ftp.DownloadTree(`${folder}/ours`))),
    best(() => curl(names.flatMap((name) => [`output = "${folder}/theirs/${name}"`, `url = "${url}/${name}"`]))));
  if (execFileSync('diff', ['-r', `${folder}/ours`, `${folder}/theirs`]).length) throw new Error('The trees differ.');
  fs.rmSync(folder, { recursive: true });
  for (const end of ends) await end();
})();
