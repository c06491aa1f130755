/// Giving many elements tags at once: like one of them, or all of some kinds. Tags that would stand on a wall or on
/// another tag are moved to a free place beside it.

import { along, direction, distance, dot, left, sub, unit, type Point, type Polygon } from '../../../base/plane';
import { wallGeom } from '../../walls/wall-geometry';
import type { AnnoRef, AnnoSpec } from '../notes/plan-annos';
import type { PlanContext } from '../notes/plan-context';
import { defaultOffset, markFrame, markOf, markPicture, sourceFor, type Marked, type MarkLook, type MarkSpec } from './marks';
import type { Shape, TagStyles } from './tag-styles';

// Which elements

export interface Tagged {
  element: string; // GlobalId
  id: number;
  of: Marked;
  ref: AnnoRef;
  type: string;
}

export function elementsOf({ wallsHere, openings, services }: PlanContext, of: Marked): Tagged[] {
  if (of === 'duct' || of === 'pipe' || of === 'equipment') return [...services.values()].filter((each) => each.of === of).map(({ guid, id, type }) => ({ element: guid, id, of, type, ref: { k: 'm', el: guid } }));
  if (of === 'wall') return wallsHere.filter(({ referenceIssue }) => !referenceIssue).map(({ guid, id, typeKey, typeName }) => ({ element: guid, id, of, type: typeKey || typeName, ref: { k: 'w', wall: guid, reference: 'center', station: 0.5 } }));
  return [...openings.values()].filter(({ kind }) => kind === of).map(({ guid, id, typeKey, typeName, family }) => ({ element: guid, id, of, type: family || typeKey || typeName, ref: { k: 'o', open: guid, edge: 's', reference: 'center' } }));
}

export const elementOf = ({ ref }: Pick<AnnoSpec, 'ref'>): string => String(ref?.open ?? ref?.wall ?? ref?.el ?? '');

type Known = AnnoSpec & { guid: string };
export interface Target extends Tagged {
  existing: Known | null;
}

export interface TargetOptions {
  scope: 'view' | 'selection' | 'type';
  selected: ReadonlySet<string>;
  replace: boolean;
}

/// The elements that a copy of one tag goes to. `left` counts those that have a tag already.
export function markTargets(context: PlanContext, example: MarkSpec, marks: readonly Known[], { scope, selected, replace }: TargetOptions): { items: Target[]; left: number } {
  const own = elementOf(example);
  const there = new Map(marks.flatMap((mark) => (markOf(mark)?.of === example.of ? [[elementOf(mark), mark] as const] : [])));
  const all = elementsOf(context, example.of);
  const type = all.find(({ element }) => element === own)?.type;
  let left = 0;
  const items = all.flatMap((one): Target[] => {
    if (one.element === own || (scope === 'selection' && !selected.has(one.element)) || (scope === 'type' && one.type !== type)) return [];
    const existing = there.get(one.element) ?? null;
    if (existing && !replace) left++;
    return existing && !replace ? [] : [{ ...one, existing }];
  });
  return { items, left };
}

export interface Copied {
  place: boolean;
  leader: boolean;
  shape: boolean;
  text: boolean;
}

/// The tags that targets get. One that moves an existing tag carries its GlobalId.
export function markSpecs(targets: readonly Target[], example: MarkSpec, copied: Copied, context: PlanContext, look: MarkLook, scale: number): (MarkSpec & { guid?: string })[] {
  const { view, level } = example;
  return targets.map(({ of, ref, existing }) => {
    const bare = {
      kind: 'mark' as const, view, level, of, ref,
      src: copied.text ? sourceFor(of, example.src) : sourceFor(of, 'mark'),
      shape: copied.shape ? example.shape : usualShape(of, look.styles),
      leader: copied.leader && example.leader,
    };
    const offset: Point = copied.place ? [...example.offset] : defaultOffset(bare, context, look, scale);
    return { ...bare, offset, ...(existing && { guid: existing.guid, view: existing.view, level: existing.level }) };
  });
}

export const usualShape = (of: Marked, styles: TagStyles): Shape => (of === 'door' || of === 'window' ? styles[of].shape : 'none');

// Keeping off walls and off each other

const boxes = (polygon: Polygon) => {
  const [xs, ys] = [polygon.map(([x]) => x), polygon.map(([, y]) => y)];
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
};

/// Whether two convex polygons overlap. Touching is not overlapping.
export function overlaps(a: Polygon, b: Polygon): boolean {
  const apart = (polygon: Polygon) =>
    polygon.some((p, i) => {
      const n = left(sub(polygon[(i + 1) % polygon.length], p));
      const size = Math.hypot(...n);
      if (!size) return false;
      const [of, to] = [a, b].map((each) => each.map((q) => dot(q, n) / size));
      return Math.max(...of) <= Math.min(...to) + 1e-6 || Math.max(...to) <= Math.min(...of) + 1e-6;
    });
  return !apart(a) && !apart(b);
}

const BENT = 12; // pieces of a curved wall

export function wallQuads({ wallsHere }: PlanContext): Point[][] {
  return wallsHere.flatMap((wall) => {
    if (wall.referenceIssue) return [];
    const g = wallGeom(wall);
    const count = wall.bulge ? BENT : 1;
    return Array.from({ length: count }, (_, i): Point[] => {
      const [s0, s1] = [(g.L * i) / count, (g.L * (i + 1)) / count];
      return [g.at(s0, wall.t / 2), g.at(s1, wall.t / 2), g.at(s1, -wall.t / 2), g.at(s0, -wall.t / 2)];
    });
  });
}

/// Where the leaves of doors swing.
function swingQuads({ openings, walls }: PlanContext): Point[][] {
  return [...openings.values()].flatMap(({ kind, wallGuid, offset, width, face, turn }) => {
    const wall = walls.get(wallGuid);
    if (kind !== 'door' || turn === 'slides' || !wall) return [];
    const g = wallGeom(wall);
    const [side, out] = [face === 'right' ? -1 : 1, wall.t / 2 + Math.min(width, WIDEST)];
    return [[g.at(offset, (side * wall.t) / 2), g.at(offset + width, (side * wall.t) / 2), g.at(offset + width, side * out), g.at(offset, side * out)]];
  });
}

const WIDEST = 1100; // mm of a single leaf; wider doors have two

/// Where ducts, pipes and equipment lie.
function serviceQuads({ services }: PlanContext): Point[][] {
  return [...services.values()].flatMap(({ line, turn, thick }) => {
    const out = thick / 2;
    const quad = (a: Point, b: Point, n: Point): Point[] => [along(a, n, out), along(b, n, out), along(b, n, -out), along(a, n, -out)];
    const u = direction((turn * Math.PI) / 180);
    if (line.length === 1) return [quad(along(line[0], u, -out), along(line[0], u, out), left(u))];
    return line.slice(1).flatMap((b, i) => {
      const on = unit(sub(b, line[i]));
      return on ? [quad(line[i], b, left(on))] : [];
    });
  });
}

/// What can't be stood on, with the boxes round it, so that most of it is passed over quickly.
class Ground {
  private readonly all = new Map<unknown, { polygon: Polygon; box: number[] }>();

  put(key: unknown, polygon: Polygon | undefined): void {
    if (polygon) this.all.set(key, { polygon, box: boxes(polygon) });
    else this.all.delete(key);
  }

  free(polygon: Polygon, but: unknown): boolean {
    const [x0, y0, x1, y1] = boxes(polygon);
    for (const [key, { polygon: other, box }] of this.all) {
      if (key !== but && box[0] < x1 && box[2] > x0 && box[1] < y1 && box[3] > y0 && overlaps(polygon, other)) return false;
    }
    return true;
  }
}

function groundOf(list: readonly MarkSpec[], fixed: readonly AnnoSpec[], context: PlanContext, look: MarkLook): Ground {
  const ground = new Ground();
  wallQuads(context).forEach((quad, i) => ground.put(`wall ${i}`, quad));
  swingQuads(context).forEach((quad, i) => ground.put(`swing ${i}`, quad));
  // the tags of doors, windows and walls may stand on what hangs from the ceiling
  if (list.some(({ ref }) => ref.k === 'm')) serviceQuads(context).forEach((quad, i) => ground.put(`service ${i}`, quad));
  fixed.forEach((anno, i) => {
    const mark = markOf(anno);
    ground.put(`fixed ${i}`, mark ? markPicture(mark, context, look)?.box : undefined);
  });
  list.forEach((mark, i) => ground.put(i, markPicture(mark, context, look)?.box));
  return ground;
}

/// The places in the list of those that stand on something.
export function markClashes(list: readonly MarkSpec[], fixed: readonly AnnoSpec[], context: PlanContext, look: MarkLook): Set<number> {
  const ground = groundOf(list, fixed, context, look);
  return new Set(list.flatMap((mark, i) => {
    const box = markPicture(mark, context, look)?.box;
    return box && !ground.free(box, i) ? [i] : [];
  }));
}

const TRIES = 8; // steps along the element, to both sides
const STEP = 500; // mm, of a tag without a picture

/// Places along an element at which the middle of its tag is still beside it, from the middle out.
function besideIt({ ref }: MarkSpec, context: PlanContext, box: Polygon | undefined): number[] {
  const frame = markFrame(ref, context);
  if (!frame || !box) return [];
  const along = box.map((p) => dot(sub(p, box[0]), frame.u));
  const wide = Math.max(...along) - Math.min(...along);
  return Array.from({ length: Math.min(40, Math.floor((2 * frame.long) / wide)) }, (_, i) => ((i + 1) * wide) / 4).flatMap((s) => [s, -s]);
}

/// Moves those that clash to the nearest free place beside their element. One that finds none stays.
export function markNudge<T extends MarkSpec>(list: readonly T[], fixed: readonly AnnoSpec[], context: PlanContext, look: MarkLook): { list: T[]; moved: Set<number>; stuck: Set<number> } {
  const ground = groundOf(list, fixed, context, look);
  const clashing = markClashes(list, fixed, context, look);
  const [moved, stuck] = [new Set<number>(), new Set<number>()];
  const next = list.map((mark, i): T => {
    if (!clashing.has(i)) return mark;
    const box = markPicture(mark, context, look)?.box;
    const step = box ? 1.1 * Math.max(1, distance(box[0], box[1])) : STEP;
    const [a, c] = mark.offset;
    const beside = besideIt(mark, context, box);
    const places: Point[] = [[a, -c], ...beside.flatMap((s): Point[] => [[s, c], [s, -c]])];
    // runs lie close together: a little further off is nearer than beyond the end
    if (mark.ref.k === 'm' && box) for (const k of [1, 2, 3]) for (const s of [a, ...beside]) for (const side of [1, -1]) places.push([s, side * (Math.abs(c) + k * distance(box[1], box[2]))]);
    for (let k = 1; k <= TRIES; k++) for (const sign of [1, -1]) places.push([a + sign * k * step, c], [a + sign * k * step, -c]);
    for (const [x, y] of places) {
      const tried = { ...mark, offset: [Math.round(x * 100) / 100, Math.round(y * 100) / 100] as Point };
      const at = markPicture(tried, context, look)?.box;
      if (!at || !ground.free(at, i)) continue;
      ground.put(i, at);
      moved.add(i);
      return tried;
    }
    stuck.add(i);
    return mark;
  });
  return { list: next, moved, stuck };
}
