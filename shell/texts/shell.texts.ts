import { texts } from '../../base/texts';

/// Words that dialogs of every kind share.
export default texts({
  'shell.close': 'Close',
  'shell.cancel': 'Cancel',
  'shell.ok': 'OK',
});
