'use strict';

// pcscd with a virtual reader, "Test 00 00", for the tests of one file: see card-reader.py. The folder is for whatever they need.

const { spawn } = require('node:child_process');
const { once } = require('node:events');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');

module.exports = (atr) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'card-'));
  process.env.PCSCLITE_CSOCK_NAME = path.join(folder, 'socket');
  const reader = spawn('python3', [path.join(__dirname, 'card-reader.py'), folder, atr],
    { stdio: ['pipe', 'pipe', 'inherit'], env: { ...process.env, LD_PRELOAD: '' } });
  const ended = once(reader, 'exit');
  return {
    folder,
    // Puts the card 'in', or takes it 'out'.
    move: async (where) => {
      reader.stdin.write(`${where}\n`);
      await Promise.race([once(reader.stdout, 'data'), ended.then(() => assert.fail('The reader has ended.'))]);
    },
    end: () => (reader.stdin.end(), ended),
    remove: async () => {
      reader.stdin.end();
      await ended;
      fs.rmSync(folder, { recursive: true });
    },
  };
};
