/// Rectangular members of reinforced concrete to ACI 318-19: bending with axial force, slenderness, shear and the limits
/// on their steel. Compression is positive here.

export interface Bars {
  /**
   * May be 0, which gives no bars in that row.
   */
  n: number;
  d: number; // mm
}

export interface RcForm {
  bottom: Bars;
  top: Bars;
  side: Bars; // on each side, between those
  /**
   * With legs = 0 there are no ties: the bars move out to the cover and shear rests on the
   * concrete.
   */
  tie: { legs: number; d: number; s: number };
  fc?: number; // of this section alone
  fy?: number;
}

export interface Concrete {
  fc: number; // N/mm²
  fy: number;
  cover: number; // mm, to the ties
  forms: Record<string, RcForm>; // by the name of the section, in capitals
}

const ES = 200_000;
/**
 * Strain of the concrete at the pressed edge when it is crushed; the strains of all layers are
 * scaled from it.
 */
const CRUSHED = 0.003;
const SUSTAINED = 0.6; // βdns
const area = (d: number) => (Math.PI * d * d) / 4;

interface Layer {
  d: number; // from the pressed face
  As: number;
}

export interface RcSection {
  b: number; // across the bending
  h: number;
  layers: readonly Layer[];
  fc: number;
  fy: number;
}

/// Bars as [from the bottom, from one side, area].
export function rectBars(b: number, h: number, { bottom, top, side, tie }: RcForm, cover: number): [z: number, y: number, As: number][] {
  // Distance from a face to the centre of a bar: with a cover of 30, ties of 10 and bars of 20 it
  // is 50 mm.
  const edge = (d: number) => cover + (tie.legs ? tie.d : 0) + d / 2;
  // Bars are spread evenly between the corners: five across 300 mm with an edge of 50 lie at 50,
  // 100, 150, 200 and 250. A single bar goes to the middle, where the spacing would divide by
  // zero.
  const row = ({ n, d }: Bars, z: number) => Array.from({ length: n }, (_, k): [number, number, number] => [z, n > 1 ? edge(d) + (k * (b - 2 * edge(d))) / (n - 1) : b / 2, area(d)]);
  // Divided by n + 1 so that side bars fall between the corner bars and never on them.
  const sides = Array.from({ length: side.n }, (_, k) => edge(side.d) + ((k + 1) * (h - 2 * edge(side.d))) / (side.n + 1));
  // Each height on the side yields two bars, one at either face, so side.n counts pairs.
  return [...row(bottom, edge(bottom.d)), ...row(top, h - edge(top.d)), ...sides.flatMap((z): [number, number, number][] => [[z, edge(side.d), area(side.d)], [z, b - edge(side.d), area(side.d)]])];
}

/**
 * Stays at 0.85 up to fc = 28, is 0.80 at 35 and stops at 0.65 from 56 on.
 */
const beta1 = (fc: number) => Math.min(0.85, Math.max(0.65, 0.85 - (0.05 * (fc - 28)) / 7)); // table 22.2.2.4.3

/// What the section holds when its neutral axis lies c below the pressed face.
function at({ b, h, layers, fc, fy }: RcSection, c: number) {
  // Held at h, as the block can't reach beyond the section.
  const a = Math.min(beta1(fc) * c, h);
  let [P, M] = [0.85 * fc * b * a, 0.85 * fc * b * a * (h - a) / 2];
  for (const { d, As } of layers) {
    // Strain follows from the crushed edge by similar triangles, so c has to be above zero. Steel
    // is capped at fy either way, and a bar inside the block gives back the concrete it displaces.
    const stress = Math.max(-fy, Math.min(fy, (ES * CRUSHED * (c - d)) / c)) - (d < a ? 0.85 * fc : 0);
    P += As * stress;
    M += As * stress * (h / 2 - d);
  }
  // φ depends on the layer farthest from the pressed face, not on the centroid of the pulled bars.
  const dt = Math.max(...layers.map(({ d }) => d));
  const epsT = (CRUSHED * (dt - c)) / c;
  // Goes from 0.65 when that layer just yields to 0.9 at a strain 0.003 beyond. For fy = 420 a
  // strain of 0.0036 gives 0.775.
  const phi = Math.min(0.9, Math.max(0.65, 0.65 + (0.25 * (epsT - fy / ES)) / 0.003)); // table 21.2.2, tied
  return { P, M, epsT, phi, a };
}

export interface Outline {
  phiPnMax: number;
  points: { phiMn: number; phiPn: number }[]; // from pure compression to pure tension
}

export function interaction(section: RcSection): Outline {
  const { b, h, layers, fc, fy } = section;
  const steel = layers.reduce((sum, { As }) => sum + As, 0);
  // For 400 x 400 with 3000 mm², fc = 28 and fy = 420 this is about 2598 kN.
  const phiPnMax = 0.65 * 0.8 * (0.85 * fc * (b * h - steel) + fy * steel); // 22.4.2
  // Steps that shrink with the depth place points closely where the axis is shallow. Their order,
  // from pressure to tension, is what pmRatio and momentAt walk along.
  const points = Array.from({ length: 120 }, (_, k) => {
    const { P, M, phi } = at(section, 3 * h * 0.95 ** k);
    return { phiMn: Math.max(0, phi * M), phiPn: Math.min(phiPnMax, phi * P) };
  });
  return { phiPnMax, points: [...points, { phiMn: 0, phiPn: -0.9 * fy * steel }] };
}

/**
 * Draws a ray from the origin through the point (Mu, Pu) and finds where it leaves the outline.
 * The result is the point's distance over that of the crossing: 1 lies on the outline, more lies
 * outside.
 */
export function pmRatio({ phiPnMax, points }: Outline, Pu: number, Mu: number): number {
  const M = Math.abs(Mu);
  const size = Math.hypot(M, Pu);
  // No load has no direction to follow.
  if (size < 1e-12) return 0;
  const [x, y] = [M / size, Pu / size];
  // Starting on the axis at the cap closes the outline there, so pure pressure finds a crossing.
  let from = { phiMn: 0, phiPn: phiPnMax };
  for (const to of points) {
    const [dx, dy] = [to.phiMn - from.phiMn, to.phiPn - from.phiPn];
    const den = x * dy - y * dx;
    // A segment parallel to the ray has no single crossing and is passed over.
    if (Math.abs(den) > 1e-18) {
      const t = (from.phiMn * dy - from.phiPn * dx) / den;
      const s = (from.phiMn * y - from.phiPn * x) / den;
      // t is the distance along the ray and s the place on the segment, from 0 to 1. The small
      // tolerance keeps a ray through a shared corner from slipping between two segments.
      if (t > 0 && s >= -1e-12 && s <= 1 + 1e-12) return size / t;
    }
    from = to;
  }
  return Infinity;
}

/// φMn under an axial force.
export function momentAt({ points }: Outline, Pu: number): number {
  // Stays 0 when Pu is outside the outline, so dividing a moment by the result gives Infinity.
  let most = 0;
  for (let k = 1; k < points.length; k++) {
    const [p, q] = [points[k - 1], points[k]];
    // Skips segments with both ends on the same side of Pu; an end exactly on it still counts.
    if ((p.phiPn - Pu) * (q.phiPn - Pu) > 0) continue;
    const run = q.phiPn - p.phiPn;
    // A level segment, as along the cap, can't be interpolated, so its first point is taken.
    most = Math.max(most, Math.abs(run) < 1e-12 ? p.phiMn : p.phiMn + ((q.phiMn - p.phiMn) * (Pu - p.phiPn)) / run);
  }
  return most;
}

export function beamFlexure(section: RcSection) {
  const { b, h, layers, fc, fy } = section;
  let [low, high] = [1e-3, 3 * h];
  // Bisection needs net tension at the shallow end and net pressure at the deep end. Without that,
  // or without bars, no neutral axis balances the section.
  if (!layers.length || at(section, low).P > 0 || at(section, high).P < 0) return { ok: false as const, why: 'no-equilibrium' as const };
  // Sixty halvings shrink the range to the limits of floating point.
  for (let k = 0; k < 60; k++) {
    const c = (low + high) / 2;
    if (at(section, c).P > 0) high = c;
    else low = c;
  }
  const { M, epsT, phi, a } = at(section, high);
  // Bars beyond the neutral axis count as tension steel, and d is their centroid weighted by area.
  const pulled = layers.filter(({ d }) => d > high);
  const As = pulled.reduce((sum, each) => sum + each.As, 0);
  const d = As ? pulled.reduce((sum, each) => sum + each.As * each.d, 0) / As : Math.max(...layers.map((each) => each.d));
  const AsMin = Math.max((0.25 * Math.sqrt(fc)) / fy, 1.4 / fy) * b * d;
  // The tolerance lets a strain exactly at the limit pass in spite of rounding.
  return { ok: true as const, Mn: M, phi, phiMn: phi * M, c: high, a, epsT, d, As, AsMin, tensionControlled: epsT >= fy / ES + 0.003 - 1e-12, least: fy / ES + 0.003 };
}

export interface Slender {
  Ms: ArrayLike<number>;
  Pu: number;
  dim: number;
  Ig: number;
  kL: number;
  fc: number;
  sways: boolean;
}

/// 6.2.5 and 6.6.4.5; a frame that sways bends its columns more, whatever the shape of their moments (6.6.4.6).
export function magnify({ Ms, Pu, dim, Ig, kL, fc, sways }: Slender): { delta: number; least: number; used: number } {
  const [first, last] = [Ms[0], Ms[Ms.length - 1]];
  const [small, large] = Math.abs(first) > Math.abs(last) ? [last, first] : [first, last];
  // Without end moments the ratio is taken as 1, the even bending that gives the lowest braced
  // limit.
  const r = Math.abs(large) < 1e-9 ? 1 : small / large;
  // The radius of gyration is 0.3 of the depth. Even end moments allow a slenderness of 22 and an
  // S shape would reach 46, cut to 40.
  if (!(Pu > 0) || kL / (0.3 * dim) <= (sways ? 22 : Math.min(34 - 12 * r, 40))) return { delta: 1, least: 0, used: 0 };
  // Euler's load with a stiffness of 0.4 · Ec · Ig, lowered by sustained load through the division
  // by 1.6.
  const Pc = (Math.PI ** 2 * 0.4 * 4700 * Math.sqrt(fc) * Ig) / (1 + SUSTAINED) / kL ** 2;
  const used = Pu / (0.75 * Pc);
  // The smallest eccentricity is 15 mm plus 3 per cent of the depth, so 27 mm for a 400 mm column.
  const least = Pu * (15 + 0.03 * dim);
  const middle = Ms[Math.floor(Ms.length / 2)];
  const across = Math.abs(middle - (first + last) / 2) > 0.05 * Math.max(Math.abs(large), Math.abs(middle), 1e-9);
  const Cm = sways || across || Math.abs(large) < least ? 1 : Math.max(0.4, 0.6 + 0.4 * r);
  // At or past the critical load the formula would turn negative, so Infinity is returned for the
  // caller to catch.
  return { delta: used >= 1 ? Infinity : Math.max(1, Cm / (1 - used)), least, used };
}

/// φVn, 22.5; pressure would help and is left out.
export function shearStrength(b: number, d: number, As: number, Pu: number, { fc, fy }: Pick<Concrete, 'fc' | 'fy'>, { legs, d: tie, s }: RcForm['tie'], Ag: number): number {
  const root = Math.min(Math.sqrt(fc), 8.3);
  const Av = legs * area(tie);
  // Ties count when they have the least area and are spaced at no more than half the depth;
  // otherwise the lower stress for members without ties applies.
  const tied = legs > 0 && Av >= (Math.max(0.062 * Math.sqrt(fc), 0.35) * b * s) / fy && s <= d / 2;
  // Here tension is negative and lowers the concrete's share; pressure is cut to zero.
  const pull = Math.min(0, Pu) / (6 * Ag);
  // Without ties the stress falls with depth, by a factor of 0.85 at d = 440, and grows with the
  // cube root of the steel ratio.
  const stress = tied ? 0.17 * root : 0.66 * Math.min(1, Math.sqrt(2 / (1 + 0.004 * d))) * Math.cbrt(As / (b * d)) * root;
  const Vc = Math.max(0, Math.min(stress + pull, 0.42 * root)) * b * d;
  // The ties add to the concrete, with their yield held at 420 and their share at 0.66 · √fc.
  return 0.75 * (Vc + (tied ? Math.min((Av * Math.min(fy, 420) * d) / s, 0.66 * root * b * d) : 0));
}

export const FORM: RcForm = { bottom: { n: 0, d: 16 }, top: { n: 0, d: 16 }, side: { n: 0, d: 16 }, tie: { legs: 0, d: 10, s: 200 } };

export interface RcForces {
  N: ArrayLike<number>; // tension is positive, as in the frame
  My: ArrayLike<number>; // sagging is positive
  Mz: ArrayLike<number>;
  /**
   * Shear is divided by strength as it stands, so both forces have to come as magnitudes.
   */
  Vy: number;
  Vz: number;
}

export type RcCheck = 'section' | 'buckling' | 'rc-ductile' | 'rc-least' | 'rc-shear';

/// A member with its strengths worked out once, to be held against many combinations.
export function rcMember(b: number, h: number, form: RcForm, concrete: Concrete, { kL, sways, beam }: { kL: { y: number; z: number }; sways: { y: boolean; z: boolean }; beam: boolean }) {
  const { fc, fy, cover } = concrete;
  const bars = rectBars(b, h, form, cover);
  const section = (width: number, deep: number, layers: Layer[]): RcSection => ({ b: width, h: deep, layers, fc, fy });
  // Sagging presses the top, so heights from the bottom are turned into depths from the top;
  // hogging keeps them.
  const sag = section(b, h, bars.map(([z, , As]) => ({ d: h - z, As })));
  const hog = section(b, h, bars.map(([z, , As]) => ({ d: z, As })));
  const flat = section(h, b, bars.map(([, y, As]) => ({ d: y, As })));
  const diagrams = { sag: interaction(sag), hog: interaction(hog), flat: interaction(flat) };
  const bends = { sag: beamFlexure(sag), hog: beamFlexure(hog) };
  const half = (of: RcSection) => {
    const pulled = of.layers.filter(({ d }) => d > of.h / 2);
    const As = pulled.reduce((sum, each) => sum + each.As, 0);
    // The fallback of 0.8 of the depth keeps shear computable when the pulled half has no bars.
    return { As, d: As ? pulled.reduce((sum, each) => sum + each.As * each.d, 0) / As : 0.8 * of.h };
  };
  const worst = { z: [half(sag), half(hog)].reduce((a, c) => (a.As < c.As ? a : c)), y: half(flat) };
  return ({ N, My, Mz, Vy, Vz }: RcForces, note: (check: RcCheck, clause: string, ratio: number) => void): void => {
    // The largest pressure along the member governs slenderness at every station.
    const pressed = Math.max(0, ...Array.from(N, (value) => -value));
    const y = magnify({ Ms: My, Pu: pressed, dim: h, Ig: (b * h ** 3) / 12, kL: kL.y, fc, sways: sways.y });
    const z = magnify({ Ms: Mz, Pu: pressed, dim: b, Ig: (h * b ** 3) / 12, kL: kL.z, fc, sways: sways.z });
    note('buckling', 'ACI 318 6.6.4.5', Math.max(y.used, z.used));
    let [sagging, hogging] = [0, 0];
    for (let k = 0; k < N.length; k++) {
      const Pu = -N[k];
      // which face of a column is its bottom isn't known
      const faces = beam ? [My[k] >= 0 ? diagrams.sag : diagrams.hog] : [diagrams.sag, diagrams.hog];
      sagging = Math.max(sagging, My[k]);
      hogging = Math.max(hogging, -My[k]);
      // No moment times an infinite delta is NaN, which becomes 0 here; an existing moment stays
      // infinite and is caught below.
      const [m, n] = [Math.abs(My[k]) * y.delta || 0, Math.abs(Mz[k]) * z.delta || 0];
      if (!Number.isFinite(m + n)) {
        note('buckling', 'ACI 318 6.6.4.5', Infinity);
        // Nothing further is worth checking once the member buckles, so shear is skipped as well.
        return;
      }
      const both = (m ? m / Math.min(...faces.map((face) => momentAt(face, Pu))) : 0) + (n ? n / momentAt(diagrams.flat, Pu) : 0);
      // The least eccentricity is applied to each direction by itself and stays out of the sum for
      // both together.
      note('section', 'ACI 318 22.4', Math.max(...faces.map((face) => pmRatio(face, Pu, Math.max(m, y.least * y.delta || 0))), pmRatio(diagrams.flat, Pu, Math.max(n, z.least * z.delta || 0)), both));
    }
    // Limits on beam steel apply under light pressure: below 420 kN for 300 x 500 at fc = 28.
    if (beam && pressed < 0.1 * fc * b * h) {
      for (const [Mu, of] of [[sagging, bends.sag], [hogging, bends.hog]] as const) {
        // Moments under 1e3 N·mm count as none, so a face that is hardly bent needs no bars.
        if (Mu < 1e3) continue;
        if (!of.ok) note('section', 'ACI 318 22.3', Infinity);
        else {
          // limits, not strengths: they count when they are broken
          if (!of.tensionControlled) note('rc-ductile', 'ACI 318 9.3.3.1', of.least / of.epsT);
          // 0.75 is one over four thirds: with Mu at or below it the strength is a third more than
          // needed.
          if (Mu > 0.75 * of.phiMn && of.As < of.AsMin) note('rc-least', 'ACI 318 9.6.1.2', of.AsMin / of.As); // 9.6.1.3: a third more than needed is enough, too
        }
      }
    }
    // Turns the greatest tension into a negative force, as shearStrength expects it.
    const pull = Math.min(0, -Math.max(...Array.from(N)));
    const { tie } = form;
    // Each direction is held against its own width and depth, and the larger ratio is reported.
    note('rc-shear', 'ACI 318 22.5', Math.max(Vz / shearStrength(b, worst.z.d, worst.z.As, pull, concrete, tie, b * h), Vy / shearStrength(h, worst.y.d, worst.y.As, pull, concrete, { ...tie, legs: Math.min(2, tie.legs) }, b * h)));
  };
}
