/// The Model palette: the open models when there are several, and the active model's tree. And the palette
/// below it that lists the storeys and the classes of the active model.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { soon } from '../../shell/workspace/soon';
import { menu } from '../../shell/dialogs/menu';
import { nextTurn } from '../ifc/api';
import { buildTreeInSlices, checkState, leaves, type ModelTree, type TreeNode } from '../model/tree';
import { OTHER } from '../model/types';
import { classIcon, classLabel } from '../core/class-names';
import type { Core } from './context';
import type { Federation } from './federation';
import { areaOfRoom, nameOfLine } from '../core/names';
import { unsaved } from './saving';
import type { ModelEntry } from '../core/state';
import { TreeView } from './tree-view-ui';

const [treeIcon, filterIcon] = iconNames('stack-2', 'list-check');

export interface ModelPanel {
  element: HTMLElement; // models and tree
  lists: HTMLElement; // storeys and classes
  /// Reads the active model's tree again. With `keep`, what was open stays open.
  fillTree(keep?: boolean): Promise<void>;
}

/**
 * Builds the elements once; later fills replace what is inside them. Tree, lists and menu share
 * `ST.tree` and `ST.viewer.vis`. The lists are filled before this returns, while the tree waits
 * for an event or a call of `fillTree`.
 */
export function createModelPanel({ app, events }: Core, federation: Federation): ModelPanel {
  const { ST } = app;
  const modelList = h('div', { class: 'model-list', role: 'group', 'aria-label': t('models.title'), hidden: true });
  const ul = h('ul', { class: 'tree', 'aria-label': t('panel.model') });
  const empty = h('div', { class: 'empty' }, icon(treeIcon), h('p', null, t('tree.empty')));
  const element = h('div', { class: 'model-panel' }, modelList, ul, empty);
  const storeys = h('details', { class: 'section', open: true }, h('summary', null, t('storeys.title')));
  const classes = h('details', { class: 'section', open: true }, h('summary', null, t('classes.title')));
  const nothing = h('div', { class: 'empty' }, icon(filterIcon), h('p', null, t('lists.empty')));
  const lists = h('div', { class: 'model-lists' }, storeys, classes, nothing);

  // Follows a change to `vis`: the viewer applies it first, so that listeners find the new state
  // in force.
  const visible = () => {
    ST.viewer.applyVisibility();
    void events.emit('visibility', null);
  };
  const show = (keys: number[], on: boolean) => {
    if (on) ST.viewer.vis.unhide(keys);
    else ST.viewer.vis.hide(keys);
    visible();
  };

  // ---- the tree

  const nodeName = (node: TreeNode): string => {
    // The loose node and groups come first because they are not named from a line of the file. An
    // unnamed element gets its class and number, as in #42.
    if (node.loose) return t('tree.loose');
    if (node.kind === 'group') return classLabel(node.cls, 2);
    const entry = app.cur();
    const name = entry && node.id !== undefined ? nameOfLine(entry, node.id) : '';
    return name || (node.kind === 'spatial' ? classLabel(node.cls) : `${classLabel(node.cls)} #${node.id}`);
  };
  const view = new TreeView(ul, {
    // Whatever is not `more`, `name` or `check` asks for a short note, and the first case that
    // fits wins. A spatial node shows its size unless it is the root or empty.
    label(what: string, node: unknown) {
      if (what === 'more') return t('tree.more', node as { n: number });
      const each = node as TreeNode;
      if (what === 'name') return nodeName(each);
      if (what === 'check') return t('tree.check', { name: nodeName(each) });
      if (each.kind === 'group') return String(each.kids.length);
      const entry = app.cur();
      const area = entry && each.id !== undefined ? areaOfRoom(entry, each.id) : '';
      if (area) return area;
      if (each.kind === 'spatial') return each.size && each.parent ? String(each.size) : '';
      return each.parent?.loose ? classLabel(each.cls) : '';
    },
    icon: (node) => classIcon(node.cls),
    onPick: pick,
    onCheck: (node, on) => show(leaves(node), on),
    onMenu(node, at) {
      // Serves the isolate entry, where a storey leaves out rooms that are not drawn; show, hide
      // and zoom take all the leaves.
      const keys = node.kind === 'element' ? [node.key as number] : pickable(node);
      const hidden = checkState(node, ST.viewer.vis) === 'off';
      menu(at, nodeName(node), [
        { label: t('tree.select'), icon: 'pointer', action: () => pick(node, false) },
        { label: t('tree.zoom'), icon: 'zoom-in-area', action: () => ST.viewer.frameKeys(leaves(node)) },
        { label: t(hidden ? 'tree.show' : 'tree.hide'), icon: hidden ? 'eye' : 'eye-off', line: true, action: () => show(leaves(node), hidden) },
        { label: t('tree.only'), icon: 'eye-check', action: () => (ST.viewer.vis.isolate(node.kind === 'element' ? leaves(node) : keys), visible()) },
      ]);
    },
  });

  /// What a node stands for. Of a storey, rooms are a part only while they are drawn; by their own rows they are always
  /// picked.
  const pickable = (node: TreeNode) => {
    if (node.kind === 'element') return [node.key as number];
    // Stands before the filter below, so that a room or a group of rooms can be picked while
    // spaces are off. The group made in `arranged` has text for a key, hence the keys of its
    // children.
    if (isRoom(node)) return node.kind === 'group' ? node.kids.map(({ key }) => key as number) : [node.key as number];
    return leaves(node).filter((key) => ST.viewer.spacesOn || ST.tree?.byKey.get(key)?.kind !== 'spatial');
  };

  // With `add` a node toggles as a whole: with 1 and 2 selected, a node of 2 and 3 gives 1, 2, 3,
  // and the same pick again leaves 1. Without `add` it replaces the selection. It has to stay a
  // hoisted function, because `onPick` above reads it before this line is reached.
  function pick(node: TreeNode, add: boolean): void {
    const keys = pickable(node);
    const name = nodeName(node);
    if (!keys.length) return app.status(t('tree.nothing', { name }));
    const picked = new Set(add ? ST.viewer.selection : []);
    const all = add && keys.every((key) => picked.has(key));
    for (const key of keys) {
      if (all) picked.delete(key);
      else picked.add(key);
    }
    // The `selection` handler below reads this flag, so it covers what runs inside `app.select`
    // itself; a listener called after a pause would find it false again.
    byTree = true;
    app.select(picked);
    byTree = false;
    if (node.kind !== 'element' && !add) app.status(t('tree.picked', { n: keys.length, name }));
  }
  let byTree = false; // what was picked here is in sight already

  // Each call takes a new number and gives up after a pause if a later call has raised it, so a
  // slow build cannot replace the tree of a model chosen since. A call without a model raises it
  // too and so ends a build under way.
  const fillTree = async (keep = false) => {
    const entry = app.cur();
    const token = ++filling;
    empty.hidden = !!entry;
    if (!entry) {
      ST.tree = null;
      return view.setTree({ byKey: new Map() }, ST.viewer.vis);
    }
    const { tree: structure } = await entry.ifc.spatial();
    if (token !== filling) return;
    const { schema } = entry.ifc.api.file(entry.ifc.mid);
    // IFC4 placed IfcSpatialElement above IfcSpatialStructureElement, which takes in spatial zones
    // as well; IFC2X3 has just the lower one. The project is neither in the schema, so the next
    // line tests it by name.
    const above = schema.has('IFCSPATIALELEMENT') ? 'IFCSPATIALELEMENT' : 'IFCSPATIALSTRUCTUREELEMENT';
    const isSpatial = (cls: string) => /^IFC(PROJECT|CONTEXT)/i.test(cls) || schema.isA(cls.toUpperCase(), above);
    const tree = await buildTreeInSlices(nextTurn, entry.model, structure, isSpatial);
    if (token !== filling) return;
    ST.tree = arranged(tree, entry);
    await nextTurn();
    if (token !== filling) return;
    view.setTree(ST.tree, ST.viewer.vis, keep);
    ul.setAttribute('aria-description', describe(ST.tree));
    if (ST.viewer.selection.size) view.reveal(ST.viewer.selection);
  };
  let filling = 0;

  /// The model in a sentence, for those who hear it.
  const describe = ({ root, byKey }: ModelTree): string => {
    // With 15 storeys the number says 15 and the list stops at the twelfth. They come in the order
    // of `byKey`, which the sorting in `arranged` does not touch.
    const storeys = [...byKey.values()].filter((node) => node.kind === 'spatial' && /STOREY$/i.test(node.cls));
    return root ? t('access.model', { name: nodeName(root), n: root.size, storeys: storeys.length, list: storeys.slice(0, 12).map(nodeName).join(', ') }) : t('access.empty');
  };

  // ---- storeys and classes

  const check = (on: boolean, label: string, count: string, change: (on: boolean) => void) => {
    const box = h('input', { type: 'checkbox', checked: on, onchange: () => change(box.checked) });
    return h('label', { class: 'item' }, box, h('span', { title: label }, label), h('em', null, count));
  };
  // A key met in several batches counts once: 7, 7, 9 becomes 7, 9. Batches of rooms are passed
  // over, so a storey's box leaves its rooms as they are.
  const storeyKeys = (entry: ModelEntry) => {
    const found = new Map<number, number[]>();
    for (const batch of entry.model.batches) {
      if (batch.space) continue;
      const keys = found.get(batch.storey) ?? [];
      for (const key of batch.elems.ids) keys.push(key);
      found.set(batch.storey, keys);
    }
    return new Map([...found].map(([storey, keys]) => [storey, [...new Set(keys)]]));
  };
  const fillStoreys = () => {
    const entry = app.cur();
    const keys = entry ? storeyKeys(entry) : new Map<number, number[]>();
    // Storeys with nothing drawn get no row. `filter` and `map` make a new array, so the `reverse`
    // below leaves `model.storeys` in the order that `arranged` relies on.
    const rows = (entry?.model.storeys ?? []).filter(({ id }) => keys.get(id)?.length).map(({ id, name }) => ({ id, name }));
    // Added last and then reversed, so this row stands at the top.
    if (keys.get(OTHER)?.length) rows.push({ id: OTHER, name: t('storey.none') });
    storeys.hidden = !rows.length;
    const { hidden } = ST.viewer.vis;
    // The first child is the summary; it is passed in again because `replaceChildren` drops
    // whatever it is not given.
    storeys.replaceChildren(
      storeys.firstElementChild!,
      ...rows.reverse().map(({ id, name }) => {
        const all = keys.get(id)!;
        // The box is clear once all keys are hidden. With 3 of 10 hidden it is ticked, and a click
        // hides the other 7.
        return check(!all.every((key) => hidden.has(key)), name, String(all.length), (on) => show(all, on));
      }),
    );
  };
  const fillClasses = () => {
    const entry = app.cur();
    const welds = entry?.model.welds?.drawn ?? [];
    // classes that only differ in how they are stored are one row
    const groups = new Map<string, { label: string; icon: string; classes: Set<string>; count: number }>();
    for (const { name, count } of entry?.model.types ?? []) {
      const label = classLabel(name, 2);
      const group = groups.get(label) ?? { label, icon: classIcon(name), classes: new Set(), count: 0 };
      groups.set(label, group);
      group.classes.add(name);
      // Drawn welds have a row of their own and are taken out here: 10 fasteners with 4 welds
      // count 6. At 0 the row falls away below.
      group.count += name === 'IfcFastener' ? count - welds.length : count;
    }
    // Sorted before it is cut, so what falls beyond the limit are the classes with the fewest
    // elements.
    const rows = [...groups.values()].filter(({ count }) => count > 0).sort((a, b) => b.count - a.count).slice(0, MOST_CLASSES);
    const weldKeys = welds.map((id) => entry!.model.keyBase + id);
    const pickAll = (names: ReadonlySet<string>) => app.select([...entry!.model.classOf].flatMap(([id, cls]) => (names.has(cls) ? [entry!.model.keyBase + id] : [])));
    classes.hidden = !rows.length && !welds.length;
    // Reads `storeys.hidden`, so `fillStoreys` has to run before this method; otherwise the empty
    // notice would go by the rows of the fill before.
    nothing.hidden = !classes.hidden || !storeys.hidden;
    classes.replaceChildren(
      classes.firstElementChild!,
      ...(welds.length ? [check(!weldKeys.every((key) => ST.viewer.vis.hidden.has(key)), t('weld.classrow'), String(welds.length), (on) => show(weldKeys, on))] : []),
      ...rows.map((row) =>
        h('button', { type: 'button', class: 'item', onclick: () => pickAll(row.classes) }, icon(row.icon), h('span', { title: [...row.classes].join(', ') }, row.label), h('em', null, String(row.count))),
      ),
    );
  };

  // ---- the open models

  const fillModels = () => {
    modelList.hidden = app.models.length < 2;
    modelList.replaceChildren(
      ...app.models.map((entry) => {
        const shown = entry.visible !== false;
        const active = entry === app.cur();
        const tool = (name: string, label: string, run: () => unknown) =>
          h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name, 'small'));
        return h(
          'div',
          { class: shown ? 'item' : 'item dim', 'aria-current': active ? 'true' : null },
          h(
            'button',
            { type: 'button', class: 'name', disabled: !!entry.link, 'data-tip': t(entry.link ? 'models.link' : active ? 'models.active' : 'models.activate'), onclick: () => federation.setActive(entry) },
            icon(entry.link ? 'link' : 'building'),
            h('span', null, entry.name),
            unsaved(entry) && h('i', { class: 'unsaved', role: 'img', 'aria-label': t('ws.unsaved'), 'data-tip': t('ws.unsaved') }),
          ),
          tool(shown ? 'eye' : 'eye-off', t(shown ? 'models.hide' : 'models.show', { file: entry.name }), () => federation.setVisible(entry, !shown)),
          tool('x', t('models.remove', { file: entry.name }), () => void app.guard(() => federation.removeModel(entry))),
        );
      }),
    );
  };

  const sync = soon(() => {
    view.sync();
    fillStoreys();
    fillClasses();
  });
  app.on('visibility', sync);
  app.on('selection', ({ keys }) => {
    if (byTree) {
      view.picked = new Set(keys);
      view.sync();
    } else view.reveal(keys);
  });
  app.on('active', async (entry) => {
    fillModels();
    // Storeys come first for the sake of the empty notice. Each fill asks for the current model
    // itself, so after a pause it shows the one active then, which need not be `entry`.
    for (const fill of [fillStoreys, fillClasses]) {
      if (entry) await nextTurn();
      fill();
    }
    await fillTree();
  });
  app.on('models', fillModels);
  app.on('edit', fillModels);
  fillStoreys();
  fillClasses();
  const refill = soon(() => {
    fillStoreys();
    fillClasses();
    void fillTree(true);
  });
  // Changes to what is drawn, gone, moved or to the storeys can alter structure and counts, so
  // everything is read again. Otherwise just the rows of the changed lines are redone: a change
  // with two children gives three ids, no change gives none.
  app.on('edit', ({ entry, change, touched }) => {
    if (touched.drawn.size || touched.gone.size || touched.moved.size || touched.storeys) return refill();
    for (const { id } of change ? [change, ...(change.children ?? [])] : []) {
      const node = id === null || id === undefined ? undefined : ST.tree?.byKey.get(entry.model.keyBase + id);
      if (node) view.rerow(node);
    }
  });
  return { element, lists, fillTree };
}

const MOST_CLASSES = 30;

/**
 * Matches the whole name, so IfcSpaceHeater is no room. A group of rooms matches too, which
 * `pickable` relies on.
 */
const isRoom = ({ cls }: TreeNode): boolean => /^IfcSpace$/i.test(cls);

/// Puts the tree in the order in which people look for things: the top storey first, and a storey's rooms
/// together like its other elements.
function arranged(tree: ModelTree, { model, ifc }: ModelEntry): ModelTree {
  for (const node of tree.byKey.values()) if (node.kind === 'spatial') node.cls = ifc.className(node.id!);
  // The place in `model.storeys` serves as height: 0, 1, 2 is sorted to 2, 1, 0, and children that
  // are no storeys get -1 and go last.
  const height = new Map(model.storeys.map(({ id }, at) => [id, at]));
  // Loops over a copy, because groups are removed from `byKey` and added to it on the way.
  for (const node of [...tree.byKey.values()]) {
    if (node.kind === 'group') continue;
    if (node.kids.some((kid) => height.has(kid.id ?? -1))) {
      node.kids.sort((a, b) => (height.get(b.id ?? -1) ?? -1) - (height.get(a.id ?? -1) ?? -1));
    }
    // classes that only differ in how they are stored read as one
    const groups = new Map<string, TreeNode>();
    for (const kid of node.kids.filter((each) => each.kind === 'group')) {
      const label = classLabel(kid.cls, 2);
      const same = groups.get(label);
      if (!same) groups.set(label, kid);
      else {
        // Parent links, children, size and `byKey` have to change together: groups of size 5 and 3
        // become one of 8, and the removed key no longer finds a node.
        for (const each of kid.kids) each.parent = same;
        same.kids.push(...kid.kids);
        same.size += kid.size;
        node.kids.splice(node.kids.indexOf(kid), 1);
        tree.byKey.delete(kid.key);
      }
    }
    const rooms = node.kids.filter((kid) => kid.kind === 'spatial' && isRoom(kid));
    if (!rooms.length) continue;
    // The key is made from the parent's, so it comes out the same after a rebuild as long as the
    // parent keeps its own.
    const group: TreeNode = { kind: 'group', key: `${node.key}/rooms`, cls: 'IfcSpace', kids: rooms, parent: node, geo: false, size: rooms.reduce((sum, room) => sum + room.size, 0) };
    for (const room of rooms) room.parent = group;
    node.kids = [...node.kids.filter((kid) => !rooms.includes(kid)), group];
    tree.byKey.set(group.key, group);
  }
  return tree;
}
