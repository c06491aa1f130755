/// Opening elements: where they stand in their wall, and the void that each cuts right through it.

import { flatPoly, type PathPoint } from '../../../base/arcs';
import { boxOf } from '../../../base/plane';
import { predefinedType } from '../../write/elements';
import { apply, invert } from '../../ifc/geometry/math';
import type { Row } from '../../write/line-writer';
import type { ModelWriter } from '../../write/writer';
import { profileCurve } from '../arc-curves';
import { inPlacement, type AxisFrame } from '../foreign-walls';
import { facesAt } from '../taper';
import type { Head, Wall } from '../wall';
import { hostFrame, openingCut } from '../wall-geometry';
import { headPath } from './heads';
import { boxCorners, OPENING_PSET } from './opening-records';

export interface OpeningPlace {
  offset: number;
  width: number;
  height: number;
  sill: number; // above the storey
  head?: Head | null;
  lintel?: { height: number; bearing: number } | null;
}

/// How far a void stands out of the faces that it goes through.
export const PROUD = 10; // mm

const standIn = (w: ModelWriter, wall: Wall, { offset, width, sill }: Pick<OpeningPlace, 'offset' | 'width' | 'sill'>): AxisFrame =>
  inPlacement(w, wall, { ...hostFrame(wall, offset, width), z: sill - wall.baseOffset });

/// A new opening element that voids a wall. It has no body yet.
export function makeOpening(w: ModelWriter, wall: Wall, place: OpeningPlace, { guid, name, predefined = 'OPENING' }: { guid?: string; name: string; predefined?: string }): number {
  const { x, y, z, ang } = standIn(w, wall, place);
  const globalId = w.gid(guid);
  const id = w.makeNamed('IFCOPENINGELEMENT', {
    GlobalId: globalId,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name),
    // without a predefined type, the object type tells a recess
    ObjectType: w.v4 || predefined === 'OPENING' ? null : w.L(predefined),
    ObjectPlacement: w.H(w.placeAt(wall.lp, x, y, z, ang)),
    PredefinedType: predefinedType(w, 'IFCOPENINGELEMENT', predefined),
  });
  w.noteGuid(globalId, id);
  voidWall(w, wall.id, id);
  return id;
}

export function voidWall(w: ModelWriter, wall: number, opening: number): void {
  w.makeNamed('IFCRELVOIDSELEMENT', {
    GlobalId: w.guid(),
    OwnerHistory: w.ownerHistory(),
    RelatingBuildingElement: w.H(wall),
    RelatedOpeningElement: w.H(opening),
  });
}

/// Moves an opening element to its place in a wall. Its placement may still belong to another wall.
export function placeOpening(w: ModelWriter, opening: number, wall: Wall, { offset, width, sill }: Pick<OpeningPlace, 'offset' | 'width' | 'sill'>): void {
  const { x, y, z, ang } = standIn(w, wall, { offset, width, sill });
  const lp = w.read.r(opening, 'ObjectPlacement');
  // other programs let elements share a placement
  const own = lp !== undefined && !w.index.someUser(lp, (user) => user !== opening && w.file.type(user) !== 'IFCLOCALPLACEMENT');
  if (!own || w.read.r(lp, 'PlacementRelTo') !== wall.lp) {
    const placement = w.placeAt(wall.lp, x, y, z, ang);
    w.write({ ...w.touch(opening), ObjectPlacement: w.H(placement) });
    // what stands in the opening comes along
    for (const fill of w.hostIndex().fills.get(opening) ?? []) {
      const child = w.read.r(fill, 'ObjectPlacement');
      if (child !== undefined && w.read.r(child, 'PlacementRelTo') === lp) w.write({ ...w.touch(child), PlacementRelTo: w.H(placement) });
    }
    if (own) w.dropTree(lp);
    return;
  }
  const m = w.relMatrix(wall.lp, lp);
  const turn = (Math.atan2(m[1], m[0]) * 180) / Math.PI;
  const still = [m[12] - x, m[13] - y, m[14] - z, (turn - ang) * 10].every((value) => Math.abs(value) < 1e-3);
  if (!still) w.movePlacement(lp, x, y, z, ang);
}

/// How far the void must reach across, in the opening's own frame: past both faces wherever it meets them.
export function reachAcross(wall: Wall, place: OpeningPlace): [from: number, to: number] {
  const cut = openingCut(wall, place, PROUD);
  const lean = Math.max(0, ...(wall.shape?.slant ?? []).map((angle) => Math.tan((Math.abs(angle) * Math.PI) / 180))) * wall.height;
  if (cut) {
    const { y0, y1 } = boxOf(cut);
    return [y0 - lean, y1 + lean];
  }
  const { y } = hostFrame(wall, place.offset, place.width);
  const ends = [place.offset, place.offset + place.width].map((s) => facesAt(wall, s));
  return [Math.min(...ends.map(({ yr }) => yr)) - y - PROUD - lean, Math.max(...ends.map(({ yl }) => yl)) - y + PROUD + lean];
}

/// Writes the void of an opening and the rows that tell of it.
export function writeCut(w: ModelWriter, opening: number, wall: Wall, place: OpeningPlace, kind: string): void {
  const solids = [cutSolid(w, wall, place)];
  if (place.lintel) {
    // the lintel is an element of its own, so the wall makes room for it; the two voids overlap a little, since
    // an arch would only touch the other at its crown
    const [from, to] = reachAcross(wall, place);
    const { height } = place;
    const { bearing } = place.lintel;
    solids.push(w.box(-bearing, from, height - 1, place.width + bearing, to, height + place.lintel.height));
  }
  w.setShape(opening, [w.rep('body', 'Body', 'SweptSolid', solids)]);
  const length = (mm: number) => w.round(w.u(mm));
  const rows: Row[] = [
    ['Kind', 'IFCLABEL', kind],
    ['Width', 'IFCPOSITIVELENGTHMEASURE', length(place.width)],
    ['Height', 'IFCPOSITIVELENGTHMEASURE', length(place.height)],
  ];
  w.upsertPset(opening, OPENING_PSET, rows);
}

function cutSolid(w: ModelWriter, wall: Wall, place: OpeningPlace): number {
  const { width, height, head } = place;
  const [from, to] = reachAcross(wall, place);
  const path = headPath(head, width, height);
  if (!path.some(([, , bulge]) => bulge)) {
    const curved = openingCut(wall, place, PROUD);
    if (curved && !wall.shape?.slant) return w.extrude(w.profile(curved), 0, height);
    return w.box(0, from, 0, width, to, height);
  }
  // drawn in elevation and extruded across the wall
  const outline: PathPoint[] = w.v4 ? path : flatPoly(path, Math.PI / 24);
  const profile = w.make('IFCARBITRARYCLOSEDPROFILEDEF', w.E('AREA'), null, w.H(profileCurve(w, outline)));
  return w.extrudeAt(profile, w.axisFrame([0, to, 0], [0, -1, 0], [1, 0, 0]), to - from);
}

/// Makes the void of another program's opening reach through a wall whose faces moved. Only boxes are made again:
/// of other voids nobody knows how they go on.
export function cutThrough(w: ModelWriter, opening: number, wall: Wall, place: Pick<OpeningPlace, 'offset' | 'width' | 'height' | 'sill'>): void {
  const lp = w.read.r(opening, 'ObjectPlacement');
  const corners = boxCorners(w, opening, wall);
  const back = lp === undefined || wall.foreign ? null : invert(w.relMatrix(wall.lp, lp));
  if (!back || corners?.length !== 8) return;
  const [[x0, x1], [y0, y1], [z0, z1]] = [0, 1, 2].map((axis) => [Math.min(...corners.map((corner) => corner[axis])), Math.max(...corners.map((corner) => corner[axis]))]);
  const square = corners.every(([x, y, z]) => [[x, x0, x1], [y, y0, y1], [z, z0, z1]].every(([value, low, high]) => Math.min(value - low, high - value) < 0.5));
  const [from, to] = reachAcross(wall, place);
  if (!square || (y0 <= from + PROUD && y1 >= to - PROUD)) return;
  const turn = (x: number, y: number, z: number): [number, number, number] => [back[0] * x + back[4] * y + back[8] * z, back[1] * x + back[5] * y + back[9] * z, back[2] * x + back[6] * y + back[10] * z];
  const profile = w.profile([[0, 0], [x1 - x0, 0], [x1 - x0, to - from], [0, to - from]]);
  const solid = w.extrudeAt(profile, w.axisFrame(apply(back, x0, from, z0), turn(0, 0, 1), turn(1, 0, 0)), z1 - z0);
  w.setShape(opening, [w.rep('body', 'Body', 'SweptSolid', [solid])]);
}
