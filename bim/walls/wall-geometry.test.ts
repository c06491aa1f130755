/*
 * Checks wall geometry with numbers worked out by hand, mostly on plain objects without a model.
 * Places and openings are tested as round trips, so a slip in one direction shows up against the
 * other. The taper cases share one wall, and the layer, corner and face cases build their own
 * input. Only the last test opens a model, writes curves into it and searches the saved text.
 */
import { describe, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { randomFrom } from '../../base/random';
import { HOUSE, openIfc, savedText } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { arcAxisCurve, profileCurve } from './arc-curves';
import { layerBands, wallEndAt } from './joins';
import { meetFaces } from './faces';
import { cleanTaper, facesAt, freeFacePoints, layersAtEnds, normalAtEnd, taperPart } from './taper';
import type { Wall, WallLayer, WallPlan } from './wall';
import { hostFrame, hostOffset, openingCut, wallGeom } from './wall-geometry';

/**
 * The left face stays at 125, half the mean thickness, and the right one runs from 125 - 200 = -75
 * to 125 - 300 = -175.
 */
const WALL: WallPlan = { a: [0, 0], b: [4000, 0], t: 250, ts: 200, te: 300, fix: 'left' };

describe('places along walls', () => {
  test.each([0, 0.5, -0.5, 1.3, -2])('station and offset lead back, with bulge %d', (bulge) => {
    const g = wallGeom({ a: [100, 200], b: [3100, 900], bulge });
    const random = randomFrom(4);
    for (let i = 0; i < 50; i++) {
      // Offsets stay within 150 mm of the axis. On an arc, an offset past the centre would come
      // back as another station.
      const [s, off] = [random() * g.L, (random() - 0.5) * 300];
      const place = g.param(g.at(s, off));
      expect([place.s, place.off]).toEqual([expect.closeTo(s, 6), expect.closeTo(off, 6)]);
    }
    // Stations before the start must come back negative. On an arc, 50 mm before the start is
    // first measured as nearly a whole turn, and `param` takes that turn off because the start is
    // the nearer end.
    expect(g.param(g.at(-50)).s).toBeCloseTo(-50, 6);
    expect(g.param(g.at(g.L + 50)).s).toBeCloseTo(g.L + 50, 6);
  });

  test.each([{ bulge: 0 }, { bulge: 0.6 }, { bulge: -0.6 }])('an opening is found again where its frame stands: %o', (more) => {
    // Without end thicknesses the wall is even. The straight case just returns x, while the curved
    // ones go through the tangent at the opening's middle, station 1200 + 450 = 1650.
    const wall = { ...WALL, ts: undefined, te: undefined, ...more };
    expect(hostOffset(wall, hostFrame(wall, 1200, 900), 900)).toBeCloseTo(1200, 6);
  });

  test('on a tapered wall an opening stands midway between the faces', () => {
    expect(hostFrame(WALL, 1550, 900)).toEqual({ x: 1550, y: 0, ang: 0 }); // 250 mm thick there, from 125 to -125
    // The middle is at 3550 + 225 = 3775, where the wall is 200 + 100 * 3775 / 4000 = 294.375
    // thick.
    expect(hostFrame(WALL, 3550, 450).y).toBeCloseTo((125 + (125 - 294.375)) / 2, 6);
  });

  test('a cut through a curved wall clears its outer face', () => {
    const wall: WallPlan = { a: [0, 0], b: [4000, 0], t: 200, bulge: 0.5 };
    const g = wallGeom(wall);
    const cut = openingCut(wall, { offset: 1000, width: 900 })!;
    const half = 900 / g.arc!.R / 2;
    // the outer corners lie on the circle 110 mm outside the axis, pushed out by 1 / cos(half)
    expect(cut.map(([, y]) => Math.round(y * 100) / 100)[0]).toBe(Math.round((g.arc!.R - (g.arc!.R + 110)) * 100) / 100);
    // Wider than the opening's 900, which is measured along the axis. The straight outer edge
    // touches the 110 mm circle at its middle, so it stays 10 mm clear of the face.
    expect(cut[1][0] - cut[0][0]).toBeCloseTo(2 * ((g.arc!.R + 110) / Math.cos(half)) * Math.sin(half), 6);
    expect(openingCut(WALL, { offset: 0, width: 900 })).toBeNull();
  });

  test('faces meet nearest to a point, or not at all', () => {
    const circle = { c: [0, 0] as Point, r: 100 };
    expect(meetFaces({ p: [0, 60], d: [1, 0] }, circle, [90, 60])).toEqual([80, 60]);
    expect(meetFaces({ p: [0, 101], d: [1, 0] }, circle, [0, 0])).toBeNull();
    // These circles cross twice, above and below the x axis, and the point at y = -9 picks the
    // lower crossing. Identical circles have no single meeting, hence the null below.
    expect(meetFaces(circle, { c: [120, 0], r: 50 }, [0, -9])?.[1]).toBeLessThan(0);
    expect(meetFaces(circle, circle, [0, 0])).toBeNull();
  });
});

describe('tapered walls', () => {
  // Thicknesses are rounded to 0.1 mm before they are compared, so 200.02 and 200.04 both become
  // 200 and leave no taper.
  test.each([
    [{ ts: 200 }, { error: 'wall.taper.err.number' }],
    [{}, null],
    [{ ts: 200.04, te: 200.06 }, { ts: 200, te: 200.1, fix: 'left' }],
    [{ ts: 200.02, te: 200.04 }, null],
    [{ ts: 5, te: 200 }, { error: 'wall.taper.err.min' }],
    [{ ts: 200, te: 9000 }, { error: 'wall.taper.err.max' }],
    [{ ts: 200, te: 300, fix: 'right' }, { ts: 200, te: 300, fix: 'right' }],
  ])('%o', (raw, taper) => expect(cleanTaper(raw)).toEqual(taper));

  test('the fixed face is straight, the free one slants', () => {
    // Stations beyond the ends take the thickness of the nearer end.
    expect([-9, 0, 4000, 9000].map((s) => facesAt(WALL, s))).toEqual([{ yl: 125, yr: -75 }, { yl: 125, yr: -75 }, { yl: 125, yr: -175 }, { yl: 125, yr: -175 }]);
    expect(freeFacePoints(WALL)).toEqual({ a: [0, -75], b: [4000, -175], fix: 'left' });
    expect(normalAtEnd(WALL, 'b')).toEqual({ o: [4000, 125], d: [expect.closeTo(0), -1], fix: 'left' });
  });

  test('a part of one has its own thicknesses, and its axis beside the whole one\'s', () => {
    // The part is 225 thick on average and keeps the fixed face at 125, so its axis lies at 125 -
    // 112.5 = 12.5.
    expect(taperPart(WALL, 0, 2000)).toEqual({ ts: 200, te: 250, t: 225, shift: 12.5 });
    expect(taperPart(WALL, 2000, 4000)).toEqual({ ts: 250, te: 300, t: 275, shift: -12.5 });
  });

  test('one layer takes up the difference', () => {
    const layers: WallLayer[] = [{ kind: 'material', t: 50 }, { kind: 'material', t: 100, core: true }, { kind: 'cavity', t: 40 }];
    // The other layers take 50 + 40 = 90, so the core gets 110 and 210. At 95 only 5 would be left
    // for it, which gives null.
    expect(layersAtEnds(layers, 200, 300)).toMatchObject({ a: [{ t: 50 }, { t: 110 }, { t: 40 }], b: [{ t: 50 }, { t: 210 }, { t: 40 }] });
    expect(layersAtEnds(layers, 95, 300)).toBeNull();
  });
});

test('layers as bands along the axis', () => {
  const layers: WallLayer[] = [{ kind: 'material', t: 100 }, { kind: 'material', t: 50 }, { kind: 'material', t: 0 }];
  const bands = (side: 'left' | 'right') => layerBands(layers, side).map(({ index, lo, hi }) => [index, lo, hi]);
  // Bands run from the lowest offset up, so with the first layer on the left it comes last. The
  // layer without thickness gets no band.
  expect(bands('left')).toEqual([[1, -75, -25], [0, -25, 75]]);
  expect(bands('right')).toEqual([[0, -75, 25], [1, 25, 75]]);
});

test('at a corner the wall under the pointer decides which end is meant', () => {
  const walls = [{ guid: 'A', a: [0, 0], b: [1000, 0] }, { guid: 'B', a: [1000, 0], b: [1000, 900] }] as Wall[];
  // Both walls have an end at this corner. The pointer is 4 mm from the axis of A but 10 mm from
  // that of B.
  expect(wallEndAt(walls, [990, 4], 50)).toMatchObject({ guid: 'A', end: 'b' });
  expect(wallEndAt(walls, [1003, 20], 50)).toMatchObject({ guid: 'B', end: 'a' });
  expect(wallEndAt(walls, [500, 0], 50)).toBeNull();
});

test('arcs are written as arcs, and as points in IFC2X3', async () => {
  for (const [schema, curve] of [['IFC4', '(IFCLINEINDEX((1,2)),IFCARCINDEX((2,3,4)),IFCLINEINDEX((4,1)))'], ['IFC2X3', 'IFCPOLYLINE(']]) {
    const model = await openIfc(HOUSE, schema);
    new ModelWriter(null, model.api, model.mid).run((w) => {
      // The bulge sits on the point where the arc begins. IFC4 needs a further point on the arc,
      // so three corners become four points.
      profileCurve(w, [[0, 0], [1000, 0, 0.4], [0, 1000]]);
      arcAxisCurve(w, { a: [0, 0], b: [2000, 0], bulge: -1 });
    });
    const text = savedText(model);
    expect(text).toContain(curve);
    expect(text).toMatch(/IFCCIRCLE\(#\d+,1\.\)/); // in metres
    // The negative bulge runs clockwise, hence the false sense. Both schemas keep the axis as a
    // true arc.
    expect(text).toMatch(/IFCTRIMMEDCURVE\(#\d+,\(#\d+\),\(#\d+\),\.F\.,\.CARTESIAN\.\)/);
  }
});
