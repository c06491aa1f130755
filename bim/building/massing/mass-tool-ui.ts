/// Putting masses on the plan: by their outline, or with a size that a room programme proposed.

import { polygonArea, turned, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { apply, invert } from '../../ifc/geometry/math';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { fmtArea, lenMark } from '../../core/units';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { outlineTool } from '../../plan/tools/outline-tool-ui';
import { spotTool } from '../../plan/tools/spot-tool-ui';
import { FLOOR_HEIGHT } from './mass-faces';
import { addMassOption, LIMITS } from './mass-options';

/**
 * iconNames gives back an array, so the one icon is taken out of it here and used by both tools
 * below.
 */
const [massIcon] = iconNames('cube');

/// Masses lie in the world, the plan shows a storey.
export function toWorld({ S }: DrawKit, points: readonly Point[]): Point[] {
  // Without planM the plan and world coordinates are the same and the points are copied as they
  // are. With it the points go in at height 0 and only x and y are kept.
  const { planM } = S;
  return points.map(([x, y]) => (planM ? (apply(planM, x, y, 0).slice(0, 2) as Point) : [x, y]));
}
/**
 * The way back from toWorld through the inverted matrix, so that a stored outline lands on the
 * plan that is shown.
 */
export function toPlan({ S }: DrawKit, points: readonly Point[]): Point[] {
  const back = S.planM && invert(S.planM);
  return points.map(([x, y]) => (back ? (apply(back, x, y, 0).slice(0, 2) as Point) : [x, y]));
}

/**
 * A box by its size alone: where it stands comes from the pointer and the angle from the space
 * bar.
 */
export interface Proposal {
  width: number; // mm
  depth: number;
  floors: number;
  floorHeight: number;
}

export interface MassSettings {
  way: 'rect' | 'corners';
  floors: number;
  floorHeight: number; // 0 where nothing was typed: as high as the storey shown
  set: string;
}
/**
 * Each call makes a fresh object. The drawing and the placing tool are handed the same one, so a
 * set name typed for one goes for the other too.
 */
export const massSettings = (): MassSettings => ({ way: 'rect', floors: 3, floorHeight: 0, set: '' });

export function massTool(kit: () => DrawKit, settings: MassSettings): DrawExtension {
  const { t } = kit();
  // Worked out at each call, so an untyped height follows the storey shown at that moment. The
  // options field shows this result too, where the setting itself would read 0.
  const floorHeight = () => settings.floorHeight || (kit().level?.height ?? FLOOR_HEIGHT);
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, number, length, text } = fieldsOf(settings);
    return [
      choice('way', t('floor.way'), (['rect', 'corners'] as const).map((way) => [way, t(`floor.way.${way}`)])),
      number('floors', t('mass.floors'), 1, LIMITS.floors),
      { ...length('floorHeight', t('mass.floorheight'), 1000), value: floorHeight() } as OptionField,
      text('set', t('mass.set'), t('massopt.set.first')),
    ];
  });
  return outlineTool(kit, {
    tool: 'mass',
    face: () => ({ label: t('mass.tool'), icon: massIcon }),
    options,
    rectangle: () => settings.way === 'rect',
    finish(points) {
      const { floors, set } = settings;
      // Outlines are drawn in plan coordinates but stored in the world's, so they are converted
      // before the commit. The result goes back as a boolean that tells whether the commit went
      // through.
      return !!kit().commit(addMassOption({ pts: toWorld(kit(), points), floors, floorHeight: floorHeight(), set }), { label: t('mass.tool'), verb: t('model.verb.drew') });
    },
    // The outline counts once for each floor: 100 m² with 3 floors reads as 300 m².
    measure: (area) => `${fmtArea(area * settings.floors, kit().units)} ${t('mass.gross')}`,
  });
}

/// A rectangle of a given size that follows the pointer until it is put down. The space bar turns it.
export function placeMassTool(kit: () => DrawKit, settings: MassSettings): { extension: DrawExtension; propose(proposal: Proposal): void } {
  const { t } = kit();
  let proposal: Proposal | null = null;
  let quarter = 0;
  // The box is centred on the pointer: 10000 by 6000, with no quarter turns and an unturned view,
  // gives corners 5000 and 3000 to either side. The view's turn is in degrees and is taken off the
  // angle. Callers must check first that there is a proposal.
  const corners = ([x, y]: Point): Point[] => {
    const { width, depth } = proposal!;
    const angle = (quarter * Math.PI) / 2 - (kit().pv.turn * Math.PI) / 180;
    return ([[-1, -1], [1, -1], [1, 1], [-1, 1]] as const).map(([u, v]) => {
      const [dx, dy] = turned([(u * width) / 2, (v * depth) / 2], angle);
      return [x + dx, y + dy];
    });
  };
  const extension = spotTool(kit, {
    tool: 'placemass',
    face: () => ({ label: t('mass.tool'), icon: massIcon, hint: t('mass.hint.place') }),
    snaps: true,
    click(p) {
      if (!proposal) return;
      const { floors, floorHeight } = proposal;
      const done = kit().commit(addMassOption({ pts: toWorld(kit(), corners(p)), floors, floorHeight, set: settings.set }), { label: t('mass.tool'), verb: t('model.verb.placed') });
      // Back to picking only when the commit went through. Otherwise the tool and its proposal
      // stay for another click.
      if (done) kit().setTool('select');
    },
    // Counts 0 to 3, then starts again. It isn't reset by a new proposal, which therefore begins
    // at the angle last used.
    turn: () => void (quarter = (quarter + 1) % 4),
    show(overlay, p) {
      if (!proposal) return;
      const { width, depth, floors } = proposal;
      const shape = corners(p);
      const { units } = kit();
      overlay.walls.push(shape);
      overlay.hud = { p, text: `${lenMark(width, units)} × ${lenMark(depth, units)}\n${fmtArea(polygonArea(shape) * floors, units)} ${t('mass.gross')}` };
    },
  });
  return {
    extension,
    propose(next) {
      // The proposal must be there before the tool starts, as click and show do nothing without
      // one.
      proposal = next;
      kit().setTool('placemass');
    },
  };
}
