/// The Views palette: every plan, elevation, section, callout and copy of the project. A click opens a view, its menu
/// copies, renames, files and deletes it.

import { ask } from '../../../shell/dialogs/dialog';
import { menu, type Anchor, type MenuItem } from '../../../shell/dialogs/menu';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import type { Operation } from '../../write/operation';
import { parseViewKey, splitKey } from '../keys';
import type { ChangeProjected } from '../drawings/change-projected';
import type { OpenViews } from '../open-views-ui';
import type { ViewTools } from '../plans/view-tools-ui';
import type { RangeUi } from '../plans/range-ui';
import type { ProjectViews } from '../project-views';
import { calloutsInside, deleteCallout, markerRename } from '../records/callouts';
import { deleteCopy, duplicateView, makeOwn, saveCopy } from '../records/copies';
import { moveFolder, moveView } from '../records/folders';
import { addReadyMade } from '../records/schemes';
import { deleteSheet } from '../records/sheets';
import { changeSectionLine, removeSectionLines } from '../sections/section-lines';
import { mountFolderUi, keepMode, getMode, type Run } from './folders-ui';
import { browserNodes, isStandard, rowAttribute, type BrowserNode, type Mode } from './nodes';
import { createSchemeUi } from './schemes-ui';
import { createTree } from './tree-ui';

const [kindIcon, folderIcon] = iconNames('list-tree', 'folders');
const SCHEME_KEY = 'halvyn.pb.scheme';
const FLASH = 1600; // ms

/// What the menu of an elevation or section does with its settings.
export interface UprightUi {
  crop(key: string): void;
  change: ChangeProjected;
}

/**
 * Nothing is listed until render has been called once, since createBrowser only builds the
 * elements. The caller places element and actions itself.
 */
export interface Browser {
  element: HTMLElement;
  actions: HTMLElement[];
  render(): void;
  /// Brings only the mark of the open view up to date.
  mark(): void;
  /**
   * Null when the kind of the key is unknown or no row for it is in the list at the moment.
   */
  rowOfKey(key: string): HTMLElement | null;
  /// Unfolds the list down to a sheet.
  showSheet(id: string): void;
  /**
   * Asks the person first only if other callouts lie inside this one; a callout with none inside
   * goes at once.
   */
  askDeleteCallout(id: string): Promise<void>;
  duplicate(key: string, mode: 'linked' | 'own'): void;
}

/**
 * Joins the tree, the folders and the arrangements into one list. Two variables decide what it
 * shows: schemeId names a chosen arrangement and goes before mode, which holds by kind or by
 * folder. Changes of the project go through run, which returns the refusal in words or null, and
 * tell puts a refusal in the status. The tools are fetched by a function at each click, because
 * they may be undefined.
 */
export function createBrowser(app: HalvynContext, views: ProjectViews, opened: OpenViews, run: Run, tools: () => ViewTools | undefined, range: RangeUi, upright: UprightUi): Browser {
  const { t } = app;
  let mode: Mode = getMode();
  let schemeId = read(SCHEME_KEY);
  const tell = (refusal: string | null) => refusal && app.status(refusal, true);
  const folderUi = mountFolderUi(app, views, run, opened);
  // The arrow is needed: choose is a const further down, so passing it directly would throw here,
  // while the arrow reads it only when it is called.
  const schemes = createSchemeUi(app, views, run, (id) => choose(id));

  // What can be done with a view

  const duplicate: Browser['duplicate'] = (key, how) => {
    // The copy is found again by this name after the write, so the name has to be free among the
    // views.
    const name = views.freeName(t('model.copy.name', { name: views.anyName(key) }));
    const refusal = run(duplicateView({ of: key, name, mode: how }), name, 'model.verb.made');
    if (refusal) return void tell(refusal);
    const made = views.now.copies.find((copy) => copy.name === name);
    // The row of a copy hangs below the view it was made from, so that row must be unfolded before
    // the list is drawn, or the copy stays out of sight.
    tree.open.add(key);
    render();
    // Copies have keys of the same form as callouts, with callout: in front.
    if (made) opened.openByKey(`callout:${made.id}`);
  };

  const askDeleteCallout = async (id: string) => {
    const callout = views.now.callouts.find((each) => each.id === id);
    if (!callout) return;
    // Counts only the callouts inside, without this one. With two inside, the question speaks of 2
    // and the button of 3, as this one goes too.
    const n = calloutsInside(views.now.callouts, id).length;
    const buttons = [{ id: '', label: t('model.gp.cancel') }, { id: 'yes', label: t('model.co.del.yes', { n: n + 1 }) }];
    // With n at 0 the question is skipped. Any answer but yes, the cancel button included, leaves
    // everything as it is.
    if (n && (await ask(t('model.co.del.title', { name: callout.name }), t('model.co.del.inside', { n }), buttons)) !== 'yes') return;
    tell(run(deleteCallout(id), callout.name, 'model.verb.deleted'));
  };

  // Puts an input in the place of the label. Enter or leaving the field keeps the name, Escape
  // drops it. Rows of sheets, schedules and headings have neither folder nor key and return early,
  // as do the standard views.
  const rename = (node: BrowserNode) => {
    const { folder, key } = node;
    if (!folder && (!key || isStandard(key))) return;
    const row = tree.row(node.id);
    const label = row?.querySelector('span');
    if (!row || !label) return;
    // A section starts from the name in its own record rather than from the label of the row, so
    // the comparison in finish is made with what is stored.
    const before = key?.startsWith('section:') ? (views.now.sections.find(({ guid }) => `section:${guid}` === key)?.name ?? '') : node.label;
    const input = h('input', { class: 'input rename', value: before, maxLength: 80, 'aria-label': t('model.vf.rename.aria') });
    let done = false;
    const finish = (keep: boolean) => {
      if (done) return;
      // Set before render, because render takes the focused input away and that can raise blur,
      // which would call finish a second time and keep a name that Escape had dropped.
      done = true;
      const name = input.value.trim();
      render();
      // An empty or unchanged name writes nothing, and the label that render has just put back
      // stays.
      if (keep && name && name !== before) renamed(node, name);
      tree.focus(node.id);
    };
    input.onkeydown = (event) => {
      // Keys typed into the name must not reach the handlers of the elements around it, where
      // Delete and F2 have a meaning of their own.
      event.stopPropagation();
      if (event.key === 'Enter' || event.key === 'Escape') finish(event.key === 'Enter');
    };
    input.onblur = () => finish(true);
    label.replaceWith(input);
    input.focus();
    input.select();
  };
  // Picks the write by what the row stands for: folder, drafting view, section, copy or callout.
  // The key can be taken for granted, as rename lets through only rows with a folder or a key.
  const renamed = ({ folder, key }: BrowserNode, name: string) => {
    if (folder) return folderUi.rename(folder, name);
    const { kind, ref } = splitKey(key!)!;
    if (kind === 'drafting') return tell(app.ST.drafting?.change(ref, { name }) ?? null);
    // Callouts and copies share the prefix callout:, so only the list of copies tells which of the
    // two records must be changed. The same test is made in remove.
    const isCopy = views.now.copies.some(({ id }) => id === ref);
    const operation: Operation<object> = kind === 'section' ? changeSectionLine(ref, { name }) : isCopy ? saveCopy(ref, { name }) : markerRename(ref, name);
    tell(run(operation, name, 'model.verb.changed'));
  };

  // Folders, drafting views and callouts pass through their own delete steps, which may ask first;
  // sheets, sections and copies are deleted directly. Rows of headings, schedules and standard
  // views fall out at found and nothing happens.
  const remove = (node: BrowserNode) => {
    if (node.folder) return void folderUi.askDelete(node.folder);
    if (node.sheet) return void tell(run(deleteSheet(node.sheet), node.label, 'model.verb.deleted'));
    const found = node.key && !isStandard(node.key) ? splitKey(node.key) : null;
    if (!found) return;
    if (found.kind === 'drafting') app.ST.drafting?.askDelete(found.ref);
    else if (found.kind === 'section') tell(run(removeSectionLines([found.ref]), node.label, 'model.verb.deleted'));
    else if (views.now.copies.some(({ id }) => id === found.ref)) tell(run(deleteCopy(found.ref), node.label, 'model.verb.deleted'));
    else void askDeleteCallout(found.ref);
  };

  // Builds the menu from what the view is at this moment, so entries such as taking a crop or a
  // turn off appear only while there is one. It may be called only for a row with a key.
  const viewMenu = (node: BrowserNode, at: Anchor) => {
    const key = node.key!;
    // callouts and linked copies take their settings from where they are drawn
    const own = parseViewKey(key)?.kind !== 'callout' || views.now.copies.some(({ id, mode: how }) => how === 'own' && `callout:${id}` === key);
    // Null for a callout or a linked copy, which keeps the plan settings out of its menu: the
    // settings belong to the view they were drawn on or copied from.
    const target = own ? views.planOf(key) : null;
    const settings = target && views.planSettings(key);
    const ref = splitKey(key)?.ref ?? '';
    const copy = views.now.copies.find(({ id }) => id === ref);
    // Found only for a callout proper, not for a copy, although both have callout: in the key.
    // Only then is redrawing offered.
    const callout = views.now.callouts.find(({ id }) => id === ref);
    const draft = views.draftingOf(key);
    // Three cases: a plan with settings of its own gets range, crop and turning; an elevation or
    // section gets only the crop; the rest gets nothing here.
    const plans: MenuItem[] = target
      ? [
          { label: t('model.pv.range'), icon: 'adjustments-horizontal', line: true, action: () => range.open(target) },
          { label: t('model.pv.crop'), icon: 'crop', action: () => tools()?.startCrop(target) },
          ...(settings?.crop ? [{ label: t('model.pv.crop.off'), action: () => void tools()?.change(target, { crop: null }) }] : []),
          { label: t('model.pv.square'), icon: 'angle', action: () => tools()?.startSquare(target) },
          ...(settings?.turnDeg ? [{ label: t('model.pv.turn.off'), action: () => void tools()?.change(target, { turnBy: '', turnDeg: 0 }) }] : []),
        ]
      : views.projectedOf(key)
        ? [
            { label: t('model.pv.crop'), icon: 'crop', line: true, action: () => upright.crop(key) },
            ...(views.projectedSettings(key).crop ? [{ label: t('model.pv.crop.off'), action: () => void tell(upright.change(key, { crop: null })) }] : []),
          ]
        : [];
    // Drafting views are edited and duplicated by their own part, all others offer the two kinds
    // of copy. Up and down need a folder, since places exist only there. Standard views get
    // neither renaming nor deleting, which matches the early returns in rename and remove.
    menu(at, t('model.vf.menu.view'), [
      ...(draft
        ? [
            { label: t('model.dv.edit.more'), icon: 'pencil', action: () => app.ST.drafting?.edit(draft.id) },
            { label: t('model.dup.more'), icon: 'copy', action: () => app.ST.drafting?.duplicate(draft.id) },
          ]
        : [
            { label: t('model.copy.own'), icon: 'copy', action: () => duplicate(key, 'own') },
            { label: t('model.copy.linked'), icon: 'link', action: () => duplicate(key, 'linked') },
          ]),
      ...(copy?.mode === 'linked' ? [{ label: t('model.copy.makeown'), action: () => void tell(run(makeOwn(copy.id), copy.name, 'model.verb.changed')) }] : []),
      ...(callout ? [{ label: t('model.co.redraw'), icon: 'capture', action: () => tools()?.startCallout(callout.id) }] : []),
      ...plans,
      { label: t('model.vf.menu.moveto.more'), icon: 'folder', line: true, action: () => folderUi.moveMenu(key, at) },
      ...(folderUi.folderOf(key)
        ? [
            { label: t('model.vf.menu.up'), icon: 'chevron-up', action: () => folderUi.nudge({ key }, -1) },
            { label: t('model.vf.menu.down'), icon: 'chevron-down', action: () => folderUi.nudge({ key }, 1) },
          ]
        : []),
      ...schemes.menuExtra(key),
      ...(isStandard(key)
        ? []
        : [
            { label: t('model.vf.menu.rename'), keys: 'F2', line: true, action: () => rename(node) },
            { label: t('model.pb.delete'), icon: 'trash', keys: 'Delete', action: () => remove(node) },
          ]),
    ]);
  };

  const openPlaced = (id: string) => {
    const sheet = views.now.sheets.find((each) => each.id === id);
    if (sheet) opened.openPlaced(sheet);
  };

  const tree = createTree(t('model.pb.title'), {
    more: t('model.pb.more'),
    // The first match wins: schedule, view, sheet. What is left are headings and folders, of which
    // the headings for sections, drafts and sheets run the command that makes a new one. Any other
    // gives false.
    open({ id, key, sheet, schedule }) {
      if (schedule) return app.ST.schedules?.open(schedule);
      if (key) return opened.openByKey(key);
      if (sheet) return app.ST.modelUi?.kit.ask('openSheet', sheet);
      return (id === 'sections' && app.commands.execute('section.place')) || (id === 'drafts' && app.commands.execute('drafting.view')) || (id === 'sheets' && app.commands.execute('sheet.new'));
    },
    menu(node, at) {
      if (node.key) viewMenu(node, at);
      else if (node.folder) folderUi.folderMenu(node.folder, at, () => rename(node));
      else if (node.sheet) menu(at, node.label, [{ label: t('model.sh.open.views'), icon: 'layout-list', action: () => openPlaced(node.sheet!) }, ...schemes.sheetMenuExtra(node.sheet), { label: t('model.pb.delete'), icon: 'trash', keys: 'Delete', line: true, action: () => remove(node) }]);
    },
    rename,
    remove,
    // Headings and sheets get no attribute. A schedule must be asked for before the key, as its
    // row has no view key.
    attribute: ({ key, folder, schedule }) => (schedule ? rowAttribute(views, schedule) : key ? rowAttribute(views, key) : folder ? ['data-pb-folder', folder] : null),
    // Only the list by folder shows the order that a drop changes. Headings such as the one for
    // unfiled views have neither key nor folder and cannot be picked up, but they can be dropped
    // on.
    dragged: ({ key, folder }) => mode === 'folder' && !schemeId && !!(key || folder),
    drop(what, on, before) {
      // The folder dropped on, or the folder that holds the view dropped on. Null stands for no
      // folder, so a drop on an unfiled view takes the dragged view out of its folder.
      const into = on.folder ?? (on.key ? folderUi.folderOf(on.key)?.id : null) ?? null;
      // places are counted without what is being moved
      if (what.key) {
        // With a, b and c in the folder, dropping a on c looks c up in b, c and gives place 1. A
        // drop on the folder itself gives undefined, as there is no view to stand beside.
        const at = on.key && into ? views.now.folders.find(({ id }) => id === into)!.views.filter((key) => key !== what.key).indexOf(on.key) : undefined;
        return void tell(run(moveView(what.key, into, at), what.label, 'model.verb.moved'));
      }
      // Set only for a drop before another folder. Without it the dragged folder goes into the
      // target instead of beside it.
      const beside = before ? views.now.folders.find(({ id }) => id === on.folder) : undefined;
      if (!beside) return void tell(run(moveFolder(what.folder!, into), what.label, 'model.verb.moved'));
      // The records are not taken to be in order, so the siblings are sorted by order first.
      // Dropping A before C among A, B and C leaves B, C and gives place 1 under the parent of C.
      const siblings = views.now.folders.filter(({ id, parent }) => parent === beside.parent && id !== what.folder).sort((a, b) => a.order - b.order);
      tell(run(moveFolder(what.folder!, beside.parent, siblings.indexOf(beside)), what.label, 'model.verb.moved'));
    },
  });
  // The id of the first group in the list by kind, so the plans are unfolded from the start.
  tree.open.add('plans');

  // By kind, by folder, or by an arrangement

  const arrange = h('button', { type: 'button', class: 'icon-button small', 'aria-haspopup': 'menu', 'aria-label': t('model.vf.mode'), 'data-tip': t('model.vf.mode') }, icon('adjustments-horizontal', 'small'));
  const modes = ([['kind', kindIcon], ['folder', folderIcon]] as const).map(([name, image]) => ({
    name,
    button: h('button', { type: 'button', class: 'icon-button small', 'aria-label': t(`model.vf.mode.${name}`), 'data-tip': t(`model.vf.mode.${name}`), onclick: () => setMode(name) }, icon(image, 'small')),
  }));
  // The mode is changed first, because new folders are seen only in the list by folder.
  const add = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('model.vf.new'), 'data-tip': t('model.vf.new'), onclick: () => (setMode('folder'), folderUi.newFolder()) }, icon('folder-plus', 'small'));
  // Choosing a mode also gives up the arrangement, which would otherwise go on hiding it. The list
  // is drawn by choose, so mode must be set before that call.
  const setMode = (next: Mode) => {
    mode = next;
    keepMode(next);
    choose(null);
  };
  // Null stands for no arrangement and clears the stored id too. The mode stays untouched
  // underneath and shows again.
  const choose = (id: string | null) => {
    schemeId = id;
    keep(SCHEME_KEY, id);
    render();
  };
  // Reads the arrangements at each click, so the menu follows changes of the project. The
  // ready-made ones are offered only while there are none.
  arrange.onclick = () => {
    const { schemes: all } = views.now;
    const current = all.find(({ id }) => id === schemeId);
    menu(arrange, t('model.vf.mode'), [
      { label: t('model.vf.mode.kind'), checked: !current && mode === 'kind', action: () => setMode('kind') },
      { label: t('model.vf.mode.folder'), checked: !current && mode === 'folder', action: () => setMode('folder') },
      ...all.map((scheme, i) => ({ label: scheme.name, checked: scheme === current, line: i === 0, action: () => choose(scheme.id) })),
      ...(all.length ? [] : [{ label: t('model.vs.ready'), line: true, action: () => void tell(run(addReadyMade(), t('model.vs.bar'), 'model.verb.changed')) }]),
      { label: t('model.vs.new.more'), icon: 'plus', line: true, action: () => schemes.edit(null) },
      ...(current ? [{ label: t('model.vs.edit.more', { name: current.name }), icon: 'pencil', action: () => schemes.edit(current) }] : []),
    ]);
  };

  const empty = h('p', { class: 'empty' }, t('model.pb.empty'));
  const element = h('div', { class: 'views-panel', 'data-pb-sec': '' }, tree.element, empty);
  const render = () => {
    // The stored id can name an arrangement that this project does not have. Then scheme is null
    // and the list falls back to the mode.
    const scheme = views.now.schemes.find(({ id }) => id === schemeId) ?? null;
    // Without a current model or without levels nothing is listed, not even sheets, and the empty
    // text shows instead.
    const nodes = app.cur() && views.now.levels.length ? browserNodes(views, mode, scheme, app.ST.schedules?.list()) : [];
    empty.hidden = !!nodes.length;
    // Neither button is pressed while an arrangement is shown.
    for (const { name, button } of modes) button.setAttribute('aria-pressed', String(!scheme && mode === name));
    // In a project without folders the unfiled group is the only row; it is unfolded so that the
    // views can be seen at once.
    for (const node of nodes) if (mode === 'folder' && !scheme && node.id === 'unfiled' && nodes.length === 1) tree.open.add(node.id);
    tree.set(nodes, opened.shown());
  };

  return {
    element,
    actions: [...modes.map(({ button }) => button), add, arrange],
    render,
    mark: () => tree.mark(opened.shown()),
    rowOfKey(key) {
      // Quotes and backslashes are taken out because the value goes into a quoted attribute
      // selector, where they would break the quoting and make querySelector throw or match
      // something else.
      const attribute = rowAttribute(views, key.replace(/["\\]/g, ''));
      return attribute && element.querySelector<HTMLElement>(`[${attribute[0]}="${attribute[1]}"]`);
    },
    showSheet(id) {
      app.ST.workspace?.reveal('views');
      // Must come before the list is drawn, since the tree unfolds what is in this set.
      tree.open.add('sheets');
      // The list by folder has no rows for sheets, and an arrangement may leave this one out.
      // Changing to the list by kind draws anew and brings the group of sheets back.
      if (!tree.row(`sheet:${id}`)) setMode('kind');
      tree.focus(`sheet:${id}`);
      tree.row(`sheet:${id}`)?.animate({ background: ['var(--action-soft)', 'transparent'] }, FLASH);
    },
    askDeleteCallout,
    duplicate,
  };
}

/**
 * Access to localStorage can throw, for example where the browser blocks storage. That counts as
 * nothing stored.
 */
function read(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/**
 * Null removes the entry, because setItem would store it as the text null and read would then
 * return that as an id.
 */
function keep(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    // then it holds for this page
  }
}
