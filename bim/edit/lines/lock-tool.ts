/// Align: a face or the centre line of a wall is brought onto a grid line or onto another wall, and follows it from
/// then on when it is locked. Other elements drawn along lines are aligned too, but have no locks. Padlocks mark the
/// walls that are locked; their properties tell to what, and take locks off.

import { distance, left, mix, segmentDistance, sub, unit, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext, Picked, SectionContent } from '../../core/state';
import type { LineHit } from './line-geometry';
import { moveLines, type LineElement } from './line-elements';
import { optionField } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { wallAt } from '../../walls/tools/opening-place';
import { alignDistance, type Hold, type HoldRef, type HoldTarget, type Line } from '../../walls/hold';
import type { Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { alignRun, heldDimensions, removeHolds, wallLine } from '../../walls/wall-holds';
import { changeWallsBy } from '../../walls/wall-ops';
import { otherLines } from './other-lines';

const [alignIcon] = iconNames('align-box-left-middle');
const PAD = 10; // px
const PADLOCK = 5; // px, half its width
/**
 * A shift no larger than this counts as already aligned for elements other than walls.
 */
const STILL = 0.01; // mm

/**
 * What the first click chose: the reference that a lock stores, and the same thing as an endless
 * line (a point and a unit direction) to measure against.
 */
interface Target {
  to: HoldTarget;
  line: Line;
}

/// The line of a wall that a click means: its axis when it is near that, else the face on the click's side.
function refAt(wall: Wall, click: Point): HoldRef {
  const { off } = wallGeom(wall).param(click);
  // The middle third of the thickness means the axis. In a wall 300 thick, a click up to 50 from
  // the axis gives the centre, and one at 80 gives the face on that side.
  if (Math.abs(off) <= wall.t / 6) return 'center';
  return off > 0 ? 'left' : 'right';
}

export function lockTool(kit: () => DrawKit): DrawExtension {
  // Lives as long as the tool does, so the choice to lock holds from one alignment to the next.
  const settings = { lock: false };
  let target: Target | null = null;
  let hovered: Target | null = null;
  let options: HTMLElement | null = null;

  // Curved walls are left out, because aligning works on a straight line with one direction.
  const wallUnder = (p: Point) => {
    const { wallsHere, pv } = kit();
    return wallAt(p, wallsHere.filter(({ bulge }) => !bulge), pv.pxToMm(PAD))?.wall ?? null;
  };
  // The last answer of heldDimensions with the two lists it was worked out from. The overlay is
  // redrawn on pointer moves, so the points are worked out again only when either list is another
  // object; a list changed in place would go unnoticed.
  let held: { holds: unknown; walls: unknown; at: Point[] } | null = null;
  const dimensions = (): Point[] => {
    const { holds, wallsHere: walls, writer } = kit();
    if (!holds.length) return [];
    if (held?.holds !== holds || held.walls !== walls) held = { holds, walls, at: heldDimensions(writer(), holds, walls) };
    return held.at;
  };
  const otherAt = otherLines(kit, PAD);
  const targetAt = (p: Point): Target | null => {
    // A wall wins over a grid line below it, with no comparing of distances.
    const wall = wallUnder(p);
    if (wall) {
      const ref = refAt(wall, p);
      return { to: { wall: wall.guid, ref }, line: wallLine(wall, ref) };
    }
    const { pv } = kit();
    // A grid line is hit between its ends only, but once chosen it serves as an endless line.
    const grid = pv.scene.grids.find(({ a, b }) => segmentDistance(p, a, b) <= pv.pxToMm(PAD));
    const u = grid && unit(sub(grid.b, grid.a));
    return grid && u ? { to: { grid: grid.tag }, line: { p: grid.a, u } } : null;
  };
  const reset = () => {
    target = hovered = null;
    kit().faceChanged();
  };
  const fill = () => {
    const lock = h('input', { type: 'checkbox', checked: settings.lock });
    lock.addEventListener('change', () => (settings.lock = lock.checked));
    return (options = h('div', { class: 'plan-options' }, optionField(kit().t('walls.lock.keep'), lock)));
  };
  const alignGo = (wall: Wall, p: Point, { to, line }: Target) => {
    const { commit, status, t } = kit();
    const ref = refAt(wall, p);
    // The distance is signed, and null when the two lines are not parallel. In that case the
    // target stays chosen, so that another wall can be clicked at once.
    const by = alignDistance(wallLine(wall, ref), line);
    if (by === null) return status(t('walls.err.notparallel'), true);
    // The move and the lock are handed over as one run, so a single commit covers both. The lock
    // ties the same line of the wall that was measured, at distance 0 from the target.
    const run = alignRun(wall.guid, by, settings.lock ? { kind: 'line', wall: wall.guid, ref, to, off: 0 } : null, changeWallsBy);
    if (run) commit(run, { label: t('walls.tool.align'), verb: t(settings.lock ? 'walls.verb.locked' : 'walls.verb.aligned'), select: [] });
    else status(t('walls.aligned.already'));
    reset();
  };
  // Measures from the piece that was clicked but moves the whole element, so a bent element keeps
  // its shape.
  const alignOther = ({ el, seg: { a, b } }: LineHit<LineElement>, { line }: Target) => {
    const { commit, status, t } = kit();
    const u = unit(sub(b, a))!;
    const by = alignDistance({ p: a, u }, line);
    if (by === null) return status(t('walls.err.notparallel'), true);
    // A positive distance goes to the left of the piece. For a piece from [0, 0] to [1000, 0] and
    // a target at y = 250, the distance is 250 and the move is dx 0, dy 250.
    const [nx, ny] = left(u);
    // The note that such elements take no lock comes after the commit, and only when it went
    // through with the lock box ticked.
    if (Math.abs(by) <= STILL) status(t('walls.aligned.already'));
    else if (commit(moveLines([{ el, dx: nx * by, dy: ny * by }]), { label: t('walls.tool.align'), verb: t('walls.verb.aligned'), select: [] }) && settings.lock) status(t('line.nolock'));
    reset();
  };

  const padlocks = (overlay: OverlayRecord) => {
    const { pv, wallsHere } = kit();
    const r = pv.pxToMm(PADLOCK);
    for (const hold of kit().holds) {
      // A hold on a wall that is not among those shown gets no padlock. Otherwise it sits at the
      // held end, or halfway along the axis when the hold names no end.
      const wall = wallsHere.find(({ guid }) => guid === hold.wall);
      if (wall) overlay.lines.push(...padlock(hold.end ? wall[hold.end] : mix(wall.a, wall.b, 0.5), r));
    }
    for (const p of dimensions()) overlay.lines.push(...padlock(p, r));
  };

  return {
    tools: ['wlock'],
    face: () => ({ label: kit().t('walls.tool.align'), icon: alignIcon, options: options ?? fill(), hint: kit().t(target ? 'walls.hint.lock2' : 'walls.hint.lock') }),
    toolChanged: () => void (target = hovered = null),
    move(p) {
      if (kit().S.tool !== 'wlock') return;
      hovered = targetAt(p);
      kit().redrawOverlay();
    },
    click(p) {
      // The first click picks what to align to; the next ones bring an element there. The face is
      // renewed even when nothing was hit.
      if (!target) {
        target = targetAt(p);
        return kit().faceChanged();
      }
      // otherAt has already weighed the element against a wall under the pointer, so its answer
      // stands and the wall is asked for only when there is none.
      const other = otherAt(p);
      const wall = other ? null : wallUnder(p);
      // A wall cannot be aligned to itself: clicking the target again does nothing and keeps it.
      // The same goes for a grid line, compared by its tag.
      if (wall && !('wall' in target.to && target.to.wall === wall.guid)) alignGo(wall, p, target);
      else if (other && !('grid' in target.to && target.to.grid === other.el.tag)) alignOther(other, target);
    },
    escape() {
      // With nothing chosen, false tells the caller that escape was not used up here.
      if (!target) return false;
      reset();
      return true;
    },
    overlay(overlay) {
      const { S, pv } = kit();
      if (S.tool === 'wlock') {
        const view = pv.shown();
        // Twice the diagonal of the view, laid off to both sides of the line's point, makes the
        // line look endless on screen.
        const far = distance([view.x0, view.y0], [view.x1, view.y1]) * 2;
        const whole = ({ line: { p, u } }: Target) => [p[0] - u[0] * far, p[1] - u[1] * far, p[0] + u[0] * far, p[1] + u[1] * far];
        if (target) overlay.lines.push(whole(target));
        if (hovered) overlay.dashed.push(whole(hovered));
      }
      // Padlocks are drawn whatever tool is in hand; the lines above belong to this tool alone.
      padlocks(overlay);
    },
  };
}

function padlock([x, y]: Point, r: number): number[][] {
  // The lock stands up and to the right of its point so as not to cover it. With r = 1 at [0, 0],
  // the body spans 1.2 to 3.2 across and 1.2 to 2.6 upwards, and the shackle peaks at 3.2.
  const [cx, cy] = [x + 2.2 * r, y + 2.2 * r];
  const top = cy + 0.4 * r;
  const body: Point[] = [[cx - r, cy - r], [cx + r, cy - r], [cx + r, top], [cx - r, top], [cx - r, cy - r]];
  const shackle = Array.from({ length: 9 }, (_, i): Point => [cx + 0.6 * r * Math.cos((i * Math.PI) / 8), top + 0.6 * r * Math.sin((i * Math.PI) / 8)]);
  // Each point is joined to the one before it, as index i in the shortened list is the previous
  // point in the full one: 4 pieces for the body and 8 for the shackle.
  return [body, shackle].flatMap((line) => line.slice(1).map((p, i) => [...line[i], ...p]));
}

/// The locks of a picked wall, each with the choice to take it off.
export function lockSection(app: HalvynContext, kit: () => DrawKit): (picked: Picked) => SectionContent | null {
  const { t } = app;
  return ({ entry, ids, keys }) => {
    // Locks are shown for a single picked element of the current entry.
    if (entry !== app.cur() || ids.length !== 1) return null;
    const { wallsHere, commit } = kit();
    const wall = wallsHere.find(({ id }) => id === ids[0]);
    // A wall counts as locked when the hold is its own and also when the hold merely lists it, so
    // one hold can turn up under several walls.
    const holds = wall ? kit().holds.filter((hold) => hold.wall === wall.guid || hold.walls?.includes(wall.guid)) : [];
    if (!holds.length) return null;
    const label = ({ kind, to }: Hold) => {
      if (!to) return t(`walls.lock.${kind}`);
      if ('grid' in to) return t('walls.lock.grid', { tag: to.grid });
      // The other wall is looked up among the walls shown; when it is not there, the name is left
      // empty.
      const other = wallsHere.find(({ guid }) => guid === to.wall);
      return t('walls.lock.wall', { name: other?.mark || other?.name || other?.typeName || '' });
    };
    return {
      id: 'wall-locks',
      title: t('walls.locks'),
      rows: holds.map((hold) => ({
        label: label(hold),
        value: 'yes',
        choices: ['yes', 'no'].map((value) => ({ value, label: t(`walls.lock.${value}`) })),
        // Choosing yes changes nothing, since the lock is there already. The keys keep the wall
        // picked after the lock is gone.
        edit: (value) => value === 'no' && commit(removeHolds([hold.id]), { label: t('walls.lock'), verb: t('walls.verb.unlocked'), select: keys }),
      })),
    };
  };
}
