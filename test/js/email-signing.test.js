'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { spawnSync } = require('node:child_process');
const { Cert, Email, Pfx, PrivateKey, XmlCertVault } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'email-signing-'));
test.after(() => fs.rmSync(folder, { recursive: true }));
const at = (name) => path.join(folder, name);
const openssl = (...args) => {
  const done = spawnSync('openssl', args, { cwd: folder, env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(done.status, 0, String(done.stderr));
  return done.stdout;
};

openssl('req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=Authority', '-keyout', 'ca.key', '-out', 'ca.pem');
for (const name of ['zoe', 'bob'])
  openssl('req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', `/CN=${name}/O=Example/emailAddress=${name}@example.org`, '-keyout',
    `${name}.key`, '-out', `${name}.pem`, '-CA', 'ca.pem', '-CAkey', 'ca.key', '-addext', 'basicConstraints=CA:FALSE');
openssl('pkcs12', '-export', '-in', 'bob.pem', '-inkey', 'bob.key', '-passout', 'pass:secret', '-out', 'bob.pfx');
const certOf = (name) => {
  const cert = new Cert();
  assert.ok(cert.LoadPem(fs.readFileSync(at(`${name}.pem`), 'latin1')));
  return cert;
};
const keyOf = (name) => {
  const key = new PrivateKey();
  assert.ok(key.LoadPem(fs.readFileSync(at(`${name}.key`), 'latin1')));
  return key;
};

// What openssl signs, and then encrypts for Bob
fs.writeFileSync(at('text'), 'Content-Type: text/plain; charset=utf-8\r\n\r\nGrüße\r\n');
const header = ['-from', 'zoe@example.org', '-to', 'bob@example.org', '-subject', 'Hi'];
const signed = openssl('smime', '-sign', '-in', 'text', '-signer', 'zoe.pem', '-inkey', 'zoe.key', '-certfile', 'ca.pem', ...header);
fs.writeFileSync(at('signed.eml'), signed);
const sealed = openssl('smime', '-encrypt', '-aes128', '-in', 'signed.eml', ...header, 'bob.pem');

test('tells who signed a mail, and for whom it was encrypted', () => {
  const ways = {
    SetDecryptCert2: (email) => email.SetDecryptCert2(certOf('bob'), keyOf('bob')),
    SetDecryptCert: (email) => {
      const cert = certOf('bob');
      return cert.SetPrivateKey(keyOf('bob')) && email.SetDecryptCert(cert);
    },
    AddPfxSourceFile: (email) => email.AddPfxSourceFile(at('bob.pfx'), 'secret'),
    AddPfxSourceData: (email) => email.AddPfxSourceData(fs.readFileSync(at('bob.pfx')), 'secret'),
    UseCertVault: (email) => {
      const vault = new XmlCertVault(), pfx = new Pfx();
      return pfx.LoadPfxFile(at('bob.pfx'), 'secret') && vault.AddPfx(pfx) && email.UseCertVault(vault);
    },
  };
  for (const [name, give] of Object.entries(ways)) {
    const email = new Email();
    assert.ok(give(email), `${name}: ${email.LastErrorText}`);
    assert.ok(email.SetFromMimeBytes(sealed));
    assert.deepEqual([email.ReceivedEncrypted, email.Decrypted, email.ReceivedSigned, email.SignaturesValid], [true, true, true, true], name);
    assert.equal(email.SignedBy, 'zoe, Example, zoe@example.org');
    assert.equal(email.EncryptedBy, 'bob, Example, bob@example.org');
    assert.equal(email.GetSignedByCert().SubjectCN, 'zoe');
    assert.equal(email.GetEncryptedByCert().SubjectCN, 'bob');
    assert.equal(email.GetSignedByCertChain().NumCerts, 2);
    assert.equal(email.Body.trim(), 'Grüße');
    // Written, moved or seen by its headers, it is the same mail. With another text it isn't.
    email.GetMime();
    email.AddHeaderField('X-Seen', 'yes');
    assert.deepEqual([email.SignaturesValid, email.Clone().SignaturesValid, email.SignedBy !== ''], [true, true, true]);
    name.endsWith('2') ? email.AddStringAttachment('a.txt', 'x') : email.Body = 'Changed';
    assert.deepEqual([email.SignaturesValid, email.SignedBy, email.ReceivedSigned], [false, '', true]);
  }

  const stranger = new Email();
  assert.equal(stranger.AddPfxSourceFile(at('bob.pfx'), 'wrong'), false);
  assert.equal(stranger.SetDecryptCert2(certOf('bob'), keyOf('zoe')), false);
  assert.ok(stranger.SetFromMimeBytes(sealed));
  assert.deepEqual([stranger.ReceivedEncrypted, stranger.Decrypted, stranger.SignaturesValid, stranger.SignedBy], [true, false, false, '']);
  assert.equal(stranger.GetSignedByCert(), null);
  assert.equal(stranger.GetSignedByCertChain(), null);

  assert.ok(stranger.SetFromMimeBytes(Buffer.from(String(signed).replace(/Gr[^\r\n]*e/, 'Changed'))));
  assert.deepEqual([stranger.ReceivedSigned, stranger.SignaturesValid], [true, false]);
});

test('keeps what a mail shall be signed and encrypted with', () => {
  const email = new Email();
  const defaults = {
    Pkcs7CryptAlg: 'aes', Pkcs7KeyLength: 128, SigningHashAlg: 'sha1', SigningAlg: 'PKCS1-V1_5', OaepPadding: false,
    OaepHash: 'sha256', OaepMgfHash: 'sha1', SendSigned: false, SendEncrypted: false,
  };
  for (const [name, value] of Object.entries(defaults)) assert.equal(email[name], value, name);
  for (const [name, given, kept] of [
    ['Pkcs7CryptAlg', 'des', 'des'], ['Pkcs7CryptAlg', 'none such', 'none such'], ['Pkcs7KeyLength', 256, 256],
    ['SigningHashAlg', 'SHA-256', 'sha256'], ['SigningAlg', 'rsassa-Pss', 'RSASSA-PSS'], ['SigningAlg', 'x', 'PKCS1-V1_5'],
    ['OaepPadding', true, true], ['OaepHash', 'sha512', 'sha512'], ['OaepMgfHash', 'sha256', 'sha256'], ['SendSigned', true, true],
    ['SendEncrypted', true, true],
  ]) {
    email[name] = given;
    assert.equal(email[name], kept, name);
  }

  assert.equal(email.GetSigningCert(), null);
  assert.match(email.LastErrorText, /No signing certificate has been set for this email\./);
  assert.equal(email.GetEncryptCert(), null);
  assert.match(email.LastErrorText, /No encrypt certificate has been set for this email\./);
  assert.ok(email.SetSigningCert2(certOf('zoe'), keyOf('zoe')));
  assert.equal(email.SetSigningCert2(certOf('bob'), keyOf('zoe')), false);
  assert.equal(email.SetSigningCert2(certOf('bob'), new PrivateKey()), false);
  assert.match(email.LastErrorText, /Invalid private key\./);
  assert.equal(email.SetSigningCert(new Cert()), false);
  assert.equal(email.GetSigningCert().SubjectCN, 'zoe');
  assert.ok(email.GetSigningCert().HasPrivateKey());
  assert.ok(email.SetSigningCert(certOf('bob')));
  assert.equal(email.GetSigningCert().SubjectCN, 'bob');

  assert.ok(email.AddEncryptCert(certOf('zoe')) && email.AddEncryptCert(certOf('bob')));
  assert.equal(email.GetEncryptCert().SubjectCN, 'zoe');
  assert.ok(email.SetEncryptCert(certOf('bob')));
  assert.equal(email.GetEncryptCert().SubjectCN, 'bob');
  email.ClearEncryptCerts();
  assert.equal(email.GetEncryptCert(), null);
  assert.ok(email.SetDecryptCert(certOf('ca')));
  assert.equal(email.FindIssuer(certOf('zoe')).SubjectCN, 'Authority');
});

test('bodies under a password', () => {
  const email = new Email();
  email.Body = 'Grüße';
  email.AddHtmlAlternativeBody('<b>Grüße</b>');
  email.AddDataAttachment('a.bin', Buffer.from([0, 255]));
  assert.ok(email.AesEncrypt('Kennwört'));
  const stored = new Email();
  assert.ok(stored.SetFromMimeBytes(email.GetMimeBinary()));
  const before = stored.GetMime();
  assert.ok(!before.includes('Gr'));
  assert.equal(stored.AesDecrypt('wrong'), false);
  assert.equal(stored.GetMime(), before);
  assert.ok(stored.AesDecrypt('Kennwört'), stored.LastErrorText);
  assert.deepEqual([stored.GetPlainTextBody().trim(), stored.GetHtmlBody().includes('<b>Grüße</b>')], ['Grüße', true]);
  assert.deepEqual(stored.GetAttachmentData(0), Buffer.from([0, 255]));
});
