/// Electrical devices with their tools, schedules and properties, and how they go through motions of the plan.

import { dispose, type Dispose } from '../../base/dispose';
import { checkPanel } from '../core/check-panel';
import type { HalvynContext } from '../core/state';
import { hangingDevices, isPlatformDevice } from '../floors/ceilings/stretch-ceilings';
import { otherCards } from '../library/other-cards';
import { ownedElements } from '../plan/tools/owned-ui';
import { drawnSection } from '../plan/tools/section-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import { DEVICES, GROUPS, type Group } from './device-kinds';
import { deviceTools, ICONS, linkTool } from './device-tools-ui';
import './device-motions';
import { readDevices } from './devices';
import { circuitExchange } from './exchange-ui';
import { allDevices, deviceKinds, devicePicture, deviceSection, devicesHere, electricalSchedules } from './devices-in-plan-ui';

export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  // Without the model's interface nothing is registered, so there is nothing to dispose of either.
  if (!ui) return;
  // A function rather than a value, so that each use reads the current `ui.kit`.
  const kit = () => ui.kit;
  const devices = devicesHere(kit);
  const tools = deviceTools(kit);
  const link = linkTool(kit, devices);
  const group = 'electrical';
  ui.extend(tools.extension);
  ui.extend(devicePicture(kit, devices));
  ui.extend(ownedElements(kit, deviceKinds));
  ui.extend(electricalSchedules(kit));
  const all = allDevices(kit);
  // The cards' module is loaded when cards are first asked for. The function is kept in a constant
  // because disposal finds it in the shared list by identity.
  const cards: (typeof otherCards)[number] = async (...given) => (await import('./device-cards-ui')).deviceCards(...given, tools.take);
  otherCards.push(cards);
  const hanging: (typeof hangingDevices)[number] = (w) => readDevices(w).filter(({ kind }) => isPlatformDevice(kind, DEVICES));
  hangingDevices.push(hanging);
  // `otherCards` and `hangingDevices` are imported lists that outlive this install, so the entries
  // pushed above must be taken out again, or a second install would leave them doubled.
  return dispose(
    () => void otherCards.splice(otherCards.indexOf(cards), 1),
    () => void hangingDevices.splice(hangingDevices.indexOf(hanging), 1),
    ...(Object.keys(GROUPS) as Group[]).flatMap((each) => {
      const id = `electrical.${each}`;
      // All groups share the one tool 'electrical', so the tool alone doesn't tell which button is
      // pressed; the chosen group has to match too.
      const inHand = () => kit().S.tool === 'electrical' && tools.group() === each;
      return [
        app.commands.add({
          id, label: `res.el.group.${each}`, tip: `res.el.tip.${each}`, icon: ICONS[each],
          run(from) {
            // a second click on the button lets go of the tool
            const had = inHand();
            // `had` must be read before this line, which changes the tool it depends on. Going
            // from one group to another also passes through 'select', so the electrical tool is
            // set anew with the new group. Without `from.block` a repeated run doesn't let go but
            // takes the tool up again.
            if (kit().S.tool === 'electrical') kit().setTool('select');
            if (had && from?.block) return;
            tools.choose(each);
            kit().setTool('electrical');
          },
          pressed: inHand,
          // The kit is asked for its reason only when a model is open; otherwise the missing model
          // is the reason.
          why: () => (app.cur() ? kit().whyTool('electrical') : app.t('app.why.nomodel')),
        }),
        app.ribbon.add({ id, group, big: true }),
      ];
    }),
    addTool(app, kit, link, { tool: 'ellink', id: 'electrical.link', label: 'res.el.link', tip: 'res.el.link.tip', icon: 'link', group }),
    checkPanel(app, {
      id: 'circuits', label: 'elc.circuits', tip: 'elc.tip', icon: 'bolt', side: 'right', with: 'panel', guest: true, group,
      load: async () => (await import('./circuits-panel-ui')).createCircuitsPanel(app),
    }),
    circuitExchange(app),
    drawnSection(app, kit, 'electrical', (ids) => deviceSection(kit(), all(), ids, link.start)),
  );
}
