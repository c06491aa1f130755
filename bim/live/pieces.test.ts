/*
 * Sends a model through a live session while its host keeps editing, then feeds the unpacking side
 * a piece that holds too much.
 */
import { expect, test } from 'vitest';
import { HOUSE, ifcText } from '../write/sample-model';
import { linesOf, liveRoom } from './live-room';
import { Arriving, inPieces, packHere, PIECE } from './pieces';

test('a model of several pieces arrives whole, with what was done meanwhile', async () => {
  const points = Array.from({ length: 150_000 }, (_, i) => `#${i + 1000}=IFCCARTESIANPOINT((${i}.,${i * 7}.));\n`).join('');
  const bytes = new TextEncoder().encode(ifcText(HOUSE + points, 'IFC4'));
  expect(bytes.length).toBeGreaterThan(2 * PIECE);
  const room = await liveRoom(undefined, bytes);
  const coming = room.join('Ben');
  // Edits go on until Ben has joined, so his copy must combine the pieces with changes made after
  // they were cut.
  const steps = setInterval(() => room.host.editor.setAttribute(30, 'Name', `${Math.random()}`), 2);
  const ben = await coming;
  clearInterval(steps);
  await room.settled();
  expect(linesOf(ben.editor)).toEqual(linesOf(room.host.editor));
  room.close();
});

test('a piece that holds more than it should is refused', async () => {
  const bytes = new Uint8Array(PIECE + 100_000).fill(7);
  const { size, enc, pieces } = inPieces(bytes);
  const arriving = new Arriving(size, enc);
  arriving.add(await pieces[0]());
  // The second piece may unpack to 100,000 bytes, but this one holds all 2,197,152. `add` doesn't
  // throw; the failure surfaces in `whole`.
  arriving.add(await packHere({ way: 'deflate', bytes, most: Infinity }));
  await expect(arriving.whole()).rejects.toThrow('too large');
});
