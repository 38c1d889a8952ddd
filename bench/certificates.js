'use strict';

// The system's root certificates, read on first use, beside the host's own reading of the same file. Each run is a
// process of its own.

const { execFileSync } = require('node:child_process');
const path = require('node:path');

if (process.argv[2]) {
  const fs = require('node:fs');
  const { X509Certificate } = require('node:crypto');
  const { Cert } = require('..');
  const cert = new Cert();
  if (!cert.LoadPem(fs.readFileSync(path.join(__dirname, '../test/data/certificates/server-ec.pem'), 'utf8'))) throw new Error(cert.LastErrorText);
  new X509Certificate(cert.ExportCertDer());  // the host sets up its own things at first

  const start = process.hrtime.bigint();
  if (process.argv[2] === 'ours') {
    if (!cert.GetCertChain()) throw new Error(cert.LastErrorText);  // looks for the issuer
  } else {
    const text = fs.readFileSync('/etc/ssl/certs/ca-certificates.crt', 'utf8');
    for (const pem of text.match(/-----BEGIN[^]+?-----END CERTIFICATE-----/g)) new X509Certificate(pem).subject;
  }
  console.log(Number(process.hrtime.bigint() - start) / 1e6);
} else {
  const best = (who) => Math.min(...Array.from({ length: 10 }, () => Number(execFileSync(process.execPath, [__filename, who]))));
  const ours = best('ours'), host = best('host');
  console.log(`system's root certificates: ${ours.toFixed(1)} ms, host ${host.toFixed(1)} ms (wanted: under 30 ms)`);
  process.exitCode = ours < 30 ? 0 : 1;
}
