/// Plot style files: a short head, then a text packed with zlib. Colour tables end with ".ctb", named ones with ".stb".
/// Programs write their texts differently, with strings that nobody closes; all that say the same are read.

import { unzlibSync, zlibSync } from 'fflate';
import { CAPS, cleanColourTable, cleanNamedStyles, DEFAULT_PEN, greyOf, JOINS, type ColourTable, type NamedTable, type PlotPen, type PlotStyleTable } from './tables';

const HEAD = { ctb: 'PIAFILEVERSION_2.0,CTBVER1,compress\r\npmzlibcodec', stb: 'PIAFILEVERSION_2.0,STBVER1,compress\r\npmzlibcodec' };
/**
 * Used when a table brings no list of its own. Pens refer to a width by its place in the list, not
 * by its value.
 */
const WIDTHS = [0, 0.05, 0.09, 0.1, 0.13, 0.15, 0.18, 0.2, 0.25, 0.3, 0.35, 0.4, 0.45, 0.5, 0.53, 0.6, 0.65, 0.7, 0.8, 0.9, 1, 1.06, 1.2, 1.4, 1.58, 2, 2.11];
/// The numbers that stand for what the object has itself.
const OWN = { color: 0xc3ffffff | 0, linetype: 31, fill: 73, cap: 4, join: 5 };
/**
 * The top byte marks a colour that is written out; the lower three hold red, green and blue.
 */
const EXPLICIT = 0xc2000000;
const MOST = 16 * 1024 * 1024; // characters of a packed text

const isNamed = (table: PlotStyleTable): table is NamedTable => 'named' in table;

/**
 * Brings both kinds of table to one list of pens and writes them alike. A colour table gets all
 * 255 entries, with the default pen where it has none.
 */
export function tableText(table: PlotStyleTable): string {
  const pens = isNamed(table)
    ? table.styles.map((style) => ({ pen: style as PlotPen, name: style.name, description: style.description, color: style.color }))
    : Array.from({ length: 255 }, (_, i) => {
        // Pens are keyed from 1, entries are numbered from 0: entry 0 is "Color_1".
        const pen = table.pens[i + 1] ?? DEFAULT_PEN;
        return { pen, name: `Color_${i + 1}`, description: '', color: pen.color ?? (pen.gray ? greyOf(i + 1) : null) };
      });
  // Holds each width a pen uses, so that `indexOf` finds it. Sorting puts 0 first, and place 0 is
  // what a pen without a width is given. In the standard list 0.25 is at place 8, written as
  // "lineweight=8", and `penFromValues` looks it up there again.
  const widths = [...new Set([0, ...((isNamed(table) && table.lwList) || WIDTHS), ...pens.flatMap(({ pen }) => pen.lw ?? [])])].sort((a, b) => a - b);
  // The quote is opened and not closed. Quotes inside become apostrophes and control characters
  // blanks, since a line break would end the entry.
  const text = (value: string) => `"${value.replaceAll('"', "'").replace(/\p{Cc}/gu, ' ')}`;
  const entry = ({ pen, name, description, color }: (typeof pens)[number], i: number) => {
    // Stored as a signed 32-bit number: "#ff0000" gives 0xc2ff0000, written as -1023475712.
    const number = color ? (EXPLICIT | parseInt(color.slice(1), 16)) | 0 : OWN.color;
    return [
      ` ${i}{`,
      `  name=${text(name)}`, `  localized_name=${text(name)}`, `  description=${text(description)}`,
      `  color=${number}`, `  mode_color=${number}`, '  color_policy=1', '  physical_pen_number=0', '  virtual_pen_number=0', `  screen=${pen.screen}`,
      '  linepattern_size=0.5', `  linetype=${OWN.linetype}`, '  adaptive_linetype=TRUE', `  lineweight=${pen.lw === null ? 0 : Math.max(1, widths.indexOf(pen.lw))}`,
      `  fill_style=${OWN.fill}`, `  end_style=${pen.cap ? CAPS.indexOf(pen.cap) : OWN.cap}`, `  join_style=${pen.join ? JOINS.indexOf(pen.join) : OWN.join}`,
      ' }',
    ];
  };
  return [
    `description=${text(table.description)}`, `aci_table_available=${isNamed(table) ? 'FALSE' : 'TRUE'}`, 'scale_factor=1.0', 'apply_factor=FALSE', 'custom_lineweight_display_units=0',
    ...(isNamed(table) ? [] : ['aci_table{', ...pens.map(({ name }, i) => ` ${i}=${text(name)}`), '}']),
    'plot_style{', ...pens.flatMap(entry), '}',
    'custom_lineweight_table{', ...widths.map((width, i) => ` ${i}=${width.toFixed(3)}`), '}',
    '',
  ].join('\r\n');
}

/**
 * The file is the head, three numbers of four bytes, low byte first, and the packed text. The
 * numbers are the checksum and, in bytes, the lengths of the plain and the packed text.
 */
export function writeTable(table: PlotStyleTable): Uint8Array<ArrayBuffer> {
  const plain = new TextEncoder().encode(tableText(table));
  const packed = zlibSync(plain);
  const head = new TextEncoder().encode(HEAD[isNamed(table) ? 'stb' : 'ctb']);
  const bytes = new Uint8Array(head.length + 12 + packed.length);
  bytes.set(head);
  const numbers = new DataView(bytes.buffer, head.length, 12);
  // This checksum is taken over the packed bytes; the one that zlib itself appends covers the
  // plain text.
  [adler32(packed), plain.length, packed.length].forEach((value, i) => numbers.setUint32(i * 4, value, true));
  bytes.set(packed, head.length + 12);
  return bytes;
}

/// The checksum of zlib (RFC 1950).
function adler32(bytes: Uint8Array): number {
  let [a, b] = [1, 0];
  for (const byte of bytes) {
    a = (a + byte) % 65521;
    b = (b + a) % 65521;
  }
  // The shift can make the number negative, and `>>> 0` makes it unsigned again. The single byte
  // 0x61 gives 98 for both sums, so 0x00620062.
  return ((b << 16) | a) >>> 0;
}

// Reading

const latin = (bytes: Uint8Array) => new TextDecoder('latin1').decode(bytes);
const isTable = (text: string) => /plot_style|aci_table/.test(text);

/// The text of a table file, packed or plain; empty when there is none.
export function textOf(bytes: Uint8Array): string {
  if (isTable(latin(bytes.subarray(0, 200_000)))) return latin(bytes);
  // The head isn't parsed; the start of the packed text is searched for. In files from
  // `writeTable` it is at byte 60, after 48 of head and 12 of numbers.
  for (let at = 8; at < Math.min(600, bytes.length - 2); at++) {
    // The usual first two bytes of a zlib stream. They can also turn up by chance, in the checksum
    // for instance, so a failed attempt moves on to the next place.
    if (bytes[at] !== 0x78 || ![0x01, 0x5e, 0x9c, 0xda].includes(bytes[at + 1])) continue;
    try {
      // a fixed room, so that a small file can't unpack without end
      const text = latin(unzlibSync(bytes.subarray(at), { out: new Uint8Array(MOST) }));
      if (isTable(text)) return text;
    } catch {
      // another place may be the right one
    }
  }
  return '';
}

type Entries = { [key: string]: string | Entries };

/// Lines of "key=value" with groups in braces.
function parse(text: string): Entries {
  // Without a prototype, a key such as "constructor" from a file is an ordinary key, and one that
  // is absent gives undefined.
  const root: Entries = Object.create(null) as Entries;
  // The last one is the group being filled. The root is never taken off, so a brace too many does
  // no harm.
  const open: Entries[] = [root];
  for (const raw of text.split(/\r?\n|\0/)) {
    const line = raw.trim();
    const group = /^([\w.]+)\s*\{$/.exec(line);
    // Of a quoted value the opening quote is removed, and the closing one if it is there: "abc
    // with or without its end gives abc.
    const pair = /^([\w.]+)\s*=\s*(.*)$/.exec(line);
    if (group && open.length < 8) {
      const inner = Object.create(null) as Entries;
      open[open.length - 1][group[1]] = inner;
      open.push(inner);
    } else if (line === '}' && open.length > 1) open.pop();
    else if (pair) open[open.length - 1][pair[1]] = pair[2].replace(/^"(.*?)"?$/, '$1');
  }
  // Groups are attached when they open, so one that is never closed is still in the result.
  return root;
}

/**
 * Plain strings are passed over. An `aci_table` that merely lists names therefore yields no pens,
 * while one that holds groups does.
 */
const groupsOf = (value: string | Entries | undefined): Entries[] => (typeof value === 'object' ? Object.values(value).filter((each): each is Entries => typeof each === 'object') : []);
const said = (value: string | Entries | undefined): string => (typeof value === 'string' ? value : '');

export function penFromValues(values: Readonly<Record<string, string | Entries>>, widths: readonly number[]): PlotPen {
  // Takes plain decimals; an absent key, a group or other text gives null.
  const number = (key: string): number | null => (/^-?\d+(\.\d+)?$/.test(said(values[key])) ? Number(values[key]) : null);
  // Turns the signed number back: -1023475712 becomes 0xc2ff0000, so "#ff0000". An absent colour
  // becomes 0xffffffff, which below means the object's own, as does the top byte 0xc3.
  const color = (number('color') ?? -1) >>> 0;
  // A screen outside 0 to 99 becomes 100. Lineweight 0, or a place the list lacks, gives null.
  const [screen, lineweight, cap, join] = ['screen', 'lineweight', 'end_style', 'join_style'].map(number);
  return {
    ...DEFAULT_PEN,
    color: color === 0xffffffff || color >>> 24 === 0xc3 ? null : `#${(color & 0xffffff).toString(16).padStart(6, '0')}`,
    screen: screen !== null && screen >= 0 && screen < 100 ? Math.round(screen) : 100,
    lw: lineweight && Number.isInteger(lineweight) && widths[lineweight] !== undefined ? Math.round(widths[lineweight] * 1000) / 1000 : null,
    cap: cap === null ? null : (CAPS[cap] ?? null),
    join: join === null ? null : (JOINS[join] ?? null),
  };
}

/// The table of a file, under the file's name; null when it holds none.
export function readTable(bytes: Uint8Array, file: string): PlotStyleTable | null {
  const text = textOf(bytes);
  if (!text) return null;
  const all = parse(text);
  const listed = all.custom_lineweight_table ?? all.lineweight_table;
  // Sorted as numbers, so that 10 follows 9 and the place in the list is the one pens refer to.
  // Without a list every pen's width is null.
  const widths = typeof listed === 'object' ? Object.keys(listed).sort((a, b) => Number(a) - Number(b)).map((key) => Number(said(listed[key]))) : [];
  const name = file.replace(/\.(ctb|stb)$/i, '');
  const styles = [...groupsOf(all.plot_style), ...groupsOf(all.aci_table)].map((values) => ({ ...penFromValues(values, widths), name: said(values.name), description: said(values.description) }));
  // The file's own statement decides. Where it is absent, a single style named like "Color_7"
  // makes it a colour table.
  const colours = said(all.aci_table_available) === 'TRUE' || (!said(all.aci_table_available) && styles.some((style) => /^Color_\d+$/.test(style.name)));
  if (!colours) return cleanNamedStyles({ styles, description: said(all.description), lwList: widths }, name);
  // "Color_7" goes under the key 7, and styles with other names are left out. If a number comes
  // twice, the later one stays.
  const pens = Object.fromEntries(styles.flatMap((style) => (/^Color_\d+$/.test(style.name) ? [[style.name.slice(6), style]] : [])));
  return cleanColourTable({ name, description: said(all.description), pens }) as ColourTable | null;
}
