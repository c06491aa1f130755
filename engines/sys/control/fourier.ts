/// The discrete Fourier transform of any length: halving where the length is a power of two, else as a convolution
/// of such a length (L. Bluestein, 1970).

export interface Spectrum {
  re: Float64Array;
  im: Float64Array;
}

export function fourier(re: Float64Array, im: Float64Array): Spectrum {
  const n = re.length;
  if (n < 2) return { re: re.slice(), im: im.slice() };
  return (n & (n - 1)) === 0 ? halved(re, im) : convolved(re, im);
}

/// e^(−iπk²/n) for k = 0 … n − 1. The square is reduced first, or its angle would lose its last digits.
function chirp(n: number): Spectrum {
  const wave = { re: new Float64Array(n), im: new Float64Array(n) };
  for (let k = 0, square = 0; k < n; square = (square + 2 * k + 1) % (2 * n), k++) {
    wave.re[k] = Math.cos((Math.PI * square) / n);
    wave.im[k] = -Math.sin((Math.PI * square) / n);
  }
  return wave;
}

/// jk = (j² + k² − (j − k)²) / 2 turns the transform into a convolution with a chirp.
function convolved(re: Float64Array, im: Float64Array): Spectrum {
  const n = re.length;
  const long = 2 ** Math.ceil(Math.log2(2 * n - 1));
  const wave = chirp(n);
  const [ar, ai, br, bi] = [0, 0, 0, 0].map(() => new Float64Array(long));
  for (let k = 0; k < n; k++) {
    ar[k] = re[k] * wave.re[k] - im[k] * wave.im[k];
    ai[k] = re[k] * wave.im[k] + im[k] * wave.re[k];
    br[k] = br[(long - k) % long] = wave.re[k];
    bi[k] = bi[(long - k) % long] = -wave.im[k];
  }
  const [a, b] = [halved(ar, ai), halved(br, bi)];
  for (let k = 0; k < long; k++) {
    // conjugated, so that the same transform leads back
    const [x, y] = [a.re[k] * b.re[k] - a.im[k] * b.im[k], a.re[k] * b.im[k] + a.im[k] * b.re[k]];
    ar[k] = x;
    ai[k] = -y;
  }
  const back = halved(ar, ai);
  const out = { re: new Float64Array(n), im: new Float64Array(n) };
  for (let k = 0; k < n; k++) {
    const [x, y] = [back.re[k] / long, -back.im[k] / long];
    out.re[k] = x * wave.re[k] - y * wave.im[k];
    out.im[k] = x * wave.im[k] + y * wave.re[k];
  }
  return out;
}

/// Cooley and Tukey: the samples in bit-reversed order, then joined in pairs, fours, eights …
function halved(givenRe: Float64Array, givenIm: Float64Array): Spectrum {
  const n = givenRe.length;
  const [re, im] = [new Float64Array(n), new Float64Array(n)];
  for (let i = 0, j = 0; i < n; i++) {
    re[j] = givenRe[i];
    im[j] = givenIm[i];
    let bit = n >> 1;
    for (; j & bit; bit >>= 1) j ^= bit;
    j |= bit;
  }
  const [cos, sin] = [new Float64Array(n / 2), new Float64Array(n / 2)];
  for (let k = 0; k < n / 2; k++) {
    cos[k] = Math.cos((2 * Math.PI * k) / n);
    sin[k] = -Math.sin((2 * Math.PI * k) / n);
  }
  for (let half = 1; half < n; half *= 2) {
    const stride = n / (2 * half);
    for (let start = 0; start < n; start += 2 * half) {
      for (let k = 0; k < half; k++) {
        const a = start + k;
        const b = a + half;
        const c = cos[k * stride];
        const s = sin[k * stride];
        const x = re[b] * c - im[b] * s;
        const y = re[b] * s + im[b] * c;
        re[b] = re[a] - x;
        im[b] = im[a] - y;
        re[a] += x;
        im[a] += y;
      }
    }
  }
  return { re, im };
}
