/// Placing columns: where the pointer is, or at every crossing of the grid.

import { add, turned, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { placeColumns } from './column-ops';
import { freeCrossings } from '../model/grid-lines';
import { memberFields, memberSpec, newMember } from './member-options-ui';
import { sectionOutline } from './sections';
import type { Structure } from './structure-here-ui';

const [columnIcon, crossingIcon] = iconNames('column', 'grid');

export function columnTool(kit: () => DrawKit, structure: Structure): { extension: DrawExtension; columnsAtCrossings: () => void } {
  const { t } = kit();
  // One object shared by the option fields, the preview, the click and the turning. They change it
  // in place, so it must not be replaced.
  const settings = { ...newMember(), angle: 0, baseOffset: 0 };
  // Built anew at each call, so a placement takes the settings as they stand at that moment.
  const spec = () => ({ ...memberSpec(kit(), settings), angle: settings.angle, baseOffset: settings.baseOffset });
  const place = (points: readonly Point[], label: string) => {
    const { level, commit } = kit();
    // Without a current level nothing is placed.
    if (level) commit(placeColumns({ storey: level.guid, points, ...spec() }), { label, verb: t('model.verb.placed') });
  };
  const columnsAtCrossings = () => {
    const { grids, columns } = structure();
    // The axes of all grids go into one list, so the crossings are sought among them together.
    const axes = grids.flatMap((grid) => grid.axes);
    const points = freeCrossings(axes, columns);
    // With nothing to place, the message tells apart a plan without axes and one whose crossings
    // all have columns.
    if (points.length) place(points, t('model.col.n', { n: points.length }));
    else kit().status(t(axes.length ? 'model.col.allthere' : 'model.col.nogrid'), true);
  };
  const options = createOptions(kit, (): OptionField[] => [
    ...memberFields(kit(), settings, true),
    fieldsOf(settings).length('baseOffset', t('struct.base'), -Infinity),
    { kind: 'button', id: 'crossings', label: t('struct.crossings'), icon: crossingIcon, run: columnsAtCrossings },
  ]);
  // The section's corners lie around its own middle, so they are turned first and then moved to
  // the pointer. Turning after the move would swing the column around the plan's origin.
  const outlineAt = (p: Point): Point[] =>
    sectionOutline(kit().writer(), spec()).map((corner) => add(p, turned(corner, (settings.angle * Math.PI) / 180)));

  const extension = spotTool(kit, {
    tool: 'column',
    snaps: true,
    face: () => ({ label: t('model.col'), icon: columnIcon, hint: t('struct.hint.column') }),
    options,
    click: (p) => place([p], t('model.col')),
    show: (overlay, p) => void overlay.walls.push(outlineAt(p)),
    // The angle goes 0, 45, 90, 135 and back to 0, as a rectangle looks the same after half a
    // turn.
    turn: () => void (settings.angle = (settings.angle + 45) % 180),
  });
  return { extension, columnsAtCrossings };
}
