/*
 * Runs links through a real editor on a small IFC text, then checks the cleaning of looks and the
 * placement matrices as plain functions. The first test is one sequence on a single file: each
 * step builds on the links that the steps before left, so their order matters. It runs once per
 * schema, because the document reference has other attributes in each.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../ifc/engine';
import { apply, scaling, translation } from '../ifc/geometry/math';
import { IfcEditor } from '../model/editor';
import { openSample } from '../model/index/sample';
import { ModelWriter } from '../write/writer';
import { cleanLook } from './link-look';
import { addLink, changeLink, mapMatrix, pairsMatrix, readLinks, removeLink } from './model-links';

/**
 * An IFC GlobalId has 22 characters, so short names are filled up with zeros.
 */
const guid = (name: string) => name.padEnd(22, '0');
/**
 * The reference "brief" is no link of ours and must outlive all steps. `$MORE$` makes room for the
 * two further attributes that IFC4 gives a document reference.
 */
const DATA = `#1=IFCPROJECT('${guid('p')}',$,'P',$,$,$,$,$,$);
  #2=IFCDOCUMENTREFERENCE('https://example.org/brief.pdf','brief','Brief'$MORE$);
  #3=IFCRELASSOCIATESDOCUMENT('${guid('r')}',$,$,$,(#1),#2);`;

test.each([['IFC4', ',$,$'], ['IFC2X3', '']])('links are added, changed and removed in %s; other references stay', async (schema, more) => {
  const { ifc } = await openSample(DATA.replace('$MORE$', more), schema);
  const editor = new IfcEditor(IfcEngine, ifc);
  // A new writer at each call, so that the links are read from the file as it stands after the
  // last step.
  const links = () => readLinks(new ModelWriter(null, ifc.api, ifc.mid));
  const ids = () => links().map(({ id }) => id);
  const names = ['a', 'b', 'c'].map((name) => editor.modelChange(addLink({ name })).link);
  expect(names).toEqual(['link-1', 'link-2', 'link-3']);
  editor.modelChange(removeLink('link-2'));
  expect(ids()).toEqual(['link-1', 'link-3']);
  // The lowest free number is taken, so the new link gets the one that the removal freed.
  expect(editor.modelChange(addLink({ name: 'd', location: 'd.ifc', mode: 'map', m: translation(1 / 3, 0, 0) })).link).toBe('link-2');
  editor.undo();
  editor.redo();
  // Placements are stored with nine decimals, so 1/3 comes back as 0.333333333.
  expect(links().find(({ id }) => id === 'link-2')).toMatchObject({ name: 'd', location: 'd.ifc', mode: 'map', look: null, m: translation(0.333333333, 0, 0) });

  // The change names no mode, and "map" has to survive it.
  editor.modelChange(changeLink('link-2', { location: 'x'.repeat(300), look: { style: 'pale', pen: '0.123' } }));
  expect(links().find(({ id }) => id === 'link-2')).toMatchObject({ location: 'x'.repeat(255), mode: 'map', look: { style: 'pale', pen: 0.12, show: true } });
  editor.modelChange(changeLink('link-2', { look: null }));
  expect(links().find(({ id }) => id === 'link-2')?.look).toBeNull();
  // Null takes a look away, but a value that cleans to null is refused.
  expect(() => editor.modelChange(changeLink('link-2', { look: 'red' }))).toThrow('model.err.look.value');
  expect(() => editor.modelChange(removeLink('brief'))).toThrow('model.err.link.none');
  expect(ifc.api.file(ifc.mid).has(2)).toBe(true);
});

test('looks fall back field by field', () => {
  expect(cleanLook('pale')).toBeNull();
  // A see-through of 101 falls back to 0 instead of being clamped. One width serves both cut and
  // view, and `door: true` is dropped.
  expect(cleanLook({ color: '#ABCDEF', seeThrough: 101, table: { wall: '0.35', slab: { view: 0.5 }, door: true } })).toEqual({
    show: true, style: 'asis', color: '#abcdef', pen: 0.25, seeThrough: 0, weights: 'model', table: { wall: { cut: 0.35, view: 0.35 }, slab: { cut: 0.5, view: 0.5 } },
  });
});

test('a link is placed by the map or by two points', () => {
  // the link in metres stands at (100, 50) on the map, the model in millimetres at (90, 50)
  const link = { kind: 'map', matrix: translation(100, 50, 0), mapUnitM: 1 };
  const model = { kind: 'map', matrix: [...scaling(0.001).slice(0, 12), 90, 50, 0, 1], mapUnitM: 1 };
  // 2000 mm in the link are 2 m, so 102 on the map; less 90 that leaves 12 m, or 12,000 mm in the
  // model.
  const placed = apply(mapMatrix(model, link, 1, 1000)!, 2000, 0, 500);
  placed.forEach((value, at) => expect(value).toBeCloseTo([12_000, 0, 500][at], 6));
  expect(mapMatrix({ ...model, kind: 'site' }, link, 1, 1000)).toBeNull();

  // `toEqual` tells 0 from -0, so the matrix must hold no negative zero even without a turn.
  expect(pairsMatrix([[[0, 0], [1000, 0]], [[5, 5], [1005, 5]]])).toEqual(translation(1000, 0, 0));
  const turned = pairsMatrix([[[1, 0, 2], [0, 1, 5]], [[2, 0], [0, 9]]]);
  apply(turned, 1, 0, 2).forEach((value, at) => expect(value).toBeCloseTo([0, 1, 5][at], 9));
  // The second pair gives the direction, not a scale: its points lie 1 and 8 from the first, yet 2
  // mm further along the link stay 2 mm, from 1 to 3.
  apply(turned, 3, 0, 2).forEach((value, at) => expect(value).toBeCloseTo([0, 3, 5][at], 9));
});
