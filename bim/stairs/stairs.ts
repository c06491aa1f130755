/// Stairs in the model: one IfcStair for each, with its flights, landings and railings as parts. The stair keeps the
/// whole definition; its parts are made anew when that or its levels change, and the floor above opens over it.

import { add, direction, mul, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { pinGuard } from '../model/pins';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { addElement, addPart, elementsOf, partsOf, predefinedType, storeyId } from '../write/elements';
import { headroomKinds, syncCut, type FloorsAbove, type HeadroomCut } from '../floors/headroom';
import { levelHigher, readLevels, topLevelChoices, type Level } from '../model/levels';
import { choice, fieldRows, flag, identifier, inUse, label, length, ownSet, points, readFields, real, shapeKey, size } from '../write/own-sets';
import { overlapArea } from '../plan/geometry/space-geometry';
import { shapeOf } from '../structure/beams';
import { readWalls } from '../walls/wall-model';
import { railingSolids } from './railings/railing-body';
import { LEAST_HEIGHT } from './railings/railing-parts';
import { flightSolids, WAIST } from './stair-body';
import { isSteel, STAIR_LIMITS, stairLayout, surfacesAbove, type StairLayout, type StairShape } from './stair-layout';
import { stairRailing } from './stair-rails';
import { steelRecord } from './steel/steel-layout';
import { profileOf, STEEL_PSET, stairItems, steelOf } from './steel/steel-model';
import { cutList, DEFAULT_RULE, TREAD_TYPES, type SteelLayout, type TreadType } from './steel/steel-stair';

/**
 * Marks an IfcStair as one that this module can edit: readStairs passes over a stair without this
 * set. The steps, landings and railings are never read back as a definition, only made from it.
 */
export const STAIR_PSET = 'Orvane_Stair';
export const STAIR_CUT = 'Orvane_StairCut';
/**
 * One table serves both reading and writing, so a property renamed here is no longer found in
 * models that were saved under the old name. The start is kept as two lengths, and the optional
 * points as lists of at most one.
 */
const FIELDS = {
  kind: choice('Kind', 'straight', 'l', 'u', 'curved', 'spiral'),
  turn: choice('Turn', 'left', 'right'),
  x: length('StartX', 0),
  y: length('StartY', 0),
  angle: real('Angle', 0, 6),
  width: size('Width', 0),
  riserMax: size('RiserMax', 0),
  tread: size('Tread', 0),
  split: real('Split', 0),
  gap: length('Gap', 0),
  land: choice('Land', 'landing', 'winders'),
  post: length('Post', 0),
  through: points('Through'),
  end: points('End'),
  built: choice('Built', 'solid', 'strings', 'plates', 'steel'),
  rule: label('SteelRule'),
  treadType: choice('TreadType', ...TREAD_TYPES),
  plate: size('Plate', 50),
  embed: length('Embed', 0),
  wallSide: choice('WallSide', 'left', 'right'),
  railings: choice('Railings', 'both', 'left', 'right', 'none'),
  railHeight: size('RailHeight', 900),
  well: flag('Well'),
  top: choice('Top', 'level', 'rise'),
  topLevel: identifier('TopLevel'),
  rise: length('Rise', 0),
  fixedHeight: length('FixedHeight', 0),
  firstFlight: real('FirstFlight', 0, 0),
  key: identifier('ShapeKey'),
};

export interface StairSpec extends StairShape {
  land: 'landing' | 'winders';
  built: 'solid' | 'strings' | 'plates' | 'steel'; // in concrete, of treads between strings, of plates that a wall holds, or by a workshop
  rule: string; // that a steel one is laid out by
  treadType: TreadType;
  plate: number; // mm thick
  embed: number; // mm that plates reach into the wall
  wallSide: 'left' | 'right'; // where that wall is
  railings: 'both' | 'left' | 'right' | 'none';
  railHeight: number; // mm above the noses
  well: boolean; // opens the floor that it arrives at
  top: 'level' | 'rise';
  topLevel: string; // GlobalId of the level it climbs to; empty for the next one up
  rise: number; // mm, of its own
  fixedHeight: number; // mm, where there is no level above; 0 for its level's height
}
/**
 * A stair as read back from the model. Its key is the shapeKey of the height it was last written
 * for, which syncStairs compares with the height it should have now.
 */
export interface Stair extends StairSpec {
  id: number;
  guid: string;
  storey: number | null;
  parts: number[];
  key: string;
  firstFlight: number; // steps before the landing as it was last written
}

export const STAIR_DEFAULTS: Omit<StairSpec, 'start'> = {
  kind: 'straight', turn: 'left', angle: 0, width: 1000, riserMax: 180, tread: 270, split: 0, gap: 100, land: 'landing', post: 150,
  through: null, end: null, built: 'solid', rule: DEFAULT_RULE, treadType: 'folded', plate: 50, embed: 120, wallSide: 'left', railings: 'both', railHeight: 900, well: true, top: 'level', topLevel: '', rise: 0, fixedHeight: 0,
};
/**
 * Laid over STAIR_DEFAULTS for a spiral stair, and under whatever the caller gives: a spiral
 * without a width gets 762, one with 900 keeps 900.
 */
export const SPIRAL_DEFAULTS = { riserMax: 200, tread: 230, width: 762 };

/**
 * The last resort of stairHeight, for a stair whose own level isn't in the list and that has no
 * fixed height.
 */
const USUAL = 2743; // mm
const TOUCH = 500; // mm² that a step may lie in a wall's body
const PASSED = 600; // mm above a floor's underside: steps higher up leave it whole

/**
 * Without a storey it reads the stairs of the whole model and looks up the storey of each, which
 * may then be null.
 */
export function readStairs(w: ModelWriter, storey: number | null = null): Stair[] {
  if (!inUse(w, STAIR_PSET)) return [];
  return elementsOf(w, 'IFCSTAIR', storey).flatMap((id) => {
    const set = ownSet(w, id, STAIR_PSET);
    if (!set) return [];
    const { x, y, through, end, ...fields } = readFields(set, FIELDS);
    // An empty list of points becomes null here, and writeStair turns null back into undefined
    // when it writes.
    return [{ ...fields, through: through[0] ?? null, end: end[0] ?? null, id, guid: w.guidOf(id) ?? '', storey: storey ?? w.storeyOf(id), start: [x, y] as Point, parts: partsOf(w, id) }];
  });
}

/// How high a stair climbs, and the level that it arrives at.
export function stairHeight({ top, rise, topLevel, fixedHeight }: Pick<StairSpec, 'top' | 'rise' | 'topLevel' | 'fixedHeight'>, storey: number | null, levels: readonly Level[]): { height: number; top: Level | null } {
  // A rise of 0 doesn't count as one, so such a stair falls through to the levels. The null top
  // matters as much as the height: the headroom sync opens no floor for a stair that arrives at
  // none.
  if (top === 'rise' && rise > 0) return { height: rise, top: null };
  const own = levels.find(({ id }) => id === storey);
  // A chosen level that is no longer in the list isn't replaced by the next one up; the stair then
  // takes the fallback height below.
  const to = topLevel ? levels.find(({ guid }) => guid === topLevel) : storey === null ? null : levelHigher(levels, storey);
  // The target must lie more than 100 mm higher. From 0 to a level at 3000 the height is 3000; a
  // level at 80 is passed over, and the stair takes its fixed height, or else its own level's.
  if (own && to && to.elevation > own.elevation + 100) return { height: to.elevation - own.elevation, top: to };
  return { height: fixedHeight > 0 ? fixedHeight : (own?.height ?? USUAL), top: null };
}

/// After a level came between two others: stairs that climb to the next one go on arriving where they did.
export function keepArrivals(w: ModelWriter, before: readonly Level[]): void {
  const now = readLevels(w);
  for (const { id, storey, top, topLevel } of readStairs(w)) {
    // Needs the levels as they were before the new one was added. A stair from 0 climbed to 6000
    // and a level came in at 3000: the next one up is now another, so the GlobalId of the level at
    // 6000 is written down as its target. Stairs with a target or a rise of their own need
    // nothing.
    const to = top === 'level' && !topLevel && storey !== null ? levelHigher(before, storey) : null;
    if (to && levelHigher(now, storey!)?.id !== to.id) w.upsertPset(id, STAIR_PSET, fieldRows(w, FIELDS, { topLevel: to.guid }));
  }
}

/**
 * The layout at the stair's present height, with null in place of an error, for callers that just
 * pass over a stair that can't be laid out.
 */
export function layoutOf(stair: Stair, levels: readonly Level[]): StairLayout | null {
  const layout = stairLayout(stair, stairHeight(stair, stair.storey, levels).height);
  return 'error' in layout ? null : layout;
}

// Writing

const TYPES = { straight: 'STRAIGHT_RUN_STAIR', l: 'QUARTER_TURN_STAIR', u: 'HALF_TURN_STAIR', curved: 'CURVED_RUN_STAIR', spiral: 'SPIRAL_STAIR' } as const;
const WINDING = { l: 'QUARTER_WINDING_STAIR', u: 'HALF_WINDING_STAIR' } as const;
/**
 * Winders count for the two turning kinds alone: an "l" with winders is a QUARTER_WINDING_STAIR,
 * while a straight stair stays STRAIGHT_RUN_STAIR whatever its land says.
 */
const typeOf = ({ kind, land }: StairSpec): string => (land === 'winders' && (kind === 'l' || kind === 'u') ? WINDING[kind] : TYPES[kind]);

/**
 * Kept with the stair as firstFlight, so that grown can hold the landing at the same step when no
 * split was set.
 */
const flightOf = (layout: StairLayout): number => (layout.pieces[0].kind === 'flight' ? layout.pieces[0].treads.length : 0);

/**
 * Makes all parts of a stair anew from its definition. The railing height and the layout are
 * checked before the old parts are dropped, so a definition that is refused here hasn't yet cost
 * the stair its parts.
 */
function writeStair(w: ModelWriter, id: number, storey: number, spec: StairSpec, levels = readLevels(w)): void {
  const { height } = stairHeight(spec, storey, levels);
  // Written as a negated comparison so that NaN is refused too.
  if (!(spec.railHeight >= LEAST_HEIGHT)) refuse('model.err.length');
  const layout = stairLayout(spec, height);
  if ('error' in layout) refuse(layout.error);
  const old = partsOf(w, id);
  if (old.length) w.dropProduct(old);
  // Null for stairs that aren't steel, and also where no valid record comes out; everything below
  // therefore asks for steel and not for spec.built.
  const record = isSteel(spec) ? steelRecord({ ...spec, rails: spec.railings }, height) : null;
  const steel = record && steelOf(record);
  const material = w.material(steel ? 'steel' : spec.built === 'strings' ? 'timber' : 'concrete');
  const body = (part: number, solids: readonly number[]) => {
    w.setShape(part, [w.rep('body', 'Body', 'SweptSolid', solids)]);
    w.associateMaterial(part, material);
  };
  // Picks the solved members by the name of their group, and is called only where there is a steel
  // layout. The names are a contract with the solver: a group that it calls otherwise would be
  // missing from the model.
  const members = (group: RegExp) => stairItems(w, { parts: steel!.parts.filter((part) => group.test(part.group)) }).items;
  // Flights and landings are numbered apart, each from 1 in the order of the pieces, to match
  // group names such as "Flight 2L" or "Landing 1". The patterns are anchored at both ends, so
  // "Flight 1" doesn't also take "Flight 10".
  let [flights, landings] = [0, 0];
  for (const piece of layout.pieces) {
    if (piece.kind === 'landing') {
      landings++;
      const part = addPart(w, id, { className: 'IFCSLAB', name: t('res.stair.landing'), predefined: 'LANDING' });
      // The piece's z is the top of the landing, so the slab starts a WAIST lower and is extruded
      // up to it.
      body(part, steel ? members(new RegExp(`^Landing ${landings}[LR]?$`)) : [w.extrude(w.profile(piece.poly), piece.z - WAIST, WAIST)]);
      continue;
    }
    const part = addPart(w, id, { className: 'IFCSTAIRFLIGHT', name: t('res.stair.flight'), predefined: piece.wound ? 'WINDER' : piece.curved ? 'CURVED' : piece.spiral ? 'SPIRAL' : 'STRAIGHT' });
    flights++;
    // A stair set to steel but without a steel layout has its flights drawn as plates.
    body(part, steel ? members(new RegExp(`^Flight ${flights}[LR]?$`)) : flightSolids(w, piece, layout, { ...spec, built: spec.built === 'steel' ? 'plates' : spec.built }));
    const length = (mm: number) => w.T('IFCPOSITIVELENGTHMEASURE', w.round(w.u(mm), 4));
    // A flight has one riser more than treads, since the last riser leads onto the landing or the
    // floor: 8 treads make 9 risers. The name of the attribute depends on the schema.
    w.write({ ...w.touch(part), [w.v4 ? 'NumberOfRisers' : 'NumberOfRiser']: piece.treads.length + 1, NumberOfTreads: piece.treads.length, RiserHeight: length(layout.riser), TreadLength: length(layout.tread) });
  }
  // a spiral stair has its post on the inner side
  const sides = (['left', 'right'] as const).filter((side) => (spec.railings === 'both' || spec.railings === side) && (spec.kind !== 'spiral' || side !== spec.turn));
  for (const side of sides) {
    const rail = addPart(w, id, { className: 'IFCRAILING', name: t('res.stair.railing'), predefined: 'HANDRAIL' });
    const { parts, foot } = stairRailing(layout, spec, side, spec.railHeight);
    // Steel rails come from the solved members, told apart by the L or R that ends their group
    // name; other stairs get theirs from stairRailing.
    const solids = steel ? members(side === 'left' ? /^Rail .*L$/ : /^Rail .*R$/) : railingSolids(w, parts, { foot });
    w.setShape(rail, [w.rep('body', 'Body', 'SweptSolid', solids)]);
    w.associateMaterial(rail, w.material('steel'));
  }
  // The spec may be a whole Stair, as from changeStair or syncStairs, and then fields holds its
  // old firstFlight and key as well. The new values must stay after the spread, or the old ones
  // would win and syncStairs would write the stair again each time.
  const { start, through, end, ...fields } = spec;
  w.upsertPset(id, STAIR_PSET, fieldRows(w, FIELDS, { ...fields, x: start[0], y: start[1], through: through ? [through] : undefined, end: end ? [end] : undefined, firstFlight: flightOf(layout), key: shapeKey(height) }));
  // Called for stairs of any build, so that one changed from steel to another has its record
  // emptied.
  writeSteel(w, id, steel);
  // Not just for other programs: grown multiplies the number and height of the risers to learn how
  // high the stair was before.
  w.upsertPset(id, 'Pset_StairCommon', [
    ['NumberOfRiser', 'IFCCOUNTMEASURE', layout.risers],
    ['NumberOfTreads', 'IFCCOUNTMEASURE', layout.risers - 1],
    ['RiserHeight', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(layout.riser), 4)],
    ['TreadLength', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(layout.tread), 4)],
  ]);
}

/// What the workshop gets; one that isn't made of steel any more says so.
function writeSteel(w: ModelWriter, id: number, steel: SteelLayout | null): void {
  if (!steel) {
    // Emptying the record is enough, as readSteelStairs skips a stair whose Record is empty. A
    // stair that never was steel gets no such set.
    if (ownSet(w, id, STEEL_PSET)) w.upsertPset(id, STEEL_PSET, [['Record', 'IFCTEXT', '']]);
    return;
  }
  const { totalKg, count } = cutList(steel, { profileOf });
  w.upsertPset(id, STEEL_PSET, [
    ['Record', 'IFCTEXT', JSON.stringify(steel.rec)],
    ['Rule', 'IFCLABEL', steel.rule.id],
    ['Unverified', 'IFCTEXT', steel.problems.join(', ')],
    ['SteelMass', 'IFCREAL', totalKg],
    ['Parts', 'IFCINTEGER', count],
  ]);
}

export interface NewStair extends Partial<StairSpec> {
  storey: string; // GlobalId
  start: Point;
  guid?: string;
}

export function writeStairNew(w: ModelWriter, { storey, guid, ...spec }: NewStair): { id: number; guid: string } {
  // Later spreads win, so the caller's values come last. A key that is present but undefined would
  // also replace its default; leave out what isn't set.
  const whole: StairSpec = { ...STAIR_DEFAULTS, ...(spec.kind === 'spiral' ? SPIRAL_DEFAULTS : {}), ...spec };
  const on = storeyId(w, storey);
  // The stair element has to exist first, because writeStair hangs the parts on its id.
  const made = addElement(w, { className: 'IFCSTAIR', storey: on, guid, name: t('res.stair'), predefined: typeOf(whole) });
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
    // The changes are laid over the stored stair, so fields that aren't named keep their values,
    // and the parts are then made again from the whole.
    const next = { ...stair, ...changes };
    const field = w.v4 ? 'PredefinedType' : 'ShapeType';
    // The type is written only when it differs: a new width leaves the element's own type alone,
    // while going from landing to winders on an "l" changes it. writeStair doesn't do this itself.
    if (typeOf(next) !== typeOf(stair)) w.write({ ...w.touch(stair.id), [field]: predefinedType(w, 'IFCSTAIR', typeOf(next), field) });
    writeStair(w, stair.id, stair.storey!, next);
    return { id: stair.id, ids: [stair.id] };
  });

export const removeStairs = (guids: readonly string[]) =>
  op((w) => {
    const gone = readStairs(w).filter(({ guid }) => guids.includes(guid));
    // The parts are dropped along with their stairs, or flights and railings would stay without an
    // owner. GlobalIds that match no stair are passed over.
    if (gone.length) w.dropProduct(gone.flatMap(({ id, parts }) => [id, ...parts]));
    return { id: null, ids: [] };
  });

/// Takes a stair through a motion of the plan, or makes a moved copy under a new GlobalId; a mirror changes its hand.
export function xformStairIn(w: ModelWriter, guid: string, { pt, ang, flip }: { pt(p: Point): Point; ang(degrees: number): number; flip?: boolean }, copy?: string): { id: number; guid: string } {
  const stair = findStair(w, guid);
  // Swaps left and right under a mirror; "both" and "none" have no hand and stay as they are.
  const other = <S extends string>(side: S) => (!flip ? side : side === 'left' ? 'right' : side === 'right' ? 'left' : side) as S;
  const moved = {
    ...stair,
    start: pt(stair.start), through: stair.through && pt(stair.through), end: stair.end && pt(stair.end), angle: ang(stair.angle),
    turn: other(stair.turn), railings: other(stair.railings), wallSide: other(stair.wallSide),
  };
  if (copy === undefined) {
    writeStair(w, stair.id, stair.storey!, moved);
    return { id: stair.id, guid };
  }
  // The copy must not take over the identity or the parts of its source. The storey goes from an
  // id to a GlobalId, as writeStairNew expects.
  const { id: _, parts: __, key: ___, guid: ____, storey, ...spec } = moved;
  return writeStairNew(w, { ...spec, storey: w.guidOf(storey!) ?? '', guid: copy });
}

export const moveStairIn = (w: ModelWriter, guid: string, dx: number, dy: number): number => xformStairIn(w, guid, { pt: ([x, y]) => [x + dx, y + dy], ang: (angle) => angle }).id;

/// A stair for another height. What it gains or loses in steps it does at its upper end, so that its landing stays before
/// the wall behind it; at its lower end only where it would run into a wall above.
function grown(w: ModelWriter, stair: Stair, height: number): Stair | null {
  // Without a split of its own the stair takes the steps before its landing as last written. With
  // 8 there, a greater height adds steps after the landing instead of dividing them anew.
  const kept = { ...stair, split: stair.split || stair.firstFlight };
  const layout = stairLayout(kept, height);
  if ('error' in layout) return null;
  const common = w.readPset(stair.id, 'Pset_StairCommon');
  // The old height isn't stored as such but worked out from the common set: 16 risers of 0.18 in a
  // model in metres give 2880 mm.
  const before = stairLayout(kept, Number(common?.NumberOfRiser) * Number(common?.RiserHeight) * w.unitMm);
  // Steps gained, or negative for steps lost: from 16 risers to 18 it is 2. With 0 only the riser
  // height changes and the start can stay.
  const more = 'error' in before ? 0 : layout.risers - before.risers;
  if ('error' in before || !more || stair.kind === 'spiral' || stair.kind === 'curved') return kept;
  const bodies = readWalls(w, stair.storey).map(({ a, b, bulge, t: thick }) => shapeOf(a, b, bulge, thick));
  // Counts walls and not steps, so a wall that several steps run into is one hit. An overlap of 20
  // by 20 mm is 400 mm² and doesn't count; 30 by 30 does.
  const hits = ({ pieces }: StairLayout) => {
    const steps = pieces.flatMap((piece) => (piece.kind === 'landing' ? [piece.poly] : piece.treads.map(({ poly }) => poly)));
    return bodies.filter((body) => steps.some((step) => overlapArea(step, body) > TOUCH)).length;
  };
  // Against the climb, by the steps gained: 2 more of 270 mm put the start 540 mm back. Steps lost
  // move it forward.
  const back = mul(direction((stair.angle * Math.PI) / 180), -more * layout.tread);
  // The first flight takes the new steps too, so the landing stays in place: a split of 8 becomes
  // 10 while the start goes 540 mm back. A straight stair has no landing to hold.
  const other = stair.kind === 'straight' ? { ...kept, start: add(stair.start, back) } : { ...kept, start: add(stair.start, back), split: kept.split + more };
  const moved = stairLayout(other, height);
  // The foot moves only if growing at the top meets more walls than before and moving the foot
  // doesn't. In all other cases the start is kept.
  return hits(layout) > hits(before) && !('error' in moved) && hits(moved) <= hits(before) ? other : kept;
}

/// Writes the stairs again whose height has changed, and gives how many.
export function syncStairs(w: ModelWriter): number {
  const stairs = readStairs(w);
  const levels = stairs.length ? readLevels(w) : [];
  let count = 0;
  for (const stair of stairs) {
    const { height } = stairHeight(stair, stair.storey, levels);
    // Most of the work is saved here: a stair whose height gives the same key isn't laid out or
    // written.
    if (shapeKey(height) === stair.key) continue;
    // Where this is null the old key stays in the model, so the next sync tries the stair again.
    const next = grown(w, stair, height);
    // a level that sank to the stair's foot leaves it as it was
    if (next) writeStair(w, stair.id, stair.storey!, next, levels);
    else continue;
    count++;
  }
  return count;
}

// Runs when the module is loaded, so the floors learn of stairs only if something imports it.
headroomKinds.push({
  set: STAIR_CUT,
  prop: 'Stair',
  sync(w: ModelWriter, floors: FloorsAbove, known: readonly HeadroomCut[]) {
    const stairs = readStairs(w).filter(({ well }) => well);
    const levels = stairs.length ? readLevels(w) : [];
    return stairs.flatMap((stair) => {
      const { top, height } = stairHeight(stair, stair.storey, levels);
      const layout = layoutOf(stair, levels);
      // A stair with its own rise or a fallback height has no top and so opens no floor, even with
      // its well set. Its GlobalId is then missing from the result.
      if (!top || !layout || stair.storey === null) return [];
      // Levels strictly between foot and top are targets along with the top: a stair from 0 to
      // 6000 also opens the floor at 3000, but not the one it stands on.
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
