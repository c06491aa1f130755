/// The frame of a PDF file: numbered objects, the table of where each begins, and the trailer that names
/// the first. What the objects say is the business of those who write pages or documents.

import { joinBytes } from '../../base/bytes';

export interface PdfObject {
  /// The object as PDF text; the entries of its dictionary, without brackets, when it has a stream.
  text: string;
  stream?: Uint8Array;
}

/// The whole file. Objects are numbered from 1 in their order; `root` and `info` are such numbers.
export function pdfFile(objects: readonly PdfObject[], root: number, info: number): Uint8Array<ArrayBuffer> {
  const parts: Uint8Array[] = [];
  const starts: number[] = [];
  let length = 0;
  const put = (part: string | Uint8Array) => {
    const bytes = typeof part === 'string' ? new TextEncoder().encode(part) : part;
    parts.push(bytes);
    length += bytes.length;
  };

  put('%PDF-1.7\n');
  put(Uint8Array.of(0x25, 0xe2, 0xe3, 0xcf, 0xd3, 0x0a)); // tells transfers that the file isn't text
  objects.forEach(({ text, stream }, i) => {
    starts.push(length);
    put(`${i + 1} 0 obj\n`);
    if (stream) {
      put(`<< ${text} /Length ${stream.length} >>\nstream\n`);
      put(stream);
      put('\nendstream');
    } else put(text);
    put('\nendobj\n');
  });
  const table = length;
  // every row of the table is 20 bytes long, its blank before the line's end included
  const rows = starts.map((start) => `${String(start).padStart(10, '0')} 00000 n \n`).join('');
  put(`xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${rows}`);
  put(`trailer\n<< /Size ${objects.length + 1} /Root ${root} 0 R /Info ${info} 0 R >>\nstartxref\n${table}\n%%EOF\n`);

  return joinBytes(parts);
}

/// A number as PDF wants it: four decimals at most, never an exponent. What isn't a number is 0.
export function num(v: number): string {
  if (!Number.isFinite(v) || Math.abs(v) < 0.00005 || Math.abs(v) >= 1e15) return '0';
  const text = v.toFixed(4);
  let end = text.length;
  while (text[end - 1] === '0') end--;
  if (text[end - 1] === '.') end--;
  return text.slice(0, end);
}

/// A text for people (a document's title) in any script.
export function unicodeText(s: string): string {
  let hex = 'FEFF';
  for (let i = 0; i < s.length; i++) hex += s.charCodeAt(i).toString(16).toUpperCase().padStart(4, '0');
  return `<${hex}>`;
}
