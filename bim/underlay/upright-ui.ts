/// Pictures in elevations and sections, as a photograph of a front or a scanned elevation that is to be drawn anew: they
/// lie behind the drawing, are picked and dragged by their edges, and get their size by a known length.

import { segmentDistance, type Point } from '../../base/plane';
import type { HalvynContext } from '../core/state';
import type { Overlay } from '../plan/canvas/plan-view';
import { annoState } from '../plan/scene/pick-scene';
import type { DrawingPart, DrawingWindow } from '../views/drawings/drawing-ui';
import { pictureCorners, type Picture, type StoredPicture } from './pictures';

/**
 * Puts the pictures of the shown view under a drawing's lines and lets them be selected, moved and
 * scaled in the drawing window. The part joined to the window turns pointer events into calls on
 * the desk, which is handed each finished move or pair of points. Two states shared by the
 * handlers steer this: `drag` lives from press to release, `scaling` while the scale tool runs,
 * and a press during scaling never starts a drag.
 */
const REACH = 7; // px

export interface UprightDesk {
  all(): StoredPicture[];
  keyBase(): number;
  painted(list: () => readonly StoredPicture[]): Overlay;
  change(picture: StoredPicture, patch: Partial<Picture>, verb: string): unknown;
  /// Asks how long the line between two points is in truth, and scales the picture by it. True when it is done.
  scale(picture: StoredPicture, a: Point, b: Point): Promise<boolean>;
}

export interface Upright {
  startScaling(guid: string): void;
}

export function uprightPictures(app: HalvynContext, window: DrawingWindow, desk: UprightDesk): Upright {
  const { t, ST } = app;
  const hooked = new WeakSet<object>();
  let scaling: { guid: string; points: Point[]; at: Point | null } | null = null;
  let drag: { picture: StoredPicture; from: Point; to: Point } | null = null;

  const here = () => {
    const key = window.frame?.key;
    return key ? desk.all().filter(({ view, hidden }) => view === key && !hidden) : [];
  };
  const edgesOf = (picture: Picture) => pictureCorners(picture).map((p, i, corners) => [p, corners[(i + 1) % 4]] as const);
  // The reach is turned from pixels into drawing units, so it stays 7 px at each zoom. Where edges
  // overlap, the first picture in the desk's order wins.
  const edgeAt = (p: Point) => here().find((picture) => edgesOf(picture).some(([a, b]) => segmentDistance(p, a, b) <= REACH * window.canvas!.pxToMm(1)));
  // Selection keys are a picture's id plus `keyBase()`. With two or more things selected this is
  // null, so nothing can be dragged.
  const picked = (): StoredPicture | null => {
    const [only, ...more] = ST.viewer.selection;
    return only === undefined || more.length ? null : (here().find(({ id }) => id + desk.keyBase() === only) ?? null);
  };
  // Counts from the picture as it was at the press, so steps don't add up: x 100, pressed at 10
  // and now at 35, gives 125.
  const shifted = (): { x: number; y: number } => ({ x: drag!.picture.x + drag!.to[0] - drag!.from[0], y: drag!.picture.y + drag!.to[1] - drag!.from[1] });

  const point = (p: Point) => {
    const { guid, points } = scaling!;
    points.push(p);
    const [a, b] = points;
    const picture = here().find((each) => each.guid === guid);
    // After the first point `b` is undefined, and the tool is taken again with that point kept,
    // which brings up the second hint.
    if (picture && b) void desk.scale(picture, a, b).then(() => app.take(null));
    else take(guid);
  };

  const part: DrawingPart = {
    shown() {
      const { canvas } = window;
      // One canvas gets the underlay once, however often the part is shown.
      if (!canvas || hooked.has(canvas)) return;
      hooked.add(canvas);
      canvas.underlays.push(desk.painted(() => (annoState(window.key).mode === 'off' ? here() : [])));
      canvas.render();
    },
    down(p, event) {
      if (scaling) return true; // else a window under the pointer would be taken hold of
      if (app.tool || event.shiftKey || event.ctrlKey || event.metaKey) return false;
      const picture = picked();
      // Only a picture already selected can be dragged; a click on its edge has to come first.
      if (!picture || picture.locked || edgeAt(p)?.guid !== picture.guid) return false;
      drag = { picture, from: p, to: p };
      return true;
    },
    drag(p) {
      if (drag) drag.to = p;
      window.canvas?.renderOver();
    },
    up(p, _event, { moved, cancel }) {
      if (scaling && !cancel) return point(p);
      // Must be worked out before `drag` is cleared, since `shifted` reads it.
      const to = drag && shifted();
      const done = drag;
      drag = null;
      if (done && to && moved > 4 && !cancel) desk.change(done.picture, to, 'model.verb.moved');
      window.canvas?.renderOver();
    },
    move(p) {
      if (!scaling) return;
      scaling.at = p;
      window.canvas?.renderOver();
    },
    click(p) {
      const found = edgeAt(p);
      if (found) app.select([found.id + desk.keyBase()]);
      return !!found;
    },
    over(ctx, canvas, { action }) {
      const shown = drag ? { ...drag.picture, ...shifted() } : picked();
      ctx.strokeStyle = action;
      ctx.lineWidth = 1.5;
      ctx.beginPath();
      for (const [a, b] of shown ? edgesOf(shown) : []) {
        ctx.moveTo(...canvas.toScreen(a));
        ctx.lineTo(...canvas.toScreen(b));
      }
      // Until the second point is set, the line runs to the pointer.
      const [from, to = scaling?.at] = scaling?.points ?? [];
      if (from && to) {
        ctx.moveTo(...canvas.toScreen(from));
        ctx.lineTo(...canvas.toScreen(to));
      }
      ctx.stroke();
    },
  };
  window.join(part, true);

  const take = (guid: string) => {
    // Read before `app.take`, and `scaling` is set after it: should that call end the running
    // tool, `end` clears `scaling`, and the first point would be lost.
    const points = scaling?.guid === guid ? scaling.points : [];
    app.take({
      id: 'view.picscale',
      label: t('pic.scale'),
      icon: 'ruler-measure',
      hint: t(points.length ? 'pic.hint.scale2' : 'pic.hint.scale1'),
      end() {
        scaling = null;
        window.canvas?.element.classList.remove('draws');
        window.canvas?.renderOver();
      },
    });
    scaling = { guid, points, at: null };
    window.canvas?.element.classList.add('draws');
  };
  return { startScaling: take };
}
