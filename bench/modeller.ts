/// What a model of 100,000 edges asks of the modeller, against what a person feels: a step of a push must fit into a
/// frame, and the answer to where the pointer is into a quarter of one.

import { Mesh } from '../modeller/geometry/mesh';
import { refine, sideFor } from '../modeller/geometry/mesh-shape';
import { addPolygon } from '../modeller/geometry/regions';
import { dab, hitMesh } from '../modeller/geometry/sculpt';
import { pushPull } from '../modeller/geometry/surface';
import { translation, type Vec3 } from '../modeller/geometry/vec';
import { Model } from '../modeller/model/model';
import { type Chunk, chunksOf, type Part } from '../modeller/view/chunks';
import { infer } from '../modeller/view/infer';
import { MeshDrawing } from '../modeller/view/mesh-drawing';
import { PickScene } from '../modeller/view/scene';
import { Camera } from '../shell/view/camera';

const FRAME = 1000 / 60; // ms
const ANSWER = 4; // ms
const BOXES = 8334; // of 12 edges

export default function modeller(): Record<string, number> {
  const model = new Model();
  const square: Vec3[] = [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]];
  model.change('many', (m) => {
    for (let i = 0; i < BOXES; i++) {
      const def = m.newDef('group');
      addPolygon(def, square, [0, 0, 1]);
      // Heights go from 1 to 2.5 in quarters: box 10 gets 1 + 3 / 4 = 1.75.
      pushPull(def, [...def.faces.keys()][0], 1 + (i % 7) / 4);
      // Each box has a definition of its own, so pushing one leaves the others as they are. Rows
      // hold 92 boxes, 1.5 apart, which makes the field about square: box 100 stands in column 8
      // of row 1, at (12, 1.5).
      m.root.insts.set(m.root.next++, { def: def.id, m: translation([(i % 92) * 1.5, Math.floor(i / 92) * 1.5, 0]) });
    }
  });
  const [id, { def }] = [...model.root.insts][BOXES >> 1];
  const face = [...model.def(def)!.faces.keys()][0];
  model.begin();
  // The distance differs from step to step, from 0.1 to 0.9, so no step repeats the one before.
  // Naming the one definition tells the preview what is being changed.
  const push = median(41, (i) => void model.preview((m) => pushPull(m.def(def)!, face, 0.1 + i / 50), [def]));
  let chunks: Chunk[] = [];
  const drawn = (i: number) => {
    model.preview((m) => pushPull(m.def(def)!, face, 0.1 + i / 50), [def]);
    const parts: Part[] = [];
    // One part for each placed definition that has faces; its revision goes along, which tells a
    // changed definition from an unchanged one.
    model.walkShown((each, m) => void (each.faces.size && parts.push({ def: each, rev: each.rev, m, plain: '#ffffff' })));
    // The chunks of the last run go back in, as they would from one frame to the next, so the time
    // is that of following a change and not of starting from nothing.
    chunks = chunksOf(parts, chunks);
  };
  // There are no earlier chunks yet, so this run has to make all of them; it stays out of the
  // median.
  drawn(0);
  const show = median(41, drawn);
  model.abort();
  const cam = new Camera();
  cam.setSize(1400, 900);
  cam.fit(model.bbox());
  const scene = new PickScene(model);
  const axes = { x: [1, 0, 0], y: [0, 1, 0], z: [0, 0, 1] } as const;
  // A first question outside the timing, so that whatever is prepared only once isn't counted in
  // the answers.
  infer(scene, cam, 700, 450, { axes });
  // The pointer moves 8 pixels each time, from 300 to 1100 in a view 1400 wide, so each question
  // is about another place.
  const answer = median(101, (i) => void infer(scene, cam, 300 + i * 8, 450, { axes, from: [0, 0, 0] }));
  return { 'a step of a push among 100,000 edges, against a frame': push / FRAME, 'the same with what the view draws anew': show / FRAME, 'where the pointer is among 100,000 edges, against 4 ms': answer / ANSWER, 'a dab of a brush on 200,000 triangles, against a frame': brush() / FRAME, 'groups lost': Number(!model.root.insts.has(id)) };
}

/// What a dab costs with all that follows it, up to the buffers that the view draws.
function brush(): number {
  // The bits of the number are the coordinates: corner 5 is 101 in binary and lies at (1, 0, 1).
  // The faces below list their corners counter-clockwise as seen from outside.
  const corners = Array.from({ length: 8 }, (_, i): Vec3 => [i & 1, (i >> 1) & 1, i >> 2]);
  const mesh = Mesh.fromLists(corners, [[0, 2, 3, 1], [4, 5, 7, 6], [0, 1, 5, 4], [2, 6, 7, 3], [0, 4, 6, 2], [1, 3, 7, 5]]);
  refine(mesh, sideFor(6, 100_000));
  const drawing = new MeshDrawing(mesh);
  const tris = mesh.triangulate();
  // The whole mesh is drawn once before the timing starts; after that, the drawing only has to
  // follow each dab.
  drawing.faces('#ffffff');
  mesh.begin();
  return median(31, (i) => {
    // The ray falls from above onto the top of the cube, with x going from 0.3 to 0.675, so it
    // stays well inside the edges and there is a hit to work with.
    const hit = hitMesh(mesh, tris, [0.3 + i / 80, 0.5, 5], [0, 0, -1])!;
    dab(mesh, hit.n, { kind: 'pull', p: hit.p, radius: 0.1, strength: 0.5 });
    drawing.follow();
  });
}

/**
 * An odd number of times has a true middle: of 41 sorted laps, it is the one at index 20. A few
 * slow runs don't move it.
 */
function median(times: number, work: (i: number) => void): number {
  const taken = Array.from({ length: times }, (_, i) => {
    const start = performance.now();
    work(i);
    return performance.now() - start;
  });
  return taken.sort((a, b) => a - b)[times >> 1];
}
