/// The kept records are the same as if the whole model were read anew after every change.

import { expect, test } from 'vitest';
import type { ModelEntry } from '../../core/state';
import { touchedBy } from '../../model/touched';
import { openBuilding } from '../../building/sample-building';
import { readOpenings } from '../openings/opening-records';
import { addWallOpening, changeOpenings, changeWallOpening, placeOpening, removeFromWalls } from '../openings/opening-ops';
import { changeWall, drawWalls } from '../wall-ops';
import { snapshotModel } from '../../building/plan/snapshot';
import { WallRecords } from './wall-records';

test('after drawing, changing, moving a door, deleting, undo and redo', async () => {
  const { editor, w, levels } = await openBuilding([0, 3000]);
  const { api } = editor;
  // With no storeys known, `load` puts any wall it finds in the second batch, whatever storey is
  // asked for first.
  const entry = { ifc: { api, mid: editor.mid }, editor, model: { storeyOf: new Map() } } as unknown as ModelEntry;
  const records = new WallRecords(entry);
  await records.load(levels()[0].id, async () => {}, () => {});
  // The default is evaluated at each call, so it means the latest edit. Undo and redo pass their
  // own change, since the last entry of the list is then another one.
  const check = (change = editor.changes.at(-1)) => {
    // True means that the records took the change in by themselves. False would ask for a full
    // `load`, which this test never does again.
    expect(records.change(touchedBy(api, editor.mid!, change!), change)).toBe(true);
    const { walls } = snapshotModel(editor);
    expect(records.all).toEqual(walls);
    expect(records.openings).toEqual(readOpenings(w(), null, walls));
  };
  // Records are sorted by line id, so an index means the same wall until one is deleted.
  const at = (i: number) => records.all[i].guid;

  const storey = levels()[0].guid;
  editor.modelChange(drawWalls({ storey, typeKey: 'generic-100', segs: [{ a: [0, 0], b: [5000, 0] }, { a: [5000, 0], b: [5000, 4000] }] }));
  check();
  editor.modelChange(placeOpening({ wall: at(0), typeKey: 'door-single', offset: 1000, width: 900, height: 2100, sill: 0 }));
  check();
  editor.modelChange(changeWall(at(0), { b: [6000, 0] }));
  check();
  const before = records.all[1];
  // The door leaves the first wall for the second, so both must be read again, though the first
  // may be found only through the openings kept for it.
  editor.modelChange(changeOpenings([records.openings[0].guid], { wall: at(1), offset: 500 }));
  check();
  editor.modelChange(changeOpenings([records.openings[0].guid], { offset: 700 }));
  check();
  expect(records.all[0].guid).not.toBe(before.guid);
  editor.modelChange(addWallOpening({ wall: at(0), offset: 3000, width: 800, height: 800, sill: 900, head: null, reveal: null, lintel: null }));
  check();
  expect(records.all[0].holes).toMatchObject([{ offset: 3000, width: 800 }]);
  editor.modelChange(changeWallOpening(records.all[0].holes![0].guid, { offset: 3500 }));
  check();
  expect(records.all[0].holes).toMatchObject([{ offset: 3500 }]);
  // The second wall goes while the door moved into it still stands there.
  editor.modelChange(removeFromWalls({ walls: [at(1)] }));
  check();
  // Each step back is checked too, down to the empty model from before the first drawing.
  while (editor.changes.length) check(editor.undo());
  expect(records.all).toEqual([]);
  while (editor.undone.length) check(editor.redo());
  // Two walls were drawn and one was deleted.
  expect(records.all).toHaveLength(1);
});
