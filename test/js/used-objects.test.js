'use strict';

// What an object found out, or was given for one job, does not count for the next: after any other job it does the same as
// a fresh one.

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const {
  BinData, Bounce, Cert, Csv, Email, Ftp2, HtmlToXml, Http, Imap, JavaKeyStore, JsonObject, MailMan, Mime, Pem, Pfx, PrivateKey, Rest, SshKey, Upload, XmlDSigGen,
} = require('../..');
const { certificate, freePort, serve } = require('./servers.js');

// What a request would be
const sent = (rest) => {
  const request = new BinData();
  rest.GetLastDebugRequest(request);
  const [head, ...body] = request.GetString('utf-8').replace(/boundary=\S+|--[-\w]+/g, '').split('\r\n\r\n');
  return [head.split('\r\n').sort(), body];
};
const restJobs = {
  form: (rest) => (rest.FullRequestFormUrlEncoded('POST', '/login'), sent(rest)),
  json: (rest) => (rest.FullRequestString('POST', '/items', '{}'), sent(rest)),
  query: (rest) => (rest.FullRequestNoBody('GET', '/items'), sent(rest)),
  multipart: (rest) => (rest.FullRequestMultipart('POST', '/files'), sent(rest)),
};

const classes = {
  Csv: {
    make: () => new Csv(),
    jobs: {
      named: (csv) => ((csv.Delimiter = ','), csv.LoadFromString('1,Anna\n2,Bert\n'), csv.SetColumnName(0, 'id'), csv.SetColumnName(1, 'name'), csv.SaveToString()),
      plain: (csv) => ((csv.Delimiter = ','), csv.LoadFromString('3,Cleo\n4,Dan\n'), [csv.NumRows, csv.SaveToString()]),
      pipes: (csv) => ((csv.Delimiter = '|'), csv.LoadFromString('1|"2'), csv.GetCell(0, 1)),
      commas: (csv) => ((csv.Delimiter = ','), csv.LoadFromString('1,"2,3"'), csv.GetNumCols(0)),
    },
  },
};
for (const type of ['', 'application/json'])
  classes[`Rest with the type "${type}"`] = {
    make: () => {
      const rest = Object.assign(new Rest(), { DebugMode: true });
      if (type) rest.AddHeader('Content-Type', type);
      rest.AddQueryParam('user', 'zoë');
      rest.PartSelector = '1';
      rest.SetMultipartBodyString('tea');
      rest.PartSelector = '0';
      return rest;
    },
    jobs: restJobs,
  };

for (const [name, { make, jobs }] of Object.entries(classes))
  test(`${name} does each job as if it were the first`, () => {
    for (const [last, job] of Object.entries(jobs)) {
      const expected = job(make());
      for (const [first, other] of Object.entries(jobs)) {
        const used = make();
        other(used);
        assert.deepEqual(job(used), expected, `${last} after ${first}`);
      }
    }
  });

test('Http and Upload forget what one request had', async (t) => {
  const echo = `(files) => (files ? https : http).createServer(files && { key: fs.readFileSync(files[1]), cert: fs.readFileSync(files[0]) },
    (request, response) => request.resume().on('end', () => response.end(JSON.stringify(request.headers))))`;
  const plain = await serve(t, echo), secure = await serve(t, echo, [certificate('server.pem'), certificate('server.key')]);
  const at = (login = '') => `http://${login}127.0.0.1:${plain.port}/`, http = new Http();
  Object.assign(http, { Login: 'ann', Password: 'a', BasicAuth: true, RequireSslCertVerify: false, UserAgent: 'mine' });
  const asked = (url) => JSON.parse(http.QuickGetStr(url) ?? assert.fail(http.LastErrorText));
  const user = (headers) => headers.authorization && String(Buffer.from(headers.authorization.slice(6), 'base64'));
  const before = asked(at());
  assert.deepEqual([at(), at('joe:pw@'), at()].map((url) => user(asked(url))), ['ann:a', 'joe:pw', 'ann:a']);
  for (const name of ['MimicIE', 'MimicFireFox']) {
    http[name] = true;
    assert.notEqual(asked(at())['user-agent'], 'mine');
    http[name] = false;
    assert.deepEqual(asked(at()), before);
  }
  asked(`https://127.0.0.1:${secure.port}/`);
  assert.match(http.TlsVersion, /^TLS 1/);
  http.CloseAllConnections();
  asked(at());
  assert.deepEqual([http.TlsVersion, http.TlsCipherSuite], ['', '']);
  for (let i = 0; i < 2; ++i) {  // the second time over kept connections
    asked(`https://127.0.0.1:${secure.port}/`);
    assert.match(http.TlsVersion, /^TLS 1/);
    asked(at());
    assert.equal(http.TlsVersion, '');
  }

  const upload = Object.assign(new Upload(), { Hostname: '127.0.0.1', Port: plain.port, Path: '/' });
  upload.AddParam('a', 'b');
  assert.ok(upload.BlockingUpload(), upload.LastErrorText);
  assert.equal(upload.ResponseStatus, 200);
  upload.Port = await freePort();
  assert.equal(upload.BlockingUpload(), false);
  assert.deepEqual([upload.ResponseStatus, upload.ResponseBodyStr], [0, '']);
});

test('mails and signatures keep the wish of the program, and nothing of the last document', () => {
  const key = new PrivateKey(), cert = new Cert(), mime = new Mime(), email = new Email(), signer = new XmlDSigGen();
  assert.ok(key.LoadPem(fs.readFileSync(certificate('client.key'), 'utf8')) && cert.LoadPem(fs.readFileSync(certificate('client.pem'), 'utf8')));

  Object.assign(email, { SendEncrypted: true, SendSigned: true });
  email.SetFromMimeText('From: a@x.example\r\nTo: b@x.example\r\n\r\nsecret');
  assert.deepEqual([email.SendEncrypted, email.SendSigned, new MailMan().RenderToMime(email)], [true, true, null]);

  for (const renew of [() => mime.NewMultipartMixed(), () => mime.LoadXml(new Mime().GetXml())]) {
    mime.SetBodyFromPlainText('tea');
    assert.ok(mime.ConvertToSignedPk(cert, key), mime.LastErrorText);
    assert.ok(mime.NumSignerCerts);
    renew();
    assert.deepEqual([mime.NumSignerCerts, mime.GetSignerCert(0)], [0, null]);
  }

  signer.SetPrivateKey(key);
  signer.SigLocation = 'r';
  for (const name of ['Anna 9000', 'Bert 100']) {
    signer.AddObject('o', name, '', '');
    signer.AddObjectRef('o', 'sha256', 'EXCL_C14N', '', '');
    assert.deepEqual(signer.CreateXmlDSig('<r/>').match(/(Anna|Bert) \d+/g), [name]);
  }
});

test('a program that wants TLS gets it from each server, and one that needs it for one server from that alone', async () => {
  const nowhere = { SocksVersion: 5, SocksHostname: '127.0.0.1', SocksPort: await freePort() };
  for (const [Class, connect, ways, needy, other] of [
    [MailMan, 'SmtpConnect', ['SmtpSsl', 'StartTLS'], { SmtpPort: 465 }, { SmtpPort: 25 }],
    [MailMan, 'SmtpConnect', ['StartTLS', 'SmtpSsl'], { SmtpHost: 'smtp.gmail.com', SmtpPort: 587 }, { SmtpHost: 'mail.example' }],
    [MailMan, 'Pop3Connect', ['PopSsl', 'Pop3Stls'], { MailHost: 'mail.example', MailPort: 995 }, { MailPort: 110 }],
    [Ftp2, 'ConnectOnly', ['Ssl', 'AuthTls'], { Hostname: 'ftp.example', Port: 990 }, { Port: 21 }],
  ]) for (const wish of [false, true]) {
    const client = Object.assign(new Class(), nowhere, { [ways[0]]: wish });
    const usesTls = (server) => (Object.assign(client, server)[connect](), ways.some((way) => client[way]));
    assert.deepEqual([needy, other].map(usesTls), [true, wish], JSON.stringify(other));
  }
  const imap = Object.assign(new Imap(), nowhere), connect = (host) => (imap.Connect(host), [imap.Port, imap.Ssl]);
  assert.deepEqual(['imap.gmail.com', 'mail.example'].map(connect), [[993, true], [143, false]]);
});

test('what cannot be read leaves nothing of the last content', (t) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'used-')), at = (name) => path.join(folder, name);
  t.after(() => fs.rmSync(folder, { recursive: true }));
  const pem = fs.readFileSync(certificate('root.key'), 'utf8') + fs.readFileSync(certificate('root.pem'), 'utf8'), pfx = new Pfx();
  assert.ok(pfx.LoadPem(pem, '') && pfx.ToFile('pw', at('pfx')) && pfx.ToJavaKeyStore('a', 'pw').ToFile('pw', at('jks')));
  fs.writeFileSync(at('pem'), pem);
  fs.writeFileSync(at('bounce'), 'From: Bob <bob@example.com>\r\nAuto-Submitted: auto-replied\r\n\r\nI am away.');
  fs.writeFileSync(at('html'), '<p>x');
  fs.writeFileSync(at('json'), '{"a":1}');
  for (const [Class, name, load, content] of [
    [Cert, 'pfx', (o, file) => o.LoadPfxFile(file, 'pw'), (o) => o.SubjectDN],
    [Pfx, 'pfx', (o, file) => o.LoadPfxFile(file, 'pw'), (o) => o.NumCerts + o.NumPrivateKeys],
    [Pem, 'pem', (o, file) => o.LoadPemFile(file, ''), (o) => o.NumCerts + o.NumPrivateKeys],
    [JavaKeyStore, 'jks', (o, file) => o.LoadFile('pw', file), (o) => o.NumPrivateKeys],
    [Bounce, 'bounce', (o, file) => o.ExamineEml(file), (o) => o.BounceAddress],
    [HtmlToXml, 'html', (o, file) => o.SetHtmlFromFile(file), (o) => o.Html],
    [JsonObject, 'json', (o, file) => o.LoadFile(file), (o) => o.Size]]) {
    const object = new Class();
    assert.ok(load(object, at(name)) && content(object), Class.name);
    assert.equal(load(object, at('missing')), false, Class.name);
    assert.ok(!content(object), Class.name);
  }
  const key = new SshKey();
  assert.ok(key.FromOpenSshPublicKey('ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIOMqqnkVzrm0SdG6UOoqKLsabgH5C9okWi0dh2l9GKJl stranger'), key.LastErrorText);
  key.GenerateDsaKey(1024);
  assert.equal(key.Comment, '');
  key.Comment = 'mine';
  key.GenerateEd25519Key();
  assert.equal(key.Comment, 'mine');
});
