/// Separators, area boundaries, areas and tags in the plan. Boundaries and areas show only while somebody works on
/// them.

import { loopAt } from '../../base/loops';
import type { Point } from '../../base/plane';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { fmtArea } from '../core/units';
import { labelAt } from '../plan/tools/label-ui';
import type { OwnKind } from '../plan/tools/owned-ui';
import { AREA_PSET, areaLoops } from './areas';
import { BOUND_PSET } from '../walls/loops/bounds';
import { removeAreas, removeBounds, removeTags } from './room-ops';
import { tagBox } from './room-tools';
import type { Spaces } from './rooms-here-ui';
import { TAG_PSET } from './tags';

export const AREA_TOOLS = ['areabound', 'area', 'areatag'];

export const roomKinds: OwnKind[] = [
  { kind: 'bound', className: 'IFCVIRTUALELEMENT', pset: BOUND_PSET, label: 'spaces.separator', remove: removeBounds },
  { kind: 'area', className: 'IFCSPACE', pset: AREA_PSET, label: 'spaces.area', remove: removeAreas },
  { kind: 'tag', className: 'IFCANNOTATION', pset: TAG_PSET, label: 'spaces.roomtag', remove: removeTags },
];

export function roomsPicture(kit: () => DrawKit, spaces: Spaces): DrawExtension {
  // Asks for the current tool at each call, so it can differ from `shown`, which keeps the answer
  // the last scene was built with.
  const measured = () => AREA_TOOLS.includes(kit().S.tool);
  let shown = false;
  return {
    tools: [],
    toolChanged() {
      // Rebuilds only when the tool change turns areas on or off; going from `area` to `areatag`
      // keeps the scene.
      if (shown !== measured()) kit().buildScene();
    },
    scene(scene) {
      const { kb, units } = kit();
      const { bounds, areas, tags } = spaces();
      shown = measured();
      for (const { id, kind, a, b } of bounds) {
        if (kind === 'area' && !measured()) continue;
        scene.symbols.push({ key: kb + id, dashed: [[...a, ...b]], pickLines: [[...a, ...b]] });
      }
      // The room labels must be emptied before the areas are pushed, or the areas would lose
      // theirs too.
      if (measured()) {
        // only one of the two fits the same place
        scene.rooms = scene.rooms.map((room) => ({ ...room, label: [] }));
        for (const area of areas) {
          // The outline is found afresh from the boundaries of the area's own scheme. If they
          // don't close, there is no loop and the shape from `labelAt` stands.
          const loop = loopAt(areaLoops(bounds, area.scheme), area.seed);
          scene.rooms.push({ key: kb + area.id, ...labelAt(area.seed), ...(loop && { poly: loop.poly }), label: [area.name || area.number || kit().t('spaces.area'), fmtArea(area.area, units)] });
        }
      }
      // a tag says what the plan's own label says
      const tagged = new Set(tags.map(({ target }) => target));
      const w = tagged.size ? kit().writer() : null;
      // Tags name their target by GlobalId while the scene keys are `kb` plus line id, hence the
      // way back through the writer. Areas are in `scene.rooms` by now, so a tagged area gives up
      // its label as well. The tags' own entries follow later and keep their text.
      if (w) scene.rooms = scene.rooms.map((room) => (tagged.has(w.guidOf(Number(room.key) - kb) ?? '') ? { ...room, label: [] } : room));
      for (const tag of tags) {
        // Room tags would stand among the areas whose labels have just replaced those of the
        // rooms.
        if (measured() && tag.kind === 'room') continue;
        const { x0, y0, x1, y1 } = tagBox(tag, scene.scale);
        const poly: Point[] = [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
        scene.rooms.push({ key: kb + tag.id, poly, at: tag.at, label: tag.text.split('\n') });
      }
    },
  };
}
