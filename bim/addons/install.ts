/// Brings what add-ons registered into the properties panel, the deleting of walls and the problems list.

import { dispose, type Dispose } from '../../base/dispose';
import { ask } from '../../shell/dialogs/dialog';
import type { HalvynContext } from '../core/state';
import { rulesCtx, stairsOf } from '../checks/regulations';
import { addons, type Addons, type DeleteQuestion } from './addons';

declare module '../core/state' {
  interface State {
    addons?: Addons;
  }
}

/**
 * Resolves to true only when the dialog answers with the id 'yes'; any other answer counts as a
 * refusal.
 */
const askFirst = async ({ title, lines, yes }: DeleteQuestion, no: string): Promise<boolean> => (await ask(title, lines.join('\n'), [{ id: 'no', label: no }, { id: 'yes', label: yes, kind: 'danger' }])) === 'yes';

export function install(app: HalvynContext): Dispose {
  const { ST, t } = app;
  ST.addons = addons;
  ST.modelUi?.extend({
    tools: [],
    rulesProvider: () => addons.rules(),
    schedules() {
      const { kit } = ST.modelUi!;
      const { data } = kit.S;
      // Stays falsy when there is no model data, no rules or rules without a `schedule`. The
      // method then returns an empty object, not a `regs` key with nothing in it.
      const found = data && addons.rules()?.schedule?.(rulesCtx(kit, data, stairsOf(kit)));
      return found ? { regs: found } : {};
    },
    deleteGuard: (walls: unknown) => addons.deleteGuard(walls as string[]),
    askFirst: (question: unknown) => askFirst(question as DeleteQuestion, t('shell.cancel')),
  });
  return dispose(
    addons.onChange(() => {
      app.properties.refresh();
      // The plan kit is refreshed only with a document open, while the properties panel above is
      // refreshed either way.
      if (app.cur()) void ST.modelUi?.kit.refresh();
    }),
    app.properties.section({
      id: 'addons',
      order: 70,
      // `edit` is taken out of each field and put back, wrapped in `app.guard`, only when the
      // entry has no `link`. Rows of a linked model thus arrive without an edit function.
      content: ({ entry, ids }) =>
        addons.propsSections(ids, entry.ifc).map(({ key, label, fields }) => ({
          id: key,
          title: label,
          rows: fields.map(({ edit, ...field }) => ({ ...field, ...(edit && !entry.link ? { edit: (value: string) => app.guard(() => edit(value)) } : {}) })),
        })),
    }),
  );
}
