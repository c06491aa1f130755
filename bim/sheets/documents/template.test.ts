/*
 * Fills templates and works out calculations against the sample house, which is loaded once
 * through the IFC engine and shared by the tests. The common source has fixed facts, one field and
 * an index with spaces; the calculations extend a copy of it with sizes. Results are compared as
 * Markdown followed by warnings, so an expected list with one entry also proves that nothing was
 * warned about.
 */
import { expect, it, describe } from 'vitest';
import { readFileSync } from 'node:fs';
import * as engine from '../../ifc/engine';
import { IfcModel } from '../../model/ifc-model';
import { propertyIndex } from '../../model/index/property-index';
import { calculated } from './calculated';
import { fillTemplate, workOut, type DocSource } from './template';

const ifc = await IfcModel.create(engine);
const model = await ifc.load(new Uint8Array(readFileSync(new URL('../../app/sample/sample-house.ifc', import.meta.url))));
const source: DocSource = {
  ixs: [propertyIndex(null, ifc.api, ifc.mid, model, { spaces: true })],
  facts: { 'project.name': 'House | *one*', date: '2026-05-04' },
  // Raw values without units keep the expected texts independent of a person's settings.
  shown: (_, value) => String(value),
  fields: new Map([['rooms', (floor) => `**${floor}**`]]),
};
const fill = async (text: string) => {
  const { markdown, warnings } = await fillTemplate(text, source);
  return [markdown, ...warnings.map(({ key, name }) => `${key}: ${name}`)];
};

describe('a template', () => {
  it('is filled with facts that add no Markdown, and with fields that do', async () => {
    expect(await fill('# {{project.name}} {{rooms upper floor}}')).toEqual(['# House \\| \\*one\\* **upper floor**']);
  });

  it('repeats a section for what it selects, in its order, within a table', async () => {
    const [rows] = await fill('| Door |\n| --- |\n{{#IfcDoor where storey is "Upper floor" sort name}}\n| {{name}} |\n{{/}}\nEnd {{count}}');
    const lines = rows.split('\n');
    // Two lines of table head, four doors and the last line. The section's tags stand alone on
    // their lines and leave none behind.
    expect(lines.length).toBe(2 + 4 + 1);
    expect(lines.slice(2, -1)).toEqual([...lines.slice(2, -1)].sort(new Intl.Collator(undefined, { numeric: true }).compare));
    expect((await fill('{{#IfcWall|IfcDoor}}x{{/}}'))[0].length).toBeGreaterThan(15);
  });

  it('says what it doesn’t know, and goes on', async () => {
    expect(await fill('{{colour of the moon}}!')).toEqual(['!', 'docs.warn.field: colour of the moon']);
    expect(await fill('{{#IfcDoor where is}}x{{/}}!')).toEqual(['!', 'docs.warn.where: is']);
    expect((await fill('{{#IfcSite}}open'))[1]).toBe('docs.warn.open: IfcSite');
  });
});

// Only a is known, as 10, so the second case is -(2 - 10) / 2 = 4. An unknown field, a missing
// operand, an infinite result and letters outside brackets each give null.
it.each([['1 + 2 * 3', 7], ['-(2 - [a]) / 2', 4], ['[b] + 1', null], ['2 +', null], ['1 / 0', null], ['alert(1)', null]])('%s is %s', (text, value) =>
  expect(workOut(text, (name) => (name === 'a' ? 10 : null))).toBe(value),
);

describe('a calculation', () => {
  // Labels ending in "area" count as m², at 1,000,000 mm² each; everything else is a bare number.
  const sized: DocSource = { ...source, sizeOf: ({ label }) => (/area$/i.test(label) ? { power: 2, mm: 1e6 } : { power: 0, mm: 1 }), facts: { 'site.area': '400' } };
  const rows = (text: string) => calculated(text, sized).map(({ name, value }) => `${name}: ${value}`);

  it('adds up what the model has, and goes on with it', () => {
    // The heading is a row as well, hence the gap at the start.
    const [, area, rooms, places, enough] = rows('# Parking\nFloor area = [sum Net floor area of IfcSpace]\nRooms = [count IfcSpace]\nPlaces = ceil(number([Floor area]) / 40)\nEnough = Places <= 4');
    const whole = sized.ixs[0].values('p:Qto_SpaceBaseQuantities.NetFloorArea');
    const sum = [...whole.values()].reduce<number>((all, each) => all + Number(each), 0);
    // The printed area is rounded, so it may differ from the sum by less than 0.05.
    expect(parseFloat(area.slice('Floor area: '.length))).toBeCloseTo(sum, 1);
    expect(rooms).toBe('Rooms: 10');
    expect(places).toBe(`Places: ${Math.ceil(sum / 40)}`);
    expect(enough).toMatch(/^Enough: /);
  });

  it('says what is wrong in its line, and works the others out', () => {
    const [wrong, right] = calculated('Moon = [the moon] + 1\nTwo = 1 + 1\n', sized);
    expect([wrong.kind, right]).toEqual(['bad', { kind: 'value', name: 'Two', value: '2' }]);
  });
});
