/// Closed formulas for the impedance of a single track, for quick answers. Widths and heights in one unit.

export interface Line {
  z0: number; // ohms
  eeff: number; // effective permittivity
}

/// The wave impedance of free space.
export const ETA0 = 376.730313668;
const NONE: Line = { z0: NaN, eeff: NaN };

/// A track of width `w` and thickness `t` on a dielectric of height `h` over a plane (Hammerstad and Jensen).
export function microstrip(w: number, h: number, er: number, t = 0): Line {
  const u = w / h;
  if (!(u > 0) || !(er >= 1)) return NONE;
  const inAir = (v: number) => (ETA0 / (2 * Math.PI)) * Math.log((6 + (2 * Math.PI - 6) * Math.exp(-((30.666 / v) ** 0.7528))) / v + Math.sqrt(1 + 4 / (v * v)));
  const effective = (v: number) => {
    const a = 1 + Math.log((v ** 4 + (v / 52) ** 2) / (v ** 4 + 0.432)) / 49 + Math.log(1 + (v / 18.1) ** 3) / 18.7;
    const b = 0.564 * ((er - 0.9) / (er + 3)) ** 0.053;
    return (er + 1) / 2 + ((er - 1) / 2) * (1 + 10 / v) ** (-a * b);
  };
  if (!(t > 0)) return { z0: inAir(u) / Math.sqrt(effective(u)), eeff: effective(u) };
  // a thick track acts like a wider one, in the dielectric less so than in air
  const tn = t / h;
  const coth = 1 / Math.tanh(Math.sqrt(6.517 * u));
  const wider = (tn / Math.PI) * Math.log(1 + (4 * Math.E) / (tn * coth * coth));
  const [air, filled] = [u + wider, u + 0.5 * (1 + 1 / Math.cosh(Math.sqrt(er - 1))) * wider];
  const e = effective(filled);
  return { z0: inAir(filled) / Math.sqrt(e), eeff: e * (inAir(air) / inAir(filled)) ** 2 };
}

/// A track without thickness midway between two planes `b` apart: exact, from the conformal map (Cohn).
export function stripline(w: number, b: number, er: number): Line {
  if (!(w > 0) || !(b > 0) || !(er >= 1)) return NONE;
  const k = 1 / Math.cosh((Math.PI * w) / (2 * b));
  return { z0: ((ETA0 / 4 / Math.sqrt(er)) * integral(k)) / integral(Math.sqrt(1 - k * k)), eeff: er };
}

/// The same with a thickness (Wheeler).
export function striplineThick(w: number, b: number, t: number, er: number): Line {
  if (!(t > 0)) return stripline(w, b, er);
  if (!(w > 0) || !(t < b) || !(er >= 1)) return NONE;
  const x = t / b;
  const m = 2 / (1 + ((2 / 3) * x) / (1 - x));
  const wider = (x / (Math.PI * (1 - x))) * (1 - 0.5 * Math.log((x / (2 - x)) ** 2 + ((0.0796 * x) / (w / b + 1.1 * x)) ** m)) * (b - t);
  const A = ((8 / Math.PI) * (b - t)) / (w + wider);
  return { z0: (30 / Math.sqrt(er)) * Math.log(1 + (A / 2) * (A + Math.sqrt(A * A + 6.27))), eeff: er };
}

/// The complete elliptic integral of the first kind, by the arithmetic-geometric mean.
function integral(k: number): number {
  let [a, b] = [1, Math.sqrt(1 - k * k)];
  for (let i = 0; i < 40 && Math.abs(a - b) > 1e-15 * a; i++) [a, b] = [(a + b) / 2, Math.sqrt(a * b)];
  return Math.PI / (2 * a);
}
