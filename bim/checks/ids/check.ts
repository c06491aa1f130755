/// Checks a model against an IDS document, in short steps. A checker stays with its model: after an edit it looks again
/// only at elements whose lines, or the lines they lead to, have changed.

import { facetText, type AttributeFacet, type ClassificationFacet, type EntityNames, type Facet, type IdsDocument, type MaterialFacet, type PartOfFacet, type PropertyFacet, type Specification } from '../../../formats/ids/ids';
import { isPresent, matchName, matchValue, valueText, type IdsValue } from '../../../formats/ids/values';
import type { IfcFile } from '../../ifc/model';
import { schemaFor } from '../../ifc/schema';
import { lineIndex, referencesOf } from '../../write/line-index';
import { Model, type Property } from './access';

/**
 * What a facet can fail with. 'invalid' means no attribute of the class has the wanted name,
 * 'novalue' that there is nothing to compare, and 'value', 'datatype', 'entity' and 'predefined'
 * that something is there but doesn't match.
 */
export type Code = 'entity' | 'predefined' | 'invalid' | 'novalue' | 'value' | 'datatype' | 'prohibited';
/**
 * `found` holds texts for a person to read, in place of what was asked. It may be empty, as with
 * 'novalue' where nothing was written.
 */
export type Outcome = { ok: true } | { ok: false; code: Code; found: string[] };

const OK: Outcome = { ok: true };
const no = (code: Code, found: string[] = []): Outcome => ({ ok: false, code, found });

// ---- one facet on one element

export function facetMatch(model: Model, id: number, facet: Facet): Outcome {
  switch (facet.kind) {
    case 'entity':
      return entityMatch(model, id, facet);
    case 'attribute':
      return attributeMatch(model, id, facet);
    case 'property':
      return propertyMatch(model, id, facet);
    case 'classification':
      return classificationMatch(model, id, facet);
    case 'material':
      return materialMatch(model, id, facet);
    case 'partOf':
      return partOfMatch(model, id, facet);
    default:
      return no('invalid');
  }
}

/// Class names say the same in any letter case; the standard writes them in capitals.
export function matchClass(wanted: IdsValue, upper: string): boolean {
  // `upper` has to be in capitals already. A simple name is trimmed and raised, so " IfcWall "
  // matches IFCWALL.
  if ('simple' in wanted) return wanted.simple.trim().toUpperCase() === upper;
  // Only the listed names are raised to capitals; other kinds of restriction reach matchName as
  // they stand.
  return matchName(wanted.enumeration ? { ...wanted, enumeration: wanted.enumeration.map((name) => name.toUpperCase()) } : wanted, upper);
}

/**
 * The class comes first, and the predefined type is looked at only once that fits. A line without
 * a type fails as 'entity' with nothing found.
 */
export function entityMatch(model: Model, id: number, { name, predefinedType }: EntityNames): Outcome {
  const type = model.type(id);
  if (!type) return no('entity');
  let shown = type;
  if (!matchClass(name, type)) {
    // In IFC2X3 the class is tried a second time, with the one derived from the element's type. If
    // that gives IFCAIRTERMINAL for an IFCFLOWTERMINAL, a rule about IFCAIRTERMINAL takes it, and
    // messages show the derived class.
    const later = model.schemaName === 'IFC2X3' ? model.occurrenceClassFromType(id) : null;
    if (!later || later === type || !matchClass(name, later)) return no('entity', [type]);
    shown = later;
  }
  if (!predefinedType) return OK;
  const predefined = model.predefined(id);
  if (!predefined) return no('predefined', [shown]);
  const { value, user } = predefined;
  // Either the value or the user's own text may match. With USERDEFINED and "Fin" both are tried,
  // and a failure on an IFCWALL reads "IFCWALL [Fin]".
  return [value, ...(user ? [user] : [])].some((each) => matchName(predefinedType, each)) ? OK : no('predefined', [`${shown} [${user ?? value}]`]);
}

/**
 * The name can be a pattern, so several attributes may be meant; one fitting value among them is
 * enough.
 */
export function attributeMatch(model: Model, id: number, { name, value: wanted, cardinality }: AttributeFacet): Outcome {
  const names = model.attrNames(id).filter((each) => matchName(name, each));
  // A class that has no such attribute fails only where the attribute is required.
  if (!names.length) return cardinality === 'required' ? no('invalid') : OK;
  // Attributes that give null or undefined drop out here, so `written` holds only what the line
  // states, and `present` the part of it that counts as a value.
  const written = names.flatMap((each) => model.attrValue(id, each) ?? []);
  const present = written.filter(isPresent);
  const found = written.map(valueText);
  const hit = present.some((value) => !wanted || matchValue(wanted, value));
  // With a value asked for, only a match is prohibited. Without one, anything written is, even if
  // it doesn't count as present, except what is derived.
  if (cardinality === 'prohibited') return (wanted ? hit : written.some(({ kind }) => kind !== 'derived')) ? no('prohibited', found) : OK;
  // Optional excuses only an attribute that isn't written at all. One that is written without a
  // usable value still fails as 'novalue'.
  if (hit || (cardinality === 'optional' && !written.length)) return OK;
  return no(present.length ? 'value' : 'novalue', found);
}

export function propertyMatch(model: Model, id: number, facet: PropertyFacet): Outcome {
  // One inner list for each property set whose name matches, kept even when no property in it
  // does; the test for required needs those empty lists.
  const sets = [...model.psets(id)].filter(([name]) => matchName(facet.propertySet, name)).map(([, { props }]) => [...props.values()].filter(({ name }) => matchName(facet.baseName, name)));
  const all = sets.flat();
  if (facet.cardinality === 'prohibited') {
    // Where a value or data type is given, only properties that meet it are prohibited; otherwise
    // the name alone is enough.
    const there = facet.value || facet.dataType ? all.filter((property) => checkProperty(property, facet).ok) : all;
    return there.length ? no('prohibited', there.map(({ name }) => name)) : OK;
  }
  // Each matching set needs the property. If a pattern finds two sets and one of them lacks it,
  // the element fails although the other has it.
  if (facet.cardinality === 'required' && (!sets.length || sets.some((found) => !found.length))) return no('novalue');
  const absent = ({ kind, values }: Property) => kind === 'simple' && !values.some(({ value }) => isPresent(value));
  // Optional passes over simple properties without a value; one that has a value must still fit.
  const asked = facet.cardinality === 'optional' ? all.filter((property) => !absent(property)) : all;
  // All the properties have to fit, and the first that doesn't gives the outcome.
  for (const property of asked) {
    const outcome = checkProperty(property, facet);
    if (!outcome.ok) return outcome;
  }
  return OK;
}

function checkProperty({ name, kind, values }: Property, { dataType, value: wanted }: PropertyFacet): Outcome {
  // a set of properties and a reference are no value that could be held against anything
  if (kind !== 'simple') return no('value', [name]);
  const present = values.filter(({ value }) => isPresent(value));
  if (!present.length) return no('novalue');
  // The data type narrows the values before they are compared, so a right value of the wrong type
  // is reported as 'datatype'.
  const typed = dataType ? present.filter(({ type }) => type === dataType) : present;
  if (!typed.length) return no('datatype', [...new Set(present.map(({ type }) => type))]);
  // A property can hold several values, and one match among them is enough.
  return !wanted || typed.some(({ value }) => matchValue(wanted, value!)) ? OK : no('value', typed.map(({ value }) => valueText(value)));
}

export function classificationMatch(model: Model, id: number, { system, value, cardinality }: ClassificationFacet): Outcome {
  const all = model.classifications(id);
  const found = all.map((each) => [each.system || '?', each.values[0]].filter(Boolean).join(' '));
  // System and code must match on the same classification. Code 2 in system B doesn't help a rule
  // that asks for code 2 in system A.
  const hit = all.some((each) => (!system || matchName(system, each.system)) && (!value || each.values.some((code) => matchName(value, code))));
  if (cardinality === 'prohibited') return hit ? no('prohibited', found) : OK;
  if (!all.length) return cardinality === 'optional' ? OK : no('novalue');
  return hit ? OK : no('value', found);
}

export function materialMatch(model: Model, id: number, { value, cardinality }: MaterialFacet): Outcome {
  const { has, names } = model.materials(id);
  // Without a value asked for, having a material is enough, whether or not it has a name.
  const hit = value ? names.some((name) => matchName(value, name)) : has;
  if (cardinality === 'prohibited') return hit ? no('prohibited', names) : OK;
  if (!has) return cardinality === 'optional' ? OK : no('novalue');
  return hit ? OK : no('value', names);
}

/**
 * Counts the element itself, so at most 255 others are visited.
 */
const MOST_ABOVE = 256;

/**
 * Climbs level by level through the parents, so a match may be any number of steps up. `seen` ends
 * loops in the relations, and `chain` keeps the classes passed, for the message.
 */
export function partOfMatch(model: Model, id: number, { relation, entity, cardinality }: PartOfFacet): Outcome {
  const seen = new Set([id]);
  const chain: string[] = [];
  let hit = false;
  for (let open = [id]; open.length && !hit && seen.size < MOST_ABOVE; ) {
    const next: number[] = [];
    for (const parent of open.flatMap((each) => model.parents(each, relation))) {
      if (seen.has(parent) || seen.size >= MOST_ABOVE) continue;
      seen.add(parent);
      next.push(parent);
      chain.push(model.type(parent) ?? '');
      // Once there is a hit entityMatch isn't called again; the rest of this level is still added
      // to the chain.
      hit ||= !entity || entityMatch(model, parent, entity).ok;
    }
    open = next;
  }
  if (cardinality === 'prohibited') return hit ? no('prohibited', chain) : OK;
  if (!chain.length) return cardinality === 'optional' ? OK : no('novalue');
  return hit ? OK : no('entity', chain);
}

// ---- the whole document

export interface FailedFacet {
  facet: Facet;
  text: string;
  code: Code;
  found: string[];
}

export interface Failure {
  id: number;
  guid: string;
  facets: FailedFacet[];
}

/// "skipped": written for another version of IFC.
export type Status = 'pass' | 'fail' | 'skipped';

export interface SpecResult {
  index: number;
  name: string;
  identifier: string;
  status: Status;
  applicable: number; // elements that it is about
  failures: Failure[];
}

export interface IdsResult {
  specs: SpecResult[];
  /**
   * `elements` counts different elements that fail: one that fails three specifications counts
   * once.
   */
  counts: { specs: number; pass: number; fail: number; skipped: number; elements: number };
}

/// What one element came to, by specification: nothing where it isn't about it.
type Known = Map<number, FailedFacet[]>;

const ALL_OBJECTS = 'IFCOBJECTDEFINITION';
const SLICE = 20; // elements between two pauses
/// Relations that tell more about an element than it says itself.
const TELLS = /^IFCREL(DEFINES|ASSOCIATES)/;
const TELLS_PARENTS = /^IFCREL(AGGREGATES|NESTS|CONTAINED|FILLS|VOIDS|ASSIGNSTOGROUP)/;

export class IdsChecker {
  /**
   * Element to specification index to outcome. A stored undefined means "judged, not about it" and
   * differs from a missing key.
   */
  private readonly known = new Map<number, Known>();
  private readonly readers = new Map<number, Set<number>>(); // line to the elements judged by it
  private readonly parents: boolean;
  /**
   * Below zero until the first run, when there is no earlier state to compare with.
   */
  private version = -1;

  constructor(
    readonly file: IfcFile,
    readonly document: IdsDocument,
  ) {
    // Relations to parents matter only if some facet asks for them, so other documents are spared
    // the work in follow().
    this.parents = document.specifications.some(({ applicability, requirements }) => [...applicability, ...requirements].some(({ kind }) => kind === 'partOf'));
  }

  /// Forgets what may not hold any more.
  private follow(): void {
    const { file, known, readers } = this;
    if (this.version === file.version) return;
    const changed = this.version < 0 ? null : lineIndex(file).changedSince(this.version);
    this.version = file.version;
    // Without a list of changes nothing can be kept.
    if (!changed) {
      known.clear();
      readers.clear();
      return;
    }
    const forget = (line: number) => {
      // Readers stay listed after this; an outdated entry only costs another judging.
      for (const id of readers.get(line) ?? []) known.delete(id);
    };
    for (const line of changed) {
      forget(line);
      // The line can be an element itself, so its own results go as well as those of its readers.
      known.delete(line);
      const type = file.type(line) ?? '';
      // a new relation was read by nobody yet
      if (type === 'IFCPROJECT' || type.includes('UNIT')) known.clear();
      else if (TELLS.test(type) || (this.parents && TELLS_PARENTS.test(type))) referencesOf(file.readable(line) ?? []).forEach(forget);
    }
  }

  /// How many elements the last run looked at anew.
  judged = 0;

  /**
   * Yields at pauses and returns the result at the end, so the caller must keep calling next()
   * until it is done.
   */
  *run(): Generator<void, IdsResult> {
    this.follow();
    this.judged = 0;
    const model = new Model(this.file);
    const specs: SpecResult[] = [];
    let count = 0;
    for (const spec of this.document.specifications) {
      const { index, name, identifier, ifcVersion, cardinality } = spec;
      const result: SpecResult = { index, name, identifier, status: 'pass', applicable: 0, failures: [] };
      specs.push(result);
      // An empty list means any version. Names are compared after schemaFor, so different
      // spellings of one schema agree.
      if (ifcVersion.length && !ifcVersion.some((version) => schemaFor(version).name === model.schemaName)) {
        result.status = 'skipped';
        continue;
      }
      for (const id of candidates(model, spec)) {
        const own = this.judge(model, id, spec);
        // Runs on across specifications and counts elements that turn out not to apply, so a pause
        // comes after 20 looks, not 20 hits.
        if (++count % SLICE === 0) yield;
        if (!own) continue;
        result.applicable++;
        if (own.length) result.failures.push({ id, guid: model.guidOf(id), facets: own });
      }
      // A required specification that is about no element fails with an empty list of failures.
      if (result.failures.length || (cardinality === 'required' && !result.applicable)) result.status = 'fail';
    }
    const having = (status: Status) => specs.filter((spec) => spec.status === status).length;
    return { specs, counts: { specs: specs.length, pass: having('pass'), fail: having('fail'), skipped: having('skipped'), elements: new Set(specs.flatMap(({ failures }) => failures.map(({ id }) => id))).size } };
  }

  private judge(model: Model, id: number, spec: Specification): FailedFacet[] | undefined {
    let known = this.known.get(id);
    if (!known) this.known.set(id, (known = new Map()));
    // Must ask has(), since undefined is a valid stored outcome.
    if (known.has(spec.index)) return known.get(spec.index) ?? undefined;
    this.judged++;
    // Every line in this set after the facets were tried becomes one the result depends on. The
    // element's own line is put in first.
    model.seen = new Set([id]);
    // Applicability is tested as required whatever the facet says, or an element lacking the thing
    // would count as meant.
    const applies = spec.applicability.every((facet) => facetMatch(model, id, { ...facet, cardinality: 'required' }).ok);
    const asked: Facet[] = spec.cardinality === 'prohibited' ? [] : spec.requirements;
    let failed: FailedFacet[] | undefined;
    if (applies) {
      failed = asked.flatMap((facet): FailedFacet[] => {
        const outcome = facetMatch(model, id, facet);
        return outcome.ok ? [] : [{ facet, text: facetText(facet), code: outcome.code, found: outcome.found }];
      });
      const [about] = spec.applicability;
      // In a prohibited specification each element it applies to is a failure by itself. It is
      // shown under the first facet, with the text of all of them.
      if (spec.cardinality === 'prohibited' && about) failed = [{ facet: about, text: spec.applicability.map(facetText).join(', '), code: 'prohibited', found: [] }];
    }
    known.set(spec.index, failed!);
    for (const line of model.seen) {
      const readers = this.readers.get(line);
      if (readers) readers.add(id);
      else this.readers.set(line, new Set([id]));
    }
    // Ends the recording, so that later reads such as guidOf aren't put down to this element.
    model.seen = null;
    return failed;
  }
}

/// The lines that may be what a specification is about, by their classes.
function candidates({ file, schemaName }: Model, { applicability }: Specification): number[] {
  const entities = applicability.filter((facet) => facet.kind === 'entity');
  const { schema } = file;
  if (!applicability.length) return [];
  // A coarse choice by class that may take too many but must not miss any, as judge() decides. In
  // IFC2X3 distribution and furnishing elements come along whatever their class, because
  // entityMatch may accept them by their type.
  const classes = [...file.typesPresent().keys()].filter((type) =>
    entities.length
      ? entities.every(({ name }) => matchClass(name, type)) || (schemaName === 'IFC2X3' && (schema.isA(type, 'IFCDISTRIBUTIONELEMENT') || schema.isA(type, 'IFCFURNISHINGELEMENT')))
      : schema.isA(type, ALL_OBJECTS) || (schemaName === 'IFC2X3' && (schema.isA(type, 'IFCOBJECT') || schema.isA(type, 'IFCTYPEOBJECT'))),
  );
  return classes.flatMap((type) => file.ofType(type));
}
