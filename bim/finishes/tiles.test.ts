/*
 * Checks the arithmetic of finishes with small figures that can be followed by hand: tiles set out
 * on a rectangle, materials to buy, paint, and casings round doors. The helpers make a rectangle
 * from its bounds along s and v, and a layout from defaults that a test overrides in part. No
 * building is opened, since these functions work on plain values.
 */
import { expect, test } from 'vitest';
import { casingsOf, cleanCoat, COAT_DEFAULTS, fewestCans, paintOf } from './paint';
import { segmentInside, setOut, startOrigin, subtract, tileMaterials, type FaceRect, type Setout } from './tiles';

const rect = (s0: number, s1: number, v0: number, v1: number): FaceRect => ({ s0, s1, v0, v1 });
const setout = (more: Partial<Setout>): Setout => ({ start: { kind: 'corner' }, direction: 'horizontal', pattern: 'grid', shift: 0.5, ...more });
const tile = { w: 200, h: 100, joint: 0 };

test('holes are taken out of a rectangle', () => {
  // A hole in the middle leaves four pieces round it. One that reaches past the edges counts only
  // where it overlaps, and one that lies outside changes nothing.
  expect(subtract(rect(0, 10, 0, 10), [rect(4, 6, 4, 6)])).toHaveLength(4);
  expect(subtract(rect(0, 10, 0, 10), [rect(-1, 5, -1, 11)])).toEqual([rect(5, 10, 0, 10)]);
  expect(subtract(rect(0, 10, 0, 10), [rect(20, 30, 0, 10)])).toEqual([rect(0, 10, 0, 10)]);
});

// On a surface from 100 to 1100 and 0 to 600, the top right corner gives 1100 - 200 and 600 - 100,
// and the centre puts the middle of a tile at (600, 300). An opening that is not found falls back
// to the corner.
test.each([
  [{ kind: 'corner' }, [100, 0]],
  [{ kind: 'corner', corner: 'tr' }, [900, 500]],
  [{ kind: 'centre' }, [500, 250]],
  [{ kind: 'opening', opening: 'door', edge: 'left' }, [200, 0]],
  [{ kind: 'opening', opening: 'door', edge: 'top' }, [100, 350]],
  [{ kind: 'opening', opening: 'gone' }, [100, 0]],
  [{ kind: 'point', s: 7, v: 8 }, [7, 8]],
] as const)('tiles that start at %j begin at %j', (start, at) => {
  const { s, v } = startOrigin(rect(100, 1100, 0, 600), tile, setout({ start }), new Map([['door', rect(400, 700, 0, 350)]]));
  expect([s, v]).toEqual(at);
});

test('whole and cut tiles, and the joints between them, counted by hand', () => {
  // five and a half tiles wide, four high
  const grid = setOut(rect(0, 1100, 0, 400), [], tile);
  // Five whole columns of four tiles and one column of halves. Joints are counted between tiles
  // only, so the outer edges add nothing.
  expect([grid.whole, grid.cut, grid.tiles, grid.joints]).toEqual([20, 4, 24, 5 * 400 + 3 * 1100]);
  // Two halves come out of one tile when offcuts are used, so the four cut ones take two more
  // tiles.
  expect(setOut(rect(0, 1100, 0, 400), [], { ...tile, offcuts: true }).tiles).toBe(22);
  const bond = setOut(rect(0, 1000, 0, 400), [], tile, setout({ pattern: 'brick' }));
  // Two rows have five whole tiles; the two shifted by half have four and a half tile at either
  // end.
  expect([bond.whole, bond.cut]).toEqual([2 * 5 + 2 * 4, 4]);
  // a hole of one whole tile and a half
  const hole = setOut(rect(0, 1000, 0, 400), [rect(200, 500, 100, 200)], tile);
  // Of twenty tiles one falls wholly in the hole and one is halved. The joints lose 100 twice, at
  // s = 200 and 400, and 300 twice, along the lower and upper edge of the hole.
  expect([hole.whole, hole.cut, hole.area]).toEqual([18, 1, 400_000 - 30_000]);
  // none in the hole, nor where tiles end at it
  expect(hole.joints).toBe(4 * 400 + 3 * 1000 - 100 - 100 - 300 - 300);
  const up = setOut(rect(0, 400, 0, 1000), [], { w: 100, h: 200, joint: 0 }, setout({ direction: 'vertical', pattern: 'brick' }));
  expect([up.whole, up.cut]).toEqual([18, 4]);
  const slanted = setOut(rect(0, 1000, 0, 1000), [rect(0, 300, 0, 300)], { w: 100, h: 100, joint: 0 }, setout({ pattern: 'diagonal' }));
  // The pieces must add up to the surface less the hole, 1 000 000 - 90 000, however the slanted
  // tiles are cut. Rounding takes up the fractions of those cuts.
  expect(Math.round(slanted.area)).toBe(910_000);
});

test('a line lies on a surface as far as it is inside', () => {
  const rings = [[[0, 0], [10, 0], [10, 10], [0, 10]], [[4, 4], [6, 4], [6, 6], [4, 6]]] as [number, number][][];
  // The results are shares of the line, not lengths. Of its 20 units the first 10 lie outside, and
  // the hole from x = 4 to 6 takes out 0.7 to 0.8.
  expect(segmentInside(rings, [-10, 5], [10, 5])).toEqual([[0.5, 0.7], [0.8, 1]]);
});

test('what is bought', () => {
  const materials = tileMaterials({ joints: 100_000, area: 10e6, whole: 500, cut: 20 }, { w: 200, h: 100, joint: 3 }, 8);
  // Grout is 100 000 × 3 × 8 = 2 400 000 cubic millimetres, or 2.4 litres. A cut tile counts for
  // spacers like a whole one: 500 + 20.
  expect(materials).toMatchObject({ grout: 2.4, adhesive: 40, spacers: 520, estimated: true });
  expect(materials.groutKg).toBeCloseTo(4.08);
  const cans = (litres: number, ...sizes: number[]) => fewestCans(litres, sizes).map(({ size, count }) => `${count}×${size}`).join(' ');
  // Cans must hold at least the amount asked for: 7 litres take 7.5, and a trace above 5 already
  // takes a second can.
  expect([cans(7, 5, 2.5, 1), cans(2.5, 5, 2.5, 1), cans(61, 5), cans(5, 5), cans(5.0000001, 5)]).toEqual(['1×5 1×2.5', '1×2.5', '13×5', '1×5', '2×5']);
  expect(cleanCoat({ coats: 0 })).toBeNull();
  expect(cleanCoat({ cans: [5, 1, 5] })!.cans).toEqual([1, 5]);
  expect(paintOf(20e6, { ...COAT_DEFAULTS, waste: 0 })).toEqual({ area: 20e6, litres: 4, primer: 0 });
});

test('a door is cased on both sides of an inner wall', () => {
  const door = { id: 1, kind: 'door' as const, mark: '', storey: 1, width: 900, height: 2100, wall: 100.4, exterior: false };
  const { rows, cuts, pieces } = casingsOf([door], { width: 70, frame: 100 });
  // One side measures 2 × 2170 + 900 = 5240, while its head is cut at 900 + 2 × 70 = 1040. The
  // wall is only 0.4 thicker than the frame, which calls for no jamb.
  expect(rows[0]).toMatchObject({ sides: 2, length: 10_480, jamb: null });
  expect(cuts.sort((a, b) => a - b)).toEqual([1040, 1040, 2170, 2170, 2170, 2170]);
  expect(pieces).toBe(5);
  // An outer wall is cased on one side. The jamb fills 250 - 100 = 150 and runs up both sides and
  // across, 2 × 2100 + 900 = 5100.
  expect(casingsOf([{ ...door, wall: 250, exterior: true }], {}).rows[0]).toMatchObject({ sides: 1, jamb: { length: 5100, width: 150 } });
  expect(casingsOf([door], null).rows).toEqual([]);
});
