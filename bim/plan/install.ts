/// Puts the plan beside the 3D view, and a tab for each storey above them.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../app/state';
import { createDrawMode } from './draw/draw-mode';
import { pickedSizes } from './draw/picked-sizes';
import { floorTool } from './tools/floor-tool';
import { openingGrips } from './tools/opening-grips';
import { openingSettings, openingTool } from './tools/opening-tool';
import { wallGrips } from './tools/wall-grips';
import { wallTool } from './tools/wall-tool';
import './plan.css';

export function install(app: HalvynContext): Dispose {
  const mode = createDrawMode(app);
  const { S } = mode.kit;
  app.ST.modelUi = mode;
  mode.extend(pickedSizes(() => mode.kit));
  const tool = (name: string, id: string, label: string, icon: string, group: string, keys?: string, big = false) => [
    app.commands.add({
      id, label, icon, keys,
      run: () => mode.kit.setTool(S.tool === name ? 'select' : name),
      pressed: () => S.tool === name,
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
    }),
    app.ribbon.add({ id, group, big }),
  ];
  mode.extend(wallTool(() => mode.kit, { typeKey: '', reference: 'outside', side: 'left', top: 'level', height: 0, baseOffset: 0 }));
  for (const kind of ['door', 'window'] as const) mode.extend(openingTool(() => mode.kit, kind, openingSettings(kind)));
  mode.extend(floorTool(() => mode.kit, { mode: 'building', kind: 'concrete', thickness: 200, offset: 0 }));
  mode.extend(wallGrips(() => mode.kit));
  mode.extend(openingGrips(() => mode.kit));
  let opened = false;
  return dispose(
    mode.dispose,
    app.on('active', (entry) => {
      if (entry && !opened) mode.show(true);
      opened = !!entry;
    }),
    ...tool('wall', 'wall.draw', 'wall', 'wall', 'walls', 'W', true),
    ...tool('door', 'door.place', 'door', 'door', 'walls', 'D'),
    ...tool('window', 'window.place', 'window', 'window', 'walls', 'N'),
    ...tool('floor', 'floor.place', 'floor', 'floor', 'building', undefined, true),
    app.commands.add({
      id: 'edit.delete',
      label: 'plan.delete',
      icon: 'trash',
      keys: 'Delete',
      run: () => mode.edit('delete'),
      why: () => (!app.cur() ? app.t('app.why.nomodel') : app.ST.viewer.selection.size ? '' : app.t('app.why.noselection')),
    }),
    app.ribbon.add({ id: 'edit.delete', group: 'modify' }),
    app.views.add({
      list: () => (app.cur()?.model.storeys ?? []).map(({ id, name }) => ({ key: `plan:${guidOf(app, id)}`, name, kind: 'plan' })),
      show: (key) => {
        const storey = app.cur()?.model.storeys.find(({ id }) => `plan:${guidOf(app, id)}` === key);
        if (storey) mode.kit.showKind(storey.id);
      },
      current: () => (S.on && S.level ? `plan:${guidOf(app, S.level)}` : null),
    }),
  );
}

function guidOf(app: HalvynContext, id: number): string {
  const { ifc } = app.cur()!;
  return String(ifc.api.file(ifc.mid).attr(id, 'GlobalId') ?? id);
}
