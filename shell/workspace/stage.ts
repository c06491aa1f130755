/// Where the model is drawn: a plan beside the 3D view with a line between them that can be dragged, or
/// one of the two alone. Where there is no room beside each other, the plan lies above.
///
/// The element carries the classes `is-plan-split`, `is-plan-only` and `is-plan-stacked`, and the plan's
/// share in the style variables `--vq-split` (percent) and `--vq-split-f` (fraction).

import type { Dispose } from '../../base/dispose';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import { createSplitter } from './splitter';

export type StageLayout = 'split' | 'plan' | '3d';

export interface Stage {
  element: HTMLElement;
  plan: HTMLElement; // the plan's pane
  view3d: HTMLElement; // the 3D view's pane
  readonly layout: StageLayout;
  readonly share: number; // of the plan, in percent
  readonly stacked: boolean;
  used: 'plan' | '3d'; // of the panes in sight, the one that the person turned to last
  show(layout: StageLayout): void;
  setShare(percent: number): void;
  /// Called when the layout, the share or the stacking changed, before the panes are drawn again.
  onChange(listener: () => void): Dispose;
}

const SHARE = 50;
const LEAST = 15; // percent that each pane keeps
const NARROW_STAGE = 64; // rem
const NARROW_WINDOW = 900; // px
const LOW = 0.7; // of its width

export function createStage(): Stage {
  const listeners = new Set<() => void>();
  let layout: StageLayout = '3d';
  let share = SHARE;
  let stacked = false;
  let used: Stage['used'] = 'plan';

  const plan = h('div', { class: 'pane plan-pane' });
  const view3d = h('div', { class: 'pane view3d-pane' });
  const splitter = createSplitter({
    label: t('ws.stage.split'),
    line: 'vertical',
    size: () => share,
    range: () => [LEAST, 100 - LEAST],
    set: (size) => stage.setShare(size),
    reset: () => stage.setShare(SHARE),
    perPixel: () => 100 / Math.max(1, stacked ? element.clientHeight : element.clientWidth),
  });
  const element = h('div', { class: 'stage' }, plan, splitter.element, view3d);

  const turnTo = (pane: Stage['used']) => () => {
    used = pane;
  };
  plan.addEventListener('pointerdown', turnTo('plan'), true);
  view3d.addEventListener('pointerdown', turnTo('3d'), true);

  const lacksWidth = () => {
    const rem = parseFloat(getComputedStyle(document.documentElement).fontSize);
    const { clientWidth: width, clientHeight: height } = element; // 0 while the stage is not on the page
    // over a panel below it, a low stage has more room beside than above
    return layout === 'split' && (innerWidth <= NARROW_WINDOW || (width > 0 && width < NARROW_STAGE * rem && height > LOW * width));
  };
  const apply = () => {
    stacked = lacksWidth();
    element.classList.toggle('is-plan-split', layout === 'split');
    element.classList.toggle('is-plan-only', layout === 'plan');
    element.classList.toggle('is-plan-stacked', stacked);
    element.style.setProperty('--vq-split', `${share}%`);
    element.style.setProperty('--vq-split-f', String(share / 100));
    plan.hidden = layout === '3d';
    view3d.hidden = layout === 'plan';
    splitter.element.hidden = layout !== 'split';
    splitter.update(stacked ? 'horizontal' : 'vertical');
    for (const listener of [...listeners]) listener();
  };
  new ResizeObserver(() => {
    if (lacksWidth() !== stacked) apply();
  }).observe(element);

  const stage: Stage = {
    element,
    plan,
    view3d,
    get layout() {
      return layout;
    },
    get share() {
      return share;
    },
    get stacked() {
      return stacked;
    },
    get used() {
      return layout === 'split' ? used : layout;
    },
    set used(pane) {
      used = pane;
    },
    show(next) {
      if (next === layout) return;
      layout = next;
      apply();
    },
    setShare(percent) {
      const next = Math.round(Math.max(LEAST, Math.min(percent, 100 - LEAST)) * 10) / 10;
      if (next === share) return;
      share = next;
      apply();
    },
    onChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  apply();
  return stage;
}
