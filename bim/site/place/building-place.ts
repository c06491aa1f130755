/// Where a building stands on its site, and how it is divided into levels. Only its placement moves: what was drawn stays
/// as it is, and the ground under it follows.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { regenAll } from '../../building/regen-all';
import { levelName, setLevel } from '../../building/level-changes';
import { I4, invert, mul, rotation, translation, type Matrix } from '../../ifc/geometry/math';
import { addLevel, readLevels } from '../../model/levels';
import { op } from '../../write/operation';
import { scaleT, type ModelWriter } from '../../write/writer';
import { ensureSite } from '../limits/plot';
import { siteMap } from '../terrain/ground-body';

export interface BuildingPlace {
  at: Point; // of its origin, mm in the site's axes
  angle: number; // of its x axis, degrees
}

const worldOf = (w: ModelWriter, placement: number | undefined): Matrix => (placement === undefined ? I4 : scaleT(w.read.placement(placement), w.unitMm));

export function readBuildingPlace(w: ModelWriter, building: number): BuildingPlace {
  const m = mul(siteMap(w), worldOf(w, w.read.r(building, 'ObjectPlacement')));
  return { at: [m[12], m[13]], angle: (Math.atan2(m[1], m[0]) * 180) / Math.PI };
}

export const placeBuilding = ({ building, at, angle = 0 }: Partial<BuildingPlace> & Pick<BuildingPlace, 'at'> & { building?: string }) =>
  op((w) => {
    const id = (building ? w.productByGuid(building) : w.index.ofType('IFCBUILDING')[0]) ?? refuse('site.err.nobuilding');
    if (!at.every(Number.isFinite) || !Number.isFinite(angle)) refuse('model.err.length');
    const site = ensureSite(w);
    let placement = w.read.r(id, 'ObjectPlacement');
    if (placement === undefined) {
      placement = w.placeAt(w.read.r(site, 'ObjectPlacement') ?? null, 0, 0, 0);
      w.write({ ...w.touch(id), ObjectPlacement: w.H(placement) });
    }
    // where others hang on the same placement, they would go along
    const sharers = w.index.users(placement).filter((user) => user !== id && w.read.r(user, 'ObjectPlacement') === placement);
    if (sharers.length) refuse('site.err.shared');
    const toSite = siteMap(w);
    const height = mul(toSite, worldOf(w, placement))[14];
    const wanted = mul(invert(toSite) ?? I4, mul(translation(at[0], at[1], height), rotation([0, 0, 1], (angle * Math.PI) / 180)));
    // its own placement is relative to a parent, which need not be the site's
    const own = mul(invert(worldOf(w, w.read.r(placement, 'PlacementRelTo'))) ?? I4, wanted);
    w.movePlacement(placement, own[12], own[13], own[14], (Math.atan2(own[1], own[0]) * 180) / Math.PI);
    regenAll(w);
    return { id, ids: [id] };
  });

const LEAST = 10; // mm of a level
const MOST = 200; // levels

/// Makes so many equal levels over a height, from the lowest up. Further ones stay as they are.
export const splitLevels = ({ total, count }: { total: number; count: number }) =>
  op((w) => {
    const n = Math.floor(count);
    if (!(total >= LEAST * n && n >= 1 && n <= MOST)) refuse('site.err.split');
    const before = readLevels(w);
    const base = before[0]?.elevation ?? 0;
    const high = total / n;
    const ids: number[] = [];
    for (let i = 0; i < n; i++) {
      const elevation = base + i * high;
      const level = before[i];
      if (level) setLevel(w, level.guid, { elevation, height: high, shiftAbove: false });
      ids.push(level?.id ?? addLevel(w, { name: levelName(readLevels(w), i + 1), elevation, height: high }).id);
    }
    regenAll(w);
    return { id: ids[0], ids };
  });
