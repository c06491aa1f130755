/*
 * Supplies the wording for opening a schedule and for the faults found in its lines, looked up by
 * key.
 */
import { texts } from '../../base/texts';

/**
 * Names in braces are filled with values passed along with the key, so renaming one means changing
 * its callers too. An entry with one and other is chosen by number.
 */
export default texts({
  'fd.open': 'Open a schedule…',
  'fd.start': 'Begin with a week per storey',
  'fd.files': 'Construction schedules',
  'fd.none': 'The file has no tasks.',
  'fd.loaded': { one: '{file} has one task.', other: '{file} has {n} tasks.' },
  'fd.err.head': 'The first row must name the columns Task, Start and Finish.',
  'fd.err.name': 'Line {line}: the task has no name.',
  'fd.err.start': 'Line {line}: “{value}” is no date like 2026-09-22.',
  'fd.err.finish': 'Line {line}: “{value}” is no date like 2026-09-22.',
  'fd.err.order': 'Line {line}: {task} ends before it starts.',
  'fd.err.preds': 'Line {line}: “{value}” is no predecessor like 12FS+3d.',
  'fd.err.needs': 'Line {line}: “{value}” is no resource like Crane:1.',
  'fd.err.many': 'Only the lines up to {line} are read.',
  'fd.err.nofield': 'Line {line}: elements have no field “{field}”.',
  'fd.err.nomatch': 'Line {line}: no element has the {field} “{value}”.',
});
