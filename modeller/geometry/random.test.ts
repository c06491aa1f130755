/// Whatever is drawn on a solid, erased, moved, pushed into it or pulled out of it, also through its other parts, it stays
/// one closed surface of flat faces. STEPS=1000000 in the environment lets it run as long as one likes.

import { expect, test } from 'vitest';
import { inPolygon, segmentsCross, type Point } from '../../base/plane';
import { randomFrom } from '../../base/random';
import { Refusal } from '../../base/refusal';
import { Model } from '../model/model';
import { ringPoints } from './curves';
import { type Def, Def as Definition, edgeBetween, edgeFaces, faceArea, faceNormal, faceTris, frame, key, newell, pointOf, to2 } from './def';
import { addEdge, addPolygon } from './regions';
import { type Item, transformSel } from './selection';
import { eraseEdges, mergeCoplanar, pushPull } from './surface';
import { add, cross, dot, length, scale, sub, translation, type Vec3 } from './vec';

/// Where a solid is open, in words, or an empty text.
function openAt(def: Def): string {
  const runs = new Map<string, number>(); // along each side
  // Each side is keyed by its two points in the order the loop runs them, and the modulo joins the
  // last corner to the first.
  for (const { loops } of def.faces.values()) for (const loop of loops) loop.forEach((v, i) => runs.set(`${v},${loop[(i + 1) % loop.length]}`, (runs.get(`${v},${loop[(i + 1) % loop.length]}`) ?? 0) + 1));
  // Closed means that every side is run as often one way as the other: two runs of 3,7 need two of
  // 7,3. A direction that never occurs gives undefined, which equals no count, so a lone side is
  // found too.
  for (const [side, n] of runs) if (n !== runs.get(side.split(',').reverse().join(','))) return `the surface is open at ${side}`;
  return '';
}

/// What is wrong with a solid, in words, or an empty text.
function faultOf(def: Def): string {
  for (const [id, face] of def.faces) {
    const n = faceNormal(def, face);
    const on = pointOf(def, face.loops[0][0]);
    for (const loop of face.loops) {
      if (new Set(loop).size !== loop.length) return `face ${id} touches itself`;
      for (const [i, v] of loop.entries()) {
        const w = loop[(i + 1) % loop.length];
        if (edgeBetween(def, v, w) === null) return `face ${id} has a side without an edge`;
        // The plane goes through the first corner of the first loop, so corners of holes are
        // measured against the same plane as the border.
        if (Math.abs(dot(sub(pointOf(def, v), on), n)) > 2e-6) return `face ${id} is bent`;
        const [p, q, r] = [v, w, loop[(i + 2) % loop.length]].map((each) => pointOf(def, each));
        // The side turns back when the dot product is negative, and the cross product divided by
        // the longer side is how far the shorter one strays from its line: less than 1e-6 is a
        // spike without width. Triangles are exempt.
        if (loop.length > 3 && dot(sub(q, p), sub(r, q)) < 0 && length(cross(sub(q, p), sub(r, q))) < 1e-6 * Math.max(length(sub(q, p)), length(sub(r, q)))) return `face ${id} runs back on itself at ${w}`;
      }
    }
    const area = faceArea(def, face);
    const filled = faceTris(def, face).reduce((sum, tri) => sum + length(newell(tri.map((v) => pointOf(def, v)))) / 2, 0);
    // Written as a negation so that an area of NaN fails as well. The tolerance is absolute up to
    // 1 m² and relative above it: a face of 100 m² may differ by 1e-4 m².
    if (!(area > 1e-10) || Math.abs(area - filled) > 1e-6 * Math.max(1, area)) return `face ${id} of ${area} m² is filled with ${filled} m²`;
  }
  const sides = edgeFaces(def);
  for (const [id, { a, b }] of def.edges) if (!sides.has(key(a, b))) return `edge ${id} has lost its faces`;
  return openAt(def);
}

/// One random thing that a person might do. False when the solid is gone. An edge between faces that are flat but for a
/// hair can't be drawn again as it was: `erasing` is for solids without such.
function work(def: Def, random: () => number, log: string[], erasing = true): boolean {
  const ids = [...def.faces.keys()];
  const fid = ids[Math.floor(random() * ids.length)];
  const face = def.faces.get(fid)!;
  const n = faceNormal(def, face);
  const axes = frame(n);
  const height = dot(n, pointOf(def, face.loops[0][0]));
  // Takes a place in the face's own two axes back into space; the height along the normal puts it
  // on the face's plane again.
  const at = ([x, y]: Point): Vec3 => add(add(scale(axes.u, x), axes.v, y), n, height);
  const polys = face.loops.map((loop) => loop.map((v) => to2(axes, pointOf(def, v))));
  // Even-odd over all loops: a place in a hole lies in the border and in the hole, which makes
  // two, so it is not inside.
  const inside = (p: Point) => polys.filter((poly) => inPolygon(poly, p)).length % 2 === 1;
  const border = polys[0];
  const [x0, y0] = [0, 1].map((i) => Math.min(...border.map((p) => p[i])));
  const [x1, y1] = [0, 1].map((i) => Math.max(...border.map((p) => p[i])));
  const between = (a: Point, b: Point, s: number): Point => [a[0] + (b[0] - a[0]) * s, a[1] + (b[1] - a[1]) * s];
  // Looks at 39 places along the way and then for crossings with any loop. The ends are drawn in
  // by a millionth of the length, so a line that starts on a border doesn't count as crossing it
  // there.
  const clear = (a: Point, b: Point) => Array.from({ length: 39 }, (_, i) => between(a, b, (i + 1) / 40)).every(inside) && !polys.some((poly) => poly.some((p, i) => segmentsCross(between(a, b, 1e-6), between(a, b, 1 - 1e-6), p, poly[(i + 1) % poly.length])));
  // One number picks the deed: 0.3 a rectangle, 0.1 a circle, 0.1 a line, 0.05 a merge, 0.05 an
  // erasure and 0.4 a push. Without `erasing` that share falls to the push.
  const kind = random();
  if (kind < 0.4) {
    // a rectangle or a circle well within the face
    const middle: Point = [x0 + random() * (x1 - x0), y0 + random() * (y1 - y0)];
    const [w, h] = [0.2 + random() * 2, 0.2 + random() * 2];
    const round = kind > 0.3;
    const shape = (more: number): Point[] =>
      round
        ? ringPoints([...middle, 0], [0, 0, 1], [w / 2 + more, 0, 0], 12).map(([x, y]) => [x, y])
        : [[-1, -1], [1, -1], [1, 1], [-1, 1]].map(([x, y]) => [middle[0] + x * (w + more), middle[1] + y * (h + more)]);
    const room = shape(0.05);
    const holds = (p: Point) => inPolygon(room, p);
    // The shape is tried 0.05 larger all round. A hole could lie wholly within it without crossing
    // its border, so the corners of the holes are tested too. Finding no room still counts as a
    // step done.
    if (!room.every((p, i) => inside(p) && clear(p, room[(i + 1) % room.length])) || polys.slice(1).flat().some(holds)) return true;
    log.push(`draw on ${fid}`);
    addPolygon(def, shape(0).map(at), n, round ? `circle:${def.next++}` : undefined);
  } else if (kind < 0.5) {
    // a line across it
    const [i, j] = [random(), random()].map((value) => Math.floor(value * border.length));
    // The line runs between the middles of two sides of the outer border, so it never starts at an
    // existing corner of that border.
    const ends = [i, j].map((k) => between(border[k], border[(k + 1) % border.length], 0.5));
    if (i === j || Math.hypot(ends[0][0] - ends[1][0], ends[0][1] - ends[1][1]) < 0.05 || !clear(ends[0], ends[1])) return true;
    log.push(`line on ${fid}`);
    addEdge(def, at(ends[0]), at(ends[1]), { hint: n });
  } else if (kind < 0.55) {
    // flat neighbours become one
    log.push('merge');
    // An edge qualifies when exactly two faces run along it, in whichever direction, and their
    // normals are parallel to within 1e-9.
    const edges = [...def.edges].filter(([, { a, b }]) => {
      const beside = [...def.faces.values()].filter(({ loops }) => loops.some((loop) => loop.some((v, k) => (v === a && loop[(k + 1) % loop.length] === b) || (v === b && loop[(k + 1) % loop.length] === a))));
      return beside.length === 2 && length(cross(faceNormal(def, beside[0]), faceNormal(def, beside[1]))) < 1e-9;
    });
    mergeCoplanar(def, edges.map(([id]) => id));
  } else if (erasing && kind < 0.6) {
    // an edge goes with the faces along it, and closes them again
    const edges = [...def.edges];
    const [id, { a, b }] = edges[Math.floor(random() * edges.length)];
    // The places are read before erasing, since the edge and its points may be gone afterwards.
    const [p, q] = [pointOf(def, a), pointOf(def, b)];
    log.push(`erase ${id}`);
    eraseEdges(def, [id]);
    addEdge(def, p, q);
  } else {
    // One push in ten may reach 20, twice the side of the starting box, so that it can go past
    // whatever lies opposite.
    const far = random() < 0.1 ? 20 : 3;
    const by = (random() < 0.6 ? -far : far) * random();
    log.push(`push ${fid} by ${by}`);
    try {
      return !pushPull(def, fid, by).flat;
    } catch (error) {
      if (error instanceof Refusal) return false; // nothing would be left of it
      throw error;
    }
  }
  return true;
}

test('a solid stays closed', () => {
  const steps = Number(process.env.STEPS ?? 2500);
  // The count goes on across seeds and is checked only between them: 2500 steps take at least 167
  // solids of 15 steps. A step that ends its solid breaks out before it is counted.
  for (let seed = 1, done = 0; done < steps; seed++) {
    const random = randomFrom(seed);
    const def = new Definition('root');
    addPolygon(def, [[0, 0, 0], [10, 0, 0], [10, 10, 0], [0, 10, 0]], [0, 0, 1]);
    // The square is the only face so far, and pushing it by 10 makes the box that each seed starts
    // from.
    pushPull(def, [...def.faces.keys()][0], 10);
    const log: string[] = [];
    for (let step = 0; step < 15; step++, done++) {
      if (!work(def, random, log)) break;
      const fault = faultOf(def);
      // The seed and the log together are enough to repeat a failure, as every choice comes from
      // `random`.
      if (fault) expect.fail(`seed ${seed}: ${fault}\n${log.join('\n')}`);
    }
  }
}, 3_600_000);

/// Moves an edge or a face a little.
function nudge(def: Def, random: () => number, log: string[]): void {
  // Edges and faces get even chances as kinds; drawn from one list, the 12 edges of a box would
  // outweigh its 6 faces.
  const kinds: Item[][] = [[...def.edges.keys()].map((id) => ({ t: 'e', id })), [...def.faces.keys()].map((id) => ({ t: 'f', id }))];
  const items = kinds[Math.floor(random() * 2)];
  const item = items[Math.floor(random() * items.length)];
  // by less than what lies between two borders, or the surface would go through itself
  const by: Vec3 = [random() * 2 - 1, random() * 2 - 1, random() * 2 - 1].map((part) => part * 2e-4) as unknown as Vec3;
  log.push(`move ${item.t}${item.id} by ${by.join(', ')}`);
  transformSel(def, [item], translation(by));
}

test('a solid stays closed when its faces and edges are moved in between', () => {
  const steps = Number(process.env.STEPS ?? 2500) / 2;
  for (let seed = 1, done = 0; done < steps; seed++) {
    const random = randomFrom(seed);
    const def = new Definition('root');
    addPolygon(def, [[0, 0, 0], [10, 0, 0], [10, 10, 0], [0, 10, 0]], [0, 0, 1]);
    pushPull(def, [...def.faces.keys()][0], 10);
    const log: string[] = [];
    for (let step = 0; step < 15; step++, done++) {
      if (random() < 0.3) nudge(def, random, log);
      else if (!work(def, random, log, false)) break;
      // Only openings are looked for here: `faultOf` allows a bend of 2e-6, while a nudge moves
      // things by up to 2e-4 along each axis.
      const fault = openAt(def);
      if (fault) expect.fail(`seed ${seed}: ${fault}\n${log.join('\n')}`);
    }
  }
}, 3_600_000);

test('every undo and redo gives back the same text', () => {
  const steps = Number(process.env.STEPS ?? 2500) / 10;
  for (let seed = 1, done = 0; done < steps; seed++) {
    const random = randomFrom(seed);
    const model = new Model();
    model.change('box', ({ root }) => {
      addPolygon(root, [[0, 0, 0], [10, 0, 0], [10, 10, 0], [0, 10, 0]], [0, 0, 1]);
      pushPull(root, [...root.faces.keys()][0], 10);
    }, ['root']);
    const text = () => JSON.stringify(model.toJSON());
    const texts = [text()];
    for (let step = 0; step < 15; step++, done++) {
      const before = model.undoStack.length;
      const there = model.change('step', ({ root }) => (random() < 0.3 ? (nudge(root, random, []), true) : work(root, random, [])), ['root']);
      // A step that found no room may leave nothing to undo. Texts are kept only when the stack
      // grew, so that each text after the first matches one undo.
      if (model.undoStack.length > before) texts.push(text());
      // Leaving comes after the text is kept, so the step that ends the solid is undone and redone
      // too.
      if (!there) break;
    }
    // With texts A, B and C the model stands at C: undoing must give B and then A, and redoing B
    // and then C. The making of the box itself is not undone.
    for (const wanted of texts.slice(0, -1).reverse()) {
      model.undo();
      expect(text()).toBe(wanted);
    }
    for (const wanted of texts.slice(1)) {
      model.redo();
      expect(text()).toBe(wanted);
    }
  }
}, 3_600_000);
