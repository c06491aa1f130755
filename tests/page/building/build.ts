/// Builds in the running application as a person does, from the last build or the one in the folder that PAGES names.

import { command } from '../harness';
import { draw, emptyHouse, type Drawing } from '../plan/draws';

export interface Site extends Drawing {
  /// Runs a command by its name in the ribbon.
  pick(name: string): Promise<void>;
  /// Types into a field of the options bar or the levels list.
  fill(label: string, text: string): Promise<void>;
  /// Shows a level's plan.
  level(name: string): Promise<void>;
  /// The list of levels, the highest first.
  levels(): Promise<string[]>;
  /// What the status line says.
  status(): Promise<string>;
  /// The extent of all elements of a class in the 3D view, upwards, in millimetres: the lowest foot and highest top.
  heights(cls: string): Promise<[from: number, to: number, count: number]>;
}

export async function site(): Promise<Site> {
  const { PAGES: pages } = process.env;
  const drawing = await draw(await emptyHouse(), {
    ...(pages ? { pages } : {}),
    prepare: (page) => page.addInitScript(() => Object.defineProperty(navigator, 'language', { get: () => 'en-GB' })), // metres
  });
  const { page, idle } = drawing;
  const list = page.getByRole('listbox', { name: 'Levels' });
  const own: Site = {
    ...drawing,
    async pick(name) {
      await command(page, name);
      await idle();
    },
    async fill(label, text) {
      const field = page.getByRole('textbox', { name: label, exact: true }).first();
      await field.fill(text);
      await field.press('Enter');
      await idle();
    },
    async level(name) {
      await list.getByRole('option', { name }).click();
      await idle();
    },
    levels: () => list.evaluate((element) => [...element.children].map((row) => [...row.children].map((part) => part.textContent).join(' ').trim())),
    status: async () => (await page.getByRole('status').first().textContent()) ?? '',
    heights: (cls) =>
      page.evaluate((name) => {
        const { keyBase, classOf, batches } = halvynApp.ST.model!;
        let [from, to] = [Infinity, -Infinity];
        for (const { positions, elems } of batches) {
          elems.ids.forEach((key, run) => {
            if (classOf.get(key - keyBase) !== name) return;
            for (let i = elems.v0[run]; i < elems.v0[run] + elems.vn[run]; i++) {
              from = Math.min(from, positions[3 * i + 1]);
              to = Math.max(to, positions[3 * i + 1]);
            }
          });
        }
        const count = [...classOf.values()].filter((each) => each === name).length;
        return [Math.round(from * 1000), Math.round(to * 1000), count] as [number, number, number];
      }, cls),
  };
  await own.see();
  return own;
}
