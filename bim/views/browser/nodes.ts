/// What the list of views shows: by kind, with callouts and copies below the view they belong to, by the person's own
/// folders, or by an arrangement.

import { draftingKey } from '../records/draft-records';
import { iconNames } from '../../../shell/icons/icon';
import { t } from '../../../shell/texts/i18n';
import { SIDES } from '../keys';
import type { ProjectViews } from '../project-views';
import { folderTree, type FolderNode } from '../records/folders';
import { groupViews, type Heading, type Scheme, type ViewRow } from '../records/schemes';

/**
 * One row of the tree. At most one of key, folder, sheet and schedule is set, and it decides what
 * a click, the menu and a drop do. A row with none of them is a heading.
 */
export interface BrowserNode {
  id: string; // unique in the list
  label: string;
  icon: string;
  key?: string; // of a view
  folder?: string; // id
  sheet?: string; // id
  schedule?: string; // key
  /**
   * For the groups made here it is the number of direct rows; for a folder only its own views
   * count, not the folders inside it.
   */
  count?: number;
  note?: string; // quietly beside the name
  kids: BrowserNode[];
}

export type Mode = 'kind' | 'folder';

const [plan, ceiling, elevation, section, callout, copy, sheet, folder, list, drafting, table] = iconNames('plan', 'ceiling-plan', 'elevation', 'section', 'capture', 'copy', 'file', 'folder', 'list', 'ruler-2', 'table');
/**
 * The names are the kinds as they stand before the colon in a key, which is why the ceiling plan
 * is under rcp. The entry for copy is not reached by a key, as copies begin with callout: and are
 * told apart in iconOf.
 */
const ICONS: Record<string, string> = { plan, rcp: ceiling, elevation, section, callout, copy, sheet, drafting };

const group = (id: string, label: string, icon: string, kids: BrowserNode[]): BrowserNode => ({ id, label, icon, kids, count: kids.length });

const iconOf = ({ now }: ProjectViews, key: string): string => {
  const kind = key.slice(0, key.indexOf(':'));
  return kind === 'callout' && now.copies.some(({ id }) => `callout:${id}` === key) ? copy : ICONS[kind];
};

/// A schedule as the list shows it.
export interface ScheduleRow {
  key: string; // without a colon, by which it differs from the keys of views
  name: string;
}

/**
 * An arrangement goes before the mode. Schedules are passed on only to the list by kind, so the
 * list by folder leaves them out.
 */
export function browserNodes(views: ProjectViews, mode: Mode, scheme: Scheme | null, schedules: readonly ScheduleRow[] = []): BrowserNode[] {
  if (scheme) return byScheme(views, scheme);
  return mode === 'folder' ? byFolder(views) : byKind(views, schedules);
}

/// A view with what was drawn on it or copied from it.
function viewNode(views: ProjectViews, key: string, label: string, seen: ReadonlySet<string> = new Set()): BrowserNode {
  const { callouts, copies } = views.now;
  // Callouts come before copies. The keys in seen are those on the way down to this row; one that
  // turns up again gets no rows below it. If x and y each name the other as parent, a walk from x
  // gives x, y, x and ends there.
  const below = seen.has(key) ? [] : [...callouts.filter(({ parent }) => parent === key), ...copies.filter(({ of }) => of === key)];
  // A new set for each row, so that a key met in one branch does not cut off another branch.
  const here = new Set([...seen, key]);
  return { id: key, key, label, icon: iconOf(views, key), kids: below.map(({ id, name }) => viewNode(views, `callout:${id}`, name, here)) };
}

function byKind(views: ProjectViews, schedules: readonly ScheduleRow[]): BrowserNode[] {
  const { levels, sheets, dviews } = views.now;
  // Holds elevations and sections together; upright picks one kind out of them.
  const tabs = views.elevationViews();
  const upright = (kind: string) => tabs.filter((tab) => tab.kind === kind).map(({ key, name }) => viewNode(views, key, name));
  return [
    group('plans', t('model.vs.kind.plan'), plan, levels.map(({ guid, name, title }) => viewNode(views, `plan:${guid}`, title ?? name))),
    group('rcps', t('model.vs.kind.rcp'), ceiling, levels.map(({ guid, name, title }) => viewNode(views, `rcp:${guid}`, title ?? name))),
    group('elevations', t('model.vs.kind.elevation'), elevation, upright('elevation')),
    group('sections', t('model.vs.kind.section'), section, upright('section')),
    group('drafts', t('model.vs.kind.drafting'), drafting, dviews.map(({ id, name, scale }) => ({ id: draftingKey(id), key: draftingKey(id), label: name, icon: drafting, note: `1:${scale}`, kids: [] }))),
    ...(schedules.length ? [group('schedules', t('model.vs.kind.schedule'), table, schedules.map(({ key, name }) => ({ id: `schedule ${key}`, schedule: key, label: name, icon: table, kids: [] })))] : []),
    group('sheets', t('model.vs.kind.sheet'), sheet, sheets.map(sheetNode)),
  ];
}

/**
 * Number and title are joined by a space and an empty one is left out, so a sheet with only a
 * title has no gap in front. With neither it is called untitled.
 */
const sheetNode = ({ id, number, title }: { id: string; number: string; title: string }): BrowserNode => ({
  id: `sheet:${id}`,
  sheet: id,
  label: [number, title].filter(Boolean).join(' ') || t('model.sh.untitled'),
  icon: sheet,
  kids: [],
});

/**
 * Folders inside a folder come before its views. The views are plain leaves here: a callout or
 * copy has its own place in a folder and does not hang below its parent.
 */
function byFolder(views: ProjectViews): BrowserNode[] {
  const existing = views.existing();
  const { roots, unfiled } = folderTree(views.now.folders, existing);
  const leaf = (key: string): BrowserNode => ({ id: key, key, label: views.anyName(key), icon: iconOf(views, key), kids: [] });
  const node = ({ id, name, views: keys, children }: FolderNode): BrowserNode => ({
    id: `folder:${id}`,
    folder: id,
    label: name,
    icon: folder,
    count: keys.length,
    kids: [...children.map(node), ...keys.map(leaf)],
  });
  // The unfiled group is always the last row, even when it is empty. The browser relies on its id
  // to unfold it when it stands alone.
  return [...roots.map(node), group('unfiled', t('model.vf.unfiled'), list, unfiled([...existing]).map(leaf))];
}

function byScheme(views: ProjectViews, scheme: Scheme): BrowserNode[] {
  // Without headings the rows come back flat and are listed directly.
  const { nodes, views: flat } = groupViews(views.rows(), scheme);
  const row = ({ key, name, isSheet, id }: ViewRow): BrowserNode =>
    isSheet ? { id: key, sheet: id, label: name || t('model.sh.untitled'), icon: sheet, kids: [] } : { id: key, key, label: name, icon: iconOf(views, key), kids: [] };
  const heading = (path: string, { value, label, count, children, views: own }: Heading): BrowserNode => {
    // The path keeps ids apart when the same value occurs under several headings: B under A
    // becomes /A/B, B under C becomes /C/B. With the value alone both would share one id in the
    // tree.
    const id = `${path}/${value}`;
    return { id, label, icon: list, count, kids: [...children.map((child) => heading(id, child)), ...own.map(row)] };
  };
  return nodes.length ? nodes.map((node) => heading('', node)) : flat.map(row);
}

/// The attribute by which a row names its view.
export function rowAttribute(views: ProjectViews, key: string): [name: string, value: string] | null {
  // Only the first colon divides the key, so the rest may hold more of them. plan:g1 gives
  // data-pb-plan with g1; a key without a colon is a schedule and is used whole; an unknown kind
  // gives null.
  const at = key.indexOf(':');
  const [kind, ref] = [key.slice(0, at), key.slice(at + 1)];
  if (kind === 'callout') return [views.now.copies.some(({ id }) => id === ref) ? 'data-pb-copy' : 'data-pb-callout', ref];
  const names: Record<string, string> = { plan: 'data-pb-plan', rcp: 'data-pb-rcp', elevation: 'data-pb-elev', section: 'data-pb-section', drafting: 'data-pb-drafting' };
  return at < 0 ? ['data-pb-sched', key] : names[kind] ? [names[kind], ref] : null;
}

/**
 * Views that come with the project rather than being drawn: the elevations of the sides and the
 * plans and ceiling plans of the levels. The browser uses this to withhold renaming and deleting,
 * so plan:g1 is standard and section:g1 is not.
 */
export const isStandard = (key: string): boolean => SIDES.some((side) => key === `elevation:${side}`) || /^(plan|rcp):/.test(key);
