/// Several files as one: one project, with the sites, buildings and storeys that the files have in common
/// joined. Everything else stands side by side under numbers of its own.

import { IfcFile } from '../../model';
import type { StepValue } from '../../types';
import { upgradeToIfc4 } from '../to-ifc4';
import { upgradeToIfc43 } from '../to-ifc43';
import { otherMeasures, toUnit } from './change-unit';
import { guidFrom } from './guid-from';
import { cutTo, dropWithOrphans } from './keep';
import { refusal, stemOf, type Line, type Prepare } from './recipes';
import { renumbered, withLines } from './renumber';
import { lengthUnit, refOf, refsIn, textOf } from './select';

/**
 * Oldest first: the place in this list is the rank by which the newest schema among the files is
 * found.
 */
const ORDER = ['IFC2X3', 'IFC4', 'IFC4X3'];

/**
 * All checks and schema upgrades are done while planning, so a refusal comes before anything is
 * written. Units are changed only in write, on the models that the plan left behind.
 */
export const merge: Prepare = (files, { convert }, progress) => {
  if (files.length < 2) return refusal({ code: 'fixup.merge.one' });
  const models = files.map(({ bytes }) => new IfcFile(bytes));
  const lines: Line[] = [];

  const last = ORDER[Math.max(...models.map(({ schemaName }) => ORDER.indexOf(schemaName)))];
  for (const [i, model] of models.entries()) {
    if (convert !== 'yes' && model.schemaName !== models[0].schemaName) {
      return refusal({ code: 'fixup.merge.schema', name: files[i].name, schema: model.schemaName, first: models[0].schemaName });
    }
    if (model.schemaName !== last) lines.push({ code: 'fixup.merge.converted', name: files[i].name, to: last });
    // One step per round: IFC2X3 goes to IFC4 and then, if needed, to IFC4X3. The result replaces
    // the entry in models, which all later steps read.
    while (models[i].schemaName !== last) {
      const { file, problems } = models[i].schemaName === 'IFC2X3' ? upgradeToIfc4(models[i]) : upgradeToIfc43(models[i]);
      if (!file) return refusal({ code: 'fixup.merge.refused', name: files[i].name, why: problems[0].text });
      models[i] = file;
    }
  }

  const unit = lengthUnit(models[0]);
  // Scales are compared by ratio, so rounding in a file doesn't count as another unit: 0.3048
  // against 1 is off by 0.6952, far above the limit. A file without a length unit isn't compared.
  const others = models.map((model, i) => ({ i, now: lengthUnit(model) })).filter(({ now }) => now && unit && Math.abs(now.scale / unit.scale - 1) > 1e-9);
  if (others.length && convert !== 'yes') return refusal({ code: 'fixup.merge.unit', name: files[others[0].i].name });
  const to = unit?.key ?? 'm';
  for (const [i, model] of models.entries()) {
    // The first file sets the measure and is skipped. Empty sets of changes don't count as a
    // difference.
    if (!i || ![...otherMeasures(model, models[0])].some(({ size }) => size)) continue;
    if (convert !== 'yes') return refusal({ code: 'fixup.merge.unit', name: files[i].name });
    lines.push({ code: 'fixup.merge.measures', name: files[i].name });
  }
  for (const { i } of others) lines.push({ code: 'fixup.merge.converted', name: files[i].name, to });

  const taken = new Map<string, { id: number; type: string }>(); // GlobalId to its line in the merged file
  for (const [i, model] of models.entries()) {
    // Counted before the file's own ids go in, or each of its storeys would match itself. Only the
    // count is used here; the line numbers in this map are still those of the single files.
    const shared = i ? sharedWith(model, taken).size : 0;
    for (const id of model.ofType('IFCSPATIALSTRUCTUREELEMENT', true)) taken.set(textOf(model.attr(id, 'GlobalId')), { id, type: model.type(id)! });
    lines.push({ code: 'fixup.merge.joined', name: files[i].name, n: model.ofType('IFCELEMENT', true).length });
    if (shared) lines.push({ code: 'fixup.merge.shared', name: files[i].name, n: shared });
  }

  return {
    plan: { ok: true, lines, examples: [] },
    write: () => {
      // an odd unit can't be written anew, so then all go to metres
      if (others.length) for (const model of models) toUnit(model, to);
      for (const model of models.slice(1)) {
        // Worked out anew after toUnit, because these are whole parameter lists: ones from before
        // would put the old lengths back.
        for (const changed of otherMeasures(model, models[0])) for (const [id, params] of changed) model.set(id, model.type(id)!, params);
      }
      const joined = new Joining(models[0]);
      for (let i = 1; i < models.length; i++) {
        joined.add(models[i], files[i].name);
        progress(i / models.length);
      }
      return [{ name: `${stemOf(files)}-merged.ifc`, bytes: joined.save() }];
    },
  };
};

/// Parts of the spatial structure that an earlier file has too, to their lines there.
function sharedWith(model: IfcFile, taken: ReadonlyMap<string, { id: number; type: string }>): Map<number, number> {
  // From a line here to its line in the merged file. Both GlobalId and class must agree, so a
  // building that carries the id of a site isn't joined to it.
  const shared = new Map<number, number>();
  for (const id of ['IFCSITE', 'IFCBUILDING', 'IFCBUILDINGSTOREY'].flatMap((type) => model.ofType(type))) {
    const earlier = taken.get(textOf(model.attr(id, 'GlobalId')));
    if (earlier && earlier.type === model.type(id)) shared.set(id, earlier.id);
  }
  return shared;
}

/**
 * Holds the first file as a model and the others as finished, renumbered bytes. Files go in one by
 * one through add, which changes the model it is given, and save comes last.
 */
class Joining {
  private readonly taken = new Map<string, { id: number; type: string }>();
  private readonly more: Uint8Array[] = [];
  private readonly project: number;
  /**
   * The highest number in use so far, which is the offset for the next file: after 900, its #12
   * becomes #912.
   */
  private next: number;

  constructor(private readonly first: IfcFile) {
    // Zero when the first file has no project; then add leaves the projects of the others as they
    // are.
    this.project = first.ofType('IFCPROJECT')[0] ?? 0;
    this.next = first.maxId;
    this.take(first, (id) => id);
  }

  private take(model: IfcFile, numberOf: (id: number) => number): void {
    for (const id of model.ofType('IFCROOT', true)) this.taken.set(textOf(model.attr(id, 'GlobalId')), { id: numberOf(id), type: model.type(id)! });
  }

  add(model: IfcFile, name: string): void {
    const offset = this.next;
    const shared = sharedWith(model, this.taken);
    const contexts: number[] = [];
    const units: number[] = [];
    for (const project of model.ofType('IFCPROJECT')) {
      if (!this.project) break;
      shared.set(project, this.project);
      contexts.push(...refsIn(model.attr(project, 'RepresentationContexts')));
      const assignment = refOf(model.attr(project, 'UnitsInContext'));
      // Contexts must be noted before the project goes, to be hung on the first one later.
      // dropWithOrphans never takes a unit assignment as an orphan, so it is named outright, but
      // only if nothing but the project uses it.
      if (assignment && model.refIndex().get(assignment)?.length === 1) units.push(assignment);
    }
    // what is shared already has its place in the first file
    for (const relation of model.ofType('IFCRELAGGREGATES')) {
      const parts = refsIn(model.attr(relation, 'RelatedObjects'));
      if (!parts.some((part) => shared.has(part))) continue;
      const relating = refOf(model.attr(relation, 'RelatingObject'));
      // The whole may be shared, since its number is led to the earlier line; shared parts are
      // cut. A shared site with buildings A (shared) and B (new) keeps only B. If no part is left,
      // cutTo gives null and the relation goes.
      const params = cutTo(model, relation, (to) => to === relating || !shared.has(to));
      if (params) model.set(relation, 'IFCRELAGGREGATES', params);
      else model.remove(relation);
    }
    const seen = new Set<string>();
    for (const id of model.ofType('IFCROOT', true)) {
      const old = textOf(model.attr(id, 'GlobalId'));
      // taken knows the earlier files and seen this one, so the first bearer of an id that is
      // still free keeps it. What is shared is passed over, as its line is dropped next.
      if (!shared.has(id) && (this.taken.has(old) || seen.has(old))) model.set(id, model.type(id)!, model.params(id)!.with(0, guidFrom(`${name}\n${old}\n#${id}`)));
      seen.add(old);
    }
    dropWithOrphans(model, [...shared.keys(), ...units]);

    // References to shared things end at the earlier line, all others move by the offset. Saving
    // has to wait until the shared lines are gone, or their numbers would appear twice.
    const numberOf = (id: number) => shared.get(id) ?? id + offset;
    this.more.push(renumbered(model.save(), numberOf));
    this.take(model, numberOf);
    this.next = offset + model.maxId;
    if (contexts.length) {
      const { index } = this.first.schema.entity('IFCPROJECT')!;
      const params = this.first.params(this.project)!;
      const own = params[index.RepresentationContexts];
      // Contexts are never shared, so the plain offset gives their new numbers.
      const all: StepValue[] = [...(Array.isArray(own) ? own : []), ...contexts.map((id) => ({ ref: id + offset }))];
      this.first.set(this.project, 'IFCPROJECT', params.with(index.RepresentationContexts, all));
    }
  }

  save(): Uint8Array {
    // The first file is saved only now, since each add may have changed its project.
    return withLines(this.first.save(), this.more);
  }
}
