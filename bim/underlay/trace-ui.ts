/// The dialog that makes walls of a drawing or a scan under the plan: it says what was found, and what was left out.

import { busy } from '../../shell/busy/busy';
import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import type { FoundPlan } from '../../engines/tracing';
import type { HalvynContext } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import type { StoredPicture } from './pictures';
import { readPlan, type ShownPicture } from './read-plan';
import { tracePlan } from './trace';

/**
 * Reads the plan under a cancellable notice, asks with the counts of what was found, and writes
 * the walls only if the answer is to make them. The model in front is remembered before the first
 * wait and compared after the reading and after the dialog, so that walls found for one model are
 * never written into another.
 */
const USUAL_HEIGHT = 3000; // mm, of a level that has none

/**
 * Whatever is not a door counts as n: three openings with one door among them give d = 1 and n =
 * 2.
 */
export const countOf = ({ walls }: FoundPlan) => {
  const openings = walls.flatMap((wall) => wall.openings);
  const d = openings.filter(({ kind }) => kind === 'door').length;
  return { w: walls.length, d, n: openings.length - d };
};

export async function traceUnderlay(app: HalvynContext, kit: DrawKit, picture: StoredPicture, shown: ShownPicture): Promise<void> {
  const { t } = app;
  const { level, levelAbove } = kit;
  if (!level) return;
  if (!picture.scaled) return app.status(t('pic.trace.unscaled', { name: picture.name }), true);
  const entry = app.cur();
  // A cancelled reading rejects here and leaves the function, so the caller has to tell an abort
  // from a real error.
  const { plan, labels, skew, turn } = await busy({ title: t('pic.trace.reading', { name: picture.name }), cancel: true }, ({ signal }) => readPlan(picture, shown, signal));
  if (app.cur() !== entry) return;
  const counts = countOf(plan);
  if (!counts.w) return app.status(t('pic.trace.none', { name: picture.name }), true);
  // Only the kinds of which something was left out get a line in the dialog.
  const left = (Object.keys(plan.left) as (keyof FoundPlan['left'])[]).filter((key) => plan.left[key] > 0);
  const answer = await openDialog({
    title: t('pic.trace.title', { name: picture.name }),
    size: 'small',
    content: h(
      'div',
      { class: 'stack' },
      h('p', null, t('light' in shown ? 'pic.trace.will.scan' : 'pic.trace.will', { ...counts, level: level.name })),
      skew !== 0 && h('p', null, t(turn ? 'pic.trace.skew' : 'pic.trace.skewed', { deg: Math.abs(skew).toFixed(2) })),
      left.length > 0 && h('div', null, h('p', null, t('pic.trace.left')), h('ul', null, left.map((key) => h('li', null, t(`pic.trace.left.${key}`, { n: plan.left[key] }))))),
      h('p', { class: 'muted' }, t('pic.trace.unknown'), ' ', 'light' in shown && t('pic.trace.nonames')),
    ),
    buttons: [{ id: 'make', label: t('pic.trace.make') }],
  }).closed;
  if (answer !== 'make' || app.cur() !== entry) return;
  // Walls reach up to the next level where there is one: levels at 3000 and 6200 give 3200. On the
  // topmost level its own height counts, and a missing or zero one falls back to 3000.
  const height = levelAbove ? levelAbove.elevation - level.elevation : level.height || USUAL_HEIGHT;
  // The turn goes into the same commit as the walls, so the picture and what was traced from it
  // are set straight in one step. A turn of zero is left out.
  const made = kit.commit(tracePlan({ storey: level.guid, height, ...(levelAbove && { topLevel: levelAbove.guid }), walls: plan.walls, labels, ...(turn && { turn: { picture: picture.guid, by: turn } }) }), { label: picture.name, verb: t('model.verb.made') });
  if (!made) return;
  const done = t('pic.trace.done', { ...counts, rooms: made.rooms, named: made.named });
  app.status([done, made.skipped && t('pic.trace.skipped', { n: made.skipped })].filter(Boolean).join(' '), made.skipped > 0);
}
