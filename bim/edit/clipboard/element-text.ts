/// An element as plain text and as rows, for other programs to paste.

import { csvText } from '../../../base/csv';
import { t } from '../../../shell/texts/i18n';

/**
 * Yes and no stay booleans up to here, so that plain can word them in the person's language.
 */
export type CopyValue = string | number | boolean | null | undefined;

export interface TextElement {
  id?: number | null;
  cls?: string | null;
  name?: string | null;
  typeName?: string | null;
  objectType?: string | null;
  tag?: string | null;
  description?: string | null;
  guid?: string | null;
  sets: { name: string; rows: { name: string; value: CopyValue }[] }[];
}

/**
 * Null and undefined become an empty string, which elementText takes as nothing to show. False and
 * 0 are real answers and come out as the word for no and as "0".
 */
const plain = (value: CopyValue): string => (value === null || value === undefined ? '' : value === true ? t('prop.yes') : value === false ? t('prop.no') : String(value));
/**
 * The match is by case and at the start: IfcWall gives Wall, IFCWALL stays as it is.
 */
const classOf = ({ cls }: TextElement): string => (cls ?? '').replace(/^Ifc/, '');

export function elementText(element: TextElement): string {
  const row = (label: string, value: string) => t('clip.text.row', { label, value });
  const { typeName, objectType, tag, description, guid, sets } = element;
  const own: [string, CopyValue][] = [
    ['prop.type', typeName], ['color.field.objtype', objectType], ['color.field.tag', tag], ['clip.text.description', description], ['color.field.guid', guid],
  ];
  const lines = [t('clip.text.head', { cls: classOf(element), name: element.name || t('clip.unnamed') })];
  for (const [key, value] of own) if (plain(value)) lines.push(row(t(key), plain(value)));
  for (const { name, rows } of sets) {
    // A set whose rows are all blank adds neither its name nor the empty line before it.
    const filled = rows.filter(({ value }) => plain(value));
    if (filled.length) lines.push('', name, ...filled.map((each) => `  ${row(each.name, plain(each.value))}`));
  }
  return `${lines.join('\n')}\n`;
}

/**
 * Blank values keep their rows here, unlike in elementText, so the element's own part has the same
 * eight rows whatever is filled in.
 */
export function elementCopyRows(element: TextElement): [set: string, name: string, value: string][] {
  const { id, name, typeName, objectType, tag, description, guid, sets } = element;
  // An id of 42 is written as "#42"; null, undefined or 0 leaves the value blank.
  const own: [string, CopyValue][] = [
    ['prop.copy.class', classOf(element)], ['prop.name', name], ['prop.type', typeName], ['prop.objtype', objectType],
    ['prop.tag', tag], ['prop.desc', description], ['prop.guid', guid], ['prop.line', id ? `#${id}` : ''],
  ];
  return [
    ...own.map(([key, value]): [string, string, string] => [t('prop.copy.element'), t(key), plain(value)]),
    ...sets.flatMap((set) => set.rows.map((row): [string, string, string] => [set.name, row.name, plain(row.value)])),
  ];
}

/**
 * The table has no heading row, just the three columns of set, name and value.
 */
export const elementCsv = (element: TextElement): string => csvText(elementCopyRows(element));
