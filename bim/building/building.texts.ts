/*
 * Holds the wording for levels, floors, ceilings and roofs, for the greater part refusals that
 * stop an edit, under the keys that other code hands to `refuse` or `t`. Words in braces are
 * filled from the values passed beside the key, so a placeholder and its caller must keep the same
 * name.
 */
import { texts } from '../../base/texts';

/**
 * `model.err.level.full` has two forms because `removeLevel` passes its count as `n`; the singular
 * spells its number out.
 */
export default texts({
  'model.level.name': 'Level {n}',
  'new.level.below': 'Basement {n}',
  'model.floor': 'Floor',
  'model.ceiling': 'Ceiling',
  'model.roof': 'Roof',
  'model.err.nolevel': 'This level is not in the model any more.',
  'model.err.level.full': {
    one: '{name} still holds one element. Move or delete it first.',
    other: '{name} still holds {n} elements. Move or delete them first.',
  },
  'model.err.level.last': 'A building needs at least one level.',
  'model.err.nobuilding': 'This file has no building that a level could be added to.',
  'model.err.nobuilding2': 'There is no closed building outline here.',
  'model.err.noroom': 'There is no closed room here.',
  'model.err.gone': 'This element is not in the model any more.',
  'model.err.twice': 'There is one like this here already.',
  'model.err.length': 'Type a length, such as 1200 or 4\'-6".',
  'model.err.pitch': 'Type a pitch of more than 0° and less than 80°.',
  'model.err.roof.preset': 'This kind of roof needs a building with four sides.',
  'model.err.roof.there': 'This building has a roof already. Pick it to change it, or delete it first.',
  'model.err.roof.shape': 'No roof with these settings fits over this building.',
  'model.err.ce.allhave': 'Every room of this level has a ceiling already.',
  'model.err.ce.shape': 'This outline is no usable ceiling. Draw at least three corners, and no edges that cross.',
});
