/// The project's own property sets in a dialog: the sets on the left, and on the right the chosen one with its
/// properties, the values of the selected elements, and whom to give it to. Each change is written at once.

import { openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { has } from '../../../shell/texts/i18n';
import { classLabel } from '../../core/class-names';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { inTurn, keepTyping } from '../../core/keep-typing';
import { selectedGuids } from '../spreadsheets/sheets-ui';
import { ModelWriter } from '../../write/writer';
import { commit as commitStep } from '../../core/commit';
import { addField, addSet, FIELD_KINDS, MAX_NAME, putSet, removeField, renameField, renameSet, same, setValue, splitSet, type FieldKind, type FieldValue, type Holder, type OwnField, type OwnSet, type OwnSets, type Refused, type Result } from './own-psets';
import { ownSetsOp, readHolders, readList, readScopes } from './own-psets-ifc';

const [addIcon, removeIcon] = iconNames('plus', 'x');

interface CommitOptions {
  label?: string;
  /**
   * A function gets the accepted result, for messages that count what changed.
   */
  done: string | ((result: Extract<Result, { ok: true }>) => string);
  keepDlg?: boolean; // draws the dialog anew
}

/**
 * Everything below shares the variables declared at the top. An action computes a new list and its
 * changes, `commit` writes them, `read` fetches list and holders from the file again, and `draw`
 * rebuilds the controls from those.
 */
export async function openOwnSets(app: HalvynContext): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return app.status(t('app.why.nomodel'), true);
  // A function, so that each reading goes through a new writer over the open model instead of one
  // made before the last change.
  const writer = () => new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid);
  // Millimetres in one unit of the file: 1000 for a file in metres, where a stored 0.9 is shown
  // from 900 mm.
  const fileMm = writer().unitMm;
  // Taken once on opening: the values shown and the "selection" target stay with these elements
  // while the dialog is open.
  const picked = selectedGuids(app);
  const scopes = readScopes(writer());
  const turn = inTurn();
  let list: OwnSets = { sets: [] };
  let holders: Holder[] = [];
  let current = '';
  // Kept outside `draw`, since picking a kind rebuilds the row it was picked in.
  let newKind: FieldKind = 'text';
  // Names of the ticked properties in the current set, waiting to be split off into another set.
  const ticked = new Set<string>();

  const side = h('div', { class: 'own-list' });
  const form = h('div', { class: 'own-form' });
  const dialog = openDialog({
    title: t('ops.title'),
    size: 'wide',
    class: 'own-sets',
    content: h('div', { class: 'own-parts' }, side, form),
    note: ' ',
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }],
  });
  const message = dialog.element.querySelector<HTMLElement>('footer > .note')!;
  // Makes screen readers announce the message when its text changes.
  message.setAttribute('role', 'status');
  const say = (text: string, bad = false) => {
    message.textContent = text;
    message.classList.toggle('bad', bad);
  };

  // Tries a full message for the code first, then a reason to put into the general message, and
  // last the error text that came with the refusal.
  const errText = ({ code, error, field }: Refused) => {
    if (has(`ops.err.${code}`)) return t(`ops.err.${code}`);
    const why = has(`ops.why.${code}`) ? t(`ops.why.${code}`, { max: MAX_NAME }) : error;
    return `${t('ops.err.generic', { why })}${field ? ` (${field})` : ''}`;
  };
  /// An action on the list as it is when its turn comes.
  const commit = (action: () => Result, { label = t('ops.label'), done, keepDlg = true }: CommitOptions) =>
    turn(async () => {
      // The action runs here and not when the button is pressed, so it works on the list that the
      // previous commit left. Callers therefore pass a function that reads `list` and `holders`,
      // never a result computed beforehand.
      const result = action();
      if (!result.ok) {
        say(errText(result), true);
        draw();
        // Callers use false to keep what was typed and skip their follow-up steps.
        return false;
      }
      const { problem } = await commitStep(app, ownSetsOp(result.project, result.changes), { label, verb: 'ops.verb' });
      // Read even after a problem, so the dialog shows what the file holds and not what the action
      // meant to write.
      read();
      if (keepDlg) draw();
      app.properties.refresh();
      say(problem || (typeof done === 'string' ? done : done(result)), !!problem);
      return !problem;
    });

  const read = () => {
    const w = writer();
    list = readList(w);
    holders = readHolders(w, list);
    // If the chosen set is gone, the first one takes its place; with no sets left the name is
    // empty and `draw` shows the empty note.
    if (!list.sets.some(({ name }) => name === current)) current = list.sets[0]?.name ?? '';
  };

  // ---- the sets

  const newName = h('input', { class: 'input', maxLength: MAX_NAME, placeholder: t('ops.set.new'), 'aria-label': t('ops.set.new') });
  const create = async () => {
    const name = newName.value.trim();
    // The name is chosen only after the commit, because `choose` draws from `list`, which has the
    // new set only once `read` has run.
    if (!(await commit(() => addSet(list, name), { label: name, done: t('ops.done.addset', { name }) }))) return newName.focus();
    newName.value = '';
    choose(name);
    form.querySelector<HTMLElement>('[data-field="new-name"]')?.focus();
  };
  newName.onkeydown = (event) => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    void create();
  };
  const addButton = h('button', { type: 'button', class: 'icon-button', 'aria-label': t('ops.set.new'), 'data-tip': t('ops.set.new'), onclick: () => void create() }, icon(addIcon, 'small'));
  const choose = (name: string) => {
    current = name;
    // Ticks are bare property names, so carried over to another set they could mark a property
    // there that happens to have the same name.
    ticked.clear();
    draw();
  };

  const draw = () => {
    const rows = list.sets.map(({ name, fields }) => h('button', { type: 'button', class: 'item', 'aria-current': name === current, onclick: () => choose(name) }, h('span', null, name), h('em', null, String(fields.length))));
    // `newName` and `addButton` are made once and put back on each draw, so a half-typed set name
    // survives. The form is built from scratch each time.
    side.replaceChildren(h('div', { class: 'list', 'aria-label': t('ops.sets') }, rows), h('div', { class: 'line' }, newName, addButton));
    const set = list.sets.find(({ name }) => name === current);
    // Drops ticks for properties that were removed or renamed. Deleting from a Set while looping
    // over it is allowed in JavaScript.
    for (const name of ticked) if (!set?.fields.some((field) => field.name === name)) ticked.delete(name);
    // Must run before the old fields are replaced, and `restore` after the new ones are in place.
    const restore = keepTyping(form);
    form.replaceChildren(...(set ? partsOf(set) : [h('div', { class: 'empty' }, icon('forms'), h('p', null, t('ops.none')))]));
    restore();
  };

  // ---- the chosen set

  const unit = (field: Pick<OwnField, 'kind'>) => field.kind === 'length' && lengths.mark();
  // Stored lengths are in the file's unit, so they pass through millimetres on their way to the
  // display unit. A missing value shows as empty text, which keeps it apart from 0 or "no".
  const shown = ({ kind }: Pick<OwnField, 'kind'>, value: FieldValue | null | undefined): string => {
    if (value === null || value === undefined) return '';
    if (kind === 'length') return lengths.num(Number(value) * fileMm);
    return kind === 'yesno' ? t(value ? 'ops.yes' : 'ops.no') : String(value);
  };
  /// What was typed as the actions take it: lengths are typed in the person's unit, so they come in mm.
  const typed = (kind: FieldKind, text: string): unknown => (kind === 'length' ? lengths.parse(text) : text);

  const partsOf = (set: OwnSet) => {
    const held = holders.filter(({ sets }) => sets[set.name]);
    // `held` is everyone with this set, for the count under the name; `mine` is the selected part
    // of them, whose values the table shows.
    const mine = held.filter(({ guid }) => picked.includes(guid));
    const title = h('input', { class: 'input', defaultValue: set.name, maxLength: MAX_NAME, 'data-field': 'set-name' });
    title.onchange = () => {
      const to = title.value.trim();
      void commit(
        () => {
          const result = renameSet(list, set.name, to, holders);
          // Set before `read` runs: with the old name still current, `read` wouldn't find it and
          // would jump to the first set.
          if (result.ok) current = to;
          return result;
        },
        { label: to, done: t('ops.done.rename') },
      );
    };
    const rows = set.fields.map((field) => rowOf(set, field, mine));
    return [
      h('label', { class: 'field' }, h('span', null, t('ops.set.name')), title, h('small', null, t('ops.held', { n: held.length }))),
      h(
        'table',
        { class: 'table' },
        h('thead', null, h('tr', null, [h('th'), h('th', null, t('ops.field')), h('th', null, t('ops.kind')), h('th', null, t('ops.start')), h('th', null, picked.length ? t('ops.value', { n: picked.length }) : t('ops.value.none')), h('th')])),
        h('tbody', null, rows),
        h('tfoot', null, newField(set)),
      ),
      giving(set),
      ...(ticked.size ? [splitting(set)] : []),
    ];
  };

  const rowOf = (set: OwnSet, field: OwnField, mine: readonly Holder[]) => {
    const { name } = field;
    const tick = h('input', { type: 'checkbox', checked: ticked.has(name), 'aria-label': t('ops.field.pick', { field: name }) });
    tick.onchange = () => {
      if (tick.checked) ticked.add(name);
      else ticked.delete(name);
      // The line for splitting exists only while something is ticked, so a tick needs a redraw.
      draw();
    };
    const title = h('input', { class: 'input', defaultValue: name, maxLength: MAX_NAME, 'aria-label': t('ops.field'), 'data-field': `name ${name}` });
    title.onchange = () => void commit(() => renameField(list, set.name, name, title.value, holders), { done: t('ops.done.rename') });
    const remove = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('ops.field.remove', { field: name }), 'data-tip': t('ops.field.remove', { field: name }) }, icon(removeIcon, 'small'));
    remove.onclick = () => void commit(() => removeField(list, set.name, name, holders), { done: t('ops.done.removefield') });
    const start = [shown(field, field.start), unit(field)].filter(Boolean).join(' ');
    return h('tr', null, h('td', null, tick), h('td', null, title), h('td', null, t(`ops.kind.${field.kind}`)), h('td', { class: 'muted' }, start), h('td', null, valueOf(set, field, mine)), h('td', null, remove));
  };

  /// The value of the selected elements that have the set.
  const valueOf = (set: OwnSet, field: OwnField, mine: readonly Holder[]) => {
    // Collects the distinct values, with null for an element that lacks the property. Two doors
    // with EI30 give one value; EI30 and a missing one give two, shown as mixed. Names go through
    // `same` because holders keep the file's spelling.
    const values = new Set(mine.map(({ sets }) => Object.entries(sets[set.name]).find(([name]) => same(name, field.name))?.[1] ?? null));
    const [value] = values;
    const mixed = values.size > 1;
    // `displayMm` is 1 because `typed` has already turned a typed length into millimetres.
    const write = (text: unknown) =>
      void commit(() => setValue(list, set.name, field.name, text, picked, { displayMm: 1, fileMm }, holders), { label: field.name, done: ({ changes }) => t('ops.done.value', { n: changes.length }) });
    const label = t('ops.value.of', { field: field.name });
    // Yes/no fields and fields with a list become a select; for the others this is undefined and a
    // text input follows.
    const options = field.kind === 'yesno' ? [{ value: 'yes', text: t('ops.yes') }, { value: 'no', text: t('ops.no') }] : field.list?.map((each) => ({ value: each, text: each }));
    if (options) {
      const now = mixed || value === null || value === undefined ? '' : field.kind === 'yesno' ? (value ? 'yes' : 'no') : String(value);
      const select = h('select', { class: 'select', disabled: !mine.length, 'aria-label': label, 'data-field': `value ${field.name}` });
      // The blank entry is added only when no option matches: for mixed or missing values, and for
      // a stored value that isn't in the list. Otherwise the select would show its first option as
      // if it were the value.
      select.append(...(options.some((each) => each.value === now) ? [] : [h('option', { value: '', selected: true }, mixed ? t('ops.value.mixed') : '')]), ...options.map((each) => h('option', { value: each.value, selected: each.value === now }, each.text)));
      select.onchange = () => write(select.value);
      return select;
    }
    // Mixed values leave the input empty with a hint, so that no single element's value passes for
    // all of them.
    const input = h('input', { defaultValue: mixed ? '' : shown(field, value), placeholder: mixed ? t('ops.value.mixed') : '', disabled: !mine.length, 'aria-label': label, 'data-field': `value ${field.name}` });
    input.onchange = () => write(typed(field.kind, input.value));
    const mark = unit(field);
    if (mark) return h('span', { class: 'unit-input' }, input, h('i', null, mark));
    input.className = 'input';
    return input;
  };

  const newField = (set: OwnSet) => {
    const name = h('input', { class: 'input', maxLength: MAX_NAME, placeholder: t('ops.field.new'), 'aria-label': t('ops.field.new'), 'data-field': 'new-name' });
    const kind = h('select', { class: 'select', 'aria-label': t('ops.kind'), 'data-field': 'new-kind' }, FIELD_KINDS.map((each) => h('option', { value: each, selected: each === newKind }, t(`ops.kind.${each}`))));
    kind.onchange = () => {
      // The options are made from FIELD_KINDS in order, so the index leads straight back to the
      // kind.
      newKind = FIELD_KINDS[kind.selectedIndex];
      // The control beside it depends on the kind: a yes/no select, a list of choices or a start
      // value.
      draw();
    };
    const choices = newKind === 'choice';
    const label = choices ? t('ops.list') : t('ops.start');
    const start =
      newKind === 'yesno'
        ? h('select', { class: 'select', 'aria-label': label, 'data-field': 'new-start' }, h('option', { value: 'no' }, t('ops.no')), h('option', { value: 'yes' }, t('ops.yes')))
        : h('input', { class: 'input', placeholder: label, 'aria-label': label, 'data-field': 'new-start' });
    const add = async () => {
      // A length goes by way of millimetres to the file's unit: 900 mm in a file in metres becomes
      // 900 / 1000 = 0.9, and an empty field counts as 0. For a choice the same field holds the
      // options, separated by commas.
      const text = start.value;
      // the list keeps lengths in the file's unit, as the elements do
      const first = newKind === 'length' ? (text.trim() ? Number(lengths.parse(text)) / fileMm : 0) : newKind === 'yesno' ? text === 'yes' : text;
      const described = { name: name.value, kind: newKind, start: choices ? undefined : first, list: choices ? text.split(',') : undefined };
      if (!(await commit(() => addField(list, set.name, described, holders), { label: name.value.trim(), done: t('ops.done.addfield') }))) return;
      // The form has been rebuilt by now, so the fields are looked up again instead of using
      // `name` and `start`. Only inputs are emptied; the kind stays, ready for another property of
      // the same sort.
      for (const field of form.querySelectorAll<HTMLInputElement>('input[data-field^="new-"]')) field.value = '';
      form.querySelector<HTMLElement>('[data-field="new-name"]')?.focus();
    };
    const press = (event: KeyboardEvent) => {
      if (event.key !== 'Enter') return;
      event.preventDefault();
      void add();
    };
    name.onkeydown = press;
    if (start instanceof HTMLInputElement) start.onkeydown = press;
    return h('tr', null, h('td'), h('td', null, name), h('td', null, kind), h('td', { colSpan: 2 }, start), h('td', null, h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('ops.field.add'), 'data-tip': t('ops.field.add'), onclick: () => void add() }, icon(addIcon, 'small'))));
  };

  // Lives outside `giving`, so the chosen target is still selected after a redraw.
  let target = '';
  const giving = (set: OwnSet) => {
    const names = new Map(entry.model.types.map(({ name }) => [name.toUpperCase(), name]));
    const groups = [
      { label: 'ops.give.classes', id: 'c', scopes: scopes.categories.map((each) => ({ ...each, name: classLabel(names.get(each.name) ?? each.name, 2) })) },
      { label: 'ops.give.types', id: 't', scopes: scopes.types },
    ];
    // Maps option values to elements: '' is the selection, c0 the first class, t2 the third type.
    // These stay valid across redraws because `scopes` is read once, on opening.
    const targets = new Map<string, string[]>([['', picked]]);
    const select = h('select', { class: 'select', 'data-field': 'target' }, picked.length > 0 && h('option', { value: '' }, t('ops.give.selection', { n: picked.length })));
    for (const { label, id, scopes: all } of groups) {
      const options = all.map(({ name, guids }, at) => {
        targets.set(`${id}${at}`, guids);
        return h('option', { value: `${id}${at}`, selected: `${id}${at}` === target }, `${name} (${guids.length})`);
      });
      if (options.length) select.append(h('optgroup', { label: t(label) }, options));
    }
    select.onchange = () => void (target = select.value);
    const give = () =>
      commit(() => putSet(list, set.name, targets.get(select.value) ?? [], holders), {
        label: set.name,
        // One element can have several changes, so distinct GlobalIds are counted: two elements
        // with three changes each make 2, not 6.
        done: ({ changes }) => t('ops.done.put', { n: new Set(changes.map(({ guid }) => guid)).size }),
      });
    // A set without properties can't be given out, as an element holds a set only through its
    // property values.
    return h('div', { class: 'line' }, h('label', { class: 'field grow' }, h('span', null, t('ops.give')), select), h('button', { type: 'button', class: 'button', disabled: !set.fields.length, onclick: () => void give() }, t('ops.give.do')));
  };

  const splitting = (set: OwnSet) => {
    const name = h('input', { class: 'input', maxLength: MAX_NAME, placeholder: t('ops.set.name'), 'data-field': 'split-name' });
    const move = async () => {
      const to = name.value.trim();
      // The ticks are copied when the action runs. After success `choose` clears them and opens
      // the new set, while a refusal leaves ticks and name for another try.
      if (await commit(() => splitSet(list, set.name, [...ticked], to, holders), { label: to, done: t('ops.done.split') })) choose(to);
    };
    return h('div', { class: 'line' }, h('label', { class: 'field grow' }, h('span', null, t('ops.split')), name), h('button', { type: 'button', class: 'button', onclick: () => void move() }, t('ops.split.do')));
  };

  // `draw` works from `list`, `holders` and `current`, so the first reading has to come before it.
  read();
  draw();
  if (!list.sets.length) newName.focus();
  await dialog.closed;
}
