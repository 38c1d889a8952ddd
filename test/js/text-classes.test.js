'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { BinData, Csv, Hashtable, StringArray, StringBuilder, StringTable } = require('../..');

const sb = (text) => {
  const builder = new StringBuilder();
  builder.Append(text);
  return builder;
};

test('StringBuilder edits as its table says', () => {
  // text, method, arguments, result, text afterwards
  const cases = [
    ['a,b,,d', 'GetNth', [2, ',', false, false], '', 'a,b,,d'],
    ['a,b,,d', 'GetNth', [4, ',', false, false], null, 'a,b,,d'],
    ['one,"two,three",x', 'GetNth', [1, ',', true, false], 'two,three', 'one,"two,three",x'],
    ['a,b', 'SetNth', [3, 'x', ',', false, false], true, 'a,b,,x'],
    ['a/b/c', 'GetAfterFinal', ['/', true], 'c', 'a/b'],
    ['a/b/c', 'GetAfterFinal', ['#', false], 'a/b/c', 'a/b/c'],
    ['key=value', 'GetBefore', ['=', true], 'key', 'value'],
    ['xaybzcw', 'GetAfterBetween', ['a', 'b', 'c'], 'z', 'xaybzcw'],
    ['[a][b]', 'ReplaceBetween', ['[', ']', 'a', 'x'], 2, '[x][b]'],
    ['<b>1</b>', 'ReplaceAllBetween', ['<b>', '</b>', '2', true], true, '2'],
    ['1\n2\n3\n', 'LastNLines', [1, true], '', '1\n2\n3\n'],
    ['1\n2\n3', 'LastNLines', [2, true], '2\r\n3', '1\n2\n3'],
    ['\n3', 'LastNLines', [2, false], '\n3', '\n3'],
    ['a😀é漢', 'GetRange', [1, 3, false], '😀é', 'a😀é漢'],
    ['a😀é漢', 'GetRange', [1, 3, true], '😀é', 'a漢'],
    ['a😀é漢', 'GetRange', [2, 2, false], 'é', 'a😀é漢'],
    ['a😀é漢', 'Shorten', [2], true, 'a😀'],
    ['a😀', 'Shorten', [1], true, 'a'],
    ['élan Élan', 'ReplaceNoCase', ['ÉLAN', 'x'], 2, 'x x'],
    ['cat catalog', 'ReplaceWord', ['cat', 'dog'], 1, 'dog catalog'],
    ['&lt;&eacute;&le;&#128512;&amp;lt;', 'EntityDecode', [], true, '<é≤😀&lt;'],
    ['é', 'Encode', ['base64', 'utf-8'], true, 'w6k='],
    ['w6k=', 'Decode', ['base64', 'utf-8'], true, 'é'],
    ['x', 'DecodeAndAppend', ['6Q==', 'base64', 'iso-8859-1'], true, 'xé'],
    ['bücher', 'PunyEncode', [], true, 'bcher-kva'],
    ['  a \r\n b ', 'TrimInsideSpaces', [], true, ' a b '],
    ['a\nb\r\nc\rd', 'ToCRLF', [], true, 'a\r\nb\r\nc\r\nd'],
    ['ŻÓŁTY', 'ToLowercase', [], true, 'żółty'],
    ['Hello', 'Obfuscate', [], undefined, 'SsV8bGG='],
    ['3=czFcvmQcGd', 'Unobfuscate', [], undefined, 'password'],
  ];
  for (const [text, method, args, result, after] of cases) {
    const builder = sb(text);
    assert.deepEqual([method, builder[method](...args), builder.GetAsString()], [method, result, after]);
  }
  const builder = sb('QUJD');
  assert.ok(builder.IsBase64);
  builder.IntValue = -5;
  assert.deepEqual([builder.GetAsString(), builder.Length, builder.IntValue], ['-5', 2, -5]);

  const fields = sb('a,"b;c",d');
  const read = (i, delimiter, quotes) => fields.GetNth(i, delimiter, quotes, false);
  assert.deepEqual([read(2, ',', true), read(1, ',', true), read(1, ';', false)], ['d', 'b;c', 'c",d']);
  fields.Prepend('x,');
  assert.deepEqual([read(2, ',', true), read(3, ',', true), read(4, ',', true)], ['b;c', 'd', null]);
});

test('BinData holds, finds and gives bytes', () => {
  const data = new BinData();
  assert.ok(data.AppendEncoded('4142 43', 'hex') && data.AppendInt2(0x12345, true) && data.AppendInt4(-2, false));
  assert.equal(data.GetEncoded('hex'), '4142434523FFFFFFFE');
  assert.deepEqual([data.GetInt4(5, false), data.GetUInt4(5, false), data.GetUInt2(3, true), data.GetInt2(8, true)], [-2, 4294967294, 0x2345, 0]);
  assert.ok(data.AppendString('é€', 'windows-1252') && data.AppendPadded('ab', 'utf-8', true, 5));
  for (const length of [1, 2 ** 60]) assert.equal(data.AppendPadded('ab', 'utf-8', true, length), false);
  assert.equal(data.FindString('€', 0, 'windows-1252'), 10);
  assert.equal(data.GetTextChunk(9, 2, 'windows-1252'), 'é€');
  assert.deepEqual(data.GetBinaryChunk(11, -1), Buffer.from('ab   '));
  assert.equal(data.GetBinaryChunk(16, 1).length, 0);
  assert.equal(data.LastMethodSuccess, false);
  assert.ok(data.RemoveChunk(3, 100) && data.AppendBd(data));
  assert.equal(String(data.GetBinary()), 'ABCABC');
  assert.equal(data.GetEncodedChunk(1, 2, 'base64'), 'QkM=');
  const text = new StringBuilder();
  assert.ok(text.AppendBd(data, 'utf-8', 2, 0) && data.GetEncodedSb('base64url', text));
  assert.equal(text.GetAsString(), 'CABCQUJDQUJD');
  assert.ok(data.SecureClear());
  assert.equal(data.NumBytes, 0);
  assert.ok(text.SetString('key=') && data.GetEncodedSb('base64url', text));
  assert.equal(text.GetAsString(), 'key=');

  data.AppendEncoded('1B2849312032093318', 'hex');
  assert.equal(data.GetString('iso-2022-jp').slice(0, 5), 'ｱ ｲ\tｳ');
  data.Clear();
  data.AppendEncoded('FF464646464646', 'hex');
  const same = new BinData();
  assert.ok(same.AppendEncoded(data.GetEncoded('qp'), 'qp'));
  assert.equal(same.GetEncoded('hex'), 'FF464646464646');
});

test('StringArray keeps its strings through a save and a load', () => {
  const strings = new StringArray(), again = new StringArray(), third = new StringArray();
  for (const text of ['  lead', 'b\nc', 'é', '', '']) strings.Append(text);
  assert.equal(strings.GetString(1), 'b\r\nc');
  assert.ok(again.AppendSerialized(strings.Serialize()));
  assert.deepEqual([again.Count, again.GetString(1), again.LastString()], [5, 'b\r\nc', '']);
  again.RemoveAt(1);
  third.LoadFromText(again.SaveToText());
  assert.deepEqual([third.Count, third.GetString(0)], [4, '  lead']);
  third.Unique = true;
  third.Union(strings);
  assert.equal(third.Count, 5);
  third.Subtract(again);
  assert.deepEqual([third.Count, third.Pop(), third.Pop()], [1, 'b\r\nc', null]);
  strings.Subtract(strings);
  assert.equal(strings.Count, 0);
  for (const text of ['ab', 'Ab', 'ab']) strings.Append(text);
  assert.equal(strings.FindFirstMatch('A*', 0), 1);
  strings.RemoveAt(0);
  assert.ok(strings.Contains('ab'));
  strings.Remove('ab');
  assert.ok(!strings.Contains('ab'));
  assert.equal(strings.GetString(9), null);

  const once = new StringArray();
  once.Unique = true;
  for (const text of ['a', 'b', 'a']) once.Append(text);
  assert.equal(once.Pop(), 'b');
  assert.ok(once.Append('b') && once.Append('a') && once.ReplaceAt(0, 'c') && once.Append('a'));
  assert.equal(once.SaveToText(), 'c\r\nb\r\na');
});

test('lists are saved and loaded in charsets', () => {
  const directory = fs.mkdtempSync(path.join(os.tmpdir(), 'lists-')), file = path.join(directory, 'new', 'list');
  try {
    const strings = new StringArray();
    strings.LoadFromText('é\n☃');
    assert.ok(strings.SaveToFile(file)); // its directory comes with it
    assert.ok(strings.SaveToFile2(file, 'bom-utf-8'));
    assert.equal(fs.readFileSync(file, 'utf8'), '\uFEFFé\r\n☃');
    assert.equal(strings.SaveToFile2(file, 'iso-8859-1'), false);
    assert.match(strings.LastErrorText, /charset: iso-8859-1\s+The text has characters that the charset lacks\./);
    const same = new StringTable();
    same.Append('☃');
    assert.equal(same.SaveToFile('iso-8859-1', true, file), false);
    assert.match(same.LastErrorText, /charset lacks/);
    assert.equal(fs.readFileSync(file, 'utf8'), '\uFEFFé\r\n☃');
    // maximum line length, text, entries
    for (const [most, text, entries] of [[4, 'abcdef\n', ['abc', 'def', '']], [5, 'ab\r\nc', ['ab', 'c']], [2, 'éa', ['é', 'a']],
      [9, Buffer.from('\uFEFFé\r\nb', 'utf16le'), ['é', 'b']], [9, 'a\n\0\0\0\nb', ['a', '\0\0\0', 'b']],
      [9, 'a\0\nb', ['a\0', 'b']]]) {
      const table = new StringTable();
      fs.writeFileSync(file, text);
      assert.ok(table.AppendFromFile(most, 'utf-8', file));
      assert.deepEqual(Array.from({ length: table.Count }, (_, i) => table.StringAt(i)), entries);
    }
  } finally {
    fs.rmSync(directory, { recursive: true });
  }
});

test('StringTable and Hashtable', () => {
  const table = new StringTable(), map = new Hashtable(), other = new Hashtable();
  assert.ok(table.SplitAndAppend('a|"b|c"||  -42', '|', true, false));
  assert.deepEqual([table.Count, table.StringAt(1), table.StringAt(2), table.IntAt(3), table.StringAt(9)], [4, '"b|c"', '', -42, '']);
  table.Sort(false, true);
  assert.equal(table.GetStrings(0, 2, false), 'a\n"b|c"\n');
  assert.equal(table.GetStrings(4, 0, false), null);
  assert.ok(map.AddQueryParams('a=1&b=x%20y&c&a=2&%C3%A9=+%26&=none'));
  assert.ok(map.AddInt('n', -5e9));
  assert.deepEqual(['a', 'b', 'c', 'é', 'n', 'zz'].map((k) => map.LookupStr(k)), ['2', 'x y', '', ' &', '-5000000000', null]);
  assert.equal(other.GetKeys(table), false);
  table.Clear();
  assert.ok(map.GetKeys(table));
  assert.equal(table.Count, 6);
  const xml = new StringBuilder();
  assert.ok(map.ToXmlSb(xml));
  assert.match(xml.GetAsString(), /^<\?xml version="1.0" encoding="utf-8"\?>\r\n<hashtable>\r\n[^]*<e><k>é<\/k><v> &amp;<\/v><\/e>\r\n/);
  assert.ok(other.AddFromXmlSb(xml) && !other.AddFromXmlSb(sb('a < b')));
  assert.deepEqual(['b', 'c', 'é', 'zz'].map((k) => other.LookupStr(k)), ['x y', '', ' &', null]);
  assert.ok(other.AddFromXmlSb(sb('<h><e><k>a\0</k><v>1</v></e><e><k>b</k><v>2</v></e></h>')));
  assert.equal(other.LookupStr('b'), '2');
});

test('Csv writes what reads back equal', () => {
  const csv = new Csv();
  const cells = ['a', 'x,y', 'say "hi"', 'two\nlines', '', ' b ', 'back\\slash', '"', ';;;;;;;;;;;;', ',,,,,,,,,,,,,,'];
  for (const settings of [{}, { EscapeBackslash: true }, { Delimiter: ';' }, { EnableQuotes: false, EscapeBackslash: true }]) {
    const table = Object.assign(new Csv(), settings), again = Object.assign(new Csv(), settings);
    cells.forEach((cell, i) => assert.ok(table.SetCell(0, i, cell)));
    assert.ok(again.LoadFromString(table.SaveToString()));
    for (const one of [table, again]) assert.deepEqual(cells.map((_, i) => one.GetCell(0, i)), cells);
  }
  csv.LoadFromString('a,"cut off');
  assert.ok(csv.SetCell(0, 2, 'new'));
  assert.deepEqual([0, 1, 2].map((i) => csv.GetCell(0, i)), ['a', 'cut off', 'new']);
  csv.LoadFromString('a,b\r\n1,"open\r\nrest');
  assert.equal(csv.SaveToString(), 'a,b\r\n1,"open\r\nrest');
  csv.EnableQuotes = false;
  assert.equal(csv.SetCell(0, 0, 'x,y'), false);
  assert.equal(csv.SetCell(2 ** 31 - 1, 0, 'x'), false);

  const list = new Csv(), listAgain = new Csv(), column = ['', 'a', '', 'b'];
  column.forEach((cell, row) => list.SetCell(row, 0, cell));
  assert.equal(list.SaveToString(), ',\r\na\r\n""\r\nb\r\n');
  listAgain.LoadFromString(list.SaveToString());
  assert.deepEqual(column.map((_, row) => listAgain.GetCell(row, 0)), column);

  // In the middle of a cell, a quote is text, but for that of ="0123", which keeps spreadsheets from counting.
  list.LoadFromString('pipe,12" wide,="05"\nTV,"55"" flat, new",499');
  assert.deepEqual([0, 1].map((row) => [1, 2].map((i) => list.GetCell(row, i))), [['12" wide', '=05'], ['55" flat, new', '499']]);

  const named = new Csv();
  named.LoadFromString('id,"name; title; town"\n1,x');
  assert.deepEqual([named.Delimiter, named.GetCell(1, 1)], [',', 'x']);
  named.HasColumnNames = true;
  named.LoadFromString('id;name\r\n2;Zoë\r\n10;adam\r\n\r\n');
  assert.deepEqual([named.NumRows, named.NumColumns, named.Delimiter, named.GetCellByName(1, 'name')], [2, 2, ';', 'adam']);
  assert.ok(named.SortByColumn('name', true, false));
  assert.ok(named.SetColumnName(0, 'key') && named.DeleteColumnByName('name'));
  assert.equal(named.SaveToString(), 'key\r\n10\r\n2\r\n');
  assert.equal(named.GetCellByName(0, 'id'), null);
  assert.match(named.LastErrorText, /Column not found\./);
  named.UncommonOptions = 'quotedcells';
  assert.equal(named.SaveToString(), 'key\r\n"10"\r\n"2"\r\n');
});

test('Csv and Python read each other', () => {
  let seed = 11;
  const random = (n) => (seed = (seed * 48271) % 2147483647) % n;
  const pieces = ['a', ',', '"', '""', '\n', '\r\n', ' ', 'é', '😀', ';', '\\', '\t', '1.5'];
  const rows = Array.from({ length: 300 }, () =>
    ['x', ...Array.from({ length: 1 + random(5) }, () => Array.from({ length: random(6) }, () => pieces[random(pieces.length)]).join(''))]);
  const run = (script, input) => {
    const { stdout, stderr } = spawnSync('python3', ['-c', script], { input, env: { ...process.env, LD_PRELOAD: '' }, maxBuffer: 1 << 26 });
    assert.equal(String(stderr), '');
    return String(stdout);
  };
  const csv = new Csv();
  csv.Delimiter = ',';
  rows.forEach((row, i) => row.forEach((cell, k) => assert.ok(csv.SetCell(i, k, cell))));
  for (const options of ['', 'QuotedCells']) {
    csv.UncommonOptions = options;
    const read = run('import csv,io,json,sys\nprint(json.dumps(list(csv.reader(io.StringIO(sys.stdin.buffer.read().decode(), newline="")))))', csv.SaveToString());
    assert.deepEqual(JSON.parse(read), rows);
  }
  const written = run('import csv,io,json,sys\no=io.StringIO(newline="")\ncsv.writer(o).writerows(json.load(sys.stdin))\nsys.stdout.buffer.write(o.getvalue().encode())', JSON.stringify(rows));
  assert.ok(csv.LoadFromString(written));
  assert.deepEqual(rows.map((_, i) => Array.from({ length: csv.GetNumCols(i) }, (_, k) => csv.GetCell(i, k))), rows);
});

test('long texts are decoded where the host has them', () => {
  const bytes = Buffer.from(Array.from({ length: 1500000 }, (_, i) => i * i + (i >> 8)));
  const given = new BinData();
  given.AppendBinary(bytes);
  for (const encoding of ['base64', 'base64url', 'modBase64', 'base32', 'hex', 'quoted-printable', 'url', 'uu', 'decList', 'ascii85']) {
    const text = Buffer.from(given.GetEncoded(encoding)).toString('latin1');  // a text without a zero byte behind it
    const read = new BinData();
    assert.ok(read.AppendEncoded(text, encoding), encoding);
    assert.ok(read.GetBinary().equals(bytes), encoding);
  }
  const accents = Buffer.alloc(1 << 21, 0xe9).toString('latin1'), read = new BinData();
  assert.ok(read.AppendEncoded(accents, 'ansi'));
  assert.ok(read.GetBinary().equals(Buffer.from(accents)));
});
