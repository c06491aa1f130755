/*
 * Moves a wall whose body is clipped three times, then measures what became of each cut. The
 * clippings are spliced into the sample model's text, so the model is opened with them already
 * nested round the wall's solid. After the change the wall is read again: two cuts have to be
 * openings of it, and the third has to show in the lower edge of its profile.
 */
import { expect, test } from 'vitest';
import { itemMesh } from '../ifc/geometry/items';
import { apply } from '../ifc/geometry/math';
import { HOUSE, openIfc } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { readWalls } from './wall-model';
import { changeWall } from './wall-ops';

/// A wall of 4 × 0.2 × 2.5 m. A beam rests in its far half, a slab on half of its top, and it stands over a step.
const CUT = HOUSE
  .replace("#32=IFCSHAPEREPRESENTATION(#3,'Body','SweptSolid',(#31));", "#32=IFCSHAPEREPRESENTATION(#3,'Body','Clipping',(#95));")
  .replace('#34=IFCLOCALPLACEMENT(#11,#10);', '#34=IFCLOCALPLACEMENT(#11,#91);')
  .replace('#31=IFCEXTRUDEDAREASOLID(#24,', '#31=IFCEXTRUDEDAREASOLID(#62,') + `
#60=IFCCARTESIANPOINT((2.,0.1));
#61=IFCAXIS2PLACEMENT2D(#60,$);
#62=IFCRECTANGLEPROFILEDEF(.AREA.,$,#61,4.,0.2);
#63=IFCCARTESIANPOINT((1.1,0.2));
#64=IFCAXIS2PLACEMENT2D(#63,$);
#65=IFCRECTANGLEPROFILEDEF(.AREA.,$,#64,0.2,0.2);
#66=IFCCARTESIANPOINT((0.,0.,2.));
#67=IFCAXIS2PLACEMENT3D(#66,$,$);
#68=IFCEXTRUDEDAREASOLID(#65,#67,#8,0.3);
#69=IFCBOOLEANRESULT(.DIFFERENCE.,#31,#68);
#70=IFCCARTESIANPOINT((0.,0.,2.4));
#71=IFCDIRECTION((0.,0.,-1.));
#72=IFCAXIS2PLACEMENT3D(#70,#71,#9);
#73=IFCPLANE(#72);
#74=IFCCARTESIANPOINT((0.,0.));
#75=IFCCARTESIANPOINT((4.,0.));
#76=IFCCARTESIANPOINT((4.,0.1));
#77=IFCCARTESIANPOINT((0.,0.1));
#78=IFCPOLYLINE((#74,#75,#76,#77,#74));
#79=IFCPOLYGONALBOUNDEDHALFSPACE(#73,.T.,#10,#78);
#80=IFCBOOLEANCLIPPINGRESULT(.DIFFERENCE.,#69,#79);
#81=IFCCARTESIANPOINT((0.,0.,0.25));
#82=IFCAXIS2PLACEMENT3D(#81,#8,#9);
#83=IFCPLANE(#82);
#84=IFCCARTESIANPOINT((2.,-1.));
#85=IFCCARTESIANPOINT((3.,-1.));
#86=IFCCARTESIANPOINT((3.,1.));
#87=IFCCARTESIANPOINT((2.,1.));
#88=IFCPOLYLINE((#84,#85,#86,#87,#84));
#89=IFCPOLYGONALBOUNDEDHALFSPACE(#83,.T.,#10,#88);
#90=IFCCARTESIANPOINT((0.,5.,0.));
#91=IFCAXIS2PLACEMENT3D(#90,$,$);
#95=IFCBOOLEANCLIPPINGRESULT(.DIFFERENCE.,#80,#89);
`;

test("cuts for beams and slabs stay in another program's wall when it is moved", async () => {
  const model = await openIfc(CUT);
  const w = new ModelWriter(null, model.api, model.mid);
  // Reads the model anew at each call, so the checks after the change see what was written and not
  // the old wall.
  const wall = () => readWalls(w).find(({ name }) => name === 'B')!;
  const { guid, a, b } = wall();
  changeWall(guid, { a: [a[0], a[1] + 1000], b: [b[0], b[1] + 1000] })({ W: null, ...model });

  const storey = w.read.r(wall().storey, 'ObjectPlacement')!;
  // Corners are brought into the storey's placement, so the boxes show where the openings lie in
  // the building, whatever placement they hang from.
  const boxes = w.hostIndex().voids.get(wall().id)!.map((id) => {
    const place = w.relMatrix(storey, w.read.r(id, 'ObjectPlacement')!);
    const { pos } = itemMesh(w.read, w.bodyItemsOf(id)[0])!;
    const corners = Array.from({ length: pos.length / 3 }, (_, i) => apply(place, pos[3 * i] * 1000, pos[3 * i + 1] * 1000, pos[3 * i + 2] * 1000));
    return [0, 1, 2].map((axis) => [Math.min, Math.max].map((pick) => Math.round(pick(...corners.map((corner) => corner[axis])))));
  });
  // The slab's half space starts at 2400 and goes 10 mm past the wall's top at 2500, hence 2510.
  // The beam keeps its whole solid, 6100 to 6300, though the wall's face is at 6200. Sorting by x
  // makes the order of writing irrelevant.
  expect(boxes.sort((p, q) => p[0][0] - q[0][0])).toEqual([
    [[0, 4000], [6000, 6100], [2400, 2510]],
    [[1000, 1200], [6100, 6300], [2000, 2300]],
  ]);
  // The step takes the full thickness at the foot, so it is no opening but part of the profile.
  // Its sides each take 1 mm of length, which keeps the stations rising.
  const foot = wall().shape?.profile?.bottom?.map(([s, z]) => [Math.round(s), Math.round(z)]);
  expect(foot).toEqual([[0, 0], [2000, 0], [2001, 250], [3000, 250], [3001, 0], [4000, 0]]);
});
