/// Grips on picked walls: the ends are dragged to where the wall is to reach, the middle moves it square to
/// itself. What is joined to the wall follows, in the preview as in the model.

import { along, distance, dot, left, mix, sub, unit, type Point } from '../../../base/plane';
import type { End, Wall } from '../../walls/wall';
import { endDrag } from '../../walls/reline';
import { applyPlan, squareMove, type MovePlan } from '../../walls/square';
import { changeWallsBy } from '../../walls/wall-ops';
import type { DrawExtension, DrawKit, OverlayRecord } from '../draw/kit';
import { createTypedBox, type TypedBox } from '../draw/typed-box';
import { parallel, type SnapResult } from '../snap/snap';
import { previewOutlines } from '../snap/wall-preview';

type Grip = End | 'middle';

interface Drag {
  wall: Wall;
  grip: Grip;
  start: Point;
  result: GripResult | null;
  typed: number | null; // a length that takes the pointer's place
}

interface GripResult {
  plan(walls: readonly Wall[]): MovePlan;
  snap: SnapResult | null;
  mm: number; // what the readout says
  by: number; // square to the wall, for its middle grip
}

const REACH = 8; // px round a grip

const gripsOf = ({ a, b, bulge }: Wall): [Grip, Point][] => (bulge ? [['a', a], ['b', b]] : [['a', a], ['b', b], ['middle', mix(a, b, 0.5)]]);

export function wallGrips(kit: () => DrawKit): DrawExtension {
  let drag: Drag | null = null;
  let hot: { wall: Wall; grip: Grip } | null = null;
  let typed: TypedBox | null = null;

  const box = () =>
    (typed ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.length'),
      angleLabel: '',
      changed() {
        if (drag && typed?.typing) drag.typed = typed.length;
        kit().redrawOverlay();
      },
      accept: (point) => point?.kind === 'len',
    }));

  const picked = (): Wall[] => {
    const keys = new Set(kit().selectedKeys());
    // grips of a great many walls would hide them
    return keys.size > 12 ? [] : kit().wallsHere.filter(({ id }) => keys.has(kit().kb + id));
  };
  const gripAt = (p: Point) => {
    const reach = kit().pv.pxToMm(REACH);
    for (const wall of picked()) for (const [grip, at] of gripsOf(wall)) if (distance(p, at) <= reach) return { wall, grip };
    return null;
  };

  /// The drag with the length that was typed, in the direction of the pointer.
  const result = (): GripResult | null => {
    if (!drag?.result || drag.typed === null) return drag?.result ?? null;
    const { wall, grip, typed: length } = drag;
    if (grip === 'middle') return { ...drag.result, plan: (walls) => squareMove(walls, wall.guid, Math.sign(drag!.result!.by || 1) * length) };
    const fixed = grip === 'a' ? wall.b : wall.a;
    const u = unit(sub(drag.result.snap?.p ?? wall[grip], fixed)) ?? [1, 0];
    return { ...drag.result, plan: (walls) => endDrag(walls, wall.guid, grip, along(fixed, u, length)) };
  };

  const dragged = (p: Point, event: MouseEvent): GripResult => {
    const { wall, grip, start } = drag!;
    const { snapFrom } = kit();
    if (grip === 'middle') return gripSquare(kit(), wall, start, p, event);
    const other = grip === 'a' ? wall.b : wall.a;
    const snap = snapFrom(p, event, other);
    return { plan: (walls) => endDrag(walls, wall.guid, grip, snap.p), snap, mm: distance(snap.p, other), by: 0 };
  };

  return {
    tools: [],
    down(p) {
      if (kit().S.tool !== 'select') return false;
      const found = gripAt(p);
      drag = found && { ...found, start: p, result: null, typed: null };
      return !!drag;
    },
    move(p, event) {
      if (drag) drag.result = dragged(p, event);
      else {
        const found = kit().S.tool === 'select' ? gripAt(p) : null;
        if (found?.grip !== hot?.grip || found?.wall !== hot?.wall) kit().redrawOverlay();
        hot = found;
      }
    },
    typed(character) {
      if (!drag) return false;
      box().start(character);
      return true;
    },
    up(_, __, { moved, cancel }) {
      const { wall, typed: length } = drag!;
      const done = result();
      drag = null;
      typed?.hide();
      if (cancel || !done || (moved <= 4 && length === null)) return;
      const { commit, t, kb } = kit();
      commit(changeWallsBy(wall.guid, done.plan), { label: wall.name || t('wall'), verb: t('model.verb.moved'), select: [kb + wall.id] });
    },
    overlay(overlay: OverlayRecord) {
      const { S, wallsHere } = kit();
      if (S.tool !== 'select') return;
      if (!drag?.result) {
        for (const wall of picked()) for (const [grip, p] of gripsOf(wall)) overlay.grips.push({ p, kind: grip === 'middle' ? 'side' : 'end', hot: hot?.wall === wall && hot.grip === grip });
        return;
      }
      const { wall } = drag;
      const now = result()!;
      const moves = planned(now, wallsHere);
      if (!moves) overlay.bad = true;
      const moved = applyPlan(wallsHere, moves ?? new Map()).filter(({ guid }) => moves?.has(guid));
      const rest = wallsHere.filter(({ guid }) => !moves?.has(guid));
      overlay.walls.push(...previewOutlines(moved, rest).own);
      if (now.snap && drag.typed === null) {
        overlay.snap = now.snap;
        overlay.dashed.push(...now.snap.guides);
      }
      const own = moved.find(({ guid }) => guid === wall.guid) ?? wall;
      for (const [, p] of gripsOf(own)) overlay.grips.push({ p });
      if (S.last) box().show(kit().pv.toScreen(S.last), now.mm, null);
    },
  };
}

/// The moves that a drag would make now, or null when the walls can't go there.
function planned({ plan }: GripResult, walls: readonly Wall[]): MovePlan | null {
  try {
    return plan(walls);
  } catch {
    return null;
  }
}

/// A wall moved sideways with its middle grip. It catches other walls' ends and lines along it; in free space it
/// moves by round steps.
export function gripSquare(kit: DrawKit, wall: Wall, start: Point, p: Point, event: MouseEvent): GripResult {
  const u = unit(sub(wall.b, wall.a)) ?? [1, 0];
  const n = left(u);
  const snap = kit.snapBeside(p, event, wall);
  const along2 = snap.kind === 'on' && !!snap.wall && parallel(sub(snap.wall.b, snap.wall.a), u);
  const caught = ['end', 'mid', 'grid', 'track'].includes(snap.kind) || along2;
  const raw = dot(sub(caught ? snap.p : p, start), n);
  const by = caught ? raw : Math.round(raw / kit.round) * kit.round;
  return { plan: (walls) => squareMove(walls, wall.guid, by), snap: caught ? snap : null, mm: Math.abs(by), by };
}
