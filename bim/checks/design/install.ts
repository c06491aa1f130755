/// The design checks join the application: their panel, and their findings among the problems.

import { dispose, type Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { watchSight } from '../../core/watch-sight';
import { writerOf } from '../../core/writer-of';
import { collect, designProblems, onDesignChange, type ShownFinding } from './design-findings';

const [designIcon] = iconNames('home-check');

export function installDesign(app: HalvynContext): Dispose {
  const { t } = app;
  const element = h('div');
  let made: Promise<void> | null = null;
  let end: Dispose | undefined;
  const panel = () =>
    (made ??= import('./design-ui').then(({ createDesignPanel }) => {
      const created = createDesignPanel(app);
      element.replaceChildren(created.element);
      end = created.dispose;
    }).catch(() => {
      made = null; // what did not load is asked for again the next time
    }));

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
        const id = w?.productByGuid(guid) ?? null;
        return entry && id !== null ? app.nameOf(entry.model.keyBase + id) : '';
      };
      return designProblems(last, { t, label });
    },
    fix: ({ id }) => last.find((each) => id.endsWith(each.id))?.fix?.run(),
  });
  const again = () => source.invalidate();
  return dispose(
    () => end?.(),
    () => source.dispose(),
    watchSight(element, () => void panel()),
    app.palettes.add({ id: 'design', label: 'dc.title', icon: designIcon, side: 'right', with: 'panel', guest: true, element }),
    app.commands.add({
      id: 'check.design',
      label: 'dc.title',
      tip: 'dc.tip',
      icon: designIcon,
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
      run: () => app.ST.workspace?.reveal('design'),
    }),
    app.ribbon.add({ id: 'check.design', group: 'check' }),
    app.on('edit', again),
    app.on('active', again),
    onDesignChange(again),
  );
}
