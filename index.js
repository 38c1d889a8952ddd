'use strict';

const { existsSync } = require('node:fs');
const path = require('node:path');
const { isMainThread } = require('node:worker_threads');

const file = path.join(__dirname, process.env.QUARVEL_BUILD || 'build', 'quarvel.node');
if (!existsSync(file)) throw new Error(`${file} is not there yet: run "npm start" in ${__dirname} to build it.`);
const quarvel = load();

// The host itself would advise "npm rebuild", which does nothing here, and names no package for a library.
function load() {
  try {
    return require(file);
  } catch (error) {
    const [missing] = /lib(bz2|tommath)\.so\S*(?=: cannot open)/.exec(error.message) ?? [];
    if (missing) throw new Error(`${missing} is missing. It comes with Debian's packages: apt-get install libbz2-1.0 libtommath1`);
    const [, builtFor] = /NODE_MODULE_VERSION (\d+)/.exec(error.message) ?? [];
    if (!builtFor) throw error;
    const release = { 115: 20, 127: 22, 137: 24, 147: 26 }[builtFor] ?? 'of another version';
    throw new Error(`${file} was built for Node.js ${release}, and this is ${process.version}: run "npm run build" where the sources are.`);
  }
}

// The host runs every queued task before it lets a process go: tell them to stop.
if (isMainThread) process.on('exit', quarvel[Symbol.for('quarvel.stopTasks')]);

module.exports = quarvel;

// Never runs. Node.js reads the names that "import { Http } from 'quarvel'" may ask for from here.
0 && (module.exports = {
  Asn, Atom, AuthAws, AuthAzureAD, AuthAzureSAS, AuthAzureStorage, AuthGoogle, AuthUtil, BinData, Bounce, Bz2, Cache,
  Cert, CertChain, CertStore, Charset, Compression, CreateCS, Csp, Csr, Csv, Dh, DirTree, Dkim, Dsa, DtObj, Ecc,
  EdDSA, Email, EmailBundle, FileAccess, Ftp2, Global, Gzip, Hashtable, HtmlToText, HtmlToXml, Http, HttpRequest,
  HttpResponse, Imap, JavaKeyStore, JsonArray, JsonObject, Jwe, Jws, Jwt, KeyContainer, Log, MailMan, Mailboxes,
  MessageSet, Mht, Mime, Ntlm, OAuth1, OAuth2, Pdf, Pem, Pfx, Pkcs11, PrivateKey, Prng, PublicKey, QvDateTime, Rest,
  Rsa, Rss, SCard, SFtp, SFtpDir, SFtpFile, ScMinidriver, Scp, SecureString, ServerSentEvent, Socket, Spider, Ssh,
  SshKey, SshTunnel, Stream, StringArray, StringBuilder, StringTable, Tar, Task, TaskChain, TrustedRoots,
  UnixCompress, Upload, Url, Vedor2, WebSocket, Xml, XmlCertVault, XmlDSig, XmlDSigGen, Xmp, Zip, ZipCrc, ZipEntry,
});
