/// Raised and sunk areas: drawn floors set into another floor, which is cut out under them. The cut is a vertical
/// opening that the area owns; both follow the floor they are set into.

import { anticlockwise, distance, polygonArea, type Polygon } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { pinGuard } from '../model/pins';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { rename, storeyId } from '../write/elements';
import { fieldRows, inUse } from '../write/own-sets';
import { polyProblem } from '../plan/geometry/space-geometry';
import { addDrawnFloor, changeDrawnFloorIn, findFloor, readDrawnFloors, writeFloorShape } from './drawn-floors';
import { AREA_FIELDS, AREA_SET, type FloorAreaSettings } from './floor-area-shape';
import { liesInside, POLY_KEYS } from '../plan/geometry/floor-outline';
import { hostsOf, type Host } from './hosts';
import { addShaft, changeShaft, readShafts, removeShafts, syncOpenings } from './shafts';

/**
 * Sets an outline into an existing floor as a slab of its own height, with a vertical cut that the
 * slab owns, and later keeps host, area and cut aligned. Placing copies the host's top and bottom
 * into the area's settings, and the sync compares those copies with the host's current heights to
 * notice a move. An area finds its host, and a cut its area, by stored GlobalIds. A change of step
 * works from the stored host top, so a host that has moved counts only after a sync.
 */
export interface NewFloorArea {
  storey: string; // GlobalId
  points: Polygon;
  step: number; // mm, negative for a sunk area
  thickness?: number;
  kind?: string;
}

/**
 * Accepts 1 mm to 10 m either way. Zero is refused because an area level with its host has no
 * step, and NaN is refused because it fails both comparisons.
 */
const checkStep = (step: number) => Math.abs(step) >= 1 && Math.abs(step) <= 10_000 || refuse('model.err.fa.step');
const nameOf = (step: number) => t(step > 0 ? 'model.fa.raised' : 'model.fa.sunk');

export const placeFloorArea = ({ storey, points, step, thickness, kind }: NewFloorArea) =>
  op((w) => {
    const on = storeyId(w, storey);
    const problem = polyProblem(points);
    if (problem) refuse(POLY_KEYS[problem]);
    checkStep(step);
    const host = floorUnder(hostsOf(w), on, points) ?? refuse('model.err.fa.nohost');
    // The offset is the height of the area's top. With a host top of 0 and a step of -150 it is
    // -150, and a thickness of 200 puts the underside at -350.
    const offset = host.zRel[1] + step;
    const made = addDrawnFloor(w, { storey: on, points, use: 'area', kind, thickness: thickness || host.thickness, offset });
    rename(w, made.id, nameOf(step), nameOf(step));
    writeArea(w, made.id, { host: host.guid, hostTop: host.zRel[1], hostBottom: host.zRel[0], step, edge: 25 });
    // The owner given here is what lets the sync find this cut again, and remove it once the area
    // is gone.
    addShaft(w, { kind: 'vertical', storey, points: anticlockwise(points), host: host.guid, owner: made.guid, name: nameOf(step) });
    // The floor is looked up again so that the record handed to the shape writer is read after the
    // area settings were written.
    writeFloorShape(w, findFloor(w, made.guid));
    syncOpenings(w);
    return { id: made.id, ids: [made.id] };
  });

/// The floor that an outline lies in; of one in another, the inner.
export function floorUnder(hosts: readonly Host[], storey: number, outline: Polygon): Host | undefined {
  // Areas are compared by absolute size, so the direction of an outline does not matter. If floors
  // of 100 m² and 12 m² both contain the outline, the one of 12 m² is the host.
  return hosts
    .filter((host) => (host.kind === 'floor' || host.kind === 'drawnfloor') && host.storey === storey && liesInside(outline, host.outline.poly))
    .sort((a, b) => Math.abs(polygonArea(a.outline.poly)) - Math.abs(polygonArea(b.outline.poly)))[0];
}

const writeArea = (w: ModelWriter, id: number, settings: Partial<FloorAreaSettings>) => w.upsertPset(id, AREA_SET, fieldRows(w, AREA_FIELDS, settings));

export const changeFloorArea = (guid: string, { step, edge }: { step?: number; edge?: number }) =>
  op((w) => {
    const { id, fa } = findFloor(w, guid);
    if (!fa) refuse('model.err.fl.none');
    pinGuard(w, id);
    if (step !== undefined) checkStep(step);
    // Put as a negated range so that NaN is refused along with widths outside 3 to 500 mm.
    if (edge !== undefined && !(edge >= 3 && edge <= 500)) refuse('model.err.length');
    const now = step ?? fa.step;
    // The step is written even if only the edge changes, so settings, offset and name all come
    // from one value. With a host top of 0, going from 150 to -100 gives an offset of -100 and
    // turns the name from raised to sunk.
    writeArea(w, id, { step: now, ...(edge === undefined ? {} : { edge }) });
    changeDrawnFloorIn(w, guid, { offset: fa.hostTop + now });
    rename(w, id, nameOf(now), nameOf(now));
    return { id, ids: [id] };
  });

/// Brings areas in step with the floors they are set into, and their cuts with the areas. Cuts whose owner is
/// gone go too, whoever it was. It gives how many it changed.
export function syncFloorAreas(w: ModelWriter): number {
  let changed = 0;
  // Shafts without an owner are left out here, so this function does not touch them. Orphaned cuts
  // are removed before the early return below, so they go even when no area is left.
  const cuts = readShafts(w).filter(({ owner }) => owner);
  changed += removeShafts(w, cuts.filter(({ owner }) => w.productByGuid(owner) === null).map(({ guid }) => guid));
  if (!inUse(w, AREA_SET)) return changed;

  const hosts = new Map(hostsOf(w).map((host) => [host.guid, host]));
  for (const area of readDrawnFloors(w)) {
    if (!area.fa) continue;
    const cut = cuts.find(({ owner }) => owner === area.guid);
    if (cut && !sameOutline(cut.points, area.points)) {
      changeShaft(w, cut.guid, { points: area.points });
      changed++;
    }
    const host = hosts.get(area.fa.host);
    // An area whose host is not found keeps its last height.
    if (!host) continue;
    const [bottom, top] = host.zRel;
    // Heights within 0.01 mm count as unchanged, which stops rounding from causing writes at each
    // sync. If the host top goes from 0 to 50 and the step is -150, the new offset is -100.
    if (Math.abs(top - area.fa.hostTop) < 0.01 && Math.abs(bottom - area.fa.hostBottom) < 0.01) continue;
    writeArea(w, area.id, { hostTop: top, hostBottom: bottom });
    changeDrawnFloorIn(w, area.guid, { offset: top + area.fa.step });
    changed++;
  }
  return changed;
}

/**
 * Corners are compared in order, so the same ring begun at another corner counts as different.
 */
const sameOutline = (a: Polygon, b: Polygon) => a.length === b.length && a.every((p, i) => distance(p, b[i]) < 0.01);
