/// Giving the rooms or areas of a storey tags like one of them: at the same offset from their middle and of the
/// same size. Tags that would stand on another tag or on a wall can be moved to a free place beside it.

import { add, boxOf, segmentsCross, type Box, type Point, type Polygon } from '../../base/plane';
import type { TagMove } from './room-ops';
import type { NewTag, Tag } from './tags';
import { tagSize } from './tag-text';

export interface LikeTarget {
  guid: string;
  seed: Point;
  text: readonly string[]; // what its tag will say
  anchor?: Point; // of a room from another program
  area?: number;
}

export interface LikeOptions {
  scale: number;
  replace: boolean; // tags that are there already move too
  nudge: boolean;
  walls: readonly Polygon[];
}

export interface LikeItem {
  target: LikeTarget;
  tag: Tag | null; // the one it has already
  offset: Point;
  box: Box;
}

export interface LikePlan {
  items: LikeItem[];
  clashes: ReadonlySet<string>; // targets whose tags stand on something
  nudged: number;
  left: number; // targets that keep the tag they have
}

export function planLike(example: Tag, targets: readonly LikeTarget[], tags: readonly Tag[], { scale, replace, nudge, walls }: LikeOptions): LikePlan {
  const tagOf = new Map(tags.map((tag) => [tag.target, tag]));
  const boxAt = (target: LikeTarget, offset: Point): Box => {
    const { w, h } = tagSize(target.text, example.paper, scale);
    const [x, y] = add(target.seed, offset);
    return { x0: x - w / 2, y0: y - h / 2, x1: x + w / 2, y1: y + h / 2 };
  };
  const others = targets.filter(({ guid }) => guid !== example.target);
  const chosen = others.filter(({ guid }) => replace || !tagOf.has(guid));
  const planned = new Set(chosen.map(({ guid }) => guid));
  // the tags that stay are in the way, and so is each new one for those after it
  const taken = tags.filter(({ target }) => !planned.has(target)).map(({ at, text, paper }) => boxAtPlace(at, text, paper, scale));
  const edges = walls.map((wall) => ({ wall, box: boxOf(wall) }));
  const free = (box: Box) => !taken.some((other) => meet(box, other)) && !edges.some((wall) => meet(box, wall.box) && touches(wall.wall, box));

  const clashes = new Set<string>();
  let nudged = 0;
  const items = chosen.map((target): LikeItem => {
    let { offset } = example;
    let box = boxAt(target, offset);
    if (!free(box)) {
      const other = nudge ? nearby(box).map((by) => add(example.offset, by)).find((each) => free(boxAt(target, each))) : undefined;
      if (other) {
        offset = other;
        box = boxAt(target, other);
        nudged++;
      } else clashes.add(target.guid);
    }
    taken.push(box);
    return { target, tag: tagOf.get(target.guid) ?? null, offset, box };
  });
  return { items, clashes, nudged, left: others.length - chosen.length };
}

/// The plan as the lists that `tagLikeOp` takes.
export function likeSpecs({ paper }: Tag, { items }: LikePlan): { place: Omit<NewTag, 'lines'>[]; move: TagMove[] } {
  return {
    place: items.filter(({ tag }) => !tag).map(({ target: { guid, anchor, area }, offset }) => ({ target: guid, offset, paper, ...(anchor ? { anchor, area } : {}) })),
    move: items.flatMap(({ tag, offset }) => (tag ? [{ guid: tag.guid, offset, paper }] : [])),
  };
}

function boxAtPlace([x, y]: Point, text: string, paper: number, scale: number): Box {
  const { w, h } = tagSize(text.split('\n'), paper, scale);
  return { x0: x - w / 2, y0: y - h / 2, x1: x + w / 2, y1: y + h / 2 };
}

/// Steps round a box, the shortest first.
function nearby({ x0, y0, x1, y1 }: Box): Point[] {
  const [w, h] = [(x1 - x0) / 2, (y1 - y0) / 2];
  const steps = [1, 2, 3, 4].flatMap((k) => [[0, k], [0, -k], [k, 0], [-k, 0], [k, k], [-k, k], [k, -k], [-k, -k]].map(([i, j]): Point => [i * w, j * h]));
  return steps.sort((p, q) => Math.hypot(...p) - Math.hypot(...q));
}

const meet = (a: Box, b: Box) => a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1;

function touches(wall: Polygon, { x0, y0, x1, y1 }: Box): boolean {
  const corners: Point[] = [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
  return wall.some((p, i) => {
    const q = wall[(i + 1) % wall.length];
    return (p[0] > x0 && p[0] < x1 && p[1] > y0 && p[1] < y1) || corners.some((c, k) => segmentsCross(p, q, c, corners[(k + 1) % 4]));
  });
}
