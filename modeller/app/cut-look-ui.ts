/// Asks how cuts through a group or a tag look: as usual, or in a style of the model, which is changed here too.

import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import type { Model } from '../model/model';
import { addStyle, deleteStyle, editStyle } from '../model/section-styles';

/// Gives what makes the answer hold in the model: it gives the style's id, or nothing for the usual look.
export async function askCutLook(model: Model, current: number | undefined): Promise<((model: Model) => number | undefined) | null> {
  const { sectionStyles } = model;
  const which = h('select', { class: 'select', autofocus: true }, [['', t('wexlan.section.plain')], ...sectionStyles.map(({ id, name }) => [String(id), name]), ['new', t('wexlan.section.new')]].map(([value, name]) => h('option', { value, selected: value === String(current ?? '') }, name)));
  const name = h('input', { class: 'input', type: 'text' });
  const fill = h('input', { type: 'color' });
  const outline = h('input', { type: 'color' });
  const weight = h('input', { class: 'input', type: 'number', min: '0.5', max: '12', step: '0.5' });
  const field = (label: string, input: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), input);
  const own = h('div', { class: 'stack' }, field('wexlan.info.name', name), field('wexlan.section.fill', fill), field('wexlan.section.outline', outline), field('wexlan.section.weight', weight));
  const show = () => {
    const style = sectionStyles.find(({ id }) => String(id) === which.value);
    own.hidden = !which.value;
    [name.value, fill.value, outline.value, weight.value] = [style?.name ?? '', style?.fill ?? '#b5533c', style?.outline ?? '#17202b', String(style?.weight ?? 2.5)];
  };
  which.onchange = show;
  show();
  const chosen = sectionStyles.length ? [{ id: 'delete', label: t('wexlan.delete'), kind: 'danger' as const }] : [];
  const answer = await openDialog({ title: t('wexlan.section'), size: 'small', content: h('div', { class: 'stack' }, field('wexlan.section.look', which), own), buttons: [...chosen, { id: 'ok', label: t('wexlan.ok') }], accept: (id) => id !== 'delete' || Number(which.value) > 0 }).closed;
  const id = Number(which.value) || undefined;
  if (answer === 'delete') {
    return (now) => {
      deleteStyle(now, id!);
      return id === current ? undefined : current;
    };
  }
  if (answer !== 'ok') return null;
  const look = { name: name.value, fill: fill.value, outline: outline.value, weight: weight.valueAsNumber };
  return (now) => {
    if (which.value === 'new') return addStyle(now, look).id;
    if (id) editStyle(now, id, look);
    return id;
  };
}
