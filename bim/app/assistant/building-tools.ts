/// Tools with which assistants, scripts and add-ons build: walls with their doors and windows, floors, grid lines,
/// furniture and massing. Lengths are millimetres in the plan of the level concerned. Each change is one undo step.

import type { JsonSchema } from '../../../base/json-schema';
import { arcMid, bulgeThrough } from '../../../base/arcs';
import { distance, polygonArea, type Point } from '../../../base/plane';
import { type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import { addMassOption, developOption, readOptionSets, removeMassOption, renameOption, setCurrentOption } from '../../building/massing/mass-options';
import { massingOptions } from '../../building/massing/mass-study';
import { furnishPlan } from '../../checks/fit/furnish-plan';
import { ROOM_KINDS } from '../../checks/fit/furnish';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { placeDrawnFloor } from '../../floors/floor-ops';
import { placeItems } from '../../library/placed';
import { gridLayout } from '../../model/grid-lines';
import { type NewGridLine, placeGrid, readGrids } from '../../model/grids';
import { levelHigher, readLevels } from '../../model/levels';
import { readOpenings } from '../../walls/openings/opening-records';
import { changeOpening, placeOpening } from '../../walls/openings/opening-ops';
import { DOOR_TYPES, openingType, WINDOW_TYPES } from '../../walls/openings/opening-types';
import { WALL_TYPES } from '../../walls/starter-types';
import { reportText, swapWallType } from '../../walls/type-swap';
import type { Opening, Wall } from '../../walls/wall';
import { changeWall, drawWalls } from '../../walls/wall-ops';
import { readWalls } from '../../walls/wall-model';
import type { Operation, OpResult } from '../../write/operation';
import { together } from '../../write/together';
import type { ModelWriter } from '../../write/writer';
import type { Doer } from './steps';
import { at, FAR, guid, input, level, levelRef, m2, mm, namesOf, point, points, round, toolHands } from './tool-parts';

/**
 * Defines the building tools as data: a name, a description, an input schema and a `run`. A tool
 * that edits follows one path: `open` gives the app and a writer, the input is checked, `step`
 * carries out a single operation with a label for undo, and the answer is mostly read from the
 * model afterwards. Bad input ends in a ToolError before `step`, so nothing has changed by then.
 * The massing tools share one calculation and hand results on by option key, which has a meaning
 * only with the inputs that it came from.
 */
const MOST_WALLS = 500;
/// How a door or window stands in its wall.
const turning = {
  face: { type: 'string', enum: ['left', 'right'], description: 'Side that it opens to, seen along its wall from a to b; left without it' },
  hand: { type: 'string', enum: ['a', 'b'], description: 'End of the wall towards which its hinges are; a without it' },
} satisfies Record<string, JsonSchema>;
const MOST_RETYPED = 2000;
/**
 * Two points closer than this make no wall; the pair is passed over rather than refused.
 */
const SHORTEST = 1; // mm

/**
 * The text promises the first ready-made type as default. The tools that add something keep to
 * that by taking the first entry of the same lists, so the order of those lists matters.
 */
const typeOf = (what: string, keys: readonly { key: string }[]): JsonSchema => ({ type: 'string', minLength: 1, maxLength: 80, description: `Type of ${what}. The project’s own types have keys, too; ready-made ones are ${keys.map(({ key }) => key).join(', ')}. The first of them without it.` });

/**
 * `core` is a function that may give null, so the definitions can be made before there is an app.
 * Nothing of the model is read until a tool runs.
 */
export function buildingTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  // One schema for both the describing and the building tool. The second calculates the options
  // again from these inputs, so the two must accept the same ones.
  const massing = input({
    program: { type: 'array', minItems: 1, maxItems: 500, description: 'The rooms that are wanted.', items: input({ name: { type: 'string', maxLength: 60 }, area_m2: { type: 'number', minimum: 0 }, count: { type: 'integer', minimum: 1, maximum: 1000 }, ground: { type: 'boolean', description: 'true = on the ground floor' } }, ['area_m2']) },
    envelope: points(3, 'Outline of what may be built on'),
    width_m: { type: 'number', minimum: 1, maximum: 10_000, description: 'With depth_m, in place of an outline' },
    depth_m: { type: 'number', minimum: 1, maximum: 10_000 },
    floor_height_mm: mm('Height of a floor', 1000),
    height_cap_mm: mm('Highest allowed building; 0 for none', 0),
    efficiency: { type: 'number', minimum: 0.31, maximum: 1, description: 'Rooms in each m² that is built' },
  }, ['program']);

  return [
    {
      name: 'walls_list',
      title: 'List walls',
      description: `The walls of a level from end to end, with the doors and windows in them. Offsets run along the wall from its start a to the near side of the opening. Up to ${MOST_WALLS} at once.`,
      group: 'read',
      untrusted: true,
      inputSchema: input({ level, offset: { type: 'integer', minimum: 0, default: 0, description: 'Walls to pass over, to go on where an answer ended.' } }),
      run({ level: named, offset = 0 }) {
        const { w } = open();
        const { id, name } = levelRef(w, named);
        const walls = readWalls(w, id);
        // A slice from `offset`. With 1200 walls and offset 500 it holds walls 500 to 999, and the
        // answer says to go on at 1000; from there 200 are left, the end equals the total, and no
        // `next` is given.
        const shown = walls.slice(offset as number, (offset as number) + MOST_WALLS);
        // Openings are read for the walls shown, not for the whole level, and are then sorted to
        // their walls by id.
        const openings = readOpenings(w, id, shown);
        const end = (offset as number) + shown.length;
        return { untrusted: true, level: name, walls: shown.map((wall) => ({ ...wallRecord(wall), openings: openings.filter((each) => each.wall === wall.id).map(openingRecord) })), total: walls.length, ...(end < walls.length && { next: `offset: ${end}` }) };
      },
    },
    edits({
      name: 'walls_add',
      title: 'Add walls',
      description: 'Draws walls from point to point. They reach the next level up, or are as high as their own where there is none. Rooms come by themselves where walls close. Give the corners anticlockwise, and exterior faces look outwards.',
      after: ['model_describe'],
      inputSchema: input({
        level, points: points(2, 'Corners, on the middle of the walls'), closed: { type: 'boolean', default: false, description: 'true = also from the last point back to the first' }, height: mm('A height of their own', 1), type: typeOf('the walls', WALL_TYPES),
        exterior: { type: 'string', enum: ['left', 'right'], description: 'Side of the outer face, seen from point to point; right without it' },
        curves: { type: 'array', maxItems: 1000, items: input({ wall: { type: 'integer', minimum: 0 }, through: point }, ['wall', 'through']), description: 'Walls that are curved: which one, counted from 0, and a point that its middle passes' },
      }, ['points']),
      async run({ level: named, points: given, closed, height, type = WALL_TYPES[0].key, exterior = 'right', curves = [] }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        const corners = given as Point[];
        // Closing needs three corners or more. With two, the way back would lay a second wall on
        // the first.
        const path = closed && corners.length > 2 ? [...corners, corners[0]] : corners;
        // Curves by the number of their wall. If a number is given twice, the later entry wins.
        const bends = new Map((curves as { wall: number; through: Point }[]).map(({ wall, through }) => [wall, through]));
        // The slice starts at the second point, so `i` is the number of the wall from `path[i]` to
        // `b`. Four corners that are closed make a path of five points and walls 0 to 3, where
        // wall 3 leads back to the start. Walls that are too short drop out here without shifting
        // the numbers used in `curves`.
        const segs = path.slice(1).flatMap((b, i) => {
          const [a, through] = [path[i], bends.get(i)];
          return distance(a, b) < SHORTEST ? [] : [{ a, b, ...(through && { bulge: bulgeThrough(a, through, b) }) }];
        });
        // Checked after the short ones have dropped out, so points that all lie on one spot are
        // refused as well.
        if (!segs.length) throw new ToolError('invalid_argument', 'The points make no wall (each wall needs two points at least 1 mm apart).');
        const above = levelHigher(readLevels(w), on.id);
        // A height that was given comes first, then the next level up, then the level's own
        // height. In the second case the walls are tied to that level by its guid and not by a
        // number.
        const top = height ? { height: height as number } : above ? { topLevel: above.guid } : { height: on.height };
        const { result, undo } = await step(app, `add ${segs.length} wall${segs.length > 1 ? 's' : ''}`, drawWalls({ storey: on.guid, segs, typeKey: type as string, extSide: exterior as 'left' | 'right', ...top }));
        // `open` is called again because the first writer was taken before the step; the new walls
        // are looked up in the model as it is now.
        return { level: on.name, walls: namesOf(open().w, result.ids!), undo };
      },
    }),
    edits({
      name: 'walls_change',
      title: 'Change a wall',
      description: 'Moves an end of a wall, or gives it another type. Walls that are joined to it follow, and so do its doors and windows.',
      after: ['walls_list'],
      inputSchema: input({ guid, a: point, b: point, type: typeOf('the wall', WALL_TYPES) }, ['guid']),
      async run({ guid: of, a, b, type }) {
        const { app } = open();
        // Stops a call without a change, which would otherwise go through `step` with nothing to
        // do.
        if (!a && !b && !type) throw new ToolError('invalid_argument', 'Say what changes: a, b or type.');
        // Just the values that were given go into the change. The other end and the type are left
        // out altogether, not passed as undefined.
        const { undo } = await step(app, 'change a wall', changeWall(of as string, { ...(a ? { a: a as Point } : {}), ...(b ? { b: b as Point } : {}), ...(type ? { typeKey: type as string } : {}) }));
        // Read back after the step, so the answer has the length and ends that the wall really
        // got. If it can't be found among the walls of its level, the guid alone is returned.
        const wall = wallBy(open().w, of as string);
        return { ...(wall ? wallRecord(wall) : { guid: of }), undo };
      },
    }),
    edits({
      name: 'walls_retype',
      title: 'Give walls another type',
      description: 'Gives many walls another type and tells what moved: corners, doors and windows, and the areas of rooms. Nothing changes if a door or window no longer fits.',
      after: ['walls_list'],
      inputSchema: input({ walls: { type: 'array', items: guid, minItems: 1, maxItems: MOST_RETYPED, description: 'GlobalIds of the walls' }, type: typeOf('the walls', WALL_TYPES) }, ['walls', 'type']),
      async run({ walls, type }) {
        const { app } = open();
        // All walls go into one operation and so into one undo. The answer comes from the swap
        // that the operation gives back, which knows what moved.
        const { result: { swap }, undo } = await step(app, 'give walls another type', swapWallType(walls as string[], type as string));
        return { type: swap.type.name, changed: swap.summary.fill.n, report: reportText(swap).map(({ text }) => text), undo };
      },
    }),
    edits({
      name: 'opening_add',
      title: 'Add a door or window',
      description: 'Puts a door or window into a wall.',
      after: ['walls_list', 'walls_add'],
      inputSchema: input({
        wall: guid, kind: { type: 'string', enum: ['door', 'window'] }, offset: mm('Along the wall, from its start a to the near side', 0),
        width: mm('Width; the type’s own without it', 1), height: mm('Height; the type’s own without it', 1), sill: mm('Of a window, above the level', 0), type: typeOf('the door or window', [...DOOR_TYPES, ...WINDOW_TYPES]), ...turning,
      }, ['wall', 'kind', 'offset']),
      async run({ wall: host, kind, offset, width, height, sill, type: key, face, hand }) {
        const { app, w } = open();
        const door = kind === 'door';
        // The wall is checked before the type, so that a wrong guid is reported as such and not
        // hidden behind a message about types.
        if (!wallBy(w, host as string)) throw new ToolError('not_found', `No wall with GlobalId ${host} that the Draw tools know (see walls_list).`);
        // Without a key it is the first type of the wanted kind. A key that is given is looked up
        // among doors and windows alike, so the next line has to compare the kind.
        const type = key === undefined ? (door ? DOOR_TYPES : WINDOW_TYPES)[0] : openingType(key as string);
        // Two cases with their own words: a key that isn't known, and a known one of the other
        // kind, such as a window type given for a door. Either way the error lists the ready-made
        // keys that fit.
        if (!type || type.kind !== kind) throw new ToolError('invalid_argument', type ? `${key} is a ${type.kind} type, not a ${kind}.` : `${key} is no ${kind} type.`, { next: [`Use one of ${(door ? DOOR_TYPES : WINDOW_TYPES).map((each) => each.key).join(', ')}.`] });
        // `??` keeps a sill of 0, so a window can start at the level; `||` would replace it by the
        // type's own. For a door the sill is 0 whatever was given.
        const size = { width: (width as number) ?? type.width, height: (height as number) ?? type.height, sill: door ? 0 : ((sill as number) ?? type.sill) };
        const { result, undo } = await step(app, `add a ${kind}`, placeOpening({ wall: host as string, typeKey: type.key, offset: offset as number, ...size, face: face as Opening['face'], hand: hand as Opening['hand'] }));
        // The kind is the name of the field, so the answer holds either `door` or `window`.
        return { [kind as string]: namesOf(open().w, [result.id!])[0] ?? null, undo };
      },
    }),
    edits({
      name: 'opening_change',
      title: 'Change a door or window',
      description: 'Moves a door or window along its wall or into another one, or gives it another size or type.',
      after: ['walls_list'],
      inputSchema: input({
        guid, offset: mm('Along the wall', 0), width: mm('Width', 1), height: mm('Height', 1), sill: mm('Above the level', 0), type: typeOf('the door or window', [...DOOR_TYPES, ...WINDOW_TYPES]), wall: { ...guid, description: 'GlobalId of another wall' }, ...turning,
      }, ['guid']),
      async run({ guid: of, type, ...changes }) {
        const { app, w } = open();
        // `preview` is about the call and not about the opening. Left in, it would count as a
        // change in the check below and be passed on to `changeOpening`.
        delete changes.preview;
        if (type === undefined && !Object.keys(changes).length) throw new ToolError('invalid_argument', 'Say what changes: offset, width, height, sill, type, wall, face or hand.');
        // Looked up before the step for its label. An opening that isn't found gets the general
        // words here, and it is left to `changeOpening` to deal with the guid.
        const kind = openingBy(w, of as string)?.kind ?? 'door or window';
        // The rest of the input goes on under its own names; the type alone is renamed to
        // `typeKey`.
        const { undo } = await step(app, `change a ${kind}`, changeOpening(of as string, { ...changes, ...(type === undefined ? {} : { typeKey: type as string }) }));
        const now = openingBy(open().w, of as string);
        return { ...(now ? openingRecord(now) : { guid: of }), undo };
      },
    }),
    edits({
      name: 'floor_add',
      title: 'Add a floor',
      description: 'Draws a floor by its outline.',
      after: ['walls_add'],
      inputSchema: input({
        level, points: points(3, 'Its corners'), kind: { type: 'string', enum: ['concrete', 'wood'], default: 'concrete' }, use: { type: 'string', enum: ['floor', 'landing', 'roof', 'area'], default: 'floor' },
        thickness: mm('Thickness', 1), offset: mm('Of its top above the level'),
      }, ['points']),
      // Kind, use and offset have defaults here. A missing thickness goes on as undefined, and
      // `placeDrawnFloor` has to settle it.
      async run({ level: named, points: outline, kind = 'concrete', use = 'floor', thickness, offset = 0 }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        const { result, undo } = await step(app, 'add a floor', placeDrawnFloor({ storey: on.guid, points: outline as Point[], kind: kind as string, use: use as string, thickness: thickness as number, offset: offset as number }));
        return { level: on.name, floor: namesOf(open().w, [result.id!])[0] ?? null, undo };
      },
    }),
    edits({
      name: 'grid_add',
      title: 'Add grid lines',
      description: 'Lays out grid lines: numbered ones side by side along x (u) and lettered ones along y (v), turned about their origin; or lines wherever they are wanted.',
      inputSchema: input({
        level, origin: point, angle: { type: 'number', minimum: -360, maximum: 360, default: 0, description: 'Degrees, anticlockwise' }, u: family('1'), v: family('A'), extend: mm('How far lines run past the outer ones', 0),
        lines: { type: 'array', maxItems: 500, items: input({ tag: { type: 'string', minLength: 1, maxLength: 10 }, a: point, b: point }, ['a', 'b']), description: 'Lines by their ends' },
      }),
      async run({ level: named, origin = [0, 0], angle = 0, u, v, extend = 1500, lines = [] }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        // Lines from the layout and lines given by their ends go into one list and are placed in
        // one step. Either part may be empty, but not both.
        const axes = [...gridLayout({ origin: origin as Point, angle: angle as number, u: familyOf(u), v: familyOf(v), extend: extend as number }), ...(lines as NewGridLine[])];
        if (!axes.length) throw new ToolError('invalid_argument', 'Say how many lines: u.count and / or v.count; or give lines.');
        const { undo } = await step(app, 'add grid lines', placeGrid({ storey: on.guid, axes }));
        // The tags are those of the grids in the model after the step, so lines that were there
        // before are among them.
        return { lines: readGrids(open().w).flatMap((grid) => grid.axes.map(({ tag }) => tag)), undo };
      },
    }),
    edits({
      name: 'room_furnish',
      title: 'Furnish a room',
      description: 'Furnishes one room as rooms of its kind usually are. What stands there already isn’t placed again.',
      after: ['model_describe'],
      inputSchema: input({ level, room: { type: 'integer', minimum: 0, description: 'Its index from model_describe' }, at: { ...point, description: 'Or a point inside it, [x, y] in mm' }, kind: { type: 'string', enum: [...ROOM_KINDS], description: 'What the room is; guessed from its size without it' } }),
      async run({ level: named, room, at: inside, kind }) {
        const { app, entry, w } = open();
        const on = levelRef(w, named);
        // Compared with undefined because 0 is a proper index: the first room would fail a plain
        // truth test.
        if (room === undefined && !inside) throw new ToolError('invalid_argument', 'Say which room: room (its index from model_describe) or at [x, y] inside it, in mm.');
        // Works out the layout without changing the model, so both refusals below come before
        // there is a step to undo. A result that has `rooms` means that no room matched, and that
        // field holds how many were found.
        const plan = furnishPlan(entry, on.guid, { room: room as number, at: inside as Point, kind: kind as string });
        if ('rooms' in plan) throw new ToolError('not_found', `No room there on level ${on.name} (${plan.rooms} rooms found). Check model_describe for the rooms and their indexes.`);
        // A room was found but nothing fits. Refusing here avoids an empty step and tells which
        // pieces were left out.
        if (!plan.items.length) throw new ToolError('failed', `Nothing fits in this room as ${plan.kind}: ${plan.skipped.join(', ')}. Try another kind, or the room is too small.`);
        const { undo } = await step(app, 'furnish room', placeItems(plan.items));
        // The plan's area is in mm², so 12,000,000 becomes 12 m². `guessedKind` tells whether the
        // kind came from the caller or was worked out.
        return {
          room: plan.room, kind: plan.kind, guessedKind: plan.guessed, area_m2: m2(plan.area / 1e6), placed: plan.placed.map(({ name, x, y, rot }) => ({ family: name, x: round(x), y: round(y), rot: round(rot) })), skipped: plan.skipped,
          note: 'Defaults for the person to review: furnishing is a rule-based layout, not a design.', undo,
        };
      },
    }),
    {
      name: 'massing_describe',
      title: 'Study massing',
      description: 'How a room programme could stack on a plot: one option for each number of floors, with its height, footprint and whether it fits. Nothing is built.',
      group: 'read',
      inputSchema: massing,
      run(args) {
        // Calculates from the inputs alone. Unlike the tools that edit, it does not call `open`,
        // so it works without a model; the list of kept options is then empty.
        const { totals, options, plot } = massingFor(args);
        const entry = core()?.app.cur();
        // The options go out with the `key` that massing_build asks for. An option without points
        // found no place on the plot; it is listed with a note, but can't be built.
        return {
          totals: { net_m2: m2(totals.net), gross_m2: m2(totals.gross), rooms: totals.rooms, efficiency: totals.efficiency }, envelope_m2: m2(plot), notes: totals.notes, kept: entry ? keptOptions(entry) : [],
          options: options.map(({ key, floors, height, footprint_m2, gross_m2, surplus_m2, coverage, fits, stack, tooHigh, pts }) => ({
            key, name: `${floors} floor${floors > 1 ? 's' : ''}`, floors, height_mm: height, footprint_m2: m2(footprint_m2), gross_m2: m2(gross_m2), surplus_m2: m2(surplus_m2), coverage: m2(coverage), fits,
            stack: stack.map(({ floor, rooms, net_m2 }) => ({ floor, rooms: rooms.map(({ name }) => name), net_m2 })), notes: [...(tooHigh ? ['Higher than allowed.'] : []), ...(pts.length ? [] : ['Finds no place on the plot.'])],
          })),
        };
      },
    },
    edits({
      name: 'massing_build',
      title: 'Build a massing option',
      description: 'Builds an option of massing_describe as outer walls and floors, or keeps it as a building mass beside others.',
      after: ['massing_describe'],
      inputSchema: input({ ...massing.properties, option: { type: 'string', minLength: 1, maxLength: 40, description: 'Its key; the other inputs are those that it came from' }, keep: { type: 'boolean', default: false, description: 'true = as a mass only' }, set: { type: 'string', maxLength: 80, description: 'Name of the option set' } }, ['program', 'option']),
      async run({ option: key, keep, set = '', ...args }) {
        const { app } = open();
        // What massing_describe found is not stored. The options are calculated anew, so the key
        // fits if the inputs are the same as they were there.
        const { options } = massingFor(args);
        const option = options.find((each) => each.key === key);
        if (!option) throw new ToolError('not_found', `No option "${key}". The options for this program are: ${options.map((each) => each.key).join(', ') || 'none (see massing_describe notes)'}.`);
        // Without points there is no outline to build from.
        if (!option.pts.length) throw new ToolError('failed', `Option "${key}" finds no place on the plot.`, { next: ['Choose one that fits, or give a larger envelope.'] });
        // The option knows its full height, so the floor height is its share: 9000 mm on 3 floors
        // gives 3000. `add` is an operation that has not run yet; both ways below use it.
        const add = addMassOption({ set: set as string, name: key as string, pts: option.pts, floors: option.floors, floorHeight: option.height / option.floors });
        const figures = { option: key, floors: option.floors, height_mm: option.height, footprint_m2: m2(option.footprint_m2), gross_m2: m2(option.gross_m2) };
        // Keeping stops at the mass, while building goes on to walls and floors and takes the mass
        // away again.
        if (keep) {
          const { undo } = await step(app, `keep massing option ${key}`, add);
          return { ...figures, kept: keptOptions(open().entry), note: 'Kept as a massing option (a building mass); no walls yet. massing_option develops it or makes it current.', undo };
        }
        // the mass is only the way there
        let mass = '';
        // The order matters: the mass must exist before it can be developed, and it must be
        // developed before it is removed. The last two are wrapped in functions so that they read
        // `mass` when they run; made directly in the list, they would be given the value from
        // before the first one has set it.
        const operations: Operation<OpResult>[] = [
          (editor) => {
            const made = add(editor);
            [mass] = made.guids;
            return made;
          },
          (editor) => developOption(mass)(editor),
          (editor) => removeMassOption(mass)(editor),
        ];
        // `together` makes one operation of the three, so a single undo takes back the whole
        // building.
        const { undo } = await step(app, `build massing ${key}`, together(operations));
        return { ...figures, note: 'Walls and slabs only; no roof, stairs or rooms yet.', undo };
      },
    }),
    edits({
      name: 'massing_option',
      title: 'Change a kept massing option',
      description: 'Makes a kept option the current one, renames it, develops it into walls and floors, or removes it.',
      after: ['massing_describe'],
      inputSchema: input({ guid, action: { type: 'string', enum: ['current', 'rename', 'develop', 'remove'] }, name: { type: 'string', maxLength: 80 } }, ['guid', 'action']),
      async run({ guid: of, action, name }) {
        const { app } = open();
        // A name of spaces counts as none. The other actions pay no heed to `name`.
        if (action === 'rename' && !String(name ?? '').trim()) throw new ToolError('invalid_argument', 'Give the new name.');
        // Picks the maker by action and calls it with the guid. The cast to 'current' serves the
        // type checker; the action can be any of the four. Renaming needs the name too, so it is
        // wrapped to take a guid like the others.
        const operation = { current: setCurrentOption, develop: developOption, remove: removeMassOption, rename: (each: string) => renameOption(each, { name: name as string }) }[action as 'current'](of as string);
        const { undo } = await step(app, `massing option: ${action}`, operation as Operation<object>);
        // Read after the step, so a removed option is gone from the list and a renamed one has its
        // new name.
        return { action, kept: keptOptions(open().entry), undo };
      },
    }),
  ];
}

// ---- looking up

function wallBy(w: ModelWriter, of: string): Wall | undefined {
  const id = w.byGuid(of);
  // Reads the walls of the one storey that the element stands on and not the whole model. An
  // element that is no wall, or one that `readWalls` doesn't give, comes back as undefined.
  return id === null ? undefined : readWalls(w, w.storeyOf(id)).find((wall) => wall.id === id);
}

/**
 * Works as `wallBy` does for openings: undefined for an unknown guid and for an element that isn't
 * among the openings of its storey.
 */
function openingBy(w: ModelWriter, of: string): Opening | undefined {
  const id = w.byGuid(of);
  return id === null ? undefined : readOpenings(w, w.storeyOf(id)).find((opening) => opening.id === id);
}

/**
 * Makes the answer for a wall. A curved one gets a point on the middle of its arc, the same way in
 * which walls_add takes curves, so it can be drawn again from the record. A bulge of 0 or none
 * adds nothing. The two end thicknesses appear when both are known and differ; otherwise the
 * single thickness says enough.
 */
const wallRecord = ({ guid: own, a, b, bulge, extSide, typeKey, typeName, t, ts, te, height, len }: Wall): Fields => ({
  guid: own, a: at(a), b: at(b), ...(bulge && { curved: true, through: at(arcMid(a, b, bulge)) }), type: typeKey || typeName, thickness: round(t), height: round(height), length: round(len), exterior: extSide,
  ...(ts !== undefined && te !== undefined && ts !== te && { thicknessStart: round(ts), thicknessEnd: round(te), thicknessNote: 'thickness is the mean of the two ends' }),
});
/**
 * A door has no sill in its record, in line with opening_add, which sets it to 0. The type is
 * given by key where there is one and by name otherwise.
 */
const openingRecord = ({ guid: own, kind, typeKey, typeName, offset, width, height, sill, face, hand }: Opening): Fields => ({ guid: own, kind, type: typeKey || typeName, offset: round(offset), width: round(width), height: round(height), ...(kind === 'window' && { sill: round(sill) }), face, hand });

// ---- grid lines and massing

function family(first: string): JsonSchema {
  // One number for even gaps, or a list. For five lines there are four gaps, so by its description
  // [6000, 4000] stands for 6000, 4000, 4000, 4000.
  const spacing: JsonSchema = { anyOf: [{ type: 'number', minimum: 1, maximum: FAR }, { type: 'array', items: { type: 'number', minimum: 1, maximum: FAR }, minItems: 1, maxItems: 200 }], description: 'Gap in mm, or a list of gaps of which the last repeats. 6000 without it.' };
  return { ...input({ count: { type: 'number', maximum: 200 }, spacing, first: { type: 'string', minLength: 1, maxLength: 10, description: `First tag, "${first}" without it` } }, ['count']) };
}
const familyOf = (given: unknown) => {
  const { count = 0, spacing, first } = (given ?? {}) as { count?: number; spacing?: number | number[]; first?: string };
  // The schema allows any number up to 200, so the count is brought to a whole one that isn't
  // negative: 2.7 becomes 2 and -3 becomes 0. A family that wasn't given has a count of 0. Spacing
  // and first tag are left out when missing, so that `gridLayout` can use its own.
  return { count: Math.max(0, Math.floor(count)), ...(spacing !== undefined && { spacing }), ...(first && { first }) };
};

function massingFor({ program, envelope, width_m: width, depth_m: depth, floor_height_mm: floorHeight, height_cap_mm: heightCap, efficiency }: Fields) {
  // Metres to millimetres. A missing side gives NaN, which counts as false in the next line and so
  // leads to the error.
  const [w, d] = [Number(width) * 1000, Number(depth) * 1000];
  // An outline that was given wins over width and depth. Otherwise 12 by 8 m becomes a rectangle
  // from the origin to 12000, 8000, with its corners anticlockwise.
  const outline = (envelope as Point[] | undefined) ?? (w && d ? ([[0, 0], [w, 0], [w, d], [0, d]] satisfies Point[]) : null);
  if (!outline) throw new ToolError('invalid_argument', 'Give the buildable outline: envelope (points in mm) or width_m and depth_m.');
  // The absolute value makes the plot's area the same whichever way round the outline runs. For
  // 12000 by 8000 mm it is 96,000,000 mm², or 96 m².
  return { ...massingOptions({ program, envelope: outline, floorHeight: floorHeight as number, heightCap: heightCap as number, efficiency: efficiency as number }), plot: Math.abs(polygonArea(outline)) / 1e6 };
}

/**
 * Takes a writer of its own from the entry, so a call after a step lists the options as that step
 * left them.
 */
const keptOptions = (entry: ModelEntry) =>
  readOptionSets(writerOf(entry)).map(({ set, options }) => ({
    set,
    options: options.map(({ guid: own, option, current, floors, height, footprint_m2, gross_m2, volume_m3, envelope_m2, simplified }) => ({
      guid: own, name: option, current, floors, height_mm: round(height), footprint_m2: m2(footprint_m2), gross_m2: m2(gross_m2), volume_m3: m2(volume_m3), envelope_m2: m2(envelope_m2), simplified,
    })),
  }));
