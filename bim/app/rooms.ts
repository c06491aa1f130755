/// Installs the rooms of `bim/`: each folder with an `install.ts` joins by being there. They are loaded
/// together, in the order below and then by name, so that the ribbon always looks the same. One that fails
/// is reported and the others still come.

import type { Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';

interface Room {
  install(app: HalvynContext): Dispose | void | Promise<Dispose | void>;
}

const rooms = import.meta.glob<Room>(['../*/install.ts', '!./install.ts', '!../app/install.ts']);
const ORDER = ['project', 'view3d', 'views', 'plan', 'walls', 'floors', 'roofs', 'stairs', 'spaces', 'structure', 'building', 'framing', 'edit', 'library'];

export async function loadRooms(): Promise<(app: HalvynContext) => Promise<void>> {
  const place = (path: string) => (ORDER.indexOf(path.split('/').at(-2) ?? '') + ORDER.length + 1) % (ORDER.length + 1);
  const paths = Object.keys(rooms).sort((a, b) => place(a) - place(b) || (a < b ? -1 : 1));
  const loaded = await Promise.allSettled(paths.map((path) => rooms[path]()));
  return async (app) => {
    for (const [at, room] of loaded.entries()) {
      try {
        if (room.status === 'rejected') throw room.reason;
        await room.value.install(app);
      } catch (error) {
        console.error(`${paths[at]} could not be installed.`, error);
      }
    }
  };
}
