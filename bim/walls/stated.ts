/// The quantities that stand beside a shape. Those of another program are corrected when the shape changes here, under
/// the names it gave them; walls drawn here state the standard's.

import { polygonArea, type Polygon } from '../../base/plane';
import type { ModelWriter, QuantityRow } from '../write/writer';
import { outlineArea } from '../model/measuring/methods';
import { ruleOf } from '../model/measuring/setting';
import { hasShape } from './shape';
import type { SurfaceCache } from './shapes/surfaces';
import { openingAreas, sideArea, WALL_SETS } from './side-areas';
import type { Wall } from './wall';

type Amount = [kind: QuantityRow[1], value: number]; // mm, mm² or mm³

/// Corrects the quantities that an element states, whatever set they stand in. Those not given stay.
export function restate(w: ModelWriter, id: number, amounts: Readonly<Record<string, Amount>>): void {
  for (const { def } of w.defs(id)) {
    if (w.file.type(def) !== 'IFCELEMENTQUANTITY') continue;
    const stated = w.read.refs(w.read.a(def, 'Quantities')).map((line) => w.read.str(w.read.a(line, 'Name')) ?? '');
    const rows = stated.filter((name) => Object.hasOwn(amounts, name)).map((name): QuantityRow => [name, ...amounts[name]]);
    if (rows.length) w.upsertQto(id, w.psetName(def) ?? '', rows);
  }
}

/// What a wall states when it was drawn here.
const OWN = ['Length', 'Width', 'Height', 'GrossSideArea', 'NetSideArea', 'GrossVolume', 'NetVolume'];

export function restateWall(w: ModelWriter, wall: Wall, outline: Polygon, cache?: SurfaceCache): void {
  const { len, t, height } = wall;
  const side = sideArea(w, wall, cache);
  const openings = openingAreas(w, wall) ?? [];
  const open = openings.reduce((sum, area) => sum + area, 0);
  const foot = Math.abs(polygonArea(outline));
  const volume = hasShape(wall.shape) ? side * t : foot * height;
  const amounts: Record<string, Amount> = {
    Length: ['length', len],
    Width: ['length', t],
    Height: ['length', height],
    GrossFootprintArea: ['area', foot],
    NetFootprintArea: ['area', foot],
    GrossSideArea: ['area', side],
    NetSideArea: ['area', outlineArea(side, openings, ruleOf(w, 'wall.side')).net],
    GrossVolume: ['volume', volume],
    NetVolume: ['volume', Math.max(0, volume - open * t)],
  };
  if (w.defs(wall.id).some(({ def }) => w.file.type(def) === 'IFCELEMENTQUANTITY')) restate(w, wall.id, amounts);
  else w.upsertQto(wall.id, WALL_SETS[0], OWN.map((name): QuantityRow => [name, ...amounts[name]]));
}

export const restateOpening = (w: ModelWriter, { id, width, height }: { id: number; width: number; height: number }): void =>
  restate(w, id, { Width: ['length', width], Height: ['length', height], Area: ['area', width * height], Perimeter: ['length', 2 * (width + height)] });
