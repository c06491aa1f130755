/// How the doors of any file open: the cut of a closed door becomes its frame with the leaves standing open and
/// the arcs that they swing through. A door's own axes tell the sides: x runs along it, and it opens towards y.

import { ringOf, type Point } from '../../../base/plane';
import { apply, invert, mul, type Matrix } from '../../ifc/geometry/math';
import { scaleT, type ModelWriter } from '../../write/writer';
import type { ElementCut } from '../cut/storey-cut';
import type { SceneArc, SceneSymbol } from './scene';

export interface Swing {
  place: Matrix; // the door's axes in the world, mm
  hinges: 'left' | 'right' | 'both';
  bothWays: boolean;
}

/// How a door swings, or null for one that slides, folds or does not say.
export function readSwing(w: ModelWriter, id: number): Swing | null {
  const { read } = w;
  const type = w.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatedObjects').map((relation) => read.r(relation, 'RelatingType')).find((each) => each !== undefined);
  const own = read.enm(read.a(id, 'OperationType'));
  const stated = own && own !== 'NOTDEFINED' ? own : type === undefined ? undefined : read.enm(read.a(type, 'OperationType'));
  const operation = /^(SINGLE_SWING|DOUBLE_SWING)_(LEFT|RIGHT)$|^DOUBLE_DOOR_(SINGLE|DOUBLE)_SWING/.exec(stated ?? '');
  if (!operation) return null;
  return {
    place: scaleT(read.placement(read.r(id, 'ObjectPlacement')), w.unitMm),
    hinges: operation[2] ? (operation[2] === 'LEFT' ? 'left' : 'right') : 'both',
    bothWays: operation[1] === 'DOUBLE_SWING' || operation[3] === 'DOUBLE',
  };
}

interface Span {
  loop: Point[]; // in the door's axes
  x0: number;
  x1: number;
  y0: number;
  y1: number;
}

/// The door's symbol, or null when its cut shows no leaf. `storey` is the storey's place in the world.
export function swingSymbol(door: ElementCut, { place, hinges, bothWays }: Swing, storey: Matrix, guid: string): SceneSymbol | null {
  const toPlan = invert(storey) && mul(invert(storey)!, place);
  const toDoor = toPlan && invert(toPlan);
  if (!toPlan || !toDoor || !door.loops.length) return null;
  const spans = door.loops.map((loop): Span => {
    const points = Array.from({ length: loop.length / 2 - 1 }, (_, i) => apply(toDoor, loop[2 * i], loop[2 * i + 1], 0).slice(0, 2) as Point);
    const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
    return { loop: points, x0: Math.min(...xs), x1: Math.max(...xs), y0: Math.min(...ys), y1: Math.max(...ys) };
  });
  const [from, to] = [Math.min(...spans.map(({ x0 }) => x0)), Math.max(...spans.map(({ x1 }) => x1))];
  const isLeaf = ({ x0, x1 }: Span) => x1 - x0 > (to - from) * (hinges === 'both' ? 0.25 : 0.5);
  const leaves = spans.filter(isLeaf);
  if (!leaves.length) return null;

  const at = (x: number, y: number): Point => apply(toPlan, x, y, 0).slice(0, 2) as Point;
  const lines: number[][] = spans.filter((span) => !isLeaf(span)).map(({ loop }) => ringOf(loop.map(([x, y]) => at(x, y))));
  const arcs: SceneArc[] = [];
  const swings: ['left' | 'right', number, number][] = []; // hinge side, hinge, width
  const [x0, x1] = [Math.min(...leaves.map((leaf) => leaf.x0)), Math.max(...leaves.map((leaf) => leaf.x1))];
  if (hinges === 'both') swings.push(['left', x0, (x1 - x0) / 2], ['right', x1, (x1 - x0) / 2]);
  else swings.push([hinges, hinges === 'left' ? x0 : x1, x1 - x0]);
  const thick = Math.min(...leaves.map((leaf) => leaf.y1 - leaf.y0));
  const face = Math.max(...leaves.map((leaf) => leaf.y1));
  const back = Math.min(...leaves.map((leaf) => leaf.y0));
  for (const [side, x, width] of swings) {
    const inwards = side === 'left' ? 1 : -1;
    const leaf: [number, number][] = [[x, face], [x, face + width], [x + inwards * thick, face + width], [x + inwards * thick, face]];
    lines.push(ringOf(leaf.map(([px, py]) => at(px, py))));
    for (const way of bothWays ? [1, -1] : [1]) arcs.push(arcBetween(at(x, way > 0 ? face : back), at(x + inwards * width, way > 0 ? face : back), at(x, way > 0 ? face + width : back - width)));
  }
  const all = spans.flatMap(({ loop }) => loop);
  const ys = all.map(([, y]) => y);
  const poly = [at(from, Math.min(...ys)), at(to, Math.min(...ys)), at(to, Math.max(...ys)), at(from, Math.max(...ys))];
  return { key: door.key, guid, opening: 'door', lines, arcs, poly };
}

/// The quarter circle round c between two points, whichever way round it is the short one.
function arcBetween(c: Point, p: Point, q: Point): SceneArc {
  const [a, b] = [p, q].map(([x, y]) => Math.atan2(y - c[1], x - c[0]));
  const turn = ((b - a) % (2 * Math.PI) + 2 * Math.PI) % (2 * Math.PI);
  const [a0, a1] = turn < Math.PI ? [a, a + turn] : [b, b + 2 * Math.PI - turn];
  return { c, r: Math.hypot(p[0] - c[0], p[1] - c[1]), a0, a1 };
}
