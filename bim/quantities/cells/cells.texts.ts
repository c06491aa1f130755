/*
 * Holds the wording for editing schedule cells: tips, names of undo steps, the outcome of a paste
 * and two refusals. The skip phrases are keyed by the reasons that planPaste counts, and start in
 * small letters because they are fitted in where a sentence has {why}.
 */
import { texts } from '../../../base/texts';

/**
 * A new skip reason needs a phrase here under its own name. In the partial result {n} counts
 * changed cells and {m} those left alone, so the two must not be swapped.
 */
export default texts({
  'sched.cell.tip': 'Type to change it, or paste cells from a spreadsheet.',
  'sched.cell.first.tip': 'Selects the element. Type to change this, or paste cells from a spreadsheet.',
  'sched.cell.edit': '{column} of {row}',
  'sched.cell.undo': '{column}',
  'sched.cell.undo.paste': 'Pasted cells',
  'sched.cell.pasted': { one: 'One cell is changed.', other: '{n} cells are changed.' },
  'sched.cell.pasted.some': { one: 'One cell is changed, {m} left as they were: {why}.', other: '{n} cells are changed, {m} left as they were: {why}.' },
  'sched.cell.pasted.same': 'Nothing is changed: the cells say the same.',
  'sched.cell.pasted.none': 'Nothing is changed: {why}.',
  'sched.cell.skip.outside': { one: 'one runs past the schedule', other: '{n} run past the schedule' },
  'sched.cell.skip.total': { one: 'one heads or adds up rows', other: '{n} head or add up rows' },
  'sched.cell.skip.several': { one: 'one stands for several elements', other: '{n} stand for several elements' },
  'sched.cell.skip.fixed': { one: 'one is worked out', other: '{n} are worked out' },
  'sched.cell.skip.value': { one: 'one value doesn’t fit', other: '{n} values don’t fit' },
  'sched.cell.skip.refused': { one: 'one is refused by the model', other: '{n} are refused by the model' },
  'sched.cell.err.none': 'None of the cells could be changed.',
  'sched.cell.err.mark': 'This element has no place for a mark.',
});
