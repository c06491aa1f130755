/// The parts of a pack that people read and that nothing is tested against: the permit process of its authority, notes,
/// and what a submission holds. Every fault becomes a sentence for whoever writes the pack. A fee or a time frame is kept
/// only with the dated source that it was read from.

export interface Source {
  title: string;
  url: string;
  fetched: string; // YYYY-MM-DD
  licence: string;
}

export interface Figure {
  text: string;
  /**
   * Unlike the `source` of a step or note this is never -1, since a figure without a usable source
   * isn't kept.
   */
  source: number; // place in the section's sources
}

export interface Step {
  id: string;
  title: string;
  who: string;
  handIn: string;
  documents: string[];
  detail: string;
  clause: string;
  source: number; // -1 for none
  /**
   * Both keys are absent, not null, when the figure was missing or refused.
   */
  fee?: Figure;
  time?: Figure;
}

export interface Process {
  authority: string;
  summary: string;
  /**
   * Steps and figures refer to these by position, so sorting or filtering the list afterwards
   * would make them cite the wrong source.
   */
  sources: Source[];
  steps: Step[];
}

export interface Note {
  id: string;
  region: string;
  /**
   * One of DISCIPLINES, or empty when the pack gave an unknown one.
   */
  discipline: string;
  title: string;
  text: string;
  clause: string;
  source: number;
}
export interface Notes {
  sources: Source[];
  items: Note[];
}

export interface Scale {
  text: string;
  minDenominator?: number;
  maxDenominator?: number;
}
/**
 * Each entry has exactly one of the three keys.
 */
export type Satisfy = { view: string[] } | { schedule: string[] } | { words: string[] };

export interface SubmissionItem {
  id: string;
  title: string;
  detail: string;
  clause: string;
  when: string; // "always", or words that say when it is asked for
  document: boolean; // to supply, not to draw
  source: number;
  satisfy: Satisfy[];
  scale?: Scale;
}
/// How an authority takes what is handed in.
export interface SubmissionFormat {
  files: string; // kinds of file, in words
  naming: string; // of the files, in words
  papers: string[]; // that sheets may have ("a3"); empty for all
  source: number;
}
export interface Submission {
  sources: Source[];
  items: SubmissionItem[];
  format?: SubmissionFormat;
}

/**
 * The first three count entries, the last three characters. What goes beyond is cut off without a
 * report.
 */
export const SECTION_LIMITS = { sources: 40, items: 100, notes: 200, title: 120, detail: 1200, text: 1200 };
export const DISCIPLINES = ['architecture', 'structure', 'electrical', 'plumbing', 'mechanical', 'fire', 'energy', 'site'];
export const VIEW_KINDS = ['plan', 'ceiling', 'elevation', 'section', 'detail', 'site', '3d'];
export const SCHEDULE_KINDS = ['rooms', 'doors', 'windows', 'walls', 'areas', 'regs'];

/**
 * The cleaners carry on after a call, so one run can gather many faults.
 */
export type Report = (problem: string) => void;
type Given = Record<string, unknown>;

/**
 * Arrays are ruled out by name because typeof calls them objects too.
 */
export const isRecord = (value: unknown): value is Given => typeof value === 'object' && value !== null && !Array.isArray(value);
/**
 * Anything but an array gives an empty list, so callers can map without a check. The result is a
 * new array.
 */
export const listOf = (value: unknown, most = Infinity): unknown[] => (Array.isArray(value) ? value.slice(0, most) : []);
/**
 * Empty stands for missing, for blank and for a value that isn't text. Trimming comes before
 * cutting, so a cut text may still end in a space.
 */
export const textOf = (value: unknown, most: number): string => (typeof value === 'string' ? value.trim().slice(0, most) : '');

const DAY = /^\d{4}-\d\d-\d\d$/;
/**
 * Both checks are needed: the pattern alone lets month 13 through, and Date.parse alone accepts a
 * bare year such as "2026".
 */
const isDay = (text: string): boolean => DAY.test(text) && !Number.isNaN(Date.parse(text));

export function isHttps(text: string): boolean {
  try {
    return new URL(text).protocol === 'https:';
  } catch {
    return false;
  }
}

/**
 * Gives one source for each entry, even a faulty one. Dropping the first of two would turn number
 * 1 into number 0 and shift what the steps cite.
 */
export const cleanSources = (raw: unknown, place: string, problem: Report): Source[] =>
  listOf(raw, SECTION_LIMITS.sources).map((each) => {
    const given = isRecord(each) ? each : {};
    // Cutting `fetched` to ten characters lets a full timestamp through as its day:
    // "2026-01-02T10:00" becomes "2026-01-02".
    const source = { title: textOf(given.title, 300), url: textOf(given.url, 400), fetched: textOf(given.fetched, 10), licence: textOf(given.licence, 400) };
    const named = `${place}: source "${source.title.slice(0, 40)}"`;
    if (!source.title) problem(`${place}: a source has no title`);
    if (!isHttps(source.url)) {
      problem(`${named}: url must be an https address`);
      source.url = ''; // nothing else is ever linked
    }
    // The bad text stays in place, which is why cleanFigure tests the day again.
    if (!isDay(source.fetched)) problem(`${named}: fetched must be the date it was read (YYYY-MM-DD)`);
    return source;
  });

/**
 * Nothing given means the first source, or -1 when the section has none; something wrong given
 * means -1, never a guess. `required` adds a report but leaves the result as it is.
 */
export function srcIndex(raw: unknown, sources: readonly Source[], place: string, problem: Report, required = false): number {
  if (raw === undefined || raw === null) {
    if (required) problem(`${place}: source is missing (the number of one of the section's sources)`);
    return sources.length ? 0 : -1;
  }
  if (typeof raw === 'number' && Number.isInteger(raw) && raw >= 0 && raw < sources.length) return raw;
  problem(`${place}: source ${String(raw).slice(0, 12)} is not one of the section's sources`);
  return -1;
}

/**
 * Stricter than srcIndex: there is no falling back to the first source. A missing figure is null
 * without a report, a malformed one is null with a report.
 */
export function cleanFigure(raw: unknown, sources: readonly Source[], kind: 'fee' | 'time frame', place: string, problem: Report): Figure | null {
  if (raw === undefined || raw === null) return null;
  const text = isRecord(raw) ? textOf(raw.text, 160) : '';
  if (!isRecord(raw) || !text) {
    problem(`${place}: ${kind} is { text, source }`);
    return null;
  }
  // The lookup is the range check as well: -1, 1.5 or a number past the end finds undefined. So
  // the number returned below is known to be a valid place.
  const source = typeof raw.source === 'number' ? sources[raw.source] : undefined;
  if (!source || !isDay(source.fetched)) {
    problem(`${place}: a ${kind} needs the source it was read from, with the date it was read`);
    return null;
  }
  return { text, source: raw.source as number };
}

/// Drops items without an id of their own.
export function ids<T extends { id: string }>(items: readonly T[], place: string, problem: Report): T[] {
  const taken = new Set<string>();
  // The first holder of an id keeps it, so the order of the items decides which of two survives.
  return items.filter(({ id }) => {
    // A missing id arrives here as empty text and fails, as do "-a" and "a--b"; "fire-2" passes.
    if (!/^[a-z0-9]+(-[a-z0-9]+)*$/.test(id)) {
      problem(`${place}: an id is lower-case words joined by dashes: "${id.slice(0, 30)}"`);
      return false;
    }
    // Callers have cut ids to 60 characters by now, so two long ones that differ only after that
    // count as the same.
    if (taken.has(id)) {
      problem(`${place}: id used twice: ${id}`);
      return false;
    }
    taken.add(id);
    return true;
  });
}

/**
 * Null comes back only when the section isn't an object. With lesser faults the rest is kept and
 * returned.
 */
export function cleanProcess(raw: unknown, problem: Report): Process | null {
  if (!isRecord(raw)) {
    problem('process is an object');
    return null;
  }
  // Comes first because figures and steps are checked against this list.
  const sources = cleanSources(raw.sources, 'process', problem);
  // An empty list from flatMap drops the entry, while `at` still counts the entries as given, so
  // messages name the position that the pack's writer sees.
  const steps = listOf(raw.steps, SECTION_LIMITS.items).flatMap((each, at): Step[] => {
    const place = `process step ${at + 1}`;
    if (!isRecord(each)) {
      problem(`${place} is not an object`);
      return [];
    }
    const title = textOf(each.title, SECTION_LIMITS.title);
    // The step stays, with an empty title.
    if (!title) problem(`${place}: title is missing`);
    const fee = cleanFigure(each.fee, sources, 'fee', place, problem);
    const time = cleanFigure(each.time, sources, 'time frame', place, problem);
    return [{
      id: textOf(each.id, 60), title, who: textOf(each.who, 120), handIn: textOf(each.handIn, 300),
      documents: listOf(each.documents, 8).map((name) => textOf(name, 120)).filter(Boolean),
      detail: textOf(each.detail, SECTION_LIMITS.detail), clause: textOf(each.clause, 80), source: srcIndex(each.source, sources, place, problem),
      ...(fee && { fee }), ...(time && { time }),
    }];
  });
  // Counted before ids drops any; those losses have messages of their own.
  if (!steps.length) problem('process: no steps');
  return { authority: textOf(raw.authority, 200), summary: textOf(raw.summary, 400), sources, steps: ids(steps, 'process', problem) };
}

export function cleanNotes(raw: unknown, problem: Report): Notes | null {
  if (!isRecord(raw)) {
    problem('notes is an object');
    return null;
  }
  const sources = cleanSources(raw.sources, 'notes', problem);
  const items = listOf(raw.items, SECTION_LIMITS.notes).flatMap((each, at): Note[] => {
    const place = `notes item ${at + 1}`;
    if (!isRecord(each)) {
      problem(`${place} is not an object`);
      return [];
    }
    // Compared letter for letter, so "Fire" is unknown. The note is kept all the same, with an
    // empty discipline.
    const discipline = DISCIPLINES.find((known) => known === each.discipline) ?? '';
    if (!discipline) problem(`${place}: discipline is one of ${DISCIPLINES.join(', ')}`);
    const [title, text] = [textOf(each.title, 80), textOf(each.text, SECTION_LIMITS.text)];
    if (!title) problem(`${place}: title is missing`);
    if (!text) problem(`${place}: text is missing`);
    return [{ id: textOf(each.id, 60), region: textOf(each.region, 40), discipline, title, text, clause: textOf(each.clause, 120), source: srcIndex(each.source, sources, place, problem) }];
  });
  if (!items.length) problem('notes: no items');
  return { sources, items: ids(items, 'notes', problem) };
}

/**
 * Only the text is essential. A wrong denominator is reported and left out, and the scale remains.
 */
export function cleanScale(raw: unknown, place: string, problem: Report): Scale | null {
  if (raw === undefined || raw === null) return null;
  const text = isRecord(raw) ? textOf(raw.text, 40) : '';
  if (!isRecord(raw) || !text) {
    problem(`${place}: scale is { text, minDenominator?, maxDenominator? }`);
    return null;
  }
  const scale: Scale = { text };
  for (const name of ['minDenominator', 'maxDenominator'] as const) {
    const value = raw[name];
    if (value === undefined || value === null) continue;
    // NaN fails the first comparison and Infinity the second, so neither gets through.
    if (typeof value === 'number' && value > 0 && value <= 100_000) scale[name] = value;
    else problem(`${place}: ${name} is a number above 0`);
  }
  return scale;
}

export function cleanSatisfy(raw: unknown, place: string, problem: Report): Satisfy[] {
  return listOf(raw, 8).flatMap((each): Satisfy[] => {
    const given = isRecord(each) ? each : {};
    // The first array found decides, in the order view, schedule, words: { view: ['plan'], words:
    // ['north'] } becomes the view alone.
    for (const [name, known] of [['view', VIEW_KINDS], ['schedule', SCHEDULE_KINDS]] as const) {
      if (!Array.isArray(given[name])) continue;
      const kinds = listOf(given[name]).filter((kind): kind is string => {
        // The cast only satisfies the types; a number or null simply isn't found in the list.
        if (known.includes(kind as string)) return true;
        problem(`${place}: unknown ${name} kind`);
        return false;
      });
      // Returns from within the loop, so an entry whose view holds no known kind is dropped
      // without a look at its schedule or words.
      return kinds.length ? [{ [name]: kinds } as Satisfy] : [];
    }
    if (!Array.isArray(given.words)) {
      problem(`${place}: a satisfy entry has view, schedule or words`);
      return [];
    }
    // The cap counts before blanks are removed, so a thirteenth word doesn't move up when an
    // earlier one is empty. Lower case gives words one form to be compared in.
    const words = listOf(given.words, 12).map((word) => textOf(word, 40).toLowerCase()).filter(Boolean);
    return words.length ? [{ words }] : [];
  });
}

export function cleanSubmission(raw: unknown, problem: Report): Submission | null {
  if (!isRecord(raw)) {
    problem('submission is an object');
    return null;
  }
  const sources = cleanSources(raw.sources, 'submission', problem);
  const items = listOf(raw.items, SECTION_LIMITS.items).flatMap((each, at): SubmissionItem[] => {
    const place = `submission item ${at + 1}`;
    if (!isRecord(each)) {
      problem(`${place} is not an object`);
      return [];
    }
    const title = textOf(each.title, SECTION_LIMITS.title);
    if (!title) problem(`${place}: title is missing`);
    const scale = cleanScale(each.scale, place, problem);
    // Blank `when` turns into "always". Only a real true makes a document; "true" and 1 don't. A
    // refused scale leaves no key behind.
    return [{ id: textOf(each.id, 60), title, detail: textOf(each.detail, SECTION_LIMITS.detail), clause: textOf(each.clause, 80), when: textOf(each.when, 120) || 'always', document: each.document === true, source: srcIndex(each.source, sources, place, problem), satisfy: cleanSatisfy(each.satisfy, place, problem), ...(scale && { scale }) }];
  });
  if (!items.length) problem('submission: no items');
  const format = cleanFormat(raw.format, sources, problem);
  return { sources, items: ids(items, 'submission', problem), ...(format && { format }) };
}

function cleanFormat(raw: unknown, sources: readonly Source[], problem: Report): SubmissionFormat | null {
  if (raw === undefined || raw === null) return null;
  // Something that isn't an object is treated as an empty format and so ends in the same report
  // below.
  const given = isRecord(raw) ? raw : {};
  const format = { files: textOf(given.files, 160), naming: textOf(given.naming, 160), papers: listOf(given.papers, 20).map((each) => textOf(each, 40).toLowerCase()).filter(Boolean) };
  // One of the three is enough. The source is looked at only when there is something to keep, so
  // an empty format gives a single message.
  if (format.files || format.naming || format.papers.length) return { ...format, source: srcIndex(given.source, sources, 'submission format', problem) };
  problem('submission format has files, naming or papers');
  return null;
}
