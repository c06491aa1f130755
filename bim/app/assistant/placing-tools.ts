/// Tools that put single building elements on a level: columns, beams, foundations, portal frames, stairs, ramps, railings,
/// roofs and equipment, and name rooms. Lengths are millimetres in the level's plan, angles degrees. Each call is one undo
/// step.

import type { JsonSchema } from '../../../base/json-schema';
import { labelPoint, loopAt } from '../../../base/loops';
import { distance, polygonArea, type Point } from '../../../base/plane';
import { type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import type { HalvynContext } from '../../core/state';
import { levelHigher, readLevels as levelsOf, type Level } from '../../model/levels';
import { formatEdges, presetEdges, type RoofPreset } from '../../roofs/roof-edges';
import { placeRoofOnWalls } from '../../roofs/roof-on-walls';
import { placeRoofPlane } from '../../roofs/roof-planes';
import { ROOF_DEFAULTS } from '../../roofs/roofs';
import { EQUIPMENT } from '../../services/equipment/kinds';
import { placeEquipment, portsAt, readEquipment } from '../../services/equipment/equipment';
import { AREA_PSET } from '../../spaces/areas';
import { nameImported, nameRoom } from '../../spaces/room-ops';
import { readRooms, roomOutline } from '../../spaces/spaces';
import { placeRailing } from '../../stairs/railings/railings';
import { placeRamp, readRamps } from '../../stairs/ramps/ramps';
import { STAIR_KINDS, type StairKind } from '../../stairs/stair-layout';
import { placeStair, readStairs } from '../../stairs/stairs';
import { BEAM_DEFAULTS, placeBeams } from '../../structure/beams';
import { COLUMN_DEFAULTS } from '../../structure/columns';
import { placeColumns } from '../../structure/column-ops';
import { FOOTING_DEFAULTS, PILE_COUNTS, PILE_DEFAULTS, placeFootings, placePiles } from '../../structure/footings';
import { build, clean, defaults, SECTION_FIELDS, startSections, withSections, type PortalRecord } from '../../structure/portal/portal';
import { changePortal, placePortal, readPortals } from '../../structure/portal/portal-ops';
import { findSection } from '../../structure/steel/sections';
import { storeyLoops } from '../../walls/loops/storey-loops';
import type { Operation, OpResult } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import { spacesOf } from '../../write/space-line';
import type { ModelWriter } from '../../write/writer';
import { placedOn } from './placed-elements';
import type { Doer } from './steps';
import { guid, input, level, levelRef, mm, namesOf, point, points, round, toolHands } from './tool-parts';

const SHORTEST_BEAM = 100; // mm
const MOST_ROOMS = 200; // at once
const MOST_PLACED = 500;
/**
 * What `roof_add` takes where the call names no pitch or overhang. The pitch is the arctangent of
 * 1/2.
 */
const [USUAL_PITCH, USUAL_OVERHANG] = [26.565, 304.8]; // 1 in 2; a foot

const degrees = (description: string): JsonSchema => ({ type: 'number', minimum: -360, maximum: 360, description: `${description}, in degrees anticlockwise from the x axis` });
/**
 * The description is spread in only when there is one, so the schema has no `description:
 * undefined`.
 */
const choice = (values: readonly string[], description?: string): JsonSchema => ({ type: 'string', enum: [...values], ...(description && { description }) });
const text = (description: string, maxLength = 80): JsonSchema => ({ type: 'string', minLength: 1, maxLength, description });
const flag = (description: string): JsonSchema => ({ type: 'boolean', description });
const pitch: JsonSchema = { type: 'number', minimum: 0, maximum: 89, description: 'Pitch in degrees' };
/**
 * Label of an undo step, such as "add 1 pile" or "add 3 columns". The plural is a plain s, so
 * `one` must be a word that takes it.
 */
const count = (n: number, one: string): string => `add ${n} ${one}${n > 1 ? 's' : ''}`;
/// What was given: 0 and empty texts count as not given.
const some = <T>(value: unknown, usual: T): T => (value ? (value as T) : usual);
/**
 * Drops entries that are 0, empty or undefined, so that the placing function sees no such key at
 * all. Points stay, even [0, 0], since an array is never falsy.
 */
const only = (values: Fields): Fields => Object.fromEntries(Object.entries(values).filter(([, value]) => value));

/**
 * Builds the definitions that the dispatcher offers. A tool that changes the model opens it, finds
 * the level, checks what was asked and throws a `ToolError` before any step begins; then it runs
 * its operation through `make`, or through `step` itself where no new element is to be named. The
 * two list tools only read and are not wrapped in `edits`.
 */
export function placingTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  /// Makes something on a level and names it.
  const make = async <R extends OpResult>(on: Level, app: HalvynContext, label: string, operation: Operation<R>) => {
    const { result, undo } = await step(app, label, operation);
    // Opened again after the step, so that GlobalIds are read from the model with the new elements
    // in it.
    const { w } = open();
    return { w, result, level: on.name, made: namesOf(w, result.ids ?? []), undo };
  };
  // Shared by `portal_add` and `portal_change`. The keys must be those of a `PortalRecord`,
  // because both tools spread the input straight over a record; a key renamed here would no longer
  // reach its field.
  const portalFields: Record<string, JsonSchema> = {
    span: mm('Between the middles of its columns', 2000), eave: mm('Height of the eaves', 1500), slope: { type: 'number', minimum: 0, maximum: 60, description: 'Pitch of the roof in degrees' },
    bays: { type: 'integer', minimum: 1, maximum: 100 }, bay: mm('From frame to frame', 1000), material: choice(['steel', 'timber']), roof: choice(['rafter', 'truss']),
    origin: { ...point, description: 'Where its first corner column stands, [x, y] in the level’s plan, in mm' }, angle: degrees('Direction of the span'),
    ...Object.fromEntries(SECTION_FIELDS.map((key) => [key, text('A steel section such as IPE300, or width and depth in mm such as 120x300 for timber. It follows the span without it.')])),
    footings: flag('false = without footings'), grid: flag('false = without grid lines'), levels: flag('false = without levels at eaves and ridge'),
  };
  // Figures come from building the record, not from reading the model. With span 20 000, eave 5000
  // and slope 10 the ridge is at 5000 + 10 000 · tan 10° = 6763.3.
  const portalTold = ({ members, ridge }: ReturnType<typeof build>['stats']) => ({ pieces: members, ridge_height: round(ridge) });

  return [
    edits({
      name: 'columns_add',
      title: 'Add columns',
      description: 'Puts a column at each point. They reach the next level up, or are as high as their own level where there is none.',
      inputSchema: input({
        level, points: points(1, 'Middles of the columns'), shape: choice(['rect', 'round', 'steel']), section: text('Of a steel column: HEB200, W10X49, UC203x203x46 …'), width: mm('Width or diameter', 0), depth: mm('Depth; as the width without it', 0),
        angle: degrees('Turn'), height: mm('A height of their own', 0), top_offset: mm('Of the top above the next level'), base_offset: mm('Of the foot above the level'), material: text('Name of the material, such as concrete or timber'),
      }, ['points']),
      async run({ level: named, points: where, shape: asked, section, width, depth, angle, height, top_offset: topOffset, base_offset: baseOffset, material }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        const shape = some(asked, 'rect') as 'rect' | 'round' | 'steel';
        // Looked up only for steel columns. Without a section the search is for an empty name, and
        // finding nothing leads to the refusal below, which tells a missing name from an unknown
        // one.
        const steel = shape === 'steel' ? findSection(String(section ?? '')) : null;
        if (shape === 'steel' && !steel) throw new ToolError('invalid_argument', `Give section: a steel section name such as W10X49, HEB200 or UC203x203x46 (${section ? `${section} is not one` : 'none given'}).`);
        const above = levelHigher(levelsOf(w), on.id);
        // A height of its own wins over the level above, and then `top_offset` has no effect.
        // Otherwise the top is tied to the level above by its GlobalId. On the highest level the
        // column takes the level's own height, or the usual one if that is 0.
        const top = height || !above ? { height: some(height, on.height || COLUMN_DEFAULTS.height) } : { topLevel: above.guid, topOffset: some(topOffset, 0) };
        // Depth falls back to the given width before the usual depth, so width 250 alone makes a
        // column of 250 by 250. A steel section sets the material to steel whatever the call says,
        // and its name is stored as the table spells it.
        const made = await make(on, app, count((where as Point[]).length, 'column'), placeColumns({
          storey: on.guid, points: where as Point[], shape, section: steel?.name ?? '', width: some(width, COLUMN_DEFAULTS.width), depth: some(depth, some(width, COLUMN_DEFAULTS.depth)),
          angle: some(angle, 0), baseOffset: some(baseOffset, 0), material: steel ? 'steel' : some(material, 'concrete'), ...top,
        }));
        return { level: made.level, columns: made.made, undo: made.undo };
      },
    }),
    edits({
      name: 'beams_add',
      title: 'Add beams',
      description: 'Draws a beam for each pair of ends. Their tops are at the next level up, or as high as their own level where there is none.',
      inputSchema: input({
        level, segments: { type: 'array', minItems: 1, maxItems: 500, items: input({ a: point, b: point }, ['a', 'b']), description: 'Ends of each beam' }, material: text('concrete, timber or steel'), section: text('Of steel beams: IPE300, W12X26, UB305x165x40 …'),
        width: mm('Width', 0), depth: mm('Depth', 0), height: mm('Height of their tops above the level', 0), top_offset: mm('Of their tops above the next level'),
      }, ['segments']),
      async run({ level: named, segments, material: asked, section, width, depth, height, top_offset: topOffset }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        const segs = segments as { a: Point; b: Point }[];
        // Checked for all segments before anything is drawn, so a call draws either all its beams
        // or none.
        if (segs.some(({ a, b }) => distance(a, b) < SHORTEST_BEAM)) throw new ToolError('invalid_argument', 'Each beam must be at least 100 mm long.');
        // A section without a material means steel. If concrete or timber is named as well, the
        // section is not looked up and the beam is rectangular.
        const material = some(asked, section ? 'steel' : 'concrete');
        // Unlike a steel column, a steel beam needs no section: it becomes an IPE300.
        const wanted = some(section, 'IPE300');
        const steel = material === 'steel' ? findSection(wanted) : null;
        if (material === 'steel' && !steel) throw new ToolError('invalid_argument', `Give section: a steel section name such as W12X26, IPE300 or UB305x165x40 (${wanted} is not one).`);
        const above = levelHigher(levelsOf(w), on.id);
        // As for columns: an own height first, then the level above with its offset, then the
        // height of the level itself.
        const top = height || !above ? { height: some(height, on.height || BEAM_DEFAULTS.height) } : { topLevel: above.guid, topOffset: some(topOffset, 0) };
        const made = await make(on, app, count(segs.length, 'beam'), placeBeams({ storey: on.guid, segs, material, shape: steel ? 'steel' : 'rect', section: steel?.name ?? '', width: some(width, BEAM_DEFAULTS.width), depth: some(depth, BEAM_DEFAULTS.depth), ...top }));
        return { level: made.level, beams: made.made, undo: made.undo };
      },
    }),
    edits({
      name: 'footings_add',
      title: 'Add footings',
      description: 'Puts a pad footing, or a cap on piles, at each point.',
      after: ['columns_add'],
      inputSchema: input({
        level, points: points(1, 'Middles of the footings'), kind: choice(['pad', 'pilecap']), width: mm('Width', 0), length: mm('Length', 0), thickness: mm('Thickness', 0), top: mm('Of its top above the level'),
        piles: { type: 'integer', enum: [...PILE_COUNTS], description: 'Under each cap' }, pile_diameter: mm('Diameter of the piles', 0), pile_length: mm('Length of the piles', 0), columns_onto: flag('true = columns over them reach down to their tops'),
      }, ['points']),
      // Lays pads or pile caps at the points in one step. The kind decides the label and whether
      // there are piles at all; the other sizes fall back to `FOOTING_DEFAULTS`.
      async run({ level: named, points: where, kind: asked, width, length, thickness, top, piles, pile_diameter: diameter, pile_length: pileLength, columns_onto: lowerColumns }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        const usual = FOOTING_DEFAULTS;
        const cap = asked === 'pilecap';
        // Worked out first because the spacing of the piles depends on it, whether the diameter
        // was given or is the usual one.
        const pileDia = some(diameter, usual.pileDia);
        // `top` is taken with `??`, since 0 is a real height here: level with the storey. A pad
        // gets 0 piles even if the call names some. Piles stand at least three diameters apart, so
        // 600 gives 1800, and never closer than the usual spacing. Columns are lowered only on an
        // explicit true.
        const made = await make(on, app, count((where as Point[]).length, cap ? 'pile cap' : 'footing'), placeFootings({
          storey: on.guid, points: where as Point[], kind: cap ? 'pilecap' : 'pad', width: some(width, usual.width), length: some(length, usual.length), thickness: some(thickness, usual.thickness), top: (top as number) ?? usual.top,
          piles: cap ? ((piles as number) ?? usual.piles) : 0, pileDia, pileLength: some(pileLength, usual.pileLength), pileSpacing: Math.max(usual.pileSpacing, 3 * pileDia), lowerColumns: lowerColumns === true,
        }));
        return { level: made.level, footings: made.made, undo: made.undo };
      },
    }),
    edits({
      name: 'piles_add',
      title: 'Add piles',
      description: 'Puts a pile at each point.',
      inputSchema: input({ level, points: points(1, 'Middles of the piles'), diameter: mm('Diameter', 0), length: mm('Length', 0), top: mm('Of their tops above the level'), kind: choice(['bored', 'driven']) }, ['points']),
      async run({ level: named, points: where, diameter, length, top, kind }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        // A top of 0 is kept, as for footings, while a diameter or length of 0 gives way to the
        // usual.
        const made = await make(on, app, count((where as Point[]).length, 'pile'), placePiles({
          storey: on.guid, points: where as Point[], diameter: some(diameter, PILE_DEFAULTS.diameter), length: some(length, PILE_DEFAULTS.length), top: (top as number) ?? PILE_DEFAULTS.top, kind: some(kind, PILE_DEFAULTS.kind),
        }));
        return { level: made.level, piles: made.made, undo: made.undo };
      },
    }),
    edits({
      name: 'portal_add',
      title: 'Add a portal frame building',
      description: 'Lays out a hall of portal frames with purlins, rails, bracing and footings from a few numbers.',
      inputSchema: input({ level, ...portalFields }),
      async run({ level: named, ...given }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        // The material is settled first, because the usual numbers differ by it. Anything but
        // timber counts as steel.
        const usual = defaults(given.material === 'timber' ? 'timber' : 'steel');
        // Later parts win: the usual numbers, then sections that suit the span, then what the call
        // gave. The sections start from the given span, or from the usual one where there is none,
        // so a section named in the call still replaces the one found for it.
        const rec = checkedPortal({ ...withSections(usual, startSections((given.span as number) ?? usual.span, usual.material)), ...given });
        const { made, undo } = await make(on, app, 'add a portal frame building', placePortal({ storey: on.guid, rec }));
        return { level: on.name, portal: made[0] ?? null, ...portalTold(build(rec).stats), undo };
      },
    }),
    edits({
      name: 'portal_change',
      title: 'Change a portal frame building',
      description: 'Lays out a hall of portal frames anew with other numbers. What is left out stays.',
      after: ['portal_add'],
      inputSchema: input({ portal: guid, ...portalFields }, ['portal']),
      async run({ portal, ...given }) {
        const { app, w } = open();
        // Looked for among all portal buildings of the model, as the GlobalId alone says which is
        // meant and no level is asked for.
        const old = readPortals(w).find((each) => each.guid === portal);
        if (!old) throw new ToolError('not_found', `No portal frame building has the GlobalId ${portal}.`);
        // `preview` says how to run the call and is no change to the building, so it does not
        // count here.
        if (!Object.keys(given).filter((key) => key !== 'preview').length) throw new ToolError('invalid_argument', 'Say what changes, such as span or bays.');
        // The old record lies underneath, so what the call leaves out stays as it was. A call with
        // only `bays: 4` keeps span, eave and slope, and with them the ridge.
        const rec = checkedPortal({ ...old.rec, ...given });
        // Goes through `step` and not `make`, since the building keeps its GlobalId and there is
        // nothing new to name.
        const { undo } = await step(app, 'change a portal frame building', changePortal(old.guid, rec));
        return { portal: old.guid, ...portalTold(build(rec).stats), undo };
      },
    }),
    edits({
      name: 'stair_add',
      title: 'Add a stair',
      description: 'Draws a stair up to the next level and opens the floor there. Its steps follow from the height.',
      inputSchema: input({
        level, start: { ...point, description: 'Middle of its first step’s front, [x, y] in the level’s plan, in mm' }, angle: degrees('The way up'), kind: choice(STAIR_KINDS, 'l and u have a landing'), turn: choice(['left', 'right']), width: mm('Clear width', 0),
        height: mm('How high it climbs; to the next level without it', 0), railings: choice(['both', 'left', 'right', 'none']), through: { ...point, description: 'Of a curved stair: a point that its middle line passes' }, end: { ...point, description: 'Of a curved stair: where its middle line ends' },
      }, ['start']),
      async run({ level: named, start, angle, kind, turn, width, height, railings, through, end }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        // Without a height no `top` is passed on, and the stair goes up to the next level. With
        // one, `top: 'rise'` fixes how high it climbs. `through` and `end` are handed on only when
        // given.
        const made = await make(on, app, 'add a stair', placeStair({
          storey: on.guid, start: start as Point, angle: some(angle, 0), kind: some(kind, 'straight' as StairKind), turn: some(turn, 'left' as const), railings: some(railings, 'both' as const),
          ...only({ width, through, end }), ...(height ? { top: 'rise' as const, rise: height as number } : {}),
        }));
        // Read back from the model, so the answer tells the kind and width the stair really has,
        // even where the call gave none. If it is not found, both are left out.
        const stair = readStairs(made.w, on.id).find(({ id }) => id === made.result.id);
        return { level: on.name, stair: made.made[0] ?? null, ...(stair && { kind: stair.kind, width: round(stair.width) }), undo: made.undo };
      },
    }),
    edits({
      name: 'roof_add',
      title: 'Add a roof',
      description: 'Puts a roof on the closed outside walls of a level. Walls under gables go up to it.',
      after: ['walls_add'],
      inputSchema: input({
        level, at: { ...point, description: 'A point in the building, [x, y] in the level’s plan in mm, where the level has several' }, style: choice(['hip', 'gable-short', 'gable-long', 'shed'], 'gable-short has its gables on the short sides; a shed’s low edge is the one nearest `at`'),
        pitch, overhang: mm('Of the eaves', 0), fascia: flag('false = without fascia and soffit'),
      }),
      async run({ level: named, at: inside, style: asked, pitch: slope, overhang, fascia }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        // Found anew from the walls at each call, so the roof goes by the walls as they stand now.
        const { outlines, walls } = storeyLoops(w, on.id);
        if (!outlines.length) throw new ToolError('failed', `There are no closed walls on ${on.name} to put it on: draw the outside walls first (walls_add with closed: true).`);
        // Without a point the first outline is taken. With one, it must lie inside an outline; it
        // is not moved to the nearest building.
        const outline = inside ? loopAt(outlines, inside as Point) : outlines[0];
        if (!outline) throw new ToolError('invalid_argument', `The point ${JSON.stringify(inside)} is not inside a building outline on ${on.name}.`);
        // The seed is a point that marks which outline the roof belongs to: the one given, or else
        // a label point worked out from the outline and its holes.
        const seed = (inside as Point) ?? labelPoint(outline.poly, outline.holes);
        // Gets the given point and not the seed, since for a shed that point chooses the low edge.
        // A label point nobody asked for should not take part in that choice.
        const edges = presetEdges(outline.poly, walls, some(asked, 'hip') as RoofPreset, inside as Point);
        // No edges come back when gables are asked for on an outline without four sides, such as
        // an L.
        if (!edges) throw new ToolError('invalid_argument', 'Gable styles need a four-sided outline; use hip or shed here.');
        // One flag governs both: without a fascia there is no soffit either.
        const board = fascia === false ? { fascia: 0, soffit: false } : { fascia: ROOF_DEFAULTS.fascia, soffit: true };
        // An overhang of 0 is kept, because a roof may end flush with its walls; only a missing
        // one takes the usual.
        const made = await make(on, app, 'add a roof', placeRoofOnWalls({ storey: on.guid, seed, edges: formatEdges(edges), pitch: some(slope, USUAL_PITCH), overhang: (overhang as number) ?? USUAL_OVERHANG, ...board }));
        return { level: on.name, roof: made.made[0] ?? null, undo: made.undo };
      },
    }),
    edits({
      name: 'roof_plane_add',
      title: 'Add a roof plane',
      description: 'Draws one sloping roof plane by its corners in plan. The edge between the first two is the eave.',
      inputSchema: input({ level, points: points(3, 'Its corners, the eave first'), pitch, base: mm('Height of the eave above the level; on the walls without it'), thickness: mm('Thickness', 0) }, ['points']),
      async run({ level: named, points: outline, pitch: slope, base, thickness }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        // A base of 0 is a real height, the level itself, so it is tested against undefined. Left
        // out, the key is missing altogether and the eave is set on the walls.
        const made = await make(on, app, 'add a roof plane', placeRoofPlane({ level: on.guid, points: outline as Point[], ...only({ pitch: slope, thickness }), ...(base === undefined ? {} : { base: base as number }) }));
        return { level: on.name, roofPlane: made.made[0] ?? null, undo: made.undo };
      },
    }),
    edits({
      name: 'ramp_add',
      title: 'Add a ramp',
      description: 'Draws a straight ramp with the landings that its rules ask for. `steep` says that it breaks them.',
      inputSchema: input({ level, start: { ...point, description: 'Middle of its foot, [x, y] in the level’s plan, in mm' }, angle: degrees('The way up'), width: mm('Clear width', 0), rise: mm('How high it climbs; to the next level without it', 0), slope: { type: 'number', minimum: 0, maximum: 100, description: 'Run for each unit of rise: 12 is 1 in 12' } }, ['start']),
      async run({ level: named, start, angle, width, rise, slope }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        const above = levelHigher(levelsOf(w), on.id);
        // The ramp must know where it ends: either a rise or a level to reach. This check is also
        // what allows `above!` below.
        if (!rise && !above) throw new ToolError('invalid_argument', `There is no level above ${on.name}: give rise in mm.`);
        // A given rise wins over the level above. Slope is the run for each unit of rise, so 300
        // at slope 10 is 3000 long.
        const made = await make(on, app, 'add a ramp', placeRamp({ storey: on.guid, start: start as Point, angle: some(angle, 0), mode: 'slope', ...only({ width, slope }), ...(rise ? { rise: rise as number } : { topLevel: above!.guid }) }));
        // The answer takes rise and run from the ramp in the model, which matters where the call
        // gave no rise and the next level decided it.
        const ramp = readRamps(made.w, on.id).find(({ id }) => id === made.result.id);
        return { level: on.name, ramp: made.made[0] ?? null, ...(ramp && { rise: round(ramp.riseUsed), run: round(ramp.runUsed), steep: ramp.steep }), undo: made.undo };
      },
    }),
    edits({
      name: 'railing_add',
      title: 'Add a railing',
      description: 'Draws a guard with balusters, or a handrail, along a line.',
      inputSchema: input({ level, points: points(2, 'Corners of the line'), kind: choice(['guard', 'handrail']), height: mm('Height', 0), base: mm('Of its foot above the level') }, ['points']),
      async run({ level: named, points: line, kind, height, base }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        // `base` is always passed, as 0 when missing, but a missing height is left out so that
        // `placeRailing` settles it.
        const made = await make(on, app, 'add a railing', placeRailing({ level: on.guid, points: line as Point[], kind: some(kind, 'guard' as const), base: some(base, 0), ...only({ height }) }));
        return { level: on.name, railing: made.made[0] ?? null, undo: made.undo };
      },
    }),
    edits({
      name: 'equipment_add',
      title: 'Add equipment',
      description: 'Places a piece of building services equipment, sized by values of its kind. Its connections come back as [x, y, z] in the level’s plan, for run_add.',
      inputSchema: input({
        level, kind: text(`One of ${Object.keys(EQUIPMENT).join(', ')}`), at: point, z: mm('Above the level'), rotation: degrees('Turn'),
        values: { type: 'object', description: 'Such as { "capacity": 5 } in kW; what is left out is as usual for its kind. The answer names all that its kind has.' }, tag: text('Its mark', 40), name: text('Its name', 120),
      }, ['kind', 'at']),
      async run({ level: named, kind: asked, at, z, rotation, values, tag, name }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        const [x, y] = at as Point;
        const kind = String(asked);
        // `hasOwn` and not `in`, so that names every object inherits, such as `toString`, are not
        // taken for kinds.
        if (!Object.hasOwn(EQUIPMENT, kind)) throw new ToolError('invalid_argument', `Unknown kind ${kind}. Kinds: ${Object.keys(EQUIPMENT).join(', ')}.`);
        const made = await make(on, app, `add ${kind}`, placeEquipment({ storey: on.guid, kind, x, y, z: some(z, 0), rot: some(rotation, 0), values: (values as Fields) ?? {}, tag: some(tag, ''), ...only({ name }) }));
        // Read back to tell the values the piece really has, including those the call left out,
        // and to find where its ports lie once it is placed and turned.
        const piece = readEquipment(made.w).find(({ id }) => id === made.result.id);
        const ports = piece ? portsAt(piece) : [];
        const spot = (place: readonly number[]) => place.map(round);
        return {
          level: on.name, equipment: made.made[0] ?? null, kind, values: piece?.values ?? {}, ports: ports.map((port) => port.name),
          connections: ports.map((port) => ({ name: port.name, kind: port.kind, system: port.system, at: spot(port.at), facing: spot(port.axis) })), undo: made.undo,
        };
      },
    }),
    {
      name: 'placed_list',
      title: 'List placed elements',
      description: `Columns, beams, foundations, floors, stairs, ramps, railings, roofs and equipment of a level, each with the tool and the arguments that draw it again. Up to ${MOST_PLACED} at once.`,
      group: 'read',
      untrusted: true,
      inputSchema: input({ level, offset: { type: 'integer', minimum: 0, description: 'Elements to pass over, to go on where an answer ended' } }),
      run({ level: named, offset = 0 }) {
        const { w, entry } = open();
        const on = levelRef(w, named);
        // The whole level is gathered before the page is cut, so `total` counts all elements and
        // not only those shown.
        const found = placedOn(w, on);
        const from = offset as number;
        // The internal id serves only to find the class and is left out of the answer. The class
        // comes from the loaded model, or from the file where the model does not know the element.
        const shown = found.slice(from, from + MOST_PLACED).map(({ id, ...each }) => ({ class: entry.model.classOf.get(id) ?? w.file.type(id), ...each }));
        // `next` appears only while elements remain: with 501 on a level the first answer shows
        // 500 and says "offset: 500".
        return { untrusted: true, level: on.name, total: found.length, elements: shown, ...(from + shown.length < found.length && { next: `offset: ${from + shown.length}` }) };
      },
    },
    {
      name: 'rooms_list',
      title: 'List rooms',
      description: `The rooms of a level, or of all, with their numbers, names and areas. Up to ${MOST_ROOMS} at once.`,
      group: 'read',
      untrusted: true,
      inputSchema: input({ level: { ...level, description: 'Name or GlobalId of a level; all levels without it' }, offset: { type: 'integer', minimum: 0, description: 'Rooms to pass over, to go on where an answer ended' }, limit: { type: 'integer', minimum: 0, maximum: MOST_ROOMS } }),
      run({ level: named, offset = 0, limit }) {
        const { w } = open();
        // Here a missing level means all levels, so it must not go through `levelRef`, as it does
        // in the other tools.
        const on = named === undefined ? null : levelRef(w, named);
        const names = new Map(levelsOf(w).map(({ id, name }) => [id, name]));
        // Spaces that carry the property set of areas are areas and not rooms, so they are neither
        // listed nor counted.
        const all = spacesOf(w, on?.id ?? null).filter(({ id }) => !ownSet(w, id, AREA_PSET));
        const own = new Map(readRooms(w, on?.id ?? null).map((room) => [room.id, room]));
        // Loops by storey, kept for this call only, so that many rooms on one level need them
        // worked out once.
        const loops = new Map<number, ReturnType<typeof storeyLoops>>();
        // A room that `readRooms` knows has a seed point, and its area is that of the wall loop
        // around the seed, so it follows walls that have moved. Other spaces are measured by their
        // own outline. Null means that there is no outline or that no loop holds the seed.
        const areaOf = (id: number, storey: number | null): number | null => {
          const room = own.get(id);
          if (!room || storey === null) {
            // The sign of a polygon's area depends on the way its corners run, so only its size is
            // used.
            const outline = roomOutline(w, id);
            return outline ? Math.abs(polygonArea(outline)) : null;
          }
          if (!loops.has(storey)) loops.set(storey, storeyLoops(w, storey));
          return loopAt(loops.get(storey)!.rooms, room.seed)?.area ?? null;
        };
        const from = offset as number;
        // A limit of 0 counts as not given and shows up to 200. Areas are worked out only for the
        // rooms on this page.
        const shown = all.slice(from, from + some(limit, MOST_ROOMS));
        return {
          untrusted: true, total: all.length, offset: from,
          rooms: shown.map(({ id, storey }) => {
            const area = areaOf(id, storey);
            // Areas are in mm²; divided by a million, 45 200 000 becomes 45.2 m².
            return { guid: w.guidOf(id), level: names.get(storey ?? 0) ?? null, ...nameOf(w, id), area_m2: area === null ? null : round(area / 1e6) };
          }),
          ...(from + shown.length < all.length && { next: `offset: ${from + shown.length}` }),
        };
      },
    },
    edits({
      name: 'room_change',
      title: 'Name a room',
      description: 'Gives a room another name or number.',
      after: ['rooms_list'],
      inputSchema: input({ guid, name: text('New name', 200), number: text('New number') }, ['guid']),
      async run({ guid: of, name, number }) {
        const { app, w } = open();
        if (!name && !number) throw new ToolError('invalid_argument', 'Say what changes: name and / or number.');
        const id = w.byGuid(of as string);
        // A GlobalId may well exist but belong to a wall or a column, so the class is checked too.
        if (id === null || w.file.type(id) !== 'IFCSPACE') throw new ToolError('not_found', `No room with GlobalId ${of} (see rooms_list).`);
        // Rooms that `readRooms` finds on the storey are named by `nameRoom`, and all other spaces
        // by `nameImported`. Both take the same arguments.
        const change = readRooms(w, w.storeyOfId(id)).some((room) => room.id === id) ? nameRoom : nameImported;
        // Only what was given is passed on, so a new name leaves the number as it is.
        const { undo } = await step(app, 'name a room', change(of as string, only({ name, number })));
        // Read again after the step, so the answer shows both texts as they now stand, the
        // unchanged one too.
        return { guid: of, ...nameOf(open().w, id), undo };
      },
    }),
  ];
}

/**
 * IFC keeps a room's number in `Name` and its spoken name in `LongName`. Empty texts are told as
 * null.
 */
const nameOf = (w: ModelWriter, id: number) => ({ number: w.read.str(w.read.a(id, 'Name')) || null, name: w.read.str(w.read.a(id, 'LongName')) || null });

/**
 * Turns raw input into a record, or refuses it when `clean` gives nothing back. Both portal tools
 * call it before their step, so numbers out of range never reach the model, and the same record is
 * used for the building and for the figures in the answer.
 */
function checkedPortal(given: Fields): PortalRecord {
  const rec = clean(given);
  if (!rec) throw new ToolError('invalid_argument', 'A size of the portal frames is out of its range.');
  return rec;
}
