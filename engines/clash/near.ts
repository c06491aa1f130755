/// Which boxes of two lists come near each other, without comparing all with all: a grid over the two widest
/// directions, whose cells list the boxes of the second list that touch them.

type Boxed = { readonly box: ArrayLike<number> };

/// Calls `visit` once for each pair whose boxes are no farther apart than `reach` on any axis.
export function nearPairs(A: readonly Boxed[], B: readonly Boxed[], reach: number, visit: (i: number, j: number) => void): void {
  if (!A.length || !B.length) return;
  const boxes = new Float64Array(B.length * 6);
  const all = [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity];
  const spans = [0, 0, 0];
  for (let j = 0; j < B.length; j++) {
    const { box } = B[j];
    for (let k = 0; k < 3; k++) {
      const [low, high] = [box[k] - reach, box[k + 3] + reach];
      boxes[j * 6 + k] = low;
      boxes[j * 6 + k + 3] = high;
      if (low < all[k]) all[k] = low;
      if (high > all[k + 3]) all[k + 3] = high;
      spans[k] += high - low;
    }
  }
  const [u, v] = [0, 1, 2].sort((a, b) => all[b + 3] - all[b] - (all[a + 3] - all[a]));
  const [width, height] = [all[u + 3] - all[u], all[v + 3] - all[v]];
  // about as large as the boxes, but never more than a few cells for each
  const cell = Math.max((spans[u] + spans[v]) / (2 * B.length), Math.sqrt((width * height) / (2 * B.length)), width / (4 * B.length)) || 1;
  const [columns, rows] = [Math.floor(width / cell) + 1, Math.floor(height / cell) + 1];
  const place = (value: number, from: number, count: number) => {
    const at = Math.floor((value - from) / cell);
    return at <= 0 ? 0 : at >= count ? count - 1 : at;
  };

  const starts = new Uint32Array(columns * rows + 1);
  const ranges = new Uint32Array(B.length * 4);
  for (let j = 0; j < B.length; j++) {
    const at = j * 6;
    const r = j * 4;
    ranges[r] = place(boxes[at + u], all[u], columns);
    ranges[r + 1] = place(boxes[at + u + 3], all[u], columns);
    ranges[r + 2] = place(boxes[at + v], all[v], rows);
    ranges[r + 3] = place(boxes[at + v + 3], all[v], rows);
    for (let y = ranges[r + 2]; y <= ranges[r + 3]; y++) for (let x = ranges[r]; x <= ranges[r + 1]; x++) starts[y * columns + x + 1]++;
  }
  for (let k = 0; k + 1 < starts.length; k++) starts[k + 1] += starts[k];
  const items = new Uint32Array(starts[starts.length - 1]);
  const filled = starts.slice(0, -1);
  for (let j = 0; j < B.length; j++) {
    const r = j * 4;
    for (let y = ranges[r + 2]; y <= ranges[r + 3]; y++) for (let x = ranges[r]; x <= ranges[r + 1]; x++) items[filled[y * columns + x]++] = j;
  }

  const seen = new Uint32Array(B.length); // the element of A that a box was last compared with, counted from 1
  for (let i = 0; i < A.length; i++) {
    const { box } = A[i];
    const [x0, y0, z0, x1, y1, z1] = [box[0], box[1], box[2], box[3], box[4], box[5]];
    if (x0 > all[3] || y0 > all[4] || z0 > all[5] || x1 < all[0] || y1 < all[1] || z1 < all[2]) continue;
    const [left, right] = [place(box[u], all[u], columns), place(box[u + 3], all[u], columns)];
    const [low, high] = [place(box[v], all[v], rows), place(box[v + 3], all[v], rows)];
    for (let y = low; y <= high; y++) {
      for (let x = left; x <= right; x++) {
        for (let k = starts[y * columns + x], end = starts[y * columns + x + 1]; k < end; k++) {
          const j = items[k];
          const at = j * 6;
          if (boxes[at] > x1 || boxes[at + 3] < x0 || boxes[at + 1] > y1 || boxes[at + 4] < y0 || boxes[at + 2] > z1 || boxes[at + 5] < z0) continue;
          if (seen[j] === i + 1) continue;
          seen[j] = i + 1;
          visit(i, j);
        }
      }
    }
  }
}
