/// Boards made several to a panel: copies in columns and rows, rails to hold them by, and a way to break them apart,
/// which is milled slots with perforated tabs or scored lines.

import { grow, intersect, sizeOf, subtract, union } from '../geometry/areas';
import { add, along, anticlockwise, areaOf, boxCorners, boxOf, distance, edgesOf, rodPolygon, sub, type Point } from '../geometry/plane';
import { Board } from '../board/board';
import { isEmpty, type CodeProblem } from '../checks/clean';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import type { ArtLayer, Feature } from './artwork';
import { writeLayers, type FileOptions, type FileSet } from './gerber';

export const PANEL_DEFAULTS = {
  cols: 2,
  rows: 2,
  gap: 2,
  rail: 5,
  rails: 'tb' as 'none' | 'tb' | 'lr' | 'all',
  method: 'tabs' as 'tabs' | 'score',
  tabWidth: 3,
  tabsPerEdge: 2,
  biteDrill: 0.5,
  bitePitch: 0.8,
  slot: 2,
  toolingDrill: 3,
  fiducial: 1,
  maxW: 0, // 0 for any
  maxH: 0,
};
export type PanelOptions = typeof PANEL_DEFAULTS;

const RANGES: Partial<Record<keyof PanelOptions, [low: number, high: number]>> = {
  cols: [1, 50], rows: [1, 50], gap: [0, 50], rail: [0, 50], tabWidth: [0.5, 20], tabsPerEdge: [1, 8], biteDrill: [0, 3], bitePitch: [0.2, 5],
  slot: [0.5, 6], toolingDrill: [0, 10], fiducial: [0, 5], maxW: [0, 2000], maxH: [0, 2000],
};
const COUNTS = ['cols', 'rows', 'tabsPerEdge'];

export function cleanPanel(input: unknown): { opts: PanelOptions; problems: CodeProblem[] } {
  const raw = (typeof input === 'object' && input !== null ? input : {}) as Record<string, unknown>;
  const problems: CodeProblem[] = [];
  const numbers: Record<string, number> = {};
  for (const [key, [low, high]] of Object.entries(RANGES)) {
    const value = raw[key];
    if (isEmpty(value)) continue;
    const read = typeof value === 'number' || typeof value === 'string' ? Number(value) : NaN;
    if (read >= low && read <= high) numbers[key] = COUNTS.includes(key) ? Math.round(read) : read;
    else problems.push({ code: 'panel.value', key });
  }
  const method = (['tabs', 'score'] as const).find((known) => known === raw.method);
  const rails = (['none', 'tb', 'lr', 'all'] as const).find((known) => known === raw.rails);
  return { opts: { ...PANEL_DEFAULTS, ...numbers, ...(method && { method }), ...(rails && { rails }) }, problems };
}

/// The space between copies, and what a rail takes on each side.
function spacing({ gap, slot, rail, rails, method }: PanelOptions) {
  const between = method === 'score' ? 0 : Math.max(gap, slot);
  return { between, aside: rails === 'lr' || rails === 'all' ? rail + between : 0, above: rails === 'tb' || rails === 'all' ? rail + between : 0 };
}

/// How many copies fit; never more than a panel may have.
export function fitPanel(board: Board, maxW: number, maxH: number, options: unknown = {}): { cols: number; rows: number; count: number } {
  const { between, aside, above } = spacing(cleanPanel(options).opts);
  const [x0, y0, x1, y1] = board.extent();
  const fit = (room: number, each: number, side: number, most: number) => Math.min(most, Math.max(0, Math.floor((room - 2 * side + between) / (each + between) + 1e-9)));
  const [cols, rows] = [fit(maxW, x1 - x0, aside, RANGES.cols![1]), fit(maxH, y1 - y0, above, RANGES.rows![1])];
  return { cols, rows, count: cols * rows };
}

export interface Panel {
  instances: { outline: Point[] }[];
  scores: [Point, Point][];
  routes: Point[][]; // the middle lines of milled slots
  opts: PanelOptions;
  panel: Board;
  problems: Problem[];
}

export function makePanel(board: Board, options: unknown = {}): Panel {
  const { opts } = cleanPanel(options);
  const { between, aside, above } = spacing(opts);
  const [x0, y0, x1, y1] = board.extent();
  const [w, h] = [x1 - x0, y1 - y0];
  const size: Point = [2 * aside + opts.cols * (w + between) - between, 2 * above + opts.rows * (h + between) - between];
  const places = Array.from({ length: opts.cols * opts.rows }, (_, i): Point => [
    aside + (i % opts.cols) * (w + between) - x0,
    above + Math.floor(i / opts.cols) * (h + between) - y0,
  ]);

  const panel = new Board({ name: `${board.name}-panel`, outline: boxCorners([0, 0, ...size]), copper: board.copper, thickness: board.thickness, rules: board.rules });
  places.forEach((at, i) => copyTo(panel, board, at, i + 1));
  const instances = places.map((at) => ({ outline: board.outline.map((p) => add(p, at)) }));
  const result: Panel = { instances, scores: [], routes: [], opts, panel, problems: [] };
  if (opts.method === 'score') result.scores = scoreLines(opts, [w, h], [aside, above], size);
  else breakaway(result, size);
  addRailMarks(result, size);
  return result;
}

/// Everything on the board once more, moved. References get the copy's number, since each may be there once.
function copyTo(panel: Board, board: Board, by: Point, copy: number): void {
  const moved = (points: readonly Point[]) => points.map((p) => add(p, by));
  const shift = <T extends { x: number; y: number }>(list: readonly T[]) => list.map((each): T => ({ ...each, x: each.x + by[0], y: each.y + by[1] }));
  panel.parts.push(...shift(board.parts).map((part) => ({ ...part, ref: `${copy}-${part.ref}`, label: part.label ?? part.ref })));
  panel.tracks.push(...board.tracks.map((track) => ({ ...track, pts: moved(track.pts) })));
  panel.vias.push(...shift(board.vias));
  panel.holes.push(...shift(board.holes));
  panel.keepouts.push(...board.keepouts.map((keepout) => ({ ...keepout, id: `${copy}-${keepout.id}`, poly: moved(keepout.poly) })));
  panel.cutouts.push(...board.cutouts.map(moved));
  for (const net of board.nets) panel.nets.add(net);
  // a zone drawn beyond the board's edge must not reach the rails
  const inner = grow(union([board.outline]), -board.rules.edgeClearance, true);
  for (const zone of board.zones) for (const { outer } of intersect(union([zone.poly]), inner)) panel.zones.push({ ...zone, poly: moved(outer) });
}

/// Lines right across the panel along every edge that a board shares with another or with a rail.
function scoreLines({ cols, rows }: PanelOptions, [w, h]: Point, [aside, above]: Point, [width, height]: Point): [Point, Point][] {
  const inner = (count: number, each: number, start: number, end: number) => Array.from({ length: count + 1 }, (_, i) => start + i * each).filter((at) => at > 1e-6 && at < end - 1e-6);
  return [
    ...inner(cols, w, aside, width).map((x): [Point, Point] => [[x, 0], [x, height]]),
    ...inner(rows, h, above, height).map((y): [Point, Point] => [[0, y], [width, y]]),
  ];
}

/// Mills slots around every board but for its tabs, and drills a row of holes into each tab.
function breakaway(result: Panel, [width, height]: Point): void {
  const { instances, opts, panel, routes } = result;
  const { slot, tabWidth, biteDrill, bitePitch } = opts;
  const known = new Set<string>();
  const inside = ([x, y]: Point) => x > 1e-6 && y > 1e-6 && x < width - 1e-6 && y < height - 1e-6;
  for (const { outline } of instances) {
    const tabs = tabPlaces(outline, opts);
    for (const [a, b] of edgesOf(anticlockwise(outline))) {
      const length = distance(a, b);
      if (length < 1e-6) continue;
      const d: Point = [(b[0] - a[0]) / length, (b[1] - a[1]) / length];
      const out: Point = [(d[1] * slot) / 2, (-d[0] * slot) / 2];
      const own = tabs.map((tab) => ({ tab, at: (tab[0] - a[0]) * d[0] + (tab[1] - a[1]) * d[1] })).filter(({ tab, at }) => distance(along(a, d, at), tab) < 1e-6 && at > -1e-6 && at < length + 1e-6);
      own.sort((p, q) => p.at - q.at);
      // the slots' round ends reach half a slot farther, at corners into the next slot
      const stops = [-slot, ...own.flatMap(({ at }) => [at - tabWidth / 2, at + tabWidth / 2]), length + slot];
      for (let i = 0; i < stops.length; i += 2) {
        const [from, to] = [along(add(a, out), d, stops[i] + slot / 2), along(add(a, out), d, stops[i + 1] - slot / 2)];
        const middle = along(from, sub(to, from), 0.5);
        if (stops[i + 1] - stops[i] < slot || !inside(middle)) continue;
        const key = [from, to].map((p) => p.map((value) => value.toFixed(3)).join()).sort().join();
        if (!known.has(key)) routes.push([from, to]); // neighbours may share one
        known.add(key);
      }
      for (const { at } of own) {
        if (!biteDrill || !inside(along(add(a, out), d, at))) continue;
        const count = Math.floor(tabWidth / bitePitch + 1e-9) + 1;
        for (let i = 0; i < count; i++) {
          const [x, y] = along(a, d, at + (i - (count - 1) / 2) * bitePitch);
          panel.addHole(x, y, biteDrill);
        }
      }
    }
  }
  const [rest, ...others] = subtract(union([panel.outline]), routes.map(([a, b]) => rodPolygon(a, b, slot / 2))).sort((a, b) => sizeOf(b) - sizeOf(a));
  panel.outline = rest.outer;
  panel.cutouts.push(...rest.holes.map(anticlockwise));
  // what is left over between round boards may fall out, a board may not
  const loose = others.filter((area) => sizeOf(area) > Math.abs(areaOf(instances[0].outline)) / 2);
  if (loose.length) result.problems.push(problem('panel.loose', msg('vadizavir.m.panel.loose', { n: loose.length }), { found: loose.length }));
}

/// Where tabs hold a board: at the same heights on its left and right, at the same widths above and below, so that
/// those of neighbours meet.
function tabPlaces(outline: readonly Point[], { tabsPerEdge, tabWidth }: PanelOptions): Point[] {
  const box = boxOf(outline);
  return [0, 1, 2, 3].flatMap((side) => {
    const across = side % 2; // the axis that the side stands on
    const level = box[side];
    const [low, high] = [box[1 - across], box[3 - across]];
    const flat = edgesOf(outline).filter(([a, b]) => Math.abs(a[across] - level) < 1e-6 && Math.abs(b[across] - level) < 1e-6);
    const count = Math.max(1, Math.min(tabsPerEdge, Math.floor((high - low) / (2 * tabWidth))));
    const places = Array.from({ length: count }, (_, k) => low + ((k + 0.5) / count) * (high - low)).filter((at) =>
      flat.some(([a, b]) => Math.min(a[1 - across], b[1 - across]) < at - tabWidth / 2 && Math.max(a[1 - across], b[1 - across]) > at + tabWidth / 2),
    );
    // a round side is held where it reaches farthest
    if (!places.length) places.push(outline.find((p) => Math.abs(p[across] - level) < 1e-6)![1 - across]);
    return places.map((at): Point => (across ? [at, level] : [level, at]));
  });
}

/// Holes that hold the panel and marks for machines, on the rails where there is room for them.
function addRailMarks({ opts, panel }: Panel, [width, height]: Point): void {
  const { rail, rails, toolingDrill, fiducial } = opts;
  if (rails === 'none') return;
  const lying = rails !== 'lr';
  const [length, across] = lying ? [width, height] : [height, width];
  const at = (along: number, over: number): Point => (lying ? [along, over] : [over, along]);
  const first = Math.max(rail / 2, toolingDrill);
  if (toolingDrill && toolingDrill + 1 <= rail) {
    for (const along of [first, length - first]) for (const over of [rail / 2, across - rail / 2]) panel.addHole(...at(along, over), toolingDrill);
  }
  if (!fiducial || 2 * fiducial > rail) return;
  const next = first + toolingDrill / 2 + 2 * fiducial;
  const pad = { num: '1', shape: 'circle', x: 0, y: 0, w: fiducial, h: fiducial } as const;
  // three, so that a panel put in the wrong way round is noticed
  [at(next, rail / 2), at(length - next, rail / 2), at(next, across - rail / 2)].forEach(([x, y], i) => {
    panel.addPart(`FID${i + 1}`, { name: 'Fiducial', pads: [pad], courtyard: [-fiducial, -fiducial, fiducial, fiducial] }, { x, y }).label = '';
  });
}

/// The panel's files, with one more layer that shows how the boards come apart.
export function panelFiles({ panel, scores, routes, opts }: Panel, options: FileOptions = {}): { files: FileSet } {
  const lines = [...scores.map((pts): Feature => ({ k: 'line', pts, width: 0.1, net: '' })), ...routes.map((pts): Feature => ({ k: 'line', pts, width: opts.slot, net: '' }))];
  const apart: ArtLayer = { name: opts.method === 'score' ? 'Scores' : 'Slots', kind: 'apart', side: 'all', features: lines };
  return writeLayers(panel, options, [apart]);
}
