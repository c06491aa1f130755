/// The command that joins picked equipment with pipes and ducts, round what stands in the way, as one step.

import { busy } from '../../../shell/busy/busy';
import { dispose, type Dispose } from '../../../base/dispose';
import type { Routed } from '../../../engines/route';
import { apply, mul, scaling } from '../../ifc/geometry/math';
import { inPolygon } from '../../../base/plane';
import type { HalvynContext } from '../../core/state';
import { lenMark } from '../../core/units';
import { SLABS } from '../../library/overhead';
import { undersideAt } from '../../library/overhead-ui';
import type { DrawKit } from '../../plan/draw/kit';
import { planSpace } from '../../plan/plan-space';
import { readLoads } from '../calc/loads';
import { storeyLoops } from '../../walls/loops/storey-loops';
import { newGlobalId } from '../../write/global-id';
import { together } from '../../write/together';
import { placeEquipment, readEquipment, type EquipmentSpec } from '../equipment/equipment';
import type { Connector } from '../runs/drawn-line';
import type { Run } from '../runs/run';
import { placeRuns } from '../runs/run-ops';
import { readRuns, type RunSpec } from '../runs/store';
import { askRouteOptions, closedOff, openAir, routeOptions } from './route-options-ui';
import { asksFor, jobsOf, kitted, refrigerantFor, runsFor, tooHigh, trunkJob, type Piece, type Rooms } from './connect';
import { obstaclesIn, WITHOUT_FLOORS } from './obstacles';
import { findRoutes } from './route';

const AROUND = 15_000; // mm beside the picked pieces in which obstacles count
/**
 * Speed assumed in a connector's opening when its owner has no airflow of its own.
 */
const NECK_SPEED = 2.5; // m/s

export function installConnect(app: HalvynContext, kit: () => DrawKit, connectors: () => readonly Connector[]): Dispose {
  const { t } = app;

  const picked = (): Piece[] => {
    const { kb } = kit();
    // Keys in the view are the ids in the file plus the model's base kb, which is taken off here
    // and put back on when the result is selected.
    const ids = new Set(kit().selectedKeys().map((key) => key - kb));
    const kinds = new Map(readEquipment(kit().writer()).map(({ id, kind }) => [id, kind]));
    return [...ids].flatMap((id): Piece[] => {
      const ports = connectors().filter(({ owner }) => owner === id);
      // Picked things without connectors are dropped, as there is nothing to join them by.
      return ports.length ? [{ id, kind: kinds.get(id) ?? '', ports }] : [];
    });
  };

  /// What stays inside by itself: lines between pieces that all stand in rooms.
  const indoors = (pieces: readonly Piece[]): boolean => {
    const { rooms } = storeyLoops(kit().writer(), kit().S.level!);
    // Steps 100 mm back from the port, against the way it faces: a port at (0, 500) facing along x
    // is tested at (-100, 500). One port of a piece in a room is enough, but each piece needs one.
    return pieces.every(({ ports }) => ports.some(({ p, axis }) => rooms.some(({ poly }) => inPolygon(poly, [p[0] - 100 * axis[0], p[1] - 100 * axis[1]])))); // those at walls lie on their faces
  };

  const roomsFor = (pieces: readonly Piece[], inside: boolean, trunks: readonly Run[]): Rooms => {
    const { S, level, levelAbove, storeyMatrix } = kit();
    const entry = app.cur()!;
    const { viewer, model } = app.ST;
    const points = pieces.flatMap(({ ports }) => ports.map(({ p }) => p));
    const range = (axis: number, pick: (...values: number[]) => number, by: number) => pick(...points.map((p) => p[axis])) + by;
    // The slab is looked for above the middle of the area that the ports span.
    const [x, y] = [0, 1].map((axis) => (range(axis, Math.min, 0) + range(axis, Math.max, 0)) / 2);
    const at = apply(storeyMatrix(S.level)!, x, y, 0);
    // The clear height is taken from the slab, else from the distance to the storey above, else
    // from the storey's own height, and 3000 mm if that is unknown too.
    const high = undersideAt(app, at, SLABS) ?? (levelAbove && level ? levelAbove.elevation - level.elevation : (level?.height ?? 3000));
    const space = planSpace(viewer, entry, S.level);
    // Ports between x 2000 and 8000 give a region from -13 000 to 23 000. It reaches 500 mm below
    // the floor and above the ceiling height, so slabs there are found too.
    const region = { min: [range(0, Math.min, -AROUND), range(1, Math.min, -AROUND), -500] as [number, number, number], max: [range(0, Math.max, AROUND), range(1, Math.max, AROUND), high + 500] as [number, number, number] };
    // The parts of the picked runs are left out, since a run would otherwise block the way to
    // itself. Floors don't count as obstacles once such a run has a point below the storey, for
    // the route has to get down to it.
    const { solid, crossable } = space && model ? obstaclesIn(model, mul(space.fromViewer, viewer.modelMatrix(entry.mi) ?? scaling(1)), region, new Set(trunks.flatMap(({ parts }) => parts)), trunks.some(({ points }) => points.some(([, , z]) => z < 0)) ? WITHOUT_FLOORS : undefined) : { solid: [], crossable: [] };
    // The caller decides on staying inside, which overrides the stored option here.
    const chosen = { ...routeOptions(), inside };
    const rooms = storeyLoops(kit().writer(), S.level!).rooms.map(({ poly }) => poly);
    const closed = closedOff(chosen, region, { rooms, high, ceiling: (x0, y0) => kit().ceilingZ(S.level, x0, y0) });
    // The lower limit can't pass the upper one: a head height of 2200 under a ceiling of 2000
    // gives 2000.
    return { obstacles: [...solid, ...closed], crossable, open: openAir(region, { rooms, high }), low: Math.min(chosen.headMm, high), high };
  };

  const airflow = ({ owner, size, h, shape }: Connector): number => {
    const own = readLoads(kit().writer(), owner).airflowLps;
    // Opening in m² times speed, in litres per second: a round one of 200 mm has 0.0314 m² and
    // gives 79. A rectangular one without a height counts as square.
    return own ?? Math.round((shape === 'round' ? (Math.PI * size ** 2) / 4 : size * (h ?? size)) * 1e-6 * NECK_SPEED * 1000);
  };

  /// What a unit needs, in kW.
  const needed = ({ owner }: Connector): number => Number(readEquipment(kit().writer()).find(({ id }) => id === owner)?.values.capacity ?? 3.5);

  const run = async () => {
    const pieces = picked();
    // a run that is picked with them is what they are joined to
    const chosen = new Set(kit().selectedKeys().map((key) => key - kit().kb));
    // A run counts as picked through its own id or through one of its parts.
    const trunks = readRuns(kit().writer(), kit().S.level).filter(({ id, parts }) => chosen.has(id) || parts.some((part) => chosen.has(part)));
    // With a run among the picked things, the pieces are joined to it; without one, to each other.
    const jobs = trunks.length ? trunks.flatMap((run) => trunkJob(run, pieces)) : jobsOf(pieces);
    if (!jobs.length) return app.status(t(pieces.length > 1 ? 'mep.connect.nofit' : 'mep.connect.pick'), true);
    // Replaced if a second search is made, because the runs and the height message further down
    // must rest on the same surroundings as the routes found.
    let rooms = roomsFor(pieces, routeOptions().inside || indoors(pieces), trunks);
    const { level, commit, kb } = kit();
    const found: Routed[] = [];
    await app.guard(async () => {
      try {
        found.push(...(await busy({ title: t('mep.connect.running'), cancel: true }, async ({ signal }) => {
          const first = await findRoutes(asksFor(jobs, rooms), signal);
          // The first result stands if staying inside was asked for or nothing was missed.
          // Otherwise all jobs are searched again without that limit, not just the missed ones, as
          // they share the space.
          if (routeOptions().inside || first.every(({ missed }) => !missed.length)) return first;
          rooms = roomsFor(pieces, false, trunks);
          return findRoutes(asksFor(jobs, rooms), signal);
        })));
      } catch (error) {
        // Stopping the search throws a DOMException. It is swallowed, found stays empty, and the
        // command ends below without a message or a change.
        if (!(error instanceof DOMException)) throw error; // else it was stopped
      }
    });
    if (!found.length) return undefined;
    const kits: EquipmentSpec[] = [];
    const specs = jobs.flatMap((job, i): RunSpec[] => {
      // Routes come back in the order of the jobs, so the same index joins the two. Jobs with
      // branch kits bring equipment of their own besides the runs.
      if (!kitted(job)) return runsFor(job, found[i], rooms, level!.guid, airflow);
      const network = refrigerantFor(job, found[i], level!.guid, needed, newGlobalId);
      kits.push(...network.kits);
      return network.runs;
    });
    const missed = found.reduce((sum, one) => sum + one.missed.length, 0);
    // Rounded up to the next 50 mm, so 120 is shown as 150.
    const over = Math.ceil(tooHigh(jobs, rooms) / 50) * 50;
    if (!specs.length) return app.status(over > 0 ? t('mep.connect.low', { by: lenMark(over, kit().units) }) : t('mep.connect.noway'), true);
    // Kits come before the runs, whose ends refer to them by GlobalId, and both go in as one
    // change. The picked pieces stay selected.
    const done = commit(kits.length ? together([...kits.map(placeEquipment), placeRuns(specs)]) : placeRuns(specs), { label: t('mep.connect'), verb: t('model.verb.drew'), select: pieces.map(({ id }) => kb + id) });
    if (done) app.status(missed ? t('mep.connect.missed', { n: missed }) : t('mep.connect.done', { n: specs.length }), missed > 0, !missed);
    return undefined;
  };

  return dispose(
    app.commands.add({ id: 'equipment.connect', label: 'mep.connect', tip: 'mep.connect.tip', icon: 'route', run: () => void run(), why: () => (app.cur() ? '' : t('app.why.nomodel')) }),
    app.ribbon.add({ id: 'equipment.connect', group: 'services' }),
    app.commands.add({ id: 'equipment.routing', label: 'mep.route', tip: 'mep.route.tip', icon: 'route', run: () => void askRouteOptions(app) }),
    app.ribbon.add({ id: 'equipment.routing', group: 'services', more: true }),
  );
}
