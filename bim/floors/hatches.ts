/// Access hatches: a trap door at the underside of a floor or ceiling, with the vertical opening that it owns. A
/// hatch follows its host and goes with it.

import { along, direction, inPolygon, polygonArea, segmentsCross, type Point, type Polygon } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { addElement, setBody, storeyId } from '../write/elements';
import { fieldRows, flag, identifier, inUse, label, length, ownSet, readFields, real, shapeKey, size, type ValuesOf } from '../write/own-sets';
import { edgesOf } from '../plan/geometry/space-geometry';
import { hostsOf, type Host } from './hosts';
import { addShaft, changeShaft, readShafts, syncOpenings } from './shafts';

export const HATCH_PSET = 'Orvane_Hatch';
/**
 * One table serves both reading and writing, so a property name changed here would no longer match
 * the sets already in a model.
 */
const FIELDS = {
  host: identifier('Host'),
  hostKind: label('HostKind'),
  x: length('X', 0), // the middle, in the storey's plan
  y: length('Y', 0),
  width: size('Width', 0),
  length: size('Length', 0),
  rot: real('Rotation'), // degrees
  ladder: flag('Ladder'),
  key: identifier('ShapeKey'),
};

/**
 * The corners are worked out from the middle, size and turn on reading and are not stored, so code
 * that changes those fields must set the points anew.
 */
export interface Hatch extends ValuesOf<typeof FIELDS> {
  id: number;
  guid: string;
  name: string;
  storey: number | null;
  points: Point[]; // its corners in plan
}

type HatchSize = Pick<Hatch, 'x' | 'y' | 'width' | 'length' | 'rot'>;

const PANEL = 40; // mm, thickness of the leaf
const RAIL = 40;

/// The corners of a rectangle from its middle, its size and its turn.
export function cornersOf({ x, y, width, length: long, rot }: HatchSize): Point[] {
  const [u, v] = [direction((rot * Math.PI) / 180), direction((rot * Math.PI) / 180 + Math.PI / 2)];
  // i and j pick the side. With the middle at (1000, 2000), 600 wide, 900 long and no turn, the
  // first corner is (700, 1550) and the third (1300, 2450).
  const at = (i: number, j: number) => along(along([x, y], u, (i * width) / 2), v, (j * long) / 2);
  return [at(-1, -1), at(1, -1), at(1, 1), at(-1, 1)];
}

export function readHatches(w: ModelWriter): Hatch[] {
  if (!inUse(w, HATCH_PSET)) return [];
  const found: Hatch[] = [];
  for (const id of w.index.ofType('IFCDOOR')) {
    const set = ownSet(w, id, HATCH_PSET);
    if (!set) continue;
    const fields = readFields(set, FIELDS);
    const name = w.read.str(w.read.a(id, 'Name')) ?? '';
    found.push({ ...fields, id, guid: w.guidOf(id) ?? '', name, storey: w.storeyOf(id), points: cornersOf(fields) });
  }
  return found;
}

/// Whether a hatch lies on a host, clear of its edge and of its holes.
export function liesOn({ outline: { poly, holes } }: Host, corners: Polygon): boolean {
  // Corners inside are not enough on an outline with a notch: a side of the hatch can still run
  // across it, which the crossing test below finds.
  if (!corners.every((corner) => inPolygon(poly, corner))) return false;
  const crosses = edgesOf({ poly, holes }).some(([a, b]) => edgesOf(corners).some(([c, d]) => segmentsCross(a, b, c, d)));
  // A hole wholly inside the hatch, or a hatch wholly inside a hole, crosses no edge, so each is
  // tested for holding the other's corners.
  const holed = holes.some((hole) => hole.some((p) => inPolygon(corners, p)) || corners.some((p) => inPolygon(hole, p)));
  return !crosses && !holed;
}

/// The host that a hatch belongs to: the smallest it lies on, so that one in a raised area belongs to the area.
export function hostFor(w: ModelWriter, hatch: { storey: number; kind: string; points: Polygon }, hosts: readonly Host[] = hostsOf(w)): Host | undefined {
  const kinds = hatch.kind === 'floor' ? ['floor', 'drawnfloor'] : ['ceiling'];
  // Areas lose their sign first, so the direction in which a ring is drawn does not affect the
  // choice.
  return hosts
    .filter((host) => kinds.includes(host.kind) && host.storey === hatch.storey && liesOn(host, hatch.points))
    .sort((a, b) => Math.abs(polygonArea(a.outline.poly)) - Math.abs(polygonArea(b.outline.poly)))[0];
}

/// Writes a hatch's panel at its host's underside; false when it stands there already.
export function writeHatch(w: ModelWriter, hatch: Hatch, host: Host): boolean {
  const { x, y, width, length: long, rot, ladder } = hatch;
  const z = host.zRel[0];
  // The underside and the host's GlobalId are in the key, so a hatch is written again when its
  // floor gets thicker or it passes to another host, even if its rectangle stays.
  const key = shapeKey(x, y, width, long, rot, ladder, z, host.guid);
  if (key === hatch.key) return false;
  const solids = [w.extrude(w.profile(cornersOf(hatch)), z, PANEL)];
  if (ladder) {
    const u = direction((rot * Math.PI) / 180);
    for (const side of [-1, 1]) {
      // A rail's middle is 80 mm in from the side: on a hatch 600 wide the two stand 220 either
      // way from the centre. They stop 50 mm short of each end.
      const [cx, cy] = along([x, y], u, side * (width / 2 - 80));
      solids.push(w.extrude(w.profile(cornersOf({ x: cx, y: cy, width: RAIL, length: long - 100, rot })), z + PANEL, 140));
    }
  }
  setBody(w, hatch.id, solids);
  // The present host and the new key come after the spread so that they replace the old ones; the
  // next sync compares against this key.
  w.upsertPset(hatch.id, HATCH_PSET, [...fieldRows(w, FIELDS, { ...hatch, host: host.guid, hostKind: host.kind, key }), ['TrapDoor', 'IFCBOOLEAN', true]]);
  w.upsertPset(hatch.id, 'Pset_DoorCommon', [['IsExternal', 'IFCBOOLEAN', false]]);
  return true;
}

/// Brings hatches in step with their hosts. One whose host or whose opening is gone goes too.
export function syncHatches(w: ModelWriter): number {
  const hatches = readHatches(w);
  if (!hatches.length) return 0;
  const hosts = new Map(hostsOf(w).map((host) => [host.guid, host]));
  const cuts = new Map(readShafts(w).map((cut) => [cut.owner, cut]));
  let changed = 0;
  for (const hatch of hatches) {
    const [host, cut] = [hosts.get(hatch.host), cuts.get(hatch.guid)];
    // The panel, the shaft that it owns and that shaft's openings go together, so no opening stays
    // behind without its hatch.
    if (!host || !cut) {
      w.dropProduct([hatch.id, ...(cut ? [cut.id, ...cut.openings.map(({ id }) => id)] : [])]);
      changed++;
    } else if (writeHatch(w, hatch, host)) changed++;
  }
  return changed;
}

export interface NewHatch extends HatchSize {
  storey: string; // GlobalId
  kind: 'floor' | 'ceiling';
  ladder?: boolean;
}

/**
 * Both limits are allowed, and NaN is refused since it fails the comparisons.
 */
const checkSize = (...sizes: number[]) => sizes.every((each) => each >= 150 && each <= 3000) || refuse('model.err.hatch.size');

export const placeHatch = ({ storey, kind, ladder = false, ...rect }: NewHatch) =>
  op((w) => {
    checkSize(rect.width, rect.length);
    const on = storeyId(w, storey);
    const points = cornersOf(rect);
    // Size and host are settled before addElement, so a refusal comes before the door is made.
    const host = hostFor(w, { storey: on, kind, points }) ?? refuse('model.err.hatch.host');
    const name = t('model.hatch');
    const { id, guid } = addElement(w, { className: 'IFCDOOR', storey: on, name, predefined: 'TRAPDOOR' });
    writeHatch(w, { ...rect, id, guid, name, ladder, points, storey: on, host: host.guid, hostKind: host.kind, key: '' }, host);
    // The owner ties the opening to the hatch; without it syncHatches would find no cut and drop
    // the hatch.
    addShaft(w, { kind: 'vertical', storey, points, host: host.guid, owner: guid, name });
    syncOpenings(w);
    return { id, ids: [id] };
  });

export const changeHatch = (guid: string, changes: Partial<HatchSize & { ladder: boolean }>) =>
  op((w) => {
    const old = readHatches(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    const hatch = { ...old, ...changes };
    checkSize(hatch.width, hatch.length);
    // The spread brought the old corners along, and the host search, the panel and the shaft below
    // all use these.
    hatch.points = cornersOf(hatch);
    // A stored drawnfloor counts as floor here, so a moved hatch may pass between the two sorts of
    // floor but not from a ceiling to a floor.
    const kind = old.hostKind === 'ceiling' ? 'ceiling' : 'floor';
    const host = hostFor(w, { storey: old.storey ?? 0, kind, points: hatch.points }, hostsOf(w)) ?? refuse('model.err.hatch.host');
    writeHatch(w, hatch, host);
    const cut = readShafts(w).find(({ owner }) => owner === guid);
    if (cut) changeShaft(w, cut.guid, { points: hatch.points, host: host.guid });
    syncOpenings(w);
    return { id: hatch.id, ids: [hatch.id] };
  });

export const removeHatches = (guids: readonly string[]) =>
  op((w) => {
    const gone = readHatches(w).filter(({ guid }) => guids.includes(guid));
    const cuts = readShafts(w).filter(({ owner }) => gone.some(({ guid }) => guid === owner));
    if (gone.length) w.dropProduct([...gone.map(({ id }) => id), ...cuts.flatMap(({ id, openings }) => [id, ...openings.map((each) => each.id)])]);
    // The hosts are named for syncOpenings because the shafts that pointed at them are gone by
    // now.
    const freed = new Set(gone.map(({ host }) => host));
    if (freed.size) syncOpenings(w, { freed });
    return { id: null, ids: [] };
  });
