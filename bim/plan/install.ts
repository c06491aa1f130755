/// Puts the plan beside the 3D view, and a tab for each storey above them.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { boxOfNumbers } from './canvas/paths';
import { createDrawMode } from '../building/plan/draw-mode';
import type { DrawKit } from './draw/kit';
import { planSections } from '../building/plan/properties';
import { boxTool } from '../walls/tools/box-tool';
import { floorTool } from '../floors/floor-tool';
import { entryOf } from '../walls/tools/library-openings';
import { offsetTool } from '../edit/lines/offset-tool';
import { openingGrips } from '../walls/tools/opening-grips';
import { openingSettings, openingTool } from '../walls/tools/opening-tool';
import { pickedSizes } from '../walls/tools/picked-sizes';
import { splitTool } from '../walls/tools/split-tool';
import { wallGrips } from '../walls/tools/wall-grips';
import { readWallChoices } from '../walls/tools/wall-settings';
import { wallTool, type WallSettings } from '../walls/tools/wall-tool';
import './plan.css';

export function install(app: HalvynContext): Dispose {
  const mode = createDrawMode(app);
  const { S } = mode.kit;
  app.ST.modelUi = mode;
  mode.extend(pickedSizes(() => mode.kit));
  const tool = (name: string, id: string, label: string, icon: string, group: string, keys?: string, big = false) => [
    app.commands.add({
      id, label, icon, keys,
      run(from) {
        // a second click on the button lets go of the tool, its key begins anew
        const had = S.tool === name;
        if (had) mode.kit.setTool('select');
        if (!had || !from?.block) mode.kit.setTool(name);
      },
      pressed: () => S.tool === name,
      why: () => (app.cur() ? mode.kit.whyTool(name) : app.t('app.why.nomodel')),
    }),
    app.ribbon.add({ id, group, big }),
  ];
  const pickItem = async () => {
    const [file] = await app.host.openFile([{ description: app.t('model.lib.files'), extensions: ['.json'] }]);
    const entry = file && entryOf(await file.text(), file.name);
    if (file && !entry) app.status(app.t('model.lib.notitem', { file: file.name }), true);
    return entry ?? null;
  };
  const walls: WallSettings = { typeKey: '', reference: 'outside', side: 'left', top: 'level', height: 0, baseOffset: 0 };
  app.ST.wallSettings = walls;
  mode.extend(wallTool(() => mode.kit, walls));
  for (const kind of ['door', 'window'] as const) mode.extend(openingTool(() => mode.kit, kind, openingSettings(kind), pickItem));
  mode.extend(floorTool(() => mode.kit, { mode: 'building', kind: 'concrete', thickness: 200, offset: 0 }));
  mode.extend(offsetTool(() => mode.kit, { distance: 1000, copy: false }));
  mode.extend(splitTool(() => mode.kit, { free: readWallChoices().split === 'free' }));
  mode.extend(boxTool(() => mode.kit));
  mode.extend(wallGrips(() => mode.kit));
  mode.extend(openingGrips(() => mode.kit));
  return dispose(
    mode.dispose,
    app.properties.section({ id: 'plan', order: 10, content: planSections(app, () => mode.kit, mode.extensions) }),
    ...tool('wall', 'wall.draw', 'wall', 'wall', 'walls', 'W', true),
    ...tool('door', 'door.place', 'door', 'door', 'walls', 'D'),
    ...tool('window', 'window.place', 'window', 'window', 'walls', 'N'),
    ...tool('floor', 'floor.place', 'floor', 'floor', 'building', undefined, true),
    ...tool('woffset', 'modify.offset', 'walls.tool.offset', 'arrows-split-2', 'modify', 'Shift+O'),
    ...tool('wsplit', 'modify.split', 'walls.tool.split', 'arrow-bar-both', 'modify', 'S'),
    ...tool('wbox', 'wall.stretch', 'walls.tool.box', 'resize', 'modify'),
    ...levels(app, mode.kit),
    app.commands.add({
      id: 'edit.delete',
      label: 'plan.delete',
      icon: 'trash',
      keys: 'Delete',
      run: () => mode.edit('delete'),
      why() {
        if (!app.cur()) return app.t('app.why.nomodel');
        if (mode.kit.selectedKeys().length) return '';
        return app.t(app.ST.viewer.selection.size ? 'fed.why.other' : 'app.why.noselection');
      },
    }),
    app.ribbon.add({ id: 'edit.delete', group: 'modify' }),
    app.views.add({
      list: () => (app.cur()?.model.storeys ?? []).map(({ id, name }) => ({ key: `plan:${guidOf(app, id)}`, name, kind: 'plan' })),
      show: (key) => {
        const storey = app.cur()?.model.storeys.find(({ id }) => `plan:${guidOf(app, id)}` === key);
        if (storey) mode.kit.showKind(storey.id);
      },
      current: () => (S.on && S.level && S.kind === 'plan' && !S.callout ? `plan:${guidOf(app, S.level)}` : null),
    }),
  );
}

/// Looking at the plan: all of it, what is picked, the next storey up or down.
function levels(app: HalvynContext, kit: DrawKit): Dispose[] {
  const { S, pv } = kit;
  const open = () => (app.cur() ? '' : app.t('app.why.nomodel'));
  const picked = () => {
    const keys = new Set(kit.selectedKeys());
    const { cut, below, walls, symbols, drafting, annos } = pv.scene;
    const numbers = [...cut, ...below].flatMap((each) => (keys.has(each.key) ? [each.segs] : []));
    const outlines = [...walls, ...symbols].flatMap((each) => (keys.has(Number(each.key)) && each.poly ? [each.poly.flat()] : []));
    const drawn = drafting.flatMap(({ key, lines }) => (keys.has(Number(key)) ? lines : []));
    const notes = annos.flatMap(({ key, pick }) => (keys.has(Number(key)) ? [pick] : []));
    return [...numbers, ...outlines, ...drawn, ...notes];
  };
  const go = (way: number) => {
    const all = S.data?.levels ?? [];
    const next = all[all.findIndex(({ id }) => id === S.level) + way];
    if (next) kit.showKind(next.id, S.kind);
  };
  return [
    app.commands.add({ id: 'plan.fit', label: 'plan.fit', icon: 'maximize', keys: 'F', run: () => pv.fit(), why: open }),
    app.commands.add({ id: 'plan.zoom', label: 'plan.zoom', icon: 'zoom-in-area', keys: 'Z', run: () => pv.fit(boxOfNumbers(...picked())), why: () => open() || (picked().length ? '' : app.t('app.why.noselection')) }),
    app.commands.add({ id: 'plan.up', label: 'plan.up', icon: 'chevron-up', keys: 'PageUp', run: () => go(1), why: open }),
    app.commands.add({ id: 'plan.down', label: 'plan.down', icon: 'chevron-down', keys: 'PageDown', run: () => go(-1), why: open }),
    app.ribbon.add({ id: 'plan.fit', group: 'views' }),
    app.ribbon.add({ id: 'plan.up', group: 'views' }),
    app.ribbon.add({ id: 'plan.down', group: 'views' }),
  ];
}

function guidOf(app: HalvynContext, id: number): string {
  const { ifc } = app.cur()!;
  return String(ifc.api.file(ifc.mid).attr(id, 'GlobalId') ?? id);
}
