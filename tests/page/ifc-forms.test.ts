/// IFC comes in other forms than STEP text; all of them open like any file.

import { zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { buildIfcx, ifcxText } from '../../bim/ifc/forms/ifcx/build';
import { ifcxModelOf } from '../../bim/ifc/forms/ifcx/from-ifc';
import { HOUSE, ifcText, openIfc } from '../../bim/write/sample-model';
import { start } from './app/start';

/**
 * Two walls and a length unit written by hand, without shapes. The count of two matches the walls
 * expected from the sample house, so one expectation serves the three forms.
 */
const xml = `<?xml version="1.0"?><ifcXML xmlns="http://www.buildingsmart-tech.org/ifcXML/IFC4/Add2">
<IfcProject id="p" GlobalId="0123456789abcdefABCDEF"><UnitsInContext><Units><IfcSIUnit UnitType="lengthunit" Name="metre"/></Units></UnitsInContext></IfcProject>
<IfcWall id="a" GlobalId="1123456789abcdefABCDEF" Name="A"/><IfcWall id="b" GlobalId="2123456789abcdefABCDEF" Name="B"/></ifcXML>`;

test('zipped, as ifcXML and as IFCX', async () => {
  const { api, mid } = await openIfc(HOUSE);
  // The zip and the IFCX both come from the sample house, the first from its STEP text, the second
  // from the model opened here.
  const forms: [string, Uint8Array][] = [
    ['house.ifczip', zipSync({ 'house.ifc': new TextEncoder().encode(ifcText(HOUSE, 'IFC4')) })],
    ['house.ifcxml', new TextEncoder().encode(xml)],
    ['house.ifcx', new TextEncoder().encode(ifcxText(buildIfcx(await ifcxModelOf(api, mid))))],
  ];
  const { page } = await start({ desktop: false });
  for (const [at, [name, bytes]] of forms.entries()) {
    // The name and the bytes cross into the page as one flat list, the name first. The numbers
    // become a byte array again there, and the file arrives by a drop event like one dragged in.
    await page.evaluate(([name, ...codes]) => {
      const data = new DataTransfer();
      data.items.add(new File([Uint8Array.from(codes as number[])], name as string));
      document.body.dispatchEvent(new DragEvent('drop', { dataTransfer: data, bubbles: true, cancelable: true }));
    }, [name, ...bytes]);
    // Each file must be open before the next is dropped, so the models stand in the order of the
    // forms.
    await page.waitForFunction((count) => globalThis.halvynApp?.models.length === count, at + 1);
  }
  const walls = await page.evaluate(() => halvynApp.models.map(({ model }) => [...model.classOf.values()].filter((name) => name === 'IfcWall').length));
  expect(walls).toEqual([2, 2, 2]);
});
