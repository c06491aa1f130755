/// What sections hold when they yield all through, from the rectangles that they are made of.

import type { SectionShape } from './model';

export interface Rect {
  c: number; // its middle across the bending axis, mm
  h: number; // across that axis
  b: number;
}

export type HingeShape = SectionShape | { kind: 'rect'; b: number; h: number };

/// Undefined for other shapes.
export function rectsFor(shape: HingeShape, axis: 'strong' | 'weak'): Rect[] | undefined {
  if (shape.kind === 'I') {
    const { d, bf, tw, tf } = shape;
    // About the weak axis both flanges and the web are centred, so all three sit at 0.
    return axis === 'strong' ? [{ c: (d - tf) / 2, h: tf, b: bf }, { c: -(d - tf) / 2, h: tf, b: bf }, { c: 0, h: d - 2 * tf, b: tw }] : [{ c: 0, h: bf, b: tf }, { c: 0, h: bf, b: tf }, { c: 0, h: tw, b: d - 2 * tf }];
  }
  if (shape.kind === 'rect') {
    // The larger side counts as the depth for the strong axis, whichever of b and h it was given
    // as.
    const [large, small] = [Math.max(shape.b, shape.h), Math.min(shape.b, shape.h)];
    return axis === 'strong' ? [{ c: 0, h: large, b: small }] : [{ c: 0, h: small, b: large }];
  }
  if (shape.kind !== 'RHS') return undefined;
  const [deep, wide] = axis === 'strong' ? [shape.h, shape.b] : [shape.b, shape.h];
  const { t } = shape;
  // The two side walls act alike and are merged into one rectangle of 2t, shortened by t at each
  // end so that the corners count once.
  return [{ c: (deep - t) / 2, h: t, b: wide }, { c: -(deep - t) / 2, h: t, b: wide }, { c: 0, h: deep - 2 * t, b: 2 * t }];
}

/// The plastic moment under an axial force.
export function rectsMoment(rects: readonly Rect[], fy: number, N: number): number {
  const Np = fy * rects.reduce((sum, { b, h }) => sum + b * h, 0);
  // The sign of N does not matter, and a force beyond Np is cut to it, where the moment comes down
  // to about zero.
  const target = Math.min(Math.abs(N), Np);
  let [low, high] = [Math.min(...rects.map(({ c, h }) => c - h / 2)), Math.max(...rects.map(({ c, h }) => c + h / 2))];
  /// Pulled above a level, pressed below it.
  const forces = (y: number) => {
    let [P, M] = [0, 0];
    for (const { c, h, b } of rects) {
      const [from, to] = [c - h / 2, c + h / 2];
      // Held within the rectangle, so one wholly above or below the level yields in a single
      // direction.
      const cut = Math.min(to, Math.max(from, y));
      P += fy * b * (to - cut - (cut - from));
      M += fy * b * ((to ** 2 - cut ** 2) / 2 - (cut ** 2 - from ** 2) / 2);
    }
    return { P, M };
  };
  // P falls from Np to −Np as the level rises, so halving finds where it meets N. For b = 10, h =
  // 100, fy = 1 and N = 500 the level is −25 and the moment 18,750, against 25,000 without N.
  for (let k = 0; k < 80; k++) {
    const middle = (low + high) / 2;
    if (forces(middle).P > target) low = middle;
    else high = middle;
  }
  return Math.abs(forces((low + high) / 2).M);
}

/// A rectangle that yields on both sides of a slanting line, c off its middle.
export function rectBiaxial(b: number, h: number, fy: number, theta: number, c: number): { N: number; My: number; Mz: number } {
  const [nz, ny] = [Math.cos(theta), Math.sin(theta)];
  const corners = [[-b / 2, -h / 2], [b / 2, -h / 2], [b / 2, h / 2], [-b / 2, h / 2]];
  const part = (side: 1 | -1) => {
    const off = ([z, y]: readonly number[]) => side * (nz * z + ny * y - c);
    // Walks round the corners, keeps those on this side and adds a point where an edge crosses the
    // line. A corner exactly on the line counts once, as the crossing test is strict.
    const kept = corners.flatMap((p, at) => {
      const q = corners[(at + 1) % 4];
      const [dp, dq] = [off(p), off(q)];
      const crossing = dp * dq < 0 ? [[p[0] + ((q[0] - p[0]) * dp) / (dp - dq), p[1] + ((q[1] - p[1]) * dp) / (dp - dq)]] : [];
      return [...(dp >= 0 ? [p] : []), ...crossing];
    });
    let [A, sz, sy] = [0, 0, 0];
    kept.forEach((p, at) => {
      const q = kept[(at + 1) % kept.length];
      // Shoelace sums over the kept polygon give its area and first moments. The corners run
      // anticlockwise in z and y, so areas are positive.
      const twice = p[0] * q[1] - q[0] * p[1];
      A += twice / 2;
      sz += ((p[0] + q[0]) * twice) / 6;
      sy += ((p[1] + q[1]) * twice) / 6;
    });
    return { A, sz, sy };
  };
  const [up, down] = [part(1), part(-1)];
  // One side is at +fy and the other at −fy. For b = 10, h = 20 and theta = c = 0 the halves give
  // ±250, so N = 0 and Mz = 500 fy, which is b²h / 4.
  return { N: fy * (up.A - down.A), My: fy * (up.sy - down.sy), Mz: fy * (up.sz - down.sz) };
}
