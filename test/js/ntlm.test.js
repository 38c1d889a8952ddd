'use strict';
const assert = require('node:assert');
const { execFile } = require('node:child_process');
const http = require('node:http');
const test = require('node:test');
const { promisify } = require('node:util');
const { Ntlm } = require('../..');

const run = promisify(execFile);

// A web server that lets those in who know the password.
function startServer(password, log) {
  const challenges = new Map(); // by connection
  const server = http.createServer((request, response) => {
    const ntlm = new Ntlm();
    ntlm.TargetName = ntlm.NetBiosDomainName = 'HOME';
    ntlm.NetBiosComputerName = 'SERVER';
    ntlm.SetFlag('T', true); // says that the message has these names
    const [, message] = (request.headers.authorization ?? '').match(/^NTLM (.*)$/) ?? [];
    const answer = (status, challenge) => {
      response.writeHead(status, status === 401 ? { 'WWW-Authenticate': `NTLM${challenge}` } : {});
      response.end(status === 200 ? `Hello ${ntlm.UserName}` : '');
    };
    if (!message) return answer(401, '');
    const sent = challenges.get(request.socket);
    if (!sent) {
      const type2 = ntlm.GenType2(message);
      assert(type2, ntlm.LastErrorText);
      challenges.set(request.socket, type2);
      return answer(401, ` ${type2}`);
    }
    assert(ntlm.LoadType3(message), ntlm.LastErrorText);
    ntlm.Password = password;
    const expected = ntlm.GenType3(sent);
    log.push(ntlm.LastErrorText);
    return answer(ntlm.CompareType3(message, expected) ? 200 : 401, '');
  });
  return new Promise((resolve) => server.listen(0, '127.0.0.1', () => resolve(server)));
}

test('a server knows the users of curl by their passwords', async (t) => {
  const log = [];
  const server = await startServer('s3cret', log);
  t.after(() => {
    server.close();
    server.closeAllConnections();
  });
  const url = `http://127.0.0.1:${server.address().port}/`;
  const get = async (password) =>
    (await run('curl', ['-s', '-w', ' %{http_code}', '--ntlm', '-u', `HOME\\Zoe:${password}`, url], { env: { ...process.env, LD_PRELOAD: '' }, timeout: 20000 })).stdout;
  assert.strictEqual(await get('s3cret'), 'Hello Zoe 200');
  assert.strictEqual(await get('other'), ' 401');
  assert(!log.join().includes('s3cret'));
});

test('settings are kept as documented', () => {
  const ntlm = new Ntlm();
  assert.strictEqual(ntlm.Flags, 'ABCHMQ');
  ntlm.Domain = 'HOME';
  const type1 = ntlm.GenType1();
  assert.strictEqual(ntlm.Flags, 'ABCHKMQ');
  assert.match(ntlm.ParseType1(type1), /<flags>00089207<\/flags>\r\n\t<flagChars>ABCHKMQ<\/flagChars>\r\n\t<domain>HOME</);
  assert(ntlm.SetFlag('q', false) && ntlm.SetFlag('', true) && ntlm.SetFlag('A', false));
  assert.strictEqual(ntlm.Flags, 'BCHKMQ');

  ntlm.EncodingMode = 'hex';
  for (const [given, kept] of [['0102030405060708090A', '0102030405060708'], ['0102', '0102000000000000'], ['', '']]) {
    ntlm.ServerChallenge = given;
    assert.strictEqual(ntlm.ServerChallenge, kept);
  }
  ntlm.EncodingMode = 'base64';
  ntlm.DnsDomainName = 'home.example';
  assert.strictEqual(ntlm.GenType2(type1), null);
  assert.match(ntlm.LastErrorText, /Negotiate message requires that a target name be supplied/);
  ntlm.TargetName = '<&>';
  assert.strictEqual(ntlm.GenType2(type1), null);
  assert.match(ntlm.LastErrorText, /NetBiosComputerName and NetBiosDomainName must be specified/);
  ntlm.NetBiosComputerName = ntlm.NetBiosDomainName = 'HOME';
  assert.match(ntlm.ParseType2(ntlm.GenType2(type1)), /<targetName>&lt;&amp;&gt;<\/targetName>/);
});
