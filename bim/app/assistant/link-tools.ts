/// Tools for the models that the open one is linked with: which there are, and where their walls and rooms stand in it.

import type { JsonSchema } from '../../../base/json-schema';
import { polygonArea } from '../../../base/plane';
import { type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import type { HalvynContext } from '../../core/state';
import type { LinkedWall } from '../../electrical/devices';
import { ownRooms, type LinkedRoom } from '../../links/linked-rooms';
import { readLinks } from '../../links/model-links';
import type { AskLinks } from '../../services/calc/rooms-for';
import { readWalls } from '../../walls/wall-model';
import type { ModelWriter } from '../../write/writer';
import { at, guid, input, level, levelRef, m2, round, toolHands } from './tool-parts';

/**
 * Shared by both lists. The default of 200 is set where the tools take their arguments, so the
 * text here and the two signatures must agree. A limit of 0 is allowed and gives the total without
 * entries.
 */
const PAGE = { offset: { type: 'integer', minimum: 0 }, limit: { type: 'integer', minimum: 0, maximum: 1000, description: 'How many at once; 200 without it' } } as const;
/**
 * Cuts only the outline that is sent; the area is computed from all corners.
 */
const CORNERS = 200; // of an outline that are told

/// The walls of linked models that the plan of a storey cuts.
export const linkedWallsOn = (app: HalvynContext, storey: number): readonly LinkedWall[] => (app.ST.modelUi?.kit.ask('linkedWalls', storey) as readonly LinkedWall[] | undefined) ?? [];

export const roomsFrom: JsonSchema = { type: 'string', maxLength: 200, description: 'Whose rooms: "model", "links", or the id of one link; those of the model without it, and without any those of its links' };

/// The rooms of linked models, in the open model's coordinates.
export const linkedRooms = (app: HalvynContext): AskLinks => (which) => (app.ST.modelUi?.kit.ask('linkedRooms', which) as ReturnType<AskLinks> | undefined) ?? { rooms: [], links: [] };

/**
 * Without a model window there is nobody to ask, and the answer is an empty list: each link then
 * counts as not loaded.
 */
const linksHere = (app: HalvynContext) => (app.ST.modelUi?.kit.ask('linksHere') as { id: string; w: ModelWriter }[] | undefined) ?? [];

export const linksLoaded = (app: HalvynContext): boolean => linksHere(app).length > 0;

/**
 * These tools only read, so unlike the editing ones they take no doer and make no steps.
 */
export function linkTools(core: () => { app: HalvynContext } | null): ToolDefinition[] {
  const { open } = toolHands(core);
  return [
    {
      name: 'links_list',
      title: 'List linked models',
      description: 'The models that are linked with the open one. Only loaded ones show their walls and rooms.',
      group: 'read',
      untrusted: true,
      inputSchema: input({}),
      run() {
        const { app, w } = open();
        // Two sources are joined by id: readLinks tells which links the open model records,
        // linksHere which of them are loaded. Walls and rooms are counted in the linked model's
        // own writer, so a link that isn't loaded comes without these numbers instead of with
        // zeros.
        const loaded = new Map(linksHere(app).map((link) => [link.id, link.w]));
        return {
          untrusted: true,
          links: readLinks(w).map(({ id, name, location, mode, look }) => {
            const other = loaded.get(id);
            return { id, name, location, mode, loaded: !!other, ...(other && { walls: readWalls(other).length, rooms: ownRooms(other).length }), look };
          }),
        };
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
        // Checked against the recorded links, loaded or not, while link_rooms_list below accepts
        // loaded ones alone.
        if (link !== undefined && !names.has(link as string)) throw new ToolError('not_found', `No linked model "${link}".`, { next: ['Call links_list to see what is linked.'] });
        const all = linkedWallsOn(app, on.id).filter((wall) => link === undefined || wall.link === link);
        const from = offset as number;
        // With 450 walls, offset 200 and limit 200 the answer holds 200 and next says offset: 400;
        // the call after that returns 50 and no next. An offset past the end gives an empty page
        // and no next either.
        const shown = all.slice(from, from + (limit as number));
        return {
          untrusted: true, level: on.name, total: all.length, offset: from, returned: shown.length, ...(from + shown.length < all.length && { next: `offset: ${from + shown.length}` }),
          walls: shown.map((wall) => ({ guid: wall.guid, a: at(wall.a), b: at(wall.b), thickness_mm: round(wall.t), link: wall.link, link_name: names.get(wall.link) ?? '' })),
        };
      },
    },
    {
      name: 'link_rooms_list',
      title: 'List linked rooms',
      description: 'The rooms of linked models, in the coordinates of the open one, with the level that each stands on.',
      group: 'read',
      untrusted: true,
      after: ['links_list'],
      inputSchema: input({ link: { ...guid, description: 'Id of one link; all without it' }, ...PAGE }),
      // The word links stands for all of them and is passed on as it is, so it must skip the check
      // for a loaded id.
      run({ link = 'links', offset = 0, limit = 200 }) {
        const { app } = open();
        if (link !== 'links' && !linksHere(app).some(({ id }) => id === link)) throw new ToolError('not_found', `No loaded linked model "${link}".`, { next: ['Call links_list to see what is loaded.'] });
        // Asked for as a whole and cut into pages afterwards, so total counts the rooms before
        // paging.
        const all = linkedRooms(app)(link as string).rooms as readonly LinkedRoom[];
        const from = offset as number;
        const shown = all.slice(from, from + (limit as number));
        // The sign of polygonArea depends on which way round the corners run, so it is dropped for
        // outline and holes alike. From mm² to m²: an outline of 5000 by 4000 with a hole of 1000
        // by 1000 gives 20 - 1 = 19.
        const area = (points: LinkedRoom['poly']) => Math.abs(polygonArea(points)) / 1e6;
        return {
          untrusted: true, total: all.length, offset: from, returned: shown.length, ...(from + shown.length < all.length && { next: `offset: ${from + shown.length}` }),
          rooms: shown.map(({ name, level: on, link: of, linkName, poly, holes, z, how }) => ({
            name, level: on || null, link: of, link_name: linkName, area_m2: m2(area(poly) - holes.reduce((sum, hole) => sum + area(hole), 0)), floor_z_mm: round(z), outline: poly.slice(0, CORNERS).map(at), read_from: how,
          })),
        };
      },
    },
  ];
}
