/// From a netlist to a placed and routed board.

import type { Box, Point } from '../geometry/plane';
import { boxCorners } from '../geometry/plane';
import { Board, type Footprint } from '../board/board';
import { footprint } from '../board/footprints';
import { msg } from '../messages';
import { splitPin, type Netlist } from '../netlist/netlist';
import { problem, type Problem } from '../problem';
import { place } from './place';
import { route } from './route';

export interface BuildOptions {
  width?: number; // mm; 0 leaves the size to the builder
  height?: number;
  copper?: number;
  seed?: number;
}

export interface BuildReport {
  placed: number;
  nets: number;
  routed: number;
  failed: string[];
  problems: Problem[];
}

const ROOM = [2.2, 2.9, 3.8, 5]; // board area over the area that parts take, tried in this order
const GAP = 1; // mm between courtyards, for tracks

/// A size that is left open grows until all nets find their way.
export function buildBoard(netlist: Netlist, { width = 0, height = 0, copper = 2, seed = 1 }: BuildOptions = {}): { board: Board; report: BuildReport } {
  const { parts, problems } = partsOf(netlist);
  const open = !(width > 0 && height > 0);
  let best: { board: Board; report: BuildReport } | null = null;
  for (const room of open ? ROOM : [1]) {
    const [w, h] = sizeFor(parts.map(({ made }) => made.courtyard), room, width, height);
    const board = new Board({ name: netlist.name, outline: boxCorners([0, 0, w, h]), copper });
    for (const { part, made, padNets } of parts) {
      board.addPart(part.ref, made, { x: w / 2, y: h / 2, value: part.value, part: part.part, padNets, ...(part.kind && { kind: part.kind }) });
    }
    const placement = place(board, { seed });
    const routing = route(board);
    const wired = netlist.nets.filter(({ name }) => board.nets.has(name));
    const report: BuildReport = {
      placed: board.parts.length,
      nets: wired.length,
      routed: wired.length - routing.failed.length,
      failed: routing.failed,
      problems: [...problems, ...placement.problems, ...routing.problems],
    };
    // where more room brings little, still more of it won't help either, and routing takes long
    const little = !!best && report.failed.length > 0.75 * best.report.failed.length;
    if (!best || report.problems.length < best.report.problems.length) best = { board, report };
    if (little || report.problems.length === problems.length) break;
  }
  return best!;
}

interface Placed {
  part: Netlist['parts'][number];
  made: Footprint;
  padNets: Record<string, string>;
}

/// The parts with their land patterns. One without can't be made and is left out, which is an error.
function partsOf({ parts, nets }: Netlist): { parts: Placed[]; problems: Problem[] } {
  const problems: Problem[] = [];
  const byRef = new Map<string, Placed>();
  for (const part of parts) {
    const made = footprint(part.footprint);
    if (made) byRef.set(part.ref, { part, made, padNets: {} });
    else problems.push(problem('build.footprint', msg('vadizavir.m.build.footprint', { ref: part.ref, name: part.footprint }), { ref: part.ref, key: part.footprint }));
  }
  for (const { name, pins } of nets) {
    for (const pin of pins) {
      const { ref, pad } = splitPin(pin);
      const placed = byRef.get(ref);
      if (placed?.made.pads.some(({ num }) => num === pad)) placed.padNets[pad] = name;
      else if (placed) problems.push(problem('build.pad', msg('vadizavir.m.build.pad', { ref, pad, name: placed.made.name }), { ref, key: pin, net: name }));
    }
  }
  return { parts: [...byRef.values()], problems };
}

/// Whole millimetres, four by three unless one side is given, and never too narrow for the longest part.
function sizeFor(courtyards: readonly Box[], room: number, width: number, height: number): Point {
  if (width > 0 && height > 0) return [width, height];
  const sides = courtyards.map(([x0, y0, x1, y1]): Point => [x1 - x0 + GAP, y1 - y0 + GAP]);
  const area = room * sides.reduce((sum, [w, h]) => sum + w * h, 0);
  const longest = 1.2 * Math.max(8, ...sides.flat());
  const w = width > 0 ? width : Math.max(longest, height > 0 ? area / height : Math.sqrt((area * 4) / 3));
  const h = height > 0 ? height : Math.max(longest, area / w);
  return [width > 0 ? width : Math.ceil(w), height > 0 ? height : Math.ceil(h)];
}
