'use strict';

// Signing a PDF document of 100 MB, for the first time and again, beside copying its file and hashing it.

const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { createHash, randomBytes } = require('node:crypto');
const { Cert, JsonObject, Pdf, PrivateKey } = require('..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'bench-pdf-'));
process.on('exit', () => fs.rmSync(folder, { recursive: true }));
const file = (name) => path.join(folder, name);

const parts = [];
let size = 0, xref = '0000000000 65535 f \n', count = 1;
const add = (part) => (parts.push(part), (size += part.length));
const object = (...body) => {
  xref += `${String(size).padStart(10, '0')} 00000 n \n`;
  for (const part of [`${count++} 0 obj\n`, ...body, '\nendobj\n']) add(Buffer.from(part));
};
add(Buffer.from('%PDF-1.6\n'));
object('<</Type/Catalog/Pages 2 0 R>>');
object('<</Type/Pages/Count 1/Kids[3 0 R]>>');
object('<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]>>');
while (size < 100 << 20) object('<</Length 100000>>stream\n', randomBytes(100000), '\nendstream');
const start = size;
add(Buffer.from(`xref\n0 ${count}\n${xref}trailer\n<</Size ${count}/Root 1 0 R>>\nstartxref\n${start}\n%%EOF\n`));
fs.writeFileSync(file('first.pdf'), Buffer.concat(parts));
parts.length = 0;

const certificate = (Class, name) => {
  const made = new Class();
  made.LoadPem(fs.readFileSync(path.join(__dirname, '../test/data/certificates', name), 'utf8'));
  return made;
};
const best = (work) => {
  let shortest = Infinity;
  for (let i = 0; i < 7; i++) {
    const start = performance.now();
    work();
    shortest = Math.min(shortest, performance.now() - start);
  }
  return shortest;
};

for (const [from, to] of [['first.pdf', 'second.pdf'], ['second.pdf', 'third.pdf']]) {
  const copying = best(() => {
    const bytes = fs.readFileSync(file(from));
    fs.writeFileSync(file('copy.pdf'), bytes);
    createHash('sha256').update(bytes).digest();
  });
  const signing = best(() => {
    const pdf = new Pdf();
    if (!pdf.LoadFile(file(from)) || !pdf.SetSigningCert2(certificate(Cert, 'client.pem'), certificate(PrivateKey, 'client.key')) ||
        !pdf.SignPdf(new JsonObject(), file(to))) throw new Error(pdf.LastErrorText);
  });
  console.log(`signing ${from}: ${signing.toFixed(0)} ms, ${(signing / copying).toFixed(2)} times copying and hashing`);
}
