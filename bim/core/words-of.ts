/// What an error says to the person. A refusal carries the key of its text.

import { Refusal } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';

export function wordsOf(error: unknown): string {
  if (error instanceof Refusal) return error.message === error.key ? t(error.key, error.fill) : error.message;
  return error instanceof Error ? error.message : String(error);
}
