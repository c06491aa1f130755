/// Sines, cosines and arctangents that are the same to the last bit on every machine, which `Math` doesn't promise: what
/// is drawn from one recipe must not differ from host to host. The polynomials are the usual minimax ones for 53 bits.

const HALF_PI_HEAD = 1.57079632673412561417; // 33 bits of π/2
const HALF_PI_TAIL = 6.07710050650619224932e-11;
const SIN = [-1.66666666666666324348e-1, 8.33333333332248946124e-3, -1.98412698298579493134e-4, 2.75573137070700676789e-6, -2.50507602534068634195e-8, 1.58969099521155010221e-10];
const COS = [4.16666666666666019037e-2, -1.38888888888741095749e-3, 2.48015872894767294178e-5, -2.75573143513906633035e-7, 2.0875723212981748279e-9, -1.13596475577881948265e-11];

const polynomial = (terms: readonly number[], z: number): number => terms.reduceRight((sum, term) => sum * z + term);

/// Of x + y, where y is the part of the angle that x has no room for.
function sine(x: number, y: number): number {
  const z = x * x;
  const v = z * x;
  return x - (z * (0.5 * y - v * polynomial(SIN.slice(1), z)) - y - v * SIN[0]);
}
function cosine(x: number, y: number): number {
  const z = x * x;
  const half = 0.5 * z;
  const w = 1 - half;
  return w + (1 - w - half + (z * z * polynomial(COS, z) - x * y));
}

/// Turned by quarters; each negation is written so that no negative zero comes of it.
function inQuadrant(s: number, c: number, n: number): [sin: number, cos: number] {
  switch (((n % 4) + 4) % 4) {
    case 0: return [s, c];
    case 1: return [c, 0 - s];
    case 2: return [0 - s, 0 - c];
    default: return [0 - c, s];
  }
}

/// Of an angle in radians; nothing sensible can be said of very large ones.
export function sinCos(x: number): [sin: number, cos: number] {
  if (!(Math.abs(x) <= 1e5)) return [NaN, NaN];
  const n = Math.round((x * 2) / Math.PI);
  const rest = x - n * HALF_PI_HEAD;
  const tail = n * HALF_PI_TAIL;
  const head = rest - tail;
  const low = rest - head - tail;
  return inQuadrant(sine(head, low), cosine(head, low), n);
}

/// Of an angle in degrees. Quarter turns are exact.
export function sinCosDeg(degrees: number): [sin: number, cos: number] {
  if (!(Math.abs(degrees) <= 5.7e6)) return [NaN, NaN];
  const n = Math.round(degrees / 90);
  const rest = ((degrees - 90 * n) * Math.PI) / 180;
  return rest ? inQuadrant(sine(rest, 0), cosine(rest, 0), n) : inQuadrant(0, 1, n);
}

const ATAN_HIGH = [4.63647609000806093515e-1, 7.85398163397448278999e-1, 9.82793723247329054082e-1, 1.570796326794896558];
const ATAN_LOW = [2.26987774529616870924e-17, 3.06161699786838301793e-17, 1.39033110312309984516e-17, 6.12323399573676603587e-17];
const ATAN = [
  3.33333333333329318027e-1, -1.99999999998764832476e-1, 1.42857142725034663711e-1, -1.1111110405462355788e-1, 9.09088713343650656196e-2, -7.69187620504482999495e-2,
  6.66107313738753120669e-2, -5.83357013379057348645e-2, 4.97687799461593236017e-2, -3.6531572744216915527e-2, 1.62858201153657823623e-2,
];

/// Of a number that isn't negative: brought near zero by a known angle first.
function arctangent(x: number): number {
  if (x < 2 ** -28) return x;
  const [at, y] =
    x < 7 / 16 ? [-1, x]
    : x < 11 / 16 ? [0, (2 * x - 1) / (2 + x)]
    : x < 19 / 16 ? [1, (x - 1) / (x + 1)]
    : x < 39 / 16 ? [2, (x - 1.5) / (1 + 1.5 * x)]
    : [3, -1 / x];
  const rest = y * y * polynomial(ATAN, y * y) * y;
  return at < 0 ? y - rest : ATAN_HIGH[at] - (rest - ATAN_LOW[at] - y);
}

const PI_LOW = 1.2246467991473532e-16;

/// The angle of a direction, in radians.
export function atan2(y: number, x: number): number {
  if (!Number.isFinite(y) || !Number.isFinite(x)) return NaN;
  const down = y < 0 || Object.is(y, -0);
  if (y === 0) return x > 0 || Object.is(x, 0) ? y : down ? -Math.PI : Math.PI;
  if (x === 0) return down ? -Math.PI / 2 : Math.PI / 2;
  const quotient = Math.abs(y / x);
  const z = quotient > 1e300 ? Math.PI / 2 : arctangent(quotient);
  if (x > 0) return down ? 0 - z : z;
  return down ? z - PI_LOW - Math.PI : Math.PI - (z - PI_LOW);
}
