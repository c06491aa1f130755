/// Planting by hand: single trees, areas and rows, their picture in the plan, and what the properties panel says.

import { I4, invert, pointThrough } from '../../ifc/geometry/math';
import { readLevels } from '../../model/levels';
import type { Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { SectionContent } from '../../core/state';
import { lenMark } from '../../core/units';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { either } from '../../plan/tools/either-ui';
import type { ColumnAbout, Schedules } from '../../plan/schedules/schedules';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { outlineTool } from '../../plan/tools/outline-tool-ui';
import type { OwnKind } from '../../plan/tools/owned-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { spotTool } from '../../plan/tools/spot-tool-ui';
import { together } from '../../write/together';
import { lineTool } from '../line-tool-ui';
import { toWorld } from '../terrain/ground-tools-ui';
import type { Ground } from '../terrain/ground-here-ui';
import { PLANTING_DEFAULTS, type PlantingRecord } from './layout';
import { changePlanting, changeTree, placePlanting, placeTree, plantList, PLANTING_PSET, readPlantings, readTrees, releasePlanting, removePlantings, removeTrees, TREE_PSET, type Planting, type Tree } from './planting-model';
import { loadSpecies, mixEntry, moreSpecies, species, type Species } from './species';
import { SHAPES, type CrownShape, type TreeSpec } from './tree-mesh';

const [treeIcon, plantingIcon] = iconNames('tree', 'trees');

/**
 * Both kinds share the class, so the property set has to tell them apart. Each brings its own
 * removal, because a planting takes its trees with it while a removed tree corrects the count of
 * its planting.
 */
export const plantKinds: OwnKind[] = [
  { kind: 'tree', className: 'IFCGEOGRAPHICELEMENT', pset: TREE_PSET, label: 'trp.name', remove: removeTrees },
  { kind: 'planting', className: 'IFCGEOGRAPHICELEMENT', pset: PLANTING_PSET, label: 'planting.name', remove: removePlantings },
];

/**
 * World records from the model with their points added in the axes of the level, so that drawing
 * needs no further conversion.
 */
export interface PlantsHere {
  shown: boolean; // on this level
  trees: (Tree & { p: Point })[]; // p in the plan
  plantings: (Planting & { points: Point[] })[];
}

export const plantsHere = (kit: () => DrawKit, ground: Ground) =>
  reading(
    kit,
    (w, level): PlantsHere => {
      // The storey matrix leads from the level into the world and is turned round here. Where it
      // has no inverse, the points stay in world axes.
      const toPlan = invert(w.storeyWorld(level)) ?? I4;
      const there = pointThrough(toPlan);
      // without a ground they show on the lowest level, on which they were put
      return {
        shown: ground().terrain ? ground().shown : readLevels(w)[0]?.id === level, trees: readTrees(w).map((tree) => ({ ...tree, p: there([tree.x, tree.y]) })), plantings: readPlantings(w).map((each) => ({ ...each, points: each.rec.points.map(there) })) };
    },
    { shown: false, trees: [], plantings: [] },
  );

/**
 * A full turn in radians, spread into the arcs of crown and trunk.
 */
const ROUND = { a0: 0, a1: 2 * Math.PI };

/// Every species of the model with its number.
export function plantSchedule({ t, writer }: DrawKit): Schedules {
  const w = writer();
  const { rows } = plantList(w);
  // A model without trees gives no table at all rather than an empty one.
  if (!rows.length) return {};
  const trees = readTrees(w);
  // The id also picks the heading text, so a new column needs a text under planting.sch. Values
  // are passed for the number columns, and name is the one marked as the type.
  const column = (id: string, kind: ColumnAbout['kind'], values?: number[]): ColumnAbout => ({ id, title: t(`planting.sch.${id}`), kind, ...(values && { values }), ...(id === 'name' && { role: 'type' as const }) });
  const about = [
    column('name', 'text'), column('kind', 'text'), column('count', 'count', rows.map(({ count }) => count)),
    column('single', 'count', rows.map(({ single }) => single)), column('planted', 'count', rows.map(({ planted }) => planted)),
  ];
  // The lists rows, nums and ids all follow the order of plantList, so one index means the same
  // species in each. Sorting or filtering one of them alone would link a row to the wrong trees.
  return {
    plants: {
      title: t('planting.list'),
      head: about.map(({ title }) => title),
      rows: rows.map(({ key, name, kind, count, single, planted }) => [name || key, t(`trp.kind.${kind}`), ...[count, single, planted].map(String)]),
      nums: rows.map(({ count, single, planted }) => ({ count, single, planted })),
      ids: rows.map(({ key }) => trees.filter(({ species: own }) => own === key).map(({ id }) => id)),
      about,
    },
  };
}

export function plantPicture(kit: () => DrawKit, here: () => PlantsHere, working: () => boolean): DrawExtension {
  return {
    tools: [],
    schedules: () => plantSchedule(kit()),
    ownKeys(keys, keyBase) {
      // Keys have the same form as those in scene below, base plus id. Both have to change
      // together, or a drawn symbol is no longer known as one of these.
      for (const { id } of [...here().trees, ...here().plantings]) keys.add(keyBase + id);
    },
    scene(scene) {
      // Plants of another level stay hidden unless working says otherwise, and views other than
      // the plan get none of these symbols.
      if (!(here().shown || working()) || kit().S.kind !== 'plan') return;
      const { kb } = kit();
      for (const { id, p, spec, kind } of here().trees) {
        // The crown is a width in metres and the plan is in millimetres, so times 500 gives the
        // radius: 4.5 m becomes 2250.
        const r = spec.crown * 500;
        // A trunk of 0.3 m gets a radius of 150 mm; one of 0.06 m would get 30 and is raised to 60
        // so that its mark stays visible.
        const trunk = Math.max(60, spec.trunkDia * 500);
        // Sixteen corners, one every 22.5 degrees, stand in for the crown circle where a polygon
        // is needed.
        const ring = Array.from({ length: 16 }, (_, i): Point => [p[0] + r * Math.cos((i * Math.PI) / 8), p[1] + r * Math.sin((i * Math.PI) / 8)]);
        scene.symbols.push({
          key: kb + id,
          ground: true,
          thin: [[p[0] - trunk, p[1], p[0] + trunk, p[1]], [p[0], p[1] - trunk, p[0], p[1] + trunk]],
          arcs: [{ c: p, r, ...ROUND }, { c: p, r: trunk, ...ROUND }],
          poly: ring,
          pen: { w: 0.9, dash: 'solid', color: kind === 'tree' ? 'layer-green' : 'layer-cyan' },
        });
      }
      for (const { id, points, rec } of here().plantings) {
        // For a row the first point is skipped, so index i is the point before p: A, B, C give A
        // to B and B to C. For an area each point joins the next, and the remainder leads the last
        // one back to A.
        const line = points.slice(rec.mode === 'line' ? 1 : 0).flatMap((p, i) => (rec.mode === 'line' ? [...points[i], ...p] : [...p, ...points[(i + 1) % points.length]]));
        // The dashed outline doubles as the line to pick, so a planting is selected by its edge
        // and its trees by their own symbols.
        scene.symbols.push({ key: kb + id, ground: true, dashed: [line], pickLines: [line], pen: { w: 0.8, dash: 'dashed', color: 'layer-green' } });
      }
    },
  };
}

/**
 * The options are in millimetres and a spec is in metres: 6000 high and 4500 wide become height 6
 * and crown 4.5.
 */
const specOf = ({ height, width, shape, leaf }: { height: number; width: number; shape: CrownShape; leaf: boolean }): Partial<TreeSpec> => ({ height: height / 1000, crown: width / 1000, shape, leaf });

const choicesOf = (list: readonly Species[]) => list.map(({ key, name, botanical }) => [key, `${name} (${botanical})`] as const);

export function treeTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // Lengths in millimetres. They belong to this tool and are kept from one click to the next, so
  // several equal trees can be set in a row.
  const settings = { species: 'acer-campestre', height: 6000, width: 4500, leaf: true };
  let seed = 1;
  // Gives undefined while the species list is not loaded or lacks the key, so those who use it
  // need a fallback.
  const chosen = () => species().find(({ key }) => key === settings.species);
  // The fields are built by a function so that a refresh reads the species list anew once it has
  // loaded.
  const options = createOptions(kit, (): OptionField[] => {
    const { length, flag } = fieldsOf(settings);
    return [
      {
        kind: 'choice', id: 'species', label: t('trp.species'), value: settings.species, choices: choicesOf(species()),
        set(key) {
          settings.species = key;
          // Times 0.05, rounded, times 10 is half the size in steps of 10 mm: 12340 becomes 617
          // and then 6170.
          const { height, width } = chosen() ?? settings;
          // not yet grown, as gardens are shown a few years after they were planted
          Object.assign(settings, { height: Math.round(height * 0.05) * 10, width: Math.round(width * 0.05) * 10 });
        },
      },
      length('height', t('trp.height'), 100),
      length('width', t('trp.width'), 100),
      flag('leaf', t('trp.leaf')),
    ];
  });
  const tool = spotTool(kit, {
    tool: 'tree',
    face: () => ({ label: t('trp.name'), icon: treeIcon, hint: t('trp.hint') }),
    options,
    click(p) {
      const [[x, y]] = toWorld(kit(), [p]);
      const plant = chosen();
      // Without a loaded species the click still plants a round, nameless tree; writeTree then
      // files it under its kind.
      const { kind = 'tree', name = '', shape = 'round' } = plant ?? {};
      // The seed goes up with each click, so trees set one after the other do not all ask for the
      // same seed.
      kit().commit(placeTree({ x, y, spec: specOf({ ...settings, shape }), seed: seed++, species: plant?.key, speciesName: name, kind, name }), { label: name || t(`trp.kind.${kind}`), verb: t('model.verb.placed') });
    },
    show(overlay, p) {
      const { units } = kit();
      const r = settings.width / 2;
      // A preview of the crown with 32 corners, from half the width in millimetres. It is drawn at
      // the plan point, while click converts to world coordinates first.
      const ring = Array.from({ length: 32 }, (_, i): Point => [p[0] + r * Math.cos((i * Math.PI) / 16), p[1] + r * Math.sin((i * Math.PI) / 16)]);
      overlay.walls.push(ring);
      overlay.lines.push([p[0] - 100, p[1], p[0] + 100, p[1]], [p[0], p[1] - 100, p[0], p[1] + 100]);
      overlay.hud = { p, text: `${chosen()?.name ?? t('trp.name')} ${lenMark(settings.height, units)} / ${lenMark(settings.width, units)}` };
    },
  });
  return {
    ...tool,
    toolChanged(name) {
      // Both lists may arrive later than the tool is chosen, so the options are refreshed after
      // each. The call is then passed on, because this method replaces the one spread in from the
      // spot tool.
      if (name === 'tree') for (const loaded of [loadSpecies(), moreSpecies()]) void loaded.then(() => options.refresh());
      tool.toolChanged?.(name);
    },
  };
}

export function plantingTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // Mix and points are taken out of the defaults because they come from the three species choices
  // and from the drawn line.
  const { mix: _, points: __, ...start } = PLANTING_DEFAULTS;
  const settings = { ...start, a: 'betula-pendula', b: 'acer-campestre', c: '' };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length, number } = fieldsOf(settings);
    const all = choicesOf(species());
    const none = ['', t('planting.mix.none')] as const;
    // Setting a spacing puts the count back to 0, which the count field shows as any number, so
    // that an earlier fixed count does not stay beside the new spacing.
    return [
      choice('mode', t('planting.f.mode'), (['area', 'line'] as const).map((mode) => [mode, t(`planting.mode.${mode}`)])),
      { ...(length('spacing', t('planting.f.spacing'), 300) as Extract<OptionField, { kind: 'length' }>), set: (mm: number) => void Object.assign(settings, { spacing: mm, count: 0 }) },
      choice('a', t('planting.mix'), all),
      choice('b', t('planting.mix.and'), [none, ...all]),
      choice('c', t('planting.mix.and'), [none, ...all]),
      number('regularity', t('planting.f.regularity'), 0, 1),
      number('sizeVar', t('planting.f.sizevar'), 0, 1),
      length('margin', t('planting.f.margin'), 0),
      { ...(number('count', t('planting.f.count'), 0, 5000) as Extract<OptionField, { kind: 'number' }>), none: t('planting.f.count.any') },
      number('seed', t('planting.f.seed'), 0, 1e9),
    ];
  });
  const finish = (points: Point[]): boolean => {
    // The set removes a species chosen twice, and a key that is not in the list adds nothing.
    // Birch, birch and none make a mix of one entry.
    const mix = [...new Set([settings.a, settings.b, settings.c])].flatMap((key) => species().find((each) => each.key === key) ?? []).map(mixEntry);
    // The three choices exist for the options bar alone and must not end up in the stored record.
    const { a: _a, b: _b, c: _c, ...record } = settings;
    // An empty mix is left out instead of sent, so that placePlanting falls back on the mix of the
    // defaults. The result tells the drawing tool whether the planting was made.
    return !!kit().commit(placePlanting({ ...record, points: toWorld(kit(), points), ...(mix.length && { mix }) }), { label: t('planting.name'), verb: t('model.verb.placed') });
  };
  const face = () => ({ label: t('planting.name'), icon: plantingIcon });
  const area = outlineTool(kit, { tool: 'planting', face, options, refused: 'trp.err.area', finish });
  const row = lineTool(kit, { tool: 'planting', face: () => ({ ...face(), hint: t('planting.hint.line') }), options, finish });
  // Area and row are one tool to the user. The mode is asked through a function, so switching the
  // option changes the way of drawing without choosing the tool again.
  const tool = either(() => (settings.mode === 'line' ? row : area), [area, row]);
  return {
    ...tool,
    toolChanged(name) {
      // Same as for single trees: the species choices fill in as each list arrives, and the inner
      // tool still hears of the change.
      if (name === 'planting') for (const loaded of [loadSpecies(), moreSpecies()]) void loaded.then(() => options.refresh());
      tool.toolChanged?.(name);
    },
  };
}

export function plantSection(kit: DrawKit, here: PlantsHere, ids: ReadonlySet<number>): SectionContent[] | null {
  const { t } = kit;
  const trees = here.trees.filter(({ id }) => ids.has(id));
  // Equal numbers mean that the selection holds trees and nothing else. A mix of trees with
  // plantings or other elements passes neither this test nor the one below, and gives null.
  if (trees.length && trees.length === ids.size) {
    // Started but not waited for. The species row is left out as long as the list is empty.
    void loadSpecies();
    const rows = rowsOf<Tree, Parameters<typeof changeTree>[1]>(kit, trees, t('trp.name'), ({ guid }, changes) => changeTree(guid, changes));
    // Heights and widths are shown in millimetres and turned back for the spec, so an entry of
    // 6000 is stored as 6. Each edit goes through changeTree, which pins trees of a planting.
    return [{
      id: TREE_PSET,
      title: t(`trp.kind.${trees[0].kind}`),
      rows: [
        ...(species().length ? [rows.choice('trp.species', (tree) => tree.species, choicesOf(species()), (key) => {
          // The key comes from choices made of this same list, so the species is found.
          const plant = species().find((each) => each.key === key)!;
          // Another species brings its name, kind and crown shape. Height and width are not named
          // here, so changeTree keeps those of the tree.
          return { species: key, speciesName: plant.name, kind: plant.kind, spec: { shape: plant.shape } };
        })] : []),
        rows.length('trp.height', ({ spec }) => spec.height * 1000, (mm) => ({ spec: { height: mm / 1000 } }), 100),
        rows.length('trp.width', ({ spec }) => spec.crown * 1000, (mm) => ({ spec: { crown: mm / 1000 } }), 100),
        rows.choice('trp.shape', ({ spec }) => spec.shape, SHAPES.map((shape) => [shape, t(`trp.shape.${shape}`)]), (shape) => ({ spec: { shape: shape as CrownShape } })),
        rows.flag('trp.leaf', ({ spec }) => spec.leaf, (leaf) => ({ spec: { leaf } })),
      ],
    }];
  }
  const plantings = here.plantings.filter(({ id }) => ids.has(id));
  if (!plantings.length || plantings.length !== ids.size) return null;
  // Each edit passes just the field that changed; changePlanting lays it over the stored record
  // and grows the trees again.
  const rows = rowsOf<Planting, Partial<PlantingRecord>>(kit, plantings, t('planting.name'), ({ guid }, changes) => changePlanting(guid, changes));
  // The total appears for more than one planting, and the mix shown is that of the first. The
  // count row gives the wished number or, where that is 0, the number that actually grew.
  return [{
    id: PLANTING_PSET,
    title: t('planting.name'),
    rows: [
      ...(plantings.length > 1 ? [{ label: t('planting.list'), value: String(plantings.reduce((sum, { count }) => sum + count, 0)) }] : []),
      { label: t('planting.mix'), value: plantings[0].rec.mix.map(({ name, key }) => name || key).join(', ') },
      rows.length('planting.spacing', ({ rec }) => rec.spacing, (spacing) => ({ spacing, count: 0 }), 300),
      rows.number('planting.f.count', ({ rec, count }) => rec.count || count, (count) => ({ count }), [0, 5000]),
      rows.number('planting.f.regularity', ({ rec }) => rec.regularity, (regularity) => ({ regularity }), [0, 1]),
      rows.number('planting.f.sizevar', ({ rec }) => rec.sizeVar, (sizeVar) => ({ sizeVar }), [0, 1]),
      rows.number('planting.f.seed', ({ rec }) => rec.seed, (seed) => ({ seed }), [0, 1e9]),
      rows.length('planting.f.margin', ({ rec }) => rec.margin, (margin) => ({ margin }), 0),
      {
        label: t('planting.together'), value: t('prop.yes'), tip: t('planting.together.tip'),
        choices: ['prop.yes', 'prop.no'].map((key) => ({ value: t(key), label: t(key) })),
        edit(text) {
          // Choosing yes changes nothing, as the plantings are already together. No releases all
          // selected ones in a single commit, so one undo brings them back.
          if (text === t('prop.no')) kit.commit(together(plantings.map(({ guid }) => releasePlanting(guid))), { label: t('planting.name'), verb: t('model.verb.changed') });
        },
      },
    ],
  }];
}
