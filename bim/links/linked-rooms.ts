/// The rooms of linked models, where they lie in the open one: lighting and loads take them where the open model has no
/// walls of its own. They are the spaces that the other file has, else what its walls enclose.

import { anticlockwise, inPolygon, polygonArea, type Point } from '../../base/plane';
import { t } from '../../shell/texts/i18n';
import { FLOOR_PSET } from '../building/massing/mass-options';
import { apply, pointThrough, type Matrix } from '../ifc/geometry/math';
import { readLevels } from '../model/levels';
import { chainLoops, triCut } from '../plan/cut/plane-cut';
import { AREA_PSET } from '../spaces/areas';
import { namedRooms } from '../walls/loops/named-rooms';
import { storeyLoops } from '../walls/loops/storey-loops';
import { clean } from '../walls/faces';
import { perFile } from '../write/readings';
import type { ModelWriter } from '../write/writer';

/// A link whose file is open.
export interface LinkEntry {
  id: string;
  name: string;
  m: Matrix; // from its file's mm to the open model's mm
  w: ModelWriter; // only read
}

interface OwnRoom {
  guid: string; // of its space; empty for what walls enclose
  name: string;
  poly: Point[]; // mm of the file
  holes: Point[][];
  z: number; // of its floor
  how: 'space' | 'walls';
}

export interface LinkedRoom extends OwnRoom {
  storey: number | null; // of the open model, on which it stands
  level: string; // its name
  link: string;
  linkName: string;
}

/// A link's id or name; all of them for nothing, "links", "all" and "auto".
export function pickLinks(links: readonly LinkEntry[], which = 'links'): readonly LinkEntry[] {
  if (['', 'links', 'all', 'auto'].includes(which)) return links;
  return links.filter(({ id, name }) => id === which || name.toLowerCase() === which.toLowerCase());
}

const BUILD_UP = 500; // mm that a floor may lie below its storey
const ABOVE_FLOOR = 20; // mm at which a space is cut

/// Read once for each copy of the file that is opened.
const kept = perFile(() => ({ rooms: null as OwnRoom[] | null }));

export function ownRooms(w: ModelWriter): readonly OwnRoom[] {
  const known = kept(w.file);
  if (!known.rooms) {
    const spaces = spaceRooms(w);
    known.rooms = spaces.length ? spaces : wallRooms(w);
  }
  return known.rooms;
}

function spaceRooms(w: ModelWriter): OwnRoom[] {
  return w.index.ofType('IFCSPACE').flatMap((id): OwnRoom[] => {
    // areas and studies of our own lie over the rooms
    if (w.defs(id).some(({ def }) => [AREA_PSET, FLOOR_PSET].includes(w.psetName(def)))) return [];
    const text = (attribute: string) => (w.read.str(w.read.a(id, attribute)) ?? '').trim();
    const floor = floorOf(w, id);
    // many programs say the long name in the short one, too
    const [short, long] = [text('Name'), text('LongName')];
    const name = (short.includes(long) ? short : long.includes(short) ? long : `${short} ${long}`) || `Space #${id}`;
    return floor ? [{ guid: text('GlobalId'), name, ...floor, how: 'space' }] : [];
  });
}

/// The outline of a body just above its lowest face; null where it has none, or can't be read.
function floorOf(w: ModelWriter, id: number): Pick<OwnRoom, 'poly' | 'holes' | 'z'> | null {
  let triangles: number[];
  try {
    triangles = w.trianglesOf(id);
  } catch {
    return null;
  }
  const [X, Y, Z] = [0, 1, 2].map((axis) => triangles.filter((_, i) => i % 3 === axis));
  const [low, high] = Z.reduce(([least, most], z) => [Math.min(least, z), Math.max(most, z)], [Infinity, -Infinity]);
  const segments: number[] = [];
  for (let at = 0; at < X.length; at += 3) triCut(X, Y, Z, at, at + 1, at + 2, low + Math.min(ABOVE_FLOOR, (high - low) / 2), segments);
  const rings = chainLoops(segments).map((loop) => clean(Array.from({ length: loop.length / 2 - 1 }, (_, i): Point => [loop[2 * i], loop[2 * i + 1]])));
  const [poly, ...others] = rings.filter((ring) => ring.length > 2).sort((a, b) => Math.abs(polygonArea(b)) - Math.abs(polygonArea(a)));
  return poly ? { poly: anticlockwise(poly), holes: others.filter(([p]) => inPolygon(poly, p)).map((hole) => anticlockwise(hole).reverse()), z: low } : null;
}

function wallRooms(w: ModelWriter): OwnRoom[] {
  let n = 0;
  return readLevels(w).flatMap(({ id, elevation }) => {
    const world = w.storeyWorld(id);
    const out = (points: readonly Point[]) => points.map(pointThrough(world));
    const names = namedRooms(w, id);
    return storeyLoops(w, id).rooms.map(({ poly, holes }): OwnRoom => {
      const named = names.find(({ seed }) => inPolygon(poly, seed));
      return { guid: '', name: named?.name || t('vent.room', { n: ++n }), poly: out(poly), holes: holes.map(out), z: elevation, how: 'walls' };
    });
  });
}

export function linkRooms(w: ModelWriter, links: readonly LinkEntry[]): LinkedRoom[] {
  const levels = readLevels(w);
  return links.flatMap(({ id: link, name: linkName, m, w: other }) =>
    ownRooms(other).map((room): LinkedRoom => {
      const placed = (points: readonly Point[]) => points.map(([x, y]) => apply(m, x, y, room.z).slice(0, 2) as Point);
      const [x, y] = room.poly[0];
      const z = apply(m, x, y, room.z)[2];
      const on = levels.findLast(({ elevation }) => elevation <= z + BUILD_UP);
      return { ...room, poly: placed(room.poly), holes: room.holes.map(placed), z, storey: on?.id ?? null, level: on?.name ?? '', link, linkName };
    }),
  );
}
