/// Drafting items and pieces in the file: drawn, read again from what was saved, changed and undone.

import { beforeEach, describe, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import * as engine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import type { Operation } from '../../write/operation';
import { guid, HOUSE, openIfc, savedText, type Opened } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { arcFromRadius, arcPoints, arcThrough } from './arcs';
import { addDrafting, changeDrafting, moveDrafting, orderDrafting, putDrafting, readDrafting, removeDrafting, type DraftingSpec } from './items';
import { hatchStrokes, PATTERN_KEYS, patternMarks } from './patterns';
import { cleanItem, expandPiece, readPieces } from './piece-records';
import { explodePiece, placePiece, plainItems, savePiece } from './pieces';
import { draftingItem, outsideMasks } from './scene';

/**
 * Opened anew before each test. The helpers below read both variables when they are called, so
 * they follow when a test opens another model.
 */
let model: Opened;
let editor: IfcEditor;
const level = guid('storey');
const plan = `plan:${level}`;
const detail = 'drafting:draft-1';

const open = async (schema = 'IFC4') => {
  model = await openIfc(HOUSE, schema);
  editor = new IfcEditor(engine, { api: model.api, modelID: model.mid });
};
// Wrapped in a function, because Vitest hands the hook a context that `open` would otherwise take
// for the schema.
beforeEach(() => open());

/**
 * A new writer for each look, so that what is read is the model after the latest change.
 */
const w = () => new ModelWriter(engine, model.api, model.mid);
const run = <R extends object>(operation: Operation<R>): R => editor.modelChange(() => operation({ W: engine, api: model.api, mid: model.mid })) as unknown as R;
/**
 * Draws one item as a step of its own and gives its guid, the first key of `made`. The level stays
 * the sample storey, for the detail view too.
 */
const draw = (spec: DraftingSpec, view = plan) => [...run(addDrafting({ ...spec, view, level })).made.keys()][0];
/**
 * Gives the message of the refusal, or an empty text when the operation went through. A refusal
 * must also leave the lines of the file as they were, which is checked here for every caller. What
 * went through stays in the model.
 */
const refusal = (operation: () => unknown): string => {
  const lines = () => savedText(model).split('\n').sort(); // lines that were taken back stand in another order
  const before = lines();
  try {
    operation();
  } catch (error) {
    expect(lines()).toEqual(before);
    return (error as Error).message;
  }
  return '';
};
const square = (side: number, x = 0, y = 0): Point[] => [[x, y], [x + side, y], [x + side, y + side], [x, y + side]];

test.each(['IFC2X3', 'IFC4', 'IFC4X3'])('what is drawn reads back from a saved %s file, and undo leaves the file as it was', async (schema) => {
  await open(schema);
  const before = savedText(model);
  // The arc runs from 270 to 450, past a full turn, and has to come back like that and not as 270
  // to 90. The 500.25 shows that fractions survive.
  const specs: DraftingSpec[] = [
    { kind: 'lines', pts: [[0, 0], [1000, 0], [1000, 500.25]], closed: false },
    { kind: 'lines', pts: square(400), closed: true },
    { kind: 'arc', center: [100, 200], radius: 300, a0: 270, a1: 450 },
    { kind: 'circle', center: [-50, 0], radius: 25 },
    { kind: 'hatch', pts: square(1000), holes: [square(100, 200, 200)], pattern: 'earth', scale: 0.2 },
    { kind: 'mask', pts: square(600), holes: [], edge: false },
  ];
  specs.forEach((spec) => draw(spec, detail));
  const saved = savedText(model);
  // A second engine opens the saved bytes, so nothing that the first one holds in memory can help
  // the reading.
  const { api, mid } = await (async () => {
    const { IfcAPI } = await import('../../ifc/api');
    const other = new IfcAPI();
    await other.Init({ booleanKernel: false });
    return { api: other, mid: other.OpenModel(new TextEncoder().encode(saved)) };
  })();
  const read = readDrafting(new ModelWriter(engine, api, mid));
  // Compares only the fields of each spec, so the guid and other extras are free, but the number
  // of items and their order must agree.
  expect(read).toMatchObject(specs.map((spec) => ({ ...spec, view: detail })));
  // untouched lines stay as they were
  for (const line of before.split('\n').filter((each) => /^#(1|4|2\d)=/.test(each))) expect(saved).toContain(line);
  // Each `draw` was one step, so as many undos lead back to the text of the start, with its lines
  // in the same order.
  for (const _ of specs) await editor.undo();
  expect(savedText(model)).toBe(before);
});

test('what is too small to be seen is refused, in a plan sooner than in a detail', () => {
  const triangle: Point[] = [[0, 0], [4, 0], [2, 3.46]];
  // The message expected in the plan, then in the detail, with an empty text for what is accepted.
  // Half a degree on a radius of 100 is 0.87 mm long and is refused in both, while the full turn
  // passes. The unknown pattern is refused in both, large as its outline is.
  const cases: [spec: DraftingSpec, inPlan: string, inDetail: string][] = [
    [{ kind: 'lines', pts: [[0, 0], [9.9, 0]] }, 'model.err.dr.short', ''],
    [{ kind: 'lines', pts: triangle, closed: true }, 'model.err.dr.short', ''],
    [{ kind: 'circle', center: [0, 0], radius: 0.1 }, 'model.err.dr.short', ''],
    [{ kind: 'arc', center: [0, 0], radius: 100, a0: 0, a1: 0.5 }, 'model.err.dr.short', 'model.err.dr.short'],
    [{ kind: 'arc', center: [0, 0], radius: 100, a0: 0, a1: 360 }, '', ''],
    [{ kind: 'mask', pts: square(5) }, 'model.err.dr.area', ''],
    [{ kind: 'hatch', pts: square(500), pattern: 'brick', scale: 1 }, 'model.err.dr.pattern', 'model.err.dr.pattern'],
  ];
  for (const [spec, inPlan, inDetail] of cases) {
    expect(refusal(() => draw(spec))).toBe(inPlan);
    expect(refusal(() => draw(spec, detail))).toBe(inDetail);
  }
});

test('a change reaches the items that it fits and leaves the others', () => {
  const hatch = draw({ kind: 'hatch', pts: square(500), pattern: 'diagonal', scale: 1 });
  const mask = draw({ kind: 'mask', pts: square(500) });
  const line = draw({ kind: 'lines', pts: [[0, 0], [500, 0]] });
  const now = (one: string) => readDrafting(w()).find((item) => item.guid === one)!;
  // Only the mask has an edge to change. The hatch must keep its pattern and scale and the line
  // its points, without the whole change being refused.
  run(changeDrafting([hatch, mask, line], { edge: false, angle: 30 }));
  expect(now(hatch)).toMatchObject({ pattern: 'diagonal', scale: 1 });
  expect(now(mask).edge).toBe(false);
  expect(now(line).pts).toEqual([[0, 0], [500, 0]]);
  run(changeDrafting([hatch], { pattern: 'solid', scale: 0.5 }));
  expect(now(hatch)).toMatchObject({ pattern: 'solid', scale: 0.5, pts: square(500) });
  run(moveDrafting([hatch, line], 100, -50));
  expect(now(hatch).pts).toEqual(square(500, 100, -50));
  expect(now(line).pts).toEqual([[100, -50], [600, -50]]);
  // The hatch exists and is large enough, so the unknown pattern alone causes the refusal.
  expect(refusal(() => run(changeDrafting([hatch], { pattern: 'brick' })))).toBe('model.err.dr.pattern');
  expect(refusal(() => run(moveDrafting([hatch], NaN, 0)))).toBe('model.err.length');
  run(removeDrafting([hatch, mask]));
  expect(readDrafting(w())).toHaveLength(1);
  // The guid was valid until the removal above, and a change to an item that is gone is refused,
  // not passed over.
  expect(refusal(() => run(moveDrafting([hatch], 1, 1)))).toBe('model.err.gone');
});

test('items go behind or before all others of their view and stay in order among themselves', () => {
  const [a, b, c, d] = [1, 2, 3, 4].map((n) => draw({ kind: 'circle', center: [0, 0], radius: n * 10 }));
  // The items in the order they are read, each as its index in [a, b, c, d], or -1 for one that is
  // not among them.
  const order = () => readDrafting(w()).map(({ guid: one }) => [a, b, c, d].indexOf(one));
  run(orderDrafting([d, c], 'back'));
  // Given as d, c, but they land behind the others as c, d: the order they had among themselves
  // counts, not that of the argument.
  expect(order()).toEqual([2, 3, 0, 1]);
  run(orderDrafting([c], 'front'));
  expect(order()).toEqual([3, 0, 1, 2]);
  draw({ kind: 'circle', center: [0, 0], radius: 5 });
  expect(order().at(-1)).toBe(-1); // what is new lies on top
});

test("an owner's drawing is replaced as a whole or not at all", () => {
  draw({ kind: 'circle', center: [0, 0], radius: 10 });
  const line = (x: number) => ({ kind: 'lines' as const, pts: [[0, 0], [x, 0]] as Point[], level });
  // The later call with 'mytool' finds these two lines, so the space and the exclamation mark are
  // dropped from the tag. The hyphen stays, which makes 'my-tool' another owner.
  expect(run(putDrafting('my tool!', [line(100), line(200)]))).toMatchObject({ removed: 0 });
  expect(run(putDrafting('my-tool', [line(300)]))).toMatchObject({ removed: 0 });
  // The line of 5 mm is too short for the plan and takes the good one down with it. The old
  // drawing must survive this, as the two removed items of the next step prove.
  expect(refusal(() => run(putDrafting('mytool', [line(100), line(5)])))).toBe('model.err.dr.short');
  expect(run(putDrafting('mytool', []))).toMatchObject({ removed: 2, ids: [] });
  // The circle without an owner and the line of 'my-tool' are left.
  expect(readDrafting(w())).toHaveLength(2);
  // Nothing of this tag remains after the cleaning. The error comes from the call itself, before
  // any operation runs.
  expect(() => putDrafting(' !', [])).toThrow('putDrafting: a tag');
});

describe('arcs', () => {
  test('run through three points, whichever way they turn', () => {
    const [p, q, s]: Point[] = [[10, 0], [0, 10], [-10, 0]];
    // The second arc is given clockwise. Since an arc is stored counter-clockwise its ends are
    // swapped, and both become 0 to 180 about the origin with radius 10.
    for (const arc of [arcThrough(p, q, s)!, arcThrough(s, q, p)!]) {
      expect([arc.r, arc.a0, arc.a1].map((value) => Math.round(value * 1e6) / 1e6)).toEqual([10, 0, 180]);
    }
    expect(arcThrough([0, 0], [5, 0], [10, 0])).toBeNull();
  });
  test('of a radius bulge to the pointer', () => {
    const [p, s]: Point[] = [[0, 0], [60, 0]];
    // Half of the chord is 30, which a radius of 29 cannot reach.
    expect(arcFromRadius(p, s, 29, [30, 9])).toBeNull();
    // The centre lies √(50² − 30²) = 40 from the chord, on the side away from the pointer: a
    // pointer above puts it at −40, one below at 40.
    expect(arcFromRadius(p, s, 50, [30, 9])!.c[1]).toBeCloseTo(-40);
    expect(arcFromRadius(p, s, 50, [30, -9])!.c[1]).toBeCloseTo(40);
  });
  test('are drawn within a tenth of a millimetre', () => {
    const points = arcPoints([0, 0], 1000, 0, 90);
    // The middle of a chord is its farthest point from the circle. After `slice(1)` the index `i`
    // names the point before, so each pair is one chord.
    const off = Math.max(...points.slice(1).map(([x, y], i) => 1000 - Math.hypot((x + points[i][0]) / 2, (y + points[i][1]) / 2)));
    expect(off).toBeLessThanOrEqual(0.1 + 1e-9);
    expect(points[0]).toEqual([1000, 0]);
  });
});

test('hatch lines fill the outline and leave out its holes', () => {
  const rings = [square(1000), square(200, 400, 400)];
  // The strokes come as one flat list with four numbers for each line, the two ends as x, y, x, y.
  const length = (segs: number[]) => Array.from({ length: segs.length / 4 }, (_, i) => Math.hypot(segs[4 * i + 2] - segs[4 * i], segs[4 * i + 3] - segs[4 * i + 1])).reduce((a, b) => a + b, 0);
  // an area of 0.96 m² with a line every 10 mm has 96 m of lines
  expect(length(hatchStrokes(rings, 'diagonal', 10 / 150)) / 96_000).toBeCloseTo(1, 1);
  expect(hatchStrokes(rings, 'solid', 1)).toEqual([]);
  // a layer of insulation is one zigzag from face to face
  const layer = patternMarks([[[0, 0], [2000, 0], [2000, 160], [0, 160]]], 'insulation', 1);
  // Every second number is a y. Only 0 and 160 may occur, so each stroke has to run right across
  // the layer.
  expect([...new Set(layer.filter((_, i) => i % 2).map(Math.round))].sort((a, b) => a - b)).toEqual([0, 160]);
  // the finest pattern that can be typed still ends, on a whole floor too
  for (const pattern of PATTERN_KEYS) {
    // Counts numbers, not strokes, over a square of 50 m at a scale of 0.001. What is finer than
    // can be drawn must be held back, yet the check below still wants something to show.
    const strokes = hatchStrokes([square(50_000)], pattern, 0.001).length + patternMarks([square(50_000)], pattern, 0.001).length;
    expect(strokes).toBeLessThan(1_000_000);
    if (pattern !== 'solid') expect(strokes).toBeGreaterThan(0);
  }
});

test('a mask cuts the lines under it and leaves true circles beside it', () => {
  const item = (spec: DraftingSpec, key: number) => draftingItem({ ...cleanItem(spec)!, guid: '' }, key);
  const items = [
    item({ kind: 'lines', pts: [[-100, 50], [300, 50]] }, 1),
    item({ kind: 'circle', center: [500, 50], radius: 20 }, 2),
    item({ kind: 'mask', pts: square(100) }, 3),
  ];
  // The mask covers x from 0 to 100 and comes last, so it lies on top. The line at y 50 loses that
  // stretch and is left in two parts.
  expect(outsideMasks(items, 0).lines).toEqual([[-100, 50, 0, 50], [100, 50, 300, 50]]);
  // `toBe` asks for the same object: a circle from 480 to 520 is clear of the mask and must not be
  // turned into short lines.
  expect(outsideMasks(items, 1)).toBe(items[1]);
});

describe('pieces', () => {
  const arc = { kind: 'arc' as const, center: [10, 0] as Point, radius: 5, a0: 0, a1: 90 };

  test('stand mirrored and turned where they are placed', () => {
    const piece = { base: [0, 0] as Point, items: [cleanItem(arc)!] };
    // Mirroring sends an angle to 180 less itself, so 0 to 90 becomes 180 and 90. The ends are
    // swapped to keep the arc counter-clockwise.
    expect(expandPiece(piece, { x: 0, y: 0, angle: 0, mirror: true })[0]).toMatchObject({ center: [-10, 0], a0: 90, a1: 180 });
    // The mirror comes before the turn: 90 to 180, then 90 more. The other way round it would end
    // at 0 to 90.
    expect(expandPiece(piece, { x: 0, y: 0, angle: 90, mirror: true })[0]).toMatchObject({ a0: 180, a1: 270 });
  });

  test('read what is usable of a record', () => {
    expect(cleanItem({ ...arc, kind: 'circle', a0: 30, a1: 200 })).toMatchObject({ a0: 0, a1: 360 });
    expect(cleanItem({ ...arc, a1: undefined })).toBeNull();
    // Two points enclose nothing, so the hole is dropped and the hatch kept, with the default
    // pattern and scale filled in.
    expect(cleanItem({ kind: 'hatch', pts: square(10), holes: [[[1, 1], [2, 2]]] })).toEqual({ kind: 'hatch', pts: square(10), holes: [], pattern: 'diagonal', scale: 1 });
  });

  test('saved again under their name, all places follow; taken apart, the lines stay where they lay', () => {
    const line = draw({ kind: 'lines', pts: [[0, 0], [100, 0]] });
    const { piece } = run(savePiece({ name: 'Hook', base: [0, 0], items: plainItems(w(), [line]) }));
    const placed = [...run(placePiece({ piece, view: plan, level, at: [1000, 0], angle: 90 })).made.keys()][0];
    const now = () => readDrafting(w()).find((item) => item.guid === placed);
    // Turned by 90 degrees, the line runs up from the place. The rounding takes away what sine and
    // cosine leave behind.
    expect(now()!.pts.map((p) => p.map(Math.round))).toEqual([[1000, 0], [1000, 100]]);

    // The name is matched without regard to case. The piece keeps its id and its first spelling,
    // so the item placed before now shows the longer line.
    expect(run(savePiece({ name: 'HOOK', base: [0, 0], items: [{ kind: 'lines', pts: [[0, 0], [300, 0]] }] }))).toMatchObject({ piece, replaced: true });
    expect(readPieces(w())).toMatchObject([{ name: 'Hook' }]);
    expect(now()!.pts.map((p) => p.map(Math.round))).toEqual([[1000, 0], [1000, 300]]);

    run(moveDrafting([placed], 0, 50));
    expect(now()).toMatchObject({ x: 1000, y: 50, piece });
    run(explodePiece([placed], { copy: true }));
    // With `copy` the placed piece stays, and its line is added at the same place but not turned,
    // along x from 1000 to 1300.
    expect(readDrafting(w()).at(-1)!.pts).toEqual([[1000, 50], [1300, 50]]);
    run(explodePiece([placed]));
    expect(now()).toBeUndefined();
    // Without `copy` the placed piece goes, and the line stays turned as it was seen, from 50 up
    // to 350.
    expect(readDrafting(w()).at(-1)!.pts.map((p) => p.map(Math.round))).toEqual([[1000, 50], [1000, 350]]);
  });
});
