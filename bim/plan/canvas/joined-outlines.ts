/// One outline round each group of cut parts that touch, for hands that draw over what is filled. A group whose parts
/// are the same records as before keeps its outline.

import { BoxGrid } from '../../../base/box-grid';
import type { Point } from '../../../base/plane';
import type { SceneHand, SceneLines, SceneWall } from '../scene/scene';
import { boxOfNumbers, PathLayer, tracePolygon } from './paths';

type Part = SceneWall | SceneLines;

interface Group {
  parts: readonly Part[];
  loops: Point[][];
}

/**
 * Works in three steps: touching() sorts the parts into groups, the outline function from the
 * constructor turns the polygons of a new or changed group into loops, and the layer gets the
 * loops of every group.
 */
export class JoinedOutlines {
  readonly layer = new PathLayer((loop: readonly Point[]) => ({ box: boxOfNumbers(loop.flat()), trace: (path, ox, oy) => tracePolygon(path, loop, ox, oy) }));
  private groups = new Map<Part, Group>(); // by their first part
  /**
   * Compared by identity, so a layer counts as changed as soon as it holds another array.
   */
  private made: readonly (readonly object[])[] = [];

  constructor(private readonly outline: SceneHand['outline']) {}

  /// Follows the records of some layers, and pauses after each new outline.
  *follow(layers: readonly PathLayer[]): Generator<void> {
    if (layers.every(({ records }, i) => records === this.made[i])) return;
    const records = layers.map((layer) => layer.records);
    const groups = new Map<Part, Group>();
    for (const parts of touching(records.flat() as Part[])) {
      // touching() keeps the order of the records, so an unchanged group still has the same first
      // part to be found by.
      const kept = this.groups.get(parts[0]);
      const same = kept?.parts.length === parts.length && kept.parts.every((part, i) => part === parts[i]);
      groups.set(parts[0], same ? kept : { parts, loops: this.outline(parts.flatMap(polygonsOf)) });
      if (!same) yield;
    }
    // Replaced after the last pause, so a run that is dropped halfway leaves the old outlines in
    // place.
    this.groups = groups;
    this.made = records;
    this.layer.set([...groups.values()].flatMap(({ loops }) => loops));
  }
}

const polygonsOf = (part: Part): readonly (readonly Point[])[] => ('pieces' in part ? part.pieces : (part.loops ?? []).map(pointsOf));
/**
 * The last pair is left out: ten numbers give four points.
 */
const pointsOf = (loop: readonly number[]): Point[] => Array.from({ length: loop.length / 2 - 1 }, (_, i) => [loop[i * 2], loop[i * 2 + 1]]);

/**
 * A record keeps its first box, so its geometry must not change in place.
 */
const boxes = new WeakMap<Part, ReturnType<typeof boxOfNumbers>>();
function boxOfPart(part: Part) {
  let box = boxes.get(part);
  if (!box) boxes.set(part, (box = boxOfNumbers(...('pieces' in part ? part.pieces.map((piece) => piece.flat()) : (part.loops ?? [])))));
  return box;
}

/// Parts whose boxes touch, directly or through others.
function touching(all: readonly Part[]): Part[][] {
  const parts = all.filter((part) => boxOfPart(part).x0 < Infinity);
  const sides = parts.map(boxOfPart);
  const parent = parts.map((_, i) => i);
  const rootOf = (i: number): number => {
    // Halves the way while climbing: with parents 3→2→1→0, a call for 3 sets its parent to 1 and
    // ends at 0.
    while (parent[i] !== i) i = parent[i] = parent[parent[i]];
    return i;
  };
  const grid = new BoxGrid(Float64Array.from(sides.flatMap(({ x0, y0, x1, y1 }) => [x0, y0, x1, y1])));
  sides.forEach(({ x0, y0, x1, y1 }, i) => grid.near(x0, y0, x1, y1, (other) => {
    const [r, s] = [rootOf(i), rootOf(other)];
    // The smaller index becomes the root, so a root is the first part of its group.
    parent[Math.max(r, s)] = Math.min(r, s);
  }));
  const groups = new Map<number, Part[]>();
  parts.forEach((part, i) => {
    const root = rootOf(i);
    const group = groups.get(root);
    if (group) group.push(part);
    else groups.set(root, [part]);
  });
  return [...groups.values()];
}
