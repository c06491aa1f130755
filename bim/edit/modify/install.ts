/// Brings the modify tools and the pins.

import { dispose, type Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import { pinnedGuidsIn, setPinned, unpinAll } from '../../model/pins';
import type { DrawKit } from '../../plan/draw/kit';
import { op } from '../../write/operation';
import { wholeOf } from '../../model/moving/placed';
import { edgesOf } from './ghosts-3d-ui';
import { joined, pointsIn3D } from './in-3d-ui';
import { modifySettings, modifyTools, MODIFY_TOOLS, type ModifyTool } from './modify-tools-ui';

/**
 * Registers the modify and pin commands with their ribbon entries and connects the tools to the
 * plan and the 3D view. A row names the command, the tool it takes in hand, its icon and its keys;
 * move and copy share one tool and differ in settings.copy. That settings object is shared by the
 * commands and the tools, so both see a change at once.
 */
const TOOLS: [id: string, tool: ModifyTool, icon: string, keys?: string][] = [
  ['modify.move', 'move', 'arrows-move', 'Shift+M'],
  ['modify.copy', 'move', 'copy'],
  ['modify.rotate', 'rotate', 'rotate-clockwise-2', 'Shift+R'],
  ['modify.scale', 'scale', 'arrows-maximize', 'Shift+S'],
  ['modify.mirror', 'mirror', 'flip-vertical', 'Shift+I'],
  ['modify.array', 'array', 'layout-grid-add', 'Shift+Y'],
  ['modify.align', 'align', 'layout-align-left', 'Shift+L'],
  ['modify.distribute', 'distribute', 'layout-distribute-vertical'],
];

const [pinIcon, unpinIcon] = iconNames('pin', 'pinned-off');
/**
 * Distributing works on the picked elements alone and takes no points, so the 3D view keeps its
 * usual clicks for it.
 */
const POINTED = new Set<string>(MODIFY_TOOLS.filter((name) => name !== 'distribute'));

export function installModify(app: HalvynContext, kit: () => DrawKit): Dispose {
  const { t, commands, ribbon } = app;
  const settings = modifySettings();
  const tools = modifyTools(kit, settings);
  let taken = ''; // the elements whose edges are at hand
  const in3d = pointsIn3D(app, kit, tools, {
    active: () => POINTED.has(kit().S.tool) && kit().selectedKeys().length > 0,
    take(ghosts, space) {
      const { selectedKeys, writer, kb } = kit();
      const keys = selectedKeys();
      // Gathering edges is too much work for each pointer move. As long as the selected keys, the
      // file's version and the level make the same string, the edges already taken stay in use.
      const now = `${keys.join()} ${writer().file.version} ${kit().S.level}`;
      if (now === taken) return;
      taken = now;
      // Keys are ids shifted by kb: with kb = 1000, key 1042 is id 42. wholeOf works on ids, so
      // the shift comes off before the call and goes on again after it.
      const whole = new Set(wholeOf(writer(), keys.map((key) => key - kb)).map((id) => kb + id));
      ghosts.take(edgesOf(app.ST.viewer, whole, space));
    },
  });
  // in3d is handed over as a function and looked up whenever the tool changes or the overlay is
  // drawn.
  app.ST.modelUi!.extend(joined(tools, () => in3d));
  // Gives the reason why a command can't run; an empty string means that nothing stands against
  // it.
  const open = () => (app.cur() ? '' : t('app.why.nomodel'));
  const picked = () => open() || (kit().selectedKeys().length ? '' : t('app.why.noselection'));
  const inHand = () => (MODIFY_TOOLS as readonly string[]).includes(kit().S.tool);

  /// Moving and copying are one tool that leaves the elements where they are, or doesn't.
  const runCmd = (id: string, tool: ModifyTool) => {
    const { S, setTool, faceChanged } = kit();
    const copies = id === 'modify.copy';
    // Running the command that is in hand puts it away. Going from move to copy isn't the same,
    // although the tool is: only the setting differs.
    const same = S.tool === tool && (tool !== 'move' || settings.copy === copies);
    if (same) return setTool('select');
    settings.copy = copies; // nobody expects a turn to copy because the last thing done was a copy
    setTool(tool);
    // Between move and copy the tool's name stays and only its label and icon change, so the new
    // face is asked for here.
    faceChanged();
  };
  const pin = (id: string, icon: string, work: () => ReturnType<typeof op>, why: () => string) =>
    commands.add({ id, label: id, icon, why, run: () => void kit().commit(work(), { label: t(id), verb: '', select: kit().selectedKeys() }) });
  const guids = () => {
    const { writer, kb, selectedKeys } = kit();
    const w = writer();
    // Keys without a guid drop out, as the empty list adds nothing.
    return selectedKeys().flatMap((key) => w.guidOf(key - kb) ?? []);
  };
  const group = (id: string, more = false) => {
    // An entry that the modify group already has isn't added twice; its Dispose then does nothing.
    const placed = ribbon.tabs.some((tab) => tab.groups.some((each) => each.id === 'modify' && each.tools.some((tool) => tool.id === id)));
    return placed ? () => {} : ribbon.add({ id, group: 'modify', more });
  };

  return dispose(
    in3d.dispose,
    ...TOOLS.flatMap(([id, tool, icon, keys]) => [
      commands.add({
        id, label: id, icon, keys, why: open,
        run: () => runCmd(id, tool),
        // The same test as in runCmd, so that of move and copy just one looks pressed.
        pressed: () => kit().S.tool === tool && (tool !== 'move' || settings.copy === (id === 'modify.copy')),
      }),
      group(id, id === 'modify.scale'), // buildings are rarely scaled
    ]),
    commands.add({ id: 'modify.copymode', label: 'modify.copymode', icon: 'copy-plus', keys: 'C', keyOnly: true, run: tools.toggleCopy, why: () => (inHand() ? '' : t('model.copy.why')) }),
    pin('modify.pin', pinIcon, () => pinning(guids(), true), picked),
    pin('modify.unpin', unpinIcon, () => pinning(guids(), false), picked),
    pin('modify.unpinall', unpinIcon, unpinning, () => open() || (pinnedGuidsIn(kit().writer()).size ? '' : t('modify.unpin.none'))),
    ...['modify.pin', 'modify.unpin', 'modify.unpinall'].map((id) => group(id, true)),
  );
}

const pinning = (guids: readonly string[], pinned: boolean) =>
  op((w) => {
    // The first changed id stands for the operation, or null when nothing changed.
    const ids = setPinned(w, guids, pinned);
    return { id: ids[0] ?? null, ids };
  });
const unpinning = () =>
  op((w) => {
    const ids = unpinAll(w);
    return { id: ids[0] ?? null, ids };
  });
