/*
 * Gives the wording for the keys that placing and swapping use, where `{what}` and `{id}` stand
 * for values handed over together with the key.
 */
import { texts } from '../../base/texts';

export default texts({
  'place.err.write': 'The model could not take a line of the class {what}.',
  'place.err.no_context': 'This file has no geometric context, so nothing can be placed in it.',
  'place.err.gone': 'What was to be copied is no longer in the model.',
  'place.err.nolevel': 'The level to place on is no longer in the model.',
  'place.storey.unnamed': 'Storey {id}',
  'swap.purchase.kept': 'Its purchase data was kept.',
  'swap.purchase.replaced': 'Its purchase data was replaced by that of the new item.',
});
