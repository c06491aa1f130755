/// Laser scans of the sample house: from a few places inside, rays go out in all directions and stop where they meet
/// it, so that walls hide what is behind them. Doors stand open. Each scan comes as a LAS file in its scanner's own
/// coordinates: turned, a little tilted, and with some millimetres of noise.

import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { BufferAttribute, BufferGeometry, DoubleSide, Ray, Vector3 } from 'three';
import { MeshBVH } from 'three-mesh-bvh';
import { onTestFinished } from 'vitest';
import { randomFrom } from '../../../base/random';
import { apply, IDENTITY, type Matrix, multiply, type Point, rotation4 } from '../../../bim/clouds/register/rigid';
import { writeLas } from '../../../bim/clouds/register/scan-export';
import * as engine from '../../../bim/ifc/engine';
import { IfcModel } from '../../../bim/model/ifc-model';

export interface Station {
  name: string;
  at: Point; // m
  turn: number; // radians
  inPlace?: boolean; // its coordinates are the house's already
}

export const STATIONS: Station[] = [
  { name: 'Living room', at: [3, 2.4, 1.5], turn: 0, inPlace: true },
  { name: 'Kitchen', at: [3.1, 5.5, 1.5], turn: 2.1 },
  { name: 'Hall', at: [6.2, 1.3, 1.4], turn: -0.9 },
];

export interface MadeScan {
  path: string;
  toHouse: Matrix; // from the scanner's coordinates to the house's
}

const OPEN = /DOOR|SPACE/; // what rays pass
const NOISE = 0.003; // m

export async function scanHouse(rays = 260_000, stations = STATIONS): Promise<MadeScan[]> {
  const folder = await mkdtemp(join(tmpdir(), 'scans-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const { tree, colours } = await houseTree();
  const random = randomFrom(23);
  const made: MadeScan[] = [];
  for (const { name, at, turn, inPlace } of stations) {
    const tilt = rotation4([0.8, 0.6, 0], 0.01);
    const toHouse = inPlace ? IDENTITY : multiply([1, 0, 0, at[0], 0, 1, 0, at[1], 0, 0, 1, at[2], 0, 0, 0, 1], multiply(rotation4([0, 0, 1], turn), tilt));
    const pos: number[] = [];
    const rgb: number[] = [];
    const inten: number[] = [];
    const ray = new Ray(new Vector3(...at));
    for (let n = 0; n < rays; n++) {
      const up = random() * 2 - 0.9;
      const round = random() * Math.PI * 2;
      const level = Math.sqrt(Math.max(0, 1 - up * up));
      ray.direction.set(Math.cos(round) * level, Math.sin(round) * level, Math.min(1, up));
      const hit = tree.raycastFirst(ray, DoubleSide);
      if (!hit || hit.distance > 12) continue;
      const reach = hit.distance + (random() + random() + random() - 1.5) * 2 * NOISE;
      // back from the house into the scan's own frame
      const [x, y, z] = ['x', 'y', 'z'].map((axis, k) => ray.origin[axis as 'x'] + ray.direction[axis as 'x'] * reach - toHouse[k * 4 + 3]);
      for (let k = 0; k < 3; k++) pos.push(toHouse[k] * x + toHouse[4 + k] * y + toHouse[8 + k] * z);
      const facing = Math.abs(hit.face!.normal.dot(ray.direction));
      rgb.push(...colours[hit.faceIndex!].map((part) => Math.round(part * (150 + 105 * facing))));
      inten.push(Math.round(60_000 * facing));
    }
    const n = pos.length / 3;
    const cloud = { n, read: n, origin: [0, 0, 0] as [number, number, number], pos: Float32Array.from(pos), rgb: Uint8Array.from(rgb), inten: Uint16Array.from(inten), min: [], max: [], unit: 'm', zUnit: 'm', notes: [] };
    const { blob } = await writeLas([{ name, cloud, M: IDENTITY }]);
    const path = join(folder, `${name}.las`);
    await writeFile(path, new Uint8Array(await blob.arrayBuffer()));
    made.push({ path, toHouse });
  }
  return made;
}

/// The house's triangles with z up, in metres, and the colour of each.
async function houseTree(): Promise<{ tree: MeshBVH; colours: number[][] }> {
  const bytes = await readFile(fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url)));
  const model = await IfcModel.create(engine);
  const { batches, classOf } = await model.load(new Uint8Array(bytes), { keyBase: 0 });
  const [right, up, back] = model.api.GetCoordinationMatrix(model.modelID!).slice(12); // by which the scene is moved
  const corners: number[] = [];
  const colours: number[][] = [];
  for (const { positions, indices, triIds, color, space } of batches) {
    if (space) continue;
    for (let triangle = 0; triangle < triIds.length; triangle++) {
      if (OPEN.test((classOf.get(triIds[triangle]) ?? '').toUpperCase())) continue;
      for (let k = 0; k < 3; k++) {
        const at = indices[triangle * 3 + k] * 3;
        corners.push(positions[at] - right, back - positions[at + 2], positions[at + 1] - up);
      }
      colours.push([...color].slice(0, 3));
    }
  }
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(Float32Array.from(corners), 3));
  return { tree: new MeshBVH(geometry, { indirect: true }), colours };
}

/// How far the two placements of a scan are apart, at most, over a room round it.
export function apart(A: Matrix, B: Matrix): number {
  return Math.max(...[[-4, -4, -1], [4, -4, 1], [4, 4, -1], [-4, 4, 1]].map((point) => {
    const [a, b] = [apply(A, point), apply(B, point)];
    return Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
  }));
}
