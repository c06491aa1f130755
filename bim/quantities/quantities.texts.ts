/*
 * Holds the words of the quantities panel under the keys that its code asks for; the names in
 * braces are filled in by the caller and must match what it passes, and a text with one and other
 * has a form for each number.
 */
import { texts } from '../../base/texts';

export default texts({
  'qto.title': 'Quantities',
  'qto.open': 'Quantities',
  'qto.open.tip': 'Counts the elements and adds up their quantities, in groups.',
  'qto.group': 'Group by',
  'qto.group.then': 'Then by…',
  'qto.group.none': 'No groups',
  'qto.add': 'Add a quantity',
  'qto.add.none': 'The model states no quantities',
  'qto.remove': 'Remove {name}',
  'qto.selection': 'Only what is selected',
  'qto.download': 'Download as CSV',
  'qto.downloaded': '{name} is saved.',
  'qto.count': 'Elements',
  'qto.total': 'Total',
  'qto.leftout': '{name}: elements without a value',
  'qto.leftout.tip': { one: '{n} element has no value.', other: '{n} elements have no value.' },
  'qto.none': 'None',
  'qto.row.tip': 'Selects these elements',
  'qto.file': '{model} quantities.csv',
  'qto.empty': 'Select elements to count them.',
});
