/// The IFC materials that stand for materials of the project's library. Each carries the library's id in a
/// property of its own, by which it is found again under another name, and the colour in which its elements are seen.

import type { ModelWriter } from '../../write/writer';
import type { ProjectMaterial } from './material';

const MARK = 'Orvane_Material';
const LOOK = 'IFCMATERIALDEFINITIONREPRESENTATION';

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
export function materialEntity(w: ModelWriter, { id, name, category, color }: Pick<ProjectMaterial, 'id' | 'name' | 'category' | 'color'>): number {
  const [known] = marked(w).get(id) ?? [];
  if (known !== undefined) return known;
  const material = w.makeNamed('IFCMATERIAL', { Name: w.L(name), Category: w.L(category || null) });
  const properties = w.propLines([['Id', 'IFCIDENTIFIER', id]]);
  if (w.v4) w.makeNamed('IFCMATERIALPROPERTIES', { Name: w.L(MARK), Properties: properties, Material: w.H(material) });
  else w.makeNamed('IFCEXTENDEDMATERIALPROPERTIES', { Material: w.H(material), ExtendedProperties: properties, Name: w.L(MARK) });
  colourMaterial(w, material, color);
  return material;
}

/// Other programs show the colour, too. A look that came with the material from elsewhere stays.
function colourMaterial(w: ModelWriter, material: number, color: string): void {
  const rgb = [1, 3, 5].map((at) => w.round(parseInt(color.slice(at, at + 2), 16) / 255));
  if (!rgb.every(Number.isFinite)) return;
  const style = w.surfaceStyle(`Material ${color.toLowerCase()}`, rgb);
  const looks = (w.file.inverse(LOOK, 'RepresentedMaterial').get(material) ?? []).map((look) => ({ look, own: w.read.str(w.read.a(look, 'Name')) === MARK }));
  const [shown] = looks.filter(({ own }) => own).flatMap(({ look }) => w.read.refs(w.read.a(look, 'Representations')));
  const [item] = w.read.refs(w.read.a(shown, 'Items'));
  const given = () => w.H(w.v4 ? style : w.make('IFCPRESENTATIONSTYLEASSIGNMENT', [w.H(style)]));
  if (item !== undefined) {
    const [now] = w.read.refs(w.read.a(item, 'Styles'));
    if ((w.v4 ? now : w.read.refs(w.read.a(now, 'Styles'))[0]) !== style) w.write({ ...w.touch(item), Styles: [given()] });
  } else if (!looks.length) {
    const styled = w.make('IFCSTYLEDITEM', null, [given()], null);
    const representation = w.make('IFCSTYLEDREPRESENTATION', w.H(w.contexts().model), w.L('Style'), w.L('Material'), [w.H(styled)]);
    w.make(LOOK, w.L(MARK), null, [w.H(representation)], w.H(material));
  }
}

/// Brings a library material's name, category and colour to its IFC materials.
export function renameMaterial(w: ModelWriter, { id, name, category, color }: ProjectMaterial): void {
  for (const material of marked(w).get(id) ?? []) {
    const renamed = w.read.str(w.read.a(material, 'Name')) !== name;
    const moved = w.v4 && (w.read.str(w.read.a(material, 'Category')) ?? '') !== category;
    if (renamed || moved) w.write({ ...w.touch(material), Name: w.L(name), ...(w.v4 && { Category: w.L(category || null) }) });
    colourMaterial(w, material, color);
  }
}

/// Whether something in the model is made of a library material, or a type's recipe names it.
export function isMaterialUsed(w: ModelWriter, id: string): boolean {
  const records = ['IFCMATERIALPROPERTIES', 'IFCEXTENDEDMATERIALPROPERTIES', LOOK];
  const made = (marked(w).get(id) ?? []).some((material) => w.index.someUser(material, (user) => !records.includes(w.file.type(user) ?? '')));
  const recipes = () => w.index.withText('IFCPROPERTYSINGLEVALUE', 'Name', 'Recipe');
  return made || recipes().some((recipe) => w.read.str(w.read.a(recipe, 'NominalValue'))?.includes(JSON.stringify(id)));
}
