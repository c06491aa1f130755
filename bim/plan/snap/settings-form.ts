/// The snap settings, as a small form above the status bar.

import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { isMetric } from '../../../shell/units/display';
import { getDisplayUnits, lenMark } from '../../core/units';
import { ANGLES, CAUGHT_KINDS, changeSnaps, readSnaps } from './snap-settings';

const [sliders] = iconNames('adjustments-horizontal');
/**
 * The imperial steps are 1/16, 1/4, 1/2, 1 and 12 inches, held in mm because the setting itself is
 * stored in mm.
 */
const LENGTHS = { metric: [1, 5, 10, 50, 100], imperial: [1.5875, 6.35, 12.7, 25.4, 304.8] }; // mm

/// The button that opens the form.
export function createSnapSettings(): HTMLElement {
  const form = h('div', { class: 'pop-form snap-settings', popover: 'auto', role: 'group', 'aria-label': t('snap.set') });
  const label = t('snap.set');
  const button = h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, 'aria-expanded': 'false' }, icon(sliders, 'small'));
  button.onclick = () => {
    // Rebuilding before showing picks up settings changed elsewhere since the last time, and gives
    // the form its full size before the toggle handler measures it.
    draw();
    form.togglePopover();
  };
  form.addEventListener('keydown', (event) => event.stopPropagation()); // keys here are not meant for the drawing
  // An auto popover also closes on Escape or a click outside, without the button's handler, so the
  // expanded state is set from this event.
  form.addEventListener('toggle', () => {
    const open = form.matches(':popover-open');
    button.setAttribute('aria-expanded', String(open));
    if (!open) return;
    const { right, top } = button.getBoundingClientRect();
    // Right edges line up unless that would leave the page: a button ending at 300 with a form 220
    // wide gives 80, one ending at 150 gives 8. The width is only known while the form is shown.
    form.style.left = `${Math.max(8, right - form.offsetWidth)}px`;
    form.style.top = `${Math.max(8, top - form.offsetHeight - 8)}px`;
    form.querySelector('input')?.focus();
  });

  const draw = () => {
    const { kinds, angle, length } = readSnaps();
    const own = h('input', { class: 'input', type: 'number', min: '1', max: '90', step: '0.5', value: String(angle), 'aria-label': t('snap.set.custom'), hidden: ANGLES.includes(angle) });
    // An empty field yields NaN, which fails both comparisons, so nothing is stored. Choosing an
    // angle also switches the angle steps on.
    own.onchange = () => own.valueAsNumber >= 1 && own.valueAsNumber <= 90 && changeSnaps({ angle: own.valueAsNumber, steps: true });
    const angles = h(
      'select',
      { class: 'select' },
      ANGLES.map((each) => h('option', { value: String(each), selected: each === angle }, `${each}°`)),
      h('option', { value: 'custom', selected: !ANGLES.includes(angle) }, t('snap.set.custom')),
    );
    angles.onchange = () => {
      // Picking the custom entry stores nothing yet; it only reveals the number field, and the old
      // angle holds until a valid one is entered there.
      own.hidden = angles.value !== 'custom';
      if (own.hidden) changeSnaps({ angle: Number(angles.value), steps: true });
      else own.focus();
    };
    const unit = getDisplayUnits();
    // A stored length outside the list is added so that the select can show it: 25.4 under metric
    // gives 1, 5, 10, 25.4, 50, 100. The Set drops a duplicate, and 0 and "auto" have options of
    // their own.
    const offered = [...new Set([...LENGTHS[isMetric(unit) ? 'metric' : 'imperial'], ...(typeof length === 'number' && length > 0 ? [length] : [])])].sort((a, b) => a - b);
    const lengths = h(
      'select',
      { class: 'select' },
      h('option', { value: 'auto', selected: length === 'auto' }, t('snap.set.length.auto')),
      offered.map((each) => h('option', { value: String(each), selected: each === length }, lenMark(each, unit))),
      h('option', { value: '0', selected: length === 0 }, t('snap.set.length.none')),
    );
    lengths.onchange = () => changeSnaps({ length: lengths.value === 'auto' ? 'auto' : Number(lengths.value) });
    form.replaceChildren(
      h('h3', null, t('snap.set.kinds')),
      ...CAUGHT_KINDS.map((kind) => {
        // changeSnaps replaces kinds as a whole, so the others are read afresh here; the copy
        // taken when drawing would undo boxes changed since.
        const box = h('input', { type: 'checkbox', checked: kinds[kind], onchange: () => changeSnaps({ kinds: { ...readSnaps().kinds, [kind]: box.checked } }) });
        return h('label', { class: 'field check' }, box, h('span', null, t(`snap.set.${kind}`)));
      }),
      h('label', { class: 'field row' }, h('span', null, t('snap.set.angle')), h('span', { class: 'line' }, own, angles)),
      h('label', { class: 'field row' }, h('span', null, t('snap.set.length')), lengths),
    );
  };
  return h('span', null, button, form);
}
