/// Placing copies with the pointer: one for every click, until Escape.

import type { Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { DrawKit } from '../../plan/draw/kit';
import type { SnapResult } from '../../plan/snap/snap';
import { drawGhosts } from '../modify/ghosts';
import type { PointTool } from '../modify/in-3d-ui';
import type { Motion } from '../transform/motions';
import { pasteMove, type Clipboard, type Copied } from './clipboard-ui';

const [PASTE, DUPLICATE] = iconNames('clipboard', 'copy-plus');
const APART = 1.1; // a copy beside its source keeps a tenth of its width off

export interface PasteTool extends PointTool {
  readonly copied: Copied | null;
  start(copied: Copied, duplicate: boolean): void;
}

/**
 * The four variables below are the whole state of the tool. start fills them, move and click renew
 * snap, key changes turn, and the ghosts are drawn from the same anchor, point and turn that a
 * paste uses.
 */
export function pasteTool(kit: () => DrawKit, clipboard: Clipboard): PasteTool {
  let copied: Copied | null = null;
  let duplicate = false;
  let turn = 0;
  let snap: SnapResult | null = null;

  // Both halves count: the active tool may be "paste" before anything was handed to start.
  const mine = () => kit().S.tool === 'paste' && !!copied;
  const anchor = (): Point => (copied && copied.clip.kind !== 'element' ? [copied.clip.x, copied.clip.y] : [0, 0]);
  // No ghost shows until the pointer has given a first snap.
  const motions = (): Motion[] => (mine() && snap ? [pasteMove(anchor(), { p: snap.p, turn })] : []);
  const put = (p: Point) => clipboard.paste(copied!, { storey: kit().S.level, p, turn });
  const beside = () => {
    const { clip } = copied!;
    const box = clip.kind === 'element' ? null : clip.box;
    const [x, y] = anchor();
    // The copy keeps its y and the present turn: a box from 500 to 1500 moves it 1100 along x.
    return put([x + (box ? (box.x1 - box.x0) * APART : 1000), y]);
  };

  return {
    get copied() {
      return mine() ? copied : null;
    },
    tools: ['paste'],
    face: () => ({ label: kit().t(duplicate ? 'edit.duplicate' : 'edit.paste'), icon: duplicate ? DUPLICATE : PASTE, hint: kit().t(duplicate ? 'edit.duplicate.hint' : 'edit.paste.hint') }),
    start(next, again) {
      // The state is set before setTool, because toolChanged spares it just when the new tool is
      // "paste".
      copied = next;
      duplicate = again;
      turn = 0;
      snap = null;
      const { setTool, faceChanged, redrawOverlay, S } = kit();
      if (S.tool !== 'paste') setTool('paste');
      faceChanged();
      redrawOverlay();
    },
    motions,
    readout: () => (turn ? `${turn}°` : ''),
    toolChanged(name) {
      if (name !== 'paste') copied = snap = null;
    },
    move(p, event) {
      if (!mine()) return;
      snap = kit().snapAt(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      // Snapped anew from the click itself, so a click without a move before it lands rightly. The
      // copy stays in hand for the next one.
      snap = kit().snapAt(p, event);
      put(snap.p);
      kit().redrawOverlay();
    },
    key(event, key) {
      if (!mine()) return false;
      // With Shift, 270 is a quarter turn back: 0 goes to 270, then to 180. The remainder keeps
      // turn below 360.
      if (key === ' ') turn = (turn + (event.shiftKey ? 270 : 90)) % 360;
      else if (key === 'enter' && event.type === 'keydown' && duplicate) beside();
      else return false;
      kit().redrawOverlay();
      return true;
    },
    overlay(overlay) {
      if (!mine()) return;
      drawGhosts(overlay, copied!.ghosts, motions());
      if (snap) overlay.snap = snap;
    },
  };
}
