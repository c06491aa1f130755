/// What is drawn on a view, in the plan: its items, notes and dimensions, which can be picked, dragged and deleted there.

import { add, distance, sub, type Point } from '../../../base/plane';
import type { HalvynContext } from '../../core/state';
import type { PlanView } from '../../plan/canvas/plan-view';
import type { DrawExtension, DrawKit, PickedItem } from '../../plan/draw/kit';
import { together } from '../../write/together';
import type { PlanScene } from '../../plan/scene/scene';
import { classHidden } from '../../plan/scene/view-range';
import type { SnapResult } from '../../plan/snap/snap';
import { lenMark } from '../../core/units';
import { moveDrawn } from '../move-drawn';
import type { NotesHere } from '../notes/context-ui';
import { annoItems, pickLines, type AnnoLook } from '../notes/layout';
import { annoGrips, type AnnoGrip } from '../notes/grips';
import { removePlanAnnos, savePlanAnnos, type AnnoSpec } from '../notes/plan-annos';
import { annoState } from '../../plan/scene/pick-scene';
import type { Anno, DrawnHere } from './here-ui';
import { redrawDrafting, removeDrafting, specOf, type DraftingItem, type DraftingSpec } from './items';
import { paintDrafting, paintNotes, tintDrafting, type SceneNote } from './paint-ui';
import { expandPiece } from './piece-records';
import { draftingItem, linesOf, type DraftingSceneItem } from './scene';

/**
 * Both for picking up a grip and for annoGrips, turned into millimetres at the current zoom, so a
 * grip is as easy to hit when zoomed far out.
 */
const REACH = 8; // px
const MOST_GRIPS = 12; // picked elements; the grips of more would hide them

/**
 * The note's text rides on its scene entry, so the paint layer and the tint can both find it there
 * by key.
 */
type SceneAnno = PlanScene['annos'][number] & { note?: SceneNote };

/// A point by which something drawn is changed, and the operation that a drag to another point makes.
interface Grip {
  /**
   * Also the start of a drag, whatever the exact place of the press, so no offset creeps into the
   * change.
   */
  p: Point;
  round?: boolean; // an end, not a side
  /**
   * Builds the operation without running it; `up` is the one that commits it.
   */
  to(p: Point): Parameters<DrawKit['commit']>[0];
  /**
   * The changed spec, drawn as a preview while dragging. The overlay tells the two types apart by
   * `view`, which it expects only in an AnnoSpec.
   */
  shown(p: Point): DraftingSpec | AnnoSpec;
}

/**
 * `kit` is asked again on each use, but also once during this call, so it must already work then.
 * The call adds a layer and an overlay to that canvas; a second call would paint everything twice.
 */
export function drawnPicture(app: HalvynContext, kit: () => DrawKit, here: DrawnHere, notes: NotesHere, asked: () => string): DrawExtension {
  // Without `grip` the whole selection is being moved. `snap` stays null until the pointer first
  // moves.
  let drag: { from: Point; to: Point; snap: SnapResult | null; grip?: Grip } | null = null;
  let hot: Grip | null = null;

  // The scene

  const made = new WeakMap<DraftingItem, DraftingSceneItem[]>();
  // Strokes are kept by the identity of the item object, since hatches are costly to work out. An
  // item changed in place would go on showing its old strokes; it has to be a new object.
  const sceneItems = (item: DraftingItem): DraftingSceneItem[] => {
    const key = kit().kb + item.id;
    if (item.kind !== 'piece') {
      // The key takes part in the test, so an entry made under another `kb` is built again.
      let known = made.get(item);
      if (known?.[0].key !== key) made.set(item, (known = [draftingItem(item, key)]));
      return known;
    }
    // Placed pieces aren't kept: their picture also depends on the piece's record, which can
    // change while the item stays the same. All parts get the key and guid of the placed piece, so
    // they are picked and moved as one. A piece that isn't found draws nothing.
    const piece = here.pieces.find(({ id }) => id === item.piece);
    return piece ? expandPiece(piece, item).map((plain) => draftingItem({ ...plain, guid: item.guid }, key)) : [];
  };
  const addAnno = (scene: PlanScene, anno: Anno, look: AnnoLook) => {
    const key = kit().kb + anno.id;
    const items = annoItems(anno, notes.context(scene.draftingView ? null : anno.storey), look);
    const { dims, thin, arcs, frame, texts } = items;
    scene.dims.push(...dims.map((dim) => ({ ...dim, key, anno: true })));
    if (thin.length || arcs.length || frame) {
      // Joins each point to the next without closing the ring, so the frame must repeat its first
      // point at the end: five points give the four sides of a box.
      const outline = frame && frame.slice(1).map((p, i) => [...frame[i], ...p]);
      scene.symbols.push({ key: `${key} lines`, thin: [...thin, ...(outline ?? [])], arcs, ...(frame && { fills: [frame] }) });
    }
    const [note] = texts;
    const pick = pickLines(items, scene.turn);
    // The paint layer reads the text from this entry, so a note without pick lines would show no
    // text either.
    const more: SceneAnno = { key, pick, ...(note && { note: { key, ...note } }) };
    if (pick.length) scene.annos.push(more);
  };

  // Changing by the pointer

  const picked = () => {
    // The selection may also hold model elements, or things drawn on another view; both drop out
    // here, so a drag can't change them.
    const keys = kit().selectedKeys();
    const view = kit().annoKey;
    const items = keys.flatMap((key) => here.item(key) ?? []).filter((item) => item.view === view);
    const annos = keys.flatMap((key) => here.anno(key) ?? []).filter((anno) => anno.view === view);
    return { items, annos };
  };
  const grips = (): Grip[] => {
    const { items, annos } = picked();
    // With 12 picked there are grips, with 13 none. `gripAt` uses this list too, so a larger
    // selection can only be moved as a whole.
    return items.length + annos.length > MOST_GRIPS ? [] : [...items.flatMap(itemGrips), ...annos.flatMap(gripsOf)];
  };
  const gripsOf = (anno: Anno): Grip[] =>
    annoGrips(anno, notes.context(), notes.look(), kit().pv.pxToMm(REACH)).map(({ shown, ...grip }: AnnoGrip) => ({ ...grip, shown, to: (to) => savePlanAnnos([{ ...shown(to), guid: anno.guid }]) }));
  const gripAt = (p: Point) => {
    const reach = kit().pv.pxToMm(REACH);
    // The first within reach wins, not the nearest: items come before notes, and both follow the
    // order of the selection.
    return grips().find((grip) => distance(grip.p, p) <= reach) ?? null;
  };
  const idle = () => kit().S.tool === 'select';

  const tint = (ctx: CanvasRenderingContext2D, view: PlanView, keys: ReadonlySet<number | string>, soft: boolean) => {
    if (!keys.size) return;
    tintDrafting(ctx, view, view.looks, keys, soft);
    const notes = (view.scene.annos as SceneAnno[]).flatMap(({ note }) => (note && keys.has(note.key) ? [note] : []));
    if (notes.length) paintNotes(ctx, view, view.looks, notes, view.looks.action);
  };
  const { pv } = kit();
  // Notes are painted after the drafting, so that a hatch or mask doesn't cover their text.
  pv.layers.push((ctx, view, colours) => {
    paintDrafting(ctx, view, colours);
    paintNotes(ctx, view, colours, (view.scene.annos as SceneAnno[]).flatMap(({ note }) => note ?? []));
  });
  // Put first, so that the other overlays paint over the tint. Something hovered that is also
  // selected is tinted once, as selected.
  pv.overlays.unshift((ctx, view) => {
    if (view.hovered !== null && !view.selection.has(view.hovered)) tint(ctx, view, new Set([view.hovered]), true);
    tint(ctx, view, view.selection, false);
  });

  return {
    tools: [],
    draftingViews: true,

    scene(scene) {
      const key = asked();
      const settings = app.ST.views?.planSettings(key);
      // Hiding IfcAnnotation hides all that is drawn here, unless `leftOut` is set for the view. A
      // view without settings hides nothing.
      if (!key || (settings && classHidden(settings.hiddenClasses, 'IfcAnnotation') && !annoState(key).leftOut)) return;
      scene.drafting.push(...here.itemsIn(key).flatMap(sceneItems));
      const annos = here.annosIn(key);
      // Null only when there are no notes, and then the loop below doesn't run.
      const look = annos.length ? notes.look(scene) : null;
      for (const anno of annos) addAnno(scene, anno, look!);
    },
    snapCtx(context) {
      const { drafting } = kit().pv.scene;
      // Only outlines and lines can be snapped to. Hatch strokes are kept in `segs` and `marks`,
      // and stay out.
      for (const { lines } of drafting) for (const [x0, y0, x1, y1] of lines) context.lines.push({ a: [x0, y0], b: [x1, y1] });
      for (const item of drafting) if ('arc' in item && item.arc) context.points.push((item as DraftingSceneItem).arc!.c);
    },

    /// What "Select all" means in a view without the model.
    allHere: () => (kit().pv.scene.draftingView ? [...here.itemsIn(kit().annoKey), ...here.annosIn(kit().annoKey)].map(({ id }) => kit().kb + id) : undefined),

    pick(key): PickedItem | null {
      const { t } = kit();
      const item = here.item(key);
      if (item) return { kind: 'drafting', guid: item.guid, label: t(`model.dr.${item.kind}`) };
      const anno = here.anno(key);
      return anno ? { kind: 'anno', guid: anno.guid, label: t(`annos.${anno.kind}`) } : null;
    },
    remove: (items) => {
      const of = (kind: string) => items.filter((item) => item.kind === kind).map(({ guid }) => guid);
      return together([removeDrafting(of('drafting')), removePlanAnnos(of('anno'))]);
    },
    rclick(key) {
      const item = here.item(key);
      if (!item && !here.anno(key)) return [];
      return [...(item ? ['drafting.front', 'drafting.back'] : []), ...(item?.kind === 'piece' ? ['drafting.explode'] : []), 'drafting.copy-to'];
    },

    down(p, event) {
      if (!idle()) return false;
      // Grips come before the selection, as they lie on the very lines that would otherwise start
      // a move.
      const grip = gripAt(p);
      if (grip) {
        drag = { from: grip.p, to: grip.p, snap: null, grip };
        return true;
      }
      const key = kit().pv.hit(event.clientX, event.clientY);
      // Only something already selected can be dragged. Returning false leaves the press, such as
      // one with Shift, to be handled elsewhere.
      if (typeof key !== 'number' || event.shiftKey || event.ctrlKey || event.metaKey || !kit().pv.selection.has(key) || !(here.item(key) ?? here.anno(key))) return false;
      // what is gripped at a corner is put down with that corner
      const snap = kit().snapAt(p, event);
      // Pressed at (1003, 498) beside a corner at (1000, 500) and dropped on (2000, 500), the
      // items move by (1000, 0), so the corner lands exactly. From the pointer it would be (997,
      // 2).
      const from = snap.kind === 'end' || snap.kind === 'mid' ? snap.p : p;
      drag = { from, to: from, snap: null };
      return true;
    },
    move(p, event) {
      if (drag) {
        drag.snap = kit().snapFrom(p, event, drag.from);
        drag.to = drag.snap.p;
        return;
      }
      const found = idle() ? gripAt(p) : null;
      // Compared by coordinates, since `grips` makes new objects on each call and comparing those
      // would redraw at every move.
      if (found?.p[0] !== hot?.p[0] || found?.p[1] !== hot?.p[1]) kit().redrawOverlay();
      hot = found;
    },
    up(_, __, { moved, cancel }) {
      const { from, to, grip } = drag!;
      // Cleared before the early return below, so that a cancelled drag leaves nothing behind.
      drag = null;
      const { commit, selectedKeys, t } = kit();
      // A short movement counts as a click. The distance also catches a long drag that snapped
      // back to its start, which would store a change of nothing.
      if (cancel || moved <= 4 || distance(from, to) < 1e-6) return;
      const { items, annos } = picked();
      const n = items.length + annos.length;
      const label = n === 1 ? t('model.dr.item') : t('model.dr.many', { n });
      const [dx, dy] = sub(to, from);
      const guids = [...items, ...annos].map(({ guid }) => guid);
      if (grip) commit(grip.to(to), { label: t('model.dr.item'), verb: t('model.verb.changed'), select: selectedKeys() });
      else commit(moveDrawn(guids, dx, dy), { label, verb: t('model.verb.moved'), select: selectedKeys() });
    },
    overlay(overlay) {
      const keys = new Set<number | string>(kit().selectedKeys());
      for (const dim of kit().pv.scene.dims) if (dim.anno && keys.has(dim.key) && here.anno(Number(dim.key))) overlay.dims.push({ ...dim, hot: true });
      if (!idle()) return;
      if (!drag) {
        for (const grip of grips()) overlay.grips.push({ p: grip.p, kind: grip.round ? 'end' : 'side', hot: hot?.p[0] === grip.p[0] && hot?.p[1] === grip.p[1] });
        return;
      }
      const { from, to, snap, grip } = drag;
      if (snap) {
        overlay.snap = snap;
        overlay.dashed.push(...snap.guides);
      }
      const by = sub(to, from);
      overlay.hud = { p: to, text: lenMark(distance(from, to), kit().units) };
      if (grip) {
        const next = grip.shown(to);
        if (!('view' in next)) return void overlay.lines.push(...linesOf(next));
        const items = annoItems(next, notes.context(), notes.look());
        overlay.dims.push(...items.dims);
        // The dimensions were added just above, so they are taken out here, or they would be drawn
        // twice.
        overlay.lines.push(pickLines({ ...items, dims: [] }, kit().pv.scene.turn));
        return;
      }
      const moved = picked();
      // The preview shifts only the lines; hatch strokes appear at the new place after the commit.
      for (const item of moved.items) for (const { lines } of sceneItems(item)) overlay.lines.push(...lines.map(([x0, y0, x1, y1]) => [...add([x0, y0], by), ...add([x1, y1], by)]));
      for (const anno of moved.annos) {
        const pick = kit().pv.scene.annos.find(({ key }) => key === kit().kb + anno.id)?.pick ?? [];
        // `pick` is a flat list of x and y in turn, so even places get dx and odd ones dy: [0, 0,
        // 100, 0] moved by (10, -5) becomes [10, -5, 110, -5].
        overlay.lines.push(pick.map((value, i) => value + by[i % 2]));
      }
    },
  };
}

function itemGrips(item: DraftingItem): Grip[] {
  const spec = specOf(item);
  const grip = (p: Point, shown: (to: Point) => DraftingSpec, round = true): Grip => ({ p, round, shown, to: (to) => redrawDrafting(item.guid, shown(to)) });
  // The grip sits at the right-hand point of the circle, but may be dragged in any direction: from
  // a centre at (0, 0) to (300, 400) the radius becomes 500.
  if (spec.kind === 'circle') return [grip(add(spec.center, [spec.radius, 0]), (to) => ({ ...spec, radius: distance(spec.center, to) }), false)];
  // These have no grips and can only be moved whole.
  if (spec.kind === 'arc' || spec.kind === 'piece') return [];
  const { pts } = spec;
  // Only the outline has grips; the holes of a hatch or mask stay where they are when a corner
  // moves.
  return pts.map((p, i) => grip(p, (to) => ({ ...spec, pts: pts.map((each, at) => (at === i ? to : each)) })));
}
