/*
 * Checks the crop box from the arithmetic up to its storage. The pure functions are given small
 * boxes whose results can be worked out by hand, mostly one shared box turned by 90°. The last
 * test writes to a model in memory and reads back through a new writer each time, so its steps
 * build on one another and must keep their order.
 */
import { expect, test } from 'vitest';
import { apply, translation } from '../ifc/geometry/math';
import { openIfc, savedText } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { type Crop, cropAround, keeps, layerCrop, LEAST_SIZE, moveFace, normalizeCrop, readCloudCrop, sameCrop, setCloudCrop, unionBounds } from './crop';
import { alongAxis } from './crop-grips';
import { YUP } from './placing';

const BOX: Crop = { on: true, hideInside: false, center: [10, 0, 1], size: [4, 2, 2], angle: 90 };
const PROJECT = "#1=IFCPROJECT('0000000000000000000001',$,'Test',$,$,$,$,$,$);";

test('a record that came from outside is made whole', () => {
  // The size -3 loses its sign, 0 rises to the least size, and the absent third number comes from
  // NO_CROP, as do the unusable centre values. The angle becomes -90 + 360 = 270.
  expect(normalizeCrop({ on: 1, center: [1, NaN, 'x'], size: [-3, 0], angle: -90 })).toEqual({ on: true, hideInside: false, center: [1, 0, 0], size: [3, LEAST_SIZE, 3], angle: 270 });
});

test('what a turned box keeps, its faces among it', () => {
  // Turned by 90°, the box spans x 9 to 11, y -2 to 2 and z 0 to 2. The first two points lie
  // exactly on its faces, which count as inside.
  const points = [[10, 2, 1], [11, 0, 2], [11.01, 0, 1], [12, 0, 1]];
  expect(points.map((point) => keeps(BOX, point))).toEqual([true, true, false, false]);
  expect(points.map((point) => keeps({ ...BOX, hideInside: true }, point))).toEqual([false, false, true, true]);
  expect(keeps({ ...BOX, on: false }, [99, 0, 0])).toBe(true);
});

test('the graphics card cuts where the record says', () => {
  const frame = [...translation(1000, 0, 0)].map((value, k) => (k < 12 ? YUP[k] : value));
  const { toBox, half } = layerCrop(BOX, frame)!;
  // the model's 10, 2, 1 is the viewer's 1010, 1, −2
  expect(apply(toBox, 1010, 1, -2).map((value) => Math.round(value * 1e6) / 1e6 + 0)).toEqual([2, 0, 0]);
  expect(half).toEqual([2, 1, 1]);
});

test('a face moves alone, and stops before the one behind it', () => {
  // its first axis runs along the model's y
  expect(moveFace(BOX, 0, 1, 4)).toMatchObject({ size: [6, 2, 2], center: [10, 1, 1] });
  // The top stops at 0.05 - 1 = -0.95 from the middle while the bottom stays at -1, so the centre
  // drops to z 0.025.
  const shut = moveFace(BOX, 2, 1, -50);
  expect(shut.size[2]).toBeCloseTo(LEAST_SIZE);
  expect(shut.center[2] - shut.size[2] / 2).toBeCloseTo(0);
});

test('a dragged grip follows the ray along its axis', () => {
  expect(alongAxis([3, -10, 0.5], [0, 1, 0], 0)).toBeCloseTo(3);
  // A ray parallel to the axis has no single nearest place on it.
  expect(alongAxis([0, 1, 0], [2, 0, 0], 0)).toBe(null);
});

test('boxes that are not whole are passed over', () => {
  // The last box is flat in z, yet whole, so it counts.
  const whole = unionBounds([null, { min: [0, 0, 0], max: [1, NaN, 1] }, { min: [1, 1, 1], max: [2, 2, 2] }, { min: [0, 3, 1], max: [1, 4, 1] }]);
  expect(whole).toEqual({ min: [0, 1, 1], max: [2, 4, 2] });
  expect(cropAround(whole!, 0.5)).toMatchObject({ center: [1, 2.5, 1.5], size: [3, 4, 2] });
});

test('the project keeps the box by the name of the cloud, and that there is none', async () => {
  const model = await openIfc(PROJECT);
  // Folder and ending differ from the name written below; only the stem has to match.
  const read = (name = 'scans/Hall.laz') => readCloudCrop(new ModelWriter(null, model.api, model.mid), name);
  const handle = { W: null, api: model.api, mid: model.mid };
  expect(read()).toBe(undefined);
  setCloudCrop('Hall.las', BOX)(handle);
  expect(sameCrop(read()!, BOX)).toBe(true);
  expect(savedText(model)).toContain("'Orvane_CloudCrop'");
  setCloudCrop('Hall.las', null)(handle);
  // Removal is stored as a marker of its own, which keeps null apart from undefined, a cloud never
  // written.
  expect([read(), read('Other.las')]).toEqual([null, undefined]);
  const empty = await openIfc("#1=IFCCARTESIANPOINT((0.,0.));");
  expect(() => setCloudCrop('Hall.las', BOX)({ W: null, api: empty.api, mid: empty.mid })).toThrow('pc.crop.err.project');
});
