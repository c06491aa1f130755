/// The results as a table for spreadsheets and as a page to print.

import { csvCell } from '../../../base/csv';
import type { Result } from './calc';
import { curves, type Curves } from './devices';
import type { HarmonicStudy } from './harmonics';
import { diagram, escaped, pairChart, picture } from './picture';
import { REQUIREMENTS } from './requirements';

/**
 * Looks up the wording for a key and fills in the given values.
 */
export type Words = (key: string, values?: Record<string, unknown>) => string;

/**
 * The headings are built from these names while tableRows places its cells by position, so a new
 * column needs a cell at the same place there and a wording under `lowvolt.col.`.
 */
export const COLUMNS = ['board', 'number', 'name', 'poles', 'ib', 'in', 'size', 'length', 'iz', 'drop', 'droptotal', 'ikmax', 'ikmin', 'trip', 'limit', 'selectivity', 'status'] as const;
/**
 * Pairs past the twelfth get no chart; the table of circuits isn't shortened by this.
 */
const MOST_CHARTS = 12;

/**
 * Null, NaN and infinite values give an empty cell, so callers can pass on a failed lookup as it
 * is. A real zero still prints, as 0.0.
 */
const n = (value: number | null | undefined, digits = 1): string => (typeof value === 'number' && Number.isFinite(value) ? value.toFixed(digits) : '');

export function tableRows({ circuits, boards }: Result, t: Words): string[][] {
  const names = new Map(boards.map(({ id, tag, name }) => [id, tag || name]));
  return circuits.map((row) => {
    const { tTrip, selectivity, mm2 } = row;
    // Null leaves the cell empty and Infinity is worded as never. Infinity has to be caught before
    // n(), which would turn it into an empty cell.
    const trip = tTrip === null ? '' : tTrip === Infinity ? t('lowvolt.r.never') : n(tTrip, 2) + (row.byRcd ? ` ${t('lowvolt.r.rcd')}` : '');
    // The star on a picked size, as in "2.50 *", belongs to the note under `lowvolt.r.pickednote`
    // that both reports print below this table. A null iz gets a wording of its own, since an
    // empty cell wouldn't say that nothing was checked.
    return [
      names.get(row.board) ?? '', row.number, row.name, String(row.poles), n(row.ib), n(row.in),
      mm2 ? n(mm2, 2) + (row.picked ? ' *' : '') : '', n(row.lengthM), row.iz === null ? t('lowvolt.r.unchecked') : n(row.iz), n(row.dropPct, 2), n(row.dropTotalPct, 2),
      n(row.ikMaxBoard, 0), n(row.ik1Min, 0), trip, n(row.tLimit, 2),
      selectivity ? t(`lowvolt.sel.${selectivity.verdict}`) + (selectivity.limitA ? ` ${n(selectivity.limitA, 0)} A` : '') : '',
      t(`lowvolt.status.${row.status}`),
    ];
  });
}

const ARC = ['lowvolt.col.board', 'lowvolt.arc.ibf', 'lowvolt.arc.ia', 'lowvolt.arc.time', 'lowvolt.arc.cal', 'lowvolt.arc.boundary'];
/**
 * The cells follow the order of ARC. The fault current is divided by 1000 to stand beside iaKA, so
 * 10 000 prints as 10.00; a board that isn't found gives NaN and with it an empty cell.
 */
const arcRows = ({ arc, boards }: Result) => arc.map(({ board, name, iaKA, timeS, cal, boundaryMm }) => [name, n((boards.find(({ id }) => id === board)?.ikMax ?? NaN) / 1000, 2), n(iaKA, 2), n(timeS, 3), n(cal, 2), n(boundaryMm, 0)]);
/**
 * Shows the project's own value where there is one. A new requirement turns up in both reports by
 * itself but needs a wording under `lowvolt.set.`.
 */
const limitRows = ({ project: { settings } }: Result, t: Words) => REQUIREMENTS.map(({ key, value, unit, cite, reading }) => [t(`lowvolt.set.${key}`), String(settings[key] ?? value), unit, cite, t(`lowvolt.read.${reading}`)]);

export function reportCsv(result: Result, t: Words): string {
  const rows = [
    [t('lowvolt.notice')], [],
    COLUMNS.map((column) => t(`lowvolt.col.${column}`)), ...tableRows(result, t), [],
    [t('lowvolt.r.pickednote')], [],
    [t('lowvolt.arc.title')], ARC.map((key) => t(key)), ...arcRows(result), [t('lowvolt.arc.note')], [],
    [t('lowvolt.req.title')], ...limitRows(result, t),
  ];
  // An empty row joins to a blank line, which parts the tables. Names pass through csvCell as
  // well, so "=1+1" gets an apostrophe in front and a spreadsheet shows it as text.
  return rows.map((row) => `${row.map((cell) => csvCell(cell)).join(',')}\n`).join('');
}

/// The device above a circuit's own.
export function upperOf({ circuits, boards, project: { source } }: Result, board: string): Curves | null {
  const feeder = boards.find(({ id }) => id === board)?.feeder;
  // A board with a feeder doesn't fall back to the source: a feeder that is missing or has no
  // device gives null.
  if (feeder) return circuits.find(({ id }) => id === feeder)?.device ?? null;
  // The source's device is still a plain record here, while a circuit's device already has its
  // curves.
  return source.device && curves(source.device);
}

/**
 * Takes a function so that the drawing runs inside the try. The empty string after a failure then
 * also drops the heading or caption around it.
 */
const safely = (make: () => string): string => {
  try {
    return make();
  } catch {
    return ''; // the rest of the page is worth having
  }
};

export function reportHtml(result: Result, t: Words, { harmonics, pack }: { harmonics: HarmonicStudy; pack: string }): string {
  const table = (head: string[], rows: string[][]) => `<table><thead><tr>${head.map((cell) => `<th>${escaped(cell)}</th>`).join('')}</tr></thead><tbody>${rows.map((row) => `<tr>${row.map((cell) => `<td>${escaped(cell)}</td>`).join('')}</tr>`).join('')}</tbody></table>`;
  // The body goes in as markup, so any text in it must be escaped beforehand, as table() does with
  // its cells. An empty body leaves out the section with its title.
  const part = (title: string, body: string) => (body ? `<section><h2>${escaped(title)}</h2>${body}</section>` : '');
  const charts = result.pairs.slice(0, MOST_CHARTS).map(({ down, downName, upName }) => {
    // The pair names the lower circuit only by id; its row leads to the board, and from there
    // upperOf finds the device above. The row is first read inside safely, so a pair without one
    // would lose only its figure.
    const row = result.circuits.find(({ id }) => id === down)!;
    const chart = safely(() => pairChart(result, row, upperOf(result, row.board), upName, t));
    return chart && `<figure><figcaption>${escaped(`${downName} / ${upName}`)}</figcaption>${chart}</figure>`;
  });
  // Circuits and boards share one table of seven columns, and each kind leaves blank what it
  // doesn't have. Distortion comes as a fraction: 0.5 prints as 50.0, and a voltage distortion of
  // 0.00088 as 0.09, which is why that column has two digits.
  const bent = [...harmonics.circuits.map(({ name, i1, thd, rms, neutral, k }) => [name, n(i1), n(thd * 100), n(rms), n(neutral), n(k), '']), ...harmonics.boards.map(({ name, thdI, thdV, k }) => [name, '', n(thdI * 100), '', '', n(k), n(thdV * 100, 2)])];
  return `<!doctype html>
<html lang="en"><head><meta charset="utf-8"><title>${escaped(t('lowvolt.name'))}</title><style>
body { margin: 2rem; color: #222; font: 12px/1.5 system-ui, sans-serif }
h1 { font-size: 20px } h2 { margin-top: 2em; font-size: 14px }
table { width: 100%; border-collapse: collapse } th, td { padding: 3px 6px; border-bottom: 1px solid #ccc; text-align: left; font-variant-numeric: tabular-nums }
figure { display: inline-block; width: 320px; margin: 0 12px 12px 0; break-inside: avoid } svg { display: block; width: 100%; max-height: 600px }
@page { size: A4 landscape; margin: 12mm }
</style></head><body>
<h1>${escaped(t('lowvolt.name'))}</h1><p>${escaped(t('lowvolt.notice'))}${pack ? ` ${escaped(t('lowvolt.r.pack', { name: pack }))}` : ''}</p>
${part(t('lowvolt.s.diagram'), safely(() => picture(diagram(result, { ik: t('lowvolt.w.ik'), ikmin: t('lowvolt.w.ikmin') }), t('lowvolt.s.diagram'))))}
${part(t('lowvolt.s.circuits'), `${table(COLUMNS.map((column) => t(`lowvolt.col.${column}`)), tableRows(result, t))}<p>${escaped(t('lowvolt.r.pickednote'))}</p>`)}
${part(t('lowvolt.s.curves'), charts.join(''))}
${part(t('lowvolt.arc.title'), `${table(ARC.map((key) => t(key)), arcRows(result))}<p>${escaped(t('lowvolt.arc.note'))}</p>`)}
${part(t('lowvolt.s.harmonics'), bent.length ? table(['name', 'i1', 'thdi', 'rms', 'neutral', 'k', 'thdv'].map((key) => t(`lowvolt.h.${key}`)), bent) : '')}
${part(t('lowvolt.req.title'), table(['what', 'value', 'unit', 'cite', 'reading'].map((key) => t(`lowvolt.req.${key}`)), limitRows(result, t)))}
</body></html>`;
}

declare global {
  /// Pages that add-ons offer to a binder of documents.
  var wjBinderPages: { id: string; title: string; html(): string }[] | undefined;
}

/**
 * Does nothing where there is no dispatchEvent. The event carries no details, so a listener has to
 * read wjBinderPages again.
 */
const told = () => void globalThis.dispatchEvent?.(new Event('wj-binder-pages'));

/// A later page takes the place of an earlier one with its id. What comes back takes the page away.
export function offerBinderPage(page: NonNullable<typeof globalThis.wjBinderPages>[number]): () => void {
  const pages = (globalThis.wjBinderPages ??= []);
  const before = pages.findIndex(({ id }) => id === page.id);
  // The new page goes to the end of the list and doesn't take over the old one's position.
  if (before >= 0) pages.splice(before, 1);
  pages.push(page);
  told();
  return () => {
    // Searches for the page object and not its id: once a later page has taken the id, the earlier
    // caller finds nothing here and leaves the newer page alone.
    const at = pages.indexOf(page);
    if (at >= 0) pages.splice(at, 1);
    told();
  };
}
