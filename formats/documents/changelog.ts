/// The change log of a pack or kit as a small Markdown file: a heading for each version, under it what was added, changed
/// and fixed.

export const CHANGE_KINDS = { added: 'Added', changed: 'Changed', fixed: 'Fixed' } as const;
export type ChangeKind = keyof typeof CHANGE_KINDS;
/**
 * The order of these keys is the order in which changelogToMarkdown writes the lists.
 */
const KINDS = Object.keys(CHANGE_KINDS) as ChangeKind[];

export interface ChangelogEntry extends Partial<Record<ChangeKind, string[]>> {
  version: string; // MAJOR.MINOR.PATCH
  date: string; // YYYY-MM-DD, or empty
}

export const isVersion = (text: string): boolean => /^\d+\.\d+\.\d+$/.test(text);

/// Versions that are none come last.
export const changelogNewestFirst = <T extends Pick<ChangelogEntry, 'version'>>(entries: readonly T[]): T[] => {
  // The −1 puts a text that is no version below even 0.0.0.
  const parts = ({ version }: T) => (isVersion(version) ? version.split('.').map(Number) : [-1, 0, 0]);
  // The first part that differs decides, as a number and not as text: for 1.10.0 and 1.9.0 it is
  // 10 against 9, so 1.10.0 comes first. Equal versions keep their order, and the array passed in
  // isn't changed.
  return entries.toSorted((a, b) => parts(b).map((part, i) => part - parts(a)[i]).find((by) => by !== 0) ?? 0);
};

/**
 * The brackets, the "v" and the date may each be missing, and the dash may be short or long.
 */
const VERSION = /^##\s+\[?v?([^\s\]]+)\]?\s*(?:[-–—]\s*(\S+))?\s*$/;
const KIND = /^###\s+(added|changed|fixed)\s*$/i;
const LINE = /^\s*[-*]\s+(.*)$/;

/// Reads what it can; the errors name the lines that are wrong.
export function parseChangelogMarkdown(text: string): { changelog: ChangelogEntry[]; errors: string[] } {
  const changelog: ChangelogEntry[] = [];
  const errors: string[] = [];
  let kind: ChangeKind | null = null;
  for (const [i, line] of text.split(/\r\n|\n|\r/).entries()) {
    const at = `line ${i + 1}`;
    const [, version, date = ''] = VERSION.exec(line) ?? [];
    const [heading, named] = KIND.exec(line) ?? [];
    const entry = changelog.at(-1);
    if (version) {
      changelog.push({ version, date });
      // Without this, lines right below a new version would go into the kind that was open in the
      // version before it.
      kind = null;
      if (!isVersion(version)) errors.push(`${at}: "${version}" is not MAJOR.MINOR.PATCH`);
    } else if (heading) {
      if (entry) kind = named.toLowerCase() as ChangeKind;
      else errors.push(`${at}: "### ${named}" comes before any "## version - date" heading`);
    } else if (entry && kind) {
      const said = LINE.exec(line)?.[1].trim();
      // A list is made with its first line, so a kind without lines has no key in the entry.
      if (said) (entry[kind] ??= []).push(said);
    }
  }
  if (!changelog.length) errors.push('no "## 1.2.0 - 2026-11-11" headings found');
  return { changelog, errors };
}

/**
 * Kinds without lines are left out, and an empty date takes its dash with it.
 */
export const changelogToMarkdown = (entries: readonly ChangelogEntry[]): string =>
  `# Changelog\n${changelogNewestFirst(entries)
    .map((entry) => {
      const lists = KINDS.flatMap((kind) => (entry[kind]?.length ? [`\n### ${CHANGE_KINDS[kind]}\n${entry[kind].map((line) => `- ${line}\n`).join('')}`] : []));
      return `\n## ${entry.version}${entry.date ? ` - ${entry.date}` : ''}\n${lists.join('')}`;
    })
    .join('')}`;
