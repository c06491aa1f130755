/// What the rules of a pack are held against in an open model, whoever drew it. Lengths are millimetres.

import { isConvex, simplify, type Polygon } from '../../../base/plane';
import { clearOpening, leastWidth, row, type CheckRow, type Profile } from '../../../engines/regulations';
import { shortName } from '../../core/names';
import type { ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { boundsMapOf } from '../../model/bounds';
import { readLevels } from '../../model/levels';
import { partsOf } from '../../write/elements';
import { layoutOf, readStairs } from '../../stairs/stairs';
import type { ModelWriter } from '../../write/writer';
import { headroomOf, hostedBy, isBedroomName, openingsOf, type DesignInput, type DesignRoom } from '../design/design-checks';
import { readingDesign, type DesignWords } from '../design/design-input';
import { travelDistances } from './travel';

/// One measured thing; a figure that is missing could not be measured.
export interface Measured {
  /**
   * The kind is handed to row() together with the figure; the rules that apply to a thing are
   * chosen by the keys of its figures, not by its kind.
   */
  kind: 'stair' | 'ramp' | 'room' | 'door' | 'window' | 'railing';
  guid: string;
  name: string;
  /**
   * Null where no storey is known; allRows() then leaves the storey out of the label.
   */
  storey: number | null;
  /**
   * The keys carry meaning. A key that is absent says that the rule isn't about this thing, so no
   * row comes of it, while a key with null gives a row without a verdict.
   */
  figures: Partial<Record<string, number | null>>; // by rule
}

export interface Facts {
  things: Measured[];
  levels: ReadonlyMap<number, string>;
}

/// The unit in which each rule measures. A rule in another unit asks something else and isn't tested.
export const MEASURED: Readonly<Record<string, string>> = {
  'stair.riser.max': 'mm', 'stair.tread.min': 'mm', 'stair.width.min': 'mm', 'stair.headroom.min': 'mm', 'stair.pitch.max': 'deg', 'stair.rise2going.range': 'mm',
  'stair.flight.risers.max': 'count', 'stair.flight.rise.max': 'mm', 'stair.rail.height': 'mm', 'ramp.slope.min': 'ratio', 'ramp.width.min': 'mm',
  'room.area.min': 'm2', 'room.width.min': 'mm', 'room.bedroom.area.min': 'm2', 'hall.width.min': 'mm', 'door.width.min': 'mm', 'door.height.min': 'mm',
  'escape.area.min': 'm2', 'escape.width.min': 'mm', 'escape.height.min': 'mm', 'escape.sill.max': 'mm', 'guard.height.min': 'mm',
  'fire.travel.direct.max': 'mm', 'fire.travel.route.max': 'mm',
};

/**
 * Works in steps, so that a caller can pause at each yield, those of readingDesign() included, and
 * gets the facts as the return value at the end. The design input is read once and shared by the
 * measuring functions that need it.
 */
export function* measuring(entry: ModelEntry, words: DesignWords): Generator<void, Facts> {
  const w = writerOf(entry);
  const input = yield* readingDesign(entry, words);
  const things = [...stairsOf(w, input, words.stair), ...rampsOf(input)];
  yield;
  things.push(...roomsOf(input));
  yield;
  things.push(...doorsOf(input), ...guardsOf(entry, w));
  return { things, levels: new Map(readLevels(w).map(({ id, name }) => [id, name])) };
}

/// Every rule that is tested, on every thing that it is about.
export function allRows({ things, levels }: Facts, profile: Pick<Profile, 'list'>): CheckRow[] {
  // Rows come rule by rule in the order of the profile, and within a rule in the order in which
  // the things were measured. The `in` test lets null figures through on purpose: a truth test
  // would drop them, and a figure of 0, such as a bedroom without a window, would vanish instead
  // of failing.
  return profile.list().filter(({ id, unit }) => MEASURED[id] === unit).flatMap((rule) =>
    things.flatMap(({ kind, guid, name, storey, figures }) => (rule.id in figures ? [row(kind, [name, storey === null ? '' : (levels.get(storey) ?? '')], rule, figures[rule.id], guid)] : [])),
  );
}

// ---- stairs and ramps

function stairsOf(w: ModelWriter, input: DesignInput, word: string): Measured[] {
  const levels = readLevels(w);
  // Stairs that readStairs() knows have a layout to be measured from. For the others the lookup
  // gives undefined, and their figures come from what the file states on the stair and its parts.
  const own = new Map(readStairs(w).map((stair) => [stair.id, stair]));
  return w.index.ofType('IFCSTAIR').map((id): Measured => {
    const stair = own.get(id);
    const layout = stair && layoutOf(stair, levels);
    const guid = w.guidOf(id) ?? '';
    const design = input.stairs.find((each) => each.guid === guid);
    // A flight has one riser more than it has treads, so 18 treads count as 19 risers. Without a
    // layout the stair itself is asked along with its parts, since the figures may stand on
    // either; parts that say nothing fall out here.
    const flights = layout
      ? layout.pieces.flatMap((piece) => (piece.kind === 'flight' ? [{ risers: piece.treads.length + 1, riser: layout.riser, tread: layout.tread }] : []))
      : [id, ...partsOf(w, id)].flatMap((part) => flightOf(w, part) ?? []);
    // Takes Math.max where the rule sets an upper limit and Math.min where it sets a lower one.
    // The check for an empty list is needed because Math.max() of nothing is -Infinity, which
    // would pass for a very low riser instead of an unknown one.
    const worst = (pick: (...values: number[]) => number, values: readonly (number | undefined)[]) => {
      const known = values.filter((value) => value !== undefined);
      return known.length ? pick(...known) : null;
    };
    // Riser and tread are picked each for itself, so with several flights the pair may come from
    // two of them. Pitch and the step formula are worked from this pair: 175 and 270 give about 33
    // degrees and 2 × 175 + 270 = 620 mm.
    const [riser, tread] = [worst(Math.max, flights.map((each) => each.riser)), worst(Math.min, flights.map((each) => each.tread))];
    const both = riser !== null && tread !== null && tread > 0;
    // Where headroomOf() finds nothing for a stair of the design, its headroom is Infinity, more
    // than any minimum; a stair that the design input lacks gets null. Width and rail height are
    // known only for stairs from readStairs().
    return {
      kind: 'stair', guid, name: design?.name || shortName(w.read.str(w.read.a(id, 'Name')) ?? '') || word, storey: w.storeyOfId(id),
      figures: {
        'stair.riser.max': riser,
        'stair.tread.min': tread,
        'stair.width.min': stair?.width ?? null,
        'stair.headroom.min': design ? (headroomOf(design, input.slabs)?.room ?? Infinity) : null,
        'stair.pitch.max': both ? (Math.atan(riser / tread) * 180) / Math.PI : null,
        'stair.rise2going.range': both ? 2 * riser + tread : null,
        'stair.flight.risers.max': worst(Math.max, flights.map(({ risers }) => risers)),
        'stair.flight.rise.max': worst(Math.max, flights.map((each) => (each.risers === undefined || each.riser === undefined ? undefined : each.risers * each.riser))),
        'stair.rail.height': stair && stair.railings !== 'none' ? stair.railHeight : null,
      },
    };
  });
}

const FOOT = 304.8; // mm
const [LOWEST, HIGHEST] = [80, 350]; // mm that a step may rise

/// What a stair or flight of another program says of its steps.
function flightOf(w: ModelWriter, id: number): { risers?: number; riser?: number; tread?: number } | null {
  const type = w.file.type(id);
  if (type !== 'IFCSTAIRFLIGHT' && type !== 'IFCSTAIR') return null;
  const sets = [w.readPset(id, 'Pset_StairFlightCommon'), w.readPset(id, 'Pset_StairCommon')];
  // Tries the names in order, for each one the element's own attribute before the property sets.
  // Zero and negative numbers count as not given, so the search goes on with the next name.
  const number = (...names: string[]): number | undefined => {
    for (const name of names) {
      const value = w.read.n(id, name) ?? sets.map((set) => set?.[name]).find((each) => typeof each === 'number');
      if (typeof value === 'number' && value > 0) return value;
    }
    return undefined;
  };
  // Read raw, because the riser decides the unit for the tread as well. In a file in metres, 0.574
  // would be a step of 574 mm, but as feet it is 175 mm and lies within the bounds, so feet are
  // taken; 0.175 stays in metres.
  const riser = number('RiserHeight');
  // some programs write the steps in feet, whatever the file's unit
  const unit = riser !== undefined && riser * w.unitMm > HIGHEST && riser * FOOT > LOWEST && riser * FOOT < HIGHEST ? FOOT : w.unitMm;
  const mm = (value: number | undefined) => (value === undefined ? undefined : value * unit);
  // The number of risers is a count and must not go through mm().
  const found = { risers: number('NumberOfRisers', 'NumberOfRiser'), riser: mm(riser), tread: mm(number('TreadLength')) };
  return Object.values(found).some((value) => value !== undefined) ? found : null;
}

/**
 * A ramp without a slope keeps the key with null, so it is listed as not measured rather than left
 * out.
 */
const rampsOf = ({ ramps }: DesignInput): Measured[] =>
  ramps.map(({ guid, name, storey, slope, width }) => ({ kind: 'ramp', guid, name, storey, figures: { 'ramp.slope.min': slope ?? null, 'ramp.width.min': width } }));

// ---- rooms

const HALL = /\b(hall(way)?|corridor|passage|lobby|foyer|gang|flur|couloir|pasillo|korridor)\b/i;

function roomsOf(input: DesignInput): Measured[] {
  const hosted = hostedBy(input);
  // The distances stand in the order of input.rooms and are picked by index. Rooms without a guid
  // must therefore be skipped inside the loop; filtering them out beforehand would shift the
  // index.
  const travel = travelDistances(input);
  return input.rooms.flatMap((room, at): Measured[] => {
    if (!room.guid) return [];
    const { guid, name, labels, storey, poly, area } = room;
    const words = labels.length ? labels : [name];
    const width = widthOf(poly);
    // A hall is held to the hall width in place of the room's area and width. Whole words count:
    // "Hallway" and "Flur" match, "Halle" doesn't.
    const hall = words.some((each) => HALL.test(each));
    const bed = isBedroomName(...words);
    // Areas come in mm² and leave in m², so 1e7 becomes 10.
    return [{
      kind: 'room', guid, name, storey,
      figures: {
        ...(hall ? { 'hall.width.min': width } : { 'room.area.min': area / 1e6, 'room.width.min': width }),
        ...(bed ? { 'room.bedroom.area.min': area / 1e6, ...escapeOf(room, input, hosted) } : {}),
        'fire.travel.direct.max': travel[at].direct,
        'fire.travel.route.max': travel[at].route,
      },
    }];
  });
}

/// Of a room with corners that jut into it, only a look tells where it is narrow.
function widthOf(poly: Polygon): number | null {
  // Convexity is judged on the simplified outline, so that a slight kink needn't cost the room its
  // width. An L-shaped room gives null.
  const outline = simplify(poly, 10);
  return isConvex(outline) ? leastWidth(outline) : null;
}

/// The window through which a bedroom is best left.
function escapeOf(room: DesignRoom, input: DesignInput, hosted: ReturnType<typeof hostedBy>): Measured['figures'] {
  // The window with the largest clear area gives all four figures; they are never mixed from
  // several. Without a window the minimums get 0 and so fail, but the sill gets null, since a 0
  // there would meet its maximum.
  const best = openingsOf(room, input, hosted)
    .filter(({ opening }) => opening.kind === 'window')
    .map(({ opening }) => ({ ...clearOpening({ typeKey: opening.fixed ? 'fixed' : opening.name, width: opening.width, height: opening.height }), sill: opening.sillAbs }))
    .sort((a, b) => b.area - a.area)[0];
  return { 'escape.area.min': best ? best.area / 1e6 : 0, 'escape.width.min': best?.w ?? 0, 'escape.height.min': best?.h ?? 0, 'escape.sill.max': best?.sill ?? null };
}

const LEAF = 50.8; // mm that a leaf takes of its width when it stands open

function doorsOf({ openings, walls }: DesignInput): Measured[] {
  // Openings carry no storey of their own, so a door takes that of the wall it sits in.
  const storeys = new Map(walls.map(({ guid, storey }) => [guid, storey]));
  // The width is what remains beside the open leaf: a door of 900 mm counts as 849.2 mm.
  return openings.filter(({ kind }) => kind === 'door').map(({ guid, name, wall, width, height }) => ({ kind: 'door', guid, name, storey: storeys.get(wall) ?? null, figures: { 'door.width.min': width - LEAF, 'door.height.min': height } }));
}

const STEEP = 1.6; // m: a taller railing runs up a stair, and its shape doesn't tell its height

function guardsOf({ model }: ModelEntry, w: ModelWriter): Measured[] {
  const rails = w.index.ofType('IFCRAILING').filter((id) => w.read.enm(w.read.a(id, 'PredefinedType')) !== 'HANDRAIL');
  // The boxes are looked up by keyBase plus the line id, and must be asked for with the same sum
  // below.
  const boxes = boundsMapOf(model.batches, rails.map((id) => model.keyBase + id));
  return rails.map((id) => {
    const stated = w.readPset(id, 'Pset_RailingCommon')?.Height;
    const box = boxes.get(model.keyBase + id);
    const tall = box ? box.max[1] - box.min[1] : 0;
    // A stated height wins and is in the file's unit, while the box is in metres with its height
    // at index 1. A box 1.1 m tall gives 1100 mm; one of 2.4 m, or no box at all, gives null.
    const height = typeof stated === 'number' && stated > 0 ? stated * w.unitMm : tall > 0 && tall <= STEEP ? tall * 1000 : null;
    return { kind: 'railing', guid: w.guidOf(id) ?? '', name: shortName(w.read.str(w.read.a(id, 'Name')) ?? ''), storey: w.storeyOfId(id), figures: { 'guard.height.min': height } };
  });
}
