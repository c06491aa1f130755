/// Runs in the file: each is an assembly with its definition in a property set, and its parts hang on it. A storey may
/// have thousands, so what was read is kept, and only runs whose lines changed since are read again.

import type { Vector } from '../../../base/plane-frame';
import { t } from '../../../shell/texts/i18n';
import type { IfcFile } from '../../ifc/model';
import { predefinedType, rename } from '../../write/elements';
import { choice, fieldRows, flag, identifier, label, length, ownSet, readFields, real, type Field } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { okInstruments, sectionOf, type Run, type RunEnd, type RunFields, type ValveRecord } from './run';
import { isCarrier, systemLabel } from './systems';

/**
 * Turns assemblies with this property set into Run objects and writes them back. One table of
 * fields serves both directions, and damaged texts are cleaned on reading instead of failing.
 * Readers go through upToDate, which keeps a cache for each file with the lines that every run was
 * read from, so that a changed line leads back to its runs. Writers change only the file; the next
 * read notices the new version.
 */
export const RUN_PSET = 'Orvane_Run';

/// In millimetres whatever the file's unit: programs that convert a file don't look into texts.
const corners: Field<Vector[]> = {
  name: 'Points',
  type: 'IFCTEXT',
  read: (set) =>
    set.text('Points').split(';').flatMap((entry): Vector[] => {
      // An empty part becomes NaN, because Number would make it 0 and invent a coordinate.
      const [x, y, z, ...more] = entry.split(',').map((part) => (part.trim() ? Number(part) : NaN));
      // An entry without exactly three finite numbers is dropped and the rest are kept:
      // "0,0,2500;4000,0" gives one corner.
      return !more.length && [x, y, z].every(Number.isFinite) ? [[x, y, z]] : [];
    }),
  write: (value, w) => value.map((p) => p.map((mm) => w.round(mm)).join(',')).join(';'),
};

/**
 * A field kept as JSON text. The clean function gets whatever was parsed, or null when the text is
 * empty or broken, so it must accept any value and return a usable one.
 */
const json = <T>(name: string, clean: (value: unknown) => T): Field<T> => ({
  name,
  type: 'IFCTEXT',
  read(set) {
    try {
      return clean(JSON.parse(set.text(name) || 'null'));
    } catch {
      return clean(null);
    }
  },
  write: (value) => JSON.stringify(value),
});

/**
 * Arrays pass too, so callers still check each member that they take.
 */
const asRecord = (value: unknown): Record<string, unknown> | null => (typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : null);

/**
 * The result has two entries whatever was given, and an end that lacks either text becomes null,
 * as an open end.
 */
function cleanEnds(value: unknown): [RunEnd, RunEnd] {
  const end = (given: unknown): RunEnd => {
    const { eq, port } = asRecord(given) ?? {};
    return typeof eq === 'string' && typeof port === 'string' ? { eq, port } : null;
  };
  return Array.isArray(value) ? [end(value[0]), end(value[1])] : [null, null];
}

/**
 * A valve needs a finite position and a kind, or it is left out. A bad family or pressure costs
 * only that member. The result is in order of position along the run, whatever the order in the
 * file.
 */
export function cleanValves(value: unknown): ValveRecord[] {
  if (!Array.isArray(value)) return [];
  return value
    .flatMap((given: unknown): ValveRecord[] => {
      const { s, kind, fam, kpa } = asRecord(given) ?? {};
      if (typeof s !== 'number' || !Number.isFinite(s) || typeof kind !== 'string') return [];
      return [{ s, kind, ...(typeof fam === 'string' && { fam }), ...(typeof kpa === 'number' && kpa > 0 && { kpa }) }];
    })
    .sort((a, b) => a.s - b.s);
}

/**
 * The table is used by readRun and writeDef alike, so a field added here is both read and written.
 */
const FIELDS = {
  kind: choice('Kind', 'pipe', 'duct'),
  system: label('System'),
  mat: label('Material'),
  cls: label('Class'),
  size: label('Size'),
  shape: choice('Shape', 'round', 'rect', 'oval'),
  w: length('Width', 0),
  h: length('Height', 0),
  flex: flag('Flexible'),
  insulation: length('Insulation', 0),
  slope: real('Slope', 0, 9),
  flow: real('Flow', 0, 6), // L/s
  points: corners,
  ends: json('Ends', cleanEnds),
  valves: json('Valves', cleanValves),
  instruments: json('Instruments', okInstruments),
  instrumentsSet: flag('InstrumentsSet'),
};
/**
 * Kept out of FIELDS because the keys are written separately, by writeKeys, and are no part of
 * RunFields.
 */
const KEYS = identifier('PartKeys');

/**
 * Points have no default and must be given. The arrays in here are shared by each run made from
 * them, so they must not be changed in place.
 */
export const RUN_DEFAULTS: Omit<RunFields, 'points'> = {
  kind: 'pipe', system: 'cw', mat: '', cls: '', size: '', shape: 'round', w: 0, h: 0, flex: false,
  insulation: 0, slope: 0, flow: 0, ends: [null, null], valves: [], instruments: [], instrumentsSet: false,
};

// Reading

interface Known {
  /**
   * The file's version when the runs were last brought up to date.
   */
  version: number;
  runs: Map<number, Run>;
  linesOf: Map<number, number[]>; // run to the lines that it was read from
  owners: Map<number, Set<number>>; // and back
}

/**
 * Held weakly by file, so the cache does not keep a closed model in memory.
 */
const known = new WeakMap<IfcFile, Known>();

/// What else of the model runs and equipment are read with: its pipe specifications and products.
export const readFirst: ((w: ModelWriter) => void)[] = [];

/// All runs, or those of one storey. They are shared: nobody changes one in place.
export function readRuns(w: ModelWriter, storey: number | null = null): Run[] {
  // The array is new at each call, but the runs in it are the cached ones. A run that did not
  // change stays the same object.
  const all = [...upToDate(w).runs.values()];
  return storey === null ? all : all.filter((run) => run.storey === storey);
}

export const findRun = (w: ModelWriter, guid: string): Run | undefined => runById(w, w.byGuid(guid) ?? 0);

export const runById = (w: ModelWriter, id: number): Run | undefined => upToDate(w).runs.get(id);

/**
 * The relations that can give an assembly its definition, parts or storey, with the attributes
 * that name their two sides.
 */
const RELATIONS: Record<string, readonly [one: string, many: string]> = {
  IFCRELDEFINESBYPROPERTIES: ['RelatingPropertyDefinition', 'RelatedObjects'],
  IFCRELAGGREGATES: ['RelatingObject', 'RelatedObjects'],
  IFCRELCONTAINEDINSPATIALSTRUCTURE: ['RelatingStructure', 'RelatedElements'],
};

/**
 * Returns the cache at once when the version is the same. Otherwise it rereads the runs that the
 * changed lines lead to, or all of them when there is no cache or no list of changes.
 */
function upToDate(w: ModelWriter): Known {
  const { file, index, read } = w;
  // These steps run at every call, also when the cached runs turn out to be current.
  for (const step of readFirst) step(w);
  const last = known.get(file);
  if (last?.version === file.version) return last;
  const changed = last && index.changedSince(last.version);
  if (!last || !changed) {
    const fresh: Known = { version: file.version, runs: new Map(), linesOf: new Map(), owners: new Map() };
    for (const id of index.ofType('IFCELEMENTASSEMBLY')) take(w, fresh, id);
    known.set(file, fresh);
    return fresh;
  }
  const again = new Set<number>();
  for (const line of changed) {
    // The old owners are needed because a changed or removed line may no longer name the run that
    // was read from it.
    for (const run of last.owners.get(line) ?? []) again.add(run);
    const type = file.type(line) ?? '';
    if (type === 'IFCELEMENTASSEMBLY') again.add(line);
    const relation = RELATIONS[type];
    // a relation made since names assemblies that did not have it
    if (!relation) continue;
    // An assembly may stand on either side: it is the one that has parts, and among the many that
    // a storey contains.
    for (const id of [read.r(line, relation[0]), ...read.refs(read.a(line, relation[1]))]) if (id !== undefined && file.type(id) === 'IFCELEMENTASSEMBLY') again.add(id);
  }
  for (const id of again) take(w, last, id);
  // Set last, so that a failure while reading leaves the old version and the next call tries
  // again.
  last.version = file.version;
  return last;
}

/**
 * Replaces what is known of one assembly, or forgets it when it is gone or no longer a run.
 */
function take(w: ModelWriter, into: Known, id: number): void {
  // Old links go first, or lines that the run no longer uses would still cause it to be read
  // again.
  for (const line of into.linesOf.get(id) ?? []) into.owners.get(line)?.delete(id);
  into.linesOf.delete(id);
  // With several sets of this name, the last one counts.
  const definition = w.file.type(id) === 'IFCELEMENTASSEMBLY' ? w.defs(id).findLast(({ def }) => w.read.str(w.read.a(def, 'Name')) === RUN_PSET) : undefined;
  const run = definition && readRun(w, id);
  if (!run) return void into.runs.delete(id);
  into.runs.set(id, run);
  // The users of the assembly include the relations for its parts and its storey, so a change in
  // those is noticed too.
  const lines = [id, definition.def, definition.rel, ...w.read.refs(w.read.a(definition.def, 'HasProperties')), ...w.index.users(id)];
  into.linesOf.set(id, lines);
  for (const line of lines) {
    const owners = into.owners.get(line);
    if (owners) owners.add(id);
    else into.owners.set(line, new Set([id]));
  }
}

/**
 * An assembly without a storey is not treated as a run, even if it has the property set.
 */
function readRun(w: ModelWriter, id: number): Run | null {
  const set = ownSet(w, id, RUN_PSET);
  const storey = w.storeyOfId(id);
  if (!set || storey === null) return null;
  const parts = w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatingObject').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')));
  return { ...readFields(set, FIELDS), id, guid: w.guidOf(id) ?? '', storey, parts, keys: KEYS.read(set).split(' ').filter(Boolean) };
}

// Writing

export function writeDef(w: ModelWriter, id: number, run: RunFields): void {
  w.upsertPset(id, RUN_PSET, fieldRows(w, FIELDS, run));
}

export const writeKeys = (w: ModelWriter, id: number, keys: readonly string[]): void => void w.upsertPset(id, RUN_PSET, [[KEYS.name, KEYS.type, keys.join(' ')]]);

/// "Pipe 3/4" Cold water"
export const nameOfRun = (run: RunFields): string => {
  // For a carrier, the system's own word stands in place of pipe or duct.
  const kind = isCarrier(run.system) ? run.system : run.kind;
  return `${t(`mep.run.${kind}`)} ${sectionOf(run)?.label ?? ''} ${systemLabel(run.kind, run.system)}`;
};

export const relabel = (w: ModelWriter, id: number, run: RunFields): void => {
  // The name is compared first, so that an unchanged one causes no write.
  if (w.read.str(w.read.a(id, 'Name')) !== nameOfRun(run)) rename(w, id, nameOfRun(run));
};

export interface RunSpec extends Partial<RunFields> {
  storey: string; // GlobalId
  points: Vector[];
  guid?: string;
}

/// Writes a run without its parts. It gets a containment of its own, so that two people never write one line.
export function makeRunElement(w: ModelWriter, storey: number, spec: RunSpec): number {
  // The storey and guid are taken off because they are not fields of the run. The storey used
  // below is the id in the parameter, not the GlobalId in the spec.
  const { storey: _, guid, ...given } = spec;
  const run: RunFields = { ...RUN_DEFAULTS, ...given };
  const globalId = w.gid(guid);
  const id = w.makeNamed('IFCELEMENTASSEMBLY', {
    GlobalId: globalId,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(nameOfRun(run)),
    ObjectType: w.L(run.kind === 'pipe' ? 'Pipe run' : 'Duct run'),
    ObjectPlacement: w.H(w.placeAt(w.read.r(storey, 'ObjectPlacement') ?? null, 0, 0, 0)),
    AssemblyPlace: w.E('NOTDEFINED'),
    PredefinedType: predefinedType(w, 'IFCELEMENTASSEMBLY', 'USERDEFINED'),
  });
  w.noteGuid(globalId, id);
  w.makeNamed('IFCRELCONTAINEDINSPATIALSTRUCTURE', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedElements: [w.H(id)], RelatingStructure: w.H(storey) });
  writeDef(w, id, run);
  // The caller's spec is changed here: afterwards it holds the guid of the new run.
  spec.guid = w.guidOf(id) ?? '';
  return id;
}
