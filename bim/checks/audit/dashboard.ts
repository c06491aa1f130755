/// A handful of figures about a model, kept as named snapshots in it, so that people see where it is heading, and held
/// against targets.

import { csvText } from '../../../base/csv';
import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import { listOf, parsed, recordOf } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';

/**
 * Keeps snapshots of a model's figures and the targets for them as one JSON text in a property set
 * of the project, and puts figures into words, a small chart and CSV. Reading and writing both go
 * through cleanSnapshots() and cleanTargets(), so the same limits hold on either side. storeOp()
 * replaces the whole record, so a caller reads the store, changes it and hands all of it back.
 * Figures, snapshots and targets are joined by figure id alone. Null means that a value isn't
 * known, and no step turns it into 0.
 */
export interface Figure {
  id: string;
  label: string; // text key
  vars?: Record<string, string>;
  unit?: 'm2' | 'bytes';
  value: number | null;
}

export interface Snapshot {
  at: string;
  name: string;
  figures: { id: string; value: number | null }[];
}

export interface Target {
  /**
   * "max" is a ceiling and "min" a floor; a value that equals the target meets it either way.
   */
  op: 'max' | 'min';
  value: number;
}

export interface DashboardStore {
  version: 1;
  snapshots: Snapshot[]; // oldest first
  targets: Record<string, Target>; // by figure
}

const PSET = 'Orvane_Dashboard';
const LIMITS = { name: 80, snapshots: 100, targets: 100 };

/**
 * NaN and the infinities become null here, as JSON has no way to write them. A number given as
 * text, such as "5", is null as well.
 */
const numberOr = (value: unknown): number | null => (typeof value === 'number' && Number.isFinite(value) ? value : null);

/**
 * An entry without a list of figures is dropped, and so is a figure without an id, but a figure
 * with an unusable value stays as null to mark the gap. The cut is made from the end, so of 103
 * snapshots the three oldest go.
 */
export const cleanSnapshots = (value: unknown): Snapshot[] =>
  listOf(value)
    .map(recordOf)
    .filter(({ figures }) => Array.isArray(figures))
    .map(({ at, name, figures }) => ({
      at: typeof at === 'string' ? at.slice(0, 40) : '',
      name: typeof name === 'string' ? name.slice(0, LIMITS.name) : '',
      figures: listOf(figures).map(recordOf).flatMap(({ id, value: each }) => (typeof id === 'string' && id ? [{ id, value: numberOr(each) }] : [])),
    }))
    .slice(-LIMITS.snapshots);

/**
 * Unlike a figure, a target without a finite number or a known direction is dropped altogether,
 * since nothing could be held against it.
 */
export const cleanTargets = (value: unknown): Record<string, Target> =>
  Object.fromEntries(
    Object.entries(recordOf(value)).slice(0, LIMITS.targets).flatMap(([id, given]): [string, Target][] => {
      const { op: how, value: each } = recordOf(given);
      const number = numberOr(each);
      return (how === 'max' || how === 'min') && number !== null ? [[id, { op: how, value: number }]] : [];
    }),
  );

/**
 * No project, no property set and a Record that isn't text all give '', which both callers take as
 * nothing stored yet.
 */
const storedText = (w: ModelWriter): string => {
  const [project] = w.index.ofType('IFCPROJECT');
  const text = project === undefined ? null : w.readPset(project, PSET)?.Record;
  return typeof text === 'string' ? text : '';
};

/// Fails on a damaged record, so that the person hears of it.
export function readStore(w: ModelWriter): DashboardStore {
  const text = storedText(w);
  const given = text ? recordOf(JSON.parse(text)) : {};
  return { version: 1, snapshots: cleanSnapshots(given.snapshots), targets: cleanTargets(given.targets) };
}

export const storeOp = (store: DashboardStore) =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) return refuse('views.err.noproject');
    const text = storedText(w);
    // A text that is there but doesn't carry version 1 must not be overwritten. Nothing is
    // returned here, so it is the throw inside refuse() that stops the write.
    if (text && recordOf(parsed(text)).version !== 1) refuse('dash.foreign');
    w.upsertPset(project, PSET, [['Record', 'IFCTEXT', JSON.stringify({ version: 1, snapshots: cleanSnapshots(store.snapshots), targets: cleanTargets(store.targets) })]]);
    return { id: project, ids: [] };
  });

export type Judged = Target & { id: string; now: number | null; met: boolean | null };

export const judge = (figures: readonly Figure[], targets: Readonly<Record<string, Target>>): Judged[] =>
  Object.entries(targets).map(([id, { op: how, value }]) => {
    // A target whose figure is absent and one whose figure has no value look the same: now and met
    // are both null, neither met nor missed.
    const now = figures.find((figure) => figure.id === id)?.value ?? null;
    return { id, op: how, value, now, met: now === null ? null : how === 'max' ? now <= value : now >= value };
  });

// ---- in words

const two = (value: number): string => String(Math.round(value * 100) / 100);

/**
 * Only areas and sizes are rounded; a figure without a unit is printed as it stands. For sizes
 * 1000 gives "1000 B" and 1536 gives "1.5 KB".
 */
export function fmtValue(value: number | null, unit?: Figure['unit'], { imperial = false } = {}): string {
  if (value === null) return '–';
  if (unit === 'm2') return imperial ? `${two(value * 10.7639104)} ft²` : `${two(value)} m²`;
  if (unit !== 'bytes') return String(value);
  return value >= 1_048_576 ? `${two(value / 1_048_576)} MB` : value >= 1024 ? `${two(value / 1024)} KB` : `${value} B`;
}

/**
 * The sign is set apart and the size formatted without it, because fmtValue() chooses KB and MB by
 * comparing upwards: -2048 bytes gives "−2 KB", where the raw number would stay in bytes.
 */
export const fmtDelta = (difference: number | null, unit?: Figure['unit'], options = {}): string =>
  difference === null ? '–' : difference === 0 ? '0' : `${difference > 0 ? '+' : '−'}${fmtValue(Math.abs(difference), unit, options)}`;

/// A small line over the snapshots; a missing value breaks it.
export function trendSvg(values: readonly (number | null)[], { w = 120, h = 28 } = {}): string {
  const frame = (inner: string) => `<svg width="${w}" height="${h}" viewBox="0 0 ${w} ${h}" role="img" aria-hidden="true">${inner}</svg>`;
  const known = values.filter((value) => value !== null);
  if (!known.length) return frame('');
  const [lo, hi] = [Math.min(...known), Math.max(...known)];
  const n = Math.max(1, values.length - 1);
  // The margin of 3 leaves room for dots of radius 2.5 at the edges. A single value sits in the
  // middle, at 60 of 120.
  const x = (at: number) => (values.length === 1 ? 3 + (w - 6) / 2 : 3 + (at / n) * (w - 6));
  // Equal values have no range to divide by and are drawn at half height. Otherwise y runs
  // downwards: at a height of 28 the highest value lies at 3 and the lowest at 25.
  const y = (value: number) => (lo === hi ? h / 2 : h - 3 - ((value - lo) / (hi - lo)) * (h - 6));
  const points = values.map((value, at) => (value === null ? null : [x(at).toFixed(1), y(value).toFixed(1)]));
  // A point starts a new stroke if it is the first or follows a gap. The values 4, null, 6 give
  // two moves and no line, so only the dots show them.
  const path = points.flatMap((point, at) => (point ? [`${at && points[at - 1] ? 'L' : 'M'}${point.join(' ')}`] : [])).join('');
  const dots = points.flatMap((point) => (point ? [`<circle cx="${point[0]}" cy="${point[1]}" r="2.5" fill="currentColor"/>`] : [])).join('');
  return frame(`<path d="${path}" fill="none" stroke="currentColor" stroke-width="1.5"/>${dots}`);
}

export type Say = (key: string, values?: Record<string, unknown>) => string;

export const figureName = ({ label, vars = {} }: Pick<Figure, 'label' | 'vars'>, t: Say): string => t(label, { ...vars, ...(vars.set ? { set: t(`audit.set.${vars.set}`) } : {}) });

export function dashboardCsv({ figures, snapshots }: { figures: readonly Figure[]; snapshots: readonly Snapshot[] }, t: Say): string {
  // Today's figures come first, followed by ids that only snapshots know; those keep a row, under
  // the bare id instead of a name.
  const ids = [...new Set([...figures.map(({ id }) => id), ...snapshots.flatMap((each) => each.figures.map(({ id }) => id))])];
  return csvText([
    [t('dash.col.figure'), t('dash.col.unit'), t('dash.col.now'), ...snapshots.map(({ name, at }) => `${name} (${at.slice(0, 10)})`)],
    ...ids.map((id) => {
      const figure = figures.find((each) => each.id === id);
      // A missing value leaves its cell empty, so that it can't be read as a measured 0.
      return [figure ? figureName(figure, t) : id, figure?.unit ?? '', figure?.value ?? '', ...snapshots.map((each) => each.figures.find((one) => one.id === id)?.value ?? '')];
    }),
  ]);
}
