/*
 * English texts for the section that chooses an element's class in written files.
 */
import { texts } from '../../base/texts';

/**
 * Keys under report.type replace the wording otherwise made from the type's own name.
 */
export default texts({
  'report.title': 'Class in the file',
  'report.as': 'Saved as',
  'report.as.tip': 'Other programs get this class. Here the element stays what it was drawn as.',
  'report.drawn': '{name}, as drawn',
  'report.type': 'Type',
  'report.type.NOTDEFINED': 'Not defined',
  'report.type.USERDEFINED': 'Named by you',
  'report.name': 'Type name',
  'report.label': 'Class in the file',
  'report.verb': 'changed',
});
