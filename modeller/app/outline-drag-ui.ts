/// Dragging the rows of the outline: onto the middle of a row goes into it, onto its border before or after it.

export interface OutlineRow {
  path: number[]; // of the group that it stands in
  id: number;
  group: boolean; // others can go into it
  folder?: string; // a row of a folder, which only takes
}

export type Where = 'before' | 'after' | 'into';

const BORDER = 0.3; // of a row's height

export function dragRows(list: HTMLElement, rows: ReadonlyMap<Element, OutlineRow>, { drop }: { drop(held: OutlineRow, onto: OutlineRow, where: Where): void }): void {
  let held: OutlineRow | null = null;
  const rowAt = (event: DragEvent) => {
    const element = (event.target as Element | null)?.closest?.('.item');
    const row = element && rows.get(element);
    if (!element || !row || !held || row === held) return null;
    const box = element.getBoundingClientRect();
    const at = (event.clientY - box.top) / box.height;
    const where: Where = row.folder !== undefined ? 'into' : at < BORDER ? 'before' : at > 1 - BORDER || !row.group ? 'after' : 'into';
    return { element, row, where };
  };
  const clear = () => {
    for (const each of list.querySelectorAll('.drop-before, .drop-after, .drop-into')) each.classList.remove('drop-before', 'drop-after', 'drop-into');
  };
  list.ondragstart = (event) => {
    const row = rows.get(event.target as Element);
    held = row && row.folder === undefined ? row : null;
    event.dataTransfer?.setData('text/plain', (event.target as Element).textContent ?? '');
  };
  list.ondragover = (event) => {
    clear();
    const found = rowAt(event);
    if (!found) return;
    event.preventDefault();
    found.element.classList.add(`drop-${found.where}`);
  };
  list.ondragleave = clear;
  list.ondragend = () => {
    held = null;
    clear();
  };
  list.ondrop = (event) => {
    const found = rowAt(event);
    clear();
    if (!found || !held) return;
    event.preventDefault();
    const what = held;
    held = null;
    drop(what, found.row, found.where);
  };
}
