/// Dimensions hold on to corners: their ends follow them, and a typed length moves what they measure. Ends in different
/// groups move the groups.

import { Refusal } from '../../base/refusal';
import { curveInfo } from '../geometry/curves';
import { type Def, findVert } from '../geometry/def';
import { connected, transformSel } from '../geometry/selection';
import { setCurveRadius } from '../geometry/splines';
import { add, apply, applyDir, det3, distance, dot, EPS, invert, length, mmul, scale, sub, translation, unit, type Vec3 } from '../geometry/vec';
import type { Dim, DimEnd, Model } from './model';

const NEAR = 100 * EPS;

/// A corner at a point of the world, in whatever group.
export function anchorAt(model: Model, p: Vec3): Pick<DimEnd, 'path' | 'v'> | null {
  let found: Pick<DimEnd, 'path' | 'v'> | null = null;
  model.walk((def, m, path) => {
    const v = found || !det3(m) ? null : findVert(def, apply(invert(m), p), NEAR / Math.cbrt(Math.abs(det3(m))));
    if (v !== null) found = { path: [...path], v };
    return !found;
  });
  return found;
}

function settledEnd(model: Model, end: DimEnd): DimEnd {
  if (end.v === undefined) return end;
  const open = model.context(end.path ?? []);
  const at = open?.def.verts.get(end.v);
  if (open && at) return { ...end, p: apply(open.m, at) };
  // merged into another one, or taken into a group
  const v = open && findVert(open.def, apply(open.inv, end.p), NEAR);
  const anchor = v ? { path: end.path, v } : anchorAt(model, end.p);
  return { p: end.p, ...anchor };
}

/// After a change: ends remember where their corners are, and take the one that lies there when theirs is gone.
export function settleDims(model: Model): void {
  for (const [id, dim] of model.dims) {
    const round = dim.round && model.roundAt(dim.round);
    const [a, b] = round ? [{ p: round.c }, { p: add(round.c, unit(sub(dim.b.p, dim.a.p)), round.r) }] : [settledEnd(model, dim.a), settledEnd(model, dim.b)];
    const next: Dim = { ...dim, a, b, ...(dim.corner && { corner: settledEnd(model, dim.corner) }) };
    if (JSON.stringify(next) !== JSON.stringify(dim)) model.dims.set(id, next);
  }
}

/// The group that holds both ends: what is moved is moved there.
function shared(end: DimEnd, other: DimEnd | null): number[] {
  const path = end.path ?? [];
  if (!other) return path;
  const apart = path.findIndex((id, i) => other.path?.[i] !== id);
  return apart < 0 ? path : path.slice(0, apart);
}

const held = (end: DimEnd): DimEnd | null => (end.v === undefined ? null : end);

/// The definitions that a typed length edits.
export function resizeScope(model: Model, a: DimEnd, b: DimEnd): string[] {
  const ends = [[held(a), held(b)], [held(b), held(a)]] as const;
  return [...new Set(ends.flatMap(([end, other]) => (end && model.context(shared(end, other))?.def.id) ?? []))];
}

function moveEnd(model: Model, end: DimEnd | null, other: DimEnd | null, way: Vec3): void {
  const path = end && shared(end, other);
  const open = path && model.context(path);
  if (!end || !open) return;
  const own = applyDir(open.inv, way);
  const inst = open.def.insts.get(end.path?.[path.length] ?? -1);
  if (inst) inst.m = mmul(translation(own), inst.m);
  else if (open.def.verts.has(end.v!)) stretch(open.def, end.v!, unit(own), length(own));
  open.def.rev++;
}

/// Moves a corner along a direction with all that hangs on it there or beyond, so that a box stays a box.
function stretch(def: Def, v: number, way: Vec3, by: number): void {
  const b = def.verts.get(v)!;
  const there = new Set([...def.verts].filter(([, p]) => dot(sub(p, b), way) > -EPS).map(([each]) => each));
  const near = [...def.edges].find(([, edge]) => edge.a === v || edge.b === v);
  const items = (near ? connected(def, [{ t: 'e', id: near[0] }]) : []).filter((item) => {
    const each = item.t === 'e' && def.edges.get(item.id);
    return each && there.has(each.a) && there.has(each.b);
  });
  if (items.length) transformSel(def, items, translation(scale(way, by)));
  else def.verts.set(v, add(b, way, by));
}

/// Brings two ends to a distance, within the caller's step. Gives by how much that changed.
export function resizeBetween(model: Model, a: DimEnd, b: DimEnd, size: number, move: Dim['move'] = 'b'): number {
  if (!(size > EPS)) throw new Refusal('m3d.model.a_length_must_be_above_zero');
  const [p, q] = [model.endAt(a), model.endAt(b)];
  const now = distance(p, q);
  if (now <= EPS) throw new Refusal('m3d.model.the_two_ends_are_at_the');
  const by = size - now;
  if (Math.abs(by) <= EPS) return 0;
  const way = unit(sub(q, p));
  const part = move === 'both' ? by / 2 : by;
  // what shrinks is taken back from beyond, so that the same corners go along
  if (move !== 'a') moveEnd(model, held(b), held(a), scale(way, part));
  if (move !== 'b') moveEnd(model, held(a), held(b), scale(way, -part));
  return by;
}

/// The definitions that a length typed for a dimension edits.
export function dimScope(model: Model, id: number): string[] {
  const dim = model.dims.get(id);
  if (!dim) return [];
  return dim.round ? [model.context(dim.round.path)?.def.id ?? []].flat() : resizeScope(model, dim.a, dim.b);
}

/// Gives a dimension a length, within the caller's step.
export function setDimLength(model: Model, id: number, size: number): number {
  const dim = model.dims.get(id);
  if (!dim) throw new Refusal('m3d.model.the_dimension_is_gone');
  if (dim.text || dim.corner) throw new Refusal('m3d.model.dim_angle_only');
  if (!dim.round) return resizeBetween(model, dim.a, dim.b, size, dim.move);
  const { path, curve, kind } = dim.round;
  const [round, open] = [model.roundAt(dim.round), model.context(path)];
  if (!round || !open) throw new Refusal('m3d.model.dim_curve_gone');
  const wanted = kind === 'dia' ? size / 2 : size;
  if (!(wanted > EPS)) throw new Refusal('m3d.model.a_length_must_be_above_zero');
  // in its own group the curve may be of another size
  setCurveRadius(open.def, curve, (curveInfo(open.def, curve)!.radius * wanted) / round.r);
  return wanted - round.r;
}

/// Gives an edge a length, within the caller's step. Its end further along the axis that it runs most in moves.
export function setEdgeLength(model: Model, path: readonly number[], id: number, size: number): number {
  const open = model.context(path);
  const edge = open?.def.edges.get(id);
  if (!open || !edge) throw new Refusal('m3d.model.the_edge_is_gone');
  const ends = [edge.a, edge.b].map((v): DimEnd => ({ path: [...path], v, p: apply(open.m, open.def.verts.get(v)!) }));
  const way = sub(ends[1].p, ends[0].p);
  let axis = 0;
  for (const k of [1, 2]) if (Math.abs(way[k]) > Math.abs(way[axis]) + EPS) axis = k;
  const [a, b] = way[axis] >= 0 ? ends : [ends[1], ends[0]];
  return resizeBetween(model, a, b, size);
}
