/// The New building dialog: levels to draw in, or a template to begin from; with a model open also one more
/// building beside those that it has.

import type { Point } from '../../../base/plane';
import { openDialog } from '../../../shell/dialogs/dialog';
import type { Host } from '../../../shell/files/host';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { type DisplayUnit, isMetric, lenMark } from '../../../shell/units/display';
import { addons, type BuildingMethod } from '../../addons/addons';
import { WALL_TYPES } from '../../walls/starter-types';
import { displayUnit, setDisplayUnit } from '../../core/lengths';
import { parseLen } from '../../core/units';
import { startField } from '../templates/template-field-ui';
import type { BuildingSite } from './beside';
import { startFor, startForUnits } from './defaults';
import { PAPERS, sheetSpec } from '../../write/first-sheet';
import { paperName } from './paper-name';
import { levelsProblem, type NewBuilding, type NewLevel, stackLevels } from '../../write/new-building';
import './new-building.css';

/**
 * What the dialog hands back, told apart by `kind`. A template comes with its bytes already read,
 * and an add-on's method is only passed on, not run here. Positions and heights are in
 * millimetres, whatever unit they were typed in.
 */
export type BuildingChoice =
  | ({ kind: 'levels'; wallType: string } & NewBuilding)
  | { kind: 'template'; name: string; template: Uint8Array }
  | { kind: 'beside'; name: string; levels: NewLevel[]; at: Point; walls: boolean }
  | { kind: 'method'; name: string; wallType: string; method: BuildingMethod };

const UNITS: DisplayUnit[] = ['mm', 'cm', 'm', 'in', 'ftdec', 'ftin'];
const ICONS = { levels: 'pencil', template: 'template', beside: 'building-community', method: 'puzzle' };
iconNames('pencil', 'template', 'building-community', 'puzzle');

/**
 * Index 0 is the ground floor, so the second level from below is called "Level 1".
 */
const nameOf = (index: number) => (index ? t('new.level', { n: index }) : t('new.level.ground'));

/// What to build, or nothing when the person cancelled. `site` is where another building can stand in the open model.
export async function askNewBuilding(host: Host, site: BuildingSite | null = null, paper = ''): Promise<BuildingChoice | null> {
  // The cast keeps the type wide. These variables are assigned inside callbacks, which TypeScript
  // doesn't follow, so with a plain `null` it would take `method` for null at the end of the
  // function.
  let method = null as BuildingMethod | null; // of an add-on
  let confirm = null as Element | null; // the button
  // An open model without levels gets them through 'beside', so that way is chosen first there.
  // This needs a `site`, which the `site!` further down relies on.
  let kind: BuildingChoice['kind'] = site?.empty ? 'beside' : 'levels';
  let start = startFor({ metricOwn: isMetric(displayUnit()), unitsNow: displayUnit(), paper });
  // `start.units` is there only when the office's choice differs from the page or names a unit: an
  // imperial office on a page in mm begins with 'ftin'.
  let unit = start.units ?? displayUnit();
  const name = h('input', { class: 'input', value: site?.empty ? site.name : t('new.name.default'), maxLength: 200, autofocus: true });
  const count = h('input', { class: 'input', type: 'number', min: '1', max: '200', step: '1', value: '2' });
  const height = h('input', { class: 'input', value: lenMark(start.height, unit) });
  const units = h('select', { class: 'select' }, UNITS.map((id) => h('option', { value: id, selected: id === unit }, t(`new.unit.${id}`))));
  const wall = h('select', { class: 'select' }, WALL_TYPES.map(({ key }) => h('option', { value: key }, t(`walls.type.${key}`))));
  const sheet = h('select', { class: 'select' });
  const [x, y] = (site?.at ?? [0, 0]).map((mm) => h('input', { class: 'input', value: lenMark(mm, unit) }));
  const walls = h('input', { type: 'checkbox', checked: !site?.empty });
  const stack = h('ol', { class: 'new-levels', 'aria-label': t('new.levels') });
  const problem = h('p', { class: 'bad', role: 'alert', hidden: true });
  // The arrow puts off the look-up of `draw`, which is declared further down and can't be read yet
  // at this point.
  const from = startField(host, () => draw());
  // An empty count is NaN and becomes 0 levels. The upper bound is one more than the field's
  // maximum of 200, so typing 5000 makes 201 levels, which can still be told as too many, without
  // stacking thousands at each keystroke.
  const levels = () => stackLevels(Math.min(201, Math.max(0, Math.round(count.valueAsNumber) || 0)), parseLen(height.value, unit), nameOf);
  const place = (): Point => [parseLen(x.value, unit), parseLen(y.value, unit)];
  // Gives the first problem as text, or an empty text. The order matters: the name counts for each
  // way, a template or a method has no levels to check, and the place is looked at only for
  // 'beside', once the levels are right. Numbers that don't parse are turned away before `taken`
  // calculates corners from them.
  const wrong = () => {
    if (!name.value.trim()) return t('new.err.name');
    if (kind === 'template') return from.problem();
    if (kind === 'method') return '';
    const key = levelsProblem(levels());
    if (key || kind !== 'beside') return key && t(key);
    if (!place().every(Number.isFinite)) return t('new.err.place');
    const taken = site!.taken(place());
    return taken === undefined ? '' : t('building.new.taken', { name: taken });
  };

  // Set by the first press of Create. Until then a template that is not chosen yet is not shown as
  // a mistake.
  let tried = false;
  const field = (label: string, control: HTMLElement, office = false) =>
    h('label', { class: 'field' }, h('span', null, t(label), office && h('em', { 'data-tip': t('new.office') }, icon('building-community', 'small'))), control);
  const pair = (...fields: HTMLElement[]) => h('div', { class: 'new-pair even' }, fields);
  // The office marks are set once and hold after a change of unit, because `startForUnits` keeps
  // what the office decided.
  const levelFields = h('div', { class: 'new-pair' }, field('new.count', count), field('new.height', height, start.from.height));
  const startFields = pair(field('new.wall', wall, start.from.wallType), field('new.sheet', sheet, start.from.sheet));
  const unitField = field('new.units', units, start.from.system);
  const placeFields = h('div', { class: 'stack' }, pair(field('new.place.x', x), field('new.place.y', y)), h('label', { class: 'field check' }, walls, h('span', null, t('building.new.walls'))));
  const side = h('div', { class: 'new-side' });

  const fillStart = () => {
    wall.value = start.wallType;
    // A metric start lists the papers A0 to A9 that `PAPERS` has, an imperial one the others. The
    // paper of the start is listed in either case, since a select can't show a value that it has
    // no option for.
    const papers = Object.keys(PAPERS).filter((key) => /^a\d$/.test(key) === start.metric || key === start.sheet?.paper);
    const label = (paper: string) => `${paperName(paper)}, 1 : ${start.sheet?.ratio ?? 100}`;
    sheet.replaceChildren(h('option', { value: '' }, t('new.sheet.none')), ...papers.map((paper) => h('option', { value: paper }, label(paper))));
    sheet.value = start.sheet?.paper ?? '';
  };
  // Brings the whole dialog in line with `kind`, `method` and the fields. It changes no choice, so
  // the handlers set their variables first and then call it.
  const draw = () => {
    // what is still to be chosen is no mistake yet
    const told = kind === 'template' && !tried ? '' : wrong();
    problem.hidden = !told;
    problem.textContent = told;
    levelFields.hidden = kind === 'template' || kind === 'method';
    startFields.hidden = kind !== 'levels' && kind !== 'method';
    // `confirm` is still null at the first call, which comes before the dialog is open; the button
    // then has the label given in `buttons`.
    if (confirm) confirm.textContent = t(kind === 'method' && method?.next ? 'new.next' : 'new.create');
    placeFields.hidden = kind !== 'beside';
    unitField.hidden = kind === 'beside';
    from.element.hidden = kind !== 'template';
    const shown = kind === 'template' ? from.preview : stack;
    // The side is replaced only when another element belongs there, so typing doesn't take the
    // preview out of the page and put it back.
    if (side.firstChild !== shown) side.replaceChildren(shown);
    stack.hidden = kind === 'method';
    if (kind === 'template' || kind === 'method') return;
    // The list runs from the top level down, as a building is seen, and stays empty while the
    // levels have a problem. An elevation of 0 is marked with ± instead of +.
    const all = levels();
    stack.replaceChildren(
      ...(levelsProblem(all) ? [] : all.toReversed().map((level) => h('li', null, h('span', null, level.name), h('em', null, `${level.elevation ? '+' : '±'}${lenMark(level.elevation, unit)}`)))),
    );
  };
  // Once the person typed a name, changing the way no longer replaces it.
  let named = false; // by the person
  name.oninput = () => {
    named = true;
    draw();
  };
  count.oninput = height.oninput = x.oninput = y.oninput = draw;
  units.onchange = () => {
    // The height must be read before `unit` changes, as its text is in the old unit. An untouched
    // 3000 mm is within 1 mm of the usual height and turns into 3048, ten feet, when feet are
    // chosen; a typed 2700 mm stays 2700 and is only written in feet.
    const mm = parseLen(height.value, unit);
    const usual = start.height;
    const wallBefore = start.wallType;
    const [chosenWall, chosenSheet] = [wall.value, sheet.value];
    const metric = start.metric;
    unit = units.value as DisplayUnit;
    start = startForUnits(start, unit);
    // what nobody chose follows the system
    height.value = lenMark(Math.abs(mm - usual) < 1 ? start.height : mm, unit);
    fillStart();
    // `fillStart` has just set the new start's wall type, so a type that differs from the old
    // start's is put back as the person's own choice.
    if (chosenWall !== wallBefore) wall.value = chosenWall;
    // A chosen paper outlasts a change from mm to cm, but not one from mm to feet, where the list
    // offers other papers.
    if (chosenSheet && metric === start.metric) sheet.value = chosenSheet;
    else if (chosenSheet) sheet.value = start.sheet?.paper ?? '';
    draw();
  };

  // Makes the card for one way. The add-on methods share the kind 'method' and differ by `own`, so
  // `kind` and `method` are set together; choosing a built-in way clears `method`, which the
  // result at the end depends on.
  const way = (id: BuildingChoice['kind'], own: BuildingMethod | null = null) => {
    const input = h('input', { type: 'radio', name: 'new-way', value: own?.id ?? id, checked: id === kind });
    input.onchange = () => {
      kind = id;
      method = own;
      if (!named) name.value = kind === 'beside' ? site!.name : t('new.name.default');
      draw();
    };
    return h('label', { class: 'card pick' }, input, own?.picture ? h('img', { src: own.picture, alt: '' }) : icon(ICONS[id]), h('b', null, own?.name ?? t(`new.way.${id}`)), h('span', { class: 'muted' }, own ? (own.summary ?? '') : t(`new.way.${id}.about`, { file: site?.model })));
  };
  fillStart();
  draw();

  let bytes: Uint8Array | null = null;
  const dialog = openDialog({
    title: t('home.new'),
    class: site ? 'new-building three' : 'new-building',
    note: t('new.later'),
    content: h(
      'div',
      { class: 'stack' },
      h('div', { class: 'new-ways', role: 'radiogroup', 'aria-label': t('new.way') }, way('levels'), way('template'), site && way('beside'), addons.methods().map((each) => way('method', each))),
      h('div', { class: 'new-fields' }, h('div', { class: 'stack' }, field('new.name', name), levelFields, placeFields, from.element, startFields, unitField, problem), side),
    ),
    buttons: [
      { id: 'cancel', label: t('shell.cancel') },
      { id: 'create', label: t('new.create') },
    ],
    async accept(button) {
      if (button !== 'create') return true;
      tried = true;
      // The template is read while the dialog is still open, and `wrong` is asked again
      // afterwards, so a problem that the field tells of by then counts too.
      if (kind === 'template' && !wrong()) bytes = await from.bytes();
      draw();
      return !wrong();
    },
  });
  confirm = dialog.element.querySelector('footer > .primary');
  const answer = await dialog.closed;
  if (answer !== 'create') return null;
  const title = name.value.trim();
  if (kind === 'beside') return { kind, name: title, levels: levels(), at: place(), walls: walls.checked };
  // 'beside' has returned by now: it adds to the open model and hides the unit field, so the
  // page's unit is left alone.
  setDisplayUnit(unit);
  if (method) return { kind: 'method', name: title, wallType: wall.value, method };
  if (bytes) return { kind: 'template', name: title, template: bytes };
  // The chosen paper replaces that of the start's sheet, while number, title and ratio are kept.
  // When the start has no sheet, A-101 at 1 : 100 fills in for them.
  const chosen = sheet.value ? { ...(start.sheet ?? { number: 'A-101', title: '', ratio: 100 }), paper: sheet.value } : null;
  const spec = sheetSpec({ sheet: chosen }, { titleOf: (level) => t('new.sheet.title', { level }), levelName: nameOf(0) });
  return { kind: 'levels', name: title, siteName: t('new.site'), levels: levels(), sheet: spec, shownIn: unit, wallType: wall.value };
}
