'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { Ftp2, Imap, MailMan } = require('../..');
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
  ];
  for (const [object, method, more, close] of cases) {
    const heard = server.told().length, waiting = run(object[method](...more));
    await server.said(heard + 1);
    const begin = Date.now();
    assert.ok(object[close](), object.LastErrorText);
    assert.ok(Date.now() - begin < 3000, `${close} stood still`);
    assert.equal((await waiting).GetResultBool(), false);
    // What comes later is not meant.
    assert.doesNotMatch((object[close](), object.LastErrorText), /[Aa]borted/);
  }
});
