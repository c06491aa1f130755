/// The message line: one text at a time, read out by screen readers. It stands in the place that the
/// workspace gives it, else above the lower edge of the page, where it passes by itself.

import { dispose, type Dispose } from '../../base/dispose';
import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';

const STAYS = 6000; // ms

/// An error stays until the next text; what is done, and anything without a place, passes by itself.
export type MessageKind = 'info' | 'bad' | 'done';

let line: { say(text: string, kind: MessageKind): void } | null = null;

let shown = '';

/// Whether a text stands on the message line now.
export const saysSomething = (): boolean => shown !== '';

/// Shows one text on the message line. Before the line is there, nothing shows.
export function say(text: string, kind: MessageKind = 'info'): void {
  line?.say(text, kind);
}

/// Puts the message line into the page, or into a place of its own such as a status bar.
export function mountMessages(place?: HTMLElement): Dispose {
  const element = h('div', { class: place ? 'message-line' : 'message', role: 'status', 'aria-live': 'polite', hidden: true });
  (place ?? document.body).append(element);
  let timer = 0;
  const own = {
    say(text: string, kind: MessageKind) {
      clearTimeout(timer);
      shown = text;
      element.hidden = !text;
      element.classList.toggle('bad', kind === 'bad');
      element.replaceChildren(...(text ? [icon(SYMBOL[kind], 'small'), h('span', null, text)] : []));
      if (kind !== 'bad' && (kind === 'done' || !place)) timer = window.setTimeout(() => own.say('', 'info'), STAYS);
    },
  };
  const before = line;
  line = own;
  globalThis.wjShellScreen = { say: (text) => say(text) };
  return dispose(
    () => element.remove(),
    () => clearTimeout(timer),
    () => {
      if (line === own) line = before;
      if (!line) globalThis.wjShellScreen = undefined;
    },
  );
}

const [info, bad, done] = iconNames('info-circle', 'alert-circle', 'circle-check');
const SYMBOL: Record<MessageKind, string> = { info, bad, done };

declare global {
  var wjShellScreen: { say(text: string): void } | undefined;
}
