/// Grips on picked walls: the ends are dragged to where the wall is to reach, the middle moves it square to
/// itself. What is joined to the wall follows, in the preview as in the model.

import { along, distance, dot, left, mix, sub, unit, type Point } from '../../../base/plane';
import type { End, Wall } from '../../walls/wall';
import { changeWall } from '../../walls/wall-ops';
import type { DrawExtension, DrawKit, OverlayRecord } from '../draw/kit';
import { parallel, type SnapResult } from '../snap/snap';
import { previewOutlines } from '../snap/wall-preview';
import { lenMark } from '../units/lengths';

type Grip = End | 'middle';

interface Drag {
  wall: Wall;
  grip: Grip;
  start: Point;
  result: GripResult | null;
}

interface GripResult {
  a: Point;
  b: Point;
  snap: SnapResult | null;
  text: string;
}

const REACH = 8; // px round a grip
const JOINED = 1; // mm

const gripsOf = ({ a, b, bulge }: Wall): [Grip, Point][] => (bulge ? [['a', a], ['b', b]] : [['a', a], ['b', b], ['middle', mix(a, b, 0.5)]]);

export function wallGrips(kit: () => DrawKit): DrawExtension {
  let drag: Drag | null = null;
  let hot: { wall: Wall; grip: Grip } | null = null;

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

  const dragged = (p: Point, event: MouseEvent): GripResult => {
    const { wall, grip, start } = drag!;
    const { snapFrom, units } = kit();
    if (grip === 'middle') return gripSquare(kit(), wall, start, p, event);
    const other = grip === 'a' ? wall.b : wall.a;
    const snap = snapFrom(p, event, other);
    const ends = grip === 'a' ? { a: snap.p, b: wall.b } : { a: wall.a, b: snap.p };
    return { ...ends, snap, text: lenMark(distance(snap.p, other), units) };
  };

  return {
    tools: [],
    down(p) {
      if (kit().S.tool !== 'select') return false;
      const found = gripAt(p);
      drag = found && { ...found, start: p, result: null };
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
    up(_, __, { moved, cancel }) {
      const { wall, result } = drag!;
      drag = null;
      if (cancel || moved <= 4 || !result) return;
      const { commit, t, kb } = kit();
      commit(changeWall(wall.guid, { a: result.a, b: result.b }), { label: wall.name || t('wall'), verb: t('model.verb.moved'), select: [kb + wall.id] });
    },
    overlay(overlay: OverlayRecord) {
      const { S, wallsHere, pv } = kit();
      if (S.tool !== 'select') return;
      if (!drag?.result) {
        for (const wall of picked()) for (const [grip, p] of gripsOf(wall)) overlay.grips.push({ p, kind: grip === 'middle' ? 'side' : 'end', hot: hot?.wall === wall && hot.grip === grip });
        return;
      }
      const { wall, result } = drag;
      const moved = movedWalls(wall, result, wallsHere);
      const rest = wallsHere.filter((each) => !moved.some(({ guid }) => guid === each.guid));
      overlay.walls.push(...previewOutlines(moved, rest).own);
      if (result.snap) {
        overlay.snap = result.snap;
        overlay.dashed.push(...result.snap.guides);
      }
      for (const [, p] of gripsOf({ ...wall, ...result })) overlay.grips.push({ p });
      overlay.hud = { p: pv.fromCanvas(...pv.toScreen(S.last ?? result.a)), text: result.text };
    },
  };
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
  return { a: along(wall.a, n, by), b: along(wall.b, n, by), snap: caught ? snap : null, text: lenMark(Math.abs(by), kit.units) };
}

/// A changed wall with those that follow it: their ends at its ends go along, on their own lines where they can.
export function movedWalls(wall: Wall, to: { a: Point; b: Point }, walls: readonly Wall[]): Wall[] {
  const moved: Wall[] = [{ ...wall, ...to }];
  for (const other of walls) {
    if (other.guid === wall.guid || other.foreign) continue;
    const ends = { a: other.a, b: other.b };
    for (const end of ['a', 'b'] as const) {
      for (const own of ['a', 'b'] as const) if (distance(other[end], wall[own]) <= JOINED) ends[end] = to[own];
    }
    if (ends.a !== other.a || ends.b !== other.b) moved.push({ ...other, ...ends });
  }
  return moved;
}

