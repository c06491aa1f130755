/// How one linked file looks in one view, or in all of them.

import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { op, type Operation } from '../write/operation';
import { cleanLook, cleanTable, LINK_KINDS, LINK_STYLES, type LinkLook } from './link-look';
import { clearLinkLooks, setLinkLook } from './link-looks';
import { changeLinkIn, type ModelLink } from './model-links';

/**
 * `look` is what the view shows now, wherever it comes from; `own` decides whether the dialog
 * offers a reset.
 */
interface Shown {
  view: string; // key
  viewName: string;
  look: LinkLook;
  own: boolean; // only this view has it
}

/// The change that the person decided on, or nothing.
export async function editLinkLook(link: ModelLink, { view, viewName, look, own }: Shown): Promise<Operation | null> {
  const row = (label: string, field: HTMLElement) => h('label', { class: 'line' }, h('span', { class: 'grow' }, t(label)), field);
  const style = h('select', { class: 'select' }, LINK_STYLES.map((each) => h('option', { value: each, selected: each === look.style }, t(`links.look.${each}`))));
  const color = h('input', { type: 'color', value: look.color });
  // The limits match those that `cleanLook` applies. They only guide the input, and a number
  // outside them falls back to the standard pen.
  const pen = h('input', { class: 'input short', type: 'number', min: '0.05', max: '2', step: '0.05', value: String(look.pen) });
  const through = h('input', { type: 'range', min: '0', max: '100', step: '5', value: String(look.seeThrough) });
  const widths = LINK_KINDS.map((kind) => {
    // Where the model's own widths hold, the fields start blank, even if the look still carries a
    // table.
    const known = look.weights === 'table' ? look.table[kind] : undefined;
    const field = (which: 'cut' | 'view') =>
      h('input', { class: 'input short', type: 'number', min: '0.05', max: '2', step: '0.05', value: String(known?.[which] ?? ''), 'aria-label': `${t(`links.look.kind.${kind}`)}, ${t(`links.look.${which}`)}` });
    return { kind, cut: field('cut'), view: field('view') };
  });
  const colorRow = row('links.look.colour', color);
  const penRow = row('links.look.width', h('span', { class: 'line' }, pen, h('span', { class: 'muted' }, 'mm')));
  const table = h(
    'details',
    { open: look.weights === 'table' },
    h('summary', null, t('links.look.weights')),
    h('p', { class: 'muted' }, t('links.look.weights.tip')),
    h(
      'table',
      { class: 'table' },
      h('thead', null, h('tr', null, h('th'), h('th', null, t('links.look.cut')), h('th', null, t('links.look.view')))),
      h('tbody', null, widths.map(({ kind, cut, view: seen }) => h('tr', null, h('td', null, t(`links.look.kind.${kind}`)), h('td', null, cut), h('td', null, seen)))),
    ),
  );
  // colours and pens are for drawings, glass is for the 3D view
  const throughRow = row('links.look.through', through);
  const drawing = view !== '3d';
  // In a drawing, the colour row shows for the styles "color" and "pen", the width only for "pen",
  // and the table for all but "pen", because there one pen draws every line. In 3D only the slider
  // remains.
  const show = () => {
    colorRow.hidden = !drawing || (style.value !== 'color' && style.value !== 'pen');
    penRow.hidden = !drawing || style.value !== 'pen';
    table.hidden = !drawing || style.value === 'pen';
    throughRow.hidden = drawing;
  };
  style.onchange = show;
  // Run once by hand, since `onchange` does not fire for the style that is set at the start.
  show();

  const answer = await openDialog({
    title: t('links.look.title', { name: link.name, view: viewName }),
    class: 'links-look',
    size: 'small',
    content: h('div', { class: 'stack' }, row('links.look.style', style), colorRow, penRow, throughRow, table),
    buttons: [...(own ? [{ id: 'reset', label: t('links.look.reset'), kind: 'plain' as const }] : []), { id: 'all', label: t('links.look.all'), kind: 'plain' }, { id: 'here', label: t('links.look.here') }],
  }).closed;
  // Closing the dialog without a button changes nothing.
  if (!answer) return null;
  // Null takes the view's own look away, after which the link's general look holds there again.
  if (answer === 'reset') return setLinkLook(view, link.id, null);
  // Kinds with both fields blank are left out. The values are still texts, which `cleanTable`
  // turns into numbers; if only the cut is given, say 0.5, it serves for the view as well.
  const filled = Object.fromEntries(widths.flatMap(({ kind, cut, view: seen }) => (cut.value || seen.value ? [[kind, { cut: cut.value, view: seen.value }]] : [])));
  // Applying a look also makes a hidden link visible. With no width filled in, the weights go back
  // to those of the model. `cleanLook` gives null only for what is not a record, so the `!` holds.
  const wanted = cleanLook({ ...look, show: true, style: style.value, color: color.value, pen: pen.value, seeThrough: Number(through.value), weights: Object.keys(filled).length ? 'table' : 'model', table: cleanTable(filled) })!;
  if (answer === 'here') return setLinkLook(view, link.id, wanted);
  return op((w) => {
    // A view's own look wins over that of the link, so the single ones must go or those views
    // would keep their old look. Both steps are in one operation.
    clearLinkLooks(w, link.id);
    changeLinkIn(w, link.id, { look: wanted });
  });
}
