/*
 * Holds the wording of the headset view, looked up by key through t. The keys under xr.no are put
 * together from the reason that the check for headset support returns, so each reason it can give
 * needs its own entry here.
 */
import { texts } from '../../../base/texts';

export default texts({
  'view.headset': 'Headset',
  'xr.on': 'The model is shown in the headset.',
  'xr.off': 'The headset is off.',
  'xr.failed': 'The headset did not start. Is it switched on and connected?',
  'xr.no.insecure': 'The browser shows headsets only to secure pages. Open this page by an address that begins with https.',
  'xr.no.none': 'This browser cannot use a headset. Chrome and Edge can.',
  'xr.no.unsupported': 'No headset was found. Connect one, switch it on and try again.',
  'xr.menu.table': 'On a table',
  'xr.menu.room': 'Full size',
  'xr.menu.leave': 'Leave',
  'xr.status.teleport': 'Point at a floor and pull the trigger to go there.',
  'xr.nofloor': 'That is no floor. Point at a level surface.',
  'xr.table.on': 'The model stands on a table in front of you.',
  'xr.room.on': 'You stand in the model at full size.',
});
