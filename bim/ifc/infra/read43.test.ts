/*
 * Runs the infrastructure reader on IFC text kept inline and compares what comes out with values
 * that can be worked out by hand. The road model is parsed and read once, and that one reading
 * serves the tests of units, elements, the quantities file and the class summary. Tests that need
 * a damaged model or a placement query parse the text again. The last three tests go below the
 * full reading: they wrap a few lines in a geometry context and call the unit, placement and curve
 * helpers directly, to pin their limits.
 */
import { describe, expect, it } from 'vitest';
import { GeoCtx } from '../geometry/context';
import { ifcFile } from '../geometry/fixture';
import { quantitiesFile, summary } from './quantities-file';
import { alongAlignment, linearOf, read43, segmentLength, unitScales } from './read43';

// A road in millimetres: an alignment of 100 m and 60 m, two kerbs (one states its length), a pavement on the
// alignment, and a building's wall, which is not infrastructure.
const ROAD = `
#1=IFCPROJECT('p',$,'Road',$,$,$,$,$,#2); #2=IFCUNITASSIGNMENT((#3,#4,#5,#6));
#3=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.); #4=IFCSIUNIT(*,.AREAUNIT.,.MILLI.,.SQUARE_METRE.);
#5=IFCSIUNIT(*,.VOLUMEUNIT.,.DECI.,.CUBIC_METRE.); #6=IFCSIUNIT(*,.MASSUNIT.,.KILO.,.GRAM.);
#10=IFCALIGNMENT('a',$,'Axis',$,$,$,#11,$); #11=IFCPRODUCTDEFINITIONSHAPE($,$,(#12)); #12=IFCSHAPEREPRESENTATION($,'Axis','Curve2D',(#13));
#13=IFCCOMPOSITECURVE((#14,#15),.F.); #14=IFCCURVESEGMENT(.CONTINUOUS.,#16,IFCLENGTHMEASURE(0.),IFCLENGTHMEASURE(100000.),#17);
#15=IFCCURVESEGMENT(.CONTINUOUS.,#16,IFCLENGTHMEASURE(0.),IFCLENGTHMEASURE(-60000.),#17);
#16=IFCAXIS2PLACEMENT2D(#18,$); #17=IFCLINE(#18,#19); #18=IFCCARTESIANPOINT((0.,0.)); #19=IFCVECTOR(#20,1.); #20=IFCDIRECTION((1.,0.));
#30=IFCKERB('k1',$,'K1',$,$,$,$,$,.NOTDEFINED.); #31=IFCKERB('k2',$,'K2',$,$,$,$,$,.NOTDEFINED.);
#32=IFCRELDEFINESBYPROPERTIES('r1',$,$,$,(#30),#33); #33=IFCELEMENTQUANTITY('q1',$,'Qto_KerbBaseQuantities',$,$,(#34,#35,#36,#37));
#34=IFCQUANTITYLENGTH('Width',$,$,150.,$); #35=IFCQUANTITYLENGTH('Length',$,$,12500.,$); #36=IFCQUANTITYWEIGHT('GrossWeight',$,$,900.,$); #37=IFCQUANTITYTIME('Time',$,$,5.,$);
#40=IFCPAVEMENT('v',$,'Surface',$,$,#41,$,$,.FLEXIBLE.); #41=IFCLOCALPLACEMENT(#42,#50); #42=IFCLINEARPLACEMENT($,#43,$);
#43=IFCAXIS2PLACEMENTLINEAR(#44,$,$); #44=IFCPOINTBYDISTANCEEXPRESSION(IFCLENGTHMEASURE(150000.),-2000.,$,$,#13);
#45=IFCRELDEFINESBYPROPERTIES('r2',$,$,$,(#40),#46); #46=IFCELEMENTQUANTITY('q2',$,$,$,$,(#47,#48)); #47=IFCQUANTITYAREA($,$,$,5000000.,$); #48=IFCQUANTITYVOLUME('NetVolume',$,$,2000.,$);
#50=IFCAXIS2PLACEMENT3D(#51,$,$); #51=IFCCARTESIANPOINT((0.,0.,0.)); #52=IFCWALL('w',$,'Wall',$,$,$,$,$,.NOTDEFINED.);
#60=IFCREFERENT('s',$,'Start',$,$,#42,$,.STATION.); #61=IFCRELDEFINESBYPROPERTIES('r3',$,$,$,(#60),#62);
#62=IFCPROPERTYSET('ps',$,'Pset_Stationing',$,(#63)); #63=IFCPROPERTYSINGLEVALUE('Station',$,IFCLENGTHMEASURE(1150000.),$);`;

describe('infrastructure reading', () => {
  // Read while the suite is being collected and shared by the tests below, so a test must leave it
  // unchanged; an error here would stop the whole suite.
  const reading = read43(ifcFile(ROAD));

  it('finds elements, stations and lengths in SI units', () => {
    // The prefix applies before the power: milli gives 0.001² = 1e-6 for areas and deci 0.1³ =
    // 1e-3 for volumes. Rounding in those powers is why they are compared loosely.
    expect(reading.scales).toEqual({ length: 0.001, area: expect.closeTo(1e-6, 15), volume: expect.closeTo(1e-3, 12), mass: 1 });
    // Alignments are added before the other elements. The wall is left out because it fits no
    // group, has no placement and stands in no facility.
    expect(reading.elements.map((e) => e.cls)).toEqual(['IfcAlignment', 'IfcKerb', 'IfcKerb', 'IfcPavement']);
    // The second segment states -60000, and lengths add by magnitude: (100000 + 60000) × 0.001 =
    // 160.
    expect(reading.alignments).toEqual([{ id: 10, name: 'Axis', length: 160 }]);
    expect(reading.referents).toMatchObject([{ name: 'Start', station: 1150 }]);
    const pavement = reading.elements[3];
    // Linear positions stay in file units, here millimetres, unlike the quantities. The pavement
    // reaches its linear placement through one local placement, and the two offsets not given read
    // as 0.
    expect(pavement.linear).toEqual({ distance: 150000, lateral: -2000, vertical: 0, longitudinal: 0, curve: 13 });
    // A set without a name becomes "Quantities", and a quantity without one takes its kind as its
    // name.
    expect([...pavement.quantities.keys()]).toEqual(['Quantities.area', 'Quantities.NetVolume']);
  });

  it('counts and adds up by class in the quantities file', () => {
    const file = quantitiesFile(reading, { project: 'x'.repeat(250), made: new Date('2026-01-31T09:15:00.789Z') });
    expect(Object.keys(file)).toEqual(['format', 'version', 'app', 'project', 'made', 'items']);
    expect([file.project.length, file.made, file.app]).toEqual([200, '2026-01-31T09:15:00Z', 'Halvyn']);
    // The kerb's 12500 mm become 12.5 m, and the pavement's 2000 cubic decimetres become 2 m³. The
    // kerb's weight and the pavement's unnamed area get no row.
    expect(file.items).toEqual([
      { key: 'ifc43:alignment:count', name: 'Alignment: count', unit: 'EA', qty: 1, note: '1 element(s) in the IFC file.' },
      { key: 'ifc43:alignment:length', name: 'Alignment: length', unit: 'm', qty: 160, note: 'Stated by all 1 element(s).' },
      { key: 'ifc43:kerb:notdefined:count', name: 'Kerb: count', unit: 'EA', qty: 2, note: '2 element(s) in the IFC file.' },
      { key: 'ifc43:kerb:notdefined:length', name: 'Kerb: length', unit: 'm', qty: 12.5, note: '1 of 2 element(s) state no length and add nothing.' },
      { key: 'ifc43:pavement:flexible:count', name: 'Pavement (flexible): count', unit: 'EA', qty: 1, note: '1 element(s) in the IFC file.' },
      { key: 'ifc43:pavement:flexible:volume', name: 'Pavement (flexible): volume', unit: 'm³', qty: 2, note: 'Stated by all 1 element(s).' },
    ]);
  });

  it('reads on past lines that do not read', () => {
    // Breaks two lines: the kerb's quantity set gets a bracket too many and the area unit loses
    // its closing dot. Only the kerb's quantities go; the alignment's single one is the curve
    // length that the reader adds itself.
    const torn = ifcFile(ROAD.replace("'Qto_KerbBaseQuantities',$,$,(", "'Qto_KerbBaseQuantities',$,$,((").replace('.AREAUNIT.', '.AREAUNIT'));
    expect(read43(torn).elements.map((e) => [e.cls, e.quantities.size])).toEqual([['IfcAlignment', 1], ['IfcKerb', 0], ['IfcKerb', 0], ['IfcPavement', 2]]);
  });

  it('says in metres where an element stands along its alignment', () => {
    expect(alongAlignment(ifcFile(ROAD), 40)).toMatchObject({ alignment: 'Axis', distance: 150, lateral: -2 });
    // This kerb has no placement at all, so there is nothing to follow to an alignment.
    expect(alongAlignment(ifcFile(ROAD), 30)).toBeUndefined();
  });

  it('prefers an element’s own length to other lengths', () => {
    // The first kerb states a width of 150 mm as well; adding it in would give 12.65.
    expect(summary(reading).find((row) => row.cls === 'IfcKerb')).toMatchObject({ count: 2, length: 12.5, counted: { length: 1, area: 0, volume: 0 } });
  });
});

it('units of conversions with powers and grams come out in SI', () => {
  const g = new GeoCtx(
    ifcFile(`#1=IFCPROJECT('p',$,$,$,$,$,$,$,#2); #2=IFCUNITASSIGNMENT((#3,#6));
#3=IFCCONVERSIONBASEDUNIT($,.MASSUNIT.,'POUND',#4); #4=IFCMEASUREWITHUNIT(IFCMASSMEASURE(0.4536),#5); #5=IFCSIUNIT(*,.MASSUNIT.,.KILO.,.GRAM.);
#6=IFCCONVERSIONBASEDUNIT($,.AREAUNIT.,'ODD',#7); #7=IFCMEASUREWITHUNIT(IFCAREAMEASURE(100.),#8); #8=IFCSIUNIT(*,.AREAUNIT.,.MILLI.,.SQUARE_METRE.);`),
  );
  // The pound is 0.4536 of a kilogram, the unit that counts as 1. The odd area is 100 square
  // millimetres, 100 × 1e-6 = 1e-4.
  expect(unitScales(g)).toMatchObject({ mass: 0.4536, area: expect.closeTo(1e-4, 12) });
});

it('a linear placement is found up to six placements away', () => {
  // Each local placement is relative to the one numbered just below it, so the number less one is
  // its distance from the linear placement #1.
  const chain = [2, 3, 4, 5, 6, 7, 8].map((id) => `#${id}=IFCLOCALPLACEMENT(#${id - 1},$);`).join(' ');
  const g = new GeoCtx(
    ifcFile(`#1=IFCLINEARPLACEMENT($,#10,$); ${chain} #10=IFCAXIS2PLACEMENTLINEAR(#11,$,$); #11=IFCPOINTBYDISTANCEEXPRESSION(IFCLENGTHMEASURE(7.),$,$,$,$);`),
  );
  // From #7 the linear placement is met at depth 6, the last one allowed; from #8 it would be at
  // depth 7.
  expect(linearOf(g, 7)?.distance).toBe(7);
  expect(linearOf(g, 8)).toBeUndefined();
});

it('a curve with a foreign segment has no length', () => {
  const g = new GeoCtx(ifcFile('#1=IFCCOMPOSITECURVE((#2,#3),.F.); #2=IFCCURVESEGMENT($,$,$,IFCLENGTHMEASURE(5.),$); #3=IFCCOMPOSITECURVESEGMENT($,.T.,$); #4=IFCCOMPOSITECURVE((#2),.F.); #5=IFCPOLYLINE(());'));
  // Curve 1 gives nothing although its first segment states 5, since a partial sum would pass for
  // the whole. Curve 5 is a polyline, which has no segments to add.
  expect([1, 4, 5].map((id) => segmentLength(g, id))).toEqual([undefined, 5, undefined]);
});
