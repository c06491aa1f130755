/// The open ends of pipes, ducts, trays and cables, and the connections of equipment, as files state them: by their
/// ports, else by where the bodies of straight pieces end. Ends that meet another one are not open.

import { apply, mul, type Matrix, type Vec3 } from '../ifc/geometry/math';
import type { IfcEditor } from '../model/editor';
import { ModelWriter } from '../write/writer';

export type EndKind = 'pipe' | 'duct' | 'tray' | 'conduit' | 'cable' | 'equipment' | 'other';
export type EndShape = 'round' | 'rect' | 'oval';

/// Sizes in mm.
export interface ServiceEnd {
  point: Vec3; // model millimetres
  kind: EndKind;
  name: string;
  ownerName: string;
  owner: number; // line id
  run?: number; // the piece, for an end of a run
  system: string; // in words, as the file names it
  shape?: EndShape;
  w?: number;
  h?: number; // as `w` when absent
}

type Section = Pick<ServiceEnd, 'shape' | 'w' | 'h'>;

/**
 * Ends of different elements no further apart than this count as joined, which allows for rounding
 * in files.
 */
const MEETING = 2; // mm
/**
 * Has to stay well over twice `MEETING`, since `openOf` looks only into the cells that hold a
 * coordinate less and plus that distance.
 */
const CELL = 200; // mm
const SEGMENTS = ['IFCPIPESEGMENT', 'IFCDUCTSEGMENT', 'IFCCABLECARRIERSEGMENT', 'IFCCABLESEGMENT', 'IFCFLOWSEGMENT'];

/**
 * Ends that the file connects are taken out last, after `openOf`, so that they can still close an
 * end of another element that touches them.
 */
export function collectEnds({ api, mid }: Pick<IfcEditor, 'api' | 'mid'>): ServiceEnd[] {
  if (mid === null) return [];
  const { ends, connected } = readEnds(new ModelWriter(null, api, mid));
  return openOf(ends).filter((end) => !connected.has(end));
}

/// All ends, and those that the file says are connected.
function readEnds(w: ModelWriter): { ends: ServiceEnd[]; connected: Set<ServiceEnd> } {
  const systems = new Map<number, string>();
  // Remembered by element, because one with several ports would otherwise have its groups and its
  // body read again for each of them.
  const systemOf = (id: number) => {
    if (!systems.has(id)) systems.set(id, systemName(w, id));
    return systems.get(id)!;
  };
  const pieces = new Map<number, Piece | null>();
  const pieceOf = (id: number) => {
    // A piece without a readable body is kept as null, and `has` tells that from one not read yet.
    if (!pieces.has(id)) pieces.set(id, readPiece(w, id));
    return pieces.get(id)!;
  };
  // Builds an end from its owner's data. Equipment gets no `run`, and the section adds its shape
  // and sizes only where the body could be read.
  const end = (owner: number, point: Vec3, name: string, kind: EndKind): ServiceEnd => ({
    point, kind, name, owner,
    ownerName: w.read.str(w.read.a(owner, 'Name')) ?? '',
    ...(kind === 'equipment' ? {} : { run: owner }),
    system: systemOf(owner),
    ...pieceOf(owner)?.section,
  });

  const found: ServiceEnd[] = [];
  const connected = new Set<ServiceEnd>();
  const withPorts = new Set<number>();
  for (const port of w.index.ofType('IFCDISTRIBUTIONPORT')) {
    const owner = ownerOf(w, port);
    const placement = w.read.r(port, 'ObjectPlacement');
    // Such a port is passed over before its owner is noted in `withPorts`, so the owner can still
    // get ends from its body.
    if (owner === null || placement === undefined) continue;
    withPorts.add(owner);
    const one = end(owner, at(w, w.read.placement(placement), 0, 0, 0), w.read.str(w.read.a(port, 'Name')) ?? '', kindOf(w, owner, w.read.enm(w.read.a(port, 'PredefinedType'))));
    found.push(one);
    // A port may stand on either side of the relation, so both are looked at.
    if (['RelatingPort', 'RelatedPort'].some((side) => w.relationsOf(port, 'IFCRELCONNECTSPORTS', side).length)) connected.add(one);
  }
  for (const id of SEGMENTS.flatMap((name) => w.index.ofType(name))) {
    // Ports come first: a segment that has a placed one gets no ends from its body, which would
    // give the same places twice.
    if (!withPorts.has(id)) for (const point of pieceOf(id)?.ends ?? []) found.push(end(id, point, '', kindOf(w, id)));
  }
  return { ends: found, connected };
}

/// Those that no end of another element meets.
export function openOf<E extends { point: Readonly<Vec3>; owner: number }>(ends: readonly E[]): E[] {
  // Ends are sorted into cubes of 200 mm, so that each is compared with its neighbours and not
  // with the whole model.
  const cells = new Map<string, E[]>();
  const cell = (value: number) => Math.floor(value / CELL);
  for (const end of ends) {
    const key = end.point.map(cell).join();
    const there = cells.get(key);
    if (there) there.push(end);
    else cells.set(key, [end]);
  }
  // few lie so close to the side of their cell that they may meet one in the next
  const around = (value: number) => [...new Set([cell(value - MEETING), cell(value + MEETING)])];
  // At x = 399 the cells of 397 and 401 are searched, 1 and 2; at 2500 both bounds fall into cell
  // 12, and one lookup is enough.
  return ends.filter(({ point: [x, y, z], owner }) => {
    // Ends of the same element don't close each other, however short the piece is.
    const meets = (other: E) => other.owner !== owner && Math.hypot(other.point[0] - x, other.point[1] - y, other.point[2] - z) <= MEETING;
    return !around(x).some((i) => around(y).some((j) => around(z).some((k) => cells.get(`${i},${j},${k}`)?.some(meets))));
  });
}

/// The element that a port belongs to.
export function ownerOf(w: ModelWriter, port: number): number | null {
  const [nests] = w.relationsOf(port, 'IFCRELNESTS', 'RelatedObjects');
  const [connects] = w.relationsOf(port, 'IFCRELCONNECTSPORTTOELEMENT', 'RelatingPort');
  // Nesting goes before the direct relation between port and element; null means that neither
  // names an owner.
  return (nests === undefined ? undefined : w.read.r(nests, 'RelatingObject')) ?? (connects === undefined ? undefined : w.read.r(connects, 'RelatedElement')) ?? null;
}

/// Older files only say "flow segment"; their type or the port tells what flows.
export function kindOf(w: ModelWriter, owner: number, port = ''): EndKind {
  const type = w.typeOf(owner);
  // The class of the element and that of its type are read as one text, so an IFCFLOWSEGMENT with
  // an IFCPIPESEGMENTTYPE is still found to be a pipe.
  const name = `${w.file.type(owner) ?? ''} ${type === null ? '' : (w.file.type(type) ?? '')}`;
  const predefined = w.read.enm(w.read.a(type ?? owner, 'PredefinedType')) ?? '';
  // Whatever is neither segment nor fitting counts as equipment, valves and dampers too.
  if (!/SEGMENT|FITTING/.test(name)) return 'equipment';
  if (/IFCPIPE/.test(name)) return 'pipe';
  if (/IFCDUCT/.test(name)) return 'duct';
  // Has to come before the test for IFCCABLE, which would match carriers as well.
  if (/IFCCABLECARRIER/.test(name)) return /CONDUIT/.test(predefined) ? 'conduit' : 'tray';
  if (/IFCCABLE/.test(name)) return 'cable';
  // Only here does the port's own type decide; without a known one the kind is `other`, which
  // `compareEnds` lets meet any kind.
  return ({ PIPE: 'pipe', DUCT: 'duct', CABLECARRIER: 'tray', CABLE: 'cable' } as const)[port] ?? 'other';
}

function systemName(w: ModelWriter, id: number): string {
  for (const relation of w.relationsOf(id, 'IFCRELASSIGNSTOGROUP', 'RelatedObjects')) {
    const group = w.read.r(relation, 'RelatingGroup');
    // The first system decides, even when it has no name. An empty `LongName` gives way to `Name`,
    // hence `||`.
    if (w.read.is(group, 'IFCSYSTEM')) return w.read.str(w.read.a(group, 'LongName')) || w.read.str(w.read.a(group, 'Name')) || '';
  }
  return '';
}

// Straight pieces

export interface Piece {
  ends: Vec3[]; // model millimetres
  section: Section;
}

/**
 * The matrix works in the file's units; millimetres come only after it, so callers must pass x, y
 * and z unscaled.
 */
const at = ({ unitMm }: ModelWriter, matrix: Matrix, x: number, y: number, z: number): Vec3 => apply(matrix, x, y, z).map((value) => value * unitMm) as Vec3;

/// A piece whose body is swept along a line. Others have no ends that could be told.
export function readPiece(w: ModelWriter, id: number): Piece | null {
  const { read } = w;
  let matrix = read.placement(read.r(id, 'ObjectPlacement'));
  let items = w.bodyItemsOf(id);
  // A shape shared through a map is drawn elsewhere. Its points go through the map's origin, then
  // the target's operator, then the element's placement, and the product has to keep that order.
  if (items.length === 1 && read.t(items[0]) === 'IFCMAPPEDITEM') {
    const map = read.r(items[0], 'MappingSource');
    matrix = mul(matrix, mul(read.operator(read.r(items[0], 'MappingTarget')), read.axis2(read.r(map, 'MappingOrigin'))));
    items = read.refs(read.a(read.r(map, 'MappedRepresentation'), 'Items'));
  }
  const solid = items.find((item) => ['IFCEXTRUDEDAREASOLID', 'IFCSWEPTDISKSOLID'].includes(read.t(item) ?? ''));
  if (solid === undefined) return null;
  if (read.t(solid) === 'IFCSWEPTDISKSOLID') {
    // Only the first and last point of the line are used, so bends between them don't matter. A
    // line in 2D has no z and gets 0.
    const line = read.curve(read.r(solid, 'Directrix'));
    if (line.length < 2) return null;
    const size = 2 * read.n(solid, 'Radius', 0) * w.unitMm;
    return { ends: [line[0], line[line.length - 1]].map(([x, y, z = 0]) => at(w, matrix, x, y, z)), section: { shape: 'round', w: size } };
  }
  const own = mul(matrix, read.axis2(read.r(solid, 'Position')));
  const depth = read.n(solid, 'Depth', 0);
  const [dx, dy, dz] = read.dir(read.r(solid, 'ExtrudedDirection'), [0, 0, 1])!;
  const profile = read.r(solid, 'SweptArea');
  const place = read.r(profile, 'Position');
  // Items 12 and 13 of the matrix are its shift in x and y. A profile set off from the solid's
  // origin moves both ends with it.
  const [x, y] = place === undefined ? [0, 0] : read.axis2(place).slice(12, 14);
  // The direction counts in the solid's own axes. With a depth of 3000 along z and no offset, the
  // ends are 0,0,0 and 0,0,3000 there, before `own` places them.
  return { ends: [at(w, own, x, y, 0), at(w, own, x + dx * depth, y + dy * depth, dz * depth)], section: sectionOf(w, profile) };
}

function sectionOf({ read, unitMm }: ModelWriter, profile: number | undefined): Section {
  // A size that isn't stated becomes 0, which `compareEnds` takes as unknown.
  const size = (name: string) => read.n(profile, name, 0) * unitMm;
  const type = read.t(profile) ?? '';
  // Only the start of the name is tested, so hollow profiles match too, here and for rectangles.
  if (/^IFCCIRCLE/.test(type)) return { shape: 'round', w: 2 * size('Radius') };
  if (/^IFC(ROUNDED)?RECTANGLE/.test(type)) return { shape: 'rect', w: size('XDim'), h: size('YDim') };
  if (type === 'IFCELLIPSEPROFILEDEF') return { shape: 'oval', w: 2 * size('SemiAxis1'), h: 2 * size('SemiAxis2') };
  return {};
}

// Comparing

const ANY = ['equipment', 'other'];

/**
 * Tells the first thing that keeps two ends apart: kind, then shape, then size. What either end
 * leaves out is not held against it, so null means that no known value speaks against joining
 * them.
 */
export function compareEnds<E extends Pick<ServiceEnd, 'kind' | 'shape' | 'w' | 'h'>>(a: E, b: E): { a: E; b: E; why: 'kind' | 'shape' | 'size' } | null {
  const unlike = (p: number, q: number) => Math.abs(p - q) > 1;
  if (a.kind !== b.kind && !ANY.includes(a.kind) && !ANY.includes(b.kind)) return { a, b, why: 'kind' };
  if (a.shape && b.shape && a.shape !== b.shape) return { a, b, why: 'shape' };
  // An absent height stands for the width: 400 × 200 beside a bare 400 compares 200 with 400 and
  // fails. Sides are not swapped, so 400 × 200 and 200 × 400 differ as well.
  if (a.w && b.w && (unlike(a.w, b.w) || unlike(a.h ?? a.w, b.h ?? b.w))) return { a, b, why: 'size' };
  return null;
}

/// How much higher the second end lies, in mm.
export const heightDifference = (a: Pick<ServiceEnd, 'point'>, b: Pick<ServiceEnd, 'point'>): number => b.point[2] - a.point[2];

interface OnScreen {
  x: number;
  y: number;
}

export function nearestEnd<E extends { p?: Vec3 }>(ends: readonly E[], cursor: OnScreen, project: (p: Vec3) => OnScreen | null, px: number): { end: E } | null {
  let best: E | null = null;
  let least = px;
  for (const end of ends) {
    const seen = end.p && project(end.p);
    const distance = seen ? Math.hypot(seen.x - cursor.x, seen.y - cursor.y) : Infinity;
    // An end just at the limit still counts, and of two equally near the later one wins. Ends
    // without a place on screen are infinitely far and drop out.
    if (distance > least) continue;
    [best, least] = [end, distance];
  }
  return best && { end: best };
}
