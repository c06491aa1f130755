/// Pages of text, lines and rectangles as a PDF file, in the Helvetica that every reader has. Sizes are in points and
/// count from the upper left corner. Letters beyond Western European ones are written without their marks, or as "?".

export const A4 = { width: 595, height: 842 };

export interface TextStyle {
  size?: number;
  bold?: boolean;
  align?: 'left' | 'right' | 'middle';
  upright?: boolean; // reads from the foot up
  grey?: number; // 0 is black
}

/// Widths of the characters from the blank to "~" in thousandths of the size.
const WIDTHS = (
  '278 278 355 556 556 889 667 191 333 333 389 584 278 333 278 278 556 556 556 556 556 556 556 556 556 556 278 278 584 584 584 556 ' +
  '1015 667 667 722 722 667 611 778 722 278 500 667 556 833 722 778 667 778 722 667 611 722 667 944 667 667 611 278 278 278 469 556 ' +
  '333 556 556 500 556 556 278 556 556 222 222 500 222 833 556 556 556 556 333 500 278 556 500 722 500 500 500 334 260 334 584'
)
  .split(' ')
  .map(Number);

/// The signs of the Windows alphabet that Unicode has elsewhere.
const SIGNS: Record<string, number> = {
  '€': 0x80, '‚': 0x82, '„': 0x84, '…': 0x85, '‘': 0x91, '’': 0x92, '“': 0x93, '”': 0x94, '•': 0x95, '–': 0x96, '—': 0x97, '™': 0x99,
  Š: 0x8a, š: 0x9a, Ž: 0x8e, ž: 0x9e, Œ: 0x8c, œ: 0x9c, Ł: 0x4c, ł: 0x6c, Đ: 0x44, đ: 0x64, ı: 0x69,
};

/**
 * Codes that Latin-1 and the Windows alphabet share pass unchanged, then come the signs with a
 * place of their own, then any white space as a blank. What is left is taken apart and its base
 * letter used, so "ą" becomes "a". "Ł" is in the table because Unicode does not take it apart.
 */
function byteOf(sign: string): number {
  const code = sign.codePointAt(0)!;
  if ((code >= 32 && code < 127) || (code >= 0xa0 && code < 0x100)) return code;
  if (SIGNS[sign]) return SIGNS[sign];
  if (/\s/.test(sign)) return 32;
  const plain = sign.normalize('NFD').codePointAt(0)!;
  return plain >= 32 && plain < 127 ? plain : 63;
}

/**
 * Composing first turns an "e" with a separate accent into one "é"; otherwise the accent would be
 * written as a "?" of its own.
 */
const bytesOf = (text: string): number[] => [...text.normalize('NFC')].map(byteOf);

/**
 * Bytes beyond "~" count as 556, and bold adds a flat 6 %, so these widths are estimates. "€ 5" is
 * 556 + 278 + 556 = 1390, or 12.51 points at size 9.
 */
export const widthOf = (text: string, size: number, bold = false): number =>
  bytesOf(text).reduce((sum, byte) => sum + (WIDTHS[byte - 32] ?? 556), 0) * (size / 1000) * (bold ? 1.06 : 1);

/// A text that is too wide ends in three dots.
export function fitted(text: string, width: number, size: number, bold = false): string {
  if (widthOf(text, size, bold) <= width) return text;
  const signs = [...text];
  // Signs are taken from the end until the rest fits with the dots. If not even the dots fit, they
  // are returned alone.
  while (signs.length && widthOf(`${signs.join('')}…`, size, bold) > width) signs.pop();
  return `${signs.join('')}…`;
}

/**
 * Collects drawing commands for each page as text and turns them into a file in `bytes`. A page
 * must be added before anything is drawn; lines and boxes go on the last page, while text can also
 * go on an earlier one.
 */
export class PdfPages {
  private readonly pages: string[][] = [];

  constructor(
    private readonly title: string,
    readonly size = A4,
  ) {}

  get count(): number {
    return this.pages.length;
  }

  add(): void {
    this.pages.push([]);
  }

  text(x: number, y: number, words: string, { size = 9, bold = false, align = 'left', upright = false, grey = 0 }: TextStyle = {}, page = this.count - 1): void {
    const long = widthOf(words, size, bold);
    const back = align === 'right' ? long : align === 'middle' ? long / 2 : 0;
    // Alignment moves the start back along the reading direction: to the left for level text, down
    // the page for upright text, as PDF counts y upwards.
    const [dx, dy] = upright ? [0, -back] : [-back, 0];
    const turn = upright ? '0 1 -1 0' : '1 0 0 1';
    // Written as hex digits, so brackets and backslashes need no escaping and the file stays
    // ASCII.
    const written = bytesOf(words).map((byte) => byte.toString(16).padStart(2, '0')).join('');
    this.pages[page].push(`BT ${n(grey)} g /${bold ? 'B' : 'R'} ${n(size)} Tf ${turn} ${n(x + dx)} ${n(this.size.height - y + dy)} Tm <${written}> Tj ET`);
  }

  line(x0: number, y0: number, x1: number, y1: number, width = 0.5, grey = 0.7): void {
    this.pages.at(-1)!.push(`${n(grey)} G ${n(width)} w ${n(x0)} ${n(this.size.height - y0)} m ${n(x1)} ${n(this.size.height - y1)} l S`);
  }

  box(x: number, y: number, width: number, height: number, fill = 0.94): void {
    // PDF wants the lower left corner, so the height is taken off as well: a box 20 high at y 40
    // on an A4 page starts at 842 - 40 - 20 = 782.
    this.pages.at(-1)!.push(`${n(fill)} g 0.2 G 0.4 w ${n(x)} ${n(this.size.height - y - height)} ${n(width)} ${n(height)} re B`);
  }

  bytes(): Uint8Array {
    const objects: string[] = [];
    // Objects are numbered by their order: catalog 1, page tree 2, fonts 3 and 4, title 5. Page i
    // is 6 + 2i and its content the number after it. Another object before the pages must change
    // this number and the references written below.
    const first = 6; // of the pages' objects, two for each
    // The title is UTF-16 behind its byte order mark, so "Ł" is kept here as 0141.
    const title = `FEFF${[...this.title].flatMap((sign) => sign.split('')).map((unit) => unit.charCodeAt(0).toString(16).padStart(4, '0')).join('')}`;
    objects.push('<< /Type /Catalog /Pages 2 0 R >>');
    objects.push(`<< /Type /Pages /Count ${this.count} /Kids [${this.pages.map((_, i) => `${first + 2 * i} 0 R`).join(' ')}] >>`);
    for (const font of ['Helvetica', 'Helvetica-Bold']) objects.push(`<< /Type /Font /Subtype /Type1 /BaseFont /${font} /Encoding /WinAnsiEncoding >>`);
    objects.push(`<< /Title <${title}> >>`);
    this.pages.forEach((page, i) => {
      const content = page.join('\n');
      objects.push(`<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${this.size.width} ${this.size.height}] /Resources << /Font << /R 3 0 R /B 4 0 R >> >> /Contents ${first + 2 * i + 1} 0 R >>`);
      objects.push(`<< /Length ${content.length} >>\nstream\n${content}\nendstream`);
    });
    let file = '%PDF-1.4\n';
    const places = objects.map((object, i) => {
      // The length in characters serves as a byte offset, which holds only while everything in the
      // file is ASCII.
      const at = file.length;
      file += `${i + 1} 0 obj\n${object}\nendobj\n`;
      return at;
    });
    const table = file.length;
    // Each entry must be exactly 20 bytes long, hence the blank before the line end. The first
    // entry is the free object 0, so the table has one more than there are objects.
    file += `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.map((at) => `${String(at).padStart(10, '0')} 00000 n \n`).join('')}`;
    file += `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R /Info 5 0 R >>\nstartxref\n${table}\n%%EOF\n`;
    return new TextEncoder().encode(file); // all of it is ASCII
  }
}

/**
 * Rounding also turns tiny values into 0, which would otherwise be printed with an exponent that
 * PDF does not know.
 */
const n = (value: number): string => String(Math.round(value * 100) / 100);
