/// What a storey gives the layout of its loops, and the worker that finds them.

import type { HeatAsk, HeatResult, HeatRoom } from '../../../engines/floorheat';
import { inPolygon, type Point } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import { namedRooms } from '../../walls/loops/named-rooms';
import { storeyLoops } from '../../walls/loops/storey-loops';
import type { ModelWriter } from '../../write/writer';
import { portsAt, readEquipment, type Equipment } from '../equipment/equipment';
import { connectionsOf, portsOfParts } from '../runs/ports';
import { FLOOR_PIPES, readLoops, type FloorLoop, type LoopSettings } from './loops';

export type LayoutRequest = Omit<HeatAsk, 'deadline'>;
export type LayoutAnswer = { result: HeatResult } | { error: string };

/**
 * Each call starts a worker of its own and ends it once the promise settles. An abort only rejects
 * the promise, and it is the terminate after it that stops the search in the middle of its work.
 */
export function findLoops(ask: LayoutRequest, signal?: AbortSignal): Promise<HeatResult> {
  const worker = new Worker(new URL('./floorheat.worker.ts', import.meta.url), { type: 'module', name: 'floor heating' });
  const answer = new Promise<HeatResult>((resolve, reject) => {
    signal?.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
    worker.onmessage = ({ data }: MessageEvent<LayoutAnswer>) => ('error' in data ? reject(new Error(data.error)) : resolve(data.result));
    worker.onerror = (event) => reject(new Error(event.message || 'worker'));
    worker.postMessage(ask);
  });
  return answer.finally(() => worker.terminate());
}

export function roomsToHeat(w: ModelWriter, storey: number): HeatRoom[] {
  const names = namedRooms(w, storey);
  return storeyLoops(w, storey).rooms.map(({ poly, holes, centroid }, i) => {
    // The seed of a name must lie in the room but not in one of its holes, or a room around
    // another would take the name of the inner one.
    const named = names.find(({ seed }) => inPolygon(poly, seed) && !holes.some((hole) => inPolygon(hole, seed)));
    // A room without a name is known by its storey and rounded centroid, such as "12#2500,1800".
    // This key changes when the walls move, so it may not match what a loop has stored.
    return { key: named?.guid ?? `${storey}#${centroid.map(Math.round).join()}`, name: named?.name || t('vent.room', { n: i + 1 }), poly: poly.map(([x, y]): Point => [x, y]), holes: holes.map((hole) => hole.map(([x, y]): Point => [x, y])) };
  });
}

/// The outlets of a manifold that nothing is joined to, or only loops that are about to go.
export function freeOutlets(w: ModelWriter, manifold: Equipment, going: readonly FloorLoop[] = []): HeatAsk['manifold']['outlets'] {
  const free = new Set(portsOfParts(w, [manifold.id]).filter((id) => !connectionsOf(w, id).length).map((id) => w.read.str(w.read.a(id, 'Name'))));
  // A loop that was moved away on its own is no longer joined to the ports but still names its
  // outlet, so the free ports alone are not enough.
  const used = new Set(readLoops(w).filter((loop) => loop.manifold === manifold.guid).map(({ outlet }) => outlet));
  const again = new Set(going.filter((loop) => loop.manifold === manifold.guid).map(({ outlet }) => outlet));
  const ports = new Map(portsAt(manifold).map((port) => [port.name, port.at]));
  // Outlets count from 1, and one is free only if both its flow and its return are. With two
  // outlets and a loop on the second, the answer is outlet 1 alone; with that loop in going, it is
  // both.
  return Array.from({ length: Number(manifold.values.outlets) }, (_, i) => i + 1)
    .filter((n) => again.has(n) || (free.has(`flow-${n}`) && free.has(`return-${n}`) && !used.has(n)))
    .map((outlet) => ({ outlet, flow: [...ports.get(`flow-${outlet}`)!] as [number, number, number], ret: [...ports.get(`return-${outlet}`)!] as [number, number, number] }));
}

export const manifoldsOn = (w: ModelWriter, storey: number): Equipment[] => readEquipment(w).filter((eq) => eq.kind === 'manifold' && eq.storey === storey);

/**
 * Takes over plain values one by one, as the request must be cloned on its way to the worker. A
 * size missing from the table counts as 16 across.
 */
export const askOf = (settings: LoopSettings, manifold: Equipment, more: Pick<HeatAsk, 'rooms' | 'passable' | 'doors' | 'blocks' | 'pipes'> & { outlets: HeatAsk['manifold']['outlets'] }): LayoutRequest => ({
  rooms: more.rooms, passable: more.passable, doors: more.doors, blocks: more.blocks, pipes: more.pipes,
  manifold: { x: manifold.x, y: manifold.y, rot: manifold.rot, outlets: more.outlets },
  spacing: settings.spacing, clearance: settings.clearance, radius: settings.radius, maxLength: settings.maxLength, z: settings.z,
  od: FLOOR_PIPES[settings.size]?.od ?? 16,
});
