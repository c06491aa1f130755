/// The sizes of the element that is picked, drawn beside it. Those of walls, doors and windows can be clicked and
/// typed anew; of other elements they are the rectangle round them, along their longest line.

import { add, angleOf, dot, left, mix, type Box, type Point } from '../../../base/plane';
import type { Opening, Wall } from '../wall';
import { changeOpenings } from '../openings/opening-ops';
import { wallGeom } from '../wall-geometry';
import { lengthOn, setLength, squareMove, type MovePlan } from '../square';
import { changeWallsBy } from '../wall-ops';
import { dimensionLine, type DimensionLine } from '../../plan/canvas/painter';
import type { PlanFrame } from '../../plan/canvas/frame';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import type { PlanScene } from '../../plan/scene/scene';
import { lenMark } from '../../core/units';
import { clearEnds } from './face-ends';
import { spanAt } from './opening-place';
import { wallGaps } from './wall-gaps';

const OFF = 22; // px beside the element
const LEAST = 14; // px; shorter sides get no figure
const LEAST_GAP = 90; // px; the same for distances across rooms, which have names to read

interface Size {
  a: Point;
  b: Point;
  mm: number;
  offPx: number;
  at?: number; // where along it the figure stands
  slide?: readonly [Point, Point]; // how far the whole line may be moved
  set?(mm: number): unknown; // absent when it can only be read
}

export interface Rectangle {
  o: Point; // a corner
  u: Point; // unit vector along it
  length: number;
  width: number;
}

/// The rectangle round some lines that lies along the longest of them.
export function rectangleOf(lists: readonly (readonly number[])[]): Rectangle | null {
  let longest = 0;
  let u: Point = [1, 0];
  for (const segs of lists) {
    for (let i = 0; i + 3 < segs.length; i += 4) {
      const [dx, dy] = [segs[i + 2] - segs[i], segs[i + 3] - segs[i + 1]];
      const length = Math.hypot(dx, dy);
      if (length > longest + 1e-6) [longest, u] = [length, [dx / length, dy / length]];
    }
  }
  if (!longest) return null;
  // the same whichever way the line was drawn
  const angle = angleOf(u);
  if (angle <= -Math.PI / 2 + 1e-6 || angle > Math.PI / 2 + 1e-6) u = [-u[0], -u[1]];
  const n = left(u);
  let [s0, s1, t0, t1] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const segs of lists) {
    for (let i = 0; i + 1 < segs.length; i += 2) {
      const [s, t] = [dot([segs[i], segs[i + 1]], u), dot([segs[i], segs[i + 1]], n)];
      [s0, s1, t0, t1] = [Math.min(s0, s), Math.max(s1, s), Math.min(t0, t), Math.max(t1, t)];
    }
  }
  return { o: [u[0] * s0 + n[0] * t0, u[1] * s0 + n[1] * t0], u, length: s1 - s0, width: t1 - t0 };
}

const leastOf = ({ offPx }: Size) => (offPx ? LEAST : LEAST_GAP);

/// Whether a text of usual length, or the whole line with it, stands on one of some labels.
function covers({ p, q, text, length }: DimensionLine, whole: boolean, labels: readonly Box[]): boolean {
  const half = Math.min(0.5, 30 / length);
  const reach = whole ? 14 : 8;
  const [from, to] = whole ? [p, q] : [-half, half].map((k): Point => [text[0] + (q[0] - p[0]) * k, text[1] + (q[1] - p[1]) * k]);
  const steps = Math.ceil((whole ? length : 60) / 10);
  return labels.some(({ x0, y0, x1, y1 }) =>
    Array.from({ length: steps + 1 }, (_, i) => mix(from, to, i / steps)).some(([x, y]) => x > x0 - reach && x < x1 + reach && y > y0 - reach && y < y1 + reach),
  );
}

/// A size where it leaves the names of rooms readable: its line moved along the wall, or its figure along the line.
function readable(size: Size, frame: PlanFrame, labels: readonly Box[]): Size {
  const { slide, a, b } = size;
  const choices = slide
    ? [0.3, 0.5, 0.7, 0.15, 0.85, 0.05, 0.95].map((k): Size => {
        const by = mix(...slide, k);
        return { ...size, a: add(a, by), b: add(b, by) };
      })
    : [0.5, 0.3, 0.7, 0.15, 0.85].map((at): Size => ({ ...size, at }));
  return (
    choices.find((each) => {
      const line = dimensionLine(frame, each);
      return line && !covers(line, !!slide, labels);
    }) ?? size
  );
}

const linesOf = (scene: PlanScene, key: number): number[][] =>
  [...scene.cut, ...scene.below].flatMap((each) => (each.key === key ? [each.segs] : []));

export function pickedSizes(kit: () => DrawKit): DrawExtension {
  let known: { scene: PlanScene; key: number; sizes: Size[] } | null = null;
  let editing: Size | null = null;
  let hot: Size | null = null;
  let typed: TypedBox | null = null;

  const box = () =>
    (typed ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.length'),
      angleLabel: '',
      changed() {
        if (!typed?.typing) {
          typed?.hide();
          editing = null;
        }
        kit().redrawOverlay();
      },
      accept(point) {
        if (point?.kind !== 'len') {
          kit().status(kit().t('model.err.length'), true);
          return false;
        }
        return editing?.set?.(point.len) !== null;
      },
    }));

  const sizes = (): Size[] => {
    const { S, pv, selectedKeys } = kit();
    const keys = selectedKeys();
    if (S.tool !== 'select' || S.drag || keys.length !== 1) return [];
    if (known?.scene !== pv.scene || known.key !== keys[0]) known = { scene: pv.scene, key: keys[0], sizes: sizesOf(keys[0]) };
    return known.sizes;
  };
  const sizesOf = (key: number): Size[] => {
    const { wallsHere, openingsIn, kb, pv } = kit();
    for (const wall of wallsHere) {
      if (wall.id === key - kb) return wallSizes(wall);
      const opening = openingsIn(wall).find(({ id }) => id === key - kb);
      if (opening) return openingSizes(opening, wall);
    }
    const rectangle = rectangleOf(linesOf(pv.scene, key));
    return rectangle ? boxSizes(rectangle) : [];
  };

  /// Whether a place looks towards the rest of the drawing from a line, seen to the left of its direction.
  const inside = (a: Point, u: Point): boolean => {
    const { pv } = kit();
    const page = pv.bounds();
    const middle = page ? pv.fromPage([(page.x0 + page.x1) / 2, (page.y0 + page.y1) / 2]) : a;
    return dot([middle[0] - a[0], middle[1] - a[1]], left(u)) > 0;
  };

  /// A wall's length, on the line that lengths are measured on, and how far it stands from the walls beside it.
  const wallSizes = (wall: Wall): Size[] => {
    const { commit, t, kb, wallsHere, S } = kit();
    const g = wallGeom(wall);
    const side = inside(wall.a, g.tan(0)) ? -1 : 1;
    const at = (s: number) => g.at(s, (side * wall.t) / 2);
    if (wall.bulge) return [{ a: at(0), b: at(wall.len), mm: wall.len, offPx: side * OFF }];
    const mm = lengthOn(wallsHere, wall, S.wallFrom);
    const spare = (mm - wall.len) / 2;
    const change = (plan: (walls: readonly Wall[]) => MovePlan, verb: string) => commit(changeWallsBy(wall.guid, plan), { label: wall.name || t('wall'), verb: t(verb), select: [kb + wall.id] });
    const set = (length: number) => change((walls) => setLength(walls, wall.guid, length, S.wallFrom), 'model.verb.changed');
    return [
      { a: at(-spare), b: at(wall.len + spare), mm, offPx: side * OFF, set },
      // a typed distance moves the wall, not the one that it is measured to
      ...wallGaps(wall, wallsHere).map(({ a, b, mm: gap, way, slide }) => ({ a, b, mm: gap, offPx: 0, slide, set: (typedGap: number) => change((walls) => squareMove(walls, wall.guid, way * (gap - typedGap)), 'model.verb.moved') })),
    ];
  };

  /// How far it stands from what is beside it, on both sides.
  const openingSizes = (opening: Opening, wall: Wall): Size[] => {
    const { commit, openingsIn, S, t, kb } = kit();
    const others = openingsIn(wall).filter(({ guid }) => guid !== opening.guid);
    const [from, to] = spanAt(opening.offset + opening.width / 2, others, clearEnds(wall, S.outlines.get(wall.guid)));
    const side = opening.face === 'left' ? -1 : 1;
    const g = wallGeom(wall);
    const at = (s: number) => g.at(s, (side * wall.t) / 2);
    const put = (offset: number) => commit(changeOpenings([opening.guid], { offset }), { label: opening.typeName || opening.name, verb: t('model.verb.moved'), select: [kb + opening.id] });
    const end = opening.offset + opening.width;
    return [
      { a: at(from), b: at(opening.offset), mm: opening.offset - from, offPx: side * OFF, set: (mm) => put(from + mm) },
      { a: at(end), b: at(to), mm: to - end, offPx: side * OFF, set: (mm) => put(to - mm - opening.width) },
    ];
  };

  const boxSizes = ({ o, u, length, width }: Rectangle): Size[] => {
    const n = left(u);
    const at = (s: number, r: number): Point => [o[0] + u[0] * s + n[0] * r, o[1] + u[1] * s + n[1] * r];
    const below = inside(at(0, width / 2), u);
    const before = !inside(at(length / 2, 0), n);
    return [
      below ? { a: at(0, 0), b: at(length, 0), mm: length, offPx: -OFF } : { a: at(0, width), b: at(length, width), mm: length, offPx: OFF },
      before ? { a: at(0, 0), b: at(0, width), mm: width, offPx: OFF } : { a: at(length, 0), b: at(length, width), mm: width, offPx: -OFF },
    ];
  };

  const lineOf = (size: Size) => dimensionLine(kit().pv, readable(size, kit().pv, kit().pv.labels));

  /// A figure may lie over the very element that is to join the selection.
  const adds = ({ shiftKey, ctrlKey, metaKey }: MouseEvent) => shiftKey || ctrlKey || metaKey;

  /// The size whose figure is under a place of the plan.
  const figureAt = (p: Point): Size | null => {
    const { pv } = kit();
    const [x, y] = pv.toScreen(p);
    return (
      sizes().find((size) => {
        const line = size.set && lineOf(size);
        return line && line.length >= leastOf(size) && Math.abs(x - line.text[0]) < 22 && Math.abs(y - line.text[1]) < 22 && Math.hypot(x - line.text[0], y - line.text[1]) < 24;
      }) ?? null
    );
  };

  return {
    tools: [],
    move(p, event) {
      const found = kit().S.tool === 'select' && !adds(event) ? figureAt(p) : null;
      if (found === hot) return;
      hot = found;
      kit().pv.element.classList.toggle('types', !!hot);
      kit().redrawOverlay();
    },
    selectClick(p, event) {
      const size = adds(event) ? null : figureAt(p);
      const line = size && lineOf(size);
      if (!size || !line) return false;
      editing = size;
      box().edit([line.text[0] - 50, line.text[1] - 30], size.mm);
      return true;
    },
    overlay(overlay: OverlayRecord) {
      const { pv, units } = kit();
      for (const size of sizes()) {
        if (size.mm * pv.scale >= leastOf(size)) overlay.dims.push({ ...readable(size, pv, pv.labels), text: lenMark(size.mm, units), hot: size === hot || size === editing });
      }
    },
  };
}
