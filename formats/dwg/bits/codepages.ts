/// 8-bit text: the code pages that drawings before R2007 (and DXF files) name, and text written for them.

export type Decode = (bytes: Uint8Array) => string;

export interface CodePage {
  name: string; // as the header variable DWGCODEPAGE has it
  decode: Decode;
  known: boolean; // false when Windows-1252 stands in for it
}

/// Code points of the 256 bytes of Windows-1252; the five unassigned bytes keep their own number.
export const CP1252: Uint16Array = Uint16Array.from({ length: 256 }, (_, byte) => byte);
CP1252.set(
  [
    0x20ac, 0x81, 0x201a, 0x0192, 0x201e, 0x2026, 0x2020, 0x2021, 0x02c6, 0x2030, 0x0160, 0x2039, 0x0152, 0x8d, 0x017d, 0x8f,
    0x90, 0x2018, 0x2019, 0x201c, 0x201d, 0x2022, 0x2013, 0x2014, 0x02dc, 0x2122, 0x0161, 0x203a, 0x0153, 0x9d, 0x017e, 0x0178,
  ],
  0x80,
);

export const decode1252: Decode = (bytes) => decodeLatin1(Uint16Array.from(bytes, (byte) => CP1252[byte]));

/// One character for each value.
export function decodeLatin1(values: Uint8Array | Uint16Array): string {
  let text = '';
  for (let i = 0; i < values.length; i += RUN) text += String.fromCharCode(...values.subarray(i, i + RUN));
  return text;
}
const RUN = 8192; // as many arguments as every engine takes

/// The names by the number in the DWG file header.
const NAMES = [
  'UNDEFINED', 'ASCII', 'ISO8859-1', 'ISO8859-2', 'ISO8859-3', 'ISO8859-4', 'ISO8859-5', 'ISO8859-6', 'ISO8859-7', 'ISO8859-8',
  'ISO8859-9', 'DOS437', 'DOS850', 'DOS852', 'DOS855', 'DOS857', 'DOS860', 'DOS861', 'DOS863', 'DOS864', 'DOS865', 'DOS869',
  'DOS932', 'MACINTOSH', 'BIG5', 'KSC5601', 'JOHAB', 'DOS866', 'ANSI_1250', 'ANSI_1251', 'ANSI_1252', 'GB2312', 'ANSI_1253',
  'ANSI_1254', 'ANSI_1255', 'ANSI_1256', 'ANSI_1257', 'ANSI_874', 'ANSI_932', 'ANSI_936', 'ANSI_949', 'ANSI_950', 'ANSI_1361',
  'ANSI_1200', 'ANSI_1258',
];

/// What the platform's decoders call a page, where they have it.
const LABELS: Record<string, string> = {
  ...Object.fromEntries([2, 3, 4, 5, 6, 7, 8, 9].map((part) => [`ISO8859-${part}`, `iso-8859-${part}`])),
  ...Object.fromEntries([1250, 1251, 1253, 1254, 1255, 1256, 1257, 1258].map((page) => [`ANSI_${page}`, `windows-${page}`])),
  ANSI_874: 'windows-874',
  ANSI_932: 'shift_jis',
  ANSI_936: 'gbk',
  ANSI_949: 'euc-kr',
  ANSI_950: 'big5',
  ANSI_1200: 'utf-16le',
  DOS866: 'ibm866',
  DOS932: 'shift_jis',
  MACINTOSH: 'macintosh',
  BIG5: 'big5',
  KSC5601: 'euc-kr',
  GB2312: 'gbk',
};

/// The code page of a DWG file header's number.
export function codepageDecoder8(number: number): CodePage {
  return codepageByName(NAMES[number]);
}

/// The code page of a DWGCODEPAGE name.
export function codepageByName(name: string | undefined): CodePage {
  const page = name?.toUpperCase();
  if (!page) return { name: 'ANSI_1252', decode: decode1252, known: false };
  if (['ANSI_1252', 'UNDEFINED', 'ASCII', 'ISO8859-1'].includes(page)) return { name: page, decode: decode1252, known: true };
  const decoder = Object.hasOwn(LABELS, page) ? platformDecoder(LABELS[page]) : null;
  if (!decoder) return { name: page, decode: decode1252, known: false };
  const plain = page !== 'ANSI_1200'; // every other page has ASCII in its lower half
  return { name: page, known: true, decode: (bytes) => (plain && bytes.every((byte) => byte < 0x80) ? decode1252(bytes) : decoder.decode(bytes)) };
}

function platformDecoder(label: string): TextDecoder | null {
  try {
    return new TextDecoder(label);
  } catch {
    return null;
  }
}

/// Text as 8-bit bytes: what Windows-1252 shares with Latin-1 as it is, the rest as "\U+XXXX". Characters
/// beyond 0xFFFF have no such form; they become "?" and are counted in `encode1252.lost`.
export function encode1252(text: string): Uint8Array {
  const bytes: number[] = [];
  for (const character of cleanText(text)) {
    const code = character.codePointAt(0)!;
    if (code < 0x80 || (code >= 0xa0 && code <= 0xff)) bytes.push(code);
    else if (code > 0xffff) {
      bytes.push(0x3f);
      encode1252.lost++;
    } else for (const escaped of `\\U+${code.toString(16).toUpperCase().padStart(4, '0')}`) bytes.push(escaped.charCodeAt(0));
  }
  return Uint8Array.from(bytes);
}
encode1252.lost = 0;

/// "\U+0421" stands for a character that the text's own bytes cannot hold.
export function unescaped(text: string): string {
  return text.includes('\\U+') ? text.replace(/\\U\+([0-9A-Fa-f]{4})/g, (_, digits: string) => String.fromCharCode(Number.parseInt(digits, 16))) : text;
}

/// What every written text goes through: a zero character would end it for its reader.
export const cleanText = (text: string): string => (text.includes('\0') ? text.replaceAll('\0', '') : text);
