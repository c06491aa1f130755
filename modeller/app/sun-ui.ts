/// The panel of the sun: whether it casts shadows, and from where at a day and an hour.

import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { MIDSUMMER, type SunTime, wayToSun } from '../model/sun';
import type { Panel } from './panels-ui';

export interface SunHost {
  sun(): SunTime | null;
  shadows(): boolean;
  setShadows(on: boolean): void;
  /// Shows another time; `done` keeps it as one undo step.
  show(sun: SunTime, done: boolean): void;
}

const two = (value: number): string => String(value).padStart(2, '0');
/**
 * A quarter-hour step gives whole minutes: 13.25 has floor 13 and a rest of 0.25 * 60 = 15, so it
 * reads "13:15".
 */
const clock = (hour: number): string => `${two(Math.floor(hour))}:${two(Math.round((hour % 1) * 60))}`;

export function createSun(host: SunHost): Panel {
  const shadows = h('input', { type: 'checkbox' });
  const date = h('input', { class: 'input', type: 'date', 'aria-label': t('wexlan.sun.date') });
  const hour = h('input', { type: 'range', min: '0', max: '24', step: '0.25', 'aria-label': t('wexlan.sun.hour') });
  const lat = h('input', { class: 'input', type: 'number', min: '-90', max: '90', step: 'any', 'aria-label': t('wexlan.sun.lat') });
  const told = h('span');
  const down = h('p', { class: 'muted', hidden: true }, t('wexlan.sun.down'));
  const row = (label: string, ...content: HTMLElement[]) => h('div', { class: 'property' }, h('span', null, label), h('span', { class: 'line' }, content));
  const element = h('div', { class: 'wexlan-info wexlan-sun' }, row(t('wexlan.view.shadows'), shadows), row(t('wexlan.sun.date'), date), h('div', { class: 'property' }, told, h('span', { class: 'line' }, hour)), row(t('wexlan.sun.lat'), lat), down);
  // A date field needs a full date, but a SunTime has only month and day. This year merely fills
  // the gap, and `asked` drops it again.
  const year = new Date().getFullYear();

  // Reads the fields, falling back on the time shown before. A cleared date splits into one 0 and
  // no month or day, and an empty latitude gives NaN, so both keep their old values; a latitude of
  // 95 becomes 90.
  const asked = (): SunTime => {
    const before = host.sun() ?? MIDSUMMER;
    const [, month, day] = date.value.split('-').map(Number);
    const place = lat.valueAsNumber;
    return { lat: Number.isFinite(place) ? Math.max(-90, Math.min(90, place)) : before.lat, month: month || before.month, day: day || before.day, hour: hour.valueAsNumber };
  };
  const tell = (sun: SunTime) => {
    told.textContent = `${t('wexlan.sun.hour')} ${clock(sun.hour)}`;
    // The note that the sun is down stays hidden as long as there is a direction to it.
    down.hidden = wayToSun(sun) !== null;
  };
  const show = (done: boolean) => {
    const sun = asked();
    tell(sun);
    if (!host.shadows()) host.setShadows(true); // who sets the sun wants to see it
    host.show(sun, done);
  };
  shadows.onchange = () => host.setShadows(shadows.checked);
  // Dragging shows each position without an undo step; letting go fires `change`, which makes the
  // step.
  hour.oninput = () => show(false);
  date.onchange = lat.onchange = hour.onchange = () => show(true);

  // Setting fields from code fires no input or change events, so this doesn't come back through
  // `show`.
  const refresh = () => {
    const sun = host.sun() ?? MIDSUMMER;
    shadows.checked = host.shadows();
    date.value = `${year}-${two(sun.month)}-${two(sun.day)}`;
    hour.value = String(sun.hour);
    lat.value = String(sun.lat);
    tell(sun);
  };
  return { element, refresh };
}
