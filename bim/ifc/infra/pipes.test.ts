/*
 * Reads small IFC texts through readPipes and compares runs, bores and problems. Both cases share
 * the same shapes and add their own elements after them.
 */
import { expect, it } from 'vitest';
import { ifcFile } from '../geometry/fixture';
import { readPipes } from './pipes';

/**
 * The direction #4 has length 2, so a run of the right length shows that it is normalised before
 * the depth of 4 applies.
 */
const SHAPES = `#1=IFCCARTESIANPOINT((1.,2.,3.)); #2=IFCAXIS2PLACEMENT3D(#1,$,$); #3=IFCLOCALPLACEMENT($,#2); #4=IFCDIRECTION((0.,2.,0.));
#5=IFCCIRCLEHOLLOWPROFILEDEF(.AREA.,$,$,0.055,0.005); #6=IFCEXTRUDEDAREASOLID(#5,#2,#4,4.); #7=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,1.,1.); #8=IFCEXTRUDEDAREASOLID(#7,$,$,4.);
#9=IFCPRODUCTDEFINITIONSHAPE($,$,(#10,#11)); #10=IFCSHAPEREPRESENTATION($,'Axis','Curve3D',(#12)); #11=IFCSHAPEREPRESENTATION($,'Body','SweptSolid',(#6,#8)); #12=IFCPOLYLINE((#1,#1));
#13=IFCPRODUCTDEFINITIONSHAPE($,$,(#14)); #14=IFCSHAPEREPRESENTATION($,'Body','SweptSolid',(#8));`;

it('pipes are straight runs in millimetres, with notes on those that are not', () => {
  const { pipes, problems } = readPipes(
    ifcFile(`${SHAPES} #20=IFCPIPESEGMENT('',$,'P1',$,$,#3,#9,$,$); #21=IFCPIPESEGMENT('',$,'P2',$,$,#3,#13,$,$); #22=IFCPIPESEGMENT('',$,'$&',$,$,#3,$,$,$); #23=IFCWALL('',$,$,$,$,#3,#9,$,$);`),
  );
  // For 20, placement and solid position each add (1, 2, 3) m, giving 2000, 4000, 6000; the bore
  // is 2 × 0.055 m = 110 mm.
  expect(pipes).toEqual([
    { id: 20, body: { a: [2000, 4000, 6000], b: [2000, 8000, 6000], bore: 110 } },
    { id: 21, body: { a: [1000, 2000, 3000], b: [1000, 2000, 7000], bore: 0 } },
  ]);
  // The name $& must survive as it is: a plain replacement string would turn it back into {name}.
  expect(problems.map((p) => [p.code, p.severity, p.text])).toEqual([
    ['pipes.bore', 'info', 'P2 is not round, so its bore is not known.'],
    ['pipes.body', 'warning', '$& has no straight body that can be read as a pipe.'],
  ]);
});

it('in IFC2X3 a flow segment is a pipe by its type', () => {
  const { pipes } = readPipes(
    ifcFile(`${SHAPES} #20=IFCFLOWSEGMENT('',$,$,$,$,#3,#9,$); #21=IFCFLOWSEGMENT('',$,$,$,$,#3,#9,$); #22=IFCPIPESEGMENTTYPE('',$,$,$,$,$,$,$,$,.RIGIDSEGMENT.); #23=IFCRELDEFINESBYTYPE('',$,$,$,(#21),#22);`, 'IFC2X3'),
  );
  // Segment 20 has no type relation, so it is left out.
  expect(pipes.map((p) => p.id)).toEqual([21]);
});
