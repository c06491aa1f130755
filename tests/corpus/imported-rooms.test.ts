/*
 * Edits walls in houses from other programs and checks what follows: the areas and stated sizes of
 * rooms, new rooms, neighbouring walls and a roof. Each test opens its own model and changes it
 * through editor.modelChange, then reads the result back with the writer w. Both work on the same
 * api and model id, so w sees each edit at once. The deriveAfter hook is set on the editor before
 * any change is made.
 */
import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { boxOf, type Point } from '../../base/plane';
import { deriveAfter } from '../../bim/building/rederive';
import { readLevels } from '../../bim/model/levels';
import { quantity } from '../../bim/write/quantities';
import { placeRoofOnWalls } from '../../bim/roofs/roof-on-walls';
import { readRoofs } from '../../bim/roofs/roofs';
import { foreignSpaces } from '../../bim/spaces/foreign-rooms';
import { netArea } from '../../bim/spaces/follow-walls';
import { importedShape } from '../../bim/spaces/imported-shape';
import { storeyLoops } from '../../bim/walls/loops/storey-loops';
import * as IfcEngine from '../../bim/ifc/engine';
import { moveElements } from '../../bim/edit/transform/transform-ops';
import { IfcEditor } from '../../bim/model/editor';
import { squareMove } from '../../bim/walls/square';
import { changeWall, changeWallsBy, drawWalls, removeWalls } from '../../bim/walls/wall-ops';
import { readWalls } from '../../bim/walls/wall-model';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

async function open(name: string) {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const modelID = api.OpenModel(readFileSync(`${dataFolder}models/${name}`));
  const editor = new IfcEditor(IfcEngine, { api, modelID });
  editor.derive = deriveAfter;
  const w = new ModelWriter(null, api, modelID);
  // the header tells when it was written
  const text = () => Buffer.from(editor.save()).toString('latin1').replace(/FILE_NAME.*/, '');
  /// Areas in m² by name and storey.
  const areas = () =>
    Object.fromEntries(readLevels(w).flatMap(({ id: storey }) => foreignSpaces(w, storey).flatMap((id) => {
      const shape = importedShape(w, storey, id);
      // Square millimetres become m² with two digits: 28620000 gives 2862 and then 28.62. The key
      // joins Name and LongName, so two rooms with the same pair would share one entry.
      return shape ? [[`${w.read.str(w.read.a(id, 'Name'))} ${w.read.str(w.read.a(id, 'LongName'))}`, Math.round(netArea(shape) / 1e4) / 100]] : [];
    })));
  // Walls are read anew at each call, so a position taken after an edit is the current one.
  const wall = (id: number) => readWalls(w).find((each) => each.id === id)!;
  const move = (id: number, by: Point) => {
    const { guid, a, b } = wall(id);
    // Both ends move by the same vector, which keeps the wall's length and direction.
    editor.modelChange(changeWall(guid, { a: [a[0] + by[0], a[1] + by[1]], b: [b[0] + by[0], b[1] + by[1]] }));
  };
  return { editor, w, text, areas, wall, move };
}

describe.runIf(hasData)('rooms of other programs', () => {
  test('follow a partition between them, with what the file says of their size, and undo gives the file back', async () => {
    const { editor, areas, w, text, move } = await open('ifc2x3/Ifc2x3_Duplex_Architecture.ifc');
    const sizes = (number: string) => {
      const space = w.index.ofType('IFCSPACE').find((id) => w.read.str(w.read.a(id, 'Name')) === number)!;
      const { Area, Perimeter, Volume } = w.readPset(space, 'PSet_Revit_Dimensions')!;
      // The GSA area comes in mm² and is brought to m²; the other three are taken as the file has
      // them. Their order has to match the list of differences in the test below.
      return [quantity(w, space, 'GSA Space Areas', 'GSA BIM Area', 'area')! / 1e6, Area, Perimeter, Volume].map(Number);
    };
    const [before, original, living] = [areas(), text(), sizes('A102')];
    move(4598, [200, 0]); // it is shorter than the rooms, which are open towards each other beyond it
    const changed = Object.entries(areas()).filter(([name, area]) => area !== before[name]);
    expect(changed).toEqual([['A102 Living Room', 28.62], ['A101 Foyer', 14.63]]);
    // These are the gains from moving the partition 200 mm: area in both statements, perimeter and
    // volume. The perimeter grows by 0.2 m on two sides, the area by 0.2 m times about 4.78 m, and
    // the volume by that area times a height of 2.581 m, about 2.469 m³.
    const more = [0.9566, 0.9566, 0.4, 0.9566 * 2.581];
    sizes('A102').forEach((value, i) => expect(value - living[i]).toBeCloseTo(more[i], 3));
    editor.undo();
    // Undo must bring back the same text, apart from the header line that open cuts out.
    expect(text()).toBe(original);
    editor.redo();
    expect(areas()['A102 Living Room']).toBe(28.62);
    // The redone move is taken back first, so that the other tool starts from the same state and
    // its areas can be compared with the first result.
    editor.undo();
    editor.modelChange(moveElements([{ guid: w.guidOf(4598)!, dx: 200, dy: 0 }])); // by the tool, which leaves the wall its body
    expect(Object.entries(areas()).filter(([name, area]) => area !== before[name])).toEqual(changed);
  });

  test('keep a body of faces when they follow', async () => {
    const { areas, move, w } = await open('ifc2x3/Ifc2x3_Duplex_Architecture.ifc');
    move(5948, [200, 0]);
    expect(areas()['A201 Hallway']).toBe(5.83);
    const hall = w.index.ofType('IFCSPACE').find((id) => w.read.str(w.read.a(id, 'Name')) === 'A201')!;
    // The new area alone would not show whether the body had been replaced by another kind of
    // solid.
    expect(w.file.type(w.bodyItemsOf(hall)[0])).toBe('IFCFACEBASEDSURFACEMODEL');
  });

  // Each row has the two ends of the wall in millimetres, the area that is left of the living
  // room, and the names of the rooms that come into being.
  test.each<[string, Point, Point, number, string[]]>([
    ['ends in the room', [417, -15000], [3000, -15000], 27.4, []],
    ['closes a part of it off, which is a room of its own then', [417, -15000], [6200, -15000], 13.59, ['1']],
    ['parts it up to its open side', [3000, -17383], [3000, -12600], 15.07, ['1']],
  ])('are cut by a new wall that %s', async (_, a, b, area, made) => {
    const { editor, areas, w } = await open('ifc2x3/Ifc2x3_Duplex_Architecture.ifc');
    const numbers = () => w.index.ofType('IFCSPACE').map((id) => w.read.str(w.read.a(id, 'Name'))!);
    const before = numbers();
    const { guid } = readLevels(w).find(({ name }) => name === 'Level 1')!;
    editor.modelChange(drawWalls({ storey: guid, segs: [{ a, b }], typeKey: 'generic-100' }));
    expect(areas()['A102 Living Room']).toBe(area);
    // Only names that weren't there before count, so a wall that ends inside the room must give an
    // empty list.
    expect(numbers().filter((number) => !before.includes(number))).toEqual(made);
  });

  test('lose the notch of a deleted wall that stood in them alone', async () => {
    const { editor, areas, w } = await open('ifc2x3/Ifc2x3_Duplex_Architecture.ifc');
    const before = areas();
    const { guid } = readLevels(w).find(({ name }) => name === 'Level 1')!;
    // This is the wall from the first row of the table above, which takes the living room down to
    // 27.4 m²; deleting it has to give back the full area.
    const { id } = editor.modelChange(drawWalls({ storey: guid, segs: [{ a: [417, -15000], b: [3000, -15000] }], typeKey: 'generic-100' }));
    editor.modelChange(removeWalls([w.guidOf(id!)!]));
    expect(areas()).toEqual(before);
  });

  test('the walls round an outer wall follow it, also after a partition beside it was moved', async () => {
    const { editor, wall } = await open('ifc4/Ifc4_SampleHouse.ifc');
    // The wall is looked up at the time of the call, so the second move starts from what the first
    // one left.
    const aside = (id: number, by: number) => editor.modelChange(changeWallsBy(wall(id).guid, (walls) => squareMove(walls, wall(id).guid, by)));
    aside(4705, 500);
    aside(1752, 600);
    // These are the x of three wall ends after both moves; two of them have to share 6865.
    expect([wall(1229).b[0], wall(2327).a[0], wall(4880).b[0]].map(Math.round)).toEqual([7010, 6865, 6865]);
  });

  test('a roof goes over a house that is closed by curtain walls', async () => {
    const { editor, w } = await open('ifc4/Ifc4_SampleHouse.ifc');
    const [{ id, guid }] = readLevels(w);
    const [{ poly }] = storeyLoops(w, id).outlines;
    const { x0, y0, x1, y1 } = boxOf(poly);
    // The outline is a rectangle of 14160 by 6090 mm, though curtain walls close part of it.
    expect([poly.length, x0, y0, x1, y1].map(Math.round)).toEqual([4, -7750, -1391, 6410, 4699]);
    // The seed point lies within that rectangle and tells which outline the roof is for.
    editor.modelChange(placeRoofOnWalls({ storey: guid, seed: [-5000, 1000], preset: 'gable-short' }));
    const [roof] = readRoofs(w);
    // the gable wall leaves the arch that it was cut to
    expect(readWalls(w).flatMap(({ a, shape }) => (shape?.attachTop ? [[Math.round(a[0]), shape.attachTop, shape.profile]] : []))).toEqual([[6265, roof.guid, null]]);
  });
});
