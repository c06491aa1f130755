/// Looks at a building as its designer would: rooms without a way in, bedrooms without a window, openings, stairs and
/// floor edges outside the limits. Plain records in, findings out. Lengths are millimetres, plan points are those of
/// the storey, heights count from the project's zero.

import { arcOf, pointOfArc } from '../../../base/arcs';
import { along, cross, distance, dot, inPolygon, left, mix, nearestOn, segmentDistance, segmentsCross, sub, unit, type Point, type Polygon } from '../../../base/plane';
import { cleanLimits, type LimitField, type LimitValues } from './limits';

export interface DesignRoom {
  guid: string; // empty for a closed space that nobody named
  name: string;
  labels: string[];
  storey: number;
  poly: Polygon;
  holes: readonly Polygon[];
  area: number; // mm²
  walls: string[]; // GlobalIds
  separated: boolean; // open to its neighbour
}

export interface DesignWall {
  guid: string;
  storey: number;
  a: Point;
  b: Point;
  bulge: number;
  len: number;
  t: number;
  external: boolean; // as the model says
  building: number; // line id, 0 for none
  buildingName: string;
  shaped: boolean;
  z0: number;
  z1: number;
}

export interface DesignOpening {
  guid: string;
  name: string;
  wall: string;
  kind: 'door' | 'window' | 'gap';
  offset: number;
  width: number;
  height: number;
  sillAbs: number; // above the storey
  fixed?: boolean; // can't be opened
}

export interface DesignFlight {
  guid: string;
  name: string;
  storey: number;
  ends: { storey: number; p: Point }[];
  walk: { p: Point; z: number }[]; // in the plan of its storey
  parts: ReadonlySet<string>;
  width: number;
  riser?: number; // of stairs
  tread?: number;
  slope?: number; // of ramps for people, run per rise
}

export interface DesignSlab {
  guid: string;
  name: string;
  storey: number;
  poly: Polygon;
  holes: readonly Polygon[];
  z0: number;
  z1: number;
  edge: boolean; // people may stand at its edge
}

export interface DesignInput {
  rooms: DesignRoom[];
  walls: DesignWall[];
  openings: DesignOpening[];
  doorPoints: { storey: number; points: Point[] }[]; // doors that no wall holds
  landings: { storey: number; points: Point[] }[]; // where stairs of other programs begin and end
  stairs: DesignFlight[];
  ramps: DesignFlight[];
  slabs: DesignSlab[];
  guards: { storey: number; points: Point[] }[]; // railings
  levels: { id: number; elevation: number }[];
  columns?: { guid: string; name: string; storey: number; across: number; height: number }[]; // drawn here
  covered?: ReadonlySet<string>; // "GlobalId|topic" that active regulations report already
}

export type Group = 'openings' | 'rooms' | 'stairs' | 'columns' | 'edges' | 'living';
export type Level = 'act' | 'look' | 'ok';

export interface Basis {
  kind: 'clause' | 'method' | 'ours';
  text: string;
  doc?: string;
  clause?: string;
}

export interface Finding {
  id: string; // the same from run to run
  group: Group;
  kind: string;
  level: Level;
  vars: Record<string, string>;
  figures: { id: string; value: number; unit: 'mm' | 'm2' | 'count' | 'ratio' }[];
  guids: string[];
  storey: number;
  limit?: LimitField; // that it was held against
}

export interface DesignResult {
  findings: Finding[];
  counted: Record<'openings' | 'rooms' | 'bedrooms' | 'stairs' | 'ramps' | 'floors', number>;
  skipped: { kind: 'shapedwall'; n: number }[];
}

const GAP = { sill: 50, height: 1800 }; // of an opening without a door that one can go through
const BESIDE = 40; // mm that an opening may lie off the outline of its room
const DOOR_NEAR = 600;

export function runDesignChecks(input: DesignInput, limits: unknown): DesignResult {
  const { values } = cleanLimits(limits);
  const walls = new Map(input.walls.map((wall) => [wall.guid, wall]));
  const outside = new Set(outsideWalls(input).map(({ guid }) => guid));
  const byStorey = hostedBy(input);
  const hosted = input.openings.filter(({ wall }) => walls.has(wall));
  const filled = hosted.filter(({ kind }) => kind !== 'gap');
  const shaped = filled.filter(({ wall }) => walls.get(wall)!.shaped).length;
  const all = [
    ...openingChecks(input, values, walls),
    ...entryChecks(input, walls, outside),
    ...roomChecks(input, values, byStorey),
    ...bedroomChecks(input, byStorey, outside),
    ...stairChecks(input, values, byStorey),
    ...columnChecks(input, values),
    ...edgeChecks(input, values),
  ];
  return {
    findings: [...all.filter(({ level }) => level === 'act'), ...all.filter(({ level }) => level !== 'act')],
    counted: {
      openings: filled.length,
      rooms: input.rooms.filter(({ area }) => area >= values.roomMin * 1e6).length,
      bedrooms: input.rooms.filter(isBedroom).length,
      stairs: input.stairs.length,
      ramps: input.ramps.length,
      floors: input.slabs.filter(({ edge }) => edge).length,
    },
    skipped: shaped ? [{ kind: 'shapedwall', n: shaped }] : [],
  };
}

export const finding = (group: Group, kind: string, key: string, rest: Omit<Finding, 'id' | 'group' | 'kind'>): Finding => ({ id: `${group}.${kind}:${key}`, group, kind, ...rest });

// ---- along walls

const TOUCHES = 5; // mm

/// The point of a wall's line at a distance from its start.
export function wallPoint({ a, b, bulge }: Pick<DesignWall, 'a' | 'b' | 'bulge'>, s: number): Point {
  const arc = arcOf(a, b, bulge);
  return arc ? pointOfArc(arc, arc.a0 + (arc.theta * s) / arc.len) : along(a, unit(sub(b, a)) ?? [1, 0], s);
}

/// How far the walls that meet an end reach along the wall's faces. At a right angle that is half their thickness. One
/// that leaves at an angle θ reaches (t/2 + own t/2 · cos θ) / sin θ, so a bay's obtuse corners leave more room.
export function cornerAt(wall: DesignWall, others: readonly DesignWall[], end: 'a' | 'b'): number {
  const p = wall[end];
  const q = wallPoint(wall, end === 'a' ? Math.min(100, wall.len) : Math.max(0, wall.len - 100));
  const d = unit(sub(q, p));
  if (!d) return 0;
  const reach = (other: DesignWall): number => {
    const way = unit(sub(other.b, other.a));
    const sine = way ? Math.abs(cross(d, way)) : 0;
    if (other === wall || other.storey !== wall.storey || !way || sine < 0.2 || segmentDistance(p, other.a, other.b) > TOUCHES) return 0;
    if (wall.bulge || other.bulge) return other.t / 2;
    // where the other one goes on past the corner, its nearer side counts
    const cosines = [distance(p, other.b) > TOUCHES && dot(d, way), distance(p, other.a) > TOUCHES && -dot(d, way)].filter((each) => each !== false);
    return (other.t / 2 + (wall.t / 2) * Math.max(...cosines)) / sine;
  };
  return Math.max(0, ...others.map(reach));
}

export const ringDistance = (ring: Polygon, p: Point): number => ring.reduce((least, a, i) => Math.min(least, segmentDistance(p, a, ring[(i + 1) % ring.length])), Infinity);
const outlineDistance = ({ poly, holes }: Pick<DesignRoom, 'poly' | 'holes'>, p: Point): number => Math.min(...[poly, ...holes].map((ring) => ringDistance(ring, p)));
export const stands = ({ poly, holes }: Pick<DesignRoom, 'poly' | 'holes'>, p: Point): boolean => inPolygon(poly, p) && !holes.some((hole) => inPolygon(hole, p));

type Hosted = ReadonlyMap<number, readonly { wall: DesignWall; opening: DesignOpening }[]>;

/// The openings of each storey with their walls.
export function hostedBy({ walls, openings }: Pick<DesignInput, 'walls' | 'openings'>): Hosted {
  const byGuid = new Map(walls.map((wall) => [wall.guid, wall]));
  const found = new Map<number, { wall: DesignWall; opening: DesignOpening }[]>();
  for (const opening of openings) {
    const wall = byGuid.get(opening.wall);
    const here = wall && found.get(wall.storey);
    if (here) here.push({ wall, opening });
    else if (wall) found.set(wall.storey, [{ wall, opening }]);
  }
  return found;
}

/// Whether an opening in a wall lies at a room's edge.
function opensTo(room: DesignRoom, wall: DesignWall, { offset, width }: DesignOpening): boolean {
  if (room.walls.length && !room.walls.includes(wall.guid)) return false;
  return [0.25, 0.5, 0.75].some((part) => outlineDistance(room, wallPoint(wall, offset + width * part)) <= wall.t / 2 + BESIDE);
}

/// The openings at a room's edge, each with the point in the middle of it.
export const openingsOf = (room: DesignRoom, input: DesignInput, hosted = hostedBy(input)): { opening: DesignOpening; p: Point }[] =>
  (hosted.get(room.storey) ?? []).flatMap(({ wall, opening }) => (opensTo(room, wall, opening) ? [{ opening, p: wallPoint(wall, opening.offset + opening.width / 2) }] : []));

export const isWayThrough = ({ kind, sillAbs, height }: DesignOpening): boolean => kind === 'door' || (kind === 'gap' && sillAbs <= GAP.sill && height >= GAP.height);

// ---- rooms

export function roomHasWayIn(room: DesignRoom, input: DesignInput, hosted = hostedBy(input)): boolean {
  if (room.separated) return true;
  if (hosted.get(room.storey)?.some(({ wall, opening }) => isWayThrough(opening) && opensTo(room, wall, opening))) return true;
  if (input.doorPoints.some(({ storey, points }) => storey === room.storey && points.some((p) => outlineDistance(room, p) <= DOOR_NEAR))) return true;
  if (input.landings.some(({ storey, points }) => storey === room.storey && points.some((p) => stands(room, p)))) return true;
  return [...input.stairs, ...input.ramps].some(({ ends }) => ends.some(({ storey, p }) => storey === room.storey && stands(room, p)));
}

export const roomKey = ({ storey, poly: [[x, y]] }: DesignRoom): string => `${storey}:${Math.round(x)},${Math.round(y)}`;
const roomFinding = (kind: string, room: DesignRoom): Finding =>
  finding('rooms', kind, roomKey(room), {
    level: 'act',
    vars: { name: room.name },
    figures: [{ id: 'area', value: room.area / 1e6, unit: 'm2' }],
    guids: [room.guid, ...room.walls].filter(Boolean),
    storey: room.storey,
  });

/// Where no opening was made yet, as among foundations or under a roof, nobody is meant to come in.
function roomChecks(input: DesignInput, { roomMin }: LimitValues, hosted: Hosted): Finding[] {
  const used = new Set([...hosted.keys(), ...input.doorPoints.map(({ storey }) => storey)]);
  return input.rooms.filter((room) => room.area >= roomMin * 1e6 && used.has(room.storey) && !roomHasWayIn(room, input, hosted)).map((room) => roomFinding('nodoor', room));
}

/// Walls that the model calls external, and those with a room on one side only.
export function outsideWalls({ walls, rooms }: Pick<DesignInput, 'walls' | 'rooms'>): DesignWall[] {
  const byStorey = new Map<number, DesignRoom[]>();
  for (const room of rooms) byStorey.set(room.storey, [...(byStorey.get(room.storey) ?? []), room]);
  return walls.filter((wall) => {
    if (wall.external) return true;
    const here = byStorey.get(wall.storey);
    if (!(wall.len > 0) || !here) return false;
    const places = wall.len < 600 ? [0.5] : [0.25, 0.5, 0.75];
    const hits = places.filter((part) => {
      const s = wall.len * part;
      const way = unit(sub(wallPoint(wall, Math.min(wall.len, s + 5)), wallPoint(wall, Math.max(0, s - 5))));
      if (!way) return false;
      const sides = [1, -1].map((side) => along(wallPoint(wall, s), left(way), side * (wall.t / 2 + 60)));
      const [one, other] = sides.map((p) => here.some((room) => stands(room, p)));
      return one !== other;
    });
    return hits.length >= Math.min(2, places.length);
  });
}

function entryChecks({ walls, openings, doorPoints }: DesignInput, byGuid: Map<string, DesignWall>, outside: ReadonlySet<string>): Finding[] {
  const buildings = new Map<number, DesignWall[]>();
  for (const wall of walls) buildings.set(wall.building, [...(buildings.get(wall.building) ?? []), wall]);
  const entered = new Set(openings.filter((opening) => outside.has(opening.wall) && isWayThrough(opening)).map(({ wall }) => byGuid.get(wall)?.building));
  return [...buildings].flatMap(([building, own]) => {
    const outer = own.filter(({ guid }) => outside.has(guid));
    const storeys = new Set(own.map(({ storey }) => storey));
    if (!outer.length || entered.has(building) || doorPoints.some(({ storey }) => storeys.has(storey))) return [];
    return [
      finding('openings', 'nodoorin', `b${building}`, {
        level: 'act',
        vars: { name: own[0].buildingName },
        figures: [{ id: 'outsideWalls', value: outer.length, unit: 'count' }],
        guids: outer.slice(0, 12).map(({ guid }) => guid),
        storey: outer[0].storey,
      }),
    ];
  });
}

const NO_BEDROOM = /\b(bath(rooms?|s)?|closet|wic|toilet|wc|en-?suite|hall(way)?|lobby|laundry|garage|corridor)\b/;

export function isBedroomName(...texts: string[]): boolean {
  const text = texts.filter(Boolean).join(' ').toLowerCase();
  if (/\bbed( ?- ?| *)rooms?\b|\bbdrms?\b/.test(text)) return true;
  return /\bmaster\b|\bbr( *-? *\d+)?\b|\bbed *\d+/.test(text) && !NO_BEDROOM.test(text);
}

const isBedroom = ({ labels, name }: DesignRoom): boolean => isBedroomName(...(labels.length ? labels : [name]));

function bedroomChecks({ rooms }: DesignInput, hosted: Hosted, outside: ReadonlySet<string>): Finding[] {
  const lit = (room: DesignRoom) => hosted.get(room.storey)?.some(({ wall, opening }) => opening.kind === 'window' && outside.has(wall.guid) && opensTo(room, wall, opening));
  return rooms.filter((room) => isBedroom(room) && !lit(room)).map((room) => roomFinding('bedwindow', room));
}

// ---- openings

function openingChecks({ walls, openings, levels }: DesignInput, limits: LimitValues, byGuid: Map<string, DesignWall>): Finding[] {
  const found: Finding[] = [];
  const ground = groundOf(levels);
  const inWall = new Map<string, DesignOpening[]>();
  for (const opening of openings) inWall.set(opening.wall, [...(inWall.get(opening.wall) ?? []), opening]);
  const corners = new Map<string, [number, number]>();
  const byStorey = new Map<number, DesignWall[]>();
  for (const wall of walls) byStorey.set(wall.storey, [...(byStorey.get(wall.storey) ?? []), wall]);
  for (const [guid, own] of inWall) {
    const wall = byGuid.get(guid);
    if (!wall || wall.shaped) continue;
    own.sort((a, b) => a.offset - b.offset);
    for (const [at, opening] of own.entries()) {
      const say = (kind: string, level: Level, figure: string, value: number, limit?: LimitField) =>
        found.push(finding('openings', kind, opening.guid, { level, vars: { name: opening.name }, figures: [{ id: figure, value, unit: 'mm' }], guids: [opening.guid, ...(level === 'act' ? [guid] : [])], storey: wall.storey, limit }));
      const { kind, offset, width, height, sillAbs } = opening;
      if (kind === 'door' && width < limits.doorWidth) say('doornarrow', 'look', 'width', width, 'doorWidth');
      if (kind === 'door' && height < limits.doorHeight) say('doorlow', 'look', 'height', height, 'doorHeight');
      const drop = (levels.find(({ id }) => id === wall.storey)?.elevation ?? 0) + sillAbs - ground;
      if (kind === 'window' && !opening.fixed && sillAbs < limits.sillMin && drop - sillAbs > 1000) say('silllow', 'look', 'sill', sillAbs, 'sillMin');
      const next = own.find((other, place) => place > at && other.offset < offset + width - 1 && other.sillAbs < sillAbs + height - 1 && sillAbs < other.sillAbs + other.height - 1);
      if (next) say('overlap', 'act', 'overlap', offset + width - next.offset);
      if (kind === 'gap') continue; // may well reach from wall to wall
      const beside = byStorey.get(wall.storey)!;
      if (!corners.has(guid)) corners.set(guid, [cornerAt(wall, beside, 'a'), cornerAt(wall, beside, 'b')]);
      const [start, end] = corners.get(guid)!;
      const free = Math.min(offset - start, wall.len - end - offset - width);
      if (free < -1) say('incorner', 'act', 'beside', -free);
      else if (free < limits.cornerMin - 1) say('corner', 'look', 'beside', Math.max(0, free), 'cornerMin');
    }
  }
  return found;
}

/// The level that people come in at: the one nearest to the project's zero.
const groundOf = (levels: DesignInput['levels']): number => levels.reduce((best, { elevation }) => (Math.abs(elevation) < Math.abs(best) ? elevation : best), levels[0]?.elevation ?? 0);

// ---- stairs

/// The least room over a flight, with where it is.
export function headroomOf({ walk, parts }: Pick<DesignFlight, 'walk' | 'parts'>, slabs: readonly DesignSlab[]): { slab: DesignSlab; p: Point; room: number } | null {
  let least: { slab: DesignSlab; p: Point; room: number } | null = null;
  for (const { p, z } of walk) {
    for (const slab of slabs) {
      const room = slab.z0 - z;
      if (room > 1 && (!least || room < least.room) && !parts.has(slab.guid) && stands(slab, p)) least = { slab, p, room };
    }
  }
  return least;
}

const BODY = 1500; // mm over a step in which a wall stops one, wherever it begins
const STEPPED_OVER = 100; // mm

/// The first wall that stands across a flight, without a way through it there.
export function wallAcross({ walk }: Pick<DesignFlight, 'walk'>, walls: readonly DesignWall[], hosted: Hosted): DesignWall | null {
  const gaps = [...hosted.values()].flat().filter(({ opening }) => opening.kind !== 'window');
  return walls.find((wall) => {
    const stations = wall.bulge ? Array.from({ length: 17 }, (_, i) => (wall.len * i) / 16) : [0, wall.len];
    const line = stations.map((s) => wallPoint(wall, s));
    return walk.slice(1).some(({ p, z }, i) => {
      if (wall.z0 > z + BODY || wall.z1 < z + STEPPED_OVER) return false;
      return line.slice(1).some((b, k) => {
        const a = line[k];
        if (!segmentsCross(walk[i].p, p, a, b) && segmentDistance(p, a, b) >= wall.t / 2) return false;
        const at = stations[k] + nearestOn(p, a, b) * (stations[k + 1] - stations[k]);
        return !gaps.some(({ wall: host, opening }) => host === wall && at > opening.offset && at < opening.offset + opening.width);
      });
    });
  }) ?? null;
}

function stairChecks({ stairs, ramps, slabs, walls, covered = new Set() }: DesignInput, limits: LimitValues, hosted: Hosted): Finding[] {
  return [...stairs, ...ramps].flatMap((flight) => {
    const over = headroomOf(flight, slabs);
    const across = wallAcross(flight, walls, hosted);
    const checks: [topic: string, value: number | undefined, limit: LimitField, low: boolean][] = [
      ['riser', flight.riser, 'riserMax', false],
      ['tread', flight.tread, 'treadMin', true],
      ['width', flight.width, 'stairWidth', true],
      ['headroom', over?.room, 'headroom', true],
      ['slope', flight.slope, 'rampSlope', true],
    ];
    const blocked = across ? [finding('stairs', 'blocked', flight.guid, { level: 'act', vars: { name: flight.name }, figures: [], guids: [flight.guid, across.guid], storey: flight.storey })] : [];
    return blocked.concat(checks.flatMap(([topic, value, limit, low]) => {
      const bad = value !== undefined && (low ? value < limits[limit] - 0.5 : value > limits[limit] + 0.5);
      if (!bad || covered.has(`${flight.guid}|${topic}`)) return [];
      const guids = [flight.guid, ...(topic === 'headroom' ? [over!.slab.guid] : [])];
      return [finding('stairs', topic, flight.guid, { level: topic === 'headroom' ? 'act' : 'look', vars: { name: flight.name }, figures: [{ id: topic, value, unit: topic === 'slope' ? 'ratio' : 'mm' }], guids, storey: flight.storey, limit })];
    }));
  });
}

const columnChecks = ({ columns = [] }: DesignInput, limits: LimitValues): Finding[] =>
  columns.flatMap(({ guid, name, storey, across, height }) =>
    ([['thin', 'width', across, 'columnAcross'], ['short', 'height', height, 'columnHeight']] as const).flatMap(([kind, id, value, limit]) =>
      value < limits[limit] - 0.5 ? [finding('columns', kind, guid, { level: 'look', vars: { name }, figures: [{ id, value, unit: 'mm' }], guids: [guid], storey, limit })] : [],
    ),
  );

// ---- edges

const STEP = 200; // mm between the places that are looked at
const LONGEST = 400; // mm of edge that may be open, as beside a post

/// Floors whose edge stands open over a drop: no wall and no railing along it.
function edgeChecks({ slabs, walls, guards, levels, stairs, ramps }: DesignInput, { edgeDrop }: LimitValues): Finding[] {
  const ground = groundOf(levels);
  return slabs.flatMap((slab) => {
    const drop = slab.z1 - ground;
    if (!slab.edge || drop <= edgeDrop) return [];
    const beside = walls.filter(({ storey }) => storey === slab.storey);
    const railings = guards.filter(({ storey }) => storey === slab.storey).flatMap(({ points }) => points);
    const ways = [...stairs, ...ramps].flatMap(({ ends, width }) => ends.filter(({ storey }) => storey === slab.storey).map(({ p }) => ({ p, width })));
    // a floor below that reaches further out catches the fall
    const below = slabs.filter((other) => other !== slab && other.z1 < slab.z1 + 1 && slab.z1 - other.z1 <= edgeDrop);
    const guarded = (p: Point, out: Point) =>
      beside.some((wall) => segmentDistance(p, wall.a, wall.b) <= wall.t / 2 + 250 || (wall.bulge && distance(p, wallPoint(wall, wall.len / 2)) <= wall.len / 2)) ||
      railings.some((q) => distance(p, q) <= 400) ||
      ways.some((way) => distance(p, way.p) <= way.width / 2 + 100) ||
      below.some((other) => stands(other, out));
    const turn = Math.sign(slab.poly.reduce((sum, p, i) => sum + cross(p, slab.poly[(i + 1) % slab.poly.length]), 0)) || 1;
    let open = 0;
    for (const [i, a] of slab.poly.entries()) {
      const b = slab.poly[(i + 1) % slab.poly.length];
      const way = unit(sub(b, a));
      if (!way) continue;
      const count = Math.max(1, Math.round(distance(a, b) / STEP));
      for (let k = 0; k < count; k++) {
        const p = mix(a, b, (k + 0.5) / count);
        if (!guarded(p, along(p, left(way), -turn * 150))) open += distance(a, b) / count;
      }
    }
    if (open <= LONGEST) return [];
    return [finding('edges', 'openedge', slab.guid, { level: 'look', vars: { name: slab.name }, figures: [{ id: 'open', value: open, unit: 'mm' }, { id: 'drop', value: drop, unit: 'mm' }], guids: [slab.guid], storey: slab.storey, limit: 'edgeDrop' })];
  });
}
