/// The walls of linked models as the plan of a storey sees them, and their rooms for whoever asks. Devices are mounted on
/// the walls, and go along when a linked file is read again or placed elsewhere.

import type { Dispose } from '../../base/dispose';
import type { Point } from '../../base/plane';
import type { HalvynContext } from '../core/state';
import { writerOf } from '../core/writer-of';
import { offLinked, syncLinkedDevices, type LinkedWall } from '../electrical/devices';
import { apply, invert, mul, type Matrix } from '../ifc/geometry/math';
import { viewerToPlan } from '../plan/cut/plane-cut';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { viewerToModel } from '../plan/scene/storey-plans';
import { PLAN_CUT } from '../walls/loops/storey-loops';
import { readWalls } from '../walls/wall-model';
import type { Operation } from '../write/operation';
import { together } from '../write/together';
import type { ModelWriter } from '../write/writer';
import { inScene, type LinkedModels } from './linked-models';
import { linkRooms, pickLinks } from './linked-rooms';
import { changeLink, type LinkMode } from './model-links';

const WAIT = 200; // ms

const planOf = (w: ModelWriter, storey: number): Matrix => viewerToPlan(viewerToModel(w), w.storeyWorld(storey));

/// The walls of another model that the plan cut of a storey passes through, in the axes of that storey's plan.
/// `placed` is where the other model stands in the 3D view.
export function linkedWallsAt(w: ModelWriter, storey: number, link: string, other: ModelWriter, placed?: Matrix): LinkedWall[] {
  const down = placed ? mul(planOf(w, storey), placed) : planOf(w, storey);
  const ways = new Map<number, Matrix | null>();
  return readWalls(other).flatMap((wall): LinkedWall[] => {
    let way = ways.get(wall.storey);
    if (way === undefined) {
      const up = invert(planOf(other, wall.storey));
      ways.set(wall.storey, (way = up ? mul(down, up) : null));
    }
    if (!way) return [];
    const [[ax, ay, from], [bx, by]] = [wall.a, wall.b].map(([x, y]) => apply(way, x, y, wall.baseOffset));
    if (from > PLAN_CUT || from + wall.height < PLAN_CUT) return [];
    const [a, b]: Point[] = [[ax, ay], [bx, by]];
    const { guid, t, ts, te, bulge } = wall;
    return [{ guid, a, b, t, ts, te, bulge, link }];
  });
}

export function linkedWalls(app: HalvynContext, kit: () => DrawKit, links: LinkedModels): { extension: DrawExtension; dispose: Dispose } {
  const loaded = () => links.list().flatMap(({ id, name, m }) => {
    const entry = links.loaded(id);
    return entry ? [{ id, name, m, entry }] : [];
  });
  const known = new Map<number, { parts: readonly unknown[]; walls: LinkedWall[] }>(); // by storey
  const at = (storey: number): LinkedWall[] => {
    const here = loaded().map(({ id, entry }) => ({ id, entry, placed: app.ST.viewer.modelMatrix(entry.mi) as Matrix | undefined }));
    if (!here.length) return [];
    const w = kit().writer();
    const parts = [app.cur(), w.storeyWorld(storey).join(), ...here.flatMap(({ id, entry, placed }): unknown[] => [id, entry, placed?.map((value) => value.toFixed(4)).join()])];
    const before = known.get(storey);
    if (before?.parts.length === parts.length && before.parts.every((part, i) => part === parts[i])) return before.walls;
    const walls = here.flatMap(({ id, entry, placed }) => linkedWallsAt(w, storey, id, writerOf(entry), placed));
    known.set(storey, { parts, walls });
    return walls;
  };

  /// Places a link, and the devices on its walls with it: one step, which an undo takes back whole.
  const placeLink = (id: string, change: { mode: LinkMode; m: Matrix }): Operation => {
    const entry = links.loaded(id);
    const other = entry && writerOf(entry);
    const walls = (storey: number) => (other ? linkedWallsAt(kit().writer(), storey, id, other, inScene(kit().writer(), other, change.m)) : []);
    return together([changeLink(id, change), syncLinkedDevices(walls)]);
  };

  /// What an undo brought back stays as it is: another step would take the way to redo it.
  const follow = () => {
    if (app.ST.busy) return void setTimeout(follow, WAIT);
    const { ed, commit, t, writer } = kit();
    if (!ed || !loaded().length || !offLinked(writer(), at).length) return;
    commit(syncLinkedDevices(at), { label: t('links.devices'), verb: t('model.verb.moved') });
  };
  links.onPlaced(() => void setTimeout(follow));
  return {
    extension: {
      tools: [],
      linkedWalls: at,
      placeLink,
      linksHere: () => loaded().map(({ id, name, entry }) => ({ id, name, w: writerOf(entry) })),
      linkedRooms(which?: string) {
        const links = pickLinks(loaded().map(({ id, name, m, entry }) => ({ id, name, m, w: writerOf(entry) })), which);
        return { rooms: linkRooms(kit().writer(), links), links: links.map(({ name }) => name) };
      },
    },
    dispose: app.on('edit', ({ how }) => {
      if (how === 'done') setTimeout(follow);
    }),
  };
}
