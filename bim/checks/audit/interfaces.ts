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
  box?: Box; // of the service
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

export const INTERFACE_LIMITS = {
  sleeveReach: 0.05, // m beyond a sleeve's box
  slim: 3, // a service so many times as long as wide runs along one axis, and its box tells its section
};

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

/// Services that are wider than the sleeve which they go through.
export function openingRules(crossings: readonly Crossing[], sleeves: readonly Sleeve[], limits: Partial<typeof INTERFACE_LIMITS> = {}): InterfaceFinding[] {
  const { sleeveReach, slim } = { ...INTERFACE_LIMITS, ...limits };
  const size = (box: Box, axis: number) => box[axis + 3] - box[axis];
  const seen = new Set<string>();
  return crossings.flatMap(({ service, host, at, box }): InterfaceFinding[] => {
    const sleeve = at && sleeves.find((each) => each.host === host?.id && [0, 1, 2].every((axis) => at[axis] >= each.box[axis] - sleeveReach && at[axis] <= each.box[axis + 3] + sleeveReach));
    if (!service || !host || !box || !sleeve || seen.has(`${service.id}|${host.id}`)) return [];
    seen.add(`${service.id}|${host.id}`);
    const [long, ...across] = [0, 1, 2].sort((a, b) => size(box, b) - size(box, a));
    if (size(box, long) < slim * size(box, across[0])) return [];
    if (across.every((axis) => box[axis] >= sleeve.box[axis] - 1e-3 && box[axis + 3] <= sleeve.box[axis + 3] + 1e-3)) return [];
    const reason = across.some((axis) => size(box, axis) > size(sleeve.box, axis) + 1e-3) ? 'small' : 'beside';
    const [pipe, wall] = [service.label || service.kind || 'Service', host.label || host.kind || 'Element'];
    return [{ code: 'iface.opening.fit', pair: pairOf(service.discipline, host.discipline), severity: 'warning', about: [{ id: service.id, label: pipe }, { id: host.id, label: wall }], vars: { service: pipe, host: wall, reason } }];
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
