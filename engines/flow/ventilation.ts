/// How much air rooms need, and which of their air terminals give it. Plan points are millimetres, airflows L/s.

export interface AirRule {
  mode: 'ach' | 'people';
  ach?: number; // changes an hour
  perPersonLps?: number;
  perM2Lps?: number;
  areaPerPersonM2?: number;
}

export interface AirRoom {
  id: string;
  level: string | number | null;
  areaM2: number;
  volumeM3: number;
  people: number;
  poly: readonly (readonly [number, number])[];
}

export interface AirTerminal {
  id: string;
  p: readonly [number, number];
  level: string | number | null;
  lps: number;
  system: string;
}

/**
 * A number that is missing or not finite counts as zero, so a rule with a part left out still adds
 * up instead of giving NaN.
 */
const sure = (value: number | undefined) => (Number.isFinite(value) ? value! : 0);

export function airNeed({ areaM2, volumeM3, people }: Pick<AirRoom, 'areaM2' | 'volumeM3' | 'people'>, rule: AirRule | undefined): { lps: number; people: number; notes: string[] } {
  if (!rule) return { lps: 0, people: 0, notes: ['vent.norule'] };
  // Three changes an hour in 50 m³ come to 3 × 50 × 1000 / 3600, about 41.7 L/s.
  if (rule.mode === 'ach') return { lps: (sure(rule.ach) * volumeM3 * 1000) / 3600, people: 0, notes: volumeM3 > 0 ? [] : ['vent.novolume'] };
  const each = sure(rule.areaPerPersonM2);
  // A stated head count wins over the floor area. The estimate isn't rounded: 25 m² at 10 m² each
  // makes 2.5 people.
  const count = people > 0 ? people : areaM2 > 0 && each > 0 ? areaM2 / each : 0;
  // With nobody counted, the share for the floor area still stands, and the note tells why the
  // people's share is zero.
  return { lps: count * sure(rule.perPersonLps) + areaM2 * sure(rule.perM2Lps), people: count, notes: count ? [] : ['vent.nopeople'] };
}

/// Whether a point lies in an outline or on its edge.
export function insideRoom([x, y]: readonly [number, number], poly: AirRoom['poly']): boolean {
  if (poly.length < 3) return false;
  let inside = false;
  for (let i = 0, j = poly.length - 1; i < poly.length; j = i++) {
    const [[ax, ay], [bx, by]] = [poly[i], poly[j]];
    const [dx, dy] = [bx - ax, by - ay];
    // A repeated corner makes an edge of no length; dividing by 1 then leaves t at 0 and measures
    // to that corner.
    const t = Math.min(1, Math.max(0, ((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy || 1)));
    if (Math.hypot(x - ax - t * dx, y - ay - t * dy) < 1e-6) return true;
    // Counting just one end of an edge as above y keeps a corner from being crossed twice, and
    // level edges never get as far as the division.
    if (ay > y !== by > y && x < ax + ((y - ay) / (by - ay)) * (bx - ax)) inside = !inside;
  }
  return inside;
}

export interface RoomAir {
  supply: number;
  exhaust: number;
  ids: string[];
}

/// Return air goes back to the rooms, so its grilles give and take nothing.
export function terminalsIn(rooms: readonly AirRoom[], terminals: readonly AirTerminal[]): { rooms: Map<string, RoomAir>; outside: string[] } {
  const found = new Map(rooms.map(({ id }) => [id, { supply: 0, exhaust: 0, ids: [] as string[] }]));
  const outside: string[] = [];
  for (const { id, p, level, lps, system } of terminals) {
    if (system === 'return') continue;
    // A null level on either side matches any level. Where outlines overlap, the first room in the
    // list takes the terminal.
    const room = rooms.find((one) => (one.level === null || level === null || one.level === level) && insideRoom(p, one.poly));
    if (!room) {
      outside.push(id);
      continue;
    }
    const air = found.get(room.id)!;
    // Whatever isn't exhaust by name is added to the supply.
    air[system === 'exhaust' ? 'exhaust' : 'supply'] += lps;
    air.ids.push(id);
  }
  return { rooms: found, outside };
}
