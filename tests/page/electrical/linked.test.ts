/// Sockets on the walls of a linked file: they stand where its wall stands, also when somebody moves that wall there.

import { readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

/// A wall by another program, from 0 to 4 m at a distance from the axis, 200 mm thick.
const wall = (y: number) => `#30=IFCAXIS2PLACEMENT2D(#31,$);
#31=IFCCARTESIANPOINT((2000.,${y}.));
#32=IFCRECTANGLEPROFILEDEF(.AREA.,$,#30,4000.,200.);
#33=IFCDIRECTION((0.,0.,1.));
#34=IFCEXTRUDEDAREASOLID(#32,#10,#33,2800.);
#35=IFCSHAPEREPRESENTATION(#2,'Body','SweptSolid',(#34));
#36=IFCPRODUCTDEFINITIONSHAPE($,$,(#35));
#37=IFCWALL('0000000000000000000030',$,'Wall',$,$,#13,#36,$,$);
#38=IFCRELCONTAINEDINSPATIALSTRUCTURE('0000000000000000000031',$,$,$,(#37),#16);
ENDSEC;
END-ISO`;

test('a socket on a linked wall goes where that wall goes', async () => {
  const house = await emptyHouse();
  const empty = await readFile(house, 'utf8');
  const linked = join(dirname(house), 'structure.ifc');
  // The closing lines of the empty house give way to the wall, whose text ends with the same
  // lines. Each call starts from `empty`, so a second write moves the wall and does not add
  // another. The wall refers to entities such as `#13` and `#16` of that house, and its own
  // numbers from `#30` must be free there.
  const write = (y: number) => writeFile(linked, empty.replace('ENDSEC;\nEND-ISO', wall(y)));
  await write(1000);
  // The folder is stored before the app starts, so that the linked file can be found by name. The
  // path is handed over as an argument because the callback runs in the browser, where variables
  // of the test do not exist.
  const app = await draw(house, { prepare: (to) => to.addInitScript((at) => localStorage.setItem('orvane.folders', JSON.stringify([at])), dirname(house)) });
  const { page, click, to, press, tool, look } = app;
  await page.evaluate(() => void halvynApp.commands.execute('model.links'));
  await page.getByRole('button', { name: 'Link a file…' }).click();
  await page.getByRole('option', { name: /structure/ }).dblclick();
  await page.getByText('structure.ifc is linked.').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click();

  // assistants see its wall, too
  await page.evaluate(() => halvynApp.host.control!.configure!({ enabled: true, groups: ['read'] }));
  // Calls a tool by its name, as an assistant would, and returns the structured part of the
  // answer.
  const told = (tool: string) => page.evaluate(async (name) => (await halvynApp.host.control!.call!(name, {})).structuredContent, tool);
  // The profile is 4000 long about x = 2000, hence the ends at 0 and 4000.
  await expect.poll(() => told('link_walls_list')).toMatchObject({ total: 1, walls: [{ a: [0, 1000], b: [4000, 1000], thickness_mm: 200, link_name: 'structure.ifc' }] });
  expect(await told('links_list')).toMatchObject({ links: [{ name: 'structure.ifc', loaded: true }] });

  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -1000, y0: -1000, x1: 5000, y1: 3000 }));
  await page.getByRole('tab', { name: 'Services', exact: true }).click();
  await tool('Socket');
  await to(1500, 1250);
  await look('electrical-linked');
  // The wall's near face is at 1000 + 200 / 2 = 1100, so the click is 150 mm away from it.
  await click(1500, 1250);
  await press('Escape');
  await press('Escape');
  // The lowest y of each symbol's outline, which for a socket on this side lies close to the
  // wall's face.
  const places = () =>
    page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.symbols.flatMap(({ poly, guid }) => (poly && guid ? [Math.round(Math.min(...poly.map(([, y]) => y)))] : [])));
  const [before, ...others] = await places();
  // The socket must lie within 50 mm of the face at 1100, and the empty rest shows that it is the
  // only symbol.
  expect([before >= 1050 && before <= 1150, others]).toEqual([true, []]);
  // Just the file on disk changes, as if another program had saved it. The socket has to follow by
  // 1600 - 1000 = 600 without any action in the app.
  await write(1600);
  await expect.poll(places).toEqual([before + 600]);
  await app.idle();
  // Undo takes back the socket's move, not the file, whose wall stays at 1600.
  await press('Control+z');
  await expect.poll(places).toEqual([before]);

  // placing the file elsewhere takes it along, in the same step
  await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    // The shift is in the last group of four: 500 along y. With the file's own 600 the socket ends
    // 1100 from where it began.
    const m = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 500, 0, 1];
    kit.commit(kit.ask('placeLink', 'link-1', { mode: 'points', m }) as Parameters<typeof kit.commit>[0], { label: 'structure.ifc', verb: 'placed' });
  });
  await expect.poll(places).toEqual([before + 1100]);
  await app.idle();
  await press('Control+z');
  await expect.poll(places).toEqual([before]);
  // The same single undo has to reset the link's placement as well as the socket.
  expect(await told('links_list')).toMatchObject({ links: [{ mode: 'file' }] });
});
