'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { Cache, QvDateTime, Url } = require('../..');

test('a URL shows its parts', () => {
  const url = new Url();
  assert.ok(url.ParseUrl('https://joe:s@cret@Example.com:8443/a b?c=d#e'));
  const parts = ['Login', 'Password', 'Host', 'HostType', 'Port', 'Ssl', 'Path', 'Query', 'PathWithQueryParams', 'Frag'];
  assert.deepEqual(parts.map((part) => url[part]),
    ['joe', 's@cret', 'example.com', 'dns', 8443, true, '/a%20b', 'c=d', '/a%20b?c=d', 'e']);
  assert.ok(url.ParseUrl('http://[::1]/') && url.HostType === 'ipv6' && url.Port === 80);
  assert.ok(url.ParseUrl('http://10.0.0.1') && url.HostType === 'ipv4');
  assert.equal(url.ParseUrl('http:///x'), false);
  assert.equal(url.LastMethodSuccess, false);
});

test('a cache keeps items until they expire', (t) => {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'quarvel-cache-'));
  t.after(() => fs.rmSync(root, { recursive: true }));
  const cache = new Cache();
  assert.equal(cache.SaveTextNoExpire('k', '', 'x'), false);
  assert.match(cache.LastErrorText, /No cache roots have been set\.  Need to call AddRoot/);

  cache.AddRoot(root);
  cache.AddRoot(`${root}/`);
  cache.Level = 7;
  assert.deepEqual([cache.NumRoots, cache.Level, cache.GetRoot(0), cache.GetRoot(1)], [1, 2, `${root}/`, null]);

  const future = new QvDateTime();
  future.AddDays(2);
  assert.ok(cache.SaveToCacheNoExpire('forever', '"e1"', Buffer.from([1, 0, 2])));
  assert.ok(cache.SaveTextDt('fresh', future, '"e2"', 'Grüße'));
  assert.ok(cache.SaveTextStr('old', 'Thu, 02 Sep 2021 11:15:00 GMT', '', ''));
  assert.equal(cache.SaveTextStr('bad', 'tomorrow', '', 'x'), false);
  assert.equal(cache.IsCached('bad'), false);

  assert.deepEqual(cache.FetchFromCache('forever'), Buffer.from([1, 0, 2]));
  assert.deepEqual([cache.LastKeyFetched, cache.LastEtagFetched, cache.LastHitExpired, cache.LastExpirationFetchedStr],
    ['forever', '"e1"', false, '']);
  assert.equal(cache.FetchText('fresh'), 'Grüße');
  assert.ok(!cache.LastHitExpired && cache.LastExpirationFetchedStr.length > 20);
  assert.equal(cache.FetchText('old'), '');
  assert.ok(cache.LastHitExpired);
  assert.equal(cache.FetchText('missing'), null);
  assert.deepEqual([cache.LastKeyFetched, cache.LastHitExpired], ['', false]);
  assert.equal(cache.GetEtag('fresh'), '"e2"');
  assert.equal(cache.GetExpirationDt('old').GetAsUnixTime(false), 1630581300);
  assert.equal(cache.GetExpirationDt('forever'), null);

  // The form of a file: the key's digest names it, and only its eight bytes change with the expiry.
  const file = cache.GetFilename('forever');
  assert.match(file, /\/\d+\/\d+\/[0-9A-F]{32}\.dat$/);
  const before = fs.readFileSync(file);
  assert.equal(before.toString('hex'), '190000000100' + '9afe' + '0000' + '00'.repeat(8) + '0400' + '22653122' + '00' + '010002');
  assert.ok(cache.UpdateExpirationStr('forever', 'Thu, 02 Sep 2021 11:15:00 GMT'));
  const after = fs.readFileSync(file);
  assert.ok(after.readDoubleLE(10) > 44000 && after.readDoubleLE(10) < 45000);
  after.fill(0, 10, 18);
  assert.deepEqual(after, before);
  [before[6], before[7]] = [0xFE, 0x9A];
  fs.writeFileSync(file, before);
  assert.ok(cache.FetchFromCache('forever'));
  fs.writeFileSync(file, Buffer.concat([Buffer.from([0xFF, 0xFF, 0, 0]), before]));
  assert.equal(cache.FetchFromCache('forever').length, 0);
  assert.equal(cache.LastMethodSuccess, false);

  // Others may keep their files in a root, too.
  const foreign = [path.join(path.dirname(file), 'letter.dat'), path.join(path.dirname(file), `${'A'.repeat(32)}.dat`)];
  for (const name of foreign) fs.writeFileSync(name, 'mine');
  assert.equal(cache.DeleteAllExpired(), 1);
  assert.equal(cache.DeleteOlderStr('nonsense'), -1);
  assert.equal(cache.DeleteOlderDt(future), 1);
  assert.ok(cache.SaveTextNoExpire('again', '', 'x'));
  assert.equal(cache.DeleteAll(), 1);
  assert.ok(foreign.every(fs.existsSync));
  assert.ok(cache.DeleteFromCache('again'));
});
