/// A linked file stands where the map says, looks different in one view, and follows its file on the disk.

import { readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

/// Where a file stands on the map, in metres.
const onMap = (east: number) => `#50=IFCPROJECTEDCRS('EPSG:25832',$,$,$,$,$,$);
#51=IFCMAPCONVERSION(#2,#50,${east}.,5000000.,0.,1.,0.,0.001);
ENDSEC;
END-ISO`;
/// A box through both storeys.
const tower = (width: number) => `#30=IFCAXIS2PLACEMENT2D(#31,$);
#31=IFCCARTESIANPOINT((1500.,1000.));
#32=IFCRECTANGLEPROFILEDEF(.AREA.,$,#30,${width}.,2000.);
#33=IFCDIRECTION((0.,0.,1.));
#34=IFCEXTRUDEDAREASOLID(#32,#10,#33,6000.);
#35=IFCSHAPEREPRESENTATION(#2,'Body','SweptSolid',(#34));
#36=IFCPRODUCTDEFINITIONSHAPE($,$,(#35));
#37=IFCBUILDINGELEMENTPROXY('0000000000000000000030',$,'Tower',$,$,#13,#36,$,$);
#39=IFCBUILDINGELEMENTPROXY('0000000000000000000032',$,'Lift shaft',$,$,#13,#36,$,$);
#38=IFCRELCONTAINEDINSPATIALSTRUCTURE('0000000000000000000031',$,$,$,(#37,#39),#16);
${onMap(500_004)}`;

test('a file drawn in the map’s own coordinates stands exactly where it belongs', async () => {
  const house = await emptyHouse();
  const empty = await readFile(house, 'utf8');
  // The text looked for is the end of the data section, and `onMap` ends with the same text, so
  // the new lines land inside the section and the file stays complete. The header has an ENDSEC
  // too, but no END-ISO after it. A `$` can be special in a replacement, though not before a comma
  // or a bracket, as here.
  await writeFile(house, empty.replace('ENDSEC;\nEND-ISO', onMap(500_000)));
  // thousands of kilometres from its own origin
  const far = tower(2300).replace('(1500.,1000.)', '(500005350.,5000001000.)').replace(onMap(500_004), onMap(0).replace('5000000.', '0.'));
  await writeFile(join(dirname(house), 'survey.ifc'), empty.replace('ENDSEC;\nEND-ISO', far));
  const { page, look } = await draw(house, { prepare: (to) => to.addInitScript((at) => localStorage.setItem('orvane.folders', JSON.stringify([at])), dirname(house)) });
  // `void` drops the promise of the command, as evaluate would otherwise wait for it while the
  // dialog it opens still needs to be used.
  await page.evaluate(() => void halvynApp.commands.execute('model.links'));
  await page.getByRole('button', { name: 'Link a file…' }).click();
  await page.getByRole('option', { name: /survey/ }).dblclick();
  await page.getByText('survey.ifc is linked.').waitFor();
  await page.getByLabel('Placed').selectOption('map');
  const reach = () =>
    page.evaluate(() => {
      // The segments are flat lists of x and y in turn, so the even places are the x values. While
      // nothing is cut the list is empty and min gives Infinity, which matches nothing, and the
      // poll goes on.
      const xs = halvynApp.ST.modelUi!.kit.pv.scene.cut[0]?.segs.filter((_, i) => i % 2 === 0) ?? [];
      return [Math.min(...xs), Math.max(...xs)].map(Math.round);
    });
  await expect.poll(reach).toEqual([4200, 6500]);
  await look('link-far');
});

test('a linked file is placed by the map, pale in one plan only, and read again when it changes', async () => {
  const house = await emptyHouse();
  const empty = await readFile(house, 'utf8');
  const linked = join(dirname(house), 'tower.ifc');
  // The house lies at 500000 m east and the tower at 500004 m, so placing by the map moves the
  // tower by 4000 mm.
  await writeFile(house, empty.replace('ENDSEC;\nEND-ISO', onMap(500_000)));
  await writeFile(linked, empty.replace('ENDSEC;\nEND-ISO', tower(3000)));
  const app = await draw(house, { prepare: (to) => to.addInitScript((at) => localStorage.setItem('orvane.folders', JSON.stringify([at])), dirname(house)) });
  const { page } = app;
  const dialog = page.getByRole('dialog');
  const openLinks = () => page.evaluate(() => void halvynApp.commands.execute('model.links'));
  const close = () => dialog.getByRole('button', { name: 'Close' }).last().click();
  /// The cut of the tower in the plan shown: whether it is pale, and from where to where it goes.
  const cut = () =>
    page.evaluate(() => {
      const { pv, kb } = halvynApp.ST.modelUi!.kit;
      // The keys of the open model start at `kb` and span 2 ** 28; whatever lies outside that
      // range comes from another model. The first one found will do, as both elements of the tower
      // have the same shape.
      const found = pv.scene.cut.find(({ key }) => key >= kb + 2 ** 28 || key < kb);
      const xs = found?.segs.filter((_, i) => i % 2 === 0).map(Math.round) ?? [];
      // Stays undefined while no linked element is cut, so a poll cannot take an empty plan for
      // one that is not pale.
      return found && { pale: !!found.pale, x: [Math.min(...xs), Math.max(...xs)] };
    });

  await openLinks();
  await page.getByRole('button', { name: 'Link a file…' }).click();
  await page.getByRole('option', { name: /tower/ }).dblclick();
  await page.getByText('tower.ifc is linked.').waitFor();
  // By its own coordinates the box is centred at 1500 and 3000 wide, hence 0 to 3000. By the map,
  // 4000 is added to both ends.
  await expect.poll(cut).toEqual({ pale: false, x: [0, 3000] });
  await page.getByLabel('Placed').selectOption('map');
  await expect.poll(cut).toEqual({ pale: false, x: [4000, 7000] });

  const look = async (style: string, where: string) => {
    // The button bears the name of the look in force, so it is called otherwise on the second call
    // than on the first.
    await dialog.getByRole('button', { name: /As drawn|One colour/ }).click();
    await page.getByLabel('Lines').selectOption(style);
    if (where === 'In all views') await app.look('link-look');
    await page.getByRole('button', { name: where }).click();
  };
  await look('color', 'In all views');
  await expect.poll(cut).toMatchObject({ pale: false });
  await look('pale', 'Only in this view');
  await expect.poll(cut).toMatchObject({ pale: true });
  await app.look('links-dialog');
  await close();
  // The look was set for one view only, so the other storey has to keep the general one, and the
  // ground floor must still be pale on the way back.
  await page.getByRole('tab', { name: 'Upper floor' }).click();
  await expect.poll(cut).toMatchObject({ pale: false });
  await page.getByRole('tab', { name: 'Ground floor', exact: true }).click();
  await expect.poll(cut).toMatchObject({ pale: true });
  await app.look('link-pale');

  // a sheet shows it on a storey that was never on the screen
  const onSheet = () => page.evaluate(async () => (await halvynApp.ST.modelUi!.kit.sceneFor(halvynApp.ST.modelUi!.kit.S.levels[1].id)).cut.length);
  // Two elements share the one box, which is 6000 high and so passes through this storey as well.
  expect(await onSheet()).toBe(2);

  // who plans lights works in the ceiling plan
  await page.evaluate(() => halvynApp.ST.openViews!.openByKey(`rcp:${halvynApp.ST.modelUi!.kit.level!.guid}`));
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.viewRange.kind)).toBe('rcp');
  // The ceiling plan of the same storey is a view of its own: the tower stands in the same place,
  // but the pale look of the floor plan does not reach it.
  await expect.poll(cut).toEqual({ pale: false, x: [4000, 7000] });
  // isVisible answers at once and does not wait, so it comes after the polls that have seen the
  // plan drawn. The house has no walls itself; the linked tower is enough to keep the invitation
  // away.
  expect(await page.getByRole('button', { name: 'Draw the first walls' }).isVisible()).toBe(false);
  await app.look('link-ceiling');

  // an elevation has a look of its own, too
  const seen = () => page.evaluate(() => halvynApp.ST.drawing?.view?.lines.length ?? -1);
  await page.getByRole('tab', { name: 'North' }).click();
  await expect.poll(seen).toBeGreaterThan(0);
  await app.look('link-elevation');
  await openLinks();
  await dialog.getByRole('button', { name: 'Hide it in this view' }).click();
  await close();
  await expect.poll(seen).toBe(0);
  // Hiding was for the north view alone, so the east one must still have lines.
  await page.getByRole('tab', { name: 'East' }).click();
  await expect.poll(seen).toBeGreaterThan(0);
  await page.getByRole('tab', { name: 'Ground floor', exact: true }).click();

  // The box is now 2000 wide around the same centre: 500 to 2500, and 4500 to 6500 with the shift
  // by the map. Placement and pale look belong to the link and have to outlast the new reading.
  await writeFile(linked, empty.replace('ENDSEC;\nEND-ISO', tower(2000)));
  await expect.poll(cut).toEqual({ pale: true, x: [4500, 6500] });
});

test('a linked file is found beside the model when both were moved', async () => {
  const house = await emptyHouse();
  const empty = await readFile(house, 'utf8');
  // The stored path leads to a folder of another computer, so only the plain file name is of help.
  // Four backslashes here are two in the file, which is how IFC writes a single one.
  const link = "#60=IFCDOCUMENTREFERENCE('C:\\\\work\\\\tower.ifc','link-1','tower.ifc',$,$);\n#61=IFCRELASSOCIATESDOCUMENT('0000000000000000000061',$,$,$,(#1),#60);\nENDSEC;\nEND-ISO";
  await writeFile(join(dirname(house), 'tower.ifc'), empty.replace('ENDSEC;\nEND-ISO', tower(3000)));
  await writeFile(house, empty.replace('ENDSEC;\nEND-ISO', link));
  // No folder is made known to the page this time, unlike in the tests above: the tower has to be
  // found by lying next to the house.
  const { page } = await draw(house);
  await expect.poll(() => page.evaluate(() => halvynApp.models.map(({ name, link: linked }) => [name, !!linked]))).toEqual([['house.ifc', false], ['tower.ifc', true]]);
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.cut.length)).toBeGreaterThan(0);
});
