/// What an infrastructure model holds: its listing, and where a selected element stands along an alignment.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { readAlignments } from '../../bim/ifc/infra/read-alignments';
import { IfcFile } from '../../bim/ifc/model';
import { start } from './app/start';

/**
 * Lengths are in metres. The alignment is one straight piece of 400 along x. The kerb stands 150
 * along it, with a sideways offset of -2. Both pipes use the kerb's shape, a circle of radius 0.1
 * extruded by 12, which gives a diameter of 200 mm and 2 × 12 = 24 m of pipe.
 */
const ROAD = `ISO-10303-21;
HEADER;
FILE_DESCRIPTION((''),'2;1');
FILE_NAME('','',(''),(''),'','','');
FILE_SCHEMA(('IFC4X3_ADD2'));
ENDSEC;
DATA;
#1=IFCPROJECT('0000000000000000000001',$,'Road',$,$,$,$,(#4),#2); #2=IFCUNITASSIGNMENT((#3)); #3=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);
#4=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-5,#5,$); #5=IFCAXIS2PLACEMENT3D(#6,$,$); #6=IFCCARTESIANPOINT((0.,0.,0.));
#10=IFCALIGNMENT('0000000000000000000010',$,'Main road',$,$,$,#11,$); #11=IFCPRODUCTDEFINITIONSHAPE($,$,(#12)); #12=IFCSHAPEREPRESENTATION(#4,'Axis','Curve2D',(#13));
#13=IFCCOMPOSITECURVE((#14),.F.); #14=IFCCURVESEGMENT(.CONTINUOUS.,#16,IFCLENGTHMEASURE(0.),IFCLENGTHMEASURE(400.),#17);
#16=IFCAXIS2PLACEMENT2D(#18,$); #17=IFCLINE(#18,#19); #18=IFCCARTESIANPOINT((0.,0.)); #19=IFCVECTOR(#20,1.); #20=IFCDIRECTION((1.,0.));
#30=IFCKERB('0000000000000000000030',$,'Kerb',$,$,#42,#50,$,.NOTDEFINED.); #42=IFCLINEARPLACEMENT($,#43,$);
#43=IFCAXIS2PLACEMENTLINEAR(#44,$,$); #44=IFCPOINTBYDISTANCEEXPRESSION(IFCLENGTHMEASURE(150.),-2.,$,$,#13);
#50=IFCPRODUCTDEFINITIONSHAPE($,$,(#51)); #51=IFCSHAPEREPRESENTATION(#4,'Body','SweptSolid',(#52));
#52=IFCEXTRUDEDAREASOLID(#53,#5,#54,12.); #53=IFCCIRCLEPROFILEDEF(.AREA.,$,$,0.1); #54=IFCDIRECTION((0.,0.,1.));
#60=IFCPIPESEGMENT('0000000000000000000060',$,'Pipe 1',$,$,$,#50,$,$); #61=IFCPIPESEGMENT('0000000000000000000061',$,'Pipe 2',$,$,$,#50,$,$);
ENDSEC;
END-ISO-10303-21;
`;

test('lists alignments, elements and pipes, and selects what a row counts', async () => {
  const { page, look } = await start({ desktop: false });
  await page.evaluate((text) => {
    const data = new DataTransfer();
    data.items.add(new File([text], 'road.ifc'));
    document.body.dispatchEvent(new DragEvent('drop', { dataTransfer: data, bubbles: true, cancelable: true }));
  }, ROAD);
  await page.waitForFunction(() => globalThis.halvynApp?.models.length === 1);
  // With void, nothing is handed back, so the test does not wait for the command to finish. It
  // waits for the rows of the dialog instead.
  await page.evaluate(() => void halvynApp.commands.execute('model.infra'));
  const listing = page.getByRole('dialog', { name: 'Infrastructure' });
  const rows = listing.locator('tbody tr');
  await rows.first().waitFor();
  await look('infrastructure');
  // The cells of a row are joined with a bar, so empty cells count too: the alignment has six, the
  // kerb five, the pipes three. The two pipes share one row because their diameter is the same.
  expect(await rows.evaluateAll((all) => all.map((row) => [...row.children].map((cell) => cell.textContent).join('|')))).toEqual([
    'Main road|0 m|400 m|400 m||',
    'Kerb|1|||',
    '200 mm|2|24 m',
  ]);
  // The wait for the download begins before the click, since an event that came earlier would be
  // missed.
  const [saved] = await Promise.all([page.waitForEvent('download'), listing.getByRole('button', { name: 'Save the alignments' }).click()]);
  // The saved file is read back outside the page, so its name and length of 400 come from the
  // written bytes and not from what the page remembers.
  const alone = new IfcFile(new Uint8Array(await readFile(await saved.path())));
  expect([saved.suggestedFilename(), readAlignments(alone).map(({ name, length }) => [name, length])]).toEqual(['road-alignments.ifc', [['Main road', 400]]]);
  await listing.getByRole('button', { name: 'Kerb' }).click();
  const properties = page.getByRole('region', { name: 'Along the alignment' }).or(page.locator('section, details').filter({ hasText: 'Along the alignment' })).first();
  await properties.getByText('Main road').waitFor();
  // The properties speak in millimetres: 150 m becomes 150000, and the offset of -2 m is told as
  // 2000 to the right, without a sign. [^]* also runs across line breaks.
  expect(await properties.innerText()).toMatch(/150000 mm[^]*To the right[^]*2000 mm/);
});
