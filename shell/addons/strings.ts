/// An add-on's own texts: one file for each language in its "lang" folder, English first.

import { isRecord } from '../../base/tool-dispatcher';
import type { Text } from '../../base/texts';
import { wordsOfText } from '../texts/i18n';

/// Gives the content of a JSON file of the add-on, or nothing when it has none of that name.
export type StringFiles = (path: string) => Promise<unknown>;

export async function makeTexts(locale: string, read: StringFiles) {
  const tags = [...new Set(['en', locale.split('-')[0], locale])];
  const files = await Promise.all(tags.map((tag) => read(`lang/${tag}.json`).catch(() => null)));
  return makeT(Object.assign({}, ...files.filter(isRecord)) as Record<string, Text>, locale);
}

export function makeT(strings: Record<string, Text>, locale: string) {
  return (key: string, values?: Record<string, unknown>): string => (Object.hasOwn(strings, key) ? (wordsOfText(strings[key], values, locale) ?? key) : key);
}
