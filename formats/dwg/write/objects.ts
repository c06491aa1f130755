/// Non-graphic objects: what each type adds to the common data.

import { valueKind } from '../records/objects';
import type { Layout, Point2, Point3 } from '../model';
import type { Dictionary, DrawingObject, GeoData, MLineStyle, ObjectCommon, PlotSettings, SpatialFilter, XRecord } from '../objects';
import { encode1252 } from '../bits/codepages';
import { BitWriter, HARD_PTR, SOFT_OWN, SOFT_PTR } from '../bits/writer';
import { multileaderStyle } from './multileaders';
import type { ObjectWriter } from './object-writer';
import { cellStyleMap, tableContentObject, tableGeometry, tableStyle, writeField } from './table-objects';

/**
 * Picks from the union the member whose `type` covers the given name. The test runs from `Type` to
 * `T`, so a member that stands for several names is found under each of them.
 */
type Typed<All, Type> = All extends { type: infer T } ? (Type extends T ? All : never) : never;

const ZERO: Readonly<Point3> = { x: 0, y: 0, z: 0 };
const UP: Readonly<Point3> = { x: 0, y: 0, z: 1 };

/**
 * Maps a type name to the function that writes its own data. Entries are optional, so a lookup can
 * come back empty. `layout` stands apart because it also needs the handles of its space and
 * viewports.
 */
export const objects: { [Type in DrawingObject['type']]?: (w: ObjectWriter, object: Typed<DrawingObject, Type>) => void } = {
  DICTIONARY: dictionary,
  DICTIONARYWDFLT(w, object) {
    dictionary(w, object);
    w.ref(HARD_PTR, object.defaultEntry);
  },
  XRECORD: freeData,
  // The count is taken after members that are not written have been dropped, so it agrees with the
  // references that follow.
  GROUP(w, { name, unnamed, selectable, entities }) {
    w.TV(name);
    w.BS(unnamed ? 1 : 0);
    w.BS(selectable ? 1 : 0);
    const kept = entities.filter((entity) => w.to.of(entity));
    w.BL(kept.length);
    for (const entity of kept) w.ref(HARD_PTR, entity);
  },
  MLINESTYLE: multilineStyle,
  MLEADERSTYLE: multileaderStyle,
  // Only an explicit `false` marks the picture as not loaded; a missing value counts as loaded.
  IMAGEDEF(w, { classVersion = 0, size, fileName, loaded, resUnits = 0, pixelSize }) {
    w.BL(classVersion);
    w.RD2(size ?? ZERO);
    w.TV(fileName);
    w.B(loaded !== false);
    w.RC(resUnits);
    w.RD2(pixelSize ?? ZERO);
  },
  PDFDEFINITION(w, { file, page = '1' }) {
    w.TV(file);
    w.TV(page);
  },
  PLOTSETTINGS(w, { plot }) {
    plotSettings(w, plot);
    if (w.r2007) w.hnd.H(SOFT_PTR, 0);
  },
  SPATIAL_FILTER: spatialFilter,
  // Each entity is paired with its place before filtering, so dropping an entity drops its place
  // too and the two lists stay in step. A sort handle that leads to no written object is read as
  // hexadecimal: '2A' gives 42, and an unreadable one 0.
  SORTENTSTABLE(w, { ownerBlock, entities, sortHandles }) {
    // a place in the order is a handle that need not lead anywhere
    const kept = entities.map((entity, i) => [w.to.of(entity), w.to.of(sortHandles[i]) || Number.parseInt(sortHandles[i], 16) || 0]).filter(([entity]) => entity);
    w.BL(kept.length);
    // The places go into the data itself through `w.H`, while the entities go into the handle
    // stream. A reader matches them by position.
    for (const [, place] of kept) w.H(0, place);
    w.ref(SOFT_PTR, ownerBlock);
    for (const [entity] of kept) w.hnd.H(SOFT_PTR, entity);
  },
  GEODATA: geoData,
  FIELD: writeField,
  TABLESTYLE: tableStyle,
  CELLSTYLEMAP: cellStyleMap,
  TABLECONTENT: tableContentObject,
  TABLEGEOMETRY: tableGeometry,
};

/// Only entries whose object is written.
function dictionary(w: ObjectWriter, { entries, cloning, hardOwner }: Omit<Dictionary, 'type'>): void {
  const kept = Object.entries(entries).filter(([, handle]) => w.to.of(handle));
  w.BL(kept.length);
  w.BS(cloning);
  w.RC(hardOwner);
  // Names and handles travel in different streams, so the first name belongs to the first handle
  // and so on. Both must come from this one loop over `kept`.
  for (const [name, handle] of kept) {
    w.TV(name);
    w.ref(SOFT_OWN, handle); // also where the dictionary owns them hard
  }
}

function freeData(w: ObjectWriter, { data, cloning }: XRecord): void {
  // The size in bytes stands before the items, so they are collected in a writer of their own
  // first.
  const items = new BitWriter(w.ver);
  for (const [code, value] of data) {
    const kind = valueKind(code);
    // A group code without a known kind is left out whole, code and value, since its length could
    // not be told.
    if (!kind) continue;
    items.RS(code);
    if (kind === 'text') {
      const text = String(value);
      // The text is written in place among the items, not through `TV`. The length counts UTF-16
      // units from R2007 on and encoded bytes before.
      if (w.r2007) {
        items.RS(text.length);
        for (let i = 0; i < text.length; i++) items.RS(text.charCodeAt(i));
      } else {
        const bytes = encode1252(text);
        items.RS(bytes.length);
        items.RC(30); // Windows-1252
        items.raw(bytes);
      }
    } else if (kind === 'point') items.RD3(value as Point3);
    else if (kind === 'real') items.RD(Number(value));
    else if (kind === 'int8' || kind === 'boolean') items.RC(Number(value));
    else if (kind === 'int16') items.RS(Number(value));
    else if (kind === 'int32') items.RL(Number(value));
    else if (kind === 'int64') items.RLL(Number(value));
    else if (kind === 'handle') items.RLL(w.to.of(String(value)));
    else {
      // Bytes and hexadecimal text are brought to the same form: the bytes 1 and 171 become
      // '01ab'.
      const digits = value instanceof Uint8Array ? Array.from(value, (byte) => byte.toString(16).padStart(2, '0')).join('') : String(value);
      // The count must fit one byte, so at most 255 bytes are kept. An odd last digit is dropped:
      // 'ABC' gives one byte, AB.
      const count = Math.min(255, digits.length >> 1);
      items.RC(count);
      for (let i = 0; i < count; i++) items.RC(Number.parseInt(digits.slice(i * 2, i * 2 + 2), 16));
    }
  }
  // The division is exact because the items are built from whole bytes only, with no bit-packed
  // values.
  w.BL(items.bit / 8);
  w.append(items);
  w.BS(cloning);
}

/// Every written style has the standard two lines; the writer notes a style that had others.
function multilineStyle(w: ObjectWriter, { name, description }: MLineStyle): void {
  w.TV(name || 'Standard');
  w.TV(description);
  w.BS(0);
  w.CMC({ index: 256 });
  w.BD(Math.PI / 2);
  w.BD(Math.PI / 2);
  w.RC(2);
  // The two offsets must agree with the count of 2 written just before.
  for (const offset of [0.5, -0.5]) {
    w.BD(offset);
    w.CMC({ index: 256 });
    // From R2018 on the linetype is a reference in the handle stream; before that it is a number
    // in the data.
    if (w.r2018) w.hnd.H(HARD_PTR, w.to.linetype('ByLayer').handle);
    else w.BS(32767); // by layer
  }
}

/**
 * Used for page setups and as the first part of a layout. Both callers add a null soft pointer
 * from R2007 on, which must come behind the handle written at the end here.
 */
export function plotSettings(w: ObjectWriter, plot: PlotSettings): void {
  const { margins = { left: 6.35, bottom: 6.35, right: 6.35, top: 6.35 } } = plot;
  const pair = (point: Point2 = ZERO) => w.BD2(point);
  w.TV(plot.pageSetupName);
  w.TV(plot.printer ?? 'none_device');
  w.BS(plot.flags ?? 688);
  for (const side of ['left', 'bottom', 'right', 'top'] as const) w.BD(margins[side]);
  w.BD(plot.paperWidth ?? 215.9);
  w.BD(plot.paperHeight ?? 279.4);
  w.TV(plot.paperSize);
  pair(plot.origin);
  w.BS(plot.paperUnits ?? 0);
  w.BS(plot.rotation ?? 0);
  w.BS(plot.plotType ?? 0);
  pair(plot.windowMin);
  pair(plot.windowMax);
  // The view name is written only before R2004. Later versions have the shade plot values and a
  // null handle at the end instead.
  if (!w.r2004) w.T8(plot.viewName);
  w.BD(plot.realWorldUnits ?? 1);
  w.BD(plot.drawingUnits ?? 1);
  w.TV(plot.styleSheet);
  w.BS(plot.scaleType ?? 0);
  w.BD(plot.scaleFactor ?? 1);
  pair(plot.imageOrigin);
  if (!w.r2004) return;
  w.BS(plot.shadePlotMode ?? 0);
  w.BS(plot.shadePlotRes ?? 2);
  w.BS(plot.shadePlotDpi ?? 300);
  w.hnd.H(HARD_PTR, 0);
}

/**
 * `space` and `viewports` are handle numbers of the written file, so they go straight to `w.hnd`
 * and not through `w.ref`, which takes handles of the model.
 */
export function layout(w: ObjectWriter, { name, tabOrder, plot }: Layout & ObjectCommon, space: number, viewports: readonly number[]): void {
  plotSettings(w, plot);
  w.TV(name);
  w.BL(tabOrder);
  w.BS(1);
  w.BD3(ZERO);
  w.RD2(ZERO);
  w.RD2({ x: 12, y: 9 });
  w.BD3(ZERO);
  w.BD3({ x: 1, y: 0, z: 0 });
  w.BD3({ x: 0, y: 1, z: 0 });
  w.BD(0);
  w.BS(0);
  // The minimum lies above the maximum, which marks an empty box.
  w.BD3({ x: 1e20, y: 1e20, z: 1e20 }); // no extents yet
  w.BD3({ x: -1e20, y: -1e20, z: -1e20 });
  if (w.r2007) w.hnd.H(SOFT_PTR, 0);
  w.hnd.H(SOFT_PTR, space);
  // The first viewport has a reference of its own, null if there is none. From R2004 on it appears
  // again in the full list below.
  w.hnd.H(SOFT_PTR, viewports[0] ?? 0);
  w.hnd.H(HARD_PTR, 0);
  w.hnd.H(HARD_PTR, 0);
  if (!w.r2004) return;
  w.BL(viewports.length);
  for (const viewport of viewports) w.hnd.H(SOFT_PTR, viewport);
}

/**
 * Read in threes: the three axes, then a zero offset. The ones stand at places 0, 4 and 8.
 */
const IDENTITY = [1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0];

function spatialFilter(w: ObjectWriter, filter: SpatialFilter): void {
  const { points = [], frontClip, backClip } = filter;
  w.BS(points.length);
  for (const { x = 0, y = 0 } of points) w.RD2({ x, y });
  w.BD3(filter.extrusion ?? UP);
  w.BD3(filter.origin ?? ZERO);
  w.BS(filter.displayBoundary ? 1 : 0);
  for (const clip of [frontClip, backClip]) {
    // A clip distance of 0 counts as given, so the test is for null and undefined and not for
    // truth. Without a distance only the 0 flag is written.
    const given = clip !== null && clip !== undefined;
    w.BS(given ? 1 : 0);
    if (given) w.BD(clip);
  }
  // The inverse block transform comes first. Each matrix takes twelve numbers, and any missing one
  // comes from the identity at the same place.
  for (const matrix of [filter.inverseBlockTransform, filter.clipTransform]) for (let i = 0; i < 12; i++) w.BD(matrix?.[i] ?? IDENTITY[i]);
}

function geoData(w: ObjectWriter, data: GeoData): void {
  // A point with a missing, infinite or NaN coordinate fails this test.
  const whole = ({ x, y }: Point2) => Number.isFinite(x) && Number.isFinite(y);
  w.BL(3);
  w.ref(SOFT_PTR, data.host);
  w.BS(data.coordType ?? 2);
  w.BD3(data.designPoint ?? ZERO);
  w.BD3(data.referencePoint ?? ZERO);
  w.BD(data.unitScaleH ?? 1);
  w.BL(data.unitsH ?? 0);
  w.BD(data.unitScaleV ?? 1);
  w.BL(data.unitsV ?? 0);
  w.BD3(data.up ?? UP);
  w.RD2(data.north ?? { x: 0, y: 1 });
  w.BL(data.scaleMethod ?? 1);
  w.BD(data.userScale ?? 1);
  w.B(data.seaLevel);
  w.BD(data.seaElevation ?? 0);
  w.BD(data.projRadius ?? 6378137);
  for (const text of [data.csDef, data.geoRss, data.obsFrom, data.obsTo, data.obsCoverage]) w.TV(text);
  // faces count the points that are written, so one that is left out moves the others up
  const places = new Map<number, number>();
  // The filter also fills `places`, from old index to new. `places.size` is read before the entry
  // is added, so it is the next free place, and `set` returns the map, which counts as true. If
  // point 1 of three is unusable, 0 stays 0 and 2 becomes 1.
  const points = (data.meshPoints ?? []).filter(({ source, dest }, i) => whole(source) && whole(dest) && places.set(i, places.size));
  w.BL(points.length);
  for (const { source, dest } of points) {
    w.RD2(source);
    w.RD2(dest);
  }
  const faces = (data.meshFaces ?? []).filter((face) => Array.isArray(face) && face.length === 3 && face.every((index) => index < points.length && places.has(index)));
  w.BL(faces.length);
  // Faces need no count of their own, since only those with three corners are kept. The new places
  // are written, not the old indices.
  for (const face of faces) for (const index of face) w.BL(places.get(index)!);
}
