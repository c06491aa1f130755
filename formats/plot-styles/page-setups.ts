/// Named ways of plotting: a paper, what of the drawing goes onto it, at which scale, through which plot styles, and over
/// how many pages. Drawings of CAD programs carry the same records. Names count without regard to case.

import type { DrawItem, DrawList, PagePoint } from '../pdf/draw-list';
import type { PlotSettings } from '../dwg/objects';

export interface PageSetup {
  name: string;
  paper: string; // key of a known paper, or empty when the size stands for itself
  w: number; // mm, the longer side
  h: number;
  orient: 'landscape' | 'portrait';
  area: (typeof AREAS)[number];
  window: Corners; // mm of the drawing, for the area "window"
  scale: number | null; // mm on paper for one of the drawing; null to fit
  center: boolean;
  ox: number; // mm from the lower left of what can be printed, when not centred
  oy: number;
  style: string; // a plot style table, or empty for the project's
  pen: number; // mm, for lines without a width
  tile: boolean; // over several pages
  overlap: number; // mm that neighbouring pages share
  skipEmpty: boolean;
}

export interface PageSetups {
  setups: PageSetup[];
  model: string; // the setup of views that are printed without a sheet, or empty
}

export type PaperSizes = Readonly<Record<string, readonly [width: number, height: number]>>; // mm
export type Corners = readonly [x0: number, y0: number, x1: number, y1: number];
export type Taken = { ok: true; store: PageSetups; setup: PageSetup } | { ok: false; error: 'bad' | 'taken' | 'many' };

export const AREAS = ['page', 'extents', 'window'] as const;
export const MAX_SETUPS = 100;
export const MARGIN = 5; // mm that printers leave
const [LEAST, MOST] = [10, 20_000]; // mm
const NAME = 64;
const PEN = 0.25; // mm

const same = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();
const mm = (value: unknown, missing = 0): number => (typeof value === 'number' && Number.isFinite(value) ? Math.round(value * 1000) / 1000 : missing);
const text = (value: unknown, most = NAME): string => (typeof value === 'string' ? value.replace(/[\s\p{Cc}]+/gu, ' ').trim().slice(0, most).trim() : '');
const fits = (size: number) => size >= LEAST && size <= MOST;

/// A setup from anything, or null. The size is its paper's where that is known.
export function cleanSetup(raw: unknown, papers: PaperSizes = {}): PageSetup | null {
  if (typeof raw !== 'object' || raw === null) return null;
  const given = raw as Record<keyof PageSetup, unknown>;
  const name = text(given.name);
  const known = typeof given.paper === 'string' && Object.hasOwn(papers, given.paper) ? papers[given.paper] : null;
  const sides = [mm(known?.[0] ?? given.w), mm(known?.[1] ?? given.h)];
  if (!name || !sides.every(fits)) return null;
  const corners = Array.isArray(given.window) ? given.window.map((each) => mm(each)) : [];
  const [x0 = 0, y0 = 0, x1 = 0, y1 = 0] = corners;
  const window: Corners = [Math.min(x0, x1), Math.min(y0, y1), Math.max(x0, x1), Math.max(y0, y1)];
  const area = AREAS.find((each) => each === given.area) ?? 'page';
  const scale = typeof given.scale === 'number' && given.scale >= 1e-6 && given.scale <= 1e6 ? given.scale : null;
  return {
    name, paper: known ? (given.paper as string) : '', w: Math.max(...sides), h: Math.min(...sides), orient: given.orient === 'portrait' ? 'portrait' : 'landscape',
    area: area === 'window' && !(window[2] > window[0] && window[3] > window[1]) ? 'page' : area, window, scale,
    center: given.center !== false, ox: mm(given.ox), oy: mm(given.oy), style: text(given.style), pen: Math.min(2.11, Math.max(0.05, mm(given.pen) || PEN)),
    tile: given.tile === true, overlap: Math.min(Math.min(...sides) / 4, Math.max(0, mm(given.overlap))), skipEmpty: given.skipEmpty === true,
  };
}

export function cleanPageSetups(raw: unknown, papers: PaperSizes = {}): PageSetups {
  const { setups, model } = (typeof raw === 'object' && raw !== null ? raw : {}) as Record<string, unknown>;
  const kept: PageSetup[] = [];
  for (const each of Array.isArray(setups) ? setups.slice(0, MAX_SETUPS) : []) {
    const setup = cleanSetup(each, papers);
    if (setup && !kept.some(({ name }) => same(name, setup.name))) kept.push(setup);
  }
  return { setups: kept, model: kept.find(({ name }) => name === model)?.name ?? '' };
}

/// Adds a setup, or puts it in the place of another one, whose use by views goes over to the new name.
export function upsertSetup(store: PageSetups, raw: unknown, replaceName = '', papers: PaperSizes = {}): Taken {
  const setup = cleanSetup(raw, papers);
  if (!setup) return { ok: false, error: 'bad' };
  const at = replaceName ? store.setups.findIndex(({ name }) => same(name, replaceName)) : -1;
  if (store.setups.some(({ name }, i) => i !== at && same(name, setup.name))) return { ok: false, error: 'taken' };
  if (at < 0 && store.setups.length >= MAX_SETUPS) return { ok: false, error: 'many' };
  const setups = at < 0 ? [...store.setups, setup] : store.setups.with(at, setup);
  return { ok: true, setup, store: { setups, model: at >= 0 && same(store.model, store.setups[at].name) ? setup.name : store.model } };
}

const numbered = (name: string, isTaken: (name: string) => boolean): string => {
  let free = name;
  for (let k = 2; isTaken(free); k++) free = `${name.slice(0, 58).trim()} (${k})`;
  return free;
};

/// The setups of another store as copies under free names. One that stands here already in all but its number is passed over.
export function copySetups(store: PageSetups, others: readonly PageSetup[], papers: PaperSizes = {}): { store: PageSetups; added: string[] } {
  const added: string[] = [];
  for (const other of others) {
    const setup = cleanSetup(other, papers);
    if (!setup || store.setups.some((each) => isCopy(each, setup))) continue;
    const taken = upsertSetup(store, { ...setup, name: numbered(setup.name, (name) => store.setups.some((each) => same(each.name, name))) }, '', papers);
    if (!taken.ok) continue;
    store = taken.store;
    added.push(taken.setup.name);
  }
  return { store, added };
}

const isCopy = (a: PageSetup, b: PageSetup): boolean =>
  (same(a.name, b.name) || same(a.name.replace(/ \(\d+\)$/, ''), b.name.slice(0, 58).trim())) && JSON.stringify({ ...a, name: '' }) === JSON.stringify({ ...b, name: '' });

/// The paper as it lies.
export const paperFor = ({ w, h, orient }: Pick<PageSetup, 'w' | 'h' | 'orient'>): readonly [width: number, height: number] => (orient === 'portrait' ? [h, w] : [w, h]);

// Drawings of CAD programs

const [CENTRED, STANDARD, MODEL] = [4, 16, 1024]; // flags
const USUAL = 0x2a0; // plot styles, line widths, viewports first
const [FIT, ONE_TO_ONE] = [0, 16]; // scale types
const PLOT_TYPE = { page: 5, extents: 1, window: 4 } as const;

export function setupToPlot(setup: PageSetup, { styleSheet = '', model = false } = {}): PlotSettings {
  const [paperWidth, paperHeight] = paperFor(setup);
  const { scale, window: [x0, y0, x1, y1] } = setup;
  const standard = scale === null || scale === 1;
  return {
    pageSetupName: setup.name, printer: 'none_device', paperSize: `${Math.round(paperWidth)} x ${Math.round(paperHeight)}`, paperWidth, paperHeight, paperUnits: 1, rotation: 0,
    margins: { left: MARGIN, bottom: MARGIN, right: MARGIN, top: MARGIN }, origin: { x: setup.center ? 0 : setup.ox, y: setup.center ? 0 : setup.oy },
    // model space has no page of its own
    plotType: model && setup.area === 'page' ? PLOT_TYPE.extents : PLOT_TYPE[setup.area], windowMin: { x: x0, y: y0 }, windowMax: { x: x1, y: y1 },
    realWorldUnits: scale && scale > 1 ? scale : 1, drawingUnits: scale && scale < 1 ? 1 / scale : 1, scaleType: scale === null ? FIT : ONE_TO_ONE, scaleFactor: scale ?? 1, styleSheet,
    flags: USUAL | (setup.center ? CENTRED : 0) | (standard ? STANDARD : 0) | (model ? MODEL : 0),
  };
}

function setupOfPlot(name: string, plot: PlotSettings, papers: PaperSizes): PageSetup | null {
  const { flags = 0, paperWidth = 0, paperHeight = 0, rotation = 0, plotType = 5, windowMin, windowMax, realWorldUnits = 1, drawingUnits = 1, scaleType, scaleFactor, origin } = plot;
  const [w, h] = rotation % 2 ? [paperHeight, paperWidth] : [paperWidth, paperHeight];
  const near = (a: number, b: number) => Math.abs(a - b) < 1;
  const paper = Object.entries(papers).find(([, [long, short]]) => near(Math.max(w, h), long) && near(Math.min(w, h), short))?.[0] ?? '';
  const fit = !!(flags & STANDARD) && scaleType === FIT;
  return cleanSetup(
    {
      name, paper, w, h, orient: h > w ? 'portrait' : 'landscape', area: plotType === PLOT_TYPE.window ? 'window' : plotType === PLOT_TYPE.page ? 'page' : 'extents',
      window: [windowMin?.x, windowMin?.y, windowMax?.x, windowMax?.y], scale: fit ? null : drawingUnits > 0 ? realWorldUnits / drawingUnits : scaleFactor,
      center: !!(flags & CENTRED), ox: origin?.x, oy: origin?.y, style: plot.styleSheet?.replace(/\.(ctb|stb)$/i, ''),
    },
    papers,
  );
}

/// The page setups of a drawing: its named ones, and those of its layouts.
export function setupsFromFile(layouts: readonly { name: string; plot: PlotSettings }[], named: readonly PlotSettings[], papers: PaperSizes): PageSetup[] {
  const found: PageSetup[] = [];
  const add = (name: string, plot: PlotSettings) => {
    const setup = text(name) && plot.paperWidth ? setupOfPlot(name, plot, papers) : null;
    if (setup && found.length < MAX_SETUPS && !found.some((each) => isCopy(each, setup))) found.push({ ...setup, name: numbered(setup.name, (free) => found.some((each) => same(each.name, free))) });
  };
  for (const plot of named) add(plot.pageSetupName ?? '', plot);
  for (const { name, plot } of layouts) add(plot.pageSetupName || name, plot);
  return found;
}

// Pages

const MOST_PAGES = 400;

/// A drawn page put onto paper through a setup: one page, or as many as it takes.
export function plotted(page: DrawList, setup: PageSetup): DrawList[] {
  const [w, h] = paperFor(setup);
  const [wide, high] = [w - 2 * MARGIN, h - 2 * MARGIN];
  const area = setup.area === 'window' ? setup.window : ((setup.area === 'extents' && extentsOf(page.items)) || ([0, 0, page.w, page.h] as const));
  const [aw, ah] = [Math.max(1e-3, area[2] - area[0]), Math.max(1e-3, area[3] - area[1])];
  // the whole of a page goes onto a paper of its size as it is: its own frame keeps the margin
  const whole = setup.area === 'page' && aw <= w + 0.5 && ah <= h + 0.5;
  const k = setup.scale ?? (setup.tile || whole ? 1 : Math.min(wide / aw, high / ah));
  const [pw, ph] = [aw * k, ah * k];
  const put = (x: number, y: number, clip: Corners): DrawList => ({ w, h, items: within(page.items, k, x - area[0] * k, y - area[1] * k, clip, [w, h], setup.pen) });
  const shown = (x: number, y: number): Corners => [Math.max(0, x), Math.max(0, y), Math.min(w, x + pw), Math.min(h, y + ph)];
  if (!setup.tile || (pw <= wide + 1e-6 && ph <= high + 1e-6) || (whole && k === 1)) {
    const [x, y] = setup.center ? [(w - pw) / 2, (h - ph) / 2] : [MARGIN + setup.ox, MARGIN + setup.oy];
    return [put(x, y, shown(x, y))];
  }
  const steps = (size: number, room: number) => Math.max(1, Math.ceil((size - setup.overlap - 1e-6) / Math.max(1, room - setup.overlap)));
  const [columns, rows] = [steps(pw, wide), steps(ph, high)];
  if (columns * rows > MOST_PAGES) return plotted(page, { ...setup, tile: false, scale: null });
  const pages: DrawList[] = [];
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      const [x, y] = [MARGIN - column * (wide - setup.overlap), h - MARGIN - ph + row * (high - setup.overlap)];
      const [x0, y0, x1, y1] = shown(x, y);
      const made = put(x, y, [Math.max(MARGIN, x0), Math.max(MARGIN, y0), Math.min(w - MARGIN, x1), Math.min(h - MARGIN, y1)]);
      if (!setup.skipEmpty || made.items.some(isInk)) pages.push(made);
    }
  }
  return pages;
}

const isInk = (item: DrawItem) => item.t !== 'fill' || !!item.color || (item.g ?? 0) < 1;

/// Items moved and sized. What lies outside the clip is left out, and what reaches out of it ends there under white.
function within(items: readonly DrawItem[], k: number, dx: number, dy: number, [x0, y0, x1, y1]: Corners, [w, h]: readonly [number, number], pen: number): DrawItem[] {
  const to = ([x, y]: PagePoint): PagePoint => [x * k + dx, y * k + dy];
  let over = false;
  const kept = items.flatMap((item): DrawItem[] => {
    const box = boxOf(item);
    if (!box) return [];
    const [[left, bottom], [right, top]] = [to([box[0], box[1]]), to([box[2], box[3]])];
    if (right < x0 || left > x1 || top < y0 || bottom > y1) return [];
    over ||= left < x0 || right > x1 || bottom < y0 || top > y1;
    if (item.t === 'line') return [{ ...item, pts: item.pts.map(to), w: (item.w || pen) * Math.min(1, k), ...(item.dash && { dash: item.dash.map((length) => length * k) }) }];
    if (item.t === 'fill') return [{ ...item, polys: item.polys.map((ring) => ring.map(to)) }];
    if (item.t === 'text') return [{ ...item, x: item.x * k + dx, y: item.y * k + dy, size: item.size * k, ...(item.halo && { halo: item.halo * k }) }];
    const [a, b, c] = item.corners;
    const clip = item.clip && ([...to([item.clip[0], item.clip[1]]), ...to([item.clip[2], item.clip[3]])] as unknown as Corners);
    return [{ ...item, corners: [to(a), to(b), to(c)], ...(clip && { clip }) }];
  });
  const white = ([left, bottom, right, top]: Corners): DrawItem[] =>
    right - left > 1e-6 && top - bottom > 1e-6 ? [{ t: 'fill', g: 1, polys: [[[left, bottom], [right, bottom], [right, top], [left, top]]] }] : [];
  return over ? [...kept, ...white([0, 0, w, y0]), ...white([0, y1, w, h]), ...white([0, y0, x0, y1]), ...white([x1, y0, w, y1])] : kept;
}

/// The box of an item; a text's is roughly that of its letters.
function boxOf(item: DrawItem): Corners | null {
  if (item.t === 'text') {
    const size = item.size * (25.4 / 72);
    const run = item.s.length * size * 0.6;
    const from = { left: 0, center: -run / 2, right: -run }[item.align ?? 'center'];
    const [c, s] = [Math.cos(item.rot ?? 0), Math.sin(item.rot ?? 0)];
    return around([[from, 0], [from + run, 0], [from, size], [from + run, size]].map(([x, y]) => [item.x + x * c - y * s, item.y + x * s + y * c]));
  }
  if (item.t === 'image') {
    const [a, b, c] = item.corners;
    return item.clip ?? around([a, b, c, [b[0] + c[0] - a[0], b[1] + c[1] - a[1]]]);
  }
  return around(item.t === 'line' ? item.pts : item.polys.flat());
}

function around(points: readonly PagePoint[]): Corners | null {
  let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x, y] of points) [x0, y0, x1, y1] = [Math.min(x0, x), Math.min(y0, y), Math.max(x1, x), Math.max(y1, y)];
  return x0 <= x1 ? [x0, y0, x1, y1] : null;
}

const extentsOf = (items: readonly DrawItem[]): Corners | null => around(items.filter(isInk).flatMap((item): PagePoint[] => { const box = boxOf(item); return box ? [[box[0], box[1]], [box[2], box[3]]] : []; }));
