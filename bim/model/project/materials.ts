/// The project's material library, of which wall and other types are layered. It is one text in a property
/// set on the IFC project, so it travels with the file.

import type { ModelWriter } from '../../write/writer';
import { isMaterialUsed, materialEntity, renameMaterial } from './ifc-materials';
import { legacyLayers, normalizeLayer, type Layer } from './layers';
import { idOfName, validateMaterial, worded, type ProjectMaterial } from './material';
import { EXTRA_MATERIALS, STARTER_MATERIALS } from './ready-materials';

export { EXTRA_MATERIALS, STARTER_MATERIALS };

const LIBRARY_PSET = 'Orvane_Materials';

const same = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

/// The materials in library order; a project without a library has the starters. Materials that older wall
/// types or the given layers name are among them. It fails for a stored library that doesn't read, so that
/// nobody writes over it.
export function readMaterials(w: ModelWriter, layers: readonly Layer[] = []): ProjectMaterial[] {
  const all = storedLibrary(w) ?? [...STARTER_MATERIALS];
  for (const layer of [...legacyLayers(w), ...layers]) {
    const missing = layer.kind === 'material' && !materialOf(layer, all) ? missingMaterial(layer) : null;
    if (!missing) continue;
    let { name } = missing;
    for (let n = 2; all.some((other) => same(other.name, name)); n++) name = `${missing.name.slice(0, 95)} ${n}`;
    all.push({ ...missing, name });
  }
  return all;
}

function storedLibrary(w: ModelWriter): ProjectMaterial[] | null {
  const [project] = w.index.ofType('IFCPROJECT');
  const text = project === undefined ? null : w.readPset(project, LIBRARY_PSET)?.Library;
  if (text === null || text === undefined || text === '') return null;
  try {
    const record = JSON.parse(String(text)) as { version?: unknown; materials?: unknown } | null;
    if (record?.version === 1 && Array.isArray(record.materials)) return record.materials.map(validateMaterial);
  } catch {
    // said below
  }
  return worded('wall.err.the_project_materials_cannot_be_read');
}

/// The library's material of a layer.
export function materialOf(layer: Pick<Layer, 'materialId' | 'mat'>, library: readonly ProjectMaterial[]): ProjectMaterial | undefined {
  const { materialId, mat } = layer;
  if (materialId) return library.find(({ id }) => id === materialId);
  return library.find(({ legacyName }) => same(legacyName, mat)) ?? library.find(({ name }) => same(name, mat));
}

/// A ready-made material, or a plain one of the name that an older layer gives. An unknown id gives none.
function missingMaterial(layer: Layer): ProjectMaterial | null {
  const ready = materialOf(layer, [...STARTER_MATERIALS, ...EXTRA_MATERIALS]);
  if (ready || layer.materialId || !layer.mat) return ready ?? null;
  const name = layer.mat.slice(0, 100).trim();
  return { id: idOfName(name), name, legacyName: name, category: '', defaultThickness: Math.min(layer.t, 2000), color: '#c8c8c8', fill: 'solid', fillColor: '#808080', notes: '' };
}

/// Stores the library. An equal one writes nothing.
export function writeMaterials(w: ModelWriter, materials: readonly ProjectMaterial[]): void {
  storedLibrary(w);
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined) worded('wall.err.a_project_is_required_to_save_materials');
  const library = { version: 1, materials: materials.map(validateMaterial) };
  w.upsertPset(project, LIBRARY_PSET, [['Library', 'IFCTEXT', JSON.stringify(library)]]);
}

/// Adds a material, or replaces the one of its id and brings its name to the IFC materials made from it.
export function saveMaterial(w: ModelWriter, input: unknown): ProjectMaterial {
  const material = validateMaterial(input);
  const all = readMaterials(w);
  if (all.some(({ id, name }) => id !== material.id && same(name, material.name))) worded('wall.err.a_material_with_this_name_already_exists');
  const at = all.findIndex(({ id }) => id === material.id);
  const saved = at < 0 ? material : { ...material, legacyName: all[at].legacyName };
  writeMaterials(w, at < 0 ? [...all, saved] : all.with(at, saved));
  renameMaterial(w, saved);
  return saved;
}

/// Takes a material out of the library. One that elements or types are made of stays.
export function removeMaterial(w: ModelWriter, id: string): void {
  const all = readMaterials(w);
  const material = all.find((each) => each.id === id);
  if (!material) return;
  if (isMaterialUsed(w, id)) worded('mat.err.used', { name: material.name });
  writeMaterials(w, all.filter((each) => each !== material));
}

/// Writes layers as IFC material layers, with the materials they need, and gives their ids in order. IFC2X3
/// has no layers without a thickness: a membrane then stands in the type's recipe only.
export function writeMaterialLayers(w: ModelWriter, given: readonly object[]): number[] {
  const layers: Layer[] = given.map(normalizeLayer);
  const library = readMaterials(w, layers);
  const made = layers.map((layer) => {
    const material = layer.kind === 'material' ? materialOf(layer, library) : undefined;
    if (layer.kind === 'material' && !material) worded('wall.err.a_layer_references_a_missing_material_choose_a_m');
    return { layer, material };
  });
  writeMaterials(w, library);
  return made
    .filter(({ layer }) => w.v4 || layer.t > 0)
    .map(({ layer, material }) => {
      const aired = layer.kind === 'cavity' && layer.ventilation !== 'unspecified' ? w.T('IFCLOGICAL', layer.ventilation === 'ventilated') : null;
      return w.makeNamed('IFCMATERIALLAYER', {
        Material: material ? w.H(materialEntity(w, material)) : null,
        LayerThickness: w.round(w.u(layer.t)),
        IsVentilated: aired,
        ...(w.v4 && { Name: w.L(material?.name ?? 'Air cavity'), Category: w.L(layer.function) }),
      });
    });
}
