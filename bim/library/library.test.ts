/*
 * Checks the built-in furniture and what happens to it in a model. Every size of every model is
 * built and measured, then a few items are set against the walls of a plain room. After that,
 * items are placed, changed and swapped in a sample building through its editor, and all of it is
 * undone. The last tests compare descriptions of items, once with one read back from an IFC2X3
 * file.
 */
import { describe, expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import { HOUSE, openIfc, savedText } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { isClosed } from '../write/item-frames';
import { bodyBox, cleanItem, validateItem } from '../write/library-item';
import { MODELS, colourOf, itemOf } from './furniture';
import { compareSides, describeItem, describePlaced } from './swap-check';
import { againstWall, changePlaced, facesOf, hangingHeight, placeItem, sidesOf, swapItem } from './placed';

const model = (key: string) => MODELS.find((each) => each.key === key)!;
/**
 * The size is an index into the model's sizes, not a measure.
 */
const item = (key: string, size = 0) => itemOf(model(key), model(key).sizes[size]);

test('everything in the library is a sound item of its size, with its back on y = 0', () => {
  for (const each of MODELS) {
    // The key goes along as the message of most checks, so a failure tells which model it was.
    for (const [width, depth, height] of each.sizes) {
      const made = itemOf(each, [width, depth, height]);
      expect(validateItem(made, { partial: true }).errors, each.key).toEqual([]);
      expect(cleanItem(made).body, each.key).not.toBeNull();
      if (made.body?.type !== 'mesh') throw new Error('no mesh');
      expect(isClosed(made.body.indices), each.key).toBe(true);
      const box = bodyBox(made.body)!;
      // The width may be off by less than 60 mm; depth below has a margin of 1 mm.
      expect(Math.abs(box.w - width), `${each.key} width`).toBeLessThan(60);
      // Items reach from their back at y = 0 towards negative y.
      expect(box.y, each.key).toBeGreaterThanOrEqual(-depth - 1);
      expect(box.y + box.d, each.key).toBeLessThanOrEqual(1);
    }
  }
});

describe('standing against walls', () => {
  // a room of 4 by 3 m as its walls' outlines have it
  const walls = facesOf([
    [[0, -200], [4000, -200], [4000, 0], [0, 0]],
    [[-200, -200], [0, -200], [0, 3000], [-200, 3000]],
  ]);
  const wardrobe = item('wardrobe'); // 1000 wide

  test('an item turns its back to the wall near it', () => {
    // The pointer is 250 mm from the wall line y = 0. Unturned, the item would lie at negative y,
    // inside the wall; 180 degrees bring it into the room.
    expect(againstWall([2000, 250], wardrobe, walls)).toEqual({ p: [2000, 0], turn: 180 });
    expect(againstWall([2000, 1500], wardrobe, walls)).toBeNull();
  });
  test('it closes a small gap to the wall or the item beside it', () => {
    // Half of 1000 is 500, so at x = 560 the side is 60 mm from the wall at x = 0, and the item
    // moves to 500.
    const corner = againstWall([560, 100], wardrobe, walls)!;
    expect(corner.p[0]).toBeCloseTo(500);
    // This neighbour covers x from 0 to 1000. At 1460 the new item would begin at 960 and is moved
    // to 1500; at 1800 it begins at 1300, too far off to be pulled.
    const beside = sidesOf({ x: 500, y: 0, rot: 180 }, 1000, 600);
    expect(againstWall([1460, 100], wardrobe, walls, beside)!.p[0]).toBeCloseTo(1500);
    expect(againstWall([1800, 100], wardrobe, walls, beside)!.p[0]).toBeCloseTo(1800);
  });
  test('what hangs has its top at the ceiling, and stands where it is too tall', () => {
    // 2310 leaves 90 mm below the ceiling for the lamp.
    expect(hangingHeight(item('ceilinglamp'), 2400)).toBe(2310);
    expect(hangingHeight(item('wardrobe'), 2000)).toBe(0);
  });
});

test('an item is placed, numbered, listed and swapped, and undone to the same bytes', async () => {
  const house = await openBuilding([0, 3000]);
  const { editor, w: writer } = house;
  const storey = house.levels()[0].guid;
  // Taken before the first change, to be compared with the text after the last undo.
  const before = savedText(writer());
  const held = (key: string) => ({ item: item(key), meta: { library: 'orvane-generic' }, colour: colourOf(model(key)) });
  const at = { storey, x: 1000, y: 2000, z: 0, rot: 90 };
  const commit = (operation: Parameters<typeof editor.modelChange>[0]) => editor.modelChange(operation, { label: 'Item', verb: 'placed' });
  commit(placeItem(held('sofa'), at));
  commit(placeItem(held('sofa'), { ...at, x: 4000 }));
  const [first, second] = writer().placements();
  expect([first, second].map(({ name, itemNumber, x, y, rot }) => [name, itemNumber, x, y, rot])).toEqual([['Sofa', '1', 1000, 2000, 90], ['Sofa', '2', 4000, 2000, 90]]);
  commit(changePlaced(second.guid, { itemNumber: '7', quantity: 2, notes: 'blue' }));
  // The swap keeps the guid, the place and what was entered by hand; the name becomes that of the
  // new item.
  commit(swapItem(second.guid, held('bed'), 'Sofa'));
  expect(writer().placements()[1]).toMatchObject({ name: 'Bed', guid: second.guid, itemNumber: '7', quantity: 2, notes: 'blue', x: 4000 });
  // The next number follows the 7 that was entered, not the count of two items.
  expect(writer().nextItemNumber()).toBe('8');
  // The loop needs no body: it ends when undo has nothing left to take back.
  while (editor.undo());
  expect(savedText(writer())).toBe(before);
});

test('what differs between two things is told, and a chair never takes the place of a door', () => {
  const [sofa, basin] = [describeItem(item('sofa')), describeItem(item('washbasin'))];
  // The two sofas differ in width alone, so there must be exactly one entry.
  expect(compareSides(sofa, describeItem(item('sofa', 1)))).toEqual([{ level: 'note', what: 'size', name: 'w', from: 1600, to: 2200 }]);
  // A service that one side lacks is told with an empty text on that side.
  expect(compareSides(sofa, { ...sofa, elec: { volts: '230' } })).toMatchObject([{ what: 'service', name: 'volts', from: '', to: '230' }]);
  expect(compareSides(sofa, basin)[0]).toMatchObject({ level: 'note', what: 'class', from: 'IfcFurniture', to: 'IfcSanitaryTerminal' });
  // A different class is a note between furniture and a washbasin, but stops the swap where a door
  // is concerned.
  expect(compareSides({ ...sofa, cls: 'IfcDoor' }, sofa)[0].level).toBe('stop');
});

test('furniture in an IFC2X3 file differs from other furniture in its size alone', async () => {
  // Trailing empty values are cut from the sample text before it is opened under the older schema.
  const { api, mid } = await openIfc(HOUSE.replace("'Brick',$,$", "'Brick'").replace('(#36,$)', '(#36)'), 'IFC2X3');
  const w = new ModelWriter(null, api, mid);
  const { id } = w.place(item('sofa'), { storey: 12, x: 0, y: 0 });
  // Size 0 was placed and is compared with size 1, so a size is the one difference expected.
  expect(compareSides(describePlaced(w, id), describeItem(item('sofa', 1))).map(({ what }) => what)).toEqual(['size']);
});
