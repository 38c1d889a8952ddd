'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { BinData, Rest, StringBuilder, TrustedRoots, WebSocket } = require('../..');
const { certificate, serve, startServer } = require('./servers.js');

new TrustedRoots().LoadPemFile(certificate('root.pem'));

// Answers each message as its first word asks: an echo, a message in parts, a ping, or a close.
const program = `
import asyncio, ssl, sys
sys.path.append('/usr/lib/python3/dist-packages')  # where Debian keeps it, whichever python3 runs
import websockets
async def serve(socket, *_):
    async for message in socket:
        if message == 'parts':
            await socket.send(part for part in ['al', 'l of ', 'it: ü'])
        elif message == 'ping':
            await (await socket.ping('are you there?'))
            await socket.send('pong came')
        elif message == 'close':
            await socket.close(4000, 'enough: ü')
        else:
            await socket.send(message)
    print('closed', socket.close_code, socket.close_reason, flush=True)
async def main():
    tls = None
    if len(sys.argv) > 2:
        tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        tls.load_cert_chain(sys.argv[2], sys.argv[3])
    async with websockets.serve(serve, '127.0.0.1', int(sys.argv[1]), max_size=None, ssl=tls):
        print('ready', flush=True)
        await asyncio.Future()
asyncio.run(main())`;

const run = (task) => new Promise((done) => task.Run(() => done(task)));

function open(port, tls) {
  const rest = new Rest(), socket = new WebSocket();
  assert.ok(rest.Connect('127.0.0.1', port, tls, false), rest.LastErrorText);
  assert.ok(socket.UseConnection(rest) && socket.AddClientHeaders());
  rest.FullRequestNoBody('GET', '/');
  assert.ok(socket.ValidateServerHandshake(), socket.LastErrorText);
  rest.DebugMode = true;  // what it sends next is no handshake
  rest.FullRequestNoBody('GET', '/');
  assert.doesNotMatch(rest.LastRequestHeader, /websocket/i);
  return socket;
}
const read = (socket) => {
  assert.ok(socket.ReadFrame(), socket.LastErrorText);
  return socket.FinalFrame ? socket.GetFrameData() : read(socket);
};

for (const tls of [false, true]) test(`a WebSocket talks to a server${tls ? ' over TLS' : ''}`, async (t) => {
  const keys = tls ? [certificate('server.pem'), certificate('server.key')] : [];
  const server = await startServer(t, 'python3', (port) => ['-c', program, port, ...keys], { ready: /ready/ });
  const socket = open(server.port, tls);
  assert.ok(socket.SendFrame('Grüße', false) && socket.SendFrame(' aus Köln', true));
  assert.equal(read(socket), 'Grüße aus Köln');
  assert.deepEqual([socket.FrameOpcode, socket.FrameOpcodeInt, socket.PollDataAvailable()], ['Text', 1, false]);

  const big = new BinData(), back = new BinData(), text = new StringBuilder();
  big.AppendBinary(Buffer.alloc(3e6, 'abcdefg'));
  assert.ok(socket.SendFrameBd(big, true) && socket.ReadFrame() && socket.GetFrameDataBd(back));
  assert.ok(back.ContentsEqual(big) && socket.FrameOpcode === 'Binary' && socket.FrameDataLen === 0);

  text.Append('parts');
  assert.ok(socket.SendFrameSb(text, true));
  assert.equal(read(socket), 'all of it: ü');
  assert.ok(socket.SendFrame('ping', true));
  assert.equal(read(socket), 'pong came');
  assert.ok(socket.SendPing('x'.repeat(200)) && socket.SendFrame('after', true));
  assert.equal(read(socket), 'after');
  assert.ok(socket.PongConsumed);

  // What is sent doesn't wait for what is read.
  const reading = socket.ReadFrameAsync(), read1 = run(reading);
  await new Promise((done) => setTimeout(done, 50));
  assert.ok(socket.SendFrame('beside', true) && (await read1).GetResultBool());
  assert.equal(socket.GetFrameData(), 'beside');

  assert.ok(socket.SendFrame('close', true) && socket.ReadFrame());
  assert.deepEqual([socket.FrameOpcode, socket.CloseReceived, socket.CloseStatusCode, socket.CloseReason, socket.IsConnected],
    ['Close', true, 4000, 'enough: ü', false]);
  assert.deepEqual([socket.SendFrame('late', true), socket.ReadFrame(), socket.ReadFrameFailReason], [false, false, 3]);

  const other = open(server.port, tls);
  other.IdleTimeoutMs = 50;
  assert.deepEqual([other.ReadFrame(), other.ReadFrameFailReason, other.IsConnected], [false, 1, true]);
  assert.ok(other.SendClose(true, 1000, 'ü'.repeat(100)));
  assert.equal(other.SendClose(true, 1000, 'again'), false);
  assert.match(other.LastErrorText, /Already sent the Close frame\./);
  other.IdleTimeoutMs = 5000;
  assert.ok(other.ReadFrame() && !other.IsConnected && other.CloseConnection());
  while (!server.output().includes('closed 1000')) await new Promise((done) => setTimeout(done, 5));
  assert.match(server.output(), /closed 1000 ü{61}\n/);

  const left = open(server.port, tls), task = left.SendFrameAsync('of its own connection', true);
  assert.ok(!left.UseConnection(new Rest()) && task.Run() && task.GetResultBool(), task.ResultErrorText);
});

test('a handshake changes one request, which may wait for another one', async (t) => {
  const server = await serve(t, () => {
    let first;
    return http.createServer((request, response) => {
      if (request.url === '/go') first.end();
      else tell(request.headers);
      first ? response.end() : (first = response);
    });
  });
  const rest = new Rest(), socket = new WebSocket();
  assert.ok(rest.Connect('127.0.0.1', server.port, false, true) && socket.UseConnection(rest));
  const done = run(rest.FullRequestNoBodyAsync('GET', '/'));
  await server.said(1);
  assert.ok(socket.AddClientHeaders(), socket.LastErrorText);
  await fetch(`http://127.0.0.1:${server.port}/go`);
  await done;
  rest.AddHeader('Sec-WebSocket-Version', '14');
  for (let i = 0; i < 2; ++i) assert.ok(rest.FullRequestNoBody('GET', '/') !== null, rest.LastErrorText);
  assert.deepEqual((await server.said(3)).map((headers) => [headers.upgrade, headers['sec-websocket-version']]),
    [[undefined, undefined], ['websocket', '14'], [undefined, '14']]);
});

test('a WebSocket trusts no other answer', async (t) => {
  const { port } = await serve(t, () => net.createServer((socket) => socket.on('data', (request) => {
    const [, wanted] = / \/(\w+)/.exec(request), key = /Key: (.*)\r/i.exec(request)[1];
    const accept = crypto.createHash('sha1').update(key + '258EAFA5-E914-47DA-95CA-C5AB0DC85B11').digest('base64');
    const answer = (status, upgrade, connection, accept) => socket.write(`HTTP/1.1 ${status} X\r\nUpgrade: ${upgrade}\r\n` +
      `Connection: ${connection}\r\nSec-WebSocket-Accept: ${accept}\r\nContent-Length: 0\r\n\r\n\x81\x05first`, 'latin1');
    ({
      good: () => answer(101, ' WebSocket ', 'keep-alive, upgrade', accept),
      status: () => answer(200, 'websocket', 'Upgrade', accept),
      upgrade: () => answer(101, 'h2c', 'Upgrade', accept),
      connection: () => answer(101, 'websocket', 'keep-alive', accept),
      accept: () => answer(101, 'websocket', 'Upgrade', accept.toLowerCase()),
    })[wanted]();
  })));
  const results = ['good', 'status', 'upgrade', 'connection', 'accept'].map((path) => {
    const rest = new Rest(), socket = new WebSocket();
    rest.Connect('127.0.0.1', port, false, false);
    socket.UseConnection(rest);
    socket.AddClientHeaders();
    rest.FullRequestNoBody('GET', `/${path}`);
    const valid = socket.ValidateServerHandshake();
    return valid ? read(socket) : socket.LastErrorText.match(/(code|Upgrade|Connection|Accept) header|status code/)[0];
  });
  assert.deepEqual(results, ['first', 'status code', 'Upgrade header', 'Connection header', 'Accept header']);

  const socket = new WebSocket();
  assert.deepEqual([socket.UseConnection(new Rest()), socket.AddClientHeaders(), socket.ValidateServerHandshake(), socket.ReadFrame(),
    socket.ReadFrameFailReason, socket.SendFrame('x', true), socket.IsConnected], [false, false, false, false, 99, false, false]);
});
