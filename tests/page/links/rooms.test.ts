/// Who plans the lights of a house that somebody else has drawn has its rooms from the linked file.

import { readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

/// A room of 4 × 3 m on the ground floor, as another program writes it.
const OFFICE = `#30=IFCAXIS2PLACEMENT2D(#31,$);
#31=IFCCARTESIANPOINT((2000.,1500.));
#32=IFCRECTANGLEPROFILEDEF(.AREA.,$,#30,4000.,3000.);
#33=IFCDIRECTION((0.,0.,1.));
#34=IFCEXTRUDEDAREASOLID(#32,#10,#33,2500.);
#35=IFCSHAPEREPRESENTATION(#2,'Body','SweptSolid',(#34));
#36=IFCPRODUCTDEFINITIONSHAPE($,$,(#35));
#37=IFCSPACE('0000000000000000000030',$,'101',$,$,#13,#36,'Office',.ELEMENT.,.SPACE.,$);
#38=IFCRELAGGREGATES('0000000000000000000031',$,$,$,#16,(#37));
ENDSEC;
END-ISO`;

test('a room of a linked file is lit by the lights of this one', async () => {
  const house = await emptyHouse();
  // The room goes into a second file beside the house, and the house itself stays empty. `OFFICE`
  // ends with the text it replaces, so the data section is closed again.
  await writeFile(join(dirname(house), 'architecture.ifc'), (await readFile(house, 'utf8')).replace('ENDSEC;\nEND-ISO', OFFICE));
  // Makes the folder known before the page starts, so that the file is offered for linking.
  const app = await draw(house, { prepare: (to) => to.addInitScript((at) => localStorage.setItem('orvane.folders', JSON.stringify([at])), dirname(house)) });
  const { page, click, press, tool } = app;
  await page.evaluate(() => void halvynApp.commands.execute('model.links'));
  await page.getByRole('button', { name: 'Link a file…' }).click();
  await page.getByRole('option', { name: /architecture/ }).dblclick();
  await page.getByText('architecture.ifc is linked.').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click();

  // The room reaches from 0 to 4000 and from 0 to 3000; this shows it with a metre to spare on
  // each side, so that the click below lands in the plan.
  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -1000, y0: -1000, x1: 5000, y1: 4000 }));
  await page.getByRole('tab', { name: 'Services', exact: true }).click();
  await tool('Light');
  // The middle of the linked room. The light itself belongs to the open model.
  await click(2000, 1500);
  await press('Escape');
  await press('Escape');
  await page.evaluate(() => halvynApp.commands.execute('check.mepcalc'));
  const panel = page.locator('.calc');
  await panel.getByRole('combobox', { name: 'Calculations' }).selectOption('light');
  // The title is put together from the number and the name of the space and its storey.
  await panel.getByText('101 Office · Ground floor').waitFor();
  await panel.getByText(/\d+ lux/).first().waitFor();
  await panel.getByText('The rooms are those of architecture.ifc.').waitFor();
  await app.look('linked-rooms');
  // The house has neither walls nor rooms, so with its own rooms chosen there is nothing left to
  // calculate. This shows that the room above really came from the link.
  await panel.getByRole('combobox', { name: 'Rooms' }).selectOption('Own');
  await panel.getByText('No walls close a room yet.').waitFor();

  // The tools have to be switched on, with the group for reading, before they are called below.
  await page.evaluate(() => halvynApp.host.control!.configure!({ enabled: true, groups: ['read'] }));
  const told = (name: string) => page.evaluate(async (asked) => (await halvynApp.host.control!.call!(asked, {})).structuredContent, name);
  // The area follows from the 4000 × 3000 profile: 12 m².
  expect(await told('link_rooms_list')).toMatchObject({ total: 1, rooms: [{ name: '101 Office', level: 'Ground floor', area_m2: 12, read_from: 'space' }] });
  // The answer still names the links although the panel was just set to its own rooms, so the
  // choice made there does not count here. The one device is the light placed above.
  expect(await told('loads_check')).toMatchObject({ rooms_from: 'links', links: ['architecture.ifc'], rooms: [{ name: '101 Office', devices: 1 }] });
});
