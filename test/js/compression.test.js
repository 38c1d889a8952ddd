'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const zlib = require('node:zlib');
const { BinData, Bz2, Compression, Gzip, Stream, StringBuilder, UnixCompress } = require('../..');

const folder = (t) => {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'compression-'));
  t.after(() => fs.rmSync(root, { recursive: true }));
  return (name) => path.join(root, name);
};
// Other programs must not run under the sanitizer that node may run under.
const run = (program, args, options) =>
  execFileSync(program, args, { ...options, env: { ...process.env, LD_PRELOAD: '' }, maxBuffer: 1 << 28 });

const text = Array.from({ length: 5000 }, (_, i) => `Zeile ${i * i}: größer 中文 😀\n`).join('');
const bytes = Buffer.from(text);
const algorithms = ['deflate', 'zlib', 'bz2', 'ppmd', 'lzw', 'none'];

test('algorithms are chosen by lenient names', () => {
  const compression = new Compression();
  assert.deepEqual([compression.Algorithm, compression.DeflateLevel, compression.EncodingMode, compression.Charset],
    ['ppmd', 6, 'base64', 'utf-8']);
  for (const [name, algorithm] of [[' DEFLATE\r\n', 'deflate'], ['bz2 or zlib', 'zlib'], ['bzip2', 'bz2'],
    ['lzma', 'lzw'], ['PPMd', 'ppmd'], ['None', 'none'], ['', 'ppmd'], [' Gzip', ' Gzip']]) {
    compression.Algorithm = name;
    assert.equal(compression.Algorithm, algorithm);
  }
  compression.DeflateLevel = 12;
  assert.equal(compression.DeflateLevel, 6);
  const stream = new Stream();
  stream.SetSourceBytes(bytes);
  for (const [method, ...args] of [['CompressBytes', bytes], ['DecompressStringENC', 'AAAA'], ['CompressFile', __filename, '/nowhere/x'],
    ['BeginCompressBytes', bytes], ['EndCompressBytes'], ['BeginDecompressBytes', bytes], ['EndDecompressBytes'], ['CompressStream', stream]]) {
    compression[method](...args);
    assert.equal(compression.LastMethodSuccess, false, method);
    assert.match(compression.LastErrorText, /There are deflate, zlib, bz2, lzw, ppmd and none\.[^]* Gzip/);
  }
});

test('every algorithm takes bytes, text, objects and files', (t) => {
  const at = folder(t), compression = new Compression();
  fs.writeFileSync(at('data'), bytes);
  for (const algorithm of algorithms) {
    compression.Algorithm = algorithm;
    const packed = compression.CompressBytes(bytes);
    assert.ok(algorithm === 'none' || packed.length < bytes.length / 2, algorithm);
    assert.deepEqual(compression.DecompressBytes(packed), bytes);
    assert.equal(compression.DecompressString(compression.CompressString(text)), text);
    assert.equal(compression.DecompressStringENC(compression.CompressStringENC(text)), text);
    assert.deepEqual(compression.DecompressBytesENC(compression.CompressBytesENC(bytes)), bytes);

    const data = new BinData(), builder = new StringBuilder(), back = new StringBuilder();
    builder.Append(text);
    back.Append('before ');
    assert.ok(compression.CompressSb(builder, data) && compression.DecompressSb(data, back));
    assert.equal(back.GetAsString(), 'before ' + text);
    assert.ok(compression.DecompressBd(data));
    assert.deepEqual(data.GetBinary(), bytes);

    assert.ok(compression.CompressFile(at('data'), at('packed')));
    assert.ok(compression.DecompressFile(at('packed'), at('packed')));
    assert.deepEqual(fs.readFileSync(at('packed')), bytes);
  }
  compression.Algorithm = 'zlib';
  assert.deepEqual(zlib.inflateSync(compression.CompressBytes(bytes)), bytes);
  assert.deepEqual(compression.DecompressBytes(zlib.deflateSync(bytes)), bytes);
  assert.equal(compression.CompressFile(at('none'), at('new')), false);
  assert.ok(!fs.existsSync(at('new')));

  const damaged = new BinData();
  damaged.AppendBinary(Buffer.from('no zlib data'));
  assert.equal(compression.DecompressBd(damaged), false);
  assert.equal(damaged.GetBinary().toString(), 'no zlib data');

  compression.Charset = 'windows-1252';
  assert.equal(compression.CompressString('中').length, 0);
  assert.match(compression.LastErrorText, /Character encoding conversion failed/);
});

test('data may come in pieces cut anywhere, also as encoded text', () => {
  const compression = new Compression();
  const cut = (whole, sizes) => {
    const pieces = [];
    for (let i = 0, from = 0; from < whole.length; from += sizes[i++ % sizes.length])
      pieces.push(whole.slice(from, from + sizes[i % sizes.length]));
    return pieces;
  };
  const feed = (name, pieces) => [
    ...pieces.map((piece, i) => {
      const result = compression[(i ? 'More' : 'Begin') + name](piece);
      assert.ok(compression.LastMethodSuccess, compression.LastErrorText);
      return result;
    }), compression['End' + name]()];

  for (const algorithm of ['deflate', 'zlib', 'bz2', 'ppmd', 'none']) {
    compression.Algorithm = algorithm;
    const packed = Buffer.concat(feed('CompressBytes', cut(bytes, [1000])));
    assert.deepEqual(compression.DecompressBytes(packed), bytes);
    assert.deepEqual(Buffer.concat(feed('DecompressBytes', cut(packed, [7, 1, 500]))), bytes);
    assert.ok(feed('DecompressString', cut(packed, [11])).join('') === text, algorithm);
    for (const mode of ['base64', 'base64url', 'base64_mime', 'hex']) {
      compression.EncodingMode = mode;
      const encoded = feed('CompressStringENC', cut([...text], [1001]).map((part) => part.join(''))).join('');
      assert.ok(compression.DecompressStringENC(encoded) === text, algorithm + mode);
      // Line ends belong to no group of characters.
      const lines = encoded.replace(/(.{61})/g, '$1\r\n');
      assert.ok(feed('DecompressStringENC', cut(lines, [5, 2, 333])).join('') === text, algorithm + mode);
      assert.deepEqual(Buffer.concat(feed('DecompressBytesENC', cut(lines, [62]))), bytes);
    }
  }
  // Escapes and the blanks within lines stay whole too, and a codec may have to wait for its first byte.
  for (const mode of ['qp', 'url', 'base64']) {
    compression.EncodingMode = mode;
    compression.Algorithm = 'ppmd';
    assert.ok(feed('DecompressStringENC', cut(compression.CompressStringENC(text), [2])).join('') === text, mode);
  }
  compression.Algorithm = 'none';
  for (const [charset, hex] of [['bom-utf-8', 'efbbbf61e8a1a8'], ['utf-16be', 'feff00618868'], ['shift_jis', '61955c']]) {
    compression.Charset = charset;
    assert.equal(Buffer.concat(feed('CompressString', ['a', '表'])).toString('hex'), hex);
    assert.equal(feed('DecompressString', cut(Buffer.from(hex, 'hex'), [1])).join(''), 'a表');
  }
  compression.Algorithm = 'lzw';
  assert.equal(compression.BeginCompressBytes(bytes).length, 0);
  assert.match(compression.LastErrorText, /LZW begin\/more\/end not implemented yet\./);
  const fresh = new Compression();
  fresh.Algorithm = 'deflate';
  // Damaged data stay refused. These go back to before their start.
  const damaged = zlib.deflateRawSync('abcdef', { dictionary: Buffer.from('abcdef') });
  for (const method of ['BeginDecompressBytes', 'MoreDecompressBytes', 'MoreDecompressBytes']) {
    assert.equal(fresh[method](damaged).length, 0);
    assert.equal(fresh.LastMethodSuccess, false);
  }
  assert.equal(fresh.EndCompressBytes().length, 0);
  assert.match(fresh.LastErrorText, /Deflate not initialized\./);
  // An open stream survives another algorithm's work, and ends only once.
  fresh.Algorithm = 'zlib';
  const start = fresh.BeginCompressBytes(bytes);
  fresh.Algorithm = 'bz2';
  assert.deepEqual(fresh.DecompressBytes(fresh.CompressBytes(bytes)), bytes);
  fresh.Algorithm = 'zlib';
  assert.deepEqual(zlib.inflateSync(Buffer.concat([start, fresh.EndCompressBytes()])), bytes);
  assert.equal(fresh.EndCompressBytes().length, 0);
  assert.equal(fresh.LastMethodSuccess, true);
});

test('streams are compressed from any source to any sink', async (t) => {
  const at = folder(t), compression = new Compression(), big = Buffer.alloc(2e6, bytes);
  fs.writeFileSync(at('data'), big);
  for (const algorithm of ['deflate', 'zlib', 'bz2', 'ppmd', 'none']) {
    compression.Algorithm = algorithm;
    const stream = new Stream();
    Object.assign(stream, { SourceFile: at('data'), SinkFile: at('packed') });
    assert.ok(compression.CompressStream(stream), compression.LastErrorText);
    assert.ok(compression.DecompressBytes(fs.readFileSync(at('packed'))).equals(big));
    assert.equal(compression.CompressStream(stream), false);
    assert.match(compression.LastErrorText, /Stream already running\./);
    stream.Reset();
    Object.assign(stream, { SourceFile: at('packed'), SinkFile: at('back') });
    assert.ok(compression.DecompressStream(stream), compression.LastErrorText);
    assert.ok(fs.readFileSync(at('back')).equals(big));
    if (algorithm === 'none') continue;
    fs.truncateSync(at('packed'), fs.statSync(at('packed')).size - 1);
    stream.Reset();
    Object.assign(stream, { SourceFile: at('packed'), SinkFile: at('back') });
    assert.equal(compression.DecompressStream(stream), false);
    assert.match(compression.LastErrorText, /cut off/);
  }

  // What becomes nothing replaces a file, too.
  compression.Algorithm = 'zlib';
  const nothing = Object.assign(new Stream(), { SinkFile: at('back') });
  nothing.SetSourceBytes(zlib.deflateSync(''));
  assert.ok(compression.DecompressStream(nothing), compression.LastErrorText);
  assert.equal(fs.statSync(at('back')).size, 0);

  // The program feeds one end and drains the other while a task runs.
  const feeder = new Stream(), stream = new Stream(), drain = new Stream();
  assert.ok(feeder.SetSinkStream(stream) && drain.SetSourceStream(stream));
  const task = compression.CompressStreamAsync(stream), ended = new Promise((done) => task.Run(done));
  for (let i = 0; i < big.length; i += 1e5) assert.ok(feeder.WriteBytes(big.subarray(i, i + 1e5)));
  feeder.WriteClose();
  const packed = [];
  while (!drain.EndOfStream) packed.push(drain.ReadBytes());
  await ended;
  assert.ok(task.GetResultBool() && zlib.inflateSync(Buffer.concat(packed)).equals(big));

  // What is read is not emptied first.
  const self = path.join(fs.mkdtempSync(path.join(os.tmpdir(), 'self-')), 'file');
  fs.writeFileSync(self, big);
  assert.equal(compression.CompressStream(Object.assign(new Stream(), { SourceFile: self, SinkFile: self })), false);
  assert.ok(fs.readFileSync(self).equals(big));
  fs.rmSync(path.dirname(self), { recursive: true });

  // A failure ends the sink too: nobody waits for more.
  for (const [algorithm, method, message] of [['lzw', 'CompressStream', /LZW begin/], ['zlib', 'DecompressStream', /inflate/]]) {
    compression.Algorithm = algorithm;
    const failing = new Stream();
    failing.SetSourceBytes(Buffer.from('no zlib data'));
    assert.equal(compression[method](failing), false);
    assert.match(compression.LastErrorText, message);
    assert.equal(failing.ReadBytes().length, 0);
  }
  // Few bytes of bzip2 may become gigabytes: what some gave goes on before the next ones come.
  compression.Algorithm = 'bz2';
  const half = new Stream();
  half.SetSourceBytes(Buffer.concat([compression.CompressBytes(bytes), compression.CompressBytes(bytes).fill(0, 50)]));
  assert.equal(compression.DecompressStream(half), false);
  assert.ok(half.ReadBytes().equals(bytes));
});

test('data that are cut off are refused', () => {
  const compression = new Compression(), unix = new UnixCompress();
  for (const algorithm of ['deflate', 'zlib', 'bz2', 'ppmd']) {
    compression.Algorithm = algorithm;
    const packed = compression.CompressBytes(bytes);
    for (const size of [1, 7, packed.length >> 1, packed.length - 1]) {
      const part = packed.subarray(0, size);
      assert.deepEqual([compression.DecompressBytes(part).length, compression.LastMethodSuccess], [0, false], `${algorithm} ${size}`);
      compression.BeginDecompressBytes(part);
      assert.deepEqual([compression.EndDecompressBytes().length, compression.LastMethodSuccess], [0, false], `${algorithm} ${size}`);
    }
  }
  // A checksum ends zlib streams.
  compression.Algorithm = 'zlib';
  const damaged = zlib.deflateSync(bytes);
  damaged[damaged.length - 1] ^= 1;
  compression.BeginDecompressBytes(damaged);
  assert.deepEqual([compression.EndDecompressBytes().length, compression.LastMethodSuccess], [0, false]);
  // LZW has no end: it tells when a code is cut. Whole ones of every length pass.
  compression.Algorithm = 'lzw';
  for (let size = 1; size < 5000; size += size < 600 ? 1 : 97) {
    const part = bytes.subarray(0, size);
    assert.deepEqual(unix.UncompressMemory(unix.CompressMemory(part)), part);
    assert.deepEqual(compression.DecompressBytes(compression.CompressBytes(part)), part);
  }
  const packed = unix.CompressMemory(bytes);
  const refused = Array.from({ length: 64 }, (_, i) => unix.UncompressMemory(packed.subarray(0, 5000 + i)).length === 0);
  assert.ok(refused.filter(Boolean).length >= 32, refused.join());
  // What its writer has flushed can be read before it ends.
  compression.Algorithm = 'deflate';
  assert.deepEqual(compression.DecompressBytes(zlib.deflateRawSync(bytes, { finishFlush: zlib.constants.Z_SYNC_FLUSH })), bytes);
});

test('Gzip writes what is set, not what it has read or written before', (t) => {
  const at = folder(t), gzip = new Gzip(), other = new Gzip();
  const headerOf = (packed) => {
    assert.ok(other.ExamineMemory(packed));
    return [other.Filename, other.Comment, other.ExtraData.length, packed.readUInt32LE(4)];
  };
  const theirs = Object.assign(new Gzip(), { Filename: 'theirs', Comment: 'secret', ExtraData: Buffer.alloc(4), LastModStr: 'Fri, 18 Dec 2026 01:23:45 +0100' });
  const packed = theirs.CompressMemory(bytes);
  assert.deepEqual(gzip.UncompressMemory(packed), bytes);
  assert.deepEqual([gzip.Filename, gzip.Comment, gzip.ExtraData.length, gzip.LastModStr], ['theirs', 'secret', 4, theirs.LastModStr]);
  assert.deepEqual(headerOf(gzip.CompressMemory(bytes)), ['', '', 0, 0]);
  fs.writeFileSync(at('Anna, salary'), bytes);
  gzip.Comment = 'mine';
  assert.equal(headerOf(gzip.CompressFileToMem(at('Anna, salary')))[0], 'Anna, salary');
  assert.equal(gzip.Filename, 'Anna, salary');
  assert.deepEqual(headerOf(gzip.CompressMemory(bytes)), ['', 'mine', 0, 0]);
});

test('Gzip keeps what headers say', (t) => {
  const at = folder(t), gzip = new Gzip();
  fs.writeFileSync(at('a.txt'), bytes);
  fs.utimesSync(at('a.txt'), 1e9, 1e9);
  gzip.Comment = 'Größe';
  gzip.ExtraData = Buffer.from('AB\x02\x00xy', 'latin1');
  fs.mkdirSync(at('out'));
  assert.ok(gzip.CompressFile(at('a.txt'), at('out')));
  assert.equal(gzip.Filename, 'a.txt');
  assert.deepEqual(zlib.gunzipSync(fs.readFileSync(at('out/a.txt.gz'))), bytes);
  assert.match(run('gzip', ['-lvN', at('out/a.txt.gz')]).toString(), /a\.txt/);

  const other = new Gzip();
  assert.ok(other.ExamineFile(at('out/a.txt.gz')));
  assert.deepEqual([other.Filename, other.Comment, other.ExtraData.length], ['a.txt', 'Größe', 6]);
  assert.equal(other.GetDt().GetAsUnixTime(false), 1e9);
  assert.ok(other.UncompressFile(at('out/a.txt.gz'), at('out')));
  assert.deepEqual(fs.readFileSync(at('out/a.txt')), bytes);
  assert.equal(fs.statSync(at('out/a.txt')).mtimeMs, 1e12);

  assert.equal(other.CompressFile(at('missing'), at('new')), false);
  assert.equal(other.Filename, 'a.txt');

  other.LastModStr = 'Fri, 18 Dec 2026 01:23:45 +0100';
  assert.equal(other.CompressMemory(bytes).readUInt32LE(4), Date.parse('2026-12-18T00:23:45Z') / 1000);
  other.ExtraData = Buffer.alloc(65536);
  assert.equal(other.CompressMemory(bytes).length, 0);
  other.ExtraData = Buffer.alloc(0);
  assert.equal(new Gzip().CompressMemory(Buffer.alloc(0)).toString('hex'), '1f8b080000000000000b03000000000000000000');
  assert.equal(other.CompressString('café', 'shift_jis').length, 0);  // it would come back as "cafe"
  assert.equal(other.UncompressStringENC(other.CompressStringENC(text, 'utf-16', 'hex'), 'utf-16', 'hex'), text);
  assert.equal(other.InflateStringENC(other.DeflateStringENC(text, 'utf-8', 'base64'), 'utf-8', 'base64'), text);
  assert.equal(other.InflateStringENC(other.DeflateStringENC(text, 'utf-8', 'hex').slice(0, -8), 'utf-8', 'hex'), null);
});

test('Gzip reads members behind each other and refuses damaged ones', (t) => {
  const at = folder(t), gzip = new Gzip();
  const member = zlib.gzipSync(bytes), two = Buffer.concat([Buffer.from('...'), member, zlib.gzipSync('end')]);
  assert.deepEqual(gzip.UncompressMemory(Buffer.concat([two, Buffer.alloc(600)])), Buffer.concat([bytes, Buffer.from('end')]));
  assert.deepEqual(gzip.UncompressMemory(Buffer.concat([member, Buffer.from('PK')])), bytes);
  // What follows other bytes may look like a member and be none.
  const noMember = Buffer.from('1f8b0800000000000003ffffff', 'hex');
  const wrongMethod = Buffer.from('1f8b07000000000000ff', 'hex');
  for (const rest of [[noMember], [wrongMethod, noMember]])
    assert.deepEqual(gzip.UncompressMemory(Buffer.concat([member, Buffer.from('more'), ...rest])), bytes);
  const changed = Buffer.from(member);
  changed[changed.length - 6] ^= 1;
  fs.writeFileSync(at('good'), 'good');
  for (const [data, message] of [
    [member.subarray(0, -9), /cut off/], [member.subarray(0, -8), /End of stream encountered prior to CRC32/],
    [changed, /do not match/], [Buffer.concat([member, changed]), /do not match/],
    [Buffer.from('PK\x03\x04'), /This is a zip archive, not a GZIP\./], [Buffer.alloc(0), /Failed to get 1st gzip/],
    [Buffer.from('1f8b0900000000000000', 'hex'), /Invalid GZip compression method/]]) {
    assert.equal(gzip.UncompressMemory(data).length, 0);
    assert.match(gzip.LastErrorText, message);
    assert.equal(gzip.UncompressMemToFile(data, at('good')), false);
    assert.equal(fs.readFileSync(at('good'), 'utf8'), 'good');
  }
  // Without an output path the name comes from the data, but never a folder.
  const here = process.cwd();
  process.chdir(path.dirname(at('x')));
  try {
    gzip.Filename = '..\\../evil/named.txt';
    assert.ok(gzip.UncompressMemToFile(gzip.CompressMemory(bytes), ''));
    assert.deepEqual(fs.readFileSync(at('named.txt')), bytes);
    fs.writeFileSync(at('plain.gz'), member);
    assert.ok(gzip.UncompressFile(at('plain.gz'), ''));
    assert.deepEqual(fs.readFileSync(at('plain')), bytes);
  } finally {
    process.chdir(here);
  }
});

test('XFDL forms become XML', () => {
  const gzip = new Gzip(), xml = '<?xml version="1.0" encoding="UTF-8"?><a>é</a>';
  const block = (part) => {
    const data = zlib.deflateSync(part), lengths = Buffer.alloc(4);
    lengths.writeUInt16BE(data.length);
    lengths.writeUInt16BE(part.length, 2);
    return Buffer.concat([lengths, data]);
  };
  const whole = Buffer.from(xml), blocks = Buffer.concat([block(whole.subarray(0, 20)), block(whole.subarray(20))]);
  assert.equal(gzip.XfdlToXml(`application/x-xfdl;content-encoding="asc-gzip"\n${blocks.toString('base64')}`), xml);
  assert.equal(gzip.XfdlToXml(`application/vnd.xfdl\n${zlib.gzipSync(xml).toString('base64')}`), xml);
  assert.equal(gzip.XfdlToXml(`asc-gzip\n${Buffer.from([0, 1, 0, 0, 7]).toString('base64')}`), null);
  for (const charset of ['utf8', 'latin1'])
    assert.equal(gzip.XfdlToXml(`application/vnd.xfdl\n${zlib.gzipSync(Buffer.from('<a>für</a>', charset)).toString('base64')}`), '<a>für</a>');
  const cutOff = block(whole).subarray(0, -9);
  cutOff.writeUInt16BE(cutOff.length - 4);
  assert.equal(gzip.XfdlToXml(`asc-gzip\n${cutOff.toString('base64')}`), null);
});

test('Bz2 and UnixCompress work with the programs known for them', async (t) => {
  const at = folder(t), bz2 = new Bz2(), unix = new UnixCompress();
  fs.writeFileSync(at('data.txt'), bytes);
  const packed = bz2.CompressMemory(bytes);
  for (const data of [bytes, Buffer.alloc(0)])
    assert.deepEqual(run('bzip2', ['-dc'], { input: bz2.CompressMemory(data) }), data);
  assert.ok(bz2.CompressFile(at('data.txt'), at('data.bz2')) && bz2.UncompressFile(at('data.bz2'), at('data.bz2')));
  assert.deepEqual(fs.readFileSync(at('data.bz2')), bytes);
  assert.deepEqual(bz2.UncompressMemory(run('bzip2', ['-c', at('data.txt')])), bytes);
  assert.equal(bz2.UncompressMemToFile(packed.subarray(0, -5), at('data.bz2')), false);
  assert.deepEqual(fs.readFileSync(at('data.bz2')), bytes);

  fs.mkdirSync(at('out'));
  assert.ok(unix.CompressFile(at('data.txt'), at('out')));
  assert.deepEqual(run('uncompress', ['-c', at('out/data.txt.Z')]), bytes);
  assert.ok(unix.UncompressFile(at('out/data.txt.Z'), at('out')));
  assert.deepEqual(fs.readFileSync(at('out/data.txt')), bytes);
  assert.equal(unix.UncompressString(unix.CompressString(text, 'utf-8'), 'utf-8'), text);
  assert.equal(unix.CompressMemory(Buffer.alloc(0)).toString('hex'), '1f9d90');
  assert.equal(unix.UncompressMemory(Buffer.from('1f9d90', 'hex')).length, 0);
  assert.equal(unix.LastMethodSuccess, true);

  fs.writeFileSync(at('wrong.Z'), zlib.gzipSync(bytes));
  assert.ok(unix.UncompressFile(at('wrong.Z'), at('right')));
  assert.deepEqual(fs.readFileSync(at('right')), bytes);
  assert.match(unix.LastErrorText, /Invalid compressed data \(6\)[^]*Successfully ungzipped data\./);
  assert.equal(unix.UncompressMemory(Buffer.from('neither')).length, 0);
});

test('progress is told, and an abort leaves files alone', (t) => {
  const at = folder(t), big = Buffer.alloc(3e6, bytes);
  fs.writeFileSync(at('big'), big);
  const calls = [[new Gzip(), 'CompressFile'], [new Bz2(), 'CompressFile'], [new UnixCompress(), 'CompressFile'],
    [new Compression(), 'CompressFile']];
  for (const [object, method] of calls) {
    const percents = [];
    object.PercentDone = (percent) => (percents.push(percent), false);
    assert.ok(object[method](at('big'), at('packed')));
    assert.ok(percents.length > 5 && percents.at(-1) === 100, `${object.constructor.name} ${percents}`);
    object.PercentDone = (percent) => percent > 30;
    assert.equal(object[method](at('big'), at('big')), false);
    assert.ok(fs.readFileSync(at('big')).equals(big));
  }

  const toStream = () => Object.assign(new Stream(), { SourceFile: at('big'), SinkFile: at('packed') });
  for (const algorithm of ['deflate', 'zlib', 'bz2', 'ppmd', 'none']) {
    for (const [method, input] of [['CompressBytes', () => big], ['BeginCompressBytes', () => big], ['CompressStream', toStream]]) {
      const compression = new Compression(), percents = [];
      compression.Algorithm = algorithm;
      compression.PercentDone = (percent) => (percents.push(percent), false);
      compression[method](input());
      assert.ok(compression.LastMethodSuccess && percents.length > 2 && percents.at(-1) === 100, `${algorithm} ${method} ${percents}`);
      for (const stop of [{ PercentDone: (percent) => percent > 30 }, { AbortCheck: () => true, HeartbeatMs: 1 }]) {
        const stopped = Object.assign(new Compression(), { Algorithm: algorithm }, stop);
        stopped[method](input());
        assert.equal(stopped.LastMethodSuccess, false, `${algorithm} ${method}`);
      }
    }
  }
});

test('tasks compress while the program goes on', async () => {
  const gzip = new Gzip(), compression = new Compression();
  const finished = (task) => new Promise((done) => task.Run(() => done(task)));
  const [packed, encoded] = await Promise.all(
    [gzip.CompressMemoryAsync(bytes), compression.BeginCompressBytesENCAsync(bytes)].map(finished));
  assert.deepEqual(zlib.gunzipSync(packed.GetResultBytes()), bytes);
  const rest = await finished(compression.EndCompressBytesENCAsync());
  const whole = encoded.GetResultString() + rest.GetResultString();
  assert.deepEqual(compression.DecompressBytesENC(whole), bytes);

  // Tasks that want the same objects in another order don't wait for each other.
  compression.Algorithm = 'none';
  const shared = Array.from({ length: 20 }, () => [new BinData(), new StringBuilder()]);
  await Promise.all(shared.flatMap(([data, builder]) => Array.from({ length: 20 }, () =>
    [compression.CompressBdAsync(data), compression.CompressSbAsync(builder, data),
      compression.DecompressSbAsync(data, builder)].map(finished)).flat()));
});
