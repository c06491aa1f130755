/// Buffer models from IBIS files: the currents of an output pin at any voltage on it.

import { msg } from '../messages';
import { parseValue } from '../circuit/waves';

/**
 * Turns IBIS text into buffer models and works out pin currents from them. parseIbis reads line by
 * line, remembering the latest bracketed keyword and the current model, and files each data line
 * under those two. It sorts the tables at the end, which tableCurrent needs for its search.
 * bufferCurrent then weights and adds up four such lookups, so tables built elsewhere must also be
 * sorted by voltage.
 */
export type Corner = 'typ' | 'min' | 'max';

export interface IvRow {
  v: number;
  typ?: number;
  min?: number;
  max?: number;
}

export interface BufferModel {
  name: string;
  type: string;
  pulldown: IvRow[]; // this and the ground clamp against ground
  pullup: IvRow[]; // this and the power clamp against the supply, downwards
  gndClamp: IvRow[];
  powerClamp: IvRow[];
  voltageRange: Partial<Record<Corner, number>>;
  cComp: Partial<Record<Corner, number>>; // farads
}

export interface IbisFile {
  fileName: string;
  version: string;
  components: { name: string; manufacturer: string; pins: { pin: string; signal: string; model: string }[] }[];
  models: Record<string, BufferModel>;
  skipped: Record<string, number>; // sections that were not read, by keyword
  problems: string[];
}

/**
 * Keys are keywords after lower-casing and turning underscores into blanks, so "[GND_Clamp]" finds
 * 'gnd clamp'. The values also name the tables to sort.
 */
const TABLES: Readonly<Record<string, 'pulldown' | 'pullup' | 'gndClamp' | 'powerClamp'>> = {
  pulldown: 'pulldown',
  pullup: 'pullup',
  'gnd clamp': 'gndClamp',
  'power clamp': 'powerClamp',
};

/// Keywords that say nothing about a buffer.
const QUIET = new Set(['file rev', 'date', 'source', 'notes', 'disclaimer', 'copyright', 'end']);

export function parseIbis(text: string): IbisFile {
  const file: IbisFile = { fileName: '', version: '', components: [], models: {}, skipped: {}, problems: [] };
  let comment = '|';
  let keyword = '';
  let model: BufferModel | null = null;
  const models = new Map<string, BufferModel>();
  const skipped = new Map<string, number>();
  text.split(/\r\n?|\n/).forEach((raw, i) => {
    // Tested on the raw line, because the line that sets a new comment character may contain the
    // current one and would be cut there.
    const marker = /^\s*\[comment[_ ]char\]\s*(\S)/i.exec(raw);
    if (marker) {
      comment = marker[1];
      return;
    }
    const line = raw.split(comment, 1)[0].trim();
    const section = /^\[([^\]]*)\]\s*(.*)$/.exec(line);
    if (section) {
      const [, written, rest] = section;
      keyword = written.trim().toLowerCase().replace(/[_\s]+/g, ' '); // underscores are blanks here
      if (keyword === 'ibis ver') file.version = rest;
      else if (keyword === 'file name') file.fileName = rest;
      else if (keyword === 'component') file.components.push({ name: rest, manufacturer: '', pins: [] });
      else if (keyword === 'manufacturer') Object.assign(file.components.at(-1) ?? {}, { manufacturer: rest });
      else if (keyword === 'model') {
        if (!rest) file.problems.push(msg('wjem.ibis.no_name', { line: i + 1 }));
        // The later model replaces the earlier one under the same name; their tables are not
        // merged.
        if (models.has(rest)) file.problems.push(msg('wjem.ibis.twice', { line: i + 1, name: rest }));
        // A nameless model still becomes current, so its rows do not land in the model before it,
        // but it never reaches the map and is dropped.
        model = { name: rest, type: '', pulldown: [], pullup: [], gndClamp: [], powerClamp: [], voltageRange: {}, cComp: {} };
        if (rest) models.set(rest, model);
      } else if (keyword === 'submodel') {
        model = null; // its tables are added to a buffer's own only while it switches
        skipped.set(written, (skipped.get(written) ?? 0) + 1);
      } else if (keyword === 'voltage range' && model) model.voltageRange = corners(rest.split(/\s+/));
      else if (keyword !== 'pin' && !Object.hasOwn(TABLES, keyword) && !QUIET.has(keyword)) skipped.set(written, (skipped.get(written) ?? 0) + 1);
      return;
    }
    if (!line) return;
    const words = line.split(/\s+/);
    if (keyword === 'pin') {
      const [pin, signal = '', name = ''] = words;
      file.components.at(-1)?.pins.push({ pin, signal, model: name });
    } else if (keyword === 'model' && model) {
      // Takes both "name = value" and "name value". A lone word gives no match, leaving name
      // undefined, and neither test below accepts that.
      const [, name, value] = /^(\S+?)\s*(?:=|\s)\s*(.*)$/.exec(line) ?? [];
      if (/^model_type$/i.test(name)) model.type = value;
      else if (/^c_comp$/i.test(name)) model.cComp = corners(value.split(/\s+/));
    } else if (Object.hasOwn(TABLES, keyword) && model) {
      const v = parseValue(words[0]);
      const row = { v, ...corners(words.slice(1)) };
      // A row needs a readable voltage and at least one more word. One whose currents are all
      // unreadable is still kept, and tableCurrent passes over it.
      if (Number.isNaN(v) || words.length < 2) file.problems.push(msg('wjem.ibis.row', { line: i + 1, text: line.slice(0, 40) }));
      else model[TABLES[keyword]].push(row);
    }
  });
  for (const each of models.values()) for (const table of Object.values(TABLES)) each[table].sort((a, b) => a.v - b.v);
  if (!file.version) file.problems.push(msg('wjem.ibis.no_version'));
  return { ...file, models: Object.fromEntries(models), skipped: Object.fromEntries(skipped) };
}

/// "NA" stands for a corner that was not measured.
function corners([typ, min, max]: readonly string[]): Partial<Record<Corner, number>> {
  // An unreadable or absent corner leaves its key out altogether: the single word "3.3" gives {
  // typ: 3.3 }.
  const found = Object.entries({ typ, min, max }).flatMap(([corner, word]) => {
    const value = word === undefined ? NaN : parseValue(word);
    return Number.isFinite(value) ? [[corner, value]] : [];
  });
  return Object.fromEntries(found);
}

/// The current of one table, straight on beyond its ends.
export function tableCurrent(table: readonly IvRow[], v: number, corner: Corner = 'typ'): number {
  // A row without the wanted corner falls back to its typical current, so one curve may mix both;
  // rows with neither are dropped.
  const points = table
    .map((row) => [row.v, Number.isFinite(row[corner]) ? row[corner]! : row.typ!] as const)
    .filter(([, i]) => Number.isFinite(i));
  // An empty table adds no current, and a single point holds at every voltage.
  if (points.length < 2) return points[0]?.[1] ?? 0;
  // Skipping index 0 keeps k - 1 valid and extends the first segment downwards. With points (0,
  // 0), (1, 10), (2, 15), v = -1 gives -10; v = 3 finds none, takes the last segment and gives 20.
  let k = points.findIndex(([at], i) => i > 0 && v <= at);
  if (k < 0) k = points.length - 1;
  const [[v0, i0], [v1, i1]] = [points[k - 1], points[k]];
  // Two rows at one voltage would divide by zero, so the later row's current is used.
  return v1 === v0 ? i1 : i0 + ((i1 - i0) * (v - v0)) / (v1 - v0);
}

/// The current into the pin at a voltage on it; `k` goes from 0, pulled down, to 1, pulled up.
export function bufferCurrent(model: Pick<BufferModel, 'pulldown' | 'pullup' | 'gndClamp' | 'powerClamp'>, v: number, k: number, vcc: number, corner: Corner = 'typ'): number {
  // Only the pull tables are weighted by k; the clamps count in full in either state. With vcc =
  // 3.3, v = 3 and k = 1, pullup and power clamp are read at 0.3, the ground clamp at 3, and
  // pulldown adds nothing.
  return (
    (1 - k) * tableCurrent(model.pulldown, v, corner) +
    k * tableCurrent(model.pullup, vcc - v, corner) +
    tableCurrent(model.gndClamp, v, corner) +
    tableCurrent(model.powerClamp, vcc - v, corner)
  );
}
