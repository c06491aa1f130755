/// The written specification: a section for each kind of element, with facts out of the model and the person's own
/// words. Only the words are kept; the facts are read anew each time.

import type { ModelEntry } from '../../core/state';
import { materialsOf } from '../../core/element-data';
import { elementTable } from '../../model/index/element-table';
import { unitsOfModel } from '../../model/length-unit';
import { kindAndSize, type MeasuredElement, readElements } from '../../quantities/measured/elements';
import { plainClass } from '../../quantities/measured/match';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import type { Sheet } from '../../views/records/sheets';
import { isRecord, oneLine, readDocument, writeDocument } from '../document';
import { type Detail, type Details, writeDetails } from './details';

/**
 * Reading and writing both find the document by these names. With another name here, words already
 * stored in a model would no longer be found.
 */
const KEPT = { set: 'Orvane_Specification', property: 'Sections', format: 'orvane-specification 1' };
/**
 * Sections past the first 2000 are dropped and longer texts are cut, both without an error.
 */
const LIMIT = { sections: 2000, text: 20_000 };

/**
 * The order counts: `sectionsOf` sorts by the position here, and the window and the Markdown put
 * their headings in the same order.
 */
export const GROUPS = ['structure', 'walls', 'floors', 'roofs', 'stairs', 'openings', 'finishes', 'services', 'furnishing', 'other'] as const;
export type Group = (typeof GROUPS)[number];

/**
 * Tried from top to bottom on the class name without its first three letters, and the first match
 * wins: IFCWALLSTANDARDCASE is tested as WALLSTANDARDCASE and goes to walls. The last pattern is
 * mostly not tied to the start, so it finds FLOWTERMINAL as well; what matches nothing becomes
 * 'other'.
 */
const OF: readonly (readonly [RegExp, Group])[] = [
  [/^(WALL|CURTAINWALL)/, 'walls'],
  [/^SLAB/, 'floors'],
  [/^ROOF/, 'roofs'],
  [/^(STAIR|RAMP|RAILING)/, 'stairs'],
  [/^(DOOR|WINDOW)/, 'openings'],
  [/^COVERING/, 'finishes'],
  [/^(BEAM|COLUMN|MEMBER|PLATE|FOOTING|PILE|REINFORC|TENDON)/, 'structure'],
  [/^(FURNI|SYSTEMFURNI)/, 'furnishing'],
  [/(TERMINAL|SEGMENT|FITTING|FIXTURE|APPLIANCE|CONTROLLER|VALVE|PUMP|FAN|BOILER|CHILLER|SENSOR|ALARM|OUTLET|SWITCH|BOARD|TANK|DEVICE|UNIT|^TRANSPORT)/, 'services'],
];

/**
 * The id is the key under which texts and details are stored. A section that is not in use comes
 * from stored words alone, so its `facts` and `ids` are empty.
 */
export interface Section {
  id: string;
  group: Group;
  inUse: boolean;
  title: string;
  facts: string[];
  text: string;
  ids: number[];
}

/// What properties say that a specification has to name, with the text for it.
const SAID = { FireRating: 'spec.fire', AcousticRating: 'spec.sound', ThermalTransmittance: 'spec.heat', SecurityRating: 'spec.security', IsExternal: 'spec.outside', LoadBearing: 'spec.bearing' } as const;

/// Windows of one kind are specified together, whatever their sizes.
const kindOf = ({ label }: MeasuredElement): string => kindAndSize(label).kind;

/**
 * Counts the elements of each size and sorts with numbers taken as numbers: sizes 1200, 900 and
 * 900 give "900 (2), 1200". Labels without a size are passed over.
 */
function sizesOf(items: readonly MeasuredElement[]): string {
  const sizes = new Map<string, number>();
  for (const { label } of items) {
    const { size } = kindAndSize(label);
    if (size) sizes.set(size, (sizes.get(size) ?? 0) + 1);
  }
  return [...sizes].sort(([a], [b]) => a.localeCompare(b, undefined, { numeric: true })).map(([size, n]) => (n > 1 ? `${size} (${n})` : size)).join(', ');
}

/**
 * Wording and number formats come from the caller, which lets the test run without a language.
 * `length` expects millimetres.
 */
interface Words {
  t(key: string, fill?: Record<string, unknown>): string;
  length(mm: number): string;
  number(value: number): string;
}

/**
 * Groups the measured elements by class and kind, makes a section of each group, then adds a
 * section for each stored text whose kind is no longer found. That way words outlive the elements
 * they were written for.
 */
export function sectionsOf(entry: Pick<ModelEntry, 'ifc' | 'model'>, texts: Readonly<Record<string, string>>, { t, length, number }: Words): Section[] {
  const { api, mid } = entry.ifc;
  const file = api.file(mid);
  const units = unitsOfModel(api, mid);
  const rows = elementTable(file).current();
  const kinds = new Map<string, MeasuredElement[]>();
  for (const item of readElements({ api, mid, model: entry.model })) {
    // Class and kind make the id, as in "door:Gone". It is cut at 200 characters because
    // `cleanTexts` checks ids against that same length. Changing how it is built would part stored
    // words and details from their sections.
    const id = `${plainClass(item.cls).slice(3).toLowerCase()}:${kindOf(item)}`.slice(0, 200);
    const known = kinds.get(id);
    if (known) known.push(item);
    else kinds.set(id, [item]);
  }
  const facts = (items: readonly MeasuredElement[]): string[] => {
    // Takes the first part of each element; a missing measure counts as 0.
    const sum = (of: 'area' | 'length') => items.reduce((total, { parts }) => total + (parts[0]?.[of] ?? 0), 0);
    // The first element decides for the whole kind: if its first part is counted in pieces,
    // neither area nor length is given.
    const counted = items[0].parts[0]?.count !== undefined;
    const [area, along] = counted ? [0, 0] : [sum('area'), sum('length')];
    const much = [t('spec.pieces', { n: items.length }), area > 0 ? `${number(area)} m²` : along > 0 ? `${number(along)} m` : ''];
    // Type and materials are looked up for the first element alone and stand for the whole kind.
    // Its own materials come before those of its type.
    const type = file.inverse('IFCRELDEFINESBYTYPE', 'RelatedObjects').get(items[0].id)?.[0];
    const line = type === undefined ? null : file.attr(type, 'RelatingType');
    const typeId = isRecord(line) && 'ref' in line ? Number(line.ref) : undefined;
    const materials = materialsOf(file, items[0].id) ?? (typeId === undefined ? null : materialsOf(file, typeId)) ?? [];
    // Layers without a name are left out, and a layer without a thickness gives just its name.
    const layers = materials.filter(({ name }) => name).map(({ name, thickness }) => (thickness ? `${name} ${length(thickness * units.length)}` : name));
    const said = Object.entries(SAID).flatMap(([name, key]) => {
      const found = new Set<string>();
      for (const { id } of items) {
        for (const { layout, values } of rows.get(id)?.sets ?? []) {
          // If the set has no such field, findIndex gives -1 and the value is undefined, which the
          // next line passes over. So do blank texts, 'No' and numbers that are not above zero: a
          // fact is told only where there is something to say.
          const value = values[layout.fields.findIndex(({ label }) => label === name)];
          if (typeof value === 'number' ? value > 0 : value?.trim() && value !== 'No') found.add(typeof value === 'number' ? number(value) : value!);
        }
      }
      // Different values within one kind are listed together, at most the first four.
      return found.size ? [t(key, { value: [...found].slice(0, 4).join(', ') })] : [];
    });
    return [much.filter(Boolean).join(', '), sizesOf(items), layers.join(', '), ...said].filter(Boolean);
  };
  const used = [...kinds].map(([id, items]): Section => ({ id, group: OF.find(([pattern]) => pattern.test(items[0].cls.slice(3)))?.[1] ?? 'other', inUse: true, title: kindOf(items[0]), facts: facts(items), text: texts[id] ?? '', ids: items.map((item) => item.id) }));
  // The title is what follows the first colon. An id without a colon gives -1 + 1 = 0 and so
  // serves whole.
  const gone = Object.entries(texts).filter(([id]) => !kinds.has(id)).map(([id, text]): Section => ({ id, group: 'other', inUse: false, title: id.slice(id.indexOf(':') + 1), facts: [], text, ids: [] }));
  // Sections not in use get a place past the last group, so they come at the end whatever their
  // `group` says.
  const place = ({ group, inUse }: Section) => (inUse ? GROUPS.indexOf(group) : GROUPS.length);
  return [...used, ...gone].sort((a, b) => place(a) - place(b) || a.title.localeCompare(b.title, undefined, { numeric: true }));
}

/// Lines stay lines; blanks at their ends go, and more than one empty line is one.
const tidy = (text: string) => text.replace(/\r\n?/g, '\n').replace(/[^\S\n]+$/gm, '').replace(/\n{3,}/g, '\n\n').trim().slice(0, LIMIT.text);

/**
 * Serves both directions: stored documents hold `{ text }` for each section, while
 * `saveSpecification` hands in bare strings.
 */
export function cleanTexts(raw: unknown): Record<string, string> {
  const sections = isRecord(raw) && isRecord(raw.sections) ? raw.sections : {};
  return Object.fromEntries(
    Object.entries(sections).slice(0, LIMIT.sections).flatMap(([id, value]) => {
      const text = isRecord(value) ? value.text : value;
      const words = typeof text === 'string' ? tidy(text) : '';
      // Blank words leave no entry, which is how a text is removed. An id that `oneLine` would
      // alter is refused, not repaired, since a changed id would belong to no section. '__proto__'
      // is no ordinary key on a plain object.
      return words && oneLine(id, 200) === id && id !== '__proto__' ? [[id, words] as const] : [];
    }),
  );
}

export const readTexts = (w: ModelWriter): Record<string, string> => cleanTexts(readDocument(w, KEPT));

/// The words, and the details where they changed too.
export const saveSpecification = (texts: Readonly<Record<string, string>>, details?: Details) => {
  // Cleaned before the operation, so the number reported is that of the sections written. The
  // caller has to pass all texts: one left out is missing from the new document.
  const clean = cleanTexts({ sections: texts });
  return op((w) => {
    if (details) writeDetails(w, details);
    const id = writeDocument(w, KEPT, { format: 'orvane-specification', version: 1, sections: Object.fromEntries(Object.entries(clean).map(([key, text]) => [key, { text }])) });
    return { id, ids: [id], sections: Object.keys(clean).length };
  });
};

type SheetName = Pick<Sheet, 'id' | 'number' | 'title'>;

/// "Eaves (A-501, D-3): with a gutter"
export function detailText({ title, ref, sheet, note }: Detail, sheets: readonly SheetName[]): string {
  // A sheet that is not found, or has no number, is shown by its id.
  const where = [sheet && (sheets.find(({ id }) => id === sheet)?.number || sheet), ref].filter(Boolean).join(', ');
  return `${title} (${where})${note && `: ${note}`}`;
}

/**
 * Marks are escaped in one pass, so the backslashes put in are not escaped again: "*Three*"
 * becomes "\*Three\*". The second step then keeps a line that begins with "- " from turning into a
 * list.
 */
const plain = (text: string) => text.replace(/[\\`*_{}[\]<>#|]/g, '\\$&').replace(/^(\s*)([-+]|\d+[.)])(?=\s)/gm, '$1\\$2');

/**
 * Collects lines and ends each block with an empty one, because Markdown needs it to tell blocks
 * apart. The same empty line gives the file its final line break.
 */
export function specificationMarkdown(sections: readonly Section[], { t, title, details = {}, sheets = [] }: { t: Words['t']; title?: string; details?: Details; sheets?: readonly SheetName[] }): string {
  const lines = [`# ${plain(title || t('spec.title'))}`, '', t('spec.lede'), ''];
  for (const group of GROUPS) {
    const own = sections.filter((section) => section.inUse && section.group === group);
    if (own.length) lines.push(`## ${t(`spec.group.${group}`)}`, '');
    for (const section of own) {
      lines.push(`### ${plain(section.title)}`, '', ...section.facts.map((fact) => `- ${plain(fact)}`), '');
      // Empty lines part paragraphs and single line breaks become blanks: "One\ntwo\n\n*Three*"
      // gives "One two" and "\*Three\*". The note for a missing text does not go through `plain`,
      // as its stars are meant as emphasis.
      const paragraphs = section.text ? section.text.split(/\n{2,}/).map((each) => plain(each.replace(/\n/g, ' '))) : [`*${t('spec.text.none')}*`];
      for (const paragraph of paragraphs) lines.push(paragraph, '');
      const own = details[section.id] ?? [];
      if (own.length) lines.push(`**${t('spec.details')}**`, '', ...own.map((detail) => `- ${plain(detailText(detail, sheets))}`), '');
    }
  }
  const unused = sections.filter(({ inUse }) => !inUse);
  if (unused.length) lines.push(`## ${t('spec.group.unused')}`, '');
  // Words of a section not in use become one paragraph, however many they were.
  for (const { title: name, text } of unused) lines.push(`### ${plain(name)}`, '', plain(text.replace(/\n+/g, ' ')), '');
  return lines.join('\n');
}
