/// What each type of entity adds to the common data. The layouts are those that the decoders in `records/` read;
/// a value that the model lacks takes its usual default.

import type {
  AttributeFields,
  Dimension,
  Entity,
  EntityCommon,
  ImageEntity,
  InsertFields,
  LwPolyline,
  MTextFields,
  Spline,
  TextFields,
} from '../entities';
import type { Handle, Point2, Point3 } from '../model';
import { type BitWriter, HARD_OWN, HARD_PTR, SOFT_PTR } from '../bits/writer';
import { hatch } from './hatches';
import { multileader } from './multileaders';
import type { ObjectWriter } from './object-writer';
import { encodeAcisEntity, surface } from './solids';

/// The records that an entity owns: attributes or vertices, and the one that closes their sequence.
export interface OwnedRecords {
  /**
   * Kept in sequence order: before R2004 only the first and the last handle are written, and the
   * records between them get no reference here.
   */
  handles: number[];
  /**
   * Goes out after `handles`, as a hard owner. A block reference without attributes leaves it out,
   * a polyline writes it even when it has no vertices.
   */
  end: number;
}

/**
 * The conditional type spreads over the union, so each kind of entity keeps its own fields. A
 * plain `Omit` on the union would leave only the fields that all kinds share.
 */
type Own<E> = E extends unknown ? Omit<E, keyof EntityCommon | 'type'> : never;
/**
 * Asks whether `Type` is among the names of a member, not the reverse, so a member whose `type` is
 * itself a union is found by each of its names.
 */
type Typed<All, Type> = All extends { type: infer T } ? (Type extends T ? All : never) : never;
export type EntityEncoder<T> = (w: ObjectWriter, entity: T, owned: OwnedRecords) => void;

/**
 * These four stand in for missing values in many encoders, hence `Readonly`: changing one would
 * change every later default.
 */
const ZERO: Readonly<Point3> = { x: 0, y: 0, z: 0 };
const ONE: Readonly<Point3> = { x: 1, y: 1, z: 1 };
const UP: Readonly<Point3> = { x: 0, y: 0, z: 1 };
const RIGHT: Readonly<Point3> = { x: 1, y: 0, z: 0 };

/**
 * The order of calls in an encoder is the layout. Nothing written names its field, so a call that
 * is moved, dropped or made under another condition shifts everything a reader takes after it.
 */
export const entities: { [Type in Entity['type']]?: EntityEncoder<Typed<Entity, Type>> } = {
  LINE(w, { start, end, thickness, extrusion }) {
    // Both heights must be zero or missing. With 0 at the start and 5 at the end the bit is off
    // and both heights are written.
    const flat = !start.z && !end.z;
    w.B(flat);
    w.RD(start.x);
    // DD codes a value against a default that the reader already has, so each start coordinate
    // must go out before the end coordinate that leans on it.
    w.DD(end.x, start.x);
    w.RD(start.y);
    w.DD(end.y, start.y);
    if (!flat) {
      w.RD(start.z);
      w.DD(end.z, start.z);
    }
    w.BT(thickness);
    w.BE(extrusion);
  },
  POINT(w, { position, thickness, extrusion, xAngle = 0 }) {
    w.BD3(position);
    w.BT(thickness);
    w.BE(extrusion);
    w.BD(xAngle);
  },
  CIRCLE(w, { center, radius, thickness, extrusion }) {
    w.BD3(center);
    w.BD(radius);
    w.BT(thickness);
    w.BE(extrusion);
  },
  ARC(w, { center, radius, thickness, extrusion, startAngle, endAngle }) {
    w.BD3(center);
    w.BD(radius);
    w.BT(thickness);
    w.BE(extrusion);
    w.BD(startAngle);
    w.BD(endAngle);
  },
  ELLIPSE(w, { center, majorAxis, extrusion = UP, ratio, startAngle, endAngle }) {
    w.BD3(center);
    w.BD3(majorAxis);
    w.BD3(extrusion);
    w.BD(ratio);
    w.BD(startAngle);
    w.BD(endAngle);
  },
  RAY: endless,
  XLINE: endless,

  TEXT(w, text) {
    textData(w, text);
    w.hnd.H(HARD_PTR, w.to.style(text.style));
  },
  ATTRIB: attribute,
  ATTDEF(w, entity) {
    attribute(w, entity);
    // This byte comes on top of the one that `attribute` writes itself from R2010 on.
    if (w.r2010) w.RC(0);
    w.TV(entity.prompt);
  },
  MTEXT: mtext,
  TOLERANCE(w, { insert, xDirection, extrusion = UP, value, dimstyle }) {
    w.BD3(insert);
    w.BD3(xDirection);
    w.BD3(extrusion);
    w.TV(value);
    w.hnd.H(HARD_PTR, w.to.dimstyle(dimstyle));
  },
  SHAPE(w, { insert, scale, rotation, widthFactor, oblique, thickness = 0, shape, extrusion = UP, style }) {
    w.BD3(insert);
    w.BD(scale);
    w.BD(rotation);
    w.BD(widthFactor);
    w.BD(oblique);
    w.BD(thickness);
    w.BS(shape);
    w.BD3(extrusion);
    w.hnd.H(HARD_PTR, w.to.style(style));
  },

  INSERT(w, entity, owned) {
    // `placement` says whether there are attributes and `blockReference` writes their handles, so
    // both must get the same `owned`. What MINSERT adds goes between the two.
    placement(w, entity, owned);
    blockReference(w, entity, owned);
  },
  MINSERT(w, entity, owned) {
    placement(w, entity, owned);
    // `||` and not `??`: a count of 0 also becomes 1.
    w.BS(entity.cols || 1);
    w.BS(entity.rows || 1);
    w.BD(entity.colSpacing);
    w.BD(entity.rowSpacing);
    blockReference(w, entity, owned);
  },

  LWPOLYLINE: lightPolyline,
  POLYLINE_2D(w, { flags, closed, curveType = 0, startWidth = 0, endWidth = 0, thickness, elevation, extrusion }, owned) {
    // `closed` decides the lowest bit, whatever `flags` has there: flags 5 with `closed` false
    // gives 4.
    w.BS((flags & ~1) | (closed ? 1 : 0));
    w.BS(curveType);
    w.BD(startWidth);
    w.BD(endWidth);
    w.BT(thickness);
    w.BD(elevation);
    w.BE(extrusion);
    ownedRecords(w, owned);
  },
  POLYLINE_3D(w, { closed, curveType }, owned) {
    // The curve type is mapped, not copied: 5 becomes 1, any other type but zero becomes 2, and
    // zero or none stays 0.
    w.RC(curveType === 5 ? 1 : curveType ? 2 : 0);
    w.RC(closed ? 1 : 0);
    ownedRecords(w, owned);
  },
  POLYLINE_MESH(w, { flags, curveType = 0, m, n, mDensity = 0, nDensity = 0 }, owned) {
    for (const value of [flags, curveType, m, n, mDensity, nDensity]) w.BS(value);
    ownedRecords(w, owned);
  },
  POLYLINE_PFACE(w, { vertices, faces }, owned) {
    w.BS(vertices.length);
    w.BS(faces.length);
    ownedRecords(w, owned);
  },
  SPLINE: spline,

  SOLID: filled,
  TRACE: filled,
  '3DFACE'(w, { points, invisibleEdges = 0 }) {
    // There are four corners in the record whatever the model has: a triangle a, b, c becomes a,
    // b, c, c, and an empty list four zero points. `points` is the entity's list here and hides
    // the helper of that name.
    const corners = [0, 1, 2, 3].map((i) => points[i] ?? points[points.length - 1] ?? ZERO);
    const flat = corners.every(({ z }) => !z);
    // A set bit means that no edge flags follow, so it must agree with the condition on the last
    // line.
    w.B(!invisibleEdges);
    w.B(flat);
    w.RD(corners[0].x);
    w.RD(corners[0].y);
    if (!flat) w.RD(corners[0].z);
    // Each corner is coded against the one before it. The heights go out even for a flat face,
    // whose first height was left out and counts as 0.
    for (let i = 1; i < 4; i++) for (const axis of ['x', 'y', 'z'] as const) w.DD(corners[i][axis], corners[i - 1][axis]);
    if (invisibleEdges) w.BS(invisibleEdges);
  },
  HATCH: hatch,

  DIMENSION_LINEAR: dimension((w, { xline1, xline2, defPoint, obliqueAngle, angle }) => (points(w, xline1, xline2, defPoint), w.BD(obliqueAngle ?? 0), w.BD(angle ?? 0))),
  DIMENSION_ALIGNED: dimension((w, { xline1, xline2, defPoint, obliqueAngle }) => (points(w, xline1, xline2, defPoint), w.BD(obliqueAngle ?? 0))),
  DIMENSION_ANG2LN: dimension((w, { arcPoint, xline1, xline2, center, defPoint }) => (w.RD2(arcPoint ?? ZERO), points(w, xline1, xline2, center, defPoint))),
  DIMENSION_DIAMETER: dimension((w, { center, defPoint, leaderLen }) => (points(w, center, defPoint), w.BD(leaderLen ?? 0))),
  DIMENSION_RADIUS: dimension((w, { center, defPoint, leaderLen }) => (points(w, defPoint, center), w.BD(leaderLen ?? 0))),
  DIMENSION_ANG3PT: dimension((w, { defPoint, xline1, xline2, center }) => points(w, defPoint, xline1, xline2, center)),
  DIMENSION_ORDINATE: dimension((w, { defPoint, xline1, xline2, ordinateX }) => (points(w, defPoint, xline1, xline2), w.RC(ordinateX ? 1 : 0))),
  ARC_DIMENSION: dimension((w, { defPoint, xline1, xline2, center, isPartial, arcStart, arcEnd, hasLeader, leader1, leader2 }) => {
    points(w, defPoint, xline1, xline2, center);
    w.B(isPartial);
    w.BD(arcStart ?? 0);
    w.BD(arcEnd ?? 0);
    w.B(hasLeader);
    // Both leader points are written whether or not `hasLeader` is set, as zeros when the model
    // lacks them.
    points(w, leader1, leader2);
  }),
  LEADER(w, leader) {
    const { vertices } = leader;
    w.B(0);
    w.BS(leader.annotType ?? 3);
    w.BS(leader.pathType ?? 0);
    w.BL(vertices.length);
    for (const vertex of vertices) w.BD3(vertex);
    // Without an origin the first vertex serves; with no vertices either, `points` writes zeros.
    points(w, leader.origin ?? vertices[0], leader.extrusion ?? UP, leader.xDirection ?? RIGHT, leader.blockOffset, leader.endPointProj);
    if (!w.r2010) {
      w.BD(leader.boxHeight ?? 0);
      w.BD(leader.boxWidth ?? 0);
    }
    w.B(leader.hookLineOnX);
    // A missing `arrowhead` means that there is one; only an explicit false turns it off.
    w.B(leader.arrowhead !== false);
    w.BS(0);
    w.bits(0, 2);
    w.ref(HARD_PTR, leader.annotation);
    w.hnd.H(HARD_PTR, w.to.dimstyle(leader.dimstyle));
  },
  MULTILEADER: multileader,

  MLINE(w, { scale = 1, justification, base, extrusion = UP, closed, lines, vertices, style }) {
    w.BD(scale);
    w.RC(justification);
    w.BD3(base ?? vertices[0]?.point ?? ZERO);
    w.BD3(extrusion);
    // The lowest bit is set in both cases, and closing adds 2.
    w.BS(closed ? 3 : 1);
    w.RC(lines);
    w.BS(vertices.length);
    for (const vertex of vertices) {
      points(w, vertex.point, vertex.direction, vertex.miter);
      // Runs to `lines`, the count written above, not to the length of the vertex's own list. With
      // `lines` 2 and one line given, the second goes out as two zero counts; lines beyond the
      // count are dropped.
      for (let i = 0; i < lines; i++) {
        for (const parameters of [vertex.lines[i]?.segments ?? [], vertex.lines[i]?.fill ?? []]) {
          w.BS(parameters.length);
          for (const value of parameters) w.BD(value);
        }
      }
    }
    w.ref(HARD_PTR, style);
  },

  IMAGE: imageEntity,
  WIPEOUT: imageEntity,
  PDFUNDERLAY(w, { normal = UP, insertion, rotation = 0, scale = ONE, flags = 2, contrast = 100, fade = 0, clip, def }) {
    w.BD3(normal);
    w.BD3(insertion);
    w.BD(rotation);
    w.BD3(scale);
    w.RC(flags);
    // Held to 20 through 100, and the fade below to 0 through 80: a contrast of 10 is written as
    // 20, a fade of 95 as 80.
    w.RC(Math.min(100, Math.max(20, contrast)));
    w.RC(Math.min(80, Math.max(0, fade)));
    // Filtered before the count is written, so that the count matches the points that follow.
    const shown = clip.filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y));
    w.BL(shown.length);
    for (const point of shown) w.RD2(point);
    w.ref(HARD_PTR, def);
  },
  VIEWPORT(w, view) {
    w.BD3(view.center);
    w.BD(view.width || 1);
    w.BD(view.height || 1);
    points(w, view.viewTarget, view.viewDirection ?? UP);
    w.BD(view.twist ?? 0);
    // A view height of 0 counts as missing: the height of the viewport itself takes its place, and
    // 1 if that is 0 too.
    w.BD(view.viewHeight || view.height || 1);
    w.BD(view.lensLength ?? 50);
    w.BD(view.frontClip ?? 0);
    w.BD(view.backClip ?? 0);
    w.BD(view.snapAngle ?? 0);
    w.RD2(view.viewCenter ?? ZERO);
    w.RD2(view.snapBase ?? ZERO);
    w.RD2(view.snapSpacing ?? { x: 10, y: 10 });
    w.RD2(view.gridSpacing ?? { x: 10, y: 10 });
    w.BS(view.circleZoom ?? 1000);
    if (w.r2007) w.BS(5);
    // Looked up once, because the count goes out here and the handles only near the end; both must
    // come from the same list.
    const frozen = (view.frozenLayers ?? []).map((name) => w.to.layer(name));
    w.BL(frozen.length);
    w.BL(view.status ?? 0x8060);
    w.TV('');
    w.RC(0);
    w.bits(0, 2);
    points(w, ZERO, RIGHT, { x: 0, y: 1, z: 0 });
    w.BD(0);
    w.BS(0);
    if (w.r2004) w.BS(0);
    if (w.r2007) {
      w.B(1);
      w.RC(1);
      w.BD(0);
      w.BD(0);
      w.CMC({ index: 250 });
    }
    // The kind of reference depends on the version: frozen layers are soft pointers from R2004 on
    // and hard ones before.
    for (const layer of frozen) w.hnd.H(w.r2004 ? SOFT_PTR : HARD_PTR, layer);
    w.ref(SOFT_PTR, view.clipBoundary);
    // The zero handles hold the places of references that are not filled in. Handles are told
    // apart by their position, so none may be dropped.
    if (!w.r2004) w.hnd.H(HARD_PTR, 0);
    w.hnd.H(HARD_PTR, 0);
    w.hnd.H(HARD_PTR, 0);
    if (w.r2007) for (const code of [SOFT_PTR, HARD_PTR, SOFT_PTR, HARD_OWN]) w.hnd.H(code, 0);
  },
  OLE2FRAME(w, { flags, mode = 0, data = new Uint8Array() }) {
    w.BS(flags);
    w.BS(mode);
    w.BL(data.length);
    w.raw(data);
    w.RC(0);
  },
  LIGHT(w, light) {
    w.BL(light.lightVersion ?? 1);
    w.TV(light.name);
    w.BS(light.lightType ?? 2);
    w.B(light.status);
    w.CMC(light.lightColor ?? { index: 7 });
    w.B(light.plotGlyph);
    w.BD(light.intensity ?? 1);
    points(w, light.position, light.target);
    w.BS(light.attenuationType ?? 0);
    w.B(light.useAttenuationLimits);
    w.BD(light.attenuationStart ?? 0);
    w.BD(light.attenuationEnd ?? 10);
    w.BD(light.hotspot ?? Math.PI / 4);
    // In radians, the default cone is 45° for the hotspot and 50° for the falloff, so the light
    // fades over the 5° between them.
    w.BD(light.falloff ?? Math.PI / 4 + 0.0872664626);
    w.B(light.castShadows);
    w.BS(light.shadowType ?? 0);
    w.BS(light.shadowMapSize ?? 256);
    w.RC(light.shadowMapSoftness ?? 1);
  },

  '3DSOLID': encodeAcisEntity,
  REGION: encodeAcisEntity,
  BODY: encodeAcisEntity,
  SURFACE: surface,
  PLANESURFACE: surface,
  EXTRUDEDSURFACE: surface,
  LOFTEDSURFACE: surface,
  REVOLVEDSURFACE: surface,
  SWEPTSURFACE: surface,
  NURBSURFACE: surface,
};

/**
 * For encoders that need only what a type adds, without the common data.
 */
export type OwnEntity<T extends Entity['type']> = Own<Typed<Entity, T>>;

/**
 * A missing point becomes zeros instead of being skipped, which keeps the later values in place.
 * Callers that need another default give it with `??`.
 */
function points(w: ObjectWriter, ...given: readonly (Point3 | undefined)[]): void {
  for (const point of given) w.BD3(point ?? ZERO);
}

function endless(w: ObjectWriter, { point, vector }: { point: Point3; vector: Point3 }): void {
  points(w, point, vector);
}

/// A flag byte says which values are left out because they have their default.
export function textData(w: BitWriter, text: TextFields): void {
  const { insert, align, hAlign = 0, vAlign = 0, rotation = 0, widthFactor = 1, oblique = 0, generation = 0 } = text;
  // An alignment point counts only together with an alignment other than zero; otherwise it is
  // ignored and its bit says that it is left out.
  const aligned = align && (hAlign || vAlign);
  const elevation = insert.z || 0;
  // The place in this list is the number of the bit, and a set bit means left out. Text with only
  // a rotation gives 0xff without bit 3, which is 0xf7. Each condition here must match the `if`
  // that writes the value below.
  const defaults = [!elevation, !aligned, !oblique, !rotation, widthFactor === 1, !generation, !hAlign, !vAlign];
  w.RC(defaults.reduce((flags, left, i) => flags | (left ? 1 << i : 0), 0));
  if (elevation) w.RD(elevation);
  w.RD2(insert);
  if (aligned) {
    w.DD(align.x, insert.x);
    w.DD(align.y, insert.y);
  }
  // Extrusion, thickness and height have no bit in the flag byte, so they are written without a
  // condition.
  w.BE(text.extrusion);
  w.BT(text.thickness);
  if (oblique) w.RD(oblique);
  if (rotation) w.RD(rotation);
  w.RD(text.height ?? 0.2);
  if (widthFactor !== 1) w.RD(widthFactor);
  w.TV(text.value);
  if (generation) w.BS(generation);
  if (hAlign) w.BS(hAlign);
  if (vAlign) w.BS(vAlign);
}

/// A paragraph goes into the entity from R2018 on; before, an XRECORD beside it has the paragraph.
function attribute(w: ObjectWriter, entity: AttributeFields & Omit<EntityCommon, 'handle'>): void {
  const { attType = 1, mtext: paragraph } = entity;
  // The paragraph goes inside only if all three hold: the version, an `attType` above 1 and a
  // known insertion point. Otherwise the attribute is written as a single line.
  const whole = w.r2018 && attType > 1 && paragraph?.insert ? paragraph : null;
  const old = !whole && entity.storedTag !== undefined;
  // A stored value wins even when it is empty, because of `??`. An empty `value` falls through to
  // the paragraph, joined into one line: `A\PB` becomes `A B`. With the paragraph inside, the text
  // stays empty instead.
  const value = (old ? entity.storedValue : undefined) ?? (entity.value || (whole ? '' : paragraph?.value?.replaceAll('\\P', ' ')) || '');
  textData(w, { ...entity, value });
  w.hnd.H(HARD_PTR, w.to.style(entity.style));
  if (w.r2010) w.RC(0);
  // Writes 1 for a single line even if `attType` is higher, since the type tells a reader whether
  // a paragraph follows.
  if (w.r2018) w.RC(whole ? attType : 1);
  if (whole) {
    w.entityData({ layer: entity.layer }, { mode: 2, owner: 0 });
    // The defaults come first so that the paragraph's own fields override them. `insert` is
    // certain here because `whole` requires it. As `whole` also requires R2018, `mtext` adds its
    // R2018 tail too.
    mtext(w, { attach: 1, width: 0, height: entity.height, value: '', ...whole, insert: whole.insert! });
    w.BS(0);
    w.TV(entity.tag);
    w.BS(0);
  } else {
    w.TV(old ? entity.storedTag : entity.tag);
    w.BS(entity.fieldLength ?? 0);
  }
  w.RC(entity.flags);
  if (w.r2007) w.B(entity.lockPosition);
}

/**
 * Lets one function write both MTEXT and the paragraph of an attribute, which may lack these three
 * fields.
 */
type Paragraph = MTextFields & Partial<Pick<Typed<Entity, 'MTEXT'>, 'background' | 'columns' | 'xdata'>>;

function mtext(w: ObjectWriter, text: Paragraph): void {
  // An axis in the model wins over `rotation`, which is in radians: without an axis, a quarter
  // turn gives about (0, 1, 0).
  const { rotation = 0, xAxis = { x: Math.cos(rotation), y: Math.sin(rotation), z: 0 }, background, columns } = text;
  points(w, text.insert, text.extrusion ?? UP, xAxis);
  w.BD(text.width ?? 0);
  if (w.r2007) w.BD(text.rectHeight ?? 0);
  w.BD(text.height);
  w.BS(text.attach ?? 1);
  w.BS(text.direction ?? 1);
  const { x: wide, y: high } = text.extents ?? ZERO; // without them, they are worked out when it is drawn
  // Height before width here, but width before height in the R2018 part below.
  w.BD(high);
  w.BD(wide);
  w.TV(text.value);
  w.hnd.H(HARD_PTR, w.to.style(text.style));
  w.BS(text.lineSpacingStyle ?? 1);
  w.BD(text.lineSpacing ?? 1);
  w.B(0);
  if (w.r2004) {
    // Bits unknown to the version are cut off before the test below. A flag of 0x10 alone is kept
    // in R2018 and brings the fill values with it; in R2004 it becomes 0 and nothing follows.
    const flags = (background?.flags ?? 0) & (w.r2018 ? 0x1f : 0xf);
    w.BL(flags);
    if (background && flags & (w.r2018 ? 0x11 : 1)) {
      w.BD(background.scale);
      w.CMC(background.color);
      w.BL(background.transparency);
    }
  }
  if (!w.r2018) return;
  // an annotative text keeps what follows in its context data
  const annotative = !!text.xdata?.AcadAnnotative;
  w.B(!annotative);
  if (annotative) return;
  w.BS(4);
  w.B(1);
  w.hnd.H(HARD_PTR, 0);
  w.BL(text.attach ?? 1);
  // Repeats values from the start of the record, but with the axis ahead of the insertion point.
  points(w, xAxis, text.insert);
  for (const value of [text.width ?? 0, text.rectHeight ?? 0, wide, high]) w.BD(value);
  w.BS(columns?.type ?? 0);
  if (!columns?.type) return;
  // Columns with heights of their own are counted by those heights, since the last line writes one
  // value for each. Heights 10 and 8 with a `count` of 3 give 2, 10, 8.
  w.BL(columns.type === 2 && !columns.autoHeight ? columns.heights.length : columns.count);
  w.BD(columns.width);
  w.BD(columns.gutter);
  w.B(columns.autoHeight);
  w.B(columns.reversed);
  if (columns.type === 2 && !columns.autoHeight) for (const height of columns.heights) w.BD(height);
}

/**
 * Picks the shortest of four forms. (1, 1, 1) is code 3 alone, (2, 2, 2) is code 2 and one number,
 * (1, 2, 1) is code 1 with y and z, and (2, 3, 2) is code 0 with all three. A missing axis counts
 * as 1.
 */
export function insertScale(w: BitWriter, { x = 1, y = 1, z = 1 }: Partial<Point3> = ONE): void {
  if (x === 1 && y === 1 && z === 1) w.BB(3);
  else if (x === y && x === z) {
    w.BB(2);
    w.RD(x);
  } else {
    w.BB(x === 1 ? 1 : 0);
    if (x !== 1) w.RD(x);
    // The default for y and z is x, which a reader has in both forms: read in full after code 0,
    // known to be 1 after code 1.
    w.DD(y, x);
    w.DD(z, x);
  }
}

export function placement(w: ObjectWriter, { insert, scale, rotation = 0, extrusion = UP }: Pick<InsertFields, 'insert' | 'scale' | 'rotation' | 'extrusion'>, { handles }: OwnedRecords): void {
  w.BD3(insert);
  insertScale(w, scale);
  w.BD(rotation);
  w.BD3(extrusion);
  w.B(handles.length);
  // Older versions get no count, because `blockReference` gives them only the two ends of the
  // sequence.
  if (w.r2004 && handles.length) w.BL(handles.length);
}

export function blockReference(w: ObjectWriter, { block, blockRecord }: { block?: string; blockRecord?: Handle }, { handles, end }: OwnedRecords): void {
  w.hnd.H(HARD_PTR, w.to.block(blockRecord, block));
  // Matches the zero bit from `placement`: a reader then expects no attribute handles and no
  // closing record.
  if (!handles.length) return;
  // Three attributes 41, 42, 43 are listed as owned from R2004 on; before, soft pointers to 41 and
  // 43 go out. A single attribute is written twice there.
  for (const handle of w.r2004 ? handles : [handles[0], handles[handles.length - 1]]) w.hnd.H(w.r2004 ? HARD_OWN : SOFT_PTR, handle);
  w.hnd.H(HARD_OWN, end);
}

/**
 * Unlike `blockReference`, an empty sequence still fills its places: a count of 0 or two zero
 * handles, then the closing record.
 */
function ownedRecords(w: ObjectWriter, { handles, end }: OwnedRecords): void {
  if (w.r2004) {
    w.BL(handles.length);
    for (const handle of handles) w.hnd.H(HARD_OWN, handle);
  } else for (const handle of [handles[0] ?? 0, handles[handles.length - 1] ?? 0]) w.hnd.H(SOFT_PTR, handle);
  w.hnd.H(HARD_OWN, end);
}

function lightPolyline(w: ObjectWriter, entity: Own<LwPolyline>): void {
  const { vertices, constantWidth, elevation, thickness, extrusion = UP, closed, plinegen } = entity;
  const bulged = vertices.some(({ bulge }) => bulge);
  // A constant width wins: the widths at the vertices are then neither flagged nor written.
  const wide = !constantWidth && vertices.some(({ startWidth, endWidth }) => startWidth || endWidth);
  const named = w.r2010 && vertices.some(({ id }) => id !== undefined);
  const tilted = extrusion.x || extrusion.y || extrusion.z !== 1;
  // Each flag announces a value or list below, except `plinegen` and `closed`, which are the whole
  // message. A closed line with an elevation and a bulge gives 512 + 8 + 16 = 536.
  const flags: [unknown, number][] = [[tilted, 1], [thickness, 2], [constantWidth, 4], [elevation, 8], [bulged, 16], [wide, 32], [plinegen, 256], [closed, 512], [named, 1024]];
  w.BS(flags.reduce((sum, [on, flag]) => (on ? sum | flag : sum), 0));
  if (constantWidth) w.BD(constantWidth);
  if (elevation) w.BD(elevation);
  if (thickness) w.BD(thickness);
  if (tilted) w.BD3(extrusion);
  // All counts come before the first point, and the lists follow in the same order: points,
  // bulges, ids, widths. Each list has one item per vertex, with 0 for what a vertex lacks.
  w.BL(vertices.length);
  if (bulged) w.BL(vertices.length);
  if (named) w.BL(vertices.length);
  if (wide) w.BL(vertices.length);
  vertices.forEach(({ x, y }, i) => {
    // Only the first point is written in full; the others are coded against the one before.
    if (!i) return w.RD2({ x, y });
    w.DD(x, vertices[i - 1].x);
    w.DD(y, vertices[i - 1].y);
  });
  if (bulged) for (const { bulge = 0 } of vertices) w.BD(bulge);
  if (named) for (const { id = 0 } of vertices) w.BL(id);
  if (wide) {
    for (const { startWidth = 0, endWidth = 0 } of vertices) {
      w.BD(startWidth);
      w.BD(endWidth);
    }
  }
}

function spline(w: ObjectWriter, entity: Own<Spline>): void {
  const { degree, knots, control, weights, fit, flags = 0, knotParameter } = entity;
  // older versions always take the chords between fit points as the parameter: any other curve keeps its shape by
  // its control points
  const byFit = control.length < 2 || (fit.length > 1 && entity.fitTolerance !== undefined && (w.r2013 || !knotParameter));
  if (w.r2013) {
    w.BL(1);
    w.BL(byFit ? 9 : 0); // made through its fit points, by a knot parameter
    w.BL(knotParameter ?? (byFit ? 0 : 15));
  } else w.BL(byFit ? 2 : 1);
  w.BL(degree);
  if (byFit) {
    w.BD(entity.fitTolerance ?? 0);
    points(w, entity.startTangent, entity.endTangent);
    w.BL(fit.length);
    for (const point of fit) w.BD3(point);
    // A curve through fit points ends here, so its knots, weights and control points are not
    // written.
    return;
  }
  w.B(weights || flags & 4);
  w.B(flags & 1);
  w.B(flags & 2);
  w.BD(entity.knotTolerance ?? 1e-7);
  w.BD(entity.controlTolerance ?? 1e-7);
  w.BL(knots.length);
  w.BL(control.length);
  // Goes by the list alone, while the first bit above is also set by flag 4. It decides whether a
  // weight follows each control point.
  w.B(weights);
  for (const knot of knots) w.BD(knot);
  control.forEach((point, i) => {
    w.BD3(point);
    if (weights) w.BD(weights[i] ?? 1);
  });
}

function filled(w: ObjectWriter, { thickness, elevation = 0, points: given, extrusion }: { thickness?: number; elevation?: number; points: Point3[]; extrusion?: Point3 }): void {
  w.BT(thickness);
  // An elevation of 0 gives way to the height of the first corner, because the corners are written
  // with x and y only.
  w.BD(elevation || given[0]?.z || 0);
  // Filled up to four like the corners of a 3DFACE: the last one given is repeated.
  for (let i = 0; i < 4; i++) w.RD2(given[i] ?? given[given.length - 1] ?? ZERO);
  w.BE(extrusion);
}

/**
 * Wraps the part that differs between kinds of dimension. `own` runs after the shared values and
 * before the handles of the style and block, so it must write exactly the fields of its kind.
 */
function dimension(own: (w: ObjectWriter, entity: Own<Dimension>) => void): EntityEncoder<Dimension> {
  return (w, entity) => {
    const { textMid, extrusion = UP, insert } = entity;
    if (w.r2010) w.RC(0);
    w.BD3(extrusion);
    w.RD2(textMid);
    // The text point above goes out without its height, which is used here if no elevation is
    // given.
    w.BD(entity.elevation ?? textMid.z ?? 0);
    w.RC(entity.flags1 ?? 1);
    w.TV(entity.text);
    w.BD(entity.textRotation ?? 0);
    w.BD(entity.horizDir ?? 0);
    w.BD3(entity.insScale ?? ONE);
    w.BD(entity.insRotation ?? 0);
    w.BS(entity.attach || 5);
    w.BS(entity.lineSpacingStyle || 1);
    w.BD(entity.lineSpacing ?? 1);
    w.BD(entity.measurement ?? 0);
    if (w.r2007) {
      w.B(0);
      w.B(entity.flipArrow1);
      w.B(entity.flipArrow2);
    }
    w.RD2(insert ?? ZERO);
    own(w, entity);
    w.hnd.H(HARD_PTR, w.to.dimstyle(entity.dimstyle));
    w.hnd.H(HARD_PTR, w.to.block(entity.blockRecord, entity.block));
  };
}

function imageEntity(w: ObjectWriter, picture: Own<ImageEntity>): void {
  const { clip = [] } = picture;
  w.BL(picture.classVersion ?? 0);
  points(w, picture.insert, picture.u, picture.v);
  w.RD2(picture.size ?? { x: 1, y: 1 });
  w.BS(picture.displayFlags ?? 7);
  w.B(picture.clipping);
  w.RC(picture.brightness ?? 50);
  w.RC(picture.contrast ?? 50);
  w.RC(picture.fade ?? 0);
  if (w.r2010) w.B(picture.clipMode);
  // A rectangle needs two corners and is written without a count; any further points are dropped.
  // Everything else, even an empty list, goes out as a polygon with its count.
  const rectangle = picture.clipType === 1 && clip.length >= 2;
  w.BS(rectangle ? 1 : 2);
  if (!rectangle) w.BL(clip.length);
  for (const point of rectangle ? clip.slice(0, 2) : clip) w.RD2(point as Point2);
  w.ref(HARD_PTR, picture.def);
  w.ref(HARD_OWN, picture.defReactor);
}
