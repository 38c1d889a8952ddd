'use strict';
// Files and short texts through the class Vedor2, beside the host's own ciphers.
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { execFileSync } = require('node:child_process');
const { pipeline } = require('node:stream/promises');
const { Vedor2 } = require('..');

const key = crypto.randomBytes(32), iv = crypto.randomBytes(12);
const ratio = (ours, host) => `(ratio ${(ours / host).toFixed(2)})`;

const ofTexts = () => {
  const text = 'x'.repeat(32), rounds = 100_000, cbcIv = key.subarray(0, 16);
  const vedor = Object.assign(new Vedor2(), { SecretKey: key, IV: cbcIv });
  const host = () => {
    const cipher = crypto.createCipheriv('aes-256-cbc', key, cbcIv);
    return cipher.update(text, 'utf8', 'base64') + cipher.final('base64');
  };
  const microseconds = (work) => {
    let best = Infinity;
    for (let run = 0; run < 7; ++run) {
      const start = performance.now();
      for (let i = 0; i < rounds; ++i) work();
      best = Math.min(best, (performance.now() - start) * 1000 / rounds);
    }
    return best;
  };
  if (vedor.EncryptStringENC(text) !== host()) throw new Error(`The texts differ. ${vedor.LastErrorText}`);
  const ours = microseconds(() => vedor.EncryptStringENC(text)), theirs = microseconds(host);
  console.log(`EncryptStringENC, 32 bytes: ${ours.toFixed(2)} µs, host ${theirs.toFixed(2)} µs ${ratio(ours, theirs)}`);
};

const ofFiles = async () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'bench-encryption-'));
  const from = path.join(folder, 'from'), to = path.join(folder, 'to');
  const seconds = async (work) => {
    let best = Infinity;
    for (let i = 0; i < 3; ++i) {
      fs.rmSync(to, { force: true });
      const start = performance.now();
      await work();
      best = Math.min(best, (performance.now() - start) / 1000);
    }
    return best;
  };
  try {
    for (const megabytes of [10, Number(process.argv[2] ?? 1000)]) {
      execFileSync('dd', ['if=/dev/urandom', `of=${from}`, 'bs=1M', `count=${megabytes}`, 'status=none']);
      const vedor = Object.assign(new Vedor2(), { SecretKey: key, IV: iv, CipherMode: 'gcm' });
      vedor.SetEncodedIV(iv.toString('hex'), 'hex');
      const before = process.resourceUsage().maxRSS;
      const ours = await seconds(() => { if (!vedor.QvEncryptFile(from, to)) throw new Error(vedor.LastErrorText); });
      const memory = (process.resourceUsage().maxRSS - before) / 1024;
      const host = await seconds(() => pipeline(fs.createReadStream(from), crypto.createCipheriv('aes-256-gcm', key, iv), fs.createWriteStream(to)));
      console.log(`${megabytes} MB, AES-256-GCM: ${ours.toFixed(2)} s and ${memory.toFixed(0)} MB of memory, host ${host.toFixed(2)} s ${ratio(ours, host)}`);
    }
  } finally {
    fs.rmSync(folder, { recursive: true });
  }
};

ofTexts();
ofFiles();
