/// One field that finds every command and panel by its name, by what it does, or by where it stands. Whoever types
/// part of it and presses Enter has run it, and sees on the way where it is and which keys it has.

import { words } from '../commands/words';
import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';
import { has, t } from '../texts/i18n';
import type { Ribbon } from './ribbon-content';
import type { ToolRecord } from './types';
import './command-search.css';

/// Something that can be chosen, as the list shows it.
export interface Found {
  id: string;
  label: string;
  icon?: string;
  place: string; // "Build › Walls", "Panel", or nothing
  about: string; // what it does, in a sentence
  keys: string;
  why: string; // why it can't run now
  run(): unknown;
}

const MOST_KEPT = 6; // of those used last

/// Those that hold every word that was typed, best first: by the beginning of the name, then of a word in it, then
/// anywhere in the name, then by what it does and where it stands. What can't run now follows all that is called so and can.
export function findCommands(all: readonly Found[], typed: string): Found[] {
  const wanted = folded(typed).split(/\s+/).filter(Boolean);
  if (!wanted.length) return [...all];
  const whole = wanted.join(' ');
  const rank = ({ label, place, about, keys }: Found): number => {
    const name = folded(label);
    const rest = folded(`${place} ${about} ${keys}`);
    if (!wanted.every((word) => name.includes(word) || rest.includes(word))) return namesIt(name, wanted) ? 2 : -1;
    if (name === whole) return 0;
    if (name.startsWith(whole)) return 1;
    const starts = wanted.filter((word) => ` ${name}`.includes(` ${word}`)).length;
    return starts === wanted.length ? 2 : wanted.every((word) => name.includes(word)) ? 3 : starts ? 4 : 5;
  };
  return all
    .map((each) => ({ each, rank: rank(each) }))
    .filter(({ rank: found }) => found >= 0)
    .sort((a, b) => order(a) - order(b) || a.rank - b.rank)
    .map(({ each }) => each);
}

const order = ({ each: { why }, rank }: { each: Found; rank: number }): number => (rank < 4 ? 0 : 2) + Number(!!why);

/// Whether the words that were typed are those of the name with other endings: "stairs" for "Stair".
const namesIt = (name: string, wanted: readonly string[]): boolean =>
  wanted.every((word) => name.split(/\s+/).some((own) => own.length > 2 && word.startsWith(own) && word.length - own.length <= 2));

/// Without capitals and accents.
const folded = (text: string): string => text.normalize('NFD').replace(/\p{M}/gu, '').toLocaleLowerCase();

/// "Build › Walls" for every command that stands in the ribbon, by its id.
export function ribbonPlaces({ tabs }: Pick<Ribbon, 'tabs'>): Map<string, string> {
  const places = new Map<string, string>();
  for (const tab of tabs) {
    for (const group of tab.groups) {
      const name = [...new Set([words(tab.label), words(group.label)])].join(' › ');
      for (const id of [...group.tools.map((tool) => tool.id), ...group.more]) if (!places.has(id)) places.set(id, name);
    }
  }
  return places;
}

/// The sentence that a command's record brings, or its tip.
export const aboutOf = (id: string, { tip = '' }: Pick<ToolRecord, 'tip'>): string => tip || (has(`tip.${id}`) ? t(`tip.${id}`) : '');

const [magnifier] = iconNames('search');

/// Opens the field over the page. `app` names what is kept of the commands used last.
export function openCommandSearch(app: string, all: readonly Found[]): void {
  const kept = `wj-found:${app}`;
  const last = readKept(kept).flatMap((id) => all.find((each) => each.id === id && !each.why) ?? []);
  let rows: { found: Found; element: HTMLLIElement }[] = [];
  let at = 0;

  const list = h('ul', { id: 'command-search-list', role: 'listbox', 'aria-label': t('ws.find') });
  const input = h('input', {
    type: 'search',
    class: 'input',
    role: 'combobox',
    placeholder: t('ws.find.hint'),
    'aria-label': t('ws.find.hint'),
    'aria-expanded': 'true',
    'aria-controls': list.id,
    'aria-autocomplete': 'list',
    autocomplete: 'off',
    spellcheck: false,
    oninput: () => draw(),
  });
  const dialog = h('dialog', { class: 'dialog command-search', 'aria-label': t('ws.find'), 'aria-modal': 'true' }, h('div', { class: 'command-search-field' }, icon(magnifier), input), list);

  const choose = ({ id, why, run }: Found) => {
    if (why) return;
    keep(kept, [id, ...last.map((each) => each.id).filter((other) => other !== id)].slice(0, MOST_KEPT));
    dialog.close();
    void run();
  };
  const go = (to: number) => {
    rows[at]?.element.setAttribute('aria-selected', 'false');
    at = Math.max(0, Math.min(rows.length - 1, to));
    const row = rows[at]?.element;
    row?.setAttribute('aria-selected', 'true');
    row?.scrollIntoView({ block: 'nearest' });
    if (row) input.setAttribute('aria-activedescendant', row.id);
    else input.removeAttribute('aria-activedescendant');
  };
  const draw = () => {
    const found = input.value.trim() ? findCommands(all, input.value) : [...last, ...all.filter((each) => !last.includes(each))];
    rows = found.map((each, n) => ({
      found: each,
      element: h(
        'li',
        {
          role: 'option',
          id: `command-search-${n}`,
          class: !input.value.trim() && last.length && n === last.length ? 'line-above' : '',
          'aria-selected': 'false',
          'aria-disabled': each.why ? 'true' : null,
          onclick: () => choose(each),
          onpointermove: () => void (at !== n && go(n)),
        },
        icon(each.icon ?? '', 'small'),
        h('span', null, h('b', null, each.label), h('small', null, each.why || each.about)),
        h('small', null, each.place),
        each.keys && h('kbd', { class: 'kbd' }, each.keys),
      ),
    }));
    list.replaceChildren(...(rows.length ? rows.map(({ element }) => element) : [h('li', { class: 'muted none' }, t('ws.find.none'))]));
    at = 0;
    go(0);
    list.scrollTop = 0;
  };
  input.onkeydown = (event) => {
    // a search field takes the key to empty itself
    if (event.key === 'Escape' && !event.isComposing) {
      event.preventDefault();
      return dialog.close();
    }
    const page = Math.max(1, Math.floor(list.clientHeight / (rows[0]?.element.offsetHeight || 30)) - 1);
    const step = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page }[event.key];
    if (step) go(at + step);
    else if (event.key !== 'Enter' || event.isComposing) return;
    else if (rows[at]) choose(rows[at].found);
    event.preventDefault();
  };
  dialog.onclick = (event) => void (event.target === dialog && dialog.close());
  dialog.onclose = () => dialog.remove();
  document.body.append(dialog);
  draw();
  dialog.showModal();
  input.focus();
}

function readKept(key: string): string[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(key) ?? '[]');
    return Array.isArray(kept) ? kept.filter((id) => typeof id === 'string').slice(0, MOST_KEPT) : [];
  } catch {
    return [];
  }
}

function keep(key: string, ids: string[]): void {
  try {
    localStorage.setItem(key, JSON.stringify(ids));
  } catch {
    // without storage nothing is remembered
  }
}
