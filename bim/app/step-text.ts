import { t } from '../../shell/texts/i18n';
import type { EditorChange } from '../model/editor';

/// A step in words: what, what was done to it, and by whom.
export function stepText({ label, verb, kind, by }: Pick<EditorChange, 'label' | 'verb' | 'kind' | 'by'>): string {
  const what = label || t('history.step', { kind });
  const text = verb ? t('history.what', { what, verb }) : what;
  const who = by?.name ?? by?.id;
  return who && !text.startsWith(who) ? t('history.by', { who, what: text }) : text;
}
