/// What the tools for notes and dimensions share: the place under the pointer with the element that it is on, and the
/// preview of what a click would make.

import { along, cross, dot, sub, unit, type Point } from '../../../base/plane';
import type { DrawKit, OverlayRecord } from '../../plan/draw/kit';
import type { SnapKind } from '../../plan/snap/snap';
import type { NotesHere } from './context-ui';
import { annoItems, pickLines } from './layout';
import { dimensionFootprint, piecesOf, type AnnoRef, type AnnoSpec } from './plan-annos';
import type { PlanContext } from './plan-context';
import { pickRef } from './references';

export interface Held {
  ref: AnnoRef;
  p: Point;
  kind: SnapKind;
  guides: number[][];
}

const REACH = 10; // px

export function holdAt(kit: DrawKit, context: PlanContext, p: Point, event: Pick<MouseEvent, 'shiftKey'>, pick = pickRef): Held {
  const snap = kit.snapAt(p, event);
  const free = snap.kind === 'free';
  const { ref, p: at } = pick(p, free ? null : snap.p, kit.pv.pxToMm(REACH), context);
  if (ref.k !== 'p') return { ref, p: at, kind: (ref.k === 'w' && Number(ref.station) > 0 && Number(ref.station) < 1) || ref.k === 'g' ? 'on' : 'end', guides: [] };
  const { round } = kit;
  const own: Point = free ? [Math.round(p[0] / round) * round, Math.round(p[1] / round) * round] : snap.p;
  return { ref: { k: 'p', p: own }, p: own, kind: snap.kind, guides: snap.guides };
}

export function showHeld(overlay: OverlayRecord, { p, kind, guides }: Held): void {
  overlay.snap = { p, kind };
  overlay.dashed.push(...guides);
}

export function showAnno(overlay: OverlayRecord, anno: AnnoSpec, notes: NotesHere): void {
  const look = notes.look();
  const items = annoItems(anno, notes.context(), look);
  overlay.dims.push(...items.dims);
  overlay.lines.push(...items.thin, pickLines({ ...items, dims: [], thin: [], texts: [] }, look.turn));
  for (const { at, lines } of items.texts) if (anno.kind === 'angle') overlay.hud = { p: at, text: lines.join(' ') };
}

const ROW = 9; // px from which a dimension joins a row

/// Where a dimension's line is put down: in line with another one that runs the same way, where one is near.
export function inLine({ pv }: DrawKit, spec: AnnoSpec, at: Point, context: PlanContext): Point {
  const [first] = piecesOf({ ...spec, offset: 0, overall: false }, context);
  const own = first && dimensionFootprint(first);
  const u = own && unit(sub(own.b, own.a));
  if (!u) return at;
  const n: Point = [-u[1], u[0]];
  let [best, nearest] = [0, pv.pxToMm(ROW)];
  for (const { a, b, anno } of pv.scene.dims) {
    const d = anno ? unit(sub(b, a)) : null;
    const away = d && Math.abs(cross(d, u)) < 1e-3 ? dot(sub(a, at), n) : Infinity;
    if (Math.abs(away) < nearest) [best, nearest] = [away, Math.abs(away)];
  }
  return along(at, n, best);
}
