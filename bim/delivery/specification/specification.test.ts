import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { IfcModel } from '../../model/ifc-model';
import { HOUSE, ifcText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { readTexts, saveTexts, sectionsOf, specificationMarkdown } from './specification';

test('each kind of element has a section, and only what was written is kept', async () => {
  const ifc = await IfcModel.create(IfcEngine, undefined, { booleanKernel: false });
  const model = await ifc.load(new TextEncoder().encode(ifcText(HOUSE, 'IFC4')));
  const editor = new IfcEditor(IfcEngine, ifc);
  const w = new ModelWriter(IfcEngine, ifc.api, ifc.mid);
  const words = { t: (key: string, fill?: object) => key + (fill ? JSON.stringify(fill) : ''), length: String, number: String };
  const before = sectionsOf({ ifc, model }, {}, words);
  const wall = before.find(({ group }) => group === 'walls')!;
  expect(wall.facts[0]).toContain('spec.pieces');
  editor.modelChange(saveTexts({ [wall.id]: 'One\ntwo\n\n\n\n*Three*  ', 'door:Gone': 'Old words', 'door:Empty': '  ' }), { label: 'x' });
  const texts = readTexts(w);
  expect(texts).toEqual({ [wall.id]: 'One\ntwo\n\n*Three*', 'door:Gone': 'Old words' });
  const markdown = specificationMarkdown(sectionsOf({ ifc, model }, texts, words), { t: words.t });
  expect(markdown).toContain('\n\nOne two\n\n\\*Three\\*\n\n');
  expect(markdown).toContain('*spec.text.none*');
  expect(markdown.endsWith('## spec.group.unused\n\n### Gone\n\nOld words\n')).toBe(true);
});
