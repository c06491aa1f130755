/// Solar arrays in the model: each is one element with all of its modules, and keeps what it was laid out with.

import { add, mul, type Vector } from '../../../base/plane-frame';
import { cleanModule, cornersOf, tiltAzimuthOf, type Layout, type Orient, type Placed, type PvModule, type SolarSite } from '../../../engines/solar';
import { apply, invert, type Matrix } from '../../ifc/geometry/math';
import { addElement, setBody, storeyId } from '../../write/elements';
import { op } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import { scaleT, type ModelWriter } from '../../write/writer';

/**
 * placeArray writes the definition under this name and readArrays looks for it there, so a new
 * name would leave arrays in existing models unread.
 */
export const PV_PSET = 'Orvane_PvArray';

export interface PvPlan extends Layout {
  name: string;
  mount: 'roof' | 'ground';
  module: PvModule;
  orient: Orient;
  tilt: number;
  /**
   * Null for a flat face, which has no direction to look in.
   */
  azimuth: number | null;
  setback: number;
  gap: number;
  faceId?: string;
  tables?: readonly (readonly Vector[])[];
  rowPitchMm?: number;
  gcr?: number;
  lat: number;
}

/**
 * An array as readArrays gives it back. `id` is the running number kept in the definition, `line`
 * the element's number in the file, and `guid` is what removeArrays goes by.
 */
export interface PvArray extends PvPlan {
  id: string;
  line: number;
  guid: string;
  kwp: number;
  corners: Vector[][]; // of each module
}

/**
 * From watts to kilowatts with two decimals: 24 modules of 410 W are 9840 W, rounded to 984 and
 * given as 9.84.
 */
const kwpOf = (count: number, { wp }: PvModule) => Math.round((count * wp) / 10) / 100;

/// Directions turn with the element, points move with it too.
function moved(matrix: Matrix) {
  const point = (p: Vector): Vector => apply(matrix, p[0], p[1], p[2]);
  const zero = point([0, 0, 0]);
  // The matrix shifts as well as turns. Taking away where the zero point lands leaves the turn
  // alone, which is what a direction needs.
  return { point, way: (d: Vector): Vector => add(point(d), mul(zero, -1)) };
}

const isVector = (value: unknown): value is Vector => Array.isArray(value) && value.length === 3 && value.every((each) => Number.isFinite(each));

/**
 * The JSON as it is stored. Each module is a plain row of numbers: x, y, z, row, column and table.
 */
interface Definition extends Omit<PvPlan, 'modules' | 'n'> {
  ver: number;
  id: string;
  normal: Vector;
  modules: number[][];
}

/**
 * Gives null for text that doesn't parse, has another version or fails a check, and readArrays
 * then passes over the element.
 */
function definitionOf(text: string): Definition | null {
  try {
    const found = JSON.parse(text) as Definition | null;
    // A row needs at least five numbers, up to its column. The sixth, the table, may be missing.
    const sound = found?.ver === 1 && Array.isArray(found.modules) && found.modules.every((each) => Array.isArray(each) && each.length > 4 && each.every((value) => Number.isFinite(value)));
    return sound && [found.normal, found.u, found.v].every(isVector) && found.across > 0 && found.along > 0 && cleanModule(found.module).ok ? found : null;
  } catch {
    return null;
  }
}

export function readArrays(w: ModelWriter, site: SolarSite | null): PvArray[] {
  // Both classes are searched because placeArray falls back to the proxy where the writer isn't on
  // IFC4. The property set then tells arrays from other proxies.
  return ['IFCSOLARDEVICE', 'IFCBUILDINGELEMENTPROXY'].flatMap((name) => w.index.ofType(name)).flatMap((line): PvArray[] => {
    const found = definitionOf(ownSet(w, line, PV_PSET)?.text('Definition') ?? '');
    if (!found) return [];
    const { ver: _, normal, modules: listed, ...rest } = found;
    const { point, way } = moved(scaleT(w.read.placement(w.read.r(line, 'ObjectPlacement')), w.unitMm));
    const [n, u, v] = [way(normal), way(found.u), way(found.v)];
    const modules = listed.map(([x, y, z, row, col, table]): Placed => ({ c: point([x, y, z]), row, col, table }));
    const tables = Array.isArray(found.tables) ? found.tables.filter((corners) => corners.length === 4 && corners.every(isVector)).map((corners) => corners.map(point)) : undefined;
    const module = cleanModule(found.module).module;
    // The order of the spreads matters: with a site, tilt and azimuth worked out from the turned
    // normal replace the stored ones. Without a site the stored ones stay.
    return [{
      ...rest, module, n, u, v, modules, tables, ...(site && tiltAzimuthOf(n, site)), line, guid: w.guidOf(line) ?? '', kwp: kwpOf(modules.length, module),
      corners: modules.map(({ c }) => cornersOf({ ...found, u, v }, c)),
    }];
  });
}

export const placeArray = ({ array, storey }: { array: PvPlan; storey: string }) =>
  op((w) => {
    const level = storeyId(w, storey);
    // An id that isn't a number counts as 0, so ids 1, 3 and "x" lead to 4 as the next.
    const taken = readArrays(w, null).map(({ id }) => Number(id) || 0);
    const id = String(Math.max(0, ...taken) + 1);
    const { modules, n, u, module, tables, ...rest } = array;
    // its own axes are the model's, so that it moves with its storey and yet is written as it stands
    const back = invert(w.storeyWorld(level))!;
    const made = addElement(w, {
      className: w.v4 ? 'IFCSOLARDEVICE' : 'IFCBUILDINGELEMENTPROXY', storey: level, name: array.name || `PV ${id}`, objectType: module.name, predefined: 'SOLARPANEL',
      at: [back[12], back[13]], z: back[14], angle: (Math.atan2(back[1], back[0]) * 180) / Math.PI,
    });
    // The profile lies centred on its frame, so a module's centre can serve as the frame's origin.
    const [x, y] = [array.across / 2, array.along / 2];
    const profile = w.profile([[-x, -y], [x, -y], [x, y], [-x, y]]);
    const style = w.surfaceStyle('Orvane solar module', [0.09, 0.13, 0.24]);
    // The frame starts one thickness below the centre point, against the normal, so the extruded
    // solid ends with its upper side at that point.
    const solids = modules.map(({ c }) => w.extrudeAt(profile, w.axisFrame([...add(c, mul(n, -module.thicknessMm))], [...n], [...u]), module.thicknessMm));
    for (const solid of solids) w.styleItem(solid, style);
    setBody(w, made.id, solids);
    const flat = (p: Vector) => p.map((value) => w.round(value, 1));
    // The normal goes in as `normal`, since `n` was taken out of `rest` above. definitionOf
    // demands it under that name.
    const definition = {
      ver: 1, id, ...rest, name: array.name || `PV ${id}`, module, normal: n, u, kwp: kwpOf(modules.length, module), tables: tables?.map((corners) => corners.map(flat)) ?? null,
      modules: modules.map(({ c, row, col, table = 0 }) => [...flat(c), row, col, table]),
    };
    w.upsertPset(made.id, PV_PSET, [['Definition', 'IFCTEXT', JSON.stringify(definition)]]);
    return { id: made.id, ids: [made.id] };
  });

export const removeArrays = (guids: readonly string[]) =>
  op((w) => {
    // Needs no site, as tilt and azimuth play no part here. Guids that match no array are passed
    // over.
    const gone = readArrays(w, null).filter(({ guid }) => guids.includes(guid)).map(({ line }) => line);
    if (gone.length) w.dropProduct(gone);
    return { id: null, ids: [] };
  });
