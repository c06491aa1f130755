/// The outlines of the model's rooms, storey by storey. They are cut from the spaces' own bodies when somebody
/// first asks, and again for those that changed.

import type { ModelEntry } from '../../app/state';
import type { Touched } from '../../app/touched';
import type { Matrix } from '../../ifc/geometry/math';
import { cutSpaces, type RoomOutline } from '../cut/rooms-cut';

export class RoomOutlines {
  private readonly storeys = new Map<number, Map<number, RoomOutline>>(); // by element key
  private readonly stale = new Set<number>(); // storeys that may have other rooms now

  constructor(private readonly entry: ModelEntry) {}

  changed({ drawn, gone, everything, storeys }: Touched): void {
    if (everything || storeys) return this.storeys.clear();
    const { model } = this.entry;
    for (const id of [...drawn, ...gone]) {
      for (const rooms of this.storeys.values()) rooms.delete(model.keyBase + id);
      const storey = model.storeyOf.get(id);
      if (storey !== undefined && model.classOf.get(id) === 'IfcSpace') this.stale.add(storey);
    }
  }

  /// `toPlan` leads from the viewer's coordinates into the storey's plan.
  of(storey: number, toPlan: Matrix, cut: number): ReadonlyMap<number, RoomOutline> {
    const known = this.storeys.get(storey);
    if (known && !this.stale.delete(storey)) return known;
    const rooms = known ?? new Map<number, RoomOutline>();
    const { model } = this.entry;
    const missing = new Set<number>();
    for (const [id, cls] of model.classOf) {
      if (cls === 'IfcSpace' && model.storeyOf.get(id) === storey && !rooms.has(model.keyBase + id)) missing.add(model.keyBase + id);
    }
    for (const [key, outline] of cutSpaces(model, missing, toPlan, cut)) rooms.set(key, outline);
    this.storeys.set(storey, rooms);
    return rooms;
  }
}

/// A space's number and name: programs write the first into its Name and the second into its LongName.
export function spaceTexts({ ifc }: ModelEntry, id: number): { number: string; name: string } {
  const file = ifc.api.file(ifc.mid);
  const text = (attribute: string) => {
    const value = file.attr(id, attribute);
    return typeof value === 'string' ? value : '';
  };
  return { number: text('Name'), name: text('LongName') };
}
