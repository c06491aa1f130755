/// The IDS panel: the requirements on the left, and beside them the elements that fail one, with a field in which what
/// is missing can be filled in at once.

import { dispose, type Dispose } from '../../../base/dispose';
import type { IdsDocument, Specification } from '../../../formats/ids/ids';
import { paramText } from '../../../formats/ids/values';
import { writeIds } from '../../../formats/ids/write';
import { menu } from '../../../shell/dialogs/menu';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { commit } from '../../core/commit';
import { keepTyping } from '../../core/keep-typing';
import { lengths } from '../../core/lengths';
import { shortName } from '../../core/names';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { IDS_KEYS, idsItems, KEYS } from '../issues/issues';
import { makeIssues } from '../issues/make-issues';
import type { FailedFacet, SpecResult } from './check';
import { fillFor, fillOp, type Fill } from './fill';
import { editSpecification } from './ids-edit-ui';
import type { IdsSession, ModelFailure, ModelsSpec } from './session';
import './ids.css';

const MOST_ROWS = 400; // drawn at a time
const [openIcon, addIcon, runIcon, moreIcon, issueIcon, editIcon, noneIcon, allIcon] = iconNames('folder-open', 'plus', 'refresh', 'dots', 'message', 'pencil', 'checklist', 'circle-check');

export function createIdsPanel(app: HalvynContext, session: IdsSession): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { ST, t } = app;
  let chosen = -1; // index of the specification whose elements are listed
  // Grows with "more" and goes back to the start when another rule is chosen.
  let most = MOST_ROWS;
  let next = -1; // row whose field gets the focus after the list was drawn anew

  // `run` gets the button itself, which the menu needs to know where it opens.
  const tool = (symbol: string, label: string, run: (from: HTMLElement) => unknown) => {
    const button = h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label }, icon(symbol, 'small'));
    button.onclick = () => void run(button);
    return button;
  };

  // ---- the document

  const load = async (text: string, name: string) => {
    // Errors end up in the status line, so callers may start this without waiting for it or
    // catching anything.
    try {
      await session.load(text, name);
    } catch (error) {
      app.status(t('ids.err.read', { msg: wordsOf(error) }), true);
    }
  };
  const open = async () => {
    const [file] = await app.host.openFile([{ description: t('ids.files'), extensions: ['.ids', '.xml'] }], false);
    // Nothing was picked, so the present document and choice stay.
    if (!file) return;
    // Makes drawFails pick a rule of the new document, the first failing one if there is any.
    chosen = -1;
    await load(new TextDecoder().decode(await file.bytes()), file.name);
  };
  // Each edit writes the whole document as IDS text and loads it again, so an edited document
  // takes the same path as an opened one.
  const put = (specifications: Omit<Specification, 'index'>[]) => {
    const { document, record } = session;
    const title = t('ids.rules');
    // The first rule made without a document gets this heading. The Swedish locale writes dates as
    // year-month-day, like 2025-03-09.
    const info: IdsDocument['info'] = document?.info ?? { title, copyright: '', version: '', description: '', author: '', date: new Date().toLocaleDateString('sv'), purpose: '', milestone: '' };
    // Indexes are given anew from the position, so they have no gaps after a rule was removed.
    void load(writeIds({ info, specifications: specifications.map((each, index) => ({ ...each, index })) }), record?.name || `${title}.ids`);
  };
  // With null it makes a new rule, otherwise it changes or removes the one given.
  const edit = (spec: Specification | null) =>
    editSpecification(app, spec, (made) => {
      const all = session.document?.specifications ?? [];
      if (!spec && made) put([...all, made]);
      else if (spec) put(all.flatMap((each) => (each.index !== spec.index ? [each] : made ? [made] : [])));
      // A new rule goes to the end: with three rules there already, its index is 3. After a
      // removal nothing is chosen, and drawFails decides.
      chosen = made ? (spec?.index ?? all.length) : -1;
    });
  const save = async () => {
    const { text, record } = session;
    // The ending is always .ids: "rules.xml" is saved as "rules.ids".
    const file = await app.host.download(text, record?.name.replace(/\.(xml|ids)$/i, '').concat('.ids') ?? '', 'application/xml');
    if (file) app.status(t('ids.saved', { file }), false, true);
  };
  const more = (from: HTMLElement) =>
    menu(from, t('ids.more.actions'), [
      { label: t('ids.save'), action: () => void save() },
      { label: t('ids.embed'), checked: session.embeds, action: () => void session.embed(!session.embeds) },
      { label: t('ids.remove'), line: true, action: () => void session.remove() },
    ]);

  // ---- issues

  const titleOf = () => session.document?.info.title || session.record?.name || '';
  // First how many fail out of how many apply, then a line for each thing asked.
  const describe = ({ applicable, failures }: SpecResult, asked: string[]) => [t('ids.issue.elements', { n: failures.length, all: applicable }), ...asked.map((text) => t('ids.issue.text', { asked: text }))].join('\n');
  const items = () => (session.result ? idsItems(session.result, { ids: titleOf(), describe }) : []);
  // `whole` is the beginning of the keys for this document. The title is encoded, so a colon in it
  // can't be taken for the one that ends it.
  const makeAll = () => {
    if (makeIssues(app, items(), { whole: `${IDS_KEYS}${encodeURIComponent(titleOf())}:` })) ST.workspace?.reveal('issues');
  };
  /// Of one element alone. It stands beside the issue of the whole rule.
  const makeOne = ({ index, name, identifier }: ModelsSpec, { guid, key, facets }: ModelFailure) => {
    // People see the name first, while the key below prefers the identifier. A rule with neither
    // goes by its number, counted from 1.
    const rule = name || identifier || `#${index + 1}`;
    const item = {
      kind: 'ids',
      keys: [`${KEYS}ids-element:${[titleOf(), identifier || name || `#${index + 1}`, guid].map(encodeURIComponent).join(':')}`],
      title: t('ids.issue.rule', { rule, name: shortName(app.nameOf(key)) }).slice(0, 200),
      description: facets.map((facet) => why(facet)).join('\n'),
      type: 'Issue',
      components: guid ? [guid] : [],
    };
    if (makeIssues(app, [item])) ST.workspace?.reveal('issues');
  };

  // ---- the rules

  const mark = ({ status, failures, applicable }: ModelsSpec) => {
    if (status === 'skipped') return h('span', { class: 'badge' }, t('ids.status.skipped'));
    // A dash instead of a pass where the rule applied to nothing, since nothing was tested.
    if (status === 'pass') return applicable ? h('span', { class: 'badge good' }, t('ids.status.pass')) : h('span', { class: 'badge' }, '–');
    // Failed without failures means that the rule requires elements and there are none.
    return h('span', { class: 'badge bad' }, failures.length ? String(failures.length) : t('ids.status.none'));
  };
  const rules = h('ul', { class: 'ids-rules', 'aria-label': t('ids.rules') });
  const head = h('div', { class: 'ids-head' });
  const drawRules = () => {
    const { document, result, record } = session;
    if (!document) return;
    const { title, version, description } = document.info;
    // Parts that are empty drop out before joining, so no separator is left over. While a check
    // runs, the summary gives way to a note.
    head.replaceChildren(h('b', { title: description }, title || record?.name || ''), h('small', { class: 'muted' }, [version && t('ids.version', { version }), session.busy ? t('ids.busy') : result ? t('ids.summary', { pass: result.counts.pass, n: result.counts.specs }) : ''].filter(Boolean).join(' · ')));
    rules.replaceChildren(
      ...document.specifications.map((spec) => {
        const { index, description: about, instructions } = spec;
        const name = spec.name || spec.identifier || `#${index + 1}`;
        // Found by position, which works because a run puts down one result for each
        // specification, skipped ones too. Before the first result there is no badge.
        const own = result?.specs[index];
        const choose = () => {
          chosen = index;
          // A long list opened in one rule shouldn't make the next one slow to draw.
          most = MOST_ROWS;
          draw();
        };
        return h(
          'li',
          null,
          h('button', { type: 'button', class: 'item', 'aria-current': String(index === chosen), title: [about, instructions].filter(Boolean).join('\n') || name, onclick: choose }, h('span', null, name), own && mark(own)),
          tool(editIcon, t('ids.rule.edit', { name }), () => edit(spec)),
        );
      }),
      h('li', null, h('button', { type: 'button', class: 'button quiet small', onclick: () => edit(null) }, icon(addIcon, 'small'), t('ids.rule.add'))),
    );
  };

  // ---- what fails

  const why = ({ text, code, found }: FailedFacet, asked = text) => t('ids.fails', { asked, why: t(`ids.code.${code}`, { found: found.join(', ') }) });
  /// The row has room for the name alone; the rest is in its tip.
  const inShort = (failed: FailedFacet) => {
    const { facet } = failed;
    // Properties and attributes go by their name alone; the other kinds have no such name and show
    // their kind and full text.
    return why(failed, facet.kind === 'property' ? paramText(facet.baseName) : facet.kind === 'attribute' ? paramText(facet.name) : `${t(`ids.kind.${facet.kind}`)} ${failed.text}`);
  };
  const show = ({ key }: ModelFailure) => app.select([key], { frame: true });
  // Changes only the marks. A full draw on each selection would replace the fields, and focusing a
  // field selects its element.
  const markPicked = () => {
    for (const item of list.querySelectorAll<HTMLElement>('[data-key]')) item.setAttribute('aria-current', String(ST.viewer.selection.has(Number(item.dataset.key))));
  };
  // Gives a select where the answers are known, otherwise an input. Both end in write().
  const field = (row: number, failure: ModelFailure, fill: Fill) => {
    const { key, id, entry } = failure;
    const label = t('ids.fill', { what: fill.name, name: shortName(app.nameOf(key)) });
    // Elements of a model other than the current one are listed, but their field is disabled and
    // its tip names the model.
    const other = entry !== app.cur();
    const given = { 'aria-label': label, 'data-field': `fill.${key}.${fill.set ?? ''}.${fill.name}`, 'data-row': row, disabled: other, title: other ? t('ids.fill.other', { name: entry.name }) : '' };
    const write = async (typed: string) => {
      // Also covers the empty first option of a select, so going back to it writes nothing.
      if (!typed.trim()) return;
      // A length that can't be read becomes NaN, which fillOp refuses. The problem then comes back
      // from commit and goes to the status line.
      const { problem } = await commit(app, fillOp(id, fill, typed.trim(), (text) => lengths.parse(text) ?? NaN), { label: fill.name, verb: 'ids.verb.filled' });
      if (problem) app.status(problem, true);
    };
    // A single known answer doesn't get a select: it stands as the placeholder of an input and is
    // written only if typed.
    if (fill.kind === 'yes' || fill.choices.length > 1) {
      // The values are the texts 'true' and 'false' because fillOp compares with 'true'.
      const options = fill.kind === 'yes' ? [['true', t('ids.fill.yes')], ['false', t('ids.fill.no')]] : fill.choices.map((each) => [each, each]);
      const select = h('select', { class: 'select', ...given }, h('option', { value: '' }, t('ids.fill.how')), options.map(([value, words]) => h('option', { value }, words)));
      select.onchange = () => void write(select.value);
      return select;
    }
    const [asked = ''] = fill.choices;
    const input = h('input', { class: 'input', placeholder: asked || t('ids.fill.how'), autocomplete: 'off', inputMode: fill.kind === 'text' ? 'text' : 'decimal', ...given });
    input.onfocus = () => {
      // An element already selected is left alone, so a selection of several isn't reduced to one
      // by stepping into a field.
      if (!ST.viewer.selection.has(key)) app.select([key]);
    };
    input.onkeydown = (event) => {
      // on to the next one, whose row takes this one's place
      if (event.key === 'Enter') next = row;
    };
    // Browsers fire this on Enter or on leaving a changed field, so there is one write for each
    // entry and not one for each key.
    input.onchange = () => void write(input.value);
    return input;
  };
  const list = h('ul', { class: 'ids-fails', 'aria-label': t('ids.fails.list') });
  const note = h('div', { class: 'empty' });
  const drawFails = () => {
    const { result, document } = session;
    // The choice may be unset or point past the end. Then the first failing rule is taken, else
    // the first one, else none.
    if (result && !result.specs[chosen]) chosen = (result.specs.find(({ status }) => status === 'fail') ?? result.specs[0])?.index ?? -1;
    const spec = result?.specs[chosen];
    // One row for each failed requirement: an element that fails two of them stands here twice,
    // each time with its own field.
    const rows = spec?.failures.flatMap((failure) => failure.facets.map((facet) => ({ failure, facet }))) ?? [];
    const picked = ST.viewer.selection;
    list.hidden = !rows.length;
    list.replaceChildren(
      ...rows.slice(0, most).map(({ failure, facet }, row) => {
        const { key, entry, id } = failure;
        const name = shortName(app.nameOf(key));
        // Left empty for an element that belongs to no storey.
        const level = entry.model.storeys.find((storey) => storey.id === entry.model.storeyOf.get(id))?.name ?? '';
        // Null where the failure can't be mended by typing one value; the row then has an empty
        // span in place of the field.
        const fill = fillFor(facet);
        return h(
          'li',
          null,
          h('button', { type: 'button', class: 'item', 'data-key': key, 'aria-current': String(picked.has(key)), onclick: () => show(failure) }, h('span', { title: name }, name), h('em', null, level)),
          h('span', { class: 'ids-why', title: why(facet) }, inShort(facet)),
          fill ? field(row, failure, fill) : h('span'),
          tool(issueIcon, t('ids.issue'), () => makeOne(spec!, failure)),
        );
      }),
      ...(rows.length > most ? [h('li', { class: 'more' }, h('button', { type: 'button', class: 'button quiet small', onclick: () => ((most += MOST_ROWS), draw()) }, t('ids.more.rows', { n: rows.length - most })))] : []),
    );
    // The note takes the list's place when a rule is chosen and has no rows to show.
    note.hidden = rows.length > 0 || !spec;
    if (!spec || rows.length) return;
    const { ifcVersion = [] } = document?.specifications[chosen] ?? {};
    // No rows can mean three things: another IFC version, required elements that don't exist, or
    // all passed.
    const words = spec.status === 'skipped' ? t('ids.rule.skipped', { versions: ifcVersion.join(', ') }) : spec.status === 'fail' ? t('ids.rule.none') : t('ids.passed', { n: spec.applicable });
    note.replaceChildren(icon(spec.status === 'pass' ? allIcon : noneIcon), h('p', null, words));
  };

  // ---- together

  const draw = () => {
    const { document, missing, result } = session;
    // Taken before anything is replaced and called after the lists are built, so that what is
    // being typed outlives the redraw.
    const back = keepTyping(element);
    empty.hidden = !!document;
    side.hidden = main.hidden = !document;
    lost.textContent = missing ? t('ids.missing', { name: missing.name || missing.title }) : t('ids.empty');
    for (const button of [run, all, others]) button.hidden = !document;
    run.disabled = session.busy;
    all.disabled = !result?.counts.fail;
    if (document) {
      // Has to come before drawRules, as it may change `chosen`, which the rules mark as current.
      drawFails();
      drawRules();
    }
    back();
    // Only after Enter, and only if no field in the panel has the focus. The global document is
    // named in full because the session's document hides it here.
    if (next >= 0 && !element.contains(globalThis.document.activeElement)) {
      const fields = [...list.querySelectorAll<HTMLElement>('[data-row]')];
      // If row 4 was filled in and its failure is gone, the following one is now row 4 and gets
      // the focus. Rows without a field are passed over, and past the end the last field is taken.
      (fields.find(({ dataset }) => Number(dataset.row) >= next) ?? fields.at(-1))?.focus();
      next = -1;
    }
  };

  const lost = h('p', null);
  const empty = h('div', { class: 'empty' }, icon(noneIcon), lost, h('div', { class: 'line' }, h('button', { type: 'button', class: 'button', onclick: () => void open() }, icon(openIcon, 'small'), t('ids.open')), h('button', { type: 'button', class: 'button quiet', onclick: () => edit(null) }, icon(addIcon, 'small'), t('ids.new'))));
  const side = h('div', { class: 'ids-side' }, head, rules);
  const main = h('div', { class: 'ids-main' }, list, note);
  const element = h('div', { class: 'ids' }, side, main, empty);
  const run = tool(runIcon, t('ids.run'), () => session.recheck());
  const all = tool(issueIcon, t('ids.issues'), makeAll);
  const others = tool(moreIcon, t('ids.more.actions'), more);
  // Must stay below the constants above it: draw() reads the list, the buttons and the containers,
  // which don't exist earlier.
  draw();
  // The panel redraws when the session changes, but a new selection only moves the marks.
  // Disposing ends both subscriptions.
  return { element, actions: [run, all, tool(openIcon, t('ids.open'), open), others], dispose: dispose(session.onChange(draw), app.on('selection', markPicked)) };
}
