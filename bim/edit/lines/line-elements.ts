/// Elements drawn along a line, read and changed alike: the tools that align, offset, trim, extend and divide work
/// on all of them. Each kind brings its own reader and writer.

import { distance, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { afterWallMove } from '../../walls/openings/keep-place';
import { settleFor } from '../../walls/settle';
import { updateWall } from '../../walls/wall-edit';
import { readWalls } from '../../walls/wall-model';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { readLevels } from '../../model/levels';
import { pinGuard } from '../../model/pins';
import { changeBound, readBounds } from '../../walls/loops/bounds';
import { syncAreas, syncDerived } from '../../spaces/derive';
import { readBeams, syncBeamCuts, topOf, writeBeam } from '../../structure/beams';
import { changeGridAxisIn, readGrids, toPlan } from '../../model/grids';
import { sectionSize } from '../../structure/sections';
import { changeRailingIn, readRailings } from '../../stairs/railings/railings';
import type { Lined, PathPoint } from './line-geometry';
import { curtainLines, refLines } from './upright-lines';

export interface LineElement extends Lined {
  id: number;
  guid: string; // of a grid line: its grid's, with the line's name in `tag`
  kind: string;
  level: number;
  pts: PathPoint[];
  bulge?: number; // of a curved one
  parts: number[]; // elements that select it too
  edgeOnly?: boolean; // the edge of something else
  tag?: string;
  drawn?: boolean;
}

export interface LineKind {
  kind: string;
  drawn?: boolean; // on a view only, not in the building
  read: (w: ModelWriter, level: number) => Omit<LineElement, 'kind' | 'level'>[];
  isShown?: (el: LineElement) => boolean; // in the plan at hand; all are without it
  /// Writes the new lines of its elements inside a run, with all that follows them.
  set: (w: ModelWriter, changes: readonly LineChange[]) => void;
}

export interface LineChange {
  el: LineElement;
  pts: readonly PathPoint[];
}

const ends = (pts: readonly PathPoint[]): [Point, Point] => {
  const [a, b] = [pts[0], pts[pts.length - 1]];
  if (!a || !b || !(distance([a[0], a[1]], [b[0], b[1]]) >= 1)) refuse('spaces.err.short');
  return [[a[0], a[1]], [b[0], b[1]]];
};

const walls: LineKind = {
  kind: 'wall',
  read: (w, level) => readWalls(w, level).map(({ id, guid, a, b, t, bulge }) => ({ id, guid, pts: [a, b], t, parts: [], ...(bulge ? { bulge } : {}) })),
  set: (w, changes) => {
    for (const level of new Set(changes.map(({ el }) => el.level))) {
      const before = readWalls(w, level);
      const changed = changes.filter(({ el }) => el.level === level).flatMap(({ el, pts }) => {
        const [a, b] = ends(pts);
        return updateWall(w, el.guid, { a, b }, { carryJoined: false }).guids;
      });
      afterWallMove(w, before, null, changed);
      settleFor(w, [level], changed);
    }
  },
};

const beams: LineKind = {
  kind: 'beam',
  read: (w, level) =>
    readBeams(w, level).map((beam) => ({
      id: beam.id,
      guid: beam.guid,
      pts: [beam.a, beam.b],
      t: sectionSize(w, beam).width,
      parts: [],
      ...(beam.bulge ? { bulge: beam.bulge } : {}),
    })),
  set: (w, changes) => {
    const levels = readLevels(w);
    for (const { el, pts } of changes) {
      const beam = readBeams(w, el.level, levels).find(({ guid }) => guid === el.guid) ?? refuse('model.err.gone');
      const [a, b] = ends(pts);
      writeBeam(w, { ...beam, a, b, top: topOf(levels, beam) });
    }
    syncBeamCuts(w);
  },
};

const separators: LineKind = {
  kind: 'separator',
  read: (w, level) => readBounds(w, level).map(({ id, guid, a, b, wall }) => ({ id, guid, pts: [a, b], t: 0, parts: [], edgeOnly: !!wall && wall !== '-' })),
  set: (w, changes) => {
    const storeys = new Map<number, boolean>(); // whether rooms changed
    for (const { el, pts } of changes) {
      const [a, b] = ends(pts);
      const old = changeBound(w, el.guid, { a, b });
      if (old.storey !== null) storeys.set(old.storey, storeys.get(old.storey) || old.kind === 'room');
    }
    for (const [storey, rooms] of storeys) (rooms ? syncDerived : syncAreas)(w, storey);
  },
};

const gridLines: LineKind = {
  kind: 'grid',
  read: (w, level) =>
    toPlan(w, level, readGrids(w).filter(({ own }) => own)).flatMap((grid) =>
      grid.axes.map(({ id, tag, a, b }) => ({ id, guid: w.guidOf(grid.id) ?? '', tag, pts: [a, b], t: 0, parts: [grid.id] })),
    ),
  set: (w, changes) => {
    for (const { el, pts } of changes) {
      const [a, b] = ends(pts);
      changeGridAxisIn(w, el.tag ?? '', { a, b, storey: w.guidOf(el.level) ?? undefined });
    }
  },
};

const railings: LineKind = {
  kind: 'railing',
  read: (w, level) => readRailings(w, level).map(({ id, guid, points }) => ({ id, guid, pts: points, t: 0, parts: [] })),
  set: (w, changes) => {
    for (const { el, pts } of changes) changeRailingIn(w, el.guid, { points: pts.map(([x, y]): Point => [x, y]) });
  },
};

/// The kinds there are. Pipes and others put theirs here.
export const lineKinds: LineKind[] = [walls, beams, separators, gridLines, railings, curtainLines, refLines];

export const readLineElements = (w: ModelWriter, level: number): LineElement[] =>
  lineKinds.flatMap(({ kind, drawn, read }) => read(w, level).map((element) => ({ ...element, kind, level, ...(drawn && { drawn }) })));

export const isShown = (el: LineElement): boolean => lineKinds.find(({ kind }) => kind === el.kind)?.isShown?.(el) ?? true;

/// An element that was read before a step, as the step finds it: what is drawn again on redo has other line numbers.
export function elementNow(w: ModelWriter, el: LineElement): LineElement {
  const id = el.kind === 'grid' ? null : w.productByGuid(el.guid);
  return id === null ? el : { ...el, id, level: w.storeyOfId(id) ?? el.level };
}

/// Gives elements new lines, as one undo step.
export const setLines = (given: readonly LineChange[]) =>
  op((w) => {
    const changes = given.map(({ el, pts }) => ({ el: elementNow(w, el), pts }));
    for (const { el } of changes) pinGuard(w, el.id);
    for (const { kind, set } of lineKinds) {
      const own = changes.filter(({ el }) => el.kind === kind);
      if (own.length) set(w, own);
    }
    const ids = changes.map(({ el }) => w.byGuid(el.guid) ?? el.id);
    return { id: ids[0] ?? null, ids };
  });

/// Moves elements by plan vectors, as one undo step.
export const moveLines = (moves: readonly { el: LineElement; dx: number; dy: number }[]) =>
  setLines(moves.map(({ el, dx, dy }) => ({ el, pts: el.pts.map((p) => [p[0] + dx, p[1] + dy, ...p.slice(2)] as PathPoint) })));
