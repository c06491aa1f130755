/// Moving groups in the outline: into other groups, where they stay in their place of the world, and before or after others.

import { Refusal } from '../../base/refusal';
import type { Def, Placement } from '../geometry/def';
import { mmul } from '../geometry/vec';
import type { Model } from './model';

const gone = (): never => {
  throw new Refusal('m3d.model.move_gone');
};

/// Whether a definition is another one, or shows it somewhere within.
export function holds(model: Model, def: Def, other: Def): boolean {
  const seen = new Set<Def>();
  const visit = (each: Def): boolean => {
    if (each === other) return true;
    if (seen.has(each)) return false;
    seen.add(each);
    return [...each.insts.values()].some((inst) => !!model.def(inst.def) && visit(model.def(inst.def)!));
  };
  return visit(def);
}

/// Moves a placement from one open group into another. Gives its id there.
export function moveInto(model: Model, from: readonly number[], iid: number, to: readonly number[]): number {
  const [source, target] = [model.context(from), model.context(to)];
  const inst = source?.def.insts.get(iid);
  const own = inst && model.def(inst.def);
  if (!source || !target || !inst || !own || target.def.kind === 'mesh') return gone();
  if (source.def === target.def) return iid;
  // a group within itself would be nowhere
  if (holds(model, own, target.def)) throw new Refusal('m3d.model.move_inside');
  const { folder: _, ...rest } = inst;
  const id = target.def.next++;
  target.def.insts.set(id, { ...rest, m: mmul(target.inv, mmul(source.m, inst.m)) });
  source.def.insts.delete(iid);
  source.def.rev++;
  target.def.rev++;
  // scenes name what they hide by its place
  const [before, after] = [[...from, iid], [...to, id]];
  const moved = (path: number[]) => (before.every((each, i) => path[i] === each) ? [...after, ...path.slice(before.length)] : path);
  model.scenes = model.scenes.map((scene) => ({ ...scene, vis: { ...scene.vis, hidden: scene.vis.hidden.map(moved) } }));
  return id;
}

/// Puts a placement before or after another one, or last. False when it stands there already.
export function reorder(def: Def, iid: number, ref?: number, where: 'before' | 'after' = 'before'): boolean {
  const inst = def.insts.get(iid) ?? gone();
  if (ref !== undefined && !def.insts.has(ref)) gone();
  if (ref === iid) return false;
  const before = [...def.insts.keys()];
  const order: [number, Placement][] = [...def.insts].filter(([id]) => id !== iid);
  const at = ref === undefined ? order.length : order.findIndex(([id]) => id === ref) + (where === 'after' ? 1 : 0);
  order.splice(at, 0, [iid, inst]);
  if (order.every(([id], i) => id === before[i])) return false;
  def.insts.clear();
  for (const [id, each] of order) def.insts.set(id, each);
  def.rev++;
  return true;
}

/// Both in one. Within the caller's step.
export function moveTo(model: Model, from: readonly number[], iid: number, to: readonly number[], ref?: number, where: 'before' | 'after' = 'before'): number {
  const target = model.context(to)?.def ?? gone();
  if (ref !== undefined && !target.insts.has(ref)) gone();
  const id = moveInto(model, from, iid, to);
  if (ref !== id) reorder(target, id, ref, where);
  return id;
}
