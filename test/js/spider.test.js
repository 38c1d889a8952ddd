'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { Spider } = require('../..');
const { serve } = require('./servers.js');

// Every site of the web, behind one proxy.
const web = (pages) => http.createServer((request, response) => {
  const page = pages[request.url];
  tell([request.url, request.headers['user-agent']]);
  if (page === undefined) return response.writeHead(404).end();
  if (page.startsWith('->')) return response.writeHead(302, { Location: page.slice(2) }).end();
  response.setHeader('Content-Type', 'text/html; charset=utf-8');
  response.setHeader('Last-Modified', 'Thu, 02 Sep 2021 11:15:00 GMT');
  if (page === 'waits') http.waiting = response;
  else if (page === 'ends that') response.end(http.waiting.end('<a href="/">home</a>') && 'done');
  else response.end(page);
});

const list = (count, get) => Array.from({ length: count }, (_, i) => get(i));
const through = (port) => Object.assign(new Spider(), { ProxyDomain: '127.0.0.1', ProxyPort: port });

test('a spider visits a site page by page', async (t) => {
  const { port, said } = await serve(t, web, {
    'http://tea.test/robots.txt': 'User-agent: *\nDisallow: /secret',
    'http://tea.test/': `<title>Grüner Tee</title><meta name="description" content="All of it"><meta name="keywords" content="tea">
      <a title="a > b"
 href=/a>a</a> <a href="/secret/b">b</a> <a href="http://milk.test/">milk</a> <a href="/gone">gone</a> <a href="/away?a+b">away</a>`,
    'http://tea.test/a': '<a href="/">back</a> <a href="http://www.tea.test/a">the same</a> <a href="http://www.tea.test/c">c</a>',
    'http://www.tea.test/c': 'c',
    'http://tea.test/away?a+b': '->http://milk.test/tea',
    'http://milk.test/tea': '<a href="http://tea.test/hidden">x</a>',
  });
  const spider = through(port);
  assert.equal(spider.CrawlNext(), false);
  assert.match(spider.LastErrorText, /No unspidered URLs remaining\./);
  spider.Initialize('http://tea.test/');
  assert.deepEqual([spider.Domain, spider.GetUnspideredUrl(0), spider.GetUnspideredUrl(1)], ['tea.test', 'http://tea.test/', null]);
  assert.ok(spider.CrawlNext(), spider.LastErrorText);
  assert.deepEqual([spider.LastHtmlTitle, spider.LastHtmlDescription, spider.LastHtmlKeywords, spider.LastModDateStr],
    ['Grüner Tee', 'All of it', 'tea', 'Thu, 02 Sep 2021 11:15:00 GMT']);
  while (spider.CrawlNext());
  assert.deepEqual(list(spider.NumSpidered, (i) => spider.GetSpideredUrl(i)),
    ['http://tea.test/', 'http://tea.test/a', 'http://tea.test/away?a+b', 'http://www.tea.test/c']);
  assert.deepEqual(list(spider.NumFailed, (i) => spider.GetFailedUrl(i)), ['http://tea.test/gone']);
  assert.deepEqual(list(spider.NumOutboundLinks, (i) => spider.GetOutboundLink(i)), ['http://milk.test/', 'http://milk.test/tea']);
  assert.equal(spider.FetchRobotsText(), 'User-agent: *\nDisallow: /secret');
  assert.equal((await said(7)).filter(([url]) => url.endsWith('robots.txt')).length, 1);
  spider.ClearFailedUrls();
  spider.AddUnspidered('http://elsewhere.test/');
  assert.match(spider.LastErrorText, /Failed\./);
  assert.deepEqual([spider.NumFailed, spider.NumUnspidered], [0, 0]);
});

test('a spider says who it is, and can be watched while it waits', async (t) => {
  const { port, told, said } = await serve(t, web, {
    'http://tea.test/robots.txt': 'User-agent: Fetchy\nDisallow: /',
    'http://tea.test/slow': 'waits',
    '/': 'ends that',
  });
  const spider = through(port);
  assert.match(spider.UserAgent, /Firefox/);
  spider.UserAgent = 'Fetchy';
  spider.Initialize('tea.test');
  spider.AddUnspidered('http://tea.test/slow');
  const task = spider.CrawlNextAsync();
  const done = new Promise((resolve) => task.Run(resolve));
  await said(2);  // the page is asked for
  spider.AddUnspidered('http://tea.test/other');
  assert.deepEqual([spider.LastUrl, spider.NumUnspidered], ['http://tea.test/slow', 1]);
  await fetch(`http://127.0.0.1:${port}/`);
  await done;
  assert.ok(task.GetResultBool(), task.ResultErrorText);
  assert.deepEqual([spider.NumSpidered, spider.GetUnspideredUrl(0), spider.NumUnspidered], [1, 'http://tea.test/other', 1]);
  assert.ok(told().every(([url, agent]) => agent === 'Fetchy' || url === '/'));
  assert.ok(spider.LastHtml.includes('home'));

  assert.deepEqual([spider.GetBaseDomain('www.shop.example.co.uk'), spider.GetUrlDomain('https://a.test:8/x')], ['example.co.uk', 'a.test']);
  assert.equal(spider.CanonicalizeUrl('http://127.0.0.1:80/index.html?a#b'), 'http://127.0.0.1/?a');
});
