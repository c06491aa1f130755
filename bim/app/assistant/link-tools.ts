/// Tools for the models that the open one is linked with: which there are, and where their walls stand in its plans.

import { type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import type { HalvynContext } from '../../core/state';
import type { LinkedWall } from '../../electrical/devices';
import { readLinks } from '../../links/model-links';
import { at, guid, input, level, levelRef, round, toolHands } from './tool-parts';

const PAGE = { offset: { type: 'integer', minimum: 0 }, limit: { type: 'integer', minimum: 0, maximum: 1000, description: 'Walls at most; 200 without it' } } as const;

/// The walls of linked models that the plan of a storey cuts.
export const linkedWallsOn = (app: HalvynContext, storey: number): readonly LinkedWall[] => (app.ST.modelUi?.kit.ask('linkedWalls', storey) as readonly LinkedWall[] | undefined) ?? [];

export function linkTools(core: () => { app: HalvynContext } | null): ToolDefinition[] {
  const { open } = toolHands(core);
  return [
    {
      name: 'links_list',
      title: 'List linked models',
      description: 'The models that are linked with the open one. Only loaded ones show their walls.',
      group: 'read',
      untrusted: true,
      inputSchema: input({}),
      run() {
        const { app, w } = open();
        const loaded = new Set(((app.ST.modelUi?.kit.ask('linksHere') as { id: string }[] | undefined) ?? []).map(({ id }) => id));
        return { untrusted: true, links: readLinks(w).map(({ id, name, location, mode, look }) => ({ id, name, location, mode, loaded: loaded.has(id), look })) };
      },
    },
    {
      name: 'link_walls_list',
      title: 'List linked walls',
      description: 'The walls of linked models that the plan of a level cuts, in the plan of that level.',
      group: 'read',
      untrusted: true,
      after: ['links_list'],
      inputSchema: input({ level, link: { ...guid, description: 'Id of one link; all without it' }, ...PAGE }),
      run({ level: named, link, offset = 0, limit = 200 }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        const names = new Map(readLinks(w).map(({ id, name }) => [id, name]));
        if (link !== undefined && !names.has(link as string)) throw new ToolError('not_found', `No linked model "${link}".`, { next: ['Call links_list to see what is linked.'] });
        const all = linkedWallsOn(app, on.id).filter((wall) => link === undefined || wall.link === link);
        const from = offset as number;
        const shown = all.slice(from, from + (limit as number));
        return {
          untrusted: true, level: on.name, total: all.length, offset: from, returned: shown.length, ...(from + shown.length < all.length && { next: `offset: ${from + shown.length}` }),
          walls: shown.map((wall) => ({ guid: wall.guid, a: at(wall.a), b: at(wall.b), thickness_mm: round(wall.t), link: wall.link, link_name: names.get(wall.link) ?? '' })),
        };
      },
    },
  ];
}
