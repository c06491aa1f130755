/// Keeps at most a budget of the points that a reader passes by, spread evenly over the file. Where the header
/// promised too few points, every second one kept so far is dropped and fewer are taken from then on.
///
///   if (keeper.wants()) keeper.put(x, y, z, red, green, blue, intensity, code);

import { Bounds, type CloudInfo, type LoadedCloud } from './cloud';

interface Kept {
  color: boolean;
  intensity: boolean;
  classes: boolean;
}

const FIRST = 4096; // points that are looked at to choose the origin

export class Keeper {
  readonly bounds = new Bounds();
  readonly codes = new Float64Array(256); // points by class code
  n = 0;
  private room: number;
  private stride: number; // every so many points one is taken
  private seen = 0;
  private next = 0;
  private blockEnd = 0;
  private readonly chance = dice(0x9e3779b9);

  private origin: [number, number, number] | null = null;
  private readonly early: number[] = []; // the first points, until the origin is known
  private pos: Float32Array;
  private rgb: Uint8Array | null;
  private inten: Float32Array | null;
  private cls: Uint8Array | null;
  private deep = false; // colour words above 255 have come, so they are 16 bits

  constructor(
    private readonly budget: number,
    rate: number,
    { color, intensity, classes }: Kept,
    expected = budget,
  ) {
    this.stride = rate >= 1 ? 1 : (1 + 1e-9) / rate; // rounding must not make one point too many
    this.room = Math.max(1, Math.floor(Math.min(budget, expected)));
    this.pos = new Float32Array(this.room * 3);
    this.rgb = color ? new Uint8Array(this.room * 3) : null;
    this.inten = intensity ? new Float32Array(this.room) : null;
    this.cls = classes ? new Uint8Array(this.room) : null;
  }

  /// Whether the point that comes next is one to keep: one of each stretch of `stride` points, by chance.
  wants(): boolean {
    const at = this.seen++;
    if (this.stride === 1) return true;
    if (at >= this.blockEnd) {
      this.next = Math.max(at, Math.floor(this.blockEnd + this.chance() * this.stride));
      this.blockEnd += this.stride;
    }
    return at === this.next;
  }

  /// Colours are words of 8 or 16 bits, as the whole file has them.
  put(x: number, y: number, z: number, red = 0, green = 0, blue = 0, intensity = 0, code = 0): void {
    if (this.n === this.room) this.makeRoom();
    const at = this.n++;
    const { origin, pos, rgb } = this;
    if (origin) {
      pos[at * 3] = x - origin[0];
      pos[at * 3 + 1] = y - origin[1];
      pos[at * 3 + 2] = z - origin[2];
    } else {
      this.early.push(x, y, z);
      if (this.n === FIRST) this.settle();
    }
    if (rgb) {
      if (!this.deep && (red > 255 || green > 255 || blue > 255)) {
        // what came before was next to black
        rgb.fill(0);
        this.deep = true;
      }
      const down = this.deep ? 8 : 0;
      rgb[at * 3] = red >> down;
      rgb[at * 3 + 1] = green >> down;
      rgb[at * 3 + 2] = blue >> down;
    }
    if (this.inten) this.inten[at] = intensity;
    if (this.cls) this.cls[at] = code;
  }

  finish({ unit, zUnit, notes }: Pick<CloudInfo, 'unit' | 'zUnit' | 'notes'>, read: number): LoadedCloud {
    this.settle();
    const { n, bounds, codes } = this;
    const cloud: LoadedCloud = {
      n,
      read,
      origin: this.origin!,
      pos: this.pos.subarray(0, n * 3),
      min: bounds.min,
      max: bounds.max,
      rgb: this.rgb?.subarray(0, n * 3),
      inten: this.inten ? intensities(this.inten, n) : undefined,
      cls: this.cls?.subarray(0, n),
      classes: this.cls ? [...codes].flatMap((points, code): [number, number][] => (points ? [[code, points]] : [])) : undefined,
      unit,
      zUnit,
      notes,
    };
    mix(cloud);
    return cloud;
  }

  /// The origin is a whole number in the middle of the first points: single strays don't move it.
  private settle(): void {
    if (this.origin) return;
    const { early, pos } = this;
    const middle = (axis: number) => {
      const values = early.filter((_, at) => at % 3 === axis).sort((a, b) => a - b);
      return Math.round(values[values.length >> 1] ?? 0);
    };
    const origin: [number, number, number] = [middle(0), middle(1), middle(2)];
    for (let at = 0; at < early.length; at++) pos[at] = early[at] - origin[at % 3];
    this.origin = origin;
    early.length = 0;
  }

  private makeRoom(): void {
    this.settle();
    if (this.room < this.budget) {
      this.room = Math.min(this.budget, this.room * 2);
      this.pos = grown(this.pos, new Float32Array(this.room * 3));
      this.rgb &&= grown(this.rgb, new Uint8Array(this.room * 3));
      this.inten &&= grown(this.inten, new Float32Array(this.room));
      this.cls &&= grown(this.cls, new Uint8Array(this.room));
      return;
    }
    const half = this.n >> 1;
    for (const [list, size] of [[this.pos, 3], [this.rgb, 3], [this.inten, 1], [this.cls, 1]] as const) {
      if (!list) continue;
      for (let at = 1; at < half; at++) for (let k = 0; k < size; k++) list[at * size + k] = list[at * 2 * size + k];
    }
    this.n = half;
    this.stride *= 2;
    this.blockEnd = this.seen;
  }
}

/// Intensities as 16 bits: as they are where they are that, else stretched over the whole range.
export function intensities(values: ArrayLike<number>, n: number): Uint16Array {
  let low = Infinity;
  let high = -Infinity;
  let whole = true;
  for (let at = 0; at < n; at++) {
    const value = values[at];
    if (value < low) low = value;
    if (value > high) high = value;
    whole &&= value === Math.trunc(value);
  }
  const made = new Uint16Array(n);
  const asIs = whole && low >= 0 && high <= 65535;
  const stretch = 65535 / (high - low || 1);
  for (let at = 0; at < n; at++) made[at] = asIs ? values[at] : Math.round((values[at] - low) * stretch);
  return made;
}

const HEAPS = 256;

/// Mixes the points, so that any first part of them shows the whole cloud: they are dealt out to heaps by chance,
/// which the memory's caches like better than swapping them all over. The first heap is mixed within, too.
function mix(cloud: LoadedCloud): void {
  const { n } = cloud;
  const heaps = new Uint8Array(n);
  const ends = new Uint32Array(HEAPS);
  const chance = dice(0x2545f491);
  for (let at = 0; at < n; at++) ends[(heaps[at] = Math.floor(chance() * HEAPS))]++;
  for (let heap = 1; heap < HEAPS; heap++) ends[heap] += ends[heap - 1];
  const first = Uint32Array.from({ length: ends[0] }, (_, at) => at);
  for (let at = first.length - 1; at > 0; at--) {
    const to = Math.floor(chance() * (at + 1));
    [first[at], first[to]] = [first[to], first[at]];
  }
  const deal = <T extends Float32Array | Uint8Array | Uint16Array>(list: T, size: number): T => {
    const out = new (list.constructor as new (length: number) => T)(list.length);
    const next = Uint32Array.from(ends, (_, heap) => (heap ? ends[heap - 1] : 0));
    for (let at = 0; at < n; at++) {
      const heap = heaps[at];
      const place = next[heap]++;
      const to = (heap ? place : first[place]) * size;
      for (let k = 0; k < size; k++) out[to + k] = list[at * size + k];
    }
    return out;
  };
  cloud.pos = deal(cloud.pos, 3);
  cloud.rgb &&= deal(cloud.rgb, 3);
  cloud.inten &&= deal(cloud.inten, 1);
  cloud.cls &&= deal(cloud.cls, 1);
}

/// Numbers from 0 to 1 that come the same way each time, so that a file always opens alike (xorshift).
function dice(seed: number): () => number {
  let state = seed;
  return () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    return (state >>> 0) / 4294967296;
  };
}

function grown<T extends Float32Array | Uint8Array>(list: T, larger: T): T {
  larger.set(list);
  return larger;
}

