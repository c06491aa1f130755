/// The colours that the pens of plans give walls, doors and windows, so that the 3D view can show them.

import type { Opening, Wall } from '../walls/wall';
import { penFor, type PenOverride } from '../views/looks/pens';

interface Snapshot {
  levels: readonly { id: number; guid: string }[];
  walls: readonly Pick<Wall, 'id' | 'guid' | 'storey' | 'typeKey'>[];
  openings: readonly Pick<Opening, 'id' | 'guid' | 'storey' | 'typeKey' | 'kind'>[];
}

/// `all` holds each level's overrides by its GlobalId.
export function penColors(all: ReadonlyMap<string, readonly PenOverride[]>, { levels, walls, openings }: Snapshot, key = (id: number) => id): Map<number, string> {
  const guids = new Map(levels.map(({ id, guid }) => [id, guid]));
  const found = new Map<number, string>();
  const add = (kind: string, { id, guid, storey, typeKey }: Snapshot['walls'][number]) => {
    const pens = all.get(guids.get(storey) ?? '');
    const color = pens && penFor(pens, { kind, typeKey, guid })?.color;
    if (color) found.set(key(id), color);
  };
  for (const wall of walls) add('wall', wall);
  for (const opening of openings) add(opening.kind === 'window' ? 'window' : 'door', opening);
  return found;
}
