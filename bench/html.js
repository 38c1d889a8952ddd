'use strict';
// HtmlToXml beside parse5, and HtmlToText beside html-to-text, on a long page.
const { convert } = require('html-to-text');
const { parse } = require('parse5');
const { HtmlToText, HtmlToXml } = require('..');

const page = (count) =>
  '<!DOCTYPE html><html><head><title>Notes</title><style>p { margin: 0 }</style></head><body>' +
  Array.from({ length: count }, (_, i) =>
    `<h2 id="n${i}">Note ${i}</h2><p class="text">Some <b>text</b> of ${i} words &amp; more,<br>with <a href="/notes/${i}?a=1&amp;b=2">a link</a> ` +
    'and a sentence that is long enough to be broken into lines when it is written as text.</p>' +
    `<ul><li>one<li>two &eacute;</ul><table><tr><td>${i}</td><td>${i * 7}</td></tr></table>`).join('\n') + '</body></html>';

const ms = (work, times = 3) => {
  let best = Infinity;
  for (let i = 0; i < times; ++i) {
    const start = performance.now();
    work();
    best = Math.min(best, performance.now() - start);
  }
  return best;
};

const toXml = new HtmlToXml(), toText = new HtmlToText();
const xml = (html) => {
  toXml.Html = html;
  if (!toXml.ToXml()) throw new Error(toXml.LastErrorText);
};
const text = (html) => {
  if (!toText.ToText(html)) throw new Error(toText.LastErrorText);
};
let last = {};
for (const count of [3100, 31000]) {
  const html = page(count);
  const now = { xml: ms(() => xml(html)), text: ms(() => text(html)) };
  console.log(`${(html.length / 1e6).toFixed(1)} MB: ToXml ${(now.xml / ms(() => parse(html), 1)).toFixed(2)} times parse5 (${now.xml.toFixed(0)} ms), ` +
    `ToText ${(now.text / ms(() => convert(html, { limits: { maxInputLength: 1e9 } }), 1)).toFixed(2)} times html-to-text (${now.text.toFixed(0)} ms)`);
  if (last.xml) console.log(`ten times the page takes ${(now.xml / last.xml).toFixed(1)} and ${(now.text / last.text).toFixed(1)} times as long`);
  last = now;
}
// Pages that are all trouble, each twice as long as the one before
for (const [name, piece] of Object.entries({ comments: '<!-- ', text: 'a<b>', quotes: '<a b="', lists: '<ul><li>', signs: '<5 a="x', cells: '<td>' })) {
  const times = [5e5, 1e6].map((count) => ms(() => toText.ToText(piece.repeat(count)), 2));
  console.log(`${name}: ${times.map((each) => each.toFixed(0)).join(', ')} ms`);
}
