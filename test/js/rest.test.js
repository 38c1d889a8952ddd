'use strict';
const assert = require('node:assert');
const { test } = require('node:test');
const { Rest } = require('../..');
const { serve } = require('./servers');

const ok = (rest, result) => (assert.ok(result, rest.LastErrorText), result);

// Answers with what it was asked.
const startEcho = (t) => serve(t, () => http.createServer((request, response) => {
  const body = [];
  request.on('data', (piece) => body.push(piece));
  request.on('end', () => response.end(JSON.stringify(
    { verb: request.method, url: request.url, fields: request.rawHeaders, body: Buffer.concat(body).toString() })));
}));
const connected = (port, autoReconnect = true) => {
  const rest = new Rest();
  ok(rest, rest.Connect('127.0.0.1', port, false, autoReconnect));
  return rest;
};

test('talks to a service over one connection', async (t) => {
  const { port } = await startEcho(t);
  const rest = connected(port);
  rest.AddHeader('X-Key', 'a');
  rest.AddQueryParam('q', 'tea & milk');
  const ask = (...args) => {
    const [method, ...rest2] = args;
    return JSON.parse(ok(rest, rest[method](...rest2)));
  };
  assert.deepStrictEqual(ask('FullRequestNoBody', 'get', '/items'), {
    verb: 'GET', url: '/items?q=tea%20%26%20milk', fields: ['Host', `127.0.0.1:${port}`, 'X-Key', 'a'], body: '' });
  assert.strictEqual(ask('FullRequestString', 'PUT', '/items', 'Grüße').body, 'Grüße');
  assert.strictEqual(ask('FullRequestFormUrlEncoded', 'POST', '/items').body, 'q=tea+%26+milk');
  assert.strictEqual(rest.ResponseStatusCode, 200);
  assert.strictEqual(rest.ResponseStatusText, 'OK');
});
