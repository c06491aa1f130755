/// A list with branches that is walked with the keys: arrows move and fold, Enter opens, F2 renames, Delete deletes. It is
/// drawn anew when its nodes change and keeps what the person opened, and where the focus is.

import { icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { BrowserNode } from './nodes';

/**
 * Draws nested nodes as rows and turns clicks, keys and drags on them into calls of the actions
 * that the caller supplies. The node list, the set of open ids and the current key are the state
 * from which draw builds all rows anew, so folding shows only after a draw. The same pass fills
 * the rows map from top to bottom, with unfolded branches only, and focus, key handling and the
 * lookup from an element to its node rest on it. Node ids must therefore be unique in the tree.
 */
export interface TreeActions {
  open(node: BrowserNode): unknown;
  menu(node: BrowserNode, at: { x: number; y: number } | Element): unknown;
  rename?(node: BrowserNode): unknown;
  remove?(node: BrowserNode): unknown;
  /**
   * A name and value set on the row's element, or null for none.
   */
  attribute(node: BrowserNode): [string, string] | null;
  /// Whether a dragged node can be dropped there, and the drop itself.
  drop?(dragged: BrowserNode, on: BrowserNode, before: boolean): unknown;
  dragged?(node: BrowserNode): boolean;
  more: string; // words of the row's menu button
}

export interface Tree {
  element: HTMLUListElement;
  set(nodes: readonly BrowserNode[], current: string | null): void;
  /// Marks the row of a view and unfolds what holds it.
  mark(current: string | null): void;
  /**
   * The live set of unfolded ids, not a copy: what is added from outside shows at the next draw.
   */
  readonly open: Set<string>;
  focus(id: string): void;
  /**
   * Gives null for a node inside a folded branch, since such a node has no row.
   */
  row(id: string): HTMLElement | null;
}

export function createTree(label: string, actions: TreeActions): Tree {
  const element = h('ul', { class: 'tree', role: 'tree', 'aria-label': label, 'data-pb-tree': '' });
  const open = new Set<string>();
  const rows = new Map<string, { node: BrowserNode; row: HTMLElement }>();
  let nodes: readonly BrowserNode[] = [];
  let current: string | null = null;
  let held: BrowserNode | null = null; // being dragged

  const row = (id: string) => rows.get(id)?.row ?? null;
  const nodeOf = (target: EventTarget | null) => {
    const found = (target as Element | null)?.closest?.('[role="treeitem"]');
    return [...rows.values()].find((each) => each.row === found)?.node ?? null;
  };
  // Keeps one row in the tab order, so that Tab enters the tree once and the arrows do the rest.
  // An unknown or undefined id does nothing, which lets the arrow keys run past either end.
  const focus = (id: string) => {
    const found = row(id);
    if (!found) return;
    for (const each of rows.values()) each.row.tabIndex = -1;
    found.tabIndex = 0;
    found.focus({ preventScroll: true });
    found.scrollIntoView({ block: 'nearest' });
  };
  const toggle = (node: BrowserNode) => {
    // Set.delete returns false when the id was not there, so this one line both folds and unfolds.
    if (!open.delete(node.id)) open.add(node.id);
    draw();
    focus(node.id);
  };

  const make = (node: BrowserNode, depth: number): HTMLElement => {
    const unfolded = open.has(node.id);
    const attribute = actions.attribute(node);
    const menu = h('button', { type: 'button', class: 'icon-button small row-menu', tabIndex: -1, 'aria-label': actions.more, 'aria-haspopup': 'menu' }, icon('dots', 'small'));
    menu.onclick = (event) => {
      // Otherwise the click would go on to the row and open or fold it as well.
      event.stopPropagation();
      actions.menu(node, menu);
    };
    const item = h(
      'div',
      {
        class: 'item',
        role: 'treeitem',
        tabIndex: -1,
        style: `--depth: ${depth}`,
        'aria-level': depth + 1,
        'aria-expanded': node.kids.length ? unfolded : null,
        draggable: actions.dragged?.(node) ?? false,
      },
      h('i', { class: 'fold' }, node.kids.length > 0 && icon('chevron-right')),
      icon(node.icon),
      h('span', { title: node.label }, node.label),
      (node.note ?? node.count) !== undefined && h('em', null, String(node.note ?? node.count)),
      (node.key || node.folder || node.sheet) && menu,
    );
    if (attribute) item.setAttribute(...attribute);
    item.onclick = (event) => {
      // While the row holds an input, clicks in it must not open the node or move the focus away.
      if (item.querySelector('input')) return;
      // The arrow folds, and so does the whole row of a node that has neither key nor sheet.
      // Without kids there is nothing to fold, and the click goes on to open.
      const folds = (event.target as Element).closest('.fold') || !(node.key || node.sheet);
      if (folds && node.kids.length) return toggle(node);
      focus(node.id);
      actions.open(node);
    };
    item.oncontextmenu = (event) => {
      event.preventDefault();
      focus(node.id);
      actions.menu(node, { x: event.clientX, y: event.clientY });
    };
    // Set before the kids are made, so that the map's order is the order on screen, a parent ahead
    // of its kids.
    rows.set(node.id, { node, row: item });
    return h('li', { role: 'none' }, item, unfolded && node.kids.length > 0 && h('ul', { role: 'group' }, node.kids.map((kid) => make(kid, depth + 1))));
  };
  const mark = (key: string | null) => {
    current = key;
    for (const { node, row: item } of rows.values()) item.setAttribute('aria-current', String(node.key !== undefined && node.key === key));
  };
  const draw = () => {
    // Has to be read before the rows are replaced, because removing the focused element loses the
    // focus.
    const focused = [...rows].find(([, each]) => each.row === document.activeElement)?.[0];
    rows.clear();
    element.replaceChildren(...nodes.map((node) => make(node, 0)));
    mark(current);
    const first = rows.values().next().value;
    if (focused && rows.has(focused)) focus(focused);
    else if (first) first.row.tabIndex = 0;
  };

  const reveal = (key: string | null) => {
    const path = (list: readonly BrowserNode[]): BrowserNode[] | null => {
      for (const node of list) {
        if (node.key !== undefined && node.key === key) return [node];
        const below = path(node.kids);
        if (below) return [node, ...below];
      }
      return null;
    };
    // The path ends in the node itself, which stays as it is: for a path a, b, c only a and b are
    // unfolded. If the key stands in several places, only the first one is unfolded, though mark
    // flags each visible row with it.
    const folded = (path(nodes) ?? []).slice(0, -1).filter(({ id }) => !open.has(id));
    for (const { id } of folded) open.add(id);
    if (folded.length) draw();
    mark(key);
    [...rows.values()].find(({ node }) => node.key === key)?.row.scrollIntoView({ block: 'nearest' });
  };

  element.onkeydown = (event) => {
    const node = nodeOf(event.target);
    if (!node || event.altKey || event.ctrlKey || event.metaKey || (event.target as Element).matches('input')) return;
    const all = [...rows.keys()];
    const at = all.indexOf(node.id);
    const opened = open.has(node.id) && node.kids.length > 0;
    // A row's kids sit in a list right after it, so the element before the enclosing list is the
    // parent's row.
    const parent = row(node.id)?.closest('ul')?.previousElementSibling;
    const acts: Record<string, () => unknown> = {
      ArrowDown: () => focus(all[at + 1]),
      ArrowUp: () => focus(all[at - 1]),
      Home: () => focus(all[0]),
      End: () => focus(all[all.length - 1]),
      // On an open branch the next row is its first kid, so a second press steps inside.
      ArrowRight: () => (!opened && node.kids.length ? toggle(node) : focus(all[at + 1])),
      ArrowLeft: () => (opened ? toggle(node) : parent && focus(nodeOf(parent)?.id ?? '')),
      Enter: () => (node.key || node.sheet ? actions.open(node) : toggle(node)),
      ' ': () => (node.key || node.sheet ? actions.open(node) : toggle(node)),
      F2: () => actions.rename?.(node),
      Delete: () => actions.remove?.(node),
      ContextMenu: () => actions.menu(node, row(node.id)!),
    };
    // Other keys are left to the page, with their default action.
    if (!Object.hasOwn(acts, event.key)) return;
    event.preventDefault();
    event.stopPropagation();
    acts[event.key]();
  };

  const clear = () => element.querySelectorAll('.drop-on, .drop-before').forEach((each) => each.classList.remove('drop-on', 'drop-before'));
  /// Over the upper third of a view's row something goes before it, else onto it.
  const before = (event: DragEvent, node: BrowserNode) => {
    const box = row(node.id)!.getBoundingClientRect();
    return !!node.key || event.clientY < box.top + box.height / 4;
  };
  element.ondragstart = (event) => {
    held = nodeOf(event.target);
    event.dataTransfer?.setData('text/plain', held?.label ?? '');
  };
  element.ondragover = (event) => {
    const node = nodeOf(event.target);
    clear();
    // Without preventDefault the browser refuses the drop, so returning here is what rules out a
    // target, such as the dragged row itself.
    if (!held || !node || node === held || !(node.folder || node.key || node.id === 'unfiled')) return;
    event.preventDefault();
    row(node.id)!.classList.add(before(event, node) ? 'drop-before' : 'drop-on');
  };
  element.ondragleave = clear;
  element.ondragend = () => {
    held = null;
    clear();
  };
  element.ondrop = (event) => {
    const node = nodeOf(event.target);
    const what = held;
    clear();
    if (!what || !node || node === what) return;
    event.preventDefault();
    actions.drop?.(what, node, before(event, node));
  };

  return {
    element,
    open,
    set(next, key) {
      // what has just come is shown; another list begins folded
      const known = new Set(flat(nodes).map(({ id }) => id));
      // Only when every top node was there before does this count as the same list. If a held b
      // and now holds b and c, a is unfolded to show c. On the first call nothing is known, so
      // nothing unfolds.
      if (next.length && next.every(({ id }) => known.has(id))) for (const { id, kids } of flat(next)) if (kids.some((kid) => !known.has(kid.id))) open.add(id);
      nodes = next;
      current = key;
      draw();
    },
    mark: reveal,
    focus,
    row,
  };
}

const flat = (nodes: readonly BrowserNode[]): BrowserNode[] => nodes.flatMap((node) => [node, ...flat(node.kids)]);
