/// Looks for walls in what lies under a plan: the lines of a drawing, or a scan that becomes lines first. A scan that
/// was turned in the scanner is to be turned back, and its walls are found as they lie then.

import { findWalls, pictureLines, roomLabels, type FoundPlan, type PageText, type RoomLabel } from '../../engines/tracing';
import { matrix, toPlan, type Placed } from './placed';

export interface PlanRequest {
  lines?: { segs: number[]; texts: PageText[] }; // in plan, mm
  scan?: { pixels: Uint8ClampedArray; placed: Placed; straighten: boolean }; // four bytes a pixel
}

export interface ReadPlan {
  plan: FoundPlan;
  labels: RoomLabel[];
  skew: number; // degrees by which the sheet was found to be turned
  turn: number; // degrees by which the picture is to be turned
}

const THINNEST = 60; // mm of a wall that is drawn as an area

export function findPlan({ lines, scan }: PlanRequest): ReadPlan {
  if (!scan) return { plan: findWalls(lines ?? { segs: [] }), labels: roomLabels(lines?.texts ?? []), skew: 0, turn: 0 };
  const { pixels, placed, straighten } = scan;
  const { w, h, mmPerPx } = placed;
  const grey = new Uint8Array(w * h);
  for (let i = 0; i < grey.length; i++) grey[i] = 0.299 * pixels[i * 4] + 0.587 * pixels[i * 4 + 1] + 0.114 * pixels[i * 4 + 2];
  const { segs, arcs, skew } = pictureLines({ w, h, grey }, { thick: Math.max(7, THINNEST / mmPerPx) });
  const turn = straighten ? -skew.applied : 0;
  const m = matrix({ ...placed, angle: placed.angle + turn });
  const inPlan: number[] = [];
  for (let i = 0; i < segs.length; i += 2) inPlan.push(...toPlan(m, [segs[i], segs[i + 1]]));
  const round = arcs.map(({ c, r, ends: [from, to], sweep }) => ({ c: toPlan(m, c), r: r * mmPerPx, ends: [toPlan(m, from), toPlan(m, to)] as const, sweep }));
  return { plan: findWalls({ segs: inPlan, arcs: round }, { tol: 4 + 1.5 * mmPerPx, square: 0.3 }), labels: [], skew: skew.applied, turn };
}
