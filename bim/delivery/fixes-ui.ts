/// Missing marks and names in one list: each with a proposal that can be typed over, written as one step.

import { openDialog } from '../../shell/dialogs/dialog';
import { busy } from '../../shell/busy/busy';
import { h } from '../../shell/look/h';
import { commit } from '../core/commit';
import type { HalvynContext } from '../core/state';
import { writeCells } from '../quantities/cells/cells';
import { writerOf } from '../core/writer-of';
import { findFixes, type Fix } from './fixes';

/**
 * Looks for missing marks and names in the current model, shows the proposals in a dialog and
 * commits what is left in the fields as one change. `fields` ties each proposal to its input:
 * `row` fills it while the dialog is built, and `typed` reads it for the check on accepting and
 * again for the commit. Proposals beyond MOST get no field and so can't be written in this round.
 */
const MOST = 500; // in one go

export async function openFixes(app: HalvynContext): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return;
  const found = await busy({ title: t('lod.fix.looking') }, () => findFixes(entry, t));
  // The search takes a while; if another model is current by now, these proposals don't belong to
  // it.
  if (entry !== app.cur()) return;
  if (!found.length) return app.status(t('lod.fix.none'), false, true);
  const fields = new Map<Fix, HTMLInputElement>();
  const show = (guid: string) => {
    const id = writerOf(entry).productByGuid(guid);
    // The id is looked up by guid on each focus, and an element that isn't found leaves the
    // selection alone.
    if (id !== null) app.select([entry.model.keyBase + id], { frame: true });
  };
  const row = (fix: Fix) => {
    const field = h('input', { class: 'input', value: fix.proposed, maxLength: 80, 'aria-label': `${fix.label}: ${t(`lod.fix.${fix.kind}`)}`, onfocus: () => show(fix.guid) });
    fields.set(fix, field);
    return h('tr', null, h('td', null, fix.label), h('td', null, t(`lod.fix.${fix.kind}`)), h('td', { class: 'muted' }, fix.before || '–'), h('td', null, field));
  };
  const error = h('p', { class: 'bad', role: 'alert' });
  // Emptying a field skips the element and doesn't erase its value. With 'D1' in place, ' D1 '
  // gives no edit, while 'D2 ' is written as 'D2'.
  const typed = () => [...fields].flatMap(([{ guid, kind, before }, { value }]) => (value.trim() && value.trim() !== before ? [{ guid, kind, value: value.trim() }] : []));
  const answer = await openDialog({
    title: t('lod.fix.title'),
    size: 'wide',
    content: h(
      'div',
      { class: 'stack' },
      h('p', { class: 'muted' }, t('lod.fix.how')),
      h('table', { class: 'table' }, h('thead', null, h('tr', null, ['element', 'what', 'now', 'new'].map((name) => h('th', null, t(`lod.fix.col.${name}`))))), h('tbody', null, found.slice(0, MOST).map(row))),
      found.length > MOST && h('p', { class: 'muted' }, t('lod.fix.more', { n: found.length - MOST })),
      error,
    ),
    buttons: [{ id: 'write', label: t('lod.fix.write') }],
    accept() {
      error.textContent = typed().length ? '' : t('lod.fix.nothing');
      return typed().length > 0;
    },
  }).closed;
  // Closing the dialog in another way writes nothing.
  if (answer !== 'write') return;
  const { result, problem } = await commit(app, writeCells(typed()), { label: t('lod.fix.title'), verb: 'model.verb.changed' });
  app.status(problem || t('lod.fix.applied', { n: result?.cells ?? 0 }), !!problem, true);
}
