/// Trays and conduits that cables run through: how full they are, and how much the cables in them heat each other.

import type { Cable, Project } from './model';
import { atLeast0, eachLine, fieldsOf, listOf, numbersOf, oneOf, positive, text, type LineFault } from './values';

/// How much of a section cables may fill, in percent: a conduit with one, two and more of them, and a tray.
export const FILL_LIMITS = { conduit1: 53, conduit2: 31, conduit3: 40, tray: 40 } as const;
type Limit = keyof typeof FILL_LIMITS;

export interface Segment {
  id: string;
  name: string;
  kind: 'conduit' | 'tray';
  lengthM: number;
  /**
   * A tray is measured by width and depth, a conduit by innerMm. If one it needs is null, no
   * percentage can be given.
   */
  widthMm: number | null;
  depthMm: number | null;
  innerMm: number | null;
  fillPct: number | null; // its own limit
}

export interface Routes {
  segments: Segment[];
  /**
   * Kept as it was typed, mistakes included; applyRoutes parses it.
   */
  groupText: string;
  groupCite: string;
  limits: Record<Limit, number>;
}

export function cleanRoutes(given: unknown): Routes {
  const { segments, groupText, groupCite, limits } = fieldsOf(given);
  const used = new Set<string>();
  // Limits are read by the names in FILL_LIMITS, so others are dropped. A value that isn't above 0
  // gives way to the usual one, and 150 is cut to 100.
  const own = fieldsOf(limits);
  return {
    segments: listOf(segments).slice(0, 200).map((each, at): Segment => {
      // An entry that isn't a record isn't dropped: it becomes an unnamed tray of length 0.
      const { id, name, kind, lengthM, widthMm, depthMm, innerMm, fillPct } = fieldsOf(each);
      let unique = text(id, 40) || `seg-${at + 1}`;
      // Three ways called "a" become a, a-b and a-b-b. The first keeps its id, so cables routed
      // through "a" still find it.
      while (used.has(unique)) unique += '-b';
      used.add(unique);
      return { id: unique, name: text(name, 80), kind: oneOf(kind, ['conduit', 'tray'], 'tray'), lengthM: atLeast0(lengthM), widthMm: positive(widthMm, null), depthMm: positive(depthMm, null), innerMm: positive(innerMm, null), fillPct: positive(fillPct, null) };
    }),
    groupText: text(groupText, 2000),
    groupCite: text(groupCite, 300),
    limits: Object.fromEntries(Object.entries(FILL_LIMITS).map(([key, value]) => [key, Math.min(100, positive(own[key], value))])) as Record<Limit, number>,
  };
}

/// The circle round equal circles, in diameters of one.
const PACKED = [1, 1, 2, 2.1547, 2.4142, 2.7013, 3, 3, 3.3048, 3.6131, 3.813, 3.9238, 4.0296];
/**
 * The table serves 0 to 12 circles. Beyond that they are taken to fill 0.74 of the round: 20 give
 * √(20 / 0.74) = 5.20. The count must be whole to hit the table.
 */
export const packingFactor = (n: number): number => PACKED[n] ?? Math.sqrt(n / 0.74);

/// Insulation and sheath as they usually are, for cables whose diameter nobody typed.
export function estimateOdMm(mm2: number | null, cores: number | null = 3): number | null {
  if (!mm2 || !(mm2 > 0)) return null;
  // For 2.5 mm² and one core: a conductor of 1.784 mm, with 0.771 mm of insulation on each side,
  // makes 3.327 mm; a sheath of 1.067 mm on each side makes 5.46 mm.
  const conductor = 2 * Math.sqrt(mm2 / Math.PI);
  const core = conductor + 2 * (0.7 + 0.04 * conductor);
  const bundle = core * packingFactor(Math.max(1, Math.round(cores ?? 1)));
  return bundle + 2 * (1 + 0.02 * bundle);
}

export interface GroupTable {
  ok: boolean;
  rows: { count: number; factor: number }[];
  errors: LineFault[];
}

export function parseGroupTable(given: string): GroupTable {
  const rows: GroupTable['rows'] = [];
  const errors = eachLine(given, {}, (line) => {
    const [count, factor] = numbersOf(line);
    if (Number.isNaN(count) && !rows.length) return true; // a heading
    const whole = Math.round(count);
    // Written as negations so that NaN and missing cells fail too. Counts are compared after
    // rounding, and of two equal ones the first stays.
    if (!(count >= 1) || !(factor > 0 && factor <= 1.5) || rows.some((row) => row.count === whole)) return false;
    rows.push({ count: whole, factor });
    return true;
  });
  // applyRoutes takes the first row with a large enough count, which needs rising order.
  rows.sort((a, b) => a.count - b.count);
  return { ok: rows.length > 0 && !errors.length, rows, errors };
}

export interface Fill {
  id: string;
  circuits: string[];
  pct: number | null; // null without a section
  limit: number;
  over: boolean;
}

/// The project with its cables as long as their way, and those that say so derated by their neighbours.
export function applyRoutes(project: Project): { project: Project; fills: Fill[] } {
  const { segments, limits, groupText } = project.routes;
  const byId = new Map(segments.map((segment) => [segment.id, segment]));
  const through = new Map(segments.map(({ id }) => [id, project.circuits.filter(({ cable }) => cable.route.includes(id))]));
  const { rows } = parseGroupTable(groupText);
  // With rows for 2 and 4 circuits, three take the factor for 4, and so do six, as the last row.
  // Without rows it is undefined.
  const groupFactor = (count: number) => (rows.find((row) => row.count >= count) ?? rows[rows.length - 1])?.factor;
  const circuits = project.circuits.map((circuit) => {
    const { cable } = circuit;
    const way = cable.route.filter((id) => byId.has(id));
    if (!way.length) return circuit;
    const routed = way.reduce((sum, id) => sum + byId.get(id)!.lengthM, 0);
    // The fullest segment on the way decides, and the circuit itself is counted.
    const most = Math.max(...way.map((id) => through.get(id)!.length));
    // A way of length 0 leaves the typed length standing, and without a factor from the table the
    // cable keeps its own kGroup.
    const next: Cable = { ...cable, lengthM: routed > 0 ? routed : cable.lengthM, kGroup: (cable.kFromRoute && groupFactor(most)) || cable.kGroup };
    return { ...circuit, cable: next };
  });
  const fills = segments.map((segment): Fill => {
    const own = through.get(segment.id)!;
    const cables = own.flatMap(({ cable, poles }) => {
      // Without a core count, one pole is taken as 3 cores and three poles as 5. A cable of
      // unknown size adds no area but still counts towards the conduit's limit.
      const od = cable.odMm ?? estimateOdMm(cable.sizeMm2, cable.cores ?? Math.min(5, poles + 2));
      return Array.from({ length: cable.parallel }, () => od ?? 0);
    });
    const area = segment.kind === 'tray' ? (segment.widthMm ?? 0) * (segment.depthMm ?? 0) : (Math.PI / 4) * (segment.innerMm ?? 0) ** 2;
    const filled = cables.reduce((sum, od) => sum + (Math.PI / 4) * od * od, 0);
    const pct = area > 0 ? (100 * filled) / area : null;
    // The segment's own limit goes first. Parallel cables count singly, so one circuit with two of
    // them in a conduit falls under conduit2.
    const limit = segment.fillPct ?? limits[segment.kind === 'tray' ? 'tray' : cables.length > 2 ? 'conduit3' : cables.length === 2 ? 'conduit2' : 'conduit1'];
    return { id: segment.id, circuits: own.map(({ id }) => id), pct, limit, over: pct !== null && pct > limit };
  });
  return { project: { ...project, circuits }, fills };
}
