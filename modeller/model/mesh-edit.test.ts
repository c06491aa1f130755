/*
 * Takes one holed box through its life as a mesh: made from a group, sculpted, modified, saved,
 * undone and turned back into faces. Each test starts from a fresh model with two steps in its
 * history, the box and its mesh. States are compared as the JSON text of the whole model, so undo,
 * redo and loading must bring back every stored detail. The last test builds models of its own, as
 * it needs a painted tile.
 */
import { beforeEach, expect, test } from 'vitest';
import { cageAround, pullCage } from '../geometry/lattice';
import { MeshDef } from '../geometry/mesh-def';
import { refine, sideFor } from '../geometry/mesh-shape';
import { startOf } from '../geometry/modifiers';
import { addPolygon } from '../geometry/regions';
import { dab, drag, within } from '../geometry/sculpt';
import { pushPull, solidInfo } from '../geometry/surface';
import { buildReport } from './report';
import { finerMesh, fromMesh, meshEdit, meshPreview, meshStroke, settleMesh, toMesh } from './mesh-edit';
import { Model } from './model';

/**
 * The model, the first placement's id and the mesh definition's id are set anew before each test.
 * A test that calls fromMesh overwrites the last one, since that makes a definition with another
 * id.
 */
let model: Model;
let box: number;
let id: string;
/**
 * Looked up at each call, because steps may put another definition or mesh behind the same id.
 */
const mesh = () => (model.def(id) as MeshDef).mesh;
const text = () => JSON.stringify(model.toJSON());

/// A red box of 2 × 2 × 1 with a shaft through it, as a group that was turned into a mesh.
beforeEach(() => {
  model = new Model();
  model.change('box', (m) => {
    const def = m.newDef('group', 'Stone');
    addPolygon(def, [[0, 0, 0], [2, 0, 0], [2, 2, 0], [0, 2, 0]], [0, 0, 1]);
    pushPull(def, [...def.faces.keys()][0], 1);
    addPolygon(def, [[0.5, 0.5, 1], [1, 0.5, 1], [1, 1, 1], [0.5, 1, 1]]);
    // Finds the small square on top: its whole outer loop lies at height 1 with x from 0.5 to 1.
    // The face around it reaches from 0 to 2 and doesn't fit.
    const shaft = [...def.faces].find(([, { loops }]) => loops[0].every((v) => def.verts.get(v)![2] === 1 && def.verts.get(v)![0] <= 1 && def.verts.get(v)![0] >= 0.5))![0];
    // As deep as the box is high, so the square opens at the bottom and leaves a hole: 2 × 2 × 1
    // less 0.5 × 0.5 × 1 is 3.75.
    pushPull(def, shaft, -1);
    box = m.root.next++;
    for (const at of [box, m.root.next++]) m.root.insts.set(at, { def: def.id, m: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, at * 3, 0, 0, 1], color: '#aa0000' });
  });
  model.change('mesh', (m) => (id = toMesh(m, m.root, box).def));
});

test('a group becomes a mesh for all its copies, measures as before, and becomes faces again', () => {
  expect([...model.root.insts.values()].map(({ def }) => def)).toEqual([id, id]);
  expect(mesh().info()).toMatchObject({ closed: true, boundary: 0, volume: expect.closeTo(3.75, 9) });
  // The report counts both placements: 2 × 3.75.
  expect(buildReport(model, 'tag').volume).toBeCloseTo(7.5);
  meshEdit(model, id, 'finer', (m) => refine(m, 0.2));
  expect(mesh().info()).toMatchObject({ closed: true, loose: 0, volume: expect.closeTo(3.75, 9) });
  model.change('back', (m) => (id = fromMesh(m, id)));
  const def = model.def(id)!;
  // Two placements share it, so it comes back as a component. The box has 6 faces and 12 edges,
  // the shaft adds 4 walls and 12 edges, and the triangles of the finer mesh have merged again.
  expect([def.kind, def.name, def.faces.size, def.edges.size]).toEqual(['component', 'Stone', 10, 24]);
  expect(solidInfo(def).volume).toBeCloseTo(3.75);
});

test('a stroke is one step; undo, redo and a file give the same shape, and a cancelled one leaves none', () => {
  meshEdit(model, id, 'finer', (m) => refine(m, sideFor(m.info().area, 2000)));
  const states = [text()];
  for (const kind of ['pull', 'smooth', 'flatten', 'inflate', 'pinch', 'grab'] as const) {
    const steps = model.undoStack.length;
    const stroke = meshStroke(model, id);
    // Four dabs for each kind, all in one open record. A grab moves the points near a corner; the
    // others work at a spot that wanders along y from 1.2 to 1.5.
    for (let i = 0; i < 4; i++) stroke.dab((m) => (kind === 'grab' ? drag(m, within(m, [2, 2, 1], 0.6), [0.05, 0.05, 0]) : dab(m, [0, 0, 1], { kind, p: [1.5, 1.2 + i / 10, 1], radius: 0.4, strength: 1 })));
    // An undo in mid-stroke would change the model under the open record, so it is refused until
    // the stroke ends.
    expect(() => model.undo()).toThrow('m3d.mesh.busy');
    stroke.end('Sculpt');
    expect(stroke.dab(() => 1)).toBeUndefined();
    expect(model.undoStack.length).toBe(steps + 1);
    expect(mesh().info().closed).toBe(true);
    states.push(text());
  }
  // No two states are alike, so each kind of stroke did change the shape. Without this, the undo
  // checks below could pass on strokes that did nothing.
  expect(new Set(states).size).toBe(states.length);
  for (const state of states.slice(0, -1).reverse()) {
    model.undo();
    expect(text()).toBe(state);
  }
  for (const state of states.slice(1)) {
    model.redo();
    expect(text()).toBe(state);
  }
  // A stroke without a dab must leave no step: the last label further down is still that of the
  // sculpting.
  const idle = meshStroke(model, id);
  idle.end('nothing');
  const gone = meshStroke(model, id);
  gone.dab((m) => dab(m, [0, 0, 1], { kind: 'pull', p: [1.5, 1.5, 1], radius: 0.5, strength: 1 }));
  gone.cancel();
  expect(text()).toBe(states.at(-1));
  expect(model.undoStack.at(-1)!.label).toBe('Sculpt');
  const other = new Model();
  other.load(JSON.parse(text()));
  expect(JSON.stringify(other.toJSON())).toBe(text());
  const bad = JSON.parse(text());
  bad.defs.find((def: { kind: string }) => def.kind === 'mesh').mesh.corners = '';
  expect(() => other.load(bad)).toThrow('m3d.model.a_mesh_is_wrong');
});

test('a mesh lives as long as a step names it', () => {
  model.undo();
  // The undone step waits in the redo list and still names the mesh, so it has to be kept for the
  // redo.
  expect(model.meshes.size).toBe(1);
  model.redo();
  expect(mesh().info().closed).toBe(true);
  model.undo();
  // A new change after an undo drops what could be redone, and with it the last name of the mesh.
  model.change('other', (m) => (m.tags = [{ name: 'x' }]));
  expect(model.meshes.size).toBe(0);
});

test('modifiers and a cage are steps of their own, and stay what they are in files', () => {
  const def = () => model.def(id) as MeshDef;
  const top = () => model.bbox(def())!.max[2];
  const states = [text()];
  meshEdit(model, id, 'Rounded', (_, own) => (own.mods = [startOf('round')]));
  states.push(text());
  model.begin();
  // Each frame starts from where the preview began, so the cage of 2 replaces that of 4, and the
  // commit makes one step of both.
  for (const n of [4, 2]) meshPreview(model, id, (_, own) => void (own.lattice = cageAround(own.shown.bounds()!, n)));
  model.commit('Cage');
  states.push(text());
  const before = top();
  const stroke = meshStroke(model, id);
  // Points 4 to 7 are the upper ones of this cage, so the top rises by the whole pull.
  stroke.dab((_, own) => (own.lattice = pullCage(own.lattice!, [4, 5, 6, 7], [0, 0, 5])));
  expect(top()).toBeCloseTo(before + 5);
  stroke.cancel();
  // The cage isn't part of the mesh's own record; the stroke puts back the one it found at its
  // start.
  expect([text(), top()]).toEqual([states[2], before]);
  const pulled = meshStroke(model, id);
  pulled.dab((_, own) => (own.lattice = pullCage(own.lattice!, [4, 5, 6, 7], [0, 0, 1])));
  pulled.end('Pull');
  states.push(text());
  for (const state of [...states].reverse().slice(1)) expect([model.undo() !== null, text()]).toEqual([true, state]);
  for (const state of states.slice(1)) expect([model.redo() !== null, text()]).toEqual([true, state]);
  expect(top()).toBeCloseTo(before + 1);
  const other = new Model();
  other.load(JSON.parse(text()));
  expect([JSON.stringify(other.toJSON()), other.box()]).toEqual([text(), model.box()]);

  // finer, it looks the same; made so, and as faces, it does, too
  const { volume } = solidInfo(def());
  const faces = def().faces.size;
  model.change('finer', (m) => finerMesh(m, id));
  // One round of the rounding has moved into the mesh itself, so one is left to show, and the
  // number of shown faces stays the same.
  expect([def().mesh.faceCount > 20, def().mods[0].values.times, def().faces.size]).toEqual([true, 1, faces]);
  model.change('so', (m) => settleMesh(m, id));
  // Now the mesh is what was shown, with nothing left to apply to it.
  expect([def().mods, def().lattice, def().mesh.faceCount]).toEqual([[], null, faces]);
  model.change('back', (m) => (id = fromMesh(m, id)));
  expect(solidInfo(model.def(id)!).volume).toBeCloseTo(volume!);
});

test('flat strips of a bent mesh become faces whose borders are as soft as before', () => {
  meshEdit(model, id, 'bent', (m, own) => {
    // The bend moves points that are there, so the flat sides need some along their length first.
    refine(m, 0.3);
    own.mods = [startOf('bend')];
  });
  model.change('back', (m) => (id = fromMesh(m, id)));
  // The box has four edges of length 2 along y. One more hard edge that long would be a border
  // between two strips of the bend that lost its softness.
  const hard = [...model.def(id)!.edges.values()].filter(({ soft }) => !soft);
  const { verts } = model.def(id)!;
  // none runs across the top, from one side to the other
  expect(hard.filter(({ a, b }) => Math.abs(verts.get(a)![1] - verts.get(b)![1]) > 1.9).length).toBe(4);
});

test('a picture stays where it lies when a mesh becomes what it is shown as', () => {
  // After the id and the average colour come two rows of four numbers, which give u and v from a
  // point: here u is x and v is y.
  const paint = 'img:t2p;#804020;1 0 0 0 0 1 0 0';
  for (const become of [settleMesh, fromMesh]) {
    const own = new Model();
    const group = own.newDef('group', 'Tile');
    addPolygon(group, [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]], [0, 0, 1]);
    for (const face of group.faces.values()) face.color = paint;
    const at = own.root.next++;
    own.root.insts.set(at, { def: group.id, m: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1] });
    own.change('two', () => {
      const { def } = toMesh(own, own.root, at);
      const tile = own.def(def) as MeshDef;
      tile.mods = [{ kind: 'row', values: { count: 2, x: 5, y: 0, z: 0 } }];
      // The modifiers were set directly, not through meshEdit, so what is shown must be made anew
      // before it is settled.
      tile.renew();
      become(own, def);
    });
    // Found through the placement, since settleMesh keeps the definition's id and fromMesh gives a
    // new one.
    const made = own.def(own.root.insts.get(at)!.def)!;
    // The copy lies 5 further along x, so its u is x − 5 and the picture begins at its own edge.
    // It sorts first, as a minus sign comes before a digit.
    expect([...made.faces.values()].map(({ color }) => color).sort()).toEqual([paint.replace('1 0 0 0 0', '1 0 0 -5 0'), paint]);
  }
});
