/*
 * Holds the wording of the coordinate marks and readouts, with places in braces that the code
 * using a text fills.
 */
import { texts } from '../../../base/texts';

/**
 * marks.ts builds the keys coords.origin, coords.survey and coords.both from a marker's kind, so
 * renaming one breaks its plan label.
 */
export default texts({
  'coords.marks.title': 'Coordinates',
  'coords.marks.tip': 'Shows the project origin, the survey point and the coordinates under the pointer.',
  'coords.origin': 'Project origin',
  'coords.survey': 'Survey point',
  'coords.both': 'Origin and survey point',
  'coords.origin.title': 'The project origin, from which the model’s coordinates are measured.',
  'coords.survey.title': 'The point of the model whose place on the earth is known.',
  'coords.survey.where': 'It lies at {where}.',
  'coords.hint3d': 'Point at the model to see its coordinates',
  'coords.level.plan': '{level}, {h}',
  'coords.map': 'E {e}  N {n} {unit}',
  'coords.unit.m': 'map in metres',
  'coords.unit.ft': 'map in feet',
  'coords.unit.ftus': 'US survey feet',
});
