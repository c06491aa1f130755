/// What the rules measure in plan.

export type Outline = readonly (readonly [x: number, y: number])[];

/**
 * An edge shorter than this has no usable direction, and dividing by its length would spoil the
 * axis.
 */
const SHORTEST = 1e-6;

/// Whether two convex outlines overlap by more than a slack, on every axis across one of their edges.
export function overlaps(one: Outline, other: Outline, slack = 5): boolean {
  for (const outline of [one, other]) {
    for (const [at, [x0, y0]] of outline.entries()) {
      const [x1, y1] = outline[(at + 1) % outline.length];
      const length = Math.hypot(x1 - x0, y1 - y0);
      if (length < SHORTEST) continue;
      // The normal has unit length, so the spans along it, and the slack, are in the units of the
      // outlines.
      const [nx, ny] = [(y0 - y1) / length, (x1 - x0) / length];
      const ends = (points: Outline) => {
        const along = points.map(([x, y]) => x * nx + y * ny);
        return [Math.min(...along), Math.max(...along)];
      };
      const [[a0, a1], [b0, b1]] = [ends(one), ends(other)];
      // One axis with a gap is enough to part two convex shapes. Spans of 0 to 100 and 96 to 200
      // share 4, which is within the slack of 5, so they count as apart.
      if (Math.min(a1, b1) - Math.max(a0, b0) <= slack) return false;
    }
  }
  return true;
}

export interface StairPieces {
  pieces: readonly ({ kind: 'landing'; poly: Outline } | { kind: 'flight'; treads: readonly { poly: Outline }[] })[];
}

/// The places of the walls that a stair runs into.
export function wallsHit({ pieces }: StairPieces, walls: readonly { a: readonly [number, number]; b: readonly [number, number]; t: number }[]): Set<number> {
  // Treads are tested one by one, since `overlaps` holds for convex outlines only and a flight
  // that turns is not convex as a whole.
  const outlines = pieces.flatMap((piece) => (piece.kind === 'landing' ? [piece.poly] : piece.treads.map(({ poly }) => poly)));
  return new Set(
    walls.flatMap(({ a, b, t }, at) => {
      const length = Math.hypot(b[0] - a[0], b[1] - a[1]);
      if (length <= 1) return [];
      // Half the thickness, square to the axis of the wall: from (0, 0) to (1000, 0) with t = 100
      // the body reaches from y = -50 to y = 50.
      const [sx, sy] = [(-(b[1] - a[1]) / length) * (t / 2), ((b[0] - a[0]) / length) * (t / 2)];
      const body: Outline = [[a[0] + sx, a[1] + sy], [b[0] + sx, b[1] + sy], [b[0] - sx, b[1] - sy], [a[0] - sx, a[1] - sy]];
      return outlines.some((outline) => overlaps(body, outline)) ? [at] : [];
    }),
  );
}

/// What is free when a door or window stands open, by its type. The first match counts.
export function clearOpening({ typeKey, width, height }: { typeKey: string; width: number; height: number }): { w: number; h: number; area: number } {
  const key = typeKey.toLowerCase();
  const free = (w: number, h: number) => ({ w, h, area: w * h });
  // This comes first, so a key that holds both "fixed" and "slider" opens nothing.
  if (/fixed|picture|transom/.test(key)) return free(0, 0);
  if (key.includes('hung')) return free(width, height / 2);
  if (key === 'win-louvred') return free(0, 0);
  if (key === 'door-revolving' || /slider|sliding/.test(key)) return free(width / 2, height);
  return free(width, height);
}

/// Of a convex outline.
export function leastWidth(outline: Outline): number | null {
  // Stays null when no edge is at least 1 long, as with an empty outline.
  let least: number | null = null;
  for (const [at, [x0, y0]] of outline.entries()) {
    const [x1, y1] = outline[(at + 1) % outline.length];
    const length = Math.hypot(x1 - x0, y1 - y0);
    if (length < 1) continue;
    // Distances of all corners from the line through this edge. The least width of a convex shape
    // is found square to one of its edges, so no other directions are tried: a rectangle of 900 by
    // 2000 gives 2000 and 900, and 900 stays.
    const across = outline.map(([x, y]) => ((x - x0) * (y0 - y1) + (y - y0) * (x1 - x0)) / length);
    const width = Math.max(...across) - Math.min(...across);
    if (least === null || width < least) least = width;
  }
  return least;
}
