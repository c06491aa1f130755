/// The model's pipe and duct systems as a tree: each with its runs by size, its fittings and valves. Names come from
/// the file, also those of other programs' systems.

import type { Cell } from '../../../base/csv';
import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { lengthOfRun, sectionOf } from './run';
import { readRuns, relabel } from './store';
import { SYSTEM_LOOK, systemKey } from './systems';
import { readSystems, SYSTEM_PSET } from './systems-in-file';

export interface SystemRow {
  id: number; // of its group in the file
  key: string; // empty for systems of other programs
  name: string;
  runs: { size: string; n: number; length: number; ids: number[] }[]; // mm
  fittings: { what: string; valve: boolean; n: number; ids: number[] }[];
  ids: number[];
  total: number; // mm
}

const SEGMENT = /SEGMENT$/;
const VALVE = /^IFC(VALVE|DAMPER|FILTER|FLOWMETER|DUCTSILENCER|FLOWCONTROLLER)$/;

/// Takes over what the file says of how systems are called. It gives whether that has changed.
export function readLook(w: ModelWriter): boolean {
  const before = JSON.stringify([...SYSTEM_LOOK]);
  SYSTEM_LOOK.clear();
  for (const { key, label, color } of readSystems(w)) if (label || color) SYSTEM_LOOK.set(key, { name: label, color });
  return JSON.stringify([...SYSTEM_LOOK]) !== before;
}

export function readSystemsTree(w: ModelWriter): SystemRow[] {
  const own = new Map(readSystems(w).map((system) => [system.id, system]));
  const runs = readRuns(w);
  const text = (id: number, name: string) => w.read.str(w.read.a(id, name)) || '';
  return ['IFCDISTRIBUTIONSYSTEM', 'IFCSYSTEM'].flatMap((type) => w.index.ofType(type)).map((id): SystemRow => {
    const ids = [...new Set(w.relationsOf(id, 'IFCRELASSIGNSTOGROUP', 'RelatingGroup').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))))];
    const key = own.get(id)?.key ?? '';
    const sizes = new Map<string, SystemRow['runs'][number]>();
    for (const run of key ? runs : []) {
      if (systemKey(run.kind, run.system) !== key) continue;
      const size = sectionOf(run)?.label ?? '';
      const row = sizes.get(size) ?? { size, n: 0, length: 0, ids: [] };
      sizes.set(size, { size, n: row.n + 1, length: row.length + lengthOfRun(run), ids: [...row.ids, ...run.parts] });
    }
    const fittings = new Map<string, SystemRow['fittings'][number]>();
    for (const part of ids) {
      const cls = w.file.type(part) ?? '';
      if (SEGMENT.test(cls)) continue;
      const what = [text(part, 'Name') || `#${part}`, text(part, 'ObjectType')].filter(Boolean).join(' ');
      const row = fittings.get(what) ?? { what, valve: VALVE.test(cls), n: 0, ids: [] };
      fittings.set(what, { ...row, n: row.n + 1, ids: [...row.ids, part] });
    }
    const groups = [...sizes.values()];
    return { id, key, name: text(id, 'LongName') || text(id, 'Name') || `#${id}`, runs: groups, fittings: [...fittings.values()], ids, total: groups.reduce((sum, { length }) => sum + length, 0) };
  });
}

/// The systems in which a text occurs.
export function filterSystems(systems: readonly SystemRow[], typed: string): SystemRow[] {
  const text = typed.trim().toLowerCase();
  const holds = (words: string) => words.toLowerCase().includes(text);
  return systems.filter(({ name, key, runs, fittings }) => holds(name) || holds(key) || runs.some(({ size }) => holds(size)) || fittings.some(({ what }) => holds(what)));
}

export const systemsCsvRows = (systems: readonly SystemRow[], length: (mm: number) => string): Cell[][] => [
  ['System', 'Row', 'Item', 'Count', 'Length', 'Elements'],
  ...systems.flatMap(({ name, key, ids, total, runs, fittings }): Cell[][] => [
    [name, 'system', key, ids.length, length(total), ids.join(' ')],
    ...runs.map((run): Cell[] => [name, 'run', run.size, run.n, length(run.length), run.ids.join(' ')]),
    ...fittings.map((one): Cell[] => [name, one.valve ? 'valve' : 'fitting', one.what, one.n, '', one.ids.join(' ')]),
  ]),
];

/// Gives a system a name of its own; its runs are called by it, too.
export const renameSystem = (id: number, name: string) =>
  op((w) => {
    if (!w.read.is(id, 'IFCSYSTEM')) refuse('model.err.gone');
    const own = readSystems(w).find((system) => system.id === id);
    // what other programs show first is the long name
    const shown = w.read.str(w.read.a(id, 'LongName')) ? 'LongName' : 'Name';
    w.write({ ...w.touch(id), [shown]: w.L(name) });
    if (own) {
      w.upsertPset(id, SYSTEM_PSET, [['Label', 'IFCLABEL', name]]);
      readLook(w);
      for (const run of readRuns(w)) if (systemKey(run.kind, run.system) === own.key) relabel(w, run.id, run);
    }
    return { id, ids: [id] };
  });
