/// A detail that another project has is taken over with what is drawn in it.

import { expect, test } from 'vitest';
import * as engine from '../../../bim/ifc/engine';
import { IfcEditor } from '../../../bim/model/editor';
import { addDrafting } from '../../../bim/annotation/drafting/items';
import { saveDraftingView } from '../../../bim/annotation/views/drafting-views';
import type { Operation } from '../../../bim/write/operation';
import { guid, HOUSE, openIfc, savedText } from '../../../bim/write/sample-model';
import { command } from '../harness';
import { draw, emptyHouse } from '../plan/draws';

// Builds a project in memory with one drafting view and a circle in it, hands its text to the
// running app as the file that gets opened, and takes the view over through the dialogs. The scene
// then has the circle, the list of views has the name and scale, and one undo removes the view
// again.
test('a detail of another project is taken over from its file', async () => {
  const model = await openIfc(HOUSE);
  const editor = new IfcEditor(engine, { api: model.api, modelID: model.mid });
  const run = <R extends object>(operation: Operation<R>): R => editor.modelChange(() => operation({ W: engine, api: model.api, mid: model.mid })) as unknown as R;
  const { view } = run(saveDraftingView({ name: 'Eaves', scale: 5, level: guid('storey') }));
  // The circle belongs to the view through this key, so the view has to be saved first to give its
  // id.
  run(addDrafting({ kind: 'circle', center: [0, 0], radius: 50, view: `drafting:${view}`, level: guid('storey') }));

  const { page, press } = await draw(await emptyHouse());
  await page.evaluate((text) => {
    const bytes = new TextEncoder().encode(text);
    // Replaces the file chooser of the host, which a test cannot operate. The text is encoded
    // inside the page, so that only a string has to cross over to it.
    halvynApp.host.openFile = async () => [{ name: 'details.ifc', bytes: async () => bytes }] as never;
  }, savedText(model));
  await command(page, 'Drafting view', 'Annotate');
  await page.getByRole('dialog', { name: 'New drafting view' }).getByRole('button', { name: 'From another project …' }).click();
  const dialog = page.getByRole('dialog', { name: 'Details of another project' });
  await dialog.getByText('Eaves').waitFor();
  await dialog.getByRole('button', { name: 'Take over' }).click();
  await page.waitForFunction(() => halvynApp.ST.modelUi!.kit.pv.scene.drafting.length === 1);
  expect(await page.evaluate(() => halvynApp.ST.views!.now.dviews.map(({ name, scale }) => [name, scale]))).toEqual([['Eaves', 5]]);
  await press('Control+z');
  await page.waitForFunction(() => !halvynApp.ST.views!.now.dviews.length);
});
