/// What joining and drawing the walls of a storey costs as it grows, and what moving one wall writes.

import { planLoops } from '../base/loops';
import type { Point } from '../base/plane';
import { randomFrom } from '../base/random';
import { addLevel } from '../bim/model/levels';
import { emptyBuilding } from '../bim/building/sample-building';
import * as IfcEngine from '../bim/ifc/engine';
import { freshOutlines, wallOutlines, type OutlineWall } from '../bim/walls/outlines';
import { regenWalls } from '../bim/walls/regen';
import { addWall, readWalls } from '../bim/walls/wall-model';
import { changeWall } from '../bim/walls/wall-ops';
import { ifcText } from '../bim/write/sample-model';
import { ModelWriter } from '../bim/write/writer';

const ROUNDS = 9;
const PER_STOREY = 500;

export default async function walls(): Promise<Record<string, number>> {
  return { ...drawing(), ...(await moving()) };
}

/// Moves the same wall in one storey alone and in one of ten.
async function moving(): Promise<Record<string, number>> {
  const models = [await model(1), await model(10)];
  const times: number[][] = [[], []];
  const written = [0, 0];
  for (let round = 0; round < ROUNDS; round++) {
    models.forEach(({ handle, guid, a, b }, i) => {
      const by = 10 * (1 + (round % 2));
      const start = performance.now();
      const { journal } = changeWall(guid, { a: [a[0] + by, a[1]], b: [b[0] + by, b[1]] })(handle);
      times[i].push(performance.now() - start);
      written[i] = journal.created.length + journal.before.size;
    });
  }
  const [small, large] = times.map(median);
  return {
    'lines written by moving a wall, of 5,000 against 500': written[1] / written[0],
    'time of moving a wall, of 5,000 against 500': large / small,
  };
}

async function model(storeys: number) {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(new TextEncoder().encode(ifcText(emptyBuilding(), 'IFC4')));
  const w = new ModelWriter(IfcEngine, api, mid);
  const plan = storey(PER_STOREY);
  for (let i = 0; i < storeys; i++) {
    w.run((run) => {
      const { id } = addLevel(run, { name: `${i}`, elevation: i * 3000 });
      for (const { a, b } of plan) addWall(run, { storey: id, a, b, typeKey: 'generic-200' });
      regenWalls(run, id);
    });
  }
  const { guid, a, b } = readWalls(w)[PER_STOREY >> 1];
  return { handle: { W: IfcEngine, api, mid }, guid, a, b };
}

const median = (list: readonly number[]) => list.toSorted((a, b) => a - b)[list.length >> 1];

function drawing(): Record<string, number> {
  const storeys = [1000, 2000, 4000].map(storey);
  const outlines = storeys.map((list) => [...wallOutlines(list).values()]);
  const joining = storeys.map((list) => () => freshOutlines(list)); // the others know what they joined before
  const rooms = outlines.map((list) => () => planLoops(list));
  const times = [...joining, ...rooms].map(() => [] as number[]);
  for (let round = 0; round < ROUNDS; round++) {
    [...joining, ...rooms].forEach((work, i) => {
      const start = performance.now();
      work();
      times[i].push(performance.now() - start);
    });
  }
  const [a, b, c, d, e, f] = times.map(median);
  return {
    'joining 2,000 walls against 1,000': b / a,
    'joining 4,000 walls against 2,000': c / b,
    'rooms of 2,000 walls against 1,000': e / d,
    'rooms of 4,000 walls against 2,000': f / e,
  };
}

/// A storey of rooms about 4 m wide, shaken so that few angles are right, with partitions that end on walls.
function storey(count: number): OutlineWall[] {
  const random = randomFrom(count);
  const columns = Math.ceil(Math.sqrt(count / 2.5));
  const corner = Array.from({ length: (columns + 1) ** 2 }, (_, i): Point => [
    (i % (columns + 1)) * 4000 + random() * 300,
    Math.floor(i / (columns + 1)) * 4000 + random() * 300,
  ]);
  const list: OutlineWall[] = [];
  const add = (a: Point, b: Point, t: number) => list.push({ key: `w${list.length}`, a, b, t });
  for (let i = 0; list.length < count; i++) {
    const at = i + Math.floor(i / columns);
    const [p, q, r] = [corner[at], corner[at + 1], corner[at + columns + 1]];
    add(p, q, i % 3 ? 200 : 300);
    add(p, r, 200);
    if (i % 2) add([p[0] + 2000, (p[1] + q[1]) / 2], [p[0] + 2000, p[1] + 1800], 100);
  }
  return list.slice(0, count);
}
