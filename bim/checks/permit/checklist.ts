/// What an authority asks for in a permit submission, held against the sheets of the project: which sheet shows each
/// item, what comes from elsewhere, what doesn't apply and what is missing. The list is part of a pack of regulations;
/// the person's answers are kept in the model.

import { csvText } from '../../../base/csv';
import type { ListedPack, Satisfy, Source, SubmissionItem } from '../../../engines/regulations';
import { AXONOMETRY, type Sheet } from '../../views/records/sheets';
import { op, refuse } from '../../write/operation';
import { finite, parsed, recordOf } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';

/**
 * A pack that surely has a submission list, so that the functions below needn't ask for it. The
 * panel builds these from the listed packs that have at least one item.
 */
export type ChecklistPack = Pick<ListedPack, 'id' | 'name' | 'review' | 'process'> & { submission: NonNullable<ListedPack['submission']> };

/**
 * What matching and labels need of a sheet. `kind` is already in the words of the packs here, and
 * `ref` is text, so both compare directly with what a pack asks for.
 */
export interface SheetFacts {
  id: string;
  number: string;
  title: string;
  paper: string;
  fields: Record<string, string>;
  views: { kind: string; ref: string; ratio: number }[];
}

/**
 * These names are also the schedule names that packs use and the ends of the text keys
 * `permit.cl.sched.…`. A further one needs a text there and a class in the panel's `CLASSES`.
 */
const COUNTED = ['doors', 'windows', 'rooms', 'walls'] as const;
export type Counts = Record<(typeof COUNTED)[number], number>;

export interface ModelFacts {
  sheets: SheetFacts[];
  counts: Counts;
  site: { outline: boolean; buildingLines: number; servitudes: number };
}

/// Views on sheets by the words that packs use for them.
const KINDS: Record<string, string | undefined> = { rcp: 'ceiling', callout: 'detail', drafting: 'detail', [AXONOMETRY]: '3d' };

type Given = Omit<ModelFacts, 'sheets'> & { sheets: readonly Pick<Sheet, 'id' | 'number' | 'title' | 'paper' | 'fields' | 'views'>[] };

/**
 * Turns stored sheets into facts: long texts are cut, and a view's kind is put into the packs'
 * words. "rcp" becomes "ceiling", while a kind without an entry in `KINDS` stays as it is. A count
 * that isn't a number becomes 0.
 */
export function modelFacts({ sheets, counts, site }: Given): ModelFacts {
  return {
    sheets: sheets.map(({ id, number, title, paper, fields, views }) => ({
      id, number: number.slice(0, 20), title: title.slice(0, 120), paper: paper.slice(0, 40), fields,
      views: views.map(({ kind, ref, ratio }) => ({ kind: KINDS[kind] ?? kind, ref: String(ref), ratio: finite(ratio, 0) })),
    })),
    counts: Object.fromEntries(COUNTED.map((name) => [name, Math.round(counts[name]) || 0])) as Counts,
    site,
  };
}

/// Why a sheet shows what an item asks for, or an empty text.
export function sheetWhy({ title, views }: Pick<SheetFacts, 'title' | 'views'>, { satisfy }: Pick<SubmissionItem, 'satisfy'>): string {
  // Splits at whatever is neither letter nor digit in any script: "Site plan 1:200" gives site,
  // plan, 1 and 200. Only whole words match, and only the title is put into lower case, so a pack
  // has to write its words that way.
  const words = new Set(title.toLowerCase().split(/[^\p{L}\p{N}]+/u));
  // The reason why one entry is met, or undefined. For an entry of several words, order and place
  // don't matter: "Plan of the site" meets "site plan".
  const meets = (entry: Satisfy): string | undefined => {
    if ('view' in entry) {
      // Schedules are left out, since they count by what they list and not by being a view.
      const view = views.find(({ kind }) => kind !== 'schedule' && entry.view.includes(kind));
      return view && `view:${view.kind}`;
    }
    if ('schedule' in entry) {
      const view = views.find(({ kind, ref }) => kind === 'schedule' && entry.schedule.includes(ref));
      return view && `schedule:${view.ref}`;
    }
    // a word of the pack may be several
    return entry.words.some((word) => word.split(/[^\p{L}\p{N}]+/u).every((part) => words.has(part))) ? 'title' : undefined;
  };
  // The first entry that is met gives the reason, so the pack's order decides between a view and a
  // mere word in the title.
  for (const entry of satisfy) {
    const why = meets(entry);
    if (why) return why;
  }
  return '';
}

// ---- the answers

export interface State {
  /**
   * All three maps go by item id. An item in none of them is left to what the sheets show.
   */
  links: Record<string, string>; // item to sheet
  supplied: Record<string, true>;
  na: Record<string, true>;
}

/**
 * The property set on the project that holds the answers. Under another name, answers already
 * saved in models would no longer be found.
 */
export const STATE_PSET = 'Orvane_PermitChecklist';
/**
 * Saving refuses to replace text that carries another format, so a change here also shuts out the
 * answers saved until then.
 */
const FORMAT = 'orvane-submission-checklist-state 1';
/**
 * From 2 to 48 characters, the first a letter or digit. That keeps "-" free to mean that no pack
 * is chosen.
 */
const IS_PACK = /^[a-z0-9][a-z0-9-]{1,47}$/;
/**
 * A sheet id of any other form can't be linked: `answered` ignores it and `cleanState` drops it.
 */
const IS_LINK = /^sheet-\d{1,6}$/;
const MOST = 300;

/**
 * Keeps only answers to items of this pack, and only values of the right kind. What `readState`
 * returns has to pass through here before it is used as a `State`.
 */
export function cleanState(stored: { [K in keyof State]: Record<string, unknown> }, { submission }: Pick<ChecklistPack, 'submission'>): State {
  const known = new Set(submission.items.map(({ id }) => id));
  // The cut comes before the filter, so entries of unknown items use up places among the 300 too.
  const keep = <T>(given: Record<string, unknown>, fits: (value: unknown) => value is T) =>
    Object.fromEntries(Object.entries(given).slice(0, MOST).filter((pair): pair is [string, T] => known.has(pair[0]) && fits(pair[1])));
  const yes = (value: unknown): value is true => value === true;
  return { links: keep(stored.links, (value): value is string => typeof value === 'string' && IS_LINK.test(value)), supplied: keep(stored.supplied, yes), na: keep(stored.na, yes) };
}

/**
 * Pack and answers as texts, both empty when there is no project or no property set. The "-" that
 * is saved for no pack fails `IS_PACK` and so comes back as empty.
 */
function storedIn(w: ModelWriter): { pack: string; text: string } {
  const [project] = w.index.ofType('IFCPROJECT');
  const { Pack: pack, State: text } = (project === undefined ? null : w.readPset(project, STATE_PSET)) ?? {};
  return { pack: typeof pack === 'string' && IS_PACK.test(pack) ? pack : '', text: typeof text === 'string' ? text : '' };
}

/**
 * The values are still of unknown type, as checking them takes the items of a pack, and the pack
 * named here may not be at hand.
 */
export function readState(w: ModelWriter): { pack: string; state: { [K in keyof State]: Record<string, unknown> } } {
  const { pack, text } = storedIn(w);
  const { links, supplied, na } = recordOf(parsed(text));
  return { pack, state: { links: recordOf(links), supplied: recordOf(supplied), na: recordOf(na) } };
}

/**
 * Writes the whole state in place of the stored one, without merging. The caller has to pass every
 * answer that should stay.
 */
export const saveStateOp = ({ pack, state: { links, supplied, na } }: { pack: string; state: State }) =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) return refuse('permit.cl.err.noproject');
    // what a newer version wrote stays
    const { text } = storedIn(w);
    if (text && recordOf(parsed(text)).format !== FORMAT) refuse('permit.cl.err.foreign');
    w.upsertPset(project, STATE_PSET, [
      ['Pack', 'IFCLABEL', IS_PACK.test(pack) ? pack : '-'],
      ['State', 'IFCTEXT', JSON.stringify({ format: FORMAT, links, supplied, na })],
    ]);
    return { id: project, ids: [] };
  });

/// One answer in place of all that the item had; an empty one leaves it to what the model shows.
export function answered({ links, supplied, na }: State, id: string, value: string): State {
  // Builds a new record, so the state passed in stays as it was. The panel's rows share one state
  // and rely on that.
  const without = <T>(map: Record<string, T>) => Object.fromEntries(Object.entries(map).filter(([name]) => name !== id));
  const next: State = { links: without(links), supplied: without(supplied), na: without(na) };
  // With a link to "sheet-3" stored, the value "na" leaves no link and sets `na` alone. An empty
  // or unfit value matches neither branch, and the item ends up without an answer.
  if (value === 'supplied' || value === 'na') next[value][id] = true;
  else if (IS_LINK.test(value)) next.links[id] = value;
  return next;
}

// ---- the rows

export type Status = 'linked' | 'supplied' | 'na' | 'missing';

export interface ChecklistRow {
  id: string;
  title: string;
  detail: string;
  clause: string;
  when: string; // "always", or words
  document: boolean; // to supply, not to draw
  status: Status;
  /**
   * Filled only when the status is "linked". `why` is "link" for the person's choice, else what
   * `sheetWhy` found, such as "view:site" or "title".
   */
  by: { id: string; label: string; why: string }[];
  /**
   * A code that `hintText` puts into words: "gone", "schedule:doors:12", "site:2:1" or empty.
   */
  hint: string;
  source: Source | null;
}

const labelOf = ({ number, title, id }: SheetFacts) => [number, title].filter(Boolean).join(' ') || id;

/**
 * One row for each item, in the pack's order. The person's answers outweigh what the sheets show.
 */
export function resolveChecklist({ submission: { items, sources } }: Pick<ChecklistPack, 'submission'>, { sheets, counts, site }: ModelFacts, { links, supplied, na }: State): ChecklistRow[] {
  return items.map((item): ChecklistRow => {
    const { id, title, detail, clause, when, document, satisfy } = item;
    // Undefined also when the linked sheet no longer exists. The search by content then takes
    // over, and the hint says "gone".
    const linked = sheets.find((sheet) => sheet.id === links[id]);
    // A link ends the search: the chosen sheet stands alone, even if others would match.
    const found = linked ? [{ sheet: linked, why: 'link' }] : sheets.flatMap((sheet) => {
      const why = sheetWhy(sheet, item);
      return why ? [{ sheet, why }] : [];
    });
    const status: Status = supplied[id] ? 'supplied' : na[id] ? 'na' : found.length ? 'linked' : 'missing';
    // The first schedule asked for whose elements the model does have. With 12 doors and no sheet
    // showing their schedule, the hint becomes "schedule:doors:12".
    const wanted = satisfy.flatMap((entry) => ('schedule' in entry ? entry.schedule : [])).find((kind): kind is keyof Counts => COUNTED.includes(kind as keyof Counts) && counts[kind as keyof Counts] > 0);
    // The model holds something to draw on a site plan, and a site view would meet the item.
    const drawn = (site.outline || site.buildingLines > 0 || site.servitudes > 0) && satisfy.some((entry) => 'view' in entry && entry.view.includes('site'));
    // A lost link is told whatever the status; the other hints appear only for a missing item, the
    // schedule before the site.
    const hint = links[id] && !linked ? 'gone' : status !== 'missing' ? '' : wanted ? `schedule:${wanted}:${counts[wanted]}` : drawn ? `site:${site.buildingLines}:${site.servitudes}` : '';
    return { id, title, detail, clause, when, document, status, by: status === 'linked' ? found.map(({ sheet, why }) => ({ id: sheet.id, label: labelOf(sheet), why })) : [], hint, source: sources[item.source] ?? null };
  });
}

type Words = (key: string, vars?: Record<string, unknown>) => string;

/**
 * The parts mean different things: after "schedule" come the kind and its count, after "site" the
 * building lines and the servitudes. "site:2:0" mentions the lines and leaves out the servitudes.
 */
export function hintText({ hint }: Pick<ChecklistRow, 'hint'>, t: Words): string {
  const [what, kind, n] = hint.split(':');
  if (what === 'gone') return t('permit.cl.hint.gone');
  if (what === 'site') {
    const counts = [['lines', kind], ['servitudes', n]].flatMap(([name, count]) => (Number(count) ? [t(`permit.cl.hint.site.${name}`, { n: Number(count) })] : []));
    return [t('permit.cl.hint.site'), ...counts].join(' ');
  }
  return what === 'schedule' ? t('permit.cl.hint.schedule', { kind: t(`permit.cl.sched.${kind}`), n: Number(n) }) : '';
}

/**
 * Each row has one status, so the four numbers add up to the number of rows.
 */
export const summary = (rows: readonly ChecklistRow[]): Record<Status, number> => {
  const count = (status: Status) => rows.filter((row) => row.status === status).length;
  return { linked: count('linked'), supplied: count('supplied'), na: count('na'), missing: count('missing') };
};

/**
 * Any state but "reviewed" counts as unverified, also one that is added later.
 */
export const isUnverified = ({ review }: Pick<ChecklistPack, 'review'>): boolean => review.state !== 'reviewed';

/**
 * The order has to match the cells in `checklistCsv`, which are placed by position alone.
 */
const HEAD = ['authority list', 'item', 'clause', 'when', 'status', 'satisfied by', 'note', 'source', 'date fetched', 'verified by a local practitioner'];

export const checklistCsv = (pack: ChecklistPack, rows: readonly ChecklistRow[], t: Words): string =>
  csvText([
    HEAD,
    ...rows.map((row) => [pack.name, row.title, row.clause, row.when, row.status, row.status === 'linked' ? row.by.map(({ label }) => label).join('; ') : '', hintText(row, t), row.source?.url ?? '', row.source?.fetched ?? '', isUnverified(pack) ? 'no' : 'yes']),
  ]);

/// Text of a pack or a model within Markdown: nothing in it makes a heading, a link or HTML.
export const plain = (text: string, most = Infinity): string => text.slice(0, most).replace(/\s+/g, ' ').replace(/[\\`*_[\]<>#|]/g, '\\$&');

export function checklistMarkdown(pack: ChecklistPack, rows: readonly ChecklistRow[], t: Words): string {
  // A supplied item is ticked like a linked one, as nothing is left to draw for it.
  const marks: Record<Status, string> = { linked: 'x', supplied: 'x', na: '-', missing: ' ' };
  return [
    `## ${plain(pack.name, 160)}`, '',
    ...(isUnverified(pack) ? [`*${t('permit.cl.unverified')}*`, ''] : []),
    ...rows.map((row) => {
      // Labels come from the model and go through `plain`; the status is the program's own text
      // and doesn't.
      const said = row.status === 'linked' ? row.by.map(({ label }) => plain(label)).join('; ') : t(`permit.cl.status.${row.status}`);
      return `- [${marks[row.status]}] ${plain(row.title)}${row.clause ? ` (${plain(row.clause)})` : ''}: ${said}`;
    }),
    '',
  ].join('\n');
}
