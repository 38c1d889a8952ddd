'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { Atom, QvDateTime, Rss } = require('../..');
const { serve } = require('./servers');

test('an Atom feed is built, read and changed', () => {
  const feed = new Atom();
  assert.ok(feed.NewFeed());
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

test('feeds are downloaded', async (t) => {
  const { port } = await serve(t, () => http.createServer((request, response) => {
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

  const task = rss.DownloadRssAsync(`${url}/rss`);
  await new Promise((done) => task.Run(done));
  assert.ok(task.TaskSuccess && task.GetResultBool());
});
