/// Offers recovery copies back: a row for each, with Recover and Discard. The rows stand on the start screen,
/// or on a card in a corner of the page while a model is open. They take no focus and hold nothing up, and
/// leave at the first edit.

import { ask } from '../dialogs/dialog';
import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';
import { formatLocale, t } from '../texts/i18n';
import type { Autosave, Copy } from './autosave';
import type { CopyRecord } from './store';
import { sizeText, whenText } from './words';
import './offer.css';

export interface OfferOptions {
  list?: CopyRecord[];
  /// Opens a copy. Gives whether it is open now; otherwise its row stays.
  onRecover: (copy: Copy) => Promise<boolean>;
  place: HTMLElement;
  /// Whether the file itself was written after the copy had begun, by somebody else.
  overtaken?: (copy: CopyRecord) => Promise<boolean>;
}

export interface OfferResult {
  recovered: number;
  discarded: number;
  kept: number;
}

export interface Offer {
  element: HTMLElement;
  done: Promise<OfferResult>;
}

const [historyIcon, closeIcon] = iconNames('history', 'x');
const QUIET = 3000; // ms in which a model that was just recovered may settle without ending the offer

export async function offerCopies(autosave: Autosave, { list, onRecover, place, overtaken }: OfferOptions): Promise<Offer | null> {
  const copies = list ?? (await autosave.orphans());
  if (!copies.length) return null;
  const result: OfferResult = { recovered: 0, discarded: 0, kept: copies.length };
  const offering = { busy: 0, quietUntil: 0 };
  const element = h('div', { class: 'copies', role: 'group', 'aria-label': t('copies.title') });
  let end!: (result: OfferResult) => void;
  const done = new Promise<OfferResult>((resolve) => (end = resolve));
  const leave = () => {
    element.remove();
    autosave.onWork = undefined;
    end(result);
  };
  const drop = (row: HTMLElement, count: 'recovered' | 'discarded') => {
    result[count]++;
    result.kept--;
    row.remove();
    if (!result.kept) leave();
  };

  const rowOf = (copy: CopyRecord): HTMLElement => {
    const now = autosave.now();
    const changes = Number(copy.meta.changes) || 0;
    const about = t(changes ? 'copies.about.changes' : 'copies.about', { when: whenText(copy.savedAt, now, formatLocale()), size: sizeText(copy.size, formatLocale()), n: changes });
    const name = copy.name || t('copies.unnamed');
    const run = (task: () => Promise<unknown>) => async () => {
      for (const button of [recover, discard]) button.disabled = true;
      offering.busy++;
      try {
        await task();
      } finally {
        offering.busy--;
        offering.quietUntil = Date.now() + QUIET;
        for (const button of [recover, discard]) button.disabled = false;
      }
    };
    const recover = h('button', { type: 'button', class: 'button primary', 'aria-label': t('copies.recover.name', { name }), onclick: run(async () => {
      const loaded = await autosave.load(copy);
      // another page took it meanwhile
      if (!loaded) return drop(row, 'discarded');
      if (await onRecover(loaded)) drop(row, 'recovered');
    }) }, t('copies.recover'));
    const discard = h('button', { type: 'button', class: 'button', 'aria-label': t('copies.discard.name', { name }), onclick: run(async () => {
      const answer = await ask(t('copies.discard.ask', { name }), t('copies.discard.lost'), [{ id: 'keep', label: t('shell.cancel') }, { id: 'discard', label: t('copies.discard'), kind: 'danger' }]);
      if (answer !== 'discard') return;
      await autosave.discard(copy.key);
      drop(row, 'discarded');
    }) }, t('copies.discard'));
    const words = h('div', null, h('b', null, t('copies.name', { name })), h('span', null, about));
    const row: HTMLElement = h('div', { class: 'notice' }, icon(historyIcon), words, recover, discard);
    void overtaken?.(copy).then((is) => is && words.append(h('span', null, t('copies.overtaken'))), () => {});
    return row;
  };

  // over an open model the rows may be in the way; the copies stay for the next start
  const later = h('button', { type: 'button', class: 'icon-button small later', 'aria-label': t('copies.later'), 'data-tip': t('copies.later'), onclick: leave }, icon(closeIcon, 'small'));
  element.append(...copies.map(rowOf), later);
  place.append(element);
  autosave.onWork = () => {
    if (!offering.busy && Date.now() > offering.quietUntil) leave();
  };
  return { element, done };
}
