/// Furnishes a room as its kind is usually furnished: each group of pieces where it has the most room, as long as one
/// still gets through. What stands there already isn't placed again.

import { MODELS, modelName, type Model, type Size } from '../../library/furniture';
import { tightWay } from '../design/living';
import { type FitDoor, type FitPiece, type FitRoom, type FitWindow, frame, isCalled, whatIf } from './fit-check';

/**
 * Lengths are in mm, and a size is width, depth, height. The group's back is the side that its
 * parts are measured from, whichever way they face.
 */
interface Part {
  key: string;
  size: Size;
  x: number; // of its middle, across the group
  back: number; // from the group's back to the piece's own
  /**
   * The piece's own back is then its far side: `back` still measures to it, and the piece reaches
   * from there towards the group's back.
   */
  turned?: true; // it faces the group's back
}
/**
 * The rectangle that must find a place as a whole. Its width and depth have to enclose the parts,
 * since the place is sought for the group and not for the single pieces.
 */
interface Group {
  w: number;
  d: number;
  h: number;
  parts: Part[];
}
/// The first group that finds a place is taken.
interface Wish {
  /**
   * One match among the pieces already in the room drops the whole wish.
   */
  has: RegExp; // a name of what serves as well
  groups: Group[];
}

/**
 * `beside` is width kept free at both sides within the group: a toilet of 370 with 200 beside it
 * asks for 770.
 */
const one = (key: string, size: Size, beside = 0): Group => ({ w: size[0] + 2 * beside, d: size[1], h: size[2], parts: [{ key, size, x: 0, back: 0 }] });

const BEDSIDE: Size = [450, 400, 500];
function bed(width: number, sides: readonly number[]): Group {
  const parts: Part[] = sides.map((side) => ({ key: 'bedside', size: BEDSIDE, x: side * (width / 2 + 30 + BEDSIDE[0] / 2), back: 0 }));
  // For a width of 1600 the bedside tables have their middles at ±(800 + 30 + 225) = ±1055 and end
  // at ±1280, just the half of the group's 2560. With a side given, room for both is counted, so
  // the bed stays in the middle.
  return { w: width + (sides.length ? 2 * (BEDSIDE[0] + 30) : 0), d: 2050, h: 950, parts: [{ key: 'bed', size: [width, 2050, 950], x: 0, back: 0 }, ...parts] };
}

const CHAIR: Size = [450, 520, 850];
/// One sits on both sides, so the table keeps off the wall.
function dining(width: number, depth: number): Group {
  const seats = width >= 1600 ? [-400, 400] : [0];
  // The table begins 620 from the group's back. Chairs there reach from 350 to 870, so 250 of them
  // is under the table; those opposite have their backs at `far` and go under it by 250 too.
  const far = 620 + depth + 270;
  const chairs = seats.flatMap((x): Part[] => [{ key: 'chair', size: CHAIR, x, back: 350 }, { key: 'chair', size: CHAIR, x, back: far, turned: true }]);
  return { w: width, d: far, h: 850, parts: [{ key: 'table', size: [width, depth, 750], x: 0, back: 620 }, ...chairs] };
}
const sofa = (width: number): Group => ({
  w: width, d: 1900, h: 850, parts: [{ key: 'sofa', size: [width, 900, 850], x: 0, back: 0 }, { key: 'coffeetable', size: [1200, 600, 420], x: 0, back: 1300 }],
});
const desk = (width: number, depth: number): Group => ({
  w: width, d: depth + 420, h: 1050, parts: [{ key: 'desk', size: [width, depth, 740], x: 0, back: 0 }, { key: 'officechair', size: [620, 620, 1050], x: 0, back: depth + 420, turned: true }],
});
/// Units side by side.
function row(...units: [key: string, size: Size][]): Group {
  const w = units.reduce((sum, [, size]) => sum + size[0], 0);
  let x = -w / 2;
  // `x` runs along the right edges while the parts get their middles. Sink and cooker are 1400
  // wide together: `x` starts at -700, the sink ends at 100 with its middle at -300, the cooker
  // ends at 700 with its middle at 400.
  return { w, d: 650, h: 900, parts: units.map(([key, size]) => ({ key, size, x: (x += size[0]) - size[0] / 2, back: 0 })) };
}
const FRIDGE: [string, Size] = ['fridge', [600, 650, 850]];
const SINK: [string, Size] = ['sinkunit', [800, 600, 900]];
const COOKER: [string, Size] = ['cooker', [600, 600, 900]];
const UNIT: [string, Size] = ['baseunit', [600, 600, 900]];

/**
 * Order matters twice: an earlier wish takes its floor before the later ones, and within a wish
 * the groups go from the most wanted to the smallest. The patterns keep lookalikes apart: `bed\b`
 * doesn't match "bedside", and the lookbehind keeps "coffee table" and "bedside table" from
 * passing as a dining table.
 */
const SETS = {
  living: [
    { has: /\b(sofa|couch)/i, groups: [sofa(2200), sofa(1600), one('sofa', [1600, 900, 850])] },
    { has: /\b(bookcase|shelf|shelves)/i, groups: [one('bookcase', [1200, 300, 2000]), one('bookcase', [800, 300, 2000])] },
  ],
  dining: [{ has: /\b(?<!(coffee|side|low) )table/i, groups: [dining(1600, 900), dining(1200, 800)] }],
  kitchen: [{ has: /\b(kitchen|cooker|range|sink)/i, groups: [row(FRIDGE, UNIT, SINK, UNIT, COOKER), row(FRIDGE, SINK, UNIT, COOKER), row(FRIDGE, SINK, COOKER), row(SINK, COOKER)] }],
  bedroom: [
    { has: /\bbed\b/i, groups: [bed(1600, [-1, 1]), bed(1400, [-1, 1]), bed(1400, []), bed(900, [])] },
    { has: /\b(wardrobe|closet|cabinet)/i, groups: [2000, 1500, 1000].map((w) => one('wardrobe', [w, 600, 2200])) },
  ],
  study: [
    { has: /\bdesk/i, groups: [desk(1600, 800), desk(1200, 700)] },
    { has: /\b(bookcase|shelf|shelves)/i, groups: [one('bookcase', [1200, 300, 2000]), one('bookcase', [800, 300, 2000])] },
  ],
  bath: [
    { has: /\b(bath|bathtub|shower)\b/i, groups: [one('bath', [1700, 750, 560]), one('shower', [900, 900, 2000]), one('shower', [800, 800, 2000])] },
    { has: /\b(toilet|wc)\b/i, groups: [one('toilet', [370, 680, 800], 200)] },
    { has: /\b(washbasin|basin|sink|vanity)/i, groups: [one('washbasin', [600, 480, 850], 50), one('washbasin', [450, 350, 850], 50)] },
  ],
  utility: [{ has: /\bwash/i, groups: [row(['washer', [600, 600, 850]], SINK), one('washer', [600, 600, 850])] }],
  hall: [{ has: /\b(chest|drawers|cabinet)/i, groups: [one('drawers', [1200, 480, 850]), one('drawers', [800, 480, 850])] }],
} satisfies Record<string, Wish[]>;

export type RoomKind = keyof typeof SETS;
export const ROOM_KINDS = Object.keys(SETS) as RoomKind[];

/**
 * The first match counts, so the order is part of the rule: "Master bathroom" is a bath because
 * that stands before bedroom. The patterns are open at their end to catch "Hallway" or "Bathroom"
 * as well.
 */
const NAMES: Record<RoomKind, RegExp> = {
  hall: /\b(hall|foyer|landing|corridor|stair|lobby|entr(y|ance))/i,
  utility: /\b(utility|laundry)/i,
  bath: /\b(bath|shower|wc|toilet|en-?suite)/i,
  bedroom: /\b(bed|guest|child|nursery|master)/i,
  kitchen: /\bkitchen/i,
  dining: /\bdining/i,
  study: /\b(study|office|work)/i,
  living: /\b(living|lounge|sitting|family)/i,
};

/// By its name, else by its size.
export function roomKind(name: string, area: number): RoomKind {
  const named = (Object.keys(NAMES) as RoomKind[]).find((kind) => NAMES[kind].test(name));
  // Areas are in mm²: below 7 m² a bath, from 7 to below 18 m² a bedroom, from 18 m² on a living
  // room.
  return named ?? (area < 7e6 ? 'bath' : area < 18e6 ? 'bedroom' : 'living');
}

export interface Furnished {
  model: Model;
  size: Size;
  x: number; // the middle of its back
  y: number;
  rot: number;
}

const WAY = 600; // mm that stay free to walk

/**
 * Hands on the pauses of the search, so a caller can spread the work, and returns the result at
 * the end. The pieces passed in stay unchanged; `skipped` names the wishes for which no group
 * found a place.
 */
export function* furnish(room: FitRoom, doors: readonly FitDoor[], windows: readonly FitWindow[], pieces: readonly FitPiece[], kind: RoomKind): Generator<void, { placed: Furnished[]; skipped: string[] }> {
  const standing = [...pieces];
  const placed: Furnished[] = [];
  const skipped: string[] = [];
  // Where the way is too narrow before anything is added, the test below is waived, as it would
  // blame the new pieces for what was there before.
  const narrow = !!tightWay(room, doors, pieces, WAY);
  for (const { has, groups } of SETS[kind] as Wish[]) {
    // Looks at the pieces given, not at those placed here, so one wish can't fulfil another.
    if (pieces.some((piece) => isCalled(piece, has))) continue;
    let found = false;
    for (const group of groups) {
      const place = yield* whatIf(room, doors, windows, standing, group);
      if (!place) continue;
      const at = frame(place);
      const made = group.parts.map(({ key, size, x, back, turned }) => {
        const model = MODELS.find((each) => each.key === key)!;
        // The group's frame has its origin in the middle and its back at +d / 2. In a sofa group
        // 1900 deep the sofa's back is at 950 and its middle at 500, the coffee table's at -350
        // and -650. For a turned piece the middle lies on the other side of its back.
        const [px, py] = at(x, group.d / 2 - back);
        const [mx, my] = at(x, group.d / 2 - back + (turned ? size[1] / 2 : -size[1] / 2));
        const rot = place.rot + (turned ? 180 : 0);
        // Parts of one group share `placed.length`, so key, x and back are needed to tell them
        // apart, such as the chairs around a table.
        const piece: FitPiece = { id: `new ${placed.length} ${key} ${x} ${back}`, label: modelName(model), x: mx, y: my, rot, w: size[0], d: size[1], h: size[2] };
        return { piece, item: { model, size, x: px, y: py, rot } };
      });
      const next = [...standing, ...made.map(({ piece }) => piece)];
      // A group that fits but blocks the way is given up, and the next one of the wish is tried.
      if (!narrow && tightWay(room, doors, next, WAY)) continue;
      // Replaces the contents, so that the next wish is placed around these pieces too.
      standing.splice(0, Infinity, ...next);
      placed.push(...made.map(({ item }) => item));
      found = true;
      break;
    }
    // Reported under the main piece of the first group, so a bedroom without space for its bed
    // says bed, not bedside table.
    if (!found) skipped.push(modelName(MODELS.find(({ key }) => key === groups[0].parts[0].key)!));
  }
  return { placed, skipped };
}
