/// A board as an ODB++ job: a tree of text files with the list of layers and what each one shows, in inches.

import { areaOf, boxOf, clockwise, anticlockwise, type Point, type Polygon } from '../geometry/plane';
import type { Board, WorldPad } from '../board/board';
import { artwork, type ArtLayer, type Feature } from '../fabrication/artwork';
import { match, type Found } from '../fabrication/compare';
import type { FileSet } from '../fabrication/gerber';
import { decimals, fileBase, MAKER, millionths, placeKey } from '../fabrication/numbers';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';

export interface OdbLayer {
  /**
   * In small letters; it is also the folder of the layer's features file, so matrix and path must
   * use the same form.
   */
  name: string;
  type: string;
  context: 'BOARD';
  start: string; // the copper layers that a drill layer goes through; empty for others
  end: string;
  polarity: 'POSITIVE';
  /**
   * A feature refers to a symbol by its index here, so entries may be added at the end but not
   * moved or removed.
   */
  symbols: string[];
  features: string[];
}

const INCH = 25.4;
const MIL = 0.0254;
/**
 * Goes through millionths of a millimetre, so 25.4 mm is 25,400,000 divided by 25,400,000 and
 * gives 1.
 */
const inches = (mm: number): string => decimals(millionths(mm) / (INCH * 1e6), 9);
/**
 * Places are in inches but the sizes in symbol names are in thousandths of an inch: 0.254 mm
 * becomes 10.
 */
const mils = (mm: number): string => decimals(mm / MIL, 4);
const place = ([x, y]: Point): string => `${inches(x)} ${inches(y)}`;

const TYPES: Record<ArtLayer['kind'], string> = { copper: 'SIGNAL', mask: 'SOLDER_MASK', paste: 'SOLDER_PASTE', legend: 'SILK_SCREEN', profile: 'DOCUMENT', apart: 'ROUT' };
// how a board is built up, from above
const ORDER = ['F.Paste', 'F.Legend', 'F.Mask', 'copper', 'B.Mask', 'B.Legend', 'B.Paste', 'Profile'];

export function writeOdb(board: Board, { date = '19700101.000000' }: { date?: string } = {}): { files: FileSet; layers: OdbLayer[] } {
  // Copper layers share one rank, between the two masks. Sorting is stable, so among themselves
  // they keep the order in which the artwork gives them.
  const rank = ({ kind, name }: ArtLayer) => ORDER.indexOf(kind === 'copper' ? 'copper' : name);
  const layers = artwork(board)
    .sort((a, b) => rank(a) - rank(b))
    .map((art): OdbLayer => {
      const layer = emptyLayer(art.name, TYPES[art.kind]);
      for (const feature of art.features) addFeature(layer, feature);
      return layer;
    });
  // Plated and bare holes get a layer each, and a kind without holes gets none. checkOdb goes
  // through the same two cases with the same names, so both must change together.
  for (const plated of [true, false]) {
    const holes = board.drills().filter((drill) => drill.plated === plated);
    if (!holes.length) continue;
    const layer = { ...emptyLayer(plated ? 'drill-plated' : 'drill-bare', 'DRILL'), start: layerName(board.layers[0]), end: layerName(board.layers[board.layers.length - 1]) };
    // padLine also enters the symbol in the layer, so holes of one diameter share a single symbol.
    for (const { x, y, drill } of holes) layer.features.push(padLine(layer, [x, y], { sym: `r${mils(drill)}`, orient: '0' }));
    layers.push(layer);
  }

  // Made only now because the matrix needs the final order of layers, drills included, for its
  // rows. The outline and the cutouts become one surface with holes, which uses no symbols.
  const files: FileSet = {
    'matrix/matrix': structure([['STEP', { COL: 1, NAME: 'pcb' }], ...layers.map((layer, i) => ['LAYER', {
      ROW: i + 1, CONTEXT: layer.context, TYPE: layer.type, NAME: layer.name, POLARITY: layer.polarity, START_NAME: layer.start, END_NAME: layer.end, OLD_NAME: '',
    }] as const)]),
    'misc/info': lines({ UNITS: 'INCH', JOB_NAME: fileBase(board.name).toLowerCase(), ODB_VERSION_MAJOR: 7, ODB_VERSION_MINOR: 0, ODB_SOURCE: MAKER.vendor, CREATION_DATE: date, SAVE_DATE: date, SAVE_APP: `${MAKER.application} ${MAKER.version}` }),
    'steps/pcb/stephdr': lines({ UNITS: 'INCH', X_DATUM: 0, Y_DATUM: 0, X_ORIGIN: 0, Y_ORIGIN: 0 }),
    'steps/pcb/profile': featuresText({ symbols: [], features: surface([board.outline, ...board.cutouts]) }),
  };
  // By now the symbols are complete; featuresText writes them ahead of the features that point to
  // them.
  for (const layer of layers) files[`steps/pcb/layers/${layer.name}/features`] = featuresText(layer);
  return { files, layers };
}

/// Names are in small letters.
const layerName = (name: string): string => name.toLowerCase();
/**
 * Makes new arrays on each call, since the features and symbols of a layer are added in place.
 */
const emptyLayer = (name: string, type: string): OdbLayer => ({ name: layerName(name), type, context: 'BOARD', start: '', end: '', polarity: 'POSITIVE', symbols: [], features: [] });

/**
 * A line break inside a value would start a new entry, so a run of them becomes one space.
 */
const lines = (values: Readonly<Record<string, string | number>>): string => Object.entries(values).map(([key, value]) => `${key}=${String(value).replace(/[\r\n]+/g, ' ')}\n`).join('');
/**
 * The look-ahead indents lines that hold something and leaves the empty end alone. What this
 * writes, `structured` can read.
 */
const structure = (elements: readonly (readonly [string, Readonly<Record<string, string | number>>])[]): string =>
  elements.map(([name, values]) => `${name} {\n${lines(values).replace(/^(?=.)/gm, '   ')}}\n\n`).join('');

function addFeature(layer: OdbLayer, feature: Feature): void {
  if (feature.k === 'pad') layer.features.push(padLine(layer, [feature.pad.x, feature.pad.y], padSymbol(feature.pad, feature.grow)));
  else if (feature.k === 'area') layer.features.push(...surface([feature.area.outer, ...feature.area.holes]));
  else {
    // A path of n points becomes n - 1 separate strokes with the same round symbol, so a path of
    // one point draws nothing.
    const { pts, width } = feature;
    for (let i = 1; i < pts.length; i++) layer.features.push(`L ${place(pts[i - 1])} ${place(pts[i])} ${symbolIndex(layer, `r${mils(width)}`)} P 0`);
  }
}

/**
 * push returns the new length, so the first symbol gives 1 - 1 = 0, its index.
 */
function symbolIndex({ symbols }: OdbLayer, symbol: string): number {
  const known = symbols.indexOf(symbol);
  return known < 0 ? symbols.push(symbol) - 1 : known;
}

/**
 * readFeatures counts words in this line: the symbol is the third after the P, and the orientation
 * starts at the sixth and may be two words long.
 */
const padLine = (layer: OdbLayer, at: Point, { sym, orient }: PadSymbol): string => `P ${place(at)} ${symbolIndex(layer, sym)} P 0 ${orient}`;

export interface PadSymbol {
  sym: string;
  orient: string; // "0", or "8 " and how far the pad is turned clockwise
}

/**
 * checkOdb uses this function as well to work out what it expects, so a wrong symbol made here
 * would not show up as a difference there.
 */
export function padSymbol({ w, h, rot, shape }: Pick<WorldPad, 'w' | 'h' | 'rot' | 'shape'>, grow = 0): PadSymbol {
  if (shape === 'circle') return { sym: `r${mils(w + 2 * grow)}`, orient: '0' };
  // Brings the angle into 0 to 360, negative ones too: -90 becomes 270.
  const turned = ((rot % 360) + 360) % 360;
  const upright = Math.abs(turned / 90 - Math.round(turned / 90)) * 90 <= 1e-9;
  // At quarter turns the symbol itself is laid out turned and the orientation stays 0: a pad of 2
  // by 1 at 90 degrees becomes 1 by 2. A half turn changes nothing, as these shapes are
  // symmetrical.
  const [across, up] = upright && Math.round(turned / 90) % 2 ? [h, w] : [w, h];
  // The board turns anticlockwise and the job clockwise, so 30 degrees is written as 330.
  return { sym: `${shape === 'oval' ? 'oval' : 'rect'}${mils(across + 2 * grow)}x${mils(up + 2 * grow)}`, orient: upright ? '0' : `8 ${decimals((360 - turned) % 360, 3)}` };
}

/// An island and its holes. Islands run clockwise, holes counter-clockwise.
function surface([outer, ...holes]: readonly Polygon[]): string[] {
  // The contour begins at the first point and returns to it: four corners give one OB, four OS and
  // an OE. readFeatures takes the repeated point away again.
  const contour = (points: Polygon, kind: 'I' | 'H') => [`OB ${place(points[0])} ${kind}`, ...[...points.slice(1), points[0]].map((p) => `OS ${place(p)}`), 'OE'];
  // The direction is set here, so callers may pass loops that run either way.
  return ['S P 0', ...contour(clockwise(outer), 'I'), ...holes.flatMap((hole) => contour(anticlockwise(hole), 'H')), 'SE'];
}

function featuresText({ symbols, features }: Pick<OdbLayer, 'symbols' | 'features'>): string {
  // The number after the $ is the position in the list, the same one that symbolIndex handed out.
  return ['#', '#Feature symbol names', '#', ...symbols.map((symbol, i) => `$${i} ${symbol}`), '#', '#Layer features', '#', ...features, ''].join('\n');
}

// Reading

/// Values and array elements of a job's key-value files.
export function structured(input: string): { flat: Record<string, string>; arrays: Record<string, Record<string, string>[]> } {
  const flat: Record<string, string> = {};
  const arrays: Record<string, Record<string, string>[]> = {};
  // Points to where the next key goes: the flat values outside braces, or the record of the array
  // element being read. A closing brace leads back to the flat values, so elements cannot be
  // nested.
  let values = flat;
  for (const raw of input.split('\n')) {
    const line = raw.trim();
    const [, name] = /^([A-Za-z_-]+)\s*\{$/.exec(line) ?? [];
    const [, key, value] = /^(\w+)=(.*)$/.exec(line) ?? [];
    if (name) {
      values = {};
      // The record is listed while still empty and filled by the lines that follow. Elements of
      // one name collect in one array, in the order of the file.
      (arrays[name] ??= []).push(values);
    } else if (line === '}') values = flat;
    else if (key && !line.startsWith('#')) values[key] = value;
  }
  return { flat, arrays };
}

/// The objects of a features file, to match by place.
function readFeatures(input: string): Found[] {
  const found: Found[] = [];
  // Symbols are gathered from the whole text first, so that features can be named by symbol and
  // compared even if the numbering differs.
  const symbols = new Map([...input.matchAll(/^\$(\d+) (\S+)/gm)].map(([, index, name]) => [index, name]));
  const at = (x: string, y: string) => placeKey([Number(x) * INCH, Number(y) * INCH]);
  let loops: Point[][] = [];
  for (const line of input.split('\n')) {
    const [kind, ...words] = line.trim().split(/\s+/);
    // The orientation is joined from the sixth word on, so that both "0" and "8 330" match what
    // padSymbol gives.
    if (kind === 'P') found.push({ k: at(words[0], words[1]), sizes: [], form: `${symbols.get(words[2])} ${words.slice(5).join(' ')}` });
    else if (kind === 'L') found.push(lineFound([at(words[0], words[1]), at(words[2], words[3])], symbols.get(words[4]) ?? ''));
    else if (kind === 'S') loops = [];
    else if (kind === 'OB') loops.push([[Number(words[0]) * INCH, Number(words[1]) * INCH]]);
    else if (kind === 'OS') loops[loops.length - 1].push([Number(words[0]) * INCH, Number(words[1]) * INCH]);
    else if (kind === 'SE') found.push(surfaceFound(loops.map((loop) => loop.slice(0, -1))));
  }
  return found;
}

/**
 * Sorting the ends makes a stroke match whichever way it was drawn. It works in place and has to
 * happen first: `form` then finds the other end at index 1.
 */
const lineFound = (ends: string[], symbol: string): Found => ({ k: ends.sort()[0], sizes: [], form: `${ends[1]} ${symbol}` });

function surfaceFound(loops: readonly Polygon[]): Found {
  // The place of a surface is the lower corner of its outer loop's box.
  const [x0, y0, x1, y1] = boxOf(loops[0] ?? []);
  // Signs come from the position in the list and not from the direction of the loops. An island of
  // 4 by 2 with a hole of 1 by 1 gives 8 - 1 = 7, and the root, about 2.65, makes it a length like
  // the two other sizes.
  const area = loops.reduce((sum, loop, i) => sum + (i ? -1 : 1) * Math.abs(areaOf(loop)), 0);
  return { k: placeKey([x0, y0]), sizes: [x1 - x0, y1 - y0, Math.sqrt(Math.abs(area))], form: `surface ${loops.length}` };
}

export interface OdbCheck {
  ok: boolean;
  /**
   * Only layers that could be compared are counted, and features as the board expects them, not as
   * the job holds them.
   */
  counts: { layers: number; features: number };
  problems: Problem[];
}

/// Reads a job back and holds it against the board.
export function checkOdb(board: Board, files: FileSet): OdbCheck {
  const problems: Problem[] = [];
  const counts = { layers: 0, features: 0 };
  const report = (code: string, name: string, facts: Record<string, unknown> = {}) => problems.push(problem(`odb.${code}`, msg(`vadizavir.m.odb.${code}`, { name, ...facts }), { layer: name, ...facts }));
  // Without a matrix the set is empty, so each expected layer is reported as missing.
  const listed = new Set((structured(files['matrix/matrix'] ?? '').arrays.LAYER ?? []).map(({ NAME }) => NAME));
  const check = (name: string, expected: readonly Found[]) => {
    const text = files[`steps/pcb/layers/${name}/features`];
    // A layer must be both listed in the matrix and present as a file; an empty file still counts
    // as present.
    if (!listed.has(name) || text === undefined) {
      report('missing', name);
      return;
    }
    counts.layers++;
    counts.features += expected.length;
    const { missing, extra, wrong } = match(expected, readFeatures(text));
    const n = missing.length + extra.length + wrong.length;
    // A layer gives at most one problem, with the number of differences and the place of one of
    // them. The place is read back from a key of the form "x,y" in ten-thousandths of a
    // millimetre, so 25000 is 2.5.
    if (n) report('differs', name, { found: n, at: (missing[0] ?? extra[0] ?? wrong[0].want).k.split(',').map((value) => Number(value) / 1e4) });
  };
  for (const { name, features } of artwork(board)) check(layerName(name), features.flatMap(expectedOf));
  for (const plated of [true, false]) {
    const holes = board.drills().filter((drill) => drill.plated === plated);
    if (holes.length) check(plated ? 'drill-plated' : 'drill-bare', holes.map(({ x, y, drill }) => ({ k: placeKey([x, y]), sizes: [], form: `r${mils(drill)} 0` })));
  }
  // Only the presence of the profile file is tested; its shape is not compared.
  if (files['steps/pcb/profile'] === undefined) report('missing', 'profile');
  return { ok: !problems.length, counts, problems };
}

function expectedOf(feature: Feature): Found[] {
  if (feature.k === 'area') return [surfaceFound([feature.area.outer, ...feature.area.holes])];
  // Leaving out the first point shifts the index by one, so pts[i] is the point before b. This
  // gives the same strokes as addFeature writes.
  if (feature.k === 'line') return feature.pts.slice(1).map((b, i) => lineFound([placeKey(feature.pts[i]), placeKey(b)], `r${mils(feature.width)}`));
  const { sym, orient } = padSymbol(feature.pad, feature.grow);
  return [{ k: placeKey([feature.pad.x, feature.pad.y]), sizes: [], form: `${sym} ${orient}` }];
}

/// The files of a tar archive, as text by their paths.
export function tarRead(bytes: Uint8Array): Record<string, string> {
  const files = new Map<string, string>();
  const decoder = new TextDecoder();
  const textAt = (start: number, length: number) => {
    const field = bytes.subarray(start, start + length);
    // A field ends at its first zero byte, or fills its whole length when there is none.
    const end = field.indexOf(0);
    return decoder.decode(end < 0 ? field : field.subarray(0, end));
  };
  for (let at = 0; at + 512 <= bytes.length; ) {
    // A header block of zeros marks the end of the archive.
    if (bytes.subarray(at, at + 512).every((byte) => byte === 0)) break;
    // The size is in octal digits: 1750 means 1000 bytes. An empty or unreadable field counts as
    // 0.
    const size = parseInt(textAt(at + 124, 12).trim() || '0', 8) || 0;
    const [name, prefix] = [textAt(at, 100), textAt(at + 345, 155)];
    const type = bytes[at + 156];
    // folders and links have no text
    if (type === 0 || type === 0x30) files.set(prefix ? `${prefix}/${name}` : name, decoder.decode(bytes.subarray(at + 512, at + 512 + size)));
    // Steps over the header and the content, which is padded to whole blocks of 512: 1000 bytes
    // take two, so the next header is 1536 bytes on. Skipped entries must be stepped over too, so
    // this stands outside the test of the type.
    at += 512 + 512 * Math.ceil(size / 512);
  }
  return Object.fromEntries(files);
}
