/// Quantities that another program wrote beside a shape. They are corrected when the shape changes here; none are added.

import { polygonArea, type Polygon } from '../../base/plane';
import type { ModelWriter, QuantityRow } from '../write/writer';
import { readWallOpenings } from './openings/holes';
import { readOpenings } from './openings/opening-records';
import { hasShape } from './shape';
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

export function restateWall(w: ModelWriter, wall: Wall, outline: Polygon): void {
  if (!w.defs(wall.id).some(({ def }) => w.file.type(def) === 'IFCELEMENTQUANTITY')) return;
  const { len, t, height } = wall;
  const amounts: Record<string, Amount> = { Length: ['length', len], Width: ['length', t] };
  if (!hasShape(wall.shape)) {
    const foot = Math.abs(polygonArea(outline));
    const open = [...readOpenings(w, null, [wall]), ...readWallOpenings(w, [wall])].reduce((sum, hole) => sum + hole.width * hole.height, 0);
    Object.assign(amounts, {
      Height: ['length', height],
      GrossFootprintArea: ['area', foot],
      NetFootprintArea: ['area', foot],
      GrossSideArea: ['area', len * height],
      NetSideArea: ['area', len * height - open],
      GrossVolume: ['volume', foot * height],
      NetVolume: ['volume', foot * height - open * t],
    } satisfies Record<string, Amount>);
  }
  restate(w, wall.id, amounts);
}

export const restateOpening = (w: ModelWriter, { id, width, height }: { id: number; width: number; height: number }): void =>
  restate(w, id, { Width: ['length', width], Height: ['length', height], Area: ['area', width * height], Perimeter: ['length', 2 * (width + height)] });
