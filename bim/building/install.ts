/// What a building is made of beside its walls: levels, rooms, floors, roofs, grids and the structure. The tools
/// plug themselves into the plan editor, which is installed before.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../app/state';
import { ownedElements } from './drawing/owned-ui';
import { floorsHere } from './floors/falls/drain-tool-ui';
import { floorKinds } from './floors/floor-kinds-ui';
import { floorSections } from './floors/floor-properties-ui';
import { installFloors } from './floors/install';
import { installLevels } from './levels-ui';
import { lineGrips } from './lines/line-grips-ui';
import { addTool } from './drawing/tool-command-ui';
import { rampPicture, rampSection, rampsHere, rampTool } from './ramps/ramp-tool-ui';
import { installRooms } from './rooms/install';
import { roomSections } from './rooms/room-properties-ui';
import { spacesHere } from './rooms/rooms-here-ui';
import { roomKinds } from './rooms/rooms-picture-ui';
import { installStructure } from './structure/install';
import { structureHere } from './structure/structure-here-ui';
import { structureKinds } from './structure/structure-picture-ui';
import { structureSections } from './structure/structure-properties-ui';
import './building.css';

const MOST = 200; // picked elements whose properties are shown together

export function install(app: HalvynContext): Dispose {
  const { modelUi } = app.ST;
  if (!modelUi) throw new Error('The building tools need the plan editor.');
  const kit = () => modelUi.kit;
  const spaces = spacesHere(kit);
  const structure = structureHere(kit);
  const floors = floorsHere(kit);
  const ramps = rampsHere(kit);
  modelUi.extend(rampPicture(kit, ramps));
  modelUi.extend(ownedElements(kit, [...roomKinds, ...floorKinds, ...structureKinds]));
  modelUi.extend(lineGrips(kit, spaces, structure));
  return dispose(
    installFloors(app, kit, floors),
    addTool(app, kit, rampTool(kit), { tool: 'ramp', id: 'ramp.draw', label: 'model.ramp', icon: 'ramp', group: 'building' }),
    installRooms(app, kit, spaces),
    installStructure(app, kit, structure),
    installLevels(app, kit),
    app.properties.section({
      id: 'building',
      order: 10,
      content({ entry, ids }) {
        if (entry !== app.cur() || ids.length > MOST || !kit().S.data) return null;
        const wanted = new Set(ids);
        return rampSection(kit(), ramps(), wanted) ?? structureSections(kit(), structure, wanted) ?? floorSections(kit(), floors(), wanted) ?? roomSections(kit(), spaces, wanted);
      },
    }),
  );
}
