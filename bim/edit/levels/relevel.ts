/// Planning what moves to another level, or gets another material, and why the rest stays as it is.

import { refuse } from '../../../base/refusal';
import { has, t } from '../../../shell/texts/i18n';
import { levelUp } from '../../building/level-changes';
import { CEILING_PSET } from '../../floors/ceilings/ceilings';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { FLOOR_PSET } from '../../floors/loop-floors';
import { readLevels, topLevelChoices, type Level } from '../../model/levels';
import { ownSet } from '../../write/own-sets';
import { readRailings } from '../../stairs/railings/railings';
import { readRamps } from '../../stairs/ramps/ramps';
import { readRoofPlanes } from '../../roofs/roof-planes';
import { ROOF_PSET } from '../../roofs/roofs';
import { readStairs } from '../../stairs/stairs';
import { readBeams } from '../../structure/beams';
import { readColumns } from '../../structure/columns';
import { readFootings, readPiles } from '../../structure/footings';
import { isPinned } from '../../model/pins';
import type { ProjectMaterial } from '../../model/project/material';
import { readMaterials } from '../../model/project/materials';
import { readWalls } from '../../walls/wall-model';
import type { ModelWriter } from '../../write/writer';

export type Keep = 'height' | 'offset'; // in space, or above the level
export type MoveKind = 'wall' | 'column' | 'beam' | 'floor' | 'item' | 'stair' | 'ramp' | 'railing' | 'roofplane' | 'footing' | 'run';

export interface Movable {
  id: number;
  guid: string;
  storey: number | null;
}
export interface Indexed {
  kind: MoveKind;
  record: Movable;
}

/// The readers of each kind, the later ones counting for an element that several know. Features add theirs.
export const movables: { kind: MoveKind; read: (w: ModelWriter) => readonly Movable[] }[] = [
  { kind: 'wall', read: (w) => readWalls(w) },
  { kind: 'column', read: (w) => readColumns(w) },
  { kind: 'beam', read: (w) => readBeams(w) },
  { kind: 'floor', read: (w) => readDrawnFloors(w) },
  { kind: 'ramp', read: (w) => readRamps(w) },
  { kind: 'stair', read: (w) => readStairs(w) },
  { kind: 'railing', read: (w) => readRailings(w) },
  { kind: 'footing', read: (w) => [...readFootings(w), ...readPiles(w)] },
  // on the level that it is drawn on, though the one above holds it
  { kind: 'roofplane', read: (w) => readRoofPlanes(w).map((plane) => ({ ...plane, storey: w.byGuid(plane.level) })) },
];

/// What stands by itself counts as an item, or as what its class says; so do the elements of other programs.
const CLASSES: [begin: string, kind: MoveKind][] = [
  ['IFCWALL', 'wall'], ['IFCCOLUMN', 'column'], ['IFCBEAM', 'beam'], ['IFCSLAB', 'floor'], ['IFCSTAIR', 'stair'], ['IFCRAMP', 'ramp'], ['IFCRAILING', 'railing'],
];
const FOLLOWS = [FLOOR_PSET, CEILING_PSET, ROOF_PSET]; // sets of elements that are laid by the walls below
const OWN_SETS = /^Orvane_/;
/// Rows of own sets that tell what an element stands in or on, or the room that it is laid in.
const BELONGS = /^(Hosts?|Roof|Wall|Cap|SeedX)$/;
const belongs = (w: ModelWriter, id: number): boolean =>
  w.defs(id).some(({ def }) => OWN_SETS.test(w.psetName(def)) && Object.entries(w.propsOf(def)).some(([name, { value }]) => BELONGS.test(name) && value !== null && value !== ''));

function itemAt(w: ModelWriter, id: number): Indexed | null {
  const guid = w.guidOf(id);
  const storey = w.containerOf(id) === null ? null : w.storeyOfId(id); // it may lie in a room
  const { filledBy, voidHost } = w.hostIndex();
  const alone = guid !== null && storey !== null && w.file.type(storey) === 'IFCBUILDINGSTOREY' && w.read.is(id, 'IFCELEMENT') && !filledBy.has(id) && !voidHost.has(id);
  if (!alone || FOLLOWS.some((pset) => ownSet(w, id, pset))) return null;
  const type = w.file.type(id) ?? '';
  return { kind: CLASSES.find(([begin]) => type.startsWith(begin))?.[1] ?? 'item', record: { id, guid, storey } };
}

export function kindIndex(w: ModelWriter): (guid: string) => Indexed | null {
  const known = new Map(movables.flatMap(({ kind, read }) => read(w).map((record): [string, Indexed] => [record.guid, { kind, record }])));
  return (guid) => {
    const id = known.has(guid) ? null : w.productByGuid(guid);
    return known.get(guid) ?? (id === null ? null : itemAt(w, id));
  };
}

export interface Left {
  guid: string;
  kind: string;
  why: string;
}
export interface MovePlan {
  would: { guid: string; kind: MoveKind }[];
  skipped: Left[];
}

const levelOf = (levels: readonly Level[], guid: string): Level => levels.find((each) => each.guid === guid) ?? refuse('relevel.err.nolevel');

export function planMove(w: ModelWriter, { guids = [], level, keep = 'height' }: { guids?: readonly string[]; level: string; keep?: Keep }): MovePlan {
  const target = levelOf(readLevels(w), level);
  const find = kindIndex(w);
  const plan: MovePlan = { would: [], skipped: [] };
  for (const guid of new Set(guids)) {
    const found = find(guid);
    const kind = found?.kind ?? '';
    const why = !found
      ? w.productByGuid(guid) === null ? 'none' : 'kind'
      : found.record.storey === target.id ? 'same'
      : belongs(w, found.record.id) ? 'kind'
      : isPinned(w, found.record.id) ? 'pinned'
      : keep === 'height' && (kind === 'stair' || kind === 'ramp') ? 'height'
      : '';
    if (why) plan.skipped.push({ guid, kind, why });
    else plan.would.push({ guid, kind: found!.kind });
  }
  return plan;
}

// Materials

export interface MaterialPlan {
  would: { guid: string }[];
  skipped: Left[];
  material: ProjectMaterial;
}

const LAYERED = /^IFCMATERIAL(LAYERSETUSAGE|LAYERSET|LAYER|CONSTITUENTSET|PROFILESETUSAGE)$/;

export function layeredMaterial(w: ModelWriter, id: number): boolean {
  const type = w.typeOf(id);
  const found = w.materialRel(id) ?? (type === null ? null : w.materialRel(type));
  return !!found && LAYERED.test(w.file.type(found.def) ?? '');
}

export function planMaterial(w: ModelWriter, { guids = [], material: wanted }: { guids?: readonly string[]; material: string }): MaterialPlan {
  const plain = wanted.toLowerCase();
  const all = readMaterials(w);
  const material = all.find(({ id }) => id === wanted) ?? all.find(({ name }) => name.toLowerCase() === plain) ?? refuse('relevel.err.nomaterial');
  const plan: MaterialPlan = { would: [], skipped: [], material };
  for (const guid of new Set(guids)) {
    const id = w.productByGuid(guid);
    const why = id === null ? 'none' : isPinned(w, id) ? 'pinned' : layeredMaterial(w, id) ? 'layers' : '';
    if (why) plan.skipped.push({ guid, kind: '', why });
    else plan.would.push({ guid });
  }
  return plan;
}

// Tops

export interface Top {
  topLevel: string; // GlobalId, or empty for a fixed height
  topOffset: number;
  height: number;
}

/// The top of a column or beam on another level. `top` is how high it was above the old one.
export function topFor(levels: readonly Level[], element: Top, from: Level, to: Level, keep: Keep, top: number): Top {
  const bound = levels.find(({ guid }) => guid === element.topLevel);
  const { topLevel, topOffset, height } = element;
  if (keep === 'offset') {
    // counted within each building: the levels of others may lie between
    const up = topLevelChoices(levels, from.id).findIndex((each) => each === bound) + 1;
    const next = up > 0 ? levelUp(levels, to.id, up) : null;
    return next ? { topLevel: next.guid, topOffset, height } : { topLevel: '', topOffset: 0, height: top };
  }
  if (bound && bound.elevation > to.elevation + 1) return { topLevel, topOffset, height };
  return { topLevel: '', topOffset: 0, height: from.elevation + top - to.elevation };
}

// Words

export function skipText(skipped: readonly Pick<Left, 'why'>[]): string {
  const counts = new Map<string, number>();
  for (const { why } of skipped) counts.set(why, (counts.get(why) ?? 0) + 1);
  return [...counts].map(([why, n]) => t('relevel.skipn', { n, why: t(why.includes('.') && has(why) ? why : `relevel.skip.${why}`) })).join('; ');
}

export interface Outcome {
  moved?: readonly unknown[];
  changed?: readonly unknown[];
  skipped: readonly Pick<Left, 'why'>[];
}

export function doneText(kind: string, { moved = [], changed = [], skipped }: Outcome, name: string): string {
  const moves = kind === 'move';
  const first = t(moves ? 'relevel.done' : 'relevel.matdone', { n: (moves ? moved : changed).length, level: name, name });
  return skipped.length ? `${first} ${t('relevel.skipped', { list: skipText(skipped) })}` : first;
}
