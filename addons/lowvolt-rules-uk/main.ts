/// Offers the limits and cable tables of the United Kingdom to the low-voltage calculation.

import type { AddonApi } from '../../shell/addons/api';

export async function activate(api: AddonApi): Promise<void> {
  const address = api.url('files/pack.json');
  if (!address) throw new Error('The rule pack has no file.');
  const answer = await fetch(address);
  if (!answer.ok) throw new Error(`The rule pack could not be read (${answer.status}).`);
  const pack: unknown = await answer.json();
  const told = () => void dispatchEvent(new Event('wj-lowvolt-rules'));
  // refused when the add-on was switched off meanwhile, and then nothing is offered
  api.onDeactivate(() => {
    const packs = globalThis.wjLowvoltRules ?? [];
    const at = packs.indexOf(pack);
    if (at >= 0) packs.splice(at, 1);
    told();
  });
  (globalThis.wjLowvoltRules ??= []).push(pack);
  told();
}

declare global {
  var wjLowvoltRules: unknown[] | undefined;
}
