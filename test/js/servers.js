'use strict';

// Programs that answer the module's classes. Methods run on the calling thread, so a server always is another process.
// Each server listens on loopback and a free port, and ends with its test.

const { execFileSync, spawn, spawnSync } = require('node:child_process');
const fs = require('node:fs');
const net = require('node:net');
const os = require('node:os');
const path = require('node:path');
const { setTimeout: sleep } = require('node:timers/promises');

// test/data/certificates has what they show; its README tells who is who.
const certificate = (name) => path.join(__dirname, '../data/certificates', name);

// None of those that the system gives away by itself, and held against other tests by a name of the same number.
async function freePort() {
  const listens = (where) => new Promise((resolve) => {
    const server = net.createServer().on('error', () => resolve(null)).listen(where, () => resolve(server));
  });
  for (;;) {
    const port = 10000 + Math.floor(Math.random() * 20000), held = await listens({ path: `\0quarvel-port-${port}` });
    held?.unref();
    const probe = held && await listens({ port, host: '127.0.0.1' });
    if (probe) return await new Promise((done) => probe.close(done)), port;
    held?.close();
  }
}

const accepts = (port) => new Promise((resolve) => {
  const socket = net.connect(port, '127.0.0.1');
  socket.on('connect', () => (socket.destroy(), resolve(true)));
  socket.on('error', () => resolve(false));
});

// Also one in which a server still makes files: a hook that fails would keep the next ones from ending the server.
const removeFolder = (folder) => fs.rmSync(folder, { recursive: true, force: true, maxRetries: 20 });

// Starts a program: await startServer(t, 'nginx', (port) => ['-p', folder, …]). It is ready when it accepts a connection or,
// where one too many would disturb it, when it has written what `ready` matches. `input` keeps its standard input open.
async function startServer(t, program, args, { ready, input = false, cwd, env } = {}) {
  const port = await freePort();
  const child = spawn(program, args(port).map(String), {
    cwd,
    stdio: [input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
    detached: true,  // a group of its own, so that its helpers end with it
    env: { ...process.env, LD_PRELOAD: '', ...env },  // other programs must not run under the sanitizer
  });
  let output = '', ended = false;
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += text));
  const exit = new Promise((resolve) => child.on('close', resolve).on('error', (error) => (output += error, resolve())))
    .then(() => (ended = true));
  const stop = async () => {
    if (ended) return;
    try { process.kill(-child.pid, 'SIGKILL'); } catch { /* it has just ended */ }
    await exit;
  };
  t.after(stop);
  for (const latest = Date.now() + 20000; !(ready ? ready.test(output) : await accepts(port)); await sleep(10)) {
    if (ended || Date.now() > latest) throw new Error(`${program} does not listen: ${output}`);
  }
  return { port, child, stop, output: () => output };
}

// Starts a server that is written here: await serve(t, (data) => http.createServer(…), data). The function runs in a
// process of its own, where it sees its argument (JSON) and the modules http, https, tls, net, fs, crypto and zlib. What it
// passes to `tell` can be read from `told()`, and `said(count)` waits for that many.
async function serve(t, make, data = null) {
  const modules = ['http', 'https', 'tls', 'net', 'fs', 'crypto', 'zlib'];
  const source = `${modules.map((name) => `const ${name} = require('node:${name}');`).join('')}
    const tell = (value) => process.send({ value });
    const server = (${make})(${JSON.stringify(data)});
    server.listen(0, '127.0.0.1', () => process.send({ port: server.address().port }));
    process.on('disconnect', () => process.exit());`;
  const child = spawn(process.execPath, ['-e', source], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    env: { ...process.env, LD_PRELOAD: '' },
  });
  const values = [];
  child.on('message', (message) => 'value' in message && values.push(message.value));
  const stop = () => child.kill('SIGKILL');
  t.after(stop);
  const port = await new Promise((resolve, reject) => {
    child.on('message', (message) => message.port && resolve(message.port));
    child.on('close', () => reject(new Error('The server ended before it listened.')));
  });
  const said = async (count) => {
    for (const latest = Date.now() + 20000; values.length < count; await sleep(5))
      if (Date.now() > latest) throw new Error(`The server told ${values.length} things, not ${count}.`);
    return values;
  };
  return { port, child, stop, told: () => values, said };
}

// A proxy that is gone after so many bytes, and all its connections with it: the settings that lead there.
async function startCutter(t, most) {
  const proxy = await serve(t, (most) => http.createServer().on('connect', ({ url }, client) => {
    const peer = net.connect(url.split(':').pop(), '127.0.0.1', () => client.write('HTTP/1.1 200 OK\r\n\r\n'));
    client.on('data', (data) => (most -= data.length) < 0 && process.exit());
    client.on('error', () => {}).pipe(peer).on('error', () => {}).pipe(client);
  }), most);
  return { HttpProxyHostname: '127.0.0.1', HttpProxyPort: proxy.port };
}

// All that a process has started and that still runs; sessions of their own don't hide them.
function descendants(pid) {
  let children = [];
  try { children = fs.readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ').filter(Boolean).map(Number); } catch { /* gone */ }
  return children.flatMap((child) => [child, ...descendants(child)]);
}
// The first ones first, which then tell nobody how the others ended.
function killDescendants(pid) {
  for (const child of descendants(pid)) try { process.kill(child, 'SIGKILL'); } catch { /* it has just ended */ }
}

// OpenSSH's server, with more lines of its configuration if need be. Who runs the tests logs in there as `user` with the
// private key in the file `key`, and gets a shell of this machine.
async function startSshd(t, lines = []) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'sshd-'));
  t.after(() => removeFolder(folder));
  const key = path.join(folder, 'id');
  const run = (program, ...args) => execFileSync(program, args, { env: { ...process.env, LD_PRELOAD: '' } });
  for (const file of [key, path.join(folder, 'host')]) run('ssh-keygen', '-q', '-t', 'ed25519', '-N', '', '-f', file);
  fs.copyFileSync(`${key}.pub`, path.join(folder, 'authorized_keys'));
  const { username: user, uid } = os.userInfo();
  if (uid === 0) fs.mkdirSync('/run/sshd', { recursive: true });
  let server;
  t.after(() => server && killDescendants(server.child.pid));  // connections that the test left open, and their commands
  server = await startServer(t, '/usr/sbin/sshd', (port) => {
    const own = ['ListenAddress 127.0.0.1', `Port ${port}`, `HostKey "${folder}/host"`, 'PidFile none', 'StrictModes no',
      `AuthorizedKeysFile "${folder}/authorized_keys"`, 'MaxStartups 100', 'MaxSessions 100',
      'SetEnv HOME=/nonexistent'];  // the user's own .bashrc may be slow, or say something
    if (!lines.some((line) => line.startsWith('Subsystem'))) own.push('Subsystem sftp internal-sftp');
    // The first line with a keyword holds.
    fs.writeFileSync(path.join(folder, 'config'), [...lines, ...own, 'UsePAM no', ''].join('\n'));
    return ['-D', '-e', '-f', path.join(folder, 'config')];
  });
  return { ...server, folder, key, user };
}

// ProFTPD, with more lines of its configuration, which may name files in its folder. `user` logs in by `password` and has
// the directory `home`. `SFTPEngine on` makes it an SSH server; its key is there.
// It changes nothing outside of its folder, also where root runs the tests, unless a link there leads out.
async function startProftpd(t, lines = () => []) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'proftpd-')), home = path.join(folder, 'home');
  t.after(() => removeFolder(folder));
  fs.mkdirSync(home);
  const run = (program, ...args) => String(execFileSync(program, args, { env: { ...process.env, LD_PRELOAD: '' } })).trim();
  const user = 'zoe', password = 'Grüße & "more"', { username, uid, gid } = os.userInfo();
  const mayWrite = (where, who) => [`<Directory "${where}">`, '<Limit WRITE>', who, '</Limit>', '</Directory>'];
  run('ssh-keygen', '-q', '-m', 'PEM', '-t', 'rsa', '-N', '', '-f', `${folder}/host`);
  fs.writeFileSync(`${folder}/users`, `${user}:${run('openssl', 'passwd', '-6', password)}:${uid}:${gid}::${home}:/bin/sh\n`, { mode: 0o600 });
  const server = await startServer(t, 'proftpd', (port) => {
    fs.writeFileSync(`${folder}/config`, ['ModulePath /usr/lib/proftpd', 'DefaultAddress 127.0.0.1', 'SocketBindTight on',
      `Port ${port}`, `User ${username}`, `Group ${run('id', '-gn')}`, 'RootLogin on', `PidFile "${folder}/pid"`, `SystemLog "${folder}/log"`,
      'ScoreboardFile none', 'DelayTable none', 'TransferLog none', 'WtmpLog off', 'UseReverseDNS off', 'AuthOrder mod_auth_file.c',
      `AuthUserFile "${folder}/users"`, 'RequireValidShell off', 'AllowOverwrite on', 'AllowStoreRestart on',
      ...mayWrite('/', 'DenyAll'), ...mayWrite(folder, 'AllowAll'), ...lines(folder), ''].join('\n'));
    return ['-n', '-q', '-c', `${folder}/config`];
  });
  return { ...server, folder, home, user, password };
}

// A user of this machine who has a password, for as long as the test runs: { user, password }. Only root can make one.
async function addUser(t) {
  const user = `qv${process.pid}x${Math.random().toString(36).slice(2, 8)}`, password = 'Grüße & "more"';
  const run = (program, args, input) => spawnSync(program, args, { input, env: { ...process.env, LD_PRELOAD: '' } });
  // Others may be at the list of users.
  const insist = async (...how) => {
    for (const latest = Date.now() + 20000; ; await sleep(100)) {
      const { status, stderr } = run(...how);
      if (status === 0) return;
      if (Date.now() > latest) throw new Error(`${how[0]}: ${stderr}`);
    }
  };
  t.after(() => insist('userdel', ['-r', '-f', user]));
  await insist('useradd', ['-m', '-s', '/bin/bash', user]);
  await insist('chpasswd', [], `${user}:${password}`);
  return { user, password };
}

// Dovecot: { port, tlsPort, folder, user, password }. The user's mails are in `folder`/mail/`user`.
// `protocol` is another one than IMAP; `lines` of its configuration come last. With XOAUTH2 the password is the token.
async function startDovecot(t, { protocol = 'imap', location = 'maildir:~/Maildir', lines = [] } = {}) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'dovecot-'));
  t.after(() => removeFolder(folder));
  fs.chmodSync(folder, 0o755);
  const user = 'mailuser', password = 'se"cret';
  fs.mkdirSync(path.join(folder, 'mail'));
  const isRoot = process.getuid() === 0, run = (...args) => String(execFileSync(args[0], args.slice(1), { env: { ...process.env, LD_PRELOAD: '' } })).trim();
  const [owner, group] = isRoot ? ['nobody', 'nogroup'] : [run('id', '-un'), run('id', '-gn')];
  run('chown', `${owner}:${group}`, path.join(folder, 'mail'));
  const rootless = [`default_login_user = ${owner}`, `default_internal_user = ${owner}`, `default_internal_group = ${group}`,
    ...['anvil', `${protocol}-login`].map((service) => `service ${service} {\n  chroot =\n}`)];
  fs.writeFileSync(path.join(folder, 'users'), `${user}:{PLAIN}${password}\n`);
  const tlsPort = await freePort();
  const server = await startServer(t, 'dovecot', (port) => {
    fs.writeFileSync(path.join(folder, 'config'), `
base_dir = ${folder}/run
state_dir = ${folder}/run
log_path = ${folder}/log
protocols = ${protocol}
listen = 127.0.0.1
ssl_cert = <${certificate('server.pem')}
ssl_key = <${certificate('server.key')}
disable_plaintext_auth = no
auth_failure_delay = 0
auth_mechanisms = plain login cram-md5 digest-md5 xoauth2 ${protocol === 'pop3' ? 'apop' : ''}
mail_location = ${location}
passdb {
  driver = passwd-file
  args = ${folder}/users
}
userdb {
  driver = static
  args = uid=${owner} gid=${group} home=${folder}/mail/%u
}
service ${protocol}-login {
  inet_listener ${protocol} {
    port = ${port}
  }
  inet_listener ${protocol}s {
    port = ${tlsPort}
    ssl = yes
  }
}
service anvil {
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
protocol imap {
  mail_plugins = quota imap_quota
}
plugin {
  quota = maildir:User
  quota_rule = *:storage=1G
}
${[...(isRoot ? [] : rootless), ...lines].join('\n')}
`);
    return ['-F', '-c', path.join(folder, 'config')];
  }, { env: { TZ: 'UTC' } });
  return { ...server, tlsPort, folder, user, password };
}

// Postfix itself, which only root can start. It brings mail for test.example into a mailbox of startDovecot's folder, and all
// other mail to `relay`, the port of another server.
async function startPostfix(t, { folder: mailbox, relay = 9 }) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'postfix-')), run = (...args) =>
    execFileSync(args[0], args.slice(1), { env: { ...process.env, LD_PRELOAD: '' }, stdio: 'ignore' });
  t.after(() => { try { run('postfix', '-c', path.join(folder, 'config'), 'stop'); } catch { /* it didn't start */ } });
  t.after(() => removeFolder(folder));
  for (const part of ['config', 'queue', 'data']) fs.mkdirSync(path.join(folder, part));
  run('chown', 'postfix', path.join(folder, 'data'));
  fs.chmodSync(folder, 0o755);
  return startServer(t, 'postfix', (port) => {
    fs.writeFileSync(path.join(folder, 'config/main.cf'), `
compatibility_level = 3.6
queue_directory = ${folder}/queue
data_directory = ${folder}/data
maillog_file = ${folder}/log
maillog_file_prefixes = ${folder}
inet_interfaces = 127.0.0.1
myhostname = mail.test.example
mydestination =
alias_maps =
virtual_mailbox_domains = test.example
virtual_mailbox_base = ${mailbox}/mail
virtual_mailbox_maps = static:mailuser/Maildir/
virtual_uid_maps = static:65534
virtual_gid_maps = static:65534
smtpd_tls_cert_file = ${certificate('server.pem')}
smtpd_tls_key_file = ${certificate('server.key')}
smtpd_tls_security_level = may
relayhost = [127.0.0.1]:${relay}
delay_warning_time = 1s
`);
    const services = fs.readFileSync('/etc/postfix/master.cf.proto', 'utf8').split('\n').filter((line) => !line.startsWith('smtp      inet'))
      .map((line) => line.replace(/^(\S+\s+\S+\s+\S+\s+\S+\s+)y/, '$1n'));
    fs.writeFileSync(path.join(folder, 'config/master.cf'), [`127.0.0.1:${port} inet n - n - - smtpd`, ...services].join('\n'));
    return ['-c', path.join(folder, 'config'), 'start-fg'];
  });
}

// Postfix's smtp-sink. It takes every mail; with flags it refuses (`-f RCPT`) or hangs up (`-q`).
// mails() has what came, in any order: { from, to, text }; clear() forgets it.
async function startSmtpSink(t, ...flags) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'smtp-sink-'));
  t.after(() => removeFolder(folder));
  const asNobody = process.getuid() === 0 ? ['-u', 'nobody'] : [];
  if (asNobody.length) execFileSync('chown', ['nobody', folder], { env: { ...process.env, LD_PRELOAD: '' } });
  const server = await startServer(t, 'smtp-sink',
    (port) => [...asNobody, '-d', 'mail.', ...flags, `127.0.0.1:${port}`, 20], { cwd: folder, env: { TZ: 'UTC' } });
  const read = (file) => {
    const text = fs.readFileSync(path.join(folder, file), 'latin1');
    const all = (name) => [...text.matchAll(new RegExp(`^X-${name}-Args: <(.*?)>`, 'gm'))].map((match) => match[1]);
    return { from: all('Mail')[0], to: all('Rcpt'), text: text.slice(text.indexOf('\n', text.indexOf('(UTC)')) + 1) };
  };
  const clear = () => fs.readdirSync(folder).forEach((file) => fs.rmSync(path.join(folder, file)));
  return { ...server, clear, mails: () => fs.readdirSync(folder).map(read) };
}

module.exports = {
  addUser, certificate, freePort, killDescendants, serve, startCutter, startDovecot, startPostfix, startProftpd, startServer, startSmtpSink, startSshd,
};
