'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const { randomBytes } = require('node:crypto');
const fs = require('node:fs');
const path = require('node:path');
const { BinData, Scp, Ssh, SshKey } = require('../..');
const { startSshd } = require('./servers.js');

// OpenSSH's scp program on the other side: remote files are in `home`, local ones in `here`.
async function start(t, lines) {
  const server = await startSshd(t, lines), ssh = new Ssh(), key = new SshKey(), scp = new Scp();
  t.after(() => ssh.Disconnect());
  key.FromOpenSshPrivateKey(fs.readFileSync(server.key, 'utf8'));
  assert.ok(ssh.Connect('127.0.0.1', server.port) && ssh.AuthenticatePk(server.user, key), ssh.LastErrorText);
  assert.ok(scp.UseSsh(ssh));
  const [home, here] = ['home', 'here'].map((name) => path.join(server.folder, name));
  for (const folder of [home, here]) fs.mkdirSync(folder);
  return { scp, ssh, home, here, check: (result) => assert.ok(result, scp.LastErrorText) };
}

test('Scp moves files, texts and bytes', async (t) => {
  const { scp, ssh, home, here, check } = await start(t);
  const content = randomBytes(5e6), name = 'größer & "more" $HOME {a,b}', percents = [];
  fs.writeFileSync(`${here}/a`, content, { mode: 0o640 });
  fs.utimesSync(`${here}/a`, 1e9, 1e9);
  scp.PercentDone = (percent) => (percents.push(percent), false);
  check(scp.UploadFile(`${here}/a`, `${home}/${name}`));
  check(scp.DownloadFile(`${home}/${name}`, `${here}/b`));
  assert.equal(percents.filter((percent) => percent === 100).length, 2);
  for (const file of [`${home}/${name}`, `${here}/b`]) {
    const { mode, mtimeMs } = fs.statSync(file);
    assert.ok(content.equals(fs.readFileSync(file)));
    assert.deepEqual([mode & 0o777, mtimeMs], [0o640, 1e12]);
  }
  scp.UnixPermOverride = ' 600 ';
  check(scp.UploadString(`${home}/text`, 'Zoë', 'utf-16'));
  assert.equal(fs.statSync(`${home}/text`).mode & 0o777, 0o600);
  assert.equal(scp.DownloadString(`${home}/text`, 'utf-16'), 'Zoë');
  check(scp.UploadBinaryEncoded(`${home}/-rf`, 'AAEC', 'base64') && scp.UploadBinary(`${home}/empty`, Buffer.alloc(0)));
  assert.equal(scp.DownloadBinaryEncoded(`${home}/-rf`, 'hex'), '000102');
  const bytes = new BinData();
  check(bytes.AppendByte(255) && scp.DownloadBd(`${home}/-rf`, bytes) && scp.UploadBd(`${home}/bd`, bytes));
  assert.deepEqual([...scp.DownloadBinary(`${home}/bd`)], [255, 0, 1, 2]);
  assert.deepEqual([scp.DownloadBinary(`${home}/empty`).length, scp.LastMethodSuccess], [0, true]);

  // What fails changes nothing.
  const before = fs.readFileSync(`${home}/text`);
  assert.equal(scp.UploadString(`${home}/text`, '漢字', 'iso-8859-1'), false);
  assert.equal(scp.UploadFile(`${here}/none`, `${home}/text`), false);
  assert.ok(before.equals(fs.readFileSync(`${home}/text`)));
  for (const remote of [`${home}/none`, home]) assert.equal(scp.DownloadFile(remote, `${here}/b`), false);
  assert.match(scp.LastErrorText, /not a regular file/);
  assert.ok(content.equals(fs.readFileSync(`${here}/b`)));
  assert.equal(scp.UploadBinary('/dev/full', content), false);
  assert.equal(scp.UploadBinary(`${home}/no\\directory`, content), false);
  assert.equal(fs.existsSync(`${home}/no\\`), false);
  assert.equal(ssh.NumOpenChannels, 0);
  scp.UnixPermOverride = '8';
  assert.equal(scp.UnixPermOverride, '');
  assert.equal(new Scp().DownloadFile('a', `${here}/b`), false);
});

test('Scp tells the remote program its environment', async (t) => {
  const { scp, home, check } = await start(t, ['AcceptEnv TEA']);
  scp.SendEnv = '{"TEA": "green", "": "x"}';
  check(scp.UploadString(`${home}/a`, 'a', 'utf-8'));
  scp.SendEnv = '{"COFFEE": "black"}';
  assert.equal(scp.UploadString(`${home}/a`, 'b', 'utf-8'), false);
  assert.equal(fs.readFileSync(`${home}/a`, 'utf8'), 'a');
});

test('Scp does not wait for ever for the rest of a file, or of a line', async (t) => {
  const begin = Date.now();
  for (const [says, heard] of [['C0644 10 a\\n123', /Failed to stream file data/], ['Code: ', /Err_responseLine: Code: /]]) {
    const { scp, ssh } = await start(t, [`ForceCommand printf '${says}'; exec sleep 100`]);
    ssh.IdleTimeoutMs = 2000;  // the shell needs some of it
    assert.equal(scp.DownloadString('a', 'utf-8'), null);
    assert.match(scp.LastErrorText, heard);
    if (says !== 'Code: ') continue;
    assert.equal(scp.UploadString('a', 'text', 'utf-8'), false);
    assert.match(scp.LastErrorText, /serverMessage: Code: /);
  }
  assert.ok(Date.now() - begin < 50000);
});

test('Scp makes one tree follow another', async (t) => {
  const { scp, home, here, check } = await start(t);
  const [up, down] = ['up', 'down'].map((name) => `${here}/${name}`), same = (a, b) => execFileSync('diff', ['-r', '--no-dereference', a, b], { env: { ...process.env, LD_PRELOAD: '' } });
  fs.mkdirSync(`${up}/sub & more/größer/empty`, { recursive: true });
  for (const name of ['a.txt', 'b', 'back\\slash', 'sub & more/c', 'sub & more/größer/d'])
    fs.writeFileSync(`${up}/${name}`, randomBytes(1000)), fs.utimesSync(`${up}/${name}`, 1e9, 1e9);
  const synced = () => scp.SyncedFiles.split('\r\n').filter(Boolean).sort();
  const send = (mode) => (check(scp.SyncTreeUpload(up, home, mode, true)), synced());
  const fetch = (mode, recurse = true) => (check(scp.SyncTreeDownload(home, down, mode, recurse)), synced());

  assert.equal(send(2).length, 5);
  same(up, home);
  assert.deepEqual([send(1), send(2), send(5)], [[], [], []]);
  fs.writeFileSync(`${up}/b`, 'new');
  assert.deepEqual([send(3), send(0).length], [['b'], 5]);
  scp.SyncMustMatchDir = 'sub*';
  assert.deepEqual(send(1), [], 'the root is listed whatever its name');
  scp.SyncMustMatchDir = '';

  // Links and FIFOs stay where they are, and a read-only directory is filled all the same.
  fs.symlinkSync('/etc', `${up}/link`);
  execFileSync('mkfifo', [`${up}/fifo`], { env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(send(0).length, 5);
  assert.equal(fs.existsSync(`${home}/link`) || fs.existsSync(`${home}/fifo`), false);
  // A name that would be a path here is left out.
  fs.mkdirSync(`${home}/also\\this`);
  assert.deepEqual(fetch(1, false), ['a.txt', 'b']);
  assert.match(scp.LastErrorText, /Left out[^]*remoteFilename: back\\slash/);
  fs.rmdirSync(`${home}/also\\this`);
  fs.rmSync(`${home}/back\\slash`);
  fs.chmodSync(`${home}/sub & more`, 0o555);
  assert.deepEqual(fetch(1), ['sub & more/c', 'sub & more/größer/d']);
  same(home, down);
  assert.equal(fs.statSync(`${down}/sub & more`).mode & 0o777, 0o555);
  assert.deepEqual([fetch(1), fetch(2), fetch(5), fetch(6)], [[], [], [], []]);
  fs.writeFileSync(`${home}/b`, 'old');
  fs.utimesSync(`${home}/b`, 1e8, 1e8);
  assert.deepEqual([fetch(3), fetch(5)], [[], []]);
  scp.SyncMustMatch = '*.TXT';
  scp.SyncMustMatchDir = 'sub*';
  assert.deepEqual(fetch(0), ['a.txt']);
  check(scp.SyncTreeDownload(`${home}/a.txt`, `${here}/a/new one`, 0, true));
  same(`${home}/a.txt`, `${here}/a/new one/a.txt`);

  // What breaks off has to be sent again.
  scp.SyncMustMatch = scp.SyncMustMatchDir = '';
  fs.writeFileSync(`${up}/big`, Buffer.alloc(50e6));
  fs.utimesSync(`${up}/big`, 1e9, 1e9);
  scp.PercentDone = (percent) => percent > 20;
  assert.equal(scp.SyncTreeUpload(up, home, 1, true), false);
  scp.PercentDone = () => false;
  assert.match(scp.LastErrorText, /The remote file may be cut now\. Modes 4 and 5 upload it again\./);
  assert.deepEqual([send(4), fs.statSync(`${home}/big`).size], [['big'], 50e6]);

  // A missing root is not taken for a file.
  for (const mode of [0, 1]) assert.equal(scp.SyncTreeUpload(up, `${home}/none`, mode, true), false);
  assert.equal(fs.existsSync(`${home}/none`), false);
  assert.equal(scp.SyncTreeDownload(`${home}/none`, down, 0, true), false);
  fs.chmodSync(`${home}/sub & more`, 0o755);
  fs.chmodSync(`${down}/sub & more`, 0o755);
});
