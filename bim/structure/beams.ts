/// Beams: they run along a straight or curved line with their top at a storey above or at a fixed height, and
/// hang down by their section. Straight beams may be cut where columns stand in their way.

import { arcOf, bulgeFromHeight, pointOfArc } from '../../base/arcs';
import { add, direction, distance, left, mul, segmentDistance, sub, turned, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { addElement, elementsOf, setBody, storeyId } from '../write/elements';
import { clipLine, type Stretch } from '../floors/line-clip';
import { readLevels, type Level } from '../model/levels';
import { fieldRows, flag, inUse, length, ownSet, readFields, real, text } from '../write/own-sets';
import { planMap } from '../model/storey-frames';
import { readColumns, type Column } from './columns';
import { guardHeights, MEMBER_FIELDS, shapes, topOf as topAbove, writeMemberData, type Topped } from './members';
import { profileOf, sectionSize, writeSection, type Sectioned } from './sections';

export const BEAM_PSET = 'Orvane_Beam';
const FIELDS = {
  ...MEMBER_FIELDS,
  shape: shapes,
  ax: length('AX', 0),
  ay: length('AY', 0),
  bx: length('BX', 0),
  by: length('BY', 0),
  bulge: real('Bulge', 0, 9),
  pieces: text('CutPieces'), // "from:to;from:to" along the beam, in the file's unit
  usedTop: length('UsedTop', 0), // the top above the storey that it was last written with
};

/**
 * The record that readBeams gives and writeBeam takes, with its ends in the plan of its storey.
 * Its top is worked out from the height settings and the levels, so code that changes those
 * settings must call topOf again before writing, as changeBeam does.
 */
export interface Beam extends Sectioned, Topped {
  id: number;
  guid: string;
  a: Point;
  b: Point;
  /**
   * 0 for a straight beam; otherwise the sign tells the side it bows to, and bowed keeps the size
   * within 1, a half circle.
   */
  bulge: number;
  shape: 'rect' | 'round' | 'steel' | 'profile';
  material: string;
  top: number; // above its storey now
  pieces: Stretch[]; // what columns leave of it, mm along it
}

export const BEAM_DEFAULTS = {
  shape: 'rect' as Beam['shape'],
  width: 200,
  depth: 400,
  height: 3000,
  topLevel: '',
  topOffset: 0,
  section: '',
  profileId: '',
  material: 'concrete',
};
export type BeamFields = typeof BEAM_DEFAULTS;

export const topOf = (levels: readonly Level[], beam: Topped): number => topAbove(levels, beam, BEAM_DEFAULTS.height);

/**
 * With no storey given, the beams of the whole model are read. A caller that already holds the
 * levels passes them in to spare a second reading. Beam elements without this program's own
 * property set are left out, so the result may be shorter than the list of beams in the file.
 */
export function readBeams(w: ModelWriter, storey: number | null = null, levels?: readonly Level[]): Beam[] {
  if (!inUse(w, BEAM_PSET)) return [];
  const storeys = levels ?? readLevels(w);
  return elementsOf(w, 'IFCBEAM', storey).flatMap((id) => {
    const set = ownSet(w, id, BEAM_PSET);
    if (!set) return [];
    // The last used top and profile key stay out of the record: syncBeams reads them straight from
    // the set to compare them with the present state.
    const { ax, ay, bx, by, pieces, usedTop: _, profileKey: __, ...fields } = readFields(set, FIELDS);
    const member = { ...fields, height: fields.height ?? BEAM_DEFAULTS.height, storey: storey ?? w.storeyOf(id) };
    // The stored text is in the file's unit, the record in mm. In a file in metres "0:2.35;2.65:5"
    // becomes [0, 2350] and [2650, 5000]. An empty text yields a single number instead of a pair,
    // so the filter below drops it and no pieces remain.
    const cut = pieces.split(';').map((piece) => piece.split(':').map((value) => Number(value) * w.unitMm));
    return [{
      ...member,
      id,
      guid: w.guidOf(id) ?? '',
      a: [ax, ay],
      b: [bx, by],
      top: topOf(storeys, member),
      pieces: cut.filter((piece): piece is Stretch => piece.length === 2 && piece.every(Number.isFinite)),
    }];
  });
}

// Cuts at columns

const CUTS_PSET = 'Orvane_BeamCuts';
const CUTS = { cut: flag('Cut'), gap: length('Gap', 0) };

export interface BeamCuts {
  cut: boolean; // straight beams are cut at columns
  gap: number; // mm left free at each
}

/**
 * The settings hang on the project element, so one pair holds for the whole model. Until they have
 * been written, beams stay uncut.
 */
export function readBeamCuts(w: ModelWriter): BeamCuts {
  const set = ownSet(w, w.index.ofType('IFCPROJECT')[0] ?? 0, CUTS_PSET);
  return set ? readFields(set, CUTS) : { cut: false, gap: 0 };
}

/// The columns that a beam runs into, in the plan of its storey.
export function columnsAt(
  w: ModelWriter,
  beam: Pick<Beam, 'storey' | 'top' | keyof Sectioned>,
  columns: readonly Column[] = readColumns(w),
  levels: readonly Level[] = readLevels(w),
): Standing[] {
  // Fine for a single beam. Each call measures the columns again, so loops should make one
  // columnFinder and reuse it, as syncBeamCuts does.
  return columnFinder(w, columns, levels)(beam);
}

type Standing = Pick<Column, 'guid' | 'at' | 'angle' | 'shape' | 'width' | 'depth'>;
type FindColumns = (beam: Pick<Beam, 'storey' | 'top' | keyof Sectioned>) => Standing[];

/// Measures the columns once for many beams.
function columnFinder(w: ModelWriter, columns: readonly Column[] = readColumns(w), levels: readonly Level[] = readLevels(w)): FindColumns {
  const elevations = new Map(levels.map(({ id, elevation }) => [id, elevation]));
  // A missing or unknown storey counts as elevation 0.
  const elevation = (storey: number | null) => elevations.get(storey ?? 0) ?? 0;
  // Feet and tops become heights in the whole model, not above a storey. That lets a beam meet
  // columns that belong to another storey but reach into its depth.
  const measured = columns.map((column) => {
    const base = elevation(column.storey);
    // Steel and drawn profiles count as the rectangle around their section, with the width and
    // depth that sectionSize gives.
    const shape = column.shape === 'round' ? ('round' as const) : ('rect' as const);
    return { storey: column.storey, from: base + column.baseOffset, to: base + column.h, it: { guid: column.guid, at: column.at, angle: column.angle, shape, ...sectionSize(w, column) } };
  });
  const onStorey = new Map<number | null, { from: number; to: number; it: Standing }[]>();
  // Gives the columns with their points carried over into one storey's plan. The list is kept per
  // storey, so beams on the same storey share the work.
  const standing = (storey: number | null) => {
    let all = onStorey.get(storey);
    if (!all) {
      // One map per storey that holds columns, not one per column. Where either storey is unknown
      // the point is taken as it is.
      const maps = new Map([...new Set(columns.map((column) => column.storey))].map((from) => [from, from !== null && storey !== null ? planMap(w, from, storey) : (p: Point) => p]));
      all = measured.map(({ storey: from, it, ...band }) => ({ ...band, it: { ...it, at: maps.get(from)!(it.at) } }));
      onStorey.set(storey, all);
    }
    return all;
  };
  // Compares heights only; whether a column lies near the beam in plan is left to piecesOf. The
  // two must overlap by more than 1 mm: a beam with its top at 3000 and a depth of 400 fills 2600
  // to 3000, so a column ending at 2600 merely carries it and one starting at 3000 merely stands
  // on it. Neither is returned, while a column from 0 to 3000 is.
  return (beam) => {
    const top = elevation(beam.storey) + beam.top;
    const { depth } = sectionSize(w, beam);
    return standing(beam.storey).flatMap(({ from, to, it }) => (from < top - 1 && to > top - depth + 1 ? [it] : []));
  };
}

/// What the columns leave of a straight beam.
export function piecesOf(w: ModelWriter, beam: Omit<Beam, 'id' | 'guid' | 'pieces'>, cuts: BeamCuts, columnsOf: FindColumns = columnFinder(w)): Stretch[] {
  const arc = arcOf(beam.a, beam.b, beam.bulge);
  const long = arc?.len ?? distance(beam.a, beam.b);
  const u = unit(sub(beam.b, beam.a));
  // Curved beams, beams without a direction and all beams while cutting is off stay in one piece
  // over their full length.
  if (arc || !cuts.cut || !u) return [[0, long]];
  const taken = columnsOf(beam).flatMap(({ at, angle, shape, width, depth }): Stretch[] => {
    // A cheap test before the outline is built. The whole diagonal is twice as far as a corner can
    // reach from the column's middle, so no column that touches the line is lost here.
    if (segmentDistance(at, beam.a, beam.b) > Math.hypot(width, depth)) return [];
    const turn = (angle * Math.PI) / 180;
    // The column's outline in plan. A circle is drawn with 48 corners, since the clipping works on
    // polygons.
    const outline: Point[] =
      shape === 'round'
        ? Array.from({ length: 48 }, (_, i) => add(at, mul(direction((i * Math.PI) / 24), width / 2)))
        : ([[-1, -1], [1, -1], [1, 1], [-1, 1]] as const).map(([x, y]) => add(at, turned([(x * width) / 2, (y * depth) / 2], turn)));
    // The middle line of the beam is what gets clipped, in mm from its start. The gap is added at
    // both ends, so a stretch may begin below 0 or end beyond the beam; the trimming below copes
    // with that.
    return clipLine(beam.a, u[0], u[1], [outline]).map(([from, to]) => [from - cuts.gap, to + cuts.gap]);
  });
  let pieces: Stretch[] = [[0, long]];
  for (const [from, to] of taken) {
    // Each taken stretch splits a piece into what lies before it and what lies after it. On a 5000
    // beam, a 300 column at 2500 with a gap of 20 takes 2330 to 2670 and leaves [0, 2330] and
    // [2670, 5000]. Leftovers of 1 mm or less are dropped, as are the negative ones that arise
    // when the stretch lies outside the piece. If columns cover the beam wholly, the list ends up
    // empty.
    pieces = pieces.flatMap(([p, q]): Stretch[] => [[p, Math.min(q, from)], [Math.max(p, to), q]]).filter(([p, q]) => q - p > 1);
  }
  return pieces;
}

// Writing

/// Writes a beam's body and data from its record, cut as the columns stand now.
export function writeBeam(w: ModelWriter, beam: Beam, pieces: readonly Stretch[] = piecesOf(w, beam, readBeamCuts(w))): void {
  const { id, a, b, bulge, top } = beam;
  const { depth } = sectionSize(w, beam);
  const section = writeSection(w, beam);
  // The section is placed by its middle, so half the depth is taken off for the beam to hang from
  // its top: 3000 with a depth of 400 gives 2800.
  const z = top - depth / 2;
  const arc = arcOf(a, b, bulge);
  const d = unit(sub(b, a)) ?? [1, 0];
  // An arc is one solid whatever the pieces say; a straight beam gets one solid for each piece,
  // starting at the piece's distance from a.
  const solids = arc ? [sweptArc(w, section, a, arc, z)] : pieces.map(([from, to]) => alongLine(w, section, add(a, mul(d, from)), d, z, to - from));
  // a beam that columns take up wholly keeps its line
  if (solids.length) setBody(w, id, solids);
  // The length handed on is the sum of the pieces, so the member data leave out what the columns
  // take.
  writeMemberData(w, id, 'Beam', beam, pieces.reduce((sum, [from, to]) => sum + to - from, 0));
  // Turns mm into the file's unit, the reverse of what readBeams does with the pieces.
  const file = (mm: number) => w.round(w.u(mm));
  // The ends stay those of the whole line even when the body is cut, so later changes to the
  // columns can be worked out from it. The top and the profile key used now are stored with it for
  // syncBeams to compare.
  w.upsertPset(id, BEAM_PSET, fieldRows(w, FIELDS, {
    ...beam,
    ax: a[0],
    ay: a[1],
    bx: b[0],
    by: b[1],
    pieces: pieces.map(([from, to]) => `${file(from)}:${file(to)}`).join(';'),
    usedTop: top,
    profileKey: profileOf(w, beam)?.key ?? '',
  }));
}

/// The section's x points to the beam's left and its y up, so that the extrusion runs along the beam.
function alongLine(w: ModelWriter, section: number, [x, y]: Point, d: Point, z: number, long: number): number {
  const n = left(d);
  return w.extrudeAt(section, w.axisFrame([x, y, z], [d[0], d[1], 0], [n[0], n[1], 0]), long);
}

function sweptArc(w: ModelWriter, section: number, [x, y]: Point, { C, R, sg, theta }: NonNullable<ReturnType<typeof arcOf>>, z: number): number {
  // The direction of travel at the start: the radius turned left, and reversed for an arc that
  // turns right. From [0, 0] around a centre at [0, 5000] with sg 1 the radius is [0, -1] and the
  // direction [1, 0].
  const d = mul(left(mul(sub([x, y], C), 1 / R)), sg);
  const n = left(d);
  const position = w.axisFrame([x, y, z], [d[0], d[1], 0], [n[0], n[1], 0]);
  // the centre lies to the left of a line that turns left
  const axis = w.make('IFCAXIS1PLACEMENT', w.H(w.point3(w.u(R * sg), 0, 0)), w.H(w.dir(0, sg, 0)));
  // The angle is written without a sign because the axis already points up for a left turn and
  // down for a right one. It is divided by angleUnit to reach the file's own unit of angle.
  return w.make('IFCREVOLVEDAREASOLID', w.H(section), w.H(position), w.H(axis), w.round(Math.abs(theta) / w.read.angleUnit, 9));
}

export interface BeamSegment {
  a: Point;
  b: Point;
  bulge?: number;
}

export const placeBeams = ({ storey, segs, ...given }: { storey: string; segs: readonly BeamSegment[] } & Partial<BeamFields>) => {
  // Settings that are not given come from the defaults; the same set serves all segments of the
  // call.
  const fields = { ...BEAM_DEFAULTS, ...given };
  return op((w) => {
    const on = storeyId(w, storey);
    const top = topOf(readLevels(w), { ...fields, storey: on });
    const ids = segs.map(({ a, b, bulge }) => {
      const made = addElement(w, { className: 'IFCBEAM', storey: on, name: t('model.beam'), predefined: 'BEAM' });
      // The empty list is a placeholder: writeBeam works out the pieces itself when none are
      // passed and stores those. A missing bulge becomes 0, a straight beam.
      writeBeam(w, { ...fields, ...made, storey: on, a, b, bulge: Number(bulge) || 0, top, pieces: [] });
      return made.id;
    });
    return { id: ids[0] ?? null, ids };
  });
};

export const changeBeam = (guid: string, change: Partial<BeamFields & BeamSegment>) =>
  op((w) => {
    const beam = readBeams(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    // Checked against the beam as it was, before anything is written.
    guardHeights(w, beam.id, beam, change);
    const next = { ...beam, ...change };
    // The top in the old record belongs to the old height settings, so it is worked out from the
    // changed ones.
    writeBeam(w, { ...next, top: topOf(readLevels(w), next) });
    return { id: beam.id, ids: [beam.id] };
  });

export const removeBeams = (guids: readonly string[]) =>
  op((w) => {
    // Guids that match no beam are passed over without an error.
    const gone = readBeams(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });

export const setBeamCuts = (change: Partial<BeamCuts>) =>
  op((w) => {
    const next = { ...readBeamCuts(w), ...change };
    // Put as a negation so that NaN is refused too; 0 and 1000 themselves are allowed.
    if (!(next.gap >= 0 && next.gap <= 1000)) refuse('struct.err.beam.gap');
    // Must come before syncBeamCuts, which reads the settings back from the project. When cutting
    // is switched off, that same call makes the cut beams whole again.
    w.upsertPset(w.index.ofType('IFCPROJECT')[0], CUTS_PSET, fieldRows(w, CUTS, next));
    syncBeamCuts(w);
    return { id: null, ids: [] };
  });

/// Writes the beams again whose height or drawn profile has changed, and gives how many.
export function syncBeams(w: ModelWriter): number {
  let count = 0;
  for (const beam of readBeams(w)) {
    const set = ownSet(w, beam.id, BEAM_PSET);
    if (!set) continue;
    const profile = profileOf(w, beam);
    // The tolerance of half a millimetre keeps rounding in the file from causing a rewrite on each
    // run. A beam for which no drawn profile is found is judged by its height alone.
    const stale = Math.abs(FIELDS.usedTop.read(set) - beam.top) > 0.5 || (profile && profile.key !== FIELDS.profileKey.read(set));
    if (!stale) continue;
    writeBeam(w, beam);
    count++;
  }
  return count;
}

/// Writes the straight beams again that columns now cut otherwise, and gives how many.
export function syncBeamCuts(w: ModelWriter): number {
  if (!inUse(w, BEAM_PSET)) return 0;
  const [cuts, levels] = [readBeamCuts(w), readLevels(w)];
  // The levels and measured columns are shared by all beams of the run.
  const columnsOf = columnFinder(w, readColumns(w), levels);
  const beams = readBeams(w, null, levels).filter(({ bulge }) => !bulge);
  let count = 0;
  for (const beam of beams) {
    const wanted = piecesOf(w, beam, cuts, columnsOf);
    // The number of pieces is compared first, so the index into the stored pieces holds. Ends
    // within 0.5 mm count as equal, since the stored ones were rounded.
    const same = wanted.length === beam.pieces.length && wanted.every((piece, i) => piece.every((end, k) => Math.abs(end - beam.pieces[i][k]) <= 0.5));
    if (same) continue;
    // Passing the pieces on keeps writeBeam from measuring all columns again.
    writeBeam(w, beam, wanted);
    count++;
  }
  return count;
}

// In plan

export interface BeamShape {
  poly: Point[];
  centre: [x0: number, y0: number, x1: number, y1: number][];
}

/**
 * The corners run from the right of a along the beam and back on its left. From [0, 0] to [4000,
 * 0] with a width of 200 they are [0, -100], [4000, -100], [4000, 100] and [0, 100]. Without a
 * direction the beam is taken to run along x.
 */
export function straightPoly(a: Point, b: Point, width: number): Point[] {
  const n = mul(left(unit(sub(b, a)) ?? [1, 0]), width / 2);
  return [sub(a, n), sub(b, n), add(b, n), add(a, n)];
}

export function beamArcShape(a: Point, b: Point, bulge: number, width: number): BeamShape {
  const arc = arcOf(a, b, bulge);
  // No step turns more than 5 degrees, and an arc has at least two: 92 degrees give 19 steps.
  const steps = arc ? Math.max(2, Math.ceil(Math.abs(arc.theta) / (Math.PI / 36))) : 1;
  // The ends are taken as given, not computed from the arc, so that rounding cannot pull the
  // outline off them.
  const points = arc ? Array.from({ length: steps + 1 }, (_, i) => (i === 0 ? a : i === steps ? b : pointOfArc(arc, arc.a0 + (arc.theta * i) / steps))) : [a, b];
  const sides = points.map((p, i) => {
    // The sideways direction at a point comes from the line between its two neighbours; the first
    // and last points have just one and use themselves as the other.
    const n = mul(left(unit(sub(points[Math.min(i + 1, points.length - 1)], points[Math.max(i - 1, 0)])) ?? [1, 0]), width / 2);
    return [add(p, n), sub(p, n)] as const;
  });
  return {
    poly: [...sides.map(([l]) => l), ...sides.map(([, r]) => r).reverse()],
    centre: points.slice(1).map((p, i) => [points[i][0], points[i][1], p[0], p[1]]),
  };
}

/// The bulge of a beam that bows out by a height, up to a half circle.
export const bowed = (a: Point, b: Point, height: number): number => Math.min(1, Math.max(-1, bulgeFromHeight(a, b, height)));

export const shapeOf = (a: Point, b: Point, bulge: number, width: number): Point[] =>
  bulge ? beamArcShape(a, b, bulge, width).poly : straightPoly(a, b, width);

