/// The electric field around tracks in a cross-section of the board, by finite volumes on a graded grid. From the
/// charge with and without dielectrics follow impedance and delay. Lengths in mm, y from the lower layers upwards.

import { ETA0 } from './formulas';

export interface Slab {
  x0: number;
  x1: number;
  y0: number;
  y1: number;
  er: number;
}

/// The right half of a section that is the same on both sides of x = 0: one track in the middle, or one of a pair.
export interface Section {
  trace: Omit<Slab, 'er'>;
  pair: boolean;
  slabs: Slab[]; // dielectrics, later ones over earlier ones; the rest is air
  planes: { y: number }[]; // below, above or both
}

export interface Mode {
  z0: number; // ohms
  eeff: number;
  delayPsPerMm: number;
  coarse?: number; // z0 before the two solutions were brought together
  fine?: number;
}

export interface FieldResult {
  grid: [columns: number, rows: number];
  iterations: number;
  converged: boolean;
  refined: boolean;
  single?: Mode;
  odd?: Mode;
  even?: Mode;
  zdiff?: number;
  zcommon?: number;
}

const LIGHT = 0.299792458; // mm/ps
const FAR = 25; // how far the section reaches where it is open, in heights and widths

/// Coordinates for one axis, from the first break to the last with every break among them. Cells are smallest at the
/// hot lines and grow with the distance from them.
export function gradedAxis(breaks: readonly number[], hot: readonly number[], smallest: number, ratio = 1.12, largest = Infinity): number[] {
  const wanted = (at: number): number => {
    const far = hot.length ? Math.min(...hot.map((line) => Math.abs(at - line))) : 0;
    return Math.min(largest, smallest + (ratio - 1) * far);
  };
  const axis = [breaks[0]];
  for (let i = 1; i < breaks.length; i++) {
    const [start, end] = [breaks[i - 1], breaks[i]];
    if (end - start <= 1e-12) continue;
    const steps: number[] = [];
    for (let here = start; here < end - 1e-12; ) {
      let d = wanted(here);
      d = Math.min(d, wanted(here + d));
      if (here + d > end - 0.4 * d) d = end - here;
      steps.push(d);
      here += d;
    }
    const scale = (end - start) / steps.reduce((sum, d) => sum + d, 0);
    let at = start;
    for (const d of steps.slice(0, -1)) axis.push((at += d * scale));
    axis.push(end);
  }
  return axis;
}

/// One solution. `n` sets the grid: cells at the track's edges are this many times smaller than an eighth of the least dimension.
export function traceSection(section: Section, { n = 12 }: { n?: number } = {}): FieldResult {
  const { trace, pair, slabs, planes } = section;
  const [width, height] = [trace.x1 - trace.x0, trace.y1 - trace.y0];
  const heights = planes.map(({ y }) => (y < trace.y0 ? trace.y0 - y : y - trace.y1));
  const reach = FAR * Math.max(width, ...heights);
  const bottom = planes.find(({ y }) => y <= trace.y0)?.y ?? trace.y0 - reach;
  const top = planes.find(({ y }) => y >= trace.y1)?.y ?? trace.y1 + reach;
  const least = Math.min(width * (pair ? 1 : 2), ...heights, ...(pair ? [2 * trace.x0] : []));
  const smallest = Math.min(least / (8 * n), height / n); // the field is steepest at the track's edges

  const within = (low: number, high: number, values: number[]) => [...new Set([low, ...values.filter((value) => value > low && value < high), high])].sort((a, b) => a - b);
  const ratio = 1 + 1.44 / n;
  const right = trace.x1 + reach;
  const xs = gradedAxis(within(0, right, [trace.x0, trace.x1, ...slabs.flatMap(({ x0, x1 }) => [x0, x1])]), pair ? [trace.x0, trace.x1] : [trace.x1], smallest, ratio);
  const ys = gradedAxis(within(bottom, top, [trace.y0, trace.y1, ...slabs.flatMap(({ y0, y1 }) => [y0, y1])]), [trace.y0, trace.y1], smallest, ratio);

  let [iterations, converged] = [0, true];
  const mode = (odd: boolean): Mode => {
    const [air, filled] = [[], slabs].map((dielectrics) => {
      const solved = capacitance(xs, ys, section, dielectrics, odd);
      iterations += solved.iterations;
      converged &&= solved.converged;
      return solved.value * (pair ? 1 : 2);
    });
    const eeff = filled / air;
    return { z0: ETA0 / (air * Math.sqrt(eeff)), eeff, delayPsPerMm: Math.sqrt(eeff) / LIGHT };
  };
  const modes = pair ? { odd: mode(true), even: mode(false) } : { single: mode(false) };
  return { grid: [xs.length, ys.length], iterations, converged, refined: false, ...modes, ...sums(modes) };
}

/// Solves twice, the second time with half the cell size, and carries the trend on to where cells vanish.
export function traceSectionRefined(section: Section, { n = 12 }: { n?: number } = {}): FieldResult {
  const [coarse, fine] = [traceSection(section, { n }), traceSection(section, { n: 2 * n })];
  const carried = (a?: Mode, b?: Mode): Mode | undefined => {
    if (!a || !b) return undefined;
    const on = (key: 'z0' | 'eeff' | 'delayPsPerMm') => 2 * b[key] - a[key];
    return { z0: on('z0'), eeff: on('eeff'), delayPsPerMm: on('delayPsPerMm'), coarse: a.z0, fine: b.z0 };
  };
  const modes = section.pair ? { odd: carried(coarse.odd, fine.odd), even: carried(coarse.even, fine.even) } : { single: carried(coarse.single, fine.single) };
  return { grid: fine.grid, iterations: coarse.iterations + fine.iterations, converged: coarse.converged && fine.converged, refined: true, ...modes, ...sums(modes) };
}

function sums({ odd, even }: { odd?: Mode; even?: Mode }): { zdiff?: number; zcommon?: number } {
  return odd && even ? { zdiff: 2 * odd.z0, zcommon: even.z0 / 2 } : {};
}

/// The charge on the half section's track at one volt, in units of the permittivity of free space: twice the energy
/// of the field, found by conjugate gradients with an incomplete factorisation.
function capacitance(xs: readonly number[], ys: readonly number[], { trace, planes }: Section, slabs: readonly Slab[], odd: boolean): { value: number; iterations: number; converged: boolean } {
  const [nx, ny] = [xs.length, ys.length];
  const size = nx * ny;
  const permittivity = (x: number, y: number): number => slabs.findLast((slab) => x > slab.x0 && x < slab.x1 && y > slab.y0 && y < slab.y1)?.er ?? 1;
  // what flows per volt to the node on the right and to the one above
  const [east, north] = [new Float64Array(size), new Float64Array(size)];
  for (let j = 0; j + 1 < ny; j++) {
    for (let i = 0; i + 1 < nx; i++) {
      const [dx, dy] = [xs[i + 1] - xs[i], ys[j + 1] - ys[j]];
      const er = permittivity(xs[i] + dx / 2, ys[j] + dy / 2);
      const at = j * nx + i;
      east[at] += (er * dy) / (2 * dx);
      east[at + nx] += (er * dy) / (2 * dx);
      north[at] += (er * dx) / (2 * dy);
      north[at + 1] += (er * dx) / (2 * dy);
    }
  }
  const volts = new Float64Array(size);
  const fixed = new Uint8Array(size);
  const grounded = (x: number, y: number) => (odd && x === 0) || y === ys[0] || y === ys[ny - 1] || planes.some((plane) => plane.y === y);
  ys.forEach((y, j) =>
    xs.forEach((x, i) => {
      const live = x >= trace.x0 && x <= trace.x1 && y >= trace.y0 && y <= trace.y1;
      if (live) volts[j * nx + i] = 1;
      if (live || grounded(x, y)) fixed[j * nx + i] = 1;
    }),
  );

  const total = new Float64Array(size);
  for (let k = 0; k < size; k++) total[k] = east[k] + north[k] + (k % nx ? east[k - 1] : 0) + (k >= nx ? north[k - nx] : 0);
  /// What flows out of every free node.
  const flow = (v: Float64Array, out: Float64Array) => {
    for (let k = 0; k < size; k++) {
      if (fixed[k]) {
        out[k] = 0;
        continue;
      }
      let sum = total[k] * v[k];
      if (east[k]) sum -= east[k] * v[k + 1];
      if (north[k]) sum -= north[k] * v[k + nx];
      if (k % nx) sum -= east[k - 1] * v[k - 1];
      if (k >= nx) sum -= north[k - nx] * v[k - nx];
      out[k] = sum;
    }
  };

  // incomplete factors; what is dropped goes to the diagonal, so that even fields are met well
  const [lowEast, lowNorth] = [east.slice(), north.slice()];
  for (let k = 0; k < size; k++) {
    if (fixed[k] || fixed[k + 1]) lowEast[k] = 0;
    if (fixed[k] || fixed[k + nx]) lowNorth[k] = 0;
  }
  const pivot = new Float64Array(size);
  for (let k = 0; k < size; k++) {
    let d = total[k];
    if (k % nx && lowEast[k - 1]) d -= (lowEast[k - 1] * (lowEast[k - 1] + 0.97 * lowNorth[k - 1])) / pivot[k - 1];
    if (k >= nx && lowNorth[k - nx]) d -= (lowNorth[k - nx] * (lowNorth[k - nx] + 0.97 * lowEast[k - nx])) / pivot[k - nx];
    pivot[k] = d;
  }
  const condition = (r: Float64Array, z: Float64Array) => {
    for (let k = 0; k < size; k++) z[k] = (r[k] + (k % nx ? lowEast[k - 1] * z[k - 1] : 0) + (k >= nx ? lowNorth[k - nx] * z[k - nx] : 0)) / pivot[k];
    for (let k = size - 1; k >= 0; k--) {
      if (lowEast[k]) z[k] += (lowEast[k] * z[k + 1]) / pivot[k];
      if (lowNorth[k]) z[k] += (lowNorth[k] * z[k + nx]) / pivot[k];
    }
  };
  const dot = (a: Float64Array, b: Float64Array) => {
    let sum = 0;
    for (let k = 0; k < size; k++) sum += a[k] * b[k];
    return sum;
  };

  const [r, z, q] = [new Float64Array(size), new Float64Array(size), new Float64Array(size)];
  flow(volts, r);
  for (let k = 0; k < size; k++) r[k] = -r[k];
  condition(r, z);
  const p = z.slice();
  let rz = dot(r, z);
  const enough = 1e-14 * rz; // leaves the charge right to more than six digits
  let iterations = 0;
  for (; rz > enough && iterations < 2000; iterations++) {
    flow(p, q);
    const step = rz / dot(p, q);
    for (let k = 0; k < size; k++) {
      volts[k] += step * p[k];
      r[k] -= step * q[k];
    }
    condition(r, z);
    const next = dot(r, z);
    for (let k = 0; k < size; k++) p[k] = z[k] + (next / rz) * p[k];
    rz = next;
  }

  let value = 0;
  for (let k = 0; k < size; k++) {
    if (east[k]) value += east[k] * (volts[k + 1] - volts[k]) ** 2;
    if (north[k]) value += north[k] * (volts[k + nx] - volts[k]) ** 2;
  }
  return { value, iterations, converged: rz <= enough };
}
