/// Gives a group or a component another size along one of its axes. Its far side moves, and what lies there goes along:
/// nothing is scaled.

import { Refusal } from '../../base/refusal';
import type { Def } from '../geometry/def';
import { MeshDef } from '../geometry/mesh-def';
import { type Item, transformSel } from '../geometry/selection';
import { EPS, translation, type Vec3 } from '../geometry/vec';
import type { Model } from './model';
import { defFrom, defToJSON } from './stored';

export function setDefSize(model: Model, id: string, axis: 0 | 1 | 2, size: number): void {
  const def = model.def(id);
  const box = def && model.bbox(def);
  if (!def || !box) throw new Refusal('m3d.model.it_is_empty');
  if (!(size > EPS)) throw new Refusal('m3d.model.a_size_must_be_above_zero');
  const now = box.max[axis] - box.min[axis];
  if (now <= EPS) throw new Refusal('m3d.model.it_is_flat_that_way_push');
  if (def instanceof MeshDef) throw new Refusal('m3d.model.mods_bake_first');
  stretch(model, def, axis, box.max[axis], size - now, (box.min[axis] + box.max[axis]) / 2);
}

/// The copy of a component that has another size, made when there is none. The component stays as it is.
export function fittedCopy(model: Model, given: Def, size: Vec3): Def | null {
  const source = model.def(given.fits ?? '') ?? given;
  const { id } = model.newDef(source.kind, model.uniqueName(source.name.replace(/ ?#\d+$/, '')));
  const copy = defFrom({ ...defToJSON(source), id, name: model.def(id)!.name, fits: source.id });
  model.defs.set(id, copy);
  const sizes = () => {
    const box = model.bbox(copy);
    return box && box.max.map((value, k) => value - box.min[k]);
  };
  const apart = (k: number) => Math.abs((sizes()?.[k] ?? 0) - size[k]);
  for (const axis of [0, 1, 2] as const) if (apart(axis) > EPS) setDefSize(model, id, axis, size[axis]);
  // one whose parts can't stretch stays as it was
  if ([0, 1, 2].some((k) => apart(k) > 100 * EPS)) {
    model.defs.delete(id);
    return null;
  }
  const text = (def: Def) => JSON.stringify({ ...defToJSON(def), id: '', name: '' });
  const own = text(copy);
  const there = [...model.defs.values()].find((def) => def !== copy && def.fits === source.id && text(def) === own);
  if (there) model.defs.delete(id);
  return there ?? copy;
}

/// Moves what lies at or beyond a place along an axis. A placement goes along when it reaches there and lies in that half.
function stretch(model: Model, def: Def, axis: 0 | 1 | 2, at: number, amount: number, half: number): void {
  const way: Vec3 = [axis === 0 ? amount : 0, axis === 1 ? amount : 0, axis === 2 ? amount : 0];
  const there = new Set([...def.verts].filter(([, p]) => p[axis] >= at - EPS).map(([v]) => v));
  const items: Item[] = [...def.edges].flatMap(([id, { a, b }]) => (there.has(a) && there.has(b) ? [{ t: 'e', id }] : []));
  for (const [id, inst] of def.insts) {
    const own = model.def(inst.def);
    const box = own && model.bbox(own, inst.m);
    if (box && box.max[axis] >= at - EPS && box.min[axis] >= half - EPS) items.push({ t: 'i', id });
  }
  // a tip has no edge of its own there, and only triangles around it
  const held = new Set(items.flatMap((item) => (item.t === 'e' ? [def.edges.get(item.id)!.a, def.edges.get(item.id)!.b] : [])));
  for (const v of there) {
    const p = def.verts.get(v)!;
    if (!held.has(v)) def.verts.set(v, [p[0] + way[0], p[1] + way[1], p[2] + way[2]]);
  }
  transformSel(def, items, translation(way));
  def.rev++;
}
