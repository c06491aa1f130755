/// Board layers as a GDSII stream, the binary layout format of chip and thin-film work, and back.

import { intersect } from '../geometry/areas';
import { areaOf, boxCorners, boxOf, grownBox, turn, turned, type Point, type Polygon } from '../geometry/plane';
import type { Board } from '../board/board';
import { padOutline, stadium } from '../body/mesh';
import { artwork, type Feature } from '../fabrication/artwork';
import { fileBase } from '../fabrication/numbers';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';

/**
 * Ties layer names to pairs of GDS numbers. On writing, a name listed twice is written under both
 * pairs; on summing up, the first entry with a matching pair gives the name.
 */
export interface LayerMap {
  layers: { gds: [layer: number, datatype: number]; name: string }[];
}

/**
 * The polygon is open: its first point is not repeated at the end, unlike in the stream.
 */
export interface GdsShape {
  layer: number;
  datatype: number;
  poly: Point[]; // mm
}

/**
 * Coordinates are signed 32-bit numbers of this step, so they reach about 2147 mm either side of
 * zero.
 */
const UNIT = 1e-6; // mm, the step of coordinates in the stream
/**
 * A record's length has 16 bits and counts its header. 8000 points and the closing one take 8001 *
 * 8 + 4 = 64012 bytes; beyond 8190 points the length would overflow.
 */
const MOST_POINTS = 8000; // of one polygon

/// Copper from 1, mask, paste, legend and outline behind it.
export function defaultLayerMap(board: Board): LayerMap {
  // The position in this list sets the number, from 50 for F.Mask to 57 for Drill, so a name put
  // in the middle would renumber those after it.
  const others = ['F.Mask', 'B.Mask', 'F.Paste', 'B.Paste', 'F.Legend', 'B.Legend', 'Profile', 'Drill'];
  return { layers: [...board.layers.map((name, i) => ({ gds: [i + 1, 0] as [number, number], name })), ...others.map((name, i) => ({ gds: [50 + i, 0] as [number, number], name }))] };
}

/**
 * The high byte is the kind of record, the low byte the type of its data, such as 2 for short
 * integers and 5 for eight-byte reals. Both are compared as one number, so readGds passes over a
 * known kind with another data type.
 */
const R = { HEADER: 0x0002, BGNLIB: 0x0102, LIBNAME: 0x0206, UNITS: 0x0305, ENDLIB: 0x0400, BGNSTR: 0x0502, STRNAME: 0x0606, ENDSTR: 0x0700, BOUNDARY: 0x0800, PATH: 0x0900, SREF: 0x0a00, AREF: 0x0b00, LAYER: 0x0d02, DATATYPE: 0x0e02, XY: 0x1003, ENDEL: 0x1100, SNAME: 0x1206, COLROW: 0x1302, STRANS: 0x1a01, MAG: 0x1b05, ANGLE: 0x1c05 };

/**
 * Emits the library header, a single structure named BOARD with a boundary for each polygon, and
 * the two end records. The format fixes this order, and readGds needs the units before the first
 * coordinates.
 */
export function writeGds(board: Board, { map = defaultLayerMap(board), segments = 16 }: { map?: LayerMap; segments?: number } = {}): Uint8Array {
  const out: number[] = [];
  const record = (type: number, data: readonly number[] = []) => out.push((data.length + 4) >> 8, (data.length + 4) & 255, type >> 8, type & 255, ...data);
  // Big-endian, with negatives in two's complement: 600 becomes 2, 88.
  const short = (...values: number[]) => values.flatMap((value) => [(value >> 8) & 255, value & 255]);
  const long = (value: number) => [(value >> 24) & 255, (value >> 16) & 255, (value >> 8) & 255, value & 255];
  // Names keep to the signs and the 32 characters of the format. Records must have an even length,
  // so 'BOARD' gets a zero as its sixth byte, which readGds strips again.
  const name = (text: string) => {
    const bytes = [...text.replace(/[^A-Za-z0-9_?$]/g, '_').slice(0, 32)].map((sign) => sign.charCodeAt(0));
    return bytes.length % 2 ? [...bytes, 0] : bytes;
  };
  const boundary = ([layer, datatype]: [number, number], poly: Polygon) => {
    record(R.BOUNDARY);
    record(R.LAYER, short(layer));
    record(R.DATATYPE, short(datatype));
    // The format wants the first point repeated at the end. Rounding comes before long, whose
    // shifts would just cut the fraction off.
    record(R.XY, [...poly, poly[0]].flatMap(([x, y]) => [...long(Math.round(x / UNIT)), ...long(Math.round(y / UNIT))]));
    record(R.ENDEL);
  };
  // Two dates of six fields each, held fixed so that a board gives the same bytes on every run.
  const noDate = short(...Array.from({ length: 12 }, (_, i) => [1970, 1, 1, 0, 0, 0][i % 6]));
  record(R.HEADER, short(600));
  record(R.BGNLIB, noDate);
  record(R.LIBNAME, name(fileBase(board.name)));
  record(R.UNITS, [...toReal8(1e-3), ...toReal8(UNIT / 1000)]); // a user unit is a micrometre
  record(R.BGNSTR, noDate);
  record(R.STRNAME, name('BOARD'));
  const art = [...artwork(board).map((layer) => ({ name: layer.name, polys: layer.features.flatMap((feature) => polygonsOf(feature, segments)) })), {
    name: 'Drill', polys: board.drills().map(({ x, y, drill }) => padOutline({ x, y, w: drill, h: drill, rot: 0, shape: 'circle' }, 2 * segments)),
  }];
  // Layers that the map does not name are left out without a notice.
  for (const { name: layer, polys } of art) for (const each of map.layers) if (each.name === layer) for (const poly of polys) boundary(each.gds, poly);
  record(R.ENDSTR);
  record(R.ENDLIB);
  return Uint8Array.from(out);
}

/// A feature as polygons without holes, which the format does not know.
function polygonsOf(feature: Feature, segments: number): Point[][] {
  // Each pair of neighbouring points becomes its own stadium, so a line of three points gives two.
  // They overlap at the joint, and layerSummary counts that patch twice.
  if (feature.k === 'line') return feature.pts.slice(1).map((b, i) => stadium(feature.pts[i], b, feature.width, segments));
  if (feature.k === 'pad') {
    // The margin is added on both sides: a width of 1 with grow 0.05 becomes 1.1.
    const { pad, grow } = feature;
    return [padOutline({ ...pad, w: pad.w + 2 * grow, h: pad.h + 2 * grow }, 2 * segments)];
  }
  return pieces([feature.area.outer, ...feature.area.holes]);
}

/// An area cut in two through the middle of a hole, or of itself when it has too many corners, until neither is left.
function pieces([outer, ...holes]: Point[][]): Point[][] {
  if (!holes.length && outer.length <= MOST_POINTS) return [outer];
  // A cut through a hole's middle turns it into a notch in each half. Taking the median splits the
  // remaining holes evenly: with middles at 10, 10, 25 and 30 the level is 25, then the halves are
  // cut at 10 and 30.
  const middles = (holes.length ? holes : [outer]).map((loop) => boxOf(loop)).map(([, low, , high]) => (low + high) / 2).sort((a, b) => a - b);
  const level = middles[middles.length >> 1];
  // The box is widened by 1 so that the halves cut the area along the level and nowhere else.
  const [x0, y0, x1, y1] = grownBox(boxOf(outer), 1);
  return [boxCorners([x0, y0, x1, level]), boxCorners([x0, level, x1, y1])].flatMap((half) =>
    intersect([{ outer, holes }], [{ outer: half, holes: [] }]).flatMap((area) => pieces([area.outer, ...area.holes])),
  );
}

/// A number in eight bytes: sign, exponent of 16 plus 64, and a fraction of 56 bits.
export function toReal8(value: number): number[] {
  // Zero has no leading digit to shift into place, so the second loop below would never end for
  // it.
  if (!value) return [0, 0, 0, 0, 0, 0, 0, 0];
  let [rest, exponent] = [Math.abs(value), 0];
  // Brings the fraction into the range from 1/16 up to 1. For 0.001 two steps by 16 give 0.256 and
  // exponent -2, so the first byte is 62, or 3e.
  for (; rest >= 1; exponent++) rest /= 16;
  for (; rest < 1 / 16; exponent--) rest *= 16;
  // 56 bits are more than number shifts can handle, hence BigInt.
  let mantissa = BigInt(Math.round(rest * 2 ** 56));
  if (mantissa >= 1n << 56n) {
    mantissa >>= 4n;
    exponent++;
  }
  return [(value < 0 ? 128 : 0) + exponent + 64, ...Array.from({ length: 7 }, (_, i) => Number((mantissa >> BigInt(8 * (6 - i))) & 255n))];
}

function fromReal8(bytes: ArrayLike<number>, at: number): number {
  let fraction = 0;
  // Works from the last byte to the first, each division moving the sum down by eight bits. For 41
  // 10 it ends at 16 / 256, and times 16 that is 1.
  for (let i = 7; i > 0; i--) fraction = (fraction + bytes[at + i]) / 256;
  return (bytes[at] & 128 ? -1 : 1) * fraction * 16 ** ((bytes[at] & 127) - 64);
}

export interface GdsReference {
  strans?: number;
  mag?: number;
  angle?: number; // degrees
}

/// Points of a structure as they lie in the one that refers to it: mirrored, scaled, turned, then moved.
export function placeReference(points: readonly Point[], { strans = 0, mag = 1, angle = 0 }: GdsReference, dx: number, dy: number): Point[] {
  const direction = turn(angle);
  return points.map(([x, y]) => {
    // The mirror flips y before the turn; done after it, the angle would run the other way.
    const [px, py] = turned([x * mag, (strans & 0x8000 ? -y : y) * mag], direction);
    return [px + dx, py + dy];
  });
}

/**
 * References keep only the name, because the structure they mean may come later in the stream.
 */
interface Structure {
  shapes: GdsShape[];
  references: (GdsReference & { name: string; at: Point[]; columns: number; rows: number })[];
}

/// The polygons of a stream's top structures, with what they refer to put in its place.
export function readGds(bytes: Uint8Array): { shapes: GdsShape[]; problems: Problem[] } {
  const problems: Problem[] = [];
  const structures = new Map<string, Structure>();
  // The offset matters when the bytes are a window into a larger buffer. DataView reads big-endian
  // by default, as the format requires.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  let [scale, current] = [UNIT, null as Structure | null];
  let element = { type: 0, layer: 0, datatype: 0, xy: [] as Point[], name: '', columns: 1, rows: 1, strans: 0, mag: 1, angle: 0 };
  // Untouched defaults, so that a layer, scale or angle does not leak from one element into the
  // next.
  const fresh = { ...element };
  let [at, paths] = [0, 0];
  for (let ended = false; !ended; ) {
    const [length, type] = at + 4 <= bytes.length ? [view.getUint16(at), view.getUint16(at + 2)] : [0, 0];
    // A length below 4 would keep the loop from moving forward. Running out of bytes before the
    // end record lands here too, and what was read so far is kept.
    if (length < 4 || at + length > bytes.length) {
      problems.push(problem('gds.read.record', msg('vadizavir.m.gds.a_record_is_cut_off')));
      break;
    }
    const [data, end] = [at + 4, at + length];
    const text = () => String.fromCharCode(...bytes.subarray(data, end)).replace(/\0+$/, '');
    // The second real is the step in metres: 1e-9 * 1000 gives 1e-6 mm.
    if (type === R.UNITS) scale = fromReal8(bytes, data + 8) * 1000;
    else if (type === R.STRNAME) structures.set(text(), (current = { shapes: [], references: [] }));
    else if (type === R.BOUNDARY || type === R.PATH || type === R.SREF || type === R.AREF) element = { ...fresh, type, xy: [] };
    else if (type === R.LAYER) element.layer = view.getInt16(data);
    else if (type === R.DATATYPE) element.datatype = view.getInt16(data);
    else if (type === R.SNAME) element.name = text();
    else if (type === R.COLROW) [element.columns, element.rows] = [view.getInt16(data), view.getInt16(data + 2)];
    else if (type === R.STRANS) element.strans = view.getUint16(data);
    else if (type === R.MAG) element.mag = fromReal8(bytes, data);
    else if (type === R.ANGLE) element.angle = fromReal8(bytes, data);
    else if (type === R.XY) element.xy = Array.from({ length: (end - data) >> 3 }, (_, i): Point => [view.getInt32(data + 8 * i) * scale, view.getInt32(data + 8 * i + 4) * scale]);
    else if (type === R.ENDEL && current) {
      const { type: kind, layer, datatype, xy, name, columns, rows, strans, mag, angle } = element;
      // A closed triangle has four points, so fewer make no area. The repeated last point is
      // dropped.
      if (kind === R.BOUNDARY && xy.length > 3) current.shapes.push({ layer, datatype, poly: xy.slice(0, -1) });
      else if (kind === R.PATH) paths++;
      else if (kind === R.SREF || kind === R.AREF) current.references.push({ name, at: xy, columns, rows, strans, mag, angle });
      element = { ...fresh, xy: [] };
    }
    ended = type === R.ENDLIB;
    at = end;
  }

  if (paths) problems.push(problem('gds.read.paths', msg('vadizavir.m.gds.paths_are_not_read', { n: paths }), { severity: 'warning', dropped: paths }));

  // A structure that another one refers to is not a top structure and appears only where it is
  // placed.
  const used = new Set([...structures.values()].flatMap(({ references }) => references.map(({ name }) => name)));
  const flat = new Map<string, GdsShape[]>();
  /// The shapes of a structure with those of its references; one that refers to itself is left out.
  const flatten = (name: string, above: readonly string[]): GdsShape[] => {
    const known = flat.get(name);
    const structure = structures.get(name);
    // The names above the current one stop a circle of references, which would otherwise recurse
    // without end.
    if (known || !structure || above.includes(name)) return known ?? [];
    const shapes = [...structure.shapes];
    for (const reference of structure.references) {
      const inner = flatten(reference.name, [...above, name]);
      for (const [dx, dy] of placesOf(reference)) shapes.push(...inner.map((shape) => ({ ...shape, poly: placeReference(shape.poly, reference, dx, dy) })));
    }
    flat.set(name, shapes);
    return shapes;
  };
  return { shapes: [...structures.keys()].filter((name) => !used.has(name)).flatMap((name) => flatten(name, [])), problems };
}

/// One place, or those of an array: its last two points lie one step behind the last column and row.
function placesOf({ at: [origin = [0, 0], right, up], columns, rows }: Structure['references'][number]): Point[] {
  if (!right || !up) return [origin];
  return Array.from({ length: columns * rows }, (_, i): Point => {
    // The far points lie past the last column and row, so the span is divided by the full count:
    // three columns with the far point at 30 stand at 0, 10 and 20.
    const [c, r] = [(i % columns) / columns, Math.floor(i / columns) / rows];
    return [0, 1].map((axis) => origin[axis] + (right[axis] - origin[axis]) * c + (up[axis] - origin[axis]) * r) as Point;
  });
}

export interface GdsLayerRow {
  name: string;
  layer: number;
  datatype: number;
  shapes: number;
  area: number; // mm², overlaps counted twice
  mapped: boolean;
}

export function layerSummary(shapes: readonly GdsShape[], map: LayerMap): GdsLayerRow[] {
  const rows = new Map<string, GdsLayerRow>();
  for (const { layer, datatype, poly } of shapes) {
    const key = `${layer}/${datatype}`;
    const known = map.layers.find(({ gds }) => gds[0] === layer && gds[1] === datatype);
    const row = rows.get(key) ?? { name: known?.name ?? key, layer, datatype, shapes: 0, area: 0, mapped: known !== undefined };
    rows.set(key, row);
    row.shapes++;
    // The sign of the area depends on the direction of the loop, and without abs opposite loops
    // would cancel out.
    row.area += Math.abs(areaOf(poly));
  }
  return [...rows.values()].sort((a, b) => a.layer - b.layer || a.datatype - b.datatype);
}
