/*
 * Supplies the English wording of the DXF reader's messages by key; entries with `one` and `other`
 * hold singular and plural forms, and braces mark places to fill.
 */
import { texts } from '../../base/texts';

export default texts({
  'dxfmodel.not_text': 'This DXF file could not be read as text.',
  'dxfmodel.binary': 'This is a binary DXF. Save it as ASCII DXF and try again.',
  'dxfmodel.unread': { one: 'One object could not be read: {what}.', other: '{n} objects could not be read: {what}.' },
  'dxfmodel.no_body': { one: 'One solid came without its body.', other: '{n} solids came without their bodies.' },
  'dxfmodel.bad_code': 'This file is not a readable DXF (bad group code on line {line}).',
});
