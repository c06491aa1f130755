/// The list in which the person gives commands other keys: click a command's keys and press the new ones.

import { dispose, type Dispose } from '../../base/dispose';
import { icon } from '../icons/icon';
import { h } from '../look/h';
import { has, t } from '../texts/i18n';
import type { Commands } from './commands';
import { keysLabel, keysOf } from './keys';
import { words } from './words';
import './keys.css';

export interface KeysEditor {
  element: HTMLElement;
  /**
   * Ends both the watch for visibility and the subscription to the registry.
   */
  dispose: Dispose;
}

export function createKeysEditor(commands: Commands): KeysEditor {
  const search = h('input', { class: 'input', type: 'search', placeholder: t('keys.search'), 'aria-label': t('keys.search'), oninput: () => refresh() });
  const said = h('p', { class: 'muted', role: 'status' });
  const list = h('ul', { class: 'keys-list' });
  // An id that has no command is shown as it stands.
  const name = (id: string) => words(commands.get(id)?.label ?? id);
  /// What it does in a sentence, so that "extend" finds the tool for trimming.
  const about = (id: string) => {
    // A command without its own tip is looked up by its id: "file.save" gives "tip.file.save".
    // Without such a text the search goes by label and keys alone.
    const tip = commands.get(id)?.tip ?? `tip.${id}`;
    return has(tip) ? t(tip) : '';
  };

  // Builds all rows anew, so a button held from before is no longer in the list afterwards. An
  // empty search matches every command.
  const refresh = () => {
    const wanted = search.value.trim().toLocaleLowerCase();
    const rows = commands
      .ids()
      .map((id) => ({ id, label: name(id), keys: commands.keys(id).map((keys) => keysLabel(keys)) }))
      .filter(({ id, label, keys }) => [label, about(id), ...keys].some((text) => text.toLocaleLowerCase().includes(wanted)))
      // most look here for the keys that there are
      .sort((a, b) => Number(!a.keys.length) - Number(!b.keys.length) || a.label.localeCompare(b.label));
    list.replaceChildren(...rows.map(draw));
    if (!rows.length) list.append(h('li', { class: 'muted' }, t('keys.none')));
  };
  const draw = ({ id, label, keys }: { id: string; label: string; keys: string[] }) => {
    const button: HTMLButtonElement = h(
      'button',
      { type: 'button', class: 'keys-button', 'data-keys-of': id, 'aria-label': `${t('keys.change', { name: label })}: ${keys.join(', ')}`, onclick: () => listen(id, button) },
      keys.length ? keys.map((each) => h('kbd', { class: 'kbd' }, each)) : h('span', { class: 'unset' }, t('keys.add')),
    );
    return h(
      'li',
      null,
      icon(commands.get(id)?.icon ?? '', 'small'),
      h('span', null, label),
      commands.hasOwnKeys(id) &&
        h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('keys.reset'), 'data-tip': t('keys.reset'), onclick: () => change(id, null) }, icon('arrow-back-up', 'small')),
      button,
    );
  };
  // Null brings back the command's own keys, an empty list leaves it with none. The redraw
  // replaces the button that was clicked, so the focus goes to its successor, found by id.
  const change = (id: string, keys: string[] | null) => {
    const lost = commands.setKeys(id, keys);
    // Naming the first keys is enough, since `listen` passes one combination at most.
    said.textContent = lost.length ? t('keys.taken', { keys: keysLabel(keys?.[0] ?? ''), name: lost.map(name).join(', ') }) : '';
    refresh();
    list.querySelector<HTMLElement>(`[data-keys-of="${CSS.escape(id)}"]`)?.focus();
  };

  /// The next keys are the command's, whatever else they do on the page.
  const listen = (id: string, button: HTMLButtonElement) => {
    button.replaceChildren(t('keys.press'));
    button.classList.add('listening');
    // One signal removes both the key and the blur listener, however the listening ends.
    const stop = new AbortController();
    const end = (act: () => void) => {
      // Must come before the redraw: taking the focused button out of the page may fire its blur,
      // which would end the listening a second time.
      stop.abort();
      act();
    };
    // While only Ctrl, Alt or Shift is down, `keysOf` gives an empty text and the listening goes
    // on. Backspace alone clears the keys, but with Ctrl held it becomes "Ctrl+Backspace" and is
    // assigned.
    const take = (event: KeyboardEvent) => {
      event.preventDefault();
      event.stopImmediatePropagation();
      const keys = keysOf(event);
      if (keys === 'Esc' || keys === 'Tab') end(() => (refresh(), list.querySelector<HTMLElement>(`[data-keys-of="${CSS.escape(id)}"]`)?.focus()));
      else if (keys) end(() => change(id, keys === 'Backspace' ? [] : [keys]));
    };
    // Capturing on the window comes before the handlers on the document, so pressing Ctrl+S here
    // assigns it and does not also save.
    addEventListener('keydown', take, { capture: true, signal: stop.signal });
    // Clicking elsewhere gives up and draws the old keys again.
    button.addEventListener('blur', () => end(refresh), { signal: stop.signal });
  };

  // commands come by the hundred while an application starts: the list is drawn when somebody looks at it
  const element = h('div', { class: 'stack' }, h('p', { class: 'muted' }, t('keys.hint')), search, said, list);
  // A redraw while the focus is inside the list would drop the focused button, and with it any
  // listening under way.
  const looked = new IntersectionObserver((seen) => seen.some((each) => each.isIntersecting) && !list.contains(document.activeElement) && refresh());
  looked.observe(element);
  // Changes made while the list is hidden are skipped here; the observer catches up once it comes
  // into view.
  return { element, dispose: dispose(() => looked.disconnect(), commands.onChange(() => element.checkVisibility() && refresh())) };
}
