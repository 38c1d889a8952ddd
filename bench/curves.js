'use strict';

// Measures what a call from JavaScript adds to a signature on P-256: it should cost at most half the engine's time.

const { execFileSync } = require('node:child_process');
const path = require('node:path');
const { Ecc, Prng } = require('..');

const ecc = new Ecc(), prng = new Prng();
const key = ecc.GenEccKey('P-256', prng);
const hash = Buffer.alloc(32, 1).toString('base64');
let best = Infinity;
for (let run = 0; run < 100; run++) {
  const start = performance.now();
  for (let i = 0; i < 50; i++) ecc.SignHashENC(hash, 'base64', key, prng);
  best = Math.min(best, (performance.now() - start) * 20);
  if (!ecc.LastMethodSuccess) throw new Error(ecc.LastErrorText);
}
const engine = Number(execFileSync(path.join(__dirname, '../build/bench-curves'), ['signing']));
console.log(`Ecc.SignHashENC ${best.toFixed(1)} us, ${(best / engine).toFixed(2)} times the engine's ${engine.toFixed(1)} us`);
