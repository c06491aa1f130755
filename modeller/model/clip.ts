/// The clipboard's record of what was copied, for this window and others. It is text that anybody may have written, so it
/// is read like a file.

import { Refusal } from '../../base/refusal';
import { copyInto } from '../geometry/merge';
import { Def, type Placement } from '../geometry/def';
import { faceWithEdges, type Item, signature } from '../geometry/selection';
import { IDENT } from '../geometry/vec';
import { addImage, readImages, type StoredImage, usedImages } from './images';
import { type Model, refuseEndless } from './model';
import { holds } from './outline';
import { defFrom, defToJSON, type StoredDef } from './stored';

const [FORMAT, VERSION, MOST] = ['wexlan-clip', 1, 10_000];

export interface Clip {
  format: string;
  version: number;
  top: StoredDef; // what was copied
  defs: StoredDef[]; // all that it places, at any depth
  images?: StoredImage[]; // that its faces show
}

export function makeClip(model: Model, def: Def, sel: readonly Item[]): Clip {
  const top = new Def('clip', 'group');
  const items = new Map(sel.flatMap((item) => (item.t === 'f' ? faceWithEdges(def, item.id) : [item])).map((item) => [signature([item]), item]));
  for (const { t, id } of items.values()) {
    const [face, edge, inst] = [t === 'f' && def.faces.get(id), t === 'e' && def.edges.get(id), t === 'i' && def.insts.get(id)];
    if (face) top.faces.set(id, face);
    if (inst) top.insts.set(id, inst);
    if (!edge) continue;
    for (const v of [edge.a, edge.b]) top.verts.set(v, def.verts.get(v)!);
    top.edges.set(id, edge);
    const spline = edge.curve && def.splines.get(edge.curve);
    if (spline) top.splines.set(edge.curve!, spline);
  }
  top.next = def.next;
  const defs = new Set<Def>();
  const take = ({ insts }: Def) => {
    for (const inst of insts.values()) {
      const own = model.def(inst.def);
      if (!own || defs.has(own)) continue;
      defs.add(own);
      take(own);
    }
  };
  take(top);
  const images = usedImages({ images: model.images, defs: new Map([top, ...defs].map((each) => [each.id, each])) });
  return structuredClone({ format: FORMAT, version: VERSION, top: defToJSON(top), defs: [...defs].map(defToJSON), ...(images.length > 0 && { images }) });
}

const record = (value: unknown): Record<string, unknown> | null => (typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : null);

export function clipDefs(given: unknown): { top: Def; defs: Map<string, Def> } {
  const clip = record(given);
  if (clip?.format !== FORMAT || clip.version !== VERSION || !record(clip.top) || !Array.isArray(clip.defs)) throw new Refusal('m3d.model.the_clipboard_does_not_hold_a');
  if (clip.defs.length > MOST) throw new Refusal('m3d.model.the_copy_is_too_big');
  const defs = new Map(
    clip.defs.map((each: unknown) => {
      const id = record(each)?.id;
      if (typeof id !== 'string') throw new Refusal('m3d.model.a_definition_id_is_wrong');
      return [id, defFrom({ ...record(each), id: 'clip' })];
    }),
  );
  const top = defFrom({ ...record(clip.top), id: 'clip' });
  refuseEndless(new Map([...defs, ['', top]]));
  return { top, defs };
}

/// Puts a clip into an open definition, within the caller's step. Components that the model has already are placed again,
/// and not doubled; `names` remembers them from one time to the next. From another window, folders and the looks of cuts
/// stay behind.
export function pasteClip(model: Model, holder: Def, clip: unknown, names: Map<string, string>, foreign: boolean): Item[] {
  const { top, defs } = clipDefs(withImages(model, clip));
  const own = new Map<string, string>();
  const fitted = (inst: Placement): Placement => {
    const { folder, secStyle, ...rest } = inst;
    if (inst.tag && !model.tags.some(({ name }) => name === inst.tag)) model.tags = [...model.tags, { name: inst.tag }];
    return { ...(foreign ? rest : inst), def: named(inst.def) };
  };
  const named = (id: string): string => {
    const known = own.get(id);
    if (known) return known;
    const def = defs.get(id);
    if (!def) throw new Refusal('m3d.model.damaged');
    const stored = { ...defToJSON(def), ...(foreign && { fits: undefined }) }; // what it was made from stays there
    const insts = stored.insts.map(([at, inst]): [number, Placement] => [at, fitted(inst)]);
    const text = JSON.stringify({ ...stored, insts, id: '', name: '' });
    const there = [names.get(id) ?? id, id].find((each) => {
      const known = model.def(each);
      // one that holds the open group would hold itself
      return known && JSON.stringify({ ...defToJSON(known), id: '', name: '' }) === text && !holds(model, known, holder);
    });
    const to = there ?? (model.def(id) || !/^d\d{1,16}$/.test(id) ? model.newDef(def.kind).id : id);
    if (!there) model.defs.set(to, defFrom({ ...stored, insts, id: to, name: def.kind === 'group' ? def.name : model.uniqueName(def.name) }));
    names.set(id, to);
    own.set(id, to);
    return to;
  };
  for (const [id, inst] of top.insts) top.insts.set(id, fitted(inst));
  return copyInto(holder, top, IDENT);
}

/// Keeps the clip's pictures, and names them as the model does.
function withImages(model: Model, given: unknown): unknown {
  const renamed = new Map<string, string>();
  for (const [id, image] of readImages(record(given)?.images)) {
    const own = addImage(model.images, image);
    if (own !== id) renamed.set(id, own);
  }
  return renamed.size ? JSON.parse(JSON.stringify(given).replace(/"img:([a-z0-9]{1,24});/g, (all, id: string) => (renamed.has(id) ? `"img:${renamed.get(id)};` : all))) : given;
}
