/// Tools for what lies round the building: the ground, its plot, building pads, paving, fences and plants. Their points
/// are millimetres in the plan of the whole model.

import type { JsonSchema } from '../../../base/json-schema';
import type { Point } from '../../../base/plane';
import { type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import { t } from '../../../shell/texts/i18n';
import { lenMark } from '../../../shell/units/display';
import type { HalvynContext } from '../../core/state';
import { FENCE_SLOPES, FENCE_STYLES, type Fence } from '../../site/fences/fence-layout';
import { placeFence, readFences } from '../../site/fences/fences';
import { limitProblems } from '../../site/limits/check-limits';
import { placePlot, readBuildingLines, readPlot } from '../../site/limits/plot';
import { readServitudes } from '../../site/limits/servitudes';
import { placePlanting, placeTrees, plantList } from '../../site/planting/planting-model';
import { loadSpecies, mixEntry, type Species } from '../../site/planting/species';
import { HARD_KINDS, type HardKind, placeHardscape, readHardscape } from '../../site/terrain/hardscape';
import { placePad } from '../../site/terrain/pad-ops';
import { readPads } from '../../site/terrain/pads';
import { finishedSurface, placeTerrain, readTerrain } from '../../site/terrain/terrain';
import { storeyLoops } from '../../walls/loops/storey-loops';
import type { Operation, OpResult } from '../../write/operation';
import type { Doer } from './steps';
import { at, FAR, input, level, levelRef, m2, mm, namesOf, point, points, round, toolHands } from './tool-parts';

/**
 * Upper limits: points and mixed bound what a call may bring, listed and species bound what an
 * answer sends back.
 */
const MOST = { points: 20_000, listed: 200, species: 30, mixed: 20 };
/**
 * Exactly three numbers, because ground_add flattens the points into one run of x, y, z, x, y, z;
 * a point of two would shift those after it.
 */
const spot: JsonSchema = { type: 'array', items: { type: 'number', minimum: -FAR, maximum: FAR }, minItems: 3, maxItems: 3 };
const plant: JsonSchema = { type: 'string', minLength: 1, maxLength: 80, description: 'Its name or key from plants_find' };
/**
 * Drops keys that are undefined, so that an operation sees them as not given at all. Values such
 * as 0 and false stay: only({ margin: 0, depth: undefined }) gives { margin: 0 }.
 */
const only = (values: Fields): Fields => Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined));
/**
 * Cuts a list without marking it: of 250 fences the answer holds the first 200.
 */
const first = <T>(list: readonly T[]) => list.slice(0, MOST.listed);

/**
 * A species matches when each word of the query occurs somewhere in its key, name or botanical
 * name, in any order and also as part of a word, so "birc" finds a birch. An empty query has no
 * words and therefore matches every species, which plants_find relies on.
 */
function found(all: readonly Species[], query: string): Species[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  return all.filter(({ key, name, botanical }) => words.every((word) => `${key} ${name} ${botanical}`.toLowerCase().includes(word)));
}

/**
 * Finds one species by its whole key, name or botanical name; part of a name is not enough, so a
 * tree is not planted on a guess. Capitals and outer blanks are ignored. When two species share a
 * name, the first in the list wins.
 */
async function speciesBy(named: string): Promise<Species> {
  const all = await loadSpecies();
  const wanted = named.trim().toLowerCase();
  // The key is compared as it stands with the lowered text, so this counts on keys being in lower
  // case.
  const one = all.find(({ key, name, botanical }) => [key, name.toLowerCase(), botanical.toLowerCase()].includes(wanted));
  if (one) return one;
  // Here the looser search serves for hints only, at most five. When it finds nothing, the
  // question is left out of the message.
  const near = found(all, named).slice(0, 5);
  throw new ToolError('not_found', `No plant is called "${named}".${near.length ? ` Do you mean ${near.map(({ name }) => name).join(', ')}?` : ''}`, { next: ['plants_find looks for plants by a word of their name.'] });
}

/**
 * Each run calls open() for itself, so no model is held from one call to the next. Editing tools
 * are wrapped in edits() and write by way of step; the two read tools are plain definitions.
 */
export function siteTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  // Runs one operation as a labelled step and gives the names of what it made, with the undo of
  // that step. A result without ids gives an empty list, which is why callers use made[0] ?? null.
  const make = async (label: string, operation: Operation<OpResult>) => {
    const { result, undo } = await step(open().app, label, operation);
    // open() is called again after the step, so that the names are looked up in the model as it is
    // then and not in one fetched before the edit.
    return { made: namesOf(open().w, result.ids ?? []), undo };
  };

  return [
    {
      name: 'site_describe',
      title: 'Describe the site',
      description: 'The ground, the plot with its limits, building pads, paving, fences and plants, and where the building breaks a limit.',
      group: 'read',
      untrusted: true,
      inputSchema: input({}),
      // Everything is read from one open(), so the parts of the answer describe the same state. A
      // missing plot or terrain is passed on as its empty value instead of failing.
      run() {
        const { w, entry } = open();
        const plot = readPlot(w);
        const terrain = readTerrain(w);
        // Heights and area come from the finished surface, whereas cut and fill further down come
        // from the terrain record. area2d is in mm², hence the division by 1e6: 1.6e9 mm² becomes
        // 1600 m².
        const ground = terrain && finishedSurface(w, terrain).stats();
        // There is one row for each species with its count, while total counts the plants, so
        // total still holds when the rows are cut to 200.
        const { rows, total } = plantList(w);
        // Lengths in the problem texts are written in mm, the unit of the numbers that the tools
        // take and give.
        const problems = limitProblems(w, entry.model, { t, length: (length) => lenMark(length, 'mm') });
        return {
          untrusted: true,
          plot: plot && { points: plot.points.map(at), setbacks: plot.setbacks.map(round), height: round(plot.height) },
          building_lines: first(readBuildingLines(w)).map((line) => ({ guid: line.guid, points: line.points.map(at), closed: line.closed, from_setbacks: line.derived })),
          servitudes: first(readServitudes(w)).map((each) => ({ guid: each.guid, name: each.name, outline: each.poly.map(at) })),
          ground: terrain && ground && { guid: terrain.guid, lowest: round(ground.minZ), highest: round(ground.maxZ), area_m2: m2(ground.area2d / 1e6), cut_m3: m2(terrain.cut), fill_m3: m2(terrain.fill) },
          pads: first(readPads(w)).map((pad) => ({ guid: pad.guid, level: pad.level, margin: round(pad.margin), depth: round(pad.depth), slope: pad.slope })),
          paving: first(readHardscape(w)).map((each) => ({ guid: each.guid, kind: each.kind, points: each.points.map(at), thickness: round(each.thickness) })),
          fences: first(readFences(w)).map((fence) => ({ guid: fence.guid, points: fence.pts.map(at), closed: fence.closed, style: fence.style, height: round(fence.height) })),
          plants: { total, species: first(rows).map(({ key, name, kind, count }) => ({ key, name, kind, count })) },
          problems: first(problems).map(({ text, about = [] }) => ({ text, elements: about.map(({ id }) => id) })),
        };
      },
    },
    edits({
      name: 'ground_add',
      title: 'Add the ground',
      description: 'Lays the ground through surveyed points. A model has one: a new one takes the place of the old, and what stands on it follows.',
      inputSchema: input({ points: { type: 'array', items: spot, minItems: 3, maxItems: MOST.points, description: 'Each [x, y, z], z above the model’s zero, in mm' }, contours: mm('Height between its contour lines', 10) }, ['points']),
      async run({ points: spots, contours }) {
        // Contours are tested for truth, so 0 is treated like a missing value and the interval is
        // left to placeTerrain.
        const { made, undo } = await make('add the ground', placeTerrain({ points: (spots as number[][]).flat(), ...(contours ? { interval: contours as number } : {}) }));
        return { ground: made[0] ?? null, undo };
      },
    }),
    edits({
      name: 'pad_add',
      title: 'Level the ground for a building',
      description: 'Cuts and fills the ground under a building, with slopes round it.',
      after: ['ground_add', 'walls_add'],
      inputSchema: input({
        level, at: { ...point, description: 'A point in the building, [x, y] in the level’s plan in mm, where the level has several' }, margin: mm('Level ground round the walls', 0), depth: mm('Of the level ground below the level'),
        slope: { type: 'number', minimum: 0.1, maximum: 100, description: 'Run for each unit of height of the slopes round it' },
      }),
      async run({ level: named, at: inside, margin, depth, slope }) {
        const { w } = open();
        const on = levelRef(w, named);
        // Only the first outline is used, both as proof that the level has closed walls and as the
        // fallback place for the pad. On a level with several buildings, at has to say which one
        // is meant.
        const outline = storeyLoops(w, on.id).outlines[0];
        // Refused before make is called, so that no step is recorded for a level without a
        // building.
        if (!outline) throw new ToolError('failed', `There are no closed walls on ${on.name}: draw the building first (walls_add with closed: true).`);
        // The seed is a point inside the building. For the house from [0, 0] to [8000, 6000] the
        // centroid is [4000, 3000]. only() keeps a depth of 0 as a stated value, apart from no
        // depth at all.
        const { made, undo } = await make('level the ground', placePad({ level: on.guid, seed: (inside as Point) ?? outline.centroid, ...only({ margin, depth, slope }) }));
        return { level: on.name, pad: made[0] ?? null, undo };
      },
    }),
    edits({
      name: 'paving_add',
      title: 'Add paving',
      description: 'Lays a walk, drive or terrace on the ground inside an outline.',
      after: ['ground_add'],
      inputSchema: input({ points: points(3, 'Its corners'), kind: { type: 'string', enum: [...HARD_KINDS] }, thickness: mm('Thickness; as usual for its kind without it', 1) }, ['points', 'kind']),
      async run({ points: outline, kind, thickness }) {
        const { w } = open();
        // The level is the one levelRef gives without a name, as the tool takes none. Whether
        // there is ground is not checked here; that refusal has to come from further down.
        const { made, undo } = await make('add paving', placeHardscape({ points: outline as Point[], kind: kind as HardKind, level: levelRef(w).guid, ...only({ thickness }) }));
        return { paving: made[0] ?? null, undo };
      },
    }),
    edits({
      name: 'fence_add',
      title: 'Add a fence',
      description: 'Puts up a fence along a line. It follows the ground.',
      inputSchema: input({
        points: points(2, 'Corners of the line'), closed: { type: 'boolean', description: 'true = back to its first point' }, style: { type: 'string', enum: [...FENCE_STYLES] }, height: mm('Height', 300), post_spacing: mm('From post to post at most', 300),
        slope: { type: 'string', enum: [...FENCE_SLOPES], description: 'How its panels follow the ground' },
        gates: { type: 'array', maxItems: 50, items: input({ at: mm('Of its middle, along the line from its first point', 0), width: mm('Width', 300) }, ['at', 'width']), description: 'Gates in it' },
      }, ['points']),
      // Two arguments are renamed on the way in, because the keys given to only() must be the
      // field names of Fence: post_spacing becomes postSpacing and slope becomes terrain.
      async run({ points: line, closed, style, height, post_spacing: postSpacing, slope: terrain, gates = [] }) {
        // s is the distance in mm from the first point of the line to the middle of the gate, not
        // to its edge.
        const openings = (gates as { at: number; width: number }[]).map((gate) => ({ s: gate.at, width: gate.width }));
        // The cast to Partial<Fence> hides a misspelt key from the type checker, so check the
        // names against Fence when adding a field. Gates are passed even when there are none, as
        // an empty list.
        const { made, undo } = await make('add a fence', placeFence({ pts: line as Point[], gates: openings, ...(only({ closed, style, height, postSpacing, terrain }) as Partial<Fence>) }));
        return { fence: made[0] ?? null, undo };
      },
    }),
    edits({
      name: 'plot_set',
      title: 'Set the plot',
      description: 'Gives the site its outline and what may be built on it. site_describe then tells where the building breaks it.',
      inputSchema: input({ points: points(3, 'Corners of the plot'), setback: mm('That the building keeps from every side', 0), height: mm('Greatest height of the building above the ground; 0 = any', 0) }, ['points']),
      // Left out, both limits become 0 and are passed on as such: placePlot can't tell a missing
      // setback from a stated 0.
      async run({ points: outline, setback = 0, height = 0 }) {
        const { undo } = await make('set the plot', placePlot({ points: outline as Point[], setback: setback as number, height: height as number }));
        // plot is the number of corners, not a GlobalId as in the answers of the other editing
        // tools.
        return { plot: (outline as Point[]).length, undo };
      },
    }),
    {
      name: 'plants_find',
      title: 'Find plants',
      description: `Trees and shrubs that can be planted, by words of their name. Up to ${MOST.species}.`,
      group: 'read',
      inputSchema: input({ words: { type: 'string', maxLength: 80, description: 'Such as maple; all without it' } }),
      async run({ words = '' }) {
        const all = found(await loadSpecies(), words as string);
        // total counts the matches before the cut, so a caller who gets 30 of 80 knows to narrow
        // the words.
        return { total: all.length, plants: all.slice(0, MOST.species).map(({ key, name, botanical, kind, width, height }) => ({ key, name, botanical, kind, width, height })) };
      },
    },
    edits({
      name: 'trees_add',
      title: 'Plant trees',
      description: 'Plants a tree or shrub at each point. They stand on the ground.',
      after: ['plants_find'],
      inputSchema: input({ points: points(1, 'Where they stand'), plant, height: mm('Height; as grown without it', 100), width: mm('Width of the crown; as grown without it', 100) }, ['points', 'plant']),
      // grown gathers what is left of the species, including the height and width that stand in
      // when the call gives none.
      async run({ points: where, plant: named, height, width }) {
        const { key, name, kind, shape, ...grown } = await speciesBy(named as string);
        // Sizes arrive in mm but the spec takes metres, so a height of 8000 becomes 8. The
        // positions below stay in mm.
        const spec = { height: ((height as number) ?? grown.height) / 1000, crown: ((width as number) ?? grown.width) / 1000, shape };
        // Seeds count from 1 within a call, so trees planted together get different ones, while
        // the same call repeated gives the same seeds again.
        const { made, undo } = await make(`plant ${name}`, placeTrees((where as Point[]).map(([x, y], i) => ({ x, y, spec, seed: i + 1, species: key, speciesName: name, kind, name }))));
        return { plant: name, trees: made, undo };
      },
    }),
    edits({
      name: 'planting_add',
      title: 'Plant an area or a row',
      description: 'Plants a mix of trees and shrubs in an outline or along a line, clear of buildings and paving.',
      after: ['plants_find'],
      inputSchema: input({
        points: points(2, 'Corners of the outline, or of the line'), mode: { type: 'string', enum: ['area', 'line'] }, plants: { type: 'array', items: plant, minItems: 1, maxItems: MOST.mixed, description: 'What is planted' },
        spacing: mm('From plant to plant', 300), count: { type: 'integer', minimum: 1, maximum: 5000, description: 'How many; as the spacing gives without it' },
      }, ['points', 'plants']),
      async run({ points: outline, mode = 'area', plants, spacing, count }) {
        // The schema lets two points through because a row needs no more. An area is therefore
        // checked here, before any species is loaded.
        if (mode === 'area' && (outline as Point[]).length < 3) throw new ToolError('invalid_argument', 'An area needs three corners or more. For a row, say mode: line.');
        // One unknown plant rejects the whole call, so nothing is planted from half a mix. The
        // order is kept, and a plant named twice goes into the mix twice. map also passes an
        // index, so speciesBy must not gain a second parameter without a change here.
        const kinds = await Promise.all((plants as string[]).map(speciesBy));
        // step is called directly instead of make, because the answer needs the count from the
        // result and the operation gives a single id.
        const { result, undo } = await step(open().app, 'add a planting', placePlanting({ points: outline as Point[], mode: mode as 'area' | 'line', mix: kinds.map(mixEntry), ...only({ spacing, count }) }));
        return { planting: namesOf(open().w, [result.id!])[0] ?? null, plants: result.count, undo };
      },
    }),
  ];
}
