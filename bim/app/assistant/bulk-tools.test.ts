/*
 * Runs elements_change against one small project of four walls, a window, a door, two columns and
 * a beam, set up through the placing tools. The calls share that model, so each starts from what
 * the earlier ones left, and their order matters. Answers are compared with what the readers find
 * in the model. At the end, the names of the steps show which calls wrote something.
 */
import { expect, test } from 'vitest';
import { readMaterials } from '../../model/project/materials';
import { readBeams } from '../../structure/beams';
import { readColumns } from '../../structure/columns';
import { readOpenings } from '../../walls/openings/opening-records';
import { readWalls } from '../../walls/wall-model';
import { bulkTools } from './bulk-tools';
import { placingTools } from './placing-tools';
import { toolSite } from './sample-tools';

test('many elements change alike in one step, and what can’t is named', async () => {
  const { call, steps, w } = await toolSite(placingTools, bulkTools);
  const { walls } = (await call('walls_add', { points: [[0, 0], [8000, 0], [8000, 6000], [0, 6000]], closed: true })) as { walls: string[] };
  const { window } = await call('opening_add', { wall: walls[0], kind: 'window', offset: 1000 });
  const { door } = await call('opening_add', { wall: walls[1], kind: 'door', offset: 1000 });
  const { columns } = (await call('columns_add', { points: [[2000, 2000], [4000, 2000]] })) as { columns: string[] };
  const { beams } = (await call('beams_add', { segments: [{ a: [2000, 2000], b: [4000, 2000] }] })) as { beams: string[] };
  const before = steps().length;

  // Six different elements remain once the second window is dropped. The door takes the width and
  // silently goes without the sill, so it still counts as changed. The wall has neither width nor
  // sill to set and is skipped.
  expect(await call('elements_change', { guids: [window, door, columns[0], beams[0], walls[0], 'x', window], width: 950, sill: 1000 })).toMatchObject({
    changed: 4, skipped: [{ guid: walls[0], why: 'Of this wall, height can be set.' }, { guid: 'x', why: 'No element with GlobalId x.' }],
  });
  expect(readOpenings(w()).map(({ kind, width, sill }) => [kind, width, sill])).toEqual([['window', 950, 1000], ['door', 950, 0]]);
  expect([readColumns(w())[0].width, readBeams(w())[0].width]).toEqual([950, 950]);
  // The width is already 950, so there is no operation to run, no step and no undo in the answer.
  expect(await call('elements_change', { guids: [window], width: 950 })).toEqual({ changed: 0, same: 1, skipped: [] });

  // one that does not fit leaves the other
  expect(await call('elements_change', { guids: [window, door], width: 6500 })).toMatchObject({ changed: 1, skipped: [{ guid: door, why: expect.any(String) }] });
  expect(readOpenings(w()).map(({ width }) => width)).toEqual([6500, 950]);

  // The column is counted and skipped at once: the type is not for it, but the height is.
  expect(await call('elements_change', { guids: [...walls, columns[0]], type: 'concrete-200', height: 2500 })).toMatchObject({ changed: 5, skipped: [{ guid: columns[0], why: 'It is no wall, door or window.' }] });
  expect(new Set(readWalls(w()).map(({ typeKey, height }) => `${typeKey} ${height}`))).toEqual(new Set(['concrete-200 2500']));
  expect(await call('elements_change', { guids: columns, level: 'level 1', keep: 'offset' })).toMatchObject({ changed: 2 });
  const [material] = readMaterials(w());
  expect(await call('elements_change', { guids: [columns[0], walls[0]], material: material.name })).toMatchObject({ changed: 1, skipped: [{ guid: walls[0], why: 'It is made of layers: give type.' }] });
  expect((await call('elements_change', { guids: columns })).refused).toContain('Say what changes');
  expect((await call('elements_change', { guids: columns, level: 'Attic' })).refused).toContain('No level "Attic"');
  // Five steps for eight calls: the call that changed nothing and the two refused ones add none.
  // The numbers count the elements asked for, not those changed, hence 6 where 4 changed.
  expect(steps().slice(before)).toEqual(['change 6 elements: sizes', 'change 2 elements: sizes', 'change 5 elements: type concrete-200, sizes', 'change 2 elements: to Level 1', `change 2 elements: material ${material.name}`]);
});
