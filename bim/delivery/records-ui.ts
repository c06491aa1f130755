/// The list of shop drawings and site instructions, newest first, with the elements that each is about.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { writerOf } from '../core/writer-of';
import { person } from '../checks/issues/make-issues';
import { dayText, today } from '../planning/days';
import type { Operation, OpResult } from '../write/operation';
import { addSiteRecord, describeSiteRecord, isOverdue, readSiteRecords, resubmit, reviewSiteRecord, type SiteKind, type SiteRecord, STATES } from './records';

/**
 * Builds the table in which site records are read, edited and added. The outer function binds the
 * app and a save callback and gives back a render function, which reads the records of the current
 * model afresh on every call. Controls don't change a record themselves: each hands a function
 * that makes an operation from records.ts to the save callback. The kind chosen for the next
 * record lives outside the render function, so it survives a new drawing of the table.
 */
const [againIcon, emptyIcon] = iconNames('repeat', 'clipboard-text');

export function siteRecords(app: HalvynContext, save: (make: () => Operation<OpResult>, label: string) => Promise<boolean>): () => HTMLElement {
  const { t } = app;
  const put = (make: () => Operation<OpResult>) => save(make, 'site.label');
  // Worked out at each call, so a page left open past midnight stamps and compares with the new
  // day.
  const now = () => dayText(today());

  // The current model may be asserted here because rows are made after the render function has
  // found records in it.
  const row = (record: SiteRecord) => {
    const { id, ref, rev, kind, status, elements } = record;
    const { keyBase } = app.cur()!.model;
    const w = writerOf(app.cur()!);
    const field = (name: 'title' | 'trade' | 'due' | 'cost' | 'time') => {
      const input = h('input', { class: 'input small', type: name === 'due' ? 'date' : 'text', value: record[name], 'aria-label': `${t(`site.col.${name}`)}: ${ref}` });
      // Sends just the field that changed; describeSiteRecord keeps the stored values of the
      // others.
      input.onchange = () => void put(() => describeSiteRecord(id, { [name]: input.value }));
      return h('td', null, input);
    };
    const state = h('select', { class: 'select small', 'aria-label': `${t('site.col.status')}: ${ref}` }, STATES[kind].map((each) => h('option', { value: each, selected: each === status }, t(`site.status.${each}`))));
    // Choosing a state also adds a review with the author and the day, which becomes the tooltip
    // of this cell.
    state.onchange = () => void put(() => reviewSiteRecord(id, state.value, { by: person.facts().author, on: now() }));
    const last = record.reviews.at(-1);
    // An instruction fills the cost and time columns; a drawing gets two blank cells instead, so
    // that the row keeps the eight columns of the head. The element button turns GlobalIds back
    // into viewer keys by adding the model's keyBase to the line, and passes over elements that
    // the model no longer has.
    return h(
      'tr',
      { class: isOverdue(record, now()) ? 'late' : '' },
      h('td', { 'data-tip': t(`site.kind.${kind}`) }, rev ? `${ref} ${rev}` : ref),
      field('title'),
      field('trade'),
      field('due'),
      h('td', { class: 'site-state', 'data-tip': last ? t('site.last', { state: t(`site.status.${last.state}`), by: last.by || '–', on: last.on }) : null }, state,
        status === 'revise' && h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('site.again', { ref }), 'data-tip': t('site.again', { ref }), onclick: () => void put(() => resubmit(id, { on: now() })) }, icon(againIcon, 'small'))),
      ...(kind === 'instruction' ? [field('cost'), field('time')] : [h('td'), h('td')]),
      h('td', { class: 'number' }, elements.length ? h('button', { type: 'button', 'data-tip': t('cost5d.row.tip'), onclick: () => app.select(elements.flatMap((guid) => { const line = w.productByGuid(guid); return line ? [keyBase + line] : []; })) }, elements.length) : '–'),
    );
  };

  let kind: SiteKind = 'instruction';
  const adding = () => {
    const choice = h('select', { class: 'select small', 'aria-label': t('site.col.kind') }, (['instruction', 'shop-drawing'] as const).map((each) => h('option', { value: each, selected: each === kind }, t(`site.kind.${each}`))));
    choice.onchange = () => (kind = choice.value as SiteKind);
    const title = h('input', { class: 'input small', placeholder: t('site.new'), 'aria-label': t('site.new') });
    const add = () => {
      const entry = app.cur();
      // A blank title puts the cursor back into the input and saves nothing.
      if (!entry || !title.value.trim()) return title.focus();
      const w = writerOf(entry);
      const picked = [...app.ST.viewer.selection].filter((key) => app.entryOf(key) === entry).flatMap((key) => w.guidOf(key - entry.model.keyBase) ?? []);
      void put(() => addSiteRecord({ kind, title: title.value, elements: picked, by: person.facts().author, on: now() }));
    };
    title.onkeydown = (event) => void (event.key === 'Enter' && add());
    return h('div', { class: 'line' }, choice, title, h('button', { type: 'button', class: 'button small', 'data-tip': t('site.add.tip'), onclick: add }, t('site.add')));
  };

  return () => {
    const entry = app.cur();
    const records = entry ? readSiteRecords(writerOf(entry)) : [];
    // The input row stands in the empty view too; without it there would be no way here to make
    // the first record.
    if (!records.length) return h('div', { class: 'empty' }, icon(emptyIcon), h('p', null, t('site.empty')), adding());
    return h(
      'table',
      { class: 'table' },
      h('thead', null, h('tr', null, (['ref', 'title', 'trade', 'due', 'status', 'cost', 'time', 'elements'] as const).map((column) => h('th', { class: column === 'elements' ? 'number' : '' }, t(`site.col.${column}`))))),
      h('tbody', null, records.map(row)),
      h('tfoot', null, h('tr', null, h('td', { colSpan: 8 }, adding()))),
    );
  };
}
