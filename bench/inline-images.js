'use strict';
// ConvertInlineImages on ten times as many images.
const { Email } = require('..');

function milliseconds(count) {
  const images = Array.from({ length: count }, (_, i) =>
    `<p>Some text</p><img src="data:image/png;base64,${Buffer.alloc(300, `image ${i}`).toString('base64')}">`);
  const html = `<html><body>${images.join('')}</body></html>`;
  let best = Infinity;
  for (let run = 0; run < 5; ++run) {
    const email = new Email();
    email.SetHtmlBody(html);
    const start = process.hrtime.bigint();
    if (!email.ConvertInlineImages() || email.NumRelatedItems !== count) throw new Error(email.LastErrorText);
    best = Math.min(best, Number(process.hrtime.bigint() - start) / 1e6);
  }
  return best;
}

let last = milliseconds(1000);
console.log(`  1000 images: ${last.toFixed(1)} ms`);
for (const count of [10000, 100000]) {
  const time = milliseconds(count);
  console.log(`${String(count).padStart(6)} images: ${time.toFixed(1)} ms, ${(time / last).toFixed(1)} times as long (wanted: 10)`);
  last = time;
}
