/// Points as text, one a line: x, y, z and then what the columns turn out to hold. A line of names above them
/// tells it; else the values do, on the first lines. PTS files begin with the number of their points.

import { bytesOf, eachLine, type Reading } from './bytes';
import { isPlace, type CloudFile, type CloudInfo } from './cloud';
import type { Keeper } from './keeper';
import { numbersOf } from './numbers';

/// Which column holds what; −1 where none does.
interface Columns {
  x: number;
  y: number;
  z: number;
  red: number; // green and blue follow
  intensity: number;
  code: number;
  scale: number; // of the colours, to 0 … 255
  comma: boolean; // decimal sign
}

const LOOK = 65536; // bytes that are looked at first
const MOST = 32; // columns

/**
 * Reads only the beginning of the file. Without a stated number, the count is the file's size
 * divided by the mean length of a line, say 1000000 / 25 = 40000, but at least the number of lines
 * seen.
 */
export async function readTextInfo(file: CloudFile): Promise<Partial<CloudInfo>> {
  const { lines, columns, stated, length } = await look(file);
  const count = stated ?? Math.max(lines.length, Math.round(file.size / length));
  return { count, estimate: stated === undefined, color: columns.red >= 0, intensity: columns.intensity >= 0, classes: columns.code >= 0, notes: [] };
}

/**
 * Finds the columns first, then goes through the file again from byte 0. Lines of the head drop
 * out when they have too few numbers or give no place. The result counts the points read,
 * including those the keeper didn't want.
 */
export async function scanText(file: CloudFile, keeper: Keeper, { signal, progress }: Reading): Promise<number> {
  const { columns } = await look(file);
  const { x, y, z, red, intensity, code, scale, comma } = columns;
  // One array serves all lines, so a value at n or beyond need not belong to the current line;
  // hence the checks against n below.
  const values = new Float64Array(MOST);
  const least = Math.max(x, y, z) + 1;
  let read = 0;
  await eachLine(
    file,
    0,
    (line) => {
      const n = numbersOf(line, values, comma);
      const [px, py, pz] = [values[x], values[y], values[z]];
      if (n < least || !isPlace(px, py, pz)) return;
      read++;
      keeper.bounds.add(px, py, pz);
      // A missing code counts as 0, and the mask keeps the index into codes within 0 … 255.
      const cls = code >= 0 && code < n ? values[code] & 255 : 0;
      keeper.codes[cls]++;
      if (!keeper.wants()) return;
      const colored = red >= 0 && red + 2 < n;
      const part = (at: number) => (colored ? Math.round(values[red + at] * scale) : 0);
      keeper.put(px, py, pz, part(0), part(1), part(2), intensity >= 0 && intensity < n ? values[intensity] : 0, cls);
    },
    signal,
    progress,
  );
  return read;
}

async function look(file: CloudFile) {
  const text = new TextDecoder().decode(await bytesOf(file, 0, LOOK));
  // A longer file is probably cut in the middle of a line, so the text ends at its last line
  // break.
  const whole = file.size <= LOOK ? text : text.slice(0, text.lastIndexOf('\n') + 1);
  const all = whole.split(/\r?\n/).filter((line) => line.trim());
  const comma = decimalComma(all);
  const numbers = (line: string) => {
    const values: number[] = Array.from({ length: MOST }, () => NaN);
    return values.slice(0, numbersOf(line, values, comma));
  };
  // The points begin at the first line, among the first eight, that starts with three finite
  // numbers. Lines above it are the head.
  const first = all.slice(0, 8).map(numbers).findIndex((values) => values.length >= 3 && values.slice(0, 3).every(Number.isFinite));
  const lines = first < 0 ? [] : all.slice(first);
  const head = first > 0 ? all.slice(0, first) : [];
  const stated = head.map((line) => /^\s*(\d+)\s*$/.exec(line)?.[1]).find(Boolean);
  // The line nearest to the points that has a letter in it. If it doesn't name x, y and z, the
  // values decide.
  const names = head.findLast((line) => /[a-z]/i.test(line));
  const columns = (names && namedColumns(names, comma)) || guessColumns(lines.slice(0, 500).map(numbers), /\.pts$/i.test(file.name), comma);
  return { lines, columns, stated: stated ? Number(stated) : undefined, length: lines.length ? whole.length / all.length : 1 };
}

/// "1,5 2,25 3,0" or "1,5;2,25;3,0".
function decimalComma(lines: readonly string[]): boolean {
  const sample = lines.slice(0, 20).filter((line) => /^[\s\d.,;+\-eE]+$/.test(line) && line.includes(','));
  // One line that fails is enough for a no: "1.5,2" has a point, "1, 2, 3" a space after a comma,
  // and "1,2,3" is a single field.
  return sample.length > 0 && sample.every((line) => !line.includes('.') && line.trim().split(/[\s;]+/).length >= 3 && !/,\s|,\d*,/.test(line));
}

function namedColumns(line: string, comma: boolean): Columns | null {
  const names = line.replace(/^[\s/#"]+/, '').toLowerCase().split(/[\s,;"]+/).filter(Boolean);
  // Tries a pattern on all names before it goes on to the next, so a plain "x" wins over an "x(m)"
  // further left.
  const find = (...wanted: RegExp[]) => wanted.map((each) => names.findIndex((name) => each.test(name))).find((at) => at >= 0) ?? -1;
  const [x, y, z] = [find(/^x$/, /^x\b/, /^east/), find(/^y$/, /^y\b/, /^north/), find(/^z$/, /^z\b/, /^(height|elev)/)];
  if (x < 0 || y < 0 || z < 0) return null;
  const red = find(/^(r|red)$/, /^red/, /^r\b/);
  return { x, y, z, red, intensity: find(/^i$/, /intens/, /reflect/), code: find(/^class/, /^label$/), scale: names[red]?.endsWith('f') ? 255 : 1, comma };
}

/// What the columns after x, y and z hold, by their values.
function guessColumns(rows: number[][], pts: boolean, comma: boolean): Columns {
  // The narrowest row sets the width, so a column that is tested exists in each row.
  const width = Math.min(...rows.map(({ length }) => length), MOST);
  const every = (from: number, test: (value: number) => boolean) =>
    from + 2 < width && rows.every((row) => test(row[from]) && test(row[from + 1]) && test(row[from + 2]));
  const bytes = (from: number) => every(from, (value) => Number.isInteger(value) && value >= 0 && value <= 255);
  const parts = (from: number) => every(from, (value) => value >= 0 && value <= 1) && rows.some((row) => row[from] % 1 || row[from + 1] % 1);
  const found = { x: 0, y: 1, z: 2, red: -1, intensity: -1, code: -1, scale: 1, comma };
  // A PTS file with seven columns or more is tried first as x, y, z, intensity and then colours;
  // others are tried first with the colours right after z.
  const red = (pts && width >= 7 ? [4, 3] : [3, 4]).find((from) => bytes(from) || parts(from)) ?? -1;
  if (red >= 0) found.red = red;
  if (red >= 0 && parts(red)) found.scale = 255;
  // Four or five columns leave no room for three colours after z, so the column at 3 is taken as
  // intensity.
  if (red === 4 || width === 4 || width === 5) found.intensity = 3;
  else if (red === 3 && width === 7) found.intensity = 6;
  return found;
}
