/// Pictures of a library item: its plan symbol as SVG, and the card that stands for a data sheet. Texts
/// come from outside files, so everything that enters the markup is escaped.

import { arcSample, ellipseSample, loopPoints, msg, planBounds, polyPoints, type LibraryItem, type PlanEntity, type XY } from './library-item';

/**
 * Turns a library item into an SVG string of fixed size. A plan is measured, scaled to fit inside
 * the margins, centred and drawn entity by entity, while an item of kind 'data' becomes a card of
 * text lines. Both end in the same outer svg element. The mapping from millimetres to pixels stays
 * behind in a module variable, which the next preview overwrites.
 */
const TW = 480; // pixels
const TH = 360;
const MARGIN = 24;

interface Mapping {
  minX: number;
  maxY: number;
  ox: number;
  oy: number;
  s: number; // pixels per mm
}

/// How the last plan preview was drawn; `previewMap` reads it right after drawing its own.
let lastMapping: Mapping | null = null;

export function previewSvg(item: LibraryItem): string {
  lastMapping = null;
  if (item.kind === 'data') return dataCardSvg(item);
  const bounds = planBounds(item.plan);
  if (!bounds) return frame('');
  const width = bounds.maxX - bounds.minX;
  const height = bounds.maxY - bounds.minY;
  // The tighter direction decides: a plan of 1000 by 500 mm gives min(432 / 1000, 312 / 500) =
  // 0.432, so it is drawn 432 by 216 pixels with ox 24 and oy 72. A plan without width or height,
  // such as a single straight line, counts as 1 mm there, which avoids a division by zero.
  const s = Math.min((TW - 2 * MARGIN) / (width || 1), (TH - 2 * MARGIN) / (height || 1));
  const map = { minX: bounds.minX, maxY: bounds.maxY, ox: (TW - width * s) / 2, oy: (TH - height * s) / 2, s };
  lastMapping = map;
  const drawn = item.plan.entities.map((entity) => drawEntity(entity, map));
  return frame(`<g fill="none" stroke="currentColor" stroke-width="1.5" stroke-linejoin="round">${drawn.join('')}</g>`);
}

export interface PreviewMap {
  svg: string;
  w: number;
  h: number;
  toPx(x: number, y: number): XY;
  toMm(px: number, py: number): XY;
}

/// The preview with the way between its pixels and the item's millimetres; y grows downwards in it.
export function previewMap(item: LibraryItem): PreviewMap {
  const svg = previewSvg(item);
  // Held in a constant of its own, so that both functions keep answering for this picture after
  // another preview has replaced the shared mapping. It is null for data cards and plans without
  // bounds, and then both answer [0, 0].
  const map = lastMapping;
  return {
    svg,
    w: TW,
    h: TH,
    toPx: (x, y) => (map ? place(map, x, y) : [0, 0]),
    toMm: (px, py) => (map ? [map.minX + (px - map.ox) / map.s, map.maxY - (py - map.oy) / map.s] : [0, 0]),
  };
}

export function dataCardSvg(item: LibraryItem): string {
  const { format, source } = item.data ?? {};
  const lines = [
    { text: msg('libitem.d.your_data'), size: 22, weight: 700 },
    { text: cut(format, 40), size: 18, weight: 600 },
    { text: cut(source?.title, 44), size: 15, weight: 400 },
    { text: cut(source?.edition, 44), size: 13, weight: 400 },
  ];
  let y = MARGIN;
  // Empty lines are dropped before y moves on, so they leave no gap. With all four present the
  // baselines lie at 62, 96, 127 and 156.
  const drawn = lines.filter((line) => line.text).map(({ text, size, weight }) => {
    y += size + 16;
    return `<text x="${MARGIN}" y="${y}" font-size="${size}" font-weight="${weight}">${escape(text)}</text>`;
  });
  const edge = `<rect x="1" y="1" width="${TW - 2}" height="${TH - 2}" fill="none" stroke="currentColor" />`;
  return frame(`${edge}<g fill="currentColor">${drawn.join('')}</g>`);
}

function frame(content: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${TW} ${TH}" width="${TW}" height="${TH}" font-family="sans-serif">${content}</svg>`;
}

/**
 * The corner (minX, maxY) lands on (ox, oy). Since y is subtracted from maxY, higher points of the
 * plan get smaller pixel values; `toMm` undoes exactly this and must change with it.
 */
const place = (map: Mapping, x: number, y: number): XY => [map.ox + (x - map.minX) * map.s, map.oy + (map.maxY - y) * map.s];

function drawEntity(entity: PlanEntity, map: Mapping): string {
  const path = (points: XY[], closed = false, attributes = '') => {
    const at = points.map(([x, y]) => place(map, x, y).map((value) => value.toFixed(2)).join(' '));
    // A single NaN coordinate drops the whole path, as does a list of fewer than two points.
    return at.length > 1 && !at.some((point) => point.includes('N')) ? `<path d="M${at.join('L')}${closed ? 'Z' : ''}"${attributes} />` : '';
  };
  switch (entity.type) {
    case 'line':
      return path([[entity.x1, entity.y1], [entity.x2, entity.y2]]);
    case 'circle':
      return path(arcSample(entity.x, entity.y, entity.r, 0, 360), true);
    case 'arc':
      return path(arcSample(entity.x, entity.y, entity.r, entity.a0, entity.a1));
    case 'poly':
      return path(polyPoints(entity.pts, entity.closed), entity.closed);
    case 'ellipse':
      return path(ellipseSample(entity));
    case 'hatch':
      return entity.loops.map((loop) => path(loopPoints(loop), true, ' fill="currentColor" fill-opacity="0.12" stroke="none"')).join('');
    case 'point':
      // One pixel to each side whatever the scale, because 1 / s is the length of a pixel in
      // millimetres.
      return path([[entity.x - 1 / map.s, entity.y], [entity.x + 1 / map.s, entity.y]]);
    case 'text': {
      const [x, y] = place(map, entity.x, entity.y).map((value) => value.toFixed(2));
      const size = Number(entity.h) * map.s;
      // Written as a negation so that a NaN height is refused together with zero and negative
      // ones.
      if (!(size > 0) || x === 'NaN' || y === 'NaN') return '';
      // SVG turns clockwise for positive angles as its y grows downwards, hence the minus: a rot
      // of 90 becomes rotate(-90) about the text's own anchor.
      const turn = Number(entity.rot) ? ` transform="rotate(${-Number(entity.rot)} ${x} ${y})"` : '';
      return `<text x="${x}" y="${y}" font-size="${size.toFixed(2)}"${turn} fill="currentColor" stroke="none">${escape(String(entity.value))}</text>`;
    }
    default:
      return '';
  }
}

function cut(value: unknown, length: number): string {
  // Spreading splits by code point, so a surrogate pair is not cut in half. Of 41 letters with a
  // limit of 40, 39 stay and the ellipsis is the fortieth.
  const letters = [...(typeof value === 'string' ? value : '')];
  return letters.length > length ? `${letters.slice(0, length - 1).join('')}…` : letters.join('');
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
/**
 * One pass over the text, so the ampersands that it puts in are not escaped again.
 */
const escape = (text: string) => text.replace(/[&<>"]/g, (letter) => ENTITIES[letter]);
