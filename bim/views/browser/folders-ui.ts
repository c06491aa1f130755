/// The person's own folders in the list of views: making, renaming and deleting them, and filing views.

import { ask } from '../../../shell/dialogs/dialog';
import { menu, type Anchor, type MenuItem } from '../../../shell/dialogs/menu';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import type { CommitMeta, DrawKit } from '../../plan/draw/kit';
import type { Operation } from '../../write/operation';
import type { OpenViews } from '../open-views-ui';
import type { ProjectViews } from '../project-views';
import { addFolder, deleteFolder, folderTree, MAX_NAME, moveFolder, moveView, renameFolder, type Folder, type FolderNode } from '../records/folders';
import { askText } from '../../core/ask-ui';
import type { Mode } from './nodes';

const MODE_KEY = 'halvyn.pb.mode';

/**
 * Anything but the exact word folder, also a missing or unknown value, gives the list by kind.
 */
export function getMode(): Mode {
  try {
    return localStorage.getItem(MODE_KEY) === 'folder' ? 'folder' : 'kind';
  } catch {
    return 'kind';
  }
}

export function keepMode(mode: Mode): void {
  try {
    localStorage.setItem(MODE_KEY, mode);
  } catch {
    // then it holds for this page
  }
}

/// Writes a change of the project as one step. The refusal in words, or nothing.
export type Run = (operation: Operation<object>, label: string, verb: string, options?: Pick<CommitMeta, 'look'>) => string | null;

/**
 * Turns a commit into an answer. onError fills refused while commit runs, so only a refusal raised
 * before commit returns reaches the caller; null means that none was raised by then. Without an
 * editor nothing is written and the reason comes back the same way.
 */
export const runner = (app: HalvynContext, kit: () => DrawKit | undefined): Run => (operation, label, verb, options) => {
  let refused: string | null = null;
  const editor = kit();
  if (!editor) return app.t('app.why.nomodel');
  // label is taken as it is, while verb is a text key that is translated here. Callers must pass
  // the key, not the words.
  editor.commit(operation as Operation, { ...options, label, verb: app.t(verb), onError: (error) => (refused = wordsOf(error)) });
  return refused;
};

export interface FolderUi {
  newFolder(parent?: string | null): void;
  askDelete(id: string): Promise<void>;
  rename(id: string, name: string): void;
  nudge(what: { folder?: string; key?: string }, way: 1 | -1): void;
  folderMenu(id: string, at: Anchor, startRename: () => void): void;
  /// The folders to which a view can go.
  moveMenu(key: string, at: Anchor): void;
  folderOf(key: string): Folder | undefined;
}

export function mountFolderUi(app: HalvynContext, views: ProjectViews, runIn: Run, opened: OpenViews): FolderUi {
  const { t } = app;
  const folders = () => views.now.folders;
  const named = (id: string) => folders().find((folder) => folder.id === id);
  const folderOf = (key: string) => folders().find((folder) => folder.views.includes(key));
  /// Tells a refusal at the foot of the window.
  const run = (...change: Parameters<Run>) => {
    const refusal = runIn(...change);
    if (refusal) app.status(refusal, true);
  };
  // Built anew at each call from the folders and the views that exist now, so a node should not be
  // kept across a change.
  const all = () => folderTree(folders(), views.existing()).roots;
  // Looks through one level first and then goes down into each branch. Undefined when the folder
  // is gone.
  const nodeOf = (id: string, list: FolderNode[] = all()): FolderNode | undefined => list.find((node) => node.id === id) ?? list.map((node) => nodeOf(id, node.children)).find(Boolean);
  // The folder's own views come first, then those of the folders below, at any depth.
  const viewsIn = ({ views: own, children }: FolderNode): string[] => [...own, ...children.flatMap(viewsIn)];
  // Counts folders at all depths, without the node itself. Two children, one of which has a child,
  // give (1 + 0) + (1 + 1) = 3.
  const count = ({ children }: FolderNode): number => children.reduce((sum, child) => sum + 1 + count(child), 0);

  const newFolder: FolderUi['newFolder'] = (parent = null) =>
    askText({
      title: parent === null ? t('model.vf.new.title') : t('model.vf.new.in', { name: named(parent)?.name }),
      label: t('model.vf.name'),
      longest: MAX_NAME,
      cancel: t('model.gp.cancel'),
      yes: t('model.vf.create'),
      // Uses runIn and not run, so the refusal goes back to askText as the return value instead of
      // into the status.
      take: (name) => runIn(addFolder({ name, parent }), name, 'model.verb.made'),
    });

  // Always asks, and the text names the number of folders below only if there are some. The node
  // is read before the question, so its name is still at hand for the label of the step.
  const askDelete: FolderUi['askDelete'] = async (id) => {
    const node = nodeOf(id);
    if (!node) return;
    const subs = count(node);
    const text = [t('model.vf.del.body'), ...(subs ? [t('model.vf.del.subs', { n: subs })] : [])].join(' ');
    const answer = await ask(t('model.vf.del.title', { name: node.name }), text, [{ id: '', label: t('model.gp.cancel') }, { id: 'yes', label: t('model.vf.del.yes') }]);
    if (answer === 'yes') run(deleteFolder(id), node.name, 'model.verb.deleted');
  };

  // Moves a folder among its siblings or a view within its folder by one place. At either end
  // there is no neighbour and nothing is written.
  const nudge: FolderUi['nudge'] = ({ folder, key }, way) => {
    if (folder) {
      const own = named(folder);
      const siblings = folders().filter((each) => each.parent === own?.parent).sort((a, b) => a.order - b.order);
      // For the first of three, going up gives 0 - 1 = -1 and siblings[-1] is undefined, so the
      // move is left out; the last one going down gives 3 with the same result.
      const to = siblings.findIndex((each) => each.id === folder) + way;
      if (own && siblings[to]) run(moveFolder(folder, own.parent, to), own.name, 'model.verb.moved');
    } else if (key) {
      const own = folderOf(key);
      // -1 for a view in no folder, which the next line treats like a move past the end.
      const to = own ? own.views.indexOf(key) + way : -1;
      if (own?.views[to]) run(moveView(key, own.id, to), views.anyName(key), 'model.verb.moved');
    }
  };

  return {
    newFolder,
    askDelete,
    nudge,
    folderOf,
    rename(id, name) {
      // An empty or unchanged name adds no step to the project.
      if (name && name !== named(id)?.name) run(renameFolder(id, name), name, 'model.verb.changed');
    },
    folderMenu(id, at, startRename) {
      const node = nodeOf(id);
      if (!node) return;
      // Includes the views of all folders below, so opening all takes the whole branch. If there
      // are none, the entry gets a reason.
      const inside = viewsIn(node);
      menu(at, t('model.vf.menu'), [
        { label: t('model.vf.menu.openall'), why: inside.length ? undefined : t('model.vf.empty'), action: () => opened.openKeysTogether(inside) },
        { label: t('model.vf.menu.newin'), icon: 'folder-plus', line: true, action: () => newFolder(id) },
        { label: t('model.vf.menu.rename'), keys: 'F2', action: startRename },
        { label: t('model.vf.menu.up'), icon: 'chevron-up', action: () => nudge({ folder: id }, -1) },
        { label: t('model.vf.menu.down'), icon: 'chevron-down', action: () => nudge({ folder: id }, 1) },
        { label: t('model.vf.menu.delete'), icon: 'trash', line: true, action: () => void askDelete(id) },
      ]);
    },
    moveMenu(key, at) {
      const own = folderOf(key)?.id ?? null;
      // Returns the action rather than running it, so nothing moves until the entry is picked.
      // Null files the view in no folder.
      const to = (folder: string | null) => () => void run(moveView(key, folder), views.anyName(key), 'model.verb.moved');
      // Flattens the tree into one list, each folder followed by those inside it. Depth starts at
      // 1 for the top, so a folder at depth 3 is set in by two wide spaces; a depth of 0 would
      // make repeat throw.
      const items = (nodes: FolderNode[]): MenuItem[] =>
        nodes.flatMap(({ id, name, depth, children }) => [{ label: '\u2003'.repeat(depth - 1) + name, checked: id === own, action: to(id) }, ...items(children)]);
      menu(at, t('model.vf.menu.moveto'), [
        { label: t('model.vf.menu.none'), checked: own === null, action: to(null) },
        ...items(all()),
        { label: t('model.vf.menu.newtop'), icon: 'folder-plus', line: true, action: () => newFolder() },
      ]);
    },
  };
}
