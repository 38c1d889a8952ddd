'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { execFileSync } = require('node:child_process');
const { after, test } = require('node:test');
const { BinData, Charset, Compression, FileAccess, Stream, StringBuilder, TaskChain, Vedor2 } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'stream-'));
after(() => fs.rmSync(folder, { recursive: true }));
const file = (name, content) => {
  const full = path.join(folder, name);
  if (content !== undefined) fs.writeFileSync(full, content);
  return full;
};
const stream = (settings) => Object.assign(new Stream(), settings);
const source = (bytes, settings) => {
  const made = stream(settings);
  assert.ok(made.SetSourceBytes(Buffer.from(bytes)));
  return made;
};
const run = (task) => new Promise((done) => task.Run(() => done(task)));
const data = Buffer.from(Array.from({ length: 200_000 }, (_, i) => (i * 7919) >> 5));

test('a run copies a file, and tells how far it is', () => {
  const events = [];
  const copy = stream({ SourceFile: file('in', data), SinkFile: file('out', 'old'), ProgressInfo: (name, value) => events.push(`${name} ${value}`) });
  assert.equal(copy.Length, 200_000);
  assert.ok(copy.RunStream());
  assert.deepEqual(fs.readFileSync(copy.SinkFile), data);
  assert.deepEqual([copy.NumReceived, copy.NumSent, copy.EndOfStream], [200_000, 200_000, true]);
  assert.deepEqual(events, ['stream starting', 'stream finished', 'success 1']);

  // The source has ended until a reset; an empty source leaves an empty file.
  assert.ok(copy.RunStream());
  assert.equal(fs.statSync(copy.SinkFile).size, 200_000);
  copy.Reset();
  copy.SourceFilePartSize = 65_536;
  copy.SourceFilePart = 3;
  assert.equal(copy.Length32, 200_000 - 3 * 65_536);
  assert.ok(copy.RunStream());
  assert.deepEqual(fs.readFileSync(copy.SinkFile), data.subarray(3 * 65_536));
  copy.SourceFilePartSize = 2 ** 32 + 1;
  assert.equal(copy.SourceFilePartSize, 2 ** 32 + 1);
  copy.SourceFilePartSize = 65_536;
  copy.Reset();
  copy.SourceFilePart = 4;
  assert.ok(copy.RunStream());
  assert.equal(fs.statSync(copy.SinkFile).size, 0);
  copy.Reset();
  copy.SourceFile = file('missing');
  fs.writeFileSync(copy.SinkFile, 'kept');
  assert.equal(copy.RunStream(), false);
  assert.equal(fs.readFileSync(copy.SinkFile, 'latin1'), 'kept');
  assert.deepEqual([copy.ReadFailReason, /No such file/.test(copy.LastErrorText)], [4, true]);
});

test('a run does not empty the file that it reads, whatever its name', () => {
  const own = file('own', data);
  fs.symlinkSync(own, file('link'));
  for (const SinkFile of [own, file('link')]) {
    const copy = stream({ SourceFile: own, SinkFile });
    assert.equal(copy.RunStream(), false);
    assert.match(copy.LastErrorText, /same file/);
    assert.deepEqual(fs.readFileSync(own), data);
  }
});

test('a new file takes the place of the old one', () => {
  // Whoever has the old file open keeps it; permissions stay, links are followed.
  const old = file('old', 'old content'), link = file('to-old');
  fs.chmodSync(old, 0o640);
  fs.symlinkSync(old, link);
  const open = fs.openSync(old), writer = stream({ SinkFile: link });
  assert.ok(writer.SetSourceString('new', 'utf-8') && writer.RunStream());
  assert.equal(fs.readFileSync(open, 'utf8'), 'old content');
  fs.closeSync(open);
  assert.equal(fs.readFileSync(old, 'utf8'), 'new');
  assert.equal(fs.statSync(old).mode & 0o777, 0o640);
  assert.ok(fs.lstatSync(link).isSymbolicLink());
});

test('each task copies between the files of its call', async () => {
  const copy = stream(), names = ['one', 'two', 'three'], tasks = names.map((name) => {
    Object.assign(copy, { SourceFile: file(name, name), SinkFile: file(`${name}.copy`) });
    return copy.RunStreamAsync();
  });
  assert.equal(copy.Length, 5);
  for (const task of tasks) assert.ok((await run(task)).GetResultBool(), task.ResultErrorText);
  assert.deepEqual(names.map((name) => fs.readFileSync(file(`${name}.copy`), 'utf8')), names);

  const written = stream({ SourceFile: file('one'), SinkFile: file('written') });
  assert.ok(written.WriteString('by hand') && written.WriteClose() && !written.RunStream());
  assert.equal(fs.readFileSync(written.SinkFile, 'utf8'), 'by hand');
});

test('reads of every kind find what the one before left', () => {
  const text = source('abcENDxyz\r\nlast line');
  assert.equal(text.ReadUntilMatch('END'), 'abcEND');
  assert.equal(String(text.ReadNBytes(2)), 'xy');
  assert.equal(text.ReadNBytes(-1).length, 0);
  assert.ok(text.DataAvailable);
  assert.equal(text.ReadToCRLF(), 'z\r\n');
  assert.equal(text.ReadToCRLF(), 'last line');
  assert.deepEqual([text.EndOfStream, text.ReadToCRLF(), text.LastMethodSuccess], [true, null, false]);
  assert.deepEqual([text.ReadBytes().length, text.LastMethodSuccess], [0, true]);

  // A file that was read to its end is closed.
  const whole = stream({ SourceFile: file('small', 'text') });
  assert.deepEqual([whole.ReadString(), whole.Length], ['text', 0]);
  const open = fs.readdirSync('/proc/self/fd').map((fd) => { try { return fs.readlinkSync(`/proc/self/fd/${fd}`); } catch { return ''; } });
  assert.ok(!open.includes(whole.SourceFile));

  const chunks = stream({ SourceFile: file('in', data.subarray(0, 150_000)) });
  assert.deepEqual([1, 2, 3, 4].map(() => chunks.ReadBytes().length), [65_536, 65_536, 18_928, 0]);
  const bytes = new BinData(), builder = new StringBuilder();
  assert.ok(source([1, 171]).ReadBd(bytes) && source('é').ReadSb(builder));
  assert.deepEqual([bytes.GetEncoded('hex'), builder.GetAsString(), source([1, 171]).ReadBytesENC('hex')], ['01AB', 'é', '01AB']);
});

test('text comes and goes in its charset, in whole characters', () => {
  for (const charset of ['utf-8', 'utf-16le', 'shift_jis']) {
    const name = file('text');
    const writer = stream({ SinkFile: name, StringCharset: charset });
    const text = 'a漢字か\r\nb'.repeat(20);
    assert.ok(writer.WriteString(text) && writer.WriteClose());
    assert.equal(writer.WriteString('x'), false);
    assert.deepEqual([writer.WriteFailReason, writer.IsWriteClosed], [3, true]);
    const reader = stream({ SourceFile: name, StringCharset: charset, DefaultChunkSize: 1 });
    let read = '';
    while (!reader.EndOfStream) read += reader.ReadString();
    assert.equal(read, text, charset);
    assert.equal(stream({ SourceFile: name, StringCharset: charset }).ReadToCRLF(), 'a漢字か\r\n');
  }
  const marked = stream({ StringBom: true });
  assert.ok(marked.SetSourceString('Ab', 'utf-16le'));
  assert.equal(marked.ReadBytesENC('hex'), 'FFFE41006200');
  // Its source has ended: nobody would read another one.
  for (const next of [() => marked.SetSourceString('x', 'utf-8'), () => marked.SetSourceBytes(Buffer.from('x')),
    () => marked.SetSourceStream(stream({})), () => stream({}).SetSinkStream(marked)]) assert.equal(next(), false);
  assert.equal(marked.SetSourceString('x', 'utf-8'), false);
  assert.match(marked.LastErrorText, /Call Reset/);
  marked.Reset();
  assert.ok(marked.SetSourceString('x', 'utf-8'));
  assert.equal(marked.ReadString(), 'x');
});

test('a long text keeps its charset through all pieces', () => {
  const name = file('long'), japanese = '日本語の本文 and ASCII\r\n'.repeat(8000), korean = '한국어 본문 and ASCII\r\n'.repeat(8000);
  for (const [charset, text] of [['iso-2022-jp', japanese], ['utf-7', japanese], ['utf-16', japanese], ['iso-2022-kr', korean]]) {
    assert.ok(new Charset().WriteStringToFile(text, name, charset));
    // The mark says another byte order than the name.
    if (charset === 'utf-16') fs.writeFileSync(name, Buffer.from(`\uFEFF${text}`, 'utf16le').swap16());
    const reader = stream({ SourceFile: name, StringCharset: charset });
    let read = '';
    while (!reader.EndOfStream) read += reader.ReadString();
    assert.ok(read === text, charset);
  }
  const lines = stream({ SourceFile: name, StringCharset: 'iso-2022-kr' });
  for (let i = 0; i < 2; ++i) assert.equal(lines.ReadToCRLF(), '한국어 본문 and ASCII\r\n');
});

test('a sink file can be read while it grows, and leaves a file alone that somebody has locked', () => {
  for (const round of [1, 2]) {
    const writer = stream({ SinkFile: file('grows') });
    assert.ok(writer.WriteString('so far'));
    assert.equal(new FileAccess().ReadEntireTextFile(writer.SinkFile, 'utf-8'), 'so far', `round ${round}`);
  }
  const owner = Object.assign(new FileAccess(), { LockFileOnOpen: true });
  assert.ok(owner.OpenForReadWrite(file('locked', 'old')));
  const writer = stream({ SinkFile: file('locked') });
  assert.deepEqual([writer.WriteString('new'), writer.WriteFailReason], [false, 4]);
  assert.ok(owner.FileWrite(Buffer.from('OLD')));
  owner.FileClose();
  assert.equal(fs.readFileSync(file('locked'), 'latin1'), 'OLD');
});

test('linked streams carry a run to its reader', async () => {
  const from = stream({ SourceFile: file('in', data) }), to = new Stream();
  assert.ok(from.SetSinkStream(to));
  const done = run(from.RunStreamAsync());
  const parts = [];
  while (!to.EndOfStream) parts.push(to.ReadBytes());
  assert.deepEqual(Buffer.concat(parts), data);
  assert.ok((await done).GetResultBool());
});

test('the length of a pipe is told at once, also while it is read', async () => {
  const pipe = file('pipe');
  execFileSync('mkfifo', [pipe], { env: { ...process.env, LD_PRELOAD: '' } });
  const reader = stream({ SourceFile: pipe });
  assert.equal(reader.Length, 0); // nobody writes yet
  const done = run(reader.ReadStringAsync());
  const writer = await fs.promises.open(pipe, 'w');
  await writer.write('one');
  assert.equal(reader.Length, 0);
  await writer.close();
  assert.equal((await done).GetResultString(), 'one');
});

test('a program feeds and drains a stream that runs', async () => {
  const runner = stream({ SinkFile: file('fed') });
  const task = Object.assign(runner.RunStreamAsync(), { KeepProgressLog: true }), done = run(task);
  while (!task.ProgressLogSize) await new Promise((next) => setTimeout(next, 1)); // the run is yet to start
  for (let i = 0; i < 50; ++i) assert.ok(runner.WriteBytes(data.subarray(i * 4000, (i + 1) * 4000)));
  assert.ok(runner.WriteClose());
  assert.ok((await done).GetResultBool());
  assert.deepEqual(fs.readFileSync(runner.SinkFile), data);
});

test('a program reads all that a run left for it, also when the run has ended', async () => {
  for (let round = 0; round < 20; ++round) {
    const runner = stream({ SourceFile: file('in', data) });
    const task = Object.assign(runner.RunStreamAsync(), { KeepProgressLog: true }), done = run(task);
    while (!task.ProgressLogSize) await new Promise((next) => setImmediate(next));
    const parts = [runner.ReadNBytes(10)];
    if (round % 2) await done;
    while (!runner.EndOfStream) parts.push(runner.ReadBytes());
    assert.deepEqual(Buffer.concat(parts), data);
    assert.ok((await done).GetResultBool());
  }
});

test('waits end by time, by the reason that they say, or when they are cancelled', async () => {
  const link = new Stream(), empty = new Stream();
  link.SetSinkStream(empty);
  empty.ReadTimeoutMs = 50;
  empty.ReadBytes();
  assert.deepEqual([empty.LastMethodSuccess, empty.ReadFailReason], [false, 1]);
  assert.ok(link.WriteString('late'));
  assert.deepEqual([empty.ReadNBytes(5).length, empty.ReadNBytesENC(5, 'hex')], [0, null]);
  assert.equal(empty.ReadString(), 'late'); // a time-out loses nothing

  const nothing = stream({ ReadTimeoutMs: 0 });
  nothing.ReadBytes();
  assert.deepEqual([nothing.ReadFailReason, /No stream source\./.test(nothing.LastErrorText)], [5, true]);

  const waiting = stream({ SinkFile: file('never') });
  const task = waiting.RunStreamAsync(), done = run(task);
  setTimeout(() => task.Cancel(), 50);
  await done;
  assert.deepEqual([task.GetResultBool(), waiting.ReadFailReason], [false, 2]);
});

test('a task has the stream that it runs from the call on', async () => {
  const crypt = Object.assign(new Vedor2(), { SecretKey: Buffer.alloc(32, 1), IV: Buffer.alloc(16, 2) });
  const zlib = Object.assign(new Compression(), { Algorithm: 'zlib' }), chain = new TaskChain();
  const decrypt = (bytes) => crypt.DecryptBytes(bytes);
  const forms = [
    [(runner) => runner.RunStreamAsync(), (bytes) => bytes],
    [(runner) => zlib.CompressStreamAsync(runner), (bytes) => zlib.DecompressBytes(bytes)],
    [(runner) => crypt.EncryptStreamAsync(runner), decrypt],
    [(runner) => (chain.Append(crypt.EncryptStreamAsync(runner)), chain), decrypt],
  ];
  for (const [make, undo] of forms) {
    // No worker is free until the program has written.
    const gates = Array.from({ length: Number(process.env.UV_THREADPOOL_SIZE || 4) }, () => new Stream());
    const waiting = gates.map((gate) => {
      const reader = stream({ ReadTimeoutMs: 60_000 });
      gate.SetSinkStream(reader);
      return run(reader.ReadBytesAsync());
    });
    const runner = new Stream(), done = run(make(runner));
    assert.ok(runner.WriteBytes(data), runner.LastErrorText);
    runner.WriteClose();
    for (const gate of gates) gate.WriteClose();
    const parts = [];
    while (!runner.EndOfStream) parts.push(runner.ReadBytes());
    assert.ok(undo(Buffer.concat(parts)).equals(data));
    await Promise.all([done, ...waiting]);
  }
});
