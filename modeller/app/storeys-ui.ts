/// The panel of the building's levels. An IFC building has them, and each group stands on the one that it begins at.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { cleanStoreys, type Storey } from '../model/storeys';
import { parseValue } from '../units/typed-value';
import { formatLength } from '../units/units';
import { lookupOf } from '../units/variables';
import { renew } from './fields-ui';
import { more, type Panel, type PanelHost } from './panels-ui';

const [stairs] = iconNames('stairs', 'trash');
const USUAL = 3; // m from one to the next

export function createStoreys(host: PanelHost): Panel {
  const list = h('ul', { class: 'wexlan-list', 'aria-label': t('wexlan.panel.storeys') });
  const empty = h('div', { class: 'empty' }, icon(stairs), h('p', null, t('wexlan.storeys.empty')));
  const set = (next: readonly Storey[]) => host.change(t('wexlan.undo.storey'), (_, model) => (model.storeys = cleanStoreys(next)));
  const add = () => {
    const { storeys } = host.model;
    const [last, before] = [storeys.at(-1), storeys.at(-2)];
    set([...storeys, { name: t('wexlan.storeys.name', { n: storeys.length }), elevation: last ? last.elevation + (before ? last.elevation - before.elevation : USUAL) : 0 }]);
  };
  const element = h('div', null, list, empty, more(t('wexlan.storeys.add'), add));
  const refresh = () => {
    const { model, units } = host;
    const { storeys } = model;
    const put = (at: number, part: Partial<Storey>) => set(model.storeys.map((storey, i) => (i === at ? { ...storey, ...part } : storey)));
    const rows = storeys.map(({ name, elevation }, at) => {
      const called = h('input', { class: 'input', type: 'text', value: name, 'aria-label': t('wexlan.info.name') });
      called.onchange = () => (called.value.trim() ? put(at, { name: called.value }) : host.refresh());
      const height = h('input', { class: 'input', type: 'text', value: formatLength(elevation, units), 'aria-label': t('wexlan.storeys.elevation', { name }) });
      height.onchange = () => {
        const typed = parseValue(height.value, units, lookupOf(model.variables, units));
        const taken = typed?.kind === 'len' && model.storeys.some((storey, i) => i !== at && Math.abs(storey.elevation - typed.v) <= 1e-6);
        if (typed?.kind === 'len' && !taken) put(at, { elevation: typed.v });
        host.refresh();
      };
      for (const input of [called, height]) input.onkeydown = (event) => void (event.key === 'Enter' && input.blur());
      const remove = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('wexlan.delete'), 'data-tip': t('wexlan.delete'), onclick: () => set(model.storeys.filter((_, i) => i !== at)) }, icon('trash', 'small'));
      return h('li', { class: 'item wexlan-variable' }, called, height, remove);
    });
    empty.hidden = rows.length > 0;
    // the highest on top, as they stand
    renew(list, rows.reverse());
  };
  return { element, refresh };
}
