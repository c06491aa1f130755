/*
 * Takes words for a sample house through the whole round: sections are worked out from the model,
 * words are saved by an edit, read back and turned into Markdown. A second test compares sizes in
 * written words with those in the facts, without a model.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { IfcModel } from '../../model/ifc-model';
import { HOUSE, ifcText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { readDetails, strangeSizes } from './details';
import { readTexts, saveSpecification, sectionsOf, specificationMarkdown } from './specification';

test('each kind of element has a section, and only what was written is kept', async () => {
  const ifc = await IfcModel.create(IfcEngine, undefined, { booleanKernel: false });
  const model = await ifc.load(new TextEncoder().encode(ifcText(HOUSE, 'IFC4')));
  const editor = new IfcEditor(IfcEngine, ifc);
  const w = new ModelWriter(IfcEngine, ifc.api, ifc.mid);
  // `t` gives back the key and its fill as JSON, so the expectations name keys and hold in
  // whatever language.
  const words = { t: (key: string, fill?: object) => key + (fill ? JSON.stringify(fill) : ''), length: String, number: String };
  const before = sectionsOf({ ifc, model }, {}, words);
  const wall = before.find(({ group }) => group === 'walls')!;
  expect(wall.facts[0]).toContain('spec.pieces');
  editor.modelChange(saveSpecification({ [wall.id]: 'One\ntwo\n\n\n\n*Three*  ', 'door:Gone': 'Old words', 'door:Empty': '  ' }, { [wall.id]: [{ id: '', title: 'Foot', ref: 'D-1', sheet: '', note: '' }, { id: '', title: 'Nowhere', ref: '', sheet: '', note: '' }] }), { label: 'x' });
  const texts = readTexts(w);
  expect(texts).toEqual({ [wall.id]: 'One\ntwo\n\n*Three*', 'door:Gone': 'Old words' });
  const markdown = specificationMarkdown(sectionsOf({ ifc, model }, texts, words), { t: words.t, details: readDetails(w) });
  expect(markdown).toContain('**spec.details**\n\n- Foot (D-1)\n\n');
  expect(markdown).toContain('\n\nOne two\n\n\\*Three\\*\n\n');
  expect(markdown).toContain('*spec.text.none*');
  expect(markdown.endsWith('## spec.group.unused\n\n### Gone\n\nOld words\n')).toBe(true);
});

test('sizes that no fact mentions are told', () => {
  // 24 cm is found as 240 mm, and "2 coats" is no size. 12,5 mm and 3 m remain, spelled as they
  // were written.
  expect(strangeSizes('Bricks, 24 cm thick, with 12,5 mm of plaster in 2 coats, 3 m high', ['Brick 240 mm, plaster 15 mm'])).toEqual(['12,5 mm', '3 m']);
  // Without facts there is nothing to compare with, so nothing is reported.
  expect(strangeSizes('24 cm', [])).toEqual([]);
});
