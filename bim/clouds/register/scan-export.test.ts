/*
 * Writes two placed scans as LAS and as E57, reads the files back with the program's own reader
 * and compares each point with where its placement puts it. The same tests run for both writers,
 * since they take the same items and options. Further tests cover the coordinate system and unit,
 * the page checksums of E57, and the bounds that result from the placements.
 */
import { describe, expect, test } from 'vitest';
import { loadCloud, readCloudInfo, type LoadedCloud } from '../../../formats/clouds/read';
import { apply, distance, IDENTITY, rotation4 } from './rigid';
import { bounds, type ExportItem, writeLas } from './scan-export';
import { writeE57 } from './write-e57';

/// A thousand points on a helix, with values that tell each of them.
function helix(origin: [number, number, number], more: Partial<LoadedCloud> = {}): LoadedCloud {
  const n = 9000;
  const pos = Float32Array.from({ length: n * 3 }, (_, k) => [Math.cos(k / 300) * 4, Math.sin(k / 300) * 4, k / 9000][k % 3]);
  // The highest intensity is 8999 * 7 = 62,993, which fits 16 bits, so no value repeats within a
  // scan and it can serve as a point's key after reading.
  return { n, read: n, origin, pos, min: [], max: [], unit: 'm', zUnit: 'm', notes: [], rgb: Uint8Array.from({ length: n * 3 }, (_, k) => k % 251), inten: Uint16Array.from({ length: n }, (_, k) => k * 7), ...more };
}

const M = [...rotation4([0.6, 0, 0.8], 1.2)].map((value, k) => value + ([0, 0, 0, 10, 0, 0, 0, -4, 0, 0, 0, 2][k] ?? 0));
/**
 * The characters & and < in the name have to survive the XML of an E57 file. The second scan turns
 * about a point close to its own origin, because a turn about zero would throw coordinates of this
 * size far away.
 */
const items: ExportItem[] = [
  { name: 'Hall & <stairs>', cloud: helix([500_000, 5_900_000, 30]), M: IDENTITY },
  { name: 'Roof', cloud: helix([500_004, 5_900_000, 31]), M: [...rotation4([0, 0, 1], 0.4, [500_000, 5_900_000, 0])] },
];

describe.each([
  ['registered.las', writeLas],
  ['registered.e57', writeE57],
])('%s', (name, write) => {
  test('reads back with every point in its place, with its colour and intensity', async () => {
    const { blob, count } = await write(items);
    expect(count).toBe(18_000);
    const file = new File([blob], name);
    const info = await readCloudInfo(file);
    expect([info.count, info.color, info.intensity, info.unit]).toEqual([18_000, true, true, 'm']);
    const cloud = await loadCloud(file, info);
    expect(cloud.n).toBe(18_000);
    const expected = new Map(items.flatMap(({ cloud: { pos, origin, rgb, inten }, M }, scan) =>
      Array.from({ length: 9000 }, (_, k) => [`${scan} ${inten![k]}`, { at: apply(M, [0, 1, 2].map((c) => pos[k * 3 + c] + origin[c])), rgb: [...rgb!.subarray(k * 3, k * 3 + 3)] }]),
    ));
    let found = 0;
    for (let k = 0; k < cloud.n; k++) {
      const at = [0, 1, 2].map((c) => cloud.pos[k * 3 + c] + cloud.origin[c]);
      // Both scans use the same intensities, so a key leads to two candidates, and the one within
      // a millimetre is the twin. Order in the file doesn't matter.
      const twin = [0, 1].map((scan) => expected.get(`${scan} ${cloud.inten![k]}`)!).find((point) => distance(point.at, at) < 1e-3);
      if (twin && twin.rgb.every((value, c) => value === cloud.rgb![k * 3 + c])) found++;
    }
    expect(found).toBe(18_000);
  });
});

test('the registered scans keep the coordinate system and the unit of the first', async () => {
  const feet: ExportItem = { name: 'a', M: IDENTITY, cloud: helix([0, 0, 0], { unit: 'ft', zUnit: 'ft' }) };
  const read = async (options: Parameters<typeof writeLas>[1]) => readCloudInfo(new File([(await writeLas([feet], options)).blob], 'a.las'));
  // Without a system the unit comes from the cloud. In the last case the system says metres
  // although the cloud is in feet, and the system wins; its code is found in the text's AUTHORITY.
  expect((await read({ system: { unit: 'ft', code: 2263 } }))).toMatchObject({ unit: 'ft', code: 2263 });
  expect((await read({}))).toMatchObject({ unit: 'ft' });
  expect((await read({ system: { unit: 'm', crs: 'PROJCS["x",GEOGCS["y",UNIT["degree",0.0174]],UNIT["metre",1],AUTHORITY["EPSG","25832"]]' } }))).toMatchObject({ unit: 'm', code: 25832 });
});

test('an E57 page ends with the checksum of its bytes', async () => {
  const bytes = new Uint8Array(await (await writeE57(items)).blob.arrayBuffer());
  expect(bytes.length % 1024).toBe(0);
  expect(new DataView(bytes.buffer).getBigUint64(16, true)).toBe(BigInt(bytes.length));
  // a CRC over a message and its own checksum, lowest byte first, leaves a constant
  for (let page = 0; page < bytes.length; page += 1024) {
    let crc = 0xffffffff;
    // A page is 1020 bytes of content and a 4-byte checksum stored highest byte first, hence the
    // `reverse`.
    for (const byte of [...bytes.subarray(page, page + 1020), ...bytes.subarray(page + 1020, page + 1024).reverse()]) {
      crc ^= byte;
      for (let k = 0; k < 8; k++) crc = crc & 1 ? (crc >>> 1) ^ 0x82f63b78 : crc >>> 1;
    }
    expect(crc >>> 0).toBe(0xb798b438);
  }
});

describe('bounds', () => {
  test('through the placements', () => {
    const cloud = { ...helix([1, 1, 1]), n: 2, pos: Float32Array.from([0, 0, 0, 1, 2, 3]) };
    // The matrix turns (x, y) into (-y, x). With the origin added, the points are (1, 1, 1) and
    // (2, 3, 4), which become (-1, 1, 1) and (-3, 2, 4).
    expect(bounds([{ name: '', cloud, M: [0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1] }])).toEqual({ lo: [-3, 1, 1], hi: [-1, 2, 4], n: 2 });
  });
  // An empty scan must add neither its origin nor its shift, and the result is zeros instead of
  // infinite limits.
  test('of nothing', () => expect(bounds([{ name: '', M, cloud: { ...helix([5, 5, 5]), n: 0, pos: new Float32Array() } }])).toEqual({ lo: [0, 0, 0], hi: [0, 0, 0], n: 0 }));
});
