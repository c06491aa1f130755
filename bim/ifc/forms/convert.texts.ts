/*
 * Holds the wording of conversion problems and the labels of the schemas, looked up by key. Names
 * in braces are places for the values passed along with a problem, so both sides must spell them
 * alike.
 */
import { texts } from '../../../base/texts';

export default texts({
  'ifc.schema.2x3': 'IFC2X3',
  'ifc.schema.4': 'IFC4',
  'ifc.schema.4x3': 'IFC 4.3',
  'convert.class': '{class} has no equivalent in {schema}, so the file can’t be saved in it (line #{id}).',
  'convert.down': 'A file in {from} can’t be saved in the older {schema}.',
  'convert.lost': '{class}: {attribute} has no place in {schema} and is left out ({n}).',
  'convert.missing': '{class}: {schema} asks for {attribute}, which the file doesn’t state ({n}).',
  'convert.unknown': '{class} is not a class of {schema}; its lines are kept as they are ({n}).',
  'convert.rounded': 'Counts in {schema} are whole numbers: {n} were rounded.',
  'convert.unread': 'Line #{id} ({class}) does not read and stays as it is.',
});
