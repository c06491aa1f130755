/// Loops that go through a motion stay joined to the manifold that goes along.

import { moveOthers, SPEC_MOVERS } from '../../edit/transform/kinds';
import { ownSet } from '../../write/own-sets';
import { freePorts, readEquipment } from '../equipment/equipment';
import '../equipment/move-equipment'; // manifolds move before their loops
import { connectionsOf, linkTouching, portsOfParts, type Joint } from '../runs/ports';
import { LOOP_PSET, readLoops } from './loops';

SPEC_MOVERS.push({
  kind: 'floorheat',
  owns: (w, id) => ownSet(w, id, LOOP_PSET) !== null,
  move(w, ids, motion) {
    moveOthers(w, ids, motion);
    const moved = readLoops(w).filter(({ id }) => ids.has(id));
    const ports = moved.flatMap(({ id, points }) => portsOfParts(w, [id]).map((port, i): Joint => ({ id: port, p: points[i ? points.length - 1 : 0], part: id })));
    for (const { id } of ports) for (const relation of connectionsOf(w, id)) w.remove(relation);
    linkTouching(w, ports, freePorts(w, readEquipment(w).filter(({ guid }) => moved.some(({ manifold }) => manifold === guid))));
    // one that was taken away from its manifold is no longer its own, else it would be led back to it
    for (const { id } of moved) if (!portsOfParts(w, [id]).some((port) => connectionsOf(w, port).length)) w.upsertPset(id, LOOP_PSET, [['Manifold', 'IFCLABEL', '']]);
  },
});
