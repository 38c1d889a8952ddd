'use strict';

const { after, test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { spawnSync } = require('node:child_process');
const { BinData, Cert, Http, PrivateKey, StringBuilder, Vedor2, XmlCertVault } = require('../..');
const { certificate, serve } = require('./servers.js');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'cms-'));
after(() => fs.rmSync(folder, { recursive: true }));
const file = (name, content) => {
  const full = path.join(folder, name);
  if (content !== undefined) fs.writeFileSync(full, content);
  return full;
};
const openssl = (args, input) => {
  const { stdout, stderr, status } = spawnSync('openssl', args, { input, env: { ...process.env, LD_PRELOAD: '' } });
  return { out: stdout, ok: status === 0, why: String(stderr) };
};
const content = Buffer.from('Grüße\r\n'.repeat(1000));
const root = certificate('root.pem');

const certOf = (name) => {
  const cert = new Cert();
  assert.ok(cert.LoadPem(fs.readFileSync(certificate(`${name}.pem`), 'utf8')), cert.LastErrorText);
  return cert;
};
const keyOf = (name) => {
  const key = new PrivateKey();
  assert.ok(key.LoadPem(fs.readFileSync(certificate(`${name}.key`), 'utf8')), key.LastErrorText);
  return key;
};
const signer = (name = 'server', settings) => {
  const made = Object.assign(new Vedor2(), { HashAlgorithm: 'sha256' }, settings);
  assert.ok(made.SetSigningCert2(certOf(name), keyOf(name)), made.LastErrorText);
  return made;
};

test('openssl checks what is signed here, and the other way round', () => {
  const data = file('data', content);
  for (const [name, settings, options] of [
    ['server', {}, []], ['server', { HashAlgorithm: 'sha3-224' }, []], ['server', { HashAlgorithm: 'sha3-256' }, []], ['server', { SigningAlg: 'pss' }, ['-keyopt', 'rsa_padding_mode:pss']], ['server-ec', { CadesEnabled: true }, ['-cades']],
  ]) {
    const one = signer(name, settings);
    const detached = one.SignBytes(content), opaque = one.OpaqueSignBytes(content);
    const cades = settings.CadesEnabled ? ['-cades'] : [];
    for (const [signature, more] of [[detached, ['-content', data]], [opaque, []]]) {
      const judged = openssl(['cms', '-verify', '-binary', '-inform', 'DER', '-purpose', 'any', '-CAfile', root, ...cades, ...more], signature);
      assert.ok(judged.ok && judged.out.equals(content), judged.why);
    }
    const checker = new Vedor2();
    assert.ok(checker.VerifyBytes(content, detached), checker.LastErrorText);
    assert.ok(checker.OpaqueVerifyBytes(opaque).equals(content), checker.LastErrorText);
    assert.equal(checker.VerifyBytes(content.subarray(1), detached), false);

    const sign = (...more) => openssl(['cms', '-sign', '-binary', '-outform', 'DER', '-md', 'sha256', '-signer', certificate(`${name}.pem`), '-inkey', certificate(`${name}.key`), ...options, ...more], content).out;
    assert.ok(checker.VerifyBytes(content, sign()), checker.LastErrorText);
    assert.ok(checker.OpaqueVerifyBytes(sign('-nodetach')).equals(content), checker.LastErrorText);
    assert.ok(checker.OpaqueVerifyBytes(sign('-nodetach', '-econtent_type', '1.2.3.4')).equals(content), checker.LastErrorText);
    assert.match(checker.LastErrorText, /contentInfoNumChildren: 2\s+tag: oid\s+content: 1\.2\.3\.4\s/);
  }
});

test('signatures of texts, objects and files', () => {
  const one = signer(), text = 'Zürich 😀', bytes = new BinData(), builder = new StringBuilder();
  bytes.AppendBinary(content);
  builder.Append(text);
  assert.ok(one.VerifyStringENC(text, one.SignStringENC(text)) && one.VerifyString(text, one.SignString(text)));
  assert.ok(one.VerifySbENC(builder, one.SignSbENC(builder)) && one.VerifyBdENC(bytes, one.SignBdENC(bytes)));
  assert.ok(one.VerifyBytesENC(content, one.SignBytesENC(content)));
  assert.equal(one.VerifyStringENC(`${text}.`, one.SignStringENC(text)), false);
  assert.equal(one.OpaqueVerifyString(one.OpaqueSignString(text)), text);
  const opaque = one.OpaqueSignStringENC(text);
  assert.equal(one.OpaqueVerifyStringENC(opaque), text);
  assert.equal(one.OpaqueVerifyStringENC(`-----BEGIN PKCS7-----\n${opaque}\n-----END PKCS7-----\n`), text);
  assert.equal(String(one.OpaqueVerifyBytes(Buffer.from(opaque))), text);
  assert.match(one.LastErrorText, /NumBytesAfterBase64Decoding/);
  assert.ok(one.OpaqueVerifyBytesENC(one.OpaqueSignBytesENC(content)).equals(content));
  assert.ok(one.OpaqueSignBd(bytes) && one.OpaqueVerifyBd(bytes));
  assert.ok(bytes.GetBinary().equals(content));

  const data = file('data', content), signature = file('signature');
  assert.ok(one.CreateDetachedSignature(data, signature) && one.VerifyDetachedSignature(data, signature));
  assert.ok(one.CreateP7S(data, signature) && one.VerifyP7S(data, signature));
  fs.writeFileSync(signature, fs.readFileSync(signature).toString('base64'));
  assert.ok(one.VerifyP7S(data, signature));
  assert.ok(one.CreateP7M(data, signature) && one.VerifyP7M(signature, file('content')));
  assert.ok(fs.readFileSync(file('content')).equals(content));
  assert.equal(one.CreateP7M(file('missing'), signature), false);

  assert.equal(new Vedor2().SignStringENC(text), null);
  assert.equal(new Vedor2().SignBytes(content).length, 0);
  for (const [call, message] of [[(by) => by.SignBytes(content), /No signing certificate\(s\) has been set\./], [(by) => by.VerifyBytes(content, Buffer.alloc(0)), /Signature is empty/],
    [(by) => by.OpaqueVerifyBytes(Buffer.alloc(0)), /No input data to verify/], [(by) => by.VerifyBytes(content, content), /Failed to create PKCS7 from DER\./]]) {
    const by = new Vedor2();
    call(by);
    assert.match(by.LastErrorText, message);
    assert.equal(by.LastMethodSuccess, false);
  }
  // A key of somebody else signs nothing.
  assert.equal(one.SetSigningCert2(certOf('server'), keyOf('client')), false);
  assert.equal(one.SignBytes(content).length, 0);
});

test('content comes out of a bad signature only on demand', () => {
  const one = signer(), changed = one.OpaqueSignBytes(content);
  changed[changed.indexOf('Grü')] ^= 1;
  const bytes = new BinData(), target = file('target', 'old'), bad = file('bad', changed);
  bytes.AppendBinary(changed);
  assert.equal(one.OpaqueVerifyBytes(changed).length, 0);
  assert.equal(one.OpaqueVerifyString(changed), null);
  assert.equal(one.OpaqueVerifyBd(bytes), false);
  assert.ok(bytes.GetBinary().equals(changed));
  assert.equal(one.VerifyP7M(bad, target), false);
  assert.equal(fs.readFileSync(target, 'latin1'), 'old');

  one.UncommonOptions = 'CMS_ALWAYS_EXTRACT';
  assert.equal(one.OpaqueVerifyBytes(changed).length, content.length);
  assert.equal(one.LastMethodSuccess, false);
  assert.match(one.OpaqueVerifyString(changed), /rüße/);
  assert.equal(one.LastMethodSuccess, false);
  assert.equal(one.VerifyP7M(bad, target), false);
  assert.equal(fs.statSync(target).size, content.length);
});

test('who signed, when, and whether it is somebody expected', () => {
  const both = signer(), cert = certOf('server-ec');
  assert.ok(cert.SetPrivateKey(keyOf('server-ec')) && both.AddSigningCert(cert));
  assert.ok(signer().AddSigningCert(certOf('client')));  // whose key may come from a device
  const signature = both.SignBytes(content), checker = new Vedor2();
  assert.ok(checker.VerifyBytes(content, signature), checker.LastErrorText);
  assert.equal(checker.NumSignerCerts, 2);
  assert.deepEqual([checker.GetSignerCert(0).SerialNumber, checker.GetSignerCert(1).SerialNumber].sort(), [certOf('server').SerialNumber, cert.SerialNumber].sort());
  assert.equal(checker.GetLastCert().SerialNumber, checker.GetSignerCert(0).SerialNumber);
  assert.equal(checker.GetSignerCert(2), null);
  assert.match(checker.LastErrorText, /Invalid index\./);
  assert.ok(Math.abs(new Date(checker.GetSignatureSigningTimeStr(0)) - Date.now()) < 60_000);
  assert.ok(checker.HasSignatureSigningTime(1) && !checker.HasSignatureSigningTime(-1));

  // A broken signer beside a good one is not named anywhere.
  const listed = (by) => JSON.parse(by.LastJsonData().Emit()).pkcs7.verify.signerInfo.map((signer) => signer.cert.serialNumber);
  assert.ok(checker.VerifyBytes(content, signature));
  assert.deepEqual(listed(checker), [0, 1].map((i) => checker.GetSignerCert(i).SerialNumber));
  const broken = Buffer.from(signature), other = new Vedor2();
  broken[broken.indexOf(Buffer.from('04820100', 'hex')) + 9] ^= 1;
  assert.ok(other.VerifyBytes(content, broken), other.LastErrorText);
  assert.deepEqual([listed(other), other.NumSignerCerts], [[cert.SerialNumber], 1]);

  const vault = new XmlCertVault();
  assert.ok(vault.AddPemFile(root, '') && checker.UseCertVault(vault));
  assert.equal(checker.GetSignerCertChain(0).NumCerts, 2);

  const der = new BinData(), json = new StringBuilder();
  der.AppendBinary(signature);
  assert.ok(checker.GetSignedAttributes(0, der, json));
  const names = JSON.parse(json.GetAsString()).signedAttributes.map(({ oid, name }) => `${oid} ${name}`);
  assert.deepEqual(names.sort(), ['1.2.840.113549.1.9.3 Content Type', '1.2.840.113549.1.9.4 Message Digest', '1.2.840.113549.1.9.5 Signing Time']);
  assert.equal(checker.GetSignedAttributes(2, der, json), false);

  // Only these, and those for whom they vouch
  for (const [expected, good] of [['server', true], ['root', true], ['client', false], ['unknown', false]]) {
    const strict = new Vedor2();
    assert.ok(strict.SetVerifyCert(certOf('server')) && strict.SetVerifyCert(certOf(expected)));  // the last one counts
    assert.equal(strict.VerifyBytes(content, signature), good, expected);
    assert.equal(strict.OpaqueVerifyBytes(both.OpaqueSignBytes(content)).length > 0, good, expected);
  }
  const misled = new Vedor2();  // whose certificate did not load
  assert.deepEqual([misled.SetVerifyCert(new Cert()), misled.VerifyBytes(content, signature)], [false, false]);
});

test('each task signs by the certificate of its call', async () => {
  const names = ['server', 'server-ec'], certs = names.map(certOf), keys = names.map(keyOf), both = new Vedor2(), checker = new Vedor2();
  const tasks = Array.from({ length: 20 }, (_, i) => {
    assert.ok(both.SetSigningCert2(certs[i % 2], keys[i % 2]), both.LastErrorText);
    return both.SignBytesAsync(content);
  });
  await Promise.all(tasks.map((task) => new Promise((done) => task.Run(done))));
  tasks.forEach((task, i) => {
    assert.ok(checker.VerifyBytes(content, task.GetResultBytes()), checker.LastErrorText);
    assert.equal(checker.GetSignerCert(0).SerialNumber, certs[i % 2].SerialNumber);
  });
});

test('only the canonical text of an e-invoice is signed, when asked', () => {
  const one = signer('server', { CmsOptions: '{"CanonicalizeITIDA": true, "DigestData": true}' });
  const signature = one.SignString('{"a": "x"}');
  assert.ok(new Vedor2().VerifyString('"A""x"', signature));
  assert.equal(one.SignString('no JSON').length, 0);
});

test('openssl opens what is encrypted for certificates, and the other way round', () => {
  const encrypted = file('encrypted');
  for (const settings of [{}, { OaepPadding: true, OaepHash: 'sha256', OaepMgfHash: 'sha256' }, { Pkcs7CryptAlg: '3des', KeyLength: 192 }]) {
    const one = Object.assign(new Vedor2(), { CryptAlgorithm: 'pki' }, settings);
    one.AddEncryptCert(certOf('client'));
    one.AddEncryptCert(certOf('server'));
    assert.ok(one.QvEncryptFile(file('data', content), encrypted), one.LastErrorText);
    for (const name of ['client', 'server']) {
      const judged = openssl(['cms', '-decrypt', '-binary', '-inform', 'DER', '-in', encrypted, '-recip', certificate(`${name}.pem`), '-inkey', certificate(`${name}.key`)]);
      assert.ok(judged.ok && judged.out.equals(content), judged.why);
    }
    assert.equal(one.GetDecryptCert(), null);
    assert.ok(one.SetDecryptCert2(certOf('server'), keyOf('server')));
    assert.ok(one.DecryptBytes(fs.readFileSync(encrypted)).equals(content), one.LastErrorText);
    assert.equal(one.GetDecryptCert().SerialNumber, certOf('server').SerialNumber);
  }
  const theirs = openssl(['cms', '-encrypt', '-binary', '-outform', 'DER', '-aes256', certificate('client.pem')], content).out;
  const one = Object.assign(new Vedor2(), { CryptAlgorithm: 'pki' }), cert = certOf('client');
  assert.equal(one.DecryptBytes(theirs).length, 0);
  assert.ok(cert.SetPrivateKey(keyOf('client')) && one.SetDecryptCert(cert));
  assert.ok(one.DecryptBytes(theirs).equals(content), one.LastErrorText);
  assert.equal(one.SetDecryptCert(new Cert()), false);

  // A PFX file brings the certificate with its key.
  const pfx = file('client.pfx'), found = Object.assign(new Vedor2(), { CryptAlgorithm: 'pki' });
  assert.ok(openssl(['pkcs12', '-export', '-in', certificate('client.pem'), '-inkey', certificate('client.key'), '-passout', 'pass:secret', '-out', pfx]).ok);
  assert.equal(found.AddPfxSourceFile(pfx, 'wrong'), false);
  assert.equal(found.DecryptBytes(theirs).length, 0);
  assert.ok(found.AddPfxSourceFile(pfx, 'secret') && found.AddPfxSourceData(fs.readFileSync(pfx), 'secret'), found.LastErrorText);
  assert.ok(found.DecryptBytes(theirs).equals(content), found.LastErrorText);
  assert.equal(found.GetDecryptCert().SerialNumber, cert.SerialNumber);
  assert.ok(one.DecryptBytes(signer().OpaqueSignBytes(content)).equals(content));
});

test('a signature gets a time stamp, which is checked with it', async (t) => {
  const tsa = { key: file('tsa.key'), cert: file('tsa.pem'), config: file('tsa.cnf'), folder };
  assert.ok(openssl(['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=Clock', '-addext', 'extendedKeyUsage=critical,timeStamping',
    '-CA', root, '-CAkey', certificate('root.key'), '-keyout', tsa.key, '-out', tsa.cert]).ok);
  fs.writeFileSync(tsa.config, `[tsa]\ndefault_tsa=one\n[one]\nserial="${file('serial', '01')}"\nsigner_cert="${tsa.cert}"\nsigner_key="${tsa.key}"
signer_digest=sha256\ndefault_policy=1.2.3.4.1\ndigests=sha256,sha512\naccuracy=secs:1\ncerts="${certificate('stranger.pem')}"\n`);
  const { port, said } = await serve(t, (tsa) => http.createServer((request, response) => {
    const chunks = [];
    request.on('data', (chunk) => chunks.push(chunk)).on('end', () => {
      tell(`${request.method} ${request.headers['content-type']} ${request.headers.authorization}`);
      const asked = `${tsa.folder}/query`, answer = `${tsa.folder}/reply`;
      fs.writeFileSync(asked, Buffer.concat(chunks));
      require('node:child_process').execFileSync('openssl', ['ts', '-reply', '-config', tsa.config, '-queryfile', asked, '-out', answer]);
      response.setHeader('Content-Type', 'application/timestamp-reply');
      response.end(fs.readFileSync(answer));
    });
  }), tsa);

  const attributes = (timestampToken) => JSON.stringify({ contentType: 1, signingTime: 1, messageDigest: 1, timestampToken });
  const one = signer(), url = `http://127.0.0.1:${port}/`;
  one.SigningAttributes = attributes({ enabled: true, tsaUrl: url, addNonce: true, tsaUsername: 'ann', tsaPassword: 'secret' });
  const signature = one.SignBytes(content);
  assert.ok(signature.length, one.LastErrorText);
  assert.match((await said(1))[0], /^POST application\/timestamp-query /);
  const web = new Http();
  one.SetTsaHttpObj(web);
  assert.ok(one.SignBytes(content).length, one.LastErrorText);
  assert.equal(web.LastStatus, 200);
  // An authority that came with the reply vouches for no server.
  const unknown = { key: fs.readFileSync(certificate('unknown.key'), 'utf8'), cert: fs.readFileSync(certificate('unknown.pem'), 'utf8') };
  const server = await serve(t, (keys) => https.createServer(keys, (request, response) => response.end('x')), unknown);
  assert.equal(web.QuickGetStr(`https://localhost:${server.port}/`), null);

  const checker = Object.assign(new Vedor2(), { CmsOptions: '{"ValidateTimestampTokens": true}' });
  assert.ok(checker.VerifyBytes(content, signature), checker.LastErrorText);
  assert.match(checker.LastJsonData().Emit(), /"timestampSignatureVerified":true/);
  // The same by a certificate for mail: its owner could date back as he likes.
  const byOther = Buffer.from(signature), usage = Buffer.from('2b06010505070308', 'hex');
  for (let at; (at = byOther.indexOf(usage)) >= 0;) byOther[at + 7] = 4;
  assert.ok(!checker.VerifyBytes(content, byOther));
  assert.match(checker.LastErrorText, /certificate that signed the timestamp token is not for time stamps/);
  assert.ok(openssl(['cms', '-verify', '-binary', '-inform', 'DER', '-CAfile', root, '-purpose', 'any', '-content', file('data', content)], signature).ok);

  one.SigningAttributes = attributes({ enabled: true, tsaUrl: 'http://127.0.0.1:1/' });
  assert.equal(one.SignBytes(content).length, 0);
  one.SigningAttributes = attributes({ enabled: true, tsaUrl: url, requestTsaCert: false });
  assert.equal(one.SignBytes(content).length, 0);
  assert.match(one.LastErrorText, /certificate is missing: ask for it by requestTsaCert/);

  // Anybody gets a stamp for any data: it counts only for whoever names its authority, not one above that.
  assert.ok(openssl(['ts', '-query', '-data', file('data', content), '-sha256', '-cert', '-out', file('query')]).ok);
  assert.ok(openssl(['ts', '-reply', '-config', tsa.config, '-queryfile', file('query'), '-token_out', '-out', file('stamp')]).ok);
  const clock = new Cert(), stamp = fs.readFileSync(file('stamp')), strict = new Vedor2();
  assert.equal(new Vedor2().VerifyBytes(content, stamp), false);
  assert.deepEqual([strict.SetVerifyCert(certOf('root')), strict.VerifyBytes(content, stamp), strict.OpaqueVerifyBytes(stamp).length], [true, false, 0]);
  // Nor under another name, which no signature covers.
  const renamed = Buffer.from(stamp);
  renamed[renamed.indexOf(Buffer.from('2a864886f70d0109100104', 'hex')) + 10] = 1;
  assert.equal(new Vedor2().OpaqueVerifyBytes(renamed).length, 0);
  assert.ok(clock.LoadPem(fs.readFileSync(tsa.cert, 'utf8')) && strict.SetVerifyCert(clock));
  assert.deepEqual([strict.VerifyBytes(content, stamp), strict.VerifyBytes(Buffer.from('x'), stamp)], [true, false]);
});
