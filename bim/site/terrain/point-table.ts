/// Tables of surveyed points as offices send them: with a row of column names in many languages, semicolons, tabs or
/// blanks between the columns, and a comma for the decimal point. Without names, the engine tells the columns.

import { parsePointText, type GroundPoint } from '../../../engines/terrain';

/// What surveyors call the columns. "Y" and "X" stand for east and north in some countries and the other way round in
/// others, so they count as they are meant in a drawing.
const NAMES = {
  x: /^(x|e|east(ing)?s?|rechts(wert)?|ost(wert)?|este|est)$/,
  y: /^(y|n|north(ing)?s?|hoch(wert)?|nord(wert)?|norte)$/,
  z: /^(z|h|height|elev(ation)?|level|rl|alt(itude)?|hohe|cota|quota)$/,
};

export function parsePoints(text: string, format = 'auto'): GroundPoint[] {
  const lines = text.replace(/^\ufeff/, '').split(/\r\n?|\n/).filter((line) => line.trim() && !line.trim().startsWith('#'));
  const separator = [';', '\t'].find((each) => lines.filter((line) => line.includes(each)).length > lines.length / 2);
  // blanks stand between the columns where every comma is inside a number and there are blanks enough
  const blanks = !separator && lines.every((line) => !/\d,\d/.test(line) || (line.trim().match(/\s+/g)?.length ?? 0) >= 2) && lines.some((line) => /\d,\d/.test(line));
  const cells = (line: string) => line.split(separator ?? (blanks ? /\s+/ : /\s*,\s*/)).map((cell) => cell.trim().replace(/^"(.*)"$/, '$1').trim());
  // "5.405.210,11" and "5 405 210,11" are one number
  const whole = (cell: string) => (/^[+-]?\d{1,3}([.\s'’]\d{3})+(,\d+)?$/.test(cell) && (cell.includes(',') || /[\s'’]|\..*\./.test(cell)) ? cell.replace(/[.\s'’]/g, '') : cell);
  const decimal = separator || blanks ? (cell: string) => whole(cell).replace(/^([+-]?\d+),(\d+)$/, '$1.$2') : (cell: string) => cell;

  const head = cells(lines[0] ?? '').map((cell) => cell.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase().replace(/[\s[(].*$/, ''));
  const [x, y, z] = [NAMES.x, NAMES.y, NAMES.z].map((name) => head.findIndex((cell) => name.test(cell)));
  if (x >= 0 && y >= 0 && z >= 0) {
    return lines.slice(1).flatMap((line) => {
      const row = cells(line).map(decimal);
      const [east, north, height] = [x, y, z].map((column) => (row[column] ? Number(row[column]) : NaN));
      return [east, north, height].every(Number.isFinite) ? [{ x: east, y: north, z: height }] : [];
    });
  }
  return parsePointText(separator || blanks ? lines.map((line) => cells(line).map(decimal).join(',')).join('\n') : text, format);
}
