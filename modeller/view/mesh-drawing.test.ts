import { expect, test } from 'vitest';
import { Mesh } from '../geometry/mesh';
import { refine } from '../geometry/mesh-shape';
import { dab, type BrushKind } from '../geometry/sculpt';
import { MeshDrawing } from './mesh-drawing';

test('buffers that follow a brush are those that would be made anew', () => {
  const mesh = Mesh.fromLists([[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]], [[0, 1, 2, 3]]);
  refine(mesh, 0.06);
  const drawing = new MeshDrawing(mesh);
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
  expect(drawing.faces('#ff0000')).toBe(first);
  mesh.end();
  // another state asks for other buffers
  mesh.goto(0);
  expect(drawing.follow()).toBe(false);
});
