/// Walls of part height, with a cap on top where somebody wants one. Those that were drawn at once are one run and are
/// changed together. A run is named by its first wall, so that a copied run is a run of its own.

import { along, sub, unit, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { steps } from '../../model/following';
import { pinGuard } from '../../model/pins';
import { addElement, elementsOf, storeyId } from '../../write/elements';
import { op, type OpResult, type Operation } from '../../write/operation';
import { fieldRows, identifier, inUse, ownSet, readFields, shapeKey } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { outlinesOf } from '../outlines';
import { reachWalls } from '../reach';
import { settleFor } from '../settle';
import type { End, HalfWall, Wall } from '../wall';
import { addWall, HALF_PSET, readWalls, writeSettings } from '../wall-model';
import { typeAt } from '../wall-types';

export const CAP_PSET = 'Orvane_WallCap';
export const HALF_DEFAULTS = { height: 1000, thickness: 100, bounds: false, cap: true, capThickness: 40, capOverhang: 20 };
const LEAST_CAP = 5; // mm

const FIELDS = { wall: identifier('Wall'), key: identifier('ShapeKey') };

/// The type of a half wall in a thickness: studs with boards, or one layer where that can't be so thin.
export const halfTypeKey = (mm: number): string => typeAt('int-2x4', mm) ?? typeAt('generic-100', mm) ?? refuse('model.err.length');

/// Makes a wall one of part height, as copies of one are.
export function writeHalf(w: ModelWriter, id: number, half: HalfWall): void {
  const wall = readWalls(w).find((each) => each.id === id);
  if (wall) writeSettings(w, wall, { half });
}

export interface HalfSpec extends Partial<typeof HALF_DEFAULTS> {
  storey: string; // GlobalId
  a: Point;
  b: Point;
  run?: string; // that it goes on
}

export const drawHalfWall = ({ storey, a, b, run, ...given }: HalfSpec): Operation<OpResult> =>
  op((w) => {
    const level = storeyId(w, storey);
    const { height, thickness, ...half } = { ...HALF_DEFAULTS, ...given };
    const made = addWall(w, { storey: level, a, b, typeKey: halfTypeKey(thickness), height });
    writeHalf(w, made.id, { run: run || made.guid, ...half });
    reachWalls(w, level, [made.guid]);
    settleFor(w, [level]);
    return { id: made.id, ids: [made.id] };
  });

export type HalfChanges = Partial<Pick<HalfWall, 'cap' | 'bounds' | 'capThickness' | 'capOverhang'>>;

/// Changes all walls of a run. What is not given, each keeps.
export const changeHalfWall = (guid: string, { cap, bounds, capThickness, capOverhang }: HalfChanges): Operation<OpResult> =>
  op((w) => {
    const walls = readWalls(w);
    const named = walls.find((wall) => wall.guid === guid && wall.half) ?? refuse('model.err.nowall');
    if (capThickness !== undefined && !(capThickness >= LEAST_CAP)) refuse('model.err.length');
    if (capOverhang !== undefined && !(capOverhang >= 0)) refuse('model.err.length');
    const run = walls.filter(({ half }) => half && half.run === named.half!.run);
    for (const wall of run) {
      pinGuard(w, wall.id);
      writeSettings(w, wall, {
        half: {
          ...wall.half!,
          ...(typeof cap === 'boolean' && { cap }),
          ...(typeof bounds === 'boolean' && { bounds }),
          ...(capThickness !== undefined && { capThickness }),
          ...(capOverhang !== undefined && { capOverhang }),
        },
      });
    }
    settleFor(w, new Set(run.map(({ storey }) => storey)));
    return { id: named.id, ids: run.map(({ id }) => id) };
  });

// Caps

export interface Cap {
  id: number;
  guid: string;
  wall: string;
  key: string;
  storey: number | null;
}

export function readCaps(w: ModelWriter): Cap[] {
  if (!inUse(w, CAP_PSET)) return [];
  return elementsOf(w, 'IFCCOVERING').flatMap((id) => {
    const set = ownSet(w, id, CAP_PSET);
    return set ? [{ ...readFields(set, FIELDS), id, guid: w.guidOf(id) ?? '', storey: w.storeyOf(id) }] : [];
  });
}

/// Gives every half wall that wants one its cap, and takes the others away.
export function syncHalfWalls(w: ModelWriter): number {
  if (!inUse(w, HALF_PSET) && !inUse(w, CAP_PSET)) return 0; // the cap of the last one goes too
  const caps = new Map(readCaps(w).map((cap) => [cap.wall, cap]));
  const capped = readWalls(w).filter(({ half }) => half?.cap);
  let count = 0;
  for (const storey of new Set(capped.map((wall) => wall.storey))) {
    const outlines = outlinesOf(readWalls(w, storey).map((wall) => (wall.half?.cap ? widened(wall) : wall)));
    for (const wall of capped.filter((each) => each.storey === storey)) {
      const old = caps.get(wall.guid);
      caps.delete(wall.guid);
      const outline = outlines.get(wall.guid);
      if (!outline || outline.length < 3) continue;
      const [top, thick] = [wall.baseOffset + wall.height, wall.half!.capThickness || HALF_DEFAULTS.capThickness];
      const key = shapeKey(outline, top, thick);
      if (old?.key === key) continue;
      const id = old?.id ?? addElement(w, { className: 'IFCCOVERING', storey, name: t('model.hw.capname'), objectType: 'Cap', predefined: 'COPING' }).id;
      w.setShape(id, [w.rep('body', 'Body', 'SweptSolid', (outline.pieces ?? [outline]).map((piece) => w.extrude(w.profile(piece), top, thick)))]);
      w.upsertPset(id, CAP_PSET, fieldRows(w, FIELDS, { wall: wall.guid, key }));
      count++;
    }
  }
  const stray = [...caps.values()].map(({ id }) => id);
  if (stray.length) w.dropProduct(stray);
  return count + stray.length;
}

/// A wall as its cap lies over it: wider on both sides, and longer where nothing joins it.
function widened(wall: Wall): Wall {
  const by = wall.half!.capOverhang ?? 0;
  const u = unit(sub(wall.b, wall.a));
  const free = (end: End) => !wall.bulge && !wall.joins?.some(({ pos }) => pos === (end === 'a' ? 'start' : 'end'));
  return {
    ...wall,
    t: wall.t + 2 * by,
    ...(u && by > 0 && { a: free('a') ? along(wall.a, u, -by) : wall.a, b: free('b') ? along(wall.b, u, by) : wall.b }),
  };
}

steps.halfWalls = syncHalfWalls;
