/// Measuring in the plan, from point to point. What was measured stays in sight until the tool ends.

import { distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { lenMark } from '../../core/units';
import type { DrawExtension, DrawKit, OverlayRecord } from '../draw/kit';
import type { SnapResult } from '../snap/snap';

const [measureIcon] = iconNames('ruler-measure');

export const MEASURE = 'measure-plan';

export function planMeasure(kit: () => DrawKit): DrawExtension {
  // The start of the measurement under way; null while the next click is to set one.
  let from: Point | null = null;
  let at: SnapResult | null = null;
  // Finished measurements. They are kept here and not in the plan editor's chain, and `overlay`
  // draws them anew each time.
  let done: OverlayRecord['dims'] = [];

  const said = (a: Point, b: Point) => {
    const { t, units } = kit();
    const [d, dx, dy] = [distance(a, b), Math.abs(b[0] - a[0]), Math.abs(b[1] - a[1])].map((mm) => lenMark(mm, units));
    return { text: d, whole: t('plan.measured', { d, dx, dy }) };
  };
  const aim = (p: Point, event: MouseEvent) => (from ? kit().snapFrom(p, event, from) : kit().snapAt(p, event));
  return {
    tools: [MEASURE],
    draftingViews: true,
    face: () => ({ label: kit().t('view.measure'), icon: measureIcon, hint: kit().t(from ? 'plan.measure.to' : 'plan.measure.from') }),
    toolChanged() {
      // The name of the tool isn't looked at, so choosing this one again also starts empty.
      from = at = null;
      done = [];
    },
    move(p, event) {
      at = aim(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      // The click snaps for itself, so it doesn't depend on a move having come before.
      const { p: here } = (at = aim(p, event));
      // A second click less than 0.1 mm from the start changes nothing: `from` stays and the
      // measurement goes on.
      if (!from) from = here;
      else if (distance(from, here) >= 0.1) {
        const { text, whole } = said(from, here);
        done.push({ a: from, b: here, text });
        from = null;
        kit().status(whole);
      }
      kit().faceChanged();
    },
    escape() {
      // False says that there was nothing to drop. Finished measurements aren't touched by Escape.
      if (!from) return false;
      from = null;
      kit().faceChanged();
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== MEASURE) return;
      overlay.dims.push(...done);
      if (!at) return;
      overlay.snap = at;
      overlay.dashed.push(...at.guides);
      if (from && distance(from, at.p) >= 0.1) overlay.dims.push({ a: from, b: at.p, text: said(from, at.p).text, hot: true });
    },
  };
}
