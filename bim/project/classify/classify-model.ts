/// Classification codes in a model: read from its relations, whoever wrote them, and written so that all elements with
/// one code share one reference. The project also keeps which systems it uses.

import { refuse } from '../../../base/refusal';
import { entryOf } from '../../model/classification';
import { op } from '../../write/operation';
import { line, listOf, parsed, recordOf } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';
import { cleanCode, cleanTitle, type Code, type Codes, effective, type EffectiveCode, SYSTEM_IDS, systemById, systemOf } from './classify';

const PSET = 'Orvane_Classification';
const RELATION = 'IFCRELASSOCIATESCLASSIFICATION';
const REFERENCE = 'IFCCLASSIFICATIONREFERENCE';
/// Names the relation of a code that the project gave by class; those of own codes have no name.
const DEFAULT_MARK = 'Orvane default';

// ---- the project's record

export interface ProjectClassification {
  /**
   * A stored record of another version isn't overwritten by `setProjectClassification`.
   */
  version: 1;
  systems: string[];
  defaults: boolean;
  schedules: boolean; // schedules show a column for each system
  defaultCodes: Record<string, Record<string, [code: string, title: string]>>; // by system and class
  editions: Record<string, string>;
}

/**
 * Takes "IfcWall" and "IfcWall.SOLIDWALL", but not "IFCWALL".
 */
const CLASS_KEY = /^Ifc[A-Za-z]+(\.[A-Z0-9_]+)?$/;

/**
 * Makes a valid record out of whatever was stored or handed in, dropping what doesn't fit. It runs
 * on reading and before writing, and a project without a record comes in as null.
 */
export function cleanRecord(value: unknown): ProjectClassification {
  const given = recordOf(value);
  // Goes by the known system ids, so entries under other ids fall away, as do those for which
  // `read` gives nothing.
  const known = <T>(of: unknown, read: (value: unknown) => T | null) =>
    Object.fromEntries(
      SYSTEM_IDS.flatMap((id) => {
        const each = read(recordOf(of)[id]);
        return each ? [[id, each] as const] : [];
      }),
    );
  return {
    version: 1,
    systems: [...new Set(listOf(given.systems).filter((id): id is string => SYSTEM_IDS.includes(id as string)))],
    defaults: given.defaults === true,
    schedules: given.schedules === true,
    defaultCodes: known(given.defaultCodes, (codes) => {
      // The limit of 200 applies before the check, so unfit entries count towards it.
      const entries = Object.entries(recordOf(codes)).slice(0, 200).flatMap(([key, stored]): [string, [string, string]][] => {
        // A bare value is taken as a code without a title, next to the usual pair.
        const [code, title] = Array.isArray(stored) ? (stored as unknown[]) : [stored];
        return CLASS_KEY.test(key) && cleanCode(code) ? [[key, [cleanCode(code), cleanTitle(title)]]] : [];
      });
      return entries.length ? Object.fromEntries(entries) : null;
    }),
    editions: known(given.editions, (text) => line(text) || null),
  };
}

export function readProjectClassification(w: ModelWriter): ProjectClassification {
  const [project] = w.index.ofType('IFCPROJECT');
  const stored = project === undefined ? null : w.readPset(project, PSET)?.Record;
  return cleanRecord(typeof stored === 'string' ? parsed(stored) : null);
}

export const setProjectClassification = (record: ProjectClassification) =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) return refuse('classify.err.noproject');
    const stored = w.readPset(project, PSET)?.Record;
    // Text with another version, or with none, is left as it is. An empty text may be replaced.
    if (typeof stored === 'string' && stored && recordOf(parsed(stored)).version !== 1) return refuse('classify.err.foreign');
    w.upsertPset(project, PSET, [['Record', 'IFCTEXT', JSON.stringify(cleanRecord(record))]]);
    return { id: project, ids: [] };
  });

// ---- reading codes

export interface CodeOf extends Code {
  system?: string; // id; absent for a system that isn't known here
  systemName: string;
  isDefault: boolean;
  /**
   * The relation's line, by which `setCode` takes the element out again.
   */
  rel: number;
}

export type ClassificationIndex = ReadonlyMap<number, readonly CodeOf[]>;

/// Element or type to its codes.
export function classificationIndex(w: ModelWriter): ClassificationIndex {
  // `setCode` asks for this map again after its own writes, so it has to follow changes to lines
  // of the listed classes.
  return w.index.derive('classification codes', [RELATION, REFERENCE, 'IFCCLASSIFICATION'], () => {
    const found = new Map<number, CodeOf[]>();
    for (const rel of w.index.ofType(RELATION)) {
      const entry = entryOf(w.file, rel);
      if (!entry) continue;
      // One row object serves every element of the relation, so readers mustn't change it.
      const row: CodeOf = { system: systemOf(entry.system)?.id, systemName: entry.system, code: entry.code, title: entry.name, isDefault: w.read.str(w.read.a(rel, 'Name')) === DEFAULT_MARK, rel };
      for (const id of w.read.refs(w.read.a(rel, 'RelatedObjects'))) {
        const rows = found.get(id);
        if (rows) rows.push(row);
        else found.set(id, [row]);
      }
    }
    return found;
  });
}

export interface ElementCodes {
  own: Codes;
  fallback: Codes;
  type: Codes;
  effective: Record<string, EffectiveCode>;
  typeId: number | null;
  others: (Code & { systemName: string; from: 'element' | 'type' })[];
}

/**
 * Pass the index in when going through many elements, as `effectiveCodes` does.
 */
export function codesOf(w: ModelWriter, id: number, index = classificationIndex(w)): ElementCodes {
  const typeId = w.typeOf(id);
  const [rows, ofType] = [index.get(id) ?? [], (typeId !== null && index.get(typeId)) || []];
  const bySystem = (list: readonly CodeOf[]): Codes => {
    const codes: Codes = {};
    // The first code of a system wins: with "A10" and then "B20" in one system, "A10" is kept.
    // Rows of unknown systems are left to `others`.
    for (const { system, code, title } of list) if (system && code) codes[system] ??= { code, title };
    return codes;
  };
  // Codes of the element are split by the default mark. Those of its type stay together, whether
  // marked or not.
  const [own, fallback, type] = [rows.filter(({ isDefault }) => !isDefault), rows.filter(({ isDefault }) => isDefault), ofType].map(bySystem);
  const others = [...rows.map((row) => ({ row, from: 'element' as const })), ...ofType.map((row) => ({ row, from: 'type' as const }))]
    .filter(({ row }) => !row.system && row.code)
    .map(({ row: { systemName, code, title }, from }) => ({ systemName, code, title, from }));
  return { own, fallback, type, effective: effective(own, type, fallback), typeId, others };
}

/// The code in force in one system, for any element.
export function effectiveCodes(w: ModelWriter, system: string): (id: number) => string {
  // Fetched once for speed over many elements. The returned function keeps using this map, so ask
  // for a new one after writing codes.
  const index = classificationIndex(w);
  return (id) => codesOf(w, id, index).effective[system]?.code ?? '';
}

// ---- writing codes

/// The line that names a system, found or made.
export function classificationLine(w: ModelWriter, system: string, edition = ''): number {
  const { ifcName, publisher } = systemById(system) ?? refuse('classify.err.system');
  const named = w.index.ofType('IFCCLASSIFICATION').map((id) => ({ id, name: w.read.str(w.read.a(id, 'Name')) ?? '' }));
  // The exact name is preferred, then any name that is recognised as the same system, so a file
  // with its own spelling doesn't get a second line. A line that is found keeps its edition.
  const known = named.find(({ name }) => name === ifcName) ?? named.find(({ name }) => systemOf(name)?.id === system);
  // the older schema can't do without an edition
  return known?.id ?? w.makeNamed('IFCCLASSIFICATION', { Source: w.L(publisher), Edition: w.L(edition || (w.v4 ? null : 'not stated')), Name: w.L(ifcName) });
}

/// The line of a code, which all elements that carry it share.
export function referenceLine(w: ModelWriter, system: string, code: string, title: string, edition = ''): number {
  const source = classificationLine(w, system, edition);
  const attribute = w.v4 ? 'Identification' : 'ItemReference';
  // The source has to match as well, since two systems may use the same code for different things.
  const known = w.index.withText(REFERENCE, attribute, code).find((id) => w.read.r(id, 'ReferencedSource') === source);
  if (known === undefined) return w.makeNamed(REFERENCE, { [attribute]: w.T('IFCIDENTIFIER', code), Name: w.L(title || null), ReferencedSource: w.H(source) });
  // The line is shared, so a new title shows on each element with this code. An empty title leaves
  // the old one.
  if (title && w.read.str(w.read.a(known, 'Name')) !== title) w.write({ ...w.touch(known), Name: w.L(title) });
  return known;
}

/// Takes an element out of one relation. What relates nothing more goes, and so does a reference that nothing names.
export function unrelate(w: ModelWriter, rel: number, id: number): void {
  const left = w.read.refs(w.read.a(rel, 'RelatedObjects')).filter((each) => each !== id);
  if (left.length) return w.write({ ...w.touch(rel), RelatedObjects: left.map((each) => w.H(each)) });
  // Read before the relation goes, as the reference is found through it.
  const reference = w.read.r(rel, 'RelatingClassification');
  w.remove(rel);
  // A relation may also point straight at a classification, which stays, as does a reference still
  // in use.
  if (reference !== undefined && w.file.type(reference) === REFERENCE && !w.index.someUser(reference, () => true)) w.remove(reference);
}

export interface SetCodeOptions {
  isDefault?: boolean;
  edition?: string;
}

/// Gives an element or type a code in a system, or takes it away when the code is empty. False when it was so already.
export function setCode(w: ModelWriter, id: number, system: string, code: string, title = '', { isDefault = false, edition = '' }: SetCodeOptions = {}): boolean {
  if (!SYSTEM_IDS.includes(system)) return refuse('classify.err.system');
  const [wanted, name] = [cleanCode(code), cleanTitle(title)];
  // Own and default codes are kept apart: setting one kind leaves the other untouched.
  const rows = (classificationIndex(w).get(id) ?? []).filter((row) => row.system === system && row.isDefault === isDefault);
  // One row "A10" with "A10" wanted and no title given is no change, and neither is an empty code
  // where there is no row. Two rows are a change even if one fits, and end up as one.
  if (rows.length ? rows.length === 1 && wanted && rows[0].code === wanted && (!name || rows[0].title === name) : !wanted) return false;
  // Comes before `referenceLine`, because it may remove a reference that would otherwise be found
  // and used.
  for (const { rel } of rows) unrelate(w, rel, id);
  if (!wanted) return true;
  const reference = referenceLine(w, system, wanted, name, edition);
  const mark = isDefault ? DEFAULT_MARK : '';
  // Joins a relation with the same mark, where a missing name counts as empty. Default and own
  // codes therefore don't mix in one relation, which would make `isDefault` wrong for some
  // elements.
  const shared = w.index.users(reference).find((user) => w.file.type(user) === RELATION && (w.read.str(w.read.a(user, 'Name')) ?? '') === mark);
  if (shared !== undefined) w.append(shared, 'RelatedObjects', id);
  else w.makeNamed(RELATION, { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(mark || null), RelatedObjects: [w.H(id)], RelatingClassification: w.H(reference) });
  return true;
}

export interface CodeChange {
  guids: readonly string[];
  system: string;
  code: string;
  title?: string;
  target?: 'element' | 'type';
}

/// Codes for elements, or for their types.
export const setClassification = ({ guids, system, code, title = '', target = 'element' }: CodeChange) =>
  op((w) => {
    const elements = guids.flatMap((guid) => w.productByGuid(guid) ?? []);
    // Elements without a type drop out, and a type shared by several of them is taken once.
    const ids = target === 'type' ? [...new Set(elements.flatMap((id) => w.typeOf(id) ?? []))] : elements;
    if (!ids.length) refuse(target === 'type' ? 'classify.err.notype' : 'classify.err.gone');
    const edition = readProjectClassification(w).editions[system];
    // The filter does the writing too: `setCode` runs for each id and tells whether anything
    // changed.
    const changed = ids.filter((id) => setCode(w, id, system, code, title, { edition }));
    if (!changed.length) refuse('classify.err.same');
    // The elements are reported even when the codes went to their types.
    return { id: elements[0], ids: elements };
  });
