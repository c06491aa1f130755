/// Schedules of what another program modelled: doors, windows, walls by type, and rooms. They have the form of
/// the drawn schedules, so that the rows can be put below those of the suite's own elements.

import type { Translate } from '../../base/texts';
import type { IfcAPI } from '../ifc/api';
import { attributes } from '../model/index/attributes';
import type { PropertyIndex } from '../model/index/property-index';
import { indexText, indexValue } from '../model/index/values';
import type { LoadedModel } from '../model/types';
import { listOf } from '../model/imported/classes';
import { orvaneIds } from '../model/imported/own-elements';
import { hostsOf, quantityIndex, typeNames } from '../model/imported/relations';
import type { ColumnAbout } from '../plan/schedules/schedules';
import { shortName } from '../core/names';
import { perFile } from '../write/readings';
import type { WallFace } from './layers';
import { importedRooms, meshToPlan } from './imported-rooms';

/**
 * `rows`, `nums` and `ids` run in parallel: index i means the same row in each of them. Whoever
 * adds, drops or sorts rows must do it to the three together, as `mergeSchedules` does.
 */
export interface Schedule {
  title: string;
  head: string[];
  rows: string[][];
  nums: number[][]; // the numbers behind some cells, in the places that the totals add up
  ids: number[][]; // line numbers of the elements of each row
  total: string[];
  note?: string;
  imported?: number; // rows that came from the file's own elements
  about?: ColumnAbout[];
}

export type ScheduleKey = 'doors' | 'windows' | 'walls' | 'rooms';
export type Schedules = Partial<Record<ScheduleKey, Schedule>>;

export interface ScheduleWords {
  t?: Translate;
  fmtLen?: (mm: number) => string;
  fmtArea?: (mm2: number) => string;
}

export interface FileUnits {
  length: number; // mm
  area: number; // m²
}

export interface ImportedSchedulesOptions extends ScheduleWords {
  api: IfcAPI;
  mid: number;
  model: LoadedModel;
  index: PropertyIndex;
  units: FileUnits;
  /// Elements that are left out: the suite's own, which the drawn schedules list, when absent.
  skip?: ReadonlySet<number>;
  faces?: ReadonlyMap<number, WallFace>; // of the walls that can be measured
  sills?: ReadonlyMap<number, number>; // mm, of the windows that stand in such a wall
}

/**
 * A finished door or window row, kept with what it was made from. `fillings` compares `state` and
 * `around` with the present values, and makes the row anew when one of them differs.
 */
interface Filling {
  state: unknown; // of its line
  around: readonly string[]; // all else that its row says
  row: string[];
  sizes: number[]; // mm
  nums: number[];
  ids: number[];
}
const rowsOf = perFile(() => new Map<number, Filling>());

/**
 * Doors and windows give a row per element, walls a row per type name, rooms a row per room. The
 * four share the lookups made at the top and end in `finish`, which adds the total. Inside,
 * lengths are in mm and areas in mm², and text is made from them last.
 */
export function importedSchedules({ api, mid, model, index, units, skip = orvaneIds(api, mid), faces = new Map(), sills = new Map(), t = (key) => key, fmtLen = String, fmtArea = String }: ImportedSchedulesOptions): Schedules {
  const file = api.file(mid);
  const foreign = (type: string) => listOf(api, mid, model, type).filter((id) => !skip.has(id));
  const types = typeNames(api, mid);
  const hosts = hostsOf(api, mid);
  const storeyNames = new Map(model.storeys.map(({ id, name }) => [id, name]));
  const storeyOf = (id: number) => storeyNames.get(model.storeyOf.get(id) ?? -1) ?? '';
  const text = (id: number, name: string) => indexText(attributes(file, id)(name)) ?? '';
  const typeOf = (id: number) => shortName(types.get(id) || text(id, 'ObjectType') || text(id, 'Name'));
  const words = { t, fmtLen, fmtArea };
  const about = (id: string, kind: ColumnAbout['kind'], more: Partial<ColumnAbout> = {}): ColumnAbout => ({ id, title: t(`model.sch.${id}`), kind, ...more });

  /// Most doors and windows are the same from one edit to the next. One that is keeps its very row, by which whoever
  /// works on with it knows that too.
  const known = rowsOf(file);
  const shown = fmtLen(1234.5); // in the unit that people read now
  const fillings = (key: 'doors' | 'windows', type: string): Schedule => {
    const ids = foreign(type);
    // A single window with a known sill adds the column for the whole table. Doors do not get it,
    // whatever `sills` holds.
    const withSills = key === 'windows' && ids.some((id) => sills.has(id));
    const measures = withSills ? (['width', 'height', 'sill'] as const) : (['width', 'height'] as const);
    const found = ids.map((id): Filling => {
      const host = hosts.get(id);
      // An edited line is known by what the edit map holds for it, compared by identity. A line
      // without an edit is known by whether it is gone, so its state is true or false.
      const state = file.edits.get(id) ?? file.gone.has(id);
      const sill = key === 'windows' ? sills.get(id) : undefined;
      // These three come from other lines than the element's own, so `state` can't tell when they
      // change, and they are compared one by one. `type` here is a name and hides the parameter,
      // which is an IFC class.
      const [type, level, wall] = [shortName(types.get(id) ?? ''), storeyOf(id), host === undefined ? '' : typeOf(host)];
      const before = known.get(id);
      // The places must match the order in which `around` is filled below. `withSills` is part of
      // the last one because it sets the number of cells: a window without a sill reads "false
      // undefined" before the column appears and "true undefined" after, and so gets its extra
      // empty cell.
      if (before && before.state === state && before.around[0] === shown && before.around[1] === type && before.around[2] === level && before.around[3] === wall && before.around[4] === `${withSills} ${sill}`) return before;
      const value = attributes(file, id);
      const said = (name: string) => indexText(value(name)) ?? '';
      // A missing size becomes NaN, which keeps it apart from a real 0: it gives an empty cell in
      // the row and null in `about`. With metres in the file, a width of 0.9 becomes 0.9 × 1000 =
      // 900 mm.
      const sizes = [...['OverallWidth', 'OverallHeight'].map((name) => Number(indexValue(value(name)) ?? NaN) * units.length), ...(withSills ? [sill ?? NaN] : [])];
      const row = [said('Tag') || `#${id}`, type || shortName(said('ObjectType') || said('Name')), ...sizes.map((size) => (Number.isFinite(size) ? fmtLen(size) : '')), level, wall];
      // Totals can't add NaN, so in `nums` a missing size is 0.
      const made = { state, around: [shown, type, level, wall, `${withSills} ${sill}`], row, sizes, nums: sizes.map((size) => size || 0), ids: [id] };
      known.set(id, made);
      return made;
    });
    // Kept apart from `nums`, since `about` must tell a missing size from 0.
    const sizes = found.map((each) => each.sizes);
    return finish(key, words, {
      title: t(`model.sch.${key}`),
      head: ['mark', 'type', ...measures, 'level', 'host'].map((each) => t(`model.sch.${each}`)),
      rows: found.map(({ row }) => row),
      nums: found.map(({ nums }) => nums),
      ids: found.map((each) => each.ids),
      about: [
        about('mark', 'text', { edit: 'mark' }),
        about('type', 'text', { role: 'type' }),
        ...measures.map((id, at) => about(id, 'length', { sum: false, edit: id, values: sizes.map((each) => (Number.isFinite(each[at]) ? each[at] : null)) })),
        about('level', 'text', { role: 'level' }),
        about('host', 'text'),
      ],
    });
  };

  const walls = (): Schedule => {
    // The sums stand in the order count, length, net, gross, openings, which is not the order of
    // the columns. `finish` and the `about` list below pick them by place, so a change of order
    // must be made in all three.
    const groups = new Map<string, { ids: number[]; thickness: number; sums: [count: number, length: number, net: number, gross: number, openings: number] }>();
    for (const id of foreign('IFCWALL')) {
      const stated = (names: string[]) => statedNumber(index, id, names);
      // what the file states counts; what it leaves out is measured
      const { wall, face = 0, cut = [] } = faces.get(id) ?? {};
      const holes = cut.reduce((sum, area) => sum + area, 0);
      // `||` rather than `??`, because `statedNumber` gives 0 for what is not stated; a stated 0
      // is therefore measured too. A stated 0.2 in metres gives 200 mm, and without a measured
      // wall the thickness stays 0 and its cell empty.
      const thickness = stated(['Width', 'Thickness', 'NominalWidth']) * units.length || wall?.t || 0;
      // Decides how far the stated areas are relied on: such a wall takes its net area from
      // NetSideArea alone and its gross area from the measured face. Others may also use Area or
      // GrossSideArea as net, and add the holes to it.
      const own = wall && !wall.foreign;
      // The unit factor leads to m², and 1e6 from there to mm²: 12.5 m² becomes 12 500 000.
      const side = stated(['GrossSideArea']) * units.area * 1e6;
      // Without a stated area, a face of 12.5 m² with holes of 1.04 m² gives 11.46 m². Holes
      // larger than the face give 0, not a negative area.
      const net = stated(own ? ['NetSideArea'] : ['NetSideArea', 'Area', 'GrossSideArea']) * units.area * 1e6 || Math.max(0, face - holes);
      // a measuring method may leave small openings in, so what is stated holds over the sum
      const gross = Math.max(net, side || (own ? face : net + holes));
      const name = typeOf(id);
      // The thickness is that of the first wall met under this name; later walls of the group add
      // to the sums but don't change it.
      const group = groups.get(name) ?? { ids: [], thickness, sums: [0, 0, 0, 0, 0] };
      groups.set(name, group);
      group.ids.push(id);
      // The openings can't be negative, as gross is at least net. A foreign wall that states only
      // a net area of 11.5 m² and has 1.04 m² of holes gets 12.54 m² gross and 1.04 m² of
      // openings.
      [1, stated(['Length']) * units.length || wall?.len || 0, net, gross, gross - net].forEach((value, at) => (group.sums[at] += value));
    }
    // By name, with digits compared as numbers: "Wall 2" comes before "Wall 10".
    const all = [...groups].sort((a, b) => collator.compare(a[0], b[0]));
    return finish('walls', words, {
      title: t('model.sch.walls'),
      head: ['type', 'thickness', 'number', 'length', 'gross', 'openings', 'netarea'].map((each) => t(`model.sch.${each}`)),
      rows: all.map(([name, { thickness, sums: [count, length, net, gross, openings] }]) => [
        name,
        thickness ? fmtLen(thickness) : '',
        String(count),
        length ? fmtLen(length) : '',
        ...[gross, openings, net].map((area) => (area ? fmtArea(area) : '')),
      ]),
      nums: all.map(([, { sums }]) => sums),
      ids: all.map(([, { ids }]) => ids),
      about: [
        about('type', 'text', { role: 'type' }),
        about('thickness', 'length', { sum: false, values: all.map(([, { thickness }]) => thickness || null) }),
        ...([['number', 'count', 0], ['length', 'length', 1], ['gross', 'area', 3], ['openings', 'area', 4], ['netarea', 'area', 2]] as const).map(([id, kind, place]) =>
          about(id, kind, { values: all.map(([, { sums }]) => sums[place]) }),
        ),
      ],
    });
  };

  const rooms = (): Schedule => {
    // Read once and handed to each storey's call, so that the quantities are not gathered again
    // per storey.
    const qto = quantityIndex(api, mid);
    // Rooms stay in the order of the storeys, and each storey has its own matrix from mesh to
    // plan. `areaMm2` turns an area in the file's unit into mm².
    const found = model.storeys.flatMap(({ id }) => importedRooms({ model, api, mid, M: meshToPlan(api, mid, id), storey: id, skip, areaMm2: units.area * 1e6, qto }));
    return finish('rooms', words, {
      title: t('model.sch.rooms'),
      head: ['number', 'name', 'level', 'area', 'perimeter'].map((each) => t(`model.sch.${each === 'number' ? 'roomnumber' : each}`)),
      rows: found.map((room) => [room.number, room.name, storeyOf(room.id), fmtArea(room.area), fmtLen(room.perimeter)]),
      nums: found.map((room) => [room.area]),
      ids: found.map(({ id }) => [id]),
      about: [
        { ...about('number', 'text', { edit: 'number' }), title: t('model.sch.roomnumber') },
        about('name', 'text', { role: 'room', edit: 'name' }),
        about('level', 'text', { role: 'level' }),
        about('area', 'area', { values: found.map(({ area }) => area) }),
        about('perimeter', 'length', { sum: false, values: found.map(({ perimeter }) => perimeter) }),
      ],
    });
  };

  return { doors: fillings('doors', 'IFCDOOR'), windows: fillings('windows', 'IFCWINDOW'), walls: walls(), rooms: rooms() };
}

const collator = new Intl.Collator(undefined, { numeric: true });

/// The first number that an element's sets hold under one of some names, or 0.
function statedNumber(index: PropertyIndex, id: number, names: readonly string[]): number {
  const sets = index.table.current().get(id)?.sets ?? [];
  // The names are the outer loop, so their order outranks that of the sets: NetSideArea in the
  // last set wins over Area in the first.
  for (const name of names) {
    for (const { layout, values } of sets) {
      // A set without the name gives index -1, whose value is undefined, and the search goes on.
      // Text under the right name is passed over in the same way.
      const value = values[layout.fields.findIndex(({ label }) => label === name)];
      if (typeof value === 'number') return value;
    }
  }
  return 0;
}

/// The drawn schedules with the file's own elements below theirs. Those given are left as they are.
export function mergeSchedules(all: Schedules | null | undefined, imported: Schedules | null | undefined, words: ScheduleWords = {}): Schedules | null | undefined {
  if (!all || !imported) return all;
  const merged: Schedules = { ...all };
  for (const key of ['doors', 'windows', 'walls', 'rooms'] as const) {
    const [drawn, more] = [all[key], imported[key]];
    // A schedule that was not drawn is not added, even when the file has rows for it. One with
    // nothing to add stays the very same object.
    if (!drawn || !more?.rows.length) continue;
    // The total is formed again over both sets of rows. `about` is dropped because its values, one
    // per row, would cover the drawn rows only; the title, head and note stay those of the drawn
    // schedule.
    merged[key] = {
      ...finish(key, words, { ...drawn, rows: [...drawn.rows, ...more.rows], nums: [...drawn.nums, ...more.nums], ids: [...drawn.ids, ...more.ids] }),
      imported: more.rows.length,
      about: undefined,
    };
  }
  return merged;
}

/// The schedule with its total row.
function finish(key: ScheduleKey, { t = (name) => name, fmtLen = String, fmtArea = String }: ScheduleWords, schedule: Omit<Schedule, 'total'>): Schedule {
  // The place is one in `nums`, not a column: a room's area is its fourth cell but place 0.
  // Missing or unreadable numbers count as 0.
  const sum = (place: number) => schedule.nums.reduce((total, row) => total + (Number(row[place]) || 0), 0);
  const area = (place: number) => fmtArea(sum(place));
  // Functions, so that only the total of the asked kind is worked out; the places of the walls
  // don't exist in the rows of the others.
  const totals: Record<ScheduleKey, () => string[]> = {
    doors: () => [t('model.sch.count', { n: schedule.rows.length })],
    windows: () => [t('model.sch.count', { n: schedule.rows.length })],
    walls: () => [t('model.sch.total'), '', String(sum(0)), fmtLen(sum(1)), area(3), area(4), area(2)],
    rooms: () => [t('model.sch.total'), '', '', area(0), ''],
  };
  return { ...schedule, total: totals[key]() };
}
