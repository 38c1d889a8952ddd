'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const net = require('node:net');
const tls = require('node:tls');
const { spawn } = require('node:child_process');
const { once } = require('node:events');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { Cert, Ftp2, Imap, MailMan, Socket, TrustedRoots } = require('../..');
const { certificate, serve, startServer } = require('./servers');

const run = (task) => new Promise((done) => task.Run(() => done(task)));
const ok = (socket, result) => (assert.ok(result, socket.LastErrorText), result);
const read = (name) => fs.readFileSync(certificate(name), 'utf8');
const identity = (name) => {
  const cert = new Cert();
  ok(cert, cert.LoadPem(read(`${name}.pem`) + read(`${name}.key`)));
  return cert;
};
const made = (settings) => Object.assign(new Socket(), { MaxReadIdleMs: 5000, MaxSendIdleMs: 5000, ...settings });
const connected = (host, port, secure, settings) => {
  const socket = made(settings);
  ok(socket, socket.Connect(host, port, secure, 5000));
  return socket;
};
const roots = new TrustedRoots();
ok(roots, roots.LoadPemFile(certificate('root.pem')));

// Answers each line with what it knows of the caller.
const startEcho = (t, options) => serve(t, (files) => tls.createServer({
  ...files, ca: files.ca, cert: fs.readFileSync(files.cert), key: fs.readFileSync(files.key),
}, (socket) => {
  socket.on('error', () => {});
  socket.on('data', (data) => socket.write(`${socket.getPeerCertificate().subject?.CN ?? 'nobody'}: ${data}`));
}), { cert: certificate('server.pem'), key: certificate('server.key'), ca: read('root.pem'), ...options });

test('a client trusts a good certificate for the right host, and shows its own', async (t) => {
  const { port } = await startEcho(t, { requestCert: true, rejectUnauthorized: false, maxVersion: 'TLSv1.2' });
  const socket = connected('localhost', port, true);
  assert.deepEqual([socket.TlsVersion, socket.ConnectFailReason], ['TLS 1.2', 0]);
  assert.equal(socket.GetSslServerCert().SubjectCN, 'localhost');
  assert.equal(socket.GetMyCert(), null);
  ok(socket, socket.SendString('a\n'));
  assert.equal(socket.ReceiveUntilMatch('\n'), 'nobody: a\n');

  const known = made();
  ok(known, known.SetSslClientCertPem(read('client.pem') + read('client.key'), ''));
  ok(known, known.Connect('localhost', port, true, 5000));
  ok(known, known.SendString('c\n'));
  assert.match(known.ReceiveUntilMatch('\n'), /^Test Client: c\n$/);

  const pfx = certificate('../keystores/nss.p12'), fromPfx = made();
  assert.ok(!fromPfx.SetSslClientCertPfx(pfx, 'wrong'));
  ok(fromPfx, fromPfx.SetSslClientCertPfx(pfx, 'A password of more than 32 characters'));
  ok(fromPfx, fromPfx.Connect('localhost', port, true, 5000));
  ok(fromPfx, fromPfx.SendString('d\n'));
  assert.equal(fromPfx.ReceiveUntilMatch('\n'), 'localhost: d\n');
});

test('a certificate for another host is refused, directly, later and through a proxy', async (t) => {
  const { port } = await startEcho(t, { cert: certificate('wrong-name.pem'), key: certificate('wrong-name.key'), maxVersion: 'TLSv1.2' });
  const proxy = await startServer(t, 'microsocks', (at) => ['-i', '127.0.0.1', '-p', at]);
  const through = { SocksVersion: 5, SocksHostname: '127.0.0.1', SocksPort: proxy.port };
  for (const settings of [{}, through]) {
    const socket = made(settings);
    assert.equal(socket.Connect('localhost', port, true, 5000), false);
    assert.equal(socket.ConnectFailReason, 106);
    assert.match(socket.LastErrorText, /certificate is for another host[^]*hostname: localhost/);
    const later = connected('localhost', port, false, settings);
    assert.equal(later.ConvertToSsl(), false);
    assert.equal(later.IsConnected, false);
    ok(socket, Object.assign(socket, { SniHostname: 'elsewhere.test' }).Connect('localhost', port, true, 5000));
  }
});

test('a session goes on with the next connection, and is checked like a new one', async (t) => {
  for (const [name, trusted] of [['server', true], ['wrong-name', false]]) {
    const { port } = await startServer(t, 'openssl', (at) => ['s_server', '-accept', `127.0.0.1:${at}`, '-cert', certificate(`${name}.pem`),
      '-key', certificate(`${name}.key`), '-tls1_2', '-no_ticket', '-www'], { ready: /ACCEPT/ });
    const socket = connected('localhost', port, true, { RequireSslCertVerify: trusted });
    const state = () => (ok(socket, socket.SendString('GET / HTTP/1.0\r\n\r\n')), /New|Reused/.exec(socket.ReceiveUntilMatch('Cipher is'))[0]);
    assert.equal(state(), 'New');
    ok(socket, socket.Connect('LOCALHOST', port, true, 5000));
    assert.equal(state(), 'Reused');
    socket.RequireSslCertVerify = true;
    assert.equal(socket.Connect('localhost', port, true, 5000), trusted);
    assert.equal(socket.ConnectFailReason, trusted ? 0 : 106);
  }
});

test('a certificate that was only looked at is not trusted from then on', async (t) => {
  const cert = read('unknown.pem') + read('stranger.pem'), key = read('unknown.key');
  const greet = (text) => serve(t, ({ cert, key, text }) => tls.createServer({ cert, key },
    (socket) => (socket.on('error', () => {}).resume(), socket.write(text))), { cert, key, text });
  const [imap, ftp, mailMan] = [new Imap(), new Ftp2(), new MailMan()];
  for (const [client, greeting, settings, connect, look] of [
    [imap, '* OK\r\n', (Port) => ({ Port, Ssl: true }), () => imap.Connect('localhost'), () => imap.GetSslServerCert()],
    [ftp, '220 Hi\r\n', (Port) => ({ Port, Ssl: true, Hostname: 'localhost' }), () => ftp.ConnectOnly(), () => ftp.GetSslServerCert()],
    [mailMan, '+OK\r\n', (MailPort) => ({ MailPort, PopSsl: true, MailHost: 'localhost' }), () => mailMan.Pop3Connect(), () => mailMan.GetPop3SslServerCert()],
  ]) {
    Object.assign(client, settings((await greet(greeting)).port), { RequireSslCertVerify: false });
    ok(client, connect());
    assert.ok(look());
    client.RequireSslCertVerify = true;
    client.Disconnect?.() ?? client.Pop3EndSessionNoQuit();
    assert.equal(connect(), false, client.constructor.name);
    assert.match(client.LastErrorText, /certificate verification failed/);
  }
});

test('a server shows its certificate and asks for one', async (t) => {
  const listener = made(), keyless = new Cert();
  assert.ok(keyless.LoadPem(fs.readFileSync(certificate('server.pem'), 'utf8')));
  assert.equal(listener.InitSslServer(keyless), false);
  ok(listener, listener.AddSslAcceptableClientCaDn(' C=AT, O=Quarvel Tests, CN=Test Root '));
  ok(listener, listener.InitSslServer(identity('server')));
  ok(listener, listener.BindAndListen(0, 5));
  const accept = async () => {
    const task = await run(listener.AcceptNextConnectionAsync(10000));
    const served = new Socket();
    return served.LoadTaskResult(task) ? served : null;
  };
  const callers = (...more) => {
    const child = spawn('openssl', ['s_client', '-connect', `127.0.0.1:${listener.ListenPort}`, '-CAfile', certificate('root.pem'),
      '-verify_return_error', '-quiet', ...more], { env: { ...process.env, LD_PRELOAD: '' } });
    t.after(() => child.kill());
    return child;
  };
  for (let round = 0; round < 2; round++) {  // it keeps the certificate when it closes
    const caller = callers('-cert', certificate('client.pem'), '-key', certificate('client.key'));
    const served = await accept();
    ok(listener, served);
    assert.match(served.TlsVersion, /TLS 1/);
    assert.equal(served.NumReceivedClientCerts, 2);  // its own and the root
    assert.match(served.GetReceivedClientCert(0).SubjectCN, /client/i);
    assert.equal(served.GetMyCert().SubjectCN, 'localhost');
    caller.stdin.write('hello\n');
    assert.equal((await run(served.ReceiveUntilMatchAsync('\n'))).GetResultString(), 'hello\n');
    ok(served, served.SendString('there\n'));
    assert.equal(String((await once(caller.stdout, 'data'))[0]), 'there\n');
    assert.ok((await run(served.CloseAsync(1000))).TaskSuccess);
    ok(listener, listener.Close(100));
    const { port } = await startEcho(t);
    ok(listener, listener.Connect('localhost', port, true, 5000));
    ok(listener, listener.Close(100));
    ok(listener, listener.BindAndListen(0, 5));
  }
  callers('-cert', certificate('server-ec.pem'), '-key', certificate('server-ec.key'));
  ok(listener, await accept());
  callers();
  assert.equal(await accept(), null);  // nobody without a certificate
  assert.notEqual(listener.AcceptFailReason, 0);
});

test('both sides go to TLS and back on a connection that is there', async () => {
  const listener = made();
  ok(listener, listener.BindAndListen(0, 5));
  const plain = net.connect(listener.ListenPort, '127.0.0.1');
  const served = new Socket();
  assert.ok(served.LoadTaskResult(await run(listener.AcceptNextConnectionAsync(5000))));
  ok(served, served.InitSslServer(identity('server-ec')));
  assert.equal(served.Ssl, false);
  const converting = run(served.ConvertToSslAsync());
  const secure = tls.connect({ socket: plain, host: 'localhost', servername: 'localhost', ca: read('root.pem') });
  await once(secure, 'secureConnect');
  ok(served, (await converting).TaskSuccess);
  secure.write('under TLS');
  assert.equal((await run(served.ReceiveStringAsync())).GetResultString(), 'under TLS');
  secure.destroy();

  const client = made(), another = new Socket();
  const accepting = run(listener.AcceptNextConnectionAsync(5000));
  ok(client, (await run(client.ConnectAsync('localhost', listener.ListenPort, false, 5000))).TaskSuccess);
  assert.ok(another.LoadTaskResult(await accepting));
  ok(another, another.InitSslServer(identity('server')));
  for (const step of ['ConvertToSslAsync', 'ConvertFromSslAsync']) {
    const [one, two] = await Promise.all([run(another[step]()), run(client[step]())]);
    ok(client, two.TaskSuccess);
    ok(another, one.TaskSuccess);
    ok(client, client.SendString(step));
    assert.equal(another.ReceiveString(), step);
  }
  assert.equal(client.ConvertFromSsl(), false);
  assert.equal(client.TlsRenegotiate(), false);
  assert.match(client.LastErrorText, /This is not a TLS connection/);
});

test('keys are made anew on a connection', async (t) => {
  const { port } = await startServer(t, 'openssl', (at) => ['s_server', '-accept', `127.0.0.1:${at}`, '-cert', certificate('server.pem'),
    '-key', certificate('server.key'), '-tls1_2', '-client_renegotiation', '-rev'], { ready: /ACCEPT/, input: true });
  const socket = connected('localhost', port, true);
  ok(socket, socket.TlsRenegotiate());
  ok(socket, socket.SendString('abc\n'));
  assert.equal(socket.ReceiveUntilMatch('\n'), 'cba\n');
});

test('a server that cannot read the greeting of TLS 1.3 is asked once more without', async (t) => {
  const { port } = await serve(t, ({ cert, key }) => {
    const old = tls.createServer({ cert: fs.readFileSync(cert), key: fs.readFileSync(key), maxVersion: 'TLSv1.2' }, (socket) => socket.end('old'));
    let callers = 0;
    return net.createServer((socket) => (callers++ ? old.emit('connection', socket) : socket.end()));
  }, { cert: certificate('server.pem'), key: certificate('server.key') });
  const socket = connected('localhost', port, true);
  assert.match(socket.LastErrorText, /Failed to read the TLS server hello\.  Retry without TLS 1\.3/);
  assert.equal(socket.ReceiveString(), 'old');
});

test('a peer that never stops holds up nobody', async (t) => {
  const endless = ({ cert, key, bytes }) => {
    const flood = (socket) => {
      const data = Buffer.concat(Array(1000).fill(Buffer.from(bytes)));
      const go = () => { while (socket.write(data)); };
      socket.on('error', () => {}).on('drain', go).resume();
      go();
    };
    return cert ? tls.createServer({ cert: fs.readFileSync(cert), key: fs.readFileSync(key), allowHalfOpen: true }, flood) : net.createServer(flood);
  };
  const handshakes = [
    [[21, 3, 3, 0, 2, 1, 90], /nothing but empty records and warnings/],
    [[22, 3, 3, 0, 0], /nothing but empty records and warnings/],
    [[22, 3, 3, 0, 5, 99, 0, 0, 1, 0], /handshake has no end/],
  ];
  for (const [bytes, reason] of handshakes) {
    const { port } = await serve(t, endless, { bytes }), socket = made();
    assert.equal(socket.Connect('localhost', port, true, 60000), false);
    assert.match(socket.LastErrorText, reason);
  }
  for (const secure of [false, true]) {
    const { port } = await serve(t, endless, { bytes: [120], ...secure && { cert: certificate('server.pem'), key: certificate('server.key') } });
    const socket = connected('localhost', port, secure);
    const receiving = run(socket.ReceiveUntilByteAsync(10));
    while (!socket.ReceivedCount) await sleep(5);
    socket.AbortCurrent = true;
    await receiving;
    assert.equal(socket.ReceiveFailReason, 6);
    ok(socket, socket.Close(200));
  }
  const { port } = await serve(t, endless, { bytes: [120], cert: certificate('server.pem'), key: certificate('server.key') });
  const socket = connected('localhost', port, true, { MaxReadIdleMs: 1000 });
  assert.equal(socket.ConvertFromSsl(), false);
  assert.match(socket.LastErrorText, /goes on sending TLS records/);
});

test('a peer that never goes on holds up nobody', async (t) => {
  const silent = await serve(t, () => net.createServer((socket) => socket.on('error', () => {})));
  const plain = made({ MaxReadIdleMs: 0 });
  assert.equal(plain.Connect('localhost', silent.port, true, 200), false);

  const greeting = await serve(t, () => net.createServer((socket) => socket.on('error', () => {}).write('220 mail.test ready\r\n')));
  assert.equal(made({ MaxReadIdleMs: 0 }).Connect('localhost', greeting.port, true, 0), false);  // no time-out ends this

  // One that stops reading
  const deaf = await serve(t, ({ cert, key }) => tls.createServer({ cert: fs.readFileSync(cert), key: fs.readFileSync(key) }, (socket) => {
    socket.on('error', () => {}).pause();
  }), { cert: certificate('server.pem'), key: certificate('server.key') });
  const socket = connected('localhost', deaf.port, true, { MaxSendIdleMs: 0 });
  const sending = run(socket.SendBytesAsync(Buffer.alloc(50_000_000)));
  await sleep(300);
  socket.Close(500);
  assert.equal((await sending).TaskSuccess, false);

  // One that says a byte now and then
  const listener = made({ MaxReadIdleMs: 0 }), start = Date.now();
  ok(listener, listener.InitSslServer(identity('server')));
  ok(listener, listener.BindAndListen(0, 5));
  const accepting = run(listener.AcceptNextConnectionAsync(1000));
  const slow = net.connect(listener.ListenPort, '127.0.0.1').on('error', () => {});
  slow.write(Buffer.from([22, 3, 1, 0x40, 0]));
  const timer = setInterval(() => slow.write('x'), 200);
  assert.equal((await accepting).TaskSuccess, false);
  assert.ok(Date.now() - start < 10000);
  clearInterval(timer);
  slow.destroy();
});

test('Close ends a connect that waits for an answer', async (t) => {
  const { port, said } = await serve(t, () => net.createServer((socket) => (socket.on('error', () => {}), tell('caller'))));
  const socket = made({ MaxReadIdleMs: 0 });
  const connecting = run(socket.ConnectAsync('localhost', port, true, 0));
  await said(1);
  ok(socket, socket.Close(100));
  assert.equal((await connecting).TaskSuccess, false);
  assert.equal(socket.ConnectFailReason, 4);
});
