'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const { test } = require('node:test');
const {
  AuthAws, AuthAzureAD, AuthAzureSAS, AuthAzureStorage, AuthGoogle, AuthUtil, BinData, OAuth1, OAuth2, PrivateKey, Rest,
  SecureString,
} = require('../..');

// What a request would send: its start line, its fields and its body. Without a connection nothing is sent, and the host is a
// made-up one.
const prepared = () => Object.assign(new Rest(), { DebugMode: true });
const written = (rest, method, ...args) => {
  const sent = rest[method](...args), log = rest.LastErrorText;
  if (sent === null) return { log };
  const bytes = new BinData();
  rest.GetLastDebugRequest(bytes);
  const [head, body] = bytes.GetString('utf-8').split('\r\n\r\n');
  const [start, ...fields] = head.replaceAll('\r\n ', ' ').split('\r\n');
  return { log, start, body, fields: Object.fromEntries(fields.map((line) => line.split(/: (.*)/s))) };
};
const hmac = (hash, key, text) => crypto.createHmac(hash, key).update(text).digest('base64');

test('signs with OAuth 1.0a, in a field or in the query', () => {
  const oauth = Object.assign(new OAuth1(), { ConsumerKey: 'key', ConsumerSecret: 'c&s', Token: 'token', TokenSecret: 'ts' });
  const nonces = new Set();
  for (const inQuery of [false, true, true]) {
    const rest = prepared();
    assert.ok(rest.SetAuthOAuth1(oauth, inQuery));
    rest.AddQueryParam('b', 'x y');
    const { start, fields } = written(rest, 'FullRequestNoBody', 'GET', '/items?a=1%2C2');
    const own = inQuery ? new URL(start.split(' ')[1], 'https://host').searchParams
      : new URLSearchParams(fields.Authorization.slice('OAuth '.length).replace(/"/g, '').replace(/, */g, '&'));
    const value = (name) => own.get(name);
    nonces.add(value('oauth_nonce'));
    const params = `a=1%2C2&b=x%20y&oauth_consumer_key=key&oauth_nonce=${value('oauth_nonce')}` +
      `&oauth_signature_method=HMAC-SHA1&oauth_timestamp=${value('oauth_timestamp')}&oauth_token=token&oauth_version=1.0`;
    const base = `GET&${encodeURIComponent('https://debug.invalid/items')}&${encodeURIComponent(params)}`;
    assert.strictEqual(value('oauth_signature'), hmac('sha1', 'c%26s&ts', base));
    assert.ok(start.startsWith('GET /items?a=1%2C2&b=x%20y'));
    assert.strictEqual('Authorization' in fields, !inQuery);
  }
  assert.strictEqual(nonces.size, 3);

  // A form has them in its body, and signs its fields.
  const rest = prepared();
  rest.SetAuthOAuth1(oauth, true);
  rest.AddQueryParam('b', '1');
  assert.match(written(rest, 'FullRequestFormUrlEncoded', 'POST', '/').body, /^b=1&oauth_consumer_key=key&.*oauth_signature=/);
});

test('signs for Azure Storage', () => {
  const key = Buffer.from('a secret');
  const auth = Object.assign(new AuthAzureStorage(), { AccessKey: key.toString('base64'), Account: 'me', Service: 'Blob' });
  const signature = (fields, text) =>
    `${auth.Scheme} me:${hmac('sha256', key, text.replaceAll('DATE', fields['x-ms-date']))}`;
  const rest = prepared();
  rest.SetAuthAzureStorage(auth);
  rest.AddHeader('Content-Encoding', 'br');  // of bodies alone
  const make = (version, length) => {
    auth.XMsVersion = version;
    const { fields } = written(rest, 'FullRequestNoBody', 'PUT', '/box?restype=container&comp=list');
    assert.strictEqual(fields.Authorization, signature(fields, `PUT\n\n\n${length}\n\n\n\n\n\n\n\n\n` +
      `x-ms-date:DATE\nx-ms-version:${version}\n/me/box\ncomp:list\nrestype:container`));
  };
  auth.Scheme = 'SharedKey';
  make('2014-02-14', '0');
  make('2021-10-04', '');
  rest.RemoveHeader('Content-Encoding');
  rest.AddHeader('Content-Type', 'text/plain');
  let { fields } = written(rest, 'FullRequestString', 'PUT', '/box/a', 'hello');
  assert.strictEqual(fields.Authorization, signature(fields, 'PUT\n\n\n5\n\ntext/plain\n\n\n\n\n\n\n' +
    'x-ms-date:DATE\nx-ms-version:2021-10-04\n/me/box/a'));
  auth.Service = 'Table';
  ({ fields } = written(rest, 'FullRequestNoBody', 'GET', '/people()?$filter=Age%20eq%203&comp=acl'));
  assert.strictEqual(fields.Authorization, signature(fields, 'GET\n\ntext/plain\nDATE\n/me/people()?comp=acl'));
  auth.Scheme = 'SharedKeyLite';
  ({ fields } = written(rest, 'FullRequestNoBody', 'GET', '/Tables?comp=list&x=1'));
  assert.strictEqual(fields.Authorization, signature(fields, 'DATE\n/me/Tables?comp=list'));
  auth.AccessKey = '';
  assert.match(written(rest, 'FullRequestNoBody', 'GET', '/').log, /No Azure storage access key\./);
});

test('makes shared access signatures', () => {
  const sas = Object.assign(new AuthAzureSAS(), { AccessKey: Buffer.from('key').toString('base64'), StringToSign: 'who, until,' });
  sas.SetTokenParam('until', 'se', '2030-01-01T00:00:00Z');
  const signature = encodeURIComponent(hmac('sha256', 'key', '\n2030-01-01T00:00:00Z\n'));
  const token = `se=2030-01-01T00%3A00%3A00Z&sig=${signature}`;
  assert.strictEqual(sas.GenerateToken(), token);
  const rest = prepared();
  rest.SetAuthBasic('replaced', 'by the token');
  rest.SetAuthAzureSas(sas);
  assert.strictEqual(written(rest, 'FullRequestNoBody', 'GET', '/').fields.Authorization, `SharedAccessSignature ${token}`);
  sas.Clear();
  assert.match(sas.GenerateToken(), /^sig=[^&]+$/);
  sas.AccessKey = 'no base64!';
  assert.strictEqual(sas.GenerateToken(), null);
  assert.match(sas.LastErrorText, /The access key is no base64\./);
});

test('signs for AWS, for the region and service of the host', () => {
  const aws = Object.assign(new AuthAws(), { AccessKey: 'ID', SecretKey: 'secret', ServiceName: 's3' });
  const rest = prepared();
  rest.SetAuthAws(aws);
  rest.AddHeader('Content-Type', 'text/plain');
  rest.AddHeader('x-amz-meta-name', 'Zoë');
  const scope = (region, service) => new RegExp(`^AWS4-HMAC-SHA256 Credential=ID/\\d{8}/${region}/${service}/aws4_request,`);
  let sent = written(rest, 'FullRequestString', 'PUT', '/a b', 'hello');
  assert.strictEqual(sent.start, 'PUT /a%20b HTTP/1.1');
  assert.match(sent.fields.Authorization, scope('us-east-1', 's3'));
  assert.strictEqual(sent.fields['x-amz-meta-name'], 'Zoë');
  assert.strictEqual(sent.fields['x-amz-content-sha256'], crypto.createHash('sha256').update('hello').digest('hex'));
  sent = written(rest, 'FullRequestNoBody', 'GET', '/');
  assert.ok(!('Content-Type' in sent.fields));
  rest.ConnectTimeoutMs = 1;
  rest.Connect('sqs.eu-west-1.amazonaws.com.invalid', 443, true, false);
  assert.match(rest.LastErrorText, /Auto-correcting AwsAuth\.Region to match domain\./);
  assert.deepStrictEqual([aws.Region, aws.ServiceName], ['us-east-1', 's3']);  // for other hosts, and other objects
  sent = written(rest, 'FullRequestNoBody', 'GET', '/');
  assert.match(sent.fields.Authorization, scope('eu-west-1', 'sqs'));

  rest.ClearAuth();
  assert.ok(!Object.keys(written(rest, 'FullRequestNoBody', 'GET', '/').fields).some((name) => /^(x-amz-date|x-amz-content|auth)/i.test(name)));

  const older = prepared();
  older.SetAuthAws(aws);
  older.AddHeader('Content-Type', 'text/plain');
  aws.SignatureVersion = 1;
  assert.strictEqual(aws.SignatureVersion, 2);
  aws.CanonicalizedResourceV2 = '/bucket/a';
  sent = written(older, 'FullRequestString', 'PUT', '/a', 'hello');
  const md5 = crypto.createHash('md5').update('hello').digest('base64');
  assert.strictEqual(sent.fields['Content-MD5'], md5);
  assert.strictEqual(sent.fields.Authorization,
    `AWS ID:${hmac('sha1', 'secret', `PUT\n${md5}\ntext/plain\n${sent.fields.Date}\n/bucket/a`)}`);
});

test('keeps a Basic login from strangers', () => {
  const rest = prepared();
  const [login, password] = ['Zoë', 'a:b'].map((text) => {
    const secret = new SecureString();
    secret.Append(text);
    return secret;
  });
  rest.SetAuthBasicSecure(login, password);
  const expected = `Basic ${Buffer.from('Zoë:a:b').toString('base64')}`;
  assert.strictEqual(written(rest, 'FullRequestNoBody', 'GET', '/').fields.Authorization, expected);
  // No log shows it, nor other secrets.
  rest.VerboseLogging = true;
  rest.AddHeader('X-Api-Key', 's3cret');
  rest.AddQueryParam('client_secret', 's3cret');
  for (const method of ['FullRequestNoBody', 'FullRequestFormUrlEncoded']) {
    const { log } = written(rest, method, 'POST', '/?sig=s3cret');
    assert.match(log, /Authorization: Basic \*\*\*/);
    assert.ok(!log.includes(expected.slice(6)) && !log.includes('s3cret'), log);
  }
  rest.ClearAuth();
  assert.ok(!('Authorization' in written(rest, 'FullRequestNoBody', 'GET', '/').fields));
});

test('sends access tokens, the last one where there are several', () => {
  const rest = prepared();
  rest.SetAuthAws(Object.assign(new AuthAws(), { AccessKey: 'ID', SecretKey: 'secret' }));
  for (const [set, Holder, missing] of [['SetAuthGoogle', AuthGoogle, /No Google API access token\./],
    ['SetAuthOAuth2', OAuth2, /No OAuth2 access token\./], ['SetAuthAzureAD', AuthAzureAD, /No Azure AD access token\./]]) {
    const holder = new Holder();
    assert.ok(rest[set](holder));
    assert.match(written(rest, 'FullRequestNoBody', 'GET', '/').log, missing);
    holder.AccessToken = set;  // read at each request
    if (Holder === OAuth2) {
      holder.TokenType = 'mac';
      assert.match(written(rest, 'FullRequestNoBody', 'GET', '/').log, /Unrecognized token type/);
      holder.TokenType = 'bearer';
    }
    const { fields } = written(rest, 'FullRequestNoBody', 'GET', '/');
    assert.strictEqual(fields.Authorization, `Bearer ${set}`);
    assert.ok(fields['x-amz-date']);
  }
});

test('signs for Walmart', () => {
  const { privateKey, publicKey } = crypto.generateKeyPairSync('rsa', { modulusLength: 1024 });
  const pem = privateKey.export({ type: 'pkcs8', format: 'pem' });
  const json = JSON.parse(new AuthUtil().WalmartSignature(' https://host/a ', 'me', pem, 'GET'));
  assert.ok(crypto.verify('sha256', `me\nhttps://host/a\nGET\n${json.timestamp}\n`, publicKey,
    Buffer.from(json.signature, 'base64')));
  assert.match(json.correlation_id, /^[0-9A-F]{16}$/);
  const key = new PrivateKey();
  key.LoadPem(pem);
  const oauth = Object.assign(new OAuth1(), { SignatureMethod: 'RSA-SHA256', OauthUrl: 'https://host/' });
  assert.ok(oauth.SetRsaKey(key) && oauth.GenNonce(16) && oauth.GenTimestamp() && oauth.Generate(), oauth.LastErrorText);
  assert.ok(crypto.verify('sha256', oauth.BaseString, publicKey, Buffer.from(oauth.Signature, 'base64')));
});

test('makes URLs that open one object', () => {
  const aws = Object.assign(new AuthAws(), { AccessKey: 'ID', SecretKey: 'secret', Region: 'eu-west-1' });
  const url = aws.GenPresignedUrl(' GET ', true, 'bucket.s3.test', '//a b:1%20ü', 600, 's3');
  const [, path, query, signature] = url.match(/^https:\/\/bucket\.s3\.test(\/[^?]+)\?(.*)&X-Amz-Signature=([0-9a-f]{64})$/);
  assert.strictEqual(path, '/a%20b%3A1%20%C3%BC');
  const time = query.match(/X-Amz-Date=(\w+)/)[1], scope = `${time.slice(0, 8)}/eu-west-1/s3/aws4_request`;
  assert.strictEqual(query, 'X-Amz-Algorithm=AWS4-HMAC-SHA256&X-Amz-Credential=' + encodeURIComponent(`ID/${scope}`) +
    `&X-Amz-Date=${time}&X-Amz-Expires=600&X-Amz-SignedHeaders=host`);
  const hash = crypto.createHash('sha256').update(`GET\n${path}\n${query}\nhost:bucket.s3.test\n\nhost\nUNSIGNED-PAYLOAD`).digest('hex');
  const key = scope.split('/').reduce((key, part) => crypto.createHmac('sha256', key).update(part).digest(), 'AWS4secret');
  const text = `AWS4-HMAC-SHA256\n${time}\n${scope}\n${hash}`;
  assert.strictEqual(signature, crypto.createHmac('sha256', key).update(text).digest('hex'));
  assert.ok(!aws.LastErrorText.includes(signature));
});

test('keeps the reason of a failed OAuth signature while its properties are read', () => {
  const oauth = Object.assign(new OAuth1(), { SignatureMethod: 'hmac-sha1', OauthUrl: 'https://host/' });
  assert.ok(!oauth.Generate());
  assert.strictEqual(oauth.BaseString, '');
  oauth.Nonce = 'x';
  assert.match(oauth.LastErrorText, /Unrecognized OAUTH signature method/);
  assert.ok(!oauth.RemoveParam('absent'));
});
