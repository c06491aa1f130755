/// Grips on picked walls: the ends are dragged to where the wall is to reach, the middle moves it square to
/// itself or, on a curved wall, bends it. A tapered wall has grips for its thickness at both ends. What is joined to
/// the wall follows, in the preview as in the model.

import { arcMid } from '../../../base/arcs';
import { along, distance, dot, left, mix, sub, unit, type Point } from '../../../base/plane';
import type { End, Wall } from '../wall';
import { endDrag } from '../reline';
import { applyPlan, squareMove, squareSnap, type MovePlan } from '../square';
import { freeFacePoints, normalAtEnd, taperOf, type Taper } from '../taper';
import { changeWall, changeWallsBy } from '../wall-ops';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import { parallel, type SnapResult } from '../../plan/snap/snap';
import { previewOutlines } from '../plan/wall-preview';

type Grip = End | 'middle' | 'curve' | 'ts' | 'te';

type Bent = { bulge: number } | { taper: Taper };

interface Drag {
  wall: Wall;
  grip: Grip;
  start: Point; // the grip's own place, wherever it was taken
  result: GripResult | null;
  typed: number | null; // a length that takes the pointer's place
}

interface GripResult {
  plan(walls: readonly Wall[]): MovePlan;
  snap: SnapResult | null;
  mm: number; // what the readout says
  by: number; // square to the wall, for its middle grip
  changes?: Bent; // of the wall itself, when it is bent or gets another thickness
}

const REACH = 8; // px round a grip

const MOST_BULGE = 2; // far beyond half a circle
const LEAST_BULGE = 0.002;

function gripsOf(wall: Wall): [Grip, Point][] {
  const { a, b, bulge } = wall;
  const ends: [Grip, Point][] = [['a', a], ['b', b]];
  if (bulge) return [...ends, ['curve', arcMid(a, b, bulge)]];
  const free = taperOf(wall) && freeFacePoints(wall);
  return [...ends, ['middle', mix(a, b, 0.5)], ...(free ? ([['ts', free.a], ['te', free.b]] as [Grip, Point][]) : [])];
}

/// The wall with what a drag changes in it, for the preview.
const changed = (wall: Wall, changes: Bent): Wall => ({ ...wall, ...('taper' in changes ? changes.taper : changes) });
const LEAST_THICKNESS = 20; // mm


/// The bulge of an arc over a chord that passes a place beside the chord's middle.
function bulgeThrough(a: Point, b: Point, p: Point): number {
  const n = left(unit(sub(b, a)) ?? [1, 0]);
  const bulge = (-2 * dot(sub(p, mix(a, b, 0.5)), n)) / distance(a, b);
  return Math.sign(bulge || 1) * Math.min(MOST_BULGE, Math.max(LEAST_BULGE, Math.abs(bulge)));
}

// r = c·(1 + b²) / 4|b|, and of its two solutions the flat arc
const radiusOf = (chord: number, bulge: number) => (chord * (1 + bulge * bulge)) / (4 * Math.abs(bulge));
const bulgeOf = (chord: number, radius: number) => Math.tan(Math.asin(Math.min(1, chord / (2 * radius))) / 2);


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
      accept(point) {
        if (point?.kind !== 'len') return false;
        finish();
        return true;
      },
    }));

  const picked = (): Wall[] => {
    const keys = new Set(kit().selectedKeys());
    // grips of a great many walls would hide them
    return keys.size > 12 ? [] : kit().wallsHere.filter(({ id }) => keys.has(kit().kb + id));
  };
  const gripAt = (p: Point) => {
    const reach = kit().pv.pxToMm(REACH);
    for (const wall of picked()) for (const [grip, at] of gripsOf(wall)) if (distance(p, at) <= reach) return { wall, grip, at };
    return null;
  };

  /// The drag with the length that was typed, in the direction of the pointer.
  const result = (): GripResult | null => {
    // a length typed before the pointer moved goes the way that the grip lies
    if (drag && drag.typed !== null) drag.result ??= dragged(drag.start, new MouseEvent('mousemove'));
    if (!drag?.result || drag.typed === null) return drag?.result ?? null;
    const { wall, grip, typed: length, result: free } = drag;
    if (free.changes && 'bulge' in free.changes) return { ...free, changes: { bulge: Math.sign(free.changes.bulge) * bulgeOf(distance(wall.a, wall.b), length) } };
    if (free.changes) return { ...free, changes: { taper: { ...free.changes.taper, [grip]: length } } };
    if (grip === 'middle') return { ...free, plan: (walls) => squareMove(walls, wall.guid, Math.sign(free.by || 1) * length) };
    if (grip !== 'a' && grip !== 'b') return free;
    const fixed = grip === 'a' ? wall.b : wall.a;
    const u = unit(sub(free.snap?.p ?? wall[grip], fixed)) ?? [1, 0];
    return { ...free, plan: (walls) => endDrag(walls, wall.guid, grip, along(fixed, u, length)) };
  };

  const dragged = (p: Point, event: MouseEvent): GripResult => {
    const { wall, grip, start } = drag!;
    const { snapFrom, wallsHere, round } = kit();
    if (grip === 'middle') return gripSquare(kit(), wall, start, p, event);
    if (grip === 'curve') {
      const bulge = bulgeThrough(wall.a, wall.b, p);
      return { plan: () => new Map(), snap: null, mm: radiusOf(distance(wall.a, wall.b), bulge), by: 0, changes: { bulge } };
    }
    if (grip === 'ts' || grip === 'te') {
      const { o, d } = normalAtEnd(wall, grip === 'ts' ? 'a' : 'b');
      const mm = Math.max(LEAST_THICKNESS, Math.round(dot(sub(p, o), d) / round) * round);
      return { plan: () => new Map(), snap: null, mm, by: 0, changes: { taper: { ...taperOf(wall)!, [grip]: mm } } };
    }
    const other = grip === 'a' ? wall.b : wall.a;
    let snap = snapFrom(p, event, other);
    // where nothing is caught, a wall is kept square to the one that it is joined to
    const square = (snap.kind === 'free' || snap.kind === 'angle') && !event.shiftKey && !wall.bulge && squareSnap(wallsHere, wall, other, p, { round });
    if (square) snap = { p: square.p, kind: 'angle', guides: [[...other, ...square.p]], d: distance(p, square.p) };
    return { plan: (walls) => endDrag(walls, wall.guid, grip, snap.p), snap, mm: distance(snap.p, other), by: 0 };
  };

  /// What was typed needs no release: with Enter the wall goes there.
  const finish = () => {
    const done = drag && result();
    const wall = drag?.wall;
    drag = null;
    typed?.hide();
    if (!done || !wall) return;
    const { commit, t, kb } = kit();
    const change = done.changes ? changeWall(wall.guid, done.changes) : changeWallsBy(wall.guid, done.plan);
    commit(change, { label: wall.name || t('wall'), verb: t('model.verb.moved'), select: [kb + wall.id] });
  };

  return {
    tools: [],
    down(p) {
      if (kit().S.tool !== 'select') return false;
      const found = gripAt(p);
      drag = found && { wall: found.wall, grip: found.grip, start: found.at, result: null, typed: null };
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
      if (cancel || (moved <= 4 && drag?.typed === null)) drag = null;
      finish();
    },
    overlay(overlay: OverlayRecord) {
      const { S, wallsHere } = kit();
      if (S.tool !== 'select') return;
      if (!drag?.result) {
        for (const wall of picked()) for (const [grip, p] of gripsOf(wall)) overlay.grips.push({ p, kind: grip === 'a' || grip === 'b' ? 'end' : 'side', hot: hot?.wall === wall && hot.grip === grip });
        return;
      }
      const { wall } = drag;
      const now = result()!;
      if (now.changes) {
        const bent = changed(wall, now.changes);
        overlay.walls.push(...previewOutlines([bent], wallsHere.filter(({ guid }) => guid !== wall.guid)).own);
        for (const [, p] of gripsOf(bent)) overlay.grips.push({ p });
        if (S.last) box().show(kit().pv.toScreen(S.last), now.mm, null);
        return;
      }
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
