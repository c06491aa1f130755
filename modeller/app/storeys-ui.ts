/// The panel of the building's levels. An IFC building has them, and each group stands on the one that it begins at.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { cleanStoreys, type Storey } from '../model/storeys';
import { formatLength } from '../units/units';
import { iconButton, more, renew, typedLength } from './fields-ui';
import type { Panel, PanelHost } from './panels-ui';

const [stairs] = iconNames('stairs', 'trash');
const USUAL = 3; // m from one to the next

/**
 * Edits go one way: a field or button builds a new list, set() stores it as one change of the
 * model, and refresh() draws the rows anew from there.
 */
export function createStoreys(host: PanelHost): Panel {
  const list = h('ul', { class: 'wexlan-list', 'aria-label': t('wexlan.panel.storeys') });
  const empty = h('div', { class: 'empty' }, icon(stairs), h('p', null, t('wexlan.storeys.empty')));
  const set = (next: readonly Storey[]) => host.change(t('wexlan.undo.storey'), (_, model) => (model.storeys = cleanStoreys(next)));
  const add = () => {
    const { storeys } = host.model;
    const [last, before] = [storeys.at(-1), storeys.at(-2)];
    // A new level repeats the last distance: after 0 and 2.8 comes 5.6. After a single level at 0
    // it lands at USUAL, so 3, and the first of all stands at 0. Its number is the count so far,
    // so names begin with 0.
    set([...storeys, { name: t('wexlan.storeys.name', { n: storeys.length }), elevation: last ? last.elevation + (before ? last.elevation - before.elevation : USUAL) : 0 }]);
  };
  const element = h('div', null, list, empty, more(t('wexlan.storeys.add'), add));
  const refresh = () => {
    const { model, units } = host;
    const { storeys } = model;
    const put = (at: number, part: Partial<Storey>) => set(model.storeys.map((storey, i) => (i === at ? { ...storey, ...part } : storey)));
    const rows = storeys.map(({ name, elevation }, at) => {
      const called = h('input', { class: 'input', type: 'text', value: name, 'aria-label': t('wexlan.info.name') });
      // A name of nothing but blanks is not stored; the refresh puts the old one back into the
      // field.
      called.onchange = () => (called.value.trim() ? put(at, { name: called.value }) : host.refresh());
      const height = h('input', { class: 'input', type: 'text', value: formatLength(elevation, units), 'aria-label': t('wexlan.storeys.elevation', { name }) });
      height.onchange = () => {
        const typed = typedLength(host, height.value);
        // Two levels may not share a height, to within 1e-6; the level itself is left out of the
        // test. The refresh below runs either way, so a refused entry gives way to the stored
        // height.
        if (typed !== null && !model.storeys.some((storey, i) => i !== at && Math.abs(storey.elevation - typed) <= 1e-6)) put(at, { elevation: typed });
        host.refresh();
      };
      for (const input of [called, height]) input.onkeydown = (event) => void (event.key === 'Enter' && input.blur());
      // at is the place in the stored list, not on the screen: the rows are reversed after they
      // are made.
      return h('li', { class: 'item wexlan-variable' }, called, height, iconButton('trash', t('wexlan.delete'), () => set(model.storeys.filter((_, i) => i !== at))));
    });
    empty.hidden = rows.length > 0;
    // the highest on top, as they stand
    renew(list, rows.reverse());
  };
  return { element, refresh };
}
