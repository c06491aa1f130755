/// Reads a board file. Whatever does not fit is left out and reported; a file that `toJSON` wrote comes back
/// unchanged.

import type { Box, Point } from '../geometry/plane';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { Board, BOARD_VERSION, EXAMPLE_RULES, FORMAT, type Hole, type Pad, type Part, type Track, type Via, type Zone } from './board';

const MOST_LAYERS = 32;

type Raw = Record<string, unknown>;

/// The board of a file's text or parsed record; null when it is no board file.
export function readBoard(input: unknown): { board: Board | null; problems: Problem[] } {
  const raw = parsed(input);
  // Text that is not JSON arrives here as undefined, so it ends in the same problem as a record
  // with another format.
  if (!isRecord(raw) || raw.format !== FORMAT) return { board: null, problems: [problem('board.format', msg('vadizavir.m.board.no_board_file'))] };
  const problems: Problem[] = [];
  // A newer file is still read, with a warning. A version that is missing or no number counts as
  // 1.
  if (number(raw.version, 1) > BOARD_VERSION) {
    problems.push(problem('board.version', msg('vadizavir.m.board.newer_version'), { severity: 'warning' }));
  }
  /// The entries of a list that `read` accepts.
  const each = <T>(key: string, read: (entry: Raw) => T | null): T[] => {
    // A key that is missing or holds no list gives an empty list without a problem. Otherwise the
    // entries that are no record, or that `read` turns down, are counted together into one warning
    // per list.
    const list = Array.isArray(raw[key]) ? raw[key] : [];
    const kept = list.map((entry) => (isRecord(entry) ? read(entry) : null)).filter((entry) => entry !== null);
    const dropped = list.length - kept.length;
    if (dropped) problems.push(problem('board.entries', msg('vadizavir.m.board.entries_dropped', { key, n: dropped }), { severity: 'warning', key, dropped }));
    return kept;
  };

  const outline = points(raw.outline);
  // An outline of fewer than three points is left out, so the board's default applies. The copper
  // count is rounded and then held between 1 and 32: 2.6 becomes 3, 0 becomes 1, and a missing one
  // becomes 2.
  const board = new Board({
    name: text(raw.name, 'board'),
    ...(outline.length > 2 && { outline }),
    copper: Math.min(MOST_LAYERS, Math.max(1, Math.round(number(raw.copper, 2)))),
    thickness: positive(raw.thickness) ?? 1.6,
    rules: readRules(raw.rules),
  });
  // Asks the new board for its layers, so the board has to exist, with its copper count settled,
  // before tracks and zones are read.
  const onLayer = (layer: unknown): layer is string => board.layers.includes(layer as string);

  const taken = new Set<string>();
  board.parts = each('parts', (entry) => {
    const part = readPart(entry);
    // The first part with a reference stays; a later one with the same reference is dropped and
    // counted in the warning.
    if (!part || taken.has(part.ref)) return null;
    taken.add(part.ref);
    return part;
  });
  // Nets come from the pads of the parts that were kept. The net of a track, via or zone is not
  // added here, and empty names are left out.
  board.nets = new Set(board.parts.flatMap((part) => Object.values(part.padNets)).filter(Boolean));
  board.tracks = each('tracks', (entry): Track | null => {
    const [pts, width] = [points(entry.pts), positive(entry.width)];
    return pts.length > 1 && width && onLayer(entry.layer) ? { net: text(entry.net), layer: entry.layer, width, pts, ...hand(entry) } : null;
  });
  board.vias = each('vias', (entry): Via | null => {
    const [at, drill, dia] = [place(entry), positive(entry.drill), positive(entry.dia)];
    return at && drill && dia ? { net: text(entry.net), ...at, drill, dia, ...hand(entry) } : null;
  });
  board.zones = each('zones', (entry): Zone | null => {
    const poly = points(entry.poly);
    // A missing clearance becomes 0, which in `fillPours` means that the board's own clearance
    // rule decides, since the larger of the two is taken.
    return poly.length > 2 && onLayer(entry.layer) ? { net: text(entry.net), layer: entry.layer, poly, clearance: positive(entry.clearance) ?? 0 } : null;
  });
  board.holes = each('holes', (entry): Hole | null => {
    const [at, drill] = [place(entry), positive(entry.drill)];
    if (!at || !drill) return null;
    return { ...at, drill, ...(typeof entry.plated === 'boolean' && { plated: entry.plated }), ...(text(entry.id) && { id: text(entry.id) }) };
  });
  // `each` checks and counts the entries but hands them on raw; the fields are converted in the
  // loop as they go to `addKeepout`.
  for (const { kind, poly, ...rest } of each('keepouts', (entry) => (points(entry.poly).length > 2 ? entry : null))) {
    board.addKeepout(text(kind), points(poly), { side: text(rest.side), height: number(rest.height, 0), id: text(rest.id) });
  }
  board.cutouts = readCutouts(raw.cutouts);
  return { board, problems };
}

/// The openings of a board file: those with at least three places, each place two finite numbers.
export function readCutouts(value: unknown): Point[][] {
  return (Array.isArray(value) ? value : []).map(points).filter((poly) => poly.length > 2);
}

/// What a text holds as JSON, or nothing.
export function parsed(input: unknown): unknown {
  if (typeof input !== 'string') return input;
  try {
    return JSON.parse(input);
  } catch {
    return undefined;
  }
}

/**
 * Null and lists are also of type 'object', so both are ruled out by name.
 */
export const isRecord = (value: unknown): value is Raw => typeof value === 'object' && value !== null && !Array.isArray(value);
export const text = (value: unknown, otherwise = ''): string => (typeof value === 'string' ? value : otherwise);

/**
 * Numbers written as text are not converted: "1.6" gives the fallback, as do NaN and infinity.
 */
const number = (value: unknown, otherwise: number): number => (typeof value === 'number' && Number.isFinite(value) ? value : otherwise);
/**
 * The cast holds because the fallback 0 fails the test, so a result above 0 can only be `value`
 * itself.
 */
const positive = (value: unknown): number | null => (number(value, 0) > 0 ? (value as number) : null);
const isPoint = (value: unknown): value is Point => Array.isArray(value) && Number.isFinite(value[0]) && Number.isFinite(value[1]);
/**
 * All or nothing: one bad point empties the whole list, and the callers' length checks then refuse
 * the shape. The pairs are made anew, so the board shares no arrays with its input, and
 * coordinates past the second are cut off.
 */
const points = (value: unknown): Point[] => (Array.isArray(value) && value.every(isPoint) ? value.map(([x, y]) => [x, y]) : []);
const hand = ({ hand: drawn }: Raw): { hand?: true } => (drawn === true ? { hand: true } : {});
const place = ({ x, y }: Raw): { x: number; y: number } | null => (isPoint([x, y]) ? { x: x as number, y: y as number } : null);

function readRules(value: unknown): Record<string, number> {
  if (!isRecord(value)) return {};
  // The fallback -1 sorts out what is no number, while a rule of 0 passes. From { clearance: 0,
  // trackWidth: 0 } the clearance stays 0, but the track width is replaced below.
  const sound = Object.entries(value).filter(([, rule]) => number(rule, -1) >= 0);
  const rules = Object.fromEntries(sound) as Record<string, number>;
  // a track or via without a size can't be made
  for (const key of ['trackWidth', 'viaDrill', 'viaDia'] as const) if (!rules[key]) rules[key] = EXAMPLE_RULES[key];
  return rules;
}

function readPart(entry: Raw): Part | null {
  const at = place(entry);
  const pads = (Array.isArray(entry.pads) ? entry.pads : []).map((pad) => (isRecord(pad) ? readPad(pad) : null));
  const ref = text(entry.ref);
  // A single unreadable pad rejects the part, so no part comes in with some of its pads missing. A
  // part without any pads is accepted.
  if (!at || !ref || pads.includes(null)) return null;
  const { courtyard, silk, padNets } = entry;
  return {
    ref, footprint: text(entry.footprint), value: text(entry.value), part: text(entry.part), ...at,
    rot: number(entry.rot, 0),
    side: entry.side === 'bottom' ? 'bottom' : 'top',
    locked: entry.locked === true,
    height: positive(entry.height) ?? 0,
    pads: pads as Pad[],
    courtyard: Array.isArray(courtyard) && courtyard.length === 4 && courtyard.every(Number.isFinite) ? ([...courtyard] as Box) : [0, 0, 0, 0],
    silk: (Array.isArray(silk) ? silk : []).map(points).filter((line) => line.length > 1),
    padNets: Object.fromEntries(Object.entries(isRecord(padNets) ? padNets : {}).filter(([, net]) => typeof net === 'string')) as Record<string, string>,
    ...(text(entry.kind) && { kind: text(entry.kind).slice(0, 32) }),
    ...(typeof entry.label === 'string' && { label: entry.label }),
  };
}

function readPad(entry: Raw): Pad | null {
  const [at, w] = [place(entry), positive(entry.w)];
  const shape = (['circle', 'rect', 'roundrect', 'oval'] as const).find((known) => known === entry.shape);
  if (!at || !w || !shape) return null;
  const [rot, drill] = [number(entry.rot, 0), number(entry.drill, 0)];
  // A numeric `num` becomes text, and a missing height takes the width. `rot` and `drill` appear
  // only where the entry has them, so that writing and reading again adds no keys. A negative
  // drill becomes 0.
  return {
    num: String(entry.num ?? ''), shape, ...at, w,
    h: positive(entry.h) ?? w,
    ...(Number.isFinite(entry.rot) && { rot }),
    ...(Number.isFinite(entry.drill) && { drill: Math.max(0, drill) }),
    ...(typeof entry.plated === 'boolean' && { plated: entry.plated }),
  };
}
