/// Long work runs under a card that names it, shows how far it is, and takes it away again. The card isn't
/// a dialog: the page stays usable, and keys stay the application's, but for Escape.

import { dialogIsOpen } from '../dialogs/dialog';
import { readSettings } from '../dialogs/settings';
import { icon } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import { soundJob, type Outcome } from './tones';
import './busy.css';

export interface BusyOptions {
  title: string; // words, not a key
  sound?: boolean; // false: no tone when it ends
  cancel?: boolean; // the work listens to its signal
  atOnce?: boolean; // the work is known to take long, or goes on from other work that had a card
}

export interface BusyJob {
  /// Aborted when the person cancels.
  signal: AbortSignal;
  /// How far the work is, from 0 to 1, and in words what it does now.
  progress(part: number | null, doing?: string): void;
}

const SHOWN_AFTER = 300; // ms; what is quicker needs no card

/// Runs the work under a card and completes, or fails, with it. A cancelled work fails as its signal says.
export async function busy<T>(options: BusyOptions, work: (job: BusyJob) => T | Promise<T>): Promise<T> {
  if (typeof work !== 'function') throw new Error('busy: work must be a function');
  const stop = new AbortController();
  const sound = soundJob({ sound: options.sound, wanted: readSettings('halvyn').sound !== false });
  const card = showCard(options, () => stop.abort());
  let outcome: Outcome = 'failed';
  try {
    const result = await work({ signal: stop.signal, progress: card.progress });
    outcome = 'done';
    return result;
  } finally {
    card.remove();
    sound.end(stop.signal.aborted ? 'cancelled' : outcome);
  }
}

/// Whether an Escape pressed on this target is meant for the card.
export function escTarget(card: Element, target: unknown): boolean {
  if (!(target instanceof Element) || card.contains(target)) return true;
  if (target.closest('input, textarea, select, [contenteditable]:not([contenteditable="false"])')) return false;
  return !target.closest('dialog[open], [role="dialog"], [role="alertdialog"], [aria-modal="true"]');
}

function showCard({ title, cancel, atOnce }: BusyOptions, abort: () => void) {
  const bar = h('progress', { class: 'progress', max: 1, 'aria-label': title });
  const doing = h('span', { class: 'muted' });
  const end = () => {
    if (cancel) {
      abort();
      button.disabled = true;
      doing.textContent = t('busy.cancelling');
    } else remove();
  };
  const label = t(cancel ? 'shell.cancel' : 'busy.hide');
  const button = h('button', { type: 'button', class: 'button small', 'data-tip-keys': 'Esc', 'data-tip': label, onclick: end }, label);
  const card = h('div', { class: 'busy-card', role: 'group', 'aria-label': title }, icon('loader-2'), h('b', null, title), button, bar, doing);

  const escape = (event: KeyboardEvent) => {
    // the newest card is the one that is meant
    if (event.key !== 'Escape' || event.defaultPrevented || cards().lastElementChild !== card) return;
    if (!escTarget(card, event.target) || dialogIsOpen()) return;
    event.preventDefault();
    event.stopPropagation();
    end();
  };
  const timer = setTimeout(() => cards().append(card), atOnce ? 0 : SHOWN_AFTER);
  addEventListener('keydown', escape, true);
  const remove = () => {
    clearTimeout(timer);
    removeEventListener('keydown', escape, true);
    card.remove();
  };
  return {
    remove,
    progress(part: number | null, words?: string) {
      if (part === null || !Number.isFinite(part)) bar.removeAttribute('value');
      else bar.value = part;
      if (words !== undefined && !button.disabled) doing.textContent = words;
    },
  };
}

/// The place of all cards; screen readers say what comes into it.
function cards(): HTMLElement {
  let place = document.querySelector<HTMLElement>('.busy-cards');
  if (!place) document.body.append((place = h('div', { class: 'busy-cards', 'aria-live': 'polite' })));
  return place;
}
