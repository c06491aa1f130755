/// The roofs that a plan shows: those over its walls, and those that stand in its storey.

import { distance, type Point } from '../../base/plane';
import type { DrawExtension, DrawKit, OverlayRecord } from '../plan/draw/kit';
import { reading } from '../plan/tools/reading-ui';
import { loopReader } from '../walls/loops/storey-loops';
import { readLevels } from '../model/levels';
import { placedRoof, readRoofs, type PlacedRoof } from './roofs';
import { otherRoofs, placedOther, type Carrying } from './roofs-of-others';

export const roofsHere = (kit: () => DrawKit) =>
  reading(
    kit,
    (w, level): PlacedRoof[] => {
      const levels = readLevels(w);
      const loopsOf = loopReader(w, levels);
      return readRoofs(w).flatMap((roof) => {
        const placed = placedRoof(roof, levels, loopsOf);
        // A roof can show on two plans: that of its own storey and that of the level whose walls
        // carry it. One that can't be placed is left out.
        return placed && (roof.storey === level || placed.wallsLv.id === level) ? [placed] : [];
      });
    },
    [],
  );

/// Those that dormers and windows can stand on: the ones of other programs, too.
export const carryingHere = (kit: () => DrawKit) => {
  const own = roofsHere(kit);
  const others = reading(
    kit,
    (w, level): Carrying[] => {
      const levels = readLevels(w);
      return otherRoofs(w).flatMap((id) => {
        const placed = placedOther(w, id, levels);
        return placed && (placed.roof.storey === level || placed.wallsLv.id === level) ? [placed] : [];
      });
    },
    [],
  );
  return (): Carrying[] => [...own(), ...others()];
};

const REACH = 9; // px

/// A picked element that is moved by one grip.
export interface Held {
  at: Point;
  show(overlay: OverlayRecord, to: Point): void;
  drop(to: Point): void;
}

/**
 * Down, move and up share one drag. It keeps the element picked at the start, so the drag stays
 * with it even if held gives another meanwhile.
 */
export function spotGrip(kit: () => DrawKit, held: () => Held | null): Pick<DrawExtension, 'down' | 'move' | 'up' | 'overlay'> {
  let drag: { of: Held; to: Point } | null = null;
  return {
    down(p) {
      const of = kit().S.tool === 'select' ? held() : null;
      // The reach is set in pixels and converted, so the grip is equally easy to hit at any zoom.
      // The drag starts at the element's own point, not at the pointer.
      drag = of && distance(of.at, p) <= kit().pv.pxToMm(REACH) ? { of, to: of.at } : null;
      return !!drag;
    },
    move(p, event) {
      if (drag) drag.to = kit().snapAt(p, event).p;
    },
    up(_, __, { moved, cancel }) {
      // Counts on a down that returned true before it. The drag is cleared before the drop, so it
      // is over by the time the model changes.
      const done = drag!;
      drag = null;
      // A cancelled drag, or one that moved by 4 or less, changes nothing.
      if (!cancel && moved > 4) done.of.drop(done.to);
    },
    overlay(overlay) {
      // During a drag the grip follows the snapped point, whatever tool is set.
      const of = drag?.of ?? (kit().S.tool === 'select' ? held() : null);
      if (!of) return;
      if (drag) of.show(overlay, drag.to);
      overlay.grips.push({ p: drag?.to ?? of.at, hot: !!drag });
    },
  };
}
