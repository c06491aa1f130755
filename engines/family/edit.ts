/// Changes of a recipe. Each works on a copy and gives the changed recipe or a refusal, so that what an editor had
/// before stays whole in its list of undo steps.

import { evaluateFamily, WALL } from './evaluate';
import { formatNumber, no, parse, renameIn, RESERVED, type Said } from './expression';
import { allFields, exprFields, symFields, type Field } from './fields';
import { namesOf, readFamily } from './read';
import {
  AXES, cleanText, cleanValue, CONNECTOR_DIRS, CONNECTOR_DOMAINS, CONTEXT_NAMES, DETAIL_LEVELS, inputParams, isWordKind, KEY_PATTERN, LIMITS, PARAM_KINDS, PLANES, SOLID_KINDS, STYLES, SYMBOL_KINDS,
  type Connector, type FamilyRecipe, type Hotspot, type Param, type ParamKind, type Part, type Point3, type ProfilePoint, type Solid, type SolidKind, type SymbolKind, type SymbolPart,
} from './recipe';

/**
 * Callers tell the two outcomes apart by `ok`. `id` is present when the edit made something new,
 * such as a solid or a hotspot, so that an editor can select it. A refusal carries the message key
 * with the values to fill in, and no recipe.
 */
export type EditResult = { ok: true; fam: FamilyRecipe; id?: string } | { ok: false; error: Said };

const toomany = (what: string, n: number) => no('fam.err.toomany', { what, n });
/**
 * Brings both forms of input to expression text. A string of blanks ends up empty, which the
 * callers use as their sign for a missing value.
 */
const textOf = (value: string | number): string => (typeof value === 'number' ? formatNumber(value) : value.trim());

/// Hands a copy to an edit and reads the whole recipe again. An edit that refuses gives its refusal, one that made
/// something its id.
function edit(family: FamilyRecipe, work: (copy: FamilyRecipe) => void | string | { ok: false; error: Said }): EditResult {
  // All changes go into this copy, so a `work` that refuses halfway may leave it half changed: the
  // copy is dropped and the caller's recipe is untouched.
  const copy = structuredClone(family);
  const made = work(copy);
  // What `work` returns steers the result: an object is a refusal, a string is the id of what was
  // made, and undefined means a plain change. A callback must therefore not let a stray string
  // slip out as its value, since it would be handed on as an id.
  if (typeof made === 'object') return made;
  // The caller gets the recipe as `readFamily` gives it back, not the copy itself. Rules that the
  // single edits don't test are left to this reading, and the first of its errors becomes the
  // refusal.
  const { ok, family: read, errors } = readFamily(copy);
  if (!ok) return { ok: false, error: errors[0] };
  return { ok: true, fam: read, ...(made && { id: made }) };
}

/**
 * Takes the lowest free number, so gaps are filled: with s1 and s3 taken the next id is s2. An id
 * can thus return after its first owner was removed, and nothing outside the recipe should hold on
 * to one.
 */
function freshId(prefix: string, taken: Iterable<{ id: string }>): string {
  const ids = new Set([...taken].map(({ id }) => id));
  let n = 1;
  while (ids.has(`${prefix}${n}`)) n++;
  return `${prefix}${n}`;
}

// Parameters

/// Every place that reads a parameter.
export function usesOf(family: FamilyRecipe, key: string): string[] {
  const reads = (text: string) => parse(text).uses.includes(key);
  const found = family.params.filter(({ formula }) => formula !== undefined && reads(formula)).map((param) => param.key);
  for (const { label, get } of allFields(family)) if (reads(get())) found.push(label);
  for (const { id, drives } of family.hotspots ?? []) if (drives === key) found.push(`hotspot ${id} drives`);
  for (const { id, name, material } of family.solids) if (material === key) found.push(`${name || id} material`);
  return found;
}

/// Why a key may not be used, or null. `own` is the parameter's present key.
export function keyProblem(family: Pick<FamilyRecipe, 'params'>, key: unknown, own?: string): Said | null {
  const wrong = { key: 'fam.err.param', fill: { name: String(key).slice(0, 40) } };
  if (typeof key !== 'string' || !KEY_PATTERN.test(key) || RESERVED.has(key) || CONTEXT_NAMES.includes(key)) return wrong;
  return key !== own && family.params.some((param) => param.key === key) ? wrong : null;
}

export function addParam(family: FamilyRecipe, key: string, kind: ParamKind = 'length', value: unknown = 0, label = ''): EditResult {
  if (family.params.length >= LIMITS.params) return toomany('params', LIMITS.params);
  const error = keyProblem(family, key);
  if (error) return { ok: false, error };
  // An unknown kind falls back to `number` instead of being refused. For a word kind, a value that
  // is no string is replaced by empty text, which matters because the default value is the number
  // 0.
  const known = PARAM_KINDS.includes(kind) ? kind : 'number';
  const given = isWordKind(known) && typeof value !== 'string' ? '' : value;
  const named = cleanText(label, LIMITS.name);
  const fam = structuredClone(family);
  fam.params.push({ key, kind: known, value: cleanValue(known, given), ...(named && { label: named }) });
  return { ok: true, fam };
}

export function removeParam(family: FamilyRecipe, key: string): EditResult {
  if (!family.params.some((param) => param.key === key)) return no('fam.err.noparam', { name: key });
  // A family hosted by a wall must keep both of these parameters. The test stands before the
  // search for uses, so this reason is given even when the parameter is also used somewhere.
  if (family.host === 'wall' && (key === 'Width' || key === 'Height')) return no('fam.err.needs', { name: key });
  const uses = usesOf(family, key);
  // The message names at most three of the places, however many there are.
  if (uses.length) return no('fam.err.paramused', { name: key, where: uses.slice(0, 3).join(', ') });
  const fam = structuredClone(family);
  fam.params = fam.params.filter((param) => param.key !== key);
  return { ok: true, fam };
}

/**
 * A field left undefined keeps what the parameter has. An empty `formula` and a false `instance`
 * are different from that: they take the property away.
 */
export interface ParamPatch {
  kind?: ParamKind;
  value?: unknown;
  label?: string;
  formula?: string; // empty for none
  instance?: boolean;
}
export function setParam(family: FamilyRecipe, key: string, patch: ParamPatch): EditResult {
  return edit(family, (copy) => {
    const param = copy.params.find((each) => each.key === key);
    if (!param) return no('fam.err.noparam', { name: key });
    // The kind has to be set before the value, because the value is cleaned for the kind that
    // stands on the parameter by then. When the kind changes alone, the old value is cleaned again
    // to suit the new one.
    if (patch.kind) param.kind = patch.kind;
    if (patch.value !== undefined) param.value = cleanValue(param.kind, patch.value);
    else if (patch.kind) param.value = cleanValue(param.kind, param.value);
    if (patch.label !== undefined) param.label = patch.label;
    if (patch.formula !== undefined) param.formula = patch.formula.trim() || undefined;
    // A hotspot sets the value of the parameter it drives, and a formula would compute that same
    // value, so the two exclude each other. The test looks at the parameter after the patch, so it
    // also holds when the formula was there before.
    if (param.formula && (copy.hotspots ?? []).some(({ drives }) => drives === key)) return no('fam.err.paramused', { name: key, where: 'hotspot' });
    if (patch.instance !== undefined) param.instance = patch.instance || undefined;
  });
}

/// Gives a parameter another key everywhere.
export function renameParam(family: FamilyRecipe, key: string, next: string): EditResult {
  const error = keyProblem(family, next, key);
  if (error) return { ok: false, error };
  // Renaming would take the key away from a hosted family just as removal would. Renaming to the
  // same key is let through.
  if (family.host === 'wall' && next !== key && (key === 'Width' || key === 'Height')) return no('fam.err.needs', { name: key });
  // All references change within one edit, because the recipe is read again at its end. If the key
  // went first in an edit of its own, formulas and fields would still name a parameter that no
  // longer exists.
  return edit(family, (copy) => {
    const param = copy.params.find((each) => each.key === key);
    if (!param) return no('fam.err.noparam', { name: key });
    param.key = next;
    for (const each of copy.params) if (each.formula !== undefined) each.formula = renameIn(each.formula, key, next);
    for (const { get, set } of allFields(copy)) set(renameIn(get(), key, next));
    for (const hotspot of copy.hotspots ?? []) if (hotspot.drives === key) hotspot.drives = next;
    for (const solid of copy.solids) if (solid.material === key) solid.material = next;
  });
}

export function moveParam(family: FamilyRecipe, key: string, by: number): EditResult {
  const fam = structuredClone(family);
  const at = fam.params.findIndex((param) => param.key === key);
  if (at < 0) return no('fam.err.noparam', { name: key });
  const [param] = fam.params.splice(at, 1);
  // The index counts in the list without the parameter. From place 2, a `by` of -1 puts it at 1
  // and a `by` of -5 at 0. The clamp is needed since `splice` counts a negative start from the
  // end; a start past the end simply appends.
  fam.params.splice(Math.max(0, at + by), 0, param);
  return { ok: true, fam };
}

// Solids

/// The size texts that a new solid is built from.
export function frameOf({ params, host }: Pick<FamilyRecipe, 'params' | 'host'>): { W: string; D: string; H: string; hosted: boolean; centred: boolean } {
  // A parameter of a word kind gives no size, so it is passed over as if it were absent.
  const own = (key: string) => params.some((param) => param.key === key && !isWordKind(param.kind));
  const hosted = host === 'wall';
  // Sizes are parameter names where the family has them, so that new geometry follows later
  // changes of value. Without a `Depth`, a hosted family takes `WallThickness` and a free one the
  // fixed 300.
  return { W: own('Width') ? 'Width' : '300', D: own('Depth') ? 'Depth' : hosted ? 'WallThickness' : '300', H: own('Height') ? 'Height' : '300', hosted, centred: !hosted };
}

function newSolid(id: string, op: SolidKind, family: FamilyRecipe): Solid {
  const { W, D, H, hosted } = frameOf(family);
  const style = op === 'sweep' ? 'metal' : 'solid';
  if (op === 'box') {
    // The two cases have different origins. A hosted box runs from 0 to W along x and lies evenly
    // about y = 0; a free one is centred in x and starts at y = 0. With Width 900 and Depth 200,
    // hosted gives x 0 to 900 and y -100 to 100, free gives x -450 to 450 and y 0 to 200.
    const [x0, x1, y0, y1] = hosted ? ['0', W, `(-${D} / 2)`, `(${D} / 2)`] : [`(-${W} / 2)`, `(${W} / 2)`, '0', D];
    return { id, op, style, x0, y0, z0: '0', x1, y1, z1: H };
  }
  // The remaining kinds start from fixed numbers and don't follow the family's parameters until
  // someone edits their fields.
  if (op === 'extrude') return { id, op, style, plane: 'xy', at: '0', profile: [['0', '0'], ['200', '0'], ['200', '200'], ['0', '200']], depth: '100' };
  if (op === 'revolve') return { id, op, style, plane: 'xz', at: '0', profile: [['0', '0'], ['150', '0'], ['100', '300'], ['0', '300']], axis: ['0', '0', '0', '1'], angle: '360' };
  return { id, op, style, path: [['0', '0', '0'], ['0', '0', '300'], ['300', '0', '300']], radius: '15' };
}

/**
 * Solids and Booleans share one set of ids, because the operands `a` and `b` of a Boolean may name
 * either.
 */
const bodyIds = ({ solids, booleans }: FamilyRecipe) => [...solids, ...booleans];

export function addSolid(family: FamilyRecipe, kind: SolidKind = 'box'): EditResult {
  if (!SOLID_KINDS.includes(kind)) return no('fam.err.solid', { id: kind });
  if (family.solids.length >= LIMITS.solids) return toomany('solids', LIMITS.solids);
  const id = freshId('s', bodyIds(family));
  // The comma hands the id back as the value of the callback; `push` alone would return the new
  // length.
  return edit(family, ({ solids }) => (solids.push(newSolid(id, kind, family)), id));
}

/// Takes away the Booleans that stand on something that went, and those that stand on them.
function dropBooleans(family: FamilyRecipe, gone: Set<string>): void {
  // Goes round until a pass adds nothing, so the order of the list doesn't matter. If b1 stands on
  // s1 and b2 on b1, taking away s1 grows `gone` to s1, b1 and b2. The start of -1 makes sure of a
  // first pass. The caller's set is filled in place.
  for (let before = -1; before !== gone.size; ) {
    before = gone.size;
    for (const { id, a, b } of family.booleans) if (gone.has(a) || gone.has(b)) gone.add(id);
  }
  family.booleans = family.booleans.filter(({ id }) => !gone.has(id));
}

export function removeSolid(family: FamilyRecipe, id: string): EditResult {
  if (!family.solids.some((solid) => solid.id === id)) return no('fam.err.solid', { id });
  // A family keeps at least one solid, so the last one can't go.
  if (family.solids.length === 1) return no('fam.err.nosolids');
  return edit(family, (copy) => {
    copy.solids = copy.solids.filter((solid) => solid.id !== id);
    dropBooleans(copy, new Set([id]));
  });
}

export function duplicateSolid(family: FamilyRecipe, id: string): EditResult {
  const at = family.solids.findIndex((solid) => solid.id === id);
  if (at < 0) return no('fam.err.solid', { id });
  if (family.solids.length >= LIMITS.solids) return toomany('solids', LIMITS.solids);
  const own = freshId('s', bodyIds(family));
  // The copy goes right behind its original and takes over everything but the id, its name
  // included. Booleans that use the original aren't repeated, so the copy starts out as a free
  // operand.
  return edit(family, ({ solids }) => (solids.splice(at + 1, 0, { ...structuredClone(solids[at]), id: own }), own));
}

/// One expression of a solid or of a symbol part, by its place among its fields.
function setField(family: FamilyRecipe, fieldsOf: (copy: FamilyRecipe) => { where: string; fields: Field[] } | null, at: number, text: string, missing: { ok: false; error: Said }): EditResult {
  return edit(family, (copy) => {
    const found = fieldsOf(copy);
    const field = found?.fields[at];
    if (!found || !field) return missing;
    const given = text.trim();
    if (!given) return no('fam.err.field', { id: found.where, field: field.label });
    // Parsing here, with the names known to the recipe, lets the refusal say which field is wrong
    // and why, before anything is written.
    const { ok, error } = parse(given, namesOf(copy));
    if (!ok) return no('fam.err.unknown', { where: `${found.where} ${field.label}`, why: error });
    field.set(given);
  });
}
/**
 * `at` counts in the list from `exprFields` for this solid, so an editor has to number its inputs
 * from the same list. An index is good for the solid as it stands: once its points change, the
 * same number may mean another field.
 */
export const setSolidField = (family: FamilyRecipe, id: string, at: number, text: string): EditResult =>
  setField(family, ({ solids }) => {
    const solid = solids.find((each) => each.id === id);
    return solid ? { where: solid.name || id, fields: exprFields(solid) } : null;
  }, at, text, no('fam.err.solid', { id }));
export const setSymbolField = (family: FamilyRecipe, id: string, at: number, text: string): EditResult =>
  setField(family, ({ symbol }) => {
    const part = symbol?.parts.find((each) => each.id === id);
    return part ? { where: `symbol ${id}`, fields: symFields(part) } : null;
  }, at, text, no('fam.err.sympart', { id }));

export interface SolidPatch {
  name?: string;
  visible?: string; // empty for always
  style?: string;
  material?: string;
  detail?: string;
  plane?: string;
}
/**
 * Unknown words for `style`, `detail` and `plane` are passed over without a refusal, and the rest
 * of the patch still applies.
 */
export function setSolid(family: FamilyRecipe, id: string, patch: SolidPatch): EditResult {
  return edit(family, (copy) => {
    const solid = copy.solids.find((each) => each.id === id);
    if (!solid) return no('fam.err.solid', { id });
    if (patch.name !== undefined) solid.name = patch.name;
    if (patch.visible !== undefined) solid.visible = patch.visible.trim() || undefined;
    // `hasOwn` keeps out names that every object inherits, such as `toString`, which a plain `in`
    // would accept as a style.
    if (patch.style !== undefined && Object.hasOwn(STYLES, patch.style)) solid.style = patch.style;
    if (patch.material !== undefined) solid.material = patch.material;
    const [detail, plane] = [DETAIL_LEVELS.find((each) => each === patch.detail), PLANES.find((each) => each === patch.plane)];
    if (detail) solid.detail = detail;
    // Solids without a plane, such as a new box or sweep, don't gain one through a patch.
    if (plane && 'plane' in solid) solid.plane = plane;
  });
}

export interface ArraySpec {
  count: string | number;
  dx?: string | number;
  dy?: string | number;
  dz?: string | number;
}
type ArrayTexts = { count: string; dx: string; dy: string; dz: string };

/**
 * Returns the four texts or a refusal; callers tell them apart by looking for `ok`. A blank offset
 * becomes 0, while a blank count is refused, since there is no sensible default for it. A count of
 * 3 with `dx` 200 gives offsets 200, 0 and 0. `empty` lets solids and symbol parts word that
 * refusal in their own way.
 */
function arrayOf(family: FamilyRecipe, spec: ArraySpec, where: string, empty: () => { ok: false; error: Said }): ArrayTexts | { ok: false; error: Said } {
  const array: ArrayTexts = { count: textOf(spec.count), dx: textOf(spec.dx ?? '') || '0', dy: textOf(spec.dy ?? '') || '0', dz: textOf(spec.dz ?? '') || '0' };
  if (!array.count) return empty();
  const names = namesOf(family);
  for (const [field, text] of Object.entries(array)) {
    const { ok, error } = parse(text, names);
    if (!ok) return no('fam.err.unknown', { where: `${where} array ${field}`, why: error });
  }
  return array;
}

/**
 * Without a `spec` the array is taken off the solid.
 */
export function setSolidArray(family: FamilyRecipe, id: string, spec?: ArraySpec | null): EditResult {
  const result = edit(family, (copy) => {
    const solid = copy.solids.find((each) => each.id === id);
    if (!solid) return no('fam.err.solid', { id });
    const array = spec ? arrayOf(copy, spec, solid.name || id, () => no('fam.err.field', { id, field: 'array count' })) : undefined;
    if (array && 'ok' in array) return array;
    solid.array = array;
  });
  if (!result.ok || !spec) return result;
  // A count may be an expression, so its number is known only once the family is evaluated. This
  // runs with the parameters' own values and the default wall. Only an error about the count turns
  // the edit down; others are let through, as they needn't come from this array.
  const { error } = evaluateFamily(result.fam, {}, { wallThickness: WALL });
  return error?.key === 'fam.err.arraycount' ? { ok: false, error } : result;
}

// Booleans

/// What may still be joined or taken away: each solid and each result is used once. For an existing Boolean only what
/// stands before it counts.
export function operands({ solids, booleans }: FamilyRecipe, own?: string | null): string[] {
  // With s1, s2, s3 and a b1 made of s1 and s2, a new Boolean may use s3 and b1. For b1 itself the
  // answer is s1, s2 and s3: its own operands count as free, and results from b1 onwards are left
  // out, which keeps a Boolean from standing on itself. An `own` that isn't found leaves just
  // solids to choose from.
  const at = own ? booleans.findIndex(({ id }) => id === own) : booleans.length;
  const taken = new Set(booleans.flatMap(({ id, a, b }) => (id === own ? [] : [a, b])));
  return [...solids, ...booleans.slice(0, Math.max(0, at))].map(({ id }) => id).filter((id) => !taken.has(id));
}

export function addBoolean(family: FamilyRecipe, op = 'difference', a?: string, b?: string): EditResult {
  if (family.booleans.length >= LIMITS.booleans) return toomany('booleans', LIMITS.booleans);
  const free = operands(family);
  const first = a ?? free[0];
  const second = b ?? free.find((id) => id !== first);
  // Operands that the caller names must be free too. Using one twice would break the rule that
  // each body goes into a single Boolean.
  if (!first || !second || first === second || !free.includes(first) || !free.includes(second)) return no('fam.err.nooperand');
  const id = freshId('b', bodyIds(family));
  return edit(family, ({ booleans }) => (booleans.push({ id, op: op === 'union' ? 'union' : 'difference', a: first, b: second }), id));
}

export function removeBoolean(family: FamilyRecipe, id: string): EditResult {
  if (!family.booleans.some((each) => each.id === id)) return no('fam.err.boolean', { id });
  return edit(family, (copy) => dropBooleans(copy, new Set([id])));
}

export function setBoolean(family: FamilyRecipe, id: string, patch: { op?: string; a?: string; b?: string }): EditResult {
  return edit(family, ({ booleans }) => {
    const own = booleans.find((each) => each.id === id);
    const free = operands(family, id);
    // The patch is checked against what is free for this Boolean. A side that the patch leaves out
    // keeps its operand without a check here.
    if (!own || [patch.a, patch.b].some((each) => each !== undefined && !free.includes(each))) return no('fam.err.boolean', { id });
    const next = { ...own, a: patch.a ?? own.a, b: patch.b ?? own.b };
    // Tested on the merged result, because a patch of one side may name the operand already on the
    // other.
    if (next.a === next.b) return no('fam.err.boolean', { id });
    Object.assign(own, next, patch.op !== undefined && { op: patch.op === 'union' ? 'union' : 'difference' });
  });
}

// Profiles and paths

/// The points of a solid as expression texts, or none for a box.
export const pointsOf = (solid: Solid): readonly (ProfilePoint | Point3)[] => (solid.op === 'box' ? [] : solid.op === 'sweep' ? solid.path : solid.profile);

function editPoints(family: FamilyRecipe, id: string, work: (points: (ProfilePoint | Point3)[], solid: Solid) => void | { ok: false; error: Said }): EditResult {
  return edit(family, (copy) => {
    const solid = copy.solids.find((each) => each.id === id);
    if (!solid || solid.op === 'box') return no('fam.err.solid', { id });
    // `pointsOf` hands out the solid's own array, not a copy. The cast lifts its readonly type, so
    // that `work` can change the points in place within the copied recipe.
    return work(pointsOf(solid) as (ProfilePoint | Point3)[], solid);
  });
}

/**
 * The new point goes behind the one at `at`; -1 puts it first. A path point has three coordinates
 * but the caller gives two, so the third is taken from the point before, or from the first point
 * when inserting at the front.
 */
export const insertPoint = (family: FamilyRecipe, id: string, at: number, [u, v]: readonly [number, number]): EditResult =>
  editPoints(family, id, (points, solid) => {
    if (points.length >= LIMITS.points) return toomany('points', LIMITS.points);
    const before = points[Math.max(0, at)];
    points.splice(at + 1, 0, solid.op === 'sweep' ? [formatNumber(u), formatNumber(v), String(before?.[2] ?? '0')] : [formatNumber(u), formatNumber(v)]);
  });

export const movePoint = (family: FamilyRecipe, id: string, at: number, [u, v]: readonly [number, number]): EditResult =>
  editPoints(family, id, (points) => {
    if (!points[at]) return no('fam.err.points', { id });
    // Just the first two entries are replaced. The third, height for a path and bulge for a
    // profile, stays as it was.
    [points[at][0], points[at][1]] = [formatNumber(u), formatNumber(v)];
  });

export const removePoint = (family: FamilyRecipe, id: string, at: number): EditResult =>
  editPoints(family, id, (points, solid) => {
    // A path needs two points and a profile three, so removal stops at those numbers.
    if (!points[at] || points.length <= (solid.op === 'sweep' ? 2 : 3)) return no('fam.err.points', { id });
    points.splice(at, 1);
  });

export const setBulge = (family: FamilyRecipe, id: string, at: number, bulge: number): EditResult =>
  editPoints(family, id, (points, solid) => {
    // Rounding to twelve decimals turns tiny remainders of a calculation into a plain 0, which
    // then counts as straight below.
    const rounded = Math.round(bulge * 1e12) / 1e12;
    // Written as a negated comparison so that NaN is refused too: `NaN <= 10` is false, whereas
    // `NaN > 10` would be false as well and let it pass.
    if (solid.op === 'sweep' || !points[at] || !(Math.abs(rounded) <= 10)) return no('fam.err.points', { id });
    // A straight edge is stored as a point of two entries, not with a bulge of 0.
    points[at] = rounded ? [points[at][0], points[at][1], rounded] : [points[at][0], points[at][1]];
  });

/**
 * A bulge is the tangent of a quarter of the arc's angle: a quarter circle gives tan 22.5° =
 * 0.41421356 and a half circle tan 45° = 1. The sign picks the side.
 */
const BULGES = [0, 0.41421356, 1, -0.41421356, -1]; // straight, quarter and half circles to both sides
/**
 * Steps to the next entry and from -1 back to 0. A bulge that isn't in the list is found at -1, so
 * it becomes entry 0, a straight edge.
 */
export const cycleArc = (bulge: number): number => BULGES[(BULGES.findIndex((each) => Math.abs(each - bulge) < 1e-6) + 1) % BULGES.length];

// Hotspots, nested families, connectors

const list = <K extends 'hotspots' | 'parts' | 'connectors'>(family: FamilyRecipe, what: K): NonNullable<FamilyRecipe[K]> => (family[what] ??= []) as NonNullable<FamilyRecipe[K]>;

export function addHotspot(family: FamilyRecipe, drives?: string): EditResult {
  if ((family.hotspots ?? []).length >= LIMITS.hotspots) return toomany('hotspots', LIMITS.hotspots);
  const lengths = inputParams(family).filter(({ kind }) => kind === 'length');
  // Prefers the first length that no hotspot drives yet. When all have one, the first length gets
  // another.
  const key = drives ?? lengths.find((param) => !(family.hotspots ?? []).some((hotspot) => hotspot.drives === param.key))?.key ?? lengths[0]?.key;
  if (!key) return no('fam.err.nolength');
  const { W, D, H, hosted } = frameOf(family);
  const id = freshId('h', family.hotspots ?? []);
  // The grip sits where the driven size ends, so that it moves along with the value. For a hosted
  // family with Width 900 and Height 2100, the Width grip lies at 900, 0, 1050; in a free family
  // it lies at x = 450, as the body is centred there. Any other length is driven along x, at its
  // own value.
  const hotspot: Hotspot =
    key === 'Depth' ? { id, kind: 'point', axis: 'y', drives: key, at: ['0', key, `(${H} / 2)`] }
    : key === 'Height' ? { id, kind: 'point', axis: 'z', drives: key, at: [hosted ? `(${W} / 2)` : '0', hosted ? '0' : `(${D} / 2)`, key] }
    : { id, kind: 'point', axis: 'x', drives: key, at: [hosted || key !== 'Width' ? key : `(${key} / 2)`, hosted ? '0' : `(${D} / 2)`, `(${H} / 2)`] };
  return edit(family, (copy) => (list(copy, 'hotspots').push(hotspot), id));
}

export interface HotspotPatch {
  name?: string;
  kind?: string;
  axis?: string;
  drives?: string;
  at?: readonly (string | number)[];
  to?: readonly (string | number)[];
}
export function setHotspot(family: FamilyRecipe, id: string, patch: HotspotPatch): EditResult {
  return edit(family, (copy) => {
    const hotspot = copy.hotspots?.find((each) => each.id === id);
    if (!hotspot) return no('fam.err.hotspot', { id });
    if (patch.name !== undefined) hotspot.name = [...patch.name.replace(/\s+/g, ' ').trim()].slice(0, 60).join('') || undefined;
    if (patch.kind !== undefined) {
      hotspot.kind = patch.kind === 'edge' ? 'edge' : 'point';
      // An edge needs a second end. One that has none yet starts with a copy of `at`; turning back
      // into a point drops it.
      hotspot.to = hotspot.kind === 'edge' ? (hotspot.to ?? [...hotspot.at]) : undefined;
    }
    hotspot.axis = AXES.find((axis) => axis === patch.axis) ?? hotspot.axis;
    if (patch.drives !== undefined) hotspot.drives = String(patch.drives);
    // Runs after the kind is settled, so one patch can make an edge and give its `to`. For a point
    // a given `to` is ignored. All three coordinates must be filled in, as a missing one counts as
    // blank.
    for (const field of ['at', 'to'] as const) {
      const given = patch[field];
      if (!given || (field === 'to' && hotspot.kind !== 'edge')) continue;
      const texts = [0, 1, 2].map((i) => textOf(given[i] ?? '')) as Point3;
      if (texts.includes('')) return no('fam.err.field', { id, field });
      for (const text of texts) {
        const { ok, error } = parse(text, namesOf(copy));
        if (!ok) return no('fam.err.unknown', { where: `hotspot ${id} ${field}`, why: error });
      }
      hotspot[field] = texts;
    }
  });
}

/// `inside` are the families that hold this one, directly or through others: none of them may come into it.
export function addPart(family: FamilyRecipe, key: string, at: readonly (string | number)[] = ['0', '0', '0'], rot?: string | number, values?: Record<string, string | number>, inside: readonly string[] = []): EditResult {
  if ((family.parts ?? []).length >= LIMITS.parts) return toomany('parts', LIMITS.parts);
  // A family inside itself would nest without end, so neither its own key nor that of any holder
  // is accepted. The caller has to supply `inside`, because a recipe alone doesn't tell who holds
  // it.
  if (typeof key !== 'string' || key === family.key || inside.includes(key)) return no('fam.err.nestcycle', { name: key });
  const id = freshId('p', family.parts ?? []);
  const given = Object.entries(values ?? {}).map(([name, value]) => [name, textOf(value)]);
  // Missing coordinates become 0 here. `rot` and `values` are left off the part when there is
  // nothing to store.
  const part: Part = { id, family: key, at: [0, 1, 2].map((i) => textOf(at[i] ?? '0')) as Point3, ...(rot !== undefined && { rot: textOf(rot) }), ...(given.length && { values: Object.fromEntries(given) }) };
  return edit(family, (copy) => (list(copy, 'parts').push(part), id));
}

export function setPart(family: FamilyRecipe, id: string, patch: { at?: readonly string[]; rot?: string; values?: Record<string, string> }): EditResult {
  return edit(family, (copy) => {
    const part = copy.parts?.find((each) => each.id === id);
    if (!part) return no('fam.err.part', { id });
    if (patch.at) part.at = [0, 1, 2].map((i) => textOf(patch.at![i] ?? '')) as Point3;
    if (patch.rot !== undefined) part.rot = patch.rot.trim() || undefined;
    // Given values are laid over the present ones, so names that the patch doesn't mention stay.
    if (patch.values) part.values = { ...part.values, ...patch.values };
  });
}

export function addConnector(family: FamilyRecipe, domain = 'pipe', system = ''): EditResult {
  if (family.host === 'wall') return no('fam.err.connhosted');
  const known = CONNECTOR_DOMAINS.find((each) => each === domain);
  if (!known) return no('fam.err.connector', { id: domain });
  if ((family.connectors ?? []).length >= LIMITS.connectors) return toomany('connectors', LIMITS.connectors);
  const id = freshId('c', family.connectors ?? []);
  const pipe = known === 'pipe';
  // The defaults go by domain: a pipe gets size 20 and points to -z, any other domain gets size
  // 150 and +z. An empty `system` counts as not given.
  const connector: Connector = { id, domain: known, system: system || (pipe ? 'cw' : 'supply'), x: '0', y: '0', z: '0', dir: pipe ? '-z' : '+z', size: pipe ? '20' : '150', flow: 'in' };
  return edit(family, (copy) => (list(copy, 'connectors').push(connector), id));
}

export function setConnector(family: FamilyRecipe, id: string, patch: Partial<Record<keyof Connector, string>>): EditResult {
  return edit(family, (copy) => {
    const connector = copy.connectors?.find((each) => each.id === id);
    if (!connector || (patch.dir && !CONNECTOR_DIRS.some((dir) => dir === patch.dir))) return no('fam.err.connector', { id });
    // The id comes last so that a patch can't change it. Apart from the direction, the patched
    // texts are left for the reading at the end of the edit.
    Object.assign(connector, patch, { id });
  });
}

/**
 * An id that isn't in the list removes nothing and brings no refusal from here.
 */
export const removeFrom = (family: FamilyRecipe, what: 'hotspots' | 'parts' | 'connectors', id: string): EditResult =>
  edit(family, (copy) => {
    if (what === 'hotspots') copy.hotspots = copy.hotspots?.filter((each) => each.id !== id);
    else if (what === 'parts') copy.parts = copy.parts?.filter((each) => each.id !== id);
    else copy.connectors = copy.connectors?.filter((each) => each.id !== id);
  });

// The plan symbol

function newSymbolPart(id: string, kind: SymbolKind, family: FamilyRecipe): SymbolPart {
  const { W, D, hosted } = frameOf(family);
  // Same origins as for a new box, so a fresh symbol lies over the body in plan. In a free family
  // with Width 600 and Depth 400, the rectangle spans -300 to 300 by 0 to 400, and the circle has
  // its centre at 0, 200 and a radius of 100.
  const [x0, x1, y0, y1] = hosted ? ['0', W, `(-${D} / 2)`, `(${D} / 2)`] : [`(-${W} / 2)`, `(${W} / 2)`, '0', D];
  const middle = hosted ? [`(${W} / 2)`, '0'] : ['0', `(${D} / 2)`];
  switch (kind) {
    case 'rect': return { id, kind, x0, y0, x1, y1, fill: 'none' };
    case 'line': return { id, kind, x0, y0, x1, y1 };
    case 'circle': return { id, kind, cx: middle[0], cy: middle[1], r: `(${D} / 4)`, fill: 'none' };
    case 'arc': return { id, kind, cx: '0', cy: '0', r: `(${D} / 2)`, a0: '0', a1: '90' };
    case 'poly': return { id, kind, pts: [[x0, y0], [x1, y0], [middle[0], y1]], closed: true, fill: 'none' };
    case 'text': return { id, kind, x: middle[0], y: middle[1], h: '100', text: 'Text' };
  }
}

export function addSymbolPart(family: FamilyRecipe, kind: SymbolKind = 'rect'): EditResult {
  if (!SYMBOL_KINDS.includes(kind)) return no('fam.err.sympart', { id: kind });
  const parts = family.symbol?.parts ?? [];
  if (parts.length >= LIMITS.symbols) return toomany('symbols', LIMITS.symbols);
  const id = freshId('y', parts);
  return edit(family, (copy) => {
    // The first part brings the symbol into being, with mode `symbol`; later ones keep the mode
    // that was set.
    copy.symbol = { mode: copy.symbol?.mode ?? 'symbol', parts: [...(copy.symbol?.parts ?? []), newSymbolPart(id, kind, family)] };
    return id;
  });
}

export function duplicateSymbolPart(family: FamilyRecipe, id: string): EditResult {
  const parts = family.symbol?.parts ?? [];
  const at = parts.findIndex((part) => part.id === id);
  if (at < 0) return no('fam.err.sympart', { id });
  if (parts.length >= LIMITS.symbols) return toomany('symbols', LIMITS.symbols);
  const own = freshId('y', parts);
  // `symbol` is sure to exist here, since the part was found in it above.
  return edit(family, ({ symbol }) => (symbol!.parts.splice(at + 1, 0, { ...structuredClone(parts[at]), id: own }), own));
}

export function removeSymbolPart(family: FamilyRecipe, id: string): EditResult {
  return edit(family, (copy) => {
    const left = copy.symbol?.parts.filter((part) => part.id !== id) ?? [];
    // When the last part goes, the whole symbol goes with its mode, so no symbol without parts is
    // left behind.
    copy.symbol = left.length ? { ...copy.symbol!, parts: left } : undefined;
  });
}

export function setSymbolPart(family: FamilyRecipe, id: string, patch: { fill?: string; text?: string; closed?: boolean }): EditResult {
  return edit(family, ({ symbol }) => {
    const part = symbol?.parts.find((each) => each.id === id);
    if (!part) return no('fam.err.sympart', { id });
    Object.assign(part, patch);
  });
}

/**
 * `void` matters: an assignment yields the assigned string, which `edit` would take for the id of
 * something new. Without a symbol nothing is set, and any mode other than `cut` becomes `symbol`.
 */
export const setSymbolMode = (family: FamilyRecipe, mode: string): EditResult => edit(family, ({ symbol }) => void (symbol && (symbol.mode = mode === 'cut' ? 'cut' : 'symbol')));

export function setSymbolArray(family: FamilyRecipe, id: string, spec?: ArraySpec | null): EditResult {
  return edit(family, (copy) => {
    const part = copy.symbol?.parts.find((each) => each.id === id);
    if (!part) return no('fam.err.sympart', { id });
    const array = spec ? arrayOf(copy, spec, `symbol ${id}`, () => no('fam.err.symfield', { id, field: 'array count' })) : undefined;
    if (array && 'ok' in array) return array;
    // A symbol lies flat, so `dz` is dropped, although `arrayOf` has parsed it along with the
    // others.
    part.array = array && { count: array.count, dx: array.dx, dy: array.dy };
  });
}

/**
 * A name that is empty after cleaning is refused. The `void` keeps the text from being returned as
 * an id.
 */
export const setName = (family: FamilyRecipe, name: string): EditResult => {
  const text = cleanText(name, LIMITS.name);
  return text ? edit(family, (copy) => void (copy.name = text)) : no('fam.err.name');
};

/// The input parameters that an expression depends on, through formulas too.
export function inputsOf({ params }: Pick<FamilyRecipe, 'params'>, text: string): Param[] {
  // Each name is followed once, which lists an input a single time and also ends formulas that
  // refer to each other in a circle. For `A + B` with A defined as `B * 2`, the result is B alone.
  // Names that aren't parameters are passed over.
  const seen = new Set<string>();
  const found: Param[] = [];
  const follow = (expression: string) => {
    for (const name of parse(expression).uses) {
      if (seen.has(name)) continue;
      seen.add(name);
      const param = params.find(({ key }) => key === name);
      if (param?.formula !== undefined) follow(param.formula);
      else if (param) found.push(param);
    }
  };
  follow(text);
  return found;
}
