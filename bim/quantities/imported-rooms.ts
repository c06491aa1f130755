/// The rooms that another program wrote: the file's spaces, with outlines cut from their bodies. The suite's
/// own rooms are left to the tools that drew them.

import { labelPoint } from '../../base/loops';
import { perimeterOf, type Point } from '../../base/plane';
import type { IfcAPI } from '../ifc/api';
import { invert, mul, scaling, type Matrix } from '../ifc/geometry/math';
import { viewerToPlan } from '../plan/cut/plane-cut';
import { cutSpaces } from '../plan/cut/rooms-cut';
import { ModelWriter } from '../write/writer';
import { attributes } from '../model/index/attributes';
import { indexText } from '../model/index/values';
import type { LoadedModel } from '../model/types';
import { areaUnitMm2, type QuantityIndex } from '../model/imported/relations';

export { triCut } from '../plan/cut/plane-cut';

export interface ImportedRoom {
  id: number;
  key: number;
  guid: string;
  storey: number; // as the caller gave it
  number: string;
  name: string;
  poly: Point[]; // mm, in the storey's plan
  holes: Point[][];
  area: number; // mm²
  areaFrom: 'file' | 'shape';
  shapeArea: number; // mm²
  perimeter: number; // mm
  seed: Point; // inside the room
  imported: true;
}

export interface ImportedRoomsOptions {
  model: LoadedModel;
  api: IfcAPI;
  mid: number;
  M: Matrix; // from the model's meshes into the storey's plan; see `meshToPlan`
  storey: number;
  skip?: ReadonlySet<number>;
  areaMm2?: number;
  qto?: QuantityIndex;
}

const CUT = 1200; // mm above the storey
const AREAS = ['NetFloorArea', 'GrossFloorArea', 'NetArea', 'Area', 'GrossArea'];
const collator = new Intl.Collator(undefined, { numeric: true });

export function importedRooms({ model, api, mid, M, storey, skip = new Set(), areaMm2, qto = new Map() }: ImportedRoomsOptions): ImportedRoom[] {
  const file = api.file(mid);
  const here = (id: number) => model.storeyOf.get(id) === storey && !skip.has(id) && file.has(id);
  const keys = new Set([...model.classOf].flatMap(([id, cls]) => (cls === 'IfcSpace' && here(id) ? [model.keyBase + id] : [])));
  const unit = areaMm2 ?? areaUnitMm2(api, mid);
  const rooms = [...cutSpaces(model, keys, M, CUT)].map(([key, { poly, holes, area: shapeArea }]): ImportedRoom => {
    const id = key - model.keyBase;
    const value = attributes(file, id);
    const text = (name: string) => indexText(value(name)) ?? '';
    const stated = AREAS.map((name) => qto.get(id)?.[name]).find((each) => each !== undefined && each > 0);
    return {
      id,
      key,
      guid: text('GlobalId'),
      storey,
      number: text('Name'),
      name: text('LongName'),
      poly,
      holes,
      area: stated === undefined ? shapeArea : stated * unit,
      areaFrom: stated === undefined ? 'shape' : 'file',
      shapeArea,
      perimeter: holes.reduce((sum, hole) => sum + perimeterOf(hole), perimeterOf(poly)),
      seed: labelPoint(poly, holes),
      imported: true,
    };
  });
  return rooms.sort((a, b) => collator.compare(a.number, b.number) || a.id - b.id);
}

const Z_UP_TO_Y_UP: Matrix = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];

/// Takes the meshes of a loaded model, metres with Y up, into a storey's plan in millimetres.
export function meshToPlan(api: IfcAPI, mid: number, storey: number): Matrix {
  const w = new ModelWriter(null, api, mid);
  const toMesh = mul(api.GetCoordinationMatrix(mid), mul(Z_UP_TO_Y_UP, scaling(w.unitMm / 1000)));
  return viewerToPlan(mul(scaling(w.unitMm), invert(toMesh) ?? scaling(1)), w.storeyWorld(storey));
}
