/// The New building dialog: a name, how many levels and how high, and the unit in which the person works.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { type DisplayUnit, isMetric, lenMark } from '../../../shell/units/display';
import { displayUnit, parseLength, setDisplayUnit } from '../lengths';
import { levelsProblem, type NewBuilding, stackLevels } from './new-building';
import './new-building.css';

const UNITS: DisplayUnit[] = ['mm', 'cm', 'm', 'in', 'ftdec', 'ftin'];
const HEIGHT = { metric: 3000, imperial: 3048 }; // mm; ten feet

const nameOf = (index: number) => (index ? t('new.level', { n: index }) : t('new.level.ground'));

/// What to build, or nothing when the person cancelled.
export async function askNewBuilding(): Promise<NewBuilding | null> {
  let unit = displayUnit();
  const name = h('input', { class: 'input', value: t('new.name.default'), maxLength: 200, autofocus: true });
  const count = h('input', { class: 'input', type: 'number', min: '1', max: '200', step: '1', value: '2' });
  const height = h('input', { class: 'input', value: lenMark(isMetric(unit) ? HEIGHT.metric : HEIGHT.imperial, unit) });
  const units = h('select', { class: 'select' }, UNITS.map((id) => h('option', { value: id, selected: id === unit }, t(`new.unit.${id}`))));
  const stack = h('ol', { class: 'new-levels', 'aria-label': t('new.levels') });
  const problem = h('p', { class: 'bad', role: 'alert', hidden: true });
  const levels = () => stackLevels(Math.min(201, Math.max(0, Math.round(count.valueAsNumber) || 0)), parseLength(height.value, unit), nameOf);

  const draw = () => {
    const all = levels();
    const wrong = levelsProblem(all);
    problem.hidden = !wrong;
    problem.textContent = wrong && t(wrong);
    stack.replaceChildren(
      ...(wrong ? [] : all.toReversed().map((level) => h('li', null, h('span', null, level.name), h('em', null, `${level.elevation ? '+' : '±'}${lenMark(level.elevation, unit)}`)))),
    );
  };
  count.oninput = height.oninput = draw;
  units.onchange = () => {
    const mm = parseLength(height.value, unit);
    const before = unit;
    unit = units.value as DisplayUnit;
    // a height that nobody chose follows the system
    const usual = isMetric(before) ? HEIGHT.metric : HEIGHT.imperial;
    height.value = lenMark(Math.abs(mm - usual) < 1 ? (isMetric(unit) ? HEIGHT.metric : HEIGHT.imperial) : mm, unit);
    draw();
  };
  draw();

  const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), control);
  const dialog = openDialog({
    title: t('home.new'),
    class: 'new-building',
    content: h('div', { class: 'new-fields' }, h('div', { class: 'stack' }, field('new.name', name), h('div', { class: 'new-pair' }, field('new.count', count), field('new.height', height)), field('new.units', units), problem), stack),
    buttons: [
      { id: 'cancel', label: t('shell.cancel') },
      { id: 'create', label: t('new.create') },
    ],
    accept: (button) => button !== 'create' || !levelsProblem(levels()),
  });
  if ((await dialog.closed) !== 'create') return null;
  setDisplayUnit(unit);
  return { name: name.value.trim() || t('new.name.default'), siteName: t('new.site'), levels: levels() };
}
