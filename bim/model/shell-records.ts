/// What the shared shell keeps with a project: calculation sheets, reasons, and the document's information with
/// its sign-offs. Each is a JSON text in one property set on the IFC project, so it travels with the file.

import { refuse } from '../../base/refusal';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';

export type ShellRecord = Record<string, unknown>;

export interface ShellRecords {
  calcs: ShellRecord | null;
  reasons: ShellRecord | null;
  docinfo: ShellRecord | null;
}

const SHELL_PSET = 'Orvane_Shell';
const ROWS = { calcs: 'Calculations', reasons: 'Reasons', docinfo: 'DocumentInfo' } as const;
const KINDS = Object.keys(ROWS) as (keyof ShellRecords)[];
export const LONGEST = 4_000_000; // characters of one record

export function readShell(w: ModelWriter): ShellRecords {
  const found: ShellRecords = { calcs: null, reasons: null, docinfo: null };
  const set = shellSet(w);
  const props = set === null ? {} : w.propsOf(set);
  for (const kind of KINDS) found[kind] = recordOf(props[ROWS[kind]]?.value);
  return found;
}

function recordOf(text: unknown): ShellRecord | null {
  if (typeof text !== 'string' || text.length > LONGEST) return null;
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as ShellRecord) : null;
  } catch {
    return null;
  }
}

/// Writes the given records in place of all that there are. What could not be read back is refused, so that the
/// next write doesn't take it for missing.
export const writeShellOp = (records: Partial<ShellRecords>) =>
  op((w) => {
    const texts = KINDS.flatMap((kind) => (records[kind] ? [[ROWS[kind], JSON.stringify(records[kind])] as const] : []));
    for (const [name, text] of texts) if (text.length > LONGEST) refuse('shell.err.long', { name, most: LONGEST });
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) throw new Error('no IfcProject');
    const set = shellSet(w);
    const rows = texts.map(([name, text]) => w.H(w.makeNamed('IFCPROPERTYSINGLEVALUE', { Name: w.T('IFCIDENTIFIER', name), NominalValue: w.T('IFCTEXT', text) })));
    if (set !== null && !rows.length) w.dropProduct([set]);
    else if (set !== null) {
      const line = w.touch(set);
      const old = w.read.refs(w.read.a(set, 'HasProperties'));
      w.write({ ...line, HasProperties: rows });
      for (const each of old) w.dropTree(each);
    } else if (rows.length) {
      w.relate(project, w.makeNamed('IFCPROPERTYSET', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(SHELL_PSET), HasProperties: rows }));
    }
    return { id: project, ids: [project] };
  });

/// The first set of that name that is related to the project.
function shellSet(w: ModelWriter): number | null {
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined) return null;
  for (const relation of w.relationsOf(project, 'IFCRELDEFINESBYPROPERTIES', 'RelatedObjects')) {
    const set = w.read.r(relation, 'RelatingPropertyDefinition');
    if (set !== undefined && w.read.str(w.read.a(set, 'Name')) === SHELL_PSET) return set;
  }
  return null;
}

export interface Task {
  start: number; // days since 1 January 1970
  finish: number;
}

const LONGEST_SPAN = 36_500; // days

/// The working hours from the first start to the last finish, both days counted, or nothing.
export function scheduleHours(tasks: readonly Task[]): number | null {
  const known = tasks.filter(({ start, finish }) => Number.isFinite(start) && Number.isFinite(finish) && finish >= start);
  if (!known.length) return null;
  const from = Math.min(...known.map(({ start }) => start));
  const to = Math.max(...known.map(({ finish }) => finish));
  if (to - from > LONGEST_SPAN) return null;
  let hours = 0;
  // 1 January 1970 was a Thursday
  for (let day = from; day <= to; day++) if ((((day + 4) % 7) + 7) % 7 % 6) hours += 8;
  return hours;
}
