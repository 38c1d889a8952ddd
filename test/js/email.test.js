'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { spawnSync } = require('node:child_process');
const { BinData, Email, QvDateTime, StringBuilder } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'email-'));
test.after(() => fs.rmSync(folder, { recursive: true }));
const at = (name) => path.join(folder, name);

const emailOf = (...lines) => {
  const email = new Email();
  assert.equal(email.SetFromMimeText(lines.join('\r\n')), true);
  return email;
};
const multipart = (type, boundary, ...parts) =>
  [`Content-Type: multipart/${type}; boundary="${boundary}"`, '', ...parts.flatMap((part) => [`--${boundary}`, ...part]), `--${boundary}--`];
const part = (type, body, ...fields) => [`Content-Type: ${type}`, ...fields, '', body];
// The tree of a mail: mixed(plain, file)
const outline = (email) => {
  const run = spawnSync('python3', ['-c', `
import sys, email
def tell(part):
    name = part.get_content_subtype()
    return name + '(' + ', '.join(map(tell, part.get_payload())) + ')' if part.is_multipart() else name
print(tell(email.message_from_bytes(sys.stdin.buffer.read())))`], { input: email.GetMimeBinary(), env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(run.status, 0, String(run.stderr));
  return String(run.stdout).trim();
};

test('a letter that others read', async (t) => {
  const { simpleParser } = await import('mailparser').catch(() => ({}));
  if (!simpleParser) return t.skip('the package is not installed');
  const email = new Email();
  email.Subject = `Grüße ${'und mehr '.repeat(20)}😀`;
  email.From = 'Müller, Jörg <joerg@example.org>';
  assert.ok(email.AddTo('Zoë', ' zoe@example.org '));
  assert.ok(email.AddMultipleCC('"Doe, J." <doe@example.org>; ann@example.org'));
  assert.ok(email.AddBcc('secret', 'secret@example.org'));
  email.ReplyTo = 'answers@example.org';
  email.Body = 'Schöne Grüße\r\n.\r\nFrom me';
  assert.ok(email.AddHtmlAlternativeBody('<html><body>Schöne <b>Grüße</b></body></html>'));
  assert.ok(email.SaveEml(` ${at('letter.eml')} `), email.LastErrorText);
  assert.ok(email.SaveEml(at('letter.eml')));

  const mail = await simpleParser(fs.readFileSync(at('letter.eml')));
  assert.equal(mail.subject, email.Subject);
  assert.deepEqual(mail.from.value, [{ name: 'Müller, Jörg', address: 'joerg@example.org' }]);
  assert.deepEqual(mail.to.value, [{ name: 'Zoë', address: 'zoe@example.org' }]);
  assert.deepEqual(mail.cc.value.map((person) => person.address), ['doe@example.org', 'ann@example.org']);
  assert.equal(mail.replyTo.text, 'answers@example.org');
  assert.equal(mail.text.trim(), 'Schöne Grüße\n.\nFrom me');
  assert.match(mail.html, /Schöne <b>Grüße<\/b>/);
  assert.ok(!fs.readFileSync(at('letter.eml'), 'latin1').includes('secret'));

  const loaded = new Email();
  assert.ok(loaded.LoadEml(at('letter.eml')));
  assert.deepEqual([loaded.Subject, loaded.FromName, loaded.FromAddress, loaded.NumTo, loaded.NumCC, loaded.NumBcc],
    [email.Subject, 'Müller, Jörg', 'joerg@example.org', 1, 2, 0]);
  assert.equal(loaded.ComputeGlobalKey2('hex', false), email.ComputeGlobalKey2('hex', false));
});

test('recipients', () => {
  const email = new Email();
  assert.equal(email.AddTo('Ann', ' '), false);
  assert.match(email.LastErrorText, /No Email Address was provided/);
  assert.equal(email.AddMultipleTo('  '), false);
  assert.match(email.LastErrorText, /No email addresses\./);
  email.AddTo('ann@example.org', 'ann@example.org');
  email.AddBcc('ann@example.org', 'ann@example.org');
  email.AddTo("'Bob'", 'bob@example.org');
  email.AddCC("'Bob'", 'bob@example.org');
  assert.deepEqual([email.GetToName(0), email.GetBccName(0), email.GetToName(1), email.GetCcName(0)],
    ['', 'ann@example.org', 'Bob', "'Bob'"]);
  assert.equal(email.GetToAddr(99), '');
  assert.equal(email.LastMethodSuccess, true);
  assert.equal(email.GetTo(99), null);
  email.ClearTo();
  assert.deepEqual([email.NumTo, email.GetHeaderField('To'), email.NumCC], [0, null, 1]);

  // Bounces go to the sender, whoever that is now, or to whom the program has named.
  email.From = 'ann@example.org';
  email.From = 'Bob <bob@example.org>';
  assert.equal(email.BounceAddress, 'bob@example.org');
  const ofXml = new Email();
  assert.ok(ofXml.LoadXmlString(email.GetXml()));
  for (const stored of [emailOf(email.GetMime()), ofXml]) {
    assert.equal(stored.BounceAddress, 'bob@example.org');
    stored.FromAddress = 'carl@example.org';
    assert.equal(stored.BounceAddress, 'carl@example.org');
  }
  for (const name of ['BounceAddress', 'Sender']) {
    email[name] = email.FromAddress;
    email.From = 'dora@example.org';
    assert.equal(email.BounceAddress, 'bob@example.org', name);
    email.From = 'bob@example.org';
  }
});

test('names and subjects in any charset, of any length', () => {
  const email = new Email(), url = `http://example.org/${'x'.repeat(930)}/\u00FC.png`;
  for (const [subject, charset] of [['\u20AC 5', 'windows-1252'], ['\u00FC', 'iso-8859-1'], ['\u03A9', 'utf-8']]) {
    const received = emailOf(`Subject: =?utf-8?B?${Buffer.from(subject).toString('base64')}?=`, 'Content-Type: text/plain; charset=iso-8859-1', '', '\u00FC');
    assert.match(received.GetMime(), new RegExp(`^Subject: =\\?${charset}\\?`, 'm'));
    const page = emailOf('MIME-Version: 1.0', ...multipart('alternative', 'a', part('text/plain; charset=iso-8859-1', '\u00FC'), part('text/html; charset=utf-8', subject)));
    assert.match(page.GetMimeBinary().toString('latin1'), new RegExp(`text/html; charset=${charset}`));
  }
  const name = '=?euc-kr?B?sbPAsMbA?=', korean = emailOf(`From: ${name} <ann@example.org>`, `Subject: ${name}`, '', ''), stored = new Email();
  assert.ok(stored.LoadXmlString(korean.GetXml()));
  assert.deepEqual([stored.FromName, stored.Subject], ['\uAD50\uC721\uD300', '\uAD50\uC721\uD300']);
  const names = ['\u00E9'.repeat(165), 'Ann, "the one" '.repeat(70).trim(), '\u674E'.repeat(400)];
  names.forEach((name, i) => email.AddTo(name, `${i}@example.org`));
  email.SetHtmlBody(`<img src="${url}">`);
  email.AddRelatedData2(Buffer.from('PNG'), url);
  const mime = email.GetMimeBinary();
  assert.ok(mime.toString('latin1').includes(`Content-Location: ${url.replace('\u00FC', '%C3%BC')}\r\n`));
  const run = spawnSync('python3', ['-c', `
import sys, email, email.utils, email.header, json
mail = email.message_from_bytes(sys.stdin.buffer.read())
print(json.dumps([[str(email.header.make_header(email.header.decode_header(name))), address] for name, address in email.utils.getaddresses([mail['To']])]))`],
  { input: mime, env: { ...process.env, LD_PRELOAD: '' } });
  assert.deepEqual(JSON.parse(run.stdout), names.map((name, i) => [name, `${i}@example.org`]));
  assert.ok(Math.max(...mime.toString('latin1').split('\r\n\r\n')[0].split('\r\n').map((line) => line.length)) < 998);
  const read = new Email();
  assert.ok(read.SetFromMimeBytes(mime));
  assert.deepEqual(names.map((_, i) => read.GetToName(i)), names);
});

test('header fields', () => {
  const email = new Email();
  email.PrependHeaders = true;
  email.AddHeaderField2(' X-Tag ', 'one');
  email.AddHeaderField2('X-Tag', 'two');
  assert.deepEqual([email.GetHeaderFieldName(0), email.GetHeaderFieldValue(0), email.GetHeaderFieldValue(1)], ['X-Tag', 'two', 'one']);
  email.AddHeaderField('x-tag', 'Grüße\r\nBcc: somebody@example.org');
  assert.equal(email.Header.match(/^x-tag:/gim).length, 1);
  assert.doesNotMatch(email.Header, /^Bcc/m);
  assert.equal(email.GetHeaderField(' '), null);
  assert.match(email.LastErrorText, /Field name is missing/);
  assert.deepEqual(email.GetMbHeaderField('X-Tag', 'iso-8859-1').subarray(0, 5), Buffer.from('Grüße', 'latin1'));
  assert.ok(email.HasHeaderMatching('X-TAG', 'gr*', false));
  assert.ok(!email.HasHeaderMatching('X-TAG', 'gr*', true));

  email.AddHeaderField('Content-Transfer-Encoding', 'base64');
  email.Body = 'text';
  assert.equal(email.Header.match(/^Content-Transfer-Encoding:/gm).length, 1);

  email.ReturnReceipt = true;
  assert.equal(email.ReturnReceipt, true);
  email.AddHeaderField('Disposition-Notification-To', 'me@example.org');
  email.ReturnReceipt = false;
  assert.deepEqual([email.ReturnReceipt, email.GetHeaderField('Disposition-Notification-To')], [false, null]);

  assert.equal(email.GetImapUid(), -1);
  email.AddHeaderField('qvx-imap-uid', '77');
  email.AddHeaderField('qvx-imap-isUid', 'YES');
  assert.equal(email.GetImapUid(), 77);
  assert.equal(email.UidlEquals(email), false);
  email.AddHeaderField('X-UIDL', 'a1');
  assert.equal(email.UidlEquals(email), true);
});

test('dates', () => {
  const email = new Email();
  assert.equal(email.NumDaysOld, 0);
  email.EmailDateStr = 'Thu, 02 Sep 2021 13:15:00 +0200';
  email.EmailDateStr = 'no date at all';
  assert.equal(email.GetDt().GetAsTimestamp(false), '2021-09-02T11:15:00Z');
  const time = new QvDateTime();
  time.SetFromUnixTime(false, 1e9);
  assert.ok(email.SetDt(time));
  assert.equal(new Date(email.GetHeaderField('Date')).getTime(), 1e12);
  email.RemoveHeaderField('Date');
  assert.equal(email.NumDaysOld, -9999);
});

test('which text is the body', () => {
  const plain = part('text/plain', 'plain'), html = part('text/html', '<p>html</p>');
  const cases = [
    ['html first', multipart('alternative', 'a', plain, html), '<p>html</p>', 'plain'],
    ['a text in two pieces, and a file', multipart('mixed', 'a', plain, part('text/plain', 'more', 'Content-Disposition: inline'),
      part('text/plain', 'file', 'Content-Disposition: attachment; filename=a.txt')), 'plain\r\nmore', 'plain\r\nmore'],
    ['behind a file', multipart('mixed', 'a', part('text/plain', 'file', 'Content-Disposition: attachment; filename=a.txt'), plain), 'plain', 'plain'],
    ['a report', multipart('report', 'a', part('text/plain', 'sorry'), part('message/delivery-status', 'Status: 5.0.0')), 'sorry', 'sorry'],
    ['html alone', html, '<p>html</p>', null],
  ];
  for (const [name, mime, body, text] of cases) {
    const email = emailOf('MIME-Version: 1.0', ...mime);
    assert.deepEqual([email.Body, email.GetPlainTextBody(), email.HasPlainTextBody()], [body, text, text !== null], name);
  }
});

test('changing texts', () => {
  const email = new Email();
  email.Body = '<html><body>a</body></html>';
  assert.equal(email.HasHtmlBody(), true);
  assert.ok(email.AddPlainTextAlternativeBody('a'));
  email.SetTextBody('Grüße', 'text/plain; charset=utf-8');
  assert.equal(email.GetPlainTextBody(), 'Grüße');
  assert.ok(email.AddiCalendarAlternativeBody('BEGIN:VCALENDAR', 'REQUEST'));
  assert.deepEqual(Array.from({ length: email.NumAlternatives }, (_, i) => email.GetAlternativeContentType(i)),
    ['text/plain', 'text/html', 'text/calendar']);
  assert.equal(email.GetAlternativeBodyByContentType('text/calendar'), 'BEGIN:VCALENDAR');
  assert.match(email.GetAltHeaderField(2, 'Content-Type'), /method="?REQUEST/);
  assert.equal(email.GetAltHeaderField(9, 'Content-Type'), null);
  assert.match(email.LastErrorText, /Alternative does not exist/);
  email.RemoveHtmlAlternative();
  assert.equal(email.GetHtmlBody(), null);

  // In the charset of the caller. A page says in which one it is.
  assert.ok(email.SetMbPlainTextBody('ISO-8859-1', Buffer.from('Größe', 'latin1')));
  assert.equal(email.GetPlainTextBody(), 'Größe');
  assert.deepEqual(email.GetMbPlainTextBody('iso-8859-1'), Buffer.from('Größe', 'latin1'));
  assert.equal(email.SetMbPlainTextBody('no-such-charset', Buffer.from('Größe', 'latin1')), false);
  assert.match(email.LastErrorText, /Failed to convert to internal utf-8 representation/);
  assert.equal(email.GetPlainTextBody(), 'Größe');
  email.SetHtmlBody('<html><head><meta charset="utf-8"></head><body>Größe 😀</body></html>');
  const page = email.GetMbHtmlBody('ISO-8859-1').toString('latin1');
  assert.match(page, /charset=iso-8859-1/);
  assert.match(page, /Größe &#x1F600;/i);
  assert.doesNotMatch(page, /utf-8/);
});

// As their names say: not with the characters that Windows added to some.
test('the first text chooses a charset that all programs can read', () => {
  for (const [text, charset] of [
    ['abc', 'us-ascii'], ['Grüße', 'iso-8859-1'], ['Привет', 'iso-8859-5'], ['Ő', 'iso-8859-2'], ['中文', 'gb2312'], ['テスト', 'shift_jis'],
    ['“Grüße”', 'utf-8'], ['中文們', 'utf-8'], ['テスト①', 'utf-8'], ['Привет, José', 'utf-8'],
  ]) {
    const email = new Email();
    email.Body = text;
    assert.equal(email.Charset, charset, text);
  }
});

test('more text for the body', () => {
  const email = new Email();
  email.AddPlainTextAlternativeBody('plain');
  email.AddHtmlAlternativeBody('<p>Größe</p>');
  email.AppendToBody('<p>more</p>');
  assert.match(email.GetHtmlBody(), /Größe.*more/);
  assert.equal(email.GetPlainTextBody(), 'plain');
  email.Body = '<!DOCTYPE html><html lang="de"><body class="a">new</body></html>';
  assert.match(email.GetHtmlBody(), /new/);
  assert.equal(email.GetPlainTextBody(), 'plain');

  const file = emailOf('MIME-Version: 1.0', ...part('application/pdf', '%PDF'));
  file.Body = 'plain';
  assert.equal(file.GetPlainTextBody(), 'plain');
  const behind = emailOf('MIME-Version: 1.0', ...multipart('mixed', 'a', part('text/plain', 'file', 'Content-Disposition: inline; filename=a.txt'), part('text/html', 'old')));
  behind.SetHtmlBody('new');
  assert.doesNotMatch(behind.GetMime(), /old/);
  const table = new Email();
  table.AddStringAttachment('a.csv', '1;2');
  table.AppendToBody('See the table.');
  assert.equal(table.Body, 'See the table.');
});

test('a mail is the same in whatever order it is written', () => {
  const steps = {
    plain: (email) => email.AddPlainTextAlternativeBody('Grüße'), html: (email) => email.AddHtmlAlternativeBody('<html>Grüße</html>'),
    image: (email) => email.AddRelatedData('a.png', Buffer.from('a')), file: (email) => email.AddDataAttachment('a.html', Buffer.from('a')),
  };
  const permutations = (rest) => (rest.length ? rest.flatMap((one) => permutations(rest.filter((other) => other !== one)).map((more) => [one, ...more])) : [[]]);
  for (const order of permutations(Object.keys(steps))) {
    const email = new Email();
    for (const step of order) steps[step](email);
    assert.equal(outline(email), 'mixed(alternative(plain, related(html, png)), html)', order.join());
  }
});

test('a body that is a file', () => {
  const email = new Email();
  const bytes = Buffer.from([0, 1, 2, 255]);
  assert.ok(email.SetBinaryBody(bytes, 'application/pdf', 'attachment', 'a.pdf'));
  assert.deepEqual(email.GetNthBinaryPartOfType(0, 'application/pdf', false, false), bytes);
  assert.match(email.Header, /filename="?a\.pdf/);

  email.SetEdifactBody("UNB+UNOC:3'Ä", 'order.edi', 'order.edi', 'iso-8859-1');
  const read = emailOf(email.GetMime());
  assert.deepEqual(read.GetNthBinaryPartOfType(0, 'application/edifact', false, false), Buffer.from("UNB+UNOC:3'Ä", 'latin1'));
});

test('parts of a type', () => {
  const image = (disposition) => part('image/png', 'AAAA', 'Content-Transfer-Encoding: base64', `Content-Disposition: ${disposition}; filename=a.png`);
  const email = emailOf('MIME-Version: 1.0', ...multipart('mixed', 'a', part('text/plain', 'x'), image('attachment'), image('inline')));
  assert.deepEqual([email.GetNumPartsOfType('image/png', false, false), email.GetNumPartsOfType('image/png', true, false),
    email.GetNumPartsOfType('image/png', false, true)], [2, 1, 1]);
  assert.equal(email.GetNthTextPartOfType(0, 'text/plain', false, false), 'x');
  email.GetNthBinaryPartOfType(2, 'image/png', false, false);
  assert.equal(email.LastMethodSuccess, false);
});

test('loading', () => {
  const mime = ['MIME-Version: 1.0', 'Subject: Grüße', 'Content-Type: text/plain; charset=utf-8', '', 'Schöne Grüße'].join('\r\n');
  fs.writeFileSync(at('marked.eml'), `\uFEFF${mime}`);
  fs.writeFileSync(at('wide.eml'), Buffer.from(`\uFEFF${mime}`, 'utf16le'));
  const data = new BinData(), text = new StringBuilder();
  data.AppendString(mime, 'utf-8');
  text.Append(mime);
  const loads = [(e) => e.LoadEml(at('marked.eml')), (e) => e.LoadEml(at('wide.eml')), (e) => e.LoadEml(mime), (e) => e.SetFromMimeBd(data),
    (e) => e.SetFromMimeSb(text), (e) => e.SetFromMimeBytes(Buffer.from(mime)), (e) => e.SetFromMimeBytes2(Buffer.from(mime, 'latin1'), 'iso-8859-1')];
  for (const load of loads) {
    const email = new Email();
    assert.ok(load(email), `${load} ${email.LastErrorText}`);
    assert.deepEqual([email.Subject, email.Body], ['Grüße', 'Schöne Grüße'], String(load));
  }
  assert.equal(data.NumBytes, 0);

  const email = emailOf(mime);
  assert.equal(email.LoadEml(at('missing.eml')), false);
  assert.equal(email.LoadXmlString('<a'), false);
  assert.equal(email.Subject, 'Grüße');

  // An umlaut far down
  assert.equal(emailOf('MIME-Version: 1.0', '', `${'x'.repeat(70)}\r\n`.repeat(800), 'ü').Body.trim().at(-1), 'ü');

  const broken = Buffer.from('MIME-Version: 1.0\r\nSubject: a\0b\r\n\r\nc');
  email.UncommonOptions = 'RemoveHdrNulls';
  assert.ok(email.SetFromMimeBytes(broken));
  assert.equal(email.Subject, 'a b');
  assert.equal(broken.indexOf(0), 29);
});

test('enclosures that stand around the wrong ones change places', () => {
  const plain = part('text/plain', 'a'), html = part('text/html', '<img src="cid:1">'), file = part('application/pdf', 'a', 'Content-Disposition: attachment; filename=a.pdf');
  const image = part('image/png', 'AAAA', 'Content-ID: <1>', 'Content-Transfer-Encoding: base64');
  const cases = [
    [multipart('related', 'r', multipart('alternative', 'a', plain, html), image), 'alternative(plain, related(html, png))'],
    [multipart('mixed', 'm', multipart('related', 'r', multipart('mixed', 'n', html, file), image)), 'mixed(mixed(related(html, png), pdf))'],
    [multipart('related', 'r', multipart('mixed', 'm', multipart('alternative', 'a', plain, html), file), image), 'mixed(alternative(plain, related(html, png)), pdf)'],
  ];
  for (const [mime, expected] of cases) assert.equal(outline(emailOf('MIME-Version: 1.0', ...mime)), expected);
});

test('writing', () => {
  const email = new Email();
  email.BounceAddress = 'bounces@example.org';
  email.AddHeaderField('X-Unsent', '1');
  email.Body = 'Grüße';
  assert.match(email.GetMime(), /^QVX-Bounce-Address: bounces/m);
  assert.doesNotMatch(email.GetMimeBinary().toString(), /QVX-Bounce/);
  assert.equal(email.BounceAddress, 'bounces@example.org');
  assert.equal(email.SaveEml(' '), false);
  assert.match(email.LastErrorText, /The filename parameter is missing/);
  assert.equal(email.SaveEml(at('missing/a.eml')), false);
  assert.equal(email.GetHeaderField('X-Unsent'), '1');
  assert.ok(email.SaveEml(at('draft.eml')));
  assert.match(fs.readFileSync(at('draft.eml'), 'utf8'), /^X-Unsent: 1/m);
  assert.equal(email.GetHeaderField('X-Unsent'), null);

  email.AddBcc('Zoë', 'zoe@example.org');
  email.Subject = `A subject that takes ${'more than one line '.repeat(20)}`.trim();
  assert.ok(email.SaveXml(at('mail.xml')));
  const run = spawnSync('xmllint', ['--noout', at('mail.xml')], { env: { ...process.env, LD_PRELOAD: '' } });
  assert.equal(run.status, 0, String(run.stderr));
  for (const load of [(e) => e.LoadXml(at('mail.xml')), (e) => e.SetFromXmlText(email.GetXml())]) {
    const loaded = new Email();
    assert.ok(load(loaded), loaded.LastErrorText);
    assert.deepEqual([loaded.Subject, loaded.Body, loaded.GetBcc(0)], [email.Subject, 'Grüße', 'Zoë <zoe@example.org>']);
    assert.doesNotMatch(loaded.GetMime(), /zoe/);
  }
});

// A string holds no bytes of other charsets.
test('files within strings', () => {
  const email = new Email(), bytes = Buffer.from('Größe', 'latin1');
  email.Body = 'Größe';
  assert.ok(email.AddDataAttachment2('a.txt', bytes, 'text/plain; charset=iso-8859-1'), email.LastErrorText);
  const text = new StringBuilder();
  assert.ok(email.GetMimeSb(text));
  for (const mime of [email.GetMime(), text.GetAsString()]) {
    const read = emailOf(mime);
    assert.equal(read.Body, 'Größe');
    assert.deepEqual(read.GetAttachmentData(0), bytes);
  }
});

test('one object after another', () => {
  const email = new Email();
  email.SigningAlg = 'pss';
  email.OaepPadding = true;
  email.OaepHash = 'sha512';
  email.AddTo('', 'ann@example.org');
  email.AddBcc('', 'bob@example.org');
  email.PrependHeaders = true;
  for (const [pattern, by] of [['a', '1'], ['b', '2'], ['a', '3']]) assert.ok(email.SetReplacePattern(pattern, by));
  assert.deepEqual([email.NumReplacePatterns, email.GetReplacePattern(0), email.GetReplaceString(1), email.GetReplaceString2('a')], [2, 'b', '3', '3']);
  assert.deepEqual([email.GetReplaceString2('A'), email.GetReplacePattern(2), email.SetReplacePattern('', 'x')], [null, null, false]);

  const copy = email.Clone();
  assert.deepEqual([copy.NumTo, copy.GetBccAddr(0), copy.NumReplacePatterns, copy.PrependHeaders], [1, 'bob@example.org', 2, true]);
  assert.deepEqual([copy.SigningAlg, copy.OaepPadding, copy.OaepHash], ['RSASSA-PSS', true, 'sha512']);
  copy.Subject = 'copy';
  assert.equal(email.Subject, '');
  const id = email.GetHeaderField('Message-ID');
  email.Clear();
  assert.deepEqual([email.NumTo, email.NumReplacePatterns, email.PrependHeaders], [0, 2, true]);
  assert.notEqual(email.GetHeaderField('Message-ID'), id);
});

test('plain text may be told not to flow', (t) => {
  const email = new Email(), other = new Email();
  t.after(() => { email.UncommonOptions = ''; });
  email.UncommonOptions = 'no_format_flowed';
  assert.match(email.Header, /flowed/);
  email.UncommonOptions = 'NO_FORMAT_FLOWED';
  assert.doesNotMatch(email.Header, /flowed/);
  other.Body = 'text';
  assert.doesNotMatch(new Email().Header, /flowed/);
});

test('encoded words, links and keys', () => {
  const email = new Email();
  assert.equal(email.BEncodeString('é', 'iso-8859-1'), '=?iso-8859-1?B?6Q==?=');
  assert.equal(email.QEncodeString('abc', ''), '=?utf-8?Q?abc?=');
  assert.equal(email.BEncodeBytes(Buffer.from([0xef, 0xbb, 0xbf]), 'UTF-8'), '');

  email.SetHtmlBody('<a href="http://www.ex%61mple.org/"><!-- x -->a</a> <a href="https://b.example.com">b</a>');
  const domains = email.GetLinkedDomains();
  assert.deepEqual([domains.Count, domains.Contains('https://b.example.com')], [2, true], domains.SaveToText());
  email.UnSpamify();
  assert.match(email.GetHtmlBody(), /www\.example\.org/);

  const key = (...to) => {
    const copy = email.Clone();
    for (const address of to) copy.AddTo('', address);
    return copy.ComputeGlobalKey2('hex', true);
  };
  assert.equal(key('a@example.org', 'B@example.org'), key('b@example.org', 'A@example.org'));
  assert.notEqual(key('a@example.org'), key('b@example.org'));
  assert.match(key(), /^[0-9A-F]{16}$/);
});

test('languages', () => {
  const cases = [  // charset, subject, HTML text
    ['iso-8859-1', 'привет', '', 'latin1', null], ['windows-1254', 'a', '', 'turkish', 3], ['koi8-r', 'a', '', 'latin1', 40],
    ['koi8-r', 'a', '<p title="héééé>é">да</p>', 'russian', 7], ['utf-8', 'ляд', '', 'russian', 22], ['utf-8', 'a', '漢字 ひらがなカ', 'japanese', 33],
    ['utf-8', 'Χαίρετε ш', '', 'greek', 27], ['utf-8', 'తెలుగు', '', 'teluga', 300], ['utf-8', 'Grüße', '', 'latin1', 40],
  ];
  for (const [charset, subject, html, language, rule] of cases) {
    const email = emailOf(`Subject: ${subject}`, ...part(`text/html; charset=${charset}`, ''));
    if (html) email.SetHtmlBody(html);
    email.Charset = charset;
    assert.equal(email.Language, language, subject);
    assert.equal(email.LastErrorText.match(/returnPoint: (\d+)/)?.[1], rule === null ? undefined : String(rule), subject);
  }
});

test('answers', () => {
  const email = emailOf('MIME-Version: 1.0', 'Subject: Lunch', 'From: Ann <ann@example.org>', 'To: bob@example.org', ...multipart('mixed', 'a',
    part('text/plain', 'At one?'), part('application/pdf', 'a', 'Content-Disposition: attachment; filename=menu.pdf')));
  const before = email.GetMime(), reply = email.CreateReply(), forward = email.CreateForward();
  assert.deepEqual([reply.Subject, reply.GetToAddr(0), reply.GetNumPartsOfType('application/pdf', false, false)], ['RE: Lunch', 'ann@example.org', 0]);
  assert.deepEqual([forward.Subject, forward.NumTo, forward.GetNumPartsOfType('application/pdf', false, false)], ['FW: Lunch', 0, 1]);
  assert.match(reply.Body, /Original Message[^]*At one\?/);
  assert.equal(email.GetMime(), before);

  // A page that came as a file, and is shown behind the text, stays as it is. Without one it is the text.
  const page = part('text/html', '<p>page', 'Content-Disposition: inline; filename=a.html');
  const shown = emailOf('MIME-Version: 1.0', ...multipart('mixed', 'a', part('text/plain', 'x'), page));
  assert.equal(shown.CreateForward().GetAttachmentString(0, 'utf-8').trim(), '<p>page');
  assert.match(emailOf('MIME-Version: 1.0', ...multipart('mixed', 'a', part('application/pdf', 'x'), page)).CreateForward().Body, /Original Message/);

  // What the stranger wants of his reader, and what mail systems wrote, is not for the next one.
  const noted = emailOf('Delivered-To: bob@example.org', 'List-Unsubscribe: <https://example.org/bob>', 'Resent-To: zoe@example.org',
    ...['Disposition-Notification-To', 'Return-Receipt-To', 'Errors-To', 'Sender'].map((name) => `${name}: eve@example.org`),
    'Auto-Submitted: auto-replied', 'Precedence: bulk', 'ARC-Seal: i=1', 'Authentication-Results: x; none',
    'In-Reply-To: <1@x>', 'References: <0@x> <1@x>', 'Message-ID: <2@x>', 'Subject: s', '', 'x');
  for (const answer of [noted.CreateReply(), noted.CreateForward()])
    assert.doesNotMatch(answer.Header, /^(Delivered|List|Resent|Disposition|Return|Errors|Sender|Auto|Precedence|ARC|Authentication)/m);
  const answer = noted.CreateReply();
  assert.deepEqual(['In-Reply-To', 'References'].map((name) => answer.GetHeaderField(name)), ['<2@x>', '<0@x> <1@x> <2@x>']);
});

test('reports', () => {
  const email = new Email();
  email.Subject = 'Lunch';
  email.FileDistList = '/home/me/list.txt';
  const fields = '<a><Reporting-MTA>dns; example.org</Reporting-MTA><Final-Recipient>rfc822; ann@example.org</Final-Recipient></a>';
  const report = email.CreateDsn('Sorry, Zoë', fields, true), whole = email.CreateMdn('Read', '<a><Disposition>manual-action</Disposition></a>', false);
  assert.equal(email.CreateDsn('Sorry', 'Status: 5.0.0', true), null);
  assert.equal(outline(report), 'report(plain, delivery-status(plain), rfc822-headers)');
  assert.equal(outline(whole), 'report(plain, disposition-notification(plain), rfc822(plain))');
  const read = emailOf(report.GetMime());
  assert.ok(read.IsMultipartReport());
  assert.deepEqual([read.Body, read.GetDeliveryStatusInfo('final-recipient'), read.GetDsnFinalRecipients().GetString(0), read.NumReports],
    ['Sorry, Zoë', 'rfc822; ann@example.org', 'ann@example.org', 2]);
  assert.match(read.GetReport(1), /^Subject: Lunch$/m);
  assert.doesNotMatch(read.GetReport(1), /list\.txt/);
  assert.equal(read.GetReport(2), null);
  assert.equal(email.GetDeliveryStatusInfo('Status'), null);
  assert.match(email.LastErrorText, /No message\/delivery-status MIME part found \(1\)/);
});

test('digests', () => {
  const digest = emailOf('MIME-Version: 1.0', ...multipart('mixed', 'm', part('text/plain', 'Today:'), multipart('digest', 'd',
    part('message/rfc822', 'Subject: one\r\n\r\n1'), ['', 'Subject: two\r\n\r\n2'])));
  assert.equal(digest.NumDigests, 2);
  assert.deepEqual([digest.GetDigest(0).Subject, digest.GetDigest(1).Subject, digest.GetDigest(2)], ['one', 'two', null]);
});
