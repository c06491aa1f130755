/// The free connections of a piece of equipment, where runs can begin and end.

import type { Connector } from '../runs/drawn-line';
import { connectionsOf, portsOfParts } from '../runs/ports';
import type { ModelWriter } from '../../write/writer';
import { portsAt, type Equipment } from './equipment';
import { portName } from './port-words';

/**
 * The model tells which ports have no connection, and portsAt tells where they stand; the two are
 * matched by port name, so a port that the kind's build does not know is left out. `end` holds the
 * piece's guid and the port name, which tie a run to it.
 */
export function connectorsOf(w: ModelWriter, eq: Equipment): Connector[] {
  const free = new Set(portsOfParts(w, [eq.id]).filter((id) => !connectionsOf(w, id).length).map((id) => w.read.str(w.read.a(id, 'Name'))));
  return portsAt(eq).filter(({ name }) => free.has(name)).map(({ at, axis, kind, system, shape, size, h, nominal, mat, name, direction }): Connector => ({
    direction, owner: eq.id, ...(mat && { mat }),
    mark: [at[0], at[1]], p: at, axis, kind, system, shape, size, ...(h !== undefined && { h }), ...(nominal && { nominal }), end: { eq: eq.guid, port: name }, label: `${eq.name} ${portName(name)}`,
  }));
}
