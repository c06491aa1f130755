/// Giving a placed item's place to another one.

import type { HalvynContext } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import { registerUse } from './online';
import { swapItem, type HeldItem } from './placed';
import { compareSides, describeItem, describePlaced } from './swap-check';

export interface SwapTarget {
  guid: string;
  name: string;
}

declare module '../core/state' {
  interface State {
    swapTarget?: SwapTarget | null; // whose place the next choice in the library takes
  }
}

export function swapPlaced({ t, ST, status, cur }: HalvynContext, { commit, kb, writer }: DrawKit, { guid, name }: SwapTarget, held: HeldItem): void {
  const id = writer().productByGuid(guid);
  // Only a stop ends the swap here; notes about size or services do not hold it up. When no
  // product has the guid there is nothing to compare, and the decision falls to `swapItem`.
  if (id !== null && compareSides(describePlaced(writer(), id), describeItem(held.item)).some(({ level }) => level === 'stop')) return status(t('swapcheck.stop', { from: name, to: held.item.name }), true);
  const result = commit(swapItem(guid, held, name), { label: held.item.name, verb: t('library.verb.swapped') });
  // Without a result the target stays set, so the next choice in the library still goes to the
  // same place.
  if (!result) return;
  registerUse(held, cur()?.name ?? '');
  const { classChanged, purchase } = result;
  ST.swapTarget = null;
  // The id in the result counts within its model; `kb` is added to get the one that is selected
  // again.
  ST.modelUi!.kit.S.reselect = () => [kb + result.id];
  // Parts that do not apply are false and are filtered out before the sentences are joined.
  const said = [t('swap.done', { from: name, to: held.item.name }), classChanged && t('swap.class', classChanged), purchase !== 'none' && t(`swap.purchase.${purchase}`)];
  status(said.filter(Boolean).join(' '), false, true);
  ST.workspace?.reveal('panel');
}
