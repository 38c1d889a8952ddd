'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { after, test } = require('node:test');
const { StringArray, Xml, Xmp } = require('../..');

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'xmp-'));
after(() => fs.rmSync(folder, { recursive: true }));

const list = (...texts) => texts.reduce((all, text) => (all.Append(text), all), new StringArray());
const packetOf = (title) =>
  `<?xpacket begin='' id='W5M0'?>\n<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="r"><rdf:Description rdf:about="" ` +
  `xmlns:dc="d" dc:format="f"><dc:title>${title}</dc:title></rdf:Description></rdf:RDF></x:xmpmeta>\n   \n<?xpacket end='w'?>`;
const xmpName = 'http://ns.adobe.com/xap/1.0/\0';

// The smallest images that have what is looked at, with data in which every marker may occur.
const segment = (marker, data) => Buffer.concat([Buffer.from([0xff, marker, (data.length + 2) >> 8, (data.length + 2) & 255]), Buffer.from(data)]);
const exif = segment(0xe1, 'Exif\0\0II*\0 camera'), scan = Buffer.from('ffda000301ffd8ffe1000277ffd9', 'hex');
const jpeg = (...packets) =>
  Buffer.concat([Buffer.from([0xff, 0xd8]), exif, ...packets.map((packet) => segment(0xe1, xmpName + packet)), segment(0xdb, 'tables'), scan]);

// One strip, one packet for each directory, and a tag that only its maker understands.
function tiff(little, ...packets) {
  const bytes = Buffer.alloc(8 + packets.length * 2000);
  const put16 = (value, at) => (little ? bytes.writeUInt16LE(value, at) : bytes.writeUInt16BE(value, at));
  const put32 = (value, at) => (little ? bytes.writeUInt32LE(value, at) : bytes.writeUInt32BE(value, at));
  bytes.write(little ? 'II' : 'MM');
  put16(42, 2);
  put32(8, 4);
  packets.forEach((packet, i) => {
    const at = 8 + i * 2000, pixels = at + 1000, text = at + 1200;
    const entries = [[256, 3, 1, little ? 7 : 7 << 16], [273, 4, 1, pixels], [279, 4, 1, 100], [40000, 4, 1, pixels + 50]];
    if (packet !== null) entries.splice(3, 0, [700, 1, Buffer.byteLength(packet), text]);
    put16(entries.length, at);
    entries.forEach(([tag, type, count, value], k) => {
      put16(tag, at + 2 + k * 12);
      put16(type, at + 4 + k * 12);
      put32(count, at + 6 + k * 12);
      put32(value, at + 10 + k * 12);
    });
    put32(i + 1 < packets.length ? at + 2000 : 0, at + 2 + entries.length * 12);
    bytes.fill('pixels', pixels, pixels + 100);
    if (packet !== null) bytes.write(packet, text);
  });
  return bytes;
}

const load = (bytes, type) => {
  const xmp = new Xmp();
  assert.ok(xmp.LoadFromBuffer(bytes, type), xmp.LastErrorText);
  return xmp;
};
const titles = (bytes, type) => {
  const xmp = load(bytes, type);
  return Array.from({ length: xmp.NumEmbedded }, (_, i) => xmp.GetSimpleStr(xmp.GetEmbedded(i), 'dc:title'));
};

test('Xmp edits simple properties, arrays and structures', () => {
  const xmp = new Xmp(), doc = xmp.NewXmp();
  assert.ok(xmp.AddSimpleStr(doc, 'dc:title', 'A < B') && xmp.AddSimpleInt(doc, 'xmp:Rating', 4));
  assert.ok(xmp.AddArray(doc, 'rdf:SEQ', 'dc:creator', list('Zoë', 'R&D')) && xmp.AddSimpleStr(doc, 'dc:creator', 'third'));
  assert.ok(xmp.AddStructProp(doc, 'xmpMM:DerivedFrom', 'stRef:documentID', 'one'));
  xmp.StructInnerDescrip = false;
  assert.ok(xmp.AddStructProp(doc, 'xmpMM:RenditionOf', 'stRef:instanceID', 'two'));
  xmp.AddNsMapping('xmlns:my', 'urn:my');
  xmp.AddNsMapping('dc', 'urn:other'); // known prefixes stay what they are
  assert.ok(xmp.AddSimpleStr(doc, 'my:note', 'n'));
  doc.EmitCompact = true;
  assert.equal(doc.GetXml().replace(/^.*?<rdf:RDF[^>]*>/s, ''), [
    '<rdf:Description rdf:about="" xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:title>A &lt; B</dc:title>',
    '<dc:creator><rdf:Seq><rdf:li>Zoë</rdf:li><rdf:li>R&amp;D</rdf:li><rdf:li>third</rdf:li></rdf:Seq></dc:creator></rdf:Description>',
    '<rdf:Description rdf:about="" xmlns:xmp="http://ns.adobe.com/xap/1.0/"><xmp:Rating>4</xmp:Rating></rdf:Description>',
    '<rdf:Description rdf:about="" xmlns:xmpMM="http://ns.adobe.com/xap/1.0/mm/"><xmpMM:DerivedFrom>',
    '<rdf:Description xmlns:stRef="http://ns.adobe.com/xap/1.0/sType/ResourceRef#"><stRef:documentID>one</stRef:documentID></rdf:Description>',
    '</xmpMM:DerivedFrom><xmpMM:RenditionOf rdf:parseType="Resource" xmlns:stRef="http://ns.adobe.com/xap/1.0/sType/ResourceRef#">',
    '<stRef:instanceID>two</stRef:instanceID></xmpMM:RenditionOf></rdf:Description>',
    '<rdf:Description rdf:about="" xmlns:my="urn:my"><my:note>n</my:note></rdf:Description></rdf:RDF></x:xmpmeta>',
  ].join(''));

  const creators = xmp.GetArray(doc, 'dc:creator');
  assert.deepEqual(Array.from({ length: creators.Count }, (_, i) => creators.GetString(i)), ['Zoë', 'R&D', 'third']);
  assert.deepEqual([xmp.GetSimpleInt(doc, 'xmp:Rating'), xmp.GetSimpleStr(doc, 'dc:title')], [4, 'A < B']);
  assert.equal(xmp.GetStructPropNames(doc, 'xmpMM:RenditionOf').GetString(0), 'stRef:instanceID');
  assert.equal(xmp.GetStructValue(doc, 'xmpMM:DerivedFrom', 'stRef:documentID'), 'one');
  assert.equal(xmp.GetProperty(doc, 'dc:title').Content, 'A < B');

  assert.ok(xmp.RemoveStructProp(doc, 'xmpMM:DerivedFrom', 'stRef:documentID'));
  assert.equal(xmp.GetStructValue(doc, 'xmpMM:DerivedFrom', 'stRef:documentID'), null);
  assert.ok(xmp.RemoveArray(doc, 'dc:creator') && xmp.RemoveSimple(doc, 'dc:title') && xmp.RemoveStruct(doc, 'xmpMM:RenditionOf'));
  assert.doesNotMatch(doc.GetXml(), /dc:|RenditionOf/);
  assert.equal(xmp.GetSimpleInt(doc, 'xmp:None'), -1);
  assert.deepEqual([xmp.LastMethodSuccess, /No prop name or attribute exists\./.test(xmp.LastErrorText)], [false, true]);

  // Properties may be attributes of their description, which stays while it has any.
  const other = new Xml();
  other.LoadXml(packetOf('t').match(/<x:.*meta>/s)[0]);
  assert.ok(xmp.AddSimpleStr(other, 'dc:format', 'g') && xmp.RemoveSimple(other, 'dc:title'));
  assert.equal(xmp.GetSimpleStr(other, 'dc:format'), 'g');
  assert.ok(xmp.RemoveSimple(other, 'dc:format'));
  assert.equal(xmp.GetSimpleStr(other, 'dc:format'), null);

  // So may the fields of a structure, which has no others then; and prefixes may be declared further up.
  other.LoadXml('<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="r" xmlns:a="a" xmlns:s="s"><rdf:Description rdf:about="" a:note="n"><a:from s:id="1" s:of="2"/></rdf:Description></rdf:RDF></x:xmpmeta>');
  assert.deepEqual([xmp.GetStructValue(other, 'a:from', 's:id'), xmp.GetStructPropNames(other, 'a:from').Count], ['1', 2]);
  assert.ok(xmp.AddStructProp(other, 'a:from', 's:id', '3') && xmp.AddStructProp(other, 'a:from', 's:new', '4') && xmp.RemoveStructProp(other, 'a:from', 's:of'));
  assert.ok(xmp.AddArray(other, 'bag', 'a:note', list('m')));
  other.EmitCompact = true;
  assert.match(other.GetXml(), /<rdf:Description rdf:about=""><a:from s:id="3" s:new="4"\/><a:note><rdf:Bag><rdf:li>m<\/rdf:li><\/rdf:Bag><\/a:note><\/rdf:Description><\/rdf:RDF>/);
});

test('Xmp rewrites, adds and removes the packets of a JPEG, and nothing else', () => {
  const xmp = load(jpeg(packetOf('one'), packetOf('two')), 'JPG');
  assert.ok(xmp.AddSimpleStr(xmp.GetEmbedded(1), 'dc:title', 'changed'));
  assert.ok(xmp.RemoveEmbedded(0));
  assert.deepEqual([xmp.NumEmbedded, xmp.GetSimpleStr(xmp.GetEmbedded(0), 'dc:title')], [2, 'one']);
  assert.deepEqual(xmp.SaveToBuffer(), jpeg(packetOf('changed')));

  const added = xmp.NewXmp();
  assert.ok(xmp.Append(added) && xmp.AddSimpleStr(added, 'dc:title', 'added later'));
  const withAdded = xmp.SaveToBuffer();
  assert.deepEqual(titles(withAdded, 'jpg'), ['changed', 'added later']);
  assert.ok(withAdded.includes(exif) && withAdded.subarray(-scan.length).equals(scan));
  assert.match(String(withAdded), /<\/x:xmpmeta>( {100}\n){40}<\?xpacket end='w'\?>/);
  const more = Buffer.concat([segment(0xe2, 'MPF\0where more images are, from here'), scan]);
  const several = load(Buffer.concat([withAdded.subarray(0, -scan.length), more]), 'jpg');
  assert.ok(several.Append(added));
  assert.deepEqual(several.SaveToBuffer().subarray(-more.length), more);
  assert.ok(xmp.RemoveAllEmbedded());
  assert.deepEqual(xmp.SaveToBuffer(), jpeg());

  const file = path.join(folder, 'photo.jpg'), original = jpeg(packetOf('small'));
  fs.writeFileSync(file, original);
  assert.ok(xmp.LoadAppFile(file) && xmp.AddSimpleStr(xmp.GetEmbedded(0), 'dc:title', 'x'.repeat(66_000)));
  assert.equal(xmp.SaveAppFile(file), false);
  assert.match(xmp.LastErrorText, /New XMP segment is too large\. {2}JPG segments are 64K maximum\./);
  assert.deepEqual(fs.readFileSync(file), original);
  assert.ok(xmp.AddSimpleStr(xmp.GetEmbedded(0), 'dc:title', 'fits') && xmp.SaveAppFile(file));
  assert.deepEqual(fs.readFileSync(file), jpeg(packetOf('fits')));

  // What a save did to the image counts for the next one.
  fs.writeFileSync(file, jpeg(packetOf('one'), packetOf('two'), packetOf('three')));
  assert.ok(xmp.LoadAppFile(file) && xmp.RemoveEmbedded(0) && xmp.Append(added));
  for (let i = 0; i < 2; ++i) {
    assert.ok(xmp.SaveAppFile(file));
    assert.deepEqual(titles(fs.readFileSync(file), 'jpg'), ['two', 'three', 'added later']);
  }
  assert.ok(xmp.RemoveEmbedded(2) && xmp.SaveAppFile(file));
  assert.deepEqual(titles(fs.readFileSync(file), 'jpg'), ['two', 'added later']);
});

test('Xmp removes what goes on outside a packet with it', () => {
  const app1 = (text) => Buffer.concat([Buffer.from([0xFF, 0xE1, text.length + 2 >> 8, text.length + 2 & 255]), Buffer.from(text)]);
  const extension = (signature) => app1(`http://ns.adobe.com/xmp/extension/\0${signature}\0\0\0\x09\0\0\0\0<long/>..`);
  const [gone, stays] = ['A', 'B'].map((letter) => letter.repeat(32));
  const image = jpeg(packetOf(gone), packetOf(stays));
  const end = image.length - scan.length;
  const whole = Buffer.concat([image.subarray(0, end), extension(gone), extension(stays), image.subarray(end)]);
  const xmp = load(whole, 'jpg');
  assert.ok(xmp.RemoveEmbedded(0));
  const out = xmp.SaveToBuffer();
  assert.deepEqual([out.includes(gone), out.indexOf(extension(stays)) > 0], [false, true]);
});

test('Xmp leaves all that is not a packet of a TIFF where it is', () => {
  for (const little of [true, false]) {
    const image = tiff(little, packetOf('one'), null, packetOf('three'));
    const xmp = load(image, 'whatever');
    assert.deepEqual(titles(image, 'jpg'), ['one', 'three']);
    assert.ok(xmp.AddSimpleStr(xmp.GetEmbedded(0), 'dc:title', 'y'.repeat(1000)) && xmp.RemoveEmbedded(1));
    const added = xmp.NewXmp();
    assert.ok(xmp.AddSimpleStr(added, 'dc:title', 'new') && xmp.Append(added));
    const out = xmp.SaveToBuffer();
    assert.deepEqual(titles(out, 'tif'), ['y'.repeat(1000), 'new']);
    for (let at = 1008; at < image.length; at += 2000) assert.deepEqual(out.subarray(at, at + 100), image.subarray(at, at + 100));
    assert.equal(out.includes('three'), false); // what was removed is gone

    const plain = load(tiff(little, null), 'tif');
    assert.ok(plain.Append(added));
    assert.deepEqual(titles(plain.SaveToBuffer(), 'tif'), ['new']);
  }
});

test('Xmp refuses what it cannot read or write whole', () => {
  const xmp = new Xmp(), ring = tiff(true, packetOf('one'), packetOf('two'));
  const whole = jpeg(packetOf('one')), huge = tiff(true, packetOf('one'));
  ring.writeUInt32LE(8, 2008 + 2 + 5 * 12);
  assert.deepEqual(titles(ring, 'tif'), ['one', 'two']);
  huge.writeUInt32LE(5_000_001, 8 + 6 + 3 * 12);

  for (const [bytes, type, reason] of [
    [whole, '.jpg', /Unrecognized file type/],
    [Buffer.from('no image'), 'jpg', /JPEG parse error 1c/],
    [huge, 'tif', /Invalid XMP byte count/],
  ]) {
    assert.equal(xmp.LoadFromBuffer(bytes, type), false);
    assert.match(xmp.LastErrorText, reason);
    assert.equal(xmp.SaveToBuffer().length, 0);
  }
  const png = path.join(folder, 'png.jpg');
  fs.writeFileSync(png, Buffer.from('89504E470D0A1A0AFFD8FFD9', 'hex'));
  assert.equal(xmp.LoadAppFile(png), false);
  assert.ok(xmp.LoadFromBuffer(whole.subarray(0, whole.length - scan.length - 4), 'jpg')); // cut off inside a segment
  assert.equal(xmp.NumEmbedded, 1);
  assert.equal(xmp.SaveToBuffer().length, 0);
  assert.equal(xmp.GetEmbedded(7), null);
  assert.match(xmp.LastErrorText, /No XMP at this index/);

  // Damage anywhere ends in a refusal or in an image.
  for (const image of [whole, ring]) {
    for (let i = 0; i < 3000; ++i) {
      const damaged = Buffer.from(image);
      for (let k = 0; k <= i % 3; ++k) damaged[(i * 7919 + k * 31) % (k ? 120 : image.length)] = (i * 31 + k * 85) & 255;
      if (!xmp.LoadFromBuffer(damaged, 'jpg')) continue;
      if (xmp.NumEmbedded) xmp.RemoveEmbedded(0);
      xmp.Append(xmp.NewXmp());
      const saved = xmp.SaveToBuffer();
      assert.ok(!saved.length || new Xmp().LoadFromBuffer(saved, 'jpg'), `${i}`);
    }
  }
  // Readers ask for "II" or "MM".
  const odd = tiff(true, packetOf('one'));
  odd.write('IM');
  assert.equal(load(odd, 'tif').SaveToBuffer().toString('latin1', 0, 2), 'II');
});
