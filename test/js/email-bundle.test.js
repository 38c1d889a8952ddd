'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { Email, EmailBundle } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'email-bundle-'));
test.after(() => fs.rmSync(folder, { recursive: true }));

const emailOf = (subject, date, from = 'me@example.org', to = 'you@example.org') => {
  const email = new Email();
  email.Subject = subject;
  email.EmailDateStr = date;
  email.From = from;
  email.AddTo('', to);
  return email;
};
const bundleOf = (...emails) => {
  const bundle = new EmailBundle();
  for (const email of emails) assert.ok(bundle.AddEmail(email));
  return bundle;
};
const subjects = (bundle) => Array.from({ length: bundle.MessageCount }, (_, i) => bundle.GetEmail(i).Subject).join(' ');

test('a bundle has mails of its own', () => {
  const email = emailOf('one', 'Thu, 02 Sep 2021 13:15:00 +0200');
  email.AddBcc('Zoë', 'zoe@example.org');
  email.SendEncrypted = true;
  const bundle = bundleOf(email);
  email.Subject = 'changed';
  const kept = bundle.GetEmail(0);
  assert.deepEqual([kept.Subject, kept.GetBcc(0), kept.SendEncrypted], ['one', 'Zoë <zoe@example.org>', true]);
  kept.Subject = 'two';
  assert.equal(bundle.GetEmail(0).Subject, 'two');
  assert.match(bundle.GetXml(), /two/);
  assert.ok(bundle.AddEmail(kept));
  assert.equal(bundle.GetEmail(2), null);
  assert.match(bundle.LastErrorText, /No email container at index\./);
  assert.equal(bundle.GetEmail(-1), null);
});

test('sorting', () => {
  const bundle = bundleOf(
    emailOf('apple', 'Thu, 02 Sep 2021 13:15:00 +0200', 'b@example.org', 'c@example.org'),
    emailOf('Zebra', 'Thu, 02 Sep 2021 13:15:00 +0000', 'c@example.org', 'a@example.org'),
    emailOf('Apple', 'Wed, 01 Sep 2021 23:00:00 +0000', 'a@example.org', 'b@example.org'));
  const cases = [['SortBySubject', 'Apple Zebra apple'], ['SortByDate', 'Apple apple Zebra'], ['SortBySender', 'Apple apple Zebra'], ['SortByRecipient', 'Zebra Apple apple']];
  for (const [member, expected] of cases) {
    bundle[member](true);
    assert.equal(subjects(bundle), expected, member);
    bundle[member](false);
    assert.equal(subjects(bundle), expected.split(' ').reverse().join(' '), member);
  }
});

test('finding and removing', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((subject) => emailOf(subject, 'Thu, 02 Sep 2021 13:15:00 +0200'));
  b.AddHeaderField('X-UIDL', '7');
  const bundle = bundleOf(a, b, c);
  assert.equal(bundle.FindByHeader('subject', 'b').Subject, 'b');
  assert.equal(bundle.FindByHeader('subject', 'B'), null);
  assert.equal(bundle.FindByHeader('X-UIDL', '').Subject, 'a');
  assert.equal(bundle.GetUidls().SaveToText().trim(), '7');

  const other = new Email();
  other.AddHeaderField('X-UIDL', '7');
  assert.ok(bundle.RemoveEmail(other));
  assert.ok(bundle.RemoveEmail(bundle.GetEmail(1)));
  assert.equal(subjects(bundle), 'a');
  other.Clear();
  other.RemoveHeaderField('Message-ID');
  assert.equal(bundle.RemoveEmail(other), false);
  assert.equal(bundle.RemoveEmailByIndex(1), false);
  assert.match(bundle.LastErrorText, /Email bundle index out of range\./);
  assert.ok(bundle.RemoveEmailByIndex(0));
  assert.equal(bundle.MessageCount, 0);
});

test('as XML, the last mail first', () => {
  const emails = ['a', 'Größe & <b>', 'c'].map((subject) => emailOf(subject, 'Thu, 02 Sep 2021 13:15:00 +0200'));
  emails[0].AddBcc('', 'secret@example.org');
  const bundle = bundleOf(...emails), file = path.join(folder, 'bundle.xml');
  assert.ok(bundle.SaveXml(file));
  const loaded = new EmailBundle();
  assert.ok(loaded.LoadXml(`file://${file}`), loaded.LastErrorText);
  assert.equal(subjects(loaded), 'c Größe & <b> a');
  assert.equal(loaded.GetEmail(2).GetBccAddr(0), 'secret@example.org');
  assert.doesNotMatch(loaded.GetEmail(2).GetMime(), /secret/);
  assert.ok(loaded.LoadXmlString(bundle.GetXml()));
  assert.equal(loaded.MessageCount, 6);
  assert.equal(loaded.LoadXml(path.join(folder, 'missing.xml')), false);
  assert.equal(loaded.SaveXml(path.join(folder, 'missing', 'bundle.xml')), false);
  assert.match(loaded.LastErrorText, /Failed to write XML file/);

  // What is cut off, and what holds no mails, adds none.
  emails[1].AddDataAttachment('a.bin', Buffer.alloc(3000));
  const one = emails[1].GetXml(), many = bundleOf(...emails).GetXml();
  const before = loaded.MessageCount, lastEnd = (xml) => xml.lastIndexOf('</');
  for (const text of [many.slice(0, many.length / 2), many.slice(0, lastEnd(many)), many.slice(0, lastEnd(many) + 8),
    one.slice(0, lastEnd(one)), 'a host', '<html></html>'])
    assert.deepEqual([loaded.LoadXmlString(text), loaded.MessageCount], [false, before], text.slice(-40));
  assert.deepEqual([loaded.LoadXmlString(one), loaded.LoadXmlString('<email_bundle/>'), loaded.MessageCount], [true, true, before + 1]);
  const email = emails[0];
  assert.deepEqual([email.SetFromXmlText(one.slice(0, lastEnd(one))), email.Subject, email.SetFromXmlText(one)], [false, 'a', true]);
});
