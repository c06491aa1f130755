/// The edges of a mesh that a drawing shows: where faces end or meet at a real corner, and, when asked, where a
/// rounded surface turns away from the viewer.

/// Faces that meet at less than this angle are one surface. Rounding must not make edges of a twelve-sided column.
const CREASE = 30; // degrees
const EDGE_ON = 0.02; // cosine below which a face is seen as a line
const THIN = 0.05; // mm: the normal of a lower triangle is rounding noise
const NONE = 0xffffffff;

export interface Edges {
  ends: number[]; // six numbers an edge: x, y and depth of its ends
  looks: number[]; // of each edge: RIM, SMOOTH, or both
}

/// One side of it looks away from the viewer, or is missing: something else may show right beside it.
export const RIM = 1;
/// No corner, only where a rounded surface turns away.
export const SMOOTH = 2;

/// The boundary and crease edges of view triangles, six numbers each.
export function featureEdges(tris: ArrayLike<number>): number[] {
  const { ends, looks } = edgesOf(tris);
  return ends.filter((_, i) => !(looks[Math.floor(i / 6)] & SMOOTH));
}

/// The same with contours. Ends are as the first triangle of an edge gives them; corners are one when they round to the
/// same half millimetre.
export function edgesOf(tris: ArrayLike<number>, crease = CREASE): Edges {
  const work = room(tris.length / 3);
  work.flat = Math.cos((crease * Math.PI) / 180) - 1e-4;
  let thin: number[] = [];
  const join = (at: number, nx: number, ny: number, nz: number) => {
    const corners = [corner(work, tris, at), corner(work, tris, at + 3), corner(work, tris, at + 6)];
    for (let i = 0; i < 3; i++) {
      const next = (i + 1) % 3;
      if (corners[i] !== corners[next]) meet(work, corners[i], corners[next], at + i * 3, at + next * 3, nx, ny, nz);
    }
  };
  for (let at = 0; at < tris.length; at += 9) {
    const [ux, uy, uz] = [tris[at + 3] - tris[at], tris[at + 4] - tris[at + 1], tris[at + 5] - tris[at + 2]];
    const [vx, vy, vz] = [tris[at + 6] - tris[at], tris[at + 7] - tris[at + 1], tris[at + 8] - tris[at + 2]];
    const [nx, ny, nz] = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
    const length = Math.sqrt(nx * nx + ny * ny + nz * nz);
    if (length < 1e-9) continue;
    const longest = Math.max(ux * ux + uy * uy + uz * uz, vx * vx + vy * vy + vz * vz, (vx - ux) ** 2 + (vy - uy) ** 2 + (vz - uz) ** 2);
    if (length * length < THIN * THIN * longest) thin.push(at);
    else join(at, nx / length, ny / length, nz / length);
  }
  // thin ones lie in the surface of a neighbour, which may be thin itself
  for (let before = Infinity; thin.length && thin.length < before; ) {
    before = thin.length;
    thin = thin.filter((at) => {
      const found = beside(work, tris, at);
      if (found) join(at, ...found);
      return !found;
    });
  }
  const found: Edges = { ends: [], looks: [] };
  for (let edge = 0; edge < work.edges; edge++) {
    const state = work.state[edge];
    if (state === FLAT) continue;
    for (const end of [work.from[edge], work.to[edge]]) found.ends.push(tris[end], tris[end + 1], tris[end + 2]);
    found.looks.push(state === SHARP ? 0 : state === CONTOUR ? RIM | SMOOTH : RIM);
  }
  return found;
}

const OPEN = 0; // until a second triangle meets it
const FLAT = 1;
const CONTOUR = 2;
const SHARP = 3;
const SHARP_CONTOUR = 4;
const MANY = 5; // more than two triangles meet there

interface Work {
  mask: number;
  flat: number; // cosine between faces from which they are one surface
  cornerAt: Uint32Array; // hash slot → corner
  edgeAt: Uint32Array; // hash slot → edge
  place: Float64Array; // corner → its rounded place
  low: Uint32Array; // edge → its corners
  high: Uint32Array;
  from: Uint32Array; // edge → where in the triangles its ends stand
  to: Uint32Array;
  way: Uint8Array; // edge → whether its first triangle ran from the low to the high corner
  normal: Float32Array;
  state: Uint8Array;
  corners: number;
  edges: number;
}

let last: Work | null = null;

/// Empty tables for so many corners and as many edges.
function room(count: number): Work {
  let size = 256;
  while (size < count * 2) size *= 2;
  if (!last || last.cornerAt.length < size) {
    const half = size / 2;
    last = {
      mask: 0, flat: 1, corners: 0, edges: 0,
      cornerAt: new Uint32Array(size), edgeAt: new Uint32Array(size), place: new Float64Array(half * 3),
      low: new Uint32Array(half), high: new Uint32Array(half), from: new Uint32Array(half), to: new Uint32Array(half),
      way: new Uint8Array(half), normal: new Float32Array(half * 3), state: new Uint8Array(half),
    };
  }
  last.mask = size - 1;
  last.corners = last.edges = 0;
  last.cornerAt.fill(NONE, 0, size);
  last.edgeAt.fill(NONE, 0, size);
  return last;
}

function corner(work: Work, tris: ArrayLike<number>, at: number): number {
  const [x, y, z] = [Math.round(tris[at] * 2), Math.round(tris[at + 1] * 2), Math.round(tris[at + 2] * 2)];
  const { place, cornerAt, mask } = work;
  let slot = hash(x, y, z) & mask;
  for (; cornerAt[slot] !== NONE; slot = (slot + 1) & mask) {
    const known = cornerAt[slot] * 3;
    if (place[known] === x && place[known + 1] === y && place[known + 2] === z) return known / 3;
  }
  const made = work.corners++;
  cornerAt[slot] = made;
  place[made * 3] = x;
  place[made * 3 + 1] = y;
  place[made * 3 + 2] = z;
  return made;
}

function meet(work: Work, a: number, b: number, from: number, to: number, nx: number, ny: number, nz: number): void {
  const [low, high] = a < b ? [a, b] : [b, a];
  const { edgeAt, mask, normal, state } = work;
  let slot = hash(low, high, 0) & mask;
  for (; edgeAt[slot] !== NONE; slot = (slot + 1) & mask) {
    const edge = edgeAt[slot];
    if (work.low[edge] !== low || work.high[edge] !== high) continue;
    if (state[edge] !== OPEN) {
      state[edge] = MANY;
      return;
    }
    const [fx, fy, fz] = [normal[edge * 3], normal[edge * 3 + 1], normal[edge * 3 + 2]];
    // neighbours that run the edge the same way round are turned over against each other
    const turned = work.way[edge] === Number(a < b) ? -1 : 1;
    const away = side(fz) !== side(nz * turned);
    const sharp = Math.abs(fx * nx + fy * ny + fz * nz) < work.flat;
    state[edge] = sharp ? (away ? SHARP_CONTOUR : SHARP) : away ? CONTOUR : FLAT;
    return;
  }
  const edge = work.edges++;
  edgeAt[slot] = edge;
  work.low[edge] = low;
  work.high[edge] = high;
  work.from[edge] = from;
  work.to[edge] = to;
  work.way[edge] = Number(a < b);
  normal[edge * 3] = nx;
  normal[edge * 3 + 1] = ny;
  normal[edge * 3 + 2] = nz;
  state[edge] = OPEN;
}

/// The normal of a triangle that has met an edge of this one, as seen from here.
function beside(work: Work, tris: ArrayLike<number>, at: number): [number, number, number] | null {
  const corners = [corner(work, tris, at), corner(work, tris, at + 3), corner(work, tris, at + 6)];
  const { edgeAt, mask, normal, state } = work;
  for (let i = 0; i < 3; i++) {
    const [a, b] = [corners[i], corners[(i + 1) % 3]];
    const [low, high] = a < b ? [a, b] : [b, a];
    for (let slot = hash(low, high, 0) & mask; edgeAt[slot] !== NONE; slot = (slot + 1) & mask) {
      const edge = edgeAt[slot];
      if (work.low[edge] !== low || work.high[edge] !== high || state[edge] !== OPEN) continue;
      const sign = work.way[edge] === Number(a < b) ? -1 : 1;
      return [normal[edge * 3] * sign, normal[edge * 3 + 1] * sign, normal[edge * 3 + 2] * sign];
    }
  }
  return null;
}

const side = (nz: number) => (nz > EDGE_ON ? 1 : nz < -EDGE_ON ? -1 : 0);

function hash(a: number, b: number, c: number): number {
  let mixed = Math.imul(a, 0x9e3779b1) ^ Math.imul(b, 0x85ebca6b) ^ Math.imul(c, 0xc2b2ae35);
  mixed = Math.imul(mixed ^ (mixed >>> 15), 0x2c1b3c6d);
  return (mixed ^ (mixed >>> 13)) >>> 0;
}
