/// The New building dialog: levels to draw in, or a template to begin from; with a model open also one more
/// building beside those that it has.

import { openDialog } from '../../../shell/dialogs/dialog';
import type { Host } from '../../../shell/files/host';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { type DisplayUnit, isMetric, lenMark } from '../../../shell/units/display';
import { displayUnit, parseLength, setDisplayUnit } from '../lengths';
import { createTemplateField } from '../templates/template-field-ui';
import { startFor, startForUnits } from './defaults';
import { levelsProblem, type NewBuilding, stackLevels } from './new-building';
import './new-building.css';

export type BuildingChoice = ({ kind: 'levels' } & NewBuilding) | { kind: 'template'; name: string; template: Uint8Array };

const UNITS: DisplayUnit[] = ['mm', 'cm', 'm', 'in', 'ftdec', 'ftin'];
const [pencil, template] = iconNames('pencil', 'template');

const nameOf = (index: number) => (index ? t('new.level', { n: index }) : t('new.level.ground'));

/// What to build, or nothing when the person cancelled.
export async function askNewBuilding(host: Host): Promise<BuildingChoice | null> {
  let kind: BuildingChoice['kind'] = 'levels';
  let start = startFor({ metricOwn: isMetric(displayUnit()), unitsNow: displayUnit() });
  let unit = start.units ?? displayUnit();
  const name = h('input', { class: 'input', value: t('new.name.default'), maxLength: 200, autofocus: true });
  const count = h('input', { class: 'input', type: 'number', min: '1', max: '200', step: '1', value: '2' });
  const height = h('input', { class: 'input', value: lenMark(start.height, unit) });
  const units = h('select', { class: 'select' }, UNITS.map((id) => h('option', { value: id, selected: id === unit }, t(`new.unit.${id}`))));
  const stack = h('ol', { class: 'new-levels', 'aria-label': t('new.levels') });
  const problem = h('p', { class: 'bad', role: 'alert', hidden: true });
  const from = createTemplateField(host, () => draw());
  const levels = () => stackLevels(Math.min(201, Math.max(0, Math.round(count.valueAsNumber) || 0)), parseLength(height.value, unit), nameOf);
  const wrong = () => {
    if (!name.value.trim()) return t('new.err.name');
    if (kind === 'template') return from.problem();
    const key = levelsProblem(levels());
    return key && t(key);
  };

  let tried = false;
  const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), control);
  const levelFields = h('div', { class: 'new-pair' }, field('new.count', count), field('new.height', height));
  const side = h('div', { class: 'new-side' });
  const draw = () => {
    // what is still to be chosen is no mistake yet
    const told = kind === 'template' && !tried ? '' : wrong();
    problem.hidden = !told;
    problem.textContent = told;
    levelFields.hidden = kind !== 'levels';
    from.element.hidden = kind !== 'template';
    const shown = kind === 'levels' ? stack : from.preview;
    if (side.firstChild !== shown) side.replaceChildren(shown);
    if (kind !== 'levels') return;
    const all = levels();
    stack.replaceChildren(
      ...(levelsProblem(all) ? [] : all.toReversed().map((level) => h('li', null, h('span', null, level.name), h('em', null, `${level.elevation ? '+' : '±'}${lenMark(level.elevation, unit)}`)))),
    );
  };
  name.oninput = count.oninput = height.oninput = draw;
  units.onchange = () => {
    const mm = parseLength(height.value, unit);
    const usual = start.height;
    unit = units.value as DisplayUnit;
    start = startForUnits(start, unit);
    // a height that nobody chose follows the system
    height.value = lenMark(Math.abs(mm - usual) < 1 ? start.height : mm, unit);
    draw();
  };

  const way = (id: BuildingChoice['kind'], symbol: string) => {
    const input = h('input', { type: 'radio', name: 'new-way', value: id, checked: id === kind });
    input.onchange = () => {
      kind = id;
      draw();
    };
    return h('label', { class: 'card pick' }, input, icon(symbol), h('b', null, t(`new.way.${id}`)), h('span', { class: 'muted' }, t(`new.way.${id}.about`)));
  };
  draw();

  let bytes: Uint8Array | null = null;
  const answer = await openDialog({
    title: t('home.new'),
    class: 'new-building',
    note: t('new.later'),
    content: h(
      'div',
      { class: 'stack' },
      h('div', { class: 'new-ways', role: 'radiogroup', 'aria-label': t('new.way') }, way('levels', pencil), way('template', template)),
      h('div', { class: 'new-fields' }, h('div', { class: 'stack' }, field('new.name', name), levelFields, from.element, field('new.units', units), problem), side),
    ),
    buttons: [
      { id: 'cancel', label: t('shell.cancel') },
      { id: 'create', label: t('new.create') },
    ],
    async accept(button) {
      if (button !== 'create') return true;
      tried = true;
      if (kind === 'template' && !wrong()) bytes = await from.bytes();
      draw();
      return !wrong();
    },
  }).closed;
  if (answer !== 'create') return null;
  setDisplayUnit(unit);
  const title = name.value.trim();
  return bytes ? { kind: 'template', name: title, template: bytes } : { kind: 'levels', name: title, siteName: t('new.site'), levels: levels() };
}
