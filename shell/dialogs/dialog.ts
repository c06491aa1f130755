/// Modal dialogs. The page's own dialog element keeps the focus inside, closes on Escape and gives the
/// focus back; this adds the frame that all dialogs share: heading, content, buttons.
///
///   const answer = await openDialog({ title: t('save.title'), content: form, buttons: [{ id: 'save', label: t('save.go') }] }).closed;

import { icon } from '../icons/icon';
import { h, type Child } from '../look/h';
import { t } from '../texts/i18n';

export interface DialogButton {
  id: string;
  label: string; // words, not a key
  kind?: 'primary' | 'danger' | 'plain'; // the last button is primary unless it says otherwise
}

export interface DialogOptions {
  title: string;
  content?: Child;
  /// An only button that does something gets Cancel beside it.
  buttons?: DialogButton[];
  note?: string; // a quiet line beside the buttons
  size?: 'small' | 'wide';
  class?: string;
  /// Asked before a button closes the dialog; false keeps it open, for instance to show what is missing.
  accept?: (button: string) => boolean | Promise<boolean>;
}

export interface Dialog {
  element: HTMLDialogElement;
  content: HTMLElement;
  close(answer?: string): void;
  /// The id of the button, or null when the dialog was closed without one.
  closed: Promise<string | null>;
}

let made = 0;

export function openDialog(options: DialogOptions): Dialog {
  let answer: string | null = null;
  let tell: (answer: string | null) => void;
  const closed = new Promise<string | null>((resolve) => (tell = resolve));
  const close = (given?: string) => {
    answer = given ?? null;
    element.close();
    tell(answer); // the event comes later, and the person's next key may come before it
  };
  const press = async (button: DialogButton) => {
    if (button === cancel) close();
    else if (!options.accept || (await options.accept(button.id))) close(button.id);
  };
  const { buttons: given = [], note } = options;
  const cancel: DialogButton = { id: '', label: t('shell.cancel') };
  const buttons = given.length === 1 && given[0].kind !== 'plain' ? [cancel, ...given] : given;
  const footer =
    buttons.length > 0 &&
    h(
      'footer',
      null,
      note && h('span', { class: 'note' }, note),
      buttons.map((button, at) => {
        const kind = button.kind ?? (at === buttons.length - 1 ? 'primary' : 'plain');
        const type = kind === 'primary' ? 'submit' : 'button'; // so that Enter in a field presses it
        return h('button', { type, class: `button ${kind}`, onclick: () => void press(button) }, button.label);
      }),
    );
  const content = h('div', { class: 'content' }, options.content);
  const element = frame(options.title, [options.size, options.class], content, footer);
  element.addEventListener('close', () => {
    element.remove();
    tell(answer);
  });
  // the second click of a double click, whose first one opened this
  const twin = latest?.element.open && latest.title === options.title && latest.element.className === element.className && performance.now() - latest.at < TWICE;
  if (twin) return { element, content, close, closed: Promise.resolve(null) };
  latest = { title: options.title, element, at: performance.now() };
  document.body.append(element);
  show(element);
  return { element, content, close, closed };
}

const TWICE = 800; // ms
let latest: { title: string; element: HTMLDialogElement; at: number } | null = null;

/// The frame of a dialog that stays in the page when it is closed. `show` opens it.
export function frame(title: string, look: (string | undefined)[], ...parts: Child[]): HTMLDialogElement {
  const id = `dialog-${++made}`;
  const form = h('form', { noValidate: true, onsubmit: (event) => event.preventDefault() }, parts);
  const close = h('button', { type: 'button', class: 'icon-button', 'aria-label': t('shell.close'), 'data-tip': t('shell.close') }, icon('x'));
  close.dataset.tipKeys = 'Esc';
  close.onclick = () => element.close();
  const element = h(
    'dialog',
    { class: ['dialog', ...look].filter(Boolean).join(' '), 'aria-labelledby': id, 'aria-modal': 'true' },
    h('header', null, h('h2', { id }, title), close),
    form,
  );
  element.addEventListener('keydown', keepFocus);
  element.addEventListener('keydown', acceptFromList);
  return element;
}

/// Opens a dialog with the focus on what the person will want first, not on its close button.
export function show(element: HTMLDialogElement): void {
  if (element.open) return;
  element.showModal();
  const first =
    element.querySelector<HTMLElement>('[autofocus]') ??
    element.querySelector<HTMLElement>('.content')?.querySelector<HTMLElement>(FOCUSABLE) ??
    element.querySelector<HTMLElement>('form > footer > .primary') ??
    element.querySelector<HTMLElement>('form > footer > .plain');
  first?.focus();
  if (first instanceof HTMLInputElement && first.type === 'text') first.select();
}

/// A question in words. Gives the id of the button, or null when it was closed without an answer.
export function ask(title: string, text: string, buttons: DialogButton[]): Promise<string | null> {
  return openDialog({ title, content: h('p', null, text), buttons, size: 'small' }).closed;
}

/// Whether a dialog has the person's attention. Applications hold back their own keys meanwhile.
export function dialogIsOpen(): boolean {
  return document.querySelector(OPEN_DIALOG) !== null;
}

const OPEN_DIALOG = 'dialog[open], [role="dialog"]:not([hidden], dialog), [role="alertdialog"]:not([hidden], dialog)';

const FOCUSABLE =
  'a[href], button:not(:disabled, [tabindex="-1"]), input:not(:disabled, [type="hidden"]), select:not(:disabled), textarea:not(:disabled), summary, [tabindex="0"]';

/// Enter presses the first button from a list as it does from a field. An open list takes the key for its choice; where a
/// browser can't tell whether it is open, it does what that browser does.
function acceptFromList(this: HTMLDialogElement, event: KeyboardEvent): void {
  if (event.key !== 'Enter' || event.defaultPrevented || !(event.target instanceof HTMLSelectElement) || !CSS.supports('selector(:open)')) return;
  const primary = this.querySelector<HTMLElement>('form > footer > [type=submit]');
  if (!primary || event.target.matches(':open')) return;
  event.preventDefault();
  primary.click();
}

/// Tab goes round inside the dialog instead of out to the browser's own controls.
function keepFocus(this: HTMLDialogElement, event: KeyboardEvent): void {
  if (event.key !== 'Tab' || event.defaultPrevented) return;
  const stops = [...this.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((stop) => stop.checkVisibility());
  const end = event.shiftKey ? stops[0] : stops.at(-1);
  if (!end || (document.activeElement !== end && document.activeElement !== this)) return;
  event.preventDefault();
  (event.shiftKey ? stops.at(-1) : stops[0])?.focus();
}
