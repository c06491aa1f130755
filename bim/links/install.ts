/// Elements that are worked on in another application of the suite.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { createParts, PANEL } from './parts/parts-ui';

export function install(app: HalvynContext): Dispose {
  const { t } = app;
  const parts = createParts(app);
  // Read afresh at each call, so `why` and `run` both go by the selection of that moment.
  const picked = () => [...app.ST.viewer.selection];
  return dispose(
    parts.dispose,
    app.commands.add({
      id: 'part.send',
      label: 'part.send',
      tip: 'part.send.tip',
      icon: 'cube',
      // An empty answer means that the command may run. Asking for exactly one picked element is
      // what lets `run` take the first without a check of its own.
      why: () => (app.cur() ? (picked().length === 1 ? '' : t('part.why')) : t('app.why.nomodel')),
      run: () => parts.send(picked()[0]),
    }),
    app.ribbon.add({ id: 'part.send', group: 'edit' }),
    app.commands.add({
      id: 'part.links',
      label: 'partlink.title',
      tip: 'partlink.tip',
      icon: 'cube-send',
      // No selection is needed here, since the command only reveals the panel.
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
      changed: () => parts.changed,
      run: () => app.ST.workspace?.reveal(PANEL),
    }),
    app.ribbon.add({ id: 'part.links', group: 'edit' }),
  );
}
