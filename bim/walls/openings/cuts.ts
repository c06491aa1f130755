/// Opening elements: where they stand in their wall, and the void that each cuts right through it.

import { flatPoly, type PathPoint } from '../../../base/arcs';
import { boxOf } from '../../../base/plane';
import { predefinedType } from '../../building/elements';
import type { Row } from '../../write/line-writer';
import type { ModelWriter } from '../../write/writer';
import { profileCurve } from '../arc-curves';
import { facesAt } from '../taper';
import type { Head, Wall } from '../wall';
import { hostFrame, openingCut } from '../wall-geometry';
import { headPath } from './heads';
import { OPENING_PSET } from './opening-records';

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

/// A new opening element that voids a wall. It has no body yet.
export function makeOpening(w: ModelWriter, wall: Wall, place: OpeningPlace, { guid, name, predefined = 'OPENING' }: { guid?: string; name: string; predefined?: string }): number {
  const { x, y, ang } = hostFrame(wall, place.offset, place.width);
  const globalId = w.gid(guid);
  const id = w.makeNamed('IFCOPENINGELEMENT', {
    GlobalId: globalId,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name),
    // without a predefined type, the object type tells a recess
    ObjectType: w.v4 || predefined === 'OPENING' ? null : w.L(predefined),
    ObjectPlacement: w.H(w.placeAt(wall.lp, x, y, place.sill - wall.baseOffset, ang)),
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
  const { x, y, ang } = hostFrame(wall, offset, width);
  const z = sill - wall.baseOffset;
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
