/// How the plan editor names and deletes sketched floors, their falls, and what cuts floors.

import { op } from '../write/operation';
import type { OwnKind } from '../plan/tools/owned-ui';
import { DRAWN_PSET, OPENING_PSET } from './drawn-floors';
import { FALLS_PSET, readFalls } from './falls/falls';
import { removeDrawnFloors, removeFloorOpenings } from './floor-ops';
import { HATCH_PSET, removeHatches } from './hatches';
import { removeShaftsOp, SHAFT_PSET } from './shafts';

/**
 * Lists the kinds of element that the plan editor can name and delete, each with its IFC class,
 * property set, label key and removal operation. The removal of falls is written here, while the
 * others are imported.
 */
const removeFalls = (guids: readonly string[]) =>
  op((w) => {
    // GlobalIds that match no falls are ignored, and if none match nothing is dropped.
    const gone = readFalls(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });

/**
 * Class and property set go together, since a class such as IFCSLAB alone does not tell a drawn
 * floor from other slabs.
 */
export const floorKinds: OwnKind[] = [
  { kind: 'drawnfloor', className: 'IFCSLAB', pset: DRAWN_PSET, label: 'model.fl.floor', remove: removeDrawnFloors },
  { kind: 'flooropening', className: 'IFCOPENINGELEMENT', pset: OPENING_PSET, label: 'model.fl.opening', remove: removeFloorOpenings },
  { kind: 'falls', className: 'IFCCOVERING', pset: FALLS_PSET, label: 'model.falls', remove: removeFalls },
  { kind: 'hatch', className: 'IFCDOOR', pset: HATCH_PSET, label: 'model.hatch', remove: removeHatches },
  { kind: 'shaft', className: 'IFCGROUP', pset: SHAFT_PSET, label: 'spaces.shaft', remove: removeShaftsOp },
];
