/// Placing something with the pointer, in the plan or in 3D: one for every click, until Escape.

import type { Point } from '../../../base/plane';
import type { DrawKit } from '../../plan/draw/kit';
import type { SnapResult } from '../../plan/snap/snap';
import { pasteMove, type Motion } from '../../model/moving/motions';
import { drawGhosts, type Ghost } from './ghosts';
import type { PlanEdges } from './ghosts-3d-ui';
import type { PointTool } from './in-3d-ui';

export interface Placing {
  label: string;
  icon: string;
  hint: string;
  ghosts: readonly Ghost[]; // as it stands in its own plan
  edges: readonly PlanEdges[];
  from: Point; // the point that hangs at the pointer
  put(p: Point, turn: number): boolean;
  beside?: Point; // where Enter puts it
  turns?: false; // it keeps its direction
  options?: HTMLElement; // its fields in the options bar
  /// Where it would rather stand than at the pointer, such as against a wall, and how it is turned there.
  fit?(p: Point, turn: number): { p: Point; turn: number } | null;
}

export interface PlacingTool extends PointTool {
  readonly now: Placing | null;
  start(placing: Placing): void;
}

const TOOL = 'placing';

export function placingTool(kit: () => DrawKit): PlacingTool {
  let now: Placing | null = null;
  let turn = 0;
  let snap: SnapResult | null = null;
  const mine = () => (kit().S.tool === TOOL ? now : null);
  const spot = (p: Point) => now?.fit?.(p, turn) ?? { p, turn };
  const motions = (): Motion[] => {
    if (!mine() || !snap) return [];
    const at = spot(snap.p);
    return [pasteMove(now!.from, at.p, at.turn)];
  };

  return {
    get now() {
      return mine();
    },
    tools: [TOOL],
    draftingViews: true,
    face: () => ({ label: now?.label ?? '', icon: now?.icon, hint: now?.hint, options: now?.options }),
    start(placing) {
      const { setTool, faceChanged, redrawOverlay, S } = kit();
      if (S.tool !== TOOL) setTool(TOOL); // the tool before ends first, which clears what is held here
      now = placing;
      turn = 0;
      snap = null;
      faceChanged();
      redrawOverlay();
    },
    motions,
    readout: () => (turn ? `${turn}°` : ''),
    toolChanged(name) {
      if (name !== TOOL) now = snap = null;
    },
    move(p, event) {
      if (!mine()) return;
      snap = kit().snapAt(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      snap = kit().snapAt(p, event);
      const at = spot(snap.p);
      now?.put(at.p, at.turn);
      kit().redrawOverlay();
    },
    key(event, key) {
      const placing = mine();
      if (!placing) return false;
      if (key === ' ' && placing.turns !== false) turn = (turn + (event.shiftKey ? 270 : 90)) % 360;
      else if (key === 'enter' && event.type === 'keydown' && placing.beside) placing.put(placing.beside, turn);
      else return false;
      kit().redrawOverlay();
      return true;
    },
    overlay(overlay) {
      if (!mine()) return;
      drawGhosts(overlay, now!.ghosts, motions());
      if (snap) overlay.snap = snap;
    },
  };
}
