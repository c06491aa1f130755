/// An L-shaped house with a dormer, gutters, a stair, a railing, timber framing and devices under edits in a random order:
/// nothing outlives what it belongs to, every body stays closed, and undo leads back to the first line.

import { beforeAll, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { randomFrom } from '../../base/random';
import { Refusal } from '../../base/refusal';
import { changeLevel } from '../building/level-changes';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { xformElements } from '../edit/transform/transform-ops';
import '../electrical/device-motions';
import { changeDevice, placeDevices, readDevices, removeDevices } from '../electrical/devices';
import { placeFloor } from '../floors/place-floor';
import { readLoopFloors } from '../floors/loop-floors';
import { frameHosts, readFraming } from '../framing/framings';
import { setBooleanKernel } from '../ifc/geometry/booleans';
import { loadBooleanKernel } from '../../base/boolean-kernel';
import type { Mesh } from '../ifc/geometry/mesh';
import { Geometry } from '../ifc/geometry/products';
import { shift } from '../model/moving/motions';
import { changeDormer, placeDormer, readDormers, removeDormers } from '../roofs/dormers';
import { changeGutters, readGutterElements } from '../roofs/gutter-elements';
import { formatEdges, parseEdges } from '../roofs/roof-edges';
import { changeRoofs, placedRoof, placeRoof, readRoofs } from '../roofs/roofs';
import { changeRailing, placeRailing, readRailings } from '../stairs/railings/railings';
import { changeStair, placeStair, readStairs, removeStairs, STAIR_CUT } from '../stairs/stairs';
import { placeFoundation } from '../structure/foundations';
import { loopReader } from '../walls/loops/storey-loops';
import { placeOpening, removeOpenings } from '../walls/openings/opening-ops';
import { readOpenings } from '../walls/openings/opening-records';
import { squareMove } from '../walls/square';
import { readWalls } from '../walls/wall-model';
import { changeWallsBy, drawWalls, removeWalls } from '../walls/wall-ops';
import { guid, savedText } from '../write/sample-model';
import { unsoundLines } from '../write/sound-lines';
import type { ModelWriter } from '../write/writer';

/**
 * Refused acts count as steps too.
 */
const STEPS = 25;
/**
 * An L of 11 by 6 m with a wing of 6 by 4 m, running anticlockwise. Its inner corner is at (6000,
 * 6000).
 */
const CORNERS: Point[] = [[0, 0], [11_000, 0], [11_000, 6000], [6000, 6000], [6000, 10_000], [0, 10_000]];

// The kernel loads asynchronously and has to be set before geometry is cut, so this is done once
// ahead of both runs.
beforeAll(async () => setBooleanKernel(await loadBooleanKernel()));

/**
 * The order matters: floors, roof and openings need the walls, the dormer and gutters need the
 * roof, and framing comes last because it takes its hosts from what is there by then.
 */
function build({ editor, w, levels }: SampleBuilding): void {
  const run: typeof editor.modelChange = (operation) => editor.modelChange(operation);
  const [ground, first] = levels();
  // The modulo joins the last corner to the first and closes the ring.
  const ring = (typeKey: string, storey: string, topLevel: string) => run(drawWalls({ storey, typeKey, topLevel, segs: CORNERS.map((a, i) => ({ a, b: CORNERS[(i + 1) % CORNERS.length] })) }));
  ring('int-2x6', ground.guid, first.guid);
  ring('int-2x6', first.guid, guid('level2'));
  // Parts the ground floor along x = 6000, from the south wall to the inner corner.
  run(drawWalls({ storey: ground.guid, typeKey: 'int-2x4', topLevel: first.guid, segs: [{ a: [6000, 0], b: [6000, 6000] }] }));
  for (const storey of [ground.guid, first.guid]) run(placeFloor({ storey, seed: [2500, 2000], mode: 'building' }));
  // A wall's storey holds the id of the level and not its guid, hence the comparison with
  // ground.id.
  for (const { guid: wall, storey } of readWalls(w()).slice(0, 8)) run(placeOpening({ wall, typeKey: storey === ground.id ? 'door-single' : 'window-double', offset: 1500, width: 900, height: 1200, sill: storey === ground.id ? 0 : 900 }));
  run(placeRoof({ storey: first.guid, seed: [3000, 3000], preset: 'hip', pitch: 40 }));
  const [roof] = readRoofs(w());
  run(placeDormer({ roof: roof.guid, at: [4000, 600] }));
  run(changeGutters(roof.guid, () => ({})));
  run(placeStair({ storey: ground.guid, start: [1500, 1500], kind: 'u' }));
  run(placeRailing({ level: first.guid, points: [[7000, 1000], [9000, 1000], [9000, 3000]] }));
  run(placeFoundation({ level: ground.guid, seed: [1000, 1000], kind: 'crawl' }));
  const walls = readWalls(w()).slice(0, 5);
  run(placeDevices([{ level: ground.guid, kind: 'board', at: [1000, 1000] }, ...walls.map(({ guid: wall }) => ({ level: ground.guid, kind: 'socket' as const, wall, side: 1 as const, offset: 700, at: [0, 0] as Point }))]));
  run(frameHosts({ hosts: [...readWalls(w()), ...readLoopFloors(w()), ...readRoofs(w())].map((host) => host.guid) }));
}

/// What belongs to something that is not there.
function strays(w: ModelWriter): unknown[] {
  // Looked up in the model as it is now, so a guid left behind by a removed element is found out.
  const known = (of: string) => w.productByGuid(of) !== null;
  const stairs = new Set(readStairs(w).map((stair) => stair.guid));
  const holes = w.index.ofType('IFCOPENINGELEMENT');
  // The openings that stairs cut into floors name their stair in a property set; other openings
  // add nothing here.
  const wells = holes.flatMap((id) => w.readPset(id, STAIR_CUT)?.Stair ?? []);
  return [
    ...readDevices(w).filter(({ wall }) => wall && !known(wall)),
    ...readDormers(w).filter(({ roof }) => !known(roof)),
    ...readGutterElements(w).filter(({ roof }) => !known(roof)),
    ...readFraming(w).filter(({ host }) => !known(host)),
    ...holes.filter((id) => !w.relationsOf(id, 'IFCRELVOIDSELEMENT', 'RelatedOpeningElement').length),
    ...wells.filter((stair) => !stairs.has(String(stair))),
  ];
}

/// Elements with a body that is empty or open: each edge of a closed one is met once in each direction.
function openBodies({ editor, w }: SampleBuilding, seen: Set<string>): string[] {
  const file = editor.api.file(editor.mid!);
  // Made anew at each call, so that no mesh from before the last edit is used.
  const geometry = new Geometry(file);
  const own = w();
  return [...file.ids()].flatMap((id) => {
    const type = file.type(id)!;
    const shape = own.read.r(id, 'Representation');
    // Openings are holes and not parts of the building, and an element without a representation
    // has no body to check.
    if (!file.schema.isA(type, 'IFCELEMENT') || type === 'IFCOPENINGELEMENT' || shape === undefined) return [];
    const key = JSON.stringify(own.bodyItemsOf(id));
    // A body with known items was checked before and is skipped. Walls, slabs and roofs are
    // checked again each time, since an opening cuts them through a relation while their own items
    // stay the same.
    if (type !== 'IFCWALL' && type !== 'IFCSLAB' && type !== 'IFCROOF' && seen.has(key)) return [];
    seen.add(key);
    const pieces = geometry.pieces(id);
    const bad = !pieces.length || pieces.some(({ geomId }) => !isClosed(geometry.mesh(geomId)!));
    return bad ? [`${type} ${id} ${own.read.str(own.read.a(id, 'Name')) ?? ''} ${pieces.length}`] : [];
  });
}

function isClosed(mesh: Mesh): boolean {
  // Corners at the same place must share one index, or neighbouring triangles would have no edge
  // in common.
  const { idx } = mesh.welded(1e-6);
  const edges = new Map<string, number>();
  for (let k = 0; k < idx.length; k += 3) {
    for (let i = 0; i < 3; i++) {
      const [a, b] = [idx[k + i], idx[k + ((i + 1) % 3)]];
      // The key puts the smaller index first and way keeps the direction. In the triangles 0 1 2
      // and 2 1 3 the edge "1 2" is met as +1 and -1 and sums to 0; "0 1" is met once and stays at
      // 1, which means open.
      const [key, way] = a < b ? [`${a} ${b}`, 1] : [`${b} ${a}`, -1];
      edges.set(key, (edges.get(key) ?? 0) + way);
    }
  }
  // A mesh without triangles would pass the edge test, so it is ruled out first.
  return idx.length > 0 && [...edges.values()].every((sum) => sum === 0);
}

test.each([1, 2])('edits in a random order leave a whole house (%i)', async (seed) => {
  // Every choice below draws from this one source, so a seed repeats its run. One more call to
  // random shifts all later choices.
  const random = randomFrom(seed);
  // Undefined for an empty list, which the callers have to expect once everything of a kind is
  // removed.
  const any = <T>(list: readonly T[]): T | undefined => list[Math.floor(random() * list.length)];
  // A whole number from -most to most.
  const by = (most: number) => Math.round((random() * 2 - 1) * most);
  const own = await openBuilding([0, 2800, 5600]);
  const { editor, w, levels } = own;
  build(own);
  const ground = levels()[0].guid;
  // Taken after the build: undo stops at this number of changes, and the text is what the end is
  // compared with.
  const [text, steps] = [savedText(w()), editor.changes.length];
  const run: typeof editor.modelChange = (operation) => editor.modelChange(operation);
  // Picked at each call, as the walls come and go between steps.
  const wall = () => any(readWalls(w()))?.guid ?? '';
  const dormer = () => any(readDormers(w()))?.guid ?? '';
  const acts = {
    move: () => run(xformElements([wall()], shift(by(500), by(500)))),
    push(): void {
      // Drawn before the operation, because the wall's guid is needed twice and must be the same
      // one.
      const [pushed, way] = [wall(), by(800)];
      run(changeWallsBy(pushed, (walls) => squareMove(walls, pushed, way)));
    },
    // About six in ten of these picks do nothing, so the house isn't emptied too soon.
    remove: () => random() < 0.4 && run(removeWalls([wall()])),
    raise: () => run(changeLevel(any(levels())!.guid, { height: 2900 + by(400) })),
    open: () => run(placeOpening({ wall: wall(), typeKey: 'window-double', offset: 300 + random() * 3000, width: 900, height: 1200, sill: 900 })),
    close: () => run(removeOpenings([any(readOpenings(w()))?.guid ?? ''])),
    pitch: () => run(changeRoofs(any(readRoofs(w()))?.guid ?? '', any([{ pitch: 25 + random() * 30 }, { overhang: 200 + random() * 600 }, { thickness: 200 + random() * 100 }])!)),
    edge(): void {
      const [roof] = readRoofs(w());
      const at = levels();
      const placed = roof && placedRoof(roof, at, loopReader(w(), at));
      if (!placed) return;
      // The edges are kept as text: read into a map, one entry set, written back. The keys come
      // from the roof as placed now, since moved walls can change them.
      const edges = parseEdges(roof.edges).set(any(placed.keys)!, any([{ kind: 'gable' as const }, { kind: 'pitch' as const, pitch: 25 + random() * 35 }, { kind: 'pitch' as const }])!);
      run(changeRoofs(roof.guid, { edges: formatEdges(edges) }));
    },
    dormer: () => run(random() < 0.5 ? placeDormer({ roof: any(readRoofs(w()))?.guid ?? '', at: [1000 + random() * 9000, 600 + random() * 8000] }) : changeDormer(dormer(), any([{ width: 1200 + random() * 1200 }, { kind: 'shed' as const }, { height: 700 + random() * 900 }])!)),
    undormer: () => run(removeDormers([dormer()])),
    // Null takes the gutters away and an empty object puts them on, so this act switches between
    // the two.
    gutters: () => run(changeGutters(any(readRoofs(w()))?.guid ?? '', (now) => (now ? null : {}))),
    stair(): void {
      // Keeps the house to one stair at a time: it is placed if missing, otherwise removed in one
      // case of five or changed.
      const [stair] = readStairs(w());
      if (!stair) run(placeStair({ storey: ground, start: [1500, 1500], kind: any(['straight', 'l', 'u'] as const) }));
      else if (random() < 0.2) run(removeStairs([stair.guid]));
      else run(changeStair(stair.guid, any([{ kind: any(['straight', 'l', 'u'] as const)! }, { width: 800 + random() * 400 }, { land: any(['landing', 'winders'] as const)! }])!));
    },
    railing: () => run(changeRailing(any(readRailings(w()))?.guid ?? '', { height: 900 + random() * 300 })),
    device(): void {
      const host = any(readWalls(w()))!;
      // The wall gives the id of its storey, while the operation wants the guid.
      run(placeDevices([{ level: levels().find(({ id }) => id === host.storey)!.guid, kind: any(['socket', 'switch', 'luminaire'] as const)!, wall: host.guid, side: 1, offset: random() * 4000, at: [2000, 2000] }]));
    },
    undevice: () => run(random() < 0.5 ? removeDevices([any(readDevices(w()))?.guid ?? '']) : changeDevice(any(readDevices(w()))?.guid ?? '', { height: 200 + random() * 1000 })),
    // Without this guard the build itself would be undone, and the comparison at the end would
    // have nothing to hold on to.
    undo: () => editor.changes.length > steps && editor.undo(),
    redo: () => editor.redo(),
  };
  const story: string[] = [];
  // Shared by all the calls, so that bodies checked once aren't meshed again at each step.
  const seen = new Set<string>();
  // Checked before the first edit, so that a fault of the build isn't blamed on an act.
  expect(openBodies(own, seen)).toEqual([]);
  const unsound = () => unsoundLines(editor.api.file(editor.mid!)).slice(0, 20);
  expect(unsound()).toEqual([]);
  for (let step = 0; step < STEPS; step++) {
    const name = any(Object.keys(acts) as (keyof typeof acts)[])!;
    // Noted before it runs, so the story in a failure message ends with the act that failed.
    story.push(name);
    try {
      acts[name]();
    } catch (error) {
      // Skips the checks for this step. Any other error fails the test.
      if (error instanceof Refusal) continue; // what doesn't fit is refused
      throw error;
    }
    expect(strays(w()), story.join(' ')).toEqual([]);
    expect(openBodies(own, seen), story.join(' ')).toEqual([]);
  }
  expect(unsound(), story.join(' ')).toEqual([]);
  while (editor.changes.length > steps) editor.undo();
  // Sorted, because the same lines may stand in another order after so many edits and undos; the
  // content must match exactly.
  expect(savedText(w()).split('\n').sort()).toEqual(text.split('\n').sort());
});
