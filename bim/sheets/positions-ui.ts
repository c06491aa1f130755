/// Puts the views of several saved sheets into the same places, as one step.

import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { wordsOf } from '../core/words-of';
import type { DrawKit } from '../plan/draw/kit';
import type { ProjectViews } from '../views/project-views';
import { moveSheetViews, readSheetPositions, type Sheet, type SheetMove } from '../views/records/sheets';
import type { Operation } from '../write/operation';
import type { SheetDesk } from './desk';
import { applyPosition } from './positions';
import { sheetOrder } from './sheet-sets';
import './sheets.css';

export function openApplyPositions(app: HalvynContext, views: ProjectViews, desk: SheetDesk, kit: DrawKit): void {
  const { t } = app;
  const w = views.writer();
  if (!w) return app.status(t('model.sh.nomodel'), true);
  const positions = readSheetPositions(w);
  const nameOf = ({ number, title }: Sheet) => [number, title].filter(Boolean).join(' ') || t('model.sh.untitled');
  const choice = h('select', { class: 'select' }, positions.map(({ id, name }) => h('option', { value: id }, name)));
  // The boxes live as long as the dialog, so the ticks are still there after applying.
  const rows = sheetOrder(views.now.sheets, { by: 'number' }).map((sheet) => ({ sheet, box: h('input', { type: 'checkbox' }) }));
  const told = h('p', { role: 'status' });
  const apply = async () => {
    const position = positions.find(({ id }) => id === choice.value);
    const chosen = rows.filter(({ box }) => box.checked).map(({ sheet }) => sheet);
    // Also the way out when the project has no positions, as the list is then empty and finds
    // none.
    if (!position || !chosen.length) return void (told.textContent = t('model.sp.choose'));
    // Moves of all chosen sheets are gathered first and committed together, so they are refused or
    // done as one.
    const moves: SheetMove[] = [];
    const off: string[] = [];
    let skipped = 0;
    for (const sheet of chosen) {
      const found = applyPosition(position, sheet, await desk.compose(sheet));
      // The offsets run from where compose puts a view: one at x 80 whose place is at x 100 gets a
      // dx of 20. Views already in place give no move and aren't counted as skipped.
      moves.push(...found.moves.map((move) => ({ sheet: sheet.id, ...move })));
      skipped += found.skipped;
      // This only warns; the moves of such a sheet are committed all the same.
      if (found.off) off.push(sheet.number || nameOf(sheet));
    }
    let refused = '';
    // With every view in place or skipped there is nothing to commit, and the message below
    // reports 0 moves.
    if (moves.length) kit.commit(moveSheetViews(moves) as Operation, { label: position.name, verb: t('model.verb.changed'), onError: (error) => (refused = wordsOf(error)) });
    desk.sources.carryOver();
    // Marked as bad for a refusal, and also for moves that were made but leave a view beside the
    // paper.
    told.classList.toggle('bad', !!refused || off.length > 0);
    // A refusal stands alone. Otherwise the counts follow one another, and a count of 0 is falsy
    // and drops out, so skipped and off-paper views are mentioned only if there are some.
    told.textContent = refused || [t('model.sp.result', { name: position.name, n: moves.length, sheets: chosen.length }), skipped && t('model.sp.skipped', { n: skipped }), off.length && t('model.sp.off', { sheets: off.join(', ') })].filter(Boolean).join(' ');
  };
  openDialog({
    title: t('model.sp.title'),
    content: h(
      'div',
      { class: 'stack' },
      h('p', null, t(positions.length ? 'model.sp.lede' : 'model.sp.none')),
      h('label', { class: 'field' }, h('span', null, t('model.sp.name')), choice),
      h('ul', { class: 'set-sheets' }, rows.map(({ sheet, box }) => h('li', null, h('label', { class: 'field check' }, box, h('span', null, nameOf(sheet)))))),
      told,
    ),
    buttons: [{ id: '', label: t('sheet.close') }, { id: 'apply', label: t('model.sp.apply') }],
    async accept(answer) {
      if (answer) await apply();
      // Close has the empty id, so its answer gives true and lets the dialog go; 'apply' gives
      // false.
      return !answer; // it stays, to say what was done
    },
  });
}
