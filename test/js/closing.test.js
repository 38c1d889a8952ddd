'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { Email, Ftp2, Imap, MailMan, Rest } = require('../..');
const { serve } = require('./servers.js');

const run = (task) => new Promise((done) => task.Run(() => done(task)));

test('who closes a connection ends who waits for a silent server', async (t) => {
  const server = await serve(t, () => net.createServer((socket) => (socket.on('error', () => {}), tell(0))));
  const to = (object, settings) => Object.assign(object, settings);
  const cases = [
    [to(new MailMan(), { SmtpHost: '127.0.0.1', SmtpPort: server.port }), 'SmtpConnectAsync', [], 'CloseSmtpConnection'],
    [to(new MailMan(), { MailHost: '127.0.0.1', MailPort: server.port }), 'Pop3ConnectAsync', [], 'Pop3EndSession'],
    [new MailMan(), 'SshOpenTunnelAsync', ['127.0.0.1', server.port], 'SshCloseTunnel'],
    [to(new Imap(), { Port: server.port }), 'ConnectAsync', ['127.0.0.1'], 'Disconnect'],
    [new Imap(), 'SshOpenTunnelAsync', ['127.0.0.1', server.port], 'SshCloseTunnel'],
    [to(new Ftp2(), { Hostname: '127.0.0.1', Port: server.port }), 'ConnectAsync', [], 'Disconnect'],
    [new Rest(), 'ConnectAsync', ['127.0.0.1', server.port, true, false], 'Disconnect', 0],
  ];
  for (const [object, method, more, close, ...how] of cases) {
    const heard = server.told().length, waiting = run(object[method](...more));
    await server.said(heard + 1);
    const begin = Date.now();
    assert.ok(object[close](...how), object.LastErrorText);
    assert.ok(Date.now() - begin < 3000, `${close} stood still`);
    assert.equal((await waiting).GetResultBool(), false);
    // What comes later is not meant.
    assert.doesNotMatch((object[close](...how), object.LastErrorText), /[Aa]borted/);
  }
});

test('a task that closes a connection lets those before it finish', async (t) => {
  const server = await serve(t, () => net.createServer((socket) => {
    socket.on('error', () => {});
    socket.on('data', () => socket.write('250 Fine\r\n'));
    setTimeout(() => socket.write('220 Ready\r\n'), 200);
    tell(0);
  }));
  const Hostname = '127.0.0.1', Port = server.port;
  for (const [object, connect, more, close, isOpen] of [
    [Object.assign(new MailMan(), { SmtpHost: Hostname, SmtpPort: Port }), 'SmtpConnectAsync', [], 'CloseSmtpConnectionAsync',
      (mailMan) => mailMan.IsSmtpConnected],
    [Object.assign(new Imap(), { Port }), 'ConnectAsync', [Hostname], 'DisconnectAsync', (imap) => imap.IsConnected()],
    [Object.assign(new Ftp2(), { Hostname, Port }), 'ConnectOnlyAsync', [], 'DisconnectAsync', (ftp) => ftp.IsConnected],
  ]) {
    const heard = server.told().length, connecting = run(object[connect](...more));
    await server.said(heard + 1);
    const closing = run(object[close]());
    assert.ok((await connecting).GetResultBool(), `${close} did not wait`);
    assert.ok((await closing).GetResultBool());
    assert.equal(isOpen(object), false);
  }
  // Mails that tasks are sending go out whoever closes.
  const mailMan = Object.assign(new MailMan(), { SmtpHost: Hostname, SmtpPort: Port }), heard = server.told().length;
  const connecting = run(mailMan.SmtpConnectAsync());
  await server.said(heard + 1);
  assert.ok(mailMan.CloseSmtpConnection());
  assert.deepEqual([(await connecting).GetResultBool(), mailMan.IsSmtpConnected], [true, false]);
});

test('a mail that the server has, and still looks through, is not cut off', async (t) => {
  const server = await serve(t, () => net.createServer((socket) => {
    socket.on('error', () => {}).write('220 Ready\r\n');
    socket.on('data', (data) => {
      const isWhole = /^\.\r\n/m.test(data);
      setTimeout(() => socket.write(/^DATA/.test(data) ? '354 Go on\r\n' : '250 Fine\r\n'), isWhole ? 3200 : 0);
      if (isWhole) tell(0);
    });
  }));
  const mailMan = Object.assign(new MailMan(), { SmtpHost: '127.0.0.1', SmtpPort: server.port }), email = new Email();
  Object.assign(email, { From: 'ann@example.com', Body: 'Hi' }).AddTo('', 'bob@example.com');
  const sending = run(mailMan.SendEmailAsync(email));
  await server.said(1);
  assert.ok(mailMan.CloseSmtpConnection());
  assert.ok((await sending).GetResultBool());
});
