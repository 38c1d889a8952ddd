'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { SshKey } = require('../..');

// ssh-keygen and puttygen judge what is written, and write what is read.
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'ssh-key-'));
process.on('exit', () => fs.rmSync(folder, { recursive: true }));
const environment = { ...process.env };
delete environment.LD_PRELOAD;
const run = (program, ...args) => execFileSync(program, args, { env: environment, encoding: 'utf8', cwd: folder, stdio: 'pipe' });
const file = (name) => path.join(folder, name);
function write(name, text) {
  fs.writeFileSync(file(name), text, { mode: 0o600 });
  return file(name);
}

const password = 'Grüße';
const makers = {
  rsa: (key) => key.GenerateRsaKey(1024, 3),
  dsa: (key) => key.GenerateDsaKey(1024),
  ecdsa: (key) => key.GenerateEcdsaKey('nistp521'),
  ed25519: (key) => key.GenerateEd25519Key(),
};

function make(type) {
  const key = new SshKey();
  assert.equal(key.KeyType, 'none');
  assert.ok(makers[type](key), key.LastErrorText);
  assert.equal(key.KeyType, type);
  assert.ok(key.IsPrivateKey);
  key.Comment = `${type}@test\nssh-rsa AAAA evil`;
  key.Password = password;
  return key;
}

function load(method, text, secret = '') {
  const key = new SshKey();
  key.Password = secret;
  assert.ok(key[method](text), key.LastErrorText);
  return key;
}

// puttygen exchanges the primes of RSA keys.
const secretPart = (key) => key.IsRsaKey ? key.ToXml().match(/<D>.*/)[0]
  : key.ToPuttyPrivateKey(false).match(/Private-Lines[^]*(?=Private-MAC)/)[0];
const publicPart = (line) => line.split(' ').slice(0, 2).join(' ').trim();

for (const type of Object.keys(makers)) {
  test(`${type} keys go to OpenSSH and PuTTY, and back`, () => {
    const key = make(type);
    const line = key.ToOpenSshPublicKey();
    assert.match(line, new RegExp(`^\\S+ \\S+ ${type}@test ssh-rsa AAAA evil$`));

    for (const encrypt of [false, true]) {
      const ours = write('ours', key.ToOpenSshPrivateKey(encrypt));
      const secret = encrypt ? password : '';
      assert.equal(publicPart(run('ssh-keygen', '-y', '-P', secret, '-f', ours)), publicPart(line));
      assert.equal(load('FromOpenSshPrivateKey', fs.readFileSync(ours, 'utf8'), secret).ToOpenSshPublicKey(),
        publicPart(line) + ' ');

      const putty = write('ours.ppk', key.ToPuttyPrivateKey(encrypt));
      write('password', secret);
      assert.equal(publicPart(run('puttygen', putty, '--old-passphrase', file('password'), '-L')), publicPart(line));
      const back = load('FromXml', fs.readFileSync(putty, 'utf8'), secret);
      assert.equal(back.ToOpenSshPublicKey(), line);

      // What they write: both versions of PuTTY's files, and OpenSSH's own.
      for (const parameters of ['version=2', 'version=3,kdf=argon2id,memory=64,passes=2', 'version=3,kdf=argon2i,memory=64,passes=2',
        'version=3,kdf=argon2d,memory=64,passes=2']) {
        run('puttygen', putty, '--old-passphrase', file('password'), '--new-passphrase', file('password'), '--reencrypt',
          '--ppk-param', parameters, '-o', file('theirs.ppk'));
        const theirs = load('FromPuttyPrivateKey', fs.readFileSync(file('theirs.ppk'), 'utf8'), secret);
        assert.equal(secretPart(theirs), secretPart(key), parameters);
      }
      run('ssh-keygen', '-p', '-P', secret, '-N', secret, '-f', ours);
      assert.match(fs.readFileSync(ours, 'utf8'), /BEGIN OPENSSH PRIVATE KEY/);
      assert.equal(secretPart(load('FromOpenSshPrivateKey', ours, secret)), secretPart(key));
    }

    const rfc4716 = key.ToRfc4716PublicKey();
    assert.equal(load('FromRfc4716PublicKey', rfc4716).ToOpenSshPublicKey(), line);
    assert.equal(publicPart(run('ssh-keygen', '-i', '-f', write('rfc4716', rfc4716))), publicPart(line));
    const theirs = run('ssh-keygen', '-e', '-f', write('ours.pub', line));
    assert.equal(publicPart(load('FromRfc4716PublicKey', theirs).ToOpenSshPublicKey()), publicPart(line));
    if (type !== 'ed25519') {  // that one's digest covers the key alone
      const digest = run('ssh-keygen', '-l', '-E', 'md5', '-f', file('ours.pub')).match(/MD5:(\S+)/)[1];
      assert.ok(key.GenFingerprint().endsWith(' ' + digest));
    }
  });
}

test('failures say what they are', () => {
  const key = make('ed25519');
  const fails = (method, text, secret, expected) => {
    const other = new SshKey();
    other.Password = secret;
    assert.ok(!other[method](text));
    assert.match(other.LastErrorText, expected);
    assert.equal(other.KeyType, 'none');
  };
  const encrypted = key.ToOpenSshPrivateKey(true), putty = key.ToPuttyPrivateKey(true);
  fails('FromOpenSshPrivateKey', encrypted, '', /Did you forget to set the Password/);
  fails('FromOpenSshPrivateKey', encrypted, 'wrong', /Check the password, it may be incorrect/);
  fails('FromPuttyPrivateKey', putty, '', /Need to specify a password/);
  fails('FromPuttyPrivateKey', putty, 'wrong', /Calculated MAC does not match Private-MAC[^]*Invalid password/);
  fails('FromPuttyPrivateKey', putty.replace('Encryption: aes256-cbc', ''), password, /Expecting Encryption on 2nd line/);
  fails('FromPuttyPrivateKey', key.ToPuttyPrivateKey(false).replace('@test', '@best'), '', /file is damaged/);
  fails('FromOpenSshPrivateKey', file('missing'), '', /Did not find the word BEGIN[^]*Failed to load file\./);
  // What was copied without its first line, or lost its line ends, is still a secret.
  const bare = key.ToOpenSshPrivateKey(false).replace(/-----.*-----/g, '').trim();
  for (const text of [bare, bare.replace(/\s/g, '')]) {
    const other = new SshKey();
    assert.ok(!other.FromOpenSshPrivateKey(text));
    assert.ok(!other.LastErrorText.includes(text.slice(60, 100)), other.LastErrorText);
  }
  fails('FromOpenSshPublicKey', 'ssh-ed25519 AAAA?', '', /no public key of OpenSSH/);

  key.Password = '';
  assert.equal(key.ToOpenSshPrivateKey(true), null);
  assert.equal(key.ToPuttyPrivateKey(true), null);
  assert.match(key.LastErrorText, /A password is required for encryption/);
  assert.ok(key.FromOpenSshPublicKey(key.ToOpenSshPublicKey()));
  assert.equal(key.ToOpenSshPrivateKey(false), null);
  assert.match(key.LastErrorText, /This is a public key\. {2}A private key is required/);
  assert.equal(new SshKey().ToOpenSshPublicKey(), null);
});

test('an SSH certificate is not taken for a key', () => {
  const key = make('rsa');
  run('ssh-keygen', '-q', '-s', write('authority', key.ToOpenSshPrivateKey(false)), '-I', 'me',
    write('me.pub', key.ToOpenSshPublicKey()));
  const other = new SshKey();
  assert.ok(!other.FromOpenSshPublicKey(fs.readFileSync(file('me-cert.pub'), 'utf8')));
  assert.match(other.LastErrorText, /This is an SSH certificate, not a key\./);
});

test('curves that SSH does not know survive its files', () => {
  for (const curve of ['secp256k1', 'brainpoolP256r1', 'brainpoolP512r1', 'secp224r1', 'P-256']) {
    const key = new SshKey();
    assert.ok(key.GenerateEcdsaKey(curve));
    assert.equal(load('FromPuttyPrivateKey', key.ToPuttyPrivateKey(false)).ToXml(), key.ToXml(), curve);
    assert.equal(load('FromOpenSshPublicKey', key.ToOpenSshPublicKey()).GenFingerprint(), key.GenFingerprint());
  }
});

test('old readers get triple DES', () => {
  const key = make('rsa');
  assert.match(key.ToOpenSshPrivateKey(true), /DEK-Info: AES-128-CBC,[0-9A-F]{32}\r\n/);
  key.UncommonOptions = 'DES-EDE3-CBC';
  const text = key.ToOpenSshPrivateKey(true);
  assert.match(text, /DEK-Info: DES-EDE3-CBC,[0-9A-F]{16}\r\n/);
  assert.equal(secretPart(load('FromOpenSshPrivateKey', text, password)), secretPart(key));
});

test('key files are saved for their owner alone', () => {
  const key = make('ed25519');
  assert.ok(key.SaveText(key.ToOpenSshPrivateKey(false), file('id')));
  assert.ok(key.SaveText(key.ToOpenSshPublicKey(), file('id.pub')));
  assert.equal(fs.statSync(file('id')).mode & 0o777, 0o600);
  assert.equal(fs.statSync(file('id.pub')).mode & 0o777, 0o666 & ~process.umask());
  assert.equal(key.LoadText(file('id')), fs.readFileSync(file('id'), 'utf8'));
});
