/// The tables that the building tools add to the plan's schedules: areas by scheme, trims by profile, the film of
/// stretch ceilings, falls with their drains, and beam-and-block floors.

import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import type { Schedule, Schedules } from '../plan/schedules/schedules';
import { fmtArea, fmtVolMm3, lenMark } from '../core/units';
import { stretchSchedule } from '../floors/ceilings/stretch-ui';
import { readDrawnFloors } from '../floors/drawn-floors';
import { fallsOf, openFloor, readFalls } from '../floors/falls/falls';
import { FRAME_QTO } from '../floors/framing';
import { readLoopFloors } from '../floors/loop-floors';
import { readLevels } from '../model/levels';
import { quantity } from '../write/quantities';
import { readAreas } from '../spaces/areas';
import { areaRows } from '../spaces/room-tools';
import { sweepRows } from './sweeps/sweeps';

/**
 * Adds no tools, only tables. Each table is built from the model when the plan asks for its
 * schedules, so nothing here has to be kept up to date.
 */
export const buildingSchedules = (kit: () => DrawKit): DrawExtension => ({
  tools: [],
  schedules(): Schedules {
    const all = { areas: areaSchedule(kit()), sweeps: sweepSchedule(kit()), stretch: stretchSchedule(kit()), falls: fallsSchedule(kit()), beamblock: beamBlockSchedule(kit()) };
    // A table without rows is dropped, so a model without falls, for example, shows no empty falls
    // schedule. The keys of `all` become the keys of the schedules.
    return Object.fromEntries(Object.entries(all).filter(([, { rows }]) => rows.length));
  },
});

/**
 * An area whose boundary is not closed keeps its row, but says so in place of a size and leaves
 * the perimeter blank.
 */
function areaSchedule({ t, units, writer }: DrawKit): Schedule {
  const w = writer();
  const { rows, total } = areaRows(readAreas(w), readLevels(w));
  // `rows`, `nums` and `ids` run in step: the same index means the same area in each. The total
  // has one cell for every heading, so a new column needs a change in `head`, `rows` and `total`
  // alike.
  return {
    title: t('spaces.sched.areas'),
    head: [t('spaces.f.scheme'), t('plan.sched.number'), t('plan.sched.name'), t('spaces.f.type'), t('plan.sched.level'), t('plan.sched.area'), t('spaces.f.perimeter')],
    rows: rows.map(({ area, level }) => [
      t(`spaces.scheme.${area.scheme}`),
      area.number,
      area.name,
      area.type,
      level,
      area.enclosed ? fmtArea(area.area, units) : t('spaces.area.notenclosed'),
      area.enclosed ? lenMark(area.perimeter, units) : '',
    ]),
    nums: rows.map(({ area }) => ({ area: area.area, perimeter: area.perimeter })),
    ids: rows.map(({ area }) => [area.id]),
    total: [t('plan.sched.total', { n: rows.length }), '', '', '', '', fmtArea(total, units), ''],
    note: t('spaces.sched.areas.note'),
  };
}

/**
 * A row stands for a profile and material with a count, not for one element, which is why `ids`
 * takes the row's whole list where other tables wrap a single id.
 */
function sweepSchedule({ t, units, writer }: DrawKit): Schedule {
  const rows = sweepRows(writer());
  // Adds the raw numbers. Formatting comes after, so rounding in the cells does not add up in the
  // total.
  const sum = (key: 'count' | 'length') => rows.reduce((total, row) => total + row[key], 0);
  return {
    title: t('sweep.tools'),
    head: [t('sweep.profile'), t('struct.material'), t('plan.sched.count'), t('struct.length')],
    rows: rows.map(({ profile, material, count, length }) => [profile, material, String(count), lenMark(length, units)]),
    nums: rows.map(({ count, length }) => ({ count, length })),
    ids: rows.map(({ ids }) => ids),
    total: [t('plan.sched.total', { n: rows.length }), '', String(sum('count')), lenMark(sum('length'), units)],
  };
}

/// The name of a floor and that of its level.
const floorNames = ({ writer }: DrawKit) => {
  // The writer and the map of levels are made once and kept by the returned function, so naming
  // many floors reads the levels a single time.
  const w = writer();
  const levels = new Map(readLevels(w).map(({ id, name }) => [id, name]));
  // Gives two cells in every case, empty where a name or level is lacking, so the columns after
  // them stay in place. A floor without a storey looks up 0, which leads to an empty name when no
  // level has that id.
  return (id: number, storey: number | null) => [w.read.str(w.read.a(id, 'Name')) ?? '', levels.get(storey ?? 0) ?? ''];
};

function fallsSchedule(kit: DrawKit): Schedule {
  const { t, units, writer } = kit;
  // Falls name their floor by guid, so the floors are laid out by guid to be found directly.
  const floors = new Map(readDrawnFloors(writer()).map((floor) => [floor.guid, floor]));
  const names = floorNames(kit);
  const rows = readFalls(writer()).flatMap(({ host, falls }) => {
    const floor = floors.get(host);
    // Falls whose host is not among the drawn floors give no row. For the others the thicknesses
    // and the volume are worked out from the opened floor and its falls.
    return floor ? [{ floor, falls, stats: fallsOf(openFloor(writer(), floor), falls).stats }] : [];
  });
  // Point drains and channels have a column each, while `nums` below carries their number
  // together.
  const drains = ({ falls }: (typeof rows)[number], kind: 'point' | 'channel') => falls.drains.filter((drain) => drain.kind === kind).length;
  const volume = rows.reduce((sum, { stats }) => sum + stats.volume, 0);
  // The fall is kept as a ratio and shown in percent with at most two decimals: 0.0125 becomes 125
  // after scaling and rounding, then 1.25 %. Only volumes are summed; the other total cells stay
  // empty because thicknesses and slopes don't add up.
  return {
    title: t('model.falls'),
    head: [t('model.floor'), t('plan.sched.level'), t('falls.fall'), t('falls.points'), t('falls.channels'), t('falls.thinnest'), t('falls.thickest'), t('spaces.f.volume')],
    rows: rows.map((row) => [
      ...names(row.floor.id, row.floor.storey),
      `${Math.round(row.falls.fall * 10_000) / 100} %`,
      String(drains(row, 'point')),
      String(drains(row, 'channel')),
      lenMark(row.stats.atDrain, units),
      lenMark(row.stats.thickest, units),
      fmtVolMm3(row.stats.volume, units),
    ]),
    nums: rows.map(({ falls, stats }) => ({ fall: falls.fall, drains: falls.drains.length, volume: stats.volume })),
    ids: rows.map(({ floor }) => [floor.id]),
    total: [t('plan.sched.total', { n: rows.length }), '', '', '', '', '', '', fmtVolMm3(volume, units)],
  };
}

function beamBlockSchedule(kit: DrawKit): Schedule {
  const { t, units, writer } = kit;
  const w = writer();
  const names = floorNames(kit);
  // Both ways of keeping a floor are searched, and a floor without a frame falls out here too.
  const framed = [...readDrawnFloors(w), ...readLoopFloors(w)].filter(({ frame }) => frame?.construction === 'beamblock');
  // Reads what was stored with the floor as quantities and computes nothing. A figure that was not
  // stored counts as 0 in its row and in the total.
  const figure = (id: number, name: string, kind: 'count' | 'length' | 'volume') => quantity(w, id, FRAME_QTO, name, kind) ?? 0;
  const rows = framed.map(({ id, storey }) => ({
    id,
    storey,
    beams: figure(id, 'BeamCount', 'count'),
    length: figure(id, 'BeamLength', 'length'),
    whole: figure(id, 'BlocksWhole', 'count'),
    cut: figure(id, 'BlocksCut', 'count'),
    topping: figure(id, 'ToppingVolume', 'volume'),
  }));
  const sum = (key: 'beams' | 'length' | 'whole' | 'cut' | 'topping') => rows.reduce((total, row) => total + row[key], 0);
  // Formats rows and the total alike, so both keep one order of columns and one set of units. It
  // asks only for the five figures, since the total has no id or storey.
  const figures = (row: Pick<(typeof rows)[number], 'beams' | 'length' | 'whole' | 'cut' | 'topping'>) => [String(row.beams), lenMark(row.length, units), String(row.whole), String(row.cut), fmtVolMm3(row.topping, units)];
  return {
    title: t('floor.frame.beamblock'),
    head: [t('model.floor'), t('plan.sched.level'), t('floor.frame.beams'), t('struct.length'), t('floor.frame.whole'), t('floor.frame.cut'), t('floor.frame.topping')],
    rows: rows.map((row) => [...names(row.id, row.storey), ...figures(row)]),
    nums: rows.map(({ id: _, storey: __, ...numbers }) => numbers),
    ids: rows.map(({ id }) => [id]),
    total: [t('plan.sched.total', { n: rows.length }), '', ...figures({ beams: sum('beams'), length: sum('length'), whole: sum('whole'), cut: sum('cut'), topping: sum('topping') })],
  };
}
