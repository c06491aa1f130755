/// Other open models are seen in plans and elevations, too, and leave them when they are hidden.

import { readFile, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { drawIn, emptyHouse } from '../plan/draws';
import { openApp } from '../harness';

/// A box of 3 × 2 × 2.5 m on the ground floor.
const SHED = `#30=IFCAXIS2PLACEMENT2D(#31,$);
#31=IFCCARTESIANPOINT((9500.,1000.));
#32=IFCRECTANGLEPROFILEDEF(.AREA.,$,#30,3000.,2000.);
#33=IFCDIRECTION((0.,0.,1.));
#34=IFCEXTRUDEDAREASOLID(#32,#10,#33,2500.);
#35=IFCSHAPEREPRESENTATION(#2,'Body','SweptSolid',(#34));
#36=IFCPRODUCTDEFINITIONSHAPE($,$,(#35));
#37=IFCBUILDINGELEMENTPROXY('0000000000000000000030',$,'Shed',$,$,#13,#36,$,$);
#38=IFCRELCONTAINEDINSPATIALSTRUCTURE('0000000000000000000031',$,$,$,(#37),#16);
ENDSEC;
END-ISO`;

// The box has to show up as one cut and go again on hiding. The house file adds no cut of its own,
// so both numbers, 1 and then 0, speak for the shed alone.
test('a second model stands in the plan and in the elevation until it is hidden', async () => {
  const file = await emptyHouse();
  const shed = file.replace('house.ifc', 'shed.ifc');
  // SHED ends with the same two lines that it replaces, so the rest of the file's end stays in
  // place. Its references to #2, #10, #13 and #16 must exist in the house file. A $ before a comma
  // or bracket is inserted as it stands; before an apostrophe, replace would read it as a pattern.
  await writeFile(shed, (await readFile(file, 'utf8')).replace('ENDSEC;\nEND-ISO', SHED));
  const { PAGES: pages } = process.env;
  const app = await drawIn(await openApp({ ...(pages && { pages }), files: [file, shed] }));
  const { page } = app;
  await expect.poll(() => page.evaluate(() => halvynApp.models.length)).toBe(2);
  const cuts = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.cut.length);
  await expect.poll(cuts).toBe(1);

  await page.getByRole('tab', { name: 'North' }).click();
  // The picture is taken after the waiting sign has gone.
  await page.locator('.waits').waitFor({ state: 'detached' });
  await app.look('together-elevation');
  await page.getByRole('tab', { name: 'Ground floor' }).click();
  await app.look('together-plan');
  await page.getByRole('button', { name: 'Hide shed.ifc' }).click();
  await expect.poll(cuts).toBe(0);
});
