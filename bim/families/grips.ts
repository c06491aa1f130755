/// The grips of a placed element of a family in its plan: those that the family has of its own, else one for each size that
/// runs along the floor. Dragging one shows the element as it will be.

import { distance, turned, type Point } from '../../base/plane';
import { AXES, dragHandle, evaluateFamily, hotspotHandles, inputParams, sizeHandles, snap, type EvalContext, type FamilyRecipe, type Handle, type Value } from '../../engines/family';
import { fmtLen, lenMark } from '../core/units';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { planLines } from './family-body';
import { readInstance, standing, type Standing } from './family-elements';
import { rehostFamilyElements, resizeFamilyElements, setFamilyInstance } from './family-ops';
import { evalCtx, sizeOfType } from './family-store';
import { readHost, resolveHost, wallScene, type HostSurface } from './hosts';

/**
 * Lets a placed element be resized by its grips in plan, and holds what the 3D view shares with
 * it. `grippedOf` gathers an element's family, values, place and handles into a `Gripped`;
 * `familyGrips` keeps the one for the current selection and hit-tests its handles. A drag goes
 * through `down`, `move` and `up`, with `overlay` drawing its state between them. Nothing is
 * written to the model until `commitDrag`, which gets just the value that changed. Handles stand
 * in the family's own axes, so points are turned and moved on their way in and out.
 */
export interface Gripped {
  id: number;
  guid: string;
  family: FamilyRecipe;
  values: Record<string, Value>;
  at: Standing;
  ctx: EvalContext;
  handles: Handle[];
}

/**
 * Measured on the screen and turned into mm where it is used, so a grip is as easy to hit at each
 * zoom.
 */
const REACH = 9; // px
const radians = (angle: number) => (angle * Math.PI) / 180;

/// Those of a storey's plan run along its floor.
const inPlanOf = (on: Gripped | null, level: number): Gripped | null => (on?.at.storey === level ? { ...on, handles: on.handles.filter(({ axis }) => !axis[AXES.indexOf('z')]) } : null);

export function familyGrips(kit: () => DrawKit): DrawExtension {
  // The last answer of `picked`, which pointer moves and redraws ask for again and again. A null
  // is kept as well, since `of` alone tells whether it still holds.
  let known: { of: string; found: Gripped | null } = { of: '', found: null };
  let drag: { on: Gripped; handle: Handle; values: Record<string, Value>; key: string } | null = null;

  const picked = (): Gripped | null => {
    const { S, selectedKeys, writer, kb } = kit();
    const keys = selectedKeys();
    if (S.tool !== 'select' || keys.length !== 1) return null;
    const w = writer();
    // An edit gives the file another version, and the handles depend on the values in it; the
    // level decides whether the element is in this plan.
    const of = `${keys[0]} ${w.file.version} ${S.level}`;
    if (known.of !== of) known = { of, found: inPlanOf(grippedOf(w, keys[0] - kb), S.level) };
    return known.found;
  };
  // Turn first, then move. An element at 1000,2000 turned by 180 degrees has its handle 500,0 at
  // 500,2000.
  const inPlan = ({ at }: Gripped, [x, y]: readonly number[]): Point => {
    const [dx, dy] = turned([x, y], radians(at.rot));
    return [at.x + dx, at.y + dy];
  };
  // Where several handles are in reach, the first in the list wins, not the nearest.
  const near = (p: Point, on: Gripped): Handle | undefined => on.handles.find((handle) => distance(p, inPlan(on, handle.p)) < kit().pv.pxToMm(REACH));

  let walls: { of: string; scene: HostSurface[] } | null = null;

  return {
    tools: [],
    /// Where on a wall an element goes that hangs on one, and the way there; null for one that stands free.
    seatFor(guid: string, [x, y]: Point) {
      const { S, writer } = kit();
      const w = writer();
      const id = w.productByGuid(guid);
      if (id === null || readHost(w, id)?.mode !== 'vertical') return null;
      const of = `${S.level} ${w.file.version}`;
      // Reading the walls of a storey is kept for as long as level and version stay the same, so
      // that dragging along a wall doesn't read them at each move.
      if (walls?.of !== of) walls = { of, scene: wallScene(w, S.level) };
      const now = standing(w, id)!;
      // Within 1000 mm of a wall the place and turn come from its nearer face; farther off the
      // element stays at the pointer with the turn it has. Its height is kept in both cases.
      const at = resolveHost(walls.scene, [x, y], 'vertical', { height: now.z, turn: now.rot });
      return { at, move: rehostFamilyElements([guid], { mode: 'vertical', point: [x, y], height: now.z }) };
    },
    gripAt(p: Point) {
      const on = picked();
      return !!on && !!near(p, on);
    },
    down(p) {
      const on = picked();
      const handle = on && near(p, on);
      if (!handle) return false;
      // The key stays empty until a move gives a valid size; `up` and `overlay` tell by it whether
      // there is anything to write or show.
      drag = { on, handle, values: on.values, key: '' };
      return true;
    },
    move(p, event) {
      if (!drag) return;
      const { on, handle } = drag;
      // The way back of `inPlan`: subtract the place, then turn the other way. An element at
      // 1000,0 turned by 180 degrees with the pointer at 200,0 gives 800,0 in its own axes.
      const own = turned([p[0] - on.at.x, p[1] - on.at.y], -radians(on.at.rot));
      const axis = handle.axis.findIndex((value) => value !== 0);
      const result = dragHandle(on.family, on.values, handle, snap(own[axis], event.shiftKey ? 1 : Math.max(1, kit().round)), on.ctx);
      // Only a size that can also be built is kept. Past a limit the drawing stays at the last one
      // that worked, and that one is written on release.
      if (result.ok && evaluateFamily(on.family, result.values, on.ctx).ok) Object.assign(drag, { values: result.values, key: result.key });
      kit().redrawOverlay();
    },
    up(_, __, { moved, cancel }) {
      const { on, values, key } = drag!;
      drag = null;
      // Drawn after `drag` is gone, so the outline of the trial size gives way to the grips.
      kit().redrawOverlay();
      // A movement of 3 or less counts as a click, not as a drag.
      if (cancel || moved <= 3 || !key || values[key] === on.values[key]) return;
      commitDrag(kit(), on, { [key]: values[key] });
    },
    overlay(overlay) {
      // A running drag goes on with the element it began with, whatever `picked` would say by now.
      const on = drag?.on ?? picked();
      if (!on) return;
      const { S, units } = kit();
      if (drag?.key) {
        const { values, key } = drag;
        for (const { pts, closed } of planLines(evaluateFamily(on.family, values, on.ctx), on.family)) {
          const placed = pts.map((p) => inPlan(on, p));
          // For a closed outline `at(-1)` is the last point, which gives the closing edge: four
          // points make four lines, or three when open.
          for (let i = closed ? 0 : 1; i < placed.length; i++) overlay.lines.push([...placed.at(i - 1)!, ...placed[i]]);
        }
        const length = inputParams(on.family).find((param) => param.key === key)?.kind === 'length';
        if (S.last) overlay.hud = { p: S.last, text: length ? lenMark(Number(values[key]), units) : fmtLen(Number(values[key]), units) };
        return;
      }
      for (const handle of on.handles) {
        const p = inPlan(on, handle.p);
        overlay.grips.push({ p, kind: 'side', hot: !!S.last && distance(S.last, p) < kit().pv.pxToMm(REACH) });
      }
    },
  };
}

/// A placed element of a family with all its handles, or null for other elements and for those in walls.
export function grippedOf(w: ReturnType<DrawKit['writer']>, id: number): Gripped | null {
  const type = w.file.has(id) ? w.typeOf(id) : null;
  const size = type === null ? null : sizeOfType(w, type);
  const family = size?.family.fam;
  const at = family && family.host !== 'wall' ? standing(w, id) : null;
  if (!family || !at) return null;
  // The order matters: what the element has of its own goes over the values of its size.
  const values = { ...size.size.values, ...readInstance(w, id, family) };
  const ctx = evalCtx(w);
  return { id, guid: w.guidOf(id) ?? '', family, values, at, ctx, handles: family.hotspots?.length ? hotspotHandles(family, values, ctx) : sizeHandles(family, values, ctx) };
}

/// Writes the value that a drag found: the element's own, or that of its size.
export function commitDrag({ commit, t, kb }: DrawKit, { family, guid, id }: Gripped, change: Record<string, Value>): void {
  // A parameter marked as instance is written to this element alone; others go to its size.
  const own = inputParams(family).some(({ key, instance }) => key in change && instance);
  commit(own ? setFamilyInstance([guid], change) : resizeFamilyElements([guid], change), { label: family.name, verb: t('model.verb.changed'), select: [kb + id] });
}
