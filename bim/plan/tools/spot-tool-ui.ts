/// Tools that do something at one place: with what lies there, such as a room, or by putting something there, such
/// as a column. While the pointer moves, they show what a click would do. A place can be typed, too: "4000;2500", or
/// "@1000,0" from what was put before.

import { along, direction, unit, type Point } from '../../../base/plane';
import type { TypedPoint } from '../../core/units';
import { createTypedBox, type TypedBox } from '../draw/typed-box';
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
  let pointer: MouseEvent | null = null;
  let put: Point | null = null; // the last one
  let box: TypedBox | null = null;
  const typedBox = () =>
    (box ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.place'),
      angleLabel: '',
      changed: () => kit().redrawOverlay(),
      accept(typed) {
        const p = typed && placeOf(typed);
        if (p) place(p, pointer ?? new MouseEvent('click'));
        else kit().status(kit().t('plan.err.place'), true);
        return !!p;
      },
    }));
  const placeOf = (typed: TypedPoint): Point | null => {
    if (typed.kind === 'abs') return [typed.x, typed.y];
    const [guide, other] = snap?.kind === 'track' ? snap.guides : [];
    if (typed.kind === 'len') return guide && !other ? along([guide[0], guide[1]], unit([guide[2] - guide[0], guide[3] - guide[1]]) ?? [1, 0], typed.len) : null;
    if (!put) return null;
    if (typed.kind === 'rel') return [put[0] + typed.dx, put[1] + typed.dy];
    return along(put, direction(((typed.angle - kit().pv.turn) * Math.PI) / 180), typed.len);
  };
  const place = (p: Point, event: MouseEvent) => {
    put = p;
    click(p, event);
  };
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
      at = put = null;
      box?.hide();
    },
    move(p, event) {
      if (!mine()) return;
      pointer = event;
      follow(p, event);
      kit().redrawOverlay();
    },
    click: (p, event) => place(follow(p, event), event),
    typed(character) {
      if (!snaps) return false;
      typedBox().show(at ? kit().pv.toScreen(at) : [40, 40], 0, null);
      typedBox().start(character);
      return true;
    },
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
