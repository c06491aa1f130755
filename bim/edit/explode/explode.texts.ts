/*
 * Holds the wording of the exploded view under its keys: labels for its controls, notices for when
 * it starts and ends, and the reasons given while it is on. The {n} in a value is a slot for a
 * number.
 */
import { texts } from '../../../base/texts';

export default texts({
  'view.explode': 'Exploded view',
  'ex.spread': 'Spread',
  'ex.pct': '{n} %',
  'ex.gap': 'Between storeys',
  'ex.walls': 'Outer walls',
  'ex.wallout': 'Out by',
  'ex.services': 'Services only',
  'ex.play': 'Play',
  'ex.stop': 'Stop',
  'ex.back': 'Together',
  'ex.measure': 'Measured lengths are those on screen.',
  'ex.span': 'Between parts that moved apart, measuring gives the distance that you see, not that of the building.',
  'ex.close': 'End the exploded view',
  'ex.on': 'The model is pulled apart and can’t be edited meanwhile.',
  'ex.off': 'The model is together again.',
  'ex.locked': 'The exploded view is on. End it to edit the model.',
  'ex.noservices': 'This model has no building services.',
});
