/// The legend of the symbols on a sheet's plans: each that stands there, drawn once, with what it means.

import type { Point } from '../../base/plane';
import type { DrawItem } from '../../formats/pdf/draw-list';
import { t } from '../../shell/texts/i18n';
import { drawingOf, symbolPicture } from '../annotation/symbols/symbol-sets';
import { readPlanSymbols } from '../annotation/symbols/plan-symbols';
import { readDevices } from '../electrical/devices';
import { symbolOf } from '../electrical/symbols';
import { naturally } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import { capitalOf, pointsFor, runOf } from './drawing/sketch';

/**
 * Collects the plan symbols and electrical devices of a model and lays out those of chosen levels
 * as a table of small pictures with names. Collecting keeps one entry for each symbol on each
 * level, so that a sheet can pick its levels later; the layout then merges equal symbols across
 * the levels picked. Items count from the top left corner at 0,0 with y upwards, so rows have
 * negative y.
 */
export interface LegendSymbol {
  level: string; // GlobalId
  key: string;
  name: string;
  lines: readonly (readonly number[])[]; // flat segments in mm
  text?: string; // in its middle
}

const HERE: Point = [0, 0];

export function legendSymbols(w: ModelWriter, units: string): LegendSymbol[] {
  const drawn = readPlanSymbols(w).flatMap(({ level, set, key, name }): LegendSymbol[] => {
    const drawing = drawingOf(set, key);
    // A symbol whose drawing isn't found gets no entry.
    return drawing ? [{ level, key: `${set}.${key}`, name, lines: symbolPicture(drawing, HERE, 0).lines, text: drawing.text }] : [];
  });
  const devices = readDevices(w).map(({ level, kind }): LegendSymbol => {
    const { lines, thin } = symbolOf(kind, HERE, 0, units);
    // The prefix keeps devices apart from symbols of the sets, and thin lines are drawn like the
    // others.
    return { level, key: `device.${kind}`, name: t(`res.el.kind.${kind}`), lines: [...lines, ...thin] };
  });
  // The last of several equal keys stays.
  return [...new Map([...drawn, ...devices].map((symbol) => [`${symbol.level} ${symbol.key}`, symbol])).values()];
}

const ROW = 8; // mm
const PICTURE = [12, 6] as const;
const SCALE = 1 / 50; // none is drawn larger than on a plan at 1 : 50
const CAPITAL = 1.9;

/// Those of some levels from the top left corner down; nothing when there are none.
export function symbolLegend(all: readonly LegendSymbol[], levels: ReadonlySet<string>): { w: number; h: number; items: DrawItem[] } | null {
  // Now the key alone decides, so a symbol on two levels shown together gets one row.
  const shown = [...new Map(all.filter(({ level }) => levels.has(level)).map((symbol) => [symbol.key, symbol])).values()].sort((a, b) => naturally(a.name, b.name));
  if (!shown.length) return null;
  const [head, size] = [pointsFor(CAPITAL * 1.3), pointsFor(CAPITAL)];
  const title = t('smark.symbols');
  const items: DrawItem[] = [{ t: 'text', s: title, x: 0, y: -capitalOf(head), size: head, align: 'left', bold: true }];
  shown.forEach(({ name, lines, text }, i) => {
    const numbers = lines.flat();
    // Even places hold x, odd ones y.
    const [xs, ys] = [0, 1].map((axis) => numbers.filter((_, at) => at % 2 === axis));
    const [x0, x1, y0, y1] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
    // The smallest scale wins: 600 mm wide gives 12 mm at 1 : 50, while 1000 mm is reduced to
    // 0.012 to fit 12 mm. The floor of 1 avoids dividing by zero for a flat symbol.
    const k = Math.min(SCALE, PICTURE[0] / Math.max(1, x1 - x0), PICTURE[1] / Math.max(1, y1 - y0));
    // The first row's middle lies 2 + 4 = 6 mm below the title.
    const middle = -capitalOf(head) - 2 - (i + 0.5) * ROW;
    const at = (x: number, y: number) => [PICTURE[0] / 2 + (x - (x0 + x1) / 2) * k, middle + (y - (y0 + y1) / 2) * k] as const;
    // Four numbers make one segment, x and y of both ends.
    for (const path of lines) for (let n = 0; n + 3 < path.length; n += 4) items.push({ t: 'line', pts: [at(path[n], path[n + 1]), at(path[n + 2], path[n + 3])], w: 0.18 });
    if (text) items.push({ t: 'text', s: text, x: PICTURE[0] / 2, y: middle - capitalOf(size * 0.8) / 2, size: size * 0.8 });
    items.push({ t: 'text', s: name, x: PICTURE[0] + 3, y: middle - CAPITAL / 2, size, align: 'left' });
  });
  const widest = Math.max(runOf(title, head, true), ...shown.map(({ name }) => PICTURE[0] + 3 + runOf(name, size)));
  return { w: widest, h: capitalOf(head) + 2 + shown.length * ROW, items };
}
