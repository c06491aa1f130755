/// Brings the exploded view.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { createExploding } from './explode-ui';

/**
 * Hands `kit` on as a function, so that it is asked when needed, and returns one disposer for the
 * feature, its command and its ribbon button.
 */
export function installExplode(app: HalvynContext, kit: () => DrawKit): Dispose {
  const exploding = createExploding(app, kit);
  return dispose(
    exploding.dispose,
    app.commands.add({
      id: 'view.explode',
      label: 'view.explode',
      icon: 'stack-3',
      run: exploding.toggle,
      pressed: () => exploding.shown,
      // An empty text means that nothing stands in the way.
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'view.explode', group: 'look' }),
  );
}
