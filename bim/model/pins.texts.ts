/*
 * Wording for refused changes of pinned elements; `pinGuard` supplies the name.
 */
import { texts } from '../../base/texts';

export default texts({
  'model.pin.err.prop': '{name} is pinned. Unpin it to change it.',
});
