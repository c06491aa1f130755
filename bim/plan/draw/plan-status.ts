/// The plan's part of the status bar: the drawing aids that stay on or off, and where the pointer is.

import type { Point } from '../../../base/plane';
import { icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { unitMark } from '../../../shell/units/display';
import { fmtLen } from '../../core/units';

export interface Aid {
  id: string;
  readonly label: string; // words; asked again whenever the aids change
  tip: string;
  icon: string;
  pressed(): boolean;
  toggle(): void;
}

export interface PlanStatus {
  element: HTMLElement;
  show(p: Point | null, unit: string): void;
  refresh(): void;
}

export function createPlanStatus(aids: readonly Aid[], more: HTMLElement | null = null): PlanStatus {
  const buttons = aids.map((aid) => {
    const press = () => {
      aid.toggle();
      refresh();
    };
    return h('button', { type: 'button', class: 'toggle', 'data-tip': aid.tip, onclick: press }, icon(aid.icon, 'small'), h('span', null, aid.label));
  });
  // Buttons and aids are matched by position, so both lists must keep their order. The label is
  // the last child, after the icon. Tips and icons are set once and not renewed here.
  const refresh = (): void =>
    buttons.forEach((button, at) => {
      button.setAttribute('aria-pressed', String(aids[at].pressed()));
      button.lastElementChild!.textContent = aids[at].label;
    });
  const place = h('output', { class: 'plan-place' });
  // Sets the first pressed states, which the buttons are built without.
  refresh();
  return {
    element: h('div', { class: 'plan-status' }, buttons, more, place),
    show(p, unit) {
      // A null point empties the text. The unit is written once after both numbers, and left out
      // for 'ftin'.
      place.textContent = p ? `x ${fmtLen(p[0], unit)}  y ${fmtLen(p[1], unit)}${unit === 'ftin' ? '' : ` ${unitMark(unit)}`}` : '';
    },
    refresh,
  };
}
