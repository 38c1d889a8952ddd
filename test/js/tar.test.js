'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const zlib = require('node:zlib');
const { BinData, Gzip, Tar, UnixCompress } = require('../..');

const folder = (t) => {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'tar-'));
  t.after(() => fs.rmSync(root, { recursive: true }));
  return (name) => path.join(root, name);
};
const run = (program, ...args) =>
  execFileSync(program, args, { env: { ...process.env, LD_PRELOAD: '', GIT_CONFIG_GLOBAL: '/dev/null' }, stdio: 'pipe' }).toString();

// Names that need every kind of header, an empty file, links to a file and a folder.
const makeTree = (root) => {
  const long = 'n'.repeat(90);
  fs.mkdirSync(path.join(root, long, long), { recursive: true });
  for (const name of ['empty folder', 'z', `${long}/folder`]) fs.mkdirSync(path.join(root, name));
  for (const [name, text] of [['plain', 'text'], ['empty', ''], ['Grüße 中文', 'ü'.repeat(600)], ['run.sh', 'true'],
    ['block', 'b'.repeat(512)], ['z/last', ''], [`${long}/folder/empty`, ''], [`${long}/${'m'.repeat(80)}`, 'long'], [`${long}/${long}/${'m'.repeat(95)}`, 'longer']]) {
    fs.writeFileSync(path.join(root, name), text);
    fs.utimesSync(path.join(root, name), 1e9, 1e9);
  }
  fs.chmodSync(path.join(root, 'plain'), 0o600);
  fs.chmodSync(path.join(root, 'empty'), 0o755);
  fs.symlinkSync('plain', path.join(root, 'link'));
  fs.symlinkSync(long, path.join(root, 'folder link'));
  fs.symlinkSync('t'.repeat(120), path.join(root, 'link to a long name'));
  fs.chmodSync(path.join(root, 'z'), 0o700);
  fs.utimesSync(path.join(root, 'z'), 1e9, 1e9);
  return root;
};

test('other programs unpack what Tar packs', (t) => {
  const at = folder(t), tree = makeTree(at('tree'));
  const statusOf = (root, name) => ((status) => [name, status.mode.toString(8), status.mtimeMs])(fs.statSync(path.join(root, name)));
  for (const [name, time] of [['empty', -1e12], ['block', 9e12]]) fs.utimesSync(path.join(tree, name), new Date(time), new Date(time));
  for (const format of ['gnu', 'pax', 'ustar'])
    for (const [write, options] of [['WriteTar', '-xf'], ['WriteTarGz', '-xzf'], ['WriteTarBz2', '-xjf']])
      for (const program of ['tar', 'bsdtar']) {
        const tar = new Tar();
        tar.WriteFormat = format;
        assert.ok(tar.AddDirRoot(tree));
        // In the folder that it packs, and over the one before.
        assert.ok(tar[write](path.join(tree, 'archive')), tar.LastErrorText);
        fs.mkdirSync(at('out'));
        run(program, options, path.join(tree, 'archive'), '-C', at('out'));
        fs.renameSync(path.join(tree, 'archive'), at('archive'));
        run('diff', '-r', '--no-dereference', tree, at('out'));
        fs.renameSync(at('archive'), path.join(tree, 'archive'));
        for (const name of ['plain', 'empty', 'block', 'run.sh', 'z']) assert.deepEqual(statusOf(at('out'), name), statusOf(tree, name));
        fs.rmSync(at('out'), { recursive: true });
      }
});

test('Tar unpacks what other programs pack', (t) => {
  const at = folder(t), tree = makeTree(at('tree'));
  fs.linkSync(path.join(tree, 'plain'), path.join(tree, 'second name'));
  const unpack = (file, method, untar) => {
    fs.mkdirSync(at('out'));
    const tar = new Tar();
    tar.UntarFromDir = at('out');
    assert.ok(untar ? untar(file) : tar[method](file) !== false, tar.LastErrorText);
    assert.ok(tar.LastMethodSuccess);
    // A link becomes one more name of its file. Those to folders and to nothing are left out.
    assert.equal(fs.statSync(at('out/link')).ino, fs.statSync(at('out/plain')).ino);
    assert.equal(fs.readFileSync(at('out/second name'), 'utf8'), 'text');
    assert.ok(!fs.existsSync(at('out/folder link')));
    assert.equal(fs.statSync(at('out/z')).mode & 0o777, 0o700);
    run('diff', '-r', '-x', 'folder link', '-x', 'link to a long name', tree, at('out'));
    fs.rmSync(at('out'), { recursive: true });
  };
  const pack = (program, ...options) => run(program, '-C', tree, '-cf', at('packed'), ...options, '.');
  for (const format of ['gnu', 'pax', 'v7', 'ustar']) {
    if (format === 'v7' || format === 'ustar') fs.rmSync(path.join(tree, 'n'.repeat(90)), { recursive: true, force: true });
    if (format === 'v7') fs.rmSync(path.join(tree, 'link to a long name'));
    pack('tar', `--format=${format}`);
    unpack(at('packed'), 'Untar');
    pack('tar', `--format=${format}`, '-j');
    unpack(at('packed'), 'UntarBz2');
  }
  pack('bsdtar', '--format=pax');
  unpack(at('packed'), 'Untar');

  // Two members, as of two joined files
  const bytes = fs.readFileSync(at('packed'));
  fs.writeFileSync(at('joined'), Buffer.concat([zlib.gzipSync(bytes.subarray(0, 3000)), zlib.gzipSync(bytes.subarray(3000))]));
  unpack(at('joined'), 'UntarGz');
  unpack(at('joined'), '', (file) => new Gzip().UnTarGz(file, at('out'), true));
  run('compress', at('packed'));
  unpack(at('packed.Z'), 'UntarZ');
  unpack(at('packed.Z'), '', (file) => new UnixCompress().UnTarZ(file, at('out'), true));
});

test('headers for a whole archive are no files', (t) => {
  const at = folder(t);
  fs.mkdirSync(at('tree'));
  fs.writeFileSync(at('tree/a'), 'text');
  run('git', '-C', at('tree'), 'init', '-q');
  run('git', '-C', at('tree'), 'add', 'a');
  run('git', '-C', at('tree'), '-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '-qm', 'a');
  run('git', '-C', at('tree'), 'archive', '-o', at('a.tar'), 'HEAD');
  const tar = new Tar();
  tar.UntarFromDir = at('out');
  assert.equal(tar.Untar(at('a.tar')), 1);
  assert.deepEqual(fs.readdirSync(at('out')), ['a']);

  // A label, the names that a folder had when an incremental archive was made, and a link to a folder, which is left out
  fs.rmSync(at('tree'), { recursive: true });
  fs.mkdirSync(at('tree/folder'), { recursive: true });
  fs.writeFileSync(at('tree/folder/b'), 'text');
  fs.utimesSync(at('tree/folder/b'), new Date(-1e12), new Date(-1e12));
  fs.symlinkSync('folder', at('tree/link'));
  run('tar', '-C', at('tree'), '--label=backup', '-g', at('snapshot'), '-cf', at('a.tar'), 'folder', 'link');
  fs.rmSync(at('out'), { recursive: true });
  assert.ok(tar.VerifyTar(at('a.tar')), tar.LastErrorText);
  assert.match(tar.ListXml(at('a.tar')), /<filename>folder\/b<\/filename>[^]*<mtime t="-1000000000">[^<]* Apr 1938/);
  assert.equal(tar.Untar(at('a.tar')), 2, tar.LastErrorText);
  assert.deepEqual(fs.readdirSync(at('out'), { recursive: true }).sort(), ['folder', 'folder/b']);
  assert.equal(fs.statSync(at('out/folder/b')).mtimeMs, -1e12);
});

// Archives that nobody would write by accident
const python = (file, code) => run('python3', '-c', `
import tarfile, io
tar = tarfile.open(${JSON.stringify(file)}, 'w')
def add(name, text='', **fields):
    info = tarfile.TarInfo(name)
    info.size = len(text)
    for key in fields: setattr(info, key, fields[key])
    tar.addfile(info, io.BytesIO(text.encode()))
${code}
tar.close()`);

test('sizes count where they stand, as in other programs', (t) => {
  const at = folder(t), tar = new Tar();
  tar.UntarFromDir = at('out');
  // A folder has no data, and the size of a large file stands in front of its header alone.
  python(at('a.tar'), "add('d/', type=tarfile.DIRTYPE)\nadd('f', 'f' * 600, pax_headers={'size': '600'})\nadd('e/')\nadd('g')");
  const bytes = fs.readFileSync(at('a.tar')), set = (header, size) => bytes.write(size.toString(8).padStart(11, '0'), 512 * header + 124);
  set(0, 512);
  set(3, 0);
  fs.writeFileSync(at('a.tar'), bytes);
  assert.equal(tar.Untar(at('a.tar')), 4, tar.LastErrorText);
  assert.deepEqual(fs.readdirSync(at('out')), ['d', 'e', 'f', 'g']);
  assert.equal(fs.statSync(at('out/f')).size, 600);
  assert.deepEqual(tar.ListXml(at('a.tar')).match(/(?<=<filename>).(?=\/?<)/g), ['d', 'f', 'e', 'g']);
});

test('nothing gets outside of the folder', (t) => {
  const at = folder(t);
  fs.mkdirSync(at('out'));
  fs.writeFileSync(at('secret'), 'secret');
  fs.symlinkSync('../secret', at('out/old link'));
  python(at('a.tar'), `
for name in ['../x', '..\\\\x', 'a/../../x', '${at('x')}', 'old link']: add(name, 'bad')
for kind in [tarfile.SYMTYPE, tarfile.LNKTYPE]:
    for name in ['../secret', '${at('secret')}']: add('stolen', type=kind, linkname=name)
add('folder', type=tarfile.SYMTYPE, linkname='..')
add('folder/y', 'y')
add('good', 'good', mode=0o4755)
add('l1', type=tarfile.SYMTYPE, linkname='l2')
add('l2', type=tarfile.LNKTYPE, linkname='good')`);
  fs.writeFileSync(at('a.tgz'), zlib.gzipSync(fs.readFileSync(at('a.tar'))));
  for (const method of ['Untar', 'UntarGz']) {
    const tar = new Tar();
    tar.UntarFromDir = at('out');
    assert.ok(tar[method](at(method === 'Untar' ? 'a.tar' : 'a.tgz')) !== false, tar.LastErrorText);
    assert.match(tar.LastErrorText, /link: stolen/);
    assert.deepEqual(fs.readdirSync(at('.')).sort(), ['a.tar', 'a.tgz', 'out', 'secret']);
    assert.equal(fs.readFileSync(at('secret'), 'utf8'), 'secret');
    assert.equal(fs.readFileSync(at('out/l1'), 'utf8'), 'good');
    assert.equal(fs.readFileSync(at('out/folder/y'), 'utf8'), 'y');
    assert.equal(fs.statSync(at('out/good')).mode & 0o7777, 0o755);
    assert.ok(!fs.existsSync(at('out/stolen')));
    fs.rmSync(at('out/folder'), { recursive: true });
  }
});

test('damaged and cut archives fail', (t) => {
  const at = folder(t);
  python(at('a.tar'), "add('a', 'a' * 5000)\nadd('b', 'b')");
  const whole = fs.readFileSync(at('a.tar')), packed = zlib.gzipSync(whole);
  const flipped = Buffer.from(packed);
  flipped[flipped.length - 6] ^= 1;
  const sparse = Buffer.from(whole);
  sparse[156] = 'S'.charCodeAt();
  python(at('sparse.tar'), "add('a', 'a', pax_headers={'GNU.sparse.major': '1'})");
  for (const [method, bytes, reason] of [['Untar', whole.subarray(0, 3000), /did not contain the full amount/],
    ['VerifyTar', whole.subarray(0, 3000), /Failed to read TAR header/], ['Untar', sparse, /stored with gaps/],
    ['Untar', fs.readFileSync(at('sparse.tar')), /stored with gaps.*\s+path: a/],
    ['Untar', Buffer.from('PK\x03\x04'.padEnd(512)), /This is a .zip archive/],
    ['UntarGz', zlib.gzipSync(whole.subarray(0, 3000)), /Unexpected end of archive file/],
    ['UntarGz', flipped, /unTarGz failed/], ['UntarGz', packed.subarray(0, 60), /unTarGz failed/]]) {
    const tar = new Tar();
    tar.UntarFromDir = at('out');
    fs.writeFileSync(at('bad'), bytes);
    assert.ok([false, -1].includes(tar[method](at('bad'))), method);
    assert.match(tar.LastErrorText, reason);
    assert.equal(tar.LastMethodSuccess, false);
  }

  // LZW data may end anywhere: here before the second header, and within it.
  for (const size of [512 + 5120, 512 + 5120 + 100]) {
    const compress = new UnixCompress(), tar = new Tar();
    tar.UntarFromDir = at('out');
    assert.ok(compress.CompressMemToFile(whole.subarray(0, size), at('bad')));
    assert.equal(tar.UntarZ(at('bad')), false);
    assert.match(tar.LastErrorText, /Improperly terminated/);
    assert.equal(compress.UnTarZ(at('bad'), at('out'), true), false);
  }
});

test('settings choose what goes in and comes out', (t) => {
  const at = folder(t), tar = new Tar();
  for (const [set, is] of [[' POSIX ', 'pax'], ['star', 'ustar'], ['tar', 'gnu']]) {
    tar.WriteFormat = set;
    assert.equal(tar.WriteFormat, is);
  }
  tar.DirPrefix = 'p/q//';
  assert.equal(tar.DirPrefix, 'p/q');
  fs.mkdirSync(at('tree/sub'), { recursive: true });
  for (const name of ['a.txt', 'b.bin', 'sub/readme.txt', 'sub/readme.txt.bak']) fs.writeFileSync(at(`tree/${name}`), name);
  assert.ok(tar.AddDirRoot2('root/', at('tree')) && tar.AddFile(at('tree/a.txt')) && tar.AddFile2(at('tree/b.bin'), 'x\\y'));
  assert.equal(tar.AddDirRoot(at('tree/a.txt')), false);
  assert.match(tar.LastErrorText, /Not a directory/);
  assert.deepEqual([tar.NumDirRoots, tar.GetDirRoot(0), tar.GetDirRoot(5)], [1, at('tree'), null]);
  assert.ok(tar.WriteTar(at('a.tar')), tar.LastErrorText);
  const all = ['p/q/a.txt', 'p/q/root/a.txt', 'p/q/root/b.bin', 'p/q/root/sub/', 'p/q/root/sub/readme.txt',
    'p/q/root/sub/readme.txt.bak', 'x/y'];
  assert.deepEqual(run('tar', '-tf', at('a.tar')).trim().split('\n').sort(), all);

  const names = () => [...tar.XmlListing.matchAll(/<filename>(.*?)</g)].map((found) => found[1]);
  tar.CaptureXmlListing = true;
  tar.UntarFromDir = at('out');
  const cases = [[{ MustMatch: 'readme.txt' }, 1], [{ MustMatch: '*.TXT' }, 3],
    [{ MustMatch: '*.TXT', MatchCaseSensitive: true }, 0], [{ MustMatch: '', MustNotMatch: '*.txt' }, 4],
    [{ MustNotMatch: '', UntarMaxCount: 2 }, 2], [{ SuppressOutput: true }, 7]];
  for (const [settings, count] of cases) {
    Object.assign(tar, settings);
    assert.equal(tar.Untar(at('a.tar')), count, JSON.stringify(settings));
  }
  assert.deepEqual(names().sort(), all);
  Object.assign(tar, { SuppressOutput: false, UntarMaxCount: 0, UntarDiscardPaths: true, UntarFromDir: at('flat') });
  assert.ok(tar.UntarFromMemory(fs.readFileSync(at('a.tar'))) > 0);
  assert.deepEqual(fs.readdirSync(at('flat')).sort(), ['a.txt', 'b.bin', 'readme.txt', 'readme.txt.bak', 'y']);

  const data = new BinData();
  assert.ok(tar.UntarFirstMatchingToBd(at('a.tar'), '*.bak', data));
  assert.equal(data.GetString('utf-8'), 'sub/readme.txt.bak');
  assert.equal(tar.UntarFirstMatchingToMemory(fs.readFileSync(at('a.tar')), '*.none').length, 0);
  assert.match(tar.LastErrorText, /No match found to extract/);
  tar.VerboseLogging = true;
  fs.writeFileSync(at('list.xml'), tar.ListXml(at('a.tar')));
  assert.equal(run('xmllint', '--xpath', 'count(//entry)', at('list.xml')).trim(), '7');
});

test('an archive replaces no file that was added to it', (t) => {
  const at = folder(t), tar = new Tar();
  fs.writeFileSync(at('a'), 'content');
  assert.ok(tar.AddFile(at('a')));
  assert.equal(tar.WriteTar(at('a')), false);
  assert.match(tar.LastErrorText, /would replace a file/);
  assert.equal(fs.readFileSync(at('a'), 'utf8'), 'content');
});

test('dpkg reads what CreateDeb joins', (t) => {
  const at = folder(t), tar = new Tar();
  fs.mkdirSync(at('control'));
  fs.writeFileSync(at('control/control'), 'Package: tea\nVersion: 1.0\nArchitecture: all\nMaintainer: Ann <ann@example.com>\nDescription: tea\n');
  fs.mkdirSync(at('data/usr'), { recursive: true });
  fs.writeFileSync(at('data/usr/tea'), 'green');
  for (const name of ['control', 'data']) {
    tar.ClearDirRootsAndFiles();
    assert.ok(tar.AddDirRoot(at(name)) && tar.WriteTarGz(at(`${name}.tar.gz`)));
  }
  assert.ok(tar.CreateDeb(at('control.tar.gz'), at('data.tar.gz'), at('tea.deb')));
  assert.match(run('dpkg-deb', '-I', at('tea.deb')), /Package: tea/);
  assert.match(run('dpkg-deb', '-c', at('tea.deb')), /usr\/tea/);
  assert.equal(tar.CreateDeb(at('none'), at('data.tar.gz'), at('no.deb')), false);
  assert.ok(!fs.existsSync(at('no.deb')));
});
