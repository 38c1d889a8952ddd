'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { Rest, Socket, Ssh, SshKey, TrustedRoots } = require('../..');
const { addUser, certificate, freePort, serve, startSshd } = require('./servers.js');

const run = (task) => new Promise((done) => task.Run(() => done(task)));
const ok = (object, result) => (assert.ok(result, object.LastErrorText), result);
const roots = new TrustedRoots();
ok(roots, roots.LoadPemFile(certificate('root.pem')));

// Both say every line back, and who asked.
const echo = (t) => serve(t, () => net.createServer((socket) => {
  socket.on('error', () => {}).on('data', (data) => socket.write(`${socket.remotePort}: ${data}`));
}));
const tlsEcho = (t) => serve(t, (files) => tls.createServer({ cert: fs.readFileSync(files[0]), key: fs.readFileSync(files[1]) },
  (socket) => socket.on('error', () => {}).pipe(socket)), [certificate('server.pem'), certificate('server.key')]);

function keyOf(server) {
  const key = new SshKey();
  ok(key, key.FromOpenSshPrivateKey(fs.readFileSync(server.key, 'utf8')));
  return key;
}
async function login(t) {
  const server = await startSshd(t), socket = new Socket();
  socket.MaxReadIdleMs = 20000;
  t.after(() => socket.SshCloseTunnel());
  ok(socket, socket.SshOpenTunnel('127.0.0.1', server.port));
  ok(socket, socket.SshAuthenticatePk(server.user, keyOf(server)));
  return { server, socket };
}
const ask = (socket, text) => {
  ok(socket, socket.SendString(`${text}\n`));
  return ok(socket, socket.ReceiveUntilMatch('\n'));
};

test('Socket connects through an SSH server, again and again', async (t) => {
  const { server, socket } = await login(t), plain = await echo(t), secure = await tlsEcho(t);
  ok(socket, socket.Connect('127.0.0.1', plain.port, false, 20000));
  assert.match(ask(socket, 'tea'), /^\d+: tea\n$/);
  assert.equal(socket.RemotePort, server.port);  // nothing goes beside the tunnel
  ok(socket, socket.Close(1000));
  assert.match(socket.LastErrorText, /The SSH tunnel remains open for new tunneled connections\.\.\./);
  assert.equal(socket.IsConnected, false);

  ok(socket, socket.Connect('localhost', secure.port, true, 20000));
  assert.equal(ask(socket, 'in TLS'), 'in TLS\n');
  assert.match(socket.TlsVersion, /^TLS/);
  assert.equal(socket.Connect('127.0.0.1', await freePort(), false, 20000), false);  // a failure leaves the tunnel
  ok(socket, socket.Connect('127.0.0.1', plain.port, false, 20000));
  assert.equal(socket.RemotePort, server.port);

  ok(socket, socket.SshCloseTunnel());
  assert.equal(socket.IsConnected, false);
  ok(socket, socket.Connect('127.0.0.1', plain.port, false, 20000));
  assert.equal(socket.RemotePort, plain.port);
});

test('Several sockets share an SSH server, and a set finds each by its own data', async (t) => {
  const { socket } = await login(t), { port } = await echo(t);
  const set = new Socket(), members = [];
  for (let i = 0; i < 4; ++i) {
    const task = socket.SshOpenChannelAsync('127.0.0.1', port, false, 20000), member = new Socket();
    await run(task);
    ok(socket, member.LoadTaskResult(task));
    members.push(member.ObjectId);
    ok(set, set.TakeSocket(member));
  }
  assert.equal(new Set(members).size, 4);
  set.SelectorIndex = 2;
  ok(set, set.SendString('to the third\n'));
  assert.equal(set.SelectForReading(20000), 1);
  set.SelectorReadIndex = 0;
  assert.match(set.ReceiveUntilMatch('\n'), /to the third/);
  assert.equal(set.SelectForReading(50), 0);
  set.SelectorIndex = 0;
  ok(set, set.SendString('to the first\n'));
  assert.equal(set.SelectForReading(20000), 1);
  set.SelectorReadIndex = 0;
  assert.match(set.ReceiveUntilMatch('\n'), /to the first/);

  assert.equal(socket.SshOpenChannel('127.0.0.1', await freePort(), false, 20000), null);
  assert.match(socket.LastErrorText, /Failed to open direct-tcpip channel/);
  assert.notEqual(socket.ConnectFailReason, 0);
});

test('Socket goes through the connection of an Ssh object', async (t) => {
  const server = await startSshd(t), { port } = await echo(t), ssh = new Ssh(), socket = new Socket();
  t.after(() => ssh.Disconnect());
  assert.equal(socket.UseSsh(ssh), false);
  assert.match(socket.LastErrorText, /No SSH transport exists/);
  ssh.StderrToStdout = true;
  ok(ssh, ssh.Connect('127.0.0.1', server.port) && ssh.AuthenticatePk(server.user, keyOf(server)));
  ok(socket, socket.UseSsh(ssh));
  assert.equal(ssh.StderrToStdout, false);
  ok(socket, socket.Connect('127.0.0.1', port, false, 20000));
  assert.match(ask(socket, 'tea'), /tea/);
  assert.equal(ssh.QuickCommand('echo still there', ''), 'still there\n');
  ok(socket, socket.SshCloseTunnel());
  assert.ok(ssh.IsConnected);
  // Nothing goes beside a tunnel that is lost.
  ok(socket, socket.UseSsh(ssh));
  ssh.Disconnect();
  assert.equal(socket.Connect('127.0.0.1', port, false, 20000), false);
  ok(socket, socket.SshCloseTunnel() && socket.Connect('127.0.0.1', port, false, 20000));
});

test('Rest goes through the tunnel of a socket, also when it connects again', async (t) => {
  const { server, socket } = await login(t), rest = new Rest();
  const site = await serve(t, () => http.createServer((request, response) => {
    response.setHeader('Connection', 'close').end(`${request.socket.remotePort}: ${request.headers.authorization}`);
  }));
  ok(socket, socket.Connect('127.1', site.port, false, 20000));  // plain logins are sent to few names without a tunnel
  ok(rest, rest.UseConnection(socket, true));
  ok(rest, rest.SetAuthBasic('zoe', 'tea'));
  const answers = [1, 2].map(() => ok(rest, rest.FullRequestNoBody('GET', '/')));
  for (const answer of answers) assert.match(answer, /^\d+: Basic em9lOnRlYQ==$/);
  assert.notEqual(...answers);
  assert.equal(socket.RemotePort, server.port);
});

test('Socket says why there is no tunnel', { skip: process.getuid() !== 0 && 'only root can make a user with a password' }, async (t) => {
  const socket = new Socket(), server = await startSshd(t), { user, password } = await addUser(t);
  assert.equal(socket.SshAuthenticatePw(user, password), false);
  assert.deepEqual([socket.SendFailReason, socket.LastMethodFailed], [2, true]);
  assert.equal(socket.SshOpenChannel('127.0.0.1', 1, false, 100), null);
  assert.match(socket.LastErrorText, /No SSH tunnel for creating a new channel\./);
  assert.equal(socket.SshOpenTunnel('127.0.0.1', await freePort()), false);
  assert.deepEqual([socket.ConnectFailReason, socket.LastMethodFailed], [0, true]);
  ok(socket, socket.SshOpenTunnel('127.0.0.1', server.port));
  assert.equal(socket.SshAuthenticatePw(user, 'wrong'), false);
  assert.match(socket.LastErrorText, /SSH password authentication failed\./);
  ok(socket, socket.SshAuthenticatePw(user, password));
});
