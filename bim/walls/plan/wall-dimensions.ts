/// The length of every wall, written beside it.

import { lengthOn, type MeasureLine } from '../square';
import type { Wall } from '../wall';
import { wallGeom } from '../wall-geometry';
import type { DisplayUnit } from '../../core/units';
import { dimFmt } from '../dimension-text';
import type { SceneDimension } from '../../plan/scene/scene';

const OFF = 22; // px

export function wallDimensions(walls: readonly Wall[], from: MeasureLine, units: DisplayUnit): SceneDimension[] {
  return walls.map((wall) => {
    const mm = wall.bulge ? wall.len : lengthOn(walls, wall, from);
    const g = wallGeom(wall);
    // Half the difference goes to each end: a 4000 mm wall measured as 4200 gets 100, so its line
    // runs from -100 to 4100. A shorter measure gives a negative value and draws both ends
    // inwards. A curved wall measures its own length, which leaves 0.
    const spare = (mm - wall.len) / 2;
    // outside, where the rooms' names are not
    const side = wall.extSide === 'left' ? 1 : -1;
    const at = (s: number) => g.at(s, (side * wall.t) / 2);
    return { key: `length:${wall.guid}`, a: at(-spare), b: at(wall.len + spare), text: dimFmt(mm, {}, units), wall: wall.guid, overall: true, offPx: side * OFF, from };
  });
}
