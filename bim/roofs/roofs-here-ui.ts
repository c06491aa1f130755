/// The roofs that a plan shows: those over its walls, and those that stand in its storey.

import { distance, type Point } from '../../base/plane';
import type { DrawExtension, DrawKit, OverlayRecord } from '../plan/draw/kit';
import { reading } from '../plan/tools/reading-ui';
import { roofsOf } from './roof-windows';
import { readRoofs, type PlacedRoof } from './roofs';

export const roofsHere = (kit: () => DrawKit) =>
  reading(
    kit,
    (w, level): PlacedRoof[] => {
      const of = roofsOf(w);
      return readRoofs(w).flatMap(({ guid, storey }) => {
        const placed = of(guid)?.placed;
        return placed && (storey === level || placed.wallsLv.id === level) ? [placed] : [];
      });
    },
    [],
  );

const REACH = 9; // px

/// A picked element that is moved by one grip.
export interface Held {
  at: Point;
  show(overlay: OverlayRecord, to: Point): void;
  drop(to: Point): void;
}

export function spotGrip(kit: () => DrawKit, held: () => Held | null): Pick<DrawExtension, 'down' | 'move' | 'up' | 'overlay'> {
  let drag: { of: Held; to: Point } | null = null;
  return {
    down(p) {
      const of = kit().S.tool === 'select' ? held() : null;
      drag = of && distance(of.at, p) <= kit().pv.pxToMm(REACH) ? { of, to: of.at } : null;
      return !!drag;
    },
    move(p, event) {
      if (drag) drag.to = kit().snapAt(p, event).p;
    },
    up(_, __, { moved, cancel }) {
      const done = drag!;
      drag = null;
      if (!cancel && moved > 4) done.of.drop(done.to);
    },
    overlay(overlay) {
      const of = drag?.of ?? (kit().S.tool === 'select' ? held() : null);
      if (!of) return;
      if (drag) of.show(overlay, drag.to);
      overlay.grips.push({ p: drag?.to ?? of.at, hot: !!drag });
    },
  };
}
