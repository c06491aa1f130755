/// One line over two axes.

import { h } from '../../../shell/look/h';
import { fmt, nice, thin } from './chart-axis';

const SVG = 'http://www.w3.org/2000/svg';
const [W, H, LEFT, BOTTOM, TOP, RIGHT] = [420, 170, 52, 34, 8, 10];

export interface ChartSeries {
  title: string; // read out, and told with the y axis
  x: string; // what the axes measure
  y: string;
  xs: ArrayLike<number>;
  ys: ArrayLike<number>;
  marks?: readonly number[]; // places along x
}

export function lineChart({ title, x, y, xs, ys, marks = [] }: ChartSeries): HTMLElement {
  const points = thin(xs, ys);
  // Values along y start from 0, so the zero line is in view even when they run from 3 to 8; x
  // spans just its own values.
  const range = (k: 0 | 1) => points.reduce(([lo, hi], p) => [Math.min(lo, p[k]), Math.max(hi, p[k])], [k ? 0 : Infinity, k ? 0 : -Infinity]);
  const [ax, ay] = [nice(range(0)[0], range(0)[1], 6), nice(range(1)[0], range(1)[1], 4)];
  const px = (value: number) => LEFT + ((W - LEFT - RIGHT) * (value - ax.lo)) / (ax.hi - ax.lo);
  // SVG counts y downwards, so the value is taken off the bottom edge: ay.lo lands at 136 and
  // ay.hi at 8.
  const py = (value: number) => H - BOTTOM - ((H - BOTTOM - TOP) * (value - ay.lo)) / (ay.hi - ay.lo);
  const svg = document.createElementNS(SVG, 'svg');
  const add = (name: string, attributes: Record<string, string | number>, text = '') => {
    const made = document.createElementNS(SVG, name);
    for (const [key, value] of Object.entries(attributes)) made.setAttribute(key, String(value));
    made.textContent = text;
    svg.append(made);
  };
  svg.setAttribute('viewBox', `0 0 ${W} ${H}`);
  svg.setAttribute('role', 'img');
  svg.setAttribute('aria-label', title);
  for (const at of ay.ticks) {
    // The line at zero is told from the grid by truthiness, which works because nice gives exactly
    // 0 there and not a tiny remainder.
    add('line', { class: at ? 'grid' : 'axis', x1: LEFT, x2: W - RIGHT, y1: py(at), y2: py(at) });
    add('text', { x: LEFT - 6, y: py(at) + 4, 'text-anchor': 'end' }, fmt(at));
  }
  for (const at of ax.ticks) add('text', { x: px(at), y: H - BOTTOM + 14, 'text-anchor': 'middle' }, fmt(at));
  add('text', { x: W - RIGHT, y: H - 4, 'text-anchor': 'end' }, x);
  // A mark beyond the axis would be drawn over the labels or outside the frame, so it is dropped.
  for (const at of marks.filter((each) => each >= ax.lo && each <= ax.hi)) add('line', { class: 'mark', x1: px(at), x2: px(at), y1: TOP, y2: H - BOTTOM });
  // The curve is appended last, since SVG paints in document order and it has to lie over the grid
  // and the marks.
  add('polyline', { points: points.map(([a, b]) => `${px(a).toFixed(1)},${py(b).toFixed(1)}`).join(' ') });
  return h('figure', { class: 'frame-chart' }, h('figcaption', null, `${title}, ${y}`), svg);
}
