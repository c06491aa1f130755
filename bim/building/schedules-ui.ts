/// The tables that the building tools add to the plan's schedules: areas by scheme, trims by profile, and the film
/// of stretch ceilings.

import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import type { Schedule, Schedules } from '../plan/schedules/schedules';
import { fmtArea, lenMark } from '../plan/units/lengths';
import { stretchSchedule } from './ceilings/stretch-ui';
import { readLevels } from './levels';
import { readAreas } from './rooms/areas';
import { areaRows } from './rooms/room-tools';
import { sweepRows } from './sweeps/sweeps';

export const buildingSchedules = (kit: () => DrawKit): DrawExtension => ({
  tools: [],
  schedules(): Schedules {
    const all = { areas: areaSchedule(kit()), sweeps: sweepSchedule(kit()), stretch: stretchSchedule(kit()) };
    return Object.fromEntries(Object.entries(all).filter(([, { rows }]) => rows.length));
  },
});

function areaSchedule({ t, units, writer }: DrawKit): Schedule {
  const w = writer();
  const { rows, total } = areaRows(readAreas(w), readLevels(w));
  return {
    title: t('spaces.sched.areas'),
    head: [t('spaces.f.scheme'), t('plan.sched.number'), t('plan.sched.name'), t('plan.sched.level'), t('plan.sched.area')],
    rows: rows.map(({ area, level }) => [t(`spaces.scheme.${area.scheme}`), area.number, area.name, level, fmtArea(area.area, units)]),
    nums: rows.map(({ area }) => ({ area: area.area })),
    ids: rows.map(({ area }) => [area.id]),
    total: [t('plan.sched.total', { n: rows.length }), '', '', '', fmtArea(total, units)],
  };
}

function sweepSchedule({ t, units, writer }: DrawKit): Schedule {
  const rows = sweepRows(writer());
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
