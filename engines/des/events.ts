/// Events still to come, soonest first; those of one time in the order they were added.

interface Pending {
  t: number;
  serial: number;
  run: () => void;
}

export class Events {
  /**
   * A binary heap: the entry at `i` comes no later than those at `2 * i + 1` and `2 * i + 2`, so
   * index 0 is next.
   */
  #heap: Pending[] = [];
  #serial = 0;

  push(t: number, run: () => void): void {
    const heap = this.#heap;
    const item = { t, serial: this.#serial++, run };
    let at = heap.length;
    heap.push(item);
    // Parents that come later move down into the gap, and the item is written once at the end.
    // From index 5 the first parent is `(5 - 1) >> 1`, which is 2.
    while (at > 0) {
      const parent = (at - 1) >> 1;
      if (!before(item, heap[parent])) break;
      heap[at] = heap[parent];
      at = parent;
    }
    heap[at] = item;
  }

  peek(): Pending | undefined {
    return this.#heap[0];
  }

  pop(): Pending | undefined {
    const heap = this.#heap;
    const first = heap[0];
    const item = heap.pop();
    // When the heap held one entry, `item` is `first` itself and must not be written back.
    if (item === undefined || heap.length === 0) return first;
    let at = 0;
    for (let child = 1; child < heap.length; child = 2 * at + 1) {
      if (child + 1 < heap.length && before(heap[child + 1], heap[child])) child++;
      if (!before(heap[child], item)) break;
      heap[at] = heap[child];
      at = child;
    }
    heap[at] = item;
    return first;
  }
}

const before = (a: Pending, b: Pending) => a.t < b.t || (a.t === b.t && a.serial < b.serial);
