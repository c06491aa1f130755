/// Turning shapes into meshes: how it grows with the file, what it takes beside merely scanning the text, and
/// what openings cost that need no boolean kernel.

import Module from 'manifold-3d';
import { setBooleanKernel, subtractAll } from '../bim/ifc/geometry/booleans';
import { boxMesh } from '../bim/ifc/geometry/mesh';
import { Geometry } from '../bim/ifc/geometry/products';
import { IfcFile } from '../bim/ifc/model';
import { scanStep } from '../bim/ifc/step';
import { rooms } from './tools/rooms';
import { timed } from './tools/timed';

export default async function measure(): Promise<Record<string, number>> {
  const kernel = await Module();
  kernel.setup();
  // Has to come before the cuts below, since the niche goes through this kernel.
  setBooleanKernel(kernel);

  const small = rooms(10);
  const large = rooms(100);
  // The file is opened inside the timing, so each run includes a scan and begins without any
  // shapes from the run before. Dividing by the bytes makes files of different size comparable.
  const perMB = (bytes: Uint8Array, runs: number): number => timed(() => meshAll(new IfcFile(bytes)), runs) / bytes.length;
  perMB(small, 1); // so that both meet warm code
  const ofSmall = perMB(small, 5);
  const ofLarge = perMB(large, 2);
  const scan = timed(() => scanStep(large), 2) / large.length;

  const wall = boxMesh([0, 0, 0], [5, 0.2, 3]);
  // The wall is 0.2 thick. At y = 0 the box takes the whole thickness away and leaves a door; at y
  // = 0.1 it begins halfway, and 0.1 of wall stays behind the niche.
  const cut = (y: number): number => timed(() => Array.from({ length: 500 }, () => subtractAll(wall, [boxMesh([1, y, 0], [2, 0.2, 2])])));
  return {
    'shapes per MB with their scan, 100 MB against 10 MB': ofLarge / ofSmall,
    'shapes with their scan, against the scan alone': ofLarge / scan,
    'a door through a wall, against a niche that takes the boolean kernel': cut(0) / cut(0.1),
  };
}

function meshAll(file: IfcFile): number {
  const geometry = new Geometry(file);
  geometry.tracking = true;
  let triangles = 0;
  for (const id of geometry.products()) {
    // Three indices make a triangle. A piece without a mesh counts as zero instead of ending the
    // run.
    for (const { geomId } of geometry.pieces(id)) triangles += (geometry.mesh(geomId)?.indexCount ?? 0) / 3;
    // Comes after the product's triangles are counted, since its meshes aren't read again here.
    geometry.sweep();
  }
  return triangles;
}
