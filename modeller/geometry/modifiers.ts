/// What a mesh is shown as without being changed: rounded, mirrored, bent and the like, one after the other. Each works on
/// plain lists of points and faces, and every point remembers the place of the mesh that it comes from, so that a brush on
/// the shape that is shown finds the mesh below it.

import { FL_HIDE, FL_SHARP, type Mesh } from './mesh';
import type { Vec3 } from './vec';

/**
 * A value is kept between least and most, both included, and start stands in for one that is
 * missing or no finite number.
 */
export interface Field {
  type: 'count' | 'length' | 'angle' | 'factor' | 'axis' | 'flag'; // lengths in metres, angles in degrees, axes 0 to 2
  start: number;
  least: number;
  most: number;
}
/**
 * Negative lengths are allowed, as they are places and steps along an axis, and for thick they
 * choose the side.
 */
const length = (start: number): Field => ({ type: 'length', start, least: -10_000, most: 10_000 });
const axis = (start: number): Field => ({ type: 'axis', start, least: 0, most: 2 });

/**
 * The names here are what files hold and what WORK reads out of the values, so renaming one means
 * changing both. satisfies checks the entries but keeps the literal keys, from which ModifierKind
 * is made.
 */
export const MODIFIERS = {
  round: { times: { type: 'count', start: 2, least: 1, most: 4 }, keep: { type: 'flag', start: 0, least: 0, most: 1 } },
  mirror: { axis: axis(0), at: length(0) },
  row: { count: { type: 'count', start: 3, least: 2, most: 200 }, x: length(1), y: length(0), z: length(0) },
  thick: { by: length(0.02) },
  bend: { axis: axis(0), angle: { type: 'angle', start: 45, least: -360, most: 360 } },
  twist: { axis: axis(2), angle: { type: 'angle', start: 45, least: -3600, most: 3600 } },
  taper: { axis: axis(2), factor: { type: 'factor', start: 0.5, least: 0, most: 10 } },
} satisfies Record<string, Record<string, Field>>;

export type ModifierKind = keyof typeof MODIFIERS;
/**
 * The functions in WORK read values unchecked, so there must be one for each field of the kind, as
 * startOf and modsOf make them.
 */
export interface Modifier {
  kind: ModifierKind;
  off?: true;
  values: Readonly<Record<string, number>>;
}

export const fieldsOf = (kind: ModifierKind): Readonly<Record<string, Field>> => MODIFIERS[kind];
export const startOf = (kind: ModifierKind): Modifier => ({ kind, values: Object.fromEntries(Object.entries(fieldsOf(kind)).map(([name, { start }]) => [name, start])) });

/// A new one for a shape: a mirror stands at its side, and a row has no gaps.
export function suiting(kind: ModifierKind, box: { min: Vec3; max: Vec3 } | null): Modifier {
  const { values } = startOf(kind);
  const sizes = box ? box.max.map((value, k) => value - box.min[k]) : [1, 1, 1];
  // For a box 2 long in x and smaller otherwise, a row steps by 2, a mirror stands at the box's
  // upper x, and the skin is 2 / 50 = 0.04 thick. Without a box the mirror stands at 0 and the
  // sizes count as 1.
  const own: Record<string, number> = kind === 'mirror' ? { at: box?.max[values.axis] ?? 0 } : kind === 'row' ? { x: sizes[0] } : kind === 'thick' ? { by: Math.max(...sizes) / 50 } : {};
  return { kind, values: { ...values, ...own } };
}

/**
 * Entries of a list beyond this number are not read, and broken ones count towards it too.
 */
const MOST = 32;
export const FINEST = 400_000; // triangles of a mesh

/// Reads the list of a file, as far as it is one.
export function modsOf(given: unknown): Modifier[] {
  return (Array.isArray(given) ? given.slice(0, MOST) : []).flatMap((each: unknown): Modifier[] => {
    const { kind, off, values } = (typeof each === 'object' && each !== null ? each : {}) as Record<keyof Modifier, unknown>;
    // hasOwn keeps out inherited names such as "constructor", which a plain lookup would find. An
    // unknown kind drops its entry and the rest of the list goes on.
    if (typeof kind !== 'string' || !Object.hasOwn(MODIFIERS, kind)) return [];
    const own = (typeof values === 'object' && values !== null ? values : {}) as Record<string, unknown>;
    // Walks over the known fields, not the given ones, so each field gets a value and strange
    // names are left behind.
    const clean = Object.entries(fieldsOf(kind as ModifierKind)).map(([name, field]) => [name, cleanValue(field, own[name])]);
    return [{ kind: kind as ModifierKind, ...(off === true && { off }), values: Object.fromEntries(clean) }];
  });
}

/**
 * Clamps first and rounds after; the limits of the rounded types are whole numbers, so rounding
 * can't leave the range. For times, 99 gives 4, 1.6 gives 2 and "yes" gives the start, 2.
 */
export function cleanValue({ type, start, least, most }: Field, value: unknown): number {
  const number = typeof value === 'number' && Number.isFinite(value) ? Math.max(least, Math.min(most, value)) : start;
  return type === 'length' || type === 'angle' || type === 'factor' ? number : Math.round(number);
}

// ------------------------------------------------------------------------------------------------

export interface Surface {
  /**
   * Three numbers to a point, x, y and z. Corners are indices of points, and the corners of the
   * faces lie end to end, so the first corner of a face is the sum of the sizes before it.
   */
  points: Float64Array;
  rest: Float64Array; // the place in the mesh of each point
  sizes: Int32Array; // corners of each face
  corners: Int32Array;
  paints: Int32Array; // of each face, as in the mesh
  hidden: Uint8Array;
  sharp: Uint8Array; // of each corner: whether the edge to the next one is hard
}

/**
 * Points get their numbers when a living face first uses them, so loose points of the mesh are
 * left out, and the faces keep their order.
 */
export function surfaceOf(mesh: Mesh): Surface {
  const names = new Int32Array(mesh.nv).fill(-1);
  const [points, sizes, corners, paints, hidden, sharp]: number[][] = [[], [], [], [], [], []];
  const ring: number[] = [];
  for (let f = 0; f < mesh.nf; f++) {
    if (mesh.faceDead(f)) continue;
    sizes.push(mesh.faceCorners(f, ring).length);
    paints.push(mesh.fP[f]);
    hidden.push(mesh.fFl[f] & FL_HIDE ? 1 : 0);
    for (const h of ring) {
      const v = mesh.hV[h];
      // push gives the new length, so the first point gets 3 / 3 - 1 = 0.
      if (names[v] < 0) names[v] = points.push(mesh.P[v * 3], mesh.P[v * 3 + 1], mesh.P[v * 3 + 2]) / 3 - 1;
      corners.push(names[v]);
      sharp.push(mesh.hFl[h] & FL_SHARP ? 1 : 0);
    }
  }
  const at = Float64Array.from(points);
  // rest starts as a copy of the points and stays with the mesh while modifiers move the points.
  return { points: at, rest: at.slice(), sizes: Int32Array.from(sizes), corners: Int32Array.from(corners), paints: Int32Array.from(paints), hidden: Uint8Array.from(hidden), sharp: Uint8Array.from(sharp) };
}

/// Gives the shape, and which modifiers would have made it too fine: these don't count.
export function modified(surface: Surface, mods: readonly Modifier[]): { surface: Surface; tooFine: number[] } {
  const tooFine: number[] = [];
  mods.forEach(({ kind, off, values }, i) => {
    if (off || !surface.sizes.length) return;
    // Judged before the work is done, so that a shape too large is never built. The index is that
    // in the whole list, with those switched off counted, and later modifiers go on from the last
    // shape that was accepted.
    if (trianglesOf(surface) * growthOf(kind, values) > FINEST) tooFine.push(i);
    else surface = WORK[kind](surface, values);
  });
  // Mirroring leaves points without a face behind; they go here, once, after the last modifier.
  return { surface: compact(surface), tooFine };
}

/// Without the points that no face has.
function compact(surface: Surface): Surface {
  const { points, rest, corners } = surface;
  const names = new Int32Array(points.length / 3).fill(-1);
  const used: number[] = [];
  // Points are numbered anew in the order in which corners first use them.
  for (const v of corners) if (names[v] < 0) names[v] = used.push(v) - 1;
  if (used.length === names.length) return surface;
  const list = (all: Float64Array) => Float64Array.from({ length: used.length * 3 }, (_, i) => all[used[Math.floor(i / 3)] * 3 + (i % 3)]);
  return { ...surface, points: list(points), rest: list(rest), corners: corners.map((v) => names[v]) };
}

/**
 * A face of n corners makes n - 2 triangles, so a cube has 24 - 2 * 6 = 12.
 */
const trianglesOf = ({ sizes, corners }: Surface): number => corners.length - 2 * sizes.length;
/**
 * An estimate from the values alone: faces that a mirror drops and walls that thick adds are not
 * counted.
 */
const growthOf = (kind: ModifierKind, { times, count }: Modifier['values']): number => (kind === 'round' ? 3 * 4 ** (times - 1) : kind === 'row' ? count : kind === 'mirror' || kind === 'thick' ? 2 : 1);

/**
 * Each gives a new surface or the one it got, and never writes into the given arrays, since
 * surfaces share those that didn't change.
 */
const WORK: Readonly<Record<ModifierKind, (surface: Surface, values: Modifier['values']) => Surface>> = {
  round(surface, { times, keep }) {
    for (let i = 0; i < times; i++) surface = halved(surface, keep > 0);
    return surface;
  },
  mirror: (surface, { axis: k, at }) => mirrored(surface, k, at),
  row(surface, { count, x, y, z }) {
    const by = [x, y, z];
    // Copy i is moved i times, so the first stays in place. All copies have the same rest and so
    // lead back to the same place of the mesh. Copies that touch are not welded.
    return joined(Array.from({ length: count }, (_, i) => ({ ...surface, points: surface.points.map((value, j) => value + by[j % 3] * i) })));
  },
  // With no thickness both skins would lie in the same place.
  thick: (surface, { by }) => (by ? thickened(surface, by) : surface),
  bend(surface, { axis: k, angle }) {
    const turn = (angle * Math.PI) / 180;
    const { low, size, middle } = extents(surface, k);
    // Without an angle the radius would be infinite, and without a length the way along it would
    // be 0 / 0.
    if (!turn || !size) return surface;
    // upwards, or towards x where it runs up
    const up = k === 2 ? 0 : 2;
    // Chosen so that the line through the middle keeps its length: a cube bent by 90 degrees gets
    // 1 / (π / 2), about 0.64. A negative angle gives a negative radius and bends the other way.
    const radius = size / turn;
    return moved(surface, (p) => {
      // way is the angle along the arc, 0 at the low end, which therefore stays put, and off the
      // distance from the arc's centre. Both are worked out before p is overwritten.
      const [way, off] = [(p[k] - low) / radius, radius - (p[up] - middle[up])];
      [p[k], p[up]] = [low + off * Math.sin(way), middle[up] + radius - off * Math.cos(way)];
    });
  },
  twist(surface, { axis: k, angle }) {
    const { low, size, middle } = extents(surface, k);
    if (!size) return surface;
    // Taking the next two axes in a circle makes a positive angle turn counterclockwise about each
    // axis.
    const [u, v] = [(k + 1) % 3, (k + 2) % 3];
    return moved(surface, (p) => {
      // The low end stays and the high end gets the whole angle. Only points that exist are
      // turned, so a side without points between its ends doesn't wind.
      const turn = ((angle * Math.PI) / 180) * ((p[k] - low) / size);
      const [c, s, a, b] = [Math.cos(turn), Math.sin(turn), p[u] - middle[u], p[v] - middle[v]];
      [p[u], p[v]] = [middle[u] + a * c - b * s, middle[v] + a * s + b * c];
    });
  },
  taper(surface, { axis: k, factor }) {
    const { low, size, middle } = extents(surface, k);
    if (!size) return surface;
    return moved(surface, (p) => {
      // Goes from 1 at the low end to the factor at the high end: with 0.5 it is 0.75 half way. At
      // 0 the top's points meet in one place but remain separate points.
      const here = 1 + (factor - 1) * ((p[k] - low) / size);
      for (const side of [(k + 1) % 3, (k + 2) % 3]) p[side] = middle[side] + (p[side] - middle[side]) * here;
    });
  },
};

/**
 * The same p is handed to each call and has to be changed in place; its numbers are copied out
 * right after.
 */
function moved(surface: Surface, move: (p: [number, number, number]) => void): Surface {
  const points = surface.points.slice();
  const p: [number, number, number] = [0, 0, 0];
  for (let i = 0; i < points.length; i += 3) {
    [p[0], p[1], p[2]] = [points[i], points[i + 1], points[i + 2]];
    move(p);
    points.set(p, i);
  }
  return { ...surface, points };
}

/**
 * The middle is that of the bounding box, not the mean of the points, so a denser side doesn't
 * pull it over.
 */
function extents({ points }: Surface, k: number): { low: number; size: number; middle: Vec3 } {
  const [min, max] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
  for (let i = 0; i < points.length; i++) {
    min[i % 3] = Math.min(min[i % 3], points[i]);
    max[i % 3] = Math.max(max[i % 3], points[i]);
  }
  return { low: min[k], size: max[k] - min[k], middle: [0, 1, 2].map((i) => (min[i] + max[i]) / 2) as unknown as Vec3 };
}

/**
 * Needs at least one part. Corners can't just be strung together like the other lists, because
 * they are indices of points.
 */
function joined(parts: readonly Surface[]): Surface {
  const all = <K extends Exclude<keyof Surface, 'corners'>>(key: K): Surface[K] => {
    // Takes the kind of array from the first part, so that whole numbers and flags stay in their
    // own types.
    const out = new (parts[0][key].constructor as new (n: number) => Surface[K])(parts.reduce((sum, each) => sum + each[key].length, 0));
    let at = 0;
    for (const each of parts) {
      out.set(each[key], at);
      at += each[key].length;
    }
    return out;
  };
  const corners = new Int32Array(parts.reduce((sum, each) => sum + each.corners.length, 0));
  let [at, first] = [0, 0];
  for (const { corners: own, points } of parts) {
    // Shifted by the points of the parts before: in a row of cubes, corner 0 of the second is
    // point 8.
    corners.set(own.map((v) => v + first), at);
    at += own.length;
    first += points.length / 3;
  }
  return { points: all('points'), rest: all('rest'), sizes: all('sizes'), paints: all('paints'), hidden: all('hidden'), sharp: all('sharp'), corners };
}

/// The same faces seen from behind.
function turned(surface: Surface): Surface {
  const [corners, sharp] = [surface.corners.slice(), surface.sharp.slice()];
  let at = 0;
  for (const size of surface.sizes) {
    for (let i = 0; i < size; i++) {
      // The first corner stays first and the others run backwards: 0 1 2 3 becomes 0 3 2 1.
      corners[at + i] = surface.corners[at + ((size - i) % size)];
      // A flag belongs to the edge that leaves its corner, so flags turn differently: the new
      // first edge, 0 to 3, was the last one.
      sharp[at + i] = surface.sharp[at + size - 1 - i];
    }
    at += size;
  }
  return { ...surface, corners, sharp };
}

/// The faces that pass a test.
function picked({ sizes, corners, paints, hidden, sharp, ...points }: Surface, keeps: (first: number, size: number) => boolean): Surface {
  // The points pass through untouched, also those no longer used, so that the numbers in corners
  // stay right; mirrored relies on that.
  const [faces, own]: number[][] = [[], []];
  let at = 0;
  sizes.forEach((size, f) => {
    if (keeps(at, size)) {
      faces.push(f);
      for (let i = 0; i < size; i++) own.push(at + i);
    }
    at += size;
  });
  return { ...points, sizes: Int32Array.from(faces, (f) => sizes[f]), paints: Int32Array.from(faces, (f) => paints[f]), hidden: Uint8Array.from(faces, (f) => hidden[f]), corners: Int32Array.from(own, (i) => corners[i]), sharp: Uint8Array.from(own, (i) => sharp[i]) };
}

/// Both halves share the points on the plane. Faces that lie in it would be walls within.
function mirrored(whole: Surface, k: number, at: number): Surface {
  const count = whole.points.length / 3;
  // Points within a thousandth of a millimetre count as on the plane.
  const on = (v: number) => Math.abs(whole.points[v * 3 + k] - at) < 1e-6;
  const surface = picked(whole, (first, size) => !whole.corners.subarray(first, first + size).every(on));
  // Reflecting turns the faces inside out, so their corners are reversed again. With the plane at
  // 1, a point at 0.25 comes to 1.75.
  const other = turned({ ...surface, points: surface.points.map((value, i) => (i % 3 === k ? 2 * at - value : value)) });
  const both = joined([surface, other]);
  // The copy's points start at count. One on the plane gives way to its original, which closes the
  // seam between the halves.
  return { ...both, corners: both.corners.map((v) => (v >= count && on(v - count) ? v - count : v)) };
}

const MANY = 2 ** 26;
/**
 * The same key for both directions of an edge, so that neighbouring faces find each other. It is
 * exact as long as point numbers stay below 2 ** 26, since it then fits a double.
 */
const pair = (a: number, b: number): number => (a < b ? a * MANY + b : b * MANY + a);

/// A second skin behind the first, and walls between them along open borders.
function thickened(surface: Surface, by: number): Surface {
  const { points, sizes, corners } = surface;
  const count = points.length / 3;
  const [normals, spread] = [new Float64Array(points.length), new Float64Array(count)];
  const faces: Vec3[] = [];
  const sides = new Map<number, number>();
  // Visits each corner together with the next one of its face, the face, and the corner's place in
  // the list.
  const each = (visit: (v: number, next: number, f: number, i: number) => void) => {
    let at = 0;
    sizes.forEach((size, f) => {
      for (let i = 0; i < size; i++) visit(corners[at + i], corners[at + ((i + 1) % size)], f, at + i);
      at += size;
    });
  };
  const sums = new Float64Array(sizes.length * 3);
  each((a, b, f) => {
    const [x, y, z, u, v, w] = [...points.subarray(a * 3, a * 3 + 3), ...points.subarray(b * 3, b * 3 + 3)];
    // Newell's sums: over a whole face they give its normal at twice its area, also when the face
    // is not quite flat or not convex.
    sums[f * 3] += (y - v) * (z + w);
    sums[f * 3 + 1] += (z - w) * (x + u);
    sums[f * 3 + 2] += (x - u) * (y + v);
    sides.set(pair(a, b), (sides.get(pair(a, b)) ?? 0) + 1);
  });
  sizes.forEach((_, f) => {
    const n = sums.subarray(f * 3, f * 3 + 3);
    // A face without area keeps a zero normal instead of dividing by 0.
    const size = Math.hypot(...n) || 1;
    faces.push([n[0] / size, n[1] / size, n[2] / size]);
  });
  // Each face counts alike, whatever its size, so a cube's corner points evenly between its three
  // sides.
  each((v, _, f) => faces[f].forEach((value, i) => (normals[v * 3 + i] += value)));
  for (let v = 0; v < count; v++) {
    const n = normals.subarray(v * 3, v * 3 + 3);
    const size = Math.hypot(...n) || 1;
    n.forEach((value, i) => (n[i] = value / size));
  }
  // in a corner the skin lies further off, so that it is as thick everywhere
  const met = new Int32Array(count);
  each((v, _, f) => {
    // The mean cosine between a point's normal and its faces: 1 on a flat part, 1 / √3 or about
    // 0.577 at a cube's corner.
    spread[v] += faces[f].reduce((sum, value, i) => sum + value * normals[v * 3 + i], 0);
    met[v]++;
  });
  // At a cube's corner a thickness of 0.1 becomes 0.1 / 0.577 = 0.173 along the diagonal, which is
  // 0.1 along each axis. The floor of 0.25 keeps a sharp spike from going further than four times
  // the thickness.
  const behind = turned({ ...surface, points: points.map((value, i) => value - (by * normals[i]) / Math.max(0.25, spread[Math.floor(i / 3)] / (met[Math.floor(i / 3)] || 1))) });
  const walls: number[] = [];
  const paints: number[] = [];
  each((a, b, f) => {
    // An edge that one face alone uses is an open border.
    if (sides.get(pair(a, b)) !== 1) return;
    // Starts with the edge backwards, as a neighbour must have it for both to face the same way.
    // Adding count finds the same point on the second skin, so that skin has to be joined second.
    walls.push(b, a, a + count, b + count);
    paints.push(surface.paints[f]);
  });
  // With a negative thickness the second skin is the outer one, so both skins are turned, and the
  // walls with them.
  const both = joined(by > 0 ? [surface, behind] : [turned(surface), turned(behind)]);
  // Reverses each group of four: places 0 1 2 3 take 3 2 1 0.
  const ring = by > 0 ? walls : walls.map((_, i) => walls[i - (i % 4) + 3 - (i % 4)]);
  const add = <T extends Int32Array | Uint8Array>(list: T, more: readonly number[]): T => {
    const out = new (list.constructor as new (n: number) => T)(list.length + more.length);
    out.set(list);
    out.set(more, list.length);
    return out;
  };
  const [ones, zeros] = [walls.map(() => 1), paints.map(() => 0)];
  // Walls take the paint of the face at their border, are shown, and have four hard edges. These
  // lists have to grow together, or faces and corners no longer match.
  return { ...both, sizes: add(both.sizes, paints.map(() => 4)), corners: add(both.corners, ring), paints: add(both.paints, paints), hidden: add(both.hidden, zeros), sharp: add(both.sharp, ones) };
}

/// One step of Catmull and Clark: each corner of a face becomes a face, and points move to where a smooth surface would
/// have them. Open borders keep to themselves, and so do hard edges when they are kept.
function halved(surface: Surface, keep: boolean): Surface {
  const { points, rest, sizes, corners, paints, hidden, sharp } = surface;
  const [count, faces] = [points.length / 3, sizes.length];
  // Each edge gets one number, however many faces share it, and edgeOf tells which edge leaves
  // each corner.
  const edges = new Map<number, number>();
  const ends: number[] = [];
  const beside: number[] = []; // faces at each edge
  const hard: boolean[] = [];
  const edgeOf = new Int32Array(corners.length);
  let at = 0;
  for (let f = 0; f < faces; f++) {
    for (let i = 0; i < sizes[f]; i++) {
      const [a, b] = [corners[at + i], corners[at + ((i + 1) % sizes[f])]];
      const key = pair(a, b);
      let e = edges.get(key);
      if (e === undefined) {
        edges.set(key, (e = hard.length));
        ends.push(a, b);
        beside.push(0);
        hard.push(false);
      }
      beside[e]++;
      // One marked side is enough to make the whole edge hard. Without keep no edge becomes hard,
      // so the marks are gone from the result as well.
      if (keep && sharp[at + i]) hard[e] = true;
      edgeOf[at + i] = e;
    }
    at += sizes[f];
  }
  // Old points come first, then one for each edge, then one for each face: 8 + 12 + 6 = 26 for a
  // cube.
  const total = count + hard.length + faces;
  const [next, own] = [new Float64Array(total * 3), new Float64Array(total * 3)];
  const [edge0, face0] = [count, count + hard.length];
  // Old points may move, but the place in the mesh that they stand for stays the same.
  own.set(rest);
  // middles of faces
  const firsts = new Int32Array(faces);
  at = 0;
  for (let f = 0; f < faces; f++) {
    firsts[f] = at;
    const to = (face0 + f) * 3;
    for (let i = 0; i < sizes[f]; i++) {
      for (let k = 0; k < 3; k++) {
        next[to + k] += points[corners[at + i] * 3 + k] / sizes[f];
        own[to + k] += rest[corners[at + i] * 3 + k] / sizes[f];
      }
    }
    at += sizes[f];
  }
  // middles of edges
  const across = new Float64Array(hard.length * 3);
  at = 0;
  // Needs the middles of all faces, so it can't be done in the loop that sums them up.
  for (let f = 0; f < faces; f++) for (let i = 0; i < sizes[f]; i++, at++) for (let k = 0; k < 3; k++) across[edgeOf[at] * 3 + k] += next[(face0 + f) * 3 + k];
  // Besides hard edges, those with one face or more than two are held too, since the smooth rule
  // needs exactly two.
  const border = hard.map((each, e) => each || beside[e] !== 2);
  border.forEach((alone, e) => {
    for (let k = 0; k < 3; k++) {
      const [a, b] = [ends[e * 2] * 3 + k, ends[e * 2 + 1] * 3 + k];
      // A held edge gets its plain middle; any other the mean of its two ends and the middles of
      // the two faces beside it.
      next[(edge0 + e) * 3 + k] = alone ? (points[a] + points[b]) / 2 : (points[a] + points[b] + across[e * 3 + k]) / 4;
      // In the mesh the new point stands for the plain middle, even where the shown one is drawn
      // in.
      own[(edge0 + e) * 3 + k] = (rest[a] + rest[b]) / 2;
    }
  });
  // points of before
  const [n, along, held] = [new Int32Array(count), new Float64Array(count * 3), new Int32Array(count)];
  const [byFaces, byEdges] = [new Float64Array(count * 3), new Float64Array(count * 3)];
  border.forEach((alone, e) => {
    for (const side of [0, 1]) {
      const [v, w] = [ends[e * 2 + side], ends[e * 2 + 1 - side]];
      if (alone) held[v]++;
      for (let k = 0; k < 3; k++) {
        // Sums the plain middles of the edges, not the smoothed edge points made above.
        byEdges[v * 3 + k] += (points[v * 3 + k] + points[w * 3 + k]) / 2;
        if (alone) along[v * 3 + k] += points[w * 3 + k];
      }
      n[v]++;
    }
  });
  at = 0;
  for (let f = 0; f < faces; f++) for (let i = 0; i < sizes[f]; i++, at++) for (let k = 0; k < 3; k++) byFaces[corners[at] * 3 + k] += next[(face0 + f) * 3 + k];
  for (let v = 0; v < count; v++) {
    for (let k = 0; k < 3; k++) {
      // With two held edges a point takes 6 parts of itself and 1 of each neighbour along them: a
      // sheet's corner at [0, 0] between [1, 0] and [0, 1] goes to [0.125, 0.125]. A point without
      // edges stays, which also avoids dividing by 0.
      const i = v * 3 + k;
      // an inner point has as many faces as edges; where one border passes it follows that, and where more meet it stays
      next[i] = held[v] === 0 && n[v] ? (byFaces[i] / n[v] + (2 * byEdges[i]) / n[v] + (n[v] - 3) * points[i]) / n[v] : held[v] === 2 ? (6 * points[i] + along[i]) / 8 : points[i];
    }
  }
  const quads = new Int32Array(corners.length * 4);
  const lines = new Uint8Array(corners.length * 4);
  const [paint, unseen] = [new Int32Array(corners.length), new Uint8Array(corners.length)];
  for (let f = 0; f < faces; f++) {
    for (let i = 0; i < sizes[f]; i++) {
      const [c, before] = [firsts[f] + i, firsts[f] + ((i + sizes[f] - 1) % sizes[f])];
      // From the old corner to the middle of the edge ahead, the face's middle and the middle of
      // the edge behind, which keeps the face's direction.
      quads.set([corners[c], edge0 + edgeOf[c], face0 + f, edge0 + edgeOf[before]], c * 4);
      // Just the first and last side are halves of old edges and can be hard; the two that meet in
      // the face's middle are new.
      lines.set([hard[edgeOf[c]] ? 1 : 0, 0, 0, hard[edgeOf[before]] ? 1 : 0], c * 4);
      [paint[c], unseen[c]] = [paints[f], hidden[f]];
    }
  }
  return { points: next, rest: own, sizes: new Int32Array(corners.length).fill(4), corners: quads, paints: paint, hidden: unseen, sharp: lines };
}
