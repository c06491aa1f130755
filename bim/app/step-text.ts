import { t } from '../../shell/texts/i18n';
import type { EditorChange } from '../model/editor';
import { propertyLabel } from '../core/element-rows';

/// A step in words: what, what was done to it, and by whom.
export function stepText({ label, verb, kind, by, children = [] }: Pick<EditorChange, 'label' | 'verb' | 'kind' | 'by' | 'children'>): string {
  // a value that was typed has only its property's name, for one element as for several
  const typed = kind === 'attr' || kind === 'prop' || (kind === 'group' && children.some((each) => each.label === label && /^(attr|prop)$/.test(each.kind)));
  const what = (typed ? propertyLabel(label) : label) || t('history.step', { kind });
  const done = verb || (typed ? t('model.verb.changed') : '');
  const text = done ? t('history.what', { what, verb: done }) : what;
  const who = by?.name ?? by?.id;
  return who && !text.startsWith(who) ? t('history.by', { who, what: text }) : text;
}
