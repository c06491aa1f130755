/// Opens an IFCX file as IFC4 text: its layers, the composed tree, the building in it, and all that was found
/// on the way.

import { compose, expand, loadLayers, type LoadOptions } from './compose';
import { parseIfcx, type IfcxIssue } from './file';
import { modelOf } from './model';
import { ifcxModelToIfc4 } from './to-ifc4';
import { validateComposed } from './validate';

export async function ifcxToStep(text: string, options?: LoadOptions): Promise<{ text: string; elements: number; issues: IfcxIssue[] }> {
  const { layers, issues } = await loadLayers(parseIfcx(text), options);
  const tree = compose(layers);
  const { model, issues: found } = modelOf(expand(tree));
  return { text: ifcxModelToIfc4(model), elements: model.elements, issues: [...issues, ...tree.issues, ...found, ...validateComposed(tree)] };
}
