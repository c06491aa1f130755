/// Keeps the colours that the 3D view shows with the project, so that they come back with the model. The colours panel
/// hands its look over and sets `restore` to get it back.

import { dispose, type Dispose } from '../../base/dispose';
import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from '../core/state';
import type { Run } from './browser/folders-ui';
import type { ProjectViews } from './project-views';
import { readViewLooks, setViewLook, type ViewLook } from './records/looks';

const VIEW = '3d';

export interface ViewLooks {
  save3d(look: ViewLook | null): void;
  restore?: (look: ViewLook) => void;
}

export function keepLooks(app: Pick<HalvynContext, 'on'>, views: ProjectViews, run: Run): Dispose {
  const looks: ViewLooks = {
    save3d(look) {
      const w = views.writer();
      // the same look again is no change of the project
      if (!w || JSON.stringify(readViewLooks(w).get(VIEW) ?? null) === JSON.stringify(look)) return;
      run(setViewLook(VIEW, look), t('model.look'), 'model.verb.changed', { look: true });
    },
  };
  globalThis.halvynViewLooks = looks;
  return dispose(
    app.on('active', () => {
      const w = views.writer();
      const look = w && readViewLooks(w).get(VIEW);
      if (look) looks.restore?.(look);
    }),
    () => (globalThis.halvynViewLooks = undefined),
  );
}

declare global {
  var halvynViewLooks: ViewLooks | undefined;
}
