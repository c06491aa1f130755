/// Giving walls another type as one step, with a report of what it did: which walls and corners moved, which doors
/// and windows with them, and how the areas of rooms changed.

import { loopAt } from '../../base/loops';
import { cross, distance, mix, sub, unit, type Point } from '../../base/plane';
import { refuse, Refusal } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { fmtArea, lenMark, type DisplayUnit } from '../../shell/units/display';
import { namedRooms } from './loops/named-rooms';
import { storeyLoops } from './loops/storey-loops';
import type { EditorChange, IfcEditor } from '../model/editor';
import { op, type Operation, type OpResult } from '../write/operation';
import { ModelWriter } from '../write/writer';
import { readOpenings } from './openings/opening-records';
import { regenWalls, staleWallStoreys } from './regen';
import type { Wall, WallType } from './wall';
import { wallGeom } from './wall-geometry';
import { readWalls } from './wall-model';
import { retypeWallsIn } from './wall-ops';
import { typeName, typeThickness, wallType } from './wall-types';

// Levels of development

export const LODS = [100, 200, 300, 350, 400, 500];
/**
 * Strict comparison with the list, so 250 and the text "300" are both no level.
 */
export const isLod = (lod: unknown): lod is number => LODS.includes(lod as number);
export const lodLabel = (lod: number): string => `LOD ${lod}`;

// Which walls, which types

export interface SwapPlan {
  /**
   * Guids of walls with another type than the wanted one. Only these are handed on for retyping.
   */
  change: string[];
  same: string[];
  missing: string[];
}

/**
 * Sorts each guid asked for into exactly one of the three lists. Repeats are dropped, and the
 * order of first mention is kept.
 */
export function planSwap(walls: readonly Wall[], guids: readonly string[], typeKey: string): SwapPlan {
  const plan: SwapPlan = { change: [], same: [], missing: [] };
  const byGuid = new Map(walls.map((wall) => [wall.guid, wall]));
  for (const guid of new Set(guids)) {
    const wall = byGuid.get(guid);
    plan[!wall ? 'missing' : wall.typeKey === typeKey ? 'same' : 'change'].push(guid);
  }
  return plan;
}

export interface SwapRow {
  key: string;
  name: string;
  /**
   * Thickness in mm, not rounded. Rounding is only for the search text.
   */
  t: number;
  lod: number | null;
  tag: string;
  exterior: boolean;
  custom: boolean;
  current: number; // how many of the walls have it
}

/// The types to offer whose name, thickness or level holds every word of a query.
export function swapChoices(types: readonly WallType[], walls: readonly Wall[], { query = '' }: { query?: string } = {}): SwapRow[] {
  // An empty query leaves no words, and then every type passes the test below.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  return types.flatMap((type) => {
    const lod = isLod(type.lod) ? type.lod : null;
    const tag = lod === null ? '' : lodLabel(lod);
    const name = typeName(type) || type.key;
    const thickness = typeThickness(type);
    // Thickness is rounded to a tenth, so 200.04 is found as "200". The tag stands in it with and
    // without its space, so that "lod300" matches as one word. Words match anywhere in the text,
    // so "20" finds 200 as well.
    const text = `${name} ${Math.round(thickness * 10) / 10} ${tag} ${tag.replace(' ', '')}`.toLowerCase();
    if (!words.every((word) => text.includes(word))) return [];
    const current = walls.filter(({ typeKey }) => typeKey === type.key).length;
    return [{ key: type.key, name, t: thickness, lod, tag, exterior: type.exterior, custom: !!type.custom, current }];
  });
}

export const swapLabel = ({ name, lod, tag }: Pick<SwapRow, 'name' | 'lod' | 'tag'>): string => (lod === null ? name : `${name} [${tag}]`);

/// How far a centre line moved to its left.
export function sideShift(before: Pick<Wall, 'a' | 'b'>, after: Pick<Wall, 'a' | 'b'>): number {
  const u = unit(sub(before.b, before.a));
  // Measures from the old line to the middle of the new one, square to the old direction, so a
  // wall that only gets longer or shorter gives 0. Positive is left: from [0, 0]–[10, 0] to [0,
  // 3]–[20, 3] gives 3. A line without length has no direction and gives 0 too.
  return u ? cross(u, sub(mix(after.a, after.b, 0.5), before.a)) : 0;
}

// What changed

export interface SwapSnapshot {
  walls: (Pick<Wall, 'guid' | 'typeKey' | 'typeName' | 't' | 'a' | 'b' | 'storey'> & { lod?: number })[];
  /**
   * The host's guid is in wall, and p is the middle of the opening in plan, which shows movement
   * even when the offset along the wall stays the same.
   */
  openings: { guid: string; kind: string; wall: string; offset: number; width: number; p: Point }[];
  rooms: { guid: string; number: string; name: string; area: number; storey: number }[];
}

/**
 * Records walls, openings and room areas of the given storeys in a form that two states can be
 * compared by. It must run once before the walls are written and once after, with the walls read
 * anew.
 */
export function swapSnapshot(w: ModelWriter, walls: readonly Wall[], storeys: Iterable<number>): SwapSnapshot {
  const within = new Set(storeys);
  const here = walls.filter(({ storey }) => within.has(storey));
  const hosts = new Map(here.map((wall) => [wall.guid, wall]));
  const middle = (guid: string, s: number): Point => {
    const host = hosts.get(guid);
    return host ? wallGeom(host).at(s) : [0, 0];
  };
  return {
    walls: here.map(({ guid, typeKey, typeName: name, assembly, t: thickness, a, b, storey }) => ({
      guid, typeKey, typeName: assembly?.name || name, t: thickness, a, b, storey, ...(isLod(assembly?.lod) && { lod: assembly.lod }),
    })),
    openings: readOpenings(w, null, here).map(({ guid, kind, wallGuid, offset, width }) => ({ guid, kind, wall: wallGuid, offset, width, p: middle(wallGuid, offset + width / 2) })),
    rooms: [...within].flatMap((storey) => {
      const rooms = namedRooms(w, storey);
      // Loops are worked out only for a storey that has named rooms.
      const loops = rooms.length ? storeyLoops(w, storey).rooms : [];
      return rooms.flatMap(({ guid, number, name, seed }) => {
        // A room is tied to its area by its seed point. One whose seed lies in no loop is left out
        // of the snapshot.
        const loop = loopAt(loops, seed);
        return loop ? [{ guid, number, name, area: loop.area, storey }] : [];
      });
    }),
  };
}

export interface ReportLine {
  key: string;
  fill: Record<string, unknown>; // names that end in Len or Area are in mm and mm²
  room?: string;
}

export interface SwapReport {
  summary: ReportLine;
  lines: ReportLine[];
}

/**
 * Smaller movements of walls, corners and openings are not reported.
 */
const MOVED = 0.5; // mm

/**
 * Compares two snapshots by guid. The lines come in a fixed order: thickness, shifted, followed,
 * openings, rooms, same, missing. All but the thickness lines depend on something having moved,
 * changed or been left alone.
 */
export function swapReport(before: SwapSnapshot, after: SwapSnapshot, plan: SwapPlan, type: WallType): SwapReport {
  const was = new Map(before.walls.map((wall) => [wall.guid, wall]));
  const lines: ReportLine[] = [];
  const asked = new Set(plan.change);
  const changed = after.walls.filter(({ guid }) => asked.has(guid));
  // Old thicknesses are rounded to a tenth of a mm, so walls of 200.04 and 200 share one line.
  // Each different thickness gets a line of its own.
  const thicknesses = new Set(changed.map(({ guid }) => Math.round((was.get(guid)?.t ?? 0) * 10) / 10));
  for (const fromLen of thicknesses) {
    const n = changed.filter(({ guid }) => Math.round((was.get(guid)?.t ?? 0) * 10) / 10 === fromLen).length;
    lines.push({ key: 'typeswap.line.thickness', fill: { n, fromLen, toLen: typeThickness(type) } });
  }
  // The sign is dropped, so shifts to either side count alike. The line below gives the number of
  // shifted walls and the greatest shift.
  const shifts = changed.map((wall) => Math.abs(sideShift(was.get(wall.guid) ?? wall, wall))).filter((by) => by > MOVED);
  if (shifts.length) lines.push({ key: 'typeswap.line.shifted', fill: { n: shifts.length, byLen: Math.max(...shifts) } });
  // Walls that were not retyped but had an end moved, as happens where they meet a retyped one.
  const followed = after.walls.filter((wall) => {
    const old = was.get(wall.guid);
    return old && !asked.has(wall.guid) && Math.max(distance(old.a, wall.a), distance(old.b, wall.b)) > MOVED;
  });
  if (followed.length) lines.push({ key: 'typeswap.line.followed', fill: { n: followed.length } });
  const places = new Map(before.openings.map(({ guid, p }) => [guid, p]));
  // An opening with no earlier place is compared with itself, so it does not count as moved.
  const openings = after.openings.filter(({ guid, p }) => distance(places.get(guid) ?? p, p) > MOVED);
  if (openings.length) lines.push({ key: 'typeswap.line.openings', fill: { n: openings.length } });
  const areas = new Map(before.rooms.map(({ guid, area }) => [guid, area]));
  for (const { guid, number, name, area } of after.rooms) {
    const deltaArea = area - (areas.get(guid) ?? area);
    // The threshold of 5000 mm² is 0.005 m². A strip of 3.8 m by 1 mm, 3800 mm², goes unreported,
    // while 3.8 m by 50 mm, 190000 mm², gets a line. A room without an earlier area has a
    // difference of 0.
    if (Math.abs(deltaArea) >= 5000) lines.push({ key: 'typeswap.line.room', fill: { room: [number, name].filter(Boolean).join(' '), deltaArea, newArea: area }, room: guid });
  }
  if (plan.same.length) lines.push({ key: 'typeswap.line.same', fill: { n: plan.same.length } });
  if (plan.missing.length) lines.push({ key: 'typeswap.line.missing', fill: { n: plan.missing.length } });
  return { summary: { key: 'typeswap.done', fill: { n: plan.change.length, name: typeName(type) } }, lines };
}

export interface ReportText {
  text: string;
  key: string;
  room?: string;
}

/// The lines of a report in words, lengths and areas in display units.
export function reportText({ lines }: Pick<SwapReport, 'lines'>, { units = 'mm' }: { units?: DisplayUnit } = {}): ReportText[] {
  return lines.map(({ key, fill, room }) => {
    const words = Object.entries(fill).map(([name, value]): [string, unknown] => {
      // This name must be tested before the general ending Area, or the sign would be lost. The
      // sign is put in front by hand and the size formatted without it, so −190000 becomes a minus
      // and the area of 190000. The text receives it as delta.
      if (name === 'deltaArea') return ['delta', `${Number(value) > 0 ? '+' : '−'}${fmtArea(Math.abs(Number(value)), units)}`];
      // The ending is cut off for the text, so fromLen fills the place named from. Names without a
      // unit ending go through unchanged.
      if (name.endsWith('Len')) return [name.slice(0, -3), lenMark(Number(value), units)];
      return name.endsWith('Area') ? [name.slice(0, -4), fmtArea(Number(value), units)] : [name, value];
    });
    return { text: t(key, Object.fromEntries(words)), key, ...(room && { room }) };
  });
}

export interface SwapResult extends OpResult {
  made: Map<string, number>;
  /**
   * Here walls holds all guids asked for once each, including those that were the same or missing.
   */
  swap: SwapReport & { walls: string[]; type: SwapRow };
}

/**
 * Retypes the walls in one operation and reports what came of it. The order matters: plan, first
 * snapshot, writing, second snapshot, report.
 */
export function swapWallType(guids: readonly string[], typeKey: string): Operation<SwapResult> {
  const asked = [...new Set(guids)];
  return op((w) => {
    const type = wallType(typeKey, w) ?? refuse('model.err.walltype');
    const walls = readWalls(w);
    const plan = planSwap(walls, asked, typeKey);
    const change = new Set(plan.change);
    // Only storeys with a wall to change are compared, so rooms and openings elsewhere do not
    // enter the report.
    const storeys = new Set(walls.filter(({ guid }) => change.has(guid)).map(({ storey }) => storey));
    const before = swapSnapshot(w, walls, storeys);
    const result = plan.change.length ? retyped(w, plan.change, typeKey) : { id: null, ids: [] };
    // The walls must be read again, since the earlier records still hold the old ends and
    // thicknesses. Without a change the first snapshot serves twice and no movement is found.
    const after = plan.change.length ? swapSnapshot(w, readWalls(w), storeys) : before;
    // Counted on the walls as they were before the swap, so current does not include the ones just
    // retyped.
    const [row] = swapChoices([type], walls);
    return { ...result, swap: { ...swapReport(before, after, plan, type), walls: asked, type: row } };
  });
}

function retyped(w: ModelWriter, guids: readonly string[], typeKey: string): OpResult {
  try {
    return retypeWallsIn(w, guids, typeKey);
  } catch (error) {
    // Only these two refusals mean that an opening has no room in the new wall. They become one
    // message for swaps, which keeps the fill and the first error as its cause. Any other error
    // goes on unchanged.
    const tight = error instanceof Refusal && ['model.err.nofit', 'model.err.tootall'].includes(error.key);
    if (tight) throw Object.assign(new Refusal('walls.err.swapfit', error.fill), { cause: error });
    throw error;
  }
}

// Schedules

export interface WallSchedule {
  head: string[];
  rows: string[][];
  /**
   * Ids of the walls behind each row, in the same order as rows. One row may stand for several
   * walls.
   */
  ids: number[][];
  total?: string[];
  lod?: boolean; // has the column already
}

/// Gives the walls schedule a column of levels of development, once a wall has one.
export function addLodColumn<S extends { walls?: WallSchedule }>(schedules: S, walls: readonly Wall[], { label = 'LOD' }: { label?: string } = {}): S {
  const schedule = schedules.walls;
  // Cells are matched to rows by index, so lists of different lengths are left alone. In each
  // early return the caller gets back the very object it passed in.
  if (!schedule || schedule.lod || schedule.ids.length !== schedule.rows.length) return schedules;
  // A wall's own assembly goes before the type found by its key, even when that assembly has no
  // level.
  const lods = new Map(walls.map((wall) => [wall.id, (wall.assembly ?? wallType(wall.typeKey))?.lod]));
  if (![...lods.values()].some(isLod)) return schedules;
  const cell = (ids: readonly number[]) => {
    // A wall without a level counts as different from its neighbours: levels 300 and none give an
    // empty cell, as do 300 and 200. So does a row without walls.
    const [lod, ...others] = new Set(ids.map((id) => lods.get(id)));
    return isLod(lod) && !others.length ? lodLabel(lod) : '';
  };
  const rows = schedule.rows.map((row, i) => [...row, cell(schedule.ids[i])]);
  // The total row gets an empty cell to stay as wide as the head. The lod mark keeps a second call
  // from adding the column twice.
  const next = { ...schedule, head: [...schedule.head, label], rows, lod: true, ...(schedule.total && { total: [...schedule.total, ''] }) };
  return { ...schedules, walls: next };
}

// Files of older builds

/// Brings the walls of a model just opened up to date with the present corner rules, without an undo step and
/// without marking the model as changed. It runs before anything keeps what it read. It gives how many were written.
export const upgradeStaleWalls = (editor: IfcEditor | null | undefined): number =>
  isFresh(editor) ? upgradeWalls(editor, staleWallStoreys(new ModelWriter(editor.W, editor.api, editor.mid))).count : 0;

/// A model in which nobody changed anything yet.
export const isFresh = (editor: IfcEditor | null | undefined): editor is IfcEditor & { mid: number } =>
  !!editor && editor.mid !== null && !editor.changes.length && !editor.undone.length;

/// Writes the walls of stale storeys again and gives the change, which the views follow.
export function upgradeWalls(editor: IfcEditor, stale: readonly number[]): { count: number; change?: EditorChange } {
  // Freshness is tested here again because the history is emptied below, which would otherwise
  // throw away a person's undo steps.
  if (!stale.length || !isFresh(editor)) return { count: 0 };
  const upgrade = op((w) => ({ id: null, count: stale.reduce((sum, storey) => sum + regenWalls(w, storey).walls, 0) }));
  const { count } = editor.modelChange(upgrade, { label: 'Wall corners brought up to date' });
  // Must be taken before the list is emptied, as callers need it to bring the views up to date.
  const change = editor.changes.at(-1);
  // Both lists are emptied in place, so undo finds no step to take back and the model still counts
  // as fresh.
  editor.changes.length = 0;
  editor.undone.length = 0;
  return { count, change };
}
