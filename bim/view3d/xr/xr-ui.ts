/// Puts the person into the model with a headset, or says why that can't be.

import type { HalvynContext } from '../../core/state';
import { getDisplayUnits, lengthHooks } from '../../core/units';
import { applySection } from '../section/section-cut';
import type { XrPresence } from './xr-people';
import type { XrHandle, XrIssue } from './xr-session';

declare module '../../core/state' {
  interface State {
    headset?: XrHandle | null;
    /// Keeps an issue that was raised with a headset.
    raiseIssue?: (issue: XrIssue) => Promise<void>;
    /// Loads what asks for the live session that runs.
    headsetPeople?: () => Promise<() => XrPresence | null>;
  }
}

export function mountHeadset(app: Pick<HalvynContext, 'ST' | 't' | 'status' | 'take' | 'stage'>): { toggle(): Promise<void> } {
  const { ST, t } = app;
  let starting = false;

  async function toggle(): Promise<void> {
    if (ST.headset) return ST.headset.leave();
    if (starting) return;
    starting = true;
    try {
      const { startXR, xrSupport } = await import('./xr-session');
      const { reason } = await xrSupport();
      if (reason) return app.status(t(`xr.no.${reason}`), true);
      // a walk on the screen goes on where it was
      app.take(null);
      const presence = (await ST.headsetPeople?.()) ?? (() => null);
      ST.headset = await startXR(ST.viewer, {
        t,
        presence,
        addIssue: async (issue) => ST.raiseIssue?.(issue),
        format: (metres) => lengthHooks(getDisplayUnits).text(metres * 1000),
        ended() {
          ST.headset = null;
          applySection(ST); // as it was before
          app.status(t('xr.off'));
          ST.workspace?.refresh();
        },
      });
      app.stage.used = '3d'; // the others are told of this view, not of the plan
      app.status(t('xr.on'));
    } catch (error) {
      console.warn('The headset did not start', error);
      app.status(t('xr.failed'), true);
    } finally {
      starting = false;
      ST.workspace?.refresh();
    }
  }

  return { toggle };
}
