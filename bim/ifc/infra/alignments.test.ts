/*
 * Checks that alignments survive the way from model to IFC text and back, and that the points of
 * intersection derived from segments are right. `chain` builds horizontal layouts whose pieces
 * join, and these feed `pisOf` directly or go through `writeAlignments`, `IfcFile` and
 * `readAlignments`. Expected positions come from `densified`, so the curve read from a file is
 * measured against the segments it was written from. Small hand-written files cover units and the
 * site origin, and `scaled` is tested on the same model as the round trip.
 */
import { describe, expect, it } from 'vitest';
import { GeoCtx } from '../geometry/context';
import { curveStations } from '../geometry/curves/alignment';
import { ifcFile } from '../geometry/fixture';
import { IfcFile } from '../model';
import { scaled, type AlignmentModel, type HorizontalKind, type HorizontalSegment } from './alignment-model';
import { quantitiesFile } from './quantities-file';
import { densified, layoutToPvis, pisOf, readAlignments, readFrame, type LayoutSegment } from './read-alignments';
import { read43 } from './read43';
import { writeAlignments } from './write-alignments';

const gradient = (d0: number, len: number, z0: number, g0: number): LayoutSegment => ({ kind: 'CONSTANTGRADIENT', d0, len, z0, g0, g1: g0 });

describe('points of vertical intersection', () => {
  // Each row gives segments, the start station and the expected station, height and curve length.
  // The first row lists its segments out of order, yet the points must run from 0 to 150, ending
  // at 2 + 0.02 · 50 = 3. In the third, the curve starts at 1000 + 100, and its point lies half
  // its length on, at 50 + 0.01 · 100 = 51.
  it.each<[string, LayoutSegment[], number, [number, number, number][]]>([
    ['none between equal gradients', [gradient(100, 50, 2, 0.02), gradient(0, 100, 0, 0.02)], 0, [[0, 0, 0], [150, 3, 0]]],
    ['one where gradients meet', [gradient(0, 100, 0, 0.02), gradient(100, 100, 2, -0.01)], 0, [[0, 0, 0], [100, 2, 0], [200, 1, 0]]],
    [
      'one in the middle of a curve',
      [{ kind: 'PARABOLICARC', d0: 100, len: 200, z0: 50, g0: 0.01, g1: -0.01 }],
      1000,
      [[1100, 50, 0], [1200, 51, 200], [1300, 50, 0]],
    ],
    ['none without segments', [gradient(0, 0, 5, 0)], 0, []],
  ])('%s', (_name, segments, start, expected) => {
    expect(layoutToPvis(segments, start).pvis.map((p) => [p.sta, p.z, p.L])).toEqual(expected.map((row) => row.map((v) => expect.closeTo(v, 9))));
  });

  it('say once which curves are carried as parabolas', () => {
    const arc = (kind: LayoutSegment['kind'], d0: number): LayoutSegment => ({ kind, d0, len: 10, z0: 0, g0: 0, g1: 0.1 });
    // The identity function stands in for the translation, so the notes come back as bare keys.
    // Three curves of two kinds must give two notes.
    const { notes } = layoutToPvis([arc('CIRCULARARC', 0), arc('CLOTHOID', 10), arc('CLOTHOID', 20)], 0, (key) => key);
    expect(notes).toEqual(['ifc.in.al.vcircle', 'ifc.in.al.vclothoid']);
  });
});

/// Segments that follow one another exactly, from their kinds, lengths and radii.
function chain(parts: [HorizontalKind, number, number, number][], x = 0, y = 0, dir = 0, start = 0): HorizontalSegment[] {
  const out: HorizontalSegment[] = [];
  let sta = start;
  for (const [kind, len, r0, r1] of parts) {
    const segment: HorizontalSegment = { kind, x, y, dir, r0, r1, len, sta };
    // A piece's end point is the last point of its own densified line, and the next piece starts
    // there.
    const end = densified([segment], []).at(-1)!;
    // Mean curvature times length holds for every kind used here, since each transition makes half
    // of its curvature change by its end. A clothoid of 60 running from straight to radius 300
    // turns 60 · (1/300) / 2 = 0.1 rad.
    const turn = kind === 'LINE' ? 0 : (len * ((r0 ? 1 / r0 : 0) + (r1 ? 1 / r1 : 0))) / 2;
    [x, y, dir, sta] = [end.x, end.y, dir + turn, sta + len];
    out.push(segment);
  }
  return out;
}

const ROAD = chain([['LINE', 100, 0, 0], ['CLOTHOID', 60, 0, 300], ['CIRCULARARC', 100, 300, 300], ['CLOTHOID', 60, 300, 0], ['LINE', 50, 0, 0]]);

describe('points of horizontal intersection', () => {
  it('stand where the tangents meet', () => {
    const [first, pi, last] = pisOf(ROAD);
    expect(first).toMatchObject({ x: 0, y: 0, r: 0 });
    // The first tangent runs along the x axis from the origin, so the intersection has to keep y =
    // 0.
    expect(pi).toMatchObject({ y: expect.closeTo(0, 6), r: 300, ls1: 60, ls2: 60 });
    // the curve is symmetric: both tangents are as long
    const exit = ROAD[4];
    // The curve begins at x = 100, which makes `pi.x - 100` the length of the entry tangent.
    expect(Math.hypot(exit.x - pi.x, exit.y - pi.y)).toBeCloseTo(pi.x - 100, 3);
    expect(last.y).toBeGreaterThan(exit.y);
  });

  it('are one for each of two bends without a straight between them', () => {
    // The curvature falls to zero between the left and the right bend without a line there, and
    // the last two arcs differ only in radius. Each still gets its own point, with the radius
    // given unsigned.
    const s = chain([['CLOTHOID', 40, 0, 200], ['CLOTHOID', 40, 200, 0], ['CLOTHOID', 40, 0, -200], ['CIRCULARARC', 30, -200, -200], ['CIRCULARARC', 30, -100, -100]]);
    expect(pisOf(s).map((p) => [p.r, p.ls1, p.ls2])).toEqual([[0, 0, 0], [200, 40, 40], [200, 40, 0], [100, 0, 0], [0, 0, 0]]);
  });
});

/**
 * The parts have to agree with one another: the segment lengths add up to 370, and the parabola
 * ends at 52.4 + 0.02 · 100 - 0.05 · 100² / 200 = 51.9, where the last gradient starts. The lists
 * left empty are not needed for writing; the tests below expect `poly` and the cant curves to be
 * filled on reading.
 */
const MODEL: AlignmentModel = {
  name: 'Main road',
  start: 1000,
  end: 1370,
  length: 370,
  h: chain(ROAD.map((s) => [s.kind, s.len, s.r0, s.r1]), 512_345.5, 5_400_100.25, 0.4, 1000),
  v: [
    { kind: 'CONSTANTGRADIENT', sta: 1000, len: 120, z0: 50, g0: 0.02, g1: 0.02 },
    { kind: 'PARABOLICARC', sta: 1120, len: 100, z0: 52.4, g0: 0.02, g1: -0.03 },
    { kind: 'CONSTANTGRADIENT', sta: 1220, len: 150, z0: 51.9, g0: -0.03, g1: -0.03 },
  ],
  pis: [],
  pvis: [],
  poly: [],
  superEvents: [{ sta: 1160, slope: 0.04 }],
  cant: {
    gauge: 1500,
    segments: [
      { kind: 'LINEARTRANSITION', start: 100, length: 60, left0: 0, left1: 0, right0: 0, right1: 80 },
      { kind: 'CONSTANTCANT', start: 160, length: 100, left0: 0, left1: 0, right0: 80, right1: 80 },
    ],
    curves: [],
  },
  design: { speed: 60, unit: 'km/h', cls: 'B' },
};

const reopen = (text: string): IfcFile => new IfcFile(new TextEncoder().encode(text));

describe('an alignment written and read again', () => {
  // Written and read once while the tests are collected; the tests below share the result and must
  // not change it.
  const file = reopen(writeAlignments([MODEL], { name: 'Road' }));
  const [again] = readAlignments(file, { units: 'm' });

  it('keeps its segments, profile, cant, stations and design', () => {
    expect(file.errors).toEqual([]);
    // Only numbers directly in the record get a tolerance; everything else must match exactly.
    const near = (record: object): object =>
      Object.fromEntries(Object.entries(record).map(([key, value]) => [key, typeof value === 'number' ? expect.closeTo(value, 6) : value]));
    expect(again.h).toMatchObject(MODEL.h.map(near));
    expect(again.v).toMatchObject(MODEL.v!.map(near));
    expect(again.cant!.segments).toMatchObject(MODEL.cant!.segments.map(near));
    // Derived from the constant cant segment: it starts 160 along an alignment that begins at
    // station 1000, and it is 100 long.
    expect(again.cant!.curves).toMatchObject([{ sc: 1160, cs: 1260, cant: 80 }]);
    expect(again.superEvents).toMatchObject([near(MODEL.superEvents[0])]);
    expect([again.start, again.end, again.design]).toEqual([1000, expect.closeTo(1370, 6), MODEL.design]);
  });

  it('shows its count and length in the quantities file', () => {
    // `toEqual` allows no rounding residue here, so the length must come out as exactly 370.
    expect(quantitiesFile(read43(file)).items.map(({ name, unit, qty }) => [name, qty, unit])).toEqual([['Alignment: count', 1, 'EA'], ['Alignment: length', 370, 'm']]);
  });

  it('has a curve that follows its segments', () => {
    const own = densified(MODEL.h, MODEL.v!);
    for (const sta of [1000, 1130, 1200, 1300, 1370]) {
      const at = (list: typeof own): number[] => {
        // The two lines need not have points at the same stations, so the nearest point of each is
        // taken.
        const p = list.reduce((best, q) => (Math.abs(q.sta - sta) < Math.abs(best.sta - sta) ? q : best));
        return [p.x, p.y, p.z];
      };
      const [a, b] = [at(again.poly), at(own)];
      // The tolerance leaves room for nearest points that lie about a metre apart along the line.
      // On the steepest gradient, 0.03, that shifts the height by about 0.03, still within the
      // 0.05 allowed below.
      expect(Math.hypot(a[0] - b[0], a[1] - b[1])).toBeLessThan(1.1);
      expect(a[2]).toBeCloseTo(b[2], 1);
    }
    // Both lines stop at the same station, so the ends can be compared far more tightly than the
    // points between.
    const end = again.poly.at(-1)!;
    expect([end.x, end.y, end.z].map((v, i) => v - [own.at(-1)!.x, own.at(-1)!.y, own.at(-1)!.z][i])).toEqual([0, 0, 0].map((v) => expect.closeTo(v, 3)));
  });

  it('in feet comes back as long', () => {
    const [feet] = readAlignments(reopen(writeAlignments([scaled(MODEL, 1 / 0.3048)], { units: 'ft' })), { units: 'ft' });
    expect(feet.length).toBeCloseTo(370 / 0.3048, 6);
    // A gradient is a ratio, so it must come back unchanged although all lengths were converted.
    expect(feet.v![0].g0).toBe(0.02);
  });

  it.each<HorizontalKind>(['CLOTHOID', 'BLOSSCURVE', 'COSINECURVE', 'SINECURVE', 'HELMERTCURVE', 'VIENNESEBEND'])('%s leads where its segments say', (kind) => {
    // The first transition goes from a right bend to a left one, so its curvature passes through
    // zero inside the segment. The second starts at the radius where the first ends.
    const h = chain([['LINE', 20, 0, 0], [kind, 80, -900, 250], [kind, 80, 250, 0], ['LINE', 20, 0, 0]]);
    const written = reopen(writeAlignments([{ ...MODEL, h, v: null, cant: null, superEvents: [] }]));
    const g = new GeoCtx(written);
    // The points come from the composite curve in the file, not from the segments that
    // `readAlignments` returns, so this tests the written geometry itself.
    const { pts } = curveStations(g, g.firstOf('IFCCOMPOSITECURVE'));
    const end = densified(h, []).at(-1)!;
    expect(Math.hypot(pts.at(-1)![0] - end.x, pts.at(-1)![1] - end.y)).toBeLessThan(1e-3);
    // no jump between the pieces
    for (let i = 1; i < pts.length; i++) expect(Math.hypot(pts[i][0] - pts[i - 1][0], pts[i][1] - pts[i - 1][1])).toBeLessThan(2.01);
  });
});

describe('reading frame', () => {
  const frame = (unit: string, units?: 'm' | 'ft') =>
    readFrame(
      ifcFile(`#1=IFCPROJECT('',$,$,$,$,$,$,$,#2); #2=IFCUNITASSIGNMENT((#3)); #3=IFCSIUNIT(*,.LENGTHUNIT.,${unit},.METRE.);
#4=IFCSITE('',$,$,$,$,$,$,$,$,$,$,$,$,$); #5=IFCRELDEFINESBYPROPERTIES('',$,$,$,(#4),#6); #6=IFCPROPERTYSET('',$,'Orvane_Site',$,(#7,#8));
#7=IFCPROPERTYSINGLEVALUE('OriginEasting',$,IFCLENGTHMEASURE(1000.),$); #8=IFCPROPERTYSINGLEVALUE('OriginNorthing',$,IFCLABEL('?'),$);`),
      units,
    );

  // With no unit asked for, a millimetre file is read in feet, while one in plain metres keeps its
  // factor of 1.
  it.each([
    ['.MILLI.', 'm', 0.001],
    ['.MILLI.', 'ft', 0.001 / 0.3048],
    ['.MILLI.', undefined, 0.001 / 0.3048],
    ['$', undefined, 1],
  ] as const)('of a file with unit %s read in %s', (unit, units, k) => {
    const read = frame(unit, units);
    expect([read.k, read.LEN]).toEqual([expect.closeTo(k, 12), expect.closeTo(k, 12)]);
    // The easting of 1000 is in file units and is added before scaling: (1 + 1000) · 0.001 gives
    // 1.001 m. The northing holds a label instead of a number and counts as 0.
    expect(read.toProject(1, 2, 3)).toEqual([1001 * k, 2 * k, 3 * k].map((v) => expect.closeTo(v, 9)));
  });
});

it('scaling leaves gradients, angles and cant alone', () => {
  // A factor of 1 must give back the very same object, not an equal copy.
  expect(scaled(MODEL, 1)).toBe(MODEL);
  const feet = scaled(MODEL, 2);
  expect(feet.h[1]).toMatchObject({ dir: MODEL.h[1].dir, r1: 600, len: 120 });
  expect(feet.v![1]).toMatchObject({ g0: 0.02, z0: 104.8 });
  // Distances along the alignment double, 100 to 200, while gauge and cant stay in millimetres.
  // The empty object only requires that a second segment exists.
  expect(feet.cant).toMatchObject({ gauge: 1500, segments: [{ start: 200, right1: 80 }, {}] });
});
