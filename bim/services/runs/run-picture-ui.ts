/// Runs in the plan: each part as its outline with the centre line of pipes, in the pen of its system. Where one passes
/// under another it is broken; risers show as circles. Centre lines and ends catch the pointer.

import type { Point } from '../../../base/plane';
import { add, mul, type Vector } from '../../../base/plane-frame';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { SceneArc, SceneSymbol } from '../../plan/scene/scene';
import type { Part } from './layout';
import { removeRuns } from './run-ops';
import type { Run, RunSection } from './run';
import { inHand, isVisible, runColours, type RunHere, type RunsHere } from './runs-here-ui';
import { joins, systemKind } from './systems';
import { nameOfRun } from './store';

/**
 * Both arguments are functions and are asked anew at each call, so the extension holds no state of
 * the plan that could grow old.
 */
export function runPicture(kit: () => DrawKit, runs: RunsHere): DrawExtension {
  const shown = () => runs().filter((here) => isVisible(kit(), here));
  return {
    tools: [],
    scene(scene) {
      const { kb, S } = kit();
      if (S.kind !== 'plan' && S.kind !== 'rcp') return;
      const colours = runColours.now;
      for (const here of shown()) {
        const symbols = symbolsOf(here, kb);
        // The key less kb is the part's id, by which a colour is looked up. The tint goes on
        // copies, because symbolsOf hands out its stored symbols and they would otherwise keep the
        // colour after the colouring ends.
        scene.symbols.push(...(colours ? symbols.map((symbol) => ({ ...symbol, pen: { w: 0, dash: 'solid' as const, ...symbol.pen, color: colours.get(Number(symbol.key) - kb) ?? symbol.pen?.color ?? '' } })) : symbols));
      }
    },
    ownKeys(keys, kb) {
      // Goes over all runs, hidden ones too, so their parts count as owned here even while nothing
      // is drawn for them.
      for (const { run } of runs()) for (const part of run.parts) keys.add(kb + part);
    },
    snapCtx(context) {
      const drawn = inHand.now();
      for (const { layout, map, run } of shown()) {
        // Runs shown through a map offer no snaps, and while a run is being drawn only those that
        // can join it do.
        if (map || (drawn && !joins(drawn, run))) continue;
        for (const { a, b } of layout.legs) {
          const [p, q]: Point[] = [[a[0], a[1]], [b[0], b[1]]];
          context.points.push(p, q);
          // A riser's leg has no length in the plan: it gives its points but no line.
          if (Math.hypot(p[0] - q[0], p[1] - q[1]) > 1) context.lines.push({ a: p, b: q });
        }
      }
    },
    pick(key) {
      const id = key - kit().kb;
      // The key may belong to the run itself or to one of its parts; both lead to the run.
      const found = runs().find(({ run }) => run.id === id || run.parts.includes(id));
      return found ? { kind: 'run', guid: found.run.guid, label: nameOfRun(found.run) } : null;
    },
    // Several picked parts of one run carry the same guid, so the set names that run once.
    remove: (items) => removeRuns([...new Set(items.filter(({ kind }) => kind === 'run').map(({ guid }) => guid))]),
  };
}

/**
 * Keyed by the run record and held weakly, so a picture can go when its record is dropped.
 */
const drawn = new WeakMap<Run, { kb: number; symbols: SceneSymbol[] }>();

/// A run is drawn once; it is another record when it or its parts have changed.
function symbolsOf({ run, layout, map }: RunHere, kb: number): SceneSymbol[] {
  // A mapped picture depends on the map as well as the run, so it is neither taken from the store
  // nor put there.
  const known = map ? undefined : drawn.get(run);
  // Keys contain kb, so symbols made for another base are of no use.
  if (known?.kb === kb) return known.symbols;
  // Besides the two systems named, a run is dashed when every leg lies below zero at both ends; a
  // single end at or above it makes the run solid.
  const pen = { w: 0, dash: run.system === 'vent' || run.system === 'hwr' || layout.legs.every(({ a, b }) => a[2] < 0 && b[2] < 0) ? ('dashed' as const) : ('solid' as const), color: systemKind(run.kind, run.system)?.pen ?? '' };
  // Layout parts and the run's element ids are matched by index, so both lists must keep the same
  // order. A part without an id is left out.
  const symbols = layout.parts.flatMap((part, i): SceneSymbol[] => {
    const id = run.parts[i];
    if (id === undefined) return [];
    const { lines, thin, arcs, poly } = pictureOf(part, layout.sec, map ?? ((p) => p));
    return [{ key: kb + id, lines, thin, arcs, poly, pen }];
  });
  if (!map) drawn.set(run, { kb, symbols });
  return symbols;
}

const STEPS = 12;

/// A part's centre line.
export function centre(part: Part): Vector[] {
  if (part.kind === 'bend') {
    const { center, n, d1, R, th } = part;
    // Thirteen points along the arc: it starts at center − n·R heading along d1, and after a
    // quarter turn is at center + d1·R. Each step of a quarter bend is 7.5 degrees.
    return Array.from({ length: STEPS + 1 }, (_, i) => {
      const a = (th * i) / STEPS;
      return add(center, mul(add(mul(n, -Math.cos(a)), mul(d1, Math.sin(a))), R));
    });
  }
  // Only the straight way through; pictureOf adds the branch.
  if (part.kind === 'tee') return [add(part.at, mul(part.d, -part.m)), add(part.at, mul(part.d, part.m))];
  return [part.a, part.b];
}

/// The two sides of a line with a width, as one closed outline; empty for a line that stands upright.
export function sides(points: readonly Vector[], h0: number, h1 = h0): Point[] {
  // Points that coincide in the plan with the one before are dropped, which leaves a single one of
  // an upright line and would otherwise give a direction of no length.
  const flat = points.filter((p, i) => !i || Math.hypot(p[0] - points[i - 1][0], p[1] - points[i - 1][1]) >= 0.01);
  if (flat.length < 2) return [];
  const far = [0];
  for (let i = 1; i < flat.length; i++) far.push(far[i - 1] + Math.hypot(flat[i][0] - flat[i - 1][0], flat[i][1] - flat[i - 1][1]));
  const both = flat.map((p, i): [Point, Point] => {
    const [a, b] = [flat[Math.max(0, i - 1)], flat[Math.min(flat.length - 1, i + 1)]];
    const long = Math.hypot(b[0] - a[0], b[1] - a[1]) || 1;
    // The half width goes evenly from h0 to h1 by distance: from 100 to 50 over 200 mm, it is 75
    // at 100 mm.
    const h = h0 + ((h1 - h0) * far[i]) / far[far.length - 1];
    const [nx, ny] = [(-(b[1] - a[1]) / long) * h, ((b[0] - a[0]) / long) * h];
    return [[p[0] + nx, p[1] + ny], [p[0] - nx, p[1] - ny]];
  });
  // Left side forwards, then right side backwards. Callers rely on this order to split the outline
  // in two halves.
  return [...both.map(([left]) => left), ...both.map(([, right]) => right).reverse()];
}

interface Picture {
  lines: number[][];
  thin: number[][];
  arcs: SceneArc[];
  poly?: Point[];
}

/**
 * Turns a chain into separate segments of four numbers: (0,0), (1,0), (1,1) becomes 0,0,1,0 and
 * 1,0,1,1.
 */
const path = (points: readonly Point[]): number[] => points.slice(1).flatMap((p, i) => [...points[i], ...p]);

function pictureOf(part: Part, sec: RunSection, map: (p: Point) => Point): Picture {
  const flat = (p: Vector): Point => map([p[0], p[1]]);
  const line = centre(part);
  // The plan shows the height instead of the width when the width direction wd points mostly up: a
  // 300 × 200 duct on its edge has a half width of 100.
  const half = (section: RunSection, wd: Vector) => (section.round || Math.abs(wd[2]) < 0.5 ? section.w : section.h) / 2;
  const wide = half(sec, part.wd);
  const outline = (part.kind === 'reducer' ? sides(line, half(part.from, part.wd), half(part.to, part.wd)) : sides(line, wide)).map(map);
  if (!outline.length) return upright(part, sec, flat);
  const count = outline.length / 2;
  // The right half is reversed back, so that left[i] and right[i] face each other.
  const [left, right] = [outline.slice(0, count), outline.slice(count).reverse()];
  // a flange across each end of a fitting
  const caps = part.kind === 'segment' ? [] : [[...left[0], ...right[0]], [...left[count - 1], ...right[count - 1]]];
  const picture: Picture = { lines: [path(left), path(right), ...caps], thin: sec.kind === 'pipe' || sec.round ? [path(line.map(flat))] : [], arcs: [], poly: outline };
  if (part.kind === 'tee') {
    const { at, bd, mb, branch, bwd } = part;
    // A straight branch gives four points: left start, left end, right end, right start. An
    // upright one gives none and is drawn as a circle.
    const out = sides([at, add(at, mul(bd, mb))], half(branch, bwd)).map(map);
    if (out.length) {
      // The branch's sides begin at the edge of the main pipe, not at its centre: with a half
      // width of 50 and a branch of 200, the first quarter is cut off.
      const from = Math.min(1, wide / mb);
      const cut = (a: Point, b: Point) => [a[0] + (b[0] - a[0]) * from, a[1] + (b[1] - a[1]) * from, ...b];
      picture.lines.push(cut(out[0], out[1]), cut(out[3], out[2]), [...out[1], ...out[2]]);
      if (picture.thin.length) picture.thin.push([...flat(at), ...flat(add(at, mul(bd, mb)))]);
    } else picture.arcs.push({ c: flat(at), r: branch.w / 2, a0: 0, a1: 2 * Math.PI });
  }
  if (part.kind === 'valve') {
    // two triangles that meet in the middle
    const [a, b, c, d] = [left[0], left[count - 1], right[count - 1], right[0]];
    // The sides and caps are replaced; the outline and the centre line stay.
    picture.lines = [[...a, ...c], [...b, ...d], [...a, ...d], [...b, ...c]];
  }
  return picture;
}

/// What stands upright shows its section.
function upright(part: Part, sec: RunSection, flat: (p: Vector) => Point): Picture {
  // Its points coincide in the plan, so the first one will do.
  const [a] = centre(part);
  const c = flat(a);
  if (sec.round) {
    const r = sec.w / 2;
    return { lines: [], thin: [], arcs: [{ c, r, a0: 0, a1: 2 * Math.PI }], poly: Array.from({ length: 12 }, (_, i): Point => [c[0] + r * Math.cos((i * Math.PI) / 6), c[1] + r * Math.sin((i * Math.PI) / 6)]) };
  }
  const d: Vector = [0, 0, 1];
  const x = part.wd;
  // The width direction turned a quarter in the plan: (1,0,0) gives (0,1,0).
  const y: Vector = [-x[1] * d[2], x[0] * d[2], 0];
  // For a 300 × 200 section with wd along x, the corners lie 150 and 100 from the centre. The
  // diagonals are drawn thin.
  const poly = [[1, 1], [-1, 1], [-1, -1], [1, -1]].map(([u, v]) => flat(add(a, add(mul(x, (u * sec.w) / 2), mul(y, (v * sec.h) / 2)))));
  return { lines: [path([...poly, poly[0]])], thin: [path([poly[0], poly[2]]), path([poly[1], poly[3]])], arcs: [], poly };
}

