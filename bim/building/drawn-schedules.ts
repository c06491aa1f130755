/// Rooms, doors and windows as the plan knows them, whoever drew them.

import { perimeterOf } from '../../base/plane';
import type { HalvynContext, ModelEntry } from '../core/state';
import { fmtArea, fmtLen, type DisplayUnit } from '../core/units';
import type { Level } from '../model/levels';
import type { RoomOutline } from '../plan/cut/rooms-cut';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { spaceTexts } from '../plan/scene/room-outlines';
import type { Schedule, Schedules } from '../plan/schedules/schedules';

/**
 * Both schedules work from this one bundle, so they agree on model, levels and units. `rooms` is
 * keyed by model-wide keys, not by ids of the file.
 */
interface ScheduleSource {
  entry: ModelEntry;
  levels: readonly Level[];
  units: DisplayUnit;
  rooms(level: Level): ReadonlyMap<number, RoomOutline>;
  t(key: string, values?: Record<string, unknown>): string;
}

export const drawnSchedules = (app: HalvynContext, kit: () => DrawKit): DrawExtension => ({
  tools: [],
  schedules(): Schedules {
    const entry = app.cur();
    const { S, units, t, roomOutlines } = kit();
    if (!entry) return {};
    const source: ScheduleSource = { entry, levels: S.levels, units, rooms: roomOutlines, t };
    return { rooms: roomSchedule(source), doors: openingSchedule(source, 'door'), windows: openingSchedule(source, 'window') };
  },
});

/**
 * `rows`, `nums` and `ids` are all mapped from the sorted `found`, so one index means one room in
 * all three.
 */
function roomSchedule({ entry, levels, units, rooms, t }: ScheduleSource): Schedule {
  const found = levels.flatMap((level) =>
    [...rooms(level)].map(([key, outline]) => {
      // A key is the element's id plus the model's `keyBase`: with a base of 1000000, key 1000042
      // is element 42.
      const id = key - entry.model.keyBase;
      // Edges of holes count too: a 20 m outer ring with a 4 m hole gives 24 m.
      return { id, level, ...spaceTexts(entry, id), area: outline.area, perimeter: [outline.poly, ...outline.holes].reduce((sum, ring) => sum + perimeterOf(ring), 0) };
    }),
  );
  found.sort((a, b) => a.level.elevation - b.level.elevation || byNumber(a.number, b.number) || byNumber(a.name, b.name));
  // Summed from the unrounded areas, so the total may differ in its last digit from the printed
  // rows added up.
  const area = found.reduce((sum, each) => sum + each.area, 0);
  return {
    title: t('plan.sched.rooms'),
    head: [t('plan.sched.number'), t('plan.sched.name'), t('plan.sched.level'), t('plan.sched.area'), t('plan.sched.perimeter')],
    rows: found.map((each) => [each.number, each.name, each.level.name, fmtArea(each.area, units), fmtLen(each.perimeter, units, { unit: true })]),
    nums: found.map(({ area: mm2, perimeter }) => ({ area: mm2, perimeter })),
    ids: found.map(({ id }) => [id]),
    total: [t('plan.sched.total', { n: found.length }), '', '', fmtArea(area, units), ''],
  };
}

/// Doors or windows of one type and size in one row.
function openingSchedule({ entry, levels, units, t }: ScheduleSource, kind: 'door' | 'window'): Schedule {
  const { ifc, model } = entry;
  const file = ifc.api.file(ifc.mid);
  // Millimetres for one unit of the file: in a file in metres, 1 * 1000 turns a width of 0.9 into
  // 900.
  const unitMm = ifc.api.geometry(ifc.mid).g.lengthUnit * 1000;
  const names = new Map(levels.map(({ id, name }) => [id, name]));
  const groups = new Map<string, { cells: string[]; ids: number[]; width: number; height: number; marks: string[] }>();
  for (const [id, cls] of model.classOf) {
    // A test by prefix, so subclasses such as IfcDoorStandardCase count as well.
    if (!cls.startsWith(kind === 'door' ? 'IfcDoor' : 'IfcWindow')) continue;
    const text = (attribute: string) => {
      const value = file.attr(id, attribute);
      return typeof value === 'string' ? value : '';
    };
    const size = (attribute: string) => {
      const value = file.attr(id, attribute);
      // A missing size is NaN, not 0, and survives rounding, so unsized elements of one type and
      // level still share a row.
      return typeof value === 'number' ? value * unitMm : NaN;
    };
    const [width, height] = [size('OverallWidth'), size('OverallHeight')];
    const type = text('ObjectType') || text('Name');
    const level = names.get(model.storeyOf.get(id) ?? 0) ?? '';
    // Whole millimetres keep noise from splitting a row: 899.9996 and 900 both give 900. The
    // printed cells come from the group's first element.
    const name = [type, Math.round(width), Math.round(height), level].join('|');
    let group = groups.get(name);
    if (!group) groups.set(name, (group = { cells: [type, fmtLen(width, units), fmtLen(height, units), level], ids: [], width, height, marks: [] }));
    group.ids.push(id);
    // Untagged elements are counted but leave no mark, so a row can list fewer marks than its
    // count.
    if (text('Tag')) group.marks.push(text('Tag'));
  }
  const rows = [...groups.values()].sort((a, b) => byNumber(a.cells.join(), b.cells.join()));
  return {
    title: t(`plan.sched.${kind}s`),
    head: [t('plan.sched.type'), t('plan.sched.width'), t('plan.sched.height'), t('plan.sched.level'), t('plan.sched.marks'), t('plan.sched.count')],
    rows: rows.map(({ cells, ids, marks }) => [...cells, marks.sort(byNumber).join(', '), String(ids.length)]),
    nums: rows.map(({ width, height, ids }) => ({ width, height, count: ids.length })),
    ids: rows.map(({ ids }) => ids),
    total: [t('plan.sched.total', { n: rows.reduce((sum, { ids }) => sum + ids.length, 0) }), '', '', '', '', ''],
  };
}

/**
 * Compares digits by value, so 2 sorts before 10. One collator serves all the sorts here, as
 * making one is costly.
 */
const collator = new Intl.Collator(undefined, { numeric: true });
const byNumber = (a: string, b: string) => collator.compare(a, b);
