'use strict';
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const test = require('node:test');
const zlib = require('node:zlib');
const quarvel = require('../..');

const load = (text) => {
  const xml = new quarvel.Xml();
  assert.ok(xml.LoadXml(text));
  xml.EmitXmlDecl = false;
  xml.EmitCompact = true;
  return xml;
};
const builder = (text = '') => {
  const sb = new quarvel.StringBuilder();
  sb.Append(text);
  return sb;
};
// What a handle stands on, in short: its tag and content.
const at = (xml) => (xml === null ? null : xml.Content === '' ? xml.Tag : `${xml.Tag}=${xml.Content}`);

// Each case: the document, the call, its result (of an object, what it stands on), and the document afterwards when it
// changes.
function check(cases) {
  for (const [text, member, args, result, after = text] of cases) {
    const xml = load(text);
    let got = xml[member](...args);
    if (got instanceof quarvel.Xml) got = at(got);
    const what = `${text} ${member}(${args.join()})`;
    assert.deepStrictEqual(got, result, what);
    assert.strictEqual(xml.GetRoot().GetXml(), after, what);
  }
}

function inFolder(use) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'quarvel-'));
  try {
    use(folder);
  } finally {
    fs.rmSync(folder, { recursive: true });
  }
}

test('Xml loads and emits documents', () => {
  const xml = new quarvel.Xml();
  assert.strictEqual(xml.GetXml(), '<?xml version="1.0" encoding="utf-8"?>\r\n<unnamed/>\r\n');
  xml.Encoding = '';
  assert.match(xml.GetXml(), /^<\?xml version="1.0"\?>\r\n/);
  assert.ok(xml.LoadXml('<!DOCTYPE a><a><b x="1 &amp; 2">é &lt;</b><c/></a>'));
  assert.strictEqual(xml.DocType, '<!DOCTYPE a>\n');
  xml.EmitXmlDecl = false;
  xml.DocType = '';
  assert.strictEqual(xml.GetXml(), '<a>\r\n    <b x="1 &amp; 2">é &lt;</b>\r\n    <c/>\r\n</a>\r\n');
  const sb = builder('x');
  xml.EmitCompact = true;
  assert.ok(xml.FirstChild().GetXmlSb(sb));
  assert.strictEqual(sb.GetAsString(), 'x<b x="1 &amp; 2">é &lt;</b>');

  const before = xml.TreeId;
  xml.EmitBom = true;
  assert.ok(xml.Clear());
  assert.deepStrictEqual([xml.Tag, xml.EmitBom, xml.TreeId > before], ['unnamed', false, true]);
  assert.ok(xml.LoadSb(builder(' <a> x </a> '), false));
  assert.strictEqual(xml.Content, ' x ');
  const bytes = new quarvel.BinData();
  bytes.AppendString('<a> é </a>', 'utf-8');
  assert.ok(xml.LoadBd(bytes, true));
  assert.strictEqual(xml.Content, 'é');

  xml.AddStyleSheet(' <?xml-stylesheet type="text/css" href="a.css"?> ');
  xml.AddStyleSheet('<?xml-stylesheet type="text/xsl" href="b.xsl"?>');
  assert.match(xml.GetXml(), /^<\?xml-stylesheet type="text\/css" href="a.css"\?>\r\n/);
  assert.deepStrictEqual([xml.RemoveStyleSheet('type', 'text/css'), xml.RemoveStyleSheet('*', '*'),
    xml.RemoveStyleSheet('*', '*')], [1, 1, 0]);
});

test('Xml reads and writes files in the charset of the document', () => inFolder((folder) => {
  const file = path.join(folder, 'a.xml');
  const xml = load('<a><b>café</b></a>');
  xml.Encoding = ' iso-8859-1 \r\n';
  xml.Standalone = true;
  xml.EmitXmlDecl = true;
  assert.deepStrictEqual([xml.Encoding, xml.Standalone], ['iso-8859-1', true]);
  assert.ok(xml.SaveXml(file));
  const saved = fs.readFileSync(file);
  assert.ok(saved.includes(Buffer.from('caf\xe9', 'latin1')));
  assert.match(saved.toString('latin1'), /^<\?xml version="1.0" encoding="iso-8859-1" standalone="yes"\?>\r\n/);
  assert.strictEqual(execFileSync('xmllint', ['--xpath', 'string(/a/b)', file]).toString().trim(), 'café');

  // Windows has characters where ISO charsets have none.
  const price = load('<a b="„5 €“"><b>5 € é</b><c><![CDATA[<€>]]></c></a>');
  Object.assign(price, { Encoding: 'iso-8859-1', EmitXmlDecl: true });
  assert.ok(price.SaveXml(file));
  const read = (path) => execFileSync('xmllint', ['--xpath', `string(${path})`, file]).toString().trim();
  assert.deepStrictEqual(['/a/@b', '/a/b', '/a/c'].map(read), ['„5 €“', '5 € é', '<€>']);
  price.Tag = '€';
  assert.ok(!price.SaveXml(file));
  fs.writeFileSync(file, saved);

  // A short text that ends like a file's name is one for LoadXml, and only there.
  const again = new quarvel.Xml();
  assert.ok(again.LoadXml(file));
  assert.strictEqual(again.GetChildContent('b'), 'café');
  assert.ok(again.LoadXmlFile2(file, false));
  assert.match(again.LastErrorText, /path: .*a\.xml[^]*Success\./);
  assert.ok(again.LoadSb(builder(file), true));
  assert.notStrictEqual(again.Tag, 'a');
  assert.ok(!again.LoadXmlFile(path.join(folder, 'missing.xml')));
  assert.match(again.LastErrorText, /Failed\./);

  // What the charset can't hold fails, and the file stays.
  xml.UpdateChildContent('b', '日本');
  const bytes = new quarvel.BinData();
  assert.ok(!xml.SaveXml(file));
  assert.ok(!xml.GetXmlBd(bytes));
  assert.deepStrictEqual([bytes.NumBytes, fs.readFileSync(file)], [0, saved]);

  for (const [charset, bom, start] of [['UTF-8', true, 'efbbbf3c'], ['utf-8', false, '3c3f78'],
    ['utf-16le', true, 'fffe3c00'], ['utf-16be', true, 'feff003c'], ['shift_jis', true, '3c3f78']]) {
    bytes.Clear();
    xml.Encoding = charset;
    xml.EmitBom = bom;
    assert.ok(xml.GetXmlBd(bytes), charset);
    assert.ok(bytes.GetEncoded('hex').toLowerCase().startsWith(start), charset);
    assert.ok(again.LoadBd(bytes, true));
    assert.strictEqual(again.GetChildContent('b'), '日本', charset);
  }
}));

test('Xml finds elements by path', () => {
  const text = '<r><a id="1"><b>x</b><b>y&amp;z</b></a><n:a id="2"><b>1.2</b></n:a><b>3</b></r>';
  const cases = [
    ['a|b[1]|*', 'y&z'], ['a|b|++|*', 'y&z'], ['a|b[1]|--|*', 'x'], ['a|b[1]|..|..|b|*', '3'], ['[2]|*', '3'], ['2|*', '3'],
    ['*:a[1]|b|*', '1.2'], ['a|{y&z}|*', 'y&z'], ['/T/b|*', '3'], ['/T/*:a|(id)', '1'], ['/T/r|a|(id', '1'],
    ['/C/b,1*|*', '1.2'], ['/C/b,y&*|..|(id)', '1'], ['/A/*:a,id,2|b|*', '1.2'], ['a|b[i]|*', 'y&z'], ['[k]|(id)', '2'],
    ['', ''], ['a|b|', ''], ['a||b|*', 'x'],
    // no such thing, and no such command
    ['a|b', null], ['b|b|*', null], ['a|b[5]|*', null], ['a[*]|*', null], ['/A/a,id|*', null], ['..|*', null],
    ['a|(no)', null], ['a|b[x]|*', null], ['9|*', null],
  ];
  const xml = load(text);
  xml.I = 1;
  xml.K = 1;
  for (const [where, result] of cases) assert.strictEqual(xml.QuarvelPath(where), result, where);
  assert.strictEqual(at(xml), 'r');
  xml.VerboseLogging = true;
  assert.strictEqual(xml.QuarvelPath('a|no|*'), null);
  assert.match(xml.LastErrorText, /No child with this tag\./);
  assert.strictEqual(xml.QuarvelPath('a|b[1]|$'), '');
  assert.strictEqual(at(xml), 'b=y&z');
});

test('Xml goes from element to element', () => {
  const text = '<r><a id="1"><b>x</b><b>y</b></a><a id="2">two<b>z</b></a><c>3</c></r>';
  check([
    [text, 'FirstChild', [], 'a'], [text, 'LastChild', [], 'c=3'], [text, 'GetParent', [], null],
    [text, 'GetRoot', [], 'r'], [text, 'GetSelf', [], 'r'], [text, 'GetChild', [1], 'a=two'],
    [text, 'GetChild', [3], null], [text, 'GetChild', [-1], null],
    [text, 'GetNthChildWithTag', ['a', 1], 'a=two'], [text, 'GetNthChildWithTag', ['a|b', 1], 'b=y'],
    [text, 'GetNthChildWithTag', ['a|b[0]', 1], 'b=x'], [text, 'GetNthChildWithTag', ['no|b', 0], null],
    [text, 'GetChildWithTag', [' c '], 'c=3'], [text, 'FindChild', ['a[1]|b'], 'b=z'],
    [text, 'GetChildExact', ['c', '3'], 'c=3'], [text, 'GetChildExact', ['*:c', '3'], null],
    [text, 'GetChildWithContent', ['3'], 'c=3'], [text, 'GetChildWithAttr', ['a', 'id', '2*'], 'a=two'],
    [text, 'GetChildWithAttr', ['a[1]', 'id', '2'], 'a=two'], [text, 'GetChildWithAttr', ['a[1]', 'id', '*'], null],
    [text, 'FindNextRecord', ['a|b', 'z'], 'a=two'], [text, 'FindNextRecord', ['a|b', 'no'], null],
    [text, 'FindNextRecord', ['a[0]', 'x'], null],
  ]);

  const xml = load(text);
  const path = [];
  for (const step of ['FirstChild2', 'NextSibling2', 'NextSibling2', 'NextSibling2', 'PreviousSibling2', 'LastChild2',
    'LastChild2', 'GetParent2', 'GetParent2', 'GetParent2']) {
    path.push([xml[step](), at(xml)].join(' '));
  }
  assert.deepStrictEqual(path, ['true a', 'true a=two', 'true c=3', 'false c=3', 'true a=two', 'true b=z', 'false b=z',
    'true a=two', 'true r', 'false r']);
  assert.deepStrictEqual([xml.GetChild2(3), xml.FindChild2('a[1]|b'), at(xml), xml.TagPath],
    [false, true, 'b=z', 'a[1]|b']);
  assert.strictEqual(xml.GetRoot2(), undefined);
  assert.deepStrictEqual([xml.GetNthChildWithTag2('a', 1), xml.TagPath], [true, 'a[1]']);

  xml.GetRoot2();
  const state = builder();
  const walked = [];
  while (xml.NextInTraversal2(state)) walked.push(at(xml));
  assert.deepStrictEqual(walked, ['a', 'b=x', 'b=y', 'a=two', 'b=z', 'c=3']);
  assert.deepStrictEqual([at(xml), state.Length], ['r', 0]);
});

test('Xml says what an element is and has', () => {
  const text = '<r n="5" t=" &lt; "><p:a>TRUE</p:a><b>-12x</b><b>False<c/></b><d x="1" y="y"/></r>';
  check([
    [text, 'NumChildrenAt', ['b[1]'], 1], [text, 'NumChildrenAt', ['no'], -1], [text, 'NumChildrenHavingTag', ['b'], 2],
    [text, 'NumChildrenHavingTag', ['*:a'], 1], [text, 'NumChildrenHavingTag', ['b[1]'], 1],
    [text, 'NumChildrenHavingTag', ['b[7]'], 0], [text, 'HasChildWithTag', ['b[1]|c'], true],
    [text, 'HasChildWithTag', ['a'], false], [text, 'HasChildWithTagAndContent', ['b', 'False'], true],
    [text, 'HasChildWithTagAndContent', ['b[1]', 'false'], false], [text, 'HasChildWithContent', ['TRUE'], true],
    [text, 'HasAttribute', ['n'], true], [text, 'HasAttribute', ['N'], false], [text, 'HasAttrWithValue', ['n', '5'], true],
    [text, 'TagEquals', ['r'], true], [text, 'TagNsEquals', [''], true], [text, 'TagUnpEquals', ['r'], true],
    [text, 'ChildContentMatches', ['b[1]', 'f*E', false], true], [text, 'ChildContentMatches', ['b[1]', 'f*E', true], false],
    [text, 'ContentMatches', ['*x', true], false], [text, 'TagIndex', ['b[1]'], 2], [text, 'TagIndex', ['no'], -1],
    [text, 'GetChildContent', ['b'], '-12x'], [text, 'GetChildContent', ['no'], null],
    [text, 'GetChildContentByIndex', [2], 'False'], [text, 'GetChildContentByIndex', [4], null],
    [text, 'GetChildTag', [0], 'p:a'], [text, 'GetChildTagByIndex', [9], ''], [text, 'GetChildIntValue', ['b'], -12],
    [text, 'GetChildIntValue', ['no'], 0], [text, 'GetChildBoolValue', ['*:a'], true],
    [text, 'GetChildBoolValue', ['b'], true], [text, 'GetChildBoolValue', ['b[1]'], false],
    [text, 'GetChildAttrValue', ['d', 'y'], 'y'], [text, 'GetChildAttrValue', ['d', 'z'], null],
    [text, 'GetAttrValue', [' t '], ' < '], [text, 'GetAttrValue', ['no'], null], [text, 'GetAttrValueInt', ['n'], 5],
    [text, 'GetAttributeName', [1], 't'], [text, 'GetAttributeName', [2], ''], [text, 'GetAttributeValue', [0], '5'],
    [text, 'GetAttributeValue', [2], null], [text, 'GetAttributeValueInt', [0], 5], [text, 'TagContent', ['*:a'], 'TRUE'],
    [text, 'TagContent', ['no'], null],
  ]);
  const xml = load('<a><ns:b>x</ns:b></a>').FirstChild();
  const names = () => [xml.Tag, xml.TagNsPrefix, xml.TagUnprefixed];
  assert.deepStrictEqual(names(), ['ns:b', 'ns', 'b']);
  xml.TagNsPrefix = 'p';
  xml.TagUnprefixed = 'c';
  assert.deepStrictEqual(names(), ['p:c', 'p', 'c']);
  xml.TagNsPrefix = '';
  assert.deepStrictEqual(names(), ['c', '', 'c']);
});

test('Xml makes and changes children', () => {
  const text = '<r><a>1</a><b/></r>';
  check([
    [text, 'NewChild', [' a|b c ', '<&'], 'b_c=<&', '<r><a>1<b_c>&lt;&amp;</b_c></a><b/></r>'],
    [text, 'NewChild', ['x[*]|y|z', ''], 'z', '<r><a>1</a><b/><x><y><z/></y></x></r>'],
    [text, 'NewChild', ['a,y', '2'], 'y=2', '<r><a>1</a><y>2</y><b/></r>'],
    [text, 'NewChild', ['*,y', '2'], 'y=2', '<r><y>2</y><a>1</a><b/></r>'],
    [text, 'NewChild2', ['9|y', '2'], false], [text, 'NewChildInt2', ['c', -2], true, '<r><a>1</a><b/><c>-2</c></r>'],
    [text, 'NewChildAfter', [0, 'c', ''], 'c', '<r><a>1</a><c/><b/></r>'],
    [text, 'NewChildAfter', [1, 'b|c', ''], 'c', '<r><a>1</a><b><c/></b></r>'],
    [text, 'NewChildBefore', [0, 'c d', ''], 'c_d', '<r><c_d/><a>1</a><b/></r>'],
    [text, 'NewChildBefore', [2, 'c', ''], 'c', '<r><a>1</a><b/><c/></r>'],
    [text, 'FindOrAddNewChild', ['a'], 'a=1'], [text, 'FindOrAddNewChild', ['b|c'], 'c', '<r><a>1</a><b><c/></b></r>'],
    [text, 'UpdateChildContent', ['b|c', '>'], undefined, '<r><a>1</a><b><c>&gt;</c></b></r>'],
    [text, 'UpdateChildContentInt', ['a', 7e9], undefined, '<r><a>7000000000</a><b/></r>'],
    [text, 'UpdateAt', ['c|d', true, 'x'], true, '<r><a>1</a><b/><c><d>x</d></c></r>'],
    [text, 'UpdateAt', ['c|d', false, 'x'], false],
    [text, 'UpdateAttrAt', ['b', false, 'x', '"'], true, '<r><a>1</a><b x="&quot;"/></r>'],
  ]);
  const xml = load(text);
  assert.ok(!xml.UpdateAt('c', false, 'x'));
  assert.match(xml.LastErrorText, /Failed\./);
});

test('Xml removes and extracts elements', () => {
  const text = '<r><a x="1">1</a><b><a>2</a><c/></b><a>3</a></r>';
  check([
    [text, 'RemoveChild', ['a'], undefined, '<r><b><a>2</a><c/></b></r>'],
    [text, 'RemoveChild', ['b|a'], undefined, '<r><a x="1">1</a><b><c/></b><a>3</a></r>'],
    [text, 'RemoveChild', ['a[1]'], undefined, '<r><a x="1">1</a><b><a>2</a><c/></b></r>'],
    [text, 'RemoveChildByIndex', [1], undefined, '<r><a x="1">1</a><a>3</a></r>'], [text, 'RemoveChildByIndex', [3], undefined],
    [text, 'RemoveChildWithContent', ['3'], undefined, '<r><a x="1">1</a><b><a>2</a><c/></b></r>'],
    [text, 'RemoveAllChildren', [], undefined, '<r/>'], [text, 'RemoveFromTree', [], undefined],
    [text, 'PruneTag', ['a'], 3, '<r><b><c/></b></r>'],
    [text, 'ExtractChildByIndex', [1], 'b', '<r><a x="1">1</a><a>3</a></r>'], [text, 'ExtractChildByIndex', [3], null],
    [text, 'ExtractChildByName', ['b|a', '', ''], 'a=2', '<r><a x="1">1</a><b><c/></b><a>3</a></r>'],
    [text, 'ExtractChildByName', ['a', 'x', '1'], 'a=1', '<r><b><a>2</a><c/></b><a>3</a></r>'],
    [text, 'ExtractChildByName', ['a[1]', 'x', ''], null],
  ]);

  // A handle inside what is removed keeps it, as a document of its own.
  const xml = load(text);
  const inner = xml.GetChildWithTag('b|c');
  xml.RemoveChild('b');
  assert.deepStrictEqual([inner.GetParent2(), inner.GetParent2()], [true, false]);
  assert.deepStrictEqual([at(inner), inner.NumChildren, inner.TreeId !== xml.TreeId], ['b', 2, true]);
  xml.RemoveChild('no|b');
  assert.match(xml.LastErrorText, /tagPath: no\|b[^]*No element found at tagPath/);
});

test('Xml moves, swaps and copies between handles', () => {
  const xml = load('<r><a>1</a><b>2</b></r>');
  const other = load('<o><x><y>3</y></x><z/></o>');
  const x = other.FirstChild();
  const y = x.FirstChild();
  assert.ok(xml.InsertChildTreeAfter(0, x));
  assert.ok(xml.InsertChildTreeBefore(0, other));
  assert.strictEqual(xml.GetXml(), '<r><o><z/></o><a>1</a><x><y>3</y></x><b>2</b></r>');
  assert.deepStrictEqual([y.GetRoot().Tag, y.TreeId === xml.TreeId], ['r', true]);
  assert.deepStrictEqual([y.AddChildTree(xml), y.AddChildTree(x), y.AddChildTree(y), xml.AddChildTree(xml)],
    [false, false, false, false]);
  assert.ok(xml.AddChildTree(y));
  assert.strictEqual(xml.GetXml(), '<r><o><z/></o><a>1</a><x/><b>2</b><y>3</y></r>');

  assert.ok(y.SwapNode(x) && y.SwapNode(y));
  assert.deepStrictEqual([at(x), at(y)], ['y=3', 'x']);
  const far = load('<f k="v"><g>5</g></f>');
  const g = far.FirstChild();
  assert.ok(x.SwapTree(far));
  assert.strictEqual(xml.GetXml(), '<r><o><z/></o><a>1</a><f k="v"><g>5</g></f><b>2</b><x/></r>');
  assert.deepStrictEqual([far.GetXml(), g.GetRoot().Tag], ['<y>3</y>', 'r']);
  assert.ok(!xml.SwapTree(g) && !g.SwapTree(xml));

  g.Copy(x);
  g.Copy(g);
  assert.strictEqual(x.GetXml().trim(), '<f k="v"><f k="v"/></f>');
  g.CopyRef(far);
  assert.strictEqual(g.GetXml(), '<y>3</y>');
  const messy = load('<R A=" x  y "> <B>\n p  q\t</B></R>');
  messy.Scrub('lowerCaseTags, lowercaseattrs; attrTrimEnds contentTrimEnds|contentTrimInside');
  assert.strictEqual(messy.GetXml(), '<r a="x  y"><b>p q</b></r>');
  const twice = load('<a><B>1</B><b>2</b></a>');
  assert.strictEqual(twice.GetNthChildWithTag('b', 0).Content, '2');
  twice.Scrub('lowercasetags');
  assert.strictEqual(twice.GetNthChildWithTag('b', 0).Content, '1');
});

test('Xml changes attributes', () => {
  const text = '<r a="1" b="2" c="3"><d a="4"/></r>';
  const tail = '><d a="4"/></r>';
  check([
    [text, 'AddAttribute', [' a ', '<"\n'], true, `<r a="1" b="2" c="3" a="&lt;&quot;&#xA;"${tail}`],
    [text, 'AddAttribute', ['1 x="', ''], true, `<r a="1" b="2" c="3" A1x=""${tail}`],
    [text, 'AddAttributeInt', ['d', -1], true, `<r a="1" b="2" c="3" d="-1"${tail}`],
    [text, 'UpdateAttribute', ['a', 'x'], true, `<r b="2" c="3" a="x"${tail}`],
    [text, 'UpdateAttributeInt', ['d', 5], true, `<r a="1" b="2" c="3" d="5"${tail}`], [text, 'UpdateAttributeInt', ['', 5], false],
    [text, 'AddOrUpdateAttribute', ['b', 'x'], true, `<r a="1" c="3" b="x"${tail}`],
    [text, 'AddOrUpdateAttributeI', ['b', 0], true, `<r a="1" c="3" b="0"${tail}`],
    [text, 'AddToAttribute', ['c', -5], true, `<r a="1" b="2" c="-2"${tail}`],
    [text, 'AddToAttribute', ['d', -5], true, `<r a="1" b="2" c="3" d="-5"${tail}`],
    ['<r n="4294967295"/>', 'AddToAttribute', ['n', -1], true, '<r n="4294967294"/>'],
    [text, 'RemoveAttribute', [' b '], true, `<r a="1" c="3"${tail}`], [text, 'RemoveAttribute', ['x'], true],
    [text, 'RemoveAllAttributes', [], true, `<r${tail}`],
    [text, 'PruneAttribute', ['a'], 2, '<r b="2" c="3"><d/></r>'],
  ]);
});

test('Xml reads and changes content', () => {
  const text = '<r>a &amp; b<n>7</n><t>x<t> y\n z</t></t></r>';
  const rest = '<n>7</n><t>x<t>y\n z</t></t></r>';
  check([
    ['<r>a &amp; b</r>', 'AppendToContent', ['<'], true, '<r>a &amp; b&lt;</r>'], ['<r>5</r>', 'AddToContent', [-7], true, '<r>-2</r>'],
    ['<r>1&#48;0</r>', 'AddToContent', [5], true, '<r>105</r>'],
    ['<r>4294967295</r>', 'AddToContent', [1], true, '<r>4294967296</r>'],
    ['<r>YWJj&#13;\nZA==</r>', 'GetBinaryContent', [false, false, ''], Buffer.from('abcd')],
    ['<r><n>7</n></r>', 'AddToChildContent', ['n', 1], true, '<r><n>8</n></r>'],
    ['<r/>', 'AddToChildContent', ['m', 1], true, '<r><m>1</m></r>'],
    ['<r/>', 'DecodeEntities', ['&lt;caf&eacute;&#33;&#x21;'], '<café!!'],
    [`<r>a &amp; b${rest}`, 'AccumulateTagContent', ['t', ''], 'x y z'],
    [`<r>a &amp; b${rest}`, 'AccumulateTagContent', ['*', 't|u'], 'a & b 7 x'],
    ['<r/>', 'BEncodeContent', ['utf-8', Buffer.from('abc')], true, '<r>=?utf-8?B?YWJj?=</r>'],
    ['<r/>', 'BEncodeContent', ['utf-8', Buffer.alloc(0)], false],
    ['<r/>', 'QEncodeContent', ['', Buffer.from('é b')], true, '<r>=?utf-8?Q?=C3=A9_b?=</r>'],
    ['<r>=?utf-8?Q?=C3=A9_b?=</r>', 'DecodeContent', [], Buffer.from('é b')],
    ['<r>a &lt; é</r>', 'DecodeContent', [], Buffer.from('a < é')],
  ]);
  const xml = load(text);
  xml.Cdata = true;
  assert.deepStrictEqual([xml.Content, xml.IsBase64, xml.GetXml().slice(0, 20)], ['a & b', false, '<r><![CDATA[a & b]]>']);
  xml.Content = 'x]]>y';
  assert.strictEqual(load(xml.GetXml()).Content, 'x]]>y');
  xml.Cdata = false;
  xml.ContentInt = -3e9;
  assert.deepStrictEqual([xml.ContentInt, xml.Content], [-3e9, '-3000000000']);
  xml.Content = 'YWJj\r\nZA==';
  assert.ok(xml.IsBase64);
});

test('Xml keeps binary content, compressed and encrypted', () => inFolder((folder) => {
  const xml = load('<r k="v"><a>é &amp; b</a><b/></r>');
  const a = xml.FirstChild();
  const data = Buffer.from('hello, hello, hello, hello '.repeat(9));
  a.SetBinaryContent(data.subarray(0, 57), false, false, '');
  assert.match(a.Content, /^\S{76}\r\n$/);
  a.SetBinaryContent(data.subarray(0, 58), false, false, '');
  assert.match(a.Content, /^\S{76}\r\n\S{4}$/);

  const file = path.join(folder, 'data');
  fs.writeFileSync(file, data);
  assert.ok(a.SetBinaryContentFromFile(file, true, true, 'pässword'));
  assert.match(a.LastErrorText, /zipFlag[^]*encryptFlag[^]*numBytes: 243[^]*Success\./);
  assert.deepStrictEqual(a.GetBinaryContent(true, true, 'pässword'), data);
  const key = crypto.createHash('md5').update('pässword').digest();
  const decipher = crypto.createDecipheriv('aes-128-cbc', key, Buffer.alloc(16));
  const plain = Buffer.concat([decipher.update(a.GetBinaryContent(false, false, '')), decipher.final()]);
  assert.deepStrictEqual(zlib.inflateRawSync(plain), data);
  assert.ok(a.SaveBinaryContent(file + '2', true, true, 'pässword'));
  assert.deepStrictEqual(fs.readFileSync(file + '2'), data);
  assert.ok(!a.SetBinaryContentFromFile(file + '3', false, false, ''));

  // What can't be read back fails, and leaves what is there.
  a.SetBinaryContent(zlib.deflateRawSync(data).subarray(0, -3), false, false, '');
  const kept = a.Content;
  assert.deepStrictEqual([a.GetBinaryContent(true, false, ''), a.LastMethodSuccess], [Buffer.alloc(0), false]);
  assert.deepStrictEqual([a.UnzipContent(), a.UnzipTree(), a.DecryptContent('x'), a.Content],
    [false, false, false, kept]);
  a.Content = 'not base64!';
  assert.deepStrictEqual([a.DecryptContent('x'), a.LastErrorText.includes('Base64 data is invalid'), a.UnzipTree()],
    [false, true, false]);

  a.Content = 'é & b';
  assert.ok(a.EncryptContent('secret'));
  assert.ok(a.IsBase64);
  assert.ok(!a.DecryptContent('wrong'));
  assert.ok(a.DecryptContent('secret\0, which ends there') && a.Content === 'é & b' && !a.Cdata);
  assert.ok(a.ZipContent() && a.IsBase64 && a.UnzipContent() && a.Content === 'é & b' && a.Cdata);
  a.Cdata = false;
  a.Content = ' é & b ';

  const before = xml.GetXml();
  assert.ok(xml.ZipTree());
  assert.deepStrictEqual([xml.NumChildren, xml.GetAttrValue('k'), at(a)], [0, 'v', 'a= é & b ']);
  xml.NewChild2('first', '');
  assert.ok(xml.UnzipTree());
  xml.RemoveChild('first');
  assert.strictEqual(xml.GetXml(), before);
}));

test('Xml searches level by level and sorts', () => {
  const text = '<r><a><b x="1">deep</b></a><b x="22">near</b><p:b>pre</p:b></r>';
  const find = (member, ...args) => {
    const xml = load(text);
    const found = [];
    for (let last = null; (last = xml[member](last, ...args)) !== null;) found.push(at(last));
    return found;
  };
  assert.deepStrictEqual(find('SearchForTag', 'b'), ['b=near', 'b=deep']);
  assert.deepStrictEqual(find('SearchForTag', '*:b'), ['b=near', 'p:b=pre', 'b=deep']);
  assert.deepStrictEqual(find('SearchForContent', 'b', '*e*'), ['b=near', 'b=deep']);
  assert.deepStrictEqual(find('SearchAllForContent', '*e*'), ['b=near', 'p:b=pre', 'b=deep']);
  assert.deepStrictEqual(find('SearchForAttribute', '*', 'x', '*2*'), ['b=near']);
  const xml = load(text);
  assert.strictEqual(at(xml.SearchForTag(null, 'r')), 'r');
  assert.strictEqual(xml.SearchForTag(load(text), 'b'), null);
  assert.deepStrictEqual([xml.SearchForTag2(null, 'p:b'), at(xml), xml.SearchForTag2(null, 'a'), at(xml)],
    [true, 'p:b=pre', false, 'p:b=pre']);

  const order = (member, ...args) => {
    const rows = load('<r><b n="2">z<k i="2">10</k></b><B n="10">y<k i="1">9</k></B><a n="1">x<k i="10">-1</k></a></r>');
    if (args[0] === 'i') rows.SortCaseInsensitive = args.shift();
    rows[member](...args);
    return [0, 1, 2].map((i) => rows.GetChildTag(i)).join('');
  };
  assert.deepStrictEqual([
    order('SortByTag', true), order('SortByTag', false), order('SortByTag', true), order('SortByContent', true),
    order('SortByAttribute', 'n', true), order('SortByAttributeInt', 'n', true), order('SortByAttributeInt', 'n', false),
    order('SortRecordsByContent', 'k', true), order('SortRecordsByContentInt', 'k', true),
    order('SortRecordsByAttribute', 'k', 'i', true)],
  ['Bab', 'baB', 'Bab', 'aBb', 'aBb', 'Bba', 'abB', 'abB', 'aBb', 'Bab']);
  const rows = load('<r><b/><a/><A/></r>');
  rows.SortCaseInsensitive = true;
  rows.SortByTag(true);
  assert.strictEqual(rows.GetXml(), '<r><a/><A/><b/></r>');
});

test('Xml gives back what it was given in a form that others read', () => {
  const document = '<?xml\nversion="1.0"?>\n<!DOCTYPE r [<!-- don\'t > --><!ENTITY x "\'>">]>\n<r>&x;</r>';
  const read = load(document);
  read.EmitXmlDecl = true;
  const text = read.GetXml();
  assert.match(text, /^<\?xml version="1.0" encoding="utf-8"\?>\r\n<!DOCTYPE r \[<!-- don't > --><!ENTITY x "'>">\]>\s*<r>&x;<\/r>/);

  // So do characters that stand there by number, and blanks beside a comment.
  const numbers = load('<r>1&#48;&#x20AC;<b>a <!-- --><![CDATA[b]]></b><b>a<!-- --> b<c/>d</b></r>');
  assert.deepStrictEqual([numbers.Content, numbers.GetChildContentByIndex(0), numbers.GetChildContentByIndex(1)], ['10€', 'a b', 'a b d']);
  assert.match(numbers.GetXml(), />1&#48;&#x20AC;</);
  assert.strictEqual(load('<?xml-stylesheet ><r>x</r>?><r>y</r>').Content, 'y');
  assert.strictEqual(load('<a><?xml-stylesheet x?>b</a>').Content, 'b');
  assert.match(load('<!DOCTYPE a [<!ENTITY co "Company">]><a owner="&co;" other="&amp;do;"/>').GetXml(), /owner="&co;" other="&amp;do;"/);
  const cut = load('<a><b>one\0 two</b><c/></a>');
  assert.deepStrictEqual([cut.GetChildContent('b'), cut.NumChildren], ['one two', 2]);

  // A name is found again in the form in which it was stored.
  const xml = load('<r/>');
  for (const value of ['1', '2']) {
    xml.UpdateAttribute('1x', value);
    xml.AddToAttribute('2 x', 1);
    xml.UpdateChildContent('first name', `a\0${value}`);
    xml.FindOrAddNewChild('last name').Content = value;
  }
  xml.EmitCompact = true;
  assert.match(xml.GetXml(), /<r A1x="2" A2x="2"><firstname>a2<\/firstname><last_name>2<\/last_name><\/r>$/);
});
