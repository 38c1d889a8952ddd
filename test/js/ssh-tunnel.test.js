'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFile } = require('node:child_process');
const { createHash, randomBytes } = require('node:crypto');
const { once } = require('node:events');
const fs = require('node:fs');
const net = require('node:net');
const { Ssh, SshKey, SshTunnel } = require('../..');
const { serve, startSshd } = require('./servers.js');

// Another program, without the sanitizer: { code, stdout, stderr }, the output as bytes.
const program = (name, args, input) => new Promise((done) => {
  const child = execFile(name, args, { encoding: 'buffer', maxBuffer: 1 << 30, env: { ...process.env, LD_PRELOAD: '' } },
    (error, stdout, stderr) => done({ code: error ? error.code : 0, stdout, stderr: String(stderr) }));
  if (input !== undefined) child.stdin.end(input);
});
const until = async (condition) => {
  for (const latest = Date.now() + 20000; !condition(); await new Promise((wait) => setTimeout(wait, 5)))
    if (Date.now() > latest) throw new Error(`Waited in vain: ${condition}`);
};

// A web server that only the SSH server is to reach: it says where it was asked for, or sends so many bytes.
const web = () => http.createServer((request, response) => {
  const size = Number(request.url.slice(1));
  if (size) return response.end(Buffer.alloc(size, 'tea '));
  response.end(`${request.headers.host} from ${request.socket.remoteAddress}`);
});

function keyOf(server) {
  const key = new SshKey();
  assert.ok(key.FromOpenSshPrivateKey(fs.readFileSync(server.key, 'utf8')), key.LastErrorText);
  return key;
}
function connect(t, server) {
  const tunnel = new SshTunnel();
  tunnel.KeepTunnelLog = tunnel.KeepAcceptLog = true;
  t.after(() => (tunnel.StopAccepting(true), tunnel.CloseTunnel(true)));
  assert.ok(tunnel.Connect('127.0.0.1', server.port), tunnel.LastErrorText);
  return tunnel;
}
async function login(t) {
  const server = await startSshd(t), tunnel = connect(t, server);
  assert.ok(tunnel.AuthenticatePk(server.user, keyOf(server)), tunnel.LastErrorText);
  return { server, tunnel };
}
function forward(tunnel, port) {
  tunnel.DestHostname = '127.0.0.1';
  tunnel.DestPort = port;
  assert.ok(tunnel.BeginAccepting(0), tunnel.LastErrorText);
  return tunnel.ListenPort;
}

test('A port leads to one place behind the SSH server', async (t) => {
  const { server, tunnel } = await login(t), site = await serve(t, web);
  assert.match(tunnel.HostKeyFingerprint, /^ssh-ed25519/);
  assert.equal(tunnel.BeginAccepting(0), false);
  assert.match(tunnel.LastErrorText, /Invalid static destination port\.[^]*Invalid static destination hostname[^]*DynamicPortForwarding/);

  const port = forward(tunnel, site.port), url = `http://127.0.0.1:${port}/`;
  assert.ok(tunnel.IsAccepting && port > 0);
  assert.equal(String((await program('curl', ['-s', url])).stdout), `127.0.0.1:${port} from 127.0.0.1`);
  assert.equal(tunnel.BeginAccepting(0), false);
  assert.match(tunnel.LastErrorText, /already running or starting/);
  assert.equal(tunnel.ListenPort, port);
  assert.equal(tunnel.Connect('127.0.0.1', server.port), false);
  assert.match(tunnel.LastErrorText, /The SSH tunnel already exists\./);
  assert.ok(tunnel.IsSshConnected());

  // Each download is whole, side by side with others.
  const hash = (bytes) => createHash('md5').update(bytes).digest('hex');
  const sizes = [1, 100, 70000, 5000000, 20000000, 30000000], got = await Promise.all(sizes.map((size) => program('curl', ['-s', url + size])));
  assert.deepEqual(got.map(({ stdout }) => hash(stdout)), sizes.map((size) => hash(Buffer.alloc(size, 'tea '))));

  assert.ok(tunnel.StopAccepting(true) && !tunnel.IsAccepting);
  assert.equal((await program('curl', ['-s', url])).code, 7);
  assert.ok(tunnel.BeginAccepting(port), tunnel.LastErrorText);
  assert.equal((await program('curl', ['-s', url])).code, 0);
  assert.match(tunnel.AcceptLog, /Accepted new client connection\./);
  assert.match(tunnel.TunnelLog, /Opened new SSH channel\./);
});

test('Who ends his own side still gets the answer', async (t) => {
  const { tunnel } = await login(t);
  // Answers when all has come.
  const counting = await serve(t, () => net.createServer({ allowHalfOpen: true }, (socket) => {
    let size = 0;
    socket.on('data', (data) => (size += data.length)).on('end', () => socket.end(`${size} bytes`)).on('error', () => {});
  }));
  const port = forward(tunnel, counting.port);
  const { stdout } = await program('nc', ['-N', '127.0.0.1', port], randomBytes(3000000));
  assert.equal(String(stdout), '3000000 bytes');

  // The other way round: the server has said all, and goes on reading.
  const reading = await serve(t, () => net.createServer({ allowHalfOpen: true }, (socket) => {
    let size = 0;
    socket.end('go on').on('data', (data) => (size += data.length)).on('end', () => tell(size)).on('error', () => {});
  }));
  tunnel.DestPort = reading.port;
  const client = net.connect({ port, host: '127.0.0.1', allowHalfOpen: true });
  client.resume();
  await once(client, 'end');
  client.end(Buffer.alloc(1000000));
  assert.deepEqual(await reading.said(1), [1000000]);
  await until(() => /<clients count="0">/.test(tunnel.GetCurrentState()));
});

test('Clients name their destination by SOCKS', async (t) => {
  const { tunnel } = await login(t), site = await serve(t, web);
  tunnel.DynamicPortForwarding = true;
  assert.ok(tunnel.BeginAccepting(0), tunnel.LastErrorText);
  const proxy = `127.0.0.1:${tunnel.ListenPort}`;
  const curl = async (...how) => {
    const { code, stdout } = await program('curl', ['-s', '-m', '20', ...how, `http://localhost:${site.port}/`]);
    return code || String(stdout);
  };
  const answer = `localhost:${site.port} from 127.0.0.1`;
  const refused = 97;  // as curl calls it
  assert.equal(await curl('--socks5-hostname', proxy), answer);
  assert.equal(await curl('--socks5', proxy, '-4'), answer);
  assert.equal(await curl('--socks4', proxy), answer);

  tunnel.InboundSocksUsername = 'zoë';
  assert.equal(await curl('--socks5-hostname', proxy, '--proxy-user', 'zoë:'), answer);
  assert.equal(await curl('--socks4', `zoë@${proxy}`), answer);
  assert.equal(await curl('--socks4', `max@${proxy}`), refused);
  tunnel.InboundSocksPassword = 'Grüße';
  assert.equal(await curl('--socks5-hostname', proxy, '--proxy-user', 'zoë:Grüße'), answer);
  assert.equal(await curl('--socks5-hostname', proxy, '--proxy-user', 'zoë:Grüß'), refused);
  assert.equal(await curl('--socks5-hostname', proxy), refused);
  assert.equal(await curl('--socks4', `zoë@${proxy}`), refused);
  assert.match(tunnel.TunnelLog, /rejectedSocksUsername: max[^]*rejectedSocksPassword/);
  assert.doesNotMatch(tunnel.TunnelLog, /Grüß/);
});

test('Who stands still stops nobody else', async (t) => {
  const { tunnel } = await login(t), site = await serve(t, web);
  const deaf = await serve(t, () => net.createServer((socket) => socket.pause()));
  tunnel.DynamicPortForwarding = true;
  assert.ok(tunnel.BeginAccepting(0), tunnel.LastErrorText);
  const port = tunnel.ListenPort, sockets = [];
  t.after(() => sockets.forEach((socket) => socket.destroy()));
  const open = (...bytes) => {
    const socket = net.connect(port, '127.0.0.1').on('error', () => {});
    sockets.push(socket);
    if (bytes.length) socket.write(Buffer.from(bytes));
    return socket;
  };
  for (let i = 0; i < 20; ++i) open(...[5, 1, 0, 5].slice(0, i % 4));  // greetings without an end
  const to = (to) => [4, 1, to >> 8, to & 255, 127, 0, 0, 1, 0];
  const writer = open(...to(deaf.port));
  let taken = 0;
  const piece = Buffer.alloc(1 << 20);
  const write = () => writer.write(piece, (error) => error || (++taken, write()));
  write();
  const reader = open(...to(site.port));  // asks for much, and reads nothing
  reader.pause();
  reader.write('GET /100000000 HTTP/1.1\r\nHost: x\r\n\r\n');

  const get = () => program('curl', ['-s', '-m', '20', '--socks5-hostname', `127.0.0.1:${port}`, `http://127.0.0.1:${site.port}/20000000`]);
  for (let i = 0; i < 3; ++i) assert.equal((await get()).stdout.length, 20000000);
  assert.ok(taken < 30, `${taken} MB wait for a server that reads nothing`);

  // The one that paused gets all.
  let size = 0;
  reader.on('data', (data) => (size += data.length)).resume();
  await until(() => size > 100000000);
});

test('A lost connection ends the clients, and the next one serves others', async (t) => {
  const server = await startSshd(t);
  const relay = await serve(t, (port) => net.createServer((socket) => {
    const other = net.connect(port, '127.0.0.1');
    for (const [from, to] of [[socket, other], [other, socket]]) from.on('error', () => to.destroy()).pipe(to);
  }), server.port);
  const tunnel = connect(t, relay);
  const silent = await serve(t, () => net.createServer((socket) => socket.on('error', () => {}).write('half of it')));
  const port = forward(tunnel, silent.port);
  const begin = async () => {
    const client = net.connect(port, '127.0.0.1');
    const ended = new Promise((done) => client.on('error', (error) => done(error.code)).on('end', () => done('end')));
    await once(client, 'data');
    return { ended };
  };
  // A client who comes before the login waits for it.
  const early = begin();
  await until(() => /<clients count="1">/.test(tunnel.GetCurrentState()));
  assert.ok(tunnel.AuthenticatePk(server.user, keyOf(server)), tunnel.LastErrorText);
  const first = await early;
  assert.match(tunnel.GetCurrentState(), new RegExp('^<CurrentState><tunnelManager  rcvByteCount="10" sndByteCount="0" threadRunning="1" ' +
    `dynamicPortForwarding="0" staticDestHost="127.0.0.1" staticDestPort="${silent.port}"><openChannels count="1"><channel [^>]*/></openChannels>` +
    `<closedChannels count="0" /></tunnelManager><clients count="1"><client destIp="127.0.0.1" destPort="${silent.port}" sshChannelNum="\\d+" ` +
    'sentClose="0" receivedClose="0" receivedEof="0" threadRunning="1" hasPendingToServer="0" hasPendingToClient="0" numSecondsOld="\\d+" ' +
    'rcvNumSecAgo="never" sndNumSecAgo="\\d+" rcvByteCount="0" sndByteCount="10" /></clients></CurrentState>$'));

  // Whoever is cut off must not take what he has for the whole.
  assert.ok(tunnel.DisconnectAllClients(true));
  assert.equal(await first.ended, 'ECONNRESET');
  assert.match(tunnel.GetCurrentState(), /<clients count="0"><\/clients>/);
  const second = await begin();
  relay.stop();
  assert.equal(await second.ended, 'ECONNRESET');
  assert.equal((await program('curl', ['-s', `http://127.0.0.1:${port}/`])).code, 52);  // no answer
  assert.match(tunnel.GetCurrentState(), /threadRunning="0".*<sshTransport \/>/);
  assert.equal(tunnel.IsSshConnected(), false);

  assert.ok(tunnel.Connect('127.0.0.1', server.port) && tunnel.AuthenticatePk(server.user, keyOf(server)), tunnel.LastErrorText);
  const third = await begin();
  assert.ok(tunnel.CloseTunnel(true));
  assert.equal(await third.ended, 'ECONNRESET');
  await begin();  // the next client has it served again
  assert.ok(tunnel.CloseTunnel(true) && tunnel.Connect('127.0.0.1', server.port), tunnel.LastErrorText);  // and may lead elsewhere
  assert.equal(tunnel.AuthenticatePw(server.user, 'wrong'), false);
  assert.ok(tunnel.Connect('127.0.0.1', server.port) && tunnel.AuthenticatePk(server.user, keyOf(server)), tunnel.LastErrorText);
});

test('SshTunnel connects through another server, and its clients outlive the object', async (t) => {
  const server = await startSshd(t), site = await serve(t, web), ssh = new Ssh();
  t.after(() => ssh.Disconnect());
  const connectInner = () => {
    const inner = new SshTunnel();
    if (!inner.ConnectThroughSsh(ssh, '127.0.0.1', server.port)) return assert.match(inner.LastErrorText, /not connected/);
    assert.ok(inner.AuthenticatePk(server.user, keyOf(server)), inner.LastErrorText);
    return forward(inner, site.port);
  };
  connectInner();  // not beside it
  assert.ok(ssh.Connect('127.0.0.1', server.port) && ssh.AuthenticatePk(server.user, keyOf(server)), ssh.LastErrorText);
  const port = connectInner();
  for (let i = 0; i < 3; ++i) {
    global.gc();
    await new Promise(setImmediate);
    assert.equal((await program('curl', ['-s', `http://127.0.0.1:${port}/1000000`])).stdout.length, 1000000);
  }

  // One that nobody can use any more ends with its object.
  const watched = await serve(t, (port) => net.createServer((socket) => {
    socket.pipe(net.connect(port, '127.0.0.1')).pipe(socket).on('error', () => {}).on('close', () => tell('closed'));
  }), server.port);
  (() => assert.ok(new SshTunnel().Connect('127.0.0.1', watched.port)))();
  await until(() => (global.gc(), watched.told().length));
});
