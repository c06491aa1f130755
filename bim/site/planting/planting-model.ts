/// Trees and plantings in the model. A planting keeps its record and grows its trees from it; trees of one shape share
/// it through their type. Trees stand on the ground and follow it.

import type { Surface } from '../../../engines/terrain';
import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { apply, invert, pointThrough, type Matrix } from '../../ifc/geometry/math';
import { readLevels } from '../../model/levels';
import { loopReader } from '../../walls/loops/storey-loops';
import { predefinedType } from '../../write/elements';
import { op, type OpResult } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import { scaleT, type ModelWriter } from '../../write/writer';
import { readHardscape } from '../terrain/hardscape';
import { markedWith, needsGround, siteOf } from '../terrain/marked';
import { finishedSurface, onGround, readTerrain } from '../terrain/terrain';
import { cleanRec, layout, PLANTING_DEFAULTS, specOfPlant, type PlantingRecord } from './layout';
import { treeKey, treeMesh, treeSpec, type Part, type TreeSpec } from './tree-mesh';

/**
 * Trees and plantings are written as the same IFC class, so the property set an element carries is
 * what tells the readers which of the two it is.
 */
export const TREE_PSET = 'Orvane_Tree';
export const PLANTING_PSET = 'Orvane_Planting';
const TREE = 'IFCGEOGRAPHICELEMENT';

/**
 * Colours as fractions from 0 to 1. The keys tree and shrub match the kinds of a tree, because
 * treeType looks the leaf colour up by kind.
 */
const LOOKS = { wood: [0.5, 0.4, 0.31], tree: [0.53, 0.64, 0.43], shrub: [0.6, 0.68, 0.47] } as const;

export interface Tree {
  id: number;
  guid: string;
  name: string;
  x: number; // mm in the world
  y: number;
  z: number;
  spec: TreeSpec;
  /**
   * Goes into the key of the type together with the spec, so it has a part in deciding which trees
   * share a shape.
   */
  seed: number;
  species: string;
  speciesName: string;
  kind: 'tree' | 'shrub';
  planting: string; // GlobalId; empty for a single tree
  /**
   * A pinned tree is left standing when changePlanting clears and regrows its planting. Moving,
   * changing or releasing a planted tree sets this.
   */
  pinned: boolean;
}

export interface Planting {
  id: number;
  guid: string;
  name: string;
  /**
   * The stored number, not a fresh count. Whatever adds or removes trees of a planting has to
   * write it again, as changePlanting and removeTrees do.
   */
  count: number;
  rec: PlantingRecord;
}

// Specs as text

const KEYS = ['height', 'crown', 'shape', 'leaf', 'trunkClear', 'trunkDia'] as const;
/**
 * Pairs in the order of KEYS, so a round crown 6 m high and 4.5 m wide starts with
 * height=6;crown=4.5;shape=round. Nothing is escaped, so a value must not contain a semicolon or
 * an equals sign.
 */
const packSpec = (spec: TreeSpec) => KEYS.map((key) => `${key}=${String(spec[key])}`).join(';');
/**
 * A missing or empty number goes to treeSpec as undefined rather than as 0 or NaN. Leaf counts as
 * true unless the text says false, so a spec without that key has leaves.
 */
function unpackSpec(text: string): TreeSpec {
  const values = new Map(text.split(';').map((pair) => pair.split('=') as [string, string]));
  const number = (key: string) => (values.get(key) ? Number(values.get(key)) : undefined);
  return treeSpec({ height: number('height'), crown: number('crown'), shape: values.get('shape') as TreeSpec['shape'], leaf: values.get('leaf') !== 'false', trunkClear: number('trunkClear'), trunkDia: number('trunkDia') });
}

export function readTrees(w: ModelWriter): Tree[] {
  return markedWith(w, TREE_PSET, TREE).flatMap((id) => {
    const set = ownSet(w, id, TREE_PSET);
    const place = w.read.r(id, 'ObjectPlacement');
    if (!set || place === undefined) return [];
    // Entries 12 to 14 of the matrix are the shift, in units of the file. In a file in metres 2.5
    // times a unitMm of 1000 gives 2500 mm.
    const m = w.read.placement(place);
    return [{
      id,
      guid: w.guidOf(id) ?? '',
      name: w.read.str(w.read.a(id, 'Name')) ?? '',
      x: m[12] * w.unitMm,
      y: m[13] * w.unitMm,
      z: m[14] * w.unitMm,
      spec: unpackSpec(set.text('Spec')),
      seed: set.number('Seed', 0),
      species: set.text('Species') || 'tree',
      speciesName: set.text('SpeciesName'),
      kind: set.text('Kind') === 'shrub' ? ('shrub' as const) : ('tree' as const),
      planting: set.text('Planting'),
      pinned: set.yes('Pinned') || set.number('Pinned') === 1,
    }];
  });
}

export function readPlantings(w: ModelWriter): Planting[] {
  return markedWith(w, PLANTING_PSET, TREE).flatMap((id) => {
    const set = ownSet(w, id, PLANTING_PSET);
    // Reading and cleaning share one try, so a single unreadable record drops that planting from
    // the list while the others still load.
    try {
      const rec = cleanRec(JSON.parse(set?.text('Record') ?? '') as Partial<PlantingRecord>);
      return [{ id, guid: w.guidOf(id) ?? '', name: w.read.str(w.read.a(id, 'Name')) ?? '', count: set!.number('Count', 0), rec }];
    } catch {
      return []; // another program's, or a damaged one
    }
  });
}

/**
 * Count is the sum of planted and single. With two trees from a planting and one set by hand, a
 * species has count 3, planted 2 and single 1.
 */
export interface PlantRow {
  key: string;
  name: string;
  kind: 'tree' | 'shrub';
  count: number;
  planted: number;
  single: number;
}

export function plantList(w: ModelWriter): { rows: PlantRow[]; total: number } {
  const rows = new Map<string, PlantRow>();
  const trees = readTrees(w);
  for (const { species, speciesName, kind, planting } of trees) {
    // The first tree found of a species gives the row its name and kind; later trees with the same
    // key add to the numbers and change neither.
    const row = rows.get(species) ?? { key: species, name: speciesName, kind, count: 0, planted: 0, single: 0 };
    rows.set(species, row);
    row.count++;
    row[planting ? 'planted' : 'single']++;
  }
  // A species without a name is sorted by its key, which is also what the schedule prints for it.
  return { rows: [...rows.values()].sort((a, b) => (a.name || a.key).localeCompare(b.name || b.key)), total: trees.length };
}

// Writing

/// Shapes that no tree has any more go.
function dropSpareTypes(w: ModelWriter): void {
  // The Tag pattern matches the keys that treeType writes, so types tagged otherwise are left
  // alone. A type stays while a type relation still uses it, which is why callers run this after
  // the new relations are written.
  const spare = w.index.ofType('IFCGEOGRAPHICELEMENTTYPE').filter((id) => /^(tree|shrub)\|/.test(w.read.str(w.read.a(id, 'Tag')) ?? '') && !w.index.users(id).some((user) => w.file.type(user) === 'IFCRELDEFINESBYTYPE'));
  if (spare.length) w.dropProduct(spare);
}

/// What holds the trees, with the way from the world into its axes.
export function frameOf(w: ModelWriter): { container: number; parent: number | null; to: Matrix } {
  // The site holds the trees if there is one, otherwise the first level. A model with neither is
  // refused.
  const site = siteOf(w);
  const container = site ?? readLevels(w)[0]?.id ?? refuse('model.err.nolevel');
  const parent = w.read.r(container, 'ObjectPlacement') ?? null;
  // The placement is scaled to millimetres before it is inverted, since the coordinates sent
  // through the result are world millimetres. Without a parent, or without an inverse, the
  // identity leaves them as they are.
  const to = parent === null ? undefined : invert(scaleT(w.read.placement(parent), w.unitMm));
  return { container, parent, to: to ?? [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1] };
}

/**
 * Carries the frame and the ground for a run of trees. writeTree fills made and ofType, and
 * finishBatch turns them into relations and empties them.
 */
interface Batch extends ReturnType<typeof frameOf> {
  made: number[];
  ofType: Map<number, number[]>;
  ground: Surface | null;
  level: number; // the height where there is no ground
}

function startBatch(w: ModelWriter): Batch {
  needsGround(w);
  const terrain = readTerrain(w);
  // The finished surface is worked out once here and then asked for each tree, so all trees of a
  // batch stand on the same state of the ground.
  return { ...frameOf(w), made: [], ofType: new Map(), ground: terrain && finishedSurface(w, terrain), level: readLevels(w)[0]?.elevation ?? 0 };
}

/**
 * An elevation of 0 is a real height and is kept; the level steps in where there is no ground or
 * the surface has no height at the spot.
 */
const heightAt = ({ ground, level }: Pick<Batch, 'ground' | 'level'>, x: number, y: number) => ground?.elevationAt(x, y) ?? level;

/// The type of a shape, found or made.
function treeType(w: ModelWriter, spec: TreeSpec, seed: number, kind: Tree['kind']): number {
  // Kind is part of the key because it decides the leaf colour, so a tree and a shrub of equal
  // size get separate types. dropSpareTypes relies on this prefix; change both together.
  const key = `${kind}|${treeKey(spec, seed)}`;
  // A type found by its Tag is returned before any mesh is computed, so many equal trees cost one
  // mesh.
  const [known] = w.index.withText('IFCGEOGRAPHICELEMENTTYPE', 'Tag', key);
  if (known !== undefined) return known;
  const { wood, leaves } = treeMesh(spec, seed);
  const solid = ({ positions, indices }: Part, look: keyof typeof LOOKS) => {
    // Cuts a flat list into threes and converts each value. IFC counts points from 1, so the
    // indices 0, 1, 2, 0, 2, 3 become [1, 2, 3] and [1, 3, 4].
    const triples = (list: readonly number[], of: (value: number) => number) => Array.from({ length: list.length / 3 }, (_, i) => [0, 1, 2].map((k) => of(list[3 * i + k])));
    // The mesh is in metres: each value goes to millimetres, then to units of the file, rounded to
    // four places.
    const points = w.makeNamed('IFCCARTESIANPOINTLIST3D', { CoordList: triples(positions, (m) => w.round(w.u(m * 1000), 4)) });
    const item = w.makeNamed('IFCTRIANGULATEDFACESET', { Coordinates: w.H(points), Closed: w.T('IFCBOOLEAN', true), CoordIndex: triples(indices, (v) => v + 1) });
    w.styleItem(item, w.surfaceStyle(`Plant ${look} (Orvane)`, LOOKS[look]));
    return item;
  };
  // A bare tree has no leaf part, so its body is the wood alone.
  const items = [solid(wood, 'wood'), ...(leaves ? [solid(leaves, kind)] : [])];
  // The mesh is stored once around the origin; each tree then refers to it through shapeFor and
  // differs by its placement.
  const map = w.make('IFCREPRESENTATIONMAP', w.H(w.axis3(0, 0, 0)), w.H(w.rep('body', 'Body', 'Tessellation', items)));
  return w.makeNamed('IFCGEOGRAPHICELEMENTTYPE', {
    GlobalId: w.guid(),
    OwnerHistory: w.ownerHistory(),
    Name: w.L(`${t(`trp.kind.${kind}`)} ${spec.height} × ${spec.crown} m`),
    RepresentationMaps: [w.H(map)],
    Tag: w.L(key),
    PredefinedType: predefinedType(w, 'IFCGEOGRAPHICELEMENTTYPE', 'VEGETATION') ?? w.E('NOTDEFINED'),
  });
}

/**
 * Only the spot is required. writeTree fills the rest with defaults, and treeSpec completes a
 * partial spec.
 */
export type NewTree = Partial<Omit<Tree, 'id' | 'spec'>> & { x: number; y: number; spec?: Partial<TreeSpec> };

/**
 * A given z stands; otherwise the height comes from the ground under x and y. The tree has no type
 * relation and no container until finishBatch runs, so each batch must end with it.
 */
export function writeTree(w: ModelWriter, batch: Batch, { x, y, z = heightAt(batch, x, y), seed = 0, species, speciesName = '', kind = 'tree', name, planting = '', pinned = false, guid, ...given }: NewTree): number {
  const spec = treeSpec(given.spec);
  const type = treeType(w, spec, seed, kind);
  const globalId = w.gid(guid);
  const [px, py, pz] = apply(batch.to, x, y, z).map((mm) => w.round(mm, 3));
  const id = w.makeNamed(TREE, {
    GlobalId: globalId,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name || speciesName || t(`trp.kind.${kind}`)),
    ObjectType: w.L('Tree'),
    ObjectPlacement: w.H(w.placeAt(batch.parent, px, py, pz)),
    Representation: w.H(w.shapeFor(type)!),
    PredefinedType: w.E('USERDEFINED'),
  });
  w.noteGuid(globalId, id);
  // Species falls back to the kind, so plantList has a key to group by even for a tree without a
  // species.
  w.upsertPset(id, TREE_PSET, [
    ['Spec', 'IFCTEXT', packSpec(spec)],
    ['Seed', 'IFCINTEGER', seed | 0],
    ['Species', 'IFCLABEL', species || kind],
    ['SpeciesName', 'IFCLABEL', speciesName],
    ['Kind', 'IFCLABEL', kind],
    ['Planting', 'IFCLABEL', planting],
    ['Pinned', 'IFCBOOLEAN', pinned],
  ]);
  const same = batch.ofType.get(type);
  if (same) same.push(id);
  else batch.ofType.set(type, [id]);
  batch.made.push(id);
  return id;
}

/// One relation for each type and one with the site, however many trees there are.
export function finishBatch(w: ModelWriter, batch: Batch): void {
  const rooted = () => ({ GlobalId: w.guid(), OwnerHistory: w.ownerHistory() });
  for (const [type, trees] of batch.ofType) w.makeNamed('IFCRELDEFINESBYTYPE', { ...rooted(), RelatedObjects: trees.map((id) => w.H(id)), RelatingType: w.H(type) });
  // A batch without trees writes no containment, since IFC does not allow that relation with an
  // empty list.
  if (batch.made.length) w.makeNamed('IFCRELCONTAINEDINSPATIALSTRUCTURE', { ...rooted(), RelatedElements: batch.made.map((id) => w.H(id)), RelatingStructure: w.H(batch.container) });
  // Emptied so that a second call on the same batch cannot relate the same trees twice.
  batch.ofType.clear();
  batch.made = [];
}

/// Where no tree is planted: buildings and paving.
export function keepOuts(w: ModelWriter): Point[][] {
  const levels = readLevels(w);
  const loops = loopReader(w, levels);
  // Outlines are read in the axes of their storey and brought into the world, where the points of
  // a planting are too.
  const buildings = levels.flatMap(({ id }) => {
    const m = w.storeyWorld(id);
    return loops(id).outlines.map(({ poly }) => poly.map(pointThrough(m)));
  });
  // Paving of fewer than three points encloses no area and is left out.
  return [...buildings, ...readHardscape(w).map(({ points }) => points).filter((points) => points.length > 2)];
}

function growTrees(w: ModelWriter, batch: Batch, guid: string, rec: PlantingRecord, pinned: readonly Tree[]): number[] {
  // Pinned trees take up room as circles. The crown is a width in metres, so times 500 gives the
  // radius in millimetres: 4 m becomes 2000.
  const plants = layout(rec, keepOuts(w), pinned.map(({ x, y, spec }) => ({ x, y, r: spec.crown * 500 })));
  // Each plant gets its own seed from its position in the layout, so with seed 10 the third plant
  // has 12. The sum is kept within 32 bits.
  return plants.map((plant, i) => writeTree(w, batch, { x: plant.x, y: plant.y, spec: specOfPlant(plant), seed: (rec.seed + i) | 0, species: plant.key, speciesName: plant.name, kind: plant.kind, planting: guid }));
}

/**
 * readPlantings takes Record and Count back in. Spacing and Species repeat parts of the record as
 * readable text, so they are written together with it and cannot drift apart.
 */
const plantingRows = (rec: PlantingRecord, count: number) =>
  [['Record', 'IFCTEXT', JSON.stringify(rec)], ['Count', 'IFCINTEGER', count], ['Spacing', 'IFCLABEL', `${Math.round(rec.spacing)} mm`], ['Species', 'IFCTEXT', rec.mix.map(({ name, key }) => name || key).join(', ')]] as const;

/**
 * An area becomes a closed line and a row an open one. The planting itself is placed at the origin
 * of its container, so points in the container's axes fit without another shift.
 */
function writePlantingShape(w: ModelWriter, id: number, { points, mode }: PlantingRecord, { to }: Pick<Batch, 'to'>): void {
  const there = points.map(pointThrough(to));
  w.setShape(id, [w.rep('foot', 'FootPrint', 'Curve2D', [w.polyline2(there, mode === 'area')])]);
}

// What a person does, each as one undo step

export const placeTrees = (trees: readonly NewTree[]) =>
  op((w) => {
    // Checked for the whole list before the first tree is written; NaN and infinite values are
    // refused as well.
    if (!trees.every(({ x, y }) => Number.isFinite(x) && Number.isFinite(y))) refuse('trp.err.at');
    const batch = startBatch(w);
    const ids = trees.map((tree) => writeTree(w, batch, tree));
    finishBatch(w, batch);
    return { id: ids[0] ?? null, ids };
  });

export const placeTree = (tree: NewTree) => placeTrees([tree]);

export const placePlanting = ({ name, guid: wanted, ...given }: Partial<PlantingRecord> & { name?: string; guid?: string }) =>
  op((w): OpResult & { count: number } => {
    const rec = cleanRec({ ...PLANTING_DEFAULTS, ...given });
    const batch = startBatch(w);
    const globalId = w.gid(wanted);
    // The planting is made before its trees because each of them stores its GlobalId. It is
    // contained on its own and is not in batch.made, which lists trees alone.
    const id = w.makeNamed(TREE, {
      GlobalId: globalId,
      OwnerHistory: w.ownerHistory(),
      Name: w.L(name || t('planting.name')),
      ObjectType: w.L('Planting'),
      ObjectPlacement: w.H(w.placeAt(batch.parent, 0, 0, 0)),
      PredefinedType: w.E('USERDEFINED'),
    });
    w.noteGuid(globalId, id);
    w.contain(id, batch.container);
    const trees = growTrees(w, batch, w.guidOf(id) ?? '', rec, []);
    // A new planting needs at least one tree, for instance when buildings and paving leave no room
    // in the outline.
    if (!trees.length) refuse('trp.err.empty');
    finishBatch(w, batch);
    writePlantingShape(w, id, rec, batch);
    w.upsertPset(id, PLANTING_PSET, plantingRows(rec, trees.length));
    return { id, ids: [id, ...trees], count: trees.length };
  });

const find = (w: ModelWriter, guid: string) => readPlantings(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');

export const changePlanting = (guid: string, { name, ...changes }: Partial<PlantingRecord> & { name?: string }) =>
  op((w): OpResult & { count: number } => {
    const { id, rec: before } = find(w, guid);
    const rec = cleanRec({ ...before, ...changes });
    // Trees belong to a planting by the GlobalId in their own set; there is no IFC relation
    // between them to follow.
    const own = readTrees(w).filter(({ planting }) => planting === guid);
    const pinned = own.filter((tree) => tree.pinned);
    const gone = own.filter((tree) => !tree.pinned).map((tree) => tree.id);
    // The old trees go before the new ones grow. Their types stay until dropSpareTypes at the end,
    // so treeType can find and reuse a shape that comes back.
    if (gone.length) w.dropProduct(gone);
    const batch = startBatch(w);
    const trees = growTrees(w, batch, guid, rec, pinned);
    finishBatch(w, batch);
    if (changes.points || changes.mode) writePlantingShape(w, id, rec, batch);
    if (name?.trim()) w.write({ ...w.touch(id), Name: w.L(name.trim()) });
    // Pinned trees count too: 12 grown and 3 kept make 15.
    w.upsertPset(id, PLANTING_PSET, plantingRows(rec, trees.length + pinned.length));
    dropSpareTypes(w);
    return { id, ids: [id, ...trees], count: trees.length + pinned.length };
  });

/// The trees stay as single ones.
export const releasePlanting = (guid: string) =>
  op((w) => {
    const { id } = find(w, guid);
    const own = readTrees(w).filter(({ planting }) => planting === guid);
    // Clearing Planting is what makes them single trees. The planting element can then be dropped
    // without touching them.
    for (const tree of own) w.upsertPset(tree.id, TREE_PSET, [['Planting', 'IFCLABEL', ''], ['Pinned', 'IFCBOOLEAN', true]]);
    w.dropProduct([id]);
    return { id: own[0]?.id ?? null, ids: own.map((tree) => tree.id) };
  });

export const removePlantings = (guids: readonly string[]) =>
  op((w) => {
    const gone = readPlantings(w).filter(({ guid }) => guids.includes(guid));
    // The test for a filled planting keeps single trees out, whatever the list of GlobalIds
    // contains.
    const trees = gone.length ? readTrees(w).filter(({ planting }) => planting && guids.includes(planting)) : [];
    if (gone.length) w.dropProduct([...gone, ...trees].map(({ id }) => id));
    dropSpareTypes(w);
    return { id: null, ids: [] };
  });

export const removeTrees = (guids: readonly string[]) =>
  op((w) => {
    const gone = readTrees(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    dropSpareTypes(w);
    // Read again after the removal so the new counts leave out what has gone. The record is not
    // changed, so a later changePlanting grows from the full record again.
    const left = readTrees(w);
    for (const { id, guid, count } of readPlantings(w)) {
      const now = left.filter(({ planting }) => planting === guid).length;
      if (now !== count) w.upsertPset(id, PLANTING_PSET, [['Count', 'IFCINTEGER', now]]);
    }
    return { id: null, ids: [] };
  });

/// Another size or species for single trees and those of plantings, which then stay as they are.
export const changeTree = (guid: string, { spec, ...changes }: { spec?: Partial<TreeSpec>; species?: string; speciesName?: string; kind?: Tree['kind'] }) =>
  op((w) => {
    const { id, ...tree } = readTrees(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    // The trunk sizes are blanked first so that those of the old tree do not carry over to the new
    // size. Sizes given in spec are laid on last and win.
    const next = { ...tree, ...changes, spec: treeSpec({ ...tree.spec, trunkClear: undefined, trunkDia: undefined, ...spec }) };
    const type = treeType(w, next.spec, next.seed, next.kind);
    const line = w.touch(id);
    // Taken before the write, because afterwards the element points to the new shape and the old
    // one could no longer be found to be dropped.
    const old = w.read.r(id, 'Representation');
    w.write({ ...line, Representation: w.H(w.shapeFor(type)!), ...(changes.speciesName ? { Name: w.L(changes.speciesName) } : {}) });
    if (old !== undefined) w.dropTree(old);
    // An element may have one type in IFC, so it leaves the old relation before it joins the new
    // one.
    for (const rel of w.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatedObjects')) w.takeFrom(rel, 'RelatedObjects', id);
    w.relateType(id, type);
    dropSpareTypes(w);
    w.upsertPset(id, TREE_PSET, [['Spec', 'IFCTEXT', packSpec(next.spec)], ['Species', 'IFCLABEL', next.species], ['SpeciesName', 'IFCLABEL', next.speciesName], ['Kind', 'IFCLABEL', next.kind], ...(tree.planting ? [['Pinned', 'IFCBOOLEAN', true] as const] : [])]);
    return { id, ids: [id] };
  });

/**
 * Changes the placement the tree already has, after bringing the world point into the container's
 * axes. A tree without one is left as it is.
 */
function setPlace(w: ModelWriter, id: number, { to }: Pick<Batch, 'to'>, x: number, y: number, z: number): void {
  const place = w.read.r(id, 'ObjectPlacement');
  const [px, py, pz] = apply(to, x, y, z).map((mm) => w.round(mm, 3));
  if (place !== undefined) w.movePlacement(place, px, py, pz);
}

export function moveTreeIn(w: ModelWriter, guid: string, dx: number, dy: number): number {
  const tree = readTrees(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
  moveTreesIn(w, [tree], ([x, y]) => [x + dx, y + dy]);
  return tree.id;
}

/// Trees of a planting stay where they were put when it grows again.
export function moveTreesIn(w: ModelWriter, trees: readonly Tree[], to: (p: Point) => Point): void {
  // Used here for the ground and the frame alone. No tree is made, so there is nothing for
  // finishBatch to write.
  const batch = startBatch(w);
  for (const { id, x, y, planting } of trees) {
    const [nx, ny] = to([x, y]);
    setPlace(w, id, batch, nx, ny, heightAt(batch, nx, ny));
    if (planting) w.upsertPset(id, TREE_PSET, [['Pinned', 'IFCBOOLEAN', true]]);
  }
}

export function treesOnGround(w: ModelWriter): number {
  const trees = readTrees(w);
  if (!trees.length) return 0;
  const batch = startBatch(w);
  let moved = 0;
  for (const { id, x, y, z } of trees) {
    // Off the edge of the ground a tree keeps its height, unlike in heightAt, where it would drop
    // to the level. Without any ground it goes to the level.
    const now = batch.ground ? (batch.ground.elevationAt(x, y) ?? z) : batch.level;
    // Up to 1 mm counts as standing on the ground: with z at 1200, a ground at 1200.8 changes
    // nothing and one at 1203 moves the tree.
    if (Math.abs(now - z) <= 1) continue;
    setPlace(w, id, batch, x, y, now);
    moved++;
  }
  return moved;
}
// Loading this module is enough to make the trees follow the ground; the number moved is not
// needed there.
onGround.push((w) => void treesOnGround(w));
