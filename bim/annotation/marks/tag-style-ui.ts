/// The project's tags of doors and windows: their frame, and what stands under the mark.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { DrawKit } from '../../plan/draw/kit';
import { op } from '../../write/operation';
import { writeRows } from '../../write/rows';
import { readPlanAnnos, rewriteIn } from '../notes/plan-annos';
import { OPENING_FIELDS, openingFormulaProblem, SECOND, SHAPES, TAG_STYLES, type TagStyle, type TagStyles } from './tag-styles';

/**
 * Lets the user choose a frame and a second line for doors and for windows in one dialog, and
 * commits both as one operation. Each kind has a form that fills itself from the current style,
 * checks its own input and reads it back. The forms are read only after the dialog has closed with
 * 'ok'. The operation needs the styles from before as well as the new ones, since it tells by them
 * which placed marks follow.
 */
type Kind = keyof TagStyles;
const KINDS: readonly Kind[] = ['door', 'window'];

/// Writes the styles. Tags that had the project's frame get the new one.
export const changeTagStyles = (before: TagStyles, styles: TagStyles) =>
  op((w) => {
    // Each mark keeps a shape of its own, so a new style alone would leave it as it was. If doors
    // go from circle to box, a door mark with a circle becomes a box, and one with a pill stays. A
    // change of the second line rewrites no mark.
    for (const anno of readPlanAnnos(w)) {
      const kind = anno.issue ? undefined : KINDS.find((each) => each === anno.of);
      if (!anno.issue && kind && anno.kind === 'mark' && anno.shape === before[kind].shape && styles[kind].shape !== before[kind].shape) rewriteIn(w, anno, { ...anno, shape: styles[kind].shape });
    }
    return writeRows(w, TAG_STYLES, Object.entries(styles));
  });

export async function askTagStyles(kit: DrawKit, now: TagStyles): Promise<void> {
  const { t } = kit;
  const problem = h('p', { class: 'tag-style-problem', role: 'alert' });
  const forms = KINDS.map((kind) => formFor(kit, kind, now[kind]));
  const { closed } = openDialog({
    title: t('annos.style.title'),
    size: 'small',
    content: h('div', { class: 'stack' }, h('p', null, t('annos.style.lede')), ...forms.map(({ element }) => element), problem),
    buttons: [{ id: '', label: t('annos.text.cancel') }, { id: 'ok', label: t('annos.text.save') }],
    accept(answer) {
      // The first problem, doors before windows, both shows in the alert and decides the answer.
      // Cancel empties it, so wrong input can't hold the user back.
      problem.textContent = answer === 'ok' ? (forms.map(({ problem: why }) => why()).find(Boolean) ?? '') : '';
      return !problem.textContent;
    },
  });
  if ((await closed) !== 'ok') return;
  const styles = Object.fromEntries(forms.map(({ kind, read }) => [kind, read()])) as TagStyles;
  kit.commit(changeTagStyles(now, styles), { label: t('annos.style.title'), verb: t('model.verb.changed') });
}

function formFor({ t }: DrawKit, kind: Kind, { shape, second }: TagStyle) {
  const choice = (label: string, values: readonly (readonly [string, string])[], value: string) => {
    const select = h('select', { class: 'select', 'aria-label': `${t(`annos.style.${kind}`)}: ${label}` }, values.map(([each, words]) => new Option(words, each)));
    // Set once the options exist, as a select takes only a value that one of them has.
    select.value = value;
    return select;
  };
  const frame = choice(t('annos.mark.shape'), SHAPES.map((each) => [each, t(`annos.shape.${each}`)]), shape);
  // Splits the stored text for two fields: 'p:Pset_DoorCommon.FireRating' gives 'p:' to the select
  // and the rest to the input, while 'size' stays whole. From here on, a colon at the end means
  // that the input counts.
  const typed = /^[pf]:/.test(second) ? second.slice(0, 2) : second;
  const line = choice(t('annos.style.second'), [...SECOND.map((each) => [each, t(`annos.second.${each || 'none'}`)] as const), ['p:', t('annos.second.property')], ['f:', t('annos.second.formula')]], typed);
  const text = h('input', { class: 'input', value: typed.endsWith(':') ? second.slice(2) : '', autocomplete: 'off', spellcheck: false });
  const follow = () => {
    text.hidden = !line.value.endsWith(':');
    text.placeholder = line.value === 'p:' ? 'Pset_DoorCommon.FireRating' : 'width * height';
    text.setAttribute('aria-label', line.selectedOptions[0]?.textContent ?? '');
    text.title = line.value === 'f:' ? t('annos.style.fields', { fields: OPENING_FIELDS.join(', ') }) : '';
  };
  line.addEventListener('change', follow);
  // Setting a select's value from code fires no change event, so the first state needs this call.
  follow();
  return {
    kind,
    element: h('fieldset', { class: 'tag-style' }, h('legend', null, t(`annos.style.${kind}`)), h('label', null, h('span', null, t('annos.mark.shape')), frame), h('label', null, h('span', null, t('annos.style.second')), line), text),
    read: (): TagStyle => ({ shape: frame.value as TagStyle['shape'], second: line.value.endsWith(':') ? `${line.value}${text.value.trim()}` : line.value }),
    problem(): string {
      // Wants something on both sides of a dot: 'Pset.X' passes, 'FireRating' and 'Pset.' don't.
      if (line.value === 'p:' && !/^.+\../.test(text.value.trim())) return t('annos.style.err.property');
      const found = line.value === 'f:' ? openingFormulaProblem(text.value) : null;
      return found ? t(`tag.formula.${found.code}`, { at: found.at, n: 500 }) : '';
    },
  };
}
