/// Finds boxes near a place without looking at all of them: a grid whose cells list the boxes that touch them.
/// Boxes are numbered in the order given, each as x0, y0, x1, y1 in one array.

export class BoxGrid {
  private readonly x: number;
  private readonly y: number;
  private readonly cell: number;
  private readonly columns: number;
  private readonly rows: number;
  private readonly starts: Uint32Array;
  private readonly items: Uint32Array;
  private readonly seen: Uint32Array;
  private query = 0;

  constructor(readonly boxes: Float64Array) {
    const count = boxes.length / 4;
    let [x0, y0, x1, y1, span] = [Infinity, Infinity, -Infinity, -Infinity, 0];
    for (let i = 0; i < boxes.length; i += 4) {
      x0 = Math.min(x0, boxes[i]);
      y0 = Math.min(y0, boxes[i + 1]);
      x1 = Math.max(x1, boxes[i + 2]);
      y1 = Math.max(y1, boxes[i + 3]);
      span += boxes[i + 2] - boxes[i] + boxes[i + 3] - boxes[i + 1];
    }
    if (!count) [x0, y0, x1, y1] = [0, 0, 0, 0];
    this.x = x0;
    this.y = y0;
    const [width, height] = [x1 - x0, y1 - y0];
    // about as large as the boxes, but never more than a few cells for each
    this.cell = Math.max(span / (2 * count || 1), Math.sqrt((width * height) / (4 * count || 1)), Math.max(width, height) / (4 * count || 1)) || 1;
    this.columns = Math.floor(width / this.cell) + 1;
    this.rows = Math.floor(height / this.cell) + 1;

    this.starts = new Uint32Array(this.columns * this.rows + 1);
    for (let i = 0; i < count; i++) this.cellsOf(i, (at) => this.starts[at + 1]++);
    for (let at = 0; at + 1 < this.starts.length; at++) this.starts[at + 1] += this.starts[at];
    this.items = new Uint32Array(this.starts[this.starts.length - 1]);
    const filled = this.starts.slice(0, -1);
    for (let i = 0; i < count; i++) this.cellsOf(i, (at) => (this.items[filled[at]++] = i));
    this.seen = new Uint32Array(count);
  }

  private cellsOf(i: number, visit: (cell: number) => void): void {
    const { boxes } = this;
    this.cells(boxes[i * 4], boxes[i * 4 + 1], boxes[i * 4 + 2], boxes[i * 4 + 3], visit);
  }

  private cells(x0: number, y0: number, x1: number, y1: number, visit: (cell: number) => void): void {
    const [c0, c1] = [this.clamp((x0 - this.x) / this.cell, this.columns), this.clamp((x1 - this.x) / this.cell, this.columns)];
    const [r0, r1] = [this.clamp((y0 - this.y) / this.cell, this.rows), this.clamp((y1 - this.y) / this.cell, this.rows)];
    for (let row = r0; row <= r1; row++) for (let column = c0; column <= c1; column++) visit(row * this.columns + column);
  }

  private clamp(at: number, count: number): number {
    return at > 0 ? Math.min(count - 1, Math.floor(at)) : 0;
  }

  /// Visits every box that touches the given one, once, in no particular order. Not to be nested.
  near(x0: number, y0: number, x1: number, y1: number, visit: (index: number) => void): void {
    const { boxes, starts, items, seen } = this;
    const query = ++this.query;
    this.cells(x0, y0, x1, y1, (cell) => {
      for (let k = starts[cell]; k < starts[cell + 1]; k++) {
        const i = items[k];
        if (seen[i] === query) continue;
        seen[i] = query;
        const at = i * 4;
        if (boxes[at] <= x1 && boxes[at + 2] >= x0 && boxes[at + 1] <= y1 && boxes[at + 3] >= y0) visit(i);
      }
    });
  }
}
