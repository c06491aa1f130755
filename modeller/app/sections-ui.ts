/// The panel of the planes that cut the view: one of them does, by a click on its name. The section box stands below them.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { scale } from '../geometry/vec';
import { boxAround } from '../model/section-box';
import { dots, iconButton, rename } from './fields-ui';
import type { Panel, PanelHost } from './panels-ui';

/**
 * The eye icons are asked for here too but not kept, because `iconButton` takes them by name.
 */
const [sectionIcon, boxIcon] = iconNames('section', 'box-align-top', 'eye', 'eye-off');

/**
 * The frame is made once and `refresh` fills it from the model. Clicks don't touch the rows
 * themselves: they change the model through `host.change`, and the list shows the result at the
 * next `refresh`.
 */
export function createSections(host: PanelHost): Panel {
  const list = h('ul', { class: 'wexlan-list', 'aria-label': t('wexlan.panel.sections') });
  const empty = h('div', { class: 'empty' }, icon(sectionIcon), h('p', null, t('wexlan.sections.empty')));
  const planes = h('input', { type: 'checkbox' });
  const shown = h('label', { class: 'line wexlan-add' }, planes, t('wexlan.sections.planes'));
  const element = h('div', null, list, empty, shown);
  const change = (work: Parameters<PanelHost['change']>[1]) => host.change(t('m3d.undo.section'), work);
  // A copy with one field replaced, so `cuts` stays as it was.
  planes.onchange = () => change((_, model) => (model.sectionView = { ...model.sectionView, planes: planes.checked }));

  const refresh = () => {
    const { model } = host;
    const { activeSection, sectionView, sections, sectionBox } = model;
    const rows = [...sections].map(([id, plane]) => {
      // A plane cuts when it is the active one and cutting is switched on, so no more than one row
      // is marked.
      const cuts = id === activeSection && sectionView.cuts;
      // Renaming and turning put a changed copy under the same id. Turning negates the normal and
      // leaves the rest: (0, 0, 1) becomes (0, 0, -1).
      const others = dots(plane.name, () => [
        rename(plane.name, (name) => change((_, m) => m.sections.set(id, { ...plane, name }))),
        { label: t('wexlan.sections.turn'), action: () => change((_, m) => m.sections.set(id, { ...plane, n: scale(plane.n, -1) })) },
        { label: t('wexlan.delete'), action: () => change((_, m) => m.sections.delete(id)) },
      ]);
      // A click on the plane that cuts switches cutting off but leaves it active. A click on
      // another makes that one active and switches cutting on, whether or not something was cut
      // before.
      const cut = () => change((_, m) => ([m.activeSection, m.sectionView] = [id, { ...m.sectionView, cuts: !cuts }]));
      return h('li', { class: 'item', 'aria-current': String(cuts) }, icon(sectionIcon, 'small'), h('button', { type: 'button', class: 'wexlan-name', 'aria-pressed': String(cuts), onclick: cut }, plane.name), others);
    });
    if (sectionBox) {
      const name = t('wexlan.tool.box');
      // `off` is either true or undefined, so a box that is shown again carries no false.
      const eye = iconButton(sectionBox.off ? 'eye-off' : 'eye', t(sectionBox.off ? 'wexlan.show' : 'wexlan.hide', { name }), () => change((_, m) => (m.sectionBox = { ...sectionBox, off: sectionBox.off ? undefined : true })), { 'aria-pressed': String(!!sectionBox.off) });
      // around something else it stays turned as it is
      const fit = (sel: PanelHost['sel']) => change((_, m) => (m.sectionBox = boxAround(m, host.path, sel, sectionBox.turn) ?? sectionBox));
      // If `boxAround` finds nothing to enclose, the present box stays. Fitting to the selection
      // needs an item of kind 'i' in it, and the menu gives the reason when there is none; an
      // empty selection stands for the whole model.
      const others = dots(name, () => [
        { label: t('wexlan.sections.fit'), why: host.sel.some((item) => item.t === 'i') ? '' : t('wexlan.why.group'), action: () => fit(host.sel) },
        { label: t('wexlan.sections.all'), action: () => fit([]) },
        { label: t('wexlan.delete'), action: () => change((_, m) => (m.sectionBox = null)) },
      ]);
      rows.push(h('li', { class: 'item' }, icon(boxIcon, 'small'), h('span', null, name), eye, others));
    }
    planes.checked = sectionView.planes;
    // The checkbox concerns planes alone and hides when there are none, even if the box has a row.
    // The note for an empty list looks at the rows, so the box is enough to hide it.
    shown.hidden = !sections.size;
    empty.hidden = rows.length > 0;
    list.replaceChildren(...rows);
  };
  return { element, refresh };
}
