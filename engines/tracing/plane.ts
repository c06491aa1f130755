/// Points in plan, mm, y upwards.

export type Point = [x: number, y: number];

export const dot = (a: Point, b: Point): number => a[0] * b[0] + a[1] * b[1];
export const cross = (a: Point, b: Point): number => a[0] * b[1] - a[1] * b[0];
export const sub = (a: Point, b: Point): Point => [a[0] - b[0], a[1] - b[1]];
export const distance = (a: Point, b: Point): number => Math.hypot(a[0] - b[0], a[1] - b[1]);
export const left = ([x, y]: Point): Point => [-y, x];

/**
 * Cells get keys of their own as long as row numbers stay below 2 ** 25 in size, above or below
 * zero.
 */
const ROW = 2 ** 26;

/// Things by the place of their boxes: those near a place are found without looking at all of them.
export class Cells<T> {
  private readonly cells = new Map<number, T[]>();

  constructor(private readonly size: number) {}

  /**
   * Both ends count: with a size of 1000, a box from 500 to 1500 touches columns 0 and 1.
   */
  private visit(x0: number, y0: number, x1: number, y1: number, each: (key: number) => void): void {
    const at = (value: number) => Math.floor(value / this.size);
    for (let column = at(x0); column <= at(x1); column++) for (let row = at(y0); row <= at(y1); row++) each(column * ROW + row);
  }

  add(thing: T, [x0, y0, x1, y1]: readonly number[]): void {
    this.visit(Math.min(x0, x1), Math.min(y0, y1), Math.max(x0, x1), Math.max(y0, y1), (key) => {
      const cell = this.cells.get(key);
      if (cell) cell.push(thing);
      else this.cells.set(key, [thing]);
    });
  }

  /**
   * Whole cells are read, so things beyond the reach come back too and the caller has to measure.
   * A thing that lies in several cells comes once, as they go into a set.
   */
  near([x, y]: Point, reach: number): Set<T> {
    const found = new Set<T>();
    this.visit(x - reach, y - reach, x + reach, y + reach, (key) => this.cells.get(key)?.forEach((thing) => found.add(thing)));
    return found;
  }
}
