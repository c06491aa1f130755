/// The framing of walls, floors and roofs in the model: one IfcElementAssembly for each host, with its pieces as parts. A
/// framing follows its host and goes with it; a piece that somebody kept stays as it is.

import { direction, turned } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { steps } from '../model/following';
import { dropTrees } from '../write/drop';
import { addElement, partsOf, predefinedType } from '../write/elements';
import { op } from '../write/operation';
import { choice, fieldRows, flag, identifier, inUse, ownSet, readFields, shapeKey, size, text, type Field } from '../write/own-sets';
import type { ModelWriter, Point3 } from '../write/writer';
import { hostsIn, type FramePlace, type Hosts } from './hosts';
import { sizeText, type FramePiece, type Role } from './pieces';

/**
 * This name and the next are written into saved models and are how framings and pieces are found
 * again. With another name, those in existing files would no longer be recognised.
 */
export const FRAMING_PSET = 'Orvane_Framing';
export const LUMBER_PSET = 'Orvane_Lumber';

/// On unless it says that it is off, in whatever way.
const blocking: Field<boolean> = {
  name: 'Blocking',
  type: 'IFCBOOLEAN',
  // A set without the property counts as on. If it is there but not a plain yes, its text decides:
  // .F., f, false or nothing mean off, and any other word means on.
  read: (set) => !set.has('Blocking') || set.yes('Blocking') || !/^(\.?f\.?|false|)$/i.test(set.text('Blocking')),
  write: (value) => value,
};
/**
 * Used for reading and for writing alike, so an option that is to be saved needs its entry here.
 */
const FIELDS = {
  host: identifier('Host'),
  kind: choice('Kind', 'wall', 'floor', 'roof'),
  spacing: size('Spacing', 0),
  corners: choice('Corners', 'three-stud', 'california'),
  blocking,
  roofMode: choice('RoofMode', 'stick', 'truss'),
  floorMode: choice('FloorMode', 'lumber', 'tji'),
  floorDir: choice('FloorDir', 'auto', 'x', 'y'),
  table: identifier('Table'), // of the I-joists
  example: flag('Example'),
  assumptions: text('Assumptions'),
  key: identifier('ShapeKey'),
};

export interface FramingOptions {
  spacing: number; // mm, of studs, joists or rafters
  corners: 'california' | 'three-stud';
  blocking: boolean;
  roofMode: 'stick' | 'truss';
  floorMode: 'lumber' | 'tji';
  floorDir: 'auto' | 'x' | 'y'; // of the joists
}
export const FRAME_DEFAULTS: FramingOptions = { spacing: 400, corners: 'three-stud', blocking: true, roofMode: 'stick', floorMode: 'lumber', floorDir: 'auto' };
/**
 * A spacing must be greater than this, not equal to it.
 */
const LEAST_SPACING = 100; // mm

/**
 * A framing as read from its assembly. key stands for what the pieces were last made from; an
 * empty one matches nothing, so it forces them to be written anew. parts are the line ids of the
 * pieces, the kept ones included.
 */
export interface Framing extends FramingOptions {
  id: number;
  guid: string;
  storey: number | null;
  host: string; // GlobalId
  kind: 'wall' | 'floor' | 'roof';
  key: string;
  parts: number[];
  table: string; // of the I-joists that a floor was framed with
  example: boolean;
  assumptions: string;
}

export function readFraming(w: ModelWriter): Framing[] {
  // Spares the walk through all assemblies in models that have no framing.
  if (!inUse(w, FRAMING_PSET)) return [];
  return w.index.ofType('IFCELEMENTASSEMBLY').flatMap((id) => {
    // Assemblies of other kinds have no such set and are passed over.
    const set = ownSet(w, id, FRAMING_PSET);
    if (!set) return [];
    const fields = readFields(set, FIELDS);
    // A spacing of 0, which is also what a missing one reads as, becomes 400.
    return [{ ...fields, spacing: fields.spacing || FRAME_DEFAULTS.spacing, id, guid: w.guidOf(id) ?? '', storey: w.storeyOf(id), parts: partsOf(w, id) }];
  });
}

// ---- writing

const PREDEFINED: Partial<Record<Role, string>> = {
  stud: 'STUD', studcorner: 'STUD', studbacking: 'STUD', king: 'STUD', jack: 'STUD', cripple: 'STUD', plate: 'PLATE', topplate: 'PLATE', sill: 'PLATE',
  header: 'LINTEL', joist: 'JOIST', ceilingjoist: 'JOIST', trimmer: 'JOIST', rim: 'BEAM', ridge: 'BEAM', rafter: 'RAFTER', hip: 'RAFTER', chord: 'CHORD', web: 'BRACE',
};
/**
 * Pieces of these roles are written as IfcBeam, the others as IfcMember. A stored piece is only
 * reused for the same role, so its class never has to change.
 */
const BEAMS: ReadonlySet<Role> = new Set(['header', 'joist', 'ceilingjoist', 'trimmer', 'rim', 'ridge']);

type Written = { written: boolean } | { error: string };

/// Writes a framing's pieces anew where what they follow from has changed since its key.
function writeFraming(w: ModelWriter, framing: Framing, hosts: Hosts): Written {
  // The framing serves as the options too. Nothing has been written when this or the next lines
  // return an error, so the frame stays as it was.
  const found = hosts.frame(framing.host, framing);
  if (!found) return { error: 'model.err.gone' };
  if ('error' in found) return found;
  const key = shapeKey(found.key);
  // The usual way out when syncFraming runs after a change elsewhere. It comes before pieces() is
  // called and before the stored ones are read, which are the costly parts.
  if (key === framing.key) return { written: false };
  const stored = storedPieces(w, framing.parts);
  const kept = stored.filter(({ generated }) => !generated);
  // Must come before the pieces are compared. They lie relative to the assembly, so when a host
  // just moves, the assembly moves and most pieces are found where they should be.
  placeFrame(w, framing.id, found.place);
  // Wanted pieces are turned into the assembly's coordinates, those of the stored ones. One that a
  // kept piece of the same role already stands for is left out. What remains is then matched in
  // three passes, from the strictest likeness to the loosest.
  const pieces = found.pieces().map((piece) => within(piece, found.place)).filter((piece) => !kept.some(({ role, at }) => role === piece.role && near(at, piece.at)));
  // what stands where it should stays, with its GlobalId
  const [moved, left] = matched(pieces, stored.filter(({ generated }) => generated), ({ place, cut }) => `${cut} ${place}`);
  // what is cut alike only goes to another place
  const [cut, rest] = matched(moved, left, ({ cut: own }) => own, (piece, { id }) => movePiece(w, id, piece.at));
  // and what only becomes longer or shorter is cut anew
  const again = new Map<FramePiece, number>();
  // cut still holds every piece to be written, and again tells which of them have an old one to
  // reuse. Of 10 wanted, 6 may be in place and 2 only moved; if one of the other 2 finds a partner
  // here, it is recut and the last is made new.
  const [, old] = matched(cut, rest, ({ lie }) => lie, (piece, { id }) => void again.set(piece, id));
  // Generated pieces that no wanted one could use. Kept ones were filtered out before the
  // matching, so they can't end up here.
  if (old.length) w.dropProduct(old.map(({ id }) => id));
  writePieces(w, framing.id, cut, again);
  // The key is stored along with the options, so the next run with an unchanged host stops early.
  // A frame without a span table clears what an earlier one had noted.
  w.upsertPset(framing.id, FRAMING_PSET, fieldRows(w, FIELDS, { ...framing, ...(found.table ?? { table: '', example: false, assumptions: '' }), key }));
  return { written: true };
}

/// A piece as its frame sees it.
function within(piece: FramePiece, { at: [ox, oy], angle }: FramePlace): FramePiece {
  // Takes off the frame's origin and turns back by its angle. With the frame at [1000, 0] and 90
  // degrees, a piece at [1000, 500, 0] comes to [500, 0, 0]. The axes z and x are directions, so
  // they are turned but not shifted.
  const turn = (-angle * Math.PI) / 180;
  const way = ([x, y, z]: Point3): Point3 => [...turned([x, y], turn), z];
  return { ...piece, at: way([piece.at[0] - ox, piece.at[1] - oy, piece.at[2]]), z: way(piece.z), x: way(piece.x) };
}

function placeFrame(w: ModelWriter, id: number, { at: [x, y], angle }: FramePlace): void {
  const own = w.read.r(id, 'ObjectPlacement')!;
  const parent = w.read.r(own, 'PlacementRelTo');
  const m = parent === undefined ? null : w.relMatrix(parent, own);
  const [c, s] = direction((angle * Math.PI) / 180);
  // Moves the assembly only if it is off by more than a thousandth of a mm or its direction
  // differs, so a frame already in place gets no needless write. Without a parent there is nothing
  // to compare with, and it is placed in any case.
  if (!m || Math.hypot(m[12] - x, m[13] - y) > 0.001 || Math.hypot(m[0] - c, m[1] - s) > 1e-7) w.movePlacement(own, x, y, 0, angle);
}

const NEAR = 40; // mm: a kept piece stands for the one that would be made there
const near = (p: Point3, q: Point3): boolean => Math.hypot(p[0] - q[0], p[1] - q[1], p[2] - q[2]) < NEAR;

/**
 * Three degrees of likeness. cut begins with lie, so pieces that agree in cut also agree in lie;
 * place is separate and says nothing about the piece itself.
 */
interface PieceKeys {
  lie: string; // what it is and how it lies
  cut: string; // the same with how it is cut
  place: string;
}

/**
 * A piece as the file has it, with at in mm relative to the assembly. generated is false for one
 * that somebody kept.
 */
interface StoredPiece extends PieceKeys {
  id: number;
  role: string;
  at: Point3;
  generated: boolean;
}

/// Finds a stored piece for each wanted one, and gives those of both that are left.
function matched(wanted: readonly FramePiece[], stored: readonly StoredPiece[], keyBy: (keys: PieceKeys) => string, found: (piece: FramePiece, old: StoredPiece) => void = () => {}): [FramePiece[], StoredPiece[]] {
  // Stored pieces by key, several under one key if they are alike.
  const open = new Map<string, StoredPiece[]>();
  for (const one of stored.toReversed()) { // so that the first is taken first
    const key = keyBy(one);
    const same = open.get(key);
    if (same) same.push(one);
    else open.set(key, [one]);
  }
  const missing = wanted.filter((piece) => {
    // Taking a piece removes it from the list, so none is used twice: if two equal ones are wanted
    // and one is stored, the first gets it and the second counts as missing.
    const old = open.get(keyBy(pieceKeys(piece)))?.pop();
    if (old) found(piece, old);
    return !old;
  });
  return [missing, [...open.values()].flat()];
}

function movePiece(w: ModelWriter, id: number, [x, y, z]: Point3): void {
  // The point comes in mm; w.u turns it into the file's own unit.
  const axis = w.read.r(w.read.r(id, 'ObjectPlacement'), 'RelativePlacement')!;
  // Moving a point that other lines use as well would take them along, so in that case the
  // placement gets a new point of its own.
  const old = w.read.r(axis, 'Location');
  // a point that no other line has is moved itself
  if (old !== undefined && !w.index.someUser(old, (user) => user !== axis)) w.write({ ...w.touch(old), Coordinates: [x, y, z].map((value) => w.round(w.u(value))) });
  else w.write({ ...w.touch(axis), Location: w.H(w.point3(w.u(x), w.u(y), w.u(z))) });
}

/// Rounded in steps whose borders lie beside the sizes that people use.
const keyOf = (words: string, ...places: (readonly number[])[]): string => `${words} ${places.map((place) => place.map((value) => Math.floor((value + 0.0032) / 0.05)).join()).join(' ')}`;
/**
 * The parts of a direction are at most 1, far too small for steps of 0.05. Multiplied by 100, one
 * step stands for 0.0005 of a direction.
 */
const tenth = (d: readonly number[]): number[] => d.map((value) => value * 100);
/**
 * Wanted and stored pieces both get their keys here, so the two callers must pass the same things
 * in the same order and unit. Small differences vanish: 400 and 399.999 both give 8000 in keyOf,
 * as 400.0032 / 0.05 and 400.0022 / 0.05 are rounded down.
 */
function keysOf(what: string, z: readonly number[], x: readonly number[], at: readonly number[], cuts: readonly (readonly number[])[]): PieceKeys {
  const lie = keyOf(what, z, x);
  return { lie, cut: keyOf(lie, ...cuts), place: keyOf('', at) };
}
const pieceKeys = ({ role, at, z, x, section, long, ...piece }: FramePiece): PieceKeys => keysOf(`${role} ${sizeText(piece)}`, tenth(z), tenth(x), at, [section.flat(), [long]]);

/// The pieces as they stand in the file. Sets and solids are shared, so each is read once.
function storedPieces(w: ModelWriter, parts: readonly number[]): StoredPiece[] {
  const { read, unitMm } = w;
  // Remembers what was made for each line, and passes an absent line on as undefined so that the
  // callers can fall back on a default.
  const once = <T>(make: (line: number) => T) => {
    const known = new Map<number, T>();
    return (line: number | undefined): T | undefined => {
      if (line === undefined) return undefined;
      if (!known.has(line)) known.set(line, make(line));
      return known.get(line);
    };
  };
  const setOf = once((def) => Object.fromEntries(Object.entries(w.propsOf(def)).map(([name, { value }]) => [name, value])));
  const solidOf = once((solid): number[][] => {
    // The closed outline repeats its first point at the end, so the last is cut off to match the
    // section of a wanted piece. Should the corners be written in another order, no stored piece
    // would be recognised as cut alike.
    const points = read.refs(read.a(read.r(read.r(solid, 'SweptArea'), 'OuterCurve'), 'Points')).slice(0, -1);
    return [points.flatMap((point) => read.point(point).slice(0, 2).map((value) => value * unitMm)), [read.n(solid, 'Depth', 0) * unitMm]];
  });
  const wayOf = once((line) => tenth(read.point(line)));
  return parts.map((id) => {
    // A part without the lumber set goes on with an empty role, which no wanted piece has.
    const set = setOf(w.defs(id).find(({ def }) => w.psetName(def) === LUMBER_PSET)?.def) ?? {};
    const axis = read.r(read.r(id, 'ObjectPlacement'), 'RelativePlacement');
    const [x = 0, y = 0, z = 0] = read.point(read.r(axis, 'Location')).map((value) => value * unitMm);
    const at: Point3 = [x, y, z];
    const role = String(set.Role ?? '');
    // In IFC a placement may leave out its axes, which then means z up and x along x. The defaults
    // say so, already multiplied by 100 like the rest.
    const keys = keysOf(`${role} ${String(set.Size ?? '')}`, wayOf(read.r(axis, 'Axis')) ?? [0, 0, 100], wayOf(read.r(axis, 'RefDirection')) ?? [100, 0, 0], at, solidOf(w.bodyItemsOf(id)[0]) ?? []);
    // Only a plain false keeps a piece; without the property it counts as generated.
    return { id, role, at, generated: set.Generated !== false, ...keys };
  });
}

/**
 * ids must not be empty, as the first one is used for the material; writePieces checks this before
 * it calls.
 */
function joinParts(w: ModelWriter, assembly: number, ids: readonly number[]): void {
  // All pieces hang on one relation of the assembly, which is made with the first of them and
  // added to later.
  const [whole] = w.relationsOf(assembly, 'IFCRELAGGREGATES', 'RelatingObject');
  if (whole !== undefined) w.append(whole, 'RelatedObjects', ...ids);
  else w.makeNamed('IFCRELAGGREGATES', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingObject: w.H(assembly), RelatedObjects: ids.map((id) => w.H(id)) });
  // The first piece is tied to the material and the others join the same relation, instead of one
  // relation for each piece.
  const material = w.associateMaterial(ids[0], w.material('timber'));
  if (ids.length > 1) w.append(material, 'RelatedObjects', ...ids.slice(1));
}

/// Equal pieces share their solid and their set: a house has thousands. Those in `again` are there and are cut anew.
function writePieces(w: ModelWriter, assembly: number, pieces: readonly FramePiece[], again: ReadonlyMap<FramePiece, number>): void {
  if (!pieces.length) return;
  const place = w.read.r(assembly, 'ObjectPlacement')!;
  const origin = w.axis3(0, 0, 0);
  const directions = new Map<string, number>();
  // Most pieces of a frame lie in a few directions, so each is written once and shared, told apart
  // to nine decimals.
  const wayOf = (d: Point3): number => {
    const name = d.map((value) => value.toFixed(9)).join();
    if (!directions.has(name)) directions.set(name, w.dir(...d));
    return directions.get(name)!;
  };
  const solids = new Map<string, number>();
  const solidOf = ({ section, long }: FramePiece): number => {
    // Section and length together: two studs with the same section share a solid only if they are
    // equally long.
    const key = shapeKey(section, long);
    let solid = solids.get(key);
    if (solid === undefined) solids.set(key, (solid = w.extrudeAt(w.profile(section), origin, long)));
    return solid;
  };
  const owner = w.ownerHistory();
  const before = new Set<number>(); // what those that are cut anew had
  const leaving = new Map<number, Set<number>>(); // relation to a set, to the pieces that get another one
  // The piece keeps its line and GlobalId and gets another place, solid and set. The old solid and
  // set may still serve other pieces, so they are noted in before and not changed here.
  const recut = (piece: FramePiece, id: number): void => {
    movePiece(w, id, piece.at);
    const body = w.read.refs(w.read.a(w.read.r(id, 'Representation'), 'Representations'))[0];
    for (const solid of w.read.refs(w.read.a(body, 'Items'))) before.add(solid);
    w.write({ ...w.touch(body), Items: [w.H(solidOf(piece))] });
    // Only the lumber set is let go. Other sets that somebody gave the piece stay on it.
    for (const { def, rel } of w.defs(id)) {
      if (w.psetName(def) !== LUMBER_PSET) continue;
      before.add(def);
      leaving.set(rel, (leaving.get(rel) ?? new Set()).add(id));
    }
  };
  const make = (piece: FramePiece): number => {
    const { role, at: [x, y, z] } = piece;
    const className = BEAMS.has(role) ? 'IFCBEAM' : 'IFCMEMBER';
    // Relative to the assembly, whose placement is the parent below. That is why writeFraming has
    // turned the pieces into its coordinates.
    const axis = w.make('IFCAXIS2PLACEMENT3D', w.H(w.point3(w.u(x), w.u(y), w.u(z))), w.H(wayOf(piece.z)), w.H(wayOf(piece.x)));
    const guid = w.gid();
    const shape = w.make('IFCPRODUCTDEFINITIONSHAPE', null, null, [w.H(w.rep('body', 'Body', 'SweptSolid', [solidOf(piece)]))]);
    const id = w.makeNamed(className, {
      GlobalId: guid,
      OwnerHistory: owner,
      Name: w.L(t(`res.fr.role.${role}`)),
      ObjectType: w.L(sizeText(piece)),
      ObjectPlacement: w.H(w.make('IFCLOCALPLACEMENT', w.H(place), w.H(axis))),
      Representation: w.H(shape),
      PredefinedType: predefinedType(w, className, PREDEFINED[role] ?? 'MEMBER'),
    });
    w.noteGuid(guid, id);
    return id;
  };
  // Pieces that can share one lumber set, under the key that is made below.
  const alike = new Map<string, { piece: FramePiece; ids: number[] }>();
  const ids = pieces.flatMap((piece) => {
    const old = again.get(piece);
    if (old !== undefined) recut(piece, old);
    const id = old ?? make(piece);
    // Everything that goes into the set must be in this key, or a piece would share values that
    // aren't its own. Lengths count to a tenth of a mm: 2400.04 gives 24000 and 2400.06 gives
    // 24001.
    const key = `${piece.role} ${sizeText(piece)} ${Math.round(piece.length * 10)} ${piece.over ?? ''}`;
    const same = alike.get(key);
    if (same) same.ids.push(id);
    else alike.set(key, { piece, ids: [id] });
    // Pieces cut anew are parts of the assembly already, so only new ones are returned to be
    // joined to it.
    return old === undefined ? [id] : [];
  });
  // Takes the recut pieces out of the relations to their old sets. Those that weren't recut keep
  // theirs, and a relation that would be left with no piece is removed.
  for (const [relation, gone] of leaving) {
    const left = w.read.refs(w.read.a(relation, 'RelatedObjects')).filter((each) => !gone.has(each));
    if (left.length) w.write({ ...w.touch(relation), RelatedObjects: left.map((each) => w.H(each)) });
    else w.remove(relation);
  }
  // Has to wait until the bodies and the relations have let go of the old solids and sets.
  dropTrees(w, before);
  if (ids.length) joinParts(w, assembly, ids);
  for (const { piece, ids: [first, ...more] } of alike.values()) {
    // Recut pieces lost their old set above, so this can't write new values into a set that
    // untouched pieces still share.
    const set = w.upsertPset(first, LUMBER_PSET, [
      ['Role', 'IFCLABEL', piece.role],
      ['Size', 'IFCLABEL', sizeText(piece)],
      ['Length', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(piece.length))],
      ['Generated', 'IFCBOOLEAN', true],
      ['Check', 'IFCLABEL', piece.over ? 'span' : ''],
    ]);
    // The first piece has the set now; the others are added to the same relation.
    const rel = w.defs(first).find(({ def }) => def === set)?.rel;
    if (more.length && rel !== undefined) w.append(rel, 'RelatedObjects', ...more);
  }
}

// ---- operations

export interface FrameRequest extends Partial<FramingOptions> {
  hosts: readonly string[]; // GlobalIds
}

/// Frames hosts, or frames those anew that are framed already.
export const frameHosts = ({ hosts: wanted, ...given }: FrameRequest) =>
  op((w) => {
    const hosts = hostsIn(w);
    // By host, so that a second request for the same one finds its framing.
    const known = new Map(readFraming(w).map((framing) => [framing.host, framing]));
    const ids = wanted.map((guid) => {
      const host = hosts.find(guid) ?? refuse('model.err.gone');
      const old = known.get(guid);
      // Options that aren't given take the defaults, not what the old framing had. changeFraming
      // is the one that keeps the others.
      const options = { ...FRAME_DEFAULTS, ...given };
      const made = old ?? addElement(w, { className: 'IFCELEMENTASSEMBLY', storey: host.storey, name: t(`res.fr.of.${host.kind}`), objectType: t('res.fr'), predefined: 'NOTDEFINED' });
      // An empty key makes writeFraming work even if the host is unchanged. The old parts are
      // passed on so that pieces can be matched, and the kept ones are respected.
      const framing: Framing = { ...options, id: made.id, guid: made.guid, storey: host.storey, host: guid, kind: host.kind, key: '', parts: old?.parts ?? [], table: '', example: false, assumptions: '' };
      const result = writeFraming(w, framing, hosts);
      // refuse doesn't return, so one host that can't be framed ends the whole request.
      if ('error' in result) refuse(result.error);
      return made.id;
    });
    return { id: ids[0] ?? null, ids };
  });

const findFraming = (w: ModelWriter, guid: string): Framing => readFraming(w).find((framing) => framing.guid === guid) ?? refuse('model.err.gone');

export const changeFraming = (guid: string, { spacing, ...changes }: Partial<FramingOptions>) =>
  op((w) => {
    const framing = findFraming(w, guid);
    // A spacing of 100 or less is dropped without a word and the old one stays: with 400 before,
    // 90 leaves 400 and 101 is taken. The empty key forces the pieces to be worked out again.
    const next = { ...framing, ...changes, key: '', ...(spacing !== undefined && spacing > LEAST_SPACING && { spacing }) };
    const result = writeFraming(w, next, hostsIn(w));
    if ('error' in result) refuse(result.error);
    return { id: framing.id, ids: [framing.id] };
  });

/// Takes a piece out of what is made anew with its framing.
export const keepPiece = (guid: string) =>
  op((w) => {
    const id = w.byGuid(guid) ?? refuse('model.err.gone');
    // Only pieces of a frame can be kept; any other element is refused.
    if (!ownSet(w, id, LUMBER_PSET)) refuse('model.err.gone');
    // With Generated off, writeFraming neither reuses nor drops the piece, and makes no other of
    // its role within 40 mm. The note on its span is cleared at the same time.
    w.upsertPset(id, LUMBER_PSET, [['Generated', 'IFCBOOLEAN', false], ['Check', 'IFCLABEL', '']]);
    return { id, ids: [id] };
  });

export const removeFraming = (guids: readonly string[]) =>
  op((w) => {
    const gone = readFraming(w).filter(({ guid }) => guids.includes(guid));
    // Takes all pieces along, the kept ones too; the hosts stay. Guids that name no framing are
    // passed over.
    if (gone.length) w.dropProduct(gone.flatMap(({ id, parts }) => [id, ...parts]));
    return { id: null, ids: [] };
  });

/// Brings all framings in step with their hosts, and gives how many were written or dropped. One whose host stands but
/// can't be framed now stays as it is.
export function syncFraming(w: ModelWriter): number {
  const framings = readFraming(w);
  if (!framings.length) return 0;
  const hosts = hostsIn(w);
  // a copy made without its host would frame the old one a second time
  const hosted = new Set<string>();
  // The first framing of a host stays and enters it in hosted, as add gives back the set, which
  // counts as true and is then negated. Of two framings with one host, the second finds it there
  // and is gone, and so is any whose host no longer exists.
  const gone = framings.filter(({ host }) => w.productByGuid(host) === null || hosted.has(host) || !hosted.add(host));
  let count = 0;
  for (const framing of framings) {
    if (gone.includes(framing)) continue;
    // An error is passed over on purpose, unlike in the operations above. Nothing was written
    // then, and the frame may fit again after a later change.
    const result = writeFraming(w, framing, hosts);
    if ('written' in result && result.written) count++;
  }
  if (gone.length) w.dropProduct(gone.flatMap(({ id, parts }) => [id, ...parts]));
  return count + gone.length;
}

// Importing this module is what makes frames follow their hosts.
steps.framing = syncFraming;
