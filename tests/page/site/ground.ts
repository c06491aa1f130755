/// The ground of the site tests: a slope that a person makes from spots with typed heights.

import type { Drawing } from '../plan/draws';
import { command } from '../harness';

export async function makeGround(app: Drawing): Promise<void> {
  const { page, press, click } = app;
  await page.getByRole('tab', { name: 'Site', exact: true }).first().click();
  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -16_000, y0: -16_000, x1: 26_000, y1: 24_000 }));
  await command(page, 'Terrain');
  // a slope from north to south with a hump in the east
  const spots: [number, number, number][] = [
    [-14_000, -14_000, -2200], [4000, -14_000, -2000], [24_000, -14_000, -1500],
    [-14_000, 3000, -700], [20_000, 4000, 500], [24_000, 3000, 300],
    [-14_000, 22_000, 900], [5000, 22_000, 1300], [24_000, 22_000, 1700],
  ];
  for (const [x, y, z] of spots) {
    await page.keyboard.type(String(z));
    await page.keyboard.press('Enter');
    await click(x, y);
  }
  await press('Enter');
}

/// The finished ground above the storey shown.
export const heightIn = ({ page }: Drawing, x: number, y: number) => page.evaluate(([px, py]) => Math.round(halvynApp.ST.modelUi!.kit.groundAt([px, py]) ?? NaN), [x, y] as const);

/// Looks at the model from a place, in metres of the 3D view.
export const look3d = ({ page }: Drawing, from: [number, number, number], at: [number, number, number]) =>
  page.evaluate(([p, q]) => {
    const { viewer } = halvynApp.ST;
    viewer.camera.position.fromArray(p);
    viewer.controls.target.fromArray(q);
    viewer.controls.update();
    viewer.render();
  }, [from, at] as const);
