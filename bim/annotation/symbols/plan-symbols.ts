/// Plan symbols in the model: annotations on their storey. One that is fixed to a wall moves and turns with it.

import { distance, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { readWalls } from '../../walls/wall-model';
import { spotOn, type WallSpot } from '../../walls/wall-spot';
import { addElement, storeyId } from '../../write/elements';
import { inUse, ownSet } from '../../write/own-sets';
import { line } from '../../write/rows';
import { readChosen, type Chosen } from './adjustable';
import type { Row } from '../../write/line-writer';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';

/**
 * Reading, writing and the mover all go by this name. Symbols stored under another one would not
 * be found.
 */
export const PLAN_SYMBOL_PSET = 'Orvane_PlanSymbol';
const TAG = 20; // characters

export interface PlanSymbol {
  id: number;
  guid: string;
  /**
   * From the model's own structure; null when the annotation is on no storey. The level below is
   * the text written at placing.
   */
  storey: number | null;
  level: string; // GlobalId
  set: string;
  key: string;
  name: string;
  tag: string;
  at: Point;
  angle: number; // radians
  wall: string; // GlobalId; empty for one that stands free
  /**
   * Which face of the wall it sits on; together with offset it is enough for spotOn to find the
   * seat again.
   */
  side: 1 | -1;
  offset: number; // mm along the wall
  /**
   * Needed to tell the wall's turn from the symbol's own: just the difference from this is added
   * to angle.
   */
  base: number; // radians, the wall's way out when it was last seated
  chosen: Chosen; // of one that is made to measure
}

const DEGREE = Math.PI / 180;
/**
 * The last part turns a rounded -0, and NaN, into 0, so neither reaches the model.
 */
const degrees = (radians: number) => Math.round((radians / DEGREE) * 1e4) / 1e4 || 0;

/**
 * Without a storey it reads those of the whole model. The first test spares a model without plan
 * symbols the walk through its annotations.
 */
export function readPlanSymbols(w: ModelWriter, storey: number | null = null): PlanSymbol[] {
  if (!inUse(w, PLAN_SYMBOL_PSET)) return [];
  return w.index.ofType('IFCANNOTATION').flatMap((id): PlanSymbol[] => {
    const set = ownSet(w, id, PLAN_SYMBOL_PSET);
    const on = w.storeyOf().get(id) ?? null;
    // Other annotations share the class, so one without the property set, or with an empty Set or
    // Key, is passed over.
    if (!set || !set.text('Set') || !set.text('Key') || (storey !== null && on !== storey)) return [];
    return [{
      id, guid: w.guidOf(id) ?? '', storey: on, level: set.text('Level'), set: set.text('Set'), key: set.text('Key'),
      name: w.read.str(w.read.a(id, 'Name')) ?? '', tag: set.text('Tag'),
      at: [set.length('X', 0), set.length('Y', 0)], angle: set.number('Angle', 0) * DEGREE,
      wall: set.text('Wall'), side: set.number('Side', 1) < 0 ? -1 : 1, offset: set.length('Offset', 0), base: set.number('Base', 0) * DEGREE, chosen: readChosen(set.text('Values')),
    }];
  });
}

const placeRows = (w: ModelWriter, [x, y]: Point): Row[] => [['X', 'IFCLENGTHMEASURE', w.round(w.u(x))], ['Y', 'IFCLENGTHMEASURE', w.round(w.u(y))]];
/**
 * With null it writes an empty wall and zeroes rather than nothing. Rows that aren't given keep
 * their old value, so leaving these out would keep the symbol tied to its former wall.
 */
const wallRows = (w: ModelWriter, spot: Pick<WallSpot, 'wall' | 'side' | 'offset' | 'angle'> | null): Row[] => [
  ['Wall', 'IFCIDENTIFIER', spot?.wall ?? ''], ['Side', 'IFCINTEGER', spot?.side ?? 1], ['Offset', 'IFCLENGTHMEASURE', w.round(w.u(spot?.offset ?? 0))], ['Base', 'IFCREAL', degrees(spot?.angle ?? 0)],
];

export interface NewPlanSymbol {
  level: string; // GlobalId
  set: string;
  key: string;
  name: string;
  tag?: string;
  at: Point;
  angle: number;
  spot?: Pick<WallSpot, 'wall' | 'side' | 'offset' | 'angle'> | null;
}

export const placePlanSymbol = ({ level, set, key, name, tag = '', at, angle, spot = null }: NewPlanSymbol) =>
  op((w) => {
    // Tested before the element is added, so a refused place leaves nothing behind.
    if (![...at, angle].every(Number.isFinite)) refuse('model.err.length');
    // The key stands in for an empty name.
    const { id } = addElement(w, { className: 'IFCANNOTATION', storey: storeyId(w, level), name: line(name) || key, objectType: 'PlanSymbol', predefined: 'USERDEFINED' });
    w.upsertPset(id, PLAN_SYMBOL_PSET, [
      ['Set', 'IFCIDENTIFIER', set], ['Key', 'IFCIDENTIFIER', key], ['Level', 'IFCIDENTIFIER', level], ['Tag', 'IFCLABEL', line(tag, TAG)],
      ...placeRows(w, at), ['Angle', 'IFCREAL', degrees(angle)], ...wallRows(w, spot),
    ]);
    return { id, ids: [id] };
  });

/**
 * Merged name by name: setting Places to 8 keeps a Width chosen earlier.
 */
const withChosen = (now: Chosen, { values, states }: Partial<Chosen>): Chosen => ({ values: { ...now.values, ...values }, states: { ...now.states, ...states } });

/// Changes what is given. One that is moved by hand lets go of its wall, unless it is put on another.
export function changePlanSymbolIn(w: ModelWriter, id: number, { tag, angle, at, spot = null, chosen }: { tag?: unknown; angle?: unknown; at?: readonly unknown[]; spot?: NewPlanSymbol['spot']; chosen?: Partial<Chosen> }): void {
  // Anything but two finite numbers counts as no place given, and then the wall is left as it is,
  // too.
  const place = at && at.length === 2 && at.every(Number.isFinite) ? ([...at] as Point) : null;
  // Each part is written just when it is given and of the right type. Wall rows go with the place
  // and not with the angle, so a symbol that is merely turned stays on its wall, and the next sync
  // adds the wall's turn to its new angle.
  const rows: Row[] = [
    ...(typeof tag === 'string' ? [['Tag', 'IFCLABEL', line(tag, TAG)] as const] : []),
    ...(typeof angle === 'number' && Number.isFinite(angle) ? [['Angle', 'IFCREAL', degrees(angle)] as const] : []),
    ...(place ? [...placeRows(w, place), ...wallRows(w, spot)] : []),
    ...(chosen ? [['Values', 'IFCTEXT', JSON.stringify(withChosen(readChosen(ownSet(w, id, PLAN_SYMBOL_PSET)?.text('Values') ?? ''), chosen))] as const] : []),
  ];
  if (rows.length) w.upsertPset(id, PLAN_SYMBOL_PSET, rows);
}

export const changePlanSymbol = (guid: string, change: Parameters<typeof changePlanSymbolIn>[2]) =>
  op((w) => {
    // Looks through all storeys; a guid that isn't there refuses the whole operation.
    const symbol = readPlanSymbols(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    changePlanSymbolIn(w, symbol.id, change);
    return { id: symbol.id, ids: [symbol.id] };
  });

export const removePlanSymbols = (guids: readonly string[]) =>
  op((w) => {
    // Matching against the symbols first means that a guid of some other element removes nothing,
    // and one already gone is skipped without refusal.
    const gone = readPlanSymbols(w).flatMap(({ guid, id }) => (guids.includes(guid) ? [id] : []));
    if (gone.length) w.dropProduct(gone);
    return { id: null, ids: [] };
  });

/**
 * Below these a symbol counts as seated, so a sync after an unrelated edit writes nothing. For the
 * turn, the 1e-4 degrees used below come to about 1.7e-6 radians and are the larger limit.
 */
const STILL = { mm: 0.5, turn: 1e-6 };

/// Seats a storey's symbols on their walls again, and gives how many moved. Their distance along the wall stays, so that a
/// wall that grows back finds them where they were.
export function syncPlanSymbols(w: ModelWriter, storey: number): number {
  const fixed = readPlanSymbols(w, storey).filter(({ wall }) => wall);
  if (!fixed.length) return 0;
  const walls = new Map(readWalls(w, storey).map((wall) => [wall.guid, wall]));
  let count = 0;
  for (const { id, at, angle, wall: guid, side, offset, base } of fixed) {
    const wall = walls.get(guid);
    // The link is kept when the wall isn't found, which lets symbolsWithoutWall report the symbol.
    if (!wall) continue;
    const seat = spotOn(wall, offset, side);
    // Going through sine and cosine gives the short way round: from a base of 350 degrees to a
    // seat of 10 the difference is -340, and the turn is 20.
    const turn = Math.atan2(Math.sin(seat.angle - base), Math.cos(seat.angle - base));
    // angles are kept to four decimals of a degree
    if (distance(seat.at, at) < STILL.mm && Math.abs(turn) < Math.max(STILL.turn, 1e-4 * DEGREE)) continue;
    // Base is written together with the angle, or the same turn would be added again at the next
    // sync. Offset is left out on purpose of the rule above: it is the wanted distance, not the
    // one reached.
    w.upsertPset(id, PLAN_SYMBOL_PSET, [...placeRows(w, seat.at), ['Angle', 'IFCREAL', degrees(angle + turn)], ['Base', 'IFCREAL', degrees(seat.angle)]]);
    count++;
  }
  return count;
}

/// Those whose wall is gone. They stay where they were.
export function symbolsWithoutWall(w: ModelWriter, symbols: readonly PlanSymbol[]): string[] {
  const walls = new Map<number, Set<string>>();
  // Walls are read once for each storey, however many symbols stand on it.
  const on = (storey: number) => walls.get(storey) ?? walls.set(storey, new Set(readWalls(w, storey).map(({ guid }) => guid))).get(storey)!;
  // One that stands free is never listed. One with a wall but no storey is, and so is one whose
  // wall is on another storey.
  return symbols.flatMap(({ guid, wall, storey }) => (wall && (storey === null || !on(storey).has(wall)) ? [guid] : []));
}
