/// What is worked out from the walls of a storey where each wall's answer hangs on the walls near it: outlines and
/// meetings. After an edit only the walls around it are asked again; the others keep their answers. Drawings are
/// recognised by what the walls look like, so nobody has to say what changed, and the answer is always the one that
/// the whole storey would give.

import { arcPoints } from '../../base/arcs';
import { BoxGrid } from '../../base/box-grid';
import { boxOf } from '../../base/plane';
import type { WallJoin, WallPlan } from './wall';

export interface NearWall extends WallPlan {
  key: string;
  off?: { a?: boolean; b?: boolean } | null;
  fixed?: boolean;
  joins?: readonly Pick<WallJoin, 'other' | 'pos' | 'otherPos' | 'kind' | 'style' | 'through'>[];
  baseOffset?: number;
}

type Box = readonly [x0: number, y0: number, x1: number, y1: number];

interface Drawing<V> {
  walls: ReadonlyMap<string, { wall: NearWall; at: number }>;
  boxes: Float64Array;
  answers: ReadonlyMap<string, V>;
}

/// Shorter lists are quicker to work out than to compare.
const FEW = 60;
/// The storeys that people go back and forth between, as the rooms, the picture and the bodies each see them.
const DRAWINGS = 8;
/// Walls this many times their thickness apart never touch: no corner reaches farther than its tip.
const REACH = 6;

export class NearbyAnswers<W extends NearWall, V> {
  private drawings: Drawing<V>[] = []; // the one that was asked for last comes first

  constructor(
    private readonly work: (walls: readonly W[]) => Map<string, V>,
    private readonly same: (one: V, other: V) => boolean,
  ) {}

  of(list: readonly W[]): Map<string, V> {
    if (list.length < FEW) return this.work(list);
    const walls = new Map(list.map((wall, at) => [wall.key, { wall, at }]));
    if (walls.size < list.length) return this.work(list);
    const boxes = boxesOf(list);
    const old = this.drawings.find((drawing) => isAlike(drawing, list));
    const answers = (old && this.followed(list, boxes, old)) ?? this.work(list);
    this.drawings = [{ walls, boxes, answers }, ...this.drawings.filter((drawing) => drawing !== old)].slice(0, DRAWINGS);
    return new Map(answers);
  }

  /// The answers of a drawing that changed in a few places, or null when too much of it did.
  private followed(list: readonly W[], boxes: Float64Array, old: Drawing<V>): Map<string, V> | null {
    const core = new Set<number>();
    const places: Box[] = [];
    let [known, last] = [0, -1];
    for (const [i, wall] of list.entries()) {
      const was = old.walls.get(wall.key);
      if (was) {
        // of walls that are alike in all else, the earlier one comes first
        if (was.at < last) return null;
        last = was.at;
        known++;
        if (looksSame(was.wall, wall)) continue;
        places.push(boxAt(old.boxes, was.at));
      }
      core.add(i);
      places.push(boxAt(boxes, i));
    }
    if (known < old.walls.size) {
      const now = new Set(list.map(({ key }) => key));
      for (const [key, { at }] of old.walls) if (!now.has(key)) places.push(boxAt(old.boxes, at));
    }
    if (!places.length) return new Map(old.answers);
    if (places.length > list.length / 4) return null;

    const grid = new BoxGrid(boxes);
    const near = (around: Iterable<Box>, to: Set<number>) => {
      for (const [x0, y0, x1, y1] of around) grid.near(x0, y0, x1, y1, (i) => to.add(i));
      return to;
    };
    const wider = (from: ReadonlySet<number>) => near([...from].map((i) => boxAt(boxes, i)), new Set(from));
    let inner = near(places, core);
    // a corner that comes out otherwise may change the next one: go on until the walls around keep their answers
    for (;;) {
      const ring = wider(inner);
      const all = wider(wider(ring));
      if (all.size > list.length / 2) return null;
      const answers = this.work([...all].sort((i, j) => i - j).map((i) => list[i]));
      const keeps = (i: number) => {
        const [is, was] = [answers.get(list[i].key), old.answers.get(list[i].key)];
        return is === undefined || was === undefined ? is === was : this.same(is, was);
      };
      if ([...ring].every((i) => inner.has(i) || keeps(i))) {
        return new Map(list.flatMap(({ key }, i): [string, V][] => {
          const answer = (inner.has(i) && !keeps(i) ? answers : old.answers).get(key);
          return answer === undefined ? [] : [[key, answer]];
        }));
      }
      inner = ring;
    }
  }
}

/// Whether a drawing holds most of some walls, told from a few of them.
function isAlike<V>({ walls }: Drawing<V>, list: readonly NearWall[]): boolean {
  const few = Array.from({ length: 16 }, (_, i) => list[Math.floor(((i + 0.5) * list.length) / 16)]);
  const found = few.filter((wall) => {
    const was = walls.get(wall.key)?.wall;
    return was && !was.fixed === !wall.fixed;
  });
  return found.length >= 12 && Math.abs(walls.size - list.length) < list.length / 4;
}

function looksSame(v: NearWall, w: NearWall): boolean {
  return v === w || (
    v.a[0] === w.a[0] && v.a[1] === w.a[1] && v.b[0] === w.b[0] && v.b[1] === w.b[1] &&
    (v.bulge ?? 0) === (w.bulge ?? 0) && v.t === w.t && v.ts === w.ts && v.te === w.te && v.fix === w.fix &&
    !v.fixed === !w.fixed && !v.off?.a === !w.off?.a && !v.off?.b === !w.off?.b && v.baseOffset === w.baseOffset &&
    (v.joins === w.joins || choices(v) === choices(w))
  );
}

/// The joins at which a person chose something; the others follow from where the walls stand.
const choices = ({ joins = [] }: NearWall): string =>
  joins.flatMap(({ other, pos, otherPos, kind, style, through }) => (through || style !== 'mitre' ? `${other} ${pos} ${otherPos} ${kind} ${style} ${through}` : [])).join();

const boxAt = (boxes: Float64Array, i: number): Box => [boxes[i * 4], boxes[i * 4 + 1], boxes[i * 4 + 2], boxes[i * 4 + 3]];

function boxesOf(list: readonly NearWall[]): Float64Array {
  const boxes = new Float64Array(list.length * 4);
  list.forEach(({ a, b, bulge, t, ts = 0, te = 0 }, i) => {
    const { x0, y0, x1, y1 } = boxOf(bulge ? [a, b, ...arcPoints(a, b, bulge, Math.PI / 12)] : [a, b]);
    // an arc stands off the chords between its points by less than a hundredth of its size
    const reach = (REACH * Math.max(t, ts, te)) / 2 + 2 + (bulge ? (x1 - x0 + y1 - y0) / 100 : 0);
    boxes.set([x0 - reach, y0 - reach, x1 + reach, y1 + reach], i * 4);
  });
  return boxes;
}
