/// The quantities of an IFC 4.3 infrastructure model, as a file for the suite's take-off application.

import type { Dispose } from '../../base/dispose';
import { dispose } from '../../base/dispose';
import { t } from '../../shell/texts/i18n';
import { quantitiesFile } from '../ifc/infra/quantities-file';
import { read43 } from '../ifc/infra/read43';
import type { HalvynContext } from '../core/state';
import { wordsOf } from '../core/words-of';

/**
 * Adds the command and its place in the ribbon, and gives back one disposer for the two.
 */
export function installInfraFile(app: HalvynContext): Dispose {
  const is43 = () => {
    const entry = app.cur();
    return !!entry && entry.ifc.api.GetModelSchema(entry.ifc.mid).startsWith('IFC4X3');
  };
  return dispose(
    app.commands.add({
      id: 'model.infra-quantities',
      label: 'qto.infra',
      icon: 'file-analytics',
      tip: 'qto.infra.tip',
      // An empty answer means that the command can run. The missing model is asked about first,
      // since `is43` is false without one too and would give the wrong reason.
      why: () => (!app.cur() ? t('app.why.nomodel') : is43() ? '' : t('qto.infra.only')),
      run: () => app.guard(() => sendInfra(app)),
    }),
    app.ribbon.add({ id: 'model.infra-quantities', group: 'quantities' }),
  );
}

/**
 * Counts on an active model, which `why` asks for. A model without infrastructure ends with a
 * message and no file.
 */
export async function sendInfra({ cur, host, status }: HalvynContext): Promise<void> {
  try {
    const { ifc, name } = cur()!;
    // The ending goes whatever its case: `Bridge.IFC` is handed over as `Bridge.quantities.json`.
    const project = name.replace(/\.ifc$/i, '');
    const file = quantitiesFile(read43(ifc.api.file(ifc.mid)), { project, app: 'Halvyn', made: new Date() });
    if (!file.items.length) return status(t('qto.infra.empty'), true);
    const out = `${project}.quantities.json`;
    const saved = await host.download(JSON.stringify(file, null, 1), out, 'application/json');
    // The host answers with the name it saved under; without one, nothing is said to be saved.
    if (saved) status(t('qto.downloaded', { name: saved }), false, true);
  } catch (error) {
    status(t('qto.infra.failed', { why: wordsOf(error) }), true);
  }
}
