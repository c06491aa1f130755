/// Turns what the person did between Record and Stop into a Python script that does it again. It compares two pictures of
/// the model, taken through the tools, and writes what is new or other as their calls. What no tool does is told in
/// comments. Elements that were there before are found again by their place in the tools' lists.

import { pyName, pythonLiteral, Reference } from './tools';

/**
 * Plan coordinates in millimetres, since `near` holds two of them against `MEETING`.
 */
type Point = [x: number, y: number];
type Call = (tool: string, args: Record<string, unknown>) => Promise<Record<string, unknown>>;

/**
 * Followed by its `guid` from one picture to the next, even when it has gone into another wall.
 */
interface Opening {
  guid: string;
  kind: string;
  type: string;
  offset: number;
  width: number;
  height: number;
  sill?: number;
  face?: 'left' | 'right';
  hand?: 'a' | 'b';
}

/**
 * The wall runs from `a` to `b`, and the direction matters: `chainsOf` joins the `b` of one to the
 * `a` of the next. `level` and `levelName` are put in by `snapshot`, from the level whose list the
 * wall came in.
 */
interface Wall {
  guid: string;
  a: Point;
  b: Point;
  through?: Point; // of a curved one: the middle of its arc
  type: string;
  height: number;
  exterior?: 'left' | 'right';
  openings: Opening[];
  level: string; // GlobalId
  levelName: string;
}

/// A column, a stair, a roof …, with the call that draws it.
interface Placed {
  guid: string;
  class: string;
  tool: string;
  /**
   * Compared as JSON text, so another order of the keys counts as a change, too.
   */
  args: Record<string, unknown>;
  level: string; // GlobalId
}

interface GridLine {
  tag: string;
  a: Point;
  b: Point;
}

interface Level {
  name: string;
  guid: string;
  elevation: number;
  height: number;
}

export interface Snapshot {
  levels: Level[];
  walls: Wall[];
  placed: Placed[];
  types: Record<string, number>; // elements by class
  grids: GridLine[];
}

/**
 * `args` may hold a `Reference` in place of a GUID, which the script writes as a variable.
 */
export interface Step {
  tool: string;
  args: Record<string, unknown>;
  as?: string; // the variable that later steps use
}

export interface Recorded {
  text: string;
  steps: number;
  comments: number;
  calls: Step[];
}

export interface Recorder {
  readonly active: boolean;
  start(): Promise<Snapshot>;
  /// How many steps the script would have now.
  count(): Promise<number>;
  stop(): Promise<Recorded>;
  cancel(): void;
}

export function createRecorder(call: Call): Recorder {
  let first: Snapshot | null = null;
  return {
    get active() {
      return first !== null;
    },
    // `first` is set when the whole picture is there, so `active` stays false until then, and also
    // if a tool fails. A second start replaces the earlier picture.
    start: async () => (first = await snapshot(call)),
    async count() {
      // Held in a constant, because `cancel` or `stop` may clear `first` while the second picture
      // is being taken.
      const before = first;
      return before ? difference(before, await snapshot(call)).steps.length : 0;
    },
    async stop() {
      const before = first;
      if (!before) return { text: '', steps: 0, comments: 0, calls: [] };
      const change = difference(before, await snapshot(call));
      // Cleared after the second picture has come. If a tool fails before this, the recording goes
      // on and `stop` can be called again.
      first = null;
      return { text: scriptOf(change), steps: change.steps.length, comments: change.comments.length, calls: change.steps };
    },
    cancel: () => void (first = null),
  };
}

/**
 * Asks the tools one after the other, level by level, and keeps the order of their lists.
 * `lookupsIn` counts places in that order, so sorting or filtering here would make the script find
 * the wrong elements.
 */
async function snapshot(call: Call): Promise<Snapshot> {
  const { levels = [], types = {} } = (await call('model_describe', {})) as unknown as Partial<Snapshot>;
  const walls: Wall[] = [];
  const placed: Placed[] = [];
  /// All of a list, which comes in parts.
  const whole = async <T>(tool: string, key: string, level: string): Promise<T[]> => {
    const all: T[] = [];
    for (;;) {
      // The offset is the number received so far: with 1200 elements in parts of 500, the calls
      // ask from 0, 500 and 1000.
      const { total, [key]: part } = (await call(tool, { level, offset: all.length })) as { total: number } & Record<string, T[]>;
      all.push(...part);
      // An empty part ends the loop as well, or a total that is never reached would keep it asking
      // forever.
      if (!part.length || all.length >= total) return all;
    }
  };
  for (const { guid, name } of levels) {
    walls.push(...(await whole<Wall>('walls_list', 'walls', guid)).map((wall) => ({ ...wall, level: guid, levelName: name })));
    placed.push(...(await whole<Placed>('placed_list', 'elements', guid)).map((each) => ({ ...each, level: guid })));
  }
  // they serve all levels
  const { elements: grids = [] } = levels.length ? ((await call('line_elements_list', { kind: 'grid', level: levels[0].guid })) as { elements?: GridLine[] }) : {};
  // A level without an elevation counts as 0, since `difference` and `levelSteps` calculate with
  // it.
  return { levels: levels.map(({ name, guid, elevation, height }) => ({ name, guid, elevation: elevation ?? 0, height })), walls, placed, types, grids };
}

// ---- what changed

const MEETING = 1; // mm

/**
 * One of three shapes: a wall has `guid` alone, a placed element has `placed` as well, and an
 * opening has `oguid` with `wall` and its index there in `opening`. `level` and `index` are for
 * the first two.
 */
interface Lookup {
  name: string;
  note: string;
  guid?: string; // a wall, or an element that a tool placed …
  placed?: boolean;
  level?: string;
  index?: number;
  oguid?: string; // … or an opening in one
  wall?: Lookup;
  opening?: number;
}

export interface Difference {
  steps: Step[];
  lookups: Lookup[];
  comments: string[];
}

const near = (p: Point, q: Point): boolean => Math.hypot(p[0] - q[0], p[1] - q[1]) <= MEETING;
/**
 * A missing size counts as 0, so undefined against 900 is a change, but undefined against 0 is
 * none.
 */
const sameSize = (a = 0, b = 0): boolean => Math.abs(a - b) <= MEETING;
const counted = (n: number, what: string): string => `${n} ${what}${n > 1 ? 's' : ''}`;

/// New walls that go on from each other, as `walls_add` draws them in one call.
export function chainsOf(walls: readonly Wall[]): Wall[][] {
  // A copy, because the loops below take walls out until none is left.
  const left = [...walls];
  const chains: Wall[][] = [];
  for (let next = left.shift(); next; next = left.shift()) {
    const chain = [next];
    for (;;) {
      const last = chain[chain.length - 1];
      // One `walls_add` carries a single level, type, height and exterior side, so these must
      // agree. Chains grow forward from their last wall: with B–C listed before A–B, the two
      // become separate chains.
      const at = left.findIndex((wall) => wall.level === last.level && (wall.type ?? '') === (last.type ?? '') && wall.exterior === last.exterior && sameSize(wall.height, last.height) && near(wall.a, last.b));
      if (at < 0) break;
      chain.push(...left.splice(at, 1));
    }
    chains.push(chain);
  }
  return chains;
}

/**
 * Matches elements by GUID, and the order of the steps matters: levels and grids, deletions, new
 * walls, changed walls, openings, placed elements, then levels that went. An opening may name a
 * wall drawn before it. Calling `wallBefore`, `openingBefore` or `placedBefore` also adds to
 * `lookups`, so they are called just for what a step really names.
 */
export function difference(before: Snapshot, after: Snapshot): Difference {
  const steps: Step[] = [];
  const comments: string[] = [];
  const { lookups, wallBefore, openingBefore, placedBefore } = lookupsIn(before);
  const known = new Map(before.walls.map((wall) => [wall.guid, wall]));
  // The old wall is kept with the opening, to tell later whether it has moved to another.
  const openingsThen = new Map(before.walls.flatMap((wall) => wall.openings.map((opening) => [opening.guid, { opening, wall }] as const)));
  const named = new Map<string, Reference>(); // new walls, as later steps call them
  const made = new Map<string, Step>(); // the step that draws each

  // by its name a script finds a level in other models, too
  const nameOf = (level: string): string => {
    // A name serves if no other level has it, apart from case and outer spaces. With "Ground" and
    // "ground " in one model, or with an empty name, the GlobalId is used.
    const own = after.levels.find(({ guid }) => guid === level)?.name ?? '';
    return own.trim() && after.levels.filter(({ name }) => name.trim().toLowerCase() === own.trim().toLowerCase()).length === 1 ? own : level;
  };
  const usualHeight = (level: string): number => {
    const own = after.levels.find(({ guid }) => guid === level);
    // The nearest level more than 1 mm higher. With levels at 0 and 3000, the usual height on the
    // lower is 3000; the topmost falls back on its own height.
    const above = after.levels.filter(({ elevation }) => own && elevation > own.elevation + MEETING).sort((a, b) => a.elevation - b.elevation)[0];
    return own ? (above ? above.elevation - own.elevation : own.height) : 0;
  };

  steps.push(...levelSteps(before.levels, after.levels));
  const lines = after.grids.filter(({ tag }) => !before.grids.some((line) => line.tag === tag)).map(({ tag, a, b }) => ({ tag, a, b }));
  // `levels[0]` exists here, since `snapshot` asks for grid lines only when there is a level.
  if (lines.length) steps.push({ tool: 'grid_add', args: { level: nameOf(after.levels[0].guid), lines } });

  // what went, and what a tool draws anew in its place
  const now = new Set(after.walls.map(({ guid }) => guid));
  // Gathered over all walls, so that an opening which changed walls doesn't count as gone.
  const openingsNow = new Set(after.walls.flatMap(({ openings }) => openings.map(({ guid }) => guid)));
  const placedThen = new Map(before.placed.map((each) => [each.guid, each]));
  const placedNow = new Map(after.placed.map((each) => [each.guid, JSON.stringify(each.args)]));
  const other = before.placed.filter(({ guid, args }) => placedNow.has(guid) && placedNow.get(guid) !== JSON.stringify(args));
  const kept = other.filter(({ tool }) => tool === 'equipment_add'); // pipes hang on it
  if (kept.length) comments.push(`${counted(kept.length, 'piece')} of equipment changed: change ${kept.length > 1 ? 'them' : 'it'} by hand.`);
  // These are deleted and drawn again, so their GUIDs are in both `gone` and `added`.
  const anew = new Set(other.filter((each) => !kept.includes(each)).map(({ guid }) => guid));
  const added = after.placed.filter(({ guid }) => !placedThen.has(guid) || anew.has(guid));
  // A wall that went is named alone, without its openings; openings are named where their wall is
  // still there.
  const gone = [
    ...before.walls.flatMap(({ guid, openings }) => (now.has(guid) ? openings.filter((each) => !openingsNow.has(each.guid)).map((each) => openingBefore(each.guid)) : [wallBefore(guid)])),
    ...before.placed.filter(({ guid }) => !placedNow.has(guid) || anew.has(guid)).map(({ guid }) => placedBefore(guid)),
  ];
  const deletion: Step[] = gone.length ? [{ tool: 'elements_delete', args: { guids: gone } }] : [];
  // doors that went into another wall must leave theirs first
  const late = before.walls.some(({ guid, openings }) => !now.has(guid) && openings.some((each) => openingsNow.has(each.guid)));
  if (!late) steps.push(...deletion);

  const fresh = after.walls.filter(({ guid }) => !known.has(guid));
  for (const [i, chain] of chainsOf(fresh).entries()) {
    // The first wall can speak for the whole chain, as `chainsOf` joins only walls that agree in
    // these.
    const [{ a, level, type, height, exterior }] = chain;
    const closed = chain.length > 2 && near(chain[chain.length - 1].b, a);
    // Four walls around a room give five points, the last on the first. `closed` then drops the
    // last and leaves four.
    const points = [a, ...chain.map(({ b }) => b)];
    const curves = chain.flatMap(({ through }, k) => (through ? [{ wall: k, through }] : []));
    // A height is written only if it differs from the usual one by more than 1 mm, so that walls
    // otherwise follow the level in the model where the script runs.
    const step: Step = { tool: 'walls_add', args: { level: nameOf(level), points: closed ? points.slice(0, -1) : points, ...(closed && { closed }), type, ...(!sameSize(height, usualHeight(level)) && { height }), ...(exterior === 'left' && { exterior }), ...(curves.length && { curves }) } };
    steps.push(step);
    chain.forEach(({ guid }, k) => {
      // The variables count from 1 and the places in them from 0: the third wall of the first
      // chain is `walls1[2]`.
      named.set(guid, new Reference(`walls${i + 1}[${k}]`));
      made.set(guid, step);
    });
  }

  for (const wall of after.walls) {
    const old = known.get(wall.guid);
    if (!old) continue;
    // Holds just what differs, so an empty object means that no call is needed.
    const change = { ...(!near(wall.a, old.a) && { a: wall.a }), ...(!near(wall.b, old.b) && { b: wall.b }), ...(wall.type !== old.type && { type: wall.type }) };
    if (Object.keys(change).length) steps.push({ tool: 'walls_change', args: { guid: wallBefore(wall.guid), ...change } });
    else if (!sameSize(wall.height, old.height)) comments.push(`The height of ${placeOf(before, wall.guid)} was changed: change it by hand.`);
  }

  const wallRef = (guid: string): Reference => {
    const step = made.get(guid);
    // Gives the step a variable only once something refers to it: `walls1[2]` becomes `walls1`.
    // Chains that nobody refers to stay plain calls.
    if (step) step.as = named.get(guid)!.text.replace(/\[.*/, '');
    return named.get(guid) ?? wallBefore(guid);
  };
  for (const wall of after.walls) {
    for (const opening of wall.openings) {
      const { guid, kind, type, offset, width, height, sill, face, hand } = opening;
      const then = openingsThen.get(guid);
      const size = { width, height, ...(sill !== undefined && { sill }) };
      if (!then) {
        steps.push({ tool: 'opening_add', args: { wall: wallRef(wall.guid), kind, offset, ...size, type, ...(face === 'right' && { face }), ...(hand === 'b' && { hand }) } });
        continue;
      }
      const other = Object.entries({ offset, ...size }).filter(([key, value]) => !sameSize(value, then.opening[key as 'offset']));
      const moved = then.wall.guid !== wall.guid;
      const turned = { ...(face !== then.opening.face && { face }), ...(hand !== then.opening.hand && { hand }) };
      if (!other.length && !moved && type === then.opening.type && !Object.keys(turned).length) continue;
      // An opening in another wall gets its offset even if the number is the same, since it now
      // counts along that other wall.
      steps.push({ tool: 'opening_change', args: { guid: openingBefore(guid), ...(moved && { wall: wallRef(wall.guid), offset }), ...Object.fromEntries(other), ...(type !== then.opening.type && { type }), ...turned } });
    }
  }

  if (late) steps.push(...deletion);
  steps.push(...placingSteps(added, nameOf));
  for (const { guid, name } of before.levels) if (!after.levels.some((level) => level.guid === guid)) steps.push({ tool: 'level_remove', args: { level: name.trim() || guid } });

  // what no tool does
  const parts = new Set(added.flatMap(({ tool }) => PARTS[tool] ?? []));
  for (const [cls, n] of Object.entries(after.types)) {
    const drawn = (list: readonly Placed[]) => list.filter((each) => each.class === cls).length;
    // The growth of a class less what the placed elements explain. From 5 columns, 3 of them
    // placed, to 8 with 5 placed, it is 8 − 5 − (5 − 3) = 1.
    const more = n - drawn(after.placed) - ((before.types[cls] ?? 0) - drawn(before.placed));
    if (more > 0 && !parts.has(cls) && !/^ifc(wall|wallstandardcase|door|window|openingelement|space|buildingstorey|building|site|grid)$/i.test(cls)) comments.push(`${more} ${cls} more than before.`);
  }
  return { steps, lookups, comments };
}

function levelSteps(before: readonly Level[], after: readonly Level[]): Step[] {
  return after.flatMap(({ guid, name, elevation, height }): Step[] => {
    const old = before.find((level) => level.guid === guid);
    // For the topmost level the list is empty and `Math.min` gives Infinity, so its height never
    // matches and is written out.
    const next = Math.min(...after.map((level) => level.elevation).filter((each) => each > elevation + MEETING));
    const own = sameSize(height, next - elevation) ? {} : { height }; // others reach the next one by themselves
    if (!old) return [{ tool: 'level_add', args: { name, elevation, ...own } }];
    const change = { ...(old.name !== name && { name }), ...(!sameSize(old.elevation, elevation) && { elevation }), ...(!sameSize(old.height, height) && own) };
    // The level goes by its old name, as this very call may rename it. Each level that moved has
    // its own step, so those above are told to stay.
    return Object.keys(change).length ? [{ tool: 'level_change', args: { level: old.name.trim() || guid, ...change, above: 'stay' } }] : [];
  });
}

/// Classes of what a tool draws along with the element itself.
const PARTS: Record<string, readonly string[]> = {
  footings_add: ['IfcPile'],
  stair_add: ['IfcStairFlight', 'IfcSlab', 'IfcRailing', 'IfcMember', 'IfcPlate'],
  ramp_add: ['IfcRampFlight', 'IfcSlab', 'IfcRailing'],
  roof_add: ['IfcSlab', 'IfcCovering', 'IfcMember'],
  roof_plane_add: ['IfcSlab'],
};

/// One call for all that differ only in where they stand.
function placingSteps(added: readonly Placed[], nameOf: (level: string) => string): Step[] {
  const steps = new Map<string, Step>();
  for (const { guid, tool, args, level } of added) {
    // The argument that holds exactly one place, if there is one; only such elements can be
    // joined.
    const places = ['points', 'segments'].find((key) => Array.isArray(args[key]) && (args[key] as unknown[]).length === 1);
    // The key is the call with its place blanked out: three columns of one type on one level share
    // it and become one call with three points. Without a single place the GUID is the key, and
    // the element keeps a call of its own.
    const same = places ? JSON.stringify([tool, level, { ...args, [places]: 0 }]) : guid;
    const step = steps.get(same);
    // Adds to the copy made when the step was created, so the arguments in the snapshot stay as
    // they were.
    if (step) (step.args[places!] as unknown[]).push(...(args[places!] as unknown[]));
    else steps.set(same, { tool, args: { level: nameOf(level), ...args, ...(places && { [places]: [...(args[places] as unknown[])] }) } });
  }
  return [...steps.values()];
}

const placeOf = ({ walls }: Snapshot, guid: string): string => {
  const wall = walls.find((each) => each.guid === guid)!;
  return `wall ${indexOn(walls, wall) + 1} on ${wall.levelName || 'its level'}`;
};
/**
 * Counts from 0 within the wall's level, as the tool's list does; `placeOf` adds 1 for people.
 */
const indexOn = (walls: readonly Wall[], { level, guid }: Wall): number => walls.filter((each) => each.level === level).findIndex((each) => each.guid === guid);

/// Names for elements of the first snapshot, each given once.
function lookupsIn(before: Snapshot) {
  // Names come from the length of this list, so an entry must be pushed before the next name is
  // asked for.
  const lookups: Lookup[] = [];
  const nextName = () => `old${lookups.length + 1}`;
  const wallLookup = (guid: string): Lookup => {
    const known = lookups.find((each) => each.guid === guid);
    if (known) return known;
    const wall = before.walls.find((each) => each.guid === guid)!;
    const made = { name: nextName(), note: placeOf(before, guid), guid, level: wall.levelName.trim() || wall.level, index: indexOn(before.walls, wall) };
    lookups.push(made);
    return made;
  };
  return {
    lookups,
    wallBefore: (guid: string) => new Reference(wallLookup(guid).name),
    placedBefore(guid: string) {
      const { class: cls, level } = before.placed.find((each) => each.guid === guid)!;
      const name = nextName();
      // Counted among the placed elements of every class on the level, because `placed_list` is
      // asked by level alone.
      const index = before.placed.filter((each) => each.level === level).findIndex((each) => each.guid === guid);
      lookups.push({ name, note: cls, guid, placed: true, level: before.levels.find((each) => each.guid === level)?.name.trim() || level, index });
      return new Reference(name);
    },
    openingBefore(oguid: string) {
      const known = lookups.find((each) => each.oguid === oguid);
      if (known) return new Reference(known.name);
      const host = before.walls.find(({ openings }) => openings.some(({ guid }) => guid === oguid))!;
      const opening = host.openings.findIndex(({ guid }) => guid === oguid);
      // Must come before `nextName`: it may push the wall, and both would else get the same name.
      // It also puts the wall's line first in the script, which the opening's line reads from.
      const wall = wallLookup(host.guid);
      const made = { name: nextName(), note: `the ${host.openings[opening].kind} on ${wall.note}`, oguid, wall, opening };
      lookups.push(made);
      return new Reference(made.name);
    },
  };
}

// ---- the script

/// Names from the model stand in comments, too: none may go on as code.
const comment = (text: string): string => `# ${text.replace(/[\p{Cc}\u2028\u2029]+/gu, ' ')}`;
const MOST_LISTED = 500; // elements in one answer

/**
 * The lookups are written before any step, because their indexes hold only while the model stands
 * as it did at Record.
 */
export function scriptOf({ steps, lookups, comments }: Difference): string {
  const lines = ['import orvane as wj', ''];
  if (lookups.length) {
    lines.push('# Elements that were there before Record, found again by their place in the lists.');
    for (const { name, note, level, index = 0, wall, opening, placed } of lookups) {
      // Index 1203 gives `offset=1000` and place 203 in that answer; below 500 no offset is
      // written.
      const passed = Math.floor(index / MOST_LISTED) * MOST_LISTED;
      const from = `(level=${pythonLiteral(level)}${passed ? `, offset=${passed}` : ''})`;
      if (placed) lines.push(`${name} = wj.placed_list${from}["elements"][${index - passed}]["guid"]  ${comment(note)}`);
      else if (!wall) lines.push(`${name}_w = wj.walls_list${from}["walls"][${index - passed}]`, `${name} = ${name}_w["guid"]  ${comment(note)}`);
      else lines.push(`${name} = ${wall.name}_w["openings"][${opening}]["guid"]  ${comment(note)}`);
    }
    lines.push('');
  }
  for (const { tool, args, as } of steps) {
    const call = `wj.${tool}(${Object.entries(args).map(([key, value]) => `${pyName(key)}=${pythonLiteral(value)}`).join(', ')})`;
    // The variable holds the list of walls from the answer, so that `walls1[2]` picks one of them.
    lines.push(as ? `${as} = ${call}["walls"]` : call);
  }
  if (comments.length) lines.push(...(steps.length ? [''] : []), ...comments.map(comment));
  return `${lines.join('\n')}\n`;
}
