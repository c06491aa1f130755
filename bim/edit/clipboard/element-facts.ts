/// What the model says of an element, as text for other programs.

import { readElement } from '../../core/element-data';
import { shownValue } from '../../core/element-rows';
import { unitsOfModel } from '../../model/length-unit';
import type { ModelEntry } from '../../core/state';
import type { TextElement } from './element-text';

/**
 * Reads the element and the model's units once, then words each row of its sets in those units, so
 * the result can be turned into text without the model at hand.
 */
export function factsOf(entry: ModelEntry, id: number): TextElement {
  const { cls, guid, attributes, type, sets } = readElement(entry, id);
  const units = unitsOfModel(entry.ifc.api, entry.ifc.mid);
  const { Name: name, ObjectType: objectType, Tag: tag, Description: description } = attributes;
  return {
    id, cls, guid, name, objectType, tag, description,
    typeName: type?.name,
    sets: sets.map((set) => ({
      name: set.name,
      rows: set.rows.map((row) => {
        // A unit follows only a value that is there: 12 with mm becomes "12 mm", while an empty
        // value stays empty, so that elementText can still leave the row out.
        const { value, unit } = shownValue(row, units);
        return { name: row.name, value: value && unit ? `${value} ${unit}` : value };
      }),
    })),
  };
}
