/// Choosing the rule set that a clash run takes, and managing the rule sets.

import { ask, openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { classLabel } from '../../core/class-names';
import { keepTyping } from '../../core/keep-typing';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { cleanRuleSet, copyRuleSet, exportRuleSets, GROUPS, importRuleSets, LIMITS, removeRuleSet, type RulePair, type RuleSet, STANDARD, upsertRuleSet } from './rules';
import type { ClashSession } from './session';

const [addIcon, editIcon, copyIcon, removeIcon, importIcon, exportIcon] = iconNames('plus', 'pencil', 'copy', 'trash', 'upload', 'download');

/**
 * The returned element starts empty, and the first draw() fills it. The lists, buttons and form
 * all work on session.now.sets. A changed list goes through put, which stores it in the session,
 * draws everything anew and then saves. The form works on a copy of its own and hands it over only
 * when it is accepted.
 */
export function rulePick(app: HalvynContext, session: ClashSession): { element: HTMLElement; draw(): void } {
  const { t } = app;
  // Whether the manager is unfolded. It lives outside draw because each draw builds a new details
  // element, which would otherwise fold up after every change; ontoggle writes it back.
  let open = false;

  // Groups are tested first, then the model prefix, whose six characters are cut off:
  // "model:North" shows as "North". What remains is taken for a class name.
  const categoryName = (category: string) => {
    if (Object.hasOwn(GROUPS, category)) return t(`clash.category.${category}`);
    return category.startsWith('model:') ? category.slice(6) : classLabel(category, 2);
  };
  // Names the first pair and only counts the others. Three pairs with a clearance of 25 give four
  // parts, the second with n = 2; STANDARD, with one pair and clearance 0, gives two, since 0
  // means that soft clashes are not looked for.
  const describe = ({ pairs, tolerance, clearance }: RuleSet) => {
    const [first] = pairs;
    if (!first) return t('clash.rules.nopairs');
    const asked = t('clash.rules.pair', { a: categoryName(first.a), b: categoryName(first.b) });
    return [asked, ...(pairs.length > 1 ? [t('clash.rules.morepairs', { n: pairs.length - 1 })] : []), t('clash.rules.deeper', { d: lengths.text(tolerance) }), ...(clearance ? [t('clash.rules.closer', { d: lengths.text(clearance) })] : [])].join(' · ');
  };

  const button = (drawing: string, label: string, run: () => unknown) =>
    h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: () => void run() }, icon(drawing, 'small'));

  // The default for active is read at each call, so it is the current choice. When no set has that
  // name any more, as after removing the chosen one, the choice falls back to '', which stands for
  // no rule set. Drawing comes before saving, so the list does not wait for it; the import uses
  // the result of the save to decide whether to report success.
  const put = async (sets: RuleSet[], active = session.now.active) => {
    session.now.sets = sets;
    session.now.active = sets.some(({ name }) => name === active) ? active : '';
    draw();
    return session.save({ rules: sets, active: session.now.active }, 'clash.verb.rules');
  };
  // copyRuleSet refuses once the list holds 50 sets. That happens before put is called, so the
  // list stays as it was and only the message appears.
  const copy = (name: string) => {
    try {
      void put(copyRuleSet(session.now.sets, name));
    } catch (refusal) {
      app.status(wordsOf(refusal), true);
    }
  };

  // ---- files

  const picker = h('input', { type: 'file', accept: '.json,application/json', hidden: true });
  picker.onchange = () =>
    void app.guard(async () => {
      const [file] = picker.files ?? [];
      // Clearing the value lets the same file be picked twice in a row, which would otherwise fire
      // no change event. It must come after the file is taken, because it empties picker.files.
      picker.value = '';
      if (!file) return;
      // The size counts bytes, the limit characters. UTF-8 needs at most 3 bytes for each UTF-16
      // unit, so a file of over 4,000,000 bytes is surely too long and is not read at all. The
      // blanks, one more than the limit, make importRuleSets answer with its usual size error.
      const content = file.size > 4 * LIMITS.file ? ' '.repeat(LIMITS.file + 1) : await file.text();
      const { sets } = session.now;
      // A trial with the default 'rename'. importRuleSets works on a copy of the list, so nothing
      // is stored yet, and done.renamed tells how many names were taken. With none taken, this
      // result is used as it is.
      let done = importRuleSets(content, sets);
      if (done.renamed) {
        const answer = await ask(t('clash.rules.import.title'), t('clash.rules.import.taken', { n: done.renamed }), [
          { id: '', label: t('shell.cancel') },
          { id: 'skip', label: t('clash.rules.import.skip'), kind: 'plain' },
          { id: 'replace', label: t('clash.rules.import.replace'), kind: 'plain' },
          { id: 'rename', label: t('clash.rules.import.rename') },
        ]);
        // Cancel has the empty id, so the import ends here with the session untouched.
        if (!answer) return;
        // Starts again from sets and not from done.list, which already holds the renamed copies of
        // the trial.
        done = importRuleSets(content, sets, answer as 'rename' | 'replace' | 'skip');
      }
      if (done.error) return app.status(t(done.error), true);
      // after this action of the person, as its own
      setTimeout(async () => {
        if (await put(done.list)) app.status(t('clash.rules.imported', { ...done }), false, true);
      });
    });
  const exportAll = async () => {
    const name = t('clash.rules.file');
    const saved = await app.host.download(exportRuleSets(session.now.sets), name, 'application/json');
    if (saved) app.status(t('qto.downloaded', { name: saved }), false, true);
  };

  // ---- the form

  const categories = (value: string, label: string, chosen: (value: string) => void) => {
    const models = app.models.map(({ name }) => `model:${name}`);
    // Joins IfcWall and IfcWallStandardCase into one entry, as a class in a rule stands for its
    // subclasses too.
    const classes = [...new Set(app.models.flatMap(({ model }) => model.types.map(({ name }) => name.replace(/(StandardCase|ElementedCase)$/, ''))))].sort((a, b) => classLabel(a, 2).localeCompare(classLabel(b, 2)));
    const groups: [string, string[]][] = [['groups', Object.keys(GROUPS)], ['models', models.length > 1 ? models : []], ['classes', classes]];
    // A stored category may be missing from the lists, such as a class that no open model has, or
    // a model while fewer than two are open. Without an option of its own the select would show
    // another category than the pair holds.
    if (!groups.some(([, values]) => values.includes(value))) groups.push(['absent', [value]]);
    const select = h(
      'select',
      { class: 'select', 'aria-label': label },
      groups.filter(([, values]) => values.length).map(([name, values]) => h('optgroup', { label: t(`clash.category.${name}`) }, values.map((each) => h('option', { value: each, selected: each === value }, categoryName(each))))),
    );
    select.onchange = () => chosen(select.value);
    return select;
  };
  // The fields write straight into the clone, so cancelling leaves the session's set alone. `was`
  // is the name the set is stored under, and is missing for a new one.
  const edit = (given: RuleSet, was?: string) => {
    const set = structuredClone(given);
    const bad = new Set<string>(); // lengths that don't read
    const text = (field: 'name' | 'note', most: number) => {
      const input = h('input', { class: 'input', value: set[field], maxLength: most, autocomplete: 'off', autofocus: field === 'name' });
      input.oninput = () => (set[field] = input.value);
      return h('label', { class: 'field' }, h('span', null, t(`clash.rules.${field}`)), input);
    };
    const length = (name: string, value: number, taken: (mm: number) => void) => {
      const input = h('input', { inputMode: 'decimal', value: lengths.num(value) });
      const row = h('label', { class: 'field' }, h('span', null, t(`clash.rules.${name}`)), h('span', { class: 'unit-input' }, input, h('i', null, lengths.mark())));
      input.oninput = () => {
        // Empty text counts as 0. Text that can't be parsed becomes NaN, which fails both
        // comparisons below and so is marked bad like a negative length or one above 10,000 mm.
        // The set then keeps its last good value, and the entry in `bad` blocks accepting.
        const mm = input.value.trim() ? (lengths.parse(input.value) ?? NaN) : 0;
        const reads = mm >= 0 && mm <= LIMITS.max;
        row.classList.toggle('bad', !reads);
        if (reads) {
          bad.delete(name);
          taken(mm);
        } else bad.add(name);
      };
      return row;
    };
    const check = (field: 'joined' | 'sameHost' | 'sameSystem') => {
      const box = h('input', { type: 'checkbox', checked: set.ignore[field], onchange: () => (set.ignore[field] = box.checked) });
      return h('label', { class: 'field check' }, box, h('span', null, t(`clash.rules.${field}`)));
    };
    const pairs = h('div', { class: 'stack' });
    const drawPairs = () => {
      // Hides the outer put: this one changes only the draft. Adding or removing redraws all rows,
      // so the index that each remove button holds stays right. Choosing a category needs no
      // redraw, as it writes into the pair itself.
      const put = (next: RulePair[]) => {
        set.pairs = next;
        drawPairs();
      };
      pairs.replaceChildren(
        ...set.pairs.map((pair, at) =>
          h(
            'div',
            { class: 'clash-pair' },
            categories(pair.a, t('clash.rules.first'), (a) => (pair.a = a)),
            h('span', { class: 'muted' }, t('clash.rules.against')),
            categories(pair.b, t('clash.rules.second'), (b) => (pair.b = b)),
            button(removeIcon, t('clash.rules.pair.remove'), () => put(set.pairs.toSpliced(at, 1))),
          ),
        ),
        h('button', { type: 'button', class: 'button quiet small add', disabled: set.pairs.length >= LIMITS.pairs, onclick: () => put([...set.pairs, { a: 'services', b: 'structure' }]) }, icon(addIcon, 'small'), t('clash.rules.pair.add')),
      );
    };
    drawPairs();
    const error = h('p', { class: 'bad', role: 'alert' });
    openDialog({
      title: t(was ? 'clash.rules.edit' : 'clash.rules.new', { name: was }),
      content: h(
        'div',
        { class: 'stack' },
        text('name', LIMITS.name),
        h('div', { class: 'field' }, h('span', null, t('clash.rules.pairs')), pairs),
        h(
          'div',
          { class: 'clash-lengths' },
          length('tolerance', set.tolerance, (mm) => (set.tolerance = mm)),
          length('clearance', set.clearance, (mm) => (set.clearance = mm)),
          length('touching', set.ignore.touching, (mm) => (set.ignore.touching = mm)),
        ),
        h('div', { class: 'field' }, h('span', null, t('clash.rules.ignore')), check('joined'), check('sameHost'), check('sameSystem')),
        text('note', LIMITS.note),
        error,
      ),
      buttons: [{ id: '', label: t('shell.cancel'), kind: 'plain' }, { id: 'keep', label: t('clash.rules.keep') }],
      accept: (answer) => {
        if (!answer) return true;
        // An unreadable length is told before a missing pair. An empty text means that both checks
        // passed.
        error.textContent = bad.size ? t('clash.rules.length', { d: lengths.text(LIMITS.max) }) : set.pairs.length ? '' : t('clash.rules.nopair');
        if (error.textContent) return false;
        try {
          // Refuses an empty name, one that another set has, or a new set in a full list. It does
          // so before put runs, so nothing is stored and the reason shows in the form.
          const sets = upsertRuleSet(session.now.sets, set, was);
          // A new set becomes the chosen one, and the chosen one stays so when renamed. Its
          // cleaned name is needed, since that is what the list holds. With "A" chosen, renaming
          // "B" to "C" leaves "A" chosen. cleanRuleSet can't give null here, because upsertRuleSet
          // would have refused.
          void put(sets, !was || was === session.now.active ? cleanRuleSet(set)!.name : session.now.active);
          return true;
        } catch (refusal) {
          error.textContent = wordsOf(refusal);
          return false;
        }
      },
    });
  };

  // ---- together

  const element = h('div', { class: 'clash-rules' });
  const draw = () => {
    session.load();
    const { sets, active } = session.now;
    const set = sets.find(({ name }) => name === active);
    // Called while the old controls are still in place; its counterpart back() runs once the new
    // ones are in.
    const back = keepTyping(element);
    const select = h(
      'select',
      { class: 'select', 'aria-label': t('clash.rules.label'), 'data-field': 'active' },
      h('option', { value: '', selected: !set }, t('clash.rules.none')),
      sets.map(({ name }) => h('option', { value: name, selected: name === set?.name }, name)),
    );
    // The list itself is unchanged, so only the choice is saved. Drawing again updates the
    // description below the select.
    select.onchange = () => {
      session.now.active = select.value;
      draw();
      void session.save({ active: select.value }, 'clash.verb.rules');
    };
    const rows = sets.map((each) =>
      h(
        'li',
        { class: 'item' },
        h('span', { title: describe(each) }, each.name),
        button(editIcon, t('clash.rules.edit', { name: each.name }), () => edit(each, each.name)),
        button(copyIcon, t('clash.rules.copy', { name: each.name }), () => copy(each.name)),
        button(removeIcon, t('clash.rules.remove', { name: each.name }), () => put(removeRuleSet(session.now.sets, each.name))),
      ),
    );
    const manager = h(
      'details',
      { class: 'section', open },
      h('summary', null, t('clash.rules.manage')),
      h(
        'div',
        null,
        h('ul', { class: 'clash-sets' }, rows),
        h(
          'div',
          { class: 'line' },
          h('button', { type: 'button', class: 'button quiet small', onclick: () => edit({ ...STANDARD, pairs: [...STANDARD.pairs] }) }, icon(addIcon, 'small'), t('clash.rules.new')),
          h('span', { class: 'grow' }),
          button(importIcon, t('clash.rules.import'), () => picker.click()),
          sets.length > 0 && button(exportIcon, t('clash.rules.export'), exportAll),
        ),
      ),
    );
    manager.ontoggle = () => (open = manager.open);
    // With no set chosen, the description is that of STANDARD. The picker is the same node at
    // every draw, so it keeps its change handler.
    element.replaceChildren(select, h('p', { class: 'muted' }, describe(set ?? STANDARD)), manager, picker);
    back();
  };
  return { element, draw };
}
