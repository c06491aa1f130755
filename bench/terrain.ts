/// The ground of a large site: a million surveyed points against the bare triangulator, the cut and fill of a brush stroke
/// on it against the same on a hundredth of the points, and whole strokes in a model, file and all.

import Delaunator from 'delaunator';
import { emptyBuilding } from '../bim/building/sample-building';
import * as IfcEngine from '../bim/ifc/engine';
import { groundSurface, placeTerrain, readTerrain, shapeTerrain } from '../bim/site/terrain/terrain';
import { ifcText } from '../bim/write/sample-model';
import { ModelWriter } from '../bim/write/writer';
import { brushed, buildSurface, cutFill, refined, type Surface } from '../engines/terrain';
import { timed } from './tools/timed';

export default async function terrainSpeeds(): Promise<Record<string, number>> {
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
    ...(await strokes()),
  };
}

async function model() {
  const api = new IfcEngine.IfcAPI();
  await api.Init();
  const mid = api.OpenModel(new TextEncoder().encode(ifcText(emptyBuilding(), 'IFC4')));
  const handle = { W: IfcEngine, api, mid };
  return { handle, w: () => new ModelWriter(IfcEngine, api, mid) };
}

/// Raises spots beside each other with the brush, on much and on little ground.
async function strokes(): Promise<Record<string, number>> {
  const times = [];
  const written = [];
  for (const side of [500, 100]) {
    const { handle, w } = await model();
    placeTerrain({ points: survey(side) })(handle);
    let best = Infinity;
    for (let i = 0; i < 12; i++) {
      const start = performance.now();
      const terrain = readTerrain(w())!;
      const dabs: [number, number][] = [[30_000 + 1000 * i, 40_000]];
      const surface = refined(groundSurface(terrain), dabs, 3000, 600);
      const heights = brushed(surface, { mode: 'raise', dabs, r: 3000, amount: 300, z: 0, z2: 0 }, () => false);
      const { journal } = shapeTerrain(terrain.guid, { surface, edits: [...heights].map(([at, z]) => ({ i: at, z })) })(handle);
      best = Math.min(best, performance.now() - start);
      if (i === 11) written.push(journal.created.reduce((sum, id) => sum + JSON.stringify(w().file.params(id)).length, 0));
    }
    times.push(best);
  }
  return {
    'a brush stroke on 250,000 points in a model, ms': times[0],
    'the same against one on 10,000 points': times[0] / times[1],
    'what it writes into the file, against one on 10,000 points': written[0] / written[1],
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
