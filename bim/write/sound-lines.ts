/// Holds the lines of a file against its schema, as other programs do when they open it: for tests of what is written.

import type { IfcFile } from '../ifc/model';
import type { AttrCode } from '../ifc/schema';
import type { StepValue } from '../ifc/types';

/// What is wrong, each in a few words.
export function unsoundLines(file: IfcFile): string[] {
  const { schema } = file;
  const found: string[] = [];
  const guids = new Map<string, number>();
  const contained = new Map<number, number>();

  // Null and derived values are settled first, then lists, and only then does the base letter
  // decide. A derived value passes for whatever attribute it stands in.
  const fits = (value: StepValue, { agg, base, tname, opt }: AttrCode): boolean => {
    if (value === null) return opt;
    if (typeof value === 'object' && 'derived' in value) return true;
    // Each level of nesting takes one from agg: a list of lists starts at 2, its inner lists have
    // 1 and their members 0, where the base letter counts. An empty list fails, and so does a null
    // inside one, as opt is false there.
    if (agg) return Array.isArray(value) && value.length > 0 && value.every((each) => fits(each, { agg: agg - 1, base, opt: false, ...(tname && { tname }) }));
    if (base === 'E') return typeof value === 'object' && 'ref' in value && schema.isA(file.type(value.ref) ?? '', tname!);
    if (base === 'S') {
      // A select takes a value that names its type or a reference to a line of a member class. A
      // bare 'F30' therefore fails where IFCLABEL('F30') can pass.
      if (typeof value !== 'object' || Array.isArray(value)) return false;
      if ('typed' in value) return schema.members(tname).has(value.typed);
      return 'ref' in value && [...schema.members(tname)].some((member) => schema.isA(file.type(value.ref) ?? '', member));
    }
    // a defined type may be a list itself
    const inner = tname && schema.typeCode(tname);
    // Here agg is already 0, so the list shows only in the code of the defined type. Its members
    // are not looked at.
    if (inner?.startsWith('[')) return Array.isArray(value);
    if (base === 'e') return typeof value === 'object' && 'enum' in value && schema.items(tname).has(value.enum);
    if (base === 'b' || base === 'l') return typeof value === 'boolean' || (typeof value === 'object' && 'enum' in value && /^[TFU]$/.test(value.enum));
    if (base === 's') return typeof value === 'string';
    if (base === 'x') return typeof value === 'object' && 'bin' in value;
    return typeof value === 'number' && Number.isFinite(value) && (base !== 'i' || Number.isInteger(value));
  };

  for (const id of file.ids()) {
    const type = file.type(id)!;
    const entity = schema.entity(type);
    const values = file.params(id) ?? [];
    // Values are matched to attributes by position, so they are examined one by one only when
    // their number agrees with the schema.
    if (!entity || entity.abstract) found.push(`#${id} ${type} can't be written`);
    else if (values.length !== entity.attrs.length) found.push(`#${id} ${type} has ${values.length} values`);
    else {
      entity.attrs.forEach(({ name, t }, i) => {
        const empty = name.endsWith('Priorities') && Array.isArray(values[i]) && !(values[i] as StepValue[]).length; // the only lists that may be
        if (!empty && !fits(values[i], t)) found.push(`#${id} ${type}.${name} ${JSON.stringify(values[i])?.slice(0, 80)}`);
      });
      if (entity.attrs[0]?.name === 'GlobalId') {
        const guid = String(values[0]);
        // One message serves a malformed GlobalId and a repeated one. Of two lines with the same
        // GlobalId, the one met later is reported.
        if (!/^[\w$]{22}$/.test(guid) || guids.has(guid)) found.push(`#${id} ${type} has the GlobalId ${guid}`);
        guids.set(guid, id);
      }
      if (type === 'IFCRELCONTAINEDINSPATIALSTRUCTURE') {
        // An element may be listed once over all these relations; a second mention is reported,
        // even within the same relation.
        for (const each of values[entity.index.RelatedElements] as { ref: number }[]) {
          if (contained.has(each.ref)) found.push(`#${each.ref} ${file.type(each.ref)} stands in two places`);
          contained.set(each.ref, id);
        }
      }
    }
  }
  return found;
}
