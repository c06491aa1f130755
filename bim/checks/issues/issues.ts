/// The issues of the open project: drafted by people, read from BCF files, or made of what a check found. An issue of
/// a check names what it comes from in a reference link, so that the next making finds it again, also after a round
/// through a file.

import type { BcfTopic, BcfViewpoint } from '../../../formats/bcf/bcf';
import type { XmlNode } from '../../../base/xml';
import type { Hit, Result } from '../clashes/results';
import type { IdsResult, SpecResult } from '../ids/check';

export interface Issue extends BcfTopic {
  /// What a check wrote into it. A field that still says the same may be brought up to date.
  made?: { title: string; description: string; components: string; viewpoint: string; touched?: boolean };
}

/// What a check hands over. One becomes one issue.
export interface IssueItem {
  kind: string; // of check: "ids", "clash"
  keys: string[]; // stable from one check to the next; they begin with `KEYS`
  title: string;
  description: string;
  type: string;
  components: string[]; // GlobalIds
}

export const KEYS = 'urn:halvyn:check:';
export const CLASH_KEYS = `${KEYS}clash:`;
const LINK = 'ReferenceLink';
export const LONGEST_TITLE = 200;

const link = (text: string): XmlNode => ({ name: LINK, q: LINK, attrs: {}, qattrs: {}, children: [], text });

export const keysOf = ({ kept }: BcfTopic): string[] => (kept?.nodes ?? []).flatMap(({ name, text }) => (name === LINK && text.trim().startsWith(KEYS) ? [text.trim()] : []));

// ---- of checks

export interface MergeOptions {
  author: string;
  at: string;
  guid(): string;
  view(item: IssueItem): BcfViewpoint | null;
  /// Of these keys the items are all there is: an issue that no item names any more goes, unless a person worked on it.
  whole?: string;
}

export interface Merged {
  topics: Issue[];
  added: number;
  updated: number;
  same: number;
  removed: number;
}

export function mergeMade(topics: readonly Issue[], items: readonly IssueItem[], { author, at, guid, view, whole }: MergeOptions): Merged {
  const list = [...topics];
  const place = new Map(list.flatMap((issue, index) => keysOf(issue).map((key) => [key, index] as const)));
  const done = { added: 0, updated: 0, same: 0 };
  for (const item of items) {
    const index = item.keys.map((key) => place.get(key)).find((each) => each !== undefined);
    if (index === undefined) {
      const shown = view(item);
      for (const key of item.keys) place.set(key, list.length);
      list.push({
        guid: guid(), title: item.title, description: item.description, type: item.type, status: 'Open', labels: [], author, created: at, comments: [],
        viewpoints: shown ? [shown] : [],
        kept: { nodes: item.keys.map(link) },
        made: { title: item.title, description: item.description, components: item.components.join(), viewpoint: shown?.guid ?? '' },
      });
      done.added++;
      continue;
    }
    const next = renewed(list[index], item, view);
    if (next) {
      list[index] = { ...next, modified: at, modifiedAuthor: author };
      done.updated++;
    } else done.same++;
  }
  const named = new Set(items.flatMap(({ keys }) => keys));
  const left = list.filter((issue) => {
    const keys = keysOf(issue);
    return !whole || !issue.made || issue.made.touched || !keys.length || keys.some((key) => named.has(key) || !key.startsWith(whole));
  });
  return { topics: left, ...done, removed: list.length - left.length };
}

/// The issue with what the check says now, or nothing when that is as before. What a person wrote stays.
function renewed(issue: Issue, item: IssueItem, view: MergeOptions['view']): Issue | null {
  const { made } = issue;
  if (!made) return null;
  const next = { ...issue, made: { ...made } };
  let changed = false;
  for (const field of ['title', 'description'] as const) {
    if (issue[field] !== made[field] || item[field] === made[field]) continue;
    next[field] = next.made[field] = item[field];
    changed = true;
  }
  const components = item.components.join();
  const [first, ...others] = issue.viewpoints;
  if (components !== made.components && (first?.guid ?? '') === made.viewpoint) {
    const shown = view(item);
    // comments may point at the view, so it keeps its GUID
    next.viewpoints = shown ? [{ ...shown, guid: first?.guid ?? shown.guid }, ...others] : others;
    next.made = { ...next.made, components, viewpoint: next.viewpoints[0]?.guid ?? '' };
    changed = true;
  }
  return changed ? next : null;
}

export const IDS_KEYS = `${KEYS}ids:`;
const MOST_ASKED = 20;

/// The rules that failed. `ids` names the document, `describe` puts a rule and what it asks into words.
export function idsItems(result: Pick<IdsResult, 'specs'>, { ids, describe }: { ids: string; describe(spec: SpecResult, asked: string[]): string }): IssueItem[] {
  const times = new Map<string, number>();
  return result.specs.flatMap((spec): IssueItem[] => {
    const label = spec.identifier || spec.name || `#${spec.index + 1}`;
    const n = (times.get(label) ?? 0) + 1;
    times.set(label, n);
    if (spec.status !== 'fail') return [];
    const asked = [...new Set(spec.failures.flatMap(({ facets }) => facets.map(({ text }) => text)))].filter(Boolean).slice(0, MOST_ASKED);
    return [{
      kind: 'ids',
      keys: [`${IDS_KEYS}${encodeURIComponent(ids)}:${encodeURIComponent(label)}${n > 1 ? `:${n}` : ''}`],
      title: (spec.name || `#${spec.index + 1}`).slice(0, LONGEST_TITLE),
      description: describe(spec, asked),
      type: 'Issue',
      components: spec.failures.flatMap(({ guid }) => guid || []),
    }];
  });
}

const MOST_TOLD = 100;

/// The groups that still hold clashes, with a line for each.
export const clashItems = ({ hits, groups }: Pick<Result, 'hits' | 'groups'>, say: (hit: Hit) => string): IssueItem[] => {
  const live = new Map(hits.map((hit) => [hit.id, hit]));
  return groups.flatMap(({ id, name, ids }): IssueItem[] => {
    const own = ids.flatMap((each) => live.get(each) ?? []).filter(({ approved }) => !approved);
    if (!own.length) return [];
    return [{
      kind: 'clash',
      keys: [`${CLASH_KEYS}${encodeURIComponent(id)}`],
      title: name.slice(0, LONGEST_TITLE),
      description: [...own.slice(0, MOST_TOLD).map(say), ...(own.length > MOST_TOLD ? [`+ ${own.length - MOST_TOLD}`] : [])].join('\n'),
      type: 'Clash',
      components: [...new Set(own.flatMap(({ ga, gb }) => [ga, gb]))].filter((each) => !/^k\d+$/.test(each)),
    }];
  });
};

// ---- of people

export type Fields = Partial<Pick<BcfTopic, 'title' | 'description' | 'type' | 'status' | 'priority' | 'assignedTo' | 'dueDate' | 'labels' | 'viewpoints' | 'comments'>>;

/// An issue that a person changed. It is theirs from now on: no check takes it away.
export const changed = (issue: Issue, fields: Fields, { author, at }: { author: string; at: string }): Issue => ({
  ...issue, ...fields, modified: at, modifiedAuthor: author,
  ...(issue.made && { made: { ...issue.made, touched: true } }),
});

/// Adds what isn't known yet, in the file's order.
export function withRead(topics: readonly Issue[], read: readonly BcfTopic[]): Issue[] {
  const known = new Set(topics.map(({ guid }) => guid.toLowerCase()));
  return [...topics, ...read.filter(({ guid }) => !known.has(guid.toLowerCase()) && known.add(guid.toLowerCase()))];
}

// ---- the list

export interface Filters {
  person: string;
  label: string;
  status: string;
  due: '' | 'late' | 'dated' | 'none';
  sort: '' | 'due' | 'person' | 'label' | 'status' | 'title';
}

export const NO_FILTERS: Filters = { person: '', label: '', status: '', due: '', sort: '' };

/// The day by which it is due as the file has it, "2026-02-01", or empty.
export const dueDay = ({ dueDate }: BcfTopic): string => /^\d{4}-\d\d-\d\d/.exec(dueDate ?? '')?.[0] ?? '';

export const isDone = ({ status }: BcfTopic): boolean => /^(closed|resolved|done|approved)$/i.test(status.trim());

export const isLate = (topic: BcfTopic, today: string): boolean => !!dueDay(topic) && dueDay(topic) < today && !isDone(topic);

export function filterSort<T extends BcfTopic>(topics: readonly T[], { person, label, status, due, sort }: Filters, today: string): T[] {
  const found = topics.filter(
    (topic) =>
      (!person || topic.assignedTo === person) &&
      (!label || topic.labels.includes(label)) &&
      (!status || (topic.status || 'Open') === status) &&
      (!due || (due === 'late' ? isLate(topic, today) : due === 'dated' ? !!dueDay(topic) : !dueDay(topic))),
  );
  const keyOf = (topic: T): string =>
    ({ due: dueDay(topic), person: topic.assignedTo ?? '', label: [...topic.labels].sort().join(', '), status: topic.status, title: topic.title })[sort as 'due'] ?? '';
  if (!sort) return found;
  return found
    .map((topic) => ({ topic, key: keyOf(topic) }))
    .sort((a, b) => (a.key && b.key ? a.key.localeCompare(b.key) : Number(!a.key) - Number(!b.key)))
    .map(({ topic }) => topic);
}
