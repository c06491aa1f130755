/*
 * Writes a length unit into tiny files and reads it back through a newly opened model, to see that
 * it arrives, that other units remain, and that a file without a project is refused.
 */
import { expect, it } from 'vitest';
import { IfcAPI } from '../ifc/api';
import { ifcText } from '../write/sample-model';
import { hasLengthUnit, lengthUnitOf, stateLengthUnit, unitsOfModel } from './length-unit';

const bytes = (data: string) => new TextEncoder().encode(ifcText(data, 'IFC4'));
const opened = async (file: Uint8Array) => {
  const api = await new IfcAPI().Init({ booleanKernel: false });
  return [api, api.OpenModel(file)] as const;
};
const PROJECT = "#1=IFCPROJECT('0000000000000000000000',$,'P',$,$,$,$,$,$);";

it.each([['mm', 1], ['cm', 10], ['m', 1000], ['in', 25.4], ['ft', 304.8]])('a file without a unit can state %s', async (unit, mm) => {
  const before = bytes(PROJECT);
  expect(hasLengthUnit(before)).toBe(false);
  expect(lengthUnitOf(...(await opened(before)))).toEqual({ stated: false, mm: 1000 });
  const after = stateLengthUnit(before, unit);
  expect(hasLengthUnit(after)).toBe(true);
  // Inches and feet go through a conversion factor in metres: 0.3048 × 1000 = 304.8 mm for a foot.
  expect(lengthUnitOf(...(await opened(after))).mm).toBeCloseTo(mm, 9);
});

it('other units of the project stay', async () => {
  const file = stateLengthUnit(bytes("#1=IFCPROJECT('0000000000000000000000',$,'P',$,$,$,$,$,#2);\n#2=IFCUNITASSIGNMENT((#3));\n#3=IFCSIUNIT(*,.AREAUNIT.,.CENTI.,.SQUARE_METRE.);"), 'mm');
  // The new unit joins the list in #2. The area is 0.01 × 0.01 = 1e-4 m², and the volume, which
  // nothing states, falls back to 1.
  expect(unitsOfModel(...(await opened(file)))).toEqual({ length: 1, area: 1e-4, volume: 1 });
});

it('a file without a project can hold no unit', () => {
  expect(() => stateLengthUnit(bytes('#1=IFCCARTESIANPOINT((0.,0.));'), 'm')).toThrow('no project');
});
