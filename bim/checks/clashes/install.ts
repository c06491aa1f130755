/// Clashes join the application; the panel is built when it is first seen.

import { dispose, type Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { watchSight } from '../../core/watch-sight';

const [clashIcon] = iconNames('layers-intersect');

export function installClashes(app: HalvynContext): Dispose {
  const element = h('div', { class: 'clashes-place' });
  const actions = h('div', { class: 'line' });
  let made: Promise<Dispose> | null = null;
  // The promise is kept from the first call, so later sightings share it and don't build a second
  // panel, even while the first is still loading.
  const panel = () =>
    (made ??= import('./clashes-ui').then(({ createClashPanel }) => {
      const created = createClashPanel(app);
      element.replaceChildren(created.element);
      actions.replaceChildren(...created.actions);
      return created.dispose;
    })).catch(() => (made = null)); // what did not load is asked for again the next time
  // If the panel is still loading when this ends, its own dispose runs once it has arrived. After
  // a failed load the promise gives null, and there is nothing to end.
  return dispose(
    () => void made?.then((end) => end?.()),
    watchSight(element, () => void panel()),
    app.palettes.add({ id: 'clashes', label: 'clash.title', icon: clashIcon, side: 'bottom', with: 'problems', element, actions: [actions] }),
    app.commands.add({
      id: 'check.clashes',
      label: 'clash.title',
      tip: 'clash.tip',
      icon: clashIcon,
      // Empty while there is a current model, otherwise the text that tells why the command can't
      // run.
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
      run: () => app.ST.workspace?.reveal('clashes'),
    }),
    app.ribbon.add({ id: 'check.clashes', group: 'coordinate', big: true }),
  );
}
