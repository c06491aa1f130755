/// Fix-ups that leave something out: keeping only a part, one file for each storey, removing sets.

import { IfcFile } from '../../model';
import { cutTo, dropWithOrphans, keepPart } from './keep';
import { refusal, stemOf, unchanged, type FixFile, type Line, type Prepare } from './recipes';
import { glob, nameOf, pickStoreys, propertyIndex, storeyElements, storeysOf, textOf } from './select';

/// Elements and spaces: what a building is made of, without holes and the spatial structure itself.
function elementsOf(file: IfcFile): number[] {
  const { schema } = file;
  // Openings fall under IFCFEATUREELEMENT. The list relies on `subtypes` giving the class itself
  // too, or sites and storeys would count as elements.
  const aside = ['IFCFEATUREELEMENT', 'IFCSITE', 'IFCBUILDING', 'IFCBUILDINGSTOREY', 'IFCPORT'].flatMap((type) => schema.subtypes(type));
  const skip = new Set(aside);
  return file.ofType('IFCPRODUCT', true).filter((id) => !skip.has(file.type(id)!));
}

/**
 * Each filter that is filled in adds one test, and an element must pass them all. The file is
 * parsed and the choice made while planning; cutting and saving wait for `write`.
 */
export const keepOnly: Prepare = (files, inputs) => {
  const file = new IfcFile(files[0].bytes);
  const { storey, classes, name, property } = inputs;
  // Without this refusal the list of tests would be empty, `every` would hold for each element and
  // the run would report the whole file as kept.
  if (![storey, classes, name, property].some((one) => one.trim())) return refusal({ code: 'fixup.keep.nofilter' });
  const all = elementsOf(file);
  const tests: ((id: number) => boolean)[] = [];
  if (storey.trim()) {
    const storeys = pickStoreys(file, storey);
    // A storey that matches nothing gets its own code, so it can be told from filters that merely
    // have no element in common.
    if (!storeys.length) return refusal({ code: 'fixup.keep.storey', storey });
    const inside = storeyElements(file, storeys);
    tests.push((id) => inside.has(id));
  }
  if (classes.trim()) tests.push(classTest(file, classes));
  if (name.trim()) {
    const fits = glob(name);
    tests.push((id) => fits(nameOf(file, id)));
  }
  if (property.trim()) tests.push(propertyTest(file, property));
  const wanted = all.filter((id) => tests.every((test) => test(id)));
  if (!wanted.length) return refusal({ code: 'fixup.keep.nothing' });
  const kept: Line = { code: 'fixup.keep.kept', n: wanted.length, all: all.length };
  if (wanted.length === all.length) return unchanged(kept);
  return {
    plan: {
      ok: true,
      lines: [kept],
      examples: wanted.slice(0, 3).map((id) => ({ code: 'fixup.keep.example', class: file.schema.entity(file.type(id)!)?.name, name: nameOf(file, id) })),
    },
    // `keepPart` gets only the chosen elements and has to bring along what they need, such as
    // their storey, type and style.
    write: () => [{ name: `${stemOf(files)}-keep-only.ifc`, bytes: keepPart(file, wanted).save() }],
  };
};

/// "Wall, IfcDoor": classes with their subclasses, with or without "Ifc"; patterns match class names.
function classTest(file: IfcFile, text: string): (id: number) => boolean {
  const { schema } = file;
  const accepted = new Set<string>();
  // Blanks, commas and semicolons part the entries, so a pattern cannot contain them. An element
  // needs to fit just one entry.
  for (const one of text.split(/[\s,;]+/).filter(Boolean)) {
    const upper = one.toUpperCase();
    // "Wall" is tried as WALL and then as IFCWALL, while "IfcDoor" fits at the first try.
    const named = [upper, `IFC${upper}`].find((type) => schema.has(type));
    if (named) for (const type of schema.subtypes(named)) accepted.add(type);
    else {
      const fits = glob(one);
      // A pattern is held against the classes present in the file, with and without their first
      // three letters, and does not bring in subclasses. An entry that fits nothing adds nothing.
      for (const type of file.typesPresent().keys()) if (fits(type) || fits(type.slice(3))) accepted.add(type);
    }
  }
  return (id) => accepted.has(file.type(id)!);
}

/// "Pset_WallCommon.IsExternal=true", "FireRating=REI*" or just "FireRating": patterns on both sides.
function propertyTest(file: IfcFile, text: string): (id: number) => boolean {
  // Only the first equals sign divides, so a value may contain more of them. The dot is then
  // sought in the part before it, so "Width=2.5" has no set name.
  const equals = text.indexOf('=');
  const path = (equals < 0 ? text : text.slice(0, equals)).trim();
  const dot = path.indexOf('.');
  const set = glob(dot < 0 ? '*' : path.slice(0, dot));
  // Without a dot the index is -1, so the slice starts at 0 and takes the whole path as the
  // property name.
  const name = glob(path.slice(dot + 1));
  const value = glob(equals < 0 ? '*' : text.slice(equals + 1));
  const index = propertyIndex(file);
  // Name and value must fit the same property, in a set whose name fits too. An element without
  // sets fails.
  return (id) => !!index.get(id)?.some((one) => set(one.set) && one.props.some((prop) => name(prop.n) && value(prop.v)));
}

export const splitStoreys: Prepare = (files, _inputs, progress) => {
  const file = new IfcFile(files[0].bytes);
  const storeys = storeysOf(file);
  if (!storeys.length) return refusal({ code: 'fixup.split.nostorey' });
  const all = elementsOf(file);
  // The storey's own id comes first, so a storey without elements still gets its file. An unnamed
  // storey #300 is called storey-300.
  const parts = storeys.map((id) => ({ id, name: nameOf(file, id) || `storey-${id}`, elements: [id, ...storeyElements(file, [id])] }));
  const placed = new Set(parts.flatMap(({ elements }) => elements));
  // parts of an assembly go with it
  const wholes = file.inverse('IFCRELAGGREGATES', 'RelatedObjects');
  // Climbs from a part to its whole until something placed is found. A space aggregated under a
  // storey counts as well, since `placed` holds the storey ids. The depth limit ends the climb if
  // aggregations form a circle.
  const inStorey = (id: number, depth = 0): boolean => {
    if (placed.has(id) || depth > 20) return placed.has(id);
    const whole = wholes.get(id)?.map((relation) => file.attr(relation, 'RelatingObject'))[0];
    return !!whole && typeof whole === 'object' && 'ref' in whole && inStorey(whole.ref, depth + 1);
  };
  const rest = all.filter((id) => !inStorey(id));
  // With one storey and nothing outside it the split would only repeat the file.
  if (storeys.length === 1 && !rest.length) return unchanged({ code: 'fixup.split.one' });
  // One is taken off for the storey itself.
  const lines: Line[] = parts.map(({ name, elements }) => ({ code: 'fixup.split.storey', storey: name, n: elements.length - 1 }));
  if (rest.length) lines.push({ code: 'fixup.split.rest', n: rest.length });
  return {
    plan: { ok: true, lines, examples: [] },
    write: () => {
      const used = new Set<string>();
      const named = (name: string): string => {
        // Runs of other characters become one underscore: "Level 1" gives Level_1. A name of
        // blanks alone ends as "storey".
        const plain = name.trim().replace(/[^\p{L}\p{N}_.-]+/gu, '_') || 'storey';
        let free = plain;
        // Names are compared in lower case, because some file systems do not tell case apart.
        // After Level_1, a storey "LEVEL 1" becomes LEVEL_1-2.
        for (let n = 2; used.has(free.toLowerCase()); n++) free = `${plain}-${n}`;
        used.add(free.toLowerCase());
        return `${stemOf(files)}-${free}.ifc`;
      };
      const out: FixFile[] = [];
      for (const { name, elements } of rest.length ? [...parts, { name: 'no_storey', elements: rest }] : parts) {
        // The same `file` is cut anew for every part, so `keepPart` must leave it whole.
        out.push({ name: named(name), bytes: keepPart(file, elements).save() });
        // The divisor counts a file for the rest even if there is none: three storeys alone end at
        // 3/4, and `run` reports 1 afterwards.
        progress(out.length / (parts.length + 1));
      }
      return out;
    },
  };
};

export const removeSets: Prepare = (files, { pattern, kind }) => {
  if (!pattern.trim()) return refusal({ code: 'fixup.sets.nopattern' });
  const file = new IfcFile(files[0].bytes);
  const fits = glob(pattern);
  // An unknown `kind` selects no class, so the recipe ends as unchanged.
  const classes = { property: ['IFCPROPERTYSET'], quantity: ['IFCELEMENTQUANTITY'], both: ['IFCPROPERTYSET', 'IFCELEMENTQUANTITY'] }[kind] ?? [];
  const sets = classes.flatMap((type) => file.ofType(type)).filter((id) => fits(textOf(file.attr(id, 'Name'))));
  if (!sets.length) return unchanged({ code: 'fixup.sets.nothing' });
  const counts = new Map<string, number>();
  for (const id of sets) counts.set(textOf(file.attr(id, 'Name')), (counts.get(textOf(file.attr(id, 'Name'))) ?? 0) + 1);
  return {
    plan: { ok: true, lines: [...counts].map(([set, n]) => ({ code: 'fixup.sets.removed', set, n })), examples: [] },
    write: () => {
      // `going` stays fixed as the measure for what a user must lose, while `seeds` grows by the
      // relations that fall with the sets.
      const going = new Set(sets);
      const seeds = new Set(sets);
      const users = file.refIndex();
      // A line that refers to several of the sets is cut once, for all of them together.
      for (const user of new Set(sets.flatMap((id) => users.get(id) ?? []))) {
        const params = cutTo(file, user, (to) => !going.has(to));
        if (params) file.set(user, file.type(user)!, params);
        else seeds.add(user); // a relation that has nothing left to say
      }
      // Runs after the cuts, so that only references still standing keep a property. For `pset_*`
      // in a file where #40 lists #41 and #42 and #44 lists #41, the set, its relation and #42 go,
      // and #41 stays.
      dropWithOrphans(file, seeds);
      return [{ name: `${stemOf(files)}-remove-sets.ifc`, bytes: file.save() }];
    },
  };
};
