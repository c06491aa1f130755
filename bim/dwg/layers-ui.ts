/// The layers of the open drawing, each with its colour and a switch for showing it.

import { icon, iconNames } from '../../shell/icons/icon';
import type { DrawingView } from '../../shell/drawing/drawing-view';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';

const [eye, eyeOff] = iconNames('eye', 'eye-off');

export interface LayersPanel {
  element: HTMLElement;
  /// After another drawing was opened, or the colours changed.
  refresh(): void;
}

/// `changed` is told when layers were shown or hidden. `office` offers the office's layers that the drawing lacks.
export function createLayers(view: DrawingView, changed: () => void, office: { missing(): number; add(): void }): LayersPanel {
  const filter = h('input', { class: 'input', type: 'search', placeholder: t('dwg.layers.filter'), 'aria-label': t('dwg.layers.filter'), oninput: () => draw() });
  const all = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('dwg.layers.all'), 'data-tip': t('dwg.layers.all'), onclick: () => {
    view.hidden.clear();
    shown();
  } }, icon(eye, 'small'));
  const list = h('div', { class: 'drawing-layers' });
  const more = h('button', { type: 'button', class: 'button quiet', onclick: () => office.add() });
  const element = h('section', { class: 'panel', 'aria-label': t('dwg.layers') }, h('div', { class: 'heading' }, h('h2', null, t('dwg.layers')), all), h('div', { class: 'filter' }, filter), list, more);

  // The one path after a change to `view.hidden`: the drawing is painted again, the caller is
  // told, and then the rows are rebuilt from the new state.
  const shown = () => {
    view.render();
    changed();
    draw();
  };
  // Builds the rows anew from the view without painting the drawing. Nothing calls it while the
  // panel is created, so the list stays empty until the first `refresh`; with no drawing open it
  // comes out empty too.
  const draw = () => {
    const word = filter.value.trim().toLowerCase();
    const layers = (view.drawing?.layers ?? []).filter(({ name }) => name.toLowerCase().includes(word));
    all.disabled = !view.hidden.size;
    const lacking = office.missing();
    more.hidden = !lacking;
    more.textContent = t('dwg.layers.office', { n: lacking });
    list.replaceChildren(
      ...layers.map(({ name, color }) => {
        const off = view.hidden.has(name);
        const swatch = h('i', { class: 'swatch', style: `background: ${view.color(color)}` });
        // `off` is fixed when the row is built, so a second click would repeat the first if the
        // rows were not rebuilt in between.
        const show = () => {
          if (off) view.hidden.delete(name);
          else view.hidden.add(name);
          shown();
          // Rebuilding removed the button that was pressed, and the focus with it, so the new
          // button of the same layer gets it. Escaping keeps quotes and backslashes in a layer
          // name from breaking the selector.
          list.querySelector<HTMLElement>(`[data-layer="${CSS.escape(name)}"]`)?.focus();
        };
        const label = t('dwg.layer.show', { name });
        return h('button', { type: 'button', class: `item${off ? ' dim' : ''}`, role: 'switch', 'aria-checked': !off, 'aria-label': label, 'data-layer': name, onclick: show }, swatch, h('span', null, name), icon(off ? eyeOff : eye, 'small'));
      }),
    );
    // Only a filter without a hit is explained; a filter of spaces counts as none.
    if (!layers.length && word) list.append(h('p', { class: 'empty' }, t('dwg.layers.none', { text: filter.value.trim() })));
  };
  return {
    element,
    refresh: draw,
  };
}
