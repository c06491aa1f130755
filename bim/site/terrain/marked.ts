/// What stands on the site is known by property sets of its own. This finds such elements without looking at the
/// thousands of others that a model may have.

import type { ModelWriter } from '../../write/writer';
import { refuse } from '../../../base/refusal';

export const TERRAIN_PSET = 'Orvane_Terrain';
export const PAD_PSET = 'Orvane_BuildingPad';
export const HARD_PSET = 'Orvane_Paving';
export const REGION_PSET = 'Orvane_SiteRegion';
export const REGION_QTO = 'Orvane_SiteRegionQuantities';

/// The elements of a class that have a property set of a name, in the order in which they were made.
export function markedWith(w: ModelWriter, pset: string, className: string): number[] {
  return w.index.derive(`marked ${pset} ${className}`, ['IFCPROPERTYSET', 'IFCRELDEFINESBYPROPERTIES', className], () => {
    const found = new Set<number>();
    for (const set of w.index.withText('IFCPROPERTYSET', 'Name', pset)) {
      for (const rel of w.index.users(set)) {
        if (w.file.type(rel) !== 'IFCRELDEFINESBYPROPERTIES') continue;
        for (const id of w.read.refs(w.read.a(rel, 'RelatedObjects'))) if (w.file.type(id) === className) found.add(id);
      }
    }
    return [...found].sort((a, b) => a - b);
  });
}

export const siteOf = (w: ModelWriter): number | null => w.index.ofType('IFCSITE')[0] ?? null;

/// Older files have no words for ground and its triangles.
export function needsGround(w: ModelWriter): void {
  if (!w.v4) refuse('res.err.schema');
}

export interface OnSite {
  className: string;
  name: string;
  guid?: string;
  objectType?: string;
  predefined: string;
}

/// Makes an element in the site's own axes, contained in the site; in the building where a model has no site.
export function addToSite(w: ModelWriter, { className, name, guid, objectType, predefined }: OnSite): { id: number; guid: string } {
  const site = siteOf(w);
  const globalId = w.gid(guid);
  const id = w.makeNamed(className, {
    GlobalId: globalId,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name),
    ObjectType: w.L(objectType),
    ObjectPlacement: w.H(w.placeAt(site === null ? null : (w.read.r(site, 'ObjectPlacement') ?? null), 0, 0, 0)),
    PredefinedType: w.E(predefined),
  });
  w.noteGuid(globalId, id);
  const whole = site ?? w.index.ofType('IFCBUILDING')[0];
  if (whole !== undefined) w.contain(id, whole);
  return { id, guid: w.guidOf(id) ?? '' };
}
