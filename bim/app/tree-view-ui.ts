/// The model tree as a list that can be walked with the keys. Only opened branches have rows, and a long
/// branch shows a page of them at a time. What the rows say and what a pick does is the application's.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { checkState, type ModelTree, pathTo, shown, type Shown, type TreeNode } from '../model/tree';

export type TreeKey = TreeNode['key'];

export interface TreeViewOptions {
  label(what: 'name' | 'sub' | 'check', node: TreeNode): string;
  label(what: 'more', page: { n: number; total: number }): string;
  icon(node: TreeNode): string;
  onPick(node: TreeNode, add: boolean): unknown;
  /// Shows or hides what a node holds. The view is brought in step by the caller.
  onCheck(node: TreeNode, on: boolean): unknown;
  onMenu?(node: TreeNode, at: { x: number; y: number }): unknown;
}

interface Row {
  li: HTMLLIElement;
  name: HTMLElement; // the row itself, which takes the focus
  box: HTMLElement;
  node: TreeNode;
}

/// A long name keeps its end in sight: that is where names of one kind differ.
function nameText(text: string): HTMLElement {
  if (text.length <= 18) return h('span', { title: text }, text);
  // "Family:Type:Number", as one program names everything: the family is what the branch says already
  const start = /^[^:]+:(?=.+:\d+$)/.exec(text)?.[0].length ?? 0;
  const end = Math.max(text.length - 9, text.lastIndexOf(':'));
  return h('span', { class: 'long', title: text }, h('span', null, text.slice(start, end)), h('span', null, text.slice(end)));
}

const PAGE = 100;
const [eye, eyeOff, eyeDotted] = iconNames('eye', 'eye-off', 'eye-dotted');
const EYES = { on: eye, off: eyeOff, mixed: eyeDotted };
const CHECKED = { on: 'true', off: 'false', mixed: 'mixed' };

export class TreeView {
  tree: ModelTree = { byKey: new Map() };
  vis: Shown | null = null;
  readonly open = new Set<TreeKey>();
  readonly pages = new Map<TreeKey, number>();
  picked: ReadonlySet<TreeKey> = new Set();
  readonly rows = new Map<TreeKey, Row>();

  constructor(
    readonly ul: HTMLUListElement,
    readonly o: TreeViewOptions,
  ) {
    ul.setAttribute('role', 'tree');
    ul.addEventListener('keydown', (event) => this.key(event));
  }

  /// Shows a new tree. With `keep`, the same model after an edit, what the person opened stays open.
  setTree(tree: ModelTree, vis: Shown, keep = false): void {
    this.tree = tree;
    this.vis = vis;
    if (!keep) {
      this.open.clear();
      this.pages.clear();
      this.picked = new Set();
      for (let node = tree.root; node; ) {
        this.open.add(node.key);
        const spatial: TreeNode[] = node.kids.filter((kid) => kid.kind === 'spatial');
        node = spatial.length === 1 ? spatial[0] : undefined;
      }
    }
    this.draw();
  }

  /// Brings boxes, dimmed rows and marks of what is on screen up to date.
  sync(): void {
    const { vis } = this;
    if (!vis) return;
    for (const { name, box, node } of this.rows.values()) {
      const state = checkState(node, vis);
      if (box.dataset.state !== state) {
        box.dataset.state = state;
        box.setAttribute('aria-checked', CHECKED[state]);
        box.replaceChildren(icon(EYES[state], 'small'));
      }
      name.classList.toggle('dim', node.kind === 'element' && node.geo ? !shown(vis, node.key as number) : state === 'off');
      name.setAttribute('aria-selected', String(this.picked.has(node.key)));
    }
  }

  /// Marks the keys as picked and brings the first of them into sight.
  reveal(keys: Iterable<TreeKey>): void {
    this.picked = new Set(keys);
    const [first] = this.picked;
    const path = first === undefined ? [] : pathTo(this.tree, first);
    let grown = false;
    path.slice(0, -1).forEach((node, depth) => {
      if (!this.open.has(node.key)) {
        this.open.add(node.key);
        grown = true;
      }
      const place = node.kids.indexOf(path[depth + 1]);
      if (place < this.shownOf(node)) return;
      this.pages.set(node.key, Math.ceil((place + 1) / PAGE) * PAGE);
      grown = true;
    });
    if (grown) this.draw();
    else this.sync();
    if (first !== undefined) this.rows.get(first)?.name.scrollIntoView({ block: 'nearest' });
  }

  /// Draws one row again with all below it, and gives the focus back when it was there.
  rerow(node: TreeNode): void {
    const old = this.rows.get(node.key);
    if (!old) return;
    const focused = old.li.contains(document.activeElement);
    this.forget(node);
    const depth = Number(old.name.getAttribute('aria-level')) - 1;
    old.li.replaceWith(this.row(node, depth));
    this.sync();
    this.settle();
    if (focused) this.focus(node);
  }

  private draw(): void {
    const focused = [...this.rows.values()].find((row) => row.name === document.activeElement)?.node.key;
    this.rows.clear();
    this.ul.replaceChildren(...[this.tree.root, this.tree.loose].flatMap((node) => (node ? [this.row(node, 0)] : [])));
    this.sync();
    this.settle();
    if (focused !== undefined) this.rows.get(focused)?.name.focus({ preventScroll: true });
  }

  private shownOf(node: TreeNode): number {
    return this.pages.get(node.key) ?? PAGE;
  }

  private row(node: TreeNode, depth: number): HTMLLIElement {
    const open = this.open.has(node.key);
    const label = this.o.label('check', node);
    const box = h('button', { type: 'button', class: 'icon-button small eye', role: 'checkbox', tabIndex: -1, 'aria-label': label, 'data-tip': label });
    box.onclick = (event) => {
      event.stopPropagation();
      this.check(node);
    };
    const sub = this.o.label('sub', node);
    const text = this.o.label('name', node);
    const name = h(
      'div',
      { class: 'item', role: 'treeitem', tabIndex: -1, style: `--depth: ${depth}`, 'aria-level': depth + 1, 'aria-expanded': node.kids.length ? open : null },
      h('i', { class: 'fold' }, node.kids.length > 0 && icon('chevron-right')),
      icon(this.o.icon(node)),
      nameText(text),
      sub && h('em', null, sub),
      box,
    );
    name.onclick = (event) => {
      name.focus({ preventScroll: true });
      if ((event.target as Element).closest('.fold') && node.kids.length) this.toggle(node);
      else this.o.onPick(node, event.ctrlKey || event.metaKey);
    };
    name.ondblclick = (event) => {
      if (node.kids.length && !(event.target as Element).closest('.fold, .eye')) this.toggle(node);
    };
    name.oncontextmenu = (event) => {
      if (!this.o.onMenu) return;
      event.preventDefault();
      this.o.onMenu(node, { x: event.clientX, y: event.clientY });
    };
    const li = h('li', { role: 'none' }, name);
    this.rows.set(node.key, { li, name, box, node });
    if (open && node.kids.length) li.append(this.branch(node, depth + 1));
    return li;
  }

  private branch(node: TreeNode, depth: number): HTMLElement {
    const count = this.shownOf(node);
    const left = node.kids.length - count;
    const more = () => {
      this.pages.set(node.key, count + PAGE);
      this.rerow(node);
    };
    return h(
      'ul',
      { role: 'group' },
      node.kids.slice(0, count).map((kid) => this.row(kid, depth)),
      left > 0 &&
        h(
          'li',
          { role: 'none', style: `--depth: ${depth}`, class: 'more' },
          h('button', { type: 'button', class: 'button small quiet', onclick: more }, this.o.label('more', { n: Math.min(PAGE, left), total: node.kids.length })),
        ),
    );
  }

  /// Drops the rows of a branch that leaves the screen.
  private forget(node: TreeNode): void {
    const gone = this.rows.get(node.key)?.li;
    for (const [key, { li }] of this.rows) if (gone?.contains(li)) this.rows.delete(key);
  }

  private toggle(node: TreeNode): void {
    if (!this.open.delete(node.key)) this.open.add(node.key);
    this.rerow(node);
  }

  private check(node: TreeNode): void {
    this.o.onCheck(node, this.vis !== null && checkState(node, this.vis) === 'off');
    this.sync();
  }

  /// One row of the tree takes the Tab key.
  private settle(): void {
    const all = [...this.rows.values()].map(({ name }) => name);
    if (all.some((name) => name.tabIndex === 0)) return;
    const first = all.find((name) => name.getAttribute('aria-selected') === 'true') ?? all[0];
    if (first) first.tabIndex = 0;
  }

  private focus(node: TreeNode | undefined): void {
    const name = node && this.rows.get(node.key)?.name;
    if (!name) return;
    for (const row of this.rows.values()) row.name.tabIndex = -1;
    name.tabIndex = 0;
    name.focus();
  }

  private key(event: KeyboardEvent): void {
    const names = [...this.ul.querySelectorAll<HTMLElement>('[role="treeitem"]')];
    const at = names.indexOf(event.target as HTMLElement);
    const node = [...this.rows.values()].find(({ name }) => name === names[at])?.node;
    if (!node || event.altKey || event.shiftKey) return;
    const nodeOf = (name: HTMLElement | undefined) => [...this.rows.values()].find((row) => row.name === name)?.node;
    const open = this.open.has(node.key) && node.kids.length > 0;
    const act: Record<string, () => void> = {
      ArrowDown: () => this.focus(nodeOf(names[at + 1])),
      ArrowUp: () => this.focus(nodeOf(names[at - 1])),
      ArrowRight: () => (!open && node.kids.length ? this.toggle(node) : this.focus(nodeOf(names[at + 1]))),
      ArrowLeft: () => (open ? this.toggle(node) : this.focus(node.parent)),
      ' ': () => this.check(node),
      Enter: () => void this.o.onPick(node, event.ctrlKey || event.metaKey),
    };
    if (!Object.hasOwn(act, event.key)) return;
    event.preventDefault();
    event.stopPropagation();
    act[event.key]();
  }
}
