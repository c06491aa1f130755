/// A small open model for tests: what loading would give, without meshes.

import { ifcText } from '../../write/sample-model';
import { IfcModel } from '../ifc-model';
import * as IfcEngine from '../../ifc/engine';
import type { LoadedModel } from '../types';

export interface SampleModel {
  ifc: IfcModel;
  model: LoadedModel;
}

export async function openSample(data: string, schema = 'IFC4', keyBase = 0): Promise<SampleModel> {
  const ifc = await IfcModel.create(IfcEngine, undefined, { booleanKernel: false });
  return { ifc, model: await ifc.load(new TextEncoder().encode(ifcText(data, schema)), { keyBase }) };
}
