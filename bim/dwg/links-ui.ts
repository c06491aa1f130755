/// The files that a drawing refers to, drawings and pictures: which are there, and a way to add the others.

import { icon } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';

export interface Reference {
  name: string;
  where: string; // empty while it is missing
}

/**
 * Gives null when the drawing refers to nothing, so the caller must be ready for no section. The
 * element shows the references as they were when it was built and has no refresh: after files are
 * added it must be made again. Without `choose` the folder button is left out.
 */
export function linksPanel(drawings: readonly Reference[], pictures: readonly Reference[], add: () => void, choose: (() => void) | null): HTMLElement | null {
  if (!drawings.length && !pictures.length) return null;
  // An empty group gives false instead of its title and rows.
  const rows = (title: string, references: readonly Reference[]) =>
    references.length > 0 && [
      h('p', { class: 'links-title' }, title),
      references.map(({ name, where }) => h('div', { class: 'item link' }, icon(where ? 'check' : 'alert-triangle', 'small'), h('span', { 'data-tip': name }, name), h('em', null, where || t('dwg.links.missing')))),
    ];
  // One missing file in either group is enough to bring the buttons.
  const missing = [...drawings, ...pictures].some(({ where }) => !where);
  return h(
    'details',
    { class: 'section', open: true },
    h('summary', null, t('dwg.links')),
    rows(t('dwg.links.drawings'), drawings),
    rows(t('dwg.pictures'), pictures),
    missing && h('div', { class: 'links-add' }, h('button', { type: 'button', class: 'button small', onclick: add }, t('dwg.links.add')), choose && h('button', { type: 'button', class: 'button small', onclick: choose }, t('dwg.links.folder'))),
  );
}
