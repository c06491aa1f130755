/*
 * Hands `texts` the wording for opening a BCF file, listing and showing its issues, and writing
 * clash groups out as issues, all in one table by key. A value is one string or a set of forms by
 * count. Names in braces, such as `{n}` or `{why}`, are placeholders, so a rewording has to keep
 * them.
 */
import { texts } from '../../../base/texts';

/**
 * `issues.shown` has a form of its own for zero: a view can be shown although none of the issue's
 * elements is open.
 */
export default texts({
  'issues.title': 'Issues',
  'issues.tip': 'Reads the issues of others from a BCF file, and shows what each is about.',
  'issues.open': 'Open BCF file …',
  'issues.files': 'Issues (BCF)',
  'issues.empty': 'Open a BCF file to see the issues that others found.',
  'issues.read': { one: 'One issue read.', other: '{n} issues read.' },
  'issues.notes': { one: 'One part of the file could not be read.', other: '{n} parts of the file could not be read.' },
  'issues.unreadable': 'This file could not be read: {why}',
  'issues.show': 'Show',
  'issues.shown': { '=0': 'The view is as it was seen. None of its elements is open.', one: 'One element is selected.', other: '{n} elements are selected.' },
  'issues.noview': 'This issue has no view, and none of its elements is open.',
  'issues.untitled': 'Without a title',
  'issues.picture': 'What was seen: {title}',
  'issues.list': 'Issues of {file}',
  'clash.bcf': 'Groups as issues (BCF)',
  'clash.bcf.none': 'There are no groups with clashes to hand over.',
  'clash.bcf.saved': { one: 'One issue is in {file}.', other: '{n} issues are in {file}.' },
  'clash.bcf.line': '{a} and {b}',
  'clash.bcf.failed': 'The issues could not be written: {why}',
});
