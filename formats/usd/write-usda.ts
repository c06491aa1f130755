/// Writes a layer as OpenUSD text (usda 1.0). Numbers have as few digits as still read back the same.

import { runThrough } from '../../base/slices';
import { type Layer, ROOT, type Spec, splitPath } from './layer';
import { type Component, type Plain, type Scalar, typeInfo, type Value } from './values';

const STEP = '    ';
const PAUSE = 2048; // numbers between two steps

/// Fields that are said by the statement itself, or by what stands inside it.
const SAID = new Set(['specifier', 'typeName', 'custom', 'variability', 'default', 'connectionPaths', 'targetPaths', 'primChildren', 'properties']);

export const writeUsda = (layer: Layer): string => writeUsdaTo(layer, []).join('\n');

/// Appends the layer's lines to a list. An entry may hold several lines.
export function writeUsdaTo(layer: Layer, lines: string[]): string[] {
  return runThrough(usdaLines(layer, lines));
}

/**
 * Texts gather in `lines`, which is also what comes back; a yield carries nothing and only marks a
 * place to pause. `done` counts prims and properties together, and `progress` gets its share of
 * all specs when a prim closes on a multiple of 32.
 */
export function* usdaLines(layer: Layer, lines: string[] = [], progress?: (part: number) => void): Generator<void, string[]> {
  lines.push('#usda 1.0');
  const meta = metaLines(layer.specs.get(ROOT)!, STEP);
  if (meta.length) lines.push('(', ...meta, ')');
  lines.push('');
  const { size } = layer.specs;
  let done = 0;

  const prim = function* (path: string, indent: string): Generator<void> {
    const spec = layer.specs.get(path)!;
    const { specifier, typeName } = spec.fields;
    const head = [specifier.v, typeName?.v, quoted(splitPath(path).name)].filter(Boolean).join(' ');
    open(lines, `${indent}${head}`, spec, indent);
    lines.push(`${indent}{`);
    const inside = indent + STEP;
    const properties = layer.properties(path);
    for (const each of properties) yield* property(each, inside);
    for (const [at, child] of layer.children(path).entries()) {
      // A blank line parts a child from what stands before it; a first child with no properties
      // before it follows the brace directly.
      if (at || properties.length) lines.push('');
      yield* prim(child, inside);
    }
    lines.push(`${indent}}`);
    if (++done % 32 === 0) progress?.(done / size);
  };

  const property = function* (path: string, indent: string): Generator<void> {
    const spec = layer.specs.get(path)!;
    const { fields, type } = spec;
    const { name } = splitPath(path);
    done++;
    yield;
    if (type === 'relationship') {
      open(lines, `${indent}rel ${name} = ${items(fields.targetPaths)}`, spec, indent);
      return;
    }
    const head = [fields.custom?.v && 'custom', fields.variability?.v === 'uniform' && 'uniform', fields.typeName.v, name].filter(Boolean).join(' ');
    if (fields.connectionPaths) lines.push(`${indent}${head}.connect = ${items(fields.connectionPaths)}`);
    else open(lines, `${indent}${head}${fields.default ? ` = ${yield* valueText(fields.default, indent)}` : ''}`, spec, indent);
  };

  for (const child of layer.children(ROOT)) {
    yield* prim(child, '');
    // Parts the root prims, and after the last one gives the joined text its closing newline.
    lines.push('');
  }
  return lines;
}

/// A statement, and in parentheses what else is said of it.
function open(lines: string[], statement: string, spec: Spec, indent: string): void {
  const meta = metaLines(spec, indent + STEP);
  if (meta.length) lines.push(`${statement} (`, ...meta, `${indent})`);
  else lines.push(statement);
}

function metaLines({ fields }: Spec, indent: string): string[] {
  return Object.entries(fields).flatMap(([name, value]) => {
    if (SAID.has(name)) return [];
    // An explicit list gets no word before its name, which makes it the whole list. The type is
    // tested first because `in` throws on a plain string or number.
    const prefix = value.t.startsWith('listop:') && 'prependedItems' in (value.v as object) ? 'prepend ' : '';
    return `${indent}${prefix}${name} = ${formatValue(value, indent)}`;
  });
}

/// The text of a value; `indent` is that of the line it stands on.
export const formatValue = (value: Value, indent = ''): string => runThrough(valueText(value, indent));

function* valueText(value: Value, indent: string): Generator<void, string> {
  const { t, v } = value;
  if (t === 'dictionary') return dictText(v, indent);
  if (t === 'tokens') return `[${v.map(quoted).join(', ')}]`;
  if (t === 'listop:token' || t === 'listop:path') return items(value);
  if (t === 'specifier' || t === 'variability') return v;
  // The names handled above aren't in the type tables and typeInfo would return nothing for them,
  // so they must be dealt with before this.
  const { array, def } = typeInfo(t)!;
  if (!array && def.n === 1) return scalarText(def.k, v as Scalar);
  const numbers = v as Exclude<Plain, Scalar>;
  if (!array) return elementText(def, numbers, 0);
  let text = '';
  for (let at = 0; at < numbers.length; at += def.n) {
    text += (at ? ', ' : '') + elementText(def, numbers, at);
    // `at` moves by whole elements and may step over a multiple of PAUSE, so the test takes the
    // first element at or after one: with three components 2046 fails, 2049 leaves 1 and pauses,
    // 2052 leaves 4 and goes on.
    if (at % PAUSE < def.n) yield;
  }
  return `[${text}]`;
}

function elementText({ k, n, mat }: { k: Component; n: number; mat?: number }, values: ArrayLike<Scalar>, from: number): string {
  if (n === 1) return scalarText(k, values[from]);
  const tuple = (at: number, count: number) => `(${Array.from({ length: count }, (_, i) => scalarText(k, values[at + i])).join(', ')})`;
  if (!mat) return tuple(from, n);
  // Holds for square matrices, where n is mat times mat: with 4 rows the tuples start 0, 4, 8 and
  // 12 places after `from`.
  return `( ${Array.from({ length: mat }, (_, row) => tuple(from + row * mat, mat)).join(', ')} )`;
}

function scalarText(kind: Component, value: Scalar): string {
  if (kind === 'str' || kind === 'tok') return quoted(String(value));
  if (kind === 'bool') return value ? 'true' : 'false';
  return kind === 'f32' ? floatText(value as number) : doubleText(value as number);
}

function dictText(entries: ReadonlyMap<string, Value>, indent: string): string {
  const rows = [...entries].map(([key, value]) => {
    const name = /^[A-Za-z_]\w*$/.test(key) ? key : quoted(key);
    // The text format calls a list of tokens token[]. formatValue runs to its end at once, so an
    // array inside a dictionary is written without a pause.
    return `${indent}${STEP}${value.t === 'tokens' ? 'token[]' : value.t} ${name} = ${formatValue(value, indent + STEP)}\n`;
  });
  return `{\n${rows.join('')}${indent}}`;
}

/// What a list says. One path stands alone.
function items({ t, v }: Value): string {
  const list = typeof v === 'object' && 'explicitItems' in v ? v.explicitItems : typeof v === 'object' && 'prependedItems' in v ? v.prependedItems : [];
  const texts = list.map((each) => (t === 'listop:path' ? `<${each}>` : quoted(each)));
  return t === 'listop:path' && texts.length === 1 ? texts[0] : `[${texts.join(', ')}]`;
}

const ESCAPES: Record<string, string> = { '"': '\\"', '\\': '\\\\', '\n': '\\n', '\r': '\\r', '\t': '\\t' };

/**
 * One pass replaces everything, so backslashes put in by an escape aren't escaped again. Control
 * characters without a short form become two hex digits: U+0007 gives \x07.
 */
const quoted = (text: string): string =>
  // oxlint-disable-next-line no-control-regex
  `"${text.replace(/["\\\u0000-\u001f]/g, (each) => ESCAPES[each] ?? `\\x${each.charCodeAt(0).toString(16).padStart(2, '0')}`)}"`;

// ---- numbers

export function doubleText(value: number): string {
  // String drops the sign of negative zero, hence the test. It gives 1e+21 for 1e21, which is
  // written without the plus.
  if (Number.isFinite(value)) return Object.is(value, -0) ? '-0' : String(value).replace('e+', 'e');
  return Number.isNaN(value) ? 'nan' : value > 0 ? 'inf' : '-inf';
}

/// The fewest digits that read back as the same single-precision number.
export function floatText(value: number): string {
  const single = Math.fround(value);
  const size = Math.abs(single);
  if (Number.isInteger(single) && size < 1e6) return doubleText(single);
  // Negated so that NaN, which fails every comparison, comes in here too; it matches nothing in
  // the loop and ends as nan. Values too large for single precision are infinite by now and match
  // in the first round.
  if (!(size >= 1e-3 && size < 1e6)) {
    for (let digits = 1; digits < 9; digits++) {
      const near = Number(single.toPrecision(digits));
      if (Math.fround(near) === single) return doubleText(near);
    }
    // Nine significant digits tell any two single-precision numbers apart, so this needs no test.
    return doubleText(Number(single.toPrecision(9)));
  }
  // coordinates: the same by decimals, many times faster
  for (let scale = 10; ; scale *= 10) {
    // 0.1 in single precision is about 0.1000000015: times 10 it rounds to 1, and 1 / 10 reads
    // back the same, so the text is 0.1. The loop needs no limit, because from 0.001 up neighbours
    // lie more than 1e-10 apart and ten decimals are enough.
    const near = Math.round(single * scale) / scale;
    if (Math.fround(near) === single) return String(near);
  }
}
