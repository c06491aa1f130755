import type { IfcFile } from '../../ifc/model';
import type { StepValue } from '../../ifc/types';
import { attributes } from '../index/attributes';
import { refOf } from '../index/values';

export interface TriangleMesh {
  positions: number[]; // x, y, z per vertex
  indices: number[]; // from 0, three per triangle
}

/// The mesh of a triangulated face set, or null for anything else.
export function tessellationOf(file: IfcFile, id: number): TriangleMesh | null {
  if (file.type(id) !== 'IFCTRIANGULATEDFACESET') return null;
  const value = attributes(file, id);
  const coordinates = refOf(value('Coordinates'));
  const points = triples(coordinates === undefined ? null : attributes(file, coordinates)('CoordList'));
  const triangles = triples(value('CoordIndex'));
  if (!points || !triangles) return null;
  const numbers = value('PnIndex');
  // indices count from 1, and may lead through a list of point numbers
  const indices = triangles.map((index) => (Array.isArray(numbers) ? Number(numbers[index - 1]) : index) - 1);
  return { positions: points, indices };
}

function triples(value: StepValue): number[] | null {
  if (!Array.isArray(value) || !value.length) return null;
  const rows = value.map((row) => (Array.isArray(row) && row.length === 3 && row.every((each) => typeof each === 'number') ? (row as number[]) : null));
  return rows.every((row) => row !== null) ? rows.flat() : null;
}
