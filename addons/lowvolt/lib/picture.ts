/// The single-line diagram and the time-current chart, as pictures that need nothing else.

import type { CircuitResult, Result } from './calc';
import type { Curves } from './devices';

type Point = readonly [x: number, y: number];
export type Layer = 'LV-SOURCE' | 'LV-BUS' | 'LV-CIRCUIT' | 'LV-DEVICE' | 'LV-TEXT';
/// In drawing units, y upwards.
export type Entity = { layer: Layer } & ({ type: 'line'; a: Point; b: Point } | { type: 'poly'; pts: Point[]; closed?: boolean } | { type: 'text'; at: Point; s: string; h: number; ha?: 'left' | 'center' | 'right' });

/**
 * 'currentColor' takes the text colour around the picture, so circuits and texts follow a light or
 * dark page while the other layers keep fixed inks.
 */
const INK: Record<Layer, string> = { 'LV-SOURCE': '#2f6fd8', 'LV-BUS': '#c2410c', 'LV-CIRCUIT': 'currentColor', 'LV-DEVICE': '#15803d', 'LV-TEXT': 'currentColor' };
const STEP = 30; // from circuit to circuit
const DROP = 46; // from a board to the one below
const H = 2.4;

/**
 * The ellipsis counts towards the limit: with the default 17, a text of 18 characters becomes its
 * first 16 and '…'.
 */
const cut = (text: string, most = 17): string => (text.length > most ? `${text.slice(0, most - 1)}…` : text);
/**
 * Null, undefined, NaN and infinite values all become a dash. The fixed locale gives the same
 * separators everywhere: 1234.56 is '1,234.6'.
 */
export const shown = (value: number | null | undefined, digits = 1): string => (typeof value === 'number' && Number.isFinite(value) ? value.toLocaleString('en-US', { maximumFractionDigits: digits }) : '–');

/**
 * Each board without a feeder starts a tree of its own at height 0; place() then draws downwards
 * through the circuits that feed other boards. The trees stand side by side from left to right.
 */
export function diagram({ circuits, boards, project }: Result, words: { ik: string; ikmin: string }): Entity[] {
  const made: Entity[] = [];
  const line = (layer: Layer, a: Point, b: Point) => made.push({ type: 'line', layer, a, b });
  const write = (at: Point, s: string, h = H) => made.push({ type: 'text', layer: 'LV-TEXT', at, s, h, ha: 'left' });
  // The device is read from the project's circuit, matched to the result row by id. Every row
  // needs its circuit here, or name() fails on undefined.
  const own = new Map(project.circuits.map((circuit) => [circuit.id, circuit]));
  const name = ({ device: { kind, curve, curveName, ratingA } }: { device: { kind: string; curve: string; curveName: string; ratingA: number | null } }) => `${kind === 'table' ? curveName : curve} ${shown(ratingA, 0)} A`;
  const drawn = new Set<string>();

  /// Draws a board from its left end and gives how wide it is with all that it feeds.
  const place = (id: string, x: number, y: number): number => {
    // Marked before its circuits are walked, so that a circuit leading back to this board cannot
    // make place() call itself for ever.
    drawn.add(id);
    const { name: title, tag, ikMax } = boards.find((board) => board.id === id)!;
    let at = x;
    for (const row of circuits.filter(({ board }) => board === id)) {
      // A board is drawn once. A second circuit feeding it gets the short stub of an ordinary
      // circuit.
      const down = row.feeds && !drawn.has(row.feeds) ? row.feeds : null;
      const end = y - (down ? DROP : 14);
      line('LV-CIRCUIT', [at + 4, y], [at + 4, end]);
      made.push({ type: 'poly', layer: 'LV-DEVICE', closed: true, pts: [[at + 3, y - 4], [at + 5, y - 4], [at + 5, y - 8], [at + 3, y - 8]] });
      const texts = [cut(`${row.number} ${row.name}`.trim()), name(own.get(row.id)!), `${shown(row.mm2)} mm², ${shown(row.lengthM)} m`, `${words.ikmin} ${shown(row.ik1Min, 0)} A`];
      // Baselines lie 3.4 apart, at 6, 9.4, 12.8 and 16.2 below the bar. They start at 6.5 to
      // clear the device box, which ends at 5.
      texts.forEach((text, i) => write([at + 6.5, y - 6 - i * (H + 1)], text));
      // A cross in a single stroke: it passes through the centre (4, -17) to get from one diagonal
      // to the other.
      if (row.status === 'fail') made.push({ type: 'poly', layer: 'LV-BUS', pts: [[at + 2, y - 15], [at + 6, y - 19], [at + 4, y - 17], [at + 6, y - 15], [at + 2, y - 19]] });
      // The board below starts at this circuit's left edge, so the feeding line at +4 lands on its
      // bar. Its whole width is then kept free: if it has three plain circuits it takes 90, and
      // the next circuit starts 90 further right instead of 30.
      at += Math.max(STEP, down ? place(down, at, end) : 0);
    }
    // A board without circuits still takes one step of width, so its bar and title have room.
    const wide = Math.max(STEP, at - x);
    // The bar stops 6 short of the reserved width, which keeps it apart from a neighbouring bar at
    // the same height.
    line('LV-BUS', [x, y], [x + wide - 6, y]);
    // NaN makes shown() write a dash for an unknown current; null divided by 1000 would be 0 and
    // read as a real value. 25000 A gives '25 kA'.
    write([x, y + 1.5], `${cut(`${tag} ${title}`.trim(), 24)}  ${words.ik} ${shown((ikMax ?? NaN) / 1000, 2)} kA`, H + 0.4);
    return wide;
  };
  let x = 0;
  for (const { id, feeder } of boards) {
    // Boards with a feeder are reached through the circuit that feeds them, inside place().
    if (feeder) continue;
    line('LV-SOURCE', [x + 4, 0], [x + 4, 14]);
    // A circle of 24 points, 15 degrees apart. Centre 17 and radius 3 put its lowest point at 14,
    // where the source line ends.
    made.push({ type: 'poly', layer: 'LV-SOURCE', closed: true, pts: Array.from({ length: 24 }, (_, i): Point => [x + 4 + 3 * Math.cos((i * Math.PI) / 12), 17 + 3 * Math.sin((i * Math.PI) / 12)]) });
    write([x + 9, 16], cut(`${project.source.name} ${project.source.volts} V ${project.source.earthing}`.trim(), 30));
    x += place(id, x, 0) + STEP / 2;
  }
  return made;
}

export function extent(entities: readonly Entity[]): [number, number, number, number] {
  const points = entities.flatMap((each): Point[] => {
    if (each.type === 'line') return [each.a, each.b];
    if (each.type === 'poly') return each.pts;
    const { at: [x, y], s, h, ha } = each;
    // No font is measured here: a character counts as 0.62 of the text height, so ten characters
    // at 2.4 are taken as 14.88 wide.
    const wide = s.length * h * 0.62;
    const left = ha === 'right' ? x - wide : ha === 'center' ? x - wide / 2 : x;
    return [[left, y], [left + wide, y + h]];
  });
  // Without points, Math.min and Math.max would give infinities and an unusable view box.
  if (!points.length) return [0, 0, 1, 1];
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}

/**
 * One pass over the text, so the '&' of a reference just written is not replaced again. Numeric
 * references need no named entities and work in element text and in quoted attributes.
 */
export const escaped = (text: string): string => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);

export function picture(entities: readonly Entity[], label = ''): string {
  const [x0, y0, x1, y1] = extent(entities);
  // SVG counts y downwards, so the top edge is the negated highest y. With y from -20 to 20 the
  // box starts at -24 and is 48 high. The minimum of 1 keeps a flat drawing from losing a
  // dimension before the margin of 4 is added.
  const box = [x0 - 4, -y1 - 4, Math.max(1, x1 - x0) + 8, Math.max(1, y1 - y0) + 8];
  const at = ([x, y]: Point) => `${x.toFixed(2)},${(-y).toFixed(2)}`;
  const parts = entities.map((each) => {
    const ink = INK[each.layer];
    if (each.type === 'text') return `<text x="${each.at[0].toFixed(2)}" y="${(-each.at[1]).toFixed(2)}" fill="${ink}" font-size="${1.25 * each.h}" text-anchor="${each.ha === 'right' ? 'end' : each.ha === 'center' ? 'middle' : 'start'}">${escaped(each.s)}</text>`;
    const pts = each.type === 'line' ? [each.a, each.b] : each.pts;
    const tag = each.type === 'poly' && each.closed ? 'polygon' : 'polyline';
    // Only straight bars get the thick stroke. The failure cross shares their layer for its colour
    // but is a poly, so it stays thin.
    return `<${tag} points="${pts.map(at).join(' ')}" fill="none" stroke="${ink}" stroke-width="${each.type === 'line' && each.layer === 'LV-BUS' ? 1 : 0.35}"/>`;
  });
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${box.map((each) => each.toFixed(2)).join(' ')}" preserveAspectRatio="xMidYMid meet" role="img" aria-label="${escaped(label)}" font-family="system-ui, sans-serif">${parts.join('')}</svg>`;
}

export interface ChartDevice {
  label: string;
  curve: Curves;
}

const [WIDE, HIGH, LEFT, BOTTOM] = [320, 240, 34, 26];
const [T0, T1] = [0.005, 10_000]; // s
const COLOURS = ['#2f6fd8', '#c2410c', '#15803d'];

/// Both scales are logarithmic. The latest time of each device is a solid line, the earliest a dashed one.
export function tccChart(devices: readonly ChartDevice[], marks: readonly { amps: number; label: string }[], axes: { current: string; time: string }, title = ''): string {
  // Zero has no place on a logarithmic scale; pairChart passes 0 for a current that is not known,
  // and the mark disappears here.
  const used = marks.filter(({ amps }) => amps > 0);
  const starts = devices.map(({ curve }) => curve.i2).filter((amps) => amps > 0);
  // The scale starts at a full power of ten with some room left of the lowest current: 145 A gives
  // 101.5 and so 100, while 130 A gives 91 and so 10. The 1000 in the list keeps the start at 100
  // or below, and stands in when there is nothing to draw.
  const from = 10 ** Math.floor(Math.log10(Math.min(...starts, ...used.map(({ amps }) => amps), 1000) * 0.7));
  // Reaches at least 15 times each i2 and spans two decades or more, so the divisor in x() is
  // never zero.
  const to = 10 ** Math.ceil(Math.log10(Math.max(...starts.map((amps) => amps * 15), ...used.map(({ amps }) => amps), from * 100)));
  const x = (amps: number) => LEFT + ((WIDE - LEFT - 8) * Math.log(amps / from)) / Math.log(to / from);
  // Runs from the bottom edge at T0 up to 8 below the top at T1, as SVG's y grows downwards.
  const y = (time: number) => HIGH - BOTTOM - ((HIGH - BOTTOM - 8) * Math.log(time / T0)) / Math.log(T1 / T0);
  const parts: string[] = [];
  // Only the text is escaped; 'more' goes in as it is and must be finished attributes.
  const put = (wx: number, wy: number, text: string, more = '') => parts.push(`<text x="${wx.toFixed(1)}" y="${wy.toFixed(1)}" fill="currentColor" font-size="8" ${more}>${escaped(text)}</text>`);
  const rule = (x1: number, y1: number, x2: number, y2: number, more: string) => parts.push(`<line x1="${x1.toFixed(1)}" y1="${y1.toFixed(1)}" x2="${x2.toFixed(1)}" y2="${y2.toFixed(1)}" ${more}/>`);
  const faint = 'stroke="currentColor" stroke-opacity=".18" stroke-width=".6"';
  // Repeated multiplication may land a hair above the end of the scale; the factor 1.001 still
  // lets the last decade line through.
  for (let amps = from; amps <= to * 1.001; amps *= 10) {
    rule(x(amps), 8, x(amps), HIGH - BOTTOM, faint);
    put(x(amps), HIGH - BOTTOM + 9, shown(amps, 0), 'text-anchor="middle"');
  }
  for (const time of [0.01, 0.1, 1, 10, 100, 1000, 10_000]) {
    rule(LEFT, y(time), WIDE - 8, y(time), faint);
    put(LEFT - 3, y(time) + 3, String(time), 'text-anchor="end"');
  }
  devices.forEach(({ label, curve }, at) => {
    const colour = COLOURS[at % COLOURS.length];
    for (const [time, dashes] of [[curve.slow, ''], [curve.fast, 'stroke-dasharray="3 2"']] as const) {
      const points: string[] = [];
      for (let step = 0; step <= 300; step++) {
        // Equal ratios between samples are equal distances on the axis: from 10 to 10,000 A, step
        // 100 is 100 A.
        const amps = from * (to / from) ** (step / 300);
        const t = time(amps);
        // Times beyond the chart, Infinity and NaN fail the comparison and leave no point. Shorter
        // times than T0 are held on the bottom edge, so the curve stays visible at high currents.
        if (t <= T1) points.push(`${x(amps).toFixed(1)},${y(Math.max(T0, t)).toFixed(1)}`);
      }
      parts.push(`<polyline points="${points.join(' ')}" fill="none" stroke="${colour}" stroke-width="1.4" ${dashes}/>`);
    }
    parts.push(`<text x="${WIDE - 10}" y="${18 + at * 10}" fill="${colour}" font-size="8" text-anchor="end">${escaped(label)}</text>`);
  });
  used.forEach(({ amps, label }, at) => {
    rule(x(amps), 8, x(amps), HIGH - BOTTOM, 'stroke="currentColor" stroke-width=".8" stroke-dasharray="1 2"');
    // Each further label sits 9 higher, so that marks at nearly the same current stay readable.
    put(x(amps) + 2, HIGH - BOTTOM - 4 - at * 9, label);
  });
  put(WIDE / 2, HIGH - 4, axes.current, 'text-anchor="middle"');
  put(8, HIGH / 2, axes.time, `text-anchor="middle" transform="rotate(-90 8 ${HIGH / 2})"`);
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${WIDE} ${HIGH}" role="img" aria-label="${escaped(title)}" font-family="system-ui, sans-serif">${parts.join('')}</svg>`;
}

/// A circuit's device with the one above it.
export function pairChart({ circuits, boards, project }: Result, down: CircuitResult, upper: Curves | null, upName: string, t: (key: string) => string): string {
  const board = boards.find(({ id }) => id === down.board);
  const title = [down.name || down.number, upName].filter(Boolean).join(' / ');
  // The circuit's own device comes first and so takes the first colour. The upper one joins only
  // if its curve is ok, under the source's name when it has none.
  const devices = [{ label: down.name || down.number, curve: down.device }, ...(upper?.ok ? [{ label: upName || project.source.name, curve: upper }] : [])];
  return tccChart(devices.filter(({ curve }) => curve.ok && circuits.length > 0), [{ amps: down.ik1Min ?? 0, label: t('lowvolt.w.ikmin') }, { amps: board?.ikMax ?? 0, label: t('lowvolt.w.ik') }], { current: t('lowvolt.tcc.current'), time: t('lowvolt.tcc.time') }, title);
}
