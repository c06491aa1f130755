/*
 * Feeds short IFC snippets through the curve code and checks the resulting points against geometry
 * that can be worked out by hand. Most cases put one curve on top of a shared set of entities,
 * read it as #20 and look at its ends and its length. The later tests call the geometry helpers
 * directly, where corner limits, parameters and segment counts are easier to pin down.
 */
import { describe, expect, it } from 'vitest';
import { GeoCtx } from '../context';
import { ifcFile } from '../fixture';
import { to3, type Vec } from '../math';
import { arc3, arcSegments, curvePoints, offsetPolyline, paramOf } from './curves';

/**
 * The line's vector is 2 long, so parameter 1 on #10 lies 2 units from its start.
 */
const BASE = `
#1=IFCCARTESIANPOINT((0.,0.)); #2=IFCCARTESIANPOINT((4.,0.)); #3=IFCCARTESIANPOINT((4.,3.)); #4=IFCCARTESIANPOINT((1.,0.)); #5=IFCCARTESIANPOINT((0.,1.));
#6=IFCPOLYLINE((#1,#2,#3)); #7=IFCAXIS2PLACEMENT2D(#1,$); #8=IFCCIRCLE(#7,1.); #9=IFCELLIPSE(#7,2.,1.);
#10=IFCLINE(#2,#11); #11=IFCVECTOR(#12,2.); #12=IFCDIRECTION((0.,1.));
#13=IFCCARTESIANPOINTLIST2D(((0.,0.),(1.,0.),(2.,1.),(1.,2.),(0.,2.),(0.,0.)),$);`;

/**
 * The curve under test takes #20, so anything it refers to must already be in the base text.
 */
const read = (line: string, schema?: string): number[][] => {
  const g = new GeoCtx(ifcFile(`${BASE}\n#20=${line};`, schema));
  return curvePoints(g, 20);
};
/**
 * Adding 0 turns -0 into 0, which toEqual would otherwise tell apart.
 */
const rounded = (pts: readonly Vec[]): number[][] => pts.map((p) => p.map((v) => Math.round(v * 1e6) / 1e6 + 0));
/**
 * After slice(1), index i in the reduction names the point before p.
 */
const length = (pts: readonly Vec[]): number =>
  pts.slice(1).reduce((sum, p, i) => sum + Math.hypot(...to3(p).map((v, k) => v - to3(pts[i])[k])), 0);

describe('curves', () => {
  // Each row gives the first point, the last point and the exact length. The piece of a polyline
  // from 0.5 to 2 starts halfway along the 4 long side, at (2, 0), and leaves 2 + 3 = 5. Under
  // CARTESIAN the points win over the parameters of 9 beside them.
  it.each<[string, string, number[], number[], number]>([
    ['a polyline', 'IFCPOLYLINE((#1,#2,#3))', [0, 0], [4, 3], 7],
    ['an arc by parameters', 'IFCTRIMMEDCURVE(#8,(IFCPARAMETERVALUE(0.)),(IFCPARAMETERVALUE(1.5707963267949)),.T.,.PARAMETER.)', [1, 0], [0, 1], Math.PI / 2],
    ['the same arc the other way round', 'IFCTRIMMEDCURVE(#8,(IFCPARAMETERVALUE(0.)),(IFCPARAMETERVALUE(1.5707963267949)),.F.,.PARAMETER.)', [1, 0], [0, 1], 1.5 * Math.PI],
    ['an arc by points', 'IFCTRIMMEDCURVE(#8,(#5,IFCPARAMETERVALUE(9.)),(#4,IFCPARAMETERVALUE(9.)),.F.,.CARTESIAN.)', [0, 1], [1, 0], Math.PI / 2],
    ['a whole turn', 'IFCTRIMMEDCURVE(#8,(IFCPARAMETERVALUE(0.)),(IFCPARAMETERVALUE(6.28318530717959)),.T.,.PARAMETER.)', [1, 0], [1, 0], 2 * Math.PI],
    ['a piece of a line', 'IFCTRIMMEDCURVE(#10,(IFCPARAMETERVALUE(0.5)),(IFCPARAMETERVALUE(2.)),.T.,.PARAMETER.)', [4, 1], [4, 4], 3],
    ['a piece of a polyline', 'IFCTRIMMEDCURVE(#6,(IFCPARAMETERVALUE(0.5)),(IFCPARAMETERVALUE(2.)),.T.,.PARAMETER.)', [2, 0], [4, 3], 5],
    ['lines and an arc by index', 'IFCINDEXEDPOLYCURVE(#13,(IFCLINEINDEX((1,2)),IFCARCINDEX((2,3,4)),IFCLINEINDEX((4,5,6))),$)', [0, 0], [0, 0], 4 + Math.PI],
    ['an arc index of two', 'IFCINDEXEDPOLYCURVE(#13,(IFCARCINDEX((1,2))),$)', [0, 0], [1, 0], 1],
    ['an offset to the left', 'IFCOFFSETCURVE2D(#6,1.,.F.)', [0, 1, 0], [3, 3, 0], 3 + 2],
    ['a straight spline', 'IFCBSPLINECURVEWITHKNOTS(3,(#1,#4,#2,#2),.UNSPECIFIED.,.F.,.F.,(4,4),(0.,1.),.UNSPECIFIED.)', [0, 0], [4, 0], 4],
  ])('%s', (_name, line, first, last, long) => {
    const pts = read(line);
    expect(rounded([pts[0], pts[pts.length - 1]])).toEqual([first, last]);
    // Chords cut inside an arc, so a sampled length may fall slightly short but exceed the true
    // one only by rounding.
    expect(length(pts) / long).toBeGreaterThan(0.995);
    expect(length(pts) / long).toBeLessThan(1.000001);
  });

  // The middle weight is cos 45°. Were the weights ignored, the curve's midpoint would be (0.75,
  // 0.75), about 1.06 from the centre.
  it('a rational spline of a quarter circle stays on it', () => {
    const g = new GeoCtx(
      ifcFile(`${BASE} #14=IFCCARTESIANPOINT((1.,1.));
#20=IFCRATIONALBSPLINECURVEWITHKNOTS(2,(#4,#14,#5),.UNSPECIFIED.,.F.,.F.,(3,3),(0.,1.),.UNSPECIFIED.,(1.,0.707106781186548,1.));`),
    );
    for (const p of curvePoints(g, 20)) expect(Math.hypot(p[0], p[1])).toBeCloseTo(1, 9);
  });

  // Reversed, the second piece starts at (4, 3), where the first ends, so that point is dropped.
  // The final (0, 0) stays because points are compared only with the one just before.
  it('joins reversed and forward pieces once at each joint', () => {
    const pts = new GeoCtx(
      ifcFile(`${BASE} #21=IFCCOMPOSITECURVESEGMENT(.CONTINUOUS.,.T.,#6); #22=IFCCOMPOSITECURVESEGMENT(.CONTINUOUS.,.F.,#23);
#23=IFCPOLYLINE((#1,#5,#3)); #20=IFCCOMPOSITECURVE((#21,#22),.F.);`),
    ).curve(20);
    expect(pts).toEqual([[0, 0], [4, 0], [4, 3], [0, 1], [0, 0]]);
  });

  it('give a point list unchanged, closing point included', () => {
    expect(read('IFCINDEXEDPOLYCURVE(#13,$,$)')).toHaveLength(6);
  });

  // The unit leaves out its conversion factor, so only its name tells that 90 means a quarter
  // turn.
  it('read degrees where the file states them', () => {
    const units = "#30=IFCPROJECT($,$,$,$,$,$,$,$,#31); #31=IFCUNITASSIGNMENT((#32)); #32=IFCCONVERSIONBASEDUNIT($,.PLANEANGLEUNIT.,'DEGREE',$);";
    const g = new GeoCtx(ifcFile(`${BASE} ${units} #20=IFCTRIMMEDCURVE(#8,(IFCPARAMETERVALUE(0.)),(IFCPARAMETERVALUE(90.)),.T.,.PARAMETER.);`));
    expect(rounded(curvePoints(g, 20)).at(-1)).toEqual([0, 1]);
  });

  // The depth limit ends the self-reference with an empty run and no note, so the single note
  // belongs to the IFCPCURVE.
  it('end where a curve contains itself, and note what is not drawn', () => {
    const g = new GeoCtx(ifcFile('#20=IFCOFFSETCURVE2D(#20,1.,.F.); #21=IFCPCURVE(#22,#20); #22=IFCPLANE($);'));
    expect([curvePoints(g, 20), curvePoints(g, 21)]).toEqual([[], []]);
    expect(g.notes).toHaveLength(1);
  });
});

it('a parameter belongs to each point of a conic or a line', () => {
  const g = new GeoCtx(ifcFile(BASE));
  expect(paramOf(g, 8, [1, 0])).toBe(0);
  expect(paramOf(g, 8, [-1, 0])).toBe(Math.PI);
  expect(paramOf(g, 9, [0, 1])).toBeCloseTo(Math.PI / 2, 12);
  // (0, 3) · (0, 2) / 4 = 1.5.
  expect(paramOf(g, 10, [4, 3])).toBe(1.5);
  expect(paramOf(g, 6, [0, 0])).toBeUndefined();
});

// The shift along the bisector is d divided by the cosine of half the turn, with that cosine held
// at 0.2 or more, hence 1 / 0.2 = 5.
it('an offset moves a right angle along its bisector, and a sharp corner five times at most', () => {
  const corner = offsetPolyline([[0, 0], [4, 0], [4, 4]], 1)[1];
  expect(rounded([corner])).toEqual([[3, 1, 0]]);
  const [x, y] = offsetPolyline([[0, 0], [9, 0], [0, 0.01]], 1)[1];
  expect(Math.hypot(x - 9, y)).toBeCloseTo(5, 6);
});

// The large x coordinates would show lost precision if the centre were not worked out relative to
// the first point.
it('arcs pass through their middle point in space, and three points on a line stay', () => {
  const pts = arc3([5e6 + 1, 0, 0], [5e6, 0, 1], [5e6 - 1, 0, 0]);
  for (const [x, y, z] of pts) expect([Math.hypot(x - 5e6, z), y]).toEqual([expect.closeTo(1, 6), expect.closeTo(0, 6)]);
  expect(Math.max(...pts.map((p) => p[2]))).toBeGreaterThan(0.99);
  expect(arc3([0, 0], [1, 1], [2, 2])).toHaveLength(3);
});

it('large circles get more segments, in whatever unit', () => {
  const [m, mm] = ['$', '.MILLI.'].map(
    (prefix) => new GeoCtx(ifcFile(`#1=IFCPROJECT($,$,$,$,$,$,$,$,#2); #2=IFCUNITASSIGNMENT((#3)); #3=IFCSIUNIT(*,.LENGTHUNIT.,${prefix},.METRE.);`)),
  );
  // At 20 m the 2 mm tolerance asks for some 222 segments and is capped at 180, while 0.1 m falls
  // back to the minimum of 28.
  expect(arcSegments(2 * Math.PI, 20, m)).toBe(arcSegments(2 * Math.PI, 20000, mm));
  expect(arcSegments(2 * Math.PI, 20, m)).toBeGreaterThan(arcSegments(2 * Math.PI, 0.1, m));
  expect(arcSegments(2 * Math.PI, 0)).toBeGreaterThan(2);
});
