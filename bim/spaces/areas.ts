/// Areas: parts of a storey measured within the boundary lines of one area scheme, apart from the rooms. An
/// area keeps a point inside its loop; where its boundaries do not close, it measures nothing and says so.

import { loopAt, labelPoint, planLoops, type PlanLoop } from '../../base/loops';
import type { Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import type { ModelWriter } from '../write/writer';
import { fieldRows, flag, inUse, label, length, ownSet, readFields } from '../write/own-sets';
import { quantity } from '../write/quantities';
import { cleanScheme, type AreaScheme, type Bound } from '../walls/loops/bounds';
import { addSpaceLine, nameSpace, spacesOf } from '../write/space-line';

export interface Area {
  id: number;
  guid: string;
  storey: number | null;
  scheme: AreaScheme;
  type: string;
  number: string;
  name: string;
  seed: Point;
  enclosed: boolean;
  area: number; // mm²
  perimeter: number; // mm
}

export const AREA_PSET = 'Orvane_Area';
const FIELDS = {
  scheme: label('Scheme'),
  type: label('AreaType'),
  x: length('SeedX', 0),
  y: length('SeedY', 0),
  enclosed: flag('Enclosed'),
};
const QTO = 'Qto_SpaceBaseQuantities';

/// Ends of boundary lines this close together meet.
const MEET = 1; // mm

export function readAreas(w: ModelWriter, onStorey: number | null = null): Area[] {
  if (!inUse(w, AREA_PSET)) return [];
  const found: Area[] = [];
  for (const { id, storey } of spacesOf(w, onStorey)) {
    const set = ownSet(w, id, AREA_PSET);
    if (!set) continue;
    const { scheme, type, x, y, enclosed } = readFields(set, FIELDS);
    found.push({
      id,
      guid: w.guidOf(id) ?? '',
      storey,
      scheme: cleanScheme(scheme) || 'gross',
      type,
      number: w.read.str(w.read.a(id, 'Name')) ?? '',
      name: w.read.str(w.read.a(id, 'LongName')) ?? '',
      seed: [x, y],
      enclosed,
      area: quantity(w, id, QTO, 'GrossFloorArea', 'area') ?? 0,
      perimeter: quantity(w, id, QTO, 'GrossPerimeter', 'length') ?? 0,
    });
  }
  return found;
}

/// The loops that a scheme's boundary lines close.
export function areaLoops(bounds: readonly Bound[], scheme: AreaScheme): PlanLoop[] {
  const lines = bounds.filter((bound) => bound.kind === 'area' && bound.scheme === scheme);
  return lines.length < 3 ? [] : planLoops([], { lines: lines.map(({ a, b }) => [a, b] as const), snap: MEET }).rooms;
}

export interface NewArea {
  storey: number;
  scheme?: string;
  seed: Point;
  number?: string;
  name?: string;
  type?: string;
  guid?: string;
}

export function addArea(w: ModelWriter, spec: NewArea, loops: readonly PlanLoop[]): number {
  if (!w.file.has(spec.storey)) refuse('model.err.nolevel');
  const scheme = cleanScheme(spec.scheme) || 'gross';
  const id = addSpaceLine(w, spec.storey, {
    guid: spec.guid,
    number: spec.number?.trim() ?? '',
    name: spec.name?.trim() ?? '',
    predefined: scheme === 'gross' ? 'GFA' : 'USERDEFINED',
    objectType: scheme === 'gross' ? undefined : 'RENTABLE',
  });
  w.upsertPset(id, AREA_PSET, fieldRows(w, FIELDS, { scheme, type: spec.type?.trim() ?? '' }));
  writeArea(w, id, loopAt(loops, spec.seed) ?? null, spec.seed);
  return id;
}

/// Measures an area from its loop, or records that it does not close.
export function writeArea(w: ModelWriter, id: number, loop: PlanLoop | null, seed: Point): void {
  const [x, y] = loop ? labelPoint(loop.poly, loop.holes) : seed;
  w.upsertQto(id, QTO, [
    ['GrossFloorArea', 'area', loop?.area ?? 0],
    ['GrossPerimeter', 'length', loop?.perimeter ?? 0],
  ]);
  w.upsertPset(id, AREA_PSET, fieldRows(w, FIELDS, { x, y, enclosed: !!loop }));
}

/// Changes an area's number, name or type; blanks change nothing. It gives the area as it was.
export function changeArea(w: ModelWriter, guid: string, changes: { number?: string; name?: string; type?: string }): Area {
  const area = readAreas(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
  nameSpace(w, area.id, changes);
  const type = changes.type?.trim();
  if (type) w.upsertPset(area.id, AREA_PSET, fieldRows(w, FIELDS, { type }));
  return area;
}
