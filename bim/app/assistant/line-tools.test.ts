/*
 * Builds three walls and a beam on a sample site, trims and aligns them through the tools, and
 * compares the resulting ends in mm. The calls share one model, so the order matters: each
 * expectation starts from the ends that the calls before it left.
 */
import { expect, test } from 'vitest';
import { lineTools } from './line-tools';
import { placingTools } from './placing-tools';
import { toolSite, type Answer } from './sample-tools';

test('walls and beams are brought to an edge and onto a line', async () => {
  const { call, steps } = await toolSite(placingTools, lineTools);
  const wall = async (a: number[], b: number[]) => ((await call('walls_add', { points: [a, b], type: 'generic-200' })).walls as string[])[0];
  const [edge, short, long] = [await wall([0, 0], [0, 9000]), await wall([3000, 1000], [7000, 1000]), await wall([-1000, 5000], [7000, 5000])];
  const { beams: [beam] } = (await call('beams_add', { segments: [{ a: [500, 8000], b: [4000, 8000] }] })) as { beams: string[] };
  const ends = async () => Object.fromEntries(((await call('line_elements_list')).elements as Answer[]).map((el) => [el.guid, [el.a, el.b]]));

  expect(await call('elements_trim', { guids: [short, long, beam], to: edge })).toMatchObject({ changed: 3 });
  expect(await ends()).toMatchObject({ [short]: [[0, 1000], [7000, 1000]], [long]: [[0, 5000], [7000, 5000]], [beam]: [[0, 8000], [4000, 8000]] });
  expect(await call('elements_trim', { guids: [short], to: edge })).toMatchObject({ changed: 0 });
  // The line x = 4000 cuts the wall from 0 to 7000. Without keep the longer part, 0 to 4000, would
  // stay; the point at x = 6000 keeps the other.
  expect(await call('elements_trim', { guids: [long], line: [[4000, 0], [4000, 1]], keep: [6000, 5000] })).toMatchObject({ changed: 1 });
  expect((await ends())[long]).toEqual([[4000, 5000], [7000, 5000]]);
  expect((await call('elements_trim', { guids: [short], to: beam })).refused).toMatch(/Nothing changed\.$/);

  // the left face of one on the line of the other
  expect(await call('elements_align', { guids: [short], line: [[0, 2000], [9000, 2000]], face: 'left' })).toMatchObject({ changed: 1 });
  // The wall is 200 thick, so its left face lies on y = 2000 when its middle line is at 1900.
  expect((await ends())[short]).toEqual([[0, 1900], [7000, 1900]]);
  expect((await call('elements_align', { guids: [short], to: edge })).refused).toContain('is not parallel to it. Nothing changed.');
  expect((await call('elements_align', { guids: ['x'], to: edge })).refused).toContain('line_elements_list');
  // The first four steps placed the elements. Refused calls and the trim with changed: 0 add none.
  expect(steps().slice(4)).toEqual(['trim 3 elements', 'trim 1 element', 'align 1 element']);
});
