'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { Atom, QvDateTime, Rss } = require('../..');
const { serve } = require('./servers');

test('an Atom feed is built, read and changed', () => {
  const feed = new Atom();
  assert.ok(feed.NewFeed());
  assert.equal(feed.GetTopAttr('xmlns'), 'http://www.w3.org/2005/Atom');  // else readers take it for no feed
  assert.deepEqual([feed.AddElement('title', 'Tom & Ann'), feed.AddElement('title', 'again')], [0, 1]);
  assert.equal(feed.GetElement('title', 0), 'Tom & Ann');
  assert.equal(feed.GetElement('title', 2), null);

  const date = new QvDateTime();
  date.SetFromRfc822('Thu, 02 Sep 2021 13:15:00 +0200');
  assert.equal(feed.AddElementDt('updated', date), 0);
  assert.equal(feed.GetElement('updated', 0), '2021-09-02T11:15:00Z');
  assert.equal(feed.GetElementDt('updated', 0).GetAsUnixTime(false), 1630581300);
  assert.equal(feed.GetElementDateStr('title', 0), null);
  assert.ok(Math.abs(feed.GetElementDt('title', 0).GetAsUnixTime(false) - Date.now() / 1000) < 5);

  // Markup: HTML is text, XHTML and XML are elements.
  feed.AddElementHtml('summary', '<p>1 &amp; 2</p>');
  assert.equal(feed.GetElement('summary', 0), '<p>1 &amp; 2</p>');
  assert.equal(feed.AddElementXHtml('content', '<div><b>x</b></div>'), 0);
  assert.equal(feed.GetElement('content', 0), '<div><b>x</b></div>');
  assert.equal(feed.AddElementXml('content', 'no markup'), -1);
  assert.ok(feed.UpdateElement('content', 0, 'plain'));
  assert.deepEqual([feed.GetElement('content', 0), feed.GetElementAttr('content', 0, 'type')], ['plain', null]);
  assert.ok(feed.UpdateElement('rights', 0, 'mine') && !feed.UpdateElement('rights', 2, 'yours'));

  assert.ok(feed.AddPerson('author', 'Ann', '', 'ann@example.test'));
  assert.ok(feed.UpdatePerson('author', 0, 'Anna', 'http://example.test', 'anna@example.test'));
  assert.equal(feed.GetPersonInfo('author', 0, 'name'), 'Anna');
  assert.ok(feed.AddLink('self', 'http://example.test/feed', '', '') && feed.AddLink('next', '/2', 'Older', 'text/html'));
  assert.deepEqual([feed.GetLinkHref('next'), feed.GetLinkHref('prev')], ['/2', null]);

  // An entry is a part of the same document.
  assert.ok(feed.AddEntry('<entry><title>First</title></entry>') && !feed.AddEntry('nothing'));
  feed.GetEntry(0).UpdateElement('title', 0, 'Second');
  assert.equal(feed.NumEntries, 1);
  assert.match(feed.ToXmlString(), /<entry>\s*<title>Second<\/title>/);
  assert.ok(feed.DeleteElement('title', 7) && !feed.DeletePerson('author', 1) && feed.DeletePerson('author', 0));
  assert.equal(feed.HasElement('author'), false);
});

test('an RSS feed is built, read and changed', () => {
  const rss = new Rss();
  assert.ok(rss.NewRss() && rss.GetChannel(0) === null);
  const channel = rss.AddNewChannel();
  assert.ok(channel.SetString('title', 'Tom & Ann') && channel.SetInt('ttl', 60));
  assert.deepEqual([channel.GetString('title'), channel.GetInt('ttl'), channel.GetString('none')], ['Tom & Ann', 60, '']);
  const item = channel.AddNewItem();
  assert.ok(item.MSetString('category', 0, 'a') && !item.MSetString('category', 2, 'c') && item.MSetString('category', 1, 'b'));
  assert.ok(item.MSetAttr('category', 1, 'domain', 'd') && !item.SetAttr('guid', 'isPermaLink', 'false'));
  assert.deepEqual([item.GetCount('category'), item.MGetString('category', 1), item.MGetAttr('category', 1, 'domain')], [2, 'b', 'd']);
  assert.equal(item.MGetString('category', 2), null);

  assert.ok(item.SetDateStr('pubDate', 'Thu, 02 Sep 2021 13:15:00 +0200'));
  assert.equal(Date.parse(item.GetDateStr('pubDate')), 1630581300000);
  assert.equal(item.GetDateStr('none'), null);
  assert.ok(item.SetDateNow('pubDate') && Math.abs(Date.parse(item.GetDateStr('pubDate')) - Date.now()) < 5000);

  const copy = new Rss();
  assert.ok(copy.LoadRssString(rss.ToXmlString()));
  assert.deepEqual([copy.NumChannels, copy.GetChannel(0).NumItems, copy.GetChannel(0).GetItem(0).GetCount('category')], [1, 1, 2]);
  assert.ok(item.Remove('category') && item.GetCount('category') === 0);
});

test('feeds that other programs wrote are read', (t) => {
  const atom = new Atom(), rss = new Rss();
  assert.ok(atom.LoadXml(`<feed><title>Don&#8217;t &amp; do&hellip;</title><link rel="self" href="/?a=1&#038;b=2"/>
    <content type="xhtml"><div>1 &lt; 2</div></content><summary type="html"><![CDATA[<b>a</b> &amp; b]]></summary></feed>`));
  assert.deepEqual(['title', 'content', 'summary'].map((tag) => atom.GetElement(tag, 0)),
    ['Don\u2019t & do\u2026', '<div>1 &lt; 2</div>', '<b>a</b> &amp; b']);
  assert.equal(atom.GetLinkHref('self'), '/?a=1&b=2');
  assert.ok(atom.DeleteElementAttr('link', 0, 'rel') && !atom.DeleteElementAttr('link', 0, 'rel'));
  assert.equal(atom.GetLinkHref('alternate'), '/?a=1&b=2');

  const file = path.join(fs.mkdtempSync(path.join(os.tmpdir(), 'feeds-')), 'feed.xml');
  t.after(() => fs.rmSync(path.dirname(file), { recursive: true }));
  fs.writeFileSync(file, '<rss><channel><title>&#171;Tea&#187;</title><ttl of="it">5</ttl></channel></rss>');
  assert.ok(rss.LoadRssFile(file));
  assert.deepEqual([rss.GetString('channel|title'), rss.GetAttr('channel|ttl', 'of')], ['«Tea»', 'it']);
  fs.writeFileSync(file, 'no feed');
  assert.ok(!rss.LoadRssFile(file) && rss.NumChannels === 1);
});

test('feeds are downloaded', async (t) => {
  const { port } = await serve(t, () => http.createServer((request, response) => {
    if (request.url === '/latin') {
      response.setHeader('Content-Type', 'application/rss+xml');
      return response.end(Buffer.from('<?xml version="1.0" encoding="iso-8859-1"?><rss><title>Gr\xFC\xDFe</title></rss>', 'latin1'));
    }
    const pages = { '/atom': '<feed><title>Grüße</title></feed>', '/rss': '<rss><channel/></rss>', '/text': 'hello' };
    response.writeHead(pages[request.url] ? 200 : 404, { 'Content-Type': 'text/xml; charset=utf-8' });
    response.end(pages[request.url]);
  }));
  const url = `http://127.0.0.1:${port}`;
  const atom = new Atom(), rss = new Rss();
  assert.ok(atom.DownloadAtom(`${url}/atom`), atom.LastErrorText);
  assert.equal(atom.GetElement('title', 0), 'Grüße');
  assert.ok(rss.DownloadRss(`${url}/rss`) && rss.NumChannels === 1);
  for (const page of ['/text', '/none']) assert.ok(!atom.DownloadAtom(url + page) && !rss.DownloadRss(url + page), page);
  assert.equal(atom.HasElement('title'), false);
  assert.equal(rss.NumChannels, 1);

  assert.ok(rss.DownloadRss(`${url}/latin`) && rss.GetString('title') === 'Grüße');

  const task = rss.DownloadRssAsync(`${url}/rss`);
  await new Promise((done) => task.Run(done));
  assert.ok(task.TaskSuccess && task.GetResultBool());
});
