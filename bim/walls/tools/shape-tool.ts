/// Drawing a run of walls at once: arcs, rectangles at any angle, polygons, ellipses, and walls along lines that are
/// there already. The points that a shape needs are clicked one after the other; a typed length places the next one.

import { arcOf, type Segment } from '../../../base/arcs';
import { along, cross, direction, distance, segmentDistance, sub, unit, type Point } from '../../../base/plane';
import { Refusal } from '../../../base/refusal';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { wordsOf } from '../../core/words-of';
import { lengthInput, optionField, selectInput } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import { previewOutlines } from '../plan/wall-preview';
import { drawTop } from './wall-tool';
import { lenMark } from '../../core/units';
import { ellipseArcs } from '../curve-fit';
import { arcByCentre, arcThrough, centreOf, endTangent, pathOf, polygon, rotatedRectangle, tangentArc, type Path } from '../draw';
import type { LocationLine, Side, Wall } from '../wall';
import { drawWalls } from '../wall-ops';
import { typeName, typeThickness, wallType, wallTypes } from '../wall-types';

type Shape = 'through' | 'centre' | 'tangent' | 'box' | 'turned' | 'polygon' | 'ellipse' | 'line';
type Line = 'outside' | 'center' | 'inside';

/// The shapes of the two tools, with the number of points that each needs.
const SHAPES = { warc: ['through', 'centre', 'tangent'], wshape: ['box', 'turned', 'polygon', 'ellipse', 'line'] } as const;
/**
 * The last of these points is never stored: it goes straight to finish, so a shape is ready when
 * one point fewer than this has been clicked.
 */
const POINTS: Record<Shape, number> = { through: 3, centre: 3, tangent: 2, box: 2, turned: 3, polygon: 2, ellipse: 3, line: 1 };
const LOCATION: Record<Line, LocationLine> = { outside: 'exterior', center: 'center', inside: 'interior' };
const NAMES = { warc: 'walls.tool.arc', wshape: 'walls.tool.shape' } as const;
const icons = { warc: iconNames('vector-spline')[0], wshape: iconNames('hexagon')[0] };
const NEAR = 14; // px from a wall's end that an arc leaves along it
const PAD = 8; // px

/**
 * Clicks and typed lengths both end in place, which stores a point or finishes the run. The
 * preview and the commit share walls, so what is shown is built the same way as what is drawn. The
 * settings outlast a run; the points do not.
 */
export function shapeTool(kit: () => DrawKit, tool: keyof typeof SHAPES): DrawExtension {
  const settings = {
    shape: SHAPES[tool][0] as Shape,
    typeKey: '',
    height: 0, // 0 up to the level above
    line: (tool === 'warc' ? 'center' : 'outside') as Line,
    side: 'left' as Side, // the exterior one of an open run
    sides: 6,
    fit: 'inscribed' as 'inscribed' | 'circumscribed',
  };
  let points: Point[] = [];
  // Set together with the first point of a tangent arc, and read by pathTo for that shape alone.
  let leaves: Point = [1, 0]; // the direction in which a tangent arc begins
  let at: Point | null = null;
  let options: HTMLElement | null = null;
  let typed: TypedBox | null = null;

  // Runs again after each choice, because the fields depend on the shape: sides and fit are there
  // for a polygon only.
  const fill = () => {
    const { t, writer, status, levelAbove, level, redrawOverlay } = kit();
    options ??= h('div', { class: 'plan-options' });
    const types = wallTypes(writer());
    // A type that is no longer in the list gives way to the first one, so the list must hold at
    // least one type.
    if (!types.some(({ key }) => key === settings.typeKey)) settings.typeKey = types[0].key;
    // The height shown while none is set: the rise to the level above, such as 6000 - 3000 = 3000,
    // or else the level's own height. Showing it leaves settings.height at 0.
    const usual = (levelAbove && level ? levelAbove.elevation - level.elevation : level?.height) ?? 0;
    const set = <K extends keyof typeof settings>(key: K) => (value: string) => {
      (settings[key] as string) = value;
      // Points clicked for one shape mean something else in another, so they are dropped.
      if (key === 'shape') forget();
      fill();
      redrawOverlay();
    };
    const choice = (key: 'shape' | 'line' | 'fit', names: readonly string[], text: string) =>
      selectInput(names.map((name) => [name, t(`${text}.${name}`)]), settings[key], `ws${key}`, set(key));
    const sides = h('input', { value: String(settings.sides), inputMode: 'numeric', autocomplete: 'off', size: 3 });
    sides.setAttribute('data-mp-wssides', '');
    sides.addEventListener('change', () => {
      const n = Number(sides.value);
      if (Number.isInteger(n) && n >= 3 && n <= 64) settings.sides = n;
      else status(t('walls.err.sides'), true);
      // Writes back the number in force, so a refused entry such as 2 or 6.5 turns back into the
      // last good one.
      sides.value = String(settings.sides);
      redrawOverlay();
    });
    options.replaceChildren(
      optionField(t('walls.shape'), choice('shape', SHAPES[tool], 'walls.shape')),
      ...(settings.shape === 'polygon' ? [optionField(t('walls.shape.sides'), h('span', { class: 'unit-input' }, sides)), optionField('', choice('fit', ['inscribed', 'circumscribed'], 'walls.shape'))] : []),
      optionField(t('wall.type'), selectInput(types.map((type) => [type.key, typeName(type)]), settings.typeKey, 'arctype', set('typeKey'))),
      optionField(t('wall.line'), choice('line', ['outside', 'center', 'inside'], 'wall.line')),
      optionField(t('plan.height'), lengthInput(settings.height || usual, 'archeight', (mm) => void (settings.height = mm), { refused: () => status(t('model.err.length'), true) })),
    );
    return options;
  };
  // The face is announced as changed because its hint is chosen by the number of points.
  const forget = () => {
    points = [];
    typed?.hide();
    kit().faceChanged();
  };

  // The shape

  const thickness = () => {
    const type = wallType(settings.typeKey, kit().writer());
    return type ? typeThickness(type) : 200;
  };

  /// The path through the points clicked and the pointer. Throws a refusal when there is none.
  const pathTo = (to: Point): Path | null => {
    const [p, q] = points;
    const { shape, sides, fit } = settings;
    if (shape === 'line') {
      // This shape needs no earlier point: the line under the pointer becomes an open path of one
      // straight piece.
      const line = lineAt(to);
      return line && pathOf([{ ...line, bulge: 0 }], false);
    }
    // Null means that points are still missing, which is not an error. An ellipse needs 3, so it
    // has a path once 2 are stored and the pointer stands for the third.
    if (points.length !== POINTS[shape] - 1) return null;
    if (shape === 'through') return arcThrough(p, q, to);
    if (shape === 'centre') return arcByCentre(p, q, to);
    if (shape === 'tangent') return tangentArc(p, leaves, to);
    if (shape === 'turned') return rotatedRectangle(p, q, to);
    if (shape === 'polygon') return polygon(p, to, sides, { fit });
    if (shape === 'ellipse') {
      const u = unit(sub(q, p)) ?? [1, 0];
      // The second point gives one half axis and its direction, and the pointer's distance from
      // that axis gives the other. With p (0, 0), q (3000, 0) and the pointer at (1000, 2000), the
      // half axes are 3000 and 2000.
      return ellipseArcs(p, distance(p, q), Math.abs(cross(u, sub(to, p))), Math.atan2(u[1], u[0]));
    }
    // a rectangle stands square on the page
    const u = direction((-kit().pv.turn * Math.PI) / 180);
    const d = sub(to, p);
    // The pointer is the opposite corner, and its part along u gives the corner between. On a page
    // that is not turned, from (0, 0) to (4000, 3000), that corner is (4000, 0).
    return rotatedRectangle(p, along(p, u, d[0] * u[0] + d[1] * u[1]), to);
  };
  const walls = (to: Point): { segs: Segment[]; ext: Side } | null => {
    // The clicked path runs along the chosen line of the wall, so the thickness is needed to get
    // from it to the segments that are drawn.
    const path = pathTo(to);
    return path && centreOf(path, { reference: settings.line, side: settings.side, t: thickness() });
  };

  /// A grid line or a drawn line under the pointer.
  const lineAt = (p: Point): { a: Point; b: Point } | null => {
    const { pv, snapCtx } = kit();
    const { grids, drafting, underlay } = pv.scene;
    // Turns a flat list of coordinates into lines from point to point. Eight numbers are four
    // points: three lines when open, four when closed, the last going back to index (2 * 3 + 2) %
    // 8 = 0.
    const pairs = (list: number[], closed = false) =>
      Array.from({ length: Math.max(0, list.length / 2 - (closed ? 0 : 1)) }, (_, i) => {
        const j = (2 * i + 2) % list.length;
        return { a: [list[2 * i], list[2 * i + 1]] as Point, b: [list[j], list[j + 1]] as Point };
      });
    // The underlay holds separate lines of four numbers each, so they are not chained as drawn
    // ones are. Without an underlay the count is 0 and the callback does not run.
    const traced = Array.from({ length: (underlay?.segs.length ?? 0) >> 2 }, (_, i) => pairs(underlay!.segs.slice(4 * i, 4 * i + 4))[0]);
    const drawn = drafting.flatMap(({ lines, closed }) => lines.flatMap((line) => pairs(line, closed)));
    // Curved lines are left out, as pathTo makes a straight wall of whatever is found here.
    const all = [...grids, ...drawn, ...traced, ...snapCtx().lines.filter(({ bulge }) => !bulge)];
    const reach = pv.pxToMm(PAD);
    const near = all.map((line) => ({ line, off: segmentDistance(p, line.a, line.b) })).filter(({ off }) => off <= reach);
    // Of lines equally near, the earlier in the list wins, so a grid line goes before a drawn one.
    return near.length ? near.reduce((best, each) => (each.off < best.off ? each : best)).line : null;
  };

  /// The nearest end of a wall, with the direction in which a wall would go on from there.
  const endAt = (p: Point): { p: Point; u: Point } | null => {
    const reach = kit().pv.pxToMm(NEAR);
    const ends = kit().wallsHere.flatMap((wall: Wall) => [
      { p: wall.b, u: endTangent(wall) },
      { p: wall.a, u: endTangent({ a: wall.b, b: wall.a, bulge: -wall.bulge }) },
    ]);
    const near = ends.filter((end) => distance(end.p, p) <= reach);
    return near.length ? near.reduce((best, each) => (distance(each.p, p) < distance(best.p, p) ? each : best)) : null;
  };

  // Clicks

  const finish = (to: Point): boolean => {
    const { commit, level, levelAbove, status, t } = kit();
    if (!level) return false;
    let run: ReturnType<typeof walls>;
    try {
      run = walls(to);
    } catch (error) {
      status(wordsOf(error), true);
      return false;
    }
    // For walls along lines, this is a click with no line within reach.
    if (!run) {
      status(t('walls.shape.noline'), true);
      return false;
    }
    // A height of 0 ties the top to the level above; any other height is fixed.
    const top = drawTop({ top: settings.height ? 'fixed' : 'level', height: settings.height }, levelAbove ? [levelAbove] : [], level.height);
    const segs = run.segs.map((seg) => ({ ...seg, justification: LOCATION[settings.line] }));
    const made = commit(drawWalls({ storey: level.guid, typeKey: settings.typeKey, segs, extSide: run.ext, ...top }), { label: t(NAMES[tool]), verb: t('model.verb.drew') });
    // The points go only when the commit went through. After a failure they stay, and the last
    // click can be tried again elsewhere.
    if (made) forget();
    return !!made;
  };
  const place = (to: Point): boolean => {
    const last = points.at(-1);
    // With "through", two points are stored and the third finishes; with "line", the first click
    // does. The check comes before the one for distance, so that one holds for stored points
    // alone.
    if (points.length + 1 >= POINTS[settings.shape]) return finish(to);
    if (last && distance(last, to) < 1) return false;
    points.push(to);
    kit().faceChanged();
    return true;
  };
  const box = () =>
    (typed ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.length'),
      angleLabel: '',
      changed: () => kit().redrawOverlay(),
      accept(point) {
        const from = points.at(-1);
        const u = from && at && unit(sub(at, from));
        // A place on the plan needs nothing else, an offset needs a point before it, and a bare
        // length also needs the pointer, which gives its direction. What does not fit is refused
        // with a message.
        if (point?.kind === 'abs') return place([point.x, point.y]);
        if (point?.kind === 'rel' && from) return place([from[0] + point.dx, from[1] + point.dy]);
        if (point?.kind === 'len' && from && u) return place(along(from, u, point.len));
        kit().status(kit().t('model.err.length'), true);
        return false;
      },
    }));
  /// Where the pointer's point is when its distance from the last one is typed.
  const aimed = (): Point | null => {
    const from = points.at(-1);
    const u = from && at && unit(sub(at, from));
    // With the last point at (0, 0), the pointer at (3000, 4000) and 1000 typed, this gives (600,
    // 800). When nothing is being typed, it is the pointer's point itself.
    return typed?.typing && typed.length !== null && u ? along(from, u, typed.length) : at;
  };

  return {
    tools: [tool],
    face() {
      const { t } = kit();
      const { shape } = settings;
      return { label: t(NAMES[tool]), icon: icons[tool], options: options ?? fill(), hint: t(`walls.shape.${shape}.hint${points.length}`) };
    },
    toolChanged(name) {
      points = [];
      at = null;
      if (name === tool) fill();
      else typed?.hide();
    },
    move(p, event) {
      const { snapAt, snapFrom, redrawOverlay } = kit();
      const from = points.at(-1);
      // To find a line the bare pointer is used, as snapping could carry it off the line it rests
      // on.
      at = settings.shape === 'line' ? p : (from ? snapFrom(p, event, from) : snapAt(p, event)).p;
      redrawOverlay();
    },
    click(p, event) {
      // Brings the pointer's point up to this click before aimed reads it. It goes through this,
      // so click has to be called on the extension itself.
      this.move?.(p, event);
      let to = aimed() ?? p;
      if (settings.shape === 'tangent' && !points.length) {
        const end = endAt(p);
        if (!end) return kit().status(kit().t('walls.shape.noend'), true);
        // A tangent arc starts exactly at a wall's end and takes its direction from there, in
        // place of the point clicked.
        [to, leaves] = [end.p, end.u];
      }
      place(to);
      typed?.stop();
    },
    boxes: () => !points.length && (settings.shape === 'box' || settings.shape === 'polygon'),
    typed(character) {
      if (settings.shape === 'line') return false;
      box().start(character);
      return true;
    },
    key(_, key) {
      if (key !== ' ') return false;
      // The side counts for open runs, so this turns the exterior of an arc or a wall along a line
      // to the other side.
      settings.side = settings.side === 'left' ? 'right' : 'left';
      kit().redrawOverlay();
      return true;
    },
    escape() {
      if (!points.length) return false;
      forget();
      return true;
    },
    overlay(overlay) {
      const { S, wallsHere, units, pv } = kit();
      const to = aimed();
      if (S.tool !== tool || !to) return;
      const from = points.at(-1);
      if (from) {
        // Once two points of a "through" arc are set, the preview of the arc stands without the
        // dashed line.
        if (settings.shape !== 'through' || points.length < 2) overlay.dashed.push([...from, ...to]);
        box().show(pv.toScreen(to), distance(from, to), null);
      } else if (settings.shape === 'tangent') {
        const end = endAt(to);
        // Marks the wall end that a click would start from.
        if (end) overlay.grips.push({ p: end.p, hot: true });
      }
      overlay.points.push(...points);
      try {
        const run = walls(to);
        if (!run) return;
        const t = thickness();
        overlay.walls.push(...previewOutlines(run.segs.map((seg) => ({ ...seg, t })), wallsHere).own);
        const arc = tool === 'warc' && arcOf(run.segs[0].a, run.segs[0].b, run.segs[0].bulge);
        if (arc) overlay.hud = { p: arc.mid, text: `R ${lenMark(arc.R, units)}` };
      } catch (error) {
        // While the pointer moves, a shape is often impossible for a moment, so a refusal leaves
        // the preview out without a message. finish is where it is told.
        if (!(error instanceof Refusal)) throw error; // no such shape yet
      }
    },
  };
}
