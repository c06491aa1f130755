/// Dimensions along a building's outside, as an office draws them: next to each side its doors and windows, tied to
/// them, then its lengths, and the whole.

import { add, cross, distance, dot, mul, sub, unit, type Point } from '../../../base/plane';
import { cornerOn, planAutoDimensions, type AutoRun } from '../../walls/auto-dimensions';
import type { DimensionRecord } from '../../walls/dimensions';
import type { Wall } from '../../walls/wall';
import { wallChain } from './chains';
import { offsetThrough, type AnnoRef, type AnnoSpec } from './plan-annos';
import type { PlanContext } from './plan-context';
import { withPoint } from './references';

const ON_FACE = 5; // mm
const LEAN = 0.02;
const BEHIND = 300; // mm that glass may stand from the line of the wall
const MEETS = 150; // mm between the ends of a wall and of the glass beside it

interface SideChain {
  side: string; // south, east …
  spec: AnnoSpec;
}

/// `outlines` run anticlockwise; the chains stand `near` outside them. Sides get one for their openings, and where wall and
/// glass take turns; those in `bare` get one in any case, with their whole length.
export function openingChains(context: PlanContext, outlines: readonly { poly: readonly Point[] }[], common: Pick<AnnoSpec, 'view' | 'level'>, near: number, bare: (side: string) => boolean = () => false): SideChain[] {
  const open = new Set([...context.openings.values()].map(({ wallGuid }) => wallGuid));
  const all = [...context.wallsHere, ...context.glass];
  return outlines.flatMap(({ poly }) =>
    poly.flatMap((a, i): SideChain[] => {
      const b = poly[(i + 1) % poly.length];
      const u = unit(sub(b, a));
      if (!u) return [];
      const out: Point = [u[1], -u[0]];
      const reach = (p: Point) => dot(sub(p, a), u);
      const inLine = (walls: readonly Wall[], slack: number) =>
        walls
          .filter((wall) => {
            const d = wall.bulge ? null : unit(sub(wall.b, wall.a));
            const [s, e] = [reach(wall.a), reach(wall.b)].sort((p, q) => p - q);
            return d && Math.abs(cross(u, d)) < LEAN && Math.abs(Math.abs(dot(sub(wall.a, a), out)) - wall.t / 2) < slack && e > ON_FACE && s < distance(a, b) - ON_FACE;
          })
          .sort((v, w) => reach(v.a) + reach(v.b) - reach(w.a) - reach(w.b));
      const side = Math.abs(u[0]) > Math.abs(u[1]) ? (u[0] > 0 ? 'south' : 'north') : u[1] > 0 ? 'east' : 'west';
      const [along, glass] = [inLine(context.wallsHere, ON_FACE), inLine(context.glass, BEHIND)];
      if (!along.some(({ guid }) => open.has(guid)) && !(along.length && glass.length) && !(along.length + glass.length && bare(side))) return [];
      const outside = add(a, mul(out, near));
      const ofWalls = along.flatMap((wall) => wallChain(wall, add(wall.a, mul(out, wall.t)), context, common, { openings: true, overall: false }).refs!);
      // the wall may go on behind a lower part of the building, with doors that lead into it
      const outdoors = ({ k, c }: AnnoRef) => k !== 'o' || (reach(c!) > -ON_FACE && reach(c!) < distance(a, b) + ON_FACE);
      if (!glass.length && !bare(side) && !ofWalls.some((ref) => ref.k === 'o' && outdoors(ref))) return [];
      const panes = glass.flatMap(({ guid }) => [0, 1].map((station) => withPoint({ k: 'w', wall: guid, reference: 'exterior', station }, context)));
      const meets = (ref: AnnoRef, others: readonly AnnoRef[]) => others.some((other) => Math.abs(reach(other.c!) - reach(ref.c!)) < MEETS);
      // walls in line count as one, as far as no glass parts them
      const refs = [...ofWalls.filter(outdoors), ...panes.filter((ref) => !meets(ref, ofWalls))].sort((p, q) => reach(p.c!) - reach(q.c!));
      // where a wall ends at the one round the corner, the chain goes on to the face of that
      const corner = (from: Point, to: Point, at: Point, end: AnnoRef): AnnoRef[] => {
        const found = Math.abs(reach(end.c!) - reach(at)) > ON_FACE ? cornerOn({ a: from, b: to }, at, all) : null;
        const ref = found && withPoint({ k: 'w', ...found.ref }, context);
        return ref?.c && Math.abs(reach(ref.c) - reach(at)) < ON_FACE ? [ref] : [];
      };
      const before = corner(poly[(i + poly.length - 1) % poly.length], a, a, refs[0]);
      const after = corner(b, poly[(i + 2) % poly.length], b, refs.at(-1)!);
      const ends = [before.length ? -1 : 0, after.length ? -1 : refs.length - 1];
      const inner = refs.filter((ref, n) => ref.k !== 'w' || ends.includes(n) || (n > 0 && n < refs.length - 1 && meets(ref, panes)));
      const measured = [...before, ...inner, ...after];
      const axis = axisOf(u, measured.some(({ wall }) => context.glass.some(({ guid }) => guid === wall)) || glass.length > 0);
      const spec: AnnoSpec = { kind: 'chain', ...common, refs: measured, axis, offset: 0, overall: bare(side) };
      return [{ side, spec: { ...spec, offset: offsetThrough(spec, outside, 1, context) } }];
    }),
  );
}

/// Glass stands before or behind the face of the wall beside it, so its chain goes by the side and not from point to point.
const axisOf = (u: Point, glazed: boolean): string => (glazed && Math.abs(u[1]) < LEAN ? 'x' : glazed && Math.abs(u[0]) < LEAN ? 'y' : 'aligned');

export interface OutsideRows {
  chains: (AnnoSpec & { guid?: string })[]; // with a GlobalId those that are there and lack an opening
  specs: DimensionRecord[]; // with a GlobalId those that make room for a chain
  known: number; // that are there already
}

/// Sides without openings begin with their lengths. `drawn` are the notes and dimensions of the view.
export function outsideRows(context: PlanContext, run: Omit<AutoRun, 'walls' | 'existing'> & { existing: readonly DimensionRecord[] }, drawn: readonly (AnnoSpec & { guid: string })[] = []): OutsideRows {
  const { outlines, view, level, near, apart, existing } = run;
  const rows = [near, near + apart].map((from) => planAutoDimensions({ ...run, walls: context.wallsHere, near: from }));
  // lengths are tied to walls: a side that ends in glass has none
  const measured = new Set([...existing, ...rows[0].specs].map(({ side }) => side as string | undefined));
  const all = openingChains(context, outlines, { view, level }, near, (side) => !measured.has(side));
  const sides = new Set<string | undefined>(all.map(({ side }) => side));
  const there = drawn.filter(({ kind }) => kind === 'chain');
  const fresh = new Set<string | undefined>(); // sides
  const chains = all.flatMap(({ side, spec }): OutsideRows['chains'] => {
    const known = there.find(({ refs }) => refs!.some((ref) => spec.refs!.some((own) => sameFace(own, ref, context))) || spec.refs!.every((own) => own.k === 'w' && refs!.some((ref) => ref.wall === own.wall && ref.station === own.station)));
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
