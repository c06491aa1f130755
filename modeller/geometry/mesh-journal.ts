/// Columns of typed arrays that remember their states. Every value is written by one step, which an open record notes;
/// a closed record is a new state. States form a tree, and a mesh goes to any that it still keeps, so a step of undo
/// costs what it changed and never a copy of the mesh.

export type Slots = 'v' | 'h' | 'f'; // vertices, half-edges, faces
type Values = Float64Array | Float32Array | Int32Array;

export interface Col {
  id: number;
  dom: Slots;
  per: number; // values of one element
  a: Values;
}

export const DOM_OF = { vertex: 'v', corner: 'h', edge: 'h', face: 'f' } as const;
export type Domain = keyof typeof DOM_OF;

export interface Layer {
  name: string;
  domain: Domain;
  size: number;
  type: 'f32' | 'i32';
  col: Col;
}

export const LIMITS = { paints: 4096, attrs: 32, faceCorners: 100_000 };
const NAME_RE = /^[A-Za-z_][\w.-]{0,63}$/;

export class MeshError extends Error {
  constructor(readonly code: 'limit' | 'bad' | 'exists' | 'missing' | 'busy' | 'gone') {
    super(`The mesh refused: ${code}.`);
  }
}

type Counts = readonly [nv: number, nh: number, nf: number];
type Operation = { at: number } & ({ kind: 'paint'; value: string } | { kind: 'attrAdd'; layer: Layer });

/// Writes in their order: which column, where, the value before and the one written.
interface Writes {
  c: Uint8Array;
  i: Int32Array;
  o: Float64Array;
  w: Float64Array;
  len: number;
  ops: Operation[];
  c0: Counts;
}
export interface Delta extends Writes {
  c1: Counts;
  posOnly: boolean;
}
interface State {
  p: number; // the state before, -1 for the first
  d: Delta | null;
}

const BASE = [
  ['P', 'v', 3, Float64Array],
  ['vHe', 'v', 1, Int32Array],
  ['vFl', 'v', 1, Int32Array],
  ['hV', 'h', 1, Int32Array],
  ['hNx', 'h', 1, Int32Array],
  ['hPv', 'h', 1, Int32Array],
  ['hTw', 'h', 1, Int32Array],
  ['hF', 'h', 1, Int32Array],
  ['hFl', 'h', 1, Int32Array],
  ['fHe', 'f', 1, Int32Array],
  ['fFl', 'f', 1, Int32Array],
  ['fP', 'f', 1, Int32Array],
] as const;
export const [C_P, C_VHE, C_VFL, C_HV, C_HNX, C_HPV, C_HTW, C_HF, C_HFL, C_FHE, C_FFL, C_FP] = BASE.map((_, i) => i);
export const BASE_COUNT = BASE.length;

let made = 0;

export class MeshJournal {
  readonly uid = `m${++made}-${Math.random().toString(36).slice(2, 8)}`;
  readonly cols: Col[] = BASE.map(([, dom, per, Type], id) => ({ id, dom, per, a: new Type(0) }));
  readonly cap = { v: 0, h: 0, f: 0 };
  readonly attrs = new Map<string, Layer>();
  readonly paints: string[] = [];
  nv = 0;
  nh = 0;
  nf = 0;
  v = 0; // the state that it stands in
  topo = 0; // goes up with all that is more than a move
  live = 0; // goes up within a long edit, for views
  liveTopo = 0;
  private states = new Map<number, State>([[0, { p: -1, d: null }]]);
  private next = 1;
  private rec: Writes | null = null;
  private moved: Set<number> | null = null; // vertices, since a view last asked; null for any number of them
  private more = false; // the open edit did more than move points

  get P(): Float64Array {
    return this.cols[C_P].a as Float64Array;
  }
  get vHe(): Int32Array {
    return this.cols[C_VHE].a as Int32Array;
  }
  get vFl(): Int32Array {
    return this.cols[C_VFL].a as Int32Array;
  }
  get hV(): Int32Array {
    return this.cols[C_HV].a as Int32Array;
  }
  get hNx(): Int32Array {
    return this.cols[C_HNX].a as Int32Array;
  }
  get hPv(): Int32Array {
    return this.cols[C_HPV].a as Int32Array;
  }
  get hTw(): Int32Array {
    return this.cols[C_HTW].a as Int32Array;
  }
  get hF(): Int32Array {
    return this.cols[C_HF].a as Int32Array;
  }
  get hFl(): Int32Array {
    return this.cols[C_HFL].a as Int32Array;
  }
  get fHe(): Int32Array {
    return this.cols[C_FHE].a as Int32Array;
  }
  get fFl(): Int32Array {
    return this.cols[C_FFL].a as Int32Array;
  }
  get fP(): Int32Array {
    return this.cols[C_FP].a as Int32Array;
  }
  get recording(): boolean {
    return this.rec !== null;
  }
  /// Whether the open edit did more than move points.
  get reshaped(): boolean {
    return this.more;
  }

  // ---- writing

  _w(column: number, index: number, value: number): void {
    const { a } = this.cols[column];
    const { rec } = this;
    if (rec) {
      if (rec.len === rec.i.length) lengthen(rec);
      const { len } = rec;
      [rec.c[len], rec.i[len], rec.o[len], rec.w[len]] = [column, index, a[index], value];
      rec.len++;
      if (column !== C_P) this.more = true;
    }
    if (column === C_P) this.moved?.add(Math.floor(index / 3));
    a[index] = value;
  }

  /// The vertices that moved since this was last asked, or null when nobody kept count.
  takeMoved(): Set<number> | null {
    const { moved } = this;
    this.moved = new Set();
    return moved;
  }

  /// Makes room for so many slots. The arrays of the columns are other ones afterwards.
  protected room(dom: Slots, count: number): void {
    if (count <= this.cap[dom]) return;
    const size = Math.max(count, Math.ceil(this.cap[dom] * 1.5), 16);
    for (const col of this.cols) {
      if (col.dom !== dom) continue;
      const a = new (col.a.constructor as new (length: number) => Values)(size * col.per);
      a.set(col.a);
      col.a = a;
    }
    this.cap[dom] = size;
  }

  paintIndex(p: string | undefined): number {
    if (!p) return -1;
    const there = this.paints.indexOf(p);
    if (there >= 0) return there;
    if (this.paints.length >= LIMITS.paints) throw new MeshError('limit');
    this.rec?.ops.push({ at: this.rec.len, kind: 'paint', value: p });
    return this.paints.push(p) - 1;
  }

  addAttr(name: string, domain: Domain, size = 1, type: Layer['type'] = 'f32', fill = 0): Omit<Layer, 'col'> {
    if (!NAME_RE.test(name) || !Object.hasOwn(DOM_OF, domain) || !Number.isInteger(size) || size < 1 || size > 16 || (type !== 'f32' && type !== 'i32')) throw new MeshError('bad');
    if (this.attrs.has(name)) throw new MeshError('exists');
    if (this.attrs.size >= LIMITS.attrs) throw new MeshError('limit');
    const dom = DOM_OF[domain];
    const col: Col = { id: this.cols.length, dom, per: size, a: new (type === 'f32' ? Float32Array : Int32Array)(this.cap[dom] * size).fill(fill) };
    const layer: Layer = { name, domain, size, type, col };
    this.cols.push(col);
    this.attrs.set(name, layer);
    this.rec?.ops.push({ at: this.rec.len, kind: 'attrAdd', layer });
    return { name, domain, size, type };
  }

  setAttr(name: string, el: number, values: readonly unknown[]): void {
    const layer = this.attrs.get(name);
    if (!layer) throw new MeshError('missing');
    const { col, size, domain } = layer;
    const twin = domain === 'edge' ? this.hTw[el] : -1;
    for (const each of twin >= 0 ? [el, twin] : [el]) {
      for (let k = 0; k < size; k++) {
        const value = Number(values[k]) || 0;
        if (col.a[each * size + k] !== value) this._w(col.id, each * size + k, value);
      }
    }
  }

  // ---- states

  begin(): void {
    if (this.rec) throw new MeshError('busy');
    this.rec = { c: new Uint8Array(64), i: new Int32Array(64), o: new Float64Array(64), w: new Float64Array(64), len: 0, ops: [], c0: [this.nv, this.nh, this.nf] };
    this.more = false;
  }

  /// True when the edit changed something: the mesh stands in a new state then.
  end(): boolean {
    const { rec } = this;
    if (!rec) return false;
    this.rec = null;
    const c1: Counts = [this.nv, this.nh, this.nf];
    const grown = c1.some((count, i) => count !== rec.c0[i]);
    if (!rec.len && !rec.ops.length && !grown) return false;
    const { len } = rec;
    const d: Delta = { ...rec, c: rec.c.slice(0, len), i: rec.i.slice(0, len), o: rec.o.slice(0, len), w: rec.w.slice(0, len), c1, posOnly: !this.more && !rec.ops.length && !grown };
    if (!d.posOnly) this.topo++;
    const state = this.next++;
    this.states.set(state, { p: this.v, d });
    this.v = state;
    return true;
  }

  /// Puts everything back as it was when the record was opened.
  cancel(): void {
    const { rec } = this;
    if (!rec) return;
    this.rec = null;
    this._back({ ...rec, c1: rec.c0, posOnly: false });
  }

  _fwd({ c, i, w, len, ops, c1 }: Delta): void {
    this.moved = null;
    (['v', 'h', 'f'] as const).forEach((dom, k) => this.room(dom, c1[k]));
    let op = 0;
    for (let k = 0; k <= len; k++) {
      for (; op < ops.length && (k === len || ops[op].at <= k); op++) {
        const each = ops[op];
        if (each.kind === 'paint') this.paints.push(each.value);
        else this.putLayer(each.layer);
      }
      if (k < len) this.cols[c[k]].a[i[k]] = w[k];
    }
    [this.nv, this.nh, this.nf] = c1;
  }

  _back({ c, i, o, len, ops, c0 }: Delta): void {
    this.moved = null;
    let op = ops.length - 1;
    for (let k = len - 1; k >= -1; k--) {
      for (; op >= 0 && (k < 0 || ops[op].at > k); op--) {
        const each = ops[op];
        if (each.kind === 'paint') this.paints.pop();
        else {
          this.cols.pop();
          this.attrs.delete(each.layer.name);
        }
      }
      if (k >= 0) this.cols[c[k]].a[i[k]] = o[k];
    }
    [this.nv, this.nh, this.nf] = c0;
  }

  /// Room may have grown since the layer was taken away.
  private putLayer(layer: Layer): void {
    const { col } = layer;
    const length = this.cap[col.dom] * col.per;
    if (col.a.length < length) {
      const a = new (col.a.constructor as new (length: number) => Values)(length);
      a.set(col.a);
      col.a = a;
    }
    this.cols.push(col);
    this.attrs.set(layer.name, layer);
  }

  goto(state: number): void {
    if (state === this.v) return;
    if (this.rec) throw new MeshError('busy');
    const { states } = this;
    if (!states.has(state)) throw new MeshError('gone');
    const above = new Set<number>();
    for (let s = this.v; s >= 0; s = states.get(s)!.p) above.add(s);
    const forth: Delta[] = [];
    let meet = state;
    while (!above.has(meet)) {
      const { p, d } = states.get(meet) ?? { p: -1, d: null };
      if (p < 0) throw new MeshError('gone');
      forth.push(d!);
      meet = p;
    }
    let moves = true;
    for (let s = this.v; s !== meet; s = states.get(s)!.p) {
      const d = states.get(s)!.d!;
      moves &&= d.posOnly;
      this._back(d);
    }
    for (const d of forth.reverse()) {
      moves &&= d.posOnly;
      this._fwd(d);
    }
    if (!moves) this.topo++;
    this.v = state;
  }

  /// Lets go of all states but these, the present one, and those between them.
  gc(keep: Iterable<number>): void {
    const { states } = this;
    const named = new Set([this.v, ...[...keep].filter((s) => states.has(s))]);
    const live = new Set<number>();
    for (const start of named) for (let s = start; s >= 0 && !live.has(s); s = states.get(s)!.p) live.add(s);
    const children = new Map<number, number[]>();
    for (const [s, { p }] of [...states]) {
      if (!live.has(s)) states.delete(s);
      else children.set(p, [...(children.get(p) ?? []), s]);
    }
    // an old beginning that nothing names, with one way on
    for (let [root] = children.get(-1) ?? []; root !== undefined && !named.has(root) && children.get(root)?.length === 1; ) {
      states.delete(root);
      [root] = children.get(root)!;
      states.set(root, { p: -1, d: null });
    }
  }
}

function lengthen(rec: Writes): void {
  const size = rec.i.length * 2;
  const longer = <T extends Uint8Array | Int32Array | Float64Array>(a: T): T => {
    const b = new (a.constructor as new (length: number) => T)(size);
    b.set(a);
    return b;
  };
  [rec.c, rec.i, rec.o, rec.w] = [longer(rec.c), longer(rec.i), longer(rec.o), longer(rec.w)];
}
