/// Niches: boxes cut into one face of a straight wall, with a back of wall left behind them. Recesses of other
/// programs are read as niches too, as far as they are such boxes.

import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { ownSet } from '../../write/own-sets';
import type { LineObject } from '../../ifc/types';
import { pinGuard } from '../../model/pins';
import { val } from '../../write/lines';
import { op, type Operation, type OpResult } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { inAxes } from '../foreign-walls';
import { facesAt } from '../taper';
import type { Niche, Side, Wall } from '../wall';
import { readWalls } from '../wall-model';
import { makeOpening, placeOpening } from './cuts';
import { boxCorners } from './opening-records';

/**
 * Turns niches into opening elements in the model and back into records. Reading goes from walls
 * to the voids in them: an element with the niche property set gives its stored size, and one
 * without it counts only if it is a recess whose body is a plain box. Writing goes from a spec
 * through checkNiche, which refuses or clamps, to writeNiche, which sets placement, body and
 * property set together, because a later read takes the offset from the placement and the sizes
 * from the set.
 */
export const NICHE_PSET = 'Orvane_Niche';
export const NICHE_MIN_BACK = 40; // mm of wall
export const NICHE_MIN_DEPTH = 20;
export const NICHE_DEFAULT = { width: 600, height: 900, sill: 900, depth: 100 };
/// How far the void reaches past the face.
export const PROUD = 10;

// Depth and place

/// A depth that the wall can take. `held` tells that it is not the wanted one.
export function clampDepth(thickness: number, wanted: number): { depth: number; held: boolean } {
  const most = thickness - NICHE_MIN_BACK;
  // Negated so that a NaN thickness is refused as well. The thinnest wall that passes is 60 mm,
  // with 20 mm of niche and 40 mm of back.
  if (!(most >= NICHE_MIN_DEPTH)) refuse('model.err.nichethin');
  // Anything but a finite number falls back to the default, and `held` then compares with that
  // default. In a 100 mm wall, a wanted 100 gives a depth of 60 with `held` true.
  const asked = typeof wanted === 'number' && Number.isFinite(wanted) ? wanted : NICHE_DEFAULT.depth;
  const depth = Math.min(most, Math.max(NICHE_MIN_DEPTH, asked));
  return { depth, held: Math.abs(depth - asked) > 1e-9 };
}

interface Blocker {
  offset: number;
  width: number;
  height: number;
  sill: number;
}

/// Where along its wall a niche fits nearest to the wanted place, clear of what is at its height; null when
/// nowhere. One that is dragged, from its present place, stays in its gap.
export function fitNiche(
  wall: Pick<Wall, 'len'>,
  width: number,
  height: number,
  sill: number,
  wanted: number,
  others: readonly Blocker[],
  { from }: { from?: number } = {},
): number | null {
  // Strict comparisons let a blocker that ends exactly at the sill, or starts exactly at the top,
  // stay out of the way. The sort by start is what the single sweep below relies on.
  const taken = others
    .filter((other) => other.sill < sill + height && other.sill + other.height > sill)
    .map((other): [number, number] => [other.offset, other.offset + other.width])
    .sort((a, b) => a[0] - b[0]);
  const gaps: [number, number][] = [];
  let at = 0;
  // The empty span at the wall's end closes the last gap. In a 4000 wall with a blocker from 1000
  // to 1900, a 600 wide niche finds the gaps 0 to 1000 and 1900 to 4000.
  for (const [start, end] of [...taken, [wall.len, wall.len] as [number, number]]) {
    if (start - at >= width - 1e-6) gaps.push([at, start]);
    // The maximum keeps a short blocker inside a longer one from moving the sweep back and opening
    // a gap that is not there.
    at = Math.max(at, end);
  }
  const hold = ([start, end]: [number, number]) => Math.max(start, Math.min(wanted, end - width));
  // With the gaps above and 1200 wanted, the candidates are 400 and 1900, and 1900 is nearer. A
  // niche dragged from 100 lies in the first gap and so stops at 400. If `from` lies in no gap,
  // the nearest place counts as usual.
  const own = from === undefined ? undefined : gaps.find(([start, end]) => from >= start - 1e-6 && from + width <= end + 1e-6);
  if (own) return hold(own);
  // The strict comparison gives a tie to the gap nearer the wall's start, and no gaps at all give
  // null.
  return gaps.map(hold).reduce<number | null>((best, offset) => (best === null || Math.abs(offset - wanted) < Math.abs(best - wanted) ? offset : best), null);
}

// Reading

export function readNiches(w: ModelWriter, storey: number | null = null, walls: readonly Wall[] = readWalls(w, storey)): Niche[] {
  const { voids } = w.hostIndex();
  return walls.flatMap((wall) =>
    storey !== null && wall.storey !== storey
      ? []
      : (voids.get(wall.id) ?? []).flatMap((id): Niche[] => {
          // This set tells an own niche from a foreign recess, so writing it to a foreign one
          // makes it read as own from then on.
          const set = ownSet(w, id, NICHE_PSET);
          const basics = { id, guid: w.guidOf(id) ?? '', wall: wall.id, wallGuid: wall.guid, storey: wall.storey };
          if (!set) {
            const line = w.api.GetLine(w.mid, id);
            const found = line && foreignNiche(w, line, wall);
            return found ? [{ ...basics, ...found, foreign: true }] : [];
          }
          const lp = w.read.r(id, 'ObjectPlacement');
          if (lp === undefined) return [];
          const size = { width: set.length('Width', 0), height: set.length('Height', 0), depth: set.length('Depth', 0) };
          const [x, y, z] = w.relMatrix(wall.lp, lp).slice(12);
          // The offset is not stored but comes from the placement, so it follows an element that
          // was moved. Rounding to 1e-4 mm drops the noise of the matrix arithmetic.
          const offset = Math.round(inAxes(w, wall, { x, y, z, ang: 0 }).x * 1e4) / 1e4;
          return [{ ...basics, ...size, offset, sill: set.length('Sill', 0), face: set.text('Face') === 'right' ? 'right' : 'left', foreign: false }];
        }),
  );
}

/// Whether an opening element is a recess, whoever made it.
export function isRecess(line: LineObject): boolean {
  return val(line.PredefinedType) === 'RECESS' || String(val(line.ObjectType) ?? '').toLowerCase() === 'recess';
}

type NicheBox = Pick<Niche, 'offset' | 'width' | 'height' | 'sill' | 'depth' | 'face'>;

/// A box in the wall's own frame as a niche: null when it is turned, buried, or goes through the wall.
export function nicheOfBox(corners: readonly (readonly number[])[], wall: Wall, tolerance = 0.5): NicheBox | null {
  const range = [0, 1, 2].map((axis) => corners.map((corner) => corner[axis])).map((values) => [Math.min(...values), Math.max(...values)]);
  // Names a corner by the limit it touches on each axis, such as "010". A corner of a turned box
  // touches none on some axis and gives null. Eight different names mean that all corners of an
  // upright box are there; a box flat on one axis gives fewer.
  const sides = corners.map((corner) => {
    const near = corner.map((value, axis) => range[axis].findIndex((limit) => Math.abs(value - limit) <= tolerance));
    return near.includes(-1) ? null : near.join('');
  });
  if (sides.includes(null) || new Set(sides).size < 8) return null;
  const [[x0, x1], [y0, y1], [z0, z1]] = range;
  const half = wall.t / 2;
  // Reaching both faces means a hole through the wall and reaching neither a buried void, so equal
  // answers give null.
  const [atLeft, atRight] = [y1 >= half - tolerance, y0 <= -half + tolerance];
  if (atLeft === atRight) return null;
  // Measured from the wall's face, so what stands proud of it does not count. In a 200 mm wall, a
  // box from y 0 to 110 is a left niche 100 deep.
  const depth = atLeft ? half - y0 : y1 + half;
  const fits = x0 >= -tolerance && x1 <= wall.len + tolerance && z0 >= -tolerance && z1 <= wall.height + tolerance;
  if (!fits || [x1 - x0, z1 - z0, depth].some((size) => size <= tolerance) || depth >= wall.t - tolerance) return null;
  return { offset: x0, width: x1 - x0, height: z1 - z0, sill: z0 + wall.baseOffset, depth, face: atLeft ? 'left' : 'right' };
}

export function foreignNiche(w: ModelWriter, line: LineObject, wall: Wall): NicheBox | null {
  if (!isRecess(line) || wall.bulge) return null;
  const corners = boxCorners(w, line.expressID, wall);
  return corners && nicheOfBox(corners, wall);
}

// Writing

export interface NicheSpec extends Omit<NicheBox, 'depth'> {
  wall: string; // GlobalId
  depth: number;
}

/**
 * Serves new and existing elements alike, and checks nothing itself: callers pass the niche
 * through checkNiche first.
 */
export function writeNiche(w: ModelWriter, id: number, niche: Omit<NicheBox, 'face'> & { face: Side }, wall: Wall): void {
  // in the wall's own axes, whichever face it is cut into
  placeOpening(w, id, { ...wall, ts: undefined, te: undefined }, niche);
  const { yl, yr } = facesAt(wall, niche.offset + niche.width / 2);
  // Left is the side of positive y. With the left face at 100 and a depth of 100, the body runs
  // from 0 to 110; the overshoot keeps the void from ending flush with the face. The set stores
  // the depth without it.
  const [y0, y1] = niche.face === 'left' ? [yl - niche.depth, yl + PROUD] : [yr - PROUD, yr + niche.depth];
  w.setShape(id, [w.rep('body', 'Body', 'SweptSolid', [w.box(0, y0, 0, niche.width, y1, niche.height)])]);
  const length = (mm: number) => w.round(w.u(mm));
  w.upsertPset(id, NICHE_PSET, [
    ['Width', 'IFCPOSITIVELENGTHMEASURE', length(niche.width)],
    ['Height', 'IFCPOSITIVELENGTHMEASURE', length(niche.height)],
    ['Sill', 'IFCLENGTHMEASURE', length(niche.sill)],
    ['Depth', 'IFCPOSITIVELENGTHMEASURE', length(niche.depth)],
    ['Face', 'IFCLABEL', niche.face],
  ]);
}

function checkNiche(niche: NicheBox, wall: Wall): NicheBox {
  if (wall.bulge) refuse('model.err.nichecurved');
  const { offset, width, height, sill } = niche;
  // Half a millimetre of slack at the ends and the base, and one at the top, lets rounded values
  // pass. The sill includes the wall's base offset, which is taken off before comparing with the
  // height.
  const inside = offset >= -0.5 && offset + width <= wall.len + 0.5 && sill - wall.baseOffset >= -0.5 && sill - wall.baseOffset + height <= wall.height + 1;
  if (!inside || !(width >= 20 && height >= 20)) refuse('model.err.nofit');
  // A depth that does not fit is clamped without notice, unlike a bad size or place, which is
  // refused.
  return { ...niche, depth: clampDepth(wall.t, niche.depth).depth };
}

export function addNiche(w: ModelWriter, { wall: guid, ...spec }: NicheSpec, nicheGuid?: string): { id: number; guid: string } {
  const wall = readWalls(w).find((each) => each.guid === guid) ?? refuse('model.err.nowall');
  const niche = checkNiche(spec, wall);
  const id = makeOpening(w, { ...wall, ts: undefined, te: undefined }, niche, { guid: nicheGuid, name: t('niche.name'), predefined: 'RECESS' });
  writeNiche(w, id, niche, wall);
  return { id, guid: w.guidOf(id) ?? '' };
}

export function placeNiche(spec: NicheSpec): Operation<OpResult & { made: Map<string, number> }> {
  // Copied when the operation is made, so that later changes to the caller's object do not reach
  // it.
  const given = { ...spec };
  return op((w) => {
    const { id } = addNiche(w, given);
    return { id, ids: [id] };
  });
}

export function changeNiche(guid: string, changes: Partial<NicheBox>): Operation {
  const given = { ...changes };
  return op((w) => {
    const walls = readWalls(w);
    const niche = readNiches(w, null, walls).find((each) => each.guid === guid) ?? refuse('model.err.noniche');
    // The pin guard comes before the first write to an element of another program.
    if (niche.foreign) pinGuard(w, niche.id);
    const wall = walls.find(({ id }) => id === niche.wall) ?? refuse('model.err.nowall');
    writeNiche(w, niche.id, checkNiche({ ...niche, ...given }, wall), wall);
    return { id: niche.id, ids: [niche.id] };
  });
}

/// Deletes niches and gives their walls.
export function deleteNiches(w: ModelWriter, guids: Iterable<string>): { walls: string[] } {
  const wanted = new Set(guids);
  const found = readNiches(w).filter(({ guid }) => wanted.has(guid));
  // All guards run before anything is dropped. Guids that belong to no niche were filtered out
  // above.
  for (const { id, foreign } of found) if (foreign) pinGuard(w, id);
  if (found.length) w.dropProduct(found.map(({ id }) => id));
  return { walls: [...new Set(found.map(({ wallGuid }) => wallGuid))] };
}
