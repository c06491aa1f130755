/// Edits of other programs' files: what is undone is as if it had never been.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { Refusal } from '../../base/refusal';
import * as IfcEngine from '../../bim/ifc/engine';
import { IfcEditor } from '../../bim/model/editor';
import { contentsOf, dangling, randomEdit } from '../../bim/model/random-edits';
import { dataFolder, hasData } from './data';

/**
 * Gives the bytes as they are on disk along with the live model. saved writes the model as it
 * stands at the moment of the call, with a fixed stamp, so that two results can be compared.
 */
async function open(name: string) {
  const bytes = new Uint8Array(readFileSync(join(dataFolder, 'models', name)));
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(bytes);
  const file = api.file(mid);
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  return { bytes, file, editor, saved: () => Buffer.from(file.save({ stamp: 'x' })) };
}

const RUNS = [
  [2000, 'ifc4/Ifc4_SampleHouse.ifc'],
  [500, 'ifc2x3/Ifc2x3_Duplex_Architecture.ifc'],
  [500, 'ifc4x3/slab-openings.ifc'],
] as const;

describe.skipIf(!hasData)('in real files', () => {
  test.each(RUNS)('%i random edits of %s go back to the same bytes, and forward to the same model', async (count, name) => {
    const { file, editor, saved } = await open(name);
    const original = saved();
    const broken = dangling(file).length;
    for (let i = 0; i < count; i++) {
      try {
        // The number of the round is the seed, so the series is the same in every run.
        editor.modelChange(randomEdit(i));
      } catch (error) {
        // Refused edits are part of the game; any other error ends the test at once.
        if (!(error instanceof Refusal)) throw error;
      }
    }
    // Fewer is allowed, because an edit may remove a line whose reference was already broken when
    // the file came.
    expect(dangling(file).length).toBeLessThanOrEqual(broken);
    const known = new Map<string, number>();
    const end = contentsOf(file, known);
    while (editor.undo());
    expect(saved().equals(original)).toBe(true);
    while (editor.redo());
    expect(contentsOf(file, known)).toEqual(end);
    // Back a second time, to show that redoing leaves a history that can be undone as well.
    while (editor.undo());
    expect(saved().equals(original)).toBe(true);
  }, 240_000);

  test('a house is renamed, cut, pasted, undone and saved as it came', async () => {
    const { bytes, file, editor, saved } = await open('ifc4/Ifc4_SampleHouse.ifc');
    const original = saved();
    const { voids, fills } = editor.elements().relations();
    const walls = file.ofType('IFCWALL', true);
    // From the wall to its openings and from each opening to what fills it; a wall without
    // openings has no entry.
    const withDoor = walls.find((id) => voids.get(id)?.some((opening) => fills.get(opening)?.some((filling) => file.type(filling) === 'IFCDOOR')));
    const other = walls.find((id) => id !== withDoor);
    if (withDoor === undefined || other === undefined) throw new Error('The house has walls, and doors in them.');

    editor.setAttribute(other, 'Name', 'Renamed');
    // Only the data lines are compared, since the header may differ in a save without a fixed
    // stamp. Latin-1 makes one character of each byte, so no byte is lost.
    const data = (text: Buffer) => text.toString('latin1').split(/\r?\n/).filter((line) => line.startsWith('#'));
    const came = data(Buffer.from(bytes));
    // Lines are compared by position, so this also shows that nothing was added, dropped or moved:
    // one line more would shift all those behind it.
    expect(data(Buffer.from(file.save())).filter((line, i) => line !== came[i])).toEqual([expect.stringContaining("'Renamed'")]);

    // Has to be taken while the wall still exists, for the paste works from it after the removal.
    const snapshot = editor.snapshot([withDoor]);
    const { removed } = editor.removeElements([withDoor]);
    expect(removed.map((id) => file.has(id))).not.toContain(true);
    const storey = snapshot.storey ?? 0;
    const { ids } = editor.pasteElements(snapshot, { storey, from: { x: 0, y: 0 }, to: { x: 9000, y: 500, rot: 30 } });
    expect(ids).toHaveLength(snapshot.ids.length);
    // the copy has the shape of the original, elsewhere
    const corners = editor.placer().trianglesOf(ids[0]).length;
    expect(snapshot.frame).toBeTruthy();

    const known = new Map<string, number>();
    const end = contentsOf(file, known);
    while (editor.undo());
    expect(saved().equals(original)).toBe(true);
    // The wall that was cut is there again under its old id, with as many triangle values as its
    // pasted copy had.
    expect(editor.placer().trianglesOf(withDoor)).toHaveLength(corners);
    while (editor.redo());
    expect(contentsOf(file, known)).toEqual(end);
    while (editor.undo());
    expect(saved().equals(original)).toBe(true);
  });
});
