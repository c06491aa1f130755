/// The ground of a large site: a million surveyed points against the bare triangulator, and the cut and
/// fill of a brush stroke on it against the same on a hundredth of the points.

import Delaunator from 'delaunator';
import { buildSurface, cutFill, type Surface } from '../engines/terrain';
import { timed } from './tools/timed';

export default function terrainSpeeds(): Record<string, number> {
  const [many, few] = [survey(1000), survey(100)];
  const plan = Float64Array.from({ length: (many.length / 3) * 2 }, (_, i) => many[3 * (i >> 1) + (i & 1)]);
  const bare = timed(() => new Delaunator(plan), 3);
  const built = timed(() => buildSurface(many), 3);
  const [large, small] = [many, few].map((points) => {
    const before = buildSurface(points);
    before.elevationAt(50_000, 50_000); // what is found once for a surface
    const after = stroke(before);
    return timed(() => cutFill(before, after), 3);
  });
  return {
    'a million surveyed points against the bare triangulator': built / bare,
    'cut and fill of a stroke on a million points, ms': large,
    'the same against one on ten thousand points': large / small,
  };
}

/// Points a metre apart, each a little beside its place, on rolling ground.
function survey(side: number): number[] {
  let seed = 7;
  const random = () => (seed = (seed * 16807) % 2147483647) / 2147483647;
  return Array.from({ length: side * side }, (_, i) => {
    const [x, y] = [((i % side) + 0.8 * random()) * 1000, (Math.floor(i / side) + 0.8 * random()) * 1000];
    return [x, y, 2000 * Math.sin(x / 30_000) * Math.cos(y / 40_000)];
  }).flat();
}

function stroke(surface: Surface): Surface {
  const Z = surface.Z.slice();
  for (let v = 0; v < Z.length; v++) {
    const [x, y] = surface.corner(v);
    const away = Math.hypot(x - 50_000, y - 50_000);
    if (away < 5000) Z[v] += 500 * (1 - away / 5000);
  }
  return surface.raised(Z);
}
