/*
 * Holds wording for the New building dialog, such as its field labels, unit names and complaints
 * about levels, under the keys that `t` is asked for. {n} and {name} mark where a value goes in.
 */
import { texts } from '../../../base/texts';

export default texts({
  'new.name': 'Name',
  'new.name.default': 'New building',
  'new.site': 'Site',
  'new.count': 'Levels',
  'new.levels': 'Levels from the top',
  'new.height': 'Height of each',
  'new.units': 'Lengths in',
  'new.unit.mm': 'Millimetres',
  'new.unit.cm': 'Centimetres',
  'new.unit.m': 'Metres',
  'new.unit.in': 'Inches',
  'new.unit.ftdec': 'Feet',
  'new.unit.ftin': 'Feet and inches',
  'new.create': 'Create',
  'new.level': 'Level {n}',
  'new.level.ground': 'Ground floor',
  'new.done': '{name} is ready. Save it to give it a file.',
  'new.err.levels': 'A building has 1 to 200 levels.',
  'new.err.height': 'A level is 10 mm to 10 km high.',
  'new.err.elevation': 'A level lies at most 1 km above or below the ground.',
});
