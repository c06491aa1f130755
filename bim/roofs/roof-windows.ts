/// Windows in roofs. Each lies in the plane of one face of its roof, its height up the slope, and cuts the roof
/// there. It follows the roof when that changes, and goes with it.

import { add, dot, inPolygon, mix, mul, type Point } from '../../base/plane';
import type { Vector } from '../../base/plane-frame';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { predefinedType } from '../write/elements';
import { readLevels, type Level } from '../model/levels';
import { fieldRows, identifier, inUse, length, ownSet, readFields, shapeKey, size } from '../write/own-sets';
import { faceHeight, type RoofFace } from './roof-geometry';
import { placedRoof, readRoofs, type PlacedRoof } from './roofs';
import { isOtherRoof, placedOther, type Carrying } from './roofs-of-others';
import { loopReader } from '../walls/loops/storey-loops';
import { planMap } from '../model/storey-frames';
import { pinGuard } from '../model/pins';
import { op, type OpResult, type Operation } from '../write/operation';
import { hanging } from '../walls/regen';
import type { ModelWriter } from '../write/writer';
import type { OpeningDetail } from '../walls/wall';
import { openingParts } from '../walls/openings/bodies';
import { voidWall } from '../walls/openings/cuts';
import { cleanDetail } from '../walls/openings/kinds';
import { FILL_PSET, nextMark, readDetail } from '../walls/openings/opening-records';
import { openingTypeName, ROOF_WINDOW } from '../walls/openings/opening-types';
import { writeDetail } from '../walls/openings/opening-writer';
import { STYLES } from '../walls/openings/solids';

/**
 * A window counts as a roof window when it carries this set as well as the one with its sizes;
 * windows in walls lack it.
 */
export const ROOFWIN_PSET = 'Orvane_RoofWindow';
/**
 * The middle of the window is stored as two lengths. writeSets writes roof, x and y, while key is
 * left to writeRoofWindow, which stores it once the shape stands.
 */
const FIELDS = { roof: identifier('Roof'), x: length('X', 0), y: length('Y', 0), key: identifier('ShapeKey') };
const SIZES = { width: size('Width', ROOF_WINDOW.width), height: size('Height', ROOF_WINDOW.height) };

const MIN = 100; // mm
const TOUCH = 1; // mm by which two windows may overlap
const PROUD = 40; // mm that the frame stands over the roof
/**
 * With it the ends of the cut lie clear of the roof's own surfaces instead of in them. For a roof
 * of 250 the box runs from 450 below the outer surface to 200 above it.
 */
const REACH = 200; // mm by which the cut passes the roof on both sides

export interface RoofWindow {
  id: number;
  guid: string;
  roof: string; // GlobalId
  at: Point; // its middle, in the plan of the walls under the roof
  /**
   * Stands for the shape last written; a differing key makes writeRoofWindow build body and cut
   * again.
   */
  key: string;
  width: number;
  height: number; // along the slope
  storey: number | null;
  mark: string;
  name: string;
  detail: OpeningDetail | null;
}

/**
 * Where a window lies on its face. The quad is in plan, so its height is foreshortened, while X
 * and Y are unit vectors in space along which width and height keep their true lengths.
 */
export interface RoofWindowPlace {
  face: RoofFace;
  cos: number;
  sin: number;
  quad: [Point, Point, Point, Point]; // lower left, lower right, upper right, upper left
  o: Vector; // its lower left corner on the roof, above the walls' level
  X: Vector; // along the eave
  Y: Vector; // up the slope
}

export function readRoofWindows(w: ModelWriter): RoofWindow[] {
  // Spares a model without roof windows the walk over its windows.
  if (!inUse(w, ROOFWIN_PSET)) return [];
  return w.index.ofType('IFCWINDOW').flatMap((id): RoofWindow[] => {
    const set = ownSet(w, id, ROOFWIN_PSET);
    const sizes = set && ownSet(w, id, FILL_PSET);
    if (!set || !sizes) return [];
    const { x, y, ...fields } = readFields(set, FIELDS);
    const text = (name: string) => w.read.str(w.read.a(id, name)) ?? '';
    return [{ ...fields, ...readFields(sizes, SIZES), at: [x, y], id, guid: w.guidOf(id) ?? '', storey: w.storeyOf(id), mark: text('Tag'), name: text('Name'), detail: readDetail(w, id) }];
  });
}

type Sized = Pick<RoofWindow, 'at' | 'width' | 'height'>;

/// The face of a roof under a point.
export const faceAt = ({ plan }: Pick<PlacedRoof, 'plan'>, p: Point): RoofFace | undefined => plan.faces.find(({ poly }) => inPolygon(poly, p));

/**
 * Computes the place from the roof as it is now. It returns the reason for a misfit instead of
 * throwing, so that check can refuse the change while syncRoofWindows leaves such a window alone
 * and goes on with the others.
 */
export function roofWindowGeometry(placed: Pick<PlacedRoof, 'plan' | 'plate'>, { at, width, height }: Sized): RoofWindowPlace | { error: string } {
  const face = faceAt(placed, at);
  if (!face) return { error: 'roofwin.err.noface' };
  // Put this way round, the test turns down NaN as well.
  if (!(width >= MIN && height >= MIN)) return { error: 'model.err.small' };
  // The slope is rise per run. A slope of 1 gives 0.7071 for both cos and sin; 30 degrees, a slope
  // of 0.577, gives 0.866 and 0.5.
  const cos = 1 / Math.hypot(1, face.slope);
  const sin = face.slope * cos;
  // seen from outside, the eave runs to the right
  const u: Point = [face.n[1], -face.n[0]];
  // Goes half the width along the eave and half the height uphill, the latter shortened to its
  // plan length. With the middle at [4000, 1500], 800 by 1000, at 45 degrees and uphill along +y,
  // the lower left is [3600, 1146.4] and the upper right [4400, 1853.6].
  const corner = (a: number, b: number): Point => add(at, add(mul(u, (a * width) / 2), mul(face.n, (b * height * cos) / 2)));
  const quad: RoofWindowPlace['quad'] = [corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)];
  // The corners are drawn a ten-thousandth towards the middle first, about 0.05 mm for a window of
  // 800 by 1000, so that one lying exactly on the border of the face still fits.
  if (!quad.every((p) => inPolygon(face.poly, mix(p, at, 1e-4)))) return { error: 'roofwin.err.edge' };
  const z = placed.plate + faceHeight(placed.plan, face, quad[0]);
  return { face, cos, sin, quad, o: [...quad[0], z], X: [...u, 0], Y: [face.n[0] * cos, face.n[1] * cos, sin] };
}

/// Roofs with their plans, read once in a run.
export function roofsOf(w: ModelWriter, levels: readonly Level[] = readLevels(w)): (guid: string) => { roof: Carrying['roof']; placed: Carrying | null } | null {
  const roofs = readRoofs(w);
  const loopsOf = loopReader(w, levels);
  // Keeps misses too. A result stays as first read, so roofs that change later in the run need a
  // new roofsOf.
  const known = new Map<string, { roof: Carrying['roof']; placed: Carrying | null } | null>();
  // There are three outcomes: null when no such roof exists, a roof with placed null when it
  // exists but has no usable plan, and both. syncRoofWindows removes windows in the first case and
  // keeps them in the second.
  const find = (guid: string) => {
    const roof = roofs.find((each) => each.guid === guid);
    if (roof) return { roof, placed: placedRoof(roof, levels, loopsOf) };
    const id = w.byGuid(guid);
    if (id === null || !isOtherRoof(w, id)) return null;
    const placed = placedOther(w, id, levels);
    // The thickness of 0 doesn't reach a shape, as writeRoofWindow stops when placed is null.
    return { roof: placed?.roof ?? { id, guid, storey: w.storeyOf(id), thickness: 0 }, placed };
  };
  return (guid) => {
    // Asks has, not get, since null is a valid answer that should not be searched for again.
    if (!known.has(guid)) known.set(guid, find(guid));
    return known.get(guid)!;
  };
}

/// Refuses a window that does not lie on one face of its roof, or lies on another window.
function check(w: ModelWriter, window: Sized & Pick<RoofWindow, 'roof'> & { guid?: string }, roofs = roofsOf(w)): void {
  // A missing roof and one without a plan are refused alike.
  const placed = roofs(window.roof)?.placed ?? refuse('roofwin.err.noroof');
  const place = roofWindowGeometry(placed, window);
  if ('error' in place) return refuse(place.error);
  // The extent of a window along the eave and uphill, as two pairs of least and greatest. Windows
  // on one face share both directions, so their extents can be compared directly.
  const spans = ({ quad, face }: RoofWindowPlace) =>
    [place.X, face.n].map(([x, y]) => quad.map((p) => dot(p, [x, y]))).map((along) => [Math.min(...along), Math.max(...along)]);
  const own = spans(place);
  for (const other of readRoofWindows(w)) {
    // Leaves out the window itself, so that it can move onto part of its former place. A new one
    // has no guid yet and is compared with all others on its roof.
    if (other.roof !== window.roof || other.guid === window.guid) continue;
    const there = roofWindowGeometry(placed, other);
    // Faces are compared by identity, which works because both places come from the same placed
    // roof. A neighbour that no longer fits the roof blocks nothing.
    if ('error' in there || there.face !== place.face) continue;
    // They clash when they overlap in both directions. Extents of 3600 to 4400 and 4300 to 5100
    // share 100 along the eave, which is over TOUCH; from 4400 on they would share 0.
    if (spans(there).every(([from, to], i) => Math.min(to, own[i][1]) - Math.max(from, own[i][0]) > TOUCH)) refuse('roofwin.err.clash');
  }
}

/**
 * Follows the filling relation from the window to its opening. It gives null for a window without
 * a cut, which makes writeRoofWindow create one.
 */
const openingOf = (w: ModelWriter, window: number): number | null => {
  const [fills] = w.relationsOf(window, 'IFCRELFILLSELEMENT', 'RelatedBuildingElement');
  return w.read.r(fills, 'RelatingOpeningElement') ?? null;
};

/// Writes a window's body and the cut in its roof, where they are not as they should be.
export function writeRoofWindow(w: ModelWriter, window: RoofWindow, roofs = roofsOf(w)): { wrote: boolean; error?: string } {
  const found = roofs(window.roof);
  // Problems come back as a value, so that one window can't stop a sync of the rest.
  if (!found?.placed || found.roof.storey === null) return { wrote: false, error: 'roofwin.err.noroof' };
  const { roof, placed } = found;
  const place = roofWindowGeometry(placed, window);
  if ('error' in place) return { wrote: false, error: place.error };
  // Takes in what the shape depends on, the roof's thickness included. Y has length 1 and is
  // scaled to weigh like the millimetres beside it: going from 45 to 30 degrees takes its rise
  // from 707 to 500.
  const key = shapeKey(place.o, place.X, place.Y.map((value) => value * 1000), window.width, window.height, roof.thickness, window.detail);
  if (key === window.key) return { wrote: false };

  // from the plan of the walls into that of the roof's storey
  const levels = readLevels(w);
  const map = planMap(w, placed.wallsLv.id, found.roof.storey!);
  // Heights so far count from the walls' level; this shifts them to the roof's storey. With walls
  // at 0 and the storey at 3000 it is -3000.
  const rise = placed.wallsLv.elevation - (levels.find(({ id }) => id === roof.storey)?.elevation ?? 0);
  const [x, y] = map([place.o[0], place.o[1]]);
  const o: Vector = [x, y, place.o[2] + rise];
  // Turns a direction by mapping it and the origin and taking the difference, so that any shift
  // between the two plans drops out. The rise needs no mapping.
  const way = ([dx, dy, dz]: Vector): Vector => {
    const [zero, to] = [map([0, 0]), map([dx, dy])];
    return [to[0] - zero[0], to[1] - zero[1], dz];
  };
  const [X, Y] = [way(place.X), way(place.Y)];
  // The cross product of eave and slope, pointing out of the roof: for an eave along +x at 45
  // degrees it is [0, -0.707, 0.707].
  const N: Vector = [X[1] * Y[2] - X[2] * Y[1], X[2] * Y[0] - X[0] * Y[2], X[0] * Y[1] - X[1] * Y[0]];
  /// A box along the eave, up the slope and out of the roof.
  const solid = (x0: number, y0: number, z0: number, x1: number, y1: number, z1: number): number => {
    const at: Vector = [o[0] + N[0] * z0, o[1] + N[1] * z0, o[2] + N[2] * z0];
    return w.extrudeAt(w.profile([[x0, y0], [x1, y0], [x1, y1], [x0, y1]]), w.axisFrame(at, N, X), z1 - z0);
  };
  const { width, height, detail } = window;
  const depth = roof.thickness;
  // These parts are laid out as for a wall, with y through its depth and z upwards. Below, z
  // becomes the way up the slope and y the way out of the roof.
  const parts = openingParts(ROOF_WINDOW, { width, height, face: 'left', hand: 'a', detail }, depth);
  const boxes = parts.flatMap((part) => ('box' in part ? [part] : [])); // all that a roof window has
  const items = boxes.map(({ box: [x0, y0, z0, x1, y1, z1], style }) => {
    // With a depth of 250 this is -85, so a part's side at y = 125 ends up 40 above the roof.
    const out = PROUD - depth / 2; // the frame's outer edge stands over the roof
    const item = solid(x0, z0, y0 + out, x1, z1, y1 + out);
    const { name, rgb, transparency } = STYLES[style];
    w.styleItem(item, w.surfaceStyle(t(name), rgb, transparency));
    return item;
  });
  w.setShape(window.id, [w.rep('body', 'Body', 'SweptSolid', items)]);
  // The cut is made once and reshaped after that, so a changed window keeps its opening.
  const opening = openingOf(w, window.id) ?? cutRoof(w, roof, window);
  w.setShape(opening, [w.rep('body', 'Body', 'SweptSolid', [solid(0, 0, -depth - REACH, width, height, REACH)])]);
  // Comes last, so that the key stands for a body and a cut that are both written.
  w.upsertPset(window.id, ROOFWIN_PSET, fieldRows(w, FIELDS, { key }));
  return { wrote: true };
}

/**
 * Makes the opening without a shape and ties it to the roof it voids and the window that fills it.
 * The second tie is what openingOf follows later. It sits at the storey's origin because the
 * shapes are already given in that storey's coordinates.
 */
function cutRoof(w: ModelWriter, roof: Carrying['roof'], window: RoofWindow): number {
  const guid = w.gid();
  const id = w.makeNamed('IFCOPENINGELEMENT', {
    GlobalId: guid,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(window.name),
    ObjectPlacement: w.H(w.placeAt(w.read.r(roof.storey!, 'ObjectPlacement') ?? null, 0, 0, 0)),
    PredefinedType: predefinedType(w, 'IFCOPENINGELEMENT', 'OPENING'),
  });
  w.noteGuid(guid, id);
  voidWall(w, roof.id, id);
  w.makeNamed('IFCRELFILLSELEMENT', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingOpeningElement: w.H(id), RelatedBuildingElement: w.H(window.id) });
  return id;
}

/**
 * Writes what is known of a window besides its shape. The sizes go to three places, the own set,
 * the quantities and the IFC attributes, and must be changed together.
 */
function writeSets(w: ModelWriter, { id, roof, at: [x, y], width, height, detail }: RoofWindow): void {
  w.upsertPset(id, FILL_PSET, [['TypeKey', 'IFCIDENTIFIER', ROOF_WINDOW.key], ...fieldRows(w, SIZES, { width, height })]);
  w.upsertPset(id, ROOFWIN_PSET, fieldRows(w, FIELDS, { roof, x, y }));
  writeDetail(w, id, detail);
  w.upsertQto(id, 'Qto_WindowBaseQuantities', [['Width', 'length', width], ['Height', 'length', height], ['Area', 'area', width * height]]);
  // Hides the imported length within this function; it converts millimetres to the unit of the
  // file.
  const length = (mm: number) => w.T('IFCPOSITIVELENGTHMEASURE', w.round(w.u(mm)));
  w.write({ ...w.touch(id), OverallWidth: length(width), OverallHeight: length(height) });
}

export interface NewRoofWindow {
  roof: string;
  at: Point;
  width?: number;
  height?: number;
  detail?: OpeningDetail | null;
  guid?: string;
}

export function placeRoofWindow({ roof, at, width = ROOF_WINDOW.width, height = ROOF_WINDOW.height, ...spec }: NewRoofWindow): Operation<OpResult> {
  // Copied now, because the operation runs later and the caller may have changed the array by
  // then.
  const middle: Point = [...at];
  return op((w) => {
    const roofs = roofsOf(w);
    const window = { roof, at: middle, width, height };
    // Comes before the first write, so a bad place is refused with the model untouched.
    check(w, window, roofs);
    const storey = roofs(roof)!.roof.storey!;
    const guid = spec.guid || String(w.guid().value);
    const name = openingTypeName(ROOF_WINDOW);
    const mark = nextMark(w, false);
    const id = w.makeNamed('IFCWINDOW', {
      GlobalId: w.gid(guid),
      OwnerHistory: w.ownerHistory(),
      Name: w.L(name),
      ObjectType: w.L(name),
      ObjectPlacement: w.H(w.placeAt(w.read.r(storey, 'ObjectPlacement') ?? null, 0, 0, 0)),
      Tag: { type: 1, name: 'IFCIDENTIFIER', value: mark },
      PredefinedType: predefinedType(w, 'IFCWINDOW', 'SKYLIGHT'),
      PartitioningType: predefinedType(w, 'IFCWINDOW', 'SINGLE_PANEL', 'PartitioningType'),
    });
    w.noteGuid(guid, id);
    w.contain(id, storey);
    const record: RoofWindow = { ...window, id, guid, key: '', storey, mark, name, detail: cleanDetail(ROOF_WINDOW, spec.detail, true) };
    // Sets go first: writeRoofWindow adds just the key to them.
    writeSets(w, record);
    w.upsertPset(id, 'Pset_WindowCommon', [['Reference', 'IFCIDENTIFIER', name], ['IsExternal', 'IFCBOOLEAN', true]]);
    const { error } = writeRoofWindow(w, record, roofs);
    if (error) refuse(error);
    return { id, ids: [id] };
  });
}

export function changeRoofWindow(guid: string, given: Partial<Sized & Pick<RoofWindow, 'detail'>>): Operation<OpResult> {
  // A private copy, as the operation runs after this call returns.
  const { width, height, at, detail } = structuredClone(given);
  return op((w) => {
    const old = readRoofWindows(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    pinGuard(w, old.id);
    // Fields not given, or sizes that aren't finite numbers, keep their old value. Detail is
    // merged field by field, so null for it changes nothing. The roof can't be changed here.
    const next: RoofWindow = {
      ...old,
      key: '',
      width: Number.isFinite(width) ? width! : old.width,
      height: Number.isFinite(height) ? height! : old.height,
      at: Array.isArray(at) ? at : old.at,
      detail: cleanDetail(ROOF_WINDOW, { ...old.detail, ...detail }),
    };
    const roofs = roofsOf(w);
    check(w, next, roofs);
    writeSets(w, next);
    writeRoofWindow(w, next, roofs);
    return { id: old.id, ids: [old.id] };
  });
}

export function removeRoofWindowsIn(w: ModelWriter, guids: Iterable<string>): void {
  const wanted = new Set(guids);
  // Guids that belong to no roof window are passed over. A window without an opening yields its
  // own id twice, and the Set below removes the double.
  const ids = readRoofWindows(w).filter(({ guid }) => wanted.has(guid)).flatMap(({ id }) => [id, openingOf(w, id) ?? id]);
  if (ids.length) w.dropProduct([...new Set(ids)]);
}

export const removeRoofWindows = (guids: readonly string[]): Operation<OpResult> =>
  op((w) => {
    // Guards the whole list before the first removal.
    for (const guid of guids) {
      const id = w.byGuid(guid);
      if (id !== null) pinGuard(w, id);
    }
    removeRoofWindowsIn(w, guids);
    return { id: null, ids: [] };
  });

/// Fits the windows to their roofs again after these changed; those of a roof that is gone go. One that has no
/// place on its roof any more stays as it was. It gives how many changed or could not.
export function syncRoofWindows(w: ModelWriter): number {
  const windows = readRoofWindows(w);
  if (!windows.length) return 0;
  // Read anew for this run, since the roofs have just changed.
  const roofs = roofsOf(w);
  const lost = windows.filter(({ roof }) => !roofs(roof));
  removeRoofWindowsIn(w, lost.map(({ guid }) => guid));
  // Of three windows, one whose roof is gone, one written again and one that still fits, this
  // counts 2.
  return windows.filter((window) => {
    if (lost.includes(window)) return true;
    const { wrote, error } = writeRoofWindow(w, window, roofs);
    return wrote || !!error;
  }).length;
}

// Registered on import: windows follow their roofs only where this module has been loaded.
hanging.push(syncRoofWindows);
