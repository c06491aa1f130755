/*
 * Checks that buffers which follow a changing mesh hold the same values as buffers built afresh,
 * and that pictures keep their places on it. The first test runs brushes over a refined square and
 * compares after each dab; the second reads the drawn corners together with their picture
 * coordinates. Both open a change with `begin` before they move points, then call `follow` and
 * look at the buffers.
 */
import { expect, test } from 'vitest';
import { Mesh } from '../geometry/mesh';
import { MeshDef } from '../geometry/mesh-def';
import { C_P } from '../geometry/mesh-journal';
import { refine } from '../geometry/mesh-shape';
import { dab, type BrushKind } from '../geometry/sculpt';
import { MeshDrawing } from './mesh-drawing';

test('buffers that follow a brush are those that would be made anew', () => {
  const mesh = Mesh.fromLists([[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]], [[0, 1, 2, 3]]);
  refine(mesh, 0.06);
  const drawing = new MeshDrawing(mesh);
  // Rounding takes out differences between the two ways of summing, and `+ 0` turns -0 into 0,
  // which `toEqual` holds to be different.
  const buffers = (of: MeshDrawing) => ['position', 'normal', 'color'].map((name) => [...of.faces('#ff0000')!.getAttribute(name).array].map((value) => Number(value.toFixed(5)) + 0));
  const first = drawing.faces('#ff0000');
  mesh.begin();
  for (const kind of ['pull', 'inflate', 'flatten'] as BrushKind[]) {
    dab(mesh, [0, 0, 1], { kind, p: [0.4, 0.6, 0], radius: 0.3, strength: 1 });
    expect(drawing.follow()).toBe(true);
    const now = buffers(drawing);
    mesh.live++;
    const anew = buffers(new MeshDrawing(mesh));
    expect(now).toEqual(anew);
  }
  // The same geometry object is still in use: `follow` wrote into its arrays.
  expect(drawing.faces('#ff0000')).toBe(first);
  mesh.end();
  // another state asks for other buffers
  mesh.goto(0);
  expect(drawing.follow()).toBe(false);
});

test('pictures lie on a mesh as on drawn faces, go along under the brush, and stay on a shape that is only shown bent', () => {
  const paint = 'img:t2p;#804020;0.5 0 0 0 0 0.25 0 0';
  const square = () => {
    const mesh = new Mesh();
    // A square with the picture and, beside it, a red triangle over the corners 1, 4 and 2.
    mesh._bulk(Float64Array.from([0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0, 2, 0, 0]), 5, Int32Array.of(4, 3), Int32Array.of(0, 1, 2, 3, 1, 4, 2), (f) => mesh.paintIndex(f ? '#ff0000' : paint));
    return mesh;
  };
  const places = (drawing: MeshDrawing) => {
    const geometry = drawing.faces('#ffffff')!;
    const [at, uv] = [geometry.getAttribute('position'), geometry.getAttribute('uv')];
    // Group 0 is the red triangle, so the picture's corners are in group 1.
    const { start, count } = geometry.groups[1];
    return new Set(Array.from({ length: count }, (_, i) => [at.getX(start + i), at.getY(start + i), uv.getX(start + i), uv.getY(start + i)].map((value) => Math.round(value * 100) / 100).join(' ')));
  };
  const mesh = square();
  const drawing = new MeshDrawing(mesh);
  expect(drawing.faces('#ffffff')!.userData.pictures).toEqual(['t2p']);
  expect(places(drawing)).toEqual(new Set(['0 0 0 0', '1 0 0.5 0', '1 1 0.5 0.25', '0 1 0 0.25']));
  mesh.begin();
  // Index 9 is 3 · 3 + 0. With x at 0.4 the picture's u becomes 0.5 · 0.4 = 0.2.
  mesh._w(C_P, 9, 0.4); // the fourth corner's x
  expect(drawing.follow()).toBe(true);
  expect(places(drawing)).toContain('0.4 1 0.2 0.25');
  const def = new MeshDef('d1', '', square(), { mods: [{ kind: 'row', values: { count: 2, x: 0, y: 5, z: 0 } }] });
  // The second copy lies 5 further along y: its corner at 1 6 keeps the picture place of the
  // corner at 1 1.
  expect(places(new MeshDrawing(def.shown, () => def.rests()))).toContain('1 6 0.5 0.25');
});
