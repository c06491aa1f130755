/// Words in the plan that belong to no room: they show and can be picked within a small square.

import type { Point } from '../../../base/plane';
import type { SceneRoom } from '../scene/scene';

const HALF = 600; // mm

export const labelAt = (at: Point): Pick<SceneRoom, 'at' | 'poly'> => ({
  at,
  poly: [[at[0] - HALF, at[1] - HALF], [at[0] + HALF, at[1] - HALF], [at[0] + HALF, at[1] + HALF], [at[0] - HALF, at[1] + HALF]],
});
