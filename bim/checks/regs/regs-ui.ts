/// The Regulations panel: which packs of rules apply, to all projects of the person or to the open one, and what comes of
/// holding the model against them. What stands in packs is the word of whoever wrote them and is shown as plain text.

import { MODES, pinStatus, type DrawingChoice, type ListedPack, type Mode, type Rule } from '../../../engines/regulations';
import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { soon } from '../../../shell/workspace/soon';
import { commit } from '../../core/commit';
import { keepTyping } from '../../core/keep-typing';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { readStairs } from '../../stairs/stairs';
import { MEASURED } from './measuring';
import type { PackRow, RegsSession } from './regulations-session';
import { librarySection } from './library-ui';
import { keepPack, TRADES, type PackSearch } from './pack-search';
import { drawingOp, keepChoice, packs, readDrawing } from './regulations-store';
import { regsReport } from './report';
import { openStairList } from './stairs-ui';
import { fitStair } from './stair-fit';
import './regs.css';

const MOST_BYTES = 262_144; // of a pack; most have a few thousand
/**
 * Bounds only the list on screen; the counts above it and the report take in every row.
 */
const MOST_ROWS = 300; // drawn
const MOST_FAULTS = 12;
const [loadIcon, removeIcon, reportIcon, noneIcon, fineIcon, stairIcon] = iconNames('folder-open', 'trash', 'file-text', 'scale', 'circle-check', 'stair');

/**
 * Builds the panel once and then redraws its parts from the packs and the last measured rows. What
 * a redraw must not lose, such as the search, the open packs and the filter, is kept in the
 * variables here and not in the elements, because drawChooser() and drawResults() replace those
 * each time. The caller has to run the returned dispose to end the listening.
 */
export function createRegsPanel(app: HalvynContext, session: RegsSession): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t } = app;
  const search: PackSearch = { words: '', trade: '' };
  const open = new Set<string>(); // packs whose rules are shown
  let choosing = true;
  let all = false; // also what meets the rules
  // The outcome of the last finished measurement. It stays on screen until a newer one replaces
  // it.
  let rows: PackRow[] = [];

  const tool = (symbol: string, label: string, run: () => unknown) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: () => void run() }, icon(symbol, 'small'));

  // ---- choosing

  const say = (text = '', faults: readonly string[] = []) => message.replaceChildren(...(text ? [h('p', { class: faults.length ? 'bad' : '' }, text)] : []), ...(faults.length ? [h('ul', null, faults.slice(0, MOST_FAULTS).map((fault) => h('li', null, fault)))] : []));
  // Writes the project's own choice into the model as a commit with an undo label; null gives the
  // choice up. The redraw also follows a failed commit, so that a box the user has just ticked
  // goes back to what really holds.
  const writeProject = async (choice: DrawingChoice | null, repin: readonly string[] = []) => {
    const { problem } = await commit(app, drawingOp(choice, repin), { label: t('regs.undo'), verb: 'model.verb.changed' });
    if (problem) app.status(problem, true);
    draw();
  };
  // One way in for both scopes: with a choice of its own the project is written, otherwise the
  // usual choice is set and kept outside the model.
  const choose = (ids: readonly string[]) => {
    const { drawing } = packs;
    if (drawing) return void writeProject({ ...drawing, packs: [...ids] });
    packs.setActivePacks(ids);
    keepChoice();
    return undefined;
  };
  const chosenIds = () => packs.drawing?.packs ?? packs.listedIds();
  const load = async () => {
    const [file] = await app.host.openFile([{ description: t('regs.files'), extensions: ['.json'] }], false);
    if (!file) return;
    const bytes = await file.bytes();
    // Checked before decoding and parsing, so an oversized file is turned away without that work.
    if (bytes.length > MOST_BYTES) return say(t('regs.up.big'), [file.name]);
    let given: unknown;
    try {
      given = JSON.parse(new TextDecoder().decode(bytes));
    } catch {
      return say(t('regs.up.json'), [file.name]);
    }
    // A pack can be accepted and still come with errors. Only a missing pack ends the loading;
    // otherwise the errors are listed beneath the message.
    const { pack, errors } = packs.addOwnPack(given);
    if (!pack) return say(t('regs.up.bad'), errors);
    // The set keeps the id from standing twice in the choice when a pack is loaded again.
    choose([...new Set([...chosenIds(), pack.id])]);
    // choose() skips keepChoice() when the project has its own choice, yet the new pack has to be
    // kept in that case too. The result also tells whether there was room, which is reported only
    // if the pack itself had no errors.
    const kept = keepChoice();
    say(errors.length ? t('regs.up.faults', { name: pack.name }) : kept ? '' : t('regs.up.full'), errors);
    app.status(t('regs.up.ok', { name: pack.name }), false, true);
    return undefined;
  };
  const remove = ({ id }: ListedPack) => {
    // Done before the pack is removed, while the list still holds its id. A project's own choice
    // isn't touched here; an id in it that is no longer listed shows up in the warning of
    // drawChooser().
    if (!packs.drawing) packs.setActivePacks(packs.listedIds().filter((each) => each !== id));
    packs.removeOwnPack(id);
    keepChoice();
  };

  const ruleRow = ({ id: pack }: ListedPack, rule: Rule) => {
    const { drawing } = packs;
    // The form in which rulesOff names a rule, such as "town:door.width.min". The pack's id is
    // part of it, so the same rule in another pack stays on.
    const name = `${pack}:${rule.id}`;
    // The same test as in allRows(), so a rule marked as untested here is one that gives no rows
    // there.
    const tested = MEASURED[rule.id] === rule.unit;
    const words = [h('span', { title: [rule.note, rule.id].filter(Boolean).join('\n') }, rule.label), h('em', null, tested ? session.limit(rule) : t('regs.rule.untested'))];
    // Rules can be switched off only within a project's choice, since rulesOff is stored there;
    // elsewhere, and for untested rules, the row has no box.
    if (!drawing || !tested) return h('li', { class: 'item' }, words);
    const box = h('input', { type: 'checkbox', checked: !drawing.rulesOff.includes(name) });
    // The list holds what is off, so ticking takes the name out and unticking adds it.
    box.onchange = () => void writeProject({ ...drawing, rulesOff: box.checked ? drawing.rulesOff.filter((each) => each !== name) : [...drawing.rulesOff, name] });
    return h('li', null, h('label', { class: 'item' }, box, words));
  };
  const packRow = (pack: ListedPack, shown: { rules: Rule[]; open: boolean }, state: string) => {
    const { id, name, edition, review, from } = pack;
    const ids = chosenIds();
    const box = h('input', { type: 'checkbox', checked: ids.includes(id), 'data-field': `pack.${id}` });
    box.onchange = () => choose(box.checked ? [...ids, id] : ids.filter((each) => each !== id));
    const rules = h('details', { open: shown.open || open.has(id) }, h('summary', null, t('regs.pack.rules', { n: shown.rules.length })), h('ul', null, shown.rules.map((rule) => ruleRow(pack, rule))));
    // Remembers the packs opened by hand, because each redraw builds this element anew.
    rules.ontoggle = () => void (rules.open ? open.add(id) : open.delete(id));
    // Only own packs can be removed. The renew button writes the project's choice unchanged and
    // names this pack for repinning; it shows only for the state "newer", which drawChooser()
    // passes on only when a project choice includes the pack, so packs.drawing is set then.
    return h(
      'li',
      { class: 'regs-pack' },
      h('div', { class: 'line' }, h('label', { class: 'field check grow' }, box, h('span', null, name, edition && h('small', { class: 'muted' }, ` ${edition}`))), h('span', { class: `badge${review.state === 'reviewed' ? ' good' : ''}` }, t(`regs.pack.state.${review.state}`)), from === 'own' && tool(removeIcon, t('regs.pack.remove', { name }), () => remove(pack))),
      state === 'newer' && h('div', { class: 'line' }, h('small', { class: 'muted' }, t('regs.pack.newer')), h('button', { type: 'button', class: 'button quiet small', onclick: () => void writeProject(packs.drawing, [id]) }, t('regs.pack.renew'))),
      rules,
    );
  };
  const chooser = h('div');
  const drawChooser = () => {
    const { drawing } = packs;
    const entry = app.cur();
    const listed = packs.listPacks();
    // Compares the versions recorded in the model with the listed packs. Packs that the project
    // doesn't choose get an empty state, and without a project choice all of them do.
    const states = new Map(pinStatus(drawing && entry ? readDrawing(writerOf(entry))?.versions : {}, listed).map((each) => [each.id, drawing?.packs.includes(each.id) ? each.state : '']));
    // Chosen in the project but not among the listed packs. They are named in a warning, since
    // their rules can't be shown below.
    const missing = drawing?.packs.filter((id) => !listed.some((pack) => pack.id === id)) ?? [];
    // One of the two scope buttons. Pressing the one that already holds writes nothing. Going to
    // the project starts from the usual packs and mode with no rule off; going back writes null.
    // Without an open model the project can't be chosen.
    const scope = (project: boolean) =>
      h('button', { type: 'button', 'aria-pressed': !!drawing === project, disabled: project && !entry, onclick: () => {
        if (!!drawing !== project) void writeProject(project ? { packs: packs.listedIds(), rulesOff: [], mode: packs.mode } : null);
      } }, t(`regs.scope.${project ? 'project' : 'usual'}`));
    // A project may leave its mode null, and then the usual one is shown.
    const mode = h('select', { class: 'select', id: 'regs-mode', 'data-field': 'mode' }, MODES.map((each) => h('option', { value: each, selected: each === (drawing?.mode ?? packs.mode) }, t(`regs.mode.${each}`))));
    mode.onchange = () => {
      if (drawing) return void writeProject({ ...drawing, mode: mode.value as Mode });
      packs.setMode(mode.value);
      keepChoice();
      return undefined;
    };
    const words = h('input', { class: 'input', type: 'search', value: search.words, placeholder: t('regs.search'), 'aria-label': t('regs.search'), 'data-field': 'search' });
    // Redraws only the list of packs. Rebuilding the whole chooser would replace this input while
    // someone types in it.
    words.oninput = () => {
      search.words = words.value;
      list();
    };
    const trade = h('select', { class: 'select', 'aria-label': t('regs.trade'), 'data-field': 'trade' }, ['', ...Object.keys(TRADES)].map((each) => h('option', { value: each, selected: each === search.trade }, t(`regs.trade.${each || 'all'}`))));
    trade.onchange = () => {
      search.trade = trade.value;
      list();
    };
    const place = h('ul', { class: 'regs-packs', 'aria-label': t('regs.packs') });
    // A pack for which keepPack() gives null is left out; for the others the rows show just the
    // rules that the search found.
    const list = () =>
      place.replaceChildren(
        ...listed.flatMap((pack) => {
          const shown = keepPack(pack, search);
          return shown ? [packRow(pack, shown, states.get(pack.id) ?? '')] : [];
        }),
      );
    list();
    // The mode is offered only when more than one pack is listed.
    const section = h(
      'details',
      { class: 'section', open: choosing },
      h('summary', null, t('regs.packs')),
      h('div', { class: 'segments', role: 'group', 'aria-label': t('regs.scope') }, scope(false), scope(true)),
      missing.length > 0 && h('p', { class: 'warn' }, t('regs.pack.missing', { n: missing.length, ids: missing.join(', ') })),
      h('div', { class: 'line regs-search' }, words, trade),
      place,
      listed.length > 1 && h('div', { class: 'property' }, h('label', { for: mode.id }, t('regs.mode')), mode),
    );
    section.ontoggle = () => (choosing = section.open);
    chooser.replaceChildren(section);
    // With nothing listed but something missing, the chooser stays visible, or the warning would
    // be lost.
    chooser.hidden = !listed.length && !missing.length;
  };

  // ---- results

  const select = (guid: string) => {
    // A result knows its thing by guid, but selecting needs the model's key, which is keyBase plus
    // the line. When lineOf() gives null the click does nothing.
    const [entry, line] = [app.cur(), session.lineOf(guid)];
    if (entry && line !== null) app.select([entry.model.keyBase + line], { frame: true });
  };
  // The guids of the stairs that readStairs() knows. Only these get the button for fitting,
  // because planFit() turns others down as "foreign".
  const drawnHere = () => {
    const entry = app.cur();
    return new Set(entry ? readStairs(writerOf(entry)).map(({ guid }) => guid) : []);
  };
  // The rules whose failure brings up the button for fitting.
  const FITTED = ['stair.riser.max', 'stair.tread.min', 'stair.width.min'];
  const resultRow = (row: PackRow, own: ReadonlySet<string>) =>
    h(
      'li',
      null,
      h(
        'button',
        { type: 'button', class: 'regs-row', title: [row.packName, row.rule.clause, row.rule.note].filter(Boolean).join('\n'), onclick: () => select(row.guid) },
        h('b', null, row.where),
        h('span', { class: `badge${row.ok === false ? ' bad' : row.ok ? ' good' : ''}` }, session.result(row)),
        h('span', null, row.rule.label),
        h('small', { class: 'muted' }, t('regs.found', { found: session.found(row), need: session.limit(row.rule) })),
      ),
      row.ok === false && FITTED.includes(row.rule.id) && own.has(row.guid) && h('button', { type: 'button', class: 'button small', title: t('regs.fit.tip'), onclick: () => void fitStair(app, row.guid, session.active) }, t('regs.fit')),
    );
  const results = h('div', { class: 'regs-results' });
  const drawResults = () => {
    // Compares strictly, since ok has three values: null means not measured and has a count of its
    // own, apart from the failures.
    const count = (ok: boolean | null) => rows.filter((row) => row.ok === ok).length;
    const shown = all ? rows : rows.filter(({ ok }) => ok === false);
    const filter = (every: boolean) => h('button', { type: 'button', 'aria-pressed': all === every, onclick: () => {
      // The filter picks from rows already measured, so only the results are drawn again.
      all = every;
      drawResults();
    } }, t(`regs.only.${every ? 'all' : 'fails'}`));
    // Read once for the whole list rather than per row, as it goes through the stairs of the
    // model.
    const own = drawnHere();
    results.hidden = !session.active.length;
    // With 340 rows to show, 300 are drawn and a line tells of the other 40. An empty list has two
    // causes: rows exist but the filter leaves none, or nothing has been measured.
    results.replaceChildren(
      h('div', { class: 'line' }, h('div', { class: 'segments', role: 'group', 'aria-label': t('regs.col.result') }, filter(false), filter(true))),
      h('p', { class: 'muted' }, t('regs.counts', { fails: count(false), meets: count(true), none: count(null) })),
      h('ul', { 'aria-label': t('regs.title') }, shown.slice(0, MOST_ROWS).map((row) => resultRow(row, own))),
      ...(shown.length > MOST_ROWS ? [h('p', { class: 'muted' }, t('regs.more', { n: shown.length - MOST_ROWS }))] : []),
      ...(shown.length ? [] : [h('div', { class: 'empty' }, icon(rows.length ? fineIcon : noneIcon), h('p', null, t(rows.length ? 'regs.all.fine' : 'regs.nothing')))]),
      h('p', { class: 'muted guide' }, t('regs.guide')),
    );
  };

  // ---- the report

  const save = async () => {
    const entry = app.cur();
    if (!entry) return;
    // The report gets all rows, whatever the filter on screen.
    const { bytes, missing } = await regsReport(session, rows, entry.name, t);
    // Drops the ending, so "house.ifc" is named "house" in the report's file name. Without a
    // returned file no message appears.
    const file = await app.host.download(bytes, t('regs.report.file', { name: entry.name.replace(/\.\w+$/, '') }), 'application/pdf');
    if (file) app.status(missing ? t('regs.report.missing', { n: missing }) : t('regs.report.done', { file }), false, true);
  };

  // ---- together

  const message = h('div', { class: 'regs-message', role: 'status' });
  const first = h('button', { type: 'button', class: 'button', onclick: () => void load() }, icon(loadIcon, 'small'), t('regs.load'));
  const about = h('p');
  const empty = h('div', { class: 'empty' }, icon(noneIcon), about, first);
  const countries = librarySection(app);
  const element = h('div', { class: 'regs' }, message, chooser, results, empty, countries.element);
  const report = tool(reportIcon, t('regs.report'), save);
  let measuring = 0;
  // keepTyping() has to be called before the parts are replaced and the function it returns after
  // them, with all rebuilding in between.
  const draw = () => {
    const back = keepTyping(element);
    drawChooser();
    drawResults();
    // Must come after drawChooser(), which sets hidden anew; this can only hide the chooser
    // further, never show it.
    chooser.hidden ||= !packs.on;
    countries.element.hidden = first.hidden = !packs.on;
    about.textContent = t(packs.on ? 'regs.empty' : 'regs.off');
    empty.hidden = packs.on && packs.listPacks().length > 0;
    report.disabled = !rows.length;
    back();
  };
  const renew = async () => {
    // Each call takes a number, and only the latest may set the rows. If an edit starts a second
    // measurement while the first still runs, the first one's outcome is dropped even when it
    // arrives last.
    const mine = ++measuring;
    // An element that isn't rendered is not measured for. Null, from here or from the session,
    // leaves the old rows in place.
    const next = element.checkVisibility() ? await session.measure() : null;
    if (!next || mine !== measuring) return;
    rows = next;
    draw();
  };
  const later = soon(() => void renew());
  // Draws at once without rows, so the packs can be seen before the first measurement is done.
  draw();
  later();
  // A change of packs redraws straight away and measures again. An edit or another active model
  // only asks for a measurement, and the redraw follows when renew() has new rows.
  return { element, actions: [tool(stairIcon, t('regs.stairs'), () => openStairList(app, session)), report, tool(loadIcon, t('regs.load'), load)], dispose: dispose(packs.onChange(() => (draw(), countries.draw(), later())), app.on('edit', later), app.on('active', later)) };
}
