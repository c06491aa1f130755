/*
 * Holds the counted phrases that sum up an office standard, each with a `one` and an `other` form:
 * "1 template", but "3 templates".
 */
import { texts } from '../../../base/texts';

export default texts({
  'office.desc.annotation': { one: '{n} text height', other: '{n} text heights' },
  'office.desc.titleblock': { one: '{n} title block field', other: '{n} title block fields' },
  'office.desc.layers': { one: '{n} drawing layer', other: '{n} drawing layers' },
  'office.desc.templates': { one: '{n} template', other: '{n} templates' },
  'office.desc.schedules': { one: '{n} schedule rule', other: '{n} schedule rules' },
});
