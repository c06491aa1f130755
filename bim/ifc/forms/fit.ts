/// Carries a file's lines over into a later schema. A class whose lines read the same in both is left alone,
/// so they keep their bytes; the lines of every other class are written anew, each value fitted to what the
/// new schema declares. What found no place is counted and told.

import { IfcFile } from '../model';
import { schemaFor, type AttrCode, type Entity, type Schema } from '../schema';
import { DERIVED, StepError } from '../step';
import type { StepValue } from '../types';
import texts from './convert.texts';

export interface ConvertProblem {
  code: keyof typeof texts;
  severity: 'error' | 'warning';
  vars: Record<string, string | number>;
  text: string;
}

export function problem(code: ConvertProblem['code'], severity: ConvertProblem['severity'], vars: ConvertProblem['vars']): ConvertProblem {
  return { code, severity, vars, text: texts[code].replace(/\{(\w+)\}/g, (_, name: string) => String(vars[name])) };
}

/// A class that was dropped, with the one that takes its place.
export interface Retype {
  to: string;
  kept?: string; // text for the new line's ObjectType
}

export interface Tables {
  retype: Readonly<Record<string, Retype>>;
  /// New class (or a supertype of it) to new attribute name to the old one.
  alias: Readonly<Record<string, Readonly<Record<string, string>>>>;
  /// New enumeration to old item to the new one.
  items: Readonly<Record<string, Readonly<Record<string, string>>>>;
  /// Classes whose lines go; `instead` says what stands in place of a reference to one.
  dropped: ReadonlySet<string>;
}

/// How the lines of one class are carried over.
export interface ClassPlan {
  unknown?: true; // the old schema has no such class
  gone?: true; // the new one has none to put it in
  to: string;
  rt?: Retype;
  retype: boolean;
  map: number[]; // for each new attribute the place of the old one that feeds it, or -1
  same: boolean; // lines can stay as they are
  newE: Entity | null;
  oldE: Entity | null;
}

export interface Hooks {
  /// What a reference to a line becomes: nothing, or other values in its place. Undefined keeps it.
  instead(id: number): StepValue[] | undefined;
  /// A value for an attribute that the new schema asks for and the line doesn't state.
  missing?(id: number, attribute: string, out: IfcFile): StepValue;
}

export class Carrying {
  readonly out: IfcFile;
  readonly problems: ConvertProblem[] = [];
  private readonly plans = new Map<string, ClassPlan>();
  private readonly old: Schema;
  private readonly next: Schema;
  private readonly counts = new Map<string, number>(); // "code class attribute" to lines

  constructor(
    readonly file: IfcFile,
    stated: string,
    private readonly tables: Tables,
    private readonly hooks: Hooks,
  ) {
    this.old = file.schema;
    this.next = schemaFor(stated);
    this.out = restated(file, stated);
  }

  plan(type: string): ClassPlan {
    let plan = this.plans.get(type);
    if (!plan) this.plans.set(type, (plan = this.planOf(type)));
    return plan;
  }

  private planOf(type: string): ClassPlan {
    const rt = Object.hasOwn(this.tables.retype, type) ? this.tables.retype[type] : undefined;
    const to = rt?.to ?? type;
    const oldE = this.old.entity(type);
    const newE = this.next.entity(to);
    const none = { to, rt, retype: to !== type, map: [], same: false, newE, oldE };
    if (!oldE) return { ...none, unknown: true };
    if (!newE || newE.abstract) return { ...none, gone: true };
    const map = newE.attrs.map(({ name }) => oldE.index[name] ?? oldE.index[this.aliasOf(newE, name) ?? ''] ?? -1);
    const same =
      to === type &&
      map.length === oldE.attrs.length &&
      map.every((from, at) => {
        const before = oldE.attrs[at];
        const after = newE.attrs[at];
        return from === at && oldE.derived.has(before.name) === newE.derived.has(after.name) && this.fits(before.t, after.t);
      });
    return { ...none, map, same };
  }

  private aliasOf(entity: Entity, name: string): string | undefined {
    for (let at: Entity | null = entity; at; at = this.next.entity(at.parent)) {
      const found = this.tables.alias[at.upper]?.[name];
      if (found) return found;
    }
    return undefined;
  }

  /// Whether every value that the old declaration allows is written alike and allowed in the new one.
  private fits(before: AttrCode, after: AttrCode): boolean {
    if (before.agg !== after.agg || (before.opt && !after.opt)) return false;
    const accepted = (name: string): boolean => {
      const now = this.tables.retype[name]?.to ?? name;
      if (!this.next.has(now)) return after.base === 'S' && this.next.members(after.tname).has(now);
      if (after.base === 'E') return this.next.isA(now, after.tname!);
      return [...this.next.members(after.tname)].some((member) => this.next.isA(now, member));
    };
    if (before.base === 'E') return (after.base === 'E' || after.base === 'S') && accepted(before.tname!);
    if (before.base === 'S') return after.base === 'S' && [...this.old.members(before.tname)].every(accepted);
    if (before.base === 'e') return after.base === 'e' && [...this.old.items(before.tname)].every((item) => this.next.items(after.tname).has(item));
    // counts became whole numbers; they are looked at one by one
    return before.base === after.base || (before.base === 'n' && after.base === 'i');
  }

  /// The first line of a class that the new schema can't take, or nothing.
  refused(): ConvertProblem | undefined {
    for (const type of this.file.typesPresent().keys()) {
      if (this.tables.dropped.has(type) || !this.plan(type).gone) continue;
      return problem('convert.class', 'error', { class: type, schema: this.next.name, id: this.file.ofType(type)[0] });
    }
    return undefined;
  }

  /// Writes the lines that must change into `out`, and drops those that go.
  run(): void {
    for (const [type, n] of this.file.typesPresent()) {
      if (this.tables.dropped.has(type)) continue;
      const plan = this.plan(type);
      if (plan.unknown) this.problems.push(problem('convert.unknown', 'warning', { class: type, schema: this.old.name, n }));
      else if (!plan.same) for (const id of this.file.ofType(type)) this.unlessBroken(id, () => this.out.set(id, plan.to, this.line(id, plan)));
    }
    for (const type of this.tables.dropped) for (const id of this.file.ofType(type)) this.out.remove(id);
    for (const [key, n] of this.counts) {
      const [code, type, attribute] = key.split(' ');
      this.problems.push(problem(code as ConvertProblem['code'], 'warning', { class: type, attribute, schema: this.next.name, n }));
    }
  }

  /// A line that can't be read can't be carried over either, but it must not be lost.
  unlessBroken(id: number, work: () => unknown): void {
    try {
      work();
    } catch (error) {
      if (!(error instanceof StepError)) throw error;
      this.problems.push(problem('convert.unread', 'warning', { id, class: this.file.type(id) ?? '' }));
    }
  }

  private tell(code: ConvertProblem['code'], entity: Entity, attribute: string): void {
    const key = `${code} ${entity.name} ${attribute}`;
    this.counts.set(key, (this.counts.get(key) ?? 0) + 1);
  }

  private line(id: number, { map, newE, oldE, rt }: ClassPlan): StepValue[] {
    if (!newE || !oldE) throw new Error(`Line ${id} has no plan`);
    const params = this.file.params(id) ?? [];
    const used = new Set(map);
    oldE.attrs.forEach(({ name }, at) => !used.has(at) && tells(params[at]) && this.tell('convert.lost', oldE, name));

    let strange: string | undefined; // an item that the new enumeration lacks
    const values = newE.attrs.map(({ name, t }, at): StepValue => {
      if (newE.derived.has(name)) return DERIVED;
      const given = map[at] < 0 ? null : (params[map[at]] ?? null);
      let value = given === null || given === DERIVED ? null : this.fit(given, oldE.attrs[map[at]].t, t, t.agg);
      if (value === null && tells(given)) {
        if (t.base === 'e' && typeof given === 'object' && given && 'enum' in given) {
          strange = given.enum;
          value = this.ownItem(t.tname);
        } else this.tell('convert.lost', oldE, oldE.attrs[map[at]].name);
      }
      if (value === null && !t.opt) {
        if (t.base === 'e' && t.agg === 0 && this.next.items(t.tname).has('NOTDEFINED')) return { enum: 'NOTDEFINED' };
        value = this.hooks.missing?.(id, name, this.out) ?? null;
        if (value === null) this.tell('convert.missing', newE, name);
      }
      return value;
    });
    const free = ['ElementType', 'ObjectType', 'ProcessType', 'ResourceType', 'UserDefinedRole'].map((name) => newE.index[name]).find((at) => at !== undefined);
    const named = rt?.kept ?? strange;
    if (named && free !== undefined && (rt?.kept || values[free] === null)) values[free] = named;
    return values;
  }

  private ownItem(enumeration: string | undefined): StepValue {
    const items = this.next.items(enumeration);
    return items.has('USERDEFINED') ? { enum: 'USERDEFINED' } : items.has('NOTDEFINED') ? { enum: 'NOTDEFINED' } : null;
  }

  /// A value as the new declaration wants it, or null when there is no way to say it there.
  private fit(value: StepValue, before: AttrCode, after: AttrCode, levels: number): StepValue {
    if (Array.isArray(value)) {
      // some defined types are lists themselves, and hold one value
      if (levels === 0 && this.next.typeCode(after.tname ?? '')?.startsWith('[')) return value;
      const members = value
        .flatMap((one) => this.replaced(one))
        .map((one) => this.fit(one, before, after, Math.max(0, levels - 1)))
        .filter((one) => one !== null);
      if (levels === 0) return members[0] ?? null;
      return members.length || !value.length ? members : null;
    }
    if (levels > 0) {
      const members = this.replaced(value).map((one) => this.fit(one, before, after, levels - 1)).filter((one) => one !== null);
      return members.length ? members : null;
    }
    const [one = null] = this.replaced(value);
    if (one === null || Array.isArray(one)) return one;
    if (after.base === 'S') return this.choice(one, before, after);
    if (typeof one === 'object') {
      if ('ref' in one) return after.base === 'E' && this.isOf(one.ref, after.tname!) ? one : null;
      if ('typed' in one) return after.base === 's' ? dateFor(after.tname, one) : this.fit(one.value, before, after, 0);
    }
    return this.plain(one, after);
  }

  private replaced(value: StepValue): StepValue[] {
    const other = value !== null && typeof value === 'object' && 'ref' in value ? this.hooks.instead(value.ref) : undefined;
    return other ?? [value];
  }

  private isOf(id: number, entity: string): boolean {
    const type = this.file.type(id);
    return !type || this.next.isA(this.plan(type).to, entity);
  }

  private choice(value: StepValue, before: AttrCode, after: AttrCode): StepValue {
    const members = this.next.members(after.tname);
    if (value !== null && typeof value === 'object') {
      if ('ref' in value) return [...members].some((member) => this.next.has(member) && this.isOf(value.ref, member)) ? value : null;
      if ('typed' in value) return members.has(value.typed) ? value : null;
    }
    const typed = before.tname;
    return typed && members.has(typed) ? { typed, value } : null;
  }

  private plain(value: StepValue, after: AttrCode): StepValue {
    const item = value !== null && typeof value === 'object' && 'enum' in value ? value.enum : undefined;
    switch (after.base) {
      case 'e': {
        const items = this.next.items(after.tname);
        if (item === undefined || items.has(item)) return item === undefined ? null : value;
        const other = this.tables.items[after.tname ?? '']?.[item];
        return other ? { enum: other } : null;
      }
      case 's':
        if (typeof value === 'number') return after.tname === 'IFCDURATION' ? `PT${value}S` : String(value);
        return item ?? (typeof value === 'string' ? value : null);
      case 'r':
      case 'n':
        return typeof value === 'number' ? value : null;
      case 'i':
        return typeof value === 'number' ? Math.floor(value + 0.5) : null;
      case 'x':
        return value !== null && typeof value === 'object' && 'bin' in value ? value : null;
      case 'b':
      case 'l':
        // a truth value that became an optional nobody may fill
        if (after.tname === 'IFCSTRIPPEDOPTIONAL') return null;
        return typeof value === 'boolean' || item === 'T' || item === 'F' || (item === 'U' && after.base === 'l') ? value : null;
    }
    return null;
  }
}

/// Whether a value says anything that would be missed.
function tells(value: StepValue | undefined): boolean {
  if (value === null || value === undefined || value === DERIVED || value === 0 || value === '') return false;
  if (Array.isArray(value)) return value.some(tells);
  return !(typeof value === 'object' && 'enum' in value && value.enum === 'NOTDEFINED');
}

/// A date or a point in time where the schema wants a certain one of the two.
function dateFor(wanted: string | undefined, { typed, value }: { typed: string; value: StepValue }): StepValue {
  if (typeof value !== 'string') return null;
  if (wanted === 'IFCDATETIME' && typed === 'IFCDATE') return `${value}T00:00:00`;
  if (wanted === 'IFCDATE' && typed === 'IFCDATETIME') return value.slice(0, value.indexOf('T'));
  return value;
}

/// The same file under another schema name: same bytes, same lines written and removed.
export function restated(file: IfcFile, schema: string): IfcFile {
  const raw = { ...file.header.raw, FILE_SCHEMA: [[schema]] };
  const out = new IfcFile(file.bytes, { ...file.ix, schema, header: { ...file.header, raw, schema: [schema] } });
  for (const id of file.gone) out.remove(id);
  for (const [id, { type, params }] of file.edits) out.set(id, type, params);
  out.maxId = Math.max(out.maxId, file.maxId);
  return out;
}
