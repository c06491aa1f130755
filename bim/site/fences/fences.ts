/// Fences in the model: one railing each, which keeps its record and stands on the ground that the site has.

import { along, cross, distance, left, sub, unit, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { apply } from '../../ifc/geometry/math';
import { op } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import type { Row } from '../../write/line-writer';
import type { ModelWriter } from '../../write/writer';
import { addToSite, markedWith } from '../terrain/marked';
import { setGroundBody, siteMap } from '../terrain/ground-body';
import { groundAt, onGround } from '../terrain/terrain';
import { boardsOf, FENCE_DEFAULTS, FENCE_SLOPES, FENCE_STYLES, fenceParts, fenceProblems, gatesKept, layFence, lineOf, piecesOf, type Fence, type FenceProblem, type FenceSizes } from './fence-layout';

/**
 * Finds the fences again in `readFences`, so a railing under any other set name is not taken for
 * one.
 */
export const FENCE_PSET = 'Orvane_Fence';
const WOOD = [0.58, 0.5, 0.41];
const LEAST = 300; // mm of a fence

export interface FenceInModel extends Fence {
  id: number;
  guid: string;
  level: number; // mm, on which it stands where there is no ground
}

// The record is kept as JSON, in metres of the world

const metres = (mm: number) => Math.round(mm * 1000) / 1e6;

/**
 * Lengths go out in metres to a thousandth of a millimetre: 1234.5678 becomes 1.234568. Rails are
 * a count and bulges are ratios, so neither is scaled. A smooth fence gets its curve from its
 * corners, so its bulges are not stored.
 */
const pack = ({ pts, gates, height, postSpacing, level, bulges, smooth, closed, style, terrain, type, sizes }: Fence & { level: number }): string =>
  JSON.stringify({
    units: 'm', pts: pts.map(([x, y]) => ({ x: metres(x), y: metres(y) })), closed, style, terrain, height: metres(height), postSpacing: metres(postSpacing), level: metres(level),
    gates: gates.map(({ s, width, name = '' }) => ({ s: metres(s), width: metres(width), name })),
    ...(smooth ? { smooth } : bulges.some(Boolean) && { bulges }),
    ...(type && { type }),
    ...Object.fromEntries(SIZE_NAMES.flatMap(([own, name]) => (sizes?.[own] === undefined ? [] : [[name, own === 'rails' ? sizes[own] : metres(sizes[own])]]))),
  });

/// The sizes as library types and stored records call them.
const SIZE_NAMES: readonly (readonly [keyof FenceSizes, string])[] = [['post', 'postSize'], ['embed', 'embed'], ['gap', 'gap'], ['maxGap', 'maxGap'], ['panel', 'panelThk'], ['rail', 'railSize'], ['rails', 'rails'], ['picket', 'picketW'], ['picketGap', 'picketGap']];

/// What a record says of sizes, in millimetres by `factor`.
export function sizesIn(from: Record<string, unknown>, factor: number): Pick<Fence, 'sizes'> {
  const sizes = Object.fromEntries(SIZE_NAMES.flatMap(([own, name]): (readonly [string, number])[] => {
    const value = from[name];
    // Written as a negation so that NaN fails too. Zero passes for sizes, though not for the
    // number of rails below.
    if (typeof value !== 'number' || !(value >= 0 && value * factor < 1e6)) return [];
    if (own === 'rails') return Number.isInteger(value) && value >= 1 && value <= 8 ? [[own, value]] : [];
    // Rounding takes off what multiplying by 1000 can add to a decimal fraction, so sizes stay
    // equal through writing and reading.
    return [[own, Math.round(value * factor * 1000) / 1000]];
  }));
  // Without a valid size the key is left out altogether, so spreading the result does not
  // overwrite sizes with undefined.
  return Object.keys(sizes).length ? { sizes } : {};
}

/**
 * Reads a record leniently: a bad value falls back to its default or is dropped, and only an
 * unreadable text or fewer than two usable points gives null.
 */
function unpack(text: string): (Fence & { level: number }) | null {
  try {
    const stored = JSON.parse(text) as Record<string, unknown>;
    const list = (value: unknown) => (Array.isArray(value) ? (value as Record<string, unknown>[]) : []);
    const mm = (value: unknown, missing = 0) => (typeof value === 'number' && Number.isFinite(value) ? value * 1000 : missing);
    // A missing coordinate becomes NaN here instead of 0, so the point is dropped and does not
    // land on an axis of the world.
    const pts = list(stored.pts).map(({ x, y }): Point => [mm(x, NaN), mm(y, NaN)]).filter((p) => p.every(Number.isFinite));
    if (pts.length < 2) return null;
    const closed = stored.closed === true;
    const bulges = Array.isArray(stored.bulges) ? (stored.bulges as unknown[]) : [];
    // Bulges are rebuilt to one for each piece: n - 1 for an open fence of n points, n for a
    // closed one. A height or spacing of 0 counts as missing, and gates without a width are left
    // out.
    return {
      pts, closed,
      bulges: pts.slice(closed ? 0 : 1).map((_, i) => (typeof bulges[i] === 'number' && Number.isFinite(bulges[i]) ? bulges[i] : 0)),
      style: FENCE_STYLES.find((style) => style === stored.style) ?? FENCE_DEFAULTS.style,
      terrain: FENCE_SLOPES.find((terrain) => terrain === stored.terrain) ?? FENCE_DEFAULTS.terrain,
      height: mm(stored.height) || FENCE_DEFAULTS.height,
      postSpacing: Math.max(300, mm(stored.postSpacing) || FENCE_DEFAULTS.postSpacing),
      gates: list(stored.gates).map(({ s, width, name }) => ({ s: mm(s), width: mm(width), ...(typeof name === 'string' && name && { name }) })).filter(({ width }) => width > 0),
      level: mm(stored.level),
      ...(stored.smooth === true && { smooth: true }),
      ...(typeof stored.type === 'string' && { type: stored.type }),
      ...sizesIn(stored, 1000),
    };
  } catch {
    return null; // what another program left there is a railing like others
  }
}

export function readFences(w: ModelWriter): FenceInModel[] {
  return markedWith(w, FENCE_PSET, 'IFCRAILING').flatMap((id) => {
    const fence = unpack(ownSet(w, id, FENCE_PSET)?.text('Record') ?? '');
    return fence ? [{ ...fence, id, guid: w.guidOf(id) ?? '' }] : [];
  });
}

/// The six faces of a board, as twelve triangles; corners 0 to 3 run round below, 4 to 7 above.
const BOX = [[0, 2, 1], [0, 3, 2], [4, 5, 6], [4, 6, 7], [0, 1, 5], [0, 5, 4], [1, 2, 6], [1, 6, 5], [2, 3, 7], [2, 7, 6], [3, 0, 4], [3, 4, 7]];

/**
 * Placing, changing, moving and a change of ground all end here. Body and quantities are made from
 * the same layout that goes with the stored record, so none of them should be written elsewhere.
 */
function writeFence(w: ModelWriter, id: number, fence: Fence & { level: number }): void {
  // The length is taken along the pieces, so a bend counts with its curve and not with its chord.
  if (piecesOf(fence).reduce((sum, { length }) => sum + length, 0) < LEAST) refuse('fence.err.short');
  const at = groundAt(w);
  // The fence's own level stands in where the model has no ground, and also at single points
  // beside it.
  const layout = layFence(fence, ([x, y]) => at?.(x, y) ?? fence.level);
  const toSite = siteMap(w);
  const corners: number[][] = [];
  const faces: number[][] = [];
  for (const { a, b, za, zb, high, thick } of boardsOf(fence, layout)) {
    // A board with next to no length has no direction, and the `unit` call below relies on having
    // one.
    if (distance(a, b) < 1) continue;
    const n = left(unit(sub(b, a))!);
    // Indices in an IFC face set start at 1, and each board adds eight corners: the first begins
    // at 1, the second at 9.
    const first = corners.length + 1;
    for (const up of [0, high]) {
      // Goes round from one side at a and b to the other side at b and a, first below and then
      // above. `BOX` counts on this order; another would twist the faces.
      for (const [p, z, side] of [[a, za, -1], [b, zb, -1], [b, zb, 1], [a, za, 1]] as const) {
        const [x, y] = along(p, n, (side * thick) / 2);
        corners.push(apply(toSite, x, y, z + up).map((mm) => w.round(w.u(mm), 4)));
      }
    }
    for (const face of BOX) faces.push(face.map((corner) => first + corner));
  }
  const points = w.makeNamed('IFCCARTESIANPOINTLIST3D', { CoordList: corners });
  setGroundBody(w, id, w.makeNamed('IFCTRIANGULATEDFACESET', { Coordinates: w.H(points), Closed: w.T('IFCBOOLEAN', true), CoordIndex: faces }), 'Fence', WOOD);
  const length = (name: string, type: string, mm: number): Row => [name, type, w.round(w.u(mm))];
  // Each bay is either a gate or a stretch of fence, so the number of gates written below is what
  // remains of the bays.
  const panels = layout.bays.filter(({ gate }) => !gate).length;
  const parts = fenceParts(fence, layout);
  const sum = (part: string, of: 'count' | 'area') => parts.reduce((total, each) => total + (each.part === part ? each[of] : 0), 0);
  w.upsertPset(id, FENCE_PSET, [
    ['Record', 'IFCTEXT', pack(fence)],
    ['Style', 'IFCLABEL', fence.style],
    length('Height', 'IFCPOSITIVELENGTHMEASURE', fence.height),
    ['Posts', 'IFCINTEGER', layout.posts.length],
    ['Panels', 'IFCINTEGER', fence.style === 'panel' ? panels : 0],
    ['Rails', 'IFCINTEGER', sum('rail', 'count')],
    ['Gates', 'IFCINTEGER', layout.bays.length - panels],
    length('Length', 'IFCLENGTHMEASURE', layout.length),
    ['PanelArea', 'IFCAREAMEASURE', w.round(sum('panel', 'area') / 1e6, 4)], // m², whatever the file's unit
    ['Problems', 'IFCINTEGER', at ? fenceProblems(fence, layout, ([x, y]) => at(x, y)).length : 0],
    ['OnGround', 'IFCBOOLEAN', !!at],
  ]);
}

/// How the fences stand on the model's ground; nothing where there is none.
export function fenceFaults(w: ModelWriter, fences: readonly FenceInModel[] = readFences(w)): { fence: FenceInModel; problems: FenceProblem[] }[] {
  // Without fences the ground is not even looked up.
  const at = fences.length ? groundAt(w) : null;
  if (!at) return [];
  // A fence without problems stays in the result with an empty list, so callers can tell it from a
  // model without ground.
  return fences.map((fence) => {
    const layout = layFence(fence, ([x, y]) => at(x, y) ?? fence.level);
    return { fence, problems: fenceProblems(fence, layout, ([x, y]) => at(x, y)) };
  });
}

export const placeFence = (fence: Pick<Fence, 'pts'> & Partial<Fence> & { level?: number }) =>
  op((w) => {
    // The triangulated face set that `writeFence` makes came with IFC4.
    if (!w.v4) refuse('fence.err.schema');
    // A closed outline repeats its first point, so even a triangle needs four. Ends within 1 mm
    // count as the same, and the repeated point is cut off below: a square comes in with five
    // points and is kept with four corners.
    const closed = fence.pts.length > 3 && distance(fence.pts[0], fence.pts[fence.pts.length - 1]) < 1;
    const { id } = addToSite(w, { className: 'IFCRAILING', name: t('fence.name'), objectType: 'Fence', predefined: 'USERDEFINED' });
    // What the caller gives wins over the defaults, `closed` and `level` included; only `pts`
    // comes after it, to keep the shortened list.
    writeFence(w, id, { ...FENCE_DEFAULTS, bulges: [], gates: [], level: 0, closed, ...fence, pts: closed ? fence.pts.slice(0, -1) : fence.pts });
    return { id, ids: [id] };
  });

export const changeFence = (guid: string, changes: Partial<Fence>) =>
  op((w) => {
    const fence = readFences(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    const next = { ...fence, ...changes };
    // Gates given in the changes are taken as they are. Otherwise their distances are worked out
    // again, as moved corners or bends would let the old ones slide along the fence.
    writeFence(w, fence.id, changes.gates ? next : { ...next, gates: gatesKept(fence, next) });
    return { id: fence.id, ids: [fence.id] };
  });

export const moveFencesIn = (w: ModelWriter, ids: ReadonlySet<number>, to: (p: Point) => Point): void => {
  // Sends the origin and one point on each axis through the move, to learn from the outcome what
  // kind of move it is.
  const [o, x, y] = ([[0, 0], [1000, 0], [0, 1000]] as Point[]).map(to);
  // The two axes have a positive cross product before the move; a negative one after it means a
  // mirror image. Each bend then lies on the other side, so its sign is turned.
  const mirrored = cross(sub(x, o), sub(y, o)) < 0;
  for (const fence of readFences(w)) {
    if (!ids.has(fence.id)) continue;
    const next = { ...fence, pts: fence.pts.map(to), bulges: fence.bulges.map((bulge) => (mirrored ? -bulge : bulge)) };
    writeFence(w, fence.id, { ...next, gates: gatesKept(fence, next) });
  }
};

export const removeFences = (guids: readonly string[]) =>
  op((w) => {
    // Guids that belong to no fence are passed over without an error.
    const gone = readFences(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });

// Once the ground changes, a touched fence is written again with its record as it was, and only
// its heights come out new. The test uses points along the curves as well as the corners, so a
// bend that reaches onto changed ground counts.
onGround.push((w, touches) => {
  for (const fence of readFences(w)) if (touches(piecesOf(fence).flatMap(lineOf))) writeFence(w, fence.id, fence);
});
