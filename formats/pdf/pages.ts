/// Draw lists as a PDF, one page each. Text is set in Helvetica, which every reader has, so that it can be
/// searched and the file stays small. Characters that it lacks take the fonts that the caller hands in.

import { zlibSync } from 'fflate';
import { rgbOf, type DrawItem, type DrawList, type ImageItem, type LineItem, type TextItem } from './draw-list';
import { num, pdfFile, unicodeText, type PdfObject } from './file';
import { visualLine } from './fonts/bidi';
import { FontUse, segments, segmentWidth } from './fonts/embedded';
import type { TrueType } from './fonts/truetype';
import { textWidth, winAnsi } from './text';

export interface PdfPages {
  bytes: Uint8Array<ArrayBuffer>;
  missing: number; // characters drawn as "?", for want of a glyph
}

const K = 72 / 25.4; // points in a millimetre

interface Content {
  w: number; // mm
  h: number;
  bytes: Uint8Array<ArrayBuffer>;
  deflated: boolean;
  missing: number;
  pictures: ImageItem[]; // "I0" and so on in the content
}

/// A file that gets its pages one by one, so that a long set never stands in memory as drawings.
export class PdfOut {
  private readonly uses = new Map<TrueType, FontUse>();
  private readonly pages: Content[] = [];

  constructor(private readonly title = '') {}

  /// Packed by the platform, while the page stays usable. `fonts` are those that its texts may need.
  async add(list: DrawList, fonts: readonly TrueType[] = [], compress = true): Promise<void> {
    for (const font of fonts) if (!this.uses.has(font)) this.uses.set(font, new FontUse(font, `X${this.uses.size}`));
    const page = contentOf(list, [...this.uses.values()]);
    const packed = compress ? await deflate(page.bytes) : null;
    this.pages.push(packed ? { ...page, bytes: packed, deflated: true } : page);
  }

  get length(): number {
    return this.pages.length;
  }

  finish(): PdfPages {
    return assemble(this.pages, this.title, [...this.uses.values()]);
  }
}

export async function toPdf(lists: DrawList | readonly DrawList[], { title = '', compress = true, fonts = [] }: { title?: string; compress?: boolean; fonts?: readonly TrueType[] } = {}): Promise<PdfPages> {
  const out = new PdfOut(title);
  for (const list of 'items' in lists ? [lists] : lists) await out.add(list, fonts, compress);
  return out.finish();
}

/// The same at once, for those who can't wait.
export function setPdf(lists: readonly DrawList[], title = ''): PdfPages {
  const packed = lists.map((list) => contentOf(list)).map((page) => ({ ...page, bytes: new Uint8Array(zlibSync(page.bytes)), deflated: true }));
  return assemble(packed, title);
}

async function deflate(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array<ArrayBuffer> | null> {
  try {
    const packed = new Blob([bytes]).stream().pipeThrough(new CompressionStream('deflate'));
    return new Uint8Array(await new Response(packed).arrayBuffer());
  } catch {
    return null; // a plain page is a good page
  }
}

function assemble(pages: readonly Content[], title: string, uses: readonly FontUse[] = []): PdfPages {
  const first = 6; // the first page's number; each page is followed by its content
  const font = (name: string) => ({ text: `<< /Type /Font /Subtype /Type1 /BaseFont /${name} /Encoding /WinAnsiEncoding >>` });
  const objects: PdfObject[] = [
    { text: '<< /Type /Catalog /Pages 2 0 R /ViewerPreferences << /PrintScaling /None >> >>' }, // a scale must print true
    { text: `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, i) => `${first + 2 * i} 0 R`).join(' ')}] >>` },
    { text: title ? `<< /Title ${unicodeText(title)} >>` : '<< >>' },
    font('Helvetica'),
    font('Helvetica-Bold'),
  ];
  // pictures come after all pages; one that stands on several is written once
  const pictures = [...new Map(pages.flatMap((page) => page.pictures.map((picture) => [picture.jpeg, picture] as const))).values()];
  const numberOf = ({ jpeg }: ImageItem) => first + 2 * pages.length + pictures.findIndex((each) => each.jpeg === jpeg);
  // then the fonts that were used
  const embedded: PdfObject[] = [];
  const named = uses.flatMap((use) => {
    if (!use.used) return [];
    const at = first + 2 * pages.length + pictures.length + embedded.length;
    embedded.push(...use.objects(at));
    return ` /${use.name} ${at} 0 R`;
  });
  pages.forEach(({ w, h, bytes, deflated, pictures: own }, i) => {
    const shown = own.length ? ` /XObject << ${own.map((picture, at) => `/I${at} ${numberOf(picture)} 0 R`).join(' ')} >>` : '';
    const fonts = `/Font << /F1 4 0 R /F2 5 0 R${named.join('')} >>${shown}`;
    const box = `[0 0 ${num(w * K)} ${num(h * K)}]`;
    objects.push({ text: `<< /Type /Page /Parent 2 0 R /MediaBox ${box} /Resources << ${fonts} >> /Contents ${first + 2 * i + 1} 0 R >>` });
    objects.push({ text: deflated ? '/Filter /FlateDecode' : '', stream: bytes });
  });
  for (const { jpeg, px } of pictures) {
    objects.push({ text: `/Type /XObject /Subtype /Image /Width ${num(px[0])} /Height ${num(px[1])} /ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter /DCTDecode`, stream: jpeg });
  }
  objects.push(...embedded);
  return { bytes: pdfFile(objects, 1, 3), missing: pages.reduce((sum, page) => sum + page.missing, 0) };
}

function contentOf({ w, h, items }: DrawList, uses: readonly FontUse[] = []): Content {
  const ops = ['1 j']; // round joins: no spikes where a line turns sharply
  let missing = 0;
  const pictures: ImageItem[] = [];
  // what the page's pen is set to, so that it is only told what changes
  const pen = { width: '', dash: '[] 0 d', cap: '', stroke: '', fill: '' };
  const set = (what: keyof typeof pen, op: string) => {
    if (pen[what] !== op) ops.push((pen[what] = op));
  };
  for (const item of items) {
    if (item.t === 'line' && item.pts.length > 1) {
      const dash = dashOf(item);
      set('width', `${num(item.w * K)} w`);
      set('dash', dash);
      set('cap', dash === '[] 0 d' ? '1 J' : '0 J'); // round ends would close short gaps
      set('stroke', colourOf(item, 'G', 'RG'));
      ops.push(`${pathOf(item.pts)} S`);
    } else if (item.t === 'fill') {
      const rings = item.polys.filter((ring) => ring.length > 2);
      if (!rings.length) continue;
      set('fill', colourOf(item, 'g', 'rg'));
      ops.push(`${rings.map((ring) => `${pathOf(ring)} h`).join(' ')} f*`);
    } else if (item.t === 'text' && item.s) {
      const { shows, width, missing: lost } = textOps(item, uses);
      missing += lost;
      const text = shows.replace(' Tf ', () => ` Tf ${placeOf(item, width)} Tm `); // each part goes on where the last one ended
      if (item.halo) {
        set('width', `${num(2 * item.halo * K)} w`);
        set('dash', '[] 0 d');
        set('stroke', '1 G');
        ops.push(`/Artifact BMC BT 1 Tr ${text} 0 Tr ET EMC`); // no text to whoever searches or reads aloud
      }
      set('fill', colourOf(item, 'g', 'rg'));
      ops.push(`BT ${text} ET`);
    } else if (item.t === 'image') {
      const [[x, y], [ax, ay], [bx, by]] = item.corners;
      const part = item.clip ? `${[item.clip[0], item.clip[1], item.clip[2] - item.clip[0], item.clip[3] - item.clip[1]].map((value) => num(value * K)).join(' ')} re W n ` : '';
      ops.push(`q ${part}${[ax - x, ay - y, bx - x, by - y, x, y].map((value) => num(value * K)).join(' ')} cm /I${pictures.push(item) - 1} Do Q`);
    }
  }
  return { w, h, bytes: new TextEncoder().encode(ops.join('\n')), deflated: false, missing, pictures };
}

function pathOf(pts: LineItem['pts']): string {
  const path = pts.map(([x, y], i) => `${num(x * K)} ${num(y * K)} ${i ? 'l' : 'm'}`);
  const [start, end] = [pts[0], pts[pts.length - 1]];
  // closing the path joins its ends like any other corner
  if (pts.length > 3 && start && end && start[0] === end[0] && start[1] === end[1]) path[path.length - 1] = 'h';
  return path.join(' ');
}

function dashOf({ dash = [] }: LineItem): string {
  const usable = dash.every((length) => length >= 0 && length < Infinity) && dash.some((length) => length > 0);
  return usable ? `[${dash.map((length) => num(length * K)).join(' ')}] 0 d` : '[] 0 d';
}

function colourOf(item: DrawItem, grey: string, colour: string): string {
  const rgb = 'color' in item ? rgbOf(item.color) : null;
  return rgb ? `${rgb.map(num).join(' ')} ${colour}` : `${num(Math.min(1, Math.max(0, item.g ?? 0)))} ${grey}`;
}

/// What shows a text, font by font, and how far it runs. Most texts need no other font than the usual one.
function textOps({ s, size, bold, visual }: TextItem, uses: readonly FontUse[]): { shows: string; width: number; missing: number } {
  const usual = `/${bold ? 'F2' : 'F1'} ${num(size)} Tf`;
  const whole = winAnsi(s);
  if (!whole.missing || !uses.length) return { shows: `${usual} (${whole.str}) Tj`, width: textWidth(s, size, bold), missing: whole.missing };
  const parts = segments(visual ? s : visualLine(s).text, uses, bold);
  let missing = 0;
  const shows = parts.map(({ text, use }) => {
    if (use) return `/${use.name} ${num(size)} Tf <${use.encode(text)}> Tj`;
    const { str, missing: lost } = winAnsi(text);
    missing += lost;
    return `${usual} (${str}) Tj`;
  });
  return { shows: shows.join(' '), width: parts.reduce((sum, part) => sum + segmentWidth(part, size, bold), 0), missing };
}

/// The matrix that puts a text's start where its alignment and turn want it.
function placeOf({ x, y, align = 'center', rot = 0 }: TextItem, width: number): string {
  const back = align === 'left' ? 0 : align === 'center' ? width / 2 : width;
  const [cos, sin] = [Math.cos(rot), Math.sin(rot)];
  return [cos, sin, -sin, cos, x * K - back * cos, y * K - back * sin].map(num).join(' ');
}
