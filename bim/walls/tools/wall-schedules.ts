/// The tables of what sits in walls: lintels and niches. The walls schedule gets a column of levels of development
/// once a wall type has one.

import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { Schedules } from '../../plan/schedules/schedules';
import { lenMark } from '../../core/units';
import { readLevels } from '../../model/levels';
import { lintelSchedule } from '../openings/heads';
import { readWallOpenings } from '../openings/holes';
import { readNiches } from '../openings/niches';
import { addLodColumn } from '../type-swap';
import type { Wall } from '../wall';
import { readWalls } from '../wall-model';

export const wallSchedules = (kit: () => DrawKit): DrawExtension => ({
  tools: [],
  schedules(): Schedules {
    const { writer, units, t } = kit();
    // Levels, walls, openings and niches are all read through this one writer, so the ids that
    // link them belong together.
    const w = writer();
    const levels = readLevels(w);
    const walls = readWalls(w);
    const fmtLen = (mm: number) => lenMark(mm, units);

    const holes = readWallOpenings(w, walls);
    // Each wall is copied with the holes whose wall id matches its own, and the lintel table is
    // worked out from these copies.
    const found = lintelSchedule(walls.map((wall) => ({ ...wall, holes: holes.filter((hole) => hole.wall === wall.id) })), levels, { fmtLen, t });
    const lintels = found && { ...found, head: found.headings };

    // Levels are ranked by their position in the list, which the sort uses first. Ties fall
    // through to the wall's id and then to the offset along it; a storey that isn't found ranks
    // with the first level.
    const place = new Map(levels.map(({ id }, i) => [id, i]));
    const list = readNiches(w, null, walls).sort((a, b) => (place.get(a.storey) ?? 0) - (place.get(b.storey) ?? 0) || a.wall - b.wall || a.offset - b.offset);
    const hosts = new Map(walls.map((wall) => [wall.id, wall]));
    // Falls back from the assembly's name to the type's name and then to the plain word. Without a
    // host wall no length follows, and trim removes the space left over.
    const hostName = (wall: Wall | undefined) => `${wall?.assembly?.name ?? wall?.typeName ?? t('wall')} ${wall ? fmtLen(wall.len) : ''}`.trim();
    // Rows, ids and total have to stay in step: one id list per row in the same order, and eight
    // cells in the total as in the head.
    const niches = list.length > 0 && {
      title: t('niche.sch.title'),
      head: [t('niche.sch.kind'), t('opening.width'), t('opening.height'), t('niche.depth'), t('opening.sill'), t('niche.sch.wall'), t('model.level'), t('niche.side')],
      rows: list.map(({ width, height, depth, sill, wall, storey, face }) => [
        t('niche.name'), ...[width, height, depth, sill].map(fmtLen), hostName(hosts.get(wall)), levels.find(({ id }) => id === storey)?.name ?? '', t(`niche.side.${face}`),
      ]),
      ids: list.map(({ id }) => [id]),
      total: [t('model.sch.count', { n: list.length }), '', '', '', '', '', '', ''],
      note: t('niche.sch.note'),
    };
    // A table without content spreads as nothing, so its key is absent rather than false.
    return { ...(lintels && { lintels }), ...(niches && { niches }) };
  },
  scheduleColumns(all: Schedules) {
    // The result is written back into the object that was passed in, because nothing is returned
    // to the caller.
    Object.assign(all, addLodColumn(all, readWalls(kit().writer())));
  },
});
