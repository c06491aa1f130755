/// A building of windows alone, as many as are asked for, to try long schedules on.

import { emptyBuilding } from '../building/sample-building';
import { guid, ifcText } from '../write/sample-model';

export const FIRST_WINDOW = 100; // its line; the others follow

export function windowsFile(count: number): string {
  const all = Array.from({ length: count }, (_, i) => FIRST_WINDOW + i);
  const windows = all.map((id, i) => `#${id}=IFCWINDOW('${guid(`w${i}`)}',$,'Window ${i % 50}',$,'Type ${i % 50}',$,$,'W${i}',${1000 + (i % 7) * 100}.,${800 + (i % 5) * 100}.,.WINDOW.,$,$);`);
  const storey = `#20=IFCBUILDINGSTOREY('${guid('s')}',$,'Ground',$,$,#11,$,$,.ELEMENT.,0.);
#21=IFCRELAGGREGATES('${guid('r')}',$,$,$,#12,(#20));
#22=IFCRELCONTAINEDINSPATIALSTRUCTURE('${guid('c')}',$,$,$,(${all.map((id) => `#${id}`).join()}),#20);
`;
  return ifcText(emptyBuilding() + storey + windows.join('\n'), 'IFC4');
}
