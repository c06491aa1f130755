/// Waits until the plan has followed the last change.

import type { HalvynContext } from '../../core/state';

const STEP = 50; // ms between two looks
const PATIENCE = 60_000; // ms after which it goes on anyway

export async function planSettled({ ST }: Pick<HalvynContext, 'ST'>): Promise<void> {
  const until = performance.now() + PATIENCE;
  const busy = () => ST.busy || ST.modelUi?.kit.S.busy || ST.modelUi?.kit.S.reloading;
  while (busy() && performance.now() < until) await new Promise((done) => setTimeout(done, STEP));
}
