/// Dimensions that begin with a wall: a chain along it with its doors and windows, and the angle between two walls or at
/// a corner of three points.

import type { Point } from '../../../base/plane';
import type { HalvynContext } from '../../core/state';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createOptions, fieldsOf } from '../../plan/tools/options-ui';
import type { Wall } from '../../walls/wall';
import { ICONS, WALL_NOTE_TOOLS, type DraftingTool } from '../drafting-tools';
import { angleThrough, parallel, wallAt, wallChain, type ChainOptions } from './chains';
import type { NotesHere } from './context-ui';
import { holdAt, inLine, showAnno, showHeld, type Held } from './hold-ui';
import { offsetThrough, savePlanAnnos, type AnnoSpec } from './plan-annos';

/**
 * Two dimension tools share one set of variables here: the walls picked, the points held, the last
 * pointer position and the catch shown under it. Clicks fill either the walls or the points, never
 * both. Once there are enough of them, the next click builds a spec through the clicked point,
 * commits it and empties the picks. The overlay builds its preview with the same functions from
 * the pointer, so what is shown while aiming is what a click there would save.
 */
const REACH = 12; // px
/**
 * Multiplied by the scene's scale before use: at a scale of 100 the arc gets at least 300 mm in
 * the plan.
 */
const LEAST = 3; // mm on paper, the radius of a new angle's arc

export function wallNoteTools(app: HalvynContext, kit: () => DrawKit, notes: NotesHere, settings: ChainOptions): DrawExtension {
  const { t } = app;
  let walls: Wall[] = [];
  let held: Held[] = [];
  let pointer: Point | null = null;
  let now: Held | null = null;
  // Null while some other tool is active, which is how the handlers below know to stay out of it.
  const tool = () => WALL_NOTE_TOOLS.find((each) => each === kit().S.tool) ?? null;
  const common = () => ({ view: kit().annoKey, level: kit().level?.guid ?? '' });
  // The reach is converted from pixels on each call, so a wall is caught equally easily at every
  // zoom.
  const under = (p: Point) => wallAt(p, kit().pv.pxToMm(REACH), notes.context());
  const options = createOptions(kit, () => (tool() === 'chain' ? [fieldsOf(settings).flag('openings', t('annos.chain.openings')), fieldsOf(settings).flag('overall', t('annos.chain.overall'))] : []));
  // The picks are emptied before the face is refreshed, because its hint is chosen by how many
  // there are.
  const clear = () => {
    walls = [];
    held = [];
    kit().faceChanged();
    kit().redrawOverlay();
  };
  const save = (spec: AnnoSpec) => {
    kit().commit(savePlanAnnos([spec]), { label: t(`annos.${spec.kind}`), verb: t('model.verb.drew') });
    clear();
  };

  /// The chain with its line through a point. The face measured is the one on the side where the line stands.
  const chainTo = (p: Point): AnnoSpec => {
    const context = notes.context();
    // The wall may have been edited since it was clicked, so its present record is preferred; the
    // clicked one serves only if the storey no longer has it.
    const wall = context.walls.get(walls[0].guid) ?? walls[0];
    const spec = wallChain(wall, p, context, common(), settings);
    // The offset can only be measured against a finished spec, so the chain is built first and its
    // line is then put through the point.
    return { ...spec, offset: offsetThrough(spec, inLine(kit(), spec, p, context), kit().pv.scene.scale, context) };
  };
  const placing = () => walls.length === 2 || held.length === 3;
  const angleTo = (p: Point) => angleThrough(p, { walls, refs: held.map(({ ref }) => ref) }, notes.context(), common(), LEAST * kit().pv.scene.scale);

  const clickAngle = (p: Point, event: MouseEvent) => {
    const { status, faceChanged } = kit();
    // If no angle comes out, the picks stay and another click can try again.
    if (placing()) {
      const spec = angleTo(p);
      return spec ? save(spec) : status(t('annos.angle.parallel'), true);
    }
    // Once a point is held, walls are no longer looked for, so an angle cannot mix the two.
    const wall = held.length ? null : under(p);
    if (wall && walls[0]?.guid !== wall.guid) {
      if (walls[0] && parallel(walls[0], wall)) return status(t('annos.angle.parallel'), true);
      // A second click on the same wall does not get here and adds nothing.
      walls = [...walls, wall];
    } else if (!walls.length) held = [...held, holdAt(kit(), notes.context(), p, event)];
    faceChanged();
  };

  return {
    tools: [...WALL_NOTE_TOOLS],
    face: (name) => ({
      label: t(name === 'chain' ? 'annos.chain' : 'annos.angle'),
      icon: ICONS[name as DraftingTool],
      hint: t(name === 'chain' ? `annos.hint.chain${walls.length}` : placing() ? 'annos.hint.angle.place' : walls.length ? 'annos.hint.angle.wall' : `annos.hint.angle${held.length}`),
      options: options.element,
    }),
    // Picks must not pass between the tools: a wall chosen for a chain would otherwise count as
    // the first arm of an angle.
    toolChanged() {
      walls = [];
      held = [];
      pointer = now = null;
      if (tool()) options.refresh();
    },
    move(p, event) {
      if (!tool()) return;
      pointer = p;
      now = tool() === 'dimAngle' && !walls.length && !placing() && !under(p) ? holdAt(kit(), notes.context(), p, event) : null;
      kit().redrawOverlay();
    },
    click(p, event) {
      if (tool() === 'dimAngle') return clickAngle(p, event);
      if (walls.length) return save(chainTo(p));
      const wall = under(p);
      if (!wall) return kit().status(t('annos.chain.pickwall'), true);
      walls = [wall];
      kit().faceChanged();
    },
    // False tells the caller that there was nothing to drop.
    escape() {
      if (!walls.length && !held.length) return false;
      clear();
      return true;
    },
    overlay(overlay) {
      if (!tool() || !pointer) return;
      // No wall is looked up when a click would place the dimension instead of picking one.
      const aimed = placing() || (walls.length && tool() === 'chain') ? null : under(pointer);
      for (const wall of [...walls, ...(aimed && !held.length ? [aimed] : [])]) overlay.walls.push(kit().S.outlines.get(wall.guid) ?? []);
      if (now) showHeld(overlay, now);
      overlay.points.push(...held.map(({ p }) => p));
      const spec = tool() === 'chain' ? (walls.length ? chainTo(pointer) : null) : placing() ? angleTo(pointer) : null;
      if (spec) showAnno(overlay, spec, notes);
    },
  };
}
