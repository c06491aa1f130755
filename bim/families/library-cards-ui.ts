/// Doors and windows among the things that the library offers. The first use brings the family into the model.

import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { dragToPlace } from '../library/drag-ui';
import type { OtherCards } from '../library/other-cards';
import { solidPicture } from '../library/pictures-ui';
import type { DrawKit } from '../plan/draw/kit';
import { familyPicture } from './family-mesh';
import { takeFamily } from './placing-ui';
import { starters } from './starters';

/**
 * Makes one group for doors and one for windows by filtering the starters on their kind, so a new
 * starter of either kind gets its card here without further work. A kind without starters still
 * gives a group, with no cards in it.
 */
export function wallCards(app: HalvynContext, kit: () => DrawKit): OtherCards[] {
  return ['door', 'window'].map((kind) => ({
    id: `family-${kind}`,
    title: app.t(`fam.cards.${kind}`),
    cards: starters()
      .filter((family) => family.kind === kind)
      .map((family) => {
        // Click and drag share this one function, so both bring the starter into the model by the
        // same path. Its promise is dropped in onclick with `void`.
        const take = () => takeFamily(app, kit, family.key);
        const element = h('button', { type: 'button', class: 'library-card', 'data-item': family.key, onclick: () => void take() }, solidPicture(() => familyPicture(family, {})), h('span', null, family.name));
        dragToPlace(element, kit, take, () => app.status(app.t('lib.drop.where'), true));
        return { name: family.name, element };
      }),
  }));
}
