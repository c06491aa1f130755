/// Countertops, linings and finishes, with their tools.

import { dispose, type Dispose } from '../../base/dispose';
import { checkPanel } from '../core/check-panel';
import type { HalvynContext } from '../core/state';
import { ownedElements } from '../plan/tools/owned-ui';
import { drawnSection } from '../plan/tools/section-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import type { finishElevations } from './finish-elevation-ui';
import { drawRoomTool, finishWallsTool, joinRoomsTool, liningPicture } from './room-tools-ui';
import { inUse } from '../write/own-sets';
import { FINISH_PSET } from './wall-finish-model';
import { finishSchedules } from './finish-schedules-ui';
import { countertopKinds, countertopSection, countertopsHere, countertopTool } from './countertop-tool-ui';

/**
 * Does nothing without a model UI, and then there is nothing to dispose of.
 */
export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  if (!ui) return;
  // A function, so that each use reads the kit that ui has at that time.
  const kit = () => ui.kit;
  const tops = countertopsHere(kit);
  ui.extend(ownedElements(kit, countertopKinds));
  ui.extend(liningPicture(kit));
  ui.extend(finishSchedules(kit));
  const picked = () => {
    const { walls, count } = kit().pickedElements();
    // Just one straight wall, picked by itself, counts. With a second element picked the count is
    // 2, and a bulge makes the wall curved; both end in null, which the command below takes as no
    // wall to open.
    const wall = walls.length === 1 && count === 1 ? kit().S.data?.walls.find(({ guid }) => guid === walls[0]) : undefined;
    return wall && !wall.bulge ? wall.guid : null;
  };
  ui.extend({
    tools: [],
    // A wall's key is its id plus kb: with a kb of 1000, key 1042 is wall 42. Keys that fit no
    // wall here add nothing.
    rclick: (key) => (kit().wallsHere.some(({ id }) => id === key - kit().kb) ? ['finish.face'] : []),
  });
  // loaded where there is something to show, or to draw with
  const upright = app.ST.drawing;
  let part: Promise<ReturnType<typeof finishElevations>> | null = null;
  // Keeps the promise and not its result, so that a drawing being shown and a command run during
  // the import share one load and join once. Upright can be asserted because both callers look at
  // upright.frame first.
  const load = () =>
    (part ??= import('./finish-elevation-ui').then(({ finishElevations: make }) => {
      const made = make(app, kit, upright!);
      upright!.join(made, true);
      return made;
    }));
  upright?.join({
    shown() {
      // Loads unasked only where wall finishes are in use. As load sets part at once, later calls
      // don't start it again. The redraw is needed because the part joins after this showing has
      // begun.
      if (upright.frame && !part && inUse(kit().writer(), FINISH_PSET)) void load().then(() => upright.redraw());
    },
  });
  const drawing = () => app.tool?.id === 'elevation.finish';
  return dispose(
    addTool(app, kit, drawRoomTool(kit), { tool: 'drawroom', id: 'room.draw', label: 'tool.drawroom', tip: 'tool.drawroom.tip', icon: 'room', group: 'rooms', more: true }),
    addTool(app, kit, joinRoomsTool(kit), { tool: 'joinrooms', id: 'room.join', label: 'tool.joinrooms', tip: 'tool.joinrooms.tip', icon: 'arrows-join', group: 'rooms', more: true }),
    addTool(app, kit, finishWallsTool(kit), { tool: 'finishwalls', id: 'room.line', label: 'tool.finishwalls', tip: 'tool.finishwalls.tip', icon: 'texture', group: 'rooms', more: true }),
    addTool(app, kit, countertopTool(kit), { tool: 'countertop', id: 'countertop.place', label: 'res.counter', tip: 'res.counter.tip', icon: 'countertop', group: 'place', more: true }),
    app.commands.add({
      id: 'finish.face', label: 'evfin.tool', tip: 'evfin.tool.title', icon: 'brush',
      pressed: drawing,
      // The order matters: a click on the button while the tool is active has to let go of it
      // before the next branch would start it again. Without a drawing, the dialog opens for the
      // picked wall, and picked()! relies on why, which gives a reason when there is neither a
      // drawing nor such a wall.
      async run(from) {
        if (drawing() && from?.block) app.take(null); // a second click on the button lets go of it
        else if (upright?.frame) (await load()).start();
        else await (await import('./finish-face-ui')).openFinishFace(kit, picked()!);
      },
      why: () => (!app.cur() ? app.t('app.why.nomodel') : upright?.frame || picked() ? '' : app.t('evfin.why')),
    }),
    app.ribbon.add({ id: 'finish.face', group: 'walls', more: true }),
    checkPanel(app, {
      id: 'wallfinishes', label: 'wfin.title', tip: 'wfin.tip', icon: 'grid-pattern', side: 'bottom', with: 'problems', guest: true, group: 'rooms',
      load: async () => (await import('./wall-finishes-panel-ui')).createWallFinishes(app),
    }),
    app.commands.add({
      id: 'finish.rooms', label: 'fin.open', tip: 'fin.open.tip', icon: 'paint',
      run: async () => (await import('./finishes-dialog-ui')).openFinishes(kit),
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'finish.rooms', group: 'rooms', more: true }),
    app.ribbon.add({ id: 'finish.rooms', group: 'quantities' }),
    app.commands.add({
      id: 'curtains.open', label: 'cur.open', tip: 'cur.open.tip', icon: 'blind',
      run: async () => (await import('./curtains-ui')).openCurtains(kit),
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'curtains.open', group: 'rooms', more: true }),
    drawnSection(app, kit, 'countertops', (ids) => countertopSection(kit(), tops(), ids)),
  );
}
