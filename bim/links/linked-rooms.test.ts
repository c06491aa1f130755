/*
 * Opens small IFC texts as models and checks where the room of a linked file ends up in the host:
 * its outline, its height and the storey it stands on. BUILDING alone is the host and has no
 * rooms; BUILDING with ROOM added is the link, so both have the same storeys. The first test calls
 * linkRooms directly, the second goes through roomsFor, with pickLinks and linkRooms behind its
 * callback. The files are in metres, the expected values in mm.
 */
import { describe, expect, test } from 'vitest';
import * as W from '../ifc/engine';
import { I4 } from '../ifc/geometry/math';
import { isWithin, roomsFor } from '../services/calc/rooms-for';
import { guid, openIfc } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { linkRooms, pickLinks, type LinkEntry } from './linked-rooms';

/// Two storeys, 3 m apart; in metres.
const BUILDING = `
#1=IFCPROJECT('${guid('project')}',$,'P',$,$,$,$,(#2),#4);
#2=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-05,#10,$);
#4=IFCUNITASSIGNMENT((#5));
#5=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);
#7=IFCCARTESIANPOINT((0.,0.,0.));
#8=IFCCARTESIANPOINT((0.,0.,3.));
#10=IFCAXIS2PLACEMENT3D(#7,$,$);
#11=IFCLOCALPLACEMENT($,#10);
#12=IFCAXIS2PLACEMENT3D(#8,$,$);
#13=IFCLOCALPLACEMENT($,#12);
#14=IFCBUILDINGSTOREY('${guid('ground')}',$,'Ground',$,$,#11,$,$,.ELEMENT.,0.);
#15=IFCBUILDINGSTOREY('${guid('upper')}',$,'Upper',$,$,#13,$,$,.ELEMENT.,3.);
#16=IFCRELAGGREGATES('${guid('inproject')}',$,$,$,#1,(#14,#15));`;
/// A room of 4 × 3 m on the ground floor.
const ROOM = `
#20=IFCCARTESIANPOINT((2.,1.5));
#21=IFCAXIS2PLACEMENT2D(#20,$);
#22=IFCRECTANGLEPROFILEDEF(.AREA.,$,#21,4.,3.);
#23=IFCDIRECTION((0.,0.,1.));
#24=IFCEXTRUDEDAREASOLID(#22,#10,#23,2.5);
#25=IFCSHAPEREPRESENTATION(#2,'Body','SweptSolid',(#24));
#26=IFCPRODUCTDEFINITIONSHAPE($,$,(#25));
#27=IFCSPACE('${guid('room')}',$,'Office',$,$,#11,#26,' Office ',.ELEMENT.,.SPACE.,$);
#28=IFCSPACE('${guid('nothing')}',$,'Void',$,$,#11,$,$,.ELEMENT.,.SPACE.,$);
#29=IFCRELAGGREGATES('${guid('inground')}',$,$,$,#14,(#27,#28));`;

async function model(data: string) {
  const { api, mid } = await openIfc(data);
  return new ModelWriter(W, api, mid);
}
/**
 * A pure shift in mm: the last four of the sixteen numbers hold the translation, and the first
 * twelve stay those of the identity.
 */
const at = (x: number, y: number, z: number) => [...I4.slice(0, 12), x, y, z, 1];

describe('rooms of linked models', () => {
  // A floor may lie up to 500 mm below its storey. With storeys at 0 and 3000, 2600 + 500 reaches
  // the upper one, 2400 + 500 = 2900 does not, and -600 + 500 = -100 is below both, which leaves
  // the level empty.
  test.each([
    [0, 'Ground'],
    [2600, 'Upper'], // 400 mm below it
    [2400, 'Ground'],
    [-600, ''],
  ])('one whose floor lies %d mm high stands on “%s”', async (z, level) => {
    const [host, w] = [await model(BUILDING), await model(BUILDING + ROOM)];
    const rooms = linkRooms(host, [{ id: 'link-1', name: 'House', m: at(1000, 0, z), w }]);
    // The array must match in length as well, so this also proves that the space without a shape
    // gives no room, and that the name and the padded long name become one.
    expect(rooms).toMatchObject([{ name: 'Office', level, z, how: 'space', guid: guid('room'), linkName: 'House' }]);
    // The rectangle is 4000 × 3000 around (2000, 1500), so it starts at the origin, and the link
    // moves it by 1000 in x. Sorting makes the test independent of the corner at which the outline
    // begins.
    expect(rooms[0].poly.map((p) => p.map(Math.round)).sort()).toEqual([[1000, 0], [1000, 3000], [5000, 0], [5000, 3000]]);
  });

  test('a check takes the model’s own rooms, and those of its links when it has none', async () => {
    const [host, w] = [await model(BUILDING), await model(BUILDING + ROOM)];
    const links: LinkEntry[] = [{ id: 'link-1', name: 'House', m: at(0, 0, 3100), w }];
    const ask = (which: string) => {
      const found = pickLinks(links, which);
      return { rooms: linkRooms(host, found), links: found.map(({ name }) => name) };
    };
    expect(roomsFor(host, 'model', ask)).toMatchObject({ rooms: [], from: 'model' });
    const { rooms: [office], ...found } = roomsFor(host, 'auto', ask);
    // The floor lies at 3100 and the upper storey at 3000, which leaves 100.
    expect([found, office.level, Math.round(office.floor)]).toEqual([{ from: 'links', links: ['House'], asked: 'auto' }, 'Upper', 100]);
    // The storey numbers are those of the host, where 15 is the upper one. The last point lies 10
    // mm beyond the 4000 mm long side.
    expect([isWithin(office, 15, [10, 10]), isWithin(office, 14, [10, 10]), isWithin(office, 15, [4010, 10])]).toEqual([true, false, false]);
    expect([roomsFor(host, 'HOUSE', ask).rooms.length, roomsFor(host, 'Shed', ask).rooms.length]).toEqual([1, 0]);
  });
});
