/// Equipment in the model: pumps, boilers, manifolds, air terminals and the like. Each is one element that keeps its
/// kind and values in a property set; its shape and ports are written from them. Where it stands is told by its
/// placement, so that it is right also when another program has moved it.

import { add, sub, type Vector } from '../../../base/plane-frame';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import type { IfcFile } from '../../ifc/model';
import { addElement, predefinedType, rename, storeyId } from '../../write/elements';
import { baseItem, type LibraryItem } from '../../write/library-item';
import { op } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import { PSETS, turnOf } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import type { PortPlace } from '../runs/layout';
import { connectionsOf, movePorts, portsOfParts, TOUCHING, writePorts, type Joint } from '../runs/ports';
import { joinPorts, otherPorts, regenMep } from '../runs/regen';
import { tieOf } from '../runs/run-ops';
import { readFirst } from '../runs/store';
import { systemKind } from '../runs/systems';
import type { Built, EquipmentPort, Solid } from './built';
import './air';
import './water';
import '../cooling/units';
import '../cooling/branch-kit';
import '../cooling/plant';
import { buildEquipment, EQUIPMENT, equipmentValues, kindOf, type IfcNames, type Values } from './kinds';
import { followPorts, type PortsOf } from './ties';

/**
 * Both elements and their types carry a set of this name, and pieces are found by it, so models
 * written under another name would no longer be read.
 */
export const EQUIPMENT_PSET = 'Orvane_MepEquipment';

/**
 * `values` may be partial and is not yet checked; equipmentValues turns it into the full values of
 * the kind.
 */
export interface EquipmentSpec {
  storey: string; // GlobalId
  kind: string;
  values: Readonly<Record<string, unknown>>;
  x: number; // mm in the storey's plan
  y: number;
  z: number; // mm above the storey
  rot: number; // degrees
  tag?: string;
  name?: string;
  guid?: string;
  portMats?: PortMats;
}

/// What the pipes on a piece's connections are made of, by the connection's name, where somebody chose it.
export type PortMats = Readonly<Record<string, string>>;

/**
 * The list from readEquipment is shared between callers, and builtOf keeps a build for each
 * object, so treat a piece as read-only and change it through changePieces.
 */
export interface Equipment {
  id: number;
  guid: string;
  storey: number | null;
  kind: string;
  values: Values;
  x: number;
  y: number;
  z: number;
  rot: number;
  tag: string;
  name: string;
  portMats: PortMats;
}

/**
 * `at` and `axis` are in the storey's plan here, while `local` keeps the port as the build gave
 * it.
 */
export interface PlacedPort extends EquipmentPort {
  mat?: string;
  local: EquipmentPort;
}

// Reading

const known = new WeakMap<IfcFile, { version: number; all: Equipment[] }>();

export function readEquipment(w: ModelWriter): Equipment[] {
  // These steps run at each call and before the version is compared, so a version they change is
  // seen.
  for (const step of readFirst) step(w);
  const last = known.get(w.file);
  // The same array is given out until the file's version changes.
  if (last?.version === w.file.version) return last.all;
  const ids = new Set(
    w.index.withText('IFCPROPERTYSET', 'Name', EQUIPMENT_PSET).flatMap((set) =>
      w.relationsOf(set, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))),
    ),
  );
  // Sorting by id gives a fixed order whatever order the sets are found in, and a set of ids
  // counts a piece once.
  const all = [...ids].sort((a, b) => a - b).flatMap((id) => readPiece(w, id) ?? []);
  known.set(w.file, { version: w.file.version, all });
  return all;
}

/// A record that somebody changed by hand into something else is left out, never guessed at.
function readPiece(w: ModelWriter, id: number): Equipment | null {
  // hasOwn keeps a kind such as "constructor" from being found on the prototype.
  const set = w.read.is(id, 'IFCELEMENT') ? ownSet(w, id, EQUIPMENT_PSET) : null;
  if (!set || !Object.hasOwn(EQUIPMENT, set.text('Kind'))) return null;
  const kind = set.text('Kind');
  let values: Values;
  try {
    // Both broken JSON and values that the kind refuses end in the catch, so one bad record does
    // not stop the reading of the rest.
    values = equipmentValues(kind, JSON.parse(set.text('Values') || '{}') as Record<string, unknown>);
  } catch {
    return null;
  }
  const storey = w.storeyOfId(id);
  const at = w.read.r(id, 'ObjectPlacement');
  const base = storey === null ? undefined : w.read.r(storey, 'ObjectPlacement');
  // The placement is taken relative to the storey's. If either is missing, the numbers in the
  // property set stand in for it.
  const matrix = at === undefined || base === undefined ? null : w.relMatrix(base, at);
  // The matrix keeps its shift in entries 12 to 14.
  const [x, y, z] = matrix ? matrix.slice(12, 15) : ['X', 'Y', 'Z'].map((name) => set.number(name, 0));
  return { id, guid: w.guidOf(id) ?? '', storey, kind, values, x, y, z, rot: matrix ? turnOf(matrix) : set.number('Rotation', 0), tag: set.text('Tag'), name: w.read.str(w.read.a(id, 'Name')) ?? '', portMats: portMatsOf(set.text('PortMaterials')) };
}

function portMatsOf(text: string): PortMats {
  try {
    const given: unknown = JSON.parse(text || '{}');
    // Entries that are not text, or are empty, count as not chosen. Unreadable text costs the
    // materials but not the piece.
    return typeof given === 'object' && given ? Object.fromEntries(Object.entries(given).filter((pair): pair is [string, string] => typeof pair[1] === 'string' && pair[1] !== '')) : {};
  } catch {
    return {};
  }
}

/// A point or a direction of a piece in its storey's plan.
export function placed({ x, y, z, rot }: Pick<Equipment, 'x' | 'y' | 'z' | 'rot'>, [u, v, up]: Vector, direction = false): Vector {
  const a = (rot * Math.PI) / 180;
  const [c, s] = [Math.cos(a), Math.sin(a)];
  // The turn is about the upright axis, so height is untouched: at 90 degrees 1, 0, 0 becomes 0,
  // 1, 0.
  const turned: Vector = [u * c - v * s, u * s + v * c, up];
  // A direction is turned but not shifted, or a port's axis would grow with its distance from the
  // origin.
  return direction ? turned : add(turned, [x, y, z]);
}

/**
 * Keyed by the object: after a change readEquipment makes new objects, which get a new build, and
 * the old ones can be collected.
 */
const made = new WeakMap<Equipment, Built>();

export function builtOf(eq: Equipment): Built {
  const there = made.get(eq);
  if (there) return there;
  // This throws where the values do not fit together; sizeOf catches that, portsAt passes it on.
  const built = buildEquipment(eq.kind, eq.values);
  made.set(eq, built);
  return built;
}

export const portsAt = (eq: Equipment): PlacedPort[] =>
  builtOf(eq).ports.map((port) => ({ ...port, at: placed(eq, port.at), axis: placed(eq, port.axis, true), local: port, ...(Object.hasOwn(eq.portMats, port.name) && { mat: eq.portMats[port.name] }) }));

export const kindName = (kind: string): string => t(`mep.eq.kind.${kind}`);

export interface ScheduleRow {
  kind: string;
  values: Values;
  w: number;
  d: number;
  h: number;
  ports: number;
  n: number;
  ids: number[];
}

export function equipmentSchedule(w: ModelWriter): ScheduleRow[] {
  const rows = new Map<string, ScheduleRow>();
  for (const eq of readEquipment(w)) {
    // Pieces fall in one row when kind and values have the same JSON text, so the order of the
    // keys in `values` counts.
    const key = `${eq.kind}|${JSON.stringify(eq.values)}`;
    let row = rows.get(key);
    if (!row) {
      const size = sizeOf(eq);
      rows.set(key, (row = { kind: eq.kind, values: eq.values, ...size, n: 0, ids: [] }));
    }
    row.n++;
    row.ids.push(eq.id);
  }
  return [...rows].sort(([a], [b]) => a.localeCompare(b)).map(([, row]) => row);
}

/**
 * A piece whose build is refused still gets its row in the schedule, with zeros for its size.
 */
function sizeOf(eq: Equipment): Pick<ScheduleRow, 'w' | 'd' | 'h' | 'ports'> {
  try {
    const { w, d, h, ports } = builtOf(eq);
    return { w, d, h, ports: ports.length };
  } catch {
    return { w: 0, d: 0, h: 0, ports: 0 };
  }
}

// Writing

const round = (value: number, decimals = 3) => Math.round(value * 10 ** decimals) / 10 ** decimals;

/**
 * The class may depend on the values, so a change of values alone can ask for another class.
 */
export const namesOf = (kind: string, values: Values): IfcNames => {
  const { cls } = kindOf(kind);
  return typeof cls === 'function' ? cls(values) : cls;
};

/// The class of a piece and of its type, with the type's predefined type. One that becomes a manufacturer's product
/// stays what it was.
function classesOf(w: ModelWriter, kind: string, values: Values, id?: number): { occ: string; type: string; predefined: string } {
  // Six names: the first three are for files where w.v4 holds, the last three for the others.
  const [occ, type, predefined, occ2, type2, predefined2] = namesOf(kind, values);
  const own = id === undefined ? '' : (w.file.type(id) ?? '');
  if (kind === 'oem' && own) {
    // Looks for the kind whose class in this schema is the one the element has. Kinds that choose
    // their class by a function are passed over; with no match the names of the product kind are
    // used.
    const as = Object.values(EQUIPMENT).flatMap(({ cls }) => (typeof cls === 'function' ? [] : [cls])).find((names) => own === names[w.v4 ? 0 : 3]);
    if (as) return w.v4 ? { occ: own, type: as[1], predefined: as[2] } : { occ: own, type: as[4], predefined: as[5] };
  }
  return w.v4 ? { occ, type, predefined } : { occ: occ2, type: type2, predefined: predefined2 };
}

const typeKey = (kind: string, values: Values) => `${kind}:${JSON.stringify(values)}`;

/// Pieces of one kind and values share a type.
export function typeFor(w: ModelWriter, kind: string, values: Values, name: string, id?: number): number {
  // The key is what makes types equal, not the name, so the type keeps the name of the piece it
  // was first made for.
  const key = typeKey(kind, values);
  const { type, predefined } = classesOf(w, kind, values, id);
  // Types of the right class without our set, or with another key, are passed over.
  const there = w.index.ofType(type).find((each) => ownSet(w, each, EQUIPMENT_PSET)?.text('Key') === key);
  if (there !== undefined) return there;
  const line = w.makeNamed(type, {
    GlobalId: w.guid(),
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name),
    Description: w.X(kind === 'oem' ? null : 'Generic equipment, sized by typed values (Orvane).'),
    PredefinedType: predefinedType(w, type, predefined),
  });
  // The key is stored with the type, because the next piece of these values finds it by that.
  w.relate(line, w.pset(EQUIPMENT_PSET, [['Key', 'IFCTEXT', key], ['Kind', 'IFCLABEL', kind]]));
  return line;
}

export function dropUnusedTypes(w: ModelWriter): void {
  // Starts from our own property sets, so types that do not use one are left alone.
  const types = w.index.withText('IFCPROPERTYSET', 'Name', EQUIPMENT_PSET).flatMap((set) => w.index.users(set)).filter((id) => w.read.is(id, 'IFCTYPEOBJECT'));
  // A type may keep a relation that has run empty, so the members are counted and not the
  // relations.
  const unused = [...new Set(types)].filter((id) => !w.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatingType').some((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')).length));
  if (unused.length) w.dropProduct(unused);
}

function solidItem(w: ModelWriter, solid: Solid): number {
  if (solid.t === 'box') return w.box(...(solid.a as [number, number, number]), ...(solid.b as [number, number, number]));
  const { p0, p1, r } = solid;
  const d: Vector = [p1[0] - p0[0], p1[1] - p0[1], p1[2] - p0[2]];
  const long = Math.hypot(...d);
  const axis: Vector = [d[0] / long, d[1] / long, d[2] / long];
  // The circle lies about its own origin and is extruded from p0 along the axis for the whole
  // length.
  const place = w.H(w.make('IFCAXIS2PLACEMENT2D', w.H(w.point2(0, 0)), null));
  const profile = w.make('IFCCIRCLEPROFILEDEF', w.E('AREA'), null, place, w.round(w.u(r)));
  // The same choice as in edgesOf: an axis near upright takes x as its reference, since the other
  // vector would shrink to nothing there.
  return w.extrudeAt(profile, w.axisFrame(p0, axis, Math.abs(axis[2]) > 0.9 ? [1, 0, 0] : [-axis[1], axis[0], 0]), long);
}

const GREY = [0.62, 0.64, 0.68] as const;

export function writeBody(w: ModelWriter, id: number, built: Built): void {
  // A mesh takes the place of the solids altogether.
  const { type, items } = built.mesh ? w.bodyItems({ type: 'mesh', ...built.mesh }) : { type: 'SweptSolid', items: built.solids.map((solid) => solidItem(w, solid)) };
  const lines = w.footprintItems(built.plan);
  // The footprint is left out when the plan has no lines, so no empty representation is written.
  w.setShape(id, [w.rep('body', 'Body', type, items), ...(lines.length ? [w.rep('foot', 'FootPrint', 'GeometricCurveSet', lines)] : [])]);
  const style = w.surfaceStyle('Orvane MEP equipment', GREY);
  for (const item of items) w.styleItem(item, style);
}

/// Names a manufacturer's product by its maker and model.
export const productOf = { read: (_values: Values): { maker: string; model: string } | null => null };

function itemOf(kind: string, values: Values, name: string, { w, d, h }: Built): LibraryItem {
  // Maker and model are asked for products alone; sizes are rounded to thousandths of a
  // millimetre.
  const item = baseItem(name);
  const product = kind === 'oem' ? productOf.read(values) : null;
  return { ...item, ...(product && { maker: product.maker, model: product.model }), params: { ...item.params, width: round(w), depth: round(d), height: round(h) } };
}

interface Piece extends Pick<Equipment, 'kind' | 'values' | 'x' | 'y' | 'z' | 'rot' | 'tag'> {
  name: string;
  portMats?: PortMats;
}

export function writeSets(w: ModelWriter, id: number, piece: Piece, built: Built): void {
  const { kind, values, x, y, z, rot, tag, name, portMats } = piece;
  // The position is written beside the placement because readPiece falls back on it. `portMats`
  // undefined leaves its row out, while an object with nothing chosen writes an empty one, which
  // takes earlier choices back.
  w.upsertPset(id, EQUIPMENT_PSET, [
    ['Kind', 'IFCLABEL', kind],
    ['Values', 'IFCTEXT', JSON.stringify(values)],
    ['X', 'IFCLENGTHMEASURE', round(x)], // in mm whatever the file's unit
    ['Y', 'IFCLENGTHMEASURE', round(y)],
    ['Z', 'IFCLENGTHMEASURE', round(z)],
    ['Rotation', 'IFCPLANEANGLEMEASURE', round(rot, 6)],
    ['Tag', 'IFCLABEL', tag],
    ['Generic', 'IFCBOOLEAN', kind !== 'oem'],
    ...(portMats ? [['PortMaterials', 'IFCTEXT', JSON.stringify(Object.fromEntries(Object.entries(portMats).filter(([, mat]) => mat)))] as const] : []),
  ]);
  const item = itemOf(kind, values, name, built);
  w.upsertPset(id, PSETS.library, w.libraryProps(item, { library: 'orvane-generic' }));
  w.upsertPset(id, PSETS.equipment, w.equipmentProps(item));
  // Sets that belong to the kind come from its own values; a kind without them adds none.
  for (const [set, rows] of kindOf(kind).psets?.(values, w) ?? []) w.upsertPset(id, set, rows);
}

/**
 * Seen from the piece: what flows in makes the port a sink, what flows out a source.
 */
const placeOf = ({ at, axis, direction, name }: EquipmentPort): PortPlace => ({ p: at, out: axis, flow: direction === 'in' ? 'SINK' : 'SOURCE', name });

/// Gives a piece the ports of its build. Those of the same name stay, with what is joined to them while they stay put.
function syncPorts(w: ModelWriter, id: number, built: Built): void {
  // Old ports are matched by name. Each match is taken out of the map, so what is left at the end
  // is no longer in the build: going from twelve outlets to ten leaves four to drop.
  const there = new Map(portsOfParts(w, [id]).map((port) => [w.read.str(w.read.a(port, 'Name')) ?? '', port]));
  const fresh: EquipmentPort[] = [];
  for (const port of built.ports) {
    const old = there.get(port.name);
    if (old === undefined) fresh.push(port);
    else movePorts(w, [old], [placeOf(port)]);
    there.delete(port.name);
  }
  if (there.size) w.dropProduct([...there.values()]);
  // The callback finds kind and system by index, so `fresh` must keep its order between the two
  // uses.
  writePorts(w, id, fresh.map(placeOf), (_, i) => ({ kind: fresh[i].kind, type: systemKind(fresh[i].kind, fresh[i].system)?.type ?? 'NOTDEFINED' }));
}

/// The free ports of some pieces, to join.
export const freePorts = (w: ModelWriter, pieces: readonly Equipment[]): Joint[] =>
  pieces.flatMap((eq) => {
    // Places come from the build and ids from the file, matched by name; a port in the file that
    // the build lacks is not offered.
    const places = new Map(portsAt(eq).map((port) => [port.name, port.at]));
    return portsOfParts(w, [eq.id]).flatMap((id): Joint[] => {
      const p = places.get(w.read.str(w.read.a(id, 'Name')) ?? '');
      return p && !connectionsOf(w, id).length ? [{ id, p, part: eq.id }] : [];
    });
  });

/**
 * Keyed by guid, so that followPorts can set a piece's ports before a change against those after
 * it.
 */
const portsOf = (pieces: readonly Equipment[]): PortsOf => new Map(pieces.map((eq) => [eq.guid, portsAt(eq)]));

/**
 * Refuses where no piece that can be read has this guid.
 */
const pieceOf = (w: ModelWriter, guid: string): Equipment => readEquipment(w).find((eq) => eq.guid === guid) ?? refuse('mep.err.none');

export function placeEquipmentIn(w: ModelWriter, spec: EquipmentSpec): number {
  const { kind, x, y, z, rot, tag = '' } = spec;
  const values = equipmentValues(kind, spec.values);
  // Values are checked and the build is made before the element is added, so a refusal leaves no
  // half-made piece behind.
  const built = buildEquipment(kind, values);
  const storey = storeyId(w, spec.storey);
  const name = spec.name || kindName(kind);
  const { occ, predefined } = classesOf(w, kind, values);
  const { id } = addElement(w, { className: occ, storey, guid: spec.guid, name, tag, predefined: w.v4 ? predefined : undefined, at: [x, y], z, angle: rot });
  w.relateType(id, typeFor(w, kind, values, name, id));
  writeBody(w, id, built);
  // The sets come before the joining below, since readEquipment finds the new piece by its
  // property set.
  writeSets(w, id, { kind, values, x, y, z, rot, tag, name, portMats: spec.portMats }, built);
  syncPorts(w, id, built);
  // Read back from the file, so the ports to join are where the placement really puts them; just
  // the new piece's ports are offered.
  joinPorts(w, storey, freePorts(w, readEquipment(w).filter((eq) => eq.id === id)));
  return id;
}

/**
 * Kept apart from placeEquipmentIn, which works on a writer already open and so can be part of a
 * larger operation.
 */
export const placeEquipment = (spec: EquipmentSpec) =>
  op((w) => {
    const id = placeEquipmentIn(w, spec);
    return { id, ids: [id] };
  });

export type EquipmentChange = Partial<Pick<EquipmentSpec, 'kind' | 'values' | 'x' | 'y' | 'z' | 'rot' | 'tag' | 'name' | 'portMats'>>;

/// Makes some pieces again; runs on their ports go along. `again` says that what they are built from has changed.
export function changePieces(w: ModelWriter, changes: readonly { eq: Equipment; to: EquipmentChange }[], again = false): void {
  const storeys = new Set<number>();
  // Taken before anything is written, as followPorts needs the old places to find what hung on
  // them.
  const before = portsOf(changes.map(({ eq }) => eq));
  for (const { eq, to } of changes) {
    const { id } = eq;
    const kind = to.kind ?? eq.kind;
    // With the kind unchanged, the new values lie over the old; with another kind the old ones are
    // dropped, since its fields differ.
    const values = equipmentValues(kind, { ...(kind === eq.kind && eq.values), ...to.values });
    const built = buildEquipment(kind, values);
    // A new kind without a name given takes the kind's name, so a former pump is not left with its
    // old one.
    const name = to.name || (kind === eq.kind ? eq.name : kindName(kind));
    const next = { ...eq, ...to, kind, values, name };
    // Differences up to a thousandth of a millimetre or degree do not count as a move, so rounding
    // does not undo joints.
    const moved = (['x', 'y', 'z', 'rot'] as const).some((key) => Math.abs(next[key] - eq[key]) > 1e-3);
    if (moved) {
      w.movePlacement(w.read.r(id, 'ObjectPlacement')!, next.x, next.y, next.z, next.rot);
      // A moved port no longer meets its run, so the joints go. followPorts and joinPorts below
      // see to the runs and to new joints.
      for (const port of portsOfParts(w, [id])) for (const relation of connectionsOf(w, port)) w.remove(relation);
    }
    if (name !== eq.name) rename(w, id, name);
    if (next.tag !== eq.tag) w.write({ ...w.touch(id), Tag: w.L(next.tag || null) });
    // The shape is written in the piece's own frame, so a move, a tag or a name needs neither a
    // new body nor a new type.
    if (again || typeKey(kind, values) !== typeKey(eq.kind, eq.values)) {
      const { occ } = classesOf(w, kind, values, id);
      if (occ !== w.file.type(id)) {
        const { GlobalId, OwnerHistory, Name, Description, ObjectType, ObjectPlacement, Representation, Tag } = w.touch(id);
        // The element keeps its id and guid under the new class, so what refers to it still holds;
        // the attributes listed are carried over.
        w.writeAs(id, occ, { GlobalId, OwnerHistory, Name, Description, ObjectType, ObjectPlacement, Representation, Tag });
      }
      // The piece leaves its old type first, so that it has one type, and the old one can be found
      // unused below.
      for (const relation of w.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatedObjects')) w.takeFrom(relation, 'RelatedObjects', id);
      w.relateType(id, typeFor(w, kind, values, name, id));
      writeBody(w, id, built);
      syncPorts(w, id, built);
    }
    // a piece that never had any keeps none
    writeSets(w, id, { ...next, portMats: to.portMats ?? (Object.keys(eq.portMats).length ? eq.portMats : undefined) }, built);
    // Pieces without a storey are changed too, but there is no storey on which to join them.
    if (eq.storey !== null) storeys.add(eq.storey);
  }
  // Done once after the loop, when each changed piece has its final type.
  dropUnusedTypes(w);
  const ids = new Set(changes.map(({ eq }) => eq.id));
  // Read again, because the pieces in `changes` still hold the old places and values.
  const now = readEquipment(w).filter(({ id }) => ids.has(id));
  // Runs follow and are made again before the joining, so that free ports are compared with where
  // the runs now end.
  for (const storey of followPorts(w, before, portsOf(now))) regenMep(w, storey);
  for (const storey of storeys) joinPorts(w, storey, freePorts(w, now.filter((eq) => eq.storey === storey)));
}

export const changeEquipment = (guid: string, to: EquipmentChange) =>
  op((w) => {
    // The piece is looked up inside the operation, so it is read from the model as it stands when
    // the operation runs.
    const eq = pieceOf(w, guid);
    changePieces(w, [{ eq, to }]);
    return { id: eq.id, ids: [eq.id] };
  });

export const removeEquipment = (guids: readonly string[]) =>
  op((w) => {
    const gone = readEquipment(w).filter(({ guid }) => guids.includes(guid));
    // The ports are read while the pieces are still there, so that the runs on them can be found
    // afterwards.
    const before = portsOf(gone);
    // Ports are separate records and have to be named along with their pieces. Guids that belong
    // to no equipment are passed over.
    w.dropProduct([...portsOfParts(w, gone.map(({ id }) => id)), ...gone.map(({ id }) => id)]);
    dropUnusedTypes(w);
    // An empty map says that none of the ports are left; runs that ended on them then have free
    // ends.
    for (const storey of followPorts(w, before, new Map())) regenMep(w, storey);
    return { id: null, ids: [] };
  });

// Runs find the connections of what stands on their storey.
otherPorts.push((w, storey) => freePorts(w, readEquipment(w).filter((eq) => eq.storey === storey)));
// Ties an end of a run to the first piece on the storey with a port of the same kind nearer than
// TOUCHING, measured in space. The height counts too, so a port straight above the point is no
// match; null leaves the end free.
tieOf.push((w, storey, kind, p) => {
  for (const eq of readEquipment(w)) {
    const port = eq.storey === storey && portsAt(eq).find((one) => one.kind === kind && Math.hypot(...sub(one.at, p)) < TOUCHING);
    if (port) return { eq: eq.guid, port: port.name };
  }
  return null;
});
