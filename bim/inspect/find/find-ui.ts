/// The Find panel: words, rules and element numbers. What is found becomes the selection, and stands in a
/// list whose rows lead to the single elements.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { classIcon, classLabel } from '../../core/class-names';
import type { HalvynContext } from '../../core/state';
import { indexOf, readyIndex } from '../index/entry-index';
import { fieldOptions, shownValue } from '../index/fields-ui';
import { FIND_OPS, type FindMode, type FindOp, type FindRule, findByRules, findByWords, needsValue } from './find';
import { readFindSets, removeFindSet, saveFindSet } from './find-sets';
import './find.css';

declare module '../../core/state' {
  interface State {
    /**
     * Edits in this panel store a new array and leave the old one as it was.
     */
    findRules?: FindRule[];
    findMode?: FindMode;
    findSaving?: boolean; // the person is naming a set
    /// The open table of found elements, when there is one.
    findTable?: { update(keys: readonly number[]): void; keepColumns?(set: string): void } | null;
  }
}

/**
 * With 450 elements found, 300 become rows and one last line counts the other 150. The selection
 * still gets all of them.
 */
const MOST_ROWS = 300; // drawn
const MOST_OFFERED = 200; // values offered for a rule
const PAUSE = 200; // ms after the last letter
const [rulesIcon, removeIcon, addIcon, saveIcon] = iconNames('filter', 'x', 'plus', 'device-floppy');
const NUMBER_FIELD = 'p:Orvane_ElementNumber.Number';

export interface FindPanel {
  element: HTMLElement;
  actions: HTMLElement[];
  focus(): void;
  /// Finds by the current rules; gives the element keys.
  runFind(): Promise<number[]>;
  /// Selects and frames the elements with a number; gives how many there are.
  goNumber(text: string): Promise<number>;
  dispose: Dispose;
}

/**
 * Builds the panel around the rules and mode kept in ST, so they outlive the panel, while the text
 * typed and the open or closed state of the rules belong to this one panel. Words search all
 * visible models; rules and numbers search only the current one.
 */
export function createFindPanel(app: HalvynContext): FindPanel {
  const { ST, t } = app;
  // Fills in a first rule only where none were ever set: an emptied list is not null and stays
  // empty.
  ST.findRules ??= [{ field: 'cls', op: 'is', value: '' }];
  ST.findMode ??= 'all';
  let withRules = false;
  let typing = 0;

  // ---- finding

  const show = (keys: number[], select = true) => {
    // Typing passes false, so the list and the open table follow each pause while the selection
    // stays as it was.
    if (select) app.select(keys);
    list(keys);
    app.status(t('find.found', { n: keys.length }));
    ST.findTable?.update(keys);
  };
  /// In all models that are shown. What is found is selected when the person asks for it, not with every letter.
  const runWords = async (select: boolean) => {
    // Enter can come before the pause is over; without this the waiting search would run a second
    // time.
    clearTimeout(typing);
    const entry = app.cur();
    const typed = words.value.trim();
    if (!entry) return;
    // null brings back the opening hint, where an empty array would say that nothing was found.
    if (!typed) return list(null);
    // A text with # is an element number, which is looked up on Enter by goNumber.
    if (typed.startsWith('#')) return;
    const shown = app.models.filter((model) => model.visible !== false);
    await Promise.all(shown.map((model) => readyIndex(model, { spaces: true })));
    // The text may have changed while the indexes were being made. A search for "wa" gives up here
    // once the field says "wall", so it can't overwrite the newer result.
    if (typed !== words.value.trim()) return;
    show(shown.flatMap((model) => findByWords(indexOf(model, { spaces: true }), typed, { classNames: (cls) => [classLabel(cls), classLabel(cls, 2)] })), select);
  };
  const runFind = async () => {
    const entry = app.cur();
    const { findRules: rules = [], findMode: mode } = ST;
    if (!entry) return [];
    // One blank value stops the whole search, and the list and selection stay as they are. Spaces
    // alone count as blank.
    if (!rules.length || rules.some(({ op, value }) => needsValue(op) && !value.trim())) {
      app.status(t('find.incomplete'), true);
      return [];
    }
    await readyIndex(entry, { spaces: true });
    const keys = findByRules(indexOf(entry, { spaces: true }), rules, mode);
    show(keys);
    return keys;
  };
  // Gives 0 when there is no model, when the text is no number, and when nothing has it; the last
  // two also leave a message.
  const goNumber = async (text: string) => {
    const entry = app.cur();
    if (!entry) return 0;
    const digits = text.trim().replace(/^#/, '');
    // Fifteen digits stay below the largest integer that a number holds exactly, so Number(digits)
    // below loses nothing.
    if (!/^\d{1,15}$/.test(digits)) {
      app.status(t('find.number.bad'), true);
      return 0;
    }
    const index = await readyIndex(entry, { spaces: true });
    // The rule gets the digits as typed, so "080" keeps its zero here, while the line number tried
    // next is 80.
    const keys = findByRules(index, [{ field: NUMBER_FIELD, op: 'is', value: digits }]);
    // what has no number of its own is called by that of its line: "Wall #80"
    if (!keys.length && index.ids.includes(Number(digits))) keys.push(entry.model.keyBase + Number(digits));
    if (!keys.length) {
      app.status(t('find.number.none', { n: digits }), true);
      return 0;
    }
    app.select(keys, { frame: true });
    list(keys);
    app.status(t('find.number.found', { n: keys.length }));
    return keys.length;
  };

  // ---- what was found

  const rows = h('ul', { class: 'found', 'aria-label': t('find.title') });
  const empty = h('div', { class: 'empty' });
  // Shows either the rows or the hint, never both. null means that nothing was asked yet, an empty
  // array that the search found nothing.
  const list = (keys: number[] | null) => {
    const entry = app.cur();
    rows.hidden = !keys?.length || !entry;
    empty.hidden = !rows.hidden;
    empty.replaceChildren(icon('search'), h('p', null, t(keys ? 'find.nothing' : 'find.empty')));
    if (rows.hidden || !keys || !entry) return;
    const shown = keys.slice(0, MOST_ROWS).map((key) => {
      // A search by words can give keys of several models, so each key is read from the index of
      // its own model.
      const index = indexOf(app.entryOf(key) ?? entry, { spaces: true });
      // Keys carry the base of their model and the index wants the bare number: key 1035 with base
      // 1000 is element 35.
      const read = (field: string) => String(index.value(field, key - index.keyBase) ?? '');
      const cls = read('cls');
      const texts = [read('type'), read('storey')];
      return h(
        'li',
        null,
        h(
          'button',
          { type: 'button', class: 'item', onclick: () => app.select([key], { frame: true }) },
          icon(classIcon(cls)),
          h('span', null, read('name') || `#${key - index.keyBase}`),
          h('span', { class: 'muted' }, classLabel(cls)),
          texts.map((text) => h('span', { class: 'muted' }, text)),
        ),
      );
    });
    const rest = keys.length - shown.length;
    rows.replaceChildren(...shown, ...(rest > 0 ? [h('li', { class: 'muted more' }, t('find.more', { n: rest }))] : []));
  };

  // ---- words

  const words = h('input', { class: 'input', type: 'search', placeholder: t('find.words'), 'aria-label': t('find.open'), autocomplete: 'off', spellcheck: false });
  words.oninput = () => {
    clearTimeout(typing);
    // Every letter restarts the wait, so the search runs once, 200 ms after the last one.
    typing = window.setTimeout(() => void runWords(false), PAUSE);
  };
  words.onkeydown = (event) => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    if (words.value.trim().startsWith('#')) return void goNumber(words.value);
    // Framing has to wait for the search, since the selection is only set at its end. goNumber
    // above frames by itself.
    void runWords(true).then(() => ST.viewer.selection.size && ST.viewer.frameKeys(ST.viewer.selection));
  };

  // ---- rules

  const button = (name: string, label: string, run: () => void) =>
    h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name, 'small'));
  // For edits that alter the rows themselves. The redraw makes new controls, so it is not used for
  // typing in a value.
  const change = (rules: FindRule[]) => {
    ST.findRules = rules;
    drawRules();
  };
  const ruleRow = (rule: FindRule, at: number) => {
    const { findRules: all = [] } = ST;
    const entry = app.cur();
    const index = entry && indexOf(entry, { spaces: true });
    const put = (part: Partial<FindRule>) => change(all.with(at, { ...rule, ...part }));
    const field = h('select', { class: 'select', 'aria-label': t('find.field') }, fieldOptions(index?.fields ?? [], rule.field));
    // A value chosen for one field means nothing in another, so it is emptied.
    field.onchange = () => put({ field: field.value, value: '' });
    const op = h('select', { class: 'select', 'aria-label': t('find.op') }, FIND_OPS.map((each) => h('option', { value: each, selected: each === rule.op }, t(`find.op.${each}`))));
    op.onchange = () => put({ op: op.value as FindOp });
    // The input finds its list by id, so each row needs an id of its own.
    const offered = h('datalist', { id: `find-values-${at}` });
    const value = h('input', { class: 'input', 'aria-label': t('find.value'), placeholder: t('find.value'), value: rule.value, hidden: !needsValue(rule.op), autocomplete: 'off' });
    // The list property of an input is read-only; only the attribute can set it.
    value.setAttribute('list', offered.id);
    value.onfocus = () => {
      // Distinct values are gathered on focus, not while drawing, so rows nobody touches cost no
      // pass over the elements.
      const known = index ? [...new Set(index.values(rule.field).values())].slice(0, MOST_OFFERED) : [];
      // Classes are offered without their prefix: IfcWall goes into the field as Wall.
      offered.replaceChildren(...known.map((each) => h('option', { value: rule.field === 'cls' ? String(each).replace(/^Ifc/, '') : String(each) }, shownValue(rule.field, each))));
    };
    // Stores the text without drawing the rows again, which would replace this input and take the
    // focus from it after one letter.
    value.oninput = () => (ST.findRules = (ST.findRules ?? []).with(at, { ...rule, value: value.value }));
    value.onkeydown = (event) => {
      if (event.key === 'Enter') void app.guard(runFind);
    };
    return h('div', { class: 'rule' }, field, op, value, offered, button(removeIcon, t('find.rule.remove'), () => change(all.filter((_, place) => place !== at))));
  };
  const rules = h('div', { class: 'rules', hidden: true });
  // Rebuilds everything from ST and the stored sets, so whoever changes either calls this
  // afterwards. With the rules closed only the toggle is brought up to date.
  const drawRules = () => {
    rules.hidden = !withRules;
    toggle.setAttribute('aria-pressed', String(withRules));
    if (!withRules) return;
    const mode = (each: FindMode) =>
      h('button', { type: 'button', 'aria-pressed': ST.findMode === each, onclick: () => ((ST.findMode = each), drawRules()) }, t(`find.mode.${each}`));
    const name = h('input', { class: 'input', placeholder: t('find.set.name'), 'aria-label': t('find.set.name'), hidden: !ST.findSaving });
    // Works in two steps: the first press opens the name field, the next one stores the set under
    // the name typed.
    const save = () => {
      if (!ST.findSaving) {
        ST.findSaving = true;
        drawRules();
        // drawRules has just replaced the name field, so the one in this closure is no longer on
        // the page and the new one is looked up. The placeholder is translated text and may hold
        // quotes, hence the escape.
        return rules.querySelector<HTMLElement>(`input[placeholder="${CSS.escape(t('find.set.name'))}"]`)?.focus();
      }
      const text = name.value.trim();
      if (!text) return;
      if (!ST.findRules?.length) return app.status(t('find.saved.none'), true);
      // A set already kept under this name is replaced.
      saveFindSet({ name: text, mode: ST.findMode ?? 'all', rules: ST.findRules ?? [] });
      ST.findSaving = false;
      drawRules();
      ST.findTable?.keepColumns?.(text);
      app.status(t('find.saved', { name: text }), false, true);
    };
    name.onkeydown = (event) => {
      if (event.key === 'Enter') save();
      if (event.key !== 'Escape') return;
      // Escape only closes the name field; handlers further out should not act on it as well.
      event.stopPropagation();
      ST.findSaving = false;
      drawRules();
    };
    const sets = readFindSets();
    const saved = sets.map((set) => {
      const use = () => {
        // The mode goes first, because change redraws at once and the mode buttons read it from
        // ST.
        ST.findMode = set.mode;
        change(set.rules);
        void app.guard(runFind);
      };
      const remove = () => {
        // Only the stored set goes; the rules in use stay.
        removeFindSet(set.name);
        drawRules();
      };
      return h('span', { class: 'badge' }, h('button', { type: 'button', onclick: use }, set.name), button(removeIcon, t('find.set.remove', { name: set.name }), remove));
    });
    rules.replaceChildren(
      h('div', { class: 'segments', role: 'group', 'aria-label': t('find.mode') }, mode('all'), mode('any')),
      ...(ST.findRules ?? []).map(ruleRow),
      h(
        'div',
        { class: 'line' },
        button(addIcon, t('find.rule.add'), () => change([...(ST.findRules ?? []), { field: 'name', op: 'contains', value: '' }])),
        name,
        button(saveIcon, t('find.set.save'), save),
        h('span', { class: 'grow' }),
        h('button', { type: 'button', class: 'button small primary', onclick: () => void app.guard(runFind) }, t('find.run')),
      ),
      ...(saved.length ? [h('div', { class: 'sets', role: 'group', 'aria-label': t('find.sets') }, saved)] : []),
    );
  };
  const refreshRules = async () => {
    const entry = app.cur();
    if (withRules && entry) await readyIndex(entry);
    drawRules();
  };
  const toggle = button(rulesIcon, t('find.rules'), () => {
    withRules = !withRules;
    void refreshRules();
  });
  const element = h('div', { class: 'find' }, rules, h('div', { class: 'results' }, rows, empty));
  // Has to come after toggle is made, because drawRules sets its pressed state even while the
  // rules are closed.
  drawRules();
  list(null);
  return {
    element,
    actions: [h('div', { class: 'find-words' }, words), toggle],
    focus: () => words.select(),
    runFind,
    goNumber,
    dispose: dispose(
      () => clearTimeout(typing),
      app.on('active', () => {
        // The rows belong to the earlier search, so the list returns to its hint, and the rules
        // are drawn again with the fields of the model that is now current.
        list(null);
        void refreshRules();
      }),
    ),
  };
}

/**
 * Puts the panel in a palette and its command in two ribbon groups. The Dispose it returns undoes
 * the registrations together with the panel's own timer and listener.
 */
export function installFind(app: HalvynContext): Dispose {
  const panel = createFindPanel(app);
  return dispose(
    panel.dispose,
    app.palettes.add({ id: 'find', label: 'find.title', icon: 'search', side: 'bottom', with: 'problems', element: panel.element, actions: panel.actions }),
    app.commands.add({
      id: 'model.find',
      label: 'find.open',
      tip: 'find.open.tip',
      icon: 'search',
      keys: 'Ctrl+F',
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
      run: () => {
        // The palette is revealed first, since an input that is hidden can't take the focus.
        app.ST.workspace?.reveal('find');
        panel.focus();
      },
    }),
    app.ribbon.add({ id: 'model.find', group: 'data' }),
    app.ribbon.add({ id: 'model.find', group: 'select' }),
  );
}
