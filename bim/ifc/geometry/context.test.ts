/*
 * Feeds short STEP texts through GeoCtx and Styles and compares what they read with values worked
 * out by hand. The tests build their own contexts, because units are read in the constructor and
 * placements are kept per context. Entity numbers tie a test together: the text declares a line
 * and the assertions ask for it by number, so renumbering means changing both.
 */
import { describe, expect, it } from 'vitest';
import { GeoCtx } from './context';
import { ifcFile } from './fixture';
import { apply, determinant } from './math';
import { Styles } from './style';

const context = (lines: string, schema?: string): GeoCtx => new GeoCtx(ifcFile(lines, schema));
/**
 * Adds 0 because `toEqual` tells -0 from 0: -1e-17 rounds to -0, and -0 + 0 is 0.
 */
const clean = (list: readonly number[]): number[] => list.map((v) => Math.round(v * 1e9) / 1e9 + 0);

describe('units', () => {
  // `line` becomes #3, the one unit the project lists. The rest is there for it to refer to, and
  // #10 measures in #3 itself.
  const withUnit = (line: string): GeoCtx =>
    context(`#1=IFCPROJECT('',$,$,$,$,$,$,$,#2); #2=IFCUNITASSIGNMENT((#3)); #3=${line};
#4=IFCMEASUREWITHUNIT(IFCLENGTHMEASURE(304.8),#5); #5=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
#6=IFCMEASUREWITHUNIT(IFCMASSMEASURE(0.45359237),#7); #7=IFCSIUNIT(*,.MASSUNIT.,.KILO.,.GRAM.);
#8=IFCMEASUREWITHUNIT(IFCAREAMEASURE(645.16),#9); #9=IFCSIUNIT(*,.AREAUNIT.,.MILLI.,.SQUARE_METRE.);
#10=IFCMEASUREWITHUNIT(IFCREAL(2.),#3);`);

  // FOOT with #4 gives 304.8 × 0.001 = 0.3048. Without a conversion factor the upper-cased name
  // decides, so 'inch' counts. DEGREE as a length unit yields nothing, and the default of 1 stays.
  it.each([
    ['IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.)', 0.001, 1],
    ["IFCCONVERSIONBASEDUNIT($,.LENGTHUNIT.,'FOOT',#4)", 0.3048, 1],
    ["IFCCONVERSIONBASEDUNIT($,.LENGTHUNIT.,'inch',$)", 0.0254, 1],
    ["IFCCONVERSIONBASEDUNIT($,.LENGTHUNIT.,'DEGREE',$)", 1, 1],
    ["IFCCONVERSIONBASEDUNIT($,.PLANEANGLEUNIT.,'DEGREE',$)", 1, Math.PI / 180],
    ['IFCSIUNIT(*,.TIMEUNIT.,$,.SECOND.)', 1, 1],
  ])('%s', (line, length, angle) => {
    const g = withUnit(line);
    expect([g.lengthUnit, g.angleUnit]).toEqual([expect.closeTo(length, 12), expect.closeTo(angle, 12)]);
  });

  it('are those of the file where the line that lists them does not read', () => {
    const torn = "#1=IFCPROJECT('',$,$,$,$,$,$,$,#2); #2=IFCUNITASSIGNMENT(((#3)); #3=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);";
    // Strict makes no difference here: the unit list is tested with `readable` before its
    // attributes are read, so nothing throws.
    for (const strict of [true, false]) {
      const g = new GeoCtx(ifcFile(torn), strict);
      expect([g.lengthUnit, g.notes.length]).toEqual([0.001, 1]);
    }
  });

  // Through #6, KILO and GRAM make 1000 × 0.001 = 1. Through #8 the prefix is squared: 645.16 ×
  // 0.001² = 0.0254². The circle doubles at depths 0 to 8 and stops at 512.
  it('take the power and the gram into account below a conversion', () => {
    expect(withUnit("IFCCONVERSIONBASEDUNIT($,.MASSUNIT.,'POUND',#6)").unitFactor(3)).toBeCloseTo(0.45359237, 12);
    expect(withUnit("IFCCONVERSIONBASEDUNIT($,.AREAUNIT.,'SQUARE INCH',#8)").unitFactor(3)).toBeCloseTo(0.0254 ** 2, 12);
    // a conversion that comes back to itself ends
    expect(withUnit("IFCCONVERSIONBASEDUNIT($,.LENGTHUNIT.,'ROUND',#10)").unitFactor(3)).toBeGreaterThan(0);
  });
});

describe('placements', () => {
  // Four numbers each for x, y, z and the origin. In the first row z lies along -x, so the usual
  // reference direction would vanish and (0,1,0) replaces it. In the last, the direction has no
  // length once flattened, so x falls back to (1,0,0).
  it.each([
    ['IFCAXIS2PLACEMENT3D(#2,#3,$)', [0, 1, 0, 0, 0, 0, -1, 0, -1, 0, 0, 0, 5, 6, 7, 1]],
    ['IFCAXIS2PLACEMENT3D(#2,$,#4)', [0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1]],
    ['IFCAXIS2PLACEMENT2D(#5,#4)', [0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 1, 2, 0, 1]],
    ['IFCAXIS2PLACEMENT2D(#5,#6)', [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 1, 2, 0, 1]],
  ])('%s', (line, matrix) => {
    const g = context(`#1=${line}; #2=IFCCARTESIANPOINT((5.,6.,7.)); #3=IFCDIRECTION((-1.,0.,0.)); #4=IFCDIRECTION((0.,1.,0.));
#5=IFCCARTESIANPOINT((1.,2.)); #6=IFCDIRECTION((0.,0.,1.));`);
    expect(clean(g.axis2(1))).toEqual(matrix);
  });

  const CHAIN = `#1=IFCLOCALPLACEMENT($,#3); #2=IFCLOCALPLACEMENT(#1,#3); #3=IFCAXIS2PLACEMENT3D(#4,$,#5);
#4=IFCCARTESIANPOINT((1.,0.,0.)); #5=IFCDIRECTION((0.,1.,0.)); #6=IFCLOCALPLACEMENT(#7,#3); #7=IFCLOCALPLACEMENT(#6,#3);`;

  it('add up, follow edits, and end in a circle', () => {
    const g = context(CHAIN);
    expect(clean(g.placement(2)).slice(12)).toEqual([1, 1, 0, 1]);
    // The write must change the file's version, or `placement` would return its kept (1,1,0). #2
    // now steps 3 along the turned x axis of #1: (3,3,0).
    g.f.set(4, 'IFCCARTESIANPOINT', [[3, 0, 0]]);
    expect(clean(g.placement(2)).slice(12)).toEqual([3, 3, 0, 1]);
    expect(g.placement(6)).toHaveLength(16);
  });

  // The axes cross at (7,5). The offset of 1 goes left of the first axis, to y = 6, the last one
  // gives z = 2, and #1 adds 100 to x.
  it('stand on the crossing of two grid axes, in every schema', () => {
    const grid = `#1=IFCLOCALPLACEMENT($,#2); #2=IFCAXIS2PLACEMENT3D(#3,$,$); #3=IFCCARTESIANPOINT((100.,0.,0.));
#4=IFCGRIDAXIS('1',#5,.T.); #5=IFCPOLYLINE((#6,#7)); #6=IFCCARTESIANPOINT((0.,5.)); #7=IFCCARTESIANPOINT((9.,5.));
#8=IFCGRIDAXIS('A',#9,.T.); #9=IFCPOLYLINE((#10,#11)); #10=IFCCARTESIANPOINT((7.,0.)); #11=IFCCARTESIANPOINT((7.,3.));
#12=IFCVIRTUALGRIDINTERSECTION((#4,#8),(1.,0.,2.));`;
    const in4x3 = context(`${grid} #13=IFCGRIDPLACEMENT(#1,#12,$);`);
    // Without a parent attribute on the grid placement, the parent is found through the grid that
    // holds the axes, #14.
    const in4 = context(`${grid} #13=IFCGRIDPLACEMENT(#12,$); #14=IFCGRID('',$,$,$,$,#1,$,(#4),(#8),$,$);`, 'IFC4');
    for (const g of [in4x3, in4]) expect(clean(g.placement(13)).slice(12, 15)).toEqual([107, 6, 2]);
  });
});

it('a transformation operator scales, and mirrors where its second axis says so', () => {
  const g = context(`#1=IFCCARTESIANTRANSFORMATIONOPERATOR3DNONUNIFORM($,#2,#3,2.,$,3.,4.); #2=IFCDIRECTION((0.,-1.,0.)); #3=IFCCARTESIANPOINT((1.,1.,1.));
#4=IFCCARTESIANTRANSFORMATIONOPERATOR2D(#2,$,#5,$); #5=IFCCARTESIANPOINT((0.,0.));`);
  const m = g.operator(1);
  // From the origin (1,1,1) with y pointing down: 1 + 2, 1 - 3, 1 + 4.
  expect(apply(m, 1, 1, 1)).toEqual([3, -2, 5]);
  expect(determinant(m)).toBeLessThan(0);
  expect(clean(apply(g.operator(4), 1, 0, 0))).toEqual([0, -1, 0]);
});

describe('the georeference', () => {
  // Gives the map position in metres of a point 10 m along the file's x axis, then rotation and
  // scale. The axis (0,1) points x north, so those 10 m land in the northing.
  const read = (unit: string, scale: string): number[] => {
    const g = context(`#1=IFCPROJECT('',$,$,$,$,$,$,$,#2); #2=IFCUNITASSIGNMENT((#3)); #3=IFCSIUNIT(*,.LENGTHUNIT.,${unit},.METRE.);
#4=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.); #5=IFCPROJECTEDCRS('EPSG:25832',$,$,$,$,$,#4); #6=IFCMAPCONVERSION($,#5,500000.,5000000.,100.,0.,1.,${scale});`);
    const { matrix, rotation, scale: k } = g.georef!;
    const metres = apply(matrix, 10 / g.lengthUnit, 0, 0).map((v) => v * g.lengthUnit);
    return clean([...metres, rotation, k]);
  };

  // In a millimetre file, `georef` weighs stated × 1000, stated, and 1000 / stated, and keeps the
  // one nearest 1. For 0.0009996 that is the product; for 0.9996 the product is 999.6, so the bare
  // value wins.
  it.each([
    ['a file in metres', '$', '$', 1],
    ['a file in millimetres that states the unit in its scale', '.MILLI.', '0.001', 1],
    ['a file in millimetres that states none', '.MILLI.', '$', 1],
    ['a map scale of its own', '.MILLI.', '0.0009996', 0.9996],
    ['a map scale without the unit', '.MILLI.', '0.9996', 0.9996],
  ])('%s lands on the map in its own unit', (_name, unit, scale, k) => {
    expect(read(unit, scale)).toEqual(clean([500000, 5000000 + 10 * k, 100, Math.PI / 2, k]));
  });

  it('is missing where the file states none', () => expect(context('#1=IFCPROJECT($,$,$,$,$,$,$,$,$);').georef).toBeUndefined());
});

describe('colours', () => {
  const SHADES = `#1=IFCCOLOURRGB($,1.,0.5,0.); #2=IFCSURFACESTYLESHADING(#1,0.25); #3=IFCSURFACESTYLE($,.BOTH.,(#2));
#4=IFCCOLOURRGB($,0.,0.,1.); #5=IFCSURFACESTYLERENDERING(#4,$,$,$,$,$,$,$,.FLAT.); #6=IFCSURFACESTYLE($,.BOTH.,(#5));`;
  // A transparency of 0.25 becomes an opacity of 0.75; blue states none and is opaque.
  const orange = { x: 1, y: 0.5, z: 0, w: 0.75 };
  const blue = { x: 0, y: 0, z: 1, w: 1 };

  it('come from an item, its assignment in older files, or its layer', () => {
    const g = context(`${SHADES} #10=IFCBLOCK($,1.,1.,1.); #11=IFCSTYLEDITEM(#10,(#3),$);
#12=IFCBLOCK($,1.,1.,1.); #13=IFCPRESENTATIONLAYERWITHSTYLE('',$,(#12),$,.T.,.F.,.F.,(#6)); #14=IFCBLOCK($,1.,1.,1.);`);
    const st = new Styles(g);
    expect([10, 12, 14].map((id) => st.itemColor(id))).toEqual([orange, blue, undefined]);
    const old = context(`#1=IFCCOLOURRGB($,0.,0.,1.); #5=IFCSURFACESTYLERENDERING(#1,$,$,$,$,$,$,$,.FLAT.); #6=IFCSURFACESTYLE($,.BOTH.,(#5));
#7=IFCPRESENTATIONSTYLEASSIGNMENT((#6)); #10=IFCBLOCK($,1.,1.,1.); #11=IFCSTYLEDITEM(#10,(#7),$);`, 'IFC2X3');
    expect(new Styles(old).itemColor(10)).toEqual(blue);
  });

  // The first layer of #20 has a material without a colour, so the search must go on to the
  // second. #32 has no material of its own and takes that of its type #33.
  it('of a product come from its material, else its type’s', () => {
    const g = context(`${SHADES}
#20=IFCWALL('',$,$,$,$,$,$,$,$); #21=IFCRELASSOCIATESMATERIAL('',$,$,$,(#20),#22); #22=IFCMATERIALLAYERSETUSAGE(#23,.AXIS2.,.POSITIVE.,0.,$);
#23=IFCMATERIALLAYERSET((#24,#25),$,$); #24=IFCMATERIALLAYER(#26,0.1,$,$,$,$,$); #25=IFCMATERIALLAYER(#27,0.1,$,$,$,$,$); #26=IFCMATERIAL('bare',$,$); #27=IFCMATERIAL('blue',$,$);
#28=IFCMATERIALDEFINITIONREPRESENTATION($,$,(#29),#27); #29=IFCSTYLEDREPRESENTATION(#31,$,$,(#30)); #30=IFCSTYLEDITEM($,(#6),$); #31=IFCGEOMETRICREPRESENTATIONCONTEXT($,$,3,$,$,$);
#32=IFCWALL('',$,$,$,$,$,$,$,$); #33=IFCWALLTYPE('',$,$,$,$,$,$,$,$,.SOLIDWALL.); #34=IFCRELDEFINESBYTYPE('',$,$,$,(#32),#33); #35=IFCRELASSOCIATESMATERIAL('',$,$,$,(#33),#27);
#36=IFCWALL('',$,$,$,$,$,$,$,$);`);
    const st = new Styles(g);
    expect([20, 32, 36].map((id) => st.productColor(id))).toEqual([blue, blue, undefined]);
  });
});
