/// Finds boxes near each other without comparing all with all: a box is entered in every cell that it touches.

import type { Box } from './plane';

const SPAN = 2 ** 25; // cells each way from the origin

export class Grid {
  readonly boxes: Box[] = [];
  private readonly cells = new Map<number, number[]>();

  constructor(private readonly cell: number) {}

  static of(boxes: readonly Box[], cell: number): Grid {
    const grid = new Grid(cell);
    for (const box of boxes) grid.add(box);
    return grid;
  }

  /// Enters a box and gives its serial number, counted from 0.
  add(box: Box): number {
    const n = this.boxes.push(box) - 1;
    const [left, low, right, high] = this.cellsOf(box);
    for (let column = left; column <= right; column++) {
      for (let row = low; row <= high; row++) {
        const list = this.cells.get(keyOf(column, row));
        if (list) list.push(n);
        else this.cells.set(keyOf(column, row), [n]);
      }
    }
    return n;
  }

  /// Every pair that shares a cell, each once: where several cells are shared, the lowest one reports it.
  pairs(visit: (n: number, m: number) => void): void {
    for (const [key, list] of this.cells) {
      for (let i = 1; i < list.length; i++) {
        for (let j = 0; j < i; j++) if (this.meetingCell(this.boxes[list[j]], this.boxes[list[i]]) === key) visit(list[j], list[i]);
      }
    }
  }

  /// Every box that shares a cell with the given one, each once.
  near(box: Box, visit: (n: number) => void): void {
    const [left, low, right, high] = this.cellsOf(box);
    for (let column = left; column <= right; column++) {
      for (let row = low; row <= high; row++) {
        const key = keyOf(column, row);
        const list = this.cells.get(key);
        if (list) for (const n of list) if (this.meetingCell(this.boxes[n], box) === key) visit(n);
      }
    }
  }

  private cellsOf([x0, y0, x1, y1]: Box): Box {
    const { cell } = this;
    return [Math.floor(x0 / cell), Math.floor(y0 / cell), Math.floor(x1 / cell), Math.floor(y1 / cell)];
  }

  private meetingCell(a: Box, b: Box): number {
    return keyOf(Math.floor(Math.max(a[0], b[0]) / this.cell), Math.floor(Math.max(a[1], b[1]) / this.cell));
  }
}

const keyOf = (column: number, row: number): number => (column + SPAN) * 2 * SPAN + row + SPAN;
