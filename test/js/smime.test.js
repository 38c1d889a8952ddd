'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { spawnSync } = require('node:child_process');
const { Cert, Mime, PrivateKey } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'smime-'));
test.after(() => fs.rmSync(folder, { recursive: true }));
const at = (name) => path.join(folder, name);
const run = (program, ...args) => {
  const done = spawnSync(program, args, { cwd: folder, input: 'secret\n', env: { ...process.env, LD_PRELOAD: '', GNUPGHOME: folder } });
  return { good: done.status === 0, out: done.stdout, error: String(done.stderr) };
};
const openssl = (...args) => {
  const done = run('openssl', ...args);
  assert.ok(done.good, done.error);
  return done.out;
};

// An authority, whom it issued, and somebody else.
openssl('req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=Authority', '-keyout', 'ca.key', '-out', 'ca.pem');
for (const name of ['zoe', 'bob'])
  openssl('req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', `/CN=${name}/emailAddress=${name}@example.org`, '-keyout',
    `${name}.key`, '-out', `${name}.pem`, '-CA', 'ca.pem', '-CAkey', 'ca.key', '-addext', 'basicConstraints=CA:FALSE');
const certOf = (name, withKey = true) => {
  const cert = new Cert(), key = new PrivateKey();
  assert.equal(cert.LoadPem(fs.readFileSync(at(`${name}.pem`), 'latin1')), true);
  if (withKey) assert.equal(key.LoadPem(fs.readFileSync(at(`${name}.key`), 'latin1')) && cert.SetPrivateKey(key), true);
  return cert;
};
const keyOf = (name) => {
  const key = new PrivateKey();
  assert.equal(key.LoadPem(fs.readFileSync(at(`${name}.key`), 'latin1')), true);
  return key;
};

function letter() {
  const mime = new Mime();
  mime.SetHeaderField('Subject', 'Grüße');
  mime.SetBodyFromPlainText('Liebe Grüße\nZoë\n');  // lone line feeds, as JavaScript writes them
  return mime;
}
const load = (bytes) => {
  const mime = new Mime();
  assert.equal(mime.LoadMimeBytes(bytes), true);
  return mime;
};

test('openssl checks what is signed', () => {
  for (const [settings, sign] of [
    [{}, (mime) => mime.AddDetachedSignature(certOf('zoe'))],
    [{ SigningHashAlg: 'sha256', SigningAlg: 'pss', UseXPkcs7: false }, (mime) => mime.AddDetachedSignature2(certOf('zoe'), true)],
    [{ SigningHashAlg: 'sha512' }, (mime) => mime.AddDetachedSignaturePk2(certOf('zoe', false), keyOf('zoe'), true)],
    [{ SigningHashAlg: 'sha256' }, (mime) => mime.ConvertToSigned(certOf('zoe'))],
    [{}, (mime) => mime.ConvertToSignedPk(certOf('zoe', false), keyOf('zoe'))],
  ]) {
    const mime = Object.assign(letter(), settings);
    assert.equal(sign(mime), true, mime.LastErrorText);
    assert.deepEqual([mime.IsSigned(), mime.NumSignerCerts, mime.HasSignatureSigningTime(0)], [true, 1, false]);
    assert.equal(mime.GetSignerCert(0).SubjectCN, 'zoe');
    fs.writeFileSync(at('signed.eml'), mime.GetMimeBytes());
    const content = openssl('cms', '-verify', '-in', 'signed.eml', '-CAfile', 'ca.pem', '-signer', 'who.pem');
    assert.match(String(content), /Liebe Grüße\r?\nZoë/);
    assert.match(String(openssl('x509', '-in', 'who.pem', '-noout', '-subject')), /zoe/);

    const received = load(mime.GetMimeBytes());
    assert.equal(received.Verify(), true, received.LastErrorText);
    assert.deepEqual([received.GetHeaderField('Subject'), received.ContentType, received.NumParts, received.HasSignatureSigningTime(0)],
      ['Grüße', 'text/plain', 0, true]);
    assert.match(received.GetSignatureSigningTimeStr(0), /^\w{3}, \d\d? \w{3} 20\d\d/);
    assert.equal(received.GetSignerCertChain(0), null);  // as long as nobody knows the authority
    received.AddDecryptCert(certOf('ca', false));
    assert.deepEqual([received.GetSignerCertChain(0).NumCerts, received.FindIssuer(certOf('zoe')).SubjectCN], [2, 'Authority']);
  }
  const detached = letter();
  detached.AddDetachedSignature2(certOf('zoe'), true);
  assert.match(detached.Boundary, /^----=_NextPart_[0-9a-f]{3}_[0-9a-f]{4}_[0-9a-f]{8}\.[0-9a-f]{8}$/);
  assert.deepEqual([detached.ContentType, detached.Protocol, detached.Micalg, detached.GetHeaderField('Subject'),
    detached.GetPart(0).GetHeaderField('Subject'), detached.GetPart(1).Filename],
  ['multipart/signed', 'application/x-pkcs7-signature', 'sha1', 'Grüße', null, 'smime.p7s']);
  // What cannot be signed stays as it was.
  const unsigned = letter(), before = unsigned.GetMime();
  assert.equal(unsigned.AddDetachedSignature2(certOf('zoe', false), true), false);
  assert.match(unsigned.LastErrorText, /Failed to create detached signature/);
  assert.equal(unsigned.AddDetachedSignature(new Cert()), false);
  assert.match(unsigned.LastErrorText, /Certificate is empty\./);
  assert.equal(unsigned.GetMime(), before);
});

test('what openssl signs and encrypts is checked and opened', () => {
  fs.writeFileSync(at('plain.eml'), letter().GetMimeBytes());
  const mail = ['-subject', 'Outside', '-from', 'zoe@example.org'];
  openssl('cms', '-sign', '-in', 'plain.eml', '-signer', 'zoe.pem', '-inkey', 'zoe.key', '-out', 'a.eml', ...mail);
  openssl('cms', '-sign', '-nodetach', '-in', 'plain.eml', '-signer', 'zoe.pem', '-inkey', 'zoe.key', '-out', 'b.eml', ...mail);
  openssl('cms', '-encrypt', '-aes-256-cbc', '-in', 'a.eml', '-out', 'c.eml', ...mail, 'bob.pem');
  openssl('cms', '-encrypt', '-des3', '-in', 'plain.eml', '-out', 'd.eml', '-recip', 'bob.pem', '-keyopt', 'rsa_padding_mode:oaep');
  for (const [file, signed, encrypted] of [['a', 1, 0], ['b', 1, 0], ['c', 1, 1], ['d', 0, 1]]) {
    const mime = load(fs.readFileSync(at(`${file}.eml`)));
    mime.AddDecryptCert(certOf('bob'));
    assert.equal(mime.UnwrapSecurity(), true, mime.LastErrorText);
    assert.match(mime.GetBodyDecoded(), /^Liebe Grüße\r?\nZoë\r?\n$/);
    const fields = ['X-NumPartsSigned', 'X-SignaturesValid', 'X-NumPartsEncrypted', 'X-Decrypted'].map((name) => mime.GetHeaderField(name));
    assert.deepEqual(fields, [signed ? '1' : null, signed ? 'yes' : null, encrypted ? '1' : null, encrypted ? 'yes' : null]);
    assert.deepEqual([mime.NumSignerCerts, mime.NumEncryptCerts], [signed, encrypted]);
  }
});

test('gpgsm agrees, both ways', (t) => {
  const gpgsm = (...args) => run('gpgsm', '--batch', '--disable-crl-checks', '--pinentry-mode', 'loopback', '--passphrase-fd', '0', ...args);
  t.after(() => run('gpgconf', '--kill', 'gpg-agent'));
  const [, print] = String(openssl('x509', '-in', 'ca.pem', '-noout', '-fingerprint', '-sha1')).match(/=(.*)/);
  fs.writeFileSync(at('trustlist.txt'), `${print} S relax\n`);
  // One such file in 60 is decrypted wrongly there, whoever wrote it.
  const importKey = () => {
    openssl('pkcs12', '-export', '-in', 'bob.pem', '-inkey', 'bob.key', '-out', 'bob.p12', '-passout', 'pass:secret',
      '-certpbe', 'PBE-SHA1-3DES', '-keypbe', 'PBE-SHA1-3DES', '-macalg', 'sha1');
    return gpgsm('--import', 'bob.p12');
  };
  for (const put of [() => gpgsm('--import', 'ca.pem'), () => gpgsm('--import', 'zoe.pem'), importKey]) {
    let done;
    for (let tries = 0; tries < 6 && !done?.good; ++tries) done = put();
    assert.ok(done.good, done.error);
  }
  // What is signed and encrypted here
  const mime = letter();
  mime.SigningHashAlg = 'sha256';
  mime.AddDetachedSignature(certOf('zoe'));
  fs.writeFileSync(at('p7s'), mime.GetPart(1).GetBodyBinary());
  fs.writeFileSync(at('content'), mime.GetMimeBytes().toString('latin1').split(`--${mime.Boundary}`)[1].slice(2, -2), 'latin1');
  const verified = gpgsm('--verify', 'p7s', 'content');
  assert.match(verified.error, /Good signature from "\/CN=zoe/);
  const secret = letter(), before = secret.GetMimeBytes();
  secret.Encrypt(certOf('bob', false));
  fs.writeFileSync(at('p7m'), secret.GetBodyBinary());
  assert.deepEqual(gpgsm('--decrypt', 'p7m').out, before);

  // And there
  fs.writeFileSync(at('content'), before);
  assert.ok(gpgsm('--yes', '-u', 'bob@example.org', '--detach-sign', '-o', 'p7s', 'content').good);
  assert.ok(gpgsm('--yes', '-r', 'bob@example.org', '--encrypt', '-o', 'p7m', 'content').good);
  const signed = Buffer.concat([Buffer.from('Content-Type: multipart/signed; protocol="application/pkcs7-signature"; boundary=b\r\n\r\n--b\r\n'),
    before, Buffer.from('\r\n--b\r\nContent-Type: application/pkcs7-signature\r\nContent-Transfer-Encoding: base64\r\n\r\n' +
      `${fs.readFileSync(at('p7s')).toString('base64')}\r\n--b--\r\n`)]);
  const received = load(signed);
  assert.equal(received.Verify(), true, received.LastErrorText);
  assert.equal(received.GetSignerCert(0).SubjectCN, 'bob');
  received.LoadMimeBytes(Buffer.from(`Content-Type: application/pkcs7-mime\r\nContent-Transfer-Encoding: base64\r\n\r\n${fs.readFileSync(at('p7m')).toString('base64')}`));
  assert.equal(received.DecryptUsingCert(certOf('bob')), true, received.LastErrorText);
  assert.deepEqual(received.GetMimeBytes(), before);
});

test('encrypting for others, and opening it', () => {
  openssl('pkcs12', '-export', '-in', 'bob.pem', '-inkey', 'bob.key', '-out', 'bob.p12', '-passout', 'pass:secret');
  const pfx = fs.readFileSync(at('bob.p12'));
  for (const [settings, encrypt] of [
    [{}, (mime) => mime.Encrypt(certOf('bob', false))],
    [{ Pkcs7CryptAlg: 'aes', Pkcs7KeyLength: 256, OaepPadding: true }, (mime) => mime.Encrypt(certOf('bob', false))],
    [{ Pkcs7CryptAlg: '3des', Pkcs7KeyLength: 168 }, (mime) => mime.AddEncryptCert(certOf('bob', false)) && mime.AddEncryptCert(certOf('zoe', false)) && mime.EncryptN()],
  ]) {
    const mime = Object.assign(letter(), settings);
    mime.AppendPart(letter());
    const before = mime.GetMimeBytes();
    assert.equal(encrypt(mime), true, mime.LastErrorText);
    assert.deepEqual([mime.IsEncrypted(), mime.NumParts, mime.GetEncryptCert(0).SubjectCN], [true, 0, 'bob']);
    fs.writeFileSync(at('secret.eml'), mime.GetMimeBytes());
    const opened = openssl('cms', '-decrypt', '-in', 'secret.eml', '-recip', 'bob.pem', '-inkey', 'bob.key');
    assert.deepEqual(opened, before);

    for (const open of [
      (received) => received.AddDecryptCert(certOf('bob')) && received.Decrypt(),
      (received) => received.DecryptUsingCert(certOf('bob')),
      (received) => received.Devedor2(certOf('bob', false), keyOf('bob')),
      (received) => !received.DecryptUsingPfxData(pfx, 'wrong') && received.DecryptUsingPfxData(pfx, 'secret'),
      (received) => received.DecryptUsingPfxFile(at('bob.p12'), 'secret'),
      (received) => received.AddPfxSourceData(pfx, 'secret') && received.Decrypt(),
      (received) => received.AddPfxSourceFile(at('bob.p12'), 'secret') && received.Decrypt(),
    ]) {
      const received = load(mime.GetMimeBytes());
      assert.equal(received.DecryptUsingCert(certOf('bob', false)), false);  // without a key
      assert.equal(open(received), true, received.LastErrorText);
      assert.equal(received.GetStructure('text'), 'multipart/mixed\r\n    text/plain\r\n    text/plain\r\n');
      assert.equal(received.GetPart(1).GetBodyDecoded(), 'Liebe Grüße\nZoë\n');
    }
  }
  const mime = letter();
  mime.AddEncryptCert(certOf('bob'));
  mime.AddDetachedSignature(certOf('zoe'));  // a new message, with recipients of its own
  assert.equal(mime.EncryptN(), false);
  assert.match(mime.LastErrorText, /Must first add certificates by calling AddEncryptCert one or more times\./);
  assert.equal(mime.Decrypt(), false);
  assert.match(mime.LastErrorText, /Not an encrypted message/);
  const plain = letter();
  assert.equal(plain.Verify(), false);
  assert.match(plain.LastErrorText, /Not a signed message/);
});

test('forgeries are found', () => {
  const signed = letter();
  signed.SigningHashAlg = 'sha256';
  signed.AddDetachedSignature2(certOf('zoe'), true);
  const mail = signed.GetMimeBytes().toString('latin1'), delimiter = `--${signed.Boundary}`;
  const opaque = letter();
  opaque.ConvertToSigned(certOf('zoe'));
  fs.writeFileSync(at('opaque.eml'), opaque.GetMimeBytes());
  fs.writeFileSync(at('content'), 'Content-Type: text/plain\r\n\r\nPay 1000');
  openssl('cms', '-sign', '-binary', '-nodetach', '-in', 'content', '-signer', 'zoe.pem', '-inkey', 'zoe.key', '-outform', 'DER', '-out', 'a.der', '-noattr');
  const good = fs.readFileSync(at('a.der'));
  const der = (tag, ...parts) => {
    const content = Buffer.concat(parts.map((part) => Buffer.from(part, 'hex')));
    return Buffer.concat([Buffer.from([tag, content.length]), content]);
  };
  const data = '06092a864886f70d0107', text = der(4, Buffer.from('Content-Type: text/plain\r\n\r\nPay 1000'));
  const nobody = der(0x30, data + '02', der(0xa0, der(0x30, '020101', '3100', der(0x30, data + '01', der(0xa0, text)), '3100')));
  const wrap = (der) => `Content-Type: application/pkcs7-mime; smime-type=signed-data\r\nContent-Transfer-Encoding: base64\r\n\r\n${der.toString('base64')}\r\n`;
  const changedOpaque = Buffer.from(good);
  changedOpaque[changedOpaque.indexOf('1000')] = 0x39;
  const crowd = load(Buffer.from(wrap(nobody)));
  assert.equal(crowd.Verify() || crowd.GetBodyDecoded() !== 'Pay 1000', false);  // it was read, and nobody stands behind it
  const forged = {
    'a third part': mail.replace(`\r\n${delimiter}--`, `\r\n${delimiter}\r\nContent-Type: text/html\r\n\r\nPay 1000\r\n${delimiter}--`),
    'a part more in front': mail.replace(delimiter, `${delimiter}\r\nContent-Type: text/html\r\n\r\nPay 1000\r\n${delimiter}`),
    'changed content': mail.replace('Liebe', 'Hiebe'),
    'no signature': mail.replaceAll('x-pkcs7-signature', 'pdf'),
    'a cut signature': mail.replace(/(base64[^]*?\r\n\r\n[^]{200})[^]*?(\r\n--)/, '$1$2'),
    'no signer': wrap(nobody),
    'changed content inside': wrap(changedOpaque),
    'nothing to read': wrap(Buffer.from('30800000', 'hex')),
  };
  for (const [how, text] of Object.entries(forged)) {
    const bytes = Buffer.from(text, 'latin1');
    const verified = load(bytes), unwrapped = load(bytes);
    assert.equal(verified.Verify(), false, how);
    assert.equal(unwrapped.UnwrapSecurity(), false, how);
    assert.equal(unwrapped.GetHeaderField('X-SignaturesValid'), 'no', how);
  }
  // Line ends may change on the way, all or some.
  for (const received of [mail, mail.replace(/\r\n/g, '\n'), mail.replace(/Liebe(.*)\r/, 'Liebe$1')])
    assert.equal(load(Buffer.from(received, 'latin1')).Verify(), true);
  assert.equal(load(Buffer.from(wrap(good))).Verify(), true);
  // Then, too, a broken signer beside a good one is not named.
  fs.writeFileSync(at('content'), 'Content-Type: text/plain\n\nPay 1000\n');
  const both = openssl('cms', '-sign', '-binary', '-in', 'content', '-signer', 'zoe.pem', '-inkey', 'zoe.key', '-signer', 'bob.pem', '-inkey', 'bob.key');
  const shared = String(both).replace(/(base64\n[^]*?\n\n)([^-]+)/, (_, before, text) => {
    const signature = Buffer.from(text, 'base64');
    signature[signature.length - 9] ^= 1;
    return `${before}${signature.toString('base64')}\n\n`;
  }).replace(/\n/g, '\r\n');
  const named = load(Buffer.from(shared));
  assert.ok(named.Verify(), named.LastErrorText);
  assert.equal(JSON.parse(named.LastJsonData().Emit()).pkcs7.verify.signerInfo.length, 1);

  // A signature deep inside vouches for its own part alone, and nobody says of himself that he was checked.
  for (const [inner, isGood] of [[mail, true], [forged['changed content'], false], [wrap(good), true]]) {
    const outer = new Mime();
    outer.NewMultipartAlternative();
    outer.SetHeaderField('X-SignaturesValid', 'yes');
    outer.AppendPart(letter());
    outer.AppendPart(load(Buffer.from(inner, 'latin1')));
    assert.equal(outer.ContainsSignedParts(), true);
    assert.equal(outer.UnwrapSecurity(), isGood);
    assert.deepEqual([outer.GetHeaderField('X-SignaturesValid'), outer.GetPart(0).GetHeaderField('X-SignaturesValid'),
      outer.GetPart(1).GetHeaderField('X-SignaturesValid'), outer.GetPart(1).NumParts, outer.NumSignerCerts],
    [null, null, isGood ? 'yes' : 'no', 0, 0]);
  }
  const plain = letter();
  plain.SetHeaderField('X-SignaturesValid', 'yes');
  assert.equal(plain.UnwrapSecurity(), true);
  assert.equal(plain.GetHeaderField('X-SignaturesValid'), null);
  const broken = load(Buffer.from('Content-Type: application/pkcs7-mime; smime-type=enveloped-data\r\n\r\nnothing'));
  assert.equal(broken.UnwrapSecurity(), false);
  assert.equal(broken.GetHeaderField('X-Decrypted'), 'no');

  // An authority stamps the digest of whatever it gets: so it has signed nobody's letter.
  openssl('req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=Clock', '-keyout', 'tsa.key', '-out', 'tsa.pem', '-CA', 'ca.pem',
    '-CAkey', 'ca.key', '-addext', 'basicConstraints=critical,CA:FALSE', '-addext', 'extendedKeyUsage=critical,timeStamping');
  fs.writeFileSync(at('tsa.cnf'), `[tsa]\nserial=${at('serial')}\nsigner_digest=sha256\ndefault_policy=1.2.3\ndigests=sha256\n`);
  fs.writeFileSync(at('content'), 'Content-Type: text/plain\r\n\r\nPay 1000');
  openssl('ts', '-query', '-data', 'content', '-sha256', '-cert', '-out', 'query');
  openssl('ts', '-reply', '-config', 'tsa.cnf', '-section', 'tsa', '-queryfile', 'query', '-signer', 'tsa.pem', '-inkey', 'tsa.key', '-token_out', '-out', 'token');
  const stamped = load(Buffer.from(`Content-Type: multipart/signed; protocol="application/pkcs7-signature"; boundary=b\r\n\r\n--b\r\n${
    fs.readFileSync(at('content'))}\r\n--b\r\nContent-Type: application/pkcs7-signature\r\nContent-Transfer-Encoding: base64\r\n\r\n${
    fs.readFileSync(at('token')).toString('base64')}\r\n--b--\r\n`));
  stamped.SetVerifyCert(certOf('ca', false));
  // Nor does its own number, which may be any text, make a stamp a letter.
  for (const mime of [stamped, load(Buffer.from(wrap(fs.readFileSync(at('token')))))])
    assert.deepEqual([mime.Verify(), mime.NumSignerCerts], [false, 0]);

  // Who is expected to sign
  for (const [name, good] of [['zoe', true], ['ca', true], ['bob', false]]) {
    const mime = load(Buffer.from(mail, 'latin1'));
    for (const one of ['zoe', name]) mime.SetVerifyCert(certOf(one, false));  // the last one counts
    assert.equal(mime.Verify(), good, name);
  }
  const misled = load(Buffer.from(mail, 'latin1'));  // whose certificate did not load
  assert.deepEqual([misled.SetVerifyCert(new Cert()), misled.Verify()], [false, false]);
});
