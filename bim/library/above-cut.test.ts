/*
 * Places cupboards on two storeys and checks which of them aboveCut adds to the plan of the upper
 * one.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import type { DrawKit } from '../plan/draw/kit';
import type { PlanScene } from '../plan/scene/scene';
import { aboveCut } from './above-cut';
import { heldOf, MODELS } from './furniture';
import { placeItem } from './placed';

test('a wall cupboard is dashed in the plan of its own storey, what the plan cuts is not', async () => {
  const { editor, w, levels } = await openBuilding([0, 3000]);
  // Places the second size of a model at one fixed point and gives the new element's id.
  const put = (key: string, level: number, rot: number) => {
    const model = MODELS.find((each) => each.key === key)!;
    return editor.modelChange(placeItem(heldOf(model, model.sizes[1]), { storey: levels()[level].guid, x: 1000, y: 2000, z: 0, rot }), { label: key }).id;
  };
  // The first two must stay out: a base unit on the plan's storey, and a wall unit on the storey
  // below.
  put('baseunit', 1, 0);
  put('wallunit', 0, 0);
  const id = put('wallunit', 1, 90);
  // Holds only the parts of a kit that this test needs.
  const kit = { kb: 0, S: { kind: 'plan' }, writer: w, storeyMatrix: (storey: number) => w().storeyWorld(storey) } as unknown as DrawKit;
  const scene = { symbols: [], cutZ: 1200 } as unknown as PlanScene;
  aboveCut(() => kit).scene!(scene, { level: levels()[1] } as Parameters<NonNullable<ReturnType<typeof aboveCut>['scene']>>[1]);
  expect(scene.symbols.map(({ key }) => key)).toEqual([id]);
  const xs = scene.symbols[0].poly!.map(([x]) => Math.round(x));
  // Turned by 90, the cupboard reaches 350 along x from its point at 1000.
  expect([Math.min(...xs), Math.max(...xs)]).toEqual([1000, 1350]);
});
