'use strict';

// Signing PDF documents. pdfsig says whether the signatures are valid, qpdf whether the files are in order.

const { after, test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { spawnSync } = require('node:child_process');
const { BinData, Cert, Http, JsonObject, Pdf, PrivateKey, XmlCertVault } = require('../..');
const { makePdf, page, pages, tea } = require('./pdfs.js');
const { certificate, serve, startServer } = require('./servers.js');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'pdf-signing-'));
after(() => fs.rmSync(folder, { recursive: true }));
const file = (name, content) => {
  const full = path.join(folder, name);
  if (content !== undefined) fs.writeFileSync(full, content);
  return full;
};
const run = (program, ...args) => {
  const { stdout, stderr, status } = spawnSync(program, args, { cwd: folder, env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(status, 0, `${program} ${args.join(' ')}: ${stdout}${stderr}`);
  return String(stdout);
};
run('certutil', '-N', '-d', `sql:${folder}`, '--empty-password');

const pem = (Class, name) => {
  const made = new Class();
  assert.ok(made.LoadPem(fs.readFileSync(name.includes('/') ? name : certificate(name), 'utf8')), made.LastErrorText);
  return made;
};
const load = (name, signer = 'client') => {
  const pdf = new Pdf();
  assert.ok(pdf.LoadFile(name), pdf.LastErrorText);
  assert.ok(pdf.SetSigningCert2(pem(Cert, `${signer}.pem`), pem(PrivateKey, `${signer}.key`)), pdf.LastErrorText);
  return pdf;
};
const json = (value) => {
  const made = new JsonObject();
  assert.ok(made.Load(JSON.stringify(value)));
  return made;
};
// Signs and has others judge: every signature is valid, the last one covers all, and the file is in order.
const sign = (from, to, options, { pdf = load(file(from)), count = 1 } = {}) => {
  assert.ok(pdf.SignPdf(json(options), file(to)), pdf.LastErrorText);
  const judged = run('pdfsig', '-nssdir', `sql:${folder}`, to);
  assert.equal(judged.match(/Signature is Valid/g)?.length, count, judged);
  assert.match(judged, /Total document signed[^#]*$/);
  assert.match(run('qpdf', '--check', to), /No syntax or stream encoding errors/);
  const checked = load(file(to));
  assert.equal(checked.NumSignatures, count);
  for (let i = 0; i < count; i++) assert.ok(checked.VerifySignature(i, new JsonObject()), checked.LastErrorText);
  return judged;
};

test('documents from anywhere are signed, once and again', () => {
  file('tea.pdf', tea);
  const variants = [['--object-streams=disable'], ['--object-streams=generate'], ['--linearize'],
    ['--encrypt', '', 'owner', '40', '--'], ['--encrypt', '', 'owner', '128', '--use-aes=y', '--'], ['--encrypt', '', 'owner', '256', '--', '--object-streams=generate']];
  for (const options of variants) {
    run('qpdf', '--allow-weak-crypto', ...options, 'tea.pdf', 'in.pdf');
    const judged = sign('in.pdf', 'once.pdf', { reason: 'Grüße (tea)', location: '茶', appearance: { text: [] } });
    assert.match(judged, /Field Name: Signature2\n/);
    sign('once.pdf', 'twice.pdf', { invisibleSignature: true }, { count: 2 });
    assert.ok(fs.readFileSync(file('twice.pdf')).indexOf(fs.readFileSync(file('once.pdf'))) === 0);
    const report = new JsonObject();
    assert.ok(load(file('twice.pdf')).VerifySignature(0, report));
    assert.equal(report.StringOf('signatureDictionary./Reason'), 'Grüße (tea)');
  }
});

test('each kind of key and signature is understood', () => {
  for (const [signer, options] of [['client', { signingAlgorithm: 'pss', hashAlgorithm: 'SHA 512' }], ['client', { embedCertChain: false }],
    ['server-ec', { 'docMDP.add': true }], ['client', { signingCertificateV2: 1, signingTime: 1 }]]) {
    const given = json(options), pdf = load(file('tea.pdf'), signer), before = given.Emit();
    assert.ok(pdf.SignPdf(given, file('kind.pdf')), pdf.LastErrorText);
    assert.equal(given.Emit(), before);
    assert.match(run('pdfsig', '-nssdir', `sql:${folder}`, 'kind.pdf'), options.hashAlgorithm ? /SHA-512[^]*Signature is Valid/ : /Signature is Valid/);
    // The same object signs again.
    assert.ok(pdf.SignPdf(given, file('kind.pdf')), pdf.LastErrorText);
    assert.equal(load(file('kind.pdf')).NumSignatures, 1);
  }
});

test('an empty field of the document is filled, wherever it has its parts', () => {
  const widget = '/Type/Annot/Subtype/Widget/P 3 0 R/Rect[250 150 50 100]';
  const form = '<</Type/Catalog/Pages 2 0 R/AcroForm<</SigFlags 3/Fields[4 0 R]>>>>';
  const shown = '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Annots[4 0 R]>>';
  for (const objects of [[`<<${widget}/FT/Sig/T(here)>>`], ['<</FT/Sig/T(here)/Kids[5 0 R]>>', `<<${widget}/Parent 4 0 R>>`]]) {
    file('form.pdf', makePdf([form, pages, shown, ...objects]));
    const judged = sign('form.pdf', 'filled.pdf', { lockSigAfterSigning: true, appearance: { fillUnsignedSignatureField: true, text: ['Tea'] } });
    assert.match(judged, /Field Name: here\n/);
    // By its flags the document has a signature somewhere, which would not survive a change.
    assert.equal(fs.readFileSync(file('filled.pdf')).indexOf(fs.readFileSync(file('form.pdf'))), 0);
    const pdf = load(file('filled.pdf'));
    assert.equal(pdf.SignPdf(json({ appearance: { fillUnsignedSignatureField: true } }), file('no.pdf')), false);
    assert.match(pdf.LastErrorText, /Failed to find unsigned signature field/);
  }
});

// The darkest of a few points in a rectangle of the page, whose origin is at the lower left
const ink = (name, left, bottom, right, top) => {
  run('pdftoppm', '-r', '72', '-gray', '-f', '1', '-l', '1', '-singlefile', name, 'seen');
  const image = fs.readFileSync(file('seen.pgm')), [header, width, height] = /^P5\s(\d+) (\d+)\s255\s/.exec(image.toString('latin1', 0, 40));
  let darkest = 255;
  for (let y = bottom; y < top; y++)
    for (let x = left; x < right; x++) darkest = Math.min(darkest, image[header.length + (height - 1 - y) * width + x]);
  return darkest < 160;
};

test('signatures are seen where they are to be', () => {
  const texts = ['Tea', 'and more'];
  sign('tea.pdf', 'seen.pdf', { appearance: { x: 'right', y: 'bottom', text: texts, image: 'green-check-green-circle' } });
  assert.deepEqual([ink('seen.pdf', 180, 15, 290, 60), ink('seen.pdf', 0, 65, 300, 200), ink('seen.pdf', 0, 0, 150, 200)], [true, false, false]);
  // The page is smaller than most, and still has its top, also for words that name no place. The next signature stands
  // under the first one.
  for (const place of [{ y: 'middle' }, {}]) {
    sign('tea.pdf', 'top.pdf', { appearance: { text: texts, ...place } });
    assert.deepEqual([ink('top.pdf', 0, 145, 100, 190), ink('top.pdf', 0, 0, 300, 140)], [true, false]);
  }
  sign('top.pdf', 'under.pdf', { appearance: { y: 'under', text: texts } }, { count: 2 });
  assert.deepEqual([ink('under.pdf', 0, 110, 100, 140), ink('under.pdf', 0, 0, 300, 105)], [true, false]);
  // What nobody sees is no place to stand under.
  sign('tea.pdf', 'hidden.pdf', { invisibleSignature: true });
  sign('hidden.pdf', 'under.pdf', { appearance: { y: 'under', text: texts } }, { count: 2 });
  assert.deepEqual([ink('under.pdf', 0, 145, 100, 190), ink('under.pdf', 0, 0, 300, 140)], [true, false]);
  const pdf = load(file('tea.pdf')), jpeg = new BinData();
  file('night.pdf', makePdf(['<</Type/Catalog/Pages 2 0 R>>', pages, page.replace('>>', '/Contents 4 0 R>>'), '<</Length 16>>stream\n0 0 300 200 re f\nendstream']));
  run('pdftoppm', '-jpeg', '-singlefile', 'night.pdf', 'photo');
  assert.ok(jpeg.LoadFile(file('photo.jpg')) && pdf.SetSignatureJpeg(jpeg));
  sign('tea.pdf', 'photo.pdf', { appearance: { x: '100', y: '100', height: '50', width: '150', image: 'mine', text: [] } }, { pdf });
  assert.deepEqual([ink('photo.pdf', 105, 85, 110, 95), ink('photo.pdf', 0, 0, 95, 200)], [true, false]);
  // A picture that is not to be seen is not in the file either.
  for (const appearance of [{ text: texts }, { text: texts, image: 'signature' }]) {
    sign('tea.pdf', 'secret.pdf', { appearance }, { pdf });
    assert.ok(!fs.readFileSync(file('secret.pdf'), 'latin1').includes('DCTDecode'));
  }

  // Viewers that make the looks of a form's fields would show no signature. They go on where another field needs it.
  const text = '/Type/Annot/Subtype/Widget/FT/Tx/T(x)/Rect[0 0 9 9]';
  // One with a value does: its look may be that of an older one.
  for (const [field, stays] of [[`<<${text}/AP<</N 5 0 R>>>>`, false], [`<<${text}>>`, true], [`<<${text}/V(100)/AP<</N 5 0 R>>>>`, true]]) {
    file('form.pdf', makePdf(['<</Type/Catalog/Pages 2 0 R/AcroForm<</NeedAppearances true/Fields[4 0 R]>>>>', pages, page, field,
      '<</Type/XObject/Subtype/Form/BBox[0 0 9 9]/Length 0>>stream\n\nendstream']));
    const form = load(file('form.pdf'));
    sign('form.pdf', 'formed.pdf', { appearance: { text: texts } }, { pdf: form });
    assert.equal(/NeedAppearances true/.test(run('mutool', 'show', 'formed.pdf', 'trailer/Root/AcroForm')), stays);
    assert.equal(/Some viewers may not show the signature/.test(form.LastErrorText), stays);
  }
});

test('signatures stand upright on the page, however it is described', () => {
  const variants = [['/MediaBox 4 0 R'], ['/MediaBox[0 0 300 200]/CropBox[0 0 900 900]'], ['/MediaBox[0 0 200 300]/Rotate 90'],
    ['/MediaBox[0 0 300 200]', '/Rotate 180'], ['/MediaBox[0 0 200 300]/Rotate -90']];
  const words = (name) => [...run('pdftotext', '-bbox', name, '-').matchAll(/xMin="([\d.]+)" yMin="([\d.]+)" xMax="([\d.]+)" yMax="([\d.]+)">(\w+)/g)]
    .map(([, ...box]) => [box[4], ...box.slice(0, 4).map(Number)]);
  for (const [entries, inherited = ''] of variants) {
    file('turned.pdf', makePdf(['<</Type/Catalog/Pages 2 0 R>>', pages.replace('>>', `${inherited}>>`), `<</Type/Page/Parent 2 0 R${entries}>>`, '[0 0 300 200]']));
    sign('turned.pdf', 'upright.pdf', { appearance: { text: ['tea'] } });
    const [[word, left, top, right, bottom]] = words('upright.pdf');
    assert.ok(word === 'tea' && left >= 9 && left < 12 && top > 15 && right - left > bottom - top && bottom < 45, `${entries} ${left} ${top} ${right} ${bottom}`);
  }
  // Numbers are places on the page itself.
  sign('turned.pdf', 'upright.pdf', { appearance: { x: 50, y: 100, text: ['tea'] } });
  assert.match(run('mutool', 'show', 'upright.pdf', 'pages/1/Annots/1/Rect'), /^\[ ?50 [\d.]+ [\d.]+ 100 ?\]/);
});

test('a document takes many signatures, one under the other, and each has its name', () => {
  const sets = { sigTextLabel: 'Boss', appearance: { y: 'under', text: ['tea'] } };
  fs.copyFileSync(file('tea.pdf'), file('many.pdf'));
  for (let i = 0; i < 55; i++) {
    const pdf = load(file('many.pdf'));
    pdf.UncommonOptions = 'NoDummySig';
    assert.ok(pdf.SignPdf(json(sets), file('many.pdf')), pdf.LastErrorText);
  }
  assert.equal(load(file('many.pdf')).NumSignatures, 55);
  const text = fs.readFileSync(file('many.pdf'), 'latin1');
  const boxes = [...text.matchAll(/\/Rect\[([^\]]*)\]/g)].map((match) => match[1].split(' ').map(Number));
  assert.equal(boxes.length, 55);
  for (const [left, top, right, bottom] of boxes) assert.ok(left >= 0 && bottom >= 0 && right <= 300 && top <= 200, `${left} ${top} ${right} ${bottom}`);
  // Nothing stands on another one as long as there is room.
  assert.equal(new Set(boxes.slice(0, 30).map(String)).size, 30);
  assert.equal(new Set([...text.matchAll(/\/T\((\w+)\)/g)].map((match) => match[1])).size, 55);

  // Where a file would have more updates than are read, none is made.
  const starts = text.match(/startxref\s+\d+/g), root = text.match(/\/Root \d+ 0 R/)[0];
  let updated = `${text}\n`, previous = starts.at(-1).match(/\d+/)[0];
  for (let i = starts.length; i < 501; i++) {
    const at = updated.length;
    updated += `xref\n0 0\ntrailer\n<</Size 999${root}/Prev ${previous}>>\nstartxref\n${at}\n%%EOF\n`;
    previous = at;
  }
  const full = load(file('full.pdf', Buffer.from(updated, 'latin1')));
  assert.equal(full.SignPdf(json({}), file('no.pdf')), false);
  assert.match(full.LastErrorText, /changed too often/);
});

test('what a document has besides stays as it is', () => {
  const xmp = (date, id) => `<rdf><xmp:ModifyDate>${date}</xmp:ModifyDate><xmpMM:InstanceID>${id}</xmpMM:InstanceID></rdf>`;
  const uuid = 'uuid:00000000-0000-0000-0000-000000000000';
  for (const [date, id, changed, kept] of [['2001-02-03T04:05:06Z', uuid, /^<rdf><xmp:ModifyDate>20[2-9]\d-\d\d-\d\dT\d\d:\d\d:\d\dZ<.*InstanceID>uuid:[0-9a-f-]{36}</, [false, false]],
    ['2001-02-03T04:05:06+02:00', 'xmp.iid:1234', /ModifyDate>20[2-9]\d-[^Z]{14}[+-]\d\d:\d\d<.*InstanceID>xmp\.iid:1234</, [false, true]], ['2001', uuid, /ModifyDate>2001</, [true, true]]]) {
    const old = xmp(date, id);
    file('form.pdf', makePdf(['<</Type/Catalog/Pages 2 0 R/Metadata 4 0 R/AcroForm 5 0 R>>', pages, page, `<</Type/Metadata/Subtype/XML/Length ${old.length}>>stream\n${old}\nendstream`,
      '<</Fields[7 0 R]/DR<</Font<</Helv 6 0 R>>>>>>', '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Name/Mine>>', '<</FT/Tx/T(Signature2)/V(tea)>>']));
    const judged = sign('form.pdf', 'formed.pdf', { appearance: { text: ['Чай'] } });
    assert.match(judged, /Field Name: Signature3\n/);
    const now = run('mutool', 'show', '-b', 'formed.pdf', 'trailer/Root/Metadata');
    assert.equal(now.length, old.length);
    assert.match(now, changed);
    // All three values are new, or none is; but an identifier of another form stays.
    assert.deepEqual([now.includes(date), now.includes(id)], kept);
    assert.match(run('mutool', 'show', 'formed.pdf', 'trailer/Root/AcroForm/DR/Font/Helv'), /\/Mine/);
    assert.match(run('mutool', 'show', 'formed.pdf', 'trailer/Root/AcroForm/DR/Font/Helv1/Encoding'), /afii10041/);
    assert.match(run('mutool', 'show', 'formed.pdf', 'trailer/Root/AcroForm/Fields'), /7 0 R/);
  }
});

test('what cannot be signed soundly is not signed', () => {
  const refused = (pdf, options, why) => {
    assert.equal(pdf.SignPdf(json(options), file('no.pdf')), false);
    assert.match(pdf.LastErrorText, why);
    assert.ok(!fs.existsSync(file('no.pdf')));
  };
  refused(load(file('tea.pdf')), { page: 2 }, /does not have that many pages/);
  refused(new Pdf(), {}, /No PDF is loaded/);
  const alone = new Pdf();
  alone.LoadFile(file('tea.pdf'));
  refused(alone, {}, /No signing certificates/);
  assert.equal(alone.SetSigningCert2(pem(Cert, 'client.pem'), pem(PrivateKey, 'server.key')), false);

  sign('tea.pdf', 'final.pdf', { docMDP: { add: true, accessPermissions: 1 } });
  refused(load(file('final.pdf')), {}, /allows no later change/);

  // Nobody signs on top of a signature that is broken, or whose signer has expired.
  sign('tea.pdf', 'once.pdf', {});
  const broken = fs.readFileSync(file('once.pdf'));
  broken.write('[0 0 301', broken.indexOf('[0 0 300'));
  refused(load(file('broken.pdf', broken)), {}, /Invalid signature/);
  sign('tea.pdf', 'old.pdf', {}, { pdf: load(file('tea.pdf'), 'expired') });
  refused(load(file('old.pdf')), {}, /could not be verified/);
  const bold = load(file('old.pdf'));
  bold.UncommonOptions = 'NO_VERIFY_CERT_SIGNATURES';
  sign('old.pdf', 'anyway.pdf', {}, { pdf: bold, count: 2 });
  run('qpdf', '--encrypt', 'user', 'owner', '256', '--', 'tea.pdf', 'locked.pdf');
  refused(load(file('locked.pdf')), {}, /its key is not known/);
});

test('a document carries what later checks need', async (t) => {
  run('openssl', 'req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=ca', '-addext', 'basicConstraints=critical,CA:TRUE', '-keyout', 'ca.key', '-out', 'ca.pem');
  file('index', 'V\t401231235959Z\t\t02\tunknown\t/CN=ann\nR\t401231235959Z\t260101000000Z\t03\tunknown\t/CN=bob\nV\t401231235959Z\t\t04\tunknown\t/CN=Clock\n');
  const responder = await startServer(t, 'openssl', (port) => ['ocsp', '-port', port, '-index', 'index', '-CA', 'ca.pem', '-rsigner', 'ca.pem', '-rkey', 'ca.key'],
    { cwd: folder, ready: /waiting for/i });
  for (const [name, serial, ...more] of [['ann', 2], ['bob', 3], ['Clock', 4, '-addext', 'extendedKeyUsage=critical,timeStamping']])
    run('openssl', 'req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', `/CN=${name}`, '-set_serial', `${serial}`, '-CA', 'ca.pem', '-CAkey', 'ca.key',
      '-addext', `authorityInfoAccess=OCSP;URI:http://127.0.0.1:${responder.port}/`, ...more, '-keyout', `${name}.key`, '-out', `${name}.pem`);
  file('tsa.cnf', `[tsa]\ndefault_tsa=one\n[one]\nserial="${file('serial', '01')}"\nsigner_cert="${file('Clock.pem')}"\nsigner_key="${file('Clock.key')}"\ncerts="${file('ca.pem')}"
signer_digest=sha256\ndefault_policy=1.2.3.4.1\ndigests=sha256,sha512\naccuracy=secs:1\n`);
  const clock = await serve(t, ({ folder }) => http.createServer((request, response) => {
    const chunks = [];
    request.on('data', (chunk) => chunks.push(chunk)).on('end', () => {
      fs.writeFileSync(`${folder}/query`, Buffer.concat(chunks));
      require('node:child_process').execFileSync('openssl', ['ts', '-reply', '-config', `${folder}/tsa.cnf`, '-queryfile', `${folder}/query`, '-out', `${folder}/reply`], { stdio: 'ignore' });
      response.setHeader('Content-Type', 'application/timestamp-reply');
      response.end(fs.readFileSync(`${folder}/reply`));
    });
  }), { folder });

  const as = (name, from) => {
    const pdf = load(file(from)), vault = new XmlCertVault(), cert = pem(Cert, file(`${name}.pem`));
    assert.ok(vault.AddPemFile(file('ca.pem'), '') && cert.UseCertVault(vault));
    assert.ok(pdf.SetSigningCert2(cert, pem(PrivateKey, file(`${name}.key`))), pdf.LastErrorText);
    pdf.SetHttpObj(new Http());
    return pdf;
  };
  const options = { ltvOcsp: true, timestampToken: { enabled: true, tsaUrl: `http://127.0.0.1:${clock.port}/` } };
  const careless = as('ann', 'tea.pdf');
  assert.equal(careless.SignPdf(json({ timestampToken: { ...options.timestampToken, requestTsaCert: false } }), file('no.pdf')), false);
  assert.match(careless.LastErrorText, /ask for it by requestTsaCert[^]*Failed to make a trial signature/);
  const revoked = as('bob', 'tea.pdf');
  assert.equal(revoked.SignPdf(json(options), file('no.pdf')), false);
  assert.match(revoked.LastErrorText, /Revoked[^]*OCSP check\(s\) failed/);

  sign('tea.pdf', 'first.pdf', options, { pdf: as('ann', 'tea.pdf') });
  const dss = new JsonObject(), report = new JsonObject();
  assert.ok(load(file('first.pdf')).GetDss(dss));
  assert.equal(dss.Emit(), '{}');
  assert.ok(load(file('first.pdf')).VerifySignature(0, report));
  assert.ok(!report.HasMember('signatureDictionary./M'));
  // Whoever signs next adds what the first signature needs, once. The issuers that he needs for it are in the document.
  sign('first.pdf', 'second.pdf', {}, { count: 2 });
  sign('second.pdf', 'third.pdf', { ltvOcsp: true }, { count: 3 });
  sign('third.pdf', 'fourth.pdf', options, { pdf: as('ann', 'third.pdf'), count: 4 });
  assert.ok(load(file('fourth.pdf')).GetDss(dss), dss.LastErrorText);
  const { '/VRI': vri, '/Certs': certs, '/OCSPs': replies } = JSON.parse(dss.Emit());
  assert.equal(Object.keys(vri).length, 1);
  assert.deepEqual(certs.map((cert) => cert.subject.CN).sort(), ['Clock', 'Test Client', 'ann', 'ca']);
  assert.equal(replies.length, 2);
});
