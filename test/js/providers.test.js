'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { Csp, JsonObject, KeyContainer, PrivateKey } = require('../..');

// This system has no providers of keys: the classes say so, and fail at once.

test('a provider that is not there has no algorithms', () => {
  const csp = new Csp(), name = csp.ProviderName;
  assert.deepEqual([csp.NumHashAlgorithms, csp.EncryptAlgorithm, csp.ProviderType], [0, '', 0]);
  assert.deepEqual([csp.Initialize(), csp.SetHashAlgorithm('sha1'), csp.NthKeyContainerName(0)], [false, 0, null]);
  assert.match(csp.LastErrorText, /Failed to acquire CSP/);
  csp.ProviderName = '';
  assert.equal(csp.ProviderName, name);
  csp.ProviderName = 'Mine';
  assert.equal(csp.ProviderName, 'Mine');
});

test('key containers are empty, and make names', () => {
  const keys = new KeyContainer(), json = new JsonObject();
  keys.LegacyKeySpec = 3;
  assert.deepEqual([keys.LegacyKeySpec, keys.MachineKeys], [1, false]);
  assert.ok(keys.GetStorageProviders(json));
  assert.deepEqual([json.Emit(), keys.GetKeys('any', json), keys.ExportKey('a', 'any', true, new PrivateKey())], ['{}', false, false]);
  assert.match(keys.LastErrorText, /Storage provider does not exist\./);
  assert.match(keys.GenerateUuid(), /^\{[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\}$/);
});
