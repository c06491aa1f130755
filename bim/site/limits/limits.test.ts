/*
 * Checks the limits of a site both as bare geometry and on a sample building. The geometric tests
 * feed rings and lines to the offset, overlap and strip functions and compare coordinates, areas
 * or distances. The others open a building, send operations through the editor's modelChange, read
 * the result back from the model, and compare the texts that limitProblems gives. Steps within
 * such a test build on each other, so their order matters, and an undo brings back the state
 * before a trial.
 */
import { expect, test } from 'vitest';
import { polygonArea, type Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import { addMassOption } from '../../building/massing/mass-options';
import { drawWalls } from '../../walls/wall-ops';
import { changePad, placePad } from '../terrain/pad-ops';
import { placeTerrain } from '../terrain/terrain';
import { buildingLine, reachOut, runsThrough } from './building-line';
import { limitProblems } from './check-limits';
import { changePlot, placeBuildingLine, placePlot, readBuildingLines, readPlot, removeBuildingLines } from './plot';
import { changeServitude, placeServitude, readServitudes, removeServitudes, stripAlong } from './servitudes';
import { addUtility, changeFlood, changeUtility, placeFloodArea, readFloods, readUtilities, removeFloods, setFloodLevel, shortages } from './supply';

/**
 * Runs counter-clockwise from the lower left, so its sides are bottom, right, top, left, and
 * setbacks are listed in that order. With y left out it equals x: square(20_000, -5000) spans
 * -5000 to 15,000 both ways.
 */
const square = (size: number, x = 0, y = x): Point[] => [[x, y], [x + size, y], [x + size, y + size], [x, y + size]];

test('setbacks leave a line, whichever way round the plot was drawn', () => {
  const plot = square(20_000);
  // Bottom 1000, right 2000, top 3000, left 4000: x runs from 4000 to 20,000 - 2000, and y from
  // 1000 to 20,000 - 3000.
  const line = buildingLine(plot, [1000, 2000, 3000, 4000])!;
  expect(line.map((p) => p.map(Math.round))).toEqual([[4000, 1000], [18_000, 1000], [18_000, 17_000], [4000, 17_000]]);
  // Drawn clockwise from the same corner, the sides come as left, top, right, bottom, so the
  // setbacks are listed backwards. Sorting leaves out where the ring starts and which way it runs.
  const other = buildingLine([[0, 0], [0, 20_000], [20_000, 20_000], [20_000, 0]], [4000, 3000, 2000, 1000])!;
  expect(other.map(String).sort()).toEqual(line.map(String).sort());
});

// Two opposite setbacks of 6000 need 12,000 on a plot of 10,000; one such pair is enough to leave
// nothing.
test.each([
  ['from all sides', [6000, 6000, 6000, 6000]],
  ['from two sides', [6000, 0, 6000, 0]],
])('setbacks that meet %s leave nothing', (_, setbacks) => expect(buildingLine(square(10_000), setbacks)).toBeNull());

test('a side with two setbacks has a step', () => {
  // The lower side is split at x 10,000. Its halves lose 10,000 × 1000 and 10,000 × 3000 from the
  // 400 m².
  const line = buildingLine([[0, 0], [10_000, 0], [20_000, 0], [20_000, 20_000], [0, 20_000]], [1000, 3000, 0, 0, 0])!;
  expect(polygonArea(line)).toBeCloseTo(400e6 - 10e6 - 30e6);
});

test('a mass is held against the plot like the building that it is to become', async () => {
  const { editor, w } = await openBuilding([0]);
  editor.modelChange(placePlot({ points: square(20_000, -5000), setback: 3000, height: 7000 }));
  // Each mass is undone after its check, so no trial sees the one before.
  const found = (pts: Point[], floors: number) => {
    editor.modelChange(addMassOption({ pts, floors, floorHeight: 3000 }));
    const problems = limitProblems(w(), null, words).map(({ text }) => text);
    editor.undo();
    return problems;
  };
  // The building line runs from -2000 to 12,000 and the boundary from -5000 to 15,000. Two floors
  // make 6000 of the 7000 allowed, three make 9000. Shifted to end at x 13,000, the mass is 1000
  // over the line; ending at 16,000, it is 1000 over the boundary, and only that is told.
  expect(found(square(8000), 2)).toEqual([]);
  expect(found(square(8000), 3)).toEqual(['plot.p.mass.height 2000']);
  expect(found(square(8000, 5000, 0), 2)).toEqual(['plot.p.mass.line 1000']);
  expect(found(square(8000, 8000, 0), 2)).toEqual(['plot.p.mass.boundary 1000']);
});

test('a floor below the flood level is told of; so are mains that bring too little', async () => {
  const { editor, w, levels } = await openBuilding([0, 3000]);
  const commit = (operation: Parameters<typeof editor.modelChange>[0]) => editor.modelChange(operation);
  const found = () => limitProblems(w(), null, words).map(({ text }) => text);
  const ring = square(10_000);
  commit(drawWalls({ storey: levels()[0].guid, typeKey: 'ext-300', segs: ring.map((a, i) => ({ a, b: ring[(i + 1) % 4] })), height: 2800 }));
  commit(placePlot({ points: square(20_000, -5000) }));
  commit(setFloodLevel({ level: -400 }));
  expect(found()).toEqual([]);
  // The freeboard is added to the level, which stays as set: -400 + 500 is 100 above the floor at
  // 0.
  commit(setFloodLevel({ freeboard: 500 }));
  expect(found()).toEqual(['flood.problem 100']);
  commit(setFloodLevel({ level: null }));
  expect([found(), readFloods(w())]).toEqual([[], []]);
  // water beside the house is no matter until it reaches it
  commit(placeFloodArea({ points: square(3000, 12_000), level: 250 }));
  expect(found()).toEqual([]);
  const [part] = readFloods(w());
  // The area now spans -2000 to 12,000 and takes in the whole house, so its level of 250 counts
  // against the floor at 0.
  commit(changeFlood(part.guid, { area: square(14_000, -2000) }));
  expect(found()).toEqual(['flood.problem 250']);
  // A level for the whole site stands beside the one with an area and does not replace it.
  commit(setFloodLevel({ level: -900 }));
  expect(readFloods(w()).map(({ level, area }) => [level, area?.length ?? 0])).toEqual([[250, 4], [-900, 0]]);
  commit(removeFloods(readFloods(w()).map(({ guid }) => guid)));
  expect(() => commit(placeFloodArea({ points: [[0, 0], [1, 0]], level: 0 }))).toThrow('flood.err.area');

  commit(addUtility({ kind: 'power', at: [1000, -2000], capacity: 2 }));
  commit(addUtility({ kind: 'power', at: null, capacity: 3 }));
  const [first] = readUtilities(w());
  expect([first.at!.map(Math.round), first.unit]).toEqual([[1000, -2000], 'kW']);
  const short = (value: number) => shortages(readUtilities(w()), { power: { value, unit: 'kW' } }).map(({ capacity }) => capacity);
  // Connections of one kind add up, here 2 + 3. A need of exactly 5 is met, and the least bit more
  // is a shortage.
  expect([short(5), short(5.0001)]).toEqual([[], [5]]);
  // A new kind brings its own unit along, and a unit that does not belong to the kind is refused.
  commit(changeUtility(first.guid, { kind: 'water' }));
  expect(readUtilities(w())[0]).toMatchObject({ kind: 'water', unit: 'L/s' });
  expect(() => commit(changeUtility(first.guid, { unit: 'kW' }))).toThrow();
});

test('footprints against a ring and a line', () => {
  const ring: Point[] = [[0, 0], [20_000, 0], [20_000, 20_000], [10_000, 5000], [0, 20_000]]; // notched from above
  expect(reachOut(square(2000, 1000), ring)).toBe(0);
  expect(reachOut(square(2000, 19_000, 1000), ring)).toBeCloseTo(1000);
  // All four corners of this footprint lie inside the ring, so looking at corners alone would give
  // 0. The notch's tip at y 5000 reaches 1000 in from the upper edge at 6000.
  expect(reachOut([[5000, 4000], [15_000, 4000], [15_000, 6000], [5000, 6000]], ring)).toBeCloseTo(1000); // over the notch only
  expect(runsThrough(square(1000), [[-500, 500], [1500, 500]])).toBe(true);
  // A line along the edge only touches the footprint and does not count.
  expect(runsThrough(square(1000), [[-500, 0], [1500, 0]])).toBe(false);
});

/**
 * Stands in for the texts: a problem reads as its key and the rounded measure by which it fails.
 * Tests further up may use it, as their bodies run after the whole module has been read.
 */
const words = { t: (key: string, values?: Record<string, unknown>) => `${key} ${String(values?.by ?? '')}`.trim(), length: (mm: number) => String(Math.round(mm)) };

// Setbacks are stored in the file's unit, so the same figures have to come back in millimetres
// from a file in millimetres and from one in metres.
test.each([['.MILLI.'], ['$']])('the building is checked against its plot, in a file whose unit is %s metre', async (unit) => {
  const { editor, w, levels } = await openBuilding([0], { unit });
  const commit = (operation: Parameters<typeof editor.modelChange>[0]) => editor.modelChange(operation);
  const found = () => limitProblems(w(), null, words).map(({ text }) => text);
  const ring = square(10_000);
  commit(drawWalls({ storey: levels()[0].guid, typeKey: 'ext-300', segs: ring.map((a, i) => ({ a, b: ring[(i + 1) % 4] })), height: 2800 }));
  commit(placePlot({ points: square(20_000, -5000), setback: 3000 }));
  expect(readPlot(w())!.setbacks).toEqual([3000, 3000, 3000, 3000]);
  const [line] = readBuildingLines(w());
  expect(Math.abs(polygonArea(line.points))).toBeCloseTo(14_000 ** 2);
  expect(found()).toEqual([]);

  // The fourth side is the left one at x -5000, so the line moves to x 1000 while the walls were
  // drawn from x 0. The pattern leaves room for the wall's thickness. The line keeps its guid
  // because it is rewritten in place.
  commit(changePlot({ setbacks: [3000, 3000, 3000, 6000] }));
  expect(readBuildingLines(w()).map(({ guid }) => guid)).toEqual([line.guid]);
  expect(found()).toEqual([expect.stringMatching(/^plot\.p\.line 1\d\d\d$/)]);
  // 12,000 from both bottom and top does not fit into 20,000. The refused change leaves no step
  // behind, so the undo takes back the setbacks before it.
  expect(() => commit(changePlot({ setbacks: [12_000, 0, 12_000, 0] }))).toThrow();
  editor.undo();
  expect(found()).toEqual([]);

  commit(placeBuildingLine([[5000, -2000], [5000, 12_000]]));
  expect(found()).toEqual([expect.stringContaining('plot.p.open')]);
  // This removes the derived line along with the drawn one, and so the setbacks fall to 0 as well.
  commit(removeBuildingLines(readBuildingLines(w()).map(({ guid }) => guid)));
  expect([readBuildingLines(w()), readPlot(w())!.setbacks]).toEqual([[], [0, 0, 0, 0]]);

  // a pad is refused beyond the ground, and told of when the ground goes from under it
  const land = (size: number) => placeTerrain({ points: [-2000, -2000, 0, size, -2000, 0, size, size, 0, -2000, size, 0], source: 'sketch' });
  commit(land(30_000));
  commit(placePad({ level: levels()[0].guid, seed: [5000, 5000], margin: 500 }));
  // A margin of 5000 round a house that starts at 0 would reach -5000, past the ground's edge at
  // -2000.
  expect(() => commit(changePad(w().guidOf(w().index.ofType('IFCGEOGRAPHICELEMENT')[1])!, { margin: 5000 }))).toThrow();
  expect(found()).toEqual([]);
  // The ground now ends at 8000, short of the house's far side at 10,000.
  commit(land(8000));
  expect(found()).toEqual(['plot.p.padoff']);
});

test('nothing may stand on a servitude, be it a strip or an area', async () => {
  // √2 × 5 out at the corner, square at the ends
  expect(stripAlong([[0, 0], [100, 0], [100, 100]], 10).map((p) => p.map(Math.round)).sort()).toEqual([[0, -5], [0, 5], [105, -5], [105, 100], [95, 100], [95, 5]].sort());

  const { editor, w, levels } = await openBuilding([0]);
  const commit = (operation: Parameters<typeof editor.modelChange>[0]) => editor.modelChange(operation);
  const found = () => limitProblems(w(), null, { ...words, t: (key, values) => `${key} ${String(values?.n)}` }).map(({ text }) => text);
  const ring = square(10_000);
  commit(drawWalls({ storey: levels()[0].guid, typeKey: 'ext-300', segs: ring.map((a, i) => ({ a, b: ring[(i + 1) % 4] })), height: 2800 }));
  // Half the width goes to each side of x -3000, so the strip ends at -1500, clear of the walls.
  // At 6500 wide it reaches x 250.
  commit(placeServitude({ points: [[-3000, -5000], [-3000, 15_000]], width: 3000, kind: 'way' }));
  expect([found(), readBuildingLines(w())]).toEqual([[], []]);
  const [strip] = readServitudes(w());
  commit(changeServitude(strip.guid, { width: 6500 }));
  // the western wall, and the ends of the two that meet it
  expect(found()).toEqual(['plot.p.servitude 3']);
  expect(() => commit(changeServitude(strip.guid, { width: 0 }))).toThrow();
  commit(removeServitudes([strip.guid]));
  // Ending on its first point and without a width, the path is taken as an area. It covers the
  // whole house, hence four walls.
  commit(placeServitude({ points: [...square(20_000, -5000), [-5000, -5000]], width: 0, kind: 'nature' }));
  expect([readServitudes(w())[0].shape, found()]).toEqual(['area', ['plot.p.servitude 4']]);
});
