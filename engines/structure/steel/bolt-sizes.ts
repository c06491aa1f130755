/// Bolts as EN 1993-1-8 has them.

/// Table 3.1, with αv of table 3.4 for threads in the shear plane.
export const BOLT_TABLE: Readonly<Record<string, { fyb: number; fub: number; alphaV: number }>> = {
  4.6: { fyb: 240, fub: 400, alphaV: 0.6 }, 4.8: { fyb: 320, fub: 400, alphaV: 0.5 }, 5.6: { fyb: 300, fub: 500, alphaV: 0.6 }, 5.8: { fyb: 400, fub: 500, alphaV: 0.5 },
  6.8: { fyb: 480, fub: 600, alphaV: 0.5 }, 8.8: { fyb: 640, fub: 800, alphaV: 0.6 }, 10.9: { fyb: 900, fub: 1000, alphaV: 0.5 },
};

export interface BoltClass {
  name: string;
  fyb: number;
  fub: number;
  alphaV: number;
}

export function boltClass(given: string): BoltClass | null {
  const name = given.trim();
  if (!Object.hasOwn(BOLT_TABLE, name)) return null;
  const row = BOLT_TABLE[name];
  const plain = /^(\d)\.\d$/.exec(name);
  return plain && Math.abs(100 * Number(plain[1]) - row.fub) > 1e-9 ? null : { name, ...row };
}

/// Sizes with the area in their thread, mm².
export const BOLTS = [[12, 84.3], [16, 157], [20, 245], [24, 353], [27, 459], [30, 561], [36, 817]] as const;
