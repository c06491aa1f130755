/// Dynamic blocks. Their definitions reach the model undecoded; this reads out of them
/// which states a block has, and tells from the blocks that its references draw which state each one shows.

import { DataError } from './bits/reader';
import type { Block, DrawingModel, ExtendedData, Handle, Point3 } from './model';
import type { OtherObject } from './objects';
import { fits } from './records/record';
import { reader } from './records/raw';

export interface VisibilityState {
  name: string;
  entities: Handle[]; // shown in this state
  elements: Handle[]; // parameters that it switches
}

export interface VisibilityParameter {
  name: string;
  label: string;
  description: string;
  point: Point3;
  grip: number;
  all: Handle[]; // every entity that it switches
  states: VisibilityState[];
}

export interface DynamicBlock {
  name: string;
  count: number; // references
  label: string;
  states: string[];
  shown: [state: string | null, count: number][]; // null where it cannot be told
}

const [MOST_NODES, MOST_STATES, LONGEST_LIST] = [10_000, 10_000, 1_000_000];

/// The dynamic blocks of a drawing that are used in it, with their visibility states where they have some.
export function dynamicBlocks(model: DrawingModel): DynamicBlock[] {
  const objects = new Map(model.objects.map((object) => [object.handle, object]));
  const blocks = new Map(model.blocks.map((block) => [block.record, block]));
  const definitionOf = new Map<Handle, Handle>(); // by the block record that a reference names
  const found = new Map<Handle, { parameter: VisibilityParameter | null; shown: Map<string | null, number>; count: number }>();
  for (const record of model.tables.blockRecords) {
    const definition = tagged(record.xdata, 'ACDBBLOCKREPBTAG', 1005);
    definitionOf.set(record.handle, definition ?? record.handle);
    const dictionary = objects.get(record.extDict ?? '');
    const graph = dictionary?.type === 'DICTIONARY' ? objects.get(dictionary.entries.ACAD_ENHANCEDBLOCK) : undefined;
    if (!isOther(graph)) continue;
    const nodes = graphNodes(graph).map(({ handle }) => objects.get(handle));
    if (!nodes.length) continue;
    const states = nodes.filter(isOther).find((node) => node.dxfName === 'BLOCKVISIBILITYPARAMETER');
    found.set(record.handle, { parameter: states ? attempt(() => visibilityOf(states), null) : null, shown: new Map(), count: 0 });
  }
  if (!found.size) return [];
  for (const block of model.blocks) {
    for (const entity of block.entities) {
      if (entity.type !== 'INSERT' && entity.type !== 'MINSERT') continue;
      const drawn = entity.blockRecord ?? '';
      const definition = definitionOf.get(drawn) ?? '';
      const dynamic = found.get(definition);
      if (!dynamic) continue;
      const state = dynamic.parameter && stateShown(dynamic.parameter, blocks.get(definition), blocks.get(drawn));
      dynamic.shown.set(state, (dynamic.shown.get(state) ?? 0) + 1);
      dynamic.count++;
    }
  }
  const trueNames = new Map(model.tables.blockRecords.map((record) => [record.handle, tagged(record.xdata, 'ACDBDYNAMICBLOCKTRUENAME', 1000)]));
  return [...found]
    .filter(([, { count }]) => count > 0)
    .map(([record, { parameter, shown, count }]) => ({
      // older versions know it only as an anonymous block
      name: trueNames.get(record) ?? blocks.get(record)?.name ?? '',
      count,
      label: parameter?.label ?? '',
      states: parameter?.states.map((state) => state.name) ?? [],
      shown: [...shown],
    }));
}

/// A text out of an application's extended data; R13 and R14 have the names in capitals.
function tagged(xdata: ExtendedData | undefined, application: string, code: number): string | undefined {
  const data = Object.entries(xdata ?? {}).find(([name]) => name.toUpperCase() === application)?.[1];
  const value = data?.find((item) => item[0] === code)?.[1];
  return typeof value === 'string' ? value : undefined;
}

const isOther = (object: { type: string } | undefined): object is OtherObject => object?.type === 'UNKNOWN';

/// The nodes of a block's evaluation graph: their numbers and the objects they stand for.
export function graphNodes({ raw }: OtherObject): { node: number; handle: Handle }[] {
  if (!raw) return [];
  return attempt(() => {
    const r = reader(raw);
    r.BL();
    r.BL();
    const count = fits(r, limited(r.BL(), MOST_NODES), 14);
    const nodes: { node: number; handle: Handle }[] = [];
    for (let i = 0; i < count; i++) {
      const [place, , node] = [r.BL(), r.BL(), r.BL(), r.BL(), r.BL(), r.BL(), r.BL()];
      const handle = raw.h?.[place]?.[1];
      if (node >= 0 && handle && handle !== '0') nodes.push({ node, handle });
    }
    return nodes;
  }, []);
}

/// A visibility parameter. It throws a `DataError` for a record that does not have exactly this layout: a
/// half-understood one would show wrong states.
export function visibilityOf({ raw }: OtherObject): VisibilityParameter {
  if (!raw) throw new DataError('no data');
  const r = reader(raw);
  const handles = (raw.h ?? []).map(([, handle]) => handle);
  let taken = 0;
  const next = (count: number): Handle[] => {
    if (limited(count, LONGEST_LIST) > handles.length - taken) throw new DataError('handles run out');
    taken += count;
    return handles.slice(taken - count, taken);
  };

  for (const type of ['BL', 'BL', 'BL', 'BS', 'BL'] as const) r[type](); // its place in the graph
  const name = cleaned(r.TV());
  for (const type of ['BL', 'BL', 'BL', 'B', 'B'] as const) r[type]();
  const point = r.BD3();
  r.BS();
  r.BS();
  const grip = r.BL();
  r.B();
  const [label, description] = [cleaned(r.TV()), cleaned(r.TV())];
  r.B();
  const all = next(r.BL());
  const states: VisibilityState[] = [];
  for (let left = limited(r.BL(), MOST_STATES); left > 0; left--) {
    states.push({ name: cleaned(r.TV()), entities: next(r.BL()), elements: next(r.BL()) });
  }
  if (r.left !== 0 || taken !== handles.length) throw new DataError('not a visibility parameter');
  if (![point.x, point.y, point.z].every(Number.isFinite)) throw new DataError('its place is no point');
  return { name, label, description, point, grip, all, states };
}

/// Which state a reference shows, or null. Its block is a copy of the definition, entity by entity, with those
/// invisible that the state hides.
export function stateShown(parameter: VisibilityParameter, definition: Block | undefined, reference: Block | undefined): string | null {
  if (!definition || !reference || definition.entities.length !== reference.entities.length) return null;
  const shown = new Set(definition.entities.filter((_, i) => !reference.entities[i].invisible).map((entity) => entity.handle));
  const state = parameter.states.find(({ entities }) => entities.length === shown.size && entities.every((entity) => shown.has(entity)));
  return state?.name ?? null;
}

function limited(count: number, most: number): number {
  if (count < 0 || count > most) throw new DataError(`a count of ${count}`);
  return count;
}

/// Without the control characters that some programs leave in names.
const cleaned = (text: string): string => text.replace(/\p{Cc}/gu, '').trim();

function attempt<T>(read: () => T, otherwise: T): T {
  try {
    return read();
  } catch (error) {
    if (error instanceof DataError) return otherwise;
    throw error;
  }
}
