/// Entries of the symbol tables, and the control objects that list them.

import type { BlockRecord, DimStyle, HeaderValue, Layer, Linetype, Point3, TextStyle, Ucs, View, Vport } from '../model';
import { DIMENSION_VARIABLES } from '../records/dimension-variables';
import type { HeaderType } from '../header-types';
import type { Color } from '../colors';
import { type BitWriter, HARD_OWN, HARD_PTR, SOFT_OWN, SOFT_PTR } from '../bits/writer';
import { indexed, lineweightIndex, type ObjectWriter } from './object-writer';

/**
 * Writes the entries of the symbol tables and the control objects that hold their handles. The
 * entry writers begin with entry, which puts down the name and the common flags, and then add
 * their own fields in a fixed order that changes with the version. Values missing from a record
 * take defaults on the way, and names are turned into handles through w.to. variable stands apart
 * from the entries: it writes one value by its type, and dimensionStyle calls it for each variable
 * that the version knows.
 */
const ZERO: Readonly<Point3> = { x: 0, y: 0, z: 0 };
const UP: Readonly<Point3> = { x: 0, y: 0, z: 1 };
const RIGHT: Readonly<Point3> = { x: 1, y: 0, z: 0 };
const BACK: Readonly<Point3> = { x: 0, y: 1, z: 0 };
const TEN = { x: 10, y: 10 };

/// What begins every entry. No written entry belongs to a linked drawing's table.
function entry(w: ObjectWriter, name: string, flags = 64): void {
  w.TV(name);
  // From R2007 a fixed 1 stands where older versions have bit 64 of the flags, and the short
  // behind it is gone. Bit 16 is written in both.
  if (w.r2007) {
    w.B(1);
    w.B(flags & 16);
  } else {
    w.B(flags & 64);
    w.BS(0);
    w.B(flags & 16);
  }
  w.hnd.H(HARD_PTR, 0);
}

export function control(w: ObjectWriter, type: string, entries: readonly number[], special: readonly number[]): void {
  // The count covers the entries alone. The special handles come last, uncounted, and are owned
  // hard instead of softly.
  w.BL(entries.length);
  if (type === 'DIMSTYLE') w.RC(0);
  for (const handle of entries) w.hnd.H(SOFT_OWN, handle);
  for (const handle of special) w.hnd.H(HARD_OWN, handle);
}

export function layer(w: ObjectWriter, name: string, record: Layer, linetype: number, plotstyle: number): void {
  // Before R2004 the colour is reduced to an index before it is written.
  const color = w.r2004 ? record.color : indexed(record.color)!;
  entry(w, name);
  const bits = [record.frozen, record.off, record.frozenInNewViewports, record.locked, record.plot !== false];
  // Bits 0 to 4 hold the switches in the order of the list, and the index of the lineweight begins
  // at bit 5. A locked layer that plots, with lineweight index 5, gives 5 * 32 + 8 + 16 = 184.
  w.BS(bits.reduce((sum, on, i) => (on ? sum | (1 << i) : sum), lineweightIndex(record.lineweight ?? -3) << 5));
  // A negative index loses its sign, since the off switch is already among the bits, and 0 or a
  // missing index becomes 7. A colour with rgb passes unchanged.
  w.CMC(color.rgb === undefined ? { ...color, index: Math.abs(color.index ?? 7) || 7 } : color);
  // The layer's own plot style is used if it resolves; otherwise the handle passed in.
  w.hnd.H(HARD_PTR, w.to.of(record.plotstyle) || plotstyle);
  if (w.r2007) w.ref(HARD_PTR, record.material);
  w.hnd.H(HARD_PTR, linetype);
  if (w.r2013) w.hnd.H(HARD_PTR, 0);
}

export function textStyle(w: ObjectWriter, name: string, style: Partial<TextStyle>): void {
  entry(w, name, style.flags);
  w.B(style.shapeFile);
  // entry writes bits 16 and 64 of these flags but not bit 4, so it is added here.
  w.B((style.flags ?? 0) & 4);
  w.BD(style.height ?? 0);
  w.BD(style.widthFactor ?? 1);
  w.BD(style.oblique ?? 0);
  w.RC(style.generation ?? 0);
  w.BD(style.lastHeight ?? 0.2);
  w.TV(style.font ?? 'txt');
  w.TV(style.bigFont);
}

export function linetype(w: ObjectWriter, name: string, record: Partial<Linetype>): void {
  const { elements = [] } = record;
  entry(w, name, record.flags);
  w.TV(record.description);
  w.BD(record.patternLength ?? 0);
  w.RC(record.alignment ?? 65);
  w.RC(elements.length);
  // texts stand in one area; each element says where its own begins
  const units: number[] = [];
  // An element with flag 2 stores the place of its text instead of a shape number. For the texts
  // 'GAS' and 'HW' the places are 0 and 4, because the closing zero of the first takes a unit too.
  // All places must be known before the elements are written, as the area comes behind them.
  const places = elements.map(({ flags, text, shape }) => {
    if (!(flags & 2)) return shape;
    const place = units.length;
    for (const character of `${text ?? ''}\0`) units.push(character.charCodeAt(0));
    return place;
  });
  elements.forEach(({ length, offset, scale, rotation, flags }, i) => {
    w.BD(length);
    w.BS(places[i]);
    w.RD2(offset);
    w.BD(scale);
    w.BD(rotation);
    w.BS(flags);
  });
  const wide = w.r2007;
  // Before R2007 the area is there even without texts; later it needs at least one text element.
  if (!wide || elements.some(({ flags }) => flags & 2)) {
    const area = new Uint8Array(wide ? 512 : 256);
    // At most 255 units are copied, so the last one of the area stays 0. From R2007 a unit takes
    // two bytes, low byte first; before that just its low byte is kept.
    units.slice(0, 255).forEach((unit, i) => {
      area[wide ? i * 2 : i] = unit & 255;
      if (wide) area[i * 2 + 1] = unit >> 8;
    });
    w.raw(area);
  }
  // One reference per element, in the order of the elements, so a missing style must not be
  // skipped.
  for (const { style } of elements) w.ref(HARD_PTR, style);
}

export function application(w: ObjectWriter, name: string): void {
  entry(w, name);
  w.RC(0);
}

/// Defaults of dimension variables that are not 0; lengths are those of an imperial drawing.
const DIMENSION_DEFAULTS: Readonly<Record<string, HeaderValue>> = {
  DIMSCALE: 1,
  DIMASZ: 0.18,
  DIMEXO: 0.0625,
  DIMDLI: 0.38,
  DIMEXE: 0.18,
  DIMFXL: 1,
  DIMJOGANG: Math.PI / 4,
  DIMTIH: 1,
  DIMTOH: 1,
  DIMTXT: 0.18,
  DIMCEN: 0.09,
  DIMALTF: 25.4,
  DIMLFAC: 1,
  DIMTFAC: 1,
  DIMGAP: 0.09,
  DIMALTD: 2,
  DIMDEC: 4,
  DIMTDEC: 4,
  DIMALTU: 2,
  DIMALTTD: 2,
  DIMLUNIT: 2,
  DIMDSEP: 46,
  DIMTOLJ: 1,
  DIMATFIT: 3,
  DIMALTMZF: 100,
  DIMMZF: 100,
  DIMLWD: -2,
  DIMLWE: -2,
  DIMCLRD: { index: 0 },
  DIMCLRE: { index: 0 },
  DIMCLRT: { index: 0 },
  DIMTFILLCLR: { index: 0 },
};

/// A header or dimension variable by its type; a missing one takes its default.
export function variable(w: BitWriter, name: string, type: HeaderType, given: HeaderValue | undefined): void {
  // Defaults replace a missing value but not a given 0, which would otherwise be impossible to
  // write for DIMSCALE and its like.
  const value = given ?? DIMENSION_DEFAULTS[name];
  // A colour may be given as an object or as a bare index. A point, known by its x, is not taken
  // for a colour and gives index 256, as does a missing value without a default. In the numeric
  // types anything that isn't a number becomes 0.
  if (type === 'TV' || type === 'T') w.TV(value === undefined ? '' : String(value));
  else if (type === 'CMC') w.CMC(typeof value === 'object' && !('x' in value) ? value : { index: typeof value === 'number' ? value : 256 });
  else if (type === 'B' || type === 'BS' || type === 'BL' || type === 'BLL' || type === 'BD' || type === 'RC' || type === 'RS' || type === 'RL') w[type](Number(value) || 0);
}

export function dimensionStyle(w: ObjectWriter, name: string, { vars }: Pick<DimStyle, 'vars'>): void {
  entry(w, name);
  // Each row says from which version its variable exists. The order of the rows is the order in
  // the record.
  for (const row of DIMENSION_VARIABLES) if (w.ver >= row.since) variable(w, row.name, row.type, vars[row.name]);
  w.B(0);
  // A name of '0' counts as no name, like a value that isn't a string. The text style then falls
  // back to 'Standard', the blocks and linetypes to handle 0.
  const named = (key: string) => (typeof vars[key] === 'string' && vars[key] !== '0' ? vars[key] : undefined);
  w.hnd.H(HARD_PTR, w.to.style(named('DIMTXSTY') ?? 'Standard'));
  for (const key of ['DIMLDRBLK', 'DIMBLK', 'DIMBLK1', 'DIMBLK2']) w.hnd.H(HARD_PTR, named(key) ? w.to.block(undefined, named(key)) : 0);
  if (w.r2007) for (const key of ['DIMLTYPE', 'DIMLTEX1', 'DIMLTEX2']) w.hnd.H(HARD_PTR, named(key) ? w.to.linetype(named(key)).handle : 0);
}

function lighting(w: ObjectWriter, ambient: Color | undefined, usual = 1): void {
  w.B(usual);
  w.RC(1);
  w.BD(0);
  w.BD(0);
  w.CMC(ambient ?? { index: 250 });
}

export function view(w: ObjectWriter, name: string, record: View): void {
  entry(w, name, record.flags);
  w.BD(record.height);
  w.BD(record.width);
  w.RD2(record.center);
  w.BD3(record.target);
  w.BD3(record.direction);
  w.BD(record.twist);
  w.BD(record.lensLength);
  w.BD(record.frontClip);
  w.BD(record.backClip);
  w.bits(record.viewMode, 4);
  w.RC(record.renderMode ?? 0);
  if (w.r2007) lighting(w, record.ambientColor);
  w.B(record.paperSpace);
  if (w.r2007) for (const code of [SOFT_PTR, HARD_PTR, HARD_OWN]) w.hnd.H(code, 0);
  // The axes and origin follow only if this bit is set, with the world axes for those that are
  // missing.
  w.B(record.associatedUcs);
  if (record.associatedUcs) {
    w.BD3(record.ucsOrigin ?? ZERO);
    w.BD3(record.ucsXAxis ?? RIGHT);
    w.BD3(record.ucsYAxis ?? BACK);
    w.BD(record.ucsElevation ?? 0);
    w.BS(record.ucsOrthoType ?? 0);
    w.hnd.H(HARD_PTR, 0);
    w.hnd.H(HARD_PTR, 0);
  }
  if (!w.r2007) return;
  w.B(record.cameraPlottable);
  w.hnd.H(SOFT_PTR, 0);
}

export function coordinateSystem(w: ObjectWriter, name: string, { origin, xAxis, yAxis, elevation = 0 }: Ucs): void {
  entry(w, name);
  for (const vector of [origin, xAxis, yAxis]) w.BD3(vector ?? ZERO);
  w.BD(elevation);
  w.BS(0);
  w.BS(0);
  w.hnd.H(HARD_PTR, 0);
  w.hnd.H(HARD_PTR, 0);
}

export function viewport(w: ObjectWriter, name: string, port: Partial<Vport>): void {
  entry(w, name);
  // A height of 0 is replaced as well, because the width is made from it: height 10 with the
  // default aspect of 1.5 gives 15.
  const height = port.viewHeight || 1;
  w.BD(height);
  w.BD((port.aspect || 1.5) * height);
  w.RD2(port.center ?? ZERO);
  w.BD3(port.target ?? ZERO);
  w.BD3(port.direction ?? UP);
  w.BD(port.twist ?? 0);
  w.BD(port.lens ?? 50);
  w.BD(0);
  w.BD(0);
  w.bits(port.viewMode ?? 0, 4);
  w.RC(0);
  if (w.r2007) lighting(w, undefined);
  w.RD2(port.lowerLeft ?? ZERO);
  w.RD2(port.upperRight ?? { x: 1, y: 1 });
  w.B(0);
  w.BS(1000);
  w.B(1);
  w.bits(3, 2); // the mark of the axes, at the origin
  w.B(0);
  w.RD2(port.grid ?? TEN);
  w.bits(0, 2);
  w.BS(0);
  w.BD(0);
  w.RD2(ZERO);
  w.RD2(port.snap ?? TEN);
  w.B(0);
  w.B(1);
  // The coordinate system written with a viewport is a fixed one, the origin with the world's x
  // and y axes.
  for (const vector of [ZERO, RIGHT, BACK]) w.BD3(vector);
  w.BD(0);
  w.BS(0);
  if (w.r2007) {
    w.BS(7);
    w.BS(5);
    for (const code of [SOFT_PTR, HARD_PTR, HARD_OWN]) w.hnd.H(code, 0);
  }
  w.hnd.H(HARD_PTR, 0);
  w.hnd.H(HARD_PTR, 0);
}

/// What a block record lists: its entities, and the references to it.
export interface BlockParts {
  block: number; // its BLOCK and ENDBLK records
  end: number;
  entities: readonly number[];
  inserts: readonly number[];
  layout: number;
}

export function blockRecord(w: ObjectWriter, name: string, record: Partial<BlockRecord>, { block, end, entities, inserts, layout }: BlockParts): void {
  const linked = record.isXref || record.isOverlaid;
  // Bit 16 is cleared whatever the record says. Missing flags become 0 here, so the default of 64
  // in entry doesn't apply to blocks.
  entry(w, name, (record.flags ?? 0) & ~16);
  w.B(record.anonymous);
  w.B(record.hasAttribs);
  w.B(record.isXref);
  w.B(record.isOverlaid);
  w.B(record.loaded);
  // The count is needed from R2004, where every entity is listed below. A linked block writes
  // neither count nor entities.
  if (w.r2004 && !linked) w.BL(entities.length);
  w.BD3(record.base ?? ZERO);
  w.TV(record.xrefPath);
  // Each insert adds a byte 1 and a 0 ends them, so three inserts give 1 1 1 0. The same number of
  // handles must follow near the end of the record.
  for (let i = 0; i < inserts.length; i++) w.RC(1);
  w.RC(0);
  w.TV(record.description);
  w.BL(record.preview?.length ?? 0);
  if (record.preview) w.raw(record.preview);
  if (w.r2007) {
    w.BS(record.insertUnits ?? 0);
    w.B(record.explodable !== false);
    w.RC(record.scalable ? 1 : 0);
  }
  w.hnd.H(HARD_OWN, block);
  if (w.r2004) {
    // Before R2004 just the first and last entity are named, as soft pointers: a single entity
    // appears twice, and an empty block gives two zeros.
    if (!linked) for (const entity of entities) w.hnd.H(HARD_OWN, entity);
  } else if (!linked) for (const entity of [entities[0] ?? 0, entities[entities.length - 1] ?? 0]) w.hnd.H(SOFT_PTR, entity);
  w.hnd.H(HARD_OWN, end);
  for (const insert of inserts) w.hnd.H(SOFT_PTR, insert);
  w.hnd.H(HARD_PTR, layout);
}
