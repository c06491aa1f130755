/// The view of a section line with jogs: one projection for each of its pieces, cut to the piece's width and put side
/// by side. What goes on across a jog is joined up.

import { overlay } from '../../../base/overlay';
import { dot, polygonArea, type Box, type Point } from '../../../base/plane';
import type { SectionLine } from '../sections/section-lines';
import { piecesOf } from './jogs';
import { mergeCollinear } from './merge-lines';
import { boundsOf, rightOf, type CutFace, type ProjectedView } from './project-view';
import { clipPoly, clipSeg } from './triangles';

const JOIN = 0.5; // mm

/// `project` makes the view at a cut point. Null when the line has no jogs or a piece can't be drawn.
export function jogView(line: SectionLine, project: (cut: { o: Point }) => ProjectedView | null, dir: Point): ProjectedView | null {
  const strips = stripsOf(line, dir);
  if (strips.length < 2) return null;
  const views = strips.map(({ o, strip }) => ({ view: project({ o }), strip }));
  return views.every((each): each is { view: ProjectedView; strip: Box } => each.view !== null) ? joinStrips(views) : null;
}

/// The cut point and the width of each piece, from the left. The outer ones go on beyond the line's ends, as a straight
/// line's view does.
export function stripsOf(line: SectionLine, dir: Point): { o: Point; strip: Box }[] {
  const right = rightOf(dir);
  return piecesOf(line)
    .map(({ a, b }) => ({ o: a, x0: Math.min(dot(a, right), dot(b, right)), x1: Math.max(dot(a, right), dot(b, right)) }))
    .sort((p, q) => p.x0 - q.x0)
    .map(({ o, x0, x1 }, i, all) => ({ o, strip: { x0: i ? x0 : -Infinity, x1: i + 1 < all.length ? x1 : Infinity, y0: -Infinity, y1: Infinity } }));
}

/// Puts views side by side, each cut to its strip.
export function joinStrips(views: readonly { view: ProjectedView; strip: Box }[]): ProjectedView {
  const lines = mergeCollinear(views.flatMap(({ view, strip }) => view.lines.map((seg) => clipSeg(seg, strip)).filter((seg) => seg !== null)));
  const cuts = new Map<number, CutFace>();
  for (const { view, strip } of views) {
    for (const face of view.cuts) {
      const loops = face.loops.map((loop) => clipPoly(loop, strip)).filter((loop) => Math.abs(polygonArea(loop)) > 1);
      const before = cuts.get(face.key);
      if (loops.length) cuts.set(face.key, before ? { ...before, loops: joined([...before.loops, ...loops]) } : { ...face, loops });
    }
  }
  const faces = [...cuts.values()];
  const seen = views.flatMap(({ view, strip }) => view.seen.map((part) => ({ ...part, from: strip.x0, to: strip.x1 })));
  return { lines, cuts: faces, bounds: boundsOf(lines, faces), n: lines.length, seen };
}

/// Faces that touch as one, with their holes kept open.
function joined(loops: readonly Point[][]): Point[][] {
  const solid = loops.filter((loop) => polygonArea(loop) > 0);
  const holes = loops.filter((loop) => polygonArea(loop) < 0);
  return overlay({ layers: [solid, holes], snap: JOIN }, (first, second) => (first && !second ? 1 : 0))
    .filter(({ kind }) => kind === 1)
    .flatMap(({ poly, holes: inner }) => [poly, ...inner]);
}
