'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { BinData, Cert, PrivateKey, PublicKey, StringArray, StringBuilder, Xml, XmlDSig, XmlDSigGen } = require('../..');

const run = (program, ...args) =>
  execFileSync(program, args, { env: { ...process.env, LD_PRELOAD: '' }, stdio: 'pipe' }).toString();
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'dsig-'));
const at = (name) => path.join(folder, name);
test.after(() => fs.rmSync(folder, { recursive: true }));

const algorithms = { rsa: 'rsa:2048', ec: 'ec', dsa: 'dsa' };
test.before(() => {
  run('openssl', 'ecparam', '-name', 'prime256v1', '-genkey', '-noout', '-out', at('ec.key'));
  run('openssl', 'genrsa', '-out', at('rsa.key'), '2048');
  run('openssl', 'genrsa', '-out', at('other.key'), '2048');
  run('openssl', 'genpkey', '-paramfile', path.join(__dirname, '../data/certificates/dsa-parameters.pem'), '-out', at('dsa.key'));
  for (const name of [...Object.keys(algorithms), 'other'])
    run('openssl', 'req', '-x509', '-new', '-key', at(`${name}.key`), '-subj', `/CN=${name}/O=Tea`, '-out', at(`${name}.pem`));
  fs.writeFileSync(at('hmac.key'), 'a shared secret');
});

const dsig = 'http://www.w3.org/2000/09/xmldsig#', more = 'http://www.w3.org/2001/04/xmldsig-more#';
const c14n = 'http://www.w3.org/TR/2001/REC-xml-c14n-20010315', exclusive = 'http://www.w3.org/2001/10/xml-exc-c14n#';
const enveloped = `${dsig}enveloped-signature`, sha256 = 'http://www.w3.org/2001/04/xmlenc#sha256';
const reference = (uri, transforms, digest = sha256) => `<Reference${uri === null ? '' : ` URI="${uri}"`}>` +
  `<Transforms>${transforms.map((t) => (t.startsWith('<') ? t : `<Transform Algorithm="${t}"/>`)).join('')}</Transforms>` +
  `<DigestMethod Algorithm="${digest}"/><DigestValue/></Reference>`;
const signature = (references, { method = `${more}rsa-sha256`, canon = exclusive, id = '', keyInfo = '<X509Data/>', object = '' } = {}) =>
  `<Signature xmlns="${dsig}"${id && ` Id="${id}"`}><SignedInfo><CanonicalizationMethod Algorithm="${canon}"/>` +
  `<SignatureMethod Algorithm="${method}"/>${references}</SignedInfo><SignatureValue/><KeyInfo>${keyInfo}</KeyInfo>${object}</Signature>`;

const sign = (template, key = 'rsa', which = 1) => {
  fs.writeFileSync(at('template.xml'), template);
  const keys = key === 'hmac' ? ['--hmackey', at('hmac.key')] : ['--privkey-pem', `${at(`${key}.key`)},${at(`${key}.pem`)}`];
  run('xmlsec1', '--sign', ...keys, '--id-attr:Id', 'item', '--id-attr:Id', `${dsig}:Object`,
    '--node-xpath', `(//*[local-name()="Signature"])[${which}]`, '--output', at('signed.xml'), at('template.xml'));
  return fs.readFileSync(at('signed.xml'), 'utf8');
};
const load = (xml) => {
  const checked = new XmlDSig();
  assert.ok(checked.LoadSignature(xml), checked.LastErrorText);
  return checked;
};

test('XmlDSig checks what another program signed, by every algorithm', () => {
  const whole = reference('', [enveloped, exclusive]);
  const cases = [['rsa', `${dsig}rsa-sha1`], ['rsa', `${more}rsa-sha256`], ['rsa', `${more}rsa-sha384`],
    ['rsa', `${more}rsa-sha512`], ['ec', `${more}ecdsa-sha256`], ['ec', `${more}ecdsa-sha512`], ['dsa', `${dsig}dsa-sha1`],
    ['dsa', 'http://www.w3.org/2009/xmldsig11#dsa-sha256'], ['hmac', `${more}hmac-sha256`]];
  for (const [key, method] of cases) {
    const signed = sign(`<a>tea ${signature(whole, { method })}</a>`, key);
    const checked = load(signed);
    if (key === 'hmac') checked.SetHmacKey('a shared secret', 'ascii');
    assert.ok(checked.VerifySignature(true), `${method}\n${checked.LastErrorText}`);
    assert.equal(checked.RefFailReason, 0);
    const changed = load(signed.replace('tea', 'tee'));
    if (key === 'hmac') changed.SetHmacKey('a shared secret', 'ascii');
    assert.equal(changed.VerifySignature(true), false);
    assert.equal(changed.RefFailReason, 1);
    assert.ok(changed.VerifySignature(false));  // the value alone
  }
});

test('XmlDSig follows each kind of reference and canonicalization', () => {
  const body = (inner) => `<?xml version="1.0"?>\n<!-- c --><o:order xmlns:o="urn:o" xmlns:p="urn:p" z="1" p:a="2">\n` +
    `<item xmlns:q="urn:q" Id="i1"><![CDATA[a < b]]><!-- x --><?pi y?> &#xE4;</item>${inner}\n</o:order>`;
  const xpath = (text) => `<Transform Algorithm="http://www.w3.org/TR/1999/REC-xpath-19991116"><XPath xmlns:ds="${dsig}">${text}</XPath></Transform>`;
  const comments = `${c14n}#WithComments`;
  const cases = [
    [reference('#i1', [c14n]), reference('#i1', [exclusive])],
    [reference('', [enveloped, c14n]), reference('#i1', [comments])],
    [reference('', [enveloped, 'http://www.w3.org/2006/12/xml-c14n11'])],
    [reference('', [enveloped, `${exclusive}WithComments`])],
    [reference('', [xpath('not(ancestor-or-self::ds:Signature)')])],
  ];
  for (const references of cases)
    for (const canon of [c14n, exclusive, comments, 'http://www.w3.org/2006/12/xml-c14n11']) {
      const signed = sign(body(signature(references.join(''), { canon })));
      const checked = load(signed);
      assert.equal(checked.NumReferences, references.length);
      assert.ok(checked.VerifySignature(true), `${references}\n${checked.LastErrorText}`);
      assert.equal(load(signed.replace('a < b', 'a > b')).VerifySignature(true), false);
    }

  // An object of the signature's own, as it is and decoded from base64
  const object = '<Object Id="o1">Z3JlZW4g&#13;\ndGVh</Object>';
  const detached = load(sign(signature(reference('#o1', [`${dsig}base64`]) + reference('#o1', [c14n]), { object })));
  assert.ok(detached.VerifySignature(true), detached.LastErrorText);
});

test('XmlDSig checks what a second program signed', () => {
  const { SignedXml } = require('xml-crypto');
  const signer = new SignedXml({ privateKey: fs.readFileSync(at('rsa.key')), publicCert: fs.readFileSync(at('rsa.pem')),
    canonicalizationAlgorithm: c14n, signatureAlgorithm: `${more}rsa-sha256` });
  for (const [xpath, transforms] of [['//*[local-name(.)="b"]', [exclusive]], ['/*', [enveloped, c14n]]])
    signer.addReference({ xpath, digestAlgorithm: sha256, transforms });
  signer.computeSignature('<a xmlns="urn:a" xmlns:x="urn:x"><b x:c="1" b="2">tea</b></a>');
  const checked = load(signer.getSignedXml());
  assert.ok(checked.VerifySignature(true), checked.LastErrorText);
  assert.equal(checked.NumReferences, 2);
  for (const [other, index] of [[checked, 2], [new XmlDSig(), 0]])
    assert.deepEqual([other.VerifyReferenceDigest(index), other.RefFailReason], [false, 3]);
});

test('XmlDSig checks each of several signatures', () => {
  const first = sign(`<a>tea${signature(reference('', [enveloped, exclusive]), { id: 's1' })}</a>`);
  const both = sign(first.replace('</a>', `${signature(reference('', [enveloped, exclusive]), { id: 's2' })}</a>`), 'rsa', 2);
  const checked = load(both);
  assert.equal(checked.NumSignatures, 2);
  checked.Selector = 5;
  assert.equal(checked.Selector, 1);
  assert.ok(checked.VerifySignature(true), checked.LastErrorText);
  checked.Selector = -1;
  assert.ok(checked.VerifySignature(true), checked.LastErrorText);  // the other one came later
});

test('forgeries are refused', () => {
  const signed = sign(`<a><item Id="i1">pay 10</item>${signature(reference('#i1', [exclusive]), { id: 's1' })}</a>`);
  const whole = sign(`<a>pay 10${signature(reference('', [enveloped, exclusive]))}</a>`);
  const element = /<Signature [^]*<\/Signature>/.exec(signed)[0];
  const verifies = (xml, prepare = () => {}) => {
    const checked = load(xml);
    prepare(checked);
    let all = checked.NumSignatures > 0;
    for (checked.Selector = 0; ; ++checked.Selector) {
      all = all && checked.VerifySignature(true);
      if (checked.Selector >= checked.NumSignatures - 1) return all;
    }
  };
  const key = new PublicKey();
  key.LoadPem(run('openssl', 'rsa', '-in', at('rsa.key'), '-pubout'));
  const forger = sign(signature(reference('#o1', [exclusive]), { object: '<Object Id="o1">pay 99</Object>' }), 'other');
  const digestOf = (xml) => /<DigestValue>(.*?)</.exec(xml)[1];
  const forgeries = {
    'changed content': signed.replace('pay 10', 'pay 99'),
    'a second element with the Id': signed.replace('<item', '<item Id="i1">pay 99</item><item'),
    'a signature of the same Id with references of its own': signed.replace('<a>',
      `<a>${element.replace('#i1', '#i2')}<item Id="i2">pay 99</item>`),
    'another digest': signed.replace(digestOf(signed), digestOf(forger)),
    'another method': signed.replace('rsa-sha256', 'rsa-sha512'),
    'text between empty signatures': whole.replace('</a>', `<Signature xmlns="${dsig}"/>pay 99<Signature xmlns="${dsig}"/></a>`),
    'text behind the signature': whole.replace('</Signature></a>', '</Signature>pay 99</a>'),
    'an element that is only called a signature': whole.replace('</a>', '<Signature><b>pay 99</b></Signature></a>'),
    'text in a LAU': whole.replace('pay 10', 'pay 10<LAU xmlns="urn:swift:saa:xsd:saa.2.0">pay 99</LAU>'),
    'no known digest': signed.replace('rsa-sha256', 'rsa-none'),
  };
  assert.ok(verifies(signed) && verifies(whole));
  for (const [name, xml] of Object.entries(forgeries)) assert.equal(verifies(xml), false, name);

  // What is left out of a digest, or lies around what was signed, hides nothing either.
  const evil = '<item Id="i1">pay 99</item>', chile = 'xmlns="http://www.sii.cl/SiiDte"';
  const signedAs = (start, content, end, ...how) => sign(`${start}${content}${signature(reference(...how))}${end}`).replace(/^<\?.*\n/, '');
  const item = signedAs('<a>', '<item Id="i1">pay 10</item>', '</a>', '#i1', [enveloped, exclusive]);
  const message = signedAs('<m xmlns="urn:swift:saa:xsd:saa.2.0">', '<pay>10</pay>', '</m>', '', [enveloped, exclusive]);
  const encoded = sign(signature(reference('#o1', [`${dsig}base64`]), { object: '<Object Id="o1">cGF5IDEw</Object>' }));
  const invoice = signedAs(`<DTE ${chile}>`, '<item Id="i1">pay 10</item>', '</DTE>', '#i1', [exclusive]);
  const wholeInvoice = signedAs(`<DTE ${chile}>`, 'pay 10', '</DTE>', '', [enveloped, exclusive]);
  const hidden = {
    'an Id written otherwise': [signed, '<a>', '<a><item Id="i&#49;">pay 99</item>'],
    'an Id written as only some read it': [signed, '<a>', '<a><item Id="i&#X31;">pay 99</item>'],
    'an Id in a name that some clean': [signed, '<a>', '<a><item %Id="i1">pay 99</item>'],
    'the Id once more inside the signature': [item, '</Signature>', `<Object>${evil}</Object></Signature>`],
    'a signature of another namespace behind this one': [whole, '</Signature>',
      '</Signature><Signature xmlns="urn:x"><SignedInfo>1</SignedInfo><SignatureValue>1</SignatureValue>pay 99</Signature>'],
    'elements before a LAU': [message, '<pay>', '<LAUx/><pay>99</pay><LAU/><pay>'],
    'an element in base64': [encoded, 'cGF5IDEw', 'cGF5<b>IDk5</b>IDEw'],
    'the Id once more in the envelope': [invoice, '<DTE', `<a>${evil}<DTE`, '</DTE>', '</DTE></a>'],
    'an attribute that a DTD adds': [signed, '<a>', '<!DOCTYPE a [<!ATTLIST item pay CDATA "99">]><a><DTE >www.sii.cl', '</a>', '</DTE></a>'],
    'an envelope that begins in CDATA': [signed, '<a>', '<a><DTE><![CDATA[www.sii.cl<DTE ><!-- ]]><item Id="i1">pay 99</item><![CDATA[ -->',
      '<Signature', '<!-- ]]><b/><![CDATA[-->]]><Signature', '</a>', '</DTE></a>'],
    'an envelope around a whole document': [wholeInvoice, '<DTE', '<a>pay 99<DTE', '</DTE>', '</DTE></a>'],
  };
  for (const [name, [genuine, ...changes]] of Object.entries(hidden)) {
    let forged = genuine;
    for (let i = 0; i < changes.length; i += 2) forged = forged.replace(changes[i], changes[i + 1]);
    assert.ok(verifies(genuine), name);
    assert.equal(verifies(forged), false, name);
  }

  // Whoever sets a key wants no other.
  assert.ok(verifies(forger));
  assert.equal(verifies(forger, (checked) => checked.SetPublicKey(key)), false);
  assert.equal(verifies(forger, (checked) => checked.SetPublicKey(new PublicKey())), false);  // of a file that did not load
  for (const [secret, encoding] of [['a shared secret', 'ascii'], ['!', 'base64']])
    assert.equal(verifies(forger, (checked) => checked.SetHmacKey(secret, encoding)), false);
  assert.ok(verifies(signed, (checked) => checked.SetPublicKey(key)));

  // Nor does a forger pass for somebody whose certificate he puts in.
  const pemBody = (name) => fs.readFileSync(at(`${name}.pem`), 'utf8').replace(/-----.*-----|\n/g, '');
  const x509 = (...names) => `<X509Data>${names.map((name) => `<X509Certificate>${pemBody(name)}</X509Certificate>`).join('')}</X509Data>`;
  const ownKey = sign(signature(reference('#o1', [exclusive]), { keyInfo: '<KeyValue/>', object: '<Object Id="o1">pay 99</Object>' }), 'other');
  assert.ok(verifies(ownKey));
  assert.equal(verifies(ownKey.replace('</KeyInfo>', `${x509('rsa')}</KeyInfo>`)), false);
  const both = load(ownKey.replace('</KeyInfo>', `${x509('rsa', 'other')}</KeyInfo>`)), certs = new StringArray();
  assert.ok(both.VerifySignature(true) && both.GetCerts(certs));
  assert.deepEqual([certs.Count, certs.GetString(0)], [2, pemBody('other')]);
  const withKey = load(sign(signature(reference('#o1', [exclusive]), { object: '<Object Id="o1">pay 99</Object>' }), 'other')
    .replace('<KeyInfo>', /<KeyInfo>[^]*<\/KeyValue>/.exec(sign(signature(reference('#o1', [exclusive]), { keyInfo: '<KeyValue/>', object: '<Object Id="o1"/>' })))[0]));
  assert.ok(withKey.VerifySignature(true));
  assert.equal(withKey.GetPublicKey().GetPem(), load(ownKey).GetPublicKey().GetPem());
});

test('Xml reads of a signed document what was signed', () => {
  const signed = sign(`<a x="7"><amt>100</amt>${signature(reference('', [enveloped, exclusive]))}</a>`).replace(/^<\?.*\n/, '');
  const other = "<a x='8'><amt>999</amt></a>", amount = (text) => signed.replace('100', text);
  const read = (xml) => {
    const tree = new Xml();
    tree.LoadXml(xml);
    return [load(xml).VerifySignature(true), tree.GetChildIntValue('amt'), tree.GetChildContent('amt'), tree.GetAttrValue('x')];
  };
  for (const xml of [signed, `<!DOCTYPE a SYSTEM ">${other}">${signed}`, `<!DOCTYPE a [<?p " ?>]><!-- "> > ${other} -->${signed}`,
    `<?xml version="?><!-- "?>${other} -->${signed}`,
    amount('1<!-- x -->0<!-- -->0'), amount('1&#48;&#x000000000000030;'), amount('1<![CDATA[0]]><!-- -->0')])
    assert.deepEqual(read(xml), [true, 100, '100', '7'], xml);
  const entity = (text) => `<!DOCTYPE a [<!ENTITY v "${text}">]>`;
  for (const xml of [entity('00') + amount('1&v;'), entity('7') + signed.replace('"7"', '"&v;"'),
    `<!DOCTYPE a [<!ATTLIST a x CDATA "7">]>${signed.replace(' x="7"', '')}`, `<?xml version="1.0">${other}<!-- ?>${signed}<!-- -->`,
    signed.replace('<amt>', '<amt xmlns:/x="">'), `<!-- --\0> ${other} <!-- -->${signed}`])
    assert.equal(read(xml)[0], false, xml);
  assert.ok(load(entity('x') + signed).VerifySignature(true));
});

test('external references find their data, and only there', () => {
  fs.mkdirSync(at('data'), { recursive: true });
  fs.writeFileSync(at('data/list.csv'), 'tea,2\r\n');
  fs.writeFileSync(at('secret'), 'tea,2\r\n');
  const digestOf = (data) => crypto.createHash('sha256').update(data).digest('base64'), digest = digestOf('tea,2\r\n');
  const info = `<SignedInfo xmlns="${dsig}"><CanonicalizationMethod Algorithm="${exclusive}"></CanonicalizationMethod>` +
    `<SignatureMethod Algorithm="${more}rsa-sha256"></SignatureMethod><Reference URI="URI"><DigestMethod Algorithm="${sha256}"></DigestMethod>` +
    `<DigestValue>${digest}</DigestValue></Reference></SignedInfo>`;
  const detached = (uri, method = `${more}rsa-sha256`, options = {}) => {
    const text = info.replace(digest, uri === 'empty' ? digestOf('') : digest).replace('URI="URI"', `URI="${uri}"`).replace(`${more}rsa-sha256`, method);
    const value = crypto.sign('sha256', Buffer.from(text), { key: fs.readFileSync(at('rsa.key')), ...options }).toString('base64');
    return `<Signature xmlns="${dsig}">${text}<SignatureValue>${value}</SignatureValue></Signature>`;
  };
  const key = new PublicKey();
  key.LoadPem(run('openssl', 'rsa', '-in', at('rsa.key'), '-pubout'));
  const open = (...how) => {
    const checked = load(detached(...how));
    checked.SetPublicKey(key);
    return checked;
  };
  const checked = open('list.csv');
  assert.ok(checked.IsReferenceExternal(0) && checked.ReferenceUri(0) === 'list.csv');
  assert.deepEqual([checked.VerifySignature(true), checked.RefFailReason], [false, 2]);
  checked.IgnoreExternalRefs = true;
  assert.ok(checked.VerifySignature(true));
  checked.IgnoreExternalRefs = false;
  checked.ExternalRefDirs = `${at('none')};${at('data')}`;
  assert.ok(checked.VerifySignature(true), checked.LastErrorText);
  const data = new BinData(), text = new StringBuilder();
  data.AppendString('tea,2\r\n', 'utf-8');
  text.Append('tea,3\r\n');
  assert.ok(checked.SetRefDataSb(0, text, 'utf-8') && !checked.VerifyReferenceDigest(0) && checked.RefFailReason === 1);
  assert.ok(checked.SetRefDataBd(0, data) && checked.VerifyReferenceDigest(0));
  assert.ok(checked.SetRefDataFile(0, at('data/list.csv')) && checked.VerifyReferenceDigest(0));
  assert.equal(checked.SetRefDataFile(101, at('secret')), false);
  const empty = open('empty');
  assert.ok(empty.SetRefDataBd(0, new BinData()) && empty.VerifySignature(true), empty.LastErrorText);
  const pss = open('list.csv', 'http://www.w3.org/2007/05/xmldsig-more#sha256-rsa-MGF1',
    { padding: crypto.constants.RSA_PKCS1_PSS_PADDING, saltLength: 32 });
  pss.ExternalRefDirs = at('data');
  assert.ok(pss.VerifySignature(true), pss.LastErrorText);
  for (const uri of ['../secret', at('secret')]) {
    const outside = open(uri);
    outside.ExternalRefDirs = at('data');
    assert.deepEqual([outside.VerifySignature(true), outside.RefFailReason], [false, 2], uri);
  }
  // What is given before there is a document waits for it, but not for another one.
  const early = new XmlDSig();
  assert.ok(early.SetRefDataBd(0, data) && early.SetPublicKey(key) && early.LoadSignature(detached('list.csv')) && early.VerifySignature(true));
  assert.ok(early.LoadSignature(detached('list.csv')));
  assert.deepEqual([early.VerifySignature(true), early.RefFailReason], [false, 2]);
});

test('certificates and keys come from KeyInfo, or from the store that it names', () => {
  const cert = new Cert();
  cert.LoadPem(fs.readFileSync(at('rsa.pem'), 'utf8'));
  const named = '<X509Data><X509IssuerSerial/></X509Data>';
  const withCert = load(sign(`<a>${signature(reference('', [enveloped]))}</a>`));
  const certs = new StringArray();
  assert.ok(withCert.GetCerts(certs));
  assert.equal(certs.GetString(0), cert.ExportCertDer().toString('base64'));
  assert.equal(withCert.GetPublicKey().GetPem(), (() => {
    const key = new PublicKey();
    key.LoadPem(run('openssl', 'rsa', '-in', at('rsa.key'), '-pubout'));
    return key.GetPem();
  })());
  assert.match(withCert.GetKeyInfo().GetXml(), /X509Certificate/);

  const { XmlCertVault, Pfx } = require('../..');
  const onlyNamed = load(sign(`<a>${signature(reference('', [enveloped]), { keyInfo: named })}</a>`));
  assert.equal(onlyNamed.VerifySignature(true), false);
  const pfx = new Pfx(), vault = new XmlCertVault();
  assert.ok(pfx.LoadPem(fs.readFileSync(at('rsa.pem'), 'utf8') + fs.readFileSync(at('rsa.key'), 'utf8'), ''));
  assert.ok(vault.AddPfx(pfx) && onlyNamed.UseCertVault(vault));
  assert.ok(onlyNamed.VerifySignature(true), onlyNamed.LastErrorText);
  const values = load(sign(`<a>${signature(reference('', [enveloped]), { keyInfo: '<KeyValue/>' })}</a>`));
  assert.ok(values.VerifySignature(true), values.LastErrorText);

  // In messages of web services, a token elsewhere has it. It says what it is where the reference doesn't.
  const x509 = 'http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-x509-token-profile-1.0#X509v3';
  for (const [ofReference, ofToken, valid] of [[x509, x509, true], ['', x509, true], ['', 'urn:ticket', false], ['urn:ticket', x509, false]]) {
    const type = (value) => value && ` ValueType="${value}"`;
    const message = load(sign(`<a><w:BinarySecurityToken xmlns:w="urn:w"${type(ofToken)} Id="t">${cert.ExportCertDer().toString('base64')}</w:BinarySecurityToken>` +
      signature(reference('', [enveloped]), { keyInfo: `<w:SecurityTokenReference xmlns:w="urn:w"><w:Reference URI="#t"${type(ofReference)}/></w:SecurityTokenReference>` }) + '</a>'));
    assert.equal(message.VerifySignature(true), valid, message.LastErrorText);
  }
});

// Signing

const keyOf = (name) => {
  const key = new PrivateKey();
  assert.ok(key.LoadPem(fs.readFileSync(at(`${name}.key`), 'utf8')));
  return key;
};
const signer = (settings = {}, key = 'rsa') => {
  const made = new XmlDSigGen();
  Object.assign(made, { SigLocation: 'a', ...settings });
  if (key === 'hmac') made.SetHmacKey('a shared secret', 'ascii');
  else assert.ok(made.SetPrivateKey(keyOf(key)));
  return made;
};
// Two other readers of it: one that others wrote, and XmlDSig.
const check = (xml, key = 'rsa', { judge = true, which = 1 } = {}) => {
  fs.writeFileSync(at('made.xml'), xml);
  const keys = key === 'hmac' ? ['--hmackey', at('hmac.key')] : ['--pubkey-cert-pem', at(`${key}.pem`)];
  if (judge)
    run('xmlsec1', '--verify', ...keys, '--id-attr:Id', 'item', '--id-attr:Id', `${dsig}:Object`, '--id-attr:Id', `${dsig}:KeyInfo`,
      '--node-xpath', `(//*[local-name()="Signature"])[${which}]`, at('made.xml'));
  const checked = load(xml);
  if (key === 'hmac') checked.SetHmacKey('a shared secret', 'ascii');
  checked.Selector = which - 1;
  assert.ok(checked.VerifySignature(true), checked.LastErrorText);
};
const create = (made, xml) => {
  const out = made.CreateXmlDSig(xml);
  assert.ok(out, made.LastErrorText);
  return out;
};

test('others accept what XmlDSigGen signs, with every kind of key and digest', () => {
  for (const key of ['rsa', 'ec', 'dsa', 'hmac'])
    for (const digest of ['sha1', 'sha256', 'sha512', 'ripemd160']) {
      if ((key === 'dsa' && digest === 'sha512') || (key !== 'rsa' && digest === 'ripemd160')) continue;  // the other reader does not know it
      const made = signer({ SignedInfoDigestMethod: digest }, key);
      made.AddSameDocRef('', digest, 'C14N', '', '');
      check(create(made, '<a>tea</a>'), key);
    }
  const pss = signer({ SigningAlg: 'RSASSA-PSS' });
  pss.AddSameDocRef('', 'sha256', 'EXCL_C14N', '', '');
  const signed = create(pss, '<a>tea</a>');
  assert.match(signed, /2007\/05\/xmldsig-more#sha256-rsa-MGF1/);
  check(signed, 'rsa', { judge: false });
});

test('every reference, transform and layout of XmlDSigGen holds for others', () => {
  const document = '<?xml version="1.0"?>\n<a xmlns="urn:a" xmlns:p="urn:p" p:z="1" b="2">\n<!-- c --><item Id="i1">tea &amp; <b/></item>\n<c/></a>';
  const settings = [{}, { SigNamespacePrefix: '' }, { Behaviors: 'IndentedSignature' },
    { Behaviors: 'NoXmlShorthand,Base64CrEntity' }, { SigLocation: 'a|c' }, { SigLocation: 'a|item', SigLocationMod: 1 },
    { SigLocation: 'a|item', SigLocationMod: 2 }, { Behaviors: 'CompactSignedXml,EnvelopedTransformFirst' },
    { Behaviors: 'TransformSignatureXPath' }, { SigNamespacePrefix: '', Behaviors: 'TransformSignatureXPath' },
    { Behaviors: 'TransformSubtractSignature' }, { SignedInfoCanonAlg: 'C14N' }, { SignedInfoCanonAlg: 'C14N_11' },
    { SignedInfoCanonAlg: 'EXCL_C14N_WithComments', SignedInfoPrefixList: 'p' }, { Behaviors: 'ebXmlTransform' }];
  for (const setting of settings)
    for (const canon of ['C14N', 'EXCL_C14N', 'C14N_WithComments', 'C14N_11']) {
      const made = signer(setting);
      made.AddSameDocRef('', 'sha256', canon, canon.startsWith('EXC') ? 'p' : '', '');
      made.AddSameDocRef('i1', 'sha256', canon, '', '');
      const signed = create(made, document);
      assert.doesNotThrow(() => check(signed), `${JSON.stringify(setting)} ${canon}\n${signed}`);
      check(create(made, document.replace('tea', 'a longer text')));  // the same object once more
    }

  const objects = signer({ KeyInfoId: 'k1', SigValueId: 'v1' });
  assert.ok(objects.AddObject('o1', '<x>tea</x>', 'text/xml', '') && objects.AddObject('o2', 'Z3JlZW4gdGVh', '', ''));
  objects.AddObjectRef('o1', 'sha256', 'EXCL_C14N', '', '');
  objects.AddObjectRef('o2', 'sha256', 'Base64', '', '');
  objects.AddSameDocRef('k1', 'sha256', 'EXCL_C14N', '', '');
  const enveloping = create(objects, '');
  assert.match(enveloping, /^<\?xml version="1.0" encoding="UTF-8"\?>\r\n<ds:Signature/);
  check(enveloping);

  // Older documents have the signature left out last, which others refuse.
  const last = signer({ SignedInfoId: 's1' });
  last.AddSameDocRef('', 'sha256', 'C14N', '', '');
  const older = create(last, '<a>tea</a>').replace(/(<ds:Transform [^>]*>)(<ds:Transform [^>]*>)/, '$2$1');
  const info = new XmlDSig().CanonicalizeFragment(older, 's1', 'EXCL_C14N', '', false);
  const value = crypto.sign('sha256', Buffer.from(info), fs.readFileSync(at('rsa.key'))).toString('base64');
  assert.ok(load(older.replace(/SignatureValue>[^<]*/, `SignatureValue>${value}`)).VerifySignature(true));
});

test('a second signature leaves the first one whole', () => {
  for (const behavior of ['TransformSignatureXPath', 'TransformSubtractSignature']) {
    let xml = '<a>tea</a>';
    for (const key of ['rsa', 'ec']) {
      const made = signer({ Behaviors: behavior }, key);
      made.AddSameDocRef('', 'sha256', 'EXCL_C14N', '', '');
      xml = create(made, xml);
    }
    check(xml, 'rsa', { which: 1 });
    check(xml, 'ec', { which: 2 });
  }
});

test('KeyInfo says what was asked for, and XAdES properties come up to date', () => {
  const cert = new Cert();
  cert.LoadPem(fs.readFileSync(at('rsa.pem'), 'utf8'));
  cert.SetPrivateKey(keyOf('rsa'));
  const made = signer({ KeyInfoType: 'X509Data+KeyValue', X509Type: 'CertChain,IssuerSerial,SubjectName,SKI' });
  assert.ok(made.SetX509Cert(cert, true), made.LastErrorText);
  made.AddSameDocRef('', 'sha256', 'EXCL_C14N', '', '');
  const xades = 'http://uri.etsi.org/01903/v1.3.2#';
  made.AddObject('', `<x:QualifyingProperties xmlns:x="${xades}"><x:SignedProperties Id="p1"><x:SignedSignatureProperties>` +
    `<x:SigningTime>now</x:SigningTime><x:SigningCertificate><x:Cert><x:CertDigest><ds:DigestMethod Algorithm="${sha256}"/>` +
    '<ds:DigestValue>?</ds:DigestValue></x:CertDigest><x:IssuerSerial><ds:X509IssuerName/><ds:X509SerialNumber/></x:IssuerSerial>' +
    '</x:Cert></x:SigningCertificate></x:SignedSignatureProperties></x:SignedProperties></x:QualifyingProperties>', '', '');
  made.AddObjectRef('p1', 'sha256', 'EXCL_C14N', '', 'http://uri.etsi.org/01903#SignedProperties');
  const signed = create(made, '<a>tea</a>');
  check(signed, 'rsa', { judge: false });
  fs.writeFileSync(at('xades.xml'), signed);
  run('xmlsec1', '--verify', '--pubkey-cert-pem', at('rsa.pem'), '--id-attr:Id', `${xades}:SignedProperties`, at('xades.xml'));
  for (const part of ['<ds:RSAKeyValue><ds:Modulus>', '<ds:X509Certificate>MII', '<ds:X509SubjectName>O=Tea, CN=rsa', '<ds:X509SKI>',
    `<ds:DigestValue>${crypto.createHash('sha256').update(cert.ExportCertDer()).digest('base64')}`, `SerialNumber>${cert.SerialDecimal}<`])
    assert.ok(signed.includes(part), `${part}\n${signed}`);
  assert.match(signed, new RegExp(`SigningTime>${new Date().getUTCFullYear()}-`));

  const names = signer({ KeyInfoType: 'KeyName', KeyInfoKeyName: 'Tea & "more" <1>' });
  names.AddSameDocRef('', 'sha256', 'C14N', '', '');
  const named = create(names, '<a/>'), byName = load(named), key = new PublicKey();
  assert.match(named, /<ds:KeyName>Tea &amp; &quot;more&quot; &lt;1></);
  assert.equal(byName.VerifySignature(true), false);
  assert.ok(key.LoadPem(run('openssl', 'rsa', '-in', at('rsa.key'), '-pubout')) && byName.SetPublicKey(key) && byName.VerifySignature(true));
  const other = signer();
  assert.ok(other.SetX509Cert(cert, false) && other.SetPrivateKey(keyOf('other')));
  other.AddSameDocRef('', 'sha256', 'C14N', '', '');
  assert.equal(other.CreateXmlDSig('<a/>'), null);
  assert.match(other.LastErrorText, /does not match the certificate/);
});

test('a failure says what was not found, and leaves the text alone', () => {
  const cases = [[{ SigLocation: 'b' }, '', /location of where to insert/], [{}, 'none', /Did not find same-document Reference Id/],
    [{ KeyInfoType: 'Some' }, '', /Unrecognized KeyInfoType/], [{ Behaviors: 'CompactSignedXml' }, '', /not well-formed/, '<a><b></a>']];
  for (const [settings, id, reason, xml = '<a>tea</a>'] of cases) {
    const made = signer(settings), text = new StringBuilder();
    text.Append(xml);
    made.AddSameDocRef(id, 'sha256', 'C14N', '', '');
    assert.equal(made.CreateXmlDSigSb(text), false);
    assert.match(made.LastErrorText, reason);
    assert.equal(text.GetAsString(), xml);
  }
  const none = new XmlDSigGen();
  none.KeyInfoType = '';
  none.SigLocation = 'a';
  none.AddSameDocRef('', 'sha256', 'C14N', '', '');
  assert.equal(none.CreateXmlDSig('<a/>'), null);
  assert.match(none.LastErrorText, /No signature was created/);

  // Markup that ends nothing
  for (const text of ['</a>', '<a/></a>']) {
    const checked = new XmlDSig(), made = new XmlDSigGen();
    checked.LoadSignature(text);
    assert.equal(checked.NumSignatures, 0, text);
    made.SetHmacKey('key', 'ascii');
    made.AddSameDocRef('', 'sha256', 'C14N', '', '');
    assert.equal(made.CreateXmlDSig(text), null, text);
  }
});

test('documents of some authorities are signed and checked in their ways', () => {
  const sign = (xml, settings, canon = 'C14N') => {
    const made = signer({ Behaviors: '', ...settings });
    made.AddSameDocRef('', 'sha256', canon, '', '');
    return create(made, xml);
  };
  const cases = {
    'attributes in another order': ['<a xmlns:x="http://crd.gov.pl/x" b="1" x:a="2">tea</a>', {}, /EXCL|exc-c14n/],
    Peru: ['<a xmlns="urn:sunat:names:specification:ubl:peru:1">tea</a>', {}, /CanonicalizationMethod Algorithm="http:\/\/www.w3.org\/TR\/2001/],
    Colombia: ['<a xmlns="dian:gov:co:facturaelectronica">tea</a>', { SigId: 's1' }, /<ds:Signature Id="s1" xmlns:ds/],
    'a UBL document': ['<a xmlns:sig="urn:s"><sig:UBLDocumentSignatures><sig:b/></sig:UBLDocumentSignatures>tea</a>',
      { SigLocation: 'a|sig:UBLDocumentSignatures|sig:b', Behaviors: 'UBLDocumentSignatures' }, /here\(\)/],
  };
  for (const [name, [xml, settings, shows]] of Object.entries(cases)) {
    const signed = sign(xml, settings);
    assert.match(signed, shows, name);
    const checked = load(signed);
    assert.ok(checked.VerifySignature(true), `${name}\n${checked.LastErrorText}`);
    assert.equal(load(signed.replace('tea', 'tee')).VerifySignature(true), false, name);
  }
  const outside = signer({ Behaviors: 'UBLDocumentSignatures' });
  outside.AddSameDocRef('', 'sha256', 'C14N', '', '');
  assert.equal(outside.CreateXmlDSig('<a>tea</a>'), null);  // nobody could verify it
  // EBICS signs all elements that are marked, ebXML not what is for the next receiver.
  const ebics = signer();
  ebics.AddSameDocRef('EBICS', 'sha256', 'C14N', '', '');
  const order = create(ebics, '<a><h authenticate="true">1</h><x>2</x><b authenticate="true">3</b></a>');
  assert.match(order, /<AuthSignature .*#xpointer/);
  const verifies = (xml) => load(xml).VerifySignature(true);
  assert.deepEqual([verifies(order), verifies(order.replace('>2<', '>9<')), verifies(order.replace('>3<', '>9<'))], [true, true, false]);
  const soap = 'http://schemas.xmlsoap.org/soap/envelope/';
  const message = sign(`<a xmlns:s="${soap}"><h s:actor="urn:oasis:names:tc:ebxml-msg:actor:nextMSH">1</h>tea</a>`, { Behaviors: 'ebXmlTransform' });
  check(message);
  assert.deepEqual([verifies(message.replace('>1<', '>9<')), verifies(message.replace('tea', 'tee'))], [true, false]);
  for (const actor of ['actor', 'xmlns:x="urn:x" x:actor'])
    assert.equal(verifies(message.replace('tea', `tea<pay ${actor}="http://schemas.xmlsoap.org/soap/actor/next">9</pay>`)), false, actor);
  // Chile's documents are signed by themselves, then put into an envelope with other namespaces.
  const chile = signer({ SigLocation: 'DTE' });
  chile.AddSameDocRef('F1', 'sha1', 'C14N', '', '');
  const dte = create(chile, '<DTE xmlns="http://www.sii.cl/SiiDte" version="1.0"><Documento ID="F1">tea</Documento></DTE>');
  const sent = `<EnvioDTE xmlns="http://www.sii.cl/SiiDte" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">${dte}</EnvioDTE>`;
  assert.deepEqual([verifies(dte), verifies(sent), verifies(sent.replace('tea', 'tee'))], [true, true, false]);
});

test('external references are digested in their charset, or as XML', () => {
  const made = signer({ Behaviors: '' });
  const text = new StringBuilder(), xml = new StringBuilder(), data = new BinData();
  text.Append('Grüße');
  xml.Append('<b  c="1"/>');
  data.AppendString('tea', 'utf-8');
  fs.writeFileSync(at('order.txt'), 'tea,2');
  assert.ok(made.AddExternalTextRef('text', text, 'iso-8859-1', false, 'sha256', '') && made.AddExternalBinaryRef('bytes', data, 'sha512', '') &&
    made.AddExternalFileRef('file', at('order.txt'), 'sha1', '') && made.AddExternalXmlRef('xml', xml, 'sha256', 'EXCL_C14N', ''));
  assert.ok(made.SetRefIdAttr('bytes', 'r2') && !made.SetRefIdAttr('none', 'r3'));
  const checked = load(create(made, ''));
  const given = [Buffer.from('Grüße', 'latin1'), Buffer.from('tea'), Buffer.from('tea,2'), Buffer.from('<b  c="1"/>')];
  for (const [i, bytes] of given.entries()) {
    const part = new BinData();
    part.AppendBinary(bytes);
    assert.ok(checked.SetRefDataBd(i, part));
  }
  assert.ok(checked.VerifySignature(true), checked.LastErrorText);
  const lossy = signer({});
  assert.ok(lossy.AddExternalTextRef('text', text, 'us-ascii', false, 'sha256', ''));
  assert.equal(lossy.CreateXmlDSigSb(new StringBuilder()), false);
  assert.match(lossy.LastErrorText, /charset of an external text lacks/);
});
