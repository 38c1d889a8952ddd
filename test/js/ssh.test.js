'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { generateKeyPairSync } = require('node:crypto');
const fs = require('node:fs');
const { SecureString, SFtp, Ssh, SshKey, StringArray } = require('../..');
const { addUser, killDescendants, serve, startSshd } = require('./servers.js');

const run = (task) => new Promise((done) => task.Run(() => done(task)));

function connect(t, { port }) {
  const ssh = new Ssh();
  t.after(() => ssh.Disconnect());
  ssh.ReadTimeoutMs = 20000;
  assert.ok(ssh.Connect('127.0.0.1', port), ssh.LastErrorText);
  return ssh;
}
function keyOf(server) {
  const key = new SshKey();
  assert.ok(key.FromOpenSshPrivateKey(fs.readFileSync(server.key, 'utf8')), key.LastErrorText);
  return key;
}
async function login(t, lines) {
  const server = await startSshd(t, lines), ssh = connect(t, server);
  assert.ok(ssh.AuthenticatePk(server.user, keyOf(server)), ssh.LastErrorText);
  return { ssh, server };
}
function start(ssh, command) {
  const channel = ssh.OpenSessionChannel();
  assert.ok(ssh.SendReqExec(channel, command), ssh.LastErrorText);
  return channel;
}

test('Ssh logs in by password, key and prompts', { skip: process.getuid() !== 0 && 'only root can make a user with a password' }, async (t) => {
  const server = await startSshd(t), { user, password } = await addUser(t);
  const ssh = new Ssh(), publicKey = new SshKey(), secret = [new SecureString(), new SecureString()];
  publicKey.FromOpenSshPublicKey(fs.readFileSync(`${server.key}.pub`, 'utf8'));
  secret[0].Append(user);
  secret[1].Append(password);
  const reason = (success) => [success, ssh.AuthFailReason];
  assert.deepEqual(reason(ssh.AuthenticatePw(user, password)), [false, 1]);
  assert.match(ssh.LastErrorText, /Must first connect to the SSH server\./);
  assert.ok(ssh.Connect('sftp://127.0.0.1', server.port), ssh.LastErrorText);
  assert.match(ssh.HostKeyFingerprint, /^ssh-ed25519/);
  assert.deepEqual(reason(ssh.AuthenticatePw(user, 'wrong')), [false, 5]);
  assert.deepEqual(reason(ssh.AuthenticatePk(server.user, publicKey)), [false, 2]);
  assert.match(ssh.LastErrorText, /Requires a private key, not a public key\./);
  assert.deepEqual(reason(ssh.AuthenticateSecPw(...secret)), [true, 0]);
  assert.deepEqual(reason(ssh.AuthenticatePk(server.user, keyOf(server))), [false, 6]);
  assert.equal(ssh.QuickCommand('id -un', ''), `${user}\n`);
  const sleeping = start(ssh, 'echo ready; exec sleep 100');
  ssh.ChannelRead(sleeping);  // it is there to hear of it
  assert.ok(ssh.SendReqSignal(sleeping, 'SIGTERM') && ssh.ChannelReceiveToClose(sleeping), ssh.LastErrorText);

  assert.ok(ssh.Connect('127.0.0.1', server.port));
  assert.match(ssh.GetAuthMethods(), /^publickey,password/);
  assert.equal(ssh.IsConnected, false);

  const strict = await startSshd(t, ['AuthenticationMethods publickey,password']);
  fs.chmodSync(strict.folder, 0o755);  // sshd reads the keys as the user
  assert.equal(connect(t, strict).AuthenticatePk(user, keyOf(strict)), false);
  const both = connect(t, strict);
  assert.ok(both.AuthenticatePwPk(user, password, keyOf(strict)), both.LastErrorText);
  assert.equal(both.QuickCommand('id -un', ''), `${user}\n`);

  const prompting = await startSshd(t, ['UsePAM yes', 'KbdInteractiveAuthentication yes', 'PasswordAuthentication no']);
  const other = connect(t, prompting);
  assert.match(other.StartKeyboardAuth(user), /Password: /);
  assert.match(other.ContinueKeyboardAuth(password), /<success>/);
  assert.equal(other.QuickCommand('id -un', ''), `${user}\n`);
});

test('Ssh reaches a server through another', async (t) => {
  const { ssh } = await login(t), inner = await startSshd(t), through = new Ssh();
  t.after(() => through.Disconnect());
  assert.ok(through.ConnectThroughSsh(ssh, 'localhost', inner.port), through.LastErrorText);
  assert.ok(through.AuthenticatePk(inner.user, keyOf(inner)), through.LastErrorText);
  assert.equal(through.QuickCommand('seq 100000 | tail -1', ''), '100000\n');
  assert.equal(ssh.GetChannelType(0), 'direct-tcpip');
  ssh.Disconnect();
  assert.equal(through.QuickCommand('echo', ''), null);
  // Never beside the other: the way would be open to this machine's own server.
  assert.equal(through.ConnectThroughSsh(ssh, 'localhost', inner.port), false);
  assert.match(through.LastErrorText, /is not connected/);
});

test('Ssh runs commands with their output, errors and exit codes', async (t) => {
  const { ssh } = await login(t);
  assert.match(ssh.ServerIdentifier, /^SSH-2.0-OpenSSH/);
  assert.equal(ssh.QuickCommand('echo Grüße; echo more >&2', ''), 'Grüße\nmore\n');

  ssh.StderrToStdout = false;
  const failing = start(ssh, 'echo out; echo err >&2; exit 3'), killed = start(ssh, 'kill -TERM $$'), silent = start(ssh, 'exit 0');
  for (const channel of [silent, killed, failing]) assert.ok(ssh.ChannelReceiveToClose(channel), ssh.LastErrorText);
  assert.deepEqual([ssh.GetReceivedText(failing, 'utf-8'), ssh.GetReceivedStderrText(failing, 'utf-8')], ['out\n', 'err\n']);
  assert.deepEqual([failing, killed, silent].map((channel) => [ssh.ChannelReceivedExitStatus(channel), ssh.GetChannelExitStatus(channel)]),
    [[true, 3], [false, 0], [true, 0]]);
  assert.deepEqual([ssh.ChannelIsOpen(failing), ssh.ChannelReceivedEof(failing), ssh.ChannelReceivedClose(failing)], [false, true, true]);
  assert.equal(ssh.NumOpenChannels, 0);

  ssh.ChannelRelease(failing);
  assert.equal(ssh.GetReceivedText(failing, 'utf-8'), null);
  assert.equal(ssh.SendReqExec(silent, 'echo'), false);
  assert.match(ssh.LastErrorText, /The channel is not open\./);
});

test('Ssh runs ten commands at once, and tells which has ended', async (t) => {
  const { ssh } = await login(t, ['RekeyLimit 1M']);
  const commands = Array.from({ length: 10 }, (_, i) => [ssh.QuickCmdSend(`head -c ${i}000000 /dev/zero; sleep 0.${9 - i}; exit ${i}`), i]);
  assert.deepEqual([ssh.NumOpenChannels, ssh.GetChannelNumber(3), ssh.GetChannelType(9), ssh.GetChannelType(10)],
    [10, commands[3][0], 'session', null]);
  const expected = new Map(commands);
  while (expected.size) {
    const channel = ssh.QuickCmdCheck(20000);
    assert.ok(expected.has(channel), ssh.LastErrorText);
    const i = expected.get(channel);
    assert.deepEqual([ssh.GetReceivedNumBytes(channel), ssh.GetChannelExitStatus(channel)], [i * 1e6, i]);
    expected.delete(channel);
  }
  assert.equal(ssh.QuickCmdCheck(100), -2);
  assert.match(ssh.LastErrorText, /No quick command channels exist\./);
});

test('Ssh talks to a shell', async (t) => {
  const { ssh } = await login(t);
  assert.equal(ssh.SetTtyMode('ERASE', 1), false);
  assert.ok(ssh.SetTtyMode(' echo ', 0) && ssh.SetTtyMode('VINTR', 5));
  const shell = ssh.OpenSessionChannel();
  assert.ok(ssh.SendReqPty(shell, 'vt100', 90, 30, 0, 0) && ssh.SendReqShell(shell), ssh.LastErrorText);
  const ask = (text, pattern) => {
    assert.ok(ssh.ChannelSendString(shell, `${text}\n`, 'utf-8'), ssh.LastErrorText);
    assert.ok(ssh.ChannelReceiveUntilMatch(shell, pattern, 'utf-8', true), ssh.LastErrorText);
    return ssh.GetReceivedText(shell, 'utf-8');
  };
  const settings = ask('PS1=; stty -a; echo $TERM', 'vt100');
  assert.match(settings, /rows 30; columns 90;[^]*intr = \^E;[^]*erase = \^\?;[^]* -echo /);
  assert.ok(ssh.SendReqWindowChange(shell, 100, 40, 0, 0));
  assert.match(ask('stty size; echo do*ne', 'do*ne'), /40 100/);

  ssh.CaretControl = true;
  ask('echo begins; cat; echo ended', 'begins');
  assert.match(ask('text\n^D', 'ended'), /text\s+ended/);
  ssh.ChannelSendString(shell, 'exit\n', 'utf-8');
  assert.ok(ssh.ChannelReceiveToClose(shell), ssh.GetReceivedText(shell, 'utf-8'));
});

// What each read gives while a channel lives, and when it has ended.
test('Ssh counts what a channel has to take', async (t) => {
  const { ssh } = await login(t);
  const channel = start(ssh, 'cat');
  const reads = (...names) => names.map((name) => ssh[name](channel, ...(name === 'ChannelRead' ? [] : [20])));
  assert.deepEqual(reads('ChannelPoll', 'ChannelPoll'), [-2, -2]);
  assert.equal(ssh.ChannelPoll(channel, 0), -2);
  assert.ok(ssh.ChannelSendData(channel, Buffer.from('0123456789')));
  assert.deepEqual(reads('ChannelRead', 'ChannelPoll', 'ChannelReadAndPoll'), [10, -2, 10]);
  assert.deepEqual([ssh.GetReceivedDataN(channel, 3), ssh.GetReceivedDataN(channel, -1)].map(String), ['012', '3456789']);
  // Characters and colour codes that come in several messages are read whole.
  const texts = ['a\x1b[3', '4mb\xc3', '\xbc'].map((piece) => {
    assert.ok(ssh.ChannelSendData(channel, Buffer.from(piece, 'latin1')) && ssh.ChannelRead(channel) > 0, ssh.LastErrorText);
    return ssh.GetReceivedText(channel, 'utf-8');
  });
  assert.deepEqual(texts, ['a', 'b', 'ü']);
  // One that never gets its rest is not kept for ever.
  assert.ok(ssh.ChannelSendData(channel, Buffer.from([0xe9])) && ssh.ChannelRead(channel) === 1);
  assert.deepEqual([1, 2, 3].map(() => ssh.GetReceivedText(channel, 'utf-8').length), [0, 1, 0]);
  assert.ok(ssh.ChannelSendData(channel, Buffer.from('last')) && ssh.ChannelSendEof(channel));
  assert.ok(ssh.ChannelReceiveToClose(channel), ssh.LastErrorText);
  assert.deepEqual(reads('ChannelRead', 'ChannelPoll', 'ChannelReadAndPoll'), [4, 4, 4]);
  assert.equal(ssh.GetReceivedText(channel, 'utf-8'), 'last');
  // The first who meets the end may hear of 0 bytes, all others that nothing more comes.
  assert.deepEqual(reads('ChannelReadAndPoll', 'ChannelRead', 'ChannelPoll', 'ChannelReadAndPoll'), [0, -1, -1, -1]);
  assert.equal(ssh.ChannelSendData(channel, Buffer.from('x')), false);
  assert.match(ssh.LastErrorText, /Already received CLOSE/);
});

test('Ssh finds texts in what arrives, however it comes', async (t) => {
  const { ssh } = await login(t);
  const channel = start(ssh, "printf '\\033[01;34mblue\\033[0m na'; sleep 0.1; printf 'me: one; name: two'");
  assert.ok(ssh.ChannelReceiveUntilMatch(channel, 'BLUE* NAME', 'utf-8', false), ssh.LastErrorText);
  const patterns = new StringArray();
  patterns.Append('missing');
  patterns.Append('two');
  assert.ok(ssh.ChannelReceiveUntilMatchN(channel, patterns, 'utf-8', true));
  assert.ok(ssh.ChannelReceiveToClose(channel));
  // It is there, whoever met the end before.
  assert.ok(ssh.ChannelReceiveUntilMatch(channel, 'name: two', 'utf-8', true), ssh.LastErrorText);
  assert.equal(ssh.ChannelReceiveUntilMatch(channel, 'three', 'utf-8', true), false);
  assert.match(ssh.LastErrorText, /Failed to receive until match/);

  assert.match(ssh.PeekReceivedText(channel, 'utf-8'), /^\x1b\[01;34mblue/);
  assert.deepEqual([1, 2, 3].map(() => ssh.GetReceivedTextS(channel, 'name:', 'utf-8')), ['blue name:', ' one; name:', '']);
  assert.equal(ssh.GetReceivedText(channel, 'utf-8'), ' two');
});

test('tasks read many channels while others are used, and Disconnect ends them all', async (t) => {
  const { ssh } = await login(t);
  const echoes = Array.from({ length: 10 }, () => start(ssh, 'cat'));
  const tasks = echoes.map((channel) => run(ssh.ChannelReceiveUntilMatchAsync(channel, 'end', 'utf-8', true)));
  for (const channel of echoes) {
    assert.ok(ssh.ChannelSendData(channel, Buffer.alloc(300000, `${channel} `)), ssh.LastErrorText);
    assert.ok(ssh.ChannelSendString(channel, 'end', 'utf-8'));
  }
  for (const task of await Promise.all(tasks)) assert.ok(task.GetResultBool(), task.ResultErrorText);
  for (const channel of echoes) assert.equal(ssh.GetReceivedText(channel, 'utf-8').length, 300003);

  // One waits for any channel while another thread does the reading.
  const waiting = run(ssh.ChannelReadAsync(echoes[0])), message = run(ssh.WaitForChannelMessageAsync(20000));
  for (let channel; (channel = ssh.WaitForChannelMessage(1)) !== -1;) assert.ok(echoes.includes(channel));
  ssh.ChannelSendString(echoes[5], 'news', 'utf-8');
  assert.ok(echoes.includes((await message).GetResultInt()));

  const stuck = echoes.map((channel) => run(ssh.ChannelReceiveToCloseAsync(channel))), begin = Date.now();
  ssh.Disconnect();
  for (const task of await Promise.all(stuck)) assert.equal(task.GetResultBool(), false);
  assert.equal((await waiting).GetResultInt(), -1);
  assert.ok(Date.now() - begin < 5000);
  assert.deepEqual([ssh.IsConnected, ssh.NumOpenChannels, ssh.GetReceivedText(echoes[5], 'utf-8')], [false, 0, 'news']);
  assert.equal(ssh.OpenSessionChannel(), -1);
  assert.match(ssh.LastErrorText, /Must first connect to the SSH server\./);
});

test('Ssh and SFtp wait for no server that only plays for time, nor when they are told to end', async (t) => {
  // One sends line after line, one nothing but IGNORE, others are silent.
  const server = await serve(t, () => {
    let count = 0;
    return net.createServer((socket) => {
      const [first, more] = [['', 'x\n'], ['SSH-2.0-x\r\n', Buffer.from('0000000c060200000000000000000000', 'hex')]][count] || [''];
      socket.on('error', () => {});
      socket.write(first);
      if (more) setInterval(() => socket.write(more), 10);
      tell(++count);
    });
  });
  const begin = Date.now(), clients = [new Ssh(), new Ssh(), new Ssh(), new SFtp()], connecting = [];
  for (const client of clients) {
    client.IdleTimeoutMs = connecting.length < 2 ? 200 : 60000;
    connecting.push(run(client.ConnectAsync('127.0.0.1', server.port)));
    await server.said(connecting.length);
  }
  for (const client of clients.slice(2)) client.Disconnect();
  const tasks = await Promise.all(connecting);
  assert.deepEqual(tasks.map((task) => task.GetResultBool()), [false, false, false, false]);
  for (const task of tasks.slice(0, 2)) assert.match(task.ResultErrorText, /takes too long to set up/);
  assert.ok(Date.now() - begin < 20000);
});

// A server that is written here, and says odd things. `tell` gets what it hears.
const scripted = (t, ident) => {
  const { privateKey: key } = generateKeyPairSync('rsa', { modulusLength: 2048, privateKeyEncoding: { type: 'pkcs1', format: 'pem' }, publicKeyEncoding: { type: 'spki', format: 'pem' } });
  return serve(t, ({ ssh2, key, ident }) => new (require(ssh2).Server)({ hostKeys: [key], ident }, (client) => {
    client.on('error', () => {});
    client.on('authentication', (login) => login.accept());
    let refuses = false;
    client.on('session', (accept, reject) => {
      if (refuses) return reject();
      const session = accept();
      session.on('pty', (accept) => (tell('pty'), accept()));
      session.on('shell', (accept) => accept().on('data', (data) => tell(String(data))));
      session.on('exec', (accept, reject, { command }) => {
        if (command === 'refuse') refuses = true;
        if (command !== 'go') reject();
        if (command === 'leave' || command === 'go') client.end();
      });
    });
  }), { ssh2: require.resolve('ssh2'), key, ident });
};

test('Ssh does as odd servers want it, and tells what they say', async (t) => {
  const server = await scripted(t, 'Cisco-1.25 FlowSsh: WinSSHD'), ssh = connect(t, server);
  assert.ok(ssh.AuthenticatePw('anybody', ''), ssh.LastErrorText);
  const shell = ssh.QuickShell();
  assert.ok(ssh.ChannelSendString(shell, 'ls\r\n', 'utf-8'), ssh.LastErrorText);
  assert.deepEqual(await server.said(1), ['ls\n']);

  assert.equal(ssh.QuickCommand('refuse', ''), null);
  assert.match(ssh.LastErrorText, /Received FAILURE response to exec request\./);
  assert.equal(ssh.OpenSessionChannel(), -1);
  assert.deepEqual([ssh.ChannelOpenFailCode, ssh.IsConnected], [2, true]);

  assert.equal(ssh.ChannelSendString(shell, '漢', 'iso-8859-1'), false);
  assert.equal(ssh.SendReqExec(shell, 'leave'), false);
  assert.equal(ssh.ChannelRead(shell), -1);
  assert.deepEqual([ssh.DisconnectCode, ssh.IsConnected], [11, false]);
  for (const [method, ...more] of [['QuickCommand', ''], ['QuickCmdSend']]) {
    assert.ok(ssh.Connect('127.0.0.1', server.port) && ssh.AuthenticatePw('anybody', ''), ssh.LastErrorText);
    assert.deepEqual([ssh.AuthFailReason, ssh.DisconnectCode], [0, 0]);
    ssh[method]('go', ...more);
    assert.deepEqual([ssh.DisconnectCode, ssh.SendIgnore(), ssh.AuthFailReason], [11, false, 1], method);
  }
});

test('Ssh sees that its connection was lost, and keeps what has come', async (t) => {
  for (const look of [(ssh) => ssh.NumOpenChannels, (ssh, channel) => ssh.ChannelIsOpen(channel), (ssh, channel) => ssh.ChannelPoll(channel, 1) !== -1]) {
    const { ssh, server } = await login(t), channel = start(ssh, 'echo begun; exec sleep 100');
    assert.equal(ssh.ChannelRead(channel), 6, ssh.LastErrorText);
    killDescendants(server.child.pid);
    for (const latest = Date.now() + 20000; look(ssh, channel); await new Promise(setImmediate)) assert.ok(Date.now() < latest);
    assert.deepEqual([ssh.NumOpenChannels, ssh.ChannelIsOpen(channel), ssh.GetReceivedText(channel, 'utf-8')], [0, false, 'begun\n']);
  }
});
