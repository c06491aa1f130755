/// Reading a recipe that came from outside: a file, a model, a service. What is out of range is brought into it; what
/// can't be understood is said, and such a recipe is not used.

import { formatNumber, parse, type Said } from './expression';
import { allFields } from './fields';
import {
  AXES, cleanText, cleanValue, CONNECTOR_DIRS, CONNECTOR_DOMAINS, CONTEXT_NAMES, DETAIL_LEVELS, FAMILY_KINDS, FILL_KEYS, FORMAT, inputParams, isWordKind, KEY_PATTERN, LIMITS, PARAM_KINDS,
  PLANES, SOLID_KINDS, STYLES, SYMBOL_FIELDS, SYMBOL_KINDS, SYMBOL_SHARED,
  type Boolean2, type Connector, type FamilyRecipe, type FamilySize, type Hotspot, type Param, type Part, type Point3, type ProfilePoint, type Solid, type SymbolPart, type Value,
} from './recipe';

/**
 * A recipe comes back whole or not at all: a single error makes family null, and on success errors
 * is empty.
 */
export type ReadResult = { ok: true; family: FamilyRecipe; errors: Said[] } | { ok: false; family: null; errors: Said[] };

type Raw = Record<string, unknown>;
/**
 * Arrays are ruled out separately because typeof calls them objects too.
 */
export const isRecord = (value: unknown): value is Raw => typeof value === 'object' && value !== null && !Array.isArray(value);
/**
 * The list is cut before it is filtered, so entries that are no records count towards the limit.
 * Anything beyond it is dropped without an error.
 */
const listOf = (value: unknown, most: number): Raw[] => (Array.isArray(value) ? value.slice(0, most).filter(isRecord) : []);
const oneOf = <T extends string>(all: readonly T[], value: unknown, other: T): T => all.find((each) => each === value) ?? other;
/**
 * There is no slash among the allowed characters, which keeps it free for joining the ids of
 * nested families, as in p1/s1.
 */
const ID = /^[\w-]{1,40}$/;

/// An expression as text; a number becomes one.
const expr = (value: unknown): string => (typeof value === 'number' ? formatNumber(value) : typeof value === 'string' ? value.trim() : '');

/**
 * Builds a new recipe piece by piece and gathers errors on the way instead of stopping at the
 * first. Parameters come before whatever refers to them, and solids before booleans. Expressions
 * are checked last, on the finished family.
 */
export function readFamily(raw: unknown): ReadResult {
  const errors: Said[] = [];
  const wrong = (key: string, fill?: Record<string, unknown>) => void errors.push({ key, fill });
  if (!isRecord(raw) || raw.format !== FORMAT || raw.version !== 1 || !cleanText(raw.key, 120)) return { ok: false, family: null, errors: [{ key: 'fam.err.notfamily' }] };

  // Solids, parts and booleans share this set, since booleans refer to their operands by id alone.
  // Symbol parts, hotspots and connectors have sets of their own.
  const ids = new Set<string>();
  /// The thing's own id, or a free one where it has none or somebody else's.
  const idOf = (value: unknown, prefix: string, taken = ids): string => {
    // The first to claim an id keeps it. A second s1, with s1 and s2 taken, becomes s3, and a
    // boolean that names s1 means the first.
    let id = typeof value === 'string' && ID.test(value) && !taken.has(value) ? value : '';
    for (let n = 1; !id; n++) if (!taken.has(`${prefix}${n}`)) id = `${prefix}${n}`;
    taken.add(id);
    return id;
  };
  // Returns an object to spread, so a missing name leaves no key behind.
  const label = (value: unknown) => {
    const text = cleanText(value, LIMITS.name);
    return text ? { name: text } : {};
  };
  const points = (id: string, value: unknown, least: number, size: 2 | 3): string[][] => {
    // The error is noted and an empty list returned, so the rest of the recipe is still read and
    // its errors found in the same pass.
    if (!Array.isArray(value) || value.length < least || value.length > LIMITS.points) return wrong('fam.err.points', { id }), [];
    return value.flatMap((point: unknown) => {
      // Only the first size entries are checked. A profile point's third entry passes as it is and
      // is dealt with by the caller.
      if (Array.isArray(point) && point.length >= size && point.slice(0, size).every((each) => typeof each === 'string' || typeof each === 'number')) return [point as string[]];
      wrong('fam.err.points', { id });
      return [];
    });
  };
  // Without a list the place is the origin, but a list that is too short leaves an empty text,
  // which is later reported as an empty field.
  const triple = (value: unknown): Point3 => [0, 1, 2].map((i) => expr(Array.isArray(value) ? value[i] : '0')) as Point3;

  const params: Param[] = [];
  for (const each of listOf(raw.params, LIMITS.params)) {
    const { key } = each;
    // A refused parameter is left out of params, so what depends on it may bring further errors.
    if (typeof key !== 'string' || !KEY_PATTERN.test(key) || CONTEXT_NAMES.includes(key) || params.some((param) => param.key === key)) {
      wrong('fam.err.param', { name: String(key).slice(0, 40) });
      continue;
    }
    const kind = oneOf(PARAM_KINDS, each.kind, 'number');
    const name = cleanText(each.label, LIMITS.name);
    // Kinds that hold words can't be calculated, so a formula given for one is ignored.
    const formula = isWordKind(kind) ? '' : expr(each.formula);
    // A formula rules out instance, because a derived value is not set from outside. Optional keys
    // are added only where they say something.
    params.push({ key, kind, value: cleanValue(kind, each.value), ...(name && { label: name }), ...(formula && { formula }), ...(each.instance === true && !formula && { instance: true }) });
  }

  const solids = listOf(raw.solids, LIMITS.solids).flatMap((each): Solid[] => {
    // The id is settled before the kind is checked, so the message can name the solid.
    const id = idOf(each.id, 's');
    const op = SOLID_KINDS.find((kind) => kind === each.op);
    if (!op) return wrong('fam.err.solid', { id }), [];
    const detail = oneOf(DETAIL_LEVELS, each.detail, 'coarse');
    const material = cleanText(each.material, 80);
    // What all kinds of solid have in common. Offsets of an array default to 0, but a missing
    // count stays empty and is reported later. Asking for an own property of STYLES keeps
    // inherited names such as constructor from passing as a style.
    const head = {
      id,
      ...label(each.name),
      ...(expr(each.visible) && { visible: expr(each.visible) }),
      ...(isRecord(each.array) && { array: { count: expr(each.array.count), dx: expr(each.array.dx) || '0', dy: expr(each.array.dy) || '0', dz: expr(each.array.dz) || '0' } }),
      style: typeof each.style === 'string' && Object.hasOwn(STYLES, each.style) ? each.style : 'solid',
      ...(material && { material }),
      ...(detail !== 'coarse' && { detail }),
    };
    // Missing coordinates are kept as empty text on purpose: the check at the end then says which
    // field is blank.
    if (op === 'box') return [{ ...head, op, x0: expr(each.x0), y0: expr(each.y0), z0: expr(each.z0), x1: expr(each.x1), y1: expr(each.y1), z1: expr(each.z1) }];
    if (op === 'sweep') return [{ ...head, op, path: points(id, each.path, 2, 3).map(triple), radius: expr(each.radius) }];
    const profile = points(id, each.profile, 2, 2).map((point): ProfilePoint => {
      // Rounding to twelve decimals lets a bulge that is zero but for calculation noise vanish.
      // Text that is no number gives NaN, which the next line drops like 0.
      const bulge = Math.round(Number(point[2] ?? 0) * 1e12) / 1e12;
      return bulge && Math.abs(bulge) <= 10 ? [expr(point[0]), expr(point[1]), bulge] : [expr(point[0]), expr(point[1])];
    });
    // two points enclose something only with an arc between them
    if (profile.length === 2 && !profile.some(([, , bulge]) => bulge)) wrong('fam.err.points', { id });
    const flat = { ...head, plane: oneOf(PLANES, each.plane, 'xy'), at: expr(each.at), profile };
    if (op === 'extrude') return [{ ...flat, op, depth: expr(each.depth) }];
    // There is no default axis; without a list, four empty fields are reported.
    const axis = [0, 1, 2, 3].map((i) => expr(Array.isArray(each.axis) ? each.axis[i] : '')) as [string, string, string, string];
    return [{ ...flat, op, axis, angle: expr(each.angle) }];
  });
  const parts = listOf(raw.parts, LIMITS.parts).map((each): Part => {
    const id = idOf(each.id, 'p');
    const family = cleanText(each.family, 120);
    // Catches a missing family and one that contains itself directly. Longer rings need the other
    // recipes and are found on evaluation.
    if (!family || family === raw.key) wrong('fam.err.nestcycle', { name: family });
    // Entries with an unusable key or an empty value are dropped without an error, and the inner
    // family's own value stands.
    const values = isRecord(each.values) ? Object.entries(each.values).filter(([key, value]) => KEY_PATTERN.test(key) && expr(value)) : [];
    return { id, family, at: triple(each.at), ...(expr(each.rot) && { rot: expr(each.rot) }), ...(values.length && { values: Object.fromEntries(values.map(([key, value]) => [key, expr(value)])) }) };
  });
  // Said only when nothing else is wrong, as a solid refused above has already been reported.
  if (!solids.length && !parts.length && !errors.length) wrong('fam.err.nosolids');

  const booleans: Boolean2[] = [];
  // What may still be used as an operand. Order matters: after b1 has taken s1 and s2, neither is
  // free but b1 is, so a later boolean may build on it and an earlier one may not.
  const free = new Set(solids.map(({ id }) => id));
  for (const each of listOf(raw.booleans, LIMITS.booleans)) {
    const id = idOf(each.id, 'b');
    const [a, b] = [String(each.a), String(each.b)];
    // each solid and each result is used up by the first that takes it
    if (a === b || !free.delete(a) || !free.delete(b)) {
      // Since delete doubles as the test, a may already be struck off when b fails. That has no
      // further effect, because the error refuses the whole recipe.
      wrong('fam.err.boolean', { id });
      continue;
    }
    booleans.push({ id, op: each.op === 'union' ? 'union' : 'difference', a, b });
    free.add(id);
  }

  const rawSymbol = isRecord(raw.symbol) ? raw.symbol : null;
  const symbolIds = new Set<string>();
  const symbols = listOf(rawSymbol?.parts, LIMITS.symbols).flatMap((each): SymbolPart[] => {
    const id = idOf(each.id, 'y', symbolIds);
    const kind = SYMBOL_KINDS.find((one) => one === each.kind);
    if (!kind) return wrong('fam.err.sympart', { id }), [];
    // Shared fields are kept only where given, but those the kind requires are kept even when
    // empty, so that a blank one is reported.
    const given = [...SYMBOL_SHARED.filter((name) => expr(each[name])), ...SYMBOL_FIELDS[kind]].map((name) => [name, expr(each[name])]);
    return [{
      id, kind, ...Object.fromEntries(given),
      ...(isRecord(each.array) && { array: { count: expr(each.array.count), dx: expr(each.array.dx) || '0', dy: expr(each.array.dy) || '0' } }),
      ...(kind === 'poly' && { pts: points(id, each.pts, 2, 2).map(([x, y]): [string, string] => [expr(x), expr(y)]), closed: each.closed === true }),
      ...(['rect', 'circle', 'poly'].includes(kind) && { fill: oneOf(FILL_KEYS, each.fill, 'none') }),
      ...(kind === 'text' && { text: cleanText(each.text, 120) }),
    }];
  });

  const hotspotIds = new Set<string>();
  const hotspots = listOf(raw.hotspots, LIMITS.hotspots).map((each): Hotspot => {
    const id = idOf(each.id, 'h', hotspotIds);
    const drives = String(each.drives);
    // Dragging solves for this parameter, so it has to be an input that holds a number.
    if (!inputParams({ params }).some(({ key, kind }) => key === drives && !isWordKind(kind))) wrong('fam.err.hotspot', { id });
    const at = triple(each.at);
    // An edge without a second end gets a copy of at, not the same array: fields are written in
    // place, and a shared one would move both ends together.
    return { id, ...label(each.name), kind: each.kind === 'edge' ? 'edge' : 'point', axis: oneOf(AXES, each.axis, 'x'), drives, at, ...(each.kind === 'edge' && { to: each.to ? triple(each.to) : [...at] }) };
  });
  // A family in a wall keeps its base but has its connectors ignored; for any other it is the
  // other way round.
  const hosted = raw.host === 'wall';
  const connectorIds = new Set<string>();
  const connectors = (hosted ? [] : listOf(raw.connectors, LIMITS.connectors)).map((each): Connector => ({
    id: idOf(each.id, 'c', connectorIds), ...label(each.name),
    domain: oneOf(CONNECTOR_DOMAINS, each.domain, 'pipe'),
    system: cleanText(each.system, 40),
    x: expr(each.x), y: expr(each.y), z: expr(each.z),
    dir: oneOf(CONNECTOR_DIRS, each.dir, '+z'),
    size: expr(each.size),
    flow: oneOf(['in', 'out', 'both'], each.flow, 'in'),
  }));

  // The two sizes a wall family needs must be inputs, neither derived nor set per instance.
  if (hosted) for (const key of ['Width', 'Height']) if (!inputParams({ params }).some((param) => param.key === key && !param.instance)) wrong('fam.err.needs', { name: key });

  const ifc = isRecord(raw.ifc) ? raw.ifc : {};
  const [category, fixture] = [cleanText(raw.category, 40), cleanText(raw.fixture, 40)];
  const kind = oneOf(FAMILY_KINDS, raw.kind, 'generic');
  const predefined = typeof ifc.predefined === 'string' && /^[A-Z_0-9]{1,60}$/.test(ifc.predefined) ? ifc.predefined : '';
  // Only known keys are carried over, so anything else in the source is lost here. Empty lists and
  // unset options are left out altogether.
  const family: FamilyRecipe = {
    format: FORMAT, version: 1, key: cleanText(raw.key, 120),
    name: cleanText(raw.name, LIMITS.name) || cleanText(raw.key, LIMITS.name),
    kind, host: hosted ? 'wall' : 'none', base: hosted ? cleanText(raw.base, 40) : '',
    ...(category && { category }),
    ifc: { class: typeof ifc.class === 'string' && /^Ifc[A-Za-z]{2,60}$/.test(ifc.class) ? ifc.class : kind === 'door' ? 'IfcDoor' : kind === 'window' ? 'IfcWindow' : 'IfcBuildingElementProxy', ...(predefined && { predefined }) },
    params, solids, booleans,
    ...(symbols.length && { symbol: { mode: rawSymbol?.mode === 'cut' ? 'cut' : 'symbol', parts: symbols } }),
    ...(hotspots.length && { hotspots }),
    ...(parts.length && { parts }),
    ...(connectors.length && { connectors }),
    ...(fixture && { fixture }),
    ...(raw.starter === true && { starter: true }),
    ...(Number.isInteger(raw.revision) && Number(raw.revision) > 0 && { revision: Number(raw.revision) }),
    ...(Array.isArray(raw.sizes) && { sizes: sizesOf(raw.sizes) }),
    ...(Array.isArray(raw.uses) && { uses: raw.uses as FamilyRecipe[] }), // read when they are taken in
  };
  // Expressions wait until the structure holds; otherwise a refused parameter would be followed by
  // an unknown name wherever it is used.
  if (!errors.length) errors.push(...exprErrors(family));
  return errors.length ? { ok: false, family: null, errors } : { ok: true, family, errors };
}

/**
 * Values are kept as they came, as text or numbers, with no check against the parameters. Other
 * types are dropped.
 */
const sizesOf = (all: unknown[]): FamilySize[] =>
  listOf(all, LIMITS.sizes).map(({ name, values }) => ({
    name: cleanText(name, LIMITS.name),
    values: isRecord(values) ? Object.fromEntries(Object.entries(values).filter((pair): pair is [string, Value] => typeof pair[1] === 'string' || typeof pair[1] === 'number')) : {},
  }));

/// The names that expressions of a family may use.
export const namesOf = ({ params, host }: Pick<FamilyRecipe, 'params' | 'host'>): Set<string> =>
  new Set([...params.filter(({ kind }) => !isWordKind(kind)).map(({ key }) => key), ...(host === 'wall' ? CONTEXT_NAMES : [])]);

/**
 * Checks formulas first, then each field outside them. A formula that doesn't parse is reported
 * once and left out of the search for rings.
 */
function exprErrors(family: FamilyRecipe): Said[] {
  const names = namesOf(family);
  const errors: Said[] = [];
  const formulas = new Map<string, string[]>();
  for (const { key, formula } of family.params) {
    if (formula === undefined) continue;
    const { ok, uses, error } = parse(formula, names);
    if (ok) formulas.set(key, uses);
    else errors.push({ key: 'fam.err.unknown', fill: { where: key, why: error } });
  }
  // Each member of a ring is reported: with A reading B and B reading A there are two errors. A
  // parameter that merely reads one of them is not.
  for (const key of formulas.keys()) if (inRing(key, formulas)) errors.push({ key: 'fam.err.ring', fill: { name: key } });
  // Unlike names, this includes the parameters that hold words.
  const keys = new Set(family.params.map(({ key }) => key));
  for (const { label, get } of allFields(family)) {
    const text = get();
    if (label.startsWith('part ') && keys.has(text)) continue; // a word goes on to the family inside by its key
    // Splitting at the last space allows for names with spaces: Table top x0 gives the id Table
    // top and the field x0.
    if (!text) errors.push({ key: 'fam.err.field', fill: { id: label.slice(0, label.lastIndexOf(' ')), field: label.slice(label.lastIndexOf(' ') + 1) } });
    else {
      const { ok, error } = parse(text, names);
      if (!ok) errors.push({ key: 'fam.err.unknown', fill: { where: label, why: error } });
    }
  }
  return errors;
}

/// Whether a derived parameter depends on itself.
function inRing(key: string, formulas: ReadonlyMap<string, readonly string[]>): boolean {
  // Without this the walk would never end on a ring that key leads into but is not part of, such
  // as A reading B while B and C read each other.
  const seen = new Set<string>();
  // A copy, because pop would otherwise empty the list stored in the map.
  const open = [...(formulas.get(key) ?? [])];
  for (let next = open.pop(); next !== undefined; next = open.pop()) {
    if (next === key) return true;
    if (seen.has(next)) continue;
    seen.add(next);
    open.push(...(formulas.get(next) ?? []));
  }
  return false;
}
