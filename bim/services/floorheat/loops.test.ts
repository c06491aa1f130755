/*
 * Takes one loop through its whole life in an opened IFC model: laid on a pair of outlets,
 * followed when the manifold moves, moved with it and alone, and removed. The steps build on each
 * other, as they all write to the same model and the expected coordinates add up from move to
 * move. Each check reads the loops and ports back from the model, not from the answers of the
 * operations.
 */
import { expect, test } from 'vitest';
import { xformElements } from '../../edit/transform/transform-ops';
import { shift } from '../../model/moving/motions';
import type { HeatLoop } from '../../../engines/floorheat';
import * as IfcEngine from '../../ifc/engine';
import { steps } from '../../model/following';
import { op, type Operation } from '../../write/operation';
import { guid, openIfc, savedText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { changeEquipment, placeEquipment, portsAt, readEquipment } from '../equipment/equipment';
import { PIPES } from '../fixture';
import { connectionsOf, portsOfParts } from '../runs/ports';
import './move-loops';
import { loopDefaults, placeLoops, readLoops, removeLoops } from './loops';

/**
 * The empty first line and the fourteen entities up to #20: a project with units and a storey, but
 * no pipes or pump.
 */
const EMPTY = PIPES.split('\n').slice(0, 15).join('\n');

test.each(['IFC4', 'IFC2X3'])('a loop is one bent pipe on its pair of outlets, which are free again when it goes (%s)', async (schema) => {
  const opened = await openIfc(EMPTY, schema);
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  run(placeEquipment({ storey: guid('storey'), kind: 'manifold', values: { outlets: '2' }, x: 0, y: 0, z: 400, rot: 0 }));
  const before = savedText(opened).split('\n').length;
  const [manifold] = readEquipment(w());
  const port = (name: string) => portsAt(manifold).find((each) => each.name === name)!.at;
  const [a, b] = [port('flow-2'), port('return-2')];
  const loop: HeatLoop = { room: 'r', roomName: 'Bath', outlet: 2, length: 9000, area: 4, covered: 0.8, spacing: 200, points: [[a[0], a[1], a[2]], [a[0], a[1], 40], [a[0], 3000, 40], [3000, 3000, 40], [3000, b[1], 40], [b[0], b[1], 40], [b[0], b[1], b[2]]] };
  run(placeLoops({ manifold: manifold.guid, loops: [loop], settings: loopDefaults(true) }));
  expect(readLoops(w())[0]).toMatchObject({ outlet: 2, roomName: 'Bath', manifold: manifold.guid, radius: 80 });
  // Counts joined ports and not loops, so one loop gives 2, its flow and its return.
  const joined = () => portsOfParts(w(), [manifold.id]).filter((id) => connectionsOf(w(), id).length).length;
  expect(joined()).toBe(2);
  // IFC2X3 has no indexed arcs, so there the check is for the class of the pipe.
  expect(savedText(opened)).toContain(schema === 'IFC4' ? 'IFCARCINDEX' : 'IFCFLOWSEGMENT');
  // a manifold that moves alone is followed by the leads, not by what lies in the room
  const shape = () => readLoops(w())[0].points.map((p) => p.map(Math.round));
  const drawn = shape();
  run(changeEquipment(manifold.guid, { x: 300 }));
  // The step that lets loops follow their manifold is run by hand here, after the change.
  run(op((writer) => (steps.floorHeating(writer), { id: null, ids: [] })));
  expect(joined()).toBe(2);
  // Points 2 to 4 lie in the room and must stay, while the lead at the outlet shifts by the full
  // 300.
  expect(shape().slice(2, 5)).toEqual(drawn.slice(2, 5));
  expect(shape()[0]).toEqual([drawn[0][0] + 300, drawn[0][1], drawn[0][2]]);
  run(changeEquipment(manifold.guid, { x: 0 }));
  run(op((writer) => (steps.floorHeating(writer), { id: null, ids: [] })));
  expect([shape(), joined()]).toEqual([drawn, 2]);
  // with its manifold it moves as one, alone it lets go
  const move = (guids: string[]) => run(xformElements(guids, shift(500, 0)));
  move([manifold.guid, readLoops(w())[0].guid]);
  // The corner at x 3000 has moved by 500. The next move, without the manifold, takes it to 4000
  // and parts both ports.
  expect([joined(), readLoops(w())[0].points[3][0]]).toEqual([2, 3500]);
  move([readLoops(w())[0].guid]);
  expect([joined(), readLoops(w())[0].points[3][0]]).toEqual([0, 4000]);
  run(removeLoops([readLoops(w())[0].guid]));
  expect([readLoops(w()).length, joined()]).toEqual([0, 0]);
  expect(savedText(opened).split('\n').length - before).toBeLessThan(6); // its type, style and colour stay
});
