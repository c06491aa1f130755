/*
 * Checks how credits are read from IFC bytes and from the insert attributes of a drawing, and how
 * entries for one item are merged. The IFC cases write a small statement text, encode it and read
 * it back, so string decoding and statement parsing are tested together.
 */
import { expect, it } from 'vitest';
import { guid, ifcText } from '../write/sample-model';
import type { DrawingModel } from '../../formats/dwg/model';
import { creditsInDrawing, creditsInFile, mergeCredits } from './credits';

/// A library item's set as another program may write it: blanks between arguments, several statements on a line.
const item = (attribution: string) =>
  `#1 = IFCPROPERTYSINGLEVALUE( 'ItemUuid' , $ , IFCIDENTIFIER( 'u-1' ) , $ ); #2=IFCPROPERTYSINGLEVALUE('Attribution',$,IFCTEXT('${attribution}'),$);
  #3=IFCPROPERTYSET('${guid('set')}',$,'Orvane_LibraryItem',$,( #1, #2 ));`;
const read = (text: string, name = 'a.ifc') => creditsInFile(name, new TextEncoder().encode(ifcText(text, 'IFC4')));

it.each([
  ["\\X2\\00E9\\X0\\t\\X2\\00E9\\X0\\", 'été'],
  ["it''s", "it's"],
  ['C:\\\\a', 'C:\\a'],
  ['\\X4\\0001F600\\X0\\', '😀'],
])('reads the credit %s', (written, said) => expect(read(item(written))).toMatchObject([{ uuid: 'u-1', attribution: said, sources: ['a.ifc'] }]));

it('tells a file without credits from one that can’t be read, and merges the same item', () => {
  expect(read(`#1=IFCPROPERTYSET('${guid('other')}',$,'Other',$,());`)).toEqual([]);
  expect(creditsInFile('a.ifc', new Uint8Array([1, 2, 3]))).toBeNull();
  // Both entries have the same uuid and version, so the empty attribution from a.ifc is filled in
  // by the one from b.ifc.
  const merged = mergeCredits([...read(item(''))!, ...read(item('Lind'), 'b.ifc')!]);
  expect(merged).toMatchObject([{ uuid: 'u-1', attribution: 'Lind', sources: ['a.ifc', 'b.ifc'] }]);
});

it('finds the credits that blocks of a drawing carry', () => {
  const block = (attribs: Record<string, string>) => ({ type: 'INSERT', attribs: Object.entries(attribs).map(([tag, value]) => ({ tag, value })) });
  // Tags match whatever their case, so the first two inserts become one entry. The third has
  // neither an item id nor an attribution and yields nothing.
  const blocks = [{ entities: [block({ ITEM_UUID: 'u-1', ITEM_VERSION: '2', LICENSE: 'CC BY' }), block({ item_uuid: 'u-1', ITEM_VERSION: '2', ATTRIBUTION: 'Lind' }), block({ NAME: 'Sink', TAG: '3' })] }];
  expect(creditsInDrawing('a.dxf', { blocks } as unknown as DrawingModel)).toEqual([{ uuid: 'u-1', version: 2, name: '', license: 'CC BY', attribution: 'Lind', sources: ['a.dxf'] }]);
});
