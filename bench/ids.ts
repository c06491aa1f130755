/// Requirements of a client on a model of 20,000 walls: the check after an edit may take 150 ms.

import { runThrough } from '../base/slices';
import { IdsChecker } from '../bim/checks/ids/check';
import * as IfcEngine from '../bim/ifc/engine';
import { guid, HOUSE, openIfc } from '../bim/write/sample-model';
import { op } from '../bim/write/operation';
import { readIds } from '../formats/ids/ids';

const BUDGET = 150; // ms
const WALLS = 20_000;

const simple = (text: string) => `<simpleValue>${text}</simpleValue>`;
/**
 * Each specification asks every element of the class for two things: the property in its set, and
 * a name.
 */
const rated = (cls: string, property: string) => `<specification name="${cls} ${property}" ifcVersion="IFC4"><applicability><entity><name>${simple(cls)}</name></entity></applicability>
<requirements><property><propertySet>${simple('Pset_WallCommon')}</propertySet><baseName>${simple(property)}</baseName></property><attribute><name>${simple('Name')}</name></attribute></requirements></specification>`;

export default async function idsSpeeds(): Promise<Record<string, number>> {
  const lines = Array.from({ length: WALLS }, (_, i) => {
    // Four numbers for each wall: wall 2 is 1008, its property 1009, its set 1010 and the relation
    // 1011. The edits below find their walls by the same sum.
    const at = 1000 + i * 4;
    return `#${at}=IFCWALL('${guid(`wall${i}`)}',$,'Wall ${i}',$,$,$,$,$,$);
#${at + 1}=IFCPROPERTYSINGLEVALUE('FireRating',$,IFCLABEL('EI 30'),$);
#${at + 2}=IFCPROPERTYSET('${guid(`set${i}`)}',$,'Pset_WallCommon',$,(#${at + 1}));
#${at + 3}=IFCRELDEFINESBYPROPERTIES('${guid(`rel${i}`)}',$,$,$,(#${at}),#${at + 2});`;
  });
  const { api, mid } = await openIfc(`${HOUSE}\n${lines.join('\n')}`);
  const asked = ['FireRating', 'AcousticRating', 'IsExternal', 'LoadBearing', 'ThermalTransmittance'].map((property) => rated('IFCWALL', property));
  // One checker serves all the runs, so what it keeps between them counts in the result.
  const checker = new IdsChecker(api.file(mid), readIds(`<ids><info><title>T</title></info><specifications>${asked.join('')}</specifications></ids>`));
  const run = () => {
    const began = performance.now();
    runThrough(checker.run());
    return performance.now() - began;
  };
  // The first run over the whole model is not counted, since the budget is for a check after an
  // edit.
  run();
  const times = [0, 1, 2, 3, 4].map((i) => {
    // Each round gives another wall a property it was written without: round 3 sets '53 dB' on
    // wall 1012. The edit happens before the clock in `run` starts.
    op((w) => void w.upsertPset(1000 + i * 4, 'Pset_WallCommon', [['AcousticRating', 'IFCLABEL', `${50 + i} dB`]]))({ W: IfcEngine, api, mid });
    return run();
  });
  // The fastest of the five runs is the one least disturbed by the machine. At 75 ms the result
  // would be 0.5.
  return { '5 requirements on 20,000 walls after an edit, against 150 ms': Math.min(...times) / BUDGET };
}
