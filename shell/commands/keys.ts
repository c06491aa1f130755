/// Keys as texts: "Ctrl+Shift+S". Ctrl stands for the Command key on a Mac, so that one text serves
/// every machine; only `keysLabel` shows the difference.

const ORDER = ['Ctrl', 'Alt', 'Shift'];

/// The part of a key event that is read.
export interface KeyPress {
  key: string;
  code?: string;
  ctrlKey?: boolean;
  metaKey?: boolean;
  altKey?: boolean;
  shiftKey?: boolean;
}

/// The event's keys, or an empty text while only Ctrl, Alt or Shift is down.
export function keysOf(press: KeyPress): string {
  const key = keyName(press);
  if (!key) return '';
  const held = [press.ctrlKey || press.metaKey, press.altKey, press.shiftKey];
  return [...ORDER.filter((_, at) => held[at]), key].join('+');
}

/// The same keys in the one order and spelling, or an empty text when it names no key.
export function cleanKeys(text: string): string {
  // "Ctrl++" names the plus key
  const parts = text.trim().replace(/(^|\+)\+$/, '$1Plus').split(/\s*\+\s*/);
  const key = parts.pop() ?? '';
  const held = parts.map((part) => ORDER.find((name) => name.toLowerCase() === (ALSO[part.toLowerCase()] ?? part.toLowerCase())));
  if (!key || held.includes(undefined) || ALSO[key.toLowerCase()]) return '';
  return [...ORDER.filter((name) => held.includes(name)), spelled(key)].join('+');
}

/// The keys as the person's keyboard names them.
export function keysLabel(keys: string, mac = onMac()): string {
  if (!mac) return keys.replace(/Plus$/, '+');
  return keys
    .split('+')
    .map((part) => MAC[part] ?? part)
    .join('');
}

const MAC: Record<string, string> = { Ctrl: '⌘', Alt: '⌥', Shift: '⇧', Enter: '↩', Backspace: '⌫', Delete: '⌦', Plus: '+' };
const ALSO: Record<string, string> = { cmd: 'ctrl', meta: 'ctrl', control: 'ctrl', option: 'alt', ctrl: 'ctrl', alt: 'alt', shift: 'shift' };
const SHORT: Record<string, string> = { ' ': 'Space', '+': 'Plus', Escape: 'Esc', ArrowUp: 'Up', ArrowDown: 'Down', ArrowLeft: 'Left', ArrowRight: 'Right' };
const SILENT = /^(Control|Shift|Alt|Meta|AltGraph|CapsLock|Dead|Process|Unidentified|Fn.*)$/;

function keyName({ key, code = '', altKey, shiftKey }: KeyPress): string {
  // Shift and Alt change what a key types, and other alphabets have no Latin letters: there the place
  // of the key counts
  const placed = /^(?:Key([A-Z])|Digit(\d))$/.exec(code);
  if (placed?.[1] && (altKey || !/^[a-z]$/i.test(key))) return placed[1];
  if (placed?.[2] && (altKey || shiftKey)) return placed[2];
  return SILENT.test(key) ? '' : spelled(key);
}

function spelled(key: string): string {
  if (SHORT[key]) return SHORT[key];
  return key.length === 1 ? key.toUpperCase() : key[0].toUpperCase() + key.slice(1);
}

function onMac(): boolean {
  return typeof navigator !== 'undefined' && /^mac/i.test(navigator.platform ?? '');
}
