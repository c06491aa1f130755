/// The outlines of the model's rooms, storey by storey. They are cut from the spaces' own bodies when somebody
/// first asks, and again for those that changed.

import type { ModelEntry } from '../../core/state';
import type { Touched } from '../../model/touched';
import { spacesOf } from '../../write/space-line';
import type { Matrix } from '../../ifc/geometry/math';
import type { ModelWriter } from '../../write/writer';
import { cutSpaces, type RoomOutline } from '../cut/rooms-cut';

export class RoomOutlines {
  private readonly storeys = new Map<number, Map<number, RoomOutline>>(); // by element key
  private readonly stale = new Set<number>(); // storeys that may have other rooms now

  constructor(private readonly entry: ModelEntry) {}

  changed({ drawn, gone, everything, storeys }: Touched): void {
    if (everything || storeys) return this.storeys.clear();
    const { model } = this.entry;
    for (const id of [...drawn, ...gone]) {
      let known = model.classOf.get(id) === 'IfcSpace';
      for (const rooms of this.storeys.values()) known = rooms.delete(model.keyBase + id) || known;
      if (known) for (const storey of this.storeys.keys()) this.stale.add(storey);
    }
  }

  /// `toPlan` leads from the viewer's coordinates into the storey's plan.
  of(w: ModelWriter, storey: number, toPlan: Matrix, cut: number): ReadonlyMap<number, RoomOutline> {
    const known = this.storeys.get(storey);
    if (known && !this.stale.delete(storey)) return known;
    const rooms = known ?? new Map<number, RoomOutline>();
    const { model } = this.entry;
    const missing = new Set(spacesOf(w, storey).map(({ id }) => model.keyBase + id).filter((key) => !rooms.has(key)));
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
