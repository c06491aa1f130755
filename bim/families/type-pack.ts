/// Types that travel: layered types of walls, floors, roofs and ceilings, with their materials and with families, from one
/// project to another. A pack is an IFC file, so any other program can read it, and any IFC file can be read as one.

import { refuse } from '../../base/refusal';
import type { FamilyRecipe } from '../../engines/family';
import { elementTypes, ELEMENT_KINDS, kindOfKey, type ElementKind } from '../assemblies/element-types';
import { saveElementType, typedElements } from '../assemblies/type-ops';
import { IfcAPI } from '../ifc/api';
import { classificationsOf } from '../model/classification';
import type { ProjectMaterial } from '../model/project/material';
import { materialOf, readMaterials, writeMaterials } from '../model/project/materials';
import { ASSEMBLY_KINDS, readAssemblyRecords, validateAssembly } from '../walls/assemblies';
import type { WallLayer, WallType } from '../walls/wall';
import { readWalls } from '../walls/wall-model';
import { saveWallAssembly } from '../walls/wall-ops';
import { typeName, typeThickness, wallTypes } from '../walls/wall-types';
import { newBuilding } from '../write/new-building';
import { op, type ModelHandle, type Operation, type OpResult } from '../write/operation';
import { ModelWriter } from '../write/writer';
import { familyFile } from './family-files';
import { importFamilies } from './family-ops';
import { familyGroups } from './family-store';

export interface PackType {
  recipe: WallType;
  thickness: number; // mm
  guessed?: true; // worked out from another program's type
  codes: string[]; // of classifications
}

/**
 * The form in which all ways meet: `makeTypePack`, `readTypePack` and a library item each give
 * one, and `importTypePack` and `packToIfc` take it.
 */
export interface TypePack {
  name: string;
  types: PackType[];
  materials: ProjectMaterial[];
  families: FamilyRecipe[];
}

export interface TypeChoice {
  key: string;
  kind: 'wall' | ElementKind;
  name: string;
  thickness: number;
}

/// The types that can be packed: the model's own and those that come with the application.
export const typeChoices = (w: ModelWriter): TypeChoice[] => [
  ...wallTypes(w).map((type): TypeChoice => ({ key: type.key, kind: 'wall', name: typeName(type), thickness: typeThickness(type) })),
  ...ELEMENT_KINDS.flatMap((kind) => elementTypes(w, kind).map((type): TypeChoice => ({ key: type.key, kind, name: type.name, thickness: typeThickness(type) }))),
];

/**
 * Goes by the key alone. Whatever is not of an element kind is treated as a wall, here and in
 * `saveType`.
 */
const isElement = (key: string): boolean => ELEMENT_KINDS.some((kind) => kind === kindOfKey(key));

/// A type as a pack carries it. One that came with the application gets a key of its own.
export function packRecipe(w: ModelWriter, key: string): WallType | null {
  if (isElement(key)) {
    const found = elementTypes(w, kindOfKey(key) as ElementKind).find((type) => type.key === key);
    const { starter: _, ...type } = found ?? { starter: undefined };
    return found ? validateAssembly(type) : null;
  }
  const type = wallTypes(w).find((each) => each.key === key);
  if (!type) return null;
  // A custom type keeps its key. Any other gets 'wall-' in front, with characters other than
  // letters, digits, '_' and '-' turned into '-', and at most 70 characters in all: 'generic-100'
  // becomes 'wall-generic-100'.
  return validateAssembly(type.custom ? type : { ...type, version: 1, key: `wall-${key.replace(/[^\w-]/g, '-')}`.slice(0, 70), name: typeName(type), exterior: type.exterior === true });
}

export function makeTypePack(w: ModelWriter, { keys, families, name }: { keys: readonly string[]; families: readonly string[]; name: string }): TypePack {
  // Keys that lead to no type or family drop out silently. It is refused only when nothing at all
  // is left.
  const recipes = keys.flatMap((key) => packRecipe(w, key) ?? []);
  const files = families.flatMap((key) => familyFile(w, key) ?? []);
  if (!recipes.length && !files.length) refuse('typepack.err.nothing');
  return { name: name.trim() || 'Types', types: recipes.map((recipe) => ({ recipe, thickness: typeThickness(recipe), codes: [] })), materials: materialsOf(w, recipes), families: files };
}

function materialsOf(w: ModelWriter, recipes: readonly WallType[]): ProjectMaterial[] {
  const layers = recipes.flatMap((recipe) => recipe.layers).filter(({ kind }) => kind === 'material');
  const library = readMaterials(w, layers as never[]);
  // The set lists a material once when several layers lead to the same object. A layer whose
  // material is not found adds nothing and keeps its name in the recipe.
  return [...new Set(layers.flatMap((layer) => materialOf(layer as never, library) ?? []))];
}

/// The pack as an IFC file: a project of nothing but types.
export function packToIfc({ name, types, materials, families }: TypePack): Uint8Array {
  const api = new IfcAPI();
  const mid = api.OpenModel(new TextEncoder().encode(newBuilding({ name, levels: [{ name: 'Types', elevation: 0, height: 3000 }] })));
  const model: ModelHandle = { W: null, api, mid };
  const w = new ModelWriter(null, api, mid);
  w.run(() => {
    const known = readMaterials(w);
    // Materials of the new project that share an id or a name with a packed one give way to it, so
    // the file doesn't hold both.
    writeMaterials(w, [...known.filter(({ id, name: own }) => !materials.some((each) => each.id === id || each.name === own)), ...materials]);
  });
  // `saveType` only makes the operation; the second call runs it on this model. The same holds for
  // the families.
  for (const { recipe } of types) saveType(recipe)(model);
  if (families.length) importFamilies(families)(model);
  // The bytes must be taken before the model is closed.
  const bytes = api.file(mid).save();
  api.CloseModel(mid);
  return bytes;
}

const saveType = (recipe: WallType): Operation<OpResult> => (isElement(recipe.key) ? saveElementType(recipe) : saveWallAssembly(recipe));

/// What a file holds for other projects. Types of other programs are taken by their layers.
export function readTypePack(bytes: Uint8Array, fileName: string): TypePack {
  const api = new IfcAPI();
  const mid = api.OpenModel(bytes);
  try {
    const w = new ModelWriter(null, api, mid);
    const codes = (id: number) => classificationsOf(w.file, id).flatMap(({ code }) => code || []);
    const read = new Set<number>();
    const types = ASSEMBLY_KINDS.flatMap((kind) => readAssemblyRecords(w, kind)).flatMap(({ id, assembly }): PackType[] => {
      // Noted even when the record gives no assembly, so that such a type is not guessed from its
      // layers further down.
      read.add(id);
      return assembly ? [{ recipe: assembly, thickness: typeThickness(assembly), codes: codes(id) }] : [];
    });
    for (const [className, prefix] of FOREIGN) {
      for (const id of w.index.ofType(className)) {
        // `types` grows with every guessed one, so the next guess also sees the keys given just
        // before it.
        const recipe = read.has(id) ? null : guessed(w, id, prefix, types);
        if (recipe) types.push({ recipe, thickness: typeThickness(recipe), guessed: true, codes: codes(id) });
      }
    }
    const families = [...familyGroups(w).values()].flatMap(({ key, fam }) => (fam ? (familyFile(w, key) ?? []) : []));
    // A family that another one uses already travels in that one's `uses`, so it is not offered a
    // second time by itself.
    const brought = new Set(families.flatMap(({ uses = [] }) => uses.map(({ key }) => key)));
    return { name: fileName.replace(/\.ifc$/i, ''), types, materials: materialsOf(w, types.map(({ recipe }) => recipe)), families: families.filter(({ key }) => !brought.has(key)) };
  } finally {
    api.CloseModel(mid);
  }
}

/**
 * The prefix starts the key of a guessed type, so that its key tells its kind as that of any other
 * type does.
 */
const FOREIGN = [['IFCWALLTYPE', 'wall'], ['IFCSLABTYPE', 'floor'], ['IFCROOFTYPE', 'roof'], ['IFCCOVERINGTYPE', 'ceiling']] as const;

/// Another program's type as an assembly, when it says of what layers it is.
function guessed(w: ModelWriter, id: number, prefix: string, others: readonly PackType[]): WallType | null {
  const { read, unitMm } = w;
  const set = w.materialRel(id)?.def;
  // Only a layer set attached directly to the type is taken. Other forms of material say nothing
  // usable here and give null.
  if (set === undefined || w.file.type(set) !== 'IFCMATERIALLAYERSET') return null;
  const layers = read.refs(read.a(set, 'MaterialLayers')).map((layer): WallLayer => {
    const mat = read.str(read.a(read.r(layer, 'Material'), 'Name')) ?? '';
    // Brought to millimetres and rounded to hundredths: 0.0125 in a file in metres gives 12.5.
    const t = Math.round(read.n(layer, 'LayerThickness', 0) * unitMm * 100) / 100;
    return mat ? { kind: 'material', mat, t, function: 'finish', core: false } : { kind: 'cavity', t, function: 'cavity', core: false };
  });
  // Of equally thick layers the first one wins. An empty list gives undefined, which the next line
  // catches along with a thickness of zero.
  const thickest = layers.reduce((most, layer) => (layer.t > most.t ? layer : most), layers[0]);
  if (!thickest || !(thickest.t > 0)) return null;
  // A file of another program doesn't say which layer carries, so the thickest is taken as the
  // core. When that is a cavity, no layer becomes one.
  if (thickest.kind === 'material') Object.assign(thickest, { function: 'structure', core: true });
  const name = read.str(read.a(id, 'Name')) || read.str(read.a(set, 'LayerSetName')) || 'Type';
  // 'Ext. 24 / 14' of a wall becomes 'wall-ext-24-14'. The cut at 60 characters leaves room for
  // the number that may follow.
  const slug = `${prefix}-${name.normalize('NFD').replace(/[^\w]+/g, '-').toLowerCase()}`.slice(0, 60);
  let key = slug;
  // Keys must differ within the pack: a second 'wall-ext-24-14' becomes 'wall-ext-24-14-2'.
  for (let n = 2; others.some(({ recipe }) => recipe.key === key); n++) key = `${slug}-${n}`;
  try {
    return validateAssembly({ version: 1, key, name, exterior: false, layers });
  } catch {
    return null; // layers that no type of ours could have
  }
}

export const CONFLICTS = ['copy', 'replace', 'skip'] as const;
export type Conflict = (typeof CONFLICTS)[number];

export interface PackSummary {
  added: string[];
  copied: string[];
  replaced: string[];
  skipped: string[];
  inUse: string[]; // replaced ones that elements have, which follow
  materials: { added: string[]; renamed: string[] };
  families: string[];
}

/**
 * What makes two types equal: the same layers in the same order and the same side. Name and key
 * don't count, and a missing `exterior` is the same as false.
 */
const plain = ({ layers, exterior }: WallType) => JSON.stringify([exterior === true, layers]);

/// Brings a pack into the model as one step. `conflict` says what becomes of a type that is there already and differs.
export function importTypePack(pack: TypePack, { conflict = 'copy' as Conflict } = {}): Operation<OpResult & { summary: PackSummary }> {
  // Copied when the operation is made, so changes to the caller's pack before it runs have no
  // effect.
  const given = structuredClone(pack);
  return op((w) => {
    // The inner operations run on the model of this writer, which makes their changes part of this
    // one step.
    const model: ModelHandle = { W: w.W, api: w.api, mid: w.mid };
    const summary: PackSummary = { added: [], copied: [], replaced: [], skipped: [], inUse: [], materials: takeMaterials(w, given.materials), families: [] };
    const ids: number[] = [];
    // Gathered before anything is saved, from walls and the other elements alike, to tell later
    // which replaced types are in use.
    const used = new Set([...readWalls(w).map(({ typeKey }) => typeKey), ...typedElements(w).map(({ typeKey }) => typeKey)]);
    for (const { recipe } of given.types) {
      // Read again for each recipe, because types saved earlier in this loop count as well: a
      // second one with the same key meets the first.
      const own = ASSEMBLY_KINDS.flatMap((kind) => readAssemblyRecords(w, kind)).flatMap(({ assembly }) => assembly ?? []);
      const known = own.find(({ key }) => key === recipe.key);
      const { name } = recipe;
      if (known && (conflict === 'skip' || plain(known) === plain(recipe))) {
        summary.skipped.push(name);
        continue;
      }
      if (known && conflict === 'copy') {
        const taken = new Set(own.map(({ key }) => key));
        // With 'wall-own' there already, the copy becomes 'wall-own-2', or 'wall-own-3' when that
        // is taken too. The name gets the same number, and elements stay with the old type.
        let n = 2;
        while (taken.has(`${recipe.key}-${n}`)) n++;
        saveType({ ...recipe, key: `${recipe.key}-${n}`, name: `${name} (${n})` })(model);
        summary.copied.push(`${name} (${n})`);
        continue;
      }
      // Saved under its own key, so a known type is overwritten and the elements that have it
      // follow.
      ids.push(...(saveType(recipe)(model).ids ?? []));
      summary[known ? 'replaced' : 'added'].push(name);
      if (known && used.has(recipe.key)) summary.inUse.push(name);
    }
    if (given.families.length) summary.families = importFamilies(given.families)(model).keys.flatMap((key) => familyGroups(w).get(key)?.name ?? []);
    return { id: ids[0] ?? null, ids, summary };
  });
}

/// Materials that the project lacks join it. One whose name is another material's gets a number.
function takeMaterials(w: ModelWriter, materials: readonly ProjectMaterial[]): PackSummary['materials'] {
  const library = readMaterials(w);
  const result: PackSummary['materials'] = { added: [], renamed: [] };
  // The id decides whether the project has a material already. Its own version then stays as it
  // is.
  const fresh = materials.filter(({ id }) => !library.some((own) => own.id === id));
  for (const material of fresh) {
    let { name } = material;
    // Names are compared without regard to case, so 'brick' next to 'Brick' becomes 'brick 2'. As
    // accepted materials join `library`, two new ones of the same name are told apart too.
    for (let n = 2; library.some((own) => own.name.toLowerCase() === name.toLowerCase()); n++) name = `${material.name.slice(0, 90)} ${n}`;
    result[name === material.name ? 'added' : 'renamed'].push(name);
    library.push({ ...material, name });
  }
  // Writes the whole list, the project's own materials included, and only when something joined
  // it.
  if (fresh.length) writeMaterials(w, library);
  return result;
}
