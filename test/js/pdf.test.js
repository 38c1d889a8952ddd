'use strict';

const { after, test } = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { spawnSync } = require('node:child_process');
const { BinData, Cert, JsonObject, Pdf, PrivateKey } = require('../..');
const { makePdf, page, pages, tea } = require('./pdfs.js');
const { certificate } = require('./servers.js');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'pdf-'));
after(() => fs.rmSync(folder, { recursive: true }));
const file = (name, content) => {
  const full = path.join(folder, name);
  if (content !== undefined) fs.writeFileSync(full, content);
  return full;
};
const run = (program, args, input) => {
  const { stdout, stderr, status } = spawnSync(program, args, { input, env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(status, 0, `${program} ${args.join(' ')}: ${stderr}`);
  return stdout;
};

// A document with a signature that others make of the covered bytes. Its field has its parts in three objects.
const signByHand = (subFilter, sign, { range = (begin, end, size) => [0, begin, end, size - end], entries = '' } = {}) => {
  const place = '0'.repeat(8000), numbers = '[' + ' '.repeat(50) + ']';
  const pdf = makePdf([
    '<</Type/Catalog/Pages 2 0 R/AcroForm<</SigFlags 3/Fields[4 0 R]>>>>', pages, page,
    '<</T(order)/FT/Sig/Kids[5 0 R]>>', '<</T(Gr\\374n)/Parent 4 0 R/V 7 0 R/Kids[6 0 R]>>',
    '<</Type/Annot/Subtype/Widget/Parent 5 0 R/P 3 0 R/Rect[0 0 0 0]>>',
    `<</Type/Sig/Filter/Adobe.PPKLite/SubFilter/${subFilter}/ByteRange${numbers}/Contents <${place}>${entries}>>`,
  ]);
  const begin = pdf.indexOf(`<${place}`), end = begin + place.length + 2;
  const covered = range(begin, end, pdf.length);
  pdf.write(`[${covered.join(' ')}`.padEnd(51), pdf.indexOf(numbers));
  const parts = [];
  for (let i = 0; i + 1 < covered.length; i += 2) parts.push(pdf.subarray(covered[i], covered[i] + covered[i + 1]));
  pdf.write(sign(Buffer.concat(parts)).toString('hex'), begin + 1);
  return pdf;
};
const cms = (options) => (data) => run('openssl', ['cms', '-sign', '-binary', '-outform', 'DER', '-md', 'sha256',
  '-signer', certificate('client.pem'), '-inkey', certificate('client.key'), ...options], data);
const clientDer = new crypto.X509Certificate(fs.readFileSync(certificate('client.pem'))).raw;

const load = (bytes) => {
  const pdf = new Pdf(), data = new BinData();
  data.AppendBinary(bytes);
  assert.ok(pdf.LoadBd(data), pdf.LastErrorText);
  return pdf;
};
const verdict = (bytes, index = 0) => load(bytes).VerifySignature(index, new JsonObject());

test('pages and signatures of a document are counted', () => {
  const pdf = new Pdf();
  assert.ok(pdf.LoadFile(file('tea.pdf', tea)), pdf.LastErrorText);
  assert.deepEqual([pdf.NumPages, pdf.NumSignatures], [1, 0]);
  assert.equal(pdf.VerifySignature(0, new JsonObject()), false);
  assert.match(pdf.LastErrorText, /sigIndex out of range/);
  assert.equal(pdf.LoadFile(file('text.pdf', 'tea')), false);
  assert.deepEqual([pdf.NumPages, pdf.NumSignatures], [0, 0]);
});

test('signatures that other programs make are valid as long as nothing changes', () => {
  const digested = (data) => cms(['-nodetach'])(crypto.createHash('sha1').update(data).digest());
  const bare = (data) => {
    const signature = crypto.sign('sha1', data, fs.readFileSync(certificate('client.key')));
    return Buffer.concat([Buffer.from([4, 0x82, signature.length >> 8, signature.length & 255]), signature]);
  };
  for (const [subFilter, sign, entries] of [
    ['adbe.pkcs7.detached', cms([])], ['ETSI.CAdES.detached', cms(['-cades'])], ['adbe.pkcs7.sha1', digested],
    ['adbe.x509.rsa_sha1', bare, `/Cert<${clientDer.toString('hex')}>`],
    ['adbe.x509.rsa_sha1', bare, `/Cert[<${clientDer.toString('hex')}>]`],
  ]) {
    const signed = signByHand(subFilter, sign, { entries });
    const pdf = load(signed), report = new JsonObject(), signer = new Cert();
    assert.equal(pdf.NumSignatures, 1);
    assert.equal(pdf.GetSignerCert(0, signer), false);
    assert.ok(pdf.VerifySignature(0, report), subFilter + pdf.LastErrorText);
    assert.ok(report.BoolOf('validated'));
    assert.equal(report.StringOf('signatureDictionary./SubFilter'), `/${subFilter}`);
    assert.ok(pdf.GetSignerCert(0, signer), pdf.LastErrorText);
    assert.equal(signer.SubjectCN, 'Test Client');

    // What is added behind signed bytes takes nothing from them.
    const longer = load(Buffer.concat([signed, Buffer.from('% more\nstartxref\n' + /startxref\n(\d+)/.exec(signed)[1] + '\n%%EOF\n')]));
    assert.doesNotMatch(pdf.LastErrorText, /behind the signed bytes/);
    assert.ok(longer.VerifySignature(0, report));
    assert.match(longer.LastErrorText, /The file goes on behind the signed bytes/);
    const changed = Buffer.from(signed);
    changed.write('[0 0 301', changed.indexOf('[0 0 300'));
    assert.equal(verdict(changed), false, subFilter);
  }
});

test('a signature counts only for the document that it is in, and for all of it', () => {
  const sign = cms([]);
  const ranges = {
    'the brackets too': [(begin, end, size) => [0, begin + 1, end - 1, size - end + 1], true],
    'the blank in front': [(begin, end, size) => [0, begin - 1, end, size - end], true],
    'not the key': [(begin, end, size) => [0, begin - 10, end, size - end], false],
    'not what follows': [(begin, end, size) => [0, begin, end + 2, size - end - 2], false],
    'not the beginning': [(begin, end, size) => [9, begin - 9, end, size - end], false],
    nothing: [() => [0, 0, 0, 0], false],
    'the signature too': [(begin, end, size) => [0, size, size, 0], false],
    'two gaps': [(begin, end, size) => [0, begin, end, 10, end + 20, size - end - 20], false],
    'no numbers': [() => [], false],
    'the end of another file': [(begin, end, size) => [0, begin, end, size], false],
  };
  for (const [what, [range, valid]] of Object.entries(ranges))
    assert.equal(verdict(signByHand('adbe.pkcs7.detached', sign, { range })), valid, what);
  // The place of the signature is larger than it. Whoever prepared the document could put objects there.
  const stuffed = signByHand('adbe.pkcs7.detached', sign);
  stuffed.write('3 0 obj[(coffee)]endobj', stuffed.indexOf('0000>') - 40);
  assert.equal(verdict(stuffed), false);
});

test('a time stamp, which anybody gets for anything, is no signature', () => {
  run('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=Clock', '-addext', 'extendedKeyUsage=critical,timeStamping',
    '-keyout', file('tsa.key'), '-out', file('tsa.pem')]);
  file('tsa.cnf', `[tsa]\ndefault_tsa=one\n[one]\nserial="${file('serial')}"\nsigner_cert="${file('tsa.pem')}"\nsigner_key="${file('tsa.key')}"
signer_digest=sha256\ndefault_policy=1.2.3.4.1\ndigests=sha256\n`);
  const stamp = (data) => {
    run('openssl', ['ts', '-query', '-data', file('data', data), '-sha256', '-cert', '-out', file('query')]);
    return run('openssl', ['ts', '-reply', '-config', file('tsa.cnf'), '-queryfile', file('query'), '-token_out']);
  };
  for (const [subFilter, valid] of [['adbe.pkcs7.detached', false], ['ETSI.CAdES.detached', false], ['ETSI.RFC3161', true]])
    assert.equal(verdict(signByHand(subFilter, stamp)), valid, subFilter);
  // By a certificate for mail: its owner could date back as he likes.
  const byOther = (data) => {
    const made = stamp(data);
    made[made.indexOf(Buffer.from('2b06010505070308', 'hex')) + 7] = 4;
    return made;
  };
  assert.equal(verdict(signByHand('ETSI.RFC3161', byOther)), false);
});

test('documents that are written oddly are read, and damaged ones never mixed up', () => {
  for (const odd of ['0.4', '1 4'])
    assert.equal(load(Buffer.from(tea.toString('latin1').replace('xref\n0 4', `xref\n${odd}`), 'latin1')).NumPages, 1);
  // The page's place has an object that calls itself the catalog.
  const damaged = load(Buffer.from(tea.toString('latin1').replace('3 0 obj', '1 0 obj'), 'latin1')), cert = new Cert(), key = new PrivateKey();
  assert.ok(cert.LoadPem(fs.readFileSync(certificate('client.pem'), 'utf8')) && key.LoadPem(fs.readFileSync(certificate('client.key'), 'utf8')));
  assert.ok(damaged.SetSigningCert2(cert, key));
  assert.equal(damaged.SignPdf(new JsonObject(), file('mixed.pdf')), false);
});

test('documents are judged as pdfsig judges them, whichever signs', () => {
  const nss = `sql:${folder}`;
  const pfx = file('client.pfx');
  run('openssl', ['pkcs12', '-export', '-in', certificate('client.pem'), '-inkey', certificate('client.key'), '-name', 'client', '-passout', 'pass:x', '-out', pfx]);
  run('certutil', ['-N', '-d', nss, '--empty-password']);
  run('pk12util', ['-i', pfx, '-d', nss, '-W', 'x']);
  let previous = file('tea.pdf', tea);
  for (const name of ['once.pdf', 'twice.pdf']) {
    run('pdfsig', [previous, file(name), '-add-signature', '-nssdir', nss, '-nick', 'client', '-reason', 'tea']);
    previous = file(name);
  }
  const twice = fs.readFileSync(previous);
  assert.equal(load(twice).NumSignatures, 2);
  assert.ok(verdict(twice, 0) && verdict(twice, 1));
});
