/// Numbering in a dialog: the rule on the left, and beside it what each element would be called. Nothing is
/// written before the person says so; then all marks are one undo step.

import { openDialog } from '../../../shell/dialogs/dialog';
import { menu } from '../../../shell/dialogs/menu';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { soon } from '../../../shell/workspace/soon';
import { classLabel } from '../../core/class-names';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { readLevels } from '../../model/levels';
import { indexOf, readyIndex } from '../../inspect/index/entry-index';
import { shownFieldName } from '../../inspect/index/fields-ui';
import { selectedGuids } from '../spreadsheets/sheets-ui';
import { kindsOf } from '../spreadsheets/table';
import { ModelWriter } from '../../write/writer';
import { commit } from '../../core/commit';
import { noPlan, parsePattern, planMarks, type MarkPlan } from './number-plan';
import { cleanRule, LIMITS, ORDERS, PROP_RE, RESTARTS, sameName, SCOPES, type FoundElement, type NumberRule, type SavedRule } from './number-rules';
import { collectElements, hasTag, marksOp, readRules, saveRulesOp } from './number-rules-model';

const [saveIcon, removeIcon, addIcon] = iconNames('device-floppy', 'trash', 'plus');
/**
 * Limits the drawn table alone: the counts and the marks written cover all rows of the plan.
 */
const SHOWN = 400; // rows of the preview
const ASKED = 50; // elements
const OFFERED = 12; // properties, those of the standard's common sets first
/**
 * Matches ids such as p:Pset_DoorCommon.FireRating, which move to the front of the menu.
 */
const COMMON = /^p:Pset_\w+Common\./;
/**
 * The keys pick the menu labels under nr.piece, and the values go into the pattern as they are, so
 * each must be something parsePattern accepts.
 */
const PIECES = { counter: '{001}', letter: '{A}', level: '{level}', room: '{room}', to: '{to}', type: '{type}', grid: '{grid}' };
/**
 * First letter of the pattern offered for a class; a class not listed here starts with M.
 */
const LETTER: Record<string, string | undefined> = { IFCDOOR: 'D', IFCWINDOW: 'W', IFCCOLUMN: 'C', IFCBEAM: 'B', IFCSTAIR: 'S' };

/// The rule that the dialog was left with, while the page stays open.
let latest: NumberRule | null = null;

/**
 * Keeps the rule, the plan and the saved rules as local state that the closures below share. A
 * change in the form replaces the rule and has the plan made again; apply writes that plan, and
 * draw rebuilds the form from the rule. The promise settles when the dialog has closed.
 */
export async function openNumbering(app: HalvynContext): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return app.status(t('app.why.nomodel'), true);
  // Waited for here because collectElements and fields call indexOf without waiting.
  await readyIndex(entry, { spaces: true });
  const writer = () => new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid);
  const w = writer();
  const levels = readLevels(w);
  // The first element speaks for its whole class: if it has no place for a mark, the class is not
  // offered. Id 0 stands for a guid that finds no product.
  const kinds = kindsOf(entry.editor).filter(({ guids: [first] }) => hasTag(w, w.productByGuid(first) ?? 0));
  // The selection is read once, so the selection scope keeps to what was selected when the dialog
  // opened.
  const picked = new Set(selectedGuids(app));

  const start = kinds.find(({ cls }) => cls === 'IfcDoor') ?? kinds[0];
  const cls = start?.cls.toUpperCase() ?? 'IFCDOOR';
  // The rule left from last time wins over the default. Without one, a model with doors starts at
  // D-{001}, whose first mark is D-001.
  let rule = latest ?? cleanRule({ cls, pattern: `${LETTER[cls] ?? 'M'}-{001}` });
  // The remembered rule may name a level of another model; it then falls back to the first level
  // here, or to none.
  if (!levels.some(({ guid }) => guid === rule.level)) rule = { ...rule, level: levels[0]?.guid ?? '' };
  let saved = readRules(w);
  let current = ''; // name of the saved rule in the form
  let found: ReadonlyMap<string, FoundElement> = new Map();
  let plan: MarkPlan = noPlan();

  // ---- the plan

  const recompute = () => {
    // planMarks parses the pattern again for itself. It is parsed here first because
    // collectElements needs the pieces, and so that a faulty pattern costs no reading of the
    // model.
    const { pieces, errors } = parsePattern(rule.pattern);
    plan = noPlan(errors);
    found = new Map();
    if (!errors.length) {
      try {
        const { elements, taken } = collectElements(entry, rule, pieces, picked);
        found = new Map(elements.map((each) => [each.guid, each]));
        plan = planMarks(rule, elements, taken);
      } catch (error) {
        console.error('[numbering] The elements could not be read.', error);
        // A failed reading becomes an error of the plan, so the summary shows it and the apply
        // button is disabled like for a bad pattern.
        plan = noPlan([{ key: 'nr.err.read' }]);
      }
    }
    drawPlan();
  };
  // Typing in the form goes through this deferred call; opening the dialog and applying call
  // recompute directly because they need the plan at once.
  const replan = soon(recompute);

  const summary = h('p', { class: 'summary', role: 'status' });
  const body = h('tbody');
  const table = h('table', { class: 'table' }, h('thead', null, h('tr', null, ['element', 'level', 'old', 'new'].map((name) => h('th', null, t(`nr.col.${name}`))))), body);
  const more = h('p', { class: 'muted more' });
  const drawPlan = () => {
    const { rows, dups, errors, counts } = plan;
    const [error] = errors;
    // A pattern error comes before duplicates, and of several errors or duplicates the first is
    // named. The number given is that of the elements concerned, not of the marks.
    const bad = error ? t(error.key, error.fill) : dups.length ? t('nr.plan.dup', { n: counts.dup, mark: dups[0] }) : '';
    summary.classList.toggle('bad', !!bad);
    summary.textContent = bad || (counts.total ? `${t('nr.plan.all', { n: counts.total })}, ${t('nr.plan.changed', { n: counts.changed })}` : t('nr.plan.none'));
    const shared = new Set(dups);
    // Rows with a shared mark come first, so the clash named in the summary is in sight even in a
    // long plan. The sort works on a copy and is stable, so the rest stay in numbering order. Of
    // 1000 rows, 400 are drawn and 600 are counted below the table.
    const shown = [...rows].sort((a, b) => Number(shared.has(b.mark)) - Number(shared.has(a.mark))).slice(0, SHOWN);
    body.replaceChildren(
      ...shown.map(({ guid, mark, old, changed }) => {
        const each = found.get(guid);
        const name = each?.typeName || t('nr.plan.all', { n: 1 });
        return h(
          'tr',
          null,
          h('td', { title: name }, name),
          h('td', null, each?.levelName ?? ''),
          h('td', { class: changed ? 'old' : 'muted' }, old),
          h('td', { class: shared.has(mark) ? 'fresh bad' : changed ? 'fresh' : 'muted' }, mark),
        );
      }),
    );
    table.hidden = !rows.length;
    more.textContent = rows.length > shown.length ? t('nr.plan.more', { n: rows.length - shown.length }) : '';
    // The dialog is opened further down, so drawPlan must not run before that; the first recompute
    // stands at the very end for this reason.
    const apply = dialog.element.querySelector<HTMLButtonElement>('footer .primary')!;
    // One duplicate or error blocks the whole plan, not just its own rows. apply checks the same
    // three conditions again.
    apply.disabled = !counts.changed || !!errors.length || !!dups.length;
    apply.textContent = t('nr.apply', { n: counts.changed });
  };

  const apply = async () => {
    recompute(); // Enter in a field comes here before the page has followed it
    // The button's state may belong to the plan before this recompute, so the conditions are
    // tested on the new one.
    if (!plan.counts.changed || plan.errors.length || plan.dups.length) return;
    const { result, problem } = await commit(app, marksOp(plan.rows), { label: t('nr.label'), verb: 'nr.verb' });
    say(problem);
    if (!result) return;
    const done = t('nr.done', { n: result.ids.length });
    app.status(done, false, true);
    say(done);
    // Reads the model again, so the written marks now stand in the old column.
    recompute();
  };

  // ---- saved rules

  const name = h('input', { class: 'input', maxLength: LIMITS.name, placeholder: t('nr.rule.name'), 'aria-label': t('nr.rule.name'), autocomplete: 'off' });
  const button = (drawing: string, label: string, run: () => unknown) =>
    h('button', { type: 'button', class: 'icon-button', 'aria-label': label, 'data-tip': label, onclick: () => void run() }, icon(drawing, 'small'));
  // Takes the full list, since saving replaces what is stored. After success the rules are read
  // back from the model, so saved holds what was kept and not what was handed in. The answer tells
  // callers whether to go on.
  const save = async (rules: SavedRule[], verb: string) => {
    const { result, problem } = await commit(app, saveRulesOp(rules), { label: t('nr.label.save'), verb });
    say(problem);
    if (result) saved = readRules(writer());
    return !!result;
  };
  const saveRule = async () => {
    const text = name.value.trim().slice(0, LIMITS.name);
    if (!text) {
      say(t('nr.err.name'));
      return name.focus();
    }
    // A rule whose name counts as the same is replaced, and the new one goes to the end of the
    // list.
    const others = saved.filter((each) => !sameName(each.name, text));
    // The level is stored only when the scope uses it; otherwise it is left empty, which recall
    // takes as keeping the level in the form.
    if (!(await save([...others, { name: text, ...cleanRule(rule), level: rule.scope === 'level' ? rule.level : '' }], 'nr.verb.save'))) return;
    current = text;
    draw();
    say(t('nr.saved.done', { name: text }));
    app.status(t('nr.saved.done', { name: text }), false, true);
  };
  name.onkeydown = (event) => {
    if (event.key !== 'Enter') return;
    // Keeps Enter in the name field to saving the rule, so that it does not also set off the
    // dialog's own answer.
    event.preventDefault();
    void saveRule();
  };
  const deleteRule = async () => {
    // Goes by the recalled rule, not by what is typed in the name field. The settings stay in the
    // form after the rule is gone.
    if (!current || !(await save(saved.filter((each) => each.name !== current), 'nr.verb.delete'))) return;
    current = '';
    draw();
  };

  // ---- the form

  const change = (part: Partial<NumberRule>) => {
    // Makes a new object rather than changing the old one, and keeps it in latest too, so that the
    // next opening starts from it.
    rule = latest = { ...rule, ...part };
    replan();
  };
  const field = (label: string, control: HTMLElement, ...rest: HTMLElement[]) => h('label', { class: 'field' }, h('span', null, t(label)), control, rest);
  const choice = <T extends string>(values: readonly { value: T; label: string }[], value: T, chosen: (value: T) => void) => {
    const select = h('select', { class: 'select' }, values.map((each) => h('option', { value: each.value, selected: each.value === value }, each.label)));
    // The value is taken from the list by position, which keeps its type; the options must
    // therefore stay in the order of values.
    select.onchange = () => chosen(values[select.selectedIndex].value);
    return select;
  };
  const form = h('div', { class: 'number-form' });
  /// The properties that elements of the class have; the first of them tell.
  const fields = () => {
    const index = indexOf(entry, { spaces: true });
    // Looks at no more than the first 50 elements of the class, so a property that only later ones
    // carry is not offered.
    const some = kinds.find((kind) => kind.cls.toUpperCase() === rule.cls)?.guids.slice(0, ASKED) ?? [];
    const w = writer();
    const have = new Set(some.flatMap((guid) => [...index.valuesOf(w.productByGuid(guid) ?? 0).keys()]));
    // The test against PROP_RE is the one pieceOf makes, so a property offered here is also
    // understood in a pattern.
    return index.fields.filter(({ id, group }) => group && have.has(id) && PROP_RE.test(id));
  };
  // Rebuilds the controls from the rule. Choices that alter which fields are shown go through
  // redraw; the others call change alone, so the field being typed in is not replaced and keeps
  // its focus.
  const draw = () => {
    const { scope, order } = rule;
    const redraw = (part: Partial<NumberRule>) => {
      change(part);
      draw();
    };
    const named = <T extends string>(prefix: string, values: readonly T[]) => values.map((value) => ({ value, label: t(`${prefix}.${value}`) }));
    const pattern = h('input', { class: 'input', value: rule.pattern, maxLength: LIMITS.pattern, spellcheck: false, autocomplete: 'off' });
    pattern.oninput = () => change({ pattern: pattern.value });
    const insert = (piece: string) => {
      // Replaces the selected text, or inserts at the cursor, and leaves the cursor behind the
      // piece. Setting text from code fires no input event, so change is called by hand below.
      pattern.setRangeText(piece, pattern.selectionStart ?? pattern.value.length, pattern.selectionEnd ?? pattern.value.length, 'end');
      pattern.focus();
      change({ pattern: pattern.value });
    };
    const add = h('button', { type: 'button', class: 'button quiet small', 'aria-haspopup': 'menu' }, icon(addIcon, 'small'), t('nr.add'));
    // Properties are gathered when the menu opens, for the class then chosen. The p: in front of
    // an id is cut off, since pieceOf puts it back: p:Pset_DoorCommon.FireRating goes in as
    // {Pset_DoorCommon.FireRating}.
    add.onclick = () =>
      menu(add, '', [
        ...Object.entries(PIECES).map(([id, piece]) => ({ label: t(`nr.piece.${id}`), action: () => insert(piece) })),
        ...fields()
          .sort((a, b) => Number(COMMON.test(b.id)) - Number(COMMON.test(a.id)))
          .slice(0, OFFERED)
          .map((each, at) => ({ label: shownFieldName(each), line: !at, action: () => insert(`{${each.id.slice(2)}}`) })),
      ]);
    const row = h('input', { inputMode: 'decimal', defaultValue: lengths.num(rule.rowTol) });
    row.onchange = () => {
      // cleanRule brings the typed length to a value the rule may hold, and the next line writes
      // that value back, so the field shows what is in use.
      change({ rowTol: cleanRule({ rowTol: lengths.parse(row.value) }).rowTol });
      row.value = lengths.num(rule.rowTol);
    };
    const check = (label: string, key: 'keepExisting' | 'sameForLike') => {
      const box = h('input', { type: 'checkbox', checked: rule[key], onchange: () => change({ [key]: box.checked }) });
      return h('label', { class: 'field check' }, box, h('span', null, t(label)));
    };
    const classes = kinds.map((kind) => ({ value: kind.cls.toUpperCase(), label: `${classLabel(kind.cls, 2)} (${kind.guids.length})` }));
    // A remembered or recalled rule may name a class that is not offered here. Without an option
    // of its own, the list would show another class than the one being numbered.
    if (!classes.some(({ value }) => value === rule.cls)) classes.push({ value: rule.cls, label: rule.cls });
    const recall = (text: string) => {
      // The empty choice finds no rule: it only lets go of the name, and the settings in the form
      // stay.
      const one = saved.find((each) => each.name === text);
      current = text;
      if (one) redraw({ ...cleanRule(one), level: one.level || rule.level });
      else draw();
    };
    // The name field is made once and reused by each draw, so its text has to be set here.
    name.value = current;
    form.replaceChildren(
      ...(saved.length ? [field('nr.rule', choice([{ value: '', label: t('nr.rule.none') }, ...saved.map((each) => ({ value: each.name, label: each.name }))], current, recall))] : []),
      h(
        'div',
        { class: 'fields' },
        field('nr.cls', choice(classes, rule.cls, (value) => redraw({ cls: value }))),
        field('nr.scope', choice(named('nr.scope', SCOPES), scope, (value) => redraw({ scope: value }))),
        ...(scope === 'level' ? [field('nr.level', choice(levels.map((each) => ({ value: each.guid, label: each.name })), rule.level, (value) => change({ level: value })))] : []),
      ),
      h('div', { class: 'stack' }, field('nr.pattern', pattern, h('small', null, t('nr.pattern.hint'))), add),
      h(
        'div',
        { class: 'fields' },
        field('nr.order', choice(named('nr.order', ORDERS), order, (value) => redraw({ order: value }))),
        order === 'prop'
          ? field('nr.order.field', choice([{ value: '', label: '' }, ...fields().map((each) => ({ value: each.id, label: shownFieldName(each) }))], rule.orderProp, (value) => change({ orderProp: value })))
          : field('nr.row', h('span', { class: 'unit-input' }, row, h('i', null, lengths.mark()))),
        field('nr.restart', choice(named('nr.restart', RESTARTS), rule.restart, (value) => change({ restart: value }))),
      ),
      check('nr.keep', 'keepExisting'),
      check('nr.like', 'sameForLike'),
      h('div', { class: 'line saving' }, name, button(saveIcon, t('nr.rule.save'), saveRule), ...(current ? [button(removeIcon, t('nr.rule.delete'), deleteRule)] : [])),
    );
  };

  const dialog = openDialog({
    title: t('nr.title'),
    size: 'wide',
    class: 'numbering',
    content: h('div', { class: 'numbering-parts' }, form, h('section', { 'aria-label': t('nr.plan.title') }, summary, h('div', { class: 'rows' }, table, more))),
    note: ' ',
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }, { id: 'apply', label: t('nr.apply', { n: 0 }) }],
    // Only close answers true. Apply answers false, which leaves the dialog open with its message
    // and the plan made afresh.
    accept: async (answer) => {
      if (answer === 'close') return true;
      await apply();
      return false;
    },
  });
  const note = dialog.element.querySelector<HTMLElement>('footer > .note')!;
  note.setAttribute('role', 'status');
  // Closures above already refer to say, but they run only on a click or a key, when it has been
  // set.
  const say = (text: string) => void (note.textContent = text);
  // The form and the first plan come after openDialog, because drawPlan looks for the button
  // inside the dialog.
  draw();
  recompute();
  await dialog.closed;
}
