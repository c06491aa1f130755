import { expect, test } from 'vitest';
import type { DrawKit } from '../draw/kit';
import { createPen } from './pen-ui';

test('the second click of a double one sets no point, but the first one with another tool does', () => {
  const S = { tool: 'hatch', chain: [] };
  const kit = { S, round: 1, pv: { pxToMm: () => 10 }, redrawOverlay() {}, snapAt: (p: unknown) => ({ p, kind: 'free', guides: [] }) } as unknown as DrawKit;
  const placed: string[] = [];
  const pen = createPen(() => kit, () => void placed.push(S.tool));
  const click = (timeStamp: number) => pen.click([0, 0], { timeStamp } as MouseEvent);
  click(1000);
  // 100 ms later at the same spot, under the limit of 400, so it is dropped.
  click(1100);
  S.tool = 'piece';
  // Just as soon after the last click; only the tool differs.
  click(1200);
  expect(placed).toEqual(['hatch', 'piece']);
});
