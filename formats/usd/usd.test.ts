/*
 * Runs the builder, the writers and the readers against each other. Layers go through the binary
 * form and back and are compared as text or spec by spec, while blocks and lists of numbers are
 * packed and then unpacked by the reader's own `unpack`. Fixed expectations pin down the text
 * form, the names, the coded bytes and the package's headers, so that a writer and a reader that
 * are wrong in the same way don't pass unnoticed there. `scene` supplies a fresh layer to the
 * tests that need varied values.
 */
import { isDeepStrictEqual } from 'node:util';
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { runThrough } from '../../base/slices';
import { UsdBuilder } from './builder';
import { encodeInts } from './integers';
import { Layer } from './layer';
import { lz4Table, packChunks } from './lz4';
import { readUsdc, unpack } from './read-usdc';
import { V, valueOf } from './values';
import { doubleText, floatText, formatValue, writeUsda } from './write-usda';
import { writeUsdc } from './write-usdc';
import { crc32, writeUsdz } from './write-usdz';

/// A scene with every kind of value that the writers know.
function scene(): Layer {
  const builder = new UsdBuilder({ source: 'C:\\models\\tower.ifc', appVersion: '1.0 "beta"' });
  const group = builder.group(builder.root, 'Level 1', { displayName: 'Level 1', purpose: 'guide' });
  // 0.1 has no exact single-precision form, so a matrix cut to 32 bits would come back changed.
  builder.setMatrix(group, [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 500000.25, 0.1, -3, 1]);
  const mesh = builder.prim(group, 'Level 1', 'Mesh');
  // Most neighbours differ by 3, while every seventh number leaps far away: from 18 to -490000 at
  // index 7. The list thus needs both the common difference and differences of 32 bits.
  builder.attr(mesh, 'faceVertexIndices', 'int[]', Int32Array.from({ length: 300 }, (_, i) => (i % 7 ? i * 3 : -70_000 * i)));
  builder.attr(mesh, 'faceVertexCounts', 'int[]', [3, 3]);
  builder.attr(mesh, 'points', 'point3f[]', [0, 0, 0, 1.5, 0, 0, 0, 0.1, 0], { fields: { interpolation: V('token', 'vertex') } });
  const typed = (name: string, ...value: Parameters<typeof valueOf>) => builder.attr(mesh, `ifc:${name}`, value[0], value[1], { custom: true, uniform: true });
  typed('text', 'string', 'Größe\n"2"');
  typed('count', 'int', -5);
  // 0.5 is exact in single precision and 0.1 isn't, so the pair shows whether a double is
  // shortened only where nothing is lost.
  typed('half', 'double', 0.5);
  typed('tenth', 'double', 0.1);
  typed('yes', 'bool', true);
  typed('names', 'string[]', ['a', 'b']);
  typed('states', 'token[]', []);
  typed('widths', 'double[]', [0.1, 2]);
  // A dictionary inside another makes the reader leave the outer one and find its way back.
  const unit = V('dictionary', new Map([['unit', V('string', 'm')], ['inner', V('dictionary', new Map([['7', V('double', 0.1)]]))]]));
  builder.attr(mesh, 'ifc:length', 'double', 2.5, { custom: true, fields: { customData: unit } });
  builder.bind(mesh, builder.material('Color_808080', { base_color: [0.2, 0.2, 0.2] }));
  return builder.layer;
}

test('a binary layer says the same as the layer it was written from', () => {
  const layer = scene();
  const read = readUsdc(writeUsdc(layer));
  // Arrays are compared in order, so this also holds the specs to the sequence in which they were
  // added.
  expect([...read.specs.keys()]).toEqual([...layer.specs.keys()]);
  expect(writeUsda(read)).toBe(writeUsda(layer));
  // The builder was given a whole path; only the file's name may appear in the layer.
  expect(writeUsda(read)).toContain('string source = "tower.ifc"');
});

test('a layer with thousands of prims, of names and of values', () => {
  const builder = new UsdBuilder();
  for (let i = 0; i < 8000; i++) {
    // Only 300 names for 8000 prims, so each is asked for 26 or 27 times and has to be made
    // unique.
    const prim = builder.prim(builder.root, `Wall ${i % 300}`, 'Xform');
    builder.attr(prim, 'ifc:width', 'double', i / 10, { custom: true });
    // The first prim gets 1 / 0, so an infinite value makes the trip too.
    builder.attr(prim, 'ifc:sizes', 'double[]', [i, 1 / i]);
  }
  const { layer } = builder;
  const read = readUsdc(writeUsdc(layer));
  expect(read.specs.size).toBe(layer.specs.size);
  // Collects the specs that differ instead of expecting each one, so a failure lists just those.
  // The walk covers only the written layer; the sizes compared before it rule out extra specs in
  // the one read back.
  const wrong = [...layer.specs].filter(([path, { type, fields }]) => {
    const own = read.specs.get(path);
    return own?.type !== type || Object.keys(fields).some((name) => !isDeepStrictEqual(own.fields[name], fields[name]));
  });
  expect(wrong).toEqual([]);
});

test('the text of a layer', () => {
  const builder = new UsdBuilder();
  // The name begins with a digit and holds a space and a colon, none of which a path allows there:
  // it becomes _2_walls__north, while the display name keeps the original.
  const wall = builder.prim(builder.root, '2 walls: north', 'Xform', { kind: 'component', displayName: '2 walls: north' });
  builder.attr(wall, 'ifc:width', 'double', 0.3, { custom: true, uniform: true, fields: { customData: V('dictionary', new Map([['unit', V('string', 'm')]])) } });
  // No material was made at this path. The binding is written all the same, together with the
  // schema it needs.
  builder.bind(wall, '/World/Looks/Red');
  expect(writeUsda(builder.layer)).toBe(`#usda 1.0
(
    defaultPrim = "World"
    metersPerUnit = 1
    upAxis = "Z"
    customLayerData = {
        dictionary orvane = {
            string app = "Orvane"
            string convention = "orvane-usd-1"
        }
    }
)

def Xform "World" (
    kind = "assembly"
)
{
    def Xform "_2_walls__north" (
        kind = "component"
        displayName = "2 walls: north"
        prepend apiSchemas = ["MaterialBindingAPI"]
    )
    {
        custom uniform double ifc:width = 0.3 (
            customData = {
                string unit = "m"
            }
        )
        rel material:binding = </World/Looks/Red>
    }
}
`);
});

test.each([
  [0.1, '0.1'], [1 / 3, '0.33333334'], [16_777_216, '16777216'], [1e21, '1e21'], [1.5e-7, '1.5e-7'], [-0, '-0'], [NaN, 'nan'], [-Infinity, '-inf'], [123456.789, '123456.79'],
])('%s in single precision is written %s', (value, text) => {
  expect(floatText(value)).toBe(text);
  // `Number` can't read "nan" or "-inf", so these are compared as text only. `toBe` tells -0 from
  // 0, so the sign of zero counts.
  if (Number.isFinite(value)) expect(Math.fround(Number(text))).toBe(Math.fround(value));
});

test('single-precision numbers of all sizes read back the same', () => {
  const bits = new Uint32Array(1);
  const float = new Float32Array(bits.buffer);
  const wrong: number[] = [];
  for (let i = 0; i < 20_000; i++) {
    // Both arrays share the same four bytes, so writing the bits sets the float. Multiplying by an
    // odd number modulo 2 ** 32 gives a different pattern for each `i`, spread over all exponents;
    // patterns that are NaN or infinite are skipped.
    bits[0] = Math.imul(i, 0x9e3779b1);
    if (Number.isFinite(float[0]) && Math.fround(Number(floatText(float[0]))) !== float[0]) wrong.push(float[0]);
  }
  expect(wrong).toEqual([]);
});

test('values as text', () => {
  expect(doubleText(0.1)).toBe('0.1');
  expect(formatValue(valueOf('matrix4d', [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]))).toBe('( (1, 0, 0, 0), (0, 1, 0, 0), (0, 0, 1, 0), (0, 0, 0, 1) )');
  // The flat list is grouped by threes, and 0.1 appears in its short single-precision form, not as
  // 0.10000000149.
  expect(formatValue(valueOf('point3f[]', [0.1, 0, 1, 2, 3, 4]))).toBe('[(0.1, 0, 1), (2, 3, 4)]');
  expect(formatValue(V('string', 'a\\b\u0007'))).toBe('"a\\\\b\\x07"');
});

test('blocks of any kind unpack to what they were', () => {
  const table = lz4Table();
  const random = Uint8Array.from({ length: 100_000 }, (_, i) => Math.imul(i, 0x9e3779b1) >>> 24);
  // With 12 bytes the search for matches doesn't run at all, with 13 it runs once. The zeros give
  // one long match that overlaps itself. In the last block the first 300 bytes come again at once,
  // within reach, and then 70,000 bytes later, beyond the 65,535 that an offset can tell.
  const blocks = [[], [1], Array(12).fill(7), Array(13).fill(7), Array(70_000).fill(0), random, [...random.subarray(0, 300), ...random.subarray(0, 70_000), ...random.subarray(0, 300)]];
  for (const block of blocks) {
    const source = Uint8Array.from(block);
    // The same table serves every block in turn, so entries left by one must not mislead the next.
    const packed = runThrough(packChunks(source, table));
    expect(Buffer.compare(unpack(packed, source.length, true), source)).toBe(0);
  }
  // One literal, then a match of 69,994 bytes, whose length takes 275 further bytes; with the five
  // last literals it comes to 286.
  expect(runThrough(packChunks(new Uint8Array(70_000), table)).length).toBeLessThan(300);
});

test('a list of whole numbers is coded by its differences', () => {
  // 100 is only an upper limit here; the block holds 13 bytes.
  const coded = unpack(runThrough(encodeInts([123, 124, 125, 100125, 100125, 100126, 100126], lz4Table())), 100);
  // the common difference 1, the codes 1 0 0 3 and 1 0 1 from the lowest bits up, then 123, 100000, 0 and 0
  expect([...coded]).toEqual([1, 0, 0, 0, 0b11000001, 0b010001, 123, 0xa0, 0x86, 0x01, 0x00, 0, 0]);
});

test('names are valid and unique under their parent', () => {
  const builder = new UsdBuilder();
  // The third name is already taken by the second prim and becomes Wall_1_1; the fourth then finds
  // Wall_1 in use and gets Wall_2. An empty name still yields an underscore.
  const names = ['Wall', 'Wall', 'Wall_1', 'Wall', '', 'Tür: 1'].map((name) => builder.prim(builder.root, name, 'Xform').replace('/World/', ''));
  expect(names).toEqual(['Wall', 'Wall_1', 'Wall_1_1', 'Wall_2', '_', 'T_r__1']);
});

test('a package stores its files at multiples of 64 bytes', () => {
  // Öl.png has 6 characters but 7 bytes in UTF-8, so padding that counted characters would miss
  // the boundary.
  const files = { 'scene.usdc': writeUsdc(scene()), 'a.png': Uint8Array.of(1, 2, 3), 'Öl.png': new Uint8Array(5000) };
  const archive = writeUsdz(Object.entries(files).map(([name, bytes]) => ({ name, parts: [bytes] })));
  expect(unzipSync(archive)).toEqual(files);
  const view = new DataView(archive.buffer);
  let at = 0;
  for (const bytes of Object.values(files)) {
    expect(view.getUint32(at, true)).toBe(0x04034b50);
    expect(view.getUint16(at + 8, true)).toBe(0); // stored
    expect(view.getUint32(at + 14, true)).toBe(crc32(bytes));
    // A local header has 30 fixed bytes, then the name and the extra field, whose lengths stand at
    // 26 and 28. The next header must follow the data directly, or its signature isn't found on
    // the next round.
    const start = at + 30 + view.getUint16(at + 26, true) + view.getUint16(at + 28, true);
    expect(start % 64).toBe(0);
    at = start + bytes.length;
  }
  // The well-known check value of CRC-32, which ties the function to the standard and not just to
  // the writer that uses it.
  expect(crc32(new TextEncoder().encode('123456789'))).toBe(0xcbf43926);
});
