'use strict';

// Signing a document and checking its signature, beside xmlsec1, and what more references cost.

const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { PrivateKey, PublicKey, XmlDSig, XmlDSigGen } = require('..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'bench-dsig-'));
const at = (name) => path.join(folder, name);
const time = (work) => {
  let best = Infinity;
  for (let round = 0; round < 3; ++round) {
    const start = process.hrtime.bigint();
    work();
    best = Math.min(best, Number(process.hrtime.bigint() - start) / 1e6);
  }
  return best;
};
const dsig = 'http://www.w3.org/2000/09/xmldsig#', exclusive = 'http://www.w3.org/2001/10/xml-exc-c14n#';
const reference = (uri) => `<Reference URI="${uri}"><Transforms>${uri ? '' : `<Transform Algorithm="${dsig}enveloped-signature"/>`}` +
  `<Transform Algorithm="${exclusive}"/></Transforms><DigestMethod Algorithm="http://www.w3.org/2001/04/xmlenc#sha256"/><DigestValue/></Reference>`;
const signature = (references) => `<Signature xmlns="${dsig}"><SignedInfo><CanonicalizationMethod Algorithm="${exclusive}"/>` +
  `<SignatureMethod Algorithm="http://www.w3.org/2001/04/xmldsig-more#rsa-sha256"/>${references}</SignedInfo><SignatureValue/></Signature>`;
const xmlsec = (...args) => execFileSync('xmlsec1', [...args, at('doc.xml')], { stdio: 'pipe' });

try {
  execFileSync('openssl', ['req', '-x509', '-nodes', '-newkey', 'rsa:2048', '-subj', '/CN=a', '-keyout', at('key'), '-out', at('cert')], { stdio: 'pipe' });
  const privateKey = new PrivateKey();
  privateKey.LoadPem(fs.readFileSync(at('key'), 'utf8'));
  const key = new PublicKey();
  key.LoadPem(execFileSync('openssl', ['rsa', '-in', at('key'), '-pubout'], { stdio: 'pipe' }).toString());
  const item = (i) => `<item Id="i${i}" price="2.50" name="tea &amp; more">All work and no play.</item>\n`;
  const sign = (items, references) => {
    fs.writeFileSync(at('doc.xml'), `<a xmlns:o="urn:o">${items.join('')}${signature(references.join(''))}</a>`);
    xmlsec('--sign', '--privkey-pem', at('key'), '--id-attr:Id', 'item', '--output', at('signed.xml'));
    fs.renameSync(at('signed.xml'), at('doc.xml'));
  };
  const ours = () => time(() => {
    const checked = new XmlDSig();
    checked.LoadSignature(fs.readFileSync(at('doc.xml'), 'utf8'));
    checked.SetPublicKey(key);
    if (!checked.VerifySignature(true)) throw new Error(checked.LastErrorText);
  });
  const signing = (xml) => time(() => {
    const made = new XmlDSigGen();
    made.SigLocation = 'a';
    made.SetPrivateKey(privateKey);
    made.AddSameDocRef('', 'sha256', 'EXCL_C14N', '', '');
    if (!made.CreateXmlDSig(xml)) throw new Error(made.LastErrorText);
  });
  const start = time(() => { sign([], [reference('')]); xmlsec('--verify', '--pubkey-cert-pem', at('cert')); }) / 2;
  for (const megabytes of [2, 20]) {
    const items = Array.from({ length: megabytes * 12500 }, (_, i) => item(i));
    const made = signing(`<a xmlns:o="urn:o">${items.join('')}</a>`);
    const theirSigning = time(() => sign(items, [reference('')])) - start;
    const size = fs.statSync(at('doc.xml')).size / 1e6;
    const theirs = time(() => xmlsec('--verify', '--pubkey-cert-pem', at('cert'))) - start;
    const check = ours();
    console.log(`${size.toFixed(1)} MB: checked in ${check.toFixed(0)} ms, ${(check / theirs).toFixed(2)} of xmlsec1's time; ` +
      `signed in ${made.toFixed(0)} ms, ${(made / theirSigning).toFixed(2)} (wanted: at most 0.5)`);
  }
  for (const count of [10, 100]) {
    const items = Array.from({ length: 2000 }, (_, i) => item(i));
    sign(items, items.slice(0, count).map((_, i) => reference(`#i${i}`)));
    console.log(`${count} references: ${ours().toFixed(1)} ms`);
  }
} finally {
  fs.rmSync(folder, { recursive: true });
}
