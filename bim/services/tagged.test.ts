/// Tags of ducts, pipes and equipment say what these are and follow them.

import { expect, test } from 'vitest';
import type { Vector } from '../../base/plane-frame';
import * as IfcEngine from '../ifc/engine';
import { markPicture, type MarkSpec } from '../annotation/marks/marks';
import { planContext, servicesOf } from '../annotation/notes/plan-context';
import { DEFAULT_STYLES } from '../annotation/marks/tag-styles';
import type { Operation } from '../write/operation';
import { guid, openIfc } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { setLoad } from './calc/loads';
import { changeEquipment, placeEquipment, readEquipment } from './equipment/equipment';
import { PIPES } from './fixture';
import { changeRun, placeRun } from './runs/run-ops';
import { readRuns } from './runs/store';
import { taggedServices } from './tagged';

test('a duct’s tag says size and system at its longest piece, and goes with it', async () => {
  // The list is shared by all plan contexts, so the entry is added for this test and taken out
  // again at its end.
  servicesOf.push(taggedServices);
  const opened = await openIfc(PIPES.split('\n').slice(0, 15).join('\n'), 'IFC4');
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  // Two pieces, 1000 and 6000 long. The tag belongs to the second, whose middle is at x 1000, y
  // 3000.
  const points: Vector[] = [[0, 0, 2500], [1000, 0, 2500], [1000, 6000, 2500]];
  run(placeRun({ storey: guid('storey'), kind: 'duct', system: 'supply', shape: 'rect', w: 300, h: 200, points }));
  run(placeEquipment({ storey: guid('storey'), kind: 'fan', values: {}, x: 5000, y: 0, z: 2500, rot: 0, tag: 'F1' }));
  // Read once; later steps use only the guid, which has to stay the same through the changes for
  // the tags to follow.
  const [duct] = readRuns(w());
  const [fan] = readEquipment(w());
  // Gives the lines of a tag followed by its rounded position. It makes a new writer on each call,
  // so it sees the latest change.
  const picture = (el: string, of: MarkSpec['of'], src: string) => {
    const mark: MarkSpec = { kind: 'mark', view: '', level: '', of, ref: { k: 'm', el }, src, shape: 'none', leader: false, offset: [0, 400] };
    const found = markPicture(mark, planContext(w(), w().byGuid(guid('storey'))!), { styles: DEFAULT_STYLES, units: 'mm', height: 100, turn: 0 })!;
    return [...found.lines, ...found.at.map(Math.round)];
  };
  // The offset of 400 turns with the duct. This piece runs along y, so the tag moves from x 1000
  // to 600 and keeps y 3000.
  expect(picture(duct.guid, 'duct', 'all')).toEqual(['300×200 Supply air', 600, 3000]);
  expect(picture(duct.guid, 'duct', 'size')).toEqual(['300×200', 600, 3000]);
  // The fan isn't turned, so the same offset goes straight up, from y 0 to 400.
  expect(picture(fan.guid, 'equipment', 'mark')).toEqual(['F1', 5000, 400]);
  // No load has been set yet, so a dash stands before the unit.
  expect(picture(fan.guid, 'equipment', 'flow')[0]).toBe('– L/s');
  run(setLoad(fan.guid, { airflowLps: 120 }));
  expect(picture(fan.guid, 'equipment', 'typeflow')[0]).toMatch(/^\S.* 120 L\/s$/);
  run(changeRun(duct.guid, { points: points.map(([x, y, z]) => [x + 500, y, z]), w: 400 }));
  run(changeEquipment(fan.guid, { tag: 'F2', x: 6000 }));
  // Moving the duct by 500 takes the tag from 600 to 1100, and the new width shows in its text.
  expect(picture(duct.guid, 'duct', 'all')).toEqual(['400×200 Supply air', 1100, 3000]);
  expect(picture(fan.guid, 'equipment', 'mark')).toEqual(['F2', 6000, 400]);
  servicesOf.pop();
});
