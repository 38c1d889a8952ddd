'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { spawn } = require('node:child_process');
const { randomBytes } = require('node:crypto');
const fs = require('node:fs');
const path = require('node:path');
const { setTimeout: sleep } = require('node:timers/promises');
const { BinData, SFtp, SFtpDir, Ssh, SshKey, StringBuilder } = require('../..');
const { startCutter, startProftpd, startSshd } = require('./servers.js');

const run = (task) => new Promise((done) => task.Run(() => done(task)));

function connect(t, server, settings) {
  const sftp = Object.assign(new SFtp(), settings);
  t.after(() => sftp.Disconnect());
  assert.ok(sftp.Connect('sftp://127.0.0.1', server.port), sftp.LastErrorText);
  if (server.key) {
    const key = new SshKey();
    assert.ok(key.FromOpenSshPrivateKey(fs.readFileSync(server.key, 'utf8')), key.LastErrorText);
    assert.ok(sftp.AuthenticatePk(server.user, key), sftp.LastErrorText);
  } else {
    assert.ok(sftp.AuthenticatePw(server.user, server.password), sftp.LastErrorText);
  }
  return sftp;
}

// A session with OpenSSH's server. Remote files are in `home`, local ones in `here`.
async function start(t, lines) {
  const server = await startSshd(t, lines), sftp = connect(t, server);
  assert.ok(sftp.InitializeSftp(), sftp.LastErrorText);
  const [home, here] = ['home', 'here'].map((name) => path.join(server.folder, name));
  for (const folder of [home, here]) fs.mkdirSync(folder);
  return { server, sftp, home, here };
}

// ProFTPD offers the later versions, unless it is known by its name.
const startLater = async (t, versions) => {
  const server = await startProftpd(t, (folder) => ['LoadModule mod_sftp.c', 'SFTPEngine on', `SFTPHostKey "${folder}/host"`,
    'ServerIdent on "TestServer_1"', `SFTPClientMatch ".*" sftpProtocolVersion ${versions}`]);
  const sftp = connect(t, server);
  sftp.ForceV3 = false;
  assert.ok(sftp.InitializeSftp(), sftp.LastErrorText);
  return { server, sftp, home: server.home };
};

test('SFtp moves large files while the server changes its keys', async (t) => {
  const { sftp, home, here } = await start(t, ['RekeyLimit 1M']);
  const content = randomBytes(100e6), percents = [];
  sftp.PercentDone = (percent) => (percents.push(percent), assert.equal(sftp.FileExists(home, true), -1, 'not now'), false);
  fs.writeFileSync(`${here}/a`, content);
  assert.ok(sftp.UploadFileByName(`${home}/ä b`, `${here}/a`), sftp.LastErrorText);
  assert.ok(content.equals(fs.readFileSync(`${home}/ä b`)));
  assert.deepEqual([sftp.XferByteCount, percents.at(-1)], [100e6, 100]);
  assert.ok(sftp.DownloadFileByName(`${home}/ä b`, `${here}/b`), sftp.LastErrorText);
  assert.ok(content.equals(fs.readFileSync(`${here}/b`)));
  assert.deepEqual([sftp.XferByteCount64, percents.at(-1)], [100e6, 100]);
});

test('SFtp tells what a remote file is, and changes it, in each version', async (t) => {
  const servers = [[3, await start(t)], ...await Promise.all([4, 5, 6].map(async (version) => [version, await startLater(t, `3-${version}`)]))];
  for (const [version, { server, sftp, home }] of servers) {
    assert.equal(sftp.ProtocolVersion, version);
    const file = path.join(home, 'naïve.txt'), time = new Date('2024-03-05T13:03:09Z');
    fs.writeFileSync(file, 'x'.repeat(1234));
    fs.symlinkSync(file, path.join(home, 'link'));
    // ProFTPD follows links in any case.
    assert.deepEqual([file, home, `${home}/link`, `${home}/none`].map((name) => sftp.FileExists(name, false)), [1, 2, version === 3 ? 3 : 1, 0]);
    assert.deepEqual([sftp.LastMethodSuccess, sftp.LastStatusCode], [false, 2]);
    assert.deepEqual([sftp.FileExists(`${home}/link`, true), sftp.LastMethodSuccess], [1, true]);
    assert.equal(sftp.GetFileSize32(file, true, false), 1234);

    sftp.UtcMode = true;
    assert.ok(sftp.SetLastModifiedTimeStr(file, false, 'Tue, 05 Mar 2024 14:03:09 +0100'), sftp.LastErrorText);
    assert.deepEqual(fs.statSync(file).mtime, time);
    const date = sftp.GetFileLastModifiedDt(file, true, false);
    assert.deepEqual(date.GetAsDateTime(false), time);
    date.AddSeconds(60);
    assert.ok(sftp.SetLastModifiedDt(file, false, date), sftp.LastErrorText);
    assert.equal(sftp.GetFileLastModifiedStr(file, true, false), 'Tue, 05 Mar 2024 13:04:09 GMT');

    assert.ok(sftp.SetPermissions(file, false, 0o640), sftp.LastErrorText);
    assert.equal(sftp.GetFilePermissions(file, true, false) & 0o777, 0o640);
    assert.equal(fs.statSync(file).mode & 0o777, 0o640);
    // By number in version 3, by name later
    const owner = sftp.GetFileOwner(file, true, false), group = sftp.GetFileGroup(file, true, false);
    if (version === 3) assert.equal(owner, String(fs.statSync(file).uid));
    else assert.equal(owner, 'zoe');
    if (version === 3) {
      assert.ok(sftp.SetOwnerAndGroup(file, false, owner, group), sftp.LastErrorText);
      assert.equal(sftp.SetOwnerAndGroup(file, false, 'root', 'root'), false);
      assert.equal(sftp.SetCreateTimeStr(file, false, 'Tue, 05 Mar 2024 14:03:09 +0100'), false);
      date.AddDays(-40000);  // before 1970, for which this version has no numbers
      assert.ok(sftp.SetLastModifiedDt(file, false, date), sftp.LastErrorText);
      assert.equal(fs.statSync(file).mtimeMs, 0);
    }
    assert.ok(sftp.CopyFileAttr(__filename, file, false), sftp.LastErrorText);
    assert.equal(fs.statSync(file).mtimeMs, Math.floor(fs.statSync(__filename).mtimeMs / 1000) * 1000);

    // The next connection hears nothing of it.
    assert.equal(sftp.FileExists(`${home}/none`, false), 0);
    assert.ok(sftp.Connect('127.0.0.1', server.port), sftp.LastErrorText);
    assert.deepEqual([sftp.ProtocolVersion, sftp.LastStatusCode, sftp.LastStatusMessage], [0, 0, '']);
  }
});

test('SFtp reads and writes open files', async (t) => {
  for (const { sftp, home } of [await start(t), await startLater(t, '3-6')]) {
    const file = `${home}/file`;
    const writing = sftp.OpenFile(file, 'createTruncate', 'writeOnly');  // the wrong way round
    assert.ok(sftp.WriteFileText(writing, 'iso-8859-1', 'Grüße'), sftp.LastErrorText);
    assert.ok(sftp.WriteFileBytes(writing, Buffer.from(', all')) && sftp.WriteFileBytes64s(writing, '0', Buffer.from('g')));
    assert.ok(sftp.CloseHandle(writing), sftp.LastErrorText);
    assert.equal(fs.readFileSync(file, 'latin1'), 'grüße, all');

    const more = sftp.OpenFile(file, 'readWrite', 'openExisting');
    assert.ok(sftp.WriteFileBytes(more, Buffer.from('!')), sftp.LastErrorText);  // behind what is there
    assert.equal(sftp.ReadFileText(more, 5, 'iso-8859-1'), 'grüße');
    const state = () => [sftp.LastReadNumBytes(more), sftp.Eof(more), sftp.LastReadFailed(more)];
    assert.deepEqual(state(), [5, false, false]);
    assert.equal(String(sftp.ReadFileBytes(more, 100)), ', all!');
    assert.deepEqual(state(), [6, true, false]);
    assert.deepEqual([sftp.ReadFileBytes(more, 100).length, sftp.LastMethodSuccess, ...state()], [0, true, 0, true, false]);
    // Texts come in whole characters.
    fs.writeFileSync(`${home}/pieces`, 'Grüße 漢字');
    const pieces = sftp.OpenFile(`${home}/pieces`, 'readOnly', 'openExisting');
    assert.deepEqual([3, 5, 3, 9].map((count) => sftp.ReadFileText(pieces, count, 'utf-8')), ['Gr', 'üße', ' ', '漢字']);
    assert.ok(sftp.CloseHandle(pieces));
    assert.equal(String(sftp.ReadFileBytes32(more, 2 ** 32 + 7, 3)), '');
    assert.equal(String(sftp.ReadFileBytes32(more, 7, 3)), 'all');
    assert.equal(sftp.AccumulateBytes(more, 10), 1);
    assert.equal(String(sftp.AccumulateBuffer), '!');
    assert.ok(sftp.CloseHandle(more));
    assert.deepEqual(state(), [0, true, true]);
    assert.equal(sftp.ReadFileText(more, 5, 'utf-8'), null);
    assert.match(sftp.LastErrorText, /Invalid handle\./);
    assert.equal(sftp.OpenFile(file, 'writeOnly', 'createNew'), null);
    assert.equal(fs.readFileSync(file, 'latin1'), 'grüße, all!');
  }
  assert.equal(new SFtp().Add64('9223372036854775807', '1'), '-9223372036854775808');
});

test('SFtp moves texts and bytes, and goes on where a transfer stopped', async (t) => {
  const { sftp, home, here } = await start(t);
  const text = new StringBuilder(), got = new StringBuilder(), bytes = new BinData();
  text.Append('Zoë says 漢字');
  assert.ok(sftp.UploadSb(text, `${home}/text`, 'utf-16', true), sftp.LastErrorText);
  assert.equal(fs.readFileSync(`${home}/text`, 'utf16le'), '\ufeffZoë says 漢字');
  assert.ok(sftp.DownloadSb(`${home}/text`, 'utf-16', got) && sftp.DownloadBd(`${home}/text`, bytes), sftp.LastErrorText);
  assert.deepEqual([got.GetAsString(), bytes.NumBytes], ['Zoë says 漢字', 24]);
  assert.equal(sftp.UploadSb(text, `${home}/text`, 'iso-8859-1', false), false);
  assert.equal(fs.statSync(`${home}/text`).size, 24);

  const content = randomBytes(300000);
  sftp.PreserveDate = true;
  for (const [from, to, resume] of [[home, here, () => sftp.ResumeDownloadFileByName(`${home}/big`, `${here}/big`)],
    [here, home, () => sftp.ResumeUploadFileByName(`${home}/big`, `${here}/big`)]]) {
    for (const part of [null, 0, 123456, 300000]) {
      fs.writeFileSync(`${from}/big`, content);
      if (part === null) fs.rmSync(`${to}/big`, { force: true });
      else fs.writeFileSync(`${to}/big`, content.subarray(0, part));
      assert.ok(resume(), sftp.LastErrorText);
      assert.ok(content.equals(fs.readFileSync(`${to}/big`)), `${to} ${part}`);
      assert.equal(sftp.XferByteCount, 300000 - part);
    }
  }
  fs.utimesSync(`${here}/big`, 1e9, 1e9);
  assert.ok(sftp.UploadFileByName(`${home}/old`, `${here}/big`) && sftp.DownloadFileByName(`${home}/old`, `${here}/old`), sftp.LastErrorText);
  assert.deepEqual([home, here].map((folder) => fs.statSync(`${folder}/old`).mtimeMs), [1e12, 1e12]);
});

test('SFtp calls nothing a success that is not', async (t) => {
  const { sftp, home, here } = await start(t);
  const failsBy = (pattern, result) => (assert.equal(result, false), assert.match(sftp.LastErrorText, pattern));
  fs.writeFileSync(`${here}/a`, 'some data');
  fs.writeFileSync(`${home}/a`, 'other data');
  failsBy(/StatusCode: 4/, sftp.UploadFileByName('/dev/full', `${here}/a`));
  failsBy(/Failed to write/, sftp.DownloadFileByName(`${home}/a`, '/dev/full'));
  failsBy(/No such file/, sftp.DownloadFileByName(`${home}/none`, `${here}/a`));
  failsBy(/could not be opened/, sftp.UploadFileByName(`${home}/a`, `${here}/none`));
  assert.deepEqual([`${here}/a`, `${home}/a`].map((file) => fs.readFileSync(file, 'utf8')), ['some data', 'other data']);
  failsBy(/shorter than it was/, sftp.UploadFileByName(`${here}/a`, `${here}/a`));  // it cuts itself
  // It says that it is empty, and gives its lines one by one.
  assert.ok(sftp.DownloadFileByName('/proc/cpuinfo', `${here}/cpu`), sftp.LastErrorText);
  assert.equal(fs.readFileSync(`${here}/cpu`, 'utf8').match(/^processor/gm).length, fs.readFileSync('/proc/cpuinfo', 'utf8').match(/^processor/gm).length);

  failsBy(/already called once/, sftp.InitializeSftp());
  const moves = async () => { while (sftp.XferByteCount < 1e6) await new Promise(setImmediate); };
  const endless = run(sftp.DownloadFileByNameAsync('/dev/zero', '/dev/null'));
  await moves();
  const waiting = run(sftp.FileExistsAsync(home, true));
  sftp.AbortCurrent = true;
  assert.equal((await endless).GetResultBool(), false);
  await waiting;
  assert.equal(sftp.FileExists(home, true), 2, 'the session goes on');
  const lost = run(sftp.DownloadFileByNameAsync('/dev/zero', '/dev/null'));
  await moves();
  sftp.Disconnect();
  assert.equal((await lost).GetResultBool(), false);
  assert.deepEqual([sftp.IsConnected, sftp.FileExists(home, true)], [false, -1]);
  assert.match(sftp.LastErrorText, /Must first connect to the SSH server\./);
});

test('SFtp makes, moves, links, lists and removes files', async (t) => {
  for (const { sftp, home } of [await start(t), ...await Promise.all([4, 5, 6].map((version) => startLater(t, `3-${version}`)))]) {
    const names = (folder = home) => fs.readdirSync(folder).sort(), check = (result) => assert.ok(result, sftp.LastErrorText);
    check(sftp.CreateDir(`${home}/dir`));
    assert.equal(sftp.CreateDir(`${home}/dir`), false);
    fs.writeFileSync(`${home}/a`, '12345');
    check(sftp.RenameFileOrDir(`${home}/a`, `${home}/größer`));
    check(sftp.HardLink(`${home}/größer`, `${home}/same`));
    check(sftp.SymLink(`${home}/größer`, `${home}/link`));
    assert.equal(sftp.ReadLink(`${home}/link`), `${home}/größer`);
    assert.equal(sftp.RealPath(`${home}/dir/..`, ''), home);
    assert.deepEqual(names(), ['dir', 'größer', 'link', 'same']);
    const file = sftp.OpenFile(`${home}/same`, 'readWrite', 'openExisting');
    check(sftp.Fsync(file) && sftp.CloseHandle(file));

    fs.writeFileSync(`${home}/B.txt`, '1');
    fs.utimesSync(`${home}/B.txt`, 0, 0);
    const list = () => {
      const handle = sftp.OpenDir(`${home}/`), listing = sftp.ReadDir(handle);
      check(listing && sftp.CloseHandle(handle));
      return listing;
    };
    const listing = list(), sorted = (field, ascending) => {
      listing.Sort(field, ascending);
      return Array.from({ length: listing.NumFilesAndDirs }, (_, i) => listing.GetFilename(i));
    };
    assert.equal(listing.OriginalPath, home);
    assert.deepEqual(sorted('name', true), ['B.txt', 'dir', 'größer', 'link', 'same']);
    assert.deepEqual(sorted('nocase', false), ['same', 'link', 'größer', 'dir', 'B.txt']);
    assert.equal(sorted('lastModified', true)[0], 'B.txt');
    const entry = listing.GetFileObject(0);
    assert.deepEqual([entry.FileType, entry.IsRegular, entry.Size32, entry.SizeStr], ['regular', true, 1, '1']);
    assert.equal(entry.GetLastModifiedDt().GetAsUnixTime(false), 0);
    assert.deepEqual([listing.GetFilename(5), listing.GetFileObject(-1)], [null, null]);
    sftp.ReadDirMustMatch = '*.TXT; s*', sftp.ReadDirMustNotMatch = 'same';
    assert.equal(list().NumFilesAndDirs, 1);

    check(sftp.RemoveFile(`${home}/link`) && sftp.RemoveDir(`${home}/dir`));
    assert.equal(sftp.RemoveFile(`${home}/none`), false);
    assert.deepEqual([sftp.ReadDir('AB'), names()], [null, ['B.txt', 'größer', 'same']]);
  }
  const { sftp, home } = await start(t);
  // A name that the server's charset cannot say is not cut to another's.
  sftp.FilenameCharset = 'iso-8859-1';
  assert.ok(sftp.CreateDir(`${home}/ü`), sftp.LastErrorText);
  assert.deepEqual([sftp.RemoveDir(`${home}/ü漢`), sftp.RemoveDir(`${home}/ü/漢`), sftp.RemoveDir(`${home}/ü`)], [false, false, true]);
  for (let i = 0; i < 1000; ++i) fs.writeFileSync(`${home}/${i}`, '');
  const task = sftp.ReadDirAsync(sftp.OpenDir(home)), listing = new SFtpDir();
  await run(task);
  listing.LoadTaskResult(task);
  assert.equal(listing.NumFilesAndDirs, 1000);
});

test('SFtp makes one tree follow another', async (t) => {
  const { server, sftp, home, here } = await start(t);
  const tree = (folder) => Object.fromEntries(fs.readdirSync(folder, { recursive: true }).sort()
    .map((name) => [name, fs.statSync(`${folder}/${name}`).isFile() ? fs.readFileSync(`${folder}/${name}`, 'latin1') : null]));
  const fill = (folder) => {
    fs.mkdirSync(`${folder}/sub & more/größer/empty`, { recursive: true });
    for (const name of ['a.txt', 'b', 'sub & more/c', 'sub & more/größer/d'])
      fs.writeFileSync(`${folder}/${name}`, randomBytes(1000)), fs.utimesSync(`${folder}/${name}`, 1e9, 1e9);
  };
  const synced = () => sftp.SyncedFiles.split('\r\n').filter(Boolean).sort();
  const down = (mode, to = `${here}/down`, recurse = true) => (assert.ok(sftp.SyncTreeDownload(home, to, mode, recurse), sftp.LastErrorText), synced());
  const up = (mode) => (assert.ok(sftp.SyncTreeUpload(`${here}/up`, home, mode, true), sftp.LastErrorText), synced());

  fs.mkdirSync(`${here}/up`);
  fill(`${here}/up`);
  assert.equal(up(2).length, 7);
  assert.deepEqual(tree(home), tree(`${here}/up`));
  assert.equal(fs.statSync(`${home}/b`).mtimeMs, 1e12);
  assert.deepEqual([up(2), up(4), up(5)], [[], [], []]);
  fs.writeFileSync(`${here}/up/b`, 'new');
  fs.chmodSync(`${home}/b`, 0o604);
  assert.deepEqual([up(1), up(3), up(5), up(0).length], [[], ['b'], [], 4]);
  assert.equal(fs.statSync(`${home}/b`).mode & 0o777, 0o604, 'the new file has the rights of the old one');
  // Links there lead to the new content. One to a directory here is none.
  fs.renameSync(`${home}/b`, `${home}/elsewhere`);
  fs.symlinkSync('elsewhere', `${home}/b`);
  fs.symlinkSync('sub & more', `${here}/up/alias`);
  fs.writeFileSync(`${here}/up/b`, 'the newest');
  assert.deepEqual(up(5), ['b']);
  assert.equal(fs.readFileSync(`${home}/elsewhere`, 'utf8'), 'the newest');
  sftp.SyncMustMatch = 'none';
  assert.match((up(0), sftp.LastErrorText), /Left out, since it is a link to a directory\.\s+localPath: .*\/alias/);
  sftp.SyncMustMatch = '';
  assert.equal(fs.existsSync(`${home}/alias`), false);
  fs.rmSync(`${here}/up/alias`);
  fs.renameSync(`${home}/elsewhere`, `${home}/b`);

  fs.symlinkSync('/etc', `${home}/link`);
  sftp.AbortCurrent = true;  // nothing runs, and what comes later is not meant
  assert.equal(down(1).length, 7);
  assert.deepEqual(tree(`${here}/down`), tree(`${here}/up`));
  assert.deepEqual([down(1), down(2), down(5), down(6)], [[], [], [], []]);
  // What changes there while it comes is newer.
  sftp.ProgressInfo = (name, value) => {
    if (!name.startsWith('syncDownload') || !value.endsWith('/b')) return;
    // Until the next second has begun for the file system, too, whose clock is some milliseconds behind.
    for (const next = Math.ceil(Date.now() / 1000) * 1000 + 20; Date.now() < next;);
    fs.writeFileSync(`${home}/b`, 'meanwhile');
  };
  down(0);
  sftp.ProgressInfo = null;
  assert.deepEqual([down(2), down(2)], [['b'], []]);
  fs.writeFileSync(`${home}/b`, 'longer');
  fs.utimesSync(`${home}/b`, 1e9, 1e9);
  assert.deepEqual([down(3), down(5)], [[], ['b']]);
  sftp.SyncMustMatch = '*.TXT', sftp.SyncMustNotMatchDir = 'sub*';
  assert.deepEqual(down(0, `${here}/some`), ['a.txt']);
  sftp.SyncMustMatch = sftp.SyncMustNotMatchDir = '';
  assert.deepEqual(down(0, `${here}/flat`, false), ['a.txt', 'b', 'sub & more/']);

  // What is missing here is deleted there; a tree that is missing here deletes nothing.
  fs.rmSync(`${here}/down/b`);
  fs.rmSync(`${here}/down/sub & more/größer`, { recursive: true });
  for (const root of [`${here}/mistyped`, '']) assert.equal(sftp.SyncTreeDownload(home, root, 99, true), false);
  assert.deepEqual([down(99), fs.existsSync(`${here}/mistyped`)], [['b', 'sub & more/größer/d'], false]);
  assert.equal(sftp.SyncTreeDownload(home, `${here}/down`, 4, true), false);
  assert.match(sftp.LastErrorText, /Not a valid mode/);

  // A file that fails is named, and the old one stays.
  fs.mkdirSync(`${here}/down/big`);
  fs.writeFileSync(`${home}/big`, 'file');
  assert.equal(sftp.SyncTreeDownload(home, `${here}/down`, 0, true), false);
  assert.match(sftp.LastErrorText, /fromFilePath: .*\/big/);
  assert.doesNotMatch(sftp.LastErrorText, /a\.txt/);

  // What broke off is sent again; what is another file, or lacks its last lines, stays.
  const whole = randomBytes(3e6), lost = connect(t, server, await startCutter(t, 1e6));
  up(5);
  whole.write('.\n', 8);
  fs.writeFileSync(`${here}/up/big`, whole);
  assert.ok(lost.InitializeSftp(), lost.LastErrorText);
  assert.equal(lost.SyncTreeUpload(`${here}/up`, home, 5, true), false);
  let arrived;
  do {  // as long as the server still writes what had come
    arrived = fs.readFileSync(`${home}/big`);
    await sleep(300);
  } while (fs.statSync(`${home}/big`).size !== arrived.length);
  assert.ok(arrived.length && whole.subarray(0, arrived.length).equals(arrived));
  assert.deepEqual([up(2), up(2)], [['big'], []]);
  const changed = Buffer.from(whole.subarray(0, 1e5));
  ++changed[0];
  for (const [content, mode, sent] of [[whole.subarray(0, 9), 1, ['big']], ['', 3, ['big']], ['other', 2, []], [whole.subarray(0, 10), 2, []], [changed, 2, []]]) {
    fs.writeFileSync(`${home}/big`, content);
    assert.deepEqual(up(mode), sent);
    assert.ok(fs.readFileSync(`${home}/big`).equals(sent.length ? whole : Buffer.from(content)));
  }
  fs.writeFileSync(`${home}/big`, whole.subarray(0, 9));
  spawn('sh', ['-c', `sleep 0.5; printf more >> ${home}/big`], { env: { ...process.env, LD_PRELOAD: '' } });  // who still sends it
  assert.deepEqual(up(2), []);
});

test('SFtp finds its way to odd servers', async (t) => {
  // One that hangs up when it is offered version 6
  const program = path.join(fs.mkdtempSync('/tmp/sftp-'), 'server');
  t.after(() => fs.rmSync(path.dirname(program), { recursive: true }));
  fs.writeFileSync(program, `#!/bin/bash
first=$(head -c 9 | base64)
[ "$first" = AAAABQEAAAAG ] && exit
(base64 -d <<< "$first"; cat) | /usr/lib/openssh/sftp-server\n`, { mode: 0o755 });
  const server = await startSshd(t, [`Subsystem sftp ${program}`]), sftp = connect(t, server);
  assert.equal(sftp.FileExists('/', true), -1);
  assert.match(sftp.LastErrorText, /Must first have an open SFTP channel \(by calling InitializeSftp\)\./);
  sftp.ForceV3 = false, sftp.MaxPacketSize = 1000;
  assert.ok(sftp.InitializeSftp(), sftp.LastErrorText);
  sftp.MaxPacketSize = 2000;
  assert.deepEqual([sftp.ForceV3, sftp.ProtocolVersion, sftp.MaxPacketSize, sftp.FileExists('/', true)], [true, 3, 1000, 2]);
  sftp.Disconnect();
  sftp.MaxPacketSize = 2000;
  assert.equal(sftp.MaxPacketSize, 2000);

  // One behind another
  const ssh = new Ssh(), key = new SshKey();
  t.after(() => ssh.Disconnect());
  key.FromOpenSshPrivateKey(fs.readFileSync(server.key, 'utf8'));
  assert.ok(ssh.Connect('127.0.0.1', server.port) && ssh.AuthenticatePk(server.user, key), ssh.LastErrorText);
  assert.ok(sftp.ConnectThroughSsh(ssh, 'localhost', server.port) && sftp.AuthenticatePk(server.user, key), sftp.LastErrorText);
  assert.ok(sftp.InitializeSftp() && sftp.DownloadFileByName(program, `${program}2`), sftp.LastErrorText);
  assert.ok(fs.readFileSync(program).equals(fs.readFileSync(`${program}2`)));
});
