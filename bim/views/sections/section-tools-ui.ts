/// Section lines and elevation markers in the plan: drawing them, showing where they look, and changing them. A section
/// is drawn from end to end. A click with Ctrl goes on instead, with a step and a further piece, until Enter.

import { along, distance, dot, left, sub, unit, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext, Picked, SectionContent } from '../../core/state';
import { invert, mul } from '../../ifc/geometry/math';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import type { PlanScene } from '../../plan/scene/scene';
import { fmtLen, getDisplayUnits, lenMark, parseLen, unitMark } from '../../core/units';
import { addJog, frameOf, moveJog, normalizePoints, piecesOf, pointsOf, removeJogs, stepsOf } from '../drawings/jogs';
import { sectionDir } from '../drawings/view-frame';
import type { ProjectViews } from '../project-views';
import {
  changeSectionLine, elevationMarkerOf, placeElevationMarker, placeSectionLine, removeSectionLines, sectionTitle,
  type SectionLine, type SectionLineChange, type SectionLineRecord,
} from './section-lines';

const [sectionIcon, elevationIcon] = iconNames('section', 'elevation');
const BUBBLE = 4; // mm on paper, radius
const JOG = 1000; // mm, size of a new one
const LEAST = 100; // mm of a piece or step
const GRIP = 8; // px

export interface SectionTools extends DrawExtension {
  jogDo(line: SectionLineRecord, what: 'add' | 'move' | 'remove', options?: { at?: number | Point; index?: number }): void;
  /// The line and the place that were clicked with the right button.
  readonly clicked: { line: SectionLineRecord; at: Point | null } | null;
  properties(picked: Picked): SectionContent | null;
}

/**
 * The functions below share the state of one drawing: the points placed so far, the pointer's
 * snapped place, the line last clicked with the right button, and the running drag. The kit is
 * asked for anew at each use instead of being kept.
 */
export function sectionTools(app: HalvynContext, views: ProjectViews, kit: () => DrawKit, open: (key: string) => unknown): SectionTools {
  const { t } = app;
  let points: Point[] = [];
  let at: Point | null = null;
  let clicked: SectionTools['clicked'] = null;
  // The change that a drag would make is held in `now`, which is null until the first move and
  // whenever the pointer's place gives no valid line.
  let drag: { line: SectionLineRecord; change: (p: Point) => SectionLine | null; now: SectionLine | null } | null = null;

  let asked = { level: 0, shown: true }; // of the scene being built: its range is asked for first

  /// The lines that a storey's plan shows, in its own axes. Sections go through all storeys, markers stand on one.
  const on = (level: number): SectionLineRecord[] => {
    const inverse = invert(kit().storeyMatrix(level) ?? []);
    return views.now.sections.flatMap((line) => {
      if (line.storey === level) return [line];
      // A section on no storey is left out, and so is one for which either storey's matrix can't
      // be had.
      const from = line.kind === 'section' && line.storey !== null && inverse && kit().storeyMatrix(line.storey);
      if (!from) return [];
      const T = mul(inverse, from);
      // The matrix is stored by columns, with the shift at 12 and 13. Heights play no part in a
      // plan.
      const at = ([x, y]: Point): Point => [T[0] * x + T[4] * y + T[12], T[1] * x + T[5] * y + T[13]];
      return [{ ...line, a: at(line.a), b: at(line.b), ...(line.points && { points: line.points.map(at) }) }];
    });
  };
  const byKey = (key: number | string) => views.now.sections.find(({ id }) => kit().kb + id === key);
  const change = (line: SectionLineRecord, to: SectionLineChange, label = sectionTitle(line)) =>
    !!kit().commit(changeSectionLine(line.guid, to), { label, verb: t('model.verb.changed') });
  // With jogs the points are enough, since the change takes both ends from them. Without jogs the
  // stored points are cleared by null and the ends are given on their own.
  const keep = (line: SectionLineRecord, next: SectionLine) => change(line, next.points ? { points: next.points } : { points: null, a: next.a, b: next.b }, t('res.sec.jog'));

  const jogDo: SectionTools['jogDo'] = (line, what, { at: place, index = 0 } = {}) => {
    // The middle of the longest piece, where a jog goes if no place is given.
    const longest = () => {
      const [piece] = piecesOf(line).sort((p, q) => q.t1 - q.t0 - (p.t1 - p.t0));
      return piece ? (piece.t0 + piece.t1) / 2 : NaN;
    };
    const next = what === 'remove' ? removeJogs(line) : what === 'move' ? moveJog(line, index, Number(place)) : addJog(line, place ?? longest(), JOG);
    if (next) keep(line, next);
    else kit().status(t('res.err.sectionjog'), true);
  };

  // Drawing

  const finish = () => {
    // Two points are a plain line and need no tidying; more must make a valid line with jogs, or
    // nothing is placed.
    const clean = points.length > 2 ? normalizePoints(points) : [...points];
    const { level, commit, setTool } = kit();
    // Emptied before the commit, so a refused line leaves no points behind. The tool goes back to
    // selecting either way.
    points = [];
    if (!clean || clean.length < 2 || !level) return kit().faceChanged();
    const made = commit(
      placeSectionLine({ level: level.guid, a: clean[0], b: clean[clean.length - 1], ...(clean.length > 2 && { points: clean }) }),
      { label: t('res.sec.line'), verb: t('model.verb.placed') },
    );
    setTool('select');
    if (made) open(`section:${made.section}`);
  };
  /// The next corner of a line with jogs: pieces run along its first one, steps square to it.
  const corner = (p: Point): Point | null => {
    // An odd number of points means that a piece comes next, an even one a step. After 0, 0 and
    // 3000, 0 a click at 3500, 1200 gives the step's end 3000, 1200: the 500 along the line is
    // dropped. From there a piece must run forward by at least 100, else the click gives no
    // corner.
    const f = frameOf(points);
    if (!f || points.length < 2) return p;
    const last = points[points.length - 1];
    const piece = points.length % 2 === 1;
    const axis = piece ? f.u : f.n;
    const by = dot(sub(p, last), axis);
    return Math.abs(by) < LEAST || (piece && by < 0) ? null : along(last, axis, by);
  };
  const snapped = (p: Point, event: MouseEvent) => (points.length ? kit().snapFrom(p, event, points[points.length - 1]).p : kit().snapAt(p, event).p);

  const sectionClick = (p: Point, event: MouseEvent) => {
    const next = corner(p);
    if (next) points.push(next);
    // The second click ends the line unless Ctrl or Cmd is held. Once a third point stands,
    // further clicks go on without the key.
    if (points.length === 2 && !event.ctrlKey && !event.metaKey) finish();
    else kit().faceChanged();
  };
  // The first click sets the spot and the second only the direction. If placing fails, the spot
  // stays, so that another direction can be clicked.
  const markerClick = (p: Point) => {
    if (!points.length) {
      points = [p];
      return kit().faceChanged();
    }
    const [from] = points;
    const { level, commit } = kit();
    const made = level && commit(placeElevationMarker({ level: level.guid, at: from, toward: p }), { label: t('res.sec.marker'), verb: t('model.verb.placed') });
    if (!made) return;
    points = [];
    kit().setTool('select');
    open(`section:${made.section}`);
  };

  // Showing

  const symbolOf = (line: SectionLineRecord, scene: PlanScene) => {
    const dir = sectionDir(line);
    if (!dir) return;
    // Paper size becomes model size: at 1:50 the radius is 4 × 50 = 200 mm. A scene without a
    // scale counts as 1:100.
    const r = BUBBLE * (scene.scale || 100);
    const key = kit().kb + line.id;
    const marker = elevationMarkerOf(line);
    const bubbles: Point[] = marker ? [marker.at] : [line.a, line.b];
    const u = unit(sub(pointsOf(line)[1], pointsOf(line)[0]))!;
    const points = pointsOf(line);
    // Each piece as x, y, x, y in one flat list: three points give two pieces, with the middle
    // point in both.
    const whole = points.slice(1).flatMap((p, i) => [...points[i], ...p]);
    const lines: number[][] = [];
    // only the ends of the line are drawn, and its corners
    if (!marker) {
      const long = 2.5 * r;
      const [a, b] = [points[0], points[points.length - 1]];
      // At 1:100 each end is drawn 1000 mm long, and a line of up to 3000 mm is drawn whole, since
      // the two ends would nearly meet.
      const ends = distance(a, b) > 3 * long ? [[...a, ...along(a, u, long)], [...b, ...along(b, u, -long)]] : [whole];
      lines.push(...ends, ...stepsOf(line).map((step) => [...along(step.a, u, -r), ...step.a, ...step.a, ...step.b, ...step.b, ...along(step.b, u, r)]));
    }
    // several markers on one spot stand round it
    const shared = marker && on(asked.level).some((other) => other !== line && other.guid !== line.guid && distance(elevationMarkerOf(other)?.at ?? [NaN, 0], marker.at) < LEAST);
    // A section's bubbles move inwards by their radius, so that they touch the ends of the line.
    // Markers that share a spot move out the way they look, as the four of a room do.
    const centres = bubbles.map((p, i) => (marker ? (shared ? along(p, dir, 1.5 * r) : p) : along(p, u, i ? r : -r)));
    const arrows = centres.flatMap((c) => {
      const [tip, side] = [along(c, dir, 1.9 * r), left(dir)];
      // The arrow's feet lie on the circle, as 0.72² + 0.69² is about 1, and its tip at 1.9 radii.
      return [[...along(along(c, dir, r * 0.72), side, r * 0.69), ...tip, ...tip, ...along(along(c, dir, r * 0.72), side, -r * 0.69)]];
    });
    // For picking the whole line is given, so a section can also be hit between its drawn ends.
    scene.symbols.push({ key, guid: line.guid, mark: 'section', lines: [...lines, ...arrows], arcs: centres.map((c) => ({ c, r, a0: 0, a1: 2 * Math.PI })), pickLines: [whole] });
    for (const c of centres) {
      // A square around the bubble, put among the rooms, carries the name as its label.
      const poly: Point[] = [[-r, -r], [r, -r], [r, r], [-r, r]].map(([x, y]) => [c[0] + x, c[1] + y]);
      scene.rooms.push({ key, at: c, poly, label: [line.name] });
    }
  };

  /// The grips of the one section line that is picked, each with what a drag of it gives.
  const grips = (): { p: Point; line: SectionLineRecord; change: (p: Point) => SectionLine | null }[] => {
    const keys = kit().selectedKeys();
    const line = keys.length === 1 ? byKey(keys[0]) : undefined;
    // The points are in the axes of the line's own storey, so it has grips in that storey's plan
    // only.
    if (!line || line.storey !== kit().S.level || line.kind === 'elevation') return [];
    const all = pointsOf(line);
    const f = frameOf(all);
    if (!f) return [];
    const moved = (index: number) => (p: Point): SectionLine | null => {
      if (!line.points) return { a: index ? line.a : p, b: index ? p : line.b };
      // an end of a line with jogs slides along its piece
      const end = along(all[index], f.u, dot(sub(p, all[index]), f.u));
      // `with` makes a copy, so the line that is being dragged stays unchanged until the drag is
      // kept.
      const points = normalizePoints(all.with(index, end));
      return points && { a: points[0], b: points[points.length - 1], points };
    };
    return [
      { p: all[0], line, change: moved(0) },
      { p: all[all.length - 1], line, change: moved(all.length - 1) },
      ...stepsOf(line).map((step, index) => ({
        p: [(step.a[0] + step.b[0]) / 2, (step.a[1] + step.b[1]) / 2] as Point,
        line,
        // The step's place is measured along the line from the frame's origin, and the index is
        // its position among the steps.
        change: (p: Point) => moveJog<SectionLine>({ a: line.a, b: line.b, points: line.points }, index, dot(sub(p, f.o), f.u)),
      })),
    ];
  };

  const preview = (overlay: OverlayRecord, list: readonly Point[]) => {
    for (let i = 1; i < list.length; i++) overlay.dashed.push([...list[i - 1], ...list[i]]);
  };

  return {
    tools: ['section', 'elevation'],
    face: (name) => ({
      label: t(name === 'section' ? 'res.sec.line' : 'res.sec.marker'),
      icon: name === 'section' ? sectionIcon : elevationIcon,
      hint: t(name === 'section' ? ['res.hint.section', 'res.hint.section2', 'res.hint.section3'][Math.min(2, points.length)] : points.length ? 'res.hint.marker2' : 'res.hint.marker'),
    }),
    jogDo,
    // A getter, because the value changes with each right click; a plain property would stay at
    // the null it had at the start.
    get clicked() {
      return clicked;
    },

    viewRange(level, kind, callout) {
      // Notes what the next scene is for. Symbols are left out of views that aren't plans, and of
      // plans whose settings hide annotations.
      asked = { level, shown: kind === 'plan' && !views.planSettings(views.keyOf(level, kind, callout))?.hiddenClasses.has('IfcAnnotation') };
      return null;
    },
    scene(scene) {
      if (asked.shown) for (const line of on(asked.level)) symbolOf(line, scene);
    },
    toolChanged() {
      points = [];
      at = null;
    },
    move(p, event) {
      // A running drag goes first and is snapped without regard to points being drawn.
      if (drag) {
        drag.now = drag.change(kit().snapAt(p, event).p);
        return kit().redrawOverlay();
      }
      if (!['section', 'elevation'].includes(kit().S.tool)) return;
      at = snapped(p, event);
      kit().redrawOverlay();
    },
    click: (p, event) => (kit().S.tool === 'section' ? sectionClick : markerClick)(snapped(p, event), event),
    dbl() {
      if (kit().S.tool !== 'section') return;
      if (points.length > 2) points.pop();
      finish();
    },
    key(event) {
      // Enter is claimed only when there is a line to finish; otherwise false leaves the key to
      // others.
      if (event.key !== 'Enter' || kit().S.tool !== 'section' || points.length < 2) return false;
      finish();
      return true;
    },
    escape() {
      if (!points.length) return false;
      points = [];
      kit().faceChanged();
      return true;
    },
    down(p) {
      // The reach is set in pixels and turned into mm, so a grip is as easy to hit at any zoom.
      const reach = kit().pv.pxToMm(GRIP);
      const grip = kit().S.tool === 'select' ? grips().find((each) => distance(each.p, p) <= reach) : undefined;
      drag = grip ? { ...grip, now: null } : null;
      return !!grip;
    },
    up(_, __, { moved, cancel }) {
      const ended = drag;
      drag = null;
      // A small move counts as a click and changes nothing. The model is written once, at the end
      // of the drag.
      if (ended?.now && moved > 3 && !cancel) keep(ended.line, ended.now);
    },
    overlay(overlay) {
      // While a drag has a valid result, its preview takes the place of the grips.
      if (drag?.now) return preview(overlay, pointsOf(drag.now));
      for (const { p } of kit().S.tool === 'select' ? grips() : []) overlay.grips.push({ p });
      if (!points.length || !at) return;
      // Where the pointer gives no corner, only the points placed so far are shown, without a
      // length.
      const next = kit().S.tool === 'section' ? corner(at) : at;
      preview(overlay, next ? [...points, next] : points);
      if (next) overlay.hud = { p: at, text: lenMark(distance(points[points.length - 1], next), kit().units) };
    },

    pick(key) {
      const line = byKey(key);
      return line && { kind: 'section', guid: line.guid, label: sectionTitle(line) };
    },
    remove: (items) => removeSectionLines(items.map(({ guid }) => guid)),
    rclick(key) {
      const line = byKey(key);
      clicked = line ? { line, at: kit().S.last } : null;
      if (!line) return [];
      // Jogs are for sections alone, and removing them is offered only where the line has some.
      return ['section.open', ...(line.kind === 'section' ? ['section.addjog', ...(line.points ? ['section.removejogs'] : [])] : [])];
    },

    properties({ ids, entry }) {
      const line = ids.length === 1 && entry === app.cur() ? views.now.sections.find(({ id }) => id === ids[0]) : undefined;
      if (!line) return null;
      const units = getDisplayUnits();
      return {
        id: 'section',
        title: sectionTitle(line),
        rows: [
          { label: t('res.sec.name'), value: line.name, edit: (name) => change(line, { name }) },
          ...(line.kind === 'section'
            ? [{ label: t('res.sec.look'), value: line.look, choices: (['left', 'right'] as const).map((value) => ({ value, label: t(`res.sec.look.${value}`) })), edit: (look: string) => change(line, { look: look === 'right' ? 'right' : 'left' }) }]
            : []),
          {
            label: t('res.sec.depth'),
            value: line.depth ? fmtLen(line.depth, units) : '',
            unit: unitMark(units),
            tip: t('res.sec.depth.tip'),
            edit(text) {
              const depth = text.trim() ? parseLen(text, units) : 0;
              // An emptied field gives 0, which stands for unlimited depth. Negative lengths and
              // NaN both fail this comparison and bring the message.
              if (depth >= 0) change(line, { depth });
              else app.status(t('model.err.length'), true);
            },
          },
        ],
      };
    },
  };
}
