/// What documents are filled from: the elements of the open model with their values in the person's units, the facts of
/// the project, and fields that give whole tables.

import { mdTable } from '../../../formats/documents/markdown';
import { t } from '../../../shell/texts/i18n';
import { classLabel } from '../../core/class-names';
import { shownValue } from '../../core/element-rows';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { readyIndex } from '../../inspect/index/entry-index';
import { unitsOfModel } from '../../model/length-unit';
import { readProjectInfo } from '../../model/project/info';
import type { Field } from '../../model/index/property-index';
import type { ProjectViews } from '../../views/project-views';
import { today } from '../desk';
import { creditsOf, creditsTable, mergeCredits } from '../credits';
import { changelogMarkdown, readHistory } from '../history';
import { readHandover } from '../handover';
import { readSheetOrder, sheetOrder } from '../sheet-sets';
import { calcMarkdown, calculated } from './calculated';
import { offeredFields, type DocField, type DocTable } from './offered';
import type { DocSource } from './template';

/**
 * Keys are in small letters because the template lowers a name before it asks for an attribute.
 */
const ATTRIBUTES: Readonly<Record<string, string>> = { longname: 'LongName', description: 'Description' };

export const creditsHead = (): string[] => [t('credits.by'), t('credits.license'), t('credits.file')];

/// What a number with such a name measures.
const MEASURES = [['area', /area$/i], ['volume', /volume$/i], ['length', /(length|width|height|depth|perimeter|thickness|span)$/i]] as const;
/**
 * The label has to end in the word: a numeric "Net floor area" is an area, "Area per person"
 * measures nothing. Fields of text have no measure, whatever their label.
 */
const measureOf = ({ label, kind }: Field) => (kind === 'text' ? undefined : MEASURES.find(([, name]) => name.test(label))?.[0]);

/// `tables` gathers the tables that a document was filled with, by what the template calls them.
export async function docSource(app: HalvynContext, views: ProjectViews): Promise<DocSource & { tables: Map<string, DocTable> }> {
  // Both have to exist: the caller needs an open model with a writer before it asks for a source.
  const entry = app.cur()!;
  const units = unitsOfModel(entry.ifc.api, entry.ifc.mid);
  const w = views.writer()!;
  // facts that nobody filled in are empty, not unknown
  const facts = Object.fromEntries(readProjectInfo(w).groups.flatMap(({ fields }) => fields.map(({ key, value }) => [key, value === null ? '' : String(value)])));
  const schedule: DocField = async (name) => {
    // Quotes around the argument are dropped, so "Door list" with or without them finds the same
    // schedule, by key or by name and in any case.
    const wanted = name.replace(/^"|"$/g, '').toLowerCase();
    const found = app.ST.schedules?.list().find((each) => each.key.toLowerCase() === wanted || each.name.toLowerCase() === wanted);
    const table = found && (await app.ST.schedules!.table(found.key));
    if (!table?.rows.length) return null;
    // The total joins the rows only when it has a cell for each column; otherwise the table would
    // be uneven.
    const rows = table.total?.length === table.head.length ? [...table.rows, table.total] : table.rows;
    // A column goes to the right when every row has a digit in it and nothing but a number with up
    // to three characters of unit. "12.5 m²" passes, "Type 3" doesn't, and a single empty cell
    // keeps the column on the left. The total isn't asked.
    const right = table.head.map((_, i) => table.rows.every((row) => /^[-−\d.,\s]*(\s?[a-zµ²³°%'"]{0,3})$/i.test(row[i] ?? '') && /\d/.test(row[i] ?? '')));
    return { head: table.head, rows, right };
  };
  const sheets: DocField = () => {
    const all = sheetOrder(views.now.sheets, readSheetOrder(w));
    // The date belongs to the revision, so a sheet without a revision shows neither, even if its
    // date is filled in.
    return all.length ? { head: [t('issued.h.sheet'), t('issued.h.title'), t('smark.rev.rev'), t('smark.rev.date')], rows: all.map(({ number, title, fields }) => [number, title, fields.revision ?? '', fields.revision ? (fields.date ?? '') : '']) } : null;
  };
  const documents: DocField = () => {
    const all = readHandover(w);
    return all.length ? { head: [t('handover.kind'), t('handover.f.title'), t('handover.f.date'), t('handover.f.issuer')], rows: all.map(({ kind, title, date, issuer }) => [t(`handover.kind.${kind}`), title, date, issuer]) } : null;
  };
  // These come before the offered fields when the map is built, so an offered field with the same
  // word takes the place of one of these.
  const own: [string, DocField][] = [['schedule', schedule], ['sheets', sheets], ['documents', documents], ['issues', () => changelogMarkdown(readHistory(w))], ['credits', () => creditsTable(mergeCredits(creditsOf(w, entry.name)), creditsHead())]];
  const tables = new Map<string, DocTable>();
  /// A heading as the argument, "{{options ## Options}}", stands there only when the field gives something.
  const markdown = (word: string, field: DocField) => async (argument: string) => {
    const heading = argument.startsWith('#') ? argument : '';
    // A heading isn't passed on as an argument: for "## Options" the field is called with an empty
    // one. An empty result returns before the heading is written.
    const given = await field(heading ? '' : argument);
    if (!given) return null;
    // The table's name is the heading without its hashes, else the argument without quotes, else
    // the field's word: "## Options" gives "Options". A later table of the same name replaces the
    // earlier one.
    const name = heading.replace(/^#+\s*/, '') || argument.replace(/^"|"$/g, '') || word;
    if (typeof given !== 'string') tables.set(name, given);
    return `${heading && `${heading}\n\n`}${typeof given === 'string' ? given : mdTable(given.head, given.rows, given.right)}`;
  };
  const source: DocSource & { tables: Map<string, DocTable> } = {
    tables,
    ixs: [await readyIndex(entry, { spaces: true })],
    facts: { ...facts, file: entry.name, date: today() },
    fields: new Map([...own, ...offeredFields].map(([word, field]) => [word, markdown(word, field)])),
    // Undefined lets the template go on and look in the index; an empty string ends the search. So
    // an element without a description prints nothing and gives no warning.
    attribute: (_, id, name) => (Object.hasOwn(ATTRIBUTES, name) ? (w.read.str(w.read.a(id, ATTRIBUTES[name])) ?? '') : undefined),
    shown(field, value) {
      // The class is stored under its IFC name and shown by its label, so it skips the units.
      if (field.id === 'cls') return classLabel(String(value));
      const { value: text, unit } = shownValue({ name: field.label, value, measure: measureOf(field) } as Parameters<typeof shownValue>[0], units);
      return unit ? `${text} ${unit}` : text;
    },
    // Expressions multiply by this and rules divide by it, so both sides of a comparison are in
    // the file's unit. Lengths also go through the person's own unit; where "1" can't be parsed,
    // the divisor stays 1.
    factor(field) {
      const measure = measureOf(field);
      return measure === 'length' ? units.length / (lengths.parse('1') || 1) : measure ? units[measure] : 1;
    },
    sizeOf(field) {
      const measure = measureOf(field);
      // Brings sizes to mm, mm² or mm³, so that numbers from different units can be added. With
      // areas in m², units.area is 1 and a unit counts 1,000,000 mm². What measures nothing has
      // power 0 and keeps its number.
      return measure ? { length: { power: 1, mm: units.length }, area: { power: 2, mm: units.area * 1e6 }, volume: { power: 3, mm: units.volume * 1e9 } }[measure] : { power: 0, mm: 1 };
    },
    // It refers to the source that is still being built here, which works because it runs only
    // when a template is filled.
    calc: (text) => calcMarkdown(calculated(text, source)),
  };
  return source;
}
