'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const zlib = require('node:zlib');
const { BinData, QvDateTime, Stream, StringArray, StringBuilder, Zip, ZipEntry } = require('../..');

const folder = (t) => {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'zip-'));
  t.after(() => fs.rmSync(root, { recursive: true }));
  return (name = '') => path.join(root, name);
};
const run = (program, args, cwd) =>
  execFileSync(program, args, { cwd, env: { ...process.env, LD_PRELOAD: '' }, stdio: 'pipe' }).toString();
const finished = (task) => new Promise((resolve) => task.Run(() => resolve(task)));
const names = (zip) => {
  const all = [];
  for (let entry = zip.FirstEntry(); entry; entry = entry.NextEntry()) all.push(entry.FileName);
  return all;
};
const textOf = (zip, name) => zip.GetEntryByName(name).UnzipToString(0, 'utf-8');
// What another program finds in an archive, by names
const pythonReads = (file, password = '', charset = 'utf-8') => JSON.parse(run('python3', ['-c', `
import json, sys, zipfile
archive = zipfile.ZipFile(sys.argv[1])
password = sys.argv[2].encode(sys.argv[3])
print(json.dumps({info.filename: archive.read(info, password).decode('latin1') for info in archive.infolist()}))`, file, password, charset]));

test('Zip makes, reopens and changes archives that others read', (t) => {
  const at = folder(t), zip = new Zip(), data = new BinData(), deflated = zlib.deflateRawSync('packed');
  data.AppendString('data', 'utf-8');
  fs.mkdirSync(at('tree/sub/.svn'), { recursive: true });
  for (const name of ['one.txt', 'two.tmp', 'sub/three.txt', 'sub/.svn/four']) fs.writeFileSync(at(`tree/${name}`), name);

  assert.ok(zip.NewZip(at('a.zip')));
  const added = [zip.AppendData('buffer', Buffer.from([0xE9])), zip.AppendBd('bd', data), zip.AppendString('Grüße/中文', 'é'),
    zip.AppendString2('latin', 'é', 'iso-8859-1'), zip.AppendDataEncoded('hex', 'hex', '4142'),
    zip.AppendBase64('base64', deflated.toString('base64')), zip.AppendHex('hex2', deflated.toString('hex')),
    zip.AppendCompressed('compressed', deflated), zip.AppendNew('new'), zip.InsertNew('inserted', 0), zip.AppendNewDir('dir')];
  assert.ok(added.every((entry) => entry instanceof ZipEntry), zip.LastErrorText);
  const patterns = new StringArray();
  patterns.Append('*.tmp');
  zip.SetExclusions(patterns);
  assert.equal(zip.GetExclusions().GetString(0), '*.tmp');
  zip.ExcludeDir('x\\.SVN');
  assert.ok(zip.AppendFiles(at('tree'), true), zip.LastErrorText);
  assert.ok(zip.AppendOneFileOrDir(at('tree/two.tmp'), false));
  zip.Comment = 'Ein Gruß';

  const expected = { buffer: '\xE9', bd: 'data', 'Grüße/中文': '\xC3\xA9', latin: '\xE9', hex: 'AB', base64: 'packed',
    hex2: 'packed', compressed: 'packed', new: '', inserted: '', 'dir/': '', 'one.txt': 'one.txt', 'sub/': '',
    'sub/three.txt': 'sub/three.txt', 'two.tmp': 'two.tmp' };
  // Once from the sources, and then from the file that it replaces.
  for (let i = 0; i < 3; ++i) {
    assert.ok(zip.WriteZip(), zip.LastErrorText);
    assert.deepEqual(pythonReads(at('a.zip')), expected);
    assert.match(run('unzip', ['-t', at('a.zip')]), /Ein Gruß[^]*No errors/);
    assert.deepEqual(names(zip).sort(), Object.keys(expected).sort());
    assert.equal(zip.NumEntries, 15);
    assert.equal(zip.FileCount, 13);
  }
  assert.deepEqual(fs.readdirSync(at()).sort(), ['a.zip', 'tree']);

  assert.ok(zip.DeleteEntry(zip.GetEntryByName('new')));
  assert.ok(!zip.DeleteEntry(added[0]));  // of the archive before it was written
  delete expected.new;
  assert.ok(zip.WriteBd(data));
  fs.writeFileSync(at('b.zip'), data.GetBinary().subarray(4));
  fs.writeFileSync(at('c.zip'), zip.WriteToMemory());
  for (const file of ['b.zip', 'c.zip']) assert.deepEqual(pythonReads(at(file)), expected);

  const more = new Zip();
  more.AppendString('more', 'more');
  assert.ok(more.QuickAppend(at('b.zip')), more.LastErrorText);
  assert.ok(more.AppendZip(at('c.zip')), more.LastErrorText);
  more.FileName = at('c.zip');
  assert.ok(more.WriteZipAndClose(), more.LastErrorText);
  assert.equal(more.NumEntries, 0);
  for (const file of ['b.zip', 'c.zip']) assert.deepEqual(pythonReads(at(file)), { more: 'more', ...expected });
});

test('Zip opens what others write, and finds entries', (t) => {
  const at = folder(t);
  fs.mkdirSync(at('docs'));
  fs.writeFileSync(at('docs/Readme.txt'), 'read me '.repeat(100));
  fs.writeFileSync(at('a.TXT'), 'a');
  run('zip', ['-r', 'a.zip', 'docs', 'a.TXT'], at());
  const zip = new Zip(), data = new BinData(), bytes = fs.readFileSync(at('a.zip'));
  data.AppendBinary(bytes);
  for (const open of [() => zip.OpenZip(at('a.zip')), () => zip.OpenBd(data), () => zip.OpenFromMemory(bytes), () => zip.OpenFromByteData(bytes)]) {
    assert.ok(open(), zip.LastErrorText);
    assert.deepEqual(names(zip), ['docs/', 'docs/Readme.txt', 'a.TXT']);
    assert.equal(textOf(zip, 'DOCS\\readme.TXT'), 'read me '.repeat(100));
  }
  zip.CaseSensitive = true;
  assert.equal(zip.GetEntryByName('docs/readme.txt'), null);
  assert.match(zip.LastErrorText, /File not found in zip archive/);
  const first = zip.FirstMatchingEntry('*.txt');
  assert.equal(first.FileName, 'docs/Readme.txt');
  assert.equal(first.NextMatchingEntry('*.txt').FileName, 'a.TXT');
  assert.equal(first.NextMatchingEntry('*.md'), null);
  assert.equal(zip.FirstMatchingEntry(''), null);
  assert.equal(zip.GetEntryByID(first.EntryID).FileName, first.FileName);
  assert.equal(zip.GetEntryByID(0), null);
  assert.equal(zip.GetEntryByIndex(2).FileName, 'a.TXT');
  for (const index of [-1, 3]) assert.equal(zip.GetEntryByIndex(index), null);

  assert.equal(first.CompressionMethod, 8);
  assert.equal(first.UncompressedLength, 800);
  assert.equal(first.UncompressedLength64, 800);
  assert.equal(first.Crc, zip.GetEntryByName('docs/Readme.txt').Crc);
  assert.equal(first.CopyToBase64(), first.Copy().toString('base64'));
  assert.equal(first.CopyToHex(), first.Copy().toString('hex').toUpperCase());
  assert.equal(first.Copy().length, first.CompressedLength);
  assert.equal(zlib.inflateRawSync(first.Copy()).length, 800);
  assert.equal(first.FileNameHex, Buffer.from('docs/Readme.txt').toString('hex').toUpperCase());

  for (const bad of [Buffer.alloc(0), Buffer.from('no archive'), bytes.subarray(0, -30)]) {
    assert.ok(!zip.OpenFromMemory(bad));
    assert.equal(zip.HasZipFormatErrors, bad.length > 0);
  }
  assert.ok(!zip.OpenZip(at('none.zip')));
  assert.ok(!zip.HasZipFormatErrors);

  // Who overlooks the failure doesn't lose the file.
  fs.writeFileSync(at('damaged.zip'), 'PK...');
  assert.ok(!zip.OpenZip(at('damaged.zip')));
  zip.AppendString('a', 'b');
  assert.ok(!zip.WriteZip() && !zip.WriteZipAndClose());
  assert.equal(fs.readFileSync(at('damaged.zip'), 'utf8'), 'PK...');
  assert.ok(zip.NewZip(at('damaged.zip')) && zip.WriteZip(), zip.LastErrorText);
  // Nor does who writes on after a close, unless the name was set anew.
  for (const close of ['CloseZip', 'WriteZipAndClose']) {
    zip.OpenZip(at('a.zip'));
    zip[close]();
    assert.ok(!zip.WriteZip() && !zip.WriteZipAndClose());
    assert.equal(Object.keys(pythonReads(at('a.zip'))).length, 3);
  }
  zip.FileName = at('a.zip');
  assert.ok(zip.WriteZip(), zip.LastErrorText);
});

test('an entry changes its name, time, comment and content', (t) => {
  const at = folder(t);
  fs.writeFileSync(at('file'), 'abc');
  run('zip', ['a.zip', 'file'], at());
  const zip = new Zip(), time = new QvDateTime();
  zip.OpenZip(at('a.zip'));
  const entry = zip.FirstEntry(), id = entry.EntryID;
  assert.equal(entry.EntryType, 0);
  entry.FileName = 'dir\\Datei ä';
  entry.Comment = 'Gruß';
  entry.FileDateTimeStr = 'no date';
  entry.FileDateTimeStr = 'Mon, 03 May 2021 10:20:30 +0000';
  assert.ok(entry.AppendData(Buffer.from('d')), entry.LastErrorText);
  assert.ok(entry.AppendString('é', 'utf-8'));
  assert.equal(entry.EntryType, 2);
  assert.ok(!entry.Copy().length && !entry.LastMethodSuccess);
  assert.match(entry.LastErrorText, /Must be an entry within an opened zip archive\./);
  for (let i = 0; i < 2; ++i) {
    zip.WriteZip();
    const [only] = [zip.FirstEntry()];
    assert.equal(only.FileName, 'dir/Datei ä');
    assert.equal(only.Comment, 'Gruß');
    assert.equal(only.TextFlag, i === 1);
    only.TextFlag = true;
    assert.equal(new Date(only.FileDateTimeStr).toISOString(), '2021-05-03T10:20:30.000Z');
    assert.equal(only.GetDt().GetAsUnixTime(false), Date.UTC(2021, 4, 3, 10, 20, 30) / 1000);
    assert.equal(only.UnzipToString(0, 'utf-8'), 'abcdé');
  }
  assert.deepEqual(pythonReads(at('a.zip')), { 'dir/Datei ä': 'abcd\xC3\xA9' });

  const last = zip.FirstEntry();
  time.SetFromUnixTime(false, 1e9);
  last.SetDt(time);
  assert.equal(last.GetDt().GetAsUnixTime(false), 1e9);
  assert.ok(last.ReplaceString('a\r\nb\nc\rd', 'utf-8'));
  for (const [lineEnds, text] of [[0, 'a\r\nb\nc\rd'], [1, 'a\nb\nc\rd'], [2, 'a\r\nb\r\nc\r\nd']]) {
    const builder = new StringBuilder();
    builder.Append('x\r\n');
    assert.equal(last.UnzipToString(lineEnds, 'utf-8'), text);
    assert.ok(last.UnzipToSb(lineEnds, 'utf-8', builder));
    assert.equal(builder.GetAsString(), (lineEnds === 1 ? 'x\n' : 'x\r\n') + text);
  }
  assert.ok(last.ReplaceData(Buffer.from([0xE9])));
  assert.equal(last.UnzipToString(0, 'windows-1252'), 'é');
  assert.equal(last.GetDt().GetAsUnixTime(false), 1e9);

  // Those that are in no archive any more, or never were
  zip.CloseZip();
  for (const gone of [entry, last, new ZipEntry()]) {
    assert.equal(gone.FileName, '');
    gone.FileName = 'new';
    assert.equal(gone.FileDateTimeStr, '');
    assert.equal(gone.GetDt(), null);
    assert.equal(gone.NextEntry(), null);
    assert.ok(!gone.ReplaceData(Buffer.alloc(1)) && !gone.AppendData(Buffer.alloc(1)) && !gone.Extract(at('x')));
    assert.equal(gone.Inflate().length, 0);
    assert.ok(!gone.LastMethodSuccess);
    assert.match(gone.LastErrorText, /not in an archive/);
  }
  assert.equal(last.EntryID !== id, true);
});

test('extracting takes what is wanted', (t) => {
  const at = folder(t), zip = new Zip();
  for (const name of ['a/x.txt', 'b/y.TXT', 'z']) zip.AppendString(name, name);
  zip.AppendNewDir('empty');
  zip.FileName = at('a.zip');
  const all = ['a', 'a/x.txt', 'b', 'b/y.TXT', 'empty', 'z'];
  const left = (work) => {
    fs.mkdirSync(at('out'));
    work(at('out'));
    const files = fs.readdirSync(at('out'), { recursive: true }).map(String).sort();
    fs.rmSync(at('out'), { recursive: true });
    return files;
  };
  for (const write of [() => true, () => zip.WriteZip()]) {
    assert.ok(write());
    assert.deepEqual(left((out) => assert.equal(zip.Unzip(out), 3)), all);
    assert.deepEqual(left((out) => assert.ok(zip.Extract(` ${out} `))), all);
    assert.deepEqual(left((out) => assert.equal(zip.UnzipInto(out), 3)), ['x.txt', 'y.TXT', 'z']);
    assert.deepEqual(left((out) => assert.ok(zip.ExtractInto(out))), ['x.txt', 'y.TXT', 'z']);
    assert.deepEqual(left((out) => assert.equal(zip.UnzipMatching(out, '*.txt', false), 2)), all.slice(0, 4));
    assert.deepEqual(left((out) => assert.equal(zip.UnzipMatchingInto(out, '*.txt', true), 2)), ['x.txt', 'y.TXT']);
    assert.deepEqual(left((out) => assert.ok(zip.ExtractMatching(out, 'Z'))), ['z']);
    assert.deepEqual(left((out) => assert.ok(zip.GetEntryByName('a/x.txt').Extract(out))), ['a', 'a/x.txt']);
    assert.deepEqual(left((out) => assert.ok(zip.GetEntryByName('a/x.txt').ExtractInto(out))), ['x.txt']);
  }
  left((out) => {
    fs.writeFileSync(`${out}/z`, 'older');
    fs.utimesSync(`${out}/z`, 1e9, 1e9);
    zip.OverwriteExisting = false;
    assert.equal(zip.Unzip(out), 2);
    zip.OverwriteExisting = true;
    assert.equal(zip.UnzipNewer(out), 1);
    assert.equal(zip.UnzipNewer(out), 0);
    assert.ok(zip.ExtractNewer(out));
    assert.equal(fs.readFileSync(`${out}/z`, 'utf8'), 'z');
    fs.rmSync(`${out}/z`);
    fs.mkdirSync(`${out}/z`);
    // What the system refuses doesn't stop the others, unless a program minds it. But not all is there.
    assert.equal(zip.Unzip(out), 2);
    assert.ok(!zip.Extract(out) && !zip.GetEntryByName('z').Extract(out));
    zip.IgnoreAccessDenied = false;
    assert.equal(zip.Unzip(out), -1);
    assert.ok(!zip.LastMethodSuccess);
    assert.match(zip.LastErrorText, /Not all files extracted successfully\./);
  });
});

test('files and folders keep their permissions', (t) => {
  const at = folder(t), zip = new Zip(), modes = { key: 0o600, program: 0o755, plain: 0o644, private: 0o700 };
  fs.mkdirSync(at('tree/private'), { recursive: true });
  for (const name of ['key', 'program', 'plain']) fs.writeFileSync(at(`tree/${name}`), name);
  for (const name in modes) fs.chmodSync(at(`tree/${name}`), modes[name]);
  assert.ok(zip.NewZip(at('a.zip')) && zip.AppendFiles(at('tree'), true) && zip.WriteZip(), zip.LastErrorText);
  run('unzip', ['-q', at('a.zip'), '-d', at('unzipped')]);
  assert.ok(zip.Extract(at('extracted')), zip.LastErrorText);
  for (const out of ['unzipped', 'extracted'])
    for (const name in modes) assert.equal(fs.statSync(at(`${out}/${name}`)).mode & 0o777, modes[name], `${out}/${name}`);
  fs.chmodSync(at('extracted/program'), 0o600);  // what is replaced keeps its own
  fs.rmSync(at('extracted/key'));
  fs.symlinkSync('nowhere', at('extracted/key'));
  assert.ok(zip.Extract(at('extracted')), zip.LastErrorText);
  for (const name of ['program', 'key']) assert.equal(fs.statSync(at(`extracted/${name}`)).mode & 0o777, 0o600, name);
});

test('passwords protect what is written', (t) => {
  const at = folder(t), password = 'geheim';
  for (const [choose, isProtected] of [[(zip) => { zip.PasswordProtect = true; }, true],
    [(zip) => { zip.Encryption = 4; zip.EncryptKeyLength = 256; }, false]]) {
    const zip = new Zip();
    zip.AppendString('secret', 'the content');
    zip.FileName = at('a.zip');
    choose(zip);
    const { Encryption, PasswordProtect } = zip;
    assert.deepEqual([Encryption, PasswordProtect], isProtected ? [0, true] : [4, false]);
    assert.ok(!zip.WriteZip() && !fs.existsSync(at('a.zip')));
    assert.match(zip.LastErrorText, /Cannot create encrypted zip without a password\./);
    zip.SetPassword(password);
    for (let i = 0; i < 2; ++i) {
      assert.ok(zip.WriteZip(), zip.LastErrorText);
      assert.equal(textOf(zip, 'secret'), 'the content');
      assert.match(run('7z', ['t', `-p${password}`, at('a.zip')]), /Everything is Ok/);
    }
    assert.equal(zip.FirstEntry().IsAesEncrypted, !isProtected);
    assert.equal(zip.FirstEntry().EncryptionKeyLen, isProtected ? 0 : 256);

    const other = new Zip();
    assert.equal(other.IsPasswordProtected(at('a.zip')), isProtected);
    other.OpenZip(at('a.zip'));
    assert.deepEqual([other.Encryption, other.PasswordProtect], [Encryption, PasswordProtect]);
    // The traditional protection takes one wrong password in 256 for the right one.
    assert.ok(['wrong', 'false', 'other'].some((wrong) => {
      other.DecryptPassword = wrong;
      return !other.VerifyPassword();
    }));
    assert.equal(other.FirstEntry().UnzipToString(0, 'utf-8'), null);
    fs.mkdirSync(at('out'), { recursive: true });
    fs.writeFileSync(at('out/secret'), 'an older file');
    assert.ok(!other.Extract(at('out')));
    assert.equal(fs.readFileSync(at('out/secret'), 'utf8'), 'an older file');
    other.DecryptPassword = password;
    assert.ok(other.VerifyPassword());
    assert.ok(other.Extract(at('out')));
    assert.equal(fs.readFileSync(at('out/secret'), 'utf8'), 'the content');
    fs.rmSync(at('a.zip'));
  }

  // One charset for writing and reading, whatever that of the names is
  const western = Object.assign(new Zip(), { OemCodePage: 437, PwdProtCharset: 'windows-1252', PasswordProtect: true, FileName: at('a.zip') });
  western.SetPassword('schön');
  western.AppendString('ä', 'the content');
  assert.ok(western.WriteZip());
  assert.equal(textOf(western, 'ä'), 'the content');
  assert.deepEqual(pythonReads(at('a.zip'), 'schön', 'latin1'), { ä: 'the content' });
  western.SetPassword('пароль');  // would be any text of such letters
  assert.equal(western.WriteZip(), false);
  western.PwdProtCharset = 'shift_jis';
  western.SetPassword('¥');  // the backslash there
  assert.ok(western.WriteZip());

  // What is chosen holds, whatever archive is added.
  const plain = new Zip(), zip = new Zip();
  plain.AppendString('plain', 'plain');
  plain.FileName = at('plain.zip');
  plain.WriteZip();
  zip.PasswordProtect = true;
  zip.EncryptPassword = password;
  zip.AppendZip(at('plain.zip'));
  zip.AppendString('secret', 'the content');
  assert.ok(!zip.WriteToMemory().includes('the content'));
  assert.ok(zip.PasswordProtect);
});

test('what encrypts an archive, and what an open leaves behind', (t) => {
  const at = folder(t), zip = new Zip(), both = (zip) => zip.SetPassword('p');
  const write = (zip, name) => {
    zip.FileName = at(name);
    zip.AppendString('new', 'new');
    assert.ok(zip.WriteZip(), zip.LastErrorText);
    return run('7z', ['l', '-slt', at(name)]).match(/^Method = .*/gm).map((line) => /AES|ZipCrypto|$/.exec(line)[0]).join();
  };
  zip.Comment = 'PK\x05\x06 and so on, for longer than the end record has bytes';
  assert.equal(write(zip, 'plain'), '');
  Object.assign(zip, { Comment: 'secret', Encryption: 4, EncryptPassword: 'p' });
  assert.equal(write(zip, 'secret'), 'AES,AES');
  for (const [before, opened, after, expected] of [
    [{ EncryptPassword: 'p' }, '', {}, 'AES'],
    [both, '', {}, 'AES'],
    [{ EncryptPassword: 'p', Encryption: 0 }, '', {}, ''],
    [{ EncryptPassword: 'p', PasswordProtect: false }, '', {}, ''],
    [{ EncryptPassword: 'p', PasswordProtect: true }, '', {}, 'ZipCrypto'],
    [both, 'plain', {}, ','],  // it may be there to read
    [{}, 'plain', both, 'AES,AES'],
    [{ EncryptPassword: 'p' }, 'plain', {}, 'AES,AES'],
    [{}, 'plain', { EncryptPassword: 'p', PasswordProtect: true }, 'ZipCrypto,ZipCrypto'],
    [both, 'secret', {}, 'AES,AES,AES'],
  ]) {
    const made = new Zip();
    const choose = (how) => (typeof how === 'function' ? how(made) : Object.assign(made, how));
    choose(before);
    if (opened) assert.ok(made.OpenZip(at(opened)), made.LastErrorText);
    choose(after);
    for (const again of ['', ',' + expected.split(',').at(-1)]) assert.equal(write(made, 'a.zip'), expected + again);
    assert.match(run('7z', ['t', '-pp', at('a.zip')]), /Everything is Ok/);
  }

  // The next archive is the program's again.
  const other = Object.assign(new Zip(), { Comment: 'own' });
  for (const comment of [/^PK/, /^secret$/]) {
    assert.ok(other.OpenZip(at(comment.test('secret') ? 'secret' : 'plain')));
    assert.match(other.Comment, comment);
  }
  other.NewZip(at('b.zip'));
  assert.equal(other.Comment, 'own');
  assert.equal(write(other, 'b.zip'), '');
});

test('settings say how entries are packed', () => {
  const zip = new Zip(), text = 'text '.repeat(1000);
  const methodOf = (name = 'file') => {
    zip.AppendString(name, text);
    const other = new Zip();
    assert.ok(other.OpenFromMemory(zip.WriteToMemory()));
    assert.equal(other.FirstEntry().UnzipToString(0, 'utf-8'), text);
    zip.CloseZip();
    return other.FirstEntry().CompressionMethod;
  };
  assert.equal(methodOf(), 8);
  assert.equal(methodOf('file.PNG'), 0);
  zip.RemoveNoCompressExtension('.png');
  assert.equal(methodOf('file.PNG'), 8);
  zip.AddNoCompressExtension('.TXT');
  assert.ok(zip.IsNoCompressExtension('txt'));
  assert.equal(methodOf('file.txt'), 0);
  zip.RemoveNoCompressExtension('*');
  assert.ok(!zip.IsNoCompressExtension('zip'));
  for (const [name, method] of [[' LZMA ', 14], ['bzip2', 12], ['ppmd', 98], ['zstd', 98], ['deflate64', 8]]) {
    zip.ZipxDefaultAlg = name;
    assert.equal(zip.ZipxDefaultAlg, name.trim().toLowerCase());
    assert.equal(methodOf(), 8);
    zip.Zipx = true;
    assert.equal(methodOf(), method);
    zip.Zipx = false;
  }
  const entry = zip.AppendString('file', text);
  zip.SetCompressionLevel(-3);
  assert.equal(entry.CompressionLevel, 0);
  assert.equal(entry.CompressionMethod, 0);
  assert.ok(zip.WriteToMemory().includes(text));
  zip.UncommonOptions = 'ForceZip64';
  assert.ok(zip.WriteToMemory().includes('PK\x06\x06'));
});

test('the directory comes as XML', () => {
  const zip = new Zip();
  for (const name of ['a/b.txt', 'd<&.txt', 'a/e/f']) zip.AppendNew(name);
  zip.AppendNewDir('a/c/');
  zip.AppendNew('');
  assert.equal(zip.GetDirectoryAsXML().replace(/\r\n */g, ''), '<?xml version="1.0" encoding="utf-8"?><zip_contents>' +
    '<dir name="a"><file>b.txt</file><dir name="e"><file>f</file></dir><dir name="c"/></dir><file>d&amp;.txt</file><file/></zip_contents>');
});

test('event functions hear of files, may read entries, and change none', (t) => {
  const at = folder(t), zip = new Zip(), heard = [];
  fs.writeFileSync(at('file'), 'content');
  zip.ProgressInfo = (name, value) => heard.push([name, path.basename(value)].join(' '));
  zip.AppendFiles(at('file'), false);
  zip.AppendString('text', 'text');
  zip.FileName = at('a.zip');
  assert.ok(zip.WriteZip());
  assert.ok(zip.Extract(at('out')));
  assert.deepEqual(heard, ['addFilesBegin addFilesBegin', 'fileAdded file', 'addFilesEnd addFilesEnd', 'writeZipBegin writeZipBegin',
    'fileZipped file', 'fileZipped text', 'writeZipEnd writeZipEnd', 'unzipBegin unzipBegin', 'fileUnzipped file',
    'fileUnzipped text', 'unzipEnd unzipEnd']);

  const entry = zip.GetEntryByName('text'), refused = [];
  zip.ProgressInfo = (name) => {
    if (name !== 'fileUnzipped' && name !== 'fileZipped') return;
    assert.equal(entry.UnzipToString(0, 'utf-8'), 'text');
    entry.FileName = 'other';
    refused.push(entry.ReplaceString('other', 'utf-8'), entry.AppendData(Buffer.from('x')), zip.DeleteEntry(entry));
    assert.match(entry.LastErrorText, /The archive is at work/);
  };
  assert.ok(zip.Extract(at('out')));
  assert.equal(zip.WriteToMemory().length, fs.statSync(at('a.zip')).size);
  assert.deepEqual(refused, Array(12).fill(false));
  assert.equal(entry.FileName, 'text');

  // An entry that is unpacked may go meanwhile.
  const large = zip.AppendData('large', Buffer.alloc(1e6, 'a')), again = zip.GetEntryByName('large');
  large.PercentDone = () => {
    large.Comment = 'changed';
    zip.DeleteEntry(again);
  };
  assert.equal(large.Inflate().length, 1e6);
  assert.match(large.LastErrorText, /Inflate:/);
  assert.equal(large.FileName, '');

  zip.AppendData('large', Buffer.alloc(1e6, 'a'));
  zip.PercentDone = () => true;
  assert.ok(!zip.WriteZip());
  assert.equal(pythonReads(at('a.zip')).text, 'text');
});

test('tasks work side by side', async (t) => {
  const at = folder(t), zip = new Zip(), content = Buffer.alloc(3e6, 'line of text\n');
  for (let i = 0; i < 8; ++i) zip.AppendData(`${i}`, content);
  zip.FileName = at('a.zip');
  const writing = finished(zip.WriteZipAsync());
  assert.equal(zip.NumEntries, 8);
  assert.ok((await writing).GetResultBool());

  const entries = Array.from({ length: 8 }, (_, i) => zip.GetEntryByIndex(i));
  const tasks = entries.map((entry) => finished(entry.InflateAsync()));
  const unzipping = finished(zip.UnzipAsync(at('out')));
  for (const task of await Promise.all(tasks)) assert.ok(task.GetResultBytes().equals(content));
  assert.equal((await unzipping).GetResultInt(), 8);
  assert.ok(fs.readFileSync(at('out/7')).equals(content));

  // With a reader beside the task, behind it, and into a file
  const readAll = (stream) => {
    const pieces = [];
    while (!stream.EndOfStream) {
      pieces.push(stream.ReadBytes());
      assert.equal(entries[0].UncompressedLength, content.length);
    }
    return Buffer.concat(pieces);
  };
  const stream = new Stream(), kept = new Stream(), saved = new Stream();
  const streaming = finished(entries[0].UnzipToStreamAsync(stream));
  assert.ok(readAll(stream).equals(content));
  assert.ok((await streaming).GetResultBool());
  assert.ok(entries[1].UnzipToStream(kept), entries[1].LastErrorText);
  assert.ok(readAll(kept).equals(content));
  saved.SinkFile = at('saved');
  assert.ok(entries[2].UnzipToStream(saved));
  assert.ok(fs.readFileSync(at('saved')).equals(content));
  assert.ok(zip.AppendNew('empty').UnzipToStream(new Stream()));
});
