/// Lays a drawing or picture onto the model by pairs of places: one that it shows, and where that belongs.

import type { Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import { lenMark } from '../core/units';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { SnapIndex, type SnapResult } from '../plan/snap/snap';
import { createOptions, type OptionField } from '../plan/tools/options-ui';
import { fitFromPairs, fitted, type Fit } from './drawings';
import type { Picture, StoredPicture } from './pictures';
import { matrix, toPicture, toPlan } from './placed';

export const ALIGN = 'picalign';
const [alignIcon] = iconNames('align-box-left-middle');
const REACH = 9; // px

export interface Aligner {
  readonly guid: string | null; // of the picture being laid
  extension: DrawExtension;
  start(picture: StoredPicture): void;
}

export interface AlignerOptions {
  find(guid: string): StoredPicture | undefined;
  lines(picture: StoredPicture): readonly number[]; // in plan
  change(picture: StoredPicture, patch: Partial<Picture>): unknown;
}

/**
 * A tiny negative such as -0.0002 rounds to "-0.000"; the pattern takes its sign off, while -0.5
 * stays "-0.500".
 */
const degrees = (value: number) => value.toFixed(3).replace(/^-0\.000$/, '0.000');

export function createAligner(kit: () => DrawKit, { find, lines, change }: AlignerOptions): Aligner {
  const t = (key: string, values?: Record<string, unknown>) => kit().t(key, values);
  /// Places are kept in the picture's own pixels, so that they stay right when it moves.
  let state: { guid: string; pairs: { px: Point; to: Point }[]; from: Point | null; own: SnapIndex } | null = null;
  let snap: SnapResult | null = null;

  // The picture is looked up anew on each call, so a change or removal since the last one counts.
  // The copy is shallow: `pairs` is the state's own list, but a new `from` has to be set on
  // `state` itself.
  const now = () => {
    const picture = state && find(state.guid);
    return state && picture ? { ...state, picture } : null;
  };
  const inPlan = (picture: Picture, px: Point): Point => toPlan(matrix(picture), px);
  // The kept pixels are put through the picture's present placement first, so the fit is what
  // still has to be added to that placement. Null means that nothing is being laid; too few or
  // coinciding pairs give a result that isn't ok.
  const fit = (): Fit | { ok: false; code: string } | null => {
    const here = now();
    return here && fitFromPairs(here.pairs.map(({ px, to }) => ({ from: inPlan(here.picture, px), to })));
  };
  const length = (mm: number) => lenMark(mm, kit().units);
  const report = (): string => {
    const here = now();
    const found = fit();
    if (!here || !found) return '';
    const { pairs, picture } = here;
    if (pairs.length < 2) return t('pic.align.need', { n: pairs.length });
    if (!found.ok) return t('pic.align.same');
    // The mean way from each place to its target, not the fit's dx and dy, which tell where the
    // plan's origin goes. For (0,0) to (10,10) and (100,0) to (10,110) the mean is (-40,60), thus
    // 72.1 mm, though dx and dy are 10 and 10.
    const mean = [0, 1].map((axis) => pairs.reduce((sum, { px, to }) => sum + to[axis] - inPlan(picture, px)[axis], 0) / pairs.length);
    const whole = t('pic.align.report', { offset: length(Math.hypot(...mean)), turn: degrees(found.turn), scale: degrees((found.scale - 1) * 100), misfit: length(found.max) });
    return [whole, ...found.residuals.map((d, i) => t('pic.align.pair', { n: i + 1, d: length(d) }))].join(' ');
  };
  // Enter gets here without the button, so the fit is tested again. Picture and fit are taken
  // before the tool changes, because `toolChanged` empties the state and `now` and `fit` then give
  // null.
  const apply = () => {
    const here = now();
    const found = fit();
    if (!here || !found?.ok) return kit().status(t('pic.align.need', { n: here?.pairs.length ?? 0 }), true);
    const { picture } = here;
    const [x, y] = fitted(found, [picture.x, picture.y]);
    const said = length(found.max);
    kit().setTool('select');
    // The turn adds to the angle and the scale multiplies the size of a pixel, as the fit is
    // relative to the present placement. Success is reported when `change` returns something
    // truthy.
    if (change(picture, { x, y, angle: picture.angle + found.turn, mmPerPx: picture.mmPerPx * found.scale, scaled: true })) kit().status(t('pic.align.fitted', { misfit: said }));
  };
  const options = createOptions(kit, (): OptionField[] => [
    { kind: 'note', id: 'report', label: report() },
    ...(fit()?.ok ? [{ kind: 'button', id: 'fit', label: t('pic.align.fit'), run: apply } as const] : []),
  ]);
  const changed = () => {
    options.refresh();
    kit().faceChanged();
    kit().redrawOverlay();
  };
  // The first place of a pair may also catch on the picture's own lines within reach; the second,
  // where it belongs, catches as in any other tool.
  const caught = (p: Point, event: MouseEvent): SnapResult => {
    if (!state || state.from) return kit().snapAt(p, event);
    return kit().snapTo(p, event, state.own.near(p, kit().pv.pxToMm(REACH)).map(({ w }) => w));
  };

  const extension: DrawExtension = {
    tools: [ALIGN],
    face: () => ({ label: t('pic.align'), icon: alignIcon, hint: t(state?.from ? 'pic.align.step.to' : 'pic.align.step.from', { n: (state?.pairs.length ?? 0) + 1 }), options: options.element }),
    toolChanged(tool) {
      if (tool === ALIGN || !state) return;
      // Emptied before the scene is built, so that `guid` is already null by then.
      state = snap = null;
      kit().buildScene(); // the picture's lines catch again
    },
    move(p, event) {
      if (!state) return;
      snap = caught(p, event);
      kit().redrawOverlay();
    },
    // Clicks alternate: the first sets `from` in plan, the second completes the pair and turns
    // `from` into pixels. If the picture is gone, the tool is left.
    click(p, event) {
      const here = now();
      if (!state || !here) return kit().setTool('select');
      const { p: at } = caught(p, event);
      if (state.from) {
        state.pairs.push({ px: toPicture(matrix(here.picture), state.from), to: at });
        state.from = null;
      } else state.from = at;
      snap = null;
      changed();
    },
    key(event) {
      if (event.key !== 'Enter' || !state) return false;
      apply();
      return true;
    },
    // Takes back one step at a time: a half-made pair first, then the last whole one. With two
    // pairs and a `from`, three calls empty it and the fourth returns false.
    escape() {
      if (!state || (!state.from && !state.pairs.length)) return false;
      if (state.from) state.from = null;
      else state.pairs.pop();
      changed();
      return true;
    },
    overlay(overlay) {
      const here = now();
      if (!here) return;
      for (const { px, to } of here.pairs) {
        const from = inPlan(here.picture, px);
        overlay.points.push(from, to);
        overlay.dashed.push([...from, ...to]);
      }
      if (here.from) {
        overlay.points.push(here.from);
        if (snap) overlay.lines.push([...here.from, ...snap.p]);
      }
      if (snap) overlay.snap = snap;
    },
  };
  return {
    get guid() {
      return state?.guid ?? null;
    },
    extension,
    start(picture) {
      if (picture.locked) return kit().status(t('pic.err.locked', { name: picture.name }), true);
      kit().setTool(ALIGN);
      // Set after the tool is chosen and before the scene is built, so that `guid` names the
      // picture during the build. Pairs of an earlier start are dropped.
      state = { guid: picture.guid, pairs: [], from: null, own: new SnapIndex([], [lines(picture)]) };
      kit().buildScene(); // where its own lines don't catch what they are to be laid on
      changed();
    },
  };
}
