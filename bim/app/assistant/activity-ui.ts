/// How an assistant is connected, and what assistants have done. Names and messages come from outside and are
/// shown as plain text.

import type { Activity, DesktopControl } from '../../../base/control-channel';
import { say } from '../../../shell/dialogs/message';
import { settingsSection } from '../../../shell/dialogs/settings-ui';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { formatLocale, t } from '../../../shell/texts/i18n';
import { whenText } from './when';

/**
 * Fills two places of the settings: the command with which an assistant connects, and a list of
 * what assistants did. The frame is built once; the function that comes back then asks the desktop
 * for both and puts them in. It can be called again and again, and redraws the list when the shown
 * entries differ from those drawn last.
 */
const [copyIcon] = iconNames('copy');
/**
 * Limits both the comparison and the rows, so a change further down the list causes no redraw.
 */
const SHOWN = 30;

/// Gives a function that draws both anew.
export function mountActivity(desktop: DesktopControl, titleOf: (tool: string) => string, places: { connect: HTMLElement; did: HTMLElement }): () => Promise<void> {
  const command = h('code', { class: 'code' });
  const copy = async () => {
    await navigator.clipboard.writeText(command.textContent ?? '');
    say(t('assistant.connect.copied'), 'done');
  };
  const list = h('div', { class: 'assistant-did' });
  // The JSON of the entries drawn last. Even an empty list gives "[]", which differs from this
  // start value, so the first call draws the note that there is nothing yet.
  let drawn = '';
  const label = t('assistant.connect.copy');
  places.connect.append(
    settingsSection(
      t('assistant.connect'),
      h('p', { class: 'muted' }, t('assistant.connect.about')),
      h('div', { class: 'line assistant-command' }, command, h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: () => void copy() }, icon(copyIcon, 'small'))),
    ),
  );
  places.did.append(settingsSection(t('assistant.did'), list));

  const row = ({ tool, client, at, outcome, message, undo, args }: Activity) => {
    const failed = outcome !== 'ok' && t(`assistant.did.${outcome}`);
    // The undo text is preferred to the tool's title, as it says what was done. Empty parts and
    // the `false` of a call that went well are filtered out, so no stray dots appear.
    const what = [client || t('assistant.unnamed'), undo || titleOf(tool), failed].filter(Boolean).join(' · ');
    const asked = message || askedFor(args);
    return h('li', { class: 'item' }, h('span', null, what, asked && h('small', { title: asked }, asked)), h('em', null, whenText(at, Date.now(), formatLocale())));
  };
  return async () => {
    // If the desktop doesn't answer, the command is left blank, and the list below counts as
    // empty.
    command.textContent = await desktop.command().catch(() => '');
    const entries = await desktop.activity().catch(() => []);
    const state = JSON.stringify(entries.slice(0, SHOWN));
    if (state === drawn) return;
    drawn = state;
    list.replaceChildren(entries.length ? h('ul', null, entries.slice(0, SHOWN).map(row)) : h('p', { class: 'muted' }, t('assistant.did.none')));
  };
}

/// What a call was about: a query, a file, the values to set, how many elements.
function askedFor(args: unknown): string {
  if (typeof args !== 'object' || args === null) return '';
  const { query, path, model, values, guids } = args as Record<string, unknown>;
  const set = typeof values === 'object' && values !== null ? Object.entries(values).map(([name, value]) => `${name}: ${String(value)}`) : [];
  // The guids come as an array or as a text in its place: "[250 items]" gives 250. Anything else
  // gives 0, and the count is left out.
  const elements = Array.isArray(guids) ? guids.length : Number(/^\[(\d+) items\]$/.exec(String(guids))?.[1] ?? 0);
  return [query, path, model, ...set, elements > 0 && t('assistant.did.elements', { n: elements })].filter(Boolean).map(String).join(' · ');
}
