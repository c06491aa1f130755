/// The geometry of the 3D section: boxes with grips to drag, cells with tilted faces and extra cutting
/// planes, and the test by which a fragment survives a union of cells. Lengths are metres, in the section
/// box's own space: IFC axes (Z up), measured from the model's lowest corner. A plane keeps the side that
/// its normal points away from.

export type Vec = [number, number, number];

export interface SectionBox {
  min: Vec;
  max: Vec;
}

export interface CuttingPlane {
  az: number; // degrees, where the normal points in plan
  el: number; // degrees above the level
  off: number; // metres from the box's centre along the normal
}

export const FACES = ['x0', 'x1', 'y0', 'y1', 'z0', 'z1'] as const;
export type Face = (typeof FACES)[number];

export interface SectionCell {
  box: SectionBox;
  tilt: Partial<Record<Face, [number, number]>>; // degrees towards the face's two other axes
  planes: CuttingPlane[];
}

export interface Plane {
  n: Vec; // unit, points out of what is kept
  p: Vec; // a point on the plane
  face?: Face;
  extra?: number; // index among the cell's extra planes
}

/// Every cell's planes stand in the shader at once, so their number has to stay within what the weakest
/// graphics card takes: 8 × (6 + 4) of its 224 vectors.
export const MAX_CELLS = 8;
export const MAX_PLANES = 4;
export const MAX_TILT = 60; // degrees
export const LEAST = 0.01; // m, the thinnest box

/// The two axes a face can be tilted towards.
const FACE_AXES: readonly (readonly [number, number])[] = [
  [1, 2],
  [0, 2],
  [0, 1],
];

const axisOf = (face: Face): number => 'xyz'.indexOf(face[0]);
const sideOf = (face: Face): 0 | 1 => (face[1] === '1' ? 1 : 0);

/// Makes a cell out of anything.
export function cleanCell(raw: unknown, size: readonly number[] = [Infinity, Infinity, Infinity]): SectionCell {
  const cell = record(raw);
  const box = record(cell.box);
  const made: SectionCell = { box: { min: [0, 0, 0], max: [0, 0, 0] }, tilt: {}, planes: [] };
  for (let axis = 0; axis < 3; axis++) {
    const most = Number.isFinite(size[axis]) ? size[axis] : 1e9;
    const hold = (value: number) => clamp(value, 0, most);
    const low = hold(number(list(box.min)[axis]));
    const high = list(box.max)[axis];
    const other = hold(high === undefined || high === null ? (Number.isFinite(size[axis]) ? size[axis] : low) : number(high));
    made.box.min[axis] = Math.min(low, other);
    made.box.max[axis] = Math.max(low, other);
  }
  const tilt = record(cell.tilt);
  for (const face of FACES) {
    const angles = tilt[face];
    if (!Array.isArray(angles)) continue;
    const a = clamp(number(angles[0]), -MAX_TILT, MAX_TILT);
    const b = clamp(number(angles[1]), -MAX_TILT, MAX_TILT);
    if (a || b) made.tilt[face] = [a, b];
  }
  for (const plane of list(cell.planes).slice(0, MAX_PLANES)) {
    if (typeof plane !== 'object' || !plane) continue;
    const { az, el, off } = record(plane);
    made.planes.push({ az: ((number(az) % 360) + 360) % 360, el: clamp(number(el), -90, 90), off: clamp(number(off), -1e6, 1e6) });
  }
  return made;
}

/// The six faces in their order, then the extra planes.
export function cellPlanes({ box, tilt, planes }: SectionCell): Plane[] {
  const centre = box.min.map((low, axis) => (low + box.max[axis]) / 2) as Vec;
  const made: Plane[] = FACES.map((face) => {
    const axis = axisOf(face);
    const side = sideOf(face);
    const n: Vec = [0, 0, 0];
    n[axis] = side ? 1 : -1;
    const angles = tilt[face];
    if (angles) {
      const [u, v] = FACE_AXES[axis];
      n[u] += Math.tan(rad(angles[0]));
      n[v] += Math.tan(rad(angles[1]));
    }
    const p: Vec = [...centre];
    p[axis] = side ? box.max[axis] : box.min[axis];
    return { n: unit(n), p, face };
  });
  planes.forEach(({ az, el, off }, extra) => {
    const n = unit([Math.cos(rad(el)) * Math.cos(rad(az)), Math.cos(rad(el)) * Math.sin(rad(az)), Math.sin(rad(el))]);
    made.push({ n, p: [centre[0] + n[0] * off, centre[1] + n[1] * off, centre[2] + n[2] * off], extra });
  });
  return made;
}

/// What a fragment has to pass: it is inside a group when every plane of the group keeps it, and it
/// survives when each clause has a literal that holds.
export interface ClipSpec {
  groups: number[][]; // indices of clipping planes
  clauses: { g: number; neg: boolean }[][];
}

/// Anything inside any cell is kept.
export function unionSpec(groups: number[][]): ClipSpec {
  return { groups, clauses: [groups.map((_, g) => ({ g, neg: false }))] };
}

/// The cap on plane `i` of cell `c`: inside its own cell and outside every other one, so that nothing is
/// capped where cells overlap. `order` says which of the section's planes the cap is clipped by.
export function capSpec(groups: number[][], c: number, i: number): { order: number[]; spec: ClipSpec } {
  const order: number[] = [];
  const take = (planes: number[]) => planes.map((plane) => order.push(plane) - 1);
  const own = take(groups[c].filter((plane) => plane !== i));
  const others = groups.filter((_, g) => g !== c).map(take);
  const clauses = [[{ g: 0, neg: false }], ...others.map((_, g) => [{ g: g + 1, neg: true }])];
  return { order, spec: { groups: [own, ...others], clauses } };
}

export function specKey({ groups, clauses }: ClipSpec): string {
  const literals = clauses.map((clause) => clause.map(({ g, neg }) => (neg ? `!${g}` : `${g}`)).join('|'));
  return `${groups.map((group) => group.join(',')).join(';')}/${literals.join('&')}`;
}

/// The fragment test that takes the place of the renderer's own.
export function clipGlsl({ groups, clauses }: ClipSpec): string {
  const kept = (plane: number) => `dot( vClipPosition, clippingPlanes[ ${plane} ].xyz ) <= clippingPlanes[ ${plane} ].w`;
  const inside = groups.map((planes, g) => `bool inside${g} = ${planes.map(kept).join(' && ') || 'true'};`);
  const tests = clauses
    .filter((clause) => clause.length)
    .map((clause) => `if ( !( ${clause.map(({ g, neg }) => `${neg ? '!' : ''}inside${g}`).join(' || ')} ) ) discard;`);
  return ['#if NUM_CLIPPING_PLANES > 0', ...inside, ...tests, '#endif'].join('\n');
}

/// A handle on a face, an edge or a corner of a box.
export interface BoxGrip {
  id: string; // "x1", "x1z0", "x0y0z1"
  kind: 'face' | 'edge' | 'corner';
  p: Vec;
  faces: [axis: number, side: 0 | 1][];
  axes: number[];
}

export function boxGrips({ min, max }: SectionBox): BoxGrip[] {
  const made: BoxGrip[] = [];
  const kinds = ['face', 'edge', 'corner'] as const;
  for (const axes of [[0], [1], [2], [0, 1], [0, 2], [1, 2], [0, 1, 2]]) {
    for (let sides = 0; sides < 1 << axes.length; sides++) {
      const faces = axes.map((axis, at): [number, 0 | 1] => [axis, (sides >> (axes.length - 1 - at)) & 1 ? 1 : 0]);
      const p = min.map((low, axis) => (low + max[axis]) / 2) as Vec;
      for (const [axis, side] of faces) p[axis] = side ? max[axis] : min[axis];
      made.push({ id: faces.map(([axis, side]) => 'xyz'[axis] + side).join(''), kind: kinds[axes.length - 1], p, faces, axes });
    }
  }
  return made;
}

export interface SectionRay {
  o: readonly number[];
  d: readonly number[];
}

/// How far a grip moves when the pointer's ray is there: along its axis, in its plane, or in the plane of
/// the view. Null when the ray gives no move.
export function dragDelta(ray: SectionRay, grip: Vec, axes: readonly number[], view: readonly number[]): Vec | null {
  const d = unit(ray.d);
  const w: Vec = [grip[0] - ray.o[0], grip[1] - ray.o[1], grip[2] - ray.o[2]];
  const move: Vec = [0, 0, 0];
  if (axes.length === 1) {
    const axis = axes[0];
    const den = 1 - d[axis] * d[axis];
    if (den < 1e-9) return null; // the axis points at the eye
    move[axis] = (d[axis] * dot(d, w) - w[axis]) / den;
    return move;
  }
  let n: Vec = unit(view);
  if (axes.length === 2) {
    const third = 3 - axes[0] - axes[1];
    if (Math.abs(d[third]) > 0.15) {
      n = [0, 0, 0];
      n[third] = 1;
    }
  }
  const slope = dot(n, d);
  if (Math.abs(slope) < 1e-9) return null;
  const t = dot(n, w) / slope;
  if (t < 0) return null;
  for (const axis of axes) move[axis] = d[axis] * t - w[axis];
  return move;
}

/// The box after its dragged faces moved: inside the model and never thinner than `least`.
export function dragBox(box: SectionBox, faces: BoxGrip['faces'], delta: readonly number[], size: readonly number[], least = LEAST): SectionBox {
  const min: Vec = [...box.min];
  const max: Vec = [...box.max];
  for (const [axis, side] of faces) {
    if (side) max[axis] = clamp(max[axis] + delta[axis], Math.min(size[axis], min[axis] + least), size[axis]);
    else min[axis] = clamp(min[axis] + delta[axis], 0, Math.max(0, max[axis] - least));
  }
  return { min, max };
}

function record(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value ? (value as Record<string, unknown>) : {};
}
function list(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
function number(value: unknown): number {
  const read = Number(value ?? 0);
  return Number.isFinite(read) ? read : 0;
}
function clamp(value: number, low: number, high: number): number {
  return Math.min(high, Math.max(low, value));
}
function rad(degrees: number): number {
  return (degrees * Math.PI) / 180;
}
function dot(a: readonly number[], b: readonly number[]): number {
  return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}
function unit(v: readonly number[]): Vec {
  const length = Math.hypot(v[0], v[1], v[2]) || 1;
  return [v[0] / length, v[1] / length, v[2] / length];
}
