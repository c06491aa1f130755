/// The query panel: one line to ask, a table of the answer, and the queries that the project keeps.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { formatLocale } from '../../../shell/texts/i18n';
import { soon } from '../../../shell/workspace/soon';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { ModelWriter } from '../../write/writer';
import { readyIndex } from '../index/entry-index';
import { completeOptions, splitLine } from './complete';
import { queryContext } from './context';
import { parse, type QueryError } from './parse';
import { MAX_NAME, MAX_REPORTS, MAX_TEXT, readReports, sameName, saveReportsOp, type SavedReport } from './reports';
import { type Asked, together } from './together';
import { compareCells, headingOf, inMillimetres, resultCsv, run, type QueryContext, type QueryResult } from './run';
import { completions, type Completions } from './words';
import './query.css';

const [runIcon, csvIcon, keepIcon, removeIcon, queryIcon] = iconNames('player-play', 'download', 'bookmark-plus', 'x', 'list-search');
const [upIcon, downIcon] = iconNames('chevron-up', 'chevron-down');
const SHOWN = 500; // rows of the table on the page

/**
 * The keys are part of the text ids `query.example.…`, so a new example needs a text of that name.
 */
const EXAMPLES = {
  doors: 'select name, width, height, wall.name from doors join walls on host',
  areas: 'select level, count, sum area from walls group by level order by level',
  rating: 'select name, type, level from doors where not has FireRating',
} as const;

export interface QueryPanel {
  element: HTMLElement;
  /**
   * skip
   */
  run(line?: string, options?: { silent?: boolean }): Promise<QueryResult | null>;
  focus(): void;
  dispose: Dispose;
}

/**
 * The closure holds the panel's state. `runLine` fills `result`, `problem` and `last`, and `draw`
 * builds the page from them anew; whoever changes the state calls `draw` afterwards, directly or
 * through `runLine`.
 */
export function createQueryPanel(app: HalvynContext): QueryPanel {
  const { t } = app;
  let result: QueryResult | null = null;
  let problem = '';
  let sort: { column: number; by: 1 | -1 } | null = null;
  // The line that gave `result` and the state of the models at that time: `draw` uses it to tell a
  // stale answer, `csv` to ask again.
  let last: { version: string; line: string } | null = null;
  let naming = false;
  let current = ''; // name of the report that is shown
  let fresh = ''; // name of the one just saved
  let kept: { version: string; context: QueryContext; words: Completions } | null = null;

  // all open models are asked, as one
  const version = () => app.models.map(({ tag, editor }: ModelEntry) => `${tag}|${editor.mid}|${editor.revision}`).join(' ');
  const context = async () => {
    // Taken before the waiting below. If a model changes meanwhile, the cache carries the older
    // version and the next call builds it again.
    const now = version();
    if (kept?.version === now) return kept;
    const asked: Asked[] = [];
    for (const entry of app.models) asked.push({ context: queryContext(entry.ifc.api, entry.ifc.mid, await readyIndex(entry, { spaces: true })), keyBase: entry.model.keyBase });
    const whole = together(asked);
    kept = { version: now, context: whole, words: completions(whole.ix) };
    return kept;
  };

  // ---- the parts

  const line = h('input', {
    class: 'input',
    'aria-label': t('query.line'),
    placeholder: t('query.placeholder'),
    maxLength: MAX_TEXT,
    autocomplete: 'off',
    spellcheck: false,
    role: 'combobox',
    'aria-expanded': 'false',
    'aria-autocomplete': 'list',
  });
  const name = h('input', { class: 'input', 'aria-label': t('query.report.name'), placeholder: t('query.report.name'), maxLength: MAX_NAME, hidden: true });
  const button = (label: string, symbol: string, onclick: () => void) => h('button', { type: 'button', class: 'icon-button', 'aria-label': t(label), 'data-tip': t(label), onclick }, icon(symbol, 'small'));
  const body = h('div', { class: 'query-result' });
  const reports = h('nav', { class: 'query-reports', 'aria-label': t('query.reports') });
  const bar = h(
    'div',
    { class: 'line query-line' },
    line,
    h('button', { type: 'button', class: 'button primary', onclick: () => void go() }, icon(runIcon, 'small'), t('query.run')),
    name,
    button('query.report.save', keepIcon, () => void saveReport()),
    button('query.csv', csvIcon, () => void csv()),
  );
  const element = h('div', { class: 'query' }, bar, reports, body);

  // ---- running

  const textOf = ({ code, word, candidates }: QueryError) => {
    const text = t(`query.err.${code}`, { word });
    return candidates?.length ? t('query.mean', { text, words: new Intl.ListFormat(formatLocale(), { type: 'disjunction' }).format(candidates) }) : text;
  };
  // The old answer is dropped first, so a failed run leaves no table behind. Resolves to null when
  // there is no model or the query fails; the reason is then in `problem`. With `silent` the page
  // is drawn but the status line is left alone.
  const runLine = async (given = line.value, { silent = false } = {}): Promise<QueryResult | null> => {
    line.value = given;
    const entry = app.cur();
    result = null;
    last = null;
    sort = null;
    if (!entry) problem = t('query.needs');
    else {
      let answer: ReturnType<typeof run>;
      try {
        answer = run(given, (await context()).context);
      } catch (error) {
        // An error thrown while reading the models or running is logged and shown as a fault of
        // the query, so the promise still resolves.
        console.error('[query]', error);
        answer = { ok: false, error: { code: 'internal', line: 1, column: 1, word: '' } };
      }
      if (answer.ok) {
        problem = '';
        result = answer;
        last = { version: version(), line: given };
        if (!silent) app.status(t('query.done', { n: answer.total, ms: Math.max(1, Math.round(answer.ms)) }), false, true);
      } else {
        problem = textOf(answer.error);
        if (!silent) app.status(problem, true);
      }
    }
    draw();
    body.scrollTop = 0;
    return result;
  };
  // For a line that the user runs by hand. It clears `current`, as the line need no longer be that
  // of the saved report; `openReport` calls `runLine` directly to keep the mark.
  const go = () => {
    closeOffers();
    current = '';
    return runLine();
  };

  // ---- the answer

  const sorted = (): number[] => {
    const rows = result?.rows ?? [];
    const places = rows.map((_, at) => at);
    if (!sort) return places;
    const { column, by } = sort;
    // Sorts places and not the rows, so that `rows[at]` and `ids[at]` stay a pair and the query's
    // own order can return. Equal cells keep that order through `a - b`.
    return places.sort((a, b) => compareCells(rows[a][column], rows[b][column], by < 0) || a - b);
  };
  const format = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 3 });

  // One of four pages: the problem, the examples before a first answer, the hint for an empty
  // answer, or the table. Edits of the model redraw it without running the query again, hence the
  // note for a stale answer.
  const draw = () => {
    const stale = last && last.version !== version();
    if (problem) body.replaceChildren(h('p', { class: 'notice bad' }, problem));
    else if (!result) body.replaceChildren(examples());
    else if (!result.total) body.replaceChildren(nothing());
    else {
      const { columns, rows, ids, total, gaps } = result;
      // Sorting comes before the cut, so the table shows the first 500 of the sorted rows and not
      // 500 rows sorted among themselves.
      const order = sorted().slice(0, SHOWN);
      const heads = columns.map((column, at) => {
        const on = sort?.column === at ? sort.by : 0;
        const press = () => {
          // The first press on a column sorts upwards, the next one downwards, then upwards again.
          sort = { column: at, by: on === 1 ? -1 : 1 };
          draw();
          // `draw` has replaced the pressed button; without this the focus would be lost and the
          // keyboard user would start over.
          body.querySelectorAll<HTMLElement>('th > button')[at]?.focus();
        };
        // Judged by the first row in the answer's own order, so the heading does not change sides
        // when the table is sorted.
        const numbers = typeof rows[0]?.[at] === 'number';
        return h(
          'th',
          { class: numbers ? 'number' : '', 'aria-sort': on ? (on > 0 ? 'ascending' : 'descending') : 'none' },
          h('button', { type: 'button', 'data-tip': t('query.sort', { column: column.label }), onclick: press }, headingOf(column), on !== 0 && icon(on > 0 ? upIcon : downIcon, 'small')),
        );
      });
      const rowOf = (at: number) => {
        const select = (frame: boolean) => {
          app.select(ids[at], { frame });
          for (const each of body.querySelectorAll('tr[aria-selected]')) each.removeAttribute('aria-selected');
          row.setAttribute('aria-selected', 'true');
        };
        const cells = rows[at].map((cell) => (typeof cell === 'number' ? h('td', { class: 'number' }, format.format(cell)) : h('td', null, cell)));
        const row = h('tr', { tabIndex: 0, onclick: () => select(false), ondblclick: () => select(true) }, cells);
        row.onkeydown = (event) => {
          if (event.key === 'Enter') select(event.shiftKey);
          // At the first or last row there is no neighbour, and the key keeps its usual effect of
          // scrolling.
          const next = event.key === 'ArrowDown' ? row.nextElementSibling : event.key === 'ArrowUp' ? row.previousElementSibling : null;
          if (!(next instanceof HTMLElement)) return;
          event.preventDefault();
          next.focus();
        };
        return row;
      };
      // Counts against everything found, not against the rows held: with 1200 found and 500 shown,
      // 700 are reported.
      const more = total - order.length;
      const notes = [t('query.rows', { n: total }), ...gaps.map(({ label, n }) => t('query.gap', { n, column: label })), more > 0 ? t('query.more', { n: more }) : '', stale ? t('query.stale') : ''].filter(Boolean);
      body.replaceChildren(h('table', { class: 'table' }, h('thead', null, h('tr', null, heads)), h('tbody', null, order.map(rowOf))), h('p', { class: 'muted' }, notes.join(' · ')));
    }
    drawReports();
  };

  const nothing = () => {
    // An empty answer may come from lengths typed in millimetres while the query compares metres.
    // If the line can be rewritten, the rewritten one is offered as a button.
    const instead = inMillimetres(last?.line ?? '');
    if (!instead) return h('p', { class: 'empty' }, t('query.empty'));
    return h(
      'div',
      { class: 'empty' },
      h('p', null, `${t('query.empty')} ${t('query.metres')}`),
      h('button', { type: 'button', class: 'button small', 'data-tip': instead, onclick: () => void runLine(instead) }, t('query.millimetres')),
    );
  };
  const examples = () =>
    h(
      'div',
      { class: 'empty' },
      h('p', null, t('query.examples')),
      h('div', { class: 'line' }, Object.entries(EXAMPLES).map(([id, text]) => h('button', { type: 'button', class: 'button small', 'data-tip': text, onclick: () => void runLine(text) }, t(`query.example.${id}`)))),
    );

  const csv = async () => {
    const entry = app.cur();
    if (!result || !entry || !last) return app.status(t('query.nothing'), true);
    // a long answer is only kept in part
    const whole = result.total > result.rows.length ? run(last.line, (await context()).context, { maxRows: Infinity }) : result;
    if (!whole.ok) return app.status(textOf(whole.error), true);
    // `House.ifc` gives `House query.csv`; a name with nothing before the ending falls back to
    // `model`.
    const file = `${entry.name.replace(/\.ifc$/i, '') || 'model'} query.csv`;
    await app.guard(async () => {
      // The byte order mark in front lets spreadsheet programs recognise UTF-8. The rows go out in
      // the order of the query, whatever column the table is sorted by.
      const saved = await app.host.download(`\ufeff${resultCsv(whole)}`, file, 'text/csv;charset=utf-8');
      if (saved) app.status(t('query.csv.done', { name: saved }), false, true);
    });
  };

  // ---- saved queries

  const savedReports = (): SavedReport[] => {
    const entry = app.cur();
    if (!entry || entry.editor.mid === null) return [];
    return readReports(new ModelWriter(entry.editor.W, entry.ifc.api, entry.editor.mid));
  };
  const drawReports = () => {
    const list = savedReports();
    reports.hidden = !list.length;
    reports.replaceChildren(
      h('h3', null, t('query.reports')),
      ...list.map(({ name: label, text }) => {
        const gone = t('query.report.remove', { name: label });
        return h(
          'div',
          { class: `item${sameName(label, fresh) ? ' fresh' : ''}`, 'aria-current': sameName(label, current) },
          h('button', { type: 'button', class: 'grow', 'data-tip': text, onclick: () => void openReport(label, text) }, label),
          h('button', { type: 'button', class: 'icon-button small', 'aria-label': gone, 'data-tip': gone, onclick: () => void removeReport(label) }, icon(removeIcon, 'small')),
        );
      }),
    );
  };
  // Both names are set before the run, because its `draw` marks the current report in the list.
  const openReport = (label: string, text: string) => {
    current = label;
    fresh = '';
    return runLine(text);
  };
  // `done` is set after the change has gone through, so callers can tell a change that was made
  // from one that was not.
  const write = async (list: SavedReport[], label: string): Promise<boolean> => {
    let done = false;
    await app.edit((editor) => {
      editor.modelChange(saveReportsOp(list), { label });
      done = true;
    });
    return done;
  };
  // Works in two presses: the first shows the name field, filled with the current report's name,
  // the second saves. Enter in that field counts as the second press.
  const saveReport = async () => {
    if (!naming) {
      naming = true;
      name.hidden = false;
      name.value = current;
      name.focus();
      return;
    }
    const label = name.value.trim();
    const text = line.value.trim();
    if (!label || !text) return;
    // The line is parsed but not run, so a faulty text is turned down here while a field that this
    // model lacks is no obstacle.
    const parsed = parse(text);
    if (!parsed.ok) return app.status(textOf(parsed.error), true);
    // A report of the same name is replaced and moves to the end. As the others alone are counted,
    // replacing still works when the list is full.
    const others = savedReports().filter((report) => !sameName(report.name, label));
    if (others.length >= MAX_REPORTS) return app.status(t('query.report.many', { n: MAX_REPORTS }), true);
    if (!(await write([...others, { name: label, text }], t('query.undo.save', { name: label })))) return;
    endNaming();
    current = label;
    fresh = label;
    await runLine(text, { silent: true });
    app.status(t('query.report.saved', { name: label }), false, true);
  };
  const removeReport = async (label: string) => {
    if (await write(savedReports().filter((report) => !sameName(report.name, label)), t('query.undo.remove', { name: label }))) drawReports();
  };
  const endNaming = () => {
    naming = false;
    name.hidden = true;
  };
  name.onkeydown = (event) => {
    if (event.key === 'Enter') void saveReport();
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    endNaming();
    line.focus();
  };

  // ---- offers while typing

  const offers = h('div', { class: 'menu query-offers', popover: 'manual', role: 'listbox', id: 'query-offers' });
  line.setAttribute('aria-controls', offers.id);
  element.append(offers);
  let options: string[] = [];
  let marked = -1;
  const closeOffers = () => {
    options = [];
    marked = -1;
    if (offers.matches(':popover-open')) offers.hidePopover();
    line.setAttribute('aria-expanded', 'false');
    line.removeAttribute('aria-activedescendant');
  };
  const showOffers = async () => {
    const entry = app.cur();
    // Offers complete the last word of the line, so they make sense just with the caret at its
    // end.
    const at = line.selectionStart === line.value.length;
    // If the models cannot be read, typing goes on without offers.
    const words = entry && at ? await context().then((found) => found.words, () => null) : null;
    options = words ? completeOptions(line.value, words) : [];
    // Reading the context may take a while; by then the focus can have moved on, and a list opened
    // now would have no blur to close it.
    if (!options.length || document.activeElement !== line) return closeOffers();
    marked = -1;
    const [head] = splitLine(line.value);
    // The options are whole lines, but the part that is already typed is cut off for display.
    // `pointerdown` comes before the blur that would close the list.
    offers.replaceChildren(...options.map((option, index) => h('div', { role: 'option', id: `query-offer-${index}`, onpointerdown: (event) => take(index, event) }, option.slice(head.length))));
    if (!offers.matches(':popover-open')) offers.showPopover();
    const box = line.getBoundingClientRect();
    // Opens towards the larger space. In a window 800 high with the line from 600 to 630, 600
    // above beats 170 below, so the list's bottom is set to 204.
    const above = box.top > innerHeight - box.bottom;
    offers.style.cssText = `left: ${box.left}px; ${above ? `bottom: ${innerHeight - box.top + 4}px` : `top: ${box.bottom + 4}px`}`;
    line.setAttribute('aria-expanded', 'true');
  };
  const mark = (next: number) => {
    // Wraps at both ends; adding the length first keeps the remainder from being negative when
    // going up from 0.
    marked = (next + options.length) % options.length;
    for (const [at, each] of [...offers.children].entries()) each.setAttribute('aria-selected', String(at === marked));
    offers.children[marked]?.scrollIntoView({ block: 'nearest' });
    line.setAttribute('aria-activedescendant', `query-offer-${marked}`);
  };
  const take = (index: number, event?: Event) => {
    event?.preventDefault();
    // The blank ends the word, so the offers that follow are for the next one.
    line.value = `${options[index]} `;
    line.focus();
    void showOffers();
  };
  line.oninput = () => void showOffers();
  line.onblur = closeOffers;
  line.onkeydown = (event) => {
    const open = options.length > 0;
    const down = event.key === 'ArrowDown';
    // With no offer marked, Enter runs the line even while the list is open. Tab, in contrast,
    // takes the first offer then.
    if (event.key === 'Enter' && marked < 0) return void go();
    if (down && !open) return void showOffers();
    // Shift is let through so that Shift+Tab still moves the focus back.
    if (!open || event.shiftKey) return;
    if (down || event.key === 'ArrowUp') mark(marked < 0 && !down ? options.length - 1 : marked + (down ? 1 : -1));
    else if (event.key === 'Tab' || event.key === 'Enter') take(Math.max(0, marked));
    else if (event.key === 'Escape') closeOffers();
    else return;
    // Reached by keys that were used here; the `return` above leaves the others to the browser and
    // the rest of the page.
    event.preventDefault();
    event.stopPropagation();
  };

  // ---- in step with the model

  const follow = dispose(
    app.on('edit', soon(draw)),
    app.on('models', soon(draw)),
    app.on('active', () => {
      [result, last, problem, sort, current, fresh] = [null, null, '', null, '', ''];
      draw();
    }),
  );
  draw();
  return { element, run: runLine, focus: () => line.focus(), dispose: follow };
}

export function installQuery(app: HalvynContext): Dispose {
  const panel = createQueryPanel(app);
  // The panel has to be revealed before it is focused, since a hidden input takes no focus.
  const open = () => {
    app.ST.workspace?.reveal('query');
    panel.focus();
  };
  return dispose(
    panel.dispose,
    app.palettes.add({ id: 'query', label: 'query.title', icon: queryIcon, side: 'bottom', with: 'problems', element: panel.element }),
    app.commands.add({ id: 'query', label: 'query.title', tip: 'query.tip', icon: 'list-search', run: open, why: () => (app.cur() ? '' : app.t('app.why.nomodel')) }),
    app.ribbon.add({ id: 'query', group: 'data', big: true }),
  );
}
