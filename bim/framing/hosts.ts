/// What can be framed: walls with studs, floors and roofs. One pass over a model reads each of them once.

import { angleOf, anticlockwise, type Point, type Polygon } from '../../base/plane';
import { t } from '../../shell/texts/i18n';
import { readDrawnFloors } from '../floors/drawn-floors';
import { shortSideDirection, type FloorFrame } from '../floors/framing';
import { floorLoop, readLoopFloors } from '../floors/loop-floors';
import { readLevels } from '../model/levels';
import { readRoofs, placedRoof } from '../roofs/roofs';
import { loopReader } from '../walls/loops/storey-loops';
import { readWalls } from '../walls/wall-model';
import { bodyOutline } from '../write/elements';
import type { ModelWriter } from '../write/writer';
import { frameFloor, type JoistSize } from './frame-floor';
import { frameRoof } from './frame-roof';
import { frameWall } from './frame-wall';
import type { FramingOptions } from './framings';
import { activeTji, joistFor, tjiStatement } from './joist-tables';
import { sizeFor, type Load } from './lumber';
import type { FramePiece } from './pieces';
import { framedWall, studBand, type WallContext } from './wall-hosts';

export interface Host {
  kind: 'wall' | 'floor' | 'roof';
  guid: string;
  storey: number; // whose plan its pieces stand in
}

/// `key` tells all that the pieces follow from; they are only made when it has changed.
export type Framed = { key: unknown; place: FramePlace; pieces: () => FramePiece[]; table?: UsedTable } | { error: string };

/// The span table that a frame was made with.
export interface UsedTable {
  table: string;
  example: boolean;
  assumptions: string;
}

/// Where a frame stands in the plan of its storey. One that only moves keeps its pieces.
export interface FramePlace {
  at: Point;
  angle: number; // degrees
}
/**
 * Floors and roofs take their outlines in plan coordinates, so their place stays at zero and a
 * move shows up as a changed key.
 */
const ORIGIN: FramePlace = { at: [0, 0], angle: 0 };

export interface Hosts {
  find(guid: string): Host | null;
  frame(guid: string, options: FramingOptions): Framed | null; // null when the host is gone
}

/// Projects in feet or inches are framed with inch sizes.
export const isMetricModel = (w: ModelWriter): boolean => Math.abs(w.unitMm / 25.4 - Math.round(w.unitMm / 25.4)) > 1e-6;

const RIM = 45; // mm, of the boards round I-joists
const SHEATHING = 22; // mm over the joists of a floor that doesn't say

interface FloorHost {
  id: number;
  storey: number;
  poly: Polygon;
  holes: readonly Polygon[];
  offset: number;
  thickness: number;
  frame: FloorFrame | null;
}

/**
 * Walls and levels are read here and shared by both methods, while floors wait until a guid turns
 * out not to be a wall's. What is read stays as it was, so an edited model needs a new call.
 */
export function hostsIn(w: ModelWriter): Hosts {
  const walls = new Map(readWalls(w).map((wall) => [wall.guid, wall]));
  const metric = isMetricModel(w);
  const context: WallContext = { walls, surfaces: {}, metric };
  const levels = readLevels(w);
  const loops = loopReader(w, levels);

  let floors: Map<string, () => FloorHost | null> | null = null;
  // The map holds functions, so the loop of a floor is only looked for when that floor is asked
  // for. Null comes back for an unknown guid, for a floor without a storey and for one whose loop
  // isn't found.
  const floorOf = (guid: string): FloorHost | null => {
    floors ??= new Map([
      ...readLoopFloors(w).map((floor) => [floor.guid, (): FloorHost | null => {
        const loop = floor.storey === null ? undefined : floorLoop(floor, loops(floor.storey));
        return loop ? { ...floor, storey: floor.storey!, poly: loop.poly, holes: loop.holes } : null;
      }] as const),
      ...readDrawnFloors(w).map((floor) => [floor.guid, () => (floor.storey === null ? null : { ...floor, storey: floor.storey, poly: floor.points, holes: [] })] as const),
    ]);
    return floors.get(guid)?.() ?? null;
  };
  const roofOf = (guid: string) => {
    const roof = readRoofs(w).find((each) => each.guid === guid);
    return roof ? placedRoof(roof, levels, loops) : null;
  };
  // Load and spacing are set first and the span comes later, because the framing code only knows a
  // span once it has laid out its pieces.
  const joist = (load: Load, spacing: number) => (span: number): JoistSize => {
    const { size, over } = sizeFor(span, spacing, load, metric);
    return { name: size.name, t: size.t, d: size.d, over };
  };

  return {
    find(guid) {
      const wall = walls.get(guid);
      // A wall without a stud band ends the search with null. It isn't looked up among the floors
      // and roofs.
      if (wall) return studBand(wall) ? { kind: 'wall', guid, storey: wall.storey } : null;
      const floor = floorOf(guid);
      if (floor) return { kind: 'floor', guid, storey: floor.storey };
      const roof = roofOf(guid);
      return roof ? { kind: 'roof', guid, storey: roof.wallsLv.id } : null;
    },
    frame(guid, { spacing, corners, blocking, floorDir, floorMode, roofMode }) {
      const wall = walls.get(guid);
      if (wall) {
        const framed = framedWall(w, wall, { spacing, corners, blocking }, context);
        if (!framed) return { error: 'res.err.noframe' };
        // The geometry and the function for the top are taken out of what goes into the key. The
        // stations with their heights stand in for the function, and the size is given by its
        // name.
        const { geom: _, top, size, breaks, ...rest } = framed;
        // The top is sampled at both ends and at each break between them: with breaks at 1000 and
        // 2500 on a wall from 0 to 4000, the key holds the heights at 0, 1000, 2500 and 4000.
        const stations = [framed.from, ...breaks, framed.to];
        // The place is the point where the framed part starts, turned by the wall's tangent there,
        // from radians to degrees: a quarter of pi becomes 45.
        const place = { at: framed.geom.at(framed.from), angle: (angleOf(framed.geom.tan(framed.from)) * 180) / Math.PI };
        return { place, key: ['wall', wall.a, wall.b, wall.bulge * 1000, size.name, stations, stations.map(top), rest], pieces: () => frameWall(framed) };
      }
      const floor = floorOf(guid);
      if (floor) {
        const { poly, offset, thickness, frame } = floor;
        const holes = [...floor.holes, ...floorOpenings(w, floor.id)];
        // A floor without framing of its own gives up at most a quarter of its thickness to the
        // sheathing: 60 mm leaves a cover of 15, and from 88 mm on it is the full 22.
        const cover = frame?.construction === 'framed' ? frame.sheathing : Math.min(SHEATHING, thickness / 4);
        // The person's choice of x or y comes first, then the direction of a floor that is already
        // framed, and last the short side of its outline.
        const direction = floorDir === 'x' ? 0 : floorDir === 'y' ? 90 : frame?.construction === 'framed' ? frame.direction : shortSideDirection(poly);
        // The joists' top lies below the floor's by the cover: an offset of 0 with a cover of 22
        // gives -22. Outline and holes are all brought to one turning direction first.
        const framed = { poly: anticlockwise(poly), holes: holes.map(anticlockwise), direction, spacing, top: offset - cover };
        // The key carries the unit system because the lumber sizes follow from it. The I-joist key
        // has a fixed word in that place.
        if (floorMode === 'lumber') return { place: ORIGIN, key: ['floor', framed, metric], pieces: () => frameFloor({ ...framed, sizeFor: joist('floor', spacing) }) };
        // the table in use counts when the frame is made: another person's doesn't change it
        const { id, example } = activeTji();
        // No case is named, so the statement tells of the table's first one, which is also the
        // case that the joists are sized by.
        const assumptions = tjiStatement(activeTji(), undefined, t).join('\n');
        // The statement is taken now, but the joists look up the table in use when the pieces are
        // made. Make the pieces before another table is set, or the two can differ.
        return { place: ORIGIN, key: ['floor', framed, 'tji'], table: { table: id, example, assumptions }, pieces: () => frameFloor({ ...framed, sizeFor: (span) => iJoist(span, spacing) }) };
      }
      const placed = roofOf(guid);
      // Null means that the model has no product of this guid any more. One that is there but
      // can't be placed as a roof gives an error instead.
      if (!placed) return w.productByGuid(guid) === null ? null : { error: 'res.err.fr.open' };
      const { plan, outline, plate, wallsLv } = placed;
      const tops = loops(wallsLv.id).walls.filter(({ storey }) => storey === wallsLv.id).map(({ baseOffset, height }) => baseOffset + height);
      // The highest wall top of the storey carries the roof: tops at 2700 and 2800 give 2800.
      // Without walls the maximum of nothing would be minus infinity, so the level's height is
      // used.
      const bearing = tops.length ? Math.max(...tops) : wallsLv.height;
      const poly = anticlockwise(outline.poly);
      const faces = plan.faces.map((face) => [face.poly, face.slope * 1000, face.eaveAt ?? 0]);
      return {
        place: ORIGIN,
        key: ['roof', poly, faces, plate, bearing, spacing, roofMode, metric],
        pieces: () => frameRoof({ plan, outline: poly, plate, bearing, spacing, mode: roofMode, rafter: joist('rafter', spacing), ceiling: joist('ceiling', spacing) }),
      };
    },
  };
}

/**
 * Turns the joist chosen for a span into a size with a drawn section, and adds a solid board of
 * the same depth.
 */
function iJoist(span: number, spacing: number): JoistSize {
  const { name, t: wide, d, web, flange, over } = joistFor(activeTji(), span, spacing);
  // The web stands in the middle of the flanges: with a width of 58 and a web of 10 it runs from
  // 24 to 34.
  const [low, high] = [(wide - web) / 2, (wide + web) / 2];
  const section: Point[] = [[0, 0], [wide, 0], [wide, flange], [high, flange], [high, d - flange], [wide, d - flange], [wide, d], [0, d], [0, d - flange], [low, d - flange], [low, flange], [0, flange]];
  return { name, t: wide, d, over, section, solid: { name: `LVL ${RIM}x${Math.round(d)}`, t: RIM, d, over: false } };
}

/// The outlines of what is cut out of a floor. Openings of other shapes are not framed round.
export const floorOpenings = (w: ModelWriter, floor: number): Polygon[] =>
  (w.hostIndex().voids.get(floor) ?? []).flatMap((opening) => {
    // An outline needs at least three points. Openings that give fewer are left out, and the
    // joists run on as if they weren't there.
    const points = bodyOutline(w, opening);
    return points.length > 2 ? [points] : [];
  });
