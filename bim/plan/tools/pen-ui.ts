/// The pointer of tools that set points: it snaps, keeps lines at plain angles, and takes lengths, angles and
/// places that are typed beside it. The points set so far stand in the plan editor's `chain`.

import { along, angleOf, direction, distance, sub, turned, type Point } from '../../../base/plane';
import type { DrawExtension, DrawKit, OverlayRecord } from '../draw/kit';
import { createTypedBox, type TypedBox } from '../draw/typed-box';
import type { SnapResult } from '../snap/snap';
import type { TypedPoint } from '../../core/units';

const TWICE = 400; // ms between the clicks of a double one
const STEADY = 5; // px that they may lie apart

export interface Pen {
  /// Where a click would set the next point: the pointer's place, or the one typed so far.
  readonly aim: Point | null;
  move(p: Point, event: MouseEvent): void;
  click(p: Point, event: MouseEvent): void;
  typed(character: string): boolean;
  /// Shows what the pointer caught, and the length and angle of the line being drawn.
  overlay(overlay: OverlayRecord): void;
  back(): boolean; // takes back the last point; false when there is none
  rest(): void; // nothing is drawn any more
}

/// `place` takes each point set. While `sizes` says so, two lengths typed after a first point ("4000;2500") are the
/// sides of a rectangle towards the pointer, not a place. A length that is typed before any point counts along the
/// tracking line that the pointer is on, or from `base` the way that the pointer lies.
export function createPen(kit: () => DrawKit, place: (p: Point) => void, sizes = () => false, base: () => Point | null = () => null): Pen {
  let snap: SnapResult | null = null;
  let box: TypedBox | null = null;
  let clicked: { p: Point; at: number; tool: string } | null = null;

  const typedBox = () =>
    (box ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.length'),
      angleLabel: kit().t('plan.typed.angle'),
      changed: () => kit().redrawOverlay(),
      accept(typed) {
        const to = typed && (typedTo(typed) ?? firstTo(typed));
        if (to) place(to);
        else kit().status(kit().t('model.err.length'), true);
        return !!to;
      },
    }));
  const pageAngle = (degrees: number) => ((degrees - kit().pv.turn) * Math.PI) / 180;

  const typedTo = (typed: TypedPoint): Point | null => {
    const from = kit().S.chain.at(-1);
    if (typed.kind === 'abs' && from && sizes()) {
      const towards = (axis: 0 | 1) => (snap && snap.p[axis] < from[axis] ? -1 : 1);
      return [from[0] + towards(0) * typed.x, from[1] + towards(1) * typed.y];
    }
    if (typed.kind === 'abs') return [typed.x, typed.y];
    if (!from) return null;
    if (typed.kind === 'rel') return [from[0] + typed.dx, from[1] + typed.dy];
    const angle = typed.kind === 'polar' ? pageAngle(typed.angle) : snap ? angleOf(sub(snap.p, from)) : 0;
    return along(from, direction(angle), typed.len);
  };
  const firstTo = (typed: TypedPoint): Point | null => {
    const [guide, other] = snap?.kind === 'track' ? snap.guides : [];
    if (guide && !other && typed.kind === 'len') {
      const [x0, y0, x1, y1] = guide;
      return along([x0, y0], direction(Math.atan2(y1 - y0, x1 - x0)), typed.len);
    }
    const from = base();
    if (!from) return null;
    kit().S.chain = [from];
    if (typed.kind !== 'len') return typedTo(typed);
    const turn = (kit().pv.turn * Math.PI) / 180;
    const way = snap ? angleOf(turned(sub(snap.p, from), turn)) : 0;
    return along(from, direction((Math.round(way / (Math.PI / 2)) * Math.PI) / 2 - turn), typed.len);
  };
  const aim = (): Point | null => {
    const from = kit().S.chain.at(-1);
    if (!snap || !from || !box?.typing) return snap?.p ?? null;
    const angle = box.angle === null ? angleOf(sub(snap.p, from)) : pageAngle(box.angle);
    return along(from, direction(angle), box.length ?? distance(from, snap.p));
  };

  /// The opposite corner of a rectangle lies anywhere, not on a line at a plain angle from the first.
  const snapTo = (p: Point, event: MouseEvent): SnapResult => {
    const { S, round } = kit();
    const { chain } = S;
    if (!chain.length || !sizes()) return kit().snapAt(p, event);
    S.chain = [];
    const found = kit().snapAt(p, event);
    S.chain = chain;
    const rounded = (axis: 0 | 1) => chain[0][axis] + Math.round((p[axis] - chain[0][axis]) / round) * round;
    return found.kind === 'free' ? { ...found, p: [rounded(0), rounded(1)] } : found;
  };

  return {
    get aim() {
      return aim();
    },
    move(p, event) {
      snap = snapTo(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      const { S, round, pv } = kit();
      // the second click of a double one means the same place, not one beside it; with another tool it is no second one
      const again = clicked && clicked.tool === S.tool && distance(clicked.p, p) <= pv.pxToMm(STEADY) && !box?.typing ? clicked : null;
      clicked = { p, at: event.timeStamp, tool: S.tool };
      const last = S.chain.at(-1);
      if (again && last) return place(last);
      if (again && event.timeStamp - again.at < TWICE) return;
      snap = snapTo(p, event);
      // a first point that nothing catches stands at a round place
      if (!S.chain.length && snap.kind === 'free') snap.p = [Math.round(p[0] / round) * round, Math.round(p[1] / round) * round];
      place(aim() ?? snap.p);
      box?.stop();
    },
    typed(character) {
      typedBox().start(character);
      return true;
    },
    overlay(overlay) {
      const { S, pv } = kit();
      const from = S.chain.at(-1);
      const to = aim();
      if (!snap || !to) return;
      overlay.snap = snap;
      overlay.dashed.push(...snap.guides);
      if (!from) return void (box?.typing || box?.hide());
      // while somebody types, the box stays at the pointer and doesn't run after the line's end
      const beside = pv.toScreen(box?.typing ? snap.p : to);
      if (sizes()) return void (box?.typing ? box.show(beside, 0, null) : box?.hide());
      typedBox().show(beside, distance(from, to), (angleOf(turned(sub(to, from), (pv.turn * Math.PI) / 180)) * 180) / Math.PI);
    },
    back() {
      const { S, faceChanged } = kit();
      if (!S.chain.length) return false;
      S.chain = S.chain.slice(0, -1);
      faceChanged();
      return true;
    },
    rest() {
      snap = null;
      box?.hide();
    },
  };
}

/// The keys of tools that draw an open line: Enter or a double click ends it, Backspace takes the last point back, and
/// Escape drops it.
export function lineKeys(kit: () => DrawKit, pen: Pen, finish: () => void, clear: () => void): Pick<DrawExtension, 'dbl' | 'key' | 'escape'> {
  return {
    dbl: () => void (kit().S.chain.length > 1 && finish()),
    key(_, key) {
      if (!kit().S.chain.length) return false;
      if (key === 'enter') finish();
      if (key === 'backspace') pen.back();
      return true;
    },
    escape() {
      if (!kit().S.chain.length) return false;
      clear();
      return true;
    },
  };
}
