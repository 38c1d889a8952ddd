'use strict';
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const dgram = require('node:dgram');
const fs = require('node:fs');
const net = require('node:net');
const os = require('node:os');
const path = require('node:path');
const { once } = require('node:events');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { BinData, Socket, StringBuilder } = require('../..');
const { freePort, serve, startServer } = require('./servers');

const run = (task) => new Promise((done) => task.Run(() => done(task)));
const ok = (socket, result) => (assert.ok(result, socket.LastErrorText), result);

// A peer that does what it is told, one JSON line at a time: it sends pieces (as hex, a moment apart), ends or resets the
// connection. What is no such line it keeps, and tells at the end.
const startPeer = (t) => serve(t, () => net.createServer({ noDelay: true }, (socket) => {
  let heard = Buffer.alloc(0);
  socket.on('error', () => {});
  socket.on('close', () => tell(heard.toString('hex')));
  socket.on('data', async (bytes) => {
    heard = Buffer.concat([heard, bytes]);
    const lineEnd = heard.indexOf('\n');
    if (heard[0] !== 0x7B || lineEnd < 0) return;
    const { send = [], gap = 20, end, reset } = JSON.parse(heard.subarray(0, lineEnd));
    heard = heard.subarray(lineEnd + 1);
    for (const piece of send) {
      socket.write(Buffer.from(piece, 'hex'));
      await new Promise((done) => setTimeout(done, gap));
    }
    if (end) socket.end();
    if (reset) socket.resetAndDestroy();
  });
}));
const connected = (port, settings) => {
  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 5000, ...settings });
  ok(socket, socket.Connect('127.0.0.1', port, false, 5000));
  return socket;
};
const hex = (pieces) => pieces.map((piece) => Buffer.from(piece).toString('hex'));
const ask = (socket, pieces, more) => ok(socket, socket.SendString(`${JSON.stringify({ send: hex(pieces), ...more })}\n`));

test('every form of receiving takes its part and leaves the rest to the next', async (t) => {
  const { port } = await startPeer(t);
  const socket = connected(port);
  const bytes = new BinData(), text = new StringBuilder();
  text.Append('x');
  ask(socket, ['220 ready\r', '\n25', '0 ok\r\nab', ';cd\n12345678', [0xFF, 0xFE], [0, 0, 1, 0], [0, 0, 1, 0], 'tail of it']);
  assert.equal(socket.ReceiveToCRLF(), '220 ready\r\n');
  assert.equal(socket.ReceiveUntilMatch('ok\r\n'), '250 ok\r\n');
  assert.equal(socket.ReceiveStringUntilByte(0x3B), 'ab');
  assert.equal(socket.ReceiveUntilByte(10).toString(), 'cd\n');
  assert.equal(socket.ReceiveStringMaxN(2), '12');
  assert.equal(socket.ReceiveBytesN(2).toString(), '34');
  assert.ok(socket.ReceiveBdN(1, bytes) && socket.ReceiveUntilByteBd(0x37, bytes));
  assert.equal(bytes.GetString('utf-8'), '567');
  assert.equal(socket.ReceiveNBytesENC(1, 'hex'), '38');
  assert.ok(socket.ReceiveInt16(true, false));
  assert.equal(socket.ReceivedInt, -2);
  assert.ok(socket.ReceiveInt32(true));
  assert.equal(socket.ReceivedInt, 256);
  assert.equal(socket.ReceiveCount(), 65536);  // BigEndian turns it round
  assert.ok(socket.ReceiveByte(true));
  assert.equal(socket.ReceivedInt, 't'.charCodeAt(0));
  assert.ok(socket.ReceiveSb(text));
  assert.equal(text.GetAsString(), 'xail of it');
  assert.equal(socket.ReceivedCount, 53);
});

test('what had come of a number or a text when the time was over is there for the next call', async (t) => {
  const { port } = await startPeer(t);
  const socket = connected(port, { MaxReadIdleMs: 100 });
  ask(socket, ['abc']);
  const started = Date.now();
  for (const receive of [
    () => socket.ReceiveToCRLF(),
    () => socket.ReceiveUntilMatch('xyz'),
    () => socket.ReceiveStringUntilByte(10),
    () => socket.ReceiveNBytesENC(10, 'hex'),
    () => socket.ReceiveInt32(true) || null,
    () => (socket.ReceiveCount() === -1 ? null : 'a count'),
  ]) {
    assert.equal(receive(), null);
    assert.deepEqual([socket.ReceiveFailReason, socket.LastMethodFailed, socket.IsConnected], [5, true, true], receive);
  }
  assert.match(socket.LastErrorText, /receiveCount: 3\r/);
  assert.ok(Date.now() - started >= 590);  // time counts in whole milliseconds
  assert.equal(socket.ReceiveString(), 'abc');
  assert.deepEqual([socket.ReceiveFailReason, socket.LastMethodFailed], [0, false]);
  assert.equal(socket.ReceiveUntilMatch(''), null);
  assert.equal(socket.ReceiveFailReason, 4);
});

test('the last line can be read without its end', async (t) => {
  const socket = connected((await startPeer(t)).port);
  ask(socket, ['one\r\ntwo'], { end: true });
  assert.equal(socket.ReceiveToCRLF(), 'one\r\n');
  assert.equal(socket.ReceiveToCRLF(), null);
  assert.equal(socket.ReceiveFailReason, 10);
  assert.equal(socket.ReceiveString(), 'two');
  assert.equal(socket.ReceiveString(), null);
});

test('text keeps its letters, wherever the packets were cut', async (t) => {
  const { port } = await startPeer(t);
  const letters = 'Zoë, Größe 世界 🙂. ', cut = [];
  for (let i = 0, all = Buffer.from(letters.repeat(20)); i < all.length; i += 7) cut.push(all.subarray(i, i + 7));
  for (const charset of ['ansi', 'utf-8']) {
    const socket = connected(port, { StringCharset: charset });
    ask(socket, cut, { gap: 1, end: true });
    let text = '';
    for (let piece; (piece = socket.ReceiveString()) !== null;) text += piece;
    assert.equal(text, letters.repeat(20), charset);
    assert.equal(socket.ReceiveFailReason, 10);
    for (const most of [1, 10]) {
      const limited = connected(port, { StringCharset: charset });
      ask(limited, cut, { gap: 1, end: true });
      text = '';
      for (let piece; (piece = limited.ReceiveStringMaxN(most)) !== null;) text += piece;
      assert.equal(text, letters.repeat(20), `${charset} ${most}`);
    }
  }
  const others = { 'iso-8859-1': Buffer.from('café\n', 'latin1'), ansi: Buffer.from('café\n', 'latin1'), 'utf-16': Buffer.from('café\n', 'utf16le') };
  for (const [charset, bytes] of Object.entries(others)) {
    const socket = connected(port, { StringCharset: charset });
    ok(socket, socket.SendBytes(Buffer.from(`${JSON.stringify({ send: [bytes.toString('hex')] })}\n`)));
    assert.equal(socket.ReceiveUntilMatch('\n'), 'café\n', charset);
  }
});

test('every form of sending reaches the peer as it should', async (t) => {
  const { port, said } = await startPeer(t);
  const socket = connected(port);
  const bytes = new BinData(), text = new StringBuilder();
  bytes.AppendEncoded('0102030405', 'hex');
  text.Append('é');
  for (const [expected, send] of [
    ['0a0b', () => socket.SendBytes(Buffer.from([10, 11]))],
    ['030405', () => socket.SendBd(bytes, 2, 0)],
    ['02', () => socket.SendBd(bytes, 1, 1)],
    ['ff00', () => socket.SendBytesENC('/wA=', 'base64')],
    ['c3a9', () => socket.SendSb(text)],
    ['e900', () => ((socket.StringCharset = 'utf-16'), socket.SendString('é'))],
    ['41', () => socket.SendByte(321)],
    ['2345', () => socket.SendInt16(0x12345, true)],
    ['4523', () => socket.SendInt16(0x12345, false)],
    ['00000001', () => socket.SendInt32(1, true)],
    ['01000000', () => socket.SendCount(1)],  // BigEndian turns it round
  ]) {
    ok(socket, send());
    t.heard = (t.heard ?? '') + expected;
  }
  for (const [reason, send] of [
    [4, () => socket.SendString('')],
    [4, () => socket.SendBd(bytes, 5, 0)],
    [11, () => ((socket.StringCharset = 'iso-8859-1'), socket.SendString('世'))],
  ]) {
    assert.equal(send(), false);
    assert.equal(socket.SendFailReason, reason);
  }
  assert.ok(socket.Close(1000));
  assert.deepEqual(await said(1), [t.heard]);
  assert.equal(socket.SendString('x'), false);
  assert.equal(socket.SendFailReason, 2);
});

test('Close loses nothing that was sent, though another thread receives', async (t) => {
  const { port, said } = await serve(t, () => net.createServer((socket) => {
    let size = 0;
    const timer = setInterval(() => socket.write('x'), 1);
    socket.on('data', (bytes) => (size += bytes.length)).on('error', () => {});
    socket.on('close', () => (clearInterval(timer), tell(size)));
    socket.pause();
    setTimeout(() => socket.resume(), 100);
  }));
  const socket = connected(port);
  const receiving = run(socket.ReceiveToCRLFAsync());
  ok(socket, socket.SendBytes(Buffer.alloc(3_000_000)));
  assert.ok(socket.Close(5000));
  assert.deepEqual(await said(1), [3_000_000]);
  assert.equal((await receiving).GetResultString(), null);
});

test('a failure says what went wrong', async (t) => {
  const { port } = await startPeer(t);
  const refused = new Socket();
  assert.equal(refused.Connect('127.0.0.1', await freePort(), false, 1000), false);
  assert.equal(refused.ConnectFailReason, 7);
  assert.match(refused.LastErrorText, /Connection rejected/);
  assert.equal(refused.Connect('https://', 443, false, 1000), false);
  assert.equal(refused.ConnectFailReason, 8);
  assert.equal(refused.Connect('127.0.0.1', port + 65536, false, 1000), false);
  assert.equal(refused.Connect('localhost\0.example.com', port, false, 1000), false);
  assert.equal(refused.AcceptNextConnection(100), null);
  assert.equal(refused.AcceptFailReason, 20);

  const reset = connected(port);
  ask(reset, [], { reset: true });
  assert.equal(reset.ReceiveBytes().length, 0);
  assert.equal(reset.ReceiveFailReason, 7);
  const aborted = connected(port, { HeartbeatMs: 50, AbortCheck: () => true });
  assert.equal(aborted.ReceiveString(), null);
  assert.equal(aborted.ReceiveFailReason, 6);
  assert.match(aborted.LastErrorText, /socketErr: Socket operation aborted by application/);
  // A peer that stops reading
  const stuck = connected(port, { MaxSendIdleMs: 200, SoSndBuf: 4096 });
  ok(stuck, stuck.SendString('{'));  // which it waits to understand
  assert.equal(stuck.SendString('x'), true);
});

test('one call receives while others send, ask and close', async (t) => {
  const { port } = await startPeer(t);
  const socket = connected(port, { MaxReadIdleMs: 0 });
  const first = run(socket.ReceiveStringAsync());
  await sleep(50);
  assert.equal(socket.ReceiveBytes().length, 0);
  assert.equal(socket.ReceiveFailReason, 12);
  ask(socket, ['answer']);
  assert.ok(socket.IsConnected && socket.RemotePort === port);
  assert.equal((await first).GetResultString(), 'answer');
  assert.equal(socket.ReceiveFailReason, 0);

  const waiting = run(socket.ReceiveStringAsync());
  await sleep(50);
  assert.equal(socket.Connect('127.0.0.1', port, false, 1000), false);
  assert.match(socket.LastErrorText, /Cannot recreate socket because it is in use/);
  assert.ok(socket.Close(100));
  assert.equal((await waiting).TaskSuccess, false);
});

test('a connection may be closed at any moment of its making', async (t) => {
  const { port } = await startPeer(t);
  const socket = new Socket();
  for (let round = 0; round < 300; round++) {
    const connecting = run(socket.ConnectAsync('127.0.0.1', port, false, 5000));
    for (let i = round % 30; i > 0; i--) socket.IsConnected;
    if (round % 3 === 0) await null;
    socket.Close(100);
    const { TaskSuccess } = await connecting;
    assert.equal(TaskSuccess && socket.IsConnected, socket.IsConnected);
  }
  ok(socket, socket.Connect('127.0.0.1', port, false, 5000));
});

test('a peer that has ended its side gets its answer', async () => {
  const listener = new Socket(), served = new Socket();
  ok(listener, listener.BindAndListen(0, 5));
  const client = net.connect({ port: listener.ListenPort, host: '127.0.0.1', allowHalfOpen: true }).end('question');
  assert.ok(served.LoadTaskResult(await run(listener.AcceptNextConnectionAsync(5000))));
  const ask = () => run(served.ReceiveStringAsync()).then((task) => task.GetResultString());
  assert.equal(await ask(), 'question');
  assert.equal(await ask(), null);
  assert.deepEqual([served.ReceiveFailReason, served.IsConnected], [10, false]);
  ok(served, served.SendString('answer'));
  assert.equal(String((await once(client, 'data'))[0]), 'answer');
  client.destroy();
});

test('a listener serves its callers, and a clone shares a connection', async () => {
  const listener = new Socket();
  ok(listener, listener.BindAndListen(0, 5));
  assert.equal(listener.AcceptNextConnection(100), null);
  assert.equal(listener.AcceptFailReason, 5);
  const accepting = run(listener.AcceptNextConnectionAsync(5000));
  const client = net.connect(listener.ListenPort, '127.0.0.1');
  const task = await accepting;
  const served = new Socket();
  assert.ok(served.LoadTaskResult(task));
  const clone = served.CloneSocket();
  assert.notEqual(clone.ObjectId, served.ObjectId);
  ok(clone, clone.SendString('hello'));
  assert.equal(String((await once(client, 'data'))[0]), 'hello');
  client.write('there');
  assert.equal((await run(served.ReceiveStringAsync())).GetResultString(), 'there');

  const taker = new Socket();
  served.UserData = 'mine';
  ok(taker, taker.TakeConnection(served));
  assert.deepEqual([taker.UserData, taker.IsConnected, served.IsConnected], ['mine', true, false]);
  assert.equal(taker.TakeConnection(served), false);
  assert.ok(taker.TakeConnection(taker) && taker.IsConnected);
  const closed = once(client, 'close');
  client.resume();
  assert.ok((await run(taker.CloseAsync(2000))).TaskSuccess);
  await closed;

  const port = listener.ListenPort;
  const waiting = run(listener.AcceptNextConnectionAsync(0));
  await sleep(50);
  assert.ok(listener.Close(0));
  assert.equal((await waiting).TaskSuccess, false);
  assert.equal(listener.BindAndListenPortRange(port, port, 5), port);
  assert.equal(listener.ListenPort, port);
  assert.equal(new Socket().BindAndListenPortRange(port, port, 5), -1);
});

test('of a hundred sockets the ready ones are found, and members act on the selected one', async (t) => {
  const { port } = await startPeer(t);
  const set = new Socket();
  for (let i = 0; i < 100; ++i) {
    const socket = connected(port, { UserData: `${i}` });
    ok(set, set.TakeSocket(socket));
  }
  assert.equal(set.NumSocketsInSet, 100);
  assert.equal(set.SelectForReading(20), 0);
  assert.equal(set.SelectForWriting(1000), 100);
  for (const i of [7, 70]) {
    set.SelectorIndex = i;
    ask(set, [`line ${i}\nrest`]);
  }
  while (set.SelectForReading(5000) < 2) await sleep(5);
  for (const [at, i] of [[0, 7], [1, 70]]) {
    set.SelectorReadIndex = at;
    assert.equal(set.SelectorIndex, -1);
    assert.deepEqual([set.UserData, set.ReceiveUntilMatch('\n')], [`${i}`, `line ${i}\n`]);
  }
  // What one read too much of is ready as well.
  assert.equal(set.SelectForReading(0), 2);
  set.SelectorIndex = 7;
  assert.ok(set.PollDataAvailable());
  assert.equal(set.ReceiveString(), 'rest');
  assert.equal(set.PollDataAvailable(), false);
  assert.ok(set.Close(100));
  assert.equal(set.NumSocketsInSet, 99);
  set.SelectorIndex = 69;
  assert.equal(set.ReceiveString(), 'rest');
  // One whose end was read leaves the set, when the program has had time to answer.
  set.SelectorIndex = 0;
  ask(set, [], { end: true });
  assert.equal(set.SelectForReading(5000), 1);
  set.SelectorReadIndex = 0;
  assert.equal(set.ReceiveString(), null);
  ok(set, set.SendString('answer'));
  assert.equal(set.SelectForReading(0), 0);
  assert.equal(set.NumSocketsInSet, 98);
  set.SelectorIndex = 99;  // none: the set itself
  assert.equal(set.IsConnected, false);
  assert.equal(new Socket().SelectForReading(0), -1);
});

test('the session log shows what went and came', async (t) => {
  const { port } = await startPeer(t);
  const socket = connected(port);
  ask(socket, ['OK']);
  socket.KeepSessionLog = true;
  ok(socket, socket.SendString('AB\r\n'));
  assert.equal(socket.ReceiveBytes().toString(), 'OK');
  assert.equal(socket.SessionLog, '\r\nSendString: AB\\r\\n\r\n\t\r\nReceiveBytes: OK\r\n');
  socket.SessionLogEncoding = 'hex';
  assert.match(socket.SessionLog, /SendString: 41420D0A/);
  socket.ClearSessionLog();
  assert.equal(socket.SessionLog, '');
});

test('received bytes go to a file, and a request text is one that servers understand', async (t) => {
  const { port } = await serve(t, () => http.createServer((request, response) => response.end(`${request.url} ${request.headers.host}`)));
  const file = path.join(fs.mkdtempSync(path.join(os.tmpdir(), 'socket-')), 'answer');
  t.after(() => fs.rmSync(path.dirname(file), { recursive: true }));
  const socket = connected(port);
  ok(socket, socket.SendString(socket.BuildHttpGetRequest(`http://localhost:${port}/a b/ü?q=x y`)));
  ok(socket, socket.ReceiveToCRLF());
  ok(socket, socket.ReceiveUntilMatch('\r\n\r\n'));
  ok(socket, socket.ReceiveBytesToFile(file));
  assert.equal(fs.readFileSync(file, 'latin1'), '/a%20b/%C3%BC?q=x%20y localhost');
  assert.equal(socket.BuildHttpGetRequest('http://a\r\nX: y/'), null);
});

test('connections that a loop drops are closed before the process runs out of files', async (t) => {
  const { port } = await serve(t, () => net.createServer((socket) => socket.on('error', () => {})));
  const code = `const { Rest, Socket } = require(${JSON.stringify(path.join(__dirname, '../..'))});
    for (let i = 0; i < 1000; ++i) {
      const socket = new Socket(), rest = new Rest();
      if (!socket.Connect('127.0.0.1', ${port}, false, 5000)) throw new Error(socket.LastErrorText);
      if (!rest.Connect('127.0.0.1', ${port}, false, false)) throw new Error(rest.LastErrorText);
    }`;
  execFileSync('sh', ['-c', 'ulimit -n 700 && exec "$0" -e "$1"', process.execPath, code]);
});

test('a magic packet wakes a machine', async () => {
  const listener = dgram.createSocket('udp4').bind(0, '127.0.0.1');
  await once(listener, 'listening');
  const socket = new Socket();
  const heard = once(listener, 'message');
  ok(socket, socket.SendWakeOnLan2('001122334455', listener.address().port, '127.0.0.1', 'A0B0C0D0'));
  assert.equal((await heard)[0].toString('hex'), `ffffffffffff${'001122334455'.repeat(16)}a0b0c0d0`);
  listener.close();
  assert.equal(socket.SendWakeOnLan('0011223344', 9, '127.0.0.1'), false);
  assert.equal(socket.SendWakeOnLan2('001122334455', 9, '127.0.0.1', 'A0B0C0D0E0'), false);
  assert.match(socket.LastErrorText, /passwordLen: 5/);
});

test('connections go through each kind of proxy', async (t) => {
  const { port } = await startPeer(t);
  const socks = await startServer(t, 'microsocks', (at) => ['-i', '127.0.0.1', '-p', at, '-u', 'ann', '-P', 'secret']);
  const open = await startServer(t, 'microsocks', (at) => ['-i', '127.0.0.1', '-p', at]);
  const web = await serve(t, () => http.createServer((request, response) => response.end(`plain ${request.url}`)).on('connect', (request, socket) => {
    const [host, to] = request.url.split(':');
    const peer = net.connect(to, host, () => (socket.write('HTTP/1.1 200 OK\r\n\r\n'), socket.pipe(peer).pipe(socket)));
    for (const each of [peer, socket]) each.on('error', () => peer.destroy());
  }));
  for (const settings of [
    { SocksVersion: 5, SocksHostname: '127.0.0.1', SocksPort: socks.port, SocksUsername: 'ann', SocksPassword: 'secret' },
    { SocksVersion: 5, SocksHostname: '127.0.0.1', SocksPort: open.port },
    { HttpProxyHostname: '127.0.0.1', HttpProxyPort: web.port, HttpProxyForHttp: false },
  ]) {
    const socket = connected(port, settings);
    ask(socket, ['through'], { end: true });
    assert.equal(socket.ReceiveString(), 'through');
  }
  const direct = connected(port, { HttpProxyHostname: '127.0.0.1', HttpProxyPort: web.port });
  ok(direct, direct.SendString('GET http://there/ HTTP/1.1\r\nHost: there\r\n\r\n'));
  assert.match(direct.ReceiveUntilMatch('there/'), /plain http:\/\/there\/$/);
  // A proxy that accepts and says nothing
  for (const proxy of [{ SocksVersion: 5, SocksHostname: '127.0.0.1', SocksPort: port }, { HttpProxyHostname: '127.0.0.1', HttpProxyPort: port }]) {
    const silent = Object.assign(new Socket(), { HttpProxyForHttp: false, ...proxy });
    assert.equal(silent.Connect('localhost', 9, false, 200), false);
  }
  const refused = new Socket();
  Object.assign(refused, { SocksVersion: 5, SocksHostname: '127.0.0.1', SocksPort: socks.port });
  assert.equal(refused.Connect('127.0.0.1', port, false, 2000), false);
});
