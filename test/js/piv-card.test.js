'use strict';

const { after, test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { execFileSync, spawn } = require('node:child_process');
const { once } = require('node:events');
const { setTimeout: sleep } = require('node:timers/promises');
const { Cert, Pkcs11, Rsa, Vedor2 } = require('../..');

// A card of software in a virtual reader, which a real module speaks to.
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'piv-'));
const env = { ...process.env, LD_PRELOAD: '' }, slots = ['9A', '9C'];
for (const slot of slots) {
  execFileSync('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', `/CN=${slot}`, '-outform', 'DER',
    '-keyout', `${slot}.pem`, '-out', `${slot}.cer`], { cwd: folder, env, stdio: 'ignore' });
}
process.env.PCSCLITE_CSOCK_NAME = path.join(folder, 'socket');
const reader = spawn('python3', [path.join(__dirname, 'card-reader.py'), folder, '3B80810100', 'piv_card'],
  { cwd: folder, env, stdio: ['pipe', 'pipe', 'inherit'] });
const ended = once(reader, 'exit');
const card = async (where) => {
  reader.stdin.write(`${where}\n`);
  await Promise.race([once(reader.stdout, 'data'), ended.then(() => assert.fail('The reader has ended.'))]);
};
after(async () => {
  reader.stdin.end();
  await ended;
  fs.rmSync(folder, { recursive: true });
});

const token = new Pkcs11();
token.SharedLibPath = '/usr/lib/x86_64-linux-gnu/opensc-pkcs11.so';
// The service needs a while to see a card.
const certificates = async () => {
  for (let i = 0; i < 100; ++i, await sleep(100)) {
    token.CloseSession();
    if (token.OpenSession(-1, false) && token.Login(1, '123456') && token.FindAllCerts() && token.NumCerts) break;
  }
  return slots.map((slot) => {
    const cert = new Cert();
    assert.ok(token.FindCert('CN', slot, cert), token.LastErrorText);
    return cert;
  });
};

test('each key of a card signs, also one that wants the PIN every time', async () => {
  await card('in');
  for (const cert of await certificates()) {
    const rsa = new Rsa(), { publicKey } = new crypto.X509Certificate(fs.readFileSync(path.join(folder, `${cert.SubjectCN}.cer`)));
    assert.ok(rsa.SetX509Cert(cert, true), rsa.LastErrorText);
    for (let i = 0; i < 2; ++i)
      assert.ok(crypto.verify('sha256', Buffer.from('hello'), publicKey, rsa.SignString('hello', 'sha256')), rsa.LastErrorText);
  }
});

test('nobody waits for a card that was pulled out while it signed', async () => {
  for (const waitMs of [50, 300]) {
    const certs = await certificates();
    const signing = Array.from({ length: 4 }, (_, i) => {
      const signer = new Vedor2();
      signer.SetSigningCert(certs[i % 2]);
      const task = signer.OpaqueSignBytesAsync(Buffer.from('hello'));
      return new Promise((done) => task.Run(done));
    });
    await sleep(waitMs);
    await card('out');
    await Promise.all(signing);
    await card('in');
  }
  await certificates();
});
