'use strict';

const { after, test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { spawnSync } = require('node:child_process');
const { BinData, SecureString, Stream, StringBuilder, Vedor2 } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'encryption-'));
after(() => fs.rmSync(folder, { recursive: true }));
const file = (name, content) => {
  const full = path.join(folder, name);
  if (content !== undefined) fs.writeFileSync(full, content);
  return full;
};
const key = crypto.createHash('sha256').update('key').digest(), iv = key.subarray(0, 16);
const data = Buffer.from(Array.from({ length: 200_001 }, (_, i) => (i * 7919) >> 5));
const vedor = (settings) => Object.assign(new Vedor2(), { SecretKey: key, IV: iv }, settings);
const run = (task) => new Promise((done) => task.Run(() => done(task)));
const openssl = (args, input) => {
  const { stdout, stderr, status } = spawnSync('openssl', args, { input, env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(status, 0, String(stderr));
  return stdout;
};

test('settings take names as people write them', () => {
  const made = new Vedor2();
  for (const [name, first, ...changes] of [
    ['CryptAlgorithm', 'aes', ['3-DES', '3des'], ['Serpent', 'Serpent'], ['AES_256', 'aes_256'], ['AES-128-CBC', 'aes128cbc'], ['AES 256', 'aes 256'], ['AES-256-GCM', 'AES-256-GCM'], ['Rijndael', 'rijndael']],
    ['CipherMode', 'cbc', ['CTR', 'ctr'], ['Counter', 'Counter'], ['CBC-Mode', 'cbc']],
    ['HashAlgorithm', 'sha1', [' SHA-256', 'sha256'], ['Blake2b-512', 'blake2b-512'], ['whirlpool', 'whirlpool']],
    ['MacAlgorithm', 'hmac', ['Poly-1305', 'poly1305'], ['umac', 'umac'], ['other', 'hmac']],
    ['OaepHash', 'sha256', ['SHA384', 'sha384']],
    ['OaepMgfHash', 'sha1'],
    ['Pkcs7CryptAlg', 'aes', ['rc2', 'rc2'], ['Serpent', 'Serpent'], ['aes-cbc', 'aes'], ['', 'aes']],
    ['Charset', 'utf-8', [' Shift_JIS', 'shift_jis'], ['ansi', 'utf-8'], ['nobody knows', 'utf-8']],
    ['SigningAlg', 'PKCS1-V1_5', ['rsassa-pss', 'RSASSA-PSS'], ['sha256WithRSA', 'PKCS1-V1_5']],
    ['BCryptWorkFactor', 10, [2, 4], [40, 31]],
    ['HavalRounds', 3, [7, 5], [0, 3]],
    ['IterationCount', 1024, [0, 1]],
    ['PbesAlgorithm', 'des'], ['PbesPassword', ''], ['KeyLength', 256], ['PaddingScheme', 0], ['InitialCount', 0],
    ['Rc2EffectiveKeyLength', 128], ['FirstChunk', true], ['LastChunk', true], ['IncludeCertChain', true],
    ['OaepPadding', false], ['EncodingMode', 'base64'], ['UuFilename', 'file.dat'], ['UuMode', '644'], ['BlockSize', 16],
    ['CadesEnabled', false], ['CmsOptions', ''], ['NumSignerCerts', 0],
    ['SigningAttributes', '{ "contentType": 1, "signingTime": 1, "messageDigest": 1 }'],
  ]) {
    assert.equal(made[name], first, name);
    for (const [given, read] of changes) {
      made[name] = given;
      assert.equal(made[name], read, `${name} = ${given}`);
    }
  }
  made.IV = Buffer.alloc(12, 1);
  assert.equal(made.IV.toString('hex'), '01'.repeat(12) + '0000'.repeat(2));
  made.IV = Buffer.alloc(20, 2);
  assert.equal(made.IV.length, 16);
  assert.equal(made.GetEncodedIV('hex'), '02'.repeat(16));
  made.CipherMode = 'gcm';
  assert.equal(made.GetEncodedIV('hex'), '02'.repeat(20));
  for (const size of [12, 20]) {
    made.IV = Buffer.alloc(size, 3);
    assert.equal(made.IV.toString('hex'), '03'.repeat(size));
  }
  for (const [name, size] of [['aes', 16], ['des', 8], ['chacha20', 12]]) {
    made.CipherMode = 'cbc';
    made.CryptAlgorithm = name;
    made.RandomizeIV();
    assert.equal(made.GetEncodedIV('hex').length, 2 * size);
  }
  made.SetEncodedKey('00'.repeat(24), 'hex');
  assert.equal(made.KeyLength, 192);
  made.SetEncodedKey('', 'hex');
  assert.match(made.LastErrorText, /Key not set, no data provided\./);
  made.SecretKey = key;
  assert.deepEqual([made.KeyLength, made.GetEncodedKey('hexlower')], [192, key.toString('hex')]);
});

// What the host makes of the same settings, with the tag where there is one.
const byHost = (name, plain, size = 16) => {
  const cipher = crypto.createCipheriv(name, key.subarray(0, crypto.getCipherInfo(name).keyLength), iv.subarray(0, size), { authTagLength: 16 });
  if (/gcm|poly/.test(name)) cipher.setAAD(Buffer.from('more'));
  const out = Buffer.concat([cipher.update(plain), cipher.final()]);
  return [out, /gcm|poly/.test(name) ? cipher.getAuthTag().toString('hex') : ''];
};

test('in pieces of any size a message is what the host makes of the whole, in both directions', () => {
  const plain = data.subarray(0, 1000);
  for (const [name, settings, ivSize] of [
    ['aes-256-cbc', {}], ['aes-128-cbc', { KeyLength: 128 }], ['aes-256-cfb', { CipherMode: 'cfb' }], ['aes-256-ofb', { CipherMode: 'ofb' }],
    ['aes-256-ctr', { CipherMode: 'ctr' }], ['aes-256-ecb', { CipherMode: 'ecb' }, 0], ['des-ede3-cbc', { CryptAlgorithm: '3des', KeyLength: 192 }, 8],
    ['aes-256-gcm', { CipherMode: 'gcm' }], ['chacha20-poly1305', { CryptAlgorithm: 'chacha20', CipherMode: 'aead' }, 12],
  ]) {
    const one = vedor({ ...settings, IV: iv.subarray(0, ivSize || 16) }), [expected, tag] = byHost(name, plain, ivSize);
    if (tag) assert.ok(one.SetEncodedAad('more', 'ansi'));
    assert.deepEqual(one.EncryptBytes(plain), expected, name);
    const other = vedor({ ...settings, IV: iv.subarray(0, ivSize || 16) });
    if (tag) assert.ok(other.SetEncodedAad('more', 'ansi') && other.SetEncodedAuthTag(tag, 'hexlower'));
    assert.deepEqual(other.DecryptBytes(expected), plain, name);

    for (const size of [1, 7, 16, 33, 500, 992, 1000])
      for (const [method, input, output, by] of [['EncryptBytes', plain, expected, one], ['DecryptBytes', expected, plain, other]]) {
        const pieces = [];
        for (let at = 0; at <= input.length; at += size) {  // the last one may be empty
          Object.assign(by, { FirstChunk: at === 0, LastChunk: at + size > input.length });
          pieces.push(by[method](input.subarray(at, at + size)));
          assert.ok(by.LastMethodSuccess, by.LastErrorText);
        }
        assert.ok(Buffer.concat(pieces).equals(output), `${method} ${name} ${size}`);
      }
    if (!tag) continue;
    assert.equal(one.GetEncodedAuthTag('hexlower'), tag);
    other.SetEncodedAuthTag(tag.replace(/^./, (digit) => (digit === '0' ? '1' : '0')), 'hex');
    Object.assign(other, { FirstChunk: true, LastChunk: true });
    assert.equal(other.DecryptBytes(expected).length, 0);
    assert.equal(other.LastMethodSuccess, false);
  }
});

test('texts, encodings and objects', () => {
  const one = vedor(), text = 'Zürich 😀', encoded = byHost('aes-256-cbc', Buffer.from(text))[0].toString('base64');
  const secret = new SecureString(), builder = new StringBuilder(), bytes = new BinData();
  secret.Append(text);
  builder.Append(text);
  assert.equal(one.EncryptStringENC(text), encoded);
  assert.equal(one.EncryptSecureENC(secret), encoded);
  assert.equal(one.EncryptEncoded(Buffer.from(text).toString('base64')), encoded);
  assert.equal(one.EncryptBytesENC(Buffer.from(text)), encoded);
  assert.ok(one.EncryptSb(builder, bytes));
  assert.equal(bytes.GetEncoded('base64'), encoded);
  assert.equal(one.DecryptStringENC(encoded), text);
  assert.equal(one.DecryptString(one.EncryptString(text)), text);
  assert.equal(one.DecryptEncoded(encoded), Buffer.from(text).toString('base64'));
  assert.equal(String(one.DecryptBytesENC(encoded)), text);
  const found = new SecureString();
  assert.ok(one.DecryptSecureENC(encoded, found));
  assert.equal(found.Access(), text);
  assert.ok(one.DecryptSb(bytes, builder));
  assert.deepEqual([builder.GetAsString(), bytes.GetString('utf-8')], [text + text, text]);
  assert.ok(one.EncryptBd(bytes) && one.DecryptBd(bytes));
  assert.equal(bytes.GetString('utf-8'), text);

  one.Charset = 'iso-8859-1';
  assert.equal(one.DecryptStringENC(byHost('aes-256-cbc', Buffer.from('Grüße', 'latin1'))[0].toString('base64')), 'Grüße');
  assert.equal(one.EncryptStringENC('😀'), null);
  for (const input of ['!!!', ' '])
    for (const call of [() => one.DecryptStringENC(input), () => one.DecryptEncoded(input) , () => (one.DecryptSecureENC(input, found) ? '' : null)]) {
      assert.equal(call(), null);
      assert.match(one.LastErrorText, /Input string does not conform to EncodingMode/);
    }
  assert.equal(new Vedor2().EncryptBytes(data).length, 0);
  assert.equal(vedor({ CryptAlgorithm: 'blowfish' }).EncryptStringENC('x'), null);
  const none = new Vedor2();
  none.CryptAlgorithm = 'none';
  assert.equal(String(none.EncryptString(text)), text);
  assert.deepEqual([vedor().EncryptBytes(Buffer.alloc(0)).length, vedor().DecryptBytes(Buffer.alloc(0)).length], [16, 0]);
});

test('text that cannot be read is a failure, changes no setting, and the log says so', () => {
  const zeros = Buffer.alloc(50), text = 'QUJD'.repeat(10), one = new Vedor2(), key = one.GetEncodedKey('hex'), set = one.GetEncodedIV('hex');
  for (const [method, ...args] of [
    ['InflateBytes', zeros], ['InflateBytesENC', text], ['InflateString', zeros], ['InflateStringENC', text],
    ['Decode', '$$', 'base64'], ['AesKeyWrap', 'xyz', 'xyz', 'hex'], ['AesKeyUnwrap', 'xyz', 'xyz', 'hex'],
    ...['Key', 'IV', 'Salt', 'Aad', 'AuthTag'].map((name) => [`SetEncoded${name}`, 'xyz', 'hex']),
    ['SetMacKeyEncoded', 'xyz', 'hex'], ['Pbkdf2', 'secret', 'utf-8', 'sha256', 'xyz', 1000, 256, 'hex'],
  ]) {
    one[method](...args);
    assert.equal(one.LastMethodSuccess, false, method);
    assert.match(one.LastErrorText, /does not conform to its encoding|no compressed data/, method);
  }
  assert.deepEqual([one.GetEncodedKey('hex'), one.GetEncodedIV('hex')], [key, set]);
});

test('files of openssl enc open with their password, whatever the pieces', () => {
  const encrypted = openssl(['enc', '-aes-256-cbc', '-md', 'sha256', '-pass', 'pass:Grüße'], data.subarray(0, 100));
  const one = new Vedor2();
  one.HashAlgorithm = 'sha256';
  one.SetSecretKeyViaPassword('Grüße');
  assert.deepEqual(one.DecryptBytes(encrypted), data.subarray(0, 100));
  assert.equal(one.SecretKey.length, 32);
  const same = Object.assign(new Vedor2(), { HashAlgorithm: 'sha256' });  // has seen no such message
  same.SetSecretKeyViaPassword('Grüße');
  assert.equal(same.DecryptString(one.EncryptString('letter')), 'letter');
  for (const size of [3, 8, 16, 50]) {
    const pieces = [];
    for (let at = 0; at < encrypted.length; at += size) {
      Object.assign(one, { FirstChunk: at === 0, LastChunk: at + size >= encrypted.length });
      pieces.push(one.DecryptBytes(encrypted.subarray(at, at + size)));
    }
    assert.deepEqual(Buffer.concat(pieces), data.subarray(0, 100));
  }
  Object.assign(one, { FirstChunk: true, LastChunk: true });
  assert.equal(one.QvDecryptFile(file('salted', encrypted), file('plain')), true);
  assert.deepEqual(fs.readFileSync(file('plain')), data.subarray(0, 100));
  assert.equal(one.DecryptBytes(Buffer.from('Salted__1')).length, 0);
  assert.match(one.LastErrorText, /Not enough bytes for the salt\./);

  // Without a password such a beginning is like any other: it must not choose the key.
  const other = vedor();
  other.DecryptBytes(encrypted);
  assert.deepEqual(other.SecretKey, key);
});

test('a file may replace itself, and a wrong tag leaves nothing', () => {
  for (const [settings, name] of [[{}, 'aes-256-cbc'], [{ CipherMode: 'gcm' }, 'aes-256-gcm']]) {
    const one = vedor(settings), target = file('target', data), percents = [];
    if (name.endsWith('gcm')) one.SetEncodedAad('more', 'ansi');
    one.PercentDone = (percent) => void percents.push(percent);
    Object.assign(one, { FirstChunk: false, LastChunk: false });
    assert.ok(one.QvEncryptFile(target, target), one.LastErrorText);
    assert.ok(fs.readFileSync(target).equals(byHost(name, data)[0]));
    assert.equal(percents.at(-1), 100);
    assert.ok(one.QvDecryptFile(target, file('plain')), one.LastErrorText);
    assert.ok(fs.readFileSync(file('plain')).equals(data));
  }
  const one = vedor({ CipherMode: 'gcm' });
  assert.ok(one.QvEncryptFile(file('plain', data), file('encrypted')));
  one.SetEncodedAuthTag('00'.repeat(16), 'hex');
  assert.equal(one.QvDecryptFile(file('encrypted'), file('plain', 'old')), false);
  assert.equal(fs.readFileSync(file('plain'), 'latin1'), 'old');
  assert.ok(one.QvEncryptFile(file('empty', ''), file('none')));
  assert.equal(fs.statSync(file('none')).size, 0);
  assert.ok(one.QvDecryptFile(file('none'), file('plain')), one.LastErrorText);
  one.SetEncodedAuthTag('00'.repeat(16), 'hex');
  assert.equal(one.QvDecryptFile(file('none'), file('plain')), false);
  assert.equal(one.DecryptStream(Object.assign(new Stream(), { SourceFile: file('none'), SinkFile: file('plain') })), false);
  assert.equal(one.QvEncryptFile(file('missing'), file('none')), false);
});

test('streams run beside their readers and writers, and leave other messages alone', async () => {
  const one = vedor(), feeder = new Stream(), stream = new Stream(), drain = new Stream();
  assert.ok(feeder.SetSinkStream(stream) && drain.SetSourceStream(stream));
  one.LastChunk = false;
  const head = one.EncryptBytes(data.subarray(0, 100));
  const task = one.EncryptStreamAsync(stream);
  const running = run(task);
  for (let at = 0; at < data.length; at += 70_001) assert.ok(feeder.WriteBytes(data.subarray(at, at + 70_001)));
  feeder.WriteClose();
  const received = [];
  while (!drain.EndOfStream) received.push(drain.ReadBytes());
  await running;
  assert.ok(task.GetResultBool(), task.ResultErrorText);
  assert.ok(Buffer.concat(received).equals(byHost('aes-256-cbc', data)[0]));
  assert.equal(one.EncryptStream(stream), false);
  assert.match(one.LastErrorText, /Stream already running\./);
  Object.assign(one, { FirstChunk: false, LastChunk: true });
  assert.ok(Buffer.concat([head, one.EncryptBytes(data.subarray(100))]).equals(byHost('aes-256-cbc', data)[0]));

  const self = Object.assign(new Stream(), { SourceFile: file('self', data), SinkFile: file('self') });
  assert.equal(vedor().EncryptStream(self), false);
  assert.ok(fs.readFileSync(file('self')).equals(data));

  // A decryption ends with the announced length: its source may stay open.
  const open = new Stream(), writer = new Stream(), sealed = vedor().EncryptBytes(data);
  assert.ok(writer.SetSinkStream(open));
  Object.assign(open, { SinkFile: file('sink'), Length: sealed.length });
  const opening = vedor().DecryptStreamAsync(open), opened = run(opening);
  assert.ok(writer.WriteBytes(sealed));
  await opened;
  assert.ok(opening.GetResultBool() && fs.readFileSync(file('sink')).equals(data));

  // Under a password the whole stream is one message, too.
  for (const settings of [{}, { CryptAlgorithm: 'pbes2', PbesPassword: 'secret', PbesAlgorithm: 'aes' }]) {
    const by = vedor(settings), expected = by.EncryptBytes(data);
    for (const [method, input, output] of [['EncryptStream', data, expected], ['DecryptStream', expected, data], ['EncryptStream', '', ''], ['DecryptStream', by.EncryptBytes(Buffer.alloc(0)), '']]) {
      const from = new Stream();
      from.SetSourceBytes(Buffer.from(input));
      from.SinkFile = file('sink');
      assert.ok(by[method](from), by.LastErrorText);
      assert.ok(fs.readFileSync(file('sink')).equals(Buffer.from(output)), `${method} ${by.CryptAlgorithm}`);
    }
  }
});

test('an object encrypts one stream while it decrypts another', () => {
  const one = vedor(), sealed = byHost('aes-256-cbc', data)[0], out = [[], []];
  for (let at = 0; at < sealed.length; at += 50_001) {
    Object.assign(one, { FirstChunk: at === 0, LastChunk: at + 50_001 >= sealed.length });
    out[0].push(one.EncryptBytes(data.subarray(at, at + 50_001)));
    out[1].push(one.DecryptBytes(sealed.subarray(at, at + 50_001)));
  }
  assert.ok(Buffer.concat(out[0]).equals(sealed) && Buffer.concat(out[1]).equals(data));
});

test('encryption under a password', () => {
  const one = vedor({ CryptAlgorithm: 'pbes2', PbesAlgorithm: 'aes', KeyLength: 128, HashAlgorithm: 'sha256', PbesPassword: 'secret', Salt: Buffer.alloc(16, 7) });
  const cipher = crypto.createCipheriv('aes-128-cbc', crypto.pbkdf2Sync('secret', Buffer.alloc(16, 7), 1024, 16, 'sha256'), iv);
  const expected = Buffer.concat([cipher.update(data), cipher.final()]);
  one.LastChunk = false;
  assert.ok(one.EncryptBytes(data).equals(expected));
  assert.ok(one.DecryptBytes(expected).equals(data));
  // All of the password counts in every charset. What was encrypted under the first letter alone can still be read.
  one.Charset = 'utf-16';
  for (const password of ['secret', 's']) {
    const wide = crypto.createCipheriv('aes-128-cbc', crypto.pbkdf2Sync(Buffer.from(password, password === 's' ? 'latin1' : 'utf16le'), Buffer.alloc(16, 7), 1024, 16, 'sha256'), iv);
    const sealed = Buffer.concat([wide.update(data), wide.final()]);
    assert.equal(one.EncryptBytes(data).equals(sealed), password === 'secret');
    assert.ok(one.DecryptBytes(sealed).equals(data));
  }
  one.Charset = 'utf-8';
  one.CryptAlgorithm = 'pbes1';
  for (const algorithm of ['des', 'aes']) {
    one.PbesAlgorithm = algorithm;
    assert.ok(one.DecryptBytes(one.EncryptBytes(data)).equals(data));
  }
  assert.match(one.LastErrorText, /Using RC2\./);
  Object.assign(one, { CryptAlgorithm: 'pbes2', KeyLength: 0 });
  assert.equal(one.EncryptBytes(data).length, 0);
  Object.assign(one, { CryptAlgorithm: 'pbes1', KeyLength: 128 });
  // Nobody encrypts without a password, but what was can still be read.
  one.PbesPassword = '';
  assert.equal(one.EncryptBytes(data).length, 0);
  assert.match(one.LastErrorText, /PbesPassword is not set\./);
  one.CryptAlgorithm = 'pbes2';
  assert.equal(one.EncryptBytes(data).length, 0);
  const bare = crypto.createCipheriv('aes-128-cbc', crypto.pbkdf2Sync('', Buffer.alloc(16, 7), 1024, 16, 'sha256'), iv);
  assert.equal(String(one.DecryptBytes(Buffer.concat([bare.update('old'), bare.final()]))), 'old');
  one.CryptAlgorithm = 'pki';
  assert.equal(one.EncryptBytes(data).length, 0);
  assert.match(one.LastErrorText, /No encryption certificates were specified\./);
  // Without the characters that the charset lacks it would be another password, under which only old data are read.
  const latin = Object.assign(new Vedor2(), { Charset: 'windows-1252' }), old = new Vedor2();
  latin.SetSecretKeyViaPassword('пароль');
  assert.deepEqual([latin.LastMethodSuccess, latin.EncryptBytes(data).length, latin.GenerateSecretKey('пароль').length], [false, 0, 0]);
  assert.match(latin.LastErrorText, /can still be decrypted after SetSecretKeyViaPassword/);
  old.SetSecretKeyViaPassword('');
  assert.ok(latin.DecryptBytes(old.EncryptBytes(data)).equals(data));
});

test('databases and key wrapping', () => {
  const one = new Vedor2();
  // As MariaDB's HEX(AES_ENCRYPT(text, password)) gave them.
  for (const [text, password, hex] of [
    ['abc', '', '976A995F94CF4C1E24B6E2FB067E7A69'],
    ['abc', 'secret', '28409970815CD536428876175F1A4923'],
    ['Grüße', '0123456789abcdefg', '94C505C34FD97B8240102E3956235F0A'],
  ]) {
    assert.equal(one.MySqlAesEncrypt(text, password), hex);
    assert.equal(one.MySqlAesDecrypt(hex, password), text);
  }
  assert.equal(one.MySqlAesDecrypt('no hex', 'secret'), null);
  assert.match(one.LastErrorText, /Hex input invalid\./);
  // RFC 3394, 4.1
  const kek = '000102030405060708090A0B0C0D0E0F', wrapped = '1FA68B0A8112B447AEF34BD8FB5A7B829D3E862371D2CFE5';
  assert.equal(one.AesKeyWrap(kek, '00112233445566778899AABBCCDDEEFF', 'hex'), wrapped);
  assert.equal(one.AesKeyUnwrap(kek, wrapped, 'hex'), '00112233445566778899AABBCCDDEEFF');
  assert.equal(one.AesKeyUnwrap(kek, wrapped.replace('1F', '2F'), 'hex'), null);
  assert.equal(one.AesKeyWrap('', '00112233445566778899AABBCCDDEEFF', 'hex'), null);
  const old = one.AesKeyWrap('00'.repeat(16), '00112233445566778899AABBCCDDEEFF', 'hex');
  assert.equal(one.AesKeyUnwrap('', old, 'hex'), '00112233445566778899AABBCCDDEEFF');
});
