/// Sockets, switches, lights and boards among the things that the library offers.

import type { HalvynContext } from '../core/state';
import type { OtherCards } from '../library/other-cards';
import { symbolCard } from '../library/symbol-cards-ui';
import type { DrawKit } from '../plan/draw/kit';
import { KINDS, kindOf, type Kind } from './device-kinds';
import { symbolOf } from './symbols';

/**
 * The kit comes as a function and is asked anew for each card, so the symbols follow the units in
 * force when the cards are built.
 */
export function deviceCards(app: HalvynContext, kit: () => DrawKit, take: (kind: Kind) => void): OtherCards[] {
  const { t } = app;
  const cards = KINDS.map((kind) => {
    // Each symbol is drawn at the origin. Wall kinds are turned by -90°, the rest stay at 0. Lists
    // that a symbol leaves out count as empty.
    const { lines = [], thin = [], poly = [] } = symbolOf(kind, [0, 0], kindOf(kind).mount === 'wall' ? -Math.PI / 2 : 0, kit().units);
    return symbolCard(app, { id: `device.${kind}`, name: t(`res.el.kind.${kind}`), lines: [...lines, ...thin], poly, take: () => take(kind) });
  });
  return [{ id: 'devices', title: t('res.el.devices'), cards }];
}
