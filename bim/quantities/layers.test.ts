/*
 * Checks the quantities of wall and floor layers against figures that can be worked out by hand.
 * Most cases feed bare wall objects straight into layerQuantities and pass its rows on to the
 * totals and schedules; the floor case draws into a sample building and goes through a snapshot
 * instead. Areas are in mm² and volumes in mm³, hence the divisions by 1e6 and 1e9.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import { addDrawnFloor } from '../floors/drawn-floors';
import { snapshotModel } from '../building/plan/snapshot';
import type { Opening, Wall, WallType } from '../walls/wall';
import { op } from '../write/operation';
import { STARTER_MATERIALS } from '../model/project/materials';
import { fmtVolume, layerInputs, layerQuantities, layerSchedule, materialSchedule, materialTotals } from './layers';

const [brick, other] = STARTER_MATERIALS;
/**
 * The layers add up to 300 mm, listed from the outer side inwards.
 */
const type: WallType = {
  key: 'cavity',
  name: 'Cavity wall',
  exterior: true,
  version: 1,
  layers: [
    { kind: 'material', materialId: brick.id, t: 100, function: 'finish' },
    { kind: 'cavity', t: 50, ventilation: 'ventilated' },
    { kind: 'material', materialId: other.id, t: 150, function: 'structure', core: true },
  ],
};
/**
 * Each plain wall has a face of 4 m by 2.5 m, so 10 m². The cast allows leaving out fields that
 * these cases don't need.
 */
const wall = (id: number, more: Partial<Wall> = {}) => ({ id, len: 4000, height: 2500, bulge: 0, extSide: 'left', assembly: type, ...more }) as Wall;
const door = { wall: 1, width: 1000, height: 2000 } as Opening;
const rowsOf = (walls: Wall[], openings: Opening[] = []) => layerQuantities({ walls, openings }, { covered: [], materials: [] });

test('each layer has the net area of its walls, and its volume', () => {
  // Two walls of 10 m² less the 2 m² door leave 18 m², and 100 mm of brick makes 1.8 m³ of that.
  // The third wall has no assembly and adds nothing.
  const rows = rowsOf([wall(1), wall(2), wall(3, { assembly: undefined })], [door]);
  expect(rows.map(({ material, area, volume, count, ids }) => [material, area / 1e6, volume / 1e9, count, ids])).toEqual([
    [brick.name, 18, 1.8, 2, [1, 2]],
    ['layers.air', 18, 0.9, 2, [1, 2]],
    [other.name, 18, expect.closeTo(2.7), 2, [1, 2]],
  ]);
  const total = materialTotals(rows);
  expect(total.map(({ materialId }) => materialId).sort()).toEqual([brick.id, other.id].sort());
  const materials = materialSchedule(rows, { t: (key) => key, fmtArea: String });
  // The total is 1.8 + 2.7 = 4.5 m³; the 0.9 m³ of air belongs to no material and stays out.
  expect([materials.ids, materials.rows.map(([name]) => name).sort(), materials.total.at(-1)]).toEqual([[[1, 2], [1, 2]], [brick.name, other.name].sort(), '4.500 m³']);
  const schedule = layerSchedule(rows, { t: (key) => key, fmtLen: String, fmtArea: String, unit: 'mm', measure: { line: 'Measured gross.' } });
  expect(schedule.rows[1].slice(3, 6)).toEqual(['2 / 3', 'layers.air', 'assembly.function.cavity']);
  expect([schedule.head[6], schedule.total.at(-1), schedule.total.length, schedule.note]).toEqual(['model.prop.thickness (mm)', '4.500 m³', schedule.head.length, 'layers.sch.note Measured gross.']);
});

test('tapered, curved and gabled walls', () => {
  // The wall widens from 300 to 600, on average 450 or 1.5 times its type, so the brick grows from
  // 1 m³ to 1.5 m³.
  const [first] = rowsOf([wall(1, { ts: 300, te: 600 })]);
  expect(first.volume / 1e9).toBeCloseTo(1.5, 9);
  // a quarter circle of 2 m to the left: the outer side is at the right and longer
  const bulge = Math.tan(Math.PI / 8);
  // Dividing by a quarter circle of 1 m radius turns each area into the radius of the layer's
  // middle in metres. The outer face lies at 2.15, so the brick's middle is at 2.10, the cavity's
  // at 2.025 and the core's at 1.925.
  const areas = rowsOf([wall(1, { bulge, len: Math.PI * 1000, extSide: 'right' })]).map(({ area }) => area / (Math.PI * 500 * 2500));
  expect(areas).toEqual([expect.closeTo(2.1), expect.closeTo(2.025), expect.closeTo(1.925)]);
  const gable = { profile: { top: [[0, 2000], [2000, 4000], [4000, 2000]], bottom: null } } as unknown as Wall['shape'];
  // The top rises from 2 m to 4 m and falls again, 3 m on average over 4 m: 12 m².
  expect(rowsOf([wall(1, { shape: gable })])[0].area / 1e6).toBe(12);
});

test('floors bring the layers of their type', async () => {
  const { editor, w, levels } = await openBuilding([0]);
  editor.modelChange(op((run) => void addDrawnFloor(run, { storey: levels()[0].id, points: [[0, 0], [5000, 0], [5000, 4000], [0, 4000]], typeKey: 'floor-screed' })));
  const snap = snapshotModel(editor);
  const rows = layerQuantities(snap, layerInputs(w(), snap, () => null));
  // Each of the four layers covers the full 5 m by 4 m, whatever its thickness.
  expect(rows.map(({ element, thickness, area }) => [element, thickness, area / 1e6])).toEqual([14, 60, 30, 200].map((thickness) => ['floor', thickness, 20]));
});

// The second volume is 304.8 mm cubed, exactly one cubic foot.
test.each([[1e9, true, '1.000 m³'], [28_316_846.592, false, '1.00 ft³']])('%d mm³', (volume, metric, text) => expect(fmtVolume(volume, metric)).toBe(text));
