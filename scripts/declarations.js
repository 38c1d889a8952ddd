'use strict';
// Writes the declarations that editors and TypeScript read: every member as the module has it, with the names that its
// parameters have in the headers and what the tables of src/bind say of it. Also writes the page that has a line for
// each class. Usage: declarations MODULE FILE PAGE

const fs = require('node:fs');
const path = require('node:path');

const [modulePath, outPath, pagePath] = process.argv.slice(2);
const sources = path.join(__dirname, '../src');
const headersOf = (folder) => fs.readdirSync(folder, { recursive: true }).filter((name) => name.endsWith('.h'))
  .map((name) => fs.readFileSync(path.join(folder, name), 'utf8'));
const unwrapped = (comment) => comment?.replace(/^ *\/\/ ?/gm, '').trim();

// Member functions by their names: those of their parameters, and whether they can fail.
const functions = new Map();
for (const header of headersOf(sources)) {
  const name = /^(?:class|struct) (\w+)[^;]*?\{/, method = /^ +([^\n/(]+?)\b([A-Z]\w*)\(([^)]*)\)/;
  let owner;
  for (const [, opened, result, member, parameters] of header.matchAll(new RegExp(`${name.source}|${method.source}`, 'gm'))) {
    if (opened) owner = opened;
    const found = { canFail: !/\bvoid $/.test(result), names: [...(parameters ?? '').matchAll(/\w+(?=,|$)/g)].flat() };
    for (const key of [`${owner}::${member}`, member]) if (!functions.has(key)) functions.set(key, found);
  }
}

// The rows of a table: the comment above, the member function, the name.
function readRows(table) {
  const row = /((?:^ *\/\/.*\n)+)?(?:^inline constexpr Member \w+ =\n)?[^\n"]*?<&([^"]*)>\(\s*"(\w+)"/gm;
  return Object.fromEntries([...table.matchAll(row)].map(([, comment, called, name]) =>
    [name, { comment: unwrapped(comment), method: called.split('&').at(-1) }]));
}
const sharedRows = Object.assign({}, ...headersOf(path.join(sources, 'bind')).map(readRows));

const types = { none: 'void', boolean: 'boolean', integer: 'number', number: 'number', text: 'string', date: 'Date' };
const given = (type) => (type === 'bytes' ? 'Uint8Array' : types[type] ?? type.replace('?', ' | null'));
const got = (type) => (type === 'bytes' ? 'Buffer' : types[type] ?? type);
const isNullWithout = (type) => ['text', 'date'].includes(type) || !types[type] && type !== 'bytes';

const lines = [`// Every class with its members. scripts/declarations.js makes this file.
export {};

declare class Outcome {
  /** Whether the last method worked. */
  LastMethodSuccess: boolean;
}
declare class Logged extends Outcome {
  /** What the last method did, and why it failed. */
  readonly LastErrorText: string;
  readonly LastErrorHtml: string;
  readonly LastErrorXml: string;
  /** Makes the log say more. */
  VerboseLogging: boolean;
  /** A file to which each method adds its log. */
  DebugLogFilePath: string;
  readonly Version: string;
}
declare class Listening extends Logged {
  /** Asked while a method works, as often as HeartbeatMs says: never at first. A truthy answer stops it. */
  AbortCheck: (() => unknown) | null;
  /** Hears how far a method is. A truthy answer stops it. */
  PercentDone: ((percent: number) => unknown) | null;
  ProgressInfo: ((name: string, value: string) => void) | null;
}`];
const add = (declaration, comment) => {
  if (comment) lines.push(`  /** ${comment.replaceAll('\n', '\n   * ')} */`);
  lines.push(`  ${declaration};`);
};

const page = ['# All classes', '', 'Your editor says more of each, and so does `build/quarvel.d.ts`.', '', '| class | |', '|---|---|'];

// The flags are those of src/core/Member.h.
function addClass(name, flags, comment = '') {
  const [purpose] = comment.replaceAll('\n', ' ').split(/[.:](?= [A-Z]|$)/);
  page.push(`| \`${name}\` | ${purpose} |`);
  const base = flags & 1 ? 'Listening' : flags & 2 ? 'Outcome' : 'Logged';
  lines.push('', ...(comment ? [`/** ${comment.replaceAll('\n', '\n * ')} */`] : []), `export class ${name} extends ${base} {`);
  if (flags & 16) add(`Run(done?: (task: ${name}) => void): boolean`, 'Works in the background and then calls done; without it, works at once.');
  if (flags & 4) add('LoadTaskCaller(task: Task): boolean', 'From now on this is the object whose method the task ran.');
  if (flags & 8) add('LoadTaskResult(task: Task): boolean', 'From now on this is the object that the task gave.');
}
function addMember(name, flags, result, parameters, { comment, method }) {
  if (flags & 16) {
    if (!parameters.length || given(parameters[0]) === got(result))
      return add(`${parameters.length ? '' : 'readonly '}${name}: ${got(result)}`, comment);
    add(`get ${name}(): ${got(result)}`, comment);
    return add(`set ${name}(value: ${given(parameters[0])})`);
  }
  const { canFail, names } = functions.get(method) ?? functions.get(method.split('::')[1]);
  const list = parameters.map((type, i) => `${names[i]}: ${given(type)}`).join(', ');
  add(`${name}(${list}): ${got(result)}${canFail && isNullWithout(result) ? ' | null' : ''}`, comment);
  if (flags & 1) add(`${name}Async(${list}): Task`);
}

let rows;
for (const line of require(path.resolve(modulePath))[Symbol.for('quarvel.members')]().trimEnd().split('\n')) {
  const [name, flags, result, ...parameters] = line.trim().split(' ');
  if (line.startsWith(' ')) {
    addMember(name, flags, result, parameters, rows[name]);
    continue;
  }
  const table = fs.readFileSync(path.join(sources, 'bind', `${name}.cpp`), 'utf8');
  rows = { ...sharedRows, ...readRows(table) };
  if (lines.at(-1).startsWith('  ')) lines.push('}');
  addClass(name, flags, unwrapped(/((?:^\/\/.*\n)+)static constexpr Member \w+\[\]/m.exec(table)?.[1]));
}
fs.writeFileSync(outPath, `${lines.join('\n')}\n}\n`);
fs.writeFileSync(pagePath, `${page.join('\n')}\n`);
