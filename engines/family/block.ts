/// Blocks that follow their parameters: drawings in the plane whose every number is an expression. A person changes
/// values, picks a state or a row of a table, or drags a grip; the drawing follows.

import { evaluate, parse } from './expression';
import { atan2, sinCosDeg } from './trig';

/**
 * Entries kept of a list of values, characters allowed in an overriding formula, and copies drawn
 * of one act.
 */
export const PB_LIMITS = { list: 100, expr: 500, copies: 500 };

export interface ValueSet {
  min?: number;
  max?: number;
  step?: number;
  list?: readonly number[];
}
export interface BlockParam extends ValueSet {
  name: string;
  expr: string | number;
  kind?: 'number' | 'length' | 'angle' | 'count' | 'yesno';
  note?: string;
}
export interface BlockTable {
  name: string;
  cols: readonly string[]; // parameters that it sets
  rows: readonly { name: string; vals: readonly (string | number)[] }[];
}
/**
 * Without `expr` a person picks the state by name. With it the state follows from a value, matched
 * against `when` or, if no state has one, taken as a position counted from 1.
 */
export interface BlockVisibility {
  name: string;
  expr?: string;
  states: readonly { name: string; when?: number }[];
  def: string;
}
type Expr = string | number;
export interface BlockGrip {
  t: 'linear' | 'angle' | 'table' | 'state';
  name?: string;
  param?: string;
  table?: string;
  vis?: string;
  x: Expr;
  y: Expr;
  /**
   * Need not have length 1, since gripValue divides by it. Absent, the direction is (1, 0).
   */
  ax?: number; // the way in which its value grows
  ay?: number;
  cx?: Expr; // of an angle: its centre,
  cy?: Expr;
  a0?: Expr; // and the direction of 0, degrees
  m?: Expr; // what 1 mm of the drag adds to the value, 1 when absent
  s?: Expr; // -1 for an angle that grows clockwise
}
/// Something drawn, as often as `n` says, each a step further.
export interface BlockAct {
  t: 'line' | 'rect' | 'circle' | 'arc' | 'text';
  /**
   * These expressions may also read `i`, the number of the copy, counted from 0. In `text`, {i}
   * counts from 1.
   */
  f: Readonly<Record<string, Expr>>; // x1, y1, x2, y2 · x, y, r · a0, a1
  text?: string; // may name parameters: "{Bays}"
  n?: Expr;
  dx?: Expr;
  dy?: Expr;
  state?: readonly [vis: string, state: string]; // only then
}
export interface DynamicBlock {
  params: readonly BlockParam[];
  vis?: readonly BlockVisibility[];
  tables?: readonly BlockTable[];
  grips?: readonly BlockGrip[];
  acts: readonly BlockAct[];
  k?: number; // drawing units for one of the block's
}

export type BlockValues = ReadonlyMap<string, number>;
export type Overrides = Readonly<Record<string, Expr | undefined>>;

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
/**
 * The tolerance is 1e-9 for values up to 1 in size and grows in proportion above that.
 */
const close = (a: number, b: number): boolean => Math.abs(a - b) <= 1e-9 * Math.max(1, Math.abs(a), Math.abs(b));

/// What an expression gives, or null.
function worth(expr: Expr | undefined, values: BlockValues): number | null {
  if (expr === undefined || typeof expr === 'number') return isNumber(expr) ? expr : null;
  // Whatever evaluate throws becomes null, which lets dynamicValues try the same formula again
  // when more values are known.
  try {
    return evaluate(expr, values);
  } catch {
    return null;
  }
}

/// All values, from what was chosen and the defaults. A formula may refer to parameters that stand behind it.
export function dynamicValues({ params }: Pick<DynamicBlock, 'params'>, overrides: Overrides = {}): { values: BlockValues; errors: string[] } {
  const values = new Map<string, number>();
  const names = new Set(params.map(({ name }) => name));
  const open = new Map<string, Expr>();
  for (const { name, expr } of params) {
    // Only own properties count, so a parameter called 'constructor' doesn't pick up what every
    // object inherits.
    const own = Object.hasOwn(overrides, name) ? overrides[name] : undefined;
    // An overriding formula is used only if it isn't blank, isn't too long and parses with the
    // names of this block. In other cases, such as a NaN override, the parameter's own expression
    // is used.
    if (isNumber(own)) values.set(name, own);
    else open.set(name, typeof own === 'string' && own.trim() && own.length <= PB_LIMITS.expr && parse(own, names).ok ? own : expr);
  }
  // Goes over the open formulas until a pass settles none. With Length = Bays * Width listed
  // first, the first pass settles Bays = 3 and Width = 2500, the second Length = 7500. What stays
  // open depends on itself, on another open name, or can't be evaluated. Deleting from a Map
  // during its iteration is allowed.
  for (let found = true; found && open.size; ) {
    found = false;
    for (const [name, expr] of open) {
      const value = worth(expr, values);
      if (value === null) continue;
      values.set(name, value);
      open.delete(name);
      found = true;
    }
  }
  return { values, errors: [...open.keys()] };
}

export function dynamicStates({ vis = [] }: Pick<DynamicBlock, 'vis'>, values: BlockValues, chosen: Readonly<Record<string, string | undefined>> = {}): Record<string, string> {
  return Object.fromEntries(vis.map(({ name, expr, states, def }) => {
    const value = expr === undefined ? null : worth(expr, values);
    // With an expression, a `when` within 1e-9 of the value wins. The position is used only if no
    // state has a finite `when`: 2 gives the second state, while 2.5, or 7 among three states,
    // gives none.
    const told =
      expr === undefined ? states.find((state) => state.name === chosen[name])
      : value === null ? undefined
      : (states.find(({ when }) => isNumber(when) && Math.abs(when - value) <= 1e-9) ?? (states.some(({ when }) => isNumber(when)) || Math.abs(value - Math.round(value)) > 1e-9 ? undefined : states[Math.round(value) - 1]));
    // Falls back to the default, then to the first state, and to an empty name when there are no
    // states.
    return [name, (told ?? states.find((state) => state.name === def) ?? states[0])?.name ?? ''];
  }));
}

/// The values that a row of a table sets, or null when one of them can't be worked out.
export function tableChoice(block: DynamicBlock, table: string, row: string): Record<string, number> | null {
  const found = block.tables?.find(({ name }) => name === table);
  const vals = found?.rows.find(({ name }) => name === row)?.vals;
  if (!found || !vals) return null;
  // Formulas in a row are worked out from the block's defaults, not from the current values.
  // 'Width + 1000' with a default Width of 2500 therefore gives 3500 each time the row is picked,
  // and doesn't add up.
  const { values } = dynamicValues(block);
  const set = found.cols.map((col, i) => [col, worth(vals[i], values)] as const);
  // One value that fails refuses the whole row, so a row is not applied in part. A row shorter
  // than `cols` fails in the same way.
  return set.every(([, value]) => value !== null) ? (Object.fromEntries(set) as Record<string, number>) : null;
}

/// The first row that is as the values are.
export const tableRow = ({ cols, rows }: BlockTable, values: BlockValues): BlockTable['rows'][number] | null =>
  rows.find(({ vals }) => cols.every((col, i) => {
    const [wanted, now] = [worth(vals[i], values), values.get(col)];
    return wanted !== null && now !== undefined && close(wanted, now);
  })) ?? null;

/**
 * Drops rules that can't be used: numbers that aren't finite, a max below min, a step of 0 or
 * less. A dropped rule has no key at all, and a list without numbers counts as no list, so callers
 * need only test for undefined.
 */
export function cleanValueSet({ min, max, step, list }: ValueSet): ValueSet {
  const numbers = [...new Set((list ?? []).filter(isNumber))].slice(0, PB_LIMITS.list);
  return {
    ...(isNumber(min) && { min }),
    ...(isNumber(max) && !(isNumber(min) && max < min) && { max }),
    ...(isNumber(step) && step > 0 && { step }),
    ...(numbers.length && { list: numbers }),
  };
}

export type BlockField =
  | { kind: 'table'; name: string; rows: string[]; value: string }
  | { kind: 'state'; name: string; states: string[]; value: string }
  | ({ kind: 'yesno' | 'list' | 'number'; name: string; note: string; value: number | undefined; worked: boolean; type: NonNullable<BlockParam['kind']> } & ValueSet);

/// What a properties panel offers: tables and states first.
export function dynamicFields(block: DynamicBlock, overrides: Overrides = {}, chosen: Readonly<Record<string, string | undefined>> = {}): BlockField[] {
  const { values } = dynamicValues(block, overrides);
  // States come after the values because those with an expression are worked out from them.
  const states = dynamicStates(block, values, chosen);
  return [
    ...(block.tables ?? []).map((table): BlockField => ({ kind: 'table', name: table.name, rows: table.rows.map(({ name }) => name), value: tableRow(table, values)?.name ?? '' })),
    ...(block.vis ?? []).flatMap((each): BlockField[] => (each.expr === undefined ? [{ kind: 'state', name: each.name, states: each.states.map(({ name }) => name), value: states[each.name] }] : [])),
    ...block.params.map((param): BlockField => {
      const set = cleanValueSet(param);
      const type = param.kind ?? 'number';
      // Only a formula that reads other names counts as worked; '2 * 3' doesn't.
      const worked = typeof param.expr === 'string' && parse(param.expr).uses.length > 0;
      return { kind: type === 'yesno' ? 'yesno' : set.list ? 'list' : 'number', name: param.name, note: param.note ?? '', value: values.get(param.name), worked, type, ...set };
    }),
  ];
}

/**
 * Removes the noise of binary fractions: 0.1 * 3 gives 0.30000000000000004 and becomes 0.3.
 */
const digits = (value: number): number => Number(value.toPrecision(12));

/// A value moved onto what its parameter may be.
export function fitValue(param: Pick<BlockParam, 'kind'> & ValueSet, value: number): number {
  if (!Number.isFinite(value)) return value;
  const { min, max, step, list } = cleanValueSet(param);
  // A list overrules min, max and step. On a tie the strict comparison keeps the earlier entry.
  if (list) return list.reduce((best, each) => (Math.abs(each - value) < Math.abs(best - value) ? each : best));
  const from = min ?? 0;
  // Steps are counted from min, or from 0 without one. With min 2000 and step 50, 2530 is 10.6
  // steps, rounded to 11, and becomes 2550.
  let fitted = step ? digits(from + Math.round((value - from) / step) * step) : value;
  if (min !== undefined && fitted < min) fitted = min;
  // Rounding can overshoot max, so this goes back to the last step that fits: min 100, step 50 and
  // max 1220 give 1200. The 1e-9 is for a max that is itself a step, since 0.3 / 0.1 comes out
  // just below 3 and would be floored to 2.
  if (max !== undefined && fitted > max) fitted = step ? digits(from + Math.floor((max - from) / step + 1e-9) * step) : max;
  if (param.kind === 'count') return Math.max(0, Math.round(fitted));
  return param.kind === 'yesno' ? Number(fitted !== 0) : fitted;
}

/// The rule that a value breaks, or null.
export function valueSetProblem(param: ValueSet | undefined, value: number): 'list' | 'min' | 'max' | 'step' | null {
  if (!param || !Number.isFinite(value)) return null;
  const { min, max, step, list } = cleanValueSet(param);
  // Lets rounding errors pass: at 1000 a value may miss a limit or list entry by 1e-6.
  const slack = 1e-9 * Math.max(1, Math.abs(value));
  if (list) return list.some((each) => Math.abs(each - value) <= slack) ? null : 'list';
  if (min !== undefined && value < min - slack) return 'min';
  if (max !== undefined && value > max + slack) return 'max';
  // Measured in steps, so the tolerance below is a millionth of a step, whatever its size.
  const steps = step ? (value - (min ?? 0)) / step : 0;
  return Math.abs(steps - Math.round(steps)) > 1e-6 ? 'step' : null;
}

// Grips

export interface ShownGrip {
  /**
   * The index into `block.grips`, not into the shown list, which skips grips without a position.
   * gripValue finds the grip by it.
   */
  i: number; // in the block
  t: BlockGrip['t'];
  name: string;
  x: number;
  y: number;
  drag: boolean;
  param?: string;
  table?: string;
  vis?: string;
  ux?: number;
  uy?: number;
}

const scaleOf = ({ k }: Pick<DynamicBlock, 'k'>): number => (isNumber(k) && k > 0 ? k : 1);

export function gripList(block: DynamicBlock, values: BlockValues): ShownGrip[] {
  const k = scaleOf(block);
  return (block.grips ?? []).flatMap(({ t, name, param, table, vis, ax = 1, ay = 0, ...at }, i): ShownGrip[] => {
    const [x, y] = [worth(at.x, values), worth(at.y, values)];
    // A grip whose place can't be worked out is left out, as when its formula reads a parameter
    // without a value.
    if (x === null || y === null) return [];
    const drives = { ...(param !== undefined && { param }), ...(table !== undefined && { table }), ...(vis !== undefined && { vis }) };
    return [{ i, t, name: name ?? param ?? table ?? vis ?? '', x: x * k, y: y * k, drag: t === 'linear' || t === 'angle', ...drives, ...(t === 'linear' && { ux: ax, uy: ay }) }];
  });
}

/// The value that a grip's parameter takes when it is dragged from where it is to a point of the drawing.
export function gripValue(block: DynamicBlock, values: BlockValues, { i, x, y }: Pick<ShownGrip, 'i' | 'x' | 'y'>, [px, py]: readonly [number, number]): number | null {
  const grip = block.grips![i];
  const param = block.params.find(({ name }) => name === grip.param);
  const now = values.get(grip.param ?? '');
  if (!param || now === undefined) return null;
  const k = scaleOf(block);
  if (grip.t === 'angle') {
    const [cx, cy, a0] = [grip.cx, grip.cy, grip.a0].map((each) => worth(each, values) ?? 0);
    // The angle is read from the point itself and not added to the old value, so it doesn't matter
    // where on the grip the drag began.
    const turn = ((atan2(py / k - cy, px / k - cx) * 180) / Math.PI - a0) * (worth(grip.s, values) ?? 1);
    // The remainder keeps the sign of the turn, hence the second one: -30 becomes 330, and the
    // result before fitting lies in 0 to 360.
    return fitValue(param, ((turn % 360) + 360) % 360);
  }
  const { ax = 1, ay = 0 } = grip;
  // The part of the drag along the grip's direction; movement across it counts for nothing. `|| 1`
  // avoids 0 / 0 for a direction of (0, 0), which leaves the value unmoved.
  const along = ((px - x) * ax + (py - y) * ay) / (Math.hypot(ax, ay) || 1) / k;
  return fitValue(param, now + along * (worth(grip.m, values) ?? 1));
}

// The drawing

const NAMED = /\{(\w+)\}/g;

export interface BlockDrawing {
  lines: [number, number][][]; // polylines
  texts: { x: number; y: number; text: string }[]; // about their middle
}

const ARC = 24; // pieces of a whole circle

export function blockDrawing(block: DynamicBlock, values: BlockValues, states: Readonly<Record<string, string>>): BlockDrawing {
  const drawing: BlockDrawing = { lines: [], texts: [] };
  const k = scaleOf(block);
  for (const { t, f, text = '', n, dx, dy, state } of block.acts) {
    if (state && states[state[0]] !== state[1]) continue;
    // Without `n` the act is drawn once, but an `n` that can't be worked out draws nothing.
    const times = Math.min(PB_LIMITS.copies, Math.max(0, Math.round(n === undefined ? 1 : (worth(n, values) ?? 0))));
    const [stepX, stepY] = [worth(dx, values) ?? 0, worth(dy, values) ?? 0];
    for (let i = 0; i < times; i++) {
      // Added last, so `i` hides a parameter of the same name.
      const at = new Map([...values, ['i', i]]);
      // NaN marks a failed number and passes through all sums after it, so the checks for finite
      // points below catch it and drop that path or text.
      const of = (name: string) => worth(f[name], at) ?? NaN;
      const put = (x: number, y: number): [number, number] => [(x + i * stepX) * k, (y + i * stepY) * k];
      const paths: [number, number][][] = [];
      if (t === 'line') paths.push([put(of('x1'), of('y1')), put(of('x2'), of('y2'))]);
      else if (t === 'rect') paths.push([put(of('x1'), of('y1')), put(of('x2'), of('y1')), put(of('x2'), of('y2')), put(of('x1'), of('y2')), put(of('x1'), of('y1'))]);
      else if (t === 'text') {
        const [x, y] = put(of('x'), of('y'));
        // A name without a value is written as 0, and numbers are cut to 12 digits.
        if (Number.isFinite(x + y)) drawing.texts.push({ x, y, text: text.replace(NAMED, (_, name: string) => String(digits((name === 'i' ? i + 1 : values.get(name)) ?? 0))) });
      } else {
        const [from, to] = t === 'circle' ? [0, 360] : [of('a0'), of('a1')];
        // A quarter arc gets 6 pieces and even the smallest gets 2. Angles that failed give NaN,
        // which `|| 0` turns into a path of one point that the length check below drops.
        const pieces = Math.max(2, Math.ceil((Math.abs(to - from) / 360) * ARC)) || 0;
        paths.push(Array.from({ length: pieces + 1 }, (_, at) => {
          const [s, c] = sinCosDeg(from + ((to - from) * at) / pieces);
          return put(of('x') + of('r') * c, of('y') + of('r') * s);
        }));
      }
      // A path is dropped whole if one of its points isn't finite; the other copies are still
      // drawn.
      drawing.lines.push(...paths.filter((path) => path.length > 1 && path.flat().every(Number.isFinite)));
    }
  }
  return drawing;
}

/// How often each name is read, to tell which parameters a block can do without.
export function dynUses({ acts, grips = [], tables = [] }: DynamicBlock): Map<string, number> {
  const uses = new Map<string, number>();
  const add = (name: string | undefined) => name !== undefined && void uses.set(name, (uses.get(name) ?? 0) + 1);
  const read = (expr: Expr | undefined) => typeof expr === 'string' && parse(expr).uses.forEach(add);
  for (const { f, text = '', n, dx, dy } of acts) {
    for (const expr of [n, dx, dy, ...Object.values(f)]) read(expr);
    for (const [, name] of text.matchAll(NAMED)) add(name);
  }
  for (const { param, x, y, cx, cy, m, a0, s } of grips) {
    add(param);
    for (const expr of [x, y, cx, cy, m, a0, s]) read(expr);
  }
  for (const { cols, rows } of tables) {
    // A column sets its parameter rather than reading it, but still counts as a use, because the
    // table needs that parameter.
    cols.forEach(add);
    for (const { vals } of rows) vals.forEach(read);
  }
  return uses;
}

// Texts

export interface AlignedText {
  x: number;
  y: number;
  h: number;
  rot?: number; // degrees
  value: string; // lines
  /**
   * `ww` is the width at which lines break, given for letters of height `h0`; `ls` multiplies the
   * line spacing and `wf` is handed on to the measuring function.
   */
  align?: { h0?: number; wf?: number; ww?: number; ls?: number; va?: string; ha?: string };
}
export type PlainText = Omit<AlignedText, 'align'>;

const LEADING = 5 / 3; // of the height of letters
const LONGEST = 500; // characters of a line

/// An aligned text with lines of a width as the single lines, left-aligned on their baselines, that plans are made of.
export function alignedToPlan({ align = {}, ...text }: AlignedText, measure?: (text: string, height: number, widthFactor: number) => number): PlainText[] {
  const h = text.h > 0 ? text.h : 100;
  const { h0 = 0, wf = 1, ww = 0, ls = 1, va = '', ha = '' } = align;
  const widthOf = (line: string) => {
    const width = measure?.(line, h, wf) ?? NaN;
    // Without a usable measurement each character counts as 0.6 of the height: 7 characters at 100
    // give 420.
    return width >= 0 && Number.isFinite(width) ? width : line.length * 0.6 * h * wf;
  };
  const room = ww * (h0 > 0 ? h / h0 : 1);
  const lines = text.value.split('\n').flatMap((line) => (room > 0 ? folded(line, room, widthOf) : [line]));
  const spacing = LEADING * ls * h;
  const high = h + (lines.length - 1) * spacing;
  // The distance from the anchor up to the top of the text. Another or no `va` gives `h`, which
  // puts the first baseline on the anchor itself.
  const top = { top: 0, middle: high / 2, bottom: high }[va] ?? h;
  const [s, c] = sinCosDeg(text.rot ?? 0);
  return lines.flatMap((line, j): PlainText[] => {
    // Skipped only here, after the height was worked out, so a blank line still keeps its row
    // through `j`.
    if (!line.trim()) return [];
    const width = widthOf(line);
    // Offsets along and across the line, before rotation; the next step turns them by the text's
    // angle about its anchor.
    const [fx, by] = [ha === 'center' ? -width / 2 : ha === 'right' ? -width : 0, top - h - j * spacing];
    return [{ ...text, x: text.x + fx * c - by * s, y: text.y + fx * s + by * c, value: line.slice(0, LONGEST) }];
  });
}

/// A line broken between words; a word that is too long stands alone.
function folded(line: string, room: number, widthOf: (text: string) => number): string[] {
  const lines: string[] = [];
  for (const word of line.split(' ')) {
    const last = lines.at(-1);
    // The joined line is measured as a whole, so spaces count too. An empty line has one empty
    // word and comes back as one empty line.
    if (last !== undefined && widthOf(`${last} ${word}`) <= room) lines[lines.length - 1] = `${last} ${word}`;
    else lines.push(word);
  }
  return lines;
}
