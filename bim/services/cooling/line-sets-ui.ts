/// The table of refrigerant lines that a model takes from the maker of its units.

import { ACR_SIZES } from '../../../engines/flow';
import { openDialog } from '../../../shell/dialogs/dialog';
import { rowList } from '../../../shell/dialogs/row-list';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import type { DrawKit } from '../../plan/draw/kit';
import { cleanLineSets, modelLineSets, saveLineSets, TYPICAL, type LineSetRow } from './line-sets';
import '../specs/specs.css';

/**
 * Lets the user edit a model's refrigerant line table in a dialog and writes it back as one
 * commit. The rows start from the model's own table, or from TYPICAL when it has none. On accept
 * they are read back, checked by cleanLineSets and handed to saveLineSets. A rejected table names
 * its problem under the rows and keeps the dialog open, so a table that fails the check never
 * reaches the commit.
 */
export async function openLineSets(kit: () => DrawKit): Promise<void> {
  const own = modelLineSets(kit().writer());
  const tube = (label: string, value = '1/4') => h('select', { class: 'select grow', 'aria-label': label }, ACR_SIZES.map((size) => h('option', { value: size, selected: size === value }, `${size}"`)));
  const rows = rowList<LineSetRow>(t('hvac.lines'), own ?? TYPICAL, ({ upTo, liquid, gas }) => {
    const kw = h('input', { class: 'input', inputMode: 'decimal', 'aria-label': t('hvac.lines.kw'), value: upTo === undefined ? '' : String(upTo) });
    const [one, two] = [tube(t('mep.eq.f.liquidline'), liquid), tube(t('mep.eq.f.gasline'), gas)];
    // The capacity goes on as typed text, despite the cast, because cleanLineSets parses it: "5,6"
    // becomes 5.6 there. A row with a blank capacity reads as null.
    return { cells: [kw, one, two], read: () => (kw.value.trim() ? ({ upTo: kw.value, liquid: one.value, gas: two.value } as unknown as LineSetRow) : null) };
  });
  const problem = h('p', { class: 'spec-problem', role: 'alert', hidden: true });
  await openDialog({
    title: t('hvac.lines'),
    content: h('div', { class: 'stack' }, h('div', { class: 'spec-heads' }, [t('hvac.lines.kw'), t('mep.eq.f.liquidline'), t('mep.eq.f.gasline')].map((words) => h('span', null, words))), rows.element, problem),
    buttons: [...(own ? [{ id: 'typical', label: t('hvac.lines.typical') }] : []), { id: 'keep', label: t('mep.spec.keep') }],
    accept(button) {
      // Null rows are stored as an empty text, which modelLineSets takes as no table, so the model
      // follows TYPICAL again.
      const found = button === 'typical' ? { rows: null, error: undefined } : cleanLineSets(rows.read());
      problem.hidden = !found.error;
      if (found.error !== undefined) {
        problem.textContent = t(found.error, { row: (found as { row?: number }).row });
        return false;
      }
      return !!kit().commit(saveLineSets((found as { rows: LineSetRow[] | null }).rows), { label: t('hvac.lines'), verb: t('model.verb.changed') });
    },
  }).closed;
}
