/// Finishes drawn in elevations and sections: two corners on a wall that is seen there make a zone of the chosen finish.
/// Laid tiles show with their joints.

import type { Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { HalvynContext } from '../core/state';
import { getDisplayUnits, lenMark } from '../core/units';
import type { DrawKit } from '../plan/draw/kit';
import { drawOverlayRecord, emptyOverlay } from '../plan/draw/overlay';
import { createOptions } from '../plan/tools/options-ui';
import type { DrawingPart, DrawingWindow } from '../views/drawings/drawing-ui';
import type { ViewFrame } from '../views/drawings/view-frame';
import type { Side } from '../walls/wall';
import { faceAt, facesSeen, jointsSeen, onView, zonesSeen, type LaidZone, type Seen } from './faces-seen';
import { drawing, drawZone, faceLines, finishChoices, toLine } from './finish-face-ui';
import { wallRows, type FinishedWall } from './wall-finish-model';

const [brush] = iconNames('brush');
const NEAR = 8; // px
const LEAST_TILE = 4; // px, below which joints would be a grey field

/**
 * Presses and the preview both go through hit(), which takes the faces of the current frame from
 * now() and moves the place to lines nearby. A first corner is kept as a station and a height on
 * its face, not as a place of the view; a second one on the same face goes to drawZone.
 */
export function finishElevations(app: HalvynContext, kit: () => DrawKit, window: DrawingWindow): DrawingPart & { start(): void } {
  const { t } = app;
  let on = false;
  let first: { guid: string; face: Side; at: Point } | null = null; // a station and a height
  let begun = false; // by the press that is still held
  let pointer: Point | null = null;

  let known: { frame: ViewFrame; file: unknown; version: number; data: unknown; seen: Seen[]; laid: LaidZone[] } | null = null;
  // Faces and laid zones are kept until the frame object, the file, its version or the project
  // data changes, since painting and pointer moves ask for them again and again.
  const now = () => {
    const { frame } = window;
    if (!frame) return null;
    const { S } = kit();
    const w = kit().writer();
    if (known?.frame === frame && known.file === w.file && known.version === w.file.version && known.data === S.data) return known;
    const heights = new Map(S.levels.map(({ id, elevation }) => [id, elevation]));
    // A wall whose storey is not among the levels is taken to stand at the base of the frame.
    const seen = facesSeen(frame, S.data?.walls ?? [], (storey) => heights.get(storey) ?? frame.base);
    return (known = { frame, file: w.file, version: w.file.version, data: S.data, seen, laid: zonesSeen(w, seen) });
  };

  const rowOf = (guid: string): FinishedWall | undefined => wallRows(kit().writer(), new Set([guid]))[0];
  let lines: { of: Seen; s: number[]; v: number[] } | null = null; // of the face that the pointer is over
  /// A place on a face, brought to what lies near it.
  const caught = (of: Seen, s: number, v: number): Point => {
    // Compared by identity: now() makes new Seen objects whenever it rebuilds, so lines of an
    // older model are not used again.
    if (lines?.of !== of) {
      const row = rowOf(of.wall.guid);
      const zones = now()!.laid.filter((each) => each.of === of).map(({ surface }) => surface.rect);
      lines = { of, s: row ? faceLines(row, of.face, zones, false) : [], v: row ? faceLines(row, of.face, zones, true) : [] };
    }
    // A slanted wall is drawn shortened, so along it the reach is divided by the run. At 10 mm per
    // px it is 80 mm of the view, and with a run of 0.5 that makes 160 mm of the wall.
    const reach = NEAR * window.canvas!.pxToMm(1);
    return [toLine(s, lines.s, reach / Math.abs(of.run)), toLine(v, lines.v, reach)];
  };
  const hit = (p: Point) => {
    const found = faceAt(now()?.seen ?? [], p);
    return found && { of: found.face, at: caught(found.face, found.s, found.v) };
  };

  const options = createOptions(kit, () => [
    { kind: 'choice', id: 'type', label: t('evfin.type'), choices: finishChoices(kit()), value: drawing.type, set: (id) => void (drawing.type = id) },
    { kind: 'switch', id: 'tiles', label: t('evfin.show'), value: drawing.tiles, set: (tiles) => (Object.assign(drawing, { tiles }), window.redraw()) },
  ]);
  const again = (next: typeof first) => {
    first = next;
    app.ST.workspace?.refresh();
    window.canvas?.renderOver();
  };
  const corner = (p: Point) => {
    const found = hit(p);
    if (!found) {
      app.status(t('evfin.err.wall'), true);
      return again(null);
    }
    const { of: { wall: { guid }, face }, at } = found;
    if (!first) return again({ guid, face, at });
    const from = first;
    // Cleared before the checks, so that after a refused second corner the next press begins a new
    // zone.
    again(null);
    const row = rowOf(guid);
    if (from.guid !== guid || from.face !== face) return app.status(t('evfin.err.same'), true);
    if (row) drawZone(kit(), row, face, from.at, at);
  };

  return {
    start() {
      app.take(null);
      on = true;
      app.take({
        id: 'elevation.finish',
        label: t('evfin.draw'),
        icon: brush,
        // A getter, so the text follows `first` each time it is read; again() refreshes the
        // workspace after a change.
        get hint() {
          return t(first ? 'evfin.hint.2' : 'evfin.hint.1');
        },
        options: options.element,
        end() {
          on = false;
          first = null;
          window.canvas?.element.classList.remove('draws');
          window.canvas?.renderOver();
        },
      });
      options.refresh();
      window.canvas?.element.classList.add('draws');
    },
    shown() {
      lines = null;
    },
    down(p) {
      if (!on) return false;
      // Noted before corner() sets `first`: up() must know whether this press made the first
      // corner or came after it.
      begun = !first;
      if (begun) corner(p);
      return true;
    },
    drag(p) {
      pointer = p;
      window.canvas?.renderOver();
    },
    up(p, _, { moved, cancel }) {
      if (!on || !first) return;
      // A drag of more than 4 from the first corner ends the zone on release. After a mere click
      // `first` stays, and the next press ends the zone on release however little it moves.
      if (cancel) again(null);
      else if (!begun || moved > 4) corner(p); // a click leaves the other corner for the next one
    },
    move(p) {
      pointer = p;
      if (on) window.canvas?.renderOver();
    },
    paint(ctx, frame, colours) {
      if (!drawing.tiles) return;
      ctx.save();
      ctx.strokeStyle = colours.ink3;
      ctx.lineWidth = 0.6;
      ctx.beginPath();
      const joints = jointsSeen(now()?.laid ?? [], frame.pxToMm(LEAST_TILE));
      // Four numbers make one joint: x and y of its start, then of its end.
      for (let i = 0; i < joints.length; i += 4) {
        ctx.moveTo(...frame.toScreen([joints[i], joints[i + 1]]));
        ctx.lineTo(...frame.toScreen([joints[i + 2], joints[i + 3]]));
      }
      ctx.stroke();
      ctx.restore();
    },
    over(ctx, canvas, colours) {
      const found = on && pointer ? hit(pointer) : null;
      if (!found) return;
      const overlay = emptyOverlay();
      const { of, at: [s, v] } = found;
      // On another face only the point is shown, as corner() refuses a zone across two faces.
      if (first && first.guid === of.wall.guid && first.face === of.face) {
        const [s0, v0] = first.at;
        overlay.walls.push([[s0, v0], [s, v0], [s, v], [s0, v]].map(([x, y]) => onView(of, [x, y])));
        // The text measures stations and heights, not the view: 2000 mm along a wall with a run of
        // 0.5 is drawn 1000 mm wide but labelled as 2000.
        overlay.hud = { p: onView(of, [s, v]), text: [s - s0, v - v0].map((mm) => lenMark(Math.abs(mm), getDisplayUnits())).join(' × ') };
      } else overlay.points.push(onView(of, [s, v]));
      drawOverlayRecord(ctx, canvas, colours, overlay);
    },
  };
}
