/// Pipe specifications: the sizes of one product line with their real dimensions, as a maker's table or a standard has
/// them. Lengths are millimetres. Files from outside are read without trust: a bad row is told, the good ones are taken.

import { csvText, parseCsv, readCsvCell } from '../../../base/csv';
import type { PipeSize } from '../../../engines/flow';

const MM = 25.4;

/**
 * As `cleanSize` builds it, `id` is always `od` less twice the wall, and lengths are rounded to
 * four places.
 */
export interface SpecSize {
  name: string; // as runs name it
  dn: number | null;
  od: number;
  wall: number;
  id: number;
  pn: string; // pressure rating
  weight: number | null; // kg/m
}

/**
 * A `roughness` of null means not stated, since 0 is a valid value. For `insulation`, 0 means
 * none.
 */
export interface PipeSpec {
  id: string;
  name: string;
  standard: string;
  material: string;
  joint: string;
  service: string;
  colour: string;
  roughness: number | null; // mm
  insulation: number;
  elbow: string;
  tees: boolean;
  reducers: boolean;
  note: string;
  source: { url: string; edition: string; fetched: string };
  sizes: SpecSize[];
}

export interface SpecError {
  key: string;
  fill: Record<string, unknown>;
}

/**
 * `bytes` is compared with the length of the decoded string.
 */
export const SPEC_LIMITS = { name: 40, text: 200, sizes: 200, specs: 100, bytes: 2_000_000 };

const round4 = (value: number) => Math.round(value * 1e4) / 1e4;
/**
 * Arrays and null are also of type "object", so both are ruled out by hand.
 */
const record = (value: unknown): Record<string, unknown> | null => (typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : null);
/**
 * Numbers are taken too, so a size given as 15 in JSON is named "15". Anything else becomes empty
 * text.
 */
const text = (value: unknown, most = SPEC_LIMITS.text): string => (typeof value === 'string' || typeof value === 'number' ? String(value).trim().slice(0, most) : '');
/**
 * Blank text gives NaN, where `Number('')` would give 0 and pass for a real figure.
 */
const number = (value: unknown): number => (typeof value === 'number' ? value : typeof value === 'string' && value.trim() ? Number(value.trim().replace(',', '.')) : NaN);

/**
 * Takes a zero-based index and reports rows from 1. Stops at the first thing wrong.
 */
export function cleanSize(raw: unknown, i: number): { size: SpecSize; error?: undefined } | { error: SpecError } {
  const row = record(raw);
  const fill: Record<string, unknown> = { row: i + 1 };
  const wrong = (key: string) => ({ error: { key: `mep.spec.err.${key}`, fill } });
  if (!row) return wrong('row');
  const name = text(row.name) || text(row.size);
  // The name was cut at 200, not 40, so one that is too long is still seen here and refused
  // instead of being shortened.
  if (!name || name.length > SPEC_LIMITS.name || /[|\r\n]/.test(name)) return wrong('sizename');
  // `wrong` hands out this same object, so errors from here on also name the size.
  fill.size = name;
  const od = number(row.od);
  // Written as a negated range so that NaN, which fails every comparison, is refused too.
  if (!(od >= 1 && od <= 5000)) return wrong('od');
  const typed = { wall: number(row.wall), id: number(row.id) };
  // A stated wall goes first; otherwise it comes from the bore: (60.3 − 54.5) / 2 = 2.9.
  const wall = typed.wall > 0 ? typed.wall : typed.id > 0 ? (od - typed.id) / 2 : NaN;
  // Some bore must remain: an `od` of 10 with a wall of 5 leaves 0 and is refused.
  if (!(wall > 0 && od - 2 * wall > 0)) return wrong('wall');
  // two figures that contradict each other are said, never averaged away
  if (typed.wall > 0 && typed.id > 0 && Math.abs(od - 2 * wall - typed.id) > 0.06 + 1e-9) return wrong('idwall');
  // Nominal size and weight are optional: values out of range become null below and do not cost
  // the row.
  const dn = number(row.dn);
  const weight = number(row.weight);
  return {
    size: {
      name,
      dn: dn > 0 && dn <= 5000 ? round4(dn) : null,
      od: round4(od),
      wall: round4(wall),
      id: round4(od - 2 * wall),
      pn: text(row.pn, 40) || text(row.pressure, 40),
      weight: weight > 0 && weight < 100_000 ? round4(weight) : null,
    },
  };
}

/**
 * Here one bad size fails the whole specification. `specFromCsv` sorts out its bad rows first and
 * then passes cleaned sizes through again, which leaves them as they are.
 */
export function cleanSpec(raw: unknown): { spec: PipeSpec; error?: undefined } | { error: SpecError } {
  const given = record(raw);
  if (!given) return { error: { key: 'mep.spec.err.json', fill: {} } };
  const name = text(given.name);
  if (!name) return { error: { key: 'mep.spec.err.name', fill: {} } };
  // Sizes past the limit are dropped without an error. Anything but a list counts as no sizes.
  const rows = Array.isArray(given.sizes) ? given.sizes.slice(0, SPEC_LIMITS.sizes) : [];
  const sizes: SpecSize[] = [];
  for (const [i, row] of rows.entries()) {
    const found = cleanSize(row, i);
    if (found.error) return { error: { ...found.error, fill: { ...found.error.fill, name: name.slice(0, 60) } } };
    // `specPipeSize` finds a size by name alone, so a second one of the same name could not be
    // reached.
    if (sizes.some((size) => size.name === found.size.name)) return { error: { key: 'mep.spec.err.twice', fill: { row: i + 1, size: found.size.name, name } } };
    sizes.push(found.size);
  }
  if (!sizes.length) return { error: { key: 'mep.spec.err.nosizes', fill: { name } } };
  const source = record(given.source) ?? {};
  const roughness = number(given.roughness);
  const insulation = number(given.insulation);
  // An id left empty after cleaning is made from the name, without a check against other
  // specifications. Only a real `false` turns `tees` or `reducers` off; when absent they are on.
  // Sizes end up ordered by outside diameter.
  return {
    spec: {
      id: text(given.id, 60).replace(/[^\w-]/g, '') || idFor(name, []),
      name,
      standard: text(given.standard), material: text(given.material), joint: text(given.joint), service: text(given.service), colour: text(given.colour),
      roughness: roughness >= 0 && roughness <= 100 ? round4(roughness) : null,
      insulation: insulation > 0 && insulation <= 1000 ? round4(insulation) : 0,
      elbow: text(given.elbow),
      tees: given.tees !== false, reducers: given.reducers !== false,
      note: text(given.note, 2000),
      source: { url: text(source.url, 500), edition: text(source.edition), fetched: text(source.fetched, 40) },
      sizes: sizes.sort((a, b) => a.od - b.od),
    },
  };
}

/// A free id made of a name.
export function idFor(name: string, taken: readonly string[]): string {
  // "Press, stainless" becomes "press-stainless". A name with no Latin letters or digits left
  // falls back to "spec".
  const stem = name.toLowerCase().normalize('NFKD').replace(/[^a-z0-9]+/g, '-').replace(/^-|-$/g, '').slice(0, 40) || 'spec';
  // The first try has no number, then come -2, -3 and so on until one is free.
  for (let n = 1; ; n++) {
    const id = n === 1 ? stem : `${stem}-${n}`;
    if (!taken.includes(id)) return id;
  }
}

// Files

export function specsFromJson(file: string): { specs: PipeSpec[]; errors: SpecError[] } {
  if (file.length > SPEC_LIMITS.bytes) return { specs: [], errors: [{ key: 'mep.spec.err.big', fill: {} }] };
  let data: unknown;
  try {
    // `JSON.parse` refuses a leading byte order mark, so it is removed first.
    data = JSON.parse(file.replace(/^\ufeff/, ''));
  } catch {
    return { specs: [], errors: [{ key: 'mep.spec.err.json', fill: {} }] };
  }
  const held = record(data);
  // Accepts a bare list, an object with a `specs` list, or a single specification.
  const list: unknown[] = Array.isArray(data) ? data : Array.isArray(held?.specs) ? held.specs : [data];
  const found = list.slice(0, SPEC_LIMITS.specs).map(cleanSpec);
  return { specs: found.flatMap((one) => (one.error ? [] : [one.spec])), errors: found.flatMap((one) => one.error ?? []) };
}

/// A length as people and tables write it: 60.3, 60,3, 3/4", 2-1/2 in, 20 mm.
export function lengthMm(cell: string, unit: 'mm' | 'in' = 'mm'): number {
  // A hyphen is taken only when a fraction follows, and a number directly before a slash is not
  // taken as the whole part. So 2-1/2 splits into 2, 1 and 2, while 3/4 has no whole part.
  const [, whole, top, bottom, mark] = /^(?:(\d+(?:[.,]\d+)?|[.,]\d+)(?:-(?=\d+\/)|(?!\/)))?(?:(\d+)\/(\d+))?\s*(mm|in|inch|inches|"|″)?$/.exec(cell.trim().toLowerCase()) ?? [];
  // The pattern also matches empty text or a unit alone, neither of which is a length.
  if (whole === undefined && top === undefined) return NaN;
  const value = Number((whole ?? '0').replace(',', '.')) + (top ? Number(top) / Number(bottom) : 0);
  // A unit written in the cell outranks `unit`: 2-1/2 in gives 2.5 × 25.4 = 63.5. A fraction over
  // zero is not finite and gives NaN.
  return Number.isFinite(value) ? value * (mark === 'mm' || (!mark && unit === 'mm') ? 1 : MM) : NaN;
}

/**
 * These serve both as property names and as labels in the file, so what `specToCsv` writes can be
 * spread straight into `cleanSpec` on the way back.
 */
const HEAD = ['name', 'standard', 'material', 'joint', 'service', 'colour'] as const;
/**
 * The order must match the values listed in `specToCsv`, and the wording must suit the patterns
 * and units looked for in `specFromCsv`.
 */
const COLUMNS = ['Size', 'DN', 'OD (mm)', 'Wall (mm)', 'ID (mm)', 'Pressure', 'Weight (kg/m)'];

export function specToCsv(spec: PipeSpec): string {
  const { url, edition, fetched } = spec.source;
  const head: [string, string][] = [
    ...HEAD.map((key): [string, string] => [key, spec[key]]),
    ['roughness', spec.roughness === null ? '' : `${spec.roughness} mm`],
    ['insulation', spec.insulation ? `${spec.insulation} mm` : ''],
    ['elbow', spec.elbow],
    ['tees', spec.tees ? 'yes' : 'no'],
    ['reducers', spec.reducers ? 'yes' : 'no'],
    ['note', spec.note], ['source', url], ['edition', edition], ['fetched', fetched],
  ];
  // Empty values get no line. Line breaks become spaces, because the reader takes each `#` line by
  // itself.
  const lines = head.filter(([, value]) => value).map(([key, value]) => `# ${key}: ${value.replace(/[\r\n]+/g, ' ')}\r\n`);
  // The byte order mark lets spreadsheet programs recognise the text as UTF-8.
  return `\ufeff${lines.join('')}${csvText([COLUMNS, ...spec.sizes.map(({ name, dn, od, wall, id, pn, weight }) => [name, dn, od, wall, id, pn, weight])])}`;
}

/// Reads what `specToCsv` writes, and tables of others with such columns, separated by commas, semicolons or tabs.
export function specFromCsv(file: string, { unit = 'mm', name = '' }: { unit?: 'mm' | 'in'; name?: string } = {}): { spec: PipeSpec; notes: SpecError[]; error?: undefined } | { error: SpecError } {
  if (file.length > SPEC_LIMITS.bytes) return { error: { key: 'mep.spec.err.big', fill: {} } };
  const lines = file.replace(/^\ufeff/, '').split(/\r\n|\r|\n/);
  // Collects the `# key: value` lines, also when a spreadsheet has put quotes around them. A
  // repeated key keeps its last value.
  const told = Object.fromEntries(lines.flatMap((line) => [/^"?#\s*([a-z]+)\s*:\s*(.*?)"?$/i.exec(line)].flatMap((found) => (found ? [[found[1].toLowerCase(), found[2]]] : []))));
  const body = lines.filter((line) => !/^"?#/.test(line)).join('\n');
  const first = body.trimStart().split('\n')[0] ?? '';
  // The comma is tried last, since tables separated by semicolons or tabs may use it as decimal
  // mark.
  const separator = ['\t', ';', ','].find((mark) => first.includes(mark)) ?? ',';
  const [heading = [], ...rows] = parseCsv(body, separator, true);
  const column = (pattern: RegExp) => heading.findIndex((cell) => pattern.test(cell.trim()));
  // A column that is not found is -1, which `cell` turns into empty text.
  const at = { name: column(/^(size|name|nominal)/i), dn: column(/^dn\b/i), od: column(/^(od\b|outside|outer)/i), wall: column(/^(wall|thickness)/i), id: column(/^(id\b|inside|inner|bore)/i), pn: column(/^(pressure|pn\b)/i), weight: column(/^(weight|mass)/i) };
  // Only the outside diameter is required as a column; a row can still get its wall from the bore.
  if (at.od < 0) return { error: { key: 'mep.spec.err.columns', fill: {} } };
  // A unit in the heading outranks the caller's `unit`, and one in the cell outranks both.
  const unitOf = (index: number): 'mm' | 'in' => (/\(mm\)|\bmm\b/i.test(heading[index]) ? 'mm' : /\(in\)|\binch/i.test(heading[index]) ? 'in' : unit);
  const notes: SpecError[] = [];
  const sizes: SpecSize[] = [];
  for (const [i, row] of rows.entries()) {
    const cell = (index: number) => (index < 0 ? '' : readCsvCell(row[index] ?? '').trim());
    const long = (index: number) => (cell(index) ? lengthMm(cell(index), unitOf(index)) : undefined);
    // Blank rows are passed over but still counted, so the numbers of later rows do not shift.
    if (!row.some((one) => one.trim())) continue;
    // Without a size name the row is called by its DN, or else by its outside diameter as written.
    const found = cleanSize({ name: cell(at.name) || cell(at.dn) || cell(at.od), dn: cell(at.dn), od: long(at.od), wall: long(at.wall), id: long(at.id), pn: cell(at.pn), weight: cell(at.weight) }, i);
    // A bad row becomes a note and reading goes on. A repeated name among the good rows still
    // fails the whole table in `cleanSpec`.
    if (found.error) notes.push(found.error);
    else sizes.push(found.size);
  }
  const length = (value = '') => lengthMm(value);
  // `told` holds only text, so the parsed values must come after it to replace it: `cleanSpec`
  // would take the word "no" as on.
  const made = cleanSpec({
    ...told, name: told.name || name, sizes,
    roughness: length(told.roughness), insulation: length(told.insulation),
    tees: told.tees !== 'no', reducers: told.reducers !== 'no',
    source: { url: told.source, edition: told.edition, fetched: told.fetched },
  });
  // When nothing could be made, the first bad row is told before the general error, as it is
  // nearer to the cause.
  return made.error ? { error: notes[0] ?? made.error } : { spec: made.spec, notes };
}

// For runs

const PREFIX = 'spec:';
/**
 * The prefix marks a material as a specification, which is what `isSpecMaterial` looks for.
 */
export const specMaterial = (id: string): string => `${PREFIX}${id}`;
export const isSpecMaterial = (mat: string): boolean => mat.startsWith(PREFIX);

/// A size as the pipe tables give theirs.
export function specPipeSize(spec: PipeSpec, name: string): PipeSize | null {
  const row = spec.sizes.find((size) => size.name === name);
  if (!row) return null;
  // A size without a nominal diameter uses its outside diameter instead.
  const dn = row.dn ?? row.od;
  // `od`, `wall` and `id` are in inches here, with the millimetres beside them: 15 mm gives 15 /
  // 25.4 ≈ 0.59. A roughness or weight that is null leaves its property out altogether.
  return {
    mat: specMaterial(spec.id), cls: '', size: row.name,
    od: row.od / MM, wall: row.wall / MM, id: row.id / MM, odMm: row.od, wallMm: row.wall, idMm: row.id,
    dn, nps: dn / MM, label: row.name, metric: true, spec: spec.id,
    ...(spec.roughness !== null && { roughnessMm: spec.roughness }),
    pn: row.pn, ...(row.weight !== null && { weight: row.weight }),
  };
}
