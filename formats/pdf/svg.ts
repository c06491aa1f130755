/// A draw list as SVG markup that may be put into a page as it is. Texts and colours can come from opened
/// files: texts are escaped, and only "#rrggbb" colours and finite numbers get through.

import { rgbOf, type DrawItem, type DrawList, type PagePoint } from './draw-list';
import { num } from './file';
import { textWidth, winAnsi } from './text';

const POINT = 25.4 / 72; // mm

/// The page in millimetres, y turned downwards as SVG has it.
export function toSvg({ w, h, items }: DrawList): string {
  const path = (pts: readonly PagePoint[]) => pts.map(([x, y], i) => `${i ? 'L' : 'M'}${num(x)} ${num(h - y)}`).join('');
  const marks = items.map((item) => {
    if (item.t === 'line') {
      const dash = item.dash?.length ? ` stroke-dasharray="${item.dash.map(num).join(' ')}"` : '';
      return `<path d="${path(item.pts)}" fill="none" stroke="${colourOf(item)}" stroke-width="${num(item.w)}"${dash}/>`;
    }
    if (item.t === 'fill') {
      return `<path d="${item.polys.map((ring) => `${path(ring)}Z`).join('')}" fill="${colourOf(item)}" fill-rule="evenodd"/>`;
    }
    if (item.t === 'text') {
      const anchor = { left: 'start', center: 'middle', right: 'end' }[item.align ?? 'center'] ?? 'middle';
      const at = `${num(item.x)} ${num(h - item.y)}`;
      const turn = item.rot ? ` rotate(${num((-item.rot * 180) / Math.PI)})` : '';
      const bold = item.bold ? ' font-weight="bold"' : '';
      const halo = item.halo ? ` stroke="#ffffff" stroke-width="${num(2 * item.halo)}" paint-order="stroke"` : '';
      // as in print, whatever font the page finds; scripts that the usual font lacks run as they run
      const run = winAnsi(item.s).missing ? '' : ` textLength="${num(textWidth(item.s, item.size * POINT, item.bold))}" lengthAdjust="spacingAndGlyphs"`;
      const order = item.visual ? ' direction="ltr" unicode-bidi="bidi-override"' : ''; // its letters stand as they are read
      return `<text${run}${order} transform="translate(${at})${turn}" font-size="${num(item.size * POINT)}" text-anchor="${anchor}" fill="${colourOf(item)}"${bold}${halo}>${escaped(item.s)}</text>`;
    }
    const { jpeg, px, corners, clip = [0, 0, w, h] } = item;
    const [[x, y], [ax, ay], [bx, by]] = corners;
    // from pixels, counted from the upper left corner, to the page
    const matrix = [(ax - x) / px[0], (y - ay) / px[0], (x - bx) / px[1], (by - y) / px[1], bx, h - by].map((value) => String(Number(value.toFixed(8)))).join(' ');
    const part = [clip[0], h - clip[3], clip[2] - clip[0], clip[3] - clip[1]].map(num);
    const picture = `<image width="${num(px[0])}" height="${num(px[1])}" transform="matrix(${matrix})" href="data:image/jpeg;base64,${base64(jpeg)}"/>`;
    return `<svg x="${part[0]}" y="${part[1]}" width="${part[2]}" height="${part[3]}" viewBox="${part.join(' ')}" overflow="hidden">${picture}</svg>`;
  });
  const frame = `width="${num(w)}mm" height="${num(h)}mm" viewBox="0 0 ${num(w)} ${num(h)}"`;
  const pen = 'stroke-linejoin="round" stroke-linecap="butt" font-family="Helvetica, Arial, sans-serif"';
  return `<svg xmlns="http://www.w3.org/2000/svg" ${frame} ${pen}>${marks.join('')}</svg>`;
}

function base64(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text);
}

function colourOf(item: DrawItem): string {
  if ('color' in item && item.color && rgbOf(item.color)) return item.color;
  const grey = Math.round(Math.min(1, Math.max(0, Number(item.g) || 0)) * 255)
    .toString(16)
    .padStart(2, '0');
  return `#${grey}${grey}${grey}`;
}

const escaped = (text: string) =>
  text.replace(/[&<>"]/g, (char) => `&#${char.charCodeAt(0)};`).replace(/[\p{Cc}\ufffe\uffff]/gu, ' ');
