/// Foundations at plan points: pad footings, pile caps with their piles, and lone piles. The piles of a cap stand
/// in a fixed pattern for their number.

import { add, distance, turned, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { pinGuard } from '../model/pins';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { addElement, elementsOf, setBody, storeyId } from '../write/elements';
import { choice, fieldRows, identifier, inUse, length, ownSet, readFields, real, size, type ValuesOf } from '../write/own-sets';
import { syncBeamCuts } from './beams';
import { changeColumnIn, placeOf, readColumns } from './columns';

export const FOOTING_PSET = 'Orvane_Footing';
export const PILE_PSET = 'Orvane_Pile';

/**
 * A real number field that is written as a rounded integer; its name and reading are those of
 * real.
 */
const whole = (name: string) => ({ ...real(name), type: 'IFCINTEGER', write: (value: number) => Math.round(value) });
const FOOTING = {
  kind: choice('Kind', 'pad', 'pilecap'),
  width: size('Width', 0),
  length: size('Length', 0),
  thickness: size('Thickness', 0),
  angle: real('Angle'), // degrees
  top: length('Top', 0), // above the storey
  piles: whole('Piles'),
  pileDia: size('PileDiameter', 0),
  pileLength: size('PileLength', 0),
  pileSpacing: size('PileSpacing', 0),
  pileKind: choice('PileKind', 'bored', 'driven'),
};
const PILE = {
  diameter: size('Diameter', 0),
  length: size('Length', 0),
  top: length('Top', 0),
  kind: choice('Kind', 'bored', 'driven'),
  cap: identifier('Cap'), // GlobalId of its pile cap; empty for a lone pile
  index: whole('Index'), // in the cap's pattern
};

/**
 * What is read from the element itself and not from its own property set. The type name is the
 * reference in the common set, or an empty text if there is none.
 */
interface Placed {
  id: number;
  guid: string;
  storey: number | null;
  at: Point;
  typeName: string;
}
export interface Footing extends Placed, ValuesOf<typeof FOOTING> {}
export interface Pile extends Placed, ValuesOf<typeof PILE> {}

/**
 * The width and length hold for a pad. For a cap, writeBlock replaces them with the size that its
 * piles need.
 */
export const FOOTING_DEFAULTS: ValuesOf<typeof FOOTING> = {
  kind: 'pad', width: 1200, length: 1200, thickness: 400, angle: 0, top: 0,
  piles: 4, pileDia: 300, pileLength: 8000, pileSpacing: 900, pileKind: 'bored',
};
export const PILE_DEFAULTS = { diameter: 450, length: 10_000, top: 0, kind: 'bored' as Pile['kind'] };

/// What follows the footings of a storey puts itself here; it runs after some were placed or removed.
export const footingFollower: { sync?: (w: ModelWriter, storey: number) => void } = {};

const EDGE = 150; // mm from a pile's face to the cap's edge
/// The numbers of piles that a cap can have.
export const PILE_COUNTS = [1, 2, 3, 4, 5, 6, 9] as const;

/// Where the piles of a cap stand from its middle.
export function pileLayout(n: number, s: number): Point[] {
  const h = s / 2;
  // Goes through the x values for each y in turn. The order of the points matters, since each pile
  // stores its index in the pattern.
  const rows = (xs: readonly number[], ys: readonly number[]) => ys.flatMap((y) => xs.map((x): Point => [x, y]));
  const square = (half: number): Point[] => [[-half, -half], [half, -half], [half, half], [-half, half]];
  switch (n) {
    case 1:
      return [[0, 0]];
    case 2:
      return [[-h, 0], [h, 0]];
    case 3:
      // An equilateral triangle with side s around its centre of gravity. For 900 the upper pile
      // lies at y 519.6 and the lower two at -259.8, so that all three are 900 apart.
      return [[0, s / Math.sqrt(3)], [-h, -s / (2 * Math.sqrt(3))], [h, -s / (2 * Math.sqrt(3))]];
    case 4:
      return square(h);
    case 5:
      // The corners are set so that each is s from the middle pile. For 900 they lie 636.4 out in
      // x and y, which leaves 1272.8 between neighbouring corners.
      return [...square(s / Math.SQRT2), [0, 0]];
    case 6:
      return rows([-s, 0, s], [-h, h]);
    case 9:
      return rows([-s, 0, s], [-s, 0, s]);
    default:
      // For other numbers there is no pattern: capSize then falls back to the default pad size,
      // and writeFooting adds no piles.
      return [];
  }
}

export function capSize(n: number, s: number, dia: number, edge = EDGE): { width: number; length: number } {
  const piles = pileLayout(n, s);
  if (!piles.length) return { width: FOOTING_DEFAULTS.width, length: FOOTING_DEFAULTS.length };
  // The spread of the pile centres, plus half a pile and the edge on both sides. Three piles of
  // 300 at 900 need a width of 900 + 300 + 300 = 1500 and a length of 779.4 + 600 = 1379.4.
  const extent = (axis: 0 | 1) => Math.max(...piles.map((p) => p[axis])) - Math.min(...piles.map((p) => p[axis])) + dia + 2 * edge;
  return { width: extent(0), length: extent(1) };
}

/**
 * Shared by footings and piles, which differ in class and property sets. Elements without the own
 * set are skipped, and the point is taken from the element's placement, not from a stored field.
 */
function readPlaced<F extends object>(w: ModelWriter, className: string, pset: string, fields: F, common: string, onStorey: number | null): (Placed & ValuesOf<F>)[] {
  if (!inUse(w, pset)) return [];
  return elementsOf(w, className, onStorey).flatMap((id) => {
    const set = ownSet(w, id, pset);
    if (!set) return [];
    const storey = onStorey ?? w.storeyOf(id);
    const typeName = ownSet(w, id, common)?.text('Reference') ?? '';
    return [{ ...readFields(set, fields), id, guid: w.guidOf(id) ?? '', storey, at: placeOf(w, id, storey).at, typeName }];
  });
}

export const readFootings = (w: ModelWriter, storey: number | null = null): Footing[] =>
  readPlaced(w, 'IFCFOOTING', FOOTING_PSET, FOOTING, 'Pset_FootingCommon', storey);
export const readPiles = (w: ModelWriter, storey: number | null = null): Pile[] =>
  readPlaced(w, 'IFCPILE', PILE_PSET, PILE, 'Pset_PileCommon', storey);

/// The footing under a plan point, or null.
export function footingAt<F extends Pick<Footing, 'at' | 'angle' | 'width' | 'length'>>(footings: readonly F[], point: Point): F | null {
  const under = footings.find(({ at, angle, width, length: long }) => {
    // Turns the point back by the footing's angle, so it can be compared with the plain half
    // sizes. On a footing 1200 wide and 600 long turned by 90 degrees, a point 500 up in plan
    // becomes [500, 0] and lies within 600. Points on the edge count as inside, and the first
    // match wins.
    const [x, y] = turned([point[0] - at[0], point[1] - at[1]], (-angle * Math.PI) / 180);
    return Math.abs(x) <= width / 2 && Math.abs(y) <= long / 2;
  });
  return under ?? null;
}

function addFooting(w: ModelWriter, storey: number, at: Point, fields: ValuesOf<typeof FOOTING>): number {
  const cap = fields.kind === 'pilecap';
  const name = t(cap ? 'model.pilecap' : 'model.footing');
  const made = addElement(w, { className: 'IFCFOOTING', storey, name, predefined: cap ? 'PILE_CAP' : 'PAD_FOOTING', at, angle: fields.angle });
  // Comes after addElement because the piles of a cap store the guid made there.
  writeFooting(w, { ...made, storey, at }, fields);
  return made.id;
}

/// Writes a footing from its settings, with new piles for a cap.
function writeFooting(w: ModelWriter, { id, guid, storey, at }: { id: number; guid: string; storey: number; at: Point }, fields: ValuesOf<typeof FOOTING>): void {
  writeBlock(w, id, fields);
  if (fields.kind !== 'pilecap') return;
  const { angle, top, thickness } = fields;
  // Adds piles without looking for old ones, so a caller that rewrites a cap must drop its piles
  // first, as changeFooting does. Each pile's top is at the cap's underside: a top of 0 and a
  // thickness of 400 give -400.
  pileLayout(fields.piles, fields.pileSpacing).forEach((offset, index) => {
    const place = add(at, turned(offset, (angle * Math.PI) / 180));
    addPile(w, storey, place, { diameter: fields.pileDia, length: fields.pileLength, top: top - thickness, kind: fields.pileKind, cap: guid, index });
  });
}

/// The footing's own body and data.
function writeBlock(w: ModelWriter, id: number, fields: ValuesOf<typeof FOOTING>): void {
  const { top, thickness } = fields;
  // The sizes used here are also the ones stored below, so footingAt and a later reading see the
  // cap's real extent.
  const sizes = fields.kind === 'pilecap' ? capSize(fields.piles, fields.pileSpacing, fields.pileDia) : { width: fields.width, length: fields.length };
  const [x, y] = [sizes.width / 2, sizes.length / 2];
  setBody(w, id, [w.box(-x, -y, top - thickness, x, y, top)]);
  w.associateMaterial(id, w.material('concrete'));
  w.upsertPset(id, FOOTING_PSET, fieldRows(w, FOOTING, { ...fields, ...sizes }));
  w.upsertPset(id, 'Pset_FootingCommon', [['Reference', 'IFCIDENTIFIER', `${Math.round(sizes.width)} × ${Math.round(sizes.length)} × ${Math.round(thickness)}`]]);
  w.upsertQto(id, 'Qto_FootingBaseQuantities', [
    ['Length', 'length', sizes.length],
    ['Width', 'length', sizes.width],
    ['Height', 'length', thickness],
    ['GrossVolume', 'volume', sizes.width * sizes.length * thickness],
  ]);
}

function addPile(w: ModelWriter, storey: number, at: Point, fields: ValuesOf<typeof PILE>): number {
  const { id } = addElement(w, { className: 'IFCPILE', storey, name: t('model.pile'), predefined: fields.kind.toUpperCase(), at });
  writePile(w, id, fields);
  return id;
}

function writePile(w: ModelWriter, id: number, fields: ValuesOf<typeof PILE>): void {
  const { diameter, length: long, top } = fields;
  const centre = w.H(w.make('IFCAXIS2PLACEMENT2D', w.H(w.point2mm(0, 0)), null));
  const section = w.make('IFCCIRCLEPROFILEDEF', w.E('AREA'), null, centre, w.round(w.u(diameter / 2)));
  // The body starts at the pile's foot and is drawn upwards: a top of -400 and a length of 8000
  // start it at -8400.
  setBody(w, id, [w.extrude(section, top - long, long)]);
  w.associateMaterial(id, w.material('concrete'));
  w.upsertPset(id, PILE_PSET, fieldRows(w, PILE, fields));
  w.upsertPset(id, 'Pset_PileCommon', [['Reference', 'IFCIDENTIFIER', `⌀ ${Math.round(diameter)}`]]);
  w.upsertQto(id, 'Qto_PileBaseQuantities', [
    ['Length', 'length', long],
    ['GrossVolume', 'volume', (Math.PI * diameter ** 2 * long) / 4],
  ]);
}

/// Brings the feet of a storey's columns down, or up, onto the footings and lone piles under them.
export function lowerColumnsOnto(w: ModelWriter, storey: number, footings: readonly Footing[], piles: readonly Pile[]): number {
  let count = 0;
  for (const column of readColumns(w, storey)) {
    // A footing goes before a pile. Piles that belong to a cap are left out, because their tops
    // lie under the cap and would pull the column down into it.
    const under = footingAt(footings, column.at) ?? piles.find(({ cap, at, diameter }) => !cap && distance(at, column.at) <= diameter / 2 + 0.5);
    // Columns already within 0.5 mm stay untouched and are not counted, so the caller can tell
    // from the count whether the beams need another look.
    if (!under || Math.abs(column.baseOffset - under.top) <= 0.5) continue;
    changeColumnIn(w, column, { baseOffset: under.top });
    count++;
  }
  return count;
}

export const placeFootings = ({
  storey,
  points,
  lowerColumns = false,
  ...given
}: { storey: string; points: readonly Point[]; lowerColumns?: boolean } & Partial<ValuesOf<typeof FOOTING>>) => {
  const fields = { ...FOOTING_DEFAULTS, ...given };
  return op((w) => {
    const on = storeyId(w, storey);
    // Footings on the same point are allowed if their tops differ by 1 mm or more; otherwise a
    // point within 1 mm of an existing one is skipped, and the call is refused when no point is
    // left.
    const there = readFootings(w, on).filter(({ top }) => Math.abs(top - fields.top) < 1);
    const free = points.filter((p) => !there.some(({ at }) => distance(at, p) < 1));
    if (points.length && !free.length) refuse('model.err.twice');
    const ids = free.map((at) => addFooting(w, on, at, fields));
    // The new footings are read back to get their stored sizes, which for a cap differ from the
    // given ones. Footings from before are left out, so their columns do not move. Beams are
    // checked if at least one column did.
    if (lowerColumns && lowerColumnsOnto(w, on, readFootings(w, on).filter(({ id }) => ids.includes(id)), [])) syncBeamCuts(w);
    // Runs last, when the footings and the columns on them have been written.
    footingFollower.sync?.(w, on);
    return { id: ids[0] ?? null, ids };
  });
};

/**
 * Kind and angle are left out, so a change keeps both as they were.
 */
export type FootingChanges = Partial<Omit<ValuesOf<typeof FOOTING>, 'kind' | 'angle'>>;

/// Changes a footing's sizes. The columns that stood on it stand on it still, and a cap gets its piles anew.
export const changeFooting = (guid: string, changes: FootingChanges) =>
  op((w) => {
    const old = readFootings(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    const { id, at, storey, typeName: _, ...fields } = old;
    if (storey === null) refuse('model.err.nolevel');
    pinGuard(w, id);
    // Must be found before the footing is rewritten, because the test uses its old outline and its
    // old top. A column over the footing but with its foot at another height does not count as
    // standing on it.
    const standing = readColumns(w, storey).filter((column) => footingAt([old], column.at) && Math.abs(column.baseOffset - old.top) <= 0.5);
    const piles = readPiles(w, storey).filter(({ cap }) => cap === guid);
    // The old piles go before writeFooting makes new ones, or the cap would have both. The new
    // piles are new elements with ids of their own.
    if (piles.length) w.dropProduct(piles.map((pile) => pile.id));
    const next = { ...fields, ...changes };
    writeFooting(w, { id, guid, storey, at }, next);
    // The columns found above follow to the new top, even where a smaller footing no longer
    // reaches under their point.
    for (const column of standing) changeColumnIn(w, column, { baseOffset: next.top });
    if (standing.length) syncBeamCuts(w);
    footingFollower.sync?.(w, storey);
    return { id, ids: [id] };
  });

/// Raises a footing with its piles, or a lone pile, inside a run.
export function raiseFootingIn(w: ModelWriter, guid: string, by: number): void {
  const footing = readFootings(w).find((each) => each.guid === guid);
  // Writes just the block. writeFooting would add a second set of piles to a cap; here the
  // existing ones are moved by the same amount and keep their identity.
  if (footing) writeBlock(w, footing.id, { ...footing, top: footing.top + by });
  for (const pile of readPiles(w)) if (pile.guid === guid || pile.cap === guid) writePile(w, pile.id, { ...pile, top: pile.top + by });
}

export const changePile = (guid: string, changes: Partial<Omit<typeof PILE_DEFAULTS, 'kind'>>) =>
  op((w) => {
    // The id is split off so that the rest can be merged with the changes and written back to the
    // same element. The pile's link to a cap is kept.
    const { id, ...pile } = readPiles(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    pinGuard(w, id);
    writePile(w, id, { ...pile, ...changes });
    return { id, ids: [id] };
  });

export const removeFootings = (guids: readonly string[]) =>
  op((w) => {
    const gone = readFootings(w).filter(({ guid }) => guids.includes(guid));
    // The piles of a removed cap go with it. They are looked up while the caps are still in the
    // model, and both are dropped in one call.
    const piles = readPiles(w).filter(({ cap }) => gone.some(({ guid }) => guid === cap));
    if (gone.length) w.dropProduct([...gone, ...piles].map(({ id }) => id));
    // The set makes the follower run once for each storey, however many footings it lost.
    for (const storey of new Set(gone.map((each) => each.storey))) if (storey !== null) footingFollower.sync?.(w, storey);
    return { id: null, ids: [] };
  });

export const placePiles = ({ storey, points, ...given }: { storey: string; points: readonly Point[] } & Partial<typeof PILE_DEFAULTS>) => {
  const fields = { ...PILE_DEFAULTS, ...given };
  return op((w) => {
    const on = storeyId(w, storey);
    // Each point gets a pile; unlike with footings, there is no check for one that already stands
    // there.
    const ids = points.map((at) => addPile(w, on, at, { ...fields, cap: '', index: 0 }));
    return { id: ids[0] ?? null, ids };
  });
};

/**
 * Takes single piles of a cap as well as lone ones; the cap itself is not rewritten.
 */
export const removePiles = (guids: readonly string[]) =>
  op((w) => {
    const gone = readPiles(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });
