/// What a family costs while it is dragged, against the 5 ms that a frame can spare for it, and whether the thousandth
/// placement costs what the first ones did.

import { evaluateFamily, readFamily, type FamilyRecipe } from '../engines/family';
import * as IfcEngine from '../bim/ifc/engine';
import { importFamilies, placeFamily } from '../bim/families/family-ops';
import { IfcEditor } from '../bim/model/editor';
import { placeItem } from '../bim/library/placed';
import { heldOf, MODELS } from '../bim/library/furniture';
import { newBuilding } from '../bim/write/new-building';
import { ModelWriter } from '../bim/write/writer';
import { readLevels } from '../bim/model/levels';

const FRAME = 5; // ms
const SIZES = 30;

export default async function families(): Promise<Record<string, number>> {
  const family = long();
  // No two of the 30 sizes are alike, so a result kept from one cannot serve the next. They run
  // from 1000 × 2000 × 300 to 2450 × 1710 × 329.
  const size = (i: number) => ({ Width: 1000 + i * 50, Height: 2000 - i * 10, Depth: 300 + i });
  const lap = (): number => {
    const start = performance.now();
    for (let i = 0; i < SIZES; i++) evaluateFamily(family, size(i));
    return (performance.now() - start) / SIZES;
  };
  // A first lap that is thrown away, so that the code is warm before times are kept.
  lap();
  // Each lap is already a mean over 30 sizes. Sorting the 20 of them makes `laps[10]` the upper of
  // the two middle ones.
  const laps = Array.from({ length: 20 }, lap).sort((a, b) => a - b);

  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(new TextEncoder().encode(newBuilding({ name: 'B', levels: [{ name: 'L', elevation: 0, height: 3000 }] })));
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  const [{ guid: storey }] = readLevels(new ModelWriter(null, api, mid));
  // The family has to be in the model before the first placement, which refers to it by this key.
  const { keys: [key] } = editor.modelChange(importFamilies([family]), { label: 'Family' });
  const chair = heldOf(MODELS[0], MODELS[0].sizes[0]);
  // Nothing placed is taken back, so call 999 works on a model with 999 more elements than call 0
  // met.
  const growth = (place: (i: number) => unknown): number => {
    const times = Array.from({ length: 1000 }, (_, i) => {
      const start = performance.now();
      place(i);
      return performance.now() - start;
    });
    const middle = (some: number[]) => some.toSorted((a, b) => a - b)[some.length >> 1];
    // Compares calls 900 to 999 with calls 20 to 119. The first 20 are left out because they also
    // pay for warming up. A ratio near 1 means no growth.
    return middle(times.slice(-100)) / middle(times.slice(20, 120));
  };
  // The entries are evaluated in order, so the library items start on a model that already holds
  // the thousand family elements.
  return {
    'evaluating a family of 50 steps, against 5 ms': laps[10] / FRAME,
    'the thousandth element of a family, against the first': growth((i) => editor.modelChange(placeFamily({ storey, family: key, x: i * 500, y: 0 }), { label: 'F' })),
    'the thousandth library item, against the first': growth((i) => editor.modelChange(placeItem(chair, { storey, x: i * 500, y: 5000, z: 0, rot: 0 }), { label: 'I' })),
  };
}

/// 50 solids, a third of them with formulas, rows and conditions, and a few cut out of others.
function long(): FamilyRecipe {
  // Every third solid, 15 of the 45, also gets a condition and a row; for the others the spread of
  // `false` adds nothing. At a depth of 329 the count is floor(3.29) = 3. The heights tried stay
  // above 1500, so `z0` takes the first branch.
  const solids = Array.from({ length: 45 }, (_, i) => ({
    id: `s${i + 1}`, op: 'box', x0: `-Width / 2 + ${i} * Step`, y0: '0', z0: `if(Height > 1500, ${i * 10}, 0)`, x1: `-Width / 2 + ${i} * Step + 20`, y1: 'Depth - 20', z1: `Height - ${i}`,
    ...(i % 3 === 0 && { visible: `Width > ${i}`, array: { count: 'floor(Depth / 100)', dx: '0', dy: '100' } }),
  }));
  // Pairs that share no solid: s2 with s3, then s4 with s5, up to s10 with s11. With the 45 boxes
  // they make the 50 steps.
  const booleans = Array.from({ length: 5 }, (_, i) => ({ id: `b${i + 1}`, op: 'difference', a: `s${i * 2 + 2}`, b: `s${i * 2 + 3}` }));
  const params = [['Width', 1200], ['Height', 2000], ['Depth', 400]].map(([own, value]) => ({ key: own, kind: 'length', value }));
  const read = readFamily({ format: 'orvane-family', version: 1, key: 'long', name: 'Long', kind: 'furniture', ifc: { class: 'IfcFurniture' }, params: [...params, { key: 'Step', kind: 'length', value: 0, formula: 'Width / 45' }], solids, booleans });
  // Stops with the reader's reasons, so that a recipe it turns down is not mistaken for a fast
  // one.
  if (!read.family) throw new Error(JSON.stringify(read.errors));
  return read.family;
}
