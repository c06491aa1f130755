/// Tools that do something at one place: with what lies there, such as a room, or by putting something there, such
/// as a column. While the pointer moves, they show what a click would do.

import type { Point } from '../../../base/plane';
import type { DrawExtension, DrawKit, OverlayRecord, ToolFace } from '../draw/kit';
import type { SnapResult } from '../snap/snap';
import type { ToolOptions } from './options-ui';

export interface SpotTool {
  tool: string;
  face(): Pick<ToolFace, 'label' | 'icon' | 'hint'>;
  options?: ToolOptions;
  snaps?: boolean; // places catch what is there; else a click means the area round it
  click(p: Point, event: MouseEvent): void;
  show(overlay: OverlayRecord, p: Point): void;
  /// The space bar, which turns what is being placed.
  turn?(): void;
  dropped?(): boolean;
}

export function spotTool(kit: () => DrawKit, { tool, face, options, snaps, click, show, turn, dropped }: SpotTool): DrawExtension {
  let at: Point | null = null;
  let snap: SnapResult | null = null;
  const mine = () => kit().S.tool === tool;
  const follow = (p: Point, event: MouseEvent): Point => {
    snap = snaps ? kit().snapAt(p, event) : null;
    const { round } = kit();
    // a place that nothing catches is a round one
    return (at = !snap ? p : snap.kind === 'free' ? [Math.round(p[0] / round) * round, Math.round(p[1] / round) * round] : snap.p);
  };
  return {
    tools: [tool],
    face: () => ({ ...face(), options: options?.element }),
    refresh: () => mine() && options?.refresh(),
    toolChanged(name) {
      if (name === tool) options?.refresh();
      else if (at) dropped?.();
      at = null;
    },
    move(p, event) {
      if (!mine()) return;
      follow(p, event);
      kit().redrawOverlay();
    },
    click: (p, event) => click(follow(p, event), event),
    key(_, key) {
      if (key !== ' ' || !turn) return false;
      turn();
      options?.refresh();
      return true;
    },
    escape: () => !!dropped?.(),
    overlay(overlay) {
      if (!mine() || !at) return;
      if (snap) {
        overlay.snap = snap;
        overlay.dashed.push(...snap.guides);
      }
      show(overlay, at);
    },
  };
}
