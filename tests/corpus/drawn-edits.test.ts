/// Drawn lines, notes, pictures, furniture, guides and looks in real files, among walls that come and go: nothing is
/// left behind that points nowhere, and what is undone is as if it had never been.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { Refusal } from '../../base/refusal';
import { addDrafting, moveDrafting, orderDrafting, readDrafting, removeDrafting, type DraftingSpec } from '../../bim/annotation/drafting/items';
import { explodePiece, placePiece, plainItems, savePiece } from '../../bim/annotation/drafting/pieces';
import { readPieces } from '../../bim/annotation/drafting/piece-records';
import { saveGuides } from '../../bim/plan/guides';
import { moveDrawn } from '../../bim/annotation/move-drawn';
import { readPlanAnnos, removePlanAnnos, savePlanAnnos } from '../../bim/annotation/notes/plan-annos';
import { draftingKey, readDraftingViews } from '../../bim/views/records/draft-records';
import { copyToDraftingView, deleteDraftingView, duplicateDraftingView, saveDraftingView } from '../../bim/annotation/views/drafting-views';
import { removeLevel } from '../../bim/building/level-changes';
import { copyToLevels } from '../../bim/edit/levels/copy-to-levels';
import { moveToLevel, setMaterial } from '../../bim/edit/levels/relevel-ops';
import { groupOp, placeInstanceOp, removeGroupsOp, ungroupOp } from '../../bim/edit/groups/group-ops';
import { addOption, addSet, makePrimary, removeOption, toMain, toOption } from '../../bim/model/design-options';
import { pasteMove } from '../../bim/model/moving/motions';
import { arrayElements, xformElements } from '../../bim/edit/transform/transform-ops';
import * as IfcEngine from '../../bim/ifc/engine';
import { changePlaced, placeItem, swapItem } from '../../bim/library/placed';
import { IfcEditor } from '../../bim/model/editor';
import { contentsOf, dangling, elementsOf, randomFrom } from '../../bim/model/random-edits';
import { addPicture } from '../../bim/underlay/pictures';
import { setLoadBearing, setTypeDefault } from '../../bim/views/looks/load-bearing';
import { setViewHand, setViewPens } from '../../bim/views/looks/pens';
import { phaseOp } from '../../bim/views/looks/phases';
import { drawWalls } from '../../bim/walls/wall-ops';
import { baseItem } from '../../bim/write/library-item';
import { op, type Operation } from '../../bim/write/operation';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

/// One step of somebody who uses everything at once.
function step(w: ModelWriter, seed: number): Operation {
  // The choices all come from the seed, so a seed makes the same step again when the model is the
  // same. The draws share one sequence: a call of random added early in this function changes
  // every choice after it.
  const random = randomFrom(seed);
  // An empty list gives undefined, since the index is then 0. Callers have to expect that, which
  // is why so many picks below are followed by a fallback.
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)];
  // One to three picks, and the same entry may come more than once: a draw of 0.5 gives 1 +
  // floor(1.5) = 2 of them. Only an empty list gives an empty result.
  const some = <T>(list: readonly T[]) => (list.length ? Array.from({ length: 1 + Math.floor(random() * 3) }, () => pick(list)) : []);
  // Whole numbers, x from -3000 to 9000 and y from -3000 to 6000. A draw of 0.5 for both gives
  // [3000, 1500].
  const point = (): Point => [Math.round(random() * 12_000 - 3000), Math.round(random() * 9000 - 3000)];
  const level = w.guidOf(pick(w.index.ofType('IFCBUILDINGSTOREY'))) ?? '';
  const views = readDraftingViews(w);
  // About half the steps work in a drafting view once there is one, the others in the plan of the
  // level. Without views the second condition is not evaluated, so no number is drawn for it and
  // the sequence goes on differently.
  const view = views.length && random() < 0.5 ? draftingKey(pick(views).id) : `plan:${level}`;
  // Takes up to three of the items, not all of them, and may name one twice, so the operations
  // also meet repeated GUIDs.
  const guidsOf = (items: readonly { guid: string }[]) => some(items).map(({ guid }) => guid);
  const elements = elementsOf(w.file).map((id) => w.guidOf(id) ?? '');
  const drawn = readDrafting(w);
  const notes = readPlanAnnos(w);
  const groups = w.index.ofType('IFCGROUP').map((id) => w.guidOf(id) ?? '');
  // 0 stands twice in the list, so half of the motions only shift and the others turn as well.
  const motion = pasteMove(point(), point(), pick([0, 0, 90, 33]));
  // A function, so that each use draws new places. The whole list is built before one entry is
  // picked, so every call uses up the numbers for all five shapes.
  const shape = (): DraftingSpec =>
    pick<DraftingSpec>([
      { kind: 'lines', pts: [point(), point(), point()] },
      { kind: 'arc', center: point(), radius: 900, a0: 10, a1: 200 },
      { kind: 'circle', center: point(), radius: 500 },
      { kind: 'hatch', pts: [[0, 0], [2000, 0], [2000, 1500]], pattern: 'diagonal', scale: 1 },
      { kind: 'mask', pts: [[0, 0], [2000, 0], [2000, 1500]], edge: true },
    ]);
  // Only four names exist, as seed 5 and seed 9 both give "Item 1". Later steps therefore place an
  // item that an earlier one may already have brought into the file.
  const held = { item: { ...baseItem(`Item ${seed % 4}`), body: null }, meta: {} };
  // The list holds functions, and only the picked one is called, so the arguments of the others
  // are not worked out. An entry listed twice is twice as likely. The step only makes the
  // operation; the caller hands it to the editor, which runs it.
  return pick<() => Operation>([
    () => addDrafting({ ...shape(), view, level }),
    () => addDrafting({ ...shape(), view, level }),
    () => savePlanAnnos([{ kind: 'text', view, level, p: point(), text: `Note ${seed}` }]),
    () => savePlanAnnos([{ kind: 'dim', view, level, refs: [point(), point()].map((p) => ({ k: 'p', p })), axis: 'aligned', offset: 500 }]),
    () => moveDrafting(guidsOf(drawn), 100, 50),
    () => moveDrawn(guidsOf([...drawn, ...notes]), 300, 0),
    () => orderDrafting(guidsOf(drawn), pick(['front', 'back'])),
    () => removeDrafting(guidsOf(drawn)),
    () => removePlanAnnos(guidsOf(notes)),
    () => saveDraftingView({ name: 'Detail', scale: 20, level }),
    () => duplicateDraftingView(pick(views)?.id ?? '', 'Copy'),
    () => deleteDraftingView(pick(views)?.id ?? ''),
    () => copyToDraftingView({ guids: guidsOf([...drawn, ...notes]), target: pick(views)?.id, name: 'Taken', level }),
    () => savePiece({ name: pick(['A', 'B']), base: point(), items: plainItems(w, guidsOf(drawn)) }),
    () => placePiece({ piece: pick(readPieces(w))?.id ?? '', view, level, at: point(), angle: 30 }),
    () => explodePiece(drawn.filter(({ kind }) => kind === 'piece').map(({ guid }) => guid)),
    () => saveGuides({ list: [{ id: 'g1', p: point(), d: [1, 0], scope: 'model', level: '' }] }),
    () => addPicture({ name: 'a.png', mime: 'image/png', w: 60, h: 40, x: 0, y: 0, mmPerPx: 10 }, 'AAAA', level),
    () => placeItem(held, { storey: level, x: point()[0], y: point()[1], z: 0, rot: 0 }),
    () => swapItem(pick(elements), held, 'Old'),
    () => changePlaced(pick(elements), { notes: 'x', quantity: 2 }),
    () => setLoadBearing(some(elements), pick([true, false, null])),
    () => setTypeDefault('wall', 'w1', pick([true, null])),
    () => setViewPens(view, [{ category: 'wall', color: 'ink', width: 0.5 }]),
    () => setViewHand(view, pick([null, { hand: 'pencil', strength: 0.5 }])),
    () => phaseOp(some(elements), pick(['existing', 'demolish', null])),
    () => {
      // Picked before the operation is made, so that the callback works on a fixed choice. Inside
      // it, a GUID that finds no line falls out through the empty list.
      const gone = some(elements);
      return op((run) => run.dropProduct(gone.flatMap((guid) => run.byGuid(guid) ?? [])));
    },
    () => xformElements(some([...elements, ...guidsOf([...drawn, ...notes])]), motion, { copy: random() < 0.5 }),
    () => arrayElements(some(elements), [motion, pasteMove([0, 0], [500, 0], 0)]),
    () => groupOp({ members: some([...elements, ...guidsOf([...drawn, ...notes])]) }),
    () => placeInstanceOp({ group: pick(groups) ?? '', dx: 1000, dy: 0, storey: level }),
    () => ungroupOp([pick(groups) ?? '']),
    () => removeGroupsOp([pick(groups) ?? '']),
    () => addSet('Set'),
    () => addOption('Set', 'More'),
    () => toOption(some(elements), 'Set', 'More'),
    () => makePrimary('Set', 'More'),
    () => removeOption('Set', 'More'),
    () => toMain(some(elements)),
    () => copyToLevels({ walls: some(elements), openings: [], columns: [], beams: [], floors: [], ceilings: [] }, [level]),
    () => moveToLevel({ guids: some(elements), level }),
    () => setMaterial({ guids: some(elements), material: 'Oak' }),
    () => (random() < 0.3 ? removeLevel(level) : saveDraftingView({ name: 'X', scale: 50, level })),
    () => drawWalls({ storey: level, segs: [{ a: point(), b: point() }], typeKey: 'generic-200', height: 2500 }),
  ])();
}

/**
 * Lists every root whose GUID an earlier root already has; the first holder is not listed. The
 * left size is read before add runs, so equal sizes mean that the GUID was in the set.
 */
const twice = (w: ModelWriter) => {
  const seen = new Set<string>();
  return w.file.ofType('IFCROOT', true).flatMap((id) => {
    const guid = w.guidOf(id) ?? '';
    return seen.size === seen.add(guid).size ? [`#${id} ${guid}`] : [];
  });
};

const RUNS = [
  'ifc4/Ifc4_SampleHouse.ifc',
  'ifc2x3/Ifc2x3_Duplex_Architecture.ifc',
  'ifc4x3/slab-openings.ifc',
];
/**
 * The second number is how many seeds to run, not the last one: SEEDS=40,20 runs 40 to 59. Each
 * step works on what the earlier ones left, so a later start also means another model under the
 * same seed.
 */
const [first, count] = (process.env.SEEDS ?? '0,100').split(',').map(Number);

describe.skipIf(!hasData)('in real files', () => {
  test.each(RUNS)('what is drawn and placed in %s leaves nothing behind', async (name) => {
    const api = new IfcEngine.IfcAPI();
    await api.Init({ booleanKernel: false });
    const mid = api.OpenModel(new Uint8Array(readFileSync(join(dataFolder, 'models', name))));
    const file = api.file(mid);
    const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
    // The stamp is the same each time, so that two saves of the same model can be compared byte
    // for byte.
    const saved = () => Buffer.from(file.save({ stamp: 'x' }));
    const writer = () => new ModelWriter(IfcEngine, api, mid);
    // Taken from a save and not from the file on disk, so the comparison at the end is between two
    // outputs of the same writer.
    const original = saved();
    // Real files may arrive with faults of their own. Their number is kept, and later checks skip
    // that many entries: with 2 at the start, a list of 5 reports the last 3.
    const came = { broken: dangling(file).length, twice: twice(writer()).length };
    // Problems are gathered and not thrown, so one run shows all of them, each with its seed.
    const odd: string[] = [];
    for (let seed = first; seed < first + count; seed++) {
      try {
        // The step is made inside the try as well, so a refusal while it is being put together
        // counts like one while it runs.
        editor.modelChange(step(writer(), seed));
      } catch (error) {
        // A refusal is a proper answer to a senseless request, such as a piece that does not
        // exist. Anything else is noted.
        if (!(error instanceof Refusal)) odd.push(`${seed}: ${(error as Error).stack}`);
      }
      // Every third seed goes one step back and forward again, so the following edits build on a
      // model that has been redone.
      if (seed % 3 === 0 && editor.undo()) editor.redo();
      if (seed % 20) continue;
      // The scan goes through the whole file, so it runs only at seeds that 20 divides. A problem
      // reported here came in after the scan before it.
      const broken = [...dangling(file).slice(came.broken), ...twice(writer()).slice(came.twice)];
      if (broken.length) odd.push(`up to ${seed}: ${broken.join()}`);
    }
    expect(odd).toEqual([]);
    // Both calls of contentsOf get this same map, and the end state has to be described before the
    // undoing starts.
    const known = new Map<string, number>();
    const end = contentsOf(file, known);
    // The loop has no body: undo itself does the work and ends the loop when nothing is left to
    // take back. The way back is compared by bytes, the way forward by contents.
    while (editor.undo());
    expect(saved().equals(original)).toBe(true);
    while (editor.redo());
    expect(contentsOf(file, known)).toEqual(end);
  }, 240_000);
});
