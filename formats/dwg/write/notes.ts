/// The words of the writing report: the page's catalogue first, then English.

import type { Text } from '../../../base/texts';
import { msg, worded } from '../messages';
import english from './notes.texts';

export function note(key: keyof typeof english, fills: Readonly<Record<string, string | number>>): string {
  const found = msg(key, fills);
  return found === key ? worded(english[key] as Text, fills) : found;
}
