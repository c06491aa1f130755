/// Draws an elevation or section of an open model, with its jogs, its cut priorities and the marks of its windows.

import { mul, type Matrix } from '../../ifc/geometry/math';
import type { LoadedModel } from '../../model/types';
import type { Opening, Wall } from '../../walls/wall';
import type { ModelWriter } from '../../write/writer';
import type { ProjectedSettings } from '../records/projected';
import { elevationMarks } from './elevation-marks';
import { joinStrips, stripsOf } from './jog-view';
import { readCutPriorities } from './priority-records';
import { projecting, type ProjectedView, type ViewRequest } from './project-view';
import { eachElement } from './triangles';
import { viewerToFrame, type ViewFrame } from './view-frame';

export interface DrawnModel {
  loaded: LoadedModel;
  w: ModelWriter;
  walls?: readonly Wall[]; // for the marks of windows
  openings?: readonly Opening[];
  skip?: ReadonlySet<number>; // element keys that are left out
  beside?: readonly Beside[];
}

/// Another open model that is seen with it.
export interface Beside {
  loaded: LoadedModel;
  placed?: Matrix; // how it stands in the viewer, when it was moved there
}

export function drawView(model: DrawnModel, frame: ViewFrame, settings?: Partial<ProjectedSettings>): ProjectedView {
  const work = drawing(model, frame, settings);
  for (let step = work.next(); ; step = work.next()) if (step.done) return step.value;
}

/// The same in steps, between which the page can have its turn.
export function* drawing({ loaded, w, walls = [], openings = [], skip, beside = [] }: DrawnModel, frame: ViewFrame, { crop, cutPriority, detail }: Partial<ProjectedSettings> = {}): Generator<void, ProjectedView> {
  const matrix = viewerToFrame(w, frame);
  const all = function* () {
    yield* eachElement(loaded, matrix, { skip });
    for (const other of beside) yield* eachElement(other.loaded, other.placed ? mul(matrix, other.placed) : matrix, { skip });
  };
  const elements = { [Symbol.iterator]: all };
  const marked = openings.filter(({ typeKey }) => typeKey === 'win-tiltturn');
  const request: ViewRequest = {
    dir: frame.dir,
    cut: frame.line ? { o: frame.o } : null,
    far: frame.depth,
    box: crop && { x0: crop[0], y0: crop[1], x1: crop[2], y1: crop[3] },
    priorities: frame.line && readCutPriorities(w, loaded.keyBase),
    cutPriority,
    joints: detail === 'fine',
    marks: marked.length ? marksOf(w, frame, loaded.keyBase, walls, marked) : undefined,
  };
  const strips = frame.line ? stripsOf(frame.line, frame.dir) : [];
  if (strips.length < 2) return yield* projecting(elements, request);
  const views = [];
  for (const { o, strip } of strips) views.push({ view: yield* projecting(elements, { ...request, cut: { o } }), strip });
  return joinStrips(views);
}

/// Windows stand above their own storey; the view measures from the one that it begins at.
function marksOf(w: ModelWriter, { base }: ViewFrame, keyBase: number, walls: readonly Wall[], openings: readonly Opening[]) {
  const heights = new Map<number, number>();
  const raised = openings.map((opening) => {
    if (!heights.has(opening.storey)) heights.set(opening.storey, w.storeyWorld(opening.storey)[14]);
    return { ...opening, sill: opening.sill + heights.get(opening.storey)! - base };
  });
  return elevationMarks(walls.map((wall) => ({ ...wall, key: keyBase + wall.id })), raised);
}
