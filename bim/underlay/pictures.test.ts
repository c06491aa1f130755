/*
 * Checks pictures from plain arithmetic up to a saved model: where pixels land in a plan, how
 * image bytes are coded and recognised, and how a picture lives in a file. The placing tests and
 * the model test start from the same picture, of 2000 by 1000 mm about the origin. In the model
 * test the order counts, since each step works on what the one before left.
 */
import { describe, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { copyIn } from '../edit/transform/copies';
import { op } from '../write/operation';
import { savedText } from '../write/sample-model';
import { addPicture, changePicture, makePicture, matrix, movePictureIn, pictureData, readPictures, removePictures, scaleByPoints, sniff, type Picture } from './pictures';
import { fromBase64, toBase64 } from './prepare';

const plan = makePicture({ w: 1000, h: 500, mmPerPx: 2 });
const at = ([a, b, c, d, e, f]: ReturnType<typeof matrix>, u: number, v: number): Point => [a * u + c * v + e, b * u + d * v + f];

describe('where a picture lies', () => {
  test('records are made fit', () => {
    expect(makePicture({})).toMatchObject({ name: 'picture', mime: 'image/png', w: 1, h: 1, mmPerPx: 20_000, opacity: 1 });
    // Angles wrap into one turn: -90 becomes 270, and 720.5 loses two turns.
    expect([-90, 720.5].map((angle) => makePicture({ angle }).angle)).toEqual([270, 0.5]);
    expect([5, -1].map((opacity) => makePicture({ opacity }).opacity)).toEqual([1, 0.05]);
  });
  test('pixels run from the upper left corner', () => {
    expect([at(matrix(plan), 0, 0), at(matrix(plan), 1000, 500)]).toEqual([[-1000, 500], [1000, -500]]);
    // The middle of the right edge lies 1000 mm right of the centre, and a quarter turn
    // anticlockwise puts it 1000 mm above.
    expect(at(matrix({ ...plan, angle: 90 }), 1000, 250)).toEqual([0, 1000]);
  });
  test('a known length scales it about the first point', () => {
    // 500 mm are declared to be 1000, so the scale doubles from 2 to 4. The centre was 1000 mm
    // right of the fixed point and is now 2000, which gives x = 1000.
    const patch = scaleByPoints(plan, [-1000, 0], [-500, 0], 1000);
    expect(patch).toEqual({ mmPerPx: 4, x: 1000, y: 0, scaled: true });
    expect(at(matrix({ ...plan, ...patch }), 0, 250)).toEqual([-1000, 0]);
    expect(() => scaleByPoints({ ...plan, locked: true }, [0, 0], [1, 0], 5)).toThrow();
  });
});

test('bytes go through text and back, however it is written', () => {
  // 70,001 leaves a remainder of two when divided by three, so the last group needs padding.
  const bytes = Uint8Array.from({ length: 70_001 }, (_, i) => (i * 7) % 256);
  expect(fromBase64(toBase64(bytes))).toEqual(bytes);
  expect([fromBase64('TW Fu\n'), fromBase64('TWE='), fromBase64('TWE')].map((each) => String.fromCharCode(...each))).toEqual(['Man', 'Ma', 'Ma']);
});

test('only pictures that can be shown are taken', () => {
  const png = Uint8Array.from([0x89, 0x50, 0x4e, 0x47, 13, 10, 26, 10, 0, 0, 0, 13, 73, 72, 68, 82, 0, 0, 2, 0, 0, 0, 1, 0, 8]);
  // A segment of four bytes has to be skipped before the frame header, which gives the height (1,
  // 0 = 256) ahead of the width (2, 0 = 512).
  const jpeg = Uint8Array.from([0xff, 0xd8, 0xff, 0xe0, 0, 4, 0, 0, 0xff, 0xc2, 0, 11, 8, 1, 0, 2, 0, 3, 0, 0, 0]);
  expect([sniff(png), sniff(jpeg), sniff(Uint8Array.from([0x25, 0x50, 0x44, 0x46])), sniff(new Uint8Array())]).toEqual([{ mime: 'image/png', w: 512, h: 256 }, { mime: 'image/jpeg', w: 512, h: 256 }, null, null]);
});

test.each(['IFC4', 'IFC2X3'])('pictures are kept in %s files, moved, locked and taken out without a trace', async (schema) => {
  const house = await openBuilding([0], { schema });
  const { editor, w, levels } = house;
  const before = savedText(w());
  const run = (operation: Parameters<typeof editor.modelChange>[0]) => editor.modelChange(operation, { label: 'Picture' });
  run(addPicture({ ...plan, name: 'Scan' }, 'TWFu', levels()[0].guid));
  const [picture] = readPictures(w());
  expect([picture.name, picture.storey, pictureData(w(), picture.id)]).toEqual(['Scan', levels()[0].id, 'TWFu']);
  // Builds a fresh operation at each call, so that the same move can be tried again once the
  // picture is locked.
  const move = () => op((run) => ({ id: movePictureIn(run, picture.guid, { pt: ([x, y]) => [x + 100, y], ang: (angle) => angle + 90, k: 1 }) }));
  run(move());
  run(changePicture(picture.guid, { locked: true } satisfies Partial<Picture>));
  expect(readPictures(w())[0]).toMatchObject({ x: 100, angle: 90, locked: true });
  expect(() => run(move())).toThrow();
  // a copy keeps its picture when the first one goes
  run(op((run) => ({ id: null, ids: [...copyIn(run, [picture.id]).values()] })));
  // The lock refuses moves but not removal: this picture is still locked here.
  run(removePictures([picture.guid]));
  const [copy] = readPictures(w());
  expect(pictureData(w(), copy.id)).toBe('TWFu');
  run(removePictures([copy.guid]));
  expect(savedText(w())).not.toContain('TWFu');
  // The condition does the work, undoing until nothing is left to undo.
  while (editor.undo());
  expect(savedText(w())).toBe(before);
});
