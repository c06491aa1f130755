import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { openSample } from '../../model/index/sample';
import { ModelWriter } from '../../write/writer';
import { mapListText, storedMaps, writeMapList } from './map-list';
import { pictureIds, readPicture } from './map-pictures';
import { readMaps, record } from './map-records';

const guid = (name: string) => name.padEnd(22, '0');

test.each(['IFC4', 'IFC2X3'])('layers and their pictures are kept in an %s file, and go with their layer', async (schema) => {
  const more = schema === 'IFC4' ? ',$,$' : '';
  const { ifc } = await openSample(`#1=IFCPROJECT('${guid('p')}',$,'P',$,$,$,$,$,$);
    #2=IFCDOCUMENTREFERENCE('https://example.org/brief.pdf','brief','Brief'${more});
    #3=IFCRELASSOCIATESDOCUMENT('${guid('r')}',$,$,$,(#1),#2);`, schema);
  const editor = new IfcEditor(IfcEngine, ifc);
  const w = () => new ModelWriter(null, ifc.api, ifc.mid);
  const before = ifc.api.file(ifc.mid).ids().length;
  const bytes = Uint8Array.from({ length: 3000 }, (_, i) => (i * 37) % 256);
  const url = `data:image/png;base64,${Buffer.from(bytes).toString('base64')}`;
  const layer = record({ kind: 'image', name: 'Luftbild', image: 'map-picture-1', width: 10, height: 10 }, []);

  editor.modelChange(writeMapList([layer], [{ id: 'map-picture-1', name: 'Luftbild', url }]));
  expect(readMaps(storedMaps(mapListText(w())), [], pictureIds(w()))).toEqual([layer]);
  const picture = readPicture(w(), 'map-picture-1')!;
  expect([picture.type, new Uint8Array(await picture.arrayBuffer())]).toEqual(['image/png', bytes]);

  editor.modelChange(writeMapList([{ ...layer, opacity: 0.5 }]));
  expect(pictureIds(w()).size).toBe(1);
  editor.modelChange(writeMapList([]));
  expect([mapListText(w()), pictureIds(w()).size]).toEqual(['', 0]);
  editor.undo();
  expect(readPicture(w(), 'map-picture-1')?.size).toBe(3000);
  editor.undo();
  editor.undo();
  expect(ifc.api.file(ifc.mid).ids().length).toBe(before);
  expect(ifc.api.file(ifc.mid).has(2)).toBe(true);
});
