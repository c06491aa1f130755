/// Which things lie near a place: a coarse grid that is kept up as they come, go and move.

import type { Box } from '../../../base/plane';

const CELL = 6000; // mm
/**
 * A box of 8 by 8 cells still fits; one of 8 by 9 goes to `large`.
 */
const MOST = 64; // cells; larger things are asked every time

export class Places<K> {
  private readonly boxes = new Map<K, Box>();
  private readonly cells = new Map<number, Set<K>>();
  private readonly large = new Set<K>();

  set(key: K, box: Box): void {
    // The old box must leave its cells first, or a moved key would stay listed there for good.
    this.delete(key);
    this.boxes.set(key, box);
    const cells = cellsOf(box);
    if (!cells) return void this.large.add(key);
    for (const cell of cells) {
      const there = this.cells.get(cell);
      if (there) there.add(key);
      else this.cells.set(cell, new Set([key]));
    }
  }

  delete(key: K): void {
    const box = this.boxes.get(key);
    if (!box) return;
    this.boxes.delete(key);
    // The cells are worked out again from the stored box, so a box must not be changed after
    // `set`.
    const cells = cellsOf(box);
    if (!cells) return void this.large.delete(key);
    for (const cell of cells) {
      const there = this.cells.get(cell);
      there?.delete(key);
      if (!there?.size) this.cells.delete(cell);
    }
  }

  clear(): void {
    this.boxes.clear();
    this.cells.clear();
    this.large.clear();
  }

  /// Everything whose box touches one of the given ones.
  near(areas: readonly Box[]): Set<K> {
    const found = new Set<K>();
    for (const area of areas) {
      const cells = cellsOf(area);
      // A search area over too many cells goes through all boxes instead.
      const tried = cells ? [this.large, ...[...cells].flatMap((cell) => this.cells.get(cell) ?? [])] : [this.boxes.keys()];
      for (const keys of tried) for (const key of keys) if (!found.has(key) && touch(this.boxes.get(key)!, area)) found.add(key);
    }
    return found;
  }
}

function cellsOf({ x0, y0, x1, y1 }: Box): Set<number> | null {
  const [i0, j0, i1, j1] = [x0, y0, x1, y1].map((value) => Math.floor(value / CELL));
  // Written as a negation so that NaN also gives null, as does an empty box with infinite bounds.
  if (!((i1 - i0 + 1) * (j1 - j0 + 1) <= MOST)) return null;
  const cells = new Set<number>();
  // The shift keeps negative indices apart from positive ones: unique and exact while both lie
  // from -2 ** 25 to 2 ** 25 - 1.
  for (let i = i0; i <= i1; i++) for (let j = j0; j <= j1; j++) cells.add((i + 2 ** 25) * 2 ** 26 + j + 2 ** 25);
  return cells;
}

const touch = (a: Box, b: Box) => a.x0 <= b.x1 && b.x0 <= a.x1 && a.y0 <= b.y1 && b.y0 <= a.y1;
