/// The building seen from above one of its corners, as a line drawing: what an elevation is of a model that was turned
/// and tipped first. Lengths along its three axes stay in proportion, and no line runs to a vanishing point.

import { mul, type Matrix } from '../../ifc/geometry/math';
import type { LoadedModel } from '../../model/types';
import { projecting, type ProjectedView } from '../../views/drawings/project-view';
import { eachElement } from '../../views/drawings/triangles';
import { viewerToFrame } from '../../views/drawings/view-frame';
import type { ModelWriter } from '../../write/writer';

export const CORNERS = ['southeast', 'southwest', 'northwest', 'northeast'] as const;
export type Corner = (typeof CORNERS)[number];
export const isCorner = (ref: string): ref is Corner => CORNERS.some((corner) => corner === ref);

const ASIDE = 33; // degrees from the long sides, so that they show more than the ends
const DOWN = 24; // degrees below the horizon

/// The matrix that turns a plan with its heights so that the view is one to the north.
export function turnedFor(corner: Corner): Matrix {
  const away = { southeast: -ASIDE, southwest: ASIDE, northwest: 180 - ASIDE, northeast: 180 + ASIDE }[corner];
  const [turn, tip] = [(away * Math.PI) / 180, (DOWN * Math.PI) / 180];
  const [hx, hy] = [Math.sin(turn), Math.cos(turn)]; // the way it looks, in plan
  const [c, s] = [Math.cos(tip), Math.sin(tip)];
  return [hy, hx * c, hx * s, 0, -hx, hy * c, hy * s, 0, 0, -s, c, 0, 0, 0, 0, 1];
}

export function axonometry(loaded: LoadedModel, w: ModelWriter, corner: Corner, skip?: ReadonlySet<number>): Generator<void, ProjectedView> {
  const matrix = mul(turnedFor(corner), viewerToFrame(w, { storey: null }));
  return projecting({ [Symbol.iterator]: () => eachElement(loaded, matrix, { skip }) }, { dir: [0, 1] });
}
