/// Drafting items: the lines, arcs, circles, hatches, masks and placed pieces that somebody drew into a view. Each is
/// an annotation on its storey whose shape holds its geometry; what else is known of it stands in a property set.
/// Points are plan millimetres of the view's level, in a drafting view millimetres of the drawing.

import { add, distance, polygonArea, type Point, type Polygon } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { addElement, storeyId } from '../../write/elements';
import { inUse, ownSet } from '../../write/own-sets';
import type { Row } from '../../write/line-writer';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { viewOnStorey } from '../view-of-storey';
import { PATTERN_KEYS, type PatternKey } from './patterns';
import { placedCurves } from './piece-records';
import { readDrawn, writeDrawn } from './shapes';

export const DRAFT_PSET = 'Orvane_Drafting';
export const TAG_PSET = 'Orvane_DraftingOwner';
export const KINDS = ['lines', 'arc', 'circle', 'hatch', 'mask', 'piece'] as const;
export type DraftingKind = (typeof KINDS)[number];

export interface Placement {
  x: number;
  y: number;
  angle: number; // degrees
  mirror: boolean;
}

export interface DraftingItem extends Placement {
  id: number;
  guid: string;
  kind: DraftingKind;
  view: string; // key of the view it shows in
  storey: number | null;
  order: number; // higher is drawn later
  pts: Point[];
  closed: boolean;
  holes: Point[][];
  center: Point;
  radius: number;
  a0: number; // degrees, to a1 counter-clockwise
  a1: number;
  pattern: PatternKey;
  scale: number; // of the pattern
  edge: boolean; // a mask shows its outline
  piece: string; // id
}

/// An item as somebody draws it.
export type DraftingSpec =
  | { kind: 'lines'; pts: Polygon; closed?: boolean }
  | { kind: 'arc'; center: Point; radius: number; a0: number; a1: number }
  | { kind: 'circle'; center: Point; radius: number }
  | { kind: 'hatch'; pts: Polygon; holes?: readonly Polygon[]; pattern: string; scale: number }
  | { kind: 'mask'; pts: Polygon; holes?: readonly Polygon[]; edge?: boolean }
  | ({ kind: 'piece'; piece: string } & Placement);

export type NewDrafting = DraftingSpec & { view: string; level: string }; // GlobalId of its storey

// Reading

export function readDrafting(w: ModelWriter): DraftingItem[] {
  if (!inUse(w, DRAFT_PSET)) return [];
  return w.index.ofType('IFCANNOTATION').flatMap((id) => readItem(w, id) ?? []).sort(inOrder);
}

const inOrder = (a: DraftingItem, b: DraftingItem) => a.order - b.order || a.id - b.id;

function readItem(w: ModelWriter, id: number): DraftingItem | null {
  const set = ownSet(w, id, DRAFT_PSET);
  const kind = set && KINDS.find((each) => each === set.text('Kind'));
  if (!kind) return null;
  const storey = w.storeyOf().get(id) ?? null;
  const { pts, closed, holes, curves, center = [0, 0], radius = 0, a0 = 0, a1 = 360 } = readDrawn(w, id);
  return {
    id,
    guid: w.guidOf(id) ?? '',
    kind,
    view: viewOnStorey(w, set.text('View'), storey),
    storey,
    order: set.number('Order', 0),
    pts: kind === 'piece' ? curves.flat() : pts,
    closed: kind === 'lines' && closed,
    holes,
    center,
    radius,
    a0,
    a1,
    pattern: PATTERN_KEYS.find((each) => each === set.text('Pattern')) ?? 'diagonal',
    scale: cleanFactor(set.number('PatternScale')) ?? 1,
    edge: !set.has('Edge') || set.yes('Edge'),
    piece: set.text('Piece'),
    x: set.number('X', 0),
    y: set.number('Y', 0),
    angle: set.number('Angle', 0),
    mirror: set.yes('Mirror'),
  };
}

/// The item as it could be drawn again.
export function specOf(item: DraftingItem): DraftingSpec {
  const { kind, pts, closed, holes, center, radius, a0, a1, pattern, scale, edge, piece, x, y, angle, mirror } = item;
  switch (kind) {
    case 'lines':
      return { kind, pts, closed };
    case 'arc':
      return { kind, center, radius, a0, a1 };
    case 'circle':
      return { kind, center, radius };
    case 'hatch':
      return { kind, pts, holes, pattern, scale };
    case 'mask':
      return { kind, pts, holes, edge };
    case 'piece':
      return { kind, piece, x, y, angle, mirror };
  }
}

const cleanFactor = (value: unknown): number | null => (typeof value === 'number' && value > 0 && Number.isFinite(value) ? Math.round(value * 1000) / 1000 || null : null);

// Rules

const SLACK = 1e-9;

/// Refuses what is too small to be seen. Details are drawn finer than plans.
export function checkDrafting(spec: DraftingSpec, view: string): void {
  const fine = view.startsWith('drafting:');
  if (spec.kind === 'piece') return;
  if (spec.kind === 'arc' || spec.kind === 'circle') {
    const sweep = spec.kind === 'arc' ? spec.a1 - spec.a0 : 360;
    if (!(spec.radius >= (fine ? 0.1 : 1)) || !(sweep >= 1 && sweep <= 360 + SLACK)) refuse('model.err.dr.short');
  } else if (spec.kind === 'lines') {
    const length = spec.pts.slice(1).reduce((sum, p, i) => sum + distance(spec.pts[i], p), 0);
    if (spec.pts.length < 2 || !(length >= (fine ? 1 : 10))) refuse('model.err.dr.short');
  } else {
    const area = Math.abs(polygonArea(spec.pts)) - (spec.holes ?? []).reduce((sum, hole) => sum + Math.abs(polygonArea(hole)), 0);
    if (spec.pts.length < 3 || !(area >= (fine ? 1 : 100))) refuse('model.err.dr.area');
    if (spec.kind === 'hatch' && !(PATTERN_KEYS as string[]).includes(spec.pattern)) refuse('model.err.dr.pattern');
  }
}

// Writing

const NAMES: Record<DraftingKind, string> = { lines: 'Drafting lines', arc: 'Drafting arc', circle: 'Drafting circle', hatch: 'Hatch', mask: 'Mask', piece: 'Drafting piece' };

const mm = (value: number) => Math.round(value * 1000) / 1000 || 0;
const placementRows = ({ x, y, angle, mirror }: Placement): Row[] => [
  ['X', 'IFCREAL', mm(x)],
  ['Y', 'IFCREAL', mm(y)],
  ['Angle', 'IFCREAL', Math.round(angle * 1e4) / 1e4 || 0],
  ['Mirror', 'IFCBOOLEAN', mirror],
];

function settingsOf(spec: DraftingSpec): Row[] {
  if (spec.kind === 'hatch') return [['Pattern', 'IFCLABEL', spec.pattern], ['PatternScale', 'IFCREAL', cleanFactor(spec.scale) ?? 1]];
  if (spec.kind === 'mask') return [['Edge', 'IFCBOOLEAN', spec.edge !== false]];
  return spec.kind === 'piece' ? [['Piece', 'IFCLABEL', spec.piece], ...placementRows(spec)] : [];
}

/// The shape of an item, written anew.
export const drawAgain = (w: ModelWriter, id: number, spec: DraftingSpec): void => writeDrawn(w, id, spec, spec.kind === 'piece' ? placedCurves(w, spec) : []);

const tops = new WeakMap<ModelWriter, Map<string, number>>();

/// The order that comes last in a view. It is looked up once for each change.
function topOf(w: ModelWriter, view: string): number {
  let known = tops.get(w);
  if (!known) {
    tops.set(w, (known = new Map()));
    for (const item of readDrafting(w)) known.set(item.view, Math.max(known.get(item.view) ?? 0, item.order));
  }
  return known.get(view) ?? 0;
}

export interface Added {
  id: number;
  ids: number[];
  made: Map<string, number>;
}

export function addDraftingIn(w: ModelWriter, given: NewDrafting): Added {
  const { view, level } = given;
  checkDrafting(given, view);
  const storey = storeyId(w, level);
  const top = topOf(w, view);
  const { id, guid } = addElement(w, { className: 'IFCANNOTATION', storey, name: NAMES[given.kind], objectType: 'Drafting', predefined: 'USERDEFINED' });
  drawAgain(w, id, given);
  w.upsertPset(id, DRAFT_PSET, [['Kind', 'IFCLABEL', given.kind], ['View', 'IFCLABEL', view], ...settingsOf(given), ...(top ? [['Order', 'IFCINTEGER', top] as const] : [])]);
  return { id, ids: [id], made: new Map([[guid, id]]) };
}

export const addDrafting = (spec: NewDrafting) => {
  const given = structuredClone(spec);
  return op((w) => addDraftingIn(w, given));
};

/// The chosen items in drawing order; refused when none of them is there.
function chosen(w: ModelWriter, guids: readonly string[]): DraftingItem[] {
  const wanted = new Set(guids);
  const found = readDrafting(w).filter(({ guid }) => wanted.has(guid));
  return found.length ? found : refuse('model.err.gone');
}

const touched = (items: readonly DraftingItem[]) => ({ id: items[0]?.id ?? null, ids: items.map(({ id }) => id) });

export interface DraftingChange {
  pattern?: string;
  scale?: number;
  edge?: boolean;
  angle?: number;
  mirror?: boolean;
}

/// Changes settings. An item passes over those that don't fit its kind.
export const changeDrafting = (guids: readonly string[], change: DraftingChange) =>
  op((w) => {
    if (change.pattern !== undefined && !(PATTERN_KEYS as string[]).includes(change.pattern)) refuse('model.err.dr.pattern');
    const items = chosen(w, guids);
    for (const item of items) {
      const { id, kind } = item;
      if (kind === 'piece' && (change.angle !== undefined || change.mirror !== undefined)) {
        const next = { ...item, kind, angle: Number.isFinite(change.angle) ? change.angle! : item.angle, mirror: change.mirror === undefined ? item.mirror : !!change.mirror };
        drawAgain(w, id, next);
        w.upsertPset(id, DRAFT_PSET, placementRows(next).slice(2));
      } else if (kind === 'mask' && change.edge !== undefined) w.upsertPset(id, DRAFT_PSET, [['Edge', 'IFCBOOLEAN', !!change.edge]]);
      else if (kind === 'hatch' && (change.pattern !== undefined || change.scale !== undefined)) {
        const next = { ...item, kind, pattern: change.pattern ?? item.pattern, scale: cleanFactor(change.scale) ?? item.scale };
        drawAgain(w, id, next);
        w.upsertPset(id, DRAFT_PSET, settingsOf(next));
      }
    }
    return touched(items);
  });

/// Gives an item another geometry; the rest of it stays.
export const redrawDrafting = (guid: string, spec: DraftingSpec) => {
  const given = structuredClone(spec);
  return op((w) => {
    const items = chosen(w, [guid]);
    const [{ id, view }] = items;
    checkDrafting(given, view);
    drawAgain(w, id, given);
    w.upsertPset(id, DRAFT_PSET, settingsOf(given));
    return touched(items);
  });
};

export const moveDrafting = (guids: readonly string[], dx: number, dy: number) =>
  op((w) => {
    if (!Number.isFinite(dx) || !Number.isFinite(dy)) refuse('model.err.length');
    const items = chosen(w, guids);
    for (const item of items) reshapeIn(w, item, (p) => add(p, [dx, dy]));
    return touched(items);
  });

/// Sends an item through a motion of the plan that keeps shapes alike: `angle` turns a direction in degrees, `size` is
/// the factor of lengths, and a flip mirrors.
export function reshapeIn(w: ModelWriter, item: DraftingItem, pt: (p: Point) => Point, angle = (degrees: number) => degrees, size = 1, flip = false): void {
  const { id, kind, pts, holes, center, a0, a1 } = item;
  if (kind === 'piece') {
    const [x, y] = pt([item.x, item.y]);
    const next = { ...item, kind, x, y, angle: (angle(item.angle) + (flip ? 180 : 0)) % 360, mirror: item.mirror !== flip };
    drawAgain(w, id, next);
    return void w.upsertPset(id, DRAFT_PSET, placementRows(next));
  }
  const start = flip ? angle(a1) : angle(a0);
  const next = { ...item, pts: pts.map(pt), holes: holes.map((hole) => hole.map(pt)), center: pt(center), radius: item.radius * size, ...(kind === 'arc' && { a0: start, a1: start + a1 - a0 }) };
  drawAgain(w, id, specOf(next));
}

/// Puts items before or behind all others of their view. Among themselves they stay in order.
export const orderDrafting = (guids: readonly string[], to: string) =>
  op((w) => {
    const items = chosen(w, guids);
    const all = readDrafting(w);
    for (const view of new Set(items.map((item) => item.view))) {
      const own = items.filter((item) => item.view === view);
      const others = all.filter((item) => item.view === view && !own.some(({ id }) => id === item.id)).map(({ order }) => order);
      const first = to === 'back' ? others.reduce((a, b) => Math.min(a, b), 0) - own.length : others.reduce((a, b) => Math.max(a, b), 0) + 1;
      own.forEach(({ id }, i) => w.upsertPset(id, DRAFT_PSET, [['Order', 'IFCINTEGER', first + i]]));
    }
    return touched(items);
  });

export const removeDrafting = (guids: readonly string[]) =>
  op((w) => {
    const gone = readDrafting(w).flatMap(({ guid, id }) => (guids.includes(guid) ? [id] : []));
    if (gone.length) w.dropProduct(gone);
    return { id: null, ids: [] };
  });

/// Removes what is drawn in some views, when they go. It gives how many items that were.
export function removeDraftingInViews(w: ModelWriter, keys: ReadonlySet<string>): number {
  const gone = readDrafting(w).flatMap(({ view, id }) => (keys.has(view) ? [id] : []));
  if (gone.length) w.dropProduct(gone);
  return gone.length;
}

// Drawings that belong to somebody, who replaces them as a whole

const MOST_PUT = 4000;

export function putDrafting(tag: string, items: readonly (DraftingSpec & { view?: string; level: string })[]) {
  const owner = tag.replace(/[^\w.-]/g, '').slice(0, 40);
  if (!owner) throw new Error('putDrafting: a tag');
  const given = structuredClone(items.slice(0, MOST_PUT));
  return op((w) => {
    const old = readDrafting(w).flatMap(({ id }) => (ownSet(w, id, TAG_PSET)?.text('Tag') === owner ? [id] : []));
    if (old.length) w.dropProduct(old);
    const made = new Map<string, number>();
    const ids = given.map((item) => {
      const added = addDraftingIn(w, { ...item, view: item.view || `plan:${item.level}` });
      w.upsertPset(added.id, TAG_PSET, [['Tag', 'IFCLABEL', owner]]);
      for (const [guid, id] of added.made) made.set(guid, id);
      return added.id;
    });
    return { id: ids[0] ?? null, ids, made, removed: old.length };
  });
}
