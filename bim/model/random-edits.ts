/// Random edits for tests: each is made from a number and does the same whenever it runs on the same model.

import { refuse } from '../../base/refusal';
import type { IfcFile } from '../ifc/model';
import type { StepValue } from '../ifc/types';
import { op, type Operation } from '../write/operation';
import type { ModelWriter } from '../write/writer';

/// Numbers from 0 to under 1 (mulberry32).
export function randomFrom(seed: number): () => number {
  // Keeps the seed as an unsigned 32-bit number: -1 becomes 4294967295.
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let t = Math.imul(state ^ (state >>> 15), state | 1);
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61);
    // The shift by 0 makes the result unsigned. The largest is 2 ** 32 - 1, so the quotient stays
    // below 1 and an index made from it stays inside its list.
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
  };
}

/// Elements in an order that does not depend on their line numbers.
export function elementsOf(file: IfcFile): number[] {
  const guid = (id: number) => String(file.attr(id, 'GlobalId'));
  return file.ofType('IFCELEMENT', true).sort((a, b) => (guid(a) < guid(b) ? -1 : 1));
}

export function randomEdit(seed: number): Operation {
  // The generator is made inside the operation, so each run begins again from the seed.
  return op((w) => edit(w, randomFrom(seed)));
}

/**
 * The order of the draws belongs to the result: one more call of `random` shifts everything after
 * it for the same seed.
 */
function edit(w: ModelWriter, random: () => number, depth = 0): void {
  const elements = elementsOf(w.file);
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)];
  const id = pick(elements);
  const size = 100 + Math.floor(random() * 5000);
  // Only one of these runs. Dropping the element must stay last, because the slice below leaves it
  // out for small models.
  const steps: (() => void)[] = [
    () => w.write({ ...w.touch(id), Name: w.L(`N${size}`) }),
    () => void w.upsertPset(id, pick([...w.defs(id).map(({ def }) => w.psetName(def)), 'Own']), [[pick(['A', 'B', 'Reference']), 'IFCLABEL', `V${size}`]]),
    () => void w.upsertQto(id, 'Own_Q', [['Length', 'length', size]]),
    () => w.setShape(id, [w.rep('body', 'Body', 'SweptSolid', [w.box(0, 0, 0, size, 200, 3000)])]),
    () => {
      const placement = w.read.r(id, 'ObjectPlacement');
      if (placement !== undefined) w.movePlacement(placement, size, 0, 0, size % 360);
    },
    () => {
      // The copy gets its own GlobalId and no representation, then a shape of its own.
      const copy = w.copyLine(id, { GlobalId: w.guid(), Representation: null });
      w.setShape(copy, [w.rep('body', 'Body', 'SweptSolid', [w.box(0, 0, 0, size, 200, 3000)])]);
      const storey = w.storeyOfId(id);
      if (storey !== null) w.contain(copy, storey);
      w.styleItem(w.bodyItemsOf(copy)[0], w.surfaceStyle(`S${size % 5}`, [0.1, 0.2, 0.3]));
    },
    () => void w.associateMaterial(id, w.material(`M${size % 7}`)),
    () => w.dropProduct([id]),
  ];
  // With three elements or fewer nothing is dropped; with two or fewer, half of the edits skip
  // this step.
  if (elements.length > 2 || random() < 0.5) pick(elements.length > 3 ? steps : steps.slice(0, -1))();
  // Depth 3 is the last, so edits nest four levels deep at most. The loop below runs up to twice
  // at depths 0 and 1, and once at most at depth 2.
  if (depth > 2) return;
  // nested changes, of which some fail
  for (let more = Math.floor(random() * 3 - depth * 0.5); more > 0; more--) {
    const fails = random() < 0.4;
    const inner = (writer: ModelWriter) => {
      edit(writer, random, depth + 1);
      // Refuses after the inner edits are made, so that there are changes to take back.
      if (fails) refuse('test.refused');
    };
    try {
      if (random() < 0.5) w.attempt(() => inner(w));
      else op(inner)(w);
    } catch (error) {
      // An error is swallowed only where one was planned; any other reaches the test.
      if (!fails) throw error;
    }
  }
  // About one in ten whole edits is refused at the very end, so callers must expect that.
  if (depth === 0 && random() < 0.1) refuse('test.refused');
}

/// What a model holds, whatever its lines are numbered: equal lists mean equal models.
export function contentsOf(file: IfcFile, known: Map<string, number>): number[] {
  // Numbers of this file's lines. `known` is the caller's: two models can be compared only if both
  // calls get the same map.
  const numbers = new Map<number, number>();
  const rooted = (type: string) => file.schema.entity(type)?.attrs[0]?.name === 'GlobalId';
  const write = (value: StepValue): unknown => {
    if (Array.isArray(value)) return value.map(write);
    if (typeof value === 'boolean') return { enum: value ? 'T' : 'F' };
    if (typeof value !== 'object' || value === null) return value;
    if ('typed' in value) return [value.typed, write(value.value)];
    if (!('ref' in value)) return value;
    const type = file.type(value.ref);
    if (type === undefined) return 'gone';
    // A line with a GlobalId is named by it, which also ends the recursion there. Other lines are
    // numbered by their content, so references among them must not form a circle.
    return rooted(type) ? `#${String(file.attr(value.ref, 'GlobalId'))}` : { line: numberOf(value.ref) };
  };
  const numberOf = (id: number): number => {
    let number = numbers.get(id);
    if (number === undefined) {
      const text = JSON.stringify([file.type(id), write(file.params(id) ?? [])]);
      // The size is read before the new text is added, so numbers run 0, 1, 2. Lines of equal
      // content share one number.
      known.set(text, (number = known.get(text) ?? known.size));
      numbers.set(id, number);
    }
    return number;
  };
  // Repeats stay in the list: two equal lines numbered 7 give 7, 7, so a lost duplicate shows.
  return file.ids().map(numberOf).sort((a, b) => a - b);
}

/// References to lines that are not there.
export function dangling(file: IfcFile): string[] {
  const found: string[] = [];
  const look = (id: number, value: StepValue) => {
    if (Array.isArray(value)) value.forEach((member) => look(id, member));
    else if (typeof value === 'object' && value !== null) {
      // A typed value can wrap a reference or a list, so its inside is searched as well.
      if ('typed' in value) look(id, value.value);
      else if ('ref' in value && !file.has(value.ref)) found.push(`#${id}=${file.type(id)} names #${value.ref}`);
    }
  };
  for (const id of file.ids()) look(id, file.params(id) ?? []);
  return found;
}
