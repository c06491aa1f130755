/*
 * Makes one change to the sample house through the editor, then asks which elements the 3D view
 * has to draw again. The question can be put a second time after an undo, when lines the change
 * had made are gone from the file. Results are turned into sorted lists and flags so that they
 * compare plainly.
 */
import { describe, expect, it } from 'vitest';
import * as engine from '../ifc/engine';
import { IfcEditor } from './editor';
import { op } from '../write/operation';
import { HOUSE, openIfc } from '../write/sample-model';
import type { ModelWriter } from '../write/writer';
import { touchedBy } from './touched';

/**
 * Line ids in the sample house; the cases below name further lines of it by bare number.
 */
const [WALL_A, WALL_B, OPENING, DOOR, STOREY] = [30, 35, 41, 43, 12];

async function change(write: (w: ModelWriter) => void) {
  const { api, mid } = await openIfc(HOUSE);
  const editor = new IfcEditor(engine, { api, modelID: mid });
  editor.modelChange(() => op((w) => void write(w))({ W: engine, api, mid }));
  const touched = () => {
    // An undo moves the change from one list to the other. As each editor here makes a single
    // change, the fallback finds that same change.
    const { drawn, gone, moved, storeys } = touchedBy(api, mid, editor.changes.at(-1) ?? editor.undone.at(-1)!);
    // The walk yields ids in no useful order, and the default sort would compare them as text.
    return { drawn: [...drawn].sort((a, b) => a - b), gone: gone.size > 0, moved: [...moved], storeys };
  };
  return { editor, touched };
}

/**
 * Spreading the touched line keeps its other attributes as they are.
 */
const set = (id: number, attribute: string, value: unknown) => (w: ModelWriter) => w.write({ ...w.touch(id), [attribute]: value as never });

describe('what a change draws anew', () => {
  // Each case edits a line below the products and expects the walk upwards to find them. The
  // property stops at once, because its class is among those that no shape depends on.
  it.each<[string, (w: ModelWriter) => void, number[]]>([
    ['the profile that two walls share', (w) => set(21, 'Coordinates', [5, 0].map((x) => w.T('IFCLENGTHMEASURE', x)))(w), [WALL_A, WALL_B]],
    ['the height of one wall', (w) => set(31, 'Depth', w.T('IFCPOSITIVELENGTHMEASURE', 2))(w), [WALL_B]],
    ['the colour of one wall', (w) => set(36, 'Red', w.T('IFCNORMALISEDRATIOMEASURE', 1))(w), [WALL_A]],
    ['an opening, and with it the wall it cuts and what stands in it', (w) => set(40, 'RelativePlacement', w.H(w.axisFrame([0, 0, 500], [0, 0, 1], [1, 0, 0])))(w), [WALL_A, OPENING, DOOR]],
    ['a property changes no shape', (w) => set(50, 'NominalValue', w.T('IFCLABEL', 'F90'))(w), []],
  ])('%s', async (_, write, drawn) => {
    const { touched } = await change(write);
    expect(touched().drawn).toEqual(drawn);
  });

  it('a door that goes leaves its wall to be drawn without its opening, and undo brings it back', async () => {
    const { editor, touched } = await change((w) => w.dropProduct([DOOR, OPENING]));
    // The door leaves its containing relation and so counts as moved; the opening does not.
    expect(touched()).toMatchObject({ drawn: [WALL_A], gone: true, moved: [DOOR] });
    editor.undo();
    // The undone file need not show the move any more, so the set kept by the first call supplies
    // it. The opening may be drawn too, hence the loose match.
    expect(touched()).toMatchObject({ drawn: expect.arrayContaining([WALL_A, DOOR]), moved: [DOOR] });
  });

  it('an opening that was made and undone leaves its wall to be drawn whole', async () => {
    const { editor, touched } = await change((w) => {
      const opening = w.makeNamed('IFCOPENINGELEMENT', { GlobalId: w.guid(), ObjectPlacement: w.H(w.read.r(OPENING, 'ObjectPlacement')!), Representation: w.H(w.read.r(OPENING, 'Representation')!) });
      w.makeNamed('IFCRELVOIDSELEMENT', { GlobalId: w.guid(), RelatingBuildingElement: w.H(WALL_B), RelatedOpeningElement: w.H(opening) });
    });
    // This call is needed for more than its result: it records which wall the new relation was
    // about while that relation still exists. After the undo only this record leads to the wall.
    expect(touched().drawn).toContain(WALL_B);
    editor.undo();
    // The new opening is no longer in the file, so it counts as gone and not as drawn.
    expect(touched().drawn).toEqual([WALL_B]);
  });

  it('a renamed storey tells that the storeys changed', async () => {
    expect((await change((w) => set(STOREY, 'Name', w.L('Cellar'))(w))).touched().storeys).toBe(true);
  });
});
