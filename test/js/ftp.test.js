'use strict';
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const net = require('node:net');
const os = require('node:os');
const path = require('node:path');
const { test } = require('node:test');
const { BinData, Ftp2, QvDateTime, SecureString, Stream, StringBuilder, TaskChain, TrustedRoots } = require('../..');
const { certificate, serve, startCutter, startProftpd, startServer } = require('./servers');

const run = (task) => new Promise((done) => task.Run(() => done(task)));
const ok = (ftp, result) => (assert.ok(result, ftp.LastErrorText), result);
const folderOf = (t) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'ftp-test-'));
  t.after(() => fs.rmSync(folder, { recursive: true, force: true }));
  return folder;
};
const connected = (server, settings) => {
  const ftp = Object.assign(new Ftp2(), { Hostname: '127.0.0.1', Port: server.port, Username: server.user, Password: server.password, ...settings });
  ok(ftp, ftp.Connect());
  return ftp;
};
// What is in a tree: names, kinds, contents and times to the second
const treeOf = (root) => fs.readdirSync(root, { recursive: true }).sort().map((name) => {
  const status = fs.lstatSync(path.join(root, name));
  return [name, status.isFile() ? fs.readFileSync(path.join(root, name), 'latin1') : status.isDirectory() ? 'folder' : 'other',
    status.isFile() ? Math.floor(status.mtimeMs / 1000) : 0];
});
const makeTree = (root, files) => {
  for (const [name, content] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    fs.writeFileSync(path.join(root, name), content);
  }
  return root;
};

test('settings begin as they are documented, and take what people write', () => {
  const ftp = new Ftp2();
  const defaults = { Port: 21, ProxyPort: 21, ProxyMethod: 0, Username: 'anonymous', Password: 'quib', Account: '', Passive: true,
    PassiveUseHostAddr: true, AutoFix: true, AutoFeat: true, AutoSyst: true, AutoOptsUtf8: true, AllowMlsd: true,
    SyncCreateAllLocalDirs: true, ReadTimeout: 60, IdleTimeoutMs: 60000, CommandCharset: 'ansi', DirListingCharset: 'ansi',
    DataProtection: 'control', ListPattern: '*', IsConnected: false, LoginVerified: false, CrlfMode: 0, AllocateSize: 0 };
  for (const [name, value] of Object.entries(defaults)) assert.strictEqual(ftp[name], value, name);
  const cases = [['ReadTimeout', 7, 7], ['DataProtection', ' PRIVATE ', 'private'], ['DataProtection', 'none', 'private'],
    ['CommandCharset', 'UTF8', 'utf-8'], ['CrlfMode', 3, 3], ['CrlfMode', 5, 0], ['Port', 2121, 2121], ['Port', 0, 2121],
    ['ProxyHostname', 'HTTP://Proxy.Example:8021/', 'proxy.example:8021'], ['Hostname', ' FTP://Example.ORG/ ', 'example.org'],
    ['SyncedFiles', '  a\r\n', 'a'], ['ForcePortIpAddress', 'bind-10.0.0.1', '10.0.0.1'], ['ProxyMethod', -1, 0]];
  for (const [name, value, expected] of cases) assert.strictEqual((ftp[name] = value, ftp[name]), expected, name);
  ftp.ProgressMonSize64 = 3000000000;
  assert.strictEqual(ftp.ProgressMonSize, -1);
  assert.ok(ftp.SetOption('microsoft-tls-1.2-workaround') && !ftp.SetOption('other'));
  assert.strictEqual(ftp.GetDirCount(), -1);
  assert.match(ftp.LastErrorText, /Not connected to an FTP server\. {2}The connection was previously lost/);
  assert.ok(ftp.Disconnect());
});

test('each task copies by the patterns of its call', async (t) => {
  const server = await startProftpd(t), folder = folderOf(t), chain = new TaskChain();
  const ftp = Object.assign(new Ftp2(), { Hostname: '127.0.0.1', Port: server.port, Username: server.user, Password: server.password });
  makeTree(server.home, { 'ä.txt': 'a', 'ö.jpg': 'o' });
  const tasks = [ftp.ConnectAsync()];
  for (const kind of ['txt', 'jpg']) {
    ftp.SyncMustMatch = `*.${kind}`;
    tasks.push(ftp.SyncLocalTreeAsync(path.join(folder, kind), 0));
  }
  tasks.forEach((task) => chain.Append(task));
  await run(chain);
  for (const task of tasks) assert.ok(task.TaskSuccess, task.ResultErrorText);
  assert.deepEqual(treeOf(folder).map(([name]) => name), ['jpg', 'jpg/ö.jpg', 'txt', 'txt/ä.txt']);
});

test('files go up and come back in every form', async (t) => {
  const server = await startProftpd(t), folder = folderOf(t);
  const ftp = connected(server, { KeepSessionLog: true });
  assert.ok(ftp.LoginVerified && ftp.ConnectVerified && ftp.IsConnected);
  assert.ok(!ftp.SessionLog.includes(server.password) && ftp.SessionLog.includes('PASS ****'));
  const text = 'Grüße & "more"\r\n', bytes = Buffer.from(text);
  const data = new BinData(), builder = new StringBuilder(), stream = new Stream();
  data.AppendBinary(bytes);
  builder.Append(text);
  fs.writeFileSync(`${folder}/local`, bytes);
  const uploads = {
    'from a file': () => ftp.PutFile(`${folder}/local`, 'from a file'),
    'from data': () => ftp.PutFileBd(data, 'from data'),
    'from bytes': () => ftp.PutFileFromBinaryData('from bytes', bytes),
    'from text': () => ftp.PutFileFromTextData('from text', text, 'utf-8'),
    'from a builder': () => ftp.PutFileSb(builder, 'utf-8', false, 'from a builder'),
    'in pieces': () => ftp.LargeFileUpload(`${folder}/local`, 'in pieces', 5),
    appended: () => ftp.PutFileFromTextData('appended', 'Grüße', 'utf-8') && ftp.AppendFileFromTextData('appended', text.slice(5), 'utf-8'),
  };
  for (const [name, upload] of Object.entries(uploads)) {
    ok(ftp, upload());
    assert.strictEqual(fs.readFileSync(`${server.home}/${name}`, 'utf8'), text, name);
  }
  assert.strictEqual(ftp.AsyncBytesSent64, bytes.length - 7);
  ok(ftp, ftp.GetFile('from data', `${folder}/back`));
  assert.strictEqual(fs.readFileSync(`${folder}/back`, 'utf8'), text);
  assert.strictEqual(Math.floor(fs.statSync(`${folder}/back`).mtimeMs / 1000), Math.floor(fs.statSync(`${server.home}/from data`).mtimeMs / 1000));
  assert.deepStrictEqual(ftp.GetRemoteFileBinaryData('from data'), bytes);
  assert.strictEqual(ftp.GetRemoteFileTextC('from data', 'utf-8'), text);
  assert.strictEqual(ftp.GetRemoteFileTextData('from data'), text);
  const more = new BinData(), sb = new StringBuilder();
  ok(ftp, ftp.GetFileBd('from data', more) && ftp.GetFileSb('from data', 'utf-8', sb) && ftp.GetFileToStream('from data', stream));
  assert.deepStrictEqual([more.GetString('utf-8'), sb.GetAsString(), stream.ReadString()], [text, text, text]);
  ok(ftp, ftp.PutFileFromBinaryData('wide', Buffer.from('Grüße', 'utf16le')));
  assert.strictEqual(ftp.GetRemoteFileTextC('wide', 'utf-16'), 'Grüße');
  ftp.ProgressInfo = (name, value) => value.startsWith('STOR cut') && fs.truncateSync(`${folder}/local`, 1);
  assert.strictEqual(ftp.PutFile(`${folder}/local`, 'cut'), false);
  ftp.ProgressInfo = null;
  fs.writeFileSync(`${folder}/local`, '');
  ok(ftp, ftp.LargeFileUpload(`${folder}/local`, 'in pieces', 5));
  assert.strictEqual(fs.statSync(`${server.home}/in pieces`).size, 0);
  ok(ftp, ftp.GetFileToStream('in pieces', Object.assign(new Stream(), { SinkFile: `${folder}/back` })));
  assert.strictEqual(fs.statSync(`${folder}/back`).size, 0);
  assert.strictEqual(ftp.GetRemoteFileTextData('missing'), null);
  assert.strictEqual(ftp.PutFile('', 'x'), false);
  assert.match(ftp.LastErrorText, /Local filename argument is an empty string!/);
  const task = ftp.GetFileAsync('from data', `${folder}/by task`);
  await run(task);
  assert.ok(task.TaskSuccess && fs.readFileSync(`${folder}/by task`, 'utf8') === text, task.ResultErrorText);
});

test('single commands and what a listing says', async (t) => {
  const server = await startProftpd(t);
  const ftp = connected(server);
  ok(ftp, ftp.CreateRemoteDir('in') && ftp.PutFileFromTextData('A.txt', '12345', 'utf-8'));
  const home = ftp.GetCurrentRemoteDir();
  ok(ftp, ftp.ChangeRemoteDir('in') && ftp.ChangeRemoteDir('..'));
  assert.strictEqual(ftp.GetCurrentRemoteDir(), home);
  const time = new QvDateTime();
  time.SetFromUnixTime(false, 1700000000);
  ok(ftp, ftp.SetRemoteFileDt(time, 'A.txt') && ftp.Noop() && ftp.Quote('NOOP') && ftp.SetTypeBinary());
  const names = Array.from({ length: ftp.GetDirCount() }, (_, i) => ftp.GetFilename(i));
  const file = names.indexOf('A.txt'), directory = names.indexOf('in');
  assert.ok(file >= 0 && directory >= 0, names.join());
  assert.ok(!ftp.GetIsDirectory(file) && ftp.LastMethodSuccess && ftp.GetIsDirectory(directory));
  assert.deepStrictEqual([ftp.GetSize(file), ftp.GetSize64(file), ftp.GetSizeStr(file), ftp.GetSizeByName('a.TXT')], [5, 5, '5', 5]);
  assert.strictEqual(ftp.GetLastModDt(file).GetAsUnixTime(false), 1700000000);
  assert.strictEqual(ftp.GetLastModDtByName('A.txt').GetAsUnixTime(false), 1700000000);
  assert.strictEqual(Date.parse(ftp.GetLastModifiedTimeStr(file)), 1700000000000);
  assert.deepStrictEqual([ftp.GetFilename(99), ftp.GetSize(99), ftp.GetCreateDtByName('none')], [null, 0, null]);
  assert.match(ftp.GetTextDirListing('*.txt'), /A\.txt/);
  assert.match(ftp.GetXmlDirListing('*'), /<name>A\.txt<\/name>\r\n {4}<size>5<\/size>/);
  assert.match(ftp.NlstXml(''), /<e>A\.txt<\/e>/);
  assert.match(ftp.DirTreeXml(), /<dir name="in"\s*\/>|<dir name="in"><\/dir>/);
  assert.strictEqual(ftp.SendCommand('NextDownloadStartLoc 3'), 'OK');
  assert.deepStrictEqual([ftp.GetRemoteFileTextData('A.txt'), ftp.GetRemoteFileTextData('A.txt')], ['45', '12345']);
  assert.strictEqual(ftp.SendCommand('NONSENSE'), null);
  ok(ftp, ftp.RenameRemoteFile('A.txt', 'b') && ftp.DeleteRemoteFile('b') && ftp.RemoveRemoteDir('in'));
  assert.deepStrictEqual(fs.readdirSync(server.home), []);
  ok(ftp, ftp.Disconnect());
  assert.strictEqual(ftp.IsConnected, false);
  ftp.SetSecurePassword(Object.assign(new SecureString()));
  assert.strictEqual(ftp.Connect(), false);
  assert.strictEqual(ftp.ConnectFailReason, 301);
});

test('trees follow each other', async (t) => {
  const server = await startProftpd(t), folder = folderOf(t);
  const files = { 'a b.txt': 'one', 'Grüße & mehr/日本.txt': 'two', 'deep/er/x,y.bin': '\0\r\n', 'deep/empty': '', 'back\\slash': 'three',
    'e\u0301': 'from macOS', 'deep/e\u0301': 'from macOS, too', 'deep/\u00e9': 'another', 'a\u0301/in': 'in', 'o\u0301/in': 'in' };
  const source = makeTree(`${folder}/source`, files);
  fs.symlinkSync('/etc', `${source}/link`);
  execFileSync('mkfifo', [`${source}/fifo`]);
  const ftp = connected(server);
  ok(ftp, ftp.PutTree(source));
  fs.unlinkSync(`${source}/link`), fs.unlinkSync(`${source}/fifo`);
  assert.deepStrictEqual(treeOf(server.home).map((each) => each.slice(0, 2)), treeOf(source).map((each) => each.slice(0, 2)));
  assert.strictEqual(ftp.SyncedFiles.split('\r\n').length, 10);
  ok(ftp, ftp.SyncDeleteRemote(source));
  assert.strictEqual(ftp.SyncedFiles, '');
  fs.symlinkSync('/etc', `${server.home}/link`);
  for (const root of [source, server.home]) fs.utimesSync(`${root}/deep/empty`, 0, new Date(-1000));  // before 1970

  ok(ftp, ftp.DownloadTree(`${folder}/copy`));
  fs.unlinkSync(`${server.home}/link`);
  for (const name of ['back\\slash', 'e\u0301', 'a\u0301/in', 'o\u0301/in']) delete files[name];
  assert.strictEqual(fs.readFileSync(`${folder}/copy/\u00e9`, 'utf8'), 'from macOS');
  assert.strictEqual(fs.readFileSync(`${folder}/copy/back/slash`, 'utf8'), 'three');  // a way into a directory here
  assert.strictEqual(fs.readFileSync(`${folder}/copy/a b.txt`, 'utf8'), 'one');
  assert.strictEqual(fs.readFileSync(`${folder}/copy/deep/er/x,y.bin`, 'latin1'), '\0\r\n');
  const times = (root) => Object.keys(files).map((name) => Math.floor(fs.statSync(path.join(root, name)).mtimeMs / 1000));
  assert.deepStrictEqual(times(`${folder}/copy`), times(server.home));
  for (const mode of [1, 2, 3, 5, 6]) {
    ok(ftp, ftp.SyncLocalTree(`${folder}/copy`, mode));
    assert.strictEqual(ftp.SyncedFiles, '', `download mode ${mode}`);
  }
  for (const mode of [1, 2, 3, 4, 5]) {
    ok(ftp, ftp.SyncRemoteTree(`${folder}/source`, mode));
    assert.strictEqual(ftp.SyncedFiles, '', `upload mode ${mode}`);
  }
  fs.writeFileSync(`${source}/a b.txt`, 'changed');
  fs.utimesSync(`${source}/a b.txt`, 2e9, 2e9);
  ok(ftp, ftp.SyncRemoteTree2(source, 2, true, true));
  assert.strictEqual(ftp.SyncPreview, `${source}/a b.txt\r\n`);
  ok(ftp, ftp.SyncRemoteTree(source, 2));
  assert.strictEqual(ftp.SyncedFiles, 'a b.txt');
  // What changes here while it is sent goes again.
  fs.utimesSync(`${source}/a b.txt`, 1e9, 1e9);
  ftp.ProgressInfo = (name, value) => value.startsWith('STOR a b') && fs.utimesSync(`${source}/a b.txt`, 1e9, 1.1e9);
  for (const [mode, synced, isOlder] of [[0, 10, true], [5, 1, false], [5, 0, false]]) {
    ok(ftp, ftp.SyncRemoteTree(source, mode));
    assert.strictEqual(ftp.SyncedFiles.split('\r\n').filter(Boolean).length, synced);
    assert.strictEqual(Math.abs(fs.statSync(`${server.home}/a b.txt`).mtimeMs / 1000 - 1.1e9) < 100, isOlder);
  }
  // One that is cut each time ends no walk.
  const cut = `${source}/a b.txt`;
  ftp.ProgressInfo = (name, value) => value.startsWith('STOR a b') && fs.truncateSync(cut, fs.statSync(cut).size - 1);
  assert.strictEqual(ftp.SyncRemoteTree(source, 0), false);
  assert.strictEqual(ftp.SyncedFiles.split('\r\n').length, 9);
  ftp.ProgressInfo = null;
  ok(ftp, ftp.SyncRemoteTree(source, 2));
  assert.strictEqual(ftp.SyncedFiles, 'a b.txt');
  // Where a listing ends at the minute, the seconds tell what has changed since. Of old files it tells the day alone.
  const other = await startProftpd(t, () => ['TimesGMT off']), byList = connected(other, { AllowMlsd: false });
  const hourAgo = Math.floor(Date.now() / 60000 - 60) * 60, midnight = (daysAgo) => new Date().setHours(-24 * daysAgo, 0, 0, 0) / 1000;
  const one = makeTree(`${folder}/one`, { a: 'new' });
  for (const [start, there, here, synced] of [[hourAgo, 20, 10, ''], [hourAgo, 20, 40, 'a'], [midnight(1), 20, 50000, 'a'], [midnight(300), 51310, 36940, '']]) {
    fs.utimesSync(makeTree(other.home, { a: 'old' }) + '/a', 0, start + there);
    fs.utimesSync(`${one}/a`, 0, start + here);
    ok(byList, byList.SyncRemoteTree(one, 5));
    assert.strictEqual(byList.SyncedFiles, synced);
  }
  // What one folder calls a file says nothing of another one.
  ok(ftp, ftp.GetDirCount() > 0 && ftp.ChangeRemoteDir('deep/er') && ftp.PutFileFromTextData('\u00e9', 'x', 'utf-8') && ftp.ChangeRemoteDir('../..'));
  assert.strictEqual(fs.readFileSync(`${server.home}/deep/er/\u00e9`, 'utf8'), 'x');
  fs.rmSync(`${server.home}/deep/er/\u00e9`);
  // A name with parted accents and one with joined ones are two files where both stand side by side.
  fs.writeFileSync(`${source}/\u00e9`, 'beside');
  for (const put of [() => ftp.SyncRemoteTree(source, 1), () => ftp.MPutFiles(`${source}/*`) > 0]) {
    fs.rmSync(`${server.home}/\u00e9`, { force: true });
    ok(ftp, ftp.GetDirCount() > 0 && put());
    assert.deepStrictEqual(['e\u0301', '\u00e9'].map((name) => fs.readFileSync(`${server.home}/${name}`, 'utf8')), ['from macOS', 'beside']);
  }

  // A walk that is stopped leaves the session where it began.
  const home = ftp.GetCurrentRemoteDir();
  let isInside = false;
  ftp.HeartbeatMs = 1;
  ftp.ProgressInfo = (name, value) => {
    isInside ||= value.startsWith('CWD deep');
    for (const start = Date.now(); isInside && Date.now() - start < 3;);
  };
  ftp.AbortCheck = () => isInside;
  assert.strictEqual(ftp.DownloadTree(`${folder}/stopped`), false);
  ftp.ProgressInfo = ftp.AbortCheck = () => false;
  assert.strictEqual(ftp.GetCurrentRemoteDir(), home);

  // A mistyped root must not make all remote files look missing.
  assert.strictEqual(ftp.SyncDeleteRemote(`${folder}/copi`), false);
  fs.unlinkSync(`${folder}/copy/deep/empty`);
  ok(ftp, ftp.SyncDeleteRemote(`${folder}/copy`));
  assert.match(ftp.SyncedFiles, /^deep\/empty/m);
  assert.ok(!fs.existsSync(`${server.home}/deep/empty`) && fs.existsSync(`${server.home}/a b.txt`));

  fs.mkdirSync(`${folder}/outside`);
  fs.writeFileSync(`${folder}/outside/kept`, '');
  fs.symlinkSync(`${folder}/outside`, `${server.home}/link`);
  ok(ftp, ftp.DeleteTree());
  assert.deepStrictEqual([fs.readdirSync(server.home), fs.readdirSync(`${folder}/outside`)], [[], ['kept']]);
});

test('a tree goes up whole, or the result is false', async (t) => {
  const folder = folderOf(t);
  const denies = (commands, where = '') => (root) => [`<Directory ${root}/home${where}>`, `<Limit ${commands}>`, 'DenyAll', '</Limit>', '</Directory>'];
  const files = { 'also/in': 'in', 'closed/quota': 'in', cut: 'was empty', other: 'longer here', run: 'new' };
  const source = makeTree(`${folder}/source`, files);
  const names = (root) => treeOf(root).map(([name, content]) => (content === 'folder' ? `${name}/` : name));
  for (const [lines, ...refused] of [[undefined], [denies('STOR', '/closed'), 'closed/quota'], [denies('MKD'), 'closed/', 'closed/quota']]) {
    const server = await startProftpd(t, lines), success = refused.length === 0, length = success ? 4e7 : 1e6;
    makeTree(source, { big: files.big = 'xy'.repeat(length / 2) });
    fs.mkdirSync(`${server.home}/also`);
    assert.strictEqual(connected(server, await startCutter(t, length * 0.95)).PutTree(source), false);
    const { size } = fs.statSync(`${server.home}/big`);
    assert.ok(size > 0 && size < length);
    // What broke off is sent again; what is another file stays.
    makeTree(server.home, { cut: '', other: 'there', run: 'old' });
    fs.chmodSync(`${server.home}/run`, 0o755);
    fs.utimesSync(`${server.home}/run`, 1e9, 1e9);
    const ftp = connected(server, { AutoGetSizeForProgress: true, KeepSessionLog: true });
    assert.strictEqual(ftp.SyncRemoteTree(source, 2), success, ftp.LastErrorText);
    assert.strictEqual(ftp.SessionLog.match(/RETR big/g).length, success ? 1 : 2);  // of a large one, only the end
    if (!success) assert.match(ftp.LastReply, /^550 /);
    assert.deepStrictEqual(names(server.home), names(source).filter((name) => !refused.includes(name)));
    for (const name of ['big', 'cut', 'other', 'run']) assert.strictEqual(fs.readFileSync(`${server.home}/${name}`, 'utf8'), name === 'other' ? 'there' : files[name]);
    assert.strictEqual(fs.statSync(`${server.home}/run`).mode & 0o777, 0o755);
    if (refused.length !== 1) continue;
    const plan = ftp.CreatePlan(source);
    assert.strictEqual(ftp.PutPlan(plan, `${folder}/log`), false);
    assert.doesNotMatch(fs.readFileSync(`${folder}/log`, 'utf8'), /closed\/quota/);
    ok(ftp, ftp.ChangeRemoteDir('../closed'));  // from where the plan has led to
    assert.strictEqual(ftp.MPutFiles(`${source}/*`), -1);
  }

  // No command can have such a name in it.
  const server = await startProftpd(t), ftp = connected(server);
  fs.writeFileSync(`${source}/a\nb`, '');
  fs.mkdirSync(`${source}/c\nd`);
  assert.strictEqual(ftp.PutTree(source), false);
  assert.match(ftp.LastErrorText, /localFilepath: .*a=0Ab/);
  assert.deepStrictEqual(names(server.home), names(source).filter((name) => !name.includes('\n')));
});

test('a plan goes on where it stopped', async (t) => {
  const server = await startProftpd(t), folder = folderOf(t);
  const source = makeTree(`${folder}/source`, { a: '1', 'b,c': '2', 'd/e': '3' });
  const ftp = connected(server), home = ftp.GetCurrentRemoteDir();
  const plan = ftp.CreatePlan(source);
  assert.deepStrictEqual(plan.split('\r\n'), [`c,${home}`, `p,${source}/a,a`, `p,${source}/b\\,c,b\\,c`, `d,${home}/d`, `c,${home}/d`, `p,${source}/d/e,e`, '']);
  fs.renameSync(`${source}/d/e`, `${folder}/e`);
  assert.strictEqual(ftp.PutPlan(plan, `${folder}/log`), false);
  fs.renameSync(`${folder}/e`, `${source}/d/e`);
  fs.unlinkSync(`${server.home}/a`);  // which the log has as done
  ok(ftp, ftp.PutPlan(plan, `${folder}/log`));
  assert.deepStrictEqual(treeOf(server.home).map(([name]) => name), ['b,c', 'd', 'd/e']);
});

test('sets of files are those that were named', async (t) => {
  const server = await startProftpd(t), folder = folderOf(t);
  makeTree(server.home, { 'a.txt': '1', 'b.txt': '2', c: '3', 'abc/c': '4', 'abc/a.txt': '5' });
  const ftp = connected(server);
  assert.strictEqual(ftp.MGetFiles('*.txt', folder), 2, ftp.LastErrorText);
  assert.deepStrictEqual(fs.readdirSync(folder), ['a.txt', 'b.txt']);
  assert.strictEqual(ftp.MGetFiles('*.none', folder), 0);
  // Servers list what is in a directory of that name.
  for (const pattern of ['abc', 'ab*', 'abc/a.txt']) {
    assert.ok([0, 1].includes(ftp.DeleteMatching(pattern)), ftp.LastErrorText);
    assert.ok(['a.txt', 'b.txt', 'c'].every((name) => fs.existsSync(`${server.home}/${name}`)), pattern);
  }
  assert.strictEqual(ftp.DeleteMatching('*.txt'), 2, ftp.LastErrorText);
  fs.writeFileSync(`${folder}/x.html`, '');
  assert.strictEqual(ftp.MPutFiles(`${folder}/*.txt`), 2, ftp.LastErrorText);
  assert.deepStrictEqual(fs.readdirSync(server.home), ['a.txt', 'abc', 'b.txt', 'c']);
  assert.strictEqual(ftp.MPutFiles(folder), 3);
  assert.strictEqual(ftp.MPutFiles(`${folder}/none/*`), -1);
  ftp.Disconnect();
  assert.strictEqual(ftp.MGetFiles('*', folder), -1);
});

test('properties answer while a task works, and stop it', async (t) => {
  const server = await startProftpd(t);
  fs.writeFileSync(`${server.home}/big`, '');
  fs.truncateSync(`${server.home}/big`, 50e6);
  const ftp = connected(server, { BandwidthThrottleDown: 1e6 });
  const task = ftp.GetRemoteFileBinaryDataAsync('big');
  const done = run(task);
  while (!ftp.AsyncBytesReceived64) await new Promise((next) => setTimeout(next, 5));
  assert.ok(ftp.IsConnected && ftp.Port === server.port);
  ftp.AbortCurrent = true;
  await done;
  assert.strictEqual(task.TaskSuccess, false);
  ok(ftp, ftp.Noop());
  assert.ok(ftp.PartialTransfer);

  // A stream is read while it fills, by who may have begun before.
  ftp.BandwidthThrottleDown = 0;
  const stream = new Stream(), filling = ftp.GetFileToStreamAsync('big', stream), filled = run(filling);
  let size = 0;
  while (!stream.EndOfStream) {
    const reading = stream.ReadBytesAsync();
    await run(reading);
    size += reading.GetResultBytes().length;
  }
  await filled;
  assert.deepStrictEqual([filling.TaskSuccess, size], [true, 50e6], filling.ResultErrorText);
});

test('nothing is deleted behind a link', async (t) => {
  // Mere names don't tell links from directories, nor do the facts of some servers.
  const proftpd = await startProftpd(t), home = folderOf(t), folder = folderOf(t);
  const other = await startServer(t, '/usr/bin/python3', (port) => ['-m', 'pyftpdlib', '-i', '127.0.0.1', '-p', port, '-d', home, '-u', 'zoe', '-P', 'x', '-w'], { ready: /starting FTP server/ });
  for (const [server, settings] of [[proftpd, { PreferNlst: true, AllowMlsd: false }], [{ port: other.port, home, user: 'zoe', password: 'x' }, {}]]) {
    makeTree(server.home, { 'kept/file': '1', 'tree/inner/file': '2' });
    fs.symlinkSync('../kept', `${server.home}/tree/link`);
    const left = () => ['kept/file', 'tree/inner/file', 'tree/inner', 'tree/link'].filter((name) => fs.existsSync(`${server.home}/${name}`));
    const ftp = connected(server, settings);
    ok(ftp, ftp.ChangeRemoteDir('tree') && ftp.SyncDeleteRemote(folder));
    assert.deepStrictEqual(left(), ['kept/file', 'tree/inner', 'tree/link']);
    ok(ftp, ftp.DeleteTree());
    assert.deepStrictEqual(left(), ['kept/file']);
  }
});

test('an old listing does not tell whether a file is whole', async (t) => {
  const folder = folderOf(t);
  const server = await startServer(t, '/usr/bin/python3', (port) => ['-m', 'pyftpdlib', '-i', '127.0.0.1', '-p', port, '-d', folder, '-u', 'zoe', '-P', 'x', '-w'], { ready: /starting FTP server/ });
  fs.writeFileSync(`${folder}/a`, 'a long text');
  const ftp = connected({ port: server.port, user: 'zoe', password: 'x' }, { AutoGetSizeForProgress: true });
  assert.strictEqual(ftp.GetDirCount(), 1);
  ok(ftp, ftp.PutFileFromTextData('a', 'text', 'utf-8'));
  assert.strictEqual(ftp.GetRemoteFileTextData('a'), 'text', ftp.LastErrorText);
  // The listing stays, for those who go through it by number.
  fs.writeFileSync(`${folder}/b.tmp`, 'new');
  assert.deepStrictEqual([ftp.GetSizeByName('a'), ftp.GetSize(0), ftp.GetDirCount()], [4, 11, 1]);
  // This server takes a pattern for a name.
  assert.strictEqual(ftp.DeleteMatching('*.tmp'), 1, ftp.LastErrorText);
  assert.deepStrictEqual(fs.readdirSync(folder), ['a']);
});

test('what nobody may read ends no walk, and a folder is no empty one', async (t) => {
  const folder = folderOf(t), home = makeTree(`${folder}/home`, { 'closed/in': '', 'open/closed': '', 'open/x': '1', 'open/x ': '2' });
  fs.chmodSync(folder, 0o755);
  fs.chmodSync(`${home}/closed`, 0o333);
  fs.chmodSync(`${home}/open/closed`, 0);
  const isRoot = process.getuid() === 0;  // to whom nothing is closed
  const server = await startServer(t, isRoot ? 'setpriv' : '/usr/bin/python3', (port) => [...(isRoot ? ['--reuid=65534', '--clear-groups', '/usr/bin/python3'] : []),
    '-m', 'pyftpdlib', '-i', '127.0.0.1', '-p', port, '-d', home, '-u', 'zoe', '-P', 'x', '-w'], { ready: /starting FTP server/ });
  const ftp = connected({ port: server.port, user: 'zoe', password: 'x' });
  assert.strictEqual(ftp.DownloadTree(`${folder}/copy`), false);
  assert.match(ftp.LastReply, /^550 /);
  assert.deepStrictEqual(treeOf(`${folder}/copy`).map(([name]) => name), ['closed', 'open', 'open/x', 'open/x ']);
  fs.mkdirSync(`${folder}/some`);
  ok(ftp, ftp.ChangeRemoteDir('open'));
  assert.strictEqual(ftp.MGetFiles('*', `${folder}/some`), -1);
  assert.deepStrictEqual(fs.readdirSync(`${folder}/some`), ['x', 'x ']);
  ok(ftp, ftp.ChangeRemoteDir('..'));
  // Files may go into it all the same.
  ok(ftp, ftp.SyncRemoteTree(makeTree(`${folder}/source`, { 'closed/new': 'new' }), 1));
  assert.strictEqual(fs.readFileSync(`${home}/closed/new`, 'utf8'), 'new');

  const source = makeTree(`${folder}/ours`, { 'a/more': '1', 'closed/in': '2', 'z/more': '3' });
  fs.chmodSync(home, 0o777);
  fs.chmodSync(`${source}/closed`, 0);
  if (isRoot) process.seteuid(65534);
  try {
    assert.strictEqual(ftp.SyncRemoteTree(source, 5), false);
  } finally {
    if (isRoot) process.seteuid(0);
    fs.chmodSync(`${source}/closed`, 0o755);
  }
  assert.deepStrictEqual(ftp.SyncedFiles.split('\r\n').sort(), ['a/more', 'z/more']);
  for (const name of ['closed', 'open/closed']) fs.chmodSync(`${home}/${name}`, 0o755);  // else only root can remove them
});

test('a server with an IPv6 address', async (t) => {
  const server = await startServer(t, '/usr/bin/python3', (port) => ['-m', 'pyftpdlib', '-i', '::1', '-p', port, '-d', folderOf(t), '-u', 'zoe', '-P', 'x', '-w'], { ready: /starting FTP server/ });
  for (const Passive of [true, false]) {
    const ftp = connected({ port: server.port, user: 'zoe', password: 'x' }, { Hostname: '::1', Passive });
    ok(ftp, ftp.PutFileFromTextData('a', 'text', 'utf-8'));
    assert.strictEqual(ftp.GetRemoteFileTextData('a'), 'text', ftp.LastErrorText);
  }
});

test('settings and proxies are found by trying', async (t) => {
  // The trials go to the usual ports, so this server has an address for itself.
  const address = `127.${1 + process.pid % 200}.${(process.pid >> 8) % 250}.21`;
  const probe = net.createServer();
  const mayListen = await new Promise((done) => probe.on('error', () => done(false)).listen(21, address, () => probe.close(() => done(true))));
  if (!mayListen) return t.skip('needs port 21');
  await startServer(t, '/usr/bin/python3', () => ['-m', 'pyftpdlib', '-i', address, '-p', 21, '-d', folderOf(t), '-u', 'zoe', '-P', 'x'], { ready: /starting FTP server/ });
  const ftp = Object.assign(new Ftp2(), { Hostname: address, Port: 2121, Username: 'zoe', Password: 'x', ReadTimeout: 90 });
  const results = ftp.DetermineSettings().split('\r\n').filter((line) => line.startsWith('<result'));
  assert.strictEqual(results[0], '<result port="21" mode="passive" connectType="nonsecure">Success</result>', ftp.LastErrorText);
  assert.deepStrictEqual(results.map((line) => line.includes('Success')), [true, true, ...Array(10).fill(false)]);
  assert.deepStrictEqual([ftp.Port, ftp.ReadTimeout, ftp.Passive, ftp.AutoFix, ftp.SessionLog, ftp.IsConnected], [2121, 90, true, true, '', false]);

  const proxy = await serve(t, () => net.createServer((socket) => {
    socket.on('error', () => {});
    socket.write('220 Proxy\r\n');
    socket.on('data', (line) => socket.write(/^USER zoe@/.test(line) ? '331 Password\r\n' : /^PASS x/.test(line) ? '230 In\r\n' : '530 No\r\n'));
  }));
  Object.assign(ftp, { ProxyHostname: '127.0.0.1', ProxyPort: proxy.port, ProxyUsername: 'px' });
  assert.strictEqual(ftp.DetermineProxyMethod(), 2, ftp.LastErrorText);
  assert.strictEqual(ftp.ProxyMethod, 2);
});

test('who asks for TLS gets it, or no connection', async (t) => {
  const server = await startProftpd(t, (folder) => {
    for (const name of ['server.key', 'unknown.key']) fs.writeFileSync(`${folder}/${name}`, fs.readFileSync(certificate(name)), { mode: 0o600 });
    return ['LoadModule mod_tls.c', 'TLSEngine on', 'TLSRequired on', `TLSRSACertificateFile "${certificate('server.pem')}"`, `TLSRSACertificateKeyFile "${folder}/server.key"`];
  });
  const ftp = Object.assign(new Ftp2(), { Hostname: 'localhost', Port: server.port, Username: server.user, Password: server.password, AuthTls: true, KeepSessionLog: true });
  assert.strictEqual(ftp.Connect(), false);  // nobody knows its authority
  assert.strictEqual(ftp.ConnectFailReason, 201);
  assert.ok(!ftp.SessionLog.includes('USER'));
  new TrustedRoots().LoadPemFile(certificate('root.pem'));
  ok(ftp, ftp.Connect());
  assert.ok(ftp.SslServerCertVerified && ftp.TlsVersion === 'TLS 1.2');
  assert.strictEqual(ftp.GetSslServerCert().SubjectCN, 'localhost');
  ok(ftp, ftp.PutFileFromTextData('a', 'text', 'utf-8'));
  assert.strictEqual(ftp.GetRemoteFileTextData('a'), 'text');
  ftp.Disconnect();

  // The usual port tells how TLS begins there, not that there is none. A proxy has a port of its own.
  for (const [port, ssl, authTls, ProxyMethod] of [[21, false, true, 0], [990, true, false, 0], [21, true, false, 2]]) {
    Object.assign(ftp, { Hostname: '127.0.0.254', ProxyHostname: '127.0.0.254', Port: port, Ssl: true, AuthTls: false, ProxyMethod });
    assert.strictEqual(ftp.Connect(), false);
    assert.deepStrictEqual([ftp.Ssl, ftp.AuthTls], [ssl, authTls]);
  }
});

test('TLS goes to a proxy, too, and its end is signed', async (t) => {
  // A server that says itself what it is: the proxy that the application is told of, or one that refuses TLS.
  const make = ({ key, cert, refuses }) => net.createServer((socket) => {
    const secure = (raw) => new tls.TLSSocket(raw, { isServer: true, key, cert, maxVersion: 'TLSv1.2' }).on('error', () => {});
    const content = Buffer.alloc(50000, 'x');
    let caller = null;
    const converse = (control, isSecure) => control.on('error', () => {}).on('data', (lines) => {
      for (const line of String(lines).trim().split('\r\n')) {
        const [command, name] = line.split(' '), say = (text) => control.write(`${text}\r\n`);
        tell([isSecure, line]);
        if (command === 'AUTH' && !refuses) {
          say('234 Go');
          control.removeAllListeners('data');
          converse(secure(control), true);
        } else if (command === 'PASV') {
          let called;
          caller = new Promise((done) => (called = done));
          const listener = net.createServer(called).listen(0, '127.0.0.1', () => {
            const { port } = listener.address();
            say(`227 (127,0,0,1,${port >> 8},${port & 255})`);
          });
        } else if (command === 'RETR') {
          say('150 Here it comes');
          caller.then((raw) => {
            const data = secure(raw), rest = name === 'cut' ? content.subarray(0, 32768) : content;
            data.write(rest, () => (name === 'signed' ? data.end() : raw.end()));
            raw.on('close', () => say('226 Done'));
          });
        } else say({ AUTH: '502 No', USER: '331 Password', PASS: '230 In', SIZE: `213 ${content.length}` }[command] || '200 OK');
      }
    });
    socket.write('220 Proxy\r\n');
    converse(socket, false);
  });
  const pair = { key: String(fs.readFileSync(certificate('server.key'))), cert: String(fs.readFileSync(certificate('server.pem'))) };
  new TrustedRoots().LoadPemFile(certificate('root.pem'));
  for (const refuses of [false, true]) {
    const proxy = await serve(t, make, { ...pair, refuses });
    const ftp = Object.assign(new Ftp2(), { Hostname: 'far.example', Username: 'u', Password: 'p', AuthTls: true, ProxyMethod: 2, ProxyHostname: 'localhost', ProxyPort: proxy.port });
    assert.strictEqual(ftp.Connect(), !refuses, ftp.LastErrorText);
    const sizes = ['signed', 'unsigned', 'cut'].map((name) => [ftp.GetRemoteFileBinaryData(name).length, ftp.LastMethodSuccess]);
    if (!refuses) assert.deepStrictEqual(sizes, [[50000, true], [50000, true], [32768, false]], ftp.LastErrorText);
    ftp.Disconnect();
    const said = await proxy.said(1);
    assert.deepStrictEqual(said.filter(([isSecure]) => !isSecure), [[false, 'AUTH TLS']]);
    assert.strictEqual(said.filter(([, line]) => line.startsWith('SIZE')).length, refuses ? 0 : 2);
  }
});
