/*
 * Builds one property index over a small house with added quantities, a door and a room, and
 * checks the tables made from it: element rows, grouped totals, their CSV text and the room
 * schedule. The index is opened once and shared, so the tests must not change it. The room appears
 * only in the index that the last test opens with spaces.
 */
import { beforeAll, expect, test } from 'vitest';
import * as IfcEngine from '../ifc/engine';
import { guid, HOUSE } from '../write/sample-model';
import { type PropertyIndex, propertyIndex } from '../model/index/property-index';
import { openSample } from '../model/index/sample';
import { elementRows, quantityFields, spaceSchedule, tableCsv, totals, totalsCsv } from './tables';

/// Both walls state their volume; only the first its area.
const MORE = `
#60=IFCQUANTITYAREA('Area',$,$,12.1,$);
#61=IFCQUANTITYVOLUME('Volume',$,$,0.1,$);
#62=IFCELEMENTQUANTITY('${guid('q1')}',$,'Q',$,$,(#60,#61));
#63=IFCRELDEFINESBYPROPERTIES('${guid('r1')}',$,$,$,(#30),#62);
#64=IFCQUANTITYVOLUME('Volume',$,$,0.2,$);
#65=IFCELEMENTQUANTITY('${guid('q2')}',$,'Q',$,$,(#64));
#66=IFCRELDEFINESBYPROPERTIES('${guid('r2')}',$,$,$,(#35),#65);
#70=IFCDOOR('${guid('formula')}',$,'=1+2',$,$,$,$,$,2.,1.,.DOOR.,.NOTDEFINED.,$);
#71=IFCSPACE('${guid('space')}',$,'R1',$,$,$,$,'Kitchen',.ELEMENT.,.INTERNAL.,$);
#72=IFCRELDEFINESBYPROPERTIES('${guid('r3')}',$,$,$,(#71),#62);
`;

let open: (spaces?: boolean) => PropertyIndex;
let index: PropertyIndex;
beforeAll(async () => {
  // The offset 1000 is added to line numbers to form keys: line #43 has the key 1043.
  const { ifc, model } = await openSample(HOUSE + MORE, 'IFC4', 1000);
  open = (spaces) => propertyIndex(IfcEngine, ifc.api, ifc.mid, model, { spaces });
  index = open();
});

test('rows are sorted by their columns, then by key; keys of other models and repeated ones are left out', () => {
  // Door 1070 belongs to no storey, and its empty value sorts after "Ground".
  expect(elementRows(index, { columns: ['cls', 'storey'] }).rows).toEqual([
    { key: 1043, values: ['IfcDoor', 'Ground'] },
    { key: 1070, values: ['IfcDoor', ''] },
    { key: 1030, values: ['IfcWall', 'Ground'] },
    { key: 1035, values: ['IfcWall', 'Ground'] },
  ]);
  // 30 is a bare line number, not a key of this model.
  expect(elementRows(index, { keys: [1035, 1035, 30, 5_000_000] }).rows.map(({ key }) => key)).toEqual([1035]);
  // The apostrophe makes a spreadsheet take the name as text instead of working out the formula.
  expect(tableCsv(elementRows(index, { keys: [1070] }))).toBe("cls,name\r\nIfcDoor,'=1+2\r\n");
});

test('totals say how many elements a sum leaves out', () => {
  expect(quantityFields(index).map(({ id, kind }) => `${id} ${kind}`)).toEqual(['p:Pset_WallCommon.Width length', 'p:Q.Area area', 'p:Q.Volume volume']);
  const found = totals(index, { groupBy: ['cls'], sum: ['p:Q.Volume', 'p:Q.Area'] });
  // Area is counted for one wall of two. The volumes 0.1 and 0.2 must give exactly 0.3, which
  // plain floating-point addition doesn't.
  expect(found.rows.map(({ values, count, sums, counted }) => [...values, count, ...sums, ...counted])).toEqual([
    ['IfcDoor', 2, 0, 0, 0, 0],
    ['IfcWall', 2, 0.3, 12.1, 2, 1],
  ]);
  // Both walls have a volume, so only the area gets a column for what is left out: 2 - 1 = 1.
  expect(totalsCsv(totals(index, { groupBy: ['cls', 'storey'], sum: ['p:Q.Volume', 'p:Q.Area'], keys: [1030, 1035] }))).toBe(
    'cls,storey,Count,p:Q.Volume,p:Q.Area,p:Q.Area (left out)\r\nIfcWall,Ground,2,0.3,12.1,1\r\nTotal,,2,0.3,12.1,1\r\n',
  );
  // Without groups just the total remains, with an empty heading above its label.
  expect(totalsCsv(totals(index, { groupBy: [], sum: [] }))).toBe(',Count\r\nTotal,4\r\n');
});

test('rooms come with the area that the file states', () => {
  // The room shares its quantity set with the first wall, hence the same 12.1.
  expect(spaceSchedule(open(true))).toEqual({ columns: ['storey', 'name', 'objtype', 'p:Q.Area'], rows: [{ key: 1071, values: ['', 'R1', '', 12.1] }] });
});
