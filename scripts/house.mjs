// Holds the rules of the house that the linter has no words for: which room may import which at run time
// (`import type` is free), and what a finger must not leave behind.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';

const SERVER_MAY_USE = [
  'src/core/transport/protocol.ts',
  'src/core/transport/crypto.ts',
  'src/core/transport/octets.ts',
  'src/core/store/poignee.ts',
  'src/core/account/legal.ts',
  'src/core/native/versions.ts',
];

const IMPORT =
  /(?:^|\n)\s*(?:import|export)\s+(?!type\b)(?:[\w*{][^;'"]*?\sfrom\s+)?['"](\.[^'"]+)['"]|\bimport\(\s*['"](\.[^'"]+)['"]\s*\)/g;

/** "src/core/transport/net.ts" -> ["core", "transport"]; files at the top of src have no room. */
function place(file) {
  const parts = file.split('/');
  if (parts[0] !== 'src') return [parts[0], ''];
  return parts.length > 3 ? [parts[1], parts[2]] : [parts.length > 2 ? parts[1] : 'top', ''];
}

/** The sub-rooms of the store, from the ground up; what stands beside them in the folder is the ground. */
const STORE_ROOMS = ['', 'people', 'files', 'mail', 'conversation', 'groups'];
const STORE = 'src/core/store/';
const storeRoom = file => dirname(file.slice(STORE.length)).replace('.', '');

/** `store.ts` is the table of contents of all of them. */
function againstTheStream(from, to) {
  if (from === `${STORE}store.ts`) return null;
  const [room, toRoom] = [storeRoom(from), storeRoom(to)];
  if (!STORE_ROOMS.includes(room)) return `core/store has the rooms ${STORE_ROOMS.slice(1).join(', ')}`;
  return STORE_ROOMS.indexOf(toRoom) > STORE_ROOMS.indexOf(room)
    ? `core/store/${room || '*'} comes before core/store/${toRoom}: call the method of the App`
    : null;
}

function complaint(from, to) {
  const [floor, room] = place(from);
  const [toFloor, toRoom] = place(to);
  if (floor === 'server') {
    return toFloor === 'server' || SERVER_MAY_USE.includes(to)
      ? null
      : 'the server shares only the pure rule modules with the client';
  }
  if (toFloor === 'server') return 'the client never imports the server';
  if (floor === 'core') {
    if (toFloor !== 'core') return 'core imports core only';
    if (room === 'store' && toRoom === 'store') return againstTheStream(from, to);
    if (toRoom === room) return null;
    if (room === 'transport') return 'core/transport imports no other room';
    if (toRoom === 'store') return 'core/store is imported in core as a type only';
    if (room !== 'store' && toRoom !== 'transport') return 'a feature room of core imports core/transport only';
    return null;
  }
  if (floor === 'ui' && room === 'kit') {
    return toRoom === 'kit' || toFloor === 'i18n' ? null : 'ui/kit imports the dictionary only';
  }
  if (toFloor === 'ui' && toRoom === 'kit' && to !== 'src/ui/kit/dom.ts') return 'import the view kit from ui/kit/dom.ts';
  if (floor === 'i18n' && toFloor !== 'i18n') return 'the dictionary imports nothing';
  return null;
}

const faults = [];
/** What each module imports at run time, without what it loads later. */
const imports = new Map();
const files = ['src', 'server'].flatMap(folder => readdirSync(folder, { recursive: true }).map(name => join(folder, name)));
for (const file of files) {
  if (!file.endsWith('.ts') || file.endsWith('.test.ts')) continue;
  const text = readFileSync(file, 'utf8');
  imports.set(file, []);
  for (const match of text.matchAll(IMPORT)) {
    const to = relative('.', join(dirname(file), match[1] ?? match[2]));
    if (match[1]) imports.get(file).push(to);
    const why = complaint(file, to);
    if (why) faults.push(`${file}: imports ${to} (${why})`);
  }
}

// The first screen brings its own texts alone. A key that another table holds would be shown as it stands there.
// The entry screen's markup is filled by its own module.
const firstScreen = new Set(['src/app.ts']);
for (const file of firstScreen) for (const to of imports.get(file) ?? []) firstScreen.add(to);
const tables = imports.get('src/i18n/index.ts').filter(file => !firstScreen.has(file));
const laterKeys = tables.flatMap(file => Array.from(readFileSync(file, 'utf8').matchAll(/^ {2}'(.+?)':/gm), match => match[1]));
for (const file of ['index.html', ...firstScreen]) {
  if (imports.get(file)?.includes('src/i18n/index.ts')) faults.push(`${file}: the first screen imports src/i18n/first.ts`);
  for (const [, key, end] of readFileSync(file, 'utf8')
    .replace(/<main id="onboarding".*?<\/main>/s, '')
    .matchAll(/['"`]([a-z][\w-]*\.[\w.-]*)(['"`]|\$\{)/gi)) {
    if (laterKeys.some(later => (end === '${' ? later.startsWith(key) : later === key))) {
      faults.push(`${file}: the first screen says ${key}, which belongs in src/i18n/shell.ts`);
    }
  }
}

// A finger that has gone leaves `:hover` on what it touched
for (const name of readdirSync('src/styles')) {
  const text = readFileSync(join('src/styles', name), 'utf8').replace(/\/\*.*?\*\//gs, comment => comment.replace(/[^\n]/g, ' '));
  const around = [];
  for (const { 0: piece, 1: head, 2: sign, index } of text.matchAll(/([^{};]*)([{};])/g)) {
    if (sign === '{') around.push(head);
    if (sign === '{' && head.includes(':hover') && !around.some(rule => /@media.*hover: hover/.test(rule))) {
      const line = text.slice(0, index + piece.length).split('\n').length;
      faults.push(`src/styles/${name}:${line}: :hover stands in @media (hover: hover)`);
    }
    if (sign === '}') around.pop();
  }
}
for (const fault of faults) console.error(fault);
process.exit(faults.length ? 1 : 0);
