/// Straight stairs made in a workshop: laid out by a set of rules, and taken apart into strings, treads, landings, posts
/// and rails with the section that each is cut from. Nothing here knows of a model. Lengths are mm, masses kg.

import { csvText } from '../../../base/csv';
import { railingParts } from '../railings/railing-parts';

/**
 * Lengths in mm. Solve holds a layout against these with half a millimetre to spare, and a breach
 * is listed as a problem instead of stopping the layout. The opening only sets the baluster gap
 * that a new record starts with.
 */
export interface SteelRule {
  id: string;
  riser: { min: number; max: number };
  going: { min: number; max: number };
  width: number; // the least
  flightRise: number; // that a flight may climb
  landing: number; // the least depth
  handrail: { min: number; max: number };
  /**
   * Where given, its upper end replaces that of the handrail when the rail is judged, and its
   * middle is the height a new record starts with: 1050 for plant.
   */
  topRailAsHandrail?: { min: number; max: number };
  opening: number; // the largest in a guard; 0 for any
}

/// Starting values for a draft; what holds at a place is told by the regulations in force there.
export const RULES: Readonly<Record<string, SteelRule>> = {
  public: { id: 'public', riser: { min: 100, max: 180 }, going: { min: 280, max: 350 }, width: 1000, flightRise: 3600, landing: 1000, handrail: { min: 865, max: 965 }, opening: 100 },
  plant: { id: 'plant', riser: { min: 140, max: 225 }, going: { min: 210, max: 310 }, width: 600, flightRise: 3000, landing: 800, handrail: { min: 900, max: 1000 }, topRailAsHandrail: { min: 1000, max: 1100 }, opening: 500 },
  service: { id: 'service', riser: { min: 150, max: 240 }, going: { min: 200, max: 300 }, width: 560, flightRise: 3700, landing: 760, handrail: { min: 760, max: 965 }, opening: 480 },
};
export const DEFAULT_RULE = 'public';
export const TREAD_TYPES = ['folded', 'chequer', 'grating'] as const;
export type TreadType = (typeof TREAD_TYPES)[number];
const FIXES = ['auto', 'bolt', 'weld'] as const;
const RAILS = ['both', 'left', 'right', 'none'] as const;
const INFILLS = ['balusters', 'midrail', 'none'] as const;

/**
 * Kept flat because clean walks over the names that defaults gives: a new field needs a value
 * there or it is dropped, and a new number needs a range in LIMITS unless any finite value will
 * do.
 */
export interface SteelRecord {
  gen: 1;
  rule: string;
  x: number; // the middle of the start line
  y: number;
  z: number;
  /**
   * Turns counter-clockwise from the x axis of the plan; see placesOf.
   */
  dir: number; // degrees
  rise: number;
  run: number; // 0: as the rule has it
  width: number;
  treadType: TreadType;
  stringer: string;
  material: string;
  /**
   * Thickness of folded and chequer treads, of their lips and of the landing plate. Grating treads
   * take theirs from the bars, but the landing plate still uses this one.
   */
  t: number;
  nosing: number;
  fold: number;
  bolt: number;
  barDepth: number;
  barT: number;
  barPitch: number;
  fix: (typeof FIXES)[number];
  endCuts: string;
  postBase: boolean;
  baseT: number;
  anchor: number;
  landings: number; // −1: as many as the rule wants
  landingDepth: number; // 0: as deep as the rule wants, and the stair is wide
  landingPosts: boolean;
  postSection: string;
  crossSection: string;
  rails: (typeof RAILS)[number];
  /**
   * Height of the handrail's top over the line of the noses, or over the landing.
   */
  railTop: number;
  railSection: string;
  postSection2: string;
  postSpacing: number;
  infill: (typeof INFILLS)[number];
  balusterBar: string;
  balusterGap: number;
}

/**
 * The id may come from outside, so only own keys count: a name like "constructor" would otherwise
 * fetch something from the prototype. Unknown ids get the default rule.
 */
const ruleOf = (id: string): SteelRule => (Object.hasOwn(RULES, id) ? RULES[id] : RULES[DEFAULT_RULE]);

/**
 * The rule moves two values besides its own id. The rail starts in the middle of the allowed
 * range, (865 + 965) / 2 = 915 for public, and the baluster gap is the rule's opening but at most
 * 100.
 */
export function defaults(id = DEFAULT_RULE): SteelRecord {
  const rule = ruleOf(id);
  const range = rule.topRailAsHandrail ?? rule.handrail;
  return {
    gen: 1, rule: rule.id, x: 0, y: 0, z: 0, dir: 0, rise: 3000, run: 0, width: 1000, treadType: 'folded', stringer: 'C10x15.3', material: 'A36',
    t: 4, nosing: 25, fold: 40, bolt: 12, barDepth: 25, barT: 5, barPitch: 30,
    fix: 'auto', endCuts: 'floor', postBase: true, baseT: 12, anchor: 16,
    landings: -1, landingDepth: 0, landingPosts: true, postSection: 'HSS4x4x1/4', crossSection: 'L3x3x1/4',
    rails: 'both', railTop: Math.round((range.min + range.max) / 2), railSection: 'Pipe1-1/2STD', postSection2: 'PL25x25', postSpacing: 1200,
    infill: 'balusters', balusterBar: 'PL16x16', balusterGap: rule.opening > 0 ? Math.min(rule.opening, 100) : 100,
  };
}

/// What sizes may be; anything else makes a record unusable.
const LIMITS: Partial<Record<keyof SteelRecord, readonly [number, number]>> = {
  rise: [150, 60_000], run: [0, 200_000], width: [300, 5000], t: [2, 50], nosing: [0, 60], fold: [0, 150], bolt: [6, 30], barDepth: [10, 100], barT: [2, 12], barPitch: [10, 60],
  baseT: [4, 60], anchor: [6, 40], landings: [-1, 20], landingDepth: [0, 6000], railTop: [500, 1500], postSpacing: [300, 3000], balusterGap: [20, 1000],
};

/// A record from outside, or nothing when it can't be made valid.
export function clean(raw: unknown): SteelRecord | null {
  // Arrays and null are objects to typeof as well, so they are turned away by name.
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return null;
  const given = raw as Record<string, unknown>;
  // The rule comes first since the other defaults depend on it. The base then holds a known id,
  // which is why the loop below passes over "rule".
  const base = defaults(typeof given.rule === 'string' ? given.rule : DEFAULT_RULE);
  const record = { ...base } as Record<string, unknown>;
  // Going by the names of the base drops unknown fields of the input and leaves the default
  // wherever a value is missing or null.
  for (const [name, usual] of Object.entries(base)) {
    const value = given[name];
    if (name === 'gen' || name === 'rule' || value === undefined || value === null) continue;
    if (typeof usual === 'number') {
      // Numbers written as text are taken, so "1200" works; "high" becomes NaN and the whole
      // record is refused. Position and direction have no entry in LIMITS and may be any finite
      // number.
      const number = Number(value);
      const [least, most] = LIMITS[name as keyof SteelRecord] ?? [-Infinity, Infinity];
      if (!Number.isFinite(number) || number < least || number > most) return null;
      record[name] = number;
    } else if (typeof usual === typeof value) record[name] = value;
  }
  // Text outside the known choices falls back to the default, unlike a bad number, which refuses
  // the record.
  const choice = <T extends string>(name: keyof SteelRecord, all: readonly T[]) => {
    if (!all.includes(record[name] as T)) record[name] = base[name];
  };
  choice('treadType', TREAD_TYPES);
  choice('fix', FIXES);
  choice('rails', RAILS);
  choice('infill', INFILLS);
  // Rounded only after the range check, so −1 stays the sign for "as the rule wants" and 1.4
  // becomes one landing.
  record.landings = Math.round(record.landings as number);
  return record as unknown as SteelRecord; // every field of the defaults, each of its type
}

// ---- layout

export type Point3 = readonly [number, number, number];

/**
 * One straight piece between two points of the model. The distance between them is the length to
 * cut, and for treads and plates that line runs across the stair, so their depth is in the profile
 * name.
 */
export interface SteelPart {
  profileName: string;
  start: Point3;
  end: Point3;
  rotation: number; // degrees about its own axis
  position: 'top' | 'bottom' | 'axis'; // which of its faces the line runs along
  /**
   * cutList strips the number and the side letter from the end, so a new kind of group has to keep
   * to this pattern for its pieces to be counted together.
   */
  group: string; // "Flight 1L"
  role: string;
}

export interface SteelFlight {
  n: number; // from 1
  risers: number;
  /**
   * One less than the risers: the last riser leads onto the landing or the upper floor, which
   * needs no tread of its own.
   */
  treads: number;
  start: { along: number; up: number };
  end: { along: number; up: number };
}
export interface SteelLanding {
  n: number;
  along: readonly [number, number];
  up: number;
  width: number;
  depth: number;
}
export interface SteelRail {
  key: string; // "1L", "P1L" on a landing
  side: 'left' | 'right';
  flight: number;
  posts: number;
  balusters: number;
}

export interface SteelLayout {
  rec: SteelRecord;
  rule: SteelRule;
  n: number; // risers
  riser: number;
  going: number;
  landingDepth: number;
  flights: SteelFlight[];
  landings: SteelLanding[];
  rails: SteelRail[];
  parts: SteelPart[];
  stats: { treadCount: number };
  /**
   * A layout with problems is still complete, except when the going is too small to draw; then
   * flights, landings, rails and parts stay empty.
   */
  problems: string[]; // what the rule doesn't allow: "riser", "going", "width", "landing", "flight", "rail"
}

const STEP = 630; // mm: two risers and a going
/**
 * Measured square to the string. Balusters also start this far above the walking line.
 */
const EDGE = 40; // mm that a string stands over the noses
const STRING = { deep: 254, wide: 66 }; // of the usual channel; others are a little off its axis

/// `boxOf` gives a section's size, so that strings lie beside the treads and posts under the landings.
export function solve(rec: SteelRecord, boxOf: (section: string) => { width: number; depth: number } | null = () => null): SteelLayout {
  const rule = ruleOf(rec.rule);
  // The fewest risers that keep to the greatest height, and at least two. The tiny allowance keeps
  // 4500 / 180 at 25 when division leaves a trace above it.
  const n = Math.max(2, Math.ceil(rec.rise / rule.riser.max - 1e-6));
  const riser = rec.rise / n;
  const perFlight = Math.max(2, Math.floor(rule.flightRise / riser + 1e-6));
  // Half the risers is the upper bound, so that each flight has two risers and hence a tread. With
  // 17 risers and 20 landings asked for, that gives 8 flights, not 21.
  const count = Math.min(Math.floor(n / 2), rec.landings >= 0 ? rec.landings + 1 : Math.ceil(n / perFlight));
  const landingDepth = rec.landingDepth || Math.max(rule.landing, rec.width);
  const treadCount = n - count;
  // Two risers and a going should make 630, within the rule's range: a riser of 150 gives 330,
  // while 180 would give 270 and is lifted to 280 under the public rule.
  const wanted = Math.min(rule.going.max, Math.max(rule.going.min, STEP - 2 * riser));
  // With a given run the landings are taken off first. A run of 8000 with one landing of 1000 and
  // 23 treads leaves 7000 / 23 = 304 for each; too many landings can make this negative, which is
  // caught further down.
  const going = rec.run > 0 && treadCount > 0 ? (rec.run - (count - 1) * landingDepth) / treadCount : wanted;
  const off = (value: number, { min, max }: { min: number; max: number }) => value < min - 0.5 || value > max + 0.5;
  // What is left over goes to the lower flights, one riser each: 25 in two flights makes 13 and
  // 12.
  const risersOf = Array.from({ length: count }, (_, i) => Math.floor(n / count) + (i < n % count ? 1 : 0));
  const problems = [
    ...(off(riser, rule.riser) ? ['riser'] : []),
    ...(off(going, rule.going) ? ['going'] : []),
    ...(rec.width < rule.width ? ['width'] : []),
    ...(count > 1 && landingDepth < rule.landing ? ['landing'] : []),
    ...(Math.max(...risersOf) * riser > rule.flightRise + 0.5 ? ['flight'] : []),
    ...(rec.rails !== 'none' && off(rec.railTop, { min: rule.handrail.min, max: rule.topRailAsHandrail?.max ?? rule.handrail.max }) ? ['rail'] : []),
  ];

  const layout: SteelLayout = { rec, rule, n, riser, going, landingDepth, flights: [], landings: [], rails: [], parts: [], stats: { treadCount }, problems };
  // Written as a negation so that NaN ends here too. The set keeps "going" from being listed twice
  // when the range check has found it already.
  if (!(going > 50)) return { ...layout, problems: [...new Set([...problems, 'going'])] };
  let [along, up] = [0, 0];
  for (const [i, risers] of risersOf.entries()) {
    const start = { along, up };
    // The last riser climbs without a tread behind it, so 13 risers of 180 with a going of 280
    // move 3360 along and 2340 up.
    along += (risers - 1) * going;
    up += risers * riser;
    layout.flights.push({ n: i + 1, risers, treads: risers - 1, start, end: { along, up } });
    if (i === count - 1) break;
    layout.landings.push({ n: i + 1, along: [along, along + landingDepth], up, width: rec.width, depth: landingDepth });
    along += landingDepth;
  }
  // The helpers push into the arrays of this same layout. They need its riser and going, and the
  // flights and landings must all be placed before.
  for (const flight of layout.flights) flightParts(layout, flight, boxOf);
  for (const landing of layout.landings) landingParts(layout, landing, boxOf);
  return layout;
}

/// Places along the stair, to its left and up, as points of the plan.
function placesOf({ rec: { x, y, z, dir } }: SteelLayout): (along: number, across: number, up: number) => Point3 {
  // Across is positive to the left of someone climbing, which fits the signs in SIDES.
  const [c, s] = [Math.cos((dir * Math.PI) / 180), Math.sin((dir * Math.PI) / 180)];
  return (along, across, up) => [x + c * along - s * across, y + s * along + c * across, z + up];
}

/**
 * Sizes in a name are rounded to a hundredth, because cutList puts pieces together by name and
 * stray digits would part alike plates.
 */
const trim = (value: number): number => Math.round(value * 100) / 100;
const plate = (t: number, b: number): string => `PL${trim(t)}x${trim(b)}`;
const SIDES = [['left', 'L', 1], ['right', 'R', -1]] as const;

function flightParts(layout: SteelLayout, { n, treads, start, end }: SteelFlight, boxOf: (section: string) => { width: number; depth: number } | null): void {
  const { rec, riser, going, parts } = layout;
  const at = placesOf(layout);
  const half = rec.width / 2;
  const add = (profileName: string, from: Point3, to: Point3, role: string, group = `Flight ${n}`, position: SteelPart['position'] = 'axis', rotation = 0) =>
    parts.push({ profileName, start: from, end: to, rotation, position, group, role });

  // Each tread reaches under the next by the nosing: 280 + 25 = 305 deep.
  const deep = going + rec.nosing;
  const grating = rec.treadType === 'grating';
  for (let j = 0; j < treads; j++) {
    const z = start.up + (j + 1) * riser;
    const s = start.along + j * going;
    // The tread covers s − nosing to s + going. With 280 and 25 that is −25 to 280, so its middle
    // is 127.5 past the riser.
    const middle = s + (going - rec.nosing) / 2;
    const name = grating ? 'Grating tread' : rec.treadType === 'chequer' ? 'Chequer plate tread' : 'Folded tread';
    add(plate(grating ? (rec.barDepth * rec.barT) / rec.barPitch : rec.t, deep), at(middle, -half, z), at(middle, half, z), name, undefined, 'top');
    if (rec.treadType !== 'folded' || !(rec.fold > 0)) continue;
    // Half the thickness inwards, so that the outer faces of the lips are flush with the front and
    // back edges of the tread.
    for (const edge of [s - rec.nosing + rec.t / 2, s + going - rec.t / 2]) {
      // The lip hangs below the plate: with t 4 and a fold of 40 its middle is 24 under the
      // walking surface. The quarter turn stands it upright.
      const low = z - rec.t - rec.fold / 2;
      add(plate(rec.t, rec.fold), at(edge, -half, low), at(edge, half, low), 'Tread lip', undefined, 'axis', 90);
    }
  }

  // strings run a little above the noses; the lower end stands on what the flight begins on
  const box = boxOf(rec.stringer) ?? { width: STRING.wide, depth: STRING.deep };
  const pitch = riser / going;
  // Turns a size measured square to the string into an upright one. For 180 over 280 it is 1.19.
  const long = Math.hypot(1, pitch);
  // How far the axis hangs below the line of the noses so that the top edge stands EDGE above it:
  // (127 − 40) x 1.19 = 103 for a string 254 deep.
  const drop = (box.depth / 2 - EDGE) * long;
  // The string starts at the nosing unless the lower corner of its square end would then go below
  // the floor. For 180 over 280 and a depth of 254 the second term is (107 + 103 − 180) / 0.643 =
  // 47, so it starts 47 past the first riser.
  const from = Math.max(-rec.nosing, (box.depth / 2 / long + drop - riser) / pitch);
  const to = end.along - start.along;
  const axis = (s: number) => start.up + riser + s * pitch - drop;
  // Puts the inner face of the string at the tread ends: 500 + 33 = 533 for a width of 1000 and a
  // section 66 wide.
  const beside = half + box.width / 2;
  for (const [, letter, sign] of SIDES) {
    add(rec.stringer, at(start.along + from, sign * beside, axis(from)), at(start.along + to, sign * beside, axis(to)), 'Stringer', `Flight ${n}${letter}`, 'axis', sign > 0 ? 0 : 180);
  }
  const nose = (s: number) => start.up + riser + s * pitch;
  // Both ends of the rail are held in by 25 mm. The first number of each pair counts from the foot
  // of the whole stair, while nose counts from the start of this flight.
  addRails(layout, `${n}`, n, beside, [start.along + 25, nose(25)], [end.along - 25, nose(to - 25)]);
}

function landingParts(layout: SteelLayout, { n, along: [from, to], up, depth }: SteelLanding, boxOf: (section: string) => { width: number; depth: number } | null): void {
  const { rec, parts } = layout;
  const at = placesOf(layout);
  const half = rec.width / 2;
  const box = boxOf(rec.stringer) ?? { width: STRING.wide, depth: STRING.deep };
  const cross = boxOf(rec.crossSection) ?? { width: 76, depth: 76 };
  const group = `Landing ${n}`;
  const add = (profileName: string, a: Point3, b: Point3, role: string, position: SteelPart['position'] = 'axis', rotation = 0, side = '') =>
    parts.push({ profileName, start: a, end: b, rotation, position, group: `${group}${side}`, role });
  add(plate(rec.t, depth), at((from + to) / 2, -half, up), at((from + to) / 2, half, up), 'Landing plate', 'top');
  // One near each end and one in the middle, with their tops against the underside of the plate.
  for (const s of [from + cross.width, (from + to) / 2, to - cross.width]) add(rec.crossSection, at(s, -half, up - rec.t), at(s, half, up - rec.t), 'Cross member', 'top');
  const beside = half + box.width / 2;
  for (const [, letter, sign] of SIDES) {
    // Level, so no slope factor is needed: a beam 254 deep has its axis 87 below the landing and
    // its top edge EDGE above it.
    const z = up + EDGE - box.depth / 2;
    add(rec.stringer, at(from, sign * beside, z), at(to, sign * beside, z), 'Landing beam', 'axis', sign > 0 ? 0 : 180, letter);
    if (!rec.landingPosts) continue;
    const post = boxOf(rec.postSection) ?? { width: 102, depth: 102 };
    const wide = post.width + 4 * rec.anchor;
    for (const s of [from + post.width, to - post.width]) {
      // Heights here count from the stair's own z. The post stands on the base plate when there is
      // one, and is shorter by its thickness.
      const foot = rec.postBase ? rec.baseT : 0;
      add(rec.postSection, at(s, sign * beside, foot), at(s, sign * beside, z - box.depth / 2), 'Landing post', 'axis', 0, letter);
      if (rec.postBase) add(plate(rec.baseT, wide), at(s, sign * beside - wide / 2, 0), at(s, sign * beside + wide / 2, 0), 'Base plate', 'bottom', 0, letter);
    }
  }
  addRails(layout, `P${n}`, n, beside, [from, up], [to, up]);
}

/// A rail on each side that has one, from one point of the walking line to another.
function addRails(layout: SteelLayout, name: string, flight: number, beside: number, [s0, z0]: readonly [number, number], [s1, z1]: readonly [number, number]): void {
  const { rec, parts, rails } = layout;
  const at = placesOf(layout);
  // Stretches are measured along the plan, not up the slope. A length of 3310 at a spacing of 1200
  // makes three, and so four points.
  const stretches = Math.max(1, Math.ceil((s1 - s0) / rec.postSpacing));
  const path = Array.from({ length: stretches + 1 }, (_, i): Point3 => [s0 + ((s1 - s0) * i) / stretches, 0, z0 + ((z1 - z0) * i) / stretches]);
  // Reads the second size from a plate name, so PL16x16 gives 16; sections named in another way
  // count as 25.
  const size = (section: string): number => Number(/^PL[\d.]+x([\d.]+)$/.exec(section)?.[1] ?? 25);
  // Worked out once on the middle line and used for both sides, which therefore have alike posts
  // and balusters.
  const { posts, balusters } = railingParts(path, { height: rec.railTop, post: size(rec.postSection2), baluster: size(rec.balusterBar), gap: rec.infill === 'balusters' ? rec.balusterGap : Infinity });
  for (const [side, letter, sign] of SIDES) {
    if (rec.rails !== 'both' && rec.rails !== side) continue;
    const group = `Rail ${name}${letter}`;
    const add = (profileName: string, a: Point3, b: Point3, role: string, position: SteelPart['position'] = 'axis') => parts.push({ profileName, start: a, end: b, rotation: 0, position, group, role });
    const across = sign * beside;
    const line = (height: number): [Point3, Point3] => [at(s0, across, z0 + height), at(s1, across, z1 + height)];
    add(rec.railSection, ...line(rec.railTop), 'Handrail', 'top');
    if (rec.infill === 'midrail') add(rec.railSection, ...line(rec.railTop / 2), 'Midrail', 'top');
    // Posts and balusters end 25 mm under the top of the handrail instead of running through it.
    for (const [s, , z] of posts) add(rec.postSection2, at(s, across, z), at(s, across, z + rec.railTop - 25), 'Rail post');
    for (const [s, , z] of balusters) add(rec.balusterBar, at(s, across, z + EDGE), at(s, across, z + rec.railTop - 25), 'Baluster');
    rails.push({ key: `${name}${letter}`, side, flight, posts: posts.length, balusters: balusters.length });
  }
}

// ---- what the workshop gets

export interface CutRow {
  item: number;
  group: string;
  role: string;
  section: string;
  length: number;
  qty: number;
  unitKg: number;
  totalKg: number;
  note: string;
}
export interface CutList {
  rows: CutRow[];
  totalKg: number;
  count: number;
}

const round = (value: number, digits: number): number => Math.round(value * 10 ** digits) / 10 ** digits;
const lengthOf = ({ start, end }: SteelPart): number => Math.hypot(end[0] - start[0], end[1] - start[1], end[2] - start[2]);
const GRATING = 'equivalent solid plate of the bars (bearing bar depth x thickness / pitch); cross bars and banding not counted';

/// `profileOf` gives each section's mass per metre. Pieces of all flights and both sides fall together.
export function cutList({ parts }: Pick<SteelLayout, 'parts'>, { profileOf }: { profileOf: (name: string) => { mass: number } | null }): CutList {
  // Pieces are alike when section, length, assembly and part agree. The place where they sit is no
  // part of the key.
  const rows = new Map<string, Omit<CutRow, 'item' | 'totalKg'>>();
  for (const part of parts) {
    // Rounded before it goes into the key, or tiny differences in the computed points would split
    // a row.
    const length = round(lengthOf(part), 1);
    // "Flight 2R" becomes "Flight", "Landing 1" becomes "Landing" and "Rail P1L" becomes "Rail".
    const group = part.group.replace(/ ?P?\d+[LR]?$/, '');
    const key = [part.profileName, length, group, part.role].join('|');
    const row = rows.get(key);
    // A section that profileOf doesn't know gets a mass of 0, so it still stands in the list and
    // in the count but adds nothing to the weight.
    if (row) row.qty++;
    else rows.set(key, { group, role: part.role, section: part.profileName, length, qty: 1, unitKg: round(((profileOf(part.profileName)?.mass ?? 0) * length) / 1000, 2), note: part.role.startsWith('Grating') ? GRATING : '' });
  }
  // A fixed language keeps the item numbers the same on each machine.
  const order = new Intl.Collator('en').compare;
  const sorted = [...rows.values()].sort((a, b) => order(a.group, b.group) || order(a.role, b.role) || b.length - a.length);
  // Totals are built from the rounded weights, so that anyone adding up the printed list arrives
  // at the printed sum.
  const numbered = sorted.map((row, i): CutRow => ({ item: i + 1, ...row, totalKg: round(row.unitKg * row.qty, 2) }));
  return { rows: numbered, totalKg: round(numbered.reduce((sum, { totalKg }) => sum + totalKg, 0), 1), count: parts.length };
}

export function cutListCsv({ rows, totalKg }: CutList): string {
  const lines = [
    ['Item', 'Assembly', 'Part', 'Section', 'Length mm', 'Qty', 'Each kg', 'Total kg', 'Note'],
    ...rows.map((row) => [row.item, row.group, row.role, row.section, row.length, row.qty, row.unitKg, row.totalKg, row.note]),
    ['', '', '', '', '', '', 'Total', totalKg, ''],
  ];
  // Plain line ends, and exactly one at the end of the text.
  return `${csvText(lines).replaceAll('\r\n', '\n').trimEnd()}\n`;
}

/// One tread for all, since they are alike.
export function treadDetail({ rec, going, stats }: SteelLayout) {
  // Includes the part under the next tread. The holes are set out on it at 0.3 and 0.7: for 305
  // that is 91.5 and 213.5.
  const depth = round(going + rec.nosing, 1);
  const grating = rec.treadType === 'grating';
  return {
    type: rec.treadType,
    width: rec.width,
    depth,
    t: grating ? round((rec.barDepth * rec.barT) / rec.barPitch, 2) : rec.t,
    nosing: rec.nosing,
    fold: rec.treadType === 'folded' ? rec.fold : 0,
    bolted: rec.fix === 'bolt' || (rec.fix === 'auto' && rec.treadType !== 'chequer'),
    holeD: rec.bolt + 2,
    holeAt: [round(0.3 * depth, 1), round(0.7 * depth, 1)],
    bar: grating ? { depth: rec.barDepth, t: rec.barT, pitch: rec.barPitch } : null,
    count: stats.treadCount,
  };
}

/// What a host needs to write the stair with its flights, landings and railings.
export function bimElement(layout: SteelLayout) {
  // Turns the layout's "along" and "up" into points of the model on the middle line of the stair.
  // Masses aren't known here; cutList gets them from its profileOf.
  const { rec, riser, going, rule, flights, landings, rails } = layout;
  const at = placesOf(layout);
  return {
    kind: 'stair' as const,
    material: rec.material,
    predefined: 'STRAIGHT_RUN_STAIR' as const,
    origin: { x: rec.x, y: rec.y, z: rec.z },
    dir: rec.dir,
    height: rec.rise,
    width: rec.width,
    riser,
    going,
    rule: rule.id,
    flights: flights.map(({ n, risers, treads, start, end }) => ({ n, risers, treads, from: at(start.along, 0, start.up), to: at(end.along, 0, end.up), width: rec.width, riser, going })),
    landings: landings.map(({ n, along: [from, to], up, width, depth }) => ({ n, from: at(from, 0, up), to: at(to, 0, up), width, depth })),
    railings: rails.map((rail) => ({ ...rail, height: rec.railTop })),
    mass: null,
  };
}
