/// How a sloped rectangle of glass is divided by bars.

import { distance, dot, sub, type Polygon } from '../../base/plane';

export interface PaneSettings {
  length: number; // mm
  width: number;
  alongSpacing?: number; // mm, of the panes along the length
  alongCount?: number; // in place of the spacing
  acrossSpacing?: number;
  acrossCount?: number;
  barWidth?: number;
}

export interface Panes {
  cols: number; // along the length
  rows: number;
  count: number;
  paneW: number; // mm
  paneH: number;
  area: number; // mm² of glass
  barArea: number;
}

export function glazedPanes({ length, width, alongSpacing = 0, alongCount = 0, acrossSpacing = 0, acrossCount = 0, barWidth = 50 }: PaneSettings): Panes | { error: string } {
  if (!(length > 0 && width > 0 && barWidth >= 0)) return { error: 'res.err.glazed' };
  const divided = (total: number, count: number, spacing: number): [number, number] => {
    // an exact multiple gains no pane
    const n = count > 0 ? Math.round(count) : spacing > 0 ? Math.max(1, Math.ceil(total / spacing - 1e-9)) : 0;
    return [n, n > 0 ? (total - (n - 1) * barWidth) / n : 0];
  };
  const [cols, paneW] = divided(length, alongCount, alongSpacing);
  const [rows, paneH] = divided(width, acrossCount, acrossSpacing);
  if (!(paneW > 0 && paneH > 0)) return { error: 'res.err.glazed' };
  const area = cols * rows * paneW * paneH;
  return { cols, rows, count: cols * rows, paneW, paneH, area, barArea: length * width - area };
}

export const isRectangle = (poly: Polygon): boolean =>
  poly.length === 4 &&
  poly.every((p, i) => {
    const [before, after] = [poly[(i + 3) % 4], poly[(i + 1) % 4]];
    return Math.abs(dot(sub(p, before), sub(after, p))) <= 1e-6 * distance(p, before) * distance(after, p);
  });
