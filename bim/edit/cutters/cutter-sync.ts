/// Makes the openings of all cutters again after a change, as far as they differ from those that are there.

import { ownSet, shapeKey } from '../../write/own-sets';
import { invert, mul, type Matrix, type Vec3 } from '../../ifc/geometry/math';
import { readWalls } from '../../walls/wall-model';
import type { ModelWriter } from '../../write/writer';
import { boundsOfSolid, CUTTER_OPEN_PSET, CUTTER_PSET, CUTTER_TYPE, frameOf, outlineOf, readCutters, type Cutter } from './cutters';
import { placeOf, reaches } from './touching';

/**
 * Counts over all cutters of one run. An opening that is replaced counts as made and as dropped;
 * failed counts elements that were reached but could not be cut.
 */
export interface CutterSync {
  made: number;
  dropped: number;
  failed: number;
}

/// Elements that take openings. Doors, windows and what stands in rooms do not.
const SOLID = ['IFCBUILDINGELEMENT', 'IFCBUILTELEMENT'];
/**
 * Tied to the start of the name alone, so longer names such as IFCDOORSTANDARDCASE are left out as
 * well.
 */
const WHOLE = /^IFC(DOOR|WINDOW|CURTAINWALL|SHADINGDEVICE)/;

/// A solid's frame in the world, mm.
export function cutterFrame(w: ModelWriter, { storey, origin, angles }: Pick<Cutter, 'storey' | 'origin' | 'angles'>): Matrix | null {
  // A cutter whose storey is gone has no frame. Otherwise its own frame applies first and the
  // storey's after it.
  const id = w.byGuid(storey);
  return id === null ? null : mul(w.storeyWorld(id), frameOf(origin, angles));
}

interface Touched {
  id: number;
  guid: string;
  curved: boolean;
}

function touchedBy(w: ModelWriter, cutter: Cutter, frame: Matrix, curved: ReadonlySet<number>): Touched[] {
  const box = boundsOfSolid(cutter);
  // Listed targets that no longer exist simply fall away. Listed or not, an element must also be
  // reached by the solid's box.
  const wanted = cutter.targets === 'all' ? elementsOf(w) : cutter.targets.flatMap((guid) => w.productByGuid(guid) ?? []);
  return wanted.filter((id) => reaches(w, id, box, frame)).map((id) => ({ id, guid: w.guidOf(id) ?? '', curved: curved.has(id) }));
}

function elementsOf(w: ModelWriter): number[] {
  const { schema } = w.file;
  // The schemas name the common base class differently, so each name is looked up before its
  // subtypes are asked for.
  const classes = SOLID.filter((name) => schema.has(name)).flatMap((name) => schema.subtypes(name));
  // The set keeps a class from being searched twice, and elements without a shape have nothing to
  // cut.
  return [...new Set(classes)].filter((name) => !WHOLE.test(name)).flatMap((name) => w.index.ofType(name)).filter((id) => w.read.r(id, 'Representation') !== undefined);
}

/**
 * Strays go first, and before the early return: when the last cutter is deleted, its openings must
 * still disappear. After that each cutter is compared with its own openings.
 */
export function syncCutters(w: ModelWriter): CutterSync {
  const result: CutterSync = { made: 0, dropped: 0, failed: 0 };
  const cutters = readCutters(w);
  dropStrays(w, cutters, result);
  if (!cutters.length) return result;
  const curved = new Set(readWalls(w).filter(({ bulge }) => bulge).map(({ id }) => id));
  for (const cutter of cutters) syncCutter(w, cutter, curved, result);
  return result;
}

/// Openings that came along when their element was copied, and those of cutters that are gone.
function dropStrays(w: ModelWriter, cutters: readonly Cutter[], result: CutterSync): void {
  // Ownership is decided by the cutters' own lists, not by what an opening says of itself. A
  // copied opening brings its property set along but is in no list, and so it is found as a stray.
  const own = new Set(cutters.flatMap(({ openings }) => openings.map(({ id }) => id)));
  const strays = w.index.withText('IFCPROPERTYSET', 'Name', CUTTER_OPEN_PSET).flatMap((set) =>
    w.relationsOf(set, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')).filter((id) => !own.has(id))),
  );
  if (strays.length) w.dropProduct([...new Set(strays)]);
  result.dropped += strays.length;
}

function syncCutter(w: ModelWriter, cutter: Cutter, curved: ReadonlySet<number>, result: CutterSync): void {
  // Without a frame nothing is touched, so all openings of this cutter end up dropped below.
  const frame = cutterFrame(w, cutter);
  const touched = frame ? touchedBy(w, cutter, frame, curved) : [];
  // Openings by the GUID of their element. Those whose line has gone in the meantime are passed
  // over, since nothing can be read from them.
  const known = new Map(cutter.openings.filter(({ id }) => w.file.has(id)).map(({ id }) => [ownSet(w, id, CUTTER_OPEN_PSET)?.text('Element') ?? '', id]));
  const openings: number[] = [];
  const failed: string[] = [];
  for (const element of touched) {
    // Curved walls are not tried; they are reported as failed, like elements for which no local
    // frame can be found.
    const local = element.curved ? null : placeIn(w, element.id, frame!);
    if (!local) {
      failed.push(element.guid);
      continue;
    }
    // Holds all that shapes the opening, and its name. The frame is relative to the element, so
    // moving both together calls for no new opening. The axes are fractions, scaled by 10000 to
    // count beside positions in mm.
    const key = shapeKey(cutter.shape, cutter.width, cutter.depth, cutter.height, cutter.diameter, ...cutter.points.flat(), cutter.name, ...local.slice(12, 15), ...local.slice(0, 11).map((value) => value * 1e4));
    const old = known.get(element.guid);
    if (old !== undefined && ownSet(w, old, CUTTER_OPEN_PSET)?.text('ShapeKey') === key) {
      openings.push(old);
      // Taking it out marks it as kept. What remains in known after the loop is outdated or
      // belongs to elements no longer reached.
      known.delete(element.guid);
      continue;
    }
    openings.push(makeOpening(w, cutter, element, local, key));
    result.made++;
  }
  if (known.size) w.dropProduct([...known.values()]);
  result.dropped += known.size;
  result.failed += failed.length;
  assign(w, cutter, openings);
  const text = failed.join(',');
  // Written just when the list differs, so that a run without changes leaves the cutter's line
  // alone. An empty text clears earlier failures.
  if ((ownSet(w, cutter.id, CUTTER_PSET)?.text('Failed') ?? '') !== text) w.upsertPset(cutter.id, CUTTER_PSET, [['Failed', 'IFCTEXT', text]]);
}

/// The solid's frame in an element's own axes, mm.
function placeIn(w: ModelWriter, id: number, frame: Matrix): Matrix | null {
  // An element without a placement, or with one that cannot be inverted, gives null, and the
  // caller notes it as failed.
  const back = w.read.r(id, 'ObjectPlacement') === undefined ? undefined : invert(placeOf(w, id));
  return back ? mul(back, frame) : null;
}

function makeOpening(w: ModelWriter, cutter: Cutter, { id: element, guid }: Touched, m: Matrix, key: string): number {
  const axis = (at: number): Vec3 => [m[at], m[at + 1], m[at + 2]];
  // Hung on the element's own placement, so the opening follows when the element moves. From the
  // matrix come the origin at 12, the z axis at 8 and the x axis at 0.
  const placement = w.make('IFCLOCALPLACEMENT', w.H(w.read.r(element, 'ObjectPlacement')!), w.H(w.axisFrame(axis(12), axis(8), axis(0))));
  const id = w.makeNamed('IFCOPENINGELEMENT', {
    GlobalId: w.guid(),
    OwnerHistory: w.ownerHistory(),
    Name: w.L(cutter.name),
    ObjectType: w.L(CUTTER_TYPE),
    ObjectPlacement: w.H(placement),
    ...(w.v4 && { PredefinedType: w.E('RECESS') }),
  });
  const outline = outlineOf(cutter);
  // Where there is no outline the solid is round: a diameter of 300 gives a radius of 150 about
  // the origin.
  const profile = outline
    ? w.profile(outline)
    : w.makeNamed('IFCCIRCLEPROFILEDEF', { ProfileType: w.E('AREA'), Position: w.H(w.make('IFCAXIS2PLACEMENT2D', w.H(w.point2(0, 0)), null)), Radius: w.round(w.u(cutter.diameter / 2)) });
  w.setShape(id, [w.rep('body', 'Body', 'SweptSolid', [w.extrude(profile, 0, cutter.height)])]);
  w.makeNamed('IFCRELVOIDSELEMENT', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingBuildingElement: w.H(element), RelatedOpeningElement: w.H(id) });
  // The next run depends on these: Element finds the opening again, ShapeKey tells whether it
  // still fits, and the set's name is how strays are searched for.
  w.upsertPset(id, CUTTER_OPEN_PSET, [
    ['Cutter', 'IFCIDENTIFIER', cutter.guid],
    ['Element', 'IFCIDENTIFIER', guid],
    ['ShapeKey', 'IFCIDENTIFIER', key],
  ]);
  return id;
}

function assign(w: ModelWriter, { id, rel }: Cutter, openings: readonly number[]): void {
  const still = rel !== null && w.file.has(rel);
  // A group relation must relate at least one object, so an empty one is removed rather than
  // emptied.
  if (!openings.length) {
    if (still) w.remove(rel);
    return;
  }
  const list = openings.map((opening) => w.H(opening));
  // The relation may have vanished along with its openings, in which case a new one is made. An
  // existing one is rewritten only if the list or its order changed.
  if (!still) w.makeNamed('IFCRELASSIGNSTOGROUP', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: list, RelatingGroup: w.H(id) });
  else if (w.read.refs(w.read.a(rel, 'RelatedObjects')).join() !== openings.join()) w.write({ ...w.touch(rel), RelatedObjects: list });
}
