import { describe, expect, test } from 'vitest';
import type { CloudInfo } from '../../formats/clouds/cloud';
import { apply, I4, mul, rotation, scaling, translation } from '../ifc/geometry/math';
import { takeUnit } from './locate';
import { autoPlace, likelyUnit, near, placeMatrix, type Placed, type Surroundings } from './placing';
import { loadTurn, NO_TURN, normalizeTurn, saveTurn, turnMatrix } from './turn';

/// A cloud of 4 × 4 × 2 units about a middle.
const cloudAt = (x: number, y: number, z = 1, unit = 'm'): Placed => ({ origin: [Math.round(x), Math.round(y), 0], min: [x - 2, y - 2, z - 1], max: [x + 2, y + 2, z + 1], unit, zUnit: unit });

/// Where a mode brings a point of the file.
function put(cloud: Placed, mode: Parameters<typeof placeMatrix>[0], around: Surroundings, point: number[], turn = NO_TURN) {
  // Matrices start from offsets to the cloud's origin, so it has to come off first.
  const [x, y, z] = point.map((value, k) => value - cloud.origin[k]);
  // Adding 0 turns -0 into 0, which toEqual tells apart.
  return apply(placeMatrix(mode, cloud, turn, around)!, x, y, z).map((value) => Math.round(value * 1e4) / 1e4 + 0);
}

const alone: Surroundings = { model: null, box: null };
/// A model of 10 m whose plan lies from 0, 0 to 10, 10.
const beside: Surroundings = { model: { matrix: I4 }, box: { min: [0, 0, -10], max: [10, 3, 0] } };

test('without a model a cloud stands on the origin, wherever it lies on the map', () => {
  const cloud = cloudAt(3_456_000, 5_812_000, 501);
  expect(autoPlace(cloud, NO_TURN, alone, {}).mode).toBe('own');
  // The lowest height is 501 - 1 = 500, so this point lands at height 0.
  expect(put(cloud, 'own', alone, [3_456_001, 5_812_002, 500])).toEqual([1, 0, -2]);
  expect(put({ ...cloud, unit: 'ft', zUnit: 'ft' }, 'own', alone, [3_456_001, 5_812_002, 502])).toEqual([0.3048, 0.6096, -0.6096]);
});

test.each([
  ['40 m outside of a small model', 50, 'model', []],
  ['60 m outside of it', 70, 'center', ['pc.place.centered']],
])('a cloud %s', (_, x, mode, notes) => {
  const cloud = cloudAt(x, 5);
  // The margin is 50 m, as the model measures only 10 m: its side at 10 reaches to 60, which takes
  // in a middle at 50 but not one at 70.
  expect(near('model', cloud, NO_TURN, beside)).toBe(mode === 'model');
  const choice = autoPlace(cloud, NO_TURN, beside, {});
  expect([choice.mode, choice.notes.map(({ key }) => key)]).toEqual([mode, notes]);
  // centred, it stands on the model's bottom
  expect(put(cloud, 'center', beside, [x, 5, 0])).toEqual([5, 0, -5]);
});

describe('a model with a place on the map', () => {
  // its 2000 mm along x lie 2 m along a direction turned by 30 degrees
  const map = { matrix: mul(translation(691_000, 5_334_000, 520), mul(rotation([0, 0, 1], Math.PI / 6), scaling(0.001))), fileUnitM: 0.001, mapUnitM: 1, code: 25832 };
  const around = { ...beside, model: { matrix: I4, map } };

  test('takes a cloud of the same system where it belongs', () => {
    const [e, n, h] = apply(map.matrix, 2000, 3000, 1000);
    const cloud = cloudAt(e, n, h);
    expect(autoPlace(cloud, NO_TURN, around, { crs: 'PROJCS[…]', code: 25832 })).toEqual({ mode: 'map', notes: [] });
    // Back through the map these are 2000, 3000 and 1000 mm, so 2, 3 and 1 m, and then Y up.
    expect(put(cloud, 'map', around, [e, n, h])).toEqual([2, 1, -3]);
  });

  test('that is stated in feet meets a cloud in US survey feet', () => {
    const feet = { matrix: translation(984_250, 200_000, 0), fileUnitM: 0.3048, mapUnitM: 0.3048, code: 2263 };
    // Both feet differ by 2 parts in a million, so the cloud's own is taken for the map's too and
    // 100 feet remain. Converting between them would shift the cloud by about 0.6 m this far out.
    const [x] = put(cloudAt(984_350, 200_000, 1, 'ftUS'), 'map', { ...beside, model: { matrix: I4, map: feet } }, [984_350, 200_000, 0]);
    expect(x).toBeCloseTo(30.48, 3);
  });

  test('says that the systems differ', () => {
    // Differing codes only add a note; the mode is still the map, since the cloud comes to lie
    // near the model.
    const { notes } = autoPlace(cloudAt(691_001, 5_334_001, 520), NO_TURN, around, { crs: 'x', code: 31468 });
    expect(notes).toEqual([{ key: 'pc.place.crs_differ', fill: { cloud: 'EPSG:31468', model: 'EPSG:25832' } }]);
  });
});

test('a file that only names the number of its system is in the unit of that system', async () => {
  const read = async (info: Pick<CloudInfo, 'code' | 'unstated'>) => {
    const cloud = { unit: 'm', zUnit: 'm' };
    // The units are changed in place on the second argument, and only those listed as unstated.
    await takeUnit({ ...info, ...cloud }, cloud);
    return Object.values(cloud);
  };
  expect(await read({ code: 2263, unstated: ['unit', 'zUnit'] })).toEqual(['ftUS', 'ftUS']);
  expect(await read({ code: 2263, unstated: ['unit'] })).toEqual(['ftUS', 'm']);
  expect(await read({ code: 2263, unstated: [] })).toEqual(['m', 'm']);
});

test('a scan of kilometres that names no unit is one in millimetres', () => {
  const box = (from: number, size: number) => ({ min: [from, 0, 0], max: [from + size, 10, 10] });
  const unit = (kind: 'ply' | 'las', from: number, size: number) => likelyUnit({ kind }, box(from, size));
  // The last one measures 2500, but lies more than 20 times its size from zero, as map coordinates
  // do, so its unit isn't doubted.
  expect([unit('ply', 0, 12_000), unit('ply', 0, 120), unit('las', 0, 12_000), unit('ply', 691_000, 2500)]).toEqual(['mm', null, null, null]);
});

test('a turn leaves the middle of the cloud where it is', () => {
  const turned = turnMatrix({ angle: 90, tiltX: 10 }, [0, 0, 0], [10, 20, 4]);
  expect(apply(turned, 5, 10, 2).map((value) => Math.round(value * 1e9) / 1e9)).toEqual([5, 10, 2]);
  const yUp = { ...cloudAt(0, 0), min: [0, 0, 0], max: [2, 8, 2], origin: [0, 0, 0] as [number, number, number] };
  // With the file's y up, its 8 m become the height, and the top stands over the origin.
  expect(put(yUp, 'own', alone, [1, 8, 1], normalizeTurn({ up: 'y' }))).toEqual([0, 8, 0]);
});

test('turns are kept by file, the newest fifty', () => {
  const store = new Map<string, string>();
  globalThis.localStorage = { getItem: (key: string) => store.get(key) ?? null, setItem: (key: string, value: string) => void store.set(key, value) } as unknown as Storage;
  const turn = normalizeTurn({ up: 'y', angle: 270 });
  // One more than is kept, so the first one drops out.
  for (let n = 0; n < 51; n++) saveTurn(`scan${n}.las`, turn);
  expect(loadTurn('scan0.las')).toEqual(NO_TURN);
  // Folder and extension don't count for finding a turn, and 270 degrees come back as -90.
  expect(loadTurn('/else/where/scan50.e57')).toEqual({ up: 'y', angle: -90, tiltX: 0, tiltY: 0 });
  // Saving no turn removes the entry instead of storing zeros.
  saveTurn('scan50.las', NO_TURN);
  expect(store.get('halvyn.clouds.turns')).not.toContain('scan50');
});
