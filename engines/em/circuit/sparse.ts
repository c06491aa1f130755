/// Solves sparse systems of linear equations again and again: the order of elimination and where it fills in are
/// worked out once, by the rule of Markowitz with threshold pivoting, and kept while the numbers allow it.

/// A pivot must be at least this share of the largest number in its row when the order is chosen …
const CHOSEN = 1e-3;
/// … and may shrink to this one before a new order is needed.
const KEPT = 1e-7;
/// What is left of a row below this share of its first size is rounding: the system has no single solution.
const NOTHING = 4e-16;
/// Smaller numbers mean nothing and soon get so small that a processor takes many times longer over them.
const TINY = 1e-100;

export class SparseSystem {
  readonly size: number;
  /// The numbers, by slot. Slot 0 belongs to no entry: what has no place in the system may be added there.
  values: Float64Array<ArrayBuffer> = new Float64Array(1);
  #slots = new Map<number, number>();
  #rows: number[] = [-1];
  #cols: number[] = [-1];

  // the order: step k eliminates row #row[k] with column #col[k]
  #row = new Int32Array(0);
  #col = new Int32Array(0);
  // by step: the numbers of the system that belong to its row
  #given = new Int32Array(0); // where each step's begin
  #slot = new Int32Array(0);
  #step = new Int32Array(0); // the column, as the step that eliminates it
  // by step: L left of the diagonal, U from there on
  #start = new Int32Array(0);
  #diagonal = new Int32Array(0);
  #at = new Int32Array(0);
  #lu = new Float64Array(0);
  #inverse = new Float64Array(0);
  #work: Float64Array<ArrayBuffer>;
  #solved: Float64Array<ArrayBuffer> | null = null; // the values that L and U belong to

  constructor(size: number) {
    this.size = size;
    this.#work = new Float64Array(size);
  }

  /// The slot of an entry; rows and columns below 0 have none and give 0. Ask before the first `factor`.
  slot(row: number, col: number): number {
    if (row < 0 || col < 0) return 0;
    const key = row * this.size + col;
    let slot = this.#slots.get(key);
    if (slot === undefined) {
      slot = this.#rows.length;
      this.#slots.set(key, slot);
      this.#rows.push(row);
      this.#cols.push(col);
    }
    return slot;
  }

  get slots(): number {
    return this.#rows.length;
  }

  entries(): { row: number; col: number; slot: number }[] {
    return this.#rows.map((row, slot) => ({ row, col: this.#cols[slot], slot })).slice(1);
  }

  /// Makes the system ready to solve; false when it is singular.
  factor(): boolean {
    if (this.#solved && same(this.#solved, this.values)) return true;
    const done = (this.#row.length > 0 && this.#eliminate(KEPT)) || (this.#order() && this.#eliminate(0));
    this.#solved = done ? Float64Array.from(this.values) : null;
    return done;
  }

  solve(right: Float64Array): Float64Array<ArrayBuffer> {
    const [start, diagonal, at, lu, y] = [this.#start, this.#diagonal, this.#at, this.#lu, this.#work];
    for (let k = 0; k < this.size; k++) {
      let sum = right[this.#row[k]];
      for (let p = start[k]; p < diagonal[k]; p++) sum -= lu[p] * y[at[p]];
      y[k] = sum < TINY && sum > -TINY ? 0 : sum;
    }
    const solution = new Float64Array(this.size);
    for (let k = this.size - 1; k >= 0; k--) {
      let sum = y[k];
      for (let p = diagonal[k] + 1; p < start[k + 1]; p++) sum -= lu[p] * y[at[p]];
      const value = sum * this.#inverse[k];
      solution[this.#col[k]] = y[k] = value < TINY && value > -TINY ? 0 : value;
    }
    return solution;
  }

  /// L and U in the order at hand, row by row.
  #eliminate(threshold: number): boolean {
    const { values } = this;
    const [given, slot, step, start, diagonal, at, lu, work] = [this.#given, this.#slot, this.#step, this.#start, this.#diagonal, this.#at, this.#lu, this.#work];
    for (let k = 0; k < this.size; k++) {
      for (let p = start[k]; p < start[k + 1]; p++) work[at[p]] = 0;
      let scale = 0;
      for (let e = given[k]; e < given[k + 1]; e++) {
        const value = values[slot[e]];
        work[step[e]] = value;
        if (value > scale) scale = value;
        else if (-value > scale) scale = -value;
      }
      for (let p = start[k]; p < diagonal[k]; p++) {
        const j = at[p];
        const factor = work[j] * this.#inverse[j];
        lu[p] = factor;
        if (factor !== 0) for (let q = diagonal[j] + 1; q < start[j + 1]; q++) work[at[q]] -= factor * lu[q];
      }
      let largest = 0;
      for (let p = diagonal[k]; p < start[k + 1]; p++) {
        lu[p] = work[at[p]];
        largest = Math.max(largest, Math.abs(lu[p]));
      }
      const pivot = Math.abs(lu[diagonal[k]]);
      if (!(pivot > scale * NOTHING) || pivot < largest * threshold) return false;
      this.#inverse[k] = 1 / lu[diagonal[k]];
    }
    return true;
  }

  /// Eliminates once with free choice of pivots and keeps the order and the pattern.
  #order(): boolean {
    const n = this.size;
    const rows = Array.from({ length: n }, () => new Map<number, number>());
    const cols = Array.from({ length: n }, () => new Set<number>());
    for (let slot = 1; slot < this.slots; slot++) {
      rows[this.#rows[slot]].set(this.#cols[slot], this.values[slot]);
      cols[this.#cols[slot]].add(this.#rows[slot]);
    }
    const bySize: Set<number>[] = [];
    const file = (row: number) => void (bySize[rows[row].size] ??= new Set()).add(row);
    for (let row = 0; row < n; row++) file(row);

    const lower = Array.from({ length: n }, () => [] as number[]); // by row: the steps that changed it
    const [order, columns] = [new Int32Array(n), new Int32Array(n)];
    for (let k = 0; k < n; k++) {
      const pivot = choose(rows, cols, bySize);
      if (!pivot) return false;
      const [row, col] = pivot;
      [order[k], columns[k]] = [row, col];
      const chosen = rows[row];
      const value = chosen.get(col)!;
      bySize[chosen.size].delete(row);
      for (const c of chosen.keys()) cols[c].delete(row);
      for (const other of cols[col]) {
        const target = rows[other];
        bySize[target.size].delete(other);
        const factor = target.get(col)! / value;
        target.delete(col);
        for (const [c, u] of chosen) {
          if (c === col) continue;
          const before = target.get(c);
          if (before === undefined) cols[c].add(other);
          target.set(c, (before ?? 0) - factor * u);
        }
        lower[other].push(k);
        file(other);
      }
      cols[col].clear();
    }
    this.#keep(order, columns, rows, lower);
    return true;
  }

  #keep(order: Int32Array<ArrayBuffer>, columns: Int32Array<ArrayBuffer>, rows: Map<number, number>[], lower: number[][]): void {
    const n = this.size;
    const [stepOfRow, stepOfCol] = [new Int32Array(n), new Int32Array(n)];
    for (let k = 0; k < n; k++) [stepOfRow[order[k]], stepOfCol[columns[k]]] = [k, k];
    [this.#row, this.#col] = [order, columns];

    const given = Array.from({ length: n }, () => [] as number[]);
    for (let slot = 1; slot < this.slots; slot++) given[stepOfRow[this.#rows[slot]]].push(slot);
    this.#given = offsets(given);
    this.#slot = Int32Array.from(given.flat());
    this.#step = this.#slot.map((slot) => stepOfCol[this.#cols[slot]]);

    const pattern = Array.from(order, (row) => [...lower[row], ...Array.from(rows[row].keys(), (col) => stepOfCol[col]).sort((a, b) => a - b)]);
    this.#start = offsets(pattern);
    this.#at = Int32Array.from(pattern.flat());
    this.#diagonal = Int32Array.from(order, (row, k) => this.#start[k] + lower[row].length);
    this.#lu = new Float64Array(this.#at.length);
    this.#inverse = new Float64Array(n);
  }
}

/// The entry that is large enough in its row and fills in least, looked for in the shortest rows.
function choose(rows: readonly Map<number, number>[], cols: readonly Set<number>[], bySize: readonly Set<number>[]): [row: number, col: number] | null {
  let best: [number, number] | null = null;
  let least = Infinity;
  let looked = 0;
  for (let size = 1; size < bySize.length; size++) {
    if (best && (size - 1) ** 2 >= least) break;
    for (const row of bySize[size] ?? []) {
      let largest = 0;
      for (const value of rows[row].values()) largest = Math.max(largest, Math.abs(value));
      if (largest === 0) continue;
      for (const [col, value] of rows[row]) {
        const fill = (size - 1) * (cols[col].size - 1);
        if (fill < least && Math.abs(value) >= CHOSEN * largest) [best, least] = [[row, col], fill];
      }
      if (least === 0 || (best && ++looked > 8)) return best;
    }
  }
  return best;
}

function offsets(lists: readonly (readonly unknown[])[]): Int32Array<ArrayBuffer> {
  const start = new Int32Array(lists.length + 1);
  lists.forEach((list, i) => void (start[i + 1] = start[i] + list.length));
  return start;
}

function same(a: Float64Array, b: Float64Array): boolean {
  for (let i = 1; i < a.length; i++) if (a[i] !== b[i]) return false;
  return true;
}
