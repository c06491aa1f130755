/// Where the view cube stands in its view: at fractions of the free room, or held by a margin or the middle.

export const PLACE_MARGIN = 12; // px
export const PLACE_SNAP = 18; // px

/**
 * The order of both lists matches what stops returns, near, middle and far, so an index found in
 * one picks the offset in the other.
 */
const ACROSS = ['left', 'center', 'right'] as const;
const DOWN = ['top', 'middle', 'bottom'] as const;
export const CORNERS = ['top-left', 'top-right', 'bottom-left', 'bottom-right'] as const;
export type Corner = (typeof CORNERS)[number];

/**
 * Where an axis has an anchor, placeFromStore goes by the anchor and ignores the fraction. The
 * fraction counts on an axis without one.
 */
export interface CubePlace {
  fx: number; // 0 to 1 of the free width
  fy: number;
  ax?: (typeof ACROSS)[number];
  ay?: (typeof DOWN)[number];
  axes?: Corner; // where the axis icon stands
}
export type Size = readonly [width: number, height: number];

export interface SnappedPlace extends Pick<CubePlace, 'ax' | 'ay'> {
  left: number; // px
  top: number;
}

/// Reads a stored place, or null when it is none. A wrong name of an anchor leaves the fractions.
export function parsePlace(stored: unknown): CubePlace | null {
  let value = stored;
  if (typeof value === 'string') {
    try {
      value = JSON.parse(value);
    } catch {
      return null;
    }
  }
  if (typeof value !== 'object' || value === null) return null;
  const { fx, fy, ax, ay, axes } = value as Record<keyof CubePlace, unknown>;
  const fraction = (each: unknown): each is number => typeof each === 'number' && each >= 0 && each <= 1;
  if (!fraction(fx) || !fraction(fy)) return null;
  const named = <T>(list: readonly T[], name: unknown): T | undefined => list.find((each) => each === name);
  return { fx, fy, ax: named(ACROSS, ax), ay: named(DOWN, ay), axes: named(CORNERS, axes) };
}

/**
 * With an extent of 400, a size of 100 and a margin of 12 the free room is 300 and the stops are
 * 12, 150 and 288. Free room below twice the margin drops the margin: 20 px gives 0, 10 and 20, so
 * near never passes far.
 */
function stops(extent: number, size: number, margin: number): [near: number, middle: number, far: number] {
  const free = Math.max(0, extent - size);
  const m = free >= 2 * margin ? margin : 0;
  return [m, free / 2, free - m];
}

export function snapPlace(left: number, top: number, view: Size, cube: Size, margin = PLACE_MARGIN, snap = PLACE_SNAP): SnappedPlace {
  // The offset is first held within the free room, and one that is not finite counts as 0. At
  // equal distances the earlier stop wins, so a cube without free room gets the first name. The
  // snap distance itself still snaps, while a negative one never does.
  const along = <T>(offset: number, axis: 0 | 1, names: readonly T[]): [number, T | undefined] => {
    const at = Math.min(Math.max(0, view[axis] - cube[axis]), Math.max(0, Number.isFinite(offset) ? offset : 0));
    const places = stops(view[axis], cube[axis], margin);
    const away = places.map((place) => Math.abs(place - at));
    const nearest = away.indexOf(Math.min(...away));
    return away[nearest] <= snap ? [places[nearest], names[nearest]] : [at, undefined];
  };
  const [[x, ax], [y, ay]] = [along(left, 0, ACROSS), along(top, 1, DOWN)];
  return { left: x, top: y, ax, ay };
}

export function placeFromStore({ fx, fy, ax, ay }: CubePlace, view: Size, cube: Size, margin = PLACE_MARGIN): { left: number; top: number } {
  const along = (axis: 0 | 1, anchor: number, fraction: number) => {
    const free = Math.max(0, view[axis] - cube[axis]);
    return anchor < 0 ? Math.min(free, Math.max(0, fraction * free)) : stops(view[axis], cube[axis], margin)[anchor];
  };
  return { left: along(0, ax ? ACROSS.indexOf(ax) : -1, fx), top: along(1, ay ? DOWN.indexOf(ay) : -1, fy) };
}

export function placeToStore({ left, top, ax, ay }: SnappedPlace, view: Size, cube: Size, axes?: Corner): CubePlace {
  // Four decimals are kept: 100 px of 300 free become 0.3333. Without free room the fraction is 0,
  // which also avoids dividing by zero.
  const fraction = (offset: number, axis: 0 | 1) => {
    const free = view[axis] - cube[axis];
    return free > 0 ? Math.min(1, Math.max(0, Math.round((offset / free) * 1e4) / 1e4)) : 0;
  };
  return { fx: fraction(left, 0), fy: fraction(top, 1), ax, ay, axes };
}
