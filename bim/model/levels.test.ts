/*
 * Checks how storeys are read as levels, and how adding, moving and undoing change the list. Some
 * tests open IFC text and write to it directly through a ModelWriter; the others send changes
 * through an editor, which brings undo and redo. Both end in readLevels, whose elevations and
 * heights are in millimetres from the lowest level up. The last test runs random edits and
 * compares the list kept between writes with one read from the saved file.
 */
import { describe, expect, test } from 'vitest';
import { randomFrom } from '../../base/random';
import * as IfcEngine from '../ifc/engine';
import { op } from '../write/operation';
import { guid, HOUSE, openIfc } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { changeLevel, newLevel, newLevelBelow, setLevel } from '../building/level-changes';
import { addLevel, levelAbove, readLevels } from './levels';
import { randomEdit } from './random-edits';
import { emptyBuilding, openBuilding } from '../building/sample-building';

/// Storeys of another program at these heights, in metres, with the stated heights of the level set.
async function storeys(...list: [z: number, height?: number][]) {
  const lines = list.map(([z, height], i) => {
    // Each storey has a block of ten ids, so the second one is #110 and its property set #115.
    const n = 100 + 10 * i;
    // A stated height of 0 still writes the set; without a height there is none, and that is what
    // `own` tells apart.
    const set = height === undefined ? '' : `
      #${n + 4}=IFCPROPERTYSINGLEVALUE('Height',$,IFCPOSITIVELENGTHMEASURE(${height.toFixed(3)}),$);
      #${n + 5}=IFCPROPERTYSET('${guid(`set${i}`)}',$,'Orvane_Level',$,(#${n + 4}));
      #${n + 6}=IFCRELDEFINESBYPROPERTIES('${guid(`rel${i}`)}',$,$,$,(#${n}),#${n + 5});`;
    // The Elevation attribute says 99 for all of them, so a reader that took it instead of the
    // placement would fail here.
    return `
      #${n}=IFCBUILDINGSTOREY('${guid(`s${i}`)}',$,'',$,$,#${n + 1},$,'Floor ${i}',.ELEMENT.,99.);
      #${n + 1}=IFCLOCALPLACEMENT(#11,#${n + 2});
      #${n + 2}=IFCAXIS2PLACEMENT3D(#${n + 3},$,$);
      #${n + 3}=IFCCARTESIANPOINT((0.,0.,${z.toFixed(3)}));${set}`;
  });
  // No relation puts these storeys under the building. Their `building` is undefined alike, which
  // still makes them one stack.
  const { api, mid } = await openIfc(emptyBuilding('$') + lines.join(''));
  return new ModelWriter(IfcEngine, api, mid);
}

describe('reading levels', () => {
  // A missing height is the gap to the next storey, but at least 1000: 0 and 0.5 m give 1000, not
  // 500. The topmost takes the height of the one below it, or 3000 when it is alone. A stated 0
  // counts as missing, so the storey at 3.5 m gets 2800 from below.
  test.each<[string, [number, number?][], number[]]>([
    ['alone', [[0]], [3000]],
    ['two without a height', [[0], [3.5]], [3500, 3500]],
    ['close above each other', [[0], [0.5]], [1000, 1000]],
    ['at one elevation', [[0], [0], [3]], [1000, 3000, 3000]],
    ['with a height of their own', [[0, 2.8], [3.5, 0]], [2800, 2800]],
  ])('%s', async (_, list, heights) => {
    const w = await storeys(...list);
    const levels = readLevels(w);
    expect(levels.map(({ height }) => height)).toEqual(heights);
    expect(levels.map(({ own }) => own)).toEqual(list.map(([, height]) => height !== undefined));
    expect(levels[0].name).toBe('Floor 0');
    expect(levelAbove(levels, levels.at(-1)!.id)).toBeNull();
  });
});

describe('adding levels', () => {
  test('a level stands at its elevation whatever the building does, in the file’s unit', async () => {
    const w = await storeys([0]);
    // Raises the placement that the new storey will hang on. addLevel has to subtract this 1000
    // and place the storey 3000 above it to end at 4000 in the world.
    w.run(() => w.movePlacement(11, 0, 0, 1000));
    w.run(() => addLevel(w, { name: 'New', elevation: 4000 }));
    const added = readLevels(w).at(-1)!;
    expect(added).toMatchObject({ name: 'New', elevation: 4000, height: 3000, own: true });
    // The attribute is written in metres, the unit of this file: 4000 mm becomes 4.
    expect(w.read.n(added.id, 'Elevation')).toBe(4);
    expect(w.relationsOf(12, 'IFCRELAGGREGATES', 'RelatingObject')).toHaveLength(1);
  });

  test('without a building it is refused', async () => {
    // This model has a storey but no building, so buildingOf finds nothing to put a level under.
    const { api, mid } = await openIfc(HOUSE);
    const w = new ModelWriter(IfcEngine, api, mid);
    expect(() => w.run(() => addLevel(w, { name: 'x', elevation: 0 }))).toThrow('model.err.nobuilding');
  });

  test('between two others the heights close up, and a redo gives the same level', async () => {
    const { editor, levels } = await openBuilding([0, 3000, 6000]);
    editor.modelChange(newLevel({ name: 'Half', elevation: 1200, height: 3000 }));
    const heights = levels().map(({ name, elevation, height }) => [name, elevation, height]);
    // Half asked for 3000 but only 1800 is left up to Level 1, and Level 0 shrinks to the 1200
    // below Half.
    expect(heights).toEqual([['Level 0', 0, 1200], ['Half', 1200, 1800], ['Level 1', 3000, 3000], ['Level 2', 6000, 3000]]);
    const [, half] = levels();
    editor.undo();
    expect(levels().map(({ height }) => height)).toEqual([3000, 3000, 3000]);
    editor.redo();
    // changeLevel finds its level by GUID, so edits that follow a redo would miss a level that
    // came back under another one.
    expect(levels()[1].guid).toBe(half.guid);
  });

  test('below the lowest, with a number of its own', async () => {
    const { editor, levels } = await openBuilding([0, 3000]);
    editor.modelChange(newLevelBelow());
    editor.modelChange(newLevelBelow({ height: 2500 }));
    // The first goes 3000 under 0, the second 2500 under that, at -5500. The lowest comes first,
    // so the newer basement leads.
    expect(levels().map(({ name, elevation, height }) => [name, elevation, height]).slice(0, 2)).toEqual([
      ['Basement 2', -5500, 2500],
      ['Basement 1', -3000, 3000],
    ]);
  });
});

describe('moving levels', () => {
  test('those above keep their distance, or stay when asked to', async () => {
    const { editor, levels } = await openBuilding([0, 3000, 6000]);
    const [, middle] = levels();
    const state = () => levels().map(({ elevation, height }) => [elevation, height]);
    editor.modelChange(changeLevel(middle.guid, { elevation: 3500 }));
    // Level 2 moves by the same 500 and keeps its height, while Level 0 grows to fill the gap.
    expect(state()).toEqual([[0, 3500], [3500, 3000], [6500, 3000]]);
    editor.modelChange(changeLevel(middle.guid, { elevation: 3000, shiftAbove: false }));
    // Level 2 stays at 6500 this time, so the middle level stretches to 3500.
    expect(state()).toEqual([[0, 3000], [3000, 3500], [6500, 3000]]);
    editor.modelChange(changeLevel(middle.guid, { height: 2700 }));
    // A new height moves what lies above: 3000 + 2700 puts Level 2 at 5700.
    expect(state()).toEqual([[0, 3000], [3000, 2700], [5700, 3000]]);
  });

  test('elements that other programs placed against something else move along, once', async () => {
    const { api, mid } = await openIfc(HOUSE);
    const w = new ModelWriter(IfcEngine, api, mid);
    // wall B now hangs on nothing, and its placement serves an element of no storey too
    w.run(() => {
      // Without a parent the placement no longer follows the storey, so setLevel has to move this
      // wall itself.
      w.write({ ...w.touch(34), PlacementRelTo: null });
      w.makeNamed('IFCWALL', { GlobalId: w.guid(), ObjectPlacement: w.H(34) });
    });
    const stranger = w.index.ofType('IFCWALL').at(-1)!;
    const heights = () => [30, 35, 43, stranger].map((id) => w.relWorldZ(w.read.r(id, 'ObjectPlacement')!));
    w.run(() => setLevel(w, guid('storey'), { elevation: 500 }));
    // Walls that hang on the storey must not be moved a second time, which would give 1000. The
    // stranger stays at 0 although it shares a placement with wall B.
    expect(heights()).toEqual([500, 500, 500, 0]);
    expect(() => op((run) => setLevel(run, guid('nobody'), { elevation: 1 }))({ W: null, api, mid })).toThrow('model.err.nolevel');
  });
});

test('after any edit the levels are those that the saved file has', async () => {
  const { editor, w } = await openBuilding([0, 3000, 6000]);
  // A fixed seed repeats the same run, so a failure can be reproduced.
  const random = randomFrom(3);
  const storey = () => readLevels(w())[Math.floor(random() * readLevels(w()).length)];
  // The steps mix lines that the kept list was read from, such as names, heights and placements,
  // with a new wall that leaves it standing.
  const steps = [
    () => randomEdit(Math.floor(random() * 1e6)),
    () => op((run) => void run.makeNamed('IFCWALL', { GlobalId: run.guid(), Name: run.L('W') })),
    () => changeLevel(storey().guid, { elevation: Math.round(random() * 20) * 500 }),
    () => op((run) => run.write({ ...run.touch(storey().id), Name: run.L(`L${random()}`) })),
    () => op((run) => void run.upsertPset(storey().id, 'Orvane_Level', [['Height', 'IFCPOSITIVELENGTHMEASURE', 2000 + Math.round(random() * 2000)]])),
    () => op((run) => void run.movePlacement(run.read.r(run.index.ofType('IFCBUILDING')[0], 'ObjectPlacement')!, 0, 0, Math.round(random() * 9) * 100, 0)),
  ];
  for (let i = 0; i < 120; i++) {
    try {
      // Undo changes lines too, and the kept list must notice that as well.
      if (random() < 0.3) editor.undo();
      else editor.modelChange(steps[Math.floor(random() * steps.length)](), { label: 'x' });
    } catch {
      // a refused edit leaves all as it was
    }
    // Read before the file is opened anew, through the index that may still hold an earlier list.
    // A refused edit is compared too.
    const now = readLevels(w());
    const api = new IfcEngine.IfcAPI();
    await api.Init({ booleanKernel: false });
    // The new writer has no list yet and reads everything from the saved text. Express ids are
    // compared as well, so saving has to keep them.
    expect(now).toEqual(readLevels(new ModelWriter(IfcEngine, api, api.OpenModel(editor.api.file(editor.mid!).save()))));
  }
});
