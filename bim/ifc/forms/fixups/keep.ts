/// Taking lines out of a file together with what only they used, and keeping only a part of a model together
/// with all that belongs to it: its place in the building, types, properties, materials and styles.

import type { IfcFile } from '../../model';
import type { StepValue } from '../../types';
import { restated } from '../fit';
import { refOf, refsIn } from './select';

export const copyOf = (file: IfcFile): IfcFile => restated(file, file.fileSchema || file.schemaName);

/// Lines that stand for themselves, whether or not something refers to them.
const ALWAYS = ['IFCROOT', 'IFCREPRESENTATIONCONTEXT', 'IFCUNITASSIGNMENT', 'IFCCOORDINATEOPERATION'];

/// Removes lines, and every line that nothing refers to any more because of it. Gives all that went.
export function dropWithOrphans(file: IfcFile, seeds: Iterable<number>): Set<number> {
  const always = new Set(ALWAYS.flatMap((type) => file.schema.subtypes(type)));
  const users = file.refIndex();
  const counts = new Map<number, number>();
  const removed = new Set(seeds);
  const open = [...removed];
  while (open.length) {
    for (const to of refsIn(file.params(open.pop()!))) {
      const count = (counts.get(to) ?? users.get(to)?.length ?? 0) - 1;
      counts.set(to, count);
      if (count > 0 || removed.has(to) || !file.has(to) || always.has(file.type(to)!)) continue;
      removed.add(to);
      open.push(to);
    }
  }
  for (const id of removed) file.remove(id);
  return removed;
}

/// The parameters of a line without its references to lines that don't stay, or null when one that it can't
/// do without is among them.
export function cutTo(file: IfcFile, id: number, stays: (id: number) => boolean): StepValue[] | null {
  const attrs = file.schema.entity(file.type(id)!)?.attrs ?? [];
  const params = file.params(id) ?? [];
  let changed = false;
  /// undefined where nothing is left
  const cut = (value: StepValue): StepValue | undefined => {
    if (value === null || typeof value !== 'object') return value;
    if ('ref' in value) return stays(value.ref) ? value : undefined;
    if ('typed' in value) {
      const inner = cut(value.value);
      return inner === undefined ? undefined : inner === value.value ? value : { typed: value.typed, value: inner };
    }
    if (!Array.isArray(value)) return value;
    const members = value.map(cut).filter((one) => one !== undefined);
    if (members.length === value.length && members.every((one, i) => one === value[i])) return value;
    return members.length ? members : undefined;
  };
  const out: StepValue[] = [];
  for (const [at, value] of params.entries()) {
    const left = cut(value);
    if (left === undefined && attrs[at]?.t.opt === false) return null;
    changed ||= left !== value;
    out.push(left ?? null);
  }
  return changed ? out : params;
}

/// Relations through which a thing that stays holds on to what it belongs to or is described by.
const UP = ['IFCRELAGGREGATES', 'IFCRELNESTS', 'IFCRELCONTAINEDINSPATIALSTRUCTURE', 'IFCRELDEFINES', 'IFCRELASSIGNS'];
/// Relations to a thing's own parts, with the attribute that names them.
const PARTS: Record<string, string> = {
  IFCRELAGGREGATES: 'RelatedObjects',
  IFCRELNESTS: 'RelatedObjects',
  IFCRELVOIDSELEMENT: 'RelatedOpeningElement',
  IFCRELPROJECTSELEMENT: 'RelatedFeatureElement',
  IFCRELCONNECTSPORTTOELEMENT: 'RelatingPort',
};
/// Lines that say something of another, with the attribute that names it.
const ABOUT: Record<string, string> = {
  IFCSTYLEDITEM: 'Item',
  IFCINDEXEDTRIANGLETEXTUREMAP: 'MappedTo',
  IFCINDEXEDPOLYGONALTEXTUREMAP: 'MappedTo',
  IFCINDEXEDCOLOURMAP: 'MappedTo',
  IFCSHAPEASPECT: 'PartOfProductDefinitionShape',
  IFCMATERIALDEFINITIONREPRESENTATION: 'RepresentedMaterial',
  IFCMATERIALPROPERTIES: 'Material',
  IFCPROFILEPROPERTIES: 'ProfileDefinition',
  IFCMAPCONVERSION: 'SourceCRS',
  IFCMAPCONVERSIONSCALED: 'SourceCRS',
  IFCRIGIDOPERATION: 'SourceCRS',
};

/// The same file with only some elements in it, their parts included.
export function keepPart(file: IfcFile, elements: Iterable<number>): IfcFile {
  const { schema } = file;
  const users = file.refIndex();
  const up = new Set(UP.flatMap((type) => schema.subtypes(type)));
  up.delete('IFCRELASSIGNSTOPRODUCT');
  const rooted = new Set(schema.subtypes('IFCROOT'));

  const whole = new Set(elements);
  for (const id of whole) {
    for (const user of users.get(id) ?? []) {
      const parts = PARTS[file.type(user)!];
      // a part has the same relation to its own whole; only the whole is asked
      if (parts && !refsIn(file.attr(user, parts)).includes(id)) for (const part of refsIn(file.attr(user, parts))) whole.add(part);
    }
  }

  const kept = new Set<number>();
  const open: number[] = [];
  const keep = (id: number) => {
    if (kept.has(id) || !file.has(id)) return;
    kept.add(id);
    open.push(id);
  };
  const climbed = new Set<number>();
  const spread = () => {
    while (open.length) {
      const id = open.pop()!;
      for (const to of refsIn(file.params(id))) keep(to);
      const thing = rooted.has(file.type(id)!); // all relations also share an owner history
      for (const user of users.get(id) ?? []) {
        const type = file.type(user)!;
        if (up.has(type)) {
          if (!thing || climbed.has(user)) continue;
          climbed.add(user);
          const relating = schema.entity(type)!.attrs.find(({ name }) => name.startsWith('Relating'));
          if (relating) for (const to of refsIn(file.attr(user, relating.name))) keep(to);
        } else if (ABOUT[type] && refOf(file.attr(user, ABOUT[type])) === id) keep(user);
      }
    }
  };
  for (const id of [...file.ofType('IFCPROJECT'), ...whole]) keep(id);
  spread();

  const changed = new Map<number, StepValue[]>();
  const cut = (id: number, stays: (to: number) => boolean) => {
    const params = cutTo(file, id, stays);
    if (!params) return;
    if (params !== file.params(id)) changed.set(id, params);
    kept.add(id);
    for (const to of refsIn(params)) keep(to);
  };
  // relations are cut to the things that stay; what else they refer to comes along
  for (const id of file.ofType('IFCRELATIONSHIP', true)) cut(id, (to) => kept.has(to) || !rooted.has(file.type(to) ?? 'IFCROOT'));
  spread();
  for (const id of file.ofType('IFCPRESENTATIONLAYERASSIGNMENT', true)) cut(id, (to) => kept.has(to) || schema.isA(file.type(to) ?? '', 'IFCPRESENTATIONSTYLE'));
  spread();

  const out = copyOf(file);
  for (const id of file.ids()) {
    const params = changed.get(id);
    if (!kept.has(id)) out.remove(id);
    else if (params) out.set(id, file.type(id)!, params);
  }
  return out;
}
