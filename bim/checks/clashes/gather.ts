/// What a run compares: the elements of both sides of each pair of a rule set, with their triangles as the 3D view
/// has them, and the pairs that are left out. Only elements whose boxes come near one of the other side bring their
/// triangles along. Everything is read in steps, so that the page stays usable.

import { type ClashElement, nearPairs } from '../../../engines/clash';
import type { ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { connectedPairs } from '../../services/connected-pairs';
import type { ModelWriter } from '../../write/writer';
import { GROUPS, type RuleSet } from './rules';

/**
 * An element's key is its model's keyBase plus its id in that model, so keys of several models can
 * stand in one list.
 */
export type KeyPair = [number, number];

export interface ClashJob {
  A: ClashElement[];
  B: ClashElement[];
  skip: KeyPair[] | null;
  asked: boolean; // both sides have elements at all
}

/// Where a model is drawn: 16 numbers column by column, or nothing when it was not moved.
export type MatrixOf = (mi: number) => ArrayLike<number> | undefined;

type Side = 'a' | 'b';

/**
 * One record for each element, however many runs of the batches draw it. An element wanted on both
 * sides is the same record in both lists, so its box and triangles are shared.
 */
interface Found {
  key: number;
  entry: ModelEntry;
  /**
   * Bit i of a side is set when the element belongs to that side of pair i: 5 means pairs 0 and 2.
   */
  masks: Record<Side, number>;
  box: Float32Array;
  triangles: number;
}

/// What nobody builds.
const NOTHING = ['IFCVIRTUALELEMENT', 'IFCSPACE', 'IFCPROXY'];

/**
 * The boxes have to be complete before nearPairs compares them, and near has to be final before
 * triangles are copied, so the passes keep this order. The job is the generator's return value;
 * the yields carry nothing.
 */
export function* preparing(models: readonly ModelEntry[], { pairs, clearance, ignore }: Pick<RuleSet, 'pairs' | 'clearance' | 'ignore'>, matrixOf: MatrixOf): Generator<void, ClashJob> {
  const found: Found[] = [];
  for (const entry of models) yield* elementsOf(entry, pairs, matrixOf(entry.mi), found);

  const [A, B] = (['a', 'b'] as const).map((side) => found.filter(({ masks }) => masks[side]));
  const kin = new Map(models.map((entry) => [entry, kinship(entry)]));
  const near = new Set<Found>();
  const skip: KeyPair[] = [];
  nearPairs(A, B, clearance / 1000, (i, j) => {
    const [one, other] = [A[i], B[j]];
    // With a wall in a of pair 0 and a duct in b of pair 1, the masks are 1 and 2 and share no
    // bit: no rule asks for these two, however near they are. An element on both sides can also
    // meet itself and is dropped.
    if (one === other || !(one.masks.a & other.masks.b)) return;
    const family = one.entry === other.entry ? kin.get(one.entry)! : null;
    // Taking one's keyBase from both keys is right only because family is null for a pair across
    // two models.
    const ids = [one.key, other.key].map((key) => key - one.entry.model.keyBase);
    // A pair left out here doesn't mark its elements as near. It still has to be named in skip,
    // because each of the two may be near through some other partner, and then both are in the
    // job.
    if (family && ((ignore.sameHost && family.sameHost(ids[0], ids[1])) || (ignore.sameSystem && family.sameSystem(ids[0], ids[1])))) skip.push([one.key, other.key]);
    else near.add(one).add(other);
  });
  yield;
  if (ignore.joined) skip.push(...joinedPairs(models, new Set([...near].map(({ key }) => key))));

  const tris = new Map<number, Float32Array>();
  for (const entry of models) yield* trianglesOf(entry, near, matrixOf(entry.mi), tris);
  const list = (side: Side, all: readonly Found[]) => all.filter((each) => near.has(each)).map(({ key, box, masks }): ClashElement => ({ key, box, tris: tris.get(key)!, mask: masks[side] }));
  return { A: list('a', A), B: list('b', B), skip: skip.length ? skip : null, asked: !!A.length && !!B.length };
}

/// The pairs of keys whose elements are joined at a port, each once.
export function joinedPairs(models: readonly ModelEntry[], keys: ReadonlySet<number>): KeyPair[] {
  return models.flatMap(({ ifc, model }) => {
    try {
      return [...connectedPairs({ api: ifc.api, mid: ifc.mid })].flatMap(([a, others]) =>
        [...others].filter((b) => a < b && keys.has(model.keyBase + a) && keys.has(model.keyBase + b)).map((b): KeyPair => [model.keyBase + a, model.keyBase + b]),
      );
    } catch {
      return []; // a file whose ports don't read
    }
  });
}

// ---- which elements

/// Adds a model's elements of the wanted categories with the boxes round them. The parts of an assembly count as what
/// the assembly is: its shape lies in them.
function* elementsOf(entry: ModelEntry, pairs: RuleSet['pairs'], matrix: ArrayLike<number> | undefined, found: Found[]): Generator<void, void> {
  const { model } = entry;
  const masks = new Map<string, Record<Side, number>>();
  const masksOf = (cls: string) => {
    let known = masks.get(cls);
    if (!known) {
      const bits = (side: Side) => pairs.reduce((sum, pair, at) => (isOf(entry, cls, pair[side]) ? sum | (1 << at) : sum), 0);
      masks.set(cls, (known = { a: bits('a'), b: bits('b') }));
    }
    return known;
  };
  const wholes = wholesOf(writerOf(entry));
  yield;
  // Undefined means not met yet, null means met and not wanted, so the walk up the assemblies runs
  // once for each key.
  const all = new Map<number, Found | null>();
  for (const { elems, positions } of model.batches) {
    for (let run = 0; run < elems.ids.length; run++) {
      const key = elems.ids[run];
      let one = all.get(key);
      if (one === undefined) {
        const sum = { a: 0, b: 0 };
        const seen = new Set<number>();
        // Masks add up from the part to its outermost whole, so a plate in a stair counts as both.
        // The set of seen ids ends the walk if the relations run in a circle.
        for (let id: number | undefined = key - model.keyBase; id !== undefined && !seen.has(id); id = wholes.get(id)) {
          seen.add(id);
          const { a, b } = masksOf(model.classOf.get(id) ?? '');
          sum.a |= a;
          sum.b |= b;
        }
        // The box holds the three minima, then the three maxima. It starts inside out, so that the
        // first vertex sets all six.
        one = sum.a || sum.b ? { key, entry, masks: sum, box: Float32Array.of(Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity), triangles: 0 } : null;
        all.set(key, one);
        if (one) found.push(one);
      }
      if (!one) continue;
      one.triangles += elems.tn[run];
      for (let i = elems.v0[run] * 3, end = i + elems.vn[run] * 3; i < end; i += 3) grow(one.box, positions, i, matrix);
      yield;
    }
  }
}

function isOf({ ifc, name }: ModelEntry, cls: string, category: string): boolean {
  const upper = cls.toUpperCase();
  const { schema } = ifc.api.file(ifc.mid);
  if (!cls) return false;
  if (category.startsWith('model:')) return category === `model:${name}` && !NOTHING.includes(upper);
  const classes = GROUPS[category] ?? [category];
  // NOTHING only holds back what comes in as a subtype: a rule that names IFCSPACE itself gets
  // spaces, one that names a supertype of it doesn't.
  return classes.some((each) => upper === each.toUpperCase() || (schema.isA(upper, each.toUpperCase()) && !NOTHING.includes(upper)));
}

function grow(box: Float32Array, positions: Float32Array, i: number, m: ArrayLike<number> | undefined): void {
  for (let axis = 0; axis < 3; axis++) {
    const value = m ? m[axis] * positions[i] + m[axis + 4] * positions[i + 1] + m[axis + 8] * positions[i + 2] + m[axis + 12] : positions[i + axis];
    if (value < box[axis]) box[axis] = value;
    if (value > box[axis + 3]) box[axis + 3] = value;
  }
}

/// Part to the element that it is a part of.
function wholesOf(w: ModelWriter): Map<number, number> {
  const wholes = new Map<number, number>();
  for (const relation of w.index.ofType('IFCRELAGGREGATES')) {
    const whole = w.read.r(relation, 'RelatingObject');
    // The same relation ties storeys to a building. Only wholes that are elements count, so the
    // walk up ends at the outermost assembly and not at the building.
    if (whole === undefined || !w.read.is(whole, 'IFCELEMENT')) continue;
    for (const part of w.read.refs(w.read.a(relation, 'RelatedObjects'))) wholes.set(part, whole);
  }
  return wholes;
}

interface Kin {
  sameHost(a: number, b: number): boolean;
  sameSystem(a: number, b: number): boolean;
}

/// Who belongs together in a model; read when first asked.
function kinship(entry: ModelEntry): Kin {
  let hosts: ((id: number) => number) | undefined;
  let systems: Map<number, Set<number>> | undefined;
  const hostOf = () => {
    const w = writerOf(entry);
    const { filledBy, voidHost } = w.hostIndex();
    const wholes = wholesOf(w);
    return (id: number) => {
      const seen = new Set<number>();
      for (let at = id; ; ) {
        // A part leads to its whole, a filling through its opening to the element that the opening
        // is cut in. A door thus ends at its wall, and a wall with no whole ends at itself, so
        // sameHost holds for the two. The -1 stands for no opening and finds nothing.
        const next = wholes.get(at) ?? voidHost.get(filledBy.get(at) ?? -1);
        if (next === undefined || seen.has(next)) return at;
        seen.add(next);
        at = next;
      }
    };
  };
  return {
    sameHost(a, b) {
      hosts ??= hostOf();
      return hosts(a) === hosts(b);
    },
    sameSystem(a, b) {
      systems ??= systemsOf(writerOf(entry));
      const [one, other] = [systems.get(a), systems.get(b)];
      // One shared system is enough. An element in no system has no set, so two such elements
      // don't count as belonging together.
      return !!one && !!other && [...one].some((system) => other.has(system));
    },
  };
}

function systemsOf(w: ModelWriter): Map<number, Set<number>> {
  const systems = new Map<number, Set<number>>();
  for (const relation of w.index.ofType('IFCRELASSIGNSTOGROUP')) {
    const group = w.read.r(relation, 'RelatingGroup');
    if (group === undefined || !w.read.is(group, 'IFCSYSTEM')) continue;
    for (const id of w.read.refs(w.read.a(relation, 'RelatedObjects'))) systems.set(id, (systems.get(id) ?? new Set()).add(group));
  }
  return systems;
}

// ---- their triangles

function* trianglesOf({ model }: ModelEntry, near: ReadonlySet<Found>, m: ArrayLike<number> | undefined, tris: Map<number, Float32Array>): Generator<void, void> {
  const wanted = new Map([...near].map(({ key, triangles }) => [key, triangles]));
  // Where the next number of each key goes: an element drawn in several runs goes on where the
  // last run stopped.
  const filled = new Map<number, number>();
  for (const { elems, positions, indices } of model.batches) {
    for (let run = 0; run < elems.ids.length; run++) {
      const key = elems.ids[run];
      const triangles = wanted.get(key);
      if (triangles === undefined) continue;
      let list = tris.get(key);
      // Nine numbers a triangle, three corners with x, y and z: 12 triangles take 108. The count
      // comes from the first pass over the same batches and a typed array doesn't grow, so the
      // batches must not change in between.
      if (!list) tris.set(key, (list = new Float32Array(triangles * 9)));
      let at = filled.get(key) ?? 0;
      for (let k = elems.t0[run] * 3, end = k + elems.tn[run] * 3; k < end; k++) {
        const i = indices[k] * 3;
        const [x, y, z] = [positions[i], positions[i + 1], positions[i + 2]];
        for (let axis = 0; axis < 3; axis++) list[at++] = m ? m[axis] * x + m[axis + 4] * y + m[axis + 8] * z + m[axis + 12] : positions[i + axis];
      }
      filled.set(key, at);
      yield;
    }
  }
}
