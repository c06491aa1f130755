/// A panel of a check or an analysis: its command in the ribbon brings it, and it is built when it is first seen.

import { dispose, type Dispose } from '../../base/dispose';
import { h } from '../../shell/look/h';
import type { Palette } from '../../shell/workspace/types';
import type { HalvynContext } from './state';
import { watchSight } from './watch-sight';

export interface CheckPanel extends Omit<Palette, 'label' | 'element' | 'actions'> {
  icon: string;
  label: string; // text key
  tip: string;
  group: string; // of the ribbon
  big?: boolean;
  why?(): string; // it can't be used now, in words
  load(): Promise<{ element: HTMLElement; actions?: HTMLElement[]; dispose: Dispose }>;
}

export function checkPanel(app: HalvynContext, { load, tip, group, big, why, ...palette }: CheckPanel): Dispose {
  const { id, label, icon } = palette;
  const element = h('div', { class: `${id}-place` });
  const actions = h('div', { class: 'line' });
  let made: Promise<Dispose | null> | null = null;
  const panel = () =>
    (made ??= load().then(
      (created) => {
        element.replaceChildren(created.element);
        actions.replaceChildren(...(created.actions ?? []));
        return created.dispose;
      },
      () => (made = null), // what did not load is asked for again the next time
    ));
  return dispose(
    () => void made?.then((end) => end?.()),
    watchSight(element, () => void panel()),
    app.palettes.add({ ...palette, element, actions: [actions] }),
    app.commands.add({
      id: `check.${id}`,
      label,
      tip,
      icon,
      why: () => (app.cur() ? (why?.() ?? '') : app.t('app.why.nomodel')),
      run: () => app.ST.workspace?.reveal(id),
    }),
    app.ribbon.add({ id: `check.${id}`, group, big }),
  );
}
