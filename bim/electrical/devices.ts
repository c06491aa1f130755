/// Electrical devices: sockets, switches, lights, boards. One on a wall sits on one face of it, at a distance along it,
/// and goes where the wall goes; the others stand at a point. Place, turn and height are those of the element's own
/// placement, the rest stands in a property set.

import { along, direction, distance, dot, inPolygon, left, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { isMetric } from '../core/units';
import { hostsOf } from '../floors/hosts';
import { ofStorey, steps } from '../model/following';
import { readLevels } from '../model/levels';
import { pinGuard } from '../model/pins';
import { planMap } from '../model/storey-frames';
import { roundInches } from '../plan/tools/first-lengths';
import { readWalls } from '../walls/wall-model';
import { wallsNoted } from '../walls/walls-before';
import { addElement, storeyId } from '../write/elements';
import { kept } from '../write/kept';
import { op, type OpResult, type Operation } from '../write/operation';
import { fieldRows, identifier, inUse, label, length, ownSet, readFields, real, text } from '../write/own-sets';
import { readingOf } from '../write/readings';
import type { ModelWriter } from '../write/writer';
import { typeOfKind, wordFor } from './device-bodies';
import { DEVICES, isKind, isSwitch, kindOf, letterOf, type Kind } from './device-kinds';
import { REACH, spotOn, wallSpot, type HostWall, type WallSpot } from '../walls/wall-spot';

export const ELEC_PSET = 'Orvane_Electrical';

const FIELDS = {
  kind: identifier('Kind'),
  circuit: label('Circuit'),
  load: real('Load', 0), // W
  wall: identifier('Wall'), // GlobalId; empty for one that stands free
  side: { ...real('Side', 1), type: 'IFCINTEGER' }, // 1 for the wall's left face, -1 for the right one
  offset: length('Offset', 0), // along the wall's axis
  link: text('Link'), // the linked model whose wall it is
  controls: text('Controls'), // GlobalIds of the lights that a switch controls
};

export interface Device {
  id: number;
  guid: string;
  storey: number;
  level: string; // GlobalId of the storey
  kind: Kind;
  tag: string;
  name: string;
  circuit: string;
  load: number; // W
  height: number; // mm above the level
  at: Point;
  angle: number; // radians; the way out of the wall
  wall: string;
  side: 1 | -1;
  offset: number;
  link: string;
  controls: string[];
}

export const CLASSES = [...new Set(Object.values(DEVICES).flatMap(({ occ }) => [...occ]))];
const TAG_LENGTH = 20;

// Reading

const readDevice = kept<Omit<Device, 'storey' | 'level'> | null>(
  (w, id) => {
    const set = ownSet(w, id, ELEC_PSET);
    const placement = w.read.r(id, 'ObjectPlacement');
    const storey = w.storeyOf().get(id);
    if (!set || placement === undefined || storey === undefined) return null;
    const { kind, side, controls, ...fields } = readFields(set, FIELDS);
    if (!isKind(kind)) return null;
    const base = w.read.r(storey, 'ObjectPlacement');
    const m = w.relMatrix(base ?? placement, placement);
    const word = (attribute: string) => w.read.str(w.read.a(id, attribute)) ?? '';
    const [at, height] = [[w.round(m[12], 4), w.round(m[13], 4)] as Point, w.round(m[14], 4)];
    return { ...fields, id, guid: word('GlobalId'), kind, tag: word('Tag'), name: word('Name'), height, at, angle: Math.atan2(m[1], m[0]), side: side < 0 ? -1 : 1, controls: controls.split(',').filter(Boolean) };
  },
  (w, id) => {
    const set = w.defs(id).findLast(({ def }) => w.psetName(def) === ELEC_PSET);
    const placement = w.read.r(id, 'ObjectPlacement');
    return set && placement !== undefined ? readingOf(w, [set.def, placement], 3, [id, set.rel]) : null;
  },
);

/// The devices with their storeys, which are the same objects as long as nothing in them changes.
const placed = new WeakMap<object, Device>();

export function readDevices(w: ModelWriter, storey: number | null = null): Device[] {
  if (!inUse(w, ELEC_PSET)) return [];
  const storeys = w.storeyOf();
  return CLASSES.flatMap((className) => w.index.ofType(className)).sort((a, b) => a - b).flatMap((id) => {
    const on = storeys.get(id);
    if (on === undefined || (storey !== null && on !== storey)) return [];
    const device = readDevice(w, id);
    if (!device) return [];
    const level = w.guidOf(on) ?? '';
    let whole = placed.get(device);
    if (!whole || whole.storey !== on || whole.level !== level) placed.set(device, (whole = { ...device, storey: on, level }));
    return [whole];
  });
}

const find = (w: ModelWriter, guid: string): Device => readDevices(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');

// Writing

function writeDevice(w: ModelWriter, device: Device): void {
  const { id, at, angle, height, controls } = device;
  const placement = w.read.r(id, 'ObjectPlacement');
  const now = readDevice(w, id);
  const still = now && distance(now.at, at) < 1e-3 && Math.abs(now.height - height) < 1e-3 && Math.abs(Math.sin((now.angle - angle) / 2)) < 1e-7;
  if (placement !== undefined && !still) w.movePlacement(placement, at[0], at[1], height, (angle * 180) / Math.PI);
  w.upsertPset(id, ELEC_PSET, fieldRows(w, FIELDS, { ...device, controls: controls.join(',') }));
}

export interface DeviceSpec {
  level: string; // GlobalId
  kind: Kind;
  units?: string;
  circuit?: string;
  height?: number;
  load?: number;
  tag?: string;
  at: Point;
  angle?: number; // radians
  wall?: string;
  side?: 1 | -1;
  offset?: number;
  link?: string; // of whose model the wall is, when it is none of this one's
  guid?: string;
}

/// The height of a kind's middle above the floor, as the trade of the units has it.
export const usualHeight = (kind: Kind, units: string): number => (isMetric(units) ? kindOf(kind).height : roundInches(kindOf(kind).height));

/// The underside of what lies over a point of a storey's plan, above its floor.
export function overhead(w: ModelWriter, storey: number, at: Point): number {
  const levels = readLevels(w);
  const level = levels.find(({ id }) => id === storey);
  if (!level) return 0;
  const heights = hostsOf(w, levels).flatMap(({ kind, z0, storey: on, outline: { poly, holes } }) => {
    const z = z0 - level.elevation;
    if (kind === 'roof' || z < 1500 || z > level.height + 1000) return [];
    const p = planMap(w, storey, on)(at);
    return inPolygon(poly, p) && !holes.some((hole) => inPolygon(hole, p)) ? [z] : [];
  });
  return Math.min(level.height, ...heights);
}

export function placeDeviceIn(w: ModelWriter, spec: DeviceSpec): Device {
  const { level, units = 'mm', at, angle = Math.PI / 2, guid } = spec;
  const kind = isKind(spec.kind) ? spec.kind : refuse('model.err.gone');
  const { mount, load, occ } = kindOf(kind);
  const storey = storeyId(w, level);
  const onWall = mount === 'wall' && !!spec.wall;
  const height = spec.height ?? (mount === 'ceiling' ? overhead(w, storey, at) : usualHeight(kind, units));
  const className = occ.find((each) => w.file.schema.entity(each)) ?? 'IFCBUILDINGELEMENTPROXY';
  const name = t(`res.el.kind.${kind}`);
  const tag = spec.tag?.trim().slice(0, TAG_LENGTH) || nextTag(w, kind);
  const made = addElement(w, { className, storey, guid, name, objectType: name, tag, predefined: wordFor(w, className, kind), at, z: height, angle: (angle * 180) / Math.PI });
  const type = typeOfKind(w, kind);
  w.relateType(made.id, type);
  const shape = w.shapeFor(type);
  if (shape !== null) w.write({ ...w.touch(made.id), Representation: w.H(shape) });
  const device: Device = {
    ...made, storey, level, kind, tag, name, height, at, angle,
    circuit: (spec.circuit ?? '').trim().slice(0, TAG_LENGTH),
    load: spec.load ?? load,
    wall: onWall ? spec.wall! : '',
    side: spec.side ?? 1,
    offset: spec.offset ?? 0,
    link: onWall ? (spec.link ?? '') : '',
    controls: [],
  };
  w.upsertPset(made.id, ELEC_PSET, fieldRows(w, FIELDS, { ...device, controls: '' }));
  return device;
}

/// The next free tag of a kind: its letter and a number.
function nextTag(w: ModelWriter, kind: Kind): string {
  const letter = letterOf(kind);
  const numbers = readDevices(w).flatMap(({ tag }) => (tag.startsWith(letter) && /^\d{1,6}$/.test(tag.slice(letter.length)) ? [Number(tag.slice(letter.length))] : []));
  return `${letter}${Math.max(0, ...numbers) + 1}`;
}

export const placeDevices = (specs: readonly DeviceSpec[]): Operation<OpResult> =>
  op((w) => {
    const ids = specs.map((spec) => placeDeviceIn(w, spec).id);
    return { id: ids[0] ?? null, ids };
  });

export const placeDevice = (spec: DeviceSpec): Operation<OpResult> => placeDevices([spec]);

export interface DeviceChanges {
  tag?: string;
  circuit?: string;
  load?: number;
  height?: number;
  at?: Point;
  linked?: readonly LinkedWall[]; // walls of other models at the level, on which it may land
  angle?: number; // radians
  controls?: readonly string[];
}

export function changeDeviceIn(w: ModelWriter, guid: string, { tag, at, linked = [], controls, circuit, load, height, angle }: DeviceChanges): Device {
  const old = find(w, guid);
  pinGuard(w, old.id);
  const next: Device = {
    ...old,
    ...(circuit !== undefined && { circuit: circuit.trim().slice(0, TAG_LENGTH) }),
    ...(load !== undefined && load >= 0 && { load }),
    ...(height !== undefined && Number.isFinite(height) && { height }),
    ...(angle !== undefined && !old.wall && { angle }),
    ...(controls && isSwitch(old.kind) && { controls: [...new Set(controls)] }),
    ...(at && (old.wall ? landing(w, old, at, linked) : { at })),
  };
  const mark = tag?.trim().slice(0, TAG_LENGTH);
  if (mark && mark !== old.tag) {
    if (readDevices(w).some((each) => each.tag === mark)) refuse('res.err.eltag', { tag: mark });
    w.write({ ...w.touch(old.id), Tag: w.L(mark) });
  }
  writeDevice(w, next);
  return next;
}

export const changeDevice = (guid: string, changes: DeviceChanges): Operation<OpResult> =>
  op((w) => {
    const { id } = changeDeviceIn(w, guid, changes);
    return { id, ids: [id] };
  });

/// Where a device comes to sit that is taken to a point.
function landing(w: ModelWriter, { storey }: Device, p: Point, linked: readonly LinkedWall[] = []): Pick<Device, 'wall' | 'side' | 'offset' | 'at' | 'angle' | 'link'> {
  const { dist: _, ...spot } = hostSpot(readWalls(w, storey), linked, p) ?? refuse('res.err.elwall');
  return spot;
}

/// A wall of a linked model, in the plan of the storey that asks for it.
export interface LinkedWall extends HostWall {
  link: string; // the link's id
}

/// The nearest wall face of this model or of a linked one; of two as near it is this model's.
export function hostSpot(own: readonly HostWall[], linked: readonly LinkedWall[], p: Point, reach = REACH): (WallSpot & { link: string }) | null {
  const [here, there] = [wallSpot(own, p, reach), wallSpot(linked, p, reach)];
  if (here && (!there || here.dist <= there.dist)) return { ...here, link: '' };
  return there && { ...there, link: linked.find(({ guid }) => guid === there.wall)!.link };
}

/// Moves a device like a click of its tool: one on a wall slides along it or goes to another one.
export function moveDeviceIn(w: ModelWriter, device: Device, dx: number, dy: number): void {
  if (device.link) {
    // this model doesn't know how long the other one's wall is
    const u = left(direction(device.angle));
    const by = dot([dx, dy], u);
    return writeDevice(w, { ...device, at: along(device.at, u, by), offset: device.offset - by * device.side });
  }
  const at: Point = [device.at[0] + dx, device.at[1] + dy];
  writeDevice(w, { ...device, ...(device.wall ? landing(w, device, at) : { at }) });
}

/// Adds a light to those that a switch controls, or takes it out.
export const linkLight = (switchGuid: string, light: string): Operation<OpResult> =>
  op((w) => {
    const { controls } = find(w, switchGuid);
    const { id } = changeDeviceIn(w, switchGuid, { controls: controls.includes(light) ? controls.filter((guid) => guid !== light) : [...controls, light] });
    return { id, ids: [id] };
  });

/// What hangs on devices puts its part here; it is asked before they go.
export const atRemoval: ((w: ModelWriter, gone: readonly Device[]) => void)[] = [];

/// Switches that stay forget the lights that go.
export function removeDevicesIn(w: ModelWriter, guids: readonly string[]): void {
  const wanted = new Set(guids);
  const all = readDevices(w);
  const gone = all.filter(({ guid }) => wanted.has(guid));
  for (const { id } of gone) pinGuard(w, id);
  for (const device of all) {
    if (wanted.has(device.guid) || !device.controls.some((guid) => wanted.has(guid))) continue;
    w.upsertPset(device.id, ELEC_PSET, [['Controls', 'IFCTEXT', device.controls.filter((guid) => !wanted.has(guid)).join(',')]]);
  }
  if (!gone.length) return;
  for (const follow of atRemoval) follow(w, gone);
  w.dropProduct(gone.map(({ id }) => id));
}

export const removeDevices = (guids: readonly string[]): Operation<OpResult> =>
  op((w) => {
    removeDevicesIn(w, guids);
    return { id: null, ids: [] };
  });

// Motions

export interface DeviceMotion {
  pt: (p: Point) => Point;
  ang: (degrees: number) => number;
}

const turned = (angle: number, ang: DeviceMotion['ang']): number => (ang((angle * 180) / Math.PI) * Math.PI) / 180;

/// Takes a free device through a motion of the plan. One on a wall goes only where a wall is.
export function xformDeviceIn(w: ModelWriter, device: Device, { pt, ang }: DeviceMotion): void {
  const at = pt(device.at);
  if (!device.wall) return writeDevice(w, { ...device, at, angle: turned(device.angle, ang) });
  const by = [at[0] - device.at[0], at[1] - device.at[1]] as const;
  if (Math.abs(ang(0)) < 1e-9) return moveDeviceIn(w, device, ...by);
  const spot = wallSpot(readWalls(w, device.storey), at, 1) ?? refuse('model.xform.err.walldevice');
  return writeDevice(w, { ...device, ...spot });
}

/// The devices on walls that went through a motion go along; a mirror takes them to the other face. It gives their lines.
export function xformWallDevicesIn(w: ModelWriter, walls: ReadonlySet<string>, { flip, k }: { flip: boolean; k: number }): number[] {
  const own = readDevices(w).filter(({ wall, link }) => !link && walls.has(wall));
  if (!own.length) return [];
  const now = new Map(readWalls(w).map((wall) => [wall.guid, wall]));
  for (const device of own) {
    const wall = now.get(device.wall);
    if (!wall) continue;
    const side = flip ? (device.side < 0 ? 1 : -1) : device.side;
    writeDevice(w, { ...device, side, ...spotOn(wall, device.offset * k, side) });
  }
  return own.map(({ id }) => id);
}

// Following walls

const STILL = 0.5; // mm

/// Puts the devices of a storey back on their walls. A wall that got longer or shorter leaves what sits on it in its
/// place, as far as it still reaches there; where it was cut in two, the other piece takes over. A device whose wall
/// was deleted goes with it.
export function syncElectrical(w: ModelWriter, storey: number): number {
  const devices = readDevices(w, storey).filter(({ wall, link }) => wall && !link);
  if (!devices.length) return 0;
  const walls = readWalls(w, storey);
  const now = new Map(walls.map((wall) => [wall.guid, wall]));
  const before = new Map((wallsNoted(w, storey) ?? []).map((wall) => [wall.guid, wall]));
  const gone: string[] = [];
  let count = 0;
  for (const device of devices) {
    const wall = now.get(device.wall);
    const old = before.get(device.wall);
    const resized = !wall || (old && Math.abs(old.len - wall.len) > STILL);
    if (!wall && w.productByGuid(device.wall) !== null) continue; // on another storey now
    const facing = direction(device.angle);
    const here = resized ? wallSpot(wall ? [wall] : [], device.at, STILL) ?? wallSpot(walls, device.at, STILL) : null;
    const stays = here && facing[0] * Math.cos(here.angle) + facing[1] * Math.sin(here.angle) > 0.99 && distance(here.at, device.at) < STILL;
    if (!wall && !stays) {
      gone.push(device.guid);
      continue;
    }
    const spot: Partial<WallSpot> & { at: Point; offset: number; angle: number } = stays ? here : spotOn(wall!, device.offset, device.side);
    const same = distance(spot.at, device.at) < STILL && (spot.wall ?? device.wall) === device.wall && (!stays || Math.abs(spot.offset - device.offset) < STILL);
    if (same && Math.abs(Math.sin((spot.angle - device.angle) / 2)) < 1e-4) continue;
    const { dist: _, ...place } = spot;
    writeDevice(w, { ...device, ...place });
    count++;
  }
  if (gone.length) removeDevicesIn(w, gone);
  return count + gone.length;
}

/// The devices on linked walls that are no longer where their wall is, with their places there.
export function offLinked(w: ModelWriter, wallsOf: (storey: number) => readonly LinkedWall[]): Device[] {
  return readDevices(w).filter(({ wall, link }) => wall && link).flatMap((device) => {
    const host = wallsOf(device.storey).find(({ guid, link }) => guid === device.wall && link === device.link);
    const spot = host && spotOn(host, device.offset, device.side);
    return spot && distance(spot.at, device.at) >= STILL ? [{ ...device, ...spot }] : [];
  });
}

/// Takes devices to where their linked walls are now. A wall that is not there leaves its devices where they are.
export const syncLinkedDevices = (wallsOf: (storey: number) => readonly LinkedWall[]): Operation<OpResult> =>
  op((w) => {
    const off = offLinked(w, wallsOf);
    for (const device of off) writeDevice(w, device);
    return { id: null, ids: off.map(({ id }) => id) };
  });

/// Copies come without a tag and get the next free one.
function tagDevices(w: ModelWriter): void {
  for (const { id, kind, tag } of readDevices(w)) if (!tag) w.write({ ...w.touch(id), Tag: w.L(nextTag(w, kind)) });
}

steps.devices = tagDevices;
// before the rooms, which take note of how the walls stand now
ofStorey.unshift((w, storey) => void syncElectrical(w, storey));
