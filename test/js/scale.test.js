'use strict';

// Each of these once took minutes: its time grew with the square of the size.

const { test } = require('node:test');
const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const { createPublicKey } = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { deflateSync } = require('node:zlib');
const { BinData, Cert, Compression, Csv, Dkim, Email, JsonArray, JsonObject, MessageSet, Mime, Pdf, PrivateKey, PublicKey, StringArray, StringBuilder, Vedor2, Xml, XmlDSig, XmlDSigGen, Xmp } = require('../..');
const { makePdf, page, pages } = require('./pdfs.js');
const { certificate } = require('./servers.js');

const count = 60000, times = (work) => { for (let i = 0; i < count; i++) work(i); };
const cases = {
  'building XML by numbered paths': () => {
    const xml = new Xml();
    times((i) => (xml.UpdateChildContent(`item[${i}]|name`, `n${i}`), xml.UpdateChildContent(`item[${i}]|price`, '1')));
    let seen = 0;
    for (let i = 0; i < xml.NumChildrenHavingTag('item'); i++) seen += xml.GetNthChildWithTag('item', i).NumChildren;
    assert.equal(seen, 2 * count);
    xml.GetNthChildWithTag('item', 3).Tag = 'other';
    assert.equal(xml.NumChildrenHavingTag('item'), count - 1);
    assert.equal(xml.GetNthChildWithTag('item', 3).GetChildContent('name'), 'n4');
    xml.NewChild2('item', '');
    assert.equal(xml.NumChildrenHavingTag('item'), count);
    xml.RemoveChild('other');
    assert.equal(xml.NumChildrenHavingTag('item'), count);
  },
  'XML with many document types that end nowhere': () => {
    assert.ok(new Xml().LoadXml(`${'<!DOCTYPE a [<?x >>'.repeat(3 * count)}<a/>`));
  },
  'writing XML with many entities and references': () => {
    const xml = new Xml();
    assert.ok(xml.LoadXml(`<!DOCTYPE a [${'<!ENTITY b "">'.repeat(count)}]><a c="${'&amp;d;'.repeat(count)}"/>`));
    assert.ok(xml.GetXml().includes('&amp;d;"/>'));
  },
  'finding XML elements one by one that stand in each other': () => {
    const xml = new Xml();
    assert.ok(xml.LoadXml('<a>'.repeat(3 * count)));
    let found = null, seen = 0;
    while ((found = xml.SearchForTag(found, 'a'))) seen++;
    assert.equal(seen, 3 * count);
  },
  'the attributes of an XML element one by one': () => {
    const xml = new Xml();
    assert.ok(xml.LoadXml(`<a ${Array.from({ length: count }, (_, i) => `x${i}="${i}"`).join(' ')}/>`));
    for (let i = 0; i < xml.NumAttributes; i++) if (xml.GetAttributeName(i) !== `x${i}` || xml.GetAttributeValueInt(i) !== i) assert.fail(i);
  },
  'XML children of many tags': () => {
    const xml = new Xml();
    times((i) => xml.UpdateChildContent(`t${i}`, String(i)));
    times((i) => { if (xml.GetChildContent(`t${i}`) !== String(i)) assert.fail(i); });
    assert.equal(xml.NumChildren, count);

    // What is remembered of tags holds through every change.
    const few = new Xml(), model = [];  // tag and content
    const changes = [
      (i) => (few.NewChild2(`t${i % 150}`, `${i}`), model.push([`t${i % 150}`, `${i}`])),
      (i) => (few.InsertChildTreeBefore(i % 100, made(i)), model.splice(i % 100, 0, [`t${i % 150}`, `${i}`])),
      (i) => (few.RemoveChildByIndex(i % 100), model.splice(i % 100, 1)),
      (i) => (few.GetChild(i % 100).Tag = `t${i * 7 % 150}`, model[i % 100][0] = `t${i * 7 % 150}`),
      (i) => (few.SortByContent(i % 2 === 0), model.sort(([, a], [, b]) => (a < b ? -1 : 1) * (i % 2 ? -1 : 1))),
    ];
    const made = (i) => { const child = new Xml(); child.Tag = `t${i % 150}`; child.Content = `${i}`; return child; };
    for (let i = 0; i < 300; i++) changes[0](i);
    for (let i = 300; i < 700; i++) {
      changes[i * 7919 % 97 % changes.length](i);
      for (let k = 0; k < 40; k++) {
        const tag = `t${(i + k * 11) % 160}`, wanted = model.find(([one]) => one === tag);
        if (few.GetChildContent(tag) !== (wanted ? wanted[1] : null)) assert.fail(`${tag} after change ${i}`);
      }
    }
  },
  'the fields of a structure in XMP': () => {
    const xml = new Xml(), fields = Array.from({ length: count }, (_, i) => `a:x${i}="b"`).join(' ');
    assert.ok(xml.LoadXml(`<x xmlns:rdf="r"><rdf:RDF><rdf:Description xmlns:a="u"><a:s><rdf:Description ${fields}/></a:s></rdf:Description></rdf:RDF></x>`));
    assert.equal(new Xmp().GetStructPropNames(xml, 'a:s').Count, count);
  },
  'the names of many columns': () => {
    const csv = Object.assign(new Csv(), { HasColumnNames: true });
    assert.ok(csv.LoadFromString(`${Array.from({ length: count }, (_, i) => `c${i}`).join()}\r\n1`));
    for (let i = 0; i < csv.NumColumns; i++) if (csv.GetColumnName(i) !== `c${i}` || !csv.SetCell(0, 0, 'a')) assert.fail(i);
  },
  'a JSON array at its front': () => {
    const array = new JsonArray();
    times((i) => array.AddIntAt(0, i));
    assert.deepEqual([array.IntAt(0), array.IntAt(count - 1)], [count - 1, 0]);
    times(() => array.DeleteAt(0));
    assert.equal(array.Size, 0);
  },
  'deleting JSON members one by one': () => {
    const orders = [[count, (i) => i], [count, (i) => count - 1 - i], [10000, (i) => i * 7919 % 10000]];
    for (const [size, which] of orders) {
      const object = new JsonObject();
      for (let i = 0; i < size; i++) object.UpdateInt(`m${i}`, i);
      for (let i = 0; i < size; i++) {
        const name = `m${which(i)}`, next = `m${which(i + 1)}`;
        if (!object.Delete(name) || object.HasMember(name)) assert.fail(name);
        if (i % 1000 === 0) assert.equal(object.IntOf(next), which(i + 1));
      }
      assert.equal(object.Size, 0);
    }
  },
  'names that a stranger chose to fall into one bucket': () => {
    // Either half of each pair leads to one value of the hash that the C++ library has.
    const pairs = [
      'iS0ifXFx iFWPydS6oi8ybnxM, aJilfONm kfW9uZxVlR44ho8O, WGigF7j0 m9GhTLtTszZYf2Vx, 9KIRMnVQ NXuPRk6UNxYev4lJ, y0iAWuB2 GDRdHimggjeY96Qk',
      'pe4Djvpa 3vKUTCqS54NNLJwc, gjpDGyGe kgOl5FCrA3zKdTUQ, PkLqxLcR oaebtqJrqBS8HzB5, hSiDo5UE Ml1LbPB5wByQwnzK, RGU5t43K 5kixvOQXoOBYz9lK',
      'P5TJKzJp 4IxuyBDQRGJFe0kF, RCGQ8hbk toTESE98X44iAsJD, HM1NtSkk gPOB0lsvZeP0U6vT, LPGbSwcb 7oj3ZIJ9EbxDi3Hn, Hx1BiOSd y1tFcPZ6qDNmcHYp',
      'wYhvcQum 60i3LqaSQqzdSxcm, VpKeYp79 y6LQLCEbzhx9eZRI',
    ].join(', ').split(', ').map((pair) => pair.split(' '));
    const names = pairs.reduce((all, [a, b]) => all.flatMap((name) => [`${name}${a}somename`, name + b]), ['']);
    const object = new JsonObject();
    assert.ok(object.Load(`{${names.map((name, i) => `"${name}":${i}`).join()}}`));
    for (let i = 0; i < names.length; i += 99) if (object.IntOf(names[i]) !== i) assert.fail(i);
  },
  'PDF objects whose numbers were chosen to fall into one bucket': () => {
    const kids = Array.from({ length: 170000 }, (_, i) => i * 172933).map((key) => `${Math.floor(key / 65536)} ${key % 65536} R`);
    const catalog = '%PDF-1.4\n1 0 obj\n<</Type/Catalog/Pages 2 0 R>>\nendobj\n', pages = `2 0 obj\n<</Type/Pages/Kids[${kids.join(' ')}]>>\nendobj\n`;
    const places = ['0000000000 65535 f ', '0000000009 00000 n ', `${catalog.length}`.padStart(10, '0') + ' 00000 n '].join('\n'), file = new BinData(), pdf = new Pdf();
    file.AppendString(`${catalog}${pages}xref\n0 3\n${places}\ntrailer\n<</Size 3/Root 1 0 R>>\nstartxref\n${catalog.length + pages.length}\n%%EOF`, 'utf-8');
    assert.ok(pdf.LoadBd(file), pdf.LastErrorText);
    assert.equal(pdf.NumPages, 0);
  },
  'PDF pages and object streams whose numbers were chosen to fall into one bucket, and that are looked for again and again': () => {
    const chosen = Array.from({ length: 42000 }, (_, i) => (i + 1) * 42043), again = 700000, first = 1.8e9, places = [], kids = [];
    let text = '%PDF-1.5\n';
    const place = (kind, where) => places.push(kind, where >> 24, where >> 16, where >> 8, where, 0, 0);
    const put = (number, content) => (place(1, text.length), text += `${number} 0 obj\n${content}\nendobj\n`);
    for (const number of chosen) put(number, '<</Type/Pages/Kids[]>>');
    for (let i = 0; i < again; i++) (place(2, chosen[i] ?? chosen[0]), kids.push(`${first + i} 0 R`));
    put(1, '<</Type/Catalog/Pages 2 0 R>>');
    put(2, `<</Type/Pages/Kids[${chosen.map((number) => `${number} 0 R`).join(' ')} ${`${chosen[0]} 0 R `.repeat(again)} ${kids.join(' ')} 3 0 R]>>`);
    put(3, '<</Type/Page>>');  // behind all others
    const start = text.length, index = `${chosen.map((number) => `${number} 1`).join(' ')} ${first} ${again} 1 3`;
    put(4, `<</Type/XRef/Size ${first + again}/Index[${index}]/W[1 4 2]/Root 1 0 R/Length ${places.length}>>\nstream\n${Buffer.from(places).toString('latin1')}\nendstream`);
    const file = new BinData(), pdf = new Pdf();
    file.AppendBinary(Buffer.from(`${text}startxref\n${start}\n%%EOF`, 'latin1'));
    assert.ok(pdf.LoadBd(file), pdf.LastErrorText);
    assert.equal(pdf.NumPages, 1);
  },
  'a PDF of some kilobytes that names long objects a million times': () => {
    const again = (number) => `[${`${number} 0 R `.repeat(1e6)}]`, long = `<<${'/a 0'.repeat(3e5)}/Type/Page/Annots 5 0 R>>`;
    const packed = ['<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[3 0 R]>>/DSS<</Certs 6 0 R>>>>', '<</Type/Pages/Kids 5 0 R>>', '<</T(a)/Kids 5 0 R>>', long, again(4), again(7)];
    let text = '%PDF-1.5\n', places = [], at = 0;
    const put = (number, entries, data) => {
      const bytes = deflateSync(data);
      places.push(1, 0, text.length >> 8, text.length, 0);
      text += `${number} 0 obj\n<<${entries}/Filter/FlateDecode/Length ${bytes.length}>>\nstream\n${bytes.toString('latin1')}\nendstream\nendobj\n`;
    };
    const index = packed.map((object, i) => (places.push(2, 0, 0, 8, i), at += object.length, `${i + 1} ${at - object.length} `)).join('');
    put(7, '', Buffer.alloc(2000));
    put(8, `/Type/ObjStm/N ${packed.length}/First ${index.length}`, index + packed.join(''));
    const start = text.length;
    put(9, '/Type/XRef/Size 10/Index[1 9]/W[1 3 1]/Root 1 0 R', Buffer.from([...places, 1, 0, start >> 8, start, 0]));
    const file = new BinData(), pdf = new Pdf(), cert = new Cert(), key = new PrivateKey();
    file.AppendBinary(Buffer.from(`${text}startxref\n${start}\n%%EOF`, 'latin1'));
    // What is found until then is not all, and must not pass for it.
    assert.equal(pdf.LoadBd(file), false);
    assert.equal(pdf.NumPages, 0);
    assert.equal(pdf.GetDss(new JsonObject()), false);
    cert.LoadPem(fs.readFileSync(certificate('server-ec.pem'), 'utf8'));
    key.LoadPem(fs.readFileSync(certificate('server-ec.key'), 'utf8'));
    pdf.SetSigningCert2(cert, key);
    assert.equal(pdf.SignPdf(new JsonObject(), '/dev/null'), false);
    assert.match(pdf.LastErrorText, /names its objects too often/);
  },
  'a PDF whose long arrays stand in one another': () => {
    const file = new BinData(), pdf = new Pdf(), arrays = '['.repeat(45) + `${'/'.repeat(999e3)}]`.repeat(45);
    file.AppendBinary(makePdf(['<</Type/Catalog/Pages 2 0 R/DSS<</VRI 4 0 R>>>>', pages, page, arrays]));
    assert.ok(pdf.LoadBd(file), pdf.LastErrorText);
    assert.ok(pdf.GetDss(new JsonObject()), pdf.LastErrorText.slice(-1000));
    // A report that ends in the middle of an object is none.
    file.Clear();
    file.AppendBinary(makePdf([`<</Type/Catalog/Pages 2 0 R/DSS<</VRI<</A[${'4 0 R '.repeat(200)}]>>>>>>`, pages, page, `[(${'a'.repeat(1.3e6)})]`]));
    assert.ok(pdf.LoadBd(file), pdf.LastErrorText);
    assert.equal(pdf.GetDss(new JsonObject()), false);
    assert.match(pdf.LastErrorText, /names its objects too often/);
  },
  'a PDF that names a broken dictionary, an encrypted array or a long font again and again': () => {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'scale-')), plain = path.join(folder, 'plain.pdf'), locked = path.join(folder, 'locked.pdf');
    const form = `<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[${Array.from({ length: 400 }, (_, i) => `${i + 5} 0 R`).join(' ')}]>>>>`;
    const write = (object, kids) => fs.writeFileSync(plain, makePdf([form, pages, page, object, ...Array(400).fill(`<</T(a)/Kids ${kids}>>`)]));
    write(`<<${'//'.repeat(3e5)}/a>>`, `[${'4 0 R '.repeat(1000)}]`);
    assert.equal(new Pdf().LoadFile(plain), false);
    write(`[${'(a)'.repeat(5e5)}]`, '4 0 R');
    execFileSync('qpdf', ['--allow-weak-crypto', '--object-streams=disable', '--encrypt', '', 'owner', '128', '--use-aes=n', '--', plain, locked]);
    assert.equal(new Pdf().LoadFile(locked), false);
    const fonts = `<</Type/Page/Parent 2 0 R/Resources<</Font<<${'/F 4 0 R'.repeat(90)}>>>>>>`, pdf = new Pdf();
    fs.writeFileSync(plain, makePdf(['<</Type/Catalog/Pages 2 0 R>>', pages, fonts, `<</A(${'\x01'.repeat(3e6)})>>`]));
    assert.ok(pdf.LoadFile(plain));
    assert.match(pdf.LastErrorText, /Success/);
    fs.rmSync(folder, { recursive: true });
  },
  'a mail of many text files': () => {
    const file = '--x\r\nContent-Type: text/csv\r\nContent-Disposition: inline; filename=a\r\n\r\n1\r\n';
    assert.ok(new Email().SetFromMimeText(`Content-Type: multipart/mixed; boundary=x\r\n\r\n${file.repeat(8 * count)}--x--\r\n`));
  },
  'reading one part of a mail after the other': () => {
    const mail = new Email(), parts = ['application/x', 'message/rfc822'].map((type) => `--x\r\nContent-Type: ${type}\r\n\r\nSubject: a\r\n\r\n`);
    assert.ok(mail.SetFromMimeText(`Content-Type: multipart/mixed; boundary=x\r\n\r\n${parts.join('').repeat(count)}--x--\r\n`));
    for (let i = 0; i < mail.NumAttachments; i++) if (mail.GetAttachmentSize(i) !== 12) assert.fail(i);
    for (let i = 0; i < mail.NumAttachedMessages; i++) if (mail.GetAttachedMessage(i).Subject !== 'a') assert.fail(i);
    assert.deepEqual([mail.NumAttachments, mail.NumAttachedMessages], [count, count]);
    assert.ok(mail.DropSingleAttachment(0));
    mail.RemoveAttachedMessage(0);
    assert.deepEqual([mail.NumAttachments, mail.NumAttachedMessages], [count - 1, count - 1]);
    const texts = Array.from({ length: count }, (_, i) => `--x\r\nContent-Type: text/x${i}\r\n\r\na${i}\r\n`).join('');
    assert.ok(mail.SetFromMimeText(`Content-Type: multipart/alternative; boundary=x\r\n\r\n${texts}--x--\r\n`));
    for (let i = 0; i < mail.NumAlternatives; i++) if (mail.GetAlternativeBody(i) !== `a${i}`) assert.fail(i);
    const header = new Mime();
    assert.ok(header.LoadMime(`${'a: b\r\n'.repeat(count)}\r\n`));
    for (let i = 0; i < header.NumHeaderFields; i++) if (header.GetHeaderFieldName(i) !== 'a') assert.fail(i);
  },
  'a signed mail with many header fields': () => {
    const mime = new Mime(), cert = new Cert(), key = new PrivateKey(), mail = new Email();
    cert.LoadPem(fs.readFileSync(certificate('client.pem'), 'utf8'));
    key.LoadPem(fs.readFileSync(certificate('client.key'), 'utf8'));
    assert.ok(mime.LoadMime(`${Array.from({ length: count }, (_, i) => `x${i}: a\r\n`).join('')}\r\ntext`) && mime.ConvertToSignedPk(cert, key));
    assert.ok(mail.SetFromMimeText(mime.GetMime()));
    assert.ok(mail.NumHeaderFields >= count && mail.GetHeaderField('x7') === 'a');
  },
  'a DKIM signature of many tags over fields of many names': () => {
    const dkim = Object.assign(new Dkim(), { DkimDomain: 'a.test', DkimSelector: 'b' }), key = new PrivateKey(), mail = new BinData();
    const pem = fs.readFileSync(certificate('client.key'), 'utf8'), shared = createPublicKey(pem).export({ type: 'spki', format: 'pem' });
    assert.ok(key.LoadPem(pem) && dkim.SetDkimPrivateKey(key) && dkim.LoadPublicKey('b', 'a.test', shared));
    const names = Array.from({ length: count }, (_, i) => `x${i}`);
    dkim.DkimHeaders = ['from', ...names].join(':');
    mail.AppendString(`From: a@a.test\r\n${names.map((name) => `${name}: a\r\n`).join('')}\r\n`, 'utf-8');
    assert.ok(dkim.DkimSign(mail) && dkim.DkimVerify(0, mail), dkim.LastErrorText.slice(-1000));
    const text = mail.GetString('utf-8').replace('v=1;', `v=1${';'.repeat(10 * count)}`);
    mail.Clear();
    mail.AppendString(text, 'utf-8');
    assert.equal(dkim.DkimVerify(0, mail), false);
  },
  'building a text of lines in another script': () => {
    const mail = new Email();
    times((i) => mail.AppendToBody(`${i} Größe\n`));
    assert.ok(mail.Body.endsWith('\r\n59999 Größe\r\n'));
    assert.equal(mail.Charset, 'iso-8859-1');
  },
  'message ids in any order': () => {
    const set = new MessageSet(), known = new Set();
    times((i) => {
      const id = i * 7919 % 50021;
      set.InsertId(id);
      known.add(id);
      if (i % 100 === 0) (set.RemoveId(id), known.delete(id));
      if (set.ContainsId(i) !== known.has(i)) assert.fail(i);
    });
    assert.equal(set.ToCommaSeparatedStr(), [...known].join());

    // A server chose these to fall into one bucket.
    const chosen = Array.from({ length: 42042 }, (_, i) => (42042 - i) * 42043), found = new MessageSet();
    assert.ok(found.FromCompactString(chosen.join()));
    for (let i = 0; i < 5 * count; i++) if (!found.ContainsId(chosen[i % 9])) assert.fail(i);
  },
  'a long text that is nearly there': () => {
    const text = new StringBuilder();
    text.Append('a'.repeat(2e6));
    assert.equal(text.Contains('A'.repeat(1e6) + 'b', false), false);
    assert.ok(text.Contains('A'.repeat(1e6), false));
    text.Append('B');
    assert.ok(text.Contains('A'.repeat(1e6) + 'b', false));
  },
  'taking a text apart from its front': () => {
    const text = new StringBuilder();
    text.Append('é€😀ab\n'.repeat(count));
    for (let i = 0; text.Length > 0; i++) assert.equal(i % 2 ? text.GetBefore('\n', true) : text.GetRange(0, 7, true).trim(), 'é€😀ab');
    text.Append('\né€😀ab'.repeat(count));
    for (let i = 0; text.Length > 0; i++) {
      assert.equal(i % 2 ? text.GetAfterFinal('\n', true) : text.RemoveAfterFinal('\n'), i % 2 ? 'é€😀ab' : true);
      text.Trim();
    }
  },
  'removing texts that are not there': () => {
    const array = new StringArray();
    times(() => (array.Append('same'), array.Append('x')));
    assert.ok(array.Remove('same') && array.Count === count && array.GetString(0) === 'x');
    array.Clear();
    times((i) => array.Append(`${i % (count / 2)}`));
    times((i) => array.Remove(`no ${i}`));
    assert.equal(array.Count, count);
    assert.ok(array.Remove('7') && !array.Contains('7') && array.Count === count - 2);
  },
  'quoted-printable in pieces of blanks': () => {
    const packer = new Compression(), blanks = ' '.repeat(200);
    packer.Algorithm = 'deflate';
    packer.EncodingMode = 'quoted-printable';
    packer.BeginDecompressStringENC('');
    for (let i = 0; i < 20000; i++) packer.MoreDecompressStringENC(blanks);
  },
  'an XML signature with hundreds of references to all of a large document': () => {
    const dsig = 'http://www.w3.org/2000/09/xmldsig#', exclusive = 'http://www.w3.org/2001/10/xml-exc-c14n#';
    const reference = `<Reference URI=""><Transforms><Transform Algorithm="${dsig}enveloped-signature"/><Transform Algorithm="${exclusive}WithComments"/>` +
      `</Transforms><DigestMethod Algorithm="${dsig}sha1"/><DigestValue>AA==</DigestValue></Reference>`;
    const signature = new XmlDSig(), fails = (references) => {
      assert.ok(signature.LoadSignature(`<a>${'<b/>'.repeat(5 * count)}<Signature xmlns="${dsig}"><SignedInfo><CanonicalizationMethod Algorithm="${exclusive}"/>` +
        `<SignatureMethod Algorithm="${dsig}rsa-sha1"/>${references.join('')}</SignedInfo><SignatureValue>AA==</SignatureValue></Signature><c/></a>`));
      assert.equal(signature.VerifySignature(true), false);
      assert.equal(signature.LastErrorText.split('Failed to verify reference digest').length, 301);
    };
    fails(Array(300).fill(reference));
    // These share nothing.
    fails(Array.from({ length: 300 }, (_, i) => reference.replace('Comments', `Comments${i}`)));
    assert.match(signature.LastErrorText, /too many references for a document of this size/);
  },
  'an XML signature with thousands of references to parts of a document': () => {
    const key = new PrivateKey(), signature = new XmlDSig(), verifies = (xml) => signature.LoadSignature(xml) && signature.VerifySignature(true);
    key.LoadPem(fs.readFileSync(certificate('server-ec.key'), 'utf8'));
    const sign = (size) => {
      const signer = Object.assign(new XmlDSigGen(), { SigLocation: 'a' }), ids = Array.from({ length: size }, (_, i) => `p${i}`);
      signer.SetPrivateKey(key);
      for (const id of ids) signer.AddSameDocRef(id, 'sha256', 'EXCL_C14N', '', '');
      return signer.CreateXmlDSig(`<a>${ids.map((id) => `<p Id="${id}">${id.repeat(9)}</p>`).join('')}</a>`);
    };
    const signed = sign(count / 3);
    assert.ok(verifies(signed), signature.LastErrorText.slice(-1000));
    assert.ok(!verifies(signed.replace('p7000p7000', 'p7000p7007')));
    // To find that there is none costs a way through the whole document.
    assert.ok(!verifies(sign(2000).replace(/"#p/g, '"#q')));
    assert.match(signature.LastErrorText, /too many references for a document of this size/);
  },
  'a key whose number has a million digits': () => {
    const number = 'abcd'.repeat(4 * count);
    assert.equal(new PublicKey().LoadXml(`<RSAKeyValue><Modulus>${number}</Modulus><Exponent>AQAB</Exponent></RSAKeyValue>`), false);
  },
  'a signature that brings thousands of signers and certificates': () => {
    const cert = new Cert(), key = new PrivateKey(), vedor = new Vedor2(), text = Buffer.from('text');
    cert.LoadPem(fs.readFileSync(certificate('server-ec.pem'), 'utf8'));
    key.LoadPem(fs.readFileSync(certificate('server-ec.key'), 'utf8'));
    vedor.SetSigningCert2(cert, key);
    const message = vedor.SignBytes(text), der = cert.ExportCertDer(), at = message.indexOf(der);
    // Behind each part many like it, with other serial numbers
    const serial = Buffer.from(cert.SerialNumber, 'hex');
    const many = (part, number) => [part, ...Array.from({ length: count / 3 }, (_, i) => {
      const other = Buffer.from(part);
      other.writeUInt32BE(number + i, other.indexOf(serial) + 2);
      return other;
    })];
    const wrap = (tag, ...parts) => {
      const body = Buffer.concat(parts), size = body.length.toString(16), bytes = Buffer.from(size.length % 2 ? `0${size}` : size, 'hex');
      return Buffer.concat([Buffer.from([tag, 0x80 | bytes.length]), bytes, body]);
    };
    const certs = wrap(0xA0, ...many(der, 1)), signers = wrap(0x31, ...many(message.subarray(at + der.length + 4), count));
    const grown = wrap(0x30, message.subarray(4, 15), wrap(0xA0, wrap(0x30, message.subarray(23, at - 4), certs, signers)));
    assert.ok(vedor.VerifyBytes(text, grown), vedor.LastErrorText.slice(-1000));
  },
};

// Microseconds of the processor's time, which a busy machine lengthens a little, too. With the sanitizers some cases take
// six times as long.
const longest = process.env.QUARVEL_BUILD === 'build-sanitize' ? 120e6 : 20e6;
for (const [name, work] of Object.entries(cases)) {
  test(name, () => {
    const start = process.cpuUsage();
    work();
    const { user, system } = process.cpuUsage(start);
    assert.ok(user + system < longest);
  });
}
