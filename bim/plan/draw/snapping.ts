/// Where the pointer means, with the aids that the person has switched on, and the part of the status bar that shows
/// them.

import { dispose, type Dispose } from '../../../base/dispose';
import type { Point } from '../../../base/plane';
import { whenIdle } from '../../../shell/workspace/soon';
import { isMetric } from '../../core/units';
import { drawnLines } from '../snap/drawn-lines';
import { snapPoint, SnapIndex, snapWalls, type SnapContext, type SnapResult } from '../snap/snap';
import { createSnapSettings } from '../snap/settings-form';
import { readSnaps } from '../snap/snap-settings';
import { Tracker } from '../snap/tracker';
import { keepTracking, listAids, onAidsChange, readAids, trackingKept } from './aids';
import type { DrawKit } from './kit';
import { createPlanStatus, type PlanStatus } from './plan-status';
import type { Surface } from './surface';

/**
 * Turned into millimetres through `view.pxToMm` at each call, so the catch feels the same on
 * screen at every zoom.
 */
const REACH = 9; // px that the pointer is caught from

export interface Snapping {
  members: Pick<DrawKit, 'tracker' | 'round' | 'snapCtx' | 'snapAt' | 'snapFrom' | 'snapTo'>;
  status(): PlanStatus;
  /// The scene is another one.
  anew(): void;
  /// Another tool brought a switch.
  switches(): void;
  tell(p: Point | null): void;
  dispose: Dispose;
}

/**
 * The index and the status part are both made on first use and dropped by setting them to null;
 * `aids` and `chosen` are read once here and again when the aids change.
 */
export function planSnapping({ app, view, S, kit, extensions }: Surface): Snapping {
  const tracker = new Tracker();
  tracker.on = trackingKept();
  const aids = readAids();
  let chosen = readSnaps();
  let index: SnapIndex | null = null;
  let status: PlanStatus | null = null;
  view.gridShown = aids.grid;

  const makeIndex = (): SnapIndex => {
    const underlay = view.scene.underlay ? [view.scene.underlay.segs] : [];
    // In a drafting view the hooks are not even called, so only the cut and the underlay can be
    // caught there.
    const all = <T>(asked: () => T[]): T[] => (view.scene.draftingView ? [] : asked());
    const standing = all(() => extensions.with('catches').flatMap((each) => each.catches()));
    const drawn = all(() => extensions.with('catchesDrawn').flatMap((each) => each.catchesDrawn()));
    return new SnapIndex(standing, [...S.cut.cut.map(drawnLines), ...underlay, ...drawn]);
  };
  // Built once for a scene and kept until `anew` drops it, since this is asked for at each pointer
  // step that snaps.
  const snapIndex = () => (index ??= makeIndex());
  const snapCtx = (): SnapContext => {
    const centres = view.scene.draftingView ? [] : S.cut.cut.flatMap(({ centre }) => (centre ? [centre] : []));
    const context: SnapContext = { index: snapIndex(), lines: [], points: [...S.chain, ...centres], anchors: [...S.chain] };
    for (const each of extensions.drawingIn(kit.viewRange, 'snapCtx')) each.snapCtx(context);
    return context;
  };
  const snapWith = (p: Point, event: Pick<MouseEvent, 'shiftKey'>, from: Point | null, trackBase?: Point): SnapResult => {
    const tol = view.pxToMm(REACH);
    // Shift turns the straight aid round: with the aid on, holding Shift frees the direction; with
    // it off, Shift forces it.
    const ortho = event.shiftKey !== aids.straight;
    const { kinds, steps, angle } = chosen;
    // Rounding needs a point to measure from, so without `from` it is 0. An angle step of 0 stands
    // for steps switched off.
    const options = { tol, from, ortho, round: from ? kit.round : 0, align: S.tool === 'wall', turn: view.turn, kinds, step: steps ? angle : 0 };
    // With snapping off, nothing can be caught and the tracker is passed by, but straight lines,
    // rounding and angle steps still go in with the options.
    if (!aids.snap) return snapPoint(p, snapWalls([]), options);
    return tracker.snap(p, snapPoint(p, snapCtx(), options), { from: trackBase ?? from, tol, shift: ortho, turn: view.turn });
  };

  const setTrack = (on: boolean, say = false) => {
    tracker.set(on);
    keepTracking(on);
    status?.refresh();
    if (say) app.status(app.t(on ? 'model.otrack.on' : 'model.otrack.off'), false, true);
    if (S.on) kit.redrawOverlay();
  };
  // The list takes the tools' own switches only when it is made, which is why `switches` throws
  // the old one away.
  const statusNow = () =>
    (status ??= createPlanStatus(
      listAids({
        state: aids,
        tracking: tracker,
        setTrack,
        changed() {
          view.gridShown = aids.grid;
          view.render();
        },
        more: extensions.with('aid').map(({ aid }) => aid),
        t: app.t,
      }),
      createSnapSettings(),
    ));

  return {
    members: {
      tracker,
      // A getter, because the automatic step follows the zoom and the units of the moment.
      get round() {
        return chosen.length === 'auto' ? roundingStep(view.scale, isMetric(S.units)) : chosen.length;
      },
      snapCtx,
      // Measures from the last point of the chain; before the first point there is none, so
      // nothing is rounded.
      snapAt: (p, event, trackBase) => snapWith(p, event, S.chain.at(-1) ?? null, trackBase),
      snapFrom: (p, event, from) => snapWith(p, event, from),
      // Catches only the lines handed in, with no start point, rounding or angle step. Shift
      // reaches the tracker as it is, whatever the straight aid says.
      snapTo(p, event, lines) {
        const tol = view.pxToMm(REACH);
        const options = { tol, turn: view.turn, kinds: chosen.kinds };
        if (!aids.snap) return snapPoint(p, snapWalls([]), options);
        return tracker.snap(p, snapPoint(p, snapWalls(lines), options), { tol, shift: event.shiftKey, turn: view.turn });
      },
    },
    status: statusNow,
    anew() {
      index = null;
      // Gets the new index ready before the pointer needs it. If the pointer comes first,
      // `snapIndex` builds it then and this call finds it there.
      whenIdle(() => snapIndex().prepare());
    },
    switches: () => (status = null),
    tell: (p) => statusNow().show(p, S.units),
    dispose: dispose(
      /// The aids may be changed from elsewhere: the settings, another page.
      onAidsChange(() => {
        // Copied into the same object, because the status part was given `aids` as its state and
        // would go on showing the old one if it were replaced.
        Object.assign(aids, readAids());
        chosen = readSnaps();
        tracker.set(trackingKept());
        view.gridShown = aids.grid;
        status?.refresh();
        if (S.on) view.render();
      }),
    ),
  };
}

/// A step that is a few pixels wide, so that free lengths come out round at every scale.
function roundingStep(scale: number, metric: boolean): number {
  const steps = metric ? [1, 5, 10, 50, 100, 500] : [1, 2, 4, 8, 12, 24, 48, 96, 192].map((sixteenths) => (sixteenths * 25.4) / 16);
  // At a scale of 0.1, metric 10 gives 1 and is too narrow, so 50 is taken; in inches it is 12
  // sixteenths, 19.05 mm. Zoomed out beyond the list, the largest step stays.
  return steps.find((step) => step * scale >= 1.5) ?? steps.at(-1)!;
}
