/*
 * Holds the English words of the placement dialog and of the refusals behind it, under the keys
 * that the dialog and the operations name.
 */
import { texts } from '../../../base/texts';

/**
 * The 10 mm and the 200 levels in the split text repeat LEAST and MOST of building-place.ts, so
 * they have to change together.
 */
export default texts({
  'site.place': 'Building on site',
  'site.place.about': 'Moves and turns the whole building on its site, and divides its height into equal levels.',
  'site.place.go': 'Apply',
  'site.building': 'Building',
  'site.place.x': 'To the right',
  'site.place.y': 'Upwards',
  'site.place.tip': 'Where the building’s origin stands in the plan of the site. The ground under the building follows.',
  'site.place.angle': 'Turned by',
  'site.levels': 'Levels',
  'site.levels.tip': 'When these are changed, all levels get the same height.',
  'site.levels.total': 'Height of all levels',
  'site.err.nobuilding': 'There is no building to place.',
  'site.err.shared': 'Other parts of the model hang on the same placement as this building, so it can’t be moved alone.',
  'site.err.split': 'A level needs at least 10 mm, and a building has 1 to 200 levels.',
  'site.err.fewer': 'Type a whole number of levels. To have fewer, take levels away under Levels.',
  'site.err.angle': 'Type an angle in degrees.',
});
