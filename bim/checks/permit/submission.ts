/// What goes to the authority beside the drawings, and what is said before that: advice on what is missing, the steps of
/// the permit, the comments of the last checks, and the files of the package.

import { csvText } from '../../../base/csv';
import type { Figure, Source } from '../../../engines/regulations';
import type { Problem } from '../../../shell/context';
import type { GivenProblem } from '../../../shell/problems/problems';
import { type ChecklistPack, type ChecklistRow, type ModelFacts, plain } from './checklist';

type Words = (key: string, vars?: Record<string, unknown>) => string;

/**
 * `id` is the sheet for advice on paper or scale, and the item of the checklist for something
 * missing. `sheet`, the label, is set in the first case alone, and `problemsFor` tells the two
 * apart by it.
 */
export interface Advice {
  code: string;
  key: string;
  id: string;
  sheet?: string;
  vars: Record<string, string>;
}

/// What doesn't come as the authority takes it: sheets on another paper, views at another scale.
export function formatAdvice({ submission: { items, format } }: Pick<ChecklistPack, 'submission'>, rows: readonly ChecklistRow[], { sheets }: Pick<ModelFacts, 'sheets'>): Advice[] {
  // Sheets are judged only if some row lists them as showing an item. Any other sheet may have any
  // paper.
  const labels = new Map(rows.flatMap(({ by }) => by.map(({ id, label }) => [id, label])));
  const papers = format?.papers ?? [];
  // A pack that names no papers accepts all of them. The sheet's paper is put in small letters
  // here, the pack's must be so already.
  const wrong = papers.length ? sheets.filter(({ id, paper }) => labels.has(id) && !papers.includes(paper.toLowerCase())) : [];
  return [
    ...wrong.map(({ id, paper }): Advice => ({ code: 'submission.paper', key: 'paper', id, sheet: labels.get(id), vars: { sheet: labels.get(id)!, found: paper.toUpperCase(), papers: papers.join(', ').toUpperCase() } })),
    ...items.flatMap(({ id, title, clause, scale, satisfy }) => {
      if (!scale) return [];
      // Just the kinds of view that can meet the item are measured, so a detail at another scale
      // on the same sheet draws no advice.
      const kinds = satisfy.flatMap((entry) => ('view' in entry ? entry.view : []));
      // A bound that isn't given is open. With a maximum of 50 alone, 1:20 and 1:50 pass and 1:100
      // is off.
      const { minDenominator: least = 0, maxDenominator: most = Infinity } = scale;
      return (rows.find((row) => row.id === id)?.by ?? []).flatMap(({ id: sheet, label }): Advice[] => {
        // A ratio of 0 means no scale to judge. The first view that is off speaks for its sheet,
        // so a sheet gets one piece of advice for an item however many views are wrong.
        const off = sheets.find((each) => each.id === sheet)?.views.find(({ kind, ratio }) => kinds.includes(kind) && ratio > 0 && (ratio < least || ratio > most));
        return off ? [{ code: 'submission.scale', key: 'scale', id: sheet, sheet: label, vars: { item: title, clause, sheet: label, scale: scale.text, found: `1:${off.ratio}` } }] : [];
      });
    }),
  ];
}

/// First the form, then what is asked of everybody and missing.
export const advice = (pack: Pick<ChecklistPack, 'submission'>, rows: readonly ChecklistRow[], facts: Pick<ModelFacts, 'sheets'>): Advice[] => [
  ...formatAdvice(pack, rows, facts),
  ...rows
    .filter(({ status, when }) => status === 'missing' && when === 'always')
    .map(({ id, title, clause, document }) => ({ code: document ? 'submission.document.missing' : 'submission.drawing.missing', key: document ? 'document' : 'drawing', id, vars: { item: title, clause } })),
];

/**
 * Gives both the key with its values and the finished text. What a missing item is about is the
 * submission as a whole, labelled with the item's title because there is no sheet.
 */
export const problemsFor = (all: readonly Advice[], t: Words): GivenProblem[] =>
  all.map(({ code, key, id, sheet, vars }) => ({
    code, severity: 'note', id: `${code}:${id}`, msg: { key: `permit.sub.p.${key}`, vars }, text: t(`permit.sub.p.${key}`, vars),
    about: [{ kind: sheet ? 'sheet' : 'submission', id, label: sheet ?? vars.item }],
  }));

/**
 * A source without a date is its title alone, with no comma left behind.
 */
const sourceText = ({ title, fetched }: Source): string => [title, fetched].filter(Boolean).join(', ');

/// One step of the permit in words: what to hand in, what it costs and how long it takes.
export interface ProcessRow {
  title: string;
  who: string;
  clause: string;
  lines: string[];
}

/**
 * A pack without a process gives no rows, which the Markdown below takes as nothing to write.
 */
export function processRows({ process }: Pick<ChecklistPack, 'process'>, t: Words): ProcessRow[] {
  const { sources = [], steps = [] } = process ?? {};
  // Gives a list of one line or none, so that it can be spread. `source` is a position in
  // `sources`; if nothing stands there, the brackets are left out. A fee of '10' with source 0
  // ends in '(Invented bylaw, 2026-01-05)' in the tests.
  const figure = (key: string, given?: Figure) => (given ? [`${t(key, { text: given.text })}${sources[given.source] ? ` (${sourceText(sources[given.source])})` : ''}`] : []);
  return steps.map(({ title, who, clause, handIn, documents, detail, fee, time }) => ({
    title, who, clause,
    lines: [
      ...(handIn ? [t('permit.sub.handin', { what: handIn })] : []),
      ...(documents.length ? [t('permit.sub.docs', { list: documents.join(', ') })] : []),
      ...(detail ? [detail] : []),
      ...figure('permit.sub.fee', fee),
      ...figure('permit.sub.time', time),
    ],
  }));
}

export function processMarkdown(pack: Pick<ChecklistPack, 'name' | 'process'>, t: Words): string {
  const rows = processRows(pack, t);
  // Without steps there is no section at all, even if the process has a summary.
  if (!rows.length) return '';
  // Words from the pack pass through `plain`, which escapes Markdown signs; the stars around the
  // title are added after that. The three spaces before a line keep it inside its numbered step.
  return [
    `## ${t('permit.sub.process.h', { name: plain(pack.name) })}`, '',
    ...(pack.process?.summary ? [plain(pack.process.summary), ''] : []),
    ...rows.flatMap(({ title, who, clause, lines }, at) => [`${at + 1}. **${plain(title)}**${who ? ` (${plain(who)})` : ''}${clause ? ` [${plain(clause)}]` : ''}`, ...lines.map((line) => `   - ${plain(line)}`)]),
    '', `*${t('permit.sub.process.note')}*`, '',
  ].join('\n');
}

/**
 * Pairs of label and value for the panel or for Markdown; a value that is empty takes its label
 * with it. The papers are kept in small letters for comparing and shown in capitals.
 */
export function formatLines({ submission: { format, sources } }: Pick<ChecklistPack, 'submission'>, t: Words): [label: string, value: string][] {
  if (!format) return [];
  const { files, naming, papers, source } = format;
  const lines = [['files', files], ['naming', naming], ['papers', papers.join(', ').toUpperCase()], ['source', sources[source] ? sourceText(sources[source]) : '']];
  return lines.filter(([, value]) => value).map(([key, value]) => [t(`permit.sub.format.${key}`), value]);
}

export function formatMarkdown(pack: Pick<ChecklistPack, 'name' | 'submission'>, t: Words): string {
  const lines = formatLines(pack, t);
  return lines.length ? [`## ${t('permit.sub.format.h', { name: plain(pack.name) })}`, '', ...lines.map(([label, value]) => `- **${label}:** ${plain(value)}`), ''].join('\n') : '';
}

/**
 * One line of the comments file. Problems fill only some of the fields and leave the others as
 * empty strings, so a row has the same number of cells either way.
 */
export interface Comment {
  kind: string;
  where: string;
  rule: string;
  clause: string;
  required: string;
  found: string;
  source: string;
  text: string;
  fix: string;
  n: number; // problems that it stands for
}

/// One comment for what is the same problem many times, the most frequent first.
export function problemComments(problems: readonly Pick<Problem, 'code' | 'severity' | 'text' | 'source'>[], t: Words, nameOf: (source: string) => string = (source) => source, skip: readonly string[] = ['halvyn.regs']): Comment[] {
  // A Map keeps the order in which keys were first added, and the sort at the end is stable, so
  // comments with equal counts stay in the order of the problems.
  const found = new Map<string, Comment>();
  for (const { code, severity, text, source = '' } of problems) {
    // `skip` names sources that are left out, by default the regulations' own problems.
    if (severity === 'info' || skip.includes(source)) continue;
    // Texts that agree in their first 120 characters count as the same, and the text of the first
    // one is kept. Writing the key as JSON keeps the three parts apart, whatever signs they
    // contain.
    const key = JSON.stringify([source, code, text.slice(0, 120)]);
    const known = found.get(key);
    if (known) known.n++;
    else found.set(key, { kind: 'problem', where: '', rule: '', clause: '', required: '', found: '', source: nameOf(source).slice(0, 80), text: text.slice(0, 300), fix: '', n: 1 });
  }
  // The count goes into the text only now, when it is final. A comment that stands for one problem
  // keeps its text as it was.
  return [...found.values()].map((each) => (each.n > 1 ? { ...each, text: t('permit.problem.elements', { text: each.text, n: each.n }) } : each)).sort((a, b) => b.n - a.n);
}

/**
 * In the order of the cells in `commentsCsv`: a column added or moved here must be added or moved
 * there. `n` has no column, since the text already tells it.
 */
const COLUMNS = ['kind', 'where', 'rule', 'clause', 'required', 'found', 'source', 'comment', 'what_to_do'];

export const commentsCsv = (comments: readonly Comment[], t: Words): string =>
  csvText([COLUMNS.map((name) => t(`permit.csv.${name}`)), ...comments.map((each) => [each.kind, each.where, each.rule, each.clause, each.required, each.found, each.source, each.text, each.fix])]);

// ---- the package

export interface Entry {
  name: string;
  data: Uint8Array;
}
/**
 * Data that is null or undefined means that there is no file; an empty string or array is a file
 * without content.
 */
export interface GivenEntry {
  name: string;
  data?: Uint8Array | string | null;
}

/// Files that lie side by side wherever they are unpacked: no name leads out of the folder, and none is there twice.
export function packageEntries(files: readonly (GivenEntry | null | undefined)[]): Entry[] {
  // Names in small letters, because many file systems take 'Report.pdf' and 'report.pdf' for the
  // same file.
  const taken = new Set<string>();
  return files.flatMap((file): Entry[] => {
    if (!file || file.data === null || file.data === undefined) return [];
    // Control characters and outer spaces go before the parts are compared, or a '..' with one of
    // them in it would not be recognised below.
    const parts = file.name.replace(/\p{Cc}/gu, '').replaceAll('\\', '/').split('/').map((part) => part.trim());
    // '..' is dropped and not followed, so 'a/../b' becomes 'a/b'. Drive letters go as well, and
    // empty parts, which removes a leading slash.
    const clean = parts.filter((part) => part && part !== '.' && part !== '..' && !/^[a-z]:$/i.test(part)).join('/').slice(0, 200);
    if (!clean) return [];
    // Matches any string, so the result is never null. The ending is what follows the last dot,
    // provided no slash comes after it; 'plain' has none.
    const [, stem, ending] = /^([^]*?)(\.[^./]*)?$/.exec(clean)!;
    let name = clean;
    // Counts up from 2 until a name is free, with the number before the ending: 'report.pdf'
    // becomes 'report (2).pdf'. The number comes on top of the 200 characters.
    for (let n = 2; taken.has(name.toLowerCase()); n++) name = `${stem} (${n})${ending ?? ''}`;
    taken.add(name.toLowerCase());
    return [{ name, data: typeof file.data === 'string' ? new TextEncoder().encode(file.data) : file.data }];
  });
}

export const NAMES = { cover: 'README.md', comments: 'comments.csv', checklist: 'checklist.csv', report: 'regulations.pdf' };

/**
 * The order decides who keeps a name: the fixed files come first, so an extra called 'README.md'
 * becomes 'README (2).md'.
 */
export function packageFiles({ cover, comments, checklist, ifc, reportPdf, extra = [] }: { cover: string; comments: string; checklist?: string; ifc?: GivenEntry; reportPdf?: Uint8Array; extra?: readonly GivenEntry[] }): Entry[] {
  // Slashes turn into '_' here, so an extra stays at the top of the package: 'a/b.pdf' becomes
  // 'a_b.pdf'.
  const safe = (name: string) => name.replace(/[^\p{L}\p{N}. _-]/gu, '_').slice(0, 80);
  // The mark at the start of the CSV files lets spreadsheets recognise UTF-8. A checklist that is
  // absent or an empty string gives no file.
  return packageEntries([
    { name: NAMES.cover, data: cover },
    { name: NAMES.comments, data: `\ufeff${comments}` },
    checklist ? { name: NAMES.checklist, data: `\ufeff${checklist}` } : null,
    reportPdf ? { name: NAMES.report, data: reportPdf } : null,
    ifc,
    ...extra.flatMap(({ name, data }) => (name && data ? [{ name: safe(name), data }] : [])),
  ]);
}
