/// Raised and sunk areas of a floor: the settings that a drawn floor carries when it is one, and the edges that
/// close the step between it and the floor it is set into.

import { add, distance, left, mul, sub, unit, type Polygon } from '../../base/plane';
import type { ModelWriter } from '../write/writer';
import { identifier, length, ownSet, readFields, size } from '../write/own-sets';

export interface FloorAreaSettings {
  host: string; // GlobalId of the floor it is set into
  hostTop: number; // mm above the storey
  hostBottom: number;
  step: number; // of its top above the host's; negative when sunk
  edge: number; // width of the edge band
}

export const AREA_SET = 'Orvane_FloorArea';
export const AREA_FIELDS = {
  host: identifier('Host'),
  hostTop: length('HostTop', 0),
  hostBottom: length('HostBottom', 0),
  step: length('Step', 0),
  edge: size('Edge', 0),
};

const EDGE = 25; // mm

export function readAreaSettings(w: ModelWriter, id: number): FloorAreaSettings | null {
  const set = ownSet(w, id, AREA_SET);
  if (!set) return null;
  const settings = readFields(set, AREA_FIELDS);
  return { ...settings, edge: settings.edge > 0 ? settings.edge : EDGE };
}

interface AreaFloor {
  offset: number;
  thickness: number;
  fa?: FloorAreaSettings | null;
}

/// The heights, from and to, that an area's edge has to close.
export function edgeBands({ offset, thickness, fa }: AreaFloor): [number, number][] {
  if (!fa) return [];
  const bands: [number, number][] = [];
  if (offset - thickness > fa.hostBottom + 0.5) bands.push([fa.hostBottom, offset - thickness]);
  if (fa.hostTop > offset + 0.5) bands.push([offset, fa.hostTop]);
  return bands;
}

/// The edge solids: a strip inside every edge of the outline, which runs anticlockwise.
export function edgeItems(w: ModelWriter, outline: Polygon, floor: AreaFloor): number[] {
  const width = floor.fa?.edge ?? EDGE;
  return edgeBands(floor).flatMap(([z0, z1]) =>
    outline.flatMap((a, i) => {
      const b = outline[(i + 1) % outline.length];
      const u = unit(sub(b, a));
      if (!u || distance(a, b) < 1) return [];
      const n = mul(left(u), width);
      return [w.extrude(w.profile([a, b, add(b, n), add(a, n)]), z0, z1 - z0)];
    }),
  );
}
