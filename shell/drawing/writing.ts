/// Texts of a drawing without their format codes, and how wide they run.

import type { MTextFields } from '../../formats/dwg/entities';

/// Symbols that "%%" and a letter stand for.
const SYMBOLS: Readonly<Record<string, string>> = { d: '°', p: '±', c: '⌀', '%': '%' };

const characters = (text: string) => text.replace(/\\U\+([0-9A-Fa-f]{4})/g, (_, digits: string) => String.fromCharCode(Number.parseInt(digits, 16)));

/// One line of TEXT: "%%d" is a degree sign, "%%u" switches underlining, "%%176" is a character by its number.
export function plainText(value: string): string {
  return characters(value)
    .replace(/%%(\d{3})/g, (_, number: string) => String.fromCharCode(Number(number)))
    .replace(/%%([dpc%])/gi, (_, letter: string) => SYMBOLS[letter.toLowerCase()])
    .replace(/%%[uokn]/gi, '');
}

const STOP = '\u0001'; // stands for a character that was escaped, while the codes are taken out

/// The lines of MTEXT.
export function mtextLines(value: string): string[] {
  const kept: string[] = [];
  const text = characters(value)
    .replace(/\\([\\{}])/g, (_, character: string) => `${STOP}${kept.push(character) - 1}${STOP}`)
    .replace(/\\S([^;]*?)([/^#])([^;]*);/g, (_, over: string, sign: string, under: string) => (sign === '^' ? `${over}${over && under ? ' ' : ''}${under}` : `${over}/${under}`).trim())
    .replace(/\\[ACFHQTWcfp][^;\\]*;/g, '')
    .replace(/\\~/g, '\u00a0')
    .replace(/\\[PXN]|\r\n|\r|\n/g, '\n')
    .replace(/\\[LlOoKk]/g, '')
    .replace(/[{}]/g, '');
  return plainText(text)
    .replace(new RegExp(`${STOP}(\\d+)${STOP}`, 'g'), (_, at: string) => kept[Number(at)])
    .split('\n')
    .map((line) => line.replace(/\t/g, '    '));
}

/// Widths of the printable ASCII characters in a plain sans serif type, in thousandths of its size.
const WIDTHS =
  '278,278,355,556,556,889,667,191,333,333,389,584,278,333,278,278,556,556,556,556,556,556,556,556,556,556,278,278,584,584,584,556,1015,667,667,722,722,667,611,778,722,278,500,667,556,833,722,778,667,778,722,667,611,722,667,944,667,667,611,278,278,278,469,556,333,556,556,500,556,556,278,556,556,222,222,500,222,833,556,556,556,556,333,500,278,556,500,722,500,500,500,334,260,334,584'
    .split(',')
    .map(Number);
/// Texts are measured by their capitals, which are so much of the type's size.
export const CAPITALS = 0.716;

/// How far a line runs, in heights of its capitals.
export function runOf(line: string): number {
  let width = 0;
  for (let i = 0; i < line.length; i++) width += WIDTHS[line.charCodeAt(i) - 32] ?? (line.charCodeAt(i) > 0x2e80 ? 1000 : 556);
  return width / 1000 / CAPITALS;
}

/// Breaks a line at its blanks so that each part runs no further than `width` heights.
export function wrap(line: string, width: number): string[] {
  if (!(width > 0) || runOf(line) <= width) return [line];
  const lines: string[] = [];
  let open = '';
  for (const word of line.split(/(?<= )/)) {
    if (open && runOf((open + word).trimEnd()) > width) {
      lines.push(open.trimEnd());
      open = word;
    } else open += word;
  }
  return [...lines, open];
}

/// The corners of a frame round the lines of MTEXT, closed, from its insertion point and along its lines.
export function frameRound({ value = '', width = 0, height = 0, attach = 1, lineSpacing = 1 }: Partial<MTextFields>, gap: number): [x: number, y: number][] {
  const lines = mtextLines(value).flatMap((line) => wrap(line, width / (height || 1)));
  while (lines.length && !lines[lines.length - 1].trim()) lines.pop();
  if (!lines.length || !(height > 0)) return [];
  const wide = lines.reduce((most, line) => Math.max(most, runOf(line.trimEnd())), 0) * height;
  const high = height + height * 1.667 * (lineSpacing || 1) * (lines.length - 1);
  const left = (-wide * ((attach - 1) % 3)) / 2 - gap;
  const top = (high * Math.floor((attach - 1) / 3)) / 2 + gap;
  const [right, bottom] = [left + wide + 2 * gap, top - high - 2 * gap];
  return [[left, top], [right, top], [right, bottom], [left, bottom], [left, top]];
}
