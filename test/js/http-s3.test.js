'use strict';

// s3rver is the service. It judges signatures wrongly, so those are compared with botocore's in SignaturesTest.cpp.

const { test } = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { createHash, createHmac } = require('node:crypto');
const { BinData, Http, QvDateTime, StringArray } = require('../..');
const { serve, startServer } = require('./servers');

const client = (port) => Object.assign(new Http(), {
  AwsEndpoint: 's3.test', S3Ssl: false, ProxyDomain: '127.0.0.1', ProxyPort: port, AwsAccessKey: 'S3RVER', AwsSecretKey: 'S3RVER', VerboseLogging: true,
});

test('objects are uploaded, listed, downloaded and deleted at S3', async (t) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 's3-test-'));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  const program = `new (require('s3rver'))({ port: +process.argv[1], address: '127.0.0.1', silent: true, directory: ${JSON.stringify(folder)},
    serviceEndpoint: 'test', allowMismatchedSignatures: true }).run()`;
  const { port } = await startServer(t, process.execPath, (port) => ['-e', program, port], { cwd: path.join(__dirname, '../..') });

  for (const version of [4, 2]) {
    const s3 = client(port);
    s3.AwsSignatureVersion = version;
    s3.SetRequestHeader('Authorization', 'mine');
    s3.SetRequestHeader('Content-Type', 'text/x');
    const must = (result) => (assert.ok(result, s3.LastErrorText), result);

    must(s3.S3_CreateBucket('Photos'));
    assert.match(must(s3.S3_ListBuckets()), /<Name>photos<\/Name>/);
    const bytes = Buffer.from([0, 255, 1]), data = new BinData(), file = path.join(folder, 'a b');
    data.AppendBinary(bytes);
    fs.writeFileSync(file, bytes);
    must(s3.S3_UploadBytes(bytes, 'x/y', 'photos', '//2021/a b.txt'));
    must(s3.S3_UploadBd(data, 'x/y', 'photos', 'ü#1'));
    must(s3.S3_UploadString('Zoë', 'iso-8859-1', 'text/plain', 'photos', 'text'));
    must(s3.S3_UploadFile(file, 'x/y', 'photos', 'file'));
    assert.equal(s3.S3_UploadFile(`${file}-none`, 'x/y', 'photos', 'file'), false);

    assert.deepEqual(must(s3.S3_DownloadBytes('photos', '2021/a b.txt')), bytes);
    must(s3.S3_DownloadBd('photos', 'ü#1', data));
    assert.deepEqual(data.GetBinary(), bytes);
    assert.equal(must(s3.S3_DownloadString('photos', 'text', 'iso-8859-1')), 'Zoë');
    must(s3.S3_DownloadFile('photos', 'file', file));
    assert.deepEqual(fs.readFileSync(file), bytes);
    assert.equal(s3.S3_DownloadFile('photos', 'none', file), false);
    assert.deepEqual(fs.readFileSync(file), bytes);  // a failure leaves what was there
    assert.match(s3.LastResponseBody, /NoSuchKey/);

    assert.deepEqual(['file', 'none'].map((name) => s3.S3_FileExists('photos', name)), [1, 0]);
    const listed = must(s3.S3_ListBucketObjects('photos?prefix=2021/&max-keys=10'));
    assert.match(listed, /<Key>2021\/a b\.txt<\/Key>/);
    assert.doesNotMatch(listed, /<Key>text</);

    // The error's document, and the reason in the log
    const error = s3.S3_DownloadBytes('photos', 'none');
    assert.match(error.toString(), /NoSuchKey/);
    assert.ok(!s3.LastMethodSuccess && s3.LastErrorText.includes('NoSuchKey') && s3.LastStatus === 404);

    must(s3.S3_DeleteObject('photos', 'text'));
    const names = new StringArray();
    for (const name of ['file', '2021/a b.txt', 'ü#1']) names.Append(name);
    assert.equal(must(s3.S3_DeleteMultipleObjects('photos', names)).StatusCode, 200);
    assert.doesNotMatch(must(s3.S3_ListBucketObjects('photos')), /<Key>/);
    // No name takes the bucket instead, or a request to another host.
    for (const name of ['', '/', ' ', '?policy']) assert.equal(s3.S3_DeleteObject('photos', name), false);
    assert.equal(s3.S3_UploadString('Zoë', 'utf-8', 'text/plain', 'other.test/', 'text'), false);
    assert.match(s3.LastErrorText, /cannot be the name of a bucket/);
    must(s3.S3_DeleteBucket('photos'));

    // The next request has its own header fields again, and no log has the signature.
    assert.match(s3.RenderGet('http://other.test/'), /Authorization: mine/);
    assert.doesNotMatch(s3.RenderGet('http://other.test/'), /x-amz|Date|s3\.test|Content-MD5/i);
    assert.equal(s3.GetRequestHeader('Content-Type'), 'text/x');
    assert.doesNotMatch(s3.LastErrorText, /Signature=[0-9a-f]|AWS S3RVER:/);
  }
  assert.equal(client(1).S3_FileExists('photos', 'file'), -1);
});

test('S3 requests say what they sign, follow a moved bucket once, and learn the clock', async (t) => {
  const { port, said } = await serve(t, () => http.createServer((request, response) => {
    tell({ verb: request.method, url: request.url, headers: request.headers });
    const moved = request.url.includes('moved'), skewed = request.url.includes('late');
    response.writeHead(moved ? 307 : skewed ? 403 : 200, moved ? { Location: 'http://there.s3.test/new' } : {});
    response.end(skewed ? '<Error><Code>RequestTimeTooSkewed</Code><RequestTime>20260101T000130Z</RequestTime><ServerTime>2026-01-01T00:01:00Z</ServerTime></Error>' : '');
  }));
  const s3 = client(port);
  s3.AwsSubResources = '??acl';
  assert.equal(s3.AwsSubResources, 'acl');
  s3.S3_DownloadBytes('Photos.Archive', 'a b');
  s3.S3_ListBucketObjects('photos?list-type=2');
  s3.AwsSubResources = '';
  for (s3.AwsEndpoint of ['10.0.0.1:9000', '[fd00::1]:9000']) s3.S3_DownloadBytes('photos', 'a b');
  s3.AwsEndpoint = 's3.test';
  assert.ok(s3.S3_UploadBytes(Buffer.from('x'), 'x/y', 'photos', 'moved'), s3.LastErrorText);
  assert.ok(s3.FollowRedirects);
  const heard = await said(6);
  assert.deepEqual(heard.map((one) => `${one.verb} ${one.url} ${one.headers.host}`), [
    'GET http://photos.archive.s3.test/a%20b?acl photos.archive.s3.test',
    'GET http://photos.s3.test/?list-type=2 photos.s3.test',
    'GET http://10.0.0.1:9000/photos/a%20b 10.0.0.1:9000',
    'GET http://[fd00::1]:9000/photos/a%20b [fd00::1]:9000',
    'PUT http://photos.s3.test/moved photos.s3.test',
    'PUT http://there.s3.test/new photos.s3.test',
  ]);
  assert.equal(heard[5].headers.authorization, heard[4].headers.authorization);

  // No certificate names a bucket with dots in front of the host.
  Object.assign(s3, { S3Ssl: true }).S3_FileExists('my.bucket', 'x');
  assert.doesNotMatch(s3.LastErrorText, /my\.bucket\.s3\.test/);
  s3.S3Ssl = false;

  assert.equal(s3.S3_DeleteObject('photos', 'late'), false);
  assert.match(s3.LastErrorText, /amzClockSkew: 30/);
  s3.S3_DownloadBytes('photos', 'next');
  const sent = (await said(8))[7].headers['x-amz-date'].replace(/(....)(..)(..T..)(..)/, '$1-$2-$3:$4:');
  const behind = (Date.now() - Date.parse(sent)) / 1000;
  assert.ok(behind >= 30 && behind < 45, `${behind} seconds`);
});

test('URLs let their holder into S3 for a time', () => {
  const s3 = Object.assign(new Http(), { AwsEndpoint: 's3.test', AwsSecretKey: 'secret', AwsRegion: 'eu-west-1' });
  const expires = new QvDateTime();
  expires.SetFromUnixTime(false, 1800000000);
  assert.equal(s3.S3_GenerateUrl('b', 'p', expires), null);
  assert.match(s3.LastErrorText, /AwsAccessKey and AwsSecretKey properties must be set\./);
  s3.AwsAccessKey = 'KEY';
  const sign = (text) => encodeURIComponent(createHmac('sha1', 'secret').update(text).digest('base64'));
  assert.equal(s3.S3_GenerateUrl('My.Bucket', 'a b', expires),
    `https://s3.test/my.bucket/a+b?AWSAccessKeyId=KEY&Expires=1800000000&Signature=${sign('GET\n\n\n1800000000\n/my.bucket/a+b')}`);
  assert.match(s3.S3_GenerateUrl('b', 'p', expires), /^https:\/\/b\.s3\.test\/p\?/);

  const url = s3.S3_GenPresignedUrl('PUT', false, 'photos', '/a b', 60, 's3');
  const [, head, signature] = /^(http:\/\/photos\.s3\.test\/a%20b\?.*)&X-Amz-Signature=(\w+)$/.exec(url);
  const query = head.split('?')[1], time = /X-Amz-Date=(\w+)/.exec(query)[1], day = time.slice(0, 8);
  const request = `PUT\n/a%20b\n${query}\nhost:photos.s3.test\n\nhost\nUNSIGNED-PAYLOAD`;
  const text = `AWS4-HMAC-SHA256\n${time}\n${day}/eu-west-1/s3/aws4_request\n${createHash('sha256').update(request).digest('hex')}`;
  const key = [day, 'eu-west-1', 's3', 'aws4_request'].reduce((key, part) => createHmac('sha256', key).update(part).digest(), 'AWS4secret');
  assert.equal(signature, createHmac('sha256', key).update(text).digest('hex'));
  assert.ok(!s3.LastErrorText.includes(signature));
  assert.match(s3.S3_GenerateUrlV4(true, 'my.bucket', 'p', 60, 's3'), /^https:\/\/s3\.test\/my\.bucket\/p\?/);
});
