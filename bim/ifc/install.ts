/// What the IFC engine brings to the application by itself: work on files that are not open.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../app/state';

export function install({ commands, ribbon, host }: HalvynContext): Dispose {
  let panel: Promise<{ open(): void }> | undefined;
  const run = async () => {
    panel ??= import('./forms/fixups/fixups-ui').then(({ createFixups }) => createFixups(host));
    try {
      (await panel).open();
    } catch (error) {
      panel = undefined; // what did not load is asked for again the next time
      throw error;
    }
  };
  return dispose(
    commands.add({ id: 'file.fixups', label: 'ifcfix.title', tip: 'ifcfix.tip', icon: 'file-settings', run }),
    ribbon.add({ id: 'file.fixups', group: 'import' }),
  );
}
