/// What a cross-section does, from its outline: width along x and depth along y. Bending about the section's own
/// strong axis is `Iy`. The torsion constant isn't the polar moment: thin walls, tubes and solid shapes each have
/// their own rule.

type Point = readonly [number, number];

export interface SectionFigures {
  A: number;
  Iy: number;
  Iz: number;
  J: number;
  roll: number; // degrees from the drawn axes to the principal ones
  centre: Point; // of the area
}

/// One side of an outline, which runs counter-clockwise round what is solid.
export type Side = readonly [x: number, y: number, u: number, v: number];

const sidesOf = (loops: readonly (readonly Point[])[]): Side[] =>
  loops.flatMap((loop, at) => {
    const sides = loop.map(([x, y], k): Side => [x, y, ...loop[(k + 1) % loop.length]]);
    const area = sides.reduce((sum, [x, y, u, v]) => sum + x * v - u * y, 0);
    // the first loop is the outside, whichever way the loops run
    return area < 0 === !at ? sides.map(([x, y, u, v]): Side => [u, v, x, y]) : sides;
  });

export const figuresOf = (loops: readonly (readonly Point[])[], J?: number): SectionFigures => figuresOfSides(sidesOf(loops), J);

/// The same from sides in any order. `J` is handed in where the shape's kind gives it; otherwise the shape counts as solid.
export function figuresOfSides(sides: readonly Side[], J?: number): SectionFigures {
  let [A, Sx, Sy, xx, yy, xy] = [0, 0, 0, 0, 0, 0];
  for (const [x, y, u, v] of sides) {
    const c = x * v - u * y;
    A += c / 2;
    Sx += (c * (x + u)) / 6;
    Sy += (c * (y + v)) / 6;
    xx += (c * (x * x + x * u + u * u)) / 12;
    yy += (c * (y * y + y * v + v * v)) / 12;
    xy += (c * (x * v + 2 * x * y + 2 * u * v + u * y)) / 24;
  }
  const [cx, cy] = [Sx / A, Sy / A];
  const flat = xx - A * cx * cx; // bending across x
  const upright = yy - A * cy * cy;
  const mixed = xy - A * cx * cy;
  const middle = (flat + upright) / 2;
  const reach = Math.hypot((upright - flat) / 2, mixed);
  const roll = Math.abs(mixed) < 1e-6 * middle ? 0 : (Math.atan2(-2 * mixed, upright - flat) * 90) / Math.PI;
  const [Iy, Iz] = roll ? [middle + reach, middle - reach] : [upright, flat];
  return { A, Iy, Iz, J: J ?? solidJ(A, flat + upright), roll, centre: [cx, cy] };
}

/// Saint-Venant's rule for solid shapes; exact for an ellipse.
const solidJ = (A: number, polar: number): number => A ** 4 / (4 * Math.PI ** 2 * polar);

/// A rectangle's torsion constant, within one part in a thousand.
export function rectangleJ(a: number, b: number): number {
  const [long, short] = a > b ? [a, b] : [b, a];
  return long * short ** 3 * (1 / 3 - 0.21 * (short / long) * (1 - (short / long) ** 4 / 12));
}

/// An I-shape with root fillets (El Darwish and Johnston).
export function iShapeJ(d: number, bf: number, tw: number, tf: number, r: number): number {
  const D = ((tf + r) ** 2 + tw * (r + tw / 4)) / (2 * r + tf);
  const alpha = r > 0 ? -0.042 + (0.2204 * tw) / tf + (0.1355 * r) / tf - (0.0865 * r * tw) / tf ** 2 - (0.0725 * tw * tw) / tf ** 2 : 0;
  return (2 / 3) * bf * tf ** 3 * (1 - (0.63 * tf) / bf) + ((d - 2 * tf) * tw ** 3) / 3 + 2 * alpha * (r > 0 ? D ** 4 : 0);
}

/// Thin walls that don't close: channels and angles.
export const openJ = (walls: readonly (readonly [number, number])[]): number => walls.reduce((sum, [long, t]) => sum + (long * t ** 3) / 3, 0);

/// A closed wall (Bredt): the area inside its middle line, and the line's length over its thickness.
export const tubeJ = (inside: number, line: number, t: number): number => (4 * inside * inside * t) / line;
