/// The controls that set a cloud's up axis and turn.

import type { Translate } from '../../base/texts';
import { h } from '../../shell/look/h';
import { normalizeTurn, NO_TURN, UP, type Turn, type UpAxis } from './turn';

export interface TurnControls {
  el: HTMLElement;
  show(turn: Turn): void;
}

const ANGLES = ['angle', 'tiltX', 'tiltY'] as const;

export function turnControls({ t, onChange }: { t: Translate; onChange: (turn: Turn) => void }): TurnControls {
  let shown: Turn = NO_TURN;
  // Merges the one edited part into the turn last shown and hands the result to onChange alone.
  // Neither the shown turn nor the fields move until the caller answers with show: 270 typed as
  // the angle goes out as -90, but the field still reads 270 until then.
  const change = (part: Partial<Turn>) => onChange(normalizeTurn({ ...shown, ...part }));
  const up = h('select', { class: 'select', onchange: () => change({ up: up.value as UpAxis }) }, Object.keys(UP).map((axis) => h('option', { value: axis }, t(`pc.up.${axis}`))));
  const angles = ANGLES.map((name) => {
    const input = h('input', { class: 'input', onchange: () => {
      const typed = Number(input.value.replace(',', '.').replace(/°\s*$/, ''));
      // Number('') is 0, so an empty field is caught first and doesn't reset the angle; it gets
      // the shown value back, as does text that is no number.
      if (input.value.trim() && Number.isFinite(typed)) change({ [name]: typed });
      else controls.show(shown);
    } });
    return input;
  });
  const row = (label: string, control: HTMLElement) => h('label', { class: 'row' }, h('span', null, label), control);
  const controls: TurnControls = {
    el: h('div', { class: 'rows' }, row(t('pc.up'), up), ANGLES.map((name, k) => row(t(`pc.turn.${name}`), angles[k]))),
    // Setting values from code fires no change event, so this can be called from within onChange
    // without a loop.
    show(turn) {
      shown = turn;
      up.value = turn.up;
      ANGLES.forEach((name, k) => (angles[k].value = `${turn[name]}°`));
    },
  };
  controls.show(shown);
  return controls;
}
