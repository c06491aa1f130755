/// How the project measures: which openings are taken off an area. A method is a record that holds a published way of
/// measuring clause by clause; only what a clause states is applied. Areas are in the caller's unit.

export type FieldState = 'stated' | 'not-stated' | 'not-confirmed' | 'not-encoded';
export const FIELD_STATES: readonly FieldState[] = ['stated', 'not-stated', 'not-confirmed', 'not-encoded'];

/// One thing that a method may say. Values are only there when it is stated.
export type Clause<V> = { state: FieldState; clause: string } & Partial<V>;

export interface Method {
  id: string;
  name: string;
  source: { title: string; edition: string; publisher: string; read: string };
  review: { state: string; by: string; date: string };
  quantities: Record<string, { openings: Clause<OpeningsRule>; junctions: Clause<{ mode: string }>; reveals: Clause<{ measured: boolean; linearUpTo: number }> }>;
  masonry: { measure: Clause<{ unit: string }>; waste: Clause<{ pct: number }>; mortar: Clause<{ allowancePct: number }> };
}
export interface OpeningsRule {
  minArea: number; // openings up to this size stay in
  unit: string;
  inclusive: boolean; // one of exactly this size stays in as well
}

export const QUANTITIES = ['wall.side', 'finish.wall', 'finish.ceiling'] as const;
export type Quantity = (typeof QUANTITIES)[number];
/// "centre" measures walls along their middle lines from end to end, "clear" only between the walls that they run up to.
export const JUNCTIONS: readonly string[] = ['centre', 'clear'];
export const AREA_UNITS: Record<string, number> = { m2: 1, ft2: 0.09290304 }; // m²
export const METHOD_LIMITS = { bytes: 200_000, text: 1000 }; // characters of a file, of a clause

export interface MethodRule {
  minArea: number;
  inclusive: boolean;
  junction: string;
  reveals: { measured: boolean; linearUpTo: number };
  fallback: string[]; // what the method may say but nobody confirmed
  unheld: string[]; // what it says but can't be held
}

// Reading records

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);
const text = (value: unknown, limit = 200): string => (typeof value === 'string' ? value.trim().slice(0, limit) : '');
const positive = (value: unknown): number => (Number.isFinite(Number(value)) && Number(value) > 0 ? Number(value) : 0);

/// One clause; a state or clause that can't be says so under its path and is dropped.
export function cleanField<V>(raw: unknown, path: string, errors: string[], read: (raw: Record<string, unknown>) => V): Clause<V> | undefined {
  if (raw === undefined || raw === null) return { state: 'not-stated', clause: '' } as Clause<V>;
  const state = isRecord(raw) ? FIELD_STATES.find((each) => each === raw.state) : undefined;
  if (!state || !isRecord(raw)) return void errors.push(`${path}.state`);
  const clause = typeof raw.clause === 'string' ? raw.clause.trim() : '';
  if (clause.length > METHOD_LIMITS.text || (state === 'stated' && !clause)) errors.push(`${path}.clause`);
  return { state, clause: clause.slice(0, METHOD_LIMITS.text), ...(state === 'stated' ? read(raw) : {}) } as Clause<V>;
}

export function cleanMethod(raw: unknown): { method: Method | null; errors: string[] } {
  const errors: string[] = [];
  if (!isRecord(raw)) return { method: null, errors: ['method'] };
  const [id, name] = [text(raw.id, 80), text(raw.name)];
  if (!/^[\w.-]+$/.test(id)) errors.push('id');
  if (!name) errors.push('name');
  const [source, review, given, masonry] = [raw.source, raw.review, raw.quantities, raw.masonry].map((each) => (isRecord(each) ? each : {}));
  const none = { state: 'not-stated' as const, clause: '' };
  const quantities: Method['quantities'] = {};
  for (const key of QUANTITIES) {
    const fields = given[key];
    if (!isRecord(fields)) continue;
    const path = `quantities.${key}`;
    const openings = cleanField(fields.openings, `${path}.openings`, errors, ({ minArea, unit, inclusive }) => ({ minArea: positive(minArea), unit: Object.hasOwn(AREA_UNITS, String(unit)) ? String(unit) : 'm2', inclusive: inclusive !== false }));
    let junctions = cleanField(fields.junctions, `${path}.junctions`, errors, ({ mode }) => ({ mode: text(mode, 40) || 'centre' }));
    // another way can be named but not followed
    if (junctions?.mode && !JUNCTIONS.includes(junctions.mode)) junctions = { state: 'not-encoded', clause: junctions.clause };
    const reveals = cleanField(fields.reveals, `${path}.reveals`, errors, ({ measured, linearUpTo }) => ({ measured: measured === true, linearUpTo: positive(linearUpTo) }));
    quantities[key] = { openings: openings ?? none, junctions: junctions ?? none, reveals: reveals ?? none };
  }
  const method: Method = {
    id, name, quantities,
    source: { title: text(source.title), edition: text(source.edition), publisher: text(source.publisher), read: text(source.read) },
    review: { state: text(review.state), by: text(review.by), date: text(review.date) },
    masonry: {
      measure: cleanField(masonry.measure, 'masonry.measure', errors, ({ unit }) => ({ unit: text(unit, 20) || 'm2' })) ?? none,
      waste: cleanField(masonry.waste, 'masonry.waste', errors, ({ pct }) => ({ pct: positive(pct) })) ?? none,
      mortar: cleanField(masonry.mortar, 'masonry.mortar', errors, ({ allowancePct }) => ({ allowancePct: positive(allowancePct) })) ?? none,
    },
  };
  return { method: errors.length ? null : method, errors };
}

export function readMethodFile(file: string): { method: Method | null; errors: string[] } {
  if (file.length > METHOD_LIMITS.bytes) return { method: null, errors: ['size'] };
  let raw: unknown;
  try {
    raw = JSON.parse(file);
  } catch {
    return { method: null, errors: ['json'] };
  }
  const cleaned = cleanMethod(raw);
  return cleaned.method && builtinMethods().some(({ id }) => id === cleaned.method!.id) ? { method: null, errors: ['id.taken'] } : cleaned;
}

// Methods at hand

export const DEFAULT_METHOD = 'plain';

export interface PlainRules {
  id: string;
  name: string;
  clause: string;
  source?: Partial<Method['source']>;
  minArea: number; // openings up to this size are measured as if they were closed
  unit?: string;
  clear?: boolean; // walls only between the walls that they run up to
  reveals?: boolean; // beside the finishes of walls
}

export function openingsMethod({ id, name, minArea, unit = 'm2', clause, source = {}, clear, reveals }: PlainRules): Method {
  const openings = { state: 'stated', clause, minArea, unit, inclusive: true };
  const quantities = Object.fromEntries(QUANTITIES.map((key) => [key, {
    openings,
    ...(clear && key === 'wall.side' && { junctions: { state: 'stated', clause, mode: 'clear' } }),
    ...(reveals && key === 'finish.wall' && { reveals: { state: 'stated', clause, measured: true, linearUpTo: 0 } }),
  }]));
  return cleanMethod({ id, name, source, quantities }).method!;
}

let builtin: readonly Method[] | null = null;
export const builtinMethods = (): readonly Method[] =>
  (builtin ??= [
    cleanMethod({ id: DEFAULT_METHOD, name: 'Plain' }).method!,
    openingsMethod({ id: 'vob-c', name: 'VOB/C', minArea: 2.5, clause: 'ATV DIN 18350 and DIN 18363, section 5', source: { title: 'VOB Part C', publisher: 'DIN' } }),
  ]);
export const defaultMethod = (): Method => builtinMethods()[0];
export const isDefault = (method: Pick<Method, 'id'>): boolean => method.id === DEFAULT_METHOD;
export const findMethod = (id: string, further: readonly Method[] = []): Method | undefined => [...builtinMethods(), ...further].find((method) => method.id === id);

// What a method says of a quantity

/// `m2` is one square metre in the caller's unit of area, `mm` one millimetre in its unit of length.
export function methodRule(method: Method, quantity: string, { m2 = 1, mm = 1 } = {}): MethodRule {
  const fields = method.quantities[quantity];
  const asked = fields ? Object.entries(fields).filter(([name]) => name === 'openings' || (name === 'junctions' ? quantity.includes('wall') : quantity === 'finish.wall')) : [];
  const named = (state: FieldState) => asked.filter(([, field]) => field.state === state).map(([name]) => name);
  const { openings, junctions, reveals } = Object.fromEntries(asked.filter(([, { state }]) => state === 'stated')) as Partial<Method['quantities'][string]>;
  return {
    minArea: openings ? openings.minArea! * AREA_UNITS[openings.unit!] * m2 : 0,
    inclusive: openings ? openings.inclusive! : true,
    junction: junctions?.mode ?? 'centre',
    reveals: { measured: !!reveals?.measured, linearUpTo: reveals?.measured ? (reveals.linearUpTo ?? 0) * mm : 0 },
    fallback: named('not-confirmed'),
    unheld: named('not-encoded'),
  };
}

/// Whether an opening of this size is taken off.
export const deducts = (area: number, { minArea, inclusive }: Pick<MethodRule, 'minArea' | 'inclusive'>): boolean => (inclusive ? area > minArea : area >= minArea);

export interface Measured {
  gross: number;
  deducted: number;
  net: number;
}

export function measure(gross: number, openings: readonly number[]): Measured {
  const deducted = openings.reduce((sum, area) => sum + area, 0);
  return { gross, deducted, net: Math.max(0, gross - deducted) };
}

export interface Reveals {
  area: number; // those measured as areas
  length: number; // those measured as lengths
  n: number; // openings
}

/// The reveals of openings that are taken off: their sides and heads, of windows also the sill, as deep as `depth`.
export function revealsOf(openings: readonly { width: number; height: number; depth: number; window: boolean }[], rule: MethodRule): Reveals {
  const found: Reveals = { area: 0, length: 0, n: 0 };
  if (!rule.reveals.measured) return found;
  for (const { width, height, depth, window } of openings) {
    if (!(depth > 0 && width > 0 && height > 0) || !deducts(width * height, rule)) continue;
    const girth = 2 * height + (window ? 2 : 1) * width;
    found.n++;
    if (rule.reveals.linearUpTo > 0 && depth <= rule.reveals.linearUpTo) found.length += girth;
    else found.area += girth * depth;
  }
  return found;
}

/// An outline less its holes, as far as the rule takes them off.
export const outlineArea = (gross: number, holes: readonly number[], rule?: MethodRule | null): Measured => measure(gross, rule ? holes.filter((area) => deducts(area, rule)) : holes);
