/// The IDS panel. The checks begin with a model that is held against an IDS, or when somebody opens the panel.

import { dispose, type Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { checkPanel } from '../../core/check-panel';
import { readIdsRef } from './record';
import type { IdsSession } from './session';

const [idsIcon] = iconNames('checklist');

export function installIds(app: HalvynContext): Dispose {
  let session: Promise<IdsSession> | null = null;
  // Keeps the promise, not the finished session, so that look and the panel's load share one
  // session even if both ask while the import is still under way.
  const begin = () => (session ??= import('./session').then(({ idsSession }) => idsSession(app)));
  // Matters only until a session has begun; from then on the session follows the active model
  // through its own listeners.
  const look = () => {
    const entry = app.cur();
    if (!session && entry && readIdsRef(writerOf(entry))) void begin();
  };
  // Called once by hand, as a model may already be active before the listener below is added.
  look();
  return dispose(
    app.on('active', look),
    checkPanel(app, {
      id: 'ids', label: 'ids.title', tip: 'ids.tip', icon: idsIcon, side: 'bottom', with: 'problems', guest: true, group: 'check',
      load: async () => {
        const [{ createIdsPanel }, own] = await Promise.all([import('./ids-ui'), begin()]);
        return createIdsPanel(app, own);
      },
    }),
  );
}
