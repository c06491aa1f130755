/*
 * Supplies the English wording for railings by key; the interface builds some keys at run time,
 * adding a kind such as `guard` to `res.rail.`, so keys and kinds must match.
 */
import { texts } from '../../../base/texts';

export default texts({
  'res.rail': 'Railing',
  'res.rail.guard': 'Railing',
  'res.rail.halfwall': 'Half wall',
  'res.rail.fence': 'Fence',
  'res.rail.handrail': 'Handrail',
  'res.rail.kind': 'Kind',
  'res.rail.base': 'Base',
  'res.rail.section': 'Rail',
  'res.rail.square': 'Square',
  'res.rail.hint1': 'Click where the railing begins.',
  'res.rail.hint2': 'Click the next corner. [Enter] or a double click ends it.',
  'res.err.rail': 'A railing needs two points.',
  'struct.err.profile': 'This model has no such profile.',
});
