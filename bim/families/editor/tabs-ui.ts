/// The panels of the family editor: each shows one part of the recipe, and every control is one of the recipe's edits.

import {
  addBoolean, addConnector, addHotspot, addParam, addPart, addSolid, addSymbolPart, AXES, CONNECTOR_DIRS, DETAIL_LEVELS, duplicateSolid, duplicateSymbolPart, exprAt, exprFields, FILL_KEYS, formatNumber,
  inputParams, isWordKind, operands, PARAM_KINDS, paramLabel, PLANES, removeBoolean, removeFrom, removeParam, removeSolid, removeSymbolPart, renameParam, setBoolean, setConnector, setHotspot, setParam, setPart,
  setSolid, setSolidArray, setSolidField, setSymbolArray, setSymbolField, setSymbolMode, setSymbolPart, sizeParams, SOLID_KINDS, STYLES, SYMBOL_KINDS, symFields,
  type EditResult, type FamilyRecipe, type Param, type ParamKind, type Said, type Solid, type SymbolPart, type Value,
} from '../../../engines/family';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h, type Child } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { fmtLen, getDisplayUnits } from '../../core/units';
import { selectInput } from '../../plan/draw/fields';
import { DUCT_SYSTEMS, PIPE_SYSTEMS, systemLabel } from '../../services/runs/systems';
import { field, marked, textControl, valueControl } from './controls-ui';
import type { FamilyEditing } from './editor';

const [plusIcon, trashIcon, copyIcon] = iconNames('plus', 'trash', 'copy');
/**
 * nameList gives its datalist this id and expression passes it on as list, so the expression
 * fields all offer the same names.
 */
const NAMES = 'family-names'; // id of the list of names that expressions offer

export interface TabHost {
  editing: FamilyEditing;
  /// Takes a change as one step; false when it was refused.
  take(result: EditResult, renamed?: readonly [from: string, to: string]): boolean;
  setValue(key: string, value: Value): void;
  say(problem: Said | null): void;
  refused(): void; // a length that can't be read
  rebuild(): void;
  materials: readonly (readonly [id: string, name: string])[];
  families: readonly { key: string; name: string; recipe: FamilyRecipe }[]; // that may stand inside this one
  inside: readonly string[]; // that hold this one
  /**
   * Written by the panels and read when they are built again. An id may name something that has
   * been removed, and the panels then fall back to the first one.
   */
  selected: { solid: string; part: string };
  sketch(id: string): HTMLElement | null;
}

export const TABS = ['params', 'solids', 'cuts', 'symbol', 'grips', 'parts', 'ports'] as const;
export type Tab = (typeof TABS)[number];

const button = (label: string, run: () => unknown, name = plusIcon) => marked(h('button', { type: 'button', class: 'button small', onclick: run }, icon(name, 'small'), label), `do ${label}`);
/**
 * The rows of a panel share the label for removal, so callers there pass a marker that holds the
 * row's id, to tell the buttons apart.
 */
const iconButton = (label: string, name: string, run: () => unknown, marker = label) =>
  marked(h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name, 'small')), marker);
const note = (text: string) => h('p', { class: 'fam-note' }, text);
const row = (...children: Child[]) => h('div', { class: 'fam-row' }, children);
/**
 * A field for the text of a formula. spoken is the label for textControl where the visible one is
 * not enough: in a box's form the label for "from" stands once for each axis.
 */
const expression = (label: string, value: string, marker: string, set: (text: string) => unknown, tip = '', spoken = '') => field(label, textControl(value, { marker, label: spoken, list: NAMES }, set), tip);

/// The names that an expression may use, offered while one is typed.
export const nameList = ({ params, host }: FamilyRecipe): HTMLElement =>
  h('datalist', { id: NAMES }, [...params.filter(({ kind }) => !isWordKind(kind)).map(({ key }) => key), ...(host === 'wall' ? ['WallThickness'] : [])].map((name) => h('option', { value: name })));

/// A key that is made of what somebody called a parameter: "Top board" gives TopBoard.
export function keyOf(label: string, taken: readonly Param[]): string {
  // NFD parts an accent from its letter, so only the accent is dropped: "Höhe 2" gives the words
  // Hohe and 2, and in the end Hohe2.
  const words = label.normalize('NFD').replace(/[^A-Za-z0-9 _]/g, '').trim().split(/[\s_]+/);
  // A key doesn't start with a digit: "2 doors" gives N2Doors. When no letter or digit is left, as
  // for a name in another script, the base is Value.
  const base = words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join('').replace(/^(?=\d)/, 'N').slice(0, 36) || 'Value';
  // The first free key wins: with TopBoard and TopBoard2 taken, the result is TopBoard3. The
  // number is added after the cut to 36 characters, so a key can be longer than that.
  for (let n = 1; ; n++) {
    const key = n > 1 ? `${base}${n}` : base;
    if (!taken.some((param) => param.key === key)) return key;
  }
}

/**
 * Each panel is built from the recipe as it stands, and its handlers keep that recipe. They make
 * an EditResult from it and hand this to take. After an accepted change the panel has to be built
 * again, or the next edit would start from the old recipe and lose the change.
 */
export const panels: Record<Tab, (host: TabHost) => Child[]> = {
  params(host) {
    const { editing, take, setValue, materials, refused } = host;
    const { recipe, values } = editing;
    const rows = recipe.params.map((param) => {
      const { key, kind, formula, instance } = param;
      // A name typed the same as the key is stored as an empty label, so the label doesn't repeat
      // the key.
      const name = textControl(paramLabel(param), { marker: `name ${key}`, label: t('fam.ed.param.name') }, (text) => take(setParam(recipe, key, { label: text.trim() === key ? '' : text })));
      // Only a parameter with a formula is worked out here. Null means that it has none or that
      // exprAt gave no number, and in the second case the output shows a bare equals sign.
      const derived = formula === undefined ? null : exprAt(recipe, key, values, editing.context());
      const shown = derived === null ? '' : kind === 'length' ? fmtLen(derived, getDisplayUnits()) : formatNumber(Math.round(derived * 1000) / 1000);
      // A formula decides the value, so it is shown and not typed. Otherwise the control starts
      // from the value at hand, or from the parameter's own where none is set.
      const control = formula === undefined ? valueControl(param, values[key] ?? param.value, { marker: `value ${key}`, label: paramLabel(param), materials, refused }, (value) => setValue(key, value)) : h('output', null, `= ${shown}`);
      // The nodes are made anew on each build, so whether they are unfolded is kept outside, in
      // open, by key. Renaming hands take the old and the new key along with the result. A word
      // kind gets no formula field, and a parameter with a formula gets no instance box.
      const more = h(
        'details',
        { class: 'fam-more', open: open.has(key), ontoggle: (event) => void ((event.target as HTMLDetailsElement).open ? open.add(key) : open.delete(key)) },
        marked(h('summary', { 'aria-label': t('fam.ed.param.more'), 'data-tip': t('fam.ed.param.more') }, icon('dots', 'small')), `more ${key}`),
        h(
          'div',
          { class: 'fam-grid' },
          field(t('fam.ed.param.kind'), marked(selectInput(PARAM_KINDS.map((each) => [each, t(`fam.kind.${each}`)]), kind, 'fam', (next) => take(setParam(recipe, key, { kind: next as ParamKind }))), `kind ${key}`)),
          field(t('fam.ed.param.key'), textControl(key, { marker: `key ${key}` }, (next) => take(renameParam(recipe, key, next.trim()), [key, next.trim()])), t('fam.ed.param.key.tip')),
          !isWordKind(kind) && expression(t('fam.ed.param.formula'), formula ?? '', `formula ${key}`, (text) => take(setParam(recipe, key, { formula: text })), t('fam.ed.param.formula.tip')),
          formula === undefined && field(t('fam.ed.param.instance'), marked(h('input', { type: 'checkbox', checked: !!instance, onchange: (event) => void take(setParam(recipe, key, { instance: (event.target as HTMLInputElement).checked })) }), `own ${key}`), t('fam.ed.param.instance.tip')),
          button(t('fam.ed.remove'), () => take(removeParam(recipe, key)), trashIcon),
        ),
      );
      return h('li', null, name, control, more);
    });
    const add = h('input', { class: 'input', placeholder: t('fam.ed.param.new'), 'aria-label': t('fam.ed.param.new'), autocomplete: 'off', maxLength: 80 });
    marked(add, 'new');
    // A new parameter is a length of 100, to be changed in its row. The label is stored only where
    // it says more than the key: "Top board" is kept beside TopBoard, while "Width" gives the key
    // Width and an empty label.
    const make = () => {
      const label = add.value.trim();
      if (!label) return add.focus();
      const key = keyOf(label, recipe.params);
      take(addParam(recipe, key, 'length', 100, label === key ? '' : label));
    };
    add.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter') return;
      event.preventDefault();
      make();
    });
    return [h('ul', { class: 'fam-params' }, rows), row(add, button(t('fam.ed.param.add'), make)), note(t('fam.ed.param.hint'))];
  },

  solids(host) {
    const { editing, take, selected, rebuild } = host;
    const { recipe } = editing;
    // The selected solid may be gone or not chosen yet, and the first one then takes its place.
    // With no solids at all this is undefined and the form is left out.
    const solid = recipe.solids.find(({ id }) => id === selected.solid) ?? recipe.solids[0];
    // Selects the new solid before take, so that whatever take builds already shows its form. A
    // refused result leaves the selection alone but still goes to take.
    const add = (result: EditResult) => {
      if (result.ok && result.id) selected.solid = result.id;
      take(result);
    };
    const list = recipe.solids.map(({ id, name, op, visible }) =>
      marked(
        h('button', { type: 'button', class: 'item', role: 'option', 'aria-selected': id === solid?.id, onclick: () => ((selected.solid = id), rebuild()) },
          h('span', null, `${name || id} — ${t(`fam.ed.op.${op}`)}`), visible ? h('small', null, t('fam.ed.ifshown', { when: visible })) : null),
        `solid ${id}`,
      ),
    );
    return [
      h('div', { class: 'fam-list', role: 'listbox', 'aria-label': t('fam.ed.tab.solids') }, list),
      row(h('span', null, t('fam.ed.sadd')), SOLID_KINDS.map((kind) => button(t(`fam.ed.op.${kind}`), () => add(addSolid(recipe, kind))))),
      ...(solid ? solidForm(host, solid, add) : []),
    ];
  },

  cuts({ editing, take }) {
    const { recipe } = editing;
    // An id that isn't a solid's, or a solid without a name, is shown as the id itself.
    const nameOf = (id: string) => recipe.solids.find((solid) => solid.id === id)?.name || id;
    const rows = recipe.booleans.map(({ id, op, a, b }) => {
      const choices = operands(recipe, id).map((each) => [each, nameOf(each)] as const);
      const choose = (value: string, side: 'a' | 'b') => marked(selectInput(choices, value, 'fam', (next) => take(setBoolean(recipe, id, { [side]: next }))), `${side} ${id}`);
      const ops = [['difference', t('fam.ed.bool.difference')], ['union', t('fam.ed.bool.union')]] as const;
      return row(choose(a, 'a'), marked(selectInput(ops, op, 'fam', (next) => take(setBoolean(recipe, id, { op: next }))), `op ${id}`), choose(b, 'b'), iconButton(t('fam.ed.remove'), trashIcon, () => take(removeBoolean(recipe, id)), `drop ${id}`));
    });
    return [...rows, row(button(t('fam.ed.bool.adddifference'), () => take(addBoolean(recipe))), button(t('fam.ed.bool.addunion'), () => take(addBoolean(recipe, 'union')))), note(t('fam.ed.bool.hint'))];
  },

  symbol(host) {
    const { editing, take, selected, rebuild } = host;
    const { recipe } = editing;
    const parts = recipe.symbol?.parts ?? [];
    const part = parts.find(({ id }) => id === selected.part) ?? parts[0];
    const add = (result: EditResult) => {
      if (result.ok && result.id) selected.part = result.id;
      take(result);
    };
    const list = parts.map(({ id, kind }) => marked(h('button', { type: 'button', class: 'item', role: 'option', 'aria-selected': id === part?.id, onclick: () => ((selected.part = id), rebuild()) }, `${id} — ${t(`fam.ed.sym.${kind}`)}`), `part ${id}`));
    const modes = [['symbol', t('fam.ed.sym.mode.symbol')], ['cut', t('fam.ed.sym.mode.cut')]] as const;
    return [
      list.length ? h('div', { class: 'fam-list', role: 'listbox', 'aria-label': t('fam.ed.tab.symbol') }, list) : note(t('fam.ed.sym.hint')),
      row(h('span', null, t('fam.ed.sadd')), SYMBOL_KINDS.map((kind) => button(t(`fam.ed.sym.${kind}`), () => add(addSymbolPart(recipe, kind))))),
      parts.length > 0 && field(t('fam.ed.sym.mode'), marked(selectInput(modes, recipe.symbol?.mode ?? 'symbol', 'fam', (mode) => take(setSymbolMode(recipe, mode))), 'mode')),
      ...(part ? symbolForm(host, part, add) : []),
    ];
  },

  grips({ editing, take }) {
    const { recipe } = editing;
    // A drag gives a number, so parameters of a word kind can't be driven.
    const drives = inputParams(recipe).filter(({ kind }) => !isWordKind(kind)).map((param) => [param.key, paramLabel(param)] as const);
    // Each coordinate is an expression of its own. with makes a copy of at that has one entry
    // replaced, so 50 typed for y turns 0, 0, 0 into 0, 50, 0 and the recipe's own array stays as
    // it is.
    const rows = (recipe.hotspots ?? []).map(({ id, name, axis, drives: key, at }) =>
      h('fieldset', { class: 'fam-set' },
        h('legend', null, name || id),
        field(t('fam.ed.grip.drives'), marked(selectInput(drives, key, 'fam', (next) => take(setHotspot(recipe, id, { drives: next }))), `drives ${id}`)),
        field(t('fam.ed.grip.axis'), marked(selectInput(AXES.map((each) => [each, each]), axis, 'fam', (next) => take(setHotspot(recipe, id, { axis: next }))), `axis ${id}`)),
        ...at.map((text, i) => expression(AXES[i], text, `at ${id} ${i}`, (next) => take(setHotspot(recipe, id, { at: at.with(i, next) })))),
        iconButton(t('fam.ed.remove'), trashIcon, () => take(removeFrom(recipe, 'hotspots', id)), `drop ${id}`)),
    );
    return [...rows, row(button(t('fam.ed.grip.add'), () => take(addHotspot(recipe)))), note(t('fam.ed.grip.hint'))];
  },

  parts({ editing, take, families, inside }) {
    const { recipe } = editing;
    const rows = (recipe.parts ?? []).map(({ id, family, at, rot = '0', values = {} }) => {
      // A part whose family isn't in families is shown by its key and without size fields. Its
      // place, turn and removal don't depend on the inner recipe.
      const inner = families.find(({ key }) => key === family);
      return h('fieldset', { class: 'fam-set' },
        h('legend', null, inner?.name ?? family),
        ...at.map((text, i) => expression(AXES[i], text, `at ${id} ${i}`, (next) => take(setPart(recipe, id, { at: at.with(i, next) })))),
        field(t('fam.ed.part.turn'), marked(selectInput(['0', '90', '180', '270'].map((each) => [each, `${each}°`]), rot, 'fam', (next) => take(setPart(recipe, id, { rot: next }))), `rot ${id}`)),
        ...(inner ? sizeParams(inner.recipe).map((param) => expression(paramLabel(param), values[param.key] ?? String(param.value), `pass ${id} ${param.key}`, (next) => take(setPart(recipe, id, { values: { [param.key]: next } })))) : []),
        iconButton(t('fam.ed.remove'), trashIcon, () => take(removeFrom(recipe, 'parts', id)), `drop ${id}`));
    });
    const choices = families.map(({ key, name }) => [key, name] as const);
    if (!choices.length) return [note(t('fam.ed.part.none'))];
    // Choosing does nothing by itself: the select's value is read when the button is pressed. It
    // starts on the first family, so there is a value from the outset.
    const which = marked(selectInput(choices, choices[0][0], 'fam', () => {}), 'which');
    return [...rows, row(which, button(t('fam.ed.part.add'), () => take(addPart(recipe, which.value, undefined, undefined, undefined, inside)))), note(t('fam.ed.part.hint'))];
  },

  ports({ editing, take }) {
    const { recipe } = editing;
    const rows = (recipe.connectors ?? []).map((connector) => {
      const { id, name, domain, system, dir, flow, size } = connector;
      // The systems come from the connector's domain, pipe or else duct. The domain is settled by
      // the button that adds the connector, and no control in the row changes it.
      const systems = Object.keys(domain === 'pipe' ? PIPE_SYSTEMS : DUCT_SYSTEMS).map((key) => [key, systemLabel(domain, key)] as const);
      const choose = (label: string, key: 'system' | 'dir' | 'flow', choices: readonly (readonly [string, string])[], value: string) =>
        field(label, marked(selectInput(choices, value, 'fam', (next) => take(setConnector(recipe, id, { [key]: next }))), `${key} ${id}`));
      return h('fieldset', { class: 'fam-set' },
        h('legend', null, name || `${t(`fam.ed.port.${domain}`)} ${id}`),
        choose(t('fam.ed.port.system'), 'system', systems, system),
        choose(t('fam.ed.port.dir'), 'dir', CONNECTOR_DIRS.map((each) => [each, each]), dir),
        choose(t('fam.ed.port.flow'), 'flow', ['in', 'out', 'both'].map((each) => [each, t(`fam.ed.port.${each}`)]), flow),
        expression(t('fam.ed.port.size'), size, `size ${id}`, (next) => take(setConnector(recipe, id, { size: next }))),
        ...AXES.map((axis) => expression(axis, connector[axis], `${axis} ${id}`, (next) => take(setConnector(recipe, id, { [axis]: next })))),
        iconButton(t('fam.ed.remove'), trashIcon, () => take(removeFrom(recipe, 'connectors', id)), `drop ${id}`));
    });
    return [...rows, row(button(t('fam.ed.port.addpipe'), () => take(addConnector(recipe, 'pipe'))), button(t('fam.ed.port.addduct'), () => take(addConnector(recipe, 'duct')))), note(t('fam.ed.port.hint'))];
  },
};

/// Parameters whose further fields are open, by their keys.
const open = new Set<string>();

/**
 * The form goes from the main fields through the sketch to the folded points and options. Only
 * duplicating goes through add, which selects the copy; the other controls here hand their edit to
 * take.
 */
function solidForm({ editing, take, sketch, materials }: TabHost, solid: Solid, add: (result: EditResult) => void): Child[] {
  const { recipe } = editing;
  const { id } = solid;
  // setSolidField takes the index in this list, so the list must not be sorted or filtered between
  // here and the edit.
  const fields = exprFields(solid);
  // Looks a field up by its label and edits it by its index. The label has to be one that
  // exprFields gives for this kind of solid, since the field is read right away.
  const at = (label: string, shown = label, spoken = '') => {
    const i = fields.findIndex((each) => each.label === label);
    return expression(shown, fields[i].get(), `${id} ${label}`, (text) => take(setSolidField(recipe, id, i, text)), '', spoken);
  };
  const styles = Object.entries(STYLES).map(([key, { name }]) => [key, t(name)] as const);
  const own = recipe.params.filter(({ kind }) => kind === 'material').map((param) => [param.key, paramLabel(param)] as const);
  const head = [
    field(t('fam.name'), textControl(solid.name ?? '', { marker: `${id} name` }, (name) => take(setSolid(recipe, id, { name })))),
    field(t('fam.ed.style'), marked(selectInput(styles, solid.style, 'fam', (style) => take(setSolid(recipe, id, { style }))), `${id} style`)),
  ];
  const shape: Child[] = [];
  // A box has two ends on each axis, x0 and x1 for x. The visible labels are the same for all
  // three axes, so the spoken ones add the axis.
  if (solid.op === 'box') for (const axis of AXES) shape.push(h('span', { class: 'axis' }, t(`fam.ed.axis.${axis}`)), at(`${axis}0`, t('fam.ed.from'), `${t(`fam.ed.axis.${axis}`)} ${t('fam.ed.from')}`), at(`${axis}1`, t('fam.ed.to'), `${t(`fam.ed.axis.${axis}`)} ${t('fam.ed.to')}`));
  else if (solid.op === 'sweep') shape.push(at('radius', t('fam.ed.radius')));
  else {
    // What is left is an extruded or a revolved solid. Both have a plane and an at field, and they
    // differ in having a depth or an angle.
    shape.push(field(t('fam.ed.plane'), marked(selectInput(PLANES.map((each) => [each, t(`fam.ed.plane.${each}`)]), solid.plane, 'fam', (plane) => take(setSolid(recipe, id, { plane }))), `${id} plane`)), at('at', t('fam.ed.at')));
    if (solid.op === 'extrude') shape.push(at('depth', t('fam.ed.depth')));
    else shape.push(at('angle', t('fam.ed.angle')));
  }
  const { array } = solid;
  // Emptying the count takes the array away. Otherwise the one part typed is laid over what is
  // there: count 3 and dx 100, with 150 typed for dx, gives count 3 and dx 150. The count of 2
  // stands in only where the array brings none.
  const setArray = (part: string, text: string) => take(setSolidArray(recipe, id, part === 'count' && !text.trim() ? null : { count: '2', ...array, [part]: text }));
  // The step fields appear only when there is an array, so a count has to be typed first. A solid
  // without a detail level shows as coarse.
  const more = [
    expression(t('fam.ed.visible'), solid.visible ?? '', `${id} visible`, (visible) => take(setSolid(recipe, id, { visible })), t('fam.ed.visible.tip')),
    field(t('fam.ed.detail'), marked(selectInput(DETAIL_LEVELS.map((each) => [each, t(`fam.ed.detail.${each}`)]), solid.detail ?? 'coarse', 'fam', (detail) => take(setSolid(recipe, id, { detail }))), `${id} detail`)),
    field(t('fam.ed.material'), marked(selectInput([['', t('fam.val.nomaterial')], ...own, ...materials], solid.material ?? '', 'fam', (material) => take(setSolid(recipe, id, { material }))), `${id} material`)),
    expression(t('fam.ed.copies'), array?.count ?? '', `${id} count`, (text) => setArray('count', text), t('fam.ed.copies.tip')),
    ...(array ? (['dx', 'dy', 'dz'] as const).map((step, i) => expression(t('fam.ed.step', { axis: AXES[i] }), array[step], `${id} ${step}`, (text) => setArray(step, text))) : []),
  ];
  // Takes the profile, path and axis fields by the start of their label. The index is counted over
  // the whole list and not over the ones kept, as setSolidField needs it.
  const points = solid.op === 'box' ? [] : fields.flatMap(({ label, get }, i) => (/^(profile|path|axis)/.test(label) ? [expression(label.replace(/^(profile|path)/, (word) => t(`fam.ed.${word}`)).replace(/^axis/, t('fam.ed.turnaxis')), get(), `${id} ${label} ${i}`, (text) => take(setSolidField(recipe, id, i, text)))] : []));
  // sketch may give null, and the folded point fields are then the way to edit the outline.
  return [
    h('div', { class: 'fam-grid' }, head),
    h('div', { class: solid.op === 'box' ? 'fam-grid box' : 'fam-grid' }, shape),
    solid.op !== 'box' && sketch(id),
    points.length > 0 && folded(t('fam.ed.points'), points),
    folded(t('fam.ed.more'), more),
    row(button(t('fam.ed.duplicate'), () => add(duplicateSolid(recipe, id)), copyIcon), button(t('fam.ed.remove'), () => take(removeSolid(recipe, id)), trashIcon)),
  ];
}

/**
 * Kept by title and not by solid, so a fold that was opened stays open when the form is built
 * again, for another solid as well.
 */
const unfolded = new Set<string>();
function folded(title: string, fields: Child[]): HTMLElement {
  const toggled = (event: Event) => void ((event.target as HTMLDetailsElement).open ? unfolded.add(title) : unfolded.delete(title));
  return h('details', { class: 'fam-fold', open: unfolded.has(title), ontoggle: toggled }, h('summary', null, title), h('div', { class: 'fam-grid' }, fields));
}

function symbolForm({ editing, take }: TabHost, part: SymbolPart, add: (result: EditResult) => void): Child[] {
  const { recipe } = editing;
  const { id, fill, text, array } = part;
  // As in solidForm, an empty count takes the array away, and any other part typed keeps the rest.
  const setArray = (field: string, value: string) => take(setSymbolArray(recipe, id, field === 'count' && !value.trim() ? null : { count: '2', ...array, [field]: value }));
  // Fields whose label starts with array are passed over, as the copies and step fields below show
  // them. The index still counts them, so that it fits the order of symFields in setSymbolField.
  return [
    h('div', { class: 'fam-grid' },
      symFields(part).map(({ label, get }, i) => (label.startsWith('array') ? null : expression(label.replace(/^point/, t('fam.ed.point')), get(), `${id} ${label} ${i}`, (next) => take(setSymbolField(recipe, id, i, next))))),
      fill !== undefined && field(t('fam.ed.sym.fill'), marked(selectInput(FILL_KEYS.map((each) => [each, t(`fam.fill.${each}`)]), fill, 'fam', (next) => take(setSymbolPart(recipe, id, { fill: next }))), `${id} fill`)),
      text !== undefined && field(t('fam.ed.sym.words'), textControl(text, { marker: `${id} text` }, (next) => take(setSymbolPart(recipe, id, { text: next })))),
      expression(t('fam.ed.copies'), array?.count ?? '', `${id} count`, (next) => setArray('count', next), t('fam.ed.copies.tip')),
      array && (['dx', 'dy'] as const).map((step, i) => expression(t('fam.ed.step', { axis: AXES[i] }), array[step], `${id} ${step}`, (next) => setArray(step, next)))),
    row(button(t('fam.ed.duplicate'), () => add(duplicateSymbolPart(recipe, id)), copyIcon), button(t('fam.ed.remove'), () => take(removeSymbolPart(recipe, id)), trashIcon)),
  ];
}

