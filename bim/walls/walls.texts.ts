/*
 * Supplies the English wording for wall type names and for the messages shown when a wall, its
 * layers or its profile can't be accepted. It holds no logic: one flat object goes through
 * `texts`, and the result is the default export.
 */
import { texts } from '../../base/texts';

/**
 * Keys are plain strings, so renaming one means changing every place that spells it; `wall.err.`
 * and `walls.err.` are separate prefixes. Limits such as 5 m, 20 mm, 2 m and 3 to 64 sides are
 * fixed words here, not computed, so a changed limit needs its sentence changed too. Messages
 * ending in "stays as it is" hold only if the refusing code leaves the stored data untouched. The
 * curly apostrophe in "can’t" doesn't end the single-quoted string.
 */
export default texts({
  'walls.type.generic-200': 'Wall 200 mm',
  'walls.type.generic-100': 'Wall 100 mm',
  'walls.type.generic-150': 'Wall 150 mm',
  'walls.type.generic-300': 'Wall 300 mm',
  'walls.type.int-2x4': 'Partition, 89 mm studs',
  'walls.type.int-2x6': 'Partition, 140 mm studs',
  'walls.type.ext-2x6': 'Timber frame, cladding',
  'walls.type.ext-300': 'Rendered block, insulated',
  'walls.type.brick-cavity': 'Brick cavity wall',
  'walls.type.brick-115': 'Brick, half a stone',
  'walls.type.cmu-200': 'Concrete block 200 mm',
  'walls.type.concrete-200': 'Concrete 200 mm',

  'model.err.nowall': 'This wall is not in the model any more.',
  'model.err.walltype': 'The project has no wall type of this name.',
  'model.err.nojoin': 'These walls do not meet any more.',
  'contract.wallinvalid': 'A wall needs numbers for its ends and heights.',
  'record.err.assembly': 'A stored layer build-up can’t be read, so none can be changed. It stays as it is.',

  'wall.err.location_line': 'Choose which line of the wall you draw.',
  'wall.err.type_missing': 'Choose a wall type.',
  'wall.err.no_core': 'This wall type has no core layer to draw along.',
  'wall.taper.err.number': 'Type a thickness for both ends.',
  'wall.taper.err.max': 'A wall is at most 5 m thick.',
  'wall.taper.err.min': 'A wall is at least 20 mm thick.',
  'wall.taper.err.layers': 'The layers of this wall type are thicker than that.',

  'assembly.err.input': 'A wall type needs at least one layer.',
  'assembly.err.name': 'Enter a name.',
  'assembly.err.thickness': 'At least one layer needs a thickness.',
  'assembly.err.layer': 'A layer is at most 2 m thick.',

  'walls.err.small': 'This is too small for a wall.',
  'walls.err.sides': 'A polygon has 3 to 64 sides.',
  'walls.err.tangent': 'The end lies straight ahead or behind, so there is no arc to it.',
  'walls.err.curvetight': 'This curve is too tight for the wall.',
  'walls.err.tjoin': 'A wall that ends on another is always cut at its face.',

  'wshape.err.profile': 'The line must run from the start of the wall to its end without turning back.',
  'sweep.err.file': 'The project’s profiles can’t be read. They stay as they are.',
});
