'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync, spawn } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { BinData, FileAccess, QvDateTime, StringBuilder } = require('../..');

// A folder for one test, and a function that names files in it.
const folder = (t) => {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'files-'));
  t.after(() => fs.rmSync(root, { recursive: true }));
  return (name) => path.join(root, name);
};

test('an open file is read, written and cut', (t) => {
  const at = folder(t), file = new FileAccess();
  assert.ok(file.OpenForWrite(at('a')));
  assert.ok(file.AppendUtf8BOM() && file.AppendText('é', 'utf-8') && file.AppendText('é', 'windows-1252'));
  assert.equal(file.AppendText('中', 'windows-1252'), false);
  const data = new BinData();
  data.AppendBinary(Buffer.from('0123456789'));
  assert.ok(file.FileWriteBd(data, 7, 0) && file.FileWriteBd(data, 2, 3) && file.FileWrite(Buffer.from('end')));
  assert.equal(file.FileWriteBd(data, 10, 0), false);
  file.FileClose();
  assert.deepEqual(fs.readFileSync(at('a')), Buffer.from('\xEF\xBB\xBF\xC3\xA9\xE9789234end', 'latin1'));

  assert.ok(file.OpenForReadWrite(at('a')));
  assert.ok(file.FileSeek(-3, 2));
  assert.equal(file.FileRead(2).toString(), 'en');
  assert.equal(file.EndOfFile, false);
  assert.equal(file.FileRead(2 ** 32 + 1).toString(), 'd');
  assert.equal(file.EndOfFile, true);
  assert.deepEqual([file.FileRead(0).length, file.LastMethodSuccess], [0, true]);
  assert.deepEqual([file.FileRead(-1).length, file.LastMethodSuccess], [0, false]);
  assert.ok(file.FileSeek(2 ** 32 + 6, 0));
  assert.equal(file.FileRead(1).length, 0);
  assert.ok(file.FileSeek(6, 0) && file.FileReadBd(3, data) && file.Truncate());
  assert.equal(data.GetBinary().toString(), '0123456789789');
  assert.ok(file.OpenForAppend(at('a')) && file.AppendAnsi('+'));
  file.FileClose();
  assert.equal(fs.readFileSync(at('a'), 'latin1').slice(6), '789+');
  assert.equal(file.FileWrite(Buffer.from('x')), false);
  assert.match(file.LastErrorText, /File not open/);
});

test('opening tells why it failed, and a lock keeps others out', async (t) => {
  const at = folder(t), file = new FileAccess(), other = new FileAccess();
  const read = 0x80000000 | 0, write = 0x40000000;
  fs.writeFileSync(at('a'), 'abc');
  assert.equal(file.FileOpen(at('none'), read, 3, 3, 0x80), false);
  assert.deepEqual([file.FileOpenError, file.FileOpenErrorMsg], [2, 'File not found.']);
  assert.equal(file.FileOpen(at('a'), write, 3, 1, 0x80), false);  // it is there already
  assert.equal(file.FileOpenError, 3);
  assert.ok(file.FileOpen(at('b'), write, 0, 1, 0x04000000));
  file.FileClose();
  assert.equal(fs.existsSync(at('b')), false);  // wished to go with its last user

  file.LockFileOnOpen = true;
  assert.ok(file.OpenForRead(at('a')));
  assert.equal(other.OpenForWrite(at('a')), false);
  assert.deepEqual([other.FileOpenError, other.FileOpenErrorMsg], [1, 'Access denied.']);
  assert.equal(fs.readFileSync(at('a'), 'utf8'), 'abc');
  file.FileClose();

  const holder = spawn('flock', ['-x', at('a'), '-c', 'echo; read line']);
  await new Promise((done) => holder.stdout.once('data', done));
  const start = performance.now();
  assert.equal(other.OpenForRead(at('a')), false);
  assert.ok(performance.now() - start >= 149);  // it waits a moment for somebody else
  holder.stdin.end();
  await new Promise((done) => holder.once('close', done));
  assert.ok(other.OpenForRead(at('a')));
});

test('blocks and fragments', (t) => {
  const at = folder(t), file = new FileAccess(), text = new StringBuilder();
  fs.writeFileSync(at('a'), '0123456789');
  file.OpenForRead(at('a'));
  assert.equal(file.GetNumBlocks(3), 4);
  assert.equal(file.GetNumBlocks(0), -1);
  assert.equal(file.ReadBlock(3, 3).toString(), '9');
  file.ReadBlock(4, 3);
  assert.match(file.LastErrorText, /Position beyond end of file\./);
  assert.equal(file.GenBlockId(5, 6, 'base64'), Buffer.from('000005').toString('base64'));
  assert.equal(file.GenBlockId(1234, 3, 'base64'), null);

  // Markers across the pieces in which the file is read, and a fragment longer than several of them.
  const items = ['<item id="1">é</item>', '<item>2</item>', `<item\n>${'x'.repeat(200000)}</item>`, '<item></item>'];
  for (const gap of [65525, 65530, 65536, 131065]) {
    fs.writeFileSync(at('xml'), `<items>${items.join('-'.repeat(gap))}</items><item>`);
    file.OpenForRead(at('xml'));
    const found = [];
    while (text.Clear(), file.ReadNextFragment(false, '<item>', '</item>', 'utf-8', text) === 1)
      found.push(text.GetAsString());
    assert.deepEqual(found, items);
    assert.equal(file.ReadNextFragment(true, '<item>', '</item>', 'utf-8', text), 1);
    assert.equal(file.ReadNextFragment(true, '', 'x', 'utf-8', text), -1);
  }
  fs.writeFileSync(at('small'), 'a<b>c</b>');
  file.OpenForRead(at('small'));
  for (const [found, end] of [[1, false], [0, true]])
    assert.deepEqual([file.ReadNextFragment(false, '<b>', '</b>', 'utf-8', text), file.EndOfFile], [found, end]);
});

test('files are split, joined and compared', (t) => {
  const at = folder(t), file = new FileAccess();
  const content = Buffer.from(Array.from({ length: 250000 }, (_, i) => i * i >> 3));
  fs.writeFileSync(at('part1.spl'), content);  // has the name of a part itself
  assert.ok(file.SplitFile(at('part1.spl'), 'part', '.spl', 100000, at('')));
  assert.deepEqual([1, 2, 3].map((n) => fs.statSync(at(`part${n}.spl`)).size), [100000, 100000, 50000]);
  assert.ok(execFileSync('cat', [1, 2, 3].map((n) => at(`part${n}.spl`))).equals(content));
  assert.ok(file.ReassembleFile(at(''), 'part', 'spl', at('part2.spl')));
  assert.ok(fs.readFileSync(at('part2.spl')).equals(content));
  assert.equal(file.SplitFile(at('part2.spl'), 'p', 'x', 0, at('')), false);
  assert.ok(file.SplitFile(at('part2.spl'), 'whole', 'x', 3e9, at('')));
  // What is split under the same names again, and shorter, leaves nothing of the longer one.
  fs.writeFileSync(at('short'), 'short');
  for (const name of ['part2.spl', 'short']) assert.ok(file.SplitFile(at(name), 'again', 'x', 60000, at('')));
  assert.ok(file.ReassembleFile(at(''), 'again', 'x', at('joined')));
  assert.equal(fs.readFileSync(at('joined'), 'utf8'), 'short');
  fs.writeFileSync(at('again2.x'), 'keep me');
  assert.equal(file.SplitFile(at('again2.x'), 'again', 'x', 100, at('')), false);
  assert.equal(fs.readFileSync(at('again2.x'), 'utf8'), 'keep me');
  assert.equal(file.ReassembleFile(at(''), 'none', 'spl', at('out')), false);
  fs.mkdirSync(at('part4.spl'));  // there, and cannot be read
  assert.equal(file.ReassembleFile(at(''), 'part', 'spl', at('out')), false);
  assert.equal(fs.existsSync(at('out')), false);

  fs.writeFileSync(at('same'), content);
  assert.ok(file.FileContentsEqual(at('same'), at('part2.spl')));
  content[249999] ^= 1;
  fs.writeFileSync(at('same'), content);
  assert.equal(file.FileContentsEqual(at('same'), at('part2.spl')), false);
});

test('whole files, in a charset', (t) => {
  const at = folder(t), file = new FileAccess();
  assert.ok(file.WriteEntireTextFile(at('a'), 'aé-é', 'utf-16', true));
  assert.deepEqual(fs.readFileSync(at('a')), Buffer.from('\uFEFFaé-é', 'utf16le'));
  assert.equal(file.ReplaceStrings(at('a'), 'utf-8', 'é', '中x'), 2);
  assert.equal(file.ReadEntireTextFile(at('a'), 'utf-16'), 'a中x-中x');
  assert.equal(file.ReplaceStrings(at('a'), 'utf-8', 'é', 'x'), 0);
  assert.equal(file.ReplaceStrings(at('none'), 'utf-8', 'é', 'x'), -1);
  // The bytes of "a" stand across 愛 and 一, those of a backslash in ソ.
  fs.writeFileSync(at('wide'), '\uFEFF愛一a', 'utf16le');
  assert.equal(file.ReplaceStrings(at('wide'), 'utf-8', 'a', 'bc'), 1);
  assert.equal(fs.readFileSync(at('wide'), 'utf16le'), '\uFEFF愛一bc');
  fs.writeFileSync(at('big'), Buffer.from('FEFF00D800DC', 'hex')); // ØÜ: read the other way round, one character
  assert.equal(file.ReplaceStrings(at('big'), 'utf-8', 'Ü', 'U'), 1);
  assert.equal(fs.readFileSync(at('big'), 'hex'), 'feff00d80055');
  fs.writeFileSync(at('sjis'), Buffer.from('835C5C', 'hex'));
  assert.equal(file.ReplaceStrings(at('sjis'), 'shift_jis', '\\', '/'), 1);
  assert.equal(fs.readFileSync(at('sjis'), 'hex'), '835c2f');
  assert.equal(file.WriteEntireTextFile(at('b'), 'x', 'no-such-charset', false), false);
  assert.ok(file.WriteEntireFile(at('b'), Buffer.from([1, 255])));
  assert.equal(file.ReadBinaryToEncoded(at('b'), 'hex'), '01FF');
  assert.deepEqual(file.ReadEntireFile(at('b')), Buffer.from([1, 255]));
  assert.equal(file.ReadEntireFile(at('none')).length, 0);
  assert.equal(file.LastMethodSuccess, false);
});

test('directories, names and kinds', (t) => {
  const at = folder(t), file = new FileAccess();
  assert.ok(file.DirAutoCreate(at('x/y/file')) && file.DirCreate(at('x/z')) && file.DirCreate(at('x/z')));
  assert.ok(file.WriteEntireFile(at('x/y/file'), Buffer.alloc(7)));
  assert.deepEqual([file.DirDelete(at('x/y')), file.DirDelete(at('x/z')), file.DirDelete(at('x/z'))], [false, true, true]);
  assert.ok(file.SymlinkCreate(at('x/y'), at('link')));
  assert.equal(file.SymlinkTarget(at('link')), fs.realpathSync(at('x/y')));
  assert.deepEqual(['', 'x', 'x/y/file', 'link', 'none'].map((name) => file.FileType(at(name))), [2, 2, 1, 3, 0]);
  assert.equal(file.FileType('/dev/null'), 99);
  assert.deepEqual([file.FileSize(at('x/y/file')), file.FileSizeStr(at('x/y/file'))], [7, '7']);
  assert.deepEqual([file.FileSizeStr(at('x/y')), file.LastMethodSuccess], [null, false]);
  fs.truncateSync(at('x/y/file'), 5e9);
  assert.deepEqual([file.FileSize(at('x/y/file')), file.FileSize64(at('x/y/file'))], [0, 5e9]);
  assert.deepEqual([file.FileExists(at('x')), file.FileExists3(at('none'))], [true, 0]);

  assert.ok(file.FileRename(at('x/y/file'), at('moved')) && file.FileDelete(at('moved')) && file.FileDelete(at('moved')));
  fs.writeFileSync(at('x/y/kept'), '');
  for (const name of ['link/.', 'x/y/..', 'x/y/../', 'x\\.', 'x/y/./']) assert.equal(file.TreeDelete(`${at('x')}/../${name}`), false);
  assert.ok(fs.existsSync(at('x/y/kept')));
  assert.ok(file.TreeDelete(at('link')));
  assert.ok(fs.existsSync(at('x/y/kept')));
  assert.ok(file.TreeDelete(at('x')));
  assert.equal(fs.existsSync(at('x')), false);
  assert.equal(file.TreeDelete(''), false);

  const parts = (name) => [file.GetDirectoryName(name), file.GetFileName(name), file.GetFileNameWithoutExtension(name),
    file.GetExtension(name)];
  assert.deepEqual(parts('/dir/archive.tar.gz'), ['/dir/', 'archive.tar.gz', 'archive.tar', '.gz']);
  assert.deepEqual(parts('a\\dir\\README'), ['a/dir/', 'README', 'README', 'README']);
  assert.match(file.GetTempFilename(at(''), 'report.pdf'), /\/report_[A-Z0-9]{4}\.pdf$/);
});

test('a copy goes into a pipe, which stays what it is', (t) => {
  const at = folder(t);
  execFileSync('mkfifo', ['-m', '666', at('pipe')]);
  fs.writeFileSync(at('secret'), 'x', { mode: 0o600 });
  const pipe = fs.openSync(at('pipe'), 'r+'), { ino, mode } = fs.fstatSync(pipe);
  assert.ok(new FileAccess().FileCopy(at('secret'), at('pipe'), false));
  const now = fs.lstatSync(at('pipe'));
  assert.deepEqual([now.ino, now.mode], [ino, mode]);
  assert.equal(fs.readSync(pipe, Buffer.alloc(9)), 1);
  fs.closeSync(pipe);
});

test('file times are those of touch and stat', (t) => {
  const at = folder(t), file = new FileAccess(), time = new QvDateTime();
  execFileSync('touch', ['-d', '1969-07-20T20:17:40Z', at('a')]);
  assert.equal(file.GetLastModified(at('a')).GetAsTimestamp(false), '1969-07-20T20:17:40Z');
  time.SetFromTimestamp('2021-09-02T13:15:00+02:00');
  assert.ok(file.SetLastModified(at('a'), time));
  assert.equal(execFileSync('stat', ['-c', '%X %Y', at('a')]).toString(), '1630581300 1630581300\n');
  assert.equal(file.GetFileTime(at('a'), 1).GetAsUnixTime(false), 1630581300);
  assert.equal(file.GetLastModified(at('none')), null);
});

test('a Windows shortcut leads to its file', (t) => {
  const at = folder(t), file = new FileAccess();
  const u16 = (n) => Buffer.from([n & 255, n >> 8]);
  const string = (text) => Buffer.concat([u16(text.length), Buffer.from(text, 'utf16le')]);
  const header = Buffer.alloc(76);
  header.writeUInt32LE(0x4C, 0);
  header.writeUInt32LE(0x1 | 0x2 | 0x8 | 0x10 | 0x80, 20);
  const shortcut = Buffer.concat([header, u16(6), u16(4), u16(0xAAAA), u16(0), Buffer.from([6, 0, 0, 0, 1, 1]),
    string('..\\data\\f.txt'), string('C:\\work'), Buffer.alloc(4)]);
  fs.writeFileSync(at('f.txt.lnk'), shortcut);
  assert.deepEqual([file.FileType(at('f.txt')), file.FileType(at('f.txt.lnk'))], [4, 4]);
  assert.equal(file.SymlinkTarget(at('f.txt')), 'C:/data/f.txt');
  for (let size = 0; size < shortcut.length - 4; size++) {
    fs.writeFileSync(at('cut.lnk'), shortcut.subarray(0, size));
    assert.equal(file.FileType(at('cut.lnk')), 1, `cut at ${size}`);
  }
  assert.equal(file.SymlinkTarget(at('cut.lnk')), null);
  assert.match(file.LastErrorText, /Not a symbolic link/);
});
