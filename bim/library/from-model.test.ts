/*
 * Tests how elements of a model are read back as library items. The small tables check how classes
 * and categories are chosen from names alone. The round trip places a built-in piece through the
 * editor, reads it with `itemOfElement` and compares the two, so a change on the writing side can
 * fail it as well. The last test writes a tiny model as text to control exactly which curves a
 * type has.
 */
import { expect, test } from 'vitest';
import { ModelWriter } from '../write/writer';
import { openIfc } from '../write/sample-model';
import { openBuilding } from '../building/sample-building';
import { bodyBox, planBounds, validateItem } from '../write/library-item';
import { footprint, isLoose, itemOfElement, occurrenceClass, suggestFurniture } from './from-model';
import { heldOf, MODELS } from './furniture';
import { placeItem } from './placed';

// The last row has a digit in its name, which the letters-only pattern turns down, so it ends as a
// proxy.
test.each([
  ['IfcFurnitureType', 'IfcFurniture'],
  ['IfcFurnishingElementType', 'IfcFurnishingElement'],
  ['IfcDoorStyle', 'IfcDoor'],
  ['IfcBoilerType', 'IfcBoiler'],
  ['IfcBuildingElementProxyType', 'IfcBuildingElementProxy'],
  ['Ifc2Thing', 'IfcBuildingElementProxy'],
])('%s is kept as %s', (from, to) => expect(occurrenceClass(from)).toBe(to));

// "Bed table" fits both beds and tables, and "Desk chair" both desks and seating; these rows pin
// down which one wins.
test.each([['Bed table', 'beds'], ['Desk chair', 'seating'], ['Lamp', 'other']])('%s belongs to %s', (name, wanted) => expect(suggestFurniture(name)).toBe(`furniture/${wanted}`));

test.each(['wallunit', 'toilet', 'wardrobe'])('a placed and turned %s is read back as it was', async (key) => {
  const { w, editor, levels } = await openBuilding([0, 3000]);
  const model = MODELS.find((each) => each.key === key)!;
  const held = heldOf(model, model.sizes[0]);
  // The upper storey, the offset and the 30° all have to be taken off again in reading, or the
  // boxes below would differ.
  editor.modelChange(placeItem(held, { storey: levels()[1].guid, x: 7000, y: -2000, z: 0, rot: 30 }), { label: 'Item', verb: 'placed' });
  const [{ id }] = w().placements();
  const { item, faces } = itemOfElement(w(), id);
  expect(isLoose(w(), id)).toBe(true);
  expect(validateItem(item, { partial: true }).errors).toEqual([]);
  const [own, was] = [item, held.item].map(({ body }) => bodyBox(body)!);
  // Zero digits allow a difference of less than half a millimetre.
  for (const side of ['x', 'y', 'z', 'w', 'd', 'h'] as const) expect(own[side], side).toBeCloseTo(was[side], 0);
  expect([item.name, item.ifc]).toEqual([held.item.name, held.item.ifc]);
  expect(planBounds(item.plan)!.maxY).toBeCloseTo(planBounds(held.item.plan)!.maxY, 0);
  expect(faces!.colours).toHaveLength(held.faces!.colours.length);
});

test('the symbol of a type closes where its curve does, and a type without one has none', async () => {
  const line = (id: number, text: string) => `#${id}=${text};`;
  const { api, mid } = await openIfc([
    line(1, "IFCPROJECT('0',$,$,$,$,$,$,(#2),#4)"), line(2, "IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-05,#3,$)"), line(3, 'IFCAXIS2PLACEMENT3D(#6,$,$)'),
    line(4, 'IFCUNITASSIGNMENT((#5))'), line(5, 'IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.)'), line(6, 'IFCCARTESIANPOINT((0.,0.,0.))'),
    line(10, 'IFCCARTESIANPOINT((0.,0.))'), line(11, 'IFCCARTESIANPOINT((0.5,0.))'), line(12, 'IFCCARTESIANPOINT((0.5,-0.5))'),
    line(13, 'IFCPOLYLINE((#10,#11,#12,#10))'), line(14, 'IFCPOLYLINE((#10,#12))'), line(15, 'IFCGEOMETRICCURVESET((#13,#14))'),
    line(16, "IFCSHAPEREPRESENTATION(#2,'Plan','GeometricCurveSet',(#15))"), line(17, 'IFCREPRESENTATIONMAP(#3,#16)'),
    line(18, "IFCFURNITURETYPE('1',$,'Chair',$,$,$,(#17),$,$,$,$)"), line(19, "IFCFURNITURETYPE('2',$,'Plain',$,$,$,$,$,$,$,$)"),
  ].join('\n'), 'IFC4');
  const w = new ModelWriter(null, api, mid);
  // The model is in metres, so 0.5 is read as 500. The first curve returns to its start, and that
  // repeated point is dropped; the second has two points and stays open.
  expect(footprint(w, 18)).toMatchObject([{ pts: [[0, 0], [500, 0], [500, -500]], closed: true }, { pts: [[0, 0], [500, -500]], closed: false }]);
  expect(footprint(w, 19)).toBeNull();
});
