/// The import rules of ARCHITECTURE.md, checked on the text of every source file:
/// floors, engines that stand alone behind one door, computing files that never import showing ones,
/// and no imports in a circle. Tests may import what they like.

import { existsSync, readFileSync, readdirSync } from 'node:fs';
import { dirname, join, posix } from 'node:path';
import { root } from './tools.js';

/// What each top folder may import besides itself.
const floors = {
  base: [],
  formats: ['base'],
  engines: [],
  shell: ['formats', 'engines', 'base'],
  host: ['formats', 'base'],
  bim: ['shell', 'formats', 'engines', 'base'],
  drafting: ['shell', 'formats', 'engines', 'base'],
  modeller: ['shell', 'formats', 'engines', 'base'],
  addons: ['shell', 'formats', 'engines', 'base'],
  page: ['bim', 'drafting', 'modeller', 'addons', 'shell', 'formats', 'engines', 'base'],
};

/// The rooms of `bim/` from the ground up: a file imports from its own room and from those before it, types too.
export const rooms = [
  ...['ifc', 'write', 'model', 'core'],
  ...['view3d', 'plan'],
  ...['walls', 'assemblies', 'roofs', 'floors', 'spaces', 'structure', 'stairs', 'building', 'framing', 'edit'],
  ...['views', 'annotation'],
  ...['library', 'services', 'families', 'electrical', 'finishes', 'site', 'links', 'underlay', 'clouds'],
  ...['inspect', 'quantities', 'planning', 'cost', 'checks', 'tables', 'sheets', 'project', 'delivery'],
  ...['dwg', 'exchange', 'addons', 'live', 'scripts', 'app'],
];

/// One message for each broken rule, in the order of the files.
export function brokenRules(files = readSources()) {
  const messages = [];
  const graph = new Map(); // file → files it needs at run time
  for (const [file, source] of files) {
    const needed = new Set();
    graph.set(file, needed);
    for (const { specifier, typeOnly, worker, line } of importsOf(source)) {
      const target = resolve(file, specifier, files);
      if (!target) continue;
      if (!typeOnly && !worker) needed.add(target); // a worker is started, not imported
      const fault = faultOf(file, target, typeOnly);
      if (fault) messages.push(`${file}:${line} imports ${target}: ${fault}`);
    }
  }
  for (const circle of circles(graph)) {
    messages.push(`Imports run in a circle: ${[...circle, circle[0]].join(' → ')} (types don't count when they come by "import type")`);
  }
  return messages;
}

function faultOf(file, target, typeOnly) {
  const [from, engine] = file.split('/');
  const [to, other] = target.split('/');
  // engines/ui/ offers the engines to panels, and loads them by their doors like anybody else
  const offering = from === 'engines' && engine === 'ui' && to === 'engines' && other !== 'ui';
  if (from === 'engines' && !offering && (to !== 'engines' || other !== engine)) return 'an engine imports nothing outside its own folder.';
  if (to === 'engines' && (from !== 'engines' || offering) && target !== `engines/${other}/index.ts`) {
    return `the only door of this engine is engines/${other}/index.ts.`;
  }
  if (from !== to && !floors[from].includes(to)) {
    const allowed = floors[from].length ? `${from}/ may import ${floors[from].map((name) => `${name}/`).join(', ')}` : `${from}/ imports no other folder`;
    return `${allowed}.`;
  }
  if (from === 'bim' && to === 'bim' && engine !== other) {
    const [room, asked] = [engine, other].map((name) => rooms.indexOf(name));
    if (room < 0) return `the room bim/${engine}/ has no place in the list of scripts/folder-rules.js.`;
    if (asked > room) return `bim/${engine}/ stands below bim/${other}/. It can offer a seam, into which the other plugs itself.`;
  }
  if (!typeOnly && shows(target) && !shows(file) && !joins(file)) {
    return 'a file that computes never imports one that shows (-ui). install.ts is the place that puts both together.';
  }
  return null;
}

const shows = (file) => /-ui\.ts$/.test(file);
const joins = (file) => /(^|\/)install\.ts$|^addons\/[^/]+\/main\.ts$/.test(file) || file.startsWith('page/');

// ------------------------------------------------------------------------------------------------

export function readSources() {
  const files = new Map();
  const walk = (folder) => {
    for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
      const path = posix.join(folder, entry.name);
      if (entry.isDirectory()) {
        if (entry.name !== 'dist' && entry.name !== 'node_modules') walk(path);
      } else if (/(?<!\.test|\.d)\.ts$/.test(entry.name)) files.set(path, readFileSync(join(root, path), 'utf8'));
    }
  };
  for (const folder of Object.keys(floors)) if (existsSync(join(root, folder))) walk(folder);
  return files;
}

const importForm =
  /(?:^|[\s;}])(?:import|export)\s+(type\s)?(?:[\w*$\s{},]*?\sfrom\s*)?["']([^"'\n]+)["']|\bimport\(\s*["']([^"'\n]+)["']|new URL\(\s*["'](\.[^"'\n]+)["']\s*,\s*import\.meta\.url/g;

function importsOf(source) {
  // comments keep their line breaks, so that the line numbers hold
  const code = source.replace(/(^|\s)\/\/.*$|\/\*[^]*?\*\//gm, (comment) => comment.replace(/[^\n]/g, ' '));
  return [...code.matchAll(importForm)].map((match) => ({
    specifier: match[2] ?? match[3] ?? match[4],
    typeOnly: match[1] !== undefined || /\{(\s*type\s[^,}]+,?)+\s*\}/.test(match[0]),
    worker: match[4] !== undefined,
    line: code.slice(0, match.index + match[0].search(/\S/)).split('\n').length,
  }));
}

function resolve(file, specifier, files) {
  if (!specifier.startsWith('.')) return null;
  const path = posix.join(dirname(file).replaceAll('\\', '/'), specifier.replace(/\?.*$/, ''));
  return [path, `${path}.ts`, `${path}/index.ts`].find((candidate) => files.has(candidate)) ?? null;
}

/// One circle for each knot of files that import each other (Tarjan's components, then a walk inside).
function circles(graph) {
  const found = [];
  const order = new Map();
  const low = new Map();
  const stack = [];
  const open = new Set();
  const visit = (file) => {
    order.set(file, order.size);
    low.set(file, order.get(file));
    stack.push(file);
    open.add(file);
    for (const next of graph.get(file)) {
      if (!order.has(next)) visit(next);
      if (open.has(next)) low.set(file, Math.min(low.get(file), low.get(next)));
    }
    if (low.get(file) !== order.get(file)) return;
    const knot = new Set(stack.splice(stack.indexOf(file)));
    for (const member of knot) open.delete(member);
    if (knot.size > 1 || graph.get(file).has(file)) found.push(shortest(graph, knot, file));
  };
  for (const file of graph.keys()) if (!order.has(file)) visit(file);
  return found;
}

function shortest(graph, knot, start) {
  const paths = [[start]];
  const seen = new Set();
  for (const path of paths) {
    for (const next of graph.get(path.at(-1))) {
      if (next === start) return path;
      if (!knot.has(next) || seen.has(next)) continue;
      seen.add(next);
      paths.push([...path, next]);
    }
  }
  return [...knot];
}
