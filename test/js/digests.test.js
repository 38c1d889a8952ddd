'use strict';

const { after, test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { BinData, Vedor2 } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'digests-'));
after(() => fs.rmSync(folder, { recursive: true }));
const data = Buffer.from(Array.from({ length: 100_001 }, (_, i) => (i * 7919) >> 5));
const hexed = (settings) => Object.assign(new Vedor2(), { EncodingMode: 'hexlower' }, settings);

test('digests of bytes, texts, files and pieces', () => {
  const file = path.join(folder, 'data'), bytes = new BinData();
  fs.writeFileSync(file, data);
  bytes.AppendBinary(data);
  const one = hexed();
  for (const [name, hostName] of [['sha1'], ['sha256'], ['sha384'], ['sha512'], ['sha3-256'], ['sha3-512'], ['md5'], ['ripemd160'], ['blake2b-512', 'blake2b512']]) {
    one.HashAlgorithm = name;
    const expected = crypto.createHash(hostName ?? name).update(data).digest('hex');
    assert.equal(one.HashBytesENC(data), expected, name);
    assert.equal(one.HashBdENC(bytes), expected);
    assert.ok(one.HashBeginBytes(data.subarray(0, 7)) && one.HashMoreBytes(data.subarray(7, 99)) && one.HashMoreBytes(data.subarray(99)));
    assert.equal(one.HashFinalENC(), expected, name);
    assert.equal(one.HashFinal().length, 0);  // there is none under way
    if (name.startsWith('blake')) {
      assert.equal(one.HashFileENC(file), null);
      assert.match(one.LastErrorText, /Invalid hash algorithm ID for hashing data source/);
    } else {
      assert.equal(one.HashFileENC(file), expected);
    }
  }
  one.HashAlgorithm = 'sha256';
  one.Charset = 'utf-16';
  assert.equal(one.HashStringENC('Grüße'), crypto.createHash('sha256').update(Buffer.from('Grüße', 'utf16le')).digest('hex'));
  assert.ok(one.HashBeginString('Grü') && one.HashMoreString('ße'));
  assert.deepEqual(one.HashFinal(), one.HashString('Grüße'));
  assert.equal(one.HashFileENC(path.join(folder, 'missing')), null);

  // Each algorithm has its own digest under way.
  one.Charset = 'utf-8';
  one.HashBeginString('a');
  one.HashAlgorithm = 'md5';
  one.HashBeginString('b');
  one.HashAlgorithm = 'sha256';
  assert.equal(one.HashFinalENC(), crypto.createHash('sha256').update('a').digest('hex'));

  // The length of HAVAL comes from KeyLength, the key of BLAKE2b (RFC 7693) from SecretKey.
  Object.assign(one, { HashAlgorithm: 'haval', HavalRounds: 5, KeyLength: 200 });
  assert.equal(one.HashStringENC(''), '4839d0626f95935e17ee2fc4509387bbe2cc46cb382ffe85');
  assert.ok(one.HashBeginString(''));
  assert.equal(one.HashFinalENC(), one.HashStringENC(''));
  Object.assign(one, { HashAlgorithm: 'blake2b-512', SecretKey: Buffer.from(Array.from({ length: 64 }, (_, i) => i)) });
  assert.match(one.HashStringENC(''), /^10ebb67700b1868efb4417987acf4690ae9d972fb7a590c2f02871799aaa4786b5e996e8f0f4eb981fc214b005f42d2ff4233499391653df7aefcbc13fc51568$/);
  one.SecretKey = Buffer.alloc(65);
  assert.equal(one.HashStringENC(''), null);
  assert.equal(hexed({ HashAlgorithm: 'gost' }).HashStringENC(''), null);
});

test('MACs', () => {
  const one = hexed({ HashAlgorithm: 'sha256' }), bytes = new BinData();
  bytes.AppendBinary(data);
  assert.ok(one.SetMacKeyEncoded('0b'.repeat(20), 'hex'));
  assert.equal(one.MacStringENC('Hi There'), 'b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7');  // RFC 4231
  for (const name of ['sha1', 'sha512', 'md5', 'sha3-256']) {
    one.HashAlgorithm = name;
    assert.ok(one.SetMacKeyString('Schlüssel'));
    const expected = crypto.createHmac(name, 'Schlüssel').update(data).digest('hex');
    assert.deepEqual([one.MacBytesENC(data), one.MacBdENC(bytes), one.MacBytes(data).toString('hex')], [expected, expected, expected]);
  }
  for (const [settings, reason] of [[{ HashAlgorithm: 'haval' }, /HMAC does not work/], [{ MacAlgorithm: 'umac' }, /UMAC/], [{ MacAlgorithm: 'poly1305' }, /Poly1305 mac key must be 32 bytes/]]) {
    const failing = hexed(settings);
    assert.equal(failing.MacStringENC('x'), null);
    assert.match(failing.LastErrorText, reason);
  }
  assert.deepEqual([one.SetMacKeyEncoded('no digits', 'hex'), one.MacStringENC('x')], [false, null]);
  one.MacAlgorithm = 'poly1305';  // RFC 8439, 2.5.2
  assert.ok(one.SetMacKeyBytes(Buffer.from('85d6be7857556d337f4452fe42d506a80103808afb0db2fd4abff6af4149f51b', 'hex')));
  assert.equal(one.MacString('Cryptographic Forum Research Group').toString('hex'), 'a8061dc1305136c6c22b8baf0c0127a9');
});

test('encodings', () => {
  const one = new Vedor2(), two = Buffer.from([1, 255]);
  for (const [name, text] of [['hex', '01FF'], ['Hex_Lower', '01ff'], ['base-64', 'Af8='], ['declist', '1,255'], ['nobody knows', 'Af8=']]) {
    assert.equal(one.Encode(two, name), text);
    assert.deepEqual(one.Decode(text, name), two);
  }
  assert.deepEqual([one.EncodeInt(258, 4, false, 'hex'), one.EncodeInt(258, 3, true, 'hex'), one.EncodeInt(-1, 8, false, 'hex')], ['00000102', '020100', '00000000FFFFFFFF']);
  assert.equal(one.EncodeInt(2 ** 32 + 1, 8, false, 'hex'), '0000000100000001');
  assert.equal(one.EncodeInt(1, 0, false, 'hex'), null);
  assert.equal(one.EncodeString('Grüße', 'iso-8859-1', 'hexlower'), '4772fcdf65');
  assert.equal(one.DecodeString('4772fcdf65', 'iso-8859-1', 'hex'), 'Grüße');
  assert.equal(one.ReEncode('4772fcdf65', 'hex', 'base64'), 'R3L832U=');
  assert.deepEqual([one.ReEncode('?', 'hex', 'base64'), one.LastMethodSuccess], ['', false]);
  assert.equal(one.BytesToString(Buffer.from([0xfc]), 'iso-8859-1'), 'ü');
  assert.deepEqual(one.StringToBytes('ü', 'iso-8859-1'), Buffer.from([0xfc]));
  assert.match(one.GenerateUuid(), /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);
  assert.equal(Buffer.from(one.GenRandomBytesENC(20), 'base64').length, 20);
  assert.equal(one.GenRandomBytesENC(-1), null);

  // Names from the header of a uuencoded text stay when the object works with such texts.
  const packed = Object.assign(new Vedor2(), { EncodingMode: 'uu', UuFilename: 'report.txt', UuMode: '600' }).Encode(data, 'uu');
  assert.match(packed, /^begin 600 report\.txt/);
  assert.ok(one.Decode(packed, 'uu').equals(data));
  assert.equal(one.UuFilename, 'file.dat');
  one.EncodingMode = 'uu';
  one.Decode(packed, 'uu');
  assert.deepEqual([one.UuFilename, one.UuMode], ['report.txt', '600']);
});

test('the canonical text of e-invoices', () => {
  const one = new Vedor2(), canonical = (json) => one.Encode(Buffer.from(json, 'utf8'), 'CanonicalizeITIDA');
  assert.equal(canonical('{"a": "x", "b": ["y", "z"]}'), '"A""x""B""B""y""B""z"');
  assert.equal(canonical('{"n":1.50,"t":true,"u":null,"e":[],"o":{"q":"a \\"b\\" \\\\"},"l":[[1,{"i":2}]]}'),
    '"N""1.50""T""true""U""null""E""O""Q""a \\"b\\" \\""L""L""1""I""2"');
  assert.equal(canonical('{"documents":[{"id":"1"},{"id":"2"}],"more":1}'), '"ID""1"');
  assert.equal(one.Encode(Buffer.from('\ufeff{"ä":"ö"}', 'utf16le'), 'CanonicalizeITIDA'), '"Ä""ö"');
  for (const [json, number] of [['no JSON', 1], ['{"a":', 1], ['{"documents":[]}', 2]]) {
    assert.equal(canonical(json), null, json);
    assert.match(one.LastErrorText, new RegExp(`Failed to load ITIDA JSON \\(${number}\\)`));
  }
});

test('check sums, compression and small helpers', () => {
  const one = new Vedor2(), file = path.join(folder, 'written');
  assert.ok(one.WriteFile(file, data));
  assert.ok(one.ReadFile(file).equals(data));
  assert.equal(one.CrcBytes('CRC-8', Buffer.from('123456789')), 0xf4);
  assert.equal(one.CrcBytes('crc32', Buffer.from('123456789')), 0xcbf43926);
  assert.equal(one.CrcFile('crc32', file), one.CrcBytes('', data));
  assert.equal(one.CrcFile('crc8', file), one.CrcBytes('crc8', data));
  assert.deepEqual([one.CrcFile('crc32', `${file}.missing`), one.LastMethodSuccess], [0, false]);

  assert.equal(one.CompressBytes(Buffer.alloc(0)).toString('hex'), 'e1a794b300000000');
  assert.ok(one.InflateBytes(one.CompressBytes(data)).equals(data));
  assert.ok(one.InflateBytesENC(one.CompressBytesENC(data)).equals(data));
  assert.equal(one.InflateString(one.CompressString('Grüße')), 'Grüße');
  assert.equal(one.InflateStringENC(one.CompressStringENC('Grüße')), 'Grüße');
  for (const size of [0, 7, 8, 100]) assert.deepEqual([one.InflateBytes(one.CompressBytes(data).subarray(0, size)).length, one.LastMethodSuccess], [0, false]);
  assert.deepEqual([one.InflateString(Buffer.alloc(8)), one.LastMethodSuccess], ['', false]);

  assert.deepEqual([...one.ByteSwap4321(Buffer.from([1, 2, 3, 4, 5, 6, 7]))], [4, 3, 2, 1, 7, 6, 5]);
  assert.deepEqual([one.TrimEndingWith('abcxyzxyz', 'xyz'), one.TrimEndingWith('abcxyz', 'XYZ'), one.TrimEndingWith('abc', '')], ['abc', 'abcxyz', 'abc']);
});

test('keys from passwords and password hashes', () => {
  const one = hexed();
  // RFC 6070, and the host
  assert.equal(one.Pbkdf2('password', 'utf-8', 'sha1', Buffer.from('salt').toString('hex'), 4096, 160, 'hex'), '4B007901B765489ABEAD49D926F721D065A429C1');
  const salt = Buffer.from('Salz');
  for (const [password, charset, bytes] of [['Grüße', 'utf-8', 'Grüße'], ['00ff00', 'hex', Buffer.from('00ff00', 'hex')], ['AP8A', 'Base64', Buffer.from('00ff00', 'hex')]])
    assert.equal(one.Pbkdf2(password, charset, 'SHA-256', salt.toString('base64'), 10, 320, 'base64'), crypto.pbkdf2Sync(bytes, salt, 10, 40, 'sha256').toString('base64'));
  const once = (input) => crypto.createHash('sha1').update(input).digest();
  assert.equal(one.Pbkdf1('password', 'utf-8', 'sha1', salt.toString('hex'), 3, 256, 'hexlower'), once(once(once(Buffer.concat([Buffer.from('password'), salt])))).toString('hex'));
  assert.equal(one.Pbkdf2('password', 'utf-8', 'sha1', '', 1, -8, 'hex'), null);

  one.KeyLength = 128;
  assert.deepEqual(one.GenerateSecretKey('Grüße'), crypto.createHash('md5').update('Grüße').digest());
  assert.equal(one.GenEncodedSecretKey('x', ' ANSI '), null);
  one.KeyLength = -8;
  assert.equal(one.GenEncodedSecretKey('x', 'hex'), null);

  one.BCryptWorkFactor = 4;
  const hash = one.BCryptHash('Grüße');
  assert.match(hash, /^\$2a\$04\$.{53}$/);
  assert.ok(one.BCryptVerify('Grüße', hash));
  one.VerboseLogging = true;
  assert.equal(one.BCryptVerify('grüße', hash), false);
  assert.ok(!one.LastErrorText.includes(hash));
  assert.match(one.BCryptHash('$2b$Grüße'), /^\$2b\$04/);
  // As mkpasswd -m bcrypt made it.
  assert.ok(one.BCryptVerify('quarvel', '$2b$05$0iGoq4zalC0A9M7m6DC3kewymYzuRB0bCWcpK0UgcQkIJAqnQ.F.e'));
  assert.equal(one.BCryptVerify('quarvel', '$2c$05$short'), false);
});

test('one-time codes', () => {
  const one = new Vedor2(), secret = Buffer.from('12345678901234567890'), hex = secret.toString('hex');
  // RFC 4226, appendix D
  ['755224', '287082', '359152', '969429', '338314', '254676', '287922', '162583', '399871', '520489'].forEach((code, i) => {
    assert.equal(one.Hotp(hex, 'hex', `0${i}`, 6, -1, 'sha1'), code);
  });
  assert.equal(one.Hotp(hex, 'hex', '0000000000000001', 9, -1, 'sha1'), '94287082');
  assert.equal(one.Hotp(hex, 'hex', '000000000000000001', 6, -1, 'sha1'), null);
  assert.match(one.LastErrorText, /counterHex must be 8 bytes in size/);
  assert.equal(one.Hotp(hex, 'hex', 'xyz', 6, -1, 'sha1'), null);
  for (const [start, time] of [['0', 'abc'], ['0', '12:30'], ['abc', '59']]) assert.equal(one.Totp(hex, 'hex', start, time, 30, 6, -1, 'sha1'), null);
  assert.match(one.Totp(hex, 'hex', '', ' ', 30, 6, -1, 'sha1'), /^\d{6}$/);
  // RFC 6238, appendix B
  for (const [name, size, codes] of [['sha1', 20, ['94287082', '07081804']], ['sha256', 32, ['46119246', '68084774']], ['sha512', 64, ['90693936', '25091201']]]) {
    const longer = Buffer.alloc(size, secret).toString('hex');
    [59, 1111111109].forEach((time, i) => assert.equal(one.Totp(longer, 'hex', '0', String(time), 30, 8, -1, name), codes[i]));
  }
  assert.equal(one.Totp(hex, 'hex', '1000', '5', 30, 6, -1, 'sha1'), '755224');
  // With MD5 the four bytes may lie beyond the digest.
  const codes = Array.from({ length: 64 }, (_, i) => one.Hotp(hex, 'hex', (i + 16).toString(16), 6, -1, 'md5'));
  assert.ok(codes.includes(null) && codes.some(Boolean));
});
