/// How an elevation or section stands in the model: which way it looks, where it cuts, and what height its y = 0 is. Its
/// x is measured from the plan's origin along the right-hand direction, so that plan points and view points are easily
/// told from one another.

import { left, sub, unit, type Point } from '../../../base/plane';
import type { Level } from '../../model/levels';
import { invert, mul, scaling, type Matrix } from '../../ifc/geometry/math';
import { viewerToPlan } from '../../plan/cut/plane-cut';
import type { ModelWriter } from '../../write/writer';
import { isSide, splitKey, type Side } from '../keys';
import { pointsOf } from './jogs';
import type { SectionLineRecord } from '../sections/section-lines';
import { rightOf } from './project-view';

/// The way each side's elevation looks, in plan: the north side is seen looking south.
export const elevationDirs: Readonly<Record<Side, Point>> = { north: [0, -1], east: [-1, 0], south: [0, 1], west: [1, 0] };

export interface ViewFrame {
  kind: 'elevation' | 'section'; // "section" for every section line, markers too
  key: string;
  dir: Point;
  right: Point;
  o: Point; // plan points from here on along `dir` are seen
  base: number; // elevation that y = 0 stands for, mm
  storey: number | null; // the level that gives it
  depth: number; // how far a section sees; 0 for all
  line: SectionLineRecord | null;
}

export function viewFrameOf(key: string, { levels, sections }: { levels: readonly Level[]; sections: readonly SectionLineRecord[] }): ViewFrame | null {
  const { kind, ref } = splitKey(key) ?? { kind: '', ref: '' };
  if (kind === 'elevation' && isSide(ref)) {
    const ground = levels.find(({ elevation }) => Math.abs(elevation) < 1) ?? [...levels].sort((a, b) => Math.abs(a.elevation) - Math.abs(b.elevation))[0];
    const dir = elevationDirs[ref];
    return { kind, key, dir, right: rightOf(dir), o: [0, 0], base: ground?.elevation ?? 0, storey: ground?.id ?? null, depth: 0, line: null };
  }
  const line = kind === 'section' ? sections.find(({ guid }) => guid === ref) : undefined;
  const dir = line && sectionDir(line);
  if (!line || !dir) return null;
  const level = levels.find(({ id }) => id === line.storey);
  return { kind: 'section', key, dir, right: rightOf(dir), o: line.a, base: level?.elevation ?? 0, storey: level?.id ?? null, depth: line.depth, line };
}

/// The way a section looks: square to its first piece.
export function sectionDir(line: Pick<SectionLineRecord, 'a' | 'b' | 'points' | 'look'>): Point | null {
  const [a, b] = pointsOf(line);
  const u = unit(sub(b, a));
  if (!u) return null;
  const [x, y] = left(u);
  return line.look === 'right' ? [-x, -y] : [x, y];
}

const Z_UP_TO_Y_UP: Matrix = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];

/// Takes the viewer's metres into the plan of a frame's storey, in millimetres, with heights above it.
export function viewerToFrame(w: ModelWriter, { storey }: Pick<ViewFrame, 'storey'>): number[] {
  const toViewer = mul(w.api.GetCoordinationMatrix(w.mid), mul(Z_UP_TO_Y_UP, scaling(w.unitMm / 1000)));
  const fromViewer = mul(scaling(w.unitMm), invert(toViewer) ?? scaling(1));
  return viewerToPlan(fromViewer, storey === null ? scaling(1) : w.storeyWorld(storey));
}
