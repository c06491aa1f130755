/// A small building for tests: a project with levels, to draw in.

import { IfcEditor } from '../model/editor';
import * as IfcEngine from '../ifc/engine';
import { guid, openIfc } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { deriveAfter } from './rederive';
import { addLevel, readLevels, type Level } from '../model/levels';

export const emptyBuilding = (unit = '.MILLI.') => `
#1=IFCPROJECT('${guid('project')}',$,'P',$,$,$,$,(#2),#4);
#2=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-05,#10,$);
#4=IFCUNITASSIGNMENT((#5,#6,#7));
#5=IFCSIUNIT(*,.LENGTHUNIT.,${unit},.METRE.);
#6=IFCSIUNIT(*,.AREAUNIT.,$,.SQUARE_METRE.);
#7=IFCSIUNIT(*,.VOLUMEUNIT.,$,.CUBIC_METRE.);
#8=IFCCARTESIANPOINT((0.,0.,0.));
#10=IFCAXIS2PLACEMENT3D(#8,$,$);
#11=IFCLOCALPLACEMENT($,#10);
#12=IFCBUILDING('${guid('building')}',$,'B',$,$,#11,$,$,.ELEMENT.,$,$,$);
#13=IFCRELAGGREGATES('${guid('inproject')}',$,$,$,#1,(#12));
`;

export interface SampleBuilding {
  editor: IfcEditor;
  w: () => ModelWriter; // a fresh one, for reading
  levels: () => Level[];
}

/// Opens an empty building with levels at these elevations, in mm. Undo does not reach behind them.
export async function openBuilding(elevations: readonly number[], { unit, schema = 'IFC4' }: { unit?: string; schema?: string } = {}): Promise<SampleBuilding> {
  const { api, mid } = await openIfc(emptyBuilding(unit), schema);
  const w = () => new ModelWriter(IfcEngine, api, mid);
  w().run((run) => elevations.forEach((elevation, i) => void addLevel(run, { name: `Level ${i}`, elevation, guid: guid(`level${i}`) })));
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  editor.derive = deriveAfter;
  return { editor, w, levels: () => readLevels(w()) };
}
