'use strict';

// A short tour of the module. Read it beside what it prints: node examples/tour.js

const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const quarvel = require('..');

const { DirTree, FileAccess, Gzip, JsonObject, Log, QvDateTime } = quarvel;
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tour-'));
process.chdir(folder);
const print = (text) => console.log(`  ${text.trimEnd().replaceAll('\r\n', '\n  ')}`);

console.log('1. Files: text in any charset, folders as they are needed');
const file = new FileAccess();
file.DirAutoCreate('letters/2026/may.txt');
file.WriteEntireTextFile('letters/2026/may.txt', 'Grüße aus Köln', 'windows-1252', false);
console.log('  bytes on disk:', file.FileSize('letters/2026/may.txt'));
console.log('  read again:   ', file.ReadEntireTextFile('letters/2026/may.txt', 'windows-1252'));

const tree = new DirTree();
tree.BaseDir = 'letters';
tree.Recurse = true;
for (tree.BeginIterate(); !tree.DoneIterating; tree.AdvancePosition()) console.log('  in the folder:', tree.RelativePath);

console.log('\n2. A failure is not thrown: the method says so, and the log says why');
if (file.ReadEntireTextFile('letters/june.txt', 'utf-8') === null) print(file.LastErrorText);

console.log('\n3. Dates: from any form to any other');
const time = new QvDateTime();
time.SetFromRfc822('Thu, 02 Sep 2021 13:15:00 +0200');
console.log('  as a timestamp:  ', time.GetAsTimestamp(false));
console.log('  as Unix time:    ', time.GetAsUnixTime(false));
time.AddDays(30);
console.log('  thirty days on:  ', time.GetAsRfc822(false));

console.log('\n4. JSON: paths make what is missing');
const order = new JsonObject();
order.UpdateString('customer.name', 'Zoë');
order.UpdateNumber('items[0].price', '12.50');
console.log('  the order:', order.Emit());

console.log('\n5. A log of your own, as text, HTML or XML');
const log = new Log();
log.Clear('import');
log.EnterContext('row');
log.LogInt('number', 7);
log.LogError('No such country.');
log.LeaveContext();
print(log.LastErrorXml);

console.log('\n6. Long work runs in the background');
file.WriteEntireTextFile('orders.json', order.Emit().repeat(10000), 'utf-8', false);
const task = new Gzip().CompressFileAsync('orders.json', 'orders.json.gz');
task.Run(() => {
  console.log('  done:', task.TaskSuccess, file.FileSize('orders.json'), 'bytes are now', file.FileSize('orders.json.gz'));

  process.chdir(__dirname);
  fs.rmSync(folder, { recursive: true });
  console.log(`\nThe ${Object.keys(quarvel).length} classes of today: ${Object.keys(quarvel).join(', ')}.`);
  console.log('README.md says more.');
});
