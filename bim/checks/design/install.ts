/// The design checks join the application: their panel, and their findings among the problems.

import { dispose, type Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { checkPanel } from '../../core/check-panel';
import { collect, designProblems, onDesignChange, type ShownFinding } from './design-findings';

const [designIcon] = iconNames('home-check');

export function installDesign(app: HalvynContext): Dispose {
  const { t } = app;
  // The findings of the last run that gave a result, kept so that fix can find the one behind a
  // problem and run its repair.
  let last: ShownFinding[] = [];
  const source = app.problems.source({
    id: 'halvyn.design',
    kind: 'check',
    label: t('dc.title'),
    debounceMs: 400,
    async run() {
      const entry = app.cur();
      const found = await collect(app);
      if (!found) return null;
      last = found;
      const w = entry && writerOf(entry);
      const label = (guid: string) => {
        // Without an open model, or when the product is gone, the label is empty.
        const id = w?.productByGuid(guid) ?? null;
        return entry && id !== null ? app.nameOf(entry.model.keyBase + id) : '';
      };
      return designProblems(last, { t, label });
    },
    // Matched by the end of the id, since the problem's may have more in front of the finding's.
    // No match, or a finding without a repair, does nothing.
    fix: ({ id }) => last.find((each) => id.endsWith(each.id))?.fix?.run(),
  });
  const again = () => source.invalidate();
  return dispose(
    () => source.dispose(),
    checkPanel(app, {
      id: 'design', label: 'dc.title', tip: 'dc.tip', icon: designIcon, side: 'right', with: 'panel', guest: true, group: 'check',
      // The panel's module is imported only when load is called, not together with the
      // application.
      load: async () => (await import('./design-ui')).createDesignPanel(app),
    }),
    app.on('edit', again),
    app.on('active', again),
    onDesignChange(again),
  );
}
