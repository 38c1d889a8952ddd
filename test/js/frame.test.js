'use strict';

process.env.QUARVEL_TEST_CLASSES = '1';
const { test } = require('node:test');
const assert = require('node:assert');
const { AsyncLocalStorage } = require('node:async_hooks');
const { execFileSync } = require('node:child_process');
const { createCipheriv, createHash } = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { Worker } = require('node:worker_threads');
const { Http, HttpRequest, HttpResponse, Probe, Socket, StringBuilder, Task, TaskChain, Vedor2 } = require('../..');
const { serve } = require('./servers');

const root = require.resolve('../..');
const run = (task) => new Promise((done) => task.Run(done));
const collect = async () => {
  for (let i = 0; i < 5; i++) {
    global.gc();
    await new Promise(setImmediate);
  }
};

test('arguments and results keep their values', () => {
  const probe = new Probe();
  for (const text of ['', 'héé\0x', '中😀', 'x'.repeat(100000)]) assert.equal(probe.EchoText(text, true), text);
  assert.equal(probe.EchoText(null, true), 'null');
  assert.ok(probe.IsWiped('secret'));
  assert.equal(probe.EchoText('x', false), null);
  assert.equal(probe.LastMethodSuccess, false);
  assert.deepEqual(probe.EchoBytes(new Uint8Array([1, 2]), false), Buffer.from([1, 2]));
  assert.equal(probe.LastMethodSuccess, false);
  assert.deepEqual(probe.EchoBytes(new Uint8Array(new SharedArrayBuffer(2)), true), Buffer.alloc(2));
  const large = Buffer.alloc(1e6, 7);
  assert.ok(probe.EchoBytes(large, true).equals(large));
  assert.equal(probe.EchoInt64(-(2 ** 53)), -(2 ** 53));
  assert.equal(probe.Half(0.5), 0.25);
  probe.Unsigned = 4000000000;
  assert.equal(probe.Unsigned, 4000000000);
  assert.deepEqual([2 ** 32 + 5, 2 ** 31, -(2 ** 40)].map((x) => probe.CountOrFail(x)), [2 ** 31 - 1, 2 ** 31 - 1, -(2 ** 31)]);
  assert.equal(probe.Nothing(), undefined);
  assert.ok(probe.Other(true) instanceof Probe);
  assert.equal(probe.Other(false), null);
  assert.deepEqual([null, undefined, probe].map((x) => probe.IsNone(x)), [true, true, false]);
  assert.equal(probe.CountOrFail(-1), -1);
  assert.equal(probe.LastMethodSuccess, false);
  assert.ok(Probe() instanceof Probe);
});

test('wrong arguments are told', () => {
  const probe = new Probe(), text = new StringBuilder();
  assert.throws(() => text.Append(), { name: 'TypeError', message: 'Wrong number of arguments: Append takes 1, not 0' });
  assert.equal(text.LastMethodSuccess, false);
  for (const other of [null, {}, 1, probe]) assert.throws(() => text.AppendSb(other), /Null object argument: argument 1 of AppendSb must be of class StringBuilder$/);
  assert.throws(() => probe.EchoBytes('abc', true), { name: 'TypeError', message: 'Buffer expected: argument 1 of EchoBytes' });
  assert.throws(() => (new Http().AuthToken = undefined), { name: 'TypeError', message: 'A secret cannot be null or undefined: AuthToken' });
  assert.throws(() => text.Append(Symbol('x')), TypeError);
  assert.throws(() => text.Append.call(probe, 'x'), TypeError);
  const copy = Object.assign(new Http(), new Http(), { LastStatus: 9, ConnectTimeout: 7 });
  assert.deepEqual([copy.LastStatus, copy.ConnectTimeout], [0, 7]);  // what is read-only keeps its value
  assert.throws(() => probe.EchoText({ toString() { throw new RangeError('mine'); } }, true), /mine/);
});

test('a proxy, an heir and a derived class reach the object', () => {
  const text = new StringBuilder();
  text.Append('abc');
  assert.equal(Object.create(text).Length, 3);
  assert.equal(new Proxy(text, {}).Length, 3);
  class Twice extends StringBuilder {
    twice() {
      this.AppendSb(this);
      return this.GetAsString();
    }
  }
  const twice = new Twice();
  twice.Append('q');
  assert.equal(twice.twice(), 'qq');
});

test('event functions follow a method and stop it', () => {
  const probe = new Probe(), seen = [];
  probe.PercentDone = (percent) => void seen.push(percent);
  assert.ok(probe.Work(0));
  assert.deepEqual([seen.length, seen[0], seen[99]], [100, 1, 100]);
  probe.PercentDone = 5;
  assert.equal(typeof probe.PercentDone, 'function');
  probe.PercentDone = (percent) => percent >= 50;
  assert.equal(probe.Work(0), false);
  assert.match(probe.LastErrorText, /Stopped\.\r\n {4}Failed\./);
  probe.PercentDone = () => { throw new Error('mine'); };
  assert.throws(() => probe.Work(0), /mine/);
  assert.equal(probe.LastMethodSuccess, false);
  for (const none of [null, undefined]) {
    probe.PercentDone = () => true;
    probe.PercentDone = none;
    assert.ok(probe.Work(0) && !probe.PercentDone);
  }
});

test('a secret that is missing is no text', () => {
  const cipher = new Vedor2(), http = Object.assign(new Http(), { AuthToken: 'kept' });
  for (const missing of [null, undefined]) {
    for (const use of [
      () => cipher.SetSecretKeyViaPassword(missing), () => cipher.BCryptHash(missing), () => { cipher.PbesPassword = missing; },
      () => { http.AuthToken = missing; },
    ]) assert.throws(use, TypeError, String(use));
  }
  assert.deepEqual([http.AuthToken, cipher.PbesPassword], ['kept', '']);
  http.AuthToken = '';
  assert.equal(http.AuthToken, '');
});

test('a running object refuses a second method, not its properties', () => {
  const probe = new Probe();
  const other = new Probe(), task = probe.EchoTextAsync('x', true);
  let inner;
  probe.PercentDone = () => {
    inner ??= [probe.EchoText('x', true), probe.LastMethodSuccess, probe.Unsigned, other.IsNone(probe), task.Run(),
      other.IsNone(null)];
  };
  assert.ok(probe.Work(0));
  assert.deepEqual(inner, [null, false, 0, false, false, true]);
  assert.match(probe.LastErrorText, /  The object is at work: [^]*Success\./);
  assert.equal(task.Status, 'loaded');
});

test('an event function may take away the Buffer that the method reads', () => {
  const probe = new Probe();
  for (const [options, take] of [
    [undefined, (buffer) => void structuredClone(buffer, { transfer: [buffer] })],
    [{ maxByteLength: 1000000 }, (buffer) => buffer.resize(0)],
  ]) {
    const bytes = new Uint8Array(new ArrayBuffer(1000000, options)).fill(3);
    probe.AbortCheck = () => take(bytes.buffer);
    assert.ok(probe.EchoBytes(bytes, true).every((b) => b === 3));
    assert.equal(bytes.length, 0);
  }
});

test('memory that cannot be had fails the method', () => {
  const probe = new Probe();
  assert.equal(probe.TakeMemory(2 ** 62), false);
  assert.match(probe.LastErrorText, /Failed\./);
});

test('a task runs once, on the pool or at once, and keeps its result', async () => {
  const probe = new Probe(), task = probe.EchoTextAsync('hé', true);
  assert.equal(probe.LastMethodSuccess, false);
  assert.match(probe.LastErrorText, / {2}EchoText:\r\n[^]*Success\.\r\n {2}--EchoText/);
  assert.deepEqual([task.Status, task.Inert, task.Cancel()], ['loaded', true, false]);
  assert.match(task.LastErrorText, /currentTaskStatus: TASK_STATUS_LOADED/);
  const storage = new AsyncLocalStorage();
  const [done, store] = await storage.run('kept', () => new Promise((ok) => task.Run((t) => ok([t, storage.getStore()]))));
  assert.equal(store, 'kept');
  assert.deepEqual([done.GetResultString(), done.ResultType, done.Status, done.TaskSuccess], ['hé', 'string', 'completed', true]);
  assert.equal(task.Run(), false);
  assert.match(task.LastErrorText, /A task can only be run when it is in the loaded state\.\r\n +taskState: completed/);
  assert.equal(new Task().Run(), false);

  const bytes = Buffer.from('abc'), copy = probe.EchoBytesAsync(bytes, true);
  bytes.fill(0);
  assert.ok(copy.Run());
  assert.deepEqual([copy.CopyResultBytes(), copy.GetResultBytes(), copy.GetResultBytes()].map(String), ['abc', 'abc', '']);
  const count = await run(probe.CountOrFailAsync(-3));
  assert.deepEqual([count.GetResultInt(), count.TaskSuccess], [-3, false]);
});

test('a task works with the settings that its object had at the call', async (t) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tasks-')), at = (name) => path.join(folder, name);
  t.after(() => fs.rmSync(folder, { recursive: true }));
  const names = Array.from({ length: 40 }, (_, i) => `n${i}`);
  fs.writeFileSync(at('plain'), 'text');
  const cipher = Object.assign(new Vedor2(), { CipherMode: 'gcm' });
  const use = (name) => Object.assign(cipher, { SecretKey: createHash('sha256').update(name).digest(), IV: Buffer.from(name.padEnd(12)) });
  await Promise.all(names.map((name) => run(use(name).QvEncryptFileAsync(at('plain'), at(name)))));
  for (const name of names) {
    const sealed = createCipheriv('aes-256-gcm', use(name).SecretKey, name.padEnd(12));
    assert.deepEqual(fs.readFileSync(at(name)), Buffer.concat([sealed.update('text'), sealed.final()]));
  }

  const { port } = await serve(t, () => http.createServer((request, response) => response.end(request.headers.authorization + request.url)));
  const client = new Http(), request = new HttpRequest(), response = new HttpResponse();
  const tasks = names.map((name) => {
    client.AuthToken = name;
    client.SetUrlVar('name', name);
    request.Path = `/${name}`;
    return [client.QuickGetStrAsync(`http://127.0.0.1:${port}/{$name}`), client.SynchronousRequestAsync('127.0.0.1', port, false, request)];
  });
  await Promise.all(tasks.flat().map(run));
  tasks.forEach(([get, other], i) => {
    assert.ok(response.LoadTaskResult(other));
    assert.deepEqual([get.GetResultString(), response.BodyStr], Array(2).fill(`Bearer ${names[i]}/${names[i]}`));
  });
  assert.equal(client.AuthToken, names.at(-1));

  const listener = new Socket(), sender = new Socket();
  assert.ok(listener.BindAndListen(0, 5) && sender.Connect('127.0.0.1', listener.ListenPort, false, 5000));
  const receiver = listener.AcceptNextConnection(5000), counts = [true, false].map((big) => {
    sender.BigEndian = big;
    return sender.SendCountAsync(1);
  });
  for (const count of counts) await run(count);
  assert.equal(receiver.ReceiveBytesN(8).toString('hex'), '0100000000000001');
});

test('a task can be watched and cancelled', async () => {
  const task = new Probe().WorkAsync(2);
  task.KeepProgressLog = true;
  const done = run(task);
  while (task.PercentDone < 3) await new Promise((ok) => setTimeout(ok, 1));
  assert.ok(task.Live && task.Cancel());
  const after = await done;
  assert.deepEqual([after.Status, after.TaskSuccess], ['aborted', false]);
  assert.equal(after.ProgressInfoName(0), 'step');
  assert.equal(after.ProgressInfoValue(10000), null);
  assert.match(after.ResultErrorText, /Stopped\./);
});

test('LoadTaskCaller and LoadTaskResult adopt an object of their class', async () => {
  const probe = new Probe();
  probe.Unsigned = 42;
  const task = await run(probe.OtherAsync(true)), other = new Probe();
  assert.ok(other.LoadTaskCaller(task));
  assert.equal(other.Unsigned, 42);
  assert.ok(other.LoadTaskResult(task));
  assert.equal(other.Unsigned, 0);
  assert.equal(other.LoadTaskResult(probe.WorkAsync(0)), false);
});

test('a chain stops at the first failure, and can run again', async () => {
  const probe = new Probe(), chain = new TaskChain();
  const tasks = [probe.CountOrFailAsync(1), probe.EchoTextAsync('x', false), probe.CountOrFailAsync(2)];
  assert.ok(tasks.every((task) => chain.Append(task)));
  assert.equal(chain.Append(tasks[0]), false);
  assert.equal((await run(chain)).Status, 'aborted');
  assert.deepEqual(tasks.map((task) => task.Status), ['completed', 'completed', 'loaded']);
  chain.StopOnFailedTask = false;
  chain.Append(probe.EchoTextAsync('last', true));
  assert.ok(chain.Run());
  assert.equal(chain.GetTask(3).GetResultString(), 'last');
  assert.equal(chain.GetTask(4), null);
});

test('objects and tasks are freed', async () => {
  await collect();
  const before = new Probe().Alive;
  await (async () => {
    const tasks = [];
    for (let i = 0; i < 3000; i++) {
      const probe = new Probe();
      probe.PercentDone = () => probe;
      tasks.push(run(probe.OtherAsync(true)));
    }
    await Promise.all(tasks);
  })();
  await collect();
  assert.ok(new Probe().Alive <= before + 2);
});

const alone = { env: { ...process.env, LD_PRELOAD: process.env.LD_PRELOAD ?? '', ASAN_OPTIONS: 'detect_leaks=0' } };

test('a worker loads the module and may end while a task runs', async () => {
  const code = `const { Probe } = require(${JSON.stringify(root)});
    new Probe().WorkAsync(50).Run(() => {});
    require('worker_threads').parentPort.postMessage(new Probe().EchoText('w', true));`;
  for (let i = 0; i < 3; i++) {
    const worker = new Worker(code, { eval: true });
    assert.equal(await new Promise((ok, no) => worker.on('message', ok).on('error', no)), 'w');
    await worker.terminate();
  }
});

test('a process ends without waiting for its tasks', () => {
  const code = `const { Probe, TaskChain } = require(${JSON.stringify(root)});
    const chain = new TaskChain();
    chain.StopOnFailedTask = false;
    for (let i = 0; i < 20; i++) chain.Append(new Probe().WorkAsync(100));
    chain.Run(() => {});
    for (let i = 0; i < 20; i++) new Probe().WorkAsync(100).Run(() => {});
    setTimeout(() => process.exit(0), 50);`;
  execFileSync(process.execPath, ['-e', code], { ...alone, timeout: 60000 });  // the chain alone takes 200 seconds
});
