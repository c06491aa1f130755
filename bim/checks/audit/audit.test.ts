/*
 * Pins down the audit with small cases whose results can be worked out by hand. The interface,
 * plan geometry and dashboard helpers are fed plain objects, with no model behind them. The last
 * test loads a sample house with faults added on purpose, audits it in one go, then edits it and
 * writes a dashboard store into it. Its steps build on each other, so their order matters.
 */
import { expect, test } from 'vitest';
import { runThrough } from '../../../base/slices';
import type { ModelEntry } from '../../core/state';
import * as IfcEngine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { IfcModel } from '../../model/ifc-model';
import { guid, HOUSE, ifcText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { auditing, lacking, requiredLod } from './audit';
import { cleanTargets, dashboardCsv, type Figure, fmtDelta, fmtValue, judge, readStore, storeOp, trendSvg } from './dashboard';
import { byPair, type Crossing, openingRules, penetrationRules } from './interfaces';
import { edgesOf, type Interval, sharedArea, type Shape, stops, subtract } from './spatial';

/**
 * The host has no discipline, which is why the pairs below read "other|services".
 */
const crossing = (service: string, host: string, at?: [number, number, number]): Crossing => ({ service: { id: service, discipline: 'services' }, host: { id: host, kind: 'Wall' }, at });

test('services without a sleeve', () => {
  const sleeve = { host: 'wall', box: [0, 0, 0, 1, 1, 1] as const };
  // A pipe without a point is reported, and one on the sleeve's corner passes. The duct lies 0.05
  // beyond the sleeve and passes, while the tray at 0.06 does not, so the tolerance ends between
  // them. The slab has no sleeve of its own, and the empty crossing is skipped.
  const found = penetrationRules([crossing('pipe', 'wall'), crossing('pipe', 'wall', [0, 0, 0]), crossing('duct', 'wall', [1.05, 0, 0]), crossing('tray', 'wall', [1.06, 0, 0]), crossing('tray', 'slab', [0, 0, 0]), {}], [sleeve]);
  expect(found.map(({ about, pair }) => [...about.map(({ id }) => id), pair])).toEqual([['pipe', 'wall', 'other|services'], ['tray', 'wall', 'other|services'], ['tray', 'slab', 'other|services']]);
  // The pair added last comes out first, so the result does not follow the order of the findings.
  expect(byPair([...found, { pair: 'a|b', code: 'x' }])).toEqual([{ pair: 'a|b', n: 1, codes: { x: 1 } }, { pair: 'other|services', n: 3, codes: { 'iface.penetration': 3 } }]);
});

test('a service in its sleeve', () => {
  const sleeve = { host: 'wall', box: [0, 0, 0, 0.3, 0.2, 0.2] as const };
  // The pipe runs along x right through the wall. Only its extent in y varies; in z it stays
  // within the sleeve.
  const pipe = (from: number, to: number): Crossing => ({ ...crossing('pipe', 'wall', [0.1, 0.1, 0.1]), box: [-2, from, 0.05, 2, to, 0.15] });
  // The sleeve spans 0 to 0.2 in y. From 0.05 to 0.15 the pipe fits; from 0.05 to 0.3 it is 0.25
  // wide, so the sleeve is too small; from 0.15 to 0.25 it is narrow enough but sticks out at the
  // side.
  expect([pipe(0.05, 0.15), pipe(0.05, 0.3), pipe(0.15, 0.25)].map((each) => openingRules([each], [sleeve]).map(({ vars }) => vars.reason).join())).toEqual(['', 'small', 'beside']);
});

test('regions of the plan', () => {
  const square = (x: number, y: number, size = 10): Shape => [[[x, y], [x + size, y], [x + size, y + size], [x, y + size]]];
  // The stops are heights in y: both squares run from 0 to 10, and the 20 where the second one
  // ends in x does not appear.
  expect(stops(edgesOf([square(0, 0), square(10, 0)]))).toEqual([0, 10]);
  const edge = edgesOf([square(0, 0)])[0];
  const interval = (a: number, b: number): Interval => ({ a, b, ea: edge, eb: edge });
  // The two cuts overlap and together take away 2 to 8.
  expect(subtract([interval(0, 10)], [interval(2, 5), interval(4, 8)]).map(({ a, b }) => [a, b])).toEqual([[0, 2], [8, 10]]);
  const diamond: Shape = [[[5, -5], [15, 5], [5, 15], [-5, 5]]];
  // The inner square is a hole although it turns the same way as the outer one.
  const ring: Shape = [...square(0, 0), ...square(2, 2, 6)];
  // Squares that only touch share 0, and the shifted one shares 5 by 5. The corners of the first
  // square lie on the diamond's sides, so all 100 is shared. The quarter of 25 loses 3 by 3 to the
  // hole, leaving 16.
  expect([sharedArea(square(0, 0), square(10, 0)), sharedArea(square(0, 0), square(5, 5)), sharedArea(square(0, 0), diamond), sharedArea(ring, square(0, 0, 5))].map((area) => Math.round(area * 1e6) / 1e6)).toEqual([0, 25, 100, 16]);
});

test('figures in words', () => {
  // Sizes step by 1024, so 1023 stays in bytes and 1536 is 1.5 KB. A change carries its sign, with
  // a true minus sign and not a hyphen, and zero has none.
  expect([fmtValue(null), fmtValue(1023, 'bytes'), fmtValue(1536, 'bytes'), fmtValue(1_048_576, 'bytes'), fmtValue(10, 'm2'), fmtValue(10, 'm2', { imperial: true }), fmtDelta(-2.5, 'm2'), fmtDelta(0), fmtDelta(3)]).toEqual([
    '–', '1023 B', '1.5 KB', '1 MB', '10 m²', '107.64 ft²', '−2.5 m²', '0', '+3',
  ]);
  // A gap starts a new stretch of line, hence two moves and two dots for 5, nothing, 7.
  expect([trendSvg([5, null, 7]).match(/M/g)?.length, trendSvg([5, null, 7]).match(/<circle/g)?.length, trendSvg([5]).includes('cx="60.0" cy="14.0"'), trendSvg([null]).includes('path')]).toEqual([2, 2, true, false]);
});

test('targets', () => {
  const figures: Figure[] = [{ id: 'a', label: 'a', value: 10 }, { id: 'b', label: 'b', value: null }];
  const targets = cleanTargets({ a: { op: 'max', value: 10 }, b: { op: 'min', value: 1 }, c: { op: 'odd', value: 1 }, d: { op: 'max', value: '3' } });
  // A limit includes its own value, so 10 meets a maximum of 10. A figure without a value is
  // neither met nor missed.
  expect(judge(figures, targets).map(({ id, met }) => [id, met])).toEqual([['a', true], ['b', null]]);
  const csv = dashboardCsv({ figures, snapshots: [{ at: '2026-01-02T03', name: 'One', figures: [{ id: 'a', value: 8 }, { id: 'old', value: 1 }] }] }, (key) => key);
  // A figure found only in a snapshot still gets a row, with its present value left empty. The
  // last empty entry comes from the closing line break.
  expect(csv.split('\r\n')).toEqual(['dash.col.figure,dash.col.unit,dash.col.now,One (2026-01-02)', 'a,,10,8', 'b,,,', 'old,,,1', '']);
});

test('what a model owes', async () => {
  const ifc = await IfcModel.create(IfcEngine);
  // Item 80 repeats the GUID of wall 30 and belongs to no storey. Rooms 81 and 82 share the name
  // 1, and 83 has none.
  const data = `${HOUSE}
#80=IFCBUILDINGELEMENTPROXY('${guid('wallA')}',$,'Thing',$,$,$,$,$,$);
#81=IFCSPACE('${guid('roomA')}',$,'1',$,$,#34,$,$,.ELEMENT.,$,$);
#82=IFCSPACE('${guid('roomB')}',$,'1',$,$,#34,$,$,.ELEMENT.,$,$);
#83=IFCSPACE('${guid('roomC')}',$,$,$,$,#34,$,$,.ELEMENT.,$,$);
#84=IFCRELAGGREGATES('${guid('rooms')}',$,$,$,#12,(#81,#82,#83));`;
  const model = await ifc.load(new TextEncoder().encode(ifcText(data, 'IFC4')));
  const editor = new IfcEditor(IfcEngine, { api: ifc.api, modelID: ifc.mid });
  const entry = { mi: 0, name: '', size: 0, tag: '', ifc, model, editor } satisfies ModelEntry;
  const found = runThrough(auditing(entry, { sets: ['model', 'rooms', 'data'], lod: requiredLod('design') }));
  // Ids are sorted within a finding, so only the order of the findings themselves is tested.
  expect(found.map(({ code, ids }) => `${code} ${ids.toSorted().join()}`)).toEqual([
    'audit.guid 30,80', 'audit.nostorey 80', 'audit.proxy 80', 'audit.roomname 83', 'audit.roomtwice 81,82', 'audit.lod.type 30,35', 'audit.lod.type 43', 'audit.lod.type 80',
  ]);
  // A new writer for each call, so that each reading comes after the edits made so far.
  const w = () => new ModelWriter(null, ifc.api, ifc.mid);
  editor.setAttribute(30, 'ObjectType', 'Brick wall');
  // With its type named, the wall lacks nothing at 300 but still needs a maker at 400. An own
  // level of 7 is not one of the known levels, so the usual 300 stands.
  expect([lacking(w(), 30, 300), lacking(w(), 30, 400), requiredLod('design', { design: 400 }), requiredLod('design', { design: 7 })]).toEqual([null, 'maker', 400, 300]);

  const store = { version: 1 as const, snapshots: [{ at: 'now', name: 'One', figures: [{ id: 'a', value: 1 }] }], targets: { a: { op: 'max' as const, value: 2 } } };
  editor.modelChange(storeOp(store), {});
  expect(readStore(w())).toEqual(store);
});
