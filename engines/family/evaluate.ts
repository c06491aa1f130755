/// A recipe at one size, as plain numbers. It runs on every move of a drag and never throws on values: what can't be
/// built is told as a text key with its values.

import { evaluate, ExprError, parse, type Said } from './expression';
import { allFields } from './fields';
import {
  DETAIL_LEVELS, fullValues, isWordKind, LIMITS, SYMBOL_FIELDS,
  type Axis, type Connector, type Detail, type FamilyRecipe, type Param, type Part, type Solid, type SymbolPart, type Value, type Values,
} from './recipe';
import { besideAxis, quarterTurn, shifted, type Corner, type EvSolid, type Vec2, type Vec3 } from './solids';
import type { EvSymbolPart } from './symbol';

/**
 * All three may be left out: the wall then counts as WALL thick, no solid is dropped for its
 * detail, and any part that asks for another family fails with 'fam.err.nofamily'.
 */
export interface EvalContext {
  wallThickness?: number; // mm
  detail?: Detail | 'auto';
  family?: (key: string) => FamilyRecipe | null | undefined; // those that may stand inside this one
}
export const WALL = 140; // mm: where nobody says how thick the wall is

/// What the body is made of: solids, and what Booleans make of them.
export type BodyNode = { style: string; material: string } & ({ kind: 'solid'; id: string } | { kind: 'bool'; op: 'union' | 'difference'; a: BodyNode; b: BodyNode });

export interface EvHotspot {
  id: string;
  name: string;
  kind: 'point' | 'edge';
  axis: Axis;
  drives: string;
  p: Vec3;
  /**
   * set only for an 'edge' whose recipe has a "to"; null otherwise
   */
  q: Vec3 | null;
}
export type EvConnector = Pick<Connector, 'id' | 'domain' | 'system' | 'dir' | 'flow'> & { name: string; at: Vec3; size: number };

/**
 * Either ok with a null error, or not ok with an error and empty collections. The map also holds
 * solids that are not visible, while the nodes under "roots" name visible ones only; so what is to
 * be drawn is found through the roots and not by going through the map.
 */
export interface Evaluation {
  ok: boolean;
  error: Said | null;
  solids: ReadonlyMap<string, EvSolid>;
  roots: readonly BodyNode[];
  hotspots: readonly EvHotspot[];
  symbol: readonly EvSymbolPart[];
  connectors: readonly EvConnector[];
}

/**
 * One object goes by reference through all nested builds, so the shape count adds up over the
 * whole tree. It is made afresh for each evaluation, and so nothing needs to be put back when an
 * error breaks one off.
 */
interface Run {
  ctx: EvalContext;
  detail: number;
  shapes: number; // made so far, over all families inside each other
  inside: string[]; // the families on the way down
}

/**
 * The same bound serves for lengths, for profile areas and for the angle of a revolve.
 */
const FLAT = 0.01; // mm: what is thinner is not there

/**
 * The return type "never" lets it stand where a value is expected, as in "ok ? n : fail(...)".
 */
const fail = (key: string, fill?: Record<string, unknown>): never => {
  throw new ExprError(key, fill);
};

export function evaluateFamily(family: FamilyRecipe, values: Values = {}, ctx: EvalContext = {}): Evaluation {
  // A detail that is not among the levels, or none at all, gives -1 and becomes one past the last
  // level, so that every solid passes the detail test.
  const level = DETAIL_LEVELS.findIndex((each) => each === ctx.detail);
  try {
    const result = build(family, values, { ctx, detail: level < 0 ? DETAIL_LEVELS.length : level, shapes: 0, inside: [] });
    // Solids may exist and still leave no root: all hidden, too flat, or in rows of zero copies.
    if (!result.roots.length) fail('fam.err.noshape');
    return { ok: true, error: null, ...result };
  } catch (error) {
    // Only an ExprError tells of a recipe or its values. Anything else is a fault of the program
    // and must not be shown as one of the family.
    if (!(error instanceof ExprError)) throw error;
    return { ok: false, error: { key: error.key, fill: error.fill }, solids: new Map(), roots: [], hotspots: [], symbol: [], connectors: [] };
  }
}

/// The number of an expression of a family at a size, or null.
export function exprAt(family: FamilyRecipe, text: string, values: Values, ctx: EvalContext = {}): number | null {
  // Every formula of the family is worked out first, so a failing one gives null even when the
  // text does not use it.
  try {
    return evaluate(text, scopeOf(family, fullValues(family, values), ctx));
  } catch (error) {
    if (error instanceof ExprError) return null;
    throw error;
  }
}

/**
 * Fills in the plain parameters first and the derived ones after them, since a formula may read
 * any plain one. A word parameter without a formula stays out, so an expression that names it
 * fails like one with an unknown name.
 */
function scopeOf({ params, host }: FamilyRecipe, values: Values, ctx: EvalContext): Map<string, number> {
  const scope = new Map<string, number>();
  // Set before the parameters, so one with this same key replaces it. Without a wall as host the
  // name has no value.
  if (host === 'wall') scope.set('WallThickness', ctx.wallThickness ?? WALL);
  // A value that is no number is stored as NaN and reported only by an expression that reads it.
  for (const { key, kind, formula } of params) if (formula === undefined && !isWordKind(kind)) scope.set(key, Number(values[key]));
  for (const param of inOrder(params)) {
    try {
      // Rounded before it is stored, so later formulas see what the parameter really holds: an
      // 'integer' that comes to 2.5 counts as 3 for all that follow.
      scope.set(param.key, cleanNumber(param, evaluate(param.formula!, scope)));
    } catch (error) {
      // The first error becomes the "why" of a new one that names the parameter, as its text alone
      // would not say which formula failed.
      if (error instanceof ExprError) fail('fam.err.formula', { name: param.label || param.key, why: { key: error.key, fill: error.fill } });
      throw error;
    }
  }
  return scope;
}

/**
 * Kept by the identity of the array, so a drag sorts only once and the entry goes away with the
 * recipe. An array changed in place would keep its old order.
 */
const orders = new WeakMap<readonly Param[], Param[]>();

/// The derived parameters, each after those that it needs.
function inOrder(params: readonly Param[]): Param[] {
  const known = orders.get(params);
  if (known) return known;
  const open = new Map(params.filter(({ formula }) => formula !== undefined).map((param) => [param.key, param]));
  const found: Param[] = [];
  while (open.size) {
    // Takes one whose formula uses nothing still open. With A = B * 2 and B = Width / 2, A has to
    // wait for B, so B goes first and A follows in the next round. Names that are not derived do
    // not hold anything up.
    const next = [...open.values()].find(({ formula }) => !parse(formula!).uses.some((name) => open.has(name)));
    // a ring has no beginning; recipes with one are refused when they are read
    const param = next ?? [...open.values()][0];
    // One leaves the map in each round, so the loop ends even for a ring. Whoever is taken out of
    // turn then reads a name that has no value yet, and the evaluation reports it.
    open.delete(param.key);
    found.push(param);
  }
  orders.set(params, found);
  return found;
}

/**
 * Halves round upwards, 2.5 to 3 and -2.5 to -2; for 'yesno' whatever is not 0 becomes 1.
 */
const cleanNumber = ({ kind }: Param, value: number) => (kind === 'integer' || kind === 'pen' ? Math.round(value) : kind === 'yesno' ? Number(value !== 0) : value);

type Built = Omit<Evaluation, 'ok' | 'error'>;

/**
 * Evaluates one family in its own scope; "nested" calls it again for each part, so this is where
 * the recursion is bounded.
 */
function build(family: FamilyRecipe, given: Values, run: Run): Built {
  // The list holds only the families around this one, not those already finished, so the same
  // family may stand side by side several times.
  if (run.inside.includes(family.key)) fail('fam.err.nestcycle', { name: family.name });
  // The outermost family finds an empty list, so the limit counts it as one of the levels.
  if (run.inside.length >= LIMITS.depth) fail('fam.err.deep', { n: LIMITS.depth });
  const values = fullValues(family, given);
  const scope = scopeOf(family, values, run.ctx);
  // Bound to the scope of this family: a nested one does not see these names and gets its numbers
  // through the values of its part. The limit works on both sides of zero.
  const number = (text: string): number => {
    const value = evaluate(text, scope);
    return Math.abs(value) <= LIMITS.value ? value : fail('expr.does_not_give_number', { name: text });
  };
  try {
    return parts(family, values, run, number);
  } catch (error) {
    // where it went wrong is only looked for when something did
    const at = error instanceof ExprError && error.key.startsWith('expr.') ? allFields(family).find(({ get }) => !gives(() => number(get()))) : undefined;
    // Only bare 'expr.' errors get the label of their field. Those with a 'fam.err.' key pass
    // unchanged, so a failure deep inside keeps the label given by the innermost family.
    if (at && error instanceof ExprError) fail('fam.err.value', { where: at.label, why: { key: error.key, fill: error.fill } });
    throw error;
  }
}

/**
 * Only whether it throws counts; a result of 0 is as good as any other.
 */
function gives(work: () => number): boolean {
  try {
    work();
    return true;
  } catch {
    return false;
  }
}

/**
 * The order matters: solids first, then the Booleans that take them by id, then the roots from
 * what no Boolean has used, and last the nested families, which are therefore out of reach for the
 * Booleans here.
 */
function parts(family: FamilyRecipe, values: Values, run: Run, number: (text: string) => number): Built {
  const solids = new Map<string, EvSolid>();
  const nodes = new Map<string, BodyNode[]>(); // what stands for a solid or a Boolean: several for a row of copies
  const count = (n = 1) => {
    run.shapes += n;
    if (run.shapes > LIMITS.shapes) fail('fam.err.shapes', { n: LIMITS.shapes });
  };
  // Rounds before it tests, so 2.5 makes 3 copies. Zero is allowed and simply leaves nothing.
  const copiesOf = (text: string): number => {
    const n = Math.round(number(text));
    return n >= 0 && n <= LIMITS.copies ? n : fail('fam.err.arraycount', { n: LIMITS.copies });
  };
  // A hidden solid is counted and stored like the others but gives no node. The empty list then
  // passes through the Booleans: a union keeps its other side, and a difference without a cutter
  // keeps its body whole.
  const add = (solid: EvSolid): BodyNode[] => {
    count();
    solids.set(solid.id, solid);
    return solid.visible ? [{ kind: 'solid', id: solid.id, style: solid.style, material: solid.material }] : [];
  };

  for (const recipe of family.solids) {
    // A solid without a detail is treated as 'coarse'; one with a finer level than the run asks
    // for is hidden but still worked out.
    const there = (recipe.visible === undefined || number(recipe.visible) !== 0) && DETAIL_LEVELS.indexOf(recipe.detail ?? 'coarse') <= run.detail;
    const named = recipe.material ?? '';
    // A material may be the key of a parameter, whose value then takes its place. Only own keys
    // count, so a material called "constructor" stays a name.
    const material = String(Object.hasOwn(values, named) ? values[named] : named);
    // Worked out even if the row has no copies, so errors in its fields are told all the same.
    const first = evSolid(recipe, there, material, number);
    const { array } = recipe;
    if (!array) nodes.set(recipe.id, add(first));
    else {
      const n = copiesOf(array.count);
      const step = [array.dx, array.dy, array.dz].map(number) as Vec3;
      // Each copy is shifted from the first one and not from the one before. With dx = 300 and
      // three copies of "leg" the shifts are 0, 300 and 600, under the ids "leg", "leg#2" and
      // "leg#3".
      const copies = Array.from({ length: n }, (_, i) => (i ? shifted(first, step.map((each) => each * i) as Vec3, `${first.id}#${i + 1}`) : first));
      nodes.set(recipe.id, copies.flatMap(add));
    }
  }
  const used = new Set<string>();
  // An id that is not in the map yet counts as empty, so a Boolean must stand behind those it
  // takes.
  for (const { id, op, a, b } of family.booleans) {
    used.add(a).add(b);
    const [from, with_] = [nodes.get(a) ?? [], nodes.get(b) ?? []];
    // A union makes one node of all pieces from both sides. A difference keeps the pieces of "a"
    // apart and cuts each with all of "b": three copies and two cutters give three nodes, each
    // with two cuts inside each other.
    if (op === 'union') nodes.set(id, joined([...from, ...with_]));
    else nodes.set(id, from.map((each) => with_.reduce((left, taken): BodyNode => ({ kind: 'bool', op: 'difference', a: left, b: taken, style: left.style, material: left.material }), each)));
  }
  const roots = [...nodes].flatMap(([id, all]) => (used.has(id) ? [] : all));

  for (const part of family.parts ?? []) {
    count(); // a family of nothing but families counts, too
    const inner = nested(family, part, values, run, number);
    // These were counted when the inner family was built, so they go in directly and not through
    // "add". Their ids already begin with the id of the part.
    for (const solid of inner.solids.values()) solids.set(solid.id, solid);
    roots.push(...inner.roots);
  }
  const point = (at: readonly string[]) => at.map(number) as Vec3;
  // Hotspots, symbol and connectors are those of this family alone. A nested family works out its
  // own as well, so an error there still fails the whole, but "nested" does not hand them on.
  return {
    solids,
    roots,
    hotspots: (family.hotspots ?? []).map(({ id, name, kind, axis, drives, at, to }) => ({ id, name: name || id, kind, axis, drives, p: point(at), q: kind === 'edge' && to ? point(to) : null })),
    symbol: (family.symbol?.parts ?? []).flatMap((each) => symbolParts(each, number, copiesOf)),
    connectors: (family.connectors ?? []).map(({ id, name, domain, system, dir, flow, x, y, z, size }) => ({ id, name: name || id, domain, system, dir, flow, at: point([x, y, z]), size: number(size) })),
  };
}

/**
 * Folds from the left, so [a, b, c] becomes (a + b) + c with the style and material of a. An empty
 * list stays empty, as reduce would throw on it.
 */
const joined = (all: BodyNode[]): BodyNode[] => (all.length ? [all.reduce((a, b): BodyNode => ({ kind: 'bool', op: 'union', a, b, style: a.style, material: a.material }))] : []);

/**
 * Works out all fields even for a solid that is not there, and puts sizes in order, so that what
 * comes out has no negative depth, radius or box side. Being too flat hides a solid and is no
 * error, since a drag may pass through zero.
 */
function evSolid(recipe: Solid, there: boolean, material: string, number: (text: string) => number): EvSolid {
  const { id, style } = recipe;
  const head = { id, style, material };
  const name = recipe.name || id;
  if (recipe.op === 'box') {
    const a = [recipe.x0, recipe.y0, recipe.z0].map(number);
    const b = [recipe.x1, recipe.y1, recipe.z1].map(number);
    // Corners may be given either way round: x0 = 100 and x1 = 0 give 0 to 100.
    const [low, high] = [a.map((value, i) => Math.min(value, b[i])), a.map((value, i) => Math.max(value, b[i]))];
    return { ...head, op: 'box', box: [low[0], low[1], low[2], high[0], high[1], high[2]], visible: there && low.every((value, i) => high[i] - value > FLAT) };
  }
  if (recipe.op === 'sweep') {
    // Leaves out a point that lies on the one before it, since a stretch without length has no
    // direction. The first point stays.
    const path = recipe.path.map((point) => point.map(number) as Vec3).filter((p, i, all) => !i || Math.hypot(p[0] - all[i - 1][0], p[1] - all[i - 1][1], p[2] - all[i - 1][2]) > FLAT);
    const radius = number(recipe.radius);
    return { ...head, op: 'sweep', path, radius: Math.abs(radius), visible: there && path.length > 1 && Math.abs(radius) > FLAT };
  }
  const { plane } = recipe;
  const at = number(recipe.at);
  const profile = recipe.profile.map(([u, v, bulge]): Corner => (bulge ? [number(u), number(v), bulge] : [number(u), number(v)]));
  // Sums half the cross product of each edge, the last one leading back to the first corner, and
  // adds what its arc takes or gives. The corners (0,0), (100,0), (100,50), (0,50) give 0 + 2500 +
  // 2500 + 0 = 5000; the other way round it is -5000, so only the amount is compared.
  const area = profile.reduce((sum, [u, v, bulge = 0], i) => {
    const [p, q] = profile[(i + 1) % profile.length];
    return sum + (u * q - p * v) / 2 + segment(Math.hypot(p - u, q - v), bulge);
  }, 0);
  const solid = there && Math.abs(area) > FLAT;
  if (recipe.op === 'extrude') {
    const depth = number(recipe.depth);
    // A negative depth goes to the other side of the plane: at 100 with depth -30 becomes at 70
    // with depth 30.
    return { ...head, op: 'extrude', plane, at: depth < 0 ? at + depth : at, profile, depth: Math.abs(depth), visible: solid && Math.abs(depth) > FLAT };
  }
  const axis = recipe.axis.map(number) as [number, number, number, number];
  const angle = Math.max(-360, Math.min(360, number(recipe.angle)));
  const visible = solid && Math.abs(angle) > FLAT;
  // Tested only for what would be visible, so a hidden revolve does not fail the family for where
  // its axis lies.
  if (visible && !besideAxis(profile, axis)) fail('fam.err.revolve', { id: name });
  return { ...head, op: 'revolve', plane, at, profile, axis, angle, visible };
}

/// The area between a chord and its arc, positive for an arc to the right of it.
function segment(chord: number, bulge: number): number {
  // Without a bulge the sine below is 0 and the radius could not be divided out.
  if (!bulge || !chord) return 0;
  // The bulge is the tangent of a quarter of the arc's angle. A bulge of 1 over a chord of 100
  // turns by pi, has radius 50 and gives 2500 * pi / 2, about 3927, which is half the circle. A
  // negative bulge gives the same with a minus.
  const turn = 4 * Math.atan(bulge);
  const radius = chord / (2 * Math.sin(Math.abs(turn) / 2));
  return (radius * radius * (turn - Math.sin(turn))) / 2;
}

function nested(family: FamilyRecipe, part: Part, values: Values, run: Run, number: (text: string) => number): Pick<Built, 'solids' | 'roots'> {
  const inner = run.ctx.family?.(part.family) ?? fail('fam.err.nofamily', { name: part.family });
  const given: Record<string, Value> = {};
  // A text that is the key of a value here hands that value on as it is, which is how words get
  // through; anything else is worked out as a number.
  for (const [key, text] of Object.entries(part.values ?? {})) given[key] = Object.hasOwn(values, text) ? values[text] : number(text);
  // Brings the angle into 0 to 360 before it counts quarters: -90 becomes 270 and so 3, while 45
  // gives 0.5 and is refused below.
  const turn = (((number(part.rot ?? '0') % 360) + 360) % 360) / 90;
  if (Math.abs(turn - Math.round(turn)) > 1e-6) fail('fam.err.turn', { id: part.id });
  // Pushes the outer family; the inner one tests its own key against the list. The pop keeps the
  // next part from seeing a family that it does not stand in.
  run.inside.push(family.key);
  const built = build(inner, given, run);
  run.inside.pop();
  const at = part.at.map(number) as Vec3;
  const own = (id: string) => `${part.id}/${id}`;
  const solids = new Map<string, EvSolid>();
  for (const solid of built.solids.values()) {
    let turned = solid;
    // An angle a hair below 360 rounds to 4 quarters, which the remainder makes 0. The turn comes
    // before the shift, so "at" is measured along the axes of the outer family.
    for (let i = 0; i < Math.round(turn) % 4; i++) turned = quarterTurn(turned);
    solids.set(own(solid.id), shifted(turned, at, own(solid.id)));
  }
  // The nodes must follow the new ids of the solids, or they would point at nothing. New nodes are
  // made all the way down and the old ones stay as they are.
  const renamed = (node: BodyNode): BodyNode => (node.kind === 'solid' ? { ...node, id: own(node.id) } : { ...node, a: renamed(node.a), b: renamed(node.b) });
  return { solids, roots: built.roots.map(renamed) };
}

function symbolParts(part: SymbolPart, number: (text: string) => number, copiesOf: (text: string) => number): EvSymbolPart[] {
  // Leaves before the other fields are read, so unlike a hidden solid a hidden part of the symbol
  // reports no errors in them.
  if (part.visible !== undefined && number(part.visible) === 0) return [];
  const optional = (text: string | undefined) => (text === undefined ? null : number(text));
  const n = copiesOf(part.array?.count ?? '1');
  const [dx, dy] = part.array ? [number(part.array.dx), number(part.array.dy)] : [0, 0];
  const numbers = SYMBOL_FIELDS[part.kind].map((name) => [name, number(part[name]!)] as const);
  const pts = (part.pts ?? []).map(([x, y]): Vec2 => [number(x), number(y)]);
  // Fields whose names begin with x or cx move by dx and those with y or cy by dy; others, such as
  // a radius, stay. With dx = 50 the third copy, i = 2, moves by 100.
  const moved = (i: number) => Object.fromEntries(numbers.map(([name, value]) => [name, value + (/^c?x/.test(name) ? dx * i : /^c?y/.test(name) ? dy * i : 0)]));
  // Copies get their ids as those of solids do, but do not add to the count of shapes; only the
  // limit on copies holds here.
  return Array.from({ length: n }, (_, i) => ({
    id: i ? `${part.id}#${i + 1}` : part.id,
    kind: part.kind,
    n: moved(i),
    pts: pts.map(([x, y]): Vec2 => [x + dx * i, y + dy * i]),
    closed: part.closed ?? false,
    pen: Math.round(optional(part.pen) ?? 0),
    zmin: optional(part.zmin),
    zmax: optional(part.zmax),
    rot: optional(part.rot) ?? 0,
    fill: part.fill ?? 'none',
    text: part.text ?? '',
  }));
}

