/// Dimensions along a building's outside, as an office draws them: next to each side its doors and windows, tied to
/// them, then its lengths, and the whole.

import { add, cross, distance, dot, mul, sub, unit, type Point } from '../../../base/plane';
import { cornerOn, planAutoDimensions, type AutoRun } from '../../walls/auto-dimensions';
import type { DimensionRecord } from '../../walls/dimensions';
import { wallChain } from './chains';
import { offsetThrough, type AnnoRef, type AnnoSpec } from './plan-annos';
import type { PlanContext } from './plan-context';
import { withPoint } from './references';

const ON_FACE = 5; // mm
const LEAN = 0.02;

interface SideChain {
  side: string; // south, east …
  spec: AnnoSpec;
}

/// `outlines` run anticlockwise; the chains stand `near` outside them. Sides without openings get none.
export function openingChains(context: PlanContext, outlines: readonly { poly: readonly Point[] }[], common: Pick<AnnoSpec, 'view' | 'level'>, near: number): SideChain[] {
  const open = new Set([...context.openings.values()].map(({ wallGuid }) => wallGuid));
  return outlines.flatMap(({ poly }) =>
    poly.flatMap((a, i): SideChain[] => {
      const b = poly[(i + 1) % poly.length];
      const u = unit(sub(b, a));
      if (!u) return [];
      const out: Point = [u[1], -u[0]];
      const reach = (p: Point) => dot(sub(p, a), u);
      const along = context.wallsHere
        .filter((wall) => {
          const d = wall.bulge ? null : unit(sub(wall.b, wall.a));
          const [s, e] = [reach(wall.a), reach(wall.b)].sort((p, q) => p - q);
          return d && Math.abs(cross(u, d)) < LEAN && Math.abs(Math.abs(dot(sub(wall.a, a), out)) - wall.t / 2) < ON_FACE && e > ON_FACE && s < distance(a, b) - ON_FACE;
        })
        .sort((v, w) => reach(v.a) + reach(v.b) - reach(w.a) - reach(w.b));
      if (!along.some(({ guid }) => open.has(guid))) return [];
      const outside = add(a, mul(out, near));
      const chains = along.map((wall) => wallChain(wall, add(wall.a, mul(out, wall.t)), context, common, { openings: true, overall: false }));
      // walls in line count as one
      const refs = chains.flatMap((chain) => chain.refs!).sort((p, q) => reach(p.c!) - reach(q.c!));
      // where a wall ends at the one round the corner, the chain goes on to the face of that
      const corner = (from: Point, to: Point, at: Point, end: AnnoRef): AnnoRef[] => {
        const found = Math.abs(reach(end.c!) - reach(at)) > ON_FACE ? cornerOn({ a: from, b: to }, at, context.wallsHere) : null;
        const ref = found && withPoint({ k: 'w', ...found.ref }, context);
        return ref?.c && Math.abs(reach(ref.c) - reach(at)) < ON_FACE ? [ref] : [];
      };
      const before = corner(poly[(i + poly.length - 1) % poly.length], a, a, refs[0]);
      const after = corner(b, poly[(i + 2) % poly.length], b, refs.at(-1)!);
      const ends = [before.length ? -1 : 0, after.length ? -1 : refs.length - 1];
      const spec = { ...chains[0], refs: [...before, ...refs.filter(({ k }, n) => k !== 'w' || ends.includes(n)), ...after] };
      const side = Math.abs(u[0]) > Math.abs(u[1]) ? (u[0] > 0 ? 'south' : 'north') : u[1] > 0 ? 'east' : 'west';
      return [{ side, spec: { ...spec, offset: offsetThrough(spec, outside, 1, context) } }];
    }),
  );
}

export interface OutsideRows {
  chains: (AnnoSpec & { guid?: string })[]; // with a GlobalId those that are there and lack an opening
  specs: DimensionRecord[]; // with a GlobalId those that make room for a chain
  known: number; // that are there already
}

/// Sides without openings begin with their lengths. `drawn` are the notes and dimensions of the view.
export function outsideRows(context: PlanContext, run: Omit<AutoRun, 'walls' | 'existing'> & { existing: readonly DimensionRecord[] }, drawn: readonly (AnnoSpec & { guid: string })[] = []): OutsideRows {
  const { outlines, view, level, near, apart, existing } = run;
  const all = openingChains(context, outlines, { view, level }, near);
  const sides = new Set<string | undefined>(all.map(({ side }) => side));
  const rows = [near, near + apart].map((from) => planAutoDimensions({ ...run, walls: context.wallsHere, near: from }));
  const there = drawn.filter(({ kind }) => kind === 'chain');
  const fresh = new Set<string | undefined>(); // sides
  const chains = all.flatMap(({ side, spec }): OutsideRows['chains'] => {
    const known = there.find(({ refs }) => refs!.some((ref) => spec.refs!.some((own) => sameFace(own, ref, context))));
    if (!known) {
      fresh.add(side);
      return [spec];
    }
    const missing = spec.refs!.filter(({ k, open }) => k === 'o' && !known.refs!.some((ref) => ref.open === open));
    return missing.length ? [{ ...known, refs: [...known.refs!.slice(0, -1), ...missing, ...known.refs!.slice(-1)] }] : [];
  });
  const moved = [...fresh].flatMap((side) => {
    const own = existing.filter((each) => each.kind === 'auto' && each.side === side);
    return Math.min(...own.map(({ offset }) => Math.abs(offset))) < near + apart / 2 ? own.map((each) => ({ ...each, offset: each.offset + Math.sign(each.offset) * apart })) : [];
  });
  return { chains, specs: [...moved, ...rows.flatMap(({ specs }, row) => specs.filter(({ side }) => sides.has(side) === (row === 1)))], known: rows[0].known + all.length - chains.length };
}

/// Whether two openings are measured on one face of one wall. The ends of a chain may lie on the walls round the corners.
const sameFace = (a: AnnoRef, b: AnnoRef, { openings }: PlanContext): boolean => {
  const [wall, other] = [a, b].map(({ k, open }) => (k === 'o' ? openings.get(String(open))?.wallGuid : undefined));
  return wall !== undefined && wall === other && a.reference === b.reference;
};
