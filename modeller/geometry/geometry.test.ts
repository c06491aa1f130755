/*
 * Exercises drawing, pushing, erasing, softening and offsetting on flat rectangles and on boxes
 * raised from them. Most checks read the closedness, counts and volume from `solidInfo`; the
 * random test also compares the direction of every loop side through `sound`. Faces are looked up
 * by the way they look and by a place, since operations can add and remove them. `clearBehind`
 * measures the room for a push without using `depthBehind`, so the random test doesn't lean on
 * that function.
 */
import { describe, expect, test } from 'vitest';
import { randomFrom } from '../../base/random';
import { Def, edgeFaces, faceNormal, faceTris, pointOf, rayTri } from './def';
import { addEdge, addPolygon } from './regions';
import { depthBehind, eraseEdges, offsetFacePts, pushPull, smoothNormals, softenEdges, solidInfo } from './surface';
import { add, dot, scale, type Vec3 } from './vec';

const rect = (x0: number, y0: number, x1: number, y1: number, z = 0): Vec3[] => [[x0, y0, z], [x1, y0, z], [x1, y1, z], [x0, y1, z]];
const UP: Vec3 = [0, 0, 1];

/// The face that looks a way, the farthest one or the one nearest to a place.
function facing(def: Def, n: Vec3, near?: Vec3): number {
  // At least one face must look this way, or the `reduce` below throws on an empty list.
  const found = [...def.faces].filter(([, face]) => dot(faceNormal(def, face), n) > 0.999);
  const at = (id: number) => pointOf(def, def.faces.get(id)!.loops[0][0]);
  // Only the first corner of the outer loop stands for the face, so `near` should be a corner of
  // the wanted face and not its middle.
  const score = (id: number) => (near ? -Math.hypot(...at(id).map((value, i) => value - near[i])) : dot(at(id), n));
  return found.map(([id]) => id).reduce((best, id) => (score(id) > score(best) ? id : best));
}

function box(w = 4, d = 3, h = 2.5): Def {
  const def = new Def('root');
  addPolygon(def, rect(0, 0, w, d), UP);
  // A fresh definition with one rectangle has one face, so the first key is the one to raise. The
  // default sizes give a volume of 4 × 3 × 2.5 = 30.
  pushPull(def, [...def.faces.keys()][0], h);
  return def;
}

/// Closed, and facing out everywhere: every side of every loop runs back along exactly one other.
function sound(def: Def): boolean {
  const runs = new Map<string, number>();
  for (const { loops } of def.faces.values()) for (const loop of loops) loop.forEach((v, i) => runs.set(`${v},${loop[(i + 1) % loop.length]}`, (runs.get(`${v},${loop[(i + 1) % loop.length]}`) ?? 0) + 1));
  // The counts are compared, so a side that is run twice must be run back twice, as where two
  // pockets touch along an edge. A definition without faces doesn't pass.
  return def.faces.size > 0 && [...runs].every(([side, n]) => n === runs.get(side.split(',').reverse().join(',')));
}

/// The shortest way back to another face, from many places of the face.
function clearBehind(def: Def, fid: number): number {
  const face = def.faces.get(fid)!;
  const n = faceNormal(def, face);
  let room = Infinity;
  for (const [a, b, c] of faceTris(def, face).map((tri) => tri.map((v) => pointOf(def, v)))) {
    // The steps start a little inside the triangle, and i + j stays below 1, so each ray leaves
    // from within the face and not from its border.
    for (let i = 0.01; i < 1; i += 0.07) {
      for (let j = 0.01; i + j < 1; j += 0.07) {
        const o = a.map((value, k) => value + (b[k] - value) * i + (c[k] - value) * j) as unknown as Vec3;
        for (const [id, other] of def.faces) {
          if (id === fid) continue;
          // The ray goes against the normal, into the solid. A miss counts as infinite and leaves
          // the smallest distance as it was.
          for (const tri of faceTris(def, other)) room = Math.min(room, rayTri(o, scale(n, -1), ...(tri.map((v) => pointOf(def, v)) as [Vec3, Vec3, Vec3])) ?? Infinity);
        }
      }
    }
  }
  return room;
}

describe('push and pull', () => {
  test('a rectangle becomes a closed box, and its top goes on moving as one face', () => {
    const def = box();
    expect(solidInfo(def)).toMatchObject({ closed: true, faces: 6, edges: 12, verts: 8 });
    expect(solidInfo(def).volume).toBeCloseTo(30);
    const top = facing(def, UP);
    // Each move starts from the height that the one before left: 3.5, 1.5 and 2, times a base of
    // 12. The same face id has to stay valid through all three.
    for (const [by, volume] of [[1, 42], [-2, 18], [0.5, 24]]) {
      expect(pushPull(def, top, by)).toEqual({ ok: true, distance: by });
      expect(solidInfo(def)).toMatchObject({ closed: true, faces: 6, edges: 12, verts: 8 });
      expect(solidInfo(def).volume).toBeCloseTo(volume);
    }
  });

  test('a push through leaves a hole in a closed solid', () => {
    const def = box();
    addPolygon(def, rect(1, 1, 2, 2, 2.5), UP);
    expect(def.faces.size).toBe(7);
    const small = facing(def, UP, [1, 1, 2.5]);
    // The push asks for more than the box is deep, and the answer tells how far it really went.
    expect(pushPull(def, small, -9).distance).toBeCloseTo(-2.5);
    const { closed, volume, faces } = solidInfo(def);
    // The six sides of the box remain, two of them with a hole, and the shaft adds four walls. It
    // takes 1 × 1 × 2.5 out of 30.
    expect([closed, faces]).toEqual([true, 10]);
    expect(volume).toBeCloseTo(27.5);
    expect([...def.faces.values()].filter(({ loops }) => loops.length === 2)).toHaveLength(2);
  });

  test('a boss, a pocket and one in the corner of a wall stay closed, and flush faces are one', () => {
    const def = box();
    addPolygon(def, rect(0, 0, 1, 1, 2.5), UP);
    pushPull(def, facing(def, UP, [0, 0, 2.5]), 1);
    // The boss adds its top and two inner walls to the six faces. Its two outer walls lie flush
    // with the box and merge with the walls below.
    expect(solidInfo(def)).toMatchObject({ closed: true, faces: 9 });
    expect(solidInfo(def).volume).toBeCloseTo(31);
    pushPull(def, facing(def, UP), -1);
    expect(solidInfo(def)).toMatchObject({ closed: true });
    expect(solidInfo(def).volume).toBeCloseTo(30);
    addPolygon(def, rect(2, 1, 3, 2, 2.5), UP);
    pushPull(def, facing(def, UP, [2, 1, 2.5]), -1);
    expect(solidInfo(def).volume).toBeCloseTo(29);
    // The floor of the pocket lies at 1.5, with the underside of the box at 0 behind it.
    expect(depthBehind(def, facing(def, UP, [2, 1, 1.5]))).toBeCloseTo(1.5);
  });

  test('a box pushed flat leaves its face', () => {
    const def = box();
    pushPull(def, facing(def, UP), -2.5);
    expect(def.faces.size).toBe(1);
    expect(def.edges.size).toBe(4);
  });

  test('whatever is drawn and pushed at random, the solid stays closed and keeps its volume', () => {
    // A fixed seed makes each run draw and push the same, so a failing round and step can be
    // repeated.
    const random = randomFrom(7);
    for (let round = 0; round < 12; round++) {
      const def = box(10, 10, 10);
      let volume = 1000;
      for (let step = 0; step < 12; step++) {
        const ids = [...def.faces.keys()];
        const fid = ids[Math.floor(random() * ids.length)];
        const face = def.faces.get(fid)!;
        const n = faceNormal(def, face);
        const points = face.loops[0].map((v) => pointOf(def, v));
        if (face.loops.length === 1 && points.length === 4 && random() < 0.6) {
          // a rectangle within the face, sometimes along its border
          const cut = () => Math.round(random() * 4) / 4;
          // `cut` gives quarters from 0 to 1. So `a` and `c` fall between 0 and 0.5, `b` and `d`
          // between 0.5 and 1, and a value of 0 or 1 puts a side on the border.
          const [a, b, c, d] = [cut() * 0.5, cut() * 0.5 + 0.5, cut() * 0.5, cut() * 0.5 + 0.5];
          // Both values can be 0.5, which leaves a rectangle without width or height.
          if (b - a < 0.1 || d - c < 0.1) continue;
          // The two sides that leave the first corner serve as axes, so the fractions fit a face
          // of whatever size and tilt.
          const [u, v] = [1, 3].map((i) => points[i].map((value, k) => value - points[0][k]) as unknown as Vec3);
          addPolygon(def, [[a, c], [b, c], [b, d], [a, d]].map(([x, y]) => add(add(points[0], u, x), v, y)), n);
          expect(sound(def), `round ${round}, step ${step}: drawn`).toBe(true);
          continue;
        }
        // not into another pocket: what overlaps itself is no solid
        const room = clearBehind(def, fid);
        // Between 20 and 80 percent of the measured room, and always inwards, which is why the
        // volume must fall with each push.
        const by = -room * (0.2 + random() * 0.6);
        expect(pushPull(def, fid, by).ok).toBe(true);
        expect(sound(def), `round ${round}, step ${step}: pushed ${fid} by ${by}`).toBe(true);
        const after = solidInfo(def);
        if (after.volume === null) break; // two pockets touch along an edge
        expect(after.volume).toBeLessThan(volume);
        volume = after.volume;
      }
    }
  }, 60_000);
});

test('faces form where edges close them, islands are holes, and erasing joins', () => {
  const def = new Def('root');
  addPolygon(def, rect(0, 0, 4, 4), UP);
  addPolygon(def, rect(1, 1, 2, 2), UP);
  // The island has one loop; the face around it has its border and the island as a hole.
  expect([...def.faces.values()].map(({ loops }) => loops.length).sort()).toEqual([1, 2]);
  // a line from the island to the border cuts nothing
  addEdge(def, [2, 2, 0], [4, 4, 0]);
  expect(def.faces.size).toBe(2);
  addEdge(def, [0, 0, 0], [1, 1, 0]);
  // With a second line the island is tied to the border at two places, which cuts the area around
  // it in two.
  expect(def.faces.size).toBe(3);
  expect([...def.faces.values()].every((face) => faceNormal(def, face)[2] > 0.99)).toBe(true);
  // Both ends must lie between 1 and 2 in x, which picks the four sides of the island and leaves
  // out the two lines to the corners.
  const inner = [...def.edges].filter(([, { a, b }]) => edgeFaces(def).size && [a, b].every((v) => pointOf(def, v)[0] >= 1 && pointOf(def, v)[0] <= 2)).map(([id]) => id);
  eraseEdges(def, inner);
  expect(def.faces.size).toBe(1);
  eraseEdges(def, [[...def.edges.keys()][0]]);
  expect(def.faces.size).toBe(0);
});

test('a hole that somebody made is not filled by drawing beside it', () => {
  const def = new Def('root');
  addPolygon(def, rect(0, 0, 4, 4), UP);
  addPolygon(def, rect(1, 1, 2, 2), UP);
  def.faces.delete(facing(def, UP, [1, 1, 0]));
  addPolygon(def, rect(3, 3, 3.5, 3.5), UP);
  // The ring and the new square. A refilled hole would make it three.
  expect(def.faces.size).toBe(2);
});

test('soft edges shade as one; offsets keep to their face', () => {
  const def = box();
  const edges = [...def.edges.keys()];
  // The edges of a box bend by 90 degrees, so that limit softens all twelve, a repeat changes
  // none, and 89.9 makes all twelve hard again.
  expect([softenEdges(def, edges, 90), softenEdges(def, edges, 90), softenEdges(def, edges, 89.9)]).toEqual([12, 0, 12]);
  const along = edges.find((id) => [def.edges.get(id)!.a, def.edges.get(id)!.b].every((v) => pointOf(def, v)[2] === 2.5))!;
  def.edges.get(along)!.soft = true;
  const normals = smoothNormals(def);
  // Normals are kept by face and vertex, so the top can have one here that differs from its
  // neighbour's at the same corner.
  expect(dot(normals.get(`${facing(def, UP)}|${def.edges.get(along)!.a}`)!, UP)).toBeGreaterThan(0.5);
  const top = facing(def, UP);
  expect(offsetFacePts(def, top, -0.5)[0].map((p) => p.map((value) => Math.round(value * 10) / 10))).toContainEqual([0.5, 0.5, 2.5]);
  // The top is 3 deep, so its sides meet at 1.5 and an inset of 1.6 leaves nothing.
  expect(() => offsetFacePts(def, top, -1.6)).toThrow();
  expect(scale(UP, 2)).toEqual([0, 0, 2]);
});
