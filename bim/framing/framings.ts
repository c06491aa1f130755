/// The framing of walls, floors and roofs in the model: one IfcElementAssembly for each host, with its pieces as parts. A
/// framing follows its host and goes with it; a piece that somebody kept stays as it is.

import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { steps } from '../model/following';
import { addElement, partsOf, predefinedType } from '../write/elements';
import { op } from '../write/operation';
import { choice, fieldRows, identifier, inUse, ownSet, readFields, shapeKey, size, type Field } from '../write/own-sets';
import type { ModelWriter, Point3 } from '../write/writer';
import { hostsIn, type Hosts } from './hosts';
import { sizeText, type FramePiece, type Role } from './pieces';

export const FRAMING_PSET = 'Orvane_Framing';
export const LUMBER_PSET = 'Orvane_Lumber';

/// On unless it says that it is off, in whatever way.
const blocking: Field<boolean> = {
  name: 'Blocking',
  type: 'IFCBOOLEAN',
  read: (set) => !set.has('Blocking') || set.yes('Blocking') || !/^(\.?f\.?|false|)$/i.test(set.text('Blocking')),
  write: (value) => value,
};
const FIELDS = {
  host: identifier('Host'),
  kind: choice('Kind', 'wall', 'floor', 'roof'),
  spacing: size('Spacing', 0),
  corners: choice('Corners', 'three-stud', 'california'),
  blocking,
  roofMode: choice('RoofMode', 'stick', 'truss'),
  floorMode: choice('FloorMode', 'lumber', 'tji'),
  floorDir: choice('FloorDir', 'auto', 'x', 'y'),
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
const LEAST_SPACING = 100; // mm

export interface Framing extends FramingOptions {
  id: number;
  guid: string;
  storey: number | null;
  host: string; // GlobalId
  kind: 'wall' | 'floor' | 'roof';
  key: string;
  parts: number[];
}

export function readFraming(w: ModelWriter): Framing[] {
  if (!inUse(w, FRAMING_PSET)) return [];
  return w.index.ofType('IFCELEMENTASSEMBLY').flatMap((id) => {
    const set = ownSet(w, id, FRAMING_PSET);
    if (!set) return [];
    const fields = readFields(set, FIELDS);
    return [{ ...fields, spacing: fields.spacing || FRAME_DEFAULTS.spacing, id, guid: w.guidOf(id) ?? '', storey: w.storeyOf(id), parts: partsOf(w, id) }];
  });
}

// ---- writing

const PREDEFINED: Partial<Record<Role, string>> = {
  stud: 'STUD', studcorner: 'STUD', studbacking: 'STUD', king: 'STUD', jack: 'STUD', cripple: 'STUD', plate: 'PLATE', topplate: 'PLATE', sill: 'PLATE',
  header: 'LINTEL', joist: 'JOIST', ceilingjoist: 'JOIST', trimmer: 'JOIST', rim: 'BEAM', ridge: 'BEAM', rafter: 'RAFTER', hip: 'RAFTER', chord: 'CHORD', web: 'BRACE',
};
const BEAMS: ReadonlySet<Role> = new Set(['header', 'joist', 'ceilingjoist', 'trimmer', 'rim', 'ridge']);

type Written = { written: boolean } | { error: string };

/// Writes a framing's pieces anew where what they follow from has changed since its key.
function writeFraming(w: ModelWriter, framing: Framing, hosts: Hosts): Written {
  const found = hosts.frame(framing.host, framing);
  if (!found) return { error: 'model.err.gone' };
  if ('error' in found) return found;
  const key = shapeKey(found.key);
  if (key === framing.key) return { written: false };
  const kept = framing.parts.filter((id) => w.readPset(id, LUMBER_PSET)?.Generated === false);
  const old = framing.parts.filter((id) => !kept.includes(id));
  if (old.length) w.dropProduct(old);
  const pieces = found.pieces().filter((piece) => !kept.some((id) => standsFor(w, id, piece)));
  writePieces(w, framing.id, pieces);
  w.upsertPset(framing.id, FRAMING_PSET, fieldRows(w, FIELDS, { ...framing, key }));
  return { written: true };
}

const NEAR = 40; // mm: a kept piece stands for the one that would be made there

function standsFor(w: ModelWriter, id: number, { role, at }: FramePiece): boolean {
  if (ownSet(w, id, LUMBER_PSET)?.text('Role') !== role) return false;
  const own = w.read.r(id, 'ObjectPlacement');
  const parent = w.read.r(own, 'PlacementRelTo');
  if (own === undefined || parent === undefined) return false;
  const m = w.relMatrix(parent, own);
  return Math.hypot(m[12] - at[0], m[13] - at[1], m[14] - at[2]) < NEAR;
}

/// Equal pieces share their solid and their set: a house has thousands.
function writePieces(w: ModelWriter, assembly: number, pieces: readonly FramePiece[]): void {
  if (!pieces.length) return;
  const place = w.read.r(assembly, 'ObjectPlacement')!;
  const origin = w.axis3(0, 0, 0);
  const directions = new Map<string, number>();
  const direction = (d: Point3): number => {
    const name = d.map((value) => value.toFixed(9)).join();
    if (!directions.has(name)) directions.set(name, w.dir(...d));
    return directions.get(name)!;
  };
  const solids = new Map<string, number>();
  const solidOf = ({ section, long }: FramePiece): number => {
    const key = shapeKey(section, long);
    let solid = solids.get(key);
    if (solid === undefined) solids.set(key, (solid = w.extrudeAt(w.profile(section), origin, long)));
    return solid;
  };
  const owner = w.ownerHistory();
  const alike = new Map<string, { piece: FramePiece; ids: number[] }>();
  const ids = pieces.map((piece) => {
    const { role, at: [x, y, z] } = piece;
    const className = BEAMS.has(role) ? 'IFCBEAM' : 'IFCMEMBER';
    const axis = w.make('IFCAXIS2PLACEMENT3D', w.H(w.point3(w.u(x), w.u(y), w.u(z))), w.H(direction(piece.z)), w.H(direction(piece.x)));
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
    const key = `${role} ${sizeText(piece)} ${Math.round(piece.length * 10)} ${piece.over ?? ''}`;
    const same = alike.get(key);
    if (same) same.ids.push(id);
    else alike.set(key, { piece, ids: [id] });
    return id;
  });
  const [whole] = w.relationsOf(assembly, 'IFCRELAGGREGATES', 'RelatingObject');
  if (whole !== undefined) w.append(whole, 'RelatedObjects', ...ids);
  else w.makeNamed('IFCRELAGGREGATES', { GlobalId: w.guid(), OwnerHistory: owner, RelatingObject: w.H(assembly), RelatedObjects: ids.map((id) => w.H(id)) });
  const material = w.associateMaterial(ids[0], w.material('timber'));
  if (ids.length > 1) w.append(material, 'RelatedObjects', ...ids.slice(1));
  for (const { piece, ids: [first, ...more] } of alike.values()) {
    const set = w.upsertPset(first, LUMBER_PSET, [
      ['Role', 'IFCLABEL', piece.role],
      ['Size', 'IFCLABEL', sizeText(piece)],
      ['Length', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(piece.length))],
      ['Generated', 'IFCBOOLEAN', true],
      ['Check', 'IFCLABEL', piece.over ? 'span' : ''],
    ]);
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
    const known = new Map(readFraming(w).map((framing) => [framing.host, framing]));
    const ids = wanted.map((guid) => {
      const host = hosts.find(guid) ?? refuse('model.err.gone');
      const old = known.get(guid);
      const options = { ...FRAME_DEFAULTS, ...given };
      const made = old ?? addElement(w, { className: 'IFCELEMENTASSEMBLY', storey: host.storey, name: t(`res.fr.of.${host.kind}`), objectType: t('res.fr'), predefined: 'NOTDEFINED' });
      const framing: Framing = { ...options, id: made.id, guid: made.guid, storey: host.storey, host: guid, kind: host.kind, key: '', parts: old?.parts ?? [] };
      const result = writeFraming(w, framing, hosts);
      if ('error' in result) refuse(result.error);
      return made.id;
    });
    return { id: ids[0] ?? null, ids };
  });

const findFraming = (w: ModelWriter, guid: string): Framing => readFraming(w).find((framing) => framing.guid === guid) ?? refuse('model.err.gone');

export const changeFraming = (guid: string, { spacing, ...changes }: Partial<FramingOptions>) =>
  op((w) => {
    const framing = findFraming(w, guid);
    const next = { ...framing, ...changes, key: '', ...(spacing !== undefined && spacing > LEAST_SPACING && { spacing }) };
    const result = writeFraming(w, next, hostsIn(w));
    if ('error' in result) refuse(result.error);
    return { id: framing.id, ids: [framing.id] };
  });

/// Takes a piece out of what is made anew with its framing.
export const keepPiece = (guid: string) =>
  op((w) => {
    const id = w.byGuid(guid) ?? refuse('model.err.gone');
    if (!ownSet(w, id, LUMBER_PSET)) refuse('model.err.gone');
    w.upsertPset(id, LUMBER_PSET, [['Generated', 'IFCBOOLEAN', false], ['Check', 'IFCLABEL', '']]);
    return { id, ids: [id] };
  });

export const removeFraming = (guids: readonly string[]) =>
  op((w) => {
    const gone = readFraming(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.flatMap(({ id, parts }) => [id, ...parts]));
    return { id: null, ids: [] };
  });

/// Brings all framings in step with their hosts, and gives how many were written or dropped. One whose host stands but
/// can't be framed now stays as it is.
export function syncFraming(w: ModelWriter): number {
  const framings = readFraming(w);
  if (!framings.length) return 0;
  const hosts = hostsIn(w);
  const gone = framings.filter(({ host }) => w.productByGuid(host) === null);
  let count = 0;
  for (const framing of framings) {
    if (gone.includes(framing)) continue;
    const result = writeFraming(w, framing, hosts);
    if ('written' in result && result.written) count++;
  }
  if (gone.length) w.dropProduct(gone.flatMap(({ id, parts }) => [id, ...parts]));
  return count + gone.length;
}

steps.framing = syncFraming;
