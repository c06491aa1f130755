/*
 * Checks the registry of pictures laid over a storey's plan: who owns an entry, which opacity
 * comes out and when listeners are told. The entries outlive a single call, so the steps build on
 * each other.
 */
import { expect, test, vi } from 'vitest';
import { onPlanOverlays, planOverlays, setPlanOverlay, type PlanOverlay } from './overlays';

const canvas = (width = 10) => ({ width, height: 10, getContext: () => null }) as unknown as HTMLCanvasElement;
const spec = (more: Partial<PlanOverlay> = {}): PlanOverlay => ({ canvas: canvas(), bounds: [0, 0, 1, 1], ...more });

test('each owner has one picture on a storey, and clears only its own', () => {
  const heard = vi.fn();
  const off = onPlanOverlays(heard);
  const shown = () => planOverlays('s').map(({ opacity }) => opacity);
  setPlanOverlay('a', 's', spec({ opacity: -1 }));
  const clear = setPlanOverlay('a', 's', spec({ opacity: 3 }));
  setPlanOverlay('b', 's', spec());
  expect(shown()).toEqual([1, 0.6]);
  clear();
  clear();
  // Three settings and the first clearing make four calls; the second clearing is silent.
  expect([shown(), heard.mock.calls.length]).toEqual([[0.6], 4]);
  for (const bad of [{ canvas: canvas(0) }, { bounds: [0, 0, 0, 1] as const }]) expect(() => setPlanOverlay('b', 's', spec(bad))).toThrow('planOverlay:');
  expect(shown()).toEqual([0.6]);
  off();
  // The listener is already off, so the count stays at four while the picture goes.
  setPlanOverlay('b', 's', null);
  expect([shown(), heard.mock.calls.length]).toEqual([[], 4]);
});
