/// Stairs in the model: one IfcStair for each, with its flights, landings and railings as parts. The stair keeps the
/// whole definition; its parts are made anew when that or its levels change, and the floor above opens over it.

import { add, direction, distance, left, mul, sub, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { pinGuard } from '../model/pins';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { addElement, addPart, elementsOf, partsOf, predefinedType, storeyId } from '../write/elements';
import { headroomKinds, syncCut, type FloorsAbove, type HeadroomCut } from '../floors/headroom';
import { levelHigher, readLevels, topLevelChoices, type Level } from '../model/levels';
import { choice, fieldRows, flag, identifier, inUse, length, ownSet, readFields, real, shapeKey, size } from '../write/own-sets';
import { flightSide, STAIR_LIMITS, stairLayout, surfacesAbove, type StairFlight, type StairLanding, type StairLayout, type StairShape } from './stair-layout';

export const STAIR_PSET = 'Orvane_Stair';
export const STAIR_CUT = 'Orvane_StairCut';
const FIELDS = {
  kind: choice('Kind', 'straight', 'l', 'u', 'spiral'),
  turn: choice('Turn', 'left', 'right'),
  x: length('StartX', 0),
  y: length('StartY', 0),
  angle: real('Angle', 0, 6),
  width: size('Width', 0),
  riserMax: size('RiserMax', 0),
  tread: size('Tread', 0),
  split: real('Split', 0),
  gap: length('Gap', 0),
  post: length('Post', 0),
  railings: choice('Railings', 'both', 'left', 'right', 'none'),
  well: flag('Well'),
  top: choice('Top', 'level', 'rise'),
  topLevel: identifier('TopLevel'),
  rise: length('Rise', 0),
  fixedHeight: length('FixedHeight', 0),
  key: identifier('ShapeKey'),
};

export interface StairSpec extends StairShape {
  railings: 'both' | 'left' | 'right' | 'none';
  well: boolean; // opens the floor that it arrives at
  top: 'level' | 'rise';
  topLevel: string; // GlobalId of the level it climbs to; empty for the next one up
  rise: number; // mm, of its own
  fixedHeight: number; // mm, where there is no level above; 0 for its level's height
}
export interface Stair extends StairSpec {
  id: number;
  guid: string;
  storey: number | null;
  parts: number[];
  key: string;
}

export const STAIR_DEFAULTS: Omit<StairSpec, 'start'> = {
  kind: 'straight', turn: 'left', angle: 0, width: 1000, riserMax: 180, tread: 270, split: 0, gap: 100, post: 150,
  railings: 'both', well: true, top: 'level', topLevel: '', rise: 0, fixedHeight: 0,
};
export const SPIRAL_DEFAULTS = { riserMax: 200, tread: 230, width: 762 };

const WAIST = 150; // mm
const TREAD = 50; // mm, of a spiral stair
const INSET = 40; // mm from a flight's edge to its railing
const RAIL = 900; // mm, of its top above the noses
const BAR = 40; // mm
const POSTS = 1500; // mm between them
const USUAL = 2743; // mm
const PASSED = 600; // mm above a floor's underside: steps higher up leave it whole

export function readStairs(w: ModelWriter, storey: number | null = null): Stair[] {
  if (!inUse(w, STAIR_PSET)) return [];
  return elementsOf(w, 'IFCSTAIR', storey).flatMap((id) => {
    const set = ownSet(w, id, STAIR_PSET);
    if (!set) return [];
    const { x, y, ...fields } = readFields(set, FIELDS);
    return [{ ...fields, id, guid: w.guidOf(id) ?? '', storey: storey ?? w.storeyOf(id), start: [x, y] as Point, parts: partsOf(w, id) }];
  });
}

/// How high a stair climbs, and the level that it arrives at.
export function stairHeight({ top, rise, topLevel, fixedHeight }: Pick<StairSpec, 'top' | 'rise' | 'topLevel' | 'fixedHeight'>, storey: number | null, levels: readonly Level[]): { height: number; top: Level | null } {
  if (top === 'rise' && rise > 0) return { height: rise, top: null };
  const own = levels.find(({ id }) => id === storey);
  const to = topLevel ? levels.find(({ guid }) => guid === topLevel) : storey === null ? null : levelHigher(levels, storey);
  if (own && to && to.elevation > own.elevation + 100) return { height: to.elevation - own.elevation, top: to };
  return { height: fixedHeight > 0 ? fixedHeight : (own?.height ?? USUAL), top: null };
}

export function layoutOf(stair: Stair, levels: readonly Level[]): StairLayout | null {
  const layout = stairLayout(stair, stairHeight(stair, stair.storey, levels).height);
  return 'error' in layout ? null : layout;
}

// Writing

const TYPES = { straight: 'STRAIGHT_RUN_STAIR', l: 'QUARTER_TURN_STAIR', u: 'HALF_TURN_STAIR', spiral: 'SPIRAL_STAIR' } as const;

function writeStair(w: ModelWriter, id: number, storey: number, spec: StairSpec, levels = readLevels(w)): void {
  const { height } = stairHeight(spec, storey, levels);
  const layout = stairLayout(spec, height);
  if ('error' in layout) refuse(layout.error);
  const old = partsOf(w, id);
  if (old.length) w.dropProduct(old);
  for (const piece of layout.pieces) {
    if (piece.kind === 'landing') writeLanding(w, id, piece);
    else writeFlight(w, id, piece, layout, spec);
  }
  const { start, ...fields } = spec;
  w.upsertPset(id, STAIR_PSET, fieldRows(w, FIELDS, { ...fields, x: start[0], y: start[1], key: shapeKey(height) }));
  w.upsertPset(id, 'Pset_StairCommon', [
    ['NumberOfRiser', 'IFCCOUNTMEASURE', layout.risers],
    ['NumberOfTreads', 'IFCCOUNTMEASURE', layout.risers - 1],
    ['RiserHeight', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(layout.riser), 4)],
    ['TreadLength', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(layout.tread), 4)],
  ]);
}

function writeLanding(w: ModelWriter, stair: number, { poly, z }: StairLanding): void {
  const part = addPart(w, stair, { className: 'IFCSLAB', name: t('res.stair.landing'), predefined: 'LANDING' });
  w.setShape(part, [w.rep('body', 'Body', 'SweptSolid', [w.extrude(w.profile(poly), z - WAIST, WAIST)])]);
  w.associateMaterial(part, w.material('concrete'));
}

function writeFlight(w: ModelWriter, stair: number, flight: StairFlight, layout: StairLayout, { width, railings, turn, post }: StairSpec): void {
  const part = addPart(w, stair, { className: 'IFCSTAIRFLIGHT', name: t('res.stair.flight'), predefined: flight.spiral ? 'SPIRAL' : 'STRAIGHT' });
  const solids = flight.spiral ? spiralSolids(w, flight, layout, post) : [flightSolid(w, flight, layout, width)];
  w.setShape(part, [w.rep('body', 'Body', 'SweptSolid', solids)]);
  const line = w.touch(part);
  const length = (mm: number) => w.T('IFCPOSITIVELENGTHMEASURE', w.round(w.u(mm), 4));
  const sizes = { [w.v4 ? 'NumberOfRisers' : 'NumberOfRiser']: flight.treads.length + 1, NumberOfTreads: flight.treads.length, RiserHeight: length(layout.riser), TreadLength: length(layout.tread) };
  w.write(Object.assign(line, sizes));
  w.associateMaterial(part, w.material('concrete'));

  // railings are named as one goes up; a spiral stair has its post on the inner side
  const sides = (['left', 'right'] as const).filter((side) => railings === 'both' || railings === side).filter((side) => !flight.spiral || side !== turn);
  for (const side of sides) {
    const rail = addPart(w, stair, { className: 'IFCRAILING', name: t('res.stair.railing'), predefined: 'HANDRAIL' });
    const off = (side === 'left' ? 1 : -1) * (width / 2 - INSET);
    w.setShape(rail, [w.rep('body', 'Body', 'SweptSolid', railSolids(w, flight, layout, noses(flight, layout, width, turn, post), off))]);
  }
}

function flightSolid(w: ModelWriter, flight: StairFlight, layout: StairLayout, width: number): number {
  const u = direction(flight.angle);
  const [x, y] = add(flight.from, mul(left(u), width / 2));
  return w.extrudeAt(w.profile(flightSide(flight, layout, WAIST)), w.axisFrame([x, y, flight.z0], [u[1], -u[0], 0], [u[0], u[1], 0]), width);
}

function spiralSolids(w: ModelWriter, { treads }: StairFlight, { centre, height }: StairLayout, post: number): number[] {
  const steps = treads.map(({ poly, z }) => w.extrude(w.profile(poly), z - TREAD, TREAD));
  if (!(post > 0) || !centre) return steps;
  const round = Array.from({ length: 16 }, (_, i) => add(centre, mul(direction((i * Math.PI) / 8), post / 2)));
  return [w.extrude(w.profile(round), 0, height), ...steps];
}

/// Places on a flight by how far it has gone along the walk line, and how far to its left.
type Noses = (s: number, off: number) => Point;

function noses({ from, angle, spiral }: StairFlight, { centre }: StairLayout, width: number, turn: 'left' | 'right', post: number): Noses {
  if (!spiral || !centre) return (s, off) => add(add(from, mul(direction(angle), s)), mul(left(direction(angle)), off));
  const way = turn === 'left' ? 1 : -1;
  const radius = post / 2 + (width * 2) / 3;
  const middle = post / 2 + width / 2;
  const spoke = Math.atan2(...(sub(from, centre).toReversed() as Point));
  return (s, off) => add(centre, mul(direction(spoke + (way * s) / radius), middle - way * off));
}

/// A rail along the noses of the steps, whose posts stand on treads: a few on a straight flight, one on every wedge.
function railSolids(w: ModelWriter, { treads, z0, spiral }: StairFlight, { riser, tread }: StairLayout, at: Noses, off: number): number[] {
  const last = treads.length - 1;
  const gaps = Math.max(1, Math.ceil((last * tread) / POSTS));
  const posts = [...new Set(Array.from({ length: gaps + 1 }, (_, i) => Math.round((i * last) / gaps)))];
  const stretches = spiral ? treads.map((_, i) => ({ first: i, count: 1, posts: [0] })) : [{ first: 0, count: treads.length, posts }];
  return stretches.map(({ first, count, posts: on }) => {
    const [a, b] = [at(first * tread, off), at((first + count) * tread, off)];
    const u = unit(sub(b, a))!;
    const [x, y] = add(a, mul(left(u), BAR / 2));
    const frame = w.axisFrame([x, y, z0 + (first + 1) * riser], [u[1], -u[0], 0], [u[0], u[1], 0]);
    return w.extrudeAt(w.profile(railSide(distance(a, b), count * riser, on.map((step) => step / count))), frame, BAR);
  });
}

/// A railing from its side, with the places of its posts as parts of its length.
export function railSide(long: number, rise: number, posts: readonly number[]): Point[] {
  const under = (s: number): Point => [s, (rise * s) / long + RAIL - BAR];
  const stands = posts.flatMap((part): Point[] => {
    const [s, foot] = [part * long, part * rise];
    return [...(s > 0 ? [under(s)] : []), [s, foot], [s + BAR, foot], under(s + BAR)];
  });
  return [...stands, under(long), [long, rise + RAIL], [0, RAIL]];
}

export interface NewStair extends Partial<StairSpec> {
  storey: string; // GlobalId
  start: Point;
  guid?: string;
}

export function writeStairNew(w: ModelWriter, { storey, guid, ...spec }: NewStair): { id: number; guid: string } {
  const whole: StairSpec = { ...STAIR_DEFAULTS, ...(spec.kind === 'spiral' ? SPIRAL_DEFAULTS : {}), ...spec };
  const on = storeyId(w, storey);
  const made = addElement(w, { className: 'IFCSTAIR', storey: on, guid, name: t('res.stair'), predefined: TYPES[whole.kind] });
  writeStair(w, made.id, on, whole);
  return made;
}

const findStair = (w: ModelWriter, guid: string): Stair => readStairs(w).find((stair) => stair.guid === guid) ?? refuse('model.err.gone');

export const placeStair = (spec: NewStair) =>
  op((w) => {
    const { id } = writeStairNew(w, spec);
    return { id, ids: [id] };
  });

export const changeStair = (guid: string, changes: Partial<StairSpec>) =>
  op((w) => {
    const stair = findStair(w, guid);
    pinGuard(w, stair.id);
    const { kind = stair.kind } = changes;
    if (kind !== stair.kind) w.write({ ...w.touch(stair.id), [w.v4 ? 'PredefinedType' : 'ShapeType']: predefinedType(w, 'IFCSTAIR', TYPES[kind], w.v4 ? 'PredefinedType' : 'ShapeType') });
    writeStair(w, stair.id, stair.storey!, { ...stair, ...changes });
    return { id: stair.id, ids: [stair.id] };
  });

export const removeStairs = (guids: readonly string[]) =>
  op((w) => {
    const gone = readStairs(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.flatMap(({ id, parts }) => [id, ...parts]));
    return { id: null, ids: [] };
  });

/// Takes a stair through a motion of the plan; a mirror changes its hand.
export function xformStairIn(w: ModelWriter, guid: string, { pt, ang, flip }: { pt(p: Point): Point; ang(degrees: number): number; flip?: boolean }): { id: number; guid: string } {
  const stair = findStair(w, guid);
  const other = <S extends string>(side: S) => (!flip ? side : side === 'left' ? 'right' : side === 'right' ? 'left' : side) as S;
  writeStair(w, stair.id, stair.storey!, { ...stair, start: pt(stair.start), angle: ang(stair.angle), turn: other(stair.turn), railings: other(stair.railings) });
  return { id: stair.id, guid };
}

/// Writes the stairs again whose height has changed, and gives how many.
export function syncStairs(w: ModelWriter): number {
  const stairs = readStairs(w);
  const levels = stairs.length ? readLevels(w) : [];
  let count = 0;
  for (const stair of stairs) {
    const { height } = stairHeight(stair, stair.storey, levels);
    // a level that sank to the stair's foot leaves it as it was
    if (shapeKey(height) === stair.key || 'error' in stairLayout(stair, height)) continue;
    writeStair(w, stair.id, stair.storey!, stair, levels);
    count++;
  }
  return count;
}

headroomKinds.push({
  set: STAIR_CUT,
  prop: 'Stair',
  sync(w: ModelWriter, floors: FloorsAbove, known: readonly HeadroomCut[]) {
    const stairs = readStairs(w).filter(({ well }) => well);
    const levels = stairs.length ? readLevels(w) : [];
    return stairs.flatMap((stair) => {
      const { top, height } = stairHeight(stair, stair.storey, levels);
      const layout = layoutOf(stair, levels);
      if (!top || !layout || stair.storey === null) return [];
      syncCut(w, {
        owner: stair.guid,
        set: STAIR_CUT,
        prop: 'Stair',
        name: t('res.st.well'),
        storey: stair.storey,
        levels,
        targets: [...topLevelChoices(levels, stair.storey).filter(({ elevation }) => elevation < top.elevation && elevation > top.elevation - height), top], // it may pass floors on its way
        headroom: STAIR_LIMITS.headroom,
        surface: (above) => surfacesAbove(layout, above, above + STAIR_LIMITS.headroom + PASSED),
        floors,
        known: known.filter(({ set }) => set === STAIR_CUT),
      });
      return [stair.guid];
    });
  },
});
