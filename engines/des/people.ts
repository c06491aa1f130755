/// Turns a building into a network that people leave through: rooms are junctions, and each link between two
/// rooms is a door that lets people through one by one and a walk to the next room. People take the door that
/// gets them out soonest, the queue in front of it counted, among those that lead closer to an exit.

import type { Model, NodeSpec } from './model';
import { problem, type Problem } from './problem';
import { isDistribution, type Distribution } from './random';

export interface Room {
  id: string;
  people?: number;
  exit?: boolean; // outside, or another place of safety
  premovement?: Distribution; // until people set out
}

export interface Link {
  id: string;
  from: string;
  to: string;
  rate: number; // people per unit time through the door
  length: number; // way to walk
  v: number; // walking speed
}

export interface Egress {
  model: Model;
  problems: Problem[];
}

/// One way through a link, with the time from its door to the nearest exit.
interface Way {
  link: Link;
  sign: '>' | '<'; // from `from` to `to`, or back
  next: string;
  time: number;
}

export function egress(rooms: readonly Room[], links: readonly Link[], options: { premovement?: Distribution } = {}): Egress {
  const problems: Problem[] = [];
  const ids = new Set(rooms.map(({ id }) => id));
  const good = links.filter((link) => {
    const fits = ids.has(link.from) && ids.has(link.to) && [link.rate, link.length, link.v].every((value) => Number.isFinite(value) && value > 0);
    if (!fits) {
      const text = `Link "${link.id}" needs two rooms of the building, and a flow, a length and a speed above 0. It was left out.`;
      problems.push(problem('link', 'warning', text, [{ id: link.id, kind: 'link' }]));
    }
    return fits;
  });

  const out = timesOut(rooms, good);
  const nodes: NodeSpec[] = [];
  const doors = new Set<string>();
  const door = ({ link, sign, next }: Way, room: string): string => {
    const key = link.id + sign;
    const name = `door:${key}`;
    if (doors.has(key)) return name;
    doors.add(key);
    nodes.push(
      { name, type: 'server', units: 1, service: 1 / link.rate, to: `walk:${key}`, leaves: `room:${room}` },
      { name: `walk:${key}`, type: 'delay', time: link.length / link.v, to: `room:${next}` },
    );
    return name;
  };

  for (const { id, people = 0, exit, premovement = options.premovement ?? 0 } of rooms) {
    const name = `room:${id}`;
    const here = out.get(id);
    if (exit) nodes.push({ name, type: 'sink' });
    else if (here !== undefined) {
      const least = good
        .flatMap((link) => waysFrom(link, id, out))
        .filter(({ next }) => out.get(next)! < here)
        .map((way) => ({ to: door(way, id), extra: way.time }));
      nodes.push({ name, type: 'junction', to: least.length === 1 ? least[0].to : { least } });
    } else if (people > 0) {
      problems.push(problem('no-exit', 'error', `Nobody gets from room "${id}" to an exit.`, [{ id, kind: 'room' }]));
    }
    if (people > 0 && !exit && here !== undefined) {
      const at = isDistribution(premovement) ? premovement : 0;
      nodes.push({ name: `people:${id}`, type: 'burst', count: people, at, kind: id, to: name });
    }
  }
  return { model: { nodes }, problems };
}

function waysFrom(link: Link, room: string, out: ReadonlyMap<string, number>): Way[] {
  const way = (sign: Way['sign'], next: string): Way => ({ link, sign, next, time: link.length / link.v + (out.get(next) ?? Infinity) });
  return [...(link.from === room ? [way('>', link.to)] : []), ...(link.to === room ? [way('<', link.from)] : [])].filter(({ next }) => out.has(next));
}

/// The time from each room to its nearest exit without queues; rooms that have none are missing.
function timesOut(rooms: readonly Room[], links: readonly Link[]): Map<string, number> {
  const at = new Map<string, Link[]>();
  for (const link of links) for (const room of [link.from, link.to]) at.set(room, [...(at.get(room) ?? []), link]);
  const found = new Map<string, number>();
  const open = new Map(rooms.filter(({ exit }) => exit).map(({ id }) => [id, 0]));
  while (open.size) {
    const [room, time] = [...open].reduce((best, each) => (each[1] < best[1] ? each : best));
    open.delete(room);
    found.set(room, time);
    for (const { from, to, length, v, rate } of at.get(room) ?? []) {
      const other = from === room ? to : from;
      const longer = time + length / v + 1 / rate;
      if (!found.has(other) && longer < (open.get(other) ?? Infinity)) open.set(other, longer);
    }
  }
  return found;
}
