/*
 * Opens a small model with the engine and checks that `legendSource` gives one offer for each code
 * and layer name, with the counts of all relations added up.
 */
import { expect, test } from 'vitest';
import * as engine from '../../ifc/engine';
import { openIfc } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { legendSource } from './legend-source';

test('a code counts once for each element, whichever relation names it, and layers by their items', async () => {
  // The id is padded to 22 characters, the length of a GlobalId, so each wall has its own.
  const wall = (id: number) => `#${id}=IFCWALL('${String(id).padStart(22, '0')}',$,$,$,$,$,$,$,$);`;
  const { api, mid } = await openIfc(`
    ${[1, 2, 3].map(wall).join('\n')}
    #4=IFCCLASSIFICATION($,$,$,'Uniclass',$,$,$);
    #5=IFCCLASSIFICATIONREFERENCE($,'EF_25_10','Walls',#4,$,$);
    #6=IFCRELASSOCIATESCLASSIFICATION('0000000000000000000006',$,$,$,(#1,#2),#5);
    #7=IFCRELASSOCIATESCLASSIFICATION('0000000000000000000007',$,$,$,(#3),#5);
    #8=IFCCARTESIANPOINT((0.,0.));
    #9=IFCPOLYLINE((#8,#8));
    #10=IFCPRESENTATIONLAYERASSIGNMENT('A-WALL',$,(#9),$);
    #11=IFCPRESENTATIONLAYERASSIGNMENT('A-WALL',$,(#9),$);`);
  // The code gets two walls from #6 and one from #7, so 3. Two assignments share one layer name
  // with an item each, so 2.
  expect(legendSource(new ModelWriter(engine, api, mid))).toEqual([
    { kind: 'classification', key: 'Uniclass EF_25_10', code: 'EF_25_10', text: 'Walls', count: 3 },
    { kind: 'layer', key: 'A-WALL', text: '', count: 2 },
  ]);
});
