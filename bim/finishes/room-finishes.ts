/// What covers the floors, walls and ceilings of rooms, and how much of it there is: areas, tiles and litres of paint. The
/// finishes and what each room has are one document of the project.

import { boxOf, distance, polygonArea, type Point } from '../../base/plane';
import { deducts, outlineArea, revealsOf, type MethodRule, type Reveals } from '../model/measuring/methods';
import { line, listOf, recordOf } from '../write/rows';
import { cleanCasings, cleanCoat, paintOf, sumPaint, type CasingSettings, type Coat, type Paint, type PaintSum } from './paint';
import { cleanRoll, cutPlan, ROLL_DEFAULTS, stripsOf, type Cut, type Roll, type Strip } from './rolls';
import { setOut, sumMaterials, tileMaterials, type FaceRect, type LaidTiles, type MaterialSum, type Setout, type Tile, type TileMaterials } from './tiles';
import { cleanLayers, cleanTile, TYPE_KINDS, type DocError, type FinishLayer, type FinishType } from './wall-finishes';

export const FINISH_KINDS = TYPE_KINDS;
export const SURFACES = ['floor', 'wall', 'ceiling'] as const;
export type Surface = (typeof SURFACES)[number];
export const FLOOR_PATTERNS = ['grid', 'brick', 'diagonal'] as const;

/**
 * `tile`, `coat` and `roll` are there only for the kinds tile, paint and wallpaper once
 * cleanFinishes has run. The measuring code goes by their presence and doesn't look at `kind`.
 */
export interface Finish {
  id: string;
  name: string;
  kind: FinishType['kind'];
  thickness: number; // mm
  color?: string;
  pattern: (typeof FLOOR_PATTERNS)[number]; // of tiles
  tile?: Tile;
  coat?: Coat;
  roll?: Roll; // of wallpaper
  under?: FinishLayer[]; // what lies between it and the wall, from the wall outwards
}

export interface FinishesDoc {
  finishes: Finish[];
  rooms: Record<string, Partial<Record<Surface, string>>>; // GlobalId of the space to the ids of its finishes
  casings: CasingSettings | null;
}

/**
 * A new object for each call, as cleanFinishes fills the one it gets.
 */
export const emptyFinishes = (): FinishesDoc => ({ finishes: [], rooms: {}, casings: null });

/// A document with what is wrong in it left out. It never throws.
export function cleanFinishes(raw: unknown): { doc: FinishesDoc; errors: DocError[] } {
  const given = recordOf(raw);
  const errors: DocError[] = [];
  const doc = emptyFinishes();
  listOf(given.finishes).forEach((each, i) => {
    const finish = recordOf(each);
    const [id, name] = [line(finish.id, 64), line(finish.name)];
    const fail = (code: string) => void errors.push({ code, at: name || String(i + 1) });
    if (!id || doc.finishes.some((other) => other.id === id)) return fail('id');
    if (!name) return fail('name');
    const kind = FINISH_KINDS.find((one) => one === finish.kind) ?? 'other';
    const thickness = finish.thickness ?? 0;
    // Written as a negated range so that NaN fails too.
    if (typeof thickness !== 'number' || !(thickness >= 0 && thickness <= 1000)) return fail('thickness');
    // From here on undefined means that the finish has no such part, and null that its cleaner
    // refused it, which drops the whole finish.
    const tile = kind === 'tile' ? cleanTile(finish.tile) : undefined;
    if (tile === null) return fail('tile');
    const coat = kind === 'paint' ? cleanCoat(finish.coat) : undefined;
    if (coat === null) return fail('coat');
    // Wallpaper without a roll gets the defaults; a roll that is given but wrong is still an
    // error.
    const roll = kind === 'wallpaper' ? cleanRoll(finish.roll ?? ROLL_DEFAULTS) : undefined;
    if (roll === null) return fail('roll');
    const under = finish.under === undefined ? undefined : cleanLayers(finish.under);
    if (under === null) return fail('layer');
    // Pattern and colour are mended without an error: an unknown pattern becomes 'grid', a colour
    // not written as # and six hex digits is left off. Layers with the role 'finish' are taken out
    // of `under`, because typeOfFinish adds that one itself.
    doc.finishes.push({
      id, name, kind, thickness,
      pattern: FLOOR_PATTERNS.find((one) => one === finish.pattern) ?? 'grid',
      ...(typeof finish.color === 'string' && /^#[\da-f]{6}$/i.test(finish.color) && { color: finish.color }),
      ...(tile && { tile }), ...(coat && { coat }), ...(roll && { roll }), ...(under && { under: under.filter(({ role }) => role !== 'finish') }),
    });
    return undefined;
  });
  // Built after the loop, so a room can't keep a finish that was dropped above.
  const known = new Set(doc.finishes.map(({ id }) => id));
  for (const [room, value] of Object.entries(recordOf(given.rooms))) {
    const own = recordOf(value);
    const chosen = SURFACES.flatMap((surface) => (typeof own[surface] === 'string' && known.has(own[surface]) ? [[surface, own[surface]] as const] : []));
    // A key has to look like a GlobalId, 22 characters long; a room left with no surface isn't
    // stored.
    if (/^[\w$]{22}$/.test(room) && chosen.length) doc.rooms[room] = Object.fromEntries(chosen);
  }
  doc.casings = cleanCasings(given.casings);
  return { doc, errors };
}

/// The same finish as walls have it in zones.
export const typeOfFinish = ({ id, name, kind, thickness, color, tile, under = [] }: Finish): FinishType => ({ id, name, kind, layers: [...under, { role: 'finish', material: name, thickness }], ...(color && { color }), ...(tile && { tile }) });

// Measuring

export interface RoomSide {
  a: Point;
  b: Point;
  wall: string; // GlobalId; empty where none stands
  /// Along the side; `depth` is that of the reveal in this room.
  openings: { id: string; offset: number; width: number; sill: number; height: number; window?: boolean; depth?: number }[];
}

/**
 * Lengths are mm. `area` is already less the `holes`; flatOf adds them back where it needs the
 * gross figure.
 */
export interface RoomInput {
  id: number;
  guid: string;
  name: string;
  storey: number;
  poly: Point[];
  holes: Point[][];
  area: number;
  height: number;
  sides: RoomSide[];
  zones: number; // mm² of its walls that have a finish of their own
}

export interface RoomFinishRow {
  room: string; // GlobalId
  roomName: string;
  surface: Surface;
  finish: string;
  name: string;
  kind: Finish['kind'];
  area: number; // mm²
  tiles: LaidTiles | null;
  materials: TileMaterials | null;
  paint: Paint | null;
  reveals: Reveals | null; // as the method measures them; their area is part of the area
  strips: Strip[] | null;
}

export interface FinishTotal extends Pick<RoomFinishRow, 'finish' | 'name' | 'kind' | 'area'> {
  rooms: string[];
  tiles: number;
  reveals: number; // mm of those measured as lengths
  materials: MaterialSum | null;
  paint: PaintSum | null;
  rolls: { rolls: number; cuts: Cut<RoomStrip>[] } | null;
}
export type RoomStrip = Strip & { roomName: string };

export interface RoomFinishes {
  rows: RoomFinishRow[];
  totals: FinishTotal[];
}

export interface FinishOptions {
  rules?: { wall: MethodRule | null; ceiling: MethodRule | null } | null;
  setOut?: typeof setOut;
}

/**
 * Rows come first, one for each room and surface that has a known finish; the totals are then made
 * from the rows, so a change in how a row is measured reaches its total.
 */
export function roomFinishes({ finishes, rooms: chosen }: FinishesDoc, rooms: readonly RoomInput[], { rules, setOut: lay = setOut }: FinishOptions = {}): RoomFinishes {
  const byId = new Map(finishes.map((finish) => [finish.id, finish]));
  const rows = rooms.flatMap((room) => SURFACES.flatMap((surface): RoomFinishRow[] => {
    const finish = byId.get(chosen[room.guid]?.[surface] ?? '');
    if (!finish) return [];
    // The floor gets no rule, so its area is taken as the room gives it.
    const { area, tiles, reveals = null, strips = null }: Covered = surface === 'wall' ? wallsOf(room, finish, rules?.wall ?? null, lay) : flatOf(room, finish, surface === 'ceiling' ? (rules?.ceiling ?? null) : null, lay);
    return [{
      room: room.guid, roomName: room.name, surface, finish: finish.id, name: finish.name, kind: finish.kind, area, tiles,
      materials: tiles && finish.tile ? tileMaterials(tiles, finish.tile, finish.thickness) : null,
      paint: finish.coat ? paintOf(area, finish.coat) : null,
      reveals, strips,
    }];
  }));
  const totals = finishes.flatMap((finish): FinishTotal[] => {
    const own = rows.filter((row) => row.finish === finish.id);
    if (!own.length) return [];
    // Strips of all rooms are cut in one plan, so what is left of a roll serves the next room:
    // four rooms with one strip of 2500 each need one roll of 10 000, not four.
    return [{
      finish: finish.id, name: finish.name, kind: finish.kind,
      area: own.reduce((sum, { area }) => sum + area, 0),
      rooms: [...new Set(own.map(({ roomName }) => roomName))],
      tiles: own.reduce((sum, { tiles }) => sum + (tiles?.tiles ?? 0), 0),
      reveals: own.reduce((sum, { reveals }) => sum + (reveals?.length ?? 0), 0),
      materials: sumMaterials(own), paint: sumPaint(own, finish),
      rolls: finish.roll ? cutPlan(own.flatMap(({ roomName, strips }) => (strips ?? []).map((strip): RoomStrip => ({ ...strip, roomName }))), finish.roll) : null,
    }];
  });
  return { rows, totals };
}

interface Covered {
  area: number;
  tiles: LaidTiles | null;
  reveals?: Reveals | null;
  strips?: Strip[] | null;
}

/**
 * Each surface starts in its lower left corner, and only the pattern comes from the finish.
 */
const setoutOf = ({ pattern }: Finish): Setout => ({ start: { kind: 'corner', corner: 'bl' }, direction: 'horizontal', pattern, shift: 0.5 });

/// All sides of a room, less their openings as the method measures them and what has a finish of its own.
function wallsOf(room: RoomInput, finish: Finish, rule: MethodRule | null, lay: typeof setOut): Covered {
  const sides = room.sides.map(({ a, b, wall, openings }) => {
    const long = distance(a, b);
    // Clips openings to the side and the room's height: an offset of −300 with a width of 900
    // leaves 0 to 600. What has nothing left is dropped, so no opening's area below is negative.
    const holes = openings.map(({ offset, width, sill, height }): FaceRect => ({ s0: Math.max(0, offset), s1: Math.min(long, offset + width), v0: Math.max(0, sill), v1: Math.min(room.height, sill + height) })).filter(({ s0, s1, v0, v1 }) => s1 > s0 && v1 > v0);
    // `holes` are all the openings, `open` those that are deducted. Area and tiles go by `open`,
    // so tiles run on over an opening the rule doesn't deduct; the strips go by `holes`.
    const open = holes.filter(({ s0, s1, v0, v1 }) => !rule || deducts((s1 - s0) * (v1 - v0), rule));
    const lost = open.reduce((sum, { s0, s1, v0, v1 }) => sum + (s1 - s0) * (v1 - v0), 0);
    const zone = { s0: 0, s1: long, v0: 0, v1: room.height };
    return { wall, long, holes, area: long * room.height - lost, tiles: finish.tile ? lay(zone, open, finish.tile, setoutOf(finish)) : null };
  });
  const whole = sides.reduce((sum, { area }) => sum + area, 0);
  const area = Math.max(0, whole - room.zones);
  // Zones have no place on the sides here, so tiles are laid over the whole and scaled down: 41.2
  // of 43.2 m² gives about 0.954. A room without wall area gets 0 instead of a division by zero.
  const share = whole > 0 ? area / whole : 0;
  const reveals = rule?.reveals.measured ? revealsOf(room.sides.flatMap(({ openings }) => openings.map(({ width, height, depth = 0, window = false }) => ({ width, height, depth, window }))), rule) : null;
  // Reveals come on top after the share is taken, so they don't change the tile count.
  return {
    area: area + (reveals?.area ?? 0), reveals,
    tiles: finish.tile ? sumTiles(sides.flatMap(({ tiles }) => tiles ?? []), share) : null,
    strips: finish.roll ? stripsOf(sides.map((side) => ({ ...side, height: room.height })), finish.roll) : null,
  };
}

/// Figures of several surfaces as one; `share` of them is really tiled.
function sumTiles(all: readonly LaidTiles[], share: number): LaidTiles {
  const sum = (key: 'whole' | 'cut' | 'tiles' | 'joints' | 'area') => all.reduce((total, each) => total + each[key], 0) * share;
  // Taking off 1e-9 keeps a rounding error in the sum from adding a tile. Whole and cut tiles are
  // rounded on their own and may not add up to `tiles`. Joint lines and cuts belong to one surface
  // and are left empty.
  return { whole: Math.round(sum('whole')), cut: Math.round(sum('cut')), tiles: Math.ceil(sum('tiles') - 1e-9), joints: sum('joints'), area: sum('area'), jointLines: [], cuts: [] };
}

function flatOf({ poly, holes, area }: RoomInput, finish: Finish, rule: MethodRule | null, lay: typeof setOut): { area: number; tiles: LaidTiles | null } {
  const gross = area + holes.reduce((sum, hole) => sum + areaOf(hole), 0);
  const net = rule ? outlineArea(gross, holes.map(areaOf), rule).net : area;
  if (!finish.tile) return { area: net, tiles: null };
  const { x0, y0, x1, y1 } = boxOf(poly);
  // Laid over the box around the room and limited by its outline and holes; the tiles follow the
  // real shape, whatever the rule makes of the area.
  return { area: net, tiles: lay({ s0: x0, s1: x1, v0: y0, v1: y1 }, [], finish.tile, setoutOf(finish), undefined, { outline: poly, holes }) };
}

/**
 * Rings may run either way round, and the sign of the area with them.
 */
const areaOf = (ring: readonly Point[]): number => Math.abs(polygonArea(ring));

