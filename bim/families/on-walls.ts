/// What hangs on a wall goes where the wall goes, and stays on its face when the wall gets thicker.

import { angleOf, distance, sub, turned, type Point } from '../../base/plane';
import { ofStorey } from '../model/following';
import type { ModelWriter } from '../write/writer';
import { standing } from './family-elements';
import { HOST_PSET, readHost, resolveHost, seatOf, wallScene, writeHost } from './hosts';

const SAME = 0.5; // mm

/// Where a wall took a point that it held. A wall that only grew at one end leaves the point alone.
function carried(p: Point, [ax, ay, bx, by]: readonly number[], [cx, cy, dx, dy]: readonly number[]): Point {
  const [a, b, c, d]: Point[] = [[ax, ay], [bx, by], [cx, cy], [dx, dy]];
  const [from, to] = distance(b, d) < SAME ? [b, d] : [a, c];
  const turn = angleOf(sub(d, c)) - angleOf(sub(b, a));
  const [x, y] = turned(sub(p, from), turn);
  return [to[0] + x, to[1] + y];
}

export function syncOnWalls(w: ModelWriter, storey: number): void {
  const sets = w.index.withText('IFCPROPERTYSET', 'Name', HOST_PSET);
  if (!sets.length) return;
  const ids = sets.flatMap((set) => w.relationsOf(set, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))));
  let scene: ReturnType<typeof wallScene> | null = null;
  for (const id of new Set(ids)) {
    const host = w.storeyOf(id) === storey ? readHost(w, id) : null;
    if (!host?.seat || (host.kind !== 'wall' && host.kind !== 'reference')) continue;
    scene ??= wallScene(w, storey);
    const { wall, origin, angle } = scene.find(({ guid }) => guid === host.host) ?? {};
    const now = wall && seatOf(wall);
    const at = now && standing(w, id);
    if (!at || now.every((value, i) => Math.abs(value - host.seat![i]) < SAME)) continue;
    // one that was picked and moved together with its wall is there already
    const [u, v] = turned([host.local.u, host.local.v], (angle! * Math.PI) / 180);
    const there: Point = [origin![0] + u, origin![1] + v];
    const p = distance(there, [at.x, at.y]) < SAME ? there : carried([at.x, at.y], host.seat, now);
    const { x, y, rot, record } = resolveHost(scene, p, 'vertical', { host: host.host, height: at.z, turn: at.rot });
    if (!record) continue;
    w.movePlacement(at.lp, x, y, at.z, rot);
    writeHost(w, id, record);
  }
}
ofStorey.push(syncOnWalls);
