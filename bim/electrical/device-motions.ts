/// Devices among the elements that go through motions of the plan.

import { SPEC_MOVERS } from '../edit/transform/kinds';
import { wallRiders } from '../edit/transform/moved-walls';
import type { ModelWriter } from '../write/writer';
import { ELEC_PSET, readDevices, xformDeviceIn, xformWallDevicesIn } from './devices';

/// The devices that went with their walls in this change.
const carried = new WeakMap<ModelWriter, Set<number>>();

wallRiders.push((w, walls, motionOn) => {
  const all = carried.get(w) ?? new Set<number>();
  carried.set(w, all);
  for (const storey of new Set(walls.map((wall) => wall.storey))) {
    const here = new Set(walls.filter((wall) => wall.storey === storey).map(({ guid }) => guid));
    for (const id of xformWallDevicesIn(w, here, motionOn(storey))) all.add(id);
  }
});

SPEC_MOVERS.push({
  kind: 'device',
  owns: (w, id) => w.defsNamed(id, ELEC_PSET).length > 0,
  move(w, ids, { on }) {
    const rode = carried.get(w);
    for (const device of readDevices(w)) if (ids.has(device.id) && !rode?.delete(device.id)) xformDeviceIn(w, device, on(device.storey));
  },
});
