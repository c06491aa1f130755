/*
 * Holds the wording of the curtain wall tool and of its refusals, each under a key. The test
 * expects the keys of refusals in the errors thrown by the operations, so a key renamed here has
 * to be renamed where it is thrown as well.
 */
import { texts } from '../../../base/texts';

export default texts({
  'curtain.system': 'Curtain wall',
  'curtain.hint.0': 'Click where the curtain wall begins.',
  'curtain.hint.1': 'Click where it ends.',
  'curtain.spacing.u': 'Uprights every',
  'curtain.spacing.v': 'Transoms every',
  'curtain.mullion': 'Mullions',
  'curtain.attach': 'Goes up to',
  'curtain.attach.none': 'Its own height',
  'model.err.cw.outline': 'This makes no curtain wall.',
  'model.err.cw.line': 'This grid line is gone.',
  'model.err.cw.gone': 'This curtain wall is not in the model any more.',
  'model.err.cw.attachface': 'Only an upright curtain wall drawn in plan can go up to a roof.',
  'model.err.cw.attachroof': 'There is no such roof over this storey.',
  'model.err.cw.attachshape': 'This curtain wall has a shape that can’t be cut to a roof.',
  'model.err.cw.roofbelow': 'The roof leaves nothing of this curtain wall.',
});
