/// The one-line diagram as a drawing.

import { element, escaped } from '../../../base/xml';
import type { OnelineDiagram, OnelineEdge, OnelineNode } from '../../../engines/solar';

const [WIDE, HIGH, BOX, TALL] = [250, 76, 116, 50]; // of the grid, and of the nodes in it

/// In the colour of the text round it.
export function onelineSvg({ name, nodes, edges }: OnelineDiagram): string {
  const at = new Map(nodes.map(({ id, col, row }) => [id, { x: 8 + col * WIDE, y: 8 + row * HIGH }]));
  const text = (x: number, y: number, words: string, anchor = 'middle', size = 11) => element('text', { x: String(x), y: String(y), 'text-anchor': anchor, 'font-size': String(size), fill: 'currentColor', stroke: 'none' }, escaped(words));
  const cut = (words: string) => (words.length > 18 ? `${words.slice(0, 17)}…` : words);
  const box = ({ id, label, rating, kind }: OnelineNode) => {
    const { x, y } = at.get(id)!;
    return [
      element('rect', { x: String(x), y: String(y), width: String(BOX), height: String(TALL), rx: kind === 'grid' ? String(TALL / 2) : '2' }),
      kind === 'array' && element('path', { d: `M${x},${y}l8,${TALL / 2}l-8,${TALL / 2}` }),
      kind === 'inverter' && element('path', { d: `M${x},${y + TALL}l10,-${TALL}` }),
      text(x + BOX / 2 + 4, y + 21, cut(label)), text(x + BOX / 2 + 4, y + 37, rating),
    ].filter(Boolean).join('');
  };
  const line = ({ from, to: into, label, over }: OnelineEdge) => {
    const [a, b] = [at.get(from)!, at.get(into)!];
    const [x0, y0, x1, y1] = [a.x + BOX, a.y + TALL / 2, b.x, b.y + TALL / 2];
    return element('path', { d: `M${x0},${y0}H${x1 - 8}V${y1}H${x1}`, ...(over && { 'stroke-dasharray': '3 3' }) }) + text((x0 + x1 - 8) / 2, y0 - 5, label, 'middle', 9);
  };
  const rows = Math.max(...nodes.map(({ row }) => row));
  const [width, height] = [3 * WIDE + BOX + 16, rows * HIGH + TALL + 16];
  return element('svg', { xmlns: 'http://www.w3.org/2000/svg', viewBox: `0 0 ${width} ${height}`, width: String(width), height: String(height), role: 'img', 'aria-label': name, fill: 'none', stroke: 'currentColor' }, [...edges.map(line), ...nodes.map(box)]);
}
