/// The batch meshes of the shown models, as those read them who make pictures or files of what is drawn.

import type { BatchMesh } from './layers';

export function meshesOf({ meshes }: { meshes: readonly BatchMesh[] }): BatchMesh[] {
  return meshes.filter((mesh) => mesh.visible && mesh.parent?.visible && mesh.userData.nSolid > 0);
}

/// Names a mesh's colour: the same text for the same colour.
export function keyOf({ userData }: BatchMesh): string {
  return userData.batch.color.map((part) => part.toFixed(3)).join(',');
}

/// How many entries of the geometry's index belong to solid triangles; ghosted ones come after them.
export function solidCount({ userData }: BatchMesh): number {
  return userData.nSolid * 3;
}
