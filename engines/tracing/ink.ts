/// Ink on paper, pixel by pixel, and the lines that it draws.

export interface Bitmap {
  w: number;
  h: number;
  ink: Uint8Array; // 1 where there is ink, row by row from the top
}

type Segment = number[]; // x0, y0, x1, y1

interface Stroke {
  x0: number;
  x1: number;
  last: number; // row
  rows: number;
  sum: number; // of rows by their lengths
  weight: number;
  gone?: boolean; // it is a part of another one
}

function add(to: Stroke, { x0, x1, last, rows, sum, weight }: Stroke): void {
  const below = last > to.last && rows === 1;
  to.rows = below ? to.rows + 1 : Math.max(to.rows, rows);
  to.x0 = Math.min(to.x0, x0);
  to.x1 = Math.max(to.x1, x1);
  to.last = Math.max(to.last, last);
  to.sum += sum;
  to.weight += weight;
}

const BREAK = 2; // pixels of paper that a stroke may have in a row

/// The level strokes that are at least so long, by their middle lines. Each row is seen together with the one below it,
/// so that a stroke which steps from row to row stays whole.
export function strokesOf({ w, h, ink: single }: Bitmap, shortest: number): Segment[] {
  const ink = single.map((value, i) => value | (single[i + w] ?? 0));
  let open: Stroke[] = [];
  const segs: Segment[] = [];
  const close = ({ x0, x1, rows, sum, weight }: Stroke) => {
    // the ends of a stroke are as round, or as far beyond the corner, as its pen is wide
    const half = Math.min(rows - 1, (x1 - x0) / 2) / 2;
    const y = sum / weight + 1;
    segs.push([x0 + half, y, x1 - half, y]);
  };
  for (let y = 0; y < h; y++) {
    const now: Stroke[] = [];
    let from = 0; // both lists run from left to right
    for (let x = 0; x < w; ) {
      if (!ink[y * w + x]) {
        x++;
        continue;
      }
      const start = x;
      let end = x + 1;
      for (let paper = 0; ++x < w && paper <= BREAK; ) {
        if (ink[y * w + x]) {
          end = x + 1;
          paper = 0;
        } else paper++;
      }
      if (end - start < shortest) continue;
      const length = end - start;
      const run: Stroke = { x0: start, x1: end, last: y, rows: 1, sum: y * length, weight: length };
      while (from < open.length && open[from].x1 <= start) from++;
      // what it touches in the row above is one stroke with it, and so are two that meet in it
      let whole: Stroke | null = null;
      for (let k = from; k < open.length && open[k].x0 < end; k++) {
        const stroke = open[k];
        if (stroke.gone || Math.min(stroke.x1, end) - Math.max(stroke.x0, start) <= 0.5 * Math.min(length, stroke.x1 - stroke.x0)) continue;
        if (!whole) add((whole = stroke), run);
        else {
          add(whole, stroke);
          stroke.gone = true;
        }
      }
      if (!whole) now.push(run);
    }
    for (const stroke of open) {
      if (stroke.gone) continue;
      if (stroke.last === y) now.push(stroke);
      else close(stroke);
    }
    open = now.sort((a, b) => a.x0 - b.x0);
  }
  open.forEach(close);
  return segs;
}

/// Wears ink down to lines one pixel wide, evenly from all sides (T. Y. Zhang and C. Y. Suen, 1984).
export function thinned({ w, h, ink }: Bitmap): Bitmap {
  const made = ink.slice();
  let left: number[] = [];
  for (let y = 1; y < h - 1; y++) for (let x = 1, i = y * w + 1; x < w - 1; x++, i++) if (made[i]) left.push(i);
  for (let x = 0; x < w; x++) made[x] = made[(h - 1) * w + x] = 0;
  for (let y = 0; y < h; y++) made[y * w] = made[y * w + w - 1] = 0;
  const around = [-w, -w + 1, 1, w + 1, w, w - 1, -1, -w - 1];
  for (let changed = true; changed; ) {
    changed = false;
    for (const second of [false, true]) {
      const gone: number[] = [];
      for (const i of left) {
        let [count, turns] = [0, 0];
        for (let k = 0; k < 8; k++) {
          const here = made[i + around[k]];
          count += here;
          if (!here && made[i + around[(k + 1) % 8]]) turns++;
        }
        if (count < 2 || count > 6 || turns !== 1) continue;
        const [n, e, s, west] = [made[i - w], made[i + 1], made[i + w], made[i - 1]];
        if (second ? (n && e && west) || (n && s && west) : (n && e && s) || (e && s && west)) continue;
        gone.push(i);
      }
      for (const i of gone) made[i] = 0;
      if (gone.length) {
        changed = true;
        left = left.filter((i) => made[i]);
      }
    }
  }
  // the steps of slanting lines are two pixels wide still: one goes wherever its neighbours touch without it
  for (const i of left) {
    const ink8 = around.map((by) => made[i + by]);
    const count = ink8.reduce((sum, value) => sum + value, 0);
    const parts = [0, 2, 4, 6].reduce((sum, k) => sum + (ink8[k] ? 0 : ink8[k + 1] || ink8[(k + 2) % 8] ? 1 : 0), 0);
    if (count >= 2 && parts === 1) made[i] = 0;
  }
  return { w, h, ink: made };
}

const OFF = 1.2; // pixels that a line may leave out

/// The thin lines of a bitmap as a flat list of segments, from one end or fork to the next.
export function tracedLines({ w, ink }: Bitmap): number[] {
  const around = [-w, 1, w, -1, -w + 1, w + 1, w - 1, -w - 1]; // straight ways first
  const rest = ink.slice();
  const near = (i: number, map: Uint8Array) => around.filter((by) => map[i + by]).map((by) => i + by);
  const segs: number[] = [];
  const follow = (start: number, second: number) => {
    const path = [start, second];
    rest[second] = 0;
    for (let i = second; near(i, ink).length <= 2; ) {
      const next = near(i, rest).find((each) => each !== start || path.length > 3);
      if (next === undefined) break;
      path.push(next);
      rest[next] = 0;
      i = next;
    }
    // a fork that another path has reached already
    const last = path.at(-1)!;
    const fork = near(last, ink).find((each) => !path.includes(each, Math.max(0, path.length - 4)) && near(each, ink).length > 2);
    if (fork !== undefined && near(last, ink).length <= 2) path.push(fork);
    simplified(path.map((i): [number, number] => [(i % w) + 0.5, Math.floor(i / w) + 0.5]), segs);
  };
  const pixels: number[] = [];
  ink.forEach((value, i) => value && pixels.push(i));
  for (const i of pixels) {
    if (near(i, ink).length === 2) continue;
    rest[i] = 0;
    for (const next of near(i, ink)) if (rest[next]) follow(i, next);
  }
  for (const i of pixels) {
    if (!rest[i]) continue; // what is left goes round
    const [next] = near(i, rest);
    if (next !== undefined) follow(i, next);
  }
  return segs;
}

/// Leaves out the points that lie on the way (D. H. Douglas and T. K. Peucker, 1973).
function simplified(path: readonly [number, number][], segs: number[]): void {
  const spans = [[0, path.length - 1]];
  while (spans.length) {
    const [from, to] = spans.pop()!;
    const [[x0, y0], [x1, y1]] = [path[from], path[to]];
    const length = Math.hypot(x1 - x0, y1 - y0);
    let [worst, at] = [OFF, 0];
    for (let i = from + 1; i < to; i++) {
      const [x, y] = path[i];
      const off = length ? Math.abs((x1 - x0) * (y - y0) - (y1 - y0) * (x - x0)) / length : Math.hypot(x - x0, y - y0);
      if (off > worst) [worst, at] = [off, i];
    }
    if (at) spans.push([at, to], [from, at]);
    else if (length) segs.push(x0, y0, x1, y1);
  }
}
