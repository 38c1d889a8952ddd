'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');

test('nothing is missing in the module', () => {
  // The linker leaves open what the host shall provide: a function that nobody wrote would fail at its first call.
  const code = `console.log(Object.keys(require(${JSON.stringify(require.resolve('../..'))})).join())`;
  const env = { ...process.env, LD_BIND_NOW: '1', ASAN_OPTIONS: 'detect_leaks=0' };
  assert.match(String(execFileSync(process.execPath, ['-e', code], { env })), /StringBuilder/);
});

test('every class can be imported by its name', async () => {
  const quarvel = require('../..');
  const { default: whole, ...named } = await import('../../index.js');
  assert.equal(whole, quarvel);
  for (const name of Object.keys(quarvel)) assert.equal(named[name], quarvel[name], `${name} is not in the list of index.js`);
});

test('what shows an object shows no secrets', () => {
  const { Http, MailMan, OAuth2 } = require('../..');
  const { inspect } = require('node:util');
  for (const [Class, names] of [[Http, ['Password', 'AuthToken']], [MailMan, ['SmtpPassword', 'PopPassword']], [OAuth2, ['ClientSecret', 'AccessToken']]]) {
    const object = new Class();
    for (const name of names) object[name] = 'sesame';
    assert.equal(object[names[1]], 'sesame');
    assert.doesNotMatch(inspect(object) + JSON.stringify(object), /sesame/, Class.name);
    assert.match(inspect(object), /LastMethodSuccess/);
  }
});
