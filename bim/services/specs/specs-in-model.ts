/// The pipe specifications that a model keeps on its project, and which system is built in which. Runs and tools ask
/// for sizes without a model at hand, so those of the model read last are held here; every reading of runs or
/// equipment brings them up to date.

import type { IfcFile } from '../../ifc/model';
import { predefinedType } from '../../write/elements';
import type { Row } from '../../write/line-writer';
import { op, refuse } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { partSteps, regenMep } from '../runs/regen';
import { pipeSources, sectionOf, type RunSection } from '../runs/run';
import { readFirst, readRuns } from '../runs/store';
import { cleanSpec, isSpecMaterial, specMaterial, specPipeSize, type PipeSpec } from './spec';

/**
 * Set on the project that keeps the whole list as JSON, next to the choice of specification for
 * each system.
 */
const SPECS_PSET = 'Orvane_PipeSpecs';
/**
 * Marks a pipe type as made here. segmentType looks for it before reusing a type of the same name,
 * and isOwnType before a type is taken off a pipe.
 */
const SPEC_PSET = 'Orvane_PipeSpec';

export interface ModelSpecs {
  specs: readonly PipeSpec[];
  bySystem: Readonly<Record<string, string>>; // system to specification
}

/**
 * One state shared by the whole module. The file and text say what the two lists were read from;
 * modelSpecs replaces the object as a whole, and the lookups below only read it.
 */
let held: ModelSpecs & { file: IfcFile | null; text: string } = { specs: [], bySystem: {}, file: null, text: '' };

export const projectOf = (w: ModelWriter): number => w.index.ofType('IFCPROJECT')[0] ?? refuse('mep.spec.err.project');

/**
 * Text that isn't JSON gives null instead of an error, so a damaged property reads as no
 * specifications and doesn't stop the reading of runs.
 */
function json(text: string): unknown {
  try {
    return JSON.parse(text || 'null');
  } catch {
    return null;
  }
}

export function modelSpecs(w: ModelWriter): ModelSpecs {
  const [project] = w.index.ofType('IFCPROJECT');
  // Both properties are joined into one string, so a single comparison tells whether anything
  // changed. JSON escapes control characters, so the separator can't occur inside what saveSpecs
  // wrote.
  const text = w.index.derive('pipe specs', ['IFCPROPERTYSET', 'IFCPROPERTYSINGLEVALUE', 'IFCRELDEFINESBYPROPERTIES'], () => {
    const set = project === undefined || !w.index.withText('IFCPROPERTYSET', 'Name', SPECS_PSET).length ? null : ownSet(w, project, SPECS_PSET);
    return set ? `${set.text('Specs')}\u0001${set.text('BySystem')}` : '';
  });
  // The same text in the same file gives back the held object without parsing it again.
  if (held.file === w.file && held.text === text) return held;
  // Text without the separator gives one piece only; bySystem is then undefined and ends as an
  // empty choice.
  const [specs, bySystem] = text.split('\u0001').map(json);
  const found = new Map<string, PipeSpec>();
  for (const raw of Array.isArray(specs) ? specs : []) {
    // Stored entries go through the same check as typed ones. Those that fail are left out, and of
    // two with the same id the first stays.
    const { spec } = cleanSpec(raw) as { spec?: PipeSpec };
    if (spec && !found.has(spec.id)) found.set(spec.id, spec);
  }
  // A system that names a specification which was left out loses its choice: with cw set to
  // "press" and no "press" found, cw has no entry.
  const chosen = typeof bySystem === 'object' && bySystem !== null ? Object.entries(bySystem).filter(([, id]) => found.has(String(id))) : [];
  held = { specs: [...found.values()], bySystem: Object.fromEntries(chosen) as Record<string, string>, file: w.file, text };
  return held;
}

/**
 * Compares whole material names, such as "spec:press", with those of the held specifications.
 * Other materials, and specifications no longer held, give undefined.
 */
const specOf = (mat: string): PipeSpec | undefined => (isSpecMaterial(mat) ? held.specs.find(({ id }) => specMaterial(id) === mat) : undefined);

readFirst.push((w) => void modelSpecs(w));
// Registered when this module is loaded. These lookups get no model, so they answer from the held
// specifications, and with null for a material that isn't one of them.
pipeSources.push({
  sizes: (mat) => specOf(mat)?.sizes.map(({ name }) => name) ?? null,
  size(mat, size) {
    const spec = specOf(mat);
    return spec ? specPipeSize(spec, size) : null;
  },
  materials: () => held.specs.map(({ id, name }) => [specMaterial(id), name]),
  usual(system) {
    // The own-property test keeps a system named like an inherited member, say "toString", from
    // picking up a function.
    const spec = held.specs.find(({ id }) => id === (Object.hasOwn(held.bySystem, system) ? held.bySystem[system] : ''));
    return spec ? { mat: specMaterial(spec.id), insulation: spec.insulation } : null;
  },
});

/// How many runs are built in each specification, and their sizes.
export function specUse(w: ModelWriter): Map<string, { runs: number; sizes: Set<string>; storeys: Set<number> }> {
  const use = new Map<string, { runs: number; sizes: Set<string>; storeys: Set<number> }>();
  // Reading the runs comes before the first specOf, as that reading brings the held specifications
  // up to date. Runs in other materials are passed over.
  for (const { mat, size, storey } of readRuns(w)) {
    const id = specOf(mat)?.id;
    if (id === undefined) continue;
    const row = use.get(id) ?? { runs: 0, sizes: new Set(), storeys: new Set() };
    row.runs++;
    row.sizes.add(size);
    row.storeys.add(storey);
    use.set(id, row);
  }
  return use;
}

/// Keeps the specifications, and makes the pipes built in changed ones again. A size that pipes have can't go.
export const saveSpecs = ({ specs, bySystem }: ModelSpecs) =>
  op((w) => {
    const project = projectOf(w);
    // Taken before anything is written: the checks need the old names that are still held, and the
    // storeys found here are the ones made again below.
    const use = specUse(w);
    for (const [id, { runs, sizes }] of use) {
      const next = specs.find((spec) => spec.id === id);
      const old = held.specs.find((spec) => spec.id === id)?.name;
      if (!next) refuse('mep.spec.err.inuse', { name: old, n: runs });
      // With pipes of size 22 and a new list that has only 15, this finds "22" and the saving is
      // refused. Sizes are matched by name, so renaming one in use counts as removing it.
      const gone = [...sizes].find((size) => !next.sizes.some(({ name }) => name === size));
      if (gone) refuse('mep.spec.err.sizeinuse', { name: next.name, size: gone });
    }
    w.upsertPset(project, SPECS_PSET, [['Specs', 'IFCTEXT', specs.length ? JSON.stringify(specs) : ''], ['BySystem', 'IFCTEXT', Object.keys(bySystem).length ? JSON.stringify(bySystem) : '']]);
    // Must stand between writing and regenerating, since regenMep gets its sizes from the held
    // specifications and would otherwise build with the old ones.
    modelSpecs(w);
    // The set makes a storey with several such runs be done once.
    for (const storey of new Set([...use.values()].flatMap(({ storeys }) => [...storeys]))) regenMep(w, storey);
    // what a type says may have changed although no pipe did
    const seen = new Set<string>();
    // One look for each pair of material and size is enough, as all pipes of that pair share a
    // type.
    for (const run of readRuns(w)) {
      const [spec, sec, key] = [specOf(run.mat), sectionOf(run), `${run.mat} ${run.size}`];
      if (spec && sec && !seen.has(key)) segmentType(w, spec, sec);
      seen.add(key);
    }
    return { id: project, ids: [] };
  });

// Types of straight pipes

/// The type of a specification's pipe of one size. Its description says what it was made from, so that changed numbers
/// reach it. Types of other programs are left alone, whatever they are called.
function segmentType(w: ModelWriter, spec: PipeSpec, { label, od, wall, id, p }: RunSection): number {
  const name = `${spec.name} ${label}`;
  // Compared below with the Description of a type that is already there; when they are equal that
  // type is left untouched.
  const stamp = [od, wall].map((mm) => w.round(mm ?? 0, 4)).join('|') + `|${spec.standard}|${spec.material}|${spec.joint}`;
  // Gives a list of one row or none, so that a missing or zero length leaves its property out when
  // spread into a set.
  const length = (key: string, mm: number | null | undefined): Row[] => (mm ? [[key, 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(mm))]] : []);
  // A function, because calling it adds entities to the model. It is called only where a type is
  // made or rewritten.
  const sets = () => [
    w.pset('Pset_PipeSegmentTypeCommon', [...length('NominalDiameter', p?.dn), ...length('InnerDiameter', id), ...length('OuterDiameter', od)]),
    w.pset(SPEC_PSET, [
      ['Specification', 'IFCLABEL', spec.name], ['Standard', 'IFCLABEL', spec.standard], ['Material', 'IFCLABEL', spec.material], ['Joint', 'IFCLABEL', spec.joint],
      ['PressureRating', 'IFCLABEL', p?.pn ?? ''], ...length('WallThickness', wall), ...length('Roughness', spec.roughness),
      ...(p?.weight ? [['WeightPerMetre', 'IFCREAL', p.weight] as Row] : []),
    ]),
  ];
  // A type with the right name but without our own set is passed over, so a new one is made beside
  // it.
  const there = w.index.withText('IFCPIPESEGMENTTYPE', 'Name', name).find((type) => ownSet(w, type, SPEC_PSET));
  if (there === undefined) {
    return w.makeNamed('IFCPIPESEGMENTTYPE', {
      GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(name), Description: w.X(stamp),
      HasPropertySets: sets().map((set) => w.H(set)),
      PredefinedType: predefinedType(w, 'IFCPIPESEGMENTTYPE', 'RIGIDSEGMENT'),
    });
  }
  if (w.read.str(w.read.a(there, 'Description')) !== stamp) {
    // The old sets are noted before the write replaces the list, and dropped only afterwards, when
    // the type no longer points to them.
    const old = w.read.refs(w.read.a(there, 'HasPropertySets'));
    w.write({ ...w.touch(there), Description: w.X(stamp), HasPropertySets: sets().map((set) => w.H(set)) });
    for (const set of old) w.dropTree(set);
  }
  return there;
}

const isOwnType = (w: ModelWriter, type: number | null): type is number => type !== null && w.file.type(type) === 'IFCPIPESEGMENTTYPE' && !!ownSet(w, type, SPEC_PSET);

// Gives each straight pipe the type of its specification, and takes that type away again when the
// run changes to a material without one.
partSteps.push((w, id, part, run, sec) => {
  if (run.kind !== 'pipe' || part.kind !== 'segment') return;
  const spec = specOf(run.mat);
  const now = w.typeOf(id);
  const next = spec ? segmentType(w, spec, sec) : null;
  // Nothing to do when the type is right already, which includes having none and needing none. A
  // type that wasn't made here stays on its pipe.
  if (now === next || (now !== null && !isOwnType(w, now))) return;
  if (now !== null) {
    for (const relation of w.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatedObjects')) w.takeFrom(relation, 'RelatedObjects', id);
    // Asked only after the pipe has left its relation, so a type that other pipes still use is
    // kept and one without users goes.
    if (!w.relationsOf(now, 'IFCRELDEFINESBYTYPE', 'RelatingType').length) w.dropProduct([now]);
  }
  if (next !== null) w.relateType(id, next);
});
