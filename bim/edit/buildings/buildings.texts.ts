/*
 * Holds the wording for adding a building, by key; building.new.name also stands in for the name
 * of a building that has none.
 */
import { texts } from '../../../base/texts';

export default texts({
  'building.add': 'Add building',
  'building.new.name': 'Building',
  'building.new.walls': 'Outer walls',
  'building.new.go': 'Place',
  'building.new.hint': 'Click where its lower left corner goes, or press [Enter] to put it beside the others. [Esc] ends.',
  'building.new.taken': 'It would stand on {name}. Choose another place.',
  'building.new.done': '{name} added, with levels of its own.',
});
