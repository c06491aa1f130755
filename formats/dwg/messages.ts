/// What the library says: notes on a drawing and the reasons of its errors. It runs on the page, in workers
/// and without either, so it asks the page's catalogue first, where there is one, and else its own English.

import type { Text } from '../../base/texts';
import english from './messages.texts';

type Fills = Readonly<Record<string, string | number | null | undefined>>;

interface Catalogue {
  has(key: string): boolean;
  t(key: string, fills?: Fills): string;
}

/// The text of a key with its values filled in. A key without a text comes back as it is.
export function msg(key: string, fills: Fills = {}): string {
  const catalogue = (globalThis as { wjI18n?: Partial<Catalogue> }).wjI18n;
  if (typeof catalogue?.has === 'function' && catalogue.t && catalogue.has(key)) return catalogue.t(key, fills);
  return Object.hasOwn(english, key) ? worded((english as Record<string, Text>)[key], fills) : key;
}

/// "{name}" takes a value, "{{" and "}}" are braces; the forms are chosen by the value `n`.
export function worded(text: Text, fills: Fills): string {
  const pattern = typeof text === 'string' ? text : (text[`=${fills.n}`] ?? (Number(fills.n) === 1 ? text.one : undefined) ?? text.other);
  return pattern.replace(/\{\{|\}\}|\{([^{}]+)\}/g, (found, name?: string) => {
    if (name === undefined) return found[0];
    return Object.hasOwn(fills, name) ? String(fills[name] ?? found) : found;
  });
}

/// Gives a worker, which has no catalogue of its own, the person's texts.
export function speak(strings: Readonly<Record<string, Text>>): void {
  Object.assign(globalThis, {
    wjI18n: {
      has: (key: string) => Object.hasOwn(strings, key),
      t: (key: string, fills: Fills = {}) => worded(strings[key], fills),
    },
  });
}
