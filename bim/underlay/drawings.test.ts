/*
 * Checks the calculations behind drawings under a plan, without any dialog or file. Drawings go
 * through packing and back, pairs of places through the fit, and page texts, colours and rotations
 * through their readers. CAD cases build a small model in memory and compile it before turning its
 * space into lines or listing what is left out. The last case places a point given in map
 * coordinates in the plan of a turned model. The tests share no state, so their order doesn't
 * matter.
 */
import { expect, test } from 'vitest';
import { distance, type Point } from '../../base/plane';
import type { Entity } from '../../formats/dwg/entities';
import { newModel } from '../../formats/dwg/model';
import { mul, rotation, scaling, translation } from '../ifc/geometry/math';
import { compileDrawing } from '../../shell/drawing/compile';
import { drawingOfSpace, leftOut } from './cad-drawing';
import { fitFromPairs, fitted, packDrawing, scaleOnPage, unpackDrawing } from './drawings';
import { placeOnMap } from './on-map';
import { colorOf, viewMatrix } from './pdf/page-lines';

test('drawings come back as they were packed; one line that can not be read refuses the whole', () => {
  const drawing = { w: 100, h: 50, layers: [{ key: '1', layer: 'Walls', color: '#000000', pen: '12d', segs: [0, 0, 10, 0] }], texts: [{ s: 'Hall', x: 5, y: 5, h: 3, w: 9, rot: 0 }] };
  // The count `n` isn't packed; unpacking finds it from the four numbers of the one line.
  expect(unpackDrawing(packDrawing(drawing))).toEqual({ ...drawing, n: 1 });
  const read = (data: unknown) => unpackDrawing(new TextEncoder().encode(JSON.stringify(data)));
  // A numeric key comes back as text, and a missing layer name as an empty one.
  expect(read({ v: 1, w: 1, h: 1, layers: [{ k: 7, c: 'a', p: 'b', s: [] }] })).toMatchObject({ layers: [{ key: '7', layer: '' }] });
  // Each case spoils one field of an otherwise good drawing. Six numbers fail because a line takes
  // four.
  for (const bad of [{ v: 2 }, { w: 0 }, { layers: [{ s: [1, 2, 3, 4, 5, 6] }] }, { layers: [{ s: [1, 2, 3, 'x'] }] }, { layers: null }]) expect(read({ v: 1, w: 1, h: 1, layers: [], ...bad })).toBeNull();
  expect(read(null)).toBeNull();
});

test('pairs give move, turn and size; what collapses is refused', () => {
  // A stretch of 100 to the right becomes one of 100 upwards: a turn of 90°, scale 1, and a move
  // by (10, 10), where the first place goes.
  const turned = fitFromPairs([{ from: [0, 0], to: [10, 10] }, { from: [100, 0], to: [10, 110] }]);
  expect(turned).toMatchObject({ ok: true, residuals: [0, 0] });
  if (turned.ok) expect([turned.turn, turned.scale, turned.dx, turned.dy].map((each) => Math.round(each * 1e6) / 1e6)).toEqual([90, 1, 10, 10]);
  const k = 1.02;
  const true3 = ([x, y]: Point): Point => [k * (x * Math.cos(0.1) - y * Math.sin(0.1)) + 7, k * (x * Math.sin(0.1) + y * Math.cos(0.1)) - 3];
  const from: Point[] = [[0, 0], [5000, 0], [5000, 4000]];
  const three = fitFromPairs(from.map((each) => ({ from: each, to: true3(each) })));
  // The point tested is none of the three pairs, so the fit has to give the whole movement and not
  // just meet its own places. A failed fit yields false and fails here too.
  expect(three.ok && distance(fitted(three, [-900, 800]), true3([-900, 800]))).toBeCloseTo(0, 6);
  expect(fitFromPairs([{ from: [0, 0], to: [1, 1] }])).toEqual({ ok: false, code: 'pdfd.err.pairs' });
  // In the first case both `from` places coincide, so there is no spread to divide by; in the
  // second both targets do, so the scale would be 0.
  for (const [a, b, c, d] of [[0, 0, 1, 9], [0, 9, 1, 1]]) expect(fitFromPairs([{ from: [a, 0], to: [c, 0] }, { from: [b, 0], to: [d, 0] }])).toEqual({ ok: false, code: 'pdfd.err.same' });
});

test('a page is read as it is shown, with its colours and its scale', () => {
  const at = (rotation: number, [x, y]: Point): Point => {
    const [a, b, c, d, e, f] = viewMatrix([0, 0, 595, 842], rotation);
    return [a * x + c * y + e, b * x + d * y + f];
  };
  // 450 acts as 90, and 45, which is no quarter turn, leaves the point where it was.
  expect([at(90, [0, 842]), at(450, [0, 842]), at(-90, [0, 0]), at(180, [0, 0]), at(45, [3, 4])]).toEqual([[842, 595], [842, 595], [842, 0], [595, 842], [3, 4]]);
  expect(['#FF8800', ['#ff8800'], [255, 136, 0], 'red', [255, 136], [255, 'x', 0]].map(colorOf)).toEqual(['#ff8800', '#ff8800', '#ff8800', null, null, null]);
  // A scale named twice counts once, two different ones cancel out, and "12:30" is no scale
  // because a lone 1 has to stand before the colon.
  expect([['1 : 50', 'Hall'], ['Scale 1:100', '1:100'], ['1:50', '1:20'], ['12:30']].map((list) => scaleOnPage(list.map((s) => ({ s }))))).toEqual([50, 100, null, null]);
});

test('construction lines end where the rest of the drawing does', () => {
  const [a, b, up] = [{ x: 0, y: 0, z: 0 }, { x: 4000, y: 3000, z: 0 }, { x: 0, y: 1, z: 0 }];
  // The endless line stands upright at x = 1000, within the 4000 by 3000 that the plain line
  // spans.
  const entities = [{ type: 'LINE', start: a, end: b }, { type: 'XLINE', point: { x: 1000, y: 9, z: 0 }, vector: up }].map((entity) => ({ handle: '', layer: '0', ...entity }) as Entity);
  const { spaces: [space] } = compileDrawing({ ...newModel(), blocks: [{ name: '*MODEL_SPACE', handle: '', record: '', base: a, flags: 0, xrefPath: '', description: '', entities }] });
  const made = drawingOfSpace(space, 1, new Set())!;
  expect([made.x, made.y, made.drawing.w, made.drawing.h]).toEqual([2000, 1500, 40_000, 30_000]);
  // Ten pixels a mm, with y counted downwards: the line's start at (0, 0) lands at y = 30,000. The
  // endless line is cut to the full height at x = 10,000.
  expect(made.drawing.layers[0].segs).toEqual([0, 30_000, 40_000, 0, 10_000, 30_000, 10_000, 0]);
});

test('what a CAD drawing holds that is not laid is named', () => {
  const origin = { x: 0, y: 0, z: 0 };
  const block = (name: string, entities: Entity[], xrefPath = '') => ({ name, handle: '', record: '', base: origin, flags: xrefPath ? 4 : 0, xrefPath, description: '', entities });
  const line = { type: 'LINE', handle: '', start: origin, end: { x: 5, y: 5, z: 0 } };
  const blocks = [block('*MODEL_SPACE', [{ ...line, layer: '0' }, { ...line, layer: 'Old' }, { ...line, layer: 'Old' }, { type: 'MULTILEADERX', handle: '', layer: '0' }] as unknown as Entity[]), block('site', [], 'C:\\plans\\site.dwg')];
  const { spaces: [space], notes } = compileDrawing({ ...newModel(), blocks });
  // Both lines on the layer that is off count singly. The outer drawing goes by the last part of
  // its path, not by its block's name "site".
  expect(leftOut(space, new Set(['Old']), blocks, notes)).toEqual({ off: 2, tone: 0, pictures: 0, xrefs: ['site.dwg'], others: ['MULTILEADERX'] });
});

test('a drawing in map coordinates lies where the model stands on the map', () => {
  // a model in mm whose origin lies at 2,600,000 east and 1,200,000 north, its plan turned by 30°
  const matrix = mul(translation(2_600_000, 1_200_000, 400), mul(rotation([0, 0, 1], Math.PI / 6), scaling(0.001)));
  const place = { matrix, mapUnitM: 1, fileUnitM: 0.001 };
  const storey = translation(0, 0, 3000);
  // The point lies 10,000 mm east of the model's origin. Turned back by 30°, that is 10,000 · cos
  // 30° = 8660.25 and -10,000 · sin 30° = -5000 in plan.
  const found = placeOnMap(place, storey, [2_600_010_000, 1_200_000_000])!;
  expect([found.x, found.y, found.angle, found.scale].map((value) => Math.round(value * 100) / 100)).toEqual([8660.25, -5000, -30, 1]);
  // The map's own origin is some 2860 km from the model, and a place there is expected to be
  // refused.
  expect(placeOnMap(place, storey, [0, 0])).toBeNull();
});
