/*
 * Checks how a drawing model becomes batches of lines, fills and texts, and checks the helpers for
 * colours, curves, viewports and writing on their own. Most tests hand a few partial entities to
 * `draw`, which wraps them in a model space block, compiles the model and returns its first space
 * with the notes. `lines` and `texts` then flatten the batches, so that the expected values are
 * plain coordinates. Tests that need layouts or a sort table call `compileDrawing` themselves.
 */
import { describe, expect, test } from 'vitest';
import type { Entity } from '../../formats/dwg/entities';
import { type Block, newModel } from '../../formats/dwg/model';
import { compileDrawing } from './compile';
import type { Space } from './compiled';
import { aciColor, mix, readable } from './colours';
import { arcPoints, bulgePolyline } from './curves';
import { vpMatrix } from './drawing-view';
import { applyX, applyY } from './affine';
import { frameRound, mtextLines, plainText } from './writing';

/**
 * The entity's own fields are spread last, so they win over the empty handle and layer 0. The
 * record equals the name unless a test replaces it.
 */
const block = (name: string, entities: Partial<Entity>[]): Block => ({
  name,
  handle: '',
  record: name,
  base: { x: 0, y: 0, z: 0 },
  flags: 0,
  xrefPath: '',
  description: '',
  entities: entities.map((entity) => ({ handle: '', layer: '0', ...entity }) as Entity),
});
/**
 * The entities become the model space, whose compiled form is `spaces[0]`; further blocks are
 * there only to be referred to.
 */
function draw(entities: Partial<Entity>[], ...blocks: Block[]): { space: Space; notes: string[]; prims: number } {
  const { spaces, notes, prims } = compileDrawing({ ...newModel(), blocks: [block('*MODEL_SPACE', entities), ...blocks] });
  return { space: spaces[0], notes, prims };
}
/**
 * Each line is a flat list x, y, x, y, so its length is twice its number of points.
 */
const lines = ({ batches }: Space) => batches.flatMap((batch) => batch.lines);
const texts = ({ batches }: Space) => batches.flatMap((batch) => batch.texts);
const at = (x: number, y: number, z = 0) => ({ x, y, z });

describe('entities', () => {
  // The corners come in as (0,0), (1,0), (0,1), (1,1). Joined in that order they would cross like
  // a bow tie; with the last two swapped they go round the square.
  test('a solid is filled with its corners in the order 1, 2, 4, 3', () => {
    const { space } = draw([{ type: 'SOLID', points: [at(0, 0), at(1, 0), at(0, 1), at(1, 1)], elevation: 0 }]);
    expect(space.batches[0].fills[0].rings).toEqual([[0, 0, 1, 0, 1, 1, 0, 1]]);
  });

  // Corners count from 1, and a 0 leaves the face a triangle. Two triangles have 6 edges and share
  // the one from 1 to 3, which leaves 5. In the second mesh, -2 hides the edge that starts at
  // corner 2, so 2 of 3 remain.
  test('faces that share an edge draw it once, and a negative corner hides the edge behind it', () => {
    const vertices = [at(0, 0), at(1, 0), at(1, 1), at(0, 1)].map((point) => ({ ...point, flags: 0 }));
    const mesh = (faces: [number, number, number, number][]) => lines(draw([{ type: 'POLYLINE_PFACE', vertices, faces } as Partial<Entity>]).space).length;
    expect(mesh([[1, 2, 3, 0], [1, 3, 4, 0]])).toBe(5);
    expect(mesh([[1, -2, 3, 0]])).toBe(2);
  });

  // Twelve points make 3 rows of 4. A row comes back to its first point and so has 5, while a
  // column stays open with 3. Eleven points are one too few, so a note takes the place of the
  // whole mesh.
  test('a mesh is drawn row by row and column by column, or not at all when it lacks points', () => {
    const mesh = (count: number) => draw([{ type: 'POLYLINE_MESH', m: 3, n: 4, flags: 48, vertices: Array.from({ length: count }, (_, i) => ({ ...at(i % 4, i >> 2), flags: 0 })) } as Partial<Entity>]);
    expect(lines(mesh(12).space).map((line) => line.length / 2)).toEqual([5, 5, 5, 3, 3, 3, 3]);
    expect(mesh(11)).toMatchObject({ notes: ['POLYLINE_MESH (damaged)'], prims: 0 });
  });

  test('a picture without a file is skipped', () => {
    const { space, notes } = draw([{ type: 'IMAGE', def: '5', insert: at(0, 0), u: at(1, 0), v: at(0, 1), size: at(10, 10) } as Partial<Entity>]);
    expect(notes).toEqual(['IMAGE (no picture file named)']);
    // Bounds that nothing has widened still start at Infinity.
    expect(space.bounds.minX).toBe(Infinity);
  });

  // The reference finds `Door` although it says `DOOR`. The end (1, 0) is doubled to (2, 0),
  // turned to (0, 2) and moved to (5, 2). The inner reference to the same block is cut off with a
  // single note.
  test('a block that holds itself ends, and its layer 0 takes the layer of the reference', () => {
    const own = block('Door', [{ type: 'LINE', start: at(0, 0), end: at(1, 0) }, { type: 'INSERT', block: 'Door', insert: at(0, 0), scale: at(1, 1, 1), rotation: 0, attribs: [] }]);
    const { space, notes } = draw([{ type: 'INSERT', layer: 'Doors', block: 'DOOR', insert: at(5, 0), scale: at(2, 2, 1), rotation: Math.PI / 2, attribs: [] }], own);
    // Rounding removes the tiny remainder that the cosine of a quarter turn leaves.
    expect(lines(space)[0].map((value) => Math.round(value * 1e9) / 1e9)).toEqual([5, 0, 5, 2]);
    expect(space.batches[0].layer).toBe('Doors');
    expect(notes).toHaveLength(1);
  });

  // Both blocks are named `*U`, so only the record can tell them apart: `B2` has to lead to the
  // point at x = 2.
  test('two references to anonymous blocks of one name draw their own', () => {
    const [a, b] = [block('*U', [{ type: 'POINT', position: at(1, 0) }]), { ...block('*U', [{ type: 'POINT', position: at(2, 0) }]), record: 'B2' }];
    const place = (record: string): Partial<Entity> => ({ type: 'INSERT', block: '*U', blockRecord: record, insert: at(0, 0), scale: at(1, 1, 1), rotation: 0, attribs: [] });
    expect(lines(draw([place('*U'), place('B2')], a, b).space).map(([x]) => x)).toEqual([1, 2]);
  });
});

describe('looks', () => {
  // The 45 degree leader gets a level piece of 0.18 before its last point, from 9.82 to 10. The
  // second one rises only 1 in 10 and goes straight there.
  test('a steep leader ends level, before its text', () => {
    const leader = { type: 'LEADER', vertices: [at(0, 0), at(10, 10)], annotType: 0, pathType: 0, xDirection: at(1, 0), hookLineOnX: false, arrowhead: false } as Partial<Entity>;
    expect(lines(draw([leader]).space)).toEqual([[0, 0, 9.82, 10, 10, 10]]);
    expect(lines(draw([{ ...leader, vertices: [at(0, 9), at(10, 10)] } as Partial<Entity>]).space)).toEqual([[0, 9, 10, 10]]);
  });

  // Halfway between red and blue, both channels are 127.5, which rounds to 128, or 80 in hex.
  test('a gradient is filled in the colour between its ends, not in that of its outline', () => {
    const colors = [{ value: 0, color: { rgb: 0xff0000 } }, { value: 1, color: { rgb: 0x0000ff } }];
    const ring = { flags: 1, polyline: { vertices: [at(0, 0), at(1, 0), at(1, 1)], closed: true } };
    expect(draw([{ type: 'HATCH', solid: true, gradient: { colors }, loops: [ring] } as unknown as Partial<Entity>]).space.batches[0].color).toBe('#800080');
  });
});

describe('what covers what', () => {
  const cover = { type: 'WIPEOUT', insert: at(0, 0), u: at(1, 0), v: at(0, 1), size: at(1, 1), clip: [at(-0.5, -0.5), at(0.5, 0.5)], clipType: 1 } as Partial<Entity>;
  // Lists what is painted in batch order: a batch in the ground colour counts as a cover, any
  // other gives the first x of each of its lines, both after their stage.
  const painted = ({ batches }: Space) => batches.flatMap(({ stage, color, lines: own }) => (color === 'ground' ? [`${stage} cover`] : own.map(([x]) => `${stage} ${x}`)));

  // Without a table the line comes first and the cover hides it. The table gives the cover the
  // sort handle 9, which comes before the line's own handle A, so the cover is painted first and
  // the line after it.
  test('a cover that was sent to the back leaves the lines of its block in sight', () => {
    const own = block('*MODEL_SPACE', [{ type: 'LINE', handle: 'A', start: at(1, 0), end: at(2, 0) }, { ...cover, handle: '1C' }]);
    const order = { type: 'SORTENTSTABLE', handle: '9', ownerBlock: '*MODEL_SPACE', entities: ['1C'], sortHandles: ['9'] } as unknown as ReturnType<typeof newModel>['objects'][0];
    const drawn = (objects: (typeof order)[]) => painted(compileDrawing({ ...newModel(), blocks: [own], objects }).spaces[0]);
    expect(drawn([])).toEqual(['0 1', '1 cover']);
    expect(drawn([order])).toEqual(['1 cover', '1 1']);
  });

  // A scale of 1.5 at height 10 leaves a margin of 0.5 × 10 = 5, so the mask's first corner is
  // (-5, 5), up and left of the insertion point. The line comes in an earlier stage and the text
  // itself is kept.
  test('a text with a mask covers the lines behind it', () => {
    const text = { type: 'MTEXT', insert: at(0, 0), height: 10, attach: 1, value: 'A', background: { flags: 1, scale: 1.5, transparency: 0 } } as Partial<Entity>;
    const { space } = draw([{ type: 'LINE', start: at(-9, -5), end: at(99, -5) }, text]);
    expect(painted(space)).toEqual(['0 -9', '1 cover']);
    expect(space.batches[1].fills[0].rings[0].slice(0, 2)).toEqual([-5, 5]);
    expect(texts(space)).toHaveLength(1);
  });
});

describe('texts', () => {
  // The insertion point (1, 1) and the alignment point (9, 9) differ, so a result shows which of
  // them was used.
  const text = (fields: object): Partial<Entity> => ({ type: 'TEXT', value: 'AB', height: 2, insert: at(1, 1), align: at(9, 9), elevation: 0, rotation: 0, hAlign: 0, vAlign: 0, ...fields }) as Partial<Entity>;

  // Expected are x, y and the horizontal and vertical anchor. An alignment point at (0, 0) counts
  // as none, so the centred text falls back to its insertion point; a fitted text starts there
  // too.
  test.each([
    ['left', { hAlign: 0 }, [1, 1, 0, 0]],
    ['in the middle', { hAlign: 4 }, [9, 9, 1, 2]],
    ['centred without an alignment point', { hAlign: 1, align: at(0, 0) }, [1, 1, 1, 0]],
    ['fitted between two points', { hAlign: 5 }, [1, 1, 0, 0]],
  ])('%s', (_, fields, expected) => {
    const [{ x, y, ha, va }] = texts(draw([text(fields)]).space);
    expect([x, y, ha, va]).toEqual(expected);
  });

  // The scale of -1 takes the anchor from x = 1 to x = -1. A text that already runs backward is
  // mirrored twice, which cancels out. The cosine is compared because it is 1 for any number of
  // full turns.
  test('under a mirrored reference a text runs the other way from its anchor', () => {
    const mirrored: Partial<Entity> = { type: 'INSERT', block: 'B', insert: at(0, 0), scale: at(-1, 1, 1), rotation: 0, attribs: [] };
    const [plain, backward] = [text({}), text({ generation: 2 })].map((each) => texts(draw([mirrored], block('B', [each])).space)[0]);
    expect([plain.x, plain.mirror, Math.cos(plain.rot)]).toEqual([-1, true, 1]); // flipped about the anchor, upright
    expect(backward.mirror).toBe(false);
  });

  // Lines of height 2 stand 2 × 1.667 = 3.334 apart. The last is at 10, so the others are stacked
  // upwards from it at 13.334 and 16.668.
  test('a paragraph at its bottom left has its last line on the insertion point', () => {
    const placed = texts(draw([{ type: 'MTEXT', value: 'a\\Pb\\Pc', height: 2, width: 0, attach: 7, insert: at(0, 10) }]).space);
    expect(placed.map(({ y }) => y)).toEqual([16.668, 13.334, 10]);
  });

  // Codes for font and height vanish together with their braces, but a stacked fraction keeps its
  // text, and a doubled backslash stays as one. In plain text `%%u` only switches underlining, so
  // it leaves nothing behind.
  test('format codes are taken out', () => {
    expect(mtextLines('{\\fArial|b1;\\H2.5x;Wall} \\S1/2; 50\\~%\\PA\\\\B')).toEqual(['Wall 1/2 50\u00a0%', 'A\\B']);
    expect(plainText('%%u45%%d%%u %%c10 \\U+00B2')).toBe('45° ⌀10 ²');
  });
});

describe('curves', () => {
  // The smallest x near -1 proves that the circle passes its far side; an empty arc would stay at
  // 1. The clockwise quarter from the top to the right keeps both coordinates at 0 or above, where
  // the long way would reach -1.
  test('equal angles are a whole circle, and a clockwise arc takes the short way there', () => {
    const circle = arcPoints(0, 0, 1, 0, 0);
    expect(circle.at(-2)).toBeCloseTo(1);
    expect(Math.min(...circle.filter((_, i) => !(i % 2)))).toBeCloseTo(-1);
    expect(Math.min(...arcPoints(0, 0, 1, Math.PI / 2, 0, false))).toBeGreaterThan(-1e-9);
  });

  // From (0, 0) to (2, 0) the half circle has radius 1 and dips to y = -1. The second shape is a
  // closed square without bulges: 4 corners and the first again make 5 points, or 10 numbers.
  test('a bulge of 1 is a half circle to the right of the way', () => {
    const points = bulgePolyline([{ x: 0, y: 0, bulge: 1 }, { x: 2, y: 0 }], false);
    expect(Math.min(...points.filter((_, i) => i % 2))).toBeCloseTo(-1);
    expect(bulgePolyline([0, 1, 2, 3].map((i) => ({ x: Number(i === 1 || i === 2), y: i >> 1 })), true)).toHaveLength(10);
  });
});

// Index 12 is the second brightness step of hue 0: 0.8 × 255 = 204, or cc. Yellow is darkened to
// 0.55 × 255 = 140, or 8c. The grey has a luminance of about 0.22, above the limit of 0.12, and
// stays.
test('colours follow the index, and pale ones are darkened on a light background', () => {
  expect([7, 255, 0, 250, 1, 12].map(aciColor)).toEqual(['ink', 'ink', 'ink', '#333333', '#ff0000', '#cc0000']);
  expect([readable('#ffff00', false), readable('#000080', true), readable('#808080', true)]).toEqual(['#8c8c00', '#7373b9', '#808080']);
  expect(mix('#000000', '#ffffff', 0.5)).toBe('#808080');
});

// A height of 20 on paper shows 10 of the model, so the scale is 2. One step to the right in the
// model becomes 2 upwards after the quarter turn, from (100, 50) to (100, 52).
test('a viewport shows its model point in its middle, turned and scaled', () => {
  const m = vpMatrix({ cx: 100, cy: 50, w: 40, h: 20, viewHeight: 10, twist: Math.PI / 2, vx: 3, vy: 4, hidden: new Set() });
  expect([applyX(m, 3, 4), applyY(m, 3, 4)].map(Math.round)).toEqual([100, 50]);
  expect([applyX(m, 4, 4), applyY(m, 4, 4)].map(Math.round)).toEqual([100, 52]);
});

// The paper is measured in drawing units: 420 × 25 = 10 500, and 420 / 0.02 = 21 000. In the third
// case the listed factor wins over the 1 : 1 that is given beside it.
test.each([
  ['at 1 : 1', {}, 420],
  ['at a scale of the person', { realWorldUnits: 1, drawingUnits: 25 }, 10_500],
  ['at a scale of the list', { flags: 16, scaleFactor: 0.02, realWorldUnits: 1, drawingUnits: 1 }, 21_000],
  ['in inches', { paperUnits: 0 }, 420 / 25.4],
])('a sheet plotted %s has the paper that its drawing fills', (_, plot, width) => {
  const sheet = { name: '*Paper_Space', handle: '', record: '1F', base: at(0, 0), flags: 0, xrefPath: '', description: '', entities: [] };
  const layouts = [{ handle: '2F', name: 'A3', tabOrder: 1, blockRecord: '1F', plot: { paperWidth: 420, paperHeight: 297, paperUnits: 1, ...plot } }];
  const { paper } = compileDrawing({ ...newModel(), blocks: [sheet], layouts }).spaces[1];
  expect(paper!.maxX - paper!.minX).toBeCloseTo(width);
});

// The stray end must not widen the bounds. Its start (1, 1) lies inside the first line's box, so
// the test leaves open whether that point counts.
test('a damaged point far outside leaves the drawing its size', () => {
  const { space } = draw([{ type: 'LINE', start: at(0, 0), end: at(8, 5) }, { type: 'LINE', start: at(1, 1), end: at(1e200, -1e15) }]);
  expect(space.bounds).toEqual({ minX: 0, minY: 0, maxX: 8, maxY: 5 });
});

// The text hangs from its top right corner at (0, 0), so a distance of 2 puts the frame's corner
// at (2, 2). The widths may differ by almost 2, the heights by less than 0.5.
test('a frame stands round its text at a distance', () => {
  const corners = frameRound({ value: 'MULTILEADER\\PTEST\\P123', height: 4, attach: 3 }, 2);
  // as another program drew it
  for (const [i, [x, y]] of [[-40.6, 2], [2, 2], [2, -19.5], [-40.6, -19.5]].entries()) {
    expect(Math.abs(corners[i][0] - x)).toBeLessThan(2);
    expect(Math.abs(corners[i][1] - y)).toBeLessThan(0.5);
  }
});
