'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const crypto = require('node:crypto');
const { BinData, Dkim, PrivateKey } = require('../..');

const pair = crypto.generateKeyPairSync('rsa', { modulusLength: 1024,
  publicKeyEncoding: { type: 'spki', format: 'pem' }, privateKeyEncoding: { type: 'pkcs1', format: 'pem' } });
const record = `v=DKIM1; k=rsa; p=${pair.publicKey.split('\n').slice(1, -2).join('')}`;

// Debian's Python, which has its packages.
const python = (code, input) => execFileSync('/usr/bin/python3', ['-c', `import sys, dkim\nmail = sys.stdin.buffer.read()\n` +
  `key = ${JSON.stringify(pair.privateKey)}.encode()\ndns = lambda name, timeout=5: ${JSON.stringify(record)}.encode()\n${code}`],
  { input, env: { ...process.env, LD_PRELOAD: '' }, maxBuffer: 1 << 26 });
const perl = (code, input) => execFileSync('/usr/bin/perl', ['-MMail::DKIM::Signer', '-MMail::DKIM::Verifier', '-MMail::DKIM::DkSignature',
  '-MMail::DKIM::PrivateKey', '-MMail::DKIM::PublicKey', '-e', `binmode STDIN; local $/; my $mail = <STDIN>;\n${code}`],
  { input, env: { ...process.env, LD_PRELOAD: '' } });

const bytes = (data) => {
  const out = new BinData();
  out.AppendBinary(Buffer.from(data));
  return out;
};
const newDkim = (settings) => {
  const dkim = new Dkim(), key = new PrivateKey();
  assert.ok(key.LoadPem(pair.privateKey) && dkim.SetDkimPrivateKey(key) && dkim.SetDomainKeyPrivateKey(key));
  assert.ok(dkim.LoadPublicKey('tea', 'example.com', pair.publicKey));
  return Object.assign(dkim, { DkimDomain: 'example.com', DkimSelector: 'tea', DomainKeyDomain: 'example.com', DomainKeySelector: 'tea' }, settings);
};
const header = 'Received: one\r\nReceived: two\r\nFrom: Ann <ann@example.com>\r\nTo:  Bob\t <bob@example.com> \r\nSubject: Tea\r\n  for  two\r\nDate: Thu, 02 Sep 2021 13:15:00 +0200\r\n';
const bodies = ['Hello  \t world \r\n\r\n \r\n\r\n', 'no end', '', '\r\n\r\n', ' \r\n', 'Grüße\0 hidden\r\n'];

test('other programs accept what Dkim signs, and Dkim what they sign', () => {
  for (const canon of ['relaxed', 'simple'])
    for (const alg of ['rsa-sha256', 'rsa-sha1'])
      for (const body of bodies) {
        const name = `${canon} ${alg} ${JSON.stringify(body)}`;
        const dkim = newDkim({ DkimCanon: canon, DkimAlg: alg, DkimHeaders: 'from:to:subject:received:received:received:none' });
        const mail = bytes(`${header}\r\n${body}`);
        assert.ok(dkim.DkimSign(mail), dkim.LastErrorText);
        assert.equal(python('print(dkim.verify(mail, dnsfunc=dns, minkey=512))', mail.GetBinary()).toString().trim(), 'True', name);
        assert.ok(dkim.DkimVerify(0, mail), `${name}\n${dkim.LastErrorText}`);

        // That one guards "From" against another one, and names the fields that it found.
        const theirs = python(`sys.stdout.buffer.write(dkim.sign(mail, b'tea', b'example.com', key, canonicalize=(b'${canon}', b'${canon}'), signature_algorithm=b'${alg}') + mail)`,
          `${header}\r\n${body}`);
        assert.ok(dkim.DkimVerify(0, bytes(theirs)), `${name}\n${theirs}\n${dkim.LastErrorText}`);
        assert.equal(JSON.parse(dkim.VerifyInfo).verified, 'yes');
      }
  // Servers get whole line ends.
  const lines = bytes(`${header}\r\none\ntwo\rthree`);
  assert.equal(new Dkim().DkimSign(lines), false);
  assert.match(lines.GetString('utf-8'), /one\ntwo\rthree/);
  assert.ok(newDkim().DkimSign(lines));
  assert.match(lines.GetString('utf-8'), /one\r\ntwo\r\nthree/);
  // Only a part of the body
  const partly = newDkim({ DkimBodyLengthCount: 5 }), mail = bytes(`${header}\r\nHello world\r\n`);
  assert.ok(partly.DkimSign(mail));
  const longer = bytes(Buffer.concat([mail.GetBinary(), Buffer.from('more')]));
  assert.match(mail.GetString('utf-8'), / l=5;\r\n bh=/);
  assert.equal(python('print(dkim.verify(mail, dnsfunc=dns, minkey=512))', longer.GetBinary()).toString().trim(), 'True');
  assert.ok(partly.DkimVerify(0, longer));
  partly.DkimBodyLengthCount = -1;
  assert.equal(partly.DkimSign(mail), false);
});

test('a known mail of the standard holds', () => {
  const key = 'MIGfMA0GCSqGSIb3DQEBAQUAA4GNADCBiQKBgQDwIRP/UC3SBsEmGqZ9ZJW3/DkMoGeLnQg1fWn7/zYtIxN2SnFCjxOCKG9v3b4jYfcTNh5ijSsq631uBItLa7od+v/RtdC2UzJ1lWT947qR+Rcac2gbto/NMqJ0fzfVjH4OuKhitdY9tf6mcwGjaNBcWToIMmPSPDdQPNUYckcQ2QIDAQAB';
  const mail = `DKIM-Signature: v=1; a=rsa-sha256; s=brisbane; d=example.com;
      c=simple/simple; q=dns/txt; i=joe@football.example.com;
      h=Received : From : To : Subject : Date : Message-ID;
      bh=2jUSOH9NhtVGCQWNr9BrIAPreKQjO6Sn7XIkfJVOzv8=;
      b=AuUoFEfDxTDkHlLXSZEpZj79LICEps6eda7W3deTVFOk4yAUoqOB
      4nujc7YopdG5dWLSdNg6xNAZpOPr+kHxt1IrE+NahM6L/LbvaHut
      KVdkLLkpVaVVQPzeRDI009SO2Il5Lu7rDNH6mZckBdrIx0orEtZV
      4bmp/YzhwvcubU4=;
Received: from client1.football.example.com  [192.0.2.1]
      by submitserver.example.com with SUBMISSION;
      Fri, 11 Jul 2003 21:01:54 -0700 (PDT)
From: Joe SixPack <joe@football.example.com>
To: Suzie Q <suzie@shopping.example.net>
Subject: Is dinner ready?
Date: Fri, 11 Jul 2003 21:00:37 -0700 (PDT)
Message-ID: <20030712040037.46341.5F8J@football.example.com>

Hi.

We lost the game. Are you hungry yet?

Joe.
`.replaceAll('\n', '\r\n');
  const dkim = new Dkim();
  assert.ok(dkim.LoadPublicKey('brisbane', 'example.com', key));
  assert.ok(dkim.DkimVerify(0, bytes(mail)), dkim.LastErrorText);
});

test('DomainKeys are signed and checked as others do', () => {
  for (const canon of ['nofws', 'simple']) {
    const dkim = newDkim({ DomainKeyCanon: canon, DomainKeyHeaders: 'from:to:subject:received:received' });
    for (const body of bodies.slice(0, 3)) {
      const mail = bytes(`${header}\r\n${body}`);
      assert.ok(dkim.DomainKeySign(mail), dkim.LastErrorText);
      assert.ok(dkim.DomainKeyVerify(0, mail), dkim.LastErrorText);
      assert.equal(dkim.NumDomainKeySigs(mail), 1);
      assert.match(mail.GetString('utf-8'), /h=received:received:from:to:subject;/);
      const checked = perl(`
        no warnings; *Mail::DKIM::PublicKey::fetch_async = sub { my ($class, %how) = @_; my $key = $class->parse('${record}');
          return sub { $how{Callbacks}{Success}->($key) }; };
        my $v = Mail::DKIM::Verifier->new; $v->PRINT($mail); $v->CLOSE; print $v->result_detail;`, mail.GetBinary()).toString();
      assert.match(checked, /^pass/, `${canon} ${JSON.stringify(body)}`);
    }
    const theirs = perl(`
      my $signer = Mail::DKIM::Signer->new(Key => Mail::DKIM::PrivateKey->load(Data => '${pair.privateKey.split('\n').slice(1, -2).join('')}'),
        Policy => sub { my $s = shift; $s->add_signature(Mail::DKIM::DkSignature->new(Algorithm => 'rsa-sha1', Method => '${canon}',
          Headers => $s->headers, Domain => 'example.com', Selector => 'tea')); return 0; });
      $signer->PRINT($mail); $signer->CLOSE; print join("\\r\\n", map { $_->as_string } $signer->signatures), "\\r\\n", $mail;`, `${header}\r\nHello  world\r\n`);
    assert.ok(dkim.DomainKeyVerify(0, bytes(theirs)), `${canon}\n${theirs}\n${dkim.LastErrorText}`);
    for (const place of ['DomainKey-Signature:', 'From:'])
      assert.equal(dkim.DomainKeyVerify(0, bytes(String(theirs).replace(place, `From: Eve <eve@example.com>\r\n${place}`))), false, place);
  }
});

test('changed and extended mail is refused', () => {
  const dkim = newDkim({ DkimHeaders: 'from:to:subject' }), mail = bytes(`${header}\r\nHello\r\n`);
  assert.ok(dkim.DkimSign(mail) && dkim.DkimSign(mail));
  assert.equal(dkim.NumDkimSigs(mail), 2);
  const text = mail.GetString('utf-8');
  for (const [name, forged] of Object.entries({
    'another sender': text.replace('From: Ann', 'From: Eve'),
    'a second sender above': text.replace('Received: one', 'From: Eve <eve@example.com>\r\nReceived: one'),
    'a second sender with a blank': text.replace('Received: one', 'From : Eve <eve@example.com>\r\nReceived: one'),
    'a second sender behind a lone CR': `X: a\rFrom: Eve <eve@example.com>\r\n${text}`,
    'a second sender behind a zero byte': `From \0: Eve <eve@example.com>\r\n${text}`,
    'a text in the header': text.replace('\r\n\r\n', '\r\nX: a\n\nPay Eve\r\n\r\n'),
    'another body': text.replace('Hello', 'Bye'),
    'more behind a zero byte': `${text}\0more`,
    'no sender signed': text.replaceAll('h=from:', 'h='),
    'a length that is no number': text.replaceAll(' bh=', ' l=-1; bh='),
  })) {
    assert.equal(dkim.DkimVerify(1, bytes(forged)), false, name);
    assert.notEqual(JSON.parse(dkim.VerifyInfo).verified, 'yes', name);
  }
  assert.ok(dkim.DkimVerify(0, mail) && dkim.DkimVerify(1, mail));
  assert.ok(dkim.DkimVerify(0, bytes(`From ann@example.com Thu Sep  2 13:15:00 2021\r\n${text}`)), 'from a mailbox file');
  assert.equal(dkim.DkimVerify(2, mail), false);
  assert.match(dkim.LastErrorText, /Index out of range/);
  assert.equal(dkim.DkimSign(bytes('no header end')), false);

  // What a valid signature says of itself may speak against it.
  const sign = (tags, value = 'rsa-sha256') => {
    const hash = crypto.createHash('sha256').update('Hello\r\n').digest('base64');
    const field = `DKIM-Signature: a=${value}; d=example.com; s=tea; h=from; bh=${hash}; ${tags}; b=`, from = 'From: ann@example.com\r\n';
    return bytes(`${field}${crypto.sign('sha256', Buffer.from(from + field), pair.privateKey).toString('base64')}\r\n${from}\r\nHello\r\n`);
  };
  for (const [tags, reason] of [['v=1', undefined], ['v=1; i=ann@mail.EXAMPLE.com; x=99999999999', undefined], ['v=1; i=@notexample.com', /another domain/],
    ['v=1; i=@com', /another domain/], ['v=1; t=1000000000; x=1000000001', /expired/], ['v=1; x=soon', /no sense/], ['v=2', /version/], ['v=1; q=web', /DNS/], ['q=dns/txt', /version/]]) {
    assert.equal(dkim.DkimVerify(0, sign(tags)), !reason, tags);
    assert.match(`${JSON.parse(dkim.VerifyInfo).reason}`, reason ?? /undefined/);
  }
  // Above the subject that was signed, another one can stand, which readers show.
  assert.ok(dkim.DkimVerify(1, bytes(text.replace('Received: one', 'Subject: Pay Eve\r\nReceived: one'))));
  assert.equal(JSON.parse(dkim.VerifyInfo).moreThanSigned, 'Subject');
  const careless = newDkim({ DkimHeaders: 'subject' }), signed = bytes(`${header}\r\nHello\r\n`);
  assert.ok(careless.DkimSign(signed) && careless.DkimVerify(0, signed));

  // The key of a domain says nothing for the one above it.
  const above = newDkim({ DkimDomain: 'com', DkimSelector: 'tea.example' }), other = bytes(`${header}\r\nHello\r\n`);
  assert.ok(above.DkimSign(other));
  assert.equal(above.DkimVerify(0, other), false);
});
