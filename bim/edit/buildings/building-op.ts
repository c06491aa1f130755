/// Adds a building with its levels beside those that the model has, as one undo step.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { LEVEL_PSET } from '../../model/levels';
import { apply, invert } from '../../ifc/geometry/math';
import { drawWalls } from '../../walls/wall-ops';
import { wallTypes } from '../../walls/wall-types';
import { op } from '../../write/operation';
import { turnOf } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import { within } from '../transform/kinds';
import { buildingsOf, siteOf, storeyNames, uniqueBuildingName } from './buildings';

/**
 * One storey as the caller wants it, lowest first: addShell takes the first one for the ground
 * storey and the second for its upper limit.
 */
export interface BuildingLevel {
  name: string;
  elevation: number; // mm
  height: number;
}

export interface BuildingSpec {
  name: string;
  levels: readonly BuildingLevel[];
  at: Point; // of its lower left corner, in the model's own plan
  content?: boolean; // the outer walls of its lowest storey
}

export const SHELL = { width: 10_000, depth: 8000 }; // mm, of the walls that come with it

/**
 * The storeys stand in the order of the levels given, which addShell relies on.
 */
export interface MadeBuilding {
  id: number;
  guid: string;
  storeys: { id: number; guid: string }[];
}

/**
 * Settles the names, then writes the building and its storeys, then the walls if wanted. The ids
 * returned start with the building, followed by its storeys.
 */
export const newBuildingOp = ({ name: wanted, levels, at, content = false }: BuildingSpec) =>
  op((w) => {
    // Has to come first, because addShell needs at least one storey to stand on.
    if (!levels.length) refuse('new.err.levels');
    const name = uniqueBuildingName(buildingsOf(w).map((building) => building.name), wanted);
    // Takes in the storeys of all buildings, so that a level's name is unique in the whole model
    // and not just in its building.
    const used = new Set(w.index.ofType('IFCBUILDINGSTOREY').map((id) => w.read.str(w.read.a(id, 'Name')) ?? ''));
    const names = storeyNames(used, levels.map((level) => level.name), name);
    const made = addBuilding(w, { name, at, levels: levels.map((level, i) => ({ ...level, name: names[i] })) });
    // Gets the levels under their old names, which does no harm because only the height is read
    // from them.
    if (content) addShell(w, made.storeys, levels);
    return { ...made, ids: [made.id, ...made.storeys.map(({ id }) => id)], name };
  });

/**
 * Writes from the outside in: the building under its site, the storeys on the building's
 * placement, and last the relation that ties them together.
 */
function addBuilding(w: ModelWriter, { name, levels, at }: BuildingSpec): MadeBuilding {
  const site = siteOf(w);
  if (site.id === null) refuse('model.err.nobuilding');
  // Null when the parent has no placement. The building is then placed on its own, at the plan
  // point.
  const below = w.read.r(site.id!, 'ObjectPlacement') ?? null;
  // What a building and a storey have in common. The new GlobalId is noted before guidOf is asked
  // for it.
  const common = (className: string, title: string, placement: number) => {
    const guid = w.guid();
    const id = w.makeNamed(className, { GlobalId: guid, OwnerHistory: w.ownerHistory(), Name: w.L(title), ObjectPlacement: w.H(placement), CompositionType: w.E('ELEMENT') });
    w.noteGuid(guid, id);
    return { id, guid: w.guidOf(id) ?? '' };
  };
  const building = common('IFCBUILDING', name, placeUnder(w, below, at));
  // Joins the relation that already lists buildings, so that the parent doesn't get a second one.
  // Otherwise joinRelation sees to it.
  if (site.rel !== null) w.append(site.rel, 'RelatedObjects', building.id);
  else w.joinRelation('IFCRELAGGREGATES', 'RelatedObjects', building.id, 'RelatingObject', site.id!);
  // Storeys are placed relative to the building, so they need only their elevation and follow the
  // building when it moves.
  const ground = w.read.r(building.id, 'ObjectPlacement')!;
  const storeys = levels.map(({ name: title, elevation, height }) => {
    const storey = common('IFCBUILDINGSTOREY', title, w.placeAt(ground, 0, 0, elevation));
    // Lengths come in millimetres and are stored in the model's unit: 2800 becomes 2.8 in a model
    // in metres.
    w.write({ ...w.touch(storey.id), Elevation: w.round(w.u(elevation)) });
    w.upsertPset(storey.id, LEVEL_PSET, [['Height', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(height))]]);
    return storey;
  });
  w.makeNamed('IFCRELAGGREGATES', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingObject: w.H(building.id), RelatedObjects: storeys.map(({ id }) => w.H(id)) });
  return { ...building, storeys };
}

/// A placement at a plan point and along the model's axes, however the site lies.
function placeUnder(w: ModelWriter, below: number | null, [x, y]: Point): number {
  const site = below === null ? null : w.read.placement(below);
  const back = site && invert(site);
  // Without a placement, or with one that can't be inverted, the plan point serves as the local
  // one.
  if (!site || !back) return w.placeAt(below, x, y, 0);
  // Turns the plan point into the site's own coordinates, in the model's unit, and back into
  // millimetres for placeAt. For an unturned site at x = 5000, a building wanted at 20000 gets
  // 15000.
  const [lx, ly] = apply(back, w.u(x), w.u(y), site[14]).map((value) => value * w.unitMm);
  // The opposite turn cancels that of the site, so the building ends up along the model's axes.
  return w.placeAt(below, lx, ly, 0, -turnOf(site));
}

/// They reach up to the next level, as walls that are drawn do.
function addShell(w: ModelWriter, [storey, next]: MadeBuilding['storeys'], [lowest]: readonly BuildingLevel[]): void {
  const { width, depth } = SHELL;
  const types = wallTypes(w);
  // Prefers a type for outer walls and falls back to the first one in the list.
  const { key: typeKey } = types.find(({ exterior }) => exterior) ?? types[0];
  // Anticlockwise from the lower left corner. The inside is then on the left of each segment,
  // which is why the outer side below is the right one.
  const corners: Point[] = [[0, 0], [width, 0], [width, depth], [0, depth]];
  // The remainder closes the ring: the fourth wall runs from corner 3 back to corner 0. With a
  // single level there is nothing above to reach, so the walls get that level's height.
  within(w, drawWalls({ storey: storey.guid, typeKey, segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), extSide: 'right', ...(next ? { topLevel: next.guid } : { height: lowest.height }) }));
}
