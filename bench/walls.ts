/// What joining and drawing the walls of a storey costs as it grows, what moving one wall writes, and what it takes to
/// give all walls of another program a type.

import { planLoops } from '../base/loops';
import type { Point } from '../base/plane';
import { randomFrom } from '../base/random';
import { addLevel } from '../bim/model/levels';
import { emptyBuilding } from '../bim/building/sample-building';
import * as IfcEngine from '../bim/ifc/engine';
import { freshOutlines, wallOutlines, type OutlineWall } from '../bim/walls/outlines';
import { regenWalls } from '../bim/walls/regen';
import { addWall, readWalls } from '../bim/walls/wall-model';
import { swapWallType } from '../bim/walls/type-swap';
import { changeWall } from '../bim/walls/wall-ops';
import { ifcText } from '../bim/write/sample-model';
import { ModelWriter } from '../bim/write/writer';

/**
 * Measures walls in three ways, one after another, and returns only ratios between sizes. Drawing
 * works on plain outlines without a model; moving builds models of one and of ten storeys with the
 * page's own writer; retyping writes a file as text and opens it. Moving and drawing share the
 * same generator of shaken rooms. In all three, models are prepared before the clock starts, sizes
 * take turns within each round, and the median counts.
 */
const ROUNDS = 9;
const PER_STOREY = 500;

export default async function walls(): Promise<Record<string, number>> {
  return { ...drawing(), ...(await moving()), ...(await retyping()) };
}

/// Their number grows eight times, all in one storey and with one material, as other programs write it.
async function retyping(): Promise<Record<string, number>> {
  const [few, many] = [500, 4000];
  // Both models are finished before the first round, so opening them doesn't run into the measured
  // swaps.
  const models = await Promise.all([few, many].map(office));
  const times: number[][] = [[], []];
  for (let round = 0; round < 3; round++) {
    models.forEach((open, i) => {
      const { handle, guids } = open;
      const start = performance.now();
      // The type changes from 300 to 100 and back to 300, so no round asks for the type that the
      // walls already have.
      swapWallType(guids, ['generic-300', 'generic-100'][round % 2])(handle);
      times[i].push(performance.now() - start);
    });
  }
  // The ratio of the whole times is divided by the eightfold number of walls: if 4,000 take eight
  // times as long as 500, the result is 1.
  return { 'a type for 4,000 walls against 500, for each wall': (median(times[1]) / median(times[0]) / many) * few };
}

async function office(count: number) {
  const lines: string[] = [];
  // push returns the new length, which is also the id just written. Inner calls in a text finish
  // first, so a line refers only to ids already in the list.
  const line = (text: string) => lines.push(`#${lines.length + 1}=${text};`);
  // The count of lines so far serves as the identifier. It stays unique because each one goes into
  // a line that is then added.
  const guid = () => `'${String(lines.length).padStart(22, '0')}'`;
  const axes = line(`IFCAXIS2PLACEMENT3D(#${line('IFCCARTESIANPOINT((0.,0.,0.))')},$,$)`);
  const context = line(`IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-05,#${axes},$)`);
  const units = line(`IFCUNITASSIGNMENT((#${line('IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.)')}))`);
  const project = line(`IFCPROJECT(${guid()},$,'P',$,$,$,$,(#${context}),#${units})`);
  const place = line(`IFCLOCALPLACEMENT($,#${axes})`);
  const storey = line(`IFCBUILDINGSTOREY(${guid()},$,'S',$,$,#${place},$,$,.ELEMENT.,0.)`);
  line(`IFCRELAGGREGATES(${guid()},$,$,$,#${project},(#${storey}))`);
  const up = line('IFCDIRECTION((0.,0.,1.))');
  const ways = ['1.,0.,0.', '0.,1.,0.'].map((way) => line(`IFCDIRECTION((${way}))`));
  const walls = Array.from({ length: count }, (_, i) => {
    // Two walls make a room, one along x and one along y. Wall 83 belongs to room 41, starts at
    // 4000, 3000 and runs 3,000 along y.
    const [room, way] = [i >> 1, i & 1];
    const length = way ? 3000 : 4000;
    const at = line(`IFCCARTESIANPOINT((${(room % 40) * 4000}.,${Math.floor(room / 40) * 3000}.,0.))`);
    const own = line(`IFCLOCALPLACEMENT(#${place},#${line(`IFCAXIS2PLACEMENT3D(#${at},#${up},#${ways[way]})`)})`);
    // A rectangle profile is centred on its position, so it is shifted by half the length to make
    // the wall begin at its placement.
    const middle = line(`IFCAXIS2PLACEMENT2D(#${line(`IFCCARTESIANPOINT((${length / 2}.,0.))`)},$)`);
    const solid = line(`IFCEXTRUDEDAREASOLID(#${line(`IFCRECTANGLEPROFILEDEF(.AREA.,$,#${middle},${length}.,150.)`)},#${axes},#${up},2800.)`);
    const shape = line(`IFCPRODUCTDEFINITIONSHAPE($,$,(#${line(`IFCSHAPEREPRESENTATION(#${context},'Body','SweptSolid',(#${solid}))`)}))`);
    return `#${line(`IFCWALL(${guid()},$,'W',$,$,#${own},#${shape},$,$)`)}`;
  }).join();
  line(`IFCRELCONTAINEDINSPATIALSTRUCTURE(${guid()},$,$,$,(${walls}),#${storey})`);
  // One association names all walls, so giving them types has to deal with a single long list.
  line(`IFCRELASSOCIATESMATERIAL(${guid()},$,$,$,(${walls}),#${line("IFCMATERIAL('Brick',$,$)")})`);
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(new TextEncoder().encode(`ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\nFILE_NAME('','',(''),(''),'','','');\nFILE_SCHEMA(('IFC4'));\nENDSEC;\nDATA;\n${lines.join('\n')}\nENDSEC;\nEND-ISO-10303-21;\n`));
  // The guids are read back from the opened model, in the form that swapWallType is given.
  return { handle: { W: IfcEngine, api, mid }, guids: readWalls(new ModelWriter(IfcEngine, api, mid)).map(({ guid: id }) => id) };
}

/// Moves the same wall in one storey alone and in one of ten.
async function moving(): Promise<Record<string, number>> {
  const models = [await model(1), await model(10)];
  const times: number[][] = [[], []];
  const written = [0, 0];
  for (let round = 0; round < ROUNDS; round++) {
    models.forEach(({ handle, guid, a, b }, i) => {
      // The shift alternates between 10 and 20 from the place first read, so the wall moves by 10
      // in each round and never drifts away from its neighbours.
      const by = 10 * (1 + (round % 2));
      const start = performance.now();
      const { journal } = changeWall(guid, { a: [a[0] + by, a[1]], b: [b[0] + by, b[1]] })(handle);
      times[i].push(performance.now() - start);
      // Overwritten in each round, so the lines of the last move count: those created and those
      // whose former state was kept.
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
  // One plan serves every storey, so ten storeys hold 5,000 walls and the moved wall has the same
  // surroundings in both models.
  const plan = storey(PER_STOREY);
  for (let i = 0; i < storeys; i++) {
    w.run((run) => {
      const { id } = addLevel(run, { name: `${i}`, elevation: i * 3000 });
      for (const { a, b } of plan) addWall(run, { storey: id, a, b, typeKey: 'generic-200' });
      // Runs once for each storey, after its last wall is in, rather than after every wall.
      regenWalls(run, id);
    });
  }
  const { guid, a, b } = readWalls(w)[PER_STOREY >> 1];
  return { handle: { W: IfcEngine, api, mid }, guid, a, b };
}

/**
 * toSorted leaves the given list as it is. A list of even length would give the upper of its two
 * middle values.
 */
const median = (list: readonly number[]) => list.toSorted((a, b) => a - b)[list.length >> 1];

function drawing(): Record<string, number> {
  const storeys = [1000, 2000, 4000].map(storey);
  // The outlines are joined ahead of time, so the timing of rooms holds only the search for loops.
  const outlines = storeys.map((list) => [...wallOutlines(list).values()]);
  const joining = storeys.map((list) => () => freshOutlines(list)); // the others know what they joined before
  const rooms = outlines.map((list) => () => planLoops(list));
  const times = [...joining, ...rooms].map(() => [] as number[]);
  for (let round = 0; round < ROUNDS; round++) {
    // All six jobs take turns within a round, so a slow spell of the machine falls on small and
    // large alike.
    [...joining, ...rooms].forEach((work, i) => {
      const start = performance.now();
      work();
      times[i].push(performance.now() - start);
    });
  }
  // a to c are joining 1,000, 2,000 and 4,000 walls, d to f the rooms of the same storeys, in the
  // order of the list above.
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
  // A cell gives two walls and every second one a partition, 2.5 on average. For 500 walls that is
  // 200 cells, so 15 columns, rounded up to have enough.
  const columns = Math.ceil(Math.sqrt(count / 2.5));
  const corner = Array.from({ length: (columns + 1) ** 2 }, (_, i): Point => [
    (i % (columns + 1)) * 4000 + random() * 300,
    Math.floor(i / (columns + 1)) * 4000 + random() * 300,
  ]);
  const list: OutlineWall[] = [];
  const add = (a: Point, b: Point, t: number) => list.push({ key: `w${list.length}`, a, b, t });
  for (let i = 0; list.length < count; i++) {
    // Rows have one corner more than cells, so each finished row skips one: with 15 columns, cell
    // 15 starts at corner 16.
    const at = i + Math.floor(i / columns);
    const [p, q, r] = [corner[at], corner[at + 1], corner[at + columns + 1]];
    add(p, q, i % 3 ? 200 : 300);
    add(p, r, 200);
    // The partition starts 2 m along the wall from p to q, at the mean height of its ends, and so
    // about on its axis. It ends free inside the room.
    if (i % 2) add([p[0] + 2000, (p[1] + q[1]) / 2], [p[0] + 2000, p[1] + 1800], 100);
  }
  // The last cell can add up to three walls and overshoot by two; the cut restores the exact
  // count.
  return list.slice(0, count);
}
