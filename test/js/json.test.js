'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const test = require('node:test');
const quarvel = require('../..');

const object = (text) => {
  const json = new quarvel.JsonObject();
  if (text !== undefined) json.Load(text);
  return json;
};
const array = (text) => {
  const json = new quarvel.JsonArray();
  if (text !== undefined) assert.ok(json.Load(text));
  return json;
};
const builder = (text) => {
  const sb = new quarvel.StringBuilder();
  sb.Append(text);
  return sb;
};
const bytes = (hex) => {
  const data = new quarvel.BinData();
  data.AppendEncoded(hex, 'hex');
  return data;
};

// Each case: the text to load, the call, its result, and the text afterwards when it changes.
function check(make, cases) {
  for (const [text, member, args, result, after = text] of cases) {
    const json = make(text);
    const got = json[member](...args);
    const what = `${text} ${member}(${args.map(String)})`;
    if (result !== Object) assert.strictEqual(got, result, what);
    assert.strictEqual(json.Emit(), after, what);
  }
}

test('JsonObject finds and changes members by index and name', () => {
  const two = '{"a":1,"b":"x\\"\\n"}';
  check(object, [
    ['{}', 'AddStringAt', [0, 'a', 'x'], true, '{"a":"x"}'],
    ['{"a":1}', 'AddStringAt', [0, 'b', 'x"\\\n'], true, '{"b":"x\\"\\\\\\n","a":1}'],
    ['{"a":1}', 'AddIntAt', [7, 'c', -3e9], true, '{"a":1,"c":-3000000000}'],
    ['{"a":1}', 'AddNumberAt', [-1, 'n', '1,5'], true, '{"a":1,"n":1,5}'],
    ['{}', 'AddNumberAt', [0, 'n', '1,"admin":true'], false],
    ...['{"a":1}', '', ' ', '\t\n'].map((text) => ['{}', 'UpdateNumber', ['n', text], false]),
    ['{}', 'AddBoolAt', [0, 'a', true], true, '{"a":true}'],
    ['{}', 'AddNullAt', [0, 'a"b'], true, '{"a\\"b":null}'],
    ['{}', 'AddNullAt', [0, 'C:\\users\\u00e9'], true, '{"C:\\\\users\\u00e9":null}'],
    ['{}', 'AddObjectAt', [0, 'a'], true, '{"a":{}}'],
    ['{}', 'AddArrayAt', [0, 'a'], true, '{"a":[]}'],
    ['{"a":1}', 'AddObjectCopyAt', [0, 'b', object('{"x\\u0041":[1,{"y":"\\t"}]}')], true,
      '{"b":{"x\\u0041":[1,{"y":"\\t"}]},"a":1}'],
    ['{}', 'AppendArrayCopy', ['b', array('[1,"2",[true]]')], true, '{"b":[1,"2",[true]]}'],
    ['{"a":1}', 'AppendString', ['a', 'é'], true, '{"a":1,"a":"é"}'],
    [two, 'StringAt', [1], 'x"\n'],
    [two, 'StringAt', [2], null],
    [two, 'IntAt', [0], 1],
    ['{"a":"TRUE"}', 'BoolAt', [0], true],
    ['{"a":"null"}', 'IsNullAt', [0], true],
    ['{"a":[1],"b":{}}', 'TypeAt', [1], 3],
    [two, 'TypeAt', [2], -1],
    [two, 'IndexOf', ['b'], 1],
    ['{"\\u0061":1}', 'NameAt', [0], 'a'],
    ['{"a":1,"C:\\\\new":2}', 'IndexOf', ['C:\\new'], 1],
    ['{"C:\\\\new":2}', 'IntOf', ['C:\\new'], 2],
    ['{"a":{"b":1}}', 'SetStringAt', [0, 's'], true, '{"a":"s"}'],
    ['{"a":1}', 'SetNumberAt', [0, '1,000,5'], true, '{"a":1.000.5}'],
    ['{"a":1}', 'SetNullAt', [1], false],
    ['{"a":1,"b":2,"a":3}', 'Delete', ['a'], true, '{"b":2,"a":3}'],
    [two, 'DeleteAt', [99], false],
    ['{"a":1,"b":2,"c":3}', 'MoveMember', [0, -1], true, '{"b":2,"c":3,"a":1}'],
    ['{"a":1,"b":2,"c":3}', 'MoveMember', [2, 0], true, '{"c":3,"a":1,"b":2}'],
    ['{"a":1,"b":2}', 'Swap', [0, 1], true, '{"b":2,"a":1}'],
    ['{"a":1}', 'Rename', ['a', 'z'], true, '{"z":1}'],
    ['{"a":1}', 'RenameAt', [1, 'z'], false],
  ]);
});

test('JsonObject reaches values by path, and makes what is missing', () => {
  const list = '{"a":[1,{"b":"x"},[2]]}';
  check(object, [
    [list, 'StringOf', ['a[1].b'], 'x'],
    [list, 'StringOf', ['a'], '[1,{"b":"x"},[2]]'],
    [list, 'StringOf', ['a[1]'], null],
    [list, 'IntOf', ['a[2][0]'], 2],
    ['{"at":1735689600000}', 'IntOf', ['at'], 1735689600000],
    [list, 'HasMember', ['a[3]'], false],
    [list, 'JsonTypeOf', ['a[1]'], 3],
    [list, 'JsonTypeOf', ['b'], -1],
    [list, 'SizeOfArray', ['a'], 3],
    [list, 'SizeOfArray', ['a[1]'], -1],
    ['{"a.b":{"c":1}}', 'IntOf', ['"a.b".c'], 1],
    ['{"a":{"b":1}}', 'IntOf', [' .a..b'], 1],
    ['{}', 'UpdateString', ['a.b[0].c', 'x"'], true, '{"a":{"b":[{"c":"x\\""}]}}'],
    ['{"a":[]}', 'UpdateInt', ['a[5]', 1e12], true, '{"a":[1000000000000]}'],
    ['{"a":"s"}', 'UpdateInt', ['a.x', 1], false],
    ['{"a":{}}', 'SetBoolOf', ['a', true], false],
    ['{"a":[1]}', 'UpdateNull', ['a'], true, '{"a":null}'],
    ['{}', 'UpdateNumber', ['n', '1,000,5'], true, '{"n":1.000,5}'],
    ['{"a":[1,2]}', 'UpdateNewArray', ['a'], true, '{"a":[]}'],
    ['{"a":{"b":1}}', 'UpdateNewArray', ['a'], false],
    ['{"a":{"b":1}}', 'UpdateNewObject', ['a'], true],
    ['{"a":[5]}', 'UpdateNewObject', ['a[0]'], true, '{"a":[{}]}'],
    ['{}', 'UpdateBd', ['d', 'hex', bytes('01ff')], true, '{"d":"01FF"}'],
    ['{}', 'UpdateBd', ['d', 'nothing', bytes('01ff')], false],
    ['{}', 'UpdateSb', ['d', builder('é')], true, '{"d":"é"}'],
  ]);

  const json = object('{"items":[{"id":1},{"id":2}],"cfg":{"x":"1"}}');
  json.I = 1;
  assert.strictEqual(json.IntOf('items[i].id'), 2);
  json.PathPrefix = ' cfg. ';
  assert.ok(json.UpdateString('y', '2'));
  json.PathPrefix = '';
  json.DelimiterChar = '/';
  assert.strictEqual(json.StringOf('cfg/y'), '2');
  assert.strictEqual(json.StringOf('cfg/z'), null);
  assert.match(json.LastErrorText, /JSON member not found\.\s+memberName: z\s+jsonPath2: z/);

  const data = new quarvel.BinData();
  assert.ok(object('{"d":"AQI\\/"}').BytesOf('d', ' base64 ', data));
  assert.strictEqual(data.GetEncoded('hex'), '01023F');
  const date = new quarvel.QvDateTime();
  assert.ok(object('{"d":"2026-12-23T10:00:00Z"}').DateOf('d', date));
  assert.strictEqual(date.GetAsUnixTime(false), Date.UTC(2026, 11, 23, 10) / 1000);
  const fields = new quarvel.DtObj();
  assert.ok(array('["2026-12-23T10:00:00Z"]').DtAt(0, false, fields));
  assert.deepStrictEqual([fields.Year, fields.Hour, fields.Utc], [2026, 10, true]);
});

test('JsonArray reads, changes and finds its elements', () => {
  const mixed = '[1,"a\\n",true,null,{"n":"v"},[2]]';
  check(array, [
    [undefined, 'AddStringAt', [-1, 'x"'], true, '["x\\""]'],
    ['[1,2]', 'AddIntAt', [0, 3], true, '[3,1,2]'],
    ['[1,2]', 'AddObjectCopyAt', [-5, object('{"a":1}')], true, '[1,2,{"a":1}]'],
    ['[1]', 'AppendArrayItems', [array(mixed)], true, '[1,' + mixed.slice(1)],
    [mixed, 'StringAt', [1], 'a\n'],
    [mixed, 'StringAt', [4], '{"n":"v"}'],
    [mixed, 'StringAt', [6], null],
    [mixed, 'TypeAt', [5], 4],
    [mixed, 'TypeAt', [-1], -1],
    [mixed, 'BoolAt', [2], true],
    [mixed, 'FindString', ['A*', false], 1],
    [mixed, 'FindObject', ['n', 'v', true], 4],
    [mixed, 'FindObject', ['n', 'w', true], -1],
    ['[[1],{}]', 'SetIntAt', [0, 5], true, '[5,{}]'],
    ['[[1],{}]', 'SetStringAt', [1, 'x'], false],
    ['[1,2,3]', 'Swap', [0, 2], true, '[3,2,1]'],
    ['[1,2,3]', 'DeleteAt', [3], false],
    ['[1,2]', 'Clear', [], undefined, '[]'],
  ]);
  const cutOff = object('{"a":[1],"b":"x');
  assert.deepStrictEqual([cutOff.TypeAt(1), cutOff.JsonTypeOf('b'), cutOff.HasMember('b')], [-1, -1, false]);
  const whole = new quarvel.JsonObject();
  assert.ok(whole.AppendObjectCopy('c', cutOff));
  assert.strictEqual(whole.Emit(), '{"c":{"a":[1]}}');
  const failed = new quarvel.JsonArray();
  assert.strictEqual(failed.Load('{"a":1}'), false);
  assert.match(failed.LastErrorText, /Unable to get array at index 0\./);
});

test('a text that is cut off gives what it has, and false', () => {
  for (const [make, whole, read] of [
    [quarvel.JsonObject, '{"paid":true,"list":[{"a":1},{"b":["x",12]}]} ', (json) => json.BoolOf('paid')],
    [quarvel.JsonArray, '[5,{"a":[1,2]},"x",12] ', (json) => json.IntAt(0) === 5],
  ])
    for (let size = whole.length; size > 12; --size) {
      const json = new make();
      assert.equal(json.Load(whole.slice(0, size)), size >= whole.length - 1, whole.slice(0, size));
      assert.ok(read(json));
    }
  const numbers = new quarvel.JsonArray();
  assert.deepEqual([numbers.Load('[1,23'), numbers.Emit()], [false, '[1,23]']);
  const json = new quarvel.JsonObject();
  for (const [text, place] of [['{"a":1,"list":[{},{"total":12', 'list[1].total'], ['{"a":{"b":"c', 'a.b'], ['{"a":1', 'a']]) {
    assert.equal(json.LoadSb(builder(text)), false);
    assert.ok(json.LastErrorText.includes(`endsIn: ${place}\r\n`), json.LastErrorText);
  }
});

test('handles share a document and outlive their nodes', () => {
  const json = object('{"list":[{"v":1},{"v":2}],"o":{"p":{}}}');
  const list = json.ArrayOf('list');
  const second = list.ObjectAt(1);
  const inner = json.ObjectOf('o');
  assert.ok(list.AddNullAt(0)); // the handles find their nodes wherever those move
  assert.ok(second.UpdateInt('v', 3));
  assert.ok(inner.AppendObjectCopy('self', inner));
  assert.strictEqual(json.Emit(), '{"list":[null,{"v":1},{"v":3}],"o":{"p":{},"self":{"p":{}}}}');
  assert.strictEqual(second.GetDocRoot().Size, 2);

  assert.ok(json.Delete('list'));
  assert.strictEqual(list.Size, 0);
  assert.strictEqual(second.UpdateInt('v', 4), false);
  assert.match(second.LastErrorText, /Unable to lock my JSON object\./);
  second.Load('{"own":1}');
  assert.strictEqual(json.Emit(), '{"o":{"p":{},"self":{"p":{}}}}');
  assert.strictEqual(second.Emit(), '{"own":1}');

  const copy = inner.Clone();
  inner.Clear();
  assert.strictEqual(copy.Size, 2);
  assert.strictEqual(json.FindObjectWithMember('o').Emit(), '{"o":{}}');
});

test('JsonObject loads from everywhere and emits to everywhere', () => {
  const directory = fs.mkdtempSync(path.join(os.tmpdir(), 'json-'));
  const file = path.join(directory, 'a.json');
  try {
    const json = object('{"a":[1,{}],"b":"{$name}","c":""}');
    assert.ok(json.WriteFile(file));
    assert.deepStrictEqual(JSON.parse(fs.readFileSync(file)), { a: [1, {}], b: '{$name}', c: '' });
    const other = new quarvel.JsonObject();
    assert.ok(other.Load(file)); // a path
    assert.strictEqual(other.Emit(), json.Emit());
    assert.ok(other.LoadSb(builder(file))); // a text
    assert.strictEqual(other.Emit(), '{}');
    assert.strictEqual(other.LoadFile(file + 'x'), false);
    fs.writeFileSync(file, '\uFEFF{"é":1}', 'utf16le');
    assert.ok(other.LoadFile(file));
    assert.strictEqual(other.Emit(), '{"é":1}');

    json.EmitCompact = false;
    json.EmitCrLf = false;
    assert.deepStrictEqual(JSON.parse(json.Emit()), { a: [1, {}], b: '{$name}', c: '' });
    assert.ok(!json.Emit().includes('\r') && json.Emit().includes('\n'));
    // Indentation doesn't make a large document of a small one.
    const deep = Object.assign(object(`{"a":${'['.repeat(60)}${'1,'.repeat(3e5)}1${']'.repeat(60)}}`), { EmitCompact: false });
    assert.ok(deep.Emit().length < 2e7);
    const values = new quarvel.Hashtable();
    values.AddStr('name', 'x"y');
    json.EmitCompact = true;
    assert.strictEqual(json.EmitWithSubs(values, true), '{"a":[1,{}],"b":"x\\"y"}');
    values.AddStr('n', '1,"admin":true');
    values.AddStr('m', '-1.5e3');
    assert.strictEqual(object('{"a":"{$i.n}","b":"{$i.m}"}').EmitWithSubs(values, false), '{"a":"1,\\"admin\\":true","b":-1.5e3}');
    const sb = builder('> ');
    assert.ok(object('{"a":1}').EmitSb(sb));
    assert.strictEqual(sb.GetAsString(), '> {"a":1}');

    assert.ok(json.Predefine('template'));
    assert.ok(other.LoadPredefined('template'));
    assert.strictEqual(other.Size, 3);
    assert.strictEqual(other.LoadPredefined('nothing'), false);
    other.LowerCaseNames = true;
    other.Load('{"Name":1}');
    assert.strictEqual(other.Emit(), '{"name":1}');
  } finally {
    fs.rmSync(directory, { recursive: true });
  }
});

test('a search in vain says so', () => {
  const json = object('{"a":[1]}'), list = json.ArrayOf('a');
  for (const [place, look] of [[json, () => json.IndexOf('b')], [json, () => json.SizeOfArray('b')], [json, () => json.TypeAt(7)],
    [list, () => list.FindString('x', true)], [list, () => list.FindObject('x', 'y', true)], [list, () => list.TypeAt(7)]])
    assert.deepStrictEqual([look(), place.LastMethodSuccess], [-1, false]);
});

test('records are found by a member, and removed', () => {
  const text = '{"r":[7,{"id":"a1","n":1},{"x":0},{"id":"b2","n":2},{"id":"a3","n":3}]}';
  const json = object(text);
  assert.strictEqual(json.FindRecord('r', 'id', 'a*', true).Emit(), '{"id":"a1","n":1}');
  assert.strictEqual(json.FindRecordString('r', 'id', 'B2', false, 'n'), '2');
  assert.strictEqual(json.FindRecordString('r', 'id', 'B2', true, 'n'), null);
  assert.strictEqual(json.DeleteRecords('r', 'id', 'a*', true), 2);
  assert.strictEqual(json.Emit(), '{"r":[7,{"x":0},{"id":"b2","n":2}]}');
  assert.strictEqual(json.DeleteRecords('r[0]', 'id', '*', true), 0);
  assert.match(json.LastErrorText, /Path did not end at a JSON array\./);
});

test('Firebase events keep a copy up to date', () => {
  const event = (where, data) => JSON.stringify({ path: where, data });
  const base = '{"b":{"c":1,"e":2}}';
  check(object, [
    [base, 'FirebaseApplyEvent', ['keep-alive', 'null'], true],
    [base, 'FirebaseApplyEvent', ['put', event('/', { a: 1 })], true, '{"a":1}'],
    [base, 'FirebaseApplyEvent', ['Put', event('/b/c', 5)], true, '{"b":{"c":5,"e":2}}'],
    [base, 'FirebaseApplyEvent', ['put', event('/b/c', null)], true, '{"b":{"e":2}}'],
    [base, 'FirebaseApplyEvent', ['put', event('/b', ['x', 1])], true, '{"b":["x",1]}'],
    [base, 'FirebaseApplyEvent', ['put', event('/b', 1.5e-9)], true, '{"b":1.5e-9}'],
    [base, 'FirebaseApplyEvent', ['patch', event('/b', { d: [3], c: { x: 1 } })], true,
      '{"b":{"c":{"x":1},"e":2,"d":[3]}}'],
    [base, 'FirebaseApplyEvent', ['patch', event('/new/one', { d: 3 })], true, '{"b":{"c":1,"e":2},"new":{"one":{"d":3}}}'],
    [base, 'FirebaseApplyEvent', ['Patch', event('/b', {})], false],
    ['{}', 'FirebasePut', ['/a', 'say "x"'], true, '{"a":"say \\"x\\""}'],
    ['{}', 'FirebasePut', ['/a', '-1.5'], true, '{"a":-1.5}'],
    ['{}', 'FirebasePut', ['/a', '2026-01-05'], true, '{"a":"2026-01-05"}'],
    ['{}', 'FirebasePut', ['/a', '007'], true, '{"a":"007"}'],
    ['{}', 'FirebasePut', ['/a', '1e3'], true, '{"a":"1e3"}'],
    ['{}', 'FirebasePatch', ['/', '[1,2]'], false],
    ['{}', 'FirebasePut', ['/a', '"x","b":"\\n"'], true, '{"a":"x\\",\\"b\\":\\"\\n"}'],
    ['{}', 'FirebasePut', ['/a', '"x'], true, '{"a":"\\"x"}'],
    ['{"é":1}', 'FirebasePatch', ['/', '{"\\u00e9":2}'], true, '{"é":2}'],
  ]);
  const store = object('{}');
  for (const text of ['"quoted" text', '{no object}', '  blanks  ', '"'])
    assert.ok(store.FirebaseApplyEvent('put', event('/a', text)) && store.StringOf('a') === text, text);
  const json = object(base);
  json.FirebasePut('/b/c', '2');
  assert.strictEqual(json.IntOf('b.c'), 2);
});

test('hostile depth fails cleanly', () => {
  const deep = object('{"a":' + '['.repeat(1e6));
  assert.strictEqual(deep.Emit(), null);
  assert.strictEqual(object('{}').AppendObjectCopy('x', deep), false);
});

test('valid text keeps its meaning, and no text does harm', () => {
  let seed = 7;
  const random = (n) => (seed = (seed * 48271) % 2147483647) % n;
  const pick = (all) => all[random(all.length)];
  const text = () => Array.from({ length: random(5) }, () => pick(['a', '"', '\\', '\n', 'é', '😀', '\u0001', '{', ']', '.', '/'])).join('');
  const value = (depth) => {
    const kind = random(depth ? 8 : 6);
    if (kind === 6) return Array.from({ length: random(4) }, () => value(depth - 1));
    if (kind === 7) return Object.fromEntries(Array.from({ length: random(4) }, () => [text(), value(depth - 1)]));
    return [text(), random(1000) - 500, random(99) / 7, true, null, 1e300][kind];
  };
  for (let round = 0; round < 300; ++round) {
    const original = { v: value(4), w: value(2) };
    const source = JSON.stringify(original, null, pick([0, 2]));
    const json = object(source);
    json.EmitCompact = random(2) === 1;
    assert.deepStrictEqual(JSON.parse(json.Emit()), original, source);
    const copy = new quarvel.JsonObject();
    copy.AppendObjectCopy('c', json);
    assert.deepStrictEqual(JSON.parse(copy.Emit()).c, original, source);

    const at = random(source.length), damaged = source.slice(0, at) + pick(['', '"', '{', '[', '\\', ',', '}', '\0']) + source.slice(at + random(3));
    const hostile = object(damaged);
    hostile.Emit();
    const where = Array.from({ length: 1 + random(6) }, () => pick(['v', 'w', '.', '[0]', '[', ']', '"', '\\', ' ', '[-1]'])).join('');
    hostile.StringOf(where);
    hostile.UpdateString(where, 'x');
    hostile.UpdateNewObject(where);
    hostile.FirebasePut(where.replaceAll('.', '/'), pick(['null', '{"a":1}', '"']));
    hostile.Emit();
  }
});

test('members are found though their names are written with escapes', () => {
  for (const others of [0, 300]) {
    const json = object('{' + Array.from({ length: others }, (_, i) => `"n${i}":0,`).join('') + '"gr\\u00f6\\u00dfe":1}');
    for (let i = 0; i < 10; ++i) assert.equal(json.StringOf('größe'), '1');
    assert.ok(json.UpdateInt('größe', 2));
    assert.equal(json.Size, others + 1);
    assert.equal(json.StringOf('grosse'), null);
  }
});

test('members of a large object are found after any change', () => {
  const json = new quarvel.JsonObject(), names = Array.from({ length: 300 }, (_, i) => `k${i}`);
  names.forEach((name, i) => json.UpdateInt(name, i));
  const found = () => names.every((name, i) => json.IndexOf(name) === i && json.NameAt(i) === name) && json.IndexOf('none') === -1;
  assert.ok(found() && found());
  const changes = [
    () => json.Rename('k7', 'seven') && (names[7] = 'seven'),
    () => json.MoveMember(250, 2) && names.splice(2, 0, ...names.splice(250, 1)),
    () => json.Swap(1, 299) && ([names[1], names[299]] = [names[299], names[1]]),
    () => json.AddIntAt(0, 'first', 1) && names.unshift('first'),
    () => json.AddIntAt(-1, 'last', 1) && names.push('last'),
    () => json.Delete('k100') && names.splice(names.indexOf('k100'), 1),
  ];
  for (const change of changes) assert.ok(change() && found() && found() && found() && found(), String(change));

  // Of two members with one name the first is found.
  assert.ok(json.AppendInt('k5', 0) && found());
  for (const name of ['k9', 'k5']) {
    assert.ok(json.Delete(name));
    names.splice(names.indexOf(name), 1);
    assert.ok(found() && found() && found());
    assert.equal(json.IndexOf('k5'), name === 'k5' ? names.length : names.indexOf('k5'));
  }
});
