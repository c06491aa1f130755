/// What a person does with columns, each as one undo step. Beams that are cut at columns follow.

import { distance, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { pinGuard } from '../model/pins';
import { op } from '../write/operation';
import { addElement, storeyId } from '../write/elements';
import { readLevels } from '../model/levels';
import { syncBeamCuts } from './beams';
import { changeColumnIn, COLUMN_DEFAULTS, readColumns, writeColumn, type ColumnFields } from './columns';
import { guardHeights, topOf } from './members';

export const placeColumns = ({ storey, points, ...given }: { storey: string; points: readonly Point[] } & Partial<ColumnFields>) => {
  const fields = { ...COLUMN_DEFAULTS, ...given };
  return op((w) => {
    const on = storeyId(w, storey);
    const h = topOf(readLevels(w), { ...fields, storey: on });
    // A column counts as already there when its top and base settings match as well as its point.
    // Columns with different heights may therefore share a point.
    const there = readColumns(w, on).filter(({ topLevel, topOffset, height, baseOffset }) => topLevel === fields.topLevel && topOffset === fields.topOffset && height === fields.height && baseOffset === fields.baseOffset);
    const free = points.filter((p) => !there.some(({ at }) => distance(at, p) < 1));
    // Refused when all the points are taken. If some are free, those get columns and the others
    // are skipped.
    if (points.length && !free.length) refuse('model.err.twice');
    const ids = free.map((at) => {
      const made = addElement(w, { className: 'IFCCOLUMN', storey: on, name: t('model.col'), predefined: 'COLUMN', at, angle: fields.angle });
      writeColumn(w, { ...fields, ...made, storey: on, at, h });
      return made.id;
    });
    // Runs once after the last column is written, because it reads the columns back from the
    // model.
    syncBeamCuts(w);
    return { id: ids[0] ?? null, ids };
  });
};

export const changeColumn = (guid: string, change: Partial<ColumnFields & { at: Point }>) =>
  op((w) => {
    const column = readColumns(w).find((each) => each.guid === guid) ?? refuse('model.err.nowall');
    // The pin protects place and angle, so a pinned column can still change its section or height.
    if (change.at || typeof change.angle === 'number') pinGuard(w, column.id);
    guardHeights(w, column.id, column, change);
    changeColumnIn(w, column, change);
    // A moved, turned or resized column may free one beam and cut another, so all straight beams
    // are compared again.
    syncBeamCuts(w);
    return { id: column.id, ids: [column.id] };
  });

export const removeColumns = (guids: readonly string[]) =>
  op((w) => {
    const gone = readColumns(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    // Closes the beams where the removed columns stood. It must follow the removal, or the columns
    // would still be found.
    syncBeamCuts(w);
    return { id: null, ids: [] };
  });
