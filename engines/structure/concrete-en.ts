/// Rectangular members of reinforced concrete to EN 1992-1-1: bending with axial force, slenderness by nominal curvature,
/// shear and the least steel. Compression is positive here.

import { pmRatio, momentAt, rectBars, type Concrete, type Outline, type RcCheck, type RcForces, type RcForm, type RcSection } from './concrete';

/**
 * Everything here is in N and mm, so stresses are N/mm². At fy = 500 a bar yields at a strain of
 * 434.8 / 200 000 = 0.0022.
 */
const ES = 200_000;
const CRUSHED = 0.0035; // 3.1.7
const GAMMA = { c: 1.5, s: 1.15 };
const ALPHA = 0.85; // αcc: 1 is recommended, and less asked for by several annexes
const CREEP = 1.5; // effective, of usual columns

const area = (d: number) => (Math.PI * d * d) / 4;
/**
 * Design values with the material factors already taken off. For fc = 30 and fy = 500: fcd = 17,
 * fyd = 434.8, fctm = 2.9.
 */
export const strengths = ({ fc, fy }: Pick<Concrete, 'fc' | 'fy'>) => ({
  fcd: (ALPHA * fc) / GAMMA.c, fyd: fy / GAMMA.s, fctm: fc <= 50 ? 0.3 * fc ** (2 / 3) : 2.12 * Math.log(1 + (fc + 8) / 10), // table 3.1
});

/// What the section holds when its neutral axis lies x below the pressed face.
function at({ b, h, layers, fc, fy }: RcSection, x: number) {
  const { fcd, fyd } = strengths({ fc, fy });
  // Above fc = 50 the stress block gets shallower and weaker: at fc = 70, lambda = 0.75 and eta =
  // 0.9.
  const lambda = fc <= 50 ? 0.8 : 0.8 - (fc - 50) / 400;
  const eta = fc <= 50 ? 1 : 1 - (fc - 50) / 200;
  // Held at h, so a deep neutral axis presses the whole section evenly and the concrete's moment
  // falls to zero.
  const a = Math.min(lambda * x, h);
  let [P, M] = [eta * fcd * b * a, (eta * fcd * b * a * (h - a)) / 2];
  for (const { d, As } of layers) {
    // Plane sections give the strain by similar triangles from the crushed edge, negative beyond
    // the axis, so x must be above zero. A bar inside the block loses eta · fcd, because the
    // concrete it displaces was already counted in the line for P.
    const stress = Math.max(-fyd, Math.min(fyd, (ES * CRUSHED * (x - d)) / x)) - (d < a ? eta * fcd : 0);
    P += As * stress;
    // Moments are about mid-depth. A pulled bar below it has a negative stress and a negative arm,
    // so it adds to M.
    M += As * stress * (h / 2 - d);
  }
  return { P, M };
}

/**
 * Safety factors sit in the materials here, so the phi in the field names carries no further
 * reduction. The shape is shared with the ACI code so that pmRatio and momentAt can read both.
 */
export function outline(section: RcSection): Outline {
  const { b, h, layers } = section;
  const { fcd, fyd } = strengths(section);
  const steel = layers.reduce((sum, { As }) => sum + As, 0);
  // Under even pressure the strain stops at 0.002, so steel gives at most 400 N/mm² even where fyd
  // is 434.8.
  const most = fcd * (b * h - steel) + Math.min(fyd, 0.002 * ES) * steel;
  // The neutral axis rises from 3h in steps of 5 per cent to about 0.007h. The order from pressure
  // to tension matters, since the readers join neighbouring points by straight lines.
  const points = Array.from({ length: 120 }, (_, k) => {
    const { P, M } = at(section, 3 * h * 0.95 ** k);
    return { phiMn: Math.max(0, M), phiPn: Math.min(most, P) };
  });
  // Closes the curve at pure tension, where the steel works alone.
  return { phiPnMax: most, points: [...points, { phiMn: 0, phiPn: -fyd * steel }] };
}

interface Slender {
  Ms: ArrayLike<number>; // along the member
  /**
   * Pressure is positive, unlike in RcForces.
   */
  N: number;
  dim: number; // across the bending
  d: number;
  Ac: number;
  omega: number; // As·fyd / Ac·fcd
  fc: number;
  fcd: number;
  fyd: number;
  l0: number;
  sways: boolean;
}

/// 5.8.3.1 and 5.8.8: what a pressed member bends beyond its own moments, and the least moment that its middle sees.
export function curvature({ Ms, N, dim, d, Ac, omega, fc, fcd, fyd, l0, sways }: Slender): { M2: number; middle: number } {
  // Written as a negation so that NaN ends here too. A middle of 0 tells the caller there is no
  // least moment to apply.
  if (!(N > 0)) return { M2: 0, middle: 0 };
  const [first, last] = [Ms[0], Ms[Ms.length - 1]];
  // Sorted by size but with their signs kept: small / large is 1 for even bending and -1 for an S
  // shape.
  const [small, large] = Math.abs(first) > Math.abs(last) ? [last, first] : [first, last];
  const slender = l0 / (dim / Math.sqrt(12));
  const n = N / (Ac * fcd);
  // A middle more than 5 per cent off the straight line between the ends means load between them,
  // and the end moments no longer describe the shape.
  const across = Math.abs(Ms[Math.floor(Ms.length / 2)] - (first + last) / 2) > 0.05 * Math.abs(large);
  // Runs from 0.7 for equal end moments to 2.7 for opposite ones. End moments under 1 N·mm take
  // 0.7, which also avoids dividing by nearly zero.
  const C = sways || across || Math.abs(large) < 1 ? 0.7 : 1.7 - small / large;
  // With N = 500 kN, Ac · fcd = 2720 kN and C = 0.7 the limit is 10.78 / √0.184 = 25.1.
  if (slender <= (20 * 0.7 * 1.1 * C) / Math.sqrt(n)) return { M2: 0, middle: 0 };
  // Lessens the curvature as pressure nears what the section can hold; it stays 1 up to n = 0.4.
  const Kr = Math.min(1, Math.max(0, (1 + omega - n) / (1 + omega - 0.4)));
  const Kphi = Math.max(1, 1 + (0.35 + fc / 200 - slender / 150) * CREEP);
  const M2 = N * ((Kr * Kphi * fyd) / ES / (0.45 * d)) * (l0 ** 2 / 10);
  // Unequal ends of 100 and 50 count as 80 in the middle; 100 and -100 give 20, lifted to the
  // floor of 40.
  const even = sways || across ? Math.abs(large) : Math.max(0.6 * Math.abs(large) + 0.4 * small * Math.sign(large), 0.4 * Math.abs(large));
  return { M2, middle: even + M2 };
}

/// 6.2.2 and 6.2.3, with struts as flat as they may lie; pressure would help and is left out.
export function shearStrength(b: number, d: number, As: number, pull: number, { fc, fy }: Pick<Concrete, 'fc' | 'fy'>, { legs, d: tie, s }: RcForm['tie'], Ac: number): number {
  const { fcd, fyd } = strengths({ fc, fy });
  const k = Math.min(2, 1 + Math.sqrt(200 / d));
  // Tension lowers the stress, so pull is given as a positive force. The second term of the max is
  // a floor for lightly reinforced members.
  const stress = Math.max((0.18 / GAMMA.c) * k * Math.cbrt(100 * Math.min(0.02, As / (b * d)) * fc), 0.035 * k ** 1.5 * Math.sqrt(fc)) - (0.15 * pull) / Ac;
  const plain = Math.max(0, stress) * b * d;
  const Asw = legs * area(tie);
  // Ties that are too sparse or too far apart count for nothing, and the concrete stands alone.
  if (!legs || s > 0.75 * d || Asw / (b * s) < (0.08 * Math.sqrt(fc)) / fy) return plain; // 9.2.2
  const z = 0.9 * d;
  const strut = b * z * 0.6 * (1 - fc / 250) * fcd;
  let tied = 0;
  // Flatter struts cross more ties but are crushed sooner, so the best angle is searched from cot
  // 1 to 2.5. The bound of 2.51 leaves room for rounding in the summed steps.
  for (let cot = 1; cot < 2.51; cot += 0.05) tied = Math.max(tied, Math.min((Asw / s) * z * fyd * cot, strut / (cot + 1 / cot)));
  return Math.max(plain, tied);
}

/// 9.2.1.1
export const leastSteel = (b: number, d: number, concrete: Pick<Concrete, 'fc' | 'fy'>): number => Math.max((0.26 * strengths(concrete).fctm) / concrete.fy, 0.0013) * b * d;

/// A member with its strengths worked out once, to be held against many combinations.
export function enRcMember(b: number, h: number, form: RcForm, concrete: Concrete, { kL, sways, beam }: { kL: { y: number; z: number }; sways: { y: boolean; z: boolean }; beam: boolean }) {
  const { fc, fy, cover } = concrete;
  const { fcd, fyd } = strengths(concrete);
  const bars = rectBars(b, h, form, cover);
  const Ac = b * h;
  const steel = bars.reduce((sum, [, , As]) => sum + As, 0);
  const omega = (steel * fyd) / (Ac * fcd);
  const section = (width: number, deep: number, layers: RcSection['layers']): RcSection => ({ b: width, h: deep, layers, fc, fy });
  // Depths run from the pressed face, so sagging turns the heights over and hogging keeps them.
  // Bending sideways swaps width and depth.
  const sides = { sag: section(b, h, bars.map(([z, , As]) => ({ d: h - z, As }))), hog: section(b, h, bars.map(([z, , As]) => ({ d: z, As }))), flat: section(h, b, bars.map(([, y, As]) => ({ d: y, As }))) };
  const outlines = { sag: outline(sides.sag), hog: outline(sides.hog), flat: outline(sides.flat) };
  const pulled = ({ layers, h: deep }: RcSection) => {
    const own = layers.filter(({ d }) => d > deep / 2);
    const As = own.reduce((sum, each) => sum + each.As, 0);
    // Without bars in the pulled half the depth falls back to 0.8 of the section, so later
    // divisions by d still work.
    return { As, d: As ? own.reduce((sum, each) => sum + each.As * each.d, 0) / As : 0.8 * deep };
  };
  const tension = { sag: pulled(sides.sag), hog: pulled(sides.hog), flat: pulled(sides.flat) };
  // The face with less steel serves for slenderness and shear, whichever way the member bends.
  const worst = tension.sag.As < tension.hog.As ? tension.sag : tension.hog;
  return ({ N, My, Mz, Vy, Vz }: RcForces, note: (check: RcCheck, clause: string, ratio: number) => void): void => {
    const pressed = Math.max(0, ...Array.from(N, (value) => -value));
    // A beam is treated as a column once pressed beyond a tenth: 255 kN for 300 x 500 at fcd = 17.
    const column = !beam || pressed > 0.1 * fcd * Ac;
    const bent = (Ms: ArrayLike<number>, dim: number, d: number, way: 'y' | 'z') => (column ? curvature({ Ms, N: pressed, dim, d, Ac, omega, fc, fcd, fyd, l0: kL[way], sways: sways[way] }) : { M2: 0, middle: 0 });
    const [y, z] = [bent(My, h, worst.d, 'y'), bent(Mz, b, tension.flat.d, 'z')];
    let [sagging, hogging] = [0, 0];
    for (let k = 0; k < N.length; k++) {
      const P = -N[k];
      const faces = beam ? [My[k] >= 0 ? outlines.sag : outlines.hog] : [outlines.sag, outlines.hog];
      sagging = Math.max(sagging, My[k]);
      hogging = Math.max(hogging, -My[k]);
      /// Crooked by l0/400 (5.2) and pressed beside the middle by a thirtieth of the depth (6.1), in one direction at a time.
      const moment = (own: number, { M2, middle }: typeof y, sway: boolean, dim: number, l0: number, crooked: boolean) => {
        // For 500 kN and l0 = 6000 this is 15 mm, or 7.5 kNm.
        const off = column && crooked && P > 0 ? P * (l0 / 400) : 0;
        // A swaying member takes the whole of M2 at every station. A braced one takes half there,
        // and the larger middle moment is held against all stations.
        const all = Math.max(own + off + (sway ? M2 : M2 / 2), middle ? middle + off : 0);
        return crooked && column && P > 0 ? Math.max(all, P * Math.max(20, dim / 30)) : all;
      };
      const of = (crookedY: boolean) => [moment(Math.abs(My[k]), y, sways.y, h, kL.y, crookedY), moment(Math.abs(Mz[k]), z, sways.z, b, kL.z, !crookedY)];
      // Two passes, each with the crookedness in one direction.
      for (const [m, n] of [of(true), of(false)]) {
        const power = column ? powerAt(P / (fcd * Ac + fyd * steel)) : 1;
        // The test on m and n avoids 0 / 0 where the outline has no moment left; a real moment
        // there gives Infinity.
        const both = Math.max(...faces.map((face) => (m ? m / momentAt(face, P) : 0) ** power)) + (n ? n / momentAt(outlines.flat, P) : 0) ** power;
        const ratio = Math.max(...faces.map((face) => pmRatio(face, P, m)), pmRatio(outlines.flat, P, n), both);
        note(y.M2 || z.M2 ? 'buckling' : 'section', y.M2 || z.M2 ? 'EN 1992-1-1 5.8.8' : 'EN 1992-1-1 6.1', ratio);
      }
    }
    if (beam && !column) {
      for (const [M, of] of [[sagging, tension.sag], [hogging, tension.hog]] as const) {
        const least = leastSteel(b, of.d, concrete);
        // Moments below 5 per cent of the greater one, or below 1e3 N·mm, ask for no least steel.
        if (M > 0.05 * Math.max(sagging, hogging) && M > 1e3 && of.As < least) note('rc-least', 'EN 1992-1-1 9.2.1.1', least / (of.As || 1));
      }
    } else if (!beam) {
      // For 300 x 500 the second term asks for 300 mm², and the pressure takes over above about
      // 1304 kN.
      const least = Math.max((0.1 * pressed) / fyd, 0.002 * Ac);
      if (steel < least) note('rc-least', 'EN 1992-1-1 9.5.2', least / (steel || 1));
    }
    const pull = Math.max(0, ...Array.from(N));
    const { tie } = form;
    // Sideways, no more than two legs of the tie are counted.
    note('rc-shear', 'EN 1992-1-1 6.2', Math.max(Vz / shearStrength(b, worst.d, worst.As, pull, concrete, tie, Ac), Vy / shearStrength(h, tension.flat.d, tension.flat.As, pull, concrete, { ...tie, legs: Math.min(2, tie.legs) }, Ac)));
  };
}

/// (5.39)
function powerAt(n: number): number {
  // Also covers tension, where n is negative.
  if (n <= 0.1) return 1;
  // Rises through 1.5 at n = 0.7 to 2 at n = 1; n = 0.4 gives 1.25. A higher power lets the two
  // moments share the section more freely.
  return n <= 0.7 ? 1 + (0.5 * (n - 0.1)) / 0.6 : Math.min(2, 1.5 + (0.5 * (n - 0.7)) / 0.3);
}
