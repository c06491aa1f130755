/// The dialog of the map layers: whether maps may use the internet, where the building stands, the layers with their
/// order and opacity, and new ones. It stands beside the model, so that one sees what each change does.

import { openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { addMaps } from './add-map-ui';
import { hostOf } from './map-consent';
import type { MapLayer } from './map-records';
import type { BimMaps } from './maps-bim';

const [upIcon, downIcon, removeIcon, placeIcon] = iconNames('chevron-up', 'chevron-down', 'trash', 'map-pin');

/// `placing` is the command that gives the building its place.
export async function openMaps(app: HalvynContext, maps: BimMaps, placing: string): Promise<void> {
  const { t } = app;
  // `note` is bound only once the dialog is open, so handlers may call this later, but a call
  // while the parts below are being built would throw.
  const say = (text: string) => void (note.textContent = text);
  const net = h('input', { type: 'checkbox', class: 'switch' });
  net.onchange = () => {
    maps.internet = net.checked;
    say('');
  };
  const place = h('div');
  const list = layerList(app, maps, say);
  const adding = addMaps(app, maps, say);
  const goPlacing = async () => {
    // Compared by identity after the command: one that leaves the same object, or no place at all,
    // doesn't bring the dialog back.
    const before = maps.place;
    dialog.close();
    await app.commands.execute(placing);
    // and back, once the building stands somewhere else
    if (maps.place && maps.place !== before) void openMaps(app, maps, placing);
  };
  const draw = () => {
    net.checked = maps.internet;
    place.replaceChildren(placeOf(app, maps, (label) => h('button', { type: 'button', class: 'button small', onclick: () => void goPlacing() }, t(label))));
    list.draw();
    adding.draw();
  };

  const dialog = openDialog({
    title: t('mapl.title'),
    class: 'maps',
    content: h('div', { class: 'stack' }, place, h('label', { class: 'maps-net' }, net, h('span', null, h('b', null, t('ml.net.label')), h('small', null, t('ml.net.body')))), list.element, adding.element),
    note: ' ',
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }],
  });
  const note = dialog.element.querySelector<HTMLElement>('footer > .note')!;
  // As a live region, the note is read out by screen readers when `say` changes its text.
  note.setAttribute('role', 'status');
  draw();
  const stop = maps.onChange(draw);
  // The subscription has to last as long as the dialog and no longer, or `draw` would go on
  // working for a closed one.
  await dialog.closed;
  adding.stop();
  stop();
}

/// Where the building stands, or what to do when nobody said it. `button` leads to its place.
function placeOf({ t }: HalvynContext, { place, frame }: BimMaps, button: (label: string) => HTMLElement): HTMLElement {
  const notice = (title: string, more: string) => h('div', { class: 'notice warn' }, icon(placeIcon), h('div', null, h('b', null, title), h('span', null, more)), button('mapl.place.set'));
  if (!place) return notice(t('mapl.place.none'), t('mapl.place.none.more'));
  // A place can be known while its system isn't. Only a map reference has a system name to put
  // into the message.
  if (!frame) return notice(t('mapl.place.lost'), t('mapl.place.lost.more', { name: place.kind === 'map' ? place.crs.name : '' }));
  const where = place.kind === 'site' ? t('mapl.place.site') : t('mapl.place.map', { name: frame.crs.name });
  return h('p', { class: 'maps-place' }, icon(placeIcon, 'small'), h('span', null, where), button('mapl.place.change'));
}

function layerList({ t }: HalvynContext, maps: BimMaps, say: (text: string) => void): { element: HTMLElement; draw(): void } {
  const list = h('ul', { class: 'maps-list', 'aria-label': t('mapl.list') });
  let fading = false; // a control that is being dragged must stay where it is

  const change = async (next: readonly MapLayer[], label: string, verb: string) => say(await maps.change(next, { label, verb }));
  const move = (layer: MapLayer, by: 1 | -1) => {
    const next = [...maps.layers];
    const from = next.indexOf(layer);
    // With layers A, B, C, moving A by 1 gives B, A, C. The swap stays in range because the
    // buttons at either end are disabled, and `layer` must be an object that `maps.layers` still
    // holds, as `indexOf` goes by identity.
    [next[from], next[from + by]] = [next[from + by], next[from]];
    void change(next, layer.name, 'mapl.verb.moved');
  };
  const button = (drawing: string, label: string, run: () => unknown, off = false) =>
    h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, disabled: off, onclick: () => void run() }, icon(drawing, 'small'));

  const row = (layer: MapLayer, at: number) => {
    const name = layer.name || t('mapl.default_name');
    // A layer that is meant to be visible but isn't allowed shows as off, so that ticking it goes
    // through `maps.show`.
    const on = layer.visible && maps.allowed(layer);
    const shown = h('input', { type: 'checkbox', checked: on, 'aria-label': t('mapl.show', { name }), onchange: async () => say(await maps.show(layer, shown.checked)) });
    const opacity = h('input', { type: 'range', min: '0', max: '100', value: String(Math.round(layer.opacity * 100)), 'aria-label': t('mapl.opacity', { name }), 'data-tip': t('mapl.opacity', { name }) });
    // Dragging only passes on a passing value; the list of layers is changed once, when the slider
    // is let go.
    opacity.oninput = () => {
      fading = true;
      maps.fade(layer.id, opacity.valueAsNumber / 100);
    };
    opacity.onchange = async () => {
      // Cleared before the change, since `draw` returns early while it is set and a redraw would
      // be lost.
      fading = false;
      const value = opacity.valueAsNumber / 100;
      // Matched by id and not by identity: the list wasn't redrawn during the drag, so `layer` may
      // be older than what `maps.layers` now holds.
      await change(maps.layers.map((each) => (each.id === layer.id ? { ...each, opacity: value } : each)), name, 'mapl.verb.faded');
      maps.fade(layer.id, null);
    };
    const problem = on && maps.state(layer.id).note;
    return h(
      'li',
      { 'data-id': layer.id },
      h('label', null, shown, h('span', null, h('b', null, name), h('small', { class: problem ? 'bad' : '' }, about(layer, name)))),
      opacity,
      button(upIcon, t('mapl.up'), () => move(layer, 1), at === maps.layers.length - 1),
      button(downIcon, t('mapl.down'), () => move(layer, -1), at === 0),
      button(removeIcon, t('mapl.remove', { name }), () => change(maps.layers.filter((each) => each !== layer), name, 'mapl.verb.removed')),
    );
  };
  /// What went wrong with a layer, else whom it asks.
  const about = (layer: MapLayer, name: string): string => {
    const host = hostOf(layer.template || layer.url);
    // Tested before the state, so that a layer without permission names the host it would ask,
    // whatever note it carries.
    if (layer.visible && !maps.allowed(layer)) return t('mapl.unasked', { host });
    const { note, blocked } = maps.state(layer.id);
    if (layer.visible && note) return `${t(note.key, note.values)} ${blocked ? t('mapl.blocked') : ''}`;
    // A layer named after its host would say the same thing twice, so its attribution stands here
    // instead.
    return name === host ? layer.attribution : host;
  };

  return {
    element: list,
    draw() {
      if (fading) return;
      // Taken before the rows are replaced, since an element that is removed loses the focus. The
      // index counts a row's controls in document order: 0 the checkbox, 1 the slider, 2 up, 3
      // down, 4 remove.
      const focused = document.activeElement;
      const item = focused?.closest<HTMLElement>('.maps-list li');
      const control = item ? [...item.querySelectorAll('input, button')].indexOf(focused!) : -1;
      // Rows get their index before the reversal, so `at` still refers to `maps.layers` while the
      // last layer stands at the top. That is why up means +1.
      const rows = maps.layers.map(row).reverse();
      list.replaceChildren(...(rows.length ? rows : [h('li', { class: 'muted' }, t('mapl.empty'))]));
      // the same control of the same layer keeps the focus
      if (item) list.querySelector(`[data-id="${item.dataset.id}"]`)?.querySelectorAll<HTMLElement>('input, button')[control]?.focus();
    },
  };
}
