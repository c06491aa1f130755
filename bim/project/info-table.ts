/// Changes of the table of project information before it is written, and the table as CSV text. The words of
/// the CSV heading and of its kinds are part of the file and stay English.

import { csvText, parseCsv, readCsvCell, separatorOf } from '../../base/csv';
import { Refusal, refuse } from '../../base/refusal';
import { readNumber, readYesNo } from '../model/cell-values';
import { INFO_KINDS, isCore, limitOf, LIMITS, newKey, storedValue, type InfoField, type InfoGroup, type InfoKind, type InfoValue, type ProjectInfo } from '../model/project/info';

/// Where a field stands.
function placeOf(info: ProjectInfo, key: string): { group: InfoGroup; at: number } | null {
  for (const group of info.groups) {
    const at = group.fields.findIndex((field) => field.key === key);
    if (at >= 0) return { group, at };
  }
  return null;
}

export const withFields = (info: ProjectInfo, changed: ReadonlyMap<string, InfoField[]>): ProjectInfo => ({
  groups: info.groups.map((group) => (changed.has(group.id) ? { ...group, fields: changed.get(group.id)! } : group)),
});

export function withValue(info: ProjectInfo, key: string, value: InfoValue): ProjectInfo {
  const found = placeOf(info, key);
  if (!found) return info;
  const { unread: _, ...field } = found.group.fields[found.at];
  return withFields(info, new Map([[found.group.id, found.group.fields.with(found.at, { ...field, value })]]));
}

/// The field at another place, or null where it can't go. A field of the same name there refuses it.
export function moveField(info: ProjectInfo, key: string, target: string, index?: number): ProjectInfo | null {
  const found = placeOf(info, key);
  const to = info.groups.find(({ id }) => id === target);
  if (!found || !to || found.group.foreign || to.foreign || isCore(key) || to.fields.filter((field) => !isCore(field.key)).length >= LIMITS.fields) return null;
  const field = found.group.fields[found.at];
  const left = found.group.fields.toSpliced(found.at, 1);
  const others = to === found.group ? left : to.fields;
  if (others.some(({ name }) => name.toLowerCase() === field.name.toLowerCase())) refuse('pi.err.fielddup', { name: field.name, group: to.name });
  // core fields stay first
  const first = others.filter((other) => isCore(other.key)).length;
  const at = Math.min(Math.max(index ?? others.length, first), others.length);
  return withFields(info, new Map([[found.group.id, left], [to.id, others.toSpliced(at, 0, field)]]));
}

/// The field one place up (-1) or down (+1), or null where it can't go.
export function stepField(info: ProjectInfo, key: string, by: -1 | 1): ProjectInfo | null {
  const found = placeOf(info, key);
  const neighbour = found?.group.fields[found.at + by];
  if (!found || !neighbour || found.group.foreign || isCore(key) || isCore(neighbour.key)) return null;
  const { group, at } = found;
  return withFields(info, new Map([[group.id, group.fields.with(at + by, group.fields[at]).with(at, neighbour)]]));
}

/// A new, empty field at the end of a group; a group of an unknown name is made.
export function addField(info: ProjectInfo, groupName: string, fieldName: string, kind: InfoKind): { info: ProjectInfo; key: string } {
  const [name, label] = [fieldName.trim(), groupName.trim()];
  if (!name || name.length > LIMITS.name || !label || label.length > LIMITS.name) refuse('pi.err.name', { n: LIMITS.name });
  const same = (group: InfoGroup) => !group.foreign && group.name.toLowerCase() === label.toLowerCase();
  let group = info.groups.find(same);
  if (!group) {
    if (info.groups.filter(({ foreign }) => !foreign).length >= LIMITS.groups) refuse('pi.err.groups', { n: LIMITS.groups });
    const start = newKey(label, 'x', []).split('.')[0];
    let id = start;
    for (let n = 2; info.groups.some((other) => other.id === id); n++) id = `${start}${n}`;
    group = { id, name: label, fields: [] };
    const foreign = info.groups.findIndex((other) => other.foreign);
    info = { groups: info.groups.toSpliced(foreign < 0 ? info.groups.length : foreign, 0, group) };
  }
  if (group.fields.some((field) => field.name.toLowerCase() === name.toLowerCase())) refuse('pi.err.fielddup', { name, group: group.name });
  if (group.fields.length >= LIMITS.fields) refuse('pi.err.full', { group: group.name, n: LIMITS.fields });
  const key = newKey(group.id, name, info.groups.flatMap(({ fields }) => fields));
  return { info: withFields(info, new Map([[group.id, [...group.fields, { key, name, kind, value: null }]]])), key };
}

/// Without a field; a group that is empty then goes with it.
export function removeField(info: ProjectInfo, key: string): ProjectInfo {
  const found = placeOf(info, key);
  if (!found || isCore(key) || found.group.foreign) return info;
  const next = withFields(info, new Map([[found.group.id, found.group.fields.toSpliced(found.at, 1)]]));
  return { groups: next.groups.filter(({ fields, foreign }) => fields.length || foreign) };
}

// ---- CSV

const HEAD = ['Group', 'Field', 'Key', 'Kind', 'Value'];

export function infoCsv(info: ProjectInfo): string {
  const text = ({ value, unread }: InfoField) => unread ?? (typeof value === 'boolean' ? (value ? 'yes' : 'no') : (value ?? ''));
  // another program's facts can be looked at, but make no fields elsewhere
  const rows = info.groups.flatMap(({ name, fields, foreign }) => fields.map((field) => [name, field.name, field.key, foreign ? 'read only' : field.kind, text(field)]));
  return csvText([HEAD, ...rows]);
}

/// Takes the values of a table in. Rows find their field by its key, else by group and name; a row of a field
/// that isn't there makes it. What can't be taken is told and changes nothing.
export function readInfoCsv(text: string, info: ProjectInfo): { info: ProjectInfo; changed: number; errors: Refusal[] } {
  const separator = separatorOf(text);
  const [head = [], ...rows] = parseCsv(text, separator).map((row) => row.map(readCsvCell));
  const columns = HEAD.map((name) => head.findIndex((cell) => cell.trim().toLowerCase() === name.toLowerCase()));
  const [, nameAt, keyAt, , valueAt] = columns;
  if (valueAt < 0 || (keyAt < 0 && nameAt < 0)) return { info, changed: 0, errors: [new Refusal('pi.err.csv')] };

  const errors: Refusal[] = [];
  let changed = 0;
  for (const row of rows) {
    const [groupName, name, key, kind, value] = columns.map((at) => row[at] ?? '');
    try {
      const known = fieldOf(info, groupName, name, key);
      if (known?.foreign || (!known && kind === 'read only')) continue;
      if (known?.unread !== undefined && known.unread === value) continue;
      let field: Pick<InfoField, 'key' | 'name' | 'kind'> | undefined = known;
      if (!field) {
        const made = INFO_KINDS.find((each) => each === kind) ?? refuse('pi.err.unknown', { name: name || key });
        const added = addField(info, groupName, name, made);
        info = added.info;
        field = { key: added.key, name, kind: made };
      }
      const next = readValue(field, value, separator);
      if (known && next === known.value && known.unread === undefined) continue;
      info = withValue(info, field.key, next);
      changed++;
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      errors.push(error);
    }
  }
  return { info, changed, errors };
}

function fieldOf(info: ProjectInfo, group: string, name: string, key: string): (InfoField & { foreign?: true }) | undefined {
  const all = info.groups.flatMap((each) => each.fields.map((field) => ({ ...field, group: each.name, ...(each.foreign && { foreign: each.foreign }) })));
  const same = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase();
  return (key ? all.find((field) => same(field.key, key)) : undefined) ?? all.find((field) => same(field.group, group) && same(field.name, name));
}

/// The value that a typed or imported text gives a field. What is no number or no yes or no is refused.
export function readValue({ name, kind }: Pick<InfoField, 'name' | 'kind'>, text: string, separator = ''): InfoValue {
  if (!text.trim()) return null;
  if (kind === 'number') return readNumber(text.trim(), separator) ?? refuse('pi.err.number', { name });
  if (kind === 'yesno') return readYesNo(text) ?? refuse('pi.err.yesno', { name });
  if (text.length > limitOf(kind)) refuse('pi.err.long', { name, n: limitOf(kind) });
  return storedValue(kind, text);
}
