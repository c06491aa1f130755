/// The built-in proposals of each discipline for its own element of a clash. They are only ideas: the sandbox judges them.

import { boxOf, length, struck, sub } from './geometry';
import { isColumn, isService, isWall, type Limits, ownerOf, takesOpening } from './disciplines';
import type { Action, Box, FixClash, FixElement, Proposal, Title, Vec3 } from './model';

export type Proposer = (clash: FixClash, byId: ReadonlyMap<string, FixElement>, limits: Limits) => Proposal[];

export interface LegHit {
  leg: number;
  from: number; // mm along the leg
  to: number;
  long: number;
  z: number; // middle height
  normal: readonly [number, number]; // to the left in plan
  a: Vec3;
}

/// The legs of a run that go into a box, or nearer to it than the gap.
export function hitLegs({ path = [], section }: FixElement, box: Box, gap: number): LegHit[] {
  const [halfW, halfH] = [(section?.w ?? 0) / 2, (section?.h ?? 0) / 2];
  return path.slice(1).flatMap((b, leg): LegHit[] => {
    const a = path[leg];
    const long = length(sub(b, a));
    if (long < 1) return [];
    // Height is compared for the leg as a whole, the place in plan sample by sample below.
    if (Math.max(a[2], b[2]) + halfH < box[2] - gap || Math.min(a[2], b[2]) - halfH > box[5] + gap) return [];
    // Divided by the length in space, so `s` is mm along the leg on a slope too. On a riser both
    // are 0 and each sample stands at the same place.
    const [dx, dy] = [(b[0] - a[0]) / long, (b[1] - a[1]) / long];
    const wide = Math.max(halfW, halfH);
    // A run along x or y reaches out sideways only, as the walk covers its length. At other angles
    // the larger half is taken both ways, which errs towards a hit.
    const [ex, ey] = Math.abs(dx) > 0.9999 ? [0, halfW] : Math.abs(dy) > 0.9999 ? [halfW, 0] : [wide, wide];
    // A leg of 6000 is sampled every 15 mm, one of 1000 every 5, and from 20000 on it stays at 50.
    // `from` can thus lie up to a step past the true entry.
    const step = Math.min(50, Math.max(5, long / 400));
    const hits: number[] = [];
    for (let s = 0; ; s = Math.min(long, s + step)) {
      const [x, y] = [a[0] + dx * s, a[1] + dy * s];
      if (x + ex >= box[0] - gap && x - ex <= box[3] + gap && y + ey >= box[1] - gap && y - ey <= box[4] + gap) hits.push(s);
      if (s >= long) break;
    }
    return hits.length ? [{ leg, from: hits[0], to: hits.at(-1)!, long, z: (a[2] + b[2]) / 2, normal: [-dy, dx], a }] : [];
  });
}

const WAYS = ['x', 'x', 'y', 'y', 'z', 'z'] as const;

/// The six ways out of a box, each as far as it takes.
function waysOut(own: Box, other: Box, gap: number): Vec3[] {
  return WAYS.map((name, i): Vec3 => {
    const axis = 'xyz'.indexOf(name);
    // Even places leave by the high side, odd ones by the low side. For a pipe from 2470 to 2530
    // in a beam from 2400 to 2700 with a gap of 25, up is 2700 + 25 - 2470 = 255 and down is 2400
    // - 25 - 2530 = -155.
    const by = i % 2 ? other[axis] - gap - own[axis + 3] : other[axis + 3] + gap - own[axis];
    return [0, 1, 2].map((each) => (each === axis ? Math.round(by) : 0)) as unknown as Vec3;
  });
}

const said = (key: string, element: FixElement, vars: Record<string, unknown> = {}): Title => ({ key: `clashfix.p.${key}`, vars: { name: element.name ?? element.id, ...vars } });

function forRun(run: FixElement, other: FixElement, { gap }: Limits): { title: Title; action: Action }[] {
  // Only the struck blocks count, so a long neighbour with bends isn't dodged as a whole; its full
  // box serves when no block is hit.
  const box = struck(run, other) ?? boxOf(other);
  if (!box) return [];
  const found: { title: Title; action: Action }[] = [];
  const half = (run.section?.h ?? 0) / 2;
  for (const { leg, from, to, z } of hitLegs(run, box, gap)) {
    // Rounded away from the other body, so that rounding doesn't eat into the gap.
    for (const dz of [Math.ceil(box[5] + gap + half - z), Math.floor(box[2] - gap - half - z)]) {
      found.push({ title: said(dz > 0 ? 'over' : 'under', run, { other: other.name ?? other.id, len: Math.abs(dz) }), action: { op: 'crossover', element: run.id, leg, from, to, dz } });
    }
  }
  const own = struck(other, run) ?? boxOf(run);
  if (own) for (const by of waysOut(own, box, gap)) found.push({ title: said(by[2] > 0 ? 'raise' : by[2] < 0 ? 'lower' : 'shift', run, { len: length(by) }), action: { op: 'shift', element: run.id, by } });
  const { section } = run;
  if (own && section && !section.round) {
    // flatter, as far as the two stand in each other
    const deep = Math.min(own[5] - box[2], box[5] - own[2]) + gap;
    // The section shrinks about its middle, so each side gives only half: hence twice `deep`. A
    // duct of 400 x 300 that stands 40 deep with a gap of 25 gets h = 300 - 130 = 170 and, to keep
    // its area, w = 710. An h of 0 or less is dropped below.
    const h = Math.floor((section.h - 2 * deep) / 10) * 10;
    const w = Math.ceil((section.w * section.h) / h / 10) * 10;
    if (h > 0) found.push({ title: said('resize', run, { w, h }), action: { op: 'resize', element: run.id, w, h } });
  }
  return found;
}

function forSolid(solid: FixElement, other: FixElement, { gap }: Limits): { title: Title; action: Action }[] {
  // Where an opening will do, it is the sole idea; moving the host isn't proposed as well.
  if (takesOpening(solid) && isService(other)) return [{ title: said('opening', solid, { other: other.name ?? other.id }), action: { op: 'opening', element: solid.id, around: other.id, gap } }];
  const [own, box] = [boxOf(solid), struck(solid, other) ?? boxOf(other)];
  if (!own || !box) return [];
  const op = isColumn(solid) ? 'move_column' : isWall(solid) ? 'move_wall' : 'shift';
  // Walls and columns are moved sideways only; anything else may also go up or down.
  const ways = waysOut(own, box, gap).filter((by) => op === 'shift' || !by[2]);
  return ways.map((by) => ({ title: said(by[2] > 0 ? 'raise' : by[2] < 0 ? 'lower' : 'shift', solid, { len: length(by) }), action: { op, element: solid.id, by } }));
}

export const ruleProposer = (discipline: string): Proposer => (clash, byId, limits) => {
  const [a, b] = [byId.get(clash.a), byId.get(clash.b)];
  if (!a || !b) return [];
  // Tried both ways round, because a discipline that owns both elements proposes changes to each.
  return [[a, b], [b, a]].flatMap(([own, other]) => {
    if (ownerOf(own) !== discipline) return [];
    const ideas = own.path ? forRun(own, other, limits) : forSolid(own, other, limits);
    return ideas.map(({ title, action }): Proposal => ({ clash: clash.id, discipline, title, actions: [action] }));
  });
};
