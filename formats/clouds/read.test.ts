/*
 * Builds small clouds in memory, mostly from the same three points, and sends them through
 * readCloudInfo and loadCloud as a caller would. What comes back is brought to whole millimetres
 * and sorted by x, so one expected list serves many formats. Further tests damage such files on
 * purpose and check the key of the refusal or the note about missing points. The rest covers
 * thinning to a budget, coordinate systems, cancelling, sniffing, line splitting, colouring and
 * picking on the screen.
 */
import { describe, expect, test } from 'vitest';
import { eachLine } from './bytes';
import { lazOf } from './laz/test-points';
import { colorize, nearestOnScreen } from './display';
import { intensities } from './keeper';
import { loadCloud, readCloudInfo, sniffCloud, type LoadedCloud, type LoadOptions } from './read';
import { e57File, lasFile, type SmallPoint } from './small-clouds';

const fileOf = (name: string, content: string | Uint8Array) => new File([content as BlobPart], name);

/**
 * Both steps run within the promise, so a test of refusals needn't care whether the info or the
 * scan refuses.
 */
async function load(name: string, content: string | Uint8Array, options?: LoadOptions) {
  const file = fileOf(name, content);
  const info = await readCloudInfo(file);
  return { info, cloud: await loadCloud(file, info, options) };
}

/// The points in the order of x, each as its coordinates in mm and its colour.
function pointsOf({ n, pos, origin, rgb }: LoadedCloud): number[][] {
  // Positions are stored relative to the origin, which is added back before rounding. Rounding to
  // millimetres also hides the error of 32-bit floats, as 7.001 has no exact value there.
  return Array.from({ length: n }, (_, at) => [
    ...[0, 1, 2].map((k) => Math.round((pos[at * 3 + k] + origin[k]) * 1000)),
    ...(rgb ? rgb.subarray(at * 3, at * 3 + 3) : []),
  ]).sort((a, b) => a[0] - b[0]);
}

/**
 * Already in the order of x, as pointsOf sorts its result and WANTED is compared as it stands. The
 * channels differ within each colour, so swapped ones would show.
 */
const POINTS: SmallPoint[] = [
  { x: 1.5, y: 2.25, z: -0.125, rgb: [255, 0, 10] },
  { x: 2, y: -3, z: 4, rgb: [0, 200, 30] },
  { x: 7.001, y: 0, z: 1, rgb: [1, 2, 3] },
];
/**
 * The first row becomes 1500, 2250, -125, 255, 0, 10.
 */
const WANTED = POINTS.map(({ x, y, z, rgb }) => [...[x, y, z].map((value) => Math.round(value * 1000)), ...rgb!]);

const rows = (row: (point: SmallPoint) => string) => POINTS.map(row).join('\n');
const plain = ({ x, y, z, rgb }: SmallPoint) => `${x} ${y} ${z} ${rgb!.join(' ')}`;

/**
 * Puts an element with a list before the vertices and mixes floats with a double, so the reader
 * has to walk the first and work out offsets for the second.
 */
function plyBytes(little: boolean): Uint8Array {
  const head = `ply\nformat binary_${little ? 'little' : 'big'}_endian 1.0\nelement camera 1\nproperty list uchar float view\nelement vertex 3\nproperty float x\nproperty float y\nproperty double z\nproperty uchar red\nproperty uchar green\nproperty uchar blue\nelement face 0\nproperty list uchar int vertex_indices\nend_header\n`;
  // 5 bytes are the camera row, a count byte and one float; 19 are a vertex, 4 + 4 + 8 for the
  // place and 3 for the colour.
  const bytes = new Uint8Array(head.length + 5 + 19 * 3);
  bytes.set(new TextEncoder().encode(head));
  const view = new DataView(bytes.buffer);
  let at = head.length;
  view.setUint8(at, 1); // a list of one number stands before the points
  // The one float of the list stays zero, since only its length matters here.
  at += 5;
  for (const { x, y, z, rgb } of POINTS) {
    view.setFloat32(at, x, little);
    view.setFloat32(at + 4, y, little);
    view.setFloat64(at + 8, z, little);
    bytes.set(rgb!, at + 16);
    at += 19;
  }
  return bytes;
}

/**
 * Holds the same 48 bytes of values in both forms, but in another order.
 */
function pcdBytes(compressed: boolean): Uint8Array {
  const head = `# .PCD v0.7 - Point Cloud Data file format\nVERSION 0.7\nFIELDS x y z rgb\nSIZE 4 4 4 4\nTYPE F F F F\nCOUNT 1 1 1 1\nWIDTH 3\nHEIGHT 1\nVIEWPOINT 0 0 0 1 0 0 0\nPOINTS 3\nDATA binary${compressed ? '_compressed' : ''}\n`;
  const body = new DataView(new ArrayBuffer(48));
  POINTS.forEach(({ x, y, z, rgb }, n) => {
    // The compressed form stores field after field, the plain one point after point. The z of the
    // second point is at 2 * 12 + 4 = 28 in the first and at 16 + 8 = 24 in the second.
    const at = (field: number) => (compressed ? field * 12 + n * 4 : n * 16 + field * 4);
    [x, y, z].forEach((value, k) => body.setFloat32(at(k), value, true));
    // The colour is packed as bits into a field that the header calls a float: 255, 0, 10 gives
    // 0xff000a.
    body.setUint32(at(3), (rgb![0] << 16) | (rgb![1] << 8) | rgb![2], true);
  });
  // The compressed body begins with two sizes, 50 packed and 48 unpacked. A run of plain bytes is
  // led by its length less one, so 31 and 15 lead 32 and 16 bytes, and 1 + 32 + 1 + 16 makes the
  // 50.
  const raw = new Uint8Array(body.buffer);
  // plain runs of 32 and 16 bytes
  const packed = compressed ? [50, 0, 0, 0, 48, 0, 0, 0, 31, ...raw.subarray(0, 32), 15, ...raw.subarray(32)] : [...raw];
  return Uint8Array.from([...new TextEncoder().encode(head), ...packed]);
}

/**
 * Three columns by one row, four lines for the scanner, four for the matrix, then the points. The
 * first point is 0 0 0 and has to vanish although it carries an intensity.
 */
const PTX = `3\n1\n10 0 0\n1 0 0\n0 1 0\n0 0 1\n0 1 0 0\n-1 0 0 0\n0 0 1 0\n10 0 0 1\n0 0 0 0.5 0 0 0\n0 8.5 1 0.1 255 0 0\n1 0 0 0.9 0 0 9`;

// Every entry holds the same three points, so all share one expectation. Among the variants are
// decimal commas, a leading count, a header line with names, and LAS bytes under a text ending,
// where the content must win over the name.
test.each<[string, string | Uint8Array]>([
  ['points.las', lasFile(POINTS)],
  ['map.las', lasFile(POINTS, { format: 7, scale: 0.0005, offset: [1000, -2000, 5] })],
  ['scan.e57', e57File(POINTS)],
  ['text.ply', `ply\r\nformat ascii 1.0\r\nelement vertex 3\r\nproperty float x\r\nproperty float y\r\nproperty float z\r\nproperty uchar red\r\nproperty uchar green\r\nproperty uchar blue\r\nend_header\r\n${rows(plain)}`],
  ['little.ply', plyBytes(true)],
  ['big.ply', plyBytes(false)],
  ['bytes.pcd', pcdBytes(false)],
  ['packed.pcd', pcdBytes(true)],
  ['plain.xyz', rows(plain)],
  ['named.txt', `//X Y Z Intensity R G B\n${rows(({ x, y, z, rgb }) => `${x},${y},${z},7,${rgb!.join()}`)}`],
  ['counted.pts', `3\n${rows(({ x, y, z, rgb }) => `${x} ${y} ${z} -120 ${rgb!.join(' ')}`)}\n`],
  ['german.txt', rows(({ x, y, z, rgb }) => `${[x, y, z].map((value) => value.toFixed(3).replace('.', ',')).join(' ')} ${rgb!.join(' ')}`)],
  ['las-bytes.xyz', lasFile(POINTS)],
])('%s gives its points and colours', async (name, content) => {
  const { info, cloud } = await load(name, content);
  expect(pointsOf(cloud)).toEqual(WANTED);
  expect({ color: info.color, read: cloud.read }).toEqual({ color: true, read: 3 });
  // The corners mix values of different points: the least x comes from the first, the least y from
  // the second.
  expect([cloud.min, cloud.max].flat().map((value) => Math.round(value * 1000))).toEqual([1500, -3000, -125, 7001, 2250, 4000]);
});

test('a PTX scan stands where its matrix puts it, without the directions that met nothing', async () => {
  // The second point, 0 8.5 1, lands at x = 10 - 8.5 = 1.5, y = 0, z = 1; the third, 1 0 0, at x =
  // 10, y = 1, z = 0.
  const { cloud } = await load('scan.ptx', PTX);
  // a quarter turn about the vertical, then 10 m along x
  expect(pointsOf(cloud)).toEqual([
    [1500, 0, 1000, 255, 0, 0],
    [10000, 1000, 0, 0, 0, 9],
  ]);
});

test('an E57 scan is turned and moved by its pose', async () => {
  // A quaternion with w and z both at the root of one half is a quarter turn about the vertical,
  // which takes x, y to -y, x.
  const half = Math.SQRT1_2;
  const pose = `<pose><rotation><w>${half}</w><x>0</x><y>0</y><z>${half}</z></rotation><translation><x>100</x><y>0</y><z>5</z></translation></pose>`;
  // The first point, 0 -3 -2.5, must come out at 103 0 2.5.
  const many = Array.from({ length: 500 }, (_, at) => ({ x: at / 10, y: (at % 7) - 3, z: (at % 5) - 2.5 }));
  const { cloud } = await load('posed.e57', e57File(many, pose));
  // After the turn x takes only seven different values, so sorting by x would leave ties. Whole
  // points are therefore sorted as text on both sides.
  const wanted = many.map(({ x, y, z }) => [100 - y, x, z + 5].map((value) => Math.round(value * 1000)).join()).sort();
  expect(pointsOf(cloud).map((point) => point.slice(0, 3).join()).sort()).toEqual(wanted);
});

test('points far out on the map keep their millimetres', async () => {
  // Near 5.8 million a 32-bit float moves in steps of half a metre, so millimetres survive only
  // relative to a nearby origin.
  const far = POINTS.map(({ x, y, z }) => `${x + 3_456_000} ${y + 5_812_000} ${z}`);
  // An origin taken from this first point would be millions of metres away from the others.
  const { cloud } = await load('far.xyz', ['0 0 0', ...far].join('\n')); // a stray one comes first
  // The stray point has the smallest x, so slice(1) drops it.
  expect(pointsOf(cloud).slice(1).map(([x, y]) => [x - 3_456_000_000, y - 5_812_000_000])).toEqual(WANTED.map(([x, y]) => [x, y]));
});

describe('more points than the budget', () => {
  const line = Array.from({ length: 20_000 }, (_, at) => ({ x: at, y: 0, z: 0 }));

  test('are thinned evenly, and any first part of them is spread as well', async () => {
    // The budget of 10 is raised to the least one, 1000, so about one point in 20 is kept.
    const { cloud } = await load('long.las', lasFile(line, { format: 0 }), { budget: 10 }); // held to 1000
    expect(cloud.n).toBeGreaterThan(990);
    expect(cloud.n).toBeLessThanOrEqual(1000);
    // The count and the bounds must cover all points read, also those not kept: the last one lies
    // at 19,999.
    expect([cloud.read, cloud.max[0]]).toEqual([20_000, 19_999]);
    const xs = Array.from({ length: cloud.n }, (_, at) => cloud.pos[at * 3] + cloud.origin[0]);
    const gaps = xs.toSorted((a, b) => a - b).map((x, at, all) => x - (all[at - 1] ?? 0));
    // Twice the mean distance of 20, which leaves room for some unevenness but not for a hole.
    expect(Math.max(...gaps)).toBeLessThanOrEqual(40);
    // The first hundred stored points must reach all four quarters of the line, so that showing
    // only a first part still gives the whole shape.
    const first = xs.slice(0, 100);
    expect([0, 1, 2, 3].map((part) => first.some((x) => Math.floor(x / 5000) === part))).toEqual([true, true, true, true]);
  });

  test('also where the file has more of them than its size promised', async () => {
    // The long lines take 42 bytes and the short ones 6. By the length of the first lines the
    // 444,000 bytes promise about 10,600 points, but 62,000 are there.
    const text = `${'100000.000000 200000.000000 300000.000000\n'.repeat(2000)}${'1 2 3\n'.repeat(60_000)}`;
    const { cloud } = await load('dense.xyz', text, { budget: 4000 });
    expect(cloud.read).toBe(62_000);
    // The lower limit matters too: coping with the surplus must not throw away most of what the
    // budget allows.
    expect(cloud.n).toBeGreaterThan(1500);
    expect(cloud.n).toBeLessThanOrEqual(4000);
  });
});

test('the header of a LAS file tells its coordinate system and units', async () => {
  const wkt = 'PROJCS["ETRS89 / UTM zone 32N",GEOGCS["ETRS89",DATUM["x",SPHEROID["GRS 1980",6378137,298.257]],UNIT["degree",0.0174532925199433],AUTHORITY["EPSG","4258"]],UNIT["metre",1],AUTHORITY["EPSG","25832"]]';
  // Only the unit of length is replaced; the degree of the geographic part stays.
  const feet = wkt.replace('["metre",1]', '["US survey foot",0.3048006096012192]');
  const info = async (options: Parameters<typeof lasFile>[1]) => {
    const { code, unit, zUnit } = await readCloudInfo(fileOf('a.las', lasFile(POINTS, options)));
    return [code, unit, zUnit];
  };
  expect(await info({ wkt })).toEqual([25832, 'm', 'm']);
  // The two units differ, so a mix-up of plane and height would show, and the code must be that of
  // the plane system, not 5783.
  expect(await info({ wkt: `COMPD_CS["both",${feet},VERT_CS["height",VERT_DATUM["d",2005],UNIT["metre",1],AUTHORITY["EPSG","5783"]]]` })).toEqual([25832, 'ftUS', 'm']);
  // model type 1 (projected), system 2263, its unit the US survey foot, heights in feet
  expect(await info({ keys: [1, 1, 0, 4, 1024, 0, 1, 1, 3072, 0, 1, 2263, 3076, 0, 1, 9003, 4099, 0, 1, 9002] })).toEqual([2263, 'ftUS', 'ft']);
});

// Each entry fails for its own reason: an unknown ending, a native format, text without points,
// LAS and E57 files cut short, and a PLY whose vertices have no z, which is refused whatever count
// it states.
test.each([
  ['notes.docx', 'hello', 'pc.not_cloud'],
  ['room.rcp', 'x', 'pc.native.short'],
  ['empty.xyz', 'nothing here\n', 'pc.empty'],
  ['cut.las', lasFile(POINTS).subarray(0, 200), 'pc.broken'],
  ['cut.e57', e57File(POINTS).subarray(0, 500), 'pc.broken'],
  ['lies.ply', 'ply\nformat ascii 1.0\nelement vertex 99999999999\nproperty float x\nend_header\n1', 'pc.broken'],
])('%s is refused in words', async (name, content, key) => {
  // Compares the key alone, so the wording shown to users can change freely.
  await expect(load(name, content)).rejects.toMatchObject({ key });
});

test('a LAZ file gives its points, and none where they can’t be right', async () => {
  const packed = async (las: Uint8Array) => new Uint8Array(await lazOf(las as Uint8Array<ArrayBuffer>).arrayBuffer());
  const las = lasFile(POINTS);
  expect(pointsOf((await load('a.laz', await packed(las))).cloud)).toEqual(WANTED);
  // Byte 179 of a LAS header holds the greatest x. The patch has to follow the first load, which
  // needs the header intact, and then contradicts the point at 7.001.
  new DataView(las.buffer).setFloat64(179, 5, true); // the header says that x ends at 5
  await expect(load('a.laz', await packed(las))).rejects.toMatchObject({ key: 'pc.laz.wrong' });
});

test('a cancelled reading stops', async () => {
  // The signal is aborted before the reading starts. The error must arrive under its own name and
  // not be turned into a refusal for a damaged file.
  await expect(load('a.las', lasFile(POINTS), { signal: AbortSignal.abort() })).rejects.toMatchObject({ name: 'AbortError' });
});

test('a kind is known by the first bytes, then by the name', () => {
  const bytes = (text: string) => new TextEncoder().encode(text);
  expect(sniffCloud('a.xyz', bytes('LASF....'))).toBe('las');
  // A PLY file needs a line end right after `ply`, so this text falls back to its ending.
  expect(sniffCloud('a.txt', bytes('ply with a blank'))).toBe('xyz');
  expect(sniffCloud('a.bin', bytes('ply\rformat'))).toBe('ply');
  expect(sniffCloud('a.bin')).toBe(null);
});

test('lines stay whole where a piece of the file ends within them', async () => {
  // The cuts fall where they are meant to only while this equals the size of the pieces in which
  // eachLine reads.
  const piece = 4 * 1024 ** 2;
  const first = `${'a'.repeat(piece - 2)}ä`; // its two bytes end the piece
  const split = `${'b'.repeat(piece - 1)}\r\nlast ä`; // so that the line end is cut in two
  const lines: string[] = [];
  await eachLine(fileOf('a', `${first}${split}`), 0, (line) => void lines.push(line));
  // The first line has piece - 1 characters up to the ä, which is two bytes but one character, and
  // piece - 1 more: 2 * piece - 2 in all.
  expect(lines.map((line) => [line.length, line.slice(-1)])).toEqual([[2 * piece - 2, 'b'], [6, 'ä']]);
});

/**
 * With one character for each byte, a binary file can be changed by replacing text in it.
 */
const text = (bytes: Uint8Array) => new TextDecoder('latin1').decode(bytes);
const bytesOfText = (content: string) => Uint8Array.from(content, (sign) => sign.charCodeAt(0));
/**
 * The count is the first 9 in this text, which lets a test put another one in with a plain
 * replace.
 */
const PLY_XYZ = 'element vertex 9\nproperty float x\nproperty float y\nproperty float z\nend_header\n';
/**
 * An E57 integer whose minimum equals its maximum takes no bits, as with 1 and 1 here. The amount
 * of data then sets no limit to the number of records stated.
 */
const still = text(e57File(POINTS)).replace('type="Float"', 'type="Integer" minimum="1" maximum="1"').replaceAll('maximum="50000"', 'maximum="-50000"').replaceAll('maximum="255"', 'maximum="0"');
const nowhere = lasFile(POINTS);
// Byte 131 of a LAS header holds the scale of x, without which no x can be worked out.
new DataView(nowhere.buffer).setFloat64(131, NaN, true);

// Files whose stated sizes can't be believed. In the endless element each 0x7f is a count of 127,
// so a row takes 128 bytes and the 200 run out in the second one; a loop over all stated rows
// would hardly end.
test.each<[string, string | Uint8Array, string]>([
  ['points-without-values.e57', bytesOfText(still.replace('recordCount="3"', 'recordCount="9"')), 'pc.broken'], // as many as it likes to state
  ['endless-element.ply', `ply\nformat binary_little_endian 1.0\nelement camera 99999999999999\nproperty list char char v\n${PLY_XYZ}${'\x7f'.repeat(200)}`, 'pc.empty'],
  ['wide.pcd', '# .PCD\nFIELDS x y z a\nSIZE 4 4 4 4\nCOUNT 1 1 1 99999999999\nPOINTS 1\nDATA ascii\n1 2 3 4\n', 'pc.broken'],
  ['no-lines.xyz', '1'.repeat(20 * 1024 ** 2), 'pc.broken'],
  ['no-scale.las', nowhere, 'pc.broken'],
  ['elsewhere.e57', text(e57File(POINTS)).replace('fileOffset="48"', 'fileOffset="NaN"'), 'pc.broken'],
])('%s is refused at once', async (name, content, key) => {
  await expect(load(name, content)).rejects.toMatchObject({ key });
});

// Each file loses its last point, the LAS one by only 5 bytes, and the other two must still load.
// The PLY body keeps 43 bytes, which rounds up to 3 rows of 19, so its shortage shows only once
// the scan has read 2.
test.each<[string, Uint8Array]>([['cut.las', lasFile(POINTS).subarray(0, -5)], ['cut.ply', plyBytes(true).subarray(0, -19)], ['cut.pcd', pcdBytes(false).subarray(0, -16)]])('%s says that points are missing', async (name, bytes) => {
  const { cloud } = await load(name, bytes);
  expect([cloud.n, cloud.notes]).toEqual([2, [{ key: 'pc.cut' }]]);
});

test('absurd coordinates are left out, and a broken count keeps all points', async () => {
  // With a count of 3.5 the scan goes on after the third line and stops after the fourth, so 7 8 9
  // is still read. The point at 1e300 is read but not kept.
  const { cloud } = await load('a.ply', `ply\nformat ascii 1.0\n${PLY_XYZ.replace('9', '3.5')}1 2 3\n1e300 0 0\n4 5 6\n7 8 9\n`);
  expect(pointsOf(cloud)).toEqual([[1000, 2000, 3000], [4000, 5000, 6000], [7000, 8000, 9000]]);
});

// Whole numbers up to 65535 pass unchanged, fractions are spread over the full range, and equal
// fractions have no range to spread and give 0.
test('intensities are taken as they are or stretched', () => {
  expect([...intensities([0, 100, 65535], 3)]).toEqual([0, 100, 65535]);
  expect([...intensities([0.2, 0.4], 2)]).toEqual([0, 65535]);
  expect([...intensities([7.5, 7.5], 2)]).toEqual([0, 0]);
});

test('colours by class, by intensity and by a tilted height', async () => {
  const { cloud } = await load('a.las', lasFile([{ x: 0, y: 0, z: 0, code: 2, intensity: 10 }, { x: 9, y: 0, z: 0, code: 250, intensity: 900 }], { format: 6 }));
  // The stored order isn't fixed, so the left point is looked up by its x; the other one then
  // starts at 3 - at.
  const at = cloud.pos[0] < cloud.pos[3] ? 0 : 3; // of the left point
  expect([...colorize(cloud, 'class')].slice(3 - at, 6 - at)).toEqual([200, 200, 200]);
  expect([...colorize(cloud, 'intensity')].slice(at, at + 3)).toEqual([40, 40, 40]);
  // Without intensities the colouring falls back to height.
  const level = colorize({ ...cloud, inten: undefined }, 'intensity');
  expect(level[0]).toBe(level[3]); // by height, and both lie as high
  const tilted = colorize(cloud, 'height', { up: [1, 0, 0] });
  // With up along x the left point is the low one, and low points have more blue. Both indices
  // point at the blue channel.
  expect(tilted[at + 2]).toBeGreaterThan(tilted[5 - at]);
});

test('the nearest point on the screen, when one is near enough', () => {
  // With the origin added the points stand at x 100, 105 and 109, and the last has no place on the
  // screen.
  const cloud = { n: 3, pos: Float32Array.of(0, 0, 0, 5, 0, 0, 9, 0, 0), origin: [100, 0, 0] as [number, number, number] };
  const toScreen = (x: number, y: number) => (x > 108 ? null : { x, y });
  // From 104 the second point is 1 away, near enough for a reach of 2 but not for 0.5. The last
  // call looks only at points 0 and 2, and finds 0 at a distance of 4.
  expect(nearestOnScreen(cloud, null, toScreen, 104, 0, 2)).toBe(1);
  expect(nearestOnScreen(cloud, null, toScreen, 104, 0, 0.5)).toBe(-1);
  expect(nearestOnScreen(cloud, [0, 2], toScreen, 104, 0, 5)).toBe(0);
});
