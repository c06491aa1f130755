/// Fields: texts that a program works out from the drawing. They nest; the model has the children of a field
/// object as handles and those of a table cell inside the cell.

import type { Field, FieldObject } from '../objects';
import { readValue } from './cells';
import type { ObjectDecoders } from './decoder';
import { handleTexts, list } from './record';

const DEEPEST = 16;

export const fields = {
  FIELD(r, h, _rec, { ver }) {
    const field: Omit<FieldObject, 'type' | 'handle'> = {
      evaluatorId: r.TV(),
      code: r.TV(),
      children: handleTexts(h.hrefs(r.BL())),
      objects: handleTexts(h.hrefs(r.BL())),
      format: ver < 21 ? r.TV() : '',
      evalOptions: r.BL(),
      filingOptions: r.BL(),
      state: r.BL(),
      evalStatus: r.BL(),
      evalError: r.BL(),
      evalMessage: r.TV(),
      value: readValue(r, h),
      valueString: r.TV(),
    };
    r.BL(); // length of the value string
    field.childValues = list(r, r.BL(), 2, () => ({ key: r.TV(), value: readValue(r, h) }));
    for (const name of ['children', 'objects', 'childValues', 'format', 'evalMessage'] as const) if (!field[name]?.length) delete field[name];
    return field;
  },
} satisfies ObjectDecoders;

/// The field of a handle with its children inside it; a handle that leads to no field, or nesting deeper than
/// any real drawing has, gives nothing.
export function fieldModel(handle: string, objects: ReadonlyMap<string, FieldObject>, depth = 0): Field | undefined {
  const object = objects.get(handle);
  if (!object || depth > DEEPEST) return undefined;
  const { type: _type, owner: _owner, reactors: _reactors, extDict: _extDict, xdata: _xdata, children, ...field } = object;
  const nested = children?.map((child) => fieldModel(child, objects, depth + 1)).filter((child) => child !== undefined);
  return nested?.length ? { ...field, children: nested } : field;
}
