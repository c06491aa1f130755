/// What a placed element sits on: a floor, a roof, a ceiling, a wall or a reference plane. The element keeps its host's GlobalId and its own
/// place relative to it.

import { angleOf, centroidOf, distance, inPolygon, turned, type Point } from '../../base/plane';
import type { FamilyRecipe } from '../../engines/family';
import { cornersOfRef, readRefPlanes, REF_PSET } from '../edit/workplane/plane-records';
import { hostsOf } from '../floors/hosts';
import { apply, invert } from '../ifc/geometry/math';
import { surfaceForWall, surfaceOf as surfaceOfBuilding, type SurfaceCache } from '../walls/shapes/surfaces';
import { facesAt } from '../walls/taper';
import type { WallPlan } from '../walls/wall';
import { wallGeom, wallMap } from '../walls/wall-geometry';
import { readWalls } from '../walls/wall-model';
import type { Row } from '../write/line-writer';
import { inUse, ownSet } from '../write/own-sets';
import type { ModelWriter } from '../write/writer';

export const HOST_PSET = 'Orvane_FamilyHost';
export const HOST_MODES = ['level', 'face', 'vertical', 'free'] as const;
export type HostMode = (typeof HOST_MODES)[number];
export const HOST_KINDS = ['floor', 'roof', 'ceiling', 'wall', 'reference'] as const;
export type HostKind = (typeof HOST_KINDS)[number];

/// Lengths in mm, angles in degrees, heights above the storey, places in its plan.
export interface HostSurface {
  guid: string;
  kind: HostKind;
  origin: Point;
  angle: number;
  height: (p: Point) => number | null; // null beside it
  wall?: WallPlan; // of what is upright
}

/// Where an element lies on its host: along and across it, above it, and how far it is turned.
export interface HostPlace {
  u: number;
  v: number;
  dz: number;
  rot: number;
}

export interface HostRecord {
  mode: HostMode;
  kind: HostKind;
  host: string; // GlobalId
  local: HostPlace;
  seat?: readonly number[]; // of a wall: its ends and its thickness when the element was put there
}

export interface Resolved {
  x: number;
  y: number;
  z: number;
  rot: number;
  mode: HostMode;
  record: HostRecord | null; // null where nothing holds it
}

/// What a storey offers to sit on.
export function storeyScene(w: ModelWriter, storey: number, cache: SurfaceCache = {}): HostSurface[] {
  const surfaces = hostsOf(w).flatMap(({ guid }): HostSurface[] => {
    const surface = surfaceOfBuilding(w, guid, cache);
    if (!surface) return [];
    // lamps hang from the underside of a ceiling, everything else stands on top
    const { z, polys } = surfaceForWall(w, { storey, baseOffset: 0 }, surface, surface.kind === 'ceiling' ? 'top' : 'base');
    return [{ guid, kind: surface.kind, origin: centroidOf(polys[0] ?? [[0, 0]]), angle: 0, height: z }];
  });
  return [...surfaces, ...wallScene(w, storey)];
}

/// A storey's reference planes. An upright one holds things as a wall without thickness does.
function referenceScene(w: ModelWriter, storey: number): HostSurface[] {
  const back = inUse(w, REF_PSET) ? invert(w.storeyWorld(storey)) : null;
  if (!back) return [];
  return readRefPlanes(w).flatMap((plane): HostSurface[] => {
    const corners = plane.storey === storey ? cornersOfRef(plane).map((p) => apply(back, ...(p as [number, number, number]))) : [];
    const [a, b, , d] = corners.map(([x, y]): Point => [x, y]);
    if (!a) return [];
    const [base, top] = [Math.min(...corners.map(([, , z]) => z)), Math.max(...corners.map(([, , z]) => z))];
    const { guid } = plane;
    if (distance(a, d) < SAME) return [{ guid, kind: 'reference', origin: a, angle: degrees(angleOf([b[0] - a[0], b[1] - a[1]])), height: () => base, wall: { a, b, t: 0 } }];
    const outline = corners.map(([x, y]): Point => [x, y]);
    return top - base < SAME ? [{ guid, kind: 'reference', origin: centroidOf(outline), angle: 0, height: (p) => (inPolygon(outline, p) ? base : null) }] : [];
  });
}
const SAME = 1; // mm

/// Its walls, and its reference planes.
export const wallScene = (w: ModelWriter, storey: number): HostSurface[] => [
  ...readWalls(w, storey).map((wall): HostSurface => {
    const d: Point = [wall.b[0] - wall.a[0], wall.b[1] - wall.a[1]];
    return { guid: wall.guid, kind: 'wall', origin: wall.a, angle: degrees(angleOf(d)), height: () => wall.baseOffset, wall };
  }),
  ...referenceScene(w, storey),
];

export const seatOf = ({ a, b, t }: Pick<WallPlan, 'a' | 'b' | 't'>): number[] => [...a, ...b, t].map((mm) => Math.round(mm * 100) / 100 || 0);

export const surfaceOf = (scene: readonly HostSurface[], guid: string): HostSurface | null => scene.find((surface) => surface.guid === guid) ?? null;

const degrees = (angle: number) => (angle * 180) / Math.PI;
const REACH = 1000; // mm from a wall, within which an element goes to it
const FAR = 2500; // mm above or below the wanted height, beyond which a surface belongs to another storey

export interface ResolveOptions {
  host?: string; // only this one
  prefer?: HostKind;
  height?: number;
  turn?: number;
}

/// Finds what holds an element at a point: the surface there that lies nearest to its height, or the nearest wall.
export function resolveHost(scene: readonly HostSurface[], p: Point, mode: HostMode, { host = '', prefer, height = 0, turn = 0 }: ResolveOptions = {}): Resolved {
  const free: Resolved = { x: p[0], y: p[1], z: height, rot: turn, mode, record: null };
  const all = host ? scene.filter(({ guid }) => guid === host) : scene;
  if (mode === 'level' || mode === 'free') return free;
  if (mode === 'vertical') return onWall(all, p, free) ?? free;

  const found = all.flatMap((surface) => {
    const z = surface.wall ? null : surface.height(p);
    return z === null || (!host && Math.abs(z - height) > FAR + (prefer === 'ceiling' ? FAR : 0)) ? [] : [{ surface, z }];
  });
  const liked = found.filter(({ surface }) => surface.kind === prefer);
  const [best] = (liked.length ? liked : found.filter(({ surface }) => surface.kind !== 'ceiling')).sort((a, b) => Math.abs(a.z - height) - Math.abs(b.z - height));
  return best ? held(best.surface, { ...free, z: best.z }) : free;
}

/// With its back to the face that the point is nearest to.
function onWall(scene: readonly HostSurface[], p: Point, free: Resolved): Resolved | null {
  let best: { surface: HostSurface; at: Point; rot: number; away: number } | null = null;
  for (const surface of scene) {
    const { wall } = surface;
    if (!wall) continue;
    const [s, y] = wallMap(wall).toL(p);
    const { yl, yr } = facesAt(wall, s);
    const left = y > (yl + yr) / 2;
    const g = wallGeom(wall);
    const station = Math.min(g.L, Math.max(0, s));
    const away = Math.hypot(s - station, left ? y - yl : yr - y);
    if (away > REACH || (best && away >= best.away)) continue;
    // its front looks towards +y
    const rot = degrees(angleOf(g.tan(station))) + (left ? 0 : 180);
    best = { surface, at: g.at(station, left ? yl : yr), rot: ((rot % 360) + 360) % 360, away };
  }
  return best && held(best.surface, { ...free, x: best.at[0], y: best.at[1], rot: best.rot });
}

function held(surface: HostSurface, place: Resolved): Resolved {
  const { origin, angle, guid, kind, wall } = surface;
  const [u, v] = turned([place.x - origin[0], place.y - origin[1]], (-angle * Math.PI) / 180);
  const dz = place.z - (surface.height([place.x, place.y]) ?? place.z);
  return { ...place, record: { mode: place.mode, kind, host: guid, local: { u, v, dz, rot: place.rot - angle }, ...(wall && { seat: seatOf(wall) }) } };
}

// The record

export function writeHost(w: ModelWriter, id: number, record: HostRecord | null): boolean {
  if (!record) return dropHost(w, id), false;
  const { mode, kind, host, local, seat } = record;
  // three decimals in a file in metres are a millimetre: too few for what must come back to its place
  const length = (mm: number) => w.round(w.u(mm), w.unitMm > 100 ? 6 : 3);
  const rows: Row[] = [
    ['Mode', 'IFCLABEL', mode],
    ['Kind', 'IFCLABEL', kind],
    ['Host', 'IFCIDENTIFIER', host],
    ['U', 'IFCLENGTHMEASURE', length(local.u)],
    ['V', 'IFCLENGTHMEASURE', length(local.v)],
    ['Dz', 'IFCLENGTHMEASURE', length(local.dz)],
    ['DRot', 'IFCPLANEANGLEMEASURE', w.round(local.rot, 3)],
    ...(seat ? [['Seat', 'IFCTEXT', seat.join(' ')] as Row] : []),
  ];
  w.upsertPset(id, HOST_PSET, rows);
  return true;
}

export function readHost(w: ModelWriter, id: number): HostRecord | null {
  const set = ownSet(w, id, HOST_PSET);
  const kind = set && HOST_KINDS.find((each) => each === set.text('Kind'));
  if (!kind) return null;
  const mode = HOST_MODES.find((each) => each === set.text('Mode')) ?? 'face';
  const seat = set.text('Seat').split(' ').map(Number);
  return { mode, kind, host: set.text('Host'), ...(seat.length === 5 && seat.every(Number.isFinite) ? { seat } : {}), local: { u: set.length('U', 0), v: set.length('V', 0), dz: set.length('Dz', 0), rot: set.number('DRot', 0) } };
}

export const dropHost = (w: ModelWriter, id: number): void => w.dropPset(id, HOST_PSET);

// Categories

export interface FamilyCategory {
  key: string; // its name stands under "fam.cat." and the key
  kind: FamilyRecipe['kind'];
  hosting: 'wall' | HostMode;
  prefer?: HostKind;
  height?: number; // mm, at which it is mounted
  ifc: readonly [cls: string, predefined?: string];
}

export const CATEGORIES: readonly FamilyCategory[] = [
  { key: 'door', kind: 'door', hosting: 'wall', ifc: ['IfcDoor', 'DOOR'] },
  { key: 'window', kind: 'window', hosting: 'wall', ifc: ['IfcWindow', 'WINDOW'] },
  { key: 'furniture', kind: 'furniture', hosting: 'face', prefer: 'floor', ifc: ['IfcFurniture'] },
  { key: 'storage', kind: 'furniture', hosting: 'face', prefer: 'floor', ifc: ['IfcFurniture', 'SHELF'] },
  { key: 'wallpiece', kind: 'furniture', hosting: 'vertical', height: 1000, ifc: ['IfcFurniture'] },
  { key: 'sanitary', kind: 'fixture', hosting: 'face', prefer: 'floor', ifc: ['IfcSanitaryTerminal'] },
  { key: 'light', kind: 'fixture', hosting: 'face', prefer: 'ceiling', height: 2500, ifc: ['IfcLightFixture'] },
  { key: 'appliance', kind: 'fixture', hosting: 'face', prefer: 'floor', ifc: ['IfcElectricAppliance'] },
  { key: 'stair', kind: 'generic', hosting: 'level', ifc: ['IfcStair'] },
  { key: 'generic', kind: 'generic', hosting: 'face', prefer: 'floor', ifc: ['IfcBuildingElementProxy'] },
];

export const isCategory = (key: unknown): boolean => CATEGORIES.some((category) => category.key === key);
export const categoryOf = (key: string): FamilyCategory | undefined => CATEGORIES.find((category) => category.key === key);
export const categoryFor = ({ category, kind, host }: Pick<FamilyRecipe, 'category' | 'kind' | 'host'>): FamilyCategory =>
  categoryOf(category ?? '') ?? CATEGORIES.find((each) => each.kind === kind && (each.hosting === 'wall') === (host === 'wall')) ?? CATEGORIES.at(-1)!;
export const categoryKeyOf = (family: Pick<FamilyRecipe, 'category' | 'kind' | 'host'>): string => categoryFor(family).key;
export const hostingOf = (family: Pick<FamilyRecipe, 'category' | 'kind' | 'host'>): 'wall' | HostMode => (family.host === 'wall' ? 'wall' : categoryFor(family).hosting);
/// The category in which elements of a class are looked for.
export const categoryOfClass = (cls: string): string => CATEGORIES.find(({ ifc: [own] }) => own === cls)?.key ?? (cls === 'IfcFurnishingElement' ? 'furniture' : 'generic');
