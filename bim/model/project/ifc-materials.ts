/// The IFC materials that stand for materials of the project's library. Each carries the library's id in a
/// property of its own, by which it is found again under another name.

import type { ModelWriter } from '../../write/writer';
import type { ProjectMaterial } from './material';

const MARK = 'Orvane_Material';

/// The IFC materials made from each library material.
function marked(w: ModelWriter): ReadonlyMap<string, number[]> {
  const className = w.v4 ? 'IFCMATERIALPROPERTIES' : 'IFCEXTENDEDMATERIALPROPERTIES';
  return w.index.derive('materials of the library', [className], () => {
    const found = new Map<string, number[]>();
    for (const record of w.index.withText(className, 'Name', MARK)) {
      const properties = w.read.refs(w.read.a(record, w.v4 ? 'Properties' : 'ExtendedProperties'));
      const property = properties.find((each) => w.read.str(w.read.a(each, 'Name')) === 'Id');
      const id = w.read.str(w.read.a(property, 'NominalValue'));
      const material = w.read.r(record, 'Material');
      if (id && material !== undefined) found.set(id, [...(found.get(id) ?? []), material]);
    }
    return found;
  });
}

/// A library material's IFC material, found or made.
export function materialEntity(w: ModelWriter, { id, name, category }: Pick<ProjectMaterial, 'id' | 'name' | 'category'>): number {
  const [known] = marked(w).get(id) ?? [];
  if (known !== undefined) return known;
  const material = w.makeNamed('IFCMATERIAL', { Name: w.L(name), Category: w.L(category || null) });
  const properties = w.propLines([['Id', 'IFCIDENTIFIER', id]]);
  if (w.v4) w.makeNamed('IFCMATERIALPROPERTIES', { Name: w.L(MARK), Properties: properties, Material: w.H(material) });
  else w.makeNamed('IFCEXTENDEDMATERIALPROPERTIES', { Material: w.H(material), ExtendedProperties: properties, Name: w.L(MARK) });
  return material;
}

/// Brings a library material's name and category to its IFC materials.
export function renameMaterial(w: ModelWriter, { id, name, category }: ProjectMaterial): void {
  for (const material of marked(w).get(id) ?? []) {
    const renamed = w.read.str(w.read.a(material, 'Name')) !== name;
    const moved = w.v4 && (w.read.str(w.read.a(material, 'Category')) ?? '') !== category;
    if (renamed || moved) w.write({ ...w.touch(material), Name: w.L(name), ...(w.v4 && { Category: w.L(category || null) }) });
  }
}

/// Whether something in the model is made of a library material, or a type's recipe names it.
export function isMaterialUsed(w: ModelWriter, id: string): boolean {
  const records = ['IFCMATERIALPROPERTIES', 'IFCEXTENDEDMATERIALPROPERTIES'];
  const made = (marked(w).get(id) ?? []).some((material) => w.index.someUser(material, (user) => !records.includes(w.file.type(user) ?? '')));
  const recipes = () => w.index.withText('IFCPROPERTYSINGLEVALUE', 'Name', 'Recipe');
  return made || recipes().some((recipe) => w.read.str(w.read.a(recipe, 'NominalValue'))?.includes(JSON.stringify(id)));
}
