/*
 * Opens a small house with some extra lines and checks what the property index answers about it.
 * The first tests settle how single values are converted and which of an element's own, inherited
 * and emptied values wins. Those after edits hold on to an index that has already been read and
 * change the file through the editor, so that the updating of kept columns is tested and not just
 * a fresh build.
 */
import { describe, expect, test } from 'vitest';
import { Refusal } from '../../../base/refusal';
import * as IfcEngine from '../../ifc/engine';
import { op } from '../../write/operation';
import { guid, HOUSE } from '../../write/sample-model';
import { IfcEditor } from '../editor';
import { randomEdit } from '../random-edits';
import { ElementTable } from './element-table';
import { propertyIndex, PropertyIndex } from './property-index';
import { openSample } from './sample';
import { indexValue } from './values';

/**
 * Wall #30 gets type #60 through #64. The type's set #63 has the same name as the wall's own, so
 * FireRating and Colour show which of the two is taken. Space #70 is there for the spaces option.
 */
const MORE = `
#60=IFCWALLTYPE('${guid('type')}',$,'Brick wall',$,$,(#63),$,$,$,.STANDARD.);
#61=IFCPROPERTYSINGLEVALUE('FireRating',$,IFCLABEL('of the type'),$);
#62=IFCPROPERTYSINGLEVALUE('Colour',$,IFCLABEL('T'),$);
#63=IFCPROPERTYSET('${guid('typeset')}',$,'Pset_WallCommon',$,(#61,#62));
#64=IFCRELDEFINESBYTYPE('${guid('typed')}',$,$,$,(#30),#60);
#65=IFCQUANTITYAREA('NetSideArea',$,$,12.3456789,$);
#66=IFCELEMENTQUANTITY('${guid('quantities')}',$,'Qto_WallBaseQuantities',$,$,(#65));
#67=IFCRELDEFINESBYPROPERTIES('${guid('measures')}',$,$,$,(#30),#66);
#70=IFCSPACE('${guid('space')}',$,'R1',$,$,$,$,'Kitchen',.ELEMENT.,.INTERNAL.,$);
#71=IFCRELAGGREGATES('${guid('rooms')}',$,$,$,#12,(#70));
`;

async function open() {
  const { ifc, model } = await openSample(HOUSE + MORE, 'IFC4', 1000);
  const editor = new IfcEditor(IfcEngine, ifc);
  return { ifc, model, editor, index: (spaces = false) => propertyIndex(IfcEngine, ifc.api, ifc.mid, model, { spaces }) };
}

test.each([
  [12.3456789, 12.345679],
  [{ typed: 'IFCBOOLEAN', value: { enum: 'T' } }, 'Yes'],
  [{ typed: 'IFCLOGICAL', value: { enum: 'U' } }, undefined],
  [{ typed: 'IFCLABEL', value: 'F' }, 'F'],
  [{ typed: 'IFCLABEL', value: '' }, undefined],
  [['a', null, 'b'], 'a, b'],
  [[null], undefined],
  [{ enum: 'FLOOR' }, 'FLOOR'],
])('%j is kept as %j', (value, kept) => expect(indexValue(value)).toBe(kept));

test('an element has its own values, those of its type where it says nothing itself, and quantities', async () => {
  const { index } = await open();
  const found = index();
  expect(found.ids).toEqual([30, 35, 43]);
  expect(found.keys).toEqual([1030, 1035, 1043]);
  const read = (field: string) => found.value(field, 30);
  expect(['cls', 'name', 'type', 'storey', 'tag', 'material'].map(read)).toEqual(['IfcWall', 'A', 'Brick wall', 'Ground', 'W1', 'Brick']);
  expect(read('p:Pset_WallCommon.FireRating')).toBe('F30');
  expect(read('p:Pset_WallCommon.Colour')).toBe('T');
  expect(read('p:Qto_WallBaseQuantities.NetSideArea')).toBe(12.345679);
  expect([...found.values('p:Pset_WallCommon.Status')]).toEqual([[30, 'NEW, OLD'], [35, 'NEW, OLD']]);
  expect(found.fields.filter(({ group }) => group).map(({ id, kind }) => `${id} ${kind}`)).toEqual([
    'p:Pset_WallCommon.Colour text',
    'p:Pset_WallCommon.FireRating text',
    'p:Pset_WallCommon.Status text',
    'p:Pset_WallCommon.Width length',
    'p:Qto_WallBaseQuantities.NetSideArea area',
  ]);
  expect(index(true).value('name', 70)).toBe('R1');
  expect(found.value('name', 70)).toBeUndefined();
});

test('a value that the element has emptied does not come back from its type', async () => {
  const { editor, index } = await open();
  const found = index();
  expect(found.value('p:Pset_WallCommon.Colour', 30)).toBe('T');
  editor.setProperty(30, { psetId: 63, propId: 62, setName: 'Pset_WallCommon', propName: 'Colour', fromType: true }, '');
  // Sets are searched in order, and one that lists the field as empty ends the search before the
  // type's "T" is reached. valuesOf has a loop of its own for this, hence the third check.
  expect([found.value('p:Pset_WallCommon.Colour', 30), found.values('p:Pset_WallCommon.Colour').size, found.valuesOf(30).has('p:Pset_WallCommon.Colour')]).toEqual([undefined, 0, false]);
});

describe('after edits', () => {
  /// All that an index says, from one that was kept and from one made now.
  const said = (index: PropertyIndex) =>
    index.fields.map((field) => [field, [...index.values(field.id)].sort((a, b) => a[0] - b[0])]);

  test('the index says what a new one would say, through hundreds of edits, undone and done again', async () => {
    const { ifc, model, editor, index } = await open();
    const file = ifc.api.file(ifc.mid);
    const kept = [index(true), index()];
    const same = () => {
      // The first kept index includes spaces and the second does not. Each is compared with a new
      // one of the same kind over a new table, made without the cache in propertyIndex.
      for (const [at, one] of kept.entries()) expect(said(one)).toEqual(said(new PropertyIndex(new ElementTable(file), model, at === 0)));
    };
    // Reading every field once fills the kept columns, so from here on they are right only if
    // renew updates them; storey is the one column that is never kept.
    same();
    for (let i = 0; i < 500; i++) {
      try {
        editor.modelChange(randomEdit(i));
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
      }
      // Of the steps 0 to 9, 0, 3, 6 and 9 undo, 0 and 9 redo straight after, and 0 and 5 compare.
      if (i % 3 === 0) editor.undo();
      if (i % 9 === 0) editor.redo();
      if (i % 5 === 0) same();
    }
    while (editor.undo()) if (editor.changes.length % 7 === 0) same();
    same();
    for (let i = 0; i < 50 && editor.redo(); i++) same();
  });

  test('a changed type or material reaches the elements that have it', async () => {
    const { editor, index } = await open();
    const found = index();
    // This read builds the material column before the edit, so the later check for Stone sees a
    // kept column that was updated.
    expect(found.values('material').get(35)).toBe('Brick');
    // None of the three lines is an element: #56 is the material, #60 the type and #62 a property
    // of the type.
    const rename = op((w) => {
      w.write({ ...w.touch(56), Name: w.L('Stone') });
      w.write({ ...w.touch(60), Name: w.L('Stone wall') });
      w.write({ ...w.touch(62), NominalValue: w.L('red') });
    });
    editor.modelChange(rename);
    expect([...found.values('material').values()]).toEqual(['Stone', 'Stone']);
    expect([found.value('type', 30), found.value('p:Pset_WallCommon.Colour', 30)]).toEqual(['Stone wall', 'red']);
    editor.undo();
    expect(found.values('p:Pset_WallCommon.Colour').get(30)).toBe('T');
  });
});
