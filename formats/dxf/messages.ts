/// What the DXF reader says, in the words of the page's catalogue where there is one, and else in English.

import type { Text } from '../../base/texts';
import { msg as inCatalogue, worded } from '../dwg/messages';
import english from './messages.texts';

export const MESSAGES: Readonly<Record<string, Text>> = english;

export function msg(key: string, fills: Readonly<Record<string, string | number | null>> = {}): string {
  const found = inCatalogue(key, fills);
  return found === key && Object.hasOwn(MESSAGES, key) ? worded(MESSAGES[key], fills) : found;
}
