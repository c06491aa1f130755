/// Opens an IFC file on the page itself, element by element, as the pieces that the 3D view takes.

import { IfcAPI } from '../../../bim/ifc/api';
import type { Piece } from '../../../bim/model/types';
import type { Made } from './house';

/**
 * Reads the storeys first and then streams the meshes. The pieces go to onPieces in groups and are
 * also gathered in the result.
 */
export async function openIfc(bytes: Uint8Array, onPieces?: (pieces: Piece[]) => void): Promise<Made> {
  const api = await new IfcAPI().Init();
  const model = api.OpenModel(bytes, { COORDINATE_TO_ORIGIN: true });
  const made: Made = { pieces: [], classOf: new Map(), storeyOf: new Map() };
  const structure = await api.properties.getSpatialStructure(model);
  // Hands the storey down the tree. A storey belongs to itself, everything below it takes its id,
  // and what lies above any storey gets no entry.
  const walk = (node: NonNullable<typeof structure>, storey: number) => {
    const here = node.type.toUpperCase() === 'IFCBUILDINGSTOREY' ? node.expressID : storey;
    if (here > 0) made.storeyOf.set(node.expressID, here);
    for (const child of node.children) walk(child, here);
  };
  if (structure) walk(structure, -1);

  let group: Piece[] = [];
  await api.streamAsync(model, null, (mesh, index, total) => {
    const name = api.GetNameFromTypeCode(api.GetLineType(model, mesh.expressID)) ?? '';
    made.classOf.set(mesh.expressID, name);
    for (let i = 0; i < mesh.geometries.size(); i++) {
      const { color, flatTransformation: m, geometryExpressID } = mesh.geometries.get(i);
      const data = api.GetGeometry(model, geometryExpressID);
      const vertices = data.GetVertexData();
      // Six numbers for each vertex: its position, then its normal.
      const count = vertices.length / 6;
      const pos = new Float32Array(count * 3);
      const nrm = new Float32Array(count * 3);
      for (let v = 0; v < count; v++) {
        const [x, y, z, nx, ny, nz] = vertices.subarray(v * 6, v * 6 + 6);
        for (let k = 0; k < 3; k++) {
          // The matrix is stored column by column, so the shift sits in m[12] to m[14]. Normals
          // are directions and leave it out.
          pos[v * 3 + k] = m[k] * x + m[4 + k] * y + m[8 + k] * z + m[12 + k];
          nrm[v * 3 + k] = m[k] * nx + m[4 + k] * ny + m[8 + k] * nz;
        }
        // The matrix may scale, so normals are brought back to length one. A normal of zero is
        // divided by 1 and stays zero instead of becoming NaN.
        const length = Math.hypot(nrm[v * 3], nrm[v * 3 + 1], nrm[v * 3 + 2]) || 1;
        for (let k = 0; k < 3; k++) nrm[v * 3 + k] /= length;
      }
      group.push({
        id: mesh.expressID,
        color: [color.x, color.y, color.z, color.w],
        pos,
        nrm,
        idx: data.GetIndexData().slice(),
        pass: /^ifcspace$/i.test(name) ? 1 : 0,
        index,
        total,
      });
    }
    // Checked after a whole mesh, so a group never splits an element and can hold more than 200
    // pieces.
    if (group.length < 200) return;
    onPieces?.(group);
    made.pieces.push(...group);
    // A new array instead of an emptied one, because the receiver may still hold the last group.
    group = [];
  });
  // Hands over what is left below 200, which can be an empty group.
  onPieces?.(group);
  made.pieces.push(...group);
  return made;
}
