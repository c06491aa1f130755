/*
 * Checks points along alignment curves against positions worked out by formula. One road text
 * serves several tests, with heights or a placement appended, so added lines need entity numbers
 * that the road does not use. Single segments are then tried on different parent curves, with
 * attention to where they start, where they end and how many points they get.
 */
import { describe, expect, it } from 'vitest';
import { GeoCtx } from '../context';
import { ifcFile } from '../fixture';
import { distance } from '../math';
import { curveStations, horizontalOf, linearPlacement, pointAlong, segmentPoints } from './alignment';

// A line of 100 m, a clothoid of 60 m into a radius of 300 m (A² = 18 000 m²) and an arc of 100 m. The
// clothoid's end is reckoned from its series: x = L - L⁵/40A⁴ + L⁹/3456A⁸, y = L³/6A² - L⁷/336A⁶ + L¹¹/42240A¹⁰.
const ROAD = `
#1=IFCCOMPOSITECURVE((#2,#3,#4),.F.);
#2=IFCCURVESEGMENT(.CONTINUOUS.,#5,IFCLENGTHMEASURE(0.),IFCLENGTHMEASURE(100.),#8);
#3=IFCCURVESEGMENT(.CONTINUOUS.,#6,IFCLENGTHMEASURE(0.),IFCLENGTHMEASURE(60.),#9);
#4=IFCCURVESEGMENT(.CONTINUOUS.,#7,IFCLENGTHMEASURE(0.),IFCLENGTHMEASURE(100.),#10);
#5=IFCAXIS2PLACEMENT2D(#11,$); #6=IFCAXIS2PLACEMENT2D(#12,$); #7=IFCAXIS2PLACEMENT2D(#13,#14);
#8=IFCLINE(#11,#15); #9=IFCCLOTHOID(#5,134.164078649987); #10=IFCCIRCLE(#5,300.);
#11=IFCCARTESIANPOINT((0.,0.)); #12=IFCCARTESIANPOINT((100.,0.)); #13=IFCCARTESIANPOINT((159.9400278,1.9985719));
#14=IFCDIRECTION((0.995004165278,0.0998334166468)); #15=IFCVECTOR(#16,1.); #16=IFCDIRECTION((1.,0.));`;

/**
 * In this profile x is the distance along #1 and y the height: level at 10 up to 100, then rising
 * 0.1 per unit, which makes 20 at 200.
 */
const HEIGHTS = `
#20=IFCGRADIENTCURVE((#21,#22),.F.,#1,$);
#21=IFCCURVESEGMENT(.CONTINUOUS.,#23,IFCLENGTHMEASURE(0.),IFCLENGTHMEASURE(100.),#8);
#22=IFCCURVESEGMENT(.CONTINUOUS.,#24,IFCLENGTHMEASURE(0.),IFCLENGTHMEASURE(200.),#8);
#23=IFCAXIS2PLACEMENT2D(#25,$); #24=IFCAXIS2PLACEMENT2D(#26,#27);
#25=IFCCARTESIANPOINT((0.,10.)); #26=IFCCARTESIANPOINT((100.,10.)); #27=IFCDIRECTION((1.,0.1));`;

const context = (lines: string): GeoCtx => new GeoCtx(ifcFile(lines));

describe('an alignment of line, clothoid and arc', () => {
  const g = context(ROAD);

  it('meets at its joints within a millimetre', () => {
    const runs = [2, 3, 4].map((id) => segmentPoints(g, id));
    for (const i of [1, 2]) expect(distance(runs[i - 1].at(-1)!, runs[i][0])).toBeLessThan(1e-3);
    expect(horizontalOf(g, 1)).toHaveLength(runs.flat().length - 2 + 1);
    // 100 + 60 + 100: stations count curve length, not the straight distance between ends.
    expect(curveStations(g, 1).dist.at(-1)).toBeCloseTo(260, 9);
  });

  it('has an element placed at 150 there', () => {
    // 50 m into the clothoid
    const x = 100 + 50 - 50 ** 5 / (40 * 18000 ** 2) + 50 ** 9 / (3456 * 18000 ** 4);
    const y = 50 ** 3 / (6 * 18000) - 50 ** 7 / (336 * 18000 ** 3);
    const placed = context(`${ROAD}
#30=IFCLINEARPLACEMENT($,#31,$); #31=IFCAXIS2PLACEMENTLINEAR(#32,$,$);
#32=IFCPOINTBYDISTANCEEXPRESSION(IFCLENGTHMEASURE(150.),2.,1.,$,#1);`).placement(30);
    // A clothoid's heading is L²/2A², here 2500/36000 or about 0.069 radians. The offset of 2 goes
    // to the left, along (-sin, cos), and the offset of 1 goes up.
    const heading = 50 ** 2 / (2 * 18000);
    const expected = [x - 2 * Math.sin(heading), y + 2 * Math.cos(heading), 1];
    expect(distance(placed.slice(12, 15), expected)).toBeLessThan(0.01);
    expect(distance(pointAlong(g, 1, 150).p, [x, y, 0])).toBeLessThan(1e-3);
    expect(Math.atan2(placed[1], placed[0])).toBeCloseTo(heading, 2);
  });

  it('goes on along its end chords', () => {
    expect(pointAlong(g, 1, -10).p[0]).toBeCloseTo(-10, 9);
    const beyond = pointAlong(g, 1, 270).p;
    expect(distance(beyond, pointAlong(g, 1, 260).p)).toBeCloseTo(10, 3);
  });

  it('is lifted to its gradients, with a point where they change', () => {
    const lifted = context(ROAD + HEIGHTS);
    // Just before the change of grade the height must still be 10. Interpolating between stations
    // at 98 and 102, say, would give 10.075, which is why 100 has to be a station itself.
    expect(pointAlong(lifted, 20, 99.5).p[2]).toBeCloseTo(10, 9);
    expect(pointAlong(lifted, 20, 200).p[2]).toBeCloseTo(20, 6);
    expect(curveStations(lifted, 20).dist).toContain(100);
  });
});

describe('curve segments', () => {
  // The parent curve lies at (500,500) so that a result which wrongly kept its position would
  // show. The text appends a decimal point to `start` and `length`, so pass whole numbers.
  const segment = (start: number, length: number, parent: string): number[][] =>
    segmentPoints(
      context(`#1=IFCCURVESEGMENT(.CONTINUOUS.,#2,IFCLENGTHMEASURE(${start}.),IFCLENGTHMEASURE(${length}.),#5);
#2=IFCAXIS2PLACEMENT2D(#3,#4); #3=IFCCARTESIANPOINT((10.,20.)); #4=IFCDIRECTION((0.,1.)); #5=${parent};
#6=IFCAXIS2PLACEMENT2D(#7,$); #7=IFCCARTESIANPOINT((500.,500.)); #8=IFCVECTOR(#4,3.);`),
      1,
    );

  // The x axis of the placement points along +y, so a left bend moves toward smaller x. The line's
  // vector has magnitude 3, yet 30 units still end at 20 + 30 = 50. For the cosine curve, 1/461.54
  // + 1/857.14 is 1/300 at the start, and their difference is 1/1000 at the end.
  it.each<[string, number, number, string, [number, number]]>([
    ['a line', 7, 30, 'IFCLINE(#7,#8)', [10, 50]],
    ['a left bend', 40, 157, 'IFCCIRCLE(#6,100.)', [10 - 100 * (1 - Math.cos(1.57)), 20 + 100 * Math.sin(1.57)]],
    ['a right bend, run backward', 40, -157, 'IFCCIRCLE(#6,100.)', [10 + 100 * (1 - Math.cos(1.57)), 20 + 100 * Math.sin(1.57)]],
    // the cosine spiral from radius 300 to 1000 over 100 m, its end as a design program states it
    ['a cosine curve', 0, 100, 'IFCCOSINESPIRAL(#6,857.142857142857,461.538461538462)', [10 - 13.1346246945757, 20 + 98.9298874325988]],
    // y = x³/6RL: at x = 60, y = 2 for R = 300 and L = 60; its length is x + x⁵/40R²L²
    ['a cubic parabola', 0, 60, 'IFCPOLYNOMIALCURVE(#6,(0.,1.),(0.,0.,0.,9.25925925925926E-6),$)', [10 - 1.99401, 20 + 59.94005]],
    ['a curve of another kind, drawn straight', 0, 5, 'IFCPCURVE($,$)', [10, 25]],
  ])('%s runs from its placement along its x axis', (_name, start, length, parent, end) => {
    const pts = segment(start, length, parent);
    expect(pts[0].map((v) => Math.round(v * 1e6) / 1e6)).toEqual([10, 20, 0]);
    expect(pts.at(-1)![0]).toBeCloseTo(end[0], 3);
    expect(pts.at(-1)![1]).toBeCloseTo(end[1], 3);
  });

  it('have a point every 2 units, 3 at least and 401 at most', () => {
    // 100 / 2 makes 50 steps and 51 points; 1000 would need 501 and is capped. No length gives no
    // points.
    expect([1, 100, 1000, 0].map((length) => segment(0, length, 'IFCLINE(#7,#8)').length)).toEqual([3, 51, 401, 0]);
  });
});

// The location is a plain point, not a distance along a curve. Undefined lets `placement` fall
// back to the stated Cartesian position.
it('a linear placement without a distance has no frame', () => {
  expect(linearPlacement(context('#1=IFCAXIS2PLACEMENTLINEAR(#2,$,$); #2=IFCCARTESIANPOINT((1.,2.,3.));'), 1)).toBeUndefined();
});
