/// Framing of one panel: joists between rims, studs between plates with doors and windows, rafters up to a ridge.

import { boxOf, type Point } from '../../../base/plane';
import { clipLine } from '../../floors/line-clip';
import { spaced, startPanel, type Panel, type PanelSettings } from './panel';

export interface FloorPanelSpec extends PanelSettings {
  kind: 'floor';
  width: number; // across the joists
  span: number; // along them
  rim: boolean;
  blocking: boolean;
}

export interface PanelOpening {
  x: number; // of its left side
  sill: number; // above the panel's foot
  width: number;
  height: number;
}

export interface WallPanelSpec extends PanelSettings {
  kind: 'wall';
  width: number;
  height: number;
  openings: readonly PanelOpening[];
  header?: (width: number) => number; // how high one is over an opening; as deep as the panel where it isn't told
}

export interface RoofPanelSpec extends PanelSettings {
  kind: 'roof';
  outline: readonly Point[]; // in the slope's plane, the eaves along y = 0
}

export type PanelSpec = FloorPanelSpec | WallPanelSpec | RoofPanelSpec;

export const FLOOR_DEFAULTS: FloorPanelSpec = { kind: 'floor', material: 'timber', size: '45×220', spacing: 400, width: 2400, span: 4000, rim: true, blocking: true };
const LEAST = 1; // mm, of a gap that gets a piece

export const floorPanel = (given: Partial<FloorPanelSpec>): Panel => {
  const spec = { ...FLOOR_DEFAULTS, ...given };
  return startPanel(spec, ({ face }, add) => {
    const { width, span, rim, blocking } = spec;
    const edge = rim ? face : 0;
    const joists = spaced(width, spec.spacing, face);
    for (const x of joists) add('joist', x, edge, face, span - 2 * edge);
    if (rim) for (const y of [0, span - face]) add('rim', 0, y, width, face);
    if (blocking) {
      for (const [i, x] of joists.slice(1).entries()) {
        const from = joists[i] + face;
        if (x - from > LEAST) add('blocking', from, span / 2 - face / 2, x - from, face);
      }
    }
    return { width, height: span };
  });
};

/// Studs between one plate below and two above. A king and a jack stand on each side of an opening, with a header on
/// the jacks, a sill below a window, and short studs over and under it.
export const wallPanel = (spec: WallPanelSpec): Panel =>
  startPanel(spec, ({ face, depth }, add) => {
    const { width, height, openings } = spec;
    const under = height - 2 * face; // side of the upper plates
    for (const y of [0, under, height - face]) add('plate', 0, y, width, face);
    const places = spaced(width, spec.spacing, face);
    const frames = openings.map(({ x, sill, width: w, height: h }) => ({ from: Math.max(0, x), to: Math.min(width, x + w), foot: Math.max(face, sill), head: Math.min(under, sill + h) }));
    const taken = frames.flatMap(({ from, to }): [number, number][] => [[from - 2 * face, to + 2 * face]]);
    for (const x of places) if (!taken.some(([from, to]) => x + face > from && x < to)) add('stud', x, face, face, under - face);
    const own = new Set<number>(); // kings that two openings share
    for (const { from, to, foot, head } of frames) {
      const inside = (x: number) => x >= 0 && x + face <= width;
      for (const x of [from - 2 * face, to + face]) {
        if (inside(x) && !own.has(Math.round(x))) add('king', x, face, face, under - face);
        own.add(Math.round(x));
      }
      for (const x of [from - face, to]) if (inside(x)) add('jack', x, face, face, head - face);
      const high = Math.min(spec.header?.(to - from) ?? depth, under - head);
      const [left, right] = [Math.max(0, from - face), Math.min(width, to + face)];
      if (high > LEAST) add('header', left, head, right - left, high);
      if (foot > 2 * face) add('sill', from, foot - face, to - from, face);
      for (const x of places.filter((each) => each >= from && each + face <= to)) {
        if (foot - face > face + LEAST) add('cripple', x, face, face, foot - 2 * face);
        if (under - head - high > LEAST) add('cripple', x, head + high, face, under - head - high);
      }
    }
    return { width, height };
  });

/// Rafters from the eaves up, each as long as the slope is there, and a piece along every level edge above them.
export const roofPanel = (spec: RoofPanelSpec): Panel =>
  startPanel(spec, ({ face }, add) => {
    const { outline } = spec;
    const { x0, y0, x1, y1 } = boxOf(outline);
    for (const [i, [ax, ay]] of outline.entries()) {
      const [bx, by] = outline[(i + 1) % outline.length];
      const level = Math.abs(ay - by) < LEAST && ay > y0 + LEAST;
      if (level && Math.abs(ax - bx) > face) add('ridge', Math.min(ax, bx) - x0, ay - y0 - face, Math.abs(ax - bx), face);
    }
    for (const x of spaced(x1 - x0, spec.spacing, face)) {
      // the shorter side of a rafter under a hip is what stands; a ridge takes its own thickness
      const stretches = [x + 1e-3, x + face - 1e-3].map((side) => clipLine([x0 + side, 0], 0, 1, [outline])[0]);
      if (stretches.some((stretch) => !stretch)) continue;
      const from = Math.max(...stretches.map(([low]) => low));
      const to = Math.min(...stretches.map(([, high]) => high));
      const ridge = outline.some(([ax, ay], i) => {
        const [bx, by] = outline[(i + 1) % outline.length];
        return Math.abs(ay - by) < LEAST && ay > y0 + LEAST && Math.abs(to - ay) < LEAST && Math.min(ax, bx) <= x0 + x + face && Math.max(ax, bx) >= x0 + x;
      });
      const long = to - from - (ridge ? face : 0);
      if (long > face) add('rafter', x, from - y0, face, long);
    }
    return { width: x1 - x0, height: y1 - y0 };
  });

export const buildPanel = (spec: PanelSpec): Panel => (spec.kind === 'wall' ? wallPanel(spec) : spec.kind === 'floor' ? floorPanel(spec) : roofPanel(spec));
