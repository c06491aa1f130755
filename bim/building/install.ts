/// What a building is made of beside its walls: levels, rooms, floors, roofs, grids and the structure. The tools
/// plug themselves into the plan editor, which is installed before.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { ownedElements } from '../plan/tools/owned-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import { floorsHere } from '../floors/falls/drain-tool-ui';
import { outlineGrips } from '../floors/floor-grips-ui';
import { floorKinds } from '../floors/floor-kinds-ui';
import { floorSections } from '../floors/floor-properties-ui';
import { installFloors } from './floors/install';
import { installLevels } from './levels-ui';
import { lineGrips } from '../edit/lines/line-grips-ui';
import { massKinds, massesHere, massOutline, massPicture, massSection } from './massing/masses-here-ui';
import { installMassing, othersHidden } from './massing/massing-panel-ui';
import { installPanels } from './panels/panels-ui';
import { rampPicture, rampSection, rampsHere, rampTool } from '../stairs/ramps/ramp-tool-ui';
import { installRooms, tagHeight } from './rooms/install';
import { roomProps } from '../spaces/room-properties-ui';
import { spacesHere } from '../spaces/rooms-here-ui';
import { roomKinds } from '../spaces/rooms-picture-ui';
import { buildingSchedules } from './schedules-ui';
import { installStructure } from './structure/install';
import { showTrims, trimsHidden } from './sweeps/trims-view';
import { sweepKinds, sweepPicture, sweepSection, sweepsHere, sweepTool } from './sweeps/sweep-tool-ui';
import { stairPicture, stairSection, stairsHere, stairTool } from '../stairs/stair-tool-ui';
import { structureHere } from '../structure/structure-here-ui';
import { structureKinds } from '../structure/structure-picture-ui';
import { structureSections } from '../structure/structure-properties-ui';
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
  const stairs = stairsHere(kit);
  const sweeps = sweepsHere(kit);
  const masses = massesHere(kit);
  const trimsOff = () => !!kit().S.data && trimsHidden(kit().writer(), kit().annoKey);
  modelUi.extend(rampPicture(kit, ramps));
  modelUi.extend(stairPicture(app, kit, stairs));
  modelUi.extend(sweepPicture(kit, sweeps, trimsOff));
  modelUi.extend(massPicture(kit, masses, ({ current }) => !current && othersHidden()));
  modelUi.extend(outlineGrips(kit, (id) => massOutline(kit, masses, id)));
  modelUi.extend(ownedElements(kit, [...roomKinds, ...floorKinds, ...structureKinds, ...sweepKinds, ...massKinds]));
  modelUi.extend(buildingSchedules(kit));
  modelUi.extend(lineGrips(kit, spaces, structure));
  return dispose(
    // ramps and stairs are drawn by their parts, and so is their being picked
    app.on('selection', ({ keys }) => {
      const { kb } = kit();
      const parts = [...ramps(), ...stairs()].flatMap((one) => (keys.has(kb + one.id) ? one.parts.map((id) => kb + id) : []));
      if (parts.length) app.ST.viewer.select([...keys], parts);
    }),
    installFloors(app, kit, floors),
    addTool(app, kit, stairTool(kit), { tool: 'stair', id: 'stair.draw', label: 'res.stair', icon: 'stair', group: 'building' }),
    addTool(app, kit, rampTool(kit), { tool: 'ramp', id: 'ramp.draw', label: 'model.ramp', icon: 'ramp', group: 'building' }),
    addTool(app, kit, sweepTool(app, kit), { tool: 'sweep', id: 'trim.draw', label: 'sweep.tools', icon: 'border-corner-ios', group: 'building', more: true }),
    app.commands.add({
      id: 'trim.show',
      label: 'sweep.showtrims',
      icon: 'border-corner-ios',
      run: () => void kit().commit(showTrims(kit().annoKey, trimsOff()), { label: app.t('sweep.showtrims'), verb: app.t('model.verb.changed') }),
      pressed: () => !trimsOff(),
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'trim.show', group: 'look', more: true }),
    installRooms(app, kit, spaces),
    installStructure(app, kit, structure),
    installLevels(app, kit),
    installMassing(app, kit, masses),
    installPanels(app, kit),
    app.properties.section({
      id: 'building',
      order: 10,
      content({ entry, ids }) {
        if (entry !== app.cur() || ids.length > MOST || !kit().S.data) return null;
        const wanted = new Set(ids);
        return stairSection(kit(), stairs(), wanted) ?? rampSection(kit(), ramps(), wanted) ?? sweepSection(kit(), sweeps(), wanted) ?? massSection(kit(), masses(), wanted) ?? structureSections(kit(), structure, wanted) ?? floorSections(kit(), floors(), wanted) ?? roomProps(kit(), spaces, wanted, tagHeight(app));
      },
    }),
  );
}
