/*
 * Runs the exports on a cube of 1 m in a group that is a wall, and compares what comes out as
 * bytes, triangles or text. Each test builds its own cube and may change its placement freely. The
 * IFC report is searched for fragments and patterns, so the numbers of its lines may shift.
 */
import { expect, test } from 'vitest';
import { addPolygon } from '../geometry/regions';
import { pushPull } from '../geometry/surface';
import { rotation, scaling, translation, type Vec3 } from '../geometry/vec';
import { Model } from '../model/model';
import { cleanStoreys } from '../model/storeys';
import { exportIFCReport, ifcGuid, rigid, stepString } from './ifc-report';
import { exportMTL } from './obj';
import { exportSTL } from './stl';
import { flatTris } from './triangles';

const SQUARE: Vec3[] = [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]];

/// A cube in a group, which is a wall.
function cube(): Model {
  const model = new Model();
  model.change('cube', (m) => {
    addPolygon(m.root, SQUARE, [0, 0, 1]);
    pushPull(m.root, [...m.root.faces.keys()][0], 1);
    // All six faces go into the group, which leaves the root with one placement and no faces. The
    // count of six IFCFACE lines rests on that.
    const { id } = m.group(m.root, [...m.root.faces.keys()].map((face) => ({ t: 'f', id: face })), 'group');
    Object.assign(m.root.insts.get(id)!, { ifcClass: 'IfcWall', ifcStatus: 'EXISTING', name: "Müller's wall" });
  });
  return model;
}

test('STL is as long as its triangles, and they face out also where a copy is mirrored', () => {
  const model = cube();
  // A binary STL has 80 bytes of header and 4 for the count, then 50 for each triangle. Six
  // squares are 12 triangles, so 684 bytes.
  expect([exportSTL(new Model()).length, exportSTL(model).length]).toEqual([84, 84 + 50 * 12]);
  model.root.insts.values().next().value!.m = scaling([-1, 1, 1]);
  // Mirrored in x, the cube reaches from -1 to 0, which puts its middle at -0.5.
  const middle: Vec3 = [-0.5, 0.5, 0.5];
  for (const { p, n } of flatTris(model)) expect(n.reduce((sum, value, i) => sum + value * (p[0][i] - middle[i]), 0)).toBeGreaterThan(0);
  expect(exportMTL(model)).toContain('newmtl plain\nKd 0.800000 0.800000 0.800000');
});

test('names and identities in the IFC report', () => {
  expect(ifcGuid('abc')).toBe('1ATsRWzompU_Y2U5Ebd6Qt');
  expect(stepString("d'é\n\\")).toBe(String.raw`'d''\X2\00E9\X0\ \\'`);
  expect([rigid(rotation([0, 0, 1], 1)), rigid(scaling(2)), rigid(scaling([-1, 1, 1]))]).toEqual([true, false, false]);
  const text = exportIFCReport(cube(), 'House');
  expect(text).toMatch(/IFCWALL\('.{22}',\$,'M\\X2\\00FC\\X0\\ller''s wall'/);
  expect(text).toContain("IFCQUANTITYVOLUME('NetVolume',$,$,1.,$)");
  expect(text).toContain("IFCPROPERTYENUMERATEDVALUE('Status',$,(IFCLABEL('EXISTING')),$)");
  expect(text).toContain("IFCQUANTITYLENGTH('Height',$,$,1.,$)");
  const door = cube();
  const [inst] = door.root.insts.values();
  // The scaled cube is 0.9 wide, 0.1 deep and 2.1 high; the door's line gives the height before
  // the width.
  Object.assign(inst, { ifcClass: 'IfcDoor', m: scaling([0.9, 0.1, 2.1]) });
  expect(exportIFCReport(door, 'House')).toMatch(/IFCDOOR\(.*,\$,2\.1,0\.9,\$,\$,\$\);/);
  expect(text.match(/IFCFACE\(/g)).toHaveLength(6);
});

test('groups stand on the levels that they begin at', () => {
  const model = cube();
  const [inst] = model.root.insts.values();
  // The copy begins 5 cm below the level at 3 m and still belongs to it, so its height there is
  // 2.95 - 3 = -0.05.
  model.root.insts.set(99, { ...inst, m: translation([0, 0, 2.95]) });
  model.storeys = cleanStoreys([{ name: 'First floor', elevation: 3 }, { name: 'Ground', elevation: 0 }, { name: 'Again', elevation: 1e-7 }, { name: '', elevation: 9 }, { name: 'Sky', elevation: 2e6 }]);
  const text = exportIFCReport(model, 'House');
  const storeys = [...text.matchAll(/(#\d+)=IFCBUILDINGSTOREY\('.{22}',\$,'(.*?)'.*,(.*)\);/g)].map(([, id, name, elevation]) => [name, elevation, text.match(new RegExp(`IFCRELCONTAINED.*\\((#[\\d,#]+)\\),${id}\\)`))?.[1].split(',').length]);
  expect(storeys).toEqual([['Ground', '0.', 1], ['First floor', '3.', 1]]);
  // in the axes of its level
  expect(text).toContain('IFCCARTESIANPOINT((0.,0.,-0.05))');
});
