/// Rooms, joins, levels and all that hangs on others follow every change of the model, whoever makes it: the drawing
/// tools, the properties panel, a sheet, an add-on. What follows belongs to the same undo step. Storeys that the
/// change has settled itself are left alone, and each step writes only what differs.

import { membership, SETS_PSET } from '../model/design-options';
import { steps, syncSpaces } from '../model/following';
import { readLevels } from '../model/levels';
import { nameOfCode } from '../ifc/schema';
import type { LineObject, LineValue } from '../ifc/types';
import { settleFor } from '../walls/settle';
import { syncWallSides } from '../walls/side-areas';
import type { Journal } from '../write/journal';
import { refOf, refsOf } from '../write/lines';
import type { ModelWriter } from '../write/writer';
import '../floors/floor-surfaces';
import '../roofs/roof-surfaces';
import '../roofs/roof-windows';
import { syncFloorFalls } from '../floors/falls/falls';
import { syncFloorAreas } from '../floors/floor-areas';
import { syncHatches } from '../floors/hatches';
import { syncHeadroomCuts } from '../floors/headroom';
import { syncOpenings } from '../floors/shafts';
import { derivedSince } from '../spaces/derived-at';
import { syncTags } from '../spaces/derive';
import { syncFormulaTags } from '../spaces/tags';
import { regenAll } from './regen-all';
import { syncSweeps } from './sweeps/sweeps';

Object.assign(steps, {
  floorAreas: syncFloorAreas,
  hatches: syncHatches,
  openings: syncOpenings,
  headroomCuts: syncHeadroomCuts,
  floorFalls: syncFloorFalls,
  sweeps: syncSweeps,
  formulaTags: syncFormulaTags,
  wallSides: syncWallSides,
});

/// What every editor of the application runs after a change that began at a version of the file. What can't be
/// derived in a damaged file stays as it is; the change itself stands.
export function deriveAfter(w: ModelWriter, journal: Journal, since: number): void {
  const { storeys, rooms, levels } = touchedBuilding(w, journal);
  try {
    w.run(() => {
      const pending = (ids: Iterable<number>) => [...ids].filter((id) => w.file.type(id) === 'IFCBUILDINGSTOREY' && !derivedSince(w.file, id, since));
      if (levels && pending(readLevels(w).map(({ id }) => id)).length) regenAll(w);
      else if (pending(storeys).length) settleFor(w, pending(storeys));
      for (const storey of pending(rooms)) syncTags(w, storey);
      syncSpaces(w);
    });
  } catch (error) {
    console.error('What hangs on the changed elements could not be derived again.', error);
  }
}

/// Elements that bound rooms or are laid by them.
const BOUNDS = /^IFC(WALL|CURTAINWALL|SLAB|ROOF|COVERING|VIRTUALELEMENT)/;
/// Elements that cut others, on whatever storey.
const CUTS = /^IFC(OPENING|STAIR|RAMP)/;
/// The sets in which such elements keep what their shapes follow from.
const SETS = /^Orvane_(Wall|WallType|Level|RoomFloor|RoomBoundary|Floor|FloorOpening|FloorFalls|Ceiling|Roof|Shaft|SlabOpening|Hatch|Curtain|DesignOption)$/;
/// Lines that say nothing of sizes.
const PLAIN = /^IFC(STYLEDITEM|PRESENTATION|MATERIAL$|OWNERHISTORY|REPRESENTATIONMAP|ELEMENTQUANTITY|QUANTITY|PHYSICAL|RELASSOCIATES(CLASS|DOC|LIB|APP)|RELASSIGNS)/;

interface TouchedBuilding {
  storeys: Set<number>; // on which something moved that bounds rooms
  rooms: Set<number>; // storeys with rooms that read otherwise now
  levels: boolean;
  cuts: boolean;
}

function touchedBuilding(w: ModelWriter, { created, before }: Journal): TouchedBuilding {
  const { api, file, index, mid, read } = w;
  const { schema } = file;
  const touched: TouchedBuilding = { storeys: new Set(), rooms: new Set(), levels: false, cuts: false };
  const seen = new Set<number>();
  const open: number[] = [];
  const visit = (ids: Iterable<number>) => {
    for (const id of ids) if (!seen.has(id) && seen.add(id)) open.push(id);
  };
  const refsIn = (line: LineObject | null) => new Set(Object.values(line ?? {}).flatMap((value) => [refOf(value as LineValue) ?? [], refsOf(value as LineValue)].flat()));
  const typeOf = (id: number) => file.type(id) ?? nameOfCode(before.get(id)?.type ?? 0) ?? '';
  const element = (id: number, storey: () => number | null) => {
    const type = typeOf(id);
    const add = (to: Set<number>) => {
      const on = storey();
      if (on !== null) to.add(on);
    };
    if (type === 'IFCBUILDINGSTOREY') touched.levels = true;
    else if (type === 'IFCSPACE') add(touched.rooms);
    else if (BOUNDS.test(type)) add(touched.storeys);
    else if (CUTS.test(type)) touched.cuts = true;
  };

  visit(created);
  for (const [id, line] of before) {
    const type = typeOf(id);
    const now = file.has(id) ? api.GetLine(mid, id) : null;
    if (schema.isA(type, 'IFCRELATIONSHIP')) {
      // long lists of elements change by one or two; the others have nothing to do with it
      const [was, is] = [refsIn(line), refsIn(now)];
      const changed = [...was, ...is].filter((each) => was.has(each) !== is.has(each));
      const storey = refOf((line.RelatingStructure ?? line.RelatingObject) as LineValue);
      for (const each of changed) {
        if (file.has(each)) visit([each]);
        else element(each, () => storey);
      }
    } else if (schema.isA(type, 'IFCPRODUCT')) {
      const moved = ['ObjectPlacement', 'Representation', 'Elevation'].some((name) => name in line && JSON.stringify(line[name]) !== JSON.stringify(now?.[name]));
      if (moved || type === 'IFCSPACE') visit([id]);
    } else {
      visit([id]);
    }
  }

  while (open.length) {
    const id = open.pop()!;
    const type = file.type(id);
    if (!type || PLAIN.test(type)) continue;
    if (schema.isA(type, 'IFCPRODUCT')) element(id, () => w.storeyOfId(id));
    else if (type === 'IFCPROPERTYSET') {
      const name = read.str(read.a(id, 'Name')) ?? '';
      // another option in force shows other walls
      if (name === SETS_PSET) visit(membership(w).keys());
      else if (SETS.test(name)) visit(index.users(id));
    }
    else if (schema.isA(type, 'IFCRELATIONSHIP')) visit(read.refs(read.a(id, 'RelatedObjects')));
    else visit(index.users(id));
  }
  return touched;
}
