/*
 * Holds the default labels of the element fields and of the group for fields without a set.
 */
import { texts } from '../../../base/texts';

export default texts({
  'color.group.element': 'Element',
  'color.field.cls': 'Class',
  'color.field.name': 'Name',
  'color.field.guid': 'GlobalId',
  'color.field.type': 'Type',
  'color.field.storey': 'Storey',
  'color.field.objtype': 'Object type',
  'color.field.tag': 'Tag',
  'color.field.material': 'Material',
});
