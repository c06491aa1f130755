/// The one-line diagram as a drawing.

import { element, escaped } from '../../../base/xml';
import type { OnelineDiagram, OnelineEdge, OnelineNode } from '../../../engines/solar';

const [WIDE, HIGH, BOX, TALL] = [132, 92, 116, 46]; // of the grid, and of the nodes in it

/// From the arrays down to the grid, in the colour of the text round it.
export function onelineSvg({ name, nodes, edges }: OnelineDiagram): string {
  const at = new Map(nodes.map(({ id, col, row }) => [id, { x: 8 + row * WIDE, y: 8 + col * HIGH }]));
  const text = (x: number, y: number, words: string, size = 11, anchor = 'middle') => element('text', { x: String(x), y: String(y), 'text-anchor': anchor, 'font-size': String(size), fill: 'currentColor', stroke: 'none' }, escaped(words));
  const cut = (words: string) => (words.length > 18 ? `${words.slice(0, 17)}…` : words);
  const box = ({ id, label, rating, kind }: OnelineNode) => {
    const { x, y } = at.get(id)!;
    return [
      element('rect', { x: String(x), y: String(y), width: String(BOX), height: String(TALL), rx: kind === 'grid' ? String(TALL / 2) : '2' }),
      kind === 'array' && element('path', { d: `M${x},${y}l8,${TALL / 2}l-8,${TALL / 2}` }),
      kind === 'inverter' && element('path', { d: `M${x},${y + TALL}l10,-${TALL}` }),
      text(x + BOX / 2 + 2, y + 19, cut(label)), text(x + BOX / 2 + 2, y + 34, rating),
    ].filter(Boolean).join('');
  };
  // many lines into one node: the words stand where each begins, on lines of their own where one node has several
  const line = ({ from, to, label, over }: OnelineEdge, i: number) => {
    const [a, b] = [at.get(from)!, at.get(to)!];
    const [x0, y0, x1, y1] = [a.x + BOX / 2, a.y + TALL, b.x + BOX / 2, b.y];
    const before = edges.slice(0, i).filter((edge) => edge.from === from).length;
    return element('path', { d: `M${x0},${y0}V${y1 - 8}H${x1}V${y1}`, ...(over && { 'stroke-dasharray': '3 3' }) }) + text(x0 + 4, y0 + 12 + 10 * before, label, 8, 'start');
  };
  const [rows, cols] = [Math.max(...nodes.map(({ row }) => row)), Math.max(...nodes.map(({ col }) => col))];
  const [width, height] = [rows * WIDE + BOX + 60, cols * HIGH + TALL + 16];
  return element('svg', { xmlns: 'http://www.w3.org/2000/svg', viewBox: `0 0 ${width} ${height}`, width: String(width), height: String(height), role: 'img', 'aria-label': name, fill: 'none', stroke: 'currentColor' }, [...edges.map(line), ...nodes.map(box)]);
}
