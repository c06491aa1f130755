/// Point files as survey instruments read and write them: a row for each point, the columns named by their letters. And the
/// comparison of what was set out with what was built. Lengths are in the file's own unit.

import { parseCsv, readCsvCell, separatorOf, type Cell } from '../../../base/csv';

export interface FieldPoint {
  n: string; // its name
  x: number; // easting
  y: number; // northing
  z: number; // height; NaN where there is none
  d: string; // what it is
}

type Letter = 'P' | 'N' | 'E' | 'Z' | 'D';

/// P name, N northing, E easting, Z height, D description.
export const POINT_FORMATS = ['PNEZD', 'PENZD', 'PNEZ', 'PENZ', 'NEZD', 'ENZD', 'NEZ', 'ENZ'] as const;
export type PointFormat = (typeof POINT_FORMATS)[number];
const READ_FORMATS: readonly string[] = [...POINT_FORMATS, 'PNE', 'PEN', 'PNED', 'PEND', 'NE', 'EN', 'PDNEZ', 'PDENZ'];

/// The points in the order in which a person reads a plan: row by row from the north, each from the west.
export function planOrder<P extends { x: number; y: number }>(points: readonly P[], row = 500): P[] {
  const left = [...points].sort((a, b) => b.y - a.y);
  const found: P[] = [];
  while (left.length) {
    const top = left[0].y;
    const count = left.findIndex(({ y }) => top - y > row);
    found.push(...left.splice(0, count < 0 ? left.length : count).sort((a, b) => a.x - b.x));
  }
  return found;
}

export const numberPoints = <P extends object>(points: readonly P[], { start = 1, prefix = '' } = {}): (P & { n: string })[] => points.map((point, i) => ({ ...point, n: `${prefix}${start + i}` }));

/// A spreadsheet runs what looks like a formula; plain numbers are none, with either decimal sign.
const guarded = (text: string) => (/^'*[=+\-@\t\r]/.test(text) && !/^-?\d+([.,]\d+)?(e[+-]?\d+)?$/i.test(text) ? `'${text}` : text);

export function formatPoints(points: readonly FieldPoint[], { format = 'PNEZD', delimiter = ',', dec = 3 }: { format?: string; delimiter?: string; dec?: number } = {}): string {
  const letters = [...(POINT_FORMATS.find((each) => each === format) ?? 'PNEZD')] as Letter[];
  const number = (value: number) => (Number.isFinite(value) ? (Math.abs(value) < 0.5 * 10 ** -dec ? 0 : value).toFixed(dec) : '');
  const text = (value: string) => {
    const safe = guarded(value);
    return safe.includes(delimiter) || /["\r\n]/.test(safe) ? `"${safe.replaceAll('"', '""')}"` : safe;
  };
  return points.map(({ n, x, y, z, d }) => `${letters.map((letter) => ({ P: () => text(n), N: () => number(y), E: () => number(x), Z: () => number(z), D: () => text(d) })[letter]()).join(delimiter)}\r\n`).join('');
}

const HEAD: readonly (readonly [Letter, RegExp])[] = [
  ['N', /^(n|y|north|northing|nord|hochwert|hoch|norte)$/],
  ['E', /^(e|x|east|easting|ost|rechtswert|rechts|este|est)$/],
  ['Z', /^(z|h|height|elev|elevation|level|rl|alt|altitude|hohe|höhe|cota|quota)$/],
  ['D', /^(d|desc|description|code|remark|remarks|note|kode|bemerkung)$/],
  ['P', /^(p|pt|pn|id|nr|no|name|point|pointno|pointnumber|pointname|pointid|number|punkt|punktnummer|punktnr)$/],
];

/// The column order that a first row names, or null when it is a point like the others.
export function formatFromHeader(cells: readonly string[]): string | null {
  const letters = cells.map((cell) => {
    const word = cell.toLowerCase().replace(/[\s._()-]/g, '');
    return HEAD.find(([, pattern]) => pattern.test(word))?.[0] ?? '';
  });
  const format = letters.join('');
  return letters.every(Boolean) && letters.includes('N') && letters.includes('E') && READ_FORMATS.includes(format) ? format : null;
}

export interface ReadPoints {
  points: FieldPoint[];
  format: string; // the order of the columns
  badCount: number; // rows that can't be read
}

export function parsePoints(text: string, { prefer = 'PNEZD' }: { prefer?: 'PNEZD' | 'PENZD' } = {}): ReadPoints {
  const separator = separatorOf(text);
  const plain = text.replace(/^\ufeff/, '');
  const spaced = !plain.split(/\r\n?|\n/, 1)[0].includes(separator);
  const rows = (spaced ? plain.split(/\r\n?|\n/).map((line) => line.trim().split(/\s+/)) : parseCsv(text, separator).map((row) => row.map((cell) => cell.trim()))).filter((row) => row.some(Boolean));
  const named = rows.length ? formatFromHeader(rows[0]) : null;
  const body = named ? rows.slice(1) : rows;
  const number = (cell: string | undefined) => (cell ? Number(separator === ',' && !spaced ? cell : cell.replace(',', '.')) : NaN);
  // three numbers alone are a place without a name
  const bare = !named && body.length > 0 && body[0].length <= 3 && body[0].every((cell) => Number.isFinite(number(cell)));
  const format = named ?? (bare ? prefer.slice(1, 4) : prefer);
  const column = (letter: Letter) => format.indexOf(letter);
  const points: FieldPoint[] = [];
  let badCount = 0;
  for (const [i, row] of body.entries()) {
    const [x, y] = [number(row[column('E')]), number(row[column('N')])];
    if (!Number.isFinite(x) || !Number.isFinite(y)) {
      badCount++;
      continue;
    }
    const words = column('D') < 0 ? '' : spaced && column('D') === format.length - 1 ? row.slice(column('D')).join(' ') : (row[column('D')] ?? '');
    points.push({ n: column('P') < 0 ? String(i + 1) : readCsvCell(row[column('P')] ?? ''), x, y, z: column('Z') < 0 ? NaN : number(row[column('Z')]), d: readCsvCell(words) });
  }
  return { points, format, badCount };
}

export const MATCHES = ['name', 'near'] as const;

export interface Compared {
  n: string;
  built: string; // the shot's name
  status: 'ok' | 'off' | 'missing' | 'extra'; // extra: a shot of nothing that was set out
  d: string;
  design: FieldPoint | null;
  asBuilt: FieldPoint | null;
  dx: number;
  dy: number;
  dz: number; // NaN where a height is missing
  dh: number; // horizontal
}

/// Pairs points with shots: by their names, or each with the nearest, the closest pairs first. The tolerance holds for the
/// place in the plan and for the height.
export function comparePoints(design: readonly FieldPoint[], built: readonly FieldPoint[], { tol, match }: { tol: number; match: (typeof MATCHES)[number] }): Compared[] {
  const shots = new Map<FieldPoint, FieldPoint>();
  const left = new Set(built);
  if (match === 'name') {
    const key = (n: string) => n.trim().toLowerCase();
    const named = new Map(built.toReversed().map((shot) => [key(shot.n), shot]));
    for (const point of design) {
      const shot = named.get(key(point.n));
      if (!shot || !left.delete(shot)) continue;
      shots.set(point, shot);
    }
  } else {
    const reach = 100 * tol; // farther away it is another point
    const pairs = design.flatMap((point) => built.flatMap((shot) => {
      const away = Math.hypot(shot.x - point.x, shot.y - point.y);
      return away <= reach ? [{ point, shot, away }] : [];
    }));
    for (const { point, shot } of pairs.sort((a, b) => a.away - b.away)) if (!shots.has(point) && left.delete(shot)) shots.set(point, shot);
  }
  const rows = design.map((point): Compared => {
    const shot = shots.get(point);
    if (!shot) return { n: point.n, built: '', status: 'missing', d: point.d, design: point, asBuilt: null, dx: NaN, dy: NaN, dz: NaN, dh: NaN };
    const [dx, dy, dz] = [shot.x - point.x, shot.y - point.y, shot.z - point.z];
    const dh = Math.hypot(dx, dy);
    const fits = dh <= tol + 1e-9 && !(Math.abs(dz) > tol + 1e-9);
    return { n: point.n, built: shot.n, status: fits ? 'ok' : 'off', d: point.d, design: point, asBuilt: shot, dx, dy, dz, dh };
  });
  return [...rows, ...[...left].map((shot): Compared => ({ n: '', built: shot.n, status: 'extra', d: shot.d, design: null, asBuilt: shot, dx: NaN, dy: NaN, dz: NaN, dh: NaN }))];
}

export function compareTable(rows: readonly Compared[], { head, status, dec = 3 }: { head: readonly string[]; status: Readonly<Record<string, string>>; dec?: number }): Cell[][] {
  const number = (value: number | undefined) => (value !== undefined && Number.isFinite(value) ? (Math.abs(value) < 0.5 * 10 ** -dec ? 0 : value).toFixed(dec) : '');
  return [
    [...head],
    ...rows.map(({ n, built, status: state, d, design, asBuilt, dx, dy, dz, dh }) => [
      n, built, status[state] ?? state, d, ...[design, asBuilt].flatMap((point) => [point?.y, point?.x, point?.z].map(number)), ...[dx, dy, dz, dh].map(number),
    ]),
  ];
}
