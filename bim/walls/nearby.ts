/// What is worked out from the walls of a storey where each wall's answer hangs on the walls near it: outlines and
/// meetings. After an edit only the walls around it are asked again; the others keep their answers. Drawings are
/// recognised by what the walls look like, so nobody has to say what changed, and the answer is always the one that
/// the whole storey would give.

import { arcPoints } from '../../base/arcs';
import { boxOf } from '../../base/plane';
import type { WallJoin, WallPlan } from './wall';

export interface NearWall extends WallPlan {
  key: string;
  off?: { a?: boolean; b?: boolean } | null;
  fixed?: boolean;
  stands?: unknown;
  low?: number;
  high?: number;
  joins?: readonly Pick<WallJoin, 'other' | 'pos' | 'otherPos' | 'kind' | 'style' | 'through'>[];
  baseOffset?: number;
}

interface Drawing<V> {
  list: readonly NearWall[];
  places: ReadonlyMap<string, number>; // in the list, by key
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
    const old = this.drawings.find((drawing) => isAlike(drawing, list));
    const sameKeys = old?.list.length === list.length && list.every(({ key }, i) => key === old.list[i].key);
    const places = sameKeys ? old.places : new Map(list.map(({ key }, i) => [key, i]));
    if (places.size < list.length) return this.work(list);
    const boxes = boxesOf(list, old);
    const answers = (old && this.followed(list, places, boxes, old)) ?? this.work(list);
    this.drawings = [{ list, places, boxes, answers }, ...this.drawings.filter((drawing) => drawing !== old)].slice(0, DRAWINGS);
    return new Map(answers);
  }

  /// The answers of a drawing that changed in a few places, or null when too much of it did.
  private followed(list: readonly W[], places: ReadonlyMap<string, number>, boxes: Float64Array, old: Drawing<V>): ReadonlyMap<string, V> | null {
    const touched = new Set<number>();
    const left: number[] = []; // places in the old drawing that something left
    let last = -1;
    for (let i = 0; i < list.length; i++) {
      const was = places === old.places ? i : old.places.get(list[i].key);
      if (was !== undefined) {
        // of walls that are alike in all else, the earlier one comes first
        if (was < last) return null;
        last = was;
        if (looksSame(old.list[was], list[i])) continue;
        left.push(was);
      }
      touched.add(i);
    }
    if (places !== old.places) old.list.forEach(({ key }, i) => places.has(key) || left.push(i));
    if (!touched.size && !left.length) return old.answers;
    if (touched.size + left.length > list.length / 8) return null;

    // a few walls are asked for their neighbours, for which looking through all boxes is quicker than sorting them
    const near = (of: Float64Array, k: number): number[] => {
      const [x0, y0, x1, y1] = [of[k * 4], of[k * 4 + 1], of[k * 4 + 2], of[k * 4 + 3]];
      const found: number[] = [];
      for (let i = 0, at = 0; i < list.length; i++, at += 4) {
        if (boxes[at] <= x1 && boxes[at + 2] >= x0 && boxes[at + 1] <= y1 && boxes[at + 3] >= y0) found.push(i);
      }
      return found;
    };
    const neighbours = new Map<number, number[]>();
    const wider = (from: ReadonlySet<number>): Set<number> => {
      const to = new Set(from);
      for (const i of from) {
        let around = neighbours.get(i);
        if (!around) neighbours.set(i, (around = near(boxes, i)));
        for (const each of around) to.add(each);
      }
      return to;
    };
    let inner = wider(touched);
    for (const was of left) for (const i of near(old.boxes, was)) inner.add(i);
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
        const changed = new Map([...inner].flatMap((i) => (keeps(i) ? [] : [[list[i].key, answers.get(list[i].key)] as const])));
        const whole = new Map<string, V>();
        for (const { key } of list) {
          const answer = changed.has(key) ? changed.get(key) : old.answers.get(key);
          if (answer !== undefined) whole.set(key, answer);
        }
        return whole;
      }
      inner = ring;
    }
  }
}

/// Whether a drawing holds most of some walls, told from a few of them.
function isAlike<V>({ places, list: before }: Drawing<V>, list: readonly NearWall[]): boolean {
  const few = Array.from({ length: 16 }, (_, i) => list[Math.floor(((i + 0.5) * list.length) / 16)]);
  const found = few.filter((wall) => {
    const was = before[places.get(wall.key) ?? -1];
    return was && !was.fixed === !wall.fixed;
  });
  return found.length >= 12 && Math.abs(before.length - list.length) < list.length / 4;
}

function looksSame(v: NearWall, w: NearWall): boolean {
  return v === w || (
    v.a[0] === w.a[0] && v.a[1] === w.a[1] && v.b[0] === w.b[0] && v.b[1] === w.b[1] &&
    (v.bulge ?? 0) === (w.bulge ?? 0) && v.t === w.t && v.ts === w.ts && v.te === w.te && v.fix === w.fix &&
    !v.fixed === !w.fixed && v.stands === w.stands && v.low === w.low && v.high === w.high && !v.off?.a === !w.off?.a && !v.off?.b === !w.off?.b && v.baseOffset === w.baseOffset &&
    (v.joins === w.joins || choices(v) === choices(w))
  );
}

/// The joins at which a person chose something; the others follow from where the walls stand.
const choices = ({ joins = [] }: NearWall): string =>
  joins.flatMap(({ other, pos, otherPos, kind, style, through }) => (through || style !== 'mitre' ? `${other} ${pos} ${otherPos} ${kind} ${style} ${through}` : [])).join();

function boxesOf<V>(list: readonly NearWall[], old: Drawing<V> | undefined): Float64Array {
  const boxes = new Float64Array(list.length * 4);
  list.forEach((wall, i) => {
    if (old?.list[i] === wall) {
      for (let k = i * 4; k < i * 4 + 4; k++) boxes[k] = old.boxes[k];
      return;
    }
    const { a, b, bulge, t, ts = 0, te = 0 } = wall;
    const { x0, y0, x1, y1 } = boxOf(bulge ? [a, b, ...arcPoints(a, b, bulge, Math.PI / 12)] : [a, b]);
    // an arc stands off the chords between its points by less than a hundredth of its size
    const reach = (REACH * Math.max(t, ts, te)) / 2 + 2 + (bulge ? (x1 - x0 + y1 - y0) / 100 : 0);
    boxes.set([x0 - reach, y0 - reach, x1 + reach, y1 + reach], i * 4);
  });
  return boxes;
}
