/// Where the work of two disciplines meets: services that go through the building without a sleeve.

export type Box = readonly [x0: number, y0: number, z0: number, x1: number, y1: number, z1: number];

export interface Side {
  id: string;
  label?: string;
  kind?: string;
  discipline?: string;
}

export interface Crossing {
  service?: Side;
  host?: Side;
  at?: readonly [number, number, number];
}

export interface Sleeve {
  host: string; // id of the element that it sits in
  box: Box;
}

export interface InterfaceFinding {
  code: string;
  pair: string; // "architecture|services"
  severity: 'warning' | 'note';
  about: { id: string; label: string }[];
  vars: Record<string, string>;
}

export const INTERFACE_LIMITS = { sleeveReach: 0.05 }; // m beyond a sleeve's box

/// The same for both orders.
export const pairOf = (a?: string, b?: string): string => [a || 'other', b || 'other'].sort().join('|');

export function penetrationRules(crossings: readonly Crossing[], sleeves: readonly Sleeve[] = [], limits: Partial<typeof INTERFACE_LIMITS> = {}): InterfaceFinding[] {
  const { sleeveReach } = { ...INTERFACE_LIMITS, ...limits };
  const seen = new Set<string>();
  return crossings.flatMap(({ service, host, at }): InterfaceFinding[] => {
    if (!service || !host || seen.has(`${service.id}|${host.id}`)) return [];
    seen.add(`${service.id}|${host.id}`);
    const sleeved = at && sleeves.some(({ host: id, box }) => id === host.id && [0, 1, 2].every((axis) => at[axis] >= box[axis] - sleeveReach && at[axis] <= box[axis + 3] + sleeveReach));
    if (sleeved) return [];
    const [pipe, wall] = [service.label || service.kind || 'Service', host.label || host.kind || 'Element'];
    return [{ code: 'iface.penetration', pair: pairOf(service.discipline, host.discipline), severity: 'warning', about: [{ id: service.id, label: pipe }, { id: host.id, label: wall }], vars: { service: pipe, host: wall } }];
  });
}

/// How many findings each pair of disciplines has, by code.
export function byPair(findings: readonly Pick<InterfaceFinding, 'pair' | 'code'>[]): { pair: string; n: number; codes: Record<string, number> }[] {
  const pairs = new Map<string, Record<string, number>>();
  for (const { pair, code } of findings) {
    const codes = pairs.get(pair) ?? {};
    codes[code] = (codes[code] ?? 0) + 1;
    pairs.set(pair, codes);
  }
  return [...pairs].sort(([a], [b]) => (a < b ? -1 : 1)).map(([pair, codes]) => ({ pair, n: Object.values(codes).reduce((sum, n) => sum + n, 0), codes }));
}
