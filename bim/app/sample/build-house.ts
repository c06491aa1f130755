/// The sample house: two storeys under a gabled roof, drawn with the same operations that a person's tools use,
/// so that everything in it can be edited. Lengths are millimetres; the entrance looks south (-y).

import type { Point } from '../../../base/plane';
import { addElement, setBody } from '../../write/elements';
import { addFloorOpening, placeDrawnFloor } from '../../floors/floor-ops';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { readLevels } from '../../model/levels';
import { placeRoofOnWalls } from '../../roofs/roof-on-walls';
import { nameRoom } from '../../spaces/room-ops';
import { readRooms } from '../../spaces/spaces';
import * as engine from '../../ifc/engine';
import { deriveAfter } from '../../building/rederive';
import { IfcEditor } from '../../model/editor';
import { addOpening } from '../../walls/openings/opening-writer';
import { drawWalls } from '../../walls/wall-ops';
import { readWalls } from '../../walls/wall-model';
import { GuidTape } from '../../write/global-id';
import { op, type Operation } from '../../write/operation';
import { ModelWriter } from '../../write/writer';
import { newBuilding } from '../../write/new-building';

const WIDE = 9600;
const DEEP = 7800;
/**
 * By storey, ground first. Their sums are the elevations: 0, 2800 and 5400.
 */
const HEIGHTS = [2800, 2600];
const OUTER = 'ext-300';
const THICK = 300;
const PITCH = 38; // degrees
const SEAT = 80; // by which the roof's upper face passes over the top outer edge of the walls
const INNER = 'generic-100';
/// Centre lines of the inner walls, the same on both storeys.
const WEST = 5200;
const EAST = 7300;
/**
 * A y, while the two above are x. No wall is drawn here between WEST and EAST, so the middle strip
 * stays one room over the whole depth.
 */
const ACROSS = 4300;

/**
 * Counts the rises, not the blocks: `stair` makes one block fewer, and the upper floor is the last
 * step.
 */
const STEPS = 16;
const GOING = 240;
const STAIR = { x: WEST + 70, y: 2300, width: 900 };

/**
 * Names no wall: `placedIn` finds the nearest one. The point may therefore lie on the outer face,
 * 150 from the wall's centre line.
 */
interface Hole {
  type: string;
  x: number; // the point of the plan where its middle stands
  y: number;
  width: number;
  height: number;
  sill?: number;
}

/**
 * The outer index is the storey, ground first, as in ROOMS and FURNITURE.
 */
const HOLES: Hole[][] = [
  [
    { type: 'door-glazed', x: 6600, y: 0, width: 1000, height: 2150 },
    { type: 'door-sliding', x: 2700, y: 0, width: 2600, height: 2150 },
    { type: 'win-casement', x: 8500, y: 0, width: 1000, height: 1200, sill: 900 },
    { type: 'win-slider', x: 0, y: 2300, width: 1800, height: 1300, sill: 800 },
    { type: 'win-slider', x: 0, y: 6100, width: 1400, height: 1100, sill: 1000 },
    { type: 'win-picture', x: 2700, y: DEEP, width: 2000, height: 1300, sill: 900 },
    { type: 'win-casement', x: WIDE, y: 2200, width: 1200, height: 1200, sill: 900 },
    { type: 'win-casement', x: WIDE, y: 6000, width: 700, height: 700, sill: 1400 },
    { type: 'door-single', x: WEST, y: 1300, width: 885, height: 2100 },
    { type: 'door-double', x: 2700, y: ACROSS, width: 1600, height: 2100 },
    { type: 'door-single', x: EAST, y: 1300, width: 885, height: 2100 },
    { type: 'door-single', x: EAST, y: 5300, width: 760, height: 2100 },
  ],
  [
    { type: 'win-casement', x: 2700, y: 0, width: 1600, height: 1200, sill: 900 },
    { type: 'win-casement', x: 8500, y: 0, width: 1000, height: 1200, sill: 900 },
    { type: 'win-casement', x: 6250, y: 0, width: 900, height: 1200, sill: 900 },
    { type: 'win-casement', x: 2700, y: DEEP, width: 1600, height: 1200, sill: 900 },
    { type: 'win-casement', x: 0, y: 2200, width: 1000, height: 1300, sill: 900 },
    { type: 'win-casement', x: WIDE, y: 6000, width: 700, height: 700, sill: 1400 },
    { type: 'door-single', x: WEST, y: 1300, width: 885, height: 2100 },
    { type: 'door-single', x: WEST, y: 6900, width: 800, height: 2100 },
    { type: 'door-single', x: EAST, y: 1300, width: 885, height: 2100 },
    { type: 'door-single', x: EAST, y: 5300, width: 760, height: 2100 },
  ],
];

/// Names of the rooms, by where between the inner walls they lie: west, middle, east, each south and north.
const ROOMS = [
  [['Living room', 'Kitchen'], ['Hall', 'Hall'], ['Study', 'Bathroom']],
  [['Bedroom', 'Children'], ['Landing', 'Landing'], ['Office', 'Bathroom']],
];

/**
 * Red, green and blue, each from 0 to 1.
 */
type Colour = readonly [number, number, number];
const PLASTER: Colour = [0.91, 0.88, 0.81];
const WHITE: Colour = [0.95, 0.94, 0.92];
const STONE: Colour = [0.8, 0.78, 0.74];
const TILES: Colour = [0.55, 0.56, 0.56];
const WOOD: Colour = [0.78, 0.6, 0.41];
const CLOTH: Colour = [0.55, 0.62, 0.68];
const LEAVES: Colour = [0.58, 0.68, 0.48];

/**
 * Two opposite corners, the lower one first. Heights count from the storey's own floor, so
 * furniture upstairs starts at 0 too.
 */
type Box = [x0: number, y0: number, z0: number, x1: number, y1: number, z1: number];

/// Enough furniture to see what the rooms are for, made of blocks.
const FURNITURE: [name: string, colour: Colour, boxes: Box[]][][] = [
  [
    ['Sofa', CLOTH, [[500, 1200, 0, 1350, 3400, 400], [500, 1200, 400, 750, 3400, 800], [750, 1200, 400, 1350, 1400, 600], [750, 3200, 400, 1350, 3400, 600]]],
    ['Low table', WOOD, [[1900, 1900, 330, 2500, 2900, 380], [1950, 1950, 0, 2030, 2030, 330], [2370, 1950, 0, 2450, 2030, 330], [1950, 2770, 0, 2030, 2850, 330], [2370, 2770, 0, 2450, 2850, 330]]],
    ['Kitchen units', WHITE, [[340, 6880, 0, 4900, 7480, 880]]],
    ['Worktop', STONE, [[320, 6860, 880, 4920, 7480, 920]]],
    ['Table', WOOD, [[500, 4900, 700, 1350, 6400, 745], [580, 4980, 0, 660, 5060, 700], [1190, 4980, 0, 1270, 5060, 700], [580, 6240, 0, 660, 6320, 700], [1190, 6240, 0, 1270, 6320, 700]]],
    ['Desk', WOOD, [[7900, 3500, 700, 9250, 4150, 740], [7900, 3500, 0, 7940, 4150, 700], [9210, 3500, 0, 9250, 4150, 700]]],
    ['Bath', WHITE, [[7420, 6750, 0, 9250, 7450, 560]]],
  ],
  [
    ['Double bed', CLOTH, [[400, 1300, 0, 2400, 3000, 450], [320, 1300, 0, 400, 3000, 900]]],
    ['Bed', CLOTH, [[400, 6500, 0, 2400, 7400, 450]]],
    ['Wardrobe', WHITE, [[4500, 2200, 0, 5100, 4150, 2100]]],
    ['Desk', WOOD, [[7900, 3500, 700, 9250, 4150, 740], [7900, 3500, 0, 7940, 4150, 700], [9210, 3500, 0, 9250, 4150, 700]]],
    ['Shower', WHITE, [[8350, 6550, 0, 9250, 7450, 80]]],
  ],
];

/**
 * The order matters: holes need their walls, the stair opening needs the upper floor, the roof
 * needs the upper walls, and names need the rooms that the walls enclose. Colours come last, when
 * every shape is there.
 */
export async function buildSampleHouse(): Promise<Uint8Array> {
  // One tape serves both the new file and the later edits. A second one would start from the same
  // state and give out the same ids again.
  const tape = new SeededTape();
  const text = newBuilding({
    name: 'Sample house',
    siteName: 'Garden',
    fileName: 'sample-house.ifc',
    levels: [
      { name: 'Ground floor', elevation: 0, height: HEIGHTS[0] },
      { name: 'Upper floor', elevation: HEIGHTS[0], height: HEIGHTS[1] },
      { name: 'Roof', elevation: HEIGHTS[0] + HEIGHTS[1], height: 2500 },
    ],
    now: new Date(Date.UTC(2026, 0, 1)),
    guid: () => tape.next(),
  });
  const api = new engine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const modelID = api.OpenModel(new TextEncoder().encode(text));
  // Set before the first edit, so that the elements made below draw their ids from the tape as
  // well.
  api.wjGuids = tape;
  const editor = new IfcEditor(engine, { api, modelID });
  editor.derive = deriveAfter;
  // For reading between edits: each call makes a new writer, so none is carried over from before a
  // change.
  const writer = () => new ModelWriter(engine, api, modelID);
  // Each call is an edit of its own, so the next one finds its result in the model.
  const run = (operation: Operation<object>) => editor.modelChange(() => operation({ W: engine, api, mid: modelID }));

  const levels = readLevels(writer());
  const outline: Point[] = [[0, 0], [0, DEEP], [WIDE, DEEP], [WIDE, 0]]; // clockwise, so that outside is at the left
  // Moves the outline inwards by half a wall to the centre lines: 0 becomes 150, 9600 becomes
  // 9450, 7800 becomes 7650. This works because each coordinate is either 0 or the full size.
  const axis = outline.map(([x, y]): Point => [x ? x - THICK / 2 : THICK / 2, y ? y - THICK / 2 : THICK / 2]);
  const [ground, upper] = levels;
  for (const [at, level] of [ground, upper].entries()) {
    // The remainder joins the last corner to the first and closes the ring.
    const segs = axis.map((a, i) => ({ a, b: axis[(i + 1) % 4] }));
    run(drawWalls({ storey: level.guid, typeKey: OUTER, segs, height: HEIGHTS[at] }));
    const lines: [Point, Point][] = [
      [[WEST, axis[0][1]], [WEST, axis[1][1]]],
      [[EAST, axis[0][1]], [EAST, axis[1][1]]],
      [[axis[0][0], ACROSS], [WEST, ACROSS]],
      [[EAST, ACROSS], [axis[2][0], ACROSS]],
    ];
    // The inner walls are lower by 200, the thickness of the floors: 2600 below and 2400 above.
    run(drawWalls({ storey: level.guid, typeKey: INNER, segs: lines.map(([a, b]) => ({ a, b })), height: HEIGHTS[at] - 200 }));
    for (const hole of HOLES[at]) run(op((w) => ({ ids: [addOpening(w, placedIn(w, level.id, hole)).id] })));
    // the upper floor ends inside the walls
    run(placeDrawnFloor({ storey: level.guid, points: (at ? axis : outline).toReversed(), thickness: 200 }));
    for (const [name, colour, boxes] of FURNITURE[at]) run(op((w) => thing(w, level.id, 'IFCFURNITURE', name, colour, boxes.map((box) => w.box(...box)))));
  }
  // The terrace before the sliding door. `paintAll` knows it by a corner with x below 1000 and
  // makes it wood; the slab at the entrance starts at 5700 and becomes stone.
  run(placeDrawnFloor({ storey: ground.guid, points: [[300, -2600], [4900, -2600], [4900, 0], [300, 0]], thickness: 120, offset: -40 }));
  run(placeDrawnFloor({ storey: ground.guid, points: [[5700, -1300], [7500, -1300], [7500, 0], [5700, 0]], thickness: 160, offset: -40 }));

  // 2300 + 16 * 240 = 6140, one going beyond the last block, which ends at 5900.
  const top = STAIR.y + STEPS * GOING;
  // Starts two goings after the foot of the stair, at y 2780, since the lowest steps can lie under
  // the floor. It is 50 wider than the stair.
  const hole: Point[] = [[STAIR.x, STAIR.y + 2 * GOING], [STAIR.x + STAIR.width + 50, STAIR.y + 2 * GOING], [STAIR.x + STAIR.width + 50, top], [STAIR.x, top]];
  // The upper storey has just one drawn floor at this point, so the first is the right one.
  run(addFloorOpening(readDrawnFloors(writer(), upper.id)[0].guid, hole));
  run(op((w) => stair(w, ground.id)));
  // The seed is the middle of the plan, inside the ring of walls. The plate lies at 2600 + 80 =
  // 2680 above the upper floor.
  run(placeRoofOnWalls({ storey: upper.guid, seed: [WIDE / 2, DEEP / 2], preset: 'gable-short', pitch: PITCH, overhang: 600, plate: HEIGHTS[1] + SEAT }));

  run(op((w) => tree(w, ground.id, -2600, -1500)));

  for (const [at, level] of [ground, upper].entries()) {
    for (const { guid, seed } of readRooms(writer(), level.id)) {
      // Counts the inner walls west of the seed, then whether it lies north of ACROSS. A seed at
      // (8400, 6000) on the ground floor gives [0][2][1], the bathroom.
      run(nameRoom(guid, { name: ROOMS[at][Number(seed[0] > WEST) + Number(seed[0] > EAST)][Number(seed[1] > ACROSS)] }));
    }
  }
  run(op(paintAll));
  return editor.save();
}

/// The wall that a hole's middle lies on, and where along it the hole begins.
function placedIn(w: ModelWriter, storey: number, { type, x, y, width, height, sill = 0 }: Hole) {
  // For a wall from (9450, 150) to (150, 150) and the hole at (2700, 0), `along` is 6750 and `off`
  // is 150.
  const far = ({ a, b }: { a: Point; b: Point }) => {
    const long = Math.hypot(b[0] - a[0], b[1] - a[1]);
    const along = ((x - a[0]) * (b[0] - a[0]) + (y - a[1]) * (b[1] - a[1])) / long;
    const off = Math.abs((x - a[0]) * (b[1] - a[1]) - (y - a[1]) * (b[0] - a[0])) / long;
    // Past either end the wall doesn't count, or one whose mere extension runs near the point
    // could win.
    return { along, off: along < 0 || along > long ? Infinity : off };
  };
  // The storey must have its walls by now; the nearest comes first.
  const wall = readWalls(w, storey).sort((a, b) => far(a).off - far(b).off)[0];
  // The offset is where the hole begins, not its middle: 6750 along with a width of 2600 gives
  // 5450.
  return { wall: wall.guid, typeKey: type, offset: far(wall).along - width / 2, width, height, sill };
}

/// An element from ready solids, in the plan of its storey.
function thing(w: ModelWriter, storey: number, className: string, name: string, colour: Colour, solids: number[]) {
  const { id } = addElement(w, { className, storey, name });
  // The body comes before the paint, which is put on the body's items.
  setBody(w, id, solids);
  paint(w, id, colour);
  return { id, ids: [id] };
}

/// The name's ending tells the tools to keep the colour when they make the shape anew.
function paint(w: ModelWriter, id: number, colour: Colour): void {
  const style = w.surfaceStyle(`Colour ${colour.map((part) => Math.round(part * 100)).join(' ')} (Orvane)`, colour);
  // An item that has a style keeps it, so `paintAll` can't cover a colour given earlier.
  for (const item of w.bodyItemsOf(id)) if (!w.styledOf(item).length) w.styleItem(item, style);
}

function paintAll(w: ModelWriter) {
  for (const wall of readWalls(w)) paint(w, wall.id, wall.typeKey === OUTER ? PLASTER : WHITE);
  // Only the slabs outside have every corner at y 0 or below.
  for (const floor of readDrawnFloors(w)) paint(w, floor.id, floor.points.every(([, y]) => y <= 0) && floor.points.some(([x]) => x < 1000) ? WOOD : STONE);
  for (const id of w.index.ofType('IFCROOF')) paint(w, id, TILES);
  for (const id of w.index.ofType('IFCSTAIR')) paint(w, id, WOOD);
}

function tree(w: ModelWriter, storey: number, x: number, y: number) {
  const trunk = Array.from({ length: 12 }, (_, i): Point => [x + 110 * Math.cos((i * Math.PI) / 6), y + 110 * Math.sin((i * Math.PI) / 6)]);
  // Reaches from 100 below the ground to 2100. The crown begins at 3100 - 1300 = 1800, so the two
  // overlap.
  thing(w, storey, 'IFCGEOGRAPHICELEMENT', 'Trunk', WOOD, [w.extrude(w.profile(trunk), -100, 2200)]);
  // half a circle, turned once about its straight side
  const half = Array.from({ length: 13 }, (_, i): Point => [1300 * Math.sin((i * Math.PI) / 12), -1300 * Math.cos((i * Math.PI) / 12)]);
  // The axis of the turn is the profile's own y through its origin, which is the straight side of
  // the half circle.
  const [up, across] = [w.dir(0, 1, 0), w.make('IFCCARTESIANPOINT', [0, 0, 0])];
  // With its normal towards -y and its x along the plan's x, the profile's y points upwards, so
  // the half circle stands upright.
  const frame = w.axisFrame([x, y, 3100], [0, -1, 0], [1, 0, 0]);
  const crown = w.make('IFCREVOLVEDAREASOLID', w.H(w.profile(half)), w.H(frame), w.H(w.make('IFCAXIS1PLACEMENT', w.H(across), w.H(up))), 2 * Math.PI);
  return thing(w, storey, 'IFCGEOGRAPHICELEMENT', 'Tree', LEAVES, [crown]);
}

/// Plain steps, one block each.
function stair(w: ModelWriter, storey: number) {
  const { id } = addElement(w, { className: 'IFCSTAIR', storey, name: 'Stair', predefined: 'STRAIGHT_RUN_STAIR' });
  const rise = HEIGHTS[0] / STEPS;
  // Fifteen blocks with a rise of 2800 / 16 = 175. The last one's top is at 2625, one rise under
  // the upper floor.
  const solids = Array.from({ length: STEPS - 1 }, (_, step) => {
    const y = STAIR.y + step * GOING;
    const corners: Point[] = [[STAIR.x, y], [STAIR.x + STAIR.width, y], [STAIR.x + STAIR.width, y + GOING], [STAIR.x, y + GOING]];
    const height = (step + 1) * rise;
    // No block is thicker than 320, which leaves the space under the stair open. The first goes
    // from 0 to 175, the second from 30 to 350, the last from 2305 to 2625.
    const base = Math.max(0, height - 320);
    return w.extrude(w.profile(corners), base, height - base);
  });
  setBody(w, id, solids);
  return { id, ids: [id] };
}

/**
 * The 64 characters of an IFC GlobalId in the order of their values; another order would give
 * other ids.
 */
const DIGITS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_$';

/// GlobalIds that come out the same each time, so that the file only changes when the house does.
class SeededTape extends GuidTape {
  /**
   * Carries on from one id to the next, so an additional element shifts the ids of all that are
   * made after it.
   */
  private state = 20260101;

  override next(): string {
    return Array.from({ length: 22 }, (_, at) => {
      // `Math.imul` keeps the exact low 32 bits, which a plain product would round off; the shift
      // by 0 makes the result unsigned again.
      this.state = (Math.imul(this.state, 1664525) + 1013904223) >>> 0;
      // Takes bits from the upper half, since the lowest bits of such a sequence repeat soon. The
      // first character is limited to 0 to 3: 22 characters of 6 bits hold 132, but an id has only
      // 128.
      return DIGITS[(this.state >>> 16) & (at ? 63 : 3)];
    }).join('');
  }
}
