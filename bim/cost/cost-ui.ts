/// The Costs panel: the bill of the open model, its months, the price table and saved versions of the plan.

import { dispose, type Dispose } from '../../base/dispose';
import { writeXlsx } from '../../formats/xlsx/write';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { formatLocale } from '../../shell/texts/i18n';
import { soon } from '../../shell/workspace/soon';
import { commit } from '../core/commit';
import type { HalvynContext, ModelEntry } from '../core/state';
import { watchSight } from '../core/watch-sight';
import { writerOf } from '../core/writer-of';
import { nextTurn } from '../ifc/api';
import { readyIndex } from '../inspect/index/entry-index';
import type { MatchedTask } from '../planning/matching';
import { matchedTasks, onSchedule } from '../planning/session';
import { type MeasuredElement, readElements } from '../quantities/measured/elements';
import { billSheet, createBill } from './bill-ui';
import { calcCost, type CostResult } from './calc';
import { createLifetime } from './lifetime/lifetime-ui';
import { createMonths, monthsSheet } from './months-ui';
import { createPrices } from './prices-ui';
import { type CostChanges, costPlan, setCostSettings } from './settings';
import { createVersions } from './versions-ui';
import './cost.css';

const [saveIcon, importIcon, exportIcon] = iconNames('file-spreadsheet', 'file-import', 'file-export');
const VIEWS = ['bill', 'months', 'lifetime', 'prices', 'versions'] as const;
type View = (typeof VIEWS)[number];
const CURRENCIES = ['EUR', 'USD', 'GBP', 'CHF', 'CAD', 'AUD', 'SEK', 'NOK', 'DKK', 'PLN', 'CZK', 'JPY', 'CNY', 'INR', 'BRL', 'AED'];

/// All that the views show, worked out once for each state of the model.
export interface CostNow {
  /**
   * The model these figures belong to. Views get the whole set at once, so plan, tasks and result
   * stem from the same reading.
   */
  entry: ModelEntry;
  plan: ReturnType<typeof costPlan>;
  tasks: MatchedTask[];
  items: MeasuredElement[];
  result: CostResult;
}

export interface CostView {
  app: HalvynContext;
  now(): CostNow | null;
  money(cents: number | null): string;
  save(changes: CostChanges, label: string): Promise<boolean>;
  show(view: View): void;
  draw(): void;
}

export interface CostPart {
  element: HTMLElement;
  draw(now: CostNow): void;
}

export function createCostPanel(app: HalvynContext): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t } = app;
  let now: CostNow | null = null;
  let view: View = 'bill';
  // The last measured elements, kept with the model and state they were read from, so that a
  // change of price or date needn't measure again.
  let items: { at: string; entry: ModelEntry; list: MeasuredElement[] } | null = null;

  const read = async () => {
    const entry = app.cur();
    if (!entry) return void (now = null);
    await readyIndex(entry);
    // Another model may have become current during the wait. Its figures must not be overwritten
    // by those of the one before, so this reading ends here.
    if (entry !== app.cur()) return;
    const { api, mid } = entry.ifc;
    // The state of the model as text: the file's version and the number of triangle ids in its
    // batches. If either differs, the elements are read anew.
    const at = `${api.file(mid).version} ${entry.model.batches.reduce((sum, { triIds }) => sum + triIds.length, 0)}`;
    if (items?.entry !== entry || items.at !== at) items = { at, entry, list: readElements({ api, mid, model: entry.model }) };
    const plan = costPlan(writerOf(entry));
    const tasks = matchedTasks(entry);
    const { rows, profile, time, fixed } = plan;
    // The price calculation runs on every reading, even when the elements are reused. keyBase has
    // to be the model's own, or the tasks would not find their elements.
    now = { entry, plan, tasks, items: items.list, result: calcCost(items.list, rows, tasks, { keyBase: entry.model.keyBase, profile, time, fixed, per: 'month' }) };
  };

  const number = new Intl.NumberFormat(formatLocale(), { minimumFractionDigits: 2, maximumFractionDigits: 2 });
  const shared: CostView = {
    app,
    now: () => now,
    // A dash tells what has no price from what costs 0.
    money: (cents) => (cents === null ? '–' : number.format(cents / 100)),
    // Resolves to false when the change was refused, after the reason was shown in the status, so
    // a view can tell whether its input was taken.
    async save(changes, label) {
      const { problem } = await commit(app, setCostSettings(changes), { label: t(label), verb: 'model.verb.changed' });
      if (problem) app.status(problem, true);
      return !problem;
    },
    show(next) {
      view = next;
      draw();
    },
    // Wrapped in a function because draw is declared further down: naming it here directly would
    // fail while the panel is being created.
    draw: () => draw(),
  };
  // The views are made once and kept; switching swaps their elements without building them again.
  const parts: Record<View, CostPart> = { bill: createBill(shared), months: createMonths(shared), lifetime: createLifetime(shared), prices: createPrices(shared), versions: createVersions(shared) };
  const tabs = VIEWS.map((each) => h('button', { type: 'button', 'aria-pressed': 'false', onclick: () => shared.show(each) }, t(`cost5d.view.${each}`)));
  const currency = h('select', { class: 'select small', 'aria-label': t('cost5d.currency'), 'data-tip': t('cost5d.currency') });
  currency.onchange = () => void shared.save({ currency: currency.value }, 'cost5d.undo.currency');
  const place = h('div', { class: 'cost' });
  const tool = (symbol: string, label: string, run: () => unknown) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': t(label), 'data-tip': t(label), onclick: () => void run() }, icon(symbol, 'small'));

  const workbook = async () => {
    if (!now) return;
    const { entry, plan } = now;
    // Without tasks there is nothing to lay out by month, so the workbook has the bill alone.
    const sheets = [billSheet(shared, now), ...(now.tasks.length ? [monthsSheet(shared, now)] : [])];
    const name = `${entry.name.replace(/\.ifc$/i, '')} ${t('cost5d.file')}.xlsx`;
    const saved = await app.host.download(await writeXlsx({ title: t('cost5d.title'), sheets }, nextTurn), name, 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet');
    // Nothing is reported when the download gives back no name.
    if (saved) app.status(t('cost5d.saved', { name: saved, currency: plan.shownIn }), false, true);
  };

  const draw = () => {
    tabs.forEach((tab, at) => tab.setAttribute('aria-pressed', String(VIEWS[at] === view)));
    const shownIn = now?.plan.shownIn ?? '';
    // The plan's own currency comes first, even one that the list lacks; the set drops its second
    // mention and the filter the empty one when no model is open.
    currency.replaceChildren(...[...new Set([shownIn, ...CURRENCIES])].filter(Boolean).map((code) => h('option', { value: code, selected: code === shownIn }, code)));
    if (!now) return place.replaceChildren();
    parts[view].draw(now);
    // Replaced only when the view changed, so a redraw leaves the shown element in the page, with
    // its focus and scroll position.
    if (place.firstChild !== parts[view].element) place.replaceChildren(parts[view].element);
  };
  const refresh = soon(() => {
    // A hidden panel reads nothing. The same refresh is handed to watchSight below, beside the
    // events for the active model, edits and the schedule.
    if (place.checkVisibility()) void read().then(draw);
  });
  return {
    element: place,
    actions: [
      h('div', { class: 'segments cost-views' }, tabs),
      currency,
      tool(importIcon, 'cost5d.pl.open', async () => (await import('./price-list-ui')).importPrices(shared)),
      tool(exportIcon, 'cost5d.ifc.export', async () => (await import('./plan-file-ui')).exportPlan(shared)),
      tool(saveIcon, 'cost5d.workbook', () => app.guard(workbook)),
    ],
    dispose: dispose(app.on('active', refresh), app.on('edit', refresh), onSchedule(refresh), watchSight(place, refresh)),
  };
}
