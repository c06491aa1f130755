/// The other open models in the plan, linked ones among them: their cut at the height of the view, pale behind the
/// model's own walls, and good to snap to.

import type { HalvynContext, ModelEntry } from '../core/state';
import { mul, scaling, type Matrix } from '../ifc/geometry/math';
import { nextTurn } from '../ifc/api';
import { viewerToPlan } from '../plan/cut/plane-cut';
import { StoreyCut } from '../plan/cut/storey-cut';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { linesOf } from '../plan/scene/mesh-lines';
import type { SceneLines } from '../plan/scene/scene';
import { viewerToModel } from '../plan/scene/storey-plans';
import type { LinkLook } from './link-look';
import { lookFor, PX, widthOf } from './link-looks';
import type { LinkedModels } from './linked-models';

interface Kept {
  cut: StoreyCut;
  built: Promise<unknown>;
}
const KEPT = 4; // cuts of a model: the plan shown, and others that stand beside it or on sheets

export function linkedPlans(app: HalvynContext, kit: () => DrawKit, links: LinkedModels): DrawExtension {
  const kept = new WeakMap<ModelEntry, Map<string, Kept>>(); // by storey, range and placement, the newest last
  const looked = new WeakMap<SceneLines, { name: string; made: SceneLines }>();
  /// The same lines in the same look are the same record, which the canvas need not draw anew.
  const shownAs = (lines: SceneLines, look: LinkLook | null, cls: string, cut: boolean): SceneLines => {
    const mm = look && widthOf(look, cls, cut);
    if (look?.style === 'asis' && !mm) return lines;
    const name = look ? `${look.style} ${look.color} ${mm}` : '';
    const before = looked.get(lines);
    if (before?.name === name) return before.made;
    const color = look?.style === 'color' || look?.style === 'pen' ? look.color : undefined;
    const pen = color || mm ? { pen: { w: (mm ?? 0) * PX, dash: 'solid' as const, color: color ?? '' } } : {};
    const made = { ...lines, ...pen, ...((!look || look.style === 'pale') && { pale: true }) };
    looked.set(lines, { name, made });
    return made;
  };
  let asked = ''; // key of the view whose scene is being built: its range is asked for first

  const cutOf = (entry: ModelEntry): Kept => {
    const { S, level, viewRange: range, writer, buildScene } = kit();
    const w = writer();
    const placed = app.ST.viewer.modelMatrix(entry.mi) as Matrix | undefined;
    const name = [S.level, range.kind, range.cut, range.bottom - range.depth, range.top, ...w.storeyWorld(S.level), ...(placed ?? [])].join();
    const known = kept.get(entry) ?? new Map<string, Kept>();
    kept.set(entry, known);
    const before = known.get(name);
    if (before) {
      known.delete(name);
      known.set(name, before);
      return before;
    }
    const down = viewerToPlan(viewerToModel(w), w.storeyWorld(S.level));
    const toPlan = placed ? mul(down, placed) : down;
    // a ceiling plan is a plan of the storey standing on its head
    const heights = range.kind === 'rcp'
      ? { cut: -range.cut, bottom: -(range.top ?? level?.height ?? 0), toPlan: mul(scaling(1, 1, -1), toPlan) }
      : { cut: range.cut, bottom: range.bottom - range.depth, toPlan };
    const cut = new StoreyCut(entry.model, heights, () => false);
    // not before it is known: an empty model is cut at once, and its scene would begin again
    const built = nextTurn().then(() => cut.build(nextTurn, buildScene)).then((whole) => whole && buildScene());
    const made = { cut, built };
    known.set(name, made);
    for (const [old, { cut: oldest }] of known) {
      if (known.size <= KEPT) break;
      oldest.drop();
      known.delete(old);
    }
    return made;
  };
  /// The other models that a view shows, the linked ones with their looks.
  const shownIn = (key: string) => {
    const looks = links.looks();
    const linked = links.list().flatMap((link) => {
      const entry = links.loaded(link.id);
      const look = lookFor(link, key, looks);
      return entry && look.show ? [{ entry, look }] : [];
    });
    const others = app.models.flatMap((entry) => (entry.link || entry === app.cur() ? [] : [{ entry, look: null }]));
    return [...others, ...linked].filter(({ entry }) => entry.visible !== false);
  };

  return {
    tools: [],
    viewRange(level, kind, callout) {
      const { views } = app.ST;
      asked = views?.annotationKey(views.keyOf(level, kind, callout)) ?? '';
      return null;
    },
    whole() {
      void kit().viewRange; // says which view it is
      return Promise.all(app.models.length < 2 ? [] : shownIn(asked).map(({ entry }) => cutOf(entry).built));
    },
    scene(scene) {
      if (app.models.length < 2) return;
      for (const { entry, look } of shownIn(asked)) {
        for (const element of cutOf(entry).cut.elements.values()) {
          const cls = entry.model.classOf.get(element.key - entry.model.keyBase) ?? '';
          const { cut, below } = linesOf(element, cls);
          if (cut) scene.cut.push(shownAs(cut, look, cls, true));
          if (below) scene.below.push(shownAs(below, look, cls, false));
        }
      }
    },
  };
}
