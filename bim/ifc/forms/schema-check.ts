/// Holds the lines of a file against its schema: classes, the number of attributes, mandatory ones,
/// enumeration items, and whether references and typed values are of the declared kind.

import type { IfcFile } from '../model';
import { parseAttrCode, type AttrCode, type Schema } from '../schema';
import { DERIVED } from '../step';
import type { StepValue } from '../types';

/**
 * One finding, with the number of its line. A line can have several, but an attribute gives at
 * most one.
 */
export interface SchemaFault {
  id: number;
  text: string; // "IfcWall.PredefinedType: .X. is not an item of IFCWALLTYPEENUM"
}

/**
 * Goes through the file class by class, not in line order, so the faults come grouped by class.
 */
export function schemaFaults(file: IfcFile): SchemaFault[] {
  const { schema } = file;
  const faults: SchemaFault[] = [];
  for (const type of file.typesPresent().keys()) {
    const entity = schema.entity(type);
    for (const id of file.ofType(type)) {
      const tell = (text: string) => faults.push({ id, text: `${entity?.name ?? type}${text}` });
      if (!entity || entity.abstract) {
        tell(entity ? ' is abstract' : ` is not a class of ${schema.name}`);
        // Without a usable class there are no attributes to compare with, so the line gets this
        // one fault.
        continue;
      }
      const params = file.params(id) ?? [];
      // A wrong count does not end the check. Attributes beyond the given values read as null, and
      // surplus values are not looked at.
      if (params.length !== entity.attrs.length) tell(` has ${entity.attrs.length} attributes, not ${params.length}`);
      entity.attrs.forEach(({ name, t }, at) => {
        const value = params[at] ?? null;
        const derived = entity.derived.has(name);
        if (derived || value === DERIVED) {
          // The derived mark and a derived attribute must go together; either without the other is
          // a fault.
          if (derived !== (value === DERIVED)) tell(`.${name}: ${derived ? 'is derived' : 'is not derived'}`);
        } else if (value === null) {
          if (!t.opt) tell(`.${name}: is missing`);
        } else {
          const why = wrong(file, schema, value, t, t.agg);
          if (why) tell(`.${name}: ${why}`);
        }
      });
    }
  }
  return faults;
}

/**
 * Gives the first thing wrong with a value, or undefined. The levels count how many lists are
 * still to be entered: a list of lists starts at 2 and its numbers are checked at 0.
 */
function wrong(file: IfcFile, schema: Schema, value: StepValue, code: AttrCode, levels: number): string | undefined {
  const { base, tname } = code;
  if (levels > 0) {
    if (!Array.isArray(value)) return 'is not a list';
    for (const one of value) {
      const why = wrong(file, schema, one, code, levels - 1);
      if (why) return why;
    }
    return undefined;
  }
  // a defined type that is a list itself
  const own = schema.typeCode(tname ?? '') ?? '';
  // The name is taken away for the second pass, or the same list type would be found again without
  // end.
  if (own.startsWith('[')) return wrong(file, schema, value, { ...parseAttrCode(own), tname: undefined }, parseAttrCode(own).agg);
  // An attribute that is null as a whole is dealt with by the caller, so a null here stands inside
  // something.
  if (value === null) return 'has an empty member';
  if (base === 'E' || base === 'S') {
    if (typeof value === 'object' && 'ref' in value) {
      const type = file.type(value.ref);
      if (type === undefined) return `refers to #${value.ref}, which is not there`;
      if (type === '') return undefined;
      const wanted = base === 'E' ? [tname!] : [...schema.members(tname)];
      // A subtype of a wanted class will do, and for a select one fitting member is enough.
      return wanted.some((one) => schema.isA(type, one)) ? undefined : `refers to a ${type}`;
    }
    if (base === 'E' || typeof value !== 'object' || !('typed' in value)) return 'is not a reference';
    if (!schema.members(tname).has(value.typed)) return `${value.typed} is not a choice of ${tname}`;
    const inner = parseAttrCode(schema.typeCode(value.typed) ?? 's');
    // An enumeration keeps its type name, because its items are looked up by it. Other types go on
    // by base alone, so IFCLABEL(5) is told as "5 is no s".
    return wrong(file, schema, value.value, { ...inner, tname: inner.base === 'e' ? value.typed : undefined }, inner.agg);
  }
  const item = typeof value === 'object' && 'enum' in value ? value.enum : undefined;
  // The tests are all worked out first, and the base then picks the one that counts.
  const fine = {
    r: typeof value === 'number',
    n: typeof value === 'number',
    i: Number.isInteger(value),
    s: typeof value === 'string',
    x: typeof value === 'object' && 'bin' in value,
    b: typeof value === 'boolean' || item === 'T' || item === 'F',
    l: typeof value === 'boolean' || item === 'T' || item === 'F' || item === 'U',
    e: item !== undefined && schema.items(tname).has(item),
  }[base];
  return fine ? undefined : `${JSON.stringify(value)} is no ${tname ?? base}`;
}
