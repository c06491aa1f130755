/// Wind on the walls of a closed building of right angles, as forces on its floors: EN 1991-1-4 with the pressure of the
/// top over the whole height, or the directional procedure of ASCE 7, chapter 27.

/// EN 1991-1-4, table 4.1: z0 and zmin, m.
const TERRAINS = { 0: [0.003, 1], I: [0.01, 1], II: [0.05, 2], III: [0.3, 5], IV: [1, 10] } as const;
/// ASCE 7-16, table 26.11-1: α and zg, m.
const EXPOSURES = { B: [7, 365.76], C: [9.5, 274.32], D: [11.5, 213.36] } as const;
export const GROUNDS = { en: Object.keys(TERRAINS), 'asce-aisc': Object.keys(EXPOSURES) } as const;

/// Straight lines between the points, level beyond them.
function between(points: readonly (readonly [number, number])[], x: number): number {
  const at = points.findIndex(([to]) => x <= to);
  if (at === 0) return points[0][1];
  if (at < 0) return points[points.length - 1][1];
  const [[x0, y0], [x1, y1]] = [points[at - 1], points[at]];
  return y0 + ((y1 - y0) * (x - x0)) / (x1 - x0);
}

/// N/m² at a height in m.
export function peakPressure(speed: number, terrain: string, z: number): number {
  const [z0, zmin] = TERRAINS[terrain as keyof typeof TERRAINS] ?? TERRAINS.II;
  const log = Math.log(Math.max(z, zmin) / z0);
  const mean = 0.19 * (z0 / 0.05) ** 0.07 * log * speed;
  return (1 + 7 / log) * 0.5 * 1.25 * mean ** 2;
}

export function velocityPressure(speed: number, exposure: string, z: number): number {
  const [alpha, zg] = EXPOSURES[exposure as keyof typeof EXPOSURES] ?? EXPOSURES.C;
  return 0.613 * 2.01 * (Math.max(z, 4.57) / zg) ** (2 / alpha) * 0.85 * speed ** 2;
}

export interface WindInput {
  code: 'en' | 'asce-aisc';
  speed: number; // m/s
  ground: string;
  floors: readonly number[]; // heights above the ground, mm, from the lowest
  top: number; // mm
  width: number; // across the wind, mm
  depth: number; // along it, mm
}

/// The force on each floor, N.
export function windStories({ code, speed, ground, floors, top, width, depth }: WindInput): number[] {
  const slim = depth > 0 ? top / depth : 5;
  const roof = top / 1000;
  const pressure = (z: number): number => {
    if (code === 'en') {
      const both = between([[0.25, 1], [1, 1.3], [5, 1.5]], slim); // table 7.1, D and E
      return between([[1, 0.85], [5, 1]], slim) * both * peakPressure(speed, ground, roof);
    }
    const lee = between([[1, 0.5], [2, 0.3], [4, 0.2]], width > 0 ? depth / width : 1);
    return Math.max(770, 0.85 * (0.8 * velocityPressure(speed, ground, z) + lee * velocityPressure(speed, ground, roof)));
  };
  return floors.map((z, at) => {
    const from = (z + (floors[at - 1] ?? 0)) / 2;
    const to = at + 1 < floors.length ? (z + floors[at + 1]) / 2 : Math.max(top, z);
    return (pressure(to / 1000) * (to - from) * width) / 1e6;
  });
}
